#include "browser/filedatabase.h"
#include "browser/refpages.h"
#include "browser/searchserver.h"

extern "C" {
void db_init() {
}
void zubdb_setdroponquit(long) {
}
void object_refpage_init() {
}
void object_refpage_free() {
}
void unibrowser_communicator_shutdown() {
}
}

#include "browser/filedatabase.h"
#include "browser/refpages.h"
#include "browser/searchserver.h"
#include "browser/snippets.h"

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
long jpatcher_wantsdrag_snippet(void*, _jdrag*) {
    return 0;
}
long jpatcher_snippet_drop(void*, _jdrag*, long, void*, const char*) {
    return 0;
}
long jpatcher_wantsdrag_url(void*, _jdrag*, long, void*) {
    return 0;
}
}

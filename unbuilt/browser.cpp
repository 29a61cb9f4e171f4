// The file browser: its database, snippets, and what is known about objects.
#include "browser/search/searchserver.h"
#include "patcher/startupclasses.h"

extern "C" {
void unibrowser_communicator_shutdown() {
}
void unibrowser_communicator_initclass() {
}
}

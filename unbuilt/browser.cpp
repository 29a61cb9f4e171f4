// The file browser: its database, snippets, and what is known about objects.
#include "browser/search/searchserver.h"
#include "patcher/startupclasses.h"
#include "zub/base.h"

extern "C" {
void categoryowner_lookup(symbol*, symbol*, void** owner) {
    *owner = nullptr;
}
void unibrowser_communicator_shutdown() {
}
void unibrowser_communicator_initclass() {
}
void patcherbrowser_initclass() {
}
void browsercategories_initclass() {
}
}

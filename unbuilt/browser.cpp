// The file browser: its database, snippets, and what is known about objects.
#include "browser/search.h"
#include "browser/search/searchserver.h"
#include "patcher/startupclasses.h"
#include "zub/database.h"

extern "C" {
void db_init() {
}
void unibrowser_communicator_shutdown() {
}
long unibrowser_search_dosearch(const char*, _dictionary*) {
    return -1;
}
void unibrowser_search_initclass() {
}
void unibrowser_communicator_initclass() {
}
void querykind_initclass() {
}
void patcherbrowser_initclass() {
}
void browsermodel_initclass() {
}
void browsercategories_initclass() {
}
void playcircle_initclass() {
}
void photogrid2_initclass() {
}
void favoritesave_initclass() {
}
void objectsearch_initclass() {
}
void chooser_initclass() {
}
void obc_initclass() {
}
}

// The file browser: its database, snippets, and what is known about objects.
#include "browser/reference/refpages.h"
#include "browser/search/filedatabase.h"
#include "browser/search/searchserver.h"
#include "patcher/startupclasses.h"

extern "C" {
void db_init() {
}
void zubdb_setdroponquit(long) {
}
long zubdb_search(_dictionary*, _dictionary*) {
    return -1;
}
void* zubdb_getlistener() {
    return nullptr;
}
long zubdb_removefile(const char*) {
    return -1;
}
long zubdb_search_or(_dictionary*, _dictionary**, long) {
    return -1;
}
void* object_refpage_get_class_info_fromclassname_ex(symbol*, symbol*) {
    return nullptr;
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

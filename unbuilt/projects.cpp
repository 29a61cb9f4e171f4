// Projects: folders whose files belong together.
#include "packages/project.h"
#include "patcher/startupclasses.h"

extern "C" {
void project_init() {
}
void project_shutdown() {
}
_project* project_load(const char*, short) {
    return nullptr;
}
_project* project_new(symbol*, short, long) {
    return nullptr;
}
void project_free(_project*) {
}
long project_unload(_project*) {
    return 0;
}
long project_initload(_project*) {
    return 0;
}
void project_do_reload(_project*) {
}
_project* project_unpack(const char*, short) {
    return nullptr;
}
_project* project_clone(_project*, const char*, short) {
    return nullptr;
}
_project* project_create() {
    return nullptr;
}
_project* project_create_named(const char*, short) {
    return nullptr;
}
void* event_getproject(void**) {
    return nullptr;
}
long project_is_device(_project*) {
    return 0;
}
long project_is_frozendevice(_project*, void**) {
    return 0;
}
_project* project_newfrompatcherdictionary(void*, _dictionary*) {
    return nullptr;
}
_project* project_newfromdevicepatcher(const char*, void*) {
    return nullptr;
}
void project_setowner(_project*, void*) {
}
void project_embed_in_existing_patcher(_project*, void*) {
}
void project_updateprojectpath(_project*) {
}
long project_do_exportkdev(_project*) {
    return 0;
}
long project_exportkdev_enable(_project*) {
    return 0;
}
long project_spec_hasfilepatcher(_project*, dataspec*) {
    return 0;
}
void* project_spec_getfilepatcher(_project*, dataspec*) {
    return nullptr;
}
long project_freezedevice_and_ziptofile(_project*, const char*, short, const char*) {
    return 0;
}
long project_buildtohandle(_project*, char***) {
    return 0;
}
long project_has_path(_project*) {
    return 0;
}
short project_getprojectfolder(_project*) {
    return 0;
}
void project_getprojectfoldername(_project*, char*) {
}
short project_get_defaultpath(_project*) {
    return 0;
}
short project_setdefaultpath(short, long) {
    return 0;
}
void project_setdefaultpotentialpath(char*, long) {
}
void project_getdefaultpotentialpath(char*, long) {
}
short project_getdefaultpotentialvol(long) {
    return 0;
}
void project_clean_defaultpath(long) {
}
void project_set_devpathtype(_project*, long) {
}
void project_set_devpath(_project*, const char*, long) {
}
short project_get_devpath(_project*) {
    return 0;
}
short project_getpathforcategory(_project*, catref*) {
    return 0;
}
long project_folderinproject(void*, const char*) {
    return 0;
}
long project_folder_filtered_impl(_project*, short, const char*, long) {
    return 0;
}
long project_path_contains_project(short) {
    return 0;
}
long path_torelativepath(short, const char*, char*) {
    return 0;
}
long path_fromrelativepath(short, const char*, char*, short*, long) {
    return 0;
}
long path_isrelativepath(const char*) {
    return 0;
}
long project_getnumcategories(_project*) {
    return 0;
}
catref* project_getcategoryreference(_project*, long) {
    return nullptr;
}
long project_category_accepts_file(catref*, symbol*) {
    return 0;
}
catref* project_category_forkind(symbol*) {
    return nullptr;
}
long project_find_catname(catref*, const char*) {
    return 0;
}
long project_resolve_catname(void*, const char*, catref**) {
    return 0;
}
_dictionary* project_category_to_dict(_project*, catref*) {
    return nullptr;
}
void project_setup_itemdict(_project*) {
}
dataspec* project_init_dataspec(void*, const char*, const char*, long, long, long, short) {
    return nullptr;
}
dataspec* project_create_dataspec(_project*, const char*, const char*, long, long, long, short) {
    return nullptr;
}
dataspec* project_create_dataspec_forfile(_project*, const char*, short, long, long, long, long) {
    return nullptr;
}
dataspec* project_create_dataspec_forjpatcher(_project*, void*) {
    return nullptr;
}
long project_add_dataspec(_project*, dataspec*) {
    return 0;
}
long project_delete_dataspec(_project*, dataspec*, long) {
    return 0;
}
void project_free_dataspec(_project*, dataspec*) {
}
long project_iterate_specs(_project*, project_itemfunction, void*) {
    return 0;
}
dataspec* project_spec_from_cat_item_impl(_project*, catref*, const char*, long) {
    return nullptr;
}
long project_itemname_is_unique(_project*, const char*, dataspec**) {
    return 0;
}
long project_locate_dataspec(_project*, dataspec*, char*, short*, long*) {
    return 0;
}
void project_watch_dataspec(_project*, dataspec*) {
}
void project_watch_dataspec_forfile(_project*, dataspec*, short) {
}
long project_open_dataspec(_project*, dataspec*) {
    return 0;
}
long project_open_dataspec_vis(_project*, dataspec*, long) {
    return 0;
}
void* project_open_patcher(_project*, const char*, long) {
    return nullptr;
}
long project_spec_ispatcher(dataspec*) {
    return 0;
}
long project_reorderitem(_project*, _dictionary*, symbol*, long) {
    return 0;
}
long project_add_file(_project*, const char*, short, symbol*, dataspec**) {
    return 0;
}
long project_addfolder(_project*, short) {
    return 0;
}
void project_add_existingfile(_project*) {
}
void project_do_add_newfile(_project*, catref*) {
}
_dictionary* project_serialize(_project*) {
    return nullptr;
}
long project_deserialize(_project*, _dictionary*) {
    return 0;
}
_dictionary* project_serialize_contents(_project*, long) {
    return nullptr;
}
long project_deserialize_contents(_project*, _dictionary*) {
    return 0;
}
_dictionary* project_serialize_searchpath(_project*) {
    return nullptr;
}
long project_deserialize_searchpath(_project*, _dictionary*) {
    return 0;
}
char* project_dictionary_getconformedstring(_dictionary*, symbol*) {
    return nullptr;
}
void project_changed(_project*) {
}
long project_save_now(_project*) {
    return 0;
}
void project_openactions_read(_project*) {
}
long project_searchpath_doadd(_project*, const char*, long, long, long, long, symbol*,
                              _dictionary*) {
    return 0;
}
long project_searchpath_validate(void*, const char*, short*, uint32_t*) {
    return 0;
}
void project_searchpath_addself(_project*) {
}
void project_searchpath_removeself(_project*) {
}
void project_searchpaths_free(_project*) {
}
void project_pathcache_rebuild(_project*) {
}
void project_pathcache_free(_project*) {
}
long project_doresolvefile(_project*, const char*, short*, long) {
    return 0;
}
long project_docontainsfile(_project*, char*, short*, const uint32_t*, short, dataspec**, long) {
    return 0;
}
long project_resolvefile_extended(_project*, char*, short*, const uint32_t*, short) {
    return 0;
}
long project_locatefile_flags(_project*, char*, short*, uint32_t*, const uint32_t*, short, long*,
                              long) {
    return 0;
}
long project_object_locatefile(void*, char*, short*, uint32_t*, const uint32_t*, short, long) {
    return 0;
}
long project_locatefile_defaultsearchpath(char*, short*, uint32_t*, const uint32_t*, short) {
    return 0;
}
long project_path_resolvefile_recursive(const char*, short, short*) {
    return 0;
}
long project_organize_setup(_project*, long) {
    return 0;
}
long project_organize(_project*, long) {
    return 0;
}
long project_consolidate(_project*, long, long) {
    return 0;
}
void project_filewatchers_start(_project*) {
}
void project_filewatchers_stop(_project*) {
}
void project_filewatchers_free(_project*) {
}
void projectview_initclass() {
}
void projectsave_initclass() {
}
}

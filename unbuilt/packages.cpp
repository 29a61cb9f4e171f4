// Packages: folders of patchers, objects and texts that are installed together.
#include "packages/packages.h"

#include "packages/bundleproperties.h"
#include "packages/collections.h"

extern "C" {
// This and the startup below do nothing, so neither has to come before the other functions here.
void packages_initpaths() {
}
void packages_startup() {
}
// Returns -1, and resuming does nothing, so the two need not be balanced.
long packages_suspend_startup() {
    return -1;
}
void packages_resume_startup() {
}
void packages_settranslation(symbol*, t_pathid) {
}
void packages_path_build() {
}
void packages_rebuild(long) {
}
void packages_notifymanager() {
}
// Gives 0 for any name, without reading it.
t_pathid packages_getpackagepath(const char*) {
    return 0;
}
// The same answer as the lookup above, so the two never disagree about a name.
t_pathid packages_getpackagepath_caseinsensitive(const char*) {
    return 0;
}
// Null even for a name that was passed in, so callers must not use the result in its place
// unchecked.
symbol* packages_verifypackagename(symbol*) {
    return nullptr;
}
symbol* packages_checkduplicatepackagename(symbol*) {
    return nullptr;
}
symbol* packages_getpackagename_frompath(t_pathid) {
    return nullptr;
}
// Null for any number, so there is no copy for the caller to free.
_dictionary* packages_cloneinfo(long) {
    return nullptr;
}
_dictionary* packages_getinfo_fordomain(symbol*, long) {
    return nullptr;
}
// Returns 0 without comparing the dictionary, and leaves the output pointer as the caller set it.
long packages_is_domain_newer_than_info(symbol*, long, _dictionary*, _dictionary**) {
    return 0;
}
void* packages_getserverpackages() {
    return nullptr;
}
long packages_hasupdates() {
    return 0;
}
_dictionary* packages_prefdict_get() {
    return nullptr;
}
// Neither keeps nor frees the dictionary passed in, and gives null like the getter above.
_dictionary* packages_prefdict_update(_dictionary*) {
    return nullptr;
}
// Returns 1 for any package. Enabling or disabling one below stores nothing, so this answer
// doesn't change.
long packages_getenable(symbol*) {
    return 1;
}
long packages_getactivedomain(symbol*) {
    return 0;
}
void packages_enablepackage_internal(symbol*, long, long) {
}
// Returns -1 and stores nothing, so the active domain read above stays 0.
long packages_setactivedomain(symbol*, long) {
    return -1;
}
long packages_needsrestart(t_pathid) {
    return 0;
}
long packages_ismodified(symbol*) {
    return 0;
}
long packages_containslesson(t_pathid) {
    return 0;
}
// Returns -1 and deletes nothing.
long packages_removepackage(symbol*) {
    return -1;
}
// Returns -1 at once: the source isn't opened and nothing is put into the target path.
long packages_unpack(const char*, t_pathid, long, long) {
    return -1;
}
void packages_removepackage_infodict(symbol*) {
}
symbol* packages_getlogicalname(symbol*) {
    return nullptr;
}
void packages_beginlogicalnames() {
}
// Returns -1 and leaves both output pointers alone, so callers must not walk or free them unless
// they set them first.
long packages_getsubpathcontents(const char*, const char*, long, _linklist**, _dictionary**) {
    return -1;
}
// Null for any class and property, as in the two lookups by file name below.
symbol* class_getproperty(zubclass*, symbol*) {
    return nullptr;
}
symbol* classfilename_getproperty(symbol*, symbol*) {
    return nullptr;
}
symbol* classfilename_getproperty_forfile(symbol*, t_pathid, symbol*) {
    return nullptr;
}
// Returns -1 and adds no entry to the hash table.
long classfilename_readproperties(symbol*, t_pathid, _hashtab*) {
    return -1;
}
long classfilename_doreadproperties(const char*, t_pathid, _hashtab*) {
    return -1;
}
bundle* classfilename_loadbundle(const char*, t_pathid) {
    return nullptr;
}
// Returns 0 without comparing versions, whatever the last argument says.
long classfilename_verify_version(const char*, t_pathid, const char*, long) {
    return 0;
}
void collection_initclass() {
}
// Makes no collection and ignores the atoms, so callers must expect null.
collection* collection_new(symbol*, long, long, atom*) {
    return nullptr;
}
_dictionary* collection_todictionary(collection*) {
    return nullptr;
}
collection* collection_fromdictionary(_dictionary*) {
    return nullptr;
}
long collection_write(collection*, t_pathid) {
    return -1;
}
// There is no result to check here, and the output pointer isn't written: only a null set
// beforehand shows that no dictionary was made.
void collection_maketestdictionary(collection*, _dictionary**) {
}
collectionlist* collectionlist_new() {
    return nullptr;
}
collectionlist* collectionlist_fromdictionary(_dictionary*) {
    return nullptr;
}
_dictionary* collectionlist_todictionary(collectionlist*) {
    return nullptr;
}
// Returns -1 with the list pointer unwritten; no file is opened.
long collectionlist_read(const char*, t_pathid, collectionlist**) {
    return -1;
}
long collectionlist_write(collectionlist*, const char*, t_pathid) {
    return -1;
}
long collectionlist_writeindividual(collectionlist*, t_pathid) {
    return -1;
}
// Neither the count nor the array is written, so the -1 must be checked before a loop over the
// names.
long collectionlist_getnames(collectionlist*, long*, symbol***) {
    return -1;
}
// Returns 0 where the functions around it return -1, and still doesn't write the collection
// pointer. The result alone therefore doesn't tell that one was found.
long collectionlist_findbyname(collectionlist*, collection**, symbol*) {
    return 0;
}
long collection_getnamesinvol(const char*, t_pathid, long*, symbol***) {
    return -1;
}
collection* collection_getnamedinvol(const char*, t_pathid, symbol*) {
    return nullptr;
}
_atomarray* collection_getatomarrayforvol(const char*, t_pathid) {
    return nullptr;
}
// The output pointer stays as it was, so there is no array to free after the -1.
long collection_getallnames(_atomarray**, long) {
    return -1;
}
long collection_getall(_atomarray**, long) {
    return -1;
}
collection* collection_findnamed(symbol*, long) {
    return nullptr;
}
long collection_deletenamed(symbol*) {
    return -1;
}
// Returns -1 for any pair of names, even two equal ones.
long collection_renamenamed(symbol*, symbol*) {
    return -1;
}
// The dictionary stays untouched and with the caller.
long collection_updatefromdictionary(_dictionary*) {
    return -1;
}
}

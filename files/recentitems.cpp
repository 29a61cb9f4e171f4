// The documents and projects used last. The lists stay empty: what is opened isn't recorded.

#include "files/filetags.h"
#include "files/preferencefolder.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "zub/atom.h"
#include "zub/loader.h"
#include "zub/nametab.h"
#include "zub/path.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/systime.h"
#include "zub/typedmess.h"

#include <cstring>
#include <vector>

namespace {
// An item is kept by name and folder id; its full path name is worked out at the first get_list
// and then reused.
struct recentitem {
    symbol* name;
    t_pathid folder;
    void* menuitem;   // set when a menu is filled
    symbol* pathname; // null until it is asked for
};
using recentlist = std::vector<recentitem>;
} // namespace

static recentlist s_documents, s_projects;
static bool s_initialised;

// Empties both lists first, so a second call starts afresh. The flag is set after the reading, so
// recent_initializing is true during the first one.
void recent_init() {
    s_documents.clear();
    s_projects.clear();
    textpreferences_read("recentitems.txt", 0, 0);
    s_initialised = true;
}

long recent_initializing() {
    return !s_initialised;
}

void recent_add(const char*, short, uint32_t, long) {
}

void recent_recentfile(void*, symbol*, symbol*, long) {
}

// Fills a menu, and reads the preferences first if nobody has yet. The old entries are cleared, or
// each opening of the menu would add them again. The menu call gets the address of a field inside
// the vector, which holds only until the list grows.
static void enumerate(recentlist& list, void* menu, void* command) {
    if (!s_initialised)
        recent_init();
    g_upcalls.jmenu_clearenums(menu, command);
    for (recentitem& each : list)
        g_upcalls.jmenu_addenum2(menu, command, each.name->name, &each.menuitem);
}

void recent_enumerate(void* menu, void* command) {
    enumerate(s_documents, menu, command);
}

void recent_project_enumerate(void* menu, void* command) {
    enumerate(s_projects, menu, command);
}

// Choosing an item opens nothing.
void recent_fromcmd(void*) {
}

void recent_project_fromcmd(void*) {
}

void recent_fromname(symbol*) {
}

void recent_project_fromname(symbol*) {
}

static void get_list(recentlist& list, long* count, atom** pathnames) {
    *count = 0;
    // With an empty list or no memory the count stays 0, so callers must look at it before they
    // use *pathnames. Otherwise the array is new and not kept here.
    if (list.empty() || !(*pathnames = (atom*)sysmem_newptr(list.size() * sizeof(atom))))
        return;
    for (recentitem& each : list) {
        // Starts empty, so that gensym gets a proper text even if path_topathname writes nothing.
        char text[PATH_NAME_SIZE] = "";
        if (!each.pathname) {
            path_topathname(each.folder, each.name->name, text);
            each.pathname = gensym(text);
        }
        atom_setsym(*pathnames + (*count)++, each.pathname);
    }
}

void recent_getlist(long* count, atom** pathnames) {
    get_list(s_documents, count, pathnames);
}

void recent_project_getlist(long* count, atom** pathnames) {
    get_list(s_projects, count, pathnames);
}

void recent_save() {
}

// Picks the opener by file type. Type 0 opens nothing, and an unknown type is loaded as a patcher
// unless its name contains ".zublesson". The result is the current time in seconds, whether or not
// something was opened.
uint64_t recent_openfile(const char* name, short path, uint32_t type) {
    switch (type) {
    case 0:
        break;
    case filetype("mPrj"):
        g_upcalls.project_load(name, path);
        break;
    case filetype("mZip"):
        g_upcalls.project_unpack(name, path);
        break;
    case filetype("zubc"):
    case filetype("zb@c"):
        g_upcalls.xpcoll_open(name, path, type, 1, 0, nullptr);
        break;
    default:
        if (type == filetype("mLsn") || strstr(name, ".zublesson"))
            g_upcalls.lesson_open(name, path, 1);
        else if (void* patcher = fileload(name, path))
            object_method(patcher, "vis"_sym);
    }
    return systime_seconds();
}

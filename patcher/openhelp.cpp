// Opens the help file of an object: which one that is, and what is said when there is none.

#include "kernel/object/symbol_literal.h"
#include "kernel/text/wholechars.h"
#include "patcher/boxes/objectcategories.h"
#include "patcher/names/description.h"
#include "patcher/windowcalls.h"
#include "zub/atom.h"
#include "zub/charset.h"
#include "zub/class.h"
#include "zub/eventcontext.h"
#include "zub/jpatcher.h"
#include "zub/loader.h"
#include "zub/nametab.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/qelem.h"
#include "zub/stringutil.h"
#include "zub/typedmess.h"

#include <cstring>
#include <string>

enum { EVENTCONTEXT_HELP = 12 };

void object_openhelp(void* x) {
    symbol* name = x ? object_classname(x) : ps_;
    char file[DESCRIPTION_SIZE] = "";
    if (name == "jpatcher"_sym)
        jpatcher_helpname((_jpatcher*)x, file);
    if (name == "jbogus"_sym || name == "juibogus"_sym) { // of what is missing
        object_method(x, "helpname"_sym, file);
        name = gensym(file);
    }
    eventcontext_begin(EVENTCONTEXT_HELP, EVENTVARIANT_NONE, nullptr, nullptr);
    // For most classes the file is still empty here. openhelp answers -1 to that, which leads on
    // to the class name.
    if (name && name != ps_ && openhelp(file))
        classname_openhelp(name->name);
    eventcontext_end();
}

// Cuts between characters, so that a long name never ends in half of a multibyte one.
static std::string at_most(const char* text, size_t length) {
    return {text, strlen(text) <= length ? strlen(text) : whole_characters(text, length)};
}

static std::string helpfile_of(const char* name) {
    return std::string(name) + ".zubhelp";
}

// One file may explain several objects, each on a tab. Its window may have closed again.
static void show_tab(void*, symbol* helpname, long, atom* tab) {
    char file[PATH_NAME_SIZE];
    strncpy_zero(file, helpfile_of(helpname->name).c_str(), sizeof file);
    t_pathid folder = 0;
    uint32_t type = 0;
    // A result other than zero means that the file wasn't found, and there is no window to look
    // for.
    if (locatefile_extended(file, &folder, &type, nullptr, 0))
        return;
    void* const patcher = loader_findtoplevelwindow(file, folder);
    void* const shown =
        patcher ? object_method(patcher, "gettabpatcherbyname"_sym, atom_getsym(tab)) : nullptr;
    if (void* const view = shown ? jpatcher_get_firstview(shown) : nullptr)
        g_windows.patcherview_showtab(view);
}

void classname_openhelp(const char* name) {
    if (!name)
        return;
    char helpname[256] = "";
    std::string shown = name;
    if (nametab_helpname(helpname, gensym(name)) && *helpname)
        shown = helpname;
    else if (zubclass* c = class_getifloaded("box"_sym, gensym(name)))
        shown = class_nameget(c)->name;
    if (!openhelp(shown.c_str())) {
        if (symbol* const tab = nametab_helptab(gensym(name)); tab && *tab->name) {
            atom wanted;
            atom_setsym(&wanted, tab);
            defer_low(nullptr, (method)show_tab, gensym(shown.c_str()), 1, &wanted);
        }
        return;
    }
    if (const char* const digest = objdata_getdigest(gensym(name)))
        post("%s: %s", at_most(shown.c_str(), 1023).c_str(), digest);
    else
        error("no help file found for %s", at_most(shown.c_str(), 1023).c_str());
}

void classname_openquery(const char* name) {
    if (!name)
        return;
    // Encoding turns a byte into at most three characters, and a zero ends the text: a name of 4
    // bytes gets 13.
    std::string encoded(3 * strlen(name) + 1, 0);
    charset_urlencode(name, encoded.data());
    atom query;
    // Going through c_str() drops the unused zeros at the end of the buffer.
    atom_setsym(&query,
                gensym(at_most(("#search/" + std::string(encoded.c_str())).c_str(), 1023).c_str()));
    object_new_typed("nobox"_sym, "unibrowser"_sym, 1, &query);
}

long openhelp(const char* name) {
    if (!name || !*name)
        return -1;
    return nameload_unique(helpfile_of(name).c_str(), 0, nullptr, 1, 1) ? 0 : -1;
}

long openrefpage(const char*) {
    return -1;
}

void object_openrefpage(void*) {
}

void classname_openrefpage(const char*) {
}

void classname_openrefpage_ext(const char*, symbol*) {
}

void openrefbar(void*) {
}

void object_openquery(void*) {
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

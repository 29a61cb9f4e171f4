// Messages to the application that concern the desktop: the mouse, the menu bars, and the web.
#include "app/commands.h"
#include "app/cursor.h"
#include "app/menucommands.h"
#include "app/settings/translation.h"
#include "kernel/containers/atomlist.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "patcher/boxes/objectcategories.h"
#include "platform/launch.h"
#include "ui/console/zubwindow.h"
#include "ui/dialogs/fontpanel.h"
#include "ui/menus/jmenubar.h"
#include "ui/windows/jwind.h"
#include "zub/atom.h"
#include "zub/desktop.h"
#include "zub/dictionary.h"
#include "zub/legacy.h"
#include "zub/loader.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/preferences.h"
#include "zub/qelem.h"
#include "zub/quit.h"
#include "zub/stringutil.h"
#include "zub/typedmess.h"

#include <cerrno>
#include <cstring>
#include <string>
#include <vector>

// --- The mouse and the menu bars

static void zub_pupdate(void*, long x, long y) {
    jmouse_setposition_global((int)x, (int)y);
}

// The position holds x in its upper 16 bits and y in the lower ones. The casts bring back the
// signs, so both must lie between -32768 and 32767.
void movecursor(long position) {
    jmouse_setposition_global((int16_t)(position >> 16), (int16_t)position);
}

static void zub_movecursor(void*, long x, long y) {
    // Without the mask, the sign bits of a negative y would overwrite x. For 100 and -20 the
    // result is 6553600 + 65516 = 6619116, which movecursor() takes apart into 100 and -20 again.
    movecursor(x << 16 | (y & 0xffff));
}

static bool s_hidden; // by these messages

static void do_hidecursor(void*) {
    // cocoa_utils_hidecursor() counts its calls, but these messages don't nest: however often
    // "hidecursor" comes, it counts once, and a single "showcursor" undoes it.
    if (!std::exchange(s_hidden, true))
        cocoa_utils_hidecursor();
}

static void do_showcursor(void*) {
    // Does nothing unless "hidecursor" came before, so it can't use up a hide that another part of
    // the program asked for.
    if (std::exchange(s_hidden, false))
        cocoa_utils_showcursor();
}

template <bool show> static void do_menubar(void*) {
    cocoa_utils_showmenubar(show);
}

static void zub_zubinwmenu(void*, long on) {
    // The switch is stored the other way round: 0 sets it, other numbers clear it.
    g_zub_nostatusitem = !on;
}

static void zub_clearzubwindow(void*) {
    zubwindowcontroller_clearall();
}

static void do_favoritefont(void*, symbol* name) {
    fontpanel_addfavorite(name);
}

static void do_settranslation(void*, symbol* name) {
    translation_set(name);
}

static void zub_addobjecttocategory(void*, symbol* name, symbol* category) {
    objdata_addobjecttocategory(name, category);
}

static void zub_setbadgeforcategory(void*, symbol* category, symbol* badge) {
    objdata_setcategorybadge(category, badge);
}

// Lets a message be accepted without any effect.
static void ignore(void*, symbol*, long, atom*) {
}

// Lines of start-up files name keys so. Nothing reads them: commands have keys of their own.
struct Shortcut {
    atom key;
    symbol* text;
};
static std::vector<Shortcut> s_shortcuts;

void shortcut_addentry(atom key, long count, const atom* atoms) {
    char text[1024];
    atoms_totext_bounded(text, sizeof text, count, atoms);
    s_shortcuts.push_back({key, gensym(text)});
}

static void do_shortcut(void*, symbol*, long count, atom* atoms) {
    // The first atom is the key and the rest its text, so a line with fewer than two atoms is
    // dropped.
    if (count > 1)
        shortcut_addentry(*atoms, count - 1, atoms + 1);
}

// --- Pages

static bool is_webaddress(const char* text) {
    return !strncasecmp(text, "http://", 7) || !strncasecmp(text, "https://", 8);
}

// Patchers come from anywhere: nothing but pages of the web leaves the program.
static void do_launchbrowser(void*, symbol*, long count, atom* atoms) {
    if (count < 1 || atoms->type != ATYPE_SYM)
        return;
    const char* const address = atoms->value.as_sym->name;
    // An address that isn't of the web never reaches launch_default(). It gets an error number of
    // its own, so the user sees the same message as after a failed launch.
    if (const int failed = is_webaddress(address) ? launch_default(address) : EINVAL)
        post("Zub could not launch URL. err = %d", failed);
}

static void zub_launchbrowser(void* x, symbol*, long count, atom* atoms) {
    defer_medium(x, (method)do_launchbrowser, nullptr, count, atoms);
}

static void do_htmlref(void* x, symbol*, long count, atom* atoms) {
    if (count < 1 || atoms->type != ATYPE_SYM)
        return;
    char name[PATH_NAME_SIZE], pathname[PATH_NAME_SIZE];
    const char* const object = atoms->value.as_sym->name;
    strncpy_zero(name, (std::string(object) + ".zubref.xml").c_str(), sizeof name);
    t_pathid folder = 0;
    uint32_t type = 0;
    // Both calls answer 0 when they succeed. For "metro" the search is for "metro.zubref.xml", and
    // the full path then goes back to the object as its message "showdoc".
    if (!locatefile_extended(name, &folder, &type, nullptr, 0) &&
        !path_topathname(folder, name, pathname)) {
        atom page;
        atom_setsym(&page, gensym(pathname));
        object_method_typed(x, "showdoc"_sym, 1, &page, nullptr);
        return;
    }
    post("Zub could not locate %s.zubref.xml", object);
    post("Please make sure that the xml object ");
    post("reference is in the Zub search path.");
}

static void zub_htmlref(void* x, symbol*, long count, atom* atoms) {
    defer_medium(x, (method)do_htmlref, nullptr, count, atoms);
}

// --- Projects from the web

static void* s_zuburl;

static void free_zuburl() {
    // The pointer is cleared before the object goes, so nothing finds a freed one in it.
    object_free(std::exchange(s_zuburl, nullptr));
}

// The object, what it found, and the file's name in the temporary folder.
static void zub_urlcompletion_project(void*, _dictionary* result, symbol* name) {
    long status = 0, length = 0;
    // A result without these entries is dropped silently.
    if (!dictionary_hasentry(result, "status"_sym) || !dictionary_hasentry(result, "body"_sym))
        return;
    dictionary_getlong(result, "status"_sym, &status);
    dictionary_getlong(result, "content_length_download"_sym, &length);
    // 200 means that the file came, 304 that it hasn't changed; others, such as 404, are reported.
    // Only a download with a length above 0 is unpacked, so a 304 without content does nothing
    // more.
    if (status != 200 && status != 304)
        error("url: status response %ld", status);
    else if (length)
        g_upcalls.project_unpack(name->name, path_tempfolder());
}

static void zub_openurl(const char* url, const char* name, method completion) {
    if (!s_zuburl) {
        s_zuburl = object_new("box"_sym, "zuburl"_sym);
        if (!s_zuburl)
            return error("openprojecturl: nothing here can load files from the web");
        // Stands inside the condition so that it is installed when an object is made, not for each
        // download.
        quittask_install((method)free_zuburl, nullptr);
    }
    char systempath[PATH_NAME_SIZE];
    // Anything but 0 means that the name and the folder give no usable path.
    if (path_toabsolutesystempath(path_tempfolder(), name, systempath))
        return error("openprojecturl: no file can be named %s", name);
    _dictionary* const request = dictionary_new();
    dictionary_appendsym(request, "http_method"_sym, "get"_sym);
    dictionary_appendstring(request, "url"_sym, url);
    dictionary_appendstring(request, "filename_out"_sym, systempath);
    // A project that is opened again replaces the file of its last download.
    dictionary_appendlong(request, "overwrite_output_file"_sym, 1);
    // The name travels along as a symbol and comes back as the last argument of the completion,
    // which needs it to find the file.
    object_method(s_zuburl, "set_dictionary"_sym, request, completion, gensym(name));
    object_free(request);
}

// An address, or the beginning of one that holds no "/" yet, and its further parts.
static void do_openprojecturl(void*, symbol*, long count, atom* atoms) {
    std::string url = count > 0 ? atom_getsym(atoms)->name : "";
    std::string name;
    // An address in one piece is used alone, and further atoms are ignored. The atoms "http:",
    // "/host" and "demo.zubzip" have no "/" in the first, so they are joined with one before each
    // further part, which gives the two that must follow "http:".
    if (const size_t slash = url.rfind('/'); slash != url.npos)
        name = url.substr(slash + 1);
    else
        for (long i = 1; i < count; ++i) {
            const std::string part = atom_getsym(atoms + i)->name;
            url += "/" + part;
            // The last part with ".zubzip" gives the name. If it has no "/", rfind() gives npos,
            // and npos + 1 is 0, so the whole part is taken.
            if (part.find(".zubzip") != std::string::npos)
                name = part.substr(part.rfind('/') + 1);
        }
    // "demo.zubzip?v=2" becomes "demo.zubzip"; without either sign the name stays whole.
    name = name.substr(0, name.find_first_of("?#"));
    // The name is empty when the address ends in "/". "." and ".." would name the temporary folder
    // itself and the one above it, not a file.
    if (!is_webaddress(url.c_str()) || name.empty() || name == "." || name == "..")
        return error("openprojecturl: malformed URL");
    zub_openurl(url.c_str(), name.c_str(), (method)zub_urlcompletion_project);
}

std::span<const command> desktop_commands() {
    // The rows are static because the span only points to them. Those wrapped in on_mainthread
    // have their work done there; "zubinwmenu" and "clearzubwindow" call their functions directly.
    static const command rows[] = {
        {"pupdate", (method)on_mainthread<zub_pupdate>, {ATYPE_LONG, ATYPE_LONG}},
        {"movecursor", (method)on_mainthread<zub_movecursor>, {ATYPE_DEFLONG, ATYPE_DEFLONG}},
        {"hidecursor", (method)on_mainthread<do_hidecursor>, {}},
        {"showcursor", (method)on_mainthread<do_showcursor>, {}},
        {"hidemenubar", (method)on_mainthread<do_menubar<false>>, {}},
        {"showmenubar", (method)on_mainthread<do_menubar<true>>, {}},
        {"editmenustatus", (method)ignore, {}},
        {"shortcut", (method)on_mainthread<do_shortcut>, {ATYPE_GIMME}},
        {"zubinwmenu", (method)zub_zubinwmenu, {ATYPE_LONG}},
        {"clearzubwindow", (method)zub_clearzubwindow, {}},
        {"favoritefont", (method)on_mainthread<do_favoritefont>, {ATYPE_SYM}},
        {"settranslation", (method)on_mainthread<do_settranslation>, {ATYPE_DEFSYM}},
        {"addobjecttocategory",
         (method)on_mainthread<zub_addobjecttocategory>,
         {ATYPE_SYM, ATYPE_SYM}},
        {"setbadgeforcategory",
         (method)on_mainthread<zub_setbadgeforcategory>,
         {ATYPE_SYM, ATYPE_SYM}},
        {"launchbrowser", (method)zub_launchbrowser, {ATYPE_GIMME}},
        {"launch_browser", (method)zub_launchbrowser, {ATYPE_GIMME}},
        {"htmlref", (method)zub_htmlref, {ATYPE_GIMME}},
        {"html_ref", (method)zub_htmlref, {ATYPE_GIMME}},
        {"openprojecturl", (method)on_mainthread<do_openprojecturl>, {ATYPE_GIMME}},
    };
    return rows;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

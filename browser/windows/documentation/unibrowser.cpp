/*
 * Finds the folders with pages for three kinds of browser window, remembers each kind's place on
 * the screen, and handles the messages and commands of such a window. The table s_kinds is shared
 * by all of it: preferences write the places, the search for pages writes versions and base URLs,
 * and the window code reads them. unibrowser_initclass fills the styles, defines the preferences
 * and then runs unibrowser_getbasepaths, which can be called again later. Commands go to the web
 * box or to the view, and unibrowser_notify drops objects that are freed and ends the window along
 * with its patcher.
 */
#include "browser/windows/documentation/unibrowser.h"

#include "browser/search/searchserver.h"
#include "browser/windows/searchsidebar/sidebarsearch.h"
#include "files/userfolders/preferencefolder.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "ui/dialogs/about.h"
#include "ui/following.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/charset.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/dictionary_files.h"
#include "zub/jbox.h"
#include "zub/object.h"
#include "zub/patcherview.h"
#include "zub/path.h"
#include "zub/preferences.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/semver.h"
#include "zub/stringutil.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <iterator>

namespace {

constexpr _rect first_place = {100, 100, 800, 600};
// Both sizes count the terminating zero, so a URL has at most 2047 characters.
constexpr size_t version_size = 64, url_size = 2048;

struct PageKind {
    const char* name;
    const char* folder; // of its pages
    _rect place = first_place;
    unistyle style{};
    std::string version{}; // that was installed with the program
    // The URL of the kind's index.html itself, not of its folder; empty while no pages are found.
    std::string base{};
};

// The first entry also serves for unknown kinds. The labels in define_preferences follow the same
// order.
PageKind s_kinds[] = {{"docs", "docs"}, {"file", "file"}, {"pman", "package"}};
zubclass* s_class;

// A null or unknown name gives the first kind, so callers needn't check the result.
PageKind& kind_of(const symbol* name) {
    const auto found = std::find_if(std::begin(s_kinds), std::end(s_kinds), [=](const auto& each) {
        return name && !strcmp(each.name, name->name);
    });
    return found == std::end(s_kinds) ? *s_kinds : *found;
}

// --- Where the pages are

bool has_version(const char* text) {
    // Zeroed first, so that semver_free has a defined value to work on when parsing fails.
    semver version{};
    const bool valid = !semver_parse(text, &version);
    semver_free(&version);
    return valid;
}

// False as well when either text can't be parsed, so a caller that needs a valid version has to
// ask has_version, too. The comparison is strict: 1.4.0 is not older than 1.4.0.
bool is_older(const char* version, const char* than) {
    semver a{}, b{};
    const bool older =
        !semver_parse(version, &a) && !semver_parse(than, &b) && semver_compare(a, b) < 0;
    semver_free(&a);
    semver_free(&b);
    return older;
}

// Empty when info.json is missing, can't be read or names no version. The text is copied, cut to
// 63 characters if need be, before the dictionary it came from is freed.
std::string version_in(t_pathid folder) {
    _dictionary* info = nullptr;
    const char* version = nullptr;
    char text[version_size] = "";
    if (path_exists(folder, "info.json") && !dictionary_read("info.json", folder, &info) && info &&
        !dictionary_getstring(info, "version"_sym, &version) && version)
        strncpy_zero(text, version, sizeof text);
    object_free(info);
    return text;
}

// Gives 0 for a missing folder and also accepts 0 as its parent, so lookups can be chained and
// checked once at the end.
t_pathid subfolder(t_pathid folder, const char* name) {
    t_pathid inner = 0;
    return folder && path_namesfolder(folder, name, 0) && !path_getpath(folder, name, &inner)
               ? inner
               : (t_pathid)0;
}

// Pages of this version of the program come before those for all.
t_pathid pages_in(t_pathid place) {
    char text[512] = "", number[64] = "";
    sysabout_getversion(text);
    // Takes the word after "Version ": "Version 1.2.3 (x)" gives "1.2.3". The width of 63 leaves
    // room for the terminating zero. With any other beginning, number stays empty and place itself
    // is searched.
    sscanf(text, "Version %63s", number);
    const t_pathid own = *number ? subfolder(place, number) : (t_pathid)0;
    return subfolder(own ? own : place, "unibrowser");
}

t_pathid installed_place() {
    t_pathid folder = 0;
    return path_sysnameinpath("docs", &folder) ? (t_pathid)0 : folder;
}

// Has to run before look_in, which measures the pages it finds against these versions. A kind
// without an installed folder gets an empty version, which sets no lower limit.
void read_installed_versions() {
    const t_pathid pages = pages_in(installed_place());
    for (PageKind& each : s_kinds) {
        const t_pathid folder = subfolder(pages, each.folder);
        each.version = folder ? version_in(folder) : "";
    }
}

// Pages need a version, and one that isn't older than that which came with the program.
bool is_new_enough(const PageKind& kind, const std::string& version) {
    // With 1.4.0 installed, 1.3.9 is refused, while 1.4.0 and 1.5.0 are accepted.
    return has_version(version.c_str()) &&
           (kind.version.empty() || !is_older(version.c_str(), kind.version.c_str()));
}

std::string url_of(t_pathid folder) {
    // Encoding can turn one byte into three, as a space into %20, hence three times the room.
    char pathname[PATH_NAME_SIZE], plain[PATH_NAME_SIZE], encoded[3 * PATH_NAME_SIZE];
    if (path_topathname(folder, "index.html", pathname) ||
        path_nameconform(pathname, plain, PATH_STYLE_NATIVE, PATH_TYPE_BOOT))
        return {};
    charset_urlencode(plain, encoded);
    const std::string url = std::string("file://") + encoded;
    // A URL that is too long counts as no pages. goto_url relies on this: cutting an address to
    // the same limit can't cut into the base.
    return url.size() < url_size ? url : std::string();
}

void look_in(t_pathid place) {
    const t_pathid pages = pages_in(place);
    for (PageKind& each : s_kinds) {
        // A kind that already has a base is passed over, so the place searched first wins. If
        // url_of fails, the base stays empty and the next place still gets its chance.
        const t_pathid folder = each.base.empty() ? subfolder(pages, each.folder) : (t_pathid)0;
        if (folder && path_exists(folder, "index.html") && is_new_enough(each, version_in(folder)))
            each.base = url_of(folder);
    }
}

// --- Preferences: where the windows are, and whether they are open

// "unibrowser_docsrect" is about "docs".
PageKind* kind_of_preference(void* attribute, const char* what) {
    // Builds each possible name and compares: "unibrowser_pmanopen" with "open" finds "pman". Null
    // when the attribute belongs to no kind or to the other preference.
    const std::string name = ((symbol*)object_method(attribute, "getname"_sym))->name;
    for (PageKind& each : s_kinds)
        if (name == std::string("unibrowser_") + each.name + what)
            return &each;
    return nullptr;
}

long get_rect(void*, void* attribute, long* count, atom** atoms) {
    const PageKind* const kind = kind_of_preference(attribute, "rect");
    if (!kind)
        return KERR_GENERIC;
    return give_atoms(4, count, atoms, [kind](atom* a) {
        // The order must match the one in which set_rect reads the atoms.
        const double values[] = {kind->place.x, kind->place.y, kind->place.width,
                                 kind->place.height};
        for (int i = 0; i < 4; ++i)
            atom_setfloat(a + i, values[i]);
    });
}

long set_rect(void*, void* attribute, long count, atom* atoms) {
    PageKind* const kind = kind_of_preference(attribute, "rect");
    // Refuses a short list before anything is changed, so a rectangle is never half replaced.
    if (!kind || count < 4)
        return KERR_GENERIC;
    kind->place = {atom_getfloat(atoms), atom_getfloat(atoms + 1), atom_getfloat(atoms + 2),
                   atom_getfloat(atoms + 3)};
    // The style holds a copy besides its pointer to place, so both have to change together.
    kind->style.rect = kind->place;
    return KERR_NONE;
}

long get_open(void*, void* attribute, long* count, atom** atoms) {
    if (!kind_of_preference(attribute, "open"))
        return KERR_GENERIC;
    // Reports closed in every case; set_open accepts a value and drops it.
    return give_atoms(1, count, atoms, [](atom* a) { atom_setlong(a, 0); });
}

// There are no windows that could be opened again.
long set_open(void*, void* attribute, long, atom*) {
    return kind_of_preference(attribute, "open") ? KERR_NONE : KERR_GENERIC;
}

void define_preferences() {
    // In the order of s_kinds, since both are read with the same index.
    constexpr const char* labels[] = {"Documents Browser", "File Browser", "Package Manager"};
    for (size_t i = 0; i < std::size(s_kinds); ++i) {
        const std::string name = std::string("unibrowser_") + s_kinds[i].name, label = labels[i];
        preferences_define((name + "rect").c_str(), "atom", (label + " Window Location").c_str(),
                           "rect", nullptr, 0, (method)get_rect, (method)set_rect,
                           PREFERENCE_INVISIBLE);
        preferences_define((name + "open").c_str(), "long", (label + " Open State").c_str(),
                           nullptr, nullptr, 0, (method)get_open, (method)set_open,
                           PREFERENCE_INVISIBLE);
    }
}

// --- A window

void send_to_page(unibrowser* x, symbol* message) {
    if (x->webbox)
        object_method_typed(x->webbox, message, 0, nullptr, nullptr);
}

// Addresses within the pages may come without their beginning.
void goto_url(unibrowser* x, symbol* url) {
    // url must not be null. An address that doesn't start with the base is appended to it: "#a"
    // becomes the URL of index.html followed by "#a". An empty base counts as no match, since
    // otherwise every address would seem to be inside.
    const std::string& base = unibrowser_basepath(x->kind);
    const auto inside = [&](const symbol* each) {
        return each && !base.empty() && !strncmp(each->name, base.c_str(), base.size());
    };
    std::string whole = inside(url) ? url->name : base + url->name;
    whole.resize(std::min(whole.size(), url_size - 1));
    // When this symbol has an object and the window already shows one of the pages, only the part
    // after the base is sent, so the web box needn't load anew. Otherwise the web box reads the
    // whole address.
    void* const pages = "##zidozozev_docs##"_sym->thing;
    if (pages && inside(x->url)) {
        _dictionary* const place = dictionary_new();
        dictionary_appendstring(place, "url"_sym, whole.c_str() + base.size());
        object_method(pages, "goto_url"_sym, place);
        object_free(place);
    } else if (x->webbox) {
        atom address;
        atom_setsym(&address, gensym(whole.c_str()));
        object_method_typed(x->webbox, "read"_sym, 1, &address, nullptr);
    }
    // Kept as the full address, because the next call compares it with the base to choose between
    // the two ways.
    x->url = gensym(whole.c_str());
}

void go_home(unibrowser* x) {
    // Searches again first, so that pages that came meanwhile are found. If the base has changed,
    // the old address is no longer inside it, and goto_url makes the web box read the new page.
    unibrowser_getbasepaths();
    goto_url(x, gensym(unibrowser_basepath(x->kind).c_str()));
}

bool page_says(unibrowser* x, symbol* question) {
    // The web box writes its answer here; without a web box it stays 0, which disables the
    // command.
    char answer = 0;
    if (x->webbox)
        object_method(x->webbox, question, &answer);
    return answer != 0;
}

bool finds(const unibrowser* x) {
    return x->view && object_method(x->view, "find_active"_sym);
}

// The one list of commands: unibrowser_initclass registers every name in it, run_command and
// can_run look names up in it. A new command needs only a row here.
const struct {
    const char* name;
    void (*run)(unibrowser* x, long count, atom* atoms);
    bool (*enabled)(unibrowser* x);
} s_commands[] = {
    {"browser_fwd", [](unibrowser* x, long, atom*) { send_to_page(x, "forward"_sym); },
     [](unibrowser* x) { return page_says(x, "canforward"_sym); }},
    {"browser_back", [](unibrowser* x, long, atom*) { send_to_page(x, "back"_sym); },
     [](unibrowser* x) { return page_says(x, "canback"_sym); }},
    {"find",
     [](unibrowser* x, long count, atom* atoms) {
         if (x->view)
             object_method_typed(x->view, "rawfind"_sym, count, atoms, nullptr);
     },
     [](unibrowser*) { return true; }},
    {"findnext",
     [](unibrowser* x, long, atom*) {
         if (x->webbox)
             object_method(x->webbox, "findnextclicked"_sym);
     },
     [](unibrowser* x) { return finds(x); }},
    {"findprev",
     [](unibrowser* x, long, atom*) {
         if (x->webbox)
             object_method(x->webbox, "findprevclicked"_sym);
     },
     [](unibrowser* x) { return finds(x); }},
    {"browser_home", [](unibrowser* x, long, atom*) { go_home(x); },
     [](unibrowser* x) { return x->webbox != nullptr; }},
};

void run_command(unibrowser* x, symbol* name, long count, atom* atoms, atom* result) {
    // Symbols are unique for each text, so comparing pointers is enough. The names differ, so at
    // most one row runs, and the result is 1 in any case.
    for (const auto& each : s_commands)
        if (name == gensym(each.name))
            each.run(x, count, atoms);
    if (result)
        atom_setlong(result, 1);
}

long can_run(unibrowser* x, symbol* name) {
    for (const auto& each : s_commands)
        if (name == gensym(each.name))
            return each.enabled(x);
    return 0;
}

long unibrowser_updatecommand(unibrowser* x, symbol* command, long* flag) {
    // The flag becomes 0 for these editing commands and 1 for all others.
    constexpr const char* texts[] = {"cut", "copy", "paste", "selectall", "clr", "redo", "undo"};
    *flag = std::none_of(std::begin(texts), std::end(texts),
                         [=](const char* each) { return command == gensym(each); });
    return object_commandenabled(x, command);
}

// Needs both the server and the web box. It runs after each page load and whenever the port
// changes, so the page learns the port whichever comes last.
void tell_port(const unibrowser* x) {
    const auto* const server = (sidebarsearchserver*)x->server;
    if (!server || !x->webbox)
        return;
    atom port;
    atom_setlong(&port, server->port);
    object_method_typed(x->webbox, "port"_sym, 1, &port, nullptr);
}

void lay_out(const unibrowser* x) {
    _rect rect{};
    patcherview_get_rect(x->view, &rect);
    // The box is placed in the view's own coordinates, so only the size of the view's rectangle
    // counts.
    rect.x = rect.y = 0;
    if (x->webbox)
        jbox_set_rect_for_view(x->webbox, x->view, &rect);
}

void unibrowser_notify(unibrowser* x, symbol*, symbol* message, void* sender, void* data) {
    if (message == "free"_sym) {
        // Worked out before object_forget, which is given the address of x->patcher and may clear
        // it.
        const bool ends = sender == x->patcher;
        object_detach_byptr(x, sender);
        object_forget(sender, {&x->patcher, &x->view, &x->webbox, &x->server});
        // Deferred, because x is still in use here: freeing it at once would pull it away from
        // under its own notification.
        if (ends)
            defer_low(x, (method)object_free, nullptr, 0, nullptr);
    } else if (message == "onloadend"_sym) {
        tell_port(x);
        if (x->view)
            object_method(x->view, "select"_sym);
    } else if (message == "attr_modified"_sym && data) {
        const auto* const name = (symbol*)object_method(data, "getname"_sym);
        if (name == "port"_sym)
            tell_port(x);
        else if (name == "rect"_sym && sender == x->view)
            lay_out(x);
    }
}

// There are no pages that could be shown.
void* unibrowser_new(symbol*, long, atom*) {
    return nullptr;
}

void unibrowser_free(unibrowser* x) {
    // The place is saved only while the view is there to be asked; if it went first, the kind
    // keeps the place it had.
    if (x->view) {
        PageKind& kind = kind_of(x->kind);
        patcherview_get_rect(x->view, &kind.place);
        kind.style.rect = kind.place;
    }
    for (object** const place : {&x->server, &x->webbox, &x->view, &x->patcher})
        object_follow(x, *place, nullptr);
}

} // namespace

// Points into a static table, so it stays valid while the program runs.
unistyle* unibrowser_style(const symbol* kind) {
    return &kind_of(kind).style;
}

// The reference stays valid, but its text changes with the next unibrowser_getbasepaths; keep a
// copy or a symbol, as go_home does.
const std::string& unibrowser_basepath(const symbol* kind) {
    return kind_of(kind).base;
}

void unibrowser_getbasepaths() {
    // Cleared first, because look_in leaves any base alone that is already set.
    for (PageKind& each : s_kinds)
        each.base.clear();
    read_installed_versions();
    t_pathid settings = 0, updates = 0;
    // Updates are searched before the installed pages and so win if they are new enough. With
    // 1.4.0 installed, an update 1.5.0 is taken; for an update 1.3.0 the base stays empty until
    // the installed place is searched.
    if (!preferences_path(nullptr, 1, &settings) &&
        !preferences_subpath("Updates", settings, 1, &updates))
        look_in(updates);
    look_in(installed_place());
}

void unibrowser_initclass() {
    if (s_class)
        return;
    zubclass* const c = class_new("unibrowser", (method)unibrowser_new, (method)unibrowser_free,
                                  sizeof(unibrowser), nullptr, ATYPE_GIMME, 0);
    const messagerow messages[] = {
        {"notify", (method)unibrowser_notify},
        {"updatecommand", (method)unibrowser_updatecommand},
    };
    class_addmessages(c, messages);
    for (const auto& each : s_commands)
        class_addcommand(c, (method)run_command, (method)can_run, nullptr, each.name);
    class_addattr(
        c, attr_offset_new("view", "object"_sym, 0, nullptr, nullptr, offsetof(unibrowser, view)));
    class_register("nobox"_sym, c);
    s_class = c;
    // The styles are filled before the preferences are defined, since set_rect writes into them
    // and a stored rectangle would be lost if this came later.
    for (PageKind& each : s_kinds)
        each.style = {gensym(each.name), each.place, 0, &each.place, {1, 1, 1, 1}};
    define_preferences();
    unibrowser_getbasepaths();
    sidebarsearch_initclass(); // whose tab shows as soon as there is the class
}

void unibrowser_communicator_initclass() {
}

void unibrowser_communicator_shutdown() {
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

/*
 * Keeps one floating window with a headline and a text, and the tables of texts for it.
 * jclue_writemessage finds a clue by class and item, and jclue_writetext stores it in static
 * strings, so that it outlasts the window and a new one starts with it. jclue_show makes the
 * window when needed, as a patcher with two comment boxes. From then on jclue_notify follows its
 * colours, size and closing. Making a window or looking up a clue first runs jclue_initclass,
 * which registers the class, loads the tables and defines the preferences for place and startup.
 */
#include "ui/windows/jclue.h"

#include "kernel/attributes/attributetable.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/newpatcher.h"
#include "zub/atom.h"
#include "zub/atomlist.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/dictionary_files.h"
#include "zub/jbox.h"
#include "zub/jcolor.h"
#include "zub/jpatcher.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/patcherview.h"
#include "zub/path.h"
#include "zub/preferences.h"
#include "zub/qelem.h"
#include "zub/quit.h"
#include "zub/registry.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstddef>
#include <string>
#include <unordered_map>
#include <utility>

namespace {
struct jclue {
    object header;
    void* obex;
    _jpatcher* patcher; // owned
    // Both boxes live in the patcher and are not freed here; when the patcher goes first,
    // jclue_notify clears them.
    _jbox* text;
    _jbox* headline;
    object* view; // once it listens to it
    bool imbedded;
};

struct clue {
    symbol *headline, *text; // or the empty symbol
};
using items = std::unordered_map<symbol*, clue>;
} // namespace

static zubclass* s_class;
static jclue* s_clue; // while there is a window
static std::string s_headline, s_text;
static bool s_usertext;
// Where the next window opens. The preferences set it, and hiding or closing the window stores its
// last place here.
static _rect s_rect{200, 200, 140, 300};
static int8_t s_atstartup;

// Made once and never destroyed, so it stays usable while other statics are torn down at exit.
static std::unordered_map<symbol*, items>& tables() {
    static auto& all = *new std::unordered_map<symbol*, items>;
    return all;
}

// --- Tables

static symbol* translated(_dictionary* d, symbol* key) {
    symbol* text = nullptr;
    if (dictionary_getsym(d, key, &text) || !text || text == ps_)
        return ps_;
    return gensym(str_tr(text->name));
}

static const atom* elements_of(_dictionary* d, symbol* key, long* count) {
    atom* atoms = nullptr;
    *count = 0;
    return dictionary_getatoms(d, key, count, &atoms) ? nullptr : atoms;
}

void jclue_class_fromdictionary(_dictionary* d) {
    symbol* name = nullptr;
    if (dictionary_getsym(d, "class"_sym, &name) || !name)
        return;
    // A class that is read again starts from an empty table: its old items are dropped, not
    // merged. Within one class, the last element with the same id wins.
    items& table = tables()[name] = {};
    long count = 0;
    const atom* const elements = elements_of(d, "elements"_sym, &count);
    for (long i = 0; i < count; ++i) {
        auto* const each = (_dictionary*)atom_getobjclass((atom*)elements + i, "dictionary"_sym);
        symbol* id = nullptr;
        if (each && !dictionary_getsym(each, "id"_sym, &id) && id)
            table[id] = {translated(each, "head"_sym), translated(each, "text"_sym)};
    }
}

// The result is that of reading the file, and says nothing of whether clues were in it.
long jclue_interface_fromjsonfile(const char* filename, short path) {
    _dictionary* d = nullptr;
    const long result = dictionary_read(filename, path, &d);
    if (!d)
        return result;
    long count = 0;
    const atom* const classes = elements_of(d, "clues"_sym, &count);
    for (long i = 0; i < count; ++i)
        if (void* const each = atom_getobjclass((atom*)classes + i, "dictionary"_sym))
            jclue_class_fromdictionary((_dictionary*)each);
    object_free(d);
    return result;
}

long jclue_interface_fromfile(const char* filename, short path) {
    return path_exists(path, filename) ? jclue_interface_fromjsonfile(filename, path) : -1;
}

// The texts handed out are the names of symbols, not copies, and the caller must not free them.
// When nothing is found both pointers stay as they were.
long jclue_getmessage(symbol* classname, symbol* itemname, char** headline, char** text) {
    jclue_initclass();
    const auto table = tables().find(classname);
    if (table == tables().end())
        return KERR_GENERIC;
    const auto item = table->second.find(itemname);
    if (item == table->second.end())
        return KERR_GENERIC;
    *headline = (char*)item->second.headline->name;
    *text = (char*)item->second.text->name;
    return KERR_NONE;
}

// --- The window

static _jbox* new_comment(_jpatcher* patcher, const _rect& rect, bool bold) {
    _dictionary* const d = dictionary_new();
    atom clear[4];
    // Gives 1, 1, 1, 0: white with no opacity, so that the patcher's background, which
    // jclue_writetext colours, shows through.
    for (int i = 0; i < 4; ++i)
        atom_setfloat(clear + i, i < 3);
    dictionary_appendsym(d, "zubclass"_sym, "comment"_sym);
    dictionary_appendtrect(d, "patching_rect"_sym, &rect);
    dictionary_appendsym(d, "fontname"_sym, systemfontsym());
    dictionary_appendfloat(d, "fontsize"_sym, 12.76);
    dictionary_appendlong(d, "fontface"_sym, bold);
    dictionary_appendatoms(d, "bgcolor"_sym, 4, clear);
    _jbox* const box = newobject_fromdictionary(patcher, d);
    object_free(d);
    return box;
}

static void* colors() {
    return "jcolor_id2color"_sym->thing;
}

static jclue* new_window() {
    jclue_initclass();
    auto* const x = (jclue*)object_alloc(s_class);
    _dictionary* const d = dictionary_new();
    _jpatcher* const patcher = newpatcher_fromdictionary(d);
    if (!x || !patcher) {
        object_free(x);
        return nullptr;
    }
    x->patcher = patcher;
    jpatcher_set_defrect(patcher, &s_rect);
    jpatcher_set_title(patcher, gensym(str_tr("Clue")));
    object_attr_setlong(patcher, "presentation"_sym, 0);
    object_attr_setlong(patcher, "locked"_sym, 1);
    object_attr_setlong(patcher, "enablehscroll"_sym, 0);
    object_attr_setlong(patcher, "enablevscroll"_sym, 0);
    object_attr_setsym(patcher, "toolbarid"_sym, ps_);
    object_attach_byptr_register(x, patcher, "nobox"_sym);
    object_attach_byptr_register(x, colors(), "nobox"_sym);
    // Places to begin with: the headline is 18 high and the text starts 2 below it. Once there is
    // a view, resize_text fits both to it.
    x->headline = new_comment(patcher, {0, 0, s_rect.width, 18}, true);
    x->text = new_comment(patcher, {0, 20, s_rect.width, s_rect.height - 18}, false);
    object_method(patcher, "noedit"_sym);
    return x;
}

static void jclue_free(jclue* x) {
    // Cleared first, so that a jclue_writetext called during what follows finds no window.
    if (s_clue == x)
        s_clue = nullptr;
    object_detach_byptr(x, colors());
    // Detached before the patcher is freed. Otherwise the end of the view would reach jclue_notify
    // and be remembered as the user closing the window.
    if (x->view)
        object_detach_byptr(x, std::exchange(x->view, nullptr));
    // The pointer is cleared and the patcher detached before it is freed, as its message would
    // otherwise have jclue_notify free this object a second time.
    if (_jpatcher* const patcher = std::exchange(x->patcher, nullptr)) {
        object_detach_byptr(x, patcher);
        object_free(patcher);
    }
}

static bool invites() {
    return s_headline.empty() && s_text.empty();
}

static void resize_text(const jclue* x) {
    _rect view{}, above{};
    if (!x->view || !x->headline || !x->text || patcherview_get_rect(x->view, &view))
        return;
    above = {0, 0, view.width, 18};
    jbox_set_rect_for_view(x->headline, x->view, &above);
    // Read back, since the box may have taken another height than the one asked for, and the text
    // goes 2 below its real end.
    jbox_get_rect_for_view(x->headline, x->view, &above);
    _rect below{above.x, above.y + above.height + 2, above.width, view.height};
    // In a view 300 high, with a headline of 18, the text moves from 20 to 300 / 2 - 18 = 132. In
    // one 60 high the middle would be 12, so it stays at 20, clear of the headline.
    if (invites()) // two lines in the middle
        below.y = std::max(below.y, view.height / 2 - 18);
    jbox_set_rect_for_view(x->text, x->view, &below);
}

// Runs deferred from jclue_show, perhaps more than once before a view is known; the check keeps it
// from attaching twice.
static void listen(jclue* x) {
    auto* const view = x->patcher ? (object*)jpatcher_get_firstview(x->patcher) : nullptr;
    if (x->view || !view)
        return;
    x->view = view;
    object_attach_byptr_register(x, view, "nobox"_sym);
    resize_text(x);
}

static void remember_open(bool open) {
    s_atstartup = open;
    preferences_setchar("cluewindow_startup", open);
}

// Needs x->view, so callers must not clear it before.
static void visible_changed(jclue* x, bool visible) {
    if (!visible)
        patcherview_get_rect(x->view, &s_rect);
    // Windows also vanish when the program quits. That doesn't count as closing, so a window open
    // until then is still remembered as open.
    if (visible || !object_attr_getlong("zub"_sym->thing, "quitting"_sym))
        remember_open(visible);
}

static void hear_view(jclue* x, symbol* attribute) {
    if (attribute == "rect"_sym)
        resize_text(x);
    else if (attribute == "visible"_sym)
        visible_changed(x, object_attr_getlong(x->view, "visible"_sym) != 0);
}

static void* jclue_notify(jclue* x, symbol*, symbol* message, void* sender, void* data) {
    // The colours that jclue_writetext looks up; a change of others needs no new drawing.
    symbol* const shown[] = {"clue_system_background"_sym, "clue_user_background"_sym,
                             "clue_text"_sym, "toolbar_enabled_off"_sym};
    if (message == "color_modified"_sym && std::ranges::count(shown, (symbol*)data)) {
        jclue_writetext(-1, s_headline.c_str(), s_text.c_str());
    } else if (message == "free"_sym && x->view && sender == x->view) {
        visible_changed(x, false); // it says nothing else when the user closes it
        x->view = nullptr;
    } else if (message == "free"_sym && sender == x->patcher) {
        // The patcher is already being freed by someone else. With the pointer cleared, jclue_free
        // leaves it alone and only lets go of the rest. After object_free, x must not be touched.
        x->patcher = nullptr;
        x->headline = x->text = nullptr;
        object_free(x);
    } else if (message == "attr_modified"_sym && x->view && sender == x->view && data) {
        hear_view(x, (symbol*)object_method(data, "getname"_sym));
    }
    return nullptr;
}

static void jclue_updatelookandfeel(jclue* x) {
    for (_jbox* const box : {x->headline, x->text})
        if (box)
            object_attr_setsym(box, "fontname"_sym, systemfontsym());
}

// Claims every command as handled, and leaves the answer to object_commandenabled.
static long jclue_updatecommand(jclue* x, symbol* command, long* handled) {
    if (handled)
        *handled = 1;
    return object_commandenabled(x, command);
}

void jclue_show() {
    if (!s_clue)
        s_clue = new_window();
    if (!s_clue)
        return;
    void* const zub = "zub"_sym->thing;
    // Asked before the window is shown, as showing it may make it the active one.
    void* const active = zub ? object_attr_getobj(zub, "activewindow"_sym) : nullptr;
    object_method(s_clue->patcher, "vis"_sym);
    // Once for each window, however often it is shown.
    if (!s_clue->imbedded)
        jpatcher_patchernotify(s_clue->patcher, "imbed"_sym);
    s_clue->imbedded = true;
    if (void* const view = jpatcher_get_firstview(s_clue->patcher)) {
        if (void* const window = object_method(view, "getholder"_sym))
            object_attr_setlong(window, "floating"_sym, 1);
        object_attr_setobj(view, "owner"_sym, s_clue);
        object_attr_setlong(view, "listwindow"_sym, 0);
    }
    if (active) // the window with which the user works keeps the keys
        object_method(active, "bringtofront"_sym);
    if (!s_clue->view)
        defer_low(s_clue, (method)listen, nullptr, 0, nullptr);
    // A new window has empty boxes; this fills them with the texts written last, even those from
    // before it existed.
    jclue_writetext(-1, s_headline.c_str(), s_text.c_str());
    remember_open(true);
}

void jclue_shutdown() {
    if (jclue* const x = std::exchange(s_clue, nullptr))
        object_free(x);
}

// --- Texts

void jclue_writetext(long kind, const char* headline, const char* text) {
    // Copied first, as they may point into these very texts.
    s_headline = std::string(headline ? headline : "");
    s_text = std::string(text ? text : "");
    // A negative kind keeps the present one, 0 is a text of the system and anything else one of
    // the user. It decides only the background.
    if (kind >= 0)
        s_usertext = kind != 0;
    // Without a window the texts are still stored, and jclue_show brings them up later.
    if (!s_clue || !s_clue->headline || !s_clue->text)
        return;
    // Values to start from, which the colours of these names replace where they are found.
    _jrgba background =
        s_usertext ? _jrgba{1, 0.890196, 0.654902, 1} : _jrgba{0.980392, 1, 0.807843, 1};
    jcolor_getcolor(s_usertext ? "clue_user_background"_sym : "clue_system_background"_sym,
                    &background, nullptr);
    _jrgba color{0, 0, 0, 1};
    jcolor_getcolor("clue_text"_sym, &color, nullptr);
    jpatcher_set_bgcolor(s_clue->patcher, &background);
    const std::string invitation = str_tr("Point at something to read what it does.");
    if (invites())
        jcolor_getcolor("toolbar_enabled_off"_sym, &color, nullptr);
    object_attr_setlong(s_clue->text, "textjustification"_sym, invites()); // 1: in the middle
    // The pairs hold references, so the strings must outlive the loop. That is why the invitation
    // has a name of its own: the choice yields it or s_text itself, not a temporary copy.
    const std::pair<_jbox*, const std::string&> boxes[] = {
        {s_clue->headline, s_headline}, {s_clue->text, invites() ? invitation : s_text}};
    for (const auto& [box, written] : boxes) {
        object_attr_setcolor(box, "textcolor"_sym, &color);
        object_method(box, "settext"_sym, written.c_str());
    }
    // The texts went straight into the boxes, past the attributes, so whoever watches these must
    // be told.
    object_attr_touch(s_clue, "headline"_sym);
    object_attr_touch(s_clue, "text"_sym);
    resize_text(s_clue);
}

// An unknown item leaves the window as it is, with the clue before it. The 0 marks the text as one
// of the system.
void jclue_writemessage(const char* classname, const char* itemname) {
    char *headline = nullptr, *text = nullptr;
    if (!jclue_getmessage(gensym(classname), gensym(itemname), &headline, &text))
        jclue_writetext(0, headline, text);
}

void jclue_clear() {
    jclue_writetext(-1, "", "");
}

bool jclue_isclear() {
    return invites();
}

// --- The class

template <_jbox* jclue::*box> static long get_text(jclue* x, void*, long* count, atom** atoms) {
    // Reads what the box holds, not the stored strings: when both of these are empty, the
    // attribute "text" gives the invitation.
    char allocated = 0;
    if (atom_alloc(count, atoms, &allocated))
        return KERR_OUT_OF_MEMORY;
    object* const field = x->*box ? (object*)(x->*box)->textfield : nullptr;
    const auto* const text = field ? (const char*)object_method(field, "getptr"_sym) : nullptr;
    return atom_setsym(*atoms, gensym(text ? text : ""));
}

// Makes the attributes read-only; texts come in through jclue_writetext.
static long refuse(jclue*, void*, long, atom*) {
    return KERR_GENERIC;
}

static long get_rect(void*, void*, long* count, atom** atoms) {
    _rect rect = s_rect;
    // An open window gives its present place, since s_rect is brought up to date only when it is
    // hidden or closed.
    if (void* const view = s_clue ? jpatcher_get_firstview(s_clue->patcher) : nullptr)
        patcherview_get_rect(view, &rect);
    char allocated = 0;
    if (atom_alloc_array(4, count, atoms, &allocated))
        return KERR_OUT_OF_MEMORY;
    const double values[] = {rect.x, rect.y, rect.width, rect.height};
    for (int i = 0; i < 4; ++i)
        atom_setfloat(*atoms + i, values[i]);
    return KERR_NONE;
}

static long set_rect(void*, void*, long count, atom* atoms) {
    constexpr double least = 50;
    if (count < 4)
        return KERR_GENERIC;
    // An open window doesn't move, as only new_window reads this. Sizes below 50 are raised: 200
    // 200 30 300 becomes 50 wide and 300 high.
    s_rect = {atom_getfloat(atoms), atom_getfloat(atoms + 1),
              std::max(least, atom_getfloat(atoms + 2)), std::max(least, atom_getfloat(atoms + 3))};
    return KERR_NONE;
}

void jclue_initclass() {
    if (s_class)
        return;
    zubclass* const c = class_new("jclue", nullptr, (method)jclue_free, sizeof(jclue), nullptr, 0);
    class_obexoffset_set(c, offsetof(jclue, obex));
    class_addmethod(c, (method)jclue_notify, "notify", ATYPE_CANT, 0);
    class_addmethod(c, (method)jclue_updatelookandfeel, "updatelookandfeel", ATYPE_CANT, 0);
    class_addmethod(c, (method)jclue_updatecommand, "updatecommand", ATYPE_CANT, 0);
    class_addrow(
        c,
        {.name = "headline", .type = "symbol", .get = get_text<&jclue::headline>, .set = refuse});
    class_addrow(c,
                 {.name = "text", .type = "symbol", .get = get_text<&jclue::text>, .set = refuse});
    class_register("nobox"_sym, c);
    // Set before the steps below, so that a call coming back here during them returns at once
    // instead of registering the class again.
    s_class = c;
    t_pathid folder = 0;
    // Zero means that the folder was found. Without it the tables stay empty and lookups fail, but
    // the window still works.
    if (!path_sysnameinpath("interfaces", &folder))
        jclue_interface_fromfile("zubclues.json", folder);
    if (preferences_class()) {
        preferences_define("cluewindow_rect", "atom", "Clue Window Location", "rect", "Clue", 0,
                           (method)get_rect, (method)set_rect, 0);
        // The option is bound to the variable itself, which remember_open also sets, so both show
        // the same state.
        preferences_defineoption("cluewindow_startup", "Clue Window at Startup", "Clue",
                                 &s_atstartup, nullptr, 0);
    }
    quittask_install((method)jclue_shutdown, nullptr);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

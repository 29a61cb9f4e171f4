/*
 * Keeps the Fonts window and the font targets in step, in both directions. The one fontpanel
 * listens to the zub object and to a single view. A new active window leads through follow_window
 * and follow to its view, whose "fonttarget" objects read_targets stores and update_panel shows. A
 * choice comes back as a changed attribute of zub and goes through application_changed to
 * set_targets. The targets are borrowed, so they are dropped when the followed view is freed.
 * Recent and favourite names are saved soon after a change and again at shutdown. Window classes
 * with a font of their own join through the clientwindow functions.
 */
#include "ui/dialogs/fontpanel.h"

#include "files/userfolders/preferencefolder.h"
#include "files/userfolders/settingsfile.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/attributes/attributevalue.h"
#include "kernel/checks.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/editing/controller.h"
#include "patcher/editing/undomanager.h"
#include "ui/dialogs/jucefontpanel.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/jbox.h"
#include "zub/jgraphics.h"
#include "zub/jpatcher.h"
#include "zub/jpatchercontroller.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/patcherview.h"
#include "zub/path.h"
#include "zub/preferences.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <utility>
#include <vector>

constexpr long most_recent = 20;
constexpr char recent_file[] = "recentfonts.zubfonts", favorite_file[] = "favoritefonts.zubfonts";

struct fontpanel {
    object ob;
    std::vector<atom>* targets; // objects, not owned: the view tells when they go
    object* view;
    _dictionary* recent;
    // The last answer of fontpanel_getrecent for fixed width, kept so that the next such call can
    // free it.
    _dictionary* filtered;
    _dictionary* favorites;
    // Set between "startdrag" and "enddrag" of the view. The targets are then read once at the end
    // and not at every step.
    bool dragging;
    bool freshtargets; // the next recent font is a new one, not another try for the same objects
    qelem* saves;      // both lists, soon
};

static zubclass* s_class;
static fontpanel* s_instance;

// --- The lists

static _dictionary* read_list(const char* name) {
    _dictionary* list = nullptr;
    preferences_readdictionary(name, &list);
    // A list that can't be read starts empty, so the users of recent and favorites need no test
    // for null.
    if (!list)
        list = dictionary_new();
    // A clone is handed over, as the list itself goes on changing here.
    if (t_pathid folder = 0; !preferences_path(nullptr, 0, &folder))
        settings_begin(name, folder, dictionary_clone(list));
    return list;
}

// write is settings_save_later when the qelem runs and settings_save at shutdown. Each list finds
// its folder separately, so a failure for one doesn't keep the other from being written.
static void save(const fontpanel* x, decltype(settings_save)* write) {
    const std::pair<const char*, _dictionary*> lists[] = {{recent_file, x->recent},
                                                          {favorite_file, x->favorites}};
    for (const auto& [name, list] : lists)
        if (t_pathid folder = 0; !preferences_savefolder(name, &folder))
            write(name, folder, nullptr, dictionary_clone(list));
}

// Trying several fonts on the same objects leaves one entry, since the newest name is replaced
// unless the targets are fresh. With A and B in the list, choosing C for new targets gives A, B,
// C, and choosing D next gives A, B, D. A name that is already there keeps its place and leaves
// freshtargets as it was, so the next unlisted name can still be appended.
static void add_recent(fontpanel* x, symbol* name) {
    if (!*name->name || dictionary_hasentry(x->recent, name))
        return;
    std::vector<symbol*> names = keys_of(x->recent);
    if (!std::exchange(x->freshtargets, false) && !names.empty()) {
        dictionary_deleteentry(x->recent, names.back());
        names.pop_back();
    }
    dictionary_appendsym(x->recent, name, ""_sym);
    // names doesn't hold the name just appended, hence the + 1. With 20 names before, 0 + 20 < 21
    // removes the oldest, and 1 + 20 < 21 fails, which leaves 20.
    for (size_t i = 0; i + most_recent < names.size() + 1; ++i)
        dictionary_deleteentry(x->recent, names[i]);
    qelem_set(x->saves);
}

_dictionary* fontpanel_getrecent(long fixedwidthonly) {
    main_thread_only();
    auto* const x = (fontpanel*)fontpanel_getinstance();
    if (!fixedwidthonly)
        return x->recent;
    object_free(x->filtered);
    x->filtered = dictionary_new();
    for (symbol* const name : keys_of(x->recent))
        if (jfont_isfixedwidth(name->name))
            dictionary_appendsym(x->filtered, name, ""_sym);
    return x->filtered;
}

// Unlike fontpanel_getrecent this makes no panel, so the answer is null until there is one.
_dictionary* fontpanel_getfavorites() {
    main_thread_only();
    return s_instance ? s_instance->favorites : nullptr;
}

// Empty names and names already listed are ignored. There is no limit such as most_recent here, as
// favourites go in only on request.
void fontpanel_addfavorite(symbol* name) {
    main_thread_only();
    auto* const x = (fontpanel*)fontpanel_getinstance();
    if (!*name->name || dictionary_hasentry(x->favorites, name))
        return;
    dictionary_appendsym(x->favorites, name, ""_sym);
    qelem_set(x->saves);
}

symbol* fontpanel_enforce_fixedwidth(symbol* name) {
    main_thread_only();
    return jfont_isfixedwidth(name->name) ? name : jfont_get_default_fixedwidth_name();
}

// --- Showing the font of the targets

static symbol* font_of(const atom& target) {
    // Looks for the attribute before reading it, so an object without "fontname" gives null, and
    // so does an empty name. The find_if in update_panel takes that null as false.
    void* const x = atom_getobj(&target);
    symbol* const name =
        object_attr_get(x, "fontname"_sym) ? object_attr_getsym(x, "fontname"_sym) : nullptr;
    return name && *name->name ? name : nullptr;
}

// Targets without a font, such as a toggle among the selected boxes, don't count.
static void update_panel(fontpanel* x) {
    // While the window is hidden nothing enters the recent list either, because add_recent is
    // called from here alone.
    if (!jucefontpanel_isvisible())
        return;
    // The first target with a font supplies what is shown. Those after it are only compared with
    // it.
    const auto shown = std::find_if(x->targets->begin(), x->targets->end(), font_of);
    jucefontpanel_enable(shown != x->targets->end());
    if (shown == x->targets->end())
        return;
    void* const first = atom_getobj(&*shown);
    symbol* const name = font_of(*shown);
    const long face = object_attr_getchar(first, "fontface"_sym);
    const double size = object_attr_getfloat(first, "fontsize"_sym);
    _jrgba color{0, 0, 0, 1};
    object_attr_getjrgba(first, "textcolor"_sym, &color);
    long mixed = 0;
    // Bits 1, 2 and 4 stand for a differing name, face and size. Three targets of one face, with
    // font A at 12, A at 14 and B at 12, give 0, then 4, then 5. At 7 all bits are set and the
    // loop can stop.
    for (auto each = shown; each != x->targets->end() && mixed != 7; ++each) {
        void* const target = atom_getobj(&*each);
        if (symbol* const other = font_of(*each))
            mixed |= (other != name ? 1 : 0) |
                     (object_attr_getchar(target, "fontface"_sym) != face ? 2 : 0) |
                     (object_attr_getfloat(target, "fontsize"_sym) != size ? 4 : 0);
    }
    // A font counts as used when it is shown, so selecting an object with an unlisted font puts
    // that in the list, without any choice in the window.
    add_recent(x, name);
    jucefontpanel_setselection(name->name, &color,
                               object_attr_get(first, "fontpanel_isfixedwidth"_sym) &&
                                   object_attr_getchar(first, "fontpanel_isfixedwidth"_sym),
                               mixed, size);
}

void fontpanel_refresh() {
    main_thread_only();
    if (s_instance)
        update_panel(s_instance);
}

// Looks without making a panel. A step counts when its kind is "changefont", the name under which
// set_targets opens its transaction. It must be at index 0 of its stack, and any command other
// than "undo" is looked up in the redo stack.
void* fontpanel_getcontroller(symbol* command) {
    main_thread_only();
    void* const view = s_instance ? s_instance->view : nullptr;
    void* const patcher = view && object_classname(view) == "patcherview"_sym
                              ? patcherview_get_patcher(view)
                              : nullptr;
    auto* const controller =
        patcher ? (jpatchercontroller*)jpatcher_get_controller(patcher) : nullptr;
    if (!controller)
        return nullptr;
    const undomanager* const steps = controller->undo;
    const auto* const next = (const undoable_command*)linklist_getindex(
        command == "undo"_sym ? steps->undostack : steps->redostack, 0);
    return next && next->kind == "changefont"_sym ? controller : nullptr;
}

static void take_targets(fontpanel* x, long count, const atom* targets) {
    const auto same = [](const atom& a, const atom& b) {
        return atom_getobj(&a) == atom_getobj(&b);
    };
    // With both ends given, lists of different length compare as unequal and neither is read past
    // its end. The same objects in the same order leave freshtargets alone, so a further font for
    // them replaces the last recent one.
    if (std::equal(x->targets->begin(), x->targets->end(), targets, targets + count, same))
        return;
    // The atoms are copied, so those of the caller may go.
    x->targets->assign(targets, targets + count);
    x->freshtargets = true;
}

static void read_targets(fontpanel* x) {
    const AttributeValue targets(x->view, "fonttarget"_sym);
    take_targets(x, targets.count, targets.atoms);
    update_panel(x);
}

// --- Whose targets they are

static bool is_clientwindow(void* view) {
    return object_attr_getchar(view, "fontpanel_isclientwindow"_sym) != 0;
}

// An inspector of these very objects leaves them alone.
static bool inspects(void* view, const fontpanel* x) {
    // The view's owner is asked whether it shows exactly these targets. Without an owner, or
    // without a "matchinspectees" method in it, the answer is no.
    void* const owner =
        object_attr_get(view, "owner"_sym) ? object_attr_getobj(view, "owner"_sym) : nullptr;
    const method matches = owner ? zgetfn(owner, "matchinspectees"_sym) : nullptr;
    return matches && matches(owner, (long)x->targets->size(), x->targets->data());
}

// read is false when the caller brings the targets itself, as fontpanel_set does. A null view ends
// the following and empties the targets.
static void follow(fontpanel* x, void* view, bool read) {
    if (x->view && (x->view == view || (view && inspects(view, x))))
        return;
    // Other windows change no targets, and only the followed view tells when those go.
    if (view && object_classname(view) != "patcherview"_sym && !is_clientwindow(view))
        return;
    // The field is null before the detaching starts, so a message that comes meanwhile isn't taken
    // for one of the followed view.
    if (x->view)
        object_detach_byptr(x, std::exchange(x->view, nullptr));
    if (!view) {
        x->targets->clear();
        return;
    }
    x->view = (object*)view;
    x->dragging = false; // the former view tells no more
    object_attach_byptr_register(x, view, "nobox"_sym);
    if (read)
        read_targets(x);
}

static void* owner_of(void* view) {
    return view && object_attr_get(view, "owner"_sym) ? object_attr_getobj(view, "owner"_sym)
                                                      : nullptr;
}

// Without a window, or when it has no "getassoc" method, follow gets null and lets the former view
// go.
static void follow_window(fontpanel* x, void* window) {
    const method get = window ? zgetfn(window, "getassoc"_sym) : nullptr;
    void* view = get ? get(window) : nullptr;
    if (void* const owner = owner_of(view); owner && is_clientwindow(owner))
        view = owner; // such as the console, which is a patcher and has a font itself
    if (view && object_classname(view) == "jucefontpanel"_sym)
        return; // the user is choosing for the others
    follow(x, view, true);
}

// --- Applying a choice

// In a patcher this is one step of undo.
static bool set_targets(fontpanel* x, symbol* name, long count, const atom* values) {
    if (x->targets->empty())
        return false;
    // The first target stands for all. If it is a box in a patcher with a controller, the change
    // goes through that controller. Otherwise each target is set directly and no transaction is
    // opened.
    void* const first = atom_getobj(&x->targets->front());
    void* const patcher =
        class_is_box(object_class(first)) ? jbox_get_patcher((_jbox*)first) : nullptr;
    void* const controller = patcher ? jpatcher_get_controller(patcher) : nullptr;
    if (!controller) {
        // Runs over a copy, because setting an attribute can send messages that reach
        // fontpanel_notify and change x->targets in the middle of the loop.
        for (const atom& target : std::vector<atom>(*x->targets))
            object_attr_setvalueof(atom_getobj(&target), name, count, (atom*)values);
        return true;
    }
    std::vector<atom> changed;
    // Just the targets with another value take part. Choosing the font that they all have thus
    // returns false and leaves no empty step of undo.
    for (const atom& target : *x->targets)
        if (!AttributeValue(atom_getobj(&target), name).equals(count, values))
            changed.push_back(target);
    if (changed.empty())
        return false;
    jpatchercontroller_begintransaction_localized(controller, "changefont"_sym);
    jpatchercontroller_setattr(controller, (long)changed.size(), changed.data(), name, 0, count,
                               values);
    jpatchercontroller_endtransaction(controller);
    return true;
}

// The window's choices arrive as attributes of zub with names of their own, and the table turns
// them into those of the targets, such as "fontpanelfontcolor" into "textcolor". When set_targets
// returns true, all targets with a "fontinfochanged" method are told, also those that had the
// value before.
static void application_changed(fontpanel* x, void* zub, symbol* name) {
    static const std::pair<symbol*, symbol*> attributes[] = {
        {"fontpanelfontname"_sym, "fontname"_sym},
        {"fontpanelfontsize"_sym, "fontsize"_sym},
        {"fontpanelfontface"_sym, "fontface"_sym},
        {"fontpanelfontcolor"_sym, "textcolor"_sym},
    };
    if (name == "activewindow"_sym)
        return follow_window(x, object_attr_getobj(zub, name));
    for (const auto& [chosen, attribute] : attributes) {
        if (name != chosen)
            continue;
        const AttributeValue value(zub, chosen);
        if (value.count > 0 && set_targets(x, attribute, value.count, value.atoms))
            for (const atom& target : std::vector<atom>(*x->targets))
                if (const method tell = zgetfn(atom_getobj(&target), "fontinfochanged"_sym))
                    tell(atom_getobj(&target));
    }
}

static void fontpanel_notify(fontpanel* x, symbol*, symbol* message, void* sender, void* data) {
    void* const zub = "zub"_sym->thing;
    if (message == "attr_modified"_sym && data) {
        symbol* const name = (symbol*)object_method(data, "getname"_sym);
        if (sender == zub)
            application_changed(x, zub, name);
        else if (sender == x->view && !x->dragging &&
                 (name == "fonttarget"_sym || name == "selectedboxes"_sym || name == "editbox"_sym))
            read_targets(x);
    } else if (sender != x->view) {
        return;
    } else if (message == "free"_sym) {
        // The objects may go together with their view, so the pointers are dropped before
        // update_panel could use them. It then finds no font and disables the visible window.
        x->view = nullptr;
        x->targets->clear();
        x->freshtargets = true;
        update_panel(x);
    } else if (message == "startdrag"_sym) {
        x->dragging = true;
    } else if (message == "enddrag"_sym) {
        x->dragging = false;
        read_targets(x);
    } else if (message == "endtransaction"_sym && !x->dragging) { // fonts may have changed in it
        read_targets(x);
    }
}

// --- Messages

static void fontpanel_show(fontpanel* x) {
    // This comes first, because update_panel returns at once while the window is hidden.
    jucefontpanel_show(1);
    update_panel(x);
}

static void fontpanel_hide(fontpanel*) {
    jucefontpanel_show(0);
}

static void fontpanel_set(fontpanel* x, long count, atom* targets, void* view) {
    follow(x, view, false);
    take_targets(x, count, targets);
    update_panel(x);
}

// --- Windows that have a font

void fontpanel_showfor(void* x) {
    main_thread_only();
    auto* const panel = (fontpanel*)fontpanel_getinstance();
    const AttributeValue targets(x, "fonttarget"_sym);
    // The targets are set before the window opens, so that it doesn't come up with the font of the
    // former ones.
    fontpanel_set(panel, targets.count, targets.atoms, x);
    fontpanel_show(panel);
}

// Hiding goes straight to the window, so it doesn't make a panel just to close it.
template <bool show> static void clientwindow_command(void* x, symbol*, long, atom*, atom* result) {
    if (show)
        fontpanel_showfor(x);
    else
        jucefontpanel_show(0);
    if (result)
        atom_setlong(result, 1);
}

static long always(void*, symbol*) {
    return 1;
}

// Such a window is its own only target. read_targets can therefore ask it for "fonttarget" in the
// same way as a patcher's view.
static long get_itself(void* x, void*, long* ac, atom** av) {
    return give_atoms(1, ac, av, [x](atom* a) { atom_setobj(a, x); });
}

// The constant value of "fontpanel_isclientwindow", which is how is_clientwindow knows these
// windows.
static long get_one(void*, void*, long* ac, atom** av) {
    return give_atoms(1, ac, av, [](atom* a) { atom_setlong(a, 1); });
}

// Gives a class what the panel looks for: the mark by which follow accepts its windows, the
// target, and the font attributes that update_panel reads. The two attributes with a getter can't
// be set, as their answers are fixed by the code above.
void fontpanel_clientwindow_initclass(zubclass* c) {
    main_thread_only();
    const struct {
        const char *name, *type;
        long flags;
        method get;
    } attributes[] = {
        {"fonttarget", "object", ATTR_FLAG_NOSET, (method)get_itself},
        {"fontname", "symbol", 0, nullptr},
        {"fontface", "char", 0, nullptr},
        {"fontsize", "float64", 0, nullptr},
        {"fontcolor", "float64", 0, nullptr},
        {"fontpanel_isclientwindow", "char", ATTR_FLAG_NOSET, (method)get_one},
        {"fontpanel_isfixedwidth", "char", 0, nullptr},
    };
    for (const auto& each : attributes)
        class_addattr(c,
                      attribute_new(each.name, gensym(each.type), each.flags, each.get, nullptr));
    class_addcommand(c, (method)clientwindow_command<true>, (method)always, nullptr,
                     "showfontpanel");
    class_addcommand(c, (method)clientwindow_command<false>, (method)always, nullptr,
                     "hidefontpanel");
}

void fontpanel_clientwindow_setfontinfo(void* window, symbol* name, long face, double size) {
    main_thread_only();
    for (symbol* const each : {"fontname"_sym, "fontsize"_sym, "fontface"_sym})
        object_attr_enforcelocal(window, each); // other windows of the class have their own
    object_attr_setsym(window, "fontname"_sym, name);
    object_attr_setfloat(window, "fontsize"_sym, size);
    object_attr_setchar(window, "fontface"_sym, (char)face);
    // The panel is brought up to date only when this window is its one target. If there is no
    // panel, none is made.
    if (s_instance && s_instance->targets->size() == 1 &&
        atom_getobj(&s_instance->targets->front()) == window)
        update_panel(s_instance);
}

void fontpanel_clientwindow_getfontinfo(void* window, symbol** name, double* size, char* face) {
    main_thread_only();
    *name = object_attr_getsym(window, "fontname"_sym);
    *size = object_attr_getfloat(window, "fontsize"_sym);
    *face = (char)object_attr_getchar(window, "fontface"_sym);
}

// --- Life

static void* fontpanel_new() {
    auto* const x = (fontpanel*)object_alloc(s_class);
    if (!x)
        return nullptr;
    // Held by pointer, since object_alloc knows the struct only by its size and wouldn't run the
    // constructor of a vector inside it.
    x->targets = new std::vector<atom>;
    x->recent = read_list(recent_file);
    x->favorites = read_list(favorite_file);
    // Several changes in a row lead to one save, as setting a qelem that is already waiting
    // doesn't queue it twice.
    x->saves = qelem_new(
        x, (method) + [](fontpanel* panel) { save(panel, settings_save_later); });
    // From zub come both the changes of the active window and the fonts that are chosen.
    if (void* const zub = "zub"_sym->thing)
        object_attach_byptr_register(x, zub, "nobox"_sym);
    return x;
}

static void fontpanel_free(fontpanel* x) {
    if (x->view)
        object_detach_byptr(x, x->view);
    if (void* const zub = "zub"_sym->thing)
        object_detach_byptr(x, zub);
    // Freed before the lists, because its function clones recent and favorites.
    qelem_free(x->saves);
    for (_dictionary* const each : {x->recent, x->filtered, x->favorites})
        object_free(each);
    delete x->targets;
    if (s_instance == x)
        s_instance = nullptr;
}

void fontpanel_initclass() {
    main_thread_only();
    // fontpanel_getinstance calls this as well, so the class may be there already.
    if (s_class)
        return;
    zubclass* const c = class_new("fontpanel", (method)fontpanel_new, (method)fontpanel_free,
                                  sizeof(fontpanel), nullptr, 0);
    class_addmethod(c, (method)fontpanel_notify, "notify", ATYPE_CANT, 0);
    class_addmethod(c, (method)fontpanel_show, "show", 0);
    class_addmethod(c, (method)fontpanel_hide, "hide", 0);
    class_addmethod(c, (method)fontpanel_set, "set", ATYPE_CANT, 0);
    class_register("nobox"_sym, c);
    s_class = c;
}

void* fontpanel_getinstance() {
    main_thread_only();
    if (!s_instance) {
        fontpanel_initclass();
        // Stored before follow_window runs, so that a call back to this function doesn't make a
        // second panel.
        s_instance = (fontpanel*)fontpanel_new();
        void* const zub = "zub"_sym->thing;
        // A window that became active before there was a panel sent its change unheard, so it is
        // looked up here.
        if (void* const window = zub ? object_attr_getobj(zub, "activewindow"_sym) : nullptr)
            follow_window(s_instance, window);
    }
    return s_instance;
}

void fontpanel_shutdown() {
    main_thread_only();
    if (!s_instance)
        return;
    // Written at once, as a save that still waits in the qelem is lost when fontpanel_free frees
    // that.
    save(s_instance, settings_save);
    object_free(s_instance);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

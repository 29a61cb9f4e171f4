// The guide of a tour: reads its file, shows its stops in a window, and knows what can be reached
// there.
#include "browser/lessons/tour.h"
#include "browser/windows/newbox.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/object/messagerow.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/newpatcher.h"
#include "patcher/startupclasses.h"
#include "ui/following.h"
#include "ui/toolbars/jtoolbar.h"
#include "ui/windows/jwind.h"
#include "view/canvas/PatcherComponent.h"
#include "view/frame/PatcherFrameComponent.h"
#include "view/patcherview.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/desktop.h"
#include "zub/dictionary_files.h"
#include "zub/jcolor.h"
#include "zub/legacy.h"
#include "zub/loader.h"
#include "zub/menu.h"
#include "zub/obex.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/preferences.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstdio>
#include <cstring>
#include <utility>
#include <vector>

// Reads a tour from a dictionary file into a list of stops, opens one window for it and loads one
// stop at a time as a guest view in that window. Clicks arrive in tourguide_notify; those on
// buttons go on, deferred, to tourguide_doselector, which changes the stop through go_to or passes
// a command to the window's view. The masks, listeners and commands in parts describe the loaded
// stop only, so they are cleared before the next one is loaded. tour_withholds asks the guide
// whether a command is within reach. When the window goes, hear_end clears the pointers and a
// guide without a box frees itself.
static zubclass* s_class;
// Filled by zub_showtour and emptied by tourguide_free. The vector is never deleted, so a guide
// that is freed while the program exits can still take itself out.
static auto& s_shown = *new std::vector<_tourguide*>; // by the program itself

static symbol* guide_key() {
    return "__tourguide__"_sym; // bound to the guide while a stop is loaded
}

// Asks the patcher first and then the binding, which covers objects made during loading, when the
// patcher doesn't have its guide stored yet. The patcher may be null, and so may the answer.
_tourguide* tourguide_of(void* patcher) {
    void* guide = nullptr;
    if (patcher)
        object_obex_lookup(patcher, guide_key(), &guide);
    return (_tourguide*)(guide ? guide : guide_key()->thing);
}

// --- The file

static bool locate(const char* name, char* found, t_pathid* folder, uint32_t* type) {
    // The buffer must hold PATH_NAME_SIZE bytes; a longer name is cut. An empty name fails without
    // a search, and zero from locatefile_extended means found.
    snprintf(found, PATH_NAME_SIZE, "%s", name);
    return *name && !locatefile_extended(found, folder, type, nullptr, 0);
}

static tourstop read_stop(_dictionary* d) {
    // These values hold for keys that are missing: locked, editing allowed, transparent. The file
    // says "opaque" where the stop says transparent, so "opaque" 1 becomes transparent false.
    tourstop stop{ps_, ps_, ps_, true, false, true};
    long locked = 1, lockedit = 0, opaque = 0;
    dictionary_getdefsym(d, "id"_sym, &stop.id, ps_);
    dictionary_getdefsym(d, "patcher"_sym, &stop.patcher, ps_);
    dictionary_getdefsym(d, "subpatcher"_sym, &stop.subpatcher, ps_);
    dictionary_getdeflong(d, "locked"_sym, &locked, 1);
    dictionary_getdeflong(d, "lockedit"_sym, &lockedit, 0);
    dictionary_getdeflong(d, "opaque"_sym, &opaque, 0);
    stop.locked = locked != 0;
    stop.lockedit = lockedit != 0;
    stop.transparent = !opaque;
    return stop;
}

static void read_color(_dictionary* d, symbol* key, _jrgba* color) {
    long count = 0;
    atom* atoms = nullptr;
    // Anything but four values is ignored, and the color keeps what the caller had in it.
    if (!dictionary_getatoms(d, key, &count, &atoms) && count == 4)
        atoms_to_jrgba(count, atoms, color);
}

static void tourguide_read(_tourguide* x) {
    char found[PATH_NAME_SIZE];
    t_pathid folder = 0;
    uint32_t type = 0;
    _dictionary* d = nullptr;
    // A file that can't be read is no error here: the list of stops stays empty, so tourguide_bang
    // opens no window and zub_showtour frees the guide.
    if (!locate(x->name->name, found, &folder, &type) || dictionary_read(found, folder, &d) || !d)
        return;
    long count = 0;
    atom* atoms = nullptr;
    dictionary_getdefsym(d, "title"_sym, &x->title, x->title);
    dictionary_getdeflong(d, "locked"_sym, &x->locked, 1);
    read_color(d, "overlaycolor"_sym, &x->overlaycolor);
    read_color(d, "bgcolor"_sym, &x->bgcolor);
    // The size from tourguide_new stays unless there are exactly two values, width first.
    if (!dictionary_getatoms(d, "size"_sym, &count, &atoms) && count == 2) {
        x->width = atom_getlong(atoms);
        x->height = atom_getlong(atoms + 1);
    }
    // Entries that aren't dictionaries are skipped and don't count: if the second of three is bad,
    // the third becomes stop 1, counting from 0.
    if (!dictionary_getatoms(d, "stops"_sym, &count, &atoms))
        for (long i = 0; i < count; ++i)
            if (void* const each = atom_getobjclass(atoms + i, "dictionary"_sym))
                x->parts->stops.push_back(read_stop((_dictionary*)each));
    // The atoms read above belong to the dictionary, so it goes only after the last stop has been
    // read.
    object_free(d);
}

// --- What can be reached

// A control may follow a command, and a menu runs its default one.
static bool exposes(symbol* named, const symbol* command) {
    const _jcontrol* const control = jcontrol_lookup(named);
    const t_jmenu* const menu = jmenu_lookup(named);
    // The names are symbols, so comparing addresses is enough. If a stop names a menu whose
    // default command is "lock", asking for "lock" succeeds as well as asking for the menu itself.
    return command == named || (control && control->enabler == command) ||
           (menu && menu->defaultcommand == command);
}

// By a button of the stop, or by a mask that lights something in a toolbar.
static bool is_exposed(const _tourguide* x, const symbol* command) {
    const tourparts& parts = *x->parts;
    const auto* const around = (const _patcherview*)x->view;
    return std::any_of(parts.commands.begin(), parts.commands.end(),
                       [=](symbol* each) { return exposes(each, command); }) ||
           std::any_of(parts.masks.begin(), parts.masks.end(), [=](const tourmask* each) {
               // A mask opens up its command only if the window's frame has a toolbar item for it;
               // a mask that lights nothing exposes nothing. Without a view or a frame only the
               // buttons count.
               return each->command != ps_ && exposes(each->command, command) && around &&
                      around->frame && around->frame->getToolbarItemForCommand(each->command);
           });
}

bool tour_withholds(void* view, symbol* command) {
    if (!view || object_classname(view) != "patcherview"_sym || command == "quit"_sym)
        return false;
    // A page of the sidebar may have the keys.
    void* const root = patcherview_getrootview((_patcherview*)view);
    // Other views can have owners of other kinds, so the class is checked before the owner is
    // taken for a guide. A view outside a tour leaves withheld at 0.
    auto* const owner = (object*)object_attr_getobj(root, "owner"_sym);
    long withheld = 0;
    if (owner && object_class(owner) == s_class)
        object_method(owner, "updatecommand"_sym, command, &withheld);
    return withheld != 0;
}

// Closing the window always works.
static long tourguide_updatecommand(_tourguide* x, symbol* command, long* handled) {
    if (command == "lock"_sym && x->view) // its button shows the state, also out of reach
        jmenu_command_setstate(command, object_attr_getchar(x->view, "locked"_sym));
    // Here "handled" means that the command is kept from the user. With "pv_lock" as the stop's
    // only button, "lock" gives 0 and a command that nothing exposes gives 1.
    if (handled)
        *handled = command != "close"_sym && !is_exposed(x, command);
    return 0;
}

static void add_box(_tourguide* x, _jbox* box) {
    const symbol* const name = object_classname(jbox_get_object(box));
    if (name == "tourmask"_sym) {
        // The cast relies on the box being the first member of tourmask.
        x->parts->masks.push_back((tourmask*)box);
    } else if (name == "tourbutton"_sym) {
        const symbol* const identifier = object_attr_getsym(box, "identifier"_sym);
        // The identifier "pv_lock" makes "lock" reachable; tourguide_doselector cuts off the same
        // three characters when the button is clicked.
        if (!strncmp(identifier->name, "pv_", 3))
            x->parts->commands.insert(gensym(identifier->name + 3));
    } else {
        return;
    }
    // Attaching brings the box's clicks to tourguide_notify, and also its end, upon which hear_end
    // takes a mask off the list. Boxes of other classes have returned above.
    object_attach_byptr_register(x, box, "nobox"_sym);
}

// For boxes that are made in a stop after it was loaded. It asks the patcher alone and not
// tourguide_of, whose binding would also match during loading, when the loop in
// tourguide_loadpatcher adds the boxes anyway.
void tourguide_boxcomesback(_jbox* box) {
    void* guide = nullptr;
    if (!object_obex_lookup(jbox_get_patcher(box), guide_key(), &guide) && guide)
        add_box((_tourguide*)guide, box);
}

// --- Stops

static void follow_stopview(_tourguide* x, _patcherview* view) {
    auto* const around = (_patcherview*)x->view;
    object_follow(x, x->stopview, view);
    // A null view takes the guest out of the frame. Callers change the masks and commands before
    // this, so that the toolbars are updated for the right stop.
    if (around && around->frame) {
        around->frame->setGuest(view);
        around->frame->updateToolbars();
    }
}

// The order matters: the lists point to boxes of the stop, and the view shows its patcher, so both
// go before the patcher is freed. stoppatcher may lie inside loaded and is therefore only cleared,
// not freed.
static void tourguide_unloadstop(_tourguide* x) {
    x->parts->masks.clear();
    x->parts->listeners.clear();
    x->parts->commands.clear();
    follow_stopview(x, nullptr);
    x->stoppatcher = nullptr;
    object_freefollowed(x, x->loaded);
}

// The user's fader stays where it was left, on each stop from then on.
static void keep_level(const _tourguide* x) {
    if (!x->loaded)
        return;
    const auto& now = peek_record<outputlevel>((_jpatcher*)x->loaded);
    // Only a level that differs from the one at the start of the stop counts as the user's choice.
    // If a stop began at -6 and is still there, chosen stays as it was; if it is now at -12, later
    // stops get -12.
    if (now != x->parts->began)
        x->parts->chosen = now;
}

static void take_level(const _tourguide* x) {
    if (const auto& chosen = x->parts->chosen) {
        object_attr_setfloat(x->loaded, "outputlevel"_sym, chosen->decibels);
        object_attr_setchar(x->loaded, "outputmuted"_sym, chosen->muted);
    }
    // Read after the chosen level was set, so that keep_level doesn't take the guide's own change
    // for one by the user.
    x->parts->began = peek_record<outputlevel>((_jpatcher*)x->loaded);
}

// Looks only at boxes directly in the patcher, by name or title. With several matches the last one
// wins; with none the whole patcher is the stop.
static object* find_subpatcher(void* patcher, const symbol* name) {
    object* found = nullptr;
    for (_jbox* box = jpatcher_get_firstobject(patcher); box; box = jbox_get_nextobject(box)) {
        long index = 0;
        void* const inner = object_subpatcher(jbox_get_object(box), &index, nullptr);
        if (inner && (object_attr_getsym(inner, "name"_sym) == name ||
                      object_attr_getsym(inner, "title"_sym) == name))
            found = (object*)inner;
    }
    return found ? found : (object*)patcher;
}

// For a transparent stop the window takes over the stop's own background and the stop becomes
// clear, so the same color also shows around it. Otherwise the window gets the tour's bgcolor.
static void color_background(_tourguide* x, bool transparent) {
    _jrgba color = x->bgcolor;
    if (transparent) {
        constexpr _jrgba clear{0, 0, 0, 0};
        object_attr_getcolor(x->stoppatcher, "locked_bgcolor"_sym, &color);
        object_attr_setcolor(x->stoppatcher, "locked_bgcolor"_sym, &clear);
    }
    // Both colors of the window get the same value, so that unlocking doesn't change the
    // background. An alpha of 0 counts as no color, and the window is then linked to the general
    // "locked_bgcolor".
    for (symbol* const each : {"locked_bgcolor"_sym, "editing_bgcolor"_sym}) {
        const bool own = color.alpha > 0;
        jcolor_linkcolor(x->patcher, own ? nullptr : "locked_bgcolor"_sym, each);
        if (own)
            object_attr_setcolor(x->patcher, each, &color);
    }
}

// Expects the former stop to be unloaded already. If the file isn't found or isn't a patcher, the
// window stays open without a stop.
static void tourguide_loadpatcher(_tourguide* x, symbol* name, const symbol* subpatcher,
                                  bool transparent, bool locked, bool lockedit) {
    char found[PATH_NAME_SIZE];
    t_pathid folder = 0;
    uint32_t type = 0;
    if (!locate(name->name, found, &folder, &type)) {
        object_error(x, "can't find %s", name->name);
        return;
    }
    // Bound for the duration of loading only; if it stayed, tourguide_of would name this guide for
    // patchers that have nothing to do with the tour.
    guide_key()->thing = x;
    void* const loaded = nameload_unique_internal(found, folder, type, 0, nullptr, 0, 0);
    guide_key()->thing = nullptr;
    if (!jpatcher_is_patcher(loaded))
        return;
    object_follow(x, x->loaded, loaded);
    take_level(x);
    object_attr_setchar(loaded, "workspacedisabled"_sym, 1); // it belongs to the tour's window
    x->stoppatcher = *subpatcher->name ? find_subpatcher(loaded, subpatcher) : (object*)loaded;
    color_background(x, transparent);
    // From here on boxes that are added to the stop find the guide through their patcher. The
    // boxes that came with the file are added by the loop below.
    object_obex_storeflags(x->stoppatcher, guide_key(), x, KFLAG_REF);
    object_attr_setchar(x->stoppatcher, "noedit"_sym, lockedit);

    for (_jbox* box = jpatcher_get_firstobject(x->stoppatcher); box; box = jbox_get_nextobject(box))
        add_box(x, box);
    _dictionary* const d = dictionary_new();
    dictionary_appendobject_flags(d, "ownerview"_sym, x->view, KFLAG_REF);
    atom arguments[3];
    atom_setobj(arguments, x->stoppatcher);
    atom_setsym(arguments + 1, "tourholder"_sym);
    atom_setobj(arguments + 2, d);
    auto* const view =
        (_patcherview*)object_new_typed("nobox"_sym, "patcherview"_sym, 3, arguments);
    object_free(d);
    // The patcher stays loaded without a view; the next tourguide_unloadstop frees it.
    if (!view)
        return;
    view->topview = x->view; // with the window
    object_attr_setobj(view, "owner"_sym, x);
    object_attr_setchar(view, "locked"_sym, locked);
    object_attr_setchar(view, "overridelockedcommandenable"_sym, 1);
    // Comes after add_box has filled the lists, since it also updates the toolbars.
    follow_stopview(x, view);
    object_method(view, "vis"_sym);
}

// An index past the end changes nothing, so "next" on the last stop stays there: with 5 stops,
// index 5 is refused.
static void go_to(_tourguide* x, size_t index) {
    if (!x->view || index >= x->parts->stops.size())
        return;
    const tourstop stop = x->parts->stops[index];
    // Negative when moving forward: from stop 2 to 3 gives -1, from 3 back to 1 gives 2, and the
    // first stop of a fresh tour gives 0.
    x->direction = x->stop - (int64_t)index;
    x->stop = (int64_t)index;
    // "noedit" is lifted while "locked" changes and is then set to match the new stop, so a locked
    // stop can't be unlocked for editing and an unlocked one can be edited.
    object_attr_setchar(x->patcher, "noedit"_sym, 0);
    object_attr_setchar(x->view, "locked"_sym, stop.locked);
    object_attr_setchar(x->patcher, "noedit"_sym, stop.locked);
    // Has to come before unloading, because it reads the level from the patcher that is about to
    // be freed.
    keep_level(x);
    tourguide_unloadstop(x);
    tourguide_loadpatcher(x, stop.patcher, stop.subpatcher, stop.transparent, stop.locked,
                          stop.lockedit);
}

// If several stops share an id, the first is shown. An unknown id is reported, and the present
// stop stays.
static void tourguide_gotostop(_tourguide* x, const symbol* id) {
    const auto& stops = x->parts->stops;
    const auto found =
        std::find_if(stops.begin(), stops.end(), [=](const auto& each) { return each.id == id; });
    if (found == stops.end())
        object_error(x, "no tour stop %s", id->name);
    else
        go_to(x, (size_t)(found - stops.begin()));
}

// --- The window

// All menus are in windows: without one the program would end with the tour.
static void leave_window(const _tourguide* x) {
    const auto* const view = (const _patcherview*)x->view;
    // The tour's own window may still be listed while its view goes, so it must not count as one
    // that remains.
    const juce::Component* const own =
        view && view->canvas ? view->canvas->getTopLevelComponent() : nullptr;
    if (object_attr_getchar("zub"_sym->thing, "quitting"_sym))
        return;
    for (int i = 0; i < juce::TopLevelWindow::getNumTopLevelWindows(); ++i) {
        juce::TopLevelWindow* const each = juce::TopLevelWindow::getTopLevelWindow(i);
        // One visible window that doesn't float is enough; floating ones don't count.
        if (each != own && each->isVisible() && !jwind_isfloating(each))
            return;
    }
    jpatcher_newdefault();
}

static void tourguide_makepatcher(_tourguide* x) {
    _dictionary* const d =
        dictionary_sprintf("@presentation 0 @workspacedisabled 1 @toolbarid patcher");
    _rect screen{};
    jmonitor_getdisplayrect(1, 0, &screen);
    const auto width = (double)x->width, height = (double)x->height;
    // Centered on the screen, but never beyond its left or top edge: 800 wide on 1440 starts 320
    // from the left, while 600 high on 500 would start at -50 and is put at 0.
    const _rect place{screen.x + std::max(0., std::floor((screen.width - width) / 2)),
                      screen.y + std::max(0., std::floor((screen.height - height) / 2)), width,
                      height};
    dictionary_appendtrect(d, "defrect"_sym, &place);
    dictionary_appendsym(d, "title"_sym, x->title);
    object_follow(x, x->patcher, newpatcher_fromdictionary(d));
    if (!x->patcher)
        return;
    for (symbol* const bar : {"enablehscroll"_sym, "enablevscroll"_sym})
        object_attr_setchar(x->patcher, bar, 0);
    object_attr_setchar(x->patcher, "locked"_sym, x->locked != 0);
    object_attr_setchar(x->patcher, "noedit"_sym, x->locked != 0);
    // Two messages are needed: "flags nogrow" states what is wanted, and "exec" applies it to the
    // window.
    atom fixed[2];
    atom_setsym(fixed, "flags"_sym);
    atom_setsym(fixed + 1, "nogrow"_sym);
    object_method_typed(x->patcher, "window"_sym, 2, fixed, nullptr);
    atom_setsym(fixed, "exec"_sym);
    object_method_typed(x->patcher, "window"_sym, 1, fixed, nullptr);
    object_method(x->patcher, "vis"_sym);
    // The view is fetched only after "vis" has shown the patcher. If there is none, x->view stays
    // null, and go_to does nothing.
    object_follow(x, x->view, jpatcher_get_firstview(x->patcher));
    if (!x->view)
        return;
    // tour_withholds recognizes the tour's window by this owner.
    object_attr_setobj(x->view, "owner"_sym, x);
    object_attr_setchar(x->view, "drawer_cantresize"_sym, 1);
}

static void tourguide_bang(_tourguide* x) {
    if (x->patcher) {
        object_method(x->patcher, "front"_sym);
        return;
    }
    if (x->parts->stops.empty())
        return;
    tourguide_makepatcher(x);
    // Reset so that go_to computes a direction of 0, also when the tour is opened a second time.
    x->stop = 0;
    go_to(x, 0);
    preferences_setlong("startuptour", 0);
}

// For authors: any patcher as a stop.
static void tourguide_dblclick(_tourguide* x) {
    if (!x->patcher)
        tourguide_makepatcher(x);
    if (!x->view)
        return;
    // Goes around go_to, so x->stop isn't changed: "next" still leads on from the stop shown
    // before.
    tourguide_unloadstop(x);
    tourguide_loadpatcher(x, "tourtester.zubpat"_sym, ps_, false, false, false);
}

// --- What buttons do

static void send(object* receiver, symbol* message) {
    atom result; // without it, commands do nothing
    if (receiver)
        object_method_typed(receiver, message, 0, nullptr, &result);
}

// The guide isn't freed here; the end of the patcher comes back as a notification, and hear_end
// does the rest.
static void end_tour(_tourguide* x) {
    if (x->patcher)
        object_method(x->patcher, "dispose"_sym);
}

// Runs deferred, so the window may have gone since the click. Reserved words are tried before ids:
// a stop with the id "next" can't be reached by a button of that name.
static void tourguide_doselector(_tourguide* x, symbol* identifier) {
    if (!x->view || !identifier || identifier == ps_)
        return;
    if (identifier == "prev"_sym) {
        // Without this check 0 - 1 would wrap to a huge index. The other end needs no check, since
        // go_to refuses it.
        if (x->stop > 0)
            go_to(x, (size_t)x->stop - 1);
    } else if (identifier == "next"_sym) {
        go_to(x, (size_t)x->stop + 1);
    } else if (identifier == "end"_sym) {
        end_tour(x);
    } else if (identifier == "lock"_sym || identifier == "unlock"_sym) {
        // Only the window's view is set; hear_view carries the change over to the view of the
        // stop.
        object_attr_setchar(x->view, "locked"_sym, identifier == "lock"_sym);
    } else if (identifier == "presentation"_sym || identifier == "patching"_sym) {
        object_attr_setchar(x->view, "presentation"_sym, identifier == "presentation"_sym);
    } else if (identifier == "meta_lessons"_sym) {
        if (void* const patcher = jpatcher_newdefault())
            send((object*)jpatcher_get_firstview(patcher), "lessonbrowser"_sym);
    } else if (identifier == "meta_docs"_sym) {
        send((object*)"zub"_sym->thing, "showunibrowser"_sym);
    } else if (!strncmp(identifier->name, "pv_", 3)) {
        send(x->view, gensym(identifier->name + 3));
    } else {
        tourguide_gotostop(x, identifier);
    }
}

// --- Notifications

static void hear_cord(const _tourguide* x, symbol* message, const _jpatchline* cord) {
    if (!cord || !cord->box1 || !cord->box2)
        return;
    // Walks through a copy, so the list itself may change meanwhile.
    for (tourlistener* const each : std::vector(x->parts->listeners))
        tourlistener_hear(each, message, cord->box1, cord->box2);
}

static void hear_view(_tourguide* x, symbol* attribute) {
    if (attribute == "locked"_sym && x->stopview)
        object_attr_setchar(x->stopview, attribute, object_attr_getchar(x->view, attribute));
}

// A guide in a box belongs to that box and outlives its window; one made by zub_showtour has none.
static bool is_inbox(_tourguide* x) {
    void* box = nullptr;
    return !object_obex_lookup(x, "#B"_sym, &box) && box;
}

static void hear_end(_tourguide* x, void* sender) {
    // The sender is on its way out, so it is only compared and not used as a mask. If it isn't in
    // the list, nothing happens.
    std::erase(x->parts->masks, (tourmask*)sender);
    if (sender == x->view) {
        leave_window(x);
        x->freeing = 1; // what goes now doesn't slide out
        tourguide_unloadstop(x);
        x->freeing = 0;
        // Cleared only now, because unloading still needs the view to take the guest out of its
        // frame.
        x->view = nullptr;
    }
    // Remembered before object_forget clears x->patcher; afterwards the comparison would fail.
    const bool last = sender == x->patcher;
    object_forget(sender, {&x->patcher, &x->loaded, &x->stoppatcher, &x->stopview});
    // Deferred, since the guide is still inside its own notification. A guide in a box stays and
    // can open its window again.
    if (last && !is_inbox(x))
        defer_low(x, (method)object_free, nullptr, 0, nullptr);
}

// A button's message is deferred because changing the stop frees the button that is just sending
// it. A change of attribute counts only if it comes from the window's view.
static void tourguide_notify(_tourguide* x, symbol*, symbol* message, void* sender, void* data) {
    if (message == "free"_sym)
        hear_end(x, sender);
    else if (message == "tour_mouseup"_sym)
        defer_low(x, (method)tourguide_doselector, (symbol*)data, 0, nullptr);
    else if (message == "tourmask_mousedown"_sym && data && data != ps_)
        send(x->view, (symbol*)data);
    else if (message == "lineconnected"_sym || message == "linedisconnected"_sym)
        hear_cord(x, message, (_jpatchline*)data);
    else if (message == "attr_modified"_sym && data && sender == x->view)
        hear_view(x, (symbol*)object_method(data, "getname"_sym));
}

// --- Life

static void tourguide_free(_tourguide* x) {
    std::erase(s_shown, x);
    x->freeing = 1;
    tourguide_unloadstop(x);
    object_follow(x, x->view, nullptr);
    object_freefollowed(x, x->patcher);
    // Goes last: freeing the stop and the window still reaches into the parts, for instance when a
    // tourlistener takes itself off the list.
    delete std::exchange(x->parts, nullptr);
}

static void* tourguide_new(symbol* name) {
    auto* const x = (_tourguide*)object_alloc(s_class);
    if (!x)
        return nullptr;
    x->parts = new tourparts;
    // Everything up to tourguide_read is a default that the file may replace, and parts must exist
    // by then to take the stops.
    x->name = name ? name : ps_;
    x->title = gensym_tr("Welcome");
    x->width = 800;
    x->height = 600;
    x->locked = 1;
    x->overlaycolor = {0, 0, 0, 0.4};
    tourguide_read(x);
    return x;
}

void zub_showtour(void*, symbol* name) {
    // A tour that is open under this name is brought forward instead of being opened twice.
    for (_tourguide* const each : s_shown)
        if (each->name == name && each->patcher)
            return tourguide_bang(each); // it comes to the front
    auto* const x = (_tourguide*)object_new("box"_sym, "tourguide"_sym, name);
    if (!x)
        return;
    tourguide_bang(x);
    // Whether there is a window now tells whether the tour could be read. Only such guides are
    // remembered; they free themselves when the window closes.
    if (x->patcher)
        s_shown.push_back(x);
    else
        object_free(x); // there is no such tour
}

void tourguide_initclass() {
    tourboxes_initclasses();
    tourholder_initclass();
    zubclass* const c = s_class =
        class_new("tourguide", (method)tourguide_new, (method)tourguide_free, sizeof(_tourguide),
                  nullptr, ATYPE_DEFSYM, 0);
    // The guide looks things up in its obex, as is_inbox does, so the class has to say where that
    // is.
    class_obexoffset_set(c, offsetof(_tourguide, obex));
    const messagerow messages[] = {
        {"bang", (method)tourguide_bang, {0}},
        {"dblclick", (method)tourguide_dblclick},
        {"notify", (method)tourguide_notify},
        {"updatecommand", (method)tourguide_updatecommand},
    };
    class_addmessages(c, messages);
    class_register("box"_sym, c);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

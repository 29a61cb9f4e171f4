/*
 * Runs one console view, either in the standalone window or in a sidebar of a patcher window, by
 * building a patcher with a viewer box and stacking search rows above it. Search rows and commands
 * change the filters of the box's model, and the box then lists anew. Notices from the patcher,
 * its view, the surrounding root view and the application keep the layout and the followed patcher
 * current. The patcher's end also ends its controller. Only the standalone controller writes its
 * choices to the preferences; sidebars start from fixed defaults.
 */
#include "ui/console/zubwindowcontroller.h"

#include "files/paths/replacetext.h"
#include "files/types/filetype.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "ui/console/ZubWindowEventViewerModel.h"
#include "ui/console/reveal.h"
#include "ui/console/zubviewerbox.h"
#include "ui/console/zubwindow.h"
#include "ui/dialogs/fontpanel.h"
#include "ui/following.h"
#include "ui/windows/ownercommands.h"
#include "ui/windows/toolwindow.h"
#include "view/patcherview.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/clock.h"
#include "zub/dictionary.h"
#include "zub/jcolor.h"
#include "zub/jpatcher.h"
#include "zub/menu.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/patcherview.h"
#include "zub/preferences.h"
#include "zub/qelem.h"
#include "zub/quit.h"
#include "zub/registry.h"
#include "zub/sysfile.h"
#include "zub/sysmem.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <utility>

static zubclass* s_class;
// Null while there is no standalone window. It is set only after zubwindowcontroller_new has
// returned, so is_standalone is still false during construction.
static _zubwindowcontroller* s_zubwindowcontroller_standalone;
// Holds only controllers that were built completely, so a font change for all of them can walk
// this list.
static std::vector<_zubwindowcontroller*> s_controllers; // also those of sidebars

static object* application() {
    return (object*)"zub"_sym->thing;
}

static void zubwindowcontroller_resized(_zubwindowcontroller* x);

// --- The window's place

static void savenow(_zubwindowcontroller*, symbol*, long, atom*) {
    preferences_savenow();
}

static void zubwindowcontroller_updaterect(_zubwindowcontroller* x, bool resized) {
    if (resized)
        zubwindowcontroller_resized(x);
    if (!x->patcherview)
        return;
    // patcherview_get_rect returns nonzero on failure, and then the remembered place stays as it
    // was.
    if (_rect rect{}; !patcherview_get_rect(x->patcherview, &rect))
        console_rememberrect(rect);
    // Moving and resizing send many events, so the preferences are not written here but later,
    // when the clock runs.
    clock_fdelay(x->saveclock, 500);
}

// Passes the moves of the native window on to the controller. It keeps a plain pointer to the
// controller, so it must be deleted before that one goes, which zubwindowcontroller_free does
// ahead of its other teardown. The window may die first: the SafePointer then turns null and the
// destructor has nothing to unregister from.
class ZubWindowControllerComponentListener : public juce::ComponentListener {
public:
    ZubWindowControllerComponentListener(_zubwindowcontroller* owner, juce::Component* component)
        : controller(owner), window(component) {
        window->addComponentListener(this);
    }
    ~ZubWindowControllerComponentListener() override {
        if (window)
            window->removeComponentListener(this);
    }

    void componentMovedOrResized(juce::Component&, bool, bool resized) override {
        zubwindowcontroller_updaterect(controller, resized);
    }

private:
    _zubwindowcontroller* const controller;
    const juce::Component::SafePointer<juce::Component> window;
};

// Returns false without a standalone controller, without a view or when the view can't tell its
// place, so the caller must not use the rect then.
bool console_getwindowrect(_rect* rect) {
    const _zubwindowcontroller* const x = s_zubwindowcontroller_standalone;
    return x && x->patcherview && !patcherview_get_rect(x->patcherview, rect);
}

// --- Search rows

static void zubwindowcontroller_searchchanged(_zubwindowcontroller* x) {
    ZubWindowEventViewerModel& model = *x->viewerbox->model;
    // The lists are built anew from all rows instead of being patched, so a changed or deleted row
    // leaves nothing behind. Each row adds to at most one list: an object under CRITERION_OBJECT
    // to the referents, any other object to the patchers, a symbol to the classes. A row with an
    // empty symbol or no value adds nothing and so doesn't narrow the list.
    model.clearFilterList();
    for (const _searchrow* const row : *x->searchrows) {
        if (row->value.type == ATYPE_OBJ && row->criterion == CRITERION_OBJECT)
            model.referentfilter.push_back((object*)atom_getobj(&row->value));
        else if (row->value.type == ATYPE_OBJ)
            model.patcherfilter.push_back((object*)atom_getobj(&row->value));
        else if (row->value.type == ATYPE_SYM && atom_getsym(&row->value) != ps_)
            model.classfilter.push_back(atom_getsym(&row->value));
    }
    zubviewerbox_filterchanged(x->viewerbox);
}

// Behind the given one, or on top.
static _searchrow* zubwindowcontroller_insertsearchrow(_zubwindowcontroller* x, _searchrow* after) {
    _searchrow* const row = searchrow_new(x);
    if (!row)
        return nullptr;
    std::vector<_searchrow*>& rows = *x->searchrows;
    const auto found = std::find(rows.begin(), rows.end(), after);
    // With the rows A and B, inserting after A gives A, new, B. Null or an unknown row isn't
    // found, and the new one goes to the front.
    rows.insert(found == rows.end() ? rows.begin() : found + 1, row);
    // The layout counts the rows, so it runs after the insertion; it also moves the viewer box
    // down.
    zubwindowcontroller_resized(x);
    searchrow_update(row);
    return row;
}

static void remove_searchrow(_zubwindowcontroller* x, _searchrow* row) {
    // Out of the list first, so that a layout or filter pass during the freeing can't meet a dying
    // row. Its boxes are removed one by one here because the patcher lives on.
    std::erase(*x->searchrows, row);
    searchrow_freeobjects(row);
    object_free(row);
}

static long zubwindowcontroller_deletesearchrow(_zubwindowcontroller* x, _searchrow* row) {
    // The pointer comes in with a message, so it is only compared with the list until it is known
    // to be one of this controller's rows.
    if (std::find(x->searchrows->begin(), x->searchrows->end(), row) == x->searchrows->end())
        return -1;
    remove_searchrow(x, row);
    zubwindowcontroller_resized(x);
    zubwindowcontroller_searchchanged(x);
    return 0;
}

void zubwindowcontroller_filter_helper(_zubwindowcontroller* x, long criterion, void* object) {
    // Replaces whatever the user had searched for by a single row. remove_searchrow shortens the
    // list each time, which ends the loop.
    while (!x->searchrows->empty())
        remove_searchrow(x, x->searchrows->back());
    if (_searchrow* const row = zubwindowcontroller_insertsearchrow(x, nullptr)) {
        searchrow_setvalue(row, criterion, object);
        searchrow_update(row);
    }
}

// --- The patcher in front of the window around a sidebar

void* zubwindowcontroller_getactivepatcherview(const _zubwindowcontroller* x) {
    // Stays null in the standalone window, which has no root view, so callers there get no active
    // patcher.
    void* view = nullptr;
    if (x->rootpatcherview)
        object_method(x->rootpatcherview, "currenttabpatcherview"_sym, &view);
    return view;
}

void* zubwindowcontroller_getactivepatcher(const _zubwindowcontroller* x) {
    void* const view = zubwindowcontroller_getactivepatcherview(x);
    return view ? ((_patcherview*)view)->patcher : nullptr;
}

// Called when another tab comes to the front. Search rows that follow the active patcher and the
// "this patcher only" filter both move to the new one; a null patcher leaves them where they were.
static void zubwindowcontroller_updateactivepatcher(_zubwindowcontroller* x, void* patcher) {
    bool changed = false;
    for (_searchrow* const row : *x->searchrows)
        if (row->followsactive && patcher) {
            searchrow_setvalue(row, CRITERION_PATCHER, patcher);
            changed = true;
        }
    if (x->thispatcheronly && patcher) {
        x->viewerbox->model->onlypatcher = (object*)patcher;
        changed = true;
    }
    if (!changed)
        return;
    // All values are set before the rows are updated, and the filters are applied once at the end
    // rather than once for each row.
    for (_searchrow* const row : *x->searchrows)
        if (row->followsactive)
            searchrow_update(row);
    zubwindowcontroller_searchchanged(x);
}

// --- Saving. The window, whose owner is the view, asks for these.

constexpr uint32_t text_type = filetype("TEXT");

static void* zubwindowcontroller_saveto(_zubwindowcontroller* x, const char* name, long folder,
                                        long) {
    // Only the shown rows are written, so the filters decide what is in the file.
    const std::string text = zubwindow_gettext(zubviewerbox_getshown(x->viewerbox));
    // Null equals the 0 of success below: an empty list writes no file and reports no error.
    // Failures return -1.
    if (text.empty())
        return nullptr;
    const sysmem_handle handle = sysmem_newhandle(text.size());
    if (!handle)
        return (void*)-1;
    // The handle has exactly the size of the text, without a closing zero, so its size is the
    // length to write.
    memcpy(*handle, text.data(), text.size());
    bool created = false;
    const long code = replace_textfile(name, (short)folder, text_type, handle, TEXT_LF, &created);
    sysmem_freehandle(handle);
    if (code)
        post_writeerror(name, code);
    return (void*)(code ? -1L : 0L);
}

static void zubwindowcontroller_gettypelist(_zubwindowcontroller*, long* count, uint32_t** types) {
    *types = (uint32_t*)sysmem_newptr(sizeof(uint32_t)); // the window frees it
    *count = *types ? 1 : 0;
    // If the allocation failed, the count is 0 and there is nothing to fill in.
    if (*types)
        **types = text_type;
}

static void zubwindowcontroller_getdefext(_zubwindowcontroller*, char* extension) {
    strcpy(extension, ".txt");
}

static void zubwindowcontroller_getdeftype(_zubwindowcontroller*, uint32_t* type) {
    *type = text_type;
}

// --- Commands

static std::vector<Postrow*> selected(_zubwindowcontroller* x) {
    return zubviewerbox_makeselectedarray(x->viewerbox);
}

static void copy(_zubwindowcontroller* x) {
    zubviewerbox_copyfromrows(selected(x));
}

static void delete_selected(_zubwindowcontroller* x) {
    zubviewerbox_deleteselectedrows(x->viewerbox);
}

static void cut(_zubwindowcontroller* x) {
    // Copying comes first, because the selection is gone once its rows are deleted.
    copy(x);
    delete_selected(x);
}

static void select_all(_zubwindowcontroller* x) {
    zubviewerbox_selectallrows(x->viewerbox);
}

static long has_selection(_zubwindowcontroller* x, symbol*) {
    return zubviewerbox_firstselected(x->viewerbox) != nullptr;
}

// The message is a template argument, so each message gives a function of its own with the
// one-parameter form that toolwindow_command takes in the command table. In a sidebar it goes to
// the window of the root view, elsewhere to the console's own. Without a view or a window nothing
// is sent.
template <symbol_text message> static void tell_window(_zubwindowcontroller* x) {
    void* const view = x->rootpatcherview ? x->rootpatcherview : x->patcherview;
    if (void* const window = view ? object_method(view, "getwind"_sym) : nullptr)
        object_method(window, operator""_sym<message>());
}

static long always(_zubwindowcontroller*, symbol*) {
    return 1;
}

static bool is_standalone(const _zubwindowcontroller* x) {
    return x == s_zubwindowcontroller_standalone;
}

static void show_onlyerrors(_zubwindowcontroller* x, int8_t on) {
    x->onlyerrors = on;
    // object_method passes its arguments untyped, hence the cast to the full width of a long.
    object_method(x->viewerbox, "showonlyerrors"_sym, (long)on);
}

static void toggle_onlyerrors(_zubwindowcontroller* x) {
    show_onlyerrors(x, !x->onlyerrors);
    // A sidebar's choice lasts only as long as the sidebar: it is not saved, and new ones start
    // with 0.
    if (is_standalone(x))
        preferences_setchar("zubwindow_showonlyerrors", x->onlyerrors);
}

static void show_timestamps(_zubwindowcontroller* x, int8_t on) {
    x->showtimestamps = on;
    // The model must know about the times before the box is refreshed from it, and the redraw then
    // shows the result.
    x->viewerbox->model->setShowTimes(on);
    zubviewerbox_refresh(x->viewerbox);
    jbox_redraw(&x->viewerbox->box);
}

static void toggle_timestamps(_zubwindowcontroller* x) {
    show_timestamps(x, !x->showtimestamps);
    if (is_standalone(x))
        preferences_setchar("zubwindow_showtime", x->showtimestamps);
}

static void toggle_now(_zubwindowcontroller* x) {
    x->now = !x->now;
    // Switching it on jumps to the newest rows at once; switching it off leaves the list where it
    // is.
    if (x->now)
        zubviewerbox_scrolltoend(x->viewerbox);
}

static void toggle_thispatcher(_zubwindowcontroller* x) {
    x->thispatcheronly = !x->thispatcheronly;
    void* const patcher = zubwindowcontroller_getactivepatcher(x);
    // Without an active patcher the flag stays on but no filter is set yet;
    // zubwindowcontroller_updateactivepatcher sets it when a tab becomes active. Switching off
    // goes on in either case, so that the filter is lifted.
    if (!patcher && x->thispatcheronly)
        return;
    x->viewerbox->model->onlypatcher = x->thispatcheronly ? (object*)patcher : nullptr;
    zubviewerbox_filterchanged(x->viewerbox);
}

// One enabler for each on/off field, chosen by a member pointer. It sets the tick from the field
// and returns 1, so the command itself is never disabled.
template <int8_t _zubwindowcontroller::*state>
static long ticked(_zubwindowcontroller* x, symbol* command) {
    jmenu_command_setstate(command, x->*state);
    return 1;
}

static const Postrow* only_selected(_zubwindowcontroller* x) {
    const std::vector<Postrow*> rows = selected(x);
    // Null unless exactly one row is selected and its poster can still be found: two selected
    // rows, or one whose poster is gone, both give null.
    return rows.size() == 1 && postrow_getreferent(rows[0]) ? rows[0] : nullptr;
}

static void reveal(_zubwindowcontroller* x) {
    if (const Postrow* const row = zubviewerbox_firstselected(x->viewerbox))
        postrow_reveal(row);
}

static long can_reveal(_zubwindowcontroller* x, symbol*) {
    return only_selected(x) != nullptr;
}

// The view that commands go to, and the one that has its window. A sidebar belongs to its own,
// whatever is in front.
static std::pair<void*, void*> active_views(const _zubwindowcontroller* x) {
    // A sidebar that has a root view answers with its own pair and does not look at the active
    // window.
    if (x->rootpatcherview)
        return {x->patcherview, x->rootpatcherview};
    void* const window =
        application() ? object_attr_getobj(application(), "activewindow"_sym) : nullptr;
    void* const view = window ? object_attr_getobj(window, "commandtarget"_sym) : nullptr;
    void* root = nullptr;
    // The command target may be of any class, so it is asked only if it has the method. Otherwise
    // root stays null.
    if (view && zgetfn(view, "rootpatcherview"_sym))
        object_method(view, "rootpatcherview"_sym, &root);
    // The two are either both set or both null, and inspect and can_inspect rely on that.
    return {root ? view : nullptr, root};
}

// A selected row with a living poster opens the inspector of that poster. A selected row whose
// poster is gone does nothing. With no row selected, the root view gets "inspector", but only if
// the command target is another view than the root; this also keeps the message from a null root,
// since both are null then.
static void inspect(_zubwindowcontroller* x) {
    const auto [view, root] = active_views(x);
    const Postrow* const row = zubviewerbox_firstselected(x->viewerbox);
    void* poster = row ? postrow_getreferent(row) : nullptr;
    if (poster) // perhaps of another patcher than the one beside the sidebar
        object_inspect(1, &poster);
    else if (!row && view != root)
        object_method_typed(root, "inspector"_sym, 0, nullptr, nullptr);
}

static long can_inspect(_zubwindowcontroller* x, symbol*) {
    const auto [view, root] = active_views(x);
    // A null view ends the test before root is used. If the target is the root itself, there has
    // to be a single row with a living poster to inspect.
    return view && object_mess(root, "inspector"_sym) && (view != root || only_selected(x));
}

static void close_sidebar(_zubwindowcontroller* x) {
    if (void* const root = active_views(x).second)
        object_method(root, "closesidebar"_sym);
}

static void clear_all(_zubwindowcontroller*) {
    zubwindowcontroller_clearall();
}

static void add_searchrow(_zubwindowcontroller* x) {
    zubwindowcontroller_insertsearchrow(x, nullptr);
}

static void do_nothing(_zubwindowcontroller*) {
}

// The state tells whether the view has the focus; the command is enabled either way.
static long has_focus(_zubwindowcontroller* x, symbol* command) {
    jmenu_command_setstate(command,
                           x->patcherview && object_method(x->patcherview, "hasfocus"_sym));
    return 1;
}

static void zubwindowcontroller_refreshcommands(_zubwindowcontroller* x) {
    // The patcher is null after its "free" notice, and it may not have a view yet; both cases are
    // skipped.
    if (void* const view = x->patcher ? jpatcher_get_firstview(x->patcher) : nullptr)
        object_method(view, "commandupdate"_sym);
}

void zubwindowcontroller_followpreferences() {
    _zubwindowcontroller* const x = s_zubwindowcontroller_standalone;
    const ConsolePreferences& preferences = console_preferences();
    if (!x || !x->viewerbox)
        return;
    // Only real differences are applied, which spares filtering and drawing the list again. The
    // show functions are used and not the toggles, since those would write the preferences back.
    if (x->onlyerrors != preferences.showonlyerrors)
        show_onlyerrors(x, preferences.showonlyerrors);
    if (x->showtimestamps != preferences.showtimestamps)
        show_timestamps(x, preferences.showtimestamps);
    zubwindowcontroller_refreshcommands(x);
}

static void zubwindowcontroller_performsearch(_zubwindowcontroller* x, const char* text) {
    object_method(x->viewerbox, "textfilter"_sym, text);
}

static long get_selectedboxes(_zubwindowcontroller* x, void*, long* ac, atom** av) {
    const Postrow* const row = zubviewerbox_firstselected(x->viewerbox);
    void* const poster = row ? postrow_getreferent(row) : nullptr;
    void* box = nullptr;
    // Only the first selected row counts, even if several are selected. No selection, a poster
    // that is gone or one without a box all leave box null and end in KERR_GENERIC.
    if (poster)
        object_obex_lookup(poster, "#B"_sym, &box);
    return box ? give_atoms(1, ac, av, [=](atom* a) { atom_setobj(a, box); }) : (long)KERR_GENERIC;
}

// --- Fonts

static void set_font(const _zubwindowcontroller* x, symbol* name, double size) {
    if (!x->viewerbox)
        return;
    _jbox& box = x->viewerbox->box;
    // A null or empty name, or a size of 0 or less, keeps the present value. A box in Arial 12
    // that gets a null name and 14 becomes Arial 14.
    if (name && name != ps_)
        box.fontname = name;
    if (size > 0)
        box.fontsize = size;
    zubviewerbox_setfont(x->viewerbox, box.fontname, box.fontsize);
}

// The scope depends on x. Null changes all controllers and the preferences, the standalone one
// changes itself and the preferences, and a sidebar changes only itself.
void zubwindowcontroller_setfont(_zubwindowcontroller* x, symbol* name, double size) {
    if (!x || is_standalone(x)) {
        ConsolePreferences& preferences = console_preferences();
        if (name && name != ps_)
            preferences.fontname = name;
        if (size > 0)
            preferences.fontsize = size;
    }
    for (_zubwindowcontroller* const each : s_controllers) {
        if (x && each != x)
            continue;
        set_font(each, name, size);
        if (!x && each->viewerbox) // else the Fonts window would bring the former one back
            fontpanel_clientwindow_setfontinfo(each, each->viewerbox->box.fontname, 0,
                                               each->viewerbox->box.fontsize);
    }
}

static void zubwindowcontroller_fontinfochanged(_zubwindowcontroller* x) {
    symbol* name = nullptr;
    double size = 0;
    char face = 0;
    // Name and size start as "no change", so whatever the Fonts window leaves unset doesn't alter
    // the font.
    fontpanel_clientwindow_getfontinfo(x, &name, &size, &face);
    zubwindowcontroller_setfont(x, name, size);
    if (is_standalone(x)) // they are saved
        object_attr_touch_parse(application(), "zubwindow_fontname zubwindow_fontsize");
}

// --- What others tell

static void forget_root(_zubwindowcontroller* x) {
    // The member is cleared before the detaching, so code that runs meanwhile already sees a
    // controller without a root.
    if (object* const root = std::exchange(x->rootpatcherview, nullptr))
        object_detach_byptr(x, root);
    x->rootpatcher = nullptr;
}

static void zubwindowcontroller_indrawer(_zubwindowcontroller* x, object* patcher) {
    // The former root is let go before anything else, so moving from one window to another leaves
    // no attachment behind, and leaving a sidebar ends here with no root at all.
    forget_root(x);
    void* root = nullptr;
    object_method(x->patcherview, "rootpatcherview"_sym, &root);
    // A view that is its own root isn't inside another window, so there is no patcher to follow.
    if (!patcher || !root || root == x->patcherview)
        return;
    x->rootpatcher = patcher;
    x->rootpatcherview = (object*)root;
    // Attaching brings the root's "activetabviewchanged" and "free" to zubwindowcontroller_notify.
    object_attach_byptr_register(x, root, "nobox"_sym);
    zubwindowcontroller_resized(x);
}

static void hear_application(_zubwindowcontroller* x, symbol* message, void* data) {
    if (message != "attr_modified"_sym ||
        object_method(data, "getname"_sym) != (void*)"activewindow"_sym)
        return;
    // The notice says only that the active window changed, so the new one is asked for. If it
    // belongs to this controller's view, whoever is attached to the global console is told to
    // update.
    void* const window = object_attr_getobj(application(), "activewindow"_sym);
    if (window && x->patcherview && object_method(window, "getassoc"_sym) == x->patcherview)
        object_notify(zubwindow_instance(), "zubwindow_updated"_sym, nullptr); // they are read
}

static void zubwindowcontroller_notify(_zubwindowcontroller* x, symbol*, symbol* message,
                                       void* sender, void* data) {
    // The order of the branches matters: the application is sorted out first, and the end of the
    // own patcher has to be caught before the general "free" below.
    if (sender == application()) {
        hear_application(x, message, data);
    } else if (message == "free"_sym && sender == x->patcher) {
        // Both are cleared because the patcher is already going: zubwindowcontroller_free would
        // otherwise detach from the view and free the patcher a second time.
        x->patcher = x->patcherview = nullptr;
        // Closing the window means that it stays closed at the next start, while quitting with it
        // open keeps the setting. This has to come before object_free, which ends the standalone
        // state; x must not be used after that call.
        if (is_standalone(x) && !object_attr_getchar(application(), "quitting"_sym))
            preferences_setchar("zubatstartup", 0);
        object_free(x);
    } else if (message == "free"_sym) {
        // Something that is being freed is only forgotten here, not detached from.
        if (sender == x->patcherview)
            x->patcherview = nullptr;
        if (sender == x->rootpatcherview)
            x->rootpatcherview = x->rootpatcher = nullptr;
    } else if (sender == x->patcherview && message == "attr_modified"_sym) {
        if (object_method(data, "getname"_sym) == (void*)"rect"_sym)
            zubwindowcontroller_resized(x);
    } else if (sender == x->patcherview && message == "indrawer"_sym) {
        zubwindowcontroller_indrawer(x, (object*)data);
    } else if (sender == x->rootpatcherview && message == "activetabviewchanged"_sym && data) {
        // data is the view of the tab that came to the front; a null one is ignored and the
        // filters stay on the former patcher.
        zubwindowcontroller_updateactivepatcher(x, ((_patcherview*)data)->patcher);
    }
}

// --- Life

static void zubwindowcontroller_resized(_zubwindowcontroller* x) {
    // Also called while the controller is still being built or after its view has gone, so it
    // quietly does nothing until there are a view, a box and some height.
    _rect view{};
    if (!x->patcherview || !x->viewerbox || patcherview_get_rect(x->patcherview, &view) ||
        view.height < 1)
        return;
    for (_searchrow* const row : *x->searchrows)
        searchrow_resized(row);
    // The search rows take the top and the box gets the rest. With 2 rows in a view 300 high, the
    // box begins at 2 * searchrow_height and is 300 minus that high, but never less than 0.
    const double top = (double)x->searchrows->size() * searchrow_height;
    const _rect rect{0, top, view.width, std::max(0., view.height - top)};
    jbox_set_patching_rect(&x->viewerbox->box, &rect);
}

static void make_patcher(_zubwindowcontroller* x, bool sidebar) {
    const ConsolePreferences& preferences = console_preferences();
    // The title is translated and may hold non-ASCII letters, so it is decoded from UTF-8 and put
    // into lower case as a juce::String, not byte by byte.
    const juce::String title = juce::String::fromUTF8(str_tr("Zub Console"));
    x->patcher = toolwindow_newpatcher(preferences.rect,
                                       (sidebar ? title.toLowerCase() : title).toStdString(),
                                       sidebar ? "sidebarzubwindow" : "standalonezubwindow");
    if (!x->patcher)
        return;
    // Has to match the "varname" given to the box below, which is how the patcher finds the box
    // that gets the focus.
    object_attr_setsym(x->patcher, "defaultfocusbox"_sym, "thezubviewer"_sym);
    jcolor_linkcolor(x->patcher, "inspector_background"_sym, "locked_bgcolor"_sym);

    _dictionary* const box = dictionary_new();
    dictionary_appendsym(box, "fontname"_sym, preferences.fontname);
    dictionary_appendfloat(box, "fontsize"_sym, preferences.fontsize);
    // Part of the box's dictionary because the box reads it only once, while it is made; setting
    // it afterwards would be too late.
    dictionary_appendlong(box, "globalzubwindow"_sym, 1);
    dictionary_appendlong(box, "showcontextmenu"_sym, 1);
    dictionary_appendsym(box, "varname"_sym, "thezubviewer"_sym);
    x->viewerbox = (_zubviewerbox*)toolwindow_newbox(
        x->patcher, "zubviewerbox", {0, 0, preferences.rect.width, preferences.rect.height}, box);
    // The box may be null. zubwindowcontroller_new checks for this and for a missing patcher, and
    // gives the controller up.
    if (x->viewerbox)
        x->viewerbox->controller = x;
}

// Also serves a controller that was only half built and one whose patcher is already going, so the
// patcher, the box, the views and the clock may each be null here. searchrows must exist.
static void zubwindowcontroller_free(_zubwindowcontroller* x) {
    std::erase(s_controllers, x);
    if (is_standalone(x))
        s_zubwindowcontroller_standalone = nullptr;
    // The listener goes early, so that a move of the window can't reach a controller that is
    // partly taken apart.
    delete std::exchange(x->listener, nullptr);
    forget_root(x);
    for (_searchrow* const row : *x->searchrows)
        object_free(row); // the boxes go with the patcher
    x->searchrows->clear();
    // The box lives until its patcher is freed below, so its way back to the controller is cut
    // first.
    if (x->viewerbox)
        x->viewerbox->controller = nullptr;
    // Detached before the patcher is freed, so that the end of the view isn't reported to this
    // dying controller.
    if (object* const view = std::exchange(x->patcherview, nullptr))
        object_detach_byptr(x, view);
    object_freefollowed(x, x->patcher);
    // Deleted only after the patcher: a layout pass during its freeing finds an empty list and not
    // a dangling pointer.
    delete x->searchrows;
    if (x->saveclock)
        object_free(x->saveclock);
}

static _zubwindowcontroller* zubwindowcontroller_new(bool sidebar) {
    auto* const x = (_zubwindowcontroller*)object_alloc(s_class);
    if (!x)
        return nullptr;
    const ConsolePreferences& preferences = console_preferences();
    // Made before anything that can fail, since zubwindowcontroller_free walks the list without
    // testing for null.
    x->searchrows = new std::vector<_searchrow*>;
    // The clock's function doesn't save by itself but defers savenow with low priority. The unary
    // plus turns the lambda into a plain function pointer, which can then be cast to method.
    x->saveclock = clock_new(
        x, (method) + [](void* x) { defer_low(x, (method)savenow, nullptr, 0, nullptr); });
    x->now = 1;
    x->onlyerrors = sidebar ? 0 : preferences.showonlyerrors;
    x->showtimestamps = sidebar ? 0 : preferences.showtimestamps;
    make_patcher(x, sidebar);
    if (!x->patcher || !x->viewerbox) {
        // Frees the half that was made; x is not yet in s_controllers, and erasing it there has no
        // effect.
        object_free(x);
        return nullptr;
    }
    s_controllers.push_back(x);
    fontpanel_clientwindow_setfontinfo(x, preferences.fontname, 0, preferences.fontsize);
    // Without this the controller would not hear its patcher's "free" and would outlive it.
    object_attach_byptr_register(x, x->patcher, "nobox"_sym);
    return x;
}

// The window appears, or the view waits for a sidebar.
static object* zubwindowcontroller_vis(_zubwindowcontroller* x, bool sidebar) {
    // A second call makes nothing new and only brings the patcher to the front again with "vis".
    if (x->patcherview) {
        object_method(x->patcher, "vis"_sym);
        return x->patcherview;
    }
    atom arguments[2];
    atom_setobj(arguments, x->patcher);
    atom_setsym(arguments + 1, ps_);
    // Only a sidebar passes the second argument, the empty symbol; the standalone view gets the
    // patcher alone.
    x->patcherview =
        (object*)object_new_typed("nobox"_sym, "patcherview"_sym, sidebar ? 2 : 1, arguments);
    if (!x->patcherview)
        return nullptr;
    // As the owner, the controller is asked for the file type and "saveto" when saving, and
    // zubwindow_showoutput finds it through this attribute.
    object_attr_setobj(x->patcherview, "owner"_sym, x);
    object_attr_setchar(x->patcherview, "listwindow"_sym, 0);
    object_attach_byptr_register(x, x->patcherview, "nobox"_sym);
    if (!sidebar) {
        object_method(x->patcher, "vis"_sym);
        // The view is read again because a notice during "vis" may have cleared it.
        void* const window =
            x->patcherview ? object_method(x->patcherview, "getwind"_sym) : nullptr;
        juce::Component* component = nullptr;
        if (window)
            object_method(window, "getcomponent"_sym, &component);
        // Only the standalone window has its place remembered. A sidebar hears of a new size
        // through its view's "rect" notice.
        if (component)
            x->listener = new ZubWindowControllerComponentListener(x, component);
    }
    zubwindowcontroller_resized(x);
    return x->patcherview;
}

static void free_standalone() {
    // Runs as a quit task, by which time the user may have closed the window; the pointer is null
    // then.
    if (_zubwindowcontroller* const x = s_zubwindowcontroller_standalone)
        object_free(x);
}

static void zubwindowcontroller_doshowstandalone(void*, symbol*, long, atom*) {
    if (!s_zubwindowcontroller_standalone) {
        _zubwindowcontroller* const x = zubwindowcontroller_new(false);
        if (!x)
            return;
        // Set before the window is shown, so that notices which arrive while it opens already find
        // the standalone controller.
        s_zubwindowcontroller_standalone = x;
        if (application())
            object_attach_byptr_register(x, application(), "nobox"_sym);
        static bool installed;
        // The window can be closed and made again many times in one session, but the quit task is
        // installed only the first time.
        if (!std::exchange(installed, true))
            quittask_install((method)free_standalone, nullptr);
    }
    zubwindowcontroller_vis(s_zubwindowcontroller_standalone, false);
    // The counterpart is in zubwindowcontroller_notify, which writes 0 when the window is closed.
    // zubwindow_mayshow reads the value.
    preferences_setchar("zubatstartup", 1);
}

void zubwindowcontroller_showstandalone() {
    defer(nullptr, (method)zubwindowcontroller_doshowstandalone, nullptr, 0, nullptr);
}

void zubwindow_mayshow() {
    if (preferences_getchar("zubatstartup"))
        zubwindowcontroller_showstandalone();
}

void* zubwindowcontroller_drawer() {
    _zubwindowcontroller* const x = zubwindowcontroller_new(true);
    return x ? zubwindowcontroller_vis(x, true) : nullptr;
}

void* zubwindowcontroller_getstandalonepatcher() {
    const _zubwindowcontroller* const x = s_zubwindowcontroller_standalone;
    return x ? x->patcher : nullptr;
}

// Goes from the object to its patcher, to the first view of that, to the console in its sidebar
// and to the controller that owns it. Each step may come up empty, and then nothing happens.
void zubwindow_showoutput(void* x) {
    void* const patcher = object_patcher(x);
    void* const view = patcher ? jpatcher_get_firstview(patcher) : nullptr;
    void* const console = view ? object_method(view, "keepopenzubsidebar"_sym) : nullptr;
    auto* const owner =
        console ? (_zubwindowcontroller*)object_attr_getobj(console, "owner"_sym) : nullptr;
    // The owner attribute can hold any object, so its class is checked before it is used as a
    // controller.
    if (owner && object_classname(owner) == "zubwindowcontroller"_sym)
        zubwindowcontroller_filter_helper(owner, CRITERION_OBJECT, x);
}

// Pairs each command name with an action and an enabler. The enabler returns whether the command
// is available and, for on/off commands, also sets the tick. Entries with do_nothing have no
// action of their own and are there for what their enabler reports. A new command needs only a row
// here, with its action wrapped by toolwindow_command to fit the longer signature.
static void add_commands(zubclass* c) {
    typedef void (*action)(_zubwindowcontroller*, symbol*, long, atom*, atom*);
    typedef long (*enabler)(_zubwindowcontroller*, symbol*);
    const struct {
        const char* name;
        action act;
        enabler enabled;
    } commands[] = {
        {"cut", toolwindow_command<_zubwindowcontroller, cut>, has_selection},
        {"copy", toolwindow_command<_zubwindowcontroller, copy>, has_selection},
        {"clr", toolwindow_command<_zubwindowcontroller, delete_selected>, has_selection},
        {"selectall", toolwindow_command<_zubwindowcontroller, select_all>, always},
        {"windsaveas", toolwindow_command<_zubwindowcontroller, tell_window<"saveas">>, always},
        {"windsave", toolwindow_command<_zubwindowcontroller, tell_window<"save">>, always},
        {"showonlyerrors", toolwindow_command<_zubwindowcontroller, toggle_onlyerrors>,
         ticked<&_zubwindowcontroller::onlyerrors>},
        {"reveal", toolwindow_command<_zubwindowcontroller, reveal>, can_reveal},
        {"dialog", toolwindow_command<_zubwindowcontroller, inspect>, can_inspect},
        {"zubclearall", toolwindow_command<_zubwindowcontroller, clear_all>, always},
        {"closesidebar", toolwindow_command<_zubwindowcontroller, close_sidebar>, always},
        {"sidebarpatcherzubwindow", toolwindow_command<_zubwindowcontroller, toggle_thispatcher>,
         ticked<&_zubwindowcontroller::thispatcheronly>},
        {"sidebarsearchbarenabler", toolwindow_command<_zubwindowcontroller, do_nothing>, always},
        {"titleenabler", toolwindow_command<_zubwindowcontroller, do_nothing>, has_focus},
        {"addsearchrow", toolwindow_command<_zubwindowcontroller, add_searchrow>, always},
        {"now", toolwindow_command<_zubwindowcontroller, toggle_now>,
         ticked<&_zubwindowcontroller::now>},
        {"showtimestamps", toolwindow_command<_zubwindowcontroller, toggle_timestamps>,
         ticked<&_zubwindowcontroller::showtimestamps>},
    };
    for (const auto& each : commands)
        class_addcommand(c, (method)each.act, (method)each.enabled, nullptr, each.name);
}

void zubwindowcontroller_initclass() {
    // The class is made once; later calls change nothing.
    if (s_class)
        return;
    zubclass* const c = class_new("zubwindowcontroller", nullptr, (method)zubwindowcontroller_free,
                                  sizeof(_zubwindowcontroller), nullptr, ATYPE_CANT, 0);
    class_obexoffset_set(c, offsetof(_zubwindowcontroller, obex));
    add_commands(c);
    const messagerow messages[] = {
        {"notify", (method)zubwindowcontroller_notify},
        {"updatecommand", (method)owner_updatecommand},
        {"saveto", (method)zubwindowcontroller_saveto},
        {"caninspect", method_true},
        {"gettypelist", (method)zubwindowcontroller_gettypelist},
        {"getdefext", (method)zubwindowcontroller_getdefext},
        {"getdeftype", (method)zubwindowcontroller_getdeftype},
        {"refreshcommands", (method)zubwindowcontroller_refreshcommands},
        {"performsearch", (method)zubwindowcontroller_performsearch},
        {"fontinfochanged", (method)zubwindowcontroller_fontinfochanged},
        {"searchchanged", (method)zubwindowcontroller_searchchanged},
        {"insertsearchrow", (method)zubwindowcontroller_insertsearchrow},
        {"deletesearchrow", (method)zubwindowcontroller_deletesearchrow},
    };
    class_addmessages(c, messages);
    // The objects are read-only from outside, because each of them goes with attachments that the
    // controller has to keep in step. selectedboxes has no field and is worked out at each
    // reading.
    const attributerow rows[] = {
        {.name = "patcher",
         .type = "object",
         .flags = ATTR_FLAG_NOSET,
         .offset = offsetof(_zubwindowcontroller, patcher)},
        {.name = "patcherview",
         .type = "object",
         .flags = ATTR_FLAG_NOSET,
         .offset = offsetof(_zubwindowcontroller, patcherview)},
        {.name = "rootpatcher",
         .type = "object",
         .flags = ATTR_FLAG_NOSET,
         .offset = offsetof(_zubwindowcontroller, rootpatcher)},
        {.name = "rootpatcherview",
         .type = "object",
         .flags = ATTR_FLAG_NOSET,
         .offset = offsetof(_zubwindowcontroller, rootpatcherview)},
        {.name = "now", .type = "char", .offset = offsetof(_zubwindowcontroller, now)},
        {.name = "showtimestamps",
         .type = "char",
         .offset = offsetof(_zubwindowcontroller, showtimestamps)},
        {.name = "selectedboxes",
         .type = "object",
         .flags = ATTR_FLAG_NOSET,
         .get = get_selectedboxes},
    };
    class_addrows(c, rows);
    fontpanel_clientwindow_initclass(c);
    // Registered once the commands, messages and attributes are in place, so that nobody finds an
    // unfinished class by its name.
    class_register("nobox"_sym, c);
    s_class = c;
    console_definepreferences();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

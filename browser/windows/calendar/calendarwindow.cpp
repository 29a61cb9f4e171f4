/*
 * Opens a popover in an owner's view with two pages, the month grid and the stream of events, and
 * closes it again. calendarwindow_show makes the object, enters it under its owner and has the
 * patcher, view and boxes built. The window is also the grid's model: it reports the state of a
 * day, builds the day's menu and opens what is chosen there. A second call to show, a click
 * elsewhere, a changed lock or the end of the owner or patcher closes it, and all of these end in
 * calendarwindow_free, which undoes the registration.
 */
#include "browser/windows/calendar/calendarwindow.h"

#include "browser/lessons/calendarevents.h"
#include "browser/windows/clickselsewhere.h"
#include "graphics/themecolor.h"
#include "kernel/object/messagerow.h"
#include "ui/buttons/svgcolor.h"
#include "ui/following.h"
#include "ui/windows/toolwindow.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/dictionary_files.h"
#include "zub/jbox.h"
#include "zub/jcolor.h"
#include "zub/jpatcher.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/patcherview.h"
#include "zub/popupmenu.h"
#include "zub/translation.h"

#include <algorithm>
#include <unordered_map>
#include <utility>

namespace {

// These index the four arrays of boxes as well as the chosen view type, so their order and the
// arrays' size of 2 belong together.
enum { GRID, STREAM };

constexpr double width = 240, tabs = 30;
constexpr double gap = 8; // to the toolbar and the edge of its user's view

// The event itself may have been replaced by the time that it is chosen.
struct menuitem {
    std::string pathname;
    symbol* type;
};

struct calendarwindow {
    object header;
    object* patcher;
    object* view;      // that shows it
    object* ownerview; // below whose toolbar it opens; null in a patcher of a user
    _jbox* page[2];
    _jbox* tab[2];
    _jbox* label[2];
    _jbox* icon[2];
    std::vector<menuitem>* menu; // the day menu's, from 1
    // Set at the start of calendarwindow_free. Taking down the patcher can send messages that lead
    // back to dismiss, which would otherwise free the window a second time.
    uint8_t freeing;
};

zubclass* s_class;
// Allocated and not deleted, so the map is still there for windows freed while the program's
// static objects are being destroyed.
auto& s_open = *new std::unordered_map<void*, calendarwindow*>; // by owner view
// Kept outside the windows, so the next one opens on the page that was chosen last.
int s_viewtype = GRID;                                          // of all windows

// --- The boxes

_jbox* make(calendarwindow* x, const char* classname, _dictionary* d) {
    return toolwindow_newbox(x->patcher, classname, {-100, -100, 1, 1}, d);
}

// An area that draws no content of its own for the window but reports presses: as listener, x gets
// them as clickscreen_mousedown with the box that was pressed.
_jbox* make_tab(calendarwindow* x) {
    _jbox* const made = make(x, "clickscreen", dictionary_new());
    if (made)
        object_attr_setobj(made, "listener"_sym, x);
    return made;
}

_jbox* make_label(calendarwindow* x, const char* text) {
    _dictionary* const d = dictionary_new();
    dictionary_appendfloat(d, "fontsize"_sym, 11);
    dictionary_appendsym(d, "fontname"_sym, systemfontsym());
    _jbox* const made = make(x, "comment", d);
    if (made)
        object_method(made, "settext"_sym, str_tr(text));
    return made;
}

_jbox* make_icon(calendarwindow* x, symbol* filename) {
    _dictionary* const d = dictionary_new();
    dictionary_appendsym(d, "filename"_sym, filename);
    dictionary_appendlong(d, "draggable"_sym, 0);
    dictionary_appendlong(d, "togglemode"_sym, 1);
    _jbox* const made = make(x, "svgcolor", d);
    if (made) {
        // The on and off colours are the ones that calendarwindow_updateviewtype gives the label
        // of an active or inactive tab, so icon and label match.
        svgcolor_recolor(made, "remap_on"_sym, 0, "toolbar_active_unique"_sym);
        svgcolor_recolor(made, "remap_off"_sym, 0, "zubwindow_posttext"_sym);
        jcolor_linkcolor(made, "toolbar_active_unique"_sym, "on_remap"_sym);
        jcolor_linkcolor(made, "zubwindow_posttext"_sym, "off_remap"_sym);
    }
    return made;
}

void make_boxes(calendarwindow* x) {
    for (_jbox*& each : x->tab)
        each = make_tab(x);
    x->label[GRID] = make_label(x, "Grid View");
    x->label[STREAM] = make_label(x, "Stream View");
    x->icon[GRID] = make_icon(x, "viewbygrid.svg"_sym);
    x->icon[STREAM] = make_icon(x, "viewbylist.svg"_sym);
    _dictionary* const d = dictionary_new();
    dictionary_appendsym(d, "fontname"_sym, systemfontsym());
    x->page[GRID] = make(x, "calendargrid", d);
    if (x->page[GRID])
        object_attr_setobj(x->page[GRID], "model"_sym, x);
    "##calhack##"_sym->thing = (object*)calendar_get(); // where the stream looks for it
    // Without a calendar there is no stream page. The code that places and hides pages therefore
    // tests each one for null.
    if (!calendar_get())
        return;
    x->page[STREAM] = make(x, "calendarstream", dictionary_new());
    if (x->page[STREAM])
        object_attr_setobj(x->page[STREAM], "calendar"_sym, calendar_get());
}

// Both pages take the same place below the tabs, and hiding one of them decides which is seen. The
// tabs start at 0 and 120, and a label begins 22 into its tab and is 98 wide, so it ends exactly
// at the tab's edge.
void lay_out(calendarwindow* x) {
    const auto put = [](_jbox* box, const _rect& place) {
        if (box)
            object_attr_set_rect(box, "patching_rect"_sym, &place);
    };
    for (int i : {GRID, STREAM}) {
        const double left = i * width / 2;
        put(x->page[i], {0, tabs, width, width});
        put(x->label[i], {left + 22, 6, 98, 24});
        put(x->icon[i], {left + 7, 10, 12, 12});
        put(x->tab[i], {left, 0, width / 2, tabs});
    }
}

// Brings pages, icons and labels in line with s_viewtype. It runs after the boxes are made and
// again whenever a tab changes the type.
void calendarwindow_updateviewtype(calendarwindow* x) {
    for (int i : {GRID, STREAM}) {
        const bool active = i == s_viewtype;
        if (x->page[i])
            object_attr_setchar(x->page[i], "hidden"_sym, !active);
        atom on;
        atom_setlong(&on, active);
        if (x->icon[i])
            object_method_typed(x->icon[i], "int"_sym, 1, &on, nullptr);
        jcolor_linkcolor(x->label[i],
                         active ? "toolbar_active_unique"_sym : "zubwindow_posttext"_sym,
                         "textcolor"_sym);
    }
}

void calendarwindow_mousedown(calendarwindow* x, void* clicked) {
    // The test for null matters because a tab that could not be made is null too and would match.
    // A press on the tab that is already active changes nothing.
    for (int i : {GRID, STREAM})
        if (clicked && clicked == x->tab[i] && s_viewtype != i) {
            s_viewtype = i;
            calendarwindow_updateviewtype(x);
            return;
        }
}

// --- For the month

void calendarwindow_getdaystate(calendarwindow*, long year, long month, long day, long* state) {
    datetime date{};
    date.year = (int32_t)year;
    date.month = (int32_t)month;
    date.day = (int32_t)day;
    *state = calendar_getdaystate(&date);
}

// Goes through the day once per section, so the table's order is the menu's order. An item's id is
// its position in x->menu counted from 1, which leaves 0 for no choice. Two completed lessons and
// one document get the ids 1, 2 and 3. Events of a kind outside the table are left out.
void calendarwindow_calendarmenu(calendarwindow* x, const datetime* date, t_jpopupmenu** menu) {
    static constexpr struct {
        const char *title, *kind, *color;
    } sections[] = {
        {"Completed Lessons", "completed_lesson", "calendar_success"},
        {"Lessons", "lesson", nullptr},
        {"Documents", "document", nullptr},
        {"Projects", "project", nullptr},
        {"Help Files", "helpfile", nullptr},
    };
    // The ids count from 1 again for each menu, so items of an earlier day must not remain.
    x->menu->clear();
    *menu = jpopupmenu_create();
    jpopupmenu_setstandardstyle(*menu, 1, 0, 0);
    const _jrgba headercolor = theme_color("calendar_menu_header"_sym);
    jpopupmenu_setheadercolor(*menu, &headercolor);
    for (const auto& section : sections) {
        const _jrgba color = section.color ? theme_color(gensym(section.color)) : _jrgba{};
        bool begun = false;
        for (const auto& event : calendar_getday(*date)) {
            if (event->kind != gensym(section.kind))
                continue;
            // exchange answers false just the first time, so the header goes in right before its
            // first item, and a kind without events gets none.
            if (!std::exchange(begun, true))
                jpopupmenu_addheader(*menu, str_tr(section.title));
            x->menu->push_back({event->pathname, event->type});
            jpopupmenu_additem(*menu, (int)x->menu->size(), event->name.c_str(),
                               section.color ? &color : nullptr, 0, 0, nullptr);
        }
    }
    // The pointer is set to null along with destroying the menu. The grid takes null as no menu
    // and would otherwise use and destroy it again.
    if (x->menu->empty())
        jpopupmenu_destroy(std::exchange(*menu, nullptr));
}

void calendarwindow_menuresult(calendarwindow* x, long id) {
    // Rejects 0 and ids past the last menu built; id 1 is the entry at index 0.
    if (id < 1 || (size_t)id > x->menu->size())
        return;
    const menuitem chosen = (*x->menu)[(size_t)id - 1]; // what opens may close the window
    calendar_openfile(chosen.pathname, chosen.type);
}

// --- Opening and closing

object* make_view(calendarwindow* x) {
    // Keys stay with the owner's window.
    _dictionary* const settings = dictionary_sprintf(
        "@followownerview 1 @ignorekeypresses 1 @floats 1 @borderthickness 1 @bordercornersize 0 "
        "@candragbackground 0 @toolbaroffset 0 @animationtime 500 @animationgrowpos 1 "
        "@positioninsidetoolbar 1 @followedges 6");
    const _jrgba edge = theme_color("inspector_headerline"_sym);
    dictionary_appendjrgba(settings, "bordercolor"_sym, &edge);
    return toolwindow_newpopover(x->patcher, x->ownerview, settings);
}

// Answers false as soon as the patcher or the view can't be made, and leaves it to the caller to
// free x with whatever exists by then.
bool open(calendarwindow* x) {
    _rect owner{};
    patcherview_get_rect(x->ownerview, &owner);
    // Sits at the right edge of the owner: at x 100 and width 1000 the left side is 100 + 1000 -
    // 240 - 8 = 852. An owner narrower than 256 gets the gap on its left instead. The height of
    // 270 is the square page plus the tabs.
    const _rect place = {owner.x + std::max<double>(owner.width - width - gap, gap), owner.y + gap,
                         width, width + tabs};
    object_follow(x, x->patcher, toolwindow_newpatcher(place, str_tr("Palette"), ""));
    if (!x->patcher)
        return false;
    object_attr_setchar(x->patcher, "toolbarvisible"_sym, 0);
    jcolor_linkcolor(x->patcher, "browser_background"_sym, "locked_bgcolor"_sym);
    object* const view = make_view(x);
    if (!view)
        return false;
    object_attr_setobj(view, "owner"_sym, x);
    // The boxes are made, placed and given their state before the view becomes visible, so it
    // appears complete.
    make_boxes(x);
    lay_out(x);
    calendarwindow_updateviewtype(x);
    object_follow(x, x->view, view);
    object_method(view, "vis"_sym);
    return true;
}

// Needs the owner's pointer, which is the key in the map, so it has to run before that pointer is
// cleared.
void leave_owner(calendarwindow* x) {
    listen_for_clicks(x->ownerview, x, false);
    s_open.erase(x->ownerview);
}

void dismiss(calendarwindow* x) {
    if (!x->freeing)
        object_free(x);
}

void calendarwindow_notify(calendarwindow* x, symbol*, symbol* message, void* sender, void* data) {
    if (message == "free"_sym) {
        // Worked out before object_forget clears the pointers it compares. The end of the view
        // alone is merely noted, while the end of the owner or the patcher closes the window.
        // dismiss comes last because x is gone after it.
        const bool ends = sender == x->ownerview || sender == x->patcher;
        if (sender == x->ownerview)
            leave_owner(x);
        object_forget(sender, {&x->patcher, &x->view, &x->ownerview});
        if (ends)
            dismiss(x);
    } else if (message == "attr_modified"_sym && data && sender == x->ownerview &&
               (symbol*)object_method(data, "getname"_sym) == "locked"_sym) {
        // A change of the owner's lock, in either direction, closes the window.
        dismiss(x);
    }
}

// The page without events offers it.
void calendarwindow_lessonbrowser(calendarwindow* x) {
    // Read before dismiss, since x can't be used after it. The command goes to the owner once the
    // window is closed.
    object* const owner = x->ownerview;
    dismiss(x);
    if (owner)
        object_handlecommand(owner, "lessonbrowser"_sym, 0, nullptr, nullptr);
}

void* calendarwindow_new() {
    auto* const x = (calendarwindow*)object_alloc(s_class);
    if (x)
        x->menu = new std::vector<menuitem>;
    return x;
}

void calendarwindow_free(calendarwindow* x) {
    // The flag comes first, as the steps below can send messages back here. An owner that was
    // freed has already been forgotten, so its part is skipped.
    x->freeing = 1;
    if (object* const owner = x->ownerview) {
        leave_owner(x);
        object_follow(x, x->ownerview, nullptr);
        // Sent after the entry has left s_open, so calendarwindow_isshowing already answers 0 to
        // whoever asks because of it.
        object_method(owner, "commandupdate"_sym); // for the button in its toolbar
    }
    object_follow(x, x->view, nullptr);
    // The patcher belongs to the window and is freed here, whereas the owner and the view are
    // merely let go.
    object_freefollowed(x, x->patcher);
    delete x->menu;
}

} // namespace

long calendarwindow_isshowing(void* ownerview) {
    return s_open.contains(ownerview);
}

// Works as a switch: a call for an owner whose window is open closes it. The answer is 1 if a
// window is open afterwards, else 0.
long calendarwindow_show(void* ownerview) {
    if (!ownerview)
        return 0;
    if (const auto found = s_open.find(ownerview); found != s_open.end()) {
        // Freeing the window erases its entry from the map through leave_owner, so the iterator is
        // invalid from here on.
        object_free(found->second);
        return 0;
    }
    auto* const x = (calendarwindow*)object_new("box"_sym, "calendarwindow"_sym);
    if (!x)
        return 0;
    // The owner has to be set before open, which takes the place and the view from it. Entering
    // the window in the map this early also lets a failed open be undone by the ordinary
    // object_free.
    object_follow(x, x->ownerview, ownerview);
    s_open[ownerview] = x;
    if (!open(x)) {
        object_free(x);
        return 0;
    }
    listen_for_clicks(ownerview, x, true);
    return 1;
}

void calendarwindow_initclass() {
    if (s_class)
        return;
    zubclass* const c =
        class_new("calendarwindow", (method)calendarwindow_new, (method)calendarwindow_free,
                  sizeof(calendarwindow), nullptr, ATYPE_NOTHING);
    // A click elsewhere goes straight to dismiss. The three messages after it are the ones the
    // grid sends to its model, so their names and arguments have to match calendargrid.h.
    class_addmessages(c, {
                             {"notify", (method)calendarwindow_notify},
                             {"clickinscreen", (method)dismiss},
                             {"getdaystate", (method)calendarwindow_getdaystate},
                             {"calendarmenu", (method)calendarwindow_calendarmenu},
                             {"menuresult", (method)calendarwindow_menuresult},
                             {"clickscreen_mousedown", (method)calendarwindow_mousedown},
                             {"lessonbrowser", (method)calendarwindow_lessonbrowser},
                         });
    class_register("box"_sym, c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

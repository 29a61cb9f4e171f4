/*
 * Builds one filter row out of ordinary boxes, keeps them in place and turns clicks into a new
 * criterion or value. searchrow_new makes the row and its boxes; searchrow_resized then places
 * them by the row's position in the controller's list. A press on a label's click area opens a
 * menu, and the choice is written to criterion, value, name and followsactive before
 * searchrow_update tells the controller and redraws the labels. Plus and minus instead send the
 * controller a deferred message that carries the row. searchrow_initclass has to run first, since
 * rows are allocated from s_class.
 */
#include "ui/console/searchrow.h"

#include "kernel/object/symbol_literal.h"
#include "ui/buttons/svgcolor.h"
#include "ui/colour/clickscreen.h"
#include "ui/console/poststore.h"
#include "ui/console/reveal.h"
#include "ui/console/zubwindowcontroller.h"
#include "ui/rondoversion.h"
#include "ui/windows/toolwindow.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/eventcontext.h"
#include "zub/jcolor.h"
#include "zub/jpatcher.h"
#include "zub/object.h"
#include "zub/patcherview.h"
#include "zub/popupmenu.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <juce_gui_basics/juce_gui_basics.h>

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <tuple>
#include <utility>
#include <vector>

// Null until searchrow_initclass has registered the class, so it also serves as the sign that this
// is done.
static zubclass* s_class;

constexpr char menu_arrow[] = "  \u25be";

// The type of the atom decides, not its number: "any" is stored as the long -1, while a class is a
// symbol and a patcher or object is an object atom.
static bool is_any(const _searchrow* x) {
    return x->value.type == ATYPE_LONG;
}

// Criteria count from 1 and the array from 0, so 2 gives names[1], "Patcher". Numbers outside 1 to
// 4 give an empty string instead of a read past the array.
static const char* searchrow_criteriatostring(long criterion) {
    static constexpr const char* names[] = {"Class", "Patcher", "Object", "Zub for Rondo Device"};
    return criterion >= 1 && criterion <= (long)std::size(names) ? str_tr(names[criterion - 1])
                                                                 : "";
}

// --- Boxes

static _jbox* make(_searchrow* x, const char* classname, _dictionary* d) {
    // Position and size are provisional: searchrow_resized gives the boxes their real rectangles.
    return toolwindow_newbox(x->controller->patcher, classname, {0, 0, 100, 100}, d);
}

static _jbox* make_label(_searchrow* x, const char* text) {
    _dictionary* const d = dictionary_new();
    dictionary_appendsym(d, "fontname"_sym, systemfontsym());
    dictionary_appendfloat(d, "fontsize"_sym, 12);
    dictionary_appendlong(d, "fontface"_sym, 1);
    dictionary_appendstring(d, "text"_sym, text);
    _jbox* const box = make(x, "comment", d);
    jcolor_linkcolor(box, "zubwindow_posttext"_sym, "textcolor"_sym);
    return box;
}

// With the row as listener, presses and releases on the area arrive at the two clickscreen methods
// that searchrow_initclass adds.
static _jbox* make_clickarea(_searchrow* x) {
    _jbox* const box = make(x, "clickscreen", dictionary_new());
    if (box)
        object_attr_setobj(box, "listener"_sym, x);
    return box;
}

static _jbox* make_icon(_searchrow* x, const char* file) {
    _dictionary* const d = dictionary_new();
    dictionary_appendsym(d, "filename"_sym, gensym(file));
    dictionary_appendlong(d, "draggable"_sym, 0);
    _jbox* const box = make(x, "svgcolor", d);
    // The icons use the theme colour to which the labels' text is linked, so the two match. It
    // goes out in three remap messages and is also linked to two of the remap attributes.
    for (symbol* const message : {"remap_global"_sym, "remap_off"_sym, "remap_mouseover"_sym})
        svgcolor_recolor(box, message, 0, "zubwindow_posttext"_sym);
    for (symbol* const attribute : {"off_remap"_sym, "mouseover_remap"_sym})
        jcolor_linkcolor(box, "zubwindow_posttext"_sym, attribute);
    return box;
}

// New boxes go below those that are there.
static void searchrow_makeobjects(_searchrow* x) {
    // The order of creation is the stacking order, front to back. A click area is made before its
    // label or icon so that it lies above it and gets the mouse; the line and the panel, which
    // spans the whole row, come last so that they cover nothing.
    x->boxes[SEARCH_CRITERIONCLICK] = make_clickarea(x);
    x->boxes[SEARCH_CRITERIONLABEL] = make_label(x, "");
    x->boxes[SEARCH_ISLABEL] = make_label(x, str_tr("is"));
    x->boxes[SEARCH_VALUECLICK] = make_clickarea(x);
    x->boxes[SEARCH_VALUELABEL] = make_label(x, "");
    x->boxes[SEARCH_MINUSCLICK] = make_clickarea(x);
    x->boxes[SEARCH_MINUSICON] = make_icon(x, "minus.svg");
    x->boxes[SEARCH_PLUSCLICK] = make_clickarea(x);
    x->boxes[SEARCH_PLUSICON] = make_icon(x, "plus.svg");
    x->boxes[SEARCH_LINE] = make(x, "rondo.line", dictionary_new());
    jcolor_linkcolor(x->boxes[SEARCH_LINE], "inspector_headerline"_sym, "linecolor"_sym);
    _dictionary* const d = dictionary_new();
    dictionary_appendlong(d, "rounded"_sym, 0);
    x->boxes[SEARCH_PANEL] = make(x, "panel", d);
    jcolor_linkcolor(x->boxes[SEARCH_PANEL], "inspector_background"_sym, "bgcolor"_sym);
}

// Empties each slot before freeing its box, so a second call finds nulls and does nothing.
// searchrow_free does not touch the boxes, so freeing the row alone does not run this.
void searchrow_freeobjects(_searchrow* x) {
    for (_jbox*& box : x->boxes)
        if (_jbox* const one = std::exchange(box, nullptr))
            object_free(one);
}

// --- Labels

static void set_label(_jbox* box, const char* text) {
    if (!box)
        return;
    // The present width of the label decides how much text it gets, so the label must have been
    // placed before. A label 100 wide passes on 96.
    _rect rect{};
    jbox_get_patching_rect(box, &rect);
    object_method(box, "setwithtruncation"_sym, text, std::lround(rect.width - 4), menu_arrow);
}

// For a patcher or object the text comes from the stored name and not from the object, which may
// have gone since it was chosen.
static void searchrow_setmenutext(_searchrow* x) {
    set_label(x->boxes[SEARCH_CRITERIONLABEL], searchrow_criteriatostring(x->criterion));
    set_label(x->boxes[SEARCH_VALUELABEL], is_any(x) ? str_tr("Any")
                                           : x->value.type == ATYPE_SYM
                                               ? atom_getsym(&x->value)->name
                                               : x->name->c_str());
}

// --- Places

static bool in_new_host() {
    // A nonzero result of the query makes the answer false whatever version holds, and the
    // criterion column then keeps its narrower size.
    long version = 0;
    return !rondo_major_version(&version) && version >= 11;
}

// A slot whose box could not be made is passed over, so a row with a box missing can still be laid
// out.
static void put(_searchrow* x, searchbox box, double left, double top, double width,
                double height) {
    const _rect rect{left, top, width, height};
    if (x->boxes[box])
        jbox_set_patching_rect(x->boxes[box], &rect);
}

// Rows are stacked by their index in the controller's list: index 2 starts at y = 60. The row
// should be in that list by now; if it is not found, the index equals the number of rows and it
// lands below the last one.
void searchrow_resized(_searchrow* x) {
    const std::vector<_searchrow*>& rows = *x->controller->searchrows;
    const auto index = std::find(rows.begin(), rows.end(), x) - rows.begin();
    const double y = (double)index * searchrow_height;
    _rect view{};
    if (x->controller->patcherview)
        patcherview_get_rect(x->controller->patcherview, &view);

    // These number the entries of items below and must keep the same order, as start_of and
    // getItemSize work by index.
    enum { CRITERION, GAP1, IS, GAP2, VALUE, SPRING, MINUS, GAP3, PLUS };
    juce::StretchableObjectResizer resizer;
    const double criterion = in_new_host() ? 150 : 100;
    // Preferred, least and greatest width of each column. With 100 for the criterion the preferred
    // widths add up to 283, which a view 293 wide fits exactly: the criterion starts at 5, "is" at
    // 110, the value at 127, minus at 252 and plus at 274. SPRING may grow to 32768, so it takes
    // up nearly all the room of a wide view and keeps the icons at the right.
    const double items[][3] = {{criterion, criterion, 150},
                               {5, 5, 5},
                               {12, 12, 12},
                               {5, 5, 5},
                               {100, 50, 150},
                               {25, 4, 32768},
                               {14, 14, 14},
                               {8, 8, 8},
                               {14, 14, 14}};
    for (const auto& [size, least, most] : items)
        resizer.addItem(size, least, most, 0);
    // The 10 taken off are a margin of 5 on both sides; start_of begins at 5 to match.
    resizer.resizeToFit(view.width - 10);
    const auto start_of = [&](int item) {
        double left = 5;
        for (int i = 0; i < item; ++i)
            left += resizer.getItemSize(i);
        return left;
    };
    put(x, SEARCH_PANEL, 0, y, view.width, searchrow_height);
    put(x, SEARCH_LINE, 0, y + searchrow_height - 1, view.width, 1);
    for (const searchbox box : {SEARCH_CRITERIONLABEL, SEARCH_CRITERIONCLICK})
        put(x, box, start_of(CRITERION), y + 4, resizer.getItemSize(CRITERION), 20);
    // 5 wider than its column, so the label runs on over GAP2, up to where the value starts.
    put(x, SEARCH_ISLABEL, start_of(IS), y + 4, resizer.getItemSize(IS) + 5, 20);
    for (const searchbox box : {SEARCH_VALUELABEL, SEARCH_VALUECLICK})
        put(x, box, start_of(VALUE), y + 4, resizer.getItemSize(VALUE), 20);
    // 14 high in a row of 30, which leaves 8 above and 8 below.
    for (const searchbox box : {SEARCH_MINUSICON, SEARCH_MINUSCLICK})
        put(x, box, start_of(MINUS), y + 8, 14, 14);
    for (const searchbox box : {SEARCH_PLUSICON, SEARCH_PLUSCLICK})
        put(x, box, start_of(PLUS), y + 8, 14, 14);
    searchrow_setmenutext(x); // as much of it as there is room for now
}

// --- What it looks for

void searchrow_update(_searchrow* x) {
    // The row's fields are not changed here: criterion, value and name must be set before the
    // call, since the labels are made from them.
    object_method(x->controller, "searchchanged"_sym);
    searchrow_setmenutext(x);
}

// An object without a name gives an empty string and not null, so callers can build a std::string
// from the result.
static const char* name_of(void* x) {
    const symbol* const name = object_attr_getsym(x, "name"_sym);
    return name ? name->name : "";
}

// The object is asked for its name here, so it must be alive; later the copy in name stands in for
// it. An object is named by its class, a patcher by its own name. The controller is not told: that
// takes a call of searchrow_update.
void searchrow_setvalue(_searchrow* x, long criterion, void* object) {
    x->criterion = criterion;
    atom_setobj(&x->value, object);
    *x->name = criterion == CRITERION_OBJECT ? object_classname(object)->name : name_of(object);
}

// --- Menus. While one is open the window may close, and what it offers may go.

// Frees the menu. Nothing is chosen when the row has gone.
static int popup_below(_searchrow* x, t_jpopupmenu* menu, searchbox label, void* view) {
    // Both corners of the label are turned into screen coordinates, so the width and height given
    // to the menu are measured on the screen too.
    _rect rect{};
    long left = 0, top = 0, right = 0, bottom = 0;
    jbox_get_patching_rect(x->boxes[label], &rect);
    patcherview_canvas_to_screen(view, rect.x, rect.y, &left, &top);
    patcherview_canvas_to_screen(view, rect.x + rect.width, rect.y + rect.height, &right, &bottom);
    _zubwindowcontroller* const controller = x->controller;
    // Makes searchrow_clickscreen_mousedown ignore presses for as long as the menu is open.
    controller->busy = 1;
    eventcontext_watch(controller);
    eventcontext_watch(x);
    const int chosen = jpopupmenu_popup_belowrect(
        menu, {(double)left, (double)top, (double)(right - left), (double)(bottom - top)}, 0);
    jpopupmenu_destroy(menu);
    // The watches end in reverse order: the first answer is for the row, the second for the
    // controller, whose busy flag may be reset only if it still exists. A row that has gone gives
    // 0, so callers must test the result before they touch x.
    const bool there = eventcontext_unwatch();
    if (eventcontext_unwatch())
        controller->busy = 0;
    return there ? chosen : 0;
}

static void additem(t_jpopupmenu* menu, int id, const char* text) {
    jpopupmenu_additem(menu, id, text, nullptr, 0, 0, nullptr);
}

static void choose_criterion(_searchrow* x, void* view) {
    t_jpopupmenu* const menu = jpopupmenu_create();
    jpopupmenu_setstandardstyle(menu, 1, 0, 0);
    // The ids are the criterion numbers themselves, so the choice can be stored as it is.
    // CRITERION_DEVICE has a name but is not offered.
    for (int i = CRITERION_CLASS; i <= CRITERION_OBJECT; ++i)
        additem(menu, i, searchrow_criteriatostring(i));
    const int chosen = popup_below(x, menu, SEARCH_CRITERIONLABEL, view);
    // The test for 0 has to come first, because x may have gone by then and must not be read.
    if (chosen <= 0 || chosen == x->criterion)
        return;
    x->criterion = chosen;
    // The old value belongs to the old criterion, a class name say, and would mean nothing under
    // the new one, so the row goes back to "any".
    atom_setlong(&x->value, -1);
    x->followsactive = 0;
    searchrow_update(x);
}

namespace {
// One line of the value menu. The pointer is not owned and may outlive its object while the menu
// is open, so is_there has to confirm it before use. Only posters get a serial; classes and
// patchers keep 0.
struct Offer {
    std::string text;
    void* value; // a symbol for classes
    uint64_t serial = 0;
};
} // namespace

// The place in the result fixes the menu id: choose_value gives offer i the id i + 2. Without a
// console there are no offers.
static std::vector<Offer> searchrow_createvaluemenu(const _searchrow* x, void* activepatcher) {
    std::vector<Offer> offers;
    _zubwindow* const console = zubwindow_instance();
    if (!console)
        return offers;
    Poststore& store = *console->store;
    if (x->criterion == CRITERION_CLASS) {
        for (symbol* const name : store.getClasses())
            offers.push_back({name->name, name});
    } else if (x->criterion == CRITERION_OBJECT) {
        for (object* const poster : store.getPosters()) {
            // Stays ps_ unless the poster is a print object with a "postname" method, which writes
            // its name here.
            symbol* name = ps_;
            const bool isprint = object_classname(poster) == "print"_sym;
            if (const method postname = isprint ? zgetfn(poster, "postname"_sym) : nullptr)
                postname(poster, &name);
            void* const patcher = object_patcher(poster);
            // A print object named "foo" in the patcher "main" reads "print foo (in main)". With
            // an empty name the second space is left out: "print (in main)".
            offers.push_back({std::string(object_classname(poster)->name) + " " + name->name +
                                  (*name->name ? " " : "") + "(in " +
                                  (patcher ? name_of(patcher) : "") + ")",
                              poster, livereference_serial(poster)});
        }
    } else {
        // The patcher in front is offered first, whether or not the store has it, and is skipped
        // in the loop so that it does not appear twice.
        if (activepatcher)
            offers.push_back({std::string(name_of(activepatcher)) + " " + str_tr("(this patcher)"),
                              activepatcher});
        for (object* const patcher : store.getPatchers())
            if (patcher != activepatcher)
                offers.push_back({name_of(patcher), patcher});
    }
    // The console keeps them in no order.
    const bool begins = x->criterion == CRITERION_PATCHER && activepatcher; // with this one
    // begins is 0 or 1, and 1 keeps the patcher in front out of the sorting and so in first place,
    // which choose_value relies on. Posters with the same text are ordered by serial.
    std::sort(offers.begin() + begins, offers.end(), [](const Offer& a, const Offer& b) {
        return std::tie(a.text, a.serial) < std::tie(b.text, b.serial);
    });
    return offers;
}

// Asked after the menu has closed. An address may by then belong to a new object, so a poster must
// still have the serial noted when the menu was built. A patcher counts as there if it is in front
// or the store still lists it.
static bool is_there(const _searchrow* x, const Offer& offer, void* activepatcher) {
    if (x->criterion == CRITERION_CLASS)
        return true;
    if (x->criterion == CRITERION_OBJECT)
        return livereference_serial(offer.value) == offer.serial;
    const std::vector<object*> patchers =
        zubwindow_instance() ? zubwindow_instance()->store->getPatchers() : std::vector<object*>();
    return offer.value == activepatcher ||
           std::find(patchers.begin(), patchers.end(), offer.value) != patchers.end();
}

static void choose_value(_searchrow* x, void* view) {
    void* const active = zubwindowcontroller_getactivepatcher(x->controller);
    const std::vector<Offer> offers = searchrow_createvaluemenu(x, active);
    t_jpopupmenu* const menu = jpopupmenu_create();
    jpopupmenu_setstandardstyle(menu, 1, 0, 0);
    additem(menu, 1, str_tr("Any"));
    // Id 1 is "Any" and 0 means nothing chosen, so offers start at 2: id 4 stands for offers[2].
    for (size_t i = 0; i < offers.size(); ++i)
        additem(menu, (int)i + 2, offers[i].text.c_str());
    const int chosen = popup_below(x, menu, SEARCH_VALUELABEL, view);
    if (chosen <= 0)
        return;
    x->followsactive = 0;
    if (chosen == 1) {
        atom_setlong(&x->value, -1);
    } else {
        const Offer& offer = offers[(size_t)chosen - 2];
        // The patcher in front is fetched again, as another may have come forward while the menu
        // was open.
        if (!is_there(x, offer, zubwindowcontroller_getactivepatcher(x->controller)))
            return;
        if (x->criterion == CRITERION_CLASS)
            atom_setsym(&x->value, (symbol*)offer.value);
        else
            searchrow_setvalue(x, x->criterion, offer.value);
        // Id 2 is the patcher in front only if there was one when the menu was built; otherwise it
        // is just the first of the sorted list, and the row stays with that patcher.
        x->followsactive = x->criterion == CRITERION_PATCHER && chosen == 2 && active;
    }
    searchrow_update(x);
}

static void searchrow_clickscreen_mousedown(_searchrow* x, void* area, void* view, _pt, long) {
    const bool criterion = area == x->boxes[SEARCH_CRITERIONCLICK];
    // The plus and minus areas send presses here too, but they act on release, in
    // searchrow_clickscreen_mouseup.
    if (x->controller->busy || !(criterion || area == x->boxes[SEARCH_VALUECLICK]))
        return;
    if (criterion)
        choose_criterion(x, view);
    else
        choose_value(x, view);
}

// Later, as the click area that calls goes with its row.
static void searchrow_clickscreen_mouseup(_searchrow* x, void* area, void*, _pt, long) {
    atom row;
    atom_setobj(&row, x);
    const auto tell = [&](symbol* message) {
        // The lambda captures nothing and the + turns it into a plain function pointer, which can
        // be cast to method. What it needs, the message and the row, therefore travels as
        // arguments.
        defer_low(
            x->controller,
            (method) + [](void* controller, symbol* name, long,
                          atom* atoms) { object_method(controller, name, atom_getobj(atoms)); },
            message, 1, &row);
    };
    if (area == x->boxes[SEARCH_MINUSCLICK])
        tell("deletesearchrow"_sym);
    else if (area == x->boxes[SEARCH_PLUSCLICK])
        tell("insertsearchrow"_sym);
}

// --- Life

_searchrow* searchrow_new(_zubwindowcontroller* controller) {
    auto* const x = (_searchrow*)object_alloc(s_class);
    if (!x)
        return nullptr;
    // The controller must be set before the boxes are made, because make takes the patcher from
    // it.
    x->controller = controller;
    x->criterion = CRITERION_CLASS;
    atom_setlong(&x->value, -1);
    x->name = new std::string;
    searchrow_makeobjects(x);
    return x;
}

// Runs when the row object is freed and gives up only the string, the one thing searchrow_new
// allocates with new.
static void searchrow_free(_searchrow* x) {
    delete x->name;
}

void searchrow_initclass() {
    if (s_class)
        return;
    // The rows contain clickscreen boxes, so that class is set up along with this one.
    clickscreen_initclass();
    // There is no constructor here, as rows are made by searchrow_new through object_alloc.
    zubclass* const c = class_new("searchrow", nullptr, (method)searchrow_free, sizeof(_searchrow),
                                  nullptr, ATYPE_CANT, 0);
    class_obexoffset_set(c, offsetof(_searchrow, obex));
    class_addmethod(c, (method)searchrow_clickscreen_mousedown, "clickscreen_mousedown", ATYPE_CANT,
                    0);
    class_addmethod(c, (method)searchrow_clickscreen_mouseup, "clickscreen_mouseup", ATYPE_CANT, 0);
    class_register("nobox"_sym, c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

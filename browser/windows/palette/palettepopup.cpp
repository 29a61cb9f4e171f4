/*
 * Shows a small window with icons of box classes, under tabs when there are several categories,
 * and inserts the class of a clicked icon into the owner view. Both ways of opening it end in
 * palettepopup_dblclick, which reads the categories from the palette dictionary, makes the boxes,
 * lays them out and then shows the window. After that palettepopup_notify drives it: icons report
 * the mouse, the view reports that it was hidden, and the end of the patcher resets the state. The
 * box pointers in palettestate are good for one patcher, so each opening fills them anew.
 */
#include "browser/windows/palette/palettepopup.h"

#include "browser/reference/refpages.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/objectcategories.h"
#include "patcher/startupclasses.h"
#include "system/timerthread.h"
#include "ui/buttons/svgcolor.h"
#include "ui/following.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "ui/menus/jmenu.h"
#include "ui/windows/toolwindow.h"
#include "view/canvas/PatcherComponent.h"
#include "view/patcherview.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/dictionary_files.h"
#include "zub/geometry.h"
#include "zub/jbox.h"
#include "zub/jcolor.h"
#include "zub/jgraphics.h"
#include "zub/jpatcher.h"
#include "zub/keys.h"
#include "zub/object.h"
#include "zub/patcherview.h"
#include "zub/qelem.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <string>
#include <vector>

namespace {

// A cell leaves 8 between neighbouring pictures. palette_layout reckons with the same cell, so
// window and grid grow together.
constexpr double cell = 32, icon = 24, text_size = 11.6;
// Of the texts at the bottom, in the middle between the line above them and the edge.
constexpr double text_inset = 5, text_height = 20;
// The first limit is for a palette without tabs; with tabs, each category is one row of any
// length. The second one binds both tabs_for and read_categories.
constexpr int most_in_a_row = 17, most_categories = 6;
constexpr int below_toolbar = 8; // whose icons it would cut where its button alone places it
constexpr _rect away = {-100, -100, 10, 10};

struct category {
    symbol* name;
    std::vector<symbol*> classes;
    // Holds just the boxes that could be made, so its indexes need not match those of `classes`.
    std::vector<_jbox*> icons;
    _jbox *title = nullptr, *clicks = nullptr;
    // Set by lay_out_titles and read by lay_out, which puts the underline there.
    double x = 0, width = 0; // of the title
};

// What the boxes in its patcher are for.
struct palettestate {
    std::vector<category> categories;
    _jbox *name = nullptr, *description = nullptr;
    _jbox *line = nullptr, *underline = nullptr;
    size_t current = 0;
    palettelayout layout{};
    // Made once per palette, not per window: the reset in palettepopup_notify carries it over.
    qelem* close = nullptr;
};

struct palettepopup {
    object header;
    object* patcher;
    object* view;      // that shows it
    object* ownerview; // which gets the objects; null in a patcher of a user
    symbol* command;   // of the button that opened it, or null
    _dictionary* palette;
    palettestate* state;
};

zubclass* s_class;
// Shared by all palettes and kept when they close. It is a name and not an index, as palettes may
// have different categories.
symbol* s_lastcategory; // that anybody looked at
// Written by leave_button, so that palettepopup_open can tell a click that has just closed the
// palette from one that is to open it.
struct {
    const symbol* command; // of the palette that went last
    const object* ownerview;
    double time;
} s_closed;

// --- The parts

void put(_jbox* box, const _rect& place) {
    if (box)
        object_attr_set_rect(box, "patching_rect"_sym, &place);
}

void write(_jbox* comment, const char* text) {
    if (comment)
        object_method(comment, "settext"_sym, text);
}

// Boxes start outside the visible area and stay there until lay_out places them. Icons of the
// other tabs are not placed at all until their tab is chosen.
_jbox* make(palettepopup* x, const char* classname, _dictionary* d) {
    return toolwindow_newbox(x->patcher, classname, {-100, -100, 1, 1}, d);
}

_jbox* make_comment(palettepopup* x, bool bold, symbol* color) {
    _dictionary* const d = dictionary_new();
    dictionary_appendfloat(d, "fontsize"_sym, text_size);
    dictionary_appendsym(d, "fontname"_sym, systemfontsym());
    if (bold)
        dictionary_appendlong(d, "fontface"_sym, 1);
    _jbox* const made = make(x, "comment", d);
    if (made)
        jcolor_linkcolor(made, color, "textcolor"_sym);
    return made;
}

_jbox* make_line(palettepopup* x, double border) {
    _dictionary* const d = dictionary_new();
    dictionary_appendfloat(d, "border"_sym, border);
    _jbox* const made = make(x, "rondo.line", d);
    if (made)
        jcolor_linkcolor(made, "toolbar_disabled_active"_sym, "linecolor"_sym);
    return made;
}

// Most pictures are named after the class; the table knows others.
symbol* picture_of(symbol* classname) {
    symbol* const known = objdata_getpicture(classname);
    return known ? known : gensym((std::string(classname->name) + ".svg").c_str());
}

// "dataname" carries the class: palettepopup_notify reads it back from the sender to describe or
// insert it. The registration at the end is what makes the icon's messages arrive there. Null when
// the box cannot be made, and make_boxes then leaves it out.
_jbox* make_icon(palettepopup* x, symbol* classname, long index) {
    _dictionary* const d = dictionary_new();
    dictionary_appendsym(d, "filename"_sym, picture_of(classname));
    dictionary_appendsym(d, "dataname"_sym, classname);
    dictionary_appendlong(d, "dataindex"_sym, index);
    _jbox* const made = make(x, "svgcolor", d);
    if (!made)
        return nullptr;
    svgcolor_recolor(made, "remap_global"_sym, 1, "formatpalette_background"_sym);
    svgcolor_recolor(made, "remap_off"_sym, 0, "toolbar_enabled_off"_sym);
    svgcolor_recolor(made, "remap_mouseover"_sym, 0, "toolbar_active_unique"_sym);
    object_attach_byptr_register(x, made, "nobox"_sym);
    return made;
}

_jbox* make_clickscreen(palettepopup* x) {
    _jbox* const made = make(x, "clickscreen", dictionary_new());
    // Clicks arrive in clickscreen_mousedown, which finds the tab by comparing box pointers.
    if (made)
        object_attr_setobj(made, "listener"_sym, x);
    return made;
}

struct tab {
    symbol* name;
    std::vector<symbol*> classes;
};

// Categories for which there is no room share the last tab.
std::vector<tab> tabs_for(const objcategories& all) {
    constexpr size_t last = most_categories - 1;
    std::vector<tab> tabs;
    for (size_t i = 0; i < all.size(); ++i) {
        // With eight categories, the first five get tabs of their own and indexes 5 to 7 share
        // "More". With exactly six nothing is shared, and the sixth keeps its name.
        const bool shares = all.size() > most_categories && i >= last;
        if (!shares || i == last)
            tabs.push_back({shares ? "More"_sym : all[i].name, {}});
        std::vector<symbol*>& classes = tabs.back().classes;
        for (const auto& entry : all[i].entries) {
            symbol* name = ps_;
            dictionary_getsym(entry.get(), "name"_sym, &name);
            // Looks through the current tab alone: categories merged under "More" may list the
            // same class, while two separate tabs may both show it.
            if (std::find(classes.begin(), classes.end(), name) == classes.end())
                classes.push_back(name);
        }
    }
    return tabs;
}

// All objects that are known and can be made: "categories", an array of dictionaries with "name"
// and "primary_classes". The caller's.
_dictionary* palette_of_objects(symbol* name_space) {
    // A class has to have the lowest flag set and also be found in the given name space, so that
    // no icon is offered for what this patcher cannot make.
    const objcategories found = objdata_performfilter(
        [=](symbol* name, const char*, long flags, symbol*) {
            return flags & 1 && class_findbyname(name_space, name);
        },
        0, 0, nullptr);
    std::vector<atom> categories;
    for (const tab& each : tabs_for(found)) {
        std::vector<atom> classes;
        for (symbol* const name : each.classes)
            atom_setsym(&classes.emplace_back(), name);
        _dictionary* const d = dictionary_new();
        dictionary_appendsym(d, "name"_sym, each.name);
        dictionary_appendatoms(d, "primary_classes"_sym, (long)classes.size(), classes.data());
        atom_setobj(&categories.emplace_back(), d);
    }
    _dictionary* const palette = dictionary_new();
    dictionary_appendatoms(palette, "categories"_sym, (long)categories.size(), categories.data());
    return palette;
}

std::vector<category> read_categories(_dictionary* palette) {
    std::vector<category> found;
    long count = 0;
    atom* atoms = nullptr;
    if (!palette || dictionary_getatoms(palette, "categories"_sym, &count, &atoms))
        return found;
    // The limit counts categories that were read, so entries that are no dictionaries do not use
    // up a place.
    for (long i = 0; i < count && found.size() < most_categories; ++i) {
        auto* const d = (_dictionary*)atom_getobjclass(atoms + i, "dictionary"_sym);
        if (!d)
            continue;
        // This reference is good until the next emplace_back, which may move the vector's
        // elements, so it must not outlive this pass.
        category& made = found.emplace_back();
        made.name = ps_;
        dictionary_getsym(d, "name"_sym, &made.name);
        // Primary classes come first in the row; a missing key just adds none.
        for (symbol* const key : {"primary_classes"_sym, "secondary_classes"_sym}) {
            long classes = 0;
            atom* names = nullptr;
            if (!dictionary_getatoms(d, key, &classes, &names))
                for (long k = 0; k < classes; ++k)
                    made.classes.push_back(atom_getsym(names + k));
        }
    }
    return found;
}

void make_boxes(palettepopup* x) {
    palettestate& s = *x->state;
    s.name = make_comment(x, true, "zubwindow_posttext"_sym);
    s.description = make_comment(x, false, "zubwindow_posttext"_sym);
    s.line = make_line(x, 1);
    s.underline = make_line(x, 2);
    for (size_t i = 0; i < s.categories.size(); ++i) {
        category& each = s.categories[i];
        for (symbol* const name : each.classes)
            if (_jbox* const made = make_icon(x, name, (long)i))
                each.icons.push_back(made);
        each.title = make_comment(x, true, "toolbar_enabled_off"_sym);
        write(each.title, str_tr(each.name->name));
        if (s.categories.size() > 1)
            each.clicks = make_clickscreen(x);
        // When no category has the remembered name, the first one stays chosen.
        if (each.name == s_lastcategory)
            s.current = i;
    }
}

// --- The layout

void lay_out_titles(palettestate& s, double texty) {
    // Spreads the tabs over the window's width, or puts a single title in the bottom row. Texts of
    // 50, 60 and 70 in a window of 400 give all = 198 and a gap of 186 / 2 + 3 = 96, so the tabs
    // start at 8, 157 and 316 and the last ends at 389. With one category there is no gap to share
    // out, which also avoids dividing by zero.
    t_jfont* const font = jfont_create(systemfontsym()->name, 0, 1, text_size);
    double all = 0;
    for (category& each : s.categories) {
        double height = 0;
        jfont_text_measure(font, str_tr(each.name->name), &each.width, &height);
        all += each.width + 6;
    }
    jfont_destroy(font);
    const size_t count = s.categories.size();
    const bool tabs = count > 1;
    const double gap = tabs ? (s.layout.width - 16 - all) / (double)(count - 1) + 3 : 3;
    double x = 8;
    for (category& each : s.categories) {
        const _rect place = {x, tabs ? 5 : texty + text_inset, each.width + 3,
                             tabs ? 30 : text_height};
        put(each.title, place);
        put(each.clicks, place);
        each.x = x;
        // From here on this is the width of the box and no longer that of the text. Laying out
        // again does no harm, as the text is measured afresh first.
        each.width = place.width;
        x += place.width + gap;
    }
}

// Sizes the window for the current category and places its icons, the texts and the underline. The
// layout must be reckoned first, as everything else uses its columns, rows and width. `titles` is
// needed once per window, before the underline can be placed.
void lay_out(palettepopup* x, bool titles) {
    palettestate& s = *x->state;
    const size_t count = s.categories.size();
    size_t most = 0;
    for (const category& each : s.categories)
        most = std::max(most, each.icons.size());
    const std::vector<_jbox*> none;
    const std::vector<_jbox*>& icons = count ? s.categories[s.current].icons : none;
    s.layout = palette_layout((int)count, (int)icons.size(), (int)most);
    // There is no view yet while the window is being opened; palettepopup_dblclick then hands the
    // size on as "defrect".
    if (x->view) {
        _rect rect{};
        patcherview_get_rect(x->view, &rect);
        rect.width = s.layout.width;
        rect.height = s.layout.height;
        patcherview_set_rect(x->view, &rect);
    }
    // This 33 and the 17 below are also in hover, and palette_layout has them in its heights: 82 =
    // 33 + 17 + 32 and 49 = 17 + 32, where 32 is the strip for the texts. Change them together.
    const double below = count > 1 ? 33 : 0; // the tabs
    for (size_t i = 0; i < icons.size(); ++i) {
        // Columns are at least 1 in every layout, so the division holds. With 17 columns, icon 20
        // goes to column 3 of row 1, at x = 108 and y = 44 without tabs.
        const auto column = (double)(i % (size_t)s.layout.columns);
        const auto row = (double)(i / (size_t)s.layout.columns);
        put(icons[i], {cell * column + 12, cell * row + 12 + below, icon, icon});
    }
    const double texty = s.layout.rows * cell + 17 + below;
    put(s.line, {0, texty, s.layout.width, 1});
    put(s.name, {8, texty + text_inset, 100, text_height});
    put(s.description, {108, texty + text_inset, s.layout.width - 108, text_height});
    if (titles)
        lay_out_titles(s, texty);
    if (count > 1)
        put(s.underline, {s.categories[s.current].x + 2, 25, s.categories[s.current].width, 3});
}

void show_category(palettepopup* x, size_t index) {
    palettestate& s = *x->state;
    if (index == s.current)
        return;
    // lay_out touches the icons of the current category alone, so the old ones have to go before
    // `current` changes, or they would stay under the new ones.
    for (_jbox* const each : s.categories[s.current].icons)
        put(each, away);
    s.current = index;
    s_lastcategory = s.categories[index].name;
    // With tabs the width follows from the largest category, whichever is shown, so the titles
    // keep their places.
    lay_out(x, false);
}

void clickscreen_mousedown(palettepopup* x, void* clicks) {
    for (size_t i = 0; i < x->state->categories.size(); ++i)
        if (x->state->categories[i].clicks == clicks)
            return show_category(x, i);
}

// --- The mouse over a picture

// With its letter, as the menu has it: "slider  ( S )".
std::string title_of(symbol* classname) {
    std::string title = classname->name;
    // A class "slider" is looked up as "add_slider". Without such a command, or without a key for
    // it, the title is just the class name.
    const _jcommand* const adds = jcommand_lookup(gensym(("add_" + title).c_str()));
    if (adds && adds->navkey)
        title += std::string("  (\u2009") + (char)toupper((int)adds->navkey) + "\u2009)";
    return title;
}

const char* description_of(symbol* classname) {
    const char* digest = nullptr;
    auto* const info =
        (_dictionary*)object_refpage_get_class_info_fromclassname_ex("box"_sym, classname);
    if (info)
        dictionary_getstring(info, "digest"_sym, &digest);
    // The reference page comes first, then the object table, then an empty text, so that callers
    // get no null.
    digest = digest ? digest : objdata_getdigest(classname);
    return digest ? digest : "";
}

void hover(palettepopup* x, symbol* classname) {
    palettestate& s = *x->state;
    // A single title stands in the bottom row, where name and description are about to appear. It
    // does not come back when the mouse leaves, but when the palette is next opened.
    if (s.categories.size() == 1) {
        put(s.categories[0].title, away);
        put(s.categories[0].clicks, away);
    }
    const std::string title = title_of(classname);
    write(s.name, title.c_str());
    write(s.description, description_of(classname));
    // Long names push the description aside.
    t_jfont* const font = jfont_create(systemfontsym()->name, 0, 1, text_size);
    double width = 0, height = 0;
    jfont_text_measure(font, title.c_str(), &width, &height);
    jfont_destroy(font);
    const double y = s.layout.rows * cell + 17 + (s.categories.size() > 1 ? 33 : 0) + text_inset;
    // A name 60 wide would end at 84, so the description stays at 108, where lay_out had put it.
    // One that is 130 wide moves it to 154.
    const double start = std::max(108.0, 8 + width + 16);
    put(s.name, {8, y, start - 8, text_height});
    put(s.description, {start, y, s.layout.width - start, text_height});
}

void leave(palettepopup* x) {
    write(x->state->name, "");
    write(x->state->description, "");
}

// The palette keeps all keys while it is open, and one types into such a box at once.
bool awaits_text(symbol* classname) {
    return classname == "newobj"_sym || classname == "message"_sym || classname == "comment"_sym;
}

void insert(palettepopup* x, symbol* classname) {
    // Hiding comes first, so that the new box can get the keys. The other classes leave the
    // palette open for more. When the view reports that it is hidden, palettepopup_notify merely
    // queues the closing.
    if (x->view && awaits_text(classname))
        object_method(x->view, "hidewindow"_sym);
    if (!x->ownerview)
        return;
    atom name;
    atom_setsym(&name, classname);
    object_method_typed(x->ownerview, "insertincenter"_sym, 1, &name, nullptr);
}

// --- Its window

void leave_button(palettepopup* x) {
    // Runs when the view is hidden and again when the patcher is freed; the command is cleared
    // after that, so that a further call does nothing. The owner view is told last, when the
    // button's state is already reset.
    if (!x->command)
        return;
    jmenu_command_setstate(x->command, 0);
    s_closed = {x->command, x->ownerview, steady_time()};
    if (x->ownerview)
        object_method(x->ownerview, "commandupdate"_sym);
}

void close_patcher(palettepopup* x) {
    // The local copy matters: freeing the patcher sends "free" to palettepopup_notify, which
    // clears x->patcher meanwhile.
    if (object* const patcher = x->patcher)
        object_free(patcher);
}

object* show_beside_button(palettepopup* x) {
    _dictionary* const settings = dictionary_sprintf(
        "@autodismiss 1 @followownerview 1 @ignorekeypresses 1 @borderthickness 1. @floats 1 "
        "@toolbaroffset 8. @candragbackground 0");
    // Alpha is set to 1 here, whatever the interface colour has.
    const juce::Colour edge = interface_color("inspector_headerline"_sym);
    const _jrgba color = {edge.getFloatRed(), edge.getFloatGreen(), edge.getFloatBlue(), 1};
    dictionary_appendjrgba(settings, "bordercolor"_sym, &color);
    if (x->command)
        dictionary_appendsym(settings, "toolbarcmd"_sym, x->command);
    object* const view = toolwindow_newpopover(x->patcher, x->ownerview, settings);
    if (!view)
        return nullptr;
    object_method(view, "vis"_sym);
    // Needs an owner view, as palettepopup_dblclick makes sure before it calls this.
    const PatcherComponent* const canvas = ((_patcherview*)x->ownerview)->canvas;
    _rect place;
    // patcherview_get_rect gives 0 when it worked. Just the height on the screen is changed; the
    // button still decides the horizontal place.
    if (canvas && x->command && !patcherview_get_rect(view, &place)) {
        place.y = canvas->getScreenY() + below_toolbar;
        patcherview_set_rect(view, &place);
    }
    return view;
}

void palettepopup_dblclick(palettepopup* x) {
    // An open palette is brought up again instead of being made twice.
    if (x->view) {
        object_method(x->view, "vis"_sym);
        return;
    }
    object_follow(x, x->patcher,
                  toolwindow_newpatcher({200, 200, 600, 400}, str_tr("Palette"), ""));
    if (!x->patcher)
        return;
    object_attr_setchar(x->patcher, "toolbarvisible"_sym, 0);
    jcolor_linkcolor(x->patcher, "formatpalette_background"_sym, "locked_bgcolor"_sym);
    // The order counts: boxes are made from the categories, the layout counts the icons that were
    // really made, and the window takes its size from the layout before it is shown.
    x->state->categories = read_categories(x->palette);
    make_boxes(x);
    lay_out(x, true);
    const _rect place = {0, 0, x->state->layout.width, x->state->layout.height};
    object_attr_set_rect(x->patcher, "defrect"_sym, &place);
    object* view = nullptr;
    // With an owner view it becomes a popover at the button, without one an ordinary patcher
    // window, whose first view is followed instead.
    if (x->ownerview) {
        view = show_beside_button(x);
    } else {
        object_method(x->patcher, "vis"_sym);
        view = (object*)jpatcher_get_firstview(x->patcher);
    }
    object_follow(x, x->view, view);
}

// A palette that is opened for a view frees itself.
void palettepopup_open(palettepopup* x, object* view, symbol* command) {
    constexpr double same_click = 300; // that has closed the one before
    // Clicking the button of an open palette dismisses it before the button acts, and without this
    // check the same click would open it again at once. Command and view must both match, so
    // another button or window is not held up. The caller must not use x afterwards, as it may be
    // gone.
    if (command == s_closed.command && view == s_closed.ownerview &&
        steady_time() - s_closed.time < same_click) {
        object_free(x);
        return;
    }
    object_follow(x, x->ownerview, view);
    x->command = command;
    // A palette that is already there is used as it is. Otherwise one is made for the name space
    // of the patcher that the view shows, and palettepopup_free frees either.
    if (!x->palette)
        x->palette = palette_of_objects(
            object_attr_getsym(patcherview_get_patcher(view), "classnamespace"_sym));
    jmenu_command_setstate(command, 1);
    palettepopup_dblclick(x);
}

// --- Life

void palettepopup_notify(palettepopup* x, symbol*, symbol* message, void* sender, void* data) {
    if (message == "free"_sym) {
        // Compared before object_forget gets hold of x->patcher. Icons and views send "free" too,
        // and for them nothing more is to be done than to let go.
        const bool ends = sender == x->patcher;
        object_detach_byptr(x, sender);
        object_forget(sender, {&x->patcher, &x->view, &x->ownerview});
        if (!ends)
            return;
        // Worked out now, because the command is cleared below. The state is then emptied, as its
        // boxes belonged to the patcher, and just the qelem is carried over.
        const bool owned = x->ownerview && x->command;
        *x->state = {.close = x->state->close};
        object_follow(x, x->view, nullptr);
        leave_button(x);
        x->command = nullptr;
        // Not freed here, since x is still in the middle of handling a message.
        if (owned)
            defer_low(x, (method)object_free, nullptr, 0, nullptr);
    } else if (message == "mouseenter"_sym) {
        hover(x, object_attr_getsym(sender, "dataname"_sym));
    } else if (message == "mouseleave"_sym) {
        leave(x);
    } else if (message == "mouseup"_sym) {
        insert(x, object_attr_getsym(sender, "dataname"_sym));
    } else if (message == "attr_modified"_sym && data && sender == x->view &&
               (symbol*)object_method(data, "getname"_sym) == "visible"_sym &&
               !object_attr_getchar(x->view, "visible"_sym)) {
        leave_button(x);
        // Closing waits for the qelem, so that the patcher is not freed while its own view is
        // still sending this message.
        qelem_set(x->state->close);
    }
}

void* palettepopup_new() {
    auto* const x = (palettepopup*)object_alloc(s_class);
    if (!x)
        return nullptr;
    // Has C++ members, so it is made with new and deleted in palettepopup_free, apart from the
    // memory of the object itself.
    x->state = new palettestate;
    x->state->close = qelem_new(x, (method)close_patcher);
    return x;
}

void palettepopup_free(palettepopup* x) {
    // The qelem goes first, so that close_patcher cannot run on a palette that is half gone. View
    // and owner view are let go before the patcher is freed, and the state is deleted last, since
    // palettepopup_notify works with it.
    qelem_free(x->state->close);
    for (object** const place : {&x->view, &x->ownerview})
        object_follow(x, *place, nullptr);
    object_freefollowed(x, x->patcher);
    if (x->palette)
        object_free(x->palette);
    delete x->state;
}

// --- "webtest", a box without a face or an effect: patchers may hold one

void webtest_nothing(void*) {
}

struct webtest {
    object header;
    void* parts[5];
};

zubclass* s_webtest;

void* webtest_new() {
    return object_alloc(s_webtest);
}

} // namespace

// Reckons rows, columns and window size from counts alone, without touching boxes. With tabs there
// is one row, as wide as the largest category needs, so that changing tabs does not resize the
// window. Without tabs the icons wrap.
palettelayout palette_layout(int categories, int icons, int most) {
    palettelayout made{};
    int area;
    if (categories > 1) {
        made.rows = 1;
        made.columns = std::max(most, 1);
        area = (int)cell;
    } else {
        int length = most_in_a_row, full = icons / length, rest = icons % length;
        // A nearly full last row is evened out by shortening all rows. 30 icons would give 17 and
        // 13; the length drops by 4 / 2 to 15, which makes two full rows. 20 icons stay at 17 and
        // 3, and up to 16 stay in one row.
        if (rest >= 12 && icons > most_in_a_row - 1) {
            length -= (length - rest) / (full + 1);
            full = icons / length;
            rest = icons % length;
        }
        made.rows = full + (rest > 0);
        const bool single = (full == 1 && !rest) || (!full && rest);
        // A single row is as wide as its icons. No icons at all give no rows but 17 columns, so
        // that lay_out has no zero to divide by.
        made.columns = single ? icons : length;
        area = made.rows * (int)cell;
    }
    // 240 is what 7 columns need, 7 * 32 + 16, so fewer icons do not make the window too narrow
    // for the texts.
    made.width = made.columns < 8 ? 240 : made.columns * cell + 16;
    made.height = area + (categories > 1 ? 82 : 49);
    return made;
}

void palettepopup_initclass() {
    // A second call does nothing, for both classes, as s_class is set below. palettepopup_new
    // allocates from s_class, so this has to run before a palette can be made.
    if (s_class)
        return;
    zubclass* const c =
        class_new("palettepopup", (method)palettepopup_new, (method)palettepopup_free,
                  sizeof(palettepopup), nullptr, ATYPE_NOTHING);
    const messagerow messages[] = {
        {"notify", (method)palettepopup_notify},
        {"dblclick", (method)palettepopup_dblclick},
        {"open", (method)palettepopup_open},
        {"clickscreen_mousedown", (method)clickscreen_mousedown},
    };
    // The names are the interface: "clickscreen_mousedown" is what the listener set in
    // make_clickscreen gets, and "notify" receives the messages of all that is followed or
    // attached.
    class_addmessages(c, messages);
    class_register("box"_sym, c);
    s_class = c;

    zubclass* const test =
        class_new("webtest", (method)webtest_new, nullptr, sizeof(webtest), nullptr, ATYPE_NOTHING);
    class_addmethod(test, (method)webtest_nothing, "notify", ATYPE_CANT, 0);
    class_register("box"_sym, test);
    s_webtest = test;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

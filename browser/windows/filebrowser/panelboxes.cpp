// The boxes of a panel, and where they stand.
#include "browser/windows/filebrowser/optionbox.h"
#include "browser/windows/filebrowser/owner.h"
#include "browser/windows/filebrowser/panelparts.h"
#include "browser/windows/filebrowser/patcherbrowser.h"
#include "graphics/themecolor.h"
#include "graphics/windowrect.h"
#include "kernel/object/watch.h"
#include "patcher/dragging/jdrag.h"
#include "ui/buttons/svgcolor.h"
#include "ui/windows/toolwindow.h"
#include "view/canvas/PatcherComponent.h"
#include "view/patcherview.h"
#include "zub/dictionary.h"
#include "zub/jcolor.h"
#include "zub/jpatcher.h"
#include "zub/object_attr.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/translation.h"

#include <algorithm>
#include <cstring>
#include <utility>

// Where boxes wait, outside the visible part, until panel_layout gives them a place.
static constexpr _rect unseen{-100, -100, 10, 10};

static void place(_jbox* box, const _rect& rect) {
    if (box)
        object_attr_set_rect(box, "patching_rect"_sym, &rect);
}

// Gives the box the colour that the theme has at this moment.
static void set_colour(_jbox* box, symbol* attribute, symbol* color) {
    const _jrgba value = theme_color(color);
    if (box)
        object_attr_setjrgba(box, attribute, &value);
}

// Of the results: a list, unless the owner wants another.
static const char* owner_classname(const _patcherbrowser* x) {
    // Only classes with a viewpreference have this attribute, so its presence is tested before it
    // is read.
    const symbol* const name = x->owner && object_attr_get(x->owner, "results_classname"_sym)
                                   ? object_attr_getsym(x->owner, "results_classname"_sym)
                                   : nullptr;
    return name && name != ps_ ? name->name : "results";
}

static panelview chosen_view(const _patcherbrowser* x) {
    // strcmp is not 0 for any name but "results", so "photogrid" and other classes all count as
    // the grid.
    return strcmp(owner_classname(x), "results") ? VIEW_GRID : VIEW_LIST;
}

static void show_choice(_patcherbrowser* x) {
    const panelview chosen = chosen_view(x);
    // The index is the panelview itself, so at most one of the choices is lit. Boxes that could
    // not be made are skipped.
    for (int i = 0; i < VIEW_COUNT; ++i) {
        if (x->choices[i].icon)
            object_method(x->choices[i].icon, "int"_sym, (long)(i == chosen));
        if (x->choices[i].label)
            jcolor_linkcolor(x->choices[i].label,
                             i == chosen ? "toolbar_active_unique"_sym : "zubwindow_posttext"_sym,
                             "textcolor"_sym);
    }
}

// --- Made once

static viewchoice make_choice(_patcherbrowser* x, const char* text, const char* icon) {
    viewchoice made{};
    made.label = make_panellabel(x->patcher, unseen, text, "zubwindow_posttext"_sym);
    // The icon ignores clicks, since it only shows the state. The clickscreen made below is the
    // part that reports to the panel, as its listener.
    _dictionary* const d = dictionary_sprintf("@draggable 0 @togglemode 1 @ignoreclick 1");
    dictionary_appendsym(d, "filename"_sym, gensym(icon));
    made.icon = toolwindow_newbox(x->patcher, "svgcolor", unseen, d);
    svgcolor_recolor(made.icon, "remap_on"_sym, 0, "toolbar_active_unique"_sym);
    svgcolor_recolor(made.icon, "remap_off"_sym, 0, "zubwindow_posttext"_sym);
    made.area = toolwindow_newbox(x->patcher, "clickscreen", unseen, dictionary_new());
    if (made.area)
        object_attr_setobj(made.area, "listener"_sym, x);
    return made;
}

static _jbox* make_details(_patcherbrowser* x) {
    _dictionary* const d = dictionary_sprintf("@fontsize 12 @border 0 @bgcolor 0 0 0 0");
    dictionary_appendsym(d, "fontname"_sym, systemfontsym());
    // The message that the listener, which is this panel, gets from the box.
    dictionary_appendsym(d, "listenermessage"_sym, "detailsaction"_sym);
    _jbox* const box = toolwindow_newbox(x->patcher, "markup", unseen, d);
    if (!box)
        return nullptr;
    object_attr_setobj(box, "listener"_sym, x);
    set_colour(box, "textcolor"_sym, "patcherbrowser_results_textcolor"_sym);
    set_colour(box, "linkcolor"_sym, "refbar_details_linkcolor"_sym);
    return box;
}

void panel_makeboxes(_patcherbrowser* x) {
    // A panel without an owner still gets its title box, with an empty text.
    symbol* const label = x->owner ? object_attr_getsym(x->owner, "label"_sym) : nullptr;
    x->title =
        make_panellabel(x->patcher, unseen, label ? label->name : "", "zubwindow_posttext"_sym);
    if (x->title) {
        object_attr_setfloat(x->title, "fontsize"_sym, 12);
        object_attr_setlong(x->title, "fontface"_sym, 1);
    }
    x->search = toolwindow_newbox(x->patcher, "searchfield", unseen, dictionary_new());
    x->details = make_details(x);
    x->divider = toolwindow_newbox(x->patcher, "rondo.line", unseen, dictionary_new());
    set_colour(x->divider, "linecolor"_sym, "toolbar_disabled_active"_sym);
    const char *grid = "", *list = "";
    // The owner fills in the two labels. If it does not answer, `choosesview` is false, no choices
    // are made, and panel_layout leaves out their row.
    x->choosesview = ask_owner(x, "viewcontrol"_sym, &grid, &list);
    if (x->choosesview) {
        x->choices[VIEW_GRID] = make_choice(x, grid, "viewbygrid.svg");
        x->choices[VIEW_LIST] = make_choice(x, list, "viewbylist.svg");
        show_choice(x);
    }
    if (x->search)
        object_attach_byptr_register(x, x->search, "nobox"_sym);
}

// --- The results, and the tabs beside them

void panel_makeresults(_patcherbrowser* x) {
    // The class decides below whether tabs are made as well. panel_chooseview calls this again
    // after a change of view, so everything is read from the owner anew.
    const std::string classname = owner_classname(x);
    "__patcherbrowser__"_sym->thing = &x->header;
    // Both boxes name their controller by the symbol bound just above, so it points to this panel
    // before either of them is made. Each box gets a dictionary of its own.
    const auto list_settings = [] {
        _dictionary* const d = dictionary_sprintf("@fontsize 11");
        dictionary_appendsym(d, "controllername"_sym, "__patcherbrowser__"_sym);
        dictionary_appendsym(d, "fontname"_sym, systemfontsym());
        return d;
    };
    const _rect first{10, 10, 10, 10};
    const _jrgba background = theme_color("browser_background"_sym);
    _dictionary* const d = list_settings();
    dictionary_appendsym(d, "kind"_sym, x->owner ? object_attr_getsym(x->owner, "kind"_sym) : ps_);
    dictionary_appendlong(d, "multiselect"_sym,
                          x->owner ? object_attr_getchar(x->owner, "multiselect"_sym) : 0);
    dictionary_appendjrgba(d, "bgcolor"_sym, &background);
    x->results = toolwindow_newbox(x->patcher, classname.c_str(), first, d);
    if (x->results) {
        // The owner adapts the box before the panel attaches to it, so these changes are not
        // reported to the panel.
        ask_owner(x, "results_customize"_sym, x->results);
        object_attach_byptr_register(x, x->results, "nobox"_sym);
    }
    // The list of tabs goes with the list view, and only if the owner does not lay out tabs
    // itself. `filtertabs` therefore stays null in the grid, which panel_layout and
    // panel_chooseview rely on.
    if (classname != "results" || (x->owner && zgetfn(x->owner, "filtertab_layout"_sym)))
        return;
    _dictionary* const tabs = list_settings();
    dictionary_appendsym(tabs, "prefix"_sym, "filtertab"_sym);
    x->filtertabs = toolwindow_newbox(x->patcher, "results", first, tabs);
}

static void delete_results(_patcherbrowser* x) {
    // Detached first, or the panel would be told of the end of a box that it deletes itself. The
    // tabs were never attached.
    if (x->results)
        object_detach_byptr(x, x->results);
    // The fields are null before the boxes go, so nothing that runs during the deletion finds an
    // old pointer.
    remove_panelbox(std::exchange(x->results, nullptr));
    remove_panelbox(std::exchange(x->filtertabs, nullptr));
}

// --- Places

void panel_layout(_patcherbrowser* x) {
    _rect r{};
    patcherview_get_rect(x->view, &r);
    const double width = r.width, height = r.height;
    const auto details = x->owner && object_attr_get(x->owner, "detailsheight"_sym)
                             ? (double)object_attr_getlong(x->owner, "detailsheight"_sym)
                             : 0;
    // The row of choices starts at 31 and is 24 high, which makes 55; without it the results begin
    // at 31.
    double top = x->choosesview ? 55 : 31;
    const _rect options{0, top - 1, 240, 28};
    // Only an owner that answers takes up room for options. With top 31 the row lies at y 30, and
    // the results then begin at 59.
    if (ask_owner(x, "option_layout"_sym, x, x->patcher, x->view, &options))
        top = options.y + 29;
    // For a height of 400, details of 40 and top 31 this is 319: the results end at 350, the
    // divider is at 359 and the details begin at 360. In a very low window it stays at 0 instead
    // of turning negative.
    const double length = std::max(0., height - (details ? 10 : 0) - details - top);
    place(x->title, {5, 3, 70, 20});
    place(x->search, {94, 3, width - 97, 22});
    const _rect tabs{5, top, 115, length};
    if (x->filtertabs)
        place(x->filtertabs, tabs);
    else
        ask_owner(x, "filtertab_layout"_sym, x, x->patcher, x->view, &tabs);
    // The tabs reach from 5 to 120, where a list begins. A grid takes the whole width.
    const bool isList = !strcmp(owner_classname(x), "results");
    const _rect results{isList ? 120. : 0, top, isList ? width - 120 : width, length};
    place(x->results, results);
    // The message about an empty panel covers the same area as the results, so it has to follow
    // them.
    if (x->parts->empty)
        x->parts->empty->setBounds(bounds_of(results));
    place(x->details, details ? _rect{5, height - details, width - 10, details} : unseen);
    place(x->divider,
          details ? _rect{5, height - details - 1, width - 10, 1} : _rect{-100, -100, 1, 1});
    for (_jbox* const box : {x->details, x->divider}) // or one could scroll there
        if (box)
            jbox_set_hidden(box, details == 0);
    for (int i = 0; x->choosesview && i < VIEW_COUNT; ++i) {
        // Two columns of 120, as wide together as the row of options. The clickable area spans its
        // column, with the icon 7 and the label 22 from its left edge; the label's 98 fill up the
        // rest.
        const double left = i * 120;
        place(x->choices[i].area, {left, 31, 120, 24});
        place(x->choices[i].icon, {left + 7, 36, 12, 12});
        place(x->choices[i].label, {left + 22, 31, 98, 24});
    }
}

// --- The grid or the list

void panel_chooseview(_patcherbrowser* x, panelview which) {
    if (!x->owner || !x->choosesview || which == chosen_view(x)) // a film may play in the grid
        return;
    // Set before the rest, because show_choice, panel_makeresults and panel_layout all ask the
    // owner for its present class.
    object_attr_setsym(x->owner, "results_classname"_sym,
                       which == VIEW_LIST ? "results"_sym : "photogrid"_sym);
    if (which == VIEW_LIST)
        ask_owner(x, "close"_sym); // it may be playing
    show_choice(x);
    // The selection is copied out while the old box still exists. The new box has no results yet,
    // so it waits in parts until restoreSelection.
    long count = 0;
    atom* selected = nullptr;
    if (x->results)
        object_attr_getvalueof(x->results, "selected"_sym, &count, &selected);
    x->parts->selection.assign(selected, selected + count);
    sysmem_freeptr(selected);
    delete_results(x);
    panel_makeresults(x);
    panel_layout(x);
    // With tabs, these have to be built before the query starts from them. Without tabs, the
    // present query is sent again to fill the new box.
    if (!x->filtertabs)
        return patcherbrowser_sendquery(x);
    panel_buildtabs(x);
    patcherbrowser_initquery(x);
}

void panel_parts::restoreSelection(_jbox* results) {
    // Taken out of the member, so that a selection is restored once and a later call does nothing.
    std::vector<atom> atoms = std::exchange(selection, {});
    if (results && !atoms.empty())
        object_attr_setvalueof(results, "selected"_sym, (long)atoms.size(), atoms.data());
}

// --- Nothing found

static std::string why_empty(const _patcherbrowser* x) {
    // From the narrowest reason to the widest: a search text wins over a length, a length over a
    // tab, and the owner's description is left for last.
    if (x->text != ps_)
        return with_names(str_tr("Nothing is called \u201c%s\u201d."), {x->text->name});
    if (x->extra && dictionary_hasentry(x->extra, "minduration"_sym))
        return str_tr("No sound of this length is known.");
    const char* const tab = get_text(x->extra, "category"_sym);
    // The tab for everything is compared in its translated form, as new_filtertabs is given it;
    // naming it would say nothing about why the panel is empty.
    if (*tab && gensym(tab) != gensym_tr("All"))
        return with_names(str_tr("Nothing is in \u201c%s\u201d."), {tab});
    // The description is a plural and fits the sentence: "No Fexo DSP Operators are known yet."
    const symbol* const things = x->owner ? object_attr_getsym(x->owner, "description"_sym) : ps_;
    return with_names(str_tr("No %s are known yet."), {things->name});
}

// Files can also be dragged in from the folder of the patcher, which an empty panel offers to show.
static bool is_of_files(const _patcherbrowser* x) {
    // Any kind with "file" somewhere in it counts.
    return x->owner && strstr(object_attr_getsym(x->owner, "kind"_sym)->name, "file");
}

void panel_showempty(_patcherbrowser* x) {
    long count = 0;
    object_method(x, "results_count"_sym, &count);
    // Dropped before the count is judged, so an old message also goes when there are results now.
    // Destroying the component takes it off the canvas.
    x->parts->empty = nullptr;
    if (count > 0 || !x->view || !x->view->canvas)
        return;
    x->parts->empty = std::make_unique<EmptyResults>();
    EmptyMessage& message = x->parts->empty->message;
    const juce::String sentence = juce::String::fromUTF8(why_empty(x).c_str());
    if (x->text != ps_)
        message.setText(sentence, juce::String::fromUTF8(str_tr("Clear Search")), [x] {
            // Tested at the click and not when the message is made, as the box may have gone in
            // between. The same bare pointer to the panel is used by the other button, so the
            // message must not outlive the panel.
            if (x->search)
                object_method(x->search, "set"_sym, ps_);
        });
    else if (x->target && is_of_files(x) && object_commandenabled(x->target, "showinfinder"_sym))
        message.setText(sentence, juce::String::fromUTF8(str_tr("Show in File Manager")), [x] {
            // Offered only when no search text is set, the results are files and the target has
            // the command enabled at this moment.
            object_handlecommand(x->target, "showinfinder"_sym, 0, nullptr, nullptr);
        });
    else
        message.setText(sentence);
    // The canvas does not own a child that is added by reference; parts keeps it alive.
    x->view->canvas->addAndMakeVisible(*x->parts->empty);
    // Takes the place that the results have now. Without a results box the area is empty until
    // panel_layout sets the bounds.
    _rect results{};
    if (x->results)
        object_attr_get_rect(x->results, "patching_rect"_sym, &results);
    x->parts->empty->setBounds(bounds_of(results));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

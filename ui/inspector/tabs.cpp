// The tabs of an inspector: the sections of its rows, and how a view was left. Which rows a tab has
// is decided in shownattributes.cpp.
#include "graphics/context.h"
#include "kernel/checks.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/dragging/jdrag.h"
#include "ui/inspector/inspectorqueries.h"
#include "ui/inspector/jinspector.h"
#include "ui/inspector/recentattributes.h"
#include "ui/tables/jdataview.h"
#include "ui/tables/tabletexts.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/jsvg.h"
#include "zub/object.h"
#include "zub/patcherview.h"
#include "zub/popupmenu.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <string_view>

// --- Sections. Those whose name is that of a drawing show it.

constexpr std::string_view svg_suffix = ".svg";

// "Color.svg" has 9 characters and loses the last 4, which leaves "Color". A name without the
// suffix stays as it is.
static std::string section_name(const std::string& category) {
    return category.ends_with(svg_suffix) ? category.substr(0, category.size() - svg_suffix.size())
                                          : category;
}

// The caller owns the surface. icon_of is the one that keeps it.
static t_jsurface* draw_icon(const char* filename) {
    t_jsvg* const svg = jsvg_load_cached(filename);
    double width = 0, height = 0;
    if (svg)
        jsvg_get_size(svg, &width, &height);
    // A drawing that didn't load leaves both at 0. A size such as 0.5 is refused too, because the
    // cast below would cut it to 0.
    if (width < 1 || height < 1)
        return nullptr;
    t_jsurface* const icon = jgraphics_image_surface_create(0, (long)width, (long)height);
    t_jgraphics* const g = jgraphics_create(icon);
    jsvg_render(svg, g);
    jgraphics_destroy(g);
    return icon;
}

// Null where there is no such file, which may still come.
static t_jsurface* icon_of(const std::string& category) {
    // Shared by all inspectors and not emptied here, so a drawing is rendered once and its surface
    // stays valid for the sections and menus that show it.
    static std::map<std::string, t_jsurface*> icons;
    if (!category.ends_with(svg_suffix))
        return nullptr;
    // A reference into the map: a new category gets a null entry, and the assignment below fills
    // that same entry.
    t_jsurface*& icon = icons[category];
    if (!icon)
        icon = draw_icon(category.c_str());
    return icon;
}

static _jdvsection* find_section(jinspector* x, const std::string& category) {
    // Equal names are one and the same symbol, so comparing pointers is enough. The suffix is
    // dropped first, as new_section does, or the section of a drawing would not be found.
    symbol* const name = gensym(section_name(category).c_str());
    for (long i = 1; i < jdataview_numsections(x->table); ++i) // the first one stays empty
        if (_jdvsection* const section = jdataview_getnthsection(x->table, i);
            jdataview_section_getname(x->table, section) == name)
            return section;
    return nullptr;
}

static _jdvsection* new_section(jinspector* x, const std::string& category) {
    return jdataview_newsection(x->table, section_name(category).c_str(), nullptr,
                                icon_of(category), 1, 1);
}

// For a single row that comes later. jinspector_showrows builds the whole table. Before a view is
// selected nothing is added, since selecting one goes through the rows anyway.
void jinspector_addrow(jinspector* x, attreditor* row) {
    main_thread_only();
    if (!x->parts->view || !jinspector_wants(x, row))
        return;
    row->shown = 1;
    const std::string category = attreditor_category(row)->name;
    _jdvsection* section = find_section(x, category);
    if (!section)
        section = new_section(x, category);
    // Adding a row may notify others who free the inspector, so the table is not touched again
    // without asking.
    const ObjectWatch there(x);
    jdataview_addrowtosection(x->table, section, row);
    if (there)
        jdataview_resort(x->table);
}

// Rows are added in this order: the table only has to sort them for another one.
static bool is_sortedbyname(jinspector* x) {
    _jcolumn* const column = jdataview_id2column(x->table, jdataview_getsortcolumn(x->table));
    // Without a view the table counts as sorted, and jinspector_showrows then just notifies
    // instead of sorting.
    return !jdataview_firstview(x->table) || (column && jcolumn_getsortdirection(column) == 1);
}

// A search is the nearer reason and wins over the hint for recent settings. In other cases the
// text becomes empty, which also clears an earlier one.
static void explain_emptiness(const jinspector* x) {
    std::string why;
    if (const std::string& search = x->parts->search; !search.empty())
        why = with_names(str_tr("No setting is called \u201c%s\u201d."), {search});
    else if (x->parts->filter == jinspector_recent_filter)
        why = str_tr("Settings that you change show up here.");
    jdataview_setemptytext(x->table, why.c_str());
}

// The views hear of all rows at once.
void jinspector_showrows(jinspector* x) {
    const ObjectWatch there(x);
    explain_emptiness(x);
    // The map keeps its keys in order, so the sections come out sorted by category without a
    // further step.
    std::map<std::string, std::vector<attreditor*>> categories;
    for (const auto& [name, row] : x->parts->rows) {
        // Written for hidden rows as well, so that no mark is left over from the view before.
        row->shown = jinspector_wants(x, row);
        if (row->shown)
            categories[attreditor_category(row)->name].push_back(row);
    }
    // The first section stays empty and remains, so a count of 1 means there is nothing to clear.
    if (jdataview_numsections(x->table) > 1)
        jdataview_clear(x->table);
    for (auto& [category, rows] : categories) {
        // Clearing the table may have freed x. A null section then leads to the same way out as
        // one that couldn't be made.
        _jdvsection* const section = there ? new_section(x, category) : nullptr;
        if (!section)
            return;
        std::sort(rows.begin(), rows.end(), attreditor_sort);
        for (attreditor* const row : rows)
            indexmap_append(section->rows, row);
    }
    if (there && is_sortedbyname(x))
        jdataview_notifycomponents(x->table, "numrowschanged"_sym, nullptr);
    else if (there)
        jdataview_resort(x->table);
    if (there)
        jdataview_scrolltotop(x->table);
}

// --- Views

symbol* jinspector_allname() {
    // The text is put together each time but yields the same symbol while the translation is the
    // same, so callers can compare the result by pointer.
    main_thread_only();
    return gensym((std::string(str_tr("All")) + " \u25be").c_str());
}

// Null when there is no controller or it has no such method. The index is passed along even with
// messages that take none, where it is 0.
static void* ask_controller(const jinspector* x, symbol* message, long index = 0) {
    const method ask = x->controller ? zgetfn(x->controller, message) : nullptr;
    return ask ? ask(x->controller, index) : nullptr;
}

static void show_view(jinspector* x, symbol* name, inspectorfilter filter) {
    // Both are set before the rows are shown, because choosing the rows and explaining an empty
    // table depend on them. A null name becomes ps_, so the view is no longer null once something
    // was selected.
    x->parts->view = name ? name : ps_;
    x->parts->filter = filter;
    jinspector_showrows(x);
}

// The objects' own wins over that of their class.
void jinspector_remembertab(jinspector* x) {
    main_thread_only();
    objectlist* const list = x->parts->inspectees;
    void* const first = objectlist_getfirst(list);
    // Objects of different classes share no tab worth remembering. Three of the same class store
    // it for the class alone, a single object stores it for its class and for itself.
    if (first && objectlist_sameclass(list))
        recentattributes_settab(object_classname(first), x->parts->view);
    if (objectlist_count(list) == 1)
        object_obex_store_symbol(first, "inspector_tab"_sym, x->parts->view);
}

// The fixed views have their own filters. The common one takes name and filter from the
// controller, and an index beyond them stands for a category that the controller names.
void jinspector_selectview(jinspector* x, long index) {
    main_thread_only();
    switch (index) {
    case VIEW_BASIC:
        show_view(x, gensym_tr("Basic"), jinspector_basic_filter);
        break;
    case VIEW_COMMON: {
        auto* const name = (symbol*)ask_controller(x, "getcommontabname"_sym);
        show_view(x, name, (inspectorfilter)ask_controller(x, "getcommontabfiltermethod"_sym));
        break;
    }
    case VIEW_RECENT:
        show_view(x, gensym_tr("Recent"), jinspector_recent_filter);
        break;
    case VIEW_ALL:
        show_view(x, jinspector_allname(), jinspector_all_filter);
        break;
    default:
        show_view(x, (symbol*)ask_controller(x, "viewnameforindex"_sym, index),
                  jinspector_category_filter);
    }
}

void jinspector_selectcategory(jinspector* x, symbol* name) {
    main_thread_only();
    // The order has to follow the VIEW_ constants, since the position found here is passed on as
    // the index: the first entry gives 0, the last 3.
    symbol* const views[] = {gensym_tr("Basic"), gensym_tr("Common"), gensym_tr("Recent"),
                             jinspector_allname()};
    const auto found = std::find(std::begin(views), std::end(views), name);
    const ObjectWatch there(x);
    if (found != std::end(views))
        jinspector_selectview(x, found - views);
    else
        show_view(x, name, jinspector_category_filter);
    // Remembered after the selection, which is what sets the view to store.
    if (there)
        jinspector_remembertab(x);
}

// --- The menu of categories

static void open_category(jinspector* x, symbol* category, long, const atom*) {
    const ObjectWatch there(x);
    // Looked for in the table as it is now. Without such a section the sections are left as they
    // are, and nothing scrolls.
    _jdvsection* const wanted = find_section(x, category->name);
    // Opening and closing may call others, so both the watch and the number of sections are
    // consulted on each turn.
    for (long i = 1; wanted && there && i < jdataview_numsections(x->table); ++i) {
        _jdvsection* const section = jdataview_getnthsection(x->table, i);
        // Touches just the sections that are in the wrong state: the wanted one if closed, others
        // if open. One that is closed and not wanted gives false on both sides and is skipped.
        if ((section == wanted) != (jdataview_section_isopen(x->table, section) != 0))
            jdataview_section_setopen(x->table, section, section == wanted);
    }
    // The calls above may have rebuilt the sections. Looking again and comparing pointers finds
    // out whether the old one still stands, without reading from it.
    if (there && wanted && find_section(x, category->name) == wanted)
        jdataview_scrolltosection(x->table, wanted);
}

void jinspector_opencategory(jinspector* x, symbol* category) {
    open_category(x, category, 0, nullptr);
}

// What "All" has.
static std::vector<std::string> categories_of(jinspector* x) {
    std::vector<std::string> names;
    for (const auto& [name, row] : x->parts->rows)
        if (attreditor_first(row) && jinspector_all_filter(row))
            names.emplace_back(attreditor_category(row)->name);
    // Sorted first, since std::unique drops equal names only where they are neighbours. This is
    // also the order of the sections in jinspector_showrows.
    std::sort(names.begin(), names.end());
    names.erase(std::unique(names.begin(), names.end()), names.end());
    return names;
}

static int popup_categories(const std::vector<std::string>& names, _rect screen) {
    t_jpopupmenu* const menu = jpopupmenu_create();
    jpopupmenu_setstandardstyle(menu, 1, 0, 0);
    int id = 0;
    // Ids start at 1, which leaves 0 to mean that nothing was chosen.
    for (const std::string& name : names)
        jpopupmenu_additem(menu, ++id, section_name(name).c_str(), nullptr, 0, 0, icon_of(name));
    const int chosen = jpopupmenu_popup_belowrect(menu, screen, 0);
    jpopupmenu_destroy(menu);
    return chosen;
}

// Pressing the "All" tab opens a menu of categories below it. The choice opens that section later,
// once the press itself has been dealt with.
void jinspector_tabdrag(jinspector* x, void* view, symbol* name, _rect* rect, double offset) {
    main_thread_only();
    static juce::uint32 closed; // the same press closes a menu and arrives here
    // A call without a name forgets the last menu, so the next press can open one at once.
    if (!name)
        closed = 0;
    const juce::uint32 now = juce::Time::getMillisecondCounter();
    // For a second after a menu closed, a press doesn't open another. The subtraction is unsigned
    // and survives the counter's wrap: closed at 0xFFFFFF00 and now at 0x100 gives 0x200, or 512
    // ms.
    if (name != jinspector_allname() || (closed && now - closed <= 1000))
        return;
    long left = 0, top = 0, right = 0, bottom = 0;
    // The offset moves the left edge alone. A tab at 200, 60 wide, with an offset of 10 gives a
    // menu area from 210 to 260, so 50 wide.
    patcherview_canvas_to_screen(view, rect->x + offset, rect->y, &left, &top);
    patcherview_canvas_to_screen(view, rect->x + rect->width, rect->y + rect->height, &right,
                                 &bottom);
    const std::vector<std::string> names = categories_of(x);
    const ObjectWatch there(x);
    const int chosen = popup_categories(
        names, {(double)left, (double)top, (double)(right - left), (double)(bottom - top)});
    // Taken after the menu has closed, not from the press that opened it, however long the menu
    // was up.
    closed = juce::Time::getMillisecondCounter();
    // The ids count from 1 and the vector from 0. The name travels as a symbol, which outlives the
    // local vector until the deferred call runs.
    if (there && chosen > 0) // the press chooses the tab first
        defer_low(x, (method)open_category, gensym(names[(size_t)chosen - 1].c_str()), 0, nullptr);
}

// --- Which sections are open, for each view

static _dictionary* states_of(jinspector* x, bool make) {
    symbol* const view = x->parts->view;
    _dictionary* const states = dictionary_in(x->parts->disclosure, view);
    // Null without a view, and also when nothing is stored yet and the caller only wants to read.
    if (!view || states || !make)
        return states;
    _dictionary* const made = dictionary_new();
    // The new dictionary now belongs to the disclosure states and goes with them, so callers don't
    // free what they get.
    dictionary_appenddictionary(x->parts->disclosure, view, made);
    return made;
}

void jinspector_updatedisclosurestates(jinspector* x) {
    main_thread_only();
    // A search shows its sections open, whatever the user had set. Saving that would overwrite the
    // real state.
    if (x->parts->showsfound)
        return;
    _dictionary* const states = states_of(x, true);
    for (long i = 1; states && i < jdataview_numsections(x->table); ++i) {
        _jdvsection* const section = jdataview_getnthsection(x->table, i);
        // Sections that aren't in the table now keep what was stored for them earlier.
        dictionary_appendlong(states, jdataview_section_getname(x->table, section),
                              jdataview_section_isopen(x->table, section));
    }
}

void jinspector_restoredisclosurestates(jinspector* x) {
    main_thread_only();
    const ObjectWatch there(x);
    // Assigned here for the rows now shown, so the next update knows whether the open sections
    // come from a search or from the user.
    const bool all = x->parts->showsfound = !x->parts->search.empty();
    _dictionary* const states = states_of(x, false);
    for (long i = 1; (states || all) && there && i < jdataview_numsections(x->table); ++i) {
        _jdvsection* const section = jdataview_getnthsection(x->table, i);
        // A section without an entry counts as open, so one seen for the first time shows its
        // rows.
        long open = 1;
        if (!all)
            dictionary_getdeflong(states, jdataview_section_getname(x->table, section), &open, 1);
        if ((open != 0) != (jdataview_section_isopen(x->table, section) != 0))
            jdataview_section_setopen(x->table, section, open);
    }
}

// --- How the view was left

long jinspector_getscrollposition(jinspector* x) {
    main_thread_only();
    double start = 0, end = 0, position = 0, size = 0;
    // The getter returns nonzero on failure, and the position is then reported as 0, the top.
    return jdataview_getvertscrollvalues(x->table, &start, &end, &position, &size) ? 0
                                                                                   : (long)position;
}

void jinspector_setscrollposition(jinspector* x, long position) {
    main_thread_only();
    double start = 0, end = 0, before = 0, size = 0;
    // Read first to get the size, which is handed back unchanged together with the new position.
    if (!jdataview_getvertscrollvalues(x->table, &start, &end, &before, &size))
        jdataview_setvertscrollvalues(x->table, (double)position, size);
}

static _dictionary* describe_columns(jinspector* x) {
    _dictionary* const all = dictionary_new();
    for (symbol* const name : {"attrname"_sym, "name"_sym, "value"_sym}) {
        _jcolumn* const column = jdataview_getnamedcolumn(x->table, name);
        _dictionary* const one = dictionary_new();
        dictionary_appendlong(one, "visible"_sym, jcolumn_getvisible(column));
        dictionary_appendlong(one, "width"_sym, jcolumn_getwidth(column));
        // The outer dictionary takes over the inner one, so freeing the outer is enough.
        dictionary_appenddictionary(all, name, one);
    }
    return all;
}

_dictionary* jinspector_getcachestate(jinspector* x) {
    main_thread_only();
    // The state is kept for one object, so a selection of several gives null and callers have to
    // expect it.
    if (objectlist_count(x->parts->inspectees) != 1)
        return nullptr;
    _dictionary* const d = dictionary_new();
    // Brings the stored states up to date with the table before they are copied below.
    jinspector_updatedisclosurestates(x);
    dictionary_appendsym(d, "filtertext"_sym, gensym(x->parts->search.c_str()));
    // A clone, because the new dictionary frees what it contains while the inspector goes on using
    // its own.
    dictionary_appenddictionary(d, "disclosurestate"_sym, dictionary_clone(x->parts->disclosure));
    dictionary_appendlong(d, "scrollposition"_sym, jinspector_getscrollposition(x));
    dictionary_appendlong(d, "headervisible"_sym, jdataview_getcolumnheaderheight(x->table) != 0);
    dictionary_appenddictionary(d, "columnwidths"_sym, describe_columns(x));
    // Without a sorted column both entries are left out, and restoring then leaves the sorting
    // alone.
    if (_jcolumn* const sorted = jdataview_id2column(x->table, jdataview_getsortcolumn(x->table))) {
        dictionary_appendsym(d, "sortcolumn"_sym, jcolumn_getname(sorted));
        dictionary_appendlong(d, "sortdirection"_sym, jcolumn_getsortdirection(sorted));
    }
    return d;
}

static void restore_columns(jinspector* x, _dictionary* all) {
    for (symbol* const name : {"value"_sym, "name"_sym, "attrname"_sym}) {
        long visible = 0, width = 0;
        _jcolumn* const column = jdataview_getnamedcolumn(x->table, name);
        _dictionary* const one = dictionary_in(all, name);
        // A column is restored when both values are there. With one missing it keeps its present
        // width and visibility.
        if (dictionary_getlong(one, "visible"_sym, &visible) ||
            dictionary_getlong(one, "width"_sym, &width))
            continue;
        jcolumn_setvisible(column, visible);
        // A stored width of 0 is ignored, so the column keeps the width it has.
        if (width > 0)
            jcolumn_setwidth(column, width);
    }
}

void jinspector_restorecachestate(jinspector* x, _dictionary* d) {
    main_thread_only();
    const ObjectWatch there(x);
    if (_dictionary* const columns = dictionary_in(d, "columnwidths"_sym))
        restore_columns(x, columns);
    symbol* sorted = nullptr;
    long direction = 1, header = 0, position = 0;
    // Column and direction go together: if one is missing, nothing is sorted.
    if (there && !dictionary_getsym(d, "sortcolumn"_sym, &sorted) &&
        !dictionary_getlong(d, "sortdirection"_sym, &direction))
        jdataview_sortcolumn(x->table, sorted, direction);
    if (there && !dictionary_getlong(d, "headervisible"_sym, &header)) {
        // The header is a setting shared by inspectors, so restoring one view changes the global
        // as well as this table.
        g_inspector_showcolumnheader = header != 0;
        jdataview_setcolumnheaderheight(x->table, header ? inspector_headerheight : 0);
    }
    if (_dictionary* const disclosure = there ? dictionary_in(d, "disclosurestate"_sym) : nullptr) {
        object_free(x->parts->disclosure);
        // Cloned since the caller keeps and frees the dictionary it passed. The old states are
        // freed first, as nothing else here holds them.
        x->parts->disclosure = dictionary_clone(disclosure);
        jinspector_restoredisclosurestates(x);
    }
    // Last, because sorting, the header and opening or closing sections change what lies at a
    // given position.
    if (there && !dictionary_getlong(d, "scrollposition"_sym, &position))
        jinspector_setscrollposition(x, position);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

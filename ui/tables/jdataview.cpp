// The table itself: its rows and sections, its views, and what it tells them.
#include "ui/tables/jdataview.h"

#include "graphics/themecolor.h"
#include "kernel/object/symbol_literal.h"
#include "ui/tables/DataViewComponent.h"
#include "ui/tables/tabletexts.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/object.h"
#include "zub/sysmem.h"
#include "zub/systhread.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <string>

using views = std::vector<juce::Component::SafePointer<DataViewComponent>>;

// The section owns its row map and the reference to its icon taken in add_section. The client's
// data pointer and the rows themselves are left alone.
_jdvsection::~_jdvsection() {
    object_free(rows);
    jgraphics_surface_destroy(icon);
}

// --- Views

DataViewComponent* jdataview_firstview(_jdataview* x) {
    // Even a list that isn't empty can give null here, as the pointer at its front turns null once
    // its component has been deleted.
    return x->parts->views.empty() ? nullptr : x->parts->views.front().getComponent();
}

// Without a patcherview this falls back to the first view. With one, a view that doesn't belong to
// it is no substitute, and the answer is null.
DataViewComponent* jdataview_getview(_jdataview* x, void* patcherview) {
    if (!patcherview)
        return jdataview_firstview(x);
    for (const auto& view : x->parts->views)
        if (view && view->getPatcherView() == patcherview)
            return view;
    return nullptr;
}

// Entries whose component is already deleted go too, so the list is tidied whenever a view leaves.
void jdataview_forgetview(_jdataview* x, DataViewComponent* view) {
    std::erase_if(x->parts->views, [=](const auto& v) { return !v || v == view; });
}

// A view may react by calling the client, which may free the table. The weak reference to the
// parts is how that is noticed, since x itself can't be asked any more.
void jdataview_notifycomponents(_jdataview* x, symbol* name, void* data) {
    const juce::WeakReference<dataview_parts> there(x->parts);
    // Walking the list itself would break as soon as a handler added or removed a view. The copied
    // pointers still turn null when their component is deleted.
    const views all = x->parts->views; // one may come or go meanwhile
    for (const auto& view : all) {
        if (!there)
            return;
        if (view)
            view->handleNotification(x, name, data);
    }
}

// Makes the view for one patcherview, puts it into the box and brings it up to date. It joins the
// table's list only near the end, so what is sent to all views meanwhile doesn't reach it.
void jdataview_patchervis(_jdataview* x, void* patcherview, void* box) {
    const juce::WeakReference<dataview_parts> there(x->parts);
    auto* const made = new DataViewComponent(x);
    const juce::Component::SafePointer<DataViewComponent> view(made);
    if (x->usecharheightfont)
        made->handleNotification(x, "usecharheight"_sym, nullptr);
    made->patchervis(patcherview);
    // The cast has to come before the call: the receiver gets an untyped pointer, and the address
    // of the base class need not be that of the derived one.
    object_method(patcherview, "setcontainedcomponent"_sym, box, (juce::Component*)made);
    // The new view reads the table's present settings as if each had just changed. Any of these
    // calls may end the table or the view, so both are tested before the next one.
    for (const char* name : {"rowheightchanged", "fontnamechanged", "fontsizechanged",
                             "canselectchanged", "update", "keyfocuschanged", "borderchanged"})
        if (there && view)
            view->handleNotification(x, gensym(name), nullptr);
    // Past this point x is used again, which is only possible while its parts still exist.
    if (!there || !view)
        return;
    x->parts->views.push_back(view);
    // Until jdataview_setscrollvisible has been called, the view keeps its own choice of scroll
    // bars.
    if (x->scrollvisibleset)
        view->setScrollBarsShown(x->vertscrollvisible, x->horizscrollvisible);
    // A sort asked for before there was a view is carried out by this one. It is taken out of the
    // record first, so that the next view doesn't sort again, and it stays there if the table or
    // the view has just gone.
    if (_jcolumn* const column = there && view ? std::exchange(x->pendingsort, nullptr) : nullptr)
        view->handleNotification(x, "sortcolumn"_sym, column);
}

void jdataview_patcherinvis(_jdataview* x, void* patcherview) {
    DataViewComponent* const view = jdataview_getview(x, patcherview);
    if (!view)
        return;
    // Off the list before it is told, so that nothing sent to the views from within patcherinvis
    // comes back to it.
    jdataview_forgetview(x, view);
    view->patcherinvis(patcherview);
    if (!view->getParentComponent() && !view->isOnDesktop())
        delete view; // nobody took charge of it
}

void jdataview_obscuring(_jdataview* x, void* patcherview) {
    if (DataViewComponent* const view = jdataview_getview(x, patcherview))
        view->obscuring(patcherview, false);
}

void jdataview_repaintforview(_jdataview* x, void* patcherview) {
    if (DataViewComponent* const view = jdataview_getview(x, patcherview))
        view->repaint();
}

// --- Sections

bool jdataview_hassection(_jdataview* x, const _jdvsection* section) {
    // Compares addresses only and never looks into the section, so it can be asked about a pointer
    // whose section has been deleted.
    return std::any_of(x->parts->sections.begin(), x->parts->sections.end(),
                       [=](const auto& s) { return s.get() == section; });
}

// Needs no test for an empty list: jdataview_new fails without a first section, and
// jdataview_clear leaves one.
static _jdvsection* first_section(_jdataview* x) {
    return x->parts->sections.front().get();
}

// Before rows come, go or move: afterwards the same ones are selected in each view.
static void keep_selections(_jdataview* x) {
    // The list is walked in place here, not copied, so keepSelection must neither add nor remove
    // views.
    for (const auto& view : x->parts->views)
        if (view)
            view->keepSelection();
}

// The counterpart of keep_selections, called once the rows or the openness have changed. Views may
// call back from here, so callers do nothing with x afterwards unless they watch its parts.
static void rows_changed(_jdataview* x) {
    jdataview_notifycomponents(x, "numrowschanged"_sym, nullptr);
}

static _jdvsection* add_section(_jdataview* x, const char* name, void* data, t_jsurface* icon,
                                bool open, bool headervisible) {
    // The values follow the order of the struct's fields. Held by a unique_ptr from the start, the
    // section gives back its icon reference if the row map couldn't be made.
    auto section = std::unique_ptr<_jdvsection>(
        new _jdvsection{gensym(name ? name : ""), data, jgraphics_surface_reference(icon),
                        indexmap_new(), open, headervisible});
    if (!section->rows)
        return nullptr;
    // The vector holds pointers, so the address returned stays valid when more sections are added.
    // It ends with jdataview_clear, except for the first section, or with the table.
    return x->parts->sections.emplace_back(std::move(section)).get();
}

_jdvsection* jdataview_newsection(_jdataview* x, const char* name, void* data, t_jsurface* icon,
                                  long open, long headervisible) {
    return add_section(x, name, data, icon, open != 0, headervisible != 0);
}

long jdataview_numsections(_jdataview* x) {
    return (long)x->parts->sections.size();
}

_jdvsection* jdataview_getnthsection(_jdataview* x, long index) {
    // With two sections, 0 and 1 are found, while -1 and 2 give null.
    return index >= 0 && index < jdataview_numsections(x) ? x->parts->sections[index].get()
                                                          : nullptr;
}

long jdataview_section_getnumrows(_jdataview*, _jdvsection* section) {
    return indexmap_getsize(section->rows);
}

long jdataview_section_isopen(_jdataview*, _jdvsection* section) {
    return section->open;
}

// What is selected stays selected, wherever it is now.
void jdataview_section_setopen(_jdataview* x, _jdvsection* section, long open) {
    // Anything but 0 counts as open, so 5 for an open section changes nothing and no view hears of
    // it.
    if (section->open == (open != 0))
        return;
    // Has to come before the flag changes, while the views still show the rows as they were
    // selected.
    keep_selections(x);
    section->open = open != 0;
    rows_changed(x);
}

long jdataview_section_headervisible(_jdataview*, _jdvsection* section) {
    return section->headervisible;
}

void jdataview_section_setheadervisible(_jdataview*, _jdvsection* section, long visible) {
    section->headervisible = visible != 0;
}

symbol* jdataview_section_getname(_jdataview*, _jdvsection* section) {
    return section->name;
}

t_jsurface* jdataview_section_geticon(_jdataview*, _jdvsection* section) {
    return section->icon;
}

// Gives one byte for each section, 1 for open and 0 for closed, and a zero byte after them: open,
// closed, open becomes 1, 0, 1, 0. These are numbers, not digits. The block belongs to the caller.
void jdataview_getsectionopenness(_jdataview* x, char** openness) {
    const long count = jdataview_numsections(x);
    *openness = (char*)sysmem_newptrclear(count + 1);
    // The loop's condition also covers a failed allocation, which leaves null for the caller.
    for (long i = 0; *openness && i < count; ++i)
        (*openness)[i] = x->parts->sections[i]->open;
}

// Takes the bytes in the form that jdataview_getsectionopenness gives, so there must be one for
// each section the table has now.
void jdataview_setsectionopenness(_jdataview* x, const char* openness) {
    const juce::WeakReference<dataview_parts> there(x->parts);
    // Each change notifies the views and may end the table, so the parts are tested before the
    // sections are counted again.
    for (long i = 0; there && i < jdataview_numsections(x); ++i)
        jdataview_section_setopen(x, jdataview_getnthsection(x, i), openness[i]);
}

// --- Rows

static bool holds(_jdvsection* section, void* row) {
    long index;
    // The lookup answers 0 when it finds the row. Only that matters here, and the index is
    // dropped.
    return !indexmap_indexfromdata(section->rows, row, &index);
}

// Null rows and those already in this section are skipped, including repeats within the array, as
// each one is looked up after the previous was appended. Adding a, a, b to a section that has b
// appends a once. The views are told once for the whole batch.
void jdataview_addrowstosection(_jdataview* x, _jdvsection* section, long count, void** rows) {
    keep_selections(x);
    for (long i = 0; i < count; ++i)
        if (rows[i] && !holds(section, rows[i]))
            indexmap_append(section->rows, rows[i]);
    rows_changed(x);
}

void jdataview_addrowtosection(_jdataview* x, _jdvsection* section, void* row) {
    jdataview_addrowstosection(x, section, 1, &row);
}

// A row that the section already has stays where it is, so this can't be used to move one.
void jdataview_insertrowinsection(_jdataview* x, _jdvsection* section, long index, void* row) {
    keep_selections(x);
    // Positions outside the section go to its nearer end: with three rows, -1 inserts at 0 and 9
    // inserts at 3, after the last.
    if (row && !holds(section, row))
        indexmap_insert(section->rows, std::clamp(index, 0L, indexmap_getsize(section->rows)), row);
    rows_changed(x);
}

// What was enabled is kept by the row's pointer. If it stayed, a later row with the same pointer
// would inherit it.
void jdataview_forgetenabled(_jdataview* x, long count, void** rows) {
    auto& known = x->parts->enabled;
    // The map is sorted by row and then by column, so all entries of a row are neighbours. The
    // range starts at -1, the entry for the other columns, and takes in every column number after
    // it. The row is only compared, never read.
    for (long i = 0; i < count && !known.empty(); ++i)
        known.erase(known.lower_bound({rows[i], -1}), known.upper_bound({rows[i], INT64_MAX}));
}

void jdataview_deleterowfromsection(_jdataview* x, _jdvsection* section, void* row) {
    // While the row is still in its section, so that the views can note the selection before
    // positions shift.
    keep_selections(x);
    jdataview_forgetenabled(x, 1, &row);
    indexmap_delete(section->rows, row);
    rows_changed(x);
}

void jdataview_deleterowsfromsection(_jdataview* x, _jdvsection* section, long count, void** rows) {
    keep_selections(x);
    jdataview_forgetenabled(x, count, rows);
    // One call for the whole batch, between one noting of the selection and one message to the
    // views.
    indexmap_delete_multi(section->rows, count, rows);
    rows_changed(x);
}

// The functions that name no section work on the first one, which every table has. The same goes
// for the four below.
void jdataview_addrow(_jdataview* x, void* row) {
    jdataview_addrowtosection(x, first_section(x), row);
}

void jdataview_addrows(_jdataview* x, long count, void** rows) {
    jdataview_addrowstosection(x, first_section(x), count, rows);
}

void jdataview_insertrow(_jdataview* x, long index, void* row) {
    jdataview_insertrowinsection(x, first_section(x), index, row);
}

void jdataview_deleterow(_jdataview* x, void* row) {
    jdataview_deleterowfromsection(x, first_section(x), row);
}

void jdataview_deleterows(_jdataview* x, long count, void** rows) {
    jdataview_deleterowsfromsection(x, first_section(x), count, rows);
}

void jdataview_clear(_jdataview* x) {
    x->parts->enabled.clear();
    // Sections after the first are deleted, and pointers to them end here. The first keeps its
    // name, data and openness and only loses its rows.
    x->parts->sections.resize(1);
    indexmap_clear(first_section(x)->rows);
    rows_changed(x);
}

// Rows of closed sections count too, so this can be more than what a view displays.
long jdataview_getnumrows(_jdataview* x) {
    long count = 0;
    for (const auto& section : x->parts->sections)
        count += indexmap_getsize(section->rows);
    return count;
}

// Sections are searched in order and the first that has the row answers. A null row is never
// found.
bool jdataview_findrow(_jdataview* x, void* row, long* index, _jdvsection** section) {
    for (const auto& s : x->parts->sections)
        if (row && !indexmap_indexfromdata(s->rows, row, index)) {
            *section = s.get();
            return true;
        }
    return false;
}

// An unknown or null row gives index 0 in the first section, just like the row that is really
// there. Use jdataview_findrow where the difference matters.
long jdataview_row2id(_jdataview* x, void* row, _jdvsection** section) {
    long index = 0;
    *section = first_section(x);
    jdataview_findrow(x, row, &index, section);
    return index;
}

void* jdataview_id2row(_jdataview*, _jdvsection* section, long index) {
    return section ? indexmap_datafromindex(section->rows, index) : nullptr;
}

// The block is the caller's, to be given to sysmem_freeptr. No rows still make an array, holding
// only the null at its end.
static void** null_terminated(const std::vector<void*>& rows) {
    auto** const array = (void**)sysmem_newptr((rows.size() + 1) * sizeof(void*));
    // The copy returns the position after the last row, which is where the null goes: two rows
    // take three pointers.
    if (array)
        *std::copy(rows.begin(), rows.end(), array) = nullptr;
    return array;
}

// Rows have one order in all views.
static void append_rows(_jdvsection* section, std::vector<void*>& rows) {
    // Takes the rows in the section's own order, whether it is open or not.
    for (long i = 0; i < indexmap_getsize(section->rows); ++i)
        rows.push_back(indexmap_datafromindex(section->rows, i));
}

void** jdataview_section_getallrows(_jdataview* x, _jdvsection* section, long* count) {
    *count = 0;
    // Null here means that the table has no view. With a view but no rows the answer is an array
    // with nothing but its null, so the two can be told apart.
    if (!jdataview_firstview(x))
        return nullptr;
    std::vector<void*> rows;
    append_rows(section, rows);
    *count = (long)rows.size();
    return null_terminated(rows);
}

void** jdataview_getallrows(_jdataview* x) {
    if (!jdataview_firstview(x))
        return nullptr;
    std::vector<void*> rows;
    for (const auto& section : x->parts->sections)
        append_rows(section.get(), rows);
    return null_terminated(rows);
}

// --- Drawing again

void jdataview_redrawcell(_jdataview* x, symbol* column, void* row) {
    long index;
    _jdvsection* section;
    // Drawing is spared only for a cell known to be in a closed section. The sections are searched
    // on the main thread only; from any other thread, or without a column or row, the redraw is
    // simply asked for.
    const bool hidden = column && *column->name && row && systhread_ismainthread() &&
                        jdataview_findrow(x, row, &index, &section) && !section->open;
    if (!hidden)
        qelem_set(x->redraw);
}

// The row is looked up when the call comes to the main thread, as it may have gone until then.
static void redraw_row(_jdataview* x, symbol*, long, const atom* arguments) {
    // Starts with column -1, meaning the whole row; the lookup fills in the rest. The record lives
    // on the stack, so views must not keep its address.
    _celldesc cell{0, -1, nullptr};
    if (jdataview_findrow(x, (void*)arguments[0].value.as_long, &cell.row, &cell.section))
        jdataview_notifycomponents(x, "rowchanged"_sym, &cell);
}

// The row's pointer travels as a whole number in the atom and is turned back in redraw_row.
// Without a row the whole table is drawn again.
void jdataview_redrawrow(_jdataview* x, void* row) {
    atom argument;
    atom_setlong(&argument, (long)row);
    if (row)
        defer(x, (method)redraw_row, nullptr, 1, &argument);
    else
        qelem_set(x->redraw);
}

static void redraw_column(_jdataview* x, symbol* name, long, const atom*) {
    // Row -1 stands for all rows. The column is looked up only now, on the main thread, and if its
    // name is no longer known all cells are drawn instead.
    _celldesc cell{-1, jdataview_colname2id(x, name), first_section(x)};
    if (cell.column == -1)
        jdataview_notifycomponents(x, "cellschanged"_sym, nullptr);
    else
        jdataview_notifycomponents(x, "columnchanged"_sym, &cell);
}

void jdataview_redrawcolumn(_jdataview* x, symbol* name) {
    if (name && *name->name)
        defer(x, (method)redraw_column, name, 0, nullptr);
    else
        qelem_set(x->redraw);
}

// --- Scrolling

long jdataview_setscrollvisible(_jdataview* x, long vertical, long horizontal) {
    x->horizscrollvisible = horizontal != 0;
    x->vertscrollvisible = vertical != 0;
    // Tells jdataview_patchervis to pass these two on to views that are made later.
    x->scrollvisibleset = 1;
    // A copy, as in jdataview_notifycomponents, since a call may change the list. It lasts until
    // the loop ends.
    for (const auto& view : views(x->parts->views))
        if (view)
            view->setScrollBarsShown(vertical != 0, horizontal != 0);
    return 0;
}

// Without a bar the answer is -1 and nothing is written. For a bar with limits 0 and 1000 that
// shows 200 from 300 on, the four values are 0, 1000, 300 and 200.
static long get_scroll(juce::ScrollBar* bar, double* start, double* end, double* visiblestart,
                       double* visiblesize) {
    if (!bar)
        return -1;
    *start = bar->getMinimumRangeLimit();
    *end = bar->getMaximumRangeLimit();
    *visiblestart = bar->getCurrentRangeStart();
    *visiblesize = bar->getCurrentRangeSize();
    return 0;
}

long jdataview_gethorizscrollvalues(_jdataview* x, double* start, double* end, double* visiblestart,
                                    double* visiblesize) {
    // Only the first view is asked, although setting the values moves the bars of all views.
    DataViewComponent* const view = jdataview_firstview(x);
    return get_scroll(view ? view->getHorizScrollBar() : nullptr, start, end, visiblestart,
                      visiblesize);
}

long jdataview_getvertscrollvalues(_jdataview* x, double* start, double* end, double* visiblestart,
                                   double* visiblesize) {
    DataViewComponent* const view = jdataview_firstview(x);
    return get_scroll(view ? view->getVertScrollBar() : nullptr, start, end, visiblestart,
                      visiblesize);
}

void jdataview_sethorizscrollvalues(_jdataview* x, double visiblestart, double visiblesize) {
    for (const auto& view : views(x->parts->views))
        if (juce::ScrollBar* const bar = view ? view->getHorizScrollBar() : nullptr)
            bar->setCurrentRange(visiblestart, visiblesize);
}

void jdataview_setvertscrollvalues(_jdataview* x, double visiblestart, double visiblesize) {
    for (const auto& view : views(x->parts->views))
        if (juce::ScrollBar* const bar = view ? view->getVertScrollBar() : nullptr)
            bar->setCurrentRange(visiblestart, visiblesize);
}

void jdataview_scrolltosection(_jdataview* x, _jdvsection* section) {
    for (const auto& view : views(x->parts->views))
        if (view)
            view->scrollToSection(section);
}

void jdataview_scrolltotop(_jdataview* x) {
    jdataview_scrolltosection(x, first_section(x));
}

void jdataview_showrow(_jdataview* x, void* row) {
    // The data is the row's pointer itself here, not a _celldesc as in "rowchanged".
    jdataview_notifycomponents(x, "showrow"_sym, row);
}

void jdataview_forcecellvisible(_jdataview* x, symbol* column, void* row) {
    _celldesc cell{0, jdataview_colname2id(x, column), nullptr};
    // Fills in the row and section of the cell. A row that the table doesn't have scrolls nothing.
    if (!jdataview_findrow(x, row, &cell.row, &cell.section))
        return;
    for (const auto& view : views(x->parts->views))
        if (view)
            view->scrollToCell(cell);
}

// --- Sizes

long jdataview_containersizechange(void* box, double* width, double* height, long right,
                                   long bottom, double containerwidth, double containerheight) {
    // Stretches the box from where it is to the container's edge: at x 20 in a container 500 wide
    // it becomes 480 wide. A side that isn't asked for keeps its size, and its output is not
    // written.
    _rect rect{};
    jbox_get_patching_rect(box, &rect);
    if (right)
        *width = rect.width = containerwidth - rect.x;
    if (bottom)
        *height = rect.height = containerheight - rect.y;
    const _size size{rect.width, rect.height};
    jbox_set_patching_size(box, &size);
    return 1;
}

// Answers 0 when the table doesn't follow its container, and otherwise what the box's method says,
// or 1.
long jdataview_containersize(_jdataview* x, void* box, double* width, double* height,
                             double containerwidth, double containerheight) {
    if (!x->autosizeright && !x->autosizebottom)
        return 0;
    // A box with a method of its own decides. The cast gives the call its real signature, without
    // which the doubles would not be passed properly.
    if (const method change = box ? zgetfn(box, "containersizechange"_sym) : nullptr)
        return ((decltype(&jdataview_containersizechange))change)(
            box, width, height, x->autosizeright, x->autosizebottom, containerwidth,
            containerheight);
    // With no such method there is no position to subtract, so the whole container is filled.
    if (x->autosizeright)
        *width = containerwidth;
    if (x->autosizebottom)
        *height = containerheight;
    return 1;
}

// --- Help for clients

void jdataview_gettextinrows(_jdataview* x, void** rows, const char* separator, char** text) {
    // Reading a cell may call the client and end the table. The text gathered until then is still
    // handed over.
    const juce::WeakReference<dataview_parts> there(x->parts);
    std::string all;
    for (; rows && *rows; ++rows) {
        bool first = true;
        for (long i = 0; there && i < jdataview_getnumcolumns(x); ++i) {
            _jcolumn* const column = jdataview_getnthcolumn(x, i);
            char cell[512] = "";
            // Cells that couldn't be read and empty ones are left out along with their separator:
            // "a", "" and "c" joined by "," give "a,c" and a carriage return. A row without any
            // text adds no line.
            if (!column || jdataview_getcelltext(x, column->name, *rows, cell, sizeof(cell)) ||
                !*cell)
                continue;
            if (!first)
                all += separator;
            all += cell;
            first = false;
        }
        if (!first)
            all += '\r';
    }
    // The output is written only when there is text, so the caller has to set it to null
    // beforehand. The extra byte is for the terminating zero.
    if (!all.empty() && (*text = (char*)sysmem_newptr(all.size() + 1)))
        memcpy(*text, all.c_str(), all.size() + 1);
}

void jdataview_applytorows(_jdataview* x, symbol* message, long eachcolumn, void** rows) {
    const juce::WeakReference<dataview_parts> there(x->parts);
    // The client is read anew each time, as a message may take it away or end the table. The parts
    // are tested before x is touched.
    for (; rows && *rows && there && x->client; ++rows) {
        if (!eachcolumn) {
            object_method(x->client, message, *rows);
            continue;
        }
        // Here the client gets the column's name and then the row, once for each column. The
        // columns are counted again each time, as a message may change them.
        for (long i = 0; there && x->client && i < jdataview_getnumcolumns(x); ++i)
            if (_jcolumn* const column = jdataview_getnthcolumn(x, i))
                object_method(x->client, message, column->name, *rows);
    }
}

void jdataview_applytoselectedrows(_jdataview* x, symbol* message, long eachcolumn) {
    void** const rows = jdataview_getselectedrows(x);
    jdataview_applytorows(x, message, eachcolumn, rows);
    // The array is separate from the table, so it can be freed even if the messages ended the
    // table.
    sysmem_freeptr(rows);
}

void** jdataview_getselectedrowsforview(_jdataview* x, void* patcherview) {
    DataViewComponent* const view = jdataview_getview(x, patcherview);
    const std::vector<void*> rows = view ? view->getSelectedRowReferences() : std::vector<void*>();
    // No selection gives null, unlike jdataview_getallrows, which gives an empty array when there
    // is a view.
    return rows.empty() ? nullptr : null_terminated(rows);
}

// --- The class

static void redraw(_jdataview* x) {
    // Called by the qelem that the redraw functions set.
    jdataview_notifycomponents(x, "cellschanged"_sym, nullptr);
}

_jdataview* jdataview_new() {
    // Looked up once, at the first call, and kept. jdataview_initclass must have run by then, or
    // null would be kept.
    static zubclass* const c = class_getifloaded("nobox"_sym, "jdataview"_sym);
    auto* const x = (_jdataview*)object_alloc(c);
    if (!x)
        return nullptr;
    // Comes before add_section, which puts the first section into these parts.
    x->parts = new dataview_parts;
    x->redraw = qelem_new(x, (method)redraw);
    x->height = 18;
    x->columnheaderheight = 22;
    x->fontname = systemfontsym();
    x->fontsize = 14;
    x->drawgrid = x->keyfocusable = x->usesystemfont = x->drawheadertopline = 1;
    x->vertscrollvisible = x->horizscrollvisible = 1;
    jdataview_followtheme(x);
    // Freeing the half-made table runs jdataview_free, which copes with a missing qelem. The first
    // section is open and without a header, so a table that never uses sections looks like a plain
    // list.
    if (!x->redraw || !add_section(x, "default", nullptr, nullptr, true, false)) {
        object_free(x);
        return nullptr;
    }
    return x;
}

static void jdataview_free(_jdataview* x) {
    jdataview_forgettexts(x);
    // Sent while the parts and their list of views are still whole.
    if (x->incellchange)
        jdataview_notifycomponents(x, "wantfree"_sym, nullptr);
    // Deletes the parts when this function returns, and the sections with them, after the views
    // and columns are dealt with.
    const std::unique_ptr<dataview_parts> parts(x->parts);
    // From here on every weak reference to the parts is null, so loops further up the stack that
    // are waiting for a call to return stop before touching x.
    parts->masterReference.clear();
    // Taking the views out of the list first leaves nothing for a view to find there while it lets
    // go. The components themselves are not deleted here; they only lose their table.
    for (const auto& view : views(std::move(parts->views)))
        if (view)
            view->forgetModel();
    // The list holds plain pointers, so the columns don't go with it by themselves.
    for (_jcolumn* const column : parts->columns)
        object_free(column);
    if (x->redraw)
        qelem_free(x->redraw);
}

void jdataview_initclass() {
    jdataview_initcolumnclass();
    zubclass* const c = class_new("jdataview", (method)jdataview_new, (method)jdataview_free,
                                  sizeof(_jdataview), nullptr, 0);
    class_addmethod(c, (method)jdataview_notifycomponents, "notifycomponents", ATYPE_CANT, 0);
    class_addmethod(c, (method)jdataview_show_hidden_columns, "showhidden", ATYPE_CANT, 0);
    class_addmethod(c, (method)jdataview_getheight, "getheight", ATYPE_CANT, 0);
    // A further colour needs only its name and field here. The attribute writes straight to that
    // offset in the record.
    const struct {
        const char* name;
        size_t offset;
    } colors[] = {
        {"rowcolor1", offsetof(_jdataview, rowcolor1)},
        {"rowcolor2", offsetof(_jdataview, rowcolor2)},
        {"selectcolor", offsetof(_jdataview, selectcolor)},
        {"bordercolor", offsetof(_jdataview, bordercolor)},
        {"headerbgcolor", offsetof(_jdataview, headerbgcolor)},
        {"headertextcolor", offsetof(_jdataview, headertextcolor)},
        {"headerlinecolor", offsetof(_jdataview, headerlinecolor)},
    };
    for (const auto& color : colors) {
        // Each colour is four float64 values in a row, which is how the _jrgba field is filled.
        class_addattr(c,
                      attr_offset_array_new(color.name, "float64"_sym, 4, 0, nullptr,
                                            (method)jgraphics_attr_setrgba, 0, (long)color.offset));
        class_attr_addattr_parse(c, color.name, "paint", "char"_sym, 0, "1");
    }
    // The last step, once the class has its methods and attributes. Namespace and name must match
    // what jdataview_new looks up.
    class_register("nobox"_sym, c);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// The columns of tables. What views need to know is told to them with the column.
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "ui/tables/DataViewComponent.h"
#include "ui/tables/jdataview.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/object.h"
#include "zub/post.h"

#include <algorithm>

// The class of all columns. jdataview_initcolumnclass must have run before the first column is
// added, as new_column allocates from it.
static zubclass* s_class;

void jdataview_initcolumnclass() {
    // No function for making a column is given, because new_column does that. jdataview_forgetsort
    // is the one that object_free calls before a column's memory goes.
    s_class =
        class_new("jcolumn", nullptr, (method)jdataview_forgetsort, sizeof(_jcolumn), nullptr, 0);
    class_register("nobox"_sym, s_class);
}

static _jcolumn* new_column(_jdataview* owner, symbol* name, symbol* before) {
    // One counter serves all tables, so an id is not used again after its column is deleted. Ids
    // start at 1, and a higher one means a newer column.
    static int32_t last = 0;
    auto* const c = (_jcolumn*)object_alloc(s_class);
    if (!c)
        return nullptr;
    // Never null, so names can be compared and printed without a test.
    c->name = name ? name : ps_;
    c->owner = owner;
    c->id = ++last;
    c->width = c->minwidth = 50;
    c->maxwidth = 100;
    c->label = ps_;
    // Only the name is kept, so it does no harm if that column is deleted or doesn't exist.
    c->insertbefore = before;
    c->sortable = c->draggable = 1;
    c->sortdirection = 1;
    return c;
}

// --- Finding them. The newest of a name counts.

_jcolumn* jdataview_getnamedcolumn(_jdataview* x, symbol* name) {
    // Ids are compared, not places, because jdataview_movecolumn changes the order. With two
    // columns of one name and the ids 4 and 9, the one with 9 is found wherever it stands.
    _jcolumn* found = nullptr;
    for (_jcolumn* const c : x->parts->columns)
        if (c->name == name && (!found || c->id > found->id))
            found = c;
    return found;
}

_jcolumn* jdataview_id2column(_jdataview* x, long id) {
    for (_jcolumn* const c : x->parts->columns)
        if (c->id == id)
            return c;
    return nullptr;
}

symbol* jdataview_id2colname(_jdataview* x, long id) {
    const _jcolumn* const c = jdataview_id2column(x, id);
    return c ? c->name : nullptr;
}

long jdataview_colname2id(_jdataview* x, symbol* name) {
    const _jcolumn* const c = jdataview_getnamedcolumn(x, name);
    return c ? c->id : -1;
}

// The place in the table's own list, which needn't be the order in a view. Null is never in the
// list, so it gives -1 and callers can pass on a failed search.
static long index_of(_jdataview* x, const _jcolumn* column) {
    const auto& all = x->parts->columns;
    const auto place = std::find(all.begin(), all.end(), column);
    return place == all.end() ? -1 : place - all.begin();
}

long jdataview_colname2index(_jdataview* x, symbol* name) {
    return index_of(x, jdataview_getnamedcolumn(x, name));
}

_jcolumn* jdataview_getnthcolumn(_jdataview* x, long index) {
    // The order of the first view goes first. The table's own order serves if there is no view or
    // the view's id belongs to no column here.
    if (DataViewComponent* const view = jdataview_firstview(x))
        if (_jcolumn* const c = jdataview_id2column(x, view->getColumnIdOfIndex((int)index, 0)))
            return c;
    const auto& all = x->parts->columns;
    return index >= 0 && index < (long)all.size() ? all[index] : nullptr;
}

long jdataview_column2visibleindex(_jdataview* x, _jcolumn* column) {
    DataViewComponent* const view = jdataview_firstview(x);
    return view ? view->getVisibleIndexOfColumn(column) : -1;
}

long jdataview_getnumcolumns(_jdataview* x) {
    return (long)x->parts->columns.size();
}

void jdataview_colname_setvisible(_jdataview*, symbol*, long) {
}

long jdataview_colname_getvisible(_jdataview*, symbol*) {
    return 1;
}

// --- Adding, moving and deleting them

static _jcolumn* add(_jdataview* x, symbol* name, symbol* before, bool hidden) {
    _jcolumn* const c = new_column(x, name, before);
    if (!c)
        return nullptr;
    c->hidden = hidden;
    auto& all = x->parts->columns;
    // Looked up before the new column is in the list, so a column put before one of its own name
    // finds the older one. With A and B in the list, before B gives place 1; an unknown name gives
    // -1 and the column goes to the end.
    const long place = before ? jdataview_colname2index(x, before) : -1;
    all.insert(place < 0 ? all.end() : all.begin() + place, c);
    // Views are told last, when the column is in the list and its hidden mark is set, so that they
    // can look it up.
    jdataview_notifycomponents(x, hidden ? "columnadded_hidden"_sym : "columnadded"_sym, c);
    return c;
}

_jcolumn* jdataview_addcolumn(_jdataview* x, symbol* name, symbol* before) {
    return add(x, name, before, false);
}

_jcolumn* jdataview_addcolumn_hidden(_jdataview* x, symbol* name, symbol* before) {
    return add(x, name, before, true);
}

// The index counts the columns without the one that moves: in A B C D, moving A to 2 gives B C A
// D. Too high an index means the end.
void jdataview_movecolumn(_jdataview* x, _jcolumn* column, long index) {
    auto& all = x->parts->columns;
    const long from = index_of(x, column);
    if (from < 0)
        return;
    all.erase(all.begin() + from);
    const long place = std::clamp(index, 0L, (long)all.size());
    // Kept in step with the new place: the name of the column that now follows, or null at the
    // end.
    column->insertbefore = place < (long)all.size() ? all[place]->name : nullptr;
    all.insert(all.begin() + place, column);
    jdataview_notifycomponents(x, "columnmoved"_sym, column);
}

void jdataview_deletecolumn(_jdataview* x, _jcolumn* column) {
    // Only the pointer is compared, so a column that has already been deleted is turned away
    // without being read.
    if (index_of(x, column) < 0)
        return;
    // The table's own pointers to the column go before anyone is told, so nothing that runs during
    // the message can follow them.
    for (_jcolumn** const place : {&x->searchcolumn, &x->returnkeycolumn, &x->pendingsort})
        if (*place == column)
            *place = nullptr;
    // Stands for the table during the message. Once it is null, x must not be touched.
    const juce::WeakReference<dataview_parts> there(x->parts);
    // The column is still whole and in the list here, so that views can read it while they let it
    // go.
    jdataview_notifycomponents(x, "columndeleted"_sym, column);
    if (!there || std::erase(x->parts->columns, column) == 0) // somebody was faster
        return;
    // It has left the list by now, so no search can come upon freed memory.
    object_free(column);
}

void jdataview_colname_delete(_jdataview* x, symbol* name) {
    // Deletes one column per call, the newest of the name; an older one of the same name then
    // takes its place.
    if (_jcolumn* const c = jdataview_getnamedcolumn(x, name))
        jdataview_deletecolumn(x, c);
    else
        error("jdataview: no column %s to delete", name ? name->name : "");
}

void jdataview_show_hidden_columns(_jdataview* x) {
    jdataview_notifycomponents(x, "showallcolumns"_sym, nullptr);
}

// --- Widths that last. 0 stands for a hidden column.

void jdataview_savecolumnwidths(_jdataview* x, _dictionary** widths) {
    *widths = dictionary_new();
    // Without a view the caller still gets a dictionary, an empty one. With several views the
    // widths of the first are saved.
    if (DataViewComponent* const view = jdataview_firstview(x))
        view->appendColumnInfo(*widths);
}

void jdataview_restorecolumnwidths(_jdataview* x, _dictionary* widths) {
    // Each change below is told to views, and the table may go while they handle it. This is
    // therefore tested again before each use of x.
    const juce::WeakReference<dataview_parts> there(x->parts);
    // The last one may fill what the others leave, which can be more or less than it was.
    const auto is_rest = [x](const _jcolumn* c) {
        return jdataview_getautosizerightcolumn(x) && c == x->parts->columns.back();
    };
    for (symbol* const name : keys_of(widths)) {
        long width = 0;
        _jcolumn* c = there ? jdataview_getnamedcolumn(x, name) : nullptr;
        // A saved name without a column is passed over, and so is an entry that isn't a number, as
        // dictionary_getlong then returns an error.
        if (!c || dictionary_getlong(widths, name, &width))
            continue;
        // A saved 0 hides the column but leaves its width alone, so it has a usable one when it is
        // shown again. A saved 80 shows it first and then makes it 80 wide.
        jcolumn_setvisible(c, width != 0);
        // Searched for again because showing it has told the views, and the column may have been
        // deleted since. The tests must stay in this order, as is_rest reads the table.
        if (width && there && (c = jdataview_getnamedcolumn(x, name)) && !is_rest(c))
            jcolumn_setwidth(c, width);
    }
}

// --- What they are like

void jcolumn_update(_jcolumn* c, symbol* notification) {
    jdataview_notifycomponents(c->owner, notification, c);
}

// Stores a value and tells the views, but only if it differs, so setting the same value twice
// costs nothing and can't send messages in a circle. The value is stored first, as views read it
// from the column.
template <class Field>
static void change(_jcolumn* c, Field& field, Field value, symbol* notification) {
    if (field == value)
        return;
    field = value;
    jcolumn_update(c, notification);
}

void jcolumn_setlabel(_jcolumn* c, symbol* label) {
    change(c, c->label, label ? label : ps_, "columnnamechanged"_sym);
}

void jcolumn_setwidth(_jcolumn* c, long width) {
    // The cast is needed because Field is deduced from both the field and the value, and the two
    // must agree.
    change(c, c->width, (int64_t)width, "columnwidthchanged"_sym);
}

void jcolumn_setminwidth(_jcolumn* c, long width) {
    // Only the limit changes here; the present width is not adjusted to it.
    change(c, c->minwidth, (int64_t)width, "columnminmaxchanged"_sym);
}

void jcolumn_setmaxwidth(_jcolumn* c, long width) {
    change(c, c->maxwidth, (int64_t)width, "columnminmaxchanged"_sym);
}

void jcolumn_setvisible(_jcolumn* c, long on) {
    // Stored the other way round: on 1 makes hidden 0.
    change(c, c->hidden, (int8_t)(on == 0), "visibilitychanged"_sym);
}

void jcolumn_setsortable(_jcolumn* c, long on) {
    change(c, c->sortable, (int8_t)(on != 0), "sortablechanged"_sym);
}

void jcolumn_setdraggable(_jcolumn* c, long on) {
    change(c, c->draggable, (int8_t)(on != 0), "draggablechanged"_sym);
}

void jcolumn_sethideable(_jcolumn* c, long on) {
    change(c, c->hideable, (int8_t)(on != 0), "hideablechanged"_sym);
}

// From here on the setters only store. Views aren't told, so a caller that needs them to notice
// must use jcolumn_update.
void jcolumn_setautosize(_jcolumn* c, long on) {
    c->autosize = on != 0;
}

void jcolumn_setnumeric(_jcolumn* c, long on) {
    c->numeric = on != 0;
}

void jcolumn_setinitiallysorted(_jcolumn* c, long on) {
    // Kept as given, not reduced to 0 or 1 like its neighbours.
    c->initiallysorted = on;
}

void jcolumn_setshowinfobutton(_jcolumn* c, long on) {
    c->showinfobutton = on != 0;
}

void jcolumn_setindentspacing(_jcolumn* c, double pixels) {
    c->indentspacing = pixels;
}

void jcolumn_setreference(_jcolumn* c, void* reference) {
    c->reference = reference;
}

void jcolumn_setcustomsort(_jcolumn* c, symbol* message) {
    c->customsort = message;
}

void jcolumn_setoverridesort(_jcolumn* c, long on) {
    c->overridesort = on != 0;
}

void jcolumn_setcustompaint(_jcolumn* c, symbol* message) {
    c->custompaint = message;
}

// The message becomes the column's value message and replaces one from jcolumn_setvaluemsg. Null
// takes the checkbox away along with the value message and the numeric mark; the messages for
// begin and end stay.
void jcolumn_setcheckbox(_jcolumn* c, symbol* message) {
    c->value = message;
    c->component = message ? JCOLUMN_COMPONENT_CHECKBOX : JCOLUMN_COMPONENT_NONE;
    c->numeric = message != nullptr;
}

// Sent by jdataview_setcellvalue, jdataview_begincellchange and jdataview_endcellchange in turn.
// Null for one of them leaves out just that message.
void jcolumn_setvaluemsg(_jcolumn* c, symbol* value, symbol* begin, symbol* end) {
    c->value = value;
    c->beginchange = begin;
    c->endchange = end;
}

void jcolumn_setrowcomponentmsg(_jcolumn* c, symbol* message) {
    // Takes precedence over the component in jdataview_getcellcomponent, a checkbox included.
    c->rowcomponent = message;
}

void jcolumn_setcellcluemsg(_jcolumn* c, symbol* message) {
    c->cellclue = message;
}

void jcolumn_setcelltextcolormsg(_jcolumn* c, symbol* message) {
    c->celltextcolor = message;
}

void jcolumn_setcelltextstylemsg(_jcolumn* c, symbol* message) {
    c->celltextstyle = message;
}

void jcolumn_setcellclickmsg(_jcolumn* c, symbol* message) {
    c->cellclick = message;
}

// The value is an expression about c, the parameter's name, so that name can't be changed here
// alone. The cast also brings the 64 bits of the widths down to int.
#define GETTER(type, name, value)                                                                  \
    type jcolumn_get##name(_jcolumn* c) {                                                          \
        return (type)(value);                                                                      \
    }

GETTER(long, id, c->id)
GETTER(symbol*, name, c->name)
GETTER(symbol*, label, c->label)
GETTER(symbol*, insertbefore, c->insertbefore)
GETTER(int, width, c->width)
GETTER(int, minwidth, c->minwidth)
GETTER(int, maxwidth, c->maxwidth)
GETTER(long, visible, !c->hidden)
GETTER(long, sortable, c->sortable)
GETTER(long, draggable, c->draggable)
GETTER(long, hideable, c->hideable)
GETTER(long, autosize, c->autosize)
GETTER(long, numeric, c->numeric)
GETTER(long, initiallysorted, c->initiallysorted)
GETTER(long, sortdirection, c->sortdirection)
GETTER(long, showinfobutton, c->showinfobutton)
GETTER(long, component, c->component)
GETTER(void*, reference, c->reference)
GETTER(symbol*, custompaint, c->custompaint)
GETTER(symbol*, rowcomponentmsg, c->rowcomponent)
GETTER(symbol*, cellclickmsg, c->cellclick)
GETTER(symbol*, custommenu_setmsg, nullptr)

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

/*
 * Runs the "inspector" box: a table with rows for the attributes of the inspected objects, kept by
 * name in x->parts->rows. Changes in those objects arrive in jinspector_notify, which only queues
 * them under a lock and wakes a qelem; read_news then updates rows and cells on its own turn. The
 * death of an inspected object is the exception and is handled at once. Rows must leave the table
 * before they are freed, and a change in progress must end before its row goes. Because many calls
 * reach into other objects, an ObjectWatch tells whether the inspector itself is still there
 * before it is used again.
 */
#include "ui/inspector/jinspector.h"

#include "kernel/attributes/attributes.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/checks.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/boxclass.h"
#include "ui/dialogs/fontpanel.h"
#include "ui/inspector/inspectorcontroller.h"
#include "ui/inspector/inspectorqueries.h"
#include "ui/inspector/recentattributes.h"
#include "ui/inspector/singleinspector.h"
#include "ui/tables/jdataview.h"
#include "ui/tables/tableinbox.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/jcolor.h"
#include "zub/jpatcher.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/sysmem.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <set>
#include <unordered_set>
#include <utility>
#include <vector>

static zubclass* s_class;

// --- Rows

attreditor* jinspector_getselected(jinspector* x) {
    main_thread_only();
    // The array is a copy for the caller and is freed here, while the rows in it stay with the
    // inspector. With several rows selected, the first one is the answer.
    void** const rows = jdataview_getselectedrows(x->table);
    auto* const row = rows ? (attreditor*)*rows : nullptr;
    sysmem_freeptr(rows);
    return row;
}

// Finds rows that aren't in the table as well. Use shown_row for whatever touches the table.
static attreditor* find_row(const jinspector* x, symbol* name) {
    const auto found = x->parts->rows.find(name);
    return found == x->parts->rows.end() ? nullptr : found->second;
}

static attreditor* shown_row(const jinspector* x, symbol* name) {
    attreditor* const row = find_row(x, name);
    return row && row->shown ? row : nullptr;
}

// jdataview_findrow fills in the row number and section that the notification needs. In a closed
// section there is no cell on view, so nothing is sent.
static void redraw_cell(jinspector* x, symbol* column, void* row) {
    _celldesc cell{0, jdataview_colname2id(x->table, column), nullptr};
    if (jdataview_findrow(x->table, row, &cell.row, &cell.section) && cell.section->open)
        jdataview_notifycomponents(x->table, "1cellchanged"_sym, &cell);
}

void jinspector_redrawattribute(jinspector* x, symbol* name) {
    main_thread_only();
    if (attreditor* const row = shown_row(x, name))
        redraw_cell(x, "value"_sym, row);
}

void jinspector_opensectionof(jinspector* x, attreditor* row) {
    main_thread_only();
    long index;
    _jdvsection* section;
    if (jdataview_findrow(x->table, row, &index, &section) && !section->open)
        jdataview_section_setopen(x->table, section, 1);
}

// A row in a closed section has no cell to edit, so the section is opened first. That may free the
// inspector or replace the row, which is why the row is looked up a second time instead of being
// kept.
void jinspector_editattr(jinspector* x, symbol* name) {
    main_thread_only();
    const ObjectWatch there(x);
    if (attreditor* const row = shown_row(x, name))
        jinspector_opensectionof(x, row);
    if (attreditor* const row = there ? shown_row(x, name) : nullptr)
        jdataview_editcell(x->table, "value"_sym, row);
}

// Takes the row out of the table first and then out of the map, and frees it last. The name is
// copied at the start because the row may be gone after the change is ended.
static void remove_row(jinspector* x, attreditor* row) {
    const ObjectWatch there(x);
    symbol* const name = row->name;
    long index;
    _jdvsection* section;
    if (x->parts->changing == row)
        jinspector_endchange(x);
    if (there && jdataview_findrow(x->table, row, &index, &section))
        jdataview_deleterowfromsection(x->table, section, row);
    // Ending the change may already have removed or replaced the row. It is freed only if the map
    // still holds this very one, else it would be freed twice.
    if (there && find_row(x, name) == row) {
        x->parts->rows.erase(name);
        object_free(row);
    }
}

// A row that exists already is thrown away and made anew, so the map never holds two for a name.
// Null means that no row could be made, and the old one is gone all the same.
attreditor* jinspector_attr_added(jinspector* x, symbol* name) {
    main_thread_only();
    if (attreditor* const known = find_row(x, name))
        remove_row(x, known);
    attreditor* const row = jinspector_makerow(x, x->parts->inspectees, name, false);
    if (row)
        jinspector_addrow(x, row);
    return row;
}

void jinspector_attr_deleted(jinspector* x, symbol* name) {
    main_thread_only();
    if (attreditor* const row = find_row(x, name))
        remove_row(x, row);
}

// --- What inspected objects tell

static void visibility_changed(jinspector* x, symbol* name, void* sender) {
    attreditor* const row = find_row(x, name);
    // read_news has made sure that the sender is in one of the two lists, so what isn't among the
    // inspectees is an inner object.
    const bool inner = !objectlist_contains(x->parts->inspectees, sender);
    if (row && row->objectlevel && !inner)
        return; // a box repeats what its object tells
    if (!object_attr_inspectable(sender, name)) {
        if (row)
            remove_row(x, row);
        return;
    }
    if (row)
        return;
    // The row is made from the list that the sender belongs to, so that it shows the values of the
    // right objects.
    if (attreditor* const made =
            jinspector_makerow(x, inner ? x->parts->inner : x->parts->inspectees, name, inner))
        jinspector_addrow(x, made);
}

static void ask_for_rows(jinspector* x) {
    // It is the controller that decides what is inspected. An inspector without one, or whose
    // controller doesn't know the message, keeps its rows.
    if (const method check = x->controller ? zgetfn(x->controller, "checkselection"_sym) : nullptr)
        check(x->controller, 1L);
}

// The settings of a parameter depend on each other, on the range of its object and on its name.
static void redraw_parameter(jinspector* x, const symbol* changed) {
    // The names are gathered before the first redraw, because a redraw may add or remove rows and
    // so invalidate an iterator of the map. A name whose row has gone meanwhile is simply not
    // found.
    std::vector<symbol*> names;
    // The 11 characters are the whole prefix. The changed attribute is left out since
    // value_changed has redrawn it already.
    for (const auto& [name, row] : x->parts->rows)
        if (name != changed && row->shown && !strncmp(name->name, "_parameter_", 11))
            names.push_back(name);
    const ObjectWatch there(x);
    for (symbol* const name : names)
        if (there)
            jinspector_redrawattribute(x, name);
}

// Called once for a name and class in each batch of news. Redraws the cell itself first, then
// those whose values follow from it.
static void value_changed(jinspector* x, symbol* name, void* sender) {
    if (x->controller)
        jinspector_addrecent(sender, name, object_attr_jboxattr(sender, name));
    jinspector_redrawattribute(x, name);
    if (name == "fontsize"_sym || name == "fontname"_sym) {
        jinspector_fontchanged(x);
        for (symbol* const rect : {"patching_rect"_sym, "presentation_rect"_sym}) // it may grow
            jinspector_redrawattribute(x, rect);
    }
    if (name == "patching_rect"_sym) // counts in presentations, too, until it has another place
        jinspector_redrawattribute(x, "presentation_rect"_sym);
    // Switching the parameter on or off changes which rows there should be, so a redraw isn't
    // enough. The rectangles are left out of the last branch, so moving a box doesn't redraw all
    // parameter settings.
    if (name == "parameter_enable"_sym)
        ask_for_rows(x);
    else if (find_row(x, name) && name != "patching_rect"_sym && name != "presentation_rect"_sym)
        redraw_parameter(x, name);
}

namespace {
// The objects of both lists, which only get shorter. There may be thousands.
class Inspected {
public:
    // Takes the addresses into a set once, so that a batch of news needn't search the lists for
    // every item.
    explicit Inspected(const jinspector* x) : lists{x->parts->inspectees, x->parts->inner} {
        for (const objectlist* const list : lists)
            if (list)
                all.insert(list->objects, list->objects + list->count);
        before = count();
    }
    // An address outside the set was never inspected. If the total is unchanged nobody has left,
    // and the set can be believed; otherwise the lists are searched. With 3 inspectees and 2 inner
    // objects, `before` is 5, and once one has gone the count of 4 leads to the search. This works
    // only because nothing is added meanwhile.
    bool has(void* object) const {
        if (!all.count(object))
            return false;
        return count() == before || objectlist_contains(lists[0], object) ||
               objectlist_contains(lists[1], object);
    }

private:
    long count() const { return objectlist_count(lists[0]) + objectlist_count(lists[1]); }

    objectlist* const lists[2];
    // Only compared, never followed: an object may be gone while its address is still here.
    std::unordered_set<const void*> all;
    long before;
};
} // namespace

static void read_news(jinspector* x) {
    std::vector<inspectornews> all;
    {
        // The lock is held just for the swap, since the work below may cause new notifications
        // that need it. `known` is emptied together with the queue; otherwise the same news could
        // never be queued again.
        const std::lock_guard hold(x->parts->lock);
        all.swap(x->parts->news);
        x->parts->known.clear();
    }
    const ObjectWatch there(x);
    const Inspected inspected(x);
    std::set<std::pair<const symbol*, const void*>> changed; // of a class: one cell shows all
    for (const inspectornews& each : all) {
        if (!there)
            return;
        // This must precede any use of the sender, as object_class below would follow a pointer to
        // a freed object.
        if (!inspected.has(each.sender))
            continue; // it has gone meanwhile
        if (each.message == "parametersettings"_sym)
            jdataview_notifycomponents(x->table, "cellschanged"_sym, nullptr);
        else if (each.message == "attr_modified"_sym) {
            // If 500 objects of one class change the same attribute, the first does the work and
            // the other 499 are skipped. Objects of another class still count, because recent
            // attributes are noted by sender.
            if (changed.insert({each.name, object_class(each.sender)}).second)
                value_changed(x, each.name, each.sender);
        } else if (each.message == "attr_freeze"_sym) { // by another inspector
            if (attreditor* const row = shown_row(x, each.name))
                jdataview_redrawrow(x->table, row);
        } else if (each.message != "attr_setdisabled"_sym)
            visibility_changed(x, each.name, each.sender);
        else if (attreditor* const row = shown_row(x, each.name))
            // The row stands for the first of several objects, whichever told.
            jdataview_enablerow(x->table, row,
                                !object_attr_getdisabled(attreditor_first(row), each.name));
    }
}

// The rows of an object that is gone have no value any more.
static void forget_object(jinspector* x, void* sender) {
    // Rows point to the object that is going, so they are taken off the table at once. They stay
    // in the map and are freed when new inspectees are set or the inspector goes.
    const ObjectWatch there(x);
    const bool inner = !objectlist_contains(x->parts->inspectees, sender);
    jinspector_endchange(x); // the table can't tell it of a row that is gone
    if (!there)
        return;
    if (inner) // the box may have got another object
        ask_for_rows(x);
    // Marked before the table is cleared, so that shown_row finds none of them if something asks
    // in between.
    for (const auto& [name, row] : x->parts->rows)
        row->shown = 0;
    jdataview_clear(x->table);
    for (objectlist* const list : {x->parts->inspectees, x->parts->inner})
        if (list) { // the others may be thousands that go, too: none needs to tell any more
            objectlist_detach(list, x);
            objectlist_free(list);
        }
}

static void* jinspector_notify(jinspector* x, symbol* sendername, symbol* message, void* sender,
                               void* data) {
    // Changes of the inspector's own attributes go to the box first, which updates the font fields
    // that are then handed to the table. Before make_table there is no table to tell, and
    // make_table reads the fields itself.
    if (sender == x) {
        void* const result = jbox_notify(&x->box, sendername, message, sender, data);
        if (message != "attr_modified"_sym || !x->table || !data)
            return result;
        auto* const name = (symbol*)object_method(data, "getname"_sym);
        if (name == "fontname"_sym)
            jdataview_setfontname(x->table, x->box.fontname);
        else if (name == "fontsize"_sym)
            jdataview_setfontsize(x->table, x->box.fontsize);
        return result;
    }
    // jinspector_free sets `parts` to null, and notifications may still come after that.
    if (!x->parts)
        return nullptr;
    // This can't wait in the queue: by the time read_news runs, the sender would be gone.
    if (message == "free"_sym) {
        if (objectlist_contains(x->parts->inspectees, sender) ||
            objectlist_contains(x->parts->inner, sender))
            forget_object(x, sender);
    } else if (message == "attr_modified"_sym || message == "attr_setinvisible"_sym ||
               message == "attr_setdisabled"_sym || message == "attr_added"_sym ||
               message == "attr_deleted"_sym || message == "attr_freeze"_sym ||
               message == "parametersettings"_sym) {
        // The name is taken now, so the queue doesn't have to keep `data`.
        symbol* const name = data ? (symbol*)object_method(data, "getname"_sym) : ps_;
        const inspectornews now{message, name, sender};
        const std::lock_guard hold(x->parts->lock);
        // News that is already waiting isn't queued twice: a value that changes 100 times before
        // the next reading makes one entry, and the reader then shows the latest value.
        if (x->parts->known.insert(now).second)
            x->parts->news.push_back(now);
        qelem_set(x->reader);
    }
    return nullptr;
}

// --- The table

static void add_column(jinspector* x, const char* name, const char* label,
                       const jinspector::width& width) {
    // The value column and the two name columns differ in the messages that the table sends to its
    // client, the inspector. Only values have a begin and an end of a change.
    const bool value = !strcmp(name, "value");
    _jcolumn* const c = jdataview_addcolumn_hidden(x->table, gensym(name), nullptr);
    jcolumn_setlabel(c, gensym_tr(label));
    jcolumn_setmaxwidth(c, (long)width.most);
    jcolumn_setminwidth(c, (long)width.least);
    jcolumn_setwidth(c, (long)width.now);
    jcolumn_setrowcomponentmsg(c, value ? "value_rowcomponent"_sym : "name_rowcomponent"_sym);
    if (value)
        jcolumn_setvaluemsg(c, "value_setvalue"_sym, "value_beginchange"_sym,
                            "value_endchange"_sym);
    else
        jcolumn_setvaluemsg(c, "name_setvalue"_sym, nullptr, nullptr);
    jcolumn_setcellcluemsg(c, "cell_clue"_sym);
    jcolumn_setcelltextcolormsg(c, value ? "value_textcolor"_sym : "name_textcolor"_sym);
    jcolumn_setdraggable(c, 0);
    if (value) {
        jcolumn_setsortable(c, 0);
        jdataview_setreturnkeycolumn(x->table, c);
        return;
    }
    jcolumn_setcelltextstylemsg(c, "name_textstyle"_sym);
    jcolumn_setindentspacing(c, 20);
    jcolumn_setcustomsort(c, "name_sort"_sym);
    // The search looks in the column of labels. The column of attribute names is the only one that
    // the user may hide.
    if (!strcmp(name, "name")) {
        jdataview_setsearchcolumn(x->table, c);
        jcolumn_setshowinfobutton(c, 1);
    } else {
        jcolumn_sethideable(c, 1);
    }
}

// Reads fonts, insets, row height and widths from the inspector, so these must be settled before.
// Later changes reach the table only through setters that pass them on.
static void make_table(jinspector* x) {
    _jdataview* const t = x->table = jdataview_new();
    jdataview_setclient(t, x);
    jdataview_setautosizeright(t, 1);
    jdataview_setautosizebottom(t, 0);
    jdataview_setautosizerightcolumn(t, 1);
    jdataview_setheight(t, (long)x->rowheight);
    jdataview_setfontname(t, x->box.fontname);
    jdataview_setfontsize(t, x->box.fontsize);
    jdataview_setdragenabled(t, 1);
    jdataview_setcolumnheadercluemsg(t, "columnheaderclue"_sym);
    // The header is never left out but gets the height 0 when the preference is off.
    jdataview_setcolumnheaderheight(t, g_inspector_showcolumnheader ? inspector_headerheight : 0);
    jdataview_setrowinset(t, x->top_inset, x->bottom_inset);
    jdataview_setpaintcellseparator(t, 0);
    jdataview_setdrawheadertopline(t, 1);
    jdataview_setdrawheaderbottomline(t, 0);
    jdataview_setheadersolidcolor(t, 1);
    jdataview_setdrawgrid(t, 0);
    const std::pair<symbol*, symbol*> colors[] = {
        {"inspector_selectedrow"_sym, "selectcolor"_sym},
        {"inspector_background"_sym, "rowcolor1"_sym},
        {"refbar_stripe2"_sym, "rowcolor2"_sym},
        {"zubwindow_posttext"_sym, "headertextcolor"_sym},
        {"inspector_header_background"_sym, "headerbgcolor"_sym},
        {"inspector_headerline"_sym, "headerlinecolor"_sym},
    };
    for (const auto& [color, attribute] : colors)
        jcolor_linkcolor(t, color, attribute);
    jdataview_setcontext(t, objectlist_getfirst(x->parts->inspectees));
    add_column(x, "attrname", "Attribute", x->attrname);
    add_column(x, "name", "Setting", x->name);
    add_column(x, "value", "Value", x->value);
}

// Columns are made hidden, and this puts them on view. Only the column of attribute names depends
// on a setting.
static void show_columns(jinspector* x) {
    for (symbol* const name : {"attrname"_sym, "name"_sym, "value"_sym})
        jcolumn_setvisible(jdataview_getnamedcolumn(x->table, name),
                           name != "attrname"_sym || x->attrvisible);
}

// --- Messages

static void tell_clients(jinspector* x, symbol* message, void* row) {
    // The table reports to the inspector, and this passes it on to whoever listens to the
    // inspector, with the row as data.
    object_notify(x, message, row);
}

static void jinspector_selectedrow(jinspector* x, void* row) {
    tell_clients(x, "selectedrow"_sym, row);
}

static void jinspector_unselected(jinspector* x) {
    tell_clients(x, "unselected"_sym, nullptr);
}

static void* get_selected(jinspector* x, attreditor** row) {
    *row = jinspector_getselected(x);
    // The row comes back through the pointer; the result is an error code, 0 or -1, cast because
    // methods answer a pointer.
    return (void*)(*row ? 0L : -1L);
}

// --- Attributes

static void free_list(jinspector* x, objectlist* list) {
    // Detaching comes first, so that the objects in the list no longer report to this inspector
    // through it.
    if (!list)
        return;
    objectlist_detach(list, x);
    object_free(list);
}

static long get_inspectees(jinspector* x, void*, long* count, atom** atoms) {
    objectlist* const list = x->parts->inspectees;
    return give_atoms(objectlist_count(list), count, atoms, [list](atom* a) {
        for (long i = 0; i < objectlist_count(list); ++i)
            atom_setobj(a + i, list->objects[i]);
    });
}

// Not what files hold.
static bool can_inspect(long count, const atom* atoms) {
    // all_of alone would accept an empty list, so the count is tested as well. One unfit atom
    // refuses the whole list.
    return count > 0 && std::all_of(atoms, atoms + count, [](const atom& a) {
               return a.type == ATYPE_OBJ && a.value.as_obj && !atomisdictionary(&a) &&
                      !atomisstring(&a) && !atomisatomarray(&a);
           });
}

// The rows and what is selected are made anew, in the same view.
static long set_inspectees(jinspector* x, void*, long count, atom* atoms) {
    // Without a table, as during creation, this refuses; jinspector_new takes the first objects by
    // way of take_inspectees.
    objectlist* const list =
        x->table && can_inspect(count, atoms) ? objectlist_new_fromatoms(count, atoms, 0) : nullptr;
    if (!list)
        return KERR_GENERIC;
    inspectorparts& parts = *x->parts;
    const ObjectWatch there(x);
    // The change ends while its row and the old objects still exist. Both calls may free the
    // inspector, and then nobody owns the new list, so it is freed here.
    jinspector_endchange(x);
    if (there)
        jdataview_clear(x->table);
    if (!there) {
        object_free(list);
        return KERR_NONE;
    }
    // The map is emptied before the rows are freed, so whatever runs during the freeing finds no
    // row that is half gone. The table was cleared above and no longer refers to them.
    for (const auto& [name, row] : std::exchange(parts.rows, {}))
        object_free(row);
    free_list(x, std::exchange(parts.inner, nullptr));
    free_list(x, std::exchange(parts.inspectees, list));
    jdataview_setcontext(x->table, objectlist_getfirst(list));
    jinspector_makerows(x);
    jinspector_showrows(x);
    return KERR_NONE;
}

// Serves both insets and tells them apart by the attribute's name. The table takes them only as a
// pair, so both are handed over.
static long set_inset(jinspector* x, void* attribute, long count, atom* atoms) {
    if (count < 1)
        return KERR_GENERIC;
    (((_attr*)attribute)->name == "top_inset"_sym ? x->top_inset : x->bottom_inset) =
        (int32_t)atom_getlong(atoms);
    if (x->table)
        jdataview_setrowinset(x->table, x->top_inset, x->bottom_inset);
    return KERR_NONE;
}

// Who is inspected may change them when it is asked to.
template <jinspector::width jinspector::*column>
static long set_width(jinspector* x, void* attribute, long count, atom* atoms) {
    if (count < 1)
        return KERR_GENERIC;
    // The column is the template argument, and the name says which of its three widths is meant:
    // name_minwidth sets `least`, name_maxwidth `most`, name_width `now`. Only the field changes;
    // add_column reads it when the table is made.
    jinspector::width& width = x->*column;
    const char* const name = ((_attr*)attribute)->name->name;
    (strstr(name, "_min")   ? width.least
     : strstr(name, "_max") ? width.most
                            : width.now) = atom_getfloat(atoms);
    return KERR_NONE;
}

// --- Life

static void jinspector_free(jinspector* x) {
    // Owns the parts until the function ends, on each way out. x->parts keeps pointing to them
    // while the box and the table are taken down, since these may still call back.
    const std::unique_ptr<inspectorparts> parts(x->parts);
    if (parts)
        jinspector_endchange(x);
    jbox_free(&x->box);
    // The reader goes before the table and the rows, so that no waiting read_news can run on what
    // is left.
    if (x->reader)
        qelem_free(x->reader);
    if (x->table)
        object_free(std::exchange(x->table, nullptr));
    x->parts = nullptr;
    if (!parts)
        return;
    // Rows are freed only after the table that showed them, and the lists after the rows that were
    // made from them.
    for (const auto& [name, row] : parts->rows)
        object_free(row);
    free_list(x, parts->inner);
    free_list(x, parts->inspectees);
    if (parts->disclosure)
        object_free(parts->disclosure);
}

// Only the program itself says what to inspect: a file can't.
static objectlist* take_inspectees(_dictionary* d) {
    void* list = nullptr;
    if (d && !dictionary_getobject(d, "inspectees"_sym, &list) && list &&
        object_classname(list) == "objectlist"_sym) {
        // Takes the list out of the dictionary without freeing it, so that it has one owner: the
        // inspector.
        dictionary_chuckentry(d, "inspectees"_sym);
        return (objectlist*)list;
    }
    long count = 0;
    atom* atoms = nullptr;
    return d && !dictionary_getatoms(d, "inspectees"_sym, &count, &atoms) &&
                   can_inspect(count, atoms)
               ? objectlist_new_fromatoms(count, atoms, 0)
               : nullptr;
}

// Takes the objects first, as an inspector without any isn't made. Then the order counts:
// defaults, the box, the attributes in the dictionary, the first object's wishes, and only then
// the table and its rows, which read all of these.
static void* jinspector_new(symbol*, long count, atom* atoms) {
    _dictionary* const d = object_dictionaryarg(count, atoms);
    objectlist* const inspectees = take_inspectees(d);
    if (!inspectees) // typed into a box
        error("inspector: no objects to inspect; select one and open its inspector");
    auto* const x = inspectees ? (jinspector*)object_alloc(s_class) : nullptr;
    if (!x) {
        // No inspector owns the list yet, so it is freed here. Once it is in x->parts,
        // object_free(x) takes care of it.
        object_free(inspectees);
        return nullptr;
    }
    x->parts = new inspectorparts;
    x->parts->inspectees = inspectees;
    x->parts->disclosure = dictionary_new();
    x->reader = qelem_new(x, (method)read_news);
    // These are set before attr_dictionary_process and inspector_customize, which may both replace
    // them.
    x->attrname = {60, 450, 120};
    x->name = {100, 550, 160};
    x->value = {100, 450, 180};
    x->rowheight = 24;
    x->clueclass = "inspector"_sym;
    if (jbox_new(&x->box,
                 boxflag_drawfirstin | boxflag_noborder | boxflag_drawinlast | boxflag_growboth |
                     boxflag_highlight,
                 count, atoms)) {
        object_free(x);
        return nullptr;
    }
    x->box.firstin = &x->box.header;
    attr_dictionary_process(x, d);
    void* const first = objectlist_getfirst(inspectees);
    // The last chance to change widths, insets and the like before the columns are built. Only the
    // first object is asked, even when there are several.
    if (const method customize = first ? zgetfn(first, "inspector_customize"_sym) : nullptr)
        customize(first, x);
    make_table(x);
    jinspector_makerows(x);
    show_columns(x);
    jdataview_sortcolumn(x->table, "name"_sym, 1);
    jbox_ready(&x->box);
    return x;
}

static void add_attributes(zubclass* c) {
#define FIELD(name) offsetof(jinspector, name)
    const attributerow rows[] = {
        {.name = "dv",
         .type = "object",
         .flags = ATTR_FLAG_USER_NOSET,
         .offset = FIELD(table),
         .marks = "invisible"},
        {.name = "autosize", .type = "char", .offset = FIELD(autosize)},
        {.name = "boxtarget", .type = "char", .offset = FIELD(boxtarget)},
        {.name = "attrvisible", .type = "char", .offset = FIELD(attrvisible)},
        {.name = "inspectees",
         .type = "atom",
         .flags = ATTR_FLAG_USER_NOSET | ATTR_FLAG_NODICT,
         .get = get_inspectees,
         .set = set_inspectees,
         .marks = "invisible"},
        {.name = "rowheight", .type = "float64", .offset = FIELD(rowheight)},
        {.name = "clueclass", .type = "symbol", .offset = FIELD(clueclass)},
        {.name = "cluelookupattr", .type = "char", .offset = FIELD(cluelookupattr)},
        {.name = "showsaveable", .type = "char", .offset = FIELD(showsaveable)},
        {.name = "objtype", .type = "char", .offset = FIELD(objtype)},
        {.name = "top_inset", .type = "int32", .offset = FIELD(top_inset), .set = set_inset},
        {.name = "bottom_inset", .type = "int32", .offset = FIELD(bottom_inset), .set = set_inset},
        {.name = "savelasttab", .type = "char", .offset = FIELD(savelasttab)},
        {.name = "controller", .type = "object", .offset = FIELD(controller), .marks = "invisible"},
        {.name = "modal", .type = "char", .offset = FIELD(modal)},
    };
    class_addrows(c, rows);
    const struct {
        const char* name;
        long offset;
        attributemethod set;
    } widths[] = {
        {"name", FIELD(name), set_width<&jinspector::name>},
        {"attrname", FIELD(attrname), set_width<&jinspector::attrname>},
        {"value", FIELD(value), set_width<&jinspector::value>},
    };
    // Makes nine attributes, three for each column. The offset is that of the column's struct plus
    // that of the member in it. The joined name is a temporary string, so gensym is used to get
    // characters that last.
    for (const auto& each : widths)
        for (const auto& [suffix, offset] :
             {std::pair<const char*, long>("_minwidth", offsetof(jinspector::width, least)),
              {"_maxwidth", offsetof(jinspector::width, most)},
              {"_width", offsetof(jinspector::width, now)}})
            class_addrow(c, {.name = gensym((std::string(each.name) + suffix).c_str())->name,
                             .type = "float64",
                             .offset = each.offset + offset,
                             .set = each.set});
    for (const auto& [name, offset] :
         {std::pair<const char*, long>("brgba", FIELD(brgba)), {"frgba", FIELD(frgba)}}) {
        // The four numbers lie in the inspector itself at `offset`, and the setter is the one for
        // colors.
        class_addattr(c, attr_offset_array_new(name, "float64"_sym, 4, 0, nullptr,
                                               (method)jgraphics_attr_setrgba, 0, offset));
        class_attr_addattr_parse(c, name, "paint", "char"_sym, 0, "1");
    }
#undef FIELD
}

static void make_class() {
    zubclass* const c =
        boxclass_new<jinspector>("inspector", jinspector_new, jinspector_free, "0. 0. 200. 200.",
                                 0x100000 | boxflag_fontattr | boxflag_colorattr);
    add_attributes(c);
    // Two ways lead to added and deleted attributes: a direct message acts at once, while a
    // notification from an inspected object goes through "notify" and waits for read_news.
    const messagerow messages[] = {
        {"notify", (method)jinspector_notify},
        {"newpatcherview", (method)show_table<jinspector>},
        {"freepatcherview", (method)hide_table<jinspector>},
        {"containersizechange", (method)jdataview_containersizechange},
        {"selectview", (method)jinspector_selectview},
        {"selectcategory", (method)jinspector_selectcategory},
        {"attr_added", (method)jinspector_attr_added},
        {"attr_deleted", (method)jinspector_attr_deleted},
        {"selectedrow", (method)jinspector_selectedrow},
        {"unselected", (method)jinspector_unselected},
        {"editattr", (method)jinspector_editattr},
        {"getselected", (method)get_selected},
    };
    class_addmessages(c, messages);
    jinspector_addcellmessages(c);
    class_register("box"_sym, c);
    s_class = c;
}

void jinspector_initclass() {
    main_thread_only();
    // s_class is set at the end of make_class, so a second call does nothing and the classes are
    // registered once.
    if (s_class)
        return;
    symobj_initclass();
    attreditor_initclass();
    make_class();
    recentattributes_init();
    inspectorcontroller_initclass();
    singleinspector_initclass();
}

// --- Names for titles

symbol* jinspector_objectname(void* x, long inside) {
    main_thread_only();
    // A box can be named by the object in it or by itself; anything that isn't a box is always
    // asked directly.
    void* const named = inside && class_is_box(object_class(x)) ? jbox_get_object(x) : x;
    char name[2048] = "";
    if (const method ask = zgetfn(named, "helpname"_sym))
        ask(named, name);
    if (!strcmp(name, "jbogus")) // nothing was typed yet
        return gensym_tr("empty object");
    // An object that writes no name of its own is called by its class.
    return *name ? gensym(name) : object_classname(named);
}

// Symbols are unique, so comparing pointers compares names. Two sliders give their common name; a
// slider and a dial end the loop at the second with the text for mixed objects, or an empty one if
// asked for. An empty list gives the empty symbol.
symbol* objectlist_objectname(objectlist* x, long inside, long emptyifmixed) {
    main_thread_only();
    symbol* common = nullptr;
    for (long i = 0; i < objectlist_count(x); ++i) {
        symbol* const name = jinspector_objectname(x->objects[i], inside);
        if (common && name != common)
            return emptyifmixed ? ps_ : gensym_tr("multiple objects");
        common = name;
    }
    return common ? common : ps_;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

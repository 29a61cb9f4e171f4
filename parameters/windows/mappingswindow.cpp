// The Mappings window: the mappings of one source type, a row for each, in a window of its own or
// in the sidebar of the patcher's.
#include "graphics/themecolor.h"
#include "kernel/checks.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "parameters/mapping/sources.h"
#include "parameters/windows/windows.h"
#include "patcher/editing/controller.h"
#include "ui/following.h"
#include "ui/tables/jdataview.h"
#include "ui/tables/tablebox.h"
#include "ui/tables/tabletexts.h"
#include "ui/windows/ownercommands.h"
#include "ui/windows/toolwindow.h"
#include "zub/atom.h"
#include "zub/atomtext.h"
#include "zub/class.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/jpatchercontroller.h"
#include "zub/menu.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/patcherview.h"
#include "zub/preferences.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <memory>
#include <vector>

namespace {

using row = _parameter_mapinfo;

// What it shows are copies: the table may change at any time. A row stays as long as its parameter
// has a mapping of the type, so that selection, sorting and scrolling stay, too.
struct parameter_map_window {
    object ob;
    void* obex;
    _parameter_map* maps; // null once the patcher is gone
    object* patcher;      // the window
    // Null until makepatcherview has made one; there is one at a time.
    object* view;
    object* ownerview; // tells when the patcher has another name
    tablebox* table;
    // Tab and line may both be missing, and the window still works.
    object* tab;
    object* line;
    // The rows, the empty text and the chosen tab depend on it. Change it through show_type or
    // tab_chosen, which refill the table.
    symbol* filter; // the type that is shown
    // Kept in the order they came, not in that of the table, which holds their bare addresses. A
    // parameter has at most one row.
    std::vector<std::unique_ptr<row>>* rows;
    // Set by setvalue and used up by the next addsomerows.
    symbol* next; // the parameter to be selected when it comes
    bool editing; // one change at a time
};

zubclass* s_class;
zubclass* s_tableclass;
constexpr double tab_height = 30;

// The order is that of s_columns, as column_of turns a place in that array into a Column. The
// three with menus come last, so that "column >= RELATIVE" finds them.
enum Column {
    ACTIVE,
    TYPE,
    SOURCE,
    PARAMETER,
    MINIMUM,
    MAXIMUM,
    EXPONENT,
    STEPS,
    RELATIVE,
    TRIGGER,
    PICKUP,
};

// One entry for each Column, in the same order. The first string is the name by which the table's
// methods are told the column.
const tablecolumn s_columns[] = {
    {"active", "On", 30, true, false, false},
    {"type", "Type", 50, false, true, false},
    {"source", "Source", 80, true, false, false},
    {"parameter", "Parameter", 100, true, false, false},
    {"min", "Min.", 60, true, false, true},
    {"max", "Max.", 65, true, false, true},
    {"exponent", "Exponent", 75, true, true, true},
    {"steps", "Steps", 50, true, true, true},
    {"relative", "Relative Mode", 115, true, true, true},
    {"trigger", "Trigger Mode", 110, true, true, true},
    {"pickup", "Pickup Mode", 105, true, true, true},
};

// A name that is not in the array gives 11, one past PICKUP, which has no choices and which
// text_in shows as "INVALID".
Column column_of(const symbol* name) {
    // Built at the first call and then kept. Symbols are unique for their text, so pointers can be
    // compared.
    static const auto names = [] {
        std::vector<const symbol*> all;
        for (const tablecolumn& each : s_columns)
            all.push_back(gensym(each.name));
        return all;
    }();
    return Column(std::find(names.begin(), names.end(), name) - names.begin());
}

// The place in a list is the number stored in the mapping: trigger 2 is "Cycle". Another order
// would change what existing mappings show. The texts are not translated yet; callers pass them
// through str_tr.
std::vector<const char*> choices(Column column) {
    switch (column) {
    case RELATIVE:
        return {"Off", "Pad User / Arturia REL 2", "Arturia REL 1", "Arturia REL 3"};
    case TRIGGER:
        return {"Toggle", "Momentary Switch", "Cycle", "Retrigger"};
    case PICKUP:
        return {"Off", "Pickup", "Scale"};
    default:
        return {};
    }
}

} // namespace

// Null as long as the table has no owner, so callers have to test it.
static parameter_map_window* window_of(const tablebox* x) {
    return (parameter_map_window*)x->owner;
}

// --- Cells

static long mode_in(const row* r, Column column) {
    // Anything but RELATIVE and TRIGGER reads the pickup mode, so the answer has a meaning only
    // for the three menu columns.
    return column == RELATIVE ? r->relative : column == TRIGGER ? r->trigger : r->pickup;
}

static std::string text_in(const row* r, Column column) {
    char text[64] = "";
    switch (column) {
    case ACTIVE:
        return r->active ? "1" : "0";
    case TYPE:
        return r->srctype->name;
    case SOURCE:
        // The source is stored under a name of its own, which is turned into a readable one
        // according to its type.
        return parameter_map_readablesrcname_fromsrcname(r->srctype, r->srcname)->name;
    case PARAMETER:
        return r->dstname->name;
    case MINIMUM:
    case MAXIMUM:
    case EXPONENT:
        // Three decimals are for display only: 0.12345 shows as 0.123, while getcellvalue hands
        // out the number unrounded.
        snprintf(text, sizeof(text), "%0.3f",
                 column == MINIMUM   ? r->min
                 : column == MAXIMUM ? r->max
                                     : r->exponent);
        return text;
    case STEPS:
        return std::to_string(r->steps);
    default: {
        const auto names = choices(column);
        const long mode = mode_in(r, column);
        // A stored mode may lie outside the list: trigger 4, where the four names are 0 to 3,
        // gives "INVALID".
        return mode >= 0 && mode < (long)names.size() ? str_tr(names[mode]) : "INVALID";
    }
    }
}

static void getcelltext(tablebox*, symbol* column, const row* r, char* text, long size) {
    put_text(text_in(r, column_of(column)), text, size);
}

// Numbers go out as numbers, and modes as their index, to match the JCELL_MENU_INDEX that
// rowcomponent sets.
static void getcellvalue(tablebox*, symbol* name, const row* r, long* count, atom* value) {
    const Column column = column_of(name);
    *count = 1;
    switch (column) {
    case ACTIVE:
        atom_setlong(value, r->active != 0);
        break;
    case MINIMUM:
        atom_setfloat(value, r->min);
        break;
    case MAXIMUM:
        atom_setfloat(value, r->max);
        break;
    case EXPONENT:
        atom_setfloat(value, r->exponent);
        break;
    case STEPS:
        atom_setlong(value, r->steps);
        break;
    case RELATIVE:
    case TRIGGER:
    case PICKUP:
        atom_setlong(value, mode_in(r, column));
        break;
    default:
        // Type, source and parameter are names, so the text that is shown is also the value.
        atom_setsym(value, gensym(text_in(r, column).c_str()));
    }
}

static void getcellmenu(tablebox*, symbol* column, const row* r, long* count, atom* items,
                        char** enabled, long* ticked) {
    *count = 0;
    *enabled = nullptr;
    // An item's place equals the mode it stands for, so the mode itself can serve as the tick.
    // Columns without choices get no items.
    for (const char* name : choices(column_of(column)))
        atom_setsym(items + (*count)++, gensym(str_tr(name)));
    *ticked = mode_in(r, column_of(column));
}

// The one rule for what may be changed: setvalue refuses by it, while getcelltextcolor and
// rowcomponent make it visible. MAP_PRESS locks exponent and steps, and the relative mode needs
// MAP_VALUE.
static long getcelleditable(tablebox*, symbol* column, const row* r) {
    switch (column_of(column)) {
    case TYPE:
        return 0;
    case EXPONENT:
    case STEPS:
        return !(r->flags & MAP_PRESS);
    case RELATIVE:
        return (r->flags & MAP_VALUE) != 0;
    default:
        return 1;
    }
}

static void getcelltextcolor(tablebox* x, symbol* column, const row* r, _jrgba* color) {
    // Cells that can be edited keep the colour that the table passed in.
    if (!getcelleditable(x, column, r))
        *color = theme_color("inspector_disabled_text"_sym);
}

static void rowcomponent(tablebox* x, symbol* name, const row* r, long* kind, long* options,
                         symbol**) {
    const Column column = column_of(name);
    // The type is never edited, so kind and options stay as the table passed them.
    if (column == TYPE)
        return;
    *kind = column == ACTIVE     ? JCOLUMN_COMPONENT_CHECKBOX
            : column >= RELATIVE ? JCOLUMN_COMPONENT_MENU
                                 : JCOLUMN_COMPONENT_TEXT;
    *options = column >= RELATIVE                        ? JCELL_MENU_INDEX
               : column == SOURCE || column == PARAMETER ? JCELL_TEXT_ONESYMBOL
                                                         : 0;
    // A locked cell keeps its component and is only disabled, so the flag is added to the options
    // instead of replacing them.
    if (!getcelleditable(x, name, r))
        *options |= JCELL_DISABLED;
}

// --- Editing

static symbol* typed_text(long count, atom* atoms) {
    // A single symbol is taken as it stands. Other input is joined into one text: the atoms 1 and
    // foo become the symbol "1 foo". No atoms or a failed conversion give ps_.
    if (count == 1 && atoms->type == ATYPE_SYM)
        return atom_getsym(atoms);
    long size = 0;
    char* text = nullptr;
    symbol* whole = ps_;
    // atom_gettext returns 0 on success. With size 0 and a null pointer it allocates the text
    // itself, which then has to be freed here.
    if (count > 0 && !atom_gettext(count, atoms, &size, &text, 0) && text)
        whole = gensym(text);
    // Kept outside the test above, so that a text is freed after an error, too.
    if (text)
        sysmem_freeptr(text);
    return whole;
}

static long change_option(parameter_map_window* x, const row& before, Column column,
                          const atom* value) {
    // Starts from a full copy, so that the values not being edited go into the update unchanged.
    // The update gets both: the mapping as it was and as it is to be.
    row now = before;
    const long number = atom_getlong(value);
    switch (column) {
    case MINIMUM:
        now.min = atom_getfloat(value);
        break;
    case MAXIMUM:
        now.max = atom_getfloat(value);
        break;
    case EXPONENT:
        now.exponent = atom_getfloat(value);
        break;
    case STEPS:
        // Steps do not go below 0: a typed -3 becomes 0.
        now.steps = std::max(number, 0L);
        break;
    case RELATIVE:
        now.relative = (int32_t)number;
        break;
    case TRIGGER:
        now.trigger = (int32_t)number;
        break;
    // Only PICKUP is left here, as setvalue handles ACTIVE, SOURCE and PARAMETER itself and TYPE
    // cannot be edited.
    default:
        now.pickup = (int32_t)number;
    }
    return parameter_map_doupdate(x->maps, &before, &now);
}

static void setvalue(tablebox* box, symbol* name, row* shown, long count, atom* atoms) {
    parameter_map_window* const x = window_of(box);
    // A change that arrives while another is under way stops here because of x->editing, and so
    // does one for a locked cell.
    if (!x || !x->maps || x->editing || count < 1 || !getcelleditable(box, name, shown))
        return;
    x->editing = true;
    // A copy, because the update may lead to addsomerows, which overwrites or deletes the row
    // behind shown.
    const row before = *shown;
    const Column column = column_of(name);
    // This stays an error if no branch takes the value, as when a symbol arrives for a number
    // column. The cell is then redrawn.
    long result = KERR_GENERIC;
    if (column == ACTIVE) {
        result = parameter_map_doactive(x->maps, &before, atom_getlong(atoms));
    } else if (column == SOURCE || column == PARAMETER) {
        row made;
        // The flag says which end of the mapping the text is for: true for the parameter, false
        // for the source.
        result = parameter_map_updatesrcdst(x->maps, &before, typed_text(count, atoms),
                                            column == PARAMETER, &made);
        // addsomerows tells rows apart by their parameter, so after this change the old row goes,
        // with its selection, and a new one comes. next lets that one be selected.
        if (!result && column == PARAMETER)
            x->next = made.dstname;
    } else if (atoms->type != ATYPE_SYM) {
        result = change_option(x, before, column, atoms);
    }
    x->editing = false;
    // The cell may still show what was typed. After a success, shown is not touched any more, as
    // its row may be gone by then.
    if (result)
        jdataview_redrawcell(box->table, name, shown); // with what it had
}

static void selectedrow(tablebox* box, const row* r) {
    parameter_map_window* const x = window_of(box);
    // The parameter of the selected row becomes the one to learn for. This needs the maps, while
    // the refresh below works without them.
    if (x && x->maps)
        parameter_map_setlearning_forparameter(x->maps->patcher, r->dstname);
    if (x)
        toolwindow_refreshcommands(x->patcher);
}

static void unselected(tablebox* box) {
    // removemap is enabled by the selection, so losing it has to refresh the commands as well.
    if (const parameter_map_window* const x = window_of(box))
        toolwindow_refreshcommands(x->patcher);
}

static void* windata_new(symbol*, long count, atom* atoms) {
    tablebox* const x = tablebox_new(s_tableclass, count, atoms);
    if (!x)
        return nullptr;
    // Both strings name messages of the table's class, added in parameter_map_window_initclass. A
    // new name here has to be changed there, too.
    for (const tablecolumn& each : s_columns)
        tablebox_addcolumn(x, each, "map_rowcomponent", "map_setvalue");
    // This lets removemap take several mappings at once.
    jdataview_setcanselectmultiple(x->table, 1);
    jdataview_setcluegroup(x->table, "mappingswindow");
    return x;
}

// --- Rows

static void addsomerows(parameter_map_window* x, const std::vector<row>* maps) {
    if (!x->table)
        return;
    _jdataview* const table = x->table->table;
    // Within the shown type, a row is known by its parameter alone; its other values may differ
    // from one call to the next.
    const auto now_of = [&](const symbol* name) -> const row* {
        for (const row& each : *maps)
            if (each.srctype == x->filter && each.dstname == name)
                return &each;
        return nullptr;
    };
    auto& rows = *x->rows;
    // Rows taken out of the table wait here until the function ends, so that none is freed while
    // the table is still being changed.
    std::vector<std::unique_ptr<row>> gone;
    // Rows that still have a mapping are overwritten in place and keep their address; the others
    // go. After a change from midi to key, a parameter mapped by both keeps its row, which then
    // holds the key mapping.
    for (auto& each : rows)
        if (const row* const now = now_of(each->dstname)) {
            *each = *now;
            jdataview_redrawrow(table, each.get());
        } else {
            jdataview_deleterow(table, each.get());
            gone.push_back(std::move(each));
        }
    // Each row that was moved to gone has left a null pointer behind.
    std::erase(rows, nullptr);
    long place = 0; // new rows come where their mappings stand: undo brings them back there
    for (const row& each : *maps) {
        // Other types do not count for the place: with A midi, B key and C midi, and midi shown, C
        // belongs at place 1.
        if (each.srctype != x->filter)
            continue;
        const auto shows = [&](const auto& r) { return r->dstname == each.dstname; };
        auto shown = std::find_if(rows.begin(), rows.end(), shows);
        if (shown == rows.end()) {
            // New rows go to the end of the vector, since only the table needs them in order.
            shown = rows.insert(rows.end(), std::make_unique<row>(each));
            jdataview_insertrow(table, place, shown->get());
        }
        if (each.dstname == x->next)
            jdataview_selectcell(table, "parameter"_sym, shown->get());
        ++place;
    }
    // Cleared even if no mapping matched, so that a later refresh does not move the selection.
    x->next = nullptr;
    // Values were overwritten and new rows put in by place, so a sorted table has to be sorted
    // again.
    if (jdataview_getsortcolumn(table))
        jdataview_resort(table);
    toolwindow_refreshcommands(x->patcher);
}

// Fits the text for an empty table to the type, then has the maps update this window. It touches
// no rows itself; that is done in addsomerows.
static void refill(parameter_map_window* x) {
    if (x->table) {
        jdataview_setemptytext(
            x->table->table, str_tr(x->filter == "key"_sym
                                        ? "Switch on Map Keys, click a control and press a key."
                                        : "Switch on Map MIDI, click a control and move a knob."));
        jdataview_repaintforview(x->table->table, x->view);
    }
    if (x->maps)
        parameter_map_updatewindow(x->maps, x);
}

// Gives copies, because deleting mappings may free the very rows that the table points to.
static std::vector<row> selected_rows(const parameter_map_window* x) {
    std::vector<row> all;
    void** const rows = x->table ? jdataview_getselectedrows(x->table->table) : nullptr;
    for (void** each = rows; each && *each; ++each)
        all.push_back(*(const row*)*each);
    if (rows)
        sysmem_freeptr(rows);
    return all;
}

// --- The type that is shown

static const char* tab_of(const symbol* type) {
    // show_type and add_tab both pass this through str_tr, so the name that is looked for is the
    // one on the tab. Any other type goes by its own name.
    return type == "midi"_sym ? "MIDI" : type == "key"_sym ? "Keyboard" : type->name;
}

static void show_type(parameter_map_window* x, symbol* type) {
    // Set before the tab is touched: the tab's change comes back to tab_chosen, which then finds
    // this type already shown and stops.
    x->filter = type;
    atom name;
    atom_setsym(&name, gensym(str_tr(tab_of(type))));
    if (x->tab && object_attr_getsym(x->tab, "activetabname"_sym) != atom_getsym(&name))
        object_method_typed(x->tab, "symbol"_sym, 1, &name, nullptr);
    refill(x);
}

static void tab_chosen(parameter_map_window* x) {
    // The index follows the order in which add_tab names the tabs: 0 is midi, 1 is key.
    symbol* const type = object_attr_getlong(x->tab, "activetab"_sym) ? "key"_sym : "midi"_sym;
    symbol* learned = nullptr;
    if (type == x->filter)
        return;
    x->filter = type;
    refill(x);
    // If mapping is switched on for another type, it moves along: choosing the Keyboard tab during
    // midi mapping turns on key mapping. The first call fills learned, so it has to come before
    // the comparison.
    if (x->maps && parameter_map_ismapping(x->maps->patcher, &learned) && learned != type)
        parameter_map_mappingenabled(x->maps->patcher, type, 1);
}

// --- Commands

static void removemap(parameter_map_window* x) {
    const std::vector<row> rows = selected_rows(x);
    // An empty list stops here. Null in place of a list is what removeallmaps passes to delete
    // them all.
    if (x->maps && !rows.empty())
        parameter_map_dodeletemaps(x->maps, &rows);
}

static void removeallmaps(parameter_map_window* x) {
    if (x->maps)
        parameter_map_dodeletemaps(x->maps, nullptr);
}

static void savemappings(parameter_map_window* x) {
    parameter_map_dosavemappings(x->maps, nullptr);
}

static void loadmappings(parameter_map_window* x) {
    parameter_map_doloadmappings(x->maps, nullptr);
}

// The one in which it lies: a subpatcher's window has its own.
static void closesidebar(parameter_map_window* x) {
    if (x->view)
        object_method(x->view, "closesidebar"_sym);
}

// titleenabler is there for the state that has_focus gives it; running it changes nothing.
static void nothing(parameter_map_window*) {
}

static long has_focus(parameter_map_window* x, symbol* command) {
    // The focus is reported as the command's state. The command itself is enabled at all times,
    // hence the 1 below.
    jmenu_command_setstate(command, x->view && object_method(x->view, "hasfocus"_sym));
    return 1;
}

static void* controller_of(const parameter_map_window* x) {
    return x->maps ? jpatcher_get_controller(x->maps->patcher) : nullptr;
}

// A function run by toolwindow_command gets the window but not the command's name, so the name is
// fixed at compile time, with one function for undo and one for redo.
template <symbol_text command> static void step(parameter_map_window* x) {
    patcherstep_run(controller_of(x), operator""_sym<command>());
}

// Only what was done to mappings: the last step may have been something else in the patcher.
static long can_step(parameter_map_window* x, symbol* command) {
    void* const controller = controller_of(x);
    const auto category = command == "undo"_sym ? jpatchercontroller_topundocategory
                                                : jpatchercontroller_topredocategory;
    // If a box was moved after a mapping changed, the box's step is on top, and undo is disabled
    // here until that step is gone. The controller is tested first, as it may be null.
    return controller && category(controller) == "parameter_map"_sym &&
           patcherstep_isenabled(controller, command);
}

static long has_selection(parameter_map_window* x, symbol*) {
    return x->table && jdataview_has_selection(x->table->table);
}

static long has_maps(parameter_map_window* x, symbol*) {
    // This asks for all types, not only the shown one: with nothing but key mappings, the commands
    // are enabled on an empty MIDI tab, too.
    return x->maps && !parameter_map_getmaps(x->maps, "all"_sym).empty();
}

// --- The window

static void lay_out(parameter_map_window* x) {
    _rect rect{};
    patcherview_get_rect(x->view, &rect);
    // In a view 500 high, the tab takes 0 to 30 and the table the 470 below. The line covers 29 to
    // 31, so it overlaps both by 1.
    const _rect tab{0, 0, rect.width, tab_height}, line{0, tab_height - 1, rect.width, 2},
        table{0, tab_height, rect.width, rect.height - tab_height};
    const std::pair<void*, const _rect*> places[] = {
        {x->tab, &tab}, {x->line, &line}, {x->table, &table}};
    for (const auto& [box, place] : places)
        if (box)
            jbox_set_rect_for_view(box, x->view, place);
}

// Reads x->maps and writes to x->patcher, so neither may be null; window_notify tests both first.
static void set_title(const parameter_map_window* x) {
    const std::string title = toolwindow_titlewithname(format_tr("Mappings in %s"),
                                                       jpatcher_get_name(x->maps->patcher)->name);
    object_attr_setsym(x->patcher, "title"_sym, gensym(title.c_str()));
}

static void window_notify(parameter_map_window* x, symbol*, symbol* message, void* sender,
                          void* data) {
    if (message == "free"_sym) {
        object_detach_byptr(x, sender);
        // The window ends with its patcher or with the maps it shows. This is taken before the
        // loop, which sets those fields to null.
        const bool ends = sender == x->patcher || sender == x->maps;
        // A field that is null here is skipped by window_free, which would otherwise detach from
        // an object that is gone.
        for (object** kept : {&x->patcher, &x->view, &x->ownerview, &x->tab, &x->line,
                              (object**)&x->table, (object**)&x->maps})
            if (*kept == sender)
                *kept = nullptr;
        if (ends) // it may be one of its own messages that closed it
            defer_low(x, (method)object_free, nullptr, 0, nullptr);
    } else if (sender == x->maps && message == "updatewindow"_sym) {
        refill(x);
    } else if (sender == x->maps && message == "updatefilter"_sym) {
        show_type(x, (symbol*)data);
    } else if (message == "attr_modified"_sym && data) {
        const auto* const name = (symbol*)object_method(data, "getname"_sym);
        // The boxes have fixed places for the view, so each change of its size means laying them
        // out again.
        if (sender == x->view && name == "rect"_sym)
            lay_out(x);
        else if (sender == x->tab && name == "activetab"_sym)
            tab_chosen(x);
        else if (sender == x->ownerview && name == "title"_sym && x->maps && x->patcher)
            set_title(x);
    }
}

static void add_tab(parameter_map_window* x) {
    // The heights 29 and 30 are those of lay_out, which places both boxes anew once there is a
    // view.
    x->line = (object*)newobject_sprintf(x->patcher,
                                         "@zubclass rondo.line @patching_rect 0. 29. 600. 2.");
    // The names are in quotes, so that one with a space stays a single word. MIDI has to come
    // first, as tab_chosen goes by the index.
    x->tab = (object*)newobject_sprintf(x->patcher,
                                        "@zubclass tab @patching_rect 0. 0. 600. 30. @fontname "
                                        "\"%s\" @fontsize 11.6 @fontface 1 @tabs \"%s\" "
                                        "\"%s\"",
                                        preferences_getsystemfontname()->name,
                                        str_tr(tab_of("midi"_sym)), str_tr(tab_of("key"_sym)));
    if (x->line) {
        jcolor_linkcolor(x->line, "inspector_headerline"_sym, "linecolor"_sym);
        object_attach_byptr_register(x, x->line, "nobox"_sym);
    }
    if (!x->tab)
        return;
    jbox_bringtofront((_jbox*)x->tab); // its own line lies over the long one
    object_attr_setsym(x->tab, "annotation_name"_sym, gensym(str_tr("View Selector")));
    object_attr_setsym(x->tab, "annotation"_sym,
                       gensym(str_tr("Use this tab to filter the mappings you are viewing")));
    jcolor_linkcolor(x->tab, "toolbar_enabled_off"_sym, "tabcolor"_sym);
    jcolor_linkcolor(x->tab, "inspector_tab"_sym, "htabcolor"_sym);
    // Done before the tab is heard, so that this first choice does not arrive in tab_chosen.
    object_attr_setlong(x->tab, "activetab"_sym, x->filter == "key"_sym);
    object_attach_byptr_register(x, x->tab, "nobox"_sym);
}

// Fails only without a patcher or a table. What was made until then is left to window_free, which
// runs when window_new frees the object.
static bool make_patcher(parameter_map_window* x) {
    x->patcher = toolwindow_newpatcher({600, 100, 800, 500}, "", "mappings");
    if (!x->patcher)
        return false;
    set_title(x);
    // Fills x->ownerview and listens to it, so that a new title of the patcher leads to set_title.
    object_follow(x, x->ownerview, jpatcher_get_firstview(x->maps->patcher));
    object_attach_byptr_register(x, x->patcher, "nobox"_sym);
    x->table = toolwindow_addtable(x->patcher, "parameter_map_windata", {0, 30, 600, 570});
    if (x->table) {
        // window_of finds the window through this and gives null before it is set.
        object_attr_setobj(x->table, "owner"_sym, x);
        object_attach_byptr_register(x, x->table, "nobox"_sym);
    }
    add_tab(x);
    return x->table != nullptr;
}

// For a sidebar, or with a window of its own.
static void* makepatcherview(parameter_map_window* x, long insidebar) {
    if (!x->patcher)
        return nullptr;
    // The earlier view goes first, as lay_out and the notifications deal with one view only.
    object_freefollowed(x, x->view);
    if (!insidebar)
        object_attr_setsym(x->patcher, "toolbarid"_sym, "mappings_notitle"_sym);
    object_follow(x, x->view, toolwindow_newview(x->patcher, x, insidebar != 0));
    if (!x->view)
        return nullptr;
    lay_out(x);
    // window_new asks for no rows, so the table is filled here, once the view exists and the boxes
    // have their places.
    refill(x);
    return x->view;
}

static void* getmappedpatcher(parameter_map_window* x) {
    return x->maps ? x->maps->patcher : nullptr;
}

static void* window_new(_parameter_map* maps) {
    auto* const x = maps ? (parameter_map_window*)object_alloc(s_class) : nullptr;
    if (!x)
        return nullptr;
    x->maps = maps;
    x->rows = new std::vector<std::unique_ptr<row>>;
    x->filter = "midi"_sym;
    symbol* learned = nullptr;
    // While mapping is on, the window opens with the type being learned. Otherwise it is midi,
    // unless only key has mappings: 0 for midi and 3 for key open the Keyboard tab.
    if (parameter_map_ismapping(maps->patcher, &learned))
        x->filter = learned;
    else if (!parameter_map_domapcount_forsource(maps, "midi"_sym) &&
             parameter_map_domapcount_forsource(maps, "key"_sym))
        x->filter = "key"_sym;
    object_attach_byptr_register(x, maps, "nobox"_sym);
    if (make_patcher(x))
        return x;
    // This runs window_free, which detaches from the maps and frees whatever make_patcher had
    // made.
    object_free(x);
    return nullptr;
}

static parameter_map_window* kept_by(_parameter_map* maps) {
    // Stays null if the maps have no window stored under this name.
    void* known = nullptr;
    object_obex_lookup(maps, "##mappingswindow##"_sym, &known);
    return (parameter_map_window*)known;
}

static void window_free(parameter_map_window* x) {
    // Only if this very window is stored there: the entry of another one has to stay. It comes
    // before the loop, which sets x->maps to null.
    if (x->maps && kept_by(x->maps) == x)
        object_obex_chuck(x->maps, "##mappingswindow##"_sym);
    // The list is built before the first detach, so all six fields are null by then and a late
    // message finds nothing to work on.
    for (object* heard :
         {(object*)std::exchange(x->maps, nullptr), std::exchange(x->view, nullptr),
          std::exchange(x->ownerview, nullptr), std::exchange(x->tab, nullptr),
          std::exchange(x->line, nullptr), (object*)std::exchange(x->table, nullptr)})
        if (heard)
            object_detach_byptr(x, heard);
    object_freefollowed(x, x->patcher);
    // The rows go after the patcher, whose table holds their addresses.
    delete x->rows;
}

// --- Opening

void* parameter_map_showmappings(void* patcher) {
    main_thread_only();
    // This makes the window object but no view. makepatcherview does that, either for a sidebar or
    // for a window of its own.
    return window_new(parameter_map_frompatcher(patcher, 1));
}

void parameter_map_window_initclass() {
    if (s_class)
        return;
    // The table calls its methods by these names. The two that start with "map_" are those that
    // windata_new gives to its columns.
    s_tableclass = tablebox_newclass("parameter_map_windata", (method)windata_new,
                                     {
                                         {"getcelltext", (method)getcelltext},
                                         {"getcellvalue", (method)getcellvalue},
                                         {"getcellmenu", (method)getcellmenu},
                                         {"getcelleditable", (method)getcelleditable},
                                         {"getcelltextcolor", (method)getcelltextcolor},
                                         {"map_rowcomponent", (method)rowcomponent},
                                         {"map_setvalue", (method)setvalue},
                                         {"selectedrow", (method)selectedrow},
                                         {"unselected", (method)unselected},
                                         {"notify", (method)jbox_notify},
                                     });
    zubclass* const c = class_new("parameter_map_window", (method)window_new, (method)window_free,
                                  sizeof(parameter_map_window), nullptr, ATYPE_CANT, 0);
    class_obexoffset_set(c, offsetof(parameter_map_window, obex));
    const messagerow messages[] = {
        {"addsomerows", (method)addsomerows},
        {"notify", (method)window_notify},
        {"getviewer", (method)table_of<parameter_map_window>},
        {"getpatcherview", (method)view_of<parameter_map_window>},
        {"getmappedpatcher", (method)getmappedpatcher},
        {"makepatcherview", (method)makepatcherview},
        {"updatecommand", (method)owner_updatecommand},
    };
    class_addmessages(c, messages);
    using window = parameter_map_window;
    // Pairs each command with the test that enables it, so a new command needs one row here and no
    // call of its own.
    const struct {
        const char* name;
        method run, enabled;
    } commands[] = {
        {"removemap", (method)toolwindow_command<window, removemap>, (method)has_selection},
        {"removeallmaps", (method)toolwindow_command<window, removeallmaps>, (method)has_maps},
        {"savemappings", (method)toolwindow_command<window, savemappings>, (method)has_maps},
        {"loadmappings", (method)toolwindow_command<window, loadmappings>,
         (method)toolwindow_always},
        {"closesidebar", (method)toolwindow_command<window, closesidebar>,
         (method)toolwindow_always},
        {"titleenabler", (method)toolwindow_command<window, nothing>, (method)has_focus},
        {"undo", (method)toolwindow_command<window, step<"undo">>, (method)can_step},
        {"redo", (method)toolwindow_command<window, step<"redo">>, (method)can_step},
    };
    for (const auto& each : commands)
        class_addcommand(c, each.run, each.enabled, nullptr, each.name);
    class_register("nobox"_sym, c);
    // Set at the end, so that the test at the top turns away a second call only once the class is
    // registered.
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

/*
 * Fills a table with the parameters of one hub, a row for each parameter that fits the search and
 * a column for each entry of s_columns, and writes edited cells back. The table asks for text,
 * values, menus and states of cells through the messages registered in parameterstable_initclass,
 * and these are answered from the parameter's attributes. Edits arrive in setvalue and go to the
 * controller of the patcher around the object, or to the object itself for the tool menu. Rows
 * then follow what the hub sends to table_notify. The hub has to be set with
 * parameterstable_follow first, since searching, enabling and notifying look it up in the table.
 */
#include "parameters/windows/parameterstable.h"

#include "graphics/themecolor.h"
#include "kernel/attributes/attributes.h"
#include "kernel/attributes/attributevalue.h"
#include "kernel/containers/dictionary.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/class.h"
#include "kernel/object/patcheraround.h"
#include "kernel/object/symbol_literal.h"
#include "parameters/parameters.h"
#include "parameters/valueof.h"
#include "patcher/editedmark.h"
#include "patcher/editing/controller.h"
#include "patcher/fields.h"
#include "patcher/functions.h"
#include "ui/console/reveal.h"
#include "ui/tables/jdataview.h"
#include "ui/tables/tabletexts.h"
#include "view/patcherview.h"
#include "view/reveal.h"
#include "zub/atomtext.h"
#include "zub/jgraphics.h"
#include "zub/jpatcher.h"
#include "zub/registry.h"
#include "zub/translation.h"

#include <algorithm>
#include <cstring>
#include <string_view>

namespace {

// The box comes first so that a tablebox* can be cast to this type and back. The class is made
// with the size of this struct, which leaves room for the two fields behind the box.
struct parameterstable {
    tablebox box;
    // It is compared with the patchers of parameters that are in the hub and never dereferenced.
    const void* changed; // the patcher in which something was edited last; it may be gone
    symbol* searched;    // what names have to hold to be shown; null or empty: nothing
};

// Decides two things: which component a cell gets in rowcomponent, and how setvalue converts what
// was entered. ATOMS passes the atoms on as they are, while the kinds from CHECKBOX to MENU, apart
// from ATOMS, are reduced to one atom.
enum Kind { TOOL, CHECKBOX, ATOMS, INTEGER, NUMBER, TEXT, MENU };

struct column {
    const char *name, *label;
    // A narrowest of 0 leaves the table's own minimum in place. A column sizes itself if widest
    // exceeds width, so 130/0/9999 does and 24/24/24 stays fixed.
    long width, narrowest, widest; // 0: as the table likes it
    // For a cell without a value, getcellvalue gives 0 if the column is numeric and the symbol
    // "empty" if not.
    bool shown, sortable, numeric;
    Kind kind;
};

// In the order of the settings that people look for first.
const column s_columns[] = {
    {"tool", "", 24, 24, 24, true, false, false, TOOL},
    {"parameter_order", "#", 35, 0, 9999, true, true, true, INTEGER},
    {"parameter_linknames", "L", 24, 24, 24, false, false, true, CHECKBOX},
    {"parameter_longname", "Name", 130, 0, 9999, true, true, false, ATOMS},
    {"parameter_scriptname", "Scripting Name", 120, 0, 9999, false, true, false, ATOMS},
    {"parameter_shortname", "Short Name", 100, 0, 9999, true, true, false, ATOMS},
    {"parameter_type", "Type", 60, 0, 9999, true, true, false, MENU},
    {"parameter_range", "Range", 90, 0, 9999, true, true, false, ATOMS},
    {"parameter_modmode", "Mod Mode", 80, 0, 9999, false, true, false, MENU},
    {"parameter_modrange", "Mod Range", 80, 0, 9999, false, true, false, ATOMS},
    {"parameter_invisible", "Visibility", 150, 0, 9999, true, true, false, MENU},
    {"parameter_unitstyle", "Unit Style", 110, 0, 9999, true, true, false, MENU},
    {"parameter_units", "Custom Units", 90, 0, 9999, false, true, false, TEXT},
    {"parameter_exponent", "Exponent", 75, 0, 9999, false, true, false, NUMBER},
    {"parameter_steps", "Steps", 60, 0, 9999, false, true, true, INTEGER},
    {"parameter_speedlim", "Speedlim", 75, 0, 9999, false, true, true, NUMBER},
    {"parameter_defer", "D", 24, 24, 24, false, false, true, CHECKBOX},
    {"parameter_annotation_name", "Info Title", 100, 20, 9999, false, true, false, TEXT},
    {"parameter_info", "Info", 100, 20, 9999, false, true, false, TEXT},
    {"parameter_initial_enable", "I", 24, 24, 24, true, false, true, CHECKBOX},
    {"parameter_initial", "Initial Value", 95, 0, 9999, true, true, true, ATOMS},
    {"parameter_liveval", "Lin Value", 75, 0, 9999, false, true, true, NUMBER},
    {"parameter_maxval", "Value", 100, 0, 9999, true, true, true, ATOMS},
};

// Compares the characters, so the symbol passed in has to spell the name exactly. An unknown name
// gives null, which the callers check for.
const column* column_of(const symbol* name) {
    for (const column& each : s_columns)
        if (!strcmp(each.name, name->name))
            return &each;
    return nullptr;
}

// What the numbers of these settings stand for. For those of the units see names_of.
struct choice {
    // The names are a run in s_param_syms that starts at first, so number n of the setting is at
    // first + n.
    int setting, first, count;
};
// With a count of 5, parameter_type has the numbers 0 to 4, and 0 is the name at PARAM_Float_111.
// A new name within a run shifts the numbers after it.
const choice s_choices[] = {
    {PARAM_parameter_type, PARAM_Float_111, 5},
    {PARAM_parameter_modmode, PARAM_None, 5},
    {PARAM_parameter_invisible, PARAM_Automated_and_Stored, 3},
};

// In the order of their numbers, but for "Native (Type)", which is the last.
std::vector<symbol*> names_of(const symbol* setting) {
    // Stays empty for a setting without fixed choices. That is how text_of, getcellvalue and
    // getcellmenu tell the menu settings from the others.
    std::vector<symbol*> names;
    if (setting == param_sym(parameter_unitstyle)) {
        // Needs the symbols from PARAM_Int to PARAM_Custom to stand side by side, in the order of
        // the unit numbers.
        for (int i = PARAM_Int; i <= PARAM_Custom; ++i)
            names.push_back(s_param_syms[i]);
        names.push_back(param_sym(Native_Type));
        return names;
    }
    for (const choice& each : s_choices)
        if (setting == s_param_syms[each.setting])
            for (int i = 0; i < each.count; ++i)
                names.push_back(s_param_syms[each.first + i]);
    return names;
}

zubclass* s_class;
// order_sort gets two rows and nothing else, so the direction has to reach it through this
// variable, which sortdata fills.
jdataview_sortdata s_sort; // while the rows are being sorted

} // namespace

// --- Cells

static bool shows(const param_object* p, symbol* setting) {
    // A numeric parameter shows all its settings. Another one needs an owner, and then shows the
    // few that are listed below.
    if (is_numeric(p))
        return true;
    if (!p->owner)
        return false;
    for (const int each :
         {PARAM_parameter_longname, PARAM_parameter_order, PARAM_parameter_linknames,
          PARAM_parameter_maxval, PARAM_parameter_initial_enable, PARAM_parameter_initial})
        if (setting == s_param_syms[each])
            return true;
    // A blob shows its short name and its visibility as well; the remaining types that are not
    // numeric do not.
    return p->type == PARAMETER_TYPE_BLOB &&
           (setting == param_sym(parameter_shortname) || setting == param_sym(parameter_invisible));
}

static std::string entries_in(const param_object* p, _dictionary* d) {
    long count = dictionary_getentrycount(d);
    // For a pattrstorage the slots count, which lie two dictionaries deeper, not the keys at the
    // top.
    if (object_classname_compare(p->owner, "pattrstorage"_sym))
        count = dictionary_getentrycount(
            dictionary_in(dictionary_in(d, "pattrstorage"_sym), "slots"_sym));
    // A count of 1 gives "1 entry", while 0 and 3 give "0 entries" and "3 entries".
    return count == 1 ? "1 entry" : std::to_string(count) + " entries";
}

static std::string text_of(param_object* p, symbol* setting) {
    // The setting holds a number and the cell shows the name at that position. A number outside
    // the list, such as 5 with five names, gives an empty cell instead of a read past the end.
    if (const auto names = names_of(setting); !names.empty()) {
        const long number = object_attr_getlong(p, setting);
        // The type is named even where shows() says no, so that a row without other values still
        // tells what it is.
        return (is_numeric(p) || shows(p, setting) || setting == param_sym(parameter_type)) &&
                       number >= 0 && number < (long)names.size()
                   ? names[number]->name
                   : "";
    }
    if (!shows(p, setting))
        return "";
    const AttributeValue value(p, setting);
    const bool other = !is_numeric(p);
    // A parameter that is not numeric says "empty" when it has no value, and a numeric one leaves
    // the cell blank.
    if (value.count < 1)
        return other ? "empty" : "";
    // An object atom without an object counts as empty too. This has to be settled before the
    // pointer is taken for a dictionary below.
    if (other && value.atoms->type == ATYPE_OBJ && !value.atoms->value.as_obj)
        return "empty";
    if (other && atomisdictionary(value.atoms))
        return entries_in(p, (_dictionary*)value.atoms->value.as_obj);
    long size = 0;
    char* text = nullptr;
    std::string all;
    // A result of 0 means success. The text is allocated by the call, as size and pointer start at
    // zero, so it is copied into the string before it is freed.
    if (!atom_gettext(value.count, value.atoms, &size, &text, ATOM_GETTEXT_SYM_NO_QUOTE) && text)
        all = text;
    sysmem_freeptr(text);
    return all;
}

static void getcelltext(tablebox*, symbol* column, param_object* p, char* text, long size) {
    // The tool cell has no text because tool_paint draws it.
    put_text(column == "tool"_sym ? "" : text_of(p, column), text, size);
}

static void getcellvalue(tablebox*, symbol* name, param_object* p, long* count, atom* value) {
    // On entry count is the room in the caller's array, and on return the number of atoms written.
    // Room for one atom is assumed even if 0 comes in.
    const long room = std::max(*count, 1L);
    const column* const c = column_of(name);
    *count = 1;
    // Set before the early returns, so an unknown column, the tool and a numeric column with
    // nothing to show all yield 0.
    atom_setlong(value, 0);
    if (!c || c->kind == TOOL)
        return;
    if (!names_of(name).empty()) {
        // Gives the name and not the number, which is also the form in which setvalue gets a
        // choice back.
        atom_setsym(value, gensym(text_of(p, name).c_str()));
        return;
    }
    if (shows(p, name)) {
        const AttributeValue all(p, name);
        if (all.count > 0 && atomisdictionary(all.atoms)) {
            // A dictionary is given as its text, such as "3 entries", and not as an object.
            atom_setsym(value, gensym(text_of(p, name).c_str()));
            return;
        }
        // Other object atoms are not handed out. Those cells fall through to the default at the
        // end.
        if (all.count > 0 && all.atoms->type != ATYPE_OBJ) {
            *count = std::min(all.count, room);
            // Copies no more than fits: a value of 4 atoms with room for 2 yields the first 2.
            std::copy_n(all.atoms, *count, value);
            return;
        }
    }
    if (!c->numeric)
        atom_setsym(value, "empty"_sym);
}

static void toolmenu(const param_object* p, long* count, atom* items, char* enabled) {
    // The positions are the item numbers that use_tool receives, so this order and its enum have
    // to change together.
    constexpr const char* names[] = {"Reveal in Patcher", "-", "Set to Initial Value",
                                     "Update Initial Value"};
    // One entry per name, in the same order. An initial value can be restored if there is one, and
    // the separator is never enabled.
    const bool can[] = {true, false, has_initial(p), true};
    for (const char* name : names) {
        // The count is the index as well, so it may go up only after the flag has been read and
        // written.
        enabled[*count] = can[*count];
        atom_setsym(items + (*count)++, gensym(*name == '-' ? name : str_tr(name)));
    }
}

static void getcellmenu(tablebox*, symbol* setting, param_object* p, long* count, atom* items,
                        char** enabled, long* ticked) {
    // For the tool this list is empty, and the 4 added to the size below then make room for the
    // tool's four items.
    const auto names = names_of(setting);
    *count = 0;
    *ticked = -1;
    const bool tool = setting == "tool"_sym;
    *enabled = tool || !names.empty() ? (char*)sysmem_newptr((long)names.size() + 4) : nullptr;
    // Reached with null by columns without a menu, and also when memory runs out. The count is
    // then 0 and nothing is ticked.
    if (!*enabled)
        return;
    if (tool)
        return toolmenu(p, count, items, *enabled);
    // The setting itself may say which of its values are possible now.
    void* const valueof = param_object_get_valueof(p);
    long known = 0;
    atom* possible = nullptr;
    // The type is not asked for, since type_enable decides it in the loop.
    if (valueof && setting != param_sym(parameter_type))
        object_attr_getenumenabled(valueof, setting, &known, &possible);
    for (long i = 0; i < (long)names.size(); ++i) {
        // Items beyond what the setting reported stay possible. With 3 flags for 5 names, the last
        // two are enabled, and without an answer known is 0 and all of them are.
        bool can = i >= known || atom_getlong(possible + i);
        // A type_enable of 1 allows the types other than blob and file, 2 allows blob as well, 3
        // allows blob alone and 0 nothing. File can't be chosen here at all.
        if (setting == param_sym(parameter_type))
            can = i == PARAMETER_TYPE_BLOB   ? p->type_enable >= 2
                  : i == PARAMETER_TYPE_FILE ? false
                                             : p->type_enable != 0 && p->type_enable != 3;
        (*enabled)[i] = can;
        // Items are added in the order of their numbers, so the setting's own number can serve as
        // the index of the ticked one.
        atom_setsym(items + (*count)++, names[i]);
    }
    sysmem_freeptr(possible);
    *ticked = object_attr_getlong(p, setting);
}

static long getcelleditable(tablebox* x, symbol* setting, param_object* p) {
    // The tool stays usable whatever the parameter permits, and a disabled table blocks that as
    // well. Colour, component and enabling of cells rely on this one answer.
    return !x->disabled && (setting == "tool"_sym || param_object_display_enabled(p, setting));
}

static void getcelltextcolor(tablebox* x, symbol* setting, param_object* p, _jrgba* color) {
    if (!getcelleditable(x, setting, p))
        *color = theme_color("inspector_disabled_text"_sym);
}

static void rowcomponent(tablebox* x, symbol* name, param_object* p, long* kind, long* options,
                         symbol**) {
    // The tool menu reports an index, which use_tool reads as a number. The other menus report the
    // chosen name, which number_of turns back into its number.
    const column* const c = column_of(name);
    if (!c)
        return;
    *kind = c->kind == TOOL || c->kind == MENU ? JCOLUMN_COMPONENT_MENU
            : c->kind == CHECKBOX              ? JCOLUMN_COMPONENT_CHECKBOX
                                               : JCOLUMN_COMPONENT_TEXT;
    *options = c->kind == TOOL   ? JCELL_MENU_INDEX | JCELL_MENU_PLAIN
               : c->kind == TEXT ? JCELL_TEXT_ONESYMBOL
                                 : 0;
    // The tool counts as editable even for a bogus parameter, so that case has to be tested
    // separately.
    if (!getcelleditable(x, name, p) || (c->kind == TOOL && p->bogus))
        *options |= JCELL_DISABLED;
}

static void cellclue(tablebox*, symbol* column, void*, const char** title, const char** text,
                     long* ismessage, long*) {
    *title = "paramswindow"_sym->name;
    *text = column->name;
    *ismessage = 1;
}

static void columnclue(tablebox* x, _jcolumn* column, void*, const char** title, const char** text,
                       long* ismessage) {
    // Only fills the parameter that cellclue expects; its value is not used.
    long kind;
    cellclue(x, jcolumn_getname(column), nullptr, title, text, ismessage, &kind);
}

// A disc with a p, grey while the box is gone.
static void tool_paint(tablebox*, void* view, symbol*, const param_object* p, long, long,
                       double width, double) {
    t_jgraphics* const g = patcherview_get_jgraphics(view);
    const _jrgba gone{0.5, 0.5, 0.5, 1}, here{61 / 255., 164 / 255., 181 / 255., 1},
        white{1, 1, 1, 1};
    constexpr double size = 13;
    constexpr long left = 1, top = 8;
    jgraphics_set_source_jrgba(g, p->bogus ? &gone : &here);
    // Both coordinates come from the width. In the column of 24 the disc starts at 4 and ends at
    // 17, across and down.
    jgraphics_ellipse(g, width / 2 - 8, width / 2 - 8, size, size);
    jgraphics_fill(g);
    t_jfont* const font = jfont_create_from_zubfont("Arial", 3, 10);
    t_jtextlayout* const layout = jtextlayout_create();
    // The text area is 20 by 20 and, at a width of 24, starts at 7 across and 2 down, which puts
    // the letter over the disc.
    jtextlayout_set(layout, "p", font, width / 2 - 5, width / 2 - 10, 20, 20, left | top,
                    TEXTLAYOUT_ONELINE);
    jtextlayout_settextcolor(layout, &white);
    jtextlayout_draw(layout, g);
    // Layout and font are made anew for each cell that is painted, so both have to be released
    // here.
    jtextlayout_destroy(layout);
    jfont_destroy(font);
}

// --- Sorting by order

static void sortdata(tablebox*, symbol*, const jdataview_sortdata* sort) {
    // Without sort data the copy goes back to its defaults, so no old direction remains.
    s_sort = sort ? *sort : jdataview_sortdata{};
}

// The table calls it as a plain comparison.
static long order_sort(const param_object* a, const param_object* b) {
    // Swapping the two rows reverses the result, which is how the other direction is reached.
    return s_sort.direction ? param_hub_param_sort_byorder(a, b)
                            : param_hub_param_sort_byorder(b, a);
}

// --- Editing

// What was changed here. Of a subpatcher with a file of its own, the patcher around it keeps it.
static void tell_patcher(param_object* p) {
    void* const patcher = patcher_around(p->owner);
    if (!patcher)
        return;
    // The walk goes outward from the object's patcher and stops before the keeper. If a patcher B
    // on the way has a folder, the keeper is marked as changed. If the object lies in the keeper
    // itself, the loop does not run and nothing is marked here.
    auto* const keeper = jpatcher_get_hubholder(patcher);
    bool apart = false;
    for (auto* x = (_jpatcher*)patcher; x && x != keeper; x = jpatcher_getparentpatcher(x))
        apart |= jpatcher_folder(x) != 0;
    if (apart)
        jpatcher_set_dirty(keeper, 1);
}

static void use_tool(param_object* p, long item) {
    // Same positions as in toolmenu. An item of -1, which setvalue passes for an empty edit,
    // matches none of them and does nothing.
    enum { REVEAL, SEPARATOR, SET_INITIAL, UPDATE_INITIAL };
    if (!p->owner)
        return;
    if (item == REVEAL)
        reveal_object(p->owner);
    else if (item == SET_INITIAL && has_initial(p))
        object_attr_setvalueof(p->owner, param_sym(valueof), p->initial->ac, p->initial->av);
    // Only a new initial value changes what is stored with the patcher, so the other items end
    // here.
    if (item != UPDATE_INITIAL)
        return;
    // With the initial value already on, setting it on again would not be a change, so the present
    // value is taken over explicitly.
    if (p->initial_enable)
        object_parameter_current_to_initial(p->owner);
    else // which takes the present value, too
        object_attr_setlong(p, param_sym(parameter_initial_enable), 1);
    if (void* const box = object_parameter_getbox(p->owner))
        jbox_storedbyhand((_jbox*)box);
    tell_patcher(p);
}

// The reverse of names_of: the third name gives 2. A name that isn't in the list gives the native
// unit style for units and 0 for the other settings.
static long number_of(symbol* setting, const atom* name) {
    const auto names = names_of(setting);
    const auto found = std::find(names.begin(), names.end(), atom_getsym(name));
    return found != names.end()                        ? found - names.begin()
           : setting == param_sym(parameter_unitstyle) ? (long)UNITS_NATIVE
                                                       : 0;
}

static bool is_word(long count, const atom* atoms) { // not "50 Hz", nor an emptied cell
    // Only the first atom is looked at. "50 Hz" starts with a number and passes as 50, while
    // "loud" is a word.
    return count > 0 && atoms->type == ATYPE_SYM && atoms->value.as_sym != ps_;
}

// Words that would become 0.
static bool is_refused(const column& c, param_object* p, long count, const atom* atoms) {
    if (!is_word(count, atoms))
        return false;
    // These columns convert to a number, so "loud" would silently overwrite the old value.
    if (c.kind == INTEGER || c.kind == NUMBER)
        return true;
    const std::string_view name = c.name;
    // Here words can be meant as values, so the parameter itself is asked whether they name one.
    if (name == "parameter_initial" || name == "parameter_maxval")
        return param_object_isnovalue(p, count, atoms);
    // A float or int range is made of numbers. For the other types words are let through.
    const bool plain = p->type == PARAMETER_TYPE_FLOAT || p->type == PARAMETER_TYPE_INT;
    return plain && (name == "parameter_range" || name == "parameter_modrange");
}

// The box has this text, too, and a parameter follows its box.
static bool clear_shared_text(void* controller, param_object* p, const symbol* setting) {
    // Two settings have a counterpart on the box: parameter_info is its annotation, and
    // parameter_annotation_name its annotation_name.
    symbol* const attribute = setting == param_sym(parameter_info) ? common_sym(annotation)
                              : setting == param_sym(parameter_annotation_name)
                                  ? "annotation_name"_sym
                                  : nullptr;
    // False tells setvalue to write to the parameter as usual. True means that the box's attribute
    // was emptied instead and that the edit is finished.
    if (!attribute || !p->owner || !object_attr_get(p->owner, attribute))
        return false;
    atom owner, none;
    atom_setobj(&owner, p->owner);
    atom_setsym(&none, ps_);
    jpatchercontroller_setattr(controller, 1, &owner, attribute, -1, 1, &none);
    return true;
}

static void setvalue(tablebox* x, symbol* setting, param_object* p, long count, atom* atoms) {
    const column* const c = column_of(setting);
    if (!c || x->disabled)
        return;
    // Tested before anything is looked up or written, so a refused entry leaves the parameter and
    // the changed patcher as they were.
    if (is_refused(*c, p, count, atoms)) {
        jdataview_redrawcell(x->table, setting, p); // with what it had
        return;
    }
    // The tool works on the object directly, so it comes before the search for a controller and
    // does without one.
    if (c->kind == TOOL)
        return use_tool(p, count > 0 ? atom_getlong(atoms) : -1);
    // Without a patcher or its controller the edit is dropped, and changed keeps the patcher it
    // had.
    void* const patcher = patcher_around(p->owner);
    void* const controller = patcher ? jpatcher_get_controller(patcher) : nullptr;
    if (!controller)
        return;
    ((parameterstable*)x)->changed = patcher;
    atom one;
    // Stands for an emptied cell, so that the conversions below have an atom to read: a checkbox,
    // integer or number then becomes 0.
    const atom none{ATYPE_LONG, {0}};
    const atom* const value = count > 0 ? atoms : &none;
    switch (c->kind) {
    case CHECKBOX:
    case INTEGER:
        // A number with a unit loses the unit here: "50 Hz" arrives as two atoms and the first,
        // 50, is kept.
        atom_setlong(&one, atom_getlong(value));
        break;
    case NUMBER:
        atom_setfloat(&one, atom_getfloat(value));
        break;
    case MENU:
        atom_setlong(&one, number_of(setting, value));
        break;
    case TEXT:
        atom_setsym(&one, param_object_textof(count, atoms));
        // An emptied text may have to be cleared on the box. If only the parameter were emptied,
        // it would take the box's text again.
        if (one.value.as_sym == ps_ && clear_shared_text(controller, p, setting))
            return;
        break;
    default:
        // Ranges, names and values can have several atoms, so they go out whole and skip the call
        // for a single atom below. The parameter is addressed by the long name it has before the
        // edit.
        jpatchercontroller_setparameterattr(controller, p->longname, setting, count, atoms);
        tell_patcher(p);
        return;
    }
    jpatchercontroller_setparameterattr(controller, p->longname, setting, 1, &one);
    tell_patcher(p);
}

static void selectedrow(tablebox*, const param_object* p) {
    void* owner = p->owner;
    if (owner) // the table stays in front
        object_show_ifvisible(1, &owner, nullptr);
}

// --- Rows

static void enable(tablebox* x, param_object* p) {
    // The row goes by the table and by bogus, the cells by getcelleditable. It has to run again
    // after a change to something these depend on, which hear_setting and
    // parameterstable_setdisabled see to.
    jdataview_enablerow(x->table, p, !x->disabled && !p->bogus);
    for (const column& each : s_columns)
        if (each.kind != TOOL)
            jdataview_enablecell(x->table, gensym(each.name), p,
                                 getcelleditable(x, gensym(each.name), p));
}

static void show(tablebox* x, std::vector<param_object*> parameters) {
    jdataview_clear(x->table);
    // An empty vector may have no array to pass, so nothing is added then.
    if (!parameters.empty())
        jdataview_addrows(x->table, (long)parameters.size(), (void**)parameters.data());
    // Rows have to be in the table before they can be enabled, hence a second pass.
    for (param_object* p : parameters)
        enable(x, p);
    // The rows were added in the order of the hub. A result of 0 means that no column is sorted,
    // and that order stays.
    if (jdataview_getsortcolumn(x->table))
        jdataview_resort(x->table);
}

static param_hub* hub_of(const tablebox* x) {
    void* hub = nullptr;
    // Gives null before parameterstable_follow and again after the hub was freed, so callers have
    // to test for it.
    object_obex_lookup((void*)x, param_sym(_parameter_hub), &hub);
    return (param_hub*)hub;
}

void* parameterstable_patcher(tablebox* x) {
    param_hub* const hub = hub_of(x);
    if (!hub)
        return nullptr;
    // Prefers the patcher edited last, but returns it only if a parameter of the hub still lies in
    // it. That way a pointer to a closed patcher is never handed out.
    for (const param_object* const p : param_hub_parameters(hub))
        if (void* const patcher = patcher_around(p->owner);
            patcher && patcher == ((const parameterstable*)x)->changed)
            return patcher;
    // Otherwise the first selected row decides. The list ends with null, so an empty one yields no
    // row.
    void** const rows = jdataview_getselectedrows(x->table);
    const auto* const first = rows ? (const param_object*)*rows : nullptr;
    void* const patcher = first ? patcher_around(first->owner) : nullptr;
    // Frees the list alone; the parameters in it belong to others.
    sysmem_freeptr(rows);
    return patcher;
}

static bool is_found(const tablebox* x, const param_object* p) {
    const symbol* const text = ((const parameterstable*)x)->searched;
    // An empty text is found in every name, so it shows all rows. Case matters: "osc" finds "osc1"
    // but not "Osc1", and a match in the long or the short name is enough.
    return !text || strstr(p->longname->name, text->name) || strstr(p->shortname->name, text->name);
}

void parameterstable_search(tablebox* x, const char* text) {
    param_hub* const hub = hub_of(x);
    if (!hub)
        return;
    ((parameterstable*)x)->searched = gensym(text);
    std::vector<param_object*> found;
    for (param_object* p : param_hub_parameters(hub))
        if (is_found(x, p))
            found.push_back(p);
    show(x, found);
}

void parameterstable_follow(tablebox* x, param_hub* hub) {
    // The hub is stored as a reference, so the table does not own it. This has to come before the
    // search, which looks the hub up, and attaching is what brings its messages to table_notify.
    object_obex_storeflags(x, param_sym(_parameter_hub), hub, KFLAG_REF);
    object_attach_byptr(x, hub);
    parameterstable_search(x, "");
}

void parameterstable_setdisabled(tablebox* x, bool on) {
    if (x->disabled == on)
        return;
    // Has to be set before the loop, because enable reads it for the row and the cells.
    x->disabled = on;
    if (param_hub* const hub = hub_of(x))
        for (param_object* p : param_hub_parameters(hub))
            enable(x, p);
    jdataview_redrawrow(x->table, nullptr);
}

static void resort_by(tablebox* x, symbol* setting) {
    const long sorted = jdataview_getsortcolumn(x->table);
    // A null setting sorts again whatever the column. Otherwise only a change to the sorted
    // setting does: with the table sorted by name, a new range moves no row.
    if (sorted && (!setting || jdataview_id2colname(x->table, sorted) == setting))
        jdataview_resort(x->table);
}

static void hear_setting(tablebox* x, const param_modification* m) {
    if (m->name == param_sym(parameter_linknames))
        jdataview_redrawcell(x->table, param_sym(parameter_longname), m->parameter);
    // These settings can change which cells may be edited, so the row's states are worked out
    // again.
    for (const int each :
         {PARAM_parameter_bogus, PARAM_parameter_type, PARAM_parameter_modmode,
          PARAM_parameter_initial_enable, PARAM_parameter_unitstyle, PARAM_parameter_invisible})
        if (m->name == s_param_syms[each])
            enable(x, m->parameter);
    jdataview_redrawrow(x->table, m->parameter);
    resort_by(x, m->name);
}

// The row that went last, unless its parameter has left the hub: one with a new name comes back at
// once.
static struct {
    const void* row; // only to compare
    // Taken before the row is deleted, so that inserting at this index puts it back where it was.
    long place;
    bool selected;
} s_gone;

static bool is_selected(tablebox* x, const void* row) {
    void** const rows = jdataview_getselectedrows(x->table);
    bool found = false;
    // The list is null if there is none and otherwise ends with null.
    for (void** each = rows; each && *each; ++each)
        found |= *each == row;
    sysmem_freeptr(rows);
    return found;
}

static void table_notify(tablebox* x, symbol* name, symbol* message, void* sender, void* data) {
    // Messages from anything but the hub are left to the box. Once the hub is forgotten, hub_of
    // gives null and its messages no longer match.
    if (sender != hub_of(x)) {
        jbox_notify(&x->box, name, message, sender, data);
    } else if (message == common_sym(free)) {
        // Drops the reference without freeing the hub, which is already on its way out. Searches
        // and edits of the state then find no hub and stop.
        object_obex_chuck(x, param_sym(_parameter_hub));
        jdataview_clear(x->table);
    } else if (message == param_sym(param_add)) {
        const bool renamed = data == s_gone.row;
        // A renamed parameter comes back even if its new name no longer fits the search, so the
        // row doesn't vanish under the user's edit.
        if (!renamed && !is_found(x, (param_object*)data))
            return;
        if (renamed)
            jdataview_insertrow(x->table, s_gone.place, data);
        else
            jdataview_addrow(x->table, data);
        enable(x, (param_object*)data);
        // The row was put at its old place or at the end, which needn't be right for the sorted
        // column.
        resort_by(x, nullptr);
        if (renamed && s_gone.selected) { // as before: its object needn't be shown again
            jdataview_selectrows(x->table, {data});
            jdataview_showrow(x->table, data);
        }
    } else if (message == param_sym(param_remove)) {
        long place = 0;
        _jdvsection* section = nullptr;
        // Place and selection have to be read before the row is deleted, as they can't be found
        // afterwards.
        const bool shown = jdataview_findrow(x->table, data, &place, &section) != 0;
        // A parameter that still has its hub is expected back under a new name. Without a hub, or
        // if the row wasn't shown, null is kept and a later param_add counts as new.
        const bool stays = shown && ((const param_object*)data)->hub;
        s_gone = {stays ? data : nullptr, place, is_selected(x, data)};
        jdataview_deleterow(x->table, data);
    } else if (message == param_sym(param_modify)) {
        hear_setting(x, (const param_modification*)data);
    } else if (message == param_sym(param_valuechanged)) {
        // No parameter is taken from the message, so the two columns that depend on the value are
        // redrawn whole.
        for (symbol* each : {param_sym(parameter_liveval), param_sym(parameter_maxval)})
            jdataview_redrawcolumn(x->table, each);
    }
}

// --- What lasts

_dictionary* parameterstable_getstate(tablebox* x) {
    _dictionary *const state = dictionary_new(), *widths = nullptr;
    _atomarray* const columns = atomarray_new(0, nullptr);
    // Makes the array free the dictionaries that are put into it below.
    atomarray_flags(columns, ATOMARRAY_FLAG_FREECHILDREN);
    jdataview_savecolumnwidths(x->table, &widths);
    for (symbol* const name : keys_of(widths)) {
        long width = 0;
        // A result other than 0 means that the width is missing. Columns without a width are left
        // out, and parameterstable_setstate then hides them if they can be hidden.
        if (dictionary_getlong(widths, name, &width) || !width)
            continue;
        _dictionary* const each = dictionary_new();
        dictionary_appendsym(each, "name"_sym, name);
        dictionary_appendlong(each, "width"_sym, width);
        atom a;
        atom_setobj(&a, each);
        atomarray_appendatom(columns, &a);
    }
    object_free(widths);
    dictionary_appendatomarray(state, "columns"_sym, columns);
    // Without a sorted column neither key is written, and on restoring the sorting is left as it
    // is.
    if (const long sorted = jdataview_getsortcolumn(x->table)) {
        dictionary_appendsym(state, "sortcolumn"_sym, jdataview_id2colname(x->table, sorted));
        dictionary_appendlong(state, "sortdirection"_sym,
                              jcolumn_getsortdirection(jdataview_id2column(x->table, sorted)));
    }
    return state;
}

void parameterstable_setstate(tablebox* x, _dictionary* state) {
    const std::vector<_dictionary*> columns = dictionaries_in(state, "columns"_sym);
    // A state without columns leaves the present layout alone, instead of hiding nearly
    // everything.
    if (!columns.empty()) {
        // Hides what can be hidden first, so that just the columns named in the state come back.
        for (const column& each : s_columns)
            if (_jcolumn* const c = jdataview_getnamedcolumn(x->table, gensym(each.name));
                jcolumn_gethideable(c))
                jcolumn_setvisible(c, 0);
        long place = 0;
        for (_dictionary* const each : columns) {
            symbol* name = nullptr;
            long width = 0;
            if (dictionary_getsym(each, "name"_sym, &name) ||
                dictionary_getlong(each, "width"_sym, &width))
                continue;
            _jcolumn* const c = jdataview_getnamedcolumn(x->table, name);
            // Skips columns the table doesn't have and widths below 1, so an unsuitable entry does
            // no harm to the rest.
            if (!c || width < 1)
                continue;
            jcolumn_setwidth(c, width);
            jcolumn_setvisible(c, 1);
            // The place goes up only for entries that were used: a good one, an unknown one and
            // another good one land at 0 and 1. Filling from the left keeps later moves from
            // shifting the columns already placed.
            jdataview_movecolumn(x->table, c, place++);
        }
    }
    symbol* sorted = nullptr;
    long direction = 1;
    // Sorts only if both keys are there and the column exists. The tests run in this order because
    // sorted is null until the first succeeds.
    if (!dictionary_getsym(state, "sortcolumn"_sym, &sorted) &&
        !dictionary_getlong(state, "sortdirection"_sym, &direction) &&
        jdataview_getnamedcolumn(x->table, sorted))
        jdataview_sortcolumn(x->table, sorted, direction);
}

// --- The class

// The last moment at which the table knows how its columns stand.
static void freepatcherview(tablebox* x, void* view) {
    // The state is saved before the table lets go of the view, since widths and places are read
    // from it.
    if (x->owner)
        object_method(x->owner, "savestate"_sym, view);
    jdataview_patcherinvis(x->table, view);
}

static void* table_new(symbol*, long count, atom* atoms) {
    tablebox* const x = tablebox_new(s_class, count, atoms);
    if (!x)
        return nullptr;
    for (const column& each : s_columns) {
        const std::string_view name = each.name;
        // The tool and the long name stay visible, so a row can still be recognised and used
        // whatever is hidden.
        const bool hideable = each.kind != TOOL && name != "parameter_longname";
        // The two strings are messages of the class, bound to rowcomponent and setvalue in
        // parameterstable_initclass. They have to match the names there.
        _jcolumn* const c = tablebox_addcolumn(
            x, {each.name, each.label, each.width, each.shown, hideable, each.numeric},
            "param_rowcomponent", "param_setvalue");
        if (each.narrowest)
            jcolumn_setminwidth(c, each.narrowest);
        jcolumn_setmaxwidth(c, each.widest);
        jcolumn_setsortable(c, each.sortable);
        jcolumn_setdraggable(c, each.kind != TOOL && name != "parameter_maxval"); // stays last
        jcolumn_setautosize(c, each.widest > each.width);
        jcolumn_setcellcluemsg(c, "cellclue"_sym);
        if (each.kind == TOOL)
            jcolumn_setcustompaint(c, "tool_paint"_sym);
    }
    // Done after the loop because the column has to exist. It replaces the table's comparison of
    // values with the hub's own order.
    jcolumn_setcustomsort(jdataview_getnamedcolumn(x->table, param_sym(parameter_order)),
                          "order_sort"_sym);
    jdataview_setcolumnheadercluemsg(x->table, "columnclue"_sym);
    jdataview_setshowcolumnheadercaptions(x->table, 1);
    jdataview_setautosizerightcolumn(x->table, 1);
    jdataview_setemptytext(x->table, str_tr("Objects in parameter mode are listed here."));
    return x;
}

void parameterstable_initclass() {
    // Makes the class once, and later calls return at once. It has to run before a table is
    // created, as table_new passes s_class on.
    if (s_class)
        return;
    s_class = tablebox_newclass("param_hub_windata", (method)table_new,
                                {
                                    {"getcelltext", (method)getcelltext},
                                    {"getcellvalue", (method)getcellvalue},
                                    {"getcellmenu", (method)getcellmenu},
                                    {"getcelleditable", (method)getcelleditable},
                                    {"getcelltextcolor", (method)getcelltextcolor},
                                    {"param_rowcomponent", (method)rowcomponent},
                                    {"param_setvalue", (method)setvalue},
                                    {"cellclue", (method)cellclue},
                                    {"columnclue", (method)columnclue},
                                    {"tool_paint", (method)tool_paint},
                                    {"sortdata", (method)sortdata},
                                    {"order_sort", (method)order_sort},
                                    {"selectedrow", (method)selectedrow},
                                    {"notify", (method)table_notify},
                                    {"freepatcherview", (method)freepatcherview},
                                },
                                {}, sizeof(parameterstable));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

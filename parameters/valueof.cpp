/*
 * One table of rows, s_settings, yields two sets of attributes: those of the attr_param class,
 * made by make_attribute, and underscored copies for the owner's class, made by make_dummy. A read
 * or write of such a copy goes to the setting of that name on the owner's valueof, and from there
 * to the parameter, either straight by name or through an accessor with checks of its own. Objects
 * share the copies, so showing one means referring to its visible twin in the object's own table.
 * attr_param_init has to run before class_parameter_dummy_attr_init, which fails otherwise. The
 * shared list is built at its first use, without a lock.
 */
#include "parameters/valueof.h"

#include "kernel/attributes/attributes.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/checks.h"
#include "kernel/object/class.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/object_attr.h"
#include "kernel/object/patcheraround.h"
#include "kernel/upcalls.h"
#include "parameters/hub.h"
#include "parameters/parameters.h"
#include "patcher/boxes/box_attributes.h"
#include "patcher/patcher.h"
#include "zub/atom.h"
#include "zub/format.h"
#include "zub/jbox.h"
#include "zub/post.h"
#include "zub/systhread.h"
#include "zub/typedmess.h"

#include <cstring>
#include <string>
#include <vector>

// The plain attribute comes first, so that a pointer to this one also serves as a pointer to an
// _attr.
struct attr_param {
    _attr a;
    // The object that has this attribute. It isn't owned: attr_param_free leaves it alone.
    void* owner;
};

// Null until attr_param_init has finished; both init functions test it.
static zubclass* s_attr_param_class;

// Null when there is no attribute, no owner or no parameter. The accessors below take that as an
// empty value or as nothing to do, not as an error.
static param_object* parameter_of(attr_param* x) {
    return x && x->owner ? object_parameter_getparameter(x->owner) : nullptr;
}

// The item stays -1 unless the parameter is an enumeration and the first atom is a symbol. The
// text comes from the whole list, not from the first atom alone.
long param_object_itemnamed(param_object* p, long count, const atom* atoms) {
    double item = -1;
    if (p->type == PARAMETER_TYPE_ENUM && count > 0 && atoms && atoms->type == ATYPE_SYM)
        param_object_parameter_stringtovalue(p, &item, param_object_textof(count, atoms)->name);
    return (long)item;
}

// If the word names item 2, the list becomes the single integer 2. `*atoms` then points at
// `place`, which therefore has to live as long as the caller uses the list. Without a match
// nothing is changed.
void param_object_takeitem(param_object* p, long* count, atom** atoms, atom* place) {
    const long item = param_object_itemnamed(p, *count, *atoms);
    if (item < 0)
        return;
    atom_setlong(place, item);
    *atoms = place;
    *count = 1;
}

// Numbers, an empty list and ps_ pass. An enumeration refuses a word that names none of its items,
// floats and integers refuse a word outright, and the remaining types take words as they are.
bool param_object_isnovalue(param_object* p, long count, const atom* atoms) {
    if (count < 1 || !atoms || atoms->type != ATYPE_SYM || atoms->value.as_sym == ps_)
        return false;
    return p->type == PARAMETER_TYPE_ENUM
               ? param_object_itemnamed(p, count, atoms) < 0
               : p->type == PARAMETER_TYPE_FLOAT || p->type == PARAMETER_TYPE_INT;
}

// The answer when there is no parameter: an empty value, told as a success. `atoms` stays
// untouched, so callers have to go by the count.
static long nothing(long* count) {
    *count = 0;
    return KERR_NONE;
}

// Most settings are the parameter's own.

static long setting_get(attr_param* x, _attr* attribute, long* count, atom** atoms) {
    // The setting and the parameter's own attribute have the same name, so one function serves the
    // rows of the table that name no getter.
    param_object* const p = parameter_of(x);
    return p ? object_attr_getvalueof(p, attribute->name, count, atoms) : nothing(count);
}

// Setting to nothing is dropped without an error, so a setting can't be emptied this way.
static long setting_set(attr_param* x, _attr* attribute, long count, atom* atoms) {
    param_object* const p = parameter_of(x);
    return p && count > 0 && atoms ? object_attr_setvalueof(p, attribute->name, count, atoms)
                                   : (long)KERR_NONE;
}

// Reports success, so that writing a setting that can only be read is ignored quietly.
static long refuse_set(attr_param*, _attr*, long, atom*) {
    return KERR_NONE;
}

// The others.

static void* box_around(_jpatcher* patcher, void** owner) {
    *owner = nullptr;
    // The box that holds the patcher comes first, and then there is no owner to report. Otherwise
    // the patcher's owner is looked up, and the caller gets it as well, to ask it for an index.
    if (void* const box = jpatcher_get_box_loadsafe(patcher))
        return box;
    *owner = patcher->owner;
    return *owner ? object_parameter_getbox(*owner) : nullptr;
}

// An empty string stands for a missing box and for a missing id alike; path_to ends its walk at
// either.
static std::string id_of(void* box) {
    symbol* const id = box ? ((_jbox*)box)->id : nullptr;
    return id ? id->name : "";
}

// The ids of the boxes around the object, from the top patcher on.
static symbol* path_to(void* owner, bool report) {
    constexpr size_t longest = 2047;
    std::string path = id_of(object_parameter_getbox(owner));
    void* patcher = patcher_around(owner);
    // Goes from the inside out and puts each id in front. A box "a" in a patcher whose box is "b"
    // gives "b::a"; if the holder says that this patcher is its second, "b.2::a". The walk ends at
    // a patcher without a box around it.
    while (patcher) {
        void* holder = nullptr;
        void* const box = box_around((_jpatcher*)patcher, &holder);
        if (!box)
            break;
        std::string id = id_of(box);
        if (id.empty()) {
            if (report)
                object_error(owner, "error constructing path for parameter object");
            // What was found so far is still the result: the path then begins further inside.
            break;
        }
        // There is a holder only if the box was found by way of the patcher's owner. An index
        // below 1 adds nothing to the id.
        const method ask = holder ? zgetfn(holder, "getindex"_sym) : nullptr;
        if (const long index = ask ? (long)ask(holder, patcher) : 0; index >= 1)
            id += "." + std::to_string(index);
        path = id + "::" + path;
        patcher = ((_jbox*)box)->patcher;
    }
    // A longer path is cut at its end, so the outer ids stay and the innermost ones are lost.
    return gensym(path.substr(0, longest).c_str());
}

// Unlike the attribute, this reports no missing id, and an object without a box gets ps_ and no
// path at all.
symbol* object_parameter_boxpath(void* x) {
    return x && object_parameter_getbox(x) ? path_to(x, false) : ps_;
}

symbol* param_object_get_boxpath(param_object* p) {
    return object_parameter_boxpath(p->owner);
}

static long object_parameter_path_get(attr_param* x, void*, long* count, atom** atoms) {
    if (!parameter_of(x))
        return nothing(count);
    symbol* const path = path_to(x->owner, true);
    return give_atoms(1, count, atoms, [path](atom* a) { atom_setsym(a, path); });
}

// type_enable decides: 1 admits types up to the enumeration, 2 has no such limit, and with other
// values the type stays as it is. A refusal counts as a success, so callers can't tell it from a
// change.
static long object_parameter_type_set(attr_param* x, _attr* attribute, long count, atom* atoms) {
    const param_object* const p = parameter_of(x);
    if (!p || count < 1 || !atoms || p->type_enable < 1 || p->type_enable > 2 ||
        (p->type_enable == 1 && atom_getlong(atoms) > PARAMETER_TYPE_ENUM))
        return KERR_NONE;
    return setting_set(x, attribute, count, atoms);
}

// The value isn't stored here: it is read from the owner's valueof, and the setter below writes it
// there too.
static long object_parameter_maxval_get(attr_param* x, void*, long* count, atom** atoms) {
    return parameter_of(x) ? object_attr_getvalueof(x->owner, param_sym(valueof), count, atoms)
                           : nothing(count);
}

static long object_parameter_maxval_set(attr_param* x, void*, long count, atom* atoms) {
    param_object* const p = parameter_of(x);
    if (!p || count < 1)
        return KERR_NONE;
    // Checked before the owner is touched, so a refused word leaves the old value in place.
    if (param_object_isnovalue(p, count, atoms))
        return KERR_GENERIC;
    return object_attr_setvalueof(x->owner, param_sym(valueof), count, atoms);
}

static long object_parameter_liveval_set(attr_param* x, void* attribute, long count, atom* atoms) {
    param_object* const p = parameter_of(x);
    if (!p || count < 1 || !atoms)
        return KERR_NONE;
    const double value = atom_getfloat(atoms);
    // The ramp has to hold the value before it goes out. A later tick works the value out anew
    // from the ramp, in combined, and would otherwise bring the old one back; take_answer compares
    // with the ramp as well.
    param_ramp_put(&p->automation, param_object_clip_and_step(p, value));
    if (const long result = param_object_parameter_liveval_setter(p, value))
        return result;
    object_notify(p, common_sym(attr_modified), attribute);
    // parameter_maxval shows the same value in another form, so those who watch it need a notice
    // of their own.
    object_notify(p, common_sym(attr_modified), object_attr_get(p, param_sym(parameter_maxval)));
    return KERR_NONE;
}

static long object_parameter_initial_set(attr_param* x, _attr* attribute, long count, atom* atoms) {
    param_object* const p = parameter_of(x);
    if (!p)
        return KERR_NONE;
    if (param_object_isnovalue(p, count, atoms))
        return KERR_GENERIC;
    if (const long result = object_attr_setvalueof(p, attribute->name, count, atoms))
        return result;
    // Whether there is an initial value follows from the list: atoms turn it on, an empty list
    // turns it off.
    const bool on = count > 0 && atoms;
    if (on != (p->initial_enable != 0)) {
        p->initial_enable = on; // the attribute would take the present value over
        // The field was written past its setter, so the change has to be announced by hand.
        object_attr_touch(p, param_sym(parameter_initial_enable));
    }
    return KERR_NONE;
}

// The scripting name belongs to the box, and the parameter keeps no copy here: it is read from the
// box each time.
static long object_parameter_scriptname_get(attr_param* x, void*, long* count, atom** atoms) {
    if (!parameter_of(x))
        return nothing(count);
    symbol* const name = g_upcalls.jbox_get_varname(object_parameter_getbox(x->owner));
    return give_atoms(1, count, atoms, [name](atom* a) { atom_setsym(a, name); });
}

// From what the box shows: an object box isn't "newobj" to anybody.
static symbol* name_for_box(void* owner, _jbox* box) {
    symbol* name = object_classname(box);
    if (name == "newobj"_sym) {
        char text[512] = "";
        // The owner may write a name into the buffer. If it has no such method or leaves the
        // buffer empty, the name of its class is used instead.
        if (const method ask = zgetfn(owner, "helpname"_sym))
            ask(owner, text);
        name = *text ? gensym(text) : object_classname(owner);
    }
    // Other boxes of the patcher may have the name already, so the result can differ from the
    // class name.
    return jpatcher_uniqueboxname(box->patcher, name);
}

// With atoms, the box gets their text as its name. Without them a name is made up, but only for a
// box that has none, so an existing name survives an empty set.
static long object_parameter_scriptname_set(attr_param* x, void*, long count, atom* atoms) {
    param_object* const p = parameter_of(x);
    if (!p)
        return KERR_NONE;
    auto* const box = (_jbox*)object_parameter_getbox(x->owner);
    if (!box)
        return KERR_GENERIC;
    if (count > 0 && atoms) {
        // Symbols are unique, so comparing pointers is enough, and setting the same name again
        // does nothing.
        if (symbol* const name = param_object_textof(count, atoms); name != box->varname)
            jbox_set_varname(box, name);
    } else if (!box->varname || box->varname == ps_) {
        jbox_set_varname(box, name_for_box(x->owner, box));
    }
    // linknames is on already; setting it once more runs its setter now that the box has a name.
    if (p->linknames && box->varname && box->varname != ps_) // else it would ask for one again
        object_attr_setlong(x, param_sym(parameter_linknames), 1);
    return KERR_NONE;
}

// The settings as the inspector shows them.

namespace {
// One row of the table below. Rows are filled in by position or by field name, and both follow the
// order of these fields: a new field in the middle would shift the rows that go by position.
struct setting {
    const char* name; // without "parameter_"
    const char* type;
    // 0 makes a single value; another number makes a list with room for that many.
    long size = 0; // of lists
    const char* label = nullptr;
    // -1 here and in `disabled` means that the mark isn't written at all, which differs from
    // writing 0.
    int order = -1;
    // Words with spaces between them, which has_mark compares whole. It must not be null.
    const char* marks = "";
    int disabled = -1;
    const char* style = nullptr;
    const char* enumvals = nullptr;
    // Text that is parsed as the setting's own type: "0." for a float64, and two quotes for an
    // empty symbol.
    const char* standard = nullptr;
    attributemethod get = setting_get;
    attributemethod set = setting_set;
};
} // namespace

// Declared here because the table needs their addresses; they themselves need the copies, which
// are built from the table.
static long object_parameter_type_enable_get(attr_param* x, void*, long* count, atom** atoms);
static long object_parameter_type_enable_set(attr_param* x, void*, long count, atom* atoms);
static long object_parameter_initial_editable_get(attr_param* x, void*, long* count, atom** atoms);
static long object_parameter_initial_editable_set(attr_param* x, void*, long count, atom* atoms);

// The marks also decide which rows get a copy among the owner's attributes: those with "save" and
// without "invisible", and those with "inspector". So "mmin" has none, while "range", which has
// "inspector", has one. A row that gets a copy needs a label and an order, since make_dummy uses
// both unchecked.
static const setting s_settings[] = {
    {"order", "long", 0, "Order", 15, "save showforblob showforfile", 0, nullptr, nullptr, "0"},
    {.name = "linknames",
     .type = "char",
     .label = "Link to Scripting Name",
     .order = 20,
     .marks = "save",
     .disabled = 0,
     .style = "onoff",
     .standard = "0"},
    {"longname", "symbol", 0, "Long Name", 25, "save showforblob showforfile basic", 0},
    {"shortname", "symbol", 0, "Short Name", 30, "save showforblob basic", 0},
    {"index", "long"},
    {.name = "path", .type = "symbol", .get = object_parameter_path_get, .set = refuse_set},
    {.name = "type",
     .type = "long",
     .label = "Type",
     .order = 35,
     .marks = "save basic",
     .style = "enumindex",
     .enumvals = "Float Int Enum",
     .set = object_parameter_type_set},
    {.name = "type_enable",
     .type = "char",
     .marks = "invisible",
     .standard = "1",
     .get = object_parameter_type_enable_get,
     .set = object_parameter_type_enable_set},
    {"mmin", "float64", 0, "Min", 40, "save invisible", 0, nullptr, nullptr, "0."},
    {"mmax", "float64", 0, "Max", 45, "save invisible", 0, nullptr, nullptr, "127."},
    {.name = "maxval",
     .type = "atom",
     .size = PARAMETER_MOST_VALUES,
     .get = object_parameter_maxval_get,
     .set = object_parameter_maxval_set},
    {"enum", "atom", PARAMETER_MOST_VALUES, "Enumeration Values", -1, "save invisible"},
    {"range", "atom", PARAMETER_MOST_VALUES, "Range/Enum", 50, "inspector basic", 0},
    {"enum_icons", "atom", PARAMETER_MOST_VALUES, "Enumeration Icons", 55, "save", 1},
    {"lmin", "float64"},
    {"lmax", "float64"},
    {.name = "liveval", .type = "float64", .set = object_parameter_liveval_set},
    {"modmode", "long", 0, "Modulation Mode", 60, "save", 0, "enumindex",
     "None Unipolar Bipolar Additive Absolute", "0"},
    {"modmin", "float64", 0, "Modulation Min", 65, "save invisible", 0, nullptr, nullptr, "0."},
    {"modmax", "float64", 0, "Modulation Max", 70, "save invisible", 0, nullptr, nullptr, "127."},
    {"modrange", "atom", 2, "Modulation Range", 75, "inspector", 1},
    {"initial_enable", "char", 0, "Initial Enable", 80, "save showforblob showforfile basic", 0,
     "onoff", nullptr, "0"},
    {.name = "initial",
     .type = "atom",
     .size = PARAMETER_MOST_VALUES,
     .label = "Initial Value",
     .order = 85,
     .marks = "save showforblob showforfile inspector basic",
     .set = object_parameter_initial_set},
    {.name = "initial_editable",
     .type = "char",
     .standard = "1",
     .get = object_parameter_initial_editable_get,
     .set = object_parameter_initial_editable_set},
    {"unitstyle", "long", 0, "Unit Style", 90, "save basic", 0, "enumindex",
     "Int Float \"Time (ms)\" \"Frequency (Hz)\" \"Loudness (dB)\" \"Percent (%)\" Pan Semitone "
     "\"Midi Note\" Custom \"Native (Type)\"",
     "10"},
    {"units", "symbol", 0, "Custom Units", 95, "save", 0, nullptr, nullptr, "\"\""},
    {"exponent", "float64", 0, "Exponent", 100, "save", 0, nullptr, nullptr, "1."},
    {"steps", "long", 0, "Steps", 105, "save", 0, nullptr, nullptr, "0"},
    {"speedlim", "float64", 0, "Update Limit (ms)", 110, "save", 0, nullptr, nullptr, "1."},
    {"defer", "char", 0, "Defer Automation Output", 115, "save", 0, "onoff", nullptr, "0"},
    {"info", "symbol", 0, "Info View Text", 120, "save invisible", 0, nullptr, nullptr, "\"\""},
    {"invisible", "char", 0, "Parameter Visibility", 125, "save showforblob", 0, "enumindex",
     "\"Automated and Stored\" \"Stored Only\" Hidden", "0"},
    {"annotation_name", "symbol", 0, "Info View Title", 0, "save invisible", 0, nullptr, nullptr,
     "\"\""},
    {.name = "scriptname",
     .type = "symbol",
     .marks = "invisible",
     .get = object_parameter_scriptname_get,
     .set = object_parameter_scriptname_set},
    {"mapping_index", "long", 0, "Automapping Index", 130, "save showonlyinRondo9", 0, nullptr,
     nullptr, "0"},
};

// Finds whole words only. Looking for "visible" in "save invisible" hits at place 7, but the
// character before it is an "n" and not a space, so the search goes on behind the hit and ends
// with false.
static bool has_mark(const setting& row, const char* mark) {
    const size_t length = strlen(mark);
    for (const char* at = row.marks; (at = strstr(at, mark)); at += length)
        if ((at == row.marks || at[-1] == ' ') && (!at[length] || at[length] == ' '))
            return true;
    return false;
}

static void add_number(void* attribute, const char* name, long value) {
    atom a;
    atom_setlong(&a, value);
    object_addattr_atoms(attribute, name, common_sym(long), 0, 1, &a);
}

static void add_word(void* attribute, const char* name, const char* text) {
    atom a;
    atom_setsym(&a, gensym(text));
    object_addattr_atoms(attribute, name, common_sym(symbol), 0, 1, &a);
}

// `translated` for what users see.
static void add_choices(void* attribute, const char* words, bool translated) {
    long count = 0;
    atom* atoms = nullptr;
    // Anything but 0 means that the text couldn't be parsed, and the attribute then gets no
    // choices. Quotes in the text keep a choice of several words together, as in "Time (ms)".
    if (atom_setparse(&count, &atoms, words))
        return;
    for (long i = 0; translated && i < count; ++i)
        atom_setsym(atoms + i, g_upcalls.gensym_tr(atom_getsym(atoms + i)->name));
    object_addattr_atoms(attribute, "enumvals", common_sym(atom), 0, count, atoms);
    // atom_setparse has allocated the array, and the caller has to free it.
    sysmem_freeptr(atoms);
}

// Makes the setting proper. Labels and choices stay untranslated here, unlike those of the copies.
// Null if the attribute can't be made.
static void* make_attribute(const setting& row) {
    const std::string name = std::string("parameter_") + row.name;
    symbol* const type = gensym(row.type);
    void* const a =
        row.size ? attr_offset_array_new(name.c_str(), type, row.size, 0, row.get.function,
                                         row.set.function, 0, 0)
                 : attr_offset_new(name.c_str(), type, 0, row.get.function, row.set.function, 0);
    if (!a)
        return nullptr;
    if (row.label)
        add_word(a, "label", row.label);
    if (row.order >= 0)
        add_number(a, "order", row.order);
    // A mark that the row lacks isn't written as 0 but left out.
    for (const char* mark : {"save", "basic", "inspector", "invisible", "showforblob",
                             "showforfile", "showonlyinRondo9"})
        if (has_mark(row, mark))
            add_number(a, mark, 1);
    if (row.disabled >= 0)
        add_number(a, "disabled", row.disabled);
    if (row.style)
        add_word(a, "style", row.style);
    if (row.enumvals)
        add_choices(a, row.enumvals, false);
    if (row.standard)
        object_addattr_parse(a, "default", type, 0, row.standard);
    return a;
}

// Copies of the settings among the attributes of the object itself. All classes share them, and so
// do all objects that show them: an object that is a parameter refers to the visible ones, which
// hide those of its class.

static long object_parameter_dummy_attr_get(void* x, _attr* dummy, long* count, atom** atoms) {
    // The copy's name without its first character is the setting's name: "_parameter_order" asks
    // for "parameter_order". The attribute asked is the object's valueof, so an object without one
    // answers with an error.
    void* const valueof = object_attr_get(x, param_sym(valueof));
    return valueof ? object_attr_getvalueof(valueof, gensym(dummy->name->name + 1), count, atoms)
                   : (long)KERR_GENERIC;
}

static long object_parameter_dummy_attr_set(void* x, _attr* dummy, long count, atom* atoms) {
    // On another thread the box is asked to set the attribute later, and what that comes to isn't
    // known here.
    if (!systhread_ismainthread())
        return jbox_setattributelater(x, dummy, count, atoms);
    void* const valueof = object_attr_get(x, param_sym(valueof));
    if (!valueof)
        return KERR_GENERIC;
    // Marks the parameter as changed if it has an index, but not while a patcher loads: what a
    // file sets is no change.
    if (param_object* const p = object_parameter_getparameter(x);
        p && p->index >= 0 && !jpatcher_loading_eventcontext())
        object_attr_setlong(p, param_sym(parameter_dirty), 1);
    return object_attr_setvalueof(valueof, gensym(dummy->name->name + 1), count, atoms);
}

// Reads the parameter directly, not by way of valueof. A parameter that isn't enabled shows ps_,
// although it keeps its name.
long object_annotation_name_get(void* x, void*, long* count, atom** atoms) {
    const param_object* const p = object_parameter_getparameter(x);
    return give_atoms(1, count, atoms,
                      [p](atom* a) { atom_setsym(a, p && p->enabled ? p->annotation_name : ps_); });
}

// Stores the name even while the parameter isn't enabled; the getter shows it once it is.
long object_annotation_name_set(void* x, void*, long count, atom* atoms) {
    if (param_object* const p = object_parameter_getparameter(x))
        p->annotation_name = param_object_textof(count, atoms);
    return KERR_NONE;
}

namespace {
// The attribute itself carries the mark "invisible", and many objects share it, so one attribute
// can't be hidden for one object and shown for another. Hence two: classes refer to the hidden
// one, objects to the visible one.
struct dummy {
    symbol* name;
    const setting* row; // null: annotation_name
    void* hidden;
    void* visible;
};
} // namespace

static auto& s_dummies = *new std::vector<dummy>; // classes hold them until the end
static void* s_typewithblob; // the visible "_parameter_type" where any type can be chosen

// Differs from make_attribute in that users see it: label and choices are translated. It gets no
// "save", even if its row has it, and no default. The choices come separately, since the type has
// two lists of them.
static void* make_dummy(const setting& row, bool visible, const char* enumvals) {
    const std::string name = std::string("_parameter_") + row.name;
    symbol* const type = gensym(row.type);
    void* const a =
        row.size ? attr_offset_array_new(name.c_str(), type, row.size, 0,
                                         (method)object_parameter_dummy_attr_get,
                                         (method)object_parameter_dummy_attr_set, 0, 0)
                 : attr_offset_new(name.c_str(), type, 0, (method)object_parameter_dummy_attr_get,
                                   (method)object_parameter_dummy_attr_set, 0);
    if (!a)
        return nullptr;
    add_word(a, "label", g_upcalls.str_tr(row.label));
    add_number(a, "order", row.order);
    for (const char* mark :
         {"basic", "inspector", "showforblob", "showforfile", "showonlyinRondo9"})
        if (has_mark(row, mark))
            add_number(a, mark, 1);
    if (row.disabled >= 0)
        add_number(a, "disabled", row.disabled);
    if (row.style)
        add_word(a, "style", row.style);
    if (enumvals)
        add_choices(a, enumvals, true);
    // Written in both cases, as 0 or as 1: this mark is what tells the two twins apart.
    add_number(a, "invisible", !visible);
    add_word(a, "category", g_upcalls.str_tr("Parameter"));
    for (const char* mark : {"hidefromquickref", "nofreeze", "dragdisabled"})
        add_number(a, mark, 1);
    return a;
}

// This copy has no row: it has accessors of its own, bears no underscore and is marked "save".
static void* make_annotationname(bool visible) {
    void* const a =
        attribute_new("annotation_name", common_sym(symbol), 0, (method)object_annotation_name_get,
                      (method)object_annotation_name_set);
    add_word(a, "category", g_upcalls.str_tr("Description"));
    add_word(a, "label", g_upcalls.str_tr("Info View Title"));
    object_addattr_parse(a, "default", common_sym(symbol), 0, "\"\"");
    for (const char* mark : {"save", "basic"})
        add_number(a, mark, 1);
    add_number(a, "invisible", !visible);
    return a;
}

static const std::vector<dummy>& dummies() {
    // An empty list means that nothing has been built yet. Later calls return the same attributes,
    // so the pointers that classes and objects hold stay good.
    if (!s_dummies.empty())
        return s_dummies;
    for (const setting& row : s_settings) {
        if (!(has_mark(row, "save") && !has_mark(row, "invisible")) && !has_mark(row, "inspector"))
            continue;
        // Its marks would give it a copy, so it has to be left out by name.
        if (!strcmp(row.name, "mapping_index"))
            continue;
        s_dummies.push_back({gensym((std::string("_parameter_") + row.name).c_str()), &row,
                             make_dummy(row, false, row.enumvals),
                             make_dummy(row, true, row.enumvals)});
        // The type has a third copy, whose choices include Blob; object_parameter_type_enable_set
        // picks between the visible ones.
        if (!strcmp(row.name, "type"))
            s_typewithblob = make_dummy(row, true, "Float Int Enum Blob");
    }
    s_dummies.push_back({gensym("annotation_name"), nullptr, make_annotationname(false),
                         make_annotationname(true)});
    return s_dummies;
}

long class_parameter_dummy_attr_init(zubclass* c) {
    main_thread_only();
    if (!s_attr_param_class)
        return KERR_GENERIC;
    // An attribute of that name that the class has already wins. KFLAG_REF keeps the class's table
    // from freeing what other classes share.
    for (const dummy& each : dummies())
        if (each.hidden && !class_attr_get(c, each.name))
            hashtab_storeflags(c->attributes, each.name, each.hidden, KFLAG_REF);
    if (class_attr_get(c, common_sym(annotation))) {
        atom label;
        atom_setsym(&label, g_upcalls.gensym_tr("Info View Text"));
        class_attr_addattr_atoms(c, "annotation", "label", common_sym(symbol), 0, 1, &label);
        class_attr_addattr_parse(c, "annotation", "basic", common_sym(long), 0, "1");
    }
    return KERR_NONE;
}

// Names are symbols, so pointers are compared. Null if there is no copy of that name.
static const dummy* dummy_named(symbol* name) {
    for (const dummy& each : dummies())
        if (each.name == name)
            return &each;
    return nullptr;
}

// The table of the object's own attributes refers to the shared ones without owning them.
static void show(void* x, symbol* name, void* attribute) {
    // With an attribute, the object's own table refers to it, and it hides the one of the class.
    // With null the entry goes, and the hidden attribute of the class counts again.
    void* table = nullptr;
    object_obex_lookup(x, common_sym(attributes), &table);
    void* present = nullptr;
    if (!table || (!hashtab_lookup((_hashtab*)table, name, &present) && present == attribute))
        return;
    // Takes the entry out without freeing the attribute, which other objects may still refer to.
    if (present)
        hashtab_chuckkey((_hashtab*)table, name);
    if (attribute)
        hashtab_storeflags((_hashtab*)table, name, attribute, KFLAG_REF);
    // The notice carries the attribute that now counts: the one just stored or, after a removal,
    // the one found through the class.
    object_notify(x, common_sym(attr_setinvisible),
                  attribute ? attribute : object_attr_get(x, name));
}

// Classes that never took the copies are passed over, so this may be called for any object.
static void show_dummy(void* x, symbol* name, bool on) {
    const dummy* const d = dummy_named(name);
    if (d && class_attr_get(object_class(x), name))
        show(x, name, on ? d->visible : nullptr);
}

// Only shows, and hides nothing: a copy that no longer fits after a change of type stays until
// object_parameter_disable_dummy_attrs has run. The type and the initial value are left out, since
// the setters of type_enable and initial_editable decide about them.
void object_parameter_enable_dummy_attrs(void* x) {
    const param_object* const p = object_parameter_getparameter(x);
    for (const dummy& each : dummies()) {
        if (!each.row) {
            show_dummy(x, each.name, true);
            continue;
        }
        if (!p || each.name == param_sym(_parameter_type) ||
            each.name == param_sym(_parameter_initial))
            continue;
        // Numeric parameters show all that get here. A blob does too if its type_enable isn't 0;
        // otherwise it shows the marked rows, such as "shortname" but not "unitstyle". A file
        // shows "longname", but not "shortname".
        const bool eligible =
            is_numeric(p) ||
            (p->type == PARAMETER_TYPE_BLOB &&
             (p->type_enable || has_mark(*each.row, "showforblob"))) ||
            (p->type == PARAMETER_TYPE_FILE && has_mark(*each.row, "showforfile"));
        if (eligible)
            show_dummy(x, each.name, true);
    }
}

// Takes the type and the initial value away as well, and the function above doesn't bring those
// two back.
void object_parameter_disable_dummy_attrs(void* x) {
    for (const dummy& each : dummies())
        show_dummy(x, each.name, false);
}

// Who may choose what.

static long object_parameter_type_enable_get(attr_param* x, void*, long* count, atom** atoms) {
    // Without a parameter the answer is 2, the value that leaves the choice of type open.
    const param_object* const p = parameter_of(x);
    return give_atoms(1, count, atoms, [p](atom* a) { atom_setlong(a, p ? p->type_enable : 2); });
}

static long object_parameter_type_enable_set(attr_param* x, void*, long count, atom* atoms) {
    param_object* const p = parameter_of(x);
    if (!p || !p->owner || count < 1 || !atoms)
        return KERR_NONE;
    const long value = atom_getlong(atoms);
    // With 1 the object shows the type without Blob among its choices, with 2 the one with it.
    // Other values take the object's own entry away and disable the attribute.
    const bool free = value == 1 || value == 2;
    if (class_attr_get(object_class(x->owner), param_sym(_parameter_type))) {
        // This has to come before s_typewithblob is read: the lookup builds the copies if nobody
        // has yet.
        const dummy* const type = dummy_named(param_sym(_parameter_type));
        show(x->owner, type->name, !free ? nullptr : value < 2 ? type->visible : s_typewithblob);
        if (object_attr_getdisabled(x->owner, type->name) != (long)!free)
            object_attr_setdisabled(x->owner, type->name, !free);
    }
    // 7 becomes 3 and -1 becomes 0. Neither counts as free, so the test above, which used the
    // number as it came, agrees with what is stored.
    p->type_enable = (int8_t)std::clamp(value, 0L, 3L);
    object_attr_touch(p, param_sym(parameter_type_enable));
    return KERR_NONE;
}

static long object_parameter_initial_editable_get(attr_param* x, void*, long* count, atom** atoms) {
    // There is no field for this: the mark "inspector" on the setting parameter_initial holds the
    // answer. If that setting can't be found, it is 1.
    void* const initial = object_attr_get(x, param_sym(parameter_initial));
    const long on = initial ? object_attr_getlong(initial, "inspector"_sym) : 1;
    return give_atoms(1, count, atoms, [on](atom* a) { atom_setlong(a, on); });
}

static long object_parameter_initial_editable_set(attr_param* x, void*, long count, atom* atoms) {
    if (count < 1 || !atoms)
        return KERR_NONE;
    const long on = atom_getlong(atoms) != 0;
    void* initial = object_attr_get(x, param_sym(parameter_initial));
    // The setting belongs to the class and so to every attr_param. It has to be made local to this
    // one before its mark changes, or the initial value would become editable or not for all of
    // them.
    if (initial && object_attr_getlong(initial, "inspector"_sym) != on &&
        !object_attr_enforcelocal(x, param_sym(parameter_initial))) {
        // Looked up again, because the pointer from before is still that of the shared attribute.
        initial = object_attr_get(x, param_sym(parameter_initial));
        object_attr_setlong(initial, "inspector"_sym, on);
    }
    // Done even if the mark was right already, so that the owner's copy agrees with it in any
    // case.
    if (x->owner)
        show_dummy(x->owner, param_sym(_parameter_initial), on);
    return KERR_NONE;
}

// The class.

void* attr_param_new(void* owner, const char* name, symbol* type, long flags, method get,
                     method set) {
    // Needs attr_param_init to have run, since the class is allocated from here. Null if there is
    // no memory.
    main_thread_only();
    auto* const x = (attr_param*)object_alloc(s_attr_param_class);
    if (!x)
        return nullptr;
    attr_object_setup(x, name, type, flags, get, set);
    x->owner = owner;
    return x;
}

static void attr_param_free(attr_param* x) {
    attr_object_delete(x);
}

// The generic clone copies the object; attr_object_clone then sees to the attribute part, and is
// skipped if there is no copy.
static void* attr_param_clone(attr_param* x) {
    void* const copy = object_clone_generic(x);
    if (copy)
        attr_object_clone(x, copy);
    return copy;
}

static long attr_param_getsize(attr_param*) {
    return 1;
}

static method attr_param_get_default(attr_param*) {
    return (method)object_valueof_get;
}

static method attr_param_set_default(attr_param*) {
    return (method)object_valueof_set;
}

void attr_param_init() {
    main_thread_only();
    // A second call does nothing, so several callers may ask for the class.
    if (s_attr_param_class)
        return;
    zubclass* const c = class_new("attr_param", (method)attr_param_new, (method)attr_param_free,
                                  sizeof(attr_param), nullptr, ATYPE_CANT, 0);
    attr_setup_class(c);
    class_addmessages(c, {
                             {"object_clone", (method)attr_param_clone},
                             {"getsize", (method)attr_param_getsize},
                             {"get_default", (method)attr_param_get_default},
                             {"set_default", (method)attr_param_set_default},
                         });
    // The settings become attributes of the class, so one set of them serves all valueof
    // attributes until one is made local.
    for (const setting& row : s_settings)
        class_addattr(c, make_attribute(row));
    // From here on the marks describe the value itself and not the settings.
    class_addattr_parse(c, "invisible", common_sym(long), 0, "1");
    class_addattr_parse(c, "label", common_sym(symbol), 0, "\"Parameter Value\"");
    class_addattr_parse(c, "save", common_sym(long), 0, "0");
    class_addattr_parse(c, "category", common_sym(symbol), 0, "Parameter");
    class_addattr_parse(c, "default", common_sym(atom), 0, "0");
    class_addattr_parse(c, "attr_attr_save", common_sym(long), 0, "1");
    class_register("nobox"_sym, c);
    // Comes last, so that the class counts as ready only when its settings are in place.
    s_attr_param_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

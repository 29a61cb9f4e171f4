// The settings of a parameter, and how they depend on each other.
#include "kernel/attributes/attributes.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/attributes/attributevalue.h"
#include "parameters/classes.h"
#include "parameters/hub.h"
#include "parameters/parameters.h"
#include "parameters/valueof.h"
#include "system/schedulerregion.h"
#include "zub/atom.h"
#include "zub/atomtext.h"
#include "zub/jbox.h"
#include "zub/loader.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <utility>
#include <vector>

// Holds the rules by which one setting of a parameter limits the others. The attribute table at
// the end ties names to fields and accessors; a written setting enters through its setter, which
// fits it to the type, stores it and then brings limits, shown attributes and present value into
// line. The type is the centre: setting it again runs that whole chain, and the setter for the
// names of an enumeration uses this. Limits have to be stored before the value is checked against
// them. Calls that reach the owner may end the parameter, so several functions watch whether it is
// still alive before they go on.
symbol* param_object_textof(long count, const atom* atoms) {
    if (count < 1 || !atoms)
        return ps_;
    // A lone symbol is returned as it is. All else, even a single number, is turned into text
    // first, so the atom 1 becomes the symbol 1.
    if (count == 1 && atoms->type == ATYPE_SYM)
        return atom_getsym(atoms);
    long size = 0;
    char* text = nullptr;
    // The text is allocated for us. The symbol has to be made before the text is freed; a failure
    // counts as an empty name, which many setters take as no name at all.
    if (atom_gettext(count, atoms, &size, &text, ATOM_GETTEXT_SYM_NO_QUOTE) || !text)
        return ps_;
    symbol* const name = gensym(text);
    sysmem_freeptr(text);
    return name;
}

// Gives out a stored list as an attribute's value. An empty list is no error: the count becomes 0
// and the atoms are left untouched, so a caller has to look at the count first.
static long give_copy(long available, const atom* from, long* count, atom** atoms) {
    // The length copied is the smaller of what there is and *count as it stands when the atoms are
    // written. With 5 atoms stored and a count of 2, only the first 2 are copied.
    if (available > 0)
        return give_atoms(available, count, atoms,
                          [&](atom* to) { std::copy_n(from, std::min(available, *count), to); })
                   ? KERR_OUT_OF_MEMORY
                   : KERR_NONE;
    *count = 0;
    return KERR_NONE;
}

// Hands the owner its value once more when the settings allow it no longer.
static void reapply(param_object* p) {
    const double value = p->liveval;
    // Where the settings still allow the value, nothing is sent. Setters can therefore call this
    // freely after each change without stirring the owner.
    if (param_object_allowed(p, value) == value)
        return;
    // Only a registered parameter with an owner passes the value on to it; otherwise just the
    // stored value is brought up to date. Both calls get the old value, not the allowed one that
    // was compared above.
    if (p->owner && p->registered)
        param_object_parameter_setliveval(p, value);
    else
        param_object_parameter_do_liveval_set(p, value);
}

// On a curve, the owner's value stands elsewhere once the range or the exponent is another one.
// False when it lies outside the range. `shown`: what it was, if the owner has the new range and
// tells a value that it has cut.
static bool place_on_curve(param_object* p, const double* shown = nullptr) {
    // True also means that there was nothing to place: no registered owner, no numeric type, a
    // value still pending, modulation or a ramp at work, or an owner whose value cannot be read.
    // In these cases the owner's value is no sound base for a new linear one.
    double real = 0;
    if (!p->registered || !p->owner || !is_numeric(p) || p->pending || p->modmode ||
        param_ramp_runs(&p->automation) || !param_object_ownervalue(p, &real))
        return true;
    // By now the owner may have cut its value to the new range, so what it held before replaces
    // what was just read.
    if (shown)
        real = *shown;
    // The conversion works with the range and exponent that the parameter has now, so callers
    // store the new ones first.
    const double linear = param_object_real2linear(p, real);
    param_ramp_put(&p->automation, linear);
    param_object_parameter_do_liveval_set(p, linear);
    // The linear value is stored in either case; the result tells whether the owner's real value
    // still fits. With a range of 0 to 50, a real value of 30 stays 30 and gives true, while 80 is
    // clipped to 50 and gives false.
    return real == clip_value(real, param_object_parameter_do_mmin_get(p),
                              param_object_parameter_do_mmax_get(p));
}

// The owner's real value stays and the linear one moves to suit it. Only where the real value no
// longer fits is the owner itself given another.
static void keep_real(param_object* p, const double* shown) {
    if (place_on_curve(p, shown))
        return;
    // The state holds until the function ends and so covers the call below. The value sent is the
    // one that place_on_curve has just put into the automation ramp.
    const SettingState state(p, SETTING_ORDINARY, true);
    param_object_parameter_setliveval(p, p->automation.value);
}

void param_object_keepreal(param_object* p) {
    keep_real(p, nullptr);
}

// To be called after the limits have changed. It first settles the place on a curve, then the
// automation value, and last the live value, which is kept apart and can be out of range on its
// own.
void param_object_keepwithin(param_object* p) {
    const ObjectWatch alive(p);
    if (p->exponent != 1)
        param_object_keepreal(p);
    // Keeping the real value can send a value to the owner, and what that starts may free the
    // parameter.
    if (!alive.x)
        return;
    // The limits may stand in reverse, as minimum and maximum can be set one at a time, and
    // std::clamp needs them in order. With lmin 10 and lmax 0, a value of 12 becomes 10. The ramp
    // is touched only when the value really moves.
    const double value = p->automation.value;
    if (const double within =
            std::clamp(value, std::min(p->lmin, p->lmax), std::max(p->lmin, p->lmax));
        within != value)
        param_ramp_put(&p->automation, within);
    reapply(p);
}

// Which settings mean something.

static bool is_number(const param_object* p) {
    // An enumeration is no number here, although is_numeric accepts it. The range setter depends
    // on this difference to tell names from bounds.
    return p->type == PARAMETER_TYPE_FLOAT || p->type == PARAMETER_TYPE_INT;
}

// Marks as disabled the attributes that mean nothing for the present type. It has to run after
// each change of type, modulation mode or unit style, since the rows below are worked out from
// these three.
static void refresh_disabled(param_object* p) {
    if (!p->owner)
        return;
    void* const valueof = param_object_get_valueof(p);
    if (const long off = !is_numeric(p);
        object_attr_getdisabled(p->owner, param_sym(parameter_mappable)) != off)
        object_attr_setdisabled(p->owner, param_sym(parameter_mappable), off);
    // Each row pairs the attribute of the valueof object with the one that the owner shows. For an
    // enumeration whose unit style is not custom, units, modmode, modrange are off while range and
    // info stay on.
    const struct {
        int setting, shown;
        bool off;
    } rows[] = {
        {PARAM_parameter_range, PARAM__parameter_range, !is_numeric(p)},
        {PARAM_parameter_exponent, PARAM__parameter_exponent, !is_numeric(p)},
        {PARAM_parameter_steps, PARAM__parameter_steps, !is_numeric(p)},
        {PARAM_parameter_speedlim, PARAM__parameter_speedlim, !is_numeric(p)},
        {PARAM_parameter_defer, PARAM__parameter_defer, !is_numeric(p)},
        {PARAM_parameter_unitstyle, PARAM__parameter_unitstyle, !is_numeric(p)},
        {PARAM_parameter_info, PARAM__parameter_info, !is_numeric(p)},
        {PARAM_parameter_units, PARAM__parameter_units,
         !is_number(p) && !(p->type == PARAMETER_TYPE_ENUM && p->unitstyle == UNITS_CUSTOM)},
        {PARAM_parameter_modmode, PARAM__parameter_modmode, !is_number(p)},
        {PARAM_parameter_modrange, PARAM__parameter_modrange,
         !is_number(p) || p->modmode != MODULATION_ABSOLUTE},
        {PARAM_parameter_enum_icons, PARAM__parameter_enum_icons, p->type != PARAMETER_TYPE_ENUM},
    };
    // The first change of an object gives it a list of its own, which knows no defaults: look
    // again.
    bool changed = true;
    // A pass that changes nothing ends the loop, so the usual cost is one look at each row. The
    // limit of two passes keeps it finite even if a state does not stick.
    for (int pass = 0; pass < 2 && changed; ++pass) {
        changed = false;
        for (const auto& row : rows) {
            symbol* const shown = s_param_syms[row.shown];
            // Owners that lack the attribute are passed over. The owner's state alone decides
            // whether a row needs work; the valueof object is then set along with it.
            if (!object_attr_get(p->owner, shown) ||
                object_attr_getdisabled(p->owner, shown) == (long)row.off)
                continue;
            if (valueof)
                object_attr_setdisabled(valueof, s_param_syms[row.setting], row.off);
            object_attr_setdisabled(p->owner, shown, row.off);
            changed = true;
        }
    }
}

// Without a list, all values can be chosen.
static void set_choices(void* x, symbol* name, const char* choices) {
    // The text holds one digit for each choice, so "1 0 0 0 1" becomes the five atoms 1, 0, 0, 0,
    // 1. Only single digits work, as each character but a space makes an atom of its own.
    std::vector<atom> wanted;
    for (const char* c = choices; *c; ++c)
        if (*c != ' ')
            wanted.push_back({ATYPE_LONG, {*c - '0'}});
    long count = 0;
    atom* present = nullptr;
    const bool known = !object_attr_getenumenabled(x, name, &count, &present);
    // Where no list can be read, everything is open to choice, and that already equals a text
    // without a 0. Such a text then creates no list.
    const bool same =
        known ? std::equal(present, present + count, wanted.begin(), wanted.end(),
                           [](const atom& a, const atom& b) { return atom_equal(&a, &b); })
              : !strchr(choices, '0');
    // The list that was read is a copy to be freed here, and only once the comparison above is
    // done with it.
    if (present)
        sysmem_freeptr(present);
    if (!same)
        object_attr_setenumenabled(x, name, (long)wanted.size(), wanted.data());
}

// Limits what the menus for modulation mode, visibility and unit style offer. The texts agree with
// what the setters let through: a non-numeric type cannot choose visibility 0, just as
// allowed_visibility raises 0 to 1.
static void refresh_choices(param_object* p) {
    void* const valueof = param_object_get_valueof(p);
    if (!valueof)
        return;
    static const char* const modes[] = {"1 1 1 1 1", "1 0 0 0 1", "1 0 0 0 0", "0 0 0 0 0"};
    static const char* const units[] = {"1 1 1 1 1 1 1 1 1 1 1", "1 1 1 1 1 1 1 1 1 1 1",
                                        "0 0 0 0 0 0 0 0 0 1 1", "0 0 0 0 0 0 0 0 0 0 1"};
    // The tables are indexed by the type, in the order of its values, and have four rows. The
    // types from blob on share the last one. A negative type would read before the tables;
    // param_object_settype clamps it before it calls this.
    const int kind = std::min(p->type, (int32_t)PARAMETER_TYPE_BLOB);
    const struct {
        int setting, shown;
        const char* choices;
    } rows[] = {
        {PARAM_parameter_modmode, PARAM__parameter_modmode, modes[kind]},
        {PARAM_parameter_invisible, PARAM__parameter_invisible, is_numeric(p) ? "1 1 1" : "0 1 1"},
        {PARAM_parameter_unitstyle, PARAM__parameter_unitstyle, units[kind]},
    };
    for (const auto& row : rows) {
        set_choices(valueof, s_param_syms[row.setting], row.choices);
        set_choices(p->owner, s_param_syms[row.shown], row.choices);
        // The owner's attribute is notified on every run, also when its choices were the same as
        // before.
        if (void* const shown = object_attr_get(p->owner, s_param_syms[row.shown]))
            object_notify(shown, param_sym(enumenabled), nullptr);
    }
}

// The order of the tests matters: the first rules hold whatever the attributes say, then the
// valueof object can hide a setting, and only after that does the type decide.
long param_object_display_enabled(param_object* p, symbol* name) {
    if (p->bogus || name == param_sym(parameter_mapping_index))
        return 0;
    if (name == param_sym(parameter_type))
        return p->type_enable == 1 || p->type_enable == 2;
    if (name == param_sym(parameter_modmode))
        return is_number(p);
    if (name == param_sym(parameter_info) || name == param_sym(parameter_annotation_name))
        return is_numeric(p);
    if (name == param_sym(parameter_units))
        return is_number(p) || (p->type == PARAMETER_TYPE_ENUM && p->unitstyle == UNITS_CUSTOM);
    void* const valueof = param_object_get_valueof(p);
    void* const setting = valueof ? object_attr_get(valueof, name) : nullptr;
    // Any one of three marks hides the setting: it is invisible, it has an inspector mark that is
    // 0, or refresh_disabled has switched it off. Without a valueof object this test is skipped
    // and the type alone counts.
    if (setting && (object_attr_getlong(setting, common_sym(invisible)) ||
                    (object_attr_get(setting, "inspector"_sym) &&
                     !object_attr_getlong(setting, "inspector"_sym)) ||
                    object_attr_getdisabled(valueof, name)))
        return 0;
    if (is_numeric(p))
        return 1;
    // From here on the type is not numeric. A value that begins with an object rather than a
    // number or symbol is not shown.
    if ((name == param_sym(parameter_initial) || name == param_sym(parameter_maxval)))
        if (const AttributeValue value(p, name); value.count > 0 && value.atoms->type == ATYPE_OBJ)
            return 0;
    for (int each :
         {PARAM_parameter_longname, PARAM_parameter_order, PARAM_parameter_linknames,
          PARAM_parameter_maxval, PARAM_parameter_initial_enable, PARAM_parameter_initial})
        if (name == s_param_syms[each])
            return 1;
    // These are for blobs alone. A file parameter falls through to the end and shows none of them.
    for (int each : {PARAM_parameter_shortname, PARAM_parameter_invisible, PARAM_parameter_path})
        if (name == s_param_syms[each])
            return p->type == PARAMETER_TYPE_BLOB;
    return 0;
}

// The type.

void param_object_setmodmode(param_object* p, long mode) {
    // Stores the mode as given, so callers have to check it against the type. The modulation ramp
    // starts over, at 1 for unipolar and at 0 for the rest, so that nothing of the former mode
    // stays in it.
    p->modmode = (int32_t)mode;
    param_ramp_put(&p->modulation, mode == MODULATION_UNIPOLAR ? 1 : 0);
}

static void set_modmode(param_object* p, long mode) {
    // First the mode is brought into 0 to 4, then the type has its say. A float takes any of
    // these, an integer only the absolute mode or none: mode 2 on an integer ends as none. All
    // other types get none.
    mode = std::clamp(mode, 0L, 4L);
    if (p->type == PARAMETER_TYPE_INT && mode != MODULATION_ABSOLUTE)
        mode = MODULATION_NONE;
    else if (!is_number(p))
        mode = MODULATION_NONE;
    param_object_setmodmode(p, mode);
    // The modulation range is open only in absolute mode, so its attribute may have to change with
    // the mode.
    refresh_disabled(p);
}

static long allowed_visibility(const param_object* p, long visibility) {
    visibility = std::clamp(visibility, 0L, 2L);
    // What is not numeric cannot have visibility 0, so 0 becomes 1 while 1 and 2 stay.
    return is_numeric(p) ? visibility : std::max(visibility, 1L);
}

void param_object_takelimits(param_object* p) {
    // The limits of an enumeration are positions in its list: four names give 0 to 3. They follow
    // the list and not mmin and mmax, so this has to run again when the number of names changes.
    // Blobs and files keep whatever limits they had.
    if (p->type == PARAMETER_TYPE_ENUM) {
        p->lmin = 0;
        p->lmax = (double)(p->enumcount - 1);
    } else if (is_numeric(p)) {
        p->lmin = p->mmin;
        p->lmax = p->mmax;
    }
}

// With first set, the type is applied without being treated as a change: the range is not handed
// to the owner again and the owner's value is not read anew. The limits, the visibility and the
// shown attributes are brought into line either way.
void param_object_settype(param_object* p, long type, bool first) {
    type = std::clamp(type, 0L, (long)PARAMETER_TYPE_FILE);
    const long before = p->type;
    const bool changed = !first && type != before;
    p->type = (int32_t)type;
    if (type == PARAMETER_TYPE_ENUM) {
        // An enumeration needs at least two names. The numbers 0 and 1 are stored as symbols, as
        // param_object_setenum turns each atom into text.
        const atom standard[] = {{ATYPE_LONG, {0}}, {ATYPE_LONG, {1}}};
        if (p->enumcount < 2)
            param_object_setenum(p, 2, standard);
        // Styles up to the note style do not suit a list of names and become native. A style
        // beyond them, such as custom, is kept.
        if (p->unitstyle <= UNITS_NOTE)
            p->unitstyle = UNITS_NATIVE;
    }
    // This needs the final number of names, so it comes after the list has been filled up.
    param_object_takelimits(p);
    if (changed && is_numeric(p) && before >= PARAMETER_TYPE_BLOB)
        param_object_readowner(p); // nobody has followed its value
    // This goes through the attribute and not straight into the field, and only where the type
    // forbids the present visibility.
    if (const long visibility = allowed_visibility(p, p->invisible); visibility != p->invisible)
        object_attr_setlong(p, param_sym(parameter_invisible), visibility);
    // A parameter that was modulated stays so when it becomes an integer: its mode turns into
    // absolute. Asking for a forbidden mode later is another matter, as set_modmode then gives
    // none.
    if (changed && type == PARAMETER_TYPE_INT && p->modmode && p->modmode != MODULATION_ABSOLUTE)
        param_object_setmodmode(p, MODULATION_ABSOLUTE);
    refresh_disabled(p);
    refresh_choices(p);
    // Writing the range back to itself fits it to the new type and tells the owner. When a float
    // range of 0.5 to 10.7 becomes an integer one, the getter gives 0 and 10, and these are
    // stored. For an enumeration the names go round, which sets the type once more; it then equals
    // the former one, so this does not repeat.
    if (changed) {
        const AttributeValue range(p, param_sym(parameter_range));
        if (range.count > 0)
            object_attr_setvalueof(p, param_sym(parameter_range), range.count, range.atoms);
    }
    if (is_numeric(p))
        reapply(p);
}

static long param_object_parameter_type_set(param_object* p, void*, long count, atom* atoms) {
    if (count > 0 && atoms)
        param_object_settype(p, atom_getlong(atoms), false);
    return KERR_NONE;
}

// Ranges.

void param_object_setrange(param_object* p, double min, double max) {
    // An integer may have at most PARAMETER_MOST_VALUES values, both ends counted, hence the minus
    // 1. The maximum gives way. Unlike the setter of the range attribute, this does not offer the
    // range to the owner.
    if (p->type == PARAMETER_TYPE_INT)
        max = std::min(max, min + PARAMETER_MOST_VALUES - 1);
    p->mmin = min;
    p->mmax = max;
    // The limits of an enumeration come from its list and must not be overwritten by mmin and
    // mmax.
    if (p->type != PARAMETER_TYPE_ENUM) {
        p->lmin = min;
        p->lmax = max;
    }
    param_object_keepwithin(p);
}

static long param_object_parameter_mmin_get(param_object* p, void*, long* count, atom** atoms) {
    // An enumeration reports the first position of its list, as an integer, whatever mmin holds.
    // The getter for the maximum reports the last position in the same way.
    return give_atoms(1, count, atoms, [p](atom* a) {
        if (p->type == PARAMETER_TYPE_ENUM)
            atom_setlong(a, 0);
        else
            atom_setfloat(a, p->mmin);
    });
}

static long param_object_parameter_mmax_get(param_object* p, void*, long* count, atom** atoms) {
    return give_atoms(1, count, atoms, [p](atom* a) {
        if (p->type == PARAMETER_TYPE_ENUM)
            atom_setlong(a, p->enumcount - 1);
        else
            atom_setfloat(a, p->mmax);
    });
}

static long param_object_parameter_mmin_set(param_object* p, void*, long count, atom* atoms) {
    if (count < 1 || !atoms)
        return KERR_NONE;
    // A symbol is no number and leaves the minimum as it is, though the limits are still checked
    // again below.
    double min = atoms->type == ATYPE_SYM ? p->mmin : atom_getfloat(atoms);
    if (p->type == PARAMETER_TYPE_ENUM)
        min = 0;
    else if (p->type == PARAMETER_TYPE_INT)
        min = std::max(min, p->mmax - (PARAMETER_MOST_VALUES - 1));
    p->mmin = p->lmin = min;
    param_object_keepwithin(p);
    return KERR_NONE;
}

static long param_object_parameter_mmax_set(param_object* p, void*, long count, atom* atoms) {
    if (count < 1 || !atoms)
        return KERR_NONE;
    double max = atoms->type == ATYPE_SYM ? p->mmax : atom_getfloat(atoms);
    if (p->type == PARAMETER_TYPE_INT)
        max = std::min(max, p->mmin + (PARAMETER_MOST_VALUES - 1));
    p->mmax = max;
    if (p->type != PARAMETER_TYPE_ENUM) {
        p->lmax = max;
    } else if (!p->enumcount) {
        // An enumeration without names gets numbers for names: a maximum of 3 makes the names 0,
        // 1, 2, 3 and a limit of 3. Clamping before the conversion to an integer keeps the size
        // between 1 and the length of this array. Where names exist already, the limit stays with
        // them.
        atom values[PARAMETER_MOST_VALUES];
        const long size = (long)std::clamp(max + 1, 1., (double)PARAMETER_MOST_VALUES);
        for (long i = 0; i < size; ++i)
            atom_setlong(values + i, i);
        param_object_setenum(p, size, values);
        p->lmax = (double)(size - 1);
    }
    param_object_keepwithin(p);
    return KERR_NONE;
}

static long param_object_parameter_range_get(param_object* p, void*, long* count, atom** atoms) {
    // For an enumeration the range is its list of names, not two numbers. The setter accepts the
    // same form, so what is read here can be written back.
    if (p->type == PARAMETER_TYPE_ENUM)
        return give_copy(p->enumcount, p->enumeration, count, atoms);
    if (!is_number(p)) {
        *count = 0;
        return KERR_GENERIC;
    }
    // These serve unless the owner has a range attribute of its own and answers with exactly two
    // values; then the owner's are reported.
    double range[2] = {p->mmin, p->mmax};
    atom own[2] = {};
    // A size of 2 and a pointer to own offer the owner a place to write to, and this is why the
    // values are read from own afterwards.
    long size = 2;
    atom* at = own;
    if (p->owner && object_attr_get(p->owner, param_sym(parameter_minmax)) &&
        !object_parameter_minmax_get(p->owner, nullptr, &size, &at) && size == 2)
        for (int i = 0; i < 2; ++i)
            range[i] = atom_getfloat(own + i);
    return give_atoms(2, count, atoms,
                      [&](atom* a) {
                          // The count may be below 2, so it limits the loop. For an integer the
                          // fraction is dropped here.
                          for (long i = 0; i < std::min(*count, 2L); ++i)
                              if (p->type == PARAMETER_TYPE_INT)
                                  atom_setlong(a + i, (int64_t)range[i]);
                              else
                                  atom_setfloat(a + i, range[i]);
                      })
               ? KERR_OUT_OF_MEMORY
               : KERR_NONE;
}

static long param_object_parameter_range_set(param_object* p, void*, long count, atom* atoms) {
    // At least two atoms are needed, also for an enumeration: a list with a single name is
    // ignored.
    if (count < 2 || !atoms || !is_numeric(p))
        return KERR_NONE;
    // For an enumeration these stay empty; its names travel in the list instead.
    atom min = {}, max = {};
    if (is_number(p)) {
        if (atoms[0].type == ATYPE_SYM || atoms[1].type == ATYPE_SYM)
            return KERR_NONE;
        // The order of the bounds does not matter: 10 and 2 give 2 to 10. The braces do: with a
        // list std::minmax returns values, while with two plain arguments it would return
        // references to temporaries that are gone after this line.
        const auto [low, high] = std::minmax({atom_getfloat(atoms), atom_getfloat(atoms + 1)});
        if (p->type == PARAMETER_TYPE_INT) {
            // Both ends lose their fraction towards zero, so -1.5 to 3.9 becomes -1 to 3. The most
            // values are counted from the cut minimum.
            const double first = std::trunc(low);
            atom_setlong(&min, (int64_t)first);
            atom_setlong(&max,
                         (int64_t)std::min(std::trunc(high), first + PARAMETER_MOST_VALUES - 1));
        } else {
            atom_setfloat(&min, low);
            atom_setfloat(&max, high);
        }
    }
    // Has to be read before the owner hears of the new range, since the owner may cut its value to
    // it. Without a curve this is not needed.
    double shown = 0;
    const bool curved = p->exponent != 1 && p->owner && param_object_ownervalue(p, &shown);
    // The owner may have its own idea.
    long newcount = count;
    // The owner can change the bounds and can put a list of its own in place of the one given,
    // which is why both are passed by address.
    atom* list = atoms;
    if (p->owner)
        object_parameter_minmax_set_fromrange(p->owner, p->type, &min, &max, count, atoms,
                                              &newcount, &list);
    if (p->type == PARAMETER_TYPE_ENUM) {
        if (newcount > 0 && list)
            object_attr_setvalueof(p, param_sym(parameter_enum), newcount, list);
        // A list that is not the caller's came from the owner and is freed here, after the names
        // have been taken from it.
        if (list && list != atoms)
            sysmem_freeptr(list);
        return KERR_NONE;
    }
    if (!list) // the owner's range is just being set, by way of this
        return KERR_NONE;
    // Read back from the atoms and not from the bounds worked out above, because the owner may
    // have altered them.
    p->mmin = p->lmin = atom_getfloat(&min);
    p->mmax = p->lmax = atom_getfloat(&max);
    const ObjectWatch alive(p);
    // The value from before the change is placed first. param_object_keepwithin reads the owner's
    // present value, which may be cut already.
    if (curved)
        keep_real(p, &shown);
    if (alive.x)
        param_object_keepwithin(p);
    // The two fields were written directly, so their attributes are touched to make the change
    // known. Each touch can run other code, hence the look at the parameter before each one.
    for (int each : {PARAM_parameter_mmin, PARAM_parameter_mmax})
        if (alive.x)
            object_attr_touch(p, s_param_syms[each]);
    return KERR_NONE;
}

// Enumerations.

static void store_symbols(param_object* p, atom*& list, int64_t& size, long count,
                          const atom* atoms) {
    // A longer list is cut to the most values allowed, and a negative count makes an empty one.
    count = std::clamp(count, 0L, (long)PARAMETER_MOST_VALUES);
    auto* const made = count ? (atom*)sysmem_newptr(count * sizeof(atom)) : nullptr;
    // Without memory the former list and its size stay as they were.
    if (count && !made)
        return;
    // Every entry becomes a symbol, numbers too. The new list is complete before the old one is
    // touched, so the atoms given may even lie in the old list.
    for (long i = 0; i < count; ++i)
        atom_setsym(made + i, param_object_textof(1, atoms + i));
    atom* former;
    {
        // List and size change together inside the region, so that nobody there sees one without
        // the other. The old list is freed only after it is out of reach.
        const SchedulerRegion region(p); // messages look for the names in there
        former = std::exchange(list, made);
        size = count;
    }
    if (former)
        sysmem_freeptr(former);
}

// Changes the names and their number but not the limits. Callers have to follow up, by
// param_object_takelimits or by setting the type again.
void param_object_setenum(param_object* p, long count, const atom* atoms) {
    store_symbols(p, p->enumeration, p->enumcount, count, atoms);
}

void param_object_seticons(param_object* p, long count, const atom* atoms) {
    store_symbols(p, p->icons, p->iconcount, count, atoms);
}

static long param_object_parameter_enum_get(param_object* p, void*, long* count, atom** atoms) {
    return give_copy(p->enumcount, p->enumeration, count, atoms);
}

static long param_object_parameter_enum_set(param_object* p, void*, long count, atom* atoms) {
    param_object_setenum(p, count, atoms);
    const SettingState silent(p, SETTING_ORDINARY, false);
    // Setting the type to what it is already runs param_object_settype once more. For an
    // enumeration this fills up a list that is too short, takes the limits from the new number of
    // names and checks the value against them.
    object_attr_setlong(p, param_sym(parameter_type), p->type);
    return KERR_NONE;
}

static long param_object_parameter_enum_icons_get(param_object* p, void*, long* count,
                                                  atom** atoms) {
    return give_copy(p->iconcount, p->icons, count, atoms);
}

static long param_object_parameter_enum_icons_set(param_object* p, void*, long count, atom* atoms) {
    param_object_seticons(p, count, atoms);
    return KERR_NONE;
}

// Modulation.

static long param_object_parameter_modmode_get(param_object* p, void*, long* count, atom** atoms) {
    // Reports only a mode that the type can use. The stored one may differ: an enumeration keeps
    // the mode it had as a float and reports none, and shows it again once it is a float.
    const long mode = p->type == PARAMETER_TYPE_FLOAT ? p->modmode
                      : p->type == PARAMETER_TYPE_INT && p->modmode == MODULATION_ABSOLUTE
                          ? (long)MODULATION_ABSOLUTE
                          : (long)MODULATION_NONE;
    return give_atoms(1, count, atoms, [mode](atom* a) { atom_setlong(a, mode); });
}

static long param_object_parameter_modmode_set(param_object* p, void*, long count, atom* atoms) {
    if (count > 0 && atoms)
        set_modmode(p, atom_getlong(atoms));
    return KERR_NONE;
}

static long param_object_parameter_modrange_get(param_object* p, void*, long* count, atom** atoms) {
    const atom range[] = {{ATYPE_FLOAT, {.as_float = p->modmin}},
                          {ATYPE_FLOAT, {.as_float = p->modmax}}};
    return give_copy(2, range, count, atoms);
}

static long param_object_parameter_modrange_set(param_object* p, void*, long count, atom* atoms) {
    if (count < 2 || !atoms || atoms[0].type == ATYPE_SYM || atoms[1].type == ATYPE_SYM)
        return KERR_NONE;
    // Reversed bounds are put in order, as for the parameter's range. They are not compared with
    // that range.
    const auto [low, high] = std::minmax({atom_getfloat(atoms), atom_getfloat(atoms + 1)});
    p->modmin = low;
    p->modmax = high;
    return KERR_NONE;
}

// Names and texts.

static long param_object_parameter_longname_set(param_object* p, void*, long count, atom* atoms) {
    if (count < 1 || !atoms)
        return KERR_NONE;
    symbol* const name = param_object_textof(count, atoms);
    // An empty name keeps the present one, but the registration below still runs.
    if (name != ps_) {
        // The first of several former names is kept until registration has dealt with it. Renaming
        // from a to b to c while loading leaves a here, which is the name that others still know.
        if (name != p->longname && (!p->oldname || p->oldname == ps_))
            p->oldname = p->longname;
        p->longname = name;
        void* const box = p->owner ? object_parameter_getbox(p->owner) : nullptr;
        if (p->linknames && box) {
            // The mark stands while the box takes the name, so that what this sets off can be told
            // from a naming that began at the box.
            p->naming = 1;
            jbox_set_varname(box, name);
            p->naming = 0;
        }
    }
    // While a patcher is being read, the name is only stored, as registering is left for later.
    if (g_loader_inlowload)
        return KERR_NONE;
    // param_object_loadfn returns at once for a parameter registered in the same place, so the
    // mark has to go first. The name may come out different from the one given when another
    // parameter has it already.
    p->registered = 0;
    param_object_loadfn(p);
    return KERR_NONE;
}

// A scripting name counts more than the long name, as others may know the box by it.
static long param_object_parameter_linknames_set(param_object* p, void*, long count, atom* atoms) {
    if (count < 1 || !atoms)
        return KERR_NONE;
    p->linknames = atom_getlong(atoms) != 0;
    // Switching the link off changes no name. Switching it on makes both names the same at once.
    void* const valueof = p->linknames ? param_object_get_valueof(p) : nullptr;
    if (!valueof)
        return KERR_NONE;
    // A box without a scripting name gets the long name. If it has one, say osc, and the long name
    // is pitch, the long name becomes osc, by way of its attribute so that it is registered too.
    symbol* const name = object_attr_getsym(valueof, param_sym(parameter_scriptname));
    if (!name || name == ps_)
        object_attr_setsym(valueof, param_sym(parameter_scriptname), p->longname);
    else if (name != p->longname)
        object_attr_setsym(valueof, param_sym(parameter_longname), name);
    return KERR_NONE;
}

static long param_object_parameter_shortname_set(param_object* p, void*, long count, atom* atoms) {
    // An empty text leaves the short name as it is. The units below differ: there an empty text
    // clears them.
    if (symbol* const name = param_object_textof(count, atoms); name != ps_)
        p->shortname = name;
    return KERR_NONE;
}

static long param_object_parameter_units_set(param_object* p, void*, long count, atom* atoms) {
    p->units = param_object_textof(count, atoms);
    return KERR_NONE;
}

static long set_text(param_object* p, symbol*& field, symbol* attribute, long count, atom* atoms) {
    // An empty text clears the field only; the owner keeps its own text, because it is told of
    // nothing but texts with content.
    field = param_object_textof(count, atoms);
    if (field != ps_ && p->owner)
        object_attr_setsym(p->owner, attribute, field);
    return KERR_NONE;
}

static long param_object_parameter_info_set(param_object* p, void*, long count, atom* atoms) {
    return set_text(p, p->info, common_sym(annotation), count, atoms);
}

static long param_object_parameter_annotation_name_set(param_object* p, void*, long count,
                                                       atom* atoms) {
    return set_text(p, p->annotation_name, "annotation_name"_sym, count, atoms);
}

// Values.

static long param_object_parameter_maxval_get(param_object* p, void*, long* count, atom** atoms) {
    // The parameter holds no value of this kind itself: reading and writing go to the owner.
    // Without one, reading gives an empty value and writing does nothing, neither being an error.
    if (p->owner)
        return object_attr_getvalueof(p->owner, param_sym(valueof), count, atoms);
    *count = 0;
    return KERR_NONE;
}

static long param_object_parameter_maxval_set(param_object* p, void*, long count, atom* atoms) {
    return p->owner ? object_attr_setvalueof(p->owner, param_sym(valueof), count, atoms)
                    : (long)KERR_NONE;
}

static long param_object_parameter_liveval_set(param_object* p, void*, long count, atom* atoms) {
    if (count < 1 || !atoms || !p->owner || !p->registered)
        return KERR_NONE;
    const double value = atom_getfloat(atoms);
    // The ramp gets the value already clipped and stepped, while the setter below is handed the
    // one that was asked for.
    param_ramp_put(&p->automation, param_object_clip_and_step(p, value));
    return param_object_parameter_liveval_setter(p, value);
}

static long param_object_parameter_initial_get(param_object* p, void*, long* count, atom** atoms) {
    return p->initial ? give_copy(p->initial->ac, p->initial->av, count, atoms)
                      : give_copy(0, nullptr, count, atoms);
}

static long param_object_parameter_initial_set(param_object* p, void*, long count, atom* atoms) {
    if (count < 1 || !atoms) {
        free_atoms(p->initial);
        return KERR_NONE;
    }
    // A list wrapped in an array object is opened, so that its contents are stored and not the
    // object.
    if (atomisatomarray(atoms))
        atomarray_getatoms((_atomarray*)atoms->value.as_obj, &count, &atoms);
    // Offers room for a single atom that the atoms may point to after the call, so it has to last
    // until keep_atoms has copied them.
    atom place;
    param_object_takeitem(p, &count, &atoms, &place);
    // A numeric parameter keeps just the first atom: 3 5 7 is stored as 3. Other types keep the
    // whole list.
    _atomarray* const kept = keep_atoms(is_numeric(p) ? std::min(count, 1L) : count, atoms);
    if (!kept)
        return KERR_GENERIC;
    // The old value goes only now, so that a failed copy leaves it in place.
    free_atoms(p->initial);
    p->initial = kept;
    // Before registration the initial value also serves as the present one. Afterwards the present
    // value is left alone.
    if (!p->registered)
        param_object_parameter_setblobval(p, kept->ac, kept->av);
    return KERR_NONE;
}

static long param_object_parameter_initial_enable_set(param_object* p, void*, long count,
                                                      atom* atoms) {
    if (count < 1 || !atoms)
        return KERR_NONE;
    p->initial_enable = atom_getlong(atoms) != 0;
    // Switching this on makes the present value the initial one, and so overwrites a stored
    // initial. Before registration that does not happen. Code that brings an initial value of its
    // own, such as take_settings, writes the field directly for this reason.
    if (p->initial_enable && p->registered && p->owner)
        object_parameter_current_to_initial(p->owner);
    return KERR_NONE;
}

// The rest.

static long param_object_parameter_unitstyle_set(param_object* p, void*, long count, atom* atoms) {
    if (count < 1 || !atoms || !p->owner)
        return KERR_NONE;
    const long style = atom_getlong(atoms);
    // An enumeration knows two styles: whatever lies below native becomes custom, the rest native.
    // Other types accept all styles from 0 to native.
    p->unitstyle = (int32_t)(p->type == PARAMETER_TYPE_ENUM
                                 ? (long)(style < UNITS_NATIVE ? UNITS_CUSTOM : UNITS_NATIVE)
                                 : std::clamp(style, 0L, (long)UNITS_NATIVE));
    // For an enumeration, the units are open only with the custom style.
    refresh_disabled(p);
    return KERR_NONE;
}

static long param_object_parameter_exponent_set(param_object* p, void*, long count, atom* atoms) {
    if (count < 1 || !atoms)
        return KERR_NONE;
    // Stored first, because the new place on the curve is worked out with it.
    p->exponent = atom_getfloat(atoms);
    place_on_curve(p); // the range is the same: no reason to touch the owner
    return KERR_NONE;
}

static long param_object_parameter_steps_set(param_object* p, void*, long count, atom* atoms) {
    if (count < 1 || !atoms)
        return KERR_NONE;
    // A negative number of steps counts as 0. The value may now lie between two steps, so it is
    // checked again.
    p->steps = std::max<int64_t>(atom_getlong(atoms), 0);
    reapply(p);
    return KERR_NONE;
}

static long param_object_parameter_invisible_get(param_object* p, void*, long* count,
                                                 atom** atoms) {
    // The type may have changed since the value was stored, so it is checked on reading as well as
    // on writing.
    return give_atoms(1, count, atoms,
                      [p](atom* a) { atom_setlong(a, allowed_visibility(p, p->invisible)); });
}

static long param_object_parameter_invisible_set(param_object* p, void*, long count, atom* atoms) {
    if (count > 0 && atoms)
        p->invisible = (int8_t)allowed_visibility(p, atom_getlong(atoms));
    return KERR_NONE;
}

static long param_object_parameter_type_enable_set(param_object* p, void*, long count,
                                                   atom* atoms) {
    p->type_enable = (int8_t)(count > 0 && atoms ? atom_getlong(atoms) : 0);
    // The valueof object gets the atoms as they came, also when there are none and the field here
    // has become 0.
    if (void* const valueof = param_object_get_valueof(p))
        object_attr_setvalueof(valueof, param_sym(parameter_type_enable), count, atoms);
    return KERR_NONE;
}

static long param_object_parameter_mapping_index_set(param_object* p, void*, long count,
                                                     atom* atoms) {
    // Only an integer is accepted, and anything else is reported as an error, while most setters
    // here pass over unsuitable input in silence.
    if (count < 1 || !atoms || atoms->type != ATYPE_LONG)
        return KERR_GENERIC;
    p->mapping_index = atom_getlong(atoms);
    return KERR_NONE;
}

static long param_object_parameter_fileref_path_set(param_object* p, void*, long count,
                                                    atom* atoms) {
    if (count < 1 || !atoms || atoms->type != ATYPE_SYM)
        return KERR_NONE;
    // The path has to be in place before the call below announces the change. Anything but a
    // symbol leaves it alone.
    p->fileref_path = atom_getsym(atoms);
    param_object_fileref_changed(p);
    return KERR_NONE;
}

static long param_object_parameter_learning_mode_get(param_object* p, void*, long* count,
                                                     atom** atoms) {
    // The mode is asked from the device each time and not read from the field. It stays 0 without
    // a device or without the method. The colour is there because the method fills it; it is not
    // used.
    int32_t mode = 0;
    double color[4] = {};
    if (void* const device = param_object_get_plugdevice(p))
        if (const method ask = zgetfn(device, "getlearningcolor"_sym))
            ask(device, color, &mode);
    return give_atoms(1, count, atoms, [mode](atom* a) { atom_setlong(a, mode); });
}

// What only the owner's attribute knows.
static long forward_get(param_object* p, _attr* attribute, long* count, atom** atoms) {
    // The name is taken from the attribute being asked, so one pair of functions serves several
    // rows of the table. Without a valueof object the value is empty.
    if (void* const valueof = param_object_get_valueof(p))
        return object_attr_getvalueof(valueof, attribute->name, count, atoms);
    *count = 0;
    return KERR_NONE;
}

static long forward_set(param_object* p, _attr* attribute, long count, atom* atoms) {
    void* const valueof = param_object_get_valueof(p);
    return valueof ? object_attr_setvalueof(valueof, attribute->name, count, atoms)
                   : (long)KERR_NONE;
}

void param_object_addattributes(zubclass* c) {
    // One pair of flags keeps an attribute from the user altogether; the other lets it be read but
    // not set.
    constexpr long hidden = ATTR_FLAG_USER_NOGET | ATTR_FLAG_USER_NOSET;
    constexpr long fixed = ATTR_FLAG_NOSET | ATTR_FLAG_USER_NOSET;
// A row made this way has no accessors, so a written value goes into the field unchecked and
// nothing else is refreshed. A setting on which others depend needs a full row with a setter.
#define FIELD(name, type, field)                                                                   \
    { "parameter_" name, type, 0, offsetof(param_object, field) }
// Every such row names the same offset, as its accessors find the real data. Both accessors are
// therefore required, and their names are built from the second argument.
#define LIST(name, accessor)                                                                       \
    {                                                                                              \
        "parameter_" name, "atom", 0, offsetof(param_object, text),                                \
            param_object_parameter_##accessor##_get, param_object_parameter_##accessor##_set,      \
            PARAMETER_MOST_VALUES                                                                  \
    }
    // The type text of a row has to match the field's type in the struct, because the compiler
    // does not compare them: int32 for an int32_t, char for a field of one byte.
    const attributerow rows[] = {
        FIELD("order", "long", order),
        {"parameter_index", "long", hidden, offsetof(param_object, index)},
        {.name = "parameter_linknames",
         .type = "char",
         .offset = offsetof(param_object, linknames),
         .set = param_object_parameter_linknames_set},
        {.name = "parameter_longname",
         .type = "symbol",
         .offset = offsetof(param_object, longname),
         .set = param_object_parameter_longname_set},
        {.name = "parameter_scriptname", .type = "symbol", .get = forward_get, .set = forward_set},
        {.name = "parameter_shortname",
         .type = "symbol",
         .offset = offsetof(param_object, shortname),
         .set = param_object_parameter_shortname_set},
        {.name = "parameter_type",
         .type = "int32",
         .offset = offsetof(param_object, type),
         .set = param_object_parameter_type_set},
        {.name = "parameter_mmin",
         .type = "float64",
         .offset = offsetof(param_object, mmin),
         .get = param_object_parameter_mmin_get,
         .set = param_object_parameter_mmin_set},
        {.name = "parameter_mmax",
         .type = "float64",
         .offset = offsetof(param_object, mmax),
         .get = param_object_parameter_mmax_get,
         .set = param_object_parameter_mmax_set},
        {.name = "parameter_maxval",
         .type = "atom",
         .get = param_object_parameter_maxval_get,
         .set = param_object_parameter_maxval_set},
        LIST("enum", enum),
        LIST("enum_icons", enum_icons),
        LIST("range", range),
        FIELD("lmin", "float64", lmin),
        FIELD("lmax", "float64", lmax),
        {.name = "parameter_liveval",
         .type = "float64",
         .offset = offsetof(param_object, liveval),
         .set = param_object_parameter_liveval_set},
        {.name = "parameter_modmode",
         .type = "int32",
         .offset = offsetof(param_object, modmode),
         .get = param_object_parameter_modmode_get,
         .set = param_object_parameter_modmode_set},
        FIELD("modmin", "float64", modmin),
        FIELD("modmax", "float64", modmax),
        LIST("modrange", modrange),
        {.name = "parameter_initial_enable",
         .type = "char",
         .offset = offsetof(param_object, initial_enable),
         .set = param_object_parameter_initial_enable_set},
        LIST("initial", initial),
        {.name = "parameter_initial_editable",
         .type = "char",
         .get = forward_get,
         .set = forward_set},
        {.name = "parameter_unitstyle",
         .type = "int32",
         .offset = offsetof(param_object, unitstyle),
         .set = param_object_parameter_unitstyle_set},
        {.name = "parameter_exponent",
         .type = "float64",
         .offset = offsetof(param_object, exponent),
         .set = param_object_parameter_exponent_set},
        {.name = "parameter_steps",
         .type = "long",
         .offset = offsetof(param_object, steps),
         .set = param_object_parameter_steps_set},
        FIELD("speedlim", "float64", speedlim),
        FIELD("defer", "char", defer),
        {.name = "parameter_units",
         .type = "symbol",
         .offset = offsetof(param_object, units),
         .set = param_object_parameter_units_set},
        {.name = "parameter_annotation_name",
         .type = "symbol",
         .offset = offsetof(param_object, annotation_name),
         .set = param_object_parameter_annotation_name_set},
        {.name = "parameter_info",
         .type = "symbol",
         .offset = offsetof(param_object, info),
         .set = param_object_parameter_info_set},
        FIELD("bogus", "int32", bogus),
        {.name = "parameter_focus",
         .type = "char",
         .offset = offsetof(param_object, focus),
         .marks = "readonly"},
        {.name = "parameter_invisible",
         .type = "char",
         .offset = offsetof(param_object, invisible),
         .get = param_object_parameter_invisible_get,
         .set = param_object_parameter_invisible_set},
        {.name = "parameter_type_enable",
         .type = "char",
         .offset = offsetof(param_object, type_enable),
         .set = param_object_parameter_type_enable_set},
        FIELD("automation_value", "float64", automation.value),
        FIELD("modulation_value", "float64", modulation.value),
        FIELD("automation_state", "int32", automation_state),
        FIELD("dirty", "char", dirty),
        FIELD("assignment_text_midi", "symbol", assignment_midi),
        FIELD("assignment_text_key", "symbol", assignment_key),
        FIELD("assignment_text_macro", "symbol", assignment_macro),
        {.name = "parameter_learning_mode",
         .type = "int32",
         .flags = fixed,
         .offset = offsetof(param_object, learning_mode),
         .get = param_object_parameter_learning_mode_get},
        {.name = "parameter_mapping_index",
         .type = "long",
         .offset = offsetof(param_object, mapping_index),
         .set = param_object_parameter_mapping_index_set,
         .marks = "invisible"},
        {.name = "parameter_fileref_path",
         .type = "symbol",
         .flags = ATTR_FLAG_USER_NOSET,
         .offset = offsetof(param_object, fileref_path),
         .set = param_object_parameter_fileref_path_set},
        {"parameter_fileref_displaypath", "symbol", fixed,
         offsetof(param_object, fileref_displaypath)},
        {"parameter_fileref_displayname", "symbol", fixed,
         offsetof(param_object, fileref_displayname)},
        FIELD("noblobcache", "char", noblobcache),
    };
#undef FIELD
#undef LIST
    class_addrows(c, rows);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

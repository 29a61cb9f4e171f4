// What objects, and others on their behalf, ask of their parameter.
#include "kernel/attributes/attributes.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/attributes/attributevalue.h"
#include "kernel/checks.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/object_attr.h"
#include "kernel/object/owned.h"
#include "kernel/object/patcheraround.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/watch.h"
#include "kernel/upcalls.h"
#include "parameters/classes.h"
#include "parameters/hub.h"
#include "parameters/mapping.h"
#include "parameters/parameters.h"
#include "parameters/valueof.h"
#include "patcher/boxes/restoring.h"
#include "zub/atom.h"
#include "zub/eventcontext.h"
#include "zub/post.h"
#include "zub/registry.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <iterator>
#include <string>

// The parameters that were asked for last, by their owners. They leave when either goes.
static std::atomic<param_object*> s_recent[1024];

// The shift leaves the top 24 bits of a 64-bit product, and the remainder by 1024 keeps ten of
// them. Two owners can share a place, so a reader must compare the owner before it trusts the
// entry.
static std::atomic<param_object*>& recent_place(const void* x) {
    return s_recent[((uintptr_t)x * 0x9e3779b97f4a7c15 >> 40) % std::size(s_recent)];
}

param_object* object_parameter_getparameter(void* x) {
    // The entry is dereferenced without any further check, so object_parameter_forgetrecent must
    // have cleared it before the parameter's memory goes.
    param_object* const recent = recent_place(x).load(std::memory_order_acquire);
    if (recent && recent->owner == x && x)
        return recent;
    void* p = nullptr;
    object_obex_lookup(x, param_sym(_parameter), &p);
    // Only a parameter whose owner is x is remembered; another one would fail the test above each
    // time and merely push out a useful entry.
    if (p && ((param_object*)p)->owner == x)
        recent_place(x).store((param_object*)p, std::memory_order_release);
    return (param_object*)p;
}

// Clears the place whoever holds it. If that is another owner, its next lookup just goes through
// the extension again.
void object_parameter_forgetrecent(void* x) {
    recent_place(x).store(nullptr, std::memory_order_release);
}

static param_object* enabled_parameter(void* x) {
    param_object* const p = object_parameter_getparameter(x);
    return p && p->enabled ? p : nullptr;
}

void* object_parameter_getbox(void* x) {
    void* box = nullptr;
    object_obex_lookup(x, common_sym(hash_B), &box);
    return box;
}

static bool is_value_class(void* x) {
    const zubclass* const c = object_class(x);
    return c && c->flags & CLASS_FLAG_PARAMETER;
}

// Declaring. What an object says of its type waits in its extension until it becomes a parameter.

static _dictionary* take_dictionary(void* x, symbol* key) {
    void* d = nullptr;
    // Chucking takes the entry out without freeing the dictionary, which from then on belongs to
    // the caller.
    if (!object_obex_lookup(x, key, &d) && d)
        object_obex_chuck(x, key);
    return (_dictionary*)d;
}

// A saved value is no setting: the parameter restores it.
static void forget_savedvalue() {
    auto* d = (_dictionary*)common_sym(hash_D)->thing;
    // The settings may lie one level down, in "saved_object_attributes"; when that is there, the
    // value is removed from it and not from the outer dictionary.
    if (_dictionary* const inner = dictionary_in(d, "saved_object_attributes"_sym))
        d = inner;
    if (d && dictionary_hasentry(d, param_sym(valueof)))
        dictionary_deleteentry(d, param_sym(valueof));
}

// Stores the 0 that parameter_api_objectismappable refuses on, and hides the attribute, so the
// user sees no switch for it.
static void hide_mappable(void* x) {
    object_attr_setlong(x, param_sym(parameter_mappable), 0);
    object_attr_setinvisible(x, param_sym(parameter_mappable), 1);
}

// Nearly no object becomes a parameter, so one that says nothing keeps nothing.
long object_parameter_alloc(void* x) {
    if (!object_obex_get(x))
        return KERR_GENERIC;
    // Once there is a parameter, the saved value is left in place.
    if (!object_parameter_getparameter(x))
        forget_savedvalue();
    return KERR_NONE;
}

// Records type and parameter_type_enable under _parameter_initinfo. make_settings takes them from
// there when the parameter is created, so a call after that has no effect.
long object_parameter_init_flags(void* x, long type, long flags) {
    if (!object_obex_get(x))
        return KERR_GENERIC;
    if (object_parameter_getparameter(x))
        return KERR_NONE;
    forget_savedvalue();
    _dictionary* const info = dictionary_new();
    if (!info)
        return KERR_OUT_OF_MEMORY;
    // A type of -1 means that the object names none, and then a saved type or the class prototype
    // may supply it.
    if (type != -1)
        dictionary_appendlong(info, param_sym(parameter_type), type);
    // With 0 or 3, make_settings lets the object's type win over a saved one; with 2, a saved type
    // stays. A blob of a class without the parameter flag gets 3, for example, unless bit 0 of
    // flags turns it into 0.
    if (flags & 1)
        dictionary_appendlong(info, param_sym(parameter_type_enable), 0);
    else if (is_value_class(x))
        dictionary_appendlong(info, param_sym(parameter_type_enable), 2);
    else if (type == PARAMETER_TYPE_BLOB)
        dictionary_appendlong(info, param_sym(parameter_type_enable), 3);
    if (type == PARAMETER_TYPE_BLOB && (flags & 1 || !is_value_class(x)))
        hide_mappable(x);
    // The extension holds info from here on; make_settings takes it out and frees it.
    return object_obex_store(x, param_sym(_parameter_initinfo), info);
}

long object_parameter_init(void* x, long type) {
    return object_parameter_init_flags(x, type, 0);
}

// Becoming a parameter.

static _dictionary* take_settings(void* x) {
    // The object's own saved settings come before those of its box, and the search ends at the
    // first holder that has some.
    for (void* holder : {x, object_parameter_getbox(x)}) {
        void *saved = nullptr, *settings = nullptr;
        if (!holder || object_obex_lookup(holder, "saved_attribute_attributes"_sym, &saved) ||
            !saved || dictionary_getdictionary((_dictionary*)saved, param_sym(valueof), &settings))
            continue;
        // Taken out without being freed, because the settings are returned and the caller frees
        // them.
        dictionary_chuckentry((_dictionary*)saved, param_sym(valueof));
        return (_dictionary*)settings;
    }
    return nullptr;
}

// Merges three sources. Saved settings come first, then the class prototype, then what the object
// declared; each later source only adds keys that are still absent. The caller owns the result.
static _dictionary* make_settings(void* x) {
    _dictionary* d = take_settings(x);
    // The prototype belongs to the class, and fill deletes the keys that it uses, so a clone is
    // handed on and never the prototype itself.
    if (_dictionary* const standard = class_parameter_prototype(object_class(x), 0)) {
        if (d)
            dictionary_copyunique(d, standard);
        else
            d = dictionary_clone(standard);
    }
    if (!d)
        d = dictionary_new();
    if (!d)
        return nullptr;
    _dictionary* const info = take_dictionary(x, param_sym(_parameter_initinfo));
    if (!info) {
        if (is_value_class(x) && !dictionary_hasentry(d, param_sym(parameter_type_enable)))
            dictionary_appendlong(d, param_sym(parameter_type_enable), 2);
        return d;
    }
    // 1 stands when the object recorded no choice, and saved settings then keep precedence.
    long choice = 1;
    dictionary_getlong(info, param_sym(parameter_type_enable), &choice);
    // Deleting the saved keys lets the copy below put in the object's own. If the object declared
    // a blob with choice 3 and the file says another type, the file's type goes and the blob's is
    // copied. Without a declared type nothing is deleted.
    if (choice == 0 || choice == 3) // the object decides, whatever a file says
        for (symbol* key : {param_sym(parameter_type), param_sym(parameter_type_enable)})
            if (dictionary_hasentry(info, key) &&
                dictionary_hasentry(info, param_sym(parameter_type)))
                dictionary_deleteentry(d, key);
    dictionary_copyunique(d, info);
    object_free(info);
    return d;
}

// The range that the object has comes before a saved one, and may be wider than a parameter's own.
static bool take_ownrange(param_object* p) {
    atom range[2] = {};
    long count = 2;
    // The owner writes into this local array, so nothing has to be freed; fewer than two atoms
    // count as no range.
    atom* atoms = range;
    if (!object_parameter_hasrange(p->owner) ||
        object_parameter_minmax_get(p->owner, nullptr, &count, &atoms) || count < 2)
        return false;
    p->mmin = p->lmin = atom_getfloat(range);
    p->mmax = p->lmax = atom_getfloat(range + 1);
    if (p->type != PARAMETER_TYPE_ENUM)
        return true;
    // This time atoms is null, so the list comes in memory that is freed below, after the
    // parameter has taken its items.
    count = 0;
    atoms = nullptr;
    if (!object_parameter_ownenum(p->owner, &count, &atoms))
        param_object_setenum(p, count, atoms);
    sysmem_freeptr(atoms);
    // An enum's linear range runs over item numbers: three items give 0 to 2, and an empty list
    // gives 0 to 0 instead of ending at -1.
    p->lmin = 0;
    p->lmax = (double)std::max<int64_t>(p->enumcount - 1, 0);
    return true;
}

// Takes the owner's range anew, brings the parameter's value within it, and then touches
// parameter_range so that observers learn of it. Does nothing for blobs, files, disabled
// parameters or owners without a range.
void param_object_followowner(param_object* p) {
    if (!p->enabled || !p->owner || !is_numeric(p) || !take_ownrange(p))
        return;
    param_object_keepwithin(p);
    object_attr_touch(p, param_sym(parameter_range));
}

// Consumes the settings. Keys whose order matters are taken by hand and deleted: items, type,
// range, exponent, then value and name. The loop at the end sets whatever is left as plain
// attributes, so a key that stayed in by mistake would be applied twice.
static void fill(param_object* p, _dictionary* d) {
    // A missing key leaves value untouched, so callers put the default in first.
    const auto take_long = [d](symbol* key, long* value) {
        const bool found = !dictionary_getlong(d, key, value);
        if (found)
            dictionary_deleteentry(d, key);
        return found;
    };
    const auto take_float = [d](symbol* key, double* value) {
        if (!dictionary_getfloat(d, key, value))
            dictionary_deleteentry(d, key);
    };
    long choice = p->type_enable, type = 0, count = 0;
    take_long(param_sym(parameter_type_enable), &choice);
    p->type_enable = (int8_t)choice;
    atom* atoms = nullptr;
    if (!dictionary_getatoms(d, param_sym(parameter_enum), &count, &atoms)) {
        param_object_setenum(p, count, atoms);
        dictionary_deleteentry(d, param_sym(parameter_enum));
    }
    const bool typed = take_long(param_sym(parameter_type), &type);
    if (typed)
        param_object_settype(p, type, true);
    // A box that comes back has the range that it had, which its owner may have taken in part only.
    const bool ranged = Restoring::isOn() && (dictionary_hasentry(d, param_sym(parameter_mmin)) ||
                                              dictionary_hasentry(d, param_sym(parameter_mmax)));
    // Together: one after the other, each would be cut by what the other still is.
    double min = p->mmin, max = p->mmax;
    // A missing bound keeps the present one: with only a maximum of 10 saved and a present minimum
    // of 0, the range becomes 0 to 10.
    take_float(param_sym(parameter_mmin), &min);
    take_float(param_sym(parameter_mmax), &max);
    param_object_setrange(p, min, max);
    take_float(param_sym(parameter_exponent), &p->exponent);

    // While a box is becoming mapped, the owner is told to have a range before the lines below
    // look for one; the default type depends on the answer.
    if (!typed && object_parameter_enable_inmapping() &&
        object_attr_get(p->owner, param_sym(parameter_minmax)))
        object_attr_setlong(p->owner, param_sym(parameter_hasminmax), 1);
    // The owner's range replaces the one just set, unless a box is being restored and brought at
    // least one bound.
    if (!ranged)
        take_ownrange(p);
    // Without a saved or declared type, a value class whose owner has a range becomes a float, and
    // anything else a blob.
    if (!typed)
        param_object_settype(p,
                             is_value_class(p->owner) && object_parameter_hasrange(p->owner)
                                 ? PARAMETER_TYPE_FLOAT
                                 : PARAMETER_TYPE_BLOB,
                             true);

    double value;
    // This needs the final range and type, since the conversion to the linear value uses them.
    // Without a saved value, the owner's present one is read.
    const bool valued = !dictionary_getfloat(d, param_sym(parameter_maxval), &value);
    if (valued) {
        p->liveval = param_object_real2linear(p, value);
        param_ramp_put(&p->automation, p->liveval);
    } else {
        param_object_readowner(p);
    }
    dictionary_deleteentry(d, param_sym(parameter_maxval));
    if (!dictionary_getatoms(d, param_sym(parameter_longname), &count, &atoms) && count == 1 &&
        atoms->type != ATYPE_OBJ)
        p->longname = param_object_textof(1, atoms); // a patcher's argument may be a number
    dictionary_deleteentry(d, param_sym(parameter_longname));
    atom speed;
    // Only an integer 0 is replaced, by 1.0; a float 0 passes to the loop below unchanged.
    if (!dictionary_getatom(d, param_sym(parameter_speedlim), &speed) && speed.type == ATYPE_LONG &&
        speed.value.as_long == 0)
        dictionary_appendfloat(d, param_sym(parameter_speedlim), 1);

    // Keys that the parameter has no attribute for are skipped without an error.
    for (symbol* const key : keys_of(d))
        if (object_attr_get(p, key))
            dictionary_getattribute(d, key, key, p);
}

// Finds the parameter of x or, if create is set, makes one. The result is null when x has no
// extension or when the object cannot be made.
param_object* object_parameter_lookup(void* x, long create) {
    if (param_object* const known = object_parameter_getparameter(x))
        return known;
    if (!create || !object_obex_get(x))
        return nullptr;
    auto* const p = (param_object*)object_new("nobox"_sym, param_sym(param_object), x);
    if (!p) {
        object_error(x, "%s: could not create parameter object", object_classname(x)->name);
        return nullptr;
    }
    object_attach_byptr_register(p, x, "box"_sym);
    void* const box = object_parameter_getbox(x);
    // A box that is not a user interface object is separate from the object in it, so the
    // parameter is attached to both. The test box != x avoids attaching twice to the same one.
    if (class_is_box(object_class(x)) && !class_is_ui(object_class(x)) && box && box != x)
        object_attach_byptr_register(p, box, "box"_sym);
    p->enabled = 1;
    // Stored before fill runs, so that calls which fill makes through the owner find this
    // parameter instead of creating a second one.
    object_obex_storeflags(x, param_sym(_parameter), p, KFLAG_DATA);
    if (_dictionary* const settings = make_settings(x)) {
        fill(p, settings);
        object_free(settings);
    }
    return p;
}

void object_parameter_ownerready(void* x) {
    param_object* const p = object_parameter_getparameter(x);
    if (p && p->early)
        param_object_ownerready(p);
}

// An object that has no parameter reads as 0, and reading does not create one.
long object_parameter_enable_get(void* x, void*, long* count, atom** atoms) {
    main_thread_only();
    const param_object* const p = object_parameter_getparameter(x);
    return give_atoms(1, count, atoms, [p](atom* a) { atom_setlong(a, p && p->enabled); });
}

// Gives the object its "valueof".
static long object_parameter_enable(void* x, param_object* p) {
    void* const attribute = attr_param_new(x, "valueof", "float64"_sym, 0,
                                           (method)object_valueof_get, (method)object_valueof_set);
    // The attribute is still owned here if adding it fails, so it is freed; once added, it belongs
    // to the object and object_parameter_free deletes it.
    if (!attribute || object_addattr(x, attribute)) {
        object_free(attribute);
        return KERR_GENERIC;
    }
    object_attach_byptr_register(x, attribute, "nobox"_sym);
    p->valueof = attribute;
    object_attr_setlong(attribute, param_sym(parameter_type_enable), p->type_enable);
    object_attr_setlong(attribute, param_sym(parameter_initial_editable), 1);
    // The owner may adjust the attribute, and it runs after the defaults above so that its choices
    // are the ones that stay.
    if (const method adjust = zgetfn(x, "parameter_attr_override"_sym))
        adjust(x, attribute);
    object_parameter_enable_dummy_attrs(x);
    return KERR_NONE;
}

// Somebody may switch it on again, who wants its keys and controllers back then.
static void keep_mappings(param_object* p) {
    Owned<_dictionary> kept(dictionary_new());
    param_hub_appendmappings(p->hub, p->owner, kept.get());
    // An empty dictionary is not stored, and Owned frees it. Otherwise release passes it to the
    // extension of the parameter, which outlives the switching off.
    if (dictionary_getentrycount(kept.get()))
        object_obex_store(p, "##mappings##"_sym, kept.release());
}

static void take_keptmappings(param_object* p) {
    void* kept = nullptr;
    // Without a hub the mappings stay stored, and a later call can still take them.
    if (!p->hub || object_obex_lookup(p, "##mappings##"_sym, &kept) || !kept)
        return;
    // Removed from the extension before Owned takes charge, since otherwise both would free the
    // same dictionary.
    object_obex_chuck(p, "##mappings##"_sym);
    const Owned<_dictionary> mappings((_dictionary*)kept);
    param_hub_takemappings(p->hub, p->owner, mappings.get());
}

// Switching off takes away the object's valueof but keeps the parameter, disabled. Switching on
// makes a parameter if there is none or revives the kept one, and only one that is not yet
// registered goes on to receive its name.
long object_parameter_enable_set(void* x, void*, long count, atom* atoms) {
    main_thread_only();
    const bool on = count > 0 && atoms && atom_getlong(atoms);
    // Switching off passes create as 0, so an object that never was a parameter does not become
    // one just to be disabled.
    param_object* const p = object_parameter_lookup(x, on);
    if (!p)
        return KERR_NONE;
    p->enabled = on;
    if (!on) {
        void* const inside = patcher_around(x);
        if (p->hub) {
            // The mappings are gathered while the hub still has them; the next call tells the map
            // that the parameter goes.
            keep_mappings(p);
            parameter_map_parametergoes(p->hub->data->owner, p, inside);
        }
        // BOGUS_OFF is what the next switching on looks for, to know that it must attach again and
        // read the owner's value.
        object_attr_setlong(p, param_sym(parameter_bogus), BOGUS_OFF);
        object_parameter_free(x);
        return KERR_NONE;
    }
    p->owner = x;
    // The attribute is missing both for a new parameter and for one that was switched off, so both
    // cases make it here.
    if (!object_attr_get(x, param_sym(valueof)) && object_parameter_enable(x, p))
        return KERR_GENERIC;
    // Undoes the switching off: attaches again, goes live, and reads the owner, whose value may
    // have changed while the parameter was off.
    if (p->bogus == BOGUS_OFF) {
        object_attach_byptr(x, p);
        object_attr_setlong(p, param_sym(parameter_bogus), BOGUS_LIVE);
        param_object_readowner(p);
    }
    object_attr_setlong(p, param_sym(parameter_type), p->type);
    if (p->registered) { // it was off
        take_keptmappings(p);
        return KERR_NONE;
    }
    void* const valueof = param_object_get_valueof(p);
    if (!Restoring::isOn())
        object_attr_setvalueof(valueof, param_sym(parameter_scriptname), 0, nullptr);
    // Setting the long name can run other code that frees the parameter, so each later use of p
    // asks alive first.
    const ObjectWatch alive(p);
    const int8_t linked = p->linknames;
    // Cleared only while the name is set, and put back afterwards if the parameter is still there.
    if (Restoring::isOn() || jpatcher_loading_eventcontext())
        p->linknames = 0; // the box has its name already, by which scripts know it
    object_attr_setsym(valueof, param_sym(parameter_longname), p->longname);
    if (alive.x)
        p->linknames = linked;
    if (alive.x && object_parameter_enable_inmapping())
        param_object_keepenabled(p);
    return KERR_NONE;
}

// Detaches the object from its parameter and removes valueof, yet does not free the parameter or
// take it out of the extension; object_parameter_enable_set relies on finding it again.
void object_parameter_free(void* x) {
    object_parameter_disable_dummy_attrs(x);
    if (param_object* const p = object_parameter_getparameter(x)) {
        object_detach_byptr(x, p);
        p->valueof = p->plugdevice = nullptr;
        // Without this the cleared plugdevice would pass for a known absence of a device instead
        // of one still to be looked up.
        p->devicecached = 0;
    }
    // Stands outside the test for a parameter, so a valueof attribute is removed even when there
    // is none.
    if (void* const valueof = object_attr_get(x, param_sym(valueof))) {
        object_detach_byptr(x, valueof);
        object_deleteattr(x, param_sym(valueof));
    }
}

long object_parameter_mappable_get(void* x, void*, long* count, atom** atoms) {
    main_thread_only();
    long on = 1;
    // Nothing stored means mappable, which matches the default in parameter_api_objectismappable.
    if (object_obex_lookuplong(x, param_sym(parameter_mappable), &on))
        on = 1;
    return give_atoms(1, count, atoms, [on](atom* a) { atom_setlong(a, on); });
}

long object_parameter_mappable_set(void* x, void*, long count, atom* atoms) {
    main_thread_only();
    return object_obex_storelong(x, param_sym(parameter_mappable),
                                 count > 0 && atoms ? atom_getlong(atoms) : 1);
}

void object_parameter_dictionary_process(void* x, _dictionary* d) {
    // The comparison covers 11 characters including the last underscore: "_parameter_initial" is
    // dropped, while "_parameter" alone would stay.
    for (symbol* const key : keys_of(d))
        if (!strncmp(key->name, "_parameter_", 11))
            dictionary_deleteentry(d, key);
    attr_dictionary_process(x, d);
}

// The attribute "valueof".

static double owner_value(param_object* p, bool notify) {
    double value = 0;
    // When the parameter must stay silent, the owner is not asked and the value last handed to it
    // serves instead.
    if (!notify)
        value = p->held;
    else if (p->owner)
        param_object_ownervalue(p, &value);
    // Whole types round down and not to nearest: 2.7 gives 2, and -0.5 gives -1.
    return is_whole(p) ? std::floor(value) : value;
}

long object_valueof_get(void* x, void*, long* count, atom** atoms) {
    param_object* const p = object_parameter_getparameter(x);
    // Blobs, files and objects without a parameter answer with the object's own value, in as many
    // atoms as it has.
    if (!p || !is_numeric(p))
        return object_getvalueof_ext(x, count, atoms, nullptr);
    const double value = owner_value(p, param_get_notify_state(p));
    return give_atoms(1, count, atoms, [value](atom* a) { atom_setfloat(a, value); })
               ? KERR_OUT_OF_MEMORY
               : KERR_NONE;
}

// The parameter hands the object a value.
static void receive(param_object* p, void* x, long count, atom* atoms) {
    // Kept even when the owner is not told, since owner_value returns it for silent reads.
    p->held = atom_getfloat(atoms);
    ObjectWatch alive(p);
    if (param_get_notify_state(p)) {
        // An owner that sets valueof in reply runs into object_valueof_set, which returns at once
        // in this state; that stops the value from going round in circles.
        const SettingState state(p, SETTING_CONVERTING, true);
        param_object_setownervalue(p, atoms);
    }
    if (alive.x)
        param_object_parameter_setblobval(p, count, atoms);
}

// The entry for values from either side, told apart by the setting state. PUSHING hands the
// parameter's value to the object, IGNORED drops a numeric value, and other states send a numeric
// value to the parameter. AUTOMATION and types without numbers take the lower part.
long object_valueof_set(void* x, void* attribute, long count, atom* atoms) {
    param_object* const p = count > 0 && atoms ? object_parameter_getparameter(x) : nullptr;
    // Missing atoms or a missing parameter are treated like CONVERTING, so one test covers every
    // case in which nothing is to be done.
    const long state = p ? param_get_setting_state(p) : (long)SETTING_CONVERTING;
    if (state == SETTING_CONVERTING)
        return KERR_NONE;
    atom place;
    // This can change count and atoms, and may use place for it, so place has to live as long as
    // atoms is read below.
    param_object_takeitem(p, &count, &atoms, &place);
    ObjectWatch alive(p), owner(x);
    const bool notify = param_get_notify_state(p);
    if (is_numeric(p) && state != SETTING_AUTOMATION) {
        if (state == SETTING_PUSHING) {
            receive(p, x, count, atoms);
        } else if (state != SETTING_IGNORED) {
            {
                // While the parameter takes the value, numeric values that come back through this
                // setter are dropped. The inner braces limit the state to this one call.
                SettingState ignored(p, SETTING_IGNORED, notify);
                param_object_set_automation_value(
                    p, param_object_real2linear(p, atom_getfloat(atoms)), ignored, alive);
            }
            if (alive.x)
                param_object_parameter_setblobval(p, count, atoms);
        }
        return KERR_NONE;
    }
    if (!p->registered)
        return KERR_NONE;
    param_object_parameter_setblobval(p, count, atoms);
    // A file is named by one symbol: other atoms are not passed to the object, and atoms after the
    // first are cut off.
    if (p->type == PARAMETER_TYPE_FILE) {
        if (atoms->type != ATYPE_SYM)
            return KERR_NONE;
        count = 1;
    }
    if (notify)
        object_setvalueof_ext(x, count, atoms, nullptr);
    // The object's own setter may have freed either one, and the notification needs both.
    if (alive.x && owner.x)
        object_notify(p, common_sym(attr_modified), attribute);
    return KERR_NONE;
}

// Values.

double object_parameter_value_get(void* x, long which, long form, double* result) {
    param_object* const p = object_parameter_getparameter(x);
    double value = 0;
    if (p && (which == PARAMETER_CURRENT || which == PARAMETER_AUTOMATION)) {
        value = which == PARAMETER_CURRENT ? p->liveval : p->automation.value;
        // A ramp can stand between two whole numbers, so an int is brought to an allowed value
        // before it is converted.
        if (which == PARAMETER_AUTOMATION && p->type == PARAMETER_TYPE_INT)
            value = param_object_allowed(p, value);
        if (form == PARAMETER_FORM_REAL)
            value = param_object_linear2real(p, value);
        else if (form == PARAMETER_FORM_NORMALISED)
            value = param_object_linear2distance(p, value);
    }
    if (result)
        *result = value;
    return value;
}

// Blobs and files have no numbers to speak of.
static long set_other(param_object* p, long operation, double* normalised, double* real,
                      long state) {
    // Without a range there is no place in it, so setting by a normalised number is refused; the
    // normalised result of the other operations is 0.
    if (operation == PARAMETER_SET_NORMALISED || operation == PARAMETER_SET_NORMALISED_SILENTLY)
        return KERR_GENERIC;
    if (operation == PARAMETER_READ)
        *real = object_attr_getfloat(p->owner, param_sym(valueof));
    else if (state != SETTING_CONVERTING)
        object_attr_setfloat(p->owner, param_sym(valueof), *real);
    *normalised = 0;
    return KERR_NONE;
}

// Reads or sets both forms of the value. One of normalised and real is the input, depending on the
// operation, and both are written on the ordinary way out, so both pointers must be valid.
long object_parameter_value_set(void* x, long operation, double* normalised, double* real,
                                long gesture) {
    param_object* const p = object_parameter_getparameter(x);
    if (!p || !param_object_get_valueof(p))
        return KERR_NONE;
    const long state = param_get_setting_state(p);
    // The parameter is just handing its owner a value; setting another from inside that would
    // start the cycle again.
    if (state == SETTING_PUSHING)
        return KERR_GENERIC;
    // Only the outermost call begins a gesture, and not when the device was already looked up and
    // found to be none.
    if (state == SETTING_NONE && (!p->devicecached || p->plugdevice))
        param_object_rondo_gesture_begin(p);
    const bool fromreal =
        operation == PARAMETER_SET_REAL || operation == PARAMETER_SET_REAL_SILENTLY;
    const bool silent =
        operation == PARAMETER_SET_REAL_SILENTLY || operation == PARAMETER_SET_NORMALISED_SILENTLY;
    // A nested call keeps the state of the outer one, and only the outermost becomes ORDINARY. The
    // last argument decides whether the owner is told.
    SettingState context(p, state == SETTING_NONE ? (long)SETTING_ORDINARY : state, !silent);
    p->gesture = gesture != 0;
    if (!is_numeric(p))
        return set_other(p, operation, normalised, real, state);
    // Here only the other number is worked out. The error code says that nothing was set, although
    // the converted result is valid.
    if (operation != PARAMETER_READ && state == SETTING_CONVERTING) {
        if (fromreal)
            *normalised = param_object_real2distance(p, *real);
        else
            *real = param_object_distance2real(p, *normalised);
        return KERR_GENERIC;
    }
    // After setting, the value is read back, so the caller sees what range and type made of its
    // number. If the parameter was freed on the way, the outputs are not updated and p is not
    // touched again.
    if (operation != PARAMETER_READ) {
        const ObjectWatch alive(p);
        param_object_set_automation_value(p,
                                          fromreal ? param_object_real2linear(p, *real)
                                                   : param_object_distance2linear(p, *normalised),
                                          context, alive);
        if (!alive.x)
            return KERR_NONE;
    }
    *real = owner_value(p, !silent);
    *normalised = operation == PARAMETER_READ ? param_object_real2distance(p, *real)
                                              : param_object_linear2distance(p, p->liveval);
    return KERR_NONE;
}

long object_parameter_value_getvalueof(void* x, long* count, atom** atoms) {
    return object_attr_getvalueof(x, param_sym(valueof), count, atoms);
}

static long do_setvalueof(void* x, long count, atom* atoms, long gesture, bool silent) {
    param_object* const p = object_parameter_getparameter(x);
    if (p)
        p->gesture = gesture != 0;
    // Types without numbers, empty lists and objects without a parameter go through the attribute
    // itself; a single number takes the way with ranges and gestures.
    if (!p || !is_numeric(p) || count < 1 || !atoms)
        return object_attr_setvalueof(x, param_sym(valueof), count, atoms);
    double normalised = 0, real = atom_getfloat(atoms);
    return object_parameter_value_set(x, silent ? PARAMETER_SET_REAL_SILENTLY : PARAMETER_SET_REAL,
                                      &normalised, &real, gesture);
}

long object_parameter_value_setvalueof(void* x, long count, atom* atoms, long gesture) {
    return do_setvalueof(x, count, atoms, gesture, false);
}

long object_parameter_value_setvalueof_nonotify(void* x, long count, atom* atoms, long gesture) {
    param_object* const p = object_parameter_getparameter(x);
    if (!p)
        return do_setvalueof(x, count, atoms, gesture, true);
    const long state = param_get_setting_state(p);
    // The attribute way in do_setvalueof has no argument for silence, so this state carries it:
    // object_valueof_set asks for the notify state before it tells the object.
    const SettingState silent(p, state == SETTING_NONE ? (long)SETTING_ORDINARY : state, false);
    return do_setvalueof(x, count, atoms, gesture, true);
}

// For an object whose value has already changed by itself: reads it through valueof and sets it
// again, which brings the parameter up to date.
static long value_changed(void* x, long gesture, bool silent) {
    param_object* const p = object_parameter_getparameter(x);
    if (!p)
        return KERR_NONE;
    // A file in this case is only announced, and its value is not set again.
    if (p->type == PARAMETER_TYPE_FILE && object_parameter_is_in_Rondo(x)) {
        p->gesture = gesture != 0;
        object_notify(p, common_sym(attr_modified), param_object_get_valueof(p));
        return KERR_NONE;
    }
    const AttributeValue value(x, param_sym(valueof));
    if (value.count < 1)
        return KERR_NONE;
    void* const device = p->registered ? param_object_get_plugdevice(p) : nullptr;
    // A preset that is being restored is no gesture of the user's, so none begins then.
    if (device && !object_parameter_is_in_endrestorepreset(device))
        param_object_rondo_gesture_begin(p);
    if (silent)
        object_parameter_value_setvalueof_nonotify(x, value.count, value.atoms, gesture);
    else
        do_setvalueof(x, value.count, value.atoms, gesture, false);
    return KERR_NONE;
}

long object_parameter_value_changed(void* x, long gesture) {
    return value_changed(x, gesture, false);
}

long object_parameter_value_changed_nonotify(void* x, long gesture) {
    return value_changed(x, gesture, true);
}

long object_parameter_current_to_initial(void* x) {
    if (!enabled_parameter(x))
        return KERR_GENERIC;
    const AttributeValue value(x, param_sym(valueof));
    if (value.count < 1)
        return KERR_NONE;
    // The initial value is kept as an attribute of the attribute valueof, so it is set on that and
    // not on the object.
    object_attr_setvalueof(object_attr_get(x, param_sym(valueof)), param_sym(parameter_initial),
                           value.count, value.atoms);
    object_attr_touch(x, param_sym(_parameter_initial));
    return KERR_NONE;
}

long object_parameter_string_get(void* x, char** text, double value) {
    param_object* const p = enabled_parameter(x);
    if (!p || !text)
        return KERR_GENERIC;
    param_object_parameter_string_get(p, text, value);
    // The text is made by the call above, and a null left there is reported as lack of memory.
    return *text ? KERR_NONE : KERR_OUT_OF_MEMORY;
}

long object_parameter_stringtovalue(void* x, double* value, const char* text) {
    param_object* const p = enabled_parameter(x);
    if (!p || !value || !text)
        return KERR_GENERIC;
    *value = param_object_parameter_value_get(p, text);
    return KERR_NONE;
}

// Settings by number.

long object_parameter_getinfo(void* x, long code, long* count, atom** atoms) {
    // The device state belongs to the hub, so this code is answered even for an object that is no
    // parameter.
    if (code == PARAMETER_INFO_DEVICESTATE) {
        void* const hub = object_parameter_get_hub(x);
        const long state = hub ? (long)object_method(hub, param_sym(getdevicestate)) : 0;
        return hub ? give_atoms(1, count, atoms, [=](atom* a) { atom_setlong(a, state); })
                   : (long)KERR_GENERIC;
    }
    param_object* const p = object_parameter_getparameter(x);
    if (!p)
        return KERR_GENERIC;
    // The test relies on the three value codes lying side by side, with REAL lowest and LINEAR
    // highest. All three come from liveval, without asking the owner.
    if (code >= PARAMETER_INFO_REAL && code <= PARAMETER_INFO_LINEAR) {
        const double linear = p->liveval;
        const double value = code == PARAMETER_INFO_LINEAR ? linear
                             : code == PARAMETER_INFO_REAL
                                 ? param_object_linear2real(p, linear)
                                 : param_object_linear2distance(p, linear);
        return give_atoms(1, count, atoms, [=](atom* a) { atom_setfloat(a, value); })
                   ? KERR_OUT_OF_MEMORY
                   : KERR_NONE;
    }
    symbol* const name = object_parameter_type2symbol(code);
    return p->enabled && name != ps_ ? object_attr_getvalueof(p, name, count, atoms)
                                     : (long)KERR_GENERIC;
}

long object_parameter_setinfo(void* x, long code, long count, atom* atoms) {
    param_object* const p = enabled_parameter(x);
    symbol* const name = object_parameter_type2symbol(code);
    if (!p || code == PARAMETER_INFO_DEVICESTATE || count < 1 || !atoms || name == ps_ ||
        !object_attr_get(p, name))
        return KERR_GENERIC;
    // Writing to a read-only setting is quietly passed over with success, while an unknown setting
    // is an error.
    if (object_attr_attr_getlong(p, name, "readonly"_sym))
        return KERR_NONE;
    return object_attr_setvalueof(p, name, count, atoms);
}

// Turns a notification from a parameter into a code with atoms. It returns 1 if the message was
// one of these and 0 otherwise; changed is reset first, so a 0 leaves code -1 and no atoms.
long object_parameter_notify(void* x, symbol*, symbol* message, void* sender, void* data,
                             parameter_notification* changed) {
    *changed = {-1, 0, nullptr};
    if (!sender || !object_classname_compare(sender, param_sym(param_object)))
        return 0;
    if (message == common_sym(attr_modified) && data) {
        auto* const name = (symbol*)object_method(data, common_sym(getname));
        const long code = object_parameter_symbol2type(name);
        if (code < 0)
            return 0;
        long count = 0;
        object_attr_getvalueof(sender, name, &count, &changed->atoms);
        changed->code = code;
        changed->count = count;
        // Touches the object's attribute of the same name with an underscore in front: a change of
        // "parameter_longname" touches "_parameter_longname".
        object_attr_touch(x, gensym(("_" + std::string(name->name)).c_str()));
        return 1;
    }
    if (message != param_sym(devicestatechanged))
        return 0;
    changed->atoms = (atom*)sysmem_newptr(sizeof(atom));
    changed->code = PARAMETER_INFO_DEVICESTATE;
    // If memory ran out, count is 0 and atoms null, but the return value is still 1, so the caller
    // must look at count before reading.
    changed->count = changed->atoms != nullptr;
    if (changed->atoms)
        atom_setlong(changed->atoms, (intptr_t)data);
    return 1;
}

// Questions.

long object_parameter_is_parameter(void* x) {
    return enabled_parameter(x) != nullptr;
}

long object_parameter_is_initialized(void* x) {
    const param_object* const p = enabled_parameter(x);
    // Enabled alone is not enough: a parameter counts as initialized once it is registered.
    return p && p->registered;
}

long object_parameter_get_order(void* x) {
    const param_object* const p = enabled_parameter(x);
    return p ? p->order : 0;
}

long object_parameter_is_automated(void* x) {
    const param_object* const p = enabled_parameter(x);
    return p && param_object_is_automated(p);
}

long object_parameter_wants_focus(void* x) {
    param_object* const p = enabled_parameter(x);
    param_hub* const hub = p ? param_object_get_hub(p) : nullptr;
    if (!hub)
        return KERR_GENERIC;
    object_method(hub, "wantsfocus"_sym, p);
    return KERR_NONE;
}

// Accepts a patcher, a hub, a parameter or any other object. The special cases come first, since a
// patcher stands for itself and a parameter is placed by its owner.
static _jpatcher* patcher_of(void* x) {
    if (!x)
        return nullptr;
    if (jpatcher_is_patcher(x))
        return (_jpatcher*)x;
    if (object_classname_compare(x, param_sym(param_hub)))
        return ((param_hub*)x)->data->owner;
    if (object_classname_compare(x, param_sym(param_object)))
        x = ((param_object*)x)->owner;
    return (_jpatcher*)patcher_around(x);
}

// The hub sits with the hub holder, which need not be the patcher that directly contains x.
void* object_parameter_get_hub(void* x) {
    _jpatcher* const holder = jpatcher_get_hubholder(patcher_of(x));
    return holder ? parameter_get_hub_for_patcher(holder, 0) : nullptr;
}

// Looks at the hub holder first and asks the project only if no device is stored there. The answer
// is returned and, if result is given, also written to it, null included.
void* object_parameter_getplugdevice(void* x, void** result) {
    void* device = nullptr;
    if (_jpatcher* const holder = jpatcher_get_hubholder(patcher_of(x)))
        object_obex_lookup(holder, "##plugdevice##"_sym, &device);
    if (!device)
        if (void* const project = g_upcalls.event_getproject(nullptr))
            object_method(project, "getplugdevice"_sym, &device);
    if (result)
        *result = device;
    return device;
}

long object_parameter_is_in_Rondo(void* x) {
    return param_plugdevice_is_Rondo(object_parameter_getplugdevice(x, nullptr));
}

long object_parameter_is_in_zubtilde(void* x) {
    void* const device = object_parameter_getplugdevice(x, nullptr);
    return device && object_classname_compare(device, "zubtilde_plugdevice"_sym);
}

constexpr uint64_t s_mapping = 16, s_becomesparameter = 4096; // an event of its own

// Begins an event context that the destructor ends, so these objects must be nested strictly, as
// local variables are. Within their life object_parameter_enable_inmapping answers 1.
BecomingMapped::BecomingMapped(void* box) {
    eventcontext_begin(s_mapping, s_becomesparameter, nullptr, box);
}

BecomingMapped::~BecomingMapped() {
    eventcontext_end();
}

long object_parameter_enable_inmapping() {
    // Goes from the innermost context outwards, so other events begun in between do not hide the
    // mapping.
    for (const eventcontext* c = eventcontext_get(); c; c = c->previous)
        if (c->eventclass == s_mapping && c->variant == s_becomesparameter)
            return 1;
    return 0;
}

void object_parameter_getcontextmenuitems(void* x, long* count, void* items, void* shortcuts,
                                          void* checked) {
    *count = 0;
    param_object* const p = enabled_parameter(x);
    void* const device = p ? param_object_get_plugdevice(p) : nullptr;
    if (device && param_object_is_automated(p))
        object_method(device, "contextmenu_items"_sym, p->index, count, items, shortcuts, checked);
}

void object_parameter_contextaction(void* x, long action) {
    param_object* const p = enabled_parameter(x);
    if (void* const device = p ? param_object_get_plugdevice(p) : nullptr)
        object_method(device, "contextmenu_action"_sym, p->index, action);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

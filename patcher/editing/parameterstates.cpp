/*
 * Turns an edit of parameter settings into one undo and one redo message for an object. A
 * KeptParameters reads the settings, attributes and box name of its objects when it is made and
 * reads them again when it is destroyed, so it has to be made before the edit and destroyed while
 * the transaction is still open. Its destructor appends a "setparameter" message for both
 * directions. When one of them is played back, setparameter finds the object, adapts the message
 * and its counterpart to what has changed since, and then sets name and state.
 */
#include "patcher/editing/parameterstates.h"

#include "kernel/attributes/attributevalue.h"
#include "kernel/containers/atomlist.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/owned.h"
#include "kernel/object/symbol_literal.h"
#include "parameters/classes.h"
#include "parameters/parameters.h"
#include "parameters/record.h"
#include "patcher/boxes/box.h"
#include "patcher/editing/boxrecords.h"
#include "patcher/saving/patcherfile.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <utility>

// What is recorded: "setparameter" object, settings, attributes. The object is a moniker, or a path
// when it lies in a subpatcher.

static _jbox* box_of(void* object) {
    void* box = nullptr;
    object_obex_lookup(object, "#B"_sym, &box);
    return (_jbox*)box;
}

// A text of the box that its parameter takes over.
static bool is_shared(const symbol* name) {
    return name == "annotation"_sym || name == "annotation_name"_sym;
}

// The first two cases count for objects that are no parameter yet, since switching one on starts
// there. The others need a parameter: "annotation" counts for an object that is one and is an
// ordinary attribute otherwise. The 11 is the length of "_parameter_".
bool changes_parameter(void* object, symbol* name) {
    return name == "parameter_enable"_sym || !strncmp(name->name, "_parameter_", 11) ||
           (object_parameter_is_parameter(object) &&
            (name == object_parameter_watchedattr(object) || is_shared(name)));
}

using Record = Owned<_dictionary>;

// One object at one moment. When the object is recorded by moniker, the atom only points to the
// dictionary that address owns, so it may not outlive it. When it is recorded by path, address
// stays empty.
struct KeptParameters::state {
    atom object; // as it is recorded
    Record address;
    Record settings;
    std::map<symbol*, std::vector<atom>> attributes;
    symbol* name; // of the box
};

// Resolves both forms that the constructor writes: a symbol is a box path starting at this
// patcher, and other atoms go through the controller.
static void* find_object(const jpatchercontroller* x, const atom* a) {
    return a->type == ATYPE_SYM ? (void*)jpatcher_resolveobj_boxpath(x->patcher, a->value.as_sym)
                                : object_from_atom(x, a);
}

static symbol* name_of_box(void* object) {
    const _jbox* const box = box_of(object);
    return box ? box->varname : ps_;
}

// Fills in what can change in an edit and leaves the object's address to the caller. Values are
// copied into vectors, because an AttributeValue lives for one turn of the loop only.
static void read(void* object, KeptParameters::state& state) {
    state.settings.reset(parameter_getstate(object));
    state.name = name_of_box(object);
    state.attributes.clear();
    std::vector<symbol*> names = saved_attributes((zubclass*)object_class(object));
    for (symbol* name : {"annotation"_sym, "annotation_name"_sym})
        if (object_attr_get(object, name))
            names.push_back(name);
    // The name of the box is left out here, as describe adds it from the state. A value that holds
    // an object is left out too, since a pointer means nothing when the message is played back
    // later. An empty value passes the test and is kept as an empty vector.
    for (symbol* name : names) {
        const AttributeValue value(object, name);
        if (name != "varname"_sym &&
            std::none_of(value.atoms, value.atoms + value.count,
                         [](const atom& a) { return a.type == ATYPE_OBJ; }))
            state.attributes[name].assign(value.atoms, value.atoms + value.count);
    }
}

// Without a command nothing is kept, and the destructor then has nothing to do. Objects that can't
// be found or have no box are passed over.
KeptParameters::KeptParameters(jpatchercontroller* x, long count, const atom* objects)
    : controller(x) {
    for (long i = 0; x->command && i < count; ++i) {
        void* const object = object_from_atom(x, objects + i);
        const _jbox* const box = object ? box_of(object) : nullptr;
        if (!box)
            continue;
        auto kept = std::make_unique<state>();
        // A box right in the controller's patcher is recorded by moniker, one in another patcher
        // by its path, and find_object tells them apart by the type of the atom.
        if ((_jpatcher*)box->patcher == x->patcher) {
            kept->address.reset(jpatcher_monikerforobject(x->patcher, object));
            atom_setobj(&kept->object, kept->address.get());
        } else {
            atom_setsym(&kept->object, object_parameter_boxpath(object));
        }
        read(object, *kept);
        before.push_back(std::move(kept));
    }
}

// Builds the three arguments that setparameter expects. Address and settings are cloned because
// the message owns its arguments while the state keeps its own. The name of the box goes in even
// if it hasn't changed.
static Arguments describe(const KeptParameters::state& state, const std::vector<symbol*>& names) {
    _dictionary* const attributes = dictionary_new();
    for (symbol* name : names)
        if (const auto value = state.attributes.find(name); value != state.attributes.end())
            dictionary_appendatoms(attributes, name, (long)value->second.size(),
                                   (atom*)value->second.data());
    dictionary_appendsym(attributes, "varname"_sym, state.name);
    Arguments arguments;
    if (state.object.type == ATYPE_SYM)
        arguments.add(state.object.value.as_sym);
    else
        arguments.add_owned(dictionary_clone(state.address.get()));
    return std::move(
        arguments.add_owned(dictionary_clone(state.settings.get())).add_owned(attributes));
}

// Unless the new range cuts it, the value is no part of the edit.
static void forget_same_value(_dictionary* before, _dictionary* now) {
    // The value is dropped from both sides if one side lacks it or both are equal. A value of 100
    // that a new maximum brings down to 64 differs, so it stays in both and undo can bring 100
    // back.
    symbol* const value = param_sym(parameter_maxval);
    double a = 0, b = 0;
    if (dictionary_getfloat(before, value, &a) || dictionary_getfloat(now, value, &b) || a == b)
        for (_dictionary* const d : {before, now})
            if (dictionary_hasentry(d, value))
                dictionary_deleteentry(d, value);
}

// Compares the kept states with the present ones and appends both messages. Only attributes are
// narrowed to those that changed; the settings go in whole, and follow sorts out later which of
// them the edit touched.
KeptParameters::~KeptParameters() {
    for (const auto& old : before) {
        void* const object = find_object(controller, &old->object);
        if (!object)
            continue;
        state now;
        now.object = old->object;
        now.address.reset(old->address ? dictionary_clone(old->address.get()) : nullptr);
        read(object, now);
        // An attribute that the old state lacks gets an empty vector from operator[]. If the new
        // value isn't empty, the undo message then holds that name without atoms.
        std::vector<symbol*> changed;
        for (const auto& [name, value] : now.attributes)
            if (const auto& was = old->attributes[name];
                !std::equal(value.begin(), value.end(), was.begin(), was.end(),
                            [](const atom& a, const atom& b) { return atom_equal(&a, &b) != 0; }))
                changed.push_back(name);
        // Has to come before the messages are described, since it deletes from the settings that
        // they clone.
        forget_same_value(old->settings.get(), now.settings.get());
        append_undo(controller, "setparameter"_sym, describe(*old, changed));
        append_do(controller, "setparameter"_sym, describe(now, changed));
    }
}

// Clips to the range in these settings, whichever way round its ends are given. For an enum with 4
// choices the range is 0 to 3, so 5 becomes 3. If a bound is missing it equals the value, which is
// then an end of the range itself and passes unchanged.
static double within_range(_dictionary* settings, double value) {
    double min = value, max = value;
    long type = 0, choices = 0;
    atom* atoms = nullptr;
    dictionary_getlong(settings, param_sym(parameter_type), &type);
    dictionary_getatoms_ext(settings, param_sym(parameter_enum), 0, &choices, &atoms);
    if (type != PARAMETER_TYPE_ENUM) {
        dictionary_getfloat(settings, param_sym(parameter_mmin), &min);
        dictionary_getfloat(settings, param_sym(parameter_mmax), &max);
    } else if (choices) {
        min = 0;
        max = (double)(choices - 1);
    }
    return clip_value(value, std::min(min, max), std::max(min, max));
}

// A long name among the settings is the sign that the object is a parameter.
static bool is_on(_dictionary* settings) {
    return dictionary_hasentry(settings, param_sym(parameter_longname)) != 0;
}

// The value to which the edit led may have moved on. Then only the range can still move it.
static void follow_settings(_dictionary* wanted, _dictionary* left, _dictionary* now) {
    // Here wanted is about to be set, left is what the other direction holds, and now is the
    // present state. Say the edit cut 100 to 64 and is undone: if the value is still 64, the
    // recorded 100 returns. If somebody has set 30 since, 30 is clipped to the old range and,
    // being unchanged, dropped.
    symbol* const key = param_sym(parameter_maxval);
    const bool moved = !is_sameentry(left, now, key);
    // Keeps the recorded value, since follow_entries works on wanted itself.
    const Record recorded(dictionary_clone(wanted));
    follow_entries(wanted, left, now);
    if (!moved)
        copy_entry(recorded.get(), wanted, key);
    else if (double value = 0; !dictionary_getfloat(now, key, &value))
        dictionary_appendfloat(wanted, key, within_range(wanted, value));
    forget_same_value(wanted, now);
}

// Reads the present values of just those attributes that the other message holds. The name comes
// from the box, as it does in describe, so that both are compared alike.
static void follow_attributes(void* object, _dictionary* wanted, _dictionary* left) {
    const Record now(dictionary_new());
    for (symbol* const name : keys_of(left)) {
        const AttributeValue value(object, name);
        if (name == "varname"_sym)
            dictionary_appendsym(now.get(), name, name_of_box(object));
        else
            dictionary_appendatoms(now.get(), name, value.count, value.atoms);
    }
    follow_entries(wanted, left, now.get());
    // The other message now leads back to the present values, not to those at the time of the
    // edit.
    for (symbol* const name : keys_of(now.get()))
        copy_entry(now.get(), left, name);
}

// The messages of both directions hold all settings. What the edit left alone stays as others have
// set it since, and the way back leads to what is there now.
static void follow(const jpatchercontroller* x, void* object, _dictionary* settings,
                   _dictionary* attributes) {
    // The counterpart has to be about the same object. If it isn't, or lacks its dictionaries, the
    // message is used as it was recorded.
    const invocation* const back = message_back(x, {"setparameter"});
    _dictionary *const left = back ? dictionary_in(back->count, back->atoms, 1) : nullptr,
                       *const leftattributes =
                           left ? dictionary_in(back->count, back->atoms, 2) : nullptr;
    if (!leftattributes || find_object(x, back->atoms) != object)
        return;
    const Record now(parameter_getstate(object));
    // True if the object is a parameter on both sides of the edit. If the edit switched that on or
    // off, the settings are set as recorded, without merging.
    const bool stayson = is_on(settings) && is_on(left);
    // Another patcher's step, which made it a parameter, is undone just now: that tells nothing.
    if (stayson && !is_on(now.get()))
        return;
    follow_attributes(object, attributes, leftattributes);
    if (stayson)
        follow_settings(settings, left, now.get());
    else // no value: the object has its own
        forget_entries(now.get(), {param_sym(parameter_maxval)});
    // Emptied and refilled in place, because this dictionary belongs to the message of the other
    // direction.
    dictionary_clear(left);
    for (symbol* const key : keys_of(now.get()))
        copy_entry(now.get(), left, key);
}

static long setparameter(jpatchercontroller* x, symbol*, long count, atom* atoms) {
    if (count < 3 || !atomisdictionary(atoms + 1) || !atomisdictionary(atoms + 2))
        return KERR_GENERIC;
    void* const object = find_object(x, atoms);
    if (!object)
        return KERR_GENERIC;
    select_touched(x, object);
    auto *const settings = (_dictionary*)atoms[1].value.as_obj, *const attributes =
                                                                    (_dictionary*)atoms[2]
                                                                        .value.as_obj;
    // Has to run before the name and state are set: it reads the object as it is now and changes
    // both dictionaries, which the next steps use.
    follow(x, object, settings, attributes);
    // Does nothing if the message has no name or the box already bears it, so the second call
    // costs nothing when the parameter left the name alone.
    const auto name_box = [&] {
        symbol* name = ps_;
        _jbox* const box = box_of(object);
        if (box && !dictionary_getsym(attributes, "varname"_sym, &name) && name != box->varname)
            jbox_set_varname(box, name);
    };
    name_box(); // first: a long name that is linked to it follows, and would find its own taken
    parameter_setstate(object, settings, attributes);
    name_box(); // a new parameter has named it
    return KERR_NONE;
}

const editmessage parameter_edits[] = {{"setparameter", setparameter}, {}};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

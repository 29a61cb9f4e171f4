/*
 * Connects a parameter record to its owner: it creates the record, listens to the owner, the
 * owner's box and the patcher, and takes the record down again. param_object_init has to run
 * first, since param_object_new allocates from the class registered there. Afterwards
 * param_object_notify sorts what arrives: changes to the record itself go to the hub, changed
 * attributes go through hear_setting, and a changed value goes through hear_value. When the owner
 * is freed the record is only made bogus, so the accessors check p->owner and answer null from
 * then on.
 */
#include "parameters/record.h"

#include "kernel/attributes/attributevalue.h"
#include "kernel/attributes/registry.h"
#include "kernel/object/class.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/patcheraround.h"
#include "kernel/object/watch.h"
#include "kernel/upcalls.h"
#include "parameters/classes.h"
#include "parameters/hub.h"
#include "parameters/parameters.h"
#include "parameters/valueof.h"
#include "zub/atom.h"
#include "zub/object_attr.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <cstring>

static zubclass* s_param_object_class;

// Others that the parameter asks all the time.

param_hub* param_object_get_hub(param_object* p) {
    return p->owner ? p->hub : nullptr;
}

void* param_object_find_valueof(param_object* p) {
    // A lookup that finds nothing isn't remembered, so the next call tries again.
    if (!p->valueof && p->owner)
        p->valueof = object_attr_get(p->owner, param_sym(valueof));
    return p->owner ? p->valueof : nullptr;
}

void* param_object_get_plugdevice(param_object* p) {
    if (!p->owner)
        return nullptr;
    // The flag is separate from the pointer because null is a valid answer: an owner without a
    // device is not asked again. The pointer is stored before the flag, so a thread that sees the
    // flag set also sees the answer.
    if (!p->devicecached) {
        p->plugdevice = object_parameter_getplugdevice(p->owner, nullptr);
        p->devicecached = 1;
    }
    return p->plugdevice;
}

long param_plugdevice_is_Rondo(void* device) {
    // Symbols are unique, so comparing pointers compares the names.
    symbol* const name = device ? object_classname(device) : nullptr;
    return name && (name == "rondoowner"_sym || name == "qdv_device"_sym);
}

// What its owner, its patcher and it itself say.

static void follow_name(param_object* p) {
    void* const valueof = param_object_get_valueof(p);
    symbol* const name = g_upcalls.jbox_get_varname(object_parameter_getbox(p->owner));
    // While p->naming is set, the box is getting its name from the parameter, and writing it back
    // would go round in a circle. A box without a name leaves the long name as it is.
    if (p->linknames && !p->naming && valueof && name != ps_)
        object_attr_setsym(valueof, param_sym(parameter_longname), name);
}

// Writes the field directly, past the attribute's setter, so the touch is needed to announce the
// change. An attribute without atoms gives the empty symbol, not null.
static void follow_text(param_object* p, symbol* attribute, symbol*& field, symbol* setting) {
    const AttributeValue value(p->owner, attribute);
    field = value.count > 0 ? atom_getsym(value.atoms) : ps_;
    object_attr_touch(p, setting);
}

// Whether the patcher around keeps what differs from the subpatcher's file.
static bool is_keptaround(param_object* p) {
    if (!p->registered || !p->readonly)
        return false;
    // Made at the first setting that has to be kept, and freed with the record.
    if (!p->overrides)
        p->overrides = dictionary_new();
    return p->overrides != nullptr;
}

void param_object_keepenabled(param_object* p) {
    if (is_keptaround(p))
        dictionary_appendlong(p->overrides, param_sym(parameter_enable), 1);
}

void param_object_keepsetting(param_object* p, symbol* name) {
    if (!is_keptaround(p))
        return;
    // Reads the setting back from the parameter, so what is kept is what the setter made of it. A
    // setting without atoms leaves an earlier entry untouched.
    const auto keep = [p](symbol* each) {
        const AttributeValue value(p, each);
        if (p->overrides && value.count > 0)
            append_kept(p->overrides, each, value.count, value.atoms);
    };
    keep(name);
    // Each of these may have changed the other.
    if (name == param_sym(parameter_initial))
        keep(param_sym(parameter_initial_enable));
    else if (name == param_sym(parameter_initial_enable))
        keep(param_sym(parameter_initial));
}

static void hear_setting(param_object* p, void* attribute) {
    // A change of the valueof attribute as a whole is skipped, as is everything while the
    // parameter is switched off.
    if (attribute == p->valueof || !p->enabled)
        return;
    auto* const name = attribute ? (symbol*)object_method(attribute, common_sym(getname)) : nullptr;
    if (!name)
        return;
    if (name == common_sym(varname))
        follow_name(p);
    else if (name == "annotation"_sym)
        follow_text(p, name, p->info, param_sym(parameter_info));
    else if (name == "annotation_name"_sym)
        follow_text(p, name, p->annotation_name, param_sym(parameter_annotation_name));
    // The prefix has 11 characters. Dropping the first one turns "_parameter_range" into
    // "parameter_range", the name under which the parameter itself has the setting.
    if (!strncmp(name->name, "_parameter_", 11))
        param_object_keepsetting(p, gensym(name->name + 1));
    if (name == object_parameter_watchedattr(p->owner) &&
        RangeSetting::of(p->owner) != RangeSetting::UNDO)
        param_object_followowner(p);
}

static void hear_value(param_object* p) {
    param_hub* const hub = param_object_get_hub(p);
    // What the owner says while this thread hands it a value is an echo, and during a restore the
    // hub is in charge.
    if (pushes_here(p) || !p->enabled || (hub && is_restoring(hub)))
        return;
    // Calls into the owner can end the parameter, so the watch is asked before the final update.
    ObjectWatch alive(p);
    if (param_object_keeps_value(p)) {
        long count = 0;
        atom* atoms = nullptr;
        if (!object_getvalueof_ext(p->owner, &count, &atoms, nullptr))
            param_object_parameter_setblobval(p, count, atoms);
        // Freed outside the success branch, since atoms may have been handed out even when the
        // call reports an error.
        if (atoms)
            sysmem_freeptr(atoms);
        param_object_readowner(p);
    } else if (is_numeric(p) && object_class(p->owner)->flags & CLASS_FLAG_PARAMETER) {
        // Another thread may hand it a value after this one has read it: look again.
        double told = 0, real = 0;
        // The first turn always passes the value on; later ones do so only if it differs from the
        // last and nothing modulates. If the owner holds 5 and another thread sets 7 meanwhile,
        // the second turn passes on 7 and the third finds 7 again and stops. The limit of 20 keeps
        // a value that never settles from holding the thread.
        for (int turn = 0; turn < 20 && alive.x && p->owner && param_object_ownervalue(p, &real) &&
                           (turn == 0 || (real != told && p->modmode == MODULATION_NONE));
             ++turn) {
            double normalised = 0;
            // Noted before the call, which gets the address of real and could change it.
            told = real;
            object_parameter_value_set(p->owner, PARAMETER_SET_REAL_SILENTLY, &normalised, &real,
                                       p->gesture);
        }
    }
    if (alive.x)
        param_object_update_values(p);
}

void param_object_notify(param_object* p, symbol*, symbol* message, void* sender, void* data) {
    // Uses p->hub directly and not the accessor, so the hub also hears changes of a record whose
    // owner is gone.
    if (sender == p) {
        if (p->hub && message == common_sym(attr_modified))
            param_hub_heard(p->hub, p, message, data);
    } else if (message == common_sym(free)) {
        if (sender == p->owner) {
            param_object_bogusify(p, sender);
        } else {
            // The patcher is going, so the pointer must be cleared before param_object_free could
            // detach from it.
            if (sender == p->patcher)
                p->patcher = nullptr;
            object_detach_byptr(p, sender);
        }
    } else if (message == param_sym(loadbang_parameter)) {
        param_object_loadfn(p);
    } else if (!p->owner || (sender != p->owner && sender != object_parameter_getbox(p->owner))) {
        // The messages below count only when they come from the owner or its box.
        return;
    } else if (message == common_sym(attr_modified)) {
        hear_setting(p, data);
    } else if (message == common_sym(modified) || message == common_sym(setvalueof)) {
        hear_value(p);
    }
}

// Life.

void param_object_usescheduler(param_object* p, void* x) {
    scheduler* const s = scheduler_fromobject(x);
    // Null stands for the global scheduler, and the extension gets the same value, so the two
    // agree.
    p->clocks = s == scheduler_getglobal() ? nullptr : s;
    object_obex_storeflags(p, ps_hash_S, p->clocks, KFLAG_REF);
}

param_object* param_object_new(void* owner) {
    auto* const p = owner ? (param_object*)object_alloc(s_param_object_class) : nullptr;
    if (!p)
        return nullptr;
    param_object_usescheduler(p, owner);
    p->owner = owner;
    p->type_enable = 1;
    // No index for the host yet; 0 would be a real one.
    p->index = -1;
    p->mmax = p->lmax = p->modmax = 127;
    p->unitstyle = UNITS_NATIVE;
    // With exponent 1 the real and linear forms are equal, and the conversions skip the bending.
    p->exponent = p->speedlim = 1;
    p->gesture = 1;
    p->restoreallowed = 1;
    // These texts are never null from here on, so readers can use them unchecked. registeredas is
    // left out because null there means that no registry holds the record.
    for (symbol** text :
         {&p->longname, &p->shortname, &p->units, &p->info, &p->annotation_name, &p->registryname,
          &p->assignment_midi, &p->assignment_key, &p->assignment_macro, &p->fileref_path,
          &p->fileref_displaypath, &p->fileref_displayname, &p->deadpath})
        *text = ps_;
    // Registered under a name of its own before the owner is attached, since only a registered
    // object can have listeners.
    object_register("nobox"_sym, symbol_unique(), p);
    object_obex_autostimulate_set(p, 1);
    object_attach_byptr(owner, p);
    void* patcher = patcher_around(owner);
    // The patcher is remembered only if attaching succeeded, because its free message is what
    // clears the pointer.
    if (patcher && !object_attach_byptr_register(p, patcher, "nobox"_sym))
        p->patcher = (_jpatcher*)patcher;
    return p;
}

static void param_object_free(param_object* p) {
    // Timers go first, so that none fires into a record that is half taken down.
    param_object_freetimers(p);
    if (p->owner) {
        // Owner and parameter may listen to each other, so both directions are undone.
        object_detach_byptr(p, p->owner);
        object_detach_byptr(p->owner, p);
        object_obex_chuck(p->owner, param_sym(_parameter));
        object_parameter_forgetrecent(p->owner); // nobody finds it again
    }
    if (p->patcher)
        object_detach_byptr(p, p->patcher);
    param_object_forget(p);
    if (p->hub)
        param_hub_forget(p->hub, p);
    // These two are plain blocks of memory, while the values below are atom arrays, which are
    // objects and are freed as such.
    for (atom* atoms : {p->enumeration, p->icons})
        if (atoms)
            sysmem_freeptr(atoms);
    free_atoms(p->initial);
    free_atoms(p->cached);
    free_atoms(p->value);
    if (p->overrides)
        object_free(p->overrides);
}

static long autoclient_add(param_object* p) {
    // Returns the new count. Relaxed order is enough, as no other data depends on the number.
    return __atomic_add_fetch(&p->clients.number, 1, __ATOMIC_RELAXED);
}

static long autoclient_remove(param_object* p) {
    return __atomic_sub_fetch(&p->clients.number, 1, __ATOMIC_RELAXED);
}

void param_object_init() {
    // A second call does nothing, so the class is registered once.
    if (s_param_object_class)
        return;
    zubclass* const c =
        class_new("param_object", (method)param_object_new, (method)param_object_free,
                  sizeof(param_object), nullptr, ATYPE_CANT, 0);
    // Tells the kernel where the extension lies in the record; entries stored in it depend on
    // this.
    class_obexoffset_set(c, offsetof(param_object, obex));
    class_addmessages(c, {
                             {"notify", (method)param_object_notify},
                             {"param_automate", (method)param_object_automate},
                             {"param_modulate", (method)param_object_modulate},
                             {"parameter_autoclient_add", (method)autoclient_add},
                             {"parameter_autoclient_remove", (method)autoclient_remove},
                         });
    param_object_addattributes(c);
    class_register("nobox"_sym, c);
    s_param_object_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

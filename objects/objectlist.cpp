// A list of objects that belong together, and what can be done with all of them.
#include "zub/objectlist.h"

#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/editing/controller.h"
#include "patcher/inspecting/attributequeries.h"
#include "ui/console/reveal.h"
#include "zub/atom.h"
#include "zub/atomlist.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/eventcontext.h"
#include "zub/fill.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/registry.h"
#include "zub/style.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <span>
#include <vector>

// A null list counts as an empty one, which spares the callers a test. The span looks into the
// list's own array, so it is outdated once that array is freed.
static std::span<void*> objects_of(const objectlist* x) {
    return x ? std::span(x->objects, x->count) : std::span<void*>();
}

// Calls call(object) for each object. A call may free others: those that it has taken off the list,
// as the notification "free" tells clients to do, are left out.
template <class Call> static void for_each(objectlist* x, Call call) {
    const std::span<void*> now = objects_of(x);
    const std::vector<void*> all(now.begin(), now.end());
    // The same place is tried first, which saves the search while nothing has moved. With A, B, C,
    // where the call for A removes B: B is neither at place 1 nor elsewhere and is left out; C has
    // moved to place 1, is found by the search and gets its call. The list itself has to outlive
    // the loop.
    for (size_t i = 0; i < all.size(); ++i)
        if (((long)i < x->count && x->objects[i] == all[i]) || objectlist_contains(x, all[i]))
            call(all[i]);
}

static bool is_patcher(void* x) {
    return object_classname_compare(x, "jpatcher"_sym);
}

// --- The list

objectlist* objectlist_new(long count, void** objects) {
    main_thread_only();
    static zubclass* const c =
        class_new("objectlist", nullptr, (method)objectlist_free, sizeof(objectlist), nullptr, 0);
    auto* const x = (objectlist*)object_alloc(c);
    if (!x)
        return nullptr;
    // Set before anything below can fail, because object_free runs objectlist_free, which reads
    // the array pointer.
    x->count = 0;
    x->objects = nullptr;
    if (count <= 0)
        return x;
    // The array is cleared, so without `objects` the list has `count` null entries, which the
    // functions below fill in.
    x->objects = (void**)sysmem_newptrclear(count * (long)sizeof(void*));
    if (!x->objects) {
        object_free(x);
        return nullptr;
    }
    x->count = count;
    if (objects)
        std::copy_n(objects, count, x->objects);
    return x;
}

// Serves as the class's free method and also for objectlist_remove, which empties a list that
// lives on. That is why it leaves a null array and a count of 0: the list stays usable, and the
// later end of the object finds nothing to free twice.
void objectlist_free(objectlist* x) {
    main_thread_only();
    sysmem_freeptr(x->objects);
    x->objects = nullptr;
    x->count = 0;
}

objectlist* objectlist_new_fromatoms(long count, const atom* atoms, long addresses) {
    main_thread_only();
    objectlist* const x = objectlist_new(count, nullptr);
    // With `addresses` the atoms carry pointers as integers, else they carry objects. Without
    // atoms the entries stay null.
    for (long i = 0; x && atoms && i < x->count; ++i)
        x->objects[i] = addresses ? (void*)atom_getlong(atoms + i) : atom_getobj(atoms + i);
    return x;
}

objectlist* objectlist_fromboxobjectlist(objectlist* boxes) {
    main_thread_only();
    objectlist* const x = objectlist_new(objectlist_count(boxes), nullptr);
    // Entry i belongs to box i, so the two lists can be walked side by side. A null list of boxes
    // gives an empty list, and `boxes` isn't read.
    for (long i = 0; x && i < x->count; ++i)
        x->objects[i] = jbox_get_object(boxes->objects[i]);
    return x;
}

long objectlist_toatoms(objectlist* x, long* count, atom** atoms) {
    main_thread_only();
    char allocated = 0;
    if (const long failed = atom_alloc_array(objectlist_count(x), count, atoms, &allocated))
        return failed;
    *count = objectlist_count(x);
    for (long i = 0; i < *count; ++i)
        atom_setobj(*atoms + i, x->objects[i]);
    return KERR_NONE;
}

static std::vector<atom> atoms_of_objects(const objectlist* x) {
    std::vector<atom> atoms;
    for (void* const one : objects_of(x))
        atom_setobj(&atoms.emplace_back(), one);
    return atoms;
}

long objectlist_count(objectlist* x) {
    main_thread_only();
    return x ? x->count : 0;
}

void* objectlist_getfirst(objectlist* x) {
    main_thread_only();
    return objectlist_count(x) ? x->objects[0] : nullptr;
}

long objectlist_same(objectlist* a, objectlist* b) {
    main_thread_only();
    // Order matters here, unlike in objectlist_matchlist. Null and an empty list are the same.
    return std::ranges::equal(objects_of(a), objects_of(b));
}

long objectlist_contains(objectlist* x, void* object) {
    main_thread_only();
    return std::ranges::count(objects_of(x), object) > 0;
}

long objectlist_matchlist(objectlist* x, long count, void** objects) {
    main_thread_only();
    const std::span<void*> now = objects_of(x);
    if (count != (long)now.size())
        return 0;
    // A sorted copy allows a binary search for each of the others, and the list keeps its own
    // order. Equal length and membership together mean the same set as long as neither side has
    // duplicates.
    std::vector<void*> all(now.begin(), now.end());
    std::sort(all.begin(), all.end());
    return std::all_of(objects, objects + count,
                       [&](void* one) { return std::binary_search(all.begin(), all.end(), one); });
}

long objectlist_atom_sameobjects(objectlist* x, long count, const atom* atoms) {
    main_thread_only();
    // The lengths have to agree and each atom has to hold the object at the same place, so a
    // different order is a mismatch.
    return std::ranges::equal(objects_of(x), std::span(atoms, count), {}, {},
                              [](const atom& a) { return atom_getobj(&a); });
}

symbol* objectlist_classname(objectlist* x) {
    main_thread_only();
    const std::span<void*> all = objects_of(x);
    if (all.empty() || !all[0])
        return nullptr;
    symbol* const name = object_classname(all[0]);
    // Symbols are unique, so comparing pointers compares names. One object of another class makes
    // the answer null, as does an empty list, and objectlist_sameclass is then false.
    return std::ranges::all_of(all, [name](void* one) { return object_classname(one) == name; })
               ? name
               : nullptr;
}

long objectlist_sameclass(objectlist* x) {
    main_thread_only();
    return objectlist_classname(x) != nullptr;
}

long objectlist_allhavestyle(objectlist* x) {
    main_thread_only();
    // True for an empty list, where objectlist_anyhasstyle is false. Callers that need an object
    // have to look at the count themselves.
    return std::ranges::all_of(objects_of(x), object_hasstyle);
}

long objectlist_anyhasstyle(objectlist* x) {
    main_thread_only();
    return std::ranges::any_of(objects_of(x), object_hasstyle);
}

void objectlist_remove(objectlist* x, void* object) {
    main_thread_only();
    const std::span<void*> all = objects_of(x);
    // Searched from the end, so of duplicates the last one goes. base() of the match points one
    // place behind it: removing B from A, B, C copies C from place 2 to place 1, and the count
    // drops to 2. The array isn't made smaller.
    const auto last = std::find(all.rbegin(), all.rend(), object);
    if (last == all.rend())
        return;
    std::copy(last.base(), all.end(), last.base() - 1);
    if (--x->count == 0)
        objectlist_free(x);
}

// --- Common attributes

// Of the first object's attributes, by name, those that fit. None leaves no array.
template <class Fits>
static void choose_attributes(objectlist* x, long* count, symbol*** names, Fits fits) {
    *count = 0;
    *names = nullptr;
    // The first object suffices as the source, since a common attribute must be among its own. A
    // null list ends here, too, with a count of 0 and no array.
    void* const first = objectlist_getfirst(x);
    if (!first || object_attr_getnames(first, count, names))
        return;
    *count =
        std::remove_if(*names, *names + *count, [&](symbol* name) { return !fits(name); }) - *names;
    // remove_if has only moved the names that fit to the front. If there are none, the array is
    // freed here, as a caller who sees a count of 0 has nothing to free; otherwise it is the
    // caller's.
    if (!*count && *names) {
        sysmem_freeptr(*names);
        *names = nullptr;
    }
}

void objectlist_getcommonboxattributes(objectlist* boxes, long* count, symbol*** names) {
    main_thread_only();
    const std::span<void*> all = objects_of(boxes);
    // An attribute that is unique to a box makes no sense for several at once, so it is offered
    // only when there is a single one.
    const bool several = all.size() > 1;
    choose_attributes(boxes, count, names, [&](symbol* name) {
        return std::ranges::all_of(all, [&](void* box) {
            return object_attr_inspectable(box, name) &&
                   !(several && object_attr_unique(box, name));
        });
    });
}

void objectlist_getcommonobjattributes(objectlist* x, long* count, symbol*** names) {
    main_thread_only();
    const symbol* const name = objectlist_classname(x);
    // Null stands for objects of different classes and for patchers, and yields no names without
    // calling the test. Since the classes agree otherwise, asking the first object is enough.
    choose_attributes(name && name != "jpatcher"_sym ? x : nullptr, count, names,
                      [x](symbol* one) { return object_attr_inspectable(x->objects[0], one); });
}

// --- Notifications

void objectlist_attach(objectlist* x, void* client) {
    main_thread_only();
    for_each(x, [&](void* one) { object_attach_byptr_register(client, one, "box"_sym); });
}

void objectlist_detach(objectlist* x, void* client) {
    main_thread_only();
    for_each(x, [&](void* one) { object_detach_byptr(client, one); });
}

void objectlist_notify(objectlist* x, symbol* message, void* data) {
    main_thread_only();
    for_each(x, [&](void* one) { object_notify(one, message, data); });
}

// --- Changing attributes

static void* top_patcher_around(void* x) {
    if (object_classname_compare(x, "jpatchline"_sym))
        return jpatcher_get_toppatcher(((_jpatchline*)x)->patcher);
    // A patch cord has no box and is dealt with above. For the rest the box leads to the patcher,
    // and an object outside of any box gives null.
    _jbox* const box = jpatcher_getjboxfromobj(nullptr, x);
    void* const patcher = box ? jbox_get_patcher(box) : nullptr;
    return patcher ? jpatcher_get_toppatcher(patcher) : nullptr;
}

void objectlist_attr_setvalueof(objectlist* x, symbol* name, long count, atom* atoms) {
    main_thread_only();
    for_each(x, [&](void* one) {
        const bool patcher = is_patcher(one);
        // The objects may lie in different top patchers, so each change gets a context of its own,
        // closed before the next object's turn. Attributes of a patcher go through its controller.
        eventcontext_begin(EVENTCONTEXT_UNKNOWN, EVENTVARIANT_NONE, nullptr,
                           patcher ? jpatcher_get_toppatcher(one) : top_patcher_around(one));
        if (patcher)
            jpatchercontroller_setpatcherattr(jpatcher_get_controller(one), name, count, atoms);
        else
            object_attr_setvalueof(one, name, count, atoms);
        eventcontext_end();
    });
}

void objectlist_setattr(objectlist* x, symbol* name, void* controller, long count, atom* atoms) {
    main_thread_only();
    // Not just a shortcut: the removal below starts at the second element and needs a first one.
    if (!objectlist_count(x))
        return;
    std::vector<atom> all = atoms_of_objects(x);
    // The first one says whether it can be set. Others that can't be keep theirs, as a "bpatcher"
    // its file while there are unsaved edits.
    all.erase(std::remove_if(all.begin() + 1, all.end(),
                             [=](const atom& one) {
                                 return object_attr_getdisabled(atom_getobj(&one), name) != 0;
                             }),
              all.end());
    // A single dictionary sets parts of the attribute by their keys. Where the attribute is a
    // fill, the dictionary is handed on whole.
    const bool parts = count == 1 && atomisdictionary(atoms) &&
                       !object_attr_getfill(objectlist_getfirst(x), name); // a gradient is a value
    if (!parts) {
        jpatchercontroller_setattr(controller, (long)all.size(), all.data(), name, 0, count, atoms);
        return;
    }
    // The parts are set between the beginning and the end of one transaction, so that they count
    // as a single step for all objects.
    begin_step(controller, "setattr"_sym, "setattr");
    jpatchercontroller_dictionary_setattr(controller, name->name, (_dictionary*)atom_getobj(atoms),
                                          0, (long)all.size(), all.data());
    jpatchercontroller_endtransaction(controller);
}

void objectlist_setinherited(objectlist* x, symbol* name, void* controller, long inherited) {
    main_thread_only();
    for_each(x, [&](void* one) {
        // Under a style an object may know the attribute by another name, which can differ from
        // object to object. Without such a name the given one is used.
        symbol* const own = object_attr_attrname_forstylemap(one, name);
        symbol* const attribute = own ? own : name;
        long count = 0; // an empty list is a value, too
        atom *values = nullptr, object;
        atom_setobj(&object, one);
        // Writes the present value back with the new flag, so that what changes is whether it
        // counts as inherited.
        if (!object_attr_getvalueof(one, attribute, &count, &values))
            jpatchercontroller_setattr(controller, 1, &object, attribute, inherited, count, values);
        sysmem_freeptr(values);
    });
}

void* objectlist_addattr(objectlist* x, symbol* name, symbol* type, long flags, long count,
                         atom* atoms) {
    main_thread_only();
    void* first = nullptr;
    for_each(x, [&](void* one) {
        // Each object needs an attribute of its own, which belongs to it once object_addattr
        // succeeds; after a failure it is freed here and the loop goes on. The result is the first
        // one that was added, or null, and stays the property of its object.
        void* const attribute = attribute_new(name->name, type, flags, nullptr, nullptr);
        if (!attribute)
            return;
        if (object_addattr(one, attribute)) {
            object_free(attribute);
            return;
        }
        // The value is set by name, so the attribute has to be on the object first.
        object_attr_setvalueof(one, name, count, atoms);
        atom on;
        atom_setlong(&on, 1);
        object_attr_addattr_atoms(one, name->name, "instanceattr", "long"_sym, 0, 1, &on);
        if (!first)
            first = attribute;
    });
    return first;
}

void objectlist_deleteattr(objectlist* x, symbol* name) {
    main_thread_only();
    for_each(x, [&](void* one) { object_deleteattr(one, name); });
}

// --- On the screen

void objectlist_show(objectlist* x) {
    main_thread_only();
    if (objectlist_count(x))
        object_show(x->count, x->objects, nullptr);
}

void objectlist_redraw(objectlist* x) {
    main_thread_only();
    // Patchers and patch cords have their own ways to redraw, so they are sorted out before the
    // search for a box. What has no box is left alone.
    for_each(x, [](void* one) {
        if (is_patcher(one))
            jpatcher_redraw(one);
        else if (object_classname_compare(one, "jpatchline"_sym))
            jpatchline_notifychanged((_jpatchline*)one);
        else if (_jbox* const box = jpatcher_getjboxfromobj(nullptr, one))
            jbox_redraw(box);
    });
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

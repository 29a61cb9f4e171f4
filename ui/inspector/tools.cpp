/*
 * Carries out what an inspector's commands ask for one row: adding or removing an attribute,
 * setting its value back to an earlier, default, style or frozen one, freezing it, and copying or
 * pasting it. Most value commands first find a value and then go through set_value or
 * follow_style, which share the template change. Adding and removing go through
 * objectlist_changeown instead, and pasting through objectlist_apply, because these save the state
 * before and after themselves. A paste then calls dictionary_applyattributes for each object,
 * which chooses the entry that goes into the attribute. Setting a value can end the inspector or
 * its row, so what is needed later is read first and the inspector is watched.
 */
#include "ui/inspector/tools.h"

#include "kernel/attributes/attributes.h"
#include "kernel/attributes/attributevalue.h"
#include "kernel/checks.h"
#include "kernel/containers/dictionary.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/defaults/defaults.h"
#include "patcher/editing/clipboard.h"
#include "patcher/editing/controller.h"
#include "patcher/editing/ownattributes.h"
#include "patcher/walkedobjects.h"
#include "ui/inspector/inspectorqueries.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/fill.h"
#include "zub/jpatcher.h"
#include "zub/jpatchercontroller.h"
#include "zub/object.h"
#include "zub/style.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// By its box: not every object in one knows the patcher itself.
static void* patcher_of(void* x) {
    // An object without a box gives null, and the callers then leave out whatever needs a patcher.
    _jbox* const box = jpatcher_getjboxfromobj(nullptr, x);
    return box ? jbox_get_patcher(box) : nullptr;
}

// Null for a patcher, which records its own attributes.
static void* controller_around(void* first) {
    void* const patcher = jpatcher_is_patcher(first) ? nullptr : patcher_of(first);
    // Null also when the object has no box. The callers still make their change then, but record
    // nothing.
    return patcher ? jpatcher_get_controller(patcher) : nullptr;
}

// A copy of the list as atoms, the form in which jpatchercontroller_saveownattr takes its objects.
static std::vector<atom> objects_in(const objectlist* x) {
    std::vector<atom> objects((size_t)x->count);
    for (size_t i = 0; i < objects.size(); ++i)
        atom_setobj(&objects[i], x->objects[i]);
    return objects;
}

// --- Attributes of these objects alone

bool objectlist_anyhasattr(const objectlist* x, symbol* name) {
    // One object with the name is enough, and an empty list gives false.
    return std::any_of(x->objects, x->objects + x->count,
                       [=](void* one) { return object_attr_get(one, name) != nullptr; });
}

void objectlist_changeown(objectlist* x, std::initializer_list<symbol*> names,
                          const std::function<void()>& change) {
    // Taken once, before the change, so that the saves before and after it name the same objects
    // in the same order.
    const std::vector<atom> objects = objects_in(x);
    void* const controller = controller_around(objectlist_getfirst(x));
    // Called with 0 before the change and with 1 after it, for each name, so the undo step holds
    // both states.
    const auto save = [&](long after) {
        for (symbol* const name : names)
            if (controller)
                jpatchercontroller_saveownattr(controller, after, (long)objects.size(),
                                               objects.data(), name);
    };
    // The transaction opens before the first save and ends after the last, which makes one undo
    // step of however many names and objects there are.
    if (controller)
        jpatchercontroller_begintransaction_localized(controller, "attrchange"_sym);
    save(0);
    change();
    save(1);
    if (controller)
        jpatchercontroller_endtransaction(controller);
}

attreditor* jinspector_tool_addinstance(jinspector* x) {
    main_thread_only();
    objectlist* const list = x->parts->inspectees;
    symbol* name;
    // The counter moves on even when a name is taken, so no number is tried twice. With
    // nextinstance at 3 and untitled_attr_3 present on one object, the new attribute is
    // untitled_attr_4 and the counter stands at 5.
    do // another inspector, or the file, may have given the next one
        name = gensym(("untitled_attr_" + std::to_string(x->parts->nextinstance++)).c_str());
    while (objectlist_anyhasattr(list, name));
    objectlist_changeown(list, {name},
                         [=] { objectlist_addattr(list, name, "atom"_sym, 0, 0, nullptr); });
    return jinspector_attr_added(x, name);
}

void jinspector_tool_removeinstance(jinspector* x, attreditor* row) {
    main_thread_only();
    // Read before the attribute is deleted, since the row is not touched again after that.
    symbol* const name = row->name;
    if (!attreditor_mark(row, "instanceattr"_sym))
        return;
    // Deleting the attribute can end the inspector, so its rows are updated only if it still
    // exists.
    const ObjectWatch there(x);
    objectlist* const list = x->parts->inspectees;
    objectlist_changeown(list, {name}, [=] { objectlist_deleteattr(list, name); });
    if (there)
        jinspector_attr_deleted(x, name);
}

// --- Values

// What `set` does is one step of undo, for however many objects.
template <class Set> static void change(jinspector* x, attreditor* row, Set set) {
    const ObjectWatch there(x);
    // Kept because the row may be gone once the value is set, while the redraw still needs the
    // name.
    symbol* const name = row->name;
    jinspector_value_beginchange(x, "value"_sym, row);
    set();
    if (there)
        jinspector_endchange(x);
    // Asked a second time, since jinspector_endchange ran in between and may itself have ended the
    // inspector.
    if (there)
        jinspector_redrawattribute(x, name);
}

// The atoms stay the caller's: they must last until this returns, and the caller frees what it
// allocated.
static void set_value(jinspector* x, attreditor* row, long count, atom* value) {
    change(x, row, [=] { jinspector_value_setvalue(x, "value"_sym, row, count, value); });
}

// The first object decides which patcher's controller is used, and a patcher stands for itself.
// Without a patcher nothing changes.
static void follow_style(jinspector* x, attreditor* row) {
    void* const first = attreditor_first(row);
    void* const patcher = jpatcher_is_patcher(first) ? first : patcher_of(first);
    if (patcher)
        change(x, row, [=] {
            objectlist_setinherited(row->list, row->name, jpatcher_get_controller(patcher), 1);
        });
}

void jinspector_tool_revert(jinspector* x, attreditor* row) {
    main_thread_only();
    std::vector<atom> value = *row->revert; // the row may go while it is set
    if (value.empty())
        return;
    // Where the row followed a style, following it again is what brings the old state back, so the
    // stored atoms are not set.
    if (row->followed)
        return follow_style(x, row);
    // The dictionaries in the stored value belong to the row. Clones are set in their place, and
    // this function frees them below once they are set.
    for (atom& a : value)
        if (a.type == ATYPE_OBJ)
            atom_setobj(&a, dictionary_clone((_dictionary*)a.value.as_obj));
    set_value(x, row, (long)value.size(), value.data());
    for (const atom& a : value)
        if (a.type == ATYPE_OBJ)
            object_free(a.value.as_obj);
}

// False without a default of the user's.
static bool set_userdefault(jinspector* x, attreditor* row, void* of) {
    long count = 0;
    atom* atoms = nullptr;
    char allocated = 0;
    // A nonzero result means that there is no such default, and nothing is set. The caller can
    // then try another source.
    if (defaults_attr_getvalueof(of, row->name, &count, &atoms, &allocated))
        return false;
    set_value(x, row, count, atoms);
    if (allocated)
        sysmem_freeptr(atoms);
    return true;
}

void jinspector_tool_default(jinspector* x, attreditor* row) {
    main_thread_only();
    void* const first = attreditor_first(row);
    if (!first)
        return;
    // True only if all objects of the row have a style. One without is enough to lead to the
    // defaults below.
    const bool styled = objectlist_allhavestyle(row->list) != 0;
    if (styled && object_attr_isstyleattr(first, row->name)) {
        follow_style(x, row);
        return;
    }
    // The user's default comes before the class prototype. It is tried when all objects have a
    // style or the row has a prototype, and once it has been set, the prototype is not looked at.
    if ((!styled && !row->hasprototype) || set_userdefault(x, row, first))
        return;
    long count = 0;
    atom* atoms = nullptr;
    if (!dictionary_getatoms(dictionary_prototypefromclass(object_class(first)), row->name, &count,
                             &atoms)) {
        // Copied, so that the setting works on an array of its own and not on the atoms inside the
        // class's prototype dictionary.
        std::vector<atom> value(atoms, atoms + count);
        set_value(x, row, count, value.data());
    }
}

void jinspector_tool_settonamedvalue(jinspector* x, attreditor* row) {
    main_thread_only();
    // The first object with a user's default gives the value for the whole row. Returning at once
    // also means that the list is not read again after the change.
    for (long i = 0; i < objectlist_count(row->list); ++i)
        if (set_userdefault(x, row, row->list->objects[i]))
            return;
}

// The first object that has the attribute frozen gives its frozen value to the whole row. If none
// has, nothing changes.
void jinspector_tool_settofrozenvalue(jinspector* x, attreditor* row) {
    main_thread_only();
    for (long i = 0; i < objectlist_count(row->list); ++i) {
        void* const one = row->list->objects[i];
        if (!object_attr_frozen(one, row->name))
            continue;
        const AttributeValue frozen(one, row->name, true);
        set_value(x, row, frozen.count, frozen.atoms);
        return;
    }
}

void jinspector_tool_freeze(jinspector* x, attreditor* row, long on) {
    main_thread_only();
    for (long i = 0; i < objectlist_count(row->list); ++i) {
        void* const one = row->list->objects[i];
        _jbox* const box = jpatcher_getjboxfromobj(nullptr, one);
        // The box is told only when freezing or thawing gave 0, so a failure does not mark the
        // patcher as edited.
        if (!object_attr_freeze(one, row->name, on) && box)
            object_method(box, "editedbyhand"_sym); // it goes with the patcher's file
    }
    jdataview_redrawrow(x->table, row);
}

// --- Copy and paste

void jinspector_copy(jinspector* x) {
    main_thread_only();
    const attreditor* const row = jinspector_getselected(x);
    if (!row)
        return;
    // Selected text in the cell goes before the row's value.
    if (jdataview_iscelltextselected(x->table, 0)) {
        jdataview_cellcopy(x->table);
        return;
    }
    const AttributeValue value(attreditor_first(row), row->name);
    // An attribute without a value leaves the clipboard as it was.
    if (value.count < 1)
        return;
    _dictionary* const attributes = dictionary_new();
    // A single dictionary is taken as a fill and written out as separate entries named after the
    // attribute. set_gradient puts them together again when they are pasted.
    if (value.count == 1 && atomisdictionary(value.atoms)) {
        _fillspec fill{};
        fillspec_fromdictionary(&fill, (_dictionary*)atom_getobj(value.atoms));
        fill_appendtodictionary(&fill, row->name, attributes);
    } else {
        dictionary_appendatoms_flags(attributes, row->name, value.count, value.atoms, KFLAG_CLONE);
    }
    // The clipboard gets {attributes: {name: value}}, the form that jinspector_paste looks for.
    // The inner dictionary goes into the outer one, so only the outer one is freed.
    _dictionary* const d = dictionary_new();
    dictionary_appenddictionary(d, "attributes"_sym, attributes);
    clipboard_fromdictionary(nullptr, d);
    object_free(d);
}

void jinspector_paste(jinspector* x) {
    main_thread_only();
    attreditor* const row = jinspector_getselected(x);
    if (!row)
        return;
    // Without attributes on the clipboard, only text can be pasted, and only while text of the
    // cell is being worked on.
    if (!clipboard_hasdatatype(nullptr, CLIPBOARD_ATTRIBUTES)) {
        if (clipboard_hasdatatype(nullptr, CLIPBOARD_TEXT) &&
            jdataview_iscelltextselected(x->table, 1))
            jdataview_cellpaste(x->table);
        return;
    }
    _dictionary* d = nullptr;
    if (clipboard_todictionary(nullptr, &d) || !d)
        return;
    // A dictionary without this entry changes nothing but is freed all the same.
    if (_dictionary* const attributes = dictionary_in(d, "attributes"_sym))
        objectlist_apply(row->list, row->name, attributes);
    object_free(d);
}

void objectlist_apply(objectlist* x, symbol* name, _dictionary* attributes) {
    main_thread_only();
    auto* const controller = (jpatchercontroller*)controller_around(objectlist_getfirst(x));
    const std::vector<void*> objects(x->objects, x->objects + x->count);
    // Setting an attribute can do away with other objects of the list. Each is therefore asked for
    // again at every step, and one that comes back null is passed over.
    const WalkedObjects walked(objects);
    const auto save = [&](long after) {
        std::vector<atom> there;
        for (size_t i = 0; i < objects.size(); ++i)
            if (void* const one = walked.get(i))
                atom_setobj(&there.emplace_back(), one);
        if (controller)
            jpatchercontroller_saveattr(controller, after, (long)there.size(), there.data(), name);
    };
    // Left open until the function returns, so it still covers the second save. Without a
    // controller the values are applied but not recorded.
    std::optional<Transaction> step;
    if (controller)
        step.emplace(controller, jpatchercontroller_begintransaction_localized, "pasteattr"_sym);
    save(0);
    for (size_t i = 0; i < objects.size(); ++i)
        if (void* const one = walked.get(i))
            dictionary_applyattributes(attributes, one, name);
    save(1);
}

static bool is_number(const atom& a) {
    return a.type == ATYPE_LONG || a.type == ATYPE_FLOAT;
}

// Whether a value that was copied from another attribute can stand in this one.
static bool fits(const symbol* style, const AttributeValue& now, long count, const atom* value) {
    // The equal counts also keep the comparisons below within the atoms of both values.
    if (count != now.count || count < 1)
        return false;
    // A long 1 fits a switch, while a long 2 or a float 1.0 does not.
    if (count == 1 && style == "onoff"_sym)
        return value->type == ATYPE_LONG && value->value.as_long <= 1;
    // The first part must be a float and the rest numbers, none above 1. So 0.5 1 0 1 fits, but
    // 255 0 0 1 does not, as it begins with a long.
    if (count == 4 && style == "rgba"_sym)
        return value->type == ATYPE_FLOAT && std::all_of(value, value + 4, [](const atom& a) {
                   return is_number(a) && atom_getfloat(&a) <= 1;
               });
    // Otherwise the current value is the pattern: each atom must be of the same type, with long
    // and float counting as one. 1.5 2 fits where 3 0.5 stands, a symbol does not.
    return std::equal(value, value + count, now.atoms, [](const atom& a, const atom& b) {
        return a.type == b.type || (is_number(a) && is_number(b));
    });
}

// A patcher's attributes are set through its controller, those of other objects directly.
static long set(void* object, symbol* name, long count, atom* value) {
    return jpatcher_is_patcher(object) ? jpatchercontroller_setpatcherattr(
                                             jpatcher_get_controller(object), name, count, value)
                                       : object_attr_setvalueof(object, name, count, value);
}

static long set_from(_dictionary* d, symbol* key, void* object, symbol* name) {
    long count = 0;
    atom* atoms = nullptr;
    if (dictionary_getatoms(d, key, &count, &atoms))
        return KERR_GENERIC;
    std::vector<atom> value(atoms, atoms + count);
    return set(object, name, count, value.data());
}

// It was copied part by part.
static long set_gradient(_dictionary* d, void* object, symbol* name) {
    _dictionary* const fill = dictionary_new();
    const std::string prefix = name->name + std::string("_");
    // For the attribute bgfillcolor the prefix has 12 characters, so bgfillcolor_angle becomes
    // angle in the new dictionary, and bgfillcolor itself becomes color. Other keys are left out.
    for (symbol* const key : keys_of(d)) {
        long count = 0;
        atom* atoms = nullptr;
        const bool part = std::string_view(key->name).starts_with(prefix);
        if ((!part && key != name) || dictionary_getatoms(d, key, &count, &atoms))
            continue;
        symbol* const as = part ? gensym(key->name + prefix.size()) : "color"_sym;
        if (count == 1)
            dictionary_appendatom_flags(fill, as, atoms, KFLAG_CLONE);
        else
            dictionary_appendatoms_flags(fill, as, count, atoms, KFLAG_CLONE);
    }
    atom value;
    atom_setobj(&value, fill);
    // The dictionary is lent to the setter as one atom and freed right after, so the result is
    // kept in between.
    const long result = set(object, name, 1, &value);
    object_free(fill);
    return result;
}

// Tries the closest match first: a gradient in parts, then the entry of the same name, then the
// first entry whose value fits. Gives the setter's result, or -1 if nothing could be used.
long dictionary_applyattributes(_dictionary* d, void* object, symbol* name) {
    main_thread_only();
    const std::vector<symbol*> keys = keys_of(d);
    const bool same = std::find(keys.begin(), keys.end(), name) != keys.end();
    if (object_attr_getfill(object, name)) { // a gradient may have attributes of its own
        // Entries whose names begin with this one's are set under their own names, if the object
        // has such attributes. Their results do not count towards the one returned.
        for (symbol* const key : keys)
            if (key != name && std::string_view(key->name).starts_with(name->name) &&
                object_attr_get(object, key))
                set_from(d, key, object, key);
        // An entry ending in _type shows that the fill was copied in parts. Without it, the entry
        // of the same name is set as a plain value below.
        if (same && dictionary_hasentry(d, gensym((std::string(name->name) + "_type").c_str())))
            return set_gradient(d, object, name);
    }
    if (same)
        return set_from(d, name, object, name);
    symbol* const style = object_attr_attr_getsym(object, name, "style"_sym);
    // The value that the attribute has now tells fits how many atoms, and of which types, it
    // takes.
    const AttributeValue now(object, name);
    for (symbol* const key : keys) {
        long count = 0;
        atom* atoms = nullptr;
        if (!dictionary_getatoms(d, key, &count, &atoms) && fits(style, now, count, atoms))
            return set_from(d, key, object, name);
    }
    return -1;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

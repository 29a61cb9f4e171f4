// Edits of attributes: of boxes and cords, with whether these follow their style, of the patcher
// itself, and of parameters.

#include "kernel/attributes/attributevalue.h"
#include "kernel/containers/atomlist.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "parameters/parameters.h"
#include "parameters/record.h"
#include "patcher/boxes/objectbox.h"
#include "patcher/cords/keptcord.h"
#include "patcher/editedmark.h"
#include "patcher/editing/boxrecords.h"
#include "patcher/editing/controller.h"
#include "patcher/editing/editorlog.h"
#include "patcher/editing/ownattributes.h"
#include "patcher/editing/parameterstates.h"
#include "patcher/editing/waitingcords.h"
#include "patcher/inspecting/attributequeries.h"
#include "patcher/patcher.h"
#include "patcher/views/patchertabs.h"
#include "patcher/walkedobjects.h"
#include "zub/atom.h"
#include "zub/atomtext.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/fill.h"
#include "zub/jbox.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/post.h"
#include "zub/style.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <optional>
#include <string>
#include <unordered_set>
#include <utility>
#include <vector>

// What is recorded: "setattr" name, inheritance, count, values..., object.
enum { ATTR_NAME, ATTR_INHERIT, ATTR_COUNT, ATTR_VALUES };

// A record names one object, as its last atom. Other messages, and those too short to hold
// anything behind the count, give null, so callers may read the name once they have an object.
static const atom* object_of(const invocation* x) {
    return x->message == "setattr"_sym && x->count > ATTR_VALUES ? x->atoms + x->count - 1
                                                                 : nullptr;
}

// The box or the object in it: they may have attributes of one name.
static void* target_of(const invocation* x) {
    const atom* const object = object_of(x);
    return object ? object_from_atom((jpatchercontroller*)x->receiver, object) : nullptr;
}

// Tells whether two records set the same attribute of the same object. One whose object can't be
// found matches nothing, not even itself.
static long match_attr(const invocation* a, const invocation* b) {
    void* const target = target_of(a);
    const symbol* const name = target ? a->atoms[ATTR_NAME].value.as_sym : nullptr;
    // Names are unique: boxes that exchange theirs need every step on the way.
    return name && name != "varname"_sym && target == target_of(b) &&
           name == b->atoms[ATTR_NAME].value.as_sym;
}

// Records that match have the same key, as it is made of the same two pointers. The reverse
// doesn't hold: different pairs may share a key, and "varname" gets one although it never matches,
// so match_attr has the last word.
static const void* attr_key(const invocation* x) {
    const void* const target = target_of(x);
    return target ? (const void*)((size_t)target * 31 + (size_t)x->atoms[ATTR_NAME].value.as_sym)
                  : nullptr;
}

// Writes down the present value in the layout of "setattr", for one object. False means that there
// is nothing to record, and then the arguments may be half filled and must not be used.
static bool describe_attr(const jpatchercontroller* x, void* object, symbol* name,
                          Arguments& arguments) {
    const AttributeValue value(object, name);
    // The patcher in a box, or its unsaved edits, written down for whoever asks.
    const bool record =
        (name == "patcherdictionary"_sym || name == "patcheredits"_sym) && value.count == 1;
    // An object among the values is refused unless it is a string, a dictionary that the attribute
    // can be filled from, or one of the two records above. A single one of another kind rules out
    // the whole value.
    if (!object_attr_get(object, name) ||
        std::any_of(value.atoms, value.atoms + value.count, [=](const atom& a) {
            return a.type == ATYPE_OBJ && !record && !atomisstring(&a) &&
                   !(atomisdictionary(&a) && object_attr_getfill(object, name));
        }))
        return false; // owned by the object
    // Inheritance is recorded as it is for attributes of a style. For a patcher it is recorded
    // only when set, and everything else says that replaying leaves it alone.
    long inherited = KEEP_INHERITANCE;
    if (object_attr_isstyleattr(object, name))
        inherited = object_attr_getinherited(object, name);
    else if (jpatcher_is_patcher(object) && object_attr_getinherited(object, name))
        inherited = 1;
    arguments.add(name).add(inherited).add(value.count);
    if (record)
        arguments.add_owned(atom_getobj(value.atoms));
    else
        arguments.add_copies(value.count, value.atoms);
    const long count = arguments.count();
    // Without a name for the object nobody could find it again. That shows in the count, which
    // then hasn't grown.
    return arguments.add_name(x, object).count() > count;
}

// Writes the present values into the running command: for undo when which is 0, so before the
// change, else for redo, so after it. Objects that can't be found or described are passed over,
// and the result is still KERR_NONE.
long jpatchercontroller_saveattr(void* controller, long which, long count, const atom* objects,
                                 symbol* name) {
    auto* const x = (jpatchercontroller*)controller;
    if (!x->command || !name || count < 1 || !objects)
        return KERR_GENERIC;
    for (long i = 0; i < count; ++i)
        if (void* const object = object_from_atom(x, objects + i)) {
            Arguments arguments;
            if (describe_attr(x, object, name, arguments))
                (which ? record_do : record_undo)(x, "setattr"_sym, std::move(arguments));
        }
    return KERR_NONE;
}

// "setattr" of that attribute and object.
static bool sets(const jpatchercontroller* x, const invocation* made, symbol* name,
                 const void* object) {
    return made && made->message == "setattr"_sym && atom_getsym(made->atoms + ATTR_NAME) == name &&
           std::any_of(made->atoms + ATTR_VALUES + atom_getlong(made->atoms + ATTR_COUNT),
                       made->atoms + made->count,
                       [=](const atom& each) { return object_from_atom(x, &each) == object; });
}

// While a step is undone or redone, setting cause may change name as well. This brings the records
// for the way back up to date with the value that name has now, or adds one if there is none.
// Outside such a run it does nothing.
void refresh_attr(jpatchercontroller* x, void* object, symbol* name, symbol* cause) {
    const undoable_command* const running = undomanager_currentcommand(x->undo);
    if (!running)
        return;
    // The way back from undo is redo, and the other way round.
    _linklist* const records =
        undomanager_insideundo(x->undo) ? running->do_list : running->undo_list;
    // A step may set it more than once: the other direction ends with the last one.
    invocation *known = nullptr, *causes = nullptr;
    // Goes back from the end to the last record of name, but no further than the second record of
    // cause that it meets: what lies before that belongs to an earlier change.
    for (const linklistelem* e = records->tail; e && !known; e = e->prev) {
        auto* const each = (invocation*)e->thing;
        if (sets(x, each, name, object)) {
            known = each;
        } else if (sets(x, each, cause, object)) {
            if (causes)
                break;
            causes = each;
        }
    }
    // A record that was renewed in this run stays as it is. With neither a record of name nor one
    // of cause, the step has nothing to do with this attribute.
    if (known ? known->refreshed == x->undo->runs : !causes)
        return;
    Arguments arguments;
    // If the value can't be described now, the old record stays.
    invocation* const now =
        describe_attr(x, object, name, arguments) ? arguments.send_to(x, "setattr"_sym) : nullptr;
    if (!now)
        return;
    now->refreshed = x->undo->runs; // what it is on the way there doesn't count
    // The new record goes in first, as the old one marks the place, and only then is the old one
    // deleted. Without an old one it goes right before the record of cause.
    linklist_insertbeforeobjptr(records, now, known ? known : causes);
    if (known)
        linklist_deleteindex(records, linklist_objptr2index(records, known));
}

namespace {
// Other attributes that an edit may change on the way: those that "changes" of its attribute names.
// Made before the attribute itself is saved. Undo sets that one first, as it may change them again.
class ChangedBesides {
public:
    // Needs a running command, whose undo records it counts here. Whatever is recorded for undo
    // after this counts as part of this edit.
    ChangedBesides(jpatchercontroller* controller, long count, const atom* objects, symbol* name)
        : x(controller), recorded(x->command->undo_list->count) {
        const void* plain = nullptr; // a class whose attribute changes nothing else
        for (long i = 0; i < count; ++i) {
            void* const object = object_from_atom(x, objects + i);
            // With many boxes selected, most are often of a few classes, so a class that has
            // turned out to change nothing else isn't looked up again for the next object.
            void* const attribute =
                object && object_class(object) != plain ? object_attr_get(object, name) : nullptr;
            if (!attribute || !object_attr_get(attribute, "changes"_sym)) {
                plain = object ? object_class(object) : plain;
                continue;
            }
            // The attribute lists the names of the others as its own "changes" attribute. Each is
            // written down with its value of now, while the edit is still to come.
            const AttributeValue names(attribute, "changes"_sym);
            for (long n = 0; n < names.count; ++n)
                keep(i, objects[i], object, atom_getsym(names.atoms + n));
        }
    }

    // To be called once the edit is done and saved, with a walk over the same objects in the same
    // order, as they are found by index. Objects that are gone and values that have stayed the
    // same leave no record.
    void record(const WalkedObjects& objects) {
        for (Kept& each : all) {
            void* const object = objects.get((size_t)each.index);
            if (!object || object_value(object, each.name) == each.value)
                continue;
            // Goes in at a place counted from the end. If there were 5 undo records at first and
            // there are 7 now, the index is 2, so that just the 5 of earlier edits stay behind it.
            // The next one gets 3, and so they keep their order.
            undoable_command_insert_undo_invocation(x->command,
                                                    x->command->undo_list->count - recorded,
                                                    each.before.send_to(x, "setattr"_sym));
            // For redo the new value is enough, and it comes after that of the attribute itself,
            // which setattr has saved by then.
            jpatchercontroller_saveattr(x, 1, 1, &each.object, each.name);
        }
    }

private:
    // One attribute of one object as it was before the edit: ready to be sent for undo, and as
    // text to compare with.
    struct Kept {
        long index;
        atom object;
        symbol* name;
        Arguments before;
        std::string value;
    };

    // The value as text, which makes values of different types easy to compare. It is empty if
    // there are no values or they can't be written as text, and two such count as equal.
    static std::string object_value(void* object, symbol* name) {
        const AttributeValue value(object, name);
        long size = 0;
        char* text = nullptr;
        if (value.count < 1 || atom_gettext(value.count, value.atoms, &size, &text, 0) || !text)
            return {};
        // The text was allocated for the caller, so it is copied and given back at once.
        const std::string copy = text;
        sysmem_freeptr(text);
        return copy;
    }

    // An attribute that can't be described couldn't be put back, so it isn't kept at all.
    void keep(long index, const atom& a, void* object, symbol* name) {
        Arguments before;
        if (describe_attr(x, object, name, before))
            all.push_back({index, a, name, std::move(before), object_value(object, name)});
    }

    jpatchercontroller* const x;
    const long recorded; // for undo, of earlier edits
    std::vector<Kept> all;
};
} // namespace

// An object box answers for the object in it, which has more attributes. Those are its own edits.
static std::vector<atom> owners_of(const jpatchercontroller* x, symbol* name, long count,
                                   const atom* objects) {
    std::vector<atom> owners(objects, objects + count);
    for (atom& each : owners) {
        void* const box = jpatcher_boxfromatom(x->patcher, &each);
        // The box comes first: only if it lacks the attribute is the object in it asked, and only
        // if that one has it does it take the place of the box. Otherwise the atom stays as it was
        // given.
        void* const inside = box && !object_attr_get(box, name) ? jbox_get_object(box) : nullptr;
        if (inside && object_attr_get(inside, name))
            atom_setobj(&each, inside);
    }
    return owners;
}

// Edits and the replay of their records both come through here. With a step, values are saved for
// undo before the change and for redo after it. Without one nothing is recorded, and the objects
// that it touches are selected instead.
static long setattr(jpatchercontroller* x, symbol* message, long count, atom* atoms) {
    if (count < 4)
        return KERR_GENERIC;
    symbol* const name = atom_getsym(atoms + ATTR_NAME);
    const long inherited = atom_getlong(atoms + ATTR_INHERIT);
    const long valuecount = atom_getlong(atoms + ATTR_COUNT);
    // What is left after the head and the values are objects: 6 atoms with one value make 6 - 3 -
    // 1 = 2. The check below for at least one also keeps a count that is too large from reaching
    // past the atoms.
    const long objectcount = count - ATTR_VALUES - valuecount;
    if (name == ps_ || valuecount < 0 || objectcount < 1)
        return KERR_GENERIC;
    atom* const values = atoms + ATTR_VALUES;
    const std::vector<atom> owners = owners_of(x, name, objectcount, values + valuecount);
    const atom* const objects = owners.data();
    const Transaction step(x, begin_step, message, (const char*)message->name);
    // As an edit this is a move between layers, which change_layer does altogether. Without a step
    // it goes on below like any other attribute.
    if (step && name == "background"_sym && valuecount == 1)
        return change_layer(x, atom_getlong(values) != 0, objectcount, objects);
    // Made before the first value changes, and kept until the function returns.
    const KeptPlaces places(x, objectcount, objects);
    std::optional<KeptParameters> parameters;
    if (step && std::any_of(objects, objects + objectcount, [=](const atom& a) {
            void* const object = object_from_atom(x, &a);
            return object && changes_parameter(object, name);
        }))
        parameters.emplace(x, objectcount, objects);
    // KeptParameters takes the place of the usual records. If one of the objects has its parameter
    // changed, none of them is saved here.
    const bool saves = step && x->command && !parameters;
    std::optional<ChangedBesides> besides;
    if (saves) {
        // Before the line that saves the attribute, or its undo record would be counted among
        // those of earlier edits.
        besides.emplace(x, objectcount, objects, name);
        jpatchercontroller_saveattr(x, 0, objectcount, objects, name);
    }
    std::vector<void*> resolved;
    for (const atom& each : owners)
        resolved.push_back(object_from_atom(x, &each));
    // Setting one object may delete another that is still to come. From here on objects are
    // reached through the walk, which gives null for those that are gone, while resolved only
    // tells whether there was one at first.
    const WalkedObjects walked(resolved);
    for (size_t i = 0; i < resolved.size(); ++i) {
        void* const object = walked.get(i);
        // Never found, rather than deleted on the way: it may be a cord that is still waiting,
        // whose description then gets the value in its place.
        if (!object && !step && !resolved[i])
            change_waitingcord(x, &owners[i], [&](_dictionary* line, const _linklist*) {
                set_recordedattr(line, name, valuecount, values);
            });
        if (!object)
            continue;
        if (!step)
            select_touched(x, object);
        jbox_beforeedit(object, name);
        object_attr_setvalueof(object, name, valuecount, values);
        if (!walked.get(i)) // it has sent what deletes it
            continue;
        jbox_rememberedited(object, name, !step);
        // After the value, and only if the message says something about it: 1 means inherited, and
        // any other number that it isn't.
        if (inherited != KEEP_INHERITANCE)
            object_attr_setinherited(object, name, inherited == 1, 1);
    }
    if (saves) {
        // Only objects that are still there are saved for redo. The index is the same in owners,
        // resolved and the walk.
        std::vector<atom> changed;
        for (size_t i = 0; i < resolved.size(); ++i)
            if (walked.get(i))
                changed.push_back(owners[i]);
        jpatchercontroller_saveattr(x, 1, (long)changed.size(), changed.data(), name);
        // Last, so that redo sets the attribute first and then what it changes besides.
        besides->record(walked);
    }
    return KERR_NONE;
}

// Puts the message together and runs it as if it had been sent: two objects and one value make 3 +
// 1 + 2 = 6 atoms, with the values before the objects.
long jpatchercontroller_setattr(void* controller, long count, const atom* objects, symbol* name,
                                long inherited, long valuecount, const atom* values) {
    std::vector<atom> atoms(ATTR_VALUES);
    atom_setsym(&atoms[ATTR_NAME], name);
    atom_setlong(&atoms[ATTR_INHERIT], inherited);
    atom_setlong(&atoms[ATTR_COUNT], valuecount);
    atoms.insert(atoms.end(), values, values + valuecount);
    atoms.insert(atoms.end(), objects, objects + count);
    return setattr((jpatchercontroller*)controller, "setattr"_sym, (long)atoms.size(),
                   atoms.data());
}

// A color is an attribute of four values: red, green, blue and alpha.
long jpatchercontroller_setcolorattr(void* controller, long count, const atom* objects,
                                     symbol* name, long inherited, const _jrgba* color) {
    atom parts[4];
    jrgbatoatoms(color, parts);
    return jpatchercontroller_setattr(controller, count, objects, name, inherited, 4, parts);
}

// Each entry sets the attribute that is named by the prefix, an underscore and its key: "text"
// with the prefix "my" sets "my_text". An entry that gives no atoms is passed over. The atoms
// still belong to the dictionary, so they aren't freed here.
long jpatchercontroller_dictionary_setattr(void* controller, const char* prefix, _dictionary* d,
                                           long inherited, long count, const atom* objects) {
    for (symbol* const key : keys_of(d)) {
        long valuecount = 0;
        atom* values = nullptr;
        if (!dictionary_getatoms(d, key, &valuecount, &values))
            jpatchercontroller_setattr(controller, count, objects,
                                       gensym((std::string(prefix) + "_" + key->name).c_str()),
                                       inherited, valuecount, values);
    }
    return KERR_NONE;
}

// Settings that one object alone has: "setownattr" name, whether it is there, count, values...,
// object.

static Arguments describe_ownattr(const jpatchercontroller* x, void* object, symbol* name) {
    const long there = object_attr_get(object, name) != nullptr;
    const AttributeValue value(object, name);
    // If the object lacks the attribute, the record says 0 and has no values, and replaying it
    // deletes the attribute.
    const long count = there ? value.count : 0;
    return Arguments()
        .add(name)
        .add(there)
        .add(count)
        .add_copies(count, value.atoms)
        .add_moniker(x, object);
}

// Used like jpatchercontroller_saveattr, before the change with which 0 and after it with 1. An
// attribute that isn't there is recorded, too, as that is what undoing its creation needs.
long jpatchercontroller_saveownattr(void* controller, long which, long count, const atom* objects,
                                    symbol* name) {
    auto* const x = (jpatchercontroller*)controller;
    if (!x->command)
        return KERR_GENERIC;
    for (long i = 0; i < count; ++i)
        if (void* const object = object_from_atom(x, objects + i))
            (which ? append_do : append_undo)(x, "setownattr"_sym,
                                              describe_ownattr(x, object, name));
    return KERR_NONE;
}

static long setownattr(jpatchercontroller* x, symbol* message, long count, atom* atoms) {
    const long valuecount = count < 4 ? -1 : atom_getlong(atoms + 2);
    // The count must fit exactly, as the object is looked for in the last atom: name, flag, count
    // and object are 4 besides the values.
    if (valuecount < 0 || valuecount != count - 4)
        return KERR_GENERIC;
    symbol* const name = atom_getsym(atoms);
    void* const object = object_from_atom(x, atoms + count - 1);
    const bool known = object && object_attr_get(object, name);
    // An attribute that is there already must carry the mark "instanceattr", which is set below on
    // those made here. So this message can neither change nor delete what the class gives its
    // objects.
    if (!object || name == ps_ ||
        (known && !object_attr_attr_getlong(object, name, "instanceattr"_sym)))
        return KERR_GENERIC;
    const Transaction step(x, begin_step, message, (const char*)message->name);
    if (step)
        jpatchercontroller_saveownattr(x, 0, 1, atoms + count - 1, name);
    else
        select_touched(x, object);
    // The flag tells what is to be: 0 deletes the attribute, else it gets the values, and is made
    // first if it isn't there.
    if (!atom_getlong(atoms + 1)) {
        object_deleteattr(object, name);
    } else if (known) {
        object_attr_setvalueof(object, name, valuecount, atoms + 3);
    } else {
        // The mark that lets later messages, and undo, get past the check above.
        atom on;
        atom_setlong(&on, 1);
        object_addattr_atoms(object, name->name, "atom"_sym, 0, valuecount, atoms + 3);
        object_attr_addattr_atoms(object, name->name, "instanceattr", "long"_sym, 0, 1, &on);
    }
    if (step)
        jpatchercontroller_saveownattr(x, 1, 1, atoms + count - 1, name);
    return KERR_NONE;
}

// The patcher's own attributes: "setpatcherattr" name, count, values..., inheritance. Which boxes
// follow depends on what they have by then, so redo takes every step on the way.

static Arguments describe_patcherattr(const jpatchercontroller* x, symbol* name) {
    const AttributeValue value(x->patcher, name);
    return Arguments()
        .add(name)
        .add(value.count)
        .add_copies(value.count, value.atoms)
        .add(object_attr_getinherited(x->patcher, name));
}

// Like jpatchercontroller_saveattr for the patcher itself, so it needs no object. Fails if the
// patcher has no such attribute.
long jpatchercontroller_savepatcherattr(void* controller, long which, symbol* name) {
    auto* const x = (jpatchercontroller*)controller;
    if (!x->command || !name || !object_attr_get(x->patcher, name))
        return KERR_GENERIC;
    (which ? record_do : record_undo)(x, "setpatcherattr"_sym, describe_patcherattr(x, name));
    return KERR_NONE;
}

static std::vector<atom> all_boxes(const _jpatcher* patcher) {
    std::vector<atom> all;
    for (const linklistelem* e = patcher->boxes->head; e; e = e->next)
        atom_setobj(&all.emplace_back(), e->thing);
    return all;
}

// Inheritance is only ever switched on here, after the value. Listeners are told last, when both
// are in place.
static void change_patcherattr(jpatchercontroller* x, symbol* name, long count, atom* values,
                               bool inherited) {
    object_attr_setvalueof(x->patcher, name, count, values);
    if (inherited)
        object_attr_setinherited(x->patcher, name, 1, 1);
    object_notify(x->patcher, "patcherattrchange"_sym, name);
}

static long setpatcherattr(jpatchercontroller* x, symbol* message, long count, atom* atoms) {
    const long valuecount = count < 2 ? -1 : atom_getlong(atoms + 1);
    // The inheritance at the end may be missing, so there may be more atoms than values, but not
    // fewer.
    if (valuecount < 0 || valuecount > count - 2)
        return KERR_GENERIC;
    symbol* const name = atom_getsym(atoms);
    // With two values it is the atom at index 4, which is there only if count is at least 5.
    const bool inherited = count > valuecount + 2 && atom_getlong(atoms + valuecount + 2);
    const Transaction step(x, jpatchercontroller_begintransaction_localized,
                           "patcherattrchange"_sym);
    const std::vector<atom> boxes = all_boxes(x->patcher);
    const KeptPlaces places(x, long(boxes.size()), boxes.data()); // margins and fonts resize them
    // An attribute that the patcher doesn't have is handed on all the same, but nothing is
    // recorded for it.
    if (!step || !object_attr_get(x->patcher, name)) {
        change_patcherattr(x, name, valuecount, atoms + 2, inherited);
        return KERR_NONE;
    }
    // Read before the change and recorded after it, behind the records of the device's size. That
    // size must be read before the change as well, which overwrites it.
    Arguments before = describe_patcherattr(x, name);
    if (name == "openrect"_sym) // the first one gives its size to the device
        for (symbol* const size : {"devicewidth"_sym, "deviceheight"_sym})
            record_undo(x, message, describe_patcherattr(x, size));
    change_patcherattr(x, name, valuecount, atoms + 2, inherited);
    record_undo(x, message, std::move(before));
    jpatchercontroller_savepatcherattr(x, 1, name);
    return KERR_NONE;
}

long jpatchercontroller_setpatcherattr(void* controller, symbol* name, long count,
                                       const atom* values) {
    // Marks the file around as edited by hand, which the message alone doesn't do.
    patcher_editedbyhand(((jpatchercontroller*)controller)->patcher);
    std::vector<atom> atoms(2);
    atom_setsym(&atoms[0], name);
    atom_setlong(&atoms[1], count);
    atoms.insert(atoms.end(), values, values + count);
    return setpatcherattr((jpatchercontroller*)controller, "setpatcherattr"_sym, (long)atoms.size(),
                          atoms.data());
}

// Whether the patcher whose window shows this one has a tab there. The step belongs to the patcher
// in front, where undo looks for it: without its tab the other can't be reached.
static long showroottab(jpatchercontroller* x, symbol* message, long count, atom* atoms) {
    const auto* const tab = (const patchertabimpl*)patcher_tabentry(x->patcher);
    // Without a tab, or with one that has no host, the patcher is its own host.
    _jpatcher* const host = tab && tab->host ? tab->host : x->patcher;
    if (count < 1)
        return KERR_GENERIC;
    const Transaction step(x, jpatchercontroller_begintransaction_localized,
                           "patcherattrchange"_sym);
    // Read from the record before and after, so that a call that changes nothing leaves nothing to
    // undo, and what is recorded is what has really been set.
    const long before = peek_record<patchertabs>(host).showroot;
    jpatcher_set_showrootpatcherontab(host, atom_getlong(atoms));
    const long now = peek_record<patchertabs>(host).showroot;
    if (step && now != before) {
        record_undo(x, message, Arguments().add(before));
        record_do(x, message, Arguments().add(now));
    }
    return KERR_NONE;
}

// An object's, by the name it is bound to. Objects outside the patcher don't come back with it, so
// nothing is recorded.
static long setglobalattr(jpatchercontroller* x, symbol* message, long count, atom* atoms) {
    const long valuecount = count < 3 ? -1 : atom_getlong(atoms + 2);
    if (valuecount < 0 || valuecount > count - 3)
        return KERR_GENERIC;
    symbol *const bound = atom_getsym(atoms), *const name = atom_getsym(atoms + 1);
    // The name may have nothing bound to it at the moment.
    if (bound == ps_ || name == ps_ || !bound->thing)
        return KERR_GENERIC;
    const Transaction step(x, begin_step, message, (const char*)message->name);
    return object_attr_setvalueof(bound->thing, name, valuecount, atoms + 3);
}

// What others have set since.

// Whose attribute a message sets; or null.
static void* owner_in(const jpatchercontroller* x, const invocation* made) {
    // The three messages name their owner in different ways. Any other message ends in target_of,
    // which gives null for it.
    if (made->message == "setpatcherattr"_sym)
        return x->patcher;
    if (made->message == "setownattr"_sym)
        return object_from_atom(x, made->atoms + made->count - 1);
    return target_of(made);
}

static bool describe_now(const jpatchercontroller* x, const invocation* made, void* owner,
                         Arguments& now) {
    symbol* const name = atom_getsym(made->atoms + ATTR_NAME);
    // Two attributes are left as recorded, being whole descriptions of a patcher. The other two
    // messages can be described without fail.
    if (made->message == "setattr"_sym)
        return name != "patcherdictionary"_sym && name != "patcheredits"_sym && // see refresh_attr
               describe_attr(x, owner, name, now);
    now.add_all(made->message == "setownattr"_sym ? describe_ownattr(x, owner, name)
                                                  : describe_patcherattr(x, name));
    return true;
}

namespace {
// Those that the other direction makes: what it sets before that belongs to boxes that have these
// ids only then.
class MadeLater {
public:
    // Has to see every record on the way, as only those of new objects matter and they are sorted
    // out here.
    void add(const invocation* each) {
        if (each->message == "newobjects"_sym)
            made.push_back(each);
    }
    bool has(const _jpatcher* patcher, void* owner) {
        if (made.empty() && ids.empty())
            return false;
        // The ids are read only when somebody asks, and the list is emptied, so that each record
        // is read once.
        for (const invocation* const each : std::exchange(made, {}))
            for (const auto& [id, record] : records_of(each))
                ids.insert(id);
        // The ids are those of boxes, so an object that is no box itself is looked up by the box
        // around it.
        const _jbox* const box = class_is_ui(object_class(owner))
                                     ? (const _jbox*)owner
                                     : jpatcher_getjboxfromobj((void*)patcher, owner);
        return box && ids.contains(box->id);
    }

private:
    std::vector<const invocation*> made;
    std::unordered_set<const symbol*> ids;
};
} // namespace

// Compares the records for the way back with what the objects have now, and rewrites those that
// differ, so that going back brings the values that were there last. Needs a current step, which
// it doesn't check for.
void renew_attributes(jpatchercontroller* x) {
    const undoable_command* const step = undomanager_currentcommand(x->undo);
    if (editorlog_tellsboxes()) // a log tells the whole step
        return;
    struct Hash {
        size_t operator()(const std::pair<void*, symbol*>& x) const {
            return (size_t)x.first * 31 + (size_t)x.second;
        }
    };
    std::unordered_set<std::pair<void*, symbol*>, Hash> known; // the last one counts
    MadeLater others;
    const _linklist* const back = undomanager_insideundo(x->undo) ? step->do_list : step->undo_list;
    // From the end, so that the first record met for an attribute is the last one to be set.
    // Earlier ones of the same attribute stay as they are, being steps on the way.
    for (const linklistelem* e = back->tail; e; e = e->prev) {
        auto* const each = (invocation*)e->thing;
        others.add(each);
        void* const owner = owner_in(x, each);
        Arguments now;
        // The order matters: a record that belongs to a box still to be made mustn't mark its
        // attribute as known. The value is read and compared only after that, and a record that is
        // still right isn't touched.
        if (owner && !others.has(x->patcher, owner) &&
            known.emplace(owner, atom_getsym(each->atoms + ATTR_NAME)).second &&
            describe_now(x, each, owner, now) &&
            !std::equal(now.data(), now.data() + now.count(), each->atoms,
                        each->atoms + each->count,
                        [](const atom& a, const atom& b) { return atom_equal(&a, &b) != 0; }))
            fill(each, std::move(now));
    }
}

// Parameters: "setparameterattr" parameter, name, count, values...

static long setparameterattr(jpatchercontroller* x, symbol* message, long count, atom* atoms) {
    const long valuecount = count < 3 ? -1 : atom_getlong(atoms + 2);
    if (valuecount < 0 || valuecount > count - 3)
        return KERR_GENERIC;
    // Parameters are found by name in the patcher, so this works without knowing the box.
    void* const parameter = object_parameter_get_param_object(x->patcher, atom_getsym(atoms));
    if (!parameter)
        return KERR_GENERIC;
    const Transaction step(x, jpatchercontroller_begintransaction_localized,
                           "parameterattrchange"_sym);
    atom owner;
    atom_setobj(&owner, ((param_object*)parameter)->owner);
    // Keeps the state of the owner's parameters from before the change, and lives until the
    // return.
    const KeptParameters kept(x, 1, &owner);
    const ObjectWatch there(parameter);
    symbol* const name = atom_getsym(atoms + 1);
    const long result = object_attr_setvalueof(parameter, name, valuecount, atoms + 3);
    // Setting the value may have deleted the parameter. Only if it is still there is the setting
    // kept, and its owner told after that.
    if (there.x) {
        param_object_keepsetting((param_object*)parameter, name);
        object_notify(((param_object*)parameter)->owner, "parametersettings"_sym, nullptr);
    }
    return result;
}

long jpatchercontroller_setparameterattr(void* controller, symbol* parameter, symbol* name,
                                         long count, const atom* values) {
    std::vector<atom> atoms(3);
    atom_setsym(&atoms[0], parameter);
    atom_setsym(&atoms[1], name);
    atom_setlong(&atoms[2], count);
    atoms.insert(atoms.end(), values, values + count);
    return setparameterattr((jpatchercontroller*)controller, "setparameterattr"_sym,
                            (long)atoms.size(), atoms.data());
}

// Looks as the class gives them.

static void follow_style(void* controller, const atom* box, symbol* name) {
    // Sends the value that it has already, with inheritance 1: what this changes is that the
    // attribute follows the style.
    const AttributeValue value(atom_getobj(box), name);
    jpatchercontroller_setattr(controller, 1, box, name, 1, value.count, value.atoms);
}

static void restore_default(void* controller, const atom* a, symbol* name) {
    void* const box = atom_getobj(a);
    // Left alone are the attributes that every box has, those without a default, and those whose
    // default isn't one of appearance.
    if (object_attr_jboxattr(box, name) || !object_attr_hasdefault(box, name) ||
        !object_attr_appearancedefault(box, name))
        return;
    long count = 0;
    atom* atoms = nullptr;
    if (object_attr_attr_getvalueof(box, name, "default"_sym, &count, &atoms) || count < 1) {
        object_bug((object*)box, "%s: %s attr uses defaultname, no longer supported",
                   object_classname(box)->name, name->name);
        return;
    }
    // A value that equals its default isn't set, so it leaves no record for undo. Inheritance
    // stays as it is.
    if (!AttributeValue(box, name).equals(count, atoms))
        jpatchercontroller_setattr(controller, 1, a, name, KEEP_INHERITANCE, count, atoms);
    sysmem_freeptr(atoms);
}

long jpatchercontroller_setdefaults(void* controller, long count, const atom* boxes,
                                    long keepstyle) {
    auto* const x = (jpatchercontroller*)controller;
    // Stands around all the edits below, each of which begins a step of its own in setattr.
    const Transaction step(x, jpatchercontroller_begintransaction_command, "setdefaults"_sym);
    for (long i = 0; i < count; ++i) {
        atom box;
        atom_setobj(&box, jpatcher_boxfromatom(x->patcher, boxes + i));
        if (!box.value.as_obj)
            continue;
        const bool hasstyle = object_attr_get(box.value.as_obj, "style"_sym);
        atom none;
        atom_setsym(&none, ps_);
        // Before the other attributes, so that those which follow the style are read when the box
        // has none any more.
        if (hasstyle && !keepstyle)
            for (symbol* name : {"style"_sym, "parentstyle"_sym})
                jpatchercontroller_setattr(x, 1, &box, name, 0, 1, &none);
        long namecount = 0;
        symbol** names = nullptr;
        object_attr_getnames(box.value.as_obj, &namecount, &names);
        for (long j = 0; j < namecount; ++j) {
            // These two have been dealt with above, or are to stay if keepstyle says so.
            if (names[j] == "style"_sym || names[j] == "parentstyle"_sym)
                continue;
            if (object_attr_isstyleattr(box.value.as_obj, names[j]))
                follow_style(x, &box, names[j]);
            else
                restore_default(x, &box, names[j]);
        }
        // The array of names was allocated for the caller; the symbols in it were not.
        sysmem_freeptr(names);
    }
    return KERR_NONE;
}

// Only "setattr" can tell which of its records match, by match_attr and attr_key. The other
// messages have neither, so their records stay apart.
const editmessage attribute_edits[] = {
    {"setattr", setattr, match_attr, attr_key},
    {"setownattr", setownattr},
    {"setpatcherattr", setpatcherattr},
    {"showroottab", showroottab},
    {"setglobalattr", setglobalattr},
    {"setparameterattr", setparameterattr},
    {},
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

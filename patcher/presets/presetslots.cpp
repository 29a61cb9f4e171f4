/*
 * Keeps the messages of each slot, sends them on recall and translates them to and from saved
 * lines. Messages point to targets, which stand for objects and outlive them: when an object goes,
 * forget empties its target, and find or convert gets it back by the id of its box. Content is
 * filled first and then put into a slot, where it is replaced as a whole and not altered, so a
 * recall on another thread goes on with what it holds. Lines of old files wait as legacy content
 * until convert resolves them.
 */
#include "patcher/presets/presetslots.h"

#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/header.h"
#include "kernel/object/heldvalue.h"
#include "kernel/object/patcheraround.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/watch.h"
#include "patcher/boxes/box.h"
#include "patcher/fields.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "patcher/presets/jpreset.h"
#include "patcher/presets/preset.h"
#include "patcher/saving/foreignboxes.h"
#include "system/schedulerregion.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/jbox.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/registry.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <iterator>

// Slots.

presetslot PresetSlots::get(long n) const {
    // The pointer is copied under the lock. Its holder keeps the content alive, even if the slot
    // is set or cleared meanwhile.
    std::lock_guard hold(lock);
    return n > 0 && n <= count() ? slots[(size_t)n - 1] : nullptr;
}

void PresetSlots::set(long n, presetslot content) {
    std::lock_guard hold(lock);
    if (n < 1 || n > most_slots)
        return;
    // The slots between stay null: setting 5 in a new box makes five, of which 1 to 4 are empty.
    if (n > count())
        slots.resize((size_t)n);
    std::swap(slots[(size_t)n - 1], content); // the old one goes when the lock is free
}

// Takes no lock itself, since set locks the same mutex, which can't be locked twice by one thread.
// The count stays as it was; a number without a slot clears nothing.
void PresetSlots::clear(long n) {
    for (long i = 1; i <= count(); ++i)
        if (n == -1 || n == i)
            set(i, nullptr);
}

bool PresetSlots::any() const {
    std::lock_guard hold(lock);
    return std::any_of(slots.begin(), slots.end(), [](const presetslot& each) { return !!each; });
}

// Objects.

static symbol* id_of(void* object) {
    void* box = class_is_box(object_class(object)) ? object : nullptr;
    if (!box)
        object_obex_lookup(object, common_sym(hash_B), &box);
    return box ? jbox_get_id(box) : nullptr;
}

// Finds or makes the target of an object. One without a box id, or in another patcher, gets a
// target with a null id, which can't be found again once the object goes.
presettarget* PresetSlots::targetOf(void* object) {
    if (const auto known = objects.find(object); known != objects.end())
        return known->second;
    void* const around = patcher_around(object);
    symbol* const id = around == patcher ? id_of(object) : nullptr; // others have the same ids
    presettarget* target = id ? targetNamed(id) : nullptr;
    // The id may belong to a target that still has another object. That one keeps it, and this
    // object gets a target of its own with the same id.
    if (!target || target->object) {
        // Messages and both maps hold plain pointers to targets. A deque leaves its elements in
        // place when it grows at the end; a vector would not.
        target = &targets.emplace_back();
        target->id = id;
    }
    keep(*target, object);
    return target;
}

void PresetSlots::keep(presettarget& target, void* object) {
    // An object has one target. If it is listed already, this target stays as it is.
    if (!objects.emplace(object, &target).second)
        return;
    target.object = object;
    target.known = true;
    // From here the owner is told about the object, so that it can call forget.
    object_attach_byptr_register(owner, object, "box"_sym);
}

presettarget* PresetSlots::targetNamed(symbol* id) {
    // A reference into the map: a new id starts as null and is filled in below.
    presettarget*& known = named[id];
    if (known)
        return known;
    known = &targets.emplace_back();
    known->id = id;
    return known;
}

// A box that was deleted is back, or has another object now.
void* PresetSlots::find(const presettarget& target) const {
    if (void* const object = target.object)
        return object;
    _jbox* const box = target.id ? jpatcher_getboxfromid(patcher, target.id) : nullptr;
    return box ? jbox_get_object(box) : nullptr;
}

// A thread that is sending to the object finishes first.
void PresetSlots::forget(void* object) {
    const auto known = objects.find(object);
    if (known == objects.end())
        return;
    const SchedulerRegion region(patcher);
    // The target itself stays with its id, as stored messages still point to it.
    known->second->object = nullptr;
    objects.erase(known);
}

void PresetSlots::detach() {
    for (const auto& [object, target] : objects)
        object_detach_byptr(owner, object);
    objects.clear();
}

// Content.

// Those don't outlive the call, or the dictionary of a file.
static bool has_objects(const atom* from, const atom* to) {
    return std::any_of(from, to, [](const atom& a) { return a.type == ATYPE_OBJ; });
}

// The first three atoms name object, class and message; with exactly three the message has no
// arguments.
void PresetSlots::add(presetcontent& content, long count, const atom* line) {
    if (count < 3 || line[0].type != ATYPE_OBJ || line[1].type != ATYPE_SYM ||
        line[2].type != ATYPE_SYM || !object_class(line[0].value.as_obj) ||
        has_objects(line + 3, line + count))
        return;
    // The start is noted before the values are added. With 5 values there already, a line with 2
    // arguments gets first 5 and count 2, and the values grow to 7.
    content.messages.push_back({targetOf(line[0].value.as_obj), line[1].value.as_sym,
                                line[2].value.as_sym, (uint32_t)content.values.size(),
                                (uint32_t)count - 3});
    content.values.insert(content.values.end(), line + 3, line + count);
}

bool PresetSlots::addSaved(presetcontent& content, long count, const atom* lines) {
    constexpr long shortest = 4;
    bool leavesout = false;
    while (count >= shortest) {
        // The length counts itself, so 4 is a message without arguments. A length that is no
        // integer, too short or beyond the end stops the reading; lines before it are kept.
        const long length = lines->type == ATYPE_LONG ? lines->value.as_long : 0;
        if (length < shortest || length > count)
            break;
        if (ForeignBoxes::leftBehind(patcher, atom_getsym(lines + 1))) {
            leavesout = true; // the box that has this id here is another one
        } else if (!has_objects(lines + shortest, lines + length)) {
            // One that is pasted along has another id now.
            symbol* const id = jpatcher_getnamechange(patcher, atom_getsym(lines + 1));
            // Reserved, so that a new box doesn't get this id and with it the messages of the old
            // one.
            if (patcher && !jpatcher_getboxfromid(patcher, id)) // it may have been deleted before
                patcher_reserveid(patcher, id);
            content.messages.push_back({targetNamed(id), atom_getsym(lines + 2),
                                        atom_getsym(lines + 3), (uint32_t)content.values.size(),
                                        (uint32_t)(length - shortest)});
            content.values.insert(content.values.end(), lines + shortest, lines + length);
        }
        lines += length;
        count -= length;
    }
    // Data without any line is still a stored slot, so false needs both: a box left behind and no
    // message kept.
    return !leavesout || !content.messages.empty();
}

void preset_rename(_dictionary* record, const std::map<symbol*, symbol*>& ids) {
    for (_dictionary* const slot : dictionaries_in(record, "preset_data"_sym)) {
        long count = 0;
        atom* lines = nullptr;
        dictionary_getatoms(slot, "data"_sym, &count, &lines);
        // Changes go into a copy, while the loop reads lengths and ids from the atoms that the
        // dictionary holds.
        std::vector<atom> renamed(lines, lines + count);
        // Steps from length to length; the id comes right after each. In 4 a c bang 5 b c set 1
        // the lines start at 0 and 4, the ids are at 1 and 5. The single 0 of a slot without
        // messages ends it at once.
        for (long i = 0; i + 1 < count && atom_getlong(lines + i) > 0; i += atom_getlong(lines + i))
            if (const auto found = ids.find(atom_getsym(lines + i + 1)); found != ids.end())
                atom_setsym(&renamed[(size_t)i + 1], found->second);
        if (count)
            dictionary_appendatoms(slot, "data"_sym, count, renamed.data());
    }
}

namespace {
// Held content points to the targets of one PresetSlots, so it must not get into another. The
// number tells them apart; an address could come again after the first was freed.
struct KeptSlot {
    static constexpr const char* classname = "presetslot";
    presetslot content;
    long number; // of the slots that know its targets
};
} // namespace

void PresetSlots::append(_dictionary* record, presetslot content) const {
    if (auto* const kept = new_held(KeptSlot{std::move(content), number}))
        dictionary_appendobject(record, "##slot##"_sym, kept);
}

// Null also for content of another box; jpreset_setslot then reads the records instead.
presetslot PresetSlots::in(_dictionary* record) const {
    const KeptSlot* const kept = held_in<KeptSlot>(record, "##slot##"_sym);
    return kept && kept->number == number ? kept->content : nullptr;
}

static bool ends_line(const atom& a) {
    return a.type == ATYPE_SEMI || (a.type == ATYPE_SYM && a.value.as_sym == ";"_sym);
}

// A line: the number of an object, three atoms that only old versions read, the message.
void PresetSlots::convert() {
    for (long n = 1; n <= count(); ++n) {
        const presetslot old = get(n);
        if (!old || old->legacy.empty())
            continue;
        // A changed copy replaces the old content, which another thread may be recalling. Without
        // legacy lines the slot is skipped at the next convert.
        const auto made = std::make_shared<presetcontent>(*old);
        made->legacy.clear();
        const std::vector<atom>& all = old->legacy;
        for (auto start = all.begin(); start != all.end();) {
            const auto end = std::find_if(start, all.end(), ends_line);
            _jbox* const box =
                end - start > 4 ? jpatcher_getnthobject(patcher, atom_getlong(&*start)) : nullptr;
            if (box) {
                std::vector<atom> line(2);
                atom_setobj(&line[0], jbox_get_object(box));
                atom_setsym(&line[1], object_classname(line[0].value.as_obj));
                line.insert(line.end(), start + 4, end);
                add(*made, (long)line.size(), line.data());
            }
            // The last line may lack its end mark; going one past it would then leave the vector.
            start = end == all.end() ? end : end + 1;
        }
        set(n, made);
    }
    // Whoever recalls needn't look them up each time.
    for (presettarget& each : targets)
        if (!each.object)
            if (void* const object = find(each))
                keep(each, object);
}

// Guards against another kind of object that has the id now. An object with a realclass attribute
// also passes under that name.
static bool is_of(void* object, symbol* classname) {
    return header_class(object)->name == classname ||
           (object_attr_get(object, "realclass"_sym) &&
            object_attr_getsym(object, "realclass"_sym) == classname);
}

void PresetSlots::pack(symbol* holder, const std::set<symbol*>& ids) {
    for (presettarget& each : targets)
        if (ids.contains(each.id))
            each.holder = holder;
}

void presets_pack(_jpatcher* patcher, symbol* holder, const std::map<symbol*, symbol*>& ids) {
    std::set<symbol*> packed;
    // The targets know the ids from outside the subpatcher, so the second of each pair is
    // collected.
    for (const auto& [inside, outside] : ids)
        packed.insert(outside);
    for (const linklistelem* e = jpatcher_boxlist(patcher)->head; e; e = e->next)
        if (e->thing && object_classname(e->thing) == "preset"_sym)
            ((jpreset*)e->thing)->data->slots.pack(holder, packed);
}

static bool lies_in(_jpatcher* x, const symbol* holder) {
    // Begins with the box of x itself and climbs to the top, so any depth inside the holder
    // counts.
    for (; x; x = jpatcher_getparentpatcher(x))
        if (x->box && x->box->id == holder)
            return true;
    return false;
}

// Packing keeps the ids of boxes, which other subpatchers have, too. Of those that a file names
// nobody knows whether they were packed.
static bool is_packed(_jpatcher* around, const presetmessage& message) {
    // The plus makes the lambda a plain function pointer, which the cast to method needs. It can't
    // capture, so the message comes as an argument.
    const auto holds = +[](_jpatcher* x, const presetmessage* message) -> long {
        const presettarget& target = *message->target;
        _jbox* const box = jpatcher_getboxfromid(x, target.id);
        void* const object = box ? jbox_get_object(box) : nullptr;
        return object && is_of(object, message->classname) &&
               (!target.holder || lies_in(x, target.holder));
    };
    const presettarget& target = *message.target;
    // An object that was known here and has no holder was not packed, so a box with the same id in
    // some subpatcher is not taken for it.
    return target.id && (target.holder || !target.known) &&
           jpatcher_traverse_flags(around, (method)holds, (void*)&message, nullptr, PT_SKIPFILES);
}

bool PresetSlots::addPacked(presetcontent& content, const presetcontent& before) const {
    bool any = false;
    for (const presetmessage& each : before.messages) {
        // What is found in this patcher is left out; so is what was deleted rather than packed.
        if (find(*each.target) || !is_packed(patcher, each))
            continue;
        any = true;
        content.messages.push_back(each);
        // The arguments move to another list, so their start changes: with 4 values in the new
        // content, first 10 becomes 4, while count stays.
        content.messages.back().first = (uint32_t)content.values.size();
        const auto first = before.values.begin() + each.first;
        content.values.insert(content.values.end(), first, first + each.count);
    }
    return any;
}

// The caller has to hold the content for the whole call, since a receiver may change the slot or
// free the box.
bool PresetSlots::recall(const presetslot& content) {
    const ObjectWatch there(owner);
    constexpr size_t ahead = 8; // of the message: objects lie anywhere in memory
    const std::vector<presetmessage>& messages = content->messages;
    atom few[8];
    std::vector<atom> many;
    for (size_t i = 0; i < messages.size(); ++i) {
        // The address is just a hint and isn't followed here, so a relaxed load is enough. The
        // last eight messages have none ahead of them.
        if (i + ahead < messages.size())
            __builtin_prefetch(messages[i + ahead].target->object.load(std::memory_order_relaxed));
        const presetmessage& each = messages[i];
        // Looked up for each message, as an earlier one may have deleted the object or brought it
        // back.
        void* const object = find(*each.target);
        if (!object || !is_of(object, each.classname))
            continue;
        atom* arguments = few; // receivers may change theirs
        // Up to 8 arguments fit on the stack; from 9 on the vector is used, and its memory serves
        // later messages, too.
        if (each.count > std::size(few)) {
            many.resize(each.count);
            arguments = many.data();
        }
        for (uint32_t k = 0; k < each.count; ++k)
            arguments[k] = content->values[each.first + k];
        object_method_typed(object, each.selector, each.count, arguments, nullptr);
        // The slots may have gone with the owner, so nothing of them is touched after this.
        if (!there.x)
            return false;
    }
    return true;
}

// The counterpart of addSaved. Legacy lines are not written, which is why those who save call
// convert before.
std::vector<atom> PresetSlots::describe(const presetcontent& content) {
    std::vector<atom> lines;
    for (const presetmessage& each : content.messages) {
        const size_t start = lines.size();
        lines.resize(start + 4);
        // The four atoms at the head count, too: two arguments give 6.
        atom_setlong(&lines[start], 4 + each.count);
        atom_setsym(&lines[start + 1], each.target->id ? each.target->id : "<invalid>"_sym);
        atom_setsym(&lines[start + 2], each.classname);
        atom_setsym(&lines[start + 3], each.selector);
        const atom* const first = content.values.data() + each.first;
        lines.insert(lines.end(), first, first + each.count);
    }
    return lines;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

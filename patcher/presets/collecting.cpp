/*
 * Asks objects for their states and turns the answers into messages of a preset's content.
 * collect_states picks the objects, opens a Collecting and sends them "preset"; they answer
 * through preset_store, preset_set and preset_int, or append whole lines to the object bound to
 * "_presetobj". Both ways run over global symbols that a Collecting binds, so answers have to come
 * while it lives. What went into its binbuf reaches the content when it is destroyed.
 * leaves_controls_out then compares such a content with the boxes around the preset box, to find
 * controls that the preset doesn't keep.
 */
#include "patcher/presets/collecting.h"

#include "kernel/object/header.h"
#include "kernel/object/patcheraround.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/fields.h"
#include "patcher/presets/jpreset.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/binbuf.h"
#include "zub/class.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/outlet.h"
#include "zub/preset.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstdarg>
#include <unordered_set>
#include <utility>
#include <vector>

// Set by collecting_initclass, which has to run before the first Collecting allocates its slot
// from it.
static zubclass* s_preobj_class;

// Bound to "_presetobj": objects may append whole lines to it.
struct preobj {
    // Comes first, because the struct is allocated and freed as an object and its start has to be
    // the object's header.
    object ob;
    // Borrowed, like `content`: both belong to whoever opened the Collecting, and freeing the
    // preobj leaves them alone.
    PresetSlots* slots;
    presetcontent* content;
};

// Builds a line in the order that store_number uses too: target, class name, message, values. Two
// values make a line of 5 atoms, none a line of 3. The line goes to the content at once, while
// lines in the binbuf wait for the end of the Collecting, so these come before them.
static void preobj_append(preobj* x, void* target, symbol* message, long count, atom* atoms) {
    std::vector<atom> line(3);
    atom_setobj(&line[0], target);
    atom_setsym(&line[1], object_classname(target));
    atom_setsym(&line[2], message);
    line.insert(line.end(), atoms, atoms + count);
    x->slots->add(*x->content, (long)line.size(), line.data());
}

namespace {

// While one lives, objects that get "preset" describe theirs. The content has them when it is gone.
class Collecting {
public:
    Collecting(PresetSlots& slots, presetcontent& content);
    ~Collecting();
    Collecting(const Collecting&) = delete;

private:
    PresetSlots& slots;
    presetcontent& content;
    binbuf* const messages;
    preobj* const slot;
    // What "_preset" and "_presetobj" were bound to before. Putting it back lets one Collecting
    // live inside another: the inner one takes the answers, then the outer one gets them again.
    void* outer[2];
};

} // namespace

Collecting::Collecting(PresetSlots& slots, presetcontent& content)
    : slots(slots), content(content), messages(binbuf_new()),
      slot((preobj*)object_alloc(s_preobj_class)) {
    slot->slots = &slots;
    slot->content = &content;
    // Binds the new receiver and keeps the old one in a single step. From here on, objects that
    // answer write into this Collecting.
    outer[0] = std::exchange("_preset"_sym->thing, messages);
    outer[1] = std::exchange("_presetobj"_sym->thing, slot);
}

// The symbols get their old bindings back first, so nothing more is written to `messages` through
// them while it is read and freed.
Collecting::~Collecting() {
    "_preset"_sym->thing = outer[0];
    "_presetobj"_sym->thing = outer[1];
    long type = 0, value = 0;
    std::vector<atom> line;
    // `type` and `value` hold the reading position, which starts at 0 and is moved on by the call;
    // a result other than 0 ends the loop. Atoms pile up until a semicolon closes the line: a
    // binbuf with 4 atoms, a semicolon, 4 atoms and a semicolon gives two lines of 4. Atoms after
    // the last semicolon are not added.
    for (atom a; !binbuf_getatom(messages, &type, &value, &a);) {
        if (a.type != ATYPE_SEMI) {
            line.push_back(a);
            continue;
        }
        slots.add(content, (long)line.size(), line.data());
        line.clear();
    }
    object_free(messages);
    object_free(slot);
}

// --- Who is asked

// The boxes at the outlet whose objects are left out.
static std::unordered_set<void*> excluded(const jpreset* x) {
    // Counted from 0, so this is the third outlet.
    constexpr long outlet_number = 2;
    std::unordered_set<void*> objects;
    for (const linklistelem* e = jpatcher_linelist((_jpatcher*)x->box.patcher)->head; e;
         e = e->next)
        if (const auto* const line = (const _jpatchline*)e->thing;
            line && line->box1 == &x->box && line->outletnum == outlet_number)
            objects.insert(jbox_get_object(line->box2));
    return objects;
}

// Has to be a user interface class with a method for "preset", and none of the three names.
// Leaving out "preset" also keeps the preset box, which is in the box list itself, from being
// asked for its own state.
static bool answers_for_itself(void* object) {
    symbol* const name = object_classname(object);
    return class_is_ui(object_class(object)) && name != "jpatcher"_sym && name != "newobj"_sym &&
           name != "preset"_sym && object_mess(object, "preset"_sym);
}

void collect_states(jpreset* x, presetcontent& content) {
    PresetSlots& slots = x->data->slots;
    // A cord at the first outlet settles who is asked: the message goes down the cords, and
    // neither the third outlet nor answers_for_itself has a say. The Collecting ends with this
    // block, so the content is complete on return.
    if (jbox_io_isconnected(&x->box, 0, 1)) {
        const Collecting collecting(slots, content);
        outlet_anything(x->include, "preset"_sym, 0, nullptr);
        return;
    }
    const std::unordered_set<void*> others = excluded(x);
    // The objects are listed before the first one is asked, because an object may change the
    // patcher's boxes while it answers, and that would upset a walk through the list.
    std::vector<void*> asked;
    // Goes from the tail to the head, so the last box in the list is asked first and its lines
    // come first.
    for (const linklistelem* e = jpatcher_boxlist((_jpatcher*)x->box.patcher)->tail; e; e = e->prev)
        if (void* const object = e->thing ? jbox_get_object(e->thing) : nullptr;
            object && !others.count(object) && answers_for_itself(object))
            asked.push_back(object);
    const Collecting collecting(slots, content);
    for (void* const object : asked)
        object_method_typed(object, "preset"_sym, 0, nullptr, nullptr);
}

// Whether somebody sees controls in there that no preset keeps.
static bool shows_unkept(const _jpatcher* patcher) {
    bool found = false;
    const bool presents = object_attr_getchar((void*)patcher, "openinpresentation"_sym);
    for (const linklistelem* e = jpatcher_boxlist(patcher)->head; e; e = e->next) {
        auto* const box = (_jbox*)e->thing;
        void* const object = jbox_get_object(box);
        // A preset box in there takes care of its neighbours, so the answer is no even if a
        // control was found before it. That is why the loop goes on after `found` is set. In a
        // nested bpatcher this ends the search for that bpatcher only, and the outer loop
        // continues.
        if (object_classname(box) == "preset"_sym)
            return false;
        // Only what the user can see counts: hidden boxes are skipped, and in a patcher that opens
        // in presentation so are boxes that aren't part of it.
        if (object && !jbox_get_hidden(box) && (!presents || jbox_get_presentation(box)))
            found |= jpatcher_is_patcher(object) ? object_classname(box) == "bpatcher"_sym &&
                                                       shows_unkept((_jpatcher*)object)
                                                 : answers_for_itself(object);
    }
    return found;
}

// Files name objects of this patcher only.
bool leaves_controls_out(jpreset* x, const presetcontent& content) {
    const void* const own = x->box.patcher;
    // One message whose target lives in another patcher is enough. Targets without a patcher
    // around them don't count.
    if (std::any_of(content.messages.begin(), content.messages.end(), [=](const presetmessage& m) {
            const void* const around = patcher_around(m.target->object);
            return around && around != own;
        }))
        return true;
    // With cords at the first outlet the neighbours weren't asked, so bpatchers beside the box
    // don't matter; the targets that the cords reached were checked above.
    if (jbox_io_isconnected(&x->box, 0, 1))
        return false;
    const std::unordered_set<void*> others = excluded(x);
    for (const linklistelem* e = jpatcher_boxlist((_jpatcher*)x->box.patcher)->head; e;
         e = e->next) {
        void* const shown = object_classname(e->thing) == "bpatcher"_sym
                                ? jbox_get_object((_jbox*)e->thing)
                                : nullptr;
        // A bpatcher at the third outlet was left out on purpose, so its controls aren't missed.
        if (shown && !others.count(shown) && jpatcher_is_patcher(shown) &&
            shows_unkept((_jpatcher*)shown))
            return true;
    }
    return false;
}

// --- What they answer

static binbuf* being_stored() {
    return (binbuf*)bound_object("_preset"_sym, "binbuf"_sym);
}

// `letters` gives the types of the values that follow, so the two have to match in number and
// type: the compiler can't check them. The early return comes before va_start and therefore needs
// no va_end.
void preset_store(const char* letters, ...) {
    binbuf* const messages = being_stored();
    if (!messages)
        return;
    va_list values;
    va_start(values, letters);
    binbuf_valistinsert(messages, letters, values);
    va_end(values);
}

// Writes one line of 4 atoms. preset_int(x, 5) gives x, its class name, ps_int and 5, which is the
// message that brings the value back.
static void store_number(void* x, symbol* message, long value) {
    binbuf* const messages = being_stored();
    atom line[4];
    atom_setobj(line, x);
    atom_setsym(line + 1, object_classname(x));
    atom_setsym(line + 2, message);
    atom_setlong(line + 3, value);
    if (messages)
        binbuf_insert(messages, nullptr, 4, line);
}

void preset_set(void* x, long value) {
    store_number(x, ps_set, value);
}

void preset_int(void* x, long value) {
    store_number(x, ps_int, value);
}

void collecting_initclass() {
    // No constructor or destructor is given: Collecting allocates the object itself and fills in
    // its pointers.
    s_preobj_class = class_new("preobj", nullptr, nullptr, sizeof(preobj), nullptr, ATYPE_CANT, 0);
    // ATYPE_CANT leaves the arguments unchecked, so callers have to pass target, message, count
    // and atoms just as preobj_append declares them.
    class_addmethod(s_preobj_class, (method)preobj_append, "append", ATYPE_CANT, 0);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

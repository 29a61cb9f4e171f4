#include "patcher/editing/keptsteps.h"

#include "files/paths/filestamp.h"
#include "kernel/checks.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/heldvalue.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/passage.h"
#include "patcher/editedmark.h"
#include "patcher/editing/clipboard.h"
#include "patcher/editing/controller.h"
#include "patcher/editing/editorlog.h"
#include "patcher/editing/waitingcords.h"
#include "patcher/fields.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "patcher/records.h"
#include "patcher/saving/patcherfile.h"
#include "zub/dictionary.h"
#include "zub/linklist.h"
#include "zub/object.h"

#include <chrono>
#include <map>
#include <memory>
#include <set>
#include <span>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <utility>

namespace {

struct KeptSteps {
    undomanager* undo = nullptr; // once the patcher is gone, until another one takes it
    long savedserial = 0;
    bool changed = false;     // in a way that no step tells
    ReservedIds ids;          // which the steps may refer to
    symbol* around = nullptr; // the id of the patcher around, whose cords they may bring back
    ~KeptSteps() { object_free(undo); }
};

struct StepsReference {
    static constexpr const char* classname = "stepsreference";
    std::shared_ptr<KeptSteps> steps;
    long serialnumber; // of the last step when the record was made
};

} // namespace

static bool has_steps(const undomanager* x) {
    return x->undostack->head || x->redostack->head;
}

// Between two steps: what the patcher holds is what the last one left.
static bool rests(const jpatchercontroller* x) {
    return !x->command && !x->undo->current && !x->undo->insideload;
}

void steps_append(const _jpatcher* x, _dictionary* d) {
    const auto* const controller = (const jpatchercontroller*)x->controller;
    if (!controller || !rests(controller) || !has_steps(controller->undo) || editorlog_isread())
        return;
    undomanager* const undo = controller->undo;
    if (!undo->reference)
        undo->reference = (object*)new_held(StepsReference{std::make_shared<KeptSteps>(), 0});
    if (!undo->reference)
        return;
    const auto& steps = ((heldvalue<StepsReference>*)undo->reference)->value->steps;
    const auto* const around = (const _jpatcher*)jpatcher_getparentpatcher((void*)x);
    steps->around = around ? jpatcher_patcherid(around) : nullptr;
    if (auto* const reference = new_held(StepsReference{steps, undomanager_topserialnumber(undo)}))
        dictionary_appendobject(d, "##steps##"_sym, reference);
}

void steps_keep(jpatchercontroller* x) {
    if (!x->undo || !x->undo->reference)
        return;
    auto* const own = (heldvalue<StepsReference>*)std::exchange(x->undo->reference, nullptr);
    const std::shared_ptr<KeptSteps> steps = own->value->steps;
    object_free(own);
    if (steps.use_count() == 1 || !rests(x)) // no record is left that refers to them
        return;
    steps->savedserial = x->patcher->savedserial;
    steps->changed = x->contentschanged;
    steps->ids = patcher_reservedids(x->patcher);
    steps->undo = std::exchange(x->undo, nullptr);
}

static void give_steps(const _linklist* stack, jpatchercontroller* to) {
    for (const linklistelem* e = stack->head; e; e = e->next) {
        auto* const command = (undoable_command*)e->thing;
        command->log = 0; // the log tells them whole: whoever reads it has a patcher without them
        for (const _linklist* list : {command->do_list, command->undo_list})
            for (const linklistelem* each = list->head; each; each = each->next)
                ((invocation*)each->thing)->receiver = &to->header;
    }
}

// Whether its box lies elsewhere now. A patcher around that was made anew is the same one.
static bool is_moved(const _jpatcher* x, const symbol* from) {
    const auto* const around = (const _jpatcher*)jpatcher_getparentpatcher((void*)x);
    return around && from && from != jpatcher_patcherid(around) && Passage::road() < Road::across &&
           (jpatcher_frompatcherid((symbol*)from) || clipboard_movesfrom(from));
}

// What lay outside isn't there. Cords wait where the box was, as it may come back.
static void leave_outside(const _jpatcher* x, _linklist* messages, const _jpatcher* from) {
    for (long i = messages->count; i--;) {
        const auto* const each = (const invocation*)linklist_getindex(messages, i);
        const bool cords = each->message == "newoutercords"_sym;
        if (!cords && each->message != "setoutercorners"_sym)
            continue;
        if (cords && from && !jpatcher_getboxfromid((void*)x, atom_getsym(each->atoms)))
            for (long cord = 1; cord < each->count; ++cord)
                let_wait((jpatchercontroller*)from->controller, each->atoms + cord);
        linklist_deleteindex(messages, i);
    }
}

void steps_take(_jpatcher* x, _dictionary* d) {
    auto* const controller = (jpatchercontroller*)x->controller;
    const auto* const reference = held_in<StepsReference>(d, "##steps##"_sym);
    if (!reference || !controller || !rests(controller) || has_steps(controller->undo))
        return;
    KeptSteps& steps = *reference->steps;
    if (!steps.undo || undomanager_topserialnumber(steps.undo) != reference->serialnumber)
        return;
    object_free(std::exchange(controller->undo, std::exchange(steps.undo, nullptr)));
    undomanager* const undo = controller->undo;
    undo->owner = &controller->header;
    undo->reference = (object*)new_held(*reference);
    x->savedserial = steps.savedserial;
    controller->contentschanged = steps.changed;
    patcher_reserveids(x, steps.ids);
    const bool moved = is_moved(x, steps.around);
    const auto* const from = (const _jpatcher*)jpatcher_frompatcherid(steps.around);
    for (const _linklist* stack : {undo->undostack, undo->redostack}) {
        give_steps(stack, controller);
        for (const linklistelem* e = moved ? stack->head : nullptr; e; e = e->next)
            for (_linklist* const list : {((const undoable_command*)e->thing)->do_list,
                                          ((const undoable_command*)e->thing)->undo_list})
                leave_outside(x, list, from);
    }
}

// --- Edits of files

static auto& s_parts = *new std::unordered_set<int64_t>;          // that are there
static auto& s_saved = *new std::unordered_map<int64_t, int64_t>; // when their files were, at last

namespace {
// A patcher with a file, in a box. It stays the same one when it is made anew, with other
// arguments, say, or from a newer file.
struct Part {
    int64_t number = 0;
    ~Part() { s_parts.erase(number); }
};

// As plain numbers in a record: the log of edits has them, too.
struct PartThen {
    int64_t number = 0, moment = 0;
};

struct FoundEdits {
    struct State {
        int64_t moment = 0;
        _dictionary* edited = nullptr; // null: it had no edits, or those around have them
    };
    std::map<int64_t, State> latest; // of each part, by its number
    // From logs that an older program has left, by the box and the file.
    std::map<std::pair<symbol*, std::string>, _dictionary*> earlier;
    std::set<const undomanager*> seen;
};

// Of the box that a record is about.
struct Place {
    symbol* box;
    bool edited; // in unsaved edits of the file around, which bring it along
};
} // namespace

// Later than all before, also those of the program that ran before this one.
static int64_t next_moment() {
    static int64_t last = std::chrono::duration_cast<std::chrono::microseconds>(
                              std::chrono::system_clock::now().time_since_epoch())
                              .count();
    return ++last;
}

static PartThen part_in(_dictionary* d) {
    long count = 0;
    atom* atoms = nullptr;
    if (dictionary_getatoms(d, "##part##"_sym, &count, &atoms) || count != 2)
        return {};
    return {atom_getlong(atoms), atom_getlong(atoms + 1)};
}

void steps_appendpart(_jpatcher* x, _dictionary* d) {
    int64_t number = peek_record<Part>(x).number;
    if (!number && !jpatcher_folder(x))
        return;
    if (!number)
        s_parts.insert(number = record_of<Part>(x).number = next_moment());
    atom part[2];
    atom_setlong(part, number);
    atom_setlong(part + 1, next_moment());
    dictionary_appendatoms(d, "##part##"_sym, 2, part);
    dictionary_appendsym(d, "##partof##"_sym, x->filename);
}

void steps_takepart(_jpatcher* x, _dictionary* d) {
    const int64_t known = part_in(d).number;
    if (!known || text_at(d, "##partof##"_sym) != x->filename || Passage::road() < Road::typed ||
        !s_parts.insert(known).second) // it is a copy
        return;
    int64_t& number = record_of<Part>(x).number;
    s_parts.erase(std::exchange(number, known));
}

void steps_partsaved(const _jpatcher* x) {
    if (const int64_t number = peek_record<Part>(x).number)
        s_saved[number] = next_moment();
}

static void find_instacks(const undomanager* undo, FoundEdits& found);
static void find_inboxes(const Place& around, _dictionary* record, FoundEdits& found);

static void find_edits(const Place& place, _dictionary* progress, FoundEdits& found) {
    _dictionary* const edits = dictionary_in(progress, "##edits##"_sym);
    _dictionary* const edited = edits && !place.edited ? progress : nullptr;
    if (const PartThen part = part_in(progress); part.number) {
        if (FoundEdits::State& state = found.latest[part.number]; part.moment > state.moment)
            state = {part.moment, edited};
    } else if (edited) {
        const char* pathname = "";
        dictionary_getstring(edits, "##pathname##"_sym, &pathname);
        found.earlier.emplace(std::pair(place.box, pathname), edited);
    }
    if (const auto* const kept = held_in<StepsReference>(progress, "##steps##"_sym))
        find_instacks(kept->steps->undo, found);
    if (edits)
        return find_inboxes({ps_, true}, edits, found);
    for (symbol* const key : keys_of(progress))
        if (_dictionary* const inner = dictionary_in(progress, key))
            find_edits(place, inner, found);
}

static void find_inbox(const Place& place, _dictionary* record, FoundEdits& found) {
    if (_dictionary* const progress = dictionary_in(record, "progress"_sym))
        find_edits(place, progress, found);
    find_inboxes(place, record, found);
}

static void find_inboxes(const Place& around, _dictionary* record, FoundEdits& found) {
    for (_dictionary* const each :
         dictionaries_in(dictionary_in(record, "patcher"_sym), "boxes"_sym))
        if (_dictionary* const inner = dictionary_in(each, "box"_sym))
            find_inbox({text_at(inner, "id"_sym), around.edited}, inner, found);
}

static void find_instacks(const undomanager* undo, FoundEdits& found) {
    if (!undo || !found.seen.insert(undo).second)
        return;
    for (const _linklist* const stack : {undo->undostack, undo->redostack})
        for (const linklistelem* e = stack->head; e; e = e->next) {
            const auto* const step = (const undoable_command*)e->thing;
            const _linklist* const list =
                stack == undo->undostack ? step->undo_list : step->do_list;
            for (const linklistelem* each = list->head; each; each = each->next) {
                const auto* const message = (const invocation*)each->thing;
                for (const atom& a : std::span(message->atoms, (size_t)message->count)) {
                    _dictionary* const box = dictionary_in(&a, "box"_sym);
                    if (atomisdictionary(&a))
                        find_inbox({text_at(box, "id"_sym), false},
                                   box ? box : (_dictionary*)a.value.as_obj, found);
                }
            }
        }
}

static long find_insteps(_jpatcher* x, FoundEdits* found) {
    if (const auto* const controller = (const jpatchercontroller*)x->controller)
        find_instacks(controller->undo, *found);
    return 0;
}

std::vector<Owned<_dictionary>> steps_lostedits(_jpatcher* document) {
    main_thread_only();
    FoundEdits found;
    jpatcher_traverse(document, (method)find_insteps, &found, nullptr);
    std::vector<_dictionary*> edited;
    for (const auto& [place, each] : found.earlier)
        edited.push_back(each);
    for (const auto& [number, state] : found.latest)
        if (const auto saved = s_saved.find(number);
            state.edited && !s_parts.contains(number) &&
            (saved == s_saved.end() || saved->second < state.moment))
            edited.push_back(state.edited);
    std::vector<Owned<_dictionary>> lost;
    for (_dictionary* const each : edited) {
        if (dictionary_hasentry(each, "##asked##"_sym))
            continue;
        dictionary_appendlong(each, "##asked##"_sym, 1); // closing may be called off
        lost.emplace_back(dictionary_clone(each));
    }
    return lost;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

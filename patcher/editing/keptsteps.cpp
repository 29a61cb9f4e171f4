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
#include "patcher/functions.h"
#include "patcher/names/ownnumbers.h"
#include "patcher/patcher.h"
#include "patcher/saving/patcherfile.h"
#include "zub/dictionary.h"
#include "zub/linklist.h"
#include "zub/object.h"

#include <memory>
#include <set>
#include <span>
#include <string>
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

namespace {
struct LostEdits {
    std::set<std::pair<symbol*, std::string>> known; // by the box and the file
    std::vector<Owned<_dictionary>> all;
};
} // namespace

// Another patcher goes on with them, or they were saved.
static bool are_there(_jpatcher* patcher, symbol* box, _dictionary* progress, _dictionary* edits) {
    symbol* const file = text_at(edits, "##file##"_sym);
    const FileStamp version = passage_version(edits);
    long number = 0;
    dictionary_getlong(progress, "##number##"_sym, &number);
    const _jbox* const holder = jpatcher_getboxfromid(patcher, box);
    bool found = false;
    jpatcher_each([&](_jpatcher* x) {
        const bool same = x->filename == file &&
                          ((holder && x->box == holder) || (number && own_number(x) == number));
        found =
            found ||
            (same && (patcher_hasfileedits(x) || filestamp(x->filename->name, x->path) != version));
    });
    return found;
}

static void find_edits(_jpatcher* patcher, symbol* box, _dictionary* progress, LostEdits& lost) {
    _dictionary* const edits = dictionary_in(progress, "##edits##"_sym);
    if (!edits) {
        for (symbol* const key : keys_of(progress))
            if (_dictionary* const inner = dictionary_in(progress, key))
                find_edits(patcher, box, inner, lost);
        return;
    }
    const char* pathname = "";
    dictionary_getstring(edits, "##pathname##"_sym, &pathname);
    if (!lost.known.emplace(box, pathname).second ||
        dictionary_hasentry(progress, "##asked##"_sym) || are_there(patcher, box, progress, edits))
        return;
    dictionary_appendlong(progress, "##asked##"_sym, 1); // closing may be called off
    lost.all.emplace_back(dictionary_clone(progress));
}

static void find_inbox(_jpatcher* patcher, symbol* box, _dictionary* record, LostEdits& lost) {
    if (_dictionary* const progress = dictionary_in(record, "progress"_sym))
        find_edits(patcher, box, progress, lost);
    for (_dictionary* const each :
         dictionaries_in(dictionary_in(record, "patcher"_sym), "boxes"_sym))
        if (_dictionary* const inner = dictionary_in(each, "box"_sym))
            find_inbox(patcher, text_at(inner, "id"_sym), inner, lost);
}

static long find_insteps(_jpatcher* x, LostEdits* lost) {
    const auto* const controller = (const jpatchercontroller*)x->controller;
    const undomanager* const undo = controller ? controller->undo : nullptr;
    for (const _linklist* const stack :
         {undo ? undo->undostack : nullptr, undo ? undo->redostack : nullptr})
        for (const linklistelem* e = stack ? stack->head : nullptr; e; e = e->next) {
            const auto* const step = (const undoable_command*)e->thing;
            const _linklist* const list =
                stack == undo->undostack ? step->undo_list : step->do_list;
            for (const linklistelem* each = list->head; each; each = each->next) {
                const auto* const message = (const invocation*)each->thing;
                for (const atom& a : std::span(message->atoms, (size_t)message->count)) {
                    _dictionary* const box = dictionary_in(&a, "box"_sym);
                    if (atomisdictionary(&a))
                        find_inbox(x, text_at(box, "id"_sym),
                                   box ? box : (_dictionary*)a.value.as_obj, *lost);
                }
            }
        }
    return 0;
}

std::vector<Owned<_dictionary>> steps_lostedits(_jpatcher* document) {
    main_thread_only();
    LostEdits lost;
    jpatcher_traverse(document, (method)find_insteps, &lost, nullptr);
    return std::move(lost.all);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

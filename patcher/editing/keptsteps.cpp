#include "patcher/editing/keptsteps.h"

#include "kernel/object/heldvalue.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/passage.h"
#include "patcher/editing/clipboard.h"
#include "patcher/editing/controller.h"
#include "patcher/editing/editorlog.h"
#include "patcher/editing/waitingcords.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "zub/dictionary.h"
#include "zub/linklist.h"
#include "zub/object.h"

#include <memory>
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

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

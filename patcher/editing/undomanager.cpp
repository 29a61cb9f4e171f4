/*
 * Keeps the history of editing steps and runs them backwards and forwards. A step holds two lists
 * of messages, one that does it and one that undoes it, and a message owns its atoms and the
 * objects in them. A new step goes on top of the undo stack and empties the redo stack; undo and
 * redo take the top step of one stack, send its messages to their receivers and put it on the
 * other. Messages about the same thing can be merged while a step is recorded. The state is shared
 * without locks and meant for the main thread, and undomanager_initclass() has to run before
 * anything is created.
 */
#include "kernel/checks.h"
#include "kernel/containers/atomlist.h"
#include "kernel/containers/linklist.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/typedmess.h"
#include "parameters/mapping.h"
#include "patcher/editing/controller.h"
#include "patcher/editing/corners.h"
#include "patcher/editing/editorlog.h"
#include "patcher/editing/encapsulation.h"
#include "patcher/editing/newobjects.h"
#include "patcher/editing/repacking.h"
#include "patcher/editing/waitingcords.h"
#include "patcher/patcher.h"
#include "patcher/saving/patcherfile.h"
#include "zub/class.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <utility>

static zubclass *s_invocation_class, *s_command_class, *s_manager_class;

static void free_object(void* x) {
    object_free(x);
}

// Invocations.

static void free_objects(long count, const atom* atoms) {
    for (long i = 0; i < count; ++i)
        if (atoms[i].type == ATYPE_OBJ)
            free_object(atoms[i].value.as_obj);
}

// Grows with each message made, so a number taken now separates older messages from later ones;
// undomanager_recorded() selects by it.
static long s_lastnumber;

long invocation_lastnumber() {
    main_thread_only();
    return s_lastnumber;
}

// Copies the array of atoms but takes over the objects in it. The caller keeps the array and must
// not free the objects, whether this succeeds or not.
invocation* invocation_new(void* receiver, symbol* message, long count, const atom* atoms) {
    main_thread_only();
    auto* const x = (invocation*)object_alloc(s_invocation_class);
    atom* const own = count > 0 ? (atom*)sysmem_newptr(count * sizeof(atom)) : nullptr;
    if (!x || (count > 0 && !own)) {
        // The objects were handed over with the call, so they are freed on failure too; otherwise
        // each caller would have to do it.
        free_objects(count, atoms);
        sysmem_freeptr(own);
        free_object(x);
        return nullptr;
    }
    if (own)
        memcpy(own, atoms, count * sizeof(atom));
    x->number = ++s_lastnumber;
    x->receiver = (object*)receiver;
    x->message = message;
    x->count = own ? count : 0;
    x->atoms = own;
    return x;
}

// The receiver is only referred to and is not freed here.
void invocation_free(invocation* x) {
    main_thread_only();
    free_objects(x->count, x->atoms);
    sysmem_freeptr(x->atoms);
}

invocation* invocation_clone(const invocation* x) {
    main_thread_only();
    long count = 0;
    atom* atoms = nullptr;
    // The objects have to be cloned with the atoms, because both messages free their own. A
    // message without atoms skips this and is cloned with a count of 0.
    if (x->count && cloneatoms(x->count, x->atoms, &count, &atoms))
        return nullptr;
    invocation* const clone = invocation_new(x->receiver, x->message, count, atoms);
    // Only the array is freed: its objects now belong to the clone, or were freed by
    // invocation_new() when that failed.
    sysmem_freeptr(atoms);
    if (clone) {
        clone->withbefore = x->withbefore;
        // The clone counts as being as old as its original, although making it has used up a new
        // number.
        clone->number = x->number;
    }
    return clone;
}

static const invocation* s_running;

void invocation_invoke(invocation* x) {
    main_thread_only();
    // A message may cause another to be invoked, so the outer one is remembered and put back
    // afterwards.
    const invocation* const outer = std::exchange(s_running, x);
    if (x->receiver && x->message)
        tell_editor(x->receiver, x->message, x->count, x->atoms);
    s_running = outer;
}

const invocation* invocation_running() {
    main_thread_only();
    return s_running;
}

// Up to 32767 atoms go the usual way. A longer message to a controller, say with 40000 atoms,
// calls the method directly, provided that it takes a plain list of atoms; if it does not, nothing
// is sent. Other receivers get the usual call at any length.
void tell_editor(void* x, symbol* message, long count, atom* atoms) {
    constexpr long most_in_a_message = 32767;
    if (count <= most_in_a_message || object_classname(x) != "jpatchercontroller"_sym)
        object_method_typed(x, message, count, atoms, nullptr);
    else if (const messlist* const edit = getml(x, message); edit && edit->types[0] == ATYPE_GIMME)
        edit->function(x, message, count, atoms);
}

// Commands.

static char* copy_text(const char* text) {
    const size_t size = strlen(text ? text : "") + 1;
    auto* const copy = (char*)sysmem_newptr(long(size));
    return copy ? (char*)memcpy(copy, text ? text : "", size) : nullptr;
}

undoable_command* undoable_command_new(const char* name) {
    main_thread_only();
    auto* const x = (undoable_command*)object_alloc(s_command_class);
    if (!x)
        return nullptr;
    x->name = copy_text(name);
    x->do_list = linklist_new_readonly(1);
    x->undo_list = linklist_new_readonly(1);
    x->kind = x->category = gensym("");
    if (x->name && x->do_list && x->undo_list)
        return x;
    // Runs undoable_command_free() on the half-made command, so a step added there has to bear a
    // name or lists that are null.
    object_free(x);
    return nullptr;
}

void undoable_command_free(undoable_command* x) {
    main_thread_only();
    // The log and the waiting boxes are told first, while the lists of the command still exist.
    editorlog_willchange(x);
    forget_waitingboxes(x);
    undoable_command_endmerging(x);
    free_object(x->do_list);
    free_object(x->undo_list);
    sysmem_freeptr(x->name);
}

void undoable_command_setname(undoable_command* x, const char* name) {
    main_thread_only();
    // If the copy fails, the old name stays.
    if (char* const copy = copy_text(name))
        sysmem_freeptr(std::exchange(x->name, copy));
}

void undoable_command_set_category(undoable_command* x, symbol* category) {
    main_thread_only();
    x->category = category;
}

// The tables only point to messages that the lists own, so deleting them loses no message.
// Afterwards a message with a key is not merged with earlier ones, while one without a key is
// still searched for in the list.
void undoable_command_endmerging(undoable_command* x) {
    main_thread_only();
    delete std::exchange(x->do_merge, nullptr);
    delete std::exchange(x->undo_merge, nullptr);
}

static invocation* search(const _linklist* list, const invocation* like, invocation_match match) {
    for (const linklistelem* e = list->head; e; e = e->next)
        if (match((const invocation*)e->thing, like))
            return (invocation*)e->thing;
    return nullptr;
}

// Takes over `added`: it ends up in the list or is freed. With a key, the table finds an earlier
// message quickly; with `match` alone, the whole list is searched; without `match`, it is always
// added.
void undoable_command_add_invocation(undoable_command* x, _linklist* list, long flags,
                                     invocation* added, invocation_match match,
                                     invocation_key key) {
    main_thread_only();
    if (!added)
        return;
    const bool redo = list == x->do_list;
    // Counts merged messages as well, so it can be larger than the length of the list.
    x->changes += redo;
    mergetable*& table = redo ? x->do_merge : x->undo_merge;
    // What has no `match` may make or replace boxes. The values that these get must come after it,
    // not in the place of older ones.
    if (redo && !match)
        delete std::exchange(x->do_merge, nullptr);
    const void* const common = match && key ? key(added) : nullptr;
    invocation* found = nullptr;
    if (common) {
        if (!table)
            table = new mergetable;
        // Messages that share a key need not match each other. If the one in the table does not,
        // an older one in the list still may.
        if (const auto entry = table->find(common); entry != table->end())
            found = match(entry->second, added) ? entry->second : search(list, added, match);
    } else if (match) {
        found = search(list, added, match);
    }
    if (found) {
        // Redo needs the last value and undo the first. A box moved from 10 to 20 and then to 30
        // keeps 30 in the redo list and 10 in the undo list.
        if (flags & MERGE_NEWEST || (flags & MERGE_BYLIST && redo)) {
            // The contents are exchanged and not the messages, so the merged one keeps its place
            // in the list. The old contents go away with `added`.
            std::swap(found->receiver, added->receiver);
            std::swap(found->message, added->message);
            std::swap(found->count, added->count);
            std::swap(found->atoms, added->atoms);
            std::swap(found->number, added->number);
        }
        object_free(added);
        return;
    }
    // Undo messages go to the front, so that they run in reverse: after steps A and B, the undoing
    // of B comes before that of A.
    if (redo)
        linklist_append(list, added);
    else
        linklist_insertindex(list, added, 0);
    // From now on the key leads to the newest message that was added with it.
    if (common)
        (*table)[common] = added;
}

void undoable_command_add_do_invocation(undoable_command* x, invocation* added,
                                        invocation_match match, invocation_key key) {
    main_thread_only();
    undoable_command_add_invocation(x, x->do_list, MERGE_NEWEST, added, match, key);
}

void undoable_command_add_undo_invocation(undoable_command* x, invocation* added,
                                          invocation_match match, invocation_key key) {
    main_thread_only();
    undoable_command_add_invocation(x, x->undo_list, MERGE_OLDEST, added, match, key);
}

// Inserts without merging, and the message is not entered in the table.
void undoable_command_insert_undo_invocation(undoable_command* x, long place, invocation* added) {
    main_thread_only();
    if (added)
        linklist_insertindex(x->undo_list, added, place);
}

void undoable_command_append_command_undo_invocations(undoable_command* x,
                                                      const undoable_command* other) {
    main_thread_only();
    // The copies go to the front in their own order: A and B put before C give A, B, C. The place
    // moves on only when a clone was made, so a failure leaves no gap.
    long place = 0;
    for (const linklistelem* e = other->undo_list->head; e; e = e->next)
        if (invocation* const clone = invocation_clone((invocation*)e->thing))
            linklist_insertindex(x->undo_list, clone, place++);
}

void undoable_command_do(undoable_command* x) {
    main_thread_only();
    // Each message gets "invoke", which undomanager_initclass() binds to invocation_invoke().
    linklist_methodall(x->do_list, "invoke"_sym);
}

void undoable_command_undo(undoable_command* x) {
    main_thread_only();
    linklist_methodall(x->undo_list, "invoke"_sym);
}

// The undo manager.

undomanager* undomanager_new(void* owner) {
    main_thread_only();
    auto* const x = (undomanager*)object_alloc(s_manager_class);
    if (!x)
        return nullptr;
    x->owner = (object*)owner;
    x->undostack = linklist_new_readonly(1);
    x->redostack = linklist_new_readonly(1);
    if (x->undostack && x->redostack)
        return x;
    object_free(x);
    return nullptr;
}

void undomanager_free(undomanager* x) {
    main_thread_only();
    free_object(x->undostack);
    free_object(x->redostack);
    free_object(x->reference);
}

static undoable_command* top(const _linklist* stack) {
    return stack->head ? (undoable_command*)stack->head->thing : nullptr;
}

// Takes the step off the stack without freeing it; the caller has to put it on a stack or free it.
static undoable_command* pop(_linklist* stack) {
    undoable_command* const command = top(stack);
    if (command)
        linklist_chuckindex(stack, 0);
    return command;
}

undoable_command* undomanager_popundoablecommand(undomanager* x) {
    main_thread_only();
    return pop(x->undostack);
}

// Unlike undomanager_pushundoablecommand(), this gives no new number and leaves the redo stack
// alone, so a step that was popped returns as it was.
void undomanager_putbackundoablecommand(undomanager* x, undoable_command* command) {
    main_thread_only();
    linklist_insertindex(x->undostack, command, 0);
}

void undomanager_pushundoablecommand(undomanager* x, undoable_command* command) {
    main_thread_only();
    if (!x || !command)
        return;
    command->serialnumber = ++x->serialnumber;
    linklist_insertindex(x->undostack, command, 0);
    // Steps that were undone before cannot be redone on top of a new one.
    linklist_clear(x->redostack);
    editorlog_done((jpatchercontroller*)x->owner, command);
}

// The step stays, undone, behind one that is new. Numbers grow from step to step.
static void leave_before(undomanager* x, const undoable_command* undone, undoable_command* left) {
    left->serialnumber = undone->serialnumber;
    linklist_insertindex(x->undostack, left, 0);
    ++x->serialnumber;
    for (const linklistelem* e = x->redostack->head; e; e = e->next)
        ++((undoable_command*)e->thing)->serialnumber;
    long& saved = ((const jpatchercontroller*)x->owner)->patcher->savedserial;
    saved += saved >= left->serialnumber;
}

// `inside` is the counter of the direction, and its address tells undo from redo. While it runs,
// the step is on neither stack.
static long run_top(undomanager* x, _linklist* from, _linklist* to, int8_t& inside,
                    void (*run)(undoable_command*)) {
    record_waitingboxes();
    undoable_command* const command = pop(from);
    if (!command)
        return KERR_GENERIC;
    editorlog_willrun((jpatchercontroller*)x->owner, command, &inside == &x->insideundo);
    // May split off a step of its own, which is placed by leave_before() at the end.
    undoable_command* const left =
        bring_out_edits((jpatchercontroller*)x->owner, command, &inside == &x->insideundo);
    const OuterCorners outside(((jpatchercontroller*)x->owner)->patcher, command,
                               &inside == &x->insideundo);
    // A counter and not a flag, as runs may be nested; likewise the outer command is put back
    // below.
    ++inside;
    ++x->runs;
    // Lets code called by the messages find the running step, as entertext() does to refresh the
    // recorded text.
    undoable_command* const outer = std::exchange(x->current, command);
    renew_attributes((jpatchercontroller*)x->owner);
    const StyleConflicts styles; // that the step brings back: for its own boxes only
    run(command);
    crossing_ends();
    if (!x->insideload) // a part of what a log tells may still bring parameters back
        parameter_map_settle(((jpatchercontroller*)x->owner)->patcher);
    x->current = outer;
    --inside;
    // Comes after the last message, when the boxes that the step brings back have been made.
    make_waitingcords((const jpatchercontroller*)x->owner);
    outside.putBack();
    corners_followboxes();
    outside.keep();
    linklist_insertindex(to, command, 0);
    // Has to follow the insertion above, because leave_before() renumbers the redo stack together
    // with the step just put there.
    if (left)
        leave_before(x, command, left);
    return KERR_NONE;
}

long undomanager_undo(undomanager* x) {
    main_thread_only();
    return run_top(x, x->undostack, x->redostack, x->insideundo, undoable_command_undo);
}

long undomanager_redo(undomanager* x) {
    // Works as undo does, with the stacks exchanged and the other list of messages run.
    main_thread_only();
    return run_top(x, x->redostack, x->undostack, x->insideredo, undoable_command_do);
}

long undomanager_canundo(const undomanager* x) {
    main_thread_only();
    return top(x->undostack) != nullptr;
}

long undomanager_canredo(const undomanager* x) {
    main_thread_only();
    return top(x->redostack) != nullptr;
}

static const char* name_of(const undoable_command* command) {
    return command ? command->name : "";
}

static symbol* category_of(const undoable_command* command) {
    return command ? command->category : gensym("");
}

const char* undomanager_topundoname(const undomanager* x) {
    main_thread_only();
    return name_of(top(x->undostack));
}

const char* undomanager_topredoname(const undomanager* x) {
    main_thread_only();
    return name_of(top(x->redostack));
}

symbol* undomanager_topundocategory(const undomanager* x) {
    main_thread_only();
    return category_of(top(x->undostack));
}

symbol* undomanager_topredocategory(const undomanager* x) {
    main_thread_only();
    return category_of(top(x->redostack));
}

long undomanager_topserialnumber(const undomanager* x) {
    main_thread_only();
    const undoable_command* const command = top(x->undostack);
    // With no step left to undo, the number kept in the manager stands in for that of a step.
    return command ? command->serialnumber : x->savedserialnumber;
}

long undomanager_insideundo(const undomanager* x) {
    main_thread_only();
    return x->insideundo;
}

long undomanager_inside_undo_or_redo(const undomanager* x) {
    main_thread_only();
    return x->insideundo || x->insideredo;
}

long undomanager_inside_loadfromlogfile(const undomanager* x) {
    main_thread_only();
    return x->insideload;
}

undoable_command* undomanager_currentcommand(const undomanager* x) {
    main_thread_only();
    return x->current;
}

// Looks through both lists of the steps on both stacks. The messages still belong to their steps,
// so the pointers last only as long as those. With invocation_lastnumber() as `since`, only
// messages made after that call are found.
std::vector<invocation*> undomanager_recorded(const undomanager* x,
                                              const std::vector<symbol*>& messages, long since) {
    main_thread_only();
    std::vector<invocation*> all;
    for (const _linklist* const stack : {x->undostack, x->redostack})
        for (const linklistelem* e = stack->head; e; e = e->next) {
            auto* const step = (undoable_command*)e->thing;
            const size_t before = all.size();
            for (const _linklist* const list : {step->do_list, step->undo_list})
                for (const linklistelem* each = list->head; each; each = each->next)
                    if (auto* const message = (invocation*)each->thing;
                        message->number > since && std::find(messages.begin(), messages.end(),
                                                             message->message) != messages.end())
                        all.push_back(message);
            // The caller can change the messages it gets, so the log is told beforehand of each
            // step that has one among them.
            if (all.size() > before)
                editorlog_willchange(step);
        }
    return all;
}

void undomanager_initclass() {
    main_thread_only();
    // The manager class is made last, so if it exists, the other two do as well and a second call
    // does nothing.
    if (s_manager_class)
        return;
    s_invocation_class = class_new("invocation", nullptr, (method)invocation_free,
                                   sizeof(invocation), nullptr, ATYPE_CANT, 0);
    // The name must stay the one that undoable_command_do() and undoable_command_undo() send, or
    // steps would run without effect.
    class_addmethod(s_invocation_class, (method)invocation_invoke, "invoke", ATYPE_CANT, 0);
    class_addmethod(s_invocation_class, (method)invocation_clone, "object_clone", ATYPE_CANT, 0);
    class_register("nobox"_sym, s_invocation_class);
    s_command_class = class_new("undoable_command", nullptr, (method)undoable_command_free,
                                sizeof(undoable_command), nullptr, ATYPE_CANT, 0);
    class_register("nobox"_sym, s_command_class);
    s_manager_class = class_new("undomanager", nullptr, (method)undomanager_free,
                                sizeof(undomanager), nullptr, ATYPE_CANT, 0);
    class_register("nobox"_sym, s_manager_class);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

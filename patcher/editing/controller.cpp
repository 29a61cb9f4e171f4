// The controller itself: what it records for undo, and undo and redo. What becomes one step stands
// in undosteps.cpp, what can be edited in the files whose tables it lists.

#include "patcher/editing/controller.h"

#include "kernel/containers/atomlist.h"
#include "kernel/messaging/debugger.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "parameters/mapping.h"
#include "patcher/editing/editorlog.h"
#include "patcher/editing/keptsteps.h"
#include "patcher/editing/newobjects.h"
#include "patcher/editing/undosteps.h"
#include "patcher/editing/waitingcords.h"
#include "patcher/patcher.h"
#include "patcher/views/obtrusiveerrors.h"
#include "patcher/windowcalls.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/jbox.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/patcherview.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <utility>

// Turns edits of a patcher into messages that can be sent again, and steps back and forth through
// them. An edit packs its values into Arguments and hands them to record_do and record_undo, which
// look up the message's merging rule and put an invocation into the open command, or drop it when
// no transaction is open. Undo and redo go through the undo manager; meanwhile is_replaying tells
// the edits to record nothing, and message_back finds the opposite message so that it can be
// refreshed. The class has to be set up by jpatchercontroller_initclass before a controller can be
// made. The tables listed here serve both the lookup and that setup, and each must end with a row
// without a name.
static const editmessage* const s_edits[] = {
    boxrect_edits,   alignment_edits,    line_edits,     corner_edits,    outercord_edits,
    port_edits,      box_edits,          typing_edits,   attribute_edits, parameter_edits,
    hiding_edits,    presentation_edits, stacking_edits, copying_edits,   encapsulation_edits,
    repacking_edits, state_edits,        mapping_edits,  preset_edits,    moving_edits,
};

static jpatchercontroller* self(const void* controller) {
    return (jpatchercontroller*)controller;
}

// Arguments.

Arguments::~Arguments() {
    // Frees just what was not handed on: send_to and add_all empty the vector first, so objects
    // that went into an invocation or another list are not touched here.
    for (const atom& a : atoms)
        if (a.type == ATYPE_OBJ && a.value.as_obj)
            object_free(a.value.as_obj);
}

Arguments&& Arguments::add(long value) {
    atom_setlong(&atoms.emplace_back(), value);
    return std::move(*this);
}

Arguments&& Arguments::add(double value) {
    atom_setfloat(&atoms.emplace_back(), value);
    return std::move(*this);
}

Arguments&& Arguments::add(symbol* value) {
    atom_setsym(&atoms.emplace_back(), value);
    return std::move(*this);
}

// A null object adds no atom, so after a failed lookup the list is shorter than the caller's count
// and later arguments move up by one place.
Arguments&& Arguments::add_owned(void* object) {
    if (object)
        atom_setobj(&atoms.emplace_back(), object);
    return std::move(*this);
}

Arguments&& Arguments::add_copies(long count, const atom* values) {
    long copied = 0;
    atom* copies = nullptr;
    if (count > 0 && !cloneatoms(count, values, &copied, &copies)) {
        // The atoms are taken over as they are, with any objects in them, so below only the array
        // that held them is freed.
        atoms.insert(atoms.end(), copies, copies + copied);
        sysmem_freeptr(copies);
    }
    return std::move(*this);
}

Arguments&& Arguments::add_all(Arguments&& more) {
    atoms.insert(atoms.end(), more.atoms.begin(), more.atoms.end());
    // Both lists hold the same object pointers for a moment. Without this, the destructor of the
    // other one would free them a second time.
    more.atoms.clear();
    return std::move(*this);
}

Arguments&& Arguments::add_moniker(const jpatchercontroller* x, void* object) {
    return add_owned(jpatcher_monikerforobject(x->patcher, object));
}

Arguments&& Arguments::add_monikers(const jpatchercontroller* x, long count, const atom* objects) {
    for (long i = 0; i < count; ++i)
        add_moniker(x, object_from_atom(x, objects + i));
    return std::move(*this);
}

Arguments&& Arguments::add_name(const jpatchercontroller* x, void* object) {
    // The class is checked before the cast, since a cord has no box record to read an id from. A
    // missing or empty id falls back to a moniker.
    symbol* const id = object && class_is_ui(object_class(object)) ? ((_jbox*)object)->id : nullptr;
    return id && *id->name ? add(id) : add_moniker(x, object);
}

Arguments&& Arguments::add_boxnames(const jpatchercontroller* x, long count, const atom* boxes) {
    for (long i = 0; i < count; ++i)
        add_name(x, jpatcher_boxfromatom(x->patcher, boxes + i));
    return std::move(*this);
}

invocation* Arguments::send_to(jpatchercontroller* x, symbol* message) {
    invocation* const made = invocation_new(x, message, count(), atoms.data());
    // The invocation has the objects now. Clearing the vector drops the pointers without freeing
    // them, which the destructor would otherwise do.
    atoms.clear();
    return made;
}

void* object_from_atom(const jpatchercontroller* x, const atom* a) {
    // Objects and monikers both arrive as object atoms and take the first way; an id takes the
    // second, which finds boxes only.
    return a->type == ATYPE_OBJ ? jpatcher_objectformoniker(x->patcher, a->value.as_obj)
                                : jpatcher_boxfromatom(x->patcher, a);
}

// Recording.

bool is_replaying(const jpatchercontroller* x) {
    return undomanager_inside_undo_or_redo(x->undo);
}

void select_touched(jpatchercontroller* x, void* object) {
    // Without a view there is no selection to add to, and a locked one is left alone, as are steps
    // that are being read from a log file.
    if (!x->view || patcherview_get_locked(x->view) || undomanager_inside_loadfromlogfile(x->undo))
        return;
    atom selected;
    atom_setobj(&selected, object);
    (object_classname(object) == "jpatchline"_sym
         ? g_windows.patcherview_addlinestoselection
         : g_windows.patcherview_addboxestoselection)(x->view, 1, &selected);
}

static const editmessage& rule_for(const symbol* message) {
    // Stands for a message that is in no table. Its match and key are null, so records of such a
    // message are not merged.
    static const editmessage none;
    for (const editmessage* edits : s_edits)
        for (; edits->name; ++edits)
            if (!strcmp(edits->name, message->name))
                return *edits;
    return none;
}

void record_do(jpatchercontroller* x, symbol* message, Arguments&& arguments) {
    // Returning before send_to leaves the objects with the caller's Arguments, whose destructor
    // frees them.
    if (!x->command)
        return;
    const editmessage& rule = rule_for(message);
    undoable_command_add_do_invocation(x->command, arguments.send_to(x, message), rule.match,
                                       rule.key);
}

void record_undo(jpatchercontroller* x, symbol* message, Arguments&& arguments) {
    if (!x->command)
        return;
    const editmessage& rule = rule_for(message);
    undoable_command_add_undo_invocation(x->command, arguments.send_to(x, message), rule.match,
                                         rule.key);
}

_dictionary* dictionary_in(long count, const atom* atoms, long index) {
    // The count is compared first, so an index past the end gives null and no atom is read there.
    return count > index && atomisdictionary(atoms + index)
               ? (_dictionary*)atoms[index].value.as_obj
               : nullptr;
}

void set_category(jpatchercontroller* x, symbol* category) {
    // Works only while the command has no changes yet, so an edit has to name its category before
    // it records them.
    if (x->command && !x->command->changes)
        undoable_command_set_category(x->command, category);
}

void append_do(jpatchercontroller* x, symbol* message, Arguments&& arguments) {
    if (x->command)
        undoable_command_add_do_invocation(x->command, arguments.send_to(x, message), nullptr,
                                           nullptr);
}

void append_undo(jpatchercontroller* x, symbol* message, Arguments&& arguments) {
    if (x->command)
        undoable_command_add_undo_invocation(x->command, arguments.send_to(x, message), nullptr,
                                             nullptr);
}

void fill(invocation* made, Arguments&& arguments) {
    // A throwaway invocation takes the new arguments, and the swap exchanges them for the old
    // ones, which are freed with it. The message of the filled invocation stays as it was. If none
    // can be made, the old arguments stay, too.
    invocation* const full = arguments.send_to(nullptr, nullptr);
    if (!full)
        return;
    std::swap(made->count, full->count);
    std::swap(made->atoms, full->atoms);
    std::swap(made->number, full->number);
    object_free(full);
}

// Undo and redo.

invocation* message_back(const jpatchercontroller* x, std::initializer_list<const char*> names) {
    const undoable_command* const step = undomanager_currentcommand(x->undo);
    if (!step || editorlog_tellsboxes()) // a log tells the whole step
        return nullptr;
    const auto is_meant = [names](const invocation* each) {
        return std::any_of(names.begin(), names.end(),
                           [=](const char* name) { return !strcmp(name, each->message->name); });
    };
    // What was recorded first for redo is the last one for undo.
    const bool undo = undomanager_insideundo(x->undo) != 0;
    const linklistelem* e = (undo ? step->undo_list : step->do_list)->head;
    long before = 0;
    for (; e && e->thing != invocation_running(); e = e->next)
        before += is_meant((const invocation*)e->thing);
    // The running message is not in this step's list, so there is no position to count from.
    if (!e)
        return nullptr;
    for (e = (undo ? step->do_list : step->undo_list)->tail; e; e = e->prev)
        if (auto* const each = (invocation*)e->thing; is_meant(each) && !before--)
            return each;
    return nullptr;
}

static void deselect(void* view) {
    // Setting the attribute with no atoms empties that selection.
    for (symbol* selection : {"selectedboxes"_sym, "selectedlines"_sym})
        object_attr_setvalueof(view, selection, 0, nullptr);
}

long jpatchercontroller_undo_or_redo(void* controller, long undo) {
    jpatchercontroller* const x = self(controller);
    if (g_msg_debug_intraceloop)
        return KERR_GENERIC;
    // Keeps the patcher until the function returns, as it is still used after the step has run,
    // whatever the messages of the step did.
    const EditedPatcher kept(x->patcher);
    jpatcher_notifybegintransaction(x->patcher, x->view);
    if (x->view)
        deselect(x->view);
    const long result = undo ? undomanager_undo(x->undo) : undomanager_redo(x->undo);
    jpatcher_notifyendtransaction(x->patcher, x->view);
    // Has to come before the loop below, which asks whether the patchers are still dirty after
    // this step.
    jpatcher_updatedirty(x->patcher);
    for (_jpatcher* const each : {x->patcher, jpatcher_get_toppatcher(x->patcher)})
        if (each->obtrusiveerrors && !jpatcher_getdirty(each)) // all of them are taken back
            jpatcher_withdraw(each, restored_notice);
    return result;
}

long jpatchercontroller_undo(void* controller) {
    return jpatchercontroller_undo_or_redo(controller, 1);
}

long jpatchercontroller_redo(void* controller) {
    return jpatchercontroller_undo_or_redo(controller, 0);
}

void jpatchercontroller_undo_or_redo_to_position(void*, double) {
}

// Pastes one name into both functions: topundoname defines jpatchercontroller_topundoname, which
// calls undomanager_topundoname. A new line below therefore needs an undo manager function of the
// same name and result type.
#define FORWARD(type, function)                                                                    \
    type jpatchercontroller_##function(void* controller) {                                         \
        return undomanager_##function(self(controller)->undo);                                     \
    }
FORWARD(const char*, topundoname)
FORWARD(const char*, topredoname)
FORWARD(symbol*, topundocategory)
FORWARD(symbol*, topredocategory)
FORWARD(long, topserialnumber)
#undef FORWARD

// Patchers lose no box while the debugger holds a message, so a step might be undone by half.

long jpatchercontroller_canundo(void* controller) {
    // The same flag makes jpatchercontroller_undo_or_redo return an error, so what is offered
    // agrees with what would run.
    return !g_msg_debug_intraceloop && undomanager_canundo(self(controller)->undo);
}

long jpatchercontroller_canredo(void* controller) {
    return !g_msg_debug_intraceloop && undomanager_canredo(self(controller)->undo);
}

void jpatchercontroller_setpatcherview(void* controller, void* view) {
    self(controller)->view = view;
}

void jpatchercontroller_setautoeditnextbox(void* controller) {
    self(controller)->autoeditnextbox = 1;
}

void jpatchercontroller_setkeepnewobjects(void* controller, long keep) {
    self(controller)->keepnewobjects = keep;
}

// The class.

static zubclass* s_class;

void* jpatchercontroller_new(void* patcher) {
    auto* const x = (jpatchercontroller*)object_alloc(s_class);
    if (!x)
        return nullptr;
    x->patcher = (_jpatcher*)patcher;
    x->undo = undomanager_new(x);
    if (x->undo)
        return x;
    // Leads to jpatchercontroller_free with a null undo manager, so whatever that function calls
    // has to cope with a controller that is only half made.
    object_free(x);
    return nullptr;
}

// The order matters: the open transaction goes before steps_keep, and the undo manager is freed
// only after that, while its steps can still be reached. Cleanup that needs those steps belongs
// above the line that frees it.
void jpatchercontroller_free(void* controller) {
    jpatchercontroller* const x = self(controller);
    forget_waitingboxes(x);
    forget_waitingcords(x);
    editorlog_forget(x);
    free_transaction(x);
    steps_keep(x);
    forget_typing(x);
    object_free(x->undo);
    jpatchercontroller_freesavedselections(x);
}

extern "C" void jpatchercontroller_initclass() {
    undomanager_initclass();
    zubclass* const c = class_new("jpatchercontroller", (method)jpatchercontroller_new,
                                  (method)jpatchercontroller_free, sizeof(jpatchercontroller),
                                  nullptr, ATYPE_CANT, 0);
    class_obexoffset_set(c, offsetof(jpatchercontroller, obex));
    // These are called with the arguments of their C functions and are not edits to be replayed by
    // name, unlike the rows of the tables further down.
    const messagerow direct[] = {
        {"begintransaction", (method)jpatchercontroller_begintransaction},
        {"endtransaction", (method)jpatchercontroller_endtransaction},
        {"canceltransaction", (method)jpatchercontroller_canceltransaction},
        {"canundo", (method)jpatchercontroller_canundo},
        {"canredo", (method)jpatchercontroller_canredo},
        {"topundoname", (method)jpatchercontroller_topundoname},
        {"topredoname", (method)jpatchercontroller_topredoname},
        {"topserialnumber", (method)jpatchercontroller_topserialnumber},
        {"topundocategory", (method)jpatchercontroller_topundocategory},
        {"topredocategory", (method)jpatchercontroller_topredocategory},
        {"undo", (method)jpatchercontroller_undo},
        {"redo", (method)jpatchercontroller_redo},
        {"connectobjects", (method)jpatchercontroller_connectobjects},
        {"createobject", (method)jpatchercontroller_createobject},
        {"pastedictobjat", (method)jpatchercontroller_pastedictobjat},
    };
    class_addmessages(c, direct);
    class_addmethod(c, (method)jpatchercontroller_disableoffset, "disableoffset", ATYPE_LONG, 0);
    // Makes each row of the tables a message of the controller, with its symbol, count and atoms
    // passed on as run expects. A new edit in a listed table thus needs no line here, and undo and
    // redo can send it by name.
    for (const editmessage* edits : s_edits)
        for (; edits->name; ++edits)
            class_addmethod(c, (method)edits->run, edits->name, ATYPE_GIMME, 0);
    class_register("nobox"_sym, c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

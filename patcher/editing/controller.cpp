// The controller itself: its transactions, undo and redo. What can be edited stands in the files
// whose tables it lists.

#include "patcher/editing/controller.h"

#include "kernel/containers/atomlist.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/text/wholechars.h"
#include "kernel/upcalls.h"
#include "parameters/mapping.h"
#include "patcher/editing/corners.h"
#include "patcher/editing/editorlog.h"
#include "patcher/editing/portorder.h"
#include "ui/menus/jmenu.h"
#include "view/patcherview.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/sysmem.h"
#include "zub/timerthread.h"
#include "zub/typedmess.h"

#include <cstddef>
#include <cstring>
#include <string>
#include <utility>

static const editmessage* const s_edits[] = {
    boxrect_edits,   alignment_edits, line_edits,          corner_edits,
    outercord_edits, port_edits,      box_edits,           typing_edits,
    attribute_edits, parameter_edits, hiding_edits,        presentation_edits,
    stacking_edits,  copying_edits,   encapsulation_edits, state_edits,
};

static jpatchercontroller* self(const void* controller) {
    return (jpatchercontroller*)controller;
}

// Arguments.

Arguments::~Arguments() {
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

Arguments&& Arguments::add_owned(void* object) {
    if (object)
        atom_setobj(&atoms.emplace_back(), object);
    return std::move(*this);
}

Arguments&& Arguments::add_copies(long count, const atom* values) {
    long copied = 0;
    atom* copies = nullptr;
    if (count > 0 && !cloneatoms(count, values, &copied, &copies)) {
        atoms.insert(atoms.end(), copies, copies + copied);
        sysmem_freeptr(copies);
    }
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

invocation* Arguments::send_to(jpatchercontroller* x, symbol* message) {
    invocation* const made = invocation_new(x, message, count(), atoms.data());
    atoms.clear();
    return made;
}

void* object_from_atom(const jpatchercontroller* x, const atom* a) {
    return a->type == ATYPE_OBJ ? jpatcher_objectformoniker(x->patcher, a->value.as_obj)
                                : jpatcher_boxfromatom(x->patcher, a);
}

// Recording.

bool is_replaying(const jpatchercontroller* x) {
    return undomanager_inside_undo_or_redo(x->undo);
}

void select_touched(jpatchercontroller* x, void* object) {
    if (!x->view || undomanager_inside_loadfromlogfile(x->undo))
        return;
    atom selected;
    atom_setobj(&selected, object);
    (object_classname(object) == "jpatchline"_sym
         ? patcherview_addlinestoselection
         : patcherview_addboxestoselection)(x->view, 1, &selected);
}

static const editmessage& rule_for(const symbol* message) {
    static const editmessage none;
    for (const editmessage* edits : s_edits)
        for (; edits->name; ++edits)
            if (!strcmp(edits->name, message->name))
                return *edits;
    return none;
}

void record_do(jpatchercontroller* x, symbol* message, Arguments&& arguments) {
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

long Transaction::end() {
    return controller ? jpatchercontroller_endtransaction(std::exchange(controller, nullptr)) : 0;
}

void Transaction::drop() {
    if (controller)
        jpatchercontroller_wrapper_end(std::exchange(controller, nullptr), 1);
}

// Transactions.

static void free_command(undoable_command*& command) {
    if (command)
        object_free(std::exchange(command, nullptr));
}

static void forget_kept(jpatchercontroller* x) {
    delete std::exchange(x->corners, nullptr);
    delete std::exchange(x->ports, nullptr);
}

// With `undone`, a step that the transaction continued goes, too.
static void forget_transaction(jpatchercontroller* x, bool undone) {
    forget_kept(x);
    if (x->continued && !undone)
        undomanager_putbackundoablecommand(x->undo, std::exchange(x->command, nullptr));
    else if (x->continued)
        editorlog_dropped(x, x->command);
    free_command(x->command);
    jpatcher_notifyendtransaction(x->patcher, x->view);
}

static constexpr double continues_within = 200; // milliseconds
static constexpr long longest_name = 2047;

// A run of small edits of one kind, such as nudging a box, becomes one step. After an undo it
// begins a new one: what can be redone follows the step as it is.
static undoable_command* take_step_to_continue(jpatchercontroller* x, const char* name) {
    if (!name || !*name || strcmp(name, undomanager_topundoname(x->undo)) != 0 ||
        systimer_gettime() >= x->endtime + continues_within || x->undo->redostack->head ||
        !editorlog_maycontinue(x, (undoable_command*)x->undo->undostack->head->thing))
        return nullptr;
    return undomanager_popundoablecommand(x->undo);
}

long jpatchercontroller_begintransaction(void* controller, const char* name) {
    jpatchercontroller* const x = self(controller);
    if (x->command) {
        ++x->depth;
        return KERR_NONE;
    }
    x->command = take_step_to_continue(x, name);
    if (!x->command)
        x->command = undoable_command_new(name);
    if (!x->command)
        return KERR_OUT_OF_MEMORY;
    x->continued = x->command->changes;
    x->recorded = x->command->undo_list->count;
    x->corners = new KeptCorners(x);
    x->ports = new KeptPorts(x);
    x->depth = 1;
    jpatcher_notifybegintransaction(x->patcher, x->view);
    return KERR_NONE;
}

static const char* label_of(symbol* command) {
    const symbol* const label = jcommand_getlabel(command);
    return label ? label->name : "";
}

long jpatchercontroller_begintransaction_command(void* controller, symbol* command) {
    return jpatchercontroller_begintransaction(
        controller, jpatchercontroller_insidetransaction(controller) ? "" : label_of(command));
}

long jpatchercontroller_begintransaction_submenu_command(void* controller, symbol* menu,
                                                         symbol* command) {
    std::string name;
    if (!jpatchercontroller_insidetransaction(controller)) {
        const symbol *const title = jmenu_getlabel(menu), *const label = jcommand_getlabel(command);
        name = title ? title->name : "";
        if (label)
            name += std::string(" ") + label->name;
        if (long(name.size()) > longest_name)
            name.resize(whole_characters(name.c_str(), longest_name));
    }
    return jpatchercontroller_begintransaction(controller, name.c_str());
}

static const char* translated(symbol* key) {
    const char* text = "";
    return key && !g_upcalls.localize_lookupstring("transactions"_sym, key, &text) ? text : "";
}

long jpatchercontroller_begintransaction_localized(void* controller, symbol* key) {
    return jpatchercontroller_begintransaction(
        controller, jpatchercontroller_insidetransaction(controller) ? "" : translated(key));
}

long jpatchercontroller_renametransaction_localized(void* controller, symbol* key) {
    undoable_command* const command = self(controller)->command;
    if (!command)
        return KERR_GENERIC;
    undoable_command_setname(command, translated(key));
    return KERR_NONE;
}

long jpatchercontroller_endtransaction(void* controller) {
    jpatchercontroller* const x = self(controller);
    if (x->depth <= 0)
        return KERR_GENERIC;
    if (--x->depth > 0)
        return KERR_NONE;
    ++x->depth; // what follows belongs to it
    parameter_map_settle(x->patcher);
    --x->depth;
    const auto recorded = [x] { return x->command->changes > x->continued; };
    if (recorded() || x->corners->wanted())
        x->corners->record(x);
    if (!recorded()) {
        forget_transaction(x, false);
        return KERR_NONE;
    }
    x->ports->record(x);
    x->corners->recordOutside(x);
    forget_kept(x);
    undoable_command* const command = std::exchange(x->command, nullptr);
    undoable_command_endmerging(command);
    combine_rects(x, command);
    undomanager_pushundoablecommand(x->undo, command);
    x->endtime = systimer_gettime();
    jpatcher_updatedirty(x->patcher);
    jpatcher_notifyendtransaction(x->patcher, x->view);
    return KERR_NONE;
}

long jpatchercontroller_canceltransaction(void* controller, long undo) {
    jpatchercontroller* const x = self(controller);
    if (!x->command)
        return KERR_GENERIC;
    if (--x->depth > 0)
        return KERR_NONE;
    if (undo) {
        x->corners->record(x);
        x->ports->record(x);
        x->corners->recordOutside(x);
        ++x->undo->insideundo;
        undoable_command_undo(x->command);
        parameter_map_settle(x->patcher);
        --x->undo->insideundo;
    }
    forget_transaction(x, true);
    return KERR_NONE;
}

long jpatchercontroller_wrapper_begin(void* controller, symbol* key) {
    return is_replaying(self(controller))
               ? 0
               : jpatchercontroller_begintransaction_localized(controller, key);
}

long jpatchercontroller_wrapper_end(void* controller, long drop) {
    jpatchercontroller* const x = self(controller);
    if (is_replaying(x))
        return KERR_NONE;
    if (!drop)
        jpatchercontroller_endtransaction(x);
    else if (x->depth > 0 && --x->depth == 0)
        forget_transaction(x, false);
    return KERR_NONE;
}

long jpatchercontroller_insidetransaction(void* controller) {
    return self(controller)->command != nullptr;
}

long jpatchercontroller_currenttransactionisempty(void* controller) {
    const undoable_command* const command = self(controller)->command;
    return !command || !command->do_list->count;
}

// Undo and redo.

static void deselect(void* view) {
    for (symbol* selection : {"selectedboxes"_sym, "selectedlines"_sym})
        object_attr_setvalueof(view, selection, 0, nullptr);
}

long jpatchercontroller_undo_or_redo(void* controller, long undo) {
    jpatchercontroller* const x = self(controller);
    jpatcher_notifybegintransaction(x->patcher, x->view);
    if (x->view)
        deselect(x->view);
    const long result = undo ? undomanager_undo(x->undo) : undomanager_redo(x->undo);
    parameter_map_settle(x->patcher);
    jpatcher_notifyendtransaction(x->patcher, x->view);
    jpatcher_updatedirty(x->patcher);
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

#define FORWARD(type, function)                                                                    \
    type jpatchercontroller_##function(void* controller) {                                         \
        return undomanager_##function(self(controller)->undo);                                     \
    }
FORWARD(long, canundo)
FORWARD(long, canredo)
FORWARD(const char*, topundoname)
FORWARD(const char*, topredoname)
FORWARD(symbol*, topundocategory)
FORWARD(symbol*, topredocategory)
FORWARD(long, topserialnumber)
#undef FORWARD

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
    object_free(x);
    return nullptr;
}

void jpatchercontroller_free(void* controller) {
    jpatchercontroller* const x = self(controller);
    editorlog_forget(x);
    forget_kept(x);
    free_command(x->command);
    free_command(x->savedtext);
    free_command(x->savedbox);
    if (x->undo)
        object_free(x->undo);
    jpatchercontroller_freesavedselections(x);
}

extern "C" void jpatchercontroller_initclass() {
    undomanager_initclass();
    zubclass* const c = class_new("jpatchercontroller", (method)jpatchercontroller_new,
                                  (method)jpatchercontroller_free, sizeof(jpatchercontroller),
                                  nullptr, ATYPE_CANT, 0);
    class_obexoffset_set(c, offsetof(jpatchercontroller, obex));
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
    for (const editmessage* edits : s_edits)
        for (; edits->name; ++edits)
            class_addmethod(c, (method)edits->run, edits->name, ATYPE_GIMME, 0);
    class_register("nobox"_sym, c);
    s_class = c;
}

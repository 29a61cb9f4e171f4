// The editor log: a file with the steps that lie between the saved patcher and what is shown. After
// a crash they are done again. There is none while no folder for such logs is set.

#include "app/settings/preferences.h"
#include "files/types/filetags.h"
#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "packages/workspace.h"
#include "patcher/editing/controller.h"
#include "patcher/patcher.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/views/obtrusiveerrors.h"
#include "view/patcherview.h"
#include "zub/atom.h"
#include "zub/dictionary.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/qelem.h"
#include "zub/systime.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <string>
#include <vector>

short g_editorlogs_folder;

static jpatchercontroller* controller_of(const undomanager* x) {
    return (jpatchercontroller*)x->owner;
}

static long savedserial_of(const undomanager* x) {
    return controller_of(x)->patcher->savedserial;
}

// --- Steps as dictionaries

static void append_invocations(_dictionary* d, symbol* key, const _linklist* invocations) {
    std::vector<atom> records;
    for (const linklistelem* e = invocations->head; e; e = e->next) {
        const auto* const each = (const invocation*)e->thing;
        _dictionary* const record = new_record();
        if (!record)
            continue;
        dictionary_appendsym(record, "message"_sym, each->message);
        dictionary_appendatoms_flags(record, "arguments"_sym, each->count, each->atoms,
                                     KFLAG_CLONE);
        atom_setobj(&records.emplace_back(), record);
    }
    add_records(d, key, long(records.size()), records.data());
}

void undoable_command_appendtodictionary(const undoable_command* x, _dictionary* d) {
    main_thread_only();
    dictionary_appendstring(d, "name"_sym, x->name);
    dictionary_appendlong(d, "serialnumber"_sym, x->serialnumber);
    append_invocations(d, "do_invocations"_sym, x->do_list);
    append_invocations(d, "undo_invocations"_sym, x->undo_list);
}

static void read_invocations(_dictionary* d, symbol* key, undoable_command* x, _linklist* list,
                             void* receiver) {
    long count = 0;
    atom* records = nullptr;
    dictionary_getatoms(d, key, &count, &records);
    for (long i = 0; i < count; ++i) {
        symbol* message = nullptr;
        long size = 0;
        atom* arguments = nullptr;
        if (!atomisdictionary(records + i))
            continue;
        auto* const record = (_dictionary*)records[i].value.as_obj;
        if (dictionary_getsym(record, "message"_sym, &message))
            continue;
        dictionary_getatoms(record, "arguments"_sym, &size, &arguments);
        Arguments copies;
        copies.add_copies(size, arguments);
        linklist_append(list, copies.send_to((jpatchercontroller*)receiver, message));
    }
}

undoable_command* undoable_command_new_fromdictionary(_dictionary* d, void* receiver) {
    main_thread_only();
    const char* name = "";
    dictionary_getdefstring(d, "name"_sym, &name, "");
    undoable_command* const x = undoable_command_new(name);
    if (!x)
        return nullptr;
    dictionary_getlong(d, "serialnumber"_sym, &x->serialnumber);
    read_invocations(d, "do_invocations"_sym, x, x->do_list, receiver);
    x->changes = x->do_list->count;
    read_invocations(d, "undo_invocations"_sym, x, x->undo_list, receiver);
    return x;
}

// --- The undo manager's two stacks

// All steps of a stack, or those between the saved patcher and what is shown.
static void append_stack(const undomanager* x, _dictionary* d, symbol* key, const _linklist* stack,
                         bool all, const _linklist* more) {
    const auto [low, high] = std::minmax({savedserial_of(x), undomanager_topserialnumber(x)});
    std::vector<atom> records;
    const auto append = [&records](const undoable_command* command) {
        if (_dictionary* const record = new_record()) {
            undoable_command_appendtodictionary(command, record);
            atom_setobj(&records.emplace_back(), record);
        }
    };
    for (const linklistelem* e = stack->head; e; e = e->next) {
        const auto* const command = (const undoable_command*)e->thing;
        if (all || (low < command->serialnumber && command->serialnumber <= high))
            append(command);
    }
    for (const linklistelem* e = more ? more->head : nullptr; e; e = e->next)
        append((const undoable_command*)e->thing);
    if (!records.empty())
        add_records(d, key, long(records.size()), records.data());
}

long undomanager_appendtodictionary(undomanager* x, _dictionary* d, long all) {
    main_thread_only();
    _dictionary* const undo = new_record();
    if (!undo)
        return KERR_GENERIC;
    dictionary_appendlong(undo, "savedserialnumber"_sym, x->savedserialnumber);
    append_stack(x, undo, "undostack"_sym, x->undostack, all, nullptr);
    append_stack(x, undo, "redostack"_sym, x->redostack, all,
                 all || x->abandonedfor != savedserial_of(x) ? nullptr : x->abandoned);
    if (!all && dictionary_getentrycount(undo) == 1) {
        object_free(undo);
        return KERR_GENERIC;
    }
    return add_record(d, "undo"_sym, undo) ? KERR_NONE : KERR_GENERIC;
}

static void read_stack(undomanager* x, _dictionary* d, symbol* key, _linklist* stack) {
    linklist_clear(stack);
    long count = 0;
    atom* records = nullptr;
    dictionary_getatoms(d, key, &count, &records);
    for (long i = 0; i < count; ++i) {
        if (!atomisdictionary(records + i))
            continue;
        undoable_command* const command =
            undoable_command_new_fromdictionary((_dictionary*)records[i].value.as_obj, x->owner);
        if (!command)
            continue;
        linklist_append(stack, command);
        x->serialnumber = std::max(x->serialnumber, command->serialnumber);
    }
}

long undomanager_fromdictionary(undomanager* x, _dictionary* d) {
    main_thread_only();
    void* undo = nullptr;
    if (dictionary_getdictionary(d, "undo"_sym, &undo))
        return KERR_GENERIC;
    dictionary_getdeflong((_dictionary*)undo, "savedserialnumber"_sym, &x->savedserialnumber, 0);
    x->serialnumber = x->savedserialnumber;
    read_stack(x, (_dictionary*)undo, "undostack"_sym, x->undostack);
    read_stack(x, (_dictionary*)undo, "redostack"_sym, x->redostack);
    linklist_clear(x->abandoned);
    return KERR_NONE;
}

void jpatchercontroller_restoreundofromdictionary(void* controller, _dictionary* d) {
    auto* const x = (jpatchercontroller*)controller;
    if (x && x->undo && !undomanager_fromdictionary(x->undo, d))
        x->patcher->savedserial = undomanager_topserialnumber(x->undo);
}

// --- The file

void jpatchercontroller_getlogfilepath(void* controller, short* folder, char* name) {
    const auto* const x = (const jpatchercontroller*)controller;
    if (folder)
        *folder = x->logfolder;
    if (name)
        strcpy(name, x->logname);
}

short jpatchercontroller_geteditorlogspath() {
    return g_editorlogs_folder;
}

static void take_file(jpatchercontroller* x, const std::string& name) {
    x->logfolder = jpatchercontroller_geteditorlogspath();
    snprintf(x->logname, sizeof x->logname, "%s", name.c_str());
}

static void tell_workspace(jpatchercontroller* x) {
    object_method(x->patcher, "notifyzubworkspacechange"_sym);
}

void jpatchercontroller_createlogfile(void* controller) {
    auto* const x = (jpatchercontroller*)controller;
    const short folder = jpatchercontroller_geteditorlogspath();
    if (x->logfolder || !folder)
        return;
    datetime now;
    systime_datetime(&now);
    char date[64];
    snprintf(date, sizeof date, "stack-%d-%.2d-%.2d_%.2d-%.2d-%.2d", now.year, now.month, now.day,
             now.hour, now.minute, now.second);
    std::string name = std::string(date) + ".log";
    for (int i = 1; path_exists(folder, name.c_str()); ++i)
        name = std::string(date) + "[" + std::to_string(i) + "].log";
    take_file(x, name);
    sysfile* file = nullptr;
    if (!path_createsysfile(x->logname, folder, filetype("JSON"), &file)) {
        tell_workspace(x);
        sysfile_close(file);
    }
}

void jpatchercontroller_setlogfilename(void* controller, const char* name) {
    const short folder = jpatchercontroller_geteditorlogspath();
    if (folder && path_exists(folder, name))
        take_file((jpatchercontroller*)controller, name);
}

void jpatchercontroller_deletelogfile(void* controller, long notify) {
    auto* const x = (jpatchercontroller*)controller;
    if (!x->logfolder)
        return;
    path_deletefile(x->logname, x->logfolder);
    x->logfolder = 0;
    *x->logname = 0;
    if (notify)
        tell_workspace(x);
}

void undomanager_updatelogfile(undomanager* x) {
    main_thread_only();
    qelem_set(x->logqueue);
}

void undomanager_writelogfile(undomanager* x) {
    main_thread_only();
    jpatchercontroller* const controller = controller_of(x);
    if (g_zubapp_disablecrashrecovery || !jpatchercontroller_geteditorlogspath())
        return;
    _dictionary* const d = new_record();
    if (!d)
        return;
    if (undomanager_appendtodictionary(x, d, 0)) {
        jpatchercontroller_deletelogfile(controller, 1);
    } else {
        jpatchercontroller_createlogfile(controller);
        if (controller->logfolder && *controller->logname)
            dictionary_write(d, controller->logname, controller->logfolder);
    }
    object_free(d);
}

// --- After a crash

// Moves the steps at the top whose numbers pass the test to the other stack.
template <class Test>
static long move_steps(undomanager* x, _linklist* from, _linklist* to, Test test) {
    long moved = 0;
    while (undoable_command* const command =
               from->head ? (undoable_command*)from->head->thing : nullptr) {
        if (!test(command->serialnumber))
            break;
        linklist_chuckindex(from, 0);
        linklist_insertindex(to, command, 0);
        ++moved;
    }
    return moved;
}

// The patcher is as it was saved. First what was saved and undone afterwards is undone again, then
// what was done after that is done again. Answers how many steps were undone.
static long replay(undomanager* x) {
    const long saved = savedserial_of(x);
    const long undone =
        move_steps(x, x->redostack, x->undostack, [saved](long number) { return number <= saved; });
    for (long i = 0; i < undone; ++i)
        undomanager_undo(x);
    if (undone) // the patcher is that much older than its file
        x->savedserialnumber =
            ((const undoable_command*)x->redostack->head->thing)->serialnumber - 1;
    const long done =
        move_steps(x, x->undostack, x->redostack, [saved](long number) { return number > saved; });
    for (long i = 0; i < done; ++i)
        undomanager_redo(x);
    if (done && undone) // what was undone first doesn't fit behind the new steps
        undomanager_abandonredo(x);
    return undone;
}

void undomanager_loadfromlogfile(undomanager* x) {
    main_thread_only();
    if (g_zubapp_disablecrashrecovery)
        return;
    const jpatchercontroller* const controller = controller_of(x);
    x->insideload = 1;
    long undone = 0;
    _dictionary* d = nullptr;
    if (controller->logfolder && *controller->logname && !x->undostack->count &&
        !x->redostack->count && !dictionary_read(controller->logname, controller->logfolder, &d) &&
        d) {
        if (!undomanager_fromdictionary(x, d))
            undone = replay(x);
        object_free(d);
    }
    if (!undone && !x->savedserialnumber)
        x->savedserialnumber = savedserial_of(x);
    x->insideload = 0;
}

void jpatchercontroller_restorependingchanges(void* controller) {
    undomanager_loadfromlogfile(((jpatchercontroller*)controller)->undo);
}

static long show_restored(_jpatcher* x) {
    if (!x->controller || jpatchercontroller_topserialnumber(x->controller) == x->savedserial)
        return 0;
    void* view = jpatcher_get_firstview(x);
    if (!view)
        view = object_method(x, "makeview"_sym, nullptr);
    if (view && !patcherview_get_visible(view) && patcherview_showtab(view))
        object_method(view, "vis"_sym);
    jpatcher_error_obtrusive_owner(x, x,
                                   "Unsaved changes were restored! Revert or undo to rollback.",
                                   nullptr, nullptr, nullptr, nullptr, "unsaved_noshow"_sym);
    return 0;
}

void jpatchercontroller_notifyloadfinished(void* controller) {
    if (zubworkspace_inside_restore(zubworkspace_getglobal()))
        jpatcher_traverse(((jpatchercontroller*)controller)->patcher, (method)show_restored,
                          nullptr, nullptr);
}

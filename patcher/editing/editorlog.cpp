#include "patcher/editing/editorlog.h"

#include "app/settings/preferences.h"
#include "files/paths/pathfiles.h"
#include "files/paths/replacetext.h"
#include "files/paths/writingthread.h"
#include "files/types/filetype.h"
#include "kernel/checks.h"
#include "kernel/object/owned.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/boxpath.h"
#include "patcher/editing/boxset.h"
#include "patcher/editing/controller.h"
#include "patcher/editing/newobjects.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "patcher/records.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/saving/patcherproject.h"
#include "patcher/saving/recovery.h"
#include "patcher/saving/workspace.h"
#include "patcher/snapshots/snapshotlist.h"
#include "patcher/views/obtrusiveerrors.h"
#include "patcher/walkedpatcher.h"
#include "patcher/windowcalls.h"
#include "system/diskfile.h"
#include "zub/atom.h"
#include "zub/dictionary.h"
#include "zub/eventcontext.h"
#include "zub/jbox.h"
#include "zub/json.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/patcherview.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/systime.h"
#include "zub/timerthread.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <functional>
#include <iterator>
#include <memory>
#include <string>
#include <string_view>
#include <unistd.h>
#include <unordered_map>
#include <utility>
#include <vector>

short g_editorlogs_folder;

static jpatchercontroller* controller_of(const undomanager* x) {
    return (jpatchercontroller*)x->owner;
}

static long savedserial_of(const undomanager* x) {
    return controller_of(x)->patcher->savedserial;
}

// --- Steps as dictionaries

// The objects in the arguments are copied (KFLAG_CLONE), or belong to the step still (KFLAG_REF).
static void append_invocations(_dictionary* d, symbol* key, const _linklist* invocations,
                               long objects) {
    std::vector<atom> records;
    for (const linklistelem* e = invocations->head; e; e = e->next) {
        const auto* const each = (const invocation*)e->thing;
        _dictionary* const record = new_record();
        if (!record)
            continue;
        dictionary_appendsym(record, "message"_sym, each->message);
        dictionary_appendatoms_flags(record, "arguments"_sym, each->count, each->atoms, objects);
        atom_setobj(&records.emplace_back(), record);
    }
    add_records(d, key, long(records.size()), records.data());
}

static void append_command(const undoable_command* x, _dictionary* d, long objects) {
    record_waitingboxes();
    dictionary_appendstring(d, "name"_sym, x->name);
    dictionary_appendlong(d, "serialnumber"_sym, x->serialnumber);
    append_invocations(d, "do_invocations"_sym, x->do_list, objects);
    append_invocations(d, "undo_invocations"_sym, x->undo_list, objects);
}

void undoable_command_appendtodictionary(const undoable_command* x, _dictionary* d) {
    main_thread_only();
    append_command(x, d, KFLAG_CLONE);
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

using Wanted = std::function<bool(undoable_command*)>;

static void append_stack(_dictionary* d, symbol* key, const _linklist* stack, const Wanted& wanted,
                         long objects) {
    std::vector<atom> records;
    for (const linklistelem* e = stack->head; e; e = e->next) {
        auto* const command = (undoable_command*)e->thing;
        if (!wanted(command))
            continue;
        if (_dictionary* const record = new_record()) {
            append_command(command, record, objects);
            atom_setobj(&records.emplace_back(), record);
        }
    }
    if (!records.empty())
        add_records(d, key, long(records.size()), records.data());
}

// Nothing when none of them is wanted, unless `always`.
static long append_stacks(const undomanager* x, _dictionary* d, const Wanted& wanted, bool always,
                          long objects) {
    _dictionary* const undo = new_record();
    if (!undo)
        return KERR_GENERIC;
    dictionary_appendlong(undo, "savedserialnumber"_sym, x->savedserialnumber);
    append_stack(undo, "undostack"_sym, x->undostack, wanted, objects);
    append_stack(undo, "redostack"_sym, x->redostack, wanted, objects);
    if (!always && dictionary_getentrycount(undo) == 1) {
        object_free(undo);
        return KERR_GENERIC;
    }
    return add_record(d, "undo"_sym, undo) ? KERR_NONE : KERR_GENERIC;
}

// All steps, or those between the saved patcher and what is shown.
long undomanager_appendtodictionary(undomanager* x, _dictionary* d, long all) {
    main_thread_only();
    const long saved = savedserial_of(x), shown = undomanager_topserialnumber(x);
    const auto wanted = [=](const undoable_command* each) {
        return all || (each->serialnumber > std::min(saved, shown) &&
                       each->serialnumber <= std::max(saved, shown));
    };
    return append_stacks(x, d, wanted, all != 0, KFLAG_CLONE);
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
    return KERR_NONE;
}

void jpatchercontroller_restoreundofromdictionary(void* controller, _dictionary* d) {
    auto* const x = (jpatchercontroller*)controller;
    if (x && x->undo && !undomanager_fromdictionary(x->undo, d))
        x->patcher->savedserial = undomanager_topserialnumber(x->undo);
}

// --- What waits to be written

namespace {

// Makes a text, on the thread that writes it.
using Text = std::function<std::string()>;

struct Event {
    std::string in; // the ids of the boxes around the patcher
    const char* what;
    undoable_command* command; // until its text is made; or null
    Text text;
};

struct Change { // of what a box keeps. By names: undo may make it anew
    std::string in;
    symbol* box;

    bool operator==(const Change&) const = default;
};

} // namespace

// Of a document that has unsaved edits, or had some.
struct EditorLog {
    explicit EditorLog(jpatchercontroller* x) : document(x) {}

    jpatchercontroller* const document;
    long number = 0; // of the file: the steps that it knows carry it
    std::vector<Event> events;
    const void* latest = nullptr; // the step of the last event; only to compare
    std::vector<Change> changes;
    bool begun = false;       // the file holds its first record
    bool whole = false;       // the patcher has changed in a way that no step tells
    bool complete = false;    // that record holds the patcher: its file isn't needed
    bool filechanged = false; // or is gone
    bool disregarded = false; // no file holds the edits, although none is left to ask about
    bool missed = false;      // there were edits while nobody wanted a log
    double next = 0;          // nothing that takes long before this time, by systimer_gettime
    std::shared_ptr<std::atomic<bool>> failed = std::make_shared<std::atomic<bool>>(false);
};

static std::unordered_map<const jpatchercontroller*, std::unique_ptr<EditorLog>> s_logs;
static std::unordered_map<undoable_command*, EditorLog*> s_unwritten; // steps without a text
static EditorLog* s_replayed;
static bool s_kept, s_ending, s_telling;

// What took long to write waits this many times as long before it is written again.
constexpr double rest = 300;

static bool has_file(const _jpatcher* x) {
    return x->path && x->filename != ps_;
}

// Somebody deleted it, or its disk isn't connected any more.
static bool lacks_file(const _jpatcher* x) {
    return has_file(x) && x->path < 0 && !path_exists((t_pathid)x->path, x->filename->name);
}

// Null for patchers of which no file or window is made.
static jpatchercontroller* document_of(const jpatchercontroller* x, std::string& in) {
    _jpatcher* p = x->patcher;
    for (; !p->path && p->box && p->box->patcher; p = (_jpatcher*)p->box->patcher)
        in.insert(0, std::string(p->box->id->name) + (in.empty() ? "" : "::"));
    const bool kept = p->path || (!p->box && !p->owner);
    return kept && p->cansave && !patcher_collective(p) && !p->workspacedisabled
               ? (jpatchercontroller*)p->controller
               : nullptr;
}

static void restart(EditorLog& log) {
    static long numbers;
    for (const Event& each : log.events)
        if (each.command)
            s_unwritten.erase(each.command);
    log.events.clear();
    log.changes.clear();
    log.number = ++numbers;
    log.begun = log.whole = log.complete = false;
}

static void mark_steps(const undomanager* x, const EditorLog& log) {
    for (const _linklist* const stack : {x->undostack, x->redostack})
        for (const linklistelem* e = stack->head; e; e = e->next)
            ((undoable_command*)e->thing)->log = log.number;
}

static EditorLog* log_for(const jpatchercontroller* x, std::string& in) {
    if (!jpatchercontroller_geteditorlogspath())
        return nullptr;
    jpatchercontroller* const document = document_of(x, in);
    if (!document)
        return nullptr;
    std::unique_ptr<EditorLog>& log = s_logs[document];
    if (!log) {
        log = std::make_unique<EditorLog>(document);
        restart(*log);
    }
    if (g_zubapp_disablecrashrecovery) {
        if (!std::exchange(log->missed, true))
            jpatchercontroller_deletelogfile(document, 1);
        return nullptr;
    }
    return log.get();
}

static EditorLog* log_of(const jpatchercontroller* document) {
    const auto found = s_logs.find(document);
    return found == s_logs.end() ? nullptr : found->second.get();
}

// The caller's record, as a text.
static std::string json_of(_dictionary* record) {
    jsonwriter* const writer = jsonwriter_new();
    std::string text;
    sysmem_handle output = nullptr;
    if (writer && record) {
        jsonwriter_writedictionary(writer, record);
        if (!jsonwriter_getoutput(writer, &output))
            text = std::string(*output) + "\n";
    }
    if (writer)
        object_free(writer);
    if (record)
        object_free(record);
    return text;
}

// With a step, an object's record (which becomes part of it), or neither.
static std::string text_of(const Event& event, _dictionary* told) {
    _dictionary* const record = new_record();
    if (!record)
        return "";
    if (!event.in.empty())
        dictionary_appendsym(record, "in"_sym, gensym(event.in.c_str()));
    symbol* const what = gensym(event.what);
    if (event.command && (told = new_record()))
        append_command(event.command, told, KFLAG_REF);
    if (told)
        add_record(record, what, told);
    else
        dictionary_appendlong(record, what, 1);
    return json_of(record);
}

static Text made(std::string text) {
    return [text = std::move(text)] { return text; };
}

namespace {

// A step that says of boxes and cords only which ones they are, as one that moves thousands does.
// Copying it takes a fraction of the time in which its text is made.
struct PlainStep {
    struct Word {
        atom value;
        symbol* type; // of the box with that id; null for what is no box
    };
    struct Message {
        symbol* name;
        size_t end; // of its words
    };
    std::string name;
    long serialnumber;
    std::vector<Message> messages[2]; // do, undo
    std::vector<Word> words;

    bool take(const undoable_command* x) {
        record_waitingboxes();
        name = x->name;
        serialnumber = x->serialnumber;
        return take(x->do_list, messages[0]) && take(x->undo_list, messages[1]);
    }
    _dictionary* record() const {
        _dictionary* const d = new_record();
        if (!d)
            return nullptr;
        dictionary_appendstring(d, "name"_sym, name.c_str());
        dictionary_appendlong(d, "serialnumber"_sym, serialnumber);
        size_t next = 0;
        append(d, "do_invocations"_sym, messages[0], next);
        append(d, "undo_invocations"_sym, messages[1], next);
        return d;
    }

private:
    bool take(const _linklist* list, std::vector<Message>& taken) {
        for (const linklistelem* e = list->head; e; e = e->next) {
            const auto* const each = (const invocation*)e->thing;
            for (long i = 0; i < each->count; ++i) {
                Word word{each->atoms[i], nullptr};
                if (word.value.type == ATYPE_OBJ && !take_box(word))
                    return false;
                words.push_back(word);
            }
            taken.push_back({each->message, words.size()});
        }
        return true;
    }
    static bool take_box(Word& word) {
        symbol* id = nullptr;
        if (!atomisdictionary(&word.value))
            return false;
        auto* const d = (_dictionary*)word.value.value.as_obj;
        if (dictionary_getentrycount(d) != 2 || dictionary_getsym(d, "type"_sym, &word.type) ||
            dictionary_getsym(d, "id"_sym, &id))
            return false;
        atom_setsym(&word.value, id);
        return true;
    }
    void append(_dictionary* d, symbol* key, const std::vector<Message>& all, size_t& next) const {
        std::vector<atom> records, atoms;
        for (const Message& each : all) {
            atoms.clear();
            for (; next < each.end; ++next) {
                const Word& word = words[next];
                atoms.push_back(word.value);
                if (!word.type)
                    continue;
                _dictionary* const box = new_record();
                if (box) {
                    dictionary_appendsym(box, "type"_sym, word.type);
                    dictionary_appendsym(box, "id"_sym, word.value.value.as_sym);
                }
                atom_setobj(&atoms.back(), box);
            }
            _dictionary* const record = new_record();
            if (!record)
                continue;
            dictionary_appendsym(record, "message"_sym, each.name);
            dictionary_appendatoms(record, "arguments"_sym, (long)atoms.size(), atoms.data());
            atom_setobj(&records.emplace_back(), record);
        }
        add_records(d, key, (long)records.size(), records.data());
    }
};

} // namespace

static void make_text(Event& event) {
    if (event.text)
        return;
    auto step = std::make_shared<PlainStep>();
    if (event.command && step->take(event.command))
        event.text = [step, in = event.in, what = event.what] {
            return text_of({in, what, nullptr, nullptr}, step->record());
        };
    else
        event.text = made(text_of(event, nullptr));
    if (event.command)
        s_unwritten.erase(std::exchange(event.command, nullptr));
}

static Event* event_of(undoable_command* command) {
    const auto found = s_unwritten.find(command);
    if (found == s_unwritten.end())
        return nullptr;
    for (Event& each : found->second->events)
        if (each.command == command)
            return &each;
    return nullptr;
}

bool editorlog_isread() {
    return s_replayed;
}

bool editorlog_tellsboxes() {
    return s_telling;
}

void editorlog_freed(undoable_command* command) {
    if (Event* const event = event_of(command))
        make_text(*event);
}

// What can be undone and redone in a patcher and those inside it, from the last step back until it
// grows too long. The log knows these from now on.
static std::string text_of_steps(const EditorLog& log, _jpatcher* patcher) {
    struct Told {
        const EditorLog& log;
        long left = 10000; // arguments
        std::string text = "";

        bool takes(undoable_command* command) {
            for (const _linklist* const list : {command->do_list, command->undo_list})
                for (const linklistelem* e = list->head; e; e = e->next)
                    left -= 1 + ((const invocation*)e->thing)->count;
            command->log = left >= 0 ? log.number : 0;
            return left >= 0;
        }
    } told{log};
    const auto tell = +[](_jpatcher* x, Told* told) -> long {
        std::string in;
        const auto* const controller = (const jpatchercontroller*)x->controller;
        if (!controller || document_of(controller, in) != told->log.document)
            return 0;
        _dictionary* const steps = new_record();
        // Only good until the next edit: what thousands of boxes hold isn't copied.
        if (steps &&
            !append_stacks(
                controller->undo, steps,
                [told](undoable_command* each) { return told->takes(each); }, false, KFLAG_REF))
            told->text += text_of({in, "steps", nullptr, nullptr}, steps);
        else if (steps)
            object_free(steps);
        return 0;
    };
    jpatcher_traverse_flags(patcher, (method)tell, &told, nullptr, PT_SKIPFILES);
    return told.text;
}

static std::string text_of_change(const EditorLog& log, const Change& change) {
    _jpatcher* const x = patcher_at(log.document->patcher, change.in);
    _jbox* const box = x ? jpatcher_getboxfromid(x, change.box) : nullptr;
    if (!box)
        return "";
    atom one;
    atom_setobj(&one, box);
    _dictionary* const d = new_record();
    if (d)
        jpatcher_appendboxestodictionary(x, d, 1, &one);
    // A patcher in it begins anew.
    return text_of({change.in, "box", nullptr, nullptr}, d) +
           text_of_steps(log, jpatcher_subpatcherfrombox_withindex(box, 0));
}

// The boxes that go when the messages run.
static BoxSet removed_by(const _linklist* messages, const jpatchercontroller* x) {
    std::vector<_jbox*> boxes;
    for (const linklistelem* e = messages->head; e; e = e->next) {
        const auto* const each = (const invocation*)e->thing;
        for (long i = 0; each->message == "removeobjects"_sym && i < each->count; ++i)
            if (each->atoms[i].type != ATYPE_LONG)
                if (void* const box = object_from_atom(x, each->atoms + i))
                    boxes.push_back((_jbox*)box);
    }
    return BoxSet(std::move(boxes));
}

static bool lies_in(const EditorLog& log, const Change& change, const _jpatcher* x,
                    const BoxSet& boxes) {
    _jpatcher* const patcher = patcher_at(log.document->patcher, change.in);
    const _jbox* box = patcher ? jpatcher_getboxfromid(patcher, change.box) : nullptr;
    while (box && (const _jpatcher*)box->patcher != x)
        box = ((const _jpatcher*)box->patcher)->box;
    return box && boxes.has(box);
}

// Undo and redo keep the boxes that they remove as these are now (see refresh_boxes), which the log
// has to know before.
static void tell_changes_in(EditorLog& log, const jpatchercontroller* x, const _linklist* run) {
    if (log.changes.empty())
        return;
    const BoxSet removed = removed_by(run, x);
    for (const Change& each : std::exchange(log.changes, {}))
        if (lies_in(log, each, x->patcher, removed))
            log.events.push_back({"", "box", nullptr, made(text_of_change(log, each))});
        else
            log.changes.push_back(each);
}

void editorlog_done(jpatchercontroller* x, undoable_command* command) {
    main_thread_only();
    if (s_replayed) {
        command->log = s_replayed->number;
        return;
    }
    std::string in;
    EditorLog* const log = log_for(x, in);
    if (!log || event_of(command)) // its text will tell all of it
        return;
    log->events.push_back({in, command->log == log->number ? "again" : "do", command, nullptr});
    command->log = log->number;
    log->latest = command;
    s_unwritten[command] = log;
    rescue_soon();
}

bool editorlog_maycontinue(const jpatchercontroller* x, const undoable_command* command) {
    std::string in;
    const EditorLog* const log = s_replayed ? nullptr : log_for(x, in);
    // What happened meanwhile in another patcher of the document builds on it, too.
    return !log || (command->log == log->number && log->latest == command);
}

void editorlog_willrun(jpatchercontroller* x, undoable_command* command, bool undo) {
    main_thread_only();
    if (s_replayed) {
        command->log = s_replayed->number;
        return;
    }
    std::string in;
    EditorLog* const log = log_for(x, in);
    if (!log)
        return;
    if (Event* const event = event_of(command))
        make_text(*event);
    tell_changes_in(*log, x, undo ? command->undo_list : command->do_list);
    Event event{in, undo ? "undo" : "redo", command->log == log->number ? nullptr : command,
                nullptr};
    command->log = log->number;
    make_text(event);
    log->events.push_back(std::move(event));
    log->latest = nullptr;
    rescue_soon();
}

void editorlog_dropped(jpatchercontroller* x, undoable_command* command) {
    main_thread_only();
    std::string in;
    EditorLog* const log = log_for(x, in);
    if (!log)
        return;
    const Event* const event = event_of(command);
    const bool unknown = event && event->what == std::string_view("do");
    if (event) {
        s_unwritten.erase(command);
        std::erase_if(log->events, [=](const Event& each) { return each.command == command; });
    }
    if (!unknown)
        editorlog_willrun(x, command, true);
}

void editorlog_contentschanged(jpatchercontroller* x, _jbox* box) {
    main_thread_only();
    std::string in;
    EditorLog* const log = log_for(x, in);
    if (!log || log == s_replayed)
        return;
    if (!box)
        log->whole = true;
    else if (const Change now{in, box->id};
             std::find(log->changes.begin(), log->changes.end(), now) == log->changes.end())
        log->changes.push_back(now);
    rescue_soon();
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

static std::string place_of(const jpatchercontroller* x) {
    char place[PATH_NAME_SIZE] = "";
    return path_toabsolutesystempath(x->logfolder, x->logname, place) ? "" : place;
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
    // Another program may take the same name at the same time.
    for (int i = 0;; ++i) {
        take_file(x, date + (i ? "[" + std::to_string(i) + "]" : std::string()) + ".log");
        const int made = open(place_of(x).c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
        if (made >= 0) {
            close(made);
            tell_workspace(x);
            return;
        }
        if (errno != EEXIST) {
            x->logfolder = 0;
            *x->logname = 0;
            return;
        }
    }
}

void jpatchercontroller_setlogfilename(void* controller, const char* name) {
    const short folder = jpatchercontroller_geteditorlogspath();
    if (folder && !strchr(name, '/') && path_exists(folder, name))
        take_file((jpatchercontroller*)controller, name);
}

void jpatchercontroller_deletelogfile(void* controller, long notify) {
    auto* const x = (jpatchercontroller*)controller;
    if (EditorLog* const log = log_of(x))
        restart(*log);
    if (!x->logfolder)
        return;
    if (!s_kept)
        writing_add([place = place_of(x)] { unlink(place.c_str()); });
    x->logfolder = 0;
    *x->logname = 0;
    if (notify)
        tell_workspace(x);
}

void editorlog_forget(jpatchercontroller* x) {
    jpatchercontroller_deletelogfile(x, 0);
    s_logs.erase(x);
}

void editorlog_keep() {
    s_kept = true;
}

static void append_stamp(_dictionary* record, const FileStamp& stamp) {
    dictionary_appendlong(record, "size"_sym, stamp.size);
    dictionary_appendlong(record, "time"_sym, stamp.seconds);
    dictionary_appendlong(record, "part"_sym, stamp.nanoseconds);
}

static FileStamp stamp_in(_dictionary* d, symbol* key) {
    void* record = nullptr;
    FileStamp stamp;
    if (!dictionary_getdictionary(d, key, &record)) {
        dictionary_getlong((_dictionary*)record, "size"_sym, &stamp.size);
        dictionary_getlong((_dictionary*)record, "time"_sym, &stamp.seconds);
        dictionary_getlong((_dictionary*)record, "part"_sym, &stamp.nanoseconds);
    }
    return stamp;
}

static void hand_over(EditorLog& log, std::vector<Text> texts) {
    const bool first = !std::exchange(log.begun, true);
    const jpatchercontroller* const x = log.document;
    writing_add([first, texts = std::move(texts), place = place_of(x), failed = log.failed,
                 folder = x->logfolder, name = std::string(x->logname)] {
        std::string all;
        for (const Text& each : texts)
            all += each();
        const auto write = [&all](int file) -> long {
            size_t written = 0;
            const off_t end = lseek(file, 0, SEEK_END);
            const long code = disk_write(file, all.data(), all.size(), (uint64_t)end, &written);
            return code ? code : written != all.size() || fdatasync(file) ? -1 : 0;
        };
        long code = -1;
        if (first) {
            code = path_replacecontent(name.c_str(), folder, filetype("JSON"), write);
        } else if (const int file = open(place.c_str(), O_WRONLY | O_CLOEXEC); file >= 0) {
            code = write(file);
            close(file);
        }
        if (code && !failed->exchange(true))
            post_writeerror(name.c_str(), code);
    });
}

// Where else the document finds the files that it uses. One without a file began in the folder of
// the last document before it.
static void append_folder(const _jpatcher* x, _dictionary* record) {
    const auto folder = patcher_project(x) ? path_getdefault()
                        : has_file(x)      ? (t_pathid)0
                                           : (t_pathid)x->path;
    char pathname[PATH_NAME_SIZE];
    if (folder && !path_topathname(folder, "", pathname))
        dictionary_appendsym(record, "folder"_sym, gensym(pathname));
}

static void append_origin(const EditorLog& log, _dictionary* first) {
    _jpatcher* const x = log.document->patcher;
    _dictionary* const record = new_record();
    if (!record)
        return;
    append_stamp(record, peek_record<ReadFile>(x).stamp);
    if (symbol* const file = jpatcher_getfilepath(x); file && *file->name)
        dictionary_appendsym(record, "file"_sym, file);
    append_folder(x, record);
    add_record(first, "of"_sym, record);
}

static std::string whole_text(EditorLog& log) {
    const double before = systimer_gettime();
    _dictionary* const d = dictionary_new();
    if (d) {
        eventcontext_begin(EVENTCONTEXT_SAVING, EVENTVARIANT_LOG, nullptr, nullptr);
        jpatcher_appendtodictionary(log.document->patcher, d);
        eventcontext_end();
        append_origin(log, d);
    }
    std::string text = json_of(d) + text_of_steps(log, log.document->patcher);
    const double now = systimer_gettime();
    log.next = now + (now - before) * rest;
    return text;
}

// Whether a step has begun: what it has done so far would be written, and then done again.
static bool is_amid_step(_jpatcher* document) {
    bool found = false;
    const auto look = +[](_jpatcher* x, bool* amid) -> long {
        *amid |= x->controller && ((jpatchercontroller*)x->controller)->command;
        return 0;
    };
    jpatcher_traverse(document, (method)look, &found, nullptr);
    return found;
}

static void write(EditorLog& log) {
    jpatchercontroller* const x = log.document;
    if (log.missed && !g_zubapp_disablecrashrecovery) {
        log.missed = false;
        log.whole = true;
        log.next = 0;
    }
    // Not each time: a disk far away may not answer.
    const bool looks = std::exchange(log.filechanged, false) || s_ending;
    if (!log.complete && looks && lacks_file(x->patcher)) // the steps build on that file
        log.whole = true;
    const bool failed = *log.failed;
    if (log.events.empty() && log.changes.empty() && !log.whole && !failed)
        return;
    if (g_zubapp_disablecrashrecovery || !jpatchercontroller_geteditorlogspath() ||
        (!log.disregarded && !jpatcher_getdirty(x->patcher))) {
        jpatchercontroller_deletelogfile(x, 1);
        return;
    }
    jpatchercontroller_createlogfile(x);
    if (!x->logfolder)
        return;
    const bool late = systimer_gettime() < log.next;
    if (failed && late)
        return rescue_soon();
    std::vector<Text> texts;
    if (failed || (log.whole && !late) || (!log.begun && !has_file(x->patcher))) {
        if (!s_ending && is_amid_step(x->patcher))
            return rescue_soon();
        *log.failed = false;
        if (log.whole || !log.changes.empty())
            log.latest = nullptr; // going on with that step would undo what this holds
        restart(log);
        texts.push_back(made(whole_text(log)));
        log.complete = true;
    } else {
        if (!log.begun) {
            _dictionary* const first = new_record();
            if (first)
                append_origin(log, first);
            texts.push_back(made(json_of(first)));
        }
        for (Event& each : log.events) {
            make_text(each);
            texts.push_back(std::move(each.text));
        }
        log.events.clear();
        if (!late) {
            const double before = systimer_gettime();
            if (!log.changes.empty())
                log.latest = nullptr; // going on with that step would undo them
            for (const Change& each : std::exchange(log.changes, {}))
                texts.push_back(made(text_of_change(log, each)));
            const double now = systimer_gettime();
            log.next = now + (now - before) * rest;
        }
    }
    hand_over(log, std::move(texts));
    if (log.whole || !log.changes.empty())
        rescue_soon();
}

void editorlog_writewaiting() {
    main_thread_only();
    for (const auto& [document, log] : s_logs)
        write(*log);
}

void editorlog_writeall() {
    main_thread_only();
    for (const auto& [document, log] : s_logs)
        log->next = 0;
    s_ending = true; // perhaps: there may be no later
    editorlog_writewaiting();
    s_ending = false;
    writing_finish();
}

void undomanager_updatelogfile(undomanager*) {
    rescue_soon();
}

void editorlog_filechanged(_jpatcher* document) {
    main_thread_only();
    if (EditorLog* const log = log_of((jpatchercontroller*)document->controller)) {
        log->filechanged = true;
        rescue_soon();
    }
}

void editorlog_willsave(_jpatcher* document) {
    main_thread_only();
    EditorLog* const log = log_of((jpatchercontroller*)document->controller);
    if (!log || !log->begun)
        return;
    _dictionary* const replaced = new_record();
    if (replaced)
        append_stamp(replaced, filestamp(document->filename->name, (t_pathid)document->path));
    hand_over(*log, {made(text_of({"", "saving", nullptr, nullptr}, replaced))});
    writing_finish();
}

void editorlog_notsaved(_jpatcher* document) {
    main_thread_only();
    EditorLog* const log = log_of((jpatchercontroller*)document->controller);
    if (!log || !log->begun)
        return;
    hand_over(*log, {made(text_of({"", "notsaved", nullptr, nullptr}, nullptr))});
    rescue_soon(); // the log's disk may be full, too
}

void editorlog_saved(_jpatcher* document) {
    main_thread_only();
    auto* const x = (jpatchercontroller*)document->controller;
    if (!x)
        return;
    if (EditorLog* const log = log_of(x))
        log->disregarded = log->missed = false;
    jpatchercontroller_deletelogfile(x, 1);
}

void editorlog_disregarded(_jpatcher* document) {
    main_thread_only();
    EditorLog* const log = log_of((jpatchercontroller*)document->controller);
    if (log && (log->begun || !log->events.empty() || !log->changes.empty() || log->whole))
        log->disregarded = true;
}

// --- After a crash

namespace {

using Record = Owned<_dictionary>;

// Reads the records of a log one after the other.
class LogReader {
public:
    explicit LogReader(const std::string& place) {
        std::error_code code;
        if (!std::filesystem::is_regular_file(place, code))
            return;
        std::ifstream file(place, std::ios::binary);
        text.assign(std::istreambuf_iterator<char>(file), {});
    }
    // Null behind the last one that is whole: the program may have ended while it wrote.
    Record next() {
        const size_t start = text.find_first_not_of("\n", position);
        const char* const end =
            start == text.npos ? nullptr : json_skipobject(text.c_str() + start);
        if (!end)
            return nullptr;
        jsonreader* const reader = jsonreader_new();
        atom result{};
        if (reader) {
            jsonreader_parse_len(reader, text.c_str() + start, end - text.c_str() - (long)start,
                                 &result);
            object_free(reader);
        }
        Record found((_dictionary*)atom_getobjclass(&result, "dictionary"_sym));
        if (found)
            position = (size_t)(end - text.c_str());
        return found;
    }
    size_t getPosition() const { return position; } // behind the last one that was read

private:
    std::string text;
    size_t position = 0;
};

} // namespace

static void put(undomanager* x, _linklist* stack, undoable_command* command) {
    command->serialnumber = ++x->serialnumber;
    linklist_insertindex(stack, command, 0);
}

static void do_told(undomanager* x, undoable_command* step) {
    linklist_clear(x->redostack);
    put(x, x->redostack, step);
    s_telling = true;
    undomanager_redo(x);
    s_telling = false;
}

static undoable_command* step_in(_dictionary* record, symbol* what, undomanager* x) {
    void* step = nullptr;
    return dictionary_getdictionary(record, what, &step)
               ? nullptr
               : undoable_command_new_fromdictionary((_dictionary*)step, x->owner);
}

static void change_box(_jpatcher* x, _dictionary* boxes) {
    long count = 0;
    atom* records = nullptr;
    void* box = nullptr;
    symbol* id = nullptr;
    if (dictionary_getatoms(boxes, "boxes"_sym, &count, &records) || count != 1 ||
        !atomisdictionary(records) ||
        dictionary_getdictionary((_dictionary*)records->value.as_obj, "box"_sym, &box) ||
        dictionary_getsym((_dictionary*)box, "id"_sym, &id) || !jpatcher_getboxfromid(x, id))
        return;
    atom atoms[2];
    atom_setobj(atoms, boxes);
    atom_setsym(atoms + 1, id);
    auto* const controller = (jpatchercontroller*)x->controller;
    ++controller->undo->insideundo; // it is no step
    RegroupBoxes groups(controller, 1, atoms + 1);
    jpatcher_replace(x, "replace"_sym, 2, atoms);
    groups.regroup();
    --controller->undo->insideundo;
    controller->contentschanged = true;
}

static void do_again(_jpatcher* document, _dictionary* record) {
    symbol* path = ps_;
    dictionary_getsym(record, "in"_sym, &path);
    _jpatcher* const patcher = patcher_at(document, path->name);
    if (!patcher)
        return;
    const WalkedPatcher walked(patcher);
    undomanager* const x = ((jpatchercontroller*)patcher->controller)->undo;
    const bool outer = std::exchange(s_telling, false); // a part with a log of its own came back
    x->insideload = 1;
    void *boxes = nullptr, *steps = nullptr;
    if (undoable_command* const step = step_in(record, "do"_sym, x)) {
        do_told(x, step);
    } else if (undoable_command* const more = step_in(record, "again"_sym, x)) {
        undomanager_undo(x);
        do_told(x, more);
    } else if (!dictionary_getdictionary(record, "steps"_sym, &steps)) {
        undomanager_fromdictionary(x, (_dictionary*)steps);
        mark_steps(x, *s_replayed);
    } else if (dictionary_hasentry(record, "undo"_sym)) {
        if (undoable_command* const old = step_in(record, "undo"_sym, x)) {
            // The saved patcher holds it. Without it, this one is older.
            old->serialnumber = undomanager_topserialnumber(x);
            if (!x->undostack->count)
                --x->savedserialnumber;
            linklist_insertindex(x->undostack, old, 0);
        }
        undomanager_undo(x);
    } else if (dictionary_hasentry(record, "redo"_sym)) {
        if (undoable_command* const old = step_in(record, "redo"_sym, x))
            put(x, x->redostack, old);
        undomanager_redo(x);
    } else if (!dictionary_getdictionary(record, "box"_sym, &boxes)) {
        change_box(patcher, (_dictionary*)boxes);
    }
    if (walked.there())
        x->insideload = 0;
    s_telling = outer;
}

static std::string place_of_log(const char* name) {
    main_thread_only();
    char place[PATH_NAME_SIZE] = "";
    const short folder = jpatchercontroller_geteditorlogspath();
    return folder && *name && !strchr(name, '/') && !path_toabsolutesystempath(folder, name, place)
               ? place
               : "";
}

// The document's "file", or its "folder"; or the empty symbol.
static symbol* origin_in(_dictionary* first, symbol* key) {
    void* record = nullptr;
    symbol* pathname = ps_;
    if (!dictionary_getdictionary(first, "of"_sym, &record))
        dictionary_getsym((_dictionary*)record, key, &pathname);
    return pathname;
}

t_pathid editorlog_folder(_dictionary* first) {
    const symbol* const pathname = origin_in(first, "folder"_sym);
    t_pathid folder = 0;
    char name[PATH_NAME_SIZE] = "";
    const bool found =
        *pathname->name && !path_frompathname(pathname->name, &folder, name) && !*name;
    return found ? folder : (t_pathid)0;
}

// The file was replaced after the last record: it holds all that the log tells.
static bool was_saved(_dictionary* last, const FileStamp& now) {
    return last && dictionary_hasentry(last, "saving"_sym) && now &&
           now != stamp_in(last, "saving"_sym);
}

_dictionary* editorlog_whole(const char* name) {
    LogReader reader(place_of_log(name));
    Record first = reader.next(), last;
    if (!first || !dictionary_hasentry(first.get(), "patcher"_sym))
        return nullptr;
    const symbol* const pathname = origin_in(first.get(), "file"_sym);
    if (!*pathname->name)
        return first.release();
    while (Record next = reader.next())
        last = std::move(next);
    t_pathid folder = 0;
    char file[PATH_NAME_SIZE] = "";
    const bool saved = !path_frompathname(pathname->name, &folder, file) &&
                       was_saved(last.get(), filestamp(file, folder));
    return saved ? nullptr : first.release();
}

_dictionary* editorlog_record(const char* name) {
    const Record first = LogReader(place_of_log(name)).next();
    if (!first)
        return nullptr;
    symbol* const file = origin_in(first.get(), "file"_sym);
    if (!*file->name && !dictionary_hasentry(first.get(), "patcher"_sym))
        return nullptr;
    _dictionary *const record = new_record(), *const view = new_record();
    if (!record || !view)
        return record;
    dictionary_appendsym(record, "logfilename"_sym, gensym(name));
    if (*file->name)
        dictionary_appendsym(record, "filepath"_sym, file);
    dictionary_appendlong(view, "visible"_sym, 1);
    atom only;
    atom_setobj(&only, view);
    add_records(record, "views"_sym, 1, &only);
    return record;
}

static void replay(_jpatcher* document, const std::string& place) {
    const WalkedPatcher walked(document);
    LogReader reader(place);
    const Record first = reader.next();
    std::vector<Record> records;
    while (Record next = first ? reader.next() : nullptr)
        records.push_back(std::move(next));
    std::error_code ignored;
    std::filesystem::resize_file(place, reader.getPosition(), ignored); // more follows there
    FileStamp& now = record_of<ReadFile>(document).stamp;
    _dictionary* const last = records.empty() ? nullptr : records.back().get();
    if (!first || was_saved(last, now))
        return;
    if (last && dictionary_hasentry(last, "saving"_sym)) // the program ended before it was
        editorlog_notsaved(document);
    const FileStamp before = stamp_in(first.get(), "of"_sym);
    if (before && now && now != before) {
        now = before; // saving asks
        jpatcher_error_obtrusive(
            document, document,
            str_tr("This file has changed since. Look through it before saving."), nullptr, nullptr,
            nullptr);
    }
    if (dictionary_hasentry(first.get(), "patcher"_sym))
        ((jpatchercontroller*)document->controller)->contentschanged = true;
    const t_pathid searched = path_getdefault();
    path_restoredefault(editorlog_folder(first.get()));
    for (const Record& each : records)
        if (walked.there())
            do_again(document, each.get());
    path_restoredefault(searched);
}

void undomanager_loadfromlogfile(undomanager* x) {
    main_thread_only();
    if (g_zubapp_disablecrashrecovery)
        return;
    jpatchercontroller* const controller = controller_of(x);
    if (!x->savedserialnumber)
        x->savedserialnumber = savedserial_of(x);
    x->serialnumber = std::max(x->serialnumber, savedserial_of(x));
    std::string in;
    EditorLog* const log = controller->logfolder && !x->undostack->count && !x->redostack->count
                               ? log_for(controller, in)
                               : nullptr;
    if (!log || log->document != controller)
        return;
    const WalkedPatcher walked(controller->patcher);
    log->begun = true;
    EditorLog* const outer = std::exchange(s_replayed, log);
    replay(controller->patcher, place_of(controller));
    s_replayed = outer;
    if (walked.there() && !jpatcher_getdirty(controller->patcher))
        jpatchercontroller_deletelogfile(controller, 1);
}

void jpatchercontroller_restorependingchanges(void* controller) {
    undomanager_loadfromlogfile(((jpatchercontroller*)controller)->undo);
}

static long show_restored(_jpatcher* x) {
    const auto* const controller = (jpatchercontroller*)x->controller;
    if (!controller || (!controller->contentschanged &&
                        jpatchercontroller_topserialnumber(x->controller) == x->savedserial))
        return 0;
    void* view = jpatcher_get_firstview(x);
    if (!view)
        view = object_method(x, "makeview"_sym, nullptr);
    if (view && !patcherview_get_visible(view) && g_windows.patcherview_showtab(view))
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

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

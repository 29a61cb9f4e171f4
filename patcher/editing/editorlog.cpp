#include "patcher/editing/editorlog.h"

#include "app/settings/preferences.h"
#include "files/loading/startupfiles.h"
#include "files/paths/pathfiles.h"
#include "files/paths/replacetext.h"
#include "files/paths/writingthread.h"
#include "files/types/filetype.h"
#include "kernel/checks.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/boxpath.h"
#include "patcher/boxes/passage.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/editing/boxset.h"
#include "patcher/editing/controller.h"
#include "patcher/editing/editorlog_format.h"
#include "patcher/editing/newobjects.h"
#include "patcher/editing/timespent.h"
#include "patcher/functions.h"
#include "patcher/loadbangs.h"
#include "patcher/names/monikers.h"
#include "patcher/patcher.h"
#include "patcher/records.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/saving/patcherproject.h"
#include "patcher/saving/recovery.h"
#include "patcher/saving/savedsettings.h"
#include "patcher/snapshots/snapshotlist.h"
#include "patcher/views/obtrusiveerrors.h"
#include "system/diskfile.h"
#include "system/timerthread.h"
#include "zub/atom.h"
#include "zub/dictionary.h"
#include "zub/eventcontext.h"
#include "zub/jbox.h"
#include "zub/linklist.h"
#include "zub/loader.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/systime.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <tuple>
#include <unistd.h>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

short g_editorlogs_folder;
long g_editorlogs_failure;

// --- What waits to be written

namespace {

struct Event {
    std::string in; // the ids of the boxes around the patcher
    const char* what;
    undoable_command* command; // until its text is made; or null
    LogText text;
};

struct Change { // of what a box keeps. By names: undo may make it anew
    std::string in;
    symbol* box; // empty: the patcher's settings

    bool operator==(const Change&) const = default;
};

// A box or a cord that came or went without a step, as scripts make them. By names, too.
struct Unrecorded {
    std::string in;
    symbol* box; // null: it is a cord
    CordEnd from, to;
};

// What became of the texts, on the thread that writes them.
struct Outcome {
    std::atomic<int> waiting = 0;            // texts
    std::atomic<size_t> begin = 0, more = 0; // bytes: of the first text, of all others
    std::atomic<long> failure = 0; // a code; 0: all is on the disk. Then nothing more is added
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
    std::vector<Change> values; // that nobody is asked about
    std::vector<Change> typed;  // boxes that somebody types into: no step tells of it yet
    std::vector<Unrecorded> unrecorded;
    int edited = -1;          // whether the list of open patchers says so; -1: not known
    bool kept = false;        // the file holds what makes no star, but saving would keep
    bool begun = false;       // the file holds its first record
    bool whole = false;       // the patcher has changed in a way that no step tells
    bool complete = false;    // that record holds the patcher: its file isn't needed
    bool holdsfile = false;   // ... or another one the file
    bool filechanged = false; // or is gone: the steps may build on what it no longer holds
    bool disregarded = false; // no file holds the edits, although none is left to ask about
    bool full = false;        // the disk
    bool missed = false;      // there were edits while nobody wanted a log
    double next = 0;          // nothing that takes long before this time, by steady_time
    std::shared_ptr<Outcome> outcome = std::make_shared<Outcome>();
    std::string told; // to the user, while nothing can be written; else empty
};

static std::unordered_map<const jpatchercontroller*, std::unique_ptr<EditorLog>> s_logs;
static std::unordered_map<undoable_command*, EditorLog*> s_unwritten; // steps without a text
static EditorLog* s_replayed;
static bool s_kept, s_ending, s_scripted;

static bool has_file(const _jpatcher* x) {
    return x->path && x->filename != ps_;
}

// Somebody deleted it, or its disk isn't connected any more.
static bool lacks_file(const _jpatcher* x) {
    return has_file(x) && x->path < 0 && !path_exists((t_pathid)x->path, x->filename->name);
}

// Steps build on what the patcher was made of. Somebody may have replaced that.
static bool lacks_origin(_jpatcher* x) {
    return lacks_file(x) || jpatcher_filediffers(x);
}

bool editorlog_covers(const _jpatcher* x) {
    return (x->path || (!x->box && !x->owner && !x->noedit)) && x->cansave &&
           !x->workspacedisabled &&
           !(patcher_collective(x) && single_check()); // a standalone begins anew
}

// Null for patchers of which no file or window is made.
static jpatchercontroller* document_of(const jpatchercontroller* x, std::string& in) {
    _jpatcher* p = x->patcher;
    for (; !p->path && p->box && p->box->patcher; p = (_jpatcher*)p->box->patcher)
        in.insert(0, std::string(p->box->id->name) + (in.empty() ? "" : "::"));
    return editorlog_covers(p) ? (jpatchercontroller*)p->controller : nullptr;
}

static void restart(EditorLog& log) {
    static long numbers;
    for (const Event& each : log.events)
        if (each.command)
            s_unwritten.erase(each.command);
    log.events.clear();
    log.changes.clear();
    log.values.clear();
    log.unrecorded.clear();
    log.number = ++numbers;
    log.begun = log.whole = log.complete = log.holdsfile = false;
}

static bool is_wanted() {
    return jpatchercontroller_geteditorlogspath() || g_editorlogs_failure;
}

static EditorLog* log_for(const jpatchercontroller* x, std::string& in) {
    if (!is_wanted())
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

static void make_text(Event& event) {
    if (event.text)
        return;
    if (!event.command) { // the log knows the step
        event.text = made_text(text_of_event(event.in, event.what, nullptr));
        return;
    }
    event.text = text_of_step(event.in, event.what, event.command);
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

void editorlog_willchange(undoable_command* command) {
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
        told->text += text_of_steps(in, controller->undo,
                                    [told](undoable_command* each) { return told->takes(each); });
        return 0;
    };
    jpatcher_traverse_flags(patcher, (method)tell, &told, nullptr, PT_SKIPFILES);
    return told.text;
}

static std::string text_of_change(const EditorLog& log, const Change& change, const char* what) {
    _jpatcher* const x = patcher_at(log.document->patcher, change.in);
    if (_dictionary* const settings = x && change.box == ps_ ? new_record() : nullptr) {
        jpatcher_appendsettings(x, settings);
        return text_of_event(change.in, "settings", settings);
    }
    _jbox* const box = x ? jpatcher_getboxfromid(x, change.box) : nullptr;
    if (!box)
        return "";
    // A patcher in it begins anew.
    return text_of_event(change.in, what, editorlog_recordofbox(box).release()) +
           text_of_steps(log, jpatcher_subpatcherfrombox_withindex(box, 0));
}

// What scripts made or removed in one patcher is done again as a step, but nobody can undo it.
static std::string text_of_unrecorded(const EditorLog& log, const std::string& in,
                                      const std::vector<Unrecorded>& all) {
    _jpatcher* const patcher = patcher_at(log.document->patcher, in);
    undoable_command* const command = patcher ? undoable_command_new("") : nullptr;
    if (!command)
        return "";
    auto* const x = (jpatchercontroller*)patcher->controller;
    std::unordered_set<const symbol*> known;
    std::set<std::tuple<symbol*, long, symbol*, long>> knowncords;
    std::vector<atom> boxes, cords;
    Arguments gone = Arguments().add(0L), lines;
    for (const Unrecorded& each : all)
        if (!each.box) {
            const CordEnd &from = each.from, &to = each.to;
            if (knowncords.emplace(from.box, from.port, to.box, to.port).second)
                lines.add_owned(moniker_for_cord(from, to));
        } else if (known.insert(each.box).second) {
            gone.add(each.box);
            if (_jbox* const box = jpatcher_getboxfromid(patcher, each.box))
                atom_setobj(&boxes.emplace_back(), box);
        }
    for (long i = 0; i < lines.count(); ++i) // those at the boxes come with these
        if (const auto* const line = (const _jpatchline*)object_from_atom(x, lines.data() + i);
            line && line->box1 && line->box2 && !known.contains(line->box1->id) &&
            !known.contains(line->box2->id))
            atom_setobj(&cords.emplace_back(), (void*)line);
    const auto add = [&](symbol* message, Arguments&& arguments) {
        undoable_command_add_invocation(command, command->do_list, MERGE_BYLIST,
                                        arguments.send_to(x, message), nullptr, nullptr);
    };
    if (lines.count())
        add("removelines"_sym, std::move(lines));
    if (gone.count() > 1)
        add("removeobjects"_sym, std::move(gone));
    if (!boxes.empty())
        save_boxes(x, command, command->do_list, 0, (long)boxes.size(), boxes.data());
    if (!cords.empty())
        add("newlines"_sym, describe_lines(x, (long)cords.size(), cords.data()));
    std::string text = text_of_step(in, "did", command)();
    object_free(command);
    for (const atom& each : boxes) // patchers in them begin anew
        text += text_of_steps(log, jpatcher_subpatcherfrombox_withindex(each.value.as_obj, 0));
    return text;
}

// Before what builds on it.
static void tell_unrecorded(EditorLog& log) {
    std::map<std::string, std::vector<Unrecorded>> patchers;
    for (Unrecorded& each : std::exchange(log.unrecorded, {}))
        patchers[each.in].push_back(std::move(each));
    for (const auto& [in, all] : patchers)
        log.events.push_back({"", "did", nullptr, made_text(text_of_unrecorded(log, in, all))});
    if (!patchers.empty())
        log.latest = nullptr; // going on with that step would undo them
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
            log.events.push_back({"", "box", nullptr, made_text(text_of_change(log, each, "box"))});
        else
            log.changes.push_back(each);
}

// The values that a large step has changed are told by it.
static void look_anew_after(const EditorLog& log, const undoable_command* command) {
    long arguments = 0;
    for (const linklistelem* e = command->do_list->head; e; e = e->next)
        arguments += ((const invocation*)e->thing)->count;
    if (arguments > 500)
        editorlog_stepchangedmany(log.document->patcher);
}

void editorlog_willedit(const jpatchercontroller* x) {
    main_thread_only();
    std::string in;
    EditorLog* const log = s_logs.empty() || s_replayed ? nullptr : log_for(x, in);
    if (log)
        tell_unrecorded(*log);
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
    look_anew_after(*log, command);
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
    look_anew_after(*log, command);
    if (command->category == "snapshotlist"_sym && !log->complete)
        log->whole = true; // it knows them by IDs, which the file doesn't hold
    tell_unrecorded(*log);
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

static void add(std::vector<Change>& changes, Change&& now) {
    if (std::find(changes.begin(), changes.end(), now) == changes.end())
        changes.push_back(std::move(now));
}

void editorlog_contentschanged(jpatchercontroller* x, _jbox* box) {
    main_thread_only();
    std::string in;
    EditorLog* const log = log_for(x, in);
    if (!log || log == s_replayed)
        return;
    if (!box)
        log->whole = true;
    else
        add(log->changes, {in, box->id});
    rescue_soon();
}

void editorlog_typed(const jpatchercontroller* x, const _jbox* box) {
    main_thread_only();
    std::string in;
    EditorLog* const log = log_for(x, in);
    if (!log || log == s_replayed)
        return;
    add(log->typed, {in, box->id});
    rescue_soon();
}

// Whether a step, undo or the patcher's file tells of what comes and goes in it now.
static bool is_told(const _jpatcher* x) {
    if (Passage::road() == Road::reread)
        return true; // by the newer file of an object, which nobody edited here
    for (const _jpatcher* p = x; p; p = p->box ? (const _jpatcher*)p->box->patcher : nullptr) {
        const auto* const controller = (const jpatchercontroller*)p->controller;
        if (!controller || p->freeing || is_replaying(controller) ||
            (controller->command && !s_scripted))
            return true;
        if (p->path)
            return p->box && !p->editedabstraction; // its file stays as it is
    }
    return jpatcher_loading_eventcontext();
}

static void note(_jpatcher* x, Unrecorded&& what) {
    if (!g_editorlogs_folder || g_loader_inlowload || s_replayed || is_told(x))
        return;
    EditorLog* const log = log_for((const jpatchercontroller*)x->controller, what.in);
    if (!log || !jpatcher_get_firstview(log->document->patcher)) // nobody would bring it back
        return;
    log->kept = true;
    log->unrecorded.push_back(std::move(what));
    rescue_soon();
}

void editorlog_boxlinked(_jpatcher* x, const _jbox* box) {
    if (box->id && *box->id->name)
        note(x, {"", box->id, {}, {}});
}

void editorlog_cordlinked(_jpatcher* x, const _jpatchline* line) {
    if (line->box1 && line->box2)
        note(x, {"",
                 nullptr,
                 {line->box1->id, line->outletnum, {}},
                 {line->box2->id, line->inletnum, {}}});
}

void editorlog_documentchanged(_jpatcher* x) {
    main_thread_only();
    std::string in;
    const bool told = !g_editorlogs_folder || g_loader_inlowload || s_replayed || is_told(x);
    EditorLog* const log = told ? nullptr : log_for((const jpatchercontroller*)x->controller, in);
    if (!log || !jpatcher_get_firstview(log->document->patcher))
        return;
    log->whole = log->kept = true;
    rescue_soon();
}

Scripted::Scripted() : outer(std::exchange(s_scripted, true)) {
}

Scripted::~Scripted() {
    s_scripted = outer;
}

void editorlog_valuechanged(jpatchercontroller* x, const _jbox* box) {
    main_thread_only();
    std::string in;
    EditorLog* const log = log_for(x, in);
    if (!log || log == s_replayed)
        return;
    add(log->values, {in, box ? box->id : ps_});
    const _jpatcher* const document = log->document->patcher;
    log->kept |= document->box && !document->editedabstraction; // no survey of its own compares it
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

// 0, or why there is none.
static long create_file(jpatchercontroller* x) {
    if (x->logfolder || !jpatchercontroller_geteditorlogspath())
        return x->logfolder ? 0 : g_editorlogs_failure;
    datetime now;
    systime_datetime(&now);
    char date[64];
    snprintf(date, sizeof date, "stack-%d-%.2d-%.2d_%.2d-%.2d-%.2d", now.year, now.month, now.day,
             now.hour, now.minute, now.second);
    static auto& s_date = *new std::string;
    static int s_next; // many copies of a part may change at once
    if (std::exchange(s_date, date) != date)
        s_next = 0;
    // Another program may take the same name at the same time.
    for (;;) {
        const int i = s_next++;
        take_file(x, date + (i ? "[" + std::to_string(i) + "]" : std::string()) + ".log");
        const int made = open(place_of(x).c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
        if (made >= 0) {
            close(made);
            tell_workspace(x);
            return 0;
        }
        if (const int reason = errno; reason != EEXIST) {
            x->logfolder = 0;
            *x->logname = 0;
            return disk_error(reason);
        }
    }
}

void jpatchercontroller_createlogfile(void* controller) {
    create_file((jpatchercontroller*)controller);
}

void jpatchercontroller_setlogfilename(void* controller, const char* name) {
    const short folder = jpatchercontroller_geteditorlogspath();
    if (folder && !strchr(name, '/') && path_exists(folder, name))
        take_file((jpatchercontroller*)controller, name);
}

std::string editorlog_warning(long code) {
    return std::string(str_tr("A crash would take the unsaved edits, as they can't be logged")) +
           disk_reason(code);
}

// Edits that a crash would take are told once, where somebody sees it, until they are kept again.
static void tell_failure(EditorLog& log, long code) {
    _jpatcher* const x = log.document->patcher;
    if (!code && !log.told.empty())
        jpatcher_withdraw(x, std::exchange(log.told, "").c_str());
    if (!code || !log.told.empty())
        return;
    log.told = editorlog_warning(code);
    jpatcher_warning(x, x, log.told.c_str());
}

static bool s_spares;
static auto& s_spared = *new std::set<std::string>; // their names

SparedLogs::SparedLogs() : outer(std::exchange(s_spares, true)) {
    main_thread_only();
}

SparedLogs::~SparedLogs() {
    s_spares = outer;
    if (outer)
        return;
    std::set<std::string> unused = std::exchange(s_spared, {});
    if (!unused.empty())
        jpatcher_each([&unused](_jpatcher* x) {
            if (const auto* const controller = (const jpatchercontroller*)x->controller)
                unused.erase(controller->logname);
        });
    char place[PATH_NAME_SIZE] = "";
    for (const std::string& each : unused)
        if (!s_kept && !path_toabsolutesystempath(g_editorlogs_folder, each.c_str(), place))
            writing_add([gone = std::string(place)] { unlink(gone.c_str()); });
}

void jpatchercontroller_deletelogfile(void* controller, long notify) {
    auto* const x = (jpatchercontroller*)controller;
    if (EditorLog* const log = log_of(x)) {
        restart(*log);
        log->kept = false;
        log->outcome = std::make_shared<Outcome>();
        tell_failure(*log, 0);
    }
    if (!x->logfolder)
        return;
    if (s_spares)
        s_spared.insert(x->logname);
    else if (!s_kept)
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

static void hand_over(EditorLog& log, std::vector<LogText> texts) {
    const bool first = !std::exchange(log.begun, true);
    const jpatchercontroller* const x = log.document;
    ++log.outcome->waiting;
    // Many parts that nobody edits may play at once: their values needn't outlast a power cut.
    const _jpatcher* const document = x->patcher;
    const bool syncs = !document->box || document->editedabstraction;
    writing_add([first, syncs, texts = std::move(texts), place = place_of(x), outcome = log.outcome,
                 folder = x->logfolder, name = std::string(x->logname)] {
        std::string all;
        for (const LogText& each : texts)
            all += each();
        const auto write = [&all, syncs](int file) -> long {
            size_t written = 0;
            const off_t end = lseek(file, 0, SEEK_END);
            const long code = disk_write(file, all.data(), all.size(), (uint64_t)end, &written);
            return code ? code : written != all.size() || (syncs && fdatasync(file)) ? -1 : 0;
        };
        long code = first ? 0 : (long)outcome->failure;
        if (first) {
            code = path_replacecontent(name.c_str(), folder, filetype("JSON"), write);
        } else if (code) { // what follows builds on what is missing
        } else if (const int file = open(place.c_str(), O_WRONLY | O_CLOEXEC); file >= 0) {
            code = write(file);
            close(file);
        } else {
            code = disk_error(errno);
        }
        (first ? outcome->begin : outcome->more) += all.size();
        const bool news = outcome->failure.exchange(code) != code;
        --outcome->waiting;
        if (news)
            rescue_soon();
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
    if (has_file(x) && !lacks_file(x) && !editorlog_hasedits(x))
        dictionary_appendlong(record, "clean"_sym, 1);
    add_record(first, "of"_sym, record);
}

// Controls that show what came to them while the patcher began. The record doesn't hold that, as
// files don't: it comes to them again.
static void append_begun(const EditorLog& log, _dictionary* first) {
    std::vector<atom> all; // by pairs: where, and which
    for (const auto& [patcher, id] : editorlog_boxes(log.document->patcher)) {
        _jpatcher* const x = jpatcher_frompatcherid(patcher);
        _jbox* const box = x ? jpatcher_getboxfromid(x, id) : nullptr;
        if (!box || !loadbang_iscontrol(box) ||
            text_of_value(box, false) == text_of_value(box, true))
            continue;
        std::string in;
        document_of((const jpatchercontroller*)x->controller, in);
        atom_setsym(&all.emplace_back(), gensym(in.c_str()));
        atom_setsym(&all.emplace_back(), id);
    }
    if (!all.empty())
        dictionary_appendatoms(first, "begun"_sym, (long)all.size(), all.data());
}

static std::string whole_text(EditorLog& log) {
    const double before = time_spent();
    _dictionary* const d = dictionary_new();
    if (d) {
        const WithSnapshotIds ids;
        eventcontext_begin(EVENTCONTEXT_SAVING, EVENTVARIANT_LOG, nullptr, nullptr);
        jpatcher_appendtodictionary(log.document->patcher, d);
        eventcontext_end();
        append_origin(log, d);
        if (_dictionary* const origin = dictionary_in(d, "of"_sym))
            append_begun(log, origin);
    }
    std::string text = text_of_record(d) + text_of_steps(log, log.document->patcher);
    log.next = steady_time() + rest_after(time_spent() - before);
    return text;
}

// A log that begins anew has to tell again what is being typed.
static void note_typed(EditorLog& log) {
    const auto look = +[](_jpatcher* x, EditorLog* log) -> long {
        const auto* const controller = (const jpatchercontroller*)x->controller;
        std::string in;
        if (const _jbox* const box = controller ? typed_box(controller) : nullptr;
            box && document_of(controller, in) == log->document)
            add(log->typed, {in, box->id});
        return 0;
    };
    jpatcher_traverse_flags(log.document->patcher, (method)look, &log, nullptr, PT_SKIPFILES);
}

bool editorlog_isamidstep(_jpatcher* document) {
    bool found = false;
    const auto look = +[](_jpatcher* x, bool* amid) -> long {
        *amid |= x->controller && ((jpatchercontroller*)x->controller)->command;
        return 0;
    };
    jpatcher_traverse(document, (method)look, &found, nullptr);
    return found;
}

static bool has_room(const EditorLog& log) {
    char folder[PATH_NAME_SIZE] = "";
    std::error_code code;
    constexpr size_t more = 1 << 20;
    return path_toabsolutesystempath(g_editorlogs_folder, "", folder) ||
           std::filesystem::space(folder, code).available >
               log.outcome->begin + log.outcome->more + more;
}

// Nothing once a step tells of it.
static std::string text_of_typing(const EditorLog& log, const Change& change) {
    const _jpatcher* const x = patcher_at(log.document->patcher, change.in);
    const auto* const controller = x ? (const jpatchercontroller*)x->controller : nullptr;
    _jbox* const box = controller ? typed_box(controller) : nullptr;
    if (!box || box->id != change.box)
        return "";
    if (!holds_object(box))
        return text_of_change(log, change, "box");
    _dictionary* const typed = new_record();
    if (typed) {
        dictionary_appendsym(typed, "id"_sym, box->id);
        dictionary_appendstring(typed, "text"_sym, is_typed(controller) ? text_typed(box) : "");
    }
    return text_of_event(change.in, "typed", typed);
}

// The file on which the steps build, unless somebody has replaced it already.
static LogText text_of_file(_jpatcher* x) {
    char place[PATH_NAME_SIZE] = "";
    if (path_toabsolutesystempath((t_pathid)x->path, x->filename->name, place))
        return made_text("");
    return [place = std::string(place), stamp = peek_record<ReadFile>(x).stamp]() -> std::string {
        if (!stamp || filestamp(place) != stamp)
            return "";
        std::ifstream file(place, std::ios::binary);
        const std::string text(std::istreambuf_iterator<char>(file), {});
        _dictionary* const told =
            text.starts_with('{') && filestamp(place) == stamp ? new_record() : nullptr;
        if (!told)
            return "";
        dictionary_appendstring(told, "text"_sym, text.c_str());
        return text_of_event("", "builton", told);
    };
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
    if (!log.complete && looks && lacks_origin(x->patcher))
        log.whole = true;
    constexpr size_t much = 4 << 20;
    log.whole |= log.outcome->more > much + 2 * log.outcome->begin; // as values change for hours
    const long failure = log.outcome->waiting ? 0 : (long)log.outcome->failure;
    if (!log.outcome->waiting)
        tell_failure(log, failure);
    const bool waits = !log.events.empty() || !log.changes.empty() || !log.unrecorded.empty() ||
                       !log.values.empty() || !log.typed.empty() || log.whole || failure;
    if (!waits && !x->logfolder)
        return;
    const bool wanted = log.disregarded || log.kept || jpatcher_getdirty(x->patcher) ||
                        editorlog_valuesdiffer(x->patcher);
    if (!wanted || g_zubapp_disablecrashrecovery || !is_wanted()) {
        jpatchercontroller_deletelogfile(x, 1);
        log.typed.clear();
        return;
    }
    if (!waits)
        return;
    // The disk is slow: later values will take the place of these.
    if (log.outcome->waiting && !s_ending && !log.whole && log.events.empty() &&
        log.changes.empty() && log.unrecorded.empty() && log.typed.empty())
        return rescue_soon();
    if (const int edited = editorlog_hasedits(x->patcher);
        std::exchange(log.edited, edited) != edited)
        tell_workspace(x);
    const bool full = failure == DISK_FULL && !has_room(log);
    const bool room = std::exchange(log.full, full) && !full; // somebody has made some
    const bool late = steady_time() < log.next && !room;
    if (full || (failure && late))
        return rescue_soon();
    if (const long code = create_file(x)) {
        log.outcome->failure = code;
        tell_failure(log, code);
        return rescue_soon();
    }
    log.whole |= !log.begun && lacks_origin(x->patcher);
    std::vector<LogText> texts;
    if (failure || (log.whole && !late) || (!log.begun && !has_file(x->patcher))) {
        if (!s_ending && editorlog_isamidstep(x->patcher))
            return rescue_soon();
        if (log.whole || !log.changes.empty())
            log.latest = nullptr; // going on with that step would undo what this holds
        restart(log);
        log.outcome = std::make_shared<Outcome>();
        log.outcome->failure = failure; // until this is written
        texts.push_back(made_text(whole_text(log)));
        log.complete = true;
        note_typed(log);
        for (const Change& each : std::exchange(log.typed, {}))
            texts.push_back(made_text(text_of_typing(log, each)));
    } else {
        if (!log.begun) {
            _dictionary* const first = new_record();
            if (first)
                append_origin(log, first);
            texts.push_back(made_text(text_of_record(first)));
        }
        // Not of the many parts that only play: what came to them goes when their files change.
        if (const _jpatcher* const document = x->patcher;
            !log.complete && has_file(document) && document->path < 0 &&
            (!document->box || document->editedabstraction) && !std::exchange(log.holdsfile, true))
            texts.push_back(text_of_file(x->patcher));
        const double before = time_spent();
        // A box that is being dragged may go back, and nothing would tell that.
        const bool holds = late || (!s_ending && editorlog_isamidstep(x->patcher));
        if (!late)
            tell_unrecorded(log);
        for (Event& each : log.events) {
            make_text(each);
            texts.push_back(std::move(each.text));
        }
        log.events.clear();
        if (!holds) {
            if (!log.changes.empty())
                log.latest = nullptr; // going on with that step would undo them
            for (const Change& each : std::exchange(log.changes, {}))
                texts.push_back(made_text(text_of_change(log, each, "box")));
            for (const Change& each : std::exchange(log.values, {}))
                texts.push_back(made_text(text_of_change(log, each, "value")));
        }
        if (!late) {
            for (const Change& each : std::exchange(log.typed, {}))
                texts.push_back(made_text(text_of_typing(log, each)));
            log.next = steady_time() + rest_after(time_spent() - before);
        }
    }
    hand_over(log, std::move(texts));
    if (log.whole || !log.changes.empty() || !log.unrecorded.empty() || !log.values.empty() ||
        !log.typed.empty())
        rescue_soon();
}

void editorlog_writewaiting() {
    main_thread_only();
    if (g_editorlogs_folder && !g_zubapp_disablecrashrecovery)
        editorlog_survey(s_ending);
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

long editorlog_failures(long* code) {
    main_thread_only();
    long count = 0;
    for (const auto& [document, log] : s_logs)
        if (const long failure = log->outcome->failure) {
            ++count;
            *code = failure;
        }
    return count;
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

// Others with edits may have been made of the same file: their steps build on what it holds until
// now.
static void write_others(const _jpatcher* document) {
    std::vector<EditorLog*> others;
    for (const auto& [controller, log] : s_logs)
        if (const _jpatcher* const x = controller->patcher;
            x != document && !log->complete && x->path == document->path &&
            x->filename == document->filename && (!x->box || x->editedabstraction) &&
            (log->begun || !log->events.empty()))
            others.push_back(log.get());
    for (EditorLog* const each : others) {
        each->whole = true;
        each->next = 0;
        write(*each);
    }
    if (!others.empty())
        writing_finish();
}

void editorlog_willsave(_jpatcher* document) {
    main_thread_only();
    write_others(document);
    EditorLog* const log = log_of((jpatchercontroller*)document->controller);
    if (!log || !log->begun)
        return;
    _dictionary* const replaced = new_record();
    if (replaced)
        append_stamp(replaced, filestamp(document->filename->name, (t_pathid)document->path));
    hand_over(*log, {made_text(text_of_event("", "saving", replaced))});
    writing_finish();
}

void editorlog_notsaved(_jpatcher* document) {
    main_thread_only();
    EditorLog* const log = log_of((jpatchercontroller*)document->controller);
    if (!log || !log->begun)
        return;
    hand_over(*log, {made_text(text_of_event("", "notsaved", nullptr))});
    rescue_soon(); // the log's disk may be full, too
}

void editorlog_saved(_jpatcher* document) {
    main_thread_only();
    auto* const x = (jpatchercontroller*)document->controller;
    if (!x)
        return;
    if (EditorLog* const log = log_of(x))
        log->disregarded = log->missed = false;
    editorlog_surveyanew(document);
    jpatchercontroller_deletelogfile(x, 1);
    if (EditorLog* const log = log_of(x)) {
        note_typed(*log);
        if (!log->typed.empty())
            rescue_soon();
    }
    if (!document->box ||
        !jpatcher_getdirty(jpatcher_get_toppatcher(document))) // whose window it is
        jpatcher_withdraw(document, restored_notice);
}

void editorlog_disregarded(_jpatcher* document) {
    main_thread_only();
    EditorLog* const log = log_of((jpatchercontroller*)document->controller);
    if (log && (log->begun || !log->events.empty() || !log->changes.empty() || log->whole))
        log->disregarded = true;
}

bool editorlog_hasedits(_jpatcher* document) {
    main_thread_only();
    const EditorLog* const log = log_of((jpatchercontroller*)document->controller);
    return jpatcher_getdirty(document) || (log && log->disregarded);
}

ReadingLog::ReadingLog(jpatchercontroller* x) : before(s_replayed) {
    std::string in;
    log = log_for(x, in);
    if (log && log->document != x)
        log = nullptr;
    if (!log)
        return;
    log->begun = true;
    s_replayed = log;
}

ReadingLog::~ReadingLog() {
    s_replayed = before;
}

void ReadingLog::holdsFile() const {
    log->holdsfile = true;
}

void ReadingLog::keep() const {
    log->kept = true;
}

bool ReadingLog::isKept() const {
    return log->kept;
}

void ReadingLog::holds(const undomanager* x) const {
    for (const _linklist* const stack : {x->undostack, x->redostack})
        for (const linklistelem* e = stack->head; e; e = e->next)
            ((undoable_command*)e->thing)->log = log->number;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

#include "patcher/saving/recovery.h"

#include "app/settings/preferences.h"
#include "files/loading/startupfiles.h"
#include "files/paths/filestamp.h"
#include "files/paths/pathname.h"
#include "files/paths/pathobject.h"
#include "files/paths/replacetext.h"
#include "files/paths/writingthread.h"
#include "files/types/filetype.h"
#include "files/userfolders/preferencefolder.h"
#include "kernel/checks.h"
#include "kernel/containers/dictionary_files.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/text/wholechars.h"
#include "kernel/upcalls.h"
#include "patcher/boxes/patcherinbox.h"
#include "patcher/editing/editorlog.h"
#include "patcher/editing/editorlog_format.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "patcher/saving/openeditors.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/saving/patcherproject.h"
#include "patcher/saving/recoveryrecords.h"
#include "patcher/saving/workspace.h"
#include "patcher/views/activewindow.h"
#include "patcher/views/obtrusiveerrors.h"
#include "platform/bundle.h"
#include "platform/desktop.h"
#include "system/diskfile.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/jpatcher.h"
#include "zub/jpatchercontroller.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/preferences.h"
#include "zub/qelem.h"
#include "zub/quit.h"
#include "zub/sysmem.h"
#include "zub/translation.h"
#include "zub/window.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <fcntl.h>
#include <filesystem>
#include <set>
#include <string>
#include <string_view>
#include <sys/file.h>
#include <sys/stat.h>
#include <system_error>
#include <unistd.h>
#include <utility>
#include <vector>

extern short g_editorlogs_folder;

namespace {

namespace fs = std::filesystem;

constexpr double delay = 500; // ms between a change and its record

// The files of one program: "session-PROCESS.lock", which it holds locked as long as it lives,
// "session-PROCESS.list" and, once somebody tries to bring it back, "session-PROCESS.tried".
struct Session {
    fs::path stem;
    int lock = -1;
    _dictionary* list = nullptr;

    fs::path file(const char* suffix) const { return stem.string() + suffix; }
    bool take() {
        lock = open(file(".lock").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
        if (lock >= 0 && !flock(lock, LOCK_EX | LOCK_NB))
            return true;
        release();
        return false;
    }
    void release() {
        if (lock >= 0)
            close(std::exchange(lock, -1));
    }
    void remove() { // the lock last: without it nobody looks for the others
        std::error_code ignored;
        for (const char* const suffix : {".list", ".tried", ".lock"})
            fs::remove(file(suffix), ignored);
        release();
    }
};

Session s_own;
sysqelem* s_queue;           // it also runs while a message is paused
std::string s_written;       // the list as it is on the disk
std::atomic<long> s_failure; // ... or would be, but for this code
bool s_changed, s_kept, s_ended;
bool s_ending;            // as somebody ends the program from outside, or the display is gone
void* s_front;            // the window, by its address only
bool s_sounded, s_silent; // the list says so; the windows say that nothing does any more
constexpr char s_reopened[] = "open.json"; // the list for rescue_reopen
_dictionary* s_open;                       // ... once Zub quits

// 0 when it can't be made, as on a full disk. Standalones have folders of their own within it: what
// others left isn't theirs to offer.
t_pathid rescue_folder(char* place) {
    t_pathid settings = 0, folder = 0;
    long code = preferences_path(nullptr, 1, &settings);
    if (!code)
        code = preferences_subpath("Recovered Edits", settings, 1, &folder);
    if (char name[FILE_NAME_SIZE]; !code && single_check()) {
        single_filename(name);
        code = preferences_subpath(name, folder, 1, &folder);
    }
    if (!code)
        code = path_toabsolutesystempath(folder, "", place);
    g_editorlogs_failure = code;
    return code ? (t_pathid)0 : folder;
}

// Processes of the same number may have left files, or live in another container.
bool begin_session(const fs::path& folder) {
    std::error_code ignored;
    for (int i = 1; i <= 100; ++i) {
        s_own.stem = folder / ("session-" + std::to_string(getpid()) +
                               (i > 1 ? "-" + std::to_string(i) : std::string()));
        if (!fs::exists(s_own.file(".lock"), ignored) && s_own.take())
            return true;
    }
    return false;
}

// --- The list

// Zub says that it quits while it still asks about edits, and until somebody cancels that. The
// records leave out what is asked about then, but the program may be killed meanwhile.
class AsIfItStayed {
public:
    AsIfItStayed() : quitting(zub ? object_attr_getchar(zub, "quitting"_sym) : (char)0) {
        if (quitting)
            object_attr_setchar(zub, "quitting"_sym, 0);
    }
    ~AsIfItStayed() {
        if (quitting)
            object_attr_setchar(zub, "quitting"_sym, quitting);
    }

private:
    void* const zub = "zub"_sym->thing;
    const char quitting;
};

// The switch of the sound.
bool sounds() {
    void* const dsp = "dsp"_sym->thing;
    return dsp && object_attr_getlong(dsp, "attr_dspstate"_sym);
}

// Its patchers can't be edited, but open again.
bool is_incollective(const _jpatcher* x) {
    return x->path > 0 && patcher_collective(x) && !x->workspacedisabled;
}

bool is_listed(const _jpatcher* x) {
    return !x->box && (editorlog_covers(x) || is_incollective(x));
}

// As they were opened.
_dictionary* list_patchers(bool (*wanted)(_jpatcher*)) {
    std::vector<symbol*> ids;
    jpatcher_each([&](_jpatcher* x) {
        if (is_listed(x) && wanted(x))
            ids.push_back(x->patcherid);
    });
    std::sort(ids.begin(), ids.end(), [](const symbol* a, const symbol* b) { // they end in numbers
        const std::string_view left = a->name, right = b->name;
        return left.size() != right.size() ? left.size() < right.size() : left < right;
    });
    _dictionary* const list = new_record();
    std::vector<atom> records;
    for (symbol* const id : ids) {
        _jpatcher* const x = jpatcher_frompatcherid(id);
        _dictionary* const record = x ? new_record() : nullptr;
        if (!record)
            continue;
        jpatcher_getzubworkspacedata(x, record);
        if (dictionary_getentrycount(record))
            atom_setobj(&records.emplace_back(), record);
        else
            object_free(record);
    }
    if (list && !records.empty())
        add_records(list, "patchers"_sym, (long)records.size(), records.data());
    return list;
}

_dictionary* make_list() {
    const AsIfItStayed stays;
    _dictionary* const list = list_patchers([](_jpatcher*) { return true; });
    if (list)
        openeditors_append(nullptr, list);
    if (list && s_ending)
        dictionary_appendlong(list, "ending"_sym, 1);
    if (list && sounds())
        dictionary_appendlong(list, "sounds"_sym, 1);
    return list;
}

// Not help, lessons and examples, which come with the program.
bool is_users_file(_jpatcher* x) {
    char folder[PATH_NAME_SIZE] = "";
    return x->path && !path_toabsolutesystempath(x->path, "", folder) &&
           !std::string_view(folder).starts_with(bundle_resources(bundle_main()));
}

// The files of those whose windows are open.
std::vector<atom> open_projects() {
    std::vector<atom> files;
    jpatcher_each([&](_jpatcher* x) {
        void* const view = jpatcher_get_firstview(x);
        void* const owner = view ? object_attr_getobj(view, "owner"_sym) : nullptr;
        if (owner && object_classname(owner) == "project"_sym)
            atom_setsym(&files.emplace_back(), object_attr_getsym(owner, "filepath"_sym));
    });
    return files;
}

void write_list() {
    if (!g_editorlogs_folder) {
        s_failure = g_editorlogs_failure;
        return;
    }
    _dictionary* const list = make_list();
    sysmem_handle text = nullptr;
    const bool made = list && !dictionary_serializeblob(list, &text) && text;
    if (list)
        object_free(list);
    if (!made)
        return;
    const std::string now = *text;
    sysmem_freehandle(text);
    if (!s_failure && now == s_written)
        return;
    s_written = now;
    writing_add([now, name = s_own.file(".list").filename().string(),
                 folder = g_editorlogs_folder] {
        const sysmem_handle copy = sysmem_newhandle(now.size());
        bool created = false;
        if (copy)
            std::copy(now.begin(), now.end(), *copy);
        s_failure =
            copy ? replace_textfile(name.c_str(), folder, filetype("JSON"), copy, TEXT_LF, &created)
                 : -1;
        if (copy)
            sysmem_freehandle(copy);
    });
}

// It stays off after a crash, until somebody wants to hear it: each window says so.
void tell_silence(bool silent) {
    const char* const text = str_tr("Audio is off now. \"Audio On\" starts it again.");
    jpatcher_each([=](_jpatcher* x) {
        if (!silent && x->obtrusiveerrors)
            jpatcher_withdraw(x, text);
        else if (silent && is_listed(x) && jpatcher_getview(x, GETVIEW_VISIBLE | GETVIEW_FRAMED))
            jpatcher_warning(x, x, text);
    });
    s_silent = silent;
}

void write_waiting() {
    if (s_ended || s_kept) // what closes now comes back
        return;
    const bool on = sounds();
    s_changed |= std::exchange(s_sounded, on) != on;
    void* const front = interface_gettopnonfloatingwindow();
    s_changed |= std::exchange(s_front, front) != front;
    if (s_silent && on)
        tell_silence(false);
    const bool wanted = !g_zubapp_disablecrashrecovery;
    if (char place[PATH_NAME_SIZE]; wanted && g_editorlogs_failure) {
        g_editorlogs_folder = rescue_folder(place);
        s_changed = s_changed || (g_editorlogs_folder && begin_session(place));
    }
    editorlog_writewaiting();
    openeditors_tellfailure(wanted ? (long)s_failure : 0);
    if ((std::exchange(s_changed, false) || s_failure) && wanted)
        write_list();
    rescue_soon(); // values change without telling anybody
}

// --- What earlier programs left

std::vector<_dictionary*> patchers_of(const Session& session) {
    return dictionaries_in(session.list, "patchers"_sym);
}

std::vector<_dictionary*> texts_of(const Session& session) {
    return dictionaries_in(session.list, "texts"_sym);
}

bool has_text(_dictionary* d, symbol* key) {
    symbol* text = ps_;
    dictionary_getsym(d, key, &text);
    return text && *text->name;
}

// The program may have ended between deleting it, as the user gave the edits up, and the next list.
bool has_log(_dictionary* d) {
    symbol* name = ps_;
    dictionary_getsym(d, "logfilename"_sym, &name);
    return *name->name && path_exists(g_editorlogs_folder, name->name);
}

// Nobody would have been asked to save what objects changed by themselves.
bool has_star(_dictionary* d) {
    return has_log(d) && !dictionary_hasentry(d, "clean"_sym);
}

// Whether there were unsaved edits in it or in a patcher inside.
bool has_edits(_dictionary* d, bool (*has)(_dictionary*) = has_log) {
    if (has(d) || dictionary_hasentry(d, "texts"_sym) || dictionary_hasentry(d, "pages"_sym))
        return true;
    _dictionary* const all = dictionary_in(d, "subpatchers"_sym);
    const std::vector<symbol*> keys = keys_of(all);
    return std::any_of(keys.begin(), keys.end(), [=](symbol* key) {
        _dictionary* const entry = dictionary_in(all, key);
        return entry && has(entry);
    });
}

std::string name_of(_dictionary* d) {
    symbol* name = nullptr;
    for (symbol* const key : {"filepath"_sym, "name"_sym, "title"_sym})
        if (!dictionary_getsym(d, key, &name) && name && *name->name)
            return fs::path(name->name).filename().string();
    return str_tr("Untitled");
}

void collect_logs(_dictionary* record, std::vector<std::string>& names) {
    symbol* name = ps_;
    dictionary_getsym(record, "logfilename"_sym, &name);
    names.emplace_back(name->name);
    _dictionary* const inner = dictionary_in(record, "subpatchers"_sym);
    for (symbol* const key : keys_of(inner))
        if (_dictionary* const entry = dictionary_in(inner, key))
            collect_logs(entry, names);
}

// The list may be older than the log, which began anew when the patcher was saved.
_dictionary* patcher_of_log(const std::vector<Session>& known, _dictionary* record) {
    symbol* const file = text_at(record, "filepath"_sym);
    for (const Session& session : known)
        for (_dictionary* const each : patchers_of(session))
            if (*file->name && text_at(each, "filepath"_sym) == file && !has_log(each))
                return each;
    return nullptr;
}

// The logs that no list names, since it couldn't be written or read, with a list of their own.
Session lost_logs(const fs::path& folder, const std::vector<Session>& known) {
    std::vector<std::string> named;
    for (const Session& session : known)
        for (_dictionary* const each : patchers_of(session))
            collect_logs(each, named);
    std::vector<fs::path> logs;
    std::error_code code;
    for (fs::directory_iterator each(folder, code), end; !code && each != end; each.increment(code))
        if (each->path().extension() == ".log" &&
            std::find(named.begin(), named.end(), each->path().filename()) == named.end())
            logs.push_back(each->path());
    std::vector<atom> records;
    for (const fs::path& each : logs) {
        _dictionary* const record = editorlog_record(each.filename().c_str());
        if (!record) {
            fs::remove(each, code);
            continue;
        }
        if (_dictionary* const patcher = patcher_of_log(known, record)) {
            dictionary_appendsym(patcher, "logfilename"_sym, gensym(each.filename().c_str()));
            object_free(record);
            continue;
        }
        atom_setobj(&records.emplace_back(), record);
        if (!has_text(record, "filepath"_sym))
            dictionary_appendsym(
                record, "name"_sym,
                gensym((jwind_getuntitledprefix() + std::to_string(records.size())).c_str()));
    }
    Session lost{folder / ("session-" + std::to_string(getpid()) + "-lost")};
    lost.list = records.empty() ? nullptr : new_record();
    if (!lost.list)
        return lost;
    add_records(lost.list, "patchers"_sym, (long)records.size(), records.data());
    if (lost.take())
        dictionary_write(lost.list, lost.file(".list").filename().c_str(), g_editorlogs_folder);
    return lost;
}

// Those whose programs have ended, now held by this one.
std::vector<Session> ended_sessions(const fs::path& folder) {
    std::vector<Session> found;
    bool others = false;
    std::error_code code;
    for (fs::directory_iterator each(folder, code), end; !code && each != end;
         each.increment(code)) {
        Session session{fs::path(each->path()).replace_extension()};
        if (each->path().extension() != ".lock" || session.stem == s_own.stem)
            continue;
        if (!session.take()) {
            others = true;
            continue;
        }
        dictionary_readunconverted(session.file(".list").filename().c_str(), g_editorlogs_folder,
                                   &session.list);
        const std::vector<_dictionary*> all = patchers_of(session);
        if (!texts_of(session).empty() || std::any_of(all.begin(), all.end(), [](_dictionary* d) {
                return has_edits(d) || has_text(d, "filepath"_sym);
            })) {
            found.push_back(session);
            continue;
        }
        if (session.list)
            object_free(session.list);
        session.remove();
    }
    if (!others) // whose logs would look just like these
        if (Session lost = lost_logs(folder, found); lost.list)
            found.push_back(lost);
    return found;
}

bool misses_file(_dictionary* d) {
    return has_edits(d) && jpatcher_restorelacksfile(d);
}

enum class Answer { restore, later, discard };

Answer ask(const std::vector<Session>& sessions) {
    std::string edited, missing;
    long count = 0;
    const auto add = [&](_dictionary* each) {
        if (++count <= 5)
            edited += (count > 1 ? ", " : "") + name_of(each);
        if (misses_file(each))
            missing += (missing.empty() ? "" : ", ") + name_of(each);
    };
    for (const Session& session : sessions) {
        for (_dictionary* const each : patchers_of(session))
            if (has_edits(each, has_star) || misses_file(each))
                add(each);
        for (_dictionary* const each : texts_of(session))
            add(each);
    }
    if (count > 5)
        edited += ", ...";
    std::string explanation =
        count ? str_tr("There were unsaved edits in: ") + edited
              : std::string(str_tr("There were no unsaved edits in the open patchers."));
    if (!missing.empty())
        explanation += str_tr(". They wait until these files are back: ") + missing;
    const bool closed = std::all_of(sessions.begin(), sessions.end(), [](const Session& each) {
        return each.list && dictionary_hasentry(each.list, "ending"_sym);
    });
    const char* const question =
        closed ? str_tr("Zub was closed before all was saved. Bring back what was open?")
               : str_tr("Zub ended unexpectedly. Bring back what was open?");
    switch (g_desktop.advise(nullptr, question, explanation.c_str(), str_tr("Bring Back"),
                             str_tr("Later"), str_tr("Discard"), 1, 1, 1)) {
    case ADVISE_FIRST:
        return Answer::restore;
    case ADVISE_THIRD:
        return Answer::discard;
    default:
        return Answer::later;
    }
}

bool always(const std::vector<Session>& sessions) {
    void* const zub = "zub"_sym->thing;
    std::error_code ignored;
    // What ended the program again while it came back is asked about.
    return zub && object_attr_getsym(zub, "crashrecovery"_sym) == "Always"_sym &&
           std::none_of(sessions.begin(), sessions.end(), [&](const Session& each) {
               return fs::exists(each.file(".tried"), ignored);
           });
}

bool lacks_file(_dictionary* d) {
    const symbol* const pathname = text_at(d, "filepath"_sym);
    t_pathid folder = 0;
    char name[PATH_NAME_SIZE];
    return *pathname->name &&
           (path_frompathname(pathname->name, &folder, name) || !path_exists(folder, name));
}

std::set<const symbol*> files_of(const Session& session) {
    std::set<const symbol*> all;
    for (_dictionary* const each : patchers_of(session))
        all.insert(text_at(each, "filepath"_sym));
    return all;
}

dev_t disk_of(const fs::path& folder) {
    struct stat status {};
    return stat(folder.c_str(), &status) ? 0 : status.st_dev;
}

// Somebody has given it another name meanwhile, or a folder around it, or its project has sorted it
// in: it is still as old and as large. So is a copy on another disk, as long as the file's own
// isn't connected, and the original of a copy that was deleted: without edits, the file has its
// name, and is none of those that were open, too.
void find_file(_dictionary* d, const std::set<const symbol*>& open) {
    std::string path, project;
    if (!lacks_file(d) || !pathname_todisk(text_at(d, "filepath"_sym)->name, path))
        return;
    FileStamp stamp = editorlog_file(text_at(d, "logfilename"_sym)->name);
    if (!stamp)
        stamp = stamp_in(d, "of"_sym);
    if (!stamp)
        return;
    const fs::path lost = path;
    const bool edited = has_edits(d);
    std::vector<std::string> found;
    const auto look_at = [&](const fs::path& file) {
        const bool may = edited ? file.extension() == lost.extension()
                                : file.filename() == lost.filename() &&
                                      !open.contains(gensym(absolute_name(file).c_str()));
        if (may && filestamp(file) == stamp)
            found.push_back(file);
    };
    std::error_code code;
    fs::path gone = lost; // the first part of its way that isn't there
    while (!fs::is_directory(gone.parent_path(), code) && gone.has_relative_path())
        gone = gone.parent_path();
    const dev_t disk = disk_of(gone.parent_path());
    for (fs::directory_iterator each(gone.parent_path(), code), end; !code && each != end;
         each.increment(code)) {
        const fs::path file =
            gone == lost ? each->path() : each->path() / lost.lexically_relative(gone);
        if (disk_of(file.parent_path()) == disk)
            look_at(file);
    }
    if (found.empty() && pathname_todisk(text_at(d, "projectfilepath"_sym)->name, project))
        for (fs::recursive_directory_iterator each(fs::path(project).parent_path(), code), end;
             !code && each != end; each.increment(code))
            look_at(each->path());
    if (found.size() == 1)
        dictionary_appendsym(d, "filepath"_sym, gensym(absolute_name(found[0]).c_str()));
}

// The edits of an abstraction within a document, as a document of their own.
_dictionary* taken_out(_dictionary* entry) {
    _dictionary* const record =
        has_log(entry) ? editorlog_record(text_at(entry, "logfilename"_sym)->name) : nullptr;
    long saved = 0;
    if (record && !dictionary_getlong(entry, "savedserialnumber"_sym, &saved))
        dictionary_appendlong(record, "savedserialnumber"_sym, saved);
    return record;
}

// Files may have another name by now, or none. An abstraction that was edited in its box comes back
// there, which may find it in another folder, but not under another name, nor without the document
// around it.
void find_files(const Session& session) {
    void* list = nullptr;
    if (session.list)
        dictionary_getatomarray(session.list, "patchers"_sym, &list);
    const std::set<const symbol*> open = files_of(session);
    for (_dictionary* const each : patchers_of(session)) {
        find_file(each, open);
        const bool gone = jpatcher_restorelacksfile(each);
        _dictionary* const inner = dictionary_in(each, "subpatchers"_sym);
        std::string taken = "/"; // what the paths of boxes in the last one begin with
        for (symbol* const key : keys_of(inner)) {
            _dictionary* const entry = dictionary_in(inner, key);
            _dictionary* const record = entry ? taken_out(entry) : nullptr;
            const bool within = std::string_view(key->name).starts_with(taken);
            if (!record)
                continue;
            const bool lacks = lacks_file(record);
            find_file(record, open);
            if (!within && (lacks ? lacks_file(record) : !gone)) {
                object_free(record);
                continue;
            }
            if (!within)
                taken = std::string(key->name) + "::";
            dictionary_deleteentry(inner, key);
            atom added;
            atom_setobj(&added, record);
            atomarray_appendatom((_atomarray*)list, &added);
        }
    }
}

// Edits whose files aren't there now, as on a disk that isn't connected, stay for the next start.
bool wait_for_files(Session& session) {
    std::vector<atom> waiting;
    for (_dictionary* const each : patchers_of(session))
        if (misses_file(each))
            if (_dictionary* const copy = dictionary_clone(each))
                atom_setobj(&waiting.emplace_back(), copy);
    if (waiting.empty())
        return false;
    if (_dictionary* const list = new_record()) {
        add_records(list, "patchers"_sym, (long)waiting.size(), waiting.data());
        if (dictionary_hasentry(session.list, "ending"_sym))
            dictionary_appendlong(list, "ending"_sym, 1);
        dictionary_write(list, session.file(".list").filename().c_str(), g_editorlogs_folder);
        object_free(list);
    }
    std::error_code ignored;
    fs::remove(session.file(".tried"), ignored);
    session.release();
    return true;
}

std::atomic<bool> s_bringsback;
bool s_opens;

// Files that were open are looked for where they lay.
class Opening {
public:
    Opening() { s_opens = true; }
    ~Opening() { s_opens = false; }
    Opening(const Opening&) = delete;
};

void bring_back(std::vector<Session>& sessions) {
    const Opening opening;
    for (const Session& session : sessions)
        find_files(session);
    const Answer answer = always(sessions) ? Answer::restore : ask(sessions);
    s_bringsback = answer == Answer::restore;
    for (Session& session : sessions) {
        if (answer == Answer::later) {
            session.release();
            continue;
        }
        if (answer == Answer::restore)
            if (const int tried = open(session.file(".tried").c_str(), O_CREAT | O_CLOEXEC, 0600);
                tried >= 0)
                close(tried);
        for (_dictionary* const each : patchers_of(session))
            jpatcher_restorefromzubworkspace(each, answer == Answer::restore);
        if (answer == Answer::restore && session.list)
            openeditors_restore(nullptr, session.list);
    }
    s_bringsback = false;
    jpatcher_frontrestored();
    if (answer == Answer::later)
        return;
    const bool sounded = std::any_of(sessions.begin(), sessions.end(), [](const Session& each) {
        return each.list && dictionary_hasentry(each.list, "sounds"_sym);
    });
    if (answer == Answer::restore && sounded && !sounds()) // unless a patcher has switched it on
        tell_silence(true);
    editorlog_writeall();
    write_list();
    writing_finish(); // from now on this program's list tells of them
    for (Session& session : sessions)
        if (answer == Answer::discard || !wait_for_files(session))
            session.remove();
}

} // namespace

bool rescue_bringsback() {
    return s_bringsback.load(std::memory_order_relaxed);
}

bool rescue_opensfiles() {
    main_thread_only();
    return s_opens;
}

void rescue_begin() {
    main_thread_only();
    char place[PATH_NAME_SIZE] = "";
    const t_pathid folder = rescue_folder(place);
    g_editorlogs_folder = folder;
    s_ended = false;
    if (!s_queue)
        s_queue = (sysqelem*)object_new("nobox"_sym, "sysqelem"_sym, nullptr, (void*)write_waiting);
    g_zubworkspace_changed = [] {
        s_changed = true;
        rescue_soon();
    };
    // First: another program that starts at the same time must see that it isn't alone.
    if (!folder || !begin_session(place))
        return;
    rescue_soon();
    std::vector<Session> sessions;
    if (!g_zubapp_disablecrashrecovery)
        sessions = ended_sessions(place);
    if (!sessions.empty()) {
        path_deletefile(s_reopened, folder);
        bring_back(sessions);
    }
    for (const Session& each : sessions)
        object_free(each.list);
}

void rescue_reopen() {
    main_thread_only();
    Session last;
    if (!g_editorlogs_folder || !path_exists(g_editorlogs_folder, s_reopened))
        return;
    dictionary_readunconverted(s_reopened, g_editorlogs_folder, &last.list);
    path_deletefile(s_reopened, g_editorlogs_folder); // what ends the program does so only once
    const Opening opening;
    const bool wanted = preferences_getlong("restorewindows");
    long count = 0;
    atom* projects = nullptr;
    if (wanted && last.list)
        dictionary_getatoms(last.list, "projects"_sym, &count, &projects);
    for (long i = 0; i < count; ++i) {
        t_pathid folder = 0;
        char name[PATH_NAME_SIZE];
        if (!path_frompathname(atom_getsym(projects + i)->name, &folder, name) &&
            path_exists(folder, name))
            g_upcalls.project_load(name, folder);
    }
    const std::set<const symbol*> open = files_of(last);
    if (wanted)
        for (_dictionary* const each : patchers_of(last)) {
            find_file(each, open);
            if (!jpatcher_restorelacksfile(each))
                jpatcher_restorefromzubworkspace(each, 1);
        }
    jpatcher_frontrestored();
    if (last.list)
        object_free(last.list);
}

void rescue_soon() {
    if (s_queue)
        writing_wake(delay, [] { sysqelem_set(s_queue); });
}

// Unsaved edits that the list itself holds.
static long in_list() {
    return openeditors_count() + bpatcher_countpages();
}

long rescue_edits() {
    main_thread_only();
    static bool done;
    if (g_zubapp_disablecrashrecovery || !s_queue || std::exchange(done, true))
        return 0;
    long count = in_list();
    jpatcher_each([&count](_jpatcher* x) {
        const bool has_file = x->path || (!x->box && !x->owner);
        // What messages have set in an abstraction goes with whoever quits: nobody is asked.
        if (s_open && x->box && !x->editedabstraction)
            return;
        count += has_file && jpatcher_getdirty(x);
    });
    if (!count)
        return 0;
    editorlog_writeall();
    s_ending = true;
    write_list();
    writing_finish();
    editorlog_keep();
    s_kept = true;
    long code = 0, lost = editorlog_failures(&code);
    if (s_failure)
        lost += in_list();
    const auto tell = [](const char* format, long number, const char* reason) {
        if (number > 0)
            cpost(format, number, number == 1 ? "document" : "documents", reason);
    };
    tell("Zub: the unsaved edits of %ld %s are kept for the next start%s\n", count - lost, "");
    tell("Zub: the unsaved edits of %ld %s are lost, as they can't be written%s\n", lost,
         disk_reason(code));
    return count;
}

void rescue_quitting(long quits) {
    main_thread_only();
    if (quits && !s_open) {
        s_open = list_patchers(is_users_file);
        if (const std::vector<atom> projects = open_projects(); s_open && !projects.empty())
            dictionary_appendatoms(s_open, "projects"_sym, (long)projects.size(),
                                   (atom*)projects.data());
    } else if (!quits && s_open) {
        object_free(std::exchange(s_open, nullptr));
    }
}

void rescue_end() {
    main_thread_only();
    g_zubworkspace_changed = nullptr;
    g_editorlogs_failure = 0;
    s_ended = true;
    writing_finish();
    if (s_own.lock < 0)
        return;
    if (s_open && !s_kept && !single_check()) // that opens its collective only
        dictionary_write(s_open, s_reopened, g_editorlogs_folder);
    rescue_quitting(0);
    if (s_kept)
        s_own.release();
    else
        s_own.remove();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// What an earlier program logged is done again, after a crash.
#include "app/settings/preferences.h"
#include "files/loading/damagedfiles.h"
#include "files/loading/openers.h"
#include "kernel/checks.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/boxpath.h"
#include "patcher/boxes/restoring.h"
#include "patcher/editing/controller.h"
#include "patcher/editing/editorlog.h"
#include "patcher/editing/editorlog_format.h"
#include "patcher/editing/newobjects.h"
#include "patcher/editing/portorder.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "patcher/records.h"
#include "patcher/saving/laststates.h"
#include "patcher/saving/movedfiles.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/saving/recoveryrecords.h"
#include "patcher/saving/savedsettings.h"
#include "patcher/saving/workspace.h"
#include "patcher/snapshots/snapshotlist.h"
#include "patcher/views/obtrusiveerrors.h"
#include "patcher/walkedpatcher.h"
#include "patcher/windowcalls.h"
#include "zub/atom.h"
#include "zub/dictionary.h"
#include "zub/jbox.h"
#include "zub/legacy.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/patcherview.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/qelem.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <list>
#include <map>
#include <string>
#include <string_view>
#include <tuple>
#include <utility>
#include <vector>

// Whether the edits that a log tells bring boxes along.
static bool s_telling;

// This is true only while do_told() has undomanager_redo() carry out a step from the log. Plain
// "undo" and "redo" records run with it false. do_again() clears it for its own time and puts the
// outer value back, since one replay can begin within another.
bool editorlog_tellsboxes() {
    return s_telling;
}

// Whether a box gets what its object held at last.
static bool s_changing;

// Only change_box() sets this, around its one call of jpatcher_replace(). The place and the name
// that follow are set with it false again.
bool editorlog_tellscontents() {
    return s_changing;
}

namespace {
// What somebody was typing into an object, which is still the old one.
struct NotEntered {
    // An id and not the box itself, since the box is looked up again when the text is offered and
    // once more when the link is clicked.
    symbol* box = nullptr;
    std::string text;
};
} // namespace

// Index 0 is the top of a stack. The step gets a number above the manager's last one: with
// serialnumber at 7 it becomes 8, and so does the counter.
static void put(undomanager* x, _linklist* stack, undoable_command* command) {
    command->serialnumber = ++x->serialnumber;
    linklist_insertindex(stack, command, 0);
}

static void do_told(undomanager* x, undoable_command* step) {
    record_of<NotEntered>(((jpatchercontroller*)x->owner)->patcher) = {}; // that has ended
    // The step has to be the only one there, so that undomanager_redo() takes it and nothing that
    // was left to redo.
    linklist_clear(x->redostack);
    put(x, x->redostack, step);
    s_telling = true;
    undomanager_redo(x);
    s_telling = false;
}

// Null when the record has no dictionary under that key, as the getter returns zero on success.
// The new command is the caller's, who puts it on a stack or frees it.
static undoable_command* step_in(_dictionary* record, symbol* what, undomanager* x) {
    void* step = nullptr;
    return dictionary_getdictionary(record, what, &step)
               ? nullptr
               : undoable_command_new_fromdictionary((_dictionary*)step, x->owner);
}

// A box that takes the place of another one got it from that.
static void take_place(_jbox* x, _dictionary* record) {
    // A record without the key counts as no difference, and the box stays where it is. Otherwise
    // rect holds the recorded place when this returns true, ready for the setter.
    const auto differs = [record](symbol* key, const _rect& now, _rect& rect) {
        return !dictionary_gettrect(record, key, &rect) && memcmp(&rect, &now, sizeof rect) != 0;
    };
    _rect rect;
    if (x && differs("patching_rect"_sym, x->patching_rect, rect))
        jbox_set_patching_rect(x, &rect);
    if (x && x->presentation && differs("presentation_rect"_sym, x->presentation_rect, rect))
        jbox_set_presentation_rect(x, &rect);
}

// Another box that had this name may have lost it to this one.
static void take_name(_jpatcher* x, symbol* id, symbol* name) {
    _jbox* const box = jpatcher_getboxfromid(x, id);
    symbol* const now = box ? jbox_get_varname(box) : name;
    // A box that is gone gets now == name above, so it ends here as well. A box without a name has
    // null there, which counts as the empty symbol.
    if ((now ? now : ps_) == name)
        return;
    // The other box gives up the name before this one takes it, so two boxes don't hold it at
    // once. An empty name isn't looked up, as many boxes may have none.
    if (_jbox* const other = *name->name ? jpatcher_getnamedbox(x, name) : nullptr)
        jbox_set_varname(other, ps_);
    jbox_set_varname(box, name);
}

static void take_names(_jpatcher* x, const undoable_command* made) {
    for (const linklistelem* e = made->do_list->head; e; e = e->next) {
        const auto* const each = (const invocation*)e->thing;
        // The message is tested in the loop's condition, so any invocation but "newobjects" is
        // passed over at once. Atoms that hold no "box" are skipped.
        for (long i = 0; each->message == "newobjects"_sym && i < each->count; ++i)
            if (_dictionary* const box = dictionary_in(each->atoms + i, "box"_sym))
                take_name(x, text_at(box, "id"_sym), text_at(box, "varname"_sym));
    }
}

// The record of the only box, or null.
static _dictionary* box_in(_dictionary* boxes) {
    // With none or with several boxes there is no single one to speak of. change_box() then finds
    // no id and does nothing.
    const std::vector<_dictionary*> all = dictionaries_in(boxes, "boxes"_sym);
    return all.size() == 1 ? dictionary_in(all[0], "box"_sym) : nullptr;
}

LogRecord editorlog_recordofbox(_jbox* box) {
    atom one;
    atom_setobj(&one, box);
    LogRecord d(new_record());
    const WithSnapshotIds ids;
    if (d)
        jpatcher_appendboxestodictionary((_jpatcher*)box->patcher, d.get(), 1, &one);
    // A box for which holds_object() is false has its typed text put in by hand, so that comparing
    // two records also notices a difference in that text.
    if (const char* const typed = holds_object(box) ? nullptr : text_typed(box))
        if (_dictionary* const record = box_in(d.get()))
            dictionary_appendstring(record, "text"_sym, typed);
    return d;
}

// False when it is the same already, or isn't there.
static bool change_box(_jpatcher* x, _dictionary* boxes) {
    _dictionary* const box = box_in(boxes);
    symbol* const id = box ? text_at(box, "id"_sym) : ps_;
    if (!jpatcher_getboxfromid(x, id))
        return false;
    // Replacing makes the box and its cords anew, so it is left out when both records read the
    // same. text_of_record() takes over what it is given: the fresh record is released to it, and
    // boxes is cloned because it is still needed below.
    if (text_of_record(editorlog_recordofbox(jpatcher_getboxfromid(x, id)).release()) ==
        text_of_record(dictionary_clone(boxes)))
        return false;
    jpatcher_appendappversiontodictionary(boxes);
    // jpatcher_replace() gets both atoms, the record and the id. The RegroupBoxes below gets only
    // the second, the id of the one box.
    atom atoms[2];
    atom_setobj(atoms, boxes);
    atom_setsym(atoms + 1, id);
    auto* const controller = (jpatchercontroller*)x->controller;
    ++controller->undo->insideundo; // it is no step
    const Restoring restoring;      // the fonts are those of this machine
    RegroupBoxes groups(controller, 1, atoms + 1);
    symbol* const name = text_at(box, "varname"_sym);
    {
        // This block ends before the regrouping, so ports covers the replacing, the place and the
        // name, and is done when the groups are made again.
        const SamePorts ports(controller); // its cords are made anew, too
        s_changing = true;
        jpatcher_replace(x, "replace"_sym, 2, atoms);
        s_changing = false;
        // The box is looked up by its id again, since the replacing has put another one in its
        // place and a pointer from before would be stale.
        take_place(jpatcher_getboxfromid(x, id), box);
        take_name(x, id, name);
    }
    // The regrouping still belongs to the change, so it comes before insideundo goes down. That is
    // a counter, not a flag, because a caller may have raised it already.
    groups.regroup();
    --controller->undo->insideundo;
    return true;
}

// The same change as in a replay, but for a single box. The ReadingLog belongs to the patcher that
// owns the file, as x may be a patcher inside of it.
bool editorlog_bringback(_jpatcher* x, _dictionary* boxes) {
    main_thread_only();
    const ReadingLog log((jpatchercontroller*)owner_of_file(x)->controller);
    return change_box(x, boxes);
}

// LastStates is told the id before the box changes. Whether change_box() found a difference
// doesn't matter here.
static void take_contents(_jpatcher* x, _dictionary* boxes) {
    if (_dictionary* const box = LastStates::current() ? box_in(boxes) : nullptr)
        LastStates::current()->tells(x, text_at(box, "id"_sym));
    change_box(x, boxes);
}

// Only what differs: a font, say, would give the boxes other sizes.
static void take_changed_settings(_jpatcher* x, _dictionary* settings) {
    const LogRecord now(new_record());
    if (!now)
        return;
    // This has to be written down before jpatcher_clearsettings(), or the loop would compare with
    // what that call has left.
    jpatcher_appendsettings(x, now.get());
    jpatcher_clearsettings(x, settings);
    for (const savedsetting& each : saved_settings()) {
        long count = 0, before = 0;
        atom *atoms = nullptr, *known = nullptr;
        // A setting is the same only if both records have it with equally many atoms of equal type
        // and bits. A key missing on one side counts as different, and so does an int 1 against a
        // float 1.
        const bool same =
            !dictionary_getatoms(settings, each.key, &count, &atoms) &&
            !dictionary_getatoms(now.get(), each.key, &before, &known) &&
            std::equal(atoms, atoms + count, known, known + before,
                       [](const atom& a, const atom& b) {
                           return a.type == b.type && a.value.as_long == b.value.as_long;
                       });
        if (!same)
            jpatcher_takesetting(x, settings, each);
    }
}

// Does one record. The first key that is found, in the order of the branches, decides what
// happens; the others aren't looked at. A record whose "in" no longer leads to a patcher is
// skipped, and the replay goes on with the next one.
static void do_again(const ReadingLog& log, _jpatcher* document, _dictionary* record) {
    symbol* path = ps_;
    dictionary_getsym(record, "in"_sym, &path);
    _jpatcher* const patcher = patcher_at(document, path->name);
    if (!patcher)
        return;
    // What is done below may end the patcher, and its undo manager with it. That is why there() is
    // asked before insideload is cleared at the end.
    const WalkedPatcher walked(patcher);
    undomanager* const x = ((jpatchercontroller*)patcher->controller)->undo;
    const bool outer = std::exchange(s_telling, false); // a part with a log of its own came back
    x->insideload = 1;
    void *boxes = nullptr, *steps = nullptr, *settings = nullptr;
    if (undoable_command* const step = step_in(record, "do"_sym, x)) {
        do_told(x, step);
    } else if (undoable_command* const more = step_in(record, "again"_sym, x)) {
        // The record has a newer form of the step on top. That one is undone and then dropped, as
        // do_told() empties the redo stack. A step that was logged once and then "again" twice is
        // still one step to undo.
        undomanager_undo(x);
        do_told(x, more);
    } else if (!dictionary_getdictionary(record, "steps"_sym, &steps)) {
        undomanager_fromdictionary(x, (_dictionary*)steps);
        log.holds(x);
    } else if (dictionary_hasentry(record, "undo"_sym)) {
        // If the entry is no dictionary, the step is on the stack already. Otherwise it is put on
        // top first, at index 0, since undomanager_undo() works on the top.
        if (undoable_command* const old = step_in(record, "undo"_sym, x)) {
            // The saved patcher holds it. Without it, this one is older.
            old->serialnumber = undomanager_topserialnumber(x);
            if (!x->undostack->count)
                --x->savedserialnumber;
            linklist_insertindex(x->undostack, old, 0);
        }
        undomanager_undo(x);
    } else if (dictionary_hasentry(record, "redo"_sym)) {
        // Unlike do_told(), this leaves the redo stack as it is: further steps to redo stay
        // beneath this one.
        if (undoable_command* const old = step_in(record, "redo"_sym, x))
            put(x, x->redostack, old);
        undomanager_redo(x);
    } else if (undoable_command* const did = step_in(record, "did"_sym, x)) {
        ++x->insideundo; // it is no step
        undoable_command_do(did);
        if (walked.there())
            take_names(patcher, did);
        --x->insideundo;
        // No stack has taken this command, so it is freed here. The steps of the other branches
        // belong to the manager.
        object_free(did);
        log.keep(); // no star tells of it
    } else if (!dictionary_getdictionary(record, "settings"_sym, &settings)) {
        take_changed_settings(patcher, (_dictionary*)settings);
        log.keep();
    } else if (!dictionary_getdictionary(record, "box"_sym, &boxes)) {
        // A "box" record marks the patcher as changed, which show_restored() looks at. A "value"
        // record further down does the same to the box but only keeps the log.
        take_contents(patcher, (_dictionary*)boxes);
        if (walked.there())
            ((jpatchercontroller*)patcher->controller)->contentschanged = true;
    } else if (!dictionary_getdictionary(record, "value"_sym, &boxes)) {
        take_contents(patcher, (_dictionary*)boxes);
        log.keep();
    } else if (_dictionary* const typed = dictionary_in(record, "typed"_sym)) {
        // Each patcher remembers one such text, the newest. A step that follows clears it in
        // do_told(); what is left after the last record is offered by offer_typed().
        const char* text = "";
        dictionary_getstring(typed, "text"_sym, &text);
        record_of<NotEntered>(patcher) = {text_at(typed, "id"_sym), text};
        ((jpatchercontroller*)patcher->controller)->contentschanged = true;
    } else if (dictionary_hasentry(record, "builton"_sym)) {
        log.holdsFile();
    }
    if (walked.there())
        x->insideload = 0;
    s_telling = outer;
}

// Gives an empty text when there is no folder for logs, when the name is empty or has a slash in
// it, or when the path can't be made. So a name like "a/b" never leads out of the folder.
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
    // path_frompathname() splits off a file name. If something is left in name, the path led to a
    // file and not to a folder, and the result is 0.
    const bool found =
        *pathname->name && !path_frompathname(pathname->name, &folder, name) && !*name;
    return found ? folder : (t_pathid)0;
}

// The file was replaced after the last record: it holds all that the log tells.
static bool was_saved(_dictionary* last, const FileStamp& now) {
    // A "saving" record holds the stamp that the file had before the save. If it says A and the
    // file has B now, the save got through; if the file still has A, or has no stamp, it didn't.
    return last && dictionary_hasentry(last, "saving"_sym) && now &&
           now != stamp_in(last, "saving"_sym);
}

// Reads on to the last one.
static bool was_saved(LogReader& reader, _dictionary* first) {
    // The caller must have read the first record already, and nothing is left to read when a file
    // was found. Without a file the answer is false, and the log counts.
    const symbol* const pathname = origin_in(first, "file"_sym);
    t_pathid folder = 0;
    char file[PATH_NAME_SIZE] = "";
    if (!*pathname->name || path_frompathname(pathname->name, &folder, file))
        return false;
    LogRecord last;
    while (LogRecord next = reader.next())
        last = std::move(next);
    return was_saved(last.get(), filestamp(file, folder));
}

_dictionary* editorlog_whole(const char* name) {
    LogReader reader(place_of_log(name));
    LogRecord first = reader.next();
    // Only a log that begins with the whole patcher will do. The rest is read just for such a log,
    // to see whether a save made it needless. The record then belongs to the caller.
    const bool whole = first && dictionary_hasentry(first.get(), "patcher"_sym);
    return whole && !was_saved(reader, first.get()) ? first.release() : nullptr;
}

// None when that was saved since, with all edits.
FileStamp editorlog_file(const char* name) {
    LogReader reader(place_of_log(name));
    const LogRecord first = reader.next();
    return first && !was_saved(reader, first.get()) ? stamp_in(first.get(), "of"_sym) : FileStamp();
}

_dictionary* editorlog_builton(const char* name) {
    LogReader reader(place_of_log(name));
    // The first "builton" record counts. Its text is parsed inside the loop because it belongs to
    // next, which is freed with each turn.
    while (const LogRecord next = reader.next())
        if (_dictionary* const file = dictionary_in(next.get(), "builton"_sym)) {
            const char* text = "";
            dictionary_getstring(file, "text"_sym, &text);
            return parse_patcherfile(name, text, (long)strlen(text));
        }
    return nullptr;
}

_dictionary* editorlog_record(const char* name) {
    const LogRecord first = LogReader(place_of_log(name)).next();
    if (!first)
        return nullptr;
    symbol* const file = origin_in(first.get(), "file"_sym);
    // With neither a file nor a whole patcher in the log there is nothing to open, so no record is
    // made for it.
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

void editorlog_addwords(const char* name, std::unordered_set<std::string>& words) {
    LogReader reader(place_of_log(name));
    // The first record is skipped, as it may hold a whole patcher: only the words of what was done
    // afterwards are wanted.
    if (!reader.next())
        return;
    const std::string_view text = reader.getRest();
    for (size_t at = text.find('"'); at != text.npos; at = text.find('"', at + 1)) {
        const size_t start = at + 1;
        // The text is scanned without parsing it, so keys count as words, too. The character
        // behind a backslash is passed over: "a\"b" is one word, kept with its backslash. A string
        // that is cut off at the end is taken as far as it goes.
        for (at = start; at < text.size() && text[at] != '"'; ++at)
            at += text[at] == '\\';
        words.emplace(text.substr(start, at - start));
    }
}

// Which box, or else the settings of which patcher; or an empty text.
static std::string changed_box(_dictionary* record) {
    // Gives the key by which newest_records() drops older records. For the box obj-3 in p that is
    // "p::obj-3", or "value p::obj-3" for a value, so that these two don't replace each other.
    // Settings give "p::". All other records, and those with more than one box, give an empty text
    // and count as steps.
    void *boxes = nullptr, *box = nullptr;
    long count = 0;
    atom* records = nullptr;
    if (dictionary_hasentry(record, "settings"_sym))
        return std::string(text_at(record, "in"_sym)->name) + "::";
    const bool value = !dictionary_getdictionary(record, "value"_sym, &boxes);
    if ((!value && dictionary_getdictionary(record, "box"_sym, &boxes)) ||
        dictionary_getatoms((_dictionary*)boxes, "boxes"_sym, &count, &records) || count != 1 ||
        !atomisdictionary(records) ||
        dictionary_getdictionary((_dictionary*)records->value.as_obj, "box"_sym, &box))
        return "";
    return (value ? "value " : "") + std::string(text_at(record, "in"_sym)->name) +
           "::" + text_at((_dictionary*)box, "id"_sym)->name;
}

// Those behind the first one. A slider may have moved for hours: only its last place counts, unless
// a step came in between.
static std::list<LogRecord> newest_records(LogReader& reader) {
    // A list, because the map keeps iterators into it, and these stay valid while other records
    // are added or erased.
    std::list<LogRecord> records;
    std::map<std::string, std::list<LogRecord>::iterator> newest; // by box, since the last step
    while (LogRecord next = reader.next()) {
        const std::string box = changed_box(next.get());
        const auto place = records.insert(records.end(), std::move(next));
        // For the records A1, A2, step, A3 of one box, A2 replaces A1, the step empties the map,
        // and A3 is new again. A2, the step and A3 remain in this order, so the step finds the box
        // as it was then.
        if (box.empty()) {
            newest.clear();
        } else if (const auto [known, fresh] = newest.try_emplace(box, place); !fresh) {
            records.erase(known->second);
            known->second = place;
        }
    }
    return records;
}

namespace {

// Objects that are missing are told at the end: somebody has typed on in many of the boxes.
class MissingObjects {
public:
    // Switches the loader's own messages off and notes what is missing already. If they were off
    // before, an outer one of these is at work or nobody wants them, and this one stays silent.
    explicit MissingObjects(_jpatcher* document)
        : document(document), walked(document), outer(std::exchange(g_loader_tellsmissing, false)),
          before(outer ? missing() : All()) {}
    ~MissingObjects() {
        g_loader_tellsmissing = outer;
        if (!outer || !walked.there())
            return;
        // Only what wasn't missing at the start is told. The text is part of the key, so a box
        // that now names another missing object is told again.
        for (const auto& [name, box] : missing())
            if (!before.contains(name))
                object_error(box, "%s: %s", std::get<2>(name)->name, str_tr("No such object"));
    }
    MissingObjects(const MissingObjects&) = delete;

private:
    using All = std::map<std::tuple<symbol*, symbol*, symbol*>, _jbox*>; // by patcher, id and text

    All missing() const {
        All all;
        const auto look = +[](_jpatcher* x, All* all) -> long {
            for (const linklistelem* e = x->boxes ? x->boxes->head : nullptr; e; e = e->next)
                if (auto* const box = (_jbox*)e->thing;
                    box && box->bogus && isnewex(box) && box->text && box->text->count > 0)
                    all->try_emplace({x->patcherid, box->id, atom_getsym(box->text->atoms)}, box);
            return 0;
        };
        jpatcher_traverse(document, (method)look, &all, nullptr);
        return all;
    }

    _jpatcher* const document;
    const WalkedPatcher walked;
    const bool outer;
    // Has to stay behind document and outer: members are initialised in the order of their
    // declaration, and missing() reads the document.
    const All before;
};

} // namespace

// False when the file holds all that the log tells.
static bool replay(const ReadingLog& log, _jpatcher* document, const std::string& place) {
    const WalkedPatcher walked(document);
    LogReader reader(place);
    const LogRecord first = reader.next();
    const std::list<LogRecord> records = first ? newest_records(reader) : std::list<LogRecord>();
    std::error_code ignored;
    // The position is behind the last whole record only once newest_records() has read them all.
    // Half a record at the end is cut off, or what is appended later couldn't be read.
    std::filesystem::resize_file(place, reader.getPosition(), ignored); // more follows there
    FileStamp& now = record_of<ReadFile>(document).stamp;
    _dictionary* const last = records.empty() ? nullptr : records.back().get();
    // Nothing has been done to the document up to here, so a file that holds everything is left as
    // it was loaded.
    if (!first || was_saved(last, now))
        return false;
    if (last && dictionary_hasentry(last, "saving"_sym)) // the program ended before it was
        editorlog_notsaved(document);
    const FileStamp before = stamp_in(first.get(), "of"_sym);
    // An unknown stamp on either side gives no warning. Since now refers to the document's own
    // stamp, setting it back makes the file on disk look changed when somebody saves.
    if (before && now && now != before) {
        now = before; // saving asks
        jpatcher_warning(document, document,
                         str_tr("This file has changed since. Look through it before saving."));
    }
    // The document came from the log and not from its file, so it counts as changed unless the
    // record says "clean". The log is kept in either case.
    if (dictionary_hasentry(first.get(), "patcher"_sym)) {
        const bool clean = dictionary_hasentry(dictionary_in(first.get(), "of"_sym), "clean"_sym);
        ((jpatchercontroller*)document->controller)->contentschanged |= !clean;
        log.keep();
    }
    // Lives until the return, so its messages come after the last record, when the default path is
    // back in place.
    const MissingObjects missing(document);
    const t_pathid searched = path_getdefault();
    // Files that the steps name are looked for from the document's folder. The earlier default has
    // to return afterwards, as it is shared by the whole program.
    path_restoredefault(editorlog_folder(first.get()));
    for (const LogRecord& each : records)
        if (walked.there())
            do_again(log, document, each.get());
    path_restoredefault(searched);
    return true;
}

void undomanager_loadfromlogfile(undomanager* x) {
    main_thread_only();
    if (g_zubapp_disablecrashrecovery)
        return;
    auto* const controller = (jpatchercontroller*)x->owner;
    if (!x->savedserialnumber)
        x->savedserialnumber = controller->patcher->savedserial;
    // New steps need numbers above the saved one. With 12 saved and a fresh counter, the next step
    // gets 13; counting from 0, a later step would get 12 and pass for the saved state. This is
    // done even if there is no log to read.
    x->serialnumber = std::max(x->serialnumber, controller->patcher->savedserial);
    // A log is replayed only into empty stacks. Steps that are there already would be mixed with
    // those of the log.
    if (!controller->logfolder || x->undostack->count || x->redostack->count)
        return;
    const WalkedPatcher walked(controller->patcher);
    bool needed = false;
    {
        const ReadingLog log(controller);
        if (!log)
            return;
        // Objects may have changed the patcher while it was loaded. What follows begins a new log.
        needed = replay(log, controller->patcher, place_of_log(controller->logname)) &&
                 walked.there() && (log.isKept() || jpatcher_getdirty(controller->patcher));
    }
    // The log goes only after the ReadingLog of the block above has ended. It is deleted when the
    // file has everything, or when the replay left nothing unsaved and nobody asked to keep it.
    if (walked.there() && !needed)
        jpatchercontroller_deletelogfile(controller, 1);
}

void jpatchercontroller_restorependingchanges(void* controller) {
    undomanager_loadfromlogfile(((jpatchercontroller*)controller)->undo);
}

// offer_typed() shows this text and go_on_typing() withdraws it by the same text, so both have to
// get it from here.
static std::string notice_of(const NotEntered& typed) {
    return str_tr("This was being typed here: ") + typed.text;
}

static void go_on_typing(_jpatcher* x) {
    const NotEntered typed = peek_record<NotEntered>(x);
    // The click may come long after the notice was shown, so the box or the view may be gone by
    // now. Then nothing happens, and the notice stays.
    _jbox* const box = jpatcher_getboxfromid(x, typed.box);
    void* const view = jpatcher_get_firstview(x);
    if (!box || !view)
        return;
    jpatcher_withdraw(x, notice_of(typed).c_str());
    // The view is unlocked before the text is put in, as boxes are edited only in an unlocked
    // patcher.
    patcherview_set_locked(view, 0);
    object_method(view, "insertboxtext"_sym, box, typed.text.c_str());
}

// The box isn't opened by itself: the next click elsewhere would enter the text.
static void offer_typed(_jpatcher* x) {
    const NotEntered& typed = peek_record<NotEntered>(x);
    _jbox* const box = typed.text.empty() ? nullptr : jpatcher_getboxfromid(x, typed.box);
    if (!box)
        return;
    const auto later = +[](_jpatcher* x) { // the notice goes, whose link is being clicked
        defer_low(x, (method)go_on_typing, nullptr, 0, nullptr);
    };
    // The link "patcher:goontyping" below leads to this method, so the two names have to match.
    object_addmethod(x, (method)later, "goontyping", ATYPE_CANT, 0);
    jpatcher_error_obtrusive(x, box, notice_of(typed).c_str(), str_tr("Go On Typing"),
                             "patcher:goontyping", nullptr);
}

static long show_restored(_jpatcher* x) {
    const auto* const controller = (jpatchercontroller*)x->controller;
    // With 12 saved and 13 on top of the stack there is something to tell; with 12 on both sides
    // there is only if contents changed without a step. Every path returns 0, so the traversal
    // goes on to the patchers inside.
    if (!controller || (!controller->contentschanged &&
                        jpatchercontroller_topserialnumber(x->controller) == x->savedserial))
        return 0;
    const bool closed = jpatcher_wasclosed(x); // then the window around it tells
    void* view = jpatcher_get_firstview(x);
    if (!view && !closed)
        view = object_method(x, "makeview"_sym, nullptr);
    if (view && !closed && !patcherview_get_visible(view) && g_windows.patcherview_showtab(view))
        object_method(view, "vis"_sym);
    offer_typed(x);
    jpatcher_error_obtrusive_owner(x, x, restored_notice, nullptr, nullptr, nullptr, nullptr,
                                   "unsaved_noshow"_sym);
    return 0;
}

// Outside of restoring a workspace nothing is shown here. Otherwise each patcher within the
// document is asked by itself, as each has its own steps and its own typed text.
void jpatchercontroller_notifyloadfinished(void* controller) {
    if (zubworkspace_inside_restore(zubworkspace_getglobal()))
        jpatcher_traverse(((jpatchercontroller*)controller)->patcher, (method)show_restored,
                          nullptr, nullptr);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

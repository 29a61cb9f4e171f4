// Patcher files: what a patcher's file is called, and writing it.

#include "files/loading/damagedfiles.h"
#include "files/loading/openers.h"
#include "files/paths/replacetext.h"
#include "files/userfolders/originals.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/owned.h"
#include "kernel/object/symbol_literal.h"
#include "packages/collective.h"
#include "packages/project.h"
#include "patcher/boxes/passage.h"
#include "patcher/editedmark.h"
#include "patcher/editing/controller.h"
#include "patcher/editing/editorlog.h"
#include "patcher/functions.h"
#include "patcher/outputlevel.h"
#include "patcher/patcher.h"
#include "patcher/plugdevice.h"
#include "patcher/records.h"
#include "patcher/saving/changedfiles.h"
#include "patcher/saving/filecontent.h"
#include "patcher/saving/filewatching.h"
#include "patcher/saving/movedfiles.h"
#include "patcher/saving/openeditors.h"
#include "patcher/saving/parts.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/saving/patcherproject.h"
#include "patcher/saving/recoveryrecords.h"
#include "patcher/saving/snippetinfo.h"
#include "patcher/saving/snippets.h"
#include "patcher/snapshots/snapshotlist.h"
#include "patcher/views/eachview.h"
#include "patcher/views/obtrusiveerrors.h"
#include "patcher/walkedpatcher.h"
#include "system/diskfile.h"
#include "zub/attr.h"
#include "zub/devicefile.h"
#include "zub/dictionary.h"
#include "zub/eventcontext.h"
#include "zub/filedialog.h"
#include "zub/fileformat.h"
#include "zub/jbox.h"
#include "zub/jpatchercontroller.h"
#include "zub/json.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/preferences.h"
#include "zub/saving.h"
#include "zub/stringutil.h"
#include "zub/sysfile.h"
#include "zub/sysmem.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <utility>

// Names and places.

static void set_lost(_jpatcher* x, const char* notice);
static void tell_lostpart(_jpatcher* x, bool gone);

static symbol* without_suffix(const char* filename, const uint32_t* types, short count) {
    char name[FILE_NAME_SIZE];
    strncpy_zero(name, filename, sizeof(name));
    fileformat_stripsuffix(name, types, count);
    return gensym(name);
}

static void watch_file(_jpatcher* x, symbol* key) {
    symbol* watched = nullptr;
    // The symbol stored with the patcher says which file the present watcher is for. If the key
    // differs, that watcher is replaced; if it is the same, it is just started again.
    object_obex_lookupsym(x, "##watchedfile##"_sym, &watched);
    if (x->filewatcher && watched != key) {
        object_free(x->filewatcher);
        x->filewatcher = nullptr;
    }
    // Only a file in a real folder, which has a negative number, can be watched. While an old text
    // is imported the file name isn't set, so a new patcher gets no watcher from it.
    if (!x->filewatcher && x->path < 0 && x->filename != ps_) {
        x->filewatcher = (object*)filewatcherclient_new(x, x->path, x->filename->name);
        if (x->filewatcher)
            object_obex_storesym(x, "##watchedfile##"_sym, key);
    }
    if (x->filewatcher)
        filewatcherclient_start(x->filewatcher);
}

extern "C" void jpatcher_release_resources(_jpatcher* x) {
    // The field is emptied before the object is freed, so nothing that runs meanwhile finds the
    // old watcher in it.
    if (x->filewatcher)
        object_free(std::exchange(x->filewatcher, nullptr));
}

// Ties the patcher to a file: takes over name and folder, notes the file's stamp as the state that
// was read, moves the watcher and then tells the listeners. It doesn't touch the file. The patcher
// may be gone when this returns, so callers that go on need a WalkedPatcher.
void jpatcher_filename(void* patcher, const char* filename, short path) {
    auto* const x = (_jpatcher*)patcher;
    if (!x || !filename)
        return;
    // This comes before the new name is set, because the notice is withdrawn by its text, which
    // contains the old one.
    tell_lostpart(x, false);
    x->path = path;
    const uint32_t type = jpatcher_filetype(x);
    // For an imported text the name loses its own suffix and then a patcher suffix, too. The file
    // name stays as it was, which later marks the patcher as one that must be saved as another
    // file.
    if (x->importingname) {
        uint32_t types[TYPELIST_MOST];
        short count = 0;
        typelist_make(types, TYPELIST_PATCHERS, &count);
        x->name = without_suffix(without_suffix(filename, &type, 1)->name, types, count);
        x->displayname = gensym(filename);
    } else {
        x->name = without_suffix(filename, &type, 1);
        x->filename = gensym(filename);
    }
    ReadFile& read = record_of<ReadFile>(x);
    // From here on changes are measured against this stamp; what was seen of the former file no
    // longer counts.
    read.stamp = filestamp(filename, path);
    read.seen = {};
    watch_file(x, gensym((std::to_string(path) + "-" + filename).c_str()));
    jpatcher_notifyzubworkspacechange(x); // after a crash its edits are for this file
    const WalkedPatcher walked(x);        // whoever hears of it may close the patcher
    jpatcher_patchernotify(x, "filepath"_sym);
    if (walked.there())
        jpatcher_patchernotify(x, "title"_sym);
}

void jpatcher_filemoved(_jpatcher* x, const char* filename, short path) {
    // Copied and compared before jpatcher_filename runs, which replaces the stamp and the name
    // that both lines need.
    const FileStamp read = peek_record<ReadFile>(x).stamp;
    const bool copied = read == filestamp(x->filename->name, (short)x->path); // it gets a new date
    const WalkedPatcher walked(x);
    jpatcher_filename(x, filename, path);
    if (!walked.there())
        return;
    // If the old place no longer holds the file, it was moved, and the stamp from reading it is
    // put back. So a change that was made to it since is still noticed. For a copy the new stamp
    // stays.
    if (read && !copied)
        record_of<ReadFile>(x).stamp = read;
    if (peek_record<ReadFile>(x).lost)
        set_lost(x, nullptr);
}

// Null for a folder number that isn't negative, as those aren't real folders, and when no path can
// be made.
static symbol* path_name(long path, const char* filename) {
    char text[PATH_NAME_SIZE];
    return path < 0 && !path_topathname((t_pathid)path, filename, text) ? gensym(text) : nullptr;
}

// The folder and file of the device that the patcher belongs to.
static bool device_place(_jpatcher* x, long* folder, symbol** filename) {
    // Holds only if both the folder and the name are stored with the patcher and the name isn't
    // null.
    return (jpatcher_filetype(x) == TYPE_DEVICE || jpatcher_is_in_zubtilde(x)) &&
           !object_obex_lookuplong(x, "###pluginvol###"_sym, folder) &&
           !object_obex_lookupsym(x, "###pluginfilename###"_sym, filename) && *filename;
}

// Answers with the first that is known: the path of its own file, then that of the device it
// belongs to, then the bare file name. The answer is empty when just a folder is known, and for a
// patcher in a box that has no file.
symbol* jpatcher_getfilepath(void* patcher) {
    auto* const x = (_jpatcher*)patcher;
    if (!x)
        return ps_;
    symbol* const filename = x->filename ? x->filename : ps_;
    if (filename == ps_ && x->path < 0)
        return ps_; // only its folder is known
    symbol *found = path_name(x->path, filename->name), *name = nullptr;
    long folder = 0;
    if (x->path >= 0 && device_place(x, &folder, &name))
        found = path_name(folder, name->name);
    if (found)
        return found;
    return x->box && !x->path ? ps_ : filename; // else the file around it holds the patcher
}

symbol* jpatcher_getpathname(void* patcher) {
    auto* const x = (_jpatcher*)patcher;
    if (!x)
        return ps_;
    // The patcher's own folder goes first, then the device's, then the collective's. If none of
    // them is a real folder, the answer is empty.
    long folder = x->path;
    symbol* name = nullptr;
    if (folder >= 0 && !device_place(x, &folder, &name))
        if (object* const collective = patcher_collective(x))
            folder = xpcoll_getpath((xpcoll*)collective);
    symbol* const found = path_name(folder, "");
    return found ? found : ps_;
}

// Writing.

static long append_text(_jpatcher* x, sysmem_handle text) {
    // Running out of memory on the way may not show in a result, so the count of failures is
    // compared at the end; a text with gaps must not pass as complete.
    const long failures = sysmem_failures();
    _dictionary* d = dictionary_new();
    jsonwriter* const writer = jsonwriter_new();
    sysmem_handle output = nullptr;
    // This stands for the cases in which the dictionary or the writer is missing or the patcher
    // can't be appended.
    long result = KERR_OUT_OF_MEMORY;
    // Done before the patcher is written, since its record takes in the snippet info.
    if (_dictionary* const info = patcher_snippetinfo(x))
        jpatcher_getsnippetinfo(x, nullptr, info, 0, nullptr);
    if (d && writer && !jpatcher_appendforfile(x, d)) {
        jsonwriter_writedictionary(writer, d); // substitutes what JSON has no form for
        // The dictionary goes as soon as its text exists, so that both don't take up memory
        // together; with the pointer set to null, the cleanup below passes it over.
        object_free(std::exchange(d, nullptr));
        result = jsonwriter_getoutput(writer, &output);
    }
    if (sysmem_failures() != failures)
        result = KERR_OUT_OF_MEMORY;
    // The caller's handle is resized only after all else worked, so an earlier failure leaves its
    // size as it was. The bytes are copied before the writer is freed, from which they came.
    if (!result) {
        const long size = sysmem_handlesize(output);
        result = sysmem_resizehandle(text, size) ? (long)KERR_OUT_OF_MEMORY : (long)KERR_NONE;
        if (!result)
            memcpy(*text, *output, size);
    }
    if (writer)
        object_free(writer);
    if (d)
        object_free(d);
    return result;
}

static long append_frozen_device(_jpatcher* x, sysmem_handle bytes) {
    post("freezing device...");
    // Without a project nothing can be built, and the caller gets an error instead of bytes.
    object* const project = patcher_project(x);
    const long result =
        project ? (long)object_method(project, "buildtohandle"_sym, bytes) : (long)KERR_GENERIC;
    if (result)
        return result;
    if (!sysmem_handlesize(bytes))
        return KERR_GENERIC; // an empty file would replace the device
    post("freeze complete");
    return KERR_NONE;
}

static long write_device(_jpatcher* x, const char* filename, short path, sysmem_handle content) {
    constexpr uint32_t audio = 0x61616161, midi = 0x6d6d6d6d, instrument = 0x69696969;
    object* const project = patcher_project(x);
    // The type falls back to audio unless the project reports midi or instrument; without a
    // project it is 0 and so becomes audio as well.
    const auto type = project ? (long)object_method(project, "getkdevtype"_sym) : 0;
    symbol* const text = project ? object_attr_getsym(project, "browsertext"_sym) : nullptr;
    return devicefile_write(filename, path, type == midi || type == instrument ? type : audio,
                            text ? text->name : nullptr, *content, sysmem_handlesize(content));
}

static long write_file(_jpatcher* x, const char* filename, short path, uint32_t type,
                       sysmem_handle content) {
    bool created = false;
    return type == TYPE_DEVICE ? write_device(x, filename, path, content)
                               : replace_textfile(filename, path, type, content, TEXT_LF, &created);
}

// Makes the present state the saved one for the patcher and those inside that the walk reaches.
// The first walk stores the new state, the second tells of it, so whoever hears "dirty" and looks
// at a neighbour finds it up to date. The patcher itself is left out of the second, as
// jpatcher_updatedirty sees to it at the end.
void jpatcher_marksaved(_jpatcher* x) {
    const auto take = [](_jpatcher* inner) -> long {
        if (auto* const controller = (jpatchercontroller*)inner->controller) {
            inner->savedserial = jpatchercontroller_topserialnumber(controller);
            controller->contentschanged = false;
            // If a transaction is still open, the file holds just the part of it that was done so
            // far.
            controller->halfsaved = !jpatchercontroller_currenttransactionisempty(controller);
        }
        return 0;
    };
    const auto tell = [](_jpatcher* inner, _jpatcher* top) -> long {
        if (inner != top)
            jpatcher_patchernotify(inner, "dirty"_sym);
        return 0;
    };
    patcher_workissaved(x);
    if (peek_record<ReadFile>(x).lost)
        record_of<ReadFile>(x).lost = false;
    jpatcher_traverse_flags(x, (method) + take, nullptr, nullptr, PT_SKIPFILES);
    jpatcher_traverse_flags(x, (method) + tell, x, nullptr, PT_SKIPFILES);
    jpatcher_updatedirty(x);
}

// What is only set while a file is written.
struct SavePath {
    // Declared before walked, which is built from it: members are set up in the order of their
    // declaration.
    _jpatcher* x;
    const WalkedPatcher walked{x};
    SavePath(_jpatcher* x, short path) : x(x) { x->savepath = path; }
    // The patcher can be closed while its content is made, so the path is reset only if it is
    // still there.
    ~SavePath() {
        if (walked.there())
            x->savepath = 0;
    }
};

// Climbs from a patcher without a path through the boxes around it. From a subpatcher in an
// abstraction this ends at the abstraction, which has a path; in a patcher that was never saved it
// ends at the outermost one.
_jpatcher* owner_of_file(_jpatcher* x) {
    while (!x->path && x->box && x->box->patcher)
        x = (_jpatcher*)x->box->patcher;
    return x;
}

bool jpatcher_filediffers(_jpatcher* x) {
    x = owner_of_file(x);
    const FileStamp& before = peek_record<ReadFile>(x).stamp;
    if (!before || x->filename == ps_) // one of old texts is saved as another file
        return false;
    const FileStamp now = filestamp(x->filename->name, (short)x->path);
    // A file that is gone doesn't count as different, since writing it anew replaces nothing.
    return now && now != before;
}

static const char* lost_notice() {
    // set_lost withdraws a notice by its text, so the text has to come from this function both
    // times; the same goes for the other notices that are made this way.
    return str_tr("The file of this patcher holds something else now. \"Save\" asks before it "
                  "replaces that.");
}

static const char* gone_notice() {
    return str_tr("The file of this patcher is gone. \"Save\" writes it anew.");
}

// By names and texts: the newer version of a patcher has most of its boxes.
static bool is_version_of(_jpatcher* x, _dictionary* file) {
    const auto boxes_of = [](_dictionary* whole) {
        // A box is known by its id, class and text, for example "obj-3 newobj gate 2". Moving or
        // resizing it doesn't change that, while editing its text does.
        std::set<std::string> all;
        for (_dictionary* const each :
             dictionaries_in(dictionary_in(whole, "patcher"_sym), "boxes"_sym))
            if (_dictionary* const box = dictionary_in(each, "box"_sym)) {
                const char* text = "";
                dictionary_getstring(box, "text"_sym, &text);
                all.insert(std::string(text_at(box, "id"_sym)->name) + " " +
                           text_at(box, "zubclass"_sym)->name + " " + text);
            }
        return all;
    };
    const Owned<_dictionary> whole(new_record());
    // Without memory for the comparison the file passes as a version of the patcher, which avoids
    // a false alarm.
    if (!whole)
        return true;
    jpatcher_appendtodictionary(x, whole.get());
    const std::set<std::string> own = boxes_of(whole.get()), now = boxes_of(file);
    const auto left =
        std::ranges::count_if(own, [&](const auto& box) { return now.contains(box); });
    // At least half of the boxes must be found again: of 5, 3 are enough (6 >= 5) and 2 are not (4
    // >= 5). A patcher without boxes passes with any file.
    return 2 * (size_t)left >= own.size();
}

static bool is_newer_version(_jpatcher* x) {
    const char* const name = x->filename->name;
    sysmem_handle text = nullptr;
    long size = 0;
    // What doesn't even look like a patcher can't be a newer version of this one.
    if (!loader_looksaspatcher(name, (short)x->path))
        return false;
    if (readtohandle(name, (short)x->path, &text, &size) || !text)
        return true; // another program may be writing it
    // Only text that starts with a brace is parsed. If that gives no "patcher" entry, there is
    // nothing to compare and the file counts as a newer version.
    const Owned<_dictionary> file(**text == '{' ? parse_patcherfile(name, *text, size) : nullptr);
    sysmem_freehandle(text);
    return !dictionary_in(file.get(), "patcher"_sym) || is_version_of(x, file.get());
}

// The notice says how. Null: it isn't.
static void set_lost(_jpatcher* x, const char* notice) {
    if (x->box) // what is around it has such a notice of its own
        return;
    // Both notices are withdrawn first, so a file that changes and then disappears leaves just the
    // later one standing.
    jpatcher_withdraw(x, gone_notice());
    jpatcher_withdraw(x, lost_notice());
    // The dirty state depends on this flag, so it is worked out anew only when the flag changes.
    if (peek_record<ReadFile>(x).lost != (notice != nullptr)) {
        record_of<ReadFile>(x).lost = notice != nullptr;
        jpatcher_updatedirty(x);
    }
    if (!notice)
        return;
    // Nobody has edited anything, but what the patcher shows is no longer what its file holds, so
    // the log is told of a change.
    if (void* const controller = jpatcher_get_controller(x))
        editorlog_contentschanged((jpatchercontroller*)controller, nullptr);
    jpatcher_warning(x, x, notice);
}

// What is open around it shows the only copy of that file, and isn't edited.
static void tell_lostpart(_jpatcher* x, bool gone) {
    // The outer patcher is told once for each change of this state, not at every look at the file.
    if (peek_record<ReadFile>(x).gone == gone)
        return;
    record_of<ReadFile>(x).gone = gone;
    _jpatcher* const top = jpatcher_get_toppatcher(x);
    if (top == x)
        return;
    // Warning and withdrawal build the same text, and a very long name is cut at the same place in
    // both, so they still match.
    char text[1024];
    snprintf(text, sizeof text,
             format_tr("The file \"%s\" is gone. Saving the part that shows it writes it anew."),
             x->filename->name);
    if (gone)
        jpatcher_warning(top, x, text);
    else
        jpatcher_withdraw(top, text);
}

void jpatcher_noticelostfile(_jpatcher* x) {
    const ReadFile read = peek_record<ReadFile>(x);
    // For a part with a file of its own, only whether the file is there matters; the notice goes
    // to the outermost patcher.
    if (x->box && x->path < 0 && x->filename != ps_ && read.stamp && !jpatcher_is_in_zubtilde(x))
        return tell_lostpart(x, !filestamp(x->filename->name, (short)x->path));
    // Left alone are subpatchers, patchers outside of a real folder, devices, and those whose file
    // was never stamped.
    if (x->box || x->path >= 0 || jpatcher_filetype(x) == TYPE_DEVICE || !read.stamp)
        return;
    if (x->filename == ps_) { // out of an old text, which this one will be saved beside
        if (!read.gone && !filestamp(x->displayname->name, (short)x->path)) {
            record_of<ReadFile>(x).gone = true;
            set_lost(x, gone_notice());
        }
        return;
    }
    const FileStamp now = filestamp(x->filename->name, (short)x->path);
    const bool gone = !now;
    // Nothing is told twice. If the file was read with stamp A and now has B, that is told and B
    // is noted as seen; the next look finds B again and returns here. If A comes back, it differs
    // from B, and the notice is withdrawn below.
    if (gone ? read.gone : !read.gone && now == (read.seen ? read.seen : read.stamp))
        return;
    // Noted before set_lost, so that a look at the file from within it finds nothing new.
    record_of<ReadFile>(x).seen = now;
    record_of<ReadFile>(x).gone = gone;
    set_lost(x, gone                                       ? gone_notice()
                : now == read.stamp || is_newer_version(x) ? nullptr
                                                           : lost_notice());
}

// The stamp that a file had right after this program wrote it.
static std::map<symbol*, FileStamp> s_written; // by their whole names

static void note_written(const char* filename, short path) {
    // Must be called after the write, or the stamp would be that of the former content. Files
    // outside of real folders aren't noted.
    if (symbol* const name = path_name(path, filename))
        s_written[name] = filestamp(filename, path);
}

// Other patchers that are open from this file keep what they show, which is in no file now.
static void tell_replaced(const _jpatcher* x, const char* filename, short path) {
    jpatcher_each([&](_jpatcher* other) {
        if (other == x || other->box || other->path != path || other->filename != gensym(filename))
            return;
        // Without this, the next look at the file would take this write for a new change and judge
        // it once more.
        record_of<ReadFile>(other).seen = filestamp(filename, path);
        set_lost(other, lost_notice());
    });
}

bool jpatcher_fileiswrittenhere(_jpatcher* x) {
    x = owner_of_file(x);
    // If another program has written the file since, its stamp differs from the one noted here and
    // the answer is no.
    const auto found = s_written.find(path_name(x->path, x->filename->name));
    return found != s_written.end() &&
           found->second == filestamp(x->filename->name, (short)x->path);
}

static const char* unsaved_notice() {
    return str_tr("Not saved: the file has changed since. \"Save\" in the File menu asks before it "
                  "replaces that.");
}

// A subpatcher that gets a file of its own plays there as loud as it was heard.
class HeardLevel {
public:
    // Only a patcher in a box without a path takes on the level of the outermost patcher, and only
    // while its content is made. For others the level isn't changed, and so the destructor changes
    // nothing either.
    explicit HeardLevel(_jpatcher* x) : x(x), own(peek_record<outputlevel>(x).decibels) {
        if (x->box && !x->path)
            set(peek_record<outputlevel>(jpatcher_get_toppatcher(x)).decibels);
    }
    ~HeardLevel() {
        if (walked.there())
            set(own);
    }
    HeardLevel(const HeardLevel&) = delete;

private:
    void set(double decibels) const {
        // The record is written to only when the level really differs.
        if (decibels != peek_record<outputlevel>(x).decibels)
            record_of<outputlevel>(x).decibels = decibels;
    }

    _jpatcher* const x;
    const WalkedPatcher walked{x};
    const double own;
};

static long build_content(_jpatcher* x, short path, uint32_t type, sysmem_handle content) {
    const HeardLevel level(x);
    void* frozen = nullptr;
    // Only a device that is marked as frozen is built by its project; an unfrozen one is written
    // as text like a patcher.
    if (type != TYPE_DEVICE || object_obex_lookup(x, "frozen"_sym, &frozen))
        return append_text(x, content);
    const SavePath saving(x, path);
    return append_frozen_device(x, content);
}

// Zero outside of a save, which makes jpatcher_savename leave names as they are.
static t_pathid s_savefolder; // while the content of a file is made

t_pathid jpatcher_getsavefolder() {
    return s_savefolder;
}

// Gives the name under which a file is noted in the patcher being saved: relative if it lies below
// the folder of the save, else with a tilde where that can be made, else unchanged.
symbol* jpatcher_savename(symbol* name) {
    name = path_followed(name);
    char file[PATH_NAME_SIZE], whole[PATH_NAME_SIZE], around[PATH_NAME_SIZE];
    t_pathid folder = 0;
    // Tells a path from a bare name: it starts with a slash or a tilde, or has a colon in it.
    const bool named = strchr("/~", *name->name) || strchr(name->name, ':');
    // A file that isn't found can still be placed if its name is a whole path. A bare name that
    // isn't found, or an empty one, stays as it is.
    if (!s_savefolder ||
        (path_frompathname(name->name, &folder, file) &&
         (!*name->name || !named || path_frompotentialpathname(name->name, &folder, file))) ||
        path_topotentialname(folder, file, whole, 0))
        return name;
    std::string own = path_topathname(s_savefolder, "", around) ? "" : around;
    // The slash at the end keeps a neighbour out: /music/set/ doesn't match /music/settings/a.wav,
    // which /music/set would.
    if (!own.empty() && !own.ends_with('/'))
        own += '/';
    // With the folder /music/set, the file /music/set/parts/a.wav becomes parts/a.wav.
    if (const std::string_view inside = whole;
        !own.empty() && inside.size() > own.size() && inside.starts_with(own))
        return gensym(whole + own.size());
    return path_nameconform(whole, around, PATH_STYLE_SLASH, PATH_TYPE_TILDE) || !*around
               ? name
               : gensym(around);
}

long jpatcher_issaving() {
    return snapshotlist_saving() != nullptr;
}

// The project it belongs to takes the new file in, unless another one there has that name.
static void tell_project(_jpatcher* x) {
    const auto& [project, owned] = peek_record<patcherproject>(x);
    // documentsaved does the work and so stands last, called only when the patcher belongs to a
    // project that it doesn't own and isn't in a box. Zero means that the project has taken the
    // file in.
    if (!project || owned || x->box ||
        !object_method(project, "documentsaved"_sym, x, x->filename->name, x->path))
        return;
    char text[1024];
    snprintf(text, sizeof text,
             format_tr("Saved outside of the project \"%s\", which keeps the old file."),
             object_attr_getsym(patcher_project(x), "name"_sym)->name);
    jpatcher_error_obtrusive(x, x, text, nullptr, nullptr, nullptr);
}

// What lies in a box is only copied to another file, unless it was edited there or has lost its
// own.
static bool goes_along(const _jpatcher* x) {
    // A patcher without a path never goes along: it is part of the file around it and stays so.
    return x->path &&
           (x->editedabstraction || (x->path < 0 && x->filename != ps_ &&
                                     !path_exists((t_pathid)x->path, x->filename->name)));
}

// The box around it names its new file from now on.
static void tell_box(_jpatcher* x) {
    const method rename =
        jbox_get_object(x->box) == x ? zgetfn(x->box, "filerenamed"_sym) : nullptr;
    if (!rename)
        return;
    rename(x->box, x->filename);
    // The part must be found from the file that holds the box, so the folder is that of the
    // surrounding patcher's file.
    parts_stayfindable({{(t_pathid)x->path, x->filename, x->box}},
                       (t_pathid)owner_of_file((_jpatcher*)x->box->patcher)->path);
    jbox_storedbyhand(x->box);
}

// Makes the whole content in memory before the file is touched, so a failure there leaves the old
// file as it was. After the write the patcher takes the new name, is marked as saved, and the
// files that it uses are kept findable from the new folder. Writing a copy of an inner patcher
// skips the renaming and the marking.
static long save(_jpatcher* x, const char* filename, short path, sysmem_handle content) {
    const uint32_t type = jpatcher_filetype(x);
    // Name and folder must both match, and the patcher must have had a file; one that was never
    // saved counts as moved to a new one.
    const bool same =
        x->filename != ps_ && x->path && !strcmp(x->filename->name, filename) && x->path == path;
    const long before = owner_of_file(x)->path;
    const bool moves = !same && path != before && type != TYPE_DEVICE; // that comes with a project
    // Gathered before the patcher changes its folder, while names still lead to the files that it
    // uses now.
    const UsedFiles files = moves ? used_files(x) : UsedFiles();
    const auto fail = [filename](long code) {
        error("jpatcher_saveto: error %d writing %s%s", (int)code, filename, disk_reason(code));
        return code;
    };
    const WalkedPatcher walked(x);
    // The former value is put back right after the content is made, before the first return, so a
    // save within another one doesn't disturb it.
    const t_pathid around = std::exchange(s_savefolder, path);
    eventcontext_begin(EVENTCONTEXT_SAVING, EVENTVARIANT_NONE, nullptr, x);
    long result = build_content(x, path, type, content);
    eventcontext_end();
    s_savefolder = around;
    if (!walked.there()) // closed while the user was asked what a device may lack
        return fail(result ? result : (long)KERR_GENERIC);
    // The watcher rests while the patcher writes its own file, or it would report this write as a
    // change from outside. It starts again below even if the write failed.
    if (same && x->filewatcher)
        filewatcherclient_stop(x->filewatcher);
    if (!result) {
        // The log hears of the write beforehand, and again if it fails, as the edits it holds are
        // then still in no file.
        if (same)
            editorlog_willsave(x);
        result = write_file(x, filename, path, type, content);
        if (result && same)
            editorlog_notsaved(x);
    }
    if (same && x->filewatcher)
        filewatcherclient_start(x->filewatcher);
    if (result)
        return fail(result);
    char pathname[PATH_NAME_SIZE];
    if (type != TYPE_SNIPPET && !event_getproject(nullptr) &&
        preferences_getlong("savesingletons") && !path_topathname(path, filename, pathname))
        path_addfile(pathname);
    note_written(filename, path);
    if (!same && type != TYPE_DEVICE)
        tell_replaced(x, filename, path);
    // Must come before jpatcher_filename, which leaves the file name unset as long as this is on.
    x->importingname = 0;
    // Asked before jpatcher_filename runs, since the answer rests on the old path and name.
    const bool along = goes_along(x);
    // An inner patcher that is written to another file without going along keeps its place, its
    // name and its unsaved state.
    if (along || same || !jpatcher_getparentpatcher(x)) {
        jpatcher_filename(x, filename, path);
        if (along && !same && walked.there() && x->box)
            tell_box(x);
        if (!walked.there())
            return KERR_NONE; // whoever heard of the new name has closed it
        jpatcher_marksaved(x);
        passage_wassaved(x);
        editorlog_saved(x);
        jpatcher_withdraw(x, unsaved_notice());
        set_lost(x, nullptr);
        parts_withdrawkept(jpatcher_get_toppatcher(x));
    }
    if (same) {
        if (x->filewatcher)
            filewatcherclient_notifyothers(x->filewatcher);
    } else {
        snapshotlist_rewriteorigin(jpatcher_get_snapshotlist(x),
                                   x->name != ps_ ? x->name : x->title);
        tell_project(x);
        if (moves) {
            {
                // The guard ends with this block, before the steps that look for files from the
                // old and the new folder.
                const Making making(x);
                parts_stayfindable(parts_of(x), path);
            }
            // A copy with its length, as the steps below need the text as a string and the handle
            // isn't ended by a zero.
            const std::string written(*content, (size_t)sysmem_handlesize(content));
            // A folder of 0 means that the patcher had no file before, so there was no old place
            // next to which its files could be found.
            if (!before)
                written_comealong(x, written, path);
            patcher_keepfindable(x, files, written, path, (t_pathid)before);
            boxes_lookagain(x, (t_pathid)before);
        }
    }
    // The name of an imported text has served its purpose once the patcher has a file.
    x->displayname = ps_;
    if (const auto& [project, owned] = peek_record<patcherproject>(x); owned && project) {
        object_attr_setlong(project, "pluginvol"_sym, path);
        jpatcher_parentpatcher_changed(x, project);
    }
    return KERR_NONE;
}

// Saves the patcher, or with SAVETO_OWNFILE the one whose file holds it, under the given name.
// Open editors and the savebang come first, and as either may close a patcher, both are checked
// before going on. The content handle belongs to this function.
long jpatcher_saveto(void* patcher, void* view, const char* filename, short path, long flags) {
    auto* x = (_jpatcher*)patcher;
    if (!x || !filename || !*filename)
        return KERR_GENERIC;
    _jpatcher* const owner = flags & SAVETO_OWNFILE ? owner_of_file(x) : x;
    const WalkedPatcher walked(x), walkedowner(owner);
    openeditors_take(owner);
    if (walkedowner.there())
        jpatcher_savebang(owner); // what it changes is saved, too
    if (!walkedowner.there() || !walked.there())
        return KERR_GENERIC; // it freed them
    // The view belongs to the patcher that was passed in; if another one around it is saved, that
    // one looks for a view of its own.
    x->savingview = nullptr;
    if (owner == x)
        x->savingview = (object*)view;
    x = owner;
    sysmem_handle content = sysmem_newhandle(0);
    if (!content)
        return KERR_OUT_OF_MEMORY;
    // A saver can take over the whole job. If it sets done, nothing is written here and the result
    // is success.
    char done = 0;
    if (x->saver)
        object_method(x->saver, "goandsave"_sym, x, content, &done);
    const long result = done ? (long)KERR_NONE : save(x, filename, path, content);
    // root_view empties this when it uses it; here it is cleared for the ways that don't get that
    // far.
    if (walkedowner.there())
        x->savingview = nullptr;
    sysmem_freehandle(content);
    return result;
}

// Messages.

extern "C" {

void jpatcher_writeas(_jpatcher* x) {
    char name[PATH_NAME_SIZE];
    strncpy_zero(name, x->name->name, sizeof(name));
    short path = (short)x->path;
    uint32_t type = jpatcher_filetype(x), types[] = {type};
    const WalkedPatcher walked(x); // clocks run while the dialog is open
    // A nonzero result means that no file was chosen, and then nothing is saved.
    if (!saveasdialog_extended(name, &path, &type, types, 1) && walked.there())
        jpatcher_saveto(x, first_view(x), name, path, 0);
}

// A message can't wait for an answer to whether a newer file may go.
void jpatcher_write(_jpatcher* x) {
    // A file that changed outside is left alone with a warning. One that is there and isn't an
    // original is written directly, with the inner patcher passed on so that its view goes along.
    // In the other cases the dialog asks for a place.
    _jpatcher* const owner = owner_of_file(x);
    if (jpatcher_filediffers(owner))
        jpatcher_warning(owner, owner, unsaved_notice());
    else if (owner->path && owner->filename != ps_ &&
             !path_isoriginal((t_pathid)owner->path, owner->filename->name))
        jpatcher_saveto(x, first_view(x), owner->filename->name, (short)owner->path,
                        SAVETO_OWNFILE);
    else
        jpatcher_writeas(owner);
}

// For a collective, a template or a host: what opens there sounds as this does now, and this keeps
// its snapshots.
long jpatcher_savetohandle(_jpatcher* x, sysmem_handle text) {
    const WalkedPatcher walked(x);
    openeditors_take(x);
    // The result is 0 in any case; a caller sees a failure by the handle, which keeps the size it
    // had.
    if (!text || !walked.there())
        return 0;
    eventcontext_begin(EVENTCONTEXT_SAVING, EVENTVARIANT_LOG, nullptr, x);
    append_text(x, text);
    eventcontext_end();
    return 0;
}

// A host keeps the device in a document of its own: as it is, or with all that it needs.

long jpatcher_saverondodevicetohandle(_jpatcher* x, sysmem_handle text) {
    return jpatcher_savetohandle(x, text);
}

long jpatcher_buildtohandle(_jpatcher* x, sysmem_handle bytes) {
    // After a failure the handle is emptied, so the host doesn't store part of a device.
    if (bytes && append_frozen_device(x, bytes))
        sysmem_resizehandle(bytes, 0);
    return 0;
}
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

/*
 * Turns an open document into a dictionary, and such a dictionary into an open document again. On
 * the way out, jpatcher_getzubworkspacedata fills the dictionary for the document, and the
 * patchers inside it get entries keyed by the paths of their boxes. On the way back,
 * jpatcher_restorefromzubworkspace holds that dictionary in s_restored while the document opens,
 * so that inner patchers can find their entries by the same paths. Both kinds end in init_patcher,
 * which takes up the log, opens the windows and has the edits done again, in this order. Many of
 * these steps can close the patcher, so a WalkedPatcher is asked before it is touched again.
 */
#include "patcher/saving/recoveryrecords.h"

#include "files/loading/openers.h"
#include "files/paths/diskname.h"
#include "files/paths/filestamp.h"
#include "files/paths/folderplace.h"
#include "files/paths/pathobject.h"
#include "files/searchpath/untitledfolders.h"
#include "kernel/checks.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "patcher/boxes/boxpath.h"
#include "patcher/boxes/passage.h"
#include "patcher/boxes/patcherinbox.h"
#include "patcher/defaults/templates.h"
#include "patcher/editedmark.h"
#include "patcher/editing/controller.h"
#include "patcher/editing/editorlog.h"
#include "patcher/editing/editorlog_format.h"
#include "patcher/newpatcher.h"
#include "patcher/patcher.h"
#include "patcher/plugdevice.h"
#include "patcher/saving/laststates.h"
#include "patcher/saving/openeditors.h"
#include "patcher/saving/parts.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/saving/patcherproject.h"
#include "patcher/saving/savedsettings.h"
#include "patcher/saving/workspace.h"
#include "patcher/views/activewindow.h"
#include "patcher/views/helpandlessons.h"
#include "patcher/views/obtrusiveerrors.h"
#include "patcher/views/openwindows.h"
#include "patcher/walkedpatcher.h"
#include "patcher/windowcalls.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/dictionary_files.h"
#include "zub/eventcontext.h"
#include "zub/jpatchercontroller.h"
#include "zub/linklist.h"
#include "zub/loader.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/patcherview.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/translation.h"
#include "zub/typedmess.h"
#include "zub/window.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <string>
#include <utility>
#include <vector>

// From which patchers are being restored, or null.
static _dictionary* s_restored;
// Held as an id, not a pointer, and looked up when it is needed: the patcher may be gone by then.
// When several records say "front", the one restored last counts.
static symbol* s_front; // the patcher in which somebody worked last

// Null and the empty symbol both count as no text.
static bool given(const symbol* text) {
    return text && *text->name;
}

// Without text there is no entry at all, so whoever reads it can ask whether the key exists.
static void append_text(_dictionary* d, symbol* key, symbol* text) {
    if (given(text))
        dictionary_appendsym(d, key, text);
}

// Attributes that change without an edit.
constexpr const char* output_settings[] = {"outputlevel", "outputmuted"};

// --- Keeping

static bool quitting() {
    // While there is no application object, nothing is quitting.
    void* const application = "zub"_sym->thing;
    return application && object_attr_getchar(application, "quitting"_sym);
}

// The path name under which the patcher can be found again. A device is looked up on the volume
// noted in it, a patcher from a collective gets the path of the collective, and others get that of
// their own file. These calls answer 0 when they succeed, hence the negations; a case that fails
// falls through to the next.
static symbol* file_of(_jpatcher* x) {
    long volume = 0;
    char pathname[PATH_NAME_SIZE];
    if (jpatcher_filetype(x) == TYPE_DEVICE &&
        !object_obex_lookuplong(x, "###pluginvol###"_sym, &volume) &&
        !path_topathname((t_pathid)volume, x->filename->name, pathname))
        return gensym(pathname);
    // Patchers out of one collective all get the same path here. What tells them apart is the
    // entry "collectiveentry", which jpatcher_getzubworkspacedata adds.
    char collective[PATH_NAME_SIZE];
    t_pathid around = 0;
    if (x->path > 0 && !path_collpathnamefrompath((t_pathid)x->path, &around, collective) &&
        around < 0 && !path_topathname(around, collective, pathname))
        return gensym(pathname);
    // Only a negative path is looked up as a folder. With no such folder, no file name, or a file
    // that is where it should be, the usual answer will do; what follows is for a file that is
    // missing from a known folder.
    const pathobject* const folder = x->path < 0 ? path_indexlookup((t_pathid)x->path) : nullptr;
    if (!folder || !given(x->filename) || path_exists(folder->id, x->filename->name))
        return jpatcher_getfilepath(x);
    // Its disk may come back, and hold it there.
    const std::string place =
        disk_join(place_lastpath(folder->ref.folder), disk_name(x->filename->name));
    return gensym(absolute_name(place).c_str());
}

// A path that can't be resolved gives an empty stamp, which tests as false. Callers take that as
// "nothing to compare", not as "changed".
static FileStamp stamp_at(const symbol* pathname) {
    t_pathid folder = 0;
    char name[PATH_NAME_SIZE] = "";
    return path_frompathname(pathname->name, &folder, name) ? FileStamp() : filestamp(name, folder);
}

// The program that shows the patcher in a window of its own may want to restore it itself, or know
// its file under another name.
static bool host_agrees(void* view, symbol*& filepath) {
    // Without a host, or with one that doesn't answer the message, the patcher is allowed and
    // filepath stays. The host may change both through the pointers it is given.
    void* const host = object_attr_getobj(view, "owner"_sym);
    const method ask = host ? zgetfn(host, "allowsavetozubworkspace"_sym) : nullptr;
    long allowed = 1;
    if (ask)
        ask(host, &allowed, &filepath);
    return allowed;
}

// A view that doesn't answer one of the messages leaves null behind and fails the test. So does
// one that lies in another view, or whose holder isn't a window of the class jwind.
static bool has_window_to_itself(void* view) {
    void *root = nullptr, *holder = nullptr;
    if (const method ask = zgetfn(view, "rootpatcherview"_sym))
        ask(view, &root);
    if (const method ask = zgetfn(view, "getholder"_sym))
        ask(view, &holder);
    return root == view && holder && object_classname(holder) == "jwind"_sym;
}

// One record for each view in a window of its own, hidden ones included: their "visible" of 0 is
// how jpatcher_wasclosed later knows that somebody had closed them. Views shown inside a box are
// left out.
static void append_views(_jpatcher* x, _dictionary* d) {
    if (!x->views || !x->views->count)
        return;
    std::vector<atom> records;
    for (const linklistelem* e = x->views->head; e; e = e->next) {
        _dictionary* const record =
            e->thing && has_window_to_itself(e->thing) ? new_record() : nullptr;
        if (!record)
            continue;
        _rect rect{};
        g_windows.patcherview_getsaverect(e->thing, &rect);
        dictionary_appendattribute(record, "visible"_sym, "visible"_sym, e->thing);
        dictionary_appendtrect(record, "rect"_sym, &rect);
        for (symbol* name : {"presentation"_sym, "locked"_sym, "title"_sym, "zoomfactor"_sym})
            dictionary_appendattribute(record, name, name, e->thing);
        // Only the upper left corner is kept. The size follows from the window and the zoom, which
        // have entries of their own.
        double seen[4] = {};
        if (object_attr_getdouble_array(e->thing, "visiblecanvasrect"_sym, 4, seen) == 4) {
            const _pt corner{seen[0], seen[1]};
            dictionary_appendtpt(record, "scrolled"_sym, &corner);
        }
        atom_setobj(&records.emplace_back(), record);
    }
    add_records(d, "views"_sym, (long)records.size(), records.data());
}

// Asks the topmost window that doesn't float for its view, and looks for that among the views of
// x. An index below 0 means that it isn't there.
static bool is_worked_in(const _jpatcher* x) {
    void* const window = interface_gettopnonfloatingwindow();
    const method get = window ? zgetfn(window, "getassoc"_sym) : nullptr;
    void* const view = get ? get(window) : nullptr;
    return view && x->views && linklist_objptr2index(x->views, view) >= 0;
}

// Where the data of a patcher stand: those of one inside another under the path of its box.
static _dictionary* entry_for(_jpatcher* x, _dictionary* d) {
    // The document itself has no box path and writes straight into d. All others lie side by side
    // in "subpatchers", however deep they are: one in box b of the patcher in box a has the key
    // "a::b", not a dictionary within that of a. Null means that no record could be made, and the
    // caller then leaves the patcher out.
    symbol* const path = jpatcher_get_boxpath(x);
    if (!given(path))
        return d;
    _dictionary* all = dictionary_in(d, "subpatchers"_sym);
    if (!all) {
        all = new_record();
        if (!all || !add_record(d, "subpatchers"_sym, all))
            return nullptr;
    }
    _dictionary* const entry = new_record();
    return entry && add_record(all, path, entry) ? entry : nullptr;
}

// Called by jpatcher_traverse for each patcher of the document, with the dictionary of the whole
// document as its argument. One without a controller has no log and gets no entry.
static long jpatcher_getzubworkspacedata_fun(_jpatcher* x, _dictionary* all) {
    _dictionary* const d = x->controller ? entry_for(x, all) : nullptr;
    if (!d)
        return 0;
    // The log, the serial number and the file in the box serve to do edits again. A list written
    // while quitting only has to reopen files and windows, so it goes without them.
    if (!quitting()) {
        char log[512] = "";
        jpatchercontroller_getlogfilepath(x->controller, nullptr, log);
        append_text(d, "logfilename"_sym, gensym(log));
        // The log exists but holds no edits. On the way back such a log may be thrown away when
        // its file has changed, see is_outdated and forget_played; one with edits may not.
        if (*log && !editorlog_hasedits(x))
            dictionary_appendlong(d, "clean"_sym, 1);
        dictionary_appendlong(d, "savedserialnumber"_sym, x->savedserial);
        // On restoring, is_of compares this with the file that the box shows by then.
        if (char pathname[PATH_NAME_SIZE]; // also of one that is gone
            x->box && x->path &&
            !path_topotentialname((t_pathid)x->path, x->filename->name, pathname, 0))
            dictionary_appendsym(d, "file"_sym, gensym(pathname));
    }
    if (x->editedabstraction)
        dictionary_appendlong(d, "allowmod"_sym, 1);
    append_text(d, "title"_sym, x->title);
    if (jpatcher_is_in_rondo(x))
        dictionary_appendlong(d, "rondoowner"_sym, 1);
    append_views(x, d);
    if (is_worked_in(x))
        dictionary_appendlong(d, "front"_sym, 1);
    return 0;
}

// Adds nothing for a patcher that has no view or has an owner, or whose host refuses. The host is
// asked before filepath is used, as it may put another one in its place.
void jpatcher_getzubworkspacedata(_jpatcher* x, _dictionary* d) {
    main_thread_only();
    void* const view = jpatcher_get_firstview(x);
    symbol* filepath = file_of(x);
    if (!view || x->owner || !host_agrees(view, filepath))
        return;
    if (given(filepath)) {
        dictionary_appendsym(d, "filepath"_sym, filepath);
        // The stamp kept with the patcher, not one taken from the disk now.
        if (_dictionary* const version = new_record()) {
            append_stamp(version, peek_record<ReadFile>(x).stamp);
            add_record(d, "of"_sym, version);
        }
        // Here filepath names the collective, so the patcher's own name has to go beside it. This
        // stamp is taken from the disk now; forget_replaced compares it with the collective found
        // at the next start.
        if (x->path > 0 && jpatcher_filetype(x) != TYPE_DEVICE) { // one of those in a collective
            append_text(d, "collectiveentry"_sym, x->filename);
            if (_dictionary* const collective = new_record()) {
                append_stamp(collective, stamp_at(filepath));
                add_record(d, "collective"_sym, collective);
            }
        }
        if (!quitting()) {
            openeditors_append(x, d);
            bpatcher_appendpages(x, d);
        }
    } else {
        symbol* name = nullptr;
        if (!object_obex_lookupsym(x, "##template_file_pathname##"_sym, &name))
            append_text(d, "template_file_pathname"_sym, name);
        const bool logged = x->controller && ((jpatchercontroller*)x->controller)->logfolder;
        // A document without a file can't be reopened by its path, so a list written while
        // quitting gets no name for it.
        if (quitting())
            return;
        // Called before the condition, not within it: there it would be skipped once
        // openeditors_append had found something, and the pages would be lost. A new patcher with
        // no edits, log, open editors or pages ends here without a name.
        const bool pages = bpatcher_appendpages(x, d);
        if (!openeditors_append(x, d) && !pages && !logged && !jpatcher_getdirty(x))
            return;
        dictionary_appendsym(d, "name"_sym, x->name);
        append_text(d, "writesinto"_sym, untitled_foldername(x));
    }
    for (const char* const name : output_settings)
        dictionary_appendattribute(d, gensym(name), gensym(name), x);
    if (const auto& lesson = peek_record<patcherlesson>(x); given(lesson.file)) {
        dictionary_appendsym(d, "lesson"_sym, lesson.file);
        dictionary_appendlong(d, "lessonstep"_sym, lesson.step);
    }
    // A quiet one comes with the patcher's file again.
    if (object* const project = patcher_project(x);
        project && !object_method(project, "isquiet"_sym))
        append_text(d, "projectfilepath"_sym, object_attr_getsym(project, "filepath"_sym));
    // The walk includes the document itself, whose log and windows come into d this way.
    jpatcher_traverse(x, (method)jpatcher_getzubworkspacedata_fun, d, nullptr);
}

// The list has one record for a whole document, so a change in an inner patcher is reported for
// the outermost one. If the workspace doesn't know that one, nothing happens.
void jpatcher_notifyzubworkspacechange(_jpatcher* x) {
    main_thread_only();
    void* const workspace = zubworkspace_getglobal();
    _jpatcher* const top = jpatcher_get_toppatcher(x);
    if (top && zubworkspace_hasclient(workspace, top))
        zubworkspace_notifychange(workspace, top);
}

// --- Bringing back

// One that shows the patcher in its box has no place of its own.
static void* view_outside_box(const _jpatcher* x) {
    // A patcher without a box gets its first view. With a box, views whose holder is that box are
    // passed over. Null if none is left.
    for (const linklistelem* e = x->views ? x->views->head : nullptr; e; e = e->next) {
        void* holder = nullptr;
        if (const method ask = zgetfn(e->thing, "getholder"_sym))
            ask(e->thing, &holder);
        if (!x->box || holder != x->box)
            return e->thing;
    }
    return nullptr;
}

// False when the patcher is gone: something in it didn't want to be seen.
static bool jpatcher_restoreviewsfromzubworkspace(_jpatcher* x, _dictionary* d) {
    const WalkedPatcher walked(x);
    long count = 0;
    atom* records = nullptr;
    dictionary_getatoms(d, "views"_sym, &count, &records);
    void* view = count ? view_outside_box(x) : nullptr;
    // The first record goes to a view that is already open, if there is one; after each round view
    // is null again, so each further record makes a new one. With one open view and three records,
    // two are made.
    for (long i = 0; i < count; ++i, view = nullptr) {
        if (!atomisdictionary(records + i))
            continue;
        auto* const record = (_dictionary*)records[i].value.as_obj;
        if (!view)
            view = object_method(x, "makeview"_sym, nullptr);
        // Making or showing a view can run code that closes the patcher, so it is asked for after
        // both.
        if (!walked.there())
            return false;
        if (!view)
            continue;
        for (symbol* name : {"rect"_sym, "presentation"_sym, "locked"_sym, "zoomfactor"_sym})
            dictionary_getattribute(record, name, name, view);
        // A record without this entry counts as visible.
        long visible = 1;
        dictionary_getlong(record, "visible"_sym, &visible);
        if (visible)
            jpatcher_vis_imp(x, 0);
        if (!walked.there())
            return false;
        _pt corner{};
        // Scrolled only after the window is shown. The view is looked for in the list again,
        // because showing it may have taken it away while the patcher stayed.
        if (!dictionary_gettpt(record, "scrolled"_sym, &corner) &&
            linklist_objptr2index(x->views, view) >= 0) {
            double seen[] = {corner.x, corner.y, 0, 0}; // of any size: the zoom stays
            object_attr_setdouble_array(view, "visiblecanvasrect"_sym, 4, seen);
        }
    }
    return true;
}

// Writes the same "views" records as a list for recovery does, for windows_bringback to read.
// Which patcher was in front is noted only when it is being read anew.
void windows_keep(_jpatcher* x, _dictionary* d) {
    main_thread_only();
    append_views(x, d);
    if (Passage::road() == Road::reread && is_worked_in(x))
        dictionary_appendlong(d, "front"_sym, 1);
}

// Does nothing without records, when a window outside the box is already open, when such windows
// aren't wanted now, or when the list being restored says that somebody had closed them.
void windows_bringback(_jpatcher* x, _dictionary* d) {
    main_thread_only();
    if (!dictionary_hasentry(d, "views"_sym) || view_outside_box(x) ||
        jpatcher_get_dontshowsubpatcher() || jpatcher_wasclosed(x))
        return;
    const AppearBehind behind;
    if (jpatcher_restoreviewsfromzubworkspace(x, d) && dictionary_hasentry(d, "front"_sym))
        object_method(x, "front"_sym); // a little later: one goes on there
}

// The box around it has just made it from its file, which is older than what its log holds. No cord
// leads to it yet.
static Owned<_dictionary> take_whole(_jpatcher* x, const char* log) {
    // The log may hold the whole contents; these win, whatever the file is like by now. Otherwise,
    // if the file's stamp differs from the one in the log, the contents that the edits build on
    // are put in. With equal stamps, or none in the log, the patcher stays as it was read. Only
    // whole contents are handed back, for LastStates; the caller gets null even when the older
    // ones were put in.
    Owned<_dictionary> whole(editorlog_whole(log));
    const FileStamp file = whole ? FileStamp() : editorlog_file(log);
    const Owned<_dictionary> before( // a newer one lacks what the edits build on
        file && file != filestamp(x->filename->name, (short)x->path) ? editorlog_builton(log)
                                                                     : nullptr);
    if (whole || before)
        jpatcher_replacecontents(x, whole ? whole.get() : before.get());
    return whole;
}

// What somebody only played in a part, and whose file is a newer one by now.
static bool is_outdated(const _jpatcher* x, _dictionary* d, const char* log) {
    // Meant for patchers in a box whose log has no edits. Where there are edits the log is kept,
    // and take_whole sees to the newer file.
    const FileStamp file =
        x->box && dictionary_hasentry(d, "clean"_sym) ? editorlog_file(log) : FileStamp();
    return file && file != filestamp(x->filename->name, (short)x->path);
}

static void delete_log(_dictionary* d) {
    // The entry stays in d. A caller that goes on with d has to remove it as well, as
    // forget_played does, or the name of a deleted log would be used later.
    symbol* const log = text_at(d, "logfilename"_sym);
    const short folder = jpatchercontroller_geteditorlogspath();
    // A name, not a path: nothing outside the folder of logs may go.
    if (folder && given(log) && !strchr(log->name, '/') && !strchr(log->name, ':'))
        path_deletefile(log->name, folder);
}

// Shared by documents and by patchers in boxes. The controller must have its log before
// jpatchercontroller_restorependingchanges, which works from it, and the contents must be those
// that the edits build on, so take_whole comes earlier too.
static void init_patcher(_jpatcher* x, _dictionary* d) {
    const WalkedPatcher walked(x);
    Owned<_dictionary> whole;
    symbol* const log = text_at(d, "logfilename"_sym);
    if (given(log) && is_outdated(x, d, log->name)) {
        delete_log(d);
    } else if (given(log)) {
        jpatchercontroller_setlogfilename(x->controller, log->name);
        if (patcher_collective(x) &&
            !dictionary_hasentry(d, "clean"_sym)) // else it was only played
            patcher_storedbyhand(x);
        // These were just read from their file. A document with a file of its own doesn't need
        // this, as open_whole has already built it from the log.
        if (x->box || patcher_collective(x))
            whole = take_whole(x, log->name);
    }
    dictionary_getlong(d, "savedserialnumber"_sym, &x->savedserial);
    if (dictionary_hasentry(d, "allowmod"_sym))
        object_method(x, "allowmod"_sym);
    // The windows come before the edits, because the controller is given the first view to work
    // with while it does them again.
    if (!jpatcher_restoreviewsfromzubworkspace(x, d))
        return;
    if (dictionary_hasentry(d, "front"_sym))
        s_front = x->patcherid;
    jpatchercontroller_setpatcherview(x->controller, jpatcher_get_firstview(x));
    jpatchercontroller_restorependingchanges(x->controller);
    // The edits may have closed the patcher, and its controller must not be touched then.
    // Otherwise the view is taken from the controller again, as it was lent only for the edits.
    if (!walked.there())
        return;
    jpatchercontroller_setpatcherview(x->controller, nullptr);
    if (x->box && LastStates::current()) // the patcher around it has yet to begin
        LastStates::current()->keep(x, whole.get());
    // Only now, when the edits are in and the saved serial number is set, can it be told whether
    // the patcher differs from its file.
    jpatcher_updatedirty(x);
    object_notify(x, "restorefromworkspace"_sym, nullptr);
}

// The window manager may still be about to activate those that were opened last.
void jpatcher_frontrestored() {
    // Takes the id out as it reads it, so a second call doesn't pull the same window forward
    // again.
    main_thread_only();
    const _jpatcher* const x = jpatcher_frompatcherid(std::exchange(s_front, nullptr));
    void* const view = x ? view_outside_box(x) : nullptr;
    if (void* const window = view ? object_method(view, "getwind"_sym) : nullptr)
        object_method(window, "stayinfront"_sym);
}

// True only the first time for a patcher: the lookup answers something other than 0 while the mark
// is missing. initsubpatcher relies on this to do edits once, and open_file to see that a window
// already belongs to another record.
static bool mark_restored(_jpatcher* x) {
    void* marked = nullptr;
    return object_obex_lookup(x, "##wasrestored##"_sym, &marked) &&
           !object_obex_storelong(x, "##wasrestored##"_sym, 1);
}

// For the document itself; those in boxes go through initsubpatcher. The name and output settings
// are set before init_patcher, after which the patcher may be gone.
void jpatcher_restorefromzubworkspace_initpatcher(_jpatcher* x, _dictionary* d) {
    main_thread_only();
    if (!jpatcher_is_patcher(x))
        return;
    mark_restored(x);
    symbol* name = text_at(d, "name"_sym);
    // The record names a file, but the patcher was opened without one, as a copy is. It is called
    // after that file, without folder and extension: "/work/drums.txt" gives "drums".
    if (symbol* const lost = text_at(d, "filepath"_sym); given(lost) && !given(x->filename))
        name = gensym(std::filesystem::path(lost->name).stem().c_str());
    if (given(name)) {
        const char* const prefix = jwind_getuntitledprefix();
        const size_t length = strlen(prefix);
        // Keeps the next new patcher from getting the same number. If the prefix were "Untitled",
        // "Untitled3" would give 3 and reserve it; "Untitled" alone, or a name that starts
        // otherwise, gives 0 and reserves nothing.
        const long number = strncmp(name->name, prefix, length) ? 0 : atol(name->name + length);
        if (number > 0)
            jwind_setuntitlednum_inuse(number);
        object_method(x, "setname"_sym, name);
    }
    for (const char* const each : output_settings)
        if (dictionary_hasentry(d, gensym(each)))
            dictionary_getattribute(d, gensym(each), gensym(each), x);
    init_patcher(x, d);
}

// Answers only from the list being restored; at other times, or for a patcher that isn't in it,
// the answer is false.
bool jpatcher_wasclosed(_jpatcher* x) {
    main_thread_only();
    _dictionary* const all = dictionary_in(s_restored, "subpatchers"_sym);
    std::string path = all ? boxpath_start(x) : std::string(); // its box may not hold it yet
    if (path.empty())
        return false;
    // The path ends in the separator, the keys don't: "a::b::" becomes "a::b".
    path.resize(path.size() - strlen("::"));
    _dictionary* const entry = dictionary_in(all, gensym(path.c_str()));
    const std::vector<_dictionary*> views = dictionaries_in(entry, "views"_sym);
    // True when no view was visible. That includes an entry without any views: the patcher was
    // open in its box, but had no window.
    return entry && std::none_of(views.begin(), views.end(), [](_dictionary* view) {
               long visible = 1;
               dictionary_getlong(view, "visible"_sym, &visible);
               return visible != 0;
           });
}

namespace {
// A path name split into folder and name. An absent path, or one that can't be resolved, leaves
// both empty, and there() is false. File(nullptr) stands for no file at all.
struct File {
    t_pathid folder = 0;
    char name[PATH_NAME_SIZE] = "";

    explicit File(const symbol* pathname) {
        // An answer other than 0 is a failure, and the call may have written something by then, so
        // both are cleared.
        if (given(pathname) && path_frompathname(pathname->name, &folder, name)) {
            folder = 0;
            *name = 0;
        }
    }
    bool there() const { return *name && path_exists(folder, name); }
};
} // namespace

// Messages may have let its box show another file than the document says. One that isn't there may
// have been found in another folder.
static bool is_of(const _jpatcher* x, _dictionary* entry) {
    // Without a listed file, or with a patcher that has no folder, there is nothing to compare and
    // the entry is taken. Otherwise the names must match, and the folder too, unless the listed
    // file is gone. If /a/drums is listed and the box shows /b/drums, the entry is used only when
    // /a/drums no longer exists; else the edits would go into a different file.
    const symbol* const listed = text_at(entry, "file"_sym);
    const File file(listed);
    return !*listed->name || !x->path ||
           (std::filesystem::path(listed->name).filename() == x->filename->name &&
            (x->path == file.folder || !file.there()));
}

// Once: its edits can't be done twice.
void jpatcher_restorefromzubworkspace_initsubpatcher(_jpatcher* x) {
    // mark_restored stands last in the condition, so a patcher that shows another file isn't
    // marked and can still be restored later.
    main_thread_only();
    _dictionary* const all = dictionary_in(s_restored, "subpatchers"_sym);
    _dictionary* const entry = all ? dictionary_in(all, jpatcher_get_boxpath(x)) : nullptr;
    if (entry && is_of(x, entry) && mark_restored(x))
        init_patcher(x, entry);
}

// Its edits are done again once somebody edits the device.
static void keep_for_device(_dictionary* d, symbol* filepath) {
    // Kept under the path of the device or, without one, under its title; with neither there is no
    // key to find it by. The workspace gets a clone, as d stays with the caller.
    symbol* const key = given(filepath) ? filepath : text_at(d, "title"_sym);
    if (!given(key))
        return;
    post("Edits to QDV device will be recovered when edited (device is at %s)", key->name);
    if (_dictionary* const copy = dictionary_clone(d))
        zubworkspace_adddata(zubworkspace_getglobal(), key, copy);
}

// Two records may name one file. The second finds the patcher that the first brought back, sees
// its mark, and loads the file once more.
static _jpatcher* open_file(const File& file) {
    auto* x = (_jpatcher*)fileload_unique(file.name, file.folder, 0, 1);
    void* restored = nullptr;
    if (x && !object_obex_lookup(x, "##wasrestored##"_sym, &restored))
        x = (_jpatcher*)fileload(file.name, file.folder); // there were two windows of it
    return x;
}

// Its windows open together: another one may have brought it back.
static _jpatcher* open_collective(const File& file, symbol* filepath, symbol* entry) {
    // Symbols are unique, so comparing the pointers compares the names. Both the entry and the
    // collective have to match, since two collectives may hold patchers of the same name.
    const auto find = [=] {
        return patcher_inwindow([=](_jpatcher* x, void*) {
            return x->path > 0 && x->filename == entry && file_of(x) == filepath;
        });
    };
    _jpatcher* const open = find();
    if (open || !file.there())
        return open;
    dropload(file.name, file.folder);
    return find();
}

// Starts from the template the document was made from. Without one, or if it doesn't load, the
// document starts empty, and its edits are done on that.
static _jpatcher* new_document(_dictionary* d) {
    symbol* const name = text_at(d, "template_file_pathname"_sym);
    if (void* const made = given(name) ? templates_load(name) : nullptr)
        return (_jpatcher*)made;
    _dictionary* const empty = dictionary_new(); // without one, the next patcher would lie in it
    dictionary_appendlong(empty, "fileversion"_sym, jpatcher_get_currentfileversion());
    return newpatcher_fromdictionary(empty);
}

// Somebody has worked on in the file: what is newer there stays, and the edits go to a copy.
static bool needs_copy(_dictionary* d) {
    // Compares the stamp in the log with the file on the disk. No copy is made if the file is
    // gone, if the log has no stamp, or for patchers of a collective and of a rondo, which aren't
    // opened from a plain file here.
    const File file(text_at(d, "filepath"_sym));
    if (!file.there() || dictionary_hasentry(d, "rondoowner"_sym) ||
        given(text_at(d, "collectiveentry"_sym)))
        return false;
    const FileStamp before = editorlog_file(text_at(d, "logfilename"_sym)->name);
    return before && before != filestamp(file.name, file.folder);
}

// Else, as with logs of older programs, only some of the edits may fit the newer file.
static bool holds_origin(_dictionary* d) {
    // True if the log has the whole contents or those the edits build on. It decides which of its
    // two messages tell_copy shows.
    const char* const log = text_at(d, "logfilename"_sym)->name;
    return Owned<_dictionary>(editorlog_whole(log)) || Owned<_dictionary>(editorlog_builton(log));
}

// As its log holds it, which is more than its file does: for that file, or as a new document.
static _jpatcher* open_whole(_dictionary* d, void* project, bool copies) {
    // The contents come from the log if it holds them whole. Only for a copy are there two more
    // sources: the contents the edits build on, then the file as it is now. Null sends
    // open_patcher on to the other ways.
    _dictionary* whole = editorlog_whole(text_at(d, "logfilename"_sym)->name);
    const bool logged = whole;
    File file(text_at(d, "filepath"_sym));
    if (!whole && copies)
        whole = editorlog_builton(text_at(d, "logfilename"_sym)->name);
    if (!whole && copies)
        dictionary_read(file.name, file.folder, &whole);
    if (!whole)
        return nullptr;
    t_pathid folder = editorlog_folder(whole);
    // A copy must not be tied to the file, so file is emptied, but only after its folder has
    // served as the one to search. The missing file name is also how
    // jpatcher_dorestorefromzubworkspace knows a copy.
    if (copies) {
        folder = folder ? folder : file.folder;
        file = File(nullptr);
    }
    // While it loads, names in the contents are looked up from this folder, as they would be if
    // the file itself were opened. The former one is put back below.
    const t_pathid searched = path_getdefault();
    path_restoredefault(folder);
    if (project) // its objects find the project's files
        eventcontext_begin(EVENTCONTEXT_UNKNOWN, EVENTVARIANT_NONE, nullptr, project);
    // Raised for the loading, with the former value handed to lowload_postload, so that loads
    // within loads keep their count.
    const long nested = std::exchange(g_loader_inlowload, 1);
    auto* const x = (_jpatcher*)jpatcher_load_fromdictionary(
        file.name, *file.name ? file.folder : folder, whole, 0, nullptr);
    if (x && project) {
        object_attr_setobj(x, "project"_sym, project);
        object_method(project, "patcheropened"_sym, x); // it opens its main patchers soon
    }
    // Only for contents from the log, and before lowload_postload finishes the load. keep reads
    // whole, so whole is freed at the very end.
    if (x && logged && LastStates::current())
        LastStates::current()->keep(x, whole);
    lowload_postload(x, nested);
    if (project)
        eventcontext_end();
    path_restoredefault(searched);
    object_free(whole);
    return x;
}

// Tries the ways in a fixed order: a collective, the contents in the log, the project, a device in
// a rondo, the file, and last a new document. Null means that nothing was opened.
static _jpatcher* open_patcher(_dictionary* d, bool copies) {
    symbol *const filepath = text_at(d, "filepath"_sym), *const projectpath =
                                                             text_at(d, "projectfilepath"_sym);
    if (symbol* const entry = text_at(d, "collectiveentry"_sym); given(entry))
        return open_collective(File(filepath), filepath, entry);
    void* project = nullptr;
    // A project that doesn't load is reported, but doesn't stop the patcher from opening without
    // it.
    if (const File file(projectpath); file.there()) {
        project = g_upcalls.project_load(file.name, file.folder);
        if (!project)
            post("crash recovery: unable to load project from path [%s]", projectpath->name);
    }
    // Comes before the test for a missing file, since a log with the whole contents can replace a
    // file that is gone.
    if (_jpatcher* const x = open_whole(d, project, copies))
        return x;
    const File file(filepath);
    if (given(filepath) && !file.there()) {
        post("crash recovery: patcher no longer exists at path [%s]", filepath->name);
        return nullptr;
    }
    if (given(projectpath)) // which may have another name, or no longer hold it
        if (void* const x = g_open_inproject(file.name, file.folder))
            return (_jpatcher*)x;
    // Such a device isn't opened from here. It is looked for among the open windows, by its file
    // or, without one, by title; if it isn't open, its record waits in the workspace.
    if (dictionary_hasentry(d, "rondoowner"_sym)) {
        symbol* const title = text_at(d, "title"_sym);
        void* const x = file.there() ? loader_findtoplevelwindow(file.name, file.folder)
                                     : patcher_inwindow([=](_jpatcher*, void* window) {
                                           return object_attr_getsym(window, "title"_sym) == title;
                                       });
        if (!x)
            keep_for_device(d, filepath);
        return (_jpatcher*)x;
    }
    // A path whose file is missing has returned above, so no file here means that the document
    // never had one.
    return file.there() ? open_file(file) : new_document(d);
}

// A log with the whole contents makes up for the missing file, as open_whole can build the patcher
// from it.
bool jpatcher_restorelacksfile(_dictionary* d) {
    main_thread_only();
    symbol* const filepath = text_at(d, "filepath"_sym);
    return given(filepath) && !File(filepath).there() &&
           !Owned<_dictionary>(editorlog_whole(text_at(d, "logfilename"_sym)->name));
}

// Without a recorded step, -1 is passed.
static void resume_lesson(const _jpatcher* x, _dictionary* d) {
    void* const application = "zub"_sym->thing;
    symbol* const file = text_at(d, "lesson"_sym);
    if (!application || !given(file))
        return;
    atom arguments[3];
    atom_setsym(arguments, file);
    atom_setsym(arguments + 1, x->patcherid);
    atom_setlong(arguments + 2, -1);
    dictionary_getatom(d, "lessonstep"_sym, arguments + 2);
    object_method_typed(application, "resumelesson"_sym, 3, arguments, nullptr);
}

// It lies behind its copy, which has a log of its own from now on.
static void tell_copy(_jpatcher* x, const File& file, bool all) {
    editorlog_contentschanged((jpatchercontroller*)x->controller, nullptr);
    char text[1024];
    snprintf(text, sizeof text,
             all ? format_tr("\"%s\" has changed since. Its older unsaved edits are in this copy.")
                 : format_tr("\"%s\" has changed since. This copy has those of its older unsaved "
                             "edits that still fit. Some may be missing."),
             file.name);
    jpatcher_warning(x, x, text);
}

// False when there are edits.
static bool forget_played(_dictionary* d) {
    // Once it answers true, the log and its entry are both gone, so later steps open the file as
    // it is and do no edits.
    if (!dictionary_hasentry(d, "clean"_sym))
        return false;
    delete_log(d);
    dictionary_deleteentry(d, "logfilename"_sym);
    return true;
}

// A collective that was built anew since may have other boxes of these names.
static void forget_replaced(_dictionary* d) {
    // Only records from a collective have this stamp. If it differs from that of the collective
    // now, the logs without edits are dropped, for the document and for the patchers in it; those
    // with edits stay.
    const FileStamp played = stamp_in(d, "collective"_sym);
    const FileStamp now = played ? stamp_at(text_at(d, "filepath"_sym)) : FileStamp();
    if (!now || played == now)
        return;
    forget_played(d);
    _dictionary* const inner = dictionary_in(d, "subpatchers"_sym);
    for (symbol* const key : keys_of(inner))
        if (_dictionary* const entry = dictionary_in(inner, key))
            forget_played(entry);
}

static void jpatcher_dorestorefromzubworkspace(_dictionary* d) {
    const File file(text_at(d, "filepath"_sym));
    forget_replaced(d);
    // needs_copy has to come first, as it reads the log that forget_played deletes. If the file is
    // newer but nothing was edited, the log goes and the file opens normally, without a copy.
    const bool copies = needs_copy(d) && !forget_played(d);
    // The newer file itself opens first. s_restored is null meanwhile, or the patchers in its
    // boxes would take the edits that are meant for the copy, since their box paths are the same.
    if (copies) {
        _dictionary* const restored = std::exchange(s_restored, nullptr);
        dropload(file.name, file.folder);
        s_restored = restored;
    }
    const bool all = copies && holds_origin(d);
    const SparedLogs spared;
    LastStates states(d);
    // Set before the document opens. untitled_foldername is called while it is still set, and then
    // it is cleared, so that the next new document doesn't get the same folder.
    untitled_goonwith(text_at(d, "writesinto"_sym)); // what it reads as it opens lies there
    _jpatcher* const x = open_patcher(d, copies);
    if (x && jpatcher_is_patcher(x))
        untitled_foldername(x);
    untitled_goonwith(nullptr);
    states.putBack();
    if (!x || !jpatcher_is_patcher(x)) // the file may be another document by now
        return states.play(nullptr);
    // Each step below may run code that closes the patcher, hence the question before each. The
    // edits come first: pages, editors and the lesson refer to boxes that may exist only once
    // these are done.
    const WalkedPatcher walked(x);
    jpatcher_restorefromzubworkspace_initpatcher(x, d);
    if (walked.there())
        jpatcher_subwindowstofront(x);
    if (walked.there())
        bpatcher_restorefiles(x, d);
    if (copies && walked.there() && !given(x->filename))
        tell_copy(x, file, all);
    if (walked.there())
        jpatchercontroller_notifyloadfinished(x->controller);
    if (walked.there())
        boxes_lookagain(x, (t_pathid)x->path);
    if (walked.there())
        openeditors_restore(x, d);
    if (walked.there()) {
        // Pages may open other patchers. With s_restored still set, a box in one of them with the
        // same path would take an entry of this document.
        _dictionary* const restored = std::exchange(s_restored, nullptr); // others may open
        bpatcher_restorepages(x, d);
        s_restored = restored;
    }
    if (walked.there())
        resume_lesson(x, d);
    states.putBack();
    // Called even if the patcher has closed meanwhile, then with null.
    states.play(walked.there() ? x : nullptr);
}

// Nothing is to be brought back, so the logs of the document and of its inner patchers are
// deleted. The list itself is not touched here.
static void jpatcher_cleanupoldworkspace(_dictionary* d) {
    delete_log(d);
    _dictionary* const all = dictionary_in(d, "subpatchers"_sym);
    for (symbol* const key : keys_of(all))
        if (_dictionary* const entry = dictionary_in(all, key))
            delete_log(entry);
}

// s_restored points to d only during this call, and d must last that long. The former value is put
// back, not null, so that a restore within another one leaves the outer one its list.
void jpatcher_restorefromzubworkspace(_dictionary* d, long restore) {
    main_thread_only();
    if (!restore)
        return jpatcher_cleanupoldworkspace(d);
    void* const workspace = zubworkspace_getglobal();
    _dictionary* const before = std::exchange(s_restored, d);
    zubworkspace_set_inside_restore(workspace, 1);
    jpatcher_dorestorefromzubworkspace(d);
    zubworkspace_set_inside_restore(workspace, 0);
    s_restored = before;
}

// The message, which any patcher answers.
extern "C" void jpatcher_restoresession(_jpatcher*, _dictionary* d, long restore) {
    // A message without a dictionary does nothing.
    if (d)
        jpatcher_restorefromzubworkspace(d, restore);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

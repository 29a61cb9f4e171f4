// What a project keeps over time: the file in its folder, or a record in its device's patcher.
#include "files/paths/diskname.h"
#include "files/paths/disktree.h"
#include "files/paths/relativepath.h"
#include "files/userfolders/settingsfile.h"
#include "kernel/containers/dictionary_files.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/watch.h"
#include "packages/files.h"
#include "packages/projects/records.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "patcher/views/obtrusiveerrors.h"
#include "platform/desktop.h"
#include "system/diskfile.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/jpatcher.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/post.h"
#include "zub/qelem.h"
#include "zub/quit.h"
#include "zub/stringutil.h"
#include "zub/sysmem.h"
#include "zub/systime.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <cstring>
#include <utility>

// Writes a project as a dictionary into the file in its folder, reads it back, and copies whole
// projects. project_changed marks a change and queues project_save_now, which serializes the
// project, merges what others wrote meanwhile, and keeps dictionary and file stamp for the next
// comparison. project_initload reads the file and lets project_deserialize restore the settings,
// then the search folders, then the items, with loading set so that this doesn't count as a
// change. A project that belongs to a device leaves saving to its patcher.
std::string project_filename(_project* x) {
    return std::string(x->name->name) + PROJECT_SUFFIX;
}

// --- Writing

// Where a folder is, in a form that holds on other machines, and as seen from the project.
static void append_reference(_project* x, _dictionary* d, const std::string& pathname) {
    char portable[PATH_NAME_SIZE] = "", relative[PATH_NAME_SIZE];
    if (pathname.empty())
        return;
    // The first form that works is taken, in this order. If none does, nothing is written, and
    // describe_place reads the missing bootpath as a folder that is away.
    for (const long type : {PATH_TYPE_DATABASE, PATH_TYPE_VX9, PATH_TYPE_TILDE, PATH_TYPE_ABSOLUTE})
        if (!path_nameconform(pathname.c_str(), portable, PATH_STYLE_SLASH, type) && *portable)
            break;
    if (!*portable)
        return;
    dictionary_appendstring(d, "bootpath"_sym, portable);
    if (project_has_path(x) && strncasecmp(portable, "vx9:/", 5) &&
        !path_torelativepath(x->path, pathname.c_str(), relative))
        dictionary_appendstring(d, "projectrelativepath"_sym, relative);
}

static void keep_place(dataspec* item, _dictionary* place) {
    // The item owns its copy. The old one is freed first, so place must not be item->place itself;
    // null just clears it.
    object_free(item->place);
    item->place = place ? dictionary_clone(place) : nullptr;
}

// While its folder is away, as it was.
static _dictionary* describe_place(_project* x, dataspec* item, t_pathid folder) {
    _dictionary* const place = dictionary_new();
    if (!place)
        return nullptr;
    append_reference(x, place, full_pathname(folder));
    // folder is 0 for a missing item. Without a bootpath the place last known is written again, so
    // that saving while a disk is away doesn't forget where the file was.
    if (dictionary_hasentry(place, "bootpath"_sym))
        keep_place(item, place);
    else if (item->place)
        dictionary_clone_to_existing(item->place, place);
    return place;
}

// Some files are found by name only for now: those saved since the start, and those in the default
// folder. That is where they have to be looked for the next time.
static t_pathid found_for_now(_project* x, const dataspec* item) {
    const t_pathid folder = item->folder ? item->folder->path : (t_pathid)0;
    t_pathid inside = 0;
    // Gives 0 if the file can be found again without help: through the item's path, through the
    // search path, or by its name inside the project. An item without a folder gives 0 too.
    return item->path || path_insearchpath(folder) ||
                   (!project_doresolvefile(x, item->name->name, &inside, 1) && inside == folder)
               ? (t_pathid)0
               : folder;
}

static _dictionary* describe_item(_project* x, dataspec* item) {
    _dictionary* const d = dictionary_new();
    if (!d)
        return nullptr;
    const t_pathid fornow = found_for_now(x, item), folder = fornow ? fornow : item->path;
    dictionary_appendstring(d, "kind"_sym, item->kind);
    // A file found for now is written as local and with its folder, though the item in memory
    // stays as it was.
    if (item->local || fornow)
        dictionary_appendlong(d, "local"_sym, 1);
    if (item->toplevel)
        dictionary_appendlong(d, "toplevel"_sym, 1);
    // A missing item has no folder but may have a remembered place, which must go into the file
    // again or this save would drop it.
    if (folder || (item->missing && item->place))
        if (_dictionary* const place = describe_place(x, item, folder))
            dictionary_appenddictionary(d, "singleton"_sym, place);
    if (!folder && !item->missing)
        keep_place(item, nullptr); // it is found without
    return d;
}

_dictionary* project_serialize_contents(_project* x, long leavetoplevel) {
    _dictionary* const contents = dictionary_new();
    for (long i = 0; catref* category = project_getcategoryreference(x, i); ++i) {
        _dictionary* const items = project_category_to_dict(x, category);
        const std::vector<symbol*> names = keys_of(items);
        // A category without items gets no entry, while one whose items are all skipped below is
        // still written, as an empty dictionary.
        _dictionary* const written = names.empty() ? nullptr : dictionary_new();
        if (!written)
            continue;
        for (symbol* name : names)
            if (dataspec* const item = item_at(items, name); item && item->isexplicit &&
                                                             item->path != PROJECT_INPATCHER &&
                                                             !(leavetoplevel && item->toplevel))
                dictionary_appenddictionary(written, name, describe_item(x, item));
        dictionary_appenddictionary(contents, category->name, written);
    }
    return contents;
}

_dictionary* project_serialize_searchpath(_project* x) {
    _dictionary* const all = dictionary_new();
    long count = 0;
    for (const searchpathentry* entry : project_searchpath_entries(x)) {
        // The project's own folder is left out, because project_deserialize adds it by itself.
        if (entry->self || (!entry->path && !entry->properties))
            continue;
        _dictionary* d;
        if (entry->path) {
            d = dictionary_new();
            append_reference(x, d, entry->pathname->name);
        } else {
            d = dictionary_clone(entry->properties); // its folder may come back
        }
        if (!d)
            continue;
        dictionary_appendstring(d, "label"_sym, entry->label->name);
        dictionary_appendlong(d, "recursive"_sym, entry->recursive);
        dictionary_appendlong(d, "enabled"_sym, entry->enabled);
        dictionary_appendlong(d, "includeincollective"_sym, entry->includeincollective);
        // Skipped entries use up no number: with the own folder first and two others after it, the
        // keys are "0" and "1".
        dictionary_appenddictionary(all, gensym(std::to_string(count++).c_str()), d);
    }
    return all;
}

void project_take_viewrect(_project* x) {
    void* const view = x->projectwindow ? jpatcher_get_firstview(x->projectwindow) : nullptr;
    _rect rect;
    // Without a window, or with one that has no width yet, the last known rectangle stays.
    if (!view || object_attr_get_rect(view, "rect"_sym, &rect) || rect.width < 1)
        return;
    const double values[] = {rect.x, rect.y, rect.width, rect.height};
    std::copy_n(values, 4, x->viewrect);
}

_dictionary* project_serialize(_project* x) {
    // The caller owns the result. Besides describing the project, this brings viewrect and the
    // remembered places of its items up to date.
    _dictionary* const d = dictionary_new();
    if (!d)
        return nullptr;
    // The name of a device comes from its patcher, as read_name shows.
    if (!project_is_device(x))
        dictionary_appendstring(d, "name"_sym, x->name->name);
    dictionary_appendlong(d, "version"_sym, 1);
    dictionary_appendlong(d, "creationdate"_sym, (long)x->creationdate);
    dictionary_appendlong(d, "modificationdate"_sym, (long)x->modificationdate);
    project_take_viewrect(x);
    atom rect[4];
    for (int i = 0; i < 4; ++i)
        atom_setfloat(rect + i, x->viewrect[i]);
    dictionary_appendatoms(d, "viewrect"_sym, 4, rect);
    // With devpathtype set, project_deserialize turns autoorganize off in memory. If the file said
    // 1, the field is now 0 and autoorganizesaved still 1; writing the field would lose the
    // setting.
    dictionary_appendlong(d, "autoorganize"_sym,
                          x->devpathtype ? x->autoorganizesaved : x->autoorganize);
    dictionary_appendlong(d, "hideprojectwindow"_sym, x->hideprojectwindow);
    dictionary_appendlong(d, "showdependencies"_sym, x->showdependencies);
    dictionary_appendlong(d, "autolocalize"_sym, x->autolocalize);
    if (x->browsertext != ps_)
        dictionary_appendstring(d, "browsertext"_sym, x->browsertext->name);
    dictionary_appenddictionary(d, "contents"_sym, project_serialize_contents(x, 0));
    dictionary_appenddictionary(d, "layout"_sym, dictionary_new());
    dictionary_appenddictionary(d, "searchpath"_sym, project_serialize_searchpath(x));
    if (_dictionary* const copies = project_serialize_copies(x))
        dictionary_appenddictionary(d, "copies"_sym, copies);
    dictionary_appendlong(d, "detailsvisible"_sym, x->detailsvisible);
    dictionary_appendlong(d, "kdevtype"_sym, x->kdevtype);
    dictionary_appendlong(d, "readonly"_sym, x->readonly);
    dictionary_appendlong(d, "devpathtype"_sym, x->devpathtype);
    dictionary_appendstring(d, "devpath"_sym, x->devpath->name);
    dictionary_appendlong(d, "sortmode"_sym, x->sortmode);
    dictionary_appendlong(d, "viewmode"_sym, x->viewmode);
    return d;
}

void project_changed(_project* x) {
    // Fields that are filled while the file is read aren't changes, and during freeing nothing new
    // is to be queued.
    if (x->busy || x->freeing || x->loading)
        return;
    // While the patcher itself is being loaded it isn't marked, or it would look changed as soon
    // as it is open.
    if (x->devicepatcher && !jpatcher_in_toplevel_load(x->devicepatcher))
        jpatcher_set_dirty(x->devicepatcher, 1); // which holds the project
    // This replaces PROJECT_WINDOWMOVED as well, so the place of the window is written along with
    // the change.
    x->unsaved = 1;
    qelem_set(x->saveqelem);
}

static std::string folder_named(_dictionary* entry) {
    // The path seen from the project comes first, since it is the same for colleagues who keep the
    // project somewhere else.
    for (symbol* key : {"projectrelativepath"_sym, "bootpath"_sym, "path"_sym})
        if (const std::string name = conformed_at(entry, key); !name.empty())
            return name;
    return "";
}

// The search folders of a project's file have numbers. Two people may have added different ones as
// number 1: while their files are compared, each goes by its own name.
static void key_searchfolders(_dictionary* d, bool bynumber) {
    _dictionary* const folders = dictionary_in(d, "searchpath"_sym);
    std::vector<std::pair<std::string, _dictionary*>> all;
    // The entries are all taken out before the first goes back, so a new key can't meet an old
    // one. By number, "libs" and "media" become "0" and "1", as all.size() is the count before the
    // entry is added.
    for (symbol* key : keys_of(folders))
        if (_dictionary* const entry = dictionary_in(folders, key)) {
            all.emplace_back(bynumber ? std::to_string(all.size()) : folder_named(entry),
                             dictionary_clone(entry));
            dictionary_deleteentry(folders, key);
        }
    for (const auto& [key, entry] : all)
        dictionary_appenddictionary(folders, gensym(key.c_str()), entry);
}

// The file as it now stands, with what was changed here; or null when nobody else has written it
// since. A colleague's items may have come with it.
static _dictionary* file_ofothers(_project* x, const char* name, _dictionary* now) {
    const projectparts& parts = *x->parts;
    const FileStamp stamp = filestamp(name, x->path);
    _dictionary* file = nullptr;
    // Merging needs a file that is there, a state known from before, and a stamp that differs from
    // the one kept. Otherwise project_save_now writes its own dictionary.
    if (stamp && parts.written && stamp != parts.stamp)
        dictionary_readunconverted(name, x->path, &file);
    if (!file)
        return nullptr;
    // These are copies because the keys are changed in place, while project_save_now still needs
    // now, and written has to stay as it was in case the write fails.
    const Owned<_dictionary> before(dictionary_clone(parts.written.get())),
        ours(dictionary_clone(now));
    for (_dictionary* const each : {before.get(), ours.get(), file})
        key_searchfolders(each, false);
    // What changed from before to ours is carried over into file. With A in before, B added here
    // and C added by a colleague, file ends up with A, B and C.
    settings_takechanges(before.get(), ours.get(), file);
    key_searchfolders(file, true);
    return file;
}

// Where its window was doesn't count, nor what its file, of another machine or an older program,
// says otherwise.
static bool has_unsavedchanges(_project* x) {
    if (x->unsaved == PROJECT_WINDOWMOVED)
        return false;
    const auto settings = [](_dictionary* d) {
        for (symbol* each : {"modificationdate"_sym, "viewrect"_sym, "viewmode"_sym, "sortmode"_sym,
                             "detailsvisible"_sym})
            if (dictionary_hasentry(d, each))
                dictionary_deleteentry(d, each);
        // Takes over the dictionary it was given, so callers pass a new one or a clone.
        return Owned<_dictionary>(d);
    };
    const projectparts& parts = *x->parts;
    // A state given up in project_may_close counts as known, so the same changes aren't brought up
    // twice. If nothing is known, an empty dictionary stands in and the settings count as changes.
    _dictionary* const known = (parts.givenup ? parts.givenup : parts.written).get();
    const Owned<_dictionary> now = settings(project_serialize(x)),
                             before = settings(known ? dictionary_clone(known) : dictionary_new()),
                             changed(dictionary_clone(before.get()));
    // changed is just there to be written to; what matters is whether anything had to be carried
    // over into it.
    return settings_takechanges(before.get(), now.get(), changed.get());
}

static void withdraw_warning(_project* x) {
    // told is an id and not a pointer, so a window that has closed meanwhile is simply not found.
    if (_jpatcher* const patcher = jpatcher_frompatcherid(std::exchange(x->parts->told, nullptr)))
        jpatcher_withdraw(patcher, x->parts->warning.c_str());
}

static std::string text_offailure(_project* x, long code) {
    char text[1024];
    snprintf(text, sizeof text, format_tr("%s can't be saved%s."), project_filename(x).c_str(),
             str_tr(disk_reason(code)));
    return text;
}

// Once, in a window where somebody sees it, until it can be written again.
static void warn_unsaved(_project* x, long code) {
    projectparts& parts = *x->parts;
    // While the window with the warning is open there is no second one. Once it has closed, the
    // next failure warns again.
    if (x->freeing || jpatcher_frompatcherid(parts.told) || !has_unsavedchanges(x))
        return;
    // The project's own window is preferred, then the document of the first item that
    // project_playsitem accepts. With neither, the error posted by project_save_now has to do.
    void* shown = x->projectwindow;
    for (const auto& [lower, item] : parts.byname)
        if (!shown && project_playsitem(item))
            shown = item->document;
    if (!shown)
        return;
    parts.told = jpatcher_patcherid((_jpatcher*)shown);
    parts.warning = text_offailure(x, code);
    jpatcher_warning(shown, shown, parts.warning.c_str());
}

bool project_may_close(_project* x) {
    // The project may be freed while the question is on the screen, so there is checked before x
    // is touched again.
    const ObjectWatch there(x);
    // "Try Again" just goes round the loop, which saves anew. If the window's place is all that
    // couldn't be written, the project may close without a question.
    while (const long code = project_save_now(x)) {
        if (!has_unsavedchanges(x))
            return true;
        const long answer = g_desktop.advise(
            nullptr, text_offailure(x, code).c_str(),
            str_tr("Changes in its list of files and in its settings would be lost."),
            str_tr("Try Again"), str_tr("Cancel"), str_tr("Don't Save"), 1, 1, 1);
        if (!there || answer == ADVISE_SECOND)
            return false;
        if (answer == ADVISE_THIRD) {
            // unsaved stays set, so project_free tries to save once more; with this state
            // remembered, another failure then shows no new warning.
            x->parts->givenup.reset(project_serialize(x));
            return true;
        }
    }
    return true;
}

long project_save_now(_project* x) {
    // A file that couldn't be read must not be written over, and the record of a device is in its
    // patcher. None of these cases counts as a failure, so project_may_close lets them pass.
    if (!x->unsaved || x->busy || x->unreadable || !project_has_path(x) || x->devicepatcher)
        return KERR_NONE;
    x->modificationdate = systime_seconds();
    Owned<_dictionary> d(project_serialize(x));
    if (!d)
        return KERR_OUT_OF_MEMORY;
    const std::string name = project_filename(x);
    // The watchers rest so that our own write isn't taken for a change from outside. They start
    // again even when the write fails.
    project_filewatchers_stop(x);
    const Owned<_dictionary> others(file_ofothers(x, name.c_str(), d.get()));
    const long result = dictionary_write(others ? others.get() : d.get(), name.c_str(), x->path);
    project_filewatchers_start(x);
    if (result) {
        // unsaved keeps its mark on this way out, so the next call tries again.
        object_error(x, "can't write \"%s\": error %ld", name.c_str(), result);
        warn_unsaved(x, result);
        return result;
    }
    withdraw_warning(x);
    x->unsaved = 0;
    x->parts->givenup.reset();
    // written is what this project had, without the items of others. The empty stamp then differs
    // from that of the file, so the next save merges again and doesn't wipe those items out.
    x->parts->written = std::move(d);
    x->parts->stamp = others ? FileStamp() : filestamp(name.c_str(), x->path); // they stay in it
    return KERR_NONE;
}

// --- Reading

char* project_dictionary_getconformedstring(_dictionary* d, symbol* key) {
    // Gives null when the key is missing or its value can't be had as a string. The caller frees
    // the result with sysmem_freeptr.
    const char* text = nullptr;
    if (!dictionary_entryisstring(d, key) && !dictionary_hasentry(d, key))
        return nullptr;
    if (dictionary_getstring(d, key, &text) || !text)
        return nullptr;
    const std::string composed = conformed(text);
    auto* const copy = (char*)sysmem_newptr((long)composed.size() + 1);
    if (copy)
        memcpy(copy, composed.c_str(), composed.size() + 1);
    return copy;
}

std::string conformed_at(_dictionary* d, symbol* key) {
    // A missing key and an empty text look the same to callers, which test the result with
    // empty().
    char* const found = project_dictionary_getconformedstring(d, key);
    const std::string text = found ? found : "";
    sysmem_freeptr(found);
    return text;
}

void project_placebeside(_project* x, void* patcher) {
    constexpr double gap = 60; // for the frames and the toolbar
    _rect rect{};
    jpatcher_get_rect(patcher, &rect);
    // With a viewrect of 100, 80, 300, 500 the left edge lands at 100 + 300 + 60 = 460 and the top
    // at 80. The patcher keeps its own size.
    jpatcher_setrect(patcher, x->viewrect[0] + x->viewrect[2] + gap, x->viewrect[1], rect.width,
                     rect.height);
}

static void open_toplevel(_project* x, symbol* name) {
    // This runs deferred and so gets a name, not the item, which may be gone by then. For the same
    // reason the item is looked up again after opening. One that already has a document is left
    // alone.
    dataspec* item = nullptr;
    if (project_itemname_is_unique(x, name->name, &item) || item->document)
        return;
    project_open_dataspec_vis(x, item, 0);
    if (project_itemname_is_unique(x, name->name, &item) || !item->document)
        return;
    // Nobody has given the window of an empty patcher its place. It would cover that of the
    // project.
    if (!x->hideprojectwindow && jpatcher_is_patcher(item->document) &&
        !jpatcher_get_firstobject(item->document))
        project_placebeside(x, item->document);
    object_method(item->document, "vis"_sym);
}

static void open_later(_project* x, dataspec* item) {
    // While quiet is set nothing is queued here; project_endquiet goes through the items later and
    // makes up for it.
    if (!x->noautoopen && !x->quiet && item->toplevel && project_spec_ispatcher(item))
        defer_low(x, (method)open_toplevel, item->name, 0, nullptr);
}

bool project_endquiet(_project* x) {
    // quiet is cleared before the walk, since open_later does nothing while it is set. A second
    // call finds 0 and returns false.
    if (!std::exchange(x->quiet, 0))
        return false;
    project_organize_setup(x, 1);
    const auto open = +[](_project* project, dataspec* item, catref*, void*) {
        open_later(project, item);
        return 0L;
    };
    project_iterate_specs(x, open, nullptr);
    defer_low(x, (method)project_openactions_read, nullptr, 0, nullptr);
    return true;
}

t_pathid project_saved_place(_project* x, _dictionary* place) {
    t_pathid folder = 0;
    char name[PATH_NAME_SIZE];
    if (!place)
        return 0;
    const std::string absolute = conformed_at(place, "bootpath"_sym),
                      relative = conformed_at(place, "projectrelativepath"_sym);
    // A name left over means that the path doesn't end at a folder, so it isn't taken. If the
    // relative path fails as well the result is 0, and read_item keeps the record for another
    // time.
    if (!absolute.empty() && !path_frompathname(absolute.c_str(), &folder, name) && !*name)
        return folder;
    if (!relative.empty() && x->path < 0 &&
        !path_fromrelativepath(x->path, relative.c_str(), name, &folder, 0) && !*name)
        return folder;
    return 0;
}

static void read_item(_project* x, symbol* key, _dictionary* entry) {
    const std::string name = conformed(key->name);
    if (!is_plainname(name.c_str()))
        return object_warn(x, "\"%s\" can't be the name of a file", name.c_str());
    long local = 0, toplevel = 0;
    dictionary_getdeflong(entry, "local"_sym, &local, 0);
    dictionary_getdeflong(entry, "toplevel"_sym, &toplevel, 0);
    const std::string kind = conformed_at(entry, "kind"_sym);
    dataspec* item = nullptr;
    // The name may be there already, as when a file is listed twice. An item that is present just
    // takes over the flags; a missing one is deleted and made anew, as this entry may lead to the
    // file.
    if (!project_itemname_is_unique(x, name.c_str(), &item) &&
        !project_item_istwin(item, name.c_str())) {
        if (!item->missing) {
            item->isexplicit = true;
            item->local = local;
            item->toplevel = toplevel;
            return;
        }
        project_delete_dataspec(x, item, 1);
    }
    _dictionary* const place = dictionary_in(entry, "singleton"_sym);
    item = project_create_dataspec(x, name.c_str(), kind.empty() ? nullptr : kind.c_str(), 1, local,
                                   toplevel, project_saved_place(x, place));
    if (!item)
        return;
    // Kept even if the folder wasn't found, so that describe_place can write it again.
    keep_place(item, place);
    if (project_add_dataspec(x, item)) {
        error("project: error adding dataspec for %s (invalid data type)", item->name->name);
        // The item didn't get into a dictionary, so project_remove_items wouldn't find it and it
        // has to be freed here.
        return project_free_dataspec(x, item);
    }
    open_later(x, item);
}

long project_deserialize_contents(_project* x, _dictionary* contents) {
    for (symbol* key : keys_of(contents)) {
        catref* category;
        // An unknown category is merely reported. Its items are read all the same, because
        // read_item goes by the kind in their own entries.
        if (project_resolve_catname(x, key->name, &category))
            object_warn(x, "invalid category %s in project %s", key->name, x->name->name);
        _dictionary* const items = dictionary_in(contents, key);
        for (symbol* name : keys_of(items))
            if (_dictionary* const entry = dictionary_in(items, name))
                read_item(x, name, entry);
    }
    return KERR_NONE;
}

long project_deserialize_searchpath(_project* x, _dictionary* searchpath) {
    for (symbol* key : keys_of(searchpath))
        if (_dictionary* const entry = dictionary_in(searchpath, key))
            project_deserialize_searchpath_impl(x, entry);
    return KERR_NONE;
}

// In its file, when that isn't its name any more.
static std::string former_name(_project* x, _dictionary* d) {
    // A file that has no name in it counts as not renamed.
    const std::string name = conformed_at(d, "name"_sym);
    return !project_is_device(x) && x->name && name != x->name->name ? name : "";
}

static void read_name(_project* x, _dictionary* d) {
    if (project_is_device(x)) {
        x->name = project_devicename(x->devicepatcher);
        if (x->name == ps_)
            object_warn(x, "missing device name");
    } else if (const std::string name = former_name(x, d); !name.empty()) {
        // x->name is kept; what the file says is just reported.
        object_warn(x, "project '%s' has been renamed to '%s'", name.c_str(), x->name->name);
    }
    if (!x->name || x->name == ps_)
        warn("project has invalid name (project_deserialize()): what went wrong?");
    long version = 1;
    dictionary_getdeflong(d, "version"_sym, &version, 1);
    // project_serialize writes 1. A file with a higher number is reported and then read like the
    // others.
    if (version > 1) {
        const std::string name = conformed_at(d, "name"_sym);
        object_warn(x, "project %s created with a newer version of Zub",
                    name.empty() ? x->name->name : name.c_str());
    }
}

long project_deserialize(_project* x, _dictionary* d) {
    if (!d)
        return KERR_GENERIC;
    const auto number = [d](symbol* key, long absent) {
        long value = absent;
        dictionary_getdeflong(d, key, &value, absent);
        return value;
    };
    const auto flag = [&](const char* key, char& field) {
        // An absent key leaves the field as it is, and any number other than 0 becomes 1.
        field = number(gensym(key), field) != 0;
    };
    // The old value is put back at the end instead of 0, because the caller may be loading
    // already.
    const char wasloading = std::exchange(x->loading, 1);
    read_name(x, d);
    x->creationdate = (uint64_t)number("creationdate"_sym, (long)x->creationdate);
    x->modificationdate = (uint64_t)number("modificationdate"_sym, (long)x->modificationdate);
    long count = 0;
    atom* atoms = nullptr;
    if (!dictionary_getatoms(d, "viewrect"_sym, &count, &atoms) && count == 4)
        for (int i = 0; i < 4; ++i)
            x->viewrect[i] = atom_getfloat(atoms + i);
    flag("preferlocal", x->preferlocal);
    flag("hideprojectwindow", x->hideprojectwindow);
    flag("showdependencies", x->showdependencies);
    flag("autolocalize", x->autolocalize);
    flag("detailsvisible", x->detailsvisible);
    x->browsertext = gensym(conformed_at(d, "browsertext"_sym).c_str());
    // A type that the project already has wins over that of the file.
    if (!x->kdevtype)
        x->kdevtype = number("kdevtype"_sym, 0);
    // Without this key the project counts as read-only.
    x->readonly = number("readonly"_sym, 1) != 0;
    project_set_devpathtype(x, number("devpathtype"_sym, 0));
    const std::string devpath = conformed_at(d, "devpath"_sym);
    project_set_devpath(x, devpath.empty() ? "." : devpath.c_str(), 0);
    if (!project_is_device(x))
        for (symbol* name : {"devpathtype"_sym, "devpath"_sym})
            object_attr_setdisabled(x, name, 1);
    // x->path may change here, so this comes before the search folders and items, whose relative
    // paths are resolved against it.
    if (const t_pathid folder = project_getprojectfolder(x))
        x->path = folder;
    if (dictionary_hasentry(d, "autoorganize"_sym)) {
        flag("autoorganize", x->autoorganize);
        x->autoorganizesaved = x->autoorganize;
        // This relies on devpathtype having been set above. The value from the file lives on in
        // autoorganizesaved.
        if (x->devpathtype)
            x->autoorganize = 0;
    }
    // The list is emptied first, the own folder included, or reading a second time would add to
    // the old entries. project_searchpath_addself puts the own folder back.
    for (searchpathentry* each : project_searchpath_entries(x))
        project_searchpath_remove(x, each);
    if (_dictionary* const searchpath = dictionary_in(d, "searchpath"_sym))
        project_deserialize_searchpath(x, searchpath);
    project_searchpath_addself(x);
    // The cache is rebuilt after the search folders and before the items, so that it already
    // covers the new folders when the first item is made.
    project_pathcache_rebuild(x);
    if (_dictionary* const contents = dictionary_in(d, "contents"_sym))
        project_deserialize_contents(x, contents);
    project_deserialize_copies(x, dictionary_in(d, "copies"_sym));
    x->sortmode = number("sortmode"_sym, x->sortmode);
    flag("viewmode", x->viewmode);
    if (!project_is_frozendevice(x, nullptr))
        project_organize_setup(x, 1);
    x->loading = wasloading;
    return KERR_NONE;
}

long project_initload(_project* x) {
    const t_pathid folder = project_has_path(x) ? project_getprojectfolder(x) : (t_pathid)0;
    if (!folder)
        return KERR_GENERIC;
    const std::string name = project_filename(x);
    _dictionary* d = nullptr;
    if (dictionary_readunconverted(name.c_str(), folder, &d) || !d) {
        // No file at all means a new project, which can be saved later. A file that is there but
        // can't be read stops project_save_now from writing.
        x->unreadable = path_exists(folder, name.c_str()) != 0;
        if (x->unreadable)
            object_error(x, "can't read \"%s\": it stays as it is, and changes aren't saved",
                         name.c_str());
        return KERR_GENERIC;
    }
    // The project may have items from an earlier reading, which would otherwise mix with those of
    // the file.
    project_remove_items(x);
    const bool renamed = !former_name(x, d).empty();
    project_deserialize(x, d);
    // Without writing the new name, read_name would report the renaming at the next opening too.
    if (renamed) { // which has been said: the rest of the file stays as it is
        dictionary_appendstring(d, "name"_sym, x->name->name);
        project_filewatchers_stop(x);
        dictionary_write(d, name.c_str(), folder);
        project_filewatchers_start(x);
    }
    // parts takes d over, and the next save is compared with it. The stamp is taken after the
    // write above, or that write would look like a colleague's.
    x->parts->written.reset(d);
    x->parts->stamp = filestamp(name.c_str(), folder);
    const auto take_opened = +[](_project* x, dataspec* item, catref*, void*) {
        project_take_opened(x, item);
        return 0L;
    };
    project_iterate_specs(x, take_opened, nullptr); // they find all of its files now
    project_view_update(x);
    // For a quiet project this is queued by project_endquiet instead.
    if (!x->quiet)
        defer_low(x, (method)project_openactions_read, nullptr, 0, nullptr);
    return KERR_NONE;
}

// --- Copies

// The old project's folder is no search folder of the copy.
static void forget_old_folder(_dictionary* d, t_pathid old) {
    _dictionary* const searchpath = dictionary_in(d, "searchpath"_sym);
    _dictionary* const entry = dictionary_in(searchpath, "0"_sym);
    if (!entry)
        return;
    // Just entry "0" is looked at, by its path and then by its bootpath. It goes if one of them
    // leads exactly to the old folder; a folder below that stays.
    for (symbol* key : {"path"_sym, "bootpath"_sym}) {
        t_pathid folder = 0;
        char name[PATH_NAME_SIZE];
        if (!path_frompathname(conformed_at(entry, key).c_str(), &folder, name) && folder == old &&
            !*name) {
            dictionary_deleteentry(searchpath, "0"_sym);
            return;
        }
    }
}

// What lies inside the copied folder is meant there, and all else where it is, though the way to it
// may lead somewhere else now.
static void place_anew(_dictionary* place) {
    // "media" loses its bootpath and is found inside the copy; "../shared" loses its relative path
    // and is found where it was. A place that has just one of the two keeps it, as nothing else
    // would lead there.
    const std::string relative = conformed_at(place, "projectrelativepath"_sym);
    if (!relative.empty() && dictionary_hasentry(place, "bootpath"_sym))
        dictionary_deleteentry(place, relative.starts_with("..") ? "projectrelativepath"_sym
                                                                 : "bootpath"_sym);
}

static void place_anew_all(_dictionary* d) {
    // Both parts hold references made by append_reference: the search folders directly, the items
    // in their "singleton".
    _dictionary* const searchpath = dictionary_in(d, "searchpath"_sym);
    _dictionary* const contents = dictionary_in(d, "contents"_sym);
    for (symbol* key : keys_of(searchpath))
        place_anew(dictionary_in(searchpath, key));
    for (symbol* category : keys_of(contents)) {
        _dictionary* const items = dictionary_in(contents, category);
        for (symbol* name : keys_of(items))
            place_anew(dictionary_in(dictionary_in(items, name), "singleton"_sym));
    }
}

// Files that were removed, versions of before, and older archives.
static bool stays_athome(const std::string& path) {
    const std::string name = disk_lastname(path);
    const size_t backup = name.find(".bak");
    // ".bak" counts at the end or before a dot or a space: "song.bak" (4 + 4 = 8 characters) and
    // "song.bak.2" stay at home, "song.bakery" is copied. The end is tested first, because strchr
    // would also find the closing zero.
    return project_setaside(name.c_str()) || name == ".git" || name.ends_with(".zubzip") ||
           (backup != name.npos && (name.size() == backup + 4 || strchr(". ", name[backup + 4])));
}

static t_pathid copy_folder(_project* x, t_pathid destination, const char* name, bool forothers) {
    t_pathid made = 0;
    if (!forothers)
        return path_copyfolder(x->path, destination, name, 1, &made) ? (t_pathid)0 : made;
    if (path_createfolder(destination, name, &made) || !made)
        return 0;
    // The filter names what is wanted, hence the negation. A folder that it turns down, such as
    // ".git", isn't part of the copy.
    const auto wanted = [](const std::string& below, bool) { return !stays_athome(below); };
    return disk_copycontents(diskfolder(x->path).path, diskfolder(made).path, wanted) ? (t_pathid)0
                                                                                      : made;
}

static _project* clone(_project* x, const char* name, t_pathid destination, bool forothers) {
    if (!destination)
        destination = project_get_defaultpath(x);
    // A folder that already has this name is refused, so the copy doesn't mix with what is in it.
    if (!destination || !project_has_path(x) || !name || !is_plainname(name) ||
        path_exists(destination, name))
        return nullptr;
    // The copy is made from the disk, so the project is marked as unsaved to have its file written
    // even without changes. If that fails there is no copy, as it would lack what is still in
    // memory.
    if (!x->unreadable) {
        x->unsaved = 1;
        if (project_save_now(x))
            return nullptr;
    }
    const t_pathid folder = copy_folder(x, destination, name, forothers);
    if (!folder)
        return nullptr;
    const std::string before = project_filename(x), now = std::string(name) + PROJECT_SUFFIX;
    _dictionary* d = nullptr;
    // project_initload looks for a file named like the project, so the copied one is renamed
    // unless it has that name already.
    if ((before != now && path_renamefile(before.c_str(), folder, now.c_str())) ||
        dictionary_readunconverted(now.c_str(), folder, &d) || !d)
        return nullptr;
    dictionary_appendstring(d, "name"_sym, name);
    // This has to come before place_anew_all, which may take away the bootpath by which the old
    // folder is recognised.
    forget_old_folder(d, x->path);
    place_anew_all(d);
    const long failed = dictionary_write(d, now.c_str(), folder);
    object_free(d);
    // The file must be finished by now, since project_new reads it. PROJECT_NOAUTOOPEN keeps the
    // copy from opening its top-level patchers.
    return failed ? nullptr
                  : (_project*)object_new("nobox"_sym, "project"_sym, gensym(name), (long)folder,
                                          (long)(PROJECT_NOAUTOOPEN | PROJECT_NODATABASE));
}

_project* project_clone(_project* x, const char* name, short destination) {
    return clone(x, name, destination, false);
}

// Unlike project_clone, this leaves out what stays_athome picks, so the copy lacks backups,
// archives and the like.
_project* project_clone_forothers(_project* x, const char* name, t_pathid destination) {
    return clone(x, name, destination, true);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

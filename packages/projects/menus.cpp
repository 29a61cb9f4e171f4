// The menus of the tree in a project window, and what can be dropped there.
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/watch.h"
#include "packages/files.h"
#include "packages/projects/messages.h"
#include "patcher/patcher.h"
#include "patcher/windowcalls.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/fileformat.h"
#include "zub/jdrag.h"
#include "zub/jpatcher.h"
#include "zub/loader.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/registry.h"
#include "zub/stringutil.h"
#include "zub/sysmem.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <string>

// Answers what the tree in a project window asks about drops, drags and menus, and carries out
// what was picked there. A drop is first tested by project_candropfiles or
// project_item_acceptsdrag, and the matching drop function then changes the project item by item.
// The menu functions build labels whose positions come back as the index in
// project_contextualmenuresult, so both sides must keep the same order. A request names an item by
// category and name, which find_item looks up, giving null when either is missing. Copying and
// saving run with the project's file watchers stopped, and changed items are then watched at their
// new place.
static dataspec* find_item(_project* x, catref* category, symbol* name) {
    return category && name ? item_at(project_category_to_dict(x, category), name) : nullptr;
}

// --- Files from outside

long project_candropfiles(_project*, catref* category, symbol* item, long count, atom* paths) {
    // Without a category no path is examined: the answer depends on the item alone, which must be
    // there and differ from ps_.
    if (!category)
        return item && item != ps_;
    // One bad path refuses the whole drop. An empty name after the split means the path is a
    // folder, and a category takes none.
    for (long i = 0; i < count; ++i) {
        char name[PATH_NAME_SIZE];
        t_pathid folder = 0;
        if (path_frompathname(atom_getsym(paths + i)->name, &folder, name) || !*name ||
            !project_category_accepts_file(category, kind_of_file(name, folder)))
            return 0;
    }
    // A drop of no files passes the loop untouched, so it has to be refused here.
    return count > 0;
}

long project_dropfiles(_project* x, catref* category, symbol* item, long count, atom* paths) {
    // An item is a position only within its category. Without one, the files are added with no
    // place given.
    symbol* const before = category ? item : nullptr;
    // The number of items is noted because project_addfolder is called without using a result;
    // growth of this table is how a dropped folder shows that it brought something.
    const size_t items = x->parts->byname.size();
    long added = 0;
    for (long i = 0; i < count; ++i) {
        char name[PATH_NAME_SIZE];
        t_pathid folder = 0;
        // A path that can't be resolved is skipped and the others still go in, unlike in
        // project_candropfiles, where it refuses them all.
        if (path_frompathname(atom_getsym(paths + i)->name, &folder, name) || !folder)
            continue;
        // An empty name stands for a folder here, which is added as a whole and without regard to
        // the place it was dropped at.
        if (*name)
            added += project_add_file(x, name, folder, before, nullptr);
        else
            project_addfolder(x, folder);
    }
    return added > 0 || x->parts->byname.size() > items;
}

// --- Items from this tree or another one

static bool accepts(catref* category, _jdrag* drag) {
    // True when the drag matches at least one kind that is a key of the table; an empty table
    // matches nothing.
    const auto any_matches = [&](_hashtab* kinds) {
        const std::vector<symbol*> names = keys_of(kinds);
        return std::any_of(names.begin(), names.end(),
                           [=](symbol* kind) { return jdrag_matchdragrole(drag, kind, 1) != 0; });
    };
    // A category without a table of includes takes every kind that isn't excluded. An exclusion
    // wins over an inclusion: a drag that matches both tables is refused.
    return (!category->includes || any_matches(category->includes)) &&
           !any_matches(category->excludes);
}

// The first category in index order that accepts the drag wins, so the order of the categories
// decides when several would. The loop ends at the first index without a category.
static catref* project_cat_from_dragsource(_project* x, _jdrag* drag) {
    for (long i = 0; catref* each = project_getcategoryreference(x, i); ++i)
        if (accepts(each, drag))
            return each;
    return nullptr;
}

long project_item_acceptsdrag(_project* x, catref* category, symbol*, void* object) {
    auto* const drag = (_jdrag*)object;
    // Only drags that start in this project's own view are refused in a sorted tree, since moving
    // an item there could have no effect. Drags from elsewhere still add items. The first dragged
    // object stands for the whole drag.
    if (x->sortmode && jdrag_getobject(drag, 0) == x->projectview)
        return 0; // the order isn't by hand
    // A drop outside a category is accepted if some category would take it; project_item_dragdrop
    // searches in the same way, so both agree.
    return category ? accepts(category, drag) : project_cat_from_dragsource(x, drag) != nullptr;
}

// Where the file that is dragged lies: lists say it in its name, other projects know it. 0: it is
// looked for by its name. False when it can't be an item.
static bool locate_dragged(void* source, std::string& name, t_pathid& folder) {
    // The name is both input and result: a full path is cut down to its file name, with its folder
    // handed back separately.
    char file[PATH_NAME_SIZE] = "";
    folder = 0;
    if (!is_plainname(name.c_str())) {
        // Folders that files really lie in have negative ids here, so zero or more counts as not
        // found, just like an error.
        if (path_frompathname(name.c_str(), &folder, file) || folder >= 0)
            return false;
        name = file;
        return is_plainname(file);
    }
    // The source may be anything that can be dragged. Its model is taken for a project only when
    // its class is "projectview".
    auto* const other = source && object_classname(source) == "projectview"_sym
                            ? (_project*)object_attr_getobj(source, "model"_sym)
                            : nullptr;
    dataspec* item = nullptr;
    // project_itemname_is_unique is false when the other project has an item of this name, and
    // then fills in that item. If there is none, the folder stays 0 and the name alone has to do.
    if (other && project_isopen(other) && !project_itemname_is_unique(other, name.c_str(), &item))
        folder = project_dataspec_topath(other, item, file).path;
    return true;
}

// Tells whether an item already stands for the dragged file. With a known folder the places are
// compared; with folder 0 there is nothing to compare, so an item whose file isn't missing counts
// as the same.
static bool is_file_of(_project* x, dataspec* item, t_pathid folder) {
    char name[PATH_NAME_SIZE];
    return folder ? project_dataspec_topath(x, item, name).path == folder : !item->missing;
}

// Takes one dragged thing: it finds the file, settles the category, then reuses, replaces or
// creates the item and moves it into place. True means that the caller has to mark the project as
// changed. The text is a copy because locate_dragged rewrites it.
static bool take_dragged(_project* x, catref* category, symbol* before, void* source,
                         std::string text) {
    t_pathid folder = 0;
    if (!locate_dragged(source, text, folder))
        return false;
    symbol* const kind = source ? object_attr_getsym(source, "dragrole"_sym) : nullptr;
    // With several things dragged, the category suits the drag but perhaps not this one, which
    // then goes to the category of its own kind.
    if (kind && !project_category_accepts_file(category, kind)) // one of several
        category = project_find_cat(kind);
    _dictionary* items = category ? project_category_to_dict(x, category) : nullptr;
    if (!items)
        return false;
    dataspec* item = project_spec_from_cat_item_impl(x, category, text.c_str(), 1);
    // An item of the same name but another file makes way for the dragged one. A drag within this
    // tree only moves its item, so nothing is replaced then.
    const bool replaces = item && source != x->projectview && !is_file_of(x, item, folder);
    if (replaces) {
        project_delete_dataspec(x, item, 1);
        // The deleted item must not be used below; null also leads to the steps that make a new
        // one.
        item = nullptr;
    }
    // A known folder lets the file itself be added. If that fails, it ends here only when nothing
    // was deleted; after a replacement the code goes on and creates an item by name, so the place
    // isn't left empty.
    if (!item && folder < 0 && !project_add_file(x, text.c_str(), folder, nullptr, &item) &&
        !replaces) // else the former one comes back
        return false;
    if (!item) {
        // True only for the first item in an empty "patchers" category.
        const bool first = category->name == "patchers"_sym && !dictionary_getentrycount(items);
        item =
            project_create_dataspec(x, text.c_str(), kind ? kind->name : nullptr, 1, 0, first, 0);
        // Still true: a former item may have been deleted above, and the caller then has to mark
        // and redraw the project.
        if (!item)
            return true;
        // A result other than 0 means the project didn't take the item, so it still belongs to
        // this function and is freed here.
        if (project_add_dataspec(x, item)) {
            project_free_dataspec(x, item);
            return true;
        }
    }
    // Dropping makes the item one of the project's own, even if until now it was there only
    // because another item needs it.
    item->isexplicit = true;
    symbol* const name = item->name;
    // The list is fetched again by the item's own kind, which may belong to another category than
    // the one it was dropped on.
    items = project_category_to_dict(x, project_find_cat(gensym(item->kind))); // its file says so
    const std::vector<symbol*> names = keys_of(items);
    const auto place = std::find(names.begin(), names.end(), before);
    // The index is counted with the moved item still in the list: in {a, b, c}, a dropped before c
    // gives 2, and c dropped before b gives 1. An item dropped on itself, or before one that isn't
    // in this list, stays where it is.
    if (before && place != names.end() && before != name)
        project_reorderitem(x, items, name, place - names.begin());
    else if (!before && names.back() != name)
        project_moveitem_last(items, name);
    return true;
}

long project_item_dragdrop(_project* x, catref* category, symbol* before, void* object) {
    auto* const drag = (_jdrag*)object;
    if (!category) {
        // The place is forgotten along with the missing category, so the items go to the end of
        // their lists.
        category = project_cat_from_dragsource(x, drag);
        before = nullptr;
    }
    if (!category)
        return 0;
    // The names are copied out before anything is taken, so the drag isn't asked again while the
    // project changes.
    std::vector<std::pair<void*, std::string>> dragged;
    for (long i = 0; i < jdrag_itemcount(drag); ++i)
        dragged.emplace_back(jdrag_getobject(drag, i), jdrag_getitemstring(drag, i, 0, 0));
    bool any = false;
    // Every item gets its turn, since |= doesn't stop at the first success; one that fails doesn't
    // hold up the rest.
    for (const auto& [source, name] : dragged)
        any |= take_dragged(x, category, before, source, name);
    if (!any)
        return 0;
    project_changed(x);
    project_view_update(x);
    return 1;
}

long project_getdragdescription(_project* x, catref* category, symbol* name, symbol** text,
                                symbol** kind) {
    const dataspec* const item = find_item(x, category, name);
    // Items that are there only as dependencies can't be dragged. Text and kind are left unwritten
    // in that case.
    if (!item || !item->isexplicit)
        return 0;
    *text = item->name;
    *kind = gensym(item->kind);
    return 1;
}

// --- The menu of an item

static long give_labels(const std::vector<std::string>& texts, long* count, symbol*** labels) {
    *count = 0;
    *labels = (symbol**)sysmem_newptr((long)(8 * sizeof(symbol*)));
    // The count is already 0 here, so a caller that ignores the error reads no labels. The array
    // has 8 slots, which the longest menu of an item fills exactly; a ninth label needs a larger
    // one.
    if (!*labels)
        return KERR_OUT_OF_MEMORY;
    for (const std::string& text : texts) {
        // A leading "(" marks a disabled entry. It is taken off before the translation is looked
        // up and put back afterwards: "(Open" is looked up as "Open".
        const bool disabled = text[0] == '(';
        const std::string translated = gensym_tr(text.c_str() + disabled)->name;
        (*labels)[(*count)++] = gensym(((disabled ? "(" : "") + translated).c_str());
    }
    return KERR_NONE;
}

// The search returns 0 when it finds the file, hence the negation. It looks below the project's
// own path only, not in its other search paths.
static bool in_projectfolder(_project* x, const dataspec* item) {
    t_pathid folder = 0;
    return !project_path_resolvefile_recursive(item->name->name, x->path, &folder);
}

// Adds exactly two labels in each case, which keeps them at positions 5 and 6. The first is
// carried out by toggle_locality and the second by copy_to_folder, so the cases here must match
// what those two do.
static void add_locality(_project* x, const dataspec* item, std::vector<std::string>& texts) {
    t_pathid folder = 0;
    if (item->local) {
        char name[PATH_NAME_SIZE];
        uint32_t type = 0;
        strncpy_zero(name, item->name->name, sizeof name);
        // A result other than 0 means there is no global version, so the entry is disabled.
        texts.push_back(
            locatefile_extended_flags_internal(name, &folder, &type, nullptr, 0, LOCATE_NO_DEFAULT)
                ? "(Use Global Version"
                : "Use Global Version");
        texts.push_back(in_projectfolder(x, item) ? "(Copy to Project Folder, Overwriting Existing"
                                                  : "Copy to Project Folder");
    } else if (project_doresolvefile(x, item->name->name, &folder, 1)) {
        // Nothing in the project resolves the name, so using a local version means copying one
        // first. That is why position 5 offers the copy and the overwriting entry at 6 is
        // disabled.
        texts.push_back("Copy to Project Folder");
        texts.push_back("(Copy to Project Folder, Overwriting Existing");
    } else if (!in_projectfolder(x, item)) {
        texts.push_back("Use Version in Project Search Path");
        texts.push_back("Copy to Project Folder");
    } else {
        texts.push_back("Use Version in Project Folder");
        texts.push_back("Copy to Project Folder, Overwriting Existing");
    }
}

long project_getcontextualmenu(_project* x, catref* category, symbol* name, long* count,
                               symbol*** labels) {
    *count = 0;
    *labels = nullptr;
    dataspec* const item = find_item(x, category, name);
    if (!item)
        return KERR_GENERIC;
    // An item that lies inside a patcher has no file of its own to show, copy or remove, so it can
    // only be opened.
    if (item->path == PROJECT_INPATCHER)
        return give_labels({"Open"}, count, labels);
    const char* const membership = item->isexplicit ? "Remove From Project" : "Include in Project";
    // The short menu keeps "-" at 2 and the membership entry at 3, so the index means the same as
    // in the full menu.
    if (!project_has_path(x) || item->missing)
        return give_labels({"(Open", "(Show in File Manager", "-", membership}, count, labels);
    const bool patcher = project_spec_ispatcher(item);
    // Position 4 is always filled, disabled for what isn't a patcher or isn't explicit, so that
    // the later positions don't shift.
    std::vector<std::string> texts = {"Open", "Show in File Manager", "-", membership,
                                      !patcher || !item->isexplicit ? "(Open on Project Load"
                                      : item->toplevel              ? "Don't Open on Project Load"
                                                                    : "Open on Project Load"};
    add_locality(x, item, texts);
    texts.push_back(patcher ? "Update Dependencies" : "(Update Dependencies");
    return give_labels(texts, count, labels);
}

static void reveal(_project* x, dataspec* item) {
    char name[PATH_NAME_SIZE];
    t_pathid folder = 0;
    long local = item->local;
    // Without a folder there is nothing to show, and the choice passes without a message.
    if (project_locate_dataspec(x, item, name, &folder, &local) || !folder)
        return;
    if (void* const workspace = object_new("nobox"_sym, "workspace"_sym)) {
        object_method(workspace, "revealinfinder"_sym, (long)folder, name);
        object_free(workspace);
    }
}

// The file of an item has another place now.
static void settle(_project* x, dataspec* item, t_pathid folder) {
    // The record lies on this stack frame, so whoever is notified below can use it only during the
    // notification.
    itemrecord record{item->name->name, folder};
    symbol* const name = item->name;
    // The old watch goes first, while it can still be found for the item, and the new one is set
    // on the folder just settled.
    project_unwatch_dataspec(x, item);
    project_watch_dataspec_forfile(x, item, folder);
    project_follow_items(x); // a patcher that is open is saved there from now on
    // A document that came from another folder no longer belongs to the item's file and is let go.
    // With folder 0, when the file wasn't found, it is kept.
    if (folder && project_playsitem(item) && ((_jpatcher*)item->document)->path != folder)
        project_release_document(x, item);
    object_notify(x, "modified"_sym, &record);
    project_changed(x);
    project_view_update(x);
    project_itfn_updatepathids(x);
    project_find_dependencies(x, name);
}

// Over an older copy, if there is one: the menu has said so.
static t_pathid copy_into_project(_project* x, dataspec* item, const char* name, t_pathid from) {
    catref* const category = project_find_cat(gensym(item->kind));
    t_pathid target = project_getpathforcategory(x, category);
    // Without a target the result is 0, which callers treat as failure. A file that already lies
    // in the target needs no copy and counts as success.
    if (!target || target == from)
        return target;
    // A file of this name in the category's folder is the one to overwrite. Only if there is none
    // may project_targetfor choose another folder.
    if (!exists_exactly(target, name))
        target = project_targetfor(x, category, from, name);
    project_take_original(x, item);
    // The watchers are stopped so that they don't answer to the project's own writing. Nothing may
    // return between here and the restart, which comes before the failure is handled.
    project_filewatchers_stop(x);
    // The test is repeated because the target may have changed above. copy_keeping gives an empty
    // string when it fails.
    const bool copied = exists_exactly(target, name) ? copy_over(from, name, target)
                                                     : !copy_keeping(from, name, target).empty();
    project_filewatchers_start(x);
    if (!copied) {
        object_error(x, "could not copy %s into the project", name);
        return 0;
    }
    project_note_copy(x, full_pathname(from) + "/" + name, name);
    // The copy changes what the name resolves to, so the cache is rebuilt before the caller goes
    // on.
    project_pathcache_rebuild(x);
    return target;
}

// At the end: the item may go, and its project close, while the dialog is open.
static void tell_uncopied(const char* name) {
    // The name has to be the caller's own buffer, not text reached through the item, which may be
    // gone by then.
    project_tell(str_tr("This file can't be copied into the project:"), name);
}

// Switches an item between its global and its project version. It looks for a file on the other
// side, copies one into the project if only an outside version exists, and then flips the flag and
// lets settle do the rest.
static void toggle_locality(_project* x, dataspec* item) {
    char name[PATH_NAME_SIZE];
    t_pathid folder = 0;
    uint32_t type = 0;
    long local = !item->local;
    strncpy_zero(name, item->name->name, sizeof name);
    project_unwatch_dataspec(x, item); // which would answer with the present place
    bool found;
    if (item->local) {
        found = !locatefile_extended_flags_internal(name, &folder, &type, nullptr, 0,
                                                    LOCATE_NO_DEFAULT);
        // A version found this way is global by definition, whatever the flag held before.
        local = 0;
    } else {
        found = !project_doresolvefile(x, name, &folder, 1);
        // A file that the project resolves is local already. Otherwise the wider search both finds
        // a file and says, through local, where it belongs.
        local = found;
        if (!found)
            found = !project_locatefile_flags(x, name, &folder, &type, nullptr, 0, &local, 0);
    }
    // Only a file from outside, wanted as local, has to be copied. For an item with local 0 whose
    // file is found elsewhere, folder becomes that of the copy and the flag becomes 1 below.
    if (found && !item->local && !local) {
        const t_pathid copied = copy_into_project(x, item, name, folder);
        if (!copied) {
            // The watch was taken away at the start, so it has to be put back before leaving with
            // the item unchanged.
            project_watch_dataspec(x, item);
            return tell_uncopied(name);
        }
        folder = copied;
        item->path = 0;
    }
    // The flag flips even if no file was found; settle then gets folder 0.
    item->local = !item->local;
    item->localchanged = false;
    item->isexplicit |= !item->local; // nothing is kept of those that others need
    settle(x, item, found ? folder : (t_pathid)0);
}

// Copies the file the item uses now and makes the item local. The item is changed only after the
// copy has succeeded, so a failure leaves it as it was.
static void copy_to_folder(_project* x, dataspec* item) {
    char name[PATH_NAME_SIZE];
    t_pathid folder = 0;
    long local = item->local;
    if (project_locate_dataspec(x, item, name, &folder, &local) || folder >= 0)
        return;
    const t_pathid copied = copy_into_project(x, item, name, folder);
    if (!copied)
        return tell_uncopied(name);
    item->local = true;
    item->localchanged = false;
    item->path = 0;
    settle(x, item, copied);
}

// --- Saving a patcher anew, which writes what it needs and gives old ones today's suffix

// `open`: the patcher, when it stays open; or null.
static bool save_anew(_project* x, const char* name, t_pathid folder, const std::string& newname,
                      void* open) {
    const std::string old = name;
    const size_t dot = old.rfind('.');
    // The mark goes before the last dot, so the suffix stays: "synth.zubpat" gives
    // "synth.bak.zubpat", and "synth" gives "synth.bak".
    const std::string backup =
        dot == std::string::npos ? old + ".bak" : old.substr(0, dot) + ".bak" + old.substr(dot);
    // A new suffix must not overwrite a different file that already has that name.
    if (newname != old && exists_exactly(folder, newname.c_str())) {
        object_error(x, "%s is another file: %s stays as it is", newname.c_str(), name);
        return false;
    }
    // No backup, no saving: the old contents must exist elsewhere before the file is written.
    if (copy_keeping(folder, name, folder, backup.c_str()).empty()) {
        object_error(x, "%s: no backup could be made, so it stays as it is", name);
        return false;
    }
    // Holds for the rest of the function, so loading and saving both happen with this project as
    // context.
    const InProject context(x);
    fileinfo info{};
    path_extendedfileinfo(name, folder, &info, nullptr, 0, 1);
    void* const patcher = open ? open : fileload_type(name, folder, info.type);
    if (!patcher)
        return false;
    // jpatcher_saveto returns 0 on success. Something that loads but isn't a patcher is never
    // written.
    const bool saved = jpatcher_is_patcher(patcher) &&
                       !jpatcher_saveto(patcher, nullptr, newname.c_str(), folder, 0);
    // Only a patcher loaded here is freed; one that was passed in stays with its item.
    if (!open)
        object_free(patcher);
    return saved;
}

// False when the patcher, which stays open, has edits that nobody wants saved.
static bool save_edits(_project* x, dataspec*& item) {
    // The name is kept because saving may replace the item, which is then looked up again and
    // handed back through the reference.
    symbol* const name = item->name;
    const ObjectWatch there(x);
    // The order matters: the project may be gone after saving, so the watch is tested before x is
    // used again, and the item is found anew before its document is read.
    return project_save_played(x, item) && there &&
           !project_itemname_is_unique(x, name->name, &item) && item->document &&
           !jpatcher_getdirty(item->document);
}

// Saves the patcher anew under today's suffix, then looks for its dependencies again. An item that
// is playing and keeps its name stays open throughout; otherwise it is closed first and, if it was
// open, opened again at the end.
static void update_dependencies(_project* x, dataspec* item) {
    if (!project_spec_ispatcher(item))
        return;
    symbol* name = item->name;
    char file[PATH_NAME_SIZE];
    t_pathid folder = 0;
    long local = item->local;
    if (project_locate_dataspec(x, item, file, &folder, &local) || folder >= 0)
        return;
    const std::string old = file;
    const size_t dot = old.rfind('.');
    const std::string suffix = dot == std::string::npos ? "" : old.substr(dot);
    const bool help =
        suffix.find(".help") != std::string::npos || suffix.find(".zubhelp") != std::string::npos;
    // "synth.help" becomes "synth.zubhelp" and "synth.pat" becomes "synth.zubpat". Without a dot,
    // substr takes the whole name, so "synth" becomes "synth.zubpat".
    const std::string newname = old.substr(0, dot) + (help ? ".zubhelp" : ".zubpat");
    // It plays on, unless it gets another name.
    const bool stays = newname == old && project_playsitem(item),
               reopens = item->document && !stays;
    // If the edits aren't saved or the patcher isn't closed, no backup is made and the file isn't
    // written anew.
    if (stays ? !save_edits(x, item) : !project_close_dataspec(x, item))
        return;
    project_filewatchers_stop(x);
    const bool saved = save_anew(x, file, folder, newname, stays ? (void*)item->document : nullptr);
    project_filewatchers_start(x);
    // Closing and saving may have removed the item, so the old pointer isn't trusted and the item
    // is looked up by name.
    if (project_itemname_is_unique(x, name->name, &item))
        return;
    // A failed save leaves the old name, and the steps below then work with the old file.
    if (saved && newname != name->name) {
        project_rename_dataspec(x, item, newname.c_str());
        name = item->name;
        project_pathcache_rebuild(x);
    }
    project_unwatch_dataspec(x, item);
    project_watch_dataspec_forfile(x, item, folder);
    // The former dependencies are dropped before the new search, so those no longer needed don't
    // linger.
    project_forget_dependent(x, name);
    project_find_dependencies(x, name);
    project_changed(x);
    project_view_update(x);
    // The search above may have changed the items, so the pointer is fetched once more before
    // opening.
    if (reopens && !project_itemname_is_unique(x, name->name, &item))
        project_open_dataspec(x, item);
}

void project_contextualmenuresult(_project* x, catref* category, symbol* name, long index) {
    dataspec* const item = find_item(x, category, name);
    if (!item)
        return;
    // Several of the commands can end with the project closed; x is touched after the switch only
    // if this watch still holds.
    const ObjectWatch there(x);
    switch (index) {
    case 0:
        project_open_dataspec_vis(x, item, 1);
        break;
    case 1:
        reveal(x, item);
        break;
    case 3:
        // The view lets go of its selection first, as the selected item may be deleted next.
        if (x->projectview)
            object_method(x->projectview, "deselect"_sym);
        if (!item->isexplicit)
            item->isexplicit = true;
        else if (project_delete_dataspec(x, item, 0))
            return;
        break;
    case 4:
        item->toplevel = !item->toplevel;
        break;
    case 5:
        toggle_locality(x, item);
        break;
    case 6:
        copy_to_folder(x, item);
        break;
    case 7:
        update_dependencies(x, item);
        break;
    // Position 2, the "-" entry, ends here too.
    default:
        return;
    }
    // Opening and showing, 0 and 1, change nothing in the project and so don't mark it.
    if (index > 1 && there) {
        project_changed(x);
        project_view_update(x);
    }
}

long project_getheadercontextualmenu(_project* x, catref* category, long* count, symbol*** labels) {
    *count = 0;
    *labels = nullptr;
    if (!project_category_to_dict(x, category))
        return KERR_GENERIC;
    return give_labels({"Add Existing File...", "Add New File..."}, count, labels);
}

void project_headercontextualmenuresult(_project* x, catref* category, long index) {
    // The indexes are the positions of the two labels in project_getheadercontextualmenu. Only the
    // new file gets the category along.
    if (index == 0)
        g_windows.project_add_existingfile(x);
    else if (index == 1)
        project_do_add_newfile(x, category);
}

void project_deleteitem(_project* x, catref* category, symbol* name) {
    dataspec* const item = find_item(x, category, name);
    // A dependency can't be deleted by itself, nor can an item that lies inside a patcher.
    if (!item || !item->isexplicit || item->path == PROJECT_INPATCHER)
        return;
    if (project_delete_dataspec(x, item, 0))
        return;
    project_changed(x);
    project_view_update(x);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

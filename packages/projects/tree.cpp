// What the tree of a project window asks its project.
#include "kernel/attributes/attributetable.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "packages/projects/messages.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/stringutil.h"
#include "zub/sysmem.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <cctype>
#include <cstring>

long project_getnumitemsforcategory(_project* x, catref* category) {
    _dictionary* const items = project_category_to_dict(x, category);
    return items ? dictionary_getentrycount(items) : 0;
}

// Collects the names of a category, all of them or just the explicit ones, as symbol atoms. Both
// results are cleared first, so after an early failure the caller finds 0 and null. A category
// without items gives KERR_GENERIC, while one whose items are all implicit gives KERR_NONE with no
// names.
static long give_names(_project* x, catref* category, long* count, atom** names, bool all) {
    *count = 0;
    *names = nullptr;
    _dictionary* const items = project_category_to_dict(x, category);
    std::vector<symbol*> keys = keys_of(items);
    if (keys.empty())
        return KERR_GENERIC;
    if (!all)
        std::erase_if(keys, [=](symbol* name) {
            const dataspec* const item = item_at(items, name);
            return !item || !item->isexplicit;
        });
    if (keys.empty())
        return KERR_NONE;
    return give_atoms((long)keys.size(), count, names, [&](atom* a) {
        for (symbol* each : keys)
            atom_setsym(a++, each);
    });
}

long project_getitemsforcategory(_project* x, catref* category, long* count, atom** names) {
    return give_names(x, category, count, names, true);
}

long project_getexplicititemsforcategory(_project* x, catref* category, long* count, atom** names) {
    return give_names(x, category, count, names, false);
}

// The tree asks for each patcher in turn: all items are walked once for all of these questions.
static const std::vector<implicititem>& implicit_items(_project* x, symbol* name) {
    // The index maps a parent's name to the items it needs. It is built again only while
    // implicitknown is false, so a change to items or their dependents shows here once that flag
    // has been cleared.
    auto& index = x->parts->implicit;
    if (!x->parts->implicitknown) {
        x->parts->implicitknown = true;
        index.clear();
        for (long i = 0; catref* category = project_getcategoryreference(x, i); ++i) {
            _dictionary* const items = project_category_to_dict(x, category);
            for (symbol* each : keys_of(items)) {
                const dataspec* const item = item_at(items, each);
                if (!item || item->isexplicit || !item->dependents)
                    continue;
                // An item that two parents need is listed under both. Since the walk goes category
                // by category, the records of one category lie next to each other in each list,
                // and addCategory in the project view relies on that when it sorts them.
                for (symbol* const parent : keys_of(item->dependents))
                    index[parent].push_back({category, each});
            }
        }
    }
    return index[name];
}

// Hands out one heap copy of a record for each implicit item, in an array that is allocated too.
// The caller frees the records and then the array, as addCategory in the project view does.
long project_getimplicititemsforcategoryitem(_project* x, catref* category, symbol* name,
                                             long* count, atom** items) {
    *count = 0;
    *items = nullptr;
    if (!category || category->name != "patchers"_sym)
        return KERR_GENERIC;
    const std::vector<implicititem>& found = implicit_items(x, name);
    if (found.empty())
        return KERR_GENERIC;
    *items = (atom*)sysmem_newptr((long)(found.size() * sizeof(atom)));
    if (!*items)
        return KERR_OUT_OF_MEMORY;
    for (const implicititem& each : found)
        if (auto* const copy = (implicititem*)sysmem_newptr(sizeof each)) {
            *copy = each;
            // The count moves on only after a copy was made, so the atoms below it are all filled
            // even if some allocation fails.
            atom* const a = *items + (*count)++;
            a->type = ATYPE_OBJ;
            a->value.as_obj = copy;
        }
    return KERR_NONE;
}

// Text, kind and flags are written only if the item is found. ProjectItem::paintItem sets them to
// null beforehand and tells from the text whether the item still exists.
dataspec* project_getitemincategory(_project* x, catref* category, symbol* name, const char** text,
                                    const char** kind, long* flags) {
    const dataspec* const item = item_at(project_category_to_dict(x, category), name);
    if (!item)
        return nullptr;
    *text = item->name->name;
    *kind = item->kind;
    *flags = (item->toplevel ? ITEM_TOPLEVEL : 0) | (item->isexplicit ? ITEM_EXPLICIT : 0) |
             (item->local ? ITEM_LOCAL : 0) | (item->missing ? ITEM_MISSING : 0) |
             (item->localchanged ? ITEM_LOCALCHANGED : 0) | (item->marked ? ITEM_MARKED : 0);
    return (dataspec*)item;
}

// Writes a capital first letter and small letters after it: "PATCHERS" becomes "Patchers". The
// destination needs room for the source and its closing zero. The casts matter since toupper and
// tolower don't accept the negative values of a signed char.
static void string_firstupper(const char* source, char* destination) {
    for (bool first = true; *source; ++source, first = false)
        *destination++ =
            (char)(first ? toupper((unsigned char)*source) : tolower((unsigned char)*source));
    *destination = 0;
}

void project_getcategoryheadername(_project*, catref* category, const char** text) {
    static char name[64];
    string_firstupper(category->name->name, name);
    *text = str_tr(name);
}

void* project_getcategoryheadericon(_project*, catref*, void** icon) {
    if (icon)
        *icon = nullptr;
    return nullptr;
}

// Succeeds only if the lookup returns zero and gives a folder. The item's own local flag is the
// starting value, which the lookup may replace.
static bool locate(_project* x, dataspec* item, char* name, t_pathid& folder, long& local) {
    local = item->local;
    folder = 0;
    return !project_locate_dataspec(x, item, name, &folder, &local) && folder;
}

void project_getitempathname(_project* x, catref* category, symbol* name, const char** text) {
    // Static, because the caller gets a pointer to it. The next call overwrites the text.
    static char result[PATH_NAME_SIZE];
    char file[PATH_NAME_SIZE], pathname[PATH_NAME_SIZE];
    t_pathid folder;
    long local;
    dataspec* const item = item_at(project_category_to_dict(x, category), name);
    *text = result;
    // An item inside a patcher is shown by its name instead of a path, and so is an unknown one.
    // For the others each step of the chain needs the results of the one before it, and the first
    // that fails leads to the message.
    if (!item || item->path == PROJECT_INPATCHER)
        strncpy_zero(result, name ? name->name : "", sizeof result);
    else if (item->missing || !locate(x, item, file, folder, local) ||
             path_topathname(folder, file, pathname) ||
             path_nameconform(pathname, result, PATH_STYLE_NATIVE, PATH_TYPE_BOOT))
        snprintf(result, sizeof result, format_tr("unable to locate %s"), name->name);
}

void project_categoryitemdoubleclicked(_project* x, catref* category, symbol* name) {
    if (dataspec* const item = item_at(project_category_to_dict(x, category), name))
        project_open_dataspec_vis(x, item, 1);
}

// --- Details

static std::string escaped(_project* x, const char* text) {
    // The box allocates the escaped text; it is copied and freed here, and null becomes an empty
    // string. The box must exist, which project_setdetails checks before it calls.
    char* made = nullptr;
    object_method(x->detailsbox, "escapedtext"_sym, text, &made);
    const std::string copy = made ? made : "";
    sysmem_freeptr(made);
    return copy;
}

static std::string describe_place(_project* x, dataspec* item) {
    char name[PATH_NAME_SIZE], pathname[PATH_NAME_SIZE], shown[PATH_NAME_SIZE];
    t_pathid folder, inside = 0;
    long local;
    if (item->path == PROJECT_INPATCHER)
        return "";
    if (item->missing || !locate(x, item, name, folder, local) ||
        path_topathname(folder, name, pathname) ||
        path_nameconform(pathname, shown, PATH_STYLE_SLASH, PATH_TYPE_DATABASE) || !*shown)
        return "Path: <i><b>missing</b></i><br />";
    const char* where = "global";
    // A local file counts as being in the project folder only if a search below the project's path
    // finds this name in the very folder where the item was located. A file of the same name in
    // another folder doesn't count.
    if (local)
        where = project_has_path(x) &&
                        !project_path_resolvefile_recursive(name, x->path, &inside) &&
                        inside == folder
                    ? "project folder"
                    : "project search path";
    // localchanged means that the place differs from the expected one, so a file that is local now
    // was expected to be global, and the reverse.
    return "Path: <i>" + escaped(x, shown) + "</i> (" + where + ")" +
           (!item->localchanged ? ""
            : local             ? " [expected global]"
                                : " [expected project-managed]") +
           "<br />";
}

static void project_setdetails(_project* x, dataspec* item, catref* category) {
    void* const box = x->detailsbox;
    if (!box)
        return;
    // A click on the showparents link below comes back to the project as linkaction, which
    // project_linkaction answers.
    object_attr_setobj(box, "listener"_sym, x);
    object_attr_setsym(box, "listenermessage"_sym, "linkaction"_sym);
    object_attr_setsym(box, "text"_sym, ps_);
    std::string text;
    if (item) {
        text = "<b>" + escaped(x, item->name->name) + "</b><br />Kind: <i>" +
               escaped(x, item->kind) + "</i><br />" + describe_place(x, item);
        if (item->dependents)
            text += std::string("<i>") + (item->isexplicit ? "Explicit" : "Implicit") +
                    "</i> dependency [<showparents>show parent(s)</showparents>]<br />";
        if (project_spec_ispatcher(item))
            text += std::string("Is") + (item->toplevel ? "" : " <i>not</i>") +
                    " opened on project load" + (item->document ? " (currently open)" : "") +
                    "<br />";
    } else if (category) {
        text = escaped(x, category->name->name);
    }
    if (!text.empty())
        object_method(box, "prepend2"_sym, text.c_str());
}

static void clear_marks(_project* x) {
    for (const auto& [lower, item] : x->parts->byname)
        item->marked = false;
}

void project_categoryitemselected(_project* x, catref* category, symbol* name) {
    dataspec* const item =
        category && name ? item_at(project_category_to_dict(x, category), name) : nullptr;
    // While the tree is rebuilt, selectioncache holds the selected name and the marks stay.
    // Otherwise selecting the same row again would wipe the marks that project_linkaction has just
    // set.
    if (!x->selectioncache)
        clear_marks(x);
    project_setdetails(x, item, nullptr);
}

void project_headeritemselected(_project* x, catref* category) {
    project_setdetails(x, nullptr, category);
}

void project_regenerate_cacheselection(_project* x, catref*, symbol* name) {
    x->selectioncache = name;
}

void project_regenerate_restoreselection(_project* x) {
    symbol* const name = x->selectioncache;
    dataspec* item = nullptr;
    if (!name)
        return;
    // Zero means that the name is taken, and item then points to its owner.
    if (!project_itemname_is_unique(x, name->name, &item) && x->projectview)
        object_method(x->projectview, "restoreselection"_sym, project_find_cat(gensym(item->kind)),
                      item->name);
    // Cleared only now, as the message above can select a row and so reach
    // project_categoryitemselected, which keeps the marks as long as a name is cached.
    x->selectioncache = nullptr;
}

static dataspec* project_projectview_getselection(_project* x) {
    catref* category = nullptr;
    symbol* name = nullptr;
    object_method(x->projectview, "getselection"_sym, &category, &name);
    return category && name ? item_at(project_category_to_dict(x, category), name) : nullptr;
}

// Answers the showparents link: each item named in the selected one's dependents is marked, and
// the view is updated so that the tree frames them.
void project_linkaction(_project* x, long count, atom* atoms) {
    if (count < 1 || atom_getsym(atoms) != "showparents"_sym || !x->projectview)
        return;
    const dataspec* const item = project_projectview_getselection(x);
    if (!item || !item->dependents)
        return;
    for (const auto& [lower, each] : x->parts->byname) {
        _hashtab_entry* entry;
        // hashtab_lookupentry returns zero when the key is there.
        if (!hashtab_lookupentry(item->dependents, each->name, &entry))
            each->marked = true;
    }
    project_view_update(x);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

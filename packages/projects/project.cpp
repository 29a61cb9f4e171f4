// The class "project": its life, and what it hears of its files and documents.
#include "files/paths/pathname.h"
#include "kernel/checks.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "packages/projects/messages.h"
#include "packages/projects/opened.h"
#include "packages/projects/records.h"
#include "patcher/saving/patcherproject.h"
#include "patcher/windowcalls.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/binbuf.h"
#include "zub/charset.h"
#include "zub/evaluate.h"
#include "zub/eventcontext.h"
#include "zub/jpatcher.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/outlet.h"
#include "zub/post.h"
#include "zub/quit.h"
#include "zub/registry.h"
#include "zub/stringutil.h"
#include "zub/sysmem.h"
#include "zub/systime.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>

// Makes, watches and frees the objects that stand for projects. project_init has to run first,
// because project_new allocates from s_class. A new project gets its queue elements, lists and
// item dictionary before project_initload reads its file; afterwards the news of its windows and
// documents arrives in project_notify. project_free saves while everything is still there and then
// sets freeing, which turns notifications and queued updates off while the pieces are taken apart.
static zubclass* s_class;

// text must not be null. If it can't be conformed it comes back unchanged; otherwise the new
// buffer is ours to free, once the string has its own copy.
std::string conformed(const char* text) {
    char* composed = nullptr;
    if (!zubstring_conform(text, (long)strlen(text), &composed, nullptr))
        return text;
    const std::string copy = composed;
    sysmem_freeptr(composed);
    return copy;
}

// --- Making

static std::string without_slash(std::string pathname) {
    if (pathname.size() > 1 && pathname.back() == '/')
        pathname.pop_back();
    return pathname;
}

// Whether other projects are kept in a folder or below it.
static bool holds_projects(t_pathid folder) {
    for (const long devices : {0, 1}) {
        char pathname[PATH_NAME_SIZE] = "";
        project_getdefaultpotentialpath(pathname, devices);
        const t_pathid projects = *pathname ? folder_ofpathname(pathname) : (t_pathid)0;
        if (projects && path_inpath(projects, folder))
            return true;
    }
    return false;
}

// The user's own folders are no projects: organising one would be a disaster.
static bool good_place(t_pathid folder) {
    char own[PATH_NAME_SIZE] = "";
    t_pathid parent = 0;
    // A folder without a name or a parent, or that is its own parent, counts as top and is
    // refused. Any folder called "Desktop" is refused too, not just that of this user.
    const bool top = path_getname(folder, own, &parent) || !parent || parent == folder || !*own;
    return !top && strcmp(own, "Desktop") && folder != path_userfolder() &&
           folder != path_desktopfolder() && folder != path_userdocfolder() &&
           !holds_projects(folder);
}

static void tell_place(const char* name, t_pathid folder) {
    const std::string pathname = without_slash(full_pathname(folder));
    if (pathname.empty()) // it is gone
        return;
    error("The project '%s' appears to have been moved to an inappropriate location (%s).", name,
          pathname.c_str());
    error("Please put the %s.zubproj file back in its original enclosing folder and try again.",
          name);
    ouchstring(
        format_tr("%s.zubproj can't be opened in the folder %s: other files than those of the "
                  "project are there. Put it back into its own folder."),
        name, pathname.c_str());
}

static void project_do_update_projectview(_project* x) {
    if (x->projectview)
        object_method(x->projectview, "refresh"_sym);
}

static void read_some_needs(_project* x) {
    project_read_needs(x, 8);
}

// Returns null for an unsuitable folder, a missing name or a lack of memory. Folder 0 and
// PROJECT_INPATCHER skip the check of the place, and PROJECT_QUIET keeps a refusal silent.
_project* project_new(symbol* name, short folder, long flags) {
    main_thread_only();
    if (folder && folder != PROJECT_INPATCHER && !good_place(folder)) {
        if (!(flags & PROJECT_QUIET))
            tell_place(name ? name->name : "", folder);
        return nullptr;
    }
    if (!name || name == ps_) {
        warn("a project without a name is like a day without sunshine. fatal.");
        return nullptr;
    }
    auto* const x = (_project*)object_alloc(s_class);
    if (!x)
        return nullptr;
    // object_alloc runs no constructors, so the C++ containers live in an object of their own,
    // which project_free deletes.
    x->parts = new projectparts;
    x->path = folder;
    // Kept in conformed spelling, because former_name compares it with a conformed name from the
    // file; two spellings of one name would look like a renaming.
    x->name = gensym(conformed(name->name).c_str());
    x->creationdate = x->modificationdate = systime_seconds();
    x->preferlocal = x->autoorganize = x->autoorganizesaved = x->showdependencies = 1;
    x->noautoopen = flags & PROJECT_NOAUTOOPEN ? 1 : 0;
    x->quiet = flags & PROJECT_QUIET ? 1 : 0;
    x->nodatabase = flags & PROJECT_NODATABASE ? 1 : 0;
    x->viewrect[2] = 300;
    x->viewrect[3] = 500;
    x->browsertext = ps_;
    x->devpath = "."_sym;
    x->updateqelem = qelem_new(x, (method)project_do_update_projectview);
    x->saveqelem = qelem_new(x, (method)project_save_now);
    x->needsqelem = qelem_new(x, (method)read_some_needs);
    x->searchpaths = linklist_new();
    if (x->searchpaths)
        linklist_flags(x->searchpaths, KFLAG_DATA);
    project_setup_itemdict(x);
    // One check for everything made above. object_free leads to project_free, which therefore has
    // to cope with a project that has just some of these.
    if (!x->updateqelem || !x->saveqelem || !x->needsqelem || !x->searchpaths || !x->items ||
        !object_register("nobox"_sym, symbol_unique(), x)) {
        object_free(x);
        return nullptr;
    }
    const InProject context(x);
    // A project inside a patcher has no file of its own to read. The result of project_initload
    // isn't looked at: without a file this is simply a new project.
    if (folder != PROJECT_INPATCHER) {
        project_searchpath_addself(x);
        project_initload(x);
    }
    // project_deserialize builds the cache when a file is read; this is for the other cases.
    if (!x->pathcache)
        project_pathcache_rebuild(x);
    return x;
}

void project_remove_items(_project* x) {
    // keys_of hands out a separate list of names, so deleting entries doesn't disturb the walk.
    // The item dictionary is set up again at the end, so that project_initload can fill it anew.
    for (long i = 0; catref* category = project_getcategoryreference(x, i); ++i)
        for (symbol* name : keys_of(project_category_to_dict(x, category)))
            if (dataspec* const item = item_at(project_category_to_dict(x, category), name)) {
                dictionary_deleteentry(project_category_to_dict(x, category), name);
                project_free_dataspec(x, item);
            }
    project_setup_itemdict(x);
}

void project_free(_project* x) {
    project_save_now(x);
    x->freeing = 1;
    project_filewatchers_free(x);
    project_unload(x);
    // The attached window is merely let go, while the project window and the search path editor
    // are freed as well. Fields are emptied first, so that code called on the way finds no pointer
    // to a dying object.
    if (void* const attached = std::exchange(x->attachedwindow, nullptr))
        object_detach_byptr(x, attached);
    if (void* const window = std::exchange(x->projectwindow, nullptr)) {
        if (void* const view = jpatcher_get_firstview(window))
            object_detach_byptr(x, view);
        object_detach_byptr(x, window);
        x->projectview = x->detailsbox = x->dividerbox = nullptr;
        object_free(window);
    }
    if (void* const editor = std::exchange(x->searchpatheditor, nullptr)) {
        object_detach_byptr(x, editor);
        object_free(editor);
    }
    // items can be null when project_new gave up early. project_remove_items sets the dictionary
    // up again, so it still has to be freed below.
    if (x->parts && x->items)
        project_remove_items(x);
    object_free(x->items);
    project_pathcache_free(x);
    project_searchpaths_free(x);
    for (qelem* each : {x->updateqelem, x->saveqelem, x->needsqelem})
        qelem_free(each);
    // This goes last, since project_view_update writes to parts even while freeing is set.
    delete std::exchange(x->parts, nullptr);
}

void project_view_update(_project* x) {
    // Cleared at once although the view follows later from the queue, so that code running in
    // between doesn't rely on what was known before.
    x->parts->implicitknown = false;
    if (!x->freeing)
        qelem_set(x->updateqelem);
}

void project_view_updatenow(_project* x) {
    x->parts->implicitknown = false;
    project_do_update_projectview(x);
}

// --- Open actions

constexpr const char* OPENACTIONS = "openactions.txt";

bool project_showswindow(const _project* x) {
    if (!x->hideprojectwindow)
        return true;
    const auto& items = x->parts->byname;
    // Hiding the window holds if something else can appear: an open item, the open actions, or a
    // top-level patcher that isn't missing. If the one top-level patcher is missing and there is
    // nothing else, the window is shown after all.
    return !x->openitemcount && !path_exists(x->path, OPENACTIONS) &&
           std::none_of(items.begin(), items.end(), [](const auto& each) {
               dataspec* const item = each.second;
               return item->toplevel && !item->missing && project_spec_ispatcher(item);
           });
}

void project_openactions_read(_project* x) {
    if (!project_has_path(x) || !path_exists(x->path, OPENACTIONS))
        return;
    binbuf* const messages = binbuf_new();
    if (!messages)
        return;
    const InProject context(x);
    // binbuf_read gives 0 when it succeeds, and only then are the messages carried out.
    if (!binbuf_read(messages, OPENACTIONS, x->path, 0))
        binbuf_eval(messages, 0, nullptr, nullptr);
    object_free(messages);
}

// --- Notifications

void project_forget_window(_project* x) {
    x->projectwindow = x->projectview = x->detailsbox = x->dividerbox = nullptr;
    x->windowflags = 0;
}

// Hears of two things: "free" from an object that goes away, and "attr_modified" from the attached
// window. A freed sender that is none of the known windows is taken for an item's document.
void project_notify(_project* x, symbol*, symbol* message, void* sender, void* data) {
    if (x->freeing)
        return;
    if (message == "free"_sym) {
        object_detach_byptr(x, sender);
        if (sender == x->searchpatheditor) {
            x->searchpatheditor = nullptr;
        } else if (sender == x->projectwindow) {
            project_forget_window(x);
            // With neither window nor open items nothing would show the project any more, so it
            // goes too. That happens later, because this call still works with x.
            if (x->openitemcount <= 0)
                project_free_later(x);
        } else if (sender == x->attachedwindow) {
            x->attachedwindow = nullptr;
        } else {
            project_document_gone(x, sender);
        }
    } else if (message == "attr_modified"_sym && sender == x->attachedwindow && x->projectwindow &&
               data && (symbol*)object_method(data, "getname"_sym) == "rect"_sym) {
        project_take_viewrect(x);
        g_windows.project_resized(x);
        // A mark of 1 stays, for has_unsavedchanges takes PROJECT_WINDOWMOVED for no real change
        // and would overlook the other changes.
        if (!x->unsaved)
            x->unsaved = PROJECT_WINDOWMOVED; // written with the next change, or at the end
    }
}

// --- Whose work is this?

static void* patcher_of(const eventcontext* context) {
    void* x = context->object;
    const symbol* const name = object_classname(x);
    if ((context->eventclass == EVENTCONTEXT_SCHEDULER && name == "time"_sym) ||
        (context->eventclass == EVENTCONTEXT_QUEUE && name == "vbl_usurp"_sym)) {
        // These two kinds of object work for another one, so the patcher is that of their owner.
        x = object_method(x, "getowner"_sym);
    } else if (const method vurble = zgetfn(x, "class_vurble"_sym); vurble && vurble(x)) {
        void* wrapper = nullptr;
        if (!object_obex_lookup(x, "zubwrapper"_sym, &wrapper) && wrapper)
            x = wrapper;
    }
    if (!x || object_isnogood(x))
        return nullptr;
    return jpatcher_is_patcher(x) ? jpatcher_get_toppatcher(x) : object_top_patcher(x);
}

// Walks from the innermost event outwards until a project turns up. patcher receives the top
// patcher found last: if the inner event's patcher has no project and the outer one's has, both
// results come from the outer. It can be set even when null is returned.
void* event_getproject(void** patcher) {
    void *project = nullptr, *found = nullptr;
    for (const eventcontext* each = eventcontext_get(); each && !project; each = each->previous) {
        if (!each->object || object_isnogood(each->object))
            continue;
        if (object_classname(each->object) == "project"_sym) {
            project = each->object;
            break;
        }
        if (void* const top = patcher_of(each)) {
            found = top;
            project = patcher_project((_jpatcher*)top);
            if (!project)
                object_obex_lookup(top, "project"_sym, &project);
        }
    }
    if (patcher)
        *patcher = found;
    // project_free empties parts at its end; a project in that state isn't handed out.
    return project && ((_project*)project)->parts ? project : nullptr;
}

// --- Items by name, for objects that ask

long project_setfilewantsglobal(_project* x, symbol* name, long global) {
    dataspec* item = nullptr;
    // project_itemname_is_unique gives 0 when the name is taken, and then sets item. Any other
    // result means that there is no such file.
    if (project_itemname_is_unique(x, name->name, &item))
        return KERR_GENERIC;
    // Stored the other way round: global 1 makes local 0. If local was 0 already, there is nothing
    // to save.
    if (std::exchange(item->local, !global) == !global)
        return KERR_NONE;
    project_changed(x);
    return KERR_NONE;
}

long project_filewantsglobal(_project* x, symbol* name) {
    dataspec* item = nullptr;
    return !project_itemname_is_unique(x, name->name, &item) && !item->local;
}

// --- Start and end

static void fill_upcalls() {
    g_upcalls.event_getproject = event_getproject;
    g_upcalls.project_object_locatefile = project_object_locatefile;
    g_upcalls.project_filechosen = project_filechosen;
    g_upcalls.project_load = [](const char* name, short path) -> void* {
        return project_load(name, path);
    };
    g_upcalls.project_unpack = [](const char* name, short path) -> void* {
        return project_unpack(name, path);
    };
    g_upcalls.project_getdefaultpotentialvol = project_getdefaultpotentialvol;
}

void project_init() {
    if (s_class)
        return;
    s_class = class_new("project", (method)project_new, (method)project_free, sizeof(_project),
                        nullptr, ATYPE_CANT, 0);
    // Messages and attributes are complete before the class is registered, and the upcalls come
    // last, so that calls from outside meet a finished class.
    project_add_messages(s_class);
    project_add_attributes(s_class);
    class_register("nobox"_sym, s_class);
    project_categories_init();
    fill_upcalls();
}

void project_shutdown() {
    project_free_open(); // nothing that is deferred now runs any more
    // The categories go after the projects, because project_remove_items still walks them.
    project_categories_free();
    for (const long devices : {0, 1})
        project_clean_defaultpath(devices);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

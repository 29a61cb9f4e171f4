// The window of a project: the tree, and below it what there is to say of the selected item.
#include "files/types/filetype.h"
#include "files/userfolders/dialogfolders.h"
#include "kernel/object/symbol_literal.h"
#include "packages/files.h"
#include "packages/projects/records.h"
#include "ui/dialogs/filepreferences.h"
#include "ui/dialogs/jdialog.h"
#include "ui/viewers/markup.h"
#include "ui/windows/toolwindow.h"
#include "view/patcherview.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/eventcontext.h"
#include "zub/filedialog.h"
#include "zub/jcolor.h"
#include "zub/jpatcher.h"
#include "zub/nametab.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/post.h"
#include "zub/quit.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <string>

// --- Making

static void* new_box(void* patcher, const char* classname) {
    // The box is made from a dictionary that holds nothing but its class name. The dictionary
    // belongs to this function and is freed once the box is made.
    _dictionary* const d = dictionary_new();
    dictionary_appendsym(d, "zubclass"_sym, gensym(classname));
    void* const box = newobject_fromdictionary(patcher, d);
    object_free(d);
    return box;
}

// Sends the symbol twice and then the numbers 1, 0, 0, 0, since i == 2 holds only for the first of
// the four.
static void define_parents_link(void* box) {
    atom atoms[6];
    atom_setsym(atoms, "showparents"_sym);
    atom_setsym(atoms + 1, "showparents"_sym);
    for (int i = 2; i < 6; ++i)
        atom_setlong(atoms + i, i == 2); // a link, and nothing more
    object_method_typed(box, "define_element"_sym, 6, atoms, nullptr);
}

// Returns false if the patcher, the tree or the details box can't be made; the divider may be
// missing. A failure can leave fields of x set, and project_vis then calls project_unvis to take
// them down. A position of 0 or less becomes 100, and the size is at least 200 by 150: a stored
// -5, 40, 500, 90 opens at 100, 40 with 500 by 150.
static bool make_window(_project* x) {
    const _rect place{x->viewrect[0] > 0 ? x->viewrect[0] : 100,
                      x->viewrect[1] > 0 ? x->viewrect[1] : 100, std::max(x->viewrect[2], 200.),
                      std::max(x->viewrect[3], 150.)};
    // Its first patcher has the same name.
    const std::string title = toolwindow_titlewithname(format_tr("%s Project"), x->name->name);
    object* const patcher = toolwindow_newpatcher(place, title, "projectwindow");
    if (!patcher)
        return false;
    jcolor_linkcolor(patcher, "inspector_background"_sym, "locked_bgcolor"_sym);
    // Stored before the boxes are made, so that project_unvis finds the patcher if one of them
    // fails.
    x->projectwindow = patcher;
    object_attach_byptr_register(x, patcher, "nobox"_sym);
    x->projectview = new_box(patcher, "projectview");
    x->detailsbox = new_box(patcher, "markup");
    x->dividerbox = new_box(patcher, "panel"); // new boxes lie below: only its upper edge shows
    if (!x->projectview || !x->detailsbox)
        return false;
    // Has to come before the patcher is shown: the tree box makes its component along with the
    // view, and only if it has a model by then.
    object_attr_setobj(x->projectview, "model"_sym, x);
    if (x->dividerbox) {
        jcolor_linkcolor(x->dividerbox, "toolbar_enabled_off"_sym, "bgcolor"_sym);
        object_attr_setlong(x->dividerbox, "rounded"_sym, 0);
    }
    object_attr_setsym(x->detailsbox, "fontname"_sym, systemfontsym());
    object_attr_setfloat(x->detailsbox, "fontsize"_sym, 12);
    jcolor_linkcolor(x->detailsbox, "refbar_details_background"_sym, "bgcolor"_sym);
    jcolor_linkcolor(x->detailsbox, "zubwindow_posttext"_sym, "textcolor"_sym);
    jcolor_linkcolor(x->detailsbox, "refbar_details_linkcolor"_sym, "linkcolor"_sym);
    object_attr_setlong(x->detailsbox, "border"_sym, 10);
    define_parents_link(x->detailsbox);
    return true;
}

// Makes the window on the first call and reuses it later. If a view exists already, the window
// only comes to the front and the setup below is skipped, so the view isn't attached twice.
void project_vis(_project* x) {
    if (x->freeing)
        return;
    if (!x->projectwindow && !make_window(x)) {
        project_unvis(x);
        return object_error(x, "can't make the window of project %s", x->name->name);
    }
    void* const patcher = x->projectwindow;
    const bool first = !jpatcher_get_firstview(patcher);
    object_method(patcher, first ? "vis"_sym : "front"_sym);
    // Asks x again instead of using the local patcher, because showing the window can run code
    // that closes it and clears the field.
    void* const view = x->projectwindow ? jpatcher_get_firstview(x->projectwindow) : nullptr;
    if (!view || !first)
        return;
    object_attr_setobj(view, "owner"_sym, x); // its commands are the project's
    object_attach_byptr_register(x, view, "nobox"_sym);
    x->attachedwindow = view;
    object_attr_setsym(x->detailsbox, "text"_sym, ps_); // from then on it paints
    project_resized(x);
}

void project_unvis(_project* x) {
    void* const patcher = x->projectwindow;
    if (!patcher)
        return;
    // Takes the place of the window while there still is one; make_window opens the next window
    // from viewrect.
    project_take_viewrect(x);
    if (void* const view = std::exchange(x->attachedwindow, nullptr))
        object_detach_byptr(x, view);
    // Detached before the patcher is closed or freed, so that its end isn't reported back to the
    // project. The local pointer is needed because the project forgets its window first.
    object_detach_byptr(x, patcher);
    project_forget_window(x);
    // A patcher without a view, as after a failed make_window, has no window to close and is freed
    // directly.
    if (jpatcher_get_firstview(patcher))
        object_method(patcher, "wclose"_sym);
    else
        object_free(patcher);
    // With its window gone and no item open, nothing here keeps the project any longer.
    if (x->openitemcount <= 0)
        project_free_later(x);
}

// --- Layout

constexpr double detailsheight = 120;

// A missing box is passed over, which matters for the divider, as make_window can do without it. A
// hidden box keeps its old rectangle.
static void place(void* box, void* view, bool shown, const _rect& rect) {
    if (!box)
        return;
    object_attr_setchar(box, "hidden"_sym, !shown);
    if (shown)
        jbox_set_rect_for_view(box, view, &rect);
}

void project_resized(_project* x) {
    void* const view = x->projectwindow ? jpatcher_get_firstview(x->projectwindow) : nullptr;
    if (!view)
        return;
    // Must come first, since the width and height below are read from viewrect.
    project_take_viewrect(x);
    const double width = x->viewrect[2], height = x->viewrect[3];
    const bool details = x->detailsvisible;
    // In a view of 400 by 500 with details, the tree starts at 1 and is 380 high, so it ends at
    // 381; the divider lies at 382 and the details start at 383. Without details the tree gets the
    // full height of 500.
    place(x->projectview, view, true, {0, 1, width, height - (details ? detailsheight : 0)});
    place(x->dividerbox, view, details, {0, height - 118, width + 1, 1});
    place(x->detailsbox, view, details, {0, height - 117, width + 1, 119});
}

// --- Commands that ask

void project_show_searchpaths(_project* x) {
    // The editor is made once and kept for later calls. The project attaches to it to hear when it
    // goes.
    if (!x->searchpatheditor) {
        x->searchpatheditor = object_new("nobox"_sym, "filepreferences"_sym, x);
        if (!x->searchpatheditor)
            return;
        object_attr_setlong(x->searchpatheditor, "showincludeincollective"_sym, 1);
        object_attach_byptr_register(x, x->searchpatheditor, "nobox"_sym);
    }
    object_attr_setsym(x->searchpatheditor, "title"_sym, gensym_tr("Project Search Paths"));
    filepreferences_doshow(x->searchpatheditor);
}

void project_add_existingfile(_project* x) {
    constexpr uint32_t key = filetype("pspa"); // where the last one was
    t_pathid start = 0; // not the project's folder: it has those that lie there
    fileutils_getdialogpath(key, &start);
    _linklist* list = nullptr;
    // Other events can run while the dialog is open, and one of them may free the project. The
    // watch tells afterwards; if x is gone, the chosen files are ignored and only the list is
    // freed.
    eventcontext_watch(x);
    jdialog_open_dialog_multi(&list, start, nullptr, -1);
    const bool there = eventcontext_unwatch();
    for (const linklistelem* e = there && list ? list->head : nullptr; e; e = e->next)
        if (const auto* const file = (chosenfile*)e->thing) {
            project_add_file(x, file->name, file->path, nullptr, nullptr);
            // Each file overwrites the folder stored before, so the folder of the last one is
            // where the next dialog starts.
            fileutils_savedialogpath(key, file->path, 0);
        }
    object_free(list);
    // Once for all the files, not after each.
    if (there)
        project_view_update(x);
}

static std::string ask_for_name(const std::string& proposed) {
    const char* typed = nullptr;
    if (jdialog_showtext(str_tr("Name of the new project:"), proposed.c_str(), 0, &typed) != 1 ||
        !typed)
        return "";
    std::string name = typed;
    // The typed text is ours to free, and name already holds a copy.
    sysmem_freeptr((void*)typed);
    // Text of blanks alone ends up empty: the first erase removes everything, and in the second
    // npos + 1 wraps to 0. The blanks go before the suffix is looked for, so a suffix followed by
    // a space is found too. The caller takes an empty result as a cancel.
    name.erase(0, name.find_first_not_of(" \t"));
    name.erase(name.find_last_not_of(" \t") + 1);
    if (name.ends_with(PROJECT_SUFFIX)) // its file gets it anyway
        name.resize(name.size() - strlen(PROJECT_SUFFIX));
    return name;
}

static void tell_failure(const char* message, const char* explanation) {
    wind_advise_explain(nullptr, message, explanation, str_tr("OK"), nullptr, nullptr);
}

// Null when a project can have the name.
static const char* fault_of(const std::string& name, t_pathid projects) {
    // The slash is tested first because it has a message of its own. Whether the name is taken is
    // asked last, when it is known to be a plain name.
    if (name.find('/') != std::string::npos)
        return str_tr("The name can't contain \"/\".");
    if (!is_plainname(name.c_str()) || name[0] == '.')
        return str_tr("A folder can't have this name.");
    return path_exists(projects, name.c_str()) ? str_tr("There is a project of this name already.")
                                               : nullptr;
}

// Returns null if there is no folder for projects, the user cancels or the project can't be made.
// If only its first patcher fails to open, the project is still returned.
_project* project_create() {
    const char* const failure = str_tr("Couldn't make the project.");
    const t_pathid projects = project_get_defaultpath(nullptr);
    if (!projects) {
        tell_failure(failure, str_tr("There is no folder for projects."));
        return nullptr;
    }
    std::string name = free_filename(projects, str_tr("New Project"));
    // Starts with an empty text rather than null so that the loop runs at least once; it ends when
    // fault_of finds nothing.
    for (const char* fault = ""; fault;) { // asks again with the name as it was typed
        name = ask_for_name(name);
        if (name.empty())
            return nullptr; // cancelled
        fault = fault_of(name, projects);
        if (fault)
            tell_failure(failure, fault);
    }
    _project* const made = project_create_named(name.c_str(), projects);
    if (!made) {
        tell_failure(failure, name.c_str());
        return nullptr;
    }
    recent_add(project_filename(made).c_str(), made->path, filetype("mPrj"), 0);
    void* const patcher = project_open_patcher(made, (name + ".zubpat").c_str(), 0);
    if (!patcher)
        return made;
    // Placed before it is shown, so that the window doesn't jump. The view, which the lock belongs
    // to, is asked for only after "vis".
    project_placebeside(made, patcher);
    object_method(patcher, "vis"_sym);
    if (void* const view = jpatcher_get_firstview(patcher))
        object_attr_setlong(view, "locked"_sym, 0); // there is nothing to play yet
    return made;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// Asks for the name of a copy of a project, in the overlay of the project's window.
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/watch.h"
#include "packages/files.h"
#include "packages/projects/records.h"
#include "view/frame/PatcherFrameComponent.h"
#include "view/patcherview.h"
#include "zub/attr.h"
#include "zub/jpatcher.h"
#include "zub/menu.h"
#include "zub/object.h"
#include "zub/registry.h"
#include "zub/systime.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <string>

// Lets the user name and make a copy of a project through an overlay that talks to a short-lived
// object. project_duplicate saves the edits, shows the project's window and creates the object,
// which passes itself to the frame; from then on it answers messages. returnkey makes the copy and
// notes the outcome in done, from which success picks its text. cleanup frees the object, while
// the time of the last overlay and the proposed name are static and outlive it.
struct projectsave {
    object header;
    object* owner; // hears of the end
    symbol* command;
    object* project; // null once it is gone
    char done;
};

static zubclass* s_class;
static uint32_t s_disappeared; // when the last overlay went, in milliseconds
static std::string s_proposed;

// Returns null within a second of the last overlay's end: gone at 5000, a request at 5600 is
// refused and one at 6000 goes through. The unsigned difference stays right when the counter
// wraps.
static projectsave* projectsave_new(object* owner, PatcherFrameComponent* frame, symbol* command,
                                    object* project) {
    // The same key press may come here twice.
    if (s_disappeared && systime_ms() - s_disappeared < 1000)
        return nullptr;
    auto* const x = (projectsave*)object_alloc(s_class);
    if (!x)
        return nullptr;
    x->owner = owner;
    x->command = command;
    x->project = project;
    // Registers with both, so that notify can clear a pointer when its object is freed.
    for (object* each : {owner, project})
        if (each)
            object_attach_byptr_register(x, each, "nobox"_sym);
    if (frame)
        frame->showSaveByName(&x->header);
    return x;
}

static void projectsave_free(projectsave* x) {
    for (object* each : {x->owner, x->project})
        if (each)
            object_detach_byptr(x, each);
}

static void notify(projectsave* x, symbol*, symbol* message, void* sender, void*) {
    if (message != "free"_sym)
        return;
    if (sender == x->owner)
        x->owner = nullptr;
    if (sender == x->project)
        x->project = nullptr;
}

// Zero once the project is gone, so a folder other than zero also tells the callers that
// x->project can be used.
static t_pathid target_folder(projectsave* x) {
    return x->project ? (t_pathid)(intptr_t)object_method(x->project, "getdefaultpath"_sym) : 0;
}

static void propose_name(projectsave* x, const char** text) {
    const t_pathid folder = target_folder(x);
    std::string name = x->project ? object_attr_getsym(x->project, "name"_sym)->name : "";
    if (name.size() > 200) { // the end tells the copies apart
        // Steps back over UTF-8 continuation bytes so that no character is cut in two. If a
        // character takes bytes 199 and 200, end goes from 200 to 199 and the whole character is
        // dropped.
        size_t end = 200;
        while (end && (name[end] & 0xc0) == 0x80)
            --end;
        name.resize(end);
    }
    // Static, so that the pointer handed out outlives this call; the next call overwrites it. If
    // "Song Copy" and "Song Copy 1" exist, the result is "Song Copy 2".
    s_proposed = name + " Copy";
    for (long i = 1; folder && path_exists(folder, s_proposed.c_str()); ++i)
        s_proposed = name + " Copy " + std::to_string(i);
    *text = s_proposed.c_str();
}

static void getcmd(projectsave* x, symbol** command) {
    *command = x->command;
}

static void getcount(projectsave*, long* count) {
    *count = 1;
}

static const char* description(projectsave*) {
    return str_tr("Duplicate Project");
}

static const char* success(projectsave* x) {
    return str_tr(x->done ? "Project Duplicated!" : "Project not duplicated");
}

static long returnkey(projectsave* x, const char* name) {
    const t_pathid folder = target_folder(x);
    void* const copy =
        folder ? object_method(x->project, "clone"_sym, name, (long)folder) : nullptr;
    x->done = copy != nullptr;
    return copy ? object_free(copy) : (long)KERR_GENERIC;
}

static void disappeartime(projectsave*, long time) {
    s_disappeared = (uint32_t)time;
}

// The free comes last because the command and the owner are read from x, which nobody may use
// afterwards.
static void cleanup(projectsave* x) {
    jmenu_command_setstate(x->command, 0);
    if (x->owner)
        object_method(x->owner, "commandupdate"_sym);
    object_free(x);
}

static void do_nothing(projectsave*) {
}

void projectsave_initclass() {
    s_class = class_new("projectsave", (method)projectsave_new, (method)projectsave_free,
                        sizeof(projectsave), nullptr, ATYPE_CANT, 0);
    const messagerow messages[] = {
        {"gettext", (method)propose_name},
        {"getcmd", (method)getcmd},
        {"getcount", (method)getcount},
        {"savebynamedescriptionstring", (method)description},
        {"savebynamesuccessstring", (method)success},
        {"savebynamereturnkey", (method)returnkey},
        {"savebynamefocuslost", (method)do_nothing},
        {"editclicked", (method)do_nothing},
        {"disappeartime", (method)disappeartime},
        {"cleanup", (method)cleanup},
        {"notify", (method)notify},
    };
    class_addmessages(s_class, messages);
    class_register("nobox"_sym, s_class);
}

void project_duplicate(_project* x) {
    const ObjectWatch there(x);
    // The project may be freed while its edits are saved; the watch tells, and x must not be
    // touched then.
    if (!project_save_edits(x) || !there)
        return;
    project_vis(x);
    auto* const view =
        x->projectwindow ? (_patcherview*)jpatcher_get_firstview(x->projectwindow) : nullptr;
    if (view && view->frame)
        object_new("nobox"_sym, "projectsave"_sym, view, view->frame, "dupeproject"_sym, x);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// Asks for a snippet's name, in the overlay of the patcher's window, and saves the selected boxes.
#include "browser/search/filedatabase.h"
#include "browser/snippets.h"
#include "files/userfolders/productfolder.h"
#include "kernel/checks.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "packages/files.h"
#include "patcher/saving/movedfiles.h"
#include "view/canvas/PatcherComponent.h"
#include "view/frame/PatcherFrameComponent.h"
#include "view/patcherview.h"
#include "zub/atom.h"
#include "zub/dictionary.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/jpatchercontroller.h"
#include "zub/menu.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/registry.h"
#include "zub/systime.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstdio>
#include <string>

void snippet_init() {
}

t_pathid snippet_getuserfolder() {
    return product_findsubfolder("snippets");
}

// Only folders inside the user's own snippet folder are writable. While that folder doesn't exist,
// or for folder 0, the answer is read-only.
long snippet_pathisreadonly(t_pathid folder) {
    const t_pathid own = snippet_getuserfolder();
    return !own || !folder || !path_inpath(folder, own);
}

// --- Writing

static std::vector<atom> selected_boxes(_patcherview* view) {
    // Stays empty for a view without a canvas, which makes saving fail like an empty selection
    // does.
    std::vector<atom> boxes;
    if (view->canvas)
        for (SelectableComponent* const each : view->canvas->getBoxSelection().getItemArray())
            atom_setobj(&boxes.emplace_back(), each->getObject());
    return boxes;
}

// Returns 0 once the file is written and -1 otherwise. The name is changed only for the file; the
// snippet's info keeps it as typed.
long patcherview_savesnippetwithname(void* x, const char* name, long, long* id) {
    main_thread_only();
    auto* const view = (_patcherview*)x;
    *id = -1;
    std::string file = name;
    // "a/b:c" becomes "a-b-c", since these characters would be read as parts of a path. strchr
    // also finds the terminating zero, so the test of c leaves zero characters alone.
    std::replace_if(
        file.begin(), file.end(), [](char c) { return strchr("/\\:", c) && c; }, '-');
    if (file.starts_with('.'))
        file[0] = '-'; // menus leave out hidden files
    const t_pathid folder = file.empty() ? (t_pathid)0 : product_subfolder("snippets");
    std::vector<atom> boxes = selected_boxes(view);
    _dictionary* contents = nullptr;
    if (!folder || boxes.empty() ||
        jpatchercontroller_copytodictionary(jpatcher_get_controller(view->patcher),
                                            (long)boxes.size(), boxes.data(), &contents))
        return -1;
    // The dictionaries are nested, info in contents and contents in whole, and each one belongs to
    // the one around it. Freeing whole therefore frees all three, and none may be used after that.
    _dictionary* const info = dictionary_new();
    dictionary_appendstring(info, "name"_sym, name);
    jpatcher_getsnippetinfo(view->patcher, view, info, (long)boxes.size(), boxes.data());
    dictionary_appenddictionary(contents, "snippetinfo"_sym, info);
    _dictionary* const whole = dictionary_new();
    dictionary_appenddictionary(whole, "patcher"_sym, contents);
    // Has to run while contents is alive, before whole is freed.
    const FilesBeside files =
        files_beside(view->patcher, (long)boxes.size(), boxes.data(), contents);
    const long code =
        dictionary_write(whole, free_filename(folder, file + ".zubsnip").c_str(), folder);
    object_free(whole);
    if (code)
        return -1;
    // The snippet is already on disk here, so a notice about its files is only a warning and the
    // result stays 0.
    if (const std::string notice = files_stayfindable(files, folder); !notice.empty())
        warn("%s: %s", name, notice.c_str());
    if (void* const zub = "zub"_sym->thing) // the first one makes the folder, which no menu watches
        object_method_typed(zub, "updateclippings"_sym, 0, nullptr, nullptr);
    return 0;
}

// --- Asking for the name

struct favoritesave {
    // Has to stay the first member, as the struct is passed around as an object.
    object header;
    object* owner; // the view; null once it is gone
    symbol* command;
    long count;        // of boxes
    symbol* classname; // of the first one
    long id;           // in the file database; -1 for none
    char failed;
};

static zubclass* s_class;
// 0 means that no overlay has gone yet.
static uint32_t s_disappeared; // when the last overlay went, in milliseconds
static long s_serial = 1;

// Returns null within a second of the last overlay's end: if that went at 5000 ms, a request at
// 5400 is ignored and one at 6000 is served. Without boxes the class name is the empty symbol.
// Attaching to the owner is what brings its "free" message to notify.
static favoritesave* favoritesave_new(object* owner, juce::Component* frame, symbol* command,
                                      long count, atom* boxes) {
    // The same key press may come here twice.
    if (s_disappeared && systime_ms() - s_disappeared < 1000)
        return nullptr;
    auto* const x = (favoritesave*)object_alloc(s_class);
    if (!x)
        return nullptr;
    x->owner = owner;
    x->command = command;
    x->count = count;
    auto* const box = count > 0 ? (_jbox*)atom_getobj(boxes) : nullptr;
    x->classname = box ? object_classname(jbox_get_object(box)) : ps_;
    x->id = -1;
    if (owner)
        object_attach_byptr_register(x, owner, "nobox"_sym);
    if (auto* const window = dynamic_cast<PatcherFrameComponent*>(frame))
        window->showSaveByName(&x->header);
    return x;
}

// The owner is null here if the view went first, and then there is nothing left to detach from.
static void favoritesave_free(favoritesave* x) {
    if (x->owner)
        object_detach_byptr(x, x->owner);
}

// Forgets the view when it is freed, so that returnkey, cleanup and favoritesave_free don't touch
// a dead object.
static void notify(favoritesave* x, symbol*, symbol* message, void* sender, void*) {
    if (message == "free"_sym && sender == x->owner)
        x->owner = nullptr;
}

static void propose_name(favoritesave* x, const char** text) {
    // Static because the caller gets a bare pointer into it, which has to outlive this call. The
    // next proposal overwrites it.
    static std::string proposed;
    char serial[32];
    // Pads to three digits, so a button with serial 1 is proposed as "snippet-button001".
    snprintf(serial, sizeof(serial), "%.3ld", s_serial);
    proposed = std::string("snippet-") + x->classname->name + serial;
    *text = proposed.c_str();
}

static void getcmd(favoritesave* x, symbol** command) {
    *command = x->command;
}

// The overlay offers to show several boxes in the file browser, which has to know of them.
static void getcount(favoritesave* x, long* count) {
    *count = zubdb_getstate() < 0 ? 1 : x->count;
}

static void editclicked(favoritesave* x) {
    if (x->id != -1)
        snippet_showbrowserforid(x->id);
}

// With the view gone, nothing is saved and the attempt counts as failed. The serial goes up either
// way, so the next proposal differs even after a failure.
static void returnkey(favoritesave* x, const char* name) {
    x->failed = !x->owner || patcherview_savesnippetwithname(x->owner, name, 0, &x->id);
    ++s_serial;
}

// Reads what returnkey left in failed, so it means something only after that.
static const char* success(favoritesave* x) {
    return str_tr(x->failed ? "Snippet not saved" : "Snippet Saved!");
}

static const char* description(favoritesave*) {
    return str_tr("Save Snippet");
}

// Starts the one-second pause that favoritesave_new checks.
static void disappeartime(favoritesave*, long time) {
    s_disappeared = (uint32_t)time;
}

// The end of x: object_free runs favoritesave_free, so nothing may use x afterwards. The view is
// told to update its commands only if it still exists.
static void cleanup(favoritesave* x) {
    jmenu_command_setstate(x->command, 0);
    if (x->owner)
        object_method(x->owner, "commandupdate"_sym);
    object_free(x);
}

// Answers the loss of focus, which neither saves nor ends anything.
static void do_nothing(favoritesave*) {
}

// Has to run before the first favoritesave_new, which allocates from s_class.
void favoritesave_initclass() {
    s_class = class_new("favoritesave", (method)favoritesave_new, (method)favoritesave_free,
                        sizeof(favoritesave), nullptr, ATYPE_CANT, 0);
    // The casts to method hide the argument types from the compiler, so each function's parameters
    // have to be kept in step with its message by hand.
    const messagerow messages[] = {
        {"gettext", (method)propose_name},
        {"getcmd", (method)getcmd},
        {"getcount", (method)getcount},
        {"editclicked", (method)editclicked},
        {"savebynamefocuslost", (method)do_nothing},
        {"savebynamereturnkey", (method)returnkey},
        {"savebynamesuccessstring", (method)success},
        {"savebynamedescriptionstring", (method)description},
        {"disappeartime", (method)disappeartime},
        {"cleanup", (method)cleanup},
        {"notify", (method)notify},
    };
    class_addmessages(s_class, messages);
    class_register("nobox"_sym, s_class);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

/*
 * Walks the open windows through the "iterate" method of their class and asks each for the
 * document it shows. A visitor stops the walk by answering 1: a search does so at its first hit,
 * the listing of files goes through to the end. Opening a file for an object goes through the
 * loader instead, then shows, unlocks and records it.
 */
#include "patcher/views/openwindows.h"

#include "files/paths/pathname.h"
#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/patcher.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/loader.h"
#include "zub/nametab.h"
#include "zub/object_attr.h"
#include "zub/post.h"
#include "zub/typedmess.h"

namespace {
// Holds the caller's test by reference, so it must not outlive the call it was made for.
struct Search {
    const std::function<bool(_jpatcher* x, void* window)>& test;
    _jpatcher* found = nullptr;
};
} // namespace

// Until visit(data, window) answers 1.
static void each_window(method visit, void* data) {
    main_thread_only();
    // Without the class, or with method_false in place of the method, no window is visited and
    // searches find nothing.
    zubclass* const windows = class_getifloaded("nobox"_sym, "jwind"_sym);
    const method iterate = windows ? class_method(windows, "iterate"_sym) : nullptr;
    if (iterate && iterate != (method)method_false)
        iterate(nullptr, (void*)visit, data);
}

static long look(void*, Search* search, void* window) {
    void* const view = object_attr_getobj(window, "assoc"_sym);
    void* const x = view ? object_attr_getobj(view, "patcher"_sym) : nullptr;
    // A window may show something other than a patcher, which the test must not get.
    if (x && jpatcher_is_patcher(x) && search->test((_jpatcher*)x, window))
        search->found = (_jpatcher*)x;
    return search->found != nullptr;
}

_jpatcher* patcher_inwindow(const std::function<bool(_jpatcher* x, void* window)>& test) {
    Search search{test};
    each_window((method)look, &search);
    return search.found;
}

static long add_shown(void*, std::vector<shownfile>* all, void* window) {
    auto* const document = (object*)object_attr_getobj(window, "assoc"_sym);
    // Asks whether the attribute exists before reading it, as not every document has a file.
    const symbol* const pathname = document && object_attr_get(document, "filepath"_sym)
                                       ? object_attr_getsym(document, "filepath"_sym)
                                       : nullptr;
    std::string path;
    if (pathname && *pathname->name && pathname_todisk(pathname->name, path))
        all->push_back({path, document, window});
    return 0;
}

std::vector<shownfile> files_shown() {
    std::vector<shownfile> all;
    each_window((method)add_shown, &all);
    return all;
}

void patcher_openfile(object* user, symbol* name, short path, uint32_t type, bool reuse) {
    // Has to be asked before loading, after which the window would count as open. A patcher that
    // was open keeps its lock as it is.
    const bool isopen = reuse && loader_findtoplevelwindow(name->name, path);
    void* const opened = fileload_unique(name->name, path, 0, reuse);
    if (!opened) {
        object_error(user, "can't open \"%s\"", name->name);
        return;
    }
    object_method(opened, "vis"_sym);
    void* const view = !isopen && jpatcher_is_patcher(opened) && !jpatcher_get_noedit(opened)
                           ? jpatcher_get_firstview(opened)
                           : nullptr;
    if (view)
        object_attr_setchar(view, "locked"_sym, 0);
    recent_add(name->name, path, type, 0);
}

_jpatcher* jpatcher_windowalreadyopen(symbol* filename, long path) {
    main_thread_only();
    return patcher_inwindow([=](const _jpatcher* x, void*) {
        // Symbols are unique, so comparing pointers is enough. A patcher inside a box is no
        // document.
        return x->filename == filename && (!path || x->path == path) && !x->box;
    });
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

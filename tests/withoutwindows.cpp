// What patchers and built-in objects ask of windows, views and the application, answered for the
// tests and benchmarks that link without them. Where one of them misses a function that stands in
// app/, view/ or ui/, its answer belongs here.
#include "tests/withoutwindows.h"

#include "browser/reference/refpages.h"
#include "browser/search.h"
#include "browser/search/filedatabase.h"
#include "packages/dependencies.h"
#include "patcher/startup.h"
#include "patcher/startupclasses.h"
#include "patcher/windowcalls.h"
#include "tests/objects/support/popups.h"
#include "ui/console/reveal.h"
#include "ui/console/zubwindow.h"
#include "ui/dialogs/popup.h"
#include "ui/windows/jclue.h"
#include "view/patcherview.h"
#include "zub/desktop.h"
#include "zub/jpatcher.h"
#include "zub/popupmenu.h"
#include "zub/symbol.h"
#include "zub/window.h"

#include <utility>

t_jgraphics* g_viewcanvas;
int g_chosenitem;
// What the menus were given, as one text: each item ends in "|", and jpopupmenu_popup adds a line
// end. Nothing here empties it, so a test that compares it has to do so.
std::string g_popupmenus;
long g_heldmodifiers;
symbol* g_labelledcommand;
long (*g_searchfiles)(_dictionary*, _dictionary*);
void* g_filelistener;

bool g_cancelled;

extern "C" {
// The two text pointers aren't written, so a caller must look at the result before it reads them.
long jclue_getmessage(symbol*, symbol*, char**, char**) {
    return -1;
}
void* popup_new() {
    return nullptr;
}
void popup_show(void*, void*, const char*) {
}
void popup_free(void*) {
}
void jpopupmenu_setfont(t_jpopupmenu*, t_jfont*) {
}
void jpopupmenu_setcolors(t_jpopupmenu*, const _jrgba*, const _jrgba*, const _jrgba*,
                          const _jrgba*) {
}
void jpopupmenu_addseparator(t_jpopupmenu*) {
}
// Gives the same choice as jpopupmenu_popup, but adds no line end to g_popupmenus.
int jpopupmenu_popup_nearbox(t_jpopupmenu*, void*, void*, int) {
    return g_chosenitem;
}
// Goes through jpopupmenu_additem, so that the item is recorded in the same form; the shortcut is
// left out.
void jpopupmenu_additemwithshortcut(t_jpopupmenu* menu, int id, const char* text,
                                    const _jrgba* color, int ticked, int off, t_jsurface* icon,
                                    const char*) {
    jpopupmenu_additem(menu, id, text, color, ticked, off, icon);
}
void resolveconflicts_show(void*) {
}
long jkeyboard_getcurrentmodifiers() {
    return g_heldmodifiers;
}
t_jgraphics* patcherview_get_jgraphics(void*) {
    return g_viewcanvas;
}
void jpatcher_api_init() {
    static bool started;
    // std::exchange gives the former value, false at the first call only. Later calls return here,
    // so the classes aren't initialised twice.
    if (std::exchange(started, true))
        return;
    // This comes before the assignments below, so that it can't replace the answers they put in.
    patcher_fillupcalls();
    g_windows.patcherview_get_jgraphics = patcherview_get_jgraphics;
    // Answers 1, and 0 once a test has set g_cancelled.
    g_windows.progress_update = [](void*, double, const char*) { return long(!g_cancelled); };
    g_windows.jcommand_getlabel = [](symbol* name) {
        return name == g_labelledcommand ? name : nullptr;
    };
// The list of classes takes two macros: X turns an entry into a call of its function, NONE turns
// it into nothing.
#define X(initclass) initclass();
#define NONE(initclass)
    PATCHER_CLASSES(X, NONE)
#undef NONE
#undef X
}

void jmouse_getposition_global(int* x, int* y) {
    *x = *y = 0;
}

// Null serves as a menu, because the menu functions here don't look at the pointer they get.
t_jpopupmenu* jpopupmenu_create() {
    return nullptr;
}
void jpopupmenu_destroy(t_jpopupmenu*) {
}
void jpopupmenu_setstandardstyle(t_jpopupmenu*, long, long, double) {
}
void jpopupmenu_additem(t_jpopupmenu*, int id, const char* text, const _jrgba*, int ticked, int off,
                        t_jsurface*) {
    // Id 3 with the text "Copy" becomes "3 Copy|", ticked "3 Copy*|", ticked and off "3 Copy*
    // (off)|". The text must not be null, since it is appended to a std::string.
    g_popupmenus += std::to_string(id) + " " + text + (ticked ? "*" : "") + (off ? " (off)|" : "|");
}
int jpopupmenu_popup(t_jpopupmenu*, _pt, int) {
    g_popupmenus += "\n";
    return g_chosenitem;
}

void zubwindow_showoutput(void*) {
}
void zubwindowcontroller_showstandalone() {
}
void object_show(long, void**, const atom*) {
}
void* object_refpage_get_class_info_fromclassname_ex(symbol*, symbol*) {
    return nullptr;
}
long unibrowser_search_dosearch(const char*, _dictionary*) {
    return -1;
}
void zubdb_setdroponquit(long) {
}
long zubdb_search(_dictionary* result, _dictionary* query) {
    // Without a function from the test the answer is -1, as in the other searches here.
    return g_searchfiles ? g_searchfiles(result, query) : -1;
}
long zubdb_search_or(_dictionary*, _dictionary**, long) {
    return -1;
}
void* zubdb_getlistener() {
    return g_filelistener;
}
long zubdb_getstate() {
    return -1;
}
long zubdb_removefile(const char*) {
    return -1;
}
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// What patchers and built-in objects ask of windows, views and the application, answered for the
// tests and benchmarks that link without them. Where one of them misses a function that stands in
// app/, view/ or ui/, its answer belongs here.
#include "tests/withoutwindows.h"

#include "app/quit.h"
#include "app/settings/preferences.h"
#include "browser/lessons.h"
#include "browser/reference/objectcategories.h"
#include "browser/reference/refpages.h"
#include "browser/search.h"
#include "browser/search/filedatabase.h"
#include "browser/snippets.h"
#include "packages/dependencies.h"
#include "packages/projects/records.h"
#include "parameters/mapping/parameter_map.h"
#include "parameters/windows/windows.h"
#include "patcher/boxes/jboxview.h"
#include "patcher/startup.h"
#include "patcher/startupclasses.h"
#include "ui/console/reveal.h"
#include "ui/console/zubwindow.h"
#include "ui/dialogs/jdialog.h"
#include "ui/dialogs/popup.h"
#include "ui/dialogs/progress.h"
#include "ui/menus/jmenu.h"
#include "ui/toolbars/jtoolbar.h"
#include "ui/userinterface.h"
#include "ui/viewers/wiretap.h"
#include "ui/windows/jclue.h"
#include "view/BoxGroupComponent.h"
#include "view/patcherview.h"
#include "web/cweb.h"
#include "zub/debughooks.h"
#include "zub/desktop.h"
#include "zub/jpatcher.h"
#include "zub/keys.h"
#include "zub/popupmenu.h"
#include "zub/quit.h"
#include "zub/symbol.h"
#include "zub/window.h"

#include <utility>

t_jgraphics* g_viewcanvas;
int g_chosenitem;
long g_heldmodifiers;
symbol* g_labelledcommand;

bool g_cancelled;

extern "C" {
void* progress_new(const char*) {
    return nullptr;
}
long progress_update(void*, double, const char*) {
    return !g_cancelled;
}
void progress_free(void*) {
}
long jclue_getmessage(symbol*, symbol*, char**, char**) {
    return -1;
}
const char* objdata_getdigest(symbol*) {
    return nullptr;
}
long objdata_islisted(symbol*) {
    return 1;
}
void* popup_new() {
    return nullptr;
}
void popup_show(void*, void*, const char*) {
}
long wind_advise_explain(void*, const char*, const char*, const char*, const char*, const char*) {
    return 0;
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
int jpopupmenu_popup_nearbox(t_jpopupmenu*, void*, void*, int) {
    return g_chosenitem;
}
void jpopupmenu_additemwithshortcut(t_jpopupmenu*, int, const char*, const _jrgba*, int, int,
                                    t_jsurface*, const char*) {
}
void* parameter_map_showwindow(_parameter_map*) {
    return nullptr;
}
void menubar_initclass() {
}
long patcherview_showtab(void*) {
    return -1;
}
void patcherview_update_jpatcher_toolbars_unpinned_last_save_attr(void*) {
}
void resolveconflicts_show(void*) {
}
long jmenu_command_setstate(symbol*, long) {
    return -1;
}
void project_add_existingfile(_project*) {
}
_project* project_create() {
    return nullptr;
}
void lessonbrowser_harvestlessons() {
}
void* interface_gettopwindow() {
    return nullptr;
}
long jkeyboard_getcurrentmodifiers() {
    return g_heldmodifiers;
}
void jpatcher_api_init() {
    static bool started;
    if (std::exchange(started, true))
        return;
    patcher_fillupcalls();
#define X(initclass) initclass();
#define NONE(initclass)
    PATCHER_CLASSES(X, NONE)
#undef NONE
#undef X
}

void jmouse_setcursor(long) {
}
void jmouse_getposition_global(int* x, int* y) {
    *x = *y = 0;
}

t_jgraphics* patcherview_get_jgraphics(void*) {
    return g_viewcanvas;
}
void* jboxview_find_containedview(_jbox*, void*) {
    return nullptr;
}
void jboxview_hittest(_jbox*, void*, int32_t* result, _jbox**, int64_t*, double, double) {
    *result = 0;
}
void jboxview_internal_newpatcherview(_jbox*, void*) {
}
void jboxview_freepatcherview(_jbox*, void*) {
}
void jboxview_clearsizecache(_jbox*) {
}
void patcherview_getsaverect(void*, _rect*) {
}
long jbox_is_selected_in_view(_jbox*, void*) {
    return 0;
}
void patcherview_addboxestoselection(void*, long, atom*) {
}
void patcherview_addlinestoselection(void*, long, atom*) {
}

long jdialog_showtext(const char*, const char*, long, const char**) {
    return 0;
}
void jmenu_command_invalidate(symbol*, t_jmenu*, void*) {
}
symbol* jcommand_getlabel(symbol* name) {
    return name == g_labelledcommand ? name : nullptr;
}
symbol* jmenu_getlabel(symbol*) {
    return nullptr;
}
long jtoolbar_lookup_flags(symbol*, long*) {
    return 0;
}

long preferences_attr_gettemplate_enum(void*, void*, long*, atom**) {
    return -1;
}

long cweb_getremotedebuggingport() {
    return 0;
}
void cweb_setremotedebuggingport(long) {
}

t_jpopupmenu* jpopupmenu_create() {
    return nullptr;
}
void jpopupmenu_destroy(t_jpopupmenu*) {
}
void jpopupmenu_setstandardstyle(t_jpopupmenu*, long, long, double) {
}
void jpopupmenu_additem(t_jpopupmenu*, int, const char*, const _jrgba*, int, int, t_jsurface*) {
}
int jpopupmenu_popup(t_jpopupmenu*, _pt, int) {
    return g_chosenitem;
}

void* boxgroupcomponent_new(void*, _jboxgroup*, long, const atom*) {
    return nullptr;
}
void boxgroupcomponent_free(void*) {
}
void boxgroupcomponent_setboxes(void*, long, const atom*) {
}
void boxgroupcomponent_setselected(void*, long) {
}
void boxgroupcomponent_show(void*) {
}
void boxgroupcomponent_fade(void*) {
}
void* boxgroupcomponent_getpatcherview(void*) {
    return nullptr;
}
void zubwindow_showoutput(void*) {
}
void zubwindowcontroller_showstandalone() {
}
void object_show(long, void**, const atom*) {
}
void* wiretap_new(outlet*, void*, void*, void*, void*, _jpatchline*, long, long) {
    return nullptr;
}
void wiretap_connect(void*, outlet*, void*, void*, void*) {
}
void* object_refpage_get_class_info_fromclassname_ex(symbol*, symbol*) {
    return nullptr;
}
long unibrowser_search_dosearch(const char*, _dictionary*) {
    return -1;
}
void zubdb_setdroponquit(long) {
}
long zubdb_search(_dictionary*, _dictionary*) {
    return -1;
}
long zubdb_search_or(_dictionary*, _dictionary**, long) {
    return -1;
}
void* zubdb_getlistener() {
    return nullptr;
}
long zubdb_removefile(const char*) {
    return -1;
}
long jpatcher_getsnippetinfo(void*, void*, _dictionary*, long, atom*) {
    return 0;
}
long jpatcher_wantsdrag_snippet(void*, _jdrag*) {
    return 0;
}
long jpatcher_snippet_drop(void*, _jdrag*, long, void*, const char*) {
    return 0;
}
void jpatcher_drag_url(void*, _jdrag*, long) {
}
long jpatcher_wantsdrag_url(void*, _jdrag*, long, void*) {
    return 0;
}
}

void project_vis(_project*) {
}
void project_unvis(_project*) {
}
void project_resized(_project*) {
}
void project_show_searchpaths(_project*) {
}
void project_duplicate(_project*) {
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

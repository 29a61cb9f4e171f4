// What patchers and built-in objects ask of windows, views and the application, answered for the
// tests and benchmarks that link without them. Where one of them misses a function that stands in
// app/, view/ or ui/, its answer belongs here.
#include "tests/withoutwindows.h"

#include "app/quit.h"
#include "app/settings/preferences.h"
#include "patcher/startupclasses.h"
#include "ui/dialogs/jdialog.h"
#include "ui/menus/jmenu.h"
#include "ui/toolbars/jtoolbar.h"
#include "ui/userinterface.h"
#include "view/boxgroupcomponent.h"
#include "view/patcherview.h"
#include "zub/debughooks.h"
#include "zub/desktop.h"
#include "zub/keys.h"
#include "zub/popupmenu.h"
#include "zub/quit.h"
#include "zub/symbol.h"
#include "zub/window.h"

t_jgraphics* g_viewcanvas;
int8_t g_zubapp_disablecrashrecovery;
int g_chosenitem;
symbol* g_labelledcommand;

extern "C" {
void patcherview_initjuce() {
}
void patcherview_initclass() {
}
void jwind_initclass() {
}
void qd_initclass() {
}
void jpatcherholder_initclass() {
}
void boxlayer_initclass() {
}
void coloreditor_initclass() {
}
void* interface_gettopwindow() {
    return nullptr;
}
symbol* jwind_nextuntitled() {
    return gensym("Untitled");
}
const char* jwind_getuntitledprefix() {
    return "Untitled";
}
long jkeyboard_getcurrentmodifiers() {
    return 0;
}
void jmouse_setcursor(long) {
}
void jmouse_getposition_global(int* x, int* y) {
    *x = *y = 0;
}
long CmdKeyDown() {
    return 0;
}
long ShiftKeyDown() {
    return 0;
}

t_jgraphics* patcherview_get_jgraphics(void*) {
    return g_viewcanvas;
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

void quittask_install(method, void*) {
}
long zubdebug_setformat(const char*, const char*, ...) {
    return 0;
}
long zubdebug_isenabled() {
    return 0;
}
void zub_askrelaunch(const char*) {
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
}

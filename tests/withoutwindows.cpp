// What patchers and built-in objects ask of windows, views and the application, answered for the
// tests and benchmarks that link without them. Where one of them misses a function that stands in
// app/, view/ or ui/, its answer belongs here.
#include "tests/withoutwindows.h"

#include "app/settings/preferences.h"
#include "ui/dialogs/jdialog.h"
#include "ui/menus/jmenu.h"
#include "ui/toolbars/jtoolbar.h"
#include "ui/userinterface.h"
#include "view/patcherview.h"
#include "zub/debughooks.h"
#include "zub/desktop.h"
#include "zub/keys.h"
#include "zub/preferences.h"
#include "zub/quit.h"
#include "zub/symbol.h"
#include "zub/window.h"

t_jgraphics* g_viewcanvas;
_dictionary* g_simplepreferences;
int8_t g_zubapp_disablecrashrecovery;

extern "C" {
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
symbol* jcommand_getlabel(symbol*) {
    return nullptr;
}
symbol* jmenu_getlabel(symbol*) {
    return nullptr;
}
long jtoolbar_lookup_flags(symbol*, long*) {
    return 0;
}

_dictionary* simpleprefs_dictionary() {
    return g_simplepreferences;
}
symbol* preferences_getdefaultfontname() {
    return gensym("Arial");
}
double preferences_getdefaultfontsize() {
    return 12;
}
symbol* preferences_getsystemfontname() {
    return gensym("Lato Regular");
}
long preferences_attr_gettemplate_enum(void*, void*, long*, atom**) {
    return -1;
}
void* preferences_define(const char*, const char*, const char*, const char*, const char*, long,
                         method, method, long) {
    return nullptr;
}
long preferences_restore(void*, const char*, symbol*, t_pathid, _dictionary**, _dictionary**) {
    return -1;
}
void preferences_savefile(void*, symbol*, const char*, t_pathid, long) {
}

void quittask_install(method, void*) {
}
long zubdebug_setformat(const char*, const char*, ...) {
    return 0;
}
long zubdebug_isenabled() {
    return 0;
}
}

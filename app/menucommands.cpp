// Commands of the menus about documents and windows.
#include "app/menucommands.h"

#include "app/commands.h"
#include "app/ignoredcommand.h"
#include "app/interfacefolder.h"
#include "app/menustate.h"
#include "app/overdrive.h"
#include "app/tracing.h"
#include "browser/menulists.h"
#include "files/loading/extras.h"
#include "kernel/messaging/debugger.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/watch.h"
#include "kernel/upcalls.h"
#include "objects/midi/sysmidi.h"
#include "packages/project.h"
#include "patcher/defaults/skins.h"
#include "patcher/defaults/templates.h"
#include "patcher/editing/clipboard.h"
#include "patcher/loadbangs.h"
#include "platform/relaunch.h"
#include "ui/console/zubwindow.h"
#include "ui/dialogs/filepreferences.h"
#include "ui/editors/jed.h"
#include "ui/menus/enumeration.h"
#include "ui/menus/jmenu.h"
#include "ui/menus/windowitem.h"
#include "ui/viewers/tapwindow.h"
#include "ui/windows/jclue.h"
#include "ui/windows/windoworder.h"
#include "view/magnifier/magnifier.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/eventcontext.h"
#include "zub/jpatcher.h"
#include "zub/legacy.h"
#include "zub/loader.h"
#include "zub/nametab.h"
#include "zub/patcherview.h"
#include "zub/post.h"
#include "zub/timerthread.h"
#include "zub/typedmess.h"
#include "zub/window.h"

void zub_relaunchzub() {
    cocoa_utils_relaunchzub();
}

void zub_cancelwelcome() {
}

void zub_refreshall() {
    // Counting down, so that a window that leaves the list during its refresh doesn't make the
    // loop skip another.
    for (long i = jwind_getcount(); i-- > 0;)
        if (void* const window = jwind_getat(i))
            object_method_typed(window, "refresh"_sym, 0, nullptr, nullptr);
}

// --- Documents

static void zub_newpatcher(void*, symbol*, long, atom*) {
    jpatcher_newdefault();
}

// What is chosen in a list comes as the entry's text, its id and its data.
static long id_of(long count, const atom* atoms) {
    // 0 stands for no id, and the callers below then do nothing or fall back on the name. The type
    // is tested because a second argument may also be text.
    return count > 1 && atoms[1].type == ATYPE_LONG ? atom_getlong(atoms + 1) : 0;
}

// The chosen entry comes first, and it is the template's name.
static void zub_template(void*, symbol*, long count, atom* atoms) {
    // It lives until the function returns, so loading, naming and "vis" all happen under it. A
    // narrower scope would end the suspension too early.
    const SuspendedLoadbang suspended; // until it is seen
    symbol* const name = count > 0 ? atom_getsym(atoms) : nullptr;
    const long item = id_of(count, atoms);
    void* patcher = item ? templates_loaditem(item) : nullptr;
    // This is also the whole path of "templatebyname" when it brings only a name: the id is 0
    // then, and nothing has been loaded yet.
    if (!patcher && name) // the list may have changed meanwhile
        patcher = templates_load(name);
    if (!patcher)
        return;
    // The patcher gets the next untitled name in place of the template's and is unlocked. Both are
    // set before "vis", so it is never seen with the old ones.
    object_attr_setsym(patcher, "name"_sym, jwind_nextuntitled());
    object_attr_setchar(patcher, "locked"_sym, 0);
    object_method(patcher, "vis"_sym);
}

static void zub_newfromclipboard(void*, symbol*, long, atom*) {
    clipboard_newfrom(nullptr);
}

// What a document does while it loads isn't done by the command that opened it.
template <class Function> static void without_context(Function function) {
    // The context is set aside for the length of the call and put back afterwards, so the rest of
    // the command still finds its own. The function has to do its work before it returns: what it
    // puts off runs with the context restored.
    eventcontext* const context = eventcontext_get();
    eventcontext_set(nullptr);
    function();
    eventcontext_set(context);
}

static void zub_open(void*, symbol*, long, atom*) {
    without_context([] { menuload(); });
}

static void zub_openastext(void*, symbol*, long, atom*) {
    without_context([] { jed_open(); });
}

static void zub_newtext(void*, symbol*, long, atom*) {
    // The editor is titled only if one was made. The title comes from the same source as the names
    // of new patchers, jwind_nextuntitled.
    if (void* const editor = jed_new(nullptr, 0))
        object_attr_setsym(editor, "title"_sym, jwind_nextuntitled());
}

static void zub_newproject(void*, symbol*, long, atom*) {
    project_create();
}

static void zub_newtable(void*, symbol*, long, atom*) {
    bug("zub_newtable: no longer supported");
}

// --- Lists of files

template <void (*open)(long)> static void zub_openrecent(void*, symbol*, long count, atom* atoms) {
    // The opener is a template argument, so each use becomes a plain function of its own that can
    // stand in the table of commands. Without an id nothing is opened.
    if (const long id = id_of(count, atoms))
        without_context([=] { open(id); });
}

// The counterpart for scripts that know a name and no id: the first argument is the name, and no
// list has to exist. The opener takes the symbol itself, while that of zub_byname takes its
// characters.
template <void (*open)(symbol*)>
static void zub_recentbyname(void*, symbol*, long count, atom* atoms) {
    if (symbol* const name = count > 0 ? atom_getsym(atoms) : nullptr)
        without_context([=] { open(name); });
}

// With auto the opener may have any return type, which is discarded here. The command's event
// context stays in place during the call, unlike in zub_openrecent.
template <auto open> static void zub_fromcmd(void*, symbol*, long count, atom* atoms) {
    if (const long id = id_of(count, atoms))
        open(id);
}

template <auto open> static void zub_byname(void*, symbol*, long count, atom* atoms) {
    if (const symbol* const name = count > 0 ? atom_getsym(atoms) : nullptr)
        open(name->name);
}

static void zub_editor(void*, symbol*, long count, atom* atoms) {
    if (const long id = id_of(count, atoms))
        prefeditors_fromcmd(id);
}

// Puts the object that a method gets first in front of the arguments of an enumerating function,
// so that one of these can be a command without a handler of its own.
template <auto fill> static void zub_list(void*, t_jmenu* menu, _jcommand* command) {
    fill(menu, command);
}

// The list follows its folders, also those that appeared since.
static void zub_listtemplates(void*, t_jmenu* menu, _jcommand* command) {
    // The test keeps a folder from being registered again, since this runs each time the list is
    // filled.
    const auto follow = [command] {
        for (const t_pathid folder : template_folders())
            if (!jcommand_iswatchingpath(command, folder))
                jcommand_watchpath(command, folder, 0);
    };
    follow(); // before the list, which then follows the folders inside them, too
    templates_enumerate(menu, command);
    // The folders are asked for anew, so those that template_folders() names only after the
    // enumeration are watched as well.
    follow();
}

// Sets of object defaults that the user saved.
static void zub_listskinfiles(void*, t_jmenu* menu, _jcommand* command) {
    // The old entries go first, or each refill would add the same names once more.
    jmenu_clearenums(menu, command);
    for (const std::string& name : defaults_skins())
        jmenu_addenum(menu, command, name.c_str());
}

static void zub_listcolors(void*, t_jmenu* menu, _jcommand* command) {
    // The entries have no text, only an icon: the first gets index 143, the last, with i at 16,
    // gets 159. What jmenu_addenum returns is the id that the icon is set by.
    for (long i = 0; i < 17; ++i)
        sysmenu_cmdid_seticonindex(jmenu_addenum(menu, command, ""), 143 + i);
}

// "listfonts" has to be a real method and not ignore_command, which would count as no answer. The
// menu is left as it is.
static void zub_listnothing(void*, t_jmenu*, _jcommand*) {
}

// --- Windows

// The command's id, if there is one, goes to whoever replaced the menus.
template <void (*function)()> static void zub_forwindows(void*, symbol*, long count, atom* atoms) {
    // The window function runs first, and the id follows. It is the first argument here, not the
    // second as with lists. An id that belongs to no item does no harm, because
    // interface_menubar_process returns early then.
    function();
    if (count > 0)
        interface_menubar_process(atom_getlong(atoms));
}

// zub_forwindows takes only functions without arguments and result. This one and the two after it
// bring their calls into that form.
static void show_console() {
    zubwindowcontroller_showstandalone();
}

static void close_all() {
    jwind_closeall(nullptr);
}

static void bring_all_to_front() {
    // Noted before the loop, since raising the others changes which window is on top. The loop
    // leaves it out and it is raised last, so the user's window ends in front again.
    void* const top = jwind_gettopwindow();
    for (long i = jwind_getcount(); i-- > 0;)
        if (void* const window = jwind_getat(i); window && window != top)
            object_method(window, "bringtofront"_sym);
    if (top)
        object_method(top, "bringtofront"_sym);
}

static void zub_filepreferences(void*, symbol*, long, atom*) {
    filepreferences_showsearchpath();
}

static void zub_install(void*, symbol*, long, atom*) {
    Install();
}

static void zub_midisetup(void*, symbol*, long, atom*) {
    sysmidi_setup();
}

// The rest of the message is one to the MIDI system.
static void zub_midi(void*, symbol*, long count, atom* atoms) {
    // The receiver is whatever object is bound to the symbol, and without one the message is
    // dropped. The first argument becomes the name of the message: "midi foo 3" sends "foo" with
    // the one argument 3.
    if (void* const midi = "#SM"_sym->thing; midi && count > 0 && atoms->type == ATYPE_SYM)
        object_method_typed(midi, atoms->value.as_sym, count - 1, atoms + 1, nullptr);
}

static void zub_midilist(void*) {
    sysmidi_listinfo();
}

static void zub_magnifier(void*, symbol*, long, atom*) {
    magnifier_toggle();
}

// --- Switches

static void zub_snaptogrid(void*, long on) {
    // Setting the value it already has ends here, so the patchers are notified of real changes
    // only.
    if (g_zub_snaptogrid == on)
        return;
    // The value is stored before anyone is told, so a patcher that reads it during its
    // notification sees the new one.
    g_zub_snaptogrid = on;
    jmenu_command_setstate("snaptogrid"_sym, on);
    // The plus turns the lambda into a plain function pointer, which the cast to method needs. For
    // this the lambda must not capture anything.
    patcher_eachdo(
        (method) + [](void* patcher, void*) -> long { // else it may end with the first
            object_method(patcher, "snaptogrid_notify"_sym);
            return 0;
        },
        nullptr);
}

static void zub_traceenable(void*, symbol*, long count, atom* atoms) {
    // With an argument the command sets tracing, without one it toggles it. So a menu item can
    // send the bare message, and a script can ask for a definite state.
    trace_enable(count > 0 ? atom_getlong(atoms) : !g_msg_debug_tracing);
}

static void zub_tracedisable(void*, symbol*, long, atom*) {
    trace_enable(0);
}

static void zub_stopscheduler(void*, symbol*, long, atom*) {
    sched_stop();
}

static void zub_resume(void*, symbol*, long, atom*) {
    sched_restart();
}

// Patcher, then file, dots an inch and the four numbers of an area; all but the first may be
// missing.
static void do_exportimage(void*, symbol*, long count, atom* atoms) {
    if (count < 1) {
        error("exportimage: missing arguments");
        return;
    }
    // The patcher is found through the symbol it is bound to. The same symbol may be bound to an
    // object of another kind, hence the test with ispatcher before anything is done with it.
    const symbol* const name = atoms[0].type == ATYPE_SYM ? atoms[0].value.as_sym : nullptr;
    void* const patcher = name ? name->thing : nullptr;
    if (!patcher || !ispatcher(patcher)) {
        // A first argument that isn't a symbol ends here, too. Then there is no name, and the text
        // in its place keeps a null pointer from reaching %s.
        error("exportimage: no patcher associated with %s", name ? name->name : "(null)");
        return;
    }
    // The image is made by a view, so a patcher that is loaded but has none can't be exported.
    void* const view = jpatcher_get_firstview(patcher);
    if (!view) {
        error("exportimage: no patcherview for patcher");
        return;
    }
    // This moves on only past an atom of the expected type, so file and dots can be left out
    // independently: after the patcher, a lone 300 gives no file and 300 dots. An area whose first
    // number is whole needs the dots before it, as in "72 0 0 100 50", or that number is taken for
    // them.
    const atom* next = atoms + 1;
    const atom* const end = atoms + count;
    symbol* const file = next < end && next->type == ATYPE_SYM ? next++->value.as_sym : nullptr;
    const long dpi = next < end && next->type == ATYPE_LONG ? atom_getlong(next++) : 0;
    // All zero unless four atoms remain. Fewer than four are ignored altogether, so an area is
    // never half filled.
    _rect area{};
    if (end - next >= 4)
        area = {atom_getfloat(next), atom_getfloat(next + 1), atom_getfloat(next + 2),
                atom_getfloat(next + 3)};
    patcherview_doexportimage(view, file, dpi, &area);
}

static int8_t s_optionsdirty;

static void zub_optionsdirty(void*) {
    s_optionsdirty = 1;
}

static void relaunch(void*) {
    zub_relaunchzub();
}

std::span<const command> menu_commands() {
    // Each row has a name, its method and the types of its arguments. A command that does nothing
    // must point to ignore_command directly: menustate.cpp compares the function's address to find
    // out that nobody answers, and a wrapper would have another address. The "list" rows are
    // marked ATYPE_CANT, because they take pointers to menus and commands instead of atoms.
    static const command rows[] = {
        {"newpatcher", (method)on_mainthread<zub_newpatcher>, {ATYPE_GIMME}},
        {"newjpatcher", (method)on_mainthread<zub_newpatcher>, {ATYPE_GIMME}},
        {"open", (method)on_mainthread<zub_open>, {ATYPE_GIMME}},
        {"jopen", (method)on_mainthread<zub_open>, {ATYPE_GIMME}},
        {"openastext", (method)on_mainthread<zub_openastext>, {ATYPE_GIMME}},
        {"newtext", (method)on_mainthread<zub_newtext>, {ATYPE_GIMME}},
        {"runtime_newtext", (method)on_mainthread<zub_newtext>, {ATYPE_GIMME}},
        {"newtable", (method)on_mainthread<zub_newtable>, {ATYPE_GIMME}},
        {"newproj", (method)on_mainthread<zub_newproject>, {ATYPE_GIMME}},
        {"newtimeline", (method)ignore_command, {ATYPE_GIMME}},
        {"template", (method)on_mainthread<zub_template>, {ATYPE_GIMME}},
        {"templatebyname", (method)on_mainthread<zub_template>, {ATYPE_GIMME}},
        {"newfromclipboard", (method)on_mainthread<zub_newfromclipboard>, {ATYPE_GIMME}},
        {"cascade", (method)ignore_command, {ATYPE_GIMME}},
        {"tilehorizontally", (method)ignore_command, {ATYPE_GIMME}},
        {"tilevertically", (method)ignore_command, {ATYPE_GIMME}},
        {"restoreall", (method)ignore_command, {ATYPE_GIMME}},
        {"filepreferences", (method)on_mainthread<zub_filepreferences>, {ATYPE_GIMME}},
        {"debugpanel", (method)ignore_command, {ATYPE_GIMME}},
        {"editcolors", (method)ignore_command, {ATYPE_GIMME}},
        {"showwelcomescreen", (method)ignore_command, {ATYPE_GIMME}},
        {"tracedisable", (method)on_mainthread<zub_tracedisable>, {ATYPE_GIMME}},
        {"tracestep", (method)ignore_command, {ATYPE_GIMME}},
        {"tracecontinue", (method)ignore_command, {ATYPE_GIMME}},
        {"traceabort", (method)ignore_command, {ATYPE_GIMME}},
        {"tracepause", (method)ignore_command, {ATYPE_GIMME}},
        {"traceautostep", (method)ignore_command, {ATYPE_GIMME}},
        {"openrecent", (method)on_mainthread<zub_openrecent<recent_fromcmd>>, {ATYPE_GIMME}},
        {"openrecentproject",
         (method)on_mainthread<zub_openrecent<recent_project_fromcmd>>,
         {ATYPE_GIMME}},
        {"recentbyname", (method)on_mainthread<zub_recentbyname<recent_fromname>>, {ATYPE_GIMME}},
        {"recentprojectbyname",
         (method)on_mainthread<zub_recentbyname<recent_project_fromname>>,
         {ATYPE_GIMME}},
        {"extra", (method)on_mainthread<zub_fromcmd<extras_fromcmd>>, {ATYPE_GIMMEBACK}},
        {"extrapackage",
         (method)on_mainthread<zub_fromcmd<extras_packages_fromcmd>>,
         {ATYPE_GIMMEBACK}},
        {"extrabyname", (method)on_mainthread<zub_byname<extras_fromname>>, {ATYPE_GIMME}},
        {"example", (method)on_mainthread<zub_fromcmd<examples_fromcmd>>, {ATYPE_GIMMEBACK}},
        {"examplebyname", (method)on_mainthread<zub_byname<examples_fromname>>, {ATYPE_GIMME}},
        {"editor", (method)on_mainthread<zub_editor>, {ATYPE_GIMME}},
        {"listrecent", (method)zub_list<recent_enumerate>, {ATYPE_CANT}},
        {"listrecentprojects", (method)zub_list<recent_project_enumerate>, {ATYPE_CANT}},
        {"listtemplates", (method)zub_listtemplates, {ATYPE_CANT}},
        {"listeditors", (method)zub_list<prefeditors_enumerate>, {ATYPE_CANT}},
        {"listextras", (method)zub_list<extras_enumerate>, {ATYPE_CANT}},
        {"listextras_packages", (method)zub_list<extras_packages_enumerate>, {ATYPE_CANT}},
        {"listexamples", (method)zub_list<examples_enumerate>, {ATYPE_CANT}},
        {"listskinfiles", (method)zub_listskinfiles, {ATYPE_CANT}},
        {"listcolors", (method)zub_listcolors, {ATYPE_CANT}},
        {"listfonts", (method)zub_listnothing, {ATYPE_CANT}},
        {"exportimage", (method)on_mainthread<do_exportimage>, {ATYPE_GIMME}},
        {"install", (method)on_mainthread<zub_install>, {ATYPE_GIMME}},
        {"midisetup", (method)on_mainthread<zub_midisetup>, {ATYPE_GIMME}},
        {"midi", (method)on_mainthread<zub_midi>, {ATYPE_GIMME}},
        {"midilist", (method)on_mainthread<zub_midilist>, {}},
        {"magnifier", (method)on_mainthread<zub_magnifier>, {ATYPE_GIMME}},
        {"hidesubs",
         (method)on_mainthread<zub_forwindows<windowlist_hidesubwindows>>,
         {ATYPE_GIMME}},
        {"zubwindow", (method)on_mainthread<zub_forwindows<show_console>>, {ATYPE_GIMME}},
        {"showclue", (method)on_mainthread<zub_forwindows<jclue_show>>, {ATYPE_GIMME}},
        {"showwatchpoints",
         (method)on_mainthread<zub_forwindows<tapcontroller_show>>,
         {ATYPE_GIMME}},
        {"showwiretaps", (method)on_mainthread<zub_forwindows<tapcontroller_show>>, {ATYPE_GIMME}},
        {"removeallwiretaps",
         (method)on_mainthread<zub_forwindows<tapviewer_removeall>>,
         {ATYPE_GIMME}},
        {"traceenable", (method)on_mainthread<zub_traceenable>, {ATYPE_GIMME}},
        {"closeall", (method)on_mainthread<zub_forwindows<close_all>>, {ATYPE_GIMME}},
        {"minimizeall",
         (method)on_mainthread<zub_forwindows<cocoa_utils_miniaturizeall>>,
         {ATYPE_GIMME}},
        {"bringalltofront",
         (method)on_mainthread<zub_forwindows<bring_all_to_front>>,
         {ATYPE_GIMME}},
        {"snaptogrid", (method)on_mainthread<zub_snaptogrid>, {ATYPE_LONG}},
        {"stopscheduler", (method)on_mainthread<zub_stopscheduler>, {ATYPE_GIMME}},
        {"resume", (method)on_mainthread<zub_resume>, {ATYPE_GIMME}},
        {"optionsdirty", (method)zub_optionsdirty, {}},
        {"relaunchzub", (method)on_mainthread<relaunch>, {}},
    };
    return rows;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// The messages, commands and attributes of the class "project".
#include "packages/projects/messages.h"

#include "files/types/filetype.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "patcher/windowcalls.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/format.h"
#include "zub/menu.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/post.h"
#include "zub/sysfile.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>

// Sets up the class that its caller passes in: project_add_messages enters the messages and
// commands, and project_add_attributes the attributes with their getters and setters. Most small
// functions here only adapt arguments or results to what a table expects, and pass the work on to
// the project or, through g_windows, to its window. A command goes through run, which gives it the
// common signature, and has a second function that says whether it is enabled. Attribute setters
// bring the value into range, store it and mark the project as changed. This function takes
// messages that need no action.
static void do_nothing() {
}

static long answer_nothing() {
    // Stands in as the action of "sidebarsearchbarenabler", where only the enabled state counts.
    return 0;
}

// --- Small answers

static long project_add(_project* x, symbol* name, long folder) {
    // Turns the count-like result, where 0 is failure, into an error code, where 0 is success.
    return project_add_file(x, name->name, (t_pathid)folder, nullptr, nullptr) ? 0 : KERR_GENERIC;
}

// Messages carry the folder as a long, which is narrowed to a path id here.
static void addfolder(_project* x, long folder) {
    project_addfolder(x, (t_pathid)folder);
}

static void getplugdevice(_project* x, void** device) {
    *device = project_plugdevice(x);
}

// Says that the command was handled even when the answer is that it's disabled.
static long updatecommand(_project* x, symbol* command, long* handled) {
    *handled = 1;
    return object_commandenabled(x, command);
}

static void inspector_title(_project*, symbol** title) {
    *title = gensym_tr("Project Inspector");
}

static void inspector_customize(_project*, void* inspector) {
    object_attr_setlong(inspector, "name_width"_sym, 260);
}

// Only the size is given; the first two values are left as the caller had them.
static void inspector_rect(_project*, double*, double*, double* width, double* height) {
    *width = 400;
    *height = 280;
}

// Stores the type code itself, without a check and without marking the project as changed. The
// attribute of the same name takes an index instead and translates it through devicetypes.
static void setkdevtype(_project* x, long type) {
    x->kdevtype = type;
}

static long getkdevtype(_project* x) {
    return x->kdevtype;
}

// The kind comes as a pointer to a symbol, and the folder is that of the category this kind
// belongs to.
static long getpathforfilekind(_project* x, symbol** kind) {
    return project_getpathforcategory(x, project_find_cat(*kind));
}

static _project* clone_named(_project* x, const char* name, long destination) {
    return project_clone(x, name, (t_pathid)destination);
}

static void performsearch(_project* x, const char* text) {
    // Null text clears the filter, just as empty text does. Without a view there is nothing to
    // filter, and the search isn't remembered for later.
    if (x->projectview)
        object_attr_setsym(x->projectview, "filtertext"_sym, gensym(text ? text : ""));
}

// --- Commands

static long always(_project*, symbol*) {
    return 1;
}

// With a check mark for what is on.
static long can_list(_project* x, symbol* name) {
    // Asking whether the command is enabled also sets its check mark, so the mark follows viewmode
    // whenever the menu is updated.
    g_windows.jmenu_command_setstate(name, x->viewmode);
    return 1;
}

static long can_showdetails(_project* x, symbol* name) {
    g_windows.jmenu_command_setstate(name, x->detailsvisible);
    return 1;
}

// For commands that read or write in the project's folder, which an unsaved project doesn't have.
static long has_folder(_project* x, symbol*) {
    return project_has_path(x);
}

static long can_duplicate(_project* x, symbol*) {
    return !project_is_device(x) && project_has_path(x);
}

// A device's project comes from its patcher.
static long can_reload(_project* x, symbol*) {
    // Both are needed: a project with a devicepatcher can't be reloaded even if it has a folder.
    return !x->devicepatcher && project_has_path(x);
}

static long can_export(_project* x, symbol*) {
    return project_exportkdev_enable(x);
}

// Splits the project folder into its name and its parent, so that the folder itself is shown
// inside the parent rather than its contents.
static void showprojectfolder(_project* x) {
    char name[PATH_NAME_SIZE];
    t_pathid parent = 0;
    // A folder without a name or a parent can't be shown in this way, and the command then does
    // nothing.
    if (path_getname(project_getprojectfolder(x), name, &parent) || !*name || !parent)
        return;
    if (void* const workspace = object_new("nobox"_sym, "workspace"_sym)) {
        object_method(workspace, "revealinfinder"_sym, (long)parent, name);
        object_free(workspace);
    }
}

static void showopenactions(_project* x) {
    constexpr const char* name = "openactions.txt";
    sysfile* file = nullptr;
    // The file is created only if it isn't there, so existing actions are never emptied. The
    // handle is closed before the editor opens the file.
    if (!path_exists(x->path, name) &&
        !path_createsysfile(name, x->path, filetype("TEXT"), &file) && file)
        sysfile_close(file);
    // This runs even if the file couldn't be created, which leaves it to the editor to deal with
    // the name.
    g_upcalls.jed_openfile(name, x->path);
}

// The inspector gets the project as its one argument, and its pointer isn't kept here.
static void showprojectinspector(_project* x) {
    atom argument;
    atom_setobj(&argument, x);
    object_new_typed("nobox"_sym, "singleinspector"_sym, 1, &argument);
}

// Goes through the attribute instead of writing the field, so that its setter runs too. For
// "viewmode" that marks the project and redraws the view.
static void toggle(_project* x, symbol* name, char value) {
    object_attr_setchar(x, name, !value);
}

static void projectviewmode(_project* x) {
    toggle(x, "viewmode"_sym, x->viewmode);
}

static void showitemdetails(_project* x) {
    // No attribute stands behind this field, so the steps a setter would take, marking the project
    // as changed and laying out the window, are done here.
    x->detailsvisible = !x->detailsvisible;
    project_changed(x);
    g_windows.project_resized(x);
}

// Has the argument list that defer_low calls with; only the project is used.
static void reload(_project* x, symbol*, long, atom*) {
    project_do_reload(x);
}

static void reloadproject(_project* x) {
    // Put off through the queue, so the project isn't rebuilt while the command that asked for it
    // is still running.
    defer_low(x, (method)reload, nullptr, 0, nullptr);
}

static void savecoll(_project* x) {
    project_savecoll(x);
}

static void exportkdev(_project* x) {
    project_do_exportkdev(x);
}

// A menu command has no category to offer, unlike the menu of a header, which passes its own.
static void addnewfile(_project* x) {
    project_do_add_newfile(x, nullptr);
}

// The two choices are template arguments, so each combination is a plain function that run can
// take: <1, 0> collects, <1, 1> also makes a snapshot, and <0, 0> does neither.
template <long collect, long snapshot> static void consolidate(_project* x) {
    project_consolidate(x, collect, snapshot);
}

static void show_searchpaths(_project* x) {
    g_windows.project_show_searchpaths(x);
}

static void add_existingfile(_project* x) {
    g_windows.project_add_existingfile(x);
}

static void duplicate(_project* x) {
    g_windows.project_duplicate(x);
}

// Gives a function that takes only the project the signature that commands are called with. Since
// act is a template argument, each command gets its own function and needs no lookup.
template <void (*act)(_project*)> static void run(_project* x, symbol*, long, atom*, atom* result) {
    // The result is written first because nothing may follow act. It says that the command was
    // received, not that it succeeded.
    if (result)
        atom_setlong(result, 1);
    act(x); // which may free it
}

// Pairs each command's name with its action and with the function that says whether it is enabled.
// The second is called with the command's name, which the ones with a check mark need.
static void add_commands(zubclass* c) {
    const struct {
        const char* name;
        void (*run)(_project*, symbol*, long, atom*, atom*);
        long (*enabled)(_project*, symbol*);
    } rows[] = {
        {"showprojectfolder", run<showprojectfolder>, has_folder},
        {"showprojectinspector", run<showprojectinspector>, always},
        {"projectsearchpaths", run<show_searchpaths>, always},
        {"showopenactions", run<showopenactions>, has_folder},
        {"consolidate", run<consolidate<1, 0>>, has_folder},
        {"snapshot", run<consolidate<1, 1>>, has_folder},
        {"deconsolidate", run<consolidate<0, 0>>, has_folder},
        {"savecoll", run<savecoll>, always},
        {"dupeproject", run<duplicate>, can_duplicate},
        {"exportkdev", run<exportkdev>, can_export},
        {"projectviewmode", run<projectviewmode>, can_list},
        {"addnewfile", run<addnewfile>, always},
        {"addexistingfile", run<add_existingfile>, always},
        {"showitemdetails", run<showitemdetails>, can_showdetails},
        {"reloadproject", run<reloadproject>, can_reload},
    };
    // The casts to method drop the signatures, so the compiler checks them only where the rows are
    // filled in above.
    for (const auto& each : rows)
        class_addcommand(c, (method)each.run, (method)each.enabled, nullptr, each.name);
}

// The window's code is reached through the table g_windows, as for the other commands that need a
// window.
static void vis(_project* x) {
    g_windows.project_vis(x);
}

static void unvis(_project* x) {
    g_windows.project_unvis(x);
}

// Somebody opened one of its patchers only: it finds their files, and shows nothing.
static long isquiet(const _project* x) {
    // The field is read through a message so that other objects can ask without knowing the
    // struct.
    return x->quiet;
}

// Enters the messages in three steps whose order counts: it makes "undocumented" sticky, adds the
// messages and commands, and then clears it. What is added after the clearing doesn't get the
// mark.
void project_add_messages(zubclass* c) {
    atom one;
    atom_setlong(&one, 1);
    class_sticky(c, "sticky_method"_sym, "undocumented"_sym,
                 attribute_new_atoms("undocumented", "long"_sym, 0, 1, &one));
    // The casts hide each handler's real signature, so a handler must match what the sender
    // passes; the compiler can't tell. Rows with a list of types declare their arguments:
    // "addfiletype" takes a long, a symbol, a long, and a symbol that may be left out. The rows
    // with do_nothing make a message known without giving it an effect.
    const messagerow rows[] = {
        {"add", (method)project_add},
        {"addfolder", (method)addfolder},
        {"documentsaved", (method)project_document_saved},
        {"patcheropened", (method)project_take_patcher},
        {"patcherleft", (method)project_patcher_left},
        {"isquiet", (method)isquiet},
        {"update", (method)project_view_update},
        {"getprojectpath", (method)project_getprojectfolder},
        {"getplugdevice", (method)getplugdevice},
        {"setfilewantsglobal", (method)project_setfilewantsglobal},
        {"filewantsglobal", (method)project_filewantsglobal},
        {"updatecommand", (method)updatecommand},
        {"getsearchpath", (method)project_getsearchpath},
        {"exportkdev_internal", (method)project_do_exportkdev},
        {"exportkdevenable_internal", (method)project_exportkdev_enable},
        {"inspector_title", (method)inspector_title},
        {"inspector_customize", (method)inspector_customize},
        {"inspector_rect", (method)inspector_rect},
        {"notify", (method)project_notify},
        {"vis", (method)vis},
        {"unvis", (method)unvis},
        {"buildtohandle", (method)project_buildtohandle},
        {"filechanged", (method)project_filechanged},
        {"deleteitem", (method)project_deleteitem},
        {"getfoldername", (method)project_getprojectfoldername},
        {"getnumcategories", (method)project_getnumcategories},
        {"getcategoryreference", (method)project_getcategoryreference},
        {"getnumitemsforcategory", (method)project_getnumitemsforcategory},
        {"getitemsforcategory", (method)project_getitemsforcategory},
        {"getexplicititemsforcategory", (method)project_getexplicititemsforcategory},
        {"getimplicititemsforcategoryitem", (method)project_getimplicititemsforcategoryitem},
        {"getitemincategory", (method)project_getitemincategory},
        {"getcategoryheadername", (method)project_getcategoryheadername},
        {"getcategoryheadericon", (method)project_getcategoryheadericon},
        {"categoryitemclicked", (method)do_nothing},
        {"categoryitemdoubleclicked", (method)project_categoryitemdoubleclicked},
        {"getitempathname", (method)project_getitempathname},
        {"candropfiles", (method)project_candropfiles},
        {"dropfiles", (method)project_dropfiles},
        {"item_acceptsdrag", (method)project_item_acceptsdrag},
        {"item_dragdrop", (method)project_item_dragdrop},
        {"getdragdescription", (method)project_getdragdescription},
        {"getcontextualmenu", (method)project_getcontextualmenu},
        {"contextualmenuresult", (method)project_contextualmenuresult},
        {"getheadercontextualmenu", (method)project_getheadercontextualmenu},
        {"headercontextualmenuresult", (method)project_headercontextualmenuresult},
        {"headeritemclicked", (method)do_nothing},
        {"headeritemselected", (method)project_headeritemselected},
        {"categoryitemselected", (method)project_categoryitemselected},
        {"regenerate_cacheselection", (method)project_regenerate_cacheselection},
        {"regenerate_restoreselection", (method)project_regenerate_restoreselection},
        {"linkaction", (method)project_linkaction},
        {"pathslot_getname", (method)project_pathslot_getname},
        {"pathslot_setname", (method)project_pathslot_setname},
        {"pathslot_getpath", (method)project_pathslot_getpath},
        {"pathslot_setpath", (method)project_pathslot_setpath},
        {"pathslot_getflags", (method)project_pathslot_getflags},
        {"pathslot_setflags", (method)project_pathslot_setflags},
        {"pathslot_isreadonly", (method)project_pathslot_isfirst},
        {"pathslot_isincludedincollective", (method)project_pathslot_isfirst},
        {"pathslot_getprefsize", (method)project_pathslot_getprefsize},
        {"pathslot_addslot", (method)project_pathslot_addslot},
        {"pathslot_removeslot", (method)project_pathslot_removeslot},
        {"pathslot_listpaths", (method)project_pathslot_listpaths},
        {"addfile", (method)project_fileusage_addfile, {ATYPE_LONG, ATYPE_SYM, ATYPE_LONG}},
        {"addfilename", (method)project_fileusage_addfilename, {ATYPE_LONG, ATYPE_SYM}},
        {"addfiletype",
         (method)project_fileusage_addfiletype,
         {ATYPE_LONG, ATYPE_SYM, ATYPE_LONG, ATYPE_DEFSYM}},
        {"addpathname", (method)do_nothing, {ATYPE_LONG, ATYPE_SYM}},
        {"copyfolder", (method)do_nothing, {ATYPE_SYM, ATYPE_LONG}},
        {"makefolder", (method)do_nothing, {ATYPE_SYM}},
        {"addpackage", (method)do_nothing, {ATYPE_SYM, ATYPE_SYM}},
        {"serialize", (method)project_serialize},
        {"deserialize", (method)project_deserialize},
        {"parentpatcher_changed", (method)do_nothing},
        {"releaseresources", (method)project_filewatchers_free},
        {"setkdevtype", (method)setkdevtype},
        {"getkdevtype", (method)getkdevtype},
        {"getdefaultpath", (method)project_get_defaultpath},
        {"getpathforfilekind", (method)getpathforfilekind},
        {"clone", (method)clone_named},
    };
    class_addmessages(c, rows);
    // Has to come before the clearing below, so that the commands are marked as the messages are.
    add_commands(c);
    // Without this, the mark would stick to every method added to the class from here on.
    class_sticky_clear(c, "sticky_method"_sym, "undocumented"_sym);
    // ATYPE_CANT keeps it from being called by a typed message, which fits a handler that takes a
    // plain C string.
    class_addmethod(c, (method)performsearch, "performsearch", ATYPE_CANT, 0);
    // The command exists for its enabled state, which is always 1; running it does nothing.
    class_addcommand(c, (method)answer_nothing, (method)always, nullptr, "sidebarsearchbarenabler");
}

// --- Attributes

template <char _project::*field> static long set_flag(_project* x, void*, long count, atom* atoms) {
    // No atoms means off, and a number other than 0 is stored as 1, so 5 gives 1. The field is a
    // template argument, which gives each flag its own setter without a lookup by name.
    x->*field = count > 0 && atom_getlong(atoms) != 0;
    project_changed(x);
    return KERR_NONE;
}

static long set_autoorganize(_project* x, void*, long count, atom* atoms) {
    // The field is written before the set-up runs, so that the set-up finds the new value.
    x->autoorganize = count > 0 && atom_getlong(atoms) != 0;
    project_organize_setup(x, 0);
    project_changed(x);
    return KERR_NONE;
}

static long set_showdependencies(_project* x, void*, long count, atom* atoms) {
    // The field isn't written here: project_set_showdependencies gets the value, reduced to 0 or
    // 1, and does the rest.
    project_set_showdependencies(x, count > 0 && atom_getlong(atoms));
    return KERR_NONE;
}

static long set_browsertext(_project* x, void*, long count, atom* atoms) {
    symbol* const text = count > 0 ? atom_getsym(atoms) : nullptr;
    // The field never becomes null through this setter: a missing symbol is replaced by ps_.
    x->browsertext = text ? text : ps_;
    project_changed(x);
    return KERR_NONE;
}

static long get_filepath(_project* x, void*, long* count, atom** atoms) {
    char pathname[PATH_NAME_SIZE];
    // Only a negative path is a real folder, and path_topotentialname returns 0 on success. The
    // name is read only when both hold, since the buffer isn't filled otherwise.
    const bool there =
        x->path < 0 && !path_topotentialname(x->path, project_filename(x).c_str(), pathname, 0);
    // One atom is given in either case, so a caller that ignores the error still gets a symbol,
    // namely ps_.
    const long failed = give_atoms(
        1, count, atoms, [&](atom* a) { atom_setsym(a, there ? gensym(pathname) : ps_); });
    // Without a file the answer is an error; otherwise it is whatever giving the atom returned.
    return there ? failed : (long)KERR_GENERIC;
}

// The position in this table is the attribute's value, and it has to match the order in enumvals:
// 0 is None, 1 Audio, 2 MIDI and 3 Instrument. A new type must be added in both places, at the
// same position.
constexpr long devicetypes[] = {0, filetype("aaaa"), filetype("mmmm"), filetype("iiii")};

// Translates the stored code to its position: filetype("mmmm") gives 2. A code that isn't in the
// table, which setkdevtype can store, reads as 0.
static long get_kdevtype(_project* x, void*, long* count, atom** atoms) {
    const auto* const found =
        std::find(std::begin(devicetypes), std::end(devicetypes), x->kdevtype);
    return give_atoms(1, count, atoms, [&](atom* a) {
        atom_setlong(a, found == std::end(devicetypes) ? 0 : found - devicetypes);
    });
}

static long set_kdevtype(_project* x, void*, long count, atom* atoms) {
    const long index = count > 0 ? atom_getlong(atoms) : 0;
    // The reverse way: 3 stores filetype("iiii"), while 4 or -1 is out of range and stores 0, the
    // same as None.
    x->kdevtype = index > 0 && index < (long)std::size(devicetypes) ? devicetypes[index] : 0;
    project_changed(x);
    return KERR_NONE;
}

static long set_devpathtype(_project* x, void*, long count, atom* atoms) {
    project_set_devpathtype(x, count > 0 ? atom_getlong(atoms) : 0);
    // The present text is set once more under the new type, so the type has to be stored before
    // this call.
    project_set_devpath(x, x->devpath->name, 1);
    // The path can change here without its own setter running, so those who watch "devpath" are
    // told separately.
    object_attr_touch(x, "devpath"_sym);
    project_changed(x);
    return KERR_NONE;
}

static long set_devpath(_project* x, void*, long count, atom* atoms) {
    symbol* const text = count > 0 ? atom_getsym(atoms) : nullptr;
    // Without a symbol, null is passed on; project_set_devpath settles what is stored.
    project_set_devpath(x, text ? text->name : nullptr, 1);
    project_changed(x);
    return KERR_NONE;
}

static long set_sortmode(_project* x, void*, long count, atom* atoms) {
    // Held between 0 and 2, the positions in enumvals: 7 gives 2 and -1 gives 0. With any value
    // but 0 the order isn't by hand, and the tree refuses to have its own items dragged about.
    x->sortmode = count > 0 ? std::clamp(atom_getlong(atoms), 0L, 2L) : 0;
    project_changed(x);
    // The order on screen depends on this value, so the view is updated at once and not by the
    // ordinary update.
    project_view_updatenow(x);
    return KERR_NONE;
}

static long set_viewmode(_project* x, void*, long count, atom* atoms) {
    // The command "projectviewmode" ends up here as well, because toggle sets the attribute.
    x->viewmode = count > 0 && atom_getlong(atoms) != 0;
    project_changed(x);
    project_view_updatenow(x);
    return KERR_NONE;
}

// Describes each attribute in one row and adds them in this order. A row with an offset is tied to
// a field of the struct, while a getter or setter in the row takes over where reading or writing
// needs more than a copy.
void project_add_attributes(zubclass* c) {
    // For values that the project works out itself: neither messages nor the user can set them.
    // "pluginvol" has only the second flag, so that code can still set it.
    constexpr long fixed = ATTR_FLAG_NOSET | ATTR_FLAG_USER_NOSET;
// Shortens the rows only, and is undefined right after them so that the name doesn't leak into
// later code.
#define FIELD(name) offsetof(_project, name)
    const attributerow rows[] = {
        {.name = "autoorganize",
         .type = "char",
         .offset = FIELD(autoorganize),
         .set = set_autoorganize,
         .label = "Keep Project Folder Organized",
         .style = "onoff"},
        {.name = "hideprojectwindow",
         .type = "char",
         .offset = FIELD(hideprojectwindow),
         .set = set_flag<&_project::hideprojectwindow>,
         .label = "Hide Project Window After Opening",
         .style = "onoff"},
        {.name = "showdependencies",
         .type = "char",
         .offset = FIELD(showdependencies),
         .set = set_showdependencies,
         .label = "Show Patcher Dependencies",
         .style = "onoff"},
        {.name = "autolocalize",
         .type = "char",
         .offset = FIELD(autolocalize),
         .set = set_flag<&_project::autolocalize>,
         .label = "Always Localize Project Items",
         .style = "onoff"},
        {.name = "browsertext",
         .type = "symbol",
         .offset = FIELD(browsertext),
         .set = set_browsertext,
         .label = "Annotation",
         .style = "text_onesymbol",
         .marks = "save",
         .standard = ""},
        {.name = "name",
         .type = "symbol",
         .flags = fixed,
         .offset = FIELD(name),
         .marks = "invisible"},
        {.name = "filepath",
         .type = "symbol",
         .flags = fixed,
         .get = get_filepath,
         .marks = "invisible"},
        {.name = "kdevtype",
         .type = "long",
         .offset = FIELD(kdevtype),
         .get = get_kdevtype,
         .set = set_kdevtype,
         .label = "Zub for Rondo Device Type",
         .style = "enumindex",
         .marks = "save",
         .enumvals = "None Audio MIDI Instrument"},
        {.name = "pluginvol", // saving the device sets it
         .type = "filepath",
         .flags = ATTR_FLAG_USER_NOSET,
         .offset = FIELD(pluginvol),
         .marks = "invisible"},
        {.name = "readonly",
         .type = "char",
         .offset = FIELD(readonly),
         .set = set_flag<&_project::readonly>,
         .label = "Zub for Rondo Device is read only",
         .style = "onoff",
         .marks = "save"},
        {.name = "devpathtype",
         .type = "long",
         .offset = FIELD(devpathtype),
         .set = set_devpathtype,
         .label = "Development Path Type",
         .style = "enumindex",
         .marks = "save",
         .standard = "0",
         .enumvals = "disabled \"relative to device\" absolute"},
        {.name = "devpath",
         .type = "symbol",
         .offset = FIELD(devpath),
         .set = set_devpath,
         .label = "Development Path",
         .style = "filefolder",
         .marks = "save",
         .standard = "."},
        {.name = "sortmode",
         .type = "long",
         .offset = FIELD(sortmode),
         .set = set_sortmode,
         .label = "Project Items Sort Order",
         .style = "enumindex",
         .marks = "save basic",
         .enumvals = "Manual Ascending Descending"},
        {.name = "viewmode",
         .type = "char",
         .offset = FIELD(viewmode),
         .set = set_viewmode,
         .marks = "save invisible",
         .standard = "0"},
    };
#undef FIELD
    // Each row is taken as a copy, because the table is constant and the category still has to be
    // filled in. All of them share one category, so it isn't repeated in the rows.
    for (attributerow row : rows) {
        row.category = "Project";
        class_addrow(c, row);
    }
    // These add to attributes that have to exist already, so they come after the loop. The order
    // is set for this pair alone, and the two values differ so that their sequence is fixed.
    class_attr_addattr_parse(c, "devpathtype", "order", "long"_sym, 0, "-1");
    class_attr_addattr_parse(c, "devpath", "order", "long"_sym, 0, "-2");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

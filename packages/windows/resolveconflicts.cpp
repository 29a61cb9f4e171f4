// The window of a frozen device that says which of two files of one name stays: the one in the
// device, or the one on disk. Each row is a conflict, by its number from 1.
#include "files/types/filetype.h"
#include "graphics/themecolor.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "packages/collectives/merging.h"
#include "packages/dependencies.h"
#include "packages/projects/records.h"
#include "patcher/saving/patcherproject.h"
#include "patcher/views/openwindows.h"
#include "ui/following.h"
#include "ui/tables/jdataview.h"
#include "ui/tables/tablebox.h"
#include "ui/tables/tabletexts.h"
#include "ui/windows/ownercommands.h"
#include "ui/windows/toolwindow.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/jgraphics.h"
#include "zub/linklist.h"
#include "zub/loader.h"
#include "zub/nametab.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/patcherview.h"
#include "zub/post.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/systime.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <cstddef>
#include <cstdio>
#include <string>
#include <utility>

namespace {

// Lists the conflicts of a frozen device's collective in a table and lets each be settled from a
// menu in the action column. The rows hold nothing but their numbers: the cell callbacks walk the
// collective's entries again to find the conflict a row stands for. resolveconflicts_show finds
// the window object kept on the device or makes one, and resolveconflicts_update then compares the
// files and fits the number of rows to the conflicts. A choice is written into its entry at once.
// When the window closes, resolveconflicts_notify keeps its place on the device, has finish decide
// whether to unfreeze, and puts off freeing the object.
struct resolveconflicts {
    object header;
    void* obex;
    object* patcher; // the window
    // Null until resolveconflicts_show finds the first view; after that its rect changes are
    // copied into rect.
    object* view;
    // Null when the table could not be made or has been freed, so users of it test it first.
    tablebox* table;
    _jpatcher* owner; // the device; null once it is gone
    _rect rect;       // of the window, while there is one
    bool chosen;      // since it opened
};

// The tablebox has to stay first, since the same object is handled as a tablebox by the callbacks.
// The colours are reached by their offsets from the attribute rows in resolveconflicts_initclass.
struct rcviewer {
    tablebox table;
    _jrgba brgba, frgba, frgba2;
};

// Where the window of a device was when it closed.
struct rcpreferences {
    object header;
    _rect rect;
};

// Filled by resolveconflicts_initclass; s_class also tells that this has been done.
zubclass *s_class, *s_tableclass, *s_preferencesclass;

// An unfrozen device has none.
xpcoll* collective_of(const resolveconflicts* x) {
    return x && x->owner ? (xpcoll*)patcher_collective(x->owner) : nullptr;
}

// Counts from 0, while rows count from 1. The result is null when there are fewer conflicts than
// asked for, or no collective.
xpcentry* resolveconflicts_getnthconflict(const resolveconflicts* x, long index) {
    xpcoll* const collective = collective_of(x);
    // The index goes down only at a conflict, because && stops before the decrement for other
    // entries. With entries A, B, C, D, where B and D conflict, index 1 drops to 0 at B and
    // matches at D.
    for (const linklistelem* e = collective ? xpcoll_getentries(collective)->head : nullptr; e;
         e = e->next)
        if (xpcentry_isconflict((xpcentry*)e->thing) && !index--)
            return (xpcentry*)e->thing;
    return nullptr;
}

resolveconflicts* window_of(const tablebox* x) {
    return (resolveconflicts*)x->owner;
}

// The row is a number carried in a pointer and must not be dereferenced. Row 3 asks for index 2. A
// row beyond the last conflict gives null, which the callers have to expect.
xpcentry* entry_of(const tablebox* x, const void* row) {
    return resolveconflicts_getnthconflict(window_of(x), (long)row - 1);
}

// --- Cells

std::string resolveconflicts_infostr(uint32_t type, uint64_t date, uint64_t size) {
    datetime when;
    char text[128];
    systime_secondstodate((uint32_t)date, &when);
    sysdateformat_formatdatetime(&when, SYSDATEFORMAT_RELATIVE, 0, text, sizeof text);
    std::string info = text;
    // Entries of this type show their date alone, without a size.
    if (type == filetype("iLaX"))
        return info;
    // The division drops the remainder: 1023 stays "1023 bytes", 1536 becomes "1 KB", and 1048576
    // is the first size shown in MB.
    constexpr uint64_t kilobyte = 1024, megabyte = kilobyte * kilobyte;
    const auto [unit, format] = size < kilobyte   ? std::pair(uint64_t(1), " - %ld bytes")
                                : size < megabyte ? std::pair(kilobyte, " - %ld KB")
                                                  : std::pair(megabyte, " - %ld MB");
    // The buffer can be used again because info already holds its own copy of the date.
    snprintf(text, sizeof text, format_tr(format), long(size / unit));
    return info + text;
}

std::string device_version(const xpcentry* entry) {
    return resolveconflicts_infostr(entry->type, entry->date, entry->size);
}

std::string disk_version(const xpcentry* entry) {
    return resolveconflicts_infostr(entry->type, entry->diskdate, entry->disksize);
}

void getcelltext(tablebox* x, symbol* column, void* row, char* text, long size) {
    const xpcentry* const entry = entry_of(x, row);
    *text = 0;
    // A row without a conflict leaves the text empty.
    if (!entry)
        return;
    const long action = xpcentry_mergeaction(entry);
    // A column not named here gets the action text. The arrows point at the column of the version
    // that stays, as the device column is placed before the action column and the disk column
    // after it.
    put_text(column == "name"_sym     ? entry->name->name
             : column == "device"_sym ? device_version(entry)
             : column == "disk"_sym   ? disk_version(entry)
             : action == XPCENTRY_MERGE_USECOLLECTIVE
                 ? std::string("← ") + str_tr("Use Device Version")
             : action == XPCENTRY_MERGE_USEDISK ? std::string(str_tr("Use Disk Version")) + " →"
                                                : str_tr("Choose..."),
             text, size);
}

// Gives the action as a menu index. The same order is used by the items in getcellmenu and by the
// array in action_setvalue, so the three must change together.
void getcellvalue(tablebox* x, symbol* column, void* row, long* count, atom* value) {
    const xpcentry* const entry = entry_of(x, row);
    *count = 0;
    // A count of 0 says there is no value; only the action column has one.
    if (!entry || column != "action"_sym)
        return;
    const long action = xpcentry_mergeaction(entry);
    *count = 1;
    atom_setlong(value, action == XPCENTRY_MERGE_USECOLLECTIVE ? 1
                        : action == XPCENTRY_MERGE_USEDISK     ? 2
                                                               : 0);
}

// Writes three items, so the caller's array needs room for that many atoms.
void getcellmenu(tablebox* x, symbol* column, void* row, long* count, atom* items, char** enabled,
                 long* ticked) {
    const xpcentry* const entry = entry_of(x, row);
    *count = 0;
    *enabled = nullptr;
    if (!entry || column != "action"_sym)
        return;
    char device[128], disk[128];
    // Each version is named by comparing the two dates. With a device date of 200 and a disk date
    // of 100, the device item says "Newer" and the disk item "Older".
    snprintf(device, sizeof device, format_tr("Use (%s) Device Version"),
             str_tr(entry->diskdate < entry->date ? "Newer" : "Older"));
    snprintf(disk, sizeof disk, format_tr("Use (%s) Disk Version"),
             str_tr(entry->date < entry->diskdate ? "Newer" : "Older"));
    *count = 3;
    atom_setsym(items, gensym_tr("No Action"));
    atom_setsym(items + 1, gensym((std::string("← ") + device).c_str()));
    atom_setsym(items + 2, gensym((std::string(disk) + " →").c_str()));
    // getcellvalue makes the same two checks that were passed above, so the value is filled before
    // it is read as the ticked item.
    long values = 0;
    atom value;
    getcellvalue(x, column, row, &values, &value);
    *ticked = atom_getlong(&value);
}

// Tells whether an action cell still waits for a choice, which getcelltextcolor and
// getcelltextstyle use to make it stand out.
bool is_open(tablebox* x, symbol* column, void* row) {
    const xpcentry* const entry = entry_of(x, row);
    // A row without an entry counts as settled, so it is not marked as waiting.
    const long action = entry ? xpcentry_mergeaction(entry) : (long)XPCENTRY_MERGE_USEDISK;
    return column == "action"_sym && action != XPCENTRY_MERGE_USECOLLECTIVE &&
           action != XPCENTRY_MERGE_USEDISK;
}

void getcelltextcolor(tablebox* x, symbol* column, void* row, _jrgba* color) {
    if (is_open(x, column, row))
        *color = theme_color("zubwindow_errortext"_sym);
}

void getcelltextstyle(tablebox* x, symbol* column, void* row, long* style, long*) {
    constexpr long bold = 1;
    if (is_open(x, column, row))
        *style = bold;
}

long action_rowcomponent(tablebox*, symbol*, void*, long* kind, long* options, symbol**) {
    *kind = JCOLUMN_COMPONENT_MENU;
    // The options are both stored for the caller and returned.
    return *options = JCELL_MENU_INDEX | JCELL_MENU_PLAIN;
}

void action_setvalue(tablebox* x, symbol*, void* row, long count, atom* atoms) {
    // Indexed by the menu item: item 0 takes a choice back, 1 keeps the device's file, 2 keeps the
    // one on disk.
    constexpr long actions[] = {XPCENTRY_MERGE_UNKNOWN, XPCENTRY_MERGE_USECOLLECTIVE,
                                XPCENTRY_MERGE_USEDISK};
    xpcentry* const entry = entry_of(x, row);
    // With no atoms the item becomes -1, which the range check below refuses.
    const long item = count > 0 ? atom_getlong(atoms) : -1;
    if (!entry || item < 0 || item > 2)
        return;
    xpcentry_setmergeaction(entry, actions[item]);
    // Set by each accepted pick, "No Action" included. finish reads it when the window closes, and
    // itself checks whether conflicts are still unresolved.
    window_of(x)->chosen = true;
    jdataview_redrawrow(x->table, row);
}

// Opens the file. A patcher from the device goes on finding its files in the device's collective.
void doubleclick(tablebox* x, symbol* column, void* row) {
    const xpcentry* const entry = entry_of(x, row);
    const bool disk = column == "disk"_sym;
    if (!entry || (!disk && column != "device"_sym))
        return;
    xpcoll* const collective = entry->owner;
    symbol* const name = entry->name;
    const uint32_t type = entry->type;
    // The folder decides which of the two files is opened, since both share a name: the disk
    // version is sought in its own folder, the device version in the volume of the collective.
    const t_pathid folder = disk ? entry->diskpath : xpcoll_getvol(collective);
    void* document = jpatcher_windowalreadyopen(name, folder);
    // A file is loaded only if it is not open already. The collective is set only on a patcher
    // freshly loaded from the device; one that was open before is left as it is.
    if (!document && (document = fileload_unique(name->name, folder, type, 0)) && !disk &&
        jpatcher_is_patcher(document))
        jpatcher_setcoll(document, collective);
    if (document)
        object_method(document, "vis"_sym);
    // Only files on disk go to the recent ones.
    if (document && disk)
        recent_add(name->name, folder, type, 0);
}

void resolveconflicts_update(resolveconflicts* x);

// Runs when "Compare Again" is picked in an empty table; rcviewer_new names this message as the
// empty action.
void refreshconflicts(tablebox* x) {
    if (window_of(x))
        resolveconflicts_update(window_of(x));
}

void* getrowobject(tablebox*, void*) {
    return nullptr;
}

// Answers both "selectedrow" and "unselected", because the enabling of revealinfinder depends on
// there being a selection.
void selection_changed(tablebox* x) {
    if (const resolveconflicts* const window = window_of(x))
        toolwindow_refreshcommands(window->patcher);
}

void* rcviewer_new(symbol*, long count, atom* atoms) {
    tablebox* const x = tablebox_new(s_tableclass, count, atoms);
    if (!x)
        return nullptr;
    // The callbacks compare against these column names, so a renamed column has to be renamed
    // there too.
    const struct {
        symbol* name;
        const char* label;
        long width, widest;
    } columns[] = {
        {"name"_sym, "Name", 200, 450},
        {"device"_sym, "Device Version", 160, 250},
        {"action"_sym, "Action", 140, 250},
        {"disk"_sym, "Disk Version", 160, 250},
    };
    for (const auto& each : columns) {
        _jcolumn* const c = jdataview_addcolumn(x->table, each.name, nullptr);
        jcolumn_setlabel(c, gensym_tr(each.label));
        jcolumn_setmaxwidth(c, each.widest);
        jcolumn_setwidth(c, each.width);
        jcolumn_setminwidth(c, 35);
        jcolumn_sethideable(c, 1);
        // The rest of the loop is for the action column alone. The message names set there must
        // match those registered for s_tableclass.
        if (each.name != "action"_sym)
            continue;
        jcolumn_setrowcomponentmsg(c, "action_rowcomponent"_sym);
        jcolumn_setvaluemsg(c, "action_setvalue"_sym, nullptr, nullptr);
        jcolumn_setcelltextcolormsg(c, "getcelltextcolor"_sym);
        jcolumn_setcelltextstylemsg(c, "getcelltextstyle"_sym);
    }
    jdataview_setcanselectmultiple(x->table, 1);
    jdataview_setautosizerightcolumn(x->table, 1);
    jdataview_setfontname(x->table, x->box.fontname);
    jdataview_setfontsize(x->table, x->box.fontsize);
    jdataview_setemptytext(x->table, str_tr("Device and disk agree."));
    jdataview_setemptyaction(x->table, str_tr("Compare Again"), "refreshconflicts"_sym);
    return x;
}

// --- Commands

// Looks at the files anew, as the device would.
void resolveconflicts_update(resolveconflicts* x) {
    // Without a table there are no rows to fit, and the files are not compared either.
    if (!x->table)
        return;
    xpcoll* const collective = collective_of(x);
    if (collective && patcher_project(x->owner)) {
        // The context lasts to the end of this block, so the comparison runs inside the device's
        // project. Without a project the comparison is skipped, and the conflicts already known
        // are shown.
        const InProject context((_project*)patcher_project(x->owner));
        xpcoll_initmerge(collective, 0);
    }
    _jdataview* const table = x->table->table;
    // With no collective the count is 0, which empties the table.
    const long conflicts = collective ? xpcoll_numconflicts(collective) : 0;
    // Rows go from the end, so those left are still numbered from 1 without gaps. With 5 rows and
    // 3 conflicts, rows 5 and 4 are deleted.
    for (long row = jdataview_getnumrows(table); row > conflicts; --row)
        jdataview_deleterow(table, (void*)row);
    // The test uses the old number and the body the next one: with 3 rows and 5 conflicts, rows 4
    // and 5 are added.
    for (long row = jdataview_getnumrows(table); row++ < conflicts;) {
        jdataview_addrow(table, (void*)row);
        jdataview_showrow(table, (void*)row);
    }
    // Rows that stayed may now stand for other conflicts, since a row is only a position among
    // them, so the whole table is drawn again.
    jdataview_redrawrow(table, nullptr);
    if (jdataview_getsortcolumn(table))
        jdataview_resort(table);
    toolwindow_refreshcommands(x->patcher);
}

void resolveconflicts_reveal(resolveconflicts* x) {
    // Several rows can be selected, but only the first is revealed. The array of rows is this
    // function's to free.
    void** const rows = x->table ? jdataview_getselectedrows(x->table->table) : nullptr;
    const xpcentry* const entry = rows && *rows ? entry_of(x->table, *rows) : nullptr;
    if (void* const workspace = entry ? object_new("nobox"_sym, "workspace"_sym) : nullptr) {
        object_method(workspace, "revealinfinder"_sym, (long)entry->diskpath, entry->name->name);
        object_free(workspace);
    }
    sysmem_freeptr(rows);
}

void resolveconflicts_listconflicts(resolveconflicts* x) {
    // The numbers printed are the row numbers, hence i - 1 for the index. The loop ends at the
    // first null entry.
    for (long i = 1; const xpcentry* entry = resolveconflicts_getnthconflict(x, i - 1); ++i)
        post("conflict %ld: %s: device (%s), disk (%s)", i, entry->name->name,
             device_version(entry).c_str(), disk_version(entry).c_str());
}

long resolveconflicts_rowselected_enable(resolveconflicts* x, symbol*) {
    return x->table && jdataview_has_selection(x->table->table);
}

// --- The window

// Null when there was no window.
rcpreferences* rcpreferences_new(const resolveconflicts* x) {
    // A width of 0 means that no view's rect was ever taken. The caller also has to expect null
    // when the allocation fails.
    auto* const made =
        x->rect.width > 0 ? (rcpreferences*)object_alloc(s_preferencesclass) : nullptr;
    if (made)
        made->rect = x->rect;
    return made;
}

// What was chosen is done now, when nothing is left to choose.
void finish(const resolveconflicts* x) {
    xpcoll* const collective = collective_of(x);
    // A window that was only looked at leaves the device frozen, and so does one closed with
    // conflicts still unresolved. The unfreezing is deferred because this runs inside the
    // notification of the closing window.
    if (x->chosen && collective && !xpcoll_numunresolvedconflicts(collective))
        defer_low(x->owner, (method)jpatcher_unfreeze, nullptr, 0, nullptr);
}

void resolveconflicts_notify(resolveconflicts* x, symbol*, symbol* message, void* sender,
                             void* data) {
    // The data is the changed attribute. Only the view's rect matters here; it is copied now
    // because it is needed after the window has gone.
    if (message == "attr_modified"_sym && sender == x->view && data) {
        if ((symbol*)object_method(data, "getname"_sym) == "rect"_sym)
            patcherview_get_rect(x->view, &x->rect);
    } else if (message == "free"_sym) {
        // Worked out first, because the fields compared here are set to null further down.
        const bool ends = sender == x->patcher || sender == x->owner;
        object_detach_byptr(x, sender);
        // The pointer is cleared so that resolveconflicts_free does not free the window a second
        // time. The place can be kept only while the device lives, and finish needs the device as
        // well.
        if (sender == x->patcher) {
            x->patcher = nullptr;
            if (rcpreferences* const kept = x->owner ? rcpreferences_new(x) : nullptr)
                object_obex_store(x->owner, "resolveconflicts_editor_prefs"_sym, kept);
            finish(x);
        }
        // Drops whichever pointer led to the freed object, so that later code sees null in its
        // place.
        for (object** kept : {&x->view, (object**)&x->table, (object**)&x->owner})
            if (*kept == sender)
                *kept = nullptr;
        if (ends) // it may be one of its own messages that closed it
            defer_low(x, (method)object_free, nullptr, 0, nullptr);
    }
}

bool resolveconflicts_makepatcher(resolveconflicts* x, const _rect& place) {
    char title[FILE_NAME_SIZE + 64];
    snprintf(title, sizeof title, format_tr("%s Conflicts"),
             object_attr_getsym(x->owner, "name"_sym)->name);
    x->patcher = toolwindow_newpatcher(place, title, "resolveconflictswindow");
    if (!x->patcher)
        return false;
    object_attach_byptr_register(x, x->patcher, "nobox"_sym);
    // The table starts at the window's corner and takes its full width and height.
    x->table = toolwindow_addtable(x->patcher, "rcviewer", {0, 0, place.width, place.height});
    if (!x->table) {
        // The window still counts as made without its table, so the result is true and x lives on.
        error("could not make rcviewer");
        return true;
    }
    // Gives the cell callbacks their way back to x through window_of.
    object_attr_setobj(x->table, "owner"_sym, x);
    object_attach_byptr_register(x, x->table, "nobox"_sym);
    return true;
}

void* resolveconflicts_new(_jpatcher* owner) {
    auto* const x = (resolveconflicts*)object_alloc(s_class);
    if (!x)
        return nullptr;
    // Stays null when this device has no place kept from an earlier window.
    void* kept = nullptr;
    object_obex_lookup(owner, "resolveconflicts_editor_prefs"_sym, &kept);
    x->owner = owner;
    object_attach_byptr_register(x, owner, "nobox"_sym);
    // The width of 660 used at first is the sum of the columns' starting widths: 200 + 160 + 140 +
    // 160.
    if (resolveconflicts_makepatcher(x, kept ? ((rcpreferences*)kept)->rect
                                             : _rect{200, 100, 660, 380}))
        return x;
    // resolveconflicts_free copes with a half-made object: it detaches from the device and finds
    // no entry of x to remove there.
    object_free(x);
    return nullptr;
}

resolveconflicts* kept_by(_jpatcher* owner) {
    void* known = nullptr;
    object_obex_lookup(owner, "resolveconflicts_editor"_sym, &known);
    return (resolveconflicts*)known;
}

void resolveconflicts_free(resolveconflicts* x) {
    // Takes the entry off the device only if it is x, so that a later resolveconflicts_show does
    // not find a freed object.
    if (x->owner && kept_by(x->owner) == x)
        object_obex_chuck(x->owner, "resolveconflicts_editor"_sym);
    // The list is built before the loop starts, so all three fields are null before the first
    // detach.
    for (object* heard :
         {(object*)std::exchange(x->owner, nullptr), std::exchange(x->view, nullptr),
          (object*)std::exchange(x->table, nullptr)})
        if (heard)
            object_detach_byptr(x, heard);
    object_freefollowed(x, x->patcher);
}

void resolveconflicts_initclass() {
    if (s_class)
        return;
    // Describes a colour as four float64 values lying at the given offset, which is why the fields
    // must be of type _jrgba.
    const auto color = [](const char* name, size_t offset, const char* standard) {
        return attributerow{.name = name,
                            .type = "float64",
                            .offset = (long)offset,
                            .set = jgraphics_attr_setrgba,
                            .size = 4,
                            .style = "rgba",
                            .marks = "invisible paint",
                            .standard = standard};
    };
    const attributerow colors[] = {
        color("brgba", offsetof(rcviewer, brgba), "1. 1. 1. 1."),
        color("frgba", offsetof(rcviewer, frgba), "0.96 0.96 0.96 1."),
        color("frgba2", offsetof(rcviewer, frgba2), "0.65 0.67 0.75 1."),
    };
    s_tableclass = tablebox_newclass("rcviewer", (method)rcviewer_new,
                                     {
                                         {"getcelltext", (method)getcelltext},
                                         {"getcellmenu", (method)getcellmenu},
                                         {"getcellvalue", (method)getcellvalue},
                                         {"getcelltextcolor", (method)getcelltextcolor},
                                         {"getcelltextstyle", (method)getcelltextstyle},
                                         {"action_setvalue", (method)action_setvalue},
                                         {"action_rowcomponent", (method)action_rowcomponent},
                                         {"doubleclick", (method)doubleclick},
                                         {"getrowobject", (method)getrowobject},
                                         {"refreshconflicts", (method)refreshconflicts},
                                         {"selectedrow", (method)selection_changed},
                                         {"unselected", (method)selection_changed},
                                     },
                                     colors, sizeof(rcviewer));
    s_preferencesclass =
        class_new("rcpreferences", nullptr, nullptr, sizeof(rcpreferences), nullptr, ATYPE_CANT, 0);
    class_register("nobox"_sym, s_preferencesclass);
    s_class = class_new("resolveconflicts", nullptr, (method)resolveconflicts_free,
                        sizeof(resolveconflicts), nullptr, ATYPE_CANT, 0);
    // Tells the class where its objects hold their obex.
    class_obexoffset_set(s_class, offsetof(resolveconflicts, obex));
    const messagerow messages[] = {
        {"notify", (method)resolveconflicts_notify},
        {"updatecommand", (method)owner_updatecommand},
    };
    class_addmessages(s_class, messages);
    const struct {
        const char* name;
        void (*run)(resolveconflicts*, symbol*, long, atom*, atom*);
        long (*enabled)(resolveconflicts*, symbol*);
    } commands[] = {
        {"revealinfinder", toolwindow_command<resolveconflicts, resolveconflicts_reveal>,
         resolveconflicts_rowselected_enable},
        {"listconflicts", toolwindow_command<resolveconflicts, resolveconflicts_listconflicts>,
         (long (*)(resolveconflicts*, symbol*))toolwindow_always},
        {"refreshconflicts", toolwindow_command<resolveconflicts, resolveconflicts_update>,
         (long (*)(resolveconflicts*, symbol*))toolwindow_always},
    };
    // Each command gets its enabling test along with the function that runs it.
    for (const auto& each : commands)
        class_addcommand(s_class, (method)each.run, (method)each.enabled, nullptr, each.name);
    class_register("nobox"_sym, s_class);
}

} // namespace

void resolveconflicts_show(void* patcher) {
    auto* const owner = (_jpatcher*)patcher;
    resolveconflicts_initclass();
    resolveconflicts* x = kept_by(owner);
    if (!x) {
        // A failed attempt stores nothing on the device, so the next call tries again.
        if (!(x = (resolveconflicts*)resolveconflicts_new(owner)))
            return;
        // Only a reference is stored: the device does not own x, which is freed through its own
        // notify handler when the window or the device goes.
        object_obex_storeflags(owner, "resolveconflicts_editor"_sym, x, KFLAG_REF);
    }
    object_method(x->patcher, "vis"_sym);
    object* const view = (object*)jpatcher_get_firstview(x->patcher);
    // Showing the window again with the same view must not attach to it twice. The rect is read at
    // once so that a window never moved also has a place to keep.
    if (view && view != x->view) {
        x->view = view;
        object_attr_setobj(view, "owner"_sym, x);
        object_attach_byptr_register(x, view, "nobox"_sym);
        patcherview_get_rect(view, &x->rect);
    }
    resolveconflicts_update(x);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// The attributes of patchers, in the order in which the inspector lists them, and how files hold
// them.

#include "app/settings/preferences.h"
#include "kernel/attributes/attributes.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/text/wholechars.h"
#include "kernel/upcalls.h"
#include "parameters/parameters.h"
#include "patcher/defaults/templates.h"
#include "patcher/editedmark.h"
#include "patcher/editing/controller.h"
#include "patcher/functions.h"
#include "patcher/outputlevel.h"
#include "patcher/patcher.h"
#include "patcher/records.h"
#include "patcher/saving/patcherproject.h"
#include "patcher/saving/recoveryrecords.h"
#include "patcher/saving/savedsettings.h"
#include "patcher/saving/snippetinfo.h"
#include "patcher/saving/workspace.h"
#include "patcher/styles/namedstyles.h"
#include "patcher/views/eachview.h"
#include "patcher/views/helpandlessons.h"
#include "patcher/views/patchertabs.h"
#include "patcher/views/patchertoolbars.h"
#include "patcher/windowcalls.h"
#include "zub/atom.h"
#include "zub/atomlist.h"
#include "zub/atomtext.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/eventcontext.h"
#include "zub/format.h"
#include "zub/hashtab.h"
#include "zub/jgraphics.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/quit.h"
#include "zub/registry.h"
#include "zub/style.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstring>
#include <span>
#include <string>
#include <utility>
#include <vector>

// Builds the attribute list of the patcher class and, from the same rows, the list of settings
// that files hold. Each row in the three tables names a field or a getter, and where needed a
// setter from above; its optional entry gives the setting's place in files. jpatcher_addattributes
// registers the rows in inspector order, with the style attributes between the second table and
// the third, while saved_settings gathers the rows that have a place and sorts them by it. Setters
// check their atoms, store the value, and many then notify listeners so that open views follow.
// Global patcher names share one hash table, which must exist before a patcher can take such a
// name.
_jrgba g_boguscolor{0.73, 0.62, 0.52, 0.35};

// Getters.

static long size_of(const _linklist* list) {
    // A missing list counts as empty, so count and numviews read 0 before the patcher has such a
    // list.
    return list ? list->count : 0;
}

// Gives the head of the list. Cords are kept newest first, so for them this is the newest one, and
// for boxes it is the end at which new ones enter. The cast is there because linklist_getindex
// takes a list that is not const.
static void* first_of(const _linklist* list) {
    return list ? linklist_getindex((_linklist*)list, 0) : nullptr;
}

// Reads the tail directly, without a walk through the list. Both a missing list and an empty one
// give null.
static void* last_of(const _linklist* list) {
    return list && list->tail ? list->tail->thing : nullptr;
}

// Counts the views that answer yes to viewownswindow, and skips elements that hold no object. The
// && reduces each answer to 0 or 1, so a view that returned 2 would still count once.
static long count_window_views(_jpatcher* x) {
    long count = 0;
    for (const linklistelem* e = x->views ? x->views->head : nullptr; e; e = e->next)
        count += e->thing && object_attr_getlong(e->thing, "viewownswindow"_sym);
    return count;
}

// Picks the title in three steps: what the owner says, then the patcher's own title, then its
// name. An owner without a titleassoc method, or one that leaves the text null, lets the later
// steps decide.
static symbol* full_title(_jpatcher* x) {
    char* text = nullptr;
    if (method title = x->owner ? zgetfn(x->owner, "titleassoc"_sym) : nullptr)
        title(x->owner, x, &text);
    if (text) {
        symbol* result = gensym(text);
        // The text belongs to this function once the owner has filled it in. The symbol keeps its
        // own copy, so the buffer can go before the return.
        sysmem_freeptr(text);
        return result;
    }
    return x->title && x->title != ps_ ? x->title : x->name;
}

// Walks outwards from the patcher until one has a file path, so a subpatcher without a file
// answers with the path of the nearest patcher around it that has one. The walk stops at a patcher
// without a box. The result is ps_ rather than null when nothing is found.
static symbol* save_path(_jpatcher* x) {
    for (; x; x = x->box ? jpatcher_getparentpatcher(x) : nullptr)
        if (symbol* path = jpatcher_getfilepath(x); path && path != ps_)
            return path;
    return ps_;
}

// A patcher marked noedit is closed whatever else holds. An abstraction is closed only until
// editedabstraction is set: with noedit 0, abstraction 1 and editedabstraction 1 the result is 0,
// and with editedabstraction 0 it is 1.
static long is_not_editable(_jpatcher* x) {
    return x->noedit || (x->abstraction && !x->editedabstraction);
}

// Climbs while there is a parent. A top-level patcher gives itself, so the result is not null for
// a valid patcher.
static void* top_patcher(_jpatcher* x) {
    while (_jpatcher* around = jpatcher_getparentpatcher(x))
        x = around;
    return x;
}

// Null for a top-level patcher, which has no parent whose class could be named.
static symbol* parent_class(_jpatcher* x) {
    _jpatcher* around = jpatcher_getparentpatcher(x);
    return around ? object_classname(around) : nullptr;
}

static long jpatcher_attrgetrect(_jpatcher* x, void*, long* ac, atom** av) {
    _rect rect;
    // A failure is passed on before any atoms are handed out, so the caller's count and pointer
    // stay as they were.
    if (long result = jpatcher_getrect_imp(x, &rect, 0))
        return result;
    return give_atoms(4, ac, av, [&](atom* a) { jrgba_to_atoms((const _jrgba*)&rect, a); });
}

// The patcher is not consulted, because this colour is one global value that all patchers share.
static long jpatcher_attrgetboguscolor(_jpatcher*, void*, long* ac, atom** av) {
    return give_atoms(4, ac, av, [](atom* a) { jrgba_to_atoms(&g_boguscolor, a); });
}

// Asks jpatcher_getzoomfactor instead of using the field, which holds the factor only while there
// is no view.
static long jpatcher_attrgetzoomfactor(_jpatcher* x, void*, long* ac, atom** av) {
    return give_atoms(1, ac, av, [=](atom* a) { atom_setfloat(a, jpatcher_getzoomfactor(x)); });
}

// Setters.

// The state that was asked for reaches the views, those that come later too. The patcher itself
// always counts as locked.
static long jpatcher_attrsetlocked(_jpatcher* x, void*, long count, atom* atoms) {
    if (count < 1)
        return KERR_GENERIC;
    // Stored before the views are told, since the call below reads it back from the record. The
    // locked attribute itself reads x->locked, which stays untouched here, so reading it does not
    // return what was just set.
    x->askedlocked = atom_getlong(atoms) != 0;
    each_view(x, [=](void* view) { object_attr_setchar(view, "locked"_sym, x->askedlocked); });
    return KERR_NONE;
}

// A call without a value turns presentation off; it is not refused as an error.
static long jpatcher_attrsetpresentation(_jpatcher* x, void*, long count, atom* atoms) {
    jpatcher_setpresentation(x, count > 0 && atom_getlong(atoms) != 0);
    return KERR_NONE;
}

// Without a value nothing changes and nobody is told. Otherwise the number is kept as given, not
// reduced to 0 or 1.
static long jpatcher_attrsetopeninpresentation(_jpatcher* x, void*, long count, atom* atoms) {
    if (count > 0) {
        x->openinpresentation = (int8_t)atom_getlong(atoms);
        jpatcher_patchernotify(x, "redraw"_sym);
    }
    return KERR_NONE;
}

// Joins all atoms into one text, so the three atoms my, patch and 3 become the title "my patch 3".
// No atoms, or a failed conversion, leave the text empty, and the title is then emptied, too.
static long jpatcher_attrsettitle(_jpatcher* x, void*, long count, atom* atoms) {
    std::string text;
    char* all = nullptr;
    long size = 0;
    if (count > 0 && !atom_gettext(count, atoms, &size, &all, ATOM_GETTEXT_SYM_NO_QUOTE) && all)
        text = all;
    // atom_gettext started from a null pointer and a size of 0, so it allocated the buffer and
    // this function has to free it. The std::string already has its copy.
    sysmem_freeptr(all);
    // Titles are limited to 511 bytes. The cut goes where whole_characters puts it, not flatly at
    // 511, so that a character of several bytes is not split.
    if (text.size() > 511)
        text.resize(whole_characters(text.c_str(), 511));
    x->title = gensym(text.c_str());
    jpatcher_patchernotify(x, "title"_sym);
    return KERR_NONE;
}

// Works in one direction only: a zero or a missing value is refused as an error. The way back is
// jpatcher_allowedit with its word. A nonzero value takes the same traversal as the noedit
// message.
static long jpatcher_attrsetnoedit(_jpatcher* x, void*, long count, atom* atoms) {
    if (count < 1 || !atom_getlong(atoms))
        return KERR_GENERIC;
    jpatcher_traverse(x, (method)jpatcher_noedit_fun, nullptr, nullptr);
    return KERR_NONE;
}

static long jpatcher_attrsetcollective(_jpatcher* x, void*, long count, atom* atoms) {
    void* collective = count > 0 ? atom_getobj(atoms) : nullptr;
    // Null is refused, so a collective can be replaced through this attribute but not taken away.
    if (!collective)
        return KERR_GENERIC;
    jpatcher_setcoll(x, collective);
    return KERR_NONE;
}

// Edits count by themselves, and only saving undoes this. Objects set it when texts, lists or
// numbers that they save with the patcher have changed. Nothing else brings these over when a copy
// of a file begins anew, so it counts as edited by hand.
static long jpatcher_attrsetdirty(_jpatcher* x, void*, long count, atom* atoms) {
    // A zero is ignored without an error, so a caller that writes 0 gets KERR_NONE although the
    // patcher stays edited.
    if (count < 1 || !atom_getlong(atoms))
        return KERR_NONE;
    // Objects may set this while a file is being loaded, when nobody has changed anything by hand.
    // Only the mark for edits by hand is left out then; patcher_markedited below runs in both
    // cases.
    if (!eventcontext_isloading())
        patcher_editedbyhand(x);
    patcher_markedited(x, nullptr);
    return KERR_NONE;
}

// For flags that are announced under their own name, or not at all.
template <int8_t _jpatcher::*flag, bool announce>
static long set_flag(_jpatcher* x, void* attribute, long count, atom* atoms) {
    if (count < 1)
        return KERR_GENERIC;
    // Any nonzero number becomes 1, so a value of 5 is stored as 1.
    x->*flag = atom_getlong(atoms) != 0;
    // The name comes from the attribute that is being set, which lets one template serve several
    // flags: for bglocked the listeners receive "bglocked". With announce false, as for
    // abstraction and editedabstraction, the change stays silent.
    if (announce)
        jpatcher_patchernotify(x, ((_attr*)attribute)->name);
    return KERR_NONE;
}

// All four numbers are needed; a shorter list is refused and leaves the window where it is. Atoms
// after the fourth are ignored.
static long jpatcher_attrsetrect(_jpatcher* x, void*, long count, atom* atoms) {
    if (count < 4)
        return KERR_GENERIC;
    return jpatcher_setrect(x, atom_getfloat(atoms), atom_getfloat(atoms + 1),
                            atom_getfloat(atoms + 2), atom_getfloat(atoms + 3));
}

// Needs four numbers like jpatcher_attrsetrect, but sets the rectangle for opening instead of the
// present one.
static long jpatcher_attrsetopenrect(_jpatcher* x, void*, long count, atom* atoms) {
    if (count < 4)
        return KERR_GENERIC;
    jpatcher_setopenrect(x, atom_getfloat(atoms), atom_getfloat(atoms + 1),
                         atom_getfloat(atoms + 2), atom_getfloat(atoms + 3));
    return KERR_NONE;
}

static long jpatcher_attrsetdevicewidth(_jpatcher* x, void*, long count, atom* atoms) {
    if (count < 1)
        return KERR_GENERIC;
    x->devicewidth = atom_getfloat(atoms);
    jpatcher_patchernotify(x, "redraw"_sym);
    return KERR_NONE;
}

// A missing value passes null on to jpatcher_setproject. This differs from the collective, where
// null is refused here.
static long jpatcher_attrsetproject(_jpatcher* x, void*, long count, atom* atoms) {
    jpatcher_setproject(x, count > 0 ? atom_getobj(atoms) : nullptr);
    return KERR_NONE;
}

template <_jrgba _jpatcher::*color>
static long set_linecolor(_jpatcher* x, void*, long count, atom* atoms) {
    // The member pointer selects the field at compile time, so the four default cord colours share
    // this code. Afterwards jpatcher_updatelines is called, not just a redraw, because the change
    // concerns the cords.
    atoms_to_jrgba(count, atoms, &(x->*color));
    jpatcher_updatelines(x);
    return KERR_NONE;
}

template <_jrgba _jpatcher::*color>
static long set_portcolor(_jpatcher* x, void*, long count, atom* atoms) {
    // Serves the locked and the unlocked colour of inlets and outlets. These are used in drawing,
    // so a redraw is enough and the cords are not updated.
    atoms_to_jrgba(count, atoms, &(x->*color));
    jpatcher_patchernotify(x, "redraw"_sym);
    return KERR_NONE;
}

static long jpatcher_attrsetboguscolor(_jpatcher* x, void*, long count, atom* atoms) {
    // Writes the global colour, not a field of x, so a value set through one patcher holds for the
    // others as well.
    atoms_to_jrgba(count, atoms, &g_boguscolor);
    jpatcher_patchernotify(x, "redraw"_sym);
    return KERR_NONE;
}

static long jpatcher_attrsetgridsize(_jpatcher* x, void*, long count, atom* atoms) {
    if (count < 1)
        return KERR_GENERIC;
    // A single number serves both directions, since count > 1 is 0 or 1 and so picks the first or
    // the second atom. The value 15 gives a grid of 15 by 15, while 15 30 gives 15 by 30.
    jpatcher_setgridsize(x, atom_getfloat(atoms), atom_getfloat(atoms + (count > 1)));
    return KERR_NONE;
}

static long jpatcher_attrsettallnewobj(_jpatcher* x, void*, long count, atom* atoms) {
    if (count < 1)
        return KERR_GENERIC;
    // The flag is stored before the boxes are visited, because jpatcher_updatetallnewobj receives
    // the patcher and can then find the new value there. Boxes that already exist change along
    // with those made later.
    x->tallnewobj = atom_getlong(atoms) != 0;
    if (x->boxes)
        linklist_funall(x->boxes, (method)jpatcher_updatetallnewobj, x);
    return KERR_NONE;
}

// Writes into a record that another subsystem keeps for the patcher, not into _jpatcher. The
// number is kept as it is, since statusbarvisible also uses 2, and a call without a value changes
// nothing and is no error.
template <class Record, int8_t Record::*value>
static long set_number(_jpatcher* x, void*, long count, atom* atoms) {
    if (count > 0)
        record_of<Record>(x).*value = (int8_t)atom_getlong(atoms);
    return KERR_NONE;
}

// The side is the index into pinned: 0 is bottom, 1 top, 2 left and 3 right, as the rows below use
// it. The value is an index into PINNED, so 0 means as last saved, 1 pinned and 2 unpinned.
template <int side> static long set_pinned(_jpatcher* x, void*, long count, atom* atoms) {
    if (count > 0)
        record_of<patchertoolbars>(x).pinned[side] = (int8_t)atom_getlong(atoms);
    return KERR_NONE;
}

static long jpatcher_attrsettoolbarvisible(_jpatcher* x, void*, long count, atom* atoms) {
    if (count < 1)
        return KERR_GENERIC;
    // Reduced to 0 or 1, unlike statusbarvisible, which goes through set_number and keeps other
    // values.
    record_of<patchertoolbars>(x).toolbarvisible = atom_getlong(atoms) != 0;
    return KERR_NONE;
}

static long jpatcher_attrsettoolbarid(_jpatcher* x, void*, long count, atom* atoms) {
    if (count < 1)
        return KERR_GENERIC;
    symbol* id = atom_getsym(atoms);
    auto& toolbars = record_of<patchertoolbars>(x);
    // Symbols are unique, so comparing pointers compares the names. An unchanged id returns here,
    // which spares the listeners a notification and leaves the status bar alone.
    if (id == toolbars.toolbarid)
        return KERR_NONE;
    toolbars.toolbarid = id;
    long flags = 0;
    // Only a statusbarvisible of 2 can be reset here. It falls to 0 when there is no id, or when
    // the toolbar is found and bit 0 of its flags is clear. Flags of 4 reset it, since 4 & 1 is 0;
    // flags of 5 keep it at 2, and so does an id that the lookup does not find. The check of id
    // comes first so that a null id is never looked up.
    if (toolbars.statusbarvisible == 2 &&
        (!id || (g_windows.jtoolbar_lookup_flags(id, &flags) && !(flags & 1))))
        toolbars.statusbarvisible = 0;
    jpatcher_patchernotify(x, "toolbarid"_sym);
    return KERR_NONE;
}

// Goes through jpatcher_setzoomfactor for the same reason as the getter: the field alone counts
// only while there is no view.
static long jpatcher_attrsetzoomfactor(_jpatcher* x, void*, long count, atom* atoms) {
    if (count < 1)
        return KERR_GENERIC;
    jpatcher_setzoomfactor(x, atom_getfloat(atoms));
    return KERR_NONE;
}

// A patcher without a tab entry reads as 0, which is "none" among the attribute's enumvals.
static long show_on_tab(_jpatcher* x) {
    return patcher_tabentry(x) ? patchertabimpl_getshowontab(patcher_tabentry(x)) : 0;
}

// The number is an index into the attribute's enumvals: 0 none, 1 parent, 2 top-level. A missing
// value counts as 0.
static long jpatcher_attrset_showontab(_jpatcher* x, void*, long count, atom* atoms) {
    jpatcher_set_showontab(x, count > 0 ? atom_getlong(atoms) : 0);
    return KERR_NONE;
}

static long jpatcher_attrset_showrootpatcherontab(_jpatcher* x, void*, long count, atom* atoms) {
    jpatcher_set_showrootpatcherontab(x, count > 0 && atom_getlong(atoms) != 0);
    return KERR_NONE;
}

// Texts that a snippet shows, too.
template <symbol* _jpatcher::*text>
static long set_text(_jpatcher* x, void* attribute, long count, atom* atoms) {
    // Keeps the former symbol for the comparison below. A missing value stores ps_, so the field
    // is emptied and does not become null.
    symbol* const before = std::exchange(x->*text, count > 0 ? atom_getsym(atoms) : ps_);
    _dictionary* const info = patcher_snippetinfo(x);
    // The snippet's entry is rewritten only when there is one and the text really changed;
    // comparing the symbols' pointers is enough for that. The digest is left out, so this copies
    // description and tags, each under the attribute's own name.
    if (info && text != &_jpatcher::digest && x->*text != before)
        dictionary_appendstring(info, ((_attr*)attribute)->name, (x->*text)->name);
    return KERR_NONE;
}

// The patcher joins or leaves the workspace's clients at once, not at the next save. A missing
// value counts as not disabled and therefore adds it.
static long jpatcher_attrset_workspacedisabled(_jpatcher* x, void*, long count, atom* atoms) {
    x->workspacedisabled = count > 0 && atom_getlong(atoms) != 0;
    if (x->workspacedisabled)
        zubworkspace_removeclient(zubworkspace_getglobal(), x);
    else
        zubworkspace_addclient(zubworkspace_getglobal(), x);
    return KERR_NONE;
}

// How loud it plays is no edit, but comes back after a crash.

static long get_outputlevel(_jpatcher* x, void*, long* ac, atom** av) {
    // Reads with peek_record, as the other getters of such records do, while the setters use
    // record_of. The level is in decibels.
    const double level = peek_record<outputlevel>(x).decibels;
    return give_atoms(1, ac, av, [=](atom* a) { atom_setfloat(a, level); });
}

// A missing value means 0 decibels, which is unchanged loudness.
static long set_outputlevel(_jpatcher* x, void*, long count, atom* atoms) {
    const double level = count > 0 ? atom_getfloat(atoms) : 0;
    // Must come before the clamp: comparisons with NaN are false, so std::clamp would return it
    // unchanged and it would reach the record.
    if (std::isnan(level))
        return KERR_GENERIC;
    // Levels outside the range are limited, not refused: 100 becomes 60 and -300 becomes -200.
    record_of<outputlevel>(x).decibels = std::clamp(level, -200., 60.);
    // Only the workspace is told, so that it can record the level for recovery. The patcher is not
    // marked as edited.
    jpatcher_notifyzubworkspacechange(x);
    return KERR_NONE;
}

// A missing value unmutes. Other than the level, muting is also announced to the patcher's
// listeners under its own name.
static long set_outputmuted(_jpatcher* x, void*, long count, atom* atoms) {
    record_of<outputlevel>(x).muted = count > 0 && atom_getlong(atoms) != 0;
    jpatcher_patchernotify(x, "outputmuted"_sym);
    jpatcher_notifyzubworkspacechange(x);
    return KERR_NONE;
}

// Global names.

static _hashtab* s_globalnames;

// May return null, before the attributes are registered and after quitting, so callers have to
// check.
_hashtab* jpatcher_globalnames() {
    return s_globalnames;
}

static void jpatcher_quittask(void*) {
    object_free(s_globalnames);
    // Cleared so that a patcher which changes its global name later during quitting gets
    // KERR_GENERIC from the setter and does not reach the freed table.
    s_globalnames = nullptr;
}

static void make_globalnames() {
    if (_hashtab* names = hashtab_new(0)) {
        // The table only refers to the patchers and does not own them, so freeing it at quit must
        // not free them as well.
        hashtab_flags(names, KFLAG_REF);
        // Registered under a name so that other code can find the same table. What object_register
        // returns is kept, not the pointer that was passed in.
        s_globalnames = (_hashtab*)object_register("nobox"_sym, "__pattr_marker_tab"_sym, names);
    }
    quittask_install((method)jpatcher_quittask, nullptr);
}

// Gives up the old name, then claims the new one. The name that is finally stored may differ from
// the one asked for, because jpatcher_uniqueglobalpatchername decides it. Without the table the
// call fails and the old name stays.
static long jpatcher_attrsetglobalpatchername(_jpatcher* x, void*, long count, atom* atoms) {
    if (!s_globalnames)
        return KERR_GENERIC;
    void* holder = nullptr;
    // The old entry is removed only if it points to this patcher, so that an entry of the same
    // name held by another patcher survives. This has to happen before a unique name is sought: a
    // patcher called mixer that is set to mixer again would otherwise meet its own entry.
    if (x->globalpatchername != ps_ &&
        !hashtab_lookup(s_globalnames, x->globalpatchername, &holder) && holder == x) {
        hashtab_chuckkey(s_globalnames, x->globalpatchername);
        x->globalpatchername = ps_;
    }
    symbol* name = count > 0 ? atom_getsym(atoms) : ps_;
    // With no new name the work ends here. The patcher has given up the entry it held, and having
    // no global name is no error.
    if (!name || name == ps_)
        return KERR_NONE;
    x->globalpatchername = jpatcher_uniqueglobalpatchername(x, name);
    // The result of storing becomes the setter's result, so a failure there reaches the caller.
    return hashtab_store(s_globalnames, x->globalpatchername, x);
}

// The table.

enum {
    // READONLY closes writing to users and to code, READONLY_PRIVATE also hides the value from
    // users, and CODE_ONLY leaves both reading and writing to code. Some READONLY rows, such as
    // locked and dirty, still carry a setter.
    READONLY = ATTR_FLAG_USER_NOSET | ATTR_FLAG_NOSET,
    READONLY_PRIVATE = READONLY | ATTR_FLAG_USER_NOGET,
    CODE_ONLY = ATTR_FLAG_USER_NOSET | ATTR_FLAG_USER_NOGET,
};
// Checks the combined bits: USER_NOSET is 512, NOSET 2 and USER_NOGET 256, so the sums are 512 + 2
// = 514, 514 + 256 = 770 and 512 + 256 = 768.
static_assert(READONLY == 514 && READONLY_PRIVATE == 770 && CODE_ONLY == 768);

// A row without a getter or setter of its own is read or written directly at this offset. Its type
// must therefore match the field in patcher.h: "char" for int8_t, "int32" for int32_t, "long" for
// long, "float64" for double. Whoever changes a field's type must change its row, too.
#define FIELD(name) (long)offsetof(_jpatcher, name)
// Turns an expression into a getter. The expression finds the patcher under the name x, and the +
// makes the lambda a plain function pointer. Such a lambda captures nothing, so the expression can
// use only x and what is global.
#define LONG(expression) get_value<+[](_jpatcher* x) -> long { return expression; }>
// Like LONG, for expressions that give a symbol. The rows zubclass, parentclass and filetype use
// it although their type is "object".
#define SYMBOL(expression) get_value<+[](_jpatcher* x) -> symbol* { return expression; }>
#define OBJECT(expression) get_value<+[](_jpatcher* x) -> void* { return expression; }>
// Spaces separate the choices, so the inner quotes are needed to keep "last saved" as one. Their
// order is the meaning of the stored number, so a new choice can only go at the end without
// changing existing files.
#define PINNED "\"last saved\" pin unpin"

namespace {
// Joins what the inspector shows with what files hold, so that both are declared in one spot. A
// row without an entry has place 0 and is not saved by way of this list.
struct patcherattribute {
    attributerow row;
    savedsetting::Entry entry = {}; // in files: a new one comes last there
};
} // namespace

// Ends with noedit because jpatcher_addattributes registers the messages noedit and allowedit
// right after it. The order of rows is the order of the inspector and says nothing about files,
// where the place counts.
static const patcherattribute s_before_noedit[] = {
    {{.name = "box", .type = "object", .flags = READONLY, .offset = FIELD(box)}},
    {{.name = "locked",
      .type = "char",
      .flags = READONLY,
      .offset = FIELD(locked),
      .set = jpatcher_attrsetlocked}},
    {{.name = "presentation",
      .type = "char",
      .get = LONG(jpatcher_getpresentation(x)),
      .set = jpatcher_attrsetpresentation}},
    {{.name = "openinpresentation",
      .type = "char",
      .offset = FIELD(openinpresentation),
      .set = jpatcher_attrsetopeninpresentation,
      .category = "View",
      .label = "Open in Presentation",
      .style = "onoff",
      .marks = "basic selfsave"},
     {.place = 2}},
    {{.name = "count", .type = "long", .flags = READONLY, .get = LONG(size_of(x->boxes))}},
    {{.name = "fgcount", .type = "long", .flags = READONLY, .get = LONG(jpatcher_countfgboxes(x))}},
    {{.name = "bgcount", .type = "long", .flags = READONLY, .get = LONG(jpatcher_countbgboxes(x))}},
    {{.name = "numviews", .type = "long", .flags = READONLY, .get = LONG(size_of(x->views))}},
    {{.name = "numwindowviews",
      .type = "long",
      .flags = READONLY,
      .get = LONG(count_window_views(x))}},
    {{.name = "firstobject",
      .type = "object",
      .flags = READONLY,
      .get = OBJECT(first_of(x->boxes))}},
    {{.name = "lastobject", .type = "object", .flags = READONLY, .get = OBJECT(last_of(x->boxes))}},
    {{.name = "firstline", .type = "object", .flags = READONLY, .get = OBJECT(first_of(x->lines))}},
    {{.name = "firstview", .type = "object", .flags = READONLY, .get = OBJECT(first_of(x->views))}},
    {{.name = "title",
      .type = "symbol",
      .offset = FIELD(title),
      .set = jpatcher_attrsettitle,
      .category = "Description",
      .label = "Title",
      .marks = "selfsave"},
     {.place = 37, .when = savedsetting::WHEN_ON, .oftemplates = false}},
    {{.name = "fulltitle", .type = "symbol", .flags = READONLY, .get = SYMBOL(full_title(x))}},
    {{.name = "name", .type = "symbol", .flags = READONLY, .offset = FIELD(name)}},
    {{.name = "filename",
      .type = "symbol",
      .offset = FIELD(filename),
      .get = SYMBOL(x->filename && x->filename != ps_ ? x->filename : x->title)}},
    {{.name = "abstraction",
      .type = "long",
      .get = LONG(x->abstraction),
      .set = set_flag<&_jpatcher::abstraction, false>}},
    {{.name = "editedabstraction",
      .type = "long",
      .get = LONG(x->editedabstraction),
      .set = set_flag<&_jpatcher::editedabstraction, false>}},
    {{.name = "filepath",
      .type = "symbol",
      .flags = READONLY,
      .get = SYMBOL(jpatcher_getfilepath(x)),
      .category = "Description",
      .label = "File Path",
      .marks = "selfsave"}},
    {{.name = "vol", .type = "long", .flags = READONLY, .get = LONG(x->path)}},
    {{.name = "savefilepath", .type = "symbol", .flags = READONLY, .get = SYMBOL(save_path(x))}},
    {{.name = "pathname",
      .type = "symbol",
      .flags = READONLY_PRIVATE,
      .get = SYMBOL(jpatcher_getpathname(x))}},
    {{.name = "fileversion", .type = "long", .offset = FIELD(fileversion)}},
    {{.name = "noedit",
      .type = "char",
      .get = LONG(is_not_editable(x)),
      .set = jpatcher_attrsetnoedit}},
};

// Follows the noedit messages and ends where the style attributes begin. Rows and places are
// independent here: fontname, fontface and fontsize stand in this order but have the places 5, 4
// and 3. A key in the entry replaces the attribute's name in files, so fontname is saved as
// default_fontname.
static const patcherattribute s_after_noedit[] = {
    {{.name = "collective",
      .type = "object",
      .get = OBJECT(patcher_collective(x)),
      .set = jpatcher_attrsetcollective}},
    {{.name = "cansave", .type = "char", .flags = READONLY, .offset = FIELD(cansave)}},
    {{.name = "dirty",
      .type = "char",
      .flags = READONLY,
      .get = LONG(jpatcher_getdirty(x)),
      .set = jpatcher_attrsetdirty}},
    {{.name = "bglocked",
      .type = "char",
      .offset = FIELD(bglocked),
      .set = set_flag<&_jpatcher::bglocked, true>},
     {.place = 1}},
    {{.name = "rect",
      .type = "float64",
      .get = jpatcher_attrgetrect,
      .set = jpatcher_attrsetrect,
      .size = 4}},
    {{.name = "defrect", .type = "float64", .offset = FIELD(defrect), .size = 4}},
    {{.name = "openrect",
      .type = "float64",
      .offset = FIELD(openrect),
      .set = jpatcher_attrsetopenrect,
      .size = 4,
      .category = "View",
      .label = "Fixed Initial Window Location",
      .style = "rect",
      .marks = "selfsave"}},
    {{.name = "devicewidth",
      .type = "float64",
      .offset = FIELD(devicewidth),
      .set = jpatcher_attrsetdevicewidth,
      .category = "View",
      .label = "Device Width",
      .marks = "invisible"},
     {.place = 21}},
    {{.name = "deviceheight", .type = "float64", .offset = FIELD(deviceheight)}},
    {{.name = "parentpatcher",
      .type = "object",
      .flags = READONLY,
      .get = OBJECT(jpatcher_getparentpatcher(x))}},
    {{.name = "toppatcher", .type = "object", .flags = READONLY, .get = OBJECT(top_patcher(x))}},
    {{.name = "zubclass", .type = "object", .flags = READONLY, .get = SYMBOL(object_classname(x))}},
    {{.name = "parentclass", .type = "object", .flags = READONLY, .get = SYMBOL(parent_class(x))}},
    {{.name = "controller", .type = "object", .flags = READONLY, .offset = FIELD(controller)}},
    {{.name = "classnamespace",
      .type = "symbol",
      .flags = CODE_ONLY,
      .offset = FIELD(classnamespace)}},
    {{.name = "filetype",
      .type = "object",
      .flags = READONLY,
      .get = SYMBOL(jpatcher_getfiletype(x))}},
    {{.name = "project",
      .type = "object",
      .get = OBJECT(patcher_project(x)),
      .set = jpatcher_attrsetproject}},
    {{.name = "default_plcolor",
      .type = "float64",
      .offset = FIELD(default_plcolor),
      .set = set_linecolor<&_jpatcher::default_plcolor>,
      .size = 4,
      .category = "Color",
      .label = "Default Patchline Color",
      .style = "rgba",
      .marks = "invisible",
      .standard = ".8 .8 .8 .9"}},
    {{.name = "default_sigplcolor",
      .type = "float64",
      .offset = FIELD(default_sigplcolor),
      .set = set_linecolor<&_jpatcher::default_sigplcolor>,
      .size = 4,
      .category = "Color",
      .label = "Default Signal Patchline Color",
      .style = "rgba",
      .marks = "invisible",
      .defaultname = "0.854 1. 0.514 1."}},
    {{.name = "default_matrixplcolor",
      .type = "float64",
      .offset = FIELD(default_matrixplcolor),
      .set = set_linecolor<&_jpatcher::default_matrixplcolor>,
      .size = 4,
      .category = "Color",
      .label = "Default Matrix Patchline Color",
      .style = "rgba",
      .marks = "invisible",
      .defaultname = "0.5 0.9 .5 1."}},
    {{.name = "default_multichannelplcolor",
      .type = "float64",
      .offset = FIELD(default_multichannelplcolor),
      .set = set_linecolor<&_jpatcher::default_multichannelplcolor>,
      .size = 4,
      .category = "Color",
      .label = "Default Multichannel Patchline Color",
      .style = "rgba",
      .marks = "invisible",
      .defaultname = "0.43 0.85 1. 1."}},
    {{.name = "locked_iocolor",
      .type = "float64",
      .offset = FIELD(lockediocolor),
      .set = set_portcolor<&_jpatcher::lockediocolor>,
      .size = 4,
      .category = "Color",
      .label = "Locked Inlet Outlet Color",
      .style = "rgba",
      .marks = "invisible",
      .defaultname = ".45 .45 .45 1."}},
    {{.name = "unlocked_iocolor",
      .type = "float64",
      .offset = FIELD(unlockediocolor),
      .set = set_portcolor<&_jpatcher::unlockediocolor>,
      .size = 4,
      .category = "Color",
      .label = "Unlocked Inlet Outlet Color",
      .style = "rgba",
      .marks = "invisible",
      .defaultname = ".33 .33 .33 1."}},
    {{.name = "boguscolor",
      .type = "float64",
      .get = jpatcher_attrgetboguscolor,
      .set = jpatcher_attrsetboguscolor,
      .size = 4,
      .category = "Color",
      .label = "Bogus Object Color",
      .style = "rgba",
      .marks = "invisible",
      .defaultname = "0.73 0.62 0.52 0.35"}},
    {{.name = "gridsize",
      .type = "float64",
      .offset = FIELD(gridsize),
      .set = jpatcher_attrsetgridsize,
      .size = 2,
      .category = "Editing",
      .label = "Grid Size",
      .marks = "selfsave"},
     {.place = 7, .form = savedsetting::TWO_NUMBERS}},
    {{.name = "gridonopen",
      .type = "char",
      .offset = FIELD(gridonopen),
      .category = "View",
      .label = "Show Grid on Open",
      .style = "onoff",
      .marks = "selfsave"},
     {.place = 6, .form = savedsetting::TWO_FOR_ON}},
    {{.name = "gridsnaponopen",
      .type = "char",
      .offset = FIELD(gridsnaponopen),
      .category = "View",
      .label = "Snap to Grid on Open",
      .style = "onoff",
      .marks = "selfsave"},
     {.place = 8, .form = savedsetting::TWO_FOR_ON}},
    {{.name = "objectsnaponopen",
      .type = "char",
      .offset = FIELD(objectsnaponopen),
      .category = "View",
      .label = "Snap to Objects on Open",
      .style = "onoff",
      .marks = "selfsave"},
     {.place = 9}},
    {{.name = "defaultfocusbox",
      .type = "symbol",
      .offset = FIELD(defaultfocusbox),
      .category = "View",
      .label = "Default Focus Box",
      .style = "text_onesymbol",
      .marks = "selfsave"},
     {.place = 36, .when = savedsetting::WHEN_ON, .oftemplates = false}},
    {{.name = "enablehscroll",
      .type = "char",
      .offset = FIELD(enablehscroll),
      .set = set_flag<&_jpatcher::enablehscroll, true>,
      .category = "View",
      .label = "Show Horizontal Scrollbar",
      .style = "onoff",
      .marks = "basic selfsave"},
     {.place = 19}},
    {{.name = "enablevscroll",
      .type = "char",
      .offset = FIELD(enablevscroll),
      .set = set_flag<&_jpatcher::enablevscroll, true>,
      .category = "View",
      .label = "Show Vertical Scrollbar",
      .style = "onoff",
      .marks = "basic selfsave"},
     {.place = 20}},
    {{.name = "boxanimatetime",
      .type = "int32",
      .offset = FIELD(boxanimatetime),
      .category = "Editing",
      .label = "Box Animate Time",
      .marks = "selfsave"},
     {.place = 18}},
    {{.name = "fontname",
      .type = "symbol",
      .offset = FIELD(fontname),
      .set = jpatcher_attrsetfont,
      .category = "Font",
      .label = "Default Font Name",
      .style = "font",
      .marks = "paint basic selfsave"},
     {.place = 5, .key = "default_fontname"}},
    {{.name = "fontface",
      .type = "int32",
      .offset = FIELD(fontface),
      .set = jpatcher_attrsetfont,
      .category = "Font",
      .label = "Default Font Style",
      .style = "enumindex",
      .marks = "paint basic selfsave",
      .enumvals = "regular bold italic \"bold italic\""},
     {.place = 4, .key = "default_fontface"}},
    {{.name = "fontsize",
      .type = "float64",
      .offset = FIELD(fontsize),
      .set = jpatcher_attrsetfont,
      .category = "Font",
      .label = "Default Font Size",
      .style = "enum",
      .marks = "paint basic selfsave",
      .enumvals = "8 9 10 11 12 13 14 16 18 20 24 30 36 48 64 72"},
     {.place = 3, .key = "default_fontsize", .form = savedsetting::FONT_SIZE}},
    {{.name = "statusbarvisible",
      .type = "char",
      .get = LONG(peek_record<patchertoolbars>(x).statusbarvisible),
      .set = set_number<patchertoolbars, &patchertoolbars::statusbarvisible>},
     {.place = 10}},
    {{.name = "toolbarvisible",
      .type = "char",
      .get = LONG(peek_record<patchertoolbars>(x).toolbarvisible),
      .set = jpatcher_attrsettoolbarvisible,
      .category = "View",
      .label = "Show Toolbar on Open",
      .style = "onoff",
      .marks = "basic selfsave"},
     {.place = 11}},
    {{.name = "lefttoolbarpinned",
      .type = "char",
      .get = LONG(peek_record<patchertoolbars>(x).pinned[2]),
      .set = set_pinned<2>,
      .category = "View",
      .label = "Pin Left Toolbar on Open",
      .style = "enumindex",
      .marks = "selfsave",
      .enumvals = PINNED},
     {.place = 12}},
    {{.name = "toptoolbarpinned",
      .type = "char",
      .get = LONG(peek_record<patchertoolbars>(x).pinned[1]),
      .set = set_pinned<1>,
      .category = "View",
      .label = "Pin Top Toolbar on Open",
      .style = "enumindex",
      .marks = "selfsave",
      .enumvals = PINNED},
     {.place = 13}},
    {{.name = "righttoolbarpinned",
      .type = "char",
      .get = LONG(peek_record<patchertoolbars>(x).pinned[3]),
      .set = set_pinned<3>,
      .category = "View",
      .label = "Pin Right Toolbar on Open",
      .style = "enumindex",
      .marks = "selfsave",
      .enumvals = PINNED},
     {.place = 14}},
    {{.name = "bottomtoolbarpinned",
      .type = "char",
      .get = LONG(peek_record<patchertoolbars>(x).pinned[0]),
      .set = set_pinned<0>,
      .category = "View",
      .label = "Pin Bottom Toolbar on Open",
      .style = "enumindex",
      .marks = "selfsave",
      .enumvals = PINNED},
     {.place = 15}},
    {{.name = "toolbars_unpinned_last_save",
      .type = "char",
      .get = LONG(peek_record<patchertoolbars>(x).unpinned_last_save),
      .set = set_number<patchertoolbars, &patchertoolbars::unpinned_last_save>},
     {.place = 16}},
    {{.name = "tallnewobj",
      .type = "char",
      .offset = FIELD(tallnewobj),
      .set = jpatcher_attrsettallnewobj,
      .category = "Editing",
      .label = "Tall Object Box",
      .style = "onoff",
      .marks = "basic selfsave",
      .standard = "0"},
     {.place = 17}},
    {{.name = "subpatcher_template",
      .type = "symbol",
      .offset = FIELD(subpatcher_template),
      .category = "Editing",
      .label = "Subpatcher Template",
      .style = "enum",
      .marks = "selfsave"},
     {.place = 26}},
    {{.name = "toolbarid",
      .type = "symbol",
      .get = SYMBOL(peek_record<patchertoolbars>(x).toolbarid),
      .set = jpatcher_attrsettoolbarid,
      .category = "View",
      .label = "Toolbar ID",
      .marks = "invisible"}},
    {{.name = "importing", .type = "char", .offset = FIELD(importing)}},
    {{.name = "save_frozen_text", .type = "char", .offset = FIELD(save_frozen_text)}},
    {{.name = "zoomfactor",
      .type = "float64",
      .get = jpatcher_attrgetzoomfactor,
      .set = jpatcher_attrsetzoomfactor}},
    {{.name = "inlettargetwidth",
      .type = "float64",
      .offset = FIELD(inlettargetwidth),
      .label = "Inlet/Outlet Width",
      .marks = "paint invisible"}},
    {{.name = "inletscaleratio",
      .type = "float64",
      .offset = FIELD(inletscaleratio),
      .label = "Inlet/Outlet Scale Ratio",
      .marks = "paint invisible"}},
    {{.name = "inletinset",
      .type = "float64",
      .offset = FIELD(inletinset),
      .label = "Inlet/Outlet Inset",
      .marks = "paint invisible"}},
    {{.name = "showontab",
      .type = "atom",
      .get = LONG(show_on_tab(x)),
      .set = jpatcher_attrset_showontab,
      .category = "View",
      .label = "Show on Patcher Tab",
      .style = "enumindex",
      .marks = "selfsave",
      .enumvals = "none parent top-level"},
     {.place = 28, .when = savedsetting::ON_TAB, .oftemplates = false}},
    {{.name = "showrootpatcherontab",
      .type = "char",
      .get = LONG(peek_record<patchertabs>(x).showroot),
      .set = jpatcher_attrset_showrootpatcherontab,
      .label = "Show Root Patcher on Tab",
      .style = "onoff",
      .marks = "invisible"},
     {.place = 27, .when = savedsetting::WHEN_OFF}},
    {{.name = "helpsidebarclosed",
      .type = "char",
      .get = LONG(peek_record<patcherhelp>(x).sidebarclosed),
      .set = set_number<patcherhelp, &patcherhelp::sidebarclosed>,
      .category = "Editing",
      .label = "Help File Sidebar Closed",
      .style = "onoff",
      .marks = "selfsave"},
     {.place = 29, .when = savedsetting::WHEN_ON, .oftemplates = false}},
    {{.name = "description",
      .type = "symbol",
      .offset = FIELD(description),
      .set = set_text<&_jpatcher::description>,
      .category = "Description",
      .label = "Description",
      .style = "text_onesymbol",
      .marks = "save"},
     {.place = 22, .oftemplates = false}},
    {{.name = "digest",
      .type = "symbol",
      .offset = FIELD(digest),
      .set = set_text<&_jpatcher::digest>,
      .category = "Description",
      .label = "Digest",
      .style = "text_onesymbol",
      .marks = "save"},
     {.place = 23, .oftemplates = false}},
    {{.name = "tags",
      .type = "symbol",
      .offset = FIELD(tags),
      .set = set_text<&_jpatcher::tags>,
      .category = "Description",
      .label = "Tags",
      .style = "text_onesymbol",
      .marks = "save"},
     {.place = 24, .oftemplates = false}},
    {{.name = "saver", .type = "object", .flags = CODE_ONLY, .offset = FIELD(saver)}},
    {{.name = "showcpuusage", .type = "char", .offset = FIELD(showcpuusage)}},
    {{.name = "ishelpfile",
      .type = "char",
      .get = LONG(peek_record<patcherhelp>(x).isfile),
      .set = set_number<patcherhelp, &patcherhelp::isfile>}},
    {{.name = "lockededit", .type = "char", .offset = FIELD(lockededit)}},
    {{.name = "newviewdisabled",
      .type = "char",
      .offset = FIELD(newviewdisabled),
      .standard = "0"}},
    {{.name = "workspacedisabled",
      .type = "char",
      .offset = FIELD(workspacedisabled),
      .set = jpatcher_attrset_workspacedisabled,
      .category = "Editing",
      .label = "Disable Workspace",
      .style = "onoff",
      .marks = "selfsave"},
     {.place = 30, .when = savedsetting::WHEN_ON, .oftemplates = false}},
    {{.name = "globalpatchername",
      .type = "symbol",
      .offset = FIELD(globalpatchername),
      .set = jpatcher_attrsetglobalpatchername,
      .category = "Description",
      .label = "Global Patcher Name",
      .marks = "save selfsave"},
     {.place = 35, .when = savedsetting::WHEN_ON, .oftemplates = false}},
};

// Kept apart because these rows have to be registered after jpatcher_class_style_init, which puts
// the style attributes before them. outputlevel and outputmuted have no label, so add hides them
// from the inspector, yet their places still bring them into files.
static const patcherattribute s_after_styles[] = {
    {{.name = "isolateaudio",
      .type = "char",
      .offset = FIELD(isolateaudio),
      .category = "Editing",
      .label = "Isolate Start and Stop of Patcher Audio",
      .style = "onoff",
      .marks = "selfsave"},
     {.place = 31, .when = savedsetting::WHEN_ON, .oftemplates = false}},
    {{.name = "outputlevel", .type = "float64", .get = get_outputlevel, .set = set_outputlevel},
     {.place = 39, .when = savedsetting::WHEN_ON, .oftemplates = false}},
    {{.name = "outputmuted",
      .type = "char",
      .get = LONG(peek_record<outputlevel>(x).muted),
      .set = set_outputmuted},
     {.place = 40, .when = savedsetting::WHEN_ON, .oftemplates = false}},
    {{.name = "assistshowspatchername",
      .type = "char",
      .offset = FIELD(assistshowspatchername),
      .category = "Description",
      .label = "Assistance Shows Patcher Name",
      .style = "onoff",
      .marks = "selfsave"},
     {.place = 32, .oftemplates = false}},
    {{.name = "boxidprefix",
      .type = "symbol",
      .offset = FIELD(boxidprefix),
      .category = "Description",
      .label = "Box ID Prefix",
      .marks = "invisible"}},
};

// Attributes that come with the styles, and a list that is none.
static const struct {
    // Serves both as the key in files and as the name, since none of these entries sets a key of
    // its own.
    const char* key;
    // These places share one sequence with those of the tables. Together they run from 1 to 40
    // without a gap, so the next new setting takes 41.
    savedsetting::Entry entry;
} s_others[] = {
    {"style", {.place = 25}},
    {"enabletransparentbgwithtitlebar",
     {.place = 33, .when = savedsetting::WHEN_ON, .oftemplates = false}},
    {"dependencies", {.place = 34, .form = savedsetting::DEPENDENCIES, .oftemplates = false}},
    {"textjustification", {.place = 38, .when = savedsetting::WHEN_ON}},
};

// Gives the settings in the order of files. The list is built at the first call and then shared,
// so the reference stays valid and the symbols are not made during static initialization.
const std::vector<savedsetting>& saved_settings() {
    static const std::vector<savedsetting> all = [] {
        std::vector<savedsetting> made;
        // Hides the function add further down, which registers rows with the class. This one only
        // collects: fontname yields the key default_fontname with the name fontname, while
        // gridsize yields gridsize for both.
        const auto add = [&](const char* name, const savedsetting::Entry& entry) {
            // Place 0 is the default of an entry that was left out, and means that the attribute
            // is not saved.
            if (entry.place)
                made.push_back({gensym(entry.key ? entry.key : name), gensym(name), entry});
        };
        // The tables are arrays of different lengths and so of different types. As spans they fit
        // into one list and share the loop.
        for (const std::span<const patcherattribute> table :
             {std::span<const patcherattribute>(s_before_noedit),
              {s_after_noedit},
              {s_after_styles}})
            for (const auto& [row, entry] : table)
                add(row.name, entry);
        for (const auto& [key, entry] : s_others)
            add(key, entry);
        // Brings the rows from inspector order into file order: bglocked with place 1 comes first
        // although its row is in the second table, followed by openinpresentation with place 2.
        // The sort is not stable, so two settings with the same place would have no fixed order.
        std::ranges::sort(made, {}, [](const savedsetting& each) { return each.entry.place; });
        return made;
    }();
    return all;
}

// What has no label is not for the user.
static void add(zubclass* c, const attributerow& row) {
    // The row has to be registered first, because the mark "invisible" is attached to an attribute
    // that the class must already know by name.
    class_addrow(c, row);
    if (!row.label)
        class_attr_addattr_parse(c, row.name, "invisible", "long"_sym, 0, "1");
}

// Answers the noedit message with the same traversal that setting the attribute to a nonzero value
// starts, but needs no value.
static void jpatcher_noedit(_jpatcher* x) {
    jpatcher_traverse(x, (method)jpatcher_noedit_fun, nullptr, nullptr);
}

// Undoes noedit, and only for the word please. With any other word it returns without effect and
// without an error, so a caller does not learn that nothing happened.
static void jpatcher_allowedit(_jpatcher* x, symbol* word) {
    if (word == "please"_sym)
        jpatcher_traverse(x, (method)jpatcher_allowedit_fun, nullptr, nullptr);
}

// In a host with a theme of its own, patchers take these from it.
static void follow_host_colors(zubclass* c) {
    // Pairs each attribute with the name of a theme colour. The two background colours are not
    // rows of the tables here; they come with the styles, so this can run only after those are
    // registered.
    const struct {
        symbol* attribute;
        symbol* color;
        long flags;
    } colors[] = {
        {"default_plcolor"_sym, "control_fg"_sym, 0},
        {"locked_iocolor"_sym, "contrast_frame"_sym, 0},
        {"unlocked_iocolor"_sym, "contrast_frame"_sym, 0},
        {"locked_bgcolor"_sym, "surface_bg"_sym, 1},
        {"editing_bgcolor"_sym, "surface_bg"_sym, 1},
    };
    for (const auto& bound : colors)
        class_parameter_register_default_color_flags(c, bound.attribute, bound.color, bound.flags);
}

// The sequence of calls is the order in the inspector, so moving a block moves its attributes
// there. It also carries dependencies: a property can be added only to an attribute that is
// already registered.
void jpatcher_addattributes(zubclass* c) {
    for (const patcherattribute& each : s_before_noedit)
        add(c, each.row);
    // ATYPE_CANT leaves the arguments unchecked and keeps the method from being called by typed
    // messages. It is meant for calls from code, which must pass the right arguments: allowedit
    // reads a symbol.
    class_addmethod(c, (method)jpatcher_noedit, "noedit", ATYPE_CANT, 0);
    class_addmethod(c, (method)jpatcher_allowedit, "allowedit", ATYPE_CANT, 0);
    for (const patcherattribute& each : s_after_noedit)
        add(c, each.row);
    // Limits the time at both ends, in milliseconds: 12000 becomes 10000 and -5 becomes 0. The row
    // itself has no setter, so this filter is what keeps the range.
    attr_addfilterset_clip(class_attr_get(c, "boxanimatetime"_sym), 0, 10000, 1, 1);
    // The choices come from a getter that is asked when they are needed, since the templates are
    // not known when the class is made. The other rows with choices have theirs as fixed text.
    class_attr_addattr(c, "subpatcher_template"_sym,
                       attribute_new("enumvals", "atom"_sym, 0,
                                     (method)preferences_attr_gettemplate_enum, nullptr));
    // Runs while the class is still being set up, so the table is there before a patcher can be
    // given a global name.
    make_globalnames();
    // Registers the style attributes, among them the two background colours that the next loop
    // marks. That loop would find nothing to mark if it came earlier.
    jpatcher_class_style_init(c);
    for (const char* name : {"locked_bgcolor", "editing_bgcolor"})
        class_attr_addattr_parse(c, name, "selfsave", "long"_sym, 0, "1");
    for (const patcherattribute& each : s_after_styles)
        add(c, each.row);
    // Comes last because it refers to attributes from the tables as well as from the styles.
    follow_host_colors(c);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

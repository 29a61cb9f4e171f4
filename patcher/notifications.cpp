// Tells views of every change, and keeps names, logs and cords current on the way.

#include "kernel/object/symbol_literal.h"
#include "kernel/text/wholechars.h"
#include "patcher/boxsets/boxesinarea.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/defaults/defaults.h"
#include "patcher/editing/editorlog.h"
#include "patcher/functions.h"
#include "patcher/keptpatcher.h"
#include "patcher/markedboxes.h"
#include "patcher/names/freenames.h"
#include "patcher/patcher.h"
#include "patcher/plugdevice.h"
#include "patcher/records.h"
#include "patcher/saving/patcherproject.h"
#include "patcher/snapshots/snapshotlist.h"
#include "patcher/views/eachview.h"
#include "patcher/views/patchertabs.h"
#include "patcher/walkedpatcher.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/hashtab.h"
#include "zub/jbox.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/patcherview.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/style.h"
#include "zub/sysmem.h"
#include "zub/systhread.h"
#include "zub/typedmess.h"
#include "zub/window.h"

#include <atomic>
#include <cstring>
#include <mutex>
#include <unordered_map>
#include <utility>
#include <vector>

// The workers.

static void tell_views(_jpatcher* x, symbol* selector, symbol* what, void* subject) {
    // Without an open view nobody is told, so the atoms aren't made either.
    if (!x->views || !x->views->count)
        return;
    atom atoms[2];
    atom_setsym(atoms, what);
    atom_setobj(atoms + 1, subject);
    each_view(x, [&](void* view) { object_method_typed(view, selector, 2, atoms, nullptr); });
}

// Here x and patcher are the same object: jpatcher_patchernotify passes the patcher as its own
// subject, so that this worker has the signature that notify calls.
static void dopatchernotify(_jpatcher* x, symbol* what, void* patcher) {
    // The list of watchpoints names their patchers.
    for (const linklistelem* e = what == "title"_sym && x->lines ? x->lines->head : nullptr; e;
         e = e->next)
        if (object* const wiretap = ((_jpatchline*)e->thing)->wiretap)
            object_attr_touch(wiretap, "flags"_sym);
    // A view may free the patcher when it hears the notice. After the views were told, x may be
    // read again only if walked.there() still holds, which is why the tab's name comes after that
    // test.
    const WalkedPatcher walked(x);
    tell_views(x, "patchernotify"_sym, what, patcher);
    if (what == "title"_sym && walked.there() && patcher_tabentry(x))
        patchertabimpl_updatename(patcher_tabentry(x));
}

static void dolinenotify(_jpatcher* x, symbol* what, void* line) {
    // Only the notice "free" needs the patcher kept. The views hear of the cord first, while its
    // pointer is still good, and patcher_forget then drops what still waits for it.
    const KeptPatcher kept(what == "free"_sym ? x : nullptr);
    tell_views(x, "linenotify"_sym, what, line);
    if (what == "free"_sym)
        patcher_forget(line);
}

static void set_name(_jpatcher* x, _jbox* box) {
    symbol* name = box->varname;
    // A box without a name, or with the empty one, has no entry. The table itself is null once
    // jpatcher_free has let it go.
    if (!name || name == ps_ || !x->scriptingnames)
        return;
    // The name may already lead to a box. Storing it again changes whom it leads to, so the record
    // of free names is told first.
    if (jpatcher_getnamedbox(x, name))
        jpatcher_namesfreed();
    hashtab_store(x->scriptingnames, name, box);
    // Only the name travels with the deferred call, not the box, so the box may be freed before
    // the call runs. While the patcher loads, nothing is announced here.
    if (x->pvars && !jpatcher_is_tlp_loading(x))
        defer_low(x, (method)jpatcher_varname_set, name, 0, nullptr);
}

// Takes the name out only if the table leads to this very box. If boxes A and B carry the same
// name and the table leads to B, freeing A finds B there and leaves the entry alone.
static void unset_name(_jpatcher* x, _jbox* box) {
    symbol* name = box->varname;
    void* named = nullptr;
    if (!name || name == ps_ || !x->scriptingnames ||
        hashtab_lookup(x->scriptingnames, name, &named) || named != box)
        return;
    // Sent while the entry is still in the table, so whoever hears it can still look up the box by
    // its name.
    object_notify(x, "varname_unset"_sym, name);
    hashtab_chuckkey(x->scriptingnames, name);
    jpatcher_namesfreed();
    defer_low(x, (method)jpatcher_varname_unset, name, 0, nullptr);
}

namespace {
// The ids of boxes whose cords follow once all have moved.
struct movedboxes {
    // Ids are held instead of pointers, so a box that is freed before the change ends leaves
    // nothing that dangles. A box that moves twice within one change is listed twice.
    std::vector<std::vector<symbol*>> levels; // one change may hold another
};
} // namespace

// The list of the innermost change. One is made when none is open, so the caller can push to the
// result without a test.
static std::vector<symbol*>& moved_in(_jpatcher* x) {
    auto& levels = record_of<movedboxes>(x).levels;
    return levels.empty() ? levels.emplace_back() : levels.back();
}

static void doboxnotify(_jpatcher* x, symbol* what, _jbox* box) {
    const bool gone = what == "free"_sym;
    const KeptPatcher kept(gone ? x : nullptr);
    if (gone)
        patcher_forgetnewobject(x, box);
    // A box that is freed loses its name in the same way as one whose name is taken away. Its name
    // has to go before the box does, as the table holds a bare pointer to it.
    if (gone || what == "varname_unset"_sym)
        unset_name(x, box);
    else if (what == "varname_set"_sym)
        set_name(x, box);
    else if (what == "patching_rect"_sym || what == "presentation_rect"_sym)
        boxesinarea_moved(x, box);
    // The names and the index of places are already current here, so a view that looks something
    // up while it reacts finds the state after the change.
    tell_views(x, "boxnotify"_sym, what, box);
    // Cords follow the patching rectangle only; a change of the presentation rectangle leaves them
    // alone. During a bulk update the box is merely noted, and jpatcher_finishbulkupdate updates
    // the cords of all noted boxes together.
    if (x->lines && x->lines->count) {
        if (gone)
            jbox_applytolines(box, (method)jpatcher_freeifconnected_func, box);
        else if (what == "patching_rect"_sym && x->bulkupdate)
            moved_in(x).push_back(box->id);
        else if (what == "patching_rect"_sym)
            jbox_applytolines(box, (method)jpatchline_updateifconnected_func, box);
    }
    // This comes last because the steps above still use the box. It also drops notices that other
    // threads have queued for it.
    if (gone)
        patcher_forget(box);
}

// From other threads. A deferred call names its notice by subject and number, so that a notice can
// be dropped while the call waits.

namespace {
// A call that waits for the main thread. The number tells it from others with the same subject,
// and the message is kept so that repeated ones can be folded.
struct notice {
    int64_t number;
    void (*worker)(_jpatcher* x, symbol* what, void* subject);
    symbol* what;
};
} // namespace

static std::mutex s_lock; // guards the notices
// Keyed by subject. Several different notices may wait for one box at a time, hence the multimap.
static std::unordered_multimap<void*, notice> s_waiting;
// The number of the latest notice. It rises under the lock, so no two waiting notices share one.
static int64_t s_notices;

// The subject's address serves only as a key until its notice is found, because the object may be
// gone by now. Should a new object have the same address, the number still keeps an old call from
// being taken for one of its own.
static void deliver(_jpatcher* x, symbol* what, long, atom* atoms) {
    void* subject = (void*)atoms[0].value.as_long;
    std::unique_lock hold(s_lock);
    auto [from, to] = s_waiting.equal_range(subject);
    while (from != to && from->second.number != atoms[1].value.as_long)
        ++from;
    if (from == to)
        return;
    // The worker is copied out because erasing ends the life of the entry that the iterator points
    // to.
    auto worker = from->second.worker;
    s_waiting.erase(from);
    // The lock must be released first: a worker that handles "free" calls patcher_forget, which
    // takes the same lock in patcher_dropnotices and would wait forever.
    hold.unlock();
    worker(x, what, subject);
}

// Removes all that waits for the subject. The deferred calls still arrive, but deliver finds no
// entry for them and returns.
void patcher_dropnotices(void* subject) {
    std::lock_guard hold(s_lock);
    s_waiting.erase(subject);
}

// Whether telling it once is enough, however often it waits.
static bool folds(symbol* what) {
    // Other messages are queued every time. A "varname_unset" and a "varname_set" each change the
    // table of names, so none of them may be left out.
    return what == "redraw"_sym || what == "watchpoint_gotmessage"_sym;
}

static void notify(void* patcher, symbol* what, void* subject,
                   void (*worker)(_jpatcher* x, symbol* what, void* subject)) {
    if (!patcher || !what || !subject)
        return;
    // On the main thread the worker has finished when this returns. Such a notice can therefore
    // overtake one that another thread queued earlier.
    if (systhread_ismainthread())
        return worker((_jpatcher*)patcher, what, subject);
    atom atoms[2];
    {
        std::lock_guard hold(s_lock);
        // If the same message already waits for this subject, its deferred call is on the way too,
        // and one delivery serves both. Symbols are unique, so comparing pointers is enough.
        if (folds(what))
            for (auto [from, to] = s_waiting.equal_range(subject); from != to; ++from)
                if (from->second.what == what)
                    return;
        atom_setlong(atoms, (long)subject);
        atom_setlong(atoms + 1, ++s_notices);
        // The entry has to be there before the call is deferred. Otherwise the main thread could
        // run deliver first, find nothing and lose the notice.
        s_waiting.insert({subject, {s_notices, worker, what}});
    }
    defer(patcher, (method)deliver, what, 2, atoms);
}

// Both parts must hold: a patcher whose name merely begins with the prefix but that has a file
// doesn't count.
static bool untitled(_jpatcher* x) {
    const char* prefix = jwind_getuntitledprefix();
    return (!x->filename || x->filename == ps_) && x->name && x->name != ps_ &&
           !strncmp(x->name->name, prefix, strlen(prefix));
}

void jpatcher_patchernotify(void* patcher, symbol* what) {
    auto* x = (_jpatcher*)patcher;
    notify(x, what, x, dopatchernotify);
    if (!x)
        return;
    // The snapshot list still exists at this point, as jpatcher_free releases it long after it
    // sends "free".
    if (what == "free"_sym && untitled(x))
        snapshotlist_deleteallsnapshots(jpatcher_get_snapshotlist(x));
}

void jpatcher_boxnotify(void* patcher, void* box, symbol* what) {
    notify(patcher, what, box,
           [](_jpatcher* x, symbol* what, void* box) { doboxnotify(x, what, (_jbox*)box); });
}

void jpatcher_linenotify(void* patcher, void* line, symbol* what) {
    notify(patcher, what, line, dolinenotify);
}

void jpatcher_viewnotify(void*, void*, symbol*) {
}

// Asks for the load context once in each construction and keeps the answer in two bits: one says
// that it is known, the other holds it. Later calls get the first answer even if the contexts have
// changed since. Outside a construction the answer is 0.
long jpatcher_is_tlp_loading(void* patcher) {
    auto* x = (_jpatcher*)patcher;
    if (!x || !(x->constructing & CONSTRUCTING))
        return 0;
    if (!(x->constructing & CONSTRUCTING_LOAD_KNOWN)) {
        if (jpatcher_loading_eventcontext())
            x->constructing |= CONSTRUCTING_LOAD;
        x->constructing |= CONSTRUCTING_LOAD_KNOWN;
    }
    return (x->constructing & CONSTRUCTING_LOAD) != 0;
}

// Marks of one view's selection in the others.

static _linklist* s_dragtinges; // views, each followed by what its "tinge" answered

// Shows the selection of one view in the unlocked views of the other mode. If the view shows
// patching, an unlocked presentation view is told, while a locked one and a second patching view
// are not. With keep, the caller gets a list for fadetinges; otherwise the result is null.
static _linklist* checktinge(_jpatcher* x, void* view, bool keep) {
    const char shown = patcherview_get_presentation(view);
    std::vector<void*> others;
    // The views are gathered first, so that the walk over the list is finished before code of
    // another view runs.
    for (const linklistelem* e = x->views->head; e; e = e->next)
        if (e->thing && e->thing != view && !patcherview_get_locked(e->thing) &&
            patcherview_get_presentation(e->thing) != shown)
            others.push_back(e->thing);
    long count = 0;
    atom* atoms = nullptr;
    if (others.empty() || object_attr_getvalueof(view, "selectedboxes"_sym, &count, &atoms) ||
        count <= 0) {
        sysmem_freeptr(atoms);
        return nullptr;
    }
    _linklist* list = keep ? linklist_new() : nullptr;
    if (list)
        linklist_flags(list, KFLAG_DATA);
    for (void* other : others) {
        void* tinge =
            object_method(other, "tinge"_sym, count, atoms, nullptr, nullptr, nullptr, (long)keep);
        // The list is also null when it couldn't be made. The views are still told, but nothing is
        // left to fade.
        if (list) {
            linklist_append(list, other);
            linklist_append(list, tinge);
        }
    }
    sysmem_freeptr(atoms);
    return list;
}

// A view may have been closed since.
static void fadetinges(_jpatcher* x, _linklist* list) {
    if (!list)
        return;
    // Takes two entries at a time, a view and its tinge. A closed view is recognized by its
    // address alone, without touching it.
    for (const linklistelem* e = list->head; e && e->next; e = e->next->next)
        if (linklist_objptr2index(x->views, e->thing) >= 0)
            object_method(e->thing, "fadetinge"_sym, e->next->thing, -1L);
    linklist_chuck(list);
}

// During a drag the selection may change many times, so its marks wait until "enddrag". Moving
// boxes is different: those marks are kept from "startmoveboxes" to "endmoveboxes" and then faded.
static void hear_view(_jpatcher* x, symbol* message, void* view, void* data) {
    if (message == "attr_modified"_sym) {
        if (!x->dragging && data && object_method(data, "getname"_sym) == "selectedboxes"_sym)
            checktinge(x, view, false);
    } else if (message == "startdrag"_sym) {
        x->dragging = 1;
    } else if (message == "enddrag"_sym) {
        x->dragging = 0;
        checktinge(x, view, false);
    } else if (message == "startmoveboxes"_sym) {
        if (s_dragtinges)
            linklist_chuck(s_dragtinges);
        s_dragtinges = checktinge(x, view, true);
    } else if (message == "endmoveboxes"_sym) {
        // The shared pointer is emptied before any view is called.
        fadetinges(x, std::exchange(s_dragtinges, nullptr));
    }
}

// Defaults that the user changes.

static void update_default(void* x, const t_defaultvaluechange* change) {
    // The class has to match exactly, and the attribute must exist before it can be asked for its
    // "defaultname".
    if (object_classname(x) == change->classname && object_attr_get(x, change->attrname) &&
        object_attr_get(object_attr_get(x, change->attrname), "defaultname"_sym))
        defaults_setdefaultvalue(x, (t_defaultvaluechange*)change);
}

void jpatcher_box_updatedefaultvalue(t_defaultvaluechange* change, _jbox* box) {
    update_default(box, change);
}

// What follows a default doesn't become the patcher's own.
template <class Update> static bool update_patcher(_jpatcher* x, Update update) {
    const WalkedPatcher walked(x);
    // Setting attributes may change this mark, so its former value is put back afterwards. False
    // tells the caller that the patcher is gone and its boxes must not be walked.
    const auto localstyle = x->localstyle;
    update();
    if (!walked.there())
        return false;
    x->localstyle = localstyle;
    return true;
}

static void hear_defaults(_jpatcher* x, symbol* message, void* sender, void* data) {
    void* own = nullptr;
    object_obex_lookup(x, "defaults"_sym, &own);
    void* prototypes = nullptr; // made from both
    // The combined prototypes are stale after a change on either side, so they go even if the
    // change itself is ignored below. They leave the patcher before they are freed, so no lookup
    // can find them half gone.
    if (!object_obex_lookup(x, "overriddenprototypes"_sym, &prototypes) && prototypes) {
        object_obex_chuck(x, "overriddenprototypes"_sym);
        object_free(prototypes);
    }
    // From here on, own means defaults that are nearer to the patcher than the sender. A change in
    // the patcher's own defaults has none above it.
    if (own == sender)
        own = nullptr;
    if (message == "defaultupdatetransaction"_sym) {
        if (own || !update_patcher(x, [=] { defaults_update_transaction_object_apply(sender, x); }))
            return;
        jpatcher_iterate(
            x,
            (method) + [](void* sender, void* box) -> long {
                defaults_update_transaction_object_apply(sender, box);
                return 0;
            },
            sender, PI_WANTBOX, nullptr);
        return;
    }
    auto* change = (t_defaultvaluechange*)data;
    // One change is held back only if the nearer defaults set that same attribute of that class.
    // Others pass through to the patcher and its boxes.
    if (!change || (own && defaults_class_attr_get(own, change->classname, change->attrname)))
        return; // the nearer default holds
    if (!update_patcher(x, [=] { update_default(x, change); }))
        return;
    jpatcher_iterate(
        x,
        (method) + [](t_defaultvaluechange* change, _jbox* box) -> long {
            jpatcher_box_updatedefaultvalue(change, box);
            return 0;
        },
        change, PI_WANTBOX, nullptr);
}

// Reached because attach_defaults attaches the patcher to itself.
static void hear_itself(_jpatcher* x, symbol* message, void* data) {
    if (message == "patcherattrchange"_sym) {
        auto* name = (symbol*)data;
        if (object_attr_isstyleattr(x, name))
            jpatcher_style_attrchanged(x, name);
        if (name == "enabletransparentbgwithtitlebar"_sym)
            jpatcher_patchernotify(x, "bgcolor"_sym);
        jpatcher_redraw(x);
    } else if (message == "attr_modified"_sym && data &&
               object_method(data, "getname"_sym) == "title"_sym) {
        if (void* view = jpatcher_get_firstview(x))
            object_method(view, "commandupdate"_sym);
    }
}

static bool listens(const _jpatcher* x, void* listener) {
    return x->boxlisteners && linklist_objptr2index(x->boxlisteners, listener) >= 0;
}

// The first branch that fits handles the message, so the order counts. A "free" that isn't about
// the project falls through to the listeners, and views are heard only when there are two or more.
void* jpatcher_notify(_jpatcher* x, symbol*, symbol* message, void* sender, void* data) {
    if (sender == x) {
        hear_itself(x, message, data);
    } else if (message == "defaultvaluechanged"_sym || message == "defaultupdatetransaction"_sym) {
        hear_defaults(x, message, sender, data);
    } else if (message == "free"_sym && patcher_losesproject(x, sender)) {
        return nullptr;
    } else if (message == "free"_sym && listens(x, sender)) {
        // For a listener that was added twice, the loop runs twice. The second removal also
        // detaches it and frees the empty list, after which listens answers false.
        while (listens(x, sender)) // it may have been added more than once
            jpatcher_removeboxlistener(x, sender);
    } else if (message == "param_valuechanged"_sym) {
        if (data == (void*)1)
            snapshotlist_devalidate_snapshot(jpatcher_get_snapshotlist(x));
    } else if (x->views && x->views->count >= 2 && linklist_objptr2index(x->views, sender) >= 0) {
        hear_view(x, message, sender, data);
    }
    return nullptr;
}

// Redrawing.

void jpatcher_doredraw(_jpatcher* x) {
    jpatcher_patchernotify(x, "redraw"_sym);
}

void jpatcher_redraw(void* patcher) {
    jpatcher_patchernotify(patcher, "redraw"_sym);
}

void jbox_boxnotifyredrawifspooled(_jbox* box) {
    // The level is read and cleared in one step, so a mark that another thread sets in between
    // isn't lost but counts for the next time.
    const int8_t level = std::atomic_ref(box->redrawlevel).exchange(0);
    if (!level)
        return;
    editorlog_redrawn(box);
    // The lowest bit decides: levels 1 and 3 send "redrawcontents", level 2 sends "redraw".
    jpatcher_boxnotify(box->patcher, box, level & 1 ? "redrawcontents"_sym : "redraw"_sym);
}

void jpatcher_redrawpendingnow(void* patcher) {
    auto* x = (_jpatcher*)patcher;
    if (!x || !x->boxes)
        return;
    const WalkedPatcher walked(x);
    const auto redraw = [&](_jbox* box) {
        jbox_boxnotifyredrawifspooled(box);
        return walked.there();
    };
    // If the marked boxes can't be taken from the set, all boxes are asked. Those without a mark
    // have level 0 and return at once.
    if (!x->markedboxes->take(redraw))
        linklist_funall(x->boxes, (method)jbox_boxnotifyredrawifspooled, nullptr);
}

// The marks stay until somebody sees the boxes.
void jpatcher_redrawqfn(_jpatcher* x) {
    if (jpatcher_hasvisibleview(x))
        jpatcher_redrawpendingnow(x);
}

// Many changes at once.

void jpatcher_beginbulkupdate(void* patcher) {
    auto* x = (_jpatcher*)patcher;
    auto& levels = record_of<movedboxes>(x).levels;
    if (!std::exchange(x->bulkupdate, 1))
        levels.clear();
    levels.emplace_back();
}

void jpatcher_finishbulkupdate(void* patcher) {
    auto* x = (_jpatcher*)patcher;
    std::vector<symbol*> moved;
    if (auto& levels = record_of<movedboxes>(x).levels; !levels.empty()) {
        // The list leaves the record before the cords are updated, so boxes that move meanwhile
        // aren't added to the one in use.
        moved.swap(levels.back());
        levels.pop_back();
    }
    jpatchline_updateatboxes(x, moved);
    x->bulkupdate = 0;
}

static void notify_views(void* patcher, void* view, symbol* what) {
    if (view)
        object_notify(view, what, nullptr);
    else
        each_view((_jpatcher*)patcher, [=](void* v) { object_notify(v, what, nullptr); });
}

void jpatcher_notifybegintransaction(void* patcher, void* view) {
    notify_views(patcher, view, "begintransaction"_sym);
}

void jpatcher_notifyendtransaction(void* patcher, void* view) {
    // The views hear that the edit has ended before the transaction is closed.
    jpatcher_patchernotify(patcher, "editended"_sym);
    notify_views(patcher, view, "endtransaction"_sym);
}

// Listeners. The patcher attaches to them, so that it hears when they go.

void jpatcher_addboxlistener(void* patcher, void* listener) {
    auto* x = (_jpatcher*)patcher;
    if (!x || !listener)
        return;
    if (!x->boxlisteners) {
        if (!(x->boxlisteners = linklist_new()))
            return;
        // The list only refers to the listeners and never frees them.
        linklist_flags(x->boxlisteners, KFLAG_REF);
    }
    // Duplicates are kept, so each call needs its own jpatcher_removeboxlistener.
    linklist_append(x->boxlisteners, listener);
    object_attach_byptr_register(x, listener, "nobox"_sym);
}

void jpatcher_removeboxlistener(void* patcher, void* listener) {
    auto* x = (_jpatcher*)patcher;
    if (!x || !listens(x, listener))
        return;
    linklist_chuckobject(x->boxlisteners, listener);
    // The patcher stays attached while another entry for the same listener remains. Detaching
    // earlier would hide the listener's end and leave a dangling pointer in the list.
    if (!listens(x, listener))
        object_detach_byptr(x, listener);
    if (!linklist_getsize(x->boxlisteners))
        linklist_chuck(std::exchange(x->boxlisteners, nullptr));
}

void jpatcher_notifypreview(void* patcher, void* value) {
    // Only the outermost patcher starts this. The walk goes deep and reaches the objects inside
    // subpatchers by itself.
    if (!patcher || jpatcher_getparentpatcher(patcher))
        return;
    jpatcher_iterate(
        patcher,
        (method) + [](void* value, void* x) -> long {
            if (method preview = zgetfn(x, "notifypreview"_sym))
                preview(x, value);
            return 0;
        },
        value, PI_DEEP | PI_REQUIREFIRSTIN, nullptr);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

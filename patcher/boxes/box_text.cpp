// How a box's text follows its atoms, how it asks to be redrawn, and its names and switches.
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/box.h"
#include "patcher/editing/editorlog.h"
#include "patcher/markedboxes.h"
#include "patcher/names/freenames.h"
#include "patcher/patcher.h"
#include "patcher/stack.h"
#include "zub/atom.h"
#include "zub/atomtext.h"
#include "zub/class.h"
#include "zub/clock.h"
#include "zub/legacy.h"
#include "zub/linklist.h"
#include "zub/nametab.h"
#include "zub/object_attr.h"
#include "zub/post.h"
#include "zub/qelem.h"
#include "zub/sysmem.h"
#include "zub/systhread.h"
#include "zub/typedmess.h"

#include <atomic>
#include <mutex>
#include <string>
#include <unordered_map>
#include <utility>

// --- Text

// The newest texts that other threads made. The main thread hands them to the textfields, whose old
// texts it may be measuring or drawing right now.
static std::mutex s_lock; // guards the texts
// Boxes are known here only by their address, so an entry left behind by a freed box could be
// taken for that of a later box at the same place. The map is made with new and isn't deleted, so
// threads that still run at exit don't find it destroyed.
static auto& s_texts = *new std::unordered_map<_jbox*, std::string>;

// Discards a text that still waits. Without an entry it does nothing, and a hand_over that is
// already deferred then finds nothing and sends nothing.
void jbox_dropnewtext(_jbox* x) {
    std::lock_guard hold(s_lock);
    s_texts.erase(x);
}

// Runs on the main thread, deferred by update_textfield. The entry leaves the map under the lock,
// but "settext" is sent without it: a receiver that comes back into this file would otherwise lock
// the same mutex twice. The extracted entry keeps the text alive until the call returns.
static void hand_over(_jbox* x) {
    std::unique_lock hold(s_lock);
    const auto waiting = s_texts.extract(x);
    hold.unlock();
    if (!waiting.empty())
        object_method(x, "settext"_sym, waiting.mapped().c_str());
}

// Whether it is the first that waits.
static bool keep_text(_jbox* x, const char* text) {
    std::lock_guard hold(s_lock);
    // True only when an entry was made, false when one was replaced. If another thread changes a
    // box three times before the main thread gets to it, one hand_over is deferred, and it
    // delivers the third text.
    return s_texts.insert_or_assign(x, text).second;
}

// Turns the atoms into text under the lock that the caller chose, then delivers it: at once on the
// main thread, through s_texts and hand_over from any other. With `lock` zero nothing is locked,
// even if a mutex is given, and the caller must see to it that the atoms stay as they are
// meanwhile.
static void update_textfield(_jbox* x, long lock, void* mutex, long numbers) {
    if (!x->text)
        return;
    const sysmem_handle text = sysmem_newhandle(0);
    if (!text)
        return;
    const bool now = systhread_ismainthread();
    critical_region* region = nullptr;
    if (lock && mutex) {
        systhread_mutex_lock((systhread_mutex*)mutex);
    } else if (lock) {
        // A box that belongs to a scheduler is guarded by that scheduler's own region.
        if (scheduler* s = scheduler_fromobject(x))
            region = scheduler_get_timer_critical(s);
        critical_enter(region); // null: the global one
    }
    long size = 0;
    const long flags = numbers | (x->newobjtext ? ATOMTEXT_PLAIN_COMMA | ATOMTEXT_PLAIN_SEMI : 0);
    // Both calls answer 0 when they succeed. The terminator is needed because the handle is read
    // as a C string below. If either call fails, no text is sent.
    const bool done =
        !atombuf_totext_flags(x->text, text, &size, flags) && !sysmem_nullterminatehandle(text);
    // Before another thread can change the atoms: the newest text wins.
    if (now)
        jbox_dropnewtext(x);
    // Kept while the atoms are still locked, so texts enter the map in the order in which the
    // atoms changed. After the unlock, an older text could replace a newer one.
    const bool first = done && !now && keep_text(x, *text);
    if (lock && mutex)
        systhread_mutex_unlock((systhread_mutex*)mutex);
    else if (lock)
        critical_exit(region);
    // Sent only after the lock is given back, so whatever the receivers do doesn't run inside it.
    if (done && now)
        object_method(x, "settext"_sym, *text);
    else if (first && !defer(x, (method)hand_over, nullptr, 0, nullptr))
        jbox_dropnewtext(x); // or the next one would wait for this call
    // The map has its own std::string, so a deferred hand_over doesn't need this handle.
    sysmem_freehandle(text);
}

void jbox_updatetextfield_lock(_jbox* x, long lock, void* mutex) {
    update_textfield(x, lock, mutex, ATOMTEXT_EXACT | ATOMTEXT_SIXDIGITS);
}

// Differs from jbox_updatetextfield only in leaving out ATOMTEXT_SIXDIGITS. It takes no lock
// either.
void jbox_showtypedtext(_jbox* x) {
    update_textfield(x, 0, nullptr, ATOMTEXT_EXACT);
}

void jbox_updatetextfield(_jbox* x) {
    jbox_updatetextfield_lock(x, 0, nullptr);
}

void jbox_updatetextfield_lockmutex(_jbox* x, void* mutex) {
    jbox_updatetextfield_lock(x, 1, mutex);
}

void jbox_updatetextfield_safe(_jbox* x, long lock) {
    jbox_updatetextfield_lock(x, lock, nullptr);
}

// Values other than 1 and 2 count as 0, which also keeps the index into `bits` in range.
void jbox_settextjustification(_jbox* x, long value) {
    x->textjustification = value == 1 || value == 2 ? (int8_t)value : 0;
    if (!x->textfield)
        return;
    // The box counts 0, 1, 2, while the textfield has one bit for each choice, in another order: 0
    // becomes 1, 1 becomes 4 and 2 becomes 2.
    constexpr signed char bits[] = {1, 4, 2};
    const signed char old = object_attr_getchar(x->textfield, "justification"_sym);
    // Only the lowest three bits are exchanged, the higher ones stay. With an old value of 9 and
    // justification 1, 9 & ~7 is 8, and adding 4 gives 12.
    object_attr_setchar(x->textfield, "justification"_sym,
                        (signed char)((old & ~7) + bits[x->textjustification]));
    if (object_attr_getchar(x->textfield, "isediting"_sym))
        object_method(x->textfield, "textchanged"_sym);
}

// --- Redraw

enum { REDRAW_CONTENTS = 1, REDRAW_BOX = 2 };

// Other threads only leave a mark: the queue's function looks for a view that shows the box.
void jbox_redraw_imp(_jbox* x, long level) {
    // Read first, so that repeated redraws don't write to the shared flag again and again.
    if (!g_boxes_redrawn.load(std::memory_order_relaxed))
        g_boxes_redrawn.store(true, std::memory_order_relaxed);
    // The level is a plain field of the box, but several threads may raise it at once.
    const std::atomic_ref mark(x->redrawlevel);
    int8_t before = mark;
    // The level only rises. A failed exchange puts the current value into `before`, and the test
    // runs again: a mark of 1 becomes 2 for REDRAW_BOX, while a mark of 2 stays for
    // REDRAW_CONTENTS.
    while (before < level && !mark.compare_exchange_weak(before, (int8_t)level))
        ;
    _jpatcher* patcher = patcher_of(x);
    // `before` is 0 only for the one thread that raised the level from 0, so a box that is already
    // marked isn't added a second time.
    if (!before && patcher)
        patcher->markedboxes->add(x);
    // The main thread can look for a visible view itself and spare the queue a useless run. The
    // mark stays on the box in either case.
    if (patcher && patcher->redrawqueue &&
        (!systhread_ismainthread() || jpatcher_hasvisibleview(patcher)))
        qelem_set(patcher->redrawqueue);
}

void jbox_redraw(_jbox* x) {
    jbox_redraw_imp(x, REDRAW_BOX);
}

void jbox_redrawcontents(_jbox* x) {
    jbox_redraw_imp(x, REDRAW_CONTENTS);
}

void jbox_redrawifpeer(_jbox* other, _jbox* x) {
    if (other != x && object_class(other) == object_class(x))
        jbox_redraw(other);
}

// Calls jbox_redrawifpeer for the boxes of the patcher, with x as second argument, which redraws
// those of x's class except x itself.
void jbox_redrawpeers(_jbox* x) {
    _jpatcher* patcher = patcher_of(x);
    if (patcher && !patcher->freeing && patcher->boxes)
        linklist_funall(patcher->boxes, (method)jbox_redrawifpeer, x);
}

long jpatcher_hasvisibleview(void* patcher) {
    auto* p = (_jpatcher*)patcher;
    // A patcher shown in a bpatcher is visible through the patcher around it, so this climbs until
    // it reaches one that isn't in a bpatcher. For a bpatcher within a bpatcher, the count of the
    // outermost of the three patchers decides.
    while (p && p->box && isbpatcher(p->box))
        p = patcher_of(p->box);
    if (!p)
        return 0;
    // These messages only report a count that doesn't fit. The answer still follows the count, and
    // a negative one means no.
    if (p->visibleviews < 0)
        error("patcher visviews negative");
    else if (p->visibleviews > 0 && (!p->views || !p->views->count))
        error("patcher visviews positive, but no views");
    return p->visibleviews > 0;
}

void jbox_getdrawparams(_jbox* x, void*, _jboxdrawparams* params) {
    const _jpatcher* p = patcher_of(x);
    // Without a patcher the parameters stay as the caller left them.
    if (!params || !p)
        return;
    *params = {(float)p->inletheight,  (float)p->inletoffset,
               (float)p->outletheight, (float)p->outletoffset,
               (float)p->cornersize,   x->drawborder == 1 ? (float)p->bordersize : 0,
               p->bordercolor,         p->boxfillcolor};
}

// --- Names and switches

void jbox_grabfocus(_jbox* x) {
    atom box;
    atom_setobj(&box, x);
    object_method_typed(x->patcher, "grabfocus"_sym, 1, &box, nullptr);
}

// Null means no name, which is ps_. A name that another box in the patcher holds is exchanged for
// a free numbered one, and the patcher notes the change from the wanted name to the given one.
void jbox_setname(_jbox* x, symbol* name) {
    if (!name)
        name = ps_;
    if (name == x->varname)
        return;
    void* patcher = x->patcher;
    if (const _jbox* holder = name == ps_ ? nullptr : jpatcher_getnamedbox(patcher, name);
        holder && holder != x) {
        symbol* const free = name_numberedbox(patcher, name_withoutnumber(name->name), x);
        if (jpatcher_getnamedbox(patcher, free) == x)
            return; // it has such a name already
        jpatcher_appendnamechange(patcher, name, free);
        name = free;
    }
    // The old name is announced while the box still has it and the new one after it is set, so
    // listeners can read the matching name from the box both times.
    if (x->varname && x->varname != ps_)
        jpatcher_boxnotify(patcher, x, "varname_unset"_sym);
    x->varname = name;
    jpatcher_boxnotify(patcher, x, "varname_set"_sym);
}

void jbox_setbackground(_jbox* x, long on) {
    if (x->background == (on != 0))
        return;
    x->background = on != 0;
    if (!layers_come_late((const _jpatcher*)x->patcher))
        jbox_sendtoback(x);
    jpatcher_boxnotify(x->patcher, x, "background"_sym);
}

void jbox_setignoreclick(_jbox* x, long on) {
    // Listeners hear of this even when nothing changes. "annotation" is left alone only when the
    // box neither ignored clicks before nor does so now.
    const long before = std::exchange(x->ignoreclick, (int8_t)(on != 0));
    jpatcher_boxnotify(x->patcher, x, "ignoreclick"_sym);
    if (on || before)
        object_attr_setdisabled(x, "annotation"_sym, on != 0);
}

// The object inside the box if it has one, otherwise the box itself seen as an object.
object* jbox_getobject(_jbox* x) {
    return x->firstin ? x->firstin : &x->header;
}

// The name by which the object asks for help, or null when it doesn't know of such names.
static symbol* help_name(object* x) {
    const method helpname = zgetfn(x, "helpname"_sym);
    if (!helpname)
        return nullptr;
    char text[512] = ""; // what callers of "helpname" provide
    helpname(x, text);
    // Keeps gensym within the buffer if the method filled it to the last byte.
    text[sizeof(text) - 1] = 0;
    return gensym(text);
}

symbol* jbox_getdescription(_jbox* x) {
    object* shown = jbox_getobject(x);
    symbol* const classname = object_classname(shown);
    symbol* name = classname;
    if (classname == "jpatcher"_sym) {
        const auto* inside = (_jpatcher*)shown;
        const char* kind = object_classname(x) == "bpatcher"_sym ? "bpatcher - " : "patcher - ";
        // The file's name comes first, then the patcher's own. With neither, the description is
        // just the "patcher - " or "bpatcher - " part.
        symbol* file =
            inside->filename && inside->filename != ps_ ? inside->filename : inside->name;
        return gensym((std::string(kind) + (file ? file->name : "")).c_str());
    }
    if (classname == "jbogus"_sym) {
        symbol* missing = help_name(shown);
        return missing && missing != ps_ ? missing : classname;
    }
    // When several names lead to one class, the class name doesn't tell which of them the box
    // stands for. The object's help name is asked first, and the first atom of the text counts
    // only if the object has no "helpname" method.
    if (nametab_objectcount(classname->name) >= 2) {
        atom first;
        if (symbol* help = help_name(shown))
            name = help != ps_ ? help : name;
        else if (x->text && !atombuf_firstatom(x->text, &first))
            name = atom_getsym(&first);
    }
    return name;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

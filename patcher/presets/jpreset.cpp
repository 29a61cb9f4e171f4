/*
 * Runs a box whose numbered slots hold the states of other objects, either in the box itself or in
 * a separate storage object that takes over once it is named and found. Store, clear and recall
 * ask for that storage first and then take one of the two paths. Store and clear messages are
 * deferred to the main thread, while a recall runs on the calling thread, guarded by busy, byhand
 * and next under the patcher's SchedulerRegion. The mouse handlers call the same functions, but
 * wrap store and clear in a SlotEdit so that they can be undone.
 */
#include "patcher/presets/jpreset.h"

#include "kernel/attributes/attributetable.h"
#include "kernel/checks.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/watch.h"
#include "patcher/boxes/box.h"
#include "patcher/boxes/boxclass.h"
#include "patcher/editedmark.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "patcher/presets/collecting.h"
#include "patcher/presets/presetedits.h"
#include "patcher/startupclasses.h"
#include "patcher/views/obtrusiveerrors.h"
#include "system/schedulerregion.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/holdshared.h"
#include "zub/keys.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/outlet.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/stringutil.h"
#include "zub/style.h"
#include "zub/sysmem.h"
#include "zub/systhread.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <utility>

static zubclass* s_class;

// --- A storage object that keeps the slots instead

static void leave_storage(jpreset* x) {
    presetdata& d = *x->data;
    // The pointer is nulled before the detach call runs, so a notification that arrives during it
    // no longer finds a storage here.
    if (d.storage)
        object_detach_byptr(x, std::exchange(d.storage, nullptr));
    d.storedthere.clear();
}

// Rebuilds the cache that is_stored reads. The storage must be set. Used slots 2 and 5 give a
// vector of six entries in which 2 and 5 are true.
static void read_usedslots(presetdata& d) {
    long count = 0;
    atom* atoms = nullptr;
    d.storedthere.clear();
    // A nonzero result or a null array leaves the cache empty, and then every slot counts as
    // empty.
    if (!object_method(d.storage, "usedslotlist"_sym, &count, &atoms) && atoms)
        for (long i = 0; i < count; ++i)
            if (const long n = atom_getlong(atoms + i); n > 0 && n <= most_slots) {
                // Entry n needs a size of n + 1. The maximum keeps the vector from shrinking when
                // numbers come out of order: 5 and then 2 stays at six entries.
                d.storedthere.resize(std::max(d.storedthere.size(), (size_t)n + 1));
                d.storedthere[(size_t)n] = true;
            }
    // The array becomes ours to free, also when the call failed or the list was empty.
    sysmem_freeptr(atoms);
}

// The storage, when the box names one that exists. The main thread looks for it.
object* jpreset_getstorage(jpreset* x) {
    presetdata& d = *x->data;
    // Off the main thread a storage that has not been found yet gives null, so the caller goes on
    // with the box's own slots.
    if (d.storagename == ps_ || d.storage || !systhread_ismainthread())
        return d.storage;
    _jbox* const box = jpatcher_resolvebox(patcher_of(&x->box), d.storagename, nullptr);
    if (!box || box->bogus) // a placeholder keeps nothing
        return nullptr;
    d.storage = (object*)jbox_get_object(box);
    // Attaching lets jpreset_notify hear when the storage is freed or one of its slots changes.
    // The cache is filled at once, because is_stored never asks the storage itself.
    object_attach_byptr_register(x, d.storage, "box"_sym);
    read_usedslots(d);
    return d.storage;
}

static void tell_storage(object* storage, symbol* message, long slot) {
    atom a;
    atom_setlong(&a, slot);
    // The comparison doubles as the argument count: slot 3 sends one number, while -1 from
    // clearing everything sends the bare message.
    object_method_typed(storage, message, slot > 0, &a, nullptr);
}

static long s_naming; // presets that name one

static void name_storage(jpreset* x, symbol* name) {
    // Adds the difference of two truths: from no name to a name is 1, from one name to another 0,
    // and back to no name -1. The count stays right as long as names change nowhere but here.
    s_naming += (name != ps_) - (x->data->storagename != ps_);
    x->data->storagename = name;
}

static void attach_storage(jpreset* x, symbol* name, long, atom*) {
    // The old storage has to go first, since jpreset_getstorage returns one that is set without
    // comparing it with the name.
    leave_storage(x);
    name_storage(x, name);
    jpreset_getstorage(x);
    jbox_redraw(&x->box);
}

static symbol* get_storagename(jpreset* x) {
    return x->data ? x->data->storagename : ps_;
}

// A plug-in brings storages. Without it nobody needs to know of them, unless a patcher names one.
static long hides_storagename(void*, void*, long* count, atom** atoms) {
    return give_atoms(1, count, atoms, [](atom* a) {
        // Hidden means 1, and that takes both: no box names a storage, and the class is not
        // loaded.
        atom_setlong(a, !s_naming && !class_getifloaded("box"_sym, "pattrstorage"_sym));
    });
}

static long set_storagename(jpreset* x, void*, long count, atom* atoms) {
    symbol* const name = count > 0 ? atom_getsym(atoms) : ps_;
    name_storage(x, name); // so that it is saved in any case
    // Until the deferred call runs, an old storage stays attached although the name is already the
    // new one.
    defer_low(x, (method)attach_storage, name, 0, nullptr);
    return KERR_NONE;
}

// Names live in a storage alone. An empty name is turned into null as well, so callers have a
// single case to test.
symbol* jpreset_slotname(const jpreset* x, long slot) {
    object* const storage = x->data->storage;
    auto* const name =
        storage ? (symbol*)object_method(storage, "slotname_get"_sym, slot) : nullptr;
    return name && name != ps_ ? name : nullptr;
}

// --- Slots

static bool is_stored(const jpreset* x, long n) {
    const presetdata& d = *x->data;
    // With a storage this is as fresh as the last read_usedslots. The size check answers for slots
    // past the end: with six entries, slot 9 is not stored.
    return d.storage ? n > 0 && (size_t)n < d.storedthere.size() && d.storedthere[(size_t)n]
                     : d.slots.get(n) != nullptr;
}

presetstate jpreset_getstate(const jpreset* x, long slot) {
    main_thread_only();
    const presetdata& d = *x->data;
    // An empty slot shows as pressed while a shift-click is waiting to store into it, and
    // otherwise as empty.
    if (!is_stored(x, slot))
        return d.storing && slot == d.pressed ? PRESET_PRESSED : PRESET_EMPTY;
    // Pressed wins over current, so a slot that is both is drawn as pressed until the mouse goes
    // up.
    return slot == d.pressed ? PRESET_PRESSED : slot == d.current ? PRESET_CURRENT : PRESET_STORED;
}

bool jpreset_isbusy(jpreset* x) {
    const SchedulerRegion region(x->box.patcher);
    return x->data->busy;
}

// 0 stands for the current slot. 0 when there is no such one.
static long slot_meant(jpreset* x, long n) {
    presetdata& d = *x->data;
    if (n)
        return n > 0 && n <= most_slots ? n : 0;
    // This has a lasting effect: in a new box, storing to 0 makes slot 1 the current one and then
    // fills it.
    if (!d.current)
        d.current = 1;
    return d.current;
}

static void store(jpreset* x, long n) {
    presetdata& d = *x->data;
    // The refusals are tested before slot_meant, which may change the current slot. A refused
    // store therefore leaves it as it was.
    n = jpreset_isbusy(x) || shared_isheld(&d.held) ? 0 : slot_meant(x, n);
    if (!n)
        return;
    if (object* const storage = jpreset_getstorage(x)) {
        // The box drops its own copy, which would otherwise turn up again, out of date, once the
        // storage is gone.
        d.slots.clear(n);
        tell_storage(storage, "store"_sym, n);
        // Read again here, so that is_stored and the drawing are right without waiting for a
        // notification.
        read_usedslots(d);
    } else {
        // Collecting asks other objects for their states, and that may end with this box being
        // freed. After that neither x nor d may be touched.
        const ObjectWatch there(x);
        const auto content = std::make_shared<presetcontent>();
        collect_states(x, *content);
        if (!there.x)
            return;
        // The old content has to be fetched before set replaces it, as addPacked takes from it
        // what it can add to the new one.
        const presetslot before = d.slots.get(n);
        const bool packed = before && d.slots.addPacked(*content, *before);
        d.slots.set(n, content);
        // Clicks pass through here too; jpreset_mouseup takes the number out again.
        d.told.insert(n);
        patcher_changedbymessage(patcher_of(&x->box), &x->box);
        // The assignment inside the condition remembers that the notice was given.
        // leaves_controls_out is asked when nothing was packed, and no more once the notice has
        // appeared.
        if (!d.toldleftout && (d.toldleftout = packed || leaves_controls_out(x, *content)))
            jpatcher_notice(x->box.patcher, x,
                            str_tr("Controls in other patchers aren't saved with this preset. Put "
                                   "one into their patcher to keep them."));
    }
    object_notify(x, "modified"_sym, nullptr);
    jbox_redraw(&x->box);
}

static void clear(jpreset* x, long n) {
    presetdata& d = *x->data;
    // -1 means all slots and must not reach slot_meant, which would turn it into 0 and end the
    // call. With current at 4, a 0 clears slot 4.
    if (jpreset_isbusy(x) || shared_isheld(&d.held) || (n != -1 && !(n = slot_meant(x, n))))
        return;
    if (object* const storage = jpreset_getstorage(x)) {
        d.slots.clear(n);
        tell_storage(storage, "delete"_sym, n);
        read_usedslots(d);
    } else {
        bool stored = false;
        // Runs from 1 to the count for -1, and over the single slot n otherwise. What was stored
        // has to be noted before the clear, and clearing empty slots does not mark the patcher as
        // changed.
        for (long i = n == -1 ? 1 : n; i <= (n == -1 ? d.slots.count() : n); ++i) {
            d.told.insert(i);
            stored |= d.slots.get(i) != nullptr;
        }
        d.slots.clear(n);
        if (stored)
            patcher_changedbymessage(patcher_of(&x->box), &x->box);
    }
    // With no current slot, a bang that follows recalls nothing.
    if (n == -1 || n == d.current)
        d.current = 0;
    object_notify(x, "modified"_sym, nullptr);
    jbox_redraw(&x->box);
}

// What a slot brings back may ask for another one, which is refused. A clock may do so in the
// meantime: its slot comes next, as both at once would leave the controls between them.
static bool begin_recall(jpreset* x, long n) {
    presetdata& d = *x->data;
    const bool byhand = systhread_ismainthread();
    // Testing and setting busy under one region keeps two threads from both starting a recall.
    const SchedulerRegion region(x->box.patcher);
    if (d.busy) {
        // A request is kept when it comes from another thread during a recall on the main thread.
        // There is one place for it, so a 3 followed by a 5 leaves 5; other requests made
        // meanwhile are dropped.
        if (d.byhand && !byhand)
            d.next = n;
        return false;
    }
    d.busy = true;
    d.byhand = byhand;
    d.next = 0; // this one is newer
    return true;
}

static void jpreset_int(jpreset* x, long n);

static void recall_next(jpreset* x) {
    // Taken out under the region but used after it has been left, since jpreset_int starts a
    // recall of its own and sends to an outlet.
    long next = 0;
    {
        const SchedulerRegion region(x->box.patcher);
        if (!x->data->busy) // else whoever is at it sends that one on
            next = std::exchange(x->data->next, 0);
    }
    if (next)
        jpreset_int(x, next);
}

// The next one waits for its turn: a fast clock may ask for others as long as slots come back.
static void end_recall(jpreset* x, long n) {
    bool more = false;
    {
        const SchedulerRegion region(x->box.patcher);
        // Both change under one region, with current first: whoever then finds the box free there
        // also finds the new current slot.
        x->data->current = n;
        x->data->busy = false;
        // Looked at but not taken. A newer recall may begin before recall_next runs, and it resets
        // next so that the older request lapses.
        more = x->data->next;
    }
    if (more)
        defer_low(x, (method)recall_next, nullptr, 0, nullptr);
}

// False when the box is gone, or when another slot is being recalled.
static bool recall(jpreset* x, long n) {
    presetdata& d = *x->data;
    // An empty slot counts as success, although nothing happens. Callers that report the number
    // have to test is_stored themselves.
    if (n < 1 || !is_stored(x, n))
        return true;
    const ObjectWatch there(x);
    // On this path busy stays untouched, so the watch is what tells whether the box outlived the
    // message.
    if (object* const storage = jpreset_getstorage(x)) {
        tell_storage(storage, "int"_sym, n);
        if (!there.x)
            return false;
        d.current = n;
    } else {
        if (!begin_recall(x, n))
            return false;
        // False from the slots means that the box is gone, so end_recall must not touch it. A slot
        // emptied in the meantime does go on to end_recall, or busy would stay set and block later
        // recalls.
        if (const presetslot content = d.slots.get(n); content && !d.slots.recall(content))
            return false;
        end_recall(x, n);
    }
    jbox_redraw(&x->box);
    return true;
}

// --- Messages

static void convert(jpreset* x) {
    x->data->slots.convert();
}

static void jpreset_int(jpreset* x, long n) {
    jpreset_getstorage(x); // it knows what is stored
    // The order matters: recall also returns true for an empty slot, whose number would then be
    // sent, and after false the box may no longer exist.
    if (is_stored(x, n) && recall(x, n))
        outlet_int(x->recalled, n);
}

static void jpreset_float(jpreset* x, double n) {
    // The cast cuts the fraction off, so 2.9 recalls slot 2.
    jpreset_int(x, (long)n);
}

static void jpreset_bang(jpreset* x) {
    // Unlike a number, a bang sends nothing from the outlet for recalled slots.
    recall(x, x->data->current);
}

static void jpreset_list(jpreset* x, symbol*, long, atom*) {
    // The values in the list are ignored.
    jpreset_bang(x);
}

// Storing looks at the whole patcher, so it waits for the main thread.
template <void (*work)(jpreset*, long)> static void on_main(jpreset* x, long n) {
    atom a;
    atom_setlong(&a, n);
    // The plus turns the lambda into a plain function pointer, which can be cast to method. That
    // works because it captures nothing: work is a template argument, and the number travels in
    // the atom.
    defer(
        x, (method) + [](jpreset* x, symbol*, long, atom* a) { work(x, atom_getlong(a)); }, nullptr,
        1, &a);
}

static void jpreset_clearall(jpreset* x) {
    // -1 is no slot number; clear takes it for all of them.
    on_main<clear>(x, -1);
}

// Its slots came back with it.
static void jpreset_holdshared(jpreset* x, long held) {
    // Only 2 holds the box, and any other value lets it go. While it is held, store and clear do
    // nothing.
    x->data->held = held == 2;
}

static void jpreset_name(jpreset* x, symbol* name) {
    x->data->name = name;
}

// The template argument picks reading or writing, and the message and its arguments are passed
// along as they came.
template <void (*work)(jpreset*, symbol*, long, atom*)>
static void file_on_main(jpreset* x, symbol* message, long argc, atom* argv) {
    defer(x, (method)work, message, argc, argv);
}

// --- The mouse

static long slot_at(jpreset* x, void* view, _pt point) {
    _rect rect;
    // A nonzero result means that the view has no rectangle for the box, which gives 0, no slot.
    // Otherwise every point belongs to one.
    return jbox_get_rect_for_view(x, view, &rect) ? 0 : jpreset_slotat(x, rect, point);
}

static void jpreset_mousedown(jpreset* x, void* view, _pt point, long modifiers) {
    presetdata& d = *x->data;
    jpreset_getstorage(x); // it knows what is stored, and may be back
    const long slot = slot_at(x, view, point);
    // Forgets a press whose release never came. A context click stops right after this, so its
    // release stores nothing.
    d.storing = false;
    d.pressed = 0;
    d.modifiers = modifiers;
    if (modifiers & MODIFIER_CONTEXTCLICK)
        return;
    // Both keys have to be tested before Shift alone, or Shift and Option together would store
    // instead of clear.
    if (modifiers & MODIFIER_SHIFT && modifiers & MODIFIER_OPTION) {
        {
            // The inner block ends the edit right after the clear, so the comparison with the
            // earlier content is made before anything else happens.
            const SlotEdit edit(x, slot);
            clear(x, slot);
        }
        // clear has listed the slot as changed by a message, which a click is not.
        d.told.erase(slot);
        jbox_storedbyhand(&x->box);
    } else if (modifiers & MODIFIER_SHIFT) {
        // Nothing is stored yet. The slot is drawn as pressed, and the work is done when the mouse
        // goes up.
        d.pressed = slot;
        d.storing = true;
    } else if (is_stored(x, slot)) {
        // Both the recall and the outlet can set off code that frees the box, so the watch is read
        // after the two of them.
        const ObjectWatch there(x);
        if (recall(x, slot))
            outlet_int(x->recalled, slot);
        if (!there.x)
            return;
        d.pressed = slot;
    }
    jbox_redraw(&x->box);
}

static void jpreset_mouseup(jpreset* x, void*, _pt, long) {
    presetdata& d = *x->data;
    d.modifiers = 0;
    // The press and the storing flag are taken away before any work starts, so a second release
    // arriving during it finds nothing to store.
    const long slot = std::exchange(d.pressed, 0);
    const ObjectWatch there(x);
    if (std::exchange(d.storing, false)) {
        {
            const SlotEdit edit(x, slot);
            store(x, slot);
        }
        // The watch is read again before each step, because storing, the undo entry and the outlet
        // may each lead to the box being freed.
        if (there.x)
            d.told.erase(slot);
        // store may have refused, and a slot that is still empty must not become the current one.
        if (there.x && is_stored(x, slot))
            d.current = slot; // all is as it says
        if (there.x)
            jbox_storedbyhand(&x->box);
        if (there.x)
            outlet_int(x->stored, slot);
    }
    if (there.x)
        jbox_redraw(&x->box);
}

static void hover(jpreset* x, long slot, long modifiers) {
    presetdata& d = *x->data;
    // The exchange returns the slot hovered before: going from 3 to 4 counts as a move, while
    // staying on 4 redraws only when the modifier keys change.
    const bool moves = std::exchange(d.hovered, slot) != slot;
    if (moves || d.modifiers != modifiers)
        jbox_redraw(&x->box);
    d.modifiers = modifiers;
    const bool explained = *jbox_get_hintstring(x); // by the patcher's author
    // The caption is sent on a move, not on each mouse event. Slot 0, which means that the mouse
    // has left, hides it.
    if (moves && x->box.patcher && !explained)
        jpatcher_boxnotify(x->box.patcher, x,
                           slot > 0 && jpreset_getstate(x, slot) == PRESET_EMPTY
                               ? "showcaption"_sym
                               : "hidecaption"_sym);
}

static const char* jpreset_getcaption(jpreset*) {
    return str_tr("Shift-click to store");
}

static void jpreset_mousemove(jpreset* x, void* view, _pt point, long modifiers) {
    hover(x, slot_at(x, view, point), modifiers);
}

static void jpreset_mouseleave(jpreset* x, void*, _pt, long) {
    hover(x, 0, 0);
}

// --- Life

static void* jpreset_notify(jpreset* x, symbol* name, symbol* message, void* sender, void* data) {
    presetdata* const d = x->data;
    if (d && message == "free"_sym && sender != x) {
        // Any watched object may be the one going away. If it is the storage, dropping the pointer
        // makes jpreset_getstorage look for the name again when next asked on the main thread.
        d->slots.forget(sender);
        if (sender == d->storage) {
            d->storage = nullptr;
            d->storedthere.clear();
        }
    } else if (d && message == "slot_modified"_sym && sender == d->storage) {
        // Changes that others make in the storage reach the box this way.
        read_usedslots(*d);
        jbox_redraw(&x->box);
    }
    return jbox_notify(&x->box, name, message, sender, data);
}

static void jpreset_assist(jpreset*, void*, long kind, long index, char* text) {
    static constexpr const char* outlets[] = {
        "Connect to Objects to Include in a Preset", "Preset Number When Recalled",
        "Connect to Objects to Exclude From a Preset", "Preset Number When Stored"};
    // The mask keeps the index within the four texts: 5 gives the one at 1. They run from left to
    // right.
    strncpy_zero(text, kind == ASSIST_INLET ? "Store or Recall Presets" : outlets[index & 3], 512);
}

// The line of an old text file: x, y, width, height.
static long jpreset_stdargs(_dictionary* d, symbol*, long argc, atom* argv) {
    // With fewer than four numbers no rectangle is written, but the sizes below still are.
    if (argc >= 4)
        dictionary_appendatoms(d, "patching_rect"_sym, 4, argv);
    dictionary_appendlong(d, "bubblesize"_sym, 8);
    dictionary_appendlong(d, "margin"_sym, 4);
    dictionary_appendlong(d, "spacing"_sym, 2);
    return 0;
}

static void* jpreset_new(symbol*, long argc, atom* argv) {
    auto* const x = (jpreset*)object_alloc(s_class);
    if (!x)
        return nullptr;
    constexpr long flags = boxflag_drawfirstin | boxflag_noborder | boxflag_drawinlast |
                           boxflag_growboth | boxflag_framelayer;
    if (jbox_new(&x->box, flags, argc, argv)) {
        object_free(x);
        return nullptr;
    }
    x->box.firstin = &x->box.header;
    // Needed before the attributes are read further down, as setting the storage name writes into
    // it.
    x->data = new presetdata(patcher_of(&x->box), x);
    // The empty symbol, not null: name_storage would take null for a name and count one too many
    // down.
    x->data->storagename = ps_;
    // Outlets are made from right to left, so this is the last one and include the first, in the
    // order of the texts in jpreset_assist.
    x->stored = intout(x);
    x->exclude = outlet_new(x, "preset");
    x->recalled = intout(x);
    x->include = outlet_new(x, "preset");
    // These defaults come before the dictionary is processed, so that saved values replace them.
    // They match the standard values in add_attributes.
    x->bubblesize = 8;
    x->embed = 1;
    jpreset_adoptcollector(x);
    _dictionary* const d = object_dictionaryarg(argc, argv);
    jbox_processlegacydefaults(x, d, 0);
    attr_dictionary_process(x, d);
    jbox_ready(&x->box);
    return x;
}

static void jpreset_free(jpreset* x) {
    // There is no data when jbox_new failed and jpreset_new gave the box back.
    if (x->data) {
        leave_storage(x);
        // Takes this box out of the count of those that name a storage.
        name_storage(x, ps_);
        x->data->slots.detach();
    }
    jbox_free(&x->box);
    // Deleted after jbox_free, so that a notification during it still finds the data, and nulled
    // first so that none finds it half destroyed.
    delete std::exchange(x->data, nullptr);
}

static void add_attributes(zubclass* c) {
    const attributerow rows[] = {
        {.name = "embed",
         .type = "char",
         .offset = offsetof(jpreset, embed),
         .category = "Behavior",
         .label = "Save Preset in Patcher",
         .style = "onoff",
         .marks = "save basic",
         .standard = "1"},
        {.name = "bubblesize",
         .type = "int32",
         .offset = offsetof(jpreset, bubblesize),
         .category = "Appearance",
         .label = "Slot Size",
         .marks = "save paint",
         .standard = "8"},
        {.name = "pattrstorage",
         .type = "symbol",
         .get = get_value<get_storagename>,
         .set = set_storagename,
         .category = "Behavior",
         .label = "Pattrstorage"},
        {.name = "preset_data",
         .type = "object",
         .flags = ATTR_FLAG_USER_NOSET | ATTR_FLAG_NOGET,
         .set = jpreset_setdata,
         .marks = "invisible"},
    };
    class_addrows(c, rows);
    // There is a lower limit but no upper one: 1 becomes 2, while 500 stays.
    attr_addfilterset_clip(class_attr_get(c, "bubblesize"_sym), 2, 0, 1, 0);
    // Worked out each time it is asked for, so the attribute can appear as soon as the class is
    // loaded or a box names a storage.
    class_attr_addattr(
        c, "pattrstorage"_sym,
        attribute_new("invisible", "char"_sym, 0, (method)hides_storagename, nullptr));
    const struct {
        const char* name;
        const char* label;
        const char* entry;
        long offset;
        const char* legacy;
    } colors[] = {
        {"bgcolor", "Background Color", "bgcolor", offsetof(jpreset, bgcolor), ".94 .94 .94 1."},
        {"textcolor", "Text Color", "textcolor", offsetof(jpreset, textcolor), ".5 .5 .5 1."},
        // The accent colour hardly stands out from the box, or from an empty slot.
        {"stored1", "Stored Color", "patchlinecolor", offsetof(jpreset, stored1),
         ".412 .412 .412 1."},
        {"active1", "Active Color", "color", offsetof(jpreset, active1), ".79 .83 1. 1."},
        {"emptycolor", "Empty Color", "elementcolor", offsetof(jpreset, emptycolor),
         ".83 .83 .83 1."},
    };
    for (const auto& each : colors) {
        class_addstyleattr(c, each.name, each.label, each.entry, each.offset);
        class_attr_addattr_parse(c, each.name, "legacydefault", "float64"_sym, 0, each.legacy);
        class_attr_addattr_parse(c, each.name, "preview", "symbol"_sym, 0,
                                 !strcmp(each.name, "textcolor") ? "text_number" : "rect_fill");
    }
    for (const char* name : {"fontname", "fontsize", "fontface"})
        class_attr_setstyle(c, name);
    // These names are still accepted, but have no field in the box, so setting one changes nothing
    // that is drawn.
    for (const char* name : {"active2", "bordercolor", "circlecolor", "clicked1", "clicked2",
                             "margin", "showtrack", "spacing", "stored2"})
        class_addrow(c, {.name = name,
                         .type = "float64",
                         .get = object_attr_obsolete_getter,
                         .set = object_attr_obsolete_setter,
                         .marks = "invisible obsolete"});
}

void jpreset_initclass() {
    collecting_initclass();
    vpreset_initclass();

    zubclass* const c = boxclass_new<jpreset>("preset", jpreset_new, jpreset_free, "0. 0. 100. 40.",
                                              boxflag_fontattr);
    add_attributes(c);
    class_addmethod(c, (method)jpreset_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)jpreset_float, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)jpreset_bang, "bang", 0);
    class_addmethod(c, (method)jpreset_list, "list", ATYPE_GIMME, 0);
    // Storing and clearing are deferred, whereas the numbers, bang and list above run on the
    // calling thread to keep their timing.
    class_addmethod(c, (method)on_main<store>, "store", ATYPE_LONG, 0);
    class_addmethod(c, (method)on_main<clear>, "clear", ATYPE_LONG, 0);
    class_addmethod(c, (method)jpreset_clearall, "clearall", 0);
    class_addmethod(c, (method)file_on_main<jpreset_doread>, "read", ATYPE_GIMME, 0);
    class_addmethod(c, (method)file_on_main<jpreset_dowrite>, "write", ATYPE_GIMME, 0);
    class_addmethod(c, (method)jpreset_name, "name", ATYPE_DEFSYM, 0);
    class_addmethod(c, (method)convert, "loadbang", 0);
    const messagerow calls[] = {
        {"paint", (method)jpreset_paint},           {"mousedown", (method)jpreset_mousedown},
        {"mouseup", (method)jpreset_mouseup},       {"mousemove", (method)jpreset_mousemove},
        {"mouseleave", (method)jpreset_mouseleave}, {"notify", (method)jpreset_notify},
        {"getcaption", (method)jpreset_getcaption}, {"jsave", (method)jpreset_jsave},
        {"assist", (method)jpreset_assist},         {"stdargs", (method)jpreset_stdargs},
        {"appendtold", (method)jpreset_appendtold}, {"taketold", (method)jpreset_taketold},
        {"holdshared", (method)jpreset_holdshared},
    };
    class_addmessages(c, calls);
    class_register("box"_sym, c);
    // jpreset_new allocates from this, so no box can be made before it is set.
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

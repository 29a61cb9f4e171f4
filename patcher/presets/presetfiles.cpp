// Presets in files: in patchers, in files of their own, and as old text patchers have them.

#include "kernel/checks.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/header.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/editedmark.h"
#include "patcher/editing/editorlog.h"
#include "patcher/fields.h"
#include "patcher/functions.h"
#include "patcher/presets/jpreset.h"
#include "patcher/presets/preset.h"
#include "patcher/saving/patcherfile.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/eventcontext.h"
#include "zub/filedialog.h"
#include "zub/fileformat.h"
#include "zub/object.h"
#include "zub/objectfiles.h"
#include "zub/post.h"
#include "zub/stringutil.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <utility>

// Turns the slots of a preset box into dictionary records and back, for patcher files, preset
// files and undo. Writing goes through append_slots, reading through jpreset_setdata, which hands
// the lines to PresetSlots::addSaved. Old text takes another way: a vpreset bound to #X gathers
// raw lines by slot, and jpreset_adoptcollector moves them into the box as legacy content. Such
// lines have to pass PresetSlots::convert before they are written, since append_slots describes
// messages alone.
static zubclass* s_vpreset_class;

// Those of a storage are saved with that. What was stored while there was none stays the box's own.
template <class Wanted> static void append_slots(jpreset* x, _dictionary* d, Wanted wanted) {
    if (x->data->storagename != ps_)
        dictionary_appendsym(d, "pattrstorage"_sym, x->data->storagename);
    const PresetSlots& slots = x->data->slots;
    std::vector<atom> records;
    for (long n = 1; n <= slots.count(); ++n) {
        // An empty slot gets no record, so numbers may have gaps: with slots 1 and 4 stored there
        // are two records, numbered 1 and 4.
        const presetslot content = wanted(n) ? slots.get(n) : nullptr;
        _dictionary* const record = content ? new_record() : nullptr;
        if (!record)
            continue;
        std::vector<atom> lines = PresetSlots::describe(*content);
        // A slot that was stored without messages must not read back as an empty one. A single 0
        // is shorter than a line, so addSaved takes nothing from it but returns true, and
        // jpreset_setdata stores the empty content.
        if (lines.empty())
            lines.push_back({ATYPE_LONG, {.as_long = 0}});
        dictionary_appendlong(record, "number"_sym, n);
        dictionary_appendatoms(record, "data"_sym, (long)lines.size(), lines.data());
        atom_setobj(&records.emplace_back(), record);
    }
    if (!records.empty())
        add_records(d, "preset_data"_sym, (long)records.size(), records.data());
}

void jpreset_jsave(jpreset* x, _dictionary* d) {
    main_thread_only();
    x->data->slots.convert();
    append_slots(x, d, [](long) { return true; });
}

// Null when a storage has the slots or this one is empty. Else the new dictionary holds the slot
// twice: as records, and as the content itself, which jpreset_setslot prefers.
_dictionary* jpreset_describeslot(jpreset* x, long slot) {
    main_thread_only();
    if (jpreset_getstorage(x) || !x->data->slots.get(slot))
        return nullptr;
    x->data->slots.convert();
    _dictionary* const d = new_record();
    append_slots(x, d, [=](long n) { return n == slot; });
    // Fetched again, because convert may have put new content into the slot.
    x->data->slots.append(d, x->data->slots.get(slot));
    return d;
}

void jpreset_setslot(jpreset* x, long slot, _dictionary* described) {
    main_thread_only();
    if (jpreset_isbusy(x))
        return;
    // Cleared first, so the slot stays empty when nothing usable is described.
    x->data->slots.clear(slot);
    x->data->told.erase(slot);
    long count = 0;
    atom* records = nullptr;
    if (described)
        dictionary_getatoms_ext(described, "preset_data"_sym, 0, &count, &records);
    else if (x->data->current == slot)
        x->data->current = 0;
    // Content that this box kept goes back as it was, with its targets. Otherwise the records are
    // read, and they go to the numbers they name, not to the given slot. Without a description
    // count is 0 and nothing is stored.
    if (const presetslot kept = x->data->slots.in(described))
        x->data->slots.set(slot, kept);
    else
        jpreset_setdata(x, nullptr, count, records);
    jbox_redraw(&x->box);
    jbox_contentschanged(&x->box);
}

// Writes the numbers apart from the records, so that a told slot which is empty now is known, too.
// With 2 and 5 told and 5 empty, "told" is 2 5 and there is one record; jpreset_taketold then
// clears both and fills 2.
void jpreset_appendtold(jpreset* x, _dictionary* d) {
    main_thread_only();
    const std::set<long>& told = x->data->told;
    std::vector<atom> numbers;
    for (const long n : told)
        atom_setlong(&numbers.emplace_back(), n);
    if (numbers.empty())
        return;
    dictionary_appendatoms(d, "told"_sym, (long)numbers.size(), numbers.data());
    append_slots(x, d, [&](long n) { return told.contains(n); });
}

void jpreset_taketold(jpreset* x, _dictionary* d) {
    main_thread_only();
    long count = 0;
    atom* numbers = nullptr;
    if (jpreset_isbusy(x) || dictionary_getatoms(d, "told"_sym, &count, &numbers))
        return;
    for (long i = 0; i < count; ++i) {
        x->data->slots.clear(atom_getlong(numbers + i));
        x->data->told.insert(atom_getlong(numbers + i));
    }
    if (!dictionary_getatoms_ext(d, "preset_data"_sym, 0, &count, &numbers))
        jpreset_setdata(x, nullptr, count, numbers);
}

// Slots that no record names keep what they have. Records without a number or data are passed
// over, and set ignores numbers outside 1 to most_slots.
long jpreset_setdata(jpreset* x, void*, long count, atom* atoms) {
    main_thread_only();
    if (jpreset_isbusy(x))
        return KERR_GENERIC;
    PresetSlots& slots = x->data->slots;
    for (long i = 0; i < count; ++i) {
        auto* const record = (_dictionary*)atom_getobjclass(atoms + i, "dictionary"_sym);
        long n = 0, length = 0;
        atom* lines = nullptr;
        if (!record || dictionary_getlong(record, "number"_sym, &n) ||
            dictionary_getatoms(record, "data"_sym, &length, &lines))
            continue;
        // Filled completely before set shares it: other threads may read it from then on.
        const auto content = std::make_shared<presetcontent>();
        // When the lines all belong to boxes left behind in another patcher, the slot is not
        // touched.
        if (slots.addSaved(*content, length, lines))
            slots.set(n, content);
    }
    jbox_redraw(&x->box);
    return KERR_NONE;
}

// [slot] [file]
struct fileargument {
    long slot = 0;
    symbol* name = nullptr;

    fileargument(long argc, const atom* argv) {
        if (argc > 0 && argv->type == ATYPE_LONG) {
            slot = argv++->value.as_long;
            --argc;
        }
        if (argc > 0 && argv->type == ATYPE_SYM && argv->value.as_sym != ps_)
            name = argv->value.as_sym;
    }
};

enum : uint32_t { TYPE_JSON = 0x4a534f4e };

void jpreset_dowrite(jpreset* x, symbol* message, long argc, atom* argv) {
    main_thread_only();
    if (object* const storage = jpreset_getstorage(x)) {
        object_method_typed(storage, message, argc, argv, nullptr);
        return;
    }
    const fileargument wanted(argc, argv);
    char name[PATH_NAME_SIZE] = "untitled.zubpresets";
    t_pathid folder = 0;
    if (wanted.name) {
        newfile_forobject(x, wanted.name->name, name, &folder);
    } else {
        uint32_t type = TYPE_JSON;
        const uint32_t types[] = {TYPE_JSON};
        eventcontext_watch(x);
        const short cancelled = saveasdialog_extended(name, &folder, &type, types, 1);
        // The unwatch stands first, so that it also ends the watch after a cancelled dialog.
        // Without its consent x is not touched again.
        if (!eventcontext_unwatch() || cancelled)
            return;
    }
    x->data->slots.convert();
    _dictionary* const d = new_record();
    // Slot 0 stands for no choice and writes them all.
    append_slots(x, d, [&](long n) { return !wanted.slot || n == wanted.slot; });
    if (dictionary_write(d, name, folder) && !wanted.name) // which says why
        objectfiles_tellunsaved(x, name);
    object_free(d);
}

void jpreset_doread(jpreset* x, symbol* message, long argc, atom* argv) {
    main_thread_only();
    if (object* const storage = jpreset_getstorage(x)) {
        object_method_typed(storage, message, argc, argv, nullptr);
        return;
    }
    const fileargument wanted(argc, argv);
    uint32_t types[TYPELIST_MOST], type = 0;
    short count = 1;
    // The box's own file type comes first; without a usable one the list for patchers replaces it
    // and sets count.
    if (!x->data->name || fileformat_symtofiletype(x->data->name, types))
        typelist_make(types, TYPELIST_PATCHERS, &count);
    char name[PATH_NAME_SIZE] = "";
    t_pathid folder = 0;
    if (wanted.name) {
        strncpy_zero(name, wanted.name->name, sizeof(name));
        if (locatefile_forobject(x, name, &folder, &type, types, count)) {
            object_error(x, "preset: file %s not found", wanted.name->name);
            return;
        }
    } else {
        eventcontext_watch(x);
        const short cancelled = open_dialog(name, &folder, &type, types, count);
        if (!eventcontext_unwatch() || cancelled)
            return;
    }
    if (type != TYPE_JSON) {
        object_error(x, "importing old preset files not implemented");
        return;
    }
    _dictionary* d = nullptr;
    long length = 0;
    atom* records = nullptr;
    if (dictionary_read(name, folder, &d) || !d)
        object_error(x, "preset: can't read %s", name);
    else if (!dictionary_getatoms(d, "preset_data"_sym, &length, &records) &&
             !jpreset_setdata(x, nullptr, length, records)) {
        // Also looks up the objects for the ids just read, so that a recall finds them ready.
        x->data->slots.convert();
        // Checks the slot after reading: a number that was out of range or left nothing stored is
        // not told.
        for (_dictionary* const slot : dictionaries_in(d, "preset_data"_sym))
            if (long n = 0; !dictionary_getlong(slot, "number"_sym, &n) && x->data->slots.get(n))
                x->data->told.insert(n);
        patcher_changedbymessage((_jpatcher*)x->box.patcher, &x->box);
    }
    // The slots keep nothing of it: addSaved copies the atoms and leaves out lines with objects
    // among the arguments.
    object_free(d);
}

// --- Old files: a collector takes the lines that follow it, the box that follows takes it

struct vpreset {
    object ob;
    // Owned: made in vpreset_new, deleted in vpreset_free.
    std::vector<std::vector<atom>>* slots;
};

// Arguments are the slot number, an atom that is skipped, and the pieces of the line. Several
// messages for one slot are joined in the order they come.
static void vpreset_append(vpreset* x, symbol*, long argc, atom* argv) {
    const long n = argc > 1 ? atom_getlong(argv) : 0;
    if (n < 1 || n > most_slots)
        return;
    auto& slots = *x->slots;
    // Grows to the highest number seen and never shrinks. The reference below is taken afterwards,
    // since growing may move the slots.
    slots.resize(std::max(slots.size(), (size_t)n));
    auto& slot = slots[(size_t)n - 1];
    if (slot.empty())
        slot.push_back({ATYPE_SEMI, {}}); // also a slot without lines is stored
    slot.insert(slot.end(), argv + 2, argv + argc);
}

static void vpreset_free(vpreset* x) {
    // Another object may be bound by now, and that binding has to stay.
    if ("#X"_sym->thing == x)
        "#X"_sym->thing = nullptr;
    delete x->slots;
}

static void* collector() {
    return bound_object("#X"_sym, "vpreset"_sym);
}

// Somebody may type its name into an object box, which frees it.
static bool lies_in_box(const void* x) {
    bool found = false;
    jpatcher_each([&](_jpatcher* patcher) {
        for (const linklistelem* e = jpatcher_boxlist(patcher) ? jpatcher_boxlist(patcher)->head
                                                               : nullptr;
             e; e = e->next)
            found |= jbox_get_object((_jbox*)e->thing) == x;
    });
    return found;
}

// Unbinds in either case, so a collector that survives in a box gets no more lines through #X.
static void drop(void* collector) {
    "#X"_sym->thing = nullptr;
    if (!lies_in_box(collector))
        object_free(collector);
}

void* vpreset_new(long) {
    // One that no box adopted goes first, so its lines can't end up in the box that follows the
    // new one.
    if (void* const unused = collector())
        drop(unused);
    auto* const x = (vpreset*)object_alloc(s_vpreset_class);
    if (!x)
        return nullptr;
    x->slots = new std::vector<std::vector<atom>>;
    "#X"_sym->thing = x;
    return x;
}

// Without a collector the box stays as it is. The lines are kept raw here, because they name boxes
// by number and can't be resolved until the patcher is complete.
void jpreset_adoptcollector(jpreset* x) {
    main_thread_only();
    auto* const found = (vpreset*)collector();
    if (!found)
        return;
    for (size_t i = 0; i < found->slots->size(); ++i)
        if (!(*found->slots)[i].empty()) {
            const auto content = std::make_shared<presetcontent>();
            content->legacy = std::move((*found->slots)[i]);
            // The collector counts from 0, slots from 1: index 0 becomes slot 1.
            x->data->slots.set((long)i + 1, content);
        }
    drop(found);
}

void vpreset_initclass() {
    main_thread_only();
    s_vpreset_class = class_new("vpreset", (method)vpreset_new, (method)vpreset_free,
                                sizeof(vpreset), nullptr, ATYPE_DEFLONG, 0);
    class_addmethod(s_vpreset_class, (method)vpreset_append, "append", ATYPE_GIMME, 0);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

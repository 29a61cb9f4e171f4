// Presets and snapshots: what runs on the beat, and at each change of a parameter.
#include "bench/patcher/benchpatcher.h"
#include "bench/support/yardstick.h"
#include "patcher/presets/jpreset.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/snapshots/snapshotlist.h"
#include "zub/dictionary.h"
#include "zub/preset.h"
#include "zub/typedmess.h"

// Times the recall of a preset over 10,000 boxes, and the devalidating of a snapshot list. Each
// box holds one number, which it hands to the preset through preset_int and takes back as an int.
// ten_thousand_values() registers the class, makes the boxes and prepares slot 1 once; recall()
// and send_each() then share them. The snapshot part stands apart and uses a patcher of its own.
struct benchvalue {
    // Must stay first: the record is passed as a _jbox too, and jbox_free gets the same pointer.
    _jbox box;
    long value;
};

// benchvalue_new allocates from this, so it has to be set before the first box is made.
static zubclass* s_class;

static void* benchvalue_new(symbol*, long argc, atom* argv) {
    auto* const x = (benchvalue*)object_alloc(s_class);
    jbox_new(&x->box, boxflag_drawfirstin, argc, argv);
    // The box is its own object, so firstin points back at its own header. This is set between
    // jbox_new and jbox_ready.
    x->box.firstin = &x->box.header;
    jbox_ready(&x->box);
    return x;
}

static void benchvalue_int(benchvalue* x, long value) {
    x->value = value;
}

static void benchvalue_preset(benchvalue* x) {
    preset_int(x, x->value);
}

struct stored {
    jpreset* preset;
    std::vector<benchvalue*> boxes;
};

static void* new_box(_jpatcher* patcher, const char* name) {
    // Stays in scope until the function returns, so it covers the making of the box.
    const Making making(patcher);
    _dictionary* const d = dictionary_new();
    // Entered as a reference, because d is freed below while the patcher lives on and takes
    // further boxes.
    dictionary_appendobject_flags(d, "#P"_sym, patcher, KFLAG_REF);
    atom argument;
    atom_setobj(&argument, d);
    void* const box = object_new_typed("box"_sym, gensym(name), 1, &argument);
    object_free(d);
    return box;
}

// In its first slot.
static const stored& ten_thousand_values() {
    static const stored made = [] {
        _jpatcher* const patcher = new_benchpatcher();
        zubclass* const c = class_new("benchvalue", (method)benchvalue_new, (method)jbox_free,
                                      sizeof(benchvalue), nullptr, ATYPE_GIMME, 0);
        c->flags |= CLASS_FLAG_NEWDICTIONARY;
        jbox_initclass(c, 0);
        class_addmethod(c, (method)benchvalue_int, "int", ATYPE_LONG, 0);
        class_addmethod(c, (method)benchvalue_preset, "preset", 0);
        class_register("box"_sym, c);
        s_class = c;
        stored all;
        for (int i = 0; i < 10000; ++i)
            all.boxes.push_back((benchvalue*)new_box(patcher, "benchvalue"));
        all.preset = (jpreset*)new_box(patcher, "preset");
        atom slot;
        atom_setlong(&slot, 1);
        // No box has been given a number yet, so the slot holds the zeros that recall() looks for.
        object_method_typed(all.preset, "store"_sym, 1, &slot, nullptr);
        // As in a patcher that was opened: they come from its file.
        _dictionary* const saved = dictionary_new();
        jpreset_jsave(all.preset, saved);
        object_free(all.preset);
        all.preset = (jpreset*)new_box(patcher, "preset");
        long count = 0;
        // The records are read out of saved, which is therefore freed only after the new preset
        // has taken them and had its loadbang.
        atom* records = nullptr;
        dictionary_getatoms(saved, "preset_data"_sym, &count, &records);
        jpreset_setdata(all.preset, nullptr, count, records);
        object_method_typed(all.preset, "loadbang"_sym, 0, nullptr, nullptr);
        object_free(saved);
        return all;
    }();
    return made;
}

static void recall(benchmark::State& state) {
    const stored& all = ten_thousand_values();
    // A mark that the recall must wipe out: if the last box still holds 5 after the loop, nothing
    // was restored, and the run is reported as an error instead of a time.
    all.boxes.back()->value = 5;
    atom slot;
    atom_setlong(&slot, 1);
    for (auto _ : state)
        object_method_typed(all.preset, ps_int, 1, &slot, nullptr);
    if (all.boxes.back()->value)
        state.SkipWithError("nothing was recalled");
}

static void send_each(benchmark::State& state) {
    atom value;
    atom_setlong(&value, 0);
    for (auto _ : state)
        for (benchvalue* box : ten_thousand_values().boxes)
            object_method_typed(box, ps_int, 1, &value, nullptr);
}

YARDSTICK("recall of a preset with 10,000 values", recall, "as many typed messages", send_each,
          2.0);

static void devalidate(benchmark::State& state) {
    // One list for the whole process. Nothing validates it again between calls, so after the first
    // call the loop times the repeated case.
    static _snapshotlist* const list = jpatcher_get_snapshotlist(new_benchpatcher());
    for (auto _ : state)
        snapshotlist_devalidate_snapshot(list);
}

// noinline keeps this a real call, and the empty asm uses the pointer, so the compiler can't drop
// a call that has no other effect.
__attribute__((noinline)) static void test_flag(const char* flag) {
    if (*flag)
        benchmark::ClobberMemory();
    asm volatile("" : : "r"(flag));
}

static void test_one_flag(benchmark::State& state) {
    static const char flag = 0;
    for (auto _ : state)
        test_flag(&flag);
}

YARDSTICK("snapshotlist_devalidate_snapshot", devalidate, "a test of one flag", test_one_flag, 2.0);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

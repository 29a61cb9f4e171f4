// Parameters: setting, mapping, loading and converting their values.
#include "bench/patcher/benchpatcher.h"
#include "bench/support/yardstick.h"
#include "parameters/hub.h"
#include "parameters/mapping/sources.h"
#include "parameters/parameters.h"
#include "patcher/saving/patcherfile.h"
#include "zub/loader.h"
#include "zub/registry.h"
#include "zub/timerthread.h"

#include <juce_audio_processors/juce_audio_processors.h>

#include <map>
#include <string>
#include <unordered_map>

// A box that holds a number.

struct benchdial {
    // Must stay the first member: jbox_free is the class's free method and receives the same
    // pointer as a box.
    _jbox box;
    double value;
};

// Null until new_patcher has registered the class, and so also the sign that this has been done.
static zubclass* s_benchdial_class;

// A nonzero result of jbox_new is a failure, and the half-made object is freed. Otherwise the
// attributes are read from the dictionary that new_dial passes, and jbox_ready comes last, when
// the box is complete.
static void* benchdial_new(symbol*, long argc, atom* argv) {
    auto* const x = (benchdial*)object_alloc(s_benchdial_class);
    if (jbox_new(&x->box, boxflag_drawfirstin, argc, argv)) {
        object_free(x);
        return nullptr;
    }
    x->box.firstin = &x->box.header;
    attr_dictionary_process(x, object_dictionaryarg(argc, argv));
    jbox_ready(&x->box);
    return x;
}

// Writes into the caller's array if there is one with room. If the count is 0 or the pointer null,
// it allocates one atom and hands it over through atoms. Either way the count becomes 1.
static long benchdial_getvalueof(benchdial* x, long* count, atom** atoms) {
    if (!*count || !*atoms)
        *atoms = (atom*)sysmem_newptr(sizeof(atom));
    *count = 1;
    return atom_setfloat(*atoms, x->value);
}

static long benchdial_setvalueof(benchdial* x, long count, atom* atoms) {
    x->value = atom_getfloat(atoms);
    return KERR_NONE;
}

// Every call makes a patcher, but only the first goes on to set up parameters and register the
// dial's class.
static _jpatcher* new_patcher() {
    _jpatcher* const patcher = new_benchpatcher();
    if (s_benchdial_class)
        return patcher;
    parameter_init();
    zubclass* const c = class_new("benchdial", (method)benchdial_new, (method)jbox_free,
                                  sizeof(benchdial), nullptr, ATYPE_GIMME, 0);
    // Tells that the constructor takes its arguments as a dictionary, which is the form that
    // new_dial passes.
    c->flags |= CLASS_FLAG_NEWDICTIONARY;
    jbox_initclass(c, 0);
    class_addmethod(c, (method)benchdial_getvalueof, "getvalueof", ATYPE_CANT, 0);
    class_addmethod(c, (method)benchdial_setvalueof, "setvalueof", ATYPE_CANT, 0);
    class_register("box"_sym, c);
    s_benchdial_class = c;
    return patcher;
}

// Describes the dial as a saved box would be: parameter_enable at the top, and the name and type
// in "valueof" within "saved_attribute_attributes". Creation then goes through the same reading of
// attributes as for a loaded patcher.
static benchdial* new_dial(_jpatcher* patcher, const std::string& name) {
    _dictionary* const d = dictionary_new();
    _dictionary *const all = dictionary_new(), *const settings = dictionary_new();
    // Stored as a reference, so that freeing d below leaves the patcher alone.
    dictionary_appendobject_flags(d, common_sym(hash_P), patcher, KFLAG_REF);
    dictionary_appendlong(d, "parameter_enable"_sym, 1);
    dictionary_appendsym(settings, "parameter_longname"_sym, gensym(name.c_str()));
    dictionary_appendlong(settings, "parameter_type"_sym, PARAMETER_TYPE_FLOAT);
    dictionary_appenddictionary(all, "valueof"_sym, settings);
    dictionary_appenddictionary(d, "saved_attribute_attributes"_sym, all);
    atom a;
    atom_setobj(&a, d);
    const Making making(patcher);
    auto* const x = (benchdial*)object_new_typed("box"_sym, "benchdial"_sym, 1, &a);
    // settings is inside all, and all inside d, so this is the one dictionary to free here.
    object_free(d);
    return x;
}

// Setting a value.

static long s_heard;

static void* listener_notify(void*, symbol*, symbol* message, void*, void*) {
    // The comparison adds 1 for a changed value and 0 for any other message.
    s_heard += message == param_sym(parameter_valuemodified);
    return nullptr;
}

// As the scheduler does, for which the time stands still meanwhile.
static benchmark::State* s_state;

// Runs a whole benchmark inside one clock callback. The callback receives only a pointer, so the
// state travels through s_state, which has to be set before the poll.
static void run_in_scheduler(benchmark::State& state, void (*operation)(void*)) {
    object_free(new_patcher()); // starts everything
    struct clock* const c = clock_new(nullptr, (method)operation);
    s_state = &state;
    sched_init();
    // The same time goes to the clock and to the poll, so the clock is due within that one poll,
    // and the operation has finished when it returns.
    double now = systimer_gettime() + 10;
    clock_fset(c, now);
    sched_takepoll(1, &now);
    freeobject(c);
}

static void set_value_now(void*) {
    benchmark::State& state = *s_state;
    _jpatcher* const patcher = new_patcher();
    benchdial* const x = new_dial(patcher, "cutoff");
    auto* const hub = (param_hub*)parameter_get_hub_for_patcher(patcher, 0);
    param_hub_gatherandswap(hub);
    // The class has no fields beyond the object header, because its notify method counts in
    // s_heard.
    static zubclass* const c = [] {
        zubclass* made = class_new("benchlistener", nullptr, nullptr, sizeof(object), nullptr, 0);
        class_addmethod(made, (method)listener_notify, "notify", ATYPE_CANT, 0);
        class_register("nobox"_sym, made);
        return made;
    }();
    void* const listener = object_alloc(c);
    object_attach_byptr(listener, hub);
    // The function runs several times with different iteration counts, and each run checks its own
    // count.
    s_heard = 0;
    double next = 0;
    for (auto _ : state) {
        // Goes 0.125, 0.25 up to 1, then 0 and round again, so no value equals the one before.
        // Eighths are exact in binary, so 1 is met precisely.
        double normalised = next = next >= 1 ? 0 : next + 0.125, real = 0;
        object_parameter_value_set(x, PARAMETER_SET_NORMALISED, &normalised, &real, 0);
    }
    // Guards against timing changes that nobody hears. With 1,000 iterations, fewer than 500
    // notifications fail the benchmark.
    if (s_heard < (long)state.iterations() / 2)
        state.SkipWithError("the listener hears too little");
    object_free(listener);
    object_free(patcher);
}

static void set_value(benchmark::State& state) {
    run_in_scheduler(state, set_value_now);
}

namespace {
// The least that JUCE asks of a parameter. setValue only stores, so the time is that of the
// notification.
struct JuceParameter : juce::AudioProcessorParameter {
    float value = 0;
    float getValue() const override { return value; }
    void setValue(float newValue) override { value = newValue; }
    float getDefaultValue() const override { return 0; }
    juce::String getName(int) const override { return "cutoff"; }
    juce::String getLabel() const override { return {}; }
    float getValueForText(const juce::String& text) const override { return text.getFloatValue(); }
};

struct JuceListener : juce::AudioProcessorParameter::Listener {
    long heard = 0;
    void parameterValueChanged(int, float) override { ++heard; }
    void parameterGestureChanged(int, bool) override {}
};
} // namespace

static void set_juce_value(benchmark::State& state) {
    JuceParameter parameter;
    JuceListener listener;
    parameter.addListener(&listener);
    float next = 0;
    for (auto _ : state)
        parameter.setValueNotifyingHost(next = next >= 1 ? 0 : next + 0.125f);
    benchmark::DoNotOptimize(listener.heard);
}

YARDSTICK("setting a parameter, one listener", set_value,
          "AudioProcessorParameter::setValueNotifyingHost", set_juce_value, 3.0);

// Mappings: each MIDI message is offered to each patcher that has some.

constexpr int mapped = 64; // controllers, and parameters

// Controller 7, for example, is "7.ctrl.0.chan.midi".
static symbol* source_of(int i) {
    return gensym((std::to_string(i) + ".ctrl.0.chan.midi").c_str());
}

static _jpatcher* new_mappedpatcher() {
    _jpatcher* const patcher = new_patcher();
    // Controller i is mapped to the dial "cutoff i", so the patcher has 64 dials and 64 mappings,
    // and controllers from 64 up have none.
    for (int i = 0; i < mapped; ++i) {
        const std::string name = "cutoff " + std::to_string(i);
        new_dial(patcher, name);
        const _parameter_mapinfo m = {.srctype = param_sym(midi),
                                      .srcname = source_of(i),
                                      .dstname = gensym(name.c_str()),
                                      .max = 127};
        parameter_map_docreate_direct_imp(parameter_map_frompatcher(patcher, 1), &m);
    }
    return patcher;
}

// With the controllers `first` to `first` + 63.
template <int first> static void send_events(void*) {
    benchmark::State& state = *s_state;
    _jpatcher* const patcher = new_mappedpatcher();
    _parameter_map* const table = parameter_map_frompatcher(patcher, 0);
    _parameter_map_sourceevent events[mapped];
    // The events are made ahead of the timing. Event 7 carries 7 / 127, about 0.055. With first =
    // 64 the sources are controllers 64 to 127, which no mapping names.
    for (int i = 0; i < mapped; ++i)
        events[i] = {param_sym(midi), source_of(first + i),
                     nullptr,         i,
                     i / 127.,        parameter_map_global_getsource(param_sym(midi)),
                     MAP_VALUE,       0};
    int next = 0;
    for (auto _ : state)
        parameter_map_event(table, &events[next = (next + 7) % mapped]);
    // Event 7 is the first to be sent, so even a run of one iteration has set its result. It must
    // be taken when first is 0 and refused when it is 64.
    if (events[7].result != (first < mapped))
        state.SkipWithError("the wrong events are taken");
    object_free(patcher);
}

// The least that one could do: find who listens to the controller, and call it.
template <int first> static void find_and_call(void*) {
    benchmark::State& state = *s_state;
    _jpatcher* const patcher = new_mappedpatcher();
    // Symbols are unique for their text, so their pointers serve as keys and no strings are
    // compared.
    std::unordered_map<symbol*, symbol*> names;
    symbol* sources[mapped];
    for (int i = 0; i < mapped; ++i) {
        names[source_of(i)] = gensym(("cutoff " + std::to_string(i)).c_str());
        // Shifted by first, while the map always starts at 0. With first = 64 each lookup misses,
        // and only the lookup is timed.
        sources[i] = source_of(first + i);
    }
    int next = 0;
    for (auto _ : state) {
        next = (next + 7) % mapped;
        const auto found = names.find(sources[next]);
        if (found == names.end())
            continue;
        atom value;
        atom_setfloat(&value, next);
        parameter_api_setvalue(patcher, found->second, 1, &value);
    }
    object_free(patcher);
}

// Turns an operation for the clock into a function that takes a benchmark state, as YARDSTICK
// needs it.
template <void (*operation)(void*)> static void in_scheduler(benchmark::State& state) {
    run_in_scheduler(state, operation);
}

YARDSTICK("a MIDI message for a mapped parameter", in_scheduler<send_events<0>>,
          "unordered_map, and setting the parameter", in_scheduler<find_and_call<0>>, 3.0);
YARDSTICK("a MIDI message that is mapped to nothing", in_scheduler<send_events<mapped>>,
          "unordered_map", in_scheduler<find_and_call<mapped>>, 3.0);

// Loading.

constexpr int most_loaded = 2000;

// Mixed up but without duplicates: i = 1 gives "voice 1919 frequency", i = 2 "voice 1838
// frequency". Sorted names would make the insertions into the map unusually regular.
static std::string name_of(int i) {
    return "voice " + std::to_string(i * 7919 % most_loaded) + " frequency";
}

static void load(benchmark::State& state) {
    for (auto _ : state) {
        state.PauseTiming();
        _jpatcher* const patcher = new_patcher();
        // Set only while the dials are made, and cleared before jpatcher_loadbang_parameter, the
        // one call that is timed.
        g_loader_inlowload = 1;
        for (int i = 0; i < most_loaded; ++i)
            new_dial(patcher, name_of(i));
        g_loader_inlowload = 0;
        state.ResumeTiming();
        jpatcher_loadbang_parameter(patcher);
        state.PauseTiming();
        object_free(patcher);
        state.ResumeTiming();
    }
}

static void fill_map(benchmark::State& state) {
    // Built ahead, so that composing the names is not counted.
    std::vector<std::string> names;
    for (int i = 0; i < most_loaded; ++i)
        names.push_back(name_of(i));
    for (auto _ : state) {
        std::map<std::string, param_apiinfo> map;
        for (const std::string& name : names)
            map.emplace(name, param_apiinfo{});
        benchmark::DoNotOptimize(map);
        state.PauseTiming();
        // Emptied while the clock is stopped, so that freeing the nodes is not counted as
        // insertion.
        map.clear();
        state.ResumeTiming();
    }
}

YARDSTICK("loading 2,000 parameters", load, "std::map, as many insertions", fill_map, 5.0);

// Conversions.

static void convert(benchmark::State& state) {
    _jpatcher* const patcher = new_patcher();
    param_object* const p = object_parameter_getparameter(new_dial(patcher, "cutoff"));
    // An exponent other than 1 makes both directions do the work of a curve.
    p->exponent = 2.5;
    double x = 0.1;
    for (auto _ : state) {
        x = x > 0.9 ? 0.1 : x + 0.01;
        // The inner call turns a distance from 0 to 1 into a value, and the outer one turns it
        // back, so the result is x again but for rounding.
        benchmark::DoNotOptimize(param_object_real2distance(p, param_object_distance2real(p, x)));
    }
    object_free(patcher);
}

static void convert_juce(benchmark::State& state) {
    // JUCE raises to 1 / skew, so a skew of 1 / 2.5 = 0.4 gives the same exponent of 2.5: 0.5
    // becomes about 0.177 * 127 = 22.5. The interval of 0 turns snapping off.
    const juce::NormalisableRange<double> range(0, 127, 0, 1 / 2.5);
    double x = 0.1;
    for (auto _ : state) {
        x = x > 0.9 ? 0.1 : x + 0.01;
        benchmark::DoNotOptimize(range.convertTo0to1(range.convertFrom0to1(x)));
    }
}

YARDSTICK("a value to its real form and back", convert, "juce::NormalisableRange<double>",
          convert_juce, 2.0);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

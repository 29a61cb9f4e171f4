#include "bench/patcher/benchpatcher.h"
#include "bench/support/yardstick.h"
#include "parameters/hub.h"
#include "parameters/parameters.h"
#include "patcher/saving/patcherfile.h"
#include "zub/loader.h"
#include "zub/registry.h"
#include "zub/timerthread.h"

#include <juce_audio_processors/juce_audio_processors.h>

#include <map>
#include <string>

// A box that holds a number.

struct benchdial {
    _jbox box;
    double value;
};

static zubclass* s_benchdial_class;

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

static _jpatcher* new_patcher() {
    _jpatcher* const patcher = new_benchpatcher();
    if (s_benchdial_class)
        return patcher;
    parameter_init();
    zubclass* const c = class_new("benchdial", (method)benchdial_new, (method)jbox_free,
                                  sizeof(benchdial), nullptr, ATYPE_GIMME, 0);
    c->flags |= CLASS_FLAG_NEWDICTIONARY;
    jbox_initclass(c, 0);
    class_addmethod(c, (method)benchdial_getvalueof, "getvalueof", ATYPE_CANT, 0);
    class_addmethod(c, (method)benchdial_setvalueof, "setvalueof", ATYPE_CANT, 0);
    class_register("box"_sym, c);
    s_benchdial_class = c;
    return patcher;
}

static benchdial* new_dial(_jpatcher* patcher, const std::string& name) {
    _dictionary* const d = dictionary_new();
    _dictionary *const all = dictionary_new(), *const settings = dictionary_new();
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
    object_free(d);
    return x;
}

// Setting a value.

static long s_heard;

static void* listener_notify(void*, symbol*, symbol* message, void*, void*) {
    s_heard += message == param_sym(parameter_valuemodified);
    return nullptr;
}

// As the scheduler does, for which the time stands still meanwhile.
static void set_value_now(void*);
static benchmark::State* s_state;

static void set_value(benchmark::State& state) {
    object_free(new_patcher()); // starts everything
    struct clock* const c = clock_new(nullptr, (method)set_value_now);
    s_state = &state;
    sched_init();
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
    static zubclass* const c = [] {
        zubclass* made = class_new("benchlistener", nullptr, nullptr, sizeof(object), nullptr, 0);
        class_addmethod(made, (method)listener_notify, "notify", ATYPE_CANT, 0);
        class_register("nobox"_sym, made);
        return made;
    }();
    void* const listener = object_alloc(c);
    object_attach_byptr(listener, hub);
    s_heard = 0;
    double next = 0;
    for (auto _ : state) {
        double normalised = next = next >= 1 ? 0 : next + 0.125, real = 0;
        object_parameter_value_set(x, PARAMETER_SET_NORMALISED, &normalised, &real, 0);
    }
    if (s_heard < (long)state.iterations() / 2)
        state.SkipWithError("the listener hears too little");
    object_free(listener);
    object_free(patcher);
}

namespace {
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

// Loading.

constexpr int most_loaded = 2000;

static std::string name_of(int i) {
    return "voice " + std::to_string(i * 7919 % most_loaded) + " frequency";
}

static void load(benchmark::State& state) {
    for (auto _ : state) {
        state.PauseTiming();
        _jpatcher* const patcher = new_patcher();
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
    std::vector<std::string> names;
    for (int i = 0; i < most_loaded; ++i)
        names.push_back(name_of(i));
    for (auto _ : state) {
        std::map<std::string, param_apiinfo> map;
        for (const std::string& name : names)
            map.emplace(name, param_apiinfo{});
        benchmark::DoNotOptimize(map);
        state.PauseTiming();
        map.clear();
        state.ResumeTiming();
    }
}

YARDSTICK("loading 2,000 parameters", load, "std::map, as many insertions", fill_map, 5.0);

// Conversions.

static void convert(benchmark::State& state) {
    _jpatcher* const patcher = new_patcher();
    param_object* const p = object_parameter_getparameter(new_dial(patcher, "cutoff"));
    p->exponent = 2.5;
    double x = 0.1;
    for (auto _ : state) {
        x = x > 0.9 ? 0.1 : x + 0.01;
        benchmark::DoNotOptimize(param_object_real2distance(p, param_object_distance2real(p, x)));
    }
    object_free(patcher);
}

static void convert_juce(benchmark::State& state) {
    const juce::NormalisableRange<double> range(0, 127, 0, 1 / 2.5);
    double x = 0.1;
    for (auto _ : state) {
        x = x > 0.9 ? 0.1 : x + 0.01;
        benchmark::DoNotOptimize(range.convertTo0to1(range.convertFrom0to1(x)));
    }
}

YARDSTICK("a value to its real form and back", convert, "juce::NormalisableRange<double>",
          convert_juce, 2.0);

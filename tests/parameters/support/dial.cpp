/*
 * Registers a box class that holds one number, and lets tests make such boxes from JSON and act on
 * them. A number reaches a dial on two paths: setvalueof goes through hear(), which counts it,
 * logs it and passes it to react, while turn() and the messages int, float and list write the
 * value directly and leave that record untouched. SetUp() has to run before a dial is made,
 * because it registers the class that plain_dial() asks for by name.
 */
#include "tests/parameters/support/dial.h"

#include "patcher/saving/patcherfile.h"
#include "zub/atomlist.h"
#include "zub/atomtext.h"
#include "zub/qelem.h"

#include <cstdio>

static zubclass* s_dial_class;

// react runs last, so it already finds the new value, count and log line.
static void hear(dial* x, double value) {
    x->value = value;
    ++x->arrived;
    if (x->heard) {
        double now;
        object_getftime(x, &now);
        char line[64];
        snprintf(line, sizeof(line), "%g at %.1f", value, now);
        // ParameterSteps::step() cuts this at the first space, so the number has to stay in front.
        x->heard->push_back(line);
    }
    if (x->react)
        (*x->react)(value);
}

static void* dial_new(symbol*, long argc, atom* argv) {
    auto* const x = (dial*)object_alloc(s_dial_class);
    if (jbox_new(&x->box, boxflag_drawfirstin | boxflag_growboth, argc, argv)) {
        object_free(x);
        return nullptr;
    }
    x->box.firstin = &x->box.header;
    // Saved attributes go in before jbox_ready(), so the box has them when it is declared ready.
    attr_dictionary_process(x, object_dictionaryarg(argc, argv));
    jbox_ready(&x->box);
    return x;
}

static void dial_free(dial* x) {
    jbox_free(&x->box);
    delete x->react;
    delete x->heard;
}

static long dial_getvalueof(dial* x, long* count, atom** atoms) {
    char allocated;
    if (atom_alloc(count, atoms, &allocated))
        return KERR_OUT_OF_MEMORY;
    atom_setfloat(*atoms, x->value);
    return KERR_NONE;
}

// Takes the first atom only. An empty list changes nothing and isn't counted in arrived, yet still
// returns KERR_NONE.
static long dial_setvalueof(dial* x, long count, atom* atoms) {
    if (count > 0)
        hear(x, atom_getfloat(atoms));
    return KERR_NONE;
}

// What messages set. Its parameter hears of it by itself.
static void dial_int(dial* x, long value) {
    x->value = (double)value;
}
static void dial_float(dial* x, double value) {
    x->value = value;
}
static double halve(dial*, double value) {
    return value / 2;
}
// An empty list sets 0 here, whereas dial_setvalueof() leaves the value as it was.
static void dial_list(dial* x, symbol*, long count, atom* atoms) {
    x->value = count > 0 ? atom_getfloat(atoms) : 0;
}

void DialTest::SetUp() {
    PatcherTest::SetUp();
    // The class outlives a single test, so only the first SetUp() in the process registers it.
    if (s_dial_class)
        return;
    zubclass* const c = class_new("dial", (method)dial_new, (method)dial_free, sizeof(dial),
                                  nullptr, ATYPE_GIMME, 0);
    c->flags |= CLASS_FLAG_NEWDICTIONARY;
    jbox_initclass(c, 0);
    class_addmethod(c, (method)dial_getvalueof, "getvalueof", ATYPE_CANT, 0);
    class_addmethod(c, (method)dial_setvalueof, "setvalueof", ATYPE_CANT, 0);
    class_parameter_addmethod(c, (method)dial_int, "int", 0, ATYPE_LONG, 0);
    class_parameter_addmethod(c, (method)dial_float, "float", PARAMETER_METHOD_PRE, (method)halve,
                              ATYPE_FLOAT, 0);
    class_parameter_addmethod(c, (method)dial_list, "list", 0, ATYPE_GIMME, 0);
    class_register("box"_sym, c);
    s_dial_class = c;
}

dial* DialTest::plain_dial(_jpatcher* patcher, const char* json) {
    const Making making(patcher);
    return (dial*)new_box(patcher, json, "dial");
}

dial* DialTest::new_dial(_jpatcher* patcher, const dialsettings& s) {
    char json[1024];
    char id[64] = "";
    if (s.id)
        snprintf(id, sizeof(id), R"("id": "%s", )", s.id);
    // Name, id and more go in unescaped, so they must be fit to stand in JSON as they are. The
    // whole has to fit in 1024 bytes, as snprintf cuts off the rest. A min of 20 is written as
    // 20.000000.
    snprintf(json, sizeof(json),
             R"({%s"parameter_enable": 1, "saved_attribute_attributes": {"valueof":
                 {"parameter_longname": "%s", "parameter_type": %ld, "parameter_mmin": %f,
                  "parameter_mmax": %f%s}}})",
             id, s.name, s.type, s.min, s.max, s.more);
    return plain_dial(patcher, json);
}

void DialTest::turn(dial* x, double value) {
    x->value = value;
    // Comes after the value is stored, since whoever is notified may read it at once.
    object_notify(x, "modified"_sym, nullptr);
}

long DialTest::set(void* x, double real) {
    double normalised = 0;
    return object_parameter_value_set(x, PARAMETER_SET_REAL, &normalised, &real, 0);
}

std::string DialTest::names(_jpatcher* patcher) {
    std::string all;
    for (const param_object* p : param_hub_parameters(hub(patcher)))
        all += (all.empty() ? "" : " ") + std::string(p->longname->name);
    return all;
}

std::string DialTest::setting(void* x, const char* name) {
    long count = 0, size = 0;
    atom* atoms = nullptr;
    char* text = nullptr;
    object_attr_getvalueof(parameter(x), gensym(name), &count, &atoms);
    if (count > 0)
        atom_gettext(count, atoms, &size, &text, ATOM_GETTEXT_SYM_NO_QUOTE);
    const std::string result = text ? text : "";
    sysmem_freeptr(text);
    sysmem_freeptr(atoms);
    return result;
}

void DialTest::run_queue() const {
    // Work that runs may queue more work; a fixed number of rounds picks that up and still ends if
    // something keeps queueing itself.
    for (int i = 0; i < 5; ++i)
        sched_dequeue();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

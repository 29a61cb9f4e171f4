#include "patcher/presets/collecting.h"

#include "kernel/object/header.h"
#include "kernel/object/symbol_literal.h"
#include "zub/atom.h"
#include "zub/binbuf.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/preset.h"

#include <cstdarg>
#include <utility>

static zubclass* s_preobj_class;

// Bound to "_presetobj": objects may append whole lines to it.
struct preobj {
    object ob;
    PresetSlots* slots;
    presetcontent* content;
};

static void preobj_append(preobj* x, void* target, symbol* message, long count, atom* atoms) {
    std::vector<atom> line(3);
    atom_setobj(&line[0], target);
    atom_setsym(&line[1], object_classname(target));
    atom_setsym(&line[2], message);
    line.insert(line.end(), atoms, atoms + count);
    x->slots->add(*x->content, (long)line.size(), line.data());
}

Collecting::Collecting(PresetSlots& slots, presetcontent& content)
    : slots(slots), content(content), messages(binbuf_new()),
      slot((preobj*)object_alloc(s_preobj_class)) {
    slot->slots = &slots;
    slot->content = &content;
    outer[0] = std::exchange("_preset"_sym->thing, messages);
    outer[1] = std::exchange("_presetobj"_sym->thing, slot);
}

Collecting::~Collecting() {
    "_preset"_sym->thing = outer[0];
    "_presetobj"_sym->thing = outer[1];
    long type = 0, value = 0;
    std::vector<atom> line;
    for (atom a; !binbuf_getatom(messages, &type, &value, &a);) {
        if (a.type != ATYPE_SEMI) {
            line.push_back(a);
            continue;
        }
        slots.add(content, (long)line.size(), line.data());
        line.clear();
    }
    object_free(messages);
    object_free(slot);
}

static binbuf* being_stored() {
    return (binbuf*)bound_object("_preset"_sym, "binbuf"_sym);
}

void preset_store(const char* letters, ...) {
    binbuf* const messages = being_stored();
    if (!messages)
        return;
    va_list values;
    va_start(values, letters);
    binbuf_valistinsert(messages, letters, values);
    va_end(values);
}

static void store_number(void* x, symbol* message, long value) {
    binbuf* const messages = being_stored();
    atom line[4];
    atom_setobj(line, x);
    atom_setsym(line + 1, object_classname(x));
    atom_setsym(line + 2, message);
    atom_setlong(line + 3, value);
    if (messages)
        binbuf_insert(messages, nullptr, 4, line);
}

void preset_set(void* x, long value) {
    store_number(x, ps_set, value);
}

void preset_int(void* x, long value) {
    store_number(x, ps_int, value);
}

void collecting_initclass() {
    s_preobj_class = class_new("preobj", nullptr, nullptr, sizeof(preobj), nullptr, ATYPE_CANT, 0);
    class_addmethod(s_preobj_class, (method)preobj_append, "append", ATYPE_CANT, 0);
}

// patcherargs: sends the arguments of its patcher when that has been loaded, and at a bang.
//
// Its own arguments stand in for those that the patcher didn't get. "@name value" among them leaves
// the right outlet as a message of its own.
#include "zub.h"

#include <stdbool.h>
#include <stdio.h>

typedef struct patcherargs {
    object ob;
    outlet* list;
    outlet* settings;
    atombuf* standard;
} patcherargs;

static zubclass* patcherargs_class;

static bool is_setting(const atom* a) {
    return a->type == ATYPE_SYM && a->value.as_sym->name[0] == '@' && a->value.as_sym->name[1];
}

// The box whose text gave the arguments: a subpatcher has those of the patcher around it.
static _jbox* patcherargs_getbox(void* patcher) {
    _jbox* box = patcher ? jpatcher_get_box(patcher) : NULL;
    while (box && box->text && box->text->count && box->text->atoms->type == ATYPE_SYM) {
        symbol* word = box->text->atoms->value.as_sym;
        if (word != gensym("p") && word != gensym("patcher"))
            break;
        box = jpatcher_get_box(box->patcher);
    }
    return box;
}

// How many arguments the patcher got. Its list of them is always filled up.
static long patcherargs_count(_jbox* box) {
    if (!box)
        return 0;
    if (box->text)
        return box->text->count - 1;
    long count = 0;
    atom* atoms = NULL;
    if (object_attr_get(box, gensym("args")) &&
        !object_attr_getvalueof(box, gensym("args"), &count, &atoms) && atoms)
        sysmem_freeptr(atoms);
    return count;
}

// Where the settings of a list begin, or one of that name stands; else its end.
static long find_setting(long count, const atom* atoms, symbol* name) {
    long i = 0;
    while (i < count && !(is_setting(atoms + i) && (!name || atoms[i].value.as_sym == name)))
        ++i;
    return i;
}

// Sends the settings of a list, but for those that another list has, too.
static void patcherargs_sendsettings(patcherargs* x, outlet_send* sends, long count, atom* atoms,
                                     long othercount, const atom* others) {
    for (long i = find_setting(count, atoms, NULL), end; i < count && sends->from; i = end) {
        symbol* name = atoms[i].value.as_sym;
        end = i + 1 + find_setting(count - i - 1, atoms + i + 1, NULL);
        if (find_setting(othercount, others, name) == othercount)
            outlet_anything(x->settings, gensym(name->name + 1), (short)(end - i - 1),
                            atoms + i + 1);
    }
}

static void patcherargs_send(patcherargs* x, symbol* selector, long argc, atom* argv) {
    void* patcher = NULL;
    long count = 0, given = 0;
    atom* all = NULL; // begins with the patcher's number
    object_obex_lookup(x, gensym("#P"), &patcher);
    if (patcher && object_attr_get(patcher, gensym("arguments")))
        object_attr_getvalueof(patcher, gensym("arguments"), &count, &all);
    given = patcherargs_count(patcherargs_getbox(patcher));
    if (given > count - 1)
        given = count > 0 ? count - 1 : 0;
    atom* args = all + 1;

    atombuf* standard = atombuf_new(x->standard->count, x->standard->atoms);
    long plain = find_setting(given, args, NULL);
    long own = standard ? find_setting(standard->count, standard->atoms, NULL) : 0;
    atombuf* list = atombuf_new(plain > own ? plain : own, NULL);
    if (standard && list) {
        atom_copy(own, standard->atoms, list->atoms);
        atom_copy(plain, args, list->atoms);
        outlet_send sends;
        outlet_sends_begin(&sends, x->list);
        patcherargs_sendsettings(x, &sends, given, args, 0, NULL);
        patcherargs_sendsettings(x, &sends, standard->count, standard->atoms, given, args);
        if (sends.from && list->count)
            outlet_atoms(x->list, (short)list->count, list->atoms);
        outlet_sends_end(&sends);
    }
    if (list)
        atombuf_free(list);
    if (standard)
        atombuf_free(standard);
    if (all)
        sysmem_freeptr(all);
}

static void patcherargs_bang(patcherargs* x) {
    defer(x, (method)patcherargs_send, NULL, 0, NULL);
}

static void patcherargs_assist(patcherargs* x, void* box, long kind, long index, char* text) {
    const char* outlets[] = {"Arguments", "Settings, Each a Message"};
    strncpy_zero(text, kind == ASSIST_INLET ? "Bang Sends the Arguments" : outlets[index != 0],
                 512);
}

static void patcherargs_free(patcherargs* x) {
    if (x->standard)
        atombuf_free(x->standard);
}

static void* patcherargs_new(symbol* selector, long argc, atom* argv) {
    patcherargs* x = object_alloc(patcherargs_class);
    if (!x)
        return NULL;
    x->settings = outlet_new(x, NULL);
    x->list = outlet_new(x, NULL);
    x->standard = atombuf_new(argc, argv);
    if (!x->standard) {
        object_free(x);
        return NULL;
    }
    return x;
}

void ext_main(void* bundle) {
    zubclass* c = class_new("patcherargs", (method)patcherargs_new, (method)patcherargs_free,
                            sizeof(patcherargs), NULL, ATYPE_GIMME, 0);
    class_addmethod(c, (method)patcherargs_bang, "loadbang", 0);
    class_addmethod(c, (method)patcherargs_bang, "bang", 0);
    class_addmethod(c, (method)patcherargs_assist, "assist", ATYPE_CANT, 0);
    class_register(gensym("box"), c);
    patcherargs_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

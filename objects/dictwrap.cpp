// The object that scripts get for a dictionary: the dict box without inlets and outlets, whose
// methods answer.
#include "kernel/containers/heldpath.h"
#include "kernel/containers/zubstring.h"
#include "kernel/object/messagerow.h"
#include "objects/dict.h"
#include "objects/object_class.h"
#include "zub/atomarray.h"
#include "zub/atomtext.h"
#include "zub/attr.h"
#include "zub/commonsyms.h"
#include "zub/dictionary_files.h"
#include "zub/json.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <string>

// Registers "dictwrap", a class built on the same dictobj structure as the dict box, with handlers
// that can give a result back to a script. Handlers that change something, or that deal with files
// or colls, pass their arguments on to the dictobj functions and return 0. Those that answer fill
// the result atom, and some return -1 when there is nothing to give. Values from "get" are copies
// that the script owns, while the string from "stringify" stays in the wrapper. dictwrap_initclass
// has to run before for_script can make wrappers of its own.
zubclass* s_dictwrap_class;

// A missing name becomes the empty symbol, which an export takes as a request for the dialog.
static symbol* name_argument(long argc, atom* argv) {
    return argc > 0 ? atom_getsym(argv) : common_sym(empty);
}

// Changes.

static long dictwrap_clear(dictobj* x, symbol*, long, atom*, atom*) {
    dictobj_clear(x);
    return 0;
}

// The function is a template argument, so each message gets a handler of its own with the
// signature that the class expects. Without an argument nothing is called.
template <void (*change)(dictobj*, symbol*)>
static long dictwrap_named(dictobj* x, symbol*, long argc, atom* argv, atom*) {
    if (argc > 0)
        change(x, name_argument(argc, argv));
    return 0;
}

template <void (*change)(dictobj*, symbol*, long, atom*)>
static long dictwrap_change(dictobj* x, symbol* selector, long argc, atom* argv, atom*) {
    // The selector goes along because one function serves several messages: dictobj_import treats
    // "readany" differently from "import_json".
    change(x, selector, argc, argv);
    return 0;
}

// Answers.

static void answer_object(atom* result, void* x) {
    // On null the result atom stays as the caller set it.
    if (x)
        atom_setobj(result, x);
}

// What the script gets belongs to it: a wrapper around a copy, or a copy.
static atom for_script(const atom& value) {
    // The mark goes on a copy, as the value itself still belongs to the dictionary.
    atom given = value;
    atom_marktotext(&given);
    if (value.type != ATYPE_OBJ)
        return given;
    if (!atomisdictionary(&value)) {
        // A null object or a failed clone gives an empty atom instead of an object atom that holds
        // null.
        void* const copy = value.value.as_obj ? object_clone(value.value.as_obj) : nullptr;
        return copy ? atom{ATYPE_OBJ, {.as_obj = copy}} : atom{};
    }
    void* const wrapper = dictobj_new("dictwrap"_sym, 0, nullptr);
    if (!wrapper)
        return {};
    DictInUse dict((dictobj*)wrapper);
    // The contents are cloned into the wrapper's own dictionary, so what the script changes there
    // doesn't reach the dictionary it came from.
    dictionary_clone_to_existing((_dictionary*)value.value.as_obj, dict.root);
    return {ATYPE_OBJ, {.as_obj = wrapper}};
}

static long dictwrap_get(dictobj* x, symbol*, long argc, atom* argv, atom* result) {
    if (argc < 1)
        return -1;
    DictInUse dict(x);
    HeldPath path;
    _dictionary* where;
    symbol* key;
    // Marks that the key had no index. A value such as -1 wouldn't do, since it must stay distinct
    // and fail the range check below.
    constexpr int32_t none = INT32_MIN;
    int32_t index = none;
    // Only the parsing of the key is silenced, and the former setting returns right after it,
    // before the ways out of this method.
    const bool before = dictobj_setsilent(x->quiet);
    const long missing = dictobj_key_parse_held(path, x, dict.root, argv, 0, &where, &key, &index);
    dictobj_setsilent(before);
    long count = 0;
    atom* atoms = nullptr;
    if (missing || dictionary_getatoms_ext(where, key, 0, &count, &atoms) || count < 1)
        return -1;
    // With three atoms, index 2 leaves just the last one, which is then answered as a single
    // value. Index 3 is out of range and gives -1.
    if (index != none) {
        if (index < 0 || index >= count)
            return -1;
        atoms += index;
        count = 1;
    }
    if (count == 1) {
        *result = for_script(*atoms);
        return 0;
    }
    // The first array is only a step towards the clone and is freed whether or not the cloning
    // worked.
    _atomarray* const whole = atomarray_new(count, atoms);
    _atomarray* const copy = whole ? atomarray_clone(whole) : nullptr;
    object_free(whole);
    if (!copy)
        return -1;
    // The flag is set on the clone alone. It then frees its own objects, while freeing the first
    // array leaves those of the dictionary in place.
    atomarray_flags(copy, ATOMARRAY_FLAG_FREECHILDREN);
    std::for_each_n(copy->av, copy->ac, [](atom& a) { atom_marktotext(&a); });
    atom_setobj(result, copy);
    return 0;
}

static long dictwrap_keys(dictobj* x, symbol*, long argc, atom* argv, atom* result) {
    _atomarray* const keys = dictobj_keys(x, argc > 0 && long_of(argv[0]));
    // An empty list of keys is freed here and told as -1, so the script gets no array of length 0.
    if (keys && atomarray_getsize(keys) < 1) {
        object_free(keys);
        return -1;
    }
    answer_object(result, keys);
    return keys ? 0 : -1;
}

static long dictwrap_contains(dictobj* x, symbol*, long argc, atom* argv, atom* result) {
    atom_setlong(result, argc > 0 && dictobj_contains(x, name_argument(argc, argv)));
    return 0;
}

static long dictwrap_names(dictobj*, symbol*, long argc, atom* argv, atom* result) {
    answer_object(result, dictobj_names(argc > 0 && long_of(argv[0])));
    return 0;
}

static long dictwrap_getsize(dictobj* x, symbol*, long argc, atom* argv, atom* result) {
    // The size starts at 0, which is also the answer if no key is given.
    long size = 0;
    if (argc > 0)
        dictobj_getsize(x, argv, &size);
    atom_setlong(result, size);
    return 0;
}

static long dictwrap_gettype(dictobj* x, symbol*, long argc, atom* argv, atom* result) {
    // A key without a type answers the number 0, not a symbol, so the script can test it as false.
    if (symbol* const type = argc > 0 ? dictobj_gettype(x, argv) : nullptr)
        atom_setsym(result, type);
    else
        atom_setlong(result, 0);
    return 0;
}

static long dictwrap_stringify(dictobj* x, symbol*, long, atom*, atom* result) {
    jsonwriter* const writer = jsonwriter_new();
    sysmem_handle json = nullptr;
    if (!writer)
        return -1;
    {
        // The dictionary is held only while the writer goes through it, not while the string is
        // made.
        DictInUse dict(x);
        jsonwriter_writedictionary(writer, dict.root);
    }
    if (!jsonwriter_getoutput(writer, &json) && json) {
        // The wrapper keeps one string object and refills it. A script that calls "stringify"
        // twice gets the same object, and its first result then shows the new text.
        if (x->text)
            string_setvaluetext(x->text, *json);
        else
            x->text = string_new(*json);
        answer_object(result, x->text);
    }
    object_free(writer);
    return json ? 0 : -1;
}

// Files and colls.

static long dictwrap_export(dictobj* x, symbol*, long argc, atom* argv, atom*) {
    // Goes on even without an argument, unlike dictwrap_named, because the empty name opens the
    // dialog.
    dictobj_export(x, name_argument(argc, argv));
    return 0;
}

static long dictwrap_writeagain(dictobj* x, symbol*, long, atom*, atom*) {
    dictobj_writeagain(x);
    return 0;
}

void dictwrap_initclass() {
    zubclass* const c = class_new("dictwrap", (method)dictobj_new, (method)dictobj_free,
                                  sizeof(dictobj), nullptr, ATYPE_GIMME, 0);
    // ATYPE_GIMMEBACK goes with handlers that take a result atom as their last parameter, so
    // handlers that answer nothing must have it as well.
    const messagerow methods[] = {
        {"clear", (method)dictwrap_clear, {ATYPE_GIMMEBACK}},
        {"remove", (method)dictwrap_named<dictobj_remove>, {ATYPE_GIMMEBACK}},
        {"clone", (method)dictwrap_named<dictobj_clone>, {ATYPE_GIMMEBACK}},
        {"get", (method)dictwrap_get, {ATYPE_GIMMEBACK}},
        {"set", (method)dictwrap_change<dictobj_set>, {ATYPE_GIMMEBACK}},
        {"replace", (method)dictwrap_change<dictobj_set>, {ATYPE_GIMMEBACK}},
        {"append", (method)dictwrap_change<dictobj_append>, {ATYPE_GIMMEBACK}},
        {"parse", (method)dictwrap_change<dictobj_parse>, {ATYPE_GIMMEBACK}},
        {"setparse", (method)dictwrap_change<dictobj_setparse>, {ATYPE_GIMMEBACK}},
        {"getkeys", (method)dictwrap_keys, {ATYPE_GIMMEBACK}},
        {"contains", (method)dictwrap_contains, {ATYPE_GIMMEBACK}},
        {"getnames", (method)dictwrap_names, {ATYPE_GIMMEBACK}},
        {"getsize", (method)dictwrap_getsize, {ATYPE_GIMMEBACK}},
        {"gettype", (method)dictwrap_gettype, {ATYPE_GIMMEBACK}},
        {"stringify", (method)dictwrap_stringify, {ATYPE_GIMMEBACK}},
        {"import_json", (method)dictwrap_change<dictobj_import>, {ATYPE_GIMMEBACK}},
        {"import_yaml", (method)dictwrap_change<dictobj_import>, {ATYPE_GIMMEBACK}},
        {"readany", (method)dictwrap_change<dictobj_import>, {ATYPE_GIMMEBACK}},
        {"export_json", (method)dictwrap_export, {ATYPE_GIMMEBACK}},
        {"export_yaml", (method)dictwrap_export, {ATYPE_GIMMEBACK}},
        {"writeagain", (method)dictwrap_writeagain, {ATYPE_GIMMEBACK}},
        {"pull_from_coll", (method)dictwrap_named<dictobj_pullcoll>, {ATYPE_GIMMEBACK}},
        {"push_to_coll", (method)dictwrap_named<dictobj_pushcoll>, {ATYPE_GIMMEBACK}},
    };
    class_addmessages(c, methods);
    atom on = long_value(1);
    // The methods must have been added before this, since the attribute is put on the method
    // objects that the class finds by name.
    for (const char* name :
         {"set", "replace", "append", "parse", "setparse"}) // may get a script's objects
        object_addattr_atoms(class_getmethod_object(c, gensym(name)), "atomex", "long"_sym, 0, 1,
                             &on);
    dictobj_addnameattributes(c);
    c->flags |= 0x2;
    s_dictwrap_class = c;
    class_register(common_sym(nobox), c);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

/*
 * Gives dictionaries names in the registry, so that they can leave through outlets as text and be
 * found again by whoever receives it. Outgoing atoms lose their object pointers: a dictionary
 * becomes a symbol made from its name, other objects a placeholder. On the way in,
 * dictobj_convertatoms turns such symbols back into clones. Lookups by name hand out a reference
 * that goes back through dictobj_release. The last part walks key paths like a::b[2] through
 * nested dictionaries, and a flag per thread decides whether a missing step is reported.
 */
#include "kernel/containers/dictobj.h"

#include "kernel/attributes/registry_private.h"
#include "kernel/containers/dictionary.h"
#include "kernel/containers/heldpath.h"
#include "kernel/object/header.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/commonsyms.h"
#include "zub/object.h"
#include "zub/outlet.h"
#include "zub/post.h"
#include "zub/registry.h"
#include "zub/symbol.h"
#include "zub/zubstring.h"

#include <algorithm>
#include <charconv>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <string>
#include <string_view>
#include <utility>

// --- Names

_dictionary* dictobj_register(_dictionary* d, symbol** name) {
    // A missing or empty name is replaced by a unique one, which is written back when the caller
    // gave a place for it. With a null place, dictobj_namefromptr still tells the name afterwards.
    if (!name || !*name || *name == common_sym(empty)) {
        symbol* const made = symbol_unique();
        if (name)
            *name = made;
        return (_dictionary*)object_register(common_sym(dictionary), made, d);
    }
    return (_dictionary*)object_register(common_sym(dictionary), *name, d);
}

long dictobj_unregister(_dictionary* d) {
    return object_unregister(d);
}

_dictionary* dictobj_findregistered_retain(symbol* name) {
    if (!name || name == common_sym(empty))
        return nullptr;
    RegistryLock hold; // or its last owner might free it before it is retained
    void* const found = object_findregistered(common_sym(dictionary), name);
    symbol* own;
    // The registry is asked which name it has for this pointer, and the second registration below
    // goes under that one. It is the reference that the caller gives back with dictobj_release.
    if (!found || object_findregisteredbyptr(nullptr, &own, found))
        return nullptr;
    // Unlike object_retain, this also stops another thread that is about to free it.
    return (_dictionary*)object_register(common_sym(dictionary), own, found);
}

_dictionary* dictobj_findregistered_clone(symbol* name) {
    _dictionary* const found = dictobj_findregistered_retain(name);
    if (!found)
        return nullptr;
    // The registry's lock is no longer held here: the reference alone keeps the original alive
    // while it is copied. The copy belongs to the caller.
    auto* const copy = (_dictionary*)object_clone(found);
    dictobj_release(found);
    return copy;
}

long dictobj_release(_dictionary* d) {
    object_release(d);
    return KERR_NONE;
}

// A dictionary whose registration is in another name space counts as unnamed, just like null or an
// unregistered one.
symbol* dictobj_namefromptr(_dictionary* d) {
    symbol* name_space = nullptr;
    symbol* name = nullptr;
    if (!d || object_findregisteredbyptr(&name_space, &name, d) ||
        name_space != common_sym(dictionary))
        return nullptr;
    return name;
}

// --- Atoms that leave and arrive

static bool is_class(const void* x, symbol* name) {
    // Only a pointer that passes as an object is asked for its class, since an atom may hold
    // something else.
    return looks_like_object(x) && object_classname(const_cast<void*>(x)) == name;
}

static symbol* single_symbol(symbol* name) {
    if (symbol* const single = reg_object_singlesym(common_sym(dictionary), name))
        return single;
    error("could not create registered object single symbol for %s", name->name);
    // Built by hand with the prefix that from_single_symbol looks for: a dictionary named u7
    // becomes obj:dictionary:u7.
    return gensym((std::string("obj:dictionary:") + name->name).c_str());
}

// Replaces an object in the atom by a symbol and returns 1; other atoms stay as they are and give
// 0. With flags set, a dictionary is retained and, if needed, named, so that the symbol can be
// resolved later. With 0 nothing is retained, and an unnamed dictionary becomes mere placeholder
// text.
long dictobj_atom_safety_flags(atom* a, long flags) {
    if (a->type != ATYPE_OBJ)
        return 0;
    void* const x = a->value.as_obj;
    symbol* text = gensym("<other-object>");
    if (is_class(x, common_sym(dictionary))) {
        auto* const d = (_dictionary*)x;
        symbol* name = dictobj_namefromptr(d);
        if (flags && name)
            object_retain(d);
        else if (flags) {
            object_retain(d); // whoever held it still does
            // Without a name nobody could look it up again. If none can be registered, the
            // reference just taken is given back and the placeholder goes out.
            if (!dictobj_register(d, &name)) {
                object_release(d);
                name = nullptr;
            }
        }
        text = name ? single_symbol(name) : gensym("<dictionary-object>");
    } else if (is_class(x, common_sym(atomarray))) {
        text = gensym("<atomarray-object>");
    } else if (is_class(x, common_sym(string))) {
        text = gensym("<string-object>");
    }
    atom_setsym(a, text);
    return 1;
}

long dictobj_atom_safety(atom* a) {
    return dictobj_atom_safety_flags(a, 0);
}

// Gives up one reference to a dictionary; other objects are left alone. The atom still holds the
// pointer afterwards, so it must not be used again unless somebody else keeps the dictionary
// alive.
long dictobj_atom_release(atom* a) {
    if (a->type != ATYPE_OBJ)
        return a->type;
    if (is_class(a->value.as_obj, common_sym(dictionary)))
        object_release(a->value.as_obj);
    return 0;
}

static void outlet_atoms_prefix(outlet* x, symbol* selector, long argc, atom* argv) {
    // Outlets take the count as a short: 32767 atoms still fit, while 32768 would turn negative in
    // the casts below.
    if (argc > INT16_MAX)
        return error("message too long: %ld atoms", argc);
    if (selector && selector != common_sym(empty))
        outlet_anything(x, selector, (short)argc, argv);
    else
        outlet_atoms(x, (short)argc, argv);
}

static void send_dictionary(outlet* x, symbol* selector, _dictionary* d) {
    // Held until the outlet call returns, so that the dictionary outlives the message that carries
    // its name. If it has no name and can't get one, nothing is sent.
    object_retain(d);
    symbol* name = dictobj_namefromptr(d);
    if (!name && !dictobj_register(d, &name))
        name = nullptr;
    if (name) {
        atom message[2] = {};
        atom_setsym(message, common_sym(dictionary));
        atom_setsym(message + 1, name);
        outlet_atoms_prefix(x, selector, 2, message);
    }
    dictobj_release(d);
}

void dictobj_outlet_atoms_prefix(outlet* x, symbol* selector, long argc, atom* argv) {
    // Wherever it stands: receivers must not get a pointer that may be freed before they look.
    if (std::none_of(argv, argv + argc, [](const atom& a) { return a.type == ATYPE_OBJ; }))
        return outlet_atoms_prefix(x, selector, argc, argv);
    // One object alone is special: a null pointer sends nothing, and a dictionary goes out as the
    // word dictionary followed by its name. Other single objects go on to the replacement below.
    if (argc == 1) {
        if (!argv[0].value.as_obj)
            return;
        if (is_class(argv[0].value.as_obj, common_sym(dictionary)))
            return send_dictionary(x, selector, (_dictionary*)argv[0].value.as_obj);
    }
    atom room[64];
    // The caller's atoms keep their pointers; symbols replace them in this copy only.
    atom* const copy = atom_dynamic_start(room, std::size(room), argc);
    if (!copy)
        return error("out of memory");
    for (long i = 0; i < argc; ++i) {
        copy[i] = argv[i];
        // Receivers of a list look its dictionaries up later: they stay.
        dictobj_atom_safety_flags(copy + i, argc > 1);
    }
    outlet_atoms_prefix(x, selector, argc, copy);
    atom_dynamic_end(room, copy);
}

void dictobj_outlet_atoms(outlet* x, long argc, atom* argv) {
    dictobj_outlet_atoms_prefix(x, nullptr, argc, argv);
}

// The dictionary that a single symbol stands for, retained, or null.
static _dictionary* from_single_symbol(symbol* text) {
    symbol *name_space, *name;
    // The prefix is compared first, so that ordinary text is never split.
    if (strncmp(text->name, "obj:", 4) || reg_object_singlesym_split(text, &name_space, &name) ||
        name_space != common_sym(dictionary))
        return nullptr;
    return dictobj_findregistered_retain(name);
}

// Fills converted, which needs room for argc atoms, with things the caller may keep: dictionaries
// and strings are cloned, and so is the dictionary behind a single symbol or a dictwrap. A symbol
// or wrapper whose dictionary isn't found is copied unchanged, as is everything else.
long dictobj_convertatoms(long argc, atom* argv, void*, atom* converted) {
    for (long i = 0; i < argc; ++i) {
        converted[i] = argv[i];
        if (argv[i].type == ATYPE_SYM) {
            if (_dictionary* const d = from_single_symbol(argv[i].value.as_sym)) {
                atom_setobj(converted + i, object_clone(d));
                dictobj_release(d);
            }
        } else if (argv[i].type == ATYPE_OBJ) {
            void* const x = argv[i].value.as_obj;
            if (is_class(x, common_sym(dictionary)) || is_class(x, common_sym(string))) {
                atom_setobj(converted + i, object_clone(x));
            } else if (is_class(x, gensym("dictwrap"))) {
                // By its name: the wrapper may take another dictionary meanwhile.
                symbol* const name = object_attr_getsym(x, gensym("name"));
                if (_dictionary* const copy = dictobj_findregistered_clone(name))
                    atom_setobj(converted + i, copy);
            }
        }
    }
    return KERR_NONE;
}

symbol* dictobj_atomtotype(const atom* a) {
    if (!a)
        return common_sym(empty);
    switch (a->type) {
    case ATYPE_NOTHING:
        return gensym("null");
    case ATYPE_LONG:
        return ps_int;
    case ATYPE_FLOAT:
        return ps_float;
    case ATYPE_SYM:
        return ps_symbol;
    case ATYPE_OBJ:
        if (is_class(a->value.as_obj, common_sym(atomarray)))
            return gensym("array");
        return looks_like_object(a->value.as_obj) ? object_classname(a->value.as_obj)
                                                  : common_sym(empty);
    }
    return common_sym(empty);
}

// Checks that the candidate has at least one atom for each key of the pattern. A pattern value
// that starts with the symbol * accepts anything there. Extra keys in the candidate don't matter,
// and a pattern without keys accepts every candidate but null.
long dictobj_validate(_dictionary* pattern, _dictionary* candidate) {
    if (!pattern || !candidate)
        return 0;
    long count = 0;
    symbol** keys = nullptr;
    dictionary_getkeys_ordered(pattern, &count, &keys);
    long valid = 1;
    for (long i = 0; i < count && valid; ++i) {
        long wanted = 0, there = 0;
        atom *want = nullptr, *have = nullptr;
        dictionary_getatoms(pattern, keys[i], &wanted, &want);
        dictionary_getatoms(candidate, keys[i], &there, &have);
        if (there < 1) {
            valid = 0;
        } else if (wanted < 1 || want[0].type != ATYPE_SYM ||
                   strcmp(want[0].value.as_sym->name, "*")) {
            // Longer lists pass: for the pattern 1 2, the candidate 1 2 3 is valid, while 1 alone
            // or 1 3 is not. Types must agree, so 1 doesn't match 1.0, and objects match only as
            // the same pointer, not by their contents.
            valid = there >= wanted;
            for (long n = 0; n < wanted && valid; ++n)
                valid =
                    want[n].type == have[n].type && want[n].value.as_long == have[n].value.as_long;
        }
    }
    if (keys)
        dictionary_freekeys(pattern, count, keys);
    return valid;
}

// --- Key paths

static thread_local bool s_silent;

// The old state is returned so that nested callers can each restore what they found.
bool dictobj_setsilent(bool silent) {
    return std::exchange(s_silent, silent);
}

static symbol* symbol_of(std::string_view text) {
    return gensym(std::string(text).c_str());
}

// The dictionary in a list, for a component such as "name[2]". False when it isn't written so.
static bool step_to_index(_dictionary* d, std::string_view component, _dictionary** next) {
    const size_t open = component.rfind('[');
    if (component.empty() || component.back() != ']' || open == component.npos)
        return false;
    long index = -1;
    // The closing bracket is the end, and the number must reach right up to it: name[2] gives 2,
    // while name[], name[2x] and name[-1] return false.
    const char* const end = component.data() + component.size() - 1;
    const auto read = std::from_chars(component.data() + open + 1, end, index);
    if (read.ec != std::errc() || read.ptr != end || index < 0)
        return false;
    // An index past the end of the list, or a place without a dictionary, still returns true, with
    // next set to null.
    long argc = 0;
    atom* argv = nullptr;
    dictionary_getatoms(d, symbol_of(component.substr(0, open)), &argc, &argv);
    *next = index < argc && argv[index].type == ATYPE_OBJ &&
                    is_class(argv[index].value.as_obj, common_sym(dictionary))
                ? (_dictionary*)argv[index].value.as_obj
                : nullptr;
    return true;
}

static const char* text_of(_string* x) {
    // A std::string can't be made from a null pointer.
    const char* const text = string_getptr(x);
    return text ? text : "";
}

static _dictionary* step(void* owner, _dictionary* d, std::string_view component, bool create) {
    symbol* const name = symbol_of(component);
    void* held = nullptr;
    // The whole component is tried as a key first, so a dictionary stored under the literal key
    // name[2] wins over the third one in the list called name.
    if (!dictionary_getdictionary(d, name, &held) && held)
        return (_dictionary*)held;
    _dictionary* next = nullptr;
    const bool indexed = step_to_index(d, component, &next);
    // Only plain names are created, never places in a list. A new dictionary that can't be
    // appended has no owner yet and is freed here.
    if (!indexed && create && (next = dictionary_new())) {
        if (!dictionary_appenddictionary(d, name, next))
            return next;
        object_free(next);
        next = nullptr;
    }
    if (!next && !s_silent)
        object_error(owner, "no dictionary named %s, cannot access values", name->name);
    return next;
}

// Splits a key such as a::b[1]: it steps into a, then yields that dictionary, the key b and the
// index 1. On failure the results are not written, but dictionaries created on the way stay.
static long parse_key(HeldPath* path, void* owner, _dictionary* d, atom* key, char create,
                      _dictionary** found, symbol** foundkey, int32_t* index) {
    std::string text;
    if (!d || !key)
        return KERR_GENERIC;
    if (key->type == ATYPE_SYM && !strpbrk(key->value.as_sym->name, ":]")) { // most of them
        *found = d;
        *foundkey = key->value.as_sym;
        // Without a colon or closing bracket there is neither path nor index: the symbol itself is
        // the key, and index keeps its value. Callers must therefore set it beforehand.
        return KERR_NONE;
    }
    if (key->type == ATYPE_SYM)
        text = key->value.as_sym->name;
    else if (key->type == ATYPE_LONG)
        text = std::to_string(key->value.as_long);
    else if (key->type == ATYPE_OBJ && is_class(key->value.as_obj, common_sym(string)))
        text = text_of((_string*)key->value.as_obj);
    else
        return KERR_GENERIC;

    // This view points into text, which has to outlive the walk. Only a key with :: is cut to 2047
    // characters.
    std::string_view rest = text;
    if (rest.find("::") != rest.npos)
        rest = rest.substr(0, 2047);
    for (size_t colon; (colon = rest.find("::")) != rest.npos; rest.remove_prefix(colon + 2)) {
        if (!(d = step(owner, d, rest.substr(0, colon), create)))
            return KERR_GENERIC;
        if (path)
            path->hold(d);
    }

    // A caller that passes no index gets the brackets as part of the key.
    if (const size_t open = rest.rfind('[');
        index && !rest.empty() && rest.back() == ']' && open != rest.npos) {
        const std::string digits(rest.substr(open + 1));
        char* end;
        // Base 0 also reads hexadecimal and octal, so [0x10] is 16 and [010] is 8. The bracket
        // left at the end stops strtol. [x] gives -1, and [3000000000] is clamped to 2147483647
        // instead of wrapping in the cast.
        const long number = strtol(digits.c_str(), &end, 0);
        // What is no number is no place in a list, as one that is too large.
        *index = end == digits.c_str() ? -1
                                       : (int32_t)std::clamp(number, -(long)INT32_MAX,
                                                             (long)INT32_MAX);
        rest = rest.substr(0, open);
    }
    *found = d;
    *foundkey = symbol_of(rest);
    return KERR_NONE;
}

long dictobj_key_parse(void* owner, _dictionary* d, atom* key, char create, _dictionary** found,
                       symbol** foundkey, int32_t* index) {
    return parse_key(nullptr, owner, d, key, create, found, foundkey, index);
}

// The caller must already be in a transaction on d. The path then holds each nested dictionary
// that is entered, but not d itself.
long dictobj_key_parse_held(HeldPath& path, void* owner, _dictionary* d, atom* key, char create,
                            _dictionary** found, symbol** foundkey, int32_t* index) {
    needs_transaction(d);
    return parse_key(&path, owner, d, key, create, found, foundkey, index);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

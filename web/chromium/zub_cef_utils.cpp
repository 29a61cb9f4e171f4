/*
 * Converts between the program's atoms, dictionaries and atom arrays and the Value trees that
 * pages exchange. write_atom and write_dictionary call each other on the way to values, read_value
 * and SetZubDictionaryFromDictionary on the way back. Objects that SetAtomsFromList makes belong
 * to the Atoms it returns, which releases them when it ends. Since messages carry a dictionary as
 * a word and a name, the two Replace functions register objects and look them up again.
 */
#include "web/chromium/zub_cef_utils.h"

#include "kernel/checks.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "zub/atom.h"
#include "zub/atomarray.h"
#include "zub/dictionary.h"
#include "zub/dictobj.h"
#include "zub/object.h"
#include "zub/registry.h"
#include "zub/symbol.h"
#include "zub/zubstring.h"

namespace chromium {

// Also ends the descent into a dictionary that contains itself.
constexpr int deepest = 100;

static void write_dictionary(_dictionary* from, Dictionary& to, int depth);

// False when the atom has no counterpart.
static bool write_atom(const atom& from, Value& to, int depth) {
    switch (from.type) {
    case ATYPE_LONG:
        to = (int)from.value.as_long;
        return true;
    case ATYPE_FLOAT:
        to = from.value.as_float;
        return true;
    case ATYPE_SYM:
        to = from.value.as_sym ? from.value.as_sym->name : "";
        return true;
    case ATYPE_OBJ:
        break;
    default:
        return false;
    }
    if (auto* const text = (_string*)atom_getobjclass(&from, "string"_sym)) {
        const char* const characters = string_getptr(text);
        if (characters)
            to = characters;
        return characters;
    }
    // Strings were dealt with above, since they hold nothing further and may stand at any depth.
    // Containers are written at depths 0 to 99.
    if (depth == deepest)
        return false;
    if (auto* const array = (_atomarray*)atom_getobjclass(&from, "atomarray"_sym)) {
        long count = 0;
        atom* atoms = nullptr;
        atomarray_getatoms(array, &count, &atoms);
        // All items begin as null, and the results are ignored below, so 1, an unknown object and
        // 3 give 1, null, 3 and the indexes still match.
        List list(count);
        for (long i = 0; i < count; ++i)
            write_atom(atoms[i], list[i], depth + 1);
        to = std::move(list);
        return true;
    }
    if (auto* const dictionary = (_dictionary*)atom_getobjclass(&from, "dictionary"_sym)) {
        Dictionary entries;
        write_dictionary(dictionary, entries, depth + 1);
        to = std::move(entries);
        return true;
    }
    return false;
}

static void write_dictionary(_dictionary* from, Dictionary& to, int depth) {
    dictionary_transaction_lock(from);
    for (symbol* const key : keys_of(from)) {
        atom value{};
        Value written;
        if (!dictionary_getatom(from, key, &value) && write_atom(value, written, depth))
            to.push_back({key->name, std::move(written)});
    }
    dictionary_transaction_unlock(from);
}

void SetListFromAtoms(long count, const atom* atoms, List& list, int offset) {
    main_thread_only();
    // Grows but never shrinks: a list of two with offset 1 and count 3 gets four items, and the
    // first stays. Neither number may be negative.
    if (list.size() < size_t(offset + count))
        list.resize(offset + count);
    for (long i = 0; i < count; ++i)
        write_atom(atoms[i], list[offset + i], 0);
}

void SetDictionaryFromZubDictionary(_dictionary* dictionary, Dictionary& engineDictionary) {
    main_thread_only();
    // Adds to what the target holds; the way back clears its target first.
    write_dictionary(dictionary, engineDictionary, 0);
}

static atom read_value(const Value& from) {
    atom to{};
    switch (from.kind()) {
    case Kind::boolean:
        atom_setlong(&to, from.boolean());
        break;
    case Kind::integer:
        atom_setlong(&to, from.integer());
        break;
    case Kind::floating:
        atom_setfloat(&to, from.number());
        break;
    case Kind::string:
        // Symbols are made from C strings, so a text ends at its first zero character.
        atom_setsym(&to, gensym(from.string().c_str()));
        break;
    case Kind::dictionary: {
        _dictionary* const made = dictionary_new();
        SetZubDictionaryFromDictionary(from.dictionary(), made);
        atom_setobj(&to, made);
        break;
    }
    case Kind::list: {
        std::vector<atom> atoms;
        for (const Value& each : from.list())
            atoms.push_back(read_value(each));
        _atomarray* const made = atomarray_new((long)atoms.size(), atoms.data());
        // Atoms releases only the outermost objects, so objects within the array have to go with
        // it.
        atomarray_flags(made, ATOMARRAY_FLAG_FREECHILDREN);
        atom_setobj(&to, made);
        break;
    }
    default:
        break;
    }
    return to;
}

void SetZubDictionaryFromDictionary(const Dictionary& engineDictionary, _dictionary* dictionary) {
    main_thread_only();
    dictionary_transaction_lock(dictionary);
    dictionary_clear(dictionary);
    for (const Entry& each : engineDictionary) {
        atom value = read_value(each.value);
        dictionary_appendatom(dictionary, gensym(each.key.c_str()), &value);
    }
    dictionary_transaction_unlock(dictionary);
}

// A moved-from Atoms has empty vectors, so each reference is released once, by the last holder.
Atoms::~Atoms() {
    for (void* each : taken)
        object_release(each);
}

Atoms SetAtomsFromList(const List& list, size_t offset) {
    main_thread_only();
    Atoms made;
    for (size_t i = offset; i < list.size(); ++i) {
        made.atoms.push_back(read_value(list[i]));
        if (made.atoms.back().type == ATYPE_OBJ)
            made.taken.push_back(made.atoms.back().value.as_obj);
    }
    return made;
}

Atoms ReplaceObjectsWithNamedReferences(Atoms atoms) {
    Atoms made;
    atoms.taken.clear(); // each gets a name, or is released below
    for (const atom& each : atoms.atoms) {
        if (each.type != ATYPE_OBJ) {
            made.atoms.push_back(each);
            continue;
        }
        auto* dictionary = (_dictionary*)atom_getobjclass(&each, "dictionary"_sym);
        if (!dictionary) {
            dictionary = dictionary_new();
            // The array now belongs to the dictionary around it, so only that one is released from
            // here on.
            dictionary_appendatomarray(dictionary, "array"_sym, each.value.as_obj);
        }
        symbol* name = nullptr;
        // Without a name nothing can refer to the object, so it is left out and the message gets
        // shorter.
        if (!dictobj_register(dictionary, &name)) {
            object_release(dictionary);
            continue;
        }
        made.taken.push_back(dictionary);
        atom reference[2] = {};
        atom_setsym(&reference[0], "dictionary"_sym);
        atom_setsym(&reference[1], name);
        // One atom becomes two: 5 and a dictionary turn into 5, "dictionary" and its name.
        made.atoms.insert(made.atoms.end(), reference, reference + 2);
    }
    return made;
}

Atoms ReplaceNamedDictReferencesWithObjects(long count, const atom* atoms) {
    Atoms made;
    for (long i = 0; i < count; ++i) {
        made.atoms.push_back(atoms[i]);
        if (i + 1 == count || atoms[i].type != ATYPE_SYM || atoms[i + 1].type != ATYPE_SYM ||
            atoms[i].value.as_sym != "dictionary"_sym)
            continue;
        if (_dictionary* const found = dictobj_findregistered_retain(atoms[i + 1].value.as_sym)) {
            atom_setobj(&made.atoms.back(), found);
            made.taken.push_back(found);
            // Skips the name, which the object replaces too. When no dictionary has it, both words
            // stay as plain symbols.
            ++i;
        }
    }
    return made;
}

} // namespace chromium

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

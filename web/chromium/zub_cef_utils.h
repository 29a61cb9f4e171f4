// Atoms, dictionaries and atom arrays to and from the values that pages know.
//
// Integers keep their low 32 bits. What has no counterpart becomes null, or an empty atom. Nothing
// is converted deeper than 100 levels. Main thread.
#pragma once

#include "web/chromium/value.h"
#include "zub/base.h"

typedef struct _dictionary _dictionary;

namespace chromium {

// From `offset` on; the list grows as needed. What can't be written leaves its place as it was.
void SetListFromAtoms(long count, const atom* atoms, List& list, int offset);
void SetDictionaryFromZubDictionary(_dictionary* dictionary, Dictionary& engineDictionary);

void SetZubDictionaryFromDictionary(const Dictionary& engineDictionary, _dictionary* dictionary);

// Atoms that this code made. They release what it took for them, and nothing that a page only
// named.
class Atoms {
public:
    Atoms() = default;
    Atoms(Atoms&& other) noexcept = default;
    Atoms& operator=(Atoms&&) = delete;
    ~Atoms();

    long count() const { return (long)atoms.size(); }
    atom* get() { return atoms.data(); }

private:
    friend Atoms SetAtomsFromList(const List& list, size_t offset);
    friend Atoms ReplaceObjectsWithNamedReferences(Atoms atoms);
    friend Atoms ReplaceNamedDictReferencesWithObjects(long count, const atom* atoms);

    std::vector<atom> atoms;
    std::vector<void*> taken; // references to objects that are among the atoms, or their names
};

Atoms SetAtomsFromList(const List& list, size_t offset = 0);

// Dictionaries travel in messages as "dictionary" and their name, which lasts as long as the atoms
// do, unless a receiver keeps the dictionary. An atom array travels in a dictionary, as "array".
Atoms ReplaceObjectsWithNamedReferences(Atoms atoms);
// The other way round: where a dictionary has that name, it takes the place of both words.
Atoms ReplaceNamedDictReferencesWithObjects(long count, const atom* atoms);

} // namespace chromium

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// Dictionaries by name, as messages carry them: "dictionary" and the name, or one symbol for each
// inside a longer list.
//
// Any thread. What is found is kept until dictobj_release.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct _dictionary _dictionary;
struct outlet;

// Takes the dictionary over, under the name or, when that is null or empty, a new one, which is
// written back. Returns what has the name now: the dictionary given, or the one that had it before.
// Null: the dictionary is still the caller's.
_dictionary* dictobj_register(_dictionary* d, symbol** name);
long dictobj_unregister(_dictionary* d);
_dictionary* dictobj_findregistered_retain(symbol* name); // or null
_dictionary* dictobj_findregistered_clone(symbol* name);  // a copy for the caller, or null
long dictobj_release(_dictionary* d);
symbol* dictobj_namefromptr(_dictionary* d); // or null

// An object becomes a symbol that can travel: 1, or 0 for what is no object. With flag 1 a
// dictionary gets a name when it has none, and is kept for those who look it up.
long dictobj_atom_safety(atom* a);
long dictobj_atom_safety_flags(atom* a, long flags);
long dictobj_atom_release(atom* a);

// Send atoms, dictionaries by their names.
void dictobj_outlet_atoms(struct outlet* x, long argc, atom* argv);
void dictobj_outlet_atoms_prefix(struct outlet* x, symbol* selector, long argc, atom* argv);

// Follows a path such as "a::b[1]::c" to the dictionary that holds its last key. 0 or -1, which the
// owner reports. `index` may be null: then brackets belong to the key. Without brackets it stays.
long dictobj_key_parse(void* owner, _dictionary* d, atom* key, char create, _dictionary** found,
                       symbol** foundkey, int32_t* index);

// Copies atoms that came in, with clones of the dictionaries and strings in them.
long dictobj_convertatoms(long argc, atom* argv, void* ignored, atom* converted);
symbol* dictobj_atomtotype(const atom* a); // "int", "array", "dictionary"...
// 1 when the candidate has all keys of the pattern, with the same values; "*" stands for any.
long dictobj_validate(_dictionary* pattern, _dictionary* candidate);

// The form in which a dictionary is typed into a message: name : foo size : 3 4 sub : { a : 1 }

// Its JSON text, for sysmem_freeptr.
long dictobj_jsonfromstring(long* length, char** json, const char* text);
// What `*d` held before is freed. `message` may be null or has room for 256 bytes.
long dictobj_dictionaryfromstring(_dictionary** d, const char* text, int isjson, char* message);
long dictobj_dictionaryfromatoms(_dictionary** d, long argc, const atom* argv);
// Also takes JSON text, plain or compressed. 0 even when no dictionary came out: test it.
long dictobj_dictionaryfromatoms_extended(_dictionary** d, void* ignored, long argc,
                                          const atom* argv);
// With a count and an array (of sysmem_newptr), that array is used, or replaced when too small.
long dictobj_dictionarytoatoms(_dictionary* d, long* argc, atom** argv);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// Dictionaries by name: what only the system itself uses.
#pragma once

#include "zub/dictobj.h"

extern "C" {
void dictobj_initclass();

// As dictobj_atom_safety_flags with flag 1, for an atom of a list that is being sent. A dictionary is
// kept until a thousand others have been sent after it.
void dictobj_atom_safety_sent(atom* a);

// Whether dictobj_key_parse keeps quiet on the calling thread. Returns the state before.
bool dictobj_setsilent(bool silent);
}

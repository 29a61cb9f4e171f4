// When the text of a box is typed anew, its object leaves what it was doing to the next one, if
// that is of the same class. For constructors.
#pragma once

#include "zub/dictionary.h"
#include "zub/symbol.h"

// What the old object wrote with "appendprogress". Null: there was none, or the box brings it
// later, as its text means the same.
inline _dictionary* progress_left(const char* classname) {
    auto* const old = (_dictionary*)gensym("__newobj_old_object__")->thing;
    symbol* name = nullptr;
    void *kept = nullptr, *progress = nullptr;
    if (!old || dictionary_hasentry(old, gensym("newobj_old_object_sametext")) ||
        dictionary_getsym(old, gensym("newobj_old_object_classname"), &name) ||
        name != gensym(classname) ||
        dictionary_getdictionary(old, gensym("newobj_old_object_dictionary"), &kept) || !kept ||
        dictionary_getdictionary((_dictionary*)kept, gensym("progress"), &progress))
        return nullptr;
    return (_dictionary*)progress;
}

// What an object of this class wrote with "appendtodictionary", for the new one: it stands in the
// file, or comes from the object whose box was typed over. Null: nothing.
inline _dictionary* saved_before(const char* classname) {
    auto* const old = (_dictionary*)gensym("__newobj_old_object__")->thing;
    symbol* name = nullptr;
    void* d = nullptr;
    if (!old)
        return (_dictionary*)gensym("#D")->thing;
    if (!dictionary_getsym(old, gensym("newobj_old_object_classname"), &name) &&
        name == gensym(classname))
        dictionary_getdictionary(old, gensym("newobj_old_object_dictionary"), &d);
    return (_dictionary*)d;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// Boxes from a text: what scripts and windows write instead of a whole dictionary.

#include "kernel/containers/dictionary.h"
#include "kernel/containers/dictionary_files.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/saving/patcherfile.h"
#include "zub/atom.h"
#include "zub/dictionary.h"
#include "zub/jpatcher.h"
#include "zub/object.h"

#include <cstdarg>
#include <string>

// made starts without a type, so null comes back when no box was made. The dictionary stays the
// caller's.
_jbox* newobject_fromdictionary(void* patcher, _dictionary* d) {
    atom argument, made{};
    atom_setobj(&argument, d);
    jpatcher_newobject(patcher, "newobject"_sym, 1, &argument, &made);
    return made.type == ATYPE_OBJ ? (_jbox*)made.value.as_obj : nullptr;
}

// Takes the record over, which may be null.
static _jbox* make_box(void* patcher, _dictionary* record) {
    _dictionary* const wrapper = record ? new_record() : nullptr;
    if (!wrapper) {
        object_free(record);
        return nullptr;
    }
    // The patcher wants {"box": {...}}, so the record is wrapped.
    _jbox* const box = add_record(wrapper, "box"_sym, record)
                           ? newobject_fromdictionary(patcher, wrapper)
                           : nullptr;
    // The wrapper owns the record once it is added, so both go here.
    object_free(wrapper);
    return box;
}

// Text that begins with "newobj" is taken as attributes: "newobj @hidden 1" is parsed as
// "@zubclass newobj @hidden 1". Anything else is what one would type into an object box: "metro
// 500" becomes a "newobj" with the text "metro 500". The caller owns the result.
_dictionary* dictionary_fromboxtext(const char* text) {
    if (std::string(text).starts_with("newobj"))
        return dictionary_fromtext((std::string("@zubclass ") + text).c_str());
    _dictionary* const d = new_record();
    if (d) {
        dictionary_appendsym(d, "zubclass"_sym, "newobj"_sym);
        dictionary_appendstring(d, "text"_sym, text);
    }
    return d;
}

_jbox* newobject_fromboxtext(void* patcher, const char* text) {
    return make_box(patcher, dictionary_fromboxtext(text));
}

_jbox* newobject_sprintf(void* patcher, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    _dictionary* const record = dictionary_vsprintf(format, arguments);
    va_end(arguments);
    // A format that can't be parsed may give a null record, which make_box turns into a null box.
    return make_box(patcher, record);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

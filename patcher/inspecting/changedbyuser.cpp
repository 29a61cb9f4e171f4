// Whether the user has changed an attribute: boxes that become others take only such values along.
#include "kernel/attributes/attributes.h"
#include "kernel/attributes/attributevalue.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/inspecting/attributequeries.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/path.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cmath>
#include <string_view>

// The dictionary is kept in a static and read at the first call. While the pointer is still null,
// as after a search that found no file, the next call searches again.
static _dictionary* transform_defaults() {
    static _dictionary* defaults;
    char file[PATH_NAME_SIZE];
    t_pathid folder = 0;
    if (!defaults && !locateanyfile("transform-defaults.json", file, &folder))
        dictionary_read(file, folder, &defaults);
    return defaults;
}

// Accepts u and nine digits: u123456789 passes, u1234 fails by its length.
static bool is_unique(const symbol* name) {
    const std::string_view text = name->name;
    return text.size() == 10 && text[0] == 'u' &&
           std::all_of(text.begin() + 1, text.end(), [](char c) { return c >= '0' && c <= '9'; });
}

// The type of the standard picks the comparison, so the two arguments cannot be swapped.
static bool atom_isdirty(const atom& value, const atom& standard) {
    // Rounding is forgiven: 0.5 against 0.50000005 is clean, against 0.501 dirty.
    if (standard.type == ATYPE_FLOAT)
        return std::abs(atom_getfloat(&value) - standard.value.as_float) > 1e-7;
    // This standard stands for any generated name, so only a value of another form is dirty.
    if (standard.type == ATYPE_SYM && standard.value.as_sym == "##uniqueid##"_sym)
        return value.type != ATYPE_SYM || !is_unique(value.value.as_sym);
    return !atom_equal(&value, &standard);
}

long object_attr_getdirty(void* x, symbol* name) {
    void* const attribute = object_attr_get(x, name);
    // An untouched attribute is clean whatever its value.
    if (!attribute || !((long)object_method(attribute, "getflags"_sym) & ATTR_FLAG_TOUCHED))
        return 0;
    const AttributeValue value(x, name);
    if (value.count < 1)
        return 0;
    _dictionary* const all = transform_defaults();
    long count = 0;
    atom* atoms = nullptr;
    // No standard, or one of another length, means changed. The counts must agree before
    // std::equal walks both arrays.
    if (object_attr_frozen(x, name) ||
        dictionary_getatoms(dictionary_in(all, object_classname(x)), name, &count, &atoms) ||
        count != value.count)
        return 1;
    // std::equal passes the standard first, hence the swap.
    return !std::equal(atoms, atoms + count, value.atoms,
                       [](const atom& a, const atom& b) { return !atom_isdirty(b, a); });
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

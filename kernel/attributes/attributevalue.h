// The value of an attribute, for as long as somebody looks at it.
#pragma once

#include "kernel/attributes/attributes.h"
#include "zub/atomlist.h"
#include "zub/object_attr.h"
#include "zub/sysmem.h"

#include <algorithm>

// Empty when there is no such attribute, or no object.
class AttributeValue {
public:
    AttributeValue(void* x, symbol* name, bool frozen = false) {
        if (!x ||
            (frozen ? object_attr_getvalueof_frozen(x, name, 0, &count, &atoms)
                    : object_attr_getvalueof(x, name, &count, &atoms)) ||
            !atoms)
            count = 0;
    }
    ~AttributeValue() {
        if (atoms)
            sysmem_freeptr(atoms);
    }
    AttributeValue(const AttributeValue&) = delete;
    AttributeValue& operator=(const AttributeValue&) = delete;

    bool equals(long othercount, const atom* other) const {
        return std::equal(atoms, atoms + count, other, other + othercount,
                          [](const atom& a, const atom& b) { return atom_equal(&a, &b) != 0; });
    }

    long count = 0;
    atom* atoms = nullptr;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// Makes objects from the records that files hold.
#pragma once

#include "zub/atom.h"
#include "zub/dictionary.h"
#include "zub/json.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"

#include <gtest/gtest.h>

inline _dictionary* parse_record(const char* json) { // the caller frees it
    jsonreader* const reader = jsonreader_new();
    atom result;
    EXPECT_EQ(jsonreader_parse(reader, json, &result), 0) << json;
    object_free(reader);
    return (_dictionary*)atom_getobj(&result);
}

// Takes the record over.
inline void* new_from_record(const char* name_space, const char* classname, _dictionary* record) {
    atom argument;
    atom_setobj(&argument, record);
    void* const x = object_new_typed(gensym(name_space), gensym(classname), 1, &argument);
    object_free(record);
    return x;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

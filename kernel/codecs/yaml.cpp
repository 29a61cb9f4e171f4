/*
 * Reads and writes dictionaries as YAML by forwarding to one object of the class "yaml", made on
 * first use and kept for good together with the two method pointers looked up on it.
 */
#include "kernel/codecs/yaml.h"

#include "kernel/checks.h"
#include "zub/commonsyms.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"

static void* s_yaml_obj;
static method s_read_yaml_fn;
static method s_write_yaml_fn;

void dictionary_yaml_init() {
    main_thread_only();
    // When the object can't be made, s_yaml_obj and both pointers stay null, so each call fails
    // with KERR_GENERIC and tries again.
    if (s_yaml_obj)
        return;
    s_yaml_obj = object_new_typed(common_sym(nobox), gensym("yaml"), 0, nullptr);
    if (!s_yaml_obj)
        return;
    s_read_yaml_fn = zgetfn(s_yaml_obj, gensym("dictionary_yamlread"));
    s_write_yaml_fn = zgetfn(s_yaml_obj, gensym("dictionary_yamlwrite"));
}

long dictionary_read_yaml(const char* name, short path, _dictionary** d) {
    main_thread_only();
    dictionary_yaml_init();
    if (!s_read_yaml_fn)
        return KERR_GENERIC;
    return (long)s_read_yaml_fn(s_yaml_obj, name, (long)path, d);
}

long dictionary_write_yaml(_dictionary* d, const char* name, short path) {
    main_thread_only();
    dictionary_yaml_init();
    if (!s_write_yaml_fn)
        return KERR_GENERIC;
    return (long)s_write_yaml_fn(s_yaml_obj, d, name, (long)path);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

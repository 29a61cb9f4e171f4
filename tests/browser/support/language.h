// A language in which a mark stands before each of these texts, for as long as it lives. What shows
// without one isn't translated.
//
//     const MarkedLanguage language({"Save", "%ld minutes"}); // "~Save", "~5 minutes"
#pragma once

#include "app/settings/translation.h"
#include "zub/hashtab.h"
#include "zub/object.h"
#include "zub/symbol.h"

#include <string>
#include <vector>

class MarkedLanguage {
public:
    explicit MarkedLanguage(const std::vector<std::string>& words) : texts(hashtab_new(0)) {
        hashtab_flags(texts, KFLAG_REF);
        for (const std::string& each : words)
            hashtab_store(texts, gensym(each.c_str()), gensym(("~" + each).c_str()));
        translation_core_map(texts);
    }
    ~MarkedLanguage() {
        translation_core_map(nullptr);
        object_free(texts);
    }
    MarkedLanguage(const MarkedLanguage&) = delete;

private:
    _hashtab* const texts;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

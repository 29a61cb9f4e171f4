/*
 * Turns a patcher or a box into short text that a test can compare. The lists of boxes and cords
 * are walked link by link. For the file, the object writes itself into a new dictionary, which is
 * printed and then freed, so the caller gets only a string.
 */
#include "tests/patcher/support/records.h"

#include "kernel/object/symbol_literal.h"
#include "patcher/fields.h"
#include "zub/atom.h"
#include "zub/jbox.h"
#include "zub/linklist.h"
#include "zub/object.h"

std::string boxes_of(const _jpatcher* p) {
    std::string all;
    for (const linklistelem* e = jpatcher_boxlist(p)->head; e; e = e->next)
        all += (all.empty() ? "" : " ") + std::string(((_jbox*)e->thing)->id->name);
    return all;
}

std::string cords_of(const _jpatcher* p) {
    std::string all;
    for (const linklistelem* e = jpatcher_linelist(p)->tail; e; e = e->prev) {
        const auto* const line = (const _jpatchline*)e->thing;
        all += (all.empty() ? "" : ", ") + std::string(line->box1->id->name) + ":" +
               std::to_string(line->outletnum) + "-" + line->box2->id->name + ":" +
               std::to_string(line->inletnum);
    }
    return all;
}

std::string saved(void* patcher) {
    _dictionary* const d = dictionary_new();
    jpatcher_appendtodictionary(patcher, d);
    const std::string text = json(d);
    object_free(d);
    return text;
}

std::string saved_box(_jbox* box, const char* key) {
    _dictionary* const d = dictionary_new();
    jbox_appendtodictionary(box, d);
    std::string text;
    if (key) {
        _dictionary* const part = dictionary_new();
        long count = 0;
        atom* atoms = nullptr;
        // Zero means that the key is there; otherwise the text stays empty.
        if (!dictionary_getatoms_ext(d, gensym(key), 0, &count, &atoms)) {
            atom value;
            dictionary_getatom(d, gensym(key), &value);
            dictionary_appendatom(part, gensym(key), &value);
            text = json(part);
            // From {"key":value} this keeps what follows the first colon, less the last brace.
            text = text.substr(text.find(':') + 1);
            text.pop_back();
            // The value still belongs to d, so it is taken out before part is freed.
            dictionary_chuckentry(part, gensym(key));
        }
        object_free(part);
    } else {
        text = json(d);
    }
    object_free(d);
    return text;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

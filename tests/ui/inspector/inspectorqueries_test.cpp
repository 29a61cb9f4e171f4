// What inspectors ask about attributes: each question, for each attribute of some boxes.
#include "kernel/object/symbol_literal.h"
#include "tests/support/atoms.h"
#include "tests/support/stored.h"
#include "tests/ui/inspector/support/inspected.h"
#include "ui/inspector/inspectorqueries.h"
#include "zub/atomarray.h"
#include "zub/dictionary.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/sysmem.h"
#include "zub/zubstring.h"

#include <algorithm>
#include <map>
#include <set>

using Queries = InspectorTest;

// Puts quotes round the name, so that a symbol with empty text shows as '' and can't be mistaken
// for a null one, which shows as nothing.
static std::string named(const symbol* name) {
    return name ? "'" + std::string(name->name) + "'" : "nothing";
}

// A negative frozen asks for the current text; 0 and 1 are handed on to the call for frozen
// values. An error code is written only if it isn't zero. Length starts at -1 and text at null, so
// a call that succeeds and fills in neither reads "null -1".
static std::string text_of(void* x, symbol* name, long frozen) {
    long length = -1;
    char* text = nullptr;
    const long code = frozen < 0 ? object_attr_gettext(x, name, &length, &text)
                                 : object_attr_gettext_frozen(x, name, frozen, &length, &text);
    const std::string all = (code ? std::to_string(code) + " " : "") +
                            (text ? "'" + std::string(text) + "' " : "null ") +
                            std::to_string(length);
    // The text is the caller's to free, and by now all holds a copy of it.
    sysmem_freeptr(text);
    return all;
}

// Gathers the attribute names of three boxes, puts the same questions about each name to all of
// them and to a null object, and compares the whole collection with the stored file. Boxes that
// answer alike share a line.
TEST_F(Queries, AnswerForEachAttribute) {
    _jpatcher* const patcher = view->patcher;
    const std::pair<const char*, const char*> records[] = {
        {"markup", R"({"id": "m", "text": "<b>bold</b> words", "border": 3})"},
        {"slider", R"({"id": "s", "parameter_enable": 1, "min": 2.5, "varname": "two words"})"},
        {"panel", R"({"id": "p", "mode": 1, "bgfillcolor": {"type": "gradient", "angle": 45.0,
            "color1": [1, 0, 0, 1], "color2": [0, 0, 1, 1], "proportion": 0.5}})"},
    };
    std::vector<void*> boxes;
    // A set asks once about a name that several boxes have, and keeps the text in alphabetical
    // order whatever order the boxes list their names in. The name put in at the start stands for
    // one that the boxes don't know.
    std::set<std::string> names{"nosuchattribute"};
    for (const auto& [kind, record] : records) {
        boxes.push_back(new_box(patcher, kind, record));
        ASSERT_NE(boxes.back(), nullptr) << kind;
        long count = 0;
        symbol** known = nullptr;
        object_attr_getnames(boxes.back(), &count, &known);
        for (long i = 0; i < count; ++i)
            names.insert(known[i]->name);
        // Frees only the array; the names were copied into the set.
        sysmem_freeptr(known);
    }
    // Added after the loop that gathers names, so null is only asked questions. It shows up in the
    // stored text as nobody.
    boxes.push_back(nullptr);
    std::string all;
    for (const std::string& each : names) {
        symbol* const name = gensym(each.c_str());
        // The key is the full answer and the value collects the ids of those who gave it: if s and
        // p agree, there is one line that starts with "s p:". Lines of one attribute are therefore
        // sorted by answer, not by box.
        std::map<std::string, std::string> answers; // and who gives it
        for (void* const box : boxes) {
            std::string answer;
            // These count only as zero or not zero. The loop below writes the words of those that
            // hold, so a change from 1 to 2 wouldn't show in the stored text.
            const std::pair<const char*, long> facts[] = {
                {"saved", object_attr_saveable(box, name)},
                {"a parameter's", object_attr_isparam(box, name)},
                {"without effect", object_attr_params_purgeable(box, name)},
                {"as frozen", frozen_comparevalue(box, name)},
            };
            for (const auto& [fact, holds] : facts)
                answer += holds ? std::string(fact) + ", " : "";
            answer += "kind " + std::to_string(object_attr_numeric(box, name)) + " " +
                      named(object_attr_geteditortype(box, name)) + ", label " +
                      named(object_attr_getlabel(box, name)) + ", text " + text_of(box, name, -1);
            // The text for each frozen state is written only where it differs from the current
            // one, which keeps the stored file to what is worth reading.
            for (const long frozen : {0, 1})
                if (const std::string other = text_of(box, name, frozen);
                    other != text_of(box, name, -1))
                    answer += ", frozen " + std::to_string(frozen) + " " + other;
            // The test for null has to stay here, since the id is read through the pointer that
            // jbox_get_id returns.
            answers[answer] += box ? std::string(" ") + jbox_get_id(box)->name : " nobody";
        }
        all += each + "\n";
        for (const auto& [answer, who] : answers)
            all += " " + who + ": " + answer + "\n";
    }
    expect_stored("tests/ui/inspector/queries.txt", all);
}

// Puts six questions about six names to lists of none, one and two objects. A stored line has the
// count, the name and then the six answers in the order of the calls below, so changing that order
// changes the file.
TEST_F(Queries, AnswerForSeveralObjects) {
    std::string all;
    void* objects[] = {new_box(view->patcher, "slider", "{}"),
                       new_box(view->patcher, "panel", "{}")};
    for (const long count : {0, 1, 2}) {
        // Takes the first count of the objects: none, the slider, or the slider and the panel. The
        // empty list shows what "all" and "any" mean when there is nothing to ask.
        objectlist* const list = objectlist_new(count, objects);
        for (const char* const each :
             {"varname", "patching_rect", "size", "bgcolor", "min", "none"}) {
            symbol* const name = gensym(each);
            all += std::to_string(count) + " " + each + ":";
            for (const long answer :
                 {objectlist_attr_allbasic(list, name), objectlist_attr_alljboxattr(list, name),
                  objectlist_attr_allsaveable(list, name), objectlist_attr_anyfrozen(list, name),
                  objectlist_attr_anyfrozen_deviating(list, name),
                  objectlist_attr_hasnameddefault_deviating(list, name)})
                all += " " + std::to_string(answer);
            all += "\n";
        }
        // The slider is used again further down, so freeing a list must leave its objects alone.
        object_free(list);
    }
    expect_stored("tests/ui/inspector/severalqueries.txt", all);

    // Symbols are compared by address. A word without quotes must come back as the same symbol.
    EXPECT_EQ(symbol_unquoted("\"two words\""_sym), "two words"_sym);
    EXPECT_EQ(symbol_unquoted("word"_sym), "word"_sym);
    object_obex_store_symbol(objects[0], "kept"_sym, "first"_sym);
    // The second store under one key replaces the first; a key that was never stored gives null.
    object_obex_store_symbol(objects[0], "kept"_sym, "value"_sym);
    EXPECT_EQ(object_obex_lookup_symbol(objects[0], "kept"_sym), "value"_sym);
    EXPECT_EQ(object_obex_lookup_symbol(objects[0], "other"_sym), nullptr);
}

// Some names are for the program alone.
TEST_F(Queries, StandInEachColumn) {
    // The slider is made a parameter, so that settings of parameters are among the rows.
    Inspected shown(view, {new_box(view->patcher, "slider", R"({"parameter_enable": 1})")});
    std::string all;
    for (const auto& [name, row] : shown.x->parts->rows) {
        std::string line = std::string(name->name) + ":";
        for (const char* const column : {"name", "attrname", "value"})
            line += " '" + shown.text(name->name, column) + "'";
        all += line + "\n";
    }
    std::vector<std::string> lines = lines_of(all);
    // Sorted as whole lines, so that the stored text doesn't depend on the order in which the
    // table keeps its rows.
    std::sort(lines.begin(), lines.end());
    all.clear();
    for (const std::string& line : lines)
        all += line + "\n";
    expect_stored("tests/ui/inspector/cells.txt", all);
}

// Gradients and texts are compared by what they hold.
TEST_F(Queries, TellWhetherValuesAreTheSame) {
    // Compares every value with every one, itself included and in both directions: 15 values make
    // 225 comparisons. A comparison that held in one direction only would show as a name that
    // stands in one line and not in the other.
    atom list[] = {long_atom(1), long_atom(2)};
    // The gradients after the first change one thing at a time: the order of entries, a number,
    // the length of a list, an extra entry, and a different key while the count stays at three.
    // The last catches a comparison that only counts entries.
    const std::pair<const char*, void*> objects[] = {
        {"gradient", parse(R"({"angle": 45, "color": [1, 0], "type": "gradient"})")},
        {"the same", parse(R"({"type": "gradient", "color": [1, 0], "angle": 45})")},
        {"another colour", parse(R"({"type": "gradient", "color": [1, 1], "angle": 45})")},
        {"shorter", parse(R"({"type": "gradient", "color": [1], "angle": 45})")},
        {"one entry more", parse(R"({"type": "gradient", "color": [1, 0], "angle": 45, "b": 1})")},
        {"other entries", parse(R"({"type": "gradient", "color": [1, 0], "corner": 45})")},
        {"text", string_new("word")},
        {"the same text", string_new("word")},
        {"another text", string_new("words")},
        {"list", atomarray_new(2, list)},
    };
    // A whole 1 and a floating 1 are both here to show whether the type matters, and an object
    // atom that holds null must be bearable on either side.
    std::vector<std::pair<std::string, atom>> values = {{"1", long_atom(1)},
                                                        {"1.", float_atom(1)},
                                                        {"2", long_atom(2)},
                                                        {"word", symbol_atom("word")},
                                                        {"nothing", object_atom(nullptr)}};
    for (const auto& [name, object] : objects)
        values.emplace_back(name, object_atom(object));
    std::string all;
    for (const auto& [name, value] : values) {
        all += name + ":";
        for (const auto& [other, with] : values)
            all += same_value(value, with) ? " " + other + "," : "";
        all += "\n";
    }
    // Freed only after the last comparison, because the atoms in values still point to these
    // objects.
    for (const auto& [name, object] : objects)
        object_free(object);
    expect_stored("tests/ui/inspector/samevalues.txt", all);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

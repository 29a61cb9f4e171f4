// Files that were cut, changed or made up give an error or a patcher, never a crash.

#include "kernel/object/symbol_literal.h"
#include "patcher/saving/patcherfile.h"
#include "tests/patcher/support/patcher.h"
#include "tests/patcher/support/records.h"
#include "zub/atom.h"
#include "zub/json.h"
#include "zub/object.h"
#include "zub/sysmem.h"

#include <cstdlib>
#include <random>

// Feeds broken or strange patcher texts through reading, building, saving and freeing. Each test
// makes its texts in another way: by cutting one, by changing bytes and values in it, by nesting
// very deep, or by asking for impossible things. All go through survive(), which checks no result:
// a test passes when the process gets to its end. Afterwards posted() takes the messages that came
// up.
class DamagedPatchers : public PatcherTest {
protected:
    // Loads the text, saves what came of it, and frees it.
    static void survive(const std::string& text) {
        // The reader can go as soon as it has parsed, as the result belongs to the caller.
        jsonreader* const reader = jsonreader_new();
        atom result{};
        const long error = jsonreader_parse_len(reader, text.c_str(), (long)text.size(), &result);
        object_free(reader);
        void* const d = atom_getobjclass(&result, "dictionary"_sym);
        void* inner = nullptr;
        // dictionary_getdictionary returns 0 when it found the key. A text that is sound JSON but
        // has no dictionary "patcher" goes no further than this.
        if (!error && d && !dictionary_getdictionary((_dictionary*)d, "patcher"_sym, &inner)) {
            atom argument;
            atom_setobj(&argument, inner);
            void* const p = object_new_typed("nobox"_sym, "jpatcher"_sym, 1, &argument);
            _dictionary* const saved = dictionary_new();
            jpatcher_appendtodictionary(p, saved);
            // What was saved is thrown away unread; it only matters that saving ran to its end.
            object_free(saved);
            if (p)
                object_free(p);
        }
        // Comes last, because inner is a part of this result and the patcher was made from it. It
        // also frees results that are no dictionary, such as an array.
        if (!error && result.type == ATYPE_OBJ && result.value.as_obj)
            object_free(result.value.as_obj);
    }
};

// Has a bit of everything a patcher may contain: a subpatcher with ports, saved arguments and
// attributes, a presentation, a class that doesn't exist, cords with and without midpoints, and
// styles. Ids count only within their own patcher: "obj-1" is both the subpatcher and the inlet
// inside it.
static const char s_text[] = R"({"patcher":{"fileversion":1,"appversion":{"major":8,"modernui":1},
"classnamespace":"box","openrect":[1,2,3,4],"gridsize":[15,15],"arguments":[5,"a"],"boxes":[
{"box":{"zubclass":"newobj","id":"obj-1","text":"p a","numinlets":1,"patching_rect":[1,2,3,4],
"patcher":{"boxes":[{"box":{"zubclass":"inlet","id":"obj-1","index":1}},
{"box":{"zubclass":"outlet","id":"obj-2","comment":"c"}}],
"lines":[{"patchline":{"source":["obj-1",0],"destination":["obj-2",0]}}]}}},
{"box":{"zubclass":"newobj","id":"obj-2","text":"nothing 1 @a b","save":["#N","int",5,";"],
"saved_object_attributes":{"a":1},"varname":"n"}},
{"box":{"zubclass":"testbox","id":"obj-3","presentation":1,"presentation_rect":[1,2,3,4],
"frozen_box_attributes":["hidden"],"instance_attributes":{"b":[1,2]},
"list":["#1",{"a":"#2"}]}},
{"box":{"zubclass":"gone","id":"obj-4","outlettype":["","signal"],"numoutlets":2}}],
"lines":[{"patchline":{"source":["obj-1",0],"destination":["obj-3",0],"midpoints":[1,2]}},
{"patchline":{"source":["obj-4",1],"destination":["obj-2",3],"order":1}}],
"styles":[{"name":"s"}],"dependencies":[{"name":"a","type":"b"}]}})";

TEST_F(DamagedPatchers, AreSurvivedWhenCutAnywhere) {
    const std::string text = s_text;
    // Cuts at every third byte, beginning with the empty text.
    for (size_t i = 0; i < text.size(); i += 3) {
        survive(text.substr(0, i));
        // A bare piece seldom gets past the reader. The added brackets make some of them whole:
        // after "patching_rect":[1,2,3,4 in the first box they close the rectangle, the box, its
        // wrapper, the boxes, the patcher and the outer dictionary.
        survive(text.substr(0, i) + "]}}]}}"); // as if it were closed
    }
    // Takes the messages without comparing them, as their wording isn't the matter here.
    posted();
}

// ZUB_FUZZ_RUNS asks for more.
TEST_F(DamagedPatchers, AreSurvivedWithChangedBytes) {
    const char* const asked = getenv("ZUB_FUZZ_RUNS");
    const long runs = asked ? atol(asked) : 1500;
    const char* const seed = getenv("ZUB_FUZZ_SEED");
    // Unless a seed is given it is 1. This generator yields the same numbers everywhere for the
    // same seed, so a failing run can be repeated.
    std::mt19937 random(seed ? (unsigned)atol(seed) : 1);
    // Each is a whole JSON value. Strings bring their own quotes, because a replacement takes out
    // the old ones too; that way they also fit where a key stood.
    static const char* const words[] = {"0",
                                        "-1",
                                        "1e99",
                                        "\"obj-1\"",
                                        "\"#1\"",
                                        "{}",
                                        "[]",
                                        "null",
                                        "\"newobj\"",
                                        "\"inlet\"",
                                        "\"p a\"",
                                        "\"newobj @text p\"",
                                        "2147483647",
                                        "\"testbox\"",
                                        "\"jbogus\"",
                                        "\"juibogus\"",
                                        "\"outlet\"",
                                        "\"id\"",
                                        "\"text\"",
                                        "\"patcher\"",
                                        "\"zubclass\"",
                                        "\"varname\"",
                                        "\"boxes\"",
                                        "\"presentation\""};
    for (long run = 0; run < runs; ++run) {
        std::string text = s_text;
        // One to three changes, each made to the outcome of the one before, so the size is asked
        // for anew every time.
        for (unsigned changes = 1 + random() % 3; changes; --changes) {
            const size_t at = random() % text.size();
            // A value or a key for another, or one byte.
            const size_t from = text.find_first_of(":,[", at);
            // Without a first delimiter there is no second to look for: npos + 1 would wrap to 0
            // and search from the beginning.
            const size_t to =
                from == std::string::npos ? from : text.find_first_of(",:]}", from + 1);
            // Three times out of four what lies between the delimiters is exchanged and they stay:
            // in "index":1} only the 1 goes, as to - from - 1 is 1. Otherwise, or when no pair was
            // found, one byte becomes any of the 256.
            if (random() % 4 && to != std::string::npos)
                text.replace(from + 1, to - from - 1, words[random() % std::size(words)]);
            else
                text[at] = (char)(random() % 256);
        }
        // Shows the changed text along with a failed expectation.
        SCOPED_TRACE(text);
        survive(text);
    }
    posted();
}

TEST_F(DamagedPatchers, AreSurvivedAsDeepAsTheReaderGoes) {
    // Each level opens four brackets on top of the three outer ones, so a depth of 50 makes 203
    // and one of 600 makes 2403.
    for (const int depth : {50, 390, 410, 499, 600}) {
        std::string text = R"({"patcher":{"boxes":[)", end = "]}}";
        for (int i = 0; i < depth; ++i) {
            text += R"({"box":{"zubclass":"newobj","text":"p","patcher":{"boxes":[)";
            // Closing brackets go in front, as the innermost level has to be closed first.
            end = "]}}}" + end;
        }
        survive(text + end);
    }
    posted();
}

TEST_F(DamagedPatchers, AreSurvivedWhenTheyClaimWhatIsNotTheirs) {
    // All are well-formed, so that the reader lets them through and the patcher has to deal with
    // them. The port 2147483647 is the largest 32-bit int: adding one to it would overflow.
    const char* const texts[] = {
        // A patcher inside itself.
        R"({"patcher":{"boxes":[{"box":{"zubclass":"newobj","text":"a","save":["#P","pop",";"]}}]}})",
        // A cord to a port beyond all.
        R"({"patcher":{"boxes":[{"box":{"zubclass":"gone","id":"obj-1"}}],"lines":[{"patchline":
            {"source":["obj-1",2147483647],"destination":["obj-1",2147483647]}}]}})",
        // A class whose objects are no boxes.
        R"({"patcher":{"boxes":[{"box":{"zubclass":"jbogus"}},{"box":{"zubclass":"juibogus"}}]}})",
        // A text that becomes an object box again and again.
        R"({"patcher":{"boxes":[{"box":{"zubclass":"newobj","text":"newobj @text \"newobj newobj\""}}]}})",
    };
    for (const char* text : texts)
        survive(text);
    posted();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

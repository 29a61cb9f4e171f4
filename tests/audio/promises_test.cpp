// What inlets say of themselves holds for every class that people type, those that sound included,
// and so does what somebody types behind a name.
#include "kernel/object/symbol_literal.h"
#include "tests/audio/engine.h"
#include "tests/externals/support/externals.h"
#include "tests/support/objects.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/inlet.h"
#include "zub/itm.h"
#include "zub/object.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cctype>
#include <cstring>
#include <set>

// Makes a box of each loaded class that can be typed and judges the class by what gets posted.
// names() supplies the classes, typed() turns a name into a box in the shared patcher, and
// promise() reads what an inlet says of itself. One test sends numbers where an inlet speaks of
// them, the other types a setting that no class should know. Both call posted() just before the
// step they judge, so that older messages don't count.
class Promises : public EngineTest {
protected:
    void SetUp() override {
        EngineTest::SetUp();
        load_externals();
        itm_initclass();
        patcher = new_patcher();
        posted();
    }

    // Those that people type into object boxes.
    static std::vector<std::string> names() {
        // The names are copied into strings before the array is freed. Names without a loaded
        // class are left out, and so are classes whose first constructor type is ATYPE_CANT.
        // Sorting makes the walk independent of the order in which the names come.
        std::vector<std::string> result;
        long count = 0;
        symbol** all = nullptr;
        class_namespace_getclassnames(common_sym(box), &count, &all);
        for (long i = 0; i < count; ++i)
            if (const zubclass* const c = class_getifloaded(common_sym(box), all[i]);
                c && c->constructor && c->constructor->types[0] != ATYPE_CANT)
                result.push_back(all[i]->name);
        sysmem_freeptr(all);
        std::sort(result.begin(), result.end());
        return result;
    }

    _jbox* typed(const std::string& text) {
        // For "pack 1 2" this gives {"text": "pack 1 2"}.
        return new_box(patcher, "newobj", (R"({"text": ")" + text + "\"}").c_str());
    }

    static std::string promise(_jbox* box, long inlet) {
        // Stays empty if the object has no "assist" method, so the caller finds no "number" in it
        // and passes over that inlet.
        char text[520] = "";
        void* const held = jbox_get_object(box);
        if (zgetfn(held, "assist"_sym))
            object_method(held, "assist"_sym, box, ASSIST_INLET, inlet, text);
        std::transform(text, text + strlen(text), text, tolower);
        return text;
    }

    _jpatcher* patcher = nullptr;
};

TEST_F(Promises, InletsForNumbersTakeThemWithDecimalsToo) {
    long walked = 0;
    for (const std::string& name : names()) {
        _jbox* box = typed(name);
        if (!box)
            continue;
        // This first box serves just to count the inlets. With 2 inlets, four more boxes follow,
        // one for each inlet and number.
        const long inlets = jbox_numinlets(box);
        object_free(box);
        for (long i = 0; i < inlets; ++i)
            for (const char* number : {"1", "1.5"}) {
                box = typed(name); // the last message may have freed something
                posted();
                const std::string text = promise(box, i);
                // The text is in lower case by now, so "Number" counts too. One such as "seed for
                // random numbers" is passed over.
                if (text.find("number") != std::string::npos && text.find("random") == text.npos) {
                    ++walked;
                    send_text(jbox_get_object(box), i, number);
                    EXPECT_EQ(posted().find("doesn't understand"), std::string::npos)
                        << name << ", inlet " << i << ": " << number;
                }
                object_free(box);
            }
    }
    // Without this the test would pass even if no inlet spoke of numbers. An inlet adds at most 2,
    // so more than 30 takes at least 16 inlets.
    EXPECT_GT(walked, 30);
}

TEST_F(Promises, UnknownSettingsAreRefusedAloud) {
    // Words after these names may be arguments, so an unknown @ word needn't bring a complaint.
    const std::set<std::string> takewords = {
        // as arguments, also such
        "clerk", "if",        "jbogus",      "juibogus", "list",  "loadmess",  "messfilt",
        "pack",  "param.api", "patcherargs", "pvar",     "route", "routepass", "setclock",
        "t",     "trigger",   "unpack",      "v",        "value"};
    for (const std::string& name : names()) {
        if (takewords.count(name) || name.starts_with("test"))
            continue;
        posted();
        _jbox* const box = typed(name + " @nosuchsetting 1");
        // Any message will do; its wording isn't compared.
        EXPECT_NE(posted(), "") << name;
        object_free(box);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

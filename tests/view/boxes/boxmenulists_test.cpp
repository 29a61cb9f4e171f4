// What the menu of an inlet offers: messages and attributes that the box takes there.
#include "kernel/object/symbol_literal.h"
#include "tests/externals/support/externals.h"
#include "tests/support/objects.h"
#include "tests/support/stored.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/view.h"
#include "view/boxes/boxmenulists.h"
#include "zub/object.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

using BoxMenuLists = ViewTest;

TEST_F(BoxMenuLists, NameWhatAnInletTakes) {
    if (!runs_on_display())
        return;
    start_objects();
    for (const char* const name : {"tab", "slider", "metro"})
        load_external(name);
    _jpatcher* const p = new_patcher();
    _patcherview* const view = show(p);
    std::string text;
    for (const char* const shown : {"metro 200", "+ 2", "midiparse", "tab", "slider"}) {
        const std::string typed = R"({"text": ")" + std::string(shown) + "\"}";
        const bool own = shown == std::string("tab") || shown == std::string("slider");
        _jbox* const box = own ? new_box(p, shown, "{}") : new_box(p, "newobj", typed.c_str());
        ASSERT_TRUE(box) << shown;
        for (const long inlet : {0, 1}) {
            text += std::string(shown) + ", inlet " + std::to_string(inlet) + "\n";
            boxmenulists_setinlet(inlet);
            for (const char* const list : {"listinletmessages", "listinletattributes"}) {
                long count = 0;
                symbol** names = nullptr;
                object_method(view, gensym(list), nullptr, box, &count, &names);
                text += std::string("  ") + list + ":";
                for (long i = 0; i < count; ++i)
                    text += std::string(" ") + names[i]->name;
                text += "\n";
                if (names)
                    sysmem_freeptr(names);
            }
        }
    }
    boxmenulists_setinlet(0);
    expect_stored("tests/view/boxes/boxmenulists.txt", text);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

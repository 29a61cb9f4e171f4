// Commands that lead from one patcher to another.
#include "kernel/object/symbol_literal.h"
#include "patcher/patcher.h"
#include "tests/support/folder.h"
#include "tests/support/searched.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/view.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/legacy.h"
#include "zub/object.h"
#include "zub/patcherview.h"
#include "zub/path.h"
#include "zub/typedmess.h"

class OtherPatchers : public ViewTest, public TestFolder {
protected:
    // Commands may open or close windows later, so messages are handled for a while before the
    // caller looks at the outcome.
    static void run(_patcherview* view, const char* command) {
        object_handlecommand(view, gensym(command), 0, nullptr, nullptr);
        handle_messages(30);
    }
    static _patcherview* view_of(const _jpatcher* p) {
        return (_patcherview*)jpatcher_get_firstview((void*)p);
    }
};

TEST_F(OtherPatchers, OpenFromWhatComesOutOfTheirFile) {
    if (!runs_on_display())
        return;
    write("found/Echo.zubpat", R"({"patcher": {"boxes": [{"box": {"zubclass": "newobj",
        "id": "in", "text": "p deeper", "patcher": {"boxes": []}}}], "lines": []}})");
    // Lets the box text "Echo" find Echo.zubpat in the folder, and has to outlive the commands
    // that look for the file.
    const Searched searched(id("found"));
    _jpatcher* const host = new_patcher(R"({"rect": [100, 100, 400, 300], "boxes": [{"box":
        {"zubclass": "newobj", "id": "e", "text": "Echo", "patching_rect": [20, 20, 60, 22]}}]})");
    object_method(host, "vis"_sym);
    _patcherview* const view = view_of(host);
    patcherview_set_locked(view, 0);
    auto* const echo = (_jpatcher*)jbox_get_object(jpatcher_getboxfromid(host, "e"_sym));
    ASSERT_TRUE(jpatcher_is_patcher(echo));
    atom box;
    atom_setobj(&box, echo->box);
    // "openoriginal" and "allowmod" are sent to the host's view and act on the box selected there.
    view->canvas->setSelectedBoxes(1, &box);

    // The file in a window of its own.
    run(view, "openoriginal");
    // Static, because the lambda is turned into a plain function pointer and so can't capture a
    // local.
    static _jpatcher* original;
    patcher_eachdo((method) +
                       [](_jpatcher* each, _jpatcher* inbox) {
                           // The patcher in the box and the one in its own window share a path, so
                           // the one in the box has to be left out.
                           if (each != inbox && each->path == inbox->path)
                               original = each;
                       },
                   echo);
    ASSERT_NE(original, nullptr);
    EXPECT_EQ(original->box, nullptr);
    EXPECT_NE(view_of(original), nullptr);
    EXPECT_EQ(view_of(echo), nullptr);
    // The original goes first, so that the view checked next can belong to the patcher in the box
    // alone.
    object_free(original);

    // The one in the box.
    run(view, "allowmod");
    ASSERT_NE(view_of(echo), nullptr);
    EXPECT_TRUE(echo->editedabstraction);
    auto* const deeper = (_jpatcher*)jbox_get_object(jpatcher_getboxfromid(echo, "in"_sym));
    object_method(deeper, "vis"_sym);
    // Closes the parent's window while the inner one stays open, so "openparent" has to open a new
    // one and not just raise one that is there.
    object_method(view_of(echo), "wclose"_sym);
    handle_messages(30);
    ASSERT_EQ(view_of(echo), nullptr);
    run(view_of(deeper), "openparent");
    EXPECT_NE(view_of(echo), nullptr);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

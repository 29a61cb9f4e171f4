/*
 * Draws small pictures into a support folder's interfaces/fileicons and looks them up by the name
 * of a file kind: the name with "_icon.png" behind it decides, whether the kind was added or not.
 */
#include "files/searchpath/searchpath.h"
#include "tests/support/folder.h"
#include "tests/support/kept.h"
#include "zub/filekind.h"
#include "zub/jgraphics.h"
#include "zub/object.h"
#include "zub/symbol.h"

using FileKindIcons = FolderTest;

TEST_F(FileKindIcons, AreTheKindsOwnOrNamedLikeIt) {
    const t_pathid before = path_getsupportpath();
    path_setsupportpath(id("support"));
    // The height marks which drawing was read: 4 for the first pictures, 5 for the one that later
    // replaces a file of the same name.
    const auto draw = [this](const char* name, long height) {
        t_jsurface* const picture = jgraphics_image_surface_create(0, 3, height);
        EXPECT_EQ(
            jgraphics_image_surface_writepng(picture, name, id("support/interfaces/fileicons")), 0);
        jgraphics_surface_destroy(picture);
    };
    for (const char* name : {"iconkind_icon.png", "unnamed_icon.png", "bogus_icon.png"})
        draw(name, 4);
    filekind_add(gensym("iconkind"), gensym(".icon"), gensym("ICON"));
    // The name given twice asks again after the first icon was destroyed, so one caller's destroy
    // must not spoil the next answer.
    for (const char* kind : {"", "iconkind", "iconkind", "unnamed"}) { // nobody's comes first
        t_jsurface* icon = filekind_nametoicon(*kind ? gensym(kind) : nullptr);
        ASSERT_NE(icon, nullptr) << kind;
        EXPECT_EQ(jgraphics_image_surface_get_height(icon), 4);
        jgraphics_surface_destroy(icon);
    }
    // No nothing_icon.png was drawn, so the answer is null.
    EXPECT_EQ(filekind_nametoicon(gensym("nothing")), nullptr);
    EXPECT_FALSE(keeps_something([] { object_free(filekind_ui_new(gensym("iconkind"))); }));
    filekind_ui_shutdown();
    draw("iconkind_icon.png", 5); // which is read again once nobody uses the old one
    t_jsurface* const icon = filekind_nametoicon(gensym("iconkind"));
    EXPECT_EQ(jgraphics_image_surface_get_height(icon), 5);
    jgraphics_surface_destroy(icon);
    filekind_ui_shutdown();
    path_setsupportpath(before);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

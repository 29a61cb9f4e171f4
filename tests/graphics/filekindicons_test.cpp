#include "files/searchpath/searchpath.h"
#include "tests/support/folder.h"
#include "zub/filekind.h"
#include "zub/jgraphics.h"
#include "zub/symbol.h"

using FileKindIcons = FolderTest;

TEST_F(FileKindIcons, AreTheKindsOwnOrNamedLikeIt) {
    const t_pathid before = path_getsupportpath();
    path_setsupportpath(id("support"));
    t_jsurface* picture = jgraphics_image_surface_create(0, 3, 4);
    for (const char* name : {"iconkind_icon.png", "unnamed_icon.png", "bogus_icon.png"})
        EXPECT_EQ(
            jgraphics_image_surface_writepng(picture, name, id("support/interfaces/fileicons")), 0);
    jgraphics_surface_destroy(picture);
    filekind_add(gensym("iconkind"), gensym(".icon"), gensym("ICON"));
    for (const char* kind : {"", "iconkind", "iconkind", "unnamed"}) { // nobody's comes first
        t_jsurface* icon = filekind_nametoicon(*kind ? gensym(kind) : nullptr);
        ASSERT_NE(icon, nullptr) << kind;
        EXPECT_EQ(jgraphics_image_surface_get_height(icon), 4);
        jgraphics_surface_destroy(icon);
    }
    EXPECT_EQ(filekind_nametoicon(gensym("nothing")), nullptr);
    filekind_ui_shutdown();
    path_setsupportpath(before);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

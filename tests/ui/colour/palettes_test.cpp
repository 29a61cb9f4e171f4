/*
 * Checks where the palettes of the colour popup come from and which of them take colours. One test
 * fills a folder with patchers, palettes and files that are neither, reads it and looks at what
 * was added; the other imports a palette through a replaced file dialog, stores a colour and looks
 * at what reaches the preferences. The palettes are reached by index through global functions, so
 * each test first counts those already there and finds its own from that index on.
 */
#include "app/settings/preferences.h"
#include "kernel/object/symbol_literal.h"
#include "platform/desktop.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/keptdesktop.h"
#include "tests/support/stored.h"
#include "tests/view/support/view.h"
#include "ui/colour/palettes.h"
#include "zub/atom.h"
#include "zub/dictionary.h"
#include "zub/object.h"
#include "zub/preferences.h"

#include <cstring>

class Palettes : public ViewTest, public TestFolder {
protected:
    // Gives the atoms under a key as text, each with a letter for its type, as in "l3" or "f0.5".
    // An answer other than 0 from the dictionary means there is nothing to describe, and gives
    // "(none)".
    static std::string get(_dictionary* palette, symbol* key) {
        long count = 0;
        atom* atoms = nullptr;
        return dictionary_getatoms(palette, key, &count, &atoms) ? "(none)"
                                                                 : describe(count, atoms);
    }
};

TEST_F(Palettes, ComeFromPatchersAndFilesInAFolder) {
    colorpopup_initpalettes();
    const long before = colorpopup_palettecount();
    std::string all;
    for (long i = 0; i + 1 < before; ++i) // the last has the colours of the theme
        all += json(colorpopup_palette(i)) + "\n";
    expect_stored("tests/ui/colour/palettes.txt", all);
    write("a.zubpat", R"({"patcher": {"boxes": [
        {"box": {"zubclass": "panel", "bgcolor": [1, 0, 0, 1]}},
        {"box": {"zubclass": "comment", "varname": "label", "text": "Three"}},
        {"box": {"zubclass": "panel", "bgcolor": [0, 1, 0, 0.5]}},
        {"box": {"zubclass": "panel", "bgcolor": "odd"}}]}})");
    write("b.zubpat", R"({"patcher": {"boxes": []}})");
    write("c.zubpalette", R"({"label": "Own", "usercolors": [{}, {}]})");
    write("d.zubpalette", R"({"label": "Not one"})");
    write("e.zubpat", "{ damaged");
    write("f.txt", R"({"usercolors": []})");
    colorpopup_readpalettesfromfolder(id());
    posted();
    // The files a, b and c each give a palette. The others give none: d has no usercolors, e can't
    // be parsed, and f has the wrong extension although its content would do.
    ASSERT_EQ(colorpopup_palettecount(), before + 3);
    _dictionary* const three = colorpopup_palette(before);
    EXPECT_STREQ(colorpopup_palettename(before)->name, "Three");
    // Three panels give three colours of four numbers each: red, green at half alpha, and white
    // for the panel whose bgcolor is a word. The comment named "label" gives no colour, only the
    // name of the palette.
    EXPECT_EQ(get(three, "colors"_sym), "f1 f0 f0 f1 f0 f1 f0 f0.5 f1 f1 f1 f1");
    EXPECT_EQ(get(three, "count"_sym) + get(three, "readonly"_sym), "l3l1");
    // Without a label in the patcher, the file name serves as the name.
    EXPECT_STREQ(colorpopup_palettename(before + 1)->name, "b.zubpat");
    EXPECT_STREQ(colorpopup_palettename(before + 2)->name, "Own");
    // One past the last index gives an empty name, not a null symbol.
    EXPECT_STREQ(colorpopup_palettename(before + 3)->name, "");

    // Only what can be edited takes colours.
    atom info[COLORINFO_SIZE];
    put_colorinfo({1, 0, 0, 1}, "mix with white"_sym, info);
    EXPECT_FALSE(colorpopup_storecolorinfo(three, 0, COLORINFO_SIZE, info));
    _dictionary* const own = colorpopup_palette(before + 2);
    // The palette has two swatches, so index 2 is just out of range and 1 is the last that works.
    EXPECT_FALSE(colorpopup_storecolorinfo(own, 2, COLORINFO_SIZE, info));
    EXPECT_TRUE(colorpopup_storecolorinfo(own, 1, COLORINFO_SIZE, info));
    long count = 0;
    atom* swatches = nullptr;
    dictionary_getatoms(own, "usercolors"_sym, &count, &swatches);
    auto* const swatch = (_dictionary*)atom_getobj(swatches + 1);
    EXPECT_EQ(get(swatch, "colorinfo"_sym), "f1 f0 f0 f1 f1 f0 f0 f1 smix with white l0 f0");
    // A count of 0 clears the swatch, so its colorinfo is gone afterwards.
    EXPECT_TRUE(colorpopup_storecolorinfo(own, 1, 0, nullptr));
    EXPECT_EQ(get(swatch, "colorinfo"_sym), "(none)");
}

// Static because the replaced getfile is a plain function pointer and can't capture the folder of
// the test.
static t_pathid s_importfolder;

TEST_F(Palettes, AreTheUsersOnceTheyAreImported) {
    // Preferences that are already there are kept.
    if (!simpleprefs_dictionary())
        simpleprefs_init();
    colorpopup_initpalettes();
    const long before = colorpopup_palettecount();
    write("sea.zubpalette", R"({"label": "Sea", "usercolors": [{}, {}]})");
    s_importfolder = id();
    const KeptDesktop desktop;
    // Answers as a dialog in which the user chose the file: it fills in name and folder and
    // returns 0. The caller's buffer needs room for 15 characters, the closing zero included.
    g_desktop.getfile = [](char* name, short* path, uint32_t*, const uint32_t*, long, short,
                           const char*, const char*) -> long {
        strcpy(name, "sea.zubpalette");
        *path = s_importfolder;
        return 0;
    };
    colorpopup_importpalette();
    ASSERT_EQ(colorpopup_palettecount(), before + 1);
    atom info[COLORINFO_SIZE];
    put_colorinfo({0, 0, 1, 1}, "mix with white"_sym, info);
    EXPECT_TRUE(colorpopup_storecolorinfo(colorpopup_palette(before), 1, COLORINFO_SIZE, info));
    colorpopup_saveuserpalettes();

    // What the next start reads.
    void* saved = nullptr;
    ASSERT_EQ(dictionary_getdictionary(simpleprefs_dictionary(), "userpalettes"_sym, &saved), 0);
    long count = 0;
    atom* palettes = nullptr;
    dictionary_getatoms((_dictionary*)saved, "palettes"_sym, &count, &palettes);
    // The imported palette comes last of the four, at index 3.
    ASSERT_EQ(count, 4);
    auto* const sea = (_dictionary*)atom_getobj(palettes + 3);
    EXPECT_EQ(get(sea, "label"_sym), "sSea");
    atom* swatches = nullptr;
    dictionary_getatoms(sea, "usercolors"_sym, &count, &swatches);
    EXPECT_EQ(get((_dictionary*)atom_getobj(swatches + 1), "colorinfo"_sym),
              "f0 f0 f1 f1 f0 f0 f1 f1 smix with white l0 f0");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

#include "kernel/object/symbol_literal.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/view/support/view.h"
#include "ui/colour/palettes.h"
#include "zub/atom.h"
#include "zub/dictionary.h"
#include "zub/object.h"

class Palettes : public ViewTest, public TestFolder {
protected:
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
    ASSERT_EQ(colorpopup_palettecount(), before + 3);
    _dictionary* const three = colorpopup_palette(before);
    EXPECT_STREQ(colorpopup_palettename(before)->name, "Three");
    EXPECT_EQ(get(three, "colors"_sym), "f1 f0 f0 f1 f0 f1 f0 f0.5 f1 f1 f1 f1");
    EXPECT_EQ(get(three, "count"_sym) + get(three, "readonly"_sym), "l3l1");
    EXPECT_STREQ(colorpopup_palettename(before + 1)->name, "b.zubpat");
    EXPECT_STREQ(colorpopup_palettename(before + 2)->name, "Own");
    EXPECT_STREQ(colorpopup_palettename(before + 3)->name, "");

    // Only what can be edited takes colours.
    atom info[COLORINFO_SIZE];
    put_colorinfo({1, 0, 0, 1}, "mix with white"_sym, info);
    EXPECT_FALSE(colorpopup_storecolorinfo(three, 0, COLORINFO_SIZE, info));
    _dictionary* const own = colorpopup_palette(before + 2);
    EXPECT_FALSE(colorpopup_storecolorinfo(own, 2, COLORINFO_SIZE, info));
    EXPECT_TRUE(colorpopup_storecolorinfo(own, 1, COLORINFO_SIZE, info));
    long count = 0;
    atom* swatches = nullptr;
    dictionary_getatoms(own, "usercolors"_sym, &count, &swatches);
    auto* const swatch = (_dictionary*)atom_getobj(swatches + 1);
    EXPECT_EQ(get(swatch, "colorinfo"_sym), "f1 f0 f0 f1 f1 f0 f0 f1 smix with white l0 f0");
    EXPECT_TRUE(colorpopup_storecolorinfo(own, 1, 0, nullptr));
    EXPECT_EQ(get(swatch, "colorinfo"_sym), "(none)");
}

#include "browser/snippets.h"
#include "graphics/context.h"
#include "kernel/object/symbol_literal.h"
#include "tests/support/objects.h"
#include "tests/view/support/view.h"
#include "zub/atom.h"
#include "zub/dictionary.h"
#include "zub/jgraphics.h"
#include "zub/object.h"

#include <cstring>

class Snippets : public ViewTest {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        start_objects();
        patcher = new_patcher();
    }

    static std::string text(_dictionary* info, const char* key) {
        const char* found = nullptr;
        return dictionary_getstring(info, gensym(key), &found) ? "(none)" : found;
    }
    // Of a picture in the dictionary: its size and how many pixels aren't empty.
    static std::pair<int, int> picture(_dictionary* info) {
        const std::string base64 = text(info, "image");
        t_jsurface* const surface =
            jgraphics_image_surface_create_from_base64(base64.c_str(), (long)base64.size());
        if (!surface)
            return {0, 0};
        const juce::Image image = jgraphics_image_from_surface(surface);
        int filled = 0;
        for (int y = 0; y < image.getHeight(); ++y)
            for (int x = 0; x < image.getWidth(); ++x)
                filled += image.getPixelAt(x, y).getAlpha() > 0;
        jgraphics_surface_destroy(surface);
        return {image.getWidth(), filled};
    }

    _jpatcher* patcher = nullptr;
};

TEST_F(Snippets, AreDescribedByTheirBoxes) {
    _jbox* const notes =
        new_box(patcher, "newobj", R"({"text": "notein", "patching_rect": [100, 50, 60, 22]})");
    new_box(patcher, "newobj", R"({"text": "gate", "patching_rect": [100, 150, 60, 22]})");
    new_box(patcher, "newobj", R"({"text": "gate", "patching_rect": [100, 100, 60, 22]})");
    _dictionary* info = dictionary_new();
    dictionary_appendstring(info, "type"_sym, "krev");
    EXPECT_EQ(jpatcher_getsnippetinfo(patcher, nullptr, info, 0, nullptr), 0);
    EXPECT_EQ(text(info, "name"), "Untitled Snippet (from untitled patcher)");
    EXPECT_EQ(text(info, "type"), "(none)");
    EXPECT_EQ(text(info, "objects"), "notein, gate");
    EXPECT_EQ(text(info, "tags"), "midi");
    EXPECT_EQ(text(info, "description"), "60 x 122, containing 3 objects");
    EXPECT_EQ(picture(info).first, 256); // nothing shows the patcher
    EXPECT_GT(picture(info).second, 0);

    // What somebody wrote stays, the rest follows the boxes.
    _patcherview* const view = show(patcher);
    dictionary_appendstring(info, "tags"_sym, "mine");
    atom one;
    atom_setobj(&one, notes);
    jpatcher_getsnippetinfo(patcher, view, info, 1, &one);
    EXPECT_EQ(text(info, "tags"), "mine");
    EXPECT_EQ(text(info, "objects"), "notein");
    EXPECT_EQ(picture(info).first, 74); // with a margin of 7
    object_free(info);
    info = dictionary_new();
    jpatcher_getsnippetinfo(patcher, view, info, 1, &one);
    EXPECT_EQ(text(info, "description"), "60 x 22, containing 1 object");
    object_free(info);
}

/*
 * Takes an object that puts a native window for its owner box into a patcher view from creation to
 * release. The view has to exist first, so the patcher is shown and the message loop run before
 * the object is told of it. Until then the object has no window to give.
 */
#include "kernel/object/symbol_literal.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/view.h"
#include "zub/geometry.h"
#include "zub/object.h"
#include "zub/typedmess.h"

using NativeViewBox = ViewTest;

TEST_F(NativeViewBox, GivesItsOwnerAWindowInEachView) {
    if (!runs_on_display())
        return;
    _jpatcher* const p = new_patcher(R"({"rect": [100, 100, 300, 200]})");
    _jbox* const owner =
        new_box(p, "viewbox", R"({"id": "obj-1", "patching_rect": [10, 10, 100, 80]})");
    object_method(p, "vis"_sym);
    juce::MessageManager::getInstance()->runDispatchLoopUntil(30);
    auto* const view = (_patcherview*)jpatcher_get_firstview(p);

    EXPECT_EQ(object_new("nobox"_sym, "jglbox"_sym, nullptr), nullptr);
    void* const x = object_new("nobox"_sym, "jglbox"_sym, owner);
    // Its own address is neither null nor a window, so a variable left untouched can be told from
    // one set to either.
    void* window = &window;
    object_method(x, "nativewindow"_sym, &window);
    EXPECT_EQ(window, &window); // there is none yet
    object_method(x, "newpatcherview"_sym, view);
    object_method(x, "nativewindow"_sym, &window);
    EXPECT_NE(window, nullptr);
    EXPECT_NE(window, &window);
    juce::Component* shown = nullptr;
    object_method(view, "getcontainedcomponent"_sym, owner, &shown);
    ASSERT_NE(shown, nullptr);
    EXPECT_FALSE(shown->isVisible());
    object_method(x, "setvisible"_sym, 1L);
    EXPECT_TRUE(shown->isVisible());
    ((void (*)(void*, _rect))zgetfn(x, "setrect"_sym))(x, {10.7, 20.2, 100.9, 50.5});
    // Fractions are cut off, not rounded: 10.7 gives 10 and 100.9 gives 100.
    EXPECT_EQ(shown->getBounds(), juce::Rectangle<int>(10, 20, 100, 50));
    posted();
    object_method(x, "newpatcherview"_sym, view);
    EXPECT_EQ(posted(), "ERROR GLBoxComponent should be NULL");
    object_method(x, "freepatcherview"_sym, view);
    object_free(x); // before the view, which still holds the component
}

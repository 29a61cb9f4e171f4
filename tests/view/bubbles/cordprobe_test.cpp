// What runs through the cord under the mouse.
#include "tests/ui/support/display.h"
#include "tests/view/support/view.h"
#include "view/bubbles/CordProbe.h"
#include "zub/atom.h"
#include "zub/object.h"
#include "zub/outlet.h"
#include "zub/symbol.h"

namespace {

class CordProbes : public ViewTest {
protected:
    void TearDown() override {
        g_outlet_cache = 0;
        ViewTest::TearDown();
    }
    static juce::String text() {
        const MyBubbleMessageComponent* const bubble = CordProbe::getInstance().getBubble();
        return bubble && bubble->isShowing() ? bubble->getText() : juce::String();
    }
};

} // namespace

TEST_F(CordProbes, ShowTheLastMessageAlsoWhileOnePlays) {
    if (!runs_on_display())
        return;
    _jpatcher* const patcher = new_patcher();
    _jbox* const from =
        new_box(patcher, "viewbox", R"({"id": "from", "patching_rect": [10, 10, 50, 20]})");
    _jbox* const to =
        new_box(patcher, "viewbox", R"({"id": "to", "patching_rect": [10, 90, 50, 20]})");
    _jpatchline* const line = connect(from, 0, to, 0);
    _patcherview* const view = show(patcher);
    view->canvas->setTopLeftPosition(200, 200);
    view->canvas->setVisible(true);
    view->canvas->addToDesktop(0);
    paint(view);

    outlet_int(line->outlet, 1);
    move(view, 20, 60);
    EXPECT_EQ(text(), ""); // messages aren't probed
    g_outlet_cache = 1;
    for (const char locked : {0, 1}) {
        SCOPED_TRACE((int)locked);
        patcherview_set_locked(view, locked);
        move(view, 300, 200);
        EXPECT_EQ(text(), "");
        outlet_int(line->outlet, 5);
        move(view, 20, 60);
        EXPECT_EQ(text(), "5");
        const int width = CordProbe::getInstance().getBubble()->getWidth();
        atom words[2];
        atom_setsym(words, gensym("a longer"));
        atom_setsym(words + 1, gensym("message"));
        outlet_anything(line->outlet, gensym("set"), 2, words);
        EXPECT_TRUE(wait_until([] { return text() == "set a longer message"; })) << text();
        EXPECT_GT(CordProbe::getInstance().getBubble()->getWidth(), width);
    }
    object_free(line);
    EXPECT_EQ(CordProbe::getInstance().getBubble(), nullptr);
}

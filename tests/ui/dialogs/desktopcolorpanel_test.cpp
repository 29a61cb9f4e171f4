/*
 * Plays a user at the color panel and checks which changes its receiver hears of. The receiver is
 * handed over before the panel is shown; then come a mixed color, a color from the program and the
 * closing of the window. What the receiver's methods hear gathers in one string, compared at the
 * end.
 */
#include "graphics/context.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/view.h"
#include "ui/dialogs/desktopcolorpanel.h"
#include "zub/class.h"
#include "zub/object.h"

#include <juce_gui_extra/juce_gui_extra.h>

// Outside the test because the methods are lambdas turned into plain function pointers, which
// can't capture.
static std::string s_told;

TEST_F(ViewTest, HearsOnlyColorsThatTheUserMixes) {
    if (!runs_on_display())
        return;
    zubclass* const c = class_new("colorreceiver", nullptr, nullptr, sizeof(object), nullptr, 0);
    class_addmethod(
        c,
        (method) +
            [](void*, const _jrgba* color) {
                s_told += "color " + std::to_string((int)(color->green * 255)) + " ";
                cocoa_utils_colorpanel_setcolor(color); // as an inspector may
            },
        "colorchanged", ATYPE_CANT, 0);
    class_addmethod(
        c, (method) + [](void*) { s_told += "closing"; }, "panelclosing", ATYPE_CANT, 0);
    void* const receiver = object_alloc(c);
    const _jrgba red{1, 0, 0, 1};
    cocoa_utils_colorpanel_init(receiver);
    cocoa_utils_colorpanel_show(&red, 1);
    auto* const window =
        dynamic_cast<juce::DocumentWindow*>(juce::TopLevelWindow::getTopLevelWindow(0));
    ASSERT_NE(window, nullptr);
    auto* const selector = dynamic_cast<juce::ColourSelector*>(window->getContentComponent());
    ASSERT_NE(selector, nullptr);
    EXPECT_EQ(selector->getCurrentColour(), juce::Colours::red);

    // The green part 0x7f is 127, the number expected below.
    selector->setCurrentColour(juce::Colour(0xff007f00));
    EXPECT_TRUE(wait_until([] { return !s_told.empty(); }));
    const _jrgba blue{0, 0, 1, 1};
    // The receiver mustn't hear of this one: blue would add "color 0 ". The loop leaves a late
    // message time to arrive.
    cocoa_utils_colorpanel_setcolor(&blue);
    juce::MessageManager::getInstance()->runDispatchLoopUntil(100);
    window->closeButtonPressed();
    EXPECT_EQ(s_told, "color 127 closing");
    cocoa_utils_colorpanel_init(nullptr);
    object_free(receiver);
}

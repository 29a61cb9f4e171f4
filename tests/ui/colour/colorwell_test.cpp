/*
 * Drives a colour well in a patcher view, with mouse clicks and with the messages that its popup,
 * the colour panel and its views exchange with it. The fixture attaches a listener to each well it
 * makes; the names that the listener hears gather in one string, and reading that string empties
 * it, so a check sees only what came since the last one. Without a display the tests return at
 * once. The last test takes a single well through named steps, each starting from the state the
 * one before left, and compares the whole record with a stored text.
 */
#include "kernel/object/symbol_literal.h"
#include "patcher/dragging/jdrag.h"
#include "tests/externals/support/externals.h"
#include "tests/painted/components.h"
#include "tests/support/atoms.h"
#include "tests/support/listener.h"
#include "tests/support/receiver.h"
#include "tests/support/stored.h"
#include "tests/ui/lists/support/ListWindow.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/interface.h"
#include "tests/view/support/offscreenwindow.h"
#include "tests/view/support/view.h"
#include "ui/colour/colorpanel.h"
#include "ui/colour/colorpopup.h"
#include "ui/colour/colorwell.h"
#include "zub/attr.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/typedmess.h"

#include <functional>
#include <optional>

namespace {

// Kept outside the fixture because the lambdas that write to it become plain function pointers and
// so can capture nothing.
std::string s_caption; // what the bubble of a well was told

class ColorWell : public ViewTest {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        for (const char* name : {"comment", "filldemo", "slider", "sw2", "sw3", "sw4", "sw5"})
            load_external(name);
        patcher = new_patcher();
    }
    void TearDown() override {
        // The offscreen window was made from a view of the patcher, so it is let go before the
        // base class takes down the rest.
        window.reset();
        ViewTest::TearDown();
    }

    // The listener is attached after the box has been made, so nothing that the well sends during
    // its creation is heard.
    colorwell* make(const char* json) {
        auto* const well = (colorwell*)new_box(patcher, "colorwell", json);
        listener.attach(well);
        return well;
    }

    // Hands over the names and leaves the string empty: two calls in a row give the text and then
    // "".
    std::string told() { return std::exchange(heard, {}); }

    std::string heard;
    // Names are joined in the order they come, as in "colorwell_stop, popuphiding". Changes of
    // attributes are left out, so a test need not list them. The listener is declared after the
    // string it writes to, so it is destroyed first and can't write to a string that is gone.
    Listener listener{[this](symbol* message, void*, void*) {
        if (message != "attr_modified"_sym)
            heard += (heard.empty() ? "" : ", ") + std::string(message->name);
    }};
    _jpatcher* patcher = nullptr;
    // Optional because a window needs a view, and each test decides which view that is and when it
    // is shown.
    std::optional<OffscreenWindow> window;
};

} // namespace

TEST_F(ColorWell, OpensAndClosesItsPopupByClicks) {
    if (!runs_on_display())
        return;
    colorwell* const well = make(R"({"patching_rect": [20, 20, 20, 20], "isfillattr": 1})");
    new_box(patcher, "viewbox", R"({"patching_rect": [20, 900, 20, 20]})"); // to scroll to
    _patcherview* const view = show(patcher);
    window.emplace(view);
    // The box spans 20 to 40 both ways, so this is its middle.
    window->click({30, 30});
    ASSERT_TRUE(well->popup);
    // Only the one bit is compared, so other flags of the popup don't matter here.
    EXPECT_EQ(((colorpopup*)well->popup)->flags & POPUP_FILL, POPUP_FILL);
    EXPECT_EQ(told(), "popupshowing");

    // An edit there is one of the well.
    auto* const popup = (colorpopup*)well->popup;
    const _rect& r = popup->boxes[BOX_HUE]->patching_rect;
    // The drag ends a third of the way along the hue box. That is a hue of 1/3, or 120 degrees,
    // which is green; the green part stays at 1 from 60 to 180 degrees, so rounding to a whole
    // pixel does no harm.
    press(popup->view, r.x, r.y + 5);
    drag(popup->view, r.x + r.width / 3, r.y + 5);
    release(popup->view, r.x + r.width / 3, r.y + 5);
    EXPECT_EQ(well->fill.color.green, 1);
    const std::string edit = told();
    // How many messages come in between depends on the drag, so only the two ends are fixed: the
    // transaction opens before anything else is told and closes after it.
    EXPECT_TRUE(edit.starts_with("colorwell_begintransaction, ") &&
                edit.ends_with(", colorwell_endtransaction"))
        << edit;

    // The popup stays beside the well.
    _rect before{}, after{};
    patcherview_get_rect(popup->view, &before);
    // Scrolling down by 10 moves the well up by 10, and the popup has to move by the same.
    // Afterwards the view is scrolled back, since the clicks below aim at the well's first place,
    // and told() drops what was heard on the way.
    view->canvas->scrollTo(0, 10, false);
    patcherview_get_rect(popup->view, &after);
    EXPECT_EQ(after.y, before.y - 10);
    view->canvas->scrollTo(0, 0, false);
    told();

    // Despite its name this is the closing time before the click; the click that closes the popup
    // has to leave a later one.
    const double zero = well->popupclosetime;
    window->click({30, 30});
    EXPECT_FALSE(well->popup);
    EXPECT_GT(well->popupclosetime, zero);
    EXPECT_EQ(told(), "colorwell_stop, popuphiding");
    window->click({30, 30}); // the same click, to the user
    EXPECT_FALSE(well->popup);
    // Moves the closing time back by the whole rest, so that the next click counts as a new one
    // without any waiting.
    well->popupclosetime -= popup_rest;
    window->double_click({30, 30});
    EXPECT_TRUE(well->popup);
    object_free(well); // takes the popup along
    pass_time(0);
}

TEST_F(ColorWell, OpensItsPopupInTheViewThatIsClicked) {
    if (!runs_on_display())
        return;
    colorwell* const well = make(R"({"patching_rect": [20, 20, 20, 20]})");
    // The patcher is shown twice and the click goes to the view shown first, so a popup that went
    // to the newest view would fail the check.
    _patcherview* const first = show(patcher);
    show(patcher);
    window.emplace(first);
    window->click({30, 30});
    ASSERT_TRUE(well->popup);
    EXPECT_EQ((void*)((colorpopup*)well->popup)->ownerview, (void*)first);
    object_free(well);
    pass_time(0);
}

TEST_F(ColorWell, ShowsItsGradientInEveryView) {
    if (!runs_on_display())
        return;
    colorwell* const well = make(R"({"patching_rect": [20, 30, 20, 20], "isfillattr": 1,
        "filltype": 1, "color1": [1, 0, 0, 1], "color2": [0, 0, 1, 1]})");
    // Both views have the same size, so that their drawings can be compared as text.
    _patcherview* const views[] = {show(patcher, 200, 100), show(patcher, 200, 100)};
    // Joins the drawings of the well in both views, in the order of the array. A view that has no
    // component for the well adds "none".
    const auto drawings = [&] {
        std::string all;
        for (_patcherview* const view : views) {
            juce::Component* found = nullptr;
            object_method(view, "getcontainedcomponent"_sym, well, &found);
            all += found ? drawing_of(*found) : "none";
        }
        return all;
    };
    const std::string first = drawings();
    // The first half of the string is the first view's drawing and the second half the second's,
    // so equal halves mean that both views draw alike.
    EXPECT_EQ(first.substr(0, first.size() / 2), first.substr(first.size() / 2));
    _fillspec fill = well->fill;
    fill.color1 = {0, 1, 0, 1};
    object_method(well, "set"_sym, &fill, 1L, 0L);
    const std::string changed = drawings();
    EXPECT_NE(changed, first);
    EXPECT_EQ(changed.substr(0, changed.size() / 2), changed.substr(changed.size() / 2));
    const _jrgba red{1, 0, 0, 1};
    // Only color1 had been changed, from red to green. Putting red back through the attribute
    // alone must therefore bring back exactly the first drawings, in both views.
    object_attr_setjrgba(well, "color1"_sym, &red); // as an undo does
    EXPECT_EQ(drawings(), first);
}

// What others make of a well by messages, and what it tells then.
TEST_F(ColorWell, AnswersThePopupThePanelAndItsView) {
    if (!runs_on_display())
        return;
    read_interface();
    load_theme("default.zubtheme");
    colorwell* const well = make(R"({"patching_rect": [20, 30, 20, 20], "captiontext": "Text",
        "preview": "rect_fill", "draggable": 1, "color": [0, 0, 1, 1]})");
    _patcherview* const view = show(patcher, 200, 100);
    ListWindow around(*view->canvas, 200, 100);
    // The bubble that appears beside the well.
    object_free(well->caption);
    // The well's own caption is freed and this receiver takes its place, so "show" and "hide" end
    // up in s_caption instead of on the screen. The casts to method drop the types, so the
    // parameters of the lambdas have to match what the well passes.
    well->caption = (object*)receiver_new("caption");
    object_addmethod(
        well->caption,
        (method) +
            [](receiver* x, void*, const _rect* area, const char* text, const _jrgba* color,
               const _jrgba* background, long placement, long edges) {
                char line[300];
                // A text colour is named before a background: if both are given, the line says
                // "coloured". Lines over 299 characters are cut.
                snprintf(line, sizeof line, "'%s' at %g %g %g %g, %s, placement %ld, edges %ld",
                         text, area->x, area->y, area->width, area->height,
                         color        ? "coloured"
                         : background ? "on a colour"
                                      : "plain",
                         placement, edges);
                s_caption += line;
            },
        "show", ATYPE_CANT, 0);
    object_addmethod(
        well->caption, (method) + [](void*) { s_caption += "hidden "; }, "hide", ATYPE_CANT, 0);
    const _jrgba red{1, 0, 0, 1}, green{0, 1, 0, 1};
    _fillspec fill{};
    fill.color = green;
    const auto press_at = [&](int x, int y) { around.press(x, y); };
    // Speaks to the well as the panel does, through its proxy. The proxy is looked up at each
    // call, because steps may change it.
    const auto from_panel = [&](symbol* message, const _jrgba* color) {
        object_method(well->proxy, "notify"_sym, nullptr, message, nullptr, color);
    };
    // The order matters: a step that is added, moved or left out changes the stored record of
    // those after it. The well covers 20 to 40 across and 30 to 50 down, so 30, 40 is inside it
    // and 100, 80 is outside.
    const std::pair<const char*, std::function<void()>> steps[] = {
        {"as it begins", [] {}},
        {"the mouse comes", [&] { around.send(30, 40, 0, 1000); }},
        {"and goes", [&] { around.send(100, 80, 0, 1000); }},
        {"a view for the bubble",
         [&] {
             object_attr_setobj(well, "captionview"_sym, view);
             around.send(30, 40, 0, 1000);
         }},
        {"without a text",
         [&] {
             // The mouse has to leave first, so that its return counts as coming to the well
             // again.
             around.send(100, 80, 0, 1000);
             object_attr_setsym(well, "captiontext"_sym, ps_);
             around.send(30, 40, 0, 1000);
         }},
        {"set, quietly, without a copy", [&] { object_method(well, "set"_sym, &fill, 0L, 0L); }},
        {"set, told", [&] { object_method(well, "set"_sym, &fill, 1L, 1L); }},
        {"colornotify", [&] { object_method(well, "colornotify"_sym, "colorwell_stop"_sym); }},
        {"updatecolor", [&] { object_method(well, "updatecolor"_sym, &red); }},
        {"picker, without a colour", [&] { object_method(well, "picker"_sym, 0L, nullptr); }},
        {"the panel brings a colour", [&] { from_panel("colorchanged"_sym, &red); }},
        {"and another", [&] { from_panel("colorchanged"_sym, &green); }},
        {"its button is up", [&] { from_panel("colormouseup"_sym, nullptr); }},
        {"the next drag", [&] { from_panel("colorchanged"_sym, &red); }},
        {"another well is picked for",
         [&] {
             // A second proxy is enabled with red and freed at once. The record of this step then
             // shows whether the well is still linked to the panel.
             char name[] = "other";
             void* const other = colorproxy_new([](void*, long, const _jrgba*) {}, name);
             colorproxy_enable(other, &red, 0);
             object_free(other);
         }},
        {"dragged",
         [&] {
             press_at(30, 40);
             // With no release in between, this is a move with the button held, and it ends
             // outside the well.
             press_at(60, 60);
         }},
        {"dropped",
         [&] {
             around.release(60, 60);
             // The drag may end some time after the button is up, so the step waits for it before
             // its state is written down.
             EXPECT_TRUE(wait_until([&] { return !around.window.isDragAndDropActive(); }));
         }},
        {"not to be dragged",
         [&] {
             object_attr_setchar(well, "draggable"_sym, 0);
             press_at(30, 40);
             press_at(60, 60);
             around.release(60, 60);
         }},
        {"its view goes",
         [&] {
             // This has to be the last step, since earlier ones need the view. The well outlives
             // it and must still take a colour and tell of it.
             object_free(view);
             object_method(well, "set"_sym, &fill, 1L, 1L);
         }},
    };
    const auto what_is_dragged = [&]() -> std::string {
        if (!around.window.isDragAndDropActive())
            return "";
        // The description of the drag is text that leads back to the jdrag, whose first object is
        // then compared with the well.
        _jdrag* const drag =
            jdrag_fromstring(around.window.getCurrentDragDescription().toString().toRawUTF8());
        return drag && jdrag_getobject(drag, 0) == well ? ", dragged" : ", something is dragged";
    };
    std::string all;
    for (const auto& [step, act] : steps) {
        act();
        pass_time(0);
        _fillspec now{};
        // What "get" fills in has to agree with the well's own field after every step.
        object_method(well, "get"_sym, &now);
        EXPECT_TRUE(jrgba_compare(&now.color, &well->fill.color));
        all += std::string(step) + "\n  told " + told() + "\n  bubble " +
               std::exchange(s_caption, {}) + "\n  colour " + describe(well, "color") +
               ", of the panel " + describe(well, "pickercolor") + what_is_dragged() +
               (well->proxy ? ", linked to the panel" : "") + "\n";
        well->shown->each([&](ColorWellComponent& component) { all += drawing_of(component); });
    }
    expect_stored("tests/ui/colour/wellsteps.txt", all);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

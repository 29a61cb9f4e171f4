#include "kernel/object/symbol_literal.h"
#include "tests/externals/support/externals.h"
#include "tests/support/listener.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/offscreenwindow.h"
#include "tests/view/support/view.h"
#include "ui/colour/colorpopup.h"
#include "ui/colour/colorwell.h"
#include "zub/attr.h"
#include "zub/object.h"

#include <optional>

namespace {

class ColorWell : public ViewTest {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        for (const char* name : {"comment", "filldemo", "slider", "sw2", "sw3", "sw4", "sw5"})
            load_external(name);
        patcher = new_patcher();
    }
    void TearDown() override {
        window.reset();
        ViewTest::TearDown();
    }

    colorwell* make(const char* json) {
        auto* const well = (colorwell*)new_box(patcher, "colorwell", json);
        listener.attach(well);
        return well;
    }

    std::string told() { return std::exchange(heard, {}); }

    std::string heard;
    Listener listener{[this](symbol* message, void*, void*) {
        if (message != "attr_modified"_sym)
            heard += (heard.empty() ? "" : ", ") + std::string(message->name);
    }};
    _jpatcher* patcher = nullptr;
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
    window->click({30, 30});
    ASSERT_TRUE(well->popup);
    EXPECT_EQ(((colorpopup*)well->popup)->flags & POPUP_FILL, POPUP_FILL);
    EXPECT_EQ(told(), "popupshowing");

    // An edit there is one of the well.
    auto* const popup = (colorpopup*)well->popup;
    const _rect& r = popup->boxes[BOX_HUE]->patching_rect;
    press(popup->view, r.x, r.y + 5);
    drag(popup->view, r.x + r.width / 3, r.y + 5);
    release(popup->view, r.x + r.width / 3, r.y + 5);
    EXPECT_EQ(well->fill.color.green, 1);
    const std::string edit = told();
    EXPECT_TRUE(edit.starts_with("colorwell_begintransaction, ") &&
                edit.ends_with(", colorwell_endtransaction"))
        << edit;

    // The popup stays beside the well.
    _rect before{}, after{};
    patcherview_get_rect(popup->view, &before);
    view->canvas->scrollTo(0, 10, false);
    patcherview_get_rect(popup->view, &after);
    EXPECT_EQ(after.y, before.y - 10);
    view->canvas->scrollTo(0, 0, false);
    told();

    const double zero = well->popupclosetime;
    window->click({30, 30});
    EXPECT_FALSE(well->popup);
    EXPECT_GT(well->popupclosetime, zero);
    EXPECT_EQ(told(), "colorwell_stop, popuphiding");
    window->click({30, 30}); // the same click, to the user
    EXPECT_FALSE(well->popup);
    well->popupclosetime -= popup_rest;
    window->click({30, 30});
    EXPECT_TRUE(well->popup);
    object_free(well); // takes the popup along
    pass_time(0);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

/*
 * Puts a button on a closebutton box and checks two things: that it is painted in the box's two
 * colours, and that its clicks are told to whoever is attached to the box. A listener of a class
 * made on the spot counts mousedown notifications in s_pressed. The button reaches its box only
 * through setOwner, so the box is set before the snapshot and the clicks, and is taken away again
 * before the listener goes.
 */
#include "kernel/object/symbol_literal.h"
#include "tests/view/support/view.h"
#include "ui/CloseButton.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/registry.h"
#include "zub/typedmess.h"

static int s_pressed;

static void hear(void*, symbol*, symbol* message, void*, void*) {
    s_pressed += message == "mousedown"_sym;
}

using ClosingButton = ViewTest;

TEST_F(ClosingButton, TellsOfEachClickAndHasTheColoursOfItsBox) {
    zubclass* const c =
        class_new("buttonlistener", nullptr, nullptr, sizeof(object), nullptr, ATYPE_CANT, 0);
    class_addmethod(c, (method)hear, "notify", ATYPE_CANT, 0);
    class_register("nobox"_sym, c);
    void* const listener = object_alloc(c);
    _jbox* const box = new_box(new_patcher(), "closebutton",
                               R"({"color": [1, 0, 0, 1], "bgcolor": [0, 0, 1, 1]})");
    ASSERT_NE(box, nullptr);
    EXPECT_EQ(box->patching_rect.width, 13);
    object_attach_byptr_register(listener, box, "nobox"_sym);

    CloseButton button({});
    button.setSize(40, 40);
    button.setOwner(box);
    const juce::Image image = button.createComponentSnapshot(button.getLocalBounds());
    EXPECT_EQ(image.getPixelAt(20, 6), juce::Colours::blue);
    EXPECT_GT(image.getPixelAt(20, 20).getRed(), 100);
    EXPECT_EQ(image.getPixelAt(10, 10), juce::Colours::blue); // the cross begins at 12
    s_pressed = 0;
    for (int i = 0; i < 2; ++i) {
        // triggerClick only posts the click, so the message loop has to run before the next one
        // and before counting.
        button.triggerClick();
        juce::MessageManager::getInstance()->runDispatchLoopUntil(20);
    }
    EXPECT_EQ(s_pressed, 2);
    button.setOwner(nullptr);
    object_detach_byptr(listener, box);
    object_free(listener);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// The round close button, and the box that shows one.
#include "ui/buttons/CloseButton.h"

#include "graphics/context.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/boxclass.h"
#include "patcher/boxes/facebox.h"
#include "patcher/startupclasses.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/jcolor.h"
#include "zub/jgraphics.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/typedmess.h"

#include <cstddef>

namespace {

// The _jbox has to stay the first member: the code casts between _jbox* and closebutton*, which
// works because both have the same address.
struct closebutton {
    _jbox box;
    CloseButton* component; // of the latest view, whose box component owns it
    _jrgba bgcolor;
    _jrgba color;
};

zubclass* s_class;

} // namespace

// --- The component

class CloseButton::CloseButtonBoxListener : public juce::Button::Listener {
public:
    // The cast holds just for boxes of the class "closebutton". With another _jbox as owner,
    // paintButton would read the colours from memory that isn't theirs.
    explicit CloseButtonBoxListener(_jbox* owner) : box((closebutton*)owner) {}

    // The box answers "click" in closebutton_click, which notifies its listeners of "mousedown",
    // so a click on the button and a "click" sent by other code end alike.
    void buttonClicked(juce::Button*) override { object_method(box, "click"_sym); }

    closebutton* const box;
};

CloseButton::CloseButton(const juce::String& name) : Button(name) {
    setWantsKeyboardFocus(false);
    setMouseClickGrabsKeyboardFocus(false);
}

CloseButton::~CloseButton() {
    // The listener leaves the button's list here, before the member that owns it is destroyed.
    setOwner(nullptr);
}

void CloseButton::setOwner(_jbox* box) {
    // The old listener has to leave the list before the assignment below frees it, or the button
    // would call a dead object.
    if (boxListener)
        removeListener(boxListener.get());
    boxListener = box ? std::make_unique<CloseButtonBoxListener>(box) : nullptr;
    if (boxListener)
        addListener(boxListener.get());
}

void CloseButton::paintButton(juce::Graphics& g, bool, bool) {
    const closebutton* const box = boxListener ? boxListener->box : nullptr;
    const auto width = (float)getWidth(), height = (float)getHeight();
    g.setColour(box ? juce_color_from_jrgba(box->bgcolor)
                    : interface_color("toolbar_enabled_off"_sym));
    g.fillEllipse(0, 0, width, height);
    g.setColour(box ? juce_color_from_jrgba(box->color)
                    : interface_color("toolbar_background_active"_sym));
    // At the default width of 13 the inset is 3.9, and the cross runs from 3.9 to 9.1.
    const float d = 0.3f * width;
    g.drawLine(d, d, width - d, height - d, 1);
    g.drawLine(width - d, d, d, height - d, 1);
}

// --- The box

static void closebutton_newpatcherview(closebutton* x, void* view) {
    auto* const component = new CloseButton({});
    component->setOwner(&x->box);
    component->setVisible(true);
    x->component = component;
    // The cast picks the address of the Component base, which may differ from that of the
    // CloseButton.
    object_method(view, "setcontainedcomponent"_sym, x, (juce::Component*)component);
}

static void closebutton_click(closebutton* x) {
    object_notify(x, "mousedown"_sym, nullptr);
}

static void ignore_view(closebutton*, void*) {
}

static void* closebutton_new(symbol*, long count, atom* atoms) {
    auto* const x = facebox_new<closebutton>(s_class, count, atoms);
    if (!x)
        return nullptr;
    // The defaults come before facebox_ready, which gets the arguments, so that they can't
    // overwrite what it sets.
    jcolor_getcolor("toolbar_enabled_off"_sym, &x->bgcolor, nullptr);
    jcolor_getcolor("toolbar_background_active"_sym, &x->color, nullptr);
    facebox_ready(x, count, atoms);
    return x;
}

void closebutton_initclass() {
    zubclass* const c =
        boxclass_new<closebutton>("closebutton", closebutton_new, jbox_free, "0. 0. 13. 13.");
    const messagerow messages[] = {
        {"notify", (method)jbox_notify},
        {"newpatcherview", (method)closebutton_newpatcherview},
        {"patcherview_vis", (method)ignore_view},
        {"patcherview_invis", (method)ignore_view},
        {"freepatcherview", (method)ignore_view},
        {"click", (method)closebutton_click},
    };
    class_addmessages(c, messages);
    const struct {
        const char* name;
        size_t offset;
    } colors[] = {{"bgcolor", offsetof(closebutton, bgcolor)},
                  {"color", offsetof(closebutton, color)}};
    for (const auto& each : colors) {
        // Each colour is declared as four float64 in a row from its offset, so the members of
        // _jrgba have to lie in memory that way.
        class_addattr(c,
                      attr_offset_array_new(each.name, "float64"_sym, 4, 0, nullptr,
                                            (method)jgraphics_attr_setrgba, 0, (long)each.offset));
        class_attr_addattr_parse(c, each.name, "style", "symbol"_sym, 0, "rgba");
        class_attr_addattr_parse(c, each.name, "paint", "long"_sym, 0, "1");
        class_attr_addattr_parse(c, each.name, "save", "long"_sym, 0, "1");
    }
    class_register("box"_sym, c);
    // closebutton_new hands s_class to facebox_new, so it has to be set before the first box is
    // made.
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// The tick box "Autosave Snapshot" of a toolbar. It asks the owner of the view in front for its
// state, and tells it of clicks.
#include "kernel/object/symbol_literal.h"
#include "patcher/startupclasses.h"
#include "ui/following.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "ui/widgets/MessageBarComponent.h"
#include "view/frame/PatcherToolbarItemComponent.h"
#include "view/toolbars/ToolbarControlComponent.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <cstddef>

namespace {

// A click goes from the box to the object as "setstate", and from there to the view's owner as
// "setautosavesnapshotstate". The other way, the owner sends "updateautosavesnapshotstate", and
// the object asks it for the state and ticks the box through setState.
class ToolbarAutosavesnapshotComponent : public ToolbarControlComponent,
                                         private juce::Button::Listener {
public:
    ToolbarAutosavesnapshotComponent(PatcherToolbarItemComponent* hostingItem, void* ownerObject,
                                     _jcontrol* definition)
        : ToolbarControlComponent(hostingItem, ownerObject, definition),
          box(juce::String::fromUTF8(str_tr("Autosave Snapshot"))) {
        const juce::Font font = interface_font(14, "Light");
        box.setWantsKeyboardFocus(false);
        // The box changes by itself, and already on the press, so buttonClicked reads the new
        // state.
        box.setClickingTogglesState(true);
        box.setTriggeredOnMouseDown(true);
        box.setColourName("zubwindow_posttext"_sym);
        box.setFont(font);
        box.addListener(this);
        addAndMakeVisible(box);
        // Room for the text, for a box about as wide as the font is high, and for the margins: a
        // text 110 wide in a font 14 high makes 140. It comes last because it calls resized, which
        // places the box.
        setSize(font.getStringWidth(box.getButtonText()) + (int)font.getHeight() + 16, 24);
    }

    // Without a notification, as otherwise a state that came from the owner would go back to it
    // like a click.
    void setState(bool on) { box.setToggleState(on, juce::dontSendNotification); }
    void resized() override { box.setBounds(getLocalBounds().reduced(2)); }

private:
    void buttonClicked(juce::Button*) override {
        object_method(owner, "setstate"_sym, (long)box.getToggleState());
    }

    CheckBoxToggleButton box;
};

struct _toolbarautosavesnapshot {
    object header;
    void* obex;
    PatcherToolbarItemComponent* item;
    _jcontrol* control;
    ToolbarAutosavesnapshotComponent* component;
    object* view;
    object* owner; // answers the messages; or null
};

zubclass* s_class;

// Any answer but zero ticks the box. Without an owner the box keeps what it shows.
void update_state(_toolbarautosavesnapshot* x) {
    if (x->owner && x->component)
        x->component->setState(object_method(x->owner, "getautosavesnapshotstate"_sym));
}

void take_owner(_toolbarautosavesnapshot* x) {
    // No view means no owner. The one before is let go in the same step, so only the present owner
    // is heard.
    object_follow(x, x->owner, x->view ? object_attr_getobj(x->view, "owner"_sym) : nullptr);
    update_state(x);
}

// Follows nothing yet; that begins in createcomponent, when there is a box to show the state.
void* toolbarautosavesnapshot_new(PatcherToolbarItemComponent* item, _jcontrol* control) {
    auto* const x = (_toolbarautosavesnapshot*)object_alloc(s_class);
    if (x) {
        x->item = item;
        x->control = control;
    }
    return x;
}

void toolbarautosavesnapshot_free(_toolbarautosavesnapshot* x) {
    // Both are let go, so neither can notify the object after its end.
    for (object** const place : {&x->view, &x->owner})
        object_follow(x, *place, nullptr);
}

void createcomponent(_toolbarautosavesnapshot* x, juce::Component** component) {
    *component = x->component = new ToolbarAutosavesnapshotComponent(x->item, x, x->control);
    // Each step needs the one before: the owner is found through the view, and its state is shown
    // in the component.
    object_follow(x, x->view, x->item->getActivePatcherview());
    take_owner(x);
}

void change_state(_toolbarautosavesnapshot* x, long on) {
    // A click while there is no owner reaches nobody.
    if (x->owner)
        object_method(x->owner, "setautosavesnapshotstate"_sym, on);
}

void hear(_toolbarautosavesnapshot* x, symbol*, symbol* message, void* sender, void* data) {
    // An ending object is forgotten first, whichever of the two it was. After that the view
    // matters only for a new owner, and the owner only when it says that its state has changed.
    if (message == "free"_sym)
        object_forget(sender, {&x->view, &x->owner});
    else if (sender == x->view && toolbarcontrol_ischange(message, data, "owner"_sym))
        take_owner(x);
    else if (sender == x->owner && message == "updateautosavesnapshotstate"_sym)
        update_state(x);
}

} // namespace

void toolbarautosavesnapshot_initclass() {
    zubclass* const c = class_new("toolbarautosavesnapshot", (method)toolbarautosavesnapshot_new,
                                  (method)toolbarautosavesnapshot_free,
                                  sizeof(_toolbarautosavesnapshot), nullptr, ATYPE_CANT, 0);
    class_obexoffset_set(c, offsetof(_toolbarautosavesnapshot, obex));
    class_addmethod(c, (method)createcomponent, "createcomponent", ATYPE_CANT, 0);
    class_addmethod(c, (method)change_state, "setstate", ATYPE_CANT, 0);
    class_addmethod(c, (method)hear, "notify", ATYPE_CANT, 0);
    class_register("nobox"_sym, c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

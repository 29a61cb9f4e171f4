// Objects show and hide the bubble beside their box.
#include "ui/dialogs/popup.h"

#include "graphics/readabletext.h"
#include "kernel/object/symbol_literal.h"
#include "ui/bubbles/MyBubbleMessageComponent.h"
#include "view/boxes/BoxComponent.h"
#include "view/bubbles/PopupComponent.h"
#include "view/canvas/PatcherComponent.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/typedmess.h"

PopupComponent::PopupComponent(BoxComponent& boxComponent) : box(boxComponent) {
    setInterceptsMouseClicks(true, true); // one may hold it with the mouse
    setUseActivityIndicator(true, juce::Colour(255, 230, 128), juce::Colour(153, 153, 153), false);
    setFadeTimes(0, 250);
    setDuration(1500);
    setShowArrow(true);
    distanceFromTarget = 1;
}

void PopupComponent::show(const juce::String& text) {
    if (!isOnDesktop())
        addToDesktop(juce::ComponentPeer::windowIsTemporary |
                     juce::ComponentPeer::windowIgnoresKeyPresses);
    showAt(&box, text);
}

// The requests of one object. The object may be gone when they are handled: whoever made the popup
// frees it before.
namespace {
struct Popper : private juce::AsyncUpdater {
    ~Popper() override {
        cancelPendingUpdate();
        delete bubble.getComponent();
    }

    void show(object* x, const char* newText) {
        {
            const juce::ScopedLock hold(lock);
            asked = x;
            text = newText ? newText : "";
        }
        triggerAsyncUpdate();
    }

private:
    void handleAsyncUpdate() override {
        object* x;
        std::string shown;
        {
            const juce::ScopedLock hold(lock);
            x = asked;
            shown = text;
        }
        if (x && !bubble)
            if (BoxComponent* const component = find_component(x))
                bubble = new PopupComponent(*component);
        if (bubble)
            bubble->show(readable_text(shown.c_str()));
    }

    static BoxComponent* find_component(object* x) {
        void* box = nullptr;
        object_obex_lookup(x, "#B"_sym, &box);
        void* const patcher = box ? jbox_get_patcher((_jbox*)box) : nullptr;
        void* const view = patcher ? jpatcher_get_firstview(patcher) : nullptr;
        PatcherComponent* canvas = nullptr;
        if (view)
            object_method(view, "patchercomponent"_sym, &canvas);
        return canvas ? canvas->boxComponentFromBox(box) : nullptr;
    }

    juce::CriticalSection lock; // guards the next two
    object* asked = nullptr;
    std::string text;
    juce::Component::SafePointer<PopupComponent> bubble; // which goes by itself
};
} // namespace

void* popup_new() {
    return new Popper;
}

void popup_free(void* popup) {
    delete (Popper*)popup;
}

void popup_show(void* popup, void* x, const char* text) {
    if (popup)
        ((Popper*)popup)->show((object*)x, text);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

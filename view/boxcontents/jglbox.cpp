// A window of the display server in a box, for objects that draw into it by themselves, with OpenGL
// for instance. The object that owns the box makes it, hands it the view's messages and asks it for
// the window.
#include "kernel/object/symbol_literal.h"
#include "patcher/startupclasses.h"
#include "ui/windows/childwindows.h"
#include "view/boxes/BoxComponent.h"
#include "view/canvas/PatcherComponent.h"
#include "view/patcherview.h"
#include "zub/class.h"
#include "zub/geometry.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/registry.h"
#include "zub/typedmess.h"

#include <juce_gui_extra/juce_gui_extra.h>

#include <cstddef>
#include <utility>

namespace {

class GLBoxComponent;

struct _jglbox {
    object header;
    void* obex;
    object* owner;
    GLBoxComponent* component; // of the view that shows it; the view's box component deletes it
};

// Tells the owner when the canvas of the view moves on the screen, or comes or goes there.
class CanvasWatcher : private juce::ComponentMovementWatcher {
public:
    CanvasWatcher(_jglbox*& served, void* shownView, juce::Component* canvas)
        : ComponentMovementWatcher(canvas), box(served), view(shownView),
          showing(canvas->isShowing()) {}

private:
    using ComponentMovementWatcher::componentMovedOrResized;
    using ComponentMovementWatcher::componentVisibilityChanged;

    void componentMovedOrResized(bool, bool) override {
        if (const method changed = box ? zgetfn(box->owner, "boxscreenrectchanged"_sym) : nullptr)
            changed(box->owner, view);
    }
    void componentPeerChanged() override {}
    void componentVisibilityChanged() override {
        const bool now = getComponent() && getComponent()->isShowing();
        if (box && std::exchange(showing, now) != now)
            object_method(box->owner, now ? "patcherview_vis"_sym : "patcherview_invis"_sym, view);
    }

    _jglbox*& box; // null once it is gone
    void* const view;
    bool showing;
};

// Over the box lies the window that its owner draws into. The mouse does what it does on any other
// box.
class GLBoxComponent : public juce::Component, private juce::ComponentMovementWatcher {
public:
    GLBoxComponent(_jglbox* served, void* shownView, juce::Component* canvas, BoxComponent* around)
        : ComponentMovementWatcher(this), box(served), holder(around),
          canvasWatcher(box, shownView, canvas) {
        setOpaque(true);
        setSize(100, 100);
        window.setInterceptsMouseClicks(false, false);
        hand_over_window(window.getHostWindowID());
    }
    ~GLBoxComponent() override {
        if (box && box->component == this)
            box->component = nullptr;
    }

    void forget() { box = nullptr; }
    void* getNativeWindow() { return (void*)window.getHostWindowID(); }

    void paint(juce::Graphics& g) override { g.fillAll(juce::Colours::black); }
    void mouseMove(const juce::MouseEvent& e) override { pass(e, &juce::Component::mouseMove); }
    void mouseEnter(const juce::MouseEvent& e) override { pass(e, &juce::Component::mouseEnter); }
    void mouseExit(const juce::MouseEvent& e) override { pass(e, &juce::Component::mouseExit); }
    void mouseDown(const juce::MouseEvent& e) override { pass(e, &juce::Component::mouseDown); }
    void mouseDrag(const juce::MouseEvent& e) override { pass(e, &juce::Component::mouseDrag); }
    void mouseUp(const juce::MouseEvent& e) override { pass(e, &juce::Component::mouseUp); }
    void mouseDoubleClick(const juce::MouseEvent& e) override {
        pass(e, &juce::Component::mouseDoubleClick);
    }

private:
    using ComponentMovementWatcher::componentMovedOrResized;
    using ComponentMovementWatcher::componentVisibilityChanged;
    void componentMovedOrResized(bool, bool) override { place(); }
    void componentPeerChanged() override { place(); }
    void componentVisibilityChanged() override { place(); }

    // The canvas finds the box below the mouse by itself.
    void pass(const juce::MouseEvent& event,
              void (juce::Component::*operation)(const juce::MouseEvent&)) {
        if (!holder)
            return;
        juce::Component& content = holder->getPatcherComponent().getContentComponent();
        if (&content != event.originalComponent)
            (content.*operation)(event.getEventRelativeTo(&content));
    }

    // The framework moves and hides the window only with the component that it belongs to, not with
    // those around it, and lets it lie over whatever surrounds the canvas.
    void place() {
        if (!isShowing()) {
            removeChildComponent(&window);
            shown = {};
            return;
        }
        if (!window.getParentComponent())
            addAndMakeVisible(window);
        window.setBounds(getLocalBounds());
        window.updateEmbeddedBounds();
        const juce::Component* const top = getTopLevelComponent();
        const juce::Rectangle<int> whole = top->getLocalArea(this, getLocalBounds());
        juce::Rectangle<int> visible = whole;
        for (const juce::Component* each = getParentComponent(); each;
             each = each->getParentComponent())
            visible = visible.getIntersection(top->getLocalArea(each, each->getLocalBounds()));
        visible = (visible - whole.getPosition()) *
                  (getPeer()->getPlatformScaleFactor() * top->getDesktopScaleFactor());
        if (std::exchange(shown, visible) != visible)
            show_only(window.getHostWindowID(), visible);
    }

    _jglbox* box;
    const juce::Component::SafePointer<BoxComponent> holder;
    CanvasWatcher canvasWatcher;
    juce::XEmbedComponent window{false}; // a child while it is on the screen
    juce::Rectangle<int> shown;          // of the window, in its pixels
};

zubclass* s_class;

void* jglbox_new(object* owner) {
    auto* const x = owner ? (_jglbox*)object_alloc(s_class) : nullptr;
    if (!x)
        return nullptr;
    x->owner = owner;
    object_attach_byptr(x, owner);
    return x;
}

void jglbox_free(_jglbox* x) {
    if (x->component)
        x->component->forget();
    if (x->owner)
        object_detach_byptr(x, x->owner);
}

void jglbox_notify(_jglbox*) {
}

void jglbox_newpatcherview(_jglbox* x, void* view) {
    juce::Component* canvas = nullptr;
    BoxComponent* holder = nullptr;
    object_method(view, "getcomponent"_sym, &canvas);
    object_method(view, "boxcomponent"_sym, x->owner, &holder);
    if (x->component) {
        object_error(x->owner, "ERROR GLBoxComponent should be NULL");
        x->component->forget();
        x->component = nullptr;
    }
    if (!canvas || !holder)
        return;
    x->component = new GLBoxComponent(x, view, canvas, holder);
    object_method(view, "setcontainedcomponentnotransform"_sym, x->owner,
                  (juce::Component*)x->component);
    x->component->setVisible(false);
}

void jglbox_freepatcherview(_jglbox* x, void*) {
    if (x->component)
        x->component->forget();
    x->component = nullptr;
}

void jglbox_patcherview_notify_locked(_jglbox*, void*) {
}

void jglbox_nativewindow(_jglbox* x, void** window) {
    if (x->component)
        *window = x->component->getNativeWindow();
}

void jglbox_setvisible(_jglbox* x, long visible) {
    if (x->component)
        x->component->setVisible(visible != 0);
}

void jglbox_setrect(_jglbox* x, _rect rect) {
    if (x->component)
        x->component->setBounds((int)rect.x, (int)rect.y, (int)rect.width, (int)rect.height);
}

} // namespace

void jglbox_initclass() {
    zubclass* const c = class_new("jglbox", (method)jglbox_new, (method)jglbox_free,
                                  sizeof(_jglbox), nullptr, ATYPE_CANT, 0);
    class_obexoffset_set(c, offsetof(_jglbox, obex));
#define METHOD(name) class_addmethod(c, (method)jglbox_##name, #name, ATYPE_CANT, 0)
    METHOD(notify);
    METHOD(newpatcherview);
    METHOD(freepatcherview);
    METHOD(patcherview_notify_locked);
    METHOD(nativewindow);
    METHOD(setvisible);
    METHOD(setrect);
#undef METHOD
    class_register("nobox"_sym, c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

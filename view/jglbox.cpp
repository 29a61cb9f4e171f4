// A window of the display server in a box, for objects that draw into it by themselves, with OpenGL
// for instance. The object that owns the box makes it, hands it the view's messages and asks it for
// the window.
#include "kernel/object/symbol_literal.h"
#include "patcher/startupclasses.h"
#include "view/BoxComponent.h"
#include "view/patcherview.h"
#include "zub/class.h"
#include "zub/geometry.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/registry.h"
#include "zub/typedmess.h"

#include <juce_gui_extra/juce_gui_extra.h>

#include <cstddef>

namespace {

class GLBoxComponent;

// Box and component point at each other and either may go first. The component's destructor clears
// `component`, and the box calls forget() on the component, so neither is left with a dangling
// pointer.
struct _jglbox {
    object header;
    void* obex;
    object* owner;
    GLBoxComponent* component; // of the view that shows it; the view's box component deletes it
};

// The mouse does what it does on any other box.
class GLBoxComponent : public juce::XEmbedComponent, private juce::ComponentMovementWatcher {
public:
    // The movement watcher follows the canvas, not this component, so the owner hears when the
    // whole view moves, is shown or is hidden. `showing` starts with the present state, so that
    // only later changes are reported.
    GLBoxComponent(_jglbox* served, void* shownView, juce::Component* canvas, BoxComponent* around)
        : XEmbedComponent(false), ComponentMovementWatcher(canvas), box(served), view(shownView),
          holder(around), showing(canvas->isShowing()) {
        setOpaque(true);
        setSize(100, 100);
    }
    ~GLBoxComponent() override {
        // By now the box may have another component, whose pointer must stay.
        if (box && box->component == this)
            box->component = nullptr;
    }

    // After this the owner gets no more messages from here, but the mouse still reaches the
    // holder.
    void forget() { box = nullptr; }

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

    // Calls the same mouse method on the box component around this one, with the position
    // converted to its coordinates. The call is virtual, so overrides run. An event that began in
    // the holder is not handed back to it.
    void pass(const juce::MouseEvent& event,
              void (juce::Component::*operation)(const juce::MouseEvent&)) {
        if (holder && holder != event.originalComponent)
            (holder.getComponent()->*operation)(event.getEventRelativeTo(holder));
    }

    void componentMovedOrResized(bool, bool) override {
        if (!box)
            return;
        // The method is looked up first, so an owner that doesn't have it is passed over.
        if (const method changed = zgetfn(box->owner, "boxscreenrectchanged"_sym))
            changed(box->owner, view);
    }
    void componentPeerChanged() override {}
    void componentVisibilityChanged() override {
        const bool now = getComponent() && getComponent()->isShowing();
        // The watcher may call without a real change, so the new state is stored and compared with
        // the old one, and the owner gets one message per change.
        if (box && std::exchange(showing, now) != now)
            object_method(box->owner, now ? "patcherview_vis"_sym : "patcherview_invis"_sym, view);
    }

    _jglbox* box;
    void* const view;
    const juce::Component::SafePointer<BoxComponent> holder;
    bool showing;
};

// Set by jglbox_initclass(), which has to run before the first jglbox_new().
zubclass* s_class;

// Gives null without an owner. The box is attached to its owner here and detached from it in
// jglbox_free().
void* jglbox_new(object* owner) {
    auto* const x = owner ? (_jglbox*)object_alloc(s_class) : nullptr;
    if (!x)
        return nullptr;
    x->owner = owner;
    object_attach_byptr(x, owner);
    return x;
}

void jglbox_free(_jglbox* x) {
    // The component belongs to the view and can outlive the box, so it is told to forget it and is
    // not deleted.
    if (x->component)
        x->component->forget();
    if (x->owner)
        object_detach_byptr(x, x->owner);
}

void jglbox_notify(_jglbox*) {
}

// Asks the view for its canvas and for the box component of the owner, and puts a new component
// there. One component is kept at a time: an earlier one is reported, cut off from the box and
// replaced, but not deleted here.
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
    // Both start as null, so a view that fills in neither or just one leaves the box without a
    // component.
    if (!canvas || !holder)
        return;
    x->component = new GLBoxComponent(x, view, canvas, holder);
    // The message takes untyped arguments, so the pointer has to be cast to the base class here.
    object_method(view, "setcontainedcomponentnotransform"_sym, x->owner,
                  (juce::Component*)x->component);
    // Stays hidden until the owner sends setvisible.
    x->component->setVisible(false);
}

void jglbox_freepatcherview(_jglbox* x, void*) {
    if (x->component)
        x->component->forget();
    x->component = nullptr;
}

void jglbox_patcherview_notify_locked(_jglbox*, void*) {
}

// Without a component `*window` is left as it was, so the caller has to set it beforehand.
void jglbox_nativewindow(_jglbox* x, void** window) {
    if (x->component)
        *window = (void*)x->component->getHostWindowID();
}

void jglbox_setvisible(_jglbox* x, long visible) {
    if (x->component)
        x->component->setVisible(visible != 0);
}

// Casts cut off fractions, so 10.8 becomes 10. Without a component the rectangle isn't kept for a
// later one.
void jglbox_setrect(_jglbox* x, _rect rect) {
    if (x->component)
        x->component->setBounds((int)rect.x, (int)rect.y, (int)rect.width, (int)rect.height);
}

} // namespace

void jglbox_initclass() {
    zubclass* const c = class_new("jglbox", (method)jglbox_new, (method)jglbox_free,
                                  sizeof(_jglbox), nullptr, ATYPE_CANT, 0);
    class_obexoffset_set(c, offsetof(_jglbox, obex));
// Pastes the name twice: METHOD(setrect) binds jglbox_setrect to the message "setrect".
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

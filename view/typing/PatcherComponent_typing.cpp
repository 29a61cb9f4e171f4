// The box of a canvas whose text is typed: one at a time.
#include "kernel/object/symbol_literal.h"
#include "view/BoxComponent.h"
#include "view/PatcherComponent.h"
#include "view/patcherview.h"
#include "zub/object_attr.h"

BoxComponent* PatcherComponent::getCurrentEditBox() const {
    return boxComponentFromBox(view->editbox);
}

void PatcherComponent::setCurrentEditBox(BoxComponent* component) {
    // A null component means that no box is edited any more.
    auto* const box = component ? (_jbox*)component->getObject() : nullptr;
    if (box == view->editbox)
        return;
    // Stored before the notices go out, so that whoever hears them already finds the new box.
    view->editbox = box;
    // A listener may close the canvas, so this is asked before each notice.
    const juce::WeakReference<juce::Component> alive(this);
    for (symbol* const attribute : {"editbox"_sym, "fonttarget"_sym})
        if (alive)
            object_attr_touch(view, attribute);
}

void PatcherComponent::endEdit() {
    if (BoxComponent* const component = getCurrentEditBox())
        component->endEdit();
}

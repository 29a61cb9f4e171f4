// What others ask of views besides their attributes and messages.
#include "kernel/object/symbol_literal.h"
#include "view/PatcherComponent.h"
#include "view/patcherview.h"
#include "zub/obex.h"

void* patcherview_findpatcherview(_pt screen) {
    const juce::Point<int> point = juce::Point<double>(screen.x, screen.y).roundToInt();
    for (juce::Component* c = juce::Desktop::getInstance().findComponentAt(point); c;
         c = c->getParentComponent())
        if (auto* canvas = dynamic_cast<PatcherComponent*>(c))
            return canvas->getView();
    return nullptr;
}

void* patcherview_getmixerpatcherowner(void* view) {
    void* owner = nullptr;
    if (void* const top = view ? jpatcher_get_toppatcher(patcherview_get_patcher(view)) : nullptr)
        object_obex_lookup(top, "##mixerpatcherowner##"_sym, &owner);
    return owner;
}

void patcherview_donothing_enabler(void*) {
}

long patcherview_always_enable(void*) {
    return 1;
}

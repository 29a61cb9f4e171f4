// How a view tells the boxes of its patcher something, which may close the view or free the
// patcher.
#pragma once

#include "kernel/object/symbol_literal.h"
#include "view/canvas/PatcherComponent.h"
#include "view/patcherview.h"
#include "zub/jpatcher.h"
#include "zub/typedmess.h"

#include <utility>

// While one exists, the view's memory stays: it closes later. The patcher may still go, and takes
// the canvas along. Then the view is no longer there, and answers nothing.
class Busy {
public:
    explicit Busy(_patcherview* view) : x(view), canvas(view->canvas) { ++x->busy; }
    ~Busy() {
        if (there())
            --x->busy;
    }

    bool there() const { return canvas != nullptr; }

private:
    _patcherview* const x;
    const juce::WeakReference<juce::Component> canvas;

    JUCE_DECLARE_NON_COPYABLE(Busy)
};

// Calls tell(box) for every box, or tell(object) for what each holds. False when the view went
// meanwhile.
template <long flags, class Tell> bool tell_each(_patcherview* x, Tell tell) {
    const Busy busy(x);
    const std::pair<const Busy&, Tell&> call(busy, tell);
    jpatcher_iterate(
        x->patcher,
        (method) + [](decltype(call)* call, void* one) -> long {
            if (one)
                call->second(one);
            return !call->first.there();
        },
        (void*)&call, flags, nullptr);
    return busy.there();
}

inline bool tell_boxes(_patcherview* x, symbol* message) {
    return tell_each<PI_WANTBOX>(x, [=](void* box) {
        if (const method hear = zgetfn(box, message))
            hear(box, x);
    });
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

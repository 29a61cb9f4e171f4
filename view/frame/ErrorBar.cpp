/*
 * Keeps one bar above the canvas in step with error 0 of the view's patcher. update() reads that
 * error, makes a bar or reuses the one in the frame, and takes it away once no error is left; it
 * also greys out the canvases to match the patcher's outlets. The button and link handlers don't
 * touch the bar themselves: they read error 0 again and tell the patcher, and clearing an error
 * leads back to update().
 */
#include "view/frame/ErrorBar.h"

#include "kernel/object/symbol_literal.h"
#include "patcher/functions.h"
#include "patcher/views/obtrusiveerrors.h"
#include "ui/frameclue.h"
#include "view/canvas/PatcherComponent.h"
#include "view/frame/PatcherFrameComponent.h"
#include "view/patcherview.h"
#include "view/reveal.h"
#include "view/tellboxes.h"
#include "zub/class.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/linklist.h"
#include "zub/object.h"

ErrorBar::ErrorBar(_patcherview* patcherview) : view(patcherview) {
    addListener(this);
}

static juce::String text_of(const char* text) {
    return text ? juce::String::fromUTF8(text) : juce::String();
}

// The flag comes by pointer because jpatcher_traverse() hands on a void*. Views that have no
// canvas are skipped.
static long grey_out_views(_jpatcher* patcher, const bool* grey) {
    for (const linklistelem* e = jpatcher_viewlist(patcher) ? jpatcher_viewlist(patcher)->head
                                                            : nullptr;
         e; e = e->next)
        if (auto* const view = (_patcherview*)e->thing; view && view->canvas)
            view->canvas->setGreyedOut(*grey);
    return 0;
}

// After a stack overflow no message leaves an object until the error is dismissed, neither here nor
// in subpatchers.
static void grey_out(_jpatcher* patcher) {
    const bool disabled = jpatcher_get_outletsdisabled(patcher);
    jpatcher_traverse(patcher, (method)grey_out_views, (void*)&disabled, nullptr);
}

// What users know the object by.
static juce::String name_of(void* object) {
    // A patcher goes by its own name. If that is missing or empty, and for other objects, the
    // class name is taken.
    const symbol* const name = jpatcher_is_patcher(object) ? jpatcher_get_name(object) : nullptr;
    return text_of(name && *name->name ? name->name : object_classname(object)->name);
}

// What the user never wants to see again makes way for the next one.
void ErrorBar::update(_patcherview* view) {
    // setBar() and the clearing of an error can run other code, so busy.there() is asked again
    // after them before the view is read.
    const Busy busy(view);
    void* object = nullptr;
    const char *text = nullptr, *linktext = nullptr, *hyperlink = nullptr;
    symbol* key = nullptr;
    // A result of 0 means that an error was found and the variables are filled.
    while (busy.there() && view->frame &&
           !jpatcher_get_obtrusiveerror(view->patcher, 0, &object, &text, nullptr, nullptr,
                                        &linktext, &hyperlink, &key)) {
        // A new bar belongs to made until setBar() takes it over; bar points to it or to the one
        // in the frame.
        auto* bar = (ErrorBar*)view->frame->getBar(PatcherFrameComponent::errorBar);
        std::unique_ptr<ErrorBar> made;
        if (!bar)
            made.reset(bar = new ErrorBar(view));
        set_frameclue(*bar,
                      jpatcher_get_outletsdisabled(view->patcher) ? "errorbar_loop" : "errorbar");
        const juce::String prefix = object && object != view->patcher // that is what one sees
                                        ? name_of(object)
                                        : "";
        // True means that this message is not to be shown: its error is cleared and the loop reads
        // the next one.
        if (!bar->setMessage(prefix, text_of(text), text_of(linktext), text_of(hyperlink), key,
                             {})) {
            if (made)
                view->frame->setBar(PatcherFrameComponent::errorBar, std::move(made));
            else
                bar->resized();
            // The pointer is only compared here, as the bar may have been replaced meanwhile.
            if (busy.there() && view->frame &&
                view->frame->getBar(PatcherFrameComponent::errorBar) == bar)
                grey_out(view->patcher);
            return;
        }
        // An unused new bar goes before the nested update() can make its own.
        made = nullptr;
        jpatcher_clear_obtrusiveerror(view->patcher, 0); // which comes here again
    }
    if (busy.there() && view->frame && view->frame->getBar(PatcherFrameComponent::errorBar))
        view->frame->setBar(PatcherFrameComponent::errorBar, nullptr);
    if (busy.there())
        grey_out(view->patcher);
}

void ErrorBar::messageBarClicked(MessageBarComponent*) {
    void* object = nullptr;
    jpatcher_get_obtrusiveerror(view->patcher, 0, &object, nullptr, nullptr, nullptr, nullptr,
                                nullptr, nullptr);
    if (object)
        reveal_object(object);
}

void ErrorBar::messageBarClearButtonClicked(MessageBarComponent*) {
    jpatcher_clear_obtrusiveerror(view->patcher, 0);
}

void ErrorBar::messageBarLinkButtonClicked(MessageBarComponent*, juce::Button* button) {
    const char *linktext = nullptr, *hyperlink = nullptr;
    jpatcher_get_obtrusiveerror(view->patcher, 0, nullptr, nullptr, nullptr, nullptr, &linktext,
                                &hyperlink, nullptr);
    // The copies outlive the error, should the call drop it, and turn null into an empty text.
    const juce::String text = text_of(linktext), target = text_of(hyperlink);
    jpatcher_obtrusiveerror_linkclicked(view->patcher, text.toRawUTF8(), target.toRawUTF8());
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

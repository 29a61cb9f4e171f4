// "zubcefbrowser": a page without a box, for objects that draw it themselves. The owner hands it
// the mouse and the keys, and answers where the page lies and what its pictures are.
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "view/canvas/modifiers.h"
#include "web/chromium/ZubCefClient.h"
#include "web/chromium/input.h"
#include "web/chromium/startup.h"
#include "zub/class.h"
#include "zub/geometry.h"
#include "zub/object.h"
#include "zub/typedmess.h"

using namespace chromium;

namespace {

// Declared ahead, since OnPaint calls it before the struct and page_of are defined; the browser
// goes as void* for the same reason.
void frame_was_shown(void* browser);

// The owner's functions get the browser first.
class ZubCefRenderHandler : public RenderHandler {
public:
    ZubCefRenderHandler(object* itsOwner, void* whoAsks) : owner(itsOwner), browser(whoAsks) {}

    // After this, ask calls nothing. Others may hold the handler longer than the browser lives,
    // and a late callback would otherwise hand the owner a freed pointer.
    void forget() { owner = nullptr; }

    juce::Rectangle<int> GetViewRect() override {
        // Stays all zero when the owner has no such function. Otherwise the owner fills in x, y,
        // width and height, which are rounded: 99.6 becomes 100.
        double rect[4] = {};
        ask("getviewrect", rect, rect + 1, rect + 2, rect + 3);
        return {juce::roundToInt(rect[0]), juce::roundToInt(rect[1]), juce::roundToInt(rect[2]),
                juce::roundToInt(rect[3])};
    }

    float GetScaleFactor() override { return 1; }

    void OnPaint(const std::shared_ptr<PagePicture>& picture,
                 const std::vector<juce::Rectangle<int>>& changed) override {
        juce::Image image;
        {
            std::lock_guard hold(picture->lock);
            image = picture->image.createCopy(); // the owner may free what it likes meanwhile
        }
        std::vector<_rect> rects;
        for (const juce::Rectangle<int>& each : changed)
            rects.push_back({(double)each.getX(), (double)each.getY(), (double)each.getWidth(),
                             (double)each.getHeight()});
        if (image.isNull())
            return;
        const juce::Image::BitmapData pixels(image, juce::Image::BitmapData::readOnly);
        // The pixels and rectangles last only for this call, so an owner that needs them longer
        // has to copy them.
        ask("onpaint", 0L, (long)rects.size(), rects.data(), pixels.data, (long)pixels.width,
            (long)pixels.height);
        // The owner may have freed the browser in its onpaint. zubcefbrowser_free then called
        // forget, which cleared owner, and browser must not be used any more.
        if (owner)
            frame_was_shown(browser);
    }

    // Nobody sees a question here.
    void OnQuestion(const PageQuestion* question) override {
        // Agrees to leaving a page and declines the rest, without a text. Dialogs hold up a page's
        // scripts until they are answered.
        if (question)
            question->answer(question->type == DialogType::leave, {});
    }

    void OnCursorChange(const juce::MouseCursor& cursor) override {
        ask("oncursorchange", &cursor);
    }

private:
    // Looks the function up at each call and does nothing without one. Nothing converts the
    // arguments to the types that the owner's function declares, so callers pass them exactly, as
    // with 0L and the casts to long.
    template <class... Arguments> void ask(const char* name, Arguments... arguments) {
        symbol* const selector = gensym(name);
        const method function = owner ? object_method_direct_getmethod(owner, selector) : nullptr;
        if (function)
            function(object_method_direct_getobject(owner, selector), browser, arguments...);
    }

    object* owner;
    void* const browser;
};

// object_alloc runs no constructors, so the shared pointers are made with new, and end with delete
// in zubcefbrowser_free. The header has to come first, as the program treats the whole as an
// object.
struct t_zubcefbrowser {
    object header;
    object* owner;
    std::shared_ptr<ZubCefRenderHandler>* handler;
    std::shared_ptr<ZubCefClient>* client;
};

zubclass* s_class;

// Null while there is no page, which each caller tests.
Page* page_of(t_zubcefbrowser* x) {
    return (*x->client)->GetBrowser();
}

void frame_was_shown(void* browser) {
    if (Page* const page = page_of((t_zubcefbrowser*)browser))
        page->FrameShown();
}

// Leaves out MODIFIER_CONTEXTCLICK: the button and the keys say the same.
int modifiers_from_zub(long modifiers) {
    return (modifiers & MODIFIER_COMMAND ? COMMAND_DOWN : 0) |
           (modifiers & MODIFIER_SHIFT ? SHIFT_DOWN : 0) |
           (modifiers & MODIFIER_CONTROL ? CONTROL_DOWN : 0) |
           (modifiers & MODIFIER_OPTION ? ALT_DOWN : 0) |
           (modifiers & MODIFIER_LEFTBUTTON ? LEFT_BUTTON : 0) |
           (modifiers & MODIFIER_RIGHTBUTTON ? RIGHT_BUTTON : 0) |
           (modifiers & MODIFIER_MIDDLEBUTTON ? MIDDLE_BUTTON : 0) |
           (modifiers & MODIFIER_CAPSLOCK ? CAPSLOCK_ON : 0);
}

void loadurl(t_zubcefbrowser* x, symbol* url) {
    (*x->client)->LoadUrl(url ? url->name : "");
}

void resized(t_zubcefbrowser* x) {
    if (Page* const page = page_of(x))
        page->WasResized();
}

template <bool gained> void focus(t_zubcefbrowser* x) {
    if (Page* const page = page_of(x))
        page->SendFocusEvent(gained);
}

void send_key(t_zubcefbrowser* x, KeyEvent event, long keycode, long modifiers, long character) {
    if (Page* const page = page_of(x))
        page->SendKeyEvent(event, juce_from_typedkey({character, -1, keycode, modifiers}));
}

void key(t_zubcefbrowser* x, void*, long keycode, long modifiers, long character) {
    // Down goes before the character, in the order of a browser's keydown and keypress. send_key
    // looks the page up for each, as the first may have ended it.
    send_key(x, KeyEvent::down, keycode, modifiers, character);
    send_key(x, KeyEvent::character, keycode, modifiers, character);
}

void keyup(t_zubcefbrowser* x, void*, long keycode, long modifiers, long character) {
    send_key(x, KeyEvent::up, keycode, modifiers, character);
}

// Entering, moving and dragging share the false variant, and a drag differs only in the modifiers
// it brings. Coordinates are cut toward zero: 10.9 becomes 10.
template <bool leaves> void mousemove(t_zubcefbrowser* x, void*, _pt point, long modifiers) {
    if (Page* const page = page_of(x))
        page->SendMouseMoveEvent((int)point.x, (int)point.y, modifiers_from_zub(modifiers), leaves);
}

template <bool up> void click(t_zubcefbrowser* x, void*, _pt point, long modifiers) {
    const int mapped = modifiers_from_zub(modifiers);
    // Sends one event for each button in the modifiers, and none without a button, so a release
    // must still name its button. With Shift and the left button, the press carries both bits and
    // the release only Shift.
    for (const Modifier button : {LEFT_BUTTON, RIGHT_BUTTON, MIDDLE_BUTTON})
        if (Page* const page = page_of(x); page && mapped & button)
            page->SendMouseClickEvent((int)point.x, (int)point.y, up ? mapped & ~button : mapped,
                                      button, up, 1);
}

void mousewheel(t_zubcefbrowser* x, void*, _pt point, long modifiers, double dx, double dy) {
    if (Page* const page = page_of(x))
        page->SendMouseWheelEvent((int)point.x, (int)point.y, modifiers_from_zub(modifiers),
                                  (int)dx * 10, (int)dy * 10);
}

// Takes no reference to the owner, which therefore has to free the browser before it goes.
void* zubcefbrowser_new(object* owner) {
    auto* const x = (t_zubcefbrowser*)object_alloc(s_class);
    if (!x)
        return nullptr;
    x->owner = owner;
    x->handler = new std::shared_ptr(std::make_shared<ZubCefRenderHandler>(owner, x));
    x->client = new std::shared_ptr(std::make_shared<ZubCefClient>(*x->handler, &x->header));
    return x;
}

// Closes the page and detaches while the client is still held. Others may share the client or the
// handler, so deleting the pointers needn't destroy either; forget covers what arrives afterwards.
void zubcefbrowser_free(t_zubcefbrowser* x) {
    (*x->client)->CloseBrowser();
    (*x->client)->DetachDelegate();
    (*x->handler)->forget(); // whoever still holds it
    delete x->client;
    delete x->handler;
}

} // namespace

void zubcefbrowser_initclass() {
    zubclass* const c =
        class_new("zubcefbrowser", (method)zubcefbrowser_new, (method)zubcefbrowser_free,
                  sizeof(t_zubcefbrowser), nullptr, ATYPE_CANT, 0);
    // The casts hide the signatures from the compiler: a function's parameters must match what
    // senders of its message pass, or it reads wrong arguments.
    class_addmessages(c, {
                             {"loadurl", (method)loadurl},
                             {"resized", (method)resized},
                             {"focusgained", (method)focus<true>},
                             {"focuslost", (method)focus<false>},
                             {"key", (method)key},
                             {"keyup", (method)keyup},
                             {"mouseenter", (method)mousemove<false>},
                             {"mousemove", (method)mousemove<false>},
                             {"mousedrag", (method)mousemove<false>},
                             {"mouseleave", (method)mousemove<true>},
                             {"mousedown", (method)click<false>},
                             {"mouseup", (method)click<true>},
                             {"mousewheel", (method)mousewheel},
                         });
    class_register("nobox"_sym, c);
    // zubcefbrowser_new allocates from it, so this function has to run before the first browser is
    // made.
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

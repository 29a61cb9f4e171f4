#include "ui/menus/menushadow.h"

#include <X11/Xatom.h>
#include <X11/Xlib.h> // last: its macros have common names
#include <X11/Xutil.h>
#include <X11/extensions/shape.h>

#include <algorithm>
#include <cmath>
#include <memory>
#include <vector>

namespace {

struct Disconnect {
    void operator()(Display* display) const { XCloseDisplay(display); } // closes its windows
};

// A window of its own right behind the menu. The framework doesn't know it, or it would take the
// mouse to be over it; the server draws it by itself, from its background.
class MenuShadow : private juce::ComponentListener {
public:
    MenuShadow(juce::Component& menuWindow, const juce::DropShadow& look)
        : menu(menuWindow), shadow(look) {
        menu.addComponentListener(this);
    }

private:
    void componentMovedOrResized(juce::Component&, bool, bool) override { update(); }
    void componentVisibilityChanged(juce::Component&) override { update(); }
    void componentBeingDeleted(juce::Component&) override {
        menu.removeComponentListener(this);
        delete this;
    }

    void update() {
        window.reset();
        const juce::ComponentPeer* const peer = menu.getPeer();
        // The question also makes sure that the server knows the menu's window.
        if (!menu.isVisible() || !peer || !juce::Desktop::canUseSemiTransparentWindows())
            return;
        const juce::Rectangle<int> place =
            juce::Desktop::getInstance().getDisplays().logicalToPhysical(peer->getBounds());
        const float scale = (float)place.getWidth() / (float)menu.getWidth();
        const int room = shadow.radius + shadow.offset.y;
        const auto around = place.expanded((int)std::ceil((float)room * scale));
        juce::Image picture(juce::Image::ARGB, around.getWidth(), around.getHeight(), true,
                            juce::SoftwareImageType());
        juce::Graphics g(picture);
        g.addTransform(juce::AffineTransform::scale(scale));
        shadow.drawForRectangle(g, menu.getLocalBounds() + juce::Point<int>(room, room));
        show(picture, around.getPosition(), (Window)peer->getNativeHandle());
    }

    void show(const juce::Image& picture, juce::Point<int> place, Window front) {
        window.reset(XOpenDisplay(nullptr));
        Display* const display = window.get();
        XVisualInfo visual;
        if (!display || !XMatchVisualInfo(display, DefaultScreen(display), 32, TrueColor, &visual))
            return;
        // Without the server the program goes on.
        XSetIOErrorExitHandler(
            display, [](Display*, void*) {}, nullptr);
        const Window root = DefaultRootWindow(display);
        const auto width = (unsigned)picture.getWidth(), height = (unsigned)picture.getHeight();
        const Pixmap pixels = XCreatePixmap(display, root, width, height, 32);
        const juce::Image::BitmapData data(picture, juce::Image::BitmapData::readOnly);
        XImage* const image = XCreateImage(display, visual.visual, 32, ZPixmap, 0, (char*)data.data,
                                           width, height, 32, data.lineStride);
        if (!image)
            return;
        const GC context = XCreateGC(display, pixels, 0, nullptr);
        XPutImage(display, pixels, context, image, 0, 0, 0, 0, width, height);
        XFreeGC(display, context);
        image->data = nullptr; // the picture's
        XDestroyImage(image);

        XSetWindowAttributes attributes{};
        attributes.background_pixmap = pixels;
        attributes.colormap = XCreateColormap(display, root, visual.visual, AllocNone);
        attributes.override_redirect = True;
        const Window behind = XCreateWindow(
            display, root, place.x, place.y, width, height, 0, 32, InputOutput, visual.visual,
            CWBackPixmap | CWBorderPixel | CWColormap | CWOverrideRedirect, &attributes);
        // Clicks pass, and the desktop gives no shadow to things that are dragged.
        XShapeCombineRectangles(display, behind, ShapeInput, 0, 0, nullptr, 0, ShapeSet, Unsorted);
        const Atom kind = XInternAtom(display, "_NET_WM_WINDOW_TYPE_DND", False);
        XChangeProperty(display, behind, XInternAtom(display, "_NET_WM_WINDOW_TYPE", False),
                        XA_ATOM, 32, PropModeReplace, (const unsigned char*)&kind, 1);
        XWindowChanges order{};
        order.sibling = front;
        order.stack_mode = Below;
        XConfigureWindow(display, behind, CWSibling | CWStackMode, &order);
        XMapWindow(display, behind);
        XFlush(display);
    }

    juce::Component& menu;
    const juce::DropShadow shadow;
    std::unique_ptr<Display, Disconnect> window;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(MenuShadow)
};

} // namespace

void give_shadow(juce::Component& menu, const juce::DropShadow& shadow) {
    if (menu.isOnDesktop())
        new MenuShadow(menu, shadow); // belongs to the menu from now on
}

// Calls the function with the server's window and its size there, in pixels.
template <class Function> static void reshape(const juce::Component& window, Function change) {
    const juce::ComponentPeer* const peer = window.getPeer();
    const std::unique_ptr<Display, Disconnect> display(peer ? XOpenDisplay(nullptr) : nullptr);
    if (!display)
        return;
    XSetIOErrorExitHandler(
        display.get(), [](Display*, void*) {}, nullptr);
    change(display.get(), (Window)peer->getNativeHandle(),
           juce::Desktop::getInstance().getDisplays().logicalToPhysical(peer->getBounds()));
    XSync(display.get(), False);
}

void take_clicks_in(juce::Component& window, juce::Rectangle<int> area) {
    if (!window.isOnDesktop() || !juce::Desktop::canUseSemiTransparentWindows())
        return;
    reshape(window, [&](Display* display, Window handle, juce::Rectangle<int> place) {
        const float scale = (float)place.getWidth() / (float)std::max(1, window.getWidth());
        const juce::Rectangle<int> inside = (area.toFloat() * scale).getSmallestIntegerContainer();
        XRectangle part{(short)inside.getX(), (short)inside.getY(),
                        (unsigned short)inside.getWidth(), (unsigned short)inside.getHeight()};
        XShapeCombineRectangles(display, handle, ShapeInput, 0, 0, &part, 1, ShapeSet, Unsorted);
    });
}

void cut_window(juce::Component& window, const juce::Path& shape) {
    if (!window.isOnDesktop() || juce::Desktop::canUseSemiTransparentWindows())
        return;
    reshape(window, [&](Display* display, Window handle, juce::Rectangle<int> place) {
        const float scale = (float)place.getWidth() / (float)std::max(1, window.getWidth());
        const juce::Rectangle<int> all = place.withZeroOrigin();
        const juce::Image filled(juce::Image::SingleChannel, all.getWidth(), all.getHeight(), true,
                                 juce::SoftwareImageType());
        juce::Graphics(filled).fillPath(shape, juce::AffineTransform::scale(scale));
        const juce::Image::BitmapData pixels(filled, juce::Image::BitmapData::readOnly);
        std::vector<XRectangle> rows; // the shape has one part in each
        for (int y = 0; y < pixels.height; ++y) {
            const uint8_t* const row = pixels.getLinePointer(y);
            const auto inside = [](uint8_t level) { return level > 127; };
            const uint8_t* const from = std::find_if(row, row + pixels.width, inside);
            const uint8_t* const end = std::find_if_not(from, row + pixels.width, inside);
            rows.push_back({(short)(from - row), (short)y, (unsigned short)(end - from), 1});
        }
        XShapeCombineRectangles(display, handle, ShapeBounding, 0, 0, rows.data(), (int)rows.size(),
                                ShapeSet, YXSorted);
    });
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

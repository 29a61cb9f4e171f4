// The mouse and the displays.
#include "graphics/context.h"
#include "graphics/windowrect.h"
#include "zub/desktop.h"
#include "zub/jbox.h"
#include "zub/patcherview.h"

#include <juce_gui_basics/juce_gui_basics.h>

#include <algorithm>
#include <climits>
#include <cstring>

// Answers where the displays and the mouse are, moves the mouse and sets its cursor, all through
// JUCE's Desktop. A display is found by number or by point, and when there is none the caller gets
// an empty rectangle or a scale of 1. What reads or moves the mouse or sets its cursor first makes
// sure that the list of displays isn't empty. The last function stands apart and turns names of
// edit commands into JUCE's command numbers.
static const juce::Displays& displays() {
    return juce::Desktop::getInstance().getDisplays();
}

// Number 0 is the main display wherever it stands in the list; the others count from 1 in list
// order, with the main one passed over. In a list of A, main, B, number 1 is A and 2 is B. A
// negative or too great number gives null.
static const juce::Displays::Display* display_at(long index) {
    const auto* const main = displays().getPrimaryDisplay();
    if (index == 0)
        return main;
    for (const auto& display : displays().displays)
        if (&display != main && --index == 0)
            return &display;
    return nullptr;
}

static const juce::Displays::Display* display_at(_pt point) {
    return displays().getDisplayForPoint(juce::Point<double>(point.x, point.y).roundToInt());
}

static void put_area(const juce::Displays::Display* display, long workarea, _rect* rect) {
    if (!rect)
        return;
    *rect = {};
    // The user area leaves out what the system keeps for itself, such as a taskbar.
    if (display)
        *rect = rect_of(workarea ? display->userArea : display->totalArea);
}

long jmonitor_getnumdisplays() {
    return displays().displays.size();
}

void jmonitor_getdisplayrect(long workarea, long index, _rect* rect) {
    put_area(display_at(index), workarea, rect);
}

void jmonitor_getdisplayrect_forpoint(long workarea, _rect* rect, double x, double y) {
    put_area(display_at({x, y}), workarea, rect);
}

void jmonitor_getdisplayrect_foralldisplays(_rect* rect) {
    // One rectangle around all displays, so it can hold places that no display shows. False asks
    // for the whole areas, not just the user areas.
    if (rect)
        *rect = rect_of(displays().getTotalBounds(false));
}

double jmonitor_getdisplayscalefactor(long index) {
    const auto* const display = display_at(index);
    return display ? display->scale : 1;
}

double jmonitor_getdisplayscalefactor_forpoint(_pt point) {
    const auto* const display = display_at(point);
    return display ? display->scale : 1;
}

// On a main display at the origin with a scale of 2, the point 100 50 becomes 200 100. Without
// displays the point stays as it is.
void jmonitor_scale_pt(_pt* point) {
    if (!point || displays().displays.isEmpty())
        return;
    const auto scaled =
        displays().logicalToPhysical(juce::Point<float>((float)point->x, (float)point->y));
    *point = {scaled.x, scaled.y};
}

void jmonitor_unscale_pt(_pt* point) {
    if (!point || displays().displays.isEmpty())
        return;
    const auto unscaled =
        displays().physicalToLogical(juce::Point<float>((float)point->x, (float)point->y));
    *point = {unscaled.x, unscaled.y};
}

// --- Mouse

void jmouse_getposition_global(int* x, int* y) {
    // Starts at 0 0, which is the answer when there is no display.
    juce::Point<int> position;
    if (!displays().displays.isEmpty())
        position = juce::Desktop::getMousePosition();
    if (x)
        *x = position.x;
    if (y)
        *y = position.y;
}

void jmouse_setposition_global(int x, int y) {
    if (!displays().displays.isEmpty())
        juce::Desktop::setMousePosition({x, y});
}

void jmouse_setposition_view(void* view, double x, double y) {
    // A mark that no real place has. If it is still there after the call, nothing was written, and
    // screeny, which has no value then, isn't read.
    long screenx = LONG_MIN, screeny;
    patcherview_canvas_to_screen(view, x, y, &screenx, &screeny);
    if (screenx != LONG_MIN) // else the view was closed
        jmouse_setposition_global((int)screenx, (int)screeny);
}

void jmouse_setposition_box(void* view, void* box, double x, double y) {
    _rect rect;
    // A result other than 0 means that there is no rectangle to use. The place counts from the
    // box's upper left corner: 5 5 in a box at 30 40 is 35 45 in the view.
    if (view && box && !jbox_get_rect_for_view(box, view, &rect))
        jmouse_setposition_view(view, rect.x + x, rect.y + y);
}

// With every move, the framework shows that of the component.
static void show_cursor(const juce::MouseCursor& cursor) {
    if (displays().displays.isEmpty())
        return;
    const juce::MouseInputSource mouse = juce::Desktop::getInstance().getMainMouseSource();
    // The cursor stays with this component after the mouse has left it. Over no component of this
    // program, nothing changes.
    if (juce::Component* const component = mouse.getComponentUnderMouse())
        component->setMouseCursor(cursor);
}

void jmouse_setcursor(long kind) {
    // The kinds follow the order of JUCE's enum from NoCursor on: 0 hides the cursor and 1 is the
    // normal arrow, which also stands in for numbers out of range.
    if (kind < 0 || kind > 10)
        kind = 1;
    show_cursor((juce::MouseCursor::StandardCursorType)(juce::MouseCursor::NoCursor + kind));
}

void jmouse_setcursor_surface(t_jsurface* s, long hotx, long hoty) {
    if (!s || !s->image.isValid())
        return;
    // The hot spot must lie in the image: for a width of 16, 20 becomes 15 and -3 becomes 0. A
    // null image, with size 0, would give clamp an upper bound below the lower one, hence the test
    // above.
    const auto within = [](long place, int size) { return (int)std::clamp(place, 0L, size - 1L); };
    show_cursor({s->image, within(hotx, s->image.getWidth()), within(hoty, s->image.getHeight())});
}

// --- Commands

long jmenu_jucecommandid(const char* name) {
    constexpr struct {
        const char* name;
        long id;
    } commands[] = {
        {"cut", juce::StandardApplicationCommandIDs::cut},
        {"copy", juce::StandardApplicationCommandIDs::copy},
        {"paste", juce::StandardApplicationCommandIDs::paste},
        {"selectall", juce::StandardApplicationCommandIDs::selectAll},
        {"undo", juce::StandardApplicationCommandIDs::undo},
        {"redo", juce::StandardApplicationCommandIDs::redo},
    };
    for (const auto& command : commands)
        if (name && !strcmp(name, command.name))
            return command.id;
    // Null and unknown names end here. Case counts, so "Cut" isn't found.
    return 0;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

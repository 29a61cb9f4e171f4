// The calendar in a toolbar: a small month with today marked, which opens the calendar.
#include "browser/lessons/calendarevents.h"
#include "browser/windows/calendar/calendargrid.h"
#include "browser/windows/calendar/calendarwindow.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/startupclasses.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "view/frame/PatcherToolbarItemComponent.h"
#include "view/toolbars/ToolbarControlComponent.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/typedmess.h"

namespace {

// Sends a click to its owner, the toolbarcalendar, as "clicked", and works the month out again
// from the system date at each paint, so it holds no date that could go stale.
class ToolbarCalendarComponent : public ToolbarControlComponent {
public:
    using ToolbarControlComponent::ToolbarControlComponent;

    void mouseDown(const juce::MouseEvent& event) override {
        if (checkEditClick(event) || event.mods.isAltDown())
            return;
        // The message runs other code before it returns, and that may delete this component;
        // repaint is called only if it is still there.
        const SafePointer<juce::Component> there(this);
        object_method(owner, "clicked"_sym);
        if (there)
            repaint();
    }
    // Empty, so that the base class's handling of moves, drags and releases doesn't run: the whole
    // click is done in mouseDown.
    void mouseMove(const juce::MouseEvent&) override {}
    void mouseDrag(const juce::MouseEvent&) override {}
    void mouseUp(const juce::MouseEvent&) override {}

    void paint(juce::Graphics& g) override {
        datetime today;
        systime_datetime(&today);
        long first, previouslength, length;
        calendargrid_firstdayofmonth(today.year, today.month, &first, &previouslength, &length);
        // first is the column of day 1. When weeks begin one day later, column 1 becomes 0 and
        // column 0 becomes 6.
        if (sysdateformat_getfirstweekday() == 2)
            first = (first + 6) % 7;
        juce::Colour on, off;
        getEnabledColors(on, off);
        const juce::Colour color =
            calendarwindow_isshowing(item->getActivePatcherview()) ? on : off;
        const juce::Colour marked = getColorOfToday(color);
        // Rounds up to whole rows: 31 days from column 6 give (6 + 31 + 6) / 7 = 6.
        const int weeks = (int)(first + length + 6) / 7;
        // Seven columns of 3 pixels less the last gap are 20 wide, and six rows of 4 less a gap
        // are 23 high; half of each is taken off the centre.
        const int left = getWidth() / 2 - 10, top = getHeight() / 2 - (4 * weeks - 1) / 2;
        for (int cell = (int)first; cell < first + length; ++cell) {
            g.setColour(cell - first + 1 == today.day ? marked : color);
            g.fillRect(left + 3 * (cell % 7), top + 4 * (cell / 7), 2, 3);
        }
    }

private:
    juce::Colour getColorOfToday(juce::Colour usual) const {
        // The state of the day is asked for only in an active toolbar; elsewhere today differs
        // from the other days by its opacity alone.
        switch (isToolbarActive() ? calendar_todayisspecial() : (long)DAYSTATE_NOTHING) {
        case DAYSTATE_ACTIVITY:
            return interface_color("lesson_step_circle"_sym);
        case DAYSTATE_SUCCESS:
            return interface_color("calendar_success"_sym);
        default:
            return usual.withAlpha(0.8f);
        }
    }
};

struct toolbarcalendar {
    // Must stay first, since the same memory is used as an object and as this struct.
    object header;
    PatcherToolbarItemComponent* item;
    _jcontrol* control;
    ToolbarCalendarComponent* component;
};

zubclass* s_class;

void* toolbarcalendar_new(PatcherToolbarItemComponent* item, _jcontrol* control) {
    auto* const x = (toolbarcalendar*)object_alloc(s_class);
    if (x) {
        x->item = item;
        x->control = control;
    }
    return x;
}

// Passes x as the component's owner, which is where its "clicked" goes, and keeps the component
// for updatestatus.
void toolbarcalendar_createcomponent(toolbarcalendar* x, juce::Component** component) {
    *component = x->component = new ToolbarCalendarComponent(x->item, x, x->control);
}

void toolbarcalendar_clicked(toolbarcalendar* x) {
    if (void* const view = x->item->getActivePatcherview())
        calendarwindow_show(view);
}

// The calendar has closed itself, or something was opened or completed.
void toolbarcalendar_updatestatus(toolbarcalendar* x) {
    if (x->component)
        x->component->repaint();
}

} // namespace

void toolbarcalendar_initclass() {
    if (s_class)
        return;
    zubclass* const c = class_new("toolbarcalendar", (method)toolbarcalendar_new, nullptr,
                                  sizeof(toolbarcalendar), nullptr, ATYPE_CANT, 0);
    class_addmessages(c, {
                             {"createcomponent", (method)toolbarcalendar_createcomponent},
                             {"clicked", (method)toolbarcalendar_clicked},
                             {"updatestatus", (method)toolbarcalendar_updatestatus},
                         });
    class_register("nobox"_sym, c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// Starts and stops the transport of the patcher in front: a ring with a segment for each beat of a
// bar, of which the present one is lit.
#include "kernel/object/symbol_literal.h"
#include "patcher/startupclasses.h"
#include "view/frame/PatcherToolbarItemComponent.h"
#include "view/toolbars/ToolbarControlComponent.h"
#include "zub/class.h"
#include "zub/clock.h"
#include "zub/itm.h"
#include "zub/jpatcher.h"
#include "zub/object.h"
#include "zub/patcherview.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <utility>

namespace {

class ToolbarTransportComponent : public ToolbarControlComponent {
public:
    using ToolbarControlComponent::ToolbarControlComponent;

    bool isPlaying() const { return ask("getstate"_sym) != 0; }
    long getTimeSigNumerator() const { return ask("getnum"_sym); }
    long currentBeat() const { return ask("getbeat"_sym); }

    void mouseMove(const juce::MouseEvent&) override {}
    void mouseDrag(const juce::MouseEvent&) override {}
    void mouseUp(const juce::MouseEvent&) override {}

    void mouseDown(const juce::MouseEvent& event) override {
        if (checkEditClick(event) || event.mods.isAltDown())
            return;
        object_method(owner, "setstate"_sym, (long)!isPlaying());
        repaint();
    }

    void paint(juce::Graphics& g) override {
        const auto x = (float)getWidth() / 2, y = (float)getHeight() / 2;
        const bool playing = isPlaying();
        const long beats = getTimeSigNumerator();
        juce::Colour disabled, on, off, background;
        getDisabledColor(disabled);
        getEnabledColors(on, off);
        getBackgroundColor(background);
        const float turn = juce::MathConstants<float>::twoPi;
        const juce::PathStrokeType stroke(3.5f);
        juce::Path ring;
        ring.addCentredArc(x, y, radius, radius, 0, 0, turn, true);
        g.setColour(disabled);
        g.strokePath(ring, stroke);
        if (playing && beats > 0) {
            const float part = turn / (float)beats, beat = (float)currentBeat();
            juce::Path arc;
            arc.addCentredArc(x, y, radius, radius, 0, part * (beat - 1), part * beat, true);
            g.setColour(off);
            g.strokePath(arc, stroke);
        }
        g.setColour(background);
        for (long i = 0; i < std::min(beats, 1000L); ++i) {
            const float angle = turn * (float)i / (float)beats;
            g.drawLine(x, y, x + std::sin(angle) * 24, y - std::cos(angle) * 24, 1.5f);
        }
        const float left = x - radius, top = y - radius;
        g.setColour(off);
        if (playing) {
            g.fillRect(left + 5.5f, top + 5.5f, 2.5f, 8.0f);
            g.fillRect(left + 11, top + 5.5f, 2.5f, 8.0f);
            return;
        }
        juce::Path triangle;
        triangle.addTriangle(left + 7, top + 5.5f, left + 14, top + 9.5f, left + 7, top + 13.5f);
        g.fillPath(triangle);
    }

private:
    static constexpr float radius = 9.5f;

    long ask(symbol* message) const {
        long answer = 0;
        object_method(owner, message, &answer);
        return answer;
    }
};

struct _toolbartransport {
    object header;
    void* obex;
    PatcherToolbarItemComponent* item;
    _jcontrol* control;
    ToolbarTransportComponent* component;
    itm* time;
    struct clock* clock;
    qelem* redraw;
};

zubclass* s_class;

void toolbartransport_qfn(_toolbartransport* x) {
    if (x->component)
        x->component->repaint();
}

// At each beat while the transport runs.
void toolbartransport_tick(_toolbartransport* x) {
    qelem_set(x->redraw);
    if (!x->time || !itm_getstate(x->time))
        return;
    const double now = itm_getticks(x->time);
    double beat = 0;
    itm_barbeatunitstoticks(x->time, 0, 1, 0, &beat, 0);
    if (beat <= 0)
        return;
    const double left = (std::floor(now / beat) + 1) * beat - now;
    clock_delay(x->clock, std::max(1L, (long)itm_tickstoms(x->time, left)));
}

void* toolbartransport_new(PatcherToolbarItemComponent* item, _jcontrol* control) {
    auto* const x = (_toolbartransport*)object_alloc(s_class);
    if (!x)
        return nullptr;
    x->item = item;
    x->control = control;
    x->clock = clock_new(x, (method)toolbartransport_tick);
    x->redraw = qelem_new(x, (method)toolbartransport_qfn);
    void* const view = item->getActivePatcherview();
    x->time = itm_getfromarg(view ? patcherview_get_patcher(view) : nullptr, ""_sym);
    if (x->time) {
        itm_reference(x->time);
        object_attach_byptr(x, x->time);
    }
    return x;
}

void toolbartransport_free(_toolbartransport* x) {
    if (x->time) // which sets the clock, on any thread
        object_detach_byptr(x, x->time);
    freeobject(x->clock);
    qelem_free(x->redraw);
    if (x->time)
        itm_dereference(x->time);
}

void toolbartransport_createcomponent(_toolbartransport* x, juce::Component** component) {
    *component = x->component = new ToolbarTransportComponent(x->item, x, x->control);
    if (x->time && itm_getstate(x->time))
        clock_delay(x->clock, 0);
}

void toolbartransport_getstate(_toolbartransport* x, long* state) {
    *state = x->time ? itm_getstate(x->time) : 0;
}

void toolbartransport_getnum(_toolbartransport* x, long* numerator) {
    long denominator = 0;
    *numerator = 0;
    if (x->time)
        itm_gettimesignature(x->time, numerator, &denominator);
}

void toolbartransport_getbeat(_toolbartransport* x, long* beat) {
    long bar = 0;
    double units = 0;
    *beat = 1;
    if (x->time)
        itm_tickstobarbeatunits(x->time, itm_getticks(x->time), &bar, beat, &units, 1);
}

void toolbartransport_setstate(_toolbartransport* x, long on) {
    void* const view = x->item->getActivePatcherview();
    if (on)
        itm_resumefor(x->time,
                      view ? jpatcher_get_toppatcher(patcherview_get_patcher(view)) : nullptr);
    else
        itm_pause(x->time);
}

void toolbartransport_notify(_toolbartransport* x, symbol*, symbol* message, void* sender, void*) {
    if (sender != x->time)
        return;
    if (message == "start"_sym)
        clock_delay(x->clock, 0);
    else if (message == "stop"_sym || message == "timesigchanged"_sym)
        qelem_set(x->redraw);
}

} // namespace

void toolbartransport_initclass() {
    zubclass* const c =
        class_new("toolbartransport", (method)toolbartransport_new, (method)toolbartransport_free,
                  sizeof(_toolbartransport), nullptr, ATYPE_CANT, 0);
    class_obexoffset_set(c, offsetof(_toolbartransport, obex));
#define METHOD(name) class_addmethod(c, (method)toolbartransport_##name, #name, ATYPE_CANT, 0)
    METHOD(createcomponent);
    METHOD(getstate);
    METHOD(getnum);
    METHOD(getbeat);
    METHOD(setstate);
    METHOD(notify);
#undef METHOD
    class_register("nobox"_sym, c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

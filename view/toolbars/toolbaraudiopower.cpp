// Switches the sound of a window's patcher on and off, and shows which it is.
#include "kernel/object/symbol_literal.h"
#include "patcher/startupclasses.h"
#include "ui/DrawableRemapper.h"
#include "ui/following.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "view/frame/PatcherToolbarItemComponent.h"
#include "view/toolbars/ToolbarControlComponent.h"
#include "view/toolbars/patcheraudio.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/translation.h"

#include <cstddef>
#include <memory>

namespace {

struct _toolbaraudiopower;
// Declared early because the component finds its mixer through the object, whose fields are
// defined only below.
void* toolbaraudiopower_getmixerpatcherowner(_toolbaraudiopower* x);

// Why nothing is heard though the sound is on, or an empty text.
symbol* toolbaraudiopower_getmissing(void* mixer) {
    symbol* const missing = mixer ? object_attr_getsym(mixer, "missing"_sym) : nullptr;
    // Callers read the name without a test, so a null symbol becomes the empty one.
    return missing ? missing : ps_;
}

class ToolbarAudioPowerComponent : public ToolbarControlComponent {
public:
    ToolbarAudioPowerComponent(PatcherToolbarItemComponent* hostingItem, void* ownerObject,
                               _jcontrol* definition)
        : ToolbarControlComponent(hostingItem, ownerObject, definition),
          icon(PatcherToolbarItemComponent::createDrawableForIcon("audiopower.svg"_sym)) {}

    void mouseMove(const juce::MouseEvent&) override {}
    void mouseDrag(const juce::MouseEvent&) override {}
    void mouseUp(const juce::MouseEvent&) override {}

    void mouseDown(const juce::MouseEvent& event) override {
        // A click that edits the toolbar, or one with the alt key, leaves the sound as it is.
        if (checkEditClick(event) || event.mods.isAltDown())
            return;
        if (void* const mixer = getMixer()) {
            atom on{}, result{};
            // The opposite of the present state: "started" at 0 sends 1, and any other value sends
            // 0.
            atom_setlong(&on, !object_attr_getlong(mixer, "started"_sym));
            object_handlecommand(mixer, "audiopower"_sym, 1, &on, &result);
        }
        repaint();
    }

    void paint(juce::Graphics& g) override {
        if (!icon)
            return;
        void* const mixer = getMixer();
        // The order of the cases matters. A disabled item is grey whatever the sound does. Without
        // a mixer, or with one not started, it gets the off colour. Only a started mixer can show
        // the warning for something missing, and only if nothing is missing does the colour tell
        // local sound from shared sound. The later cases read the mixer without a test because the
        // second has ruled out null.
        juce::Colour color, on, background;
        if (!isEnabled())
            getDisabledColor(color);
        else if (!mixer || !object_attr_getlong(mixer, "started"_sym))
            getEnabledColors(on, color);
        else if (*toolbaraudiopower_getmissing(mixer)->name)
            color = interface_color("zubwindow_warningtext"_sym);
        else
            color = interface_color(toolbaritem_islocalaudio(*item, mixer) ? "local_audiocolor"_sym
                                                                           : "audiocolor"_sym);
        getBackgroundColor(background);
        // The icon is drawn in black and white: black takes the colour of the state, white that of
        // the background. The mapping goes into a copy, so the icon keeps its two colours for the
        // next paint.
        DrawableRemapper remapper(icon.get());
        remapper.setMapColor(juce::Colours::black, color);
        remapper.setMapColor(juce::Colours::white, background);
        if (const auto copy = remapper.createRemappedCopy())
            copy->drawWithin(g, item->getContentCenterArea(0, 0), juce::RectanglePlacement::centred,
                             1);
    }

private:
    void* getMixer() const {
        return toolbaraudiopower_getmixerpatcherowner((_toolbaraudiopower*)owner);
    }

    const std::unique_ptr<juce::Drawable> icon;
};

struct _toolbaraudiopower {
    object header;
    void* obex;
    PatcherToolbarItemComponent* item;
    _jcontrol* control;
    ToolbarAudioPowerComponent* component;
    object* mixer; // the audio engine's for the patcher; null until it is found
};

zubclass* s_class;

// Asked by paint, clicks and the caption, so a mixer that the engine makes late is found at the
// next of these. From then on it is followed, and notify hears of its changes.
void* toolbaraudiopower_getmixerpatcherowner(_toolbaraudiopower* x) {
    if (!x->mixer)
        object_follow(x, x->mixer, toolbaritem_getmixerpatcherowner(*x->item));
    return x->mixer;
}

void* toolbaraudiopower_new(PatcherToolbarItemComponent* item, _jcontrol* control) {
    auto* const x = (_toolbaraudiopower*)object_alloc(s_class);
    if (x) {
        x->item = item;
        x->control = control;
    }
    return x;
}

void toolbaraudiopower_free(_toolbaraudiopower* x) {
    // Ends the following, so that the mixer no longer notifies a freed object.
    object_follow(x, x->mixer, nullptr);
}

void toolbaraudiopower_createcomponent(_toolbaraudiopower* x, juce::Component** component) {
    *component = x->component = new ToolbarAudioPowerComponent(x->item, x, x->control);
}

void toolbaraudiopower_notify(_toolbaraudiopower* x, symbol*, symbol* message, void* sender,
                              void* data) {
    if (sender != x->mixer)
        return;
    if (message == "free"_sym) {
        // The next question for the mixer looks for a new one, since the field is empty again.
        x->mixer = nullptr;
    } else if (x->component && (toolbarcontrol_ischange(message, data, "started"_sym) ||
                                toolbarcontrol_ischange(message, data, "exclusivepatcher"_sym) ||
                                toolbarcontrol_ischange(message, data, "missing"_sym))) {
        // Each of the three attributes has a part in the choice of colour in paint.
        x->component->repaint();
        // The reason is what toolbaraudiopower_caption will answer, so the item is told that there
        // is a text to show.
        if (*toolbaraudiopower_getmissing(x->mixer)->name)
            x->item->captionChanged();
    }
}

// It may be dark while others sound.
void toolbaraudiopower_caption(_toolbaraudiopower* x, symbol** text) {
    void* const mixer = toolbaraudiopower_getmixerpatcherowner(x);
    *text = toolbaraudiopower_getmissing(mixer);
    // What is missing goes before the hint about local sound. If neither applies, or there is no
    // mixer, the text stays empty.
    if (mixer && !*(*text)->name && toolbaritem_islocalaudio(*x->item, mixer))
        *text = gensym_tr("Sound of This Patcher Only");
}

} // namespace

void toolbaraudiopower_initclass() {
    zubclass* const c = class_new("toolbaraudiopower", (method)toolbaraudiopower_new,
                                  (method)toolbaraudiopower_free, sizeof(_toolbaraudiopower),
                                  nullptr, ATYPE_CANT, 0);
    class_obexoffset_set(c, offsetof(_toolbaraudiopower, obex));
    class_addmethod(c, (method)toolbaraudiopower_createcomponent, "createcomponent", ATYPE_CANT, 0);
    class_addmethod(c, (method)toolbaraudiopower_notify, "notify", ATYPE_CANT, 0);
    class_addmethod(c, (method)toolbaraudiopower_caption, "caption", ATYPE_CANT, 0);
    class_register("nobox"_sym, c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

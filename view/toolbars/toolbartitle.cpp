// The title in a toolbar, which follows the patcher in front.
#include "kernel/object/symbol_literal.h"
#include "patcher/startupclasses.h"
#include "ui/following.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "view/frame/PatcherToolbarItemComponent.h"
#include "view/toolbars/ToolbarControlComponent.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/patcherview.h"
#include "zub/typedmess.h"

#include <cstddef>

namespace {

// The last word is lighter than the others: "Mappings in *verse*". All are brighter while the
// patcher has the keyboard.
class ToolbarTitleComponent : public ToolbarControlComponent, private juce::FocusChangeListener {
public:
    ToolbarTitleComponent(PatcherToolbarItemComponent* hostingItem, void* ownerObject,
                          _jcontrol* definition)
        : ToolbarControlComponent(hostingItem, ownerObject, definition) {
        juce::Desktop::getInstance().addFocusChangeListener(this);
    }
    ~ToolbarTitleComponent() override {
        juce::Desktop::getInstance().removeFocusChangeListener(this);
    }

    void mouseDown(const juce::MouseEvent&) override {}

    void paint(juce::Graphics& g) override {
        void* const view = item->getActivePatcherview();
        if (!view)
            return;
        juce::Colour on, off;
        getEnabledColors(on, off);
        bright = hasFocus(view);
        g.setColour(bright ? on : off);
        const symbol* const name = object_attr_getsym(view, "title"_sym);
        const juce::String title = juce::String::fromUTF8(name ? name->name : "");
        const int blank = title.lastIndexOfChar(' ');
        const juce::String first = blank < 0 ? title : title.substring(0, blank + 1);
        const juce::Font bold = interface_font(16, "Bold");
        g.setFont(bold);
        g.drawText(first, 4, 0, getWidth() - 4, getHeight(), juce::Justification::centredLeft,
                   true);
        const int end = bold.getStringWidth(first) + 4;
        if (blank < 0 || end >= getWidth() - 5)
            return;
        g.setFont(interface_font(16));
        g.drawText(title.substring(blank + 1), end, 0, getWidth() - end, getHeight(),
                   juce::Justification::centredLeft, true);
    }

private:
    static bool hasFocus(void* view) { return object_method(view, "hasfocus"_sym) != nullptr; }

    void globalFocusChanged(juce::Component*) override {
        void* const view = item->getActivePatcherview();
        if (view && hasFocus(view) != bright)
            repaint();
    }

    bool bright = false; // when it was painted
};

struct _toolbartitle {
    object header;
    void* obex;
    PatcherToolbarItemComponent* item;
    _jcontrol* control;
    ToolbarTitleComponent* component;
    object* patcher;
};

zubclass* s_class;

void* toolbartitle_new(PatcherToolbarItemComponent* item, _jcontrol* control) {
    auto* const x = (_toolbartitle*)object_alloc(s_class);
    if (x) {
        x->item = item;
        x->control = control;
    }
    return x;
}

void toolbartitle_free(_toolbartitle* x) {
    object_follow(x, x->patcher, nullptr);
}

void toolbartitle_createcomponent(_toolbartitle* x, juce::Component** component) {
    *component = x->component = new ToolbarTitleComponent(x->item, x, x->control);
    if (void* const view = x->item->getActivePatcherview())
        object_follow(x, x->patcher, patcherview_get_patcher(view));
}

void toolbartitle_notify(_toolbartitle* x, symbol*, symbol* message, void* sender, void* data) {
    if (sender != x->patcher)
        return;
    if (message == "free"_sym)
        x->patcher = nullptr;
    else if (x->component && toolbarcontrol_ischange(message, data, "title"_sym))
        x->component->repaint();
}

} // namespace

void toolbartitle_initclass() {
    zubclass* const c =
        class_new("toolbartitle", (method)toolbartitle_new, (method)toolbartitle_free,
                  sizeof(_toolbartitle), nullptr, ATYPE_CANT, 0);
    class_obexoffset_set(c, offsetof(_toolbartitle, obex));
    class_addmethod(c, (method)toolbartitle_createcomponent, "createcomponent", ATYPE_CANT, 0);
    class_addmethod(c, (method)toolbartitle_notify, "notify", ATYPE_CANT, 0);
    class_register("nobox"_sym, c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// The zoom menu of a toolbar, which follows the view in front.
#include "kernel/object/symbol_literal.h"
#include "patcher/startupclasses.h"
#include "ui/following.h"
#include "view/frame/PatcherToolbarItemComponent.h"
#include "view/patcherview.h"
#include "view/toolbars/BasicMenu.h"
#include "view/toolbars/krevtargetmenu.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/typedmess.h"

#include <cmath>
#include <cstddef>

namespace {

juce::String percent(long value) {
    return juce::String(value) + "%";
}

class ToolbarViewZoomMenuComponent : public ToolbarMenuComponent {
public:
    ToolbarViewZoomMenuComponent(PatcherToolbarItemComponent* hostingItem, void* ownerObject,
                                 _jcontrol* definition)
        : ToolbarMenuComponent(hostingItem, ownerObject, definition) {
        long count = 0;
        const long* steps = nullptr;
        patcherview_get_zoomtable(item->getActivePatcherview(), &count, &steps);
        for (long i = 0; i < count; ++i)
            addMenuItem(percent(steps[i]), (double)steps[i] / 100);
        setSelectedItemByValue(1);
    }

    void setZoomFactor(double factor) {
        setSelectedItemByValueWithText(factor, percent((long)(100 * factor + 0.5)));
    }

    void itemSelected() override {
        void* const view = item->getActivePatcherview();
        void* const window = view ? object_method(view, "getwind"_sym) : nullptr;
        if (void* const shown = window ? object_method(window, "getassoc"_sym) : view)
            patcherview_set_zoomfactor(shown, getSelectedValue());
    }
};

struct _viewzoommenu {
    object header;
    void* obex;
    PatcherToolbarItemComponent* item;
    _jcontrol* control;
    ToolbarViewZoomMenuComponent* component;
    object* view; // in front
    object* application;
    double zoomfactor;
};

zubclass* s_class;

void show_zoom(_viewzoommenu* x) {
    x->zoomfactor = x->view ? patcherview_get_zoomfactor(x->view) : 1;
    if (x->component)
        x->component->setZoomFactor(x->zoomfactor);
}

void* viewzoommenu_new(PatcherToolbarItemComponent* item, _jcontrol* control) {
    auto* const x = (_viewzoommenu*)object_alloc(s_class);
    if (!x)
        return nullptr;
    x->item = item;
    x->control = control;
    object_follow(x, x->view, item->getActivePatcherview());
    object_follow(x, x->application, "zub"_sym->thing);
    show_zoom(x);
    return x;
}

void viewzoommenu_free(_viewzoommenu* x) {
    object_follow(x, x->view, nullptr);
    object_follow(x, x->application, nullptr);
}

void viewzoommenu_createcomponent(_viewzoommenu* x, juce::Component** component) {
    *component = x->component = new ToolbarViewZoomMenuComponent(x->item, x, x->control);
    x->component->setZoomFactor(x->zoomfactor);
}

void viewzoommenu_notify(_viewzoommenu* x, symbol*, symbol* message, void* sender, void* data) {
    if (message == "free"_sym) {
        object_forget(sender, {&x->view, &x->application});
    } else if (sender == x->application &&
               toolbarcontrol_ischange(message, data, "activewindow"_sym) &&
               object_attr_getobj(x->application, "activewindow"_sym)) {
        object_follow(x, x->view, x->item->getActivePatcherview());
        show_zoom(x);
    } else if (sender == x->view && toolbarcontrol_ischange(message, data, "zoomfactor"_sym)) {
        show_zoom(x);
    }
}

} // namespace

void viewzoommenu_initclass() {
    zubclass* const c =
        class_new("viewzoommenu", (method)viewzoommenu_new, (method)viewzoommenu_free,
                  sizeof(_viewzoommenu), nullptr, ATYPE_CANT, 0);
    class_obexoffset_set(c, offsetof(_viewzoommenu, obex));
    class_addmethod(c, (method)viewzoommenu_createcomponent, "createcomponent", ATYPE_CANT, 0);
    class_addmethod(c, (method)viewzoommenu_notify, "notify", ATYPE_CANT, 0);
    class_register("nobox"_sym, c);
    s_class = c;
    krevtargetmenu_initclass();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

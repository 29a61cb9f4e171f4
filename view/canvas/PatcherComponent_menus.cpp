// Which menu a right click on the canvas opens. The interface file lists the entries of each, under
// the names here. A box that is played has a menu of its own: patcher/boxes/lockedboxmenu.cpp.
#include "kernel/object/symbol_literal.h"
#include "patcher/patcher.h"
#include "ui/menus/jmenu.h"
#include "view/boxes/BoxComponent.h"
#include "view/boxes/PostCircularMenu.h"
#include "view/canvas/PatcherComponent.h"
#include "view/cords/PatchlineComponent.h"
#include "view/patcherview.h"
#include "view/tellboxes.h"
#include "zub/menu.h"

#include <string>

void PatcherComponent::showContextMenu(const juce::MouseEvent& event, const Target& target) {
    const int boxCount = boxSelection.getNumSelected(), cordCount = lineSelection.getNumSelected();
    std::string name =
        getLocked()   ? "lockedpatchercontextmenu"
        : target.box  ? boxCount > 1 ? "multiboxcontextmenu" : "modifymenu"
        : target.cord ? cordCount > 1 ? "multilinecontextmenu" : "linecontextmenu"
                      : std::string("patchercontextmenu_") + view->patcher->classnamespace->name;
    const juce::Point<int> screen = event.getScreenPosition();
    if (name == "modifymenu") {
        if (BoxComponent* const component = boxComponentFromBox(target.box))
            PostCircularMenu::show(*component, *this, &screen);
        return;
    }
    t_jmenu* const menu = jmenu_lookup(gensym(name.c_str()));
    if (!menu)
        return;
    const Busy busy(view); // the menu handles events until it is closed
    const juce::Point<double> place = positionOf(event);
    menuPlace = _pt{place.x, place.y};
    jmenu_popup(menu, view->holder, screen.x, screen.y, nullptr);
    if (busy.there())
        menuPlace.reset();
}

void PatcherComponent::showCircleMenuFor(BoxComponent* component) {
    if (component)
        PostCircularMenu::show(*component, *this);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

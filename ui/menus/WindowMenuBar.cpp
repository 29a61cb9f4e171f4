/*
 * Shows the shared menus in the bar of one window, cut to the width it has. The model in between
 * passes calls on to the one from jm_mainmenu, but hands out only the names that fit and gathers
 * the rest as submenus under a last one. Asking for the names also sets how many are shown, and
 * getMenuForIndex goes by that count, so the names have to be asked for before a menu.
 */
#include "ui/menus/WindowMenuBar.h"

#include "ui/menus/ZubMenuModel.h"

class WindowMenuBar::Model : public juce::MenuBarModel, private juce::MenuBarModel::Listener {
public:
    explicit Model(WindowMenuBar& menuBar) : bar(menuBar) { all.addListener(this); }
    ~Model() override { all.removeListener(this); }

    juce::StringArray getMenuBarNames() override {
        juce::StringArray names = all.getMenuBarNames();
        shown = namesWithRoom(names, 0);
        // The extra menu needs room too, so the names are counted again. With a bar of 200, four
        // names of 60 and 30 for the extra one, three fit at first, then two.
        if (shown < names.size()) {
            shown = namesWithRoom(names, widthOf(more()));
            names.removeRange(shown, names.size() - shown);
            names.add(more());
        }
        return names;
    }

    juce::PopupMenu getMenuForIndex(int index, const juce::String& name) override {
        if (index < shown)
            return all.getMenuForIndex(index, name);
        juce::PopupMenu rest;
        // The submenus are fetched by their place in the full list, not by the index in this bar.
        const juce::StringArray names = all.getMenuBarNames();
        for (int i = shown; i < names.size(); ++i)
            rest.addSubMenu(names[i], all.getMenuForIndex(i, names[i]));
        return rest;
    }

    void menuItemSelected(int id, int index) override { all.menuItemSelected(id, index); }
    void menuBarActivated(bool isActive) override { all.menuBarActivated(isActive); }
    void menuItemHighlighted(int id) override { all.menuItemHighlighted(id); }
    void menuClosed() override { all.menuClosed(); }
    void menuItemChosenAsynchronously(bool isPending) override {
        all.menuItemChosenAsynchronously(isPending);
    }

private:
    static juce::String more() { return juce::CharPointer_UTF8("\xc2\xbb"); }

    int widthOf(const juce::String& name) {
        return bar.getLookAndFeel().getMenuBarItemWidth(bar, 0, name);
    }
    // Before the bar has a size, all have.
    int namesWithRoom(const juce::StringArray& names, int taken) {
        int count = 0;
        for (int x = taken; count < names.size(); ++count)
            if ((x += widthOf(names[count])) > bar.getWidth() && bar.getWidth() > 0)
                break;
        return count;
    }

    void menuBarItemsChanged(juce::MenuBarModel*) override { menuItemsChanged(); }
    void menuCommandInvoked(juce::MenuBarModel*,
                            const juce::ApplicationCommandTarget::InvocationInfo&) override {}

    WindowMenuBar& bar;
    juce::MenuBarModel& all = jm_mainmenu();
    int shown = 0;
};

WindowMenuBar::WindowMenuBar() : model(std::make_unique<Model>(*this)) {
    setModel(model.get());
}

WindowMenuBar::~WindowMenuBar() {
    // The model is destroyed before the base class, which must not be left pointing to it.
    setModel(nullptr);
}

void WindowMenuBar::resized() {
    MenuBarComponent::resized();
    if (model)
        model->menuItemsChanged();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

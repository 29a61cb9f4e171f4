// The menus of a menu bar: builds what opens from the native menus, knows the shortcuts of all
// commands in them, and hands what was chosen to the application.
//
// One model is current: every document window shows it. A native menu that is made without one
// makes it.
#pragma once

#include "ui/menus/nativemenu.h"

#include <juce_gui_basics/juce_gui_basics.h>

#include <unordered_map>

class ZubMenuModel : public juce::MenuBarModel,
                     public juce::ApplicationCommandTarget,
                     public juce::FocusChangeListener,
                     public juce::DeletedAtShutdown {
public:
    ZubMenuModel();
    ~ZubMenuModel() override;

    void insertMenu(_jm* menu);
    void menuHasChanged(const _jm* menu); // which was inserted: it has more entries
    void defineKeyPress(int id, const juce::KeyPress& key); // the first one counts
    const juce::KeyPress* findKeyPress(int id) const;
    void forgetCommand(int id);
    void registerCommands();
    juce::ApplicationCommandManager& getCommandManager() { return manager; }
    bool runShortcut(const juce::KeyPress& key, juce::Component* origin);
    void destroy(); // or once no shortcut's command is running any more
    void addCommandItem(juce::PopupMenu& menu, _jm* entry);

    void handleAsyncUpdate() override;
    juce::StringArray getMenuBarNames() override;
    juce::PopupMenu getMenuForIndex(int index, const juce::String& name) override;
    void menuItemSelected(int id, int topLevelIndex) override;
    void menuBarActivated(bool) override {}
    void menuItemHighlighted(int id) override;
    void menuClosed() override;
    void menuItemChosenAsynchronously(bool isPending) override;

    juce::ApplicationCommandTarget* getNextCommandTarget() override { return nullptr; }
    void getAllCommands(juce::Array<juce::CommandID>& commands) override;
    void getCommandInfo(juce::CommandID id, juce::ApplicationCommandInfo& info) override;
    bool perform(const InvocationInfo& info) override;

    void globalFocusChanged(juce::Component*) override {}

private:
    void collectCommands(const _jm* menu);

    juce::Array<int> commandIds;
    std::vector<_jm*> menus;
    _jm* itemBeingAdded = nullptr;
    std::unordered_map<int, juce::KeyPress> keyPresses;
    juce::ApplicationCommandManager manager;
    int runningShortcuts = 0; // a dialog may be open in each
    bool destroyed = false;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(ZubMenuModel)
};

// While one lives, nobody is told that the state of commands has changed: whoever is asking for it
// would be told to ask again.
class QuietMenus {
public:
    QuietMenus();
    ~QuietMenus();
    QuietMenus(const QuietMenus&) = delete;

private:
    const bool before;
};

// What the menu bar of each window shows: the menus of the current model.
juce::MenuBarModel& jm_mainmenu();
// Runs commands by their shortcuts. For top-level windows.
juce::KeyListener& jm_shortcuts();
// The key by which the menus know this one, unless a command has it as it is.
juce::KeyPress jm_menukey(const juce::KeyPress& key);

// In plain mode, and without a model, no shortcuts are shown.
juce::PopupMenu jm_jucemenu(_jm* menu, ZubMenuModel* model, bool plain);

extern "C" {
ZubMenuModel* jm_currentbar(); // null without menus
ZubMenuModel* jm_getzubmenubarmodel();
ZubMenuModel* jm_getbar();
void jm_setbar(ZubMenuModel* model); // null: no menus
void jm_insertmenu(_jm* menu, long position);
void jm_destroybar(ZubMenuModel* model);
void jm_shutdown();
void jm_update(); // the state of commands has changed
juce::ApplicationCommandManager* jm_getcommandmanager();
// Kinds: 1 a character with the command key, 2 a function key. Modifiers: 1 shift, 2 alt, 4
// control.
void jm_setshortcut(long unused, long id, long kind, long key, long modifiers, long function);
void jm_forgetcommand(long id); // its shortcut is free
long jm_popup(_jm* menu, void* nativewindow, long top, long left);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

/*
 * Turns the program's own menus into the framework's and sends what is chosen, or typed as a
 * shortcut, back as a command. The bars stay attached to one lasting model, which forwards to the
 * current ZubMenuModel; jm_setbar switches both. When a menu of the bar opens, the application
 * refreshes it and jm_jucemenu then builds it anew. Keys go another way, through the command
 * manager, which knows just the commands registered with it. Destroying a bar is put off, since a
 * choice or a shortcut may have led to it.
 */
#include "ui/menus/ZubMenuModel.h"

#include "app/menustate.h"
#include "graphics/readabletext.h"
#include "kernel/object/symbol_literal.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "ui/menus/jmenu.h"
#include "ui/menus/keytext.h"
#include "ui/userinterface.h"
#include "zub/eventcontext.h"
#include "zub/post.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <memory>
#include <string_view>
#include <utility>

constexpr size_t most_menus = 100;

static ZubMenuModel* s_current; // whose menus the windows show
static bool s_updating;         // the application refreshes a menu that is about to open

// Keeps the earlier value, so that the end of an inner one doesn't end the outer. Meanwhile
// jm_getcommandmanager returns null and jm_update does nothing.
QuietMenus::QuietMenus() : before(std::exchange(s_updating, true)) {
}

QuietMenus::~QuietMenus() {
    s_updating = before;
}

// --- Framework menus

// For entries that belong to no command. Commands begin beyond.
static int substitute_id() {
    // Ids run from 3000 to 4096 and then start over, so 1097 come before one repeats. None is 0,
    // which a menu returns when nothing was chosen.
    static int next = 3000;
    const int id = next;
    next = id == 4096 ? 3000 : id + 1;
    return id;
}

static bool is_empty_list(const _jm* entry) {
    return entry->submenu && entry->submenu->items->empty();
}

// Nobody could run it: its part of the program isn't there.
static bool is_unanswered(const _jm* entry) {
    const _jcommand* const command = entry->id ? jcommand_fromid(entry->id) : nullptr;
    return command && !interface_isanswered(command);
}

// Looks at one level only. That is enough, as jm_jucemenu builds the inner menus first and has
// already disabled a submenu that offers nothing.
static bool offers_something(const juce::PopupMenu& menu) {
    for (juce::PopupMenu::MenuItemIterator i(menu); i.next();)
        if (const auto& item = i.getItem();
            item.isEnabled && !item.isSeparator && !item.isSectionHeader)
            return true;
    return false;
}

juce::PopupMenu jm_jucemenu(_jm* menu, ZubMenuModel* model, bool plain) {
    juce::PopupMenu result;
    // A separator is only noted, and added when an entry follows it. Thus none stands first, last
    // or next to another: separator, A, separator, separator, B, separator becomes A, separator,
    // B.
    bool separates = false;
    for (_jm* const entry : *menu->items) {
        if (entry->separator) {
            separates = result.getNumItems() > 0;
            continue;
        }
        if (entry->hidden || is_empty_list(entry) || is_unanswered(entry))
            continue;
        juce::PopupMenu inner;
        if (entry->submenu) {
            inner = jm_jucemenu(entry->submenu, model, plain);
            // Tested before the separator is added, so one noted ahead of a dropped submenu waits
            // for the next entry.
            if (!inner.getNumItems())
                continue;
        }
        if (std::exchange(separates, false))
            result.addSeparator();
        const juce::String title =
            readable_title(entry->title->name).upToFirstOccurrenceOf("<end>", false, false);
        if (entry->submenu) {
            const bool enabled = entry->enabled && offers_something(inner);
            result.addSubMenu(title, std::move(inner), enabled, nullptr, entry->checked != 0);
        } else if (entry->header) {
            result.addSectionHeader(title);
        } else if (model && !plain && entry->id && model->findKeyPress((int)entry->id)) {
            // Only entries with a key go through the command manager, from which the framework
            // takes the shortcut to show. The others carry their state themselves and may show a
            // hint in its place.
            model->addCommandItem(result, entry);
        } else {
            juce::PopupMenu::Item item(title);
            item.itemID = entry->id ? (int)entry->id : substitute_id();
            item.isEnabled = entry->enabled != 0;
            item.isTicked = entry->checked != 0;
            if (entry->hint)
                item.shortcutKeyDescription = readable_text(entry->hint->name);
            result.addItem(std::move(item));
        }
    }
    return result;
}

// --- The model

ZubMenuModel::ZubMenuModel() {
    manager.setFirstCommandTarget(this);
    setApplicationCommandManagerToWatch(&manager);
}

ZubMenuModel::~ZubMenuModel() {
    if (s_current == this)
        jm_setbar(nullptr);
    setApplicationCommandManagerToWatch(nullptr);
}

// The command may destroy this very model. The count holds the deletion back until the outermost
// shortcut has returned. After destroy the model may be gone, so the result is kept in a local.
bool ZubMenuModel::runShortcut(const juce::KeyPress& key, juce::Component* origin) {
    ++runningShortcuts;
    const bool taken = manager.getKeyMappings()->keyPressed(key, origin);
    --runningShortcuts;
    if (destroyed)
        destroy();
    return taken;
}

void ZubMenuModel::destroy() {
    destroyed = true;
    if (runningShortcuts == 0)
        delete this;
}

// Adds to what is known and removes nothing; that is left to forgetCommand. If an entry has an id,
// its submenu isn't searched.
void ZubMenuModel::collectCommands(const _jm* menu) {
    for (const _jm* const entry : *menu->items)
        if (entry->id)
            commandIds.addIfNotAlreadyThere((int)entry->id);
        else if (entry->submenu)
            collectCommands(entry->submenu);
}

void ZubMenuModel::insertMenu(_jm* menu) {
    // This one menu isn't put in the bar and the limit doesn't apply to it, but its commands are
    // collected like the rest. They are just noted here; registering comes later, for instance
    // with jm_setbar.
    const bool shown = std::string_view(menu->title->name) != "<apple>";
    if (shown && menus.size() >= most_menus) {
        cpost("no room for the menu %s\n", menu->title->name);
        return;
    }
    if (shown)
        menus.push_back(menu);
    collectCommands(menu);
    menuItemsChanged();
}

void ZubMenuModel::menuHasChanged(const _jm* menu) {
    // Collected first, as registering asks getAllCommands for this very list.
    collectCommands(menu);
    registerCommands();
    menuItemsChanged();
}

void ZubMenuModel::defineKeyPress(int id, const juce::KeyPress& key) {
    // The first key given to an id stays; to replace it, forgetCommand has to come first. The
    // manager learns of a key when the command is registered, so it must be defined before that.
    keyPresses.emplace(id, key);
}

const juce::KeyPress* ZubMenuModel::findKeyPress(int id) const {
    const auto found = keyPresses.find(id);
    return found == keyPresses.end() ? nullptr : &found->second;
}

// The key mappings go first: removing a command takes its keys from all others, too.
void ZubMenuModel::forgetCommand(int id) {
    keyPresses.erase(id);
    commandIds.removeFirstMatchingValue(id);
    manager.getKeyMappings()->clearAllKeyPresses(id);
    manager.removeCommand(id);
}

void ZubMenuModel::registerCommands() {
    manager.registerAllCommandsForTarget(this);
}

void ZubMenuModel::addCommandItem(juce::PopupMenu& menu, _jm* entry) {
    // While this is set, getCommandInfo answers with the state of this entry, which is how its
    // tick and its enabled state get into the item. It must be cleared afterwards, or later
    // questions about other commands would get this entry's answer.
    itemBeingAdded = entry;
    if (manager.getCommandForID((int)entry->id) == nullptr) {
        juce::ApplicationCommandInfo info((int)entry->id);
        getCommandInfo(info.commandID, info);
        manager.registerCommand(info);
    }
    menu.addCommandItem(&manager, (int)entry->id, readable_title(entry->title->name));
    itemBeingAdded = nullptr;
}

void ZubMenuModel::handleAsyncUpdate() {
    eventcontext_begin(EVENTCONTEXT_UI, EVENTVARIANT_COMMAND + 1, nullptr, nullptr);
    MenuBarModel::handleAsyncUpdate();
    eventcontext_end();
}

static void refresh(_jm* menu) {
    // Without an object behind the symbol, or without that method, the menu stays as it is.
    void* const zub = "zub"_sym->thing;
    if (const method update = zub ? zgetfn(zub, "updatemenu"_sym) : nullptr)
        update(zub, menu);
}

static bool has_entries(const _jm* menu) {
    return std::any_of(menu->items->begin(), menu->items->end(), [](const _jm* entry) {
        return !entry->separator && !entry->header && !entry->hidden &&
               (entry->submenu ? has_entries(entry->submenu) : !is_unanswered(entry));
    });
}

// A menu without entries isn't shown.
static std::vector<_jm*> shown_menus(const std::vector<_jm*>& menus) {
    // The names and getMenuForIndex both go by this list, so an index counts the same menus in
    // each: with File, one that stays empty, and Help, 1 is Help.
    std::vector<_jm*> shown;
    for (_jm* const menu : menus) {
        if (!has_entries(menu)) { // its lists are filled when it opens
            const QuietMenus quiet;
            refresh(menu);
        }
        if (has_entries(menu))
            shown.push_back(menu);
    }
    return shown;
}

juce::StringArray ZubMenuModel::getMenuBarNames() {
    juce::StringArray names;
    for (const _jm* const menu : shown_menus(menus))
        names.add(readable_text(menu->title->name));
    return names;
}

juce::PopupMenu ZubMenuModel::getMenuForIndex(int index, const juce::String&) {
    const std::vector<_jm*> shown = shown_menus(menus);
    if (!juce::isPositiveAndBelow(index, (int)shown.size()))
        return {};
    _jm* const menu = shown[(size_t)index];
    jmenu_inhibitupdates(false); // a choice whose window has closed is never delivered
    {
        const QuietMenus quiet;
        refresh(menu);
    }
    return jm_jucemenu(menu, this, false);
}

// The id is looked up at once: from then on lists may change again, and check marks must.
void ZubMenuModel::menuItemSelected(int id, int) {
    jmenu_inhibitupdates(false);
    interface_process(id, interface_gettopwindow());
}

void ZubMenuModel::menuItemHighlighted(int id) {
    jmenu_showcmdclue(id);
}

void ZubMenuModel::menuClosed() {
    jmenu_showcmdclue(0);
}

void ZubMenuModel::menuItemChosenAsynchronously(bool isPending) {
    jmenu_inhibitupdates(isPending);
}

void ZubMenuModel::getAllCommands(juce::Array<juce::CommandID>& commands) {
    commands.addArray(commandIds);
}

// Without the visual feedback: every window would build all its menus to find the one to flash.
void ZubMenuModel::getCommandInfo(juce::CommandID id, juce::ApplicationCommandInfo& info) {
    info.setInfo("a command", "useful", "action",
                 juce::ApplicationCommandInfo::dontTriggerVisualFeedback);
    if (const juce::KeyPress* const key = findKeyPress(id))
        info.defaultKeypresses.add(*key);
    // Outside addCommandItem there is no entry to ask, as with a key press, and the command then
    // counts as active and without a tick.
    info.setActive(!itemBeingAdded || itemBeingAdded->enabled);
    info.setTicked(itemBeingAdded && itemBeingAdded->checked);
}

// What is chosen in a menu arrives at menuItemSelected as well.
bool ZubMenuModel::perform(const InvocationInfo& info) {
    if (info.invocationMethod == InvocationInfo::fromKeyPress)
        interface_processkey(info.commandID, interface_gettopwindow());
    return true;
}

// --- What the windows show

namespace {

// Stays while models come and go.
class MainMenu : public juce::MenuBarModel, private juce::MenuBarModel::Listener {
public:
    // Also takes null, which leaves the bars empty, and the model it has already: removing before
    // adding keeps this registered once.
    void follow(ZubMenuModel* next) {
        if (model)
            model->removeListener(this);
        model = next;
        if (model)
            model->addListener(this);
        menuItemsChanged();
    }

    juce::StringArray getMenuBarNames() override {
        return model ? model->getMenuBarNames() : juce::StringArray();
    }
    juce::PopupMenu getMenuForIndex(int index, const juce::String& name) override {
        return model ? model->getMenuForIndex(index, name) : juce::PopupMenu();
    }
    void menuItemSelected(int id, int index) override {
        if (model)
            model->menuItemSelected(id, index);
    }
    // What was chosen is delivered right after the end, before its id can name another entry.
    void menuBarActivated(bool isActive) override {
        shownIds = isActive ? std::make_unique<KeptIds>() : nullptr;
        if (model)
            model->menuBarActivated(isActive);
    }
    // When a model goes: the menu's items still point to the one that made them.
    void closeOpenMenu() {
        // Set only while a menu of the bar is open; otherwise other popups are left alone.
        if (shownIds)
            juce::PopupMenu::dismissAllActiveMenus();
    }
    void menuItemHighlighted(int id) override {
        if (model)
            model->menuItemHighlighted(id);
    }
    void menuClosed() override {
        if (model)
            model->menuClosed();
    }
    // Whichever model is current now: one that replaced the other during a choice has to hear the
    // end of it.
    void menuItemChosenAsynchronously(bool isPending) override { jmenu_inhibitupdates(isPending); }

private:
    void menuBarItemsChanged(juce::MenuBarModel*) override { menuItemsChanged(); }
    void menuCommandInvoked(juce::MenuBarModel*,
                            const juce::ApplicationCommandTarget::InvocationInfo&) override {}

    ZubMenuModel* model = nullptr;
    std::unique_ptr<KeptIds> shownIds; // while a menu is open
};

MainMenu& main_menu() {
    static auto& menu = *new MainMenu; // windows may outlive everything else
    return menu;
}

} // namespace

juce::MenuBarModel& jm_mainmenu() {
    return main_menu();
}

// --- Functions

ZubMenuModel* jm_currentbar() {
    return s_current;
}

ZubMenuModel* jm_getzubmenubarmodel() {
    // Makes a bar the first time one is needed, so this doesn't return null; jm_currentbar can.
    if (!s_current)
        jm_setbar(new ZubMenuModel);
    return s_current;
}

ZubMenuModel* jm_getbar() {
    return jm_getzubmenubarmodel();
}

// The model replaced isn't deleted here. The new one registers its commands first, so they are
// there when the bars ask for its menus.
void jm_setbar(ZubMenuModel* model) {
    if (model)
        model->registerCommands();
    s_current = model;
    main_menu().follow(model);
}

void jm_insertmenu(_jm* menu, long position) {
    // Of the position only -1 matters, which leaves the menu out; with any other it goes to the
    // end.
    if (menu && position != -1)
        jm_getzubmenubarmodel()->insertMenu(menu);
}

// Later, as a choice of one of its items may have led here.
void jm_destroybar(ZubMenuModel* model) {
    if (!model)
        return;
    // The bars let go and an open menu is dismissed at once; only the deletion waits, and longer
    // still while a shortcut runs.
    if (s_current == model)
        jm_setbar(nullptr);
    main_menu().closeOpenMenu();
    juce::MessageManager::callAsync(
        [kept = juce::WeakReference<juce::ApplicationCommandTarget>(model)] {
            if (kept) // unless the program has ended meanwhile
                static_cast<ZubMenuModel*>(kept.get())->destroy();
        });
}

void jm_shutdown() {
    // The destructor calls jm_setbar(nullptr), so s_current doesn't keep pointing to it and a
    // second call does nothing.
    delete s_current;
}

void jm_update() {
    if (auto* const manager = jm_getcommandmanager())
        manager->commandStatusChanged();
}

juce::ApplicationCommandManager* jm_getcommandmanager() {
    return s_updating || !s_current ? nullptr : &s_current->getCommandManager();
}

juce::String jcommand_keytext(const _jcommand* command) {
    const juce::KeyPress* const key =
        s_current && command ? s_current->findKeyPress((int)command->id) : nullptr;
    return key ? shortcut_text(key->getTextDescription()) : juce::String();
}

void jm_forgetcommand(long id) {
    if (s_current)
        s_current->forgetCommand((int)id);
}

long jm_popup(_jm* menu, void* nativewindow, long top, long left) {
    if (!menu)
        return 0;
    jmenu_inhibitupdates(false); // as for the menu bar
    refresh(menu);
    if (s_current)
        s_current->registerCommands();
    // Built without a model, so no item goes through the command manager and nothing here runs the
    // choice: once the menu has closed, its id is returned, or 0 if there was none.
    juce::PopupMenu popup = jm_jucemenu(menu, nullptr, true);
    const int chosen =
        popup.showMenu(juce::PopupMenu::Options()
                           .withTargetScreenArea(juce::Rectangle<int>((int)left, (int)top, 1, 1))
                           .withHighlightCallback([](const juce::PopupMenu::Item* item) {
                               jmenu_showcmdclue(item ? std::max(item->itemID, 0) : 0);
                           }));
    jmenu_showcmdclue(0);
    return chosen;
}

void jmenu_startup() {
    // If menus were inserted before, the bar exists already; setting it again registers their
    // commands.
    jm_setbar(jm_getzubmenubarmodel());
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

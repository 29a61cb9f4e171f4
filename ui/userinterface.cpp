#include "ui/userinterface.h"

#include "app/ZubApplication.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "patcher/saving/patcherfile.h"
#include "system/qelem.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "ui/menus/textfocus.h"
#include "ui/tables/DataTableComponent.h"
#include "ui/tooltips.h"
#include "zub/class.h"
#include "zub/eventcontext.h"
#include "zub/jcolor.h"
#include "zub/menu.h"
#include "zub/object.h"
#include "zub/registry.h"

#include <utility>

namespace {

// Every event that the framework starts is one of the kernel's contexts until it has ended, so that
// code called from it can ask what the user did.
class KernelContexts : public juce::EventContextListener {
public:
    KernelContexts() { juce::MessageManager::getInstance()->addEventContextListener(this); }
    ~KernelContexts() override {
        if (auto* manager = juce::MessageManager::getInstanceWithoutCreating())
            manager->removeEventContextListener(this);
    }

    void eventContextBegin(EventContextType type, void* context, int) override {
        static constexpr uint64_t variants[] = {
            EVENTVARIANT_MOUSE,  EVENTVARIANT_KEYBOARD, EVENTVARIANT_COMMAND, EVENTVARIANT_PAINT,
            EVENTVARIANT_WINDOW, EVENTVARIANT_NONE,     EVENTVARIANT_NONE,
        };
        eventcontext_begin(EVENTCONTEXT_UI, variants[type], nullptr, context);
        ++open;
        if (type == keyEvent) { // perhaps the one that stops the clocks
            sched_notestop();
            sched_triggerscheddequeue();
        }
    }

    void eventContextEnd(int) override {
        if (open == 0)
            return; // began before this listener came
        --open;
        eventcontext_end();
    }

private:
    long open = 0;
};

// Redraws everything once after any number of colours has changed.
class ThemeChanges : private juce::AsyncUpdater {
public:
    explicit ThemeChanges(ZubLookAndFeel& lookToUpdate) : look(lookToUpdate) {
        jcolor_initclass();
        if (!s_class) {
            s_class = class_new("themechanges", nullptr, nullptr, sizeof(Client), nullptr, 0);
            class_addmethod(s_class, (method)notify, "notify", ATYPE_CANT, 0);
            class_register("nobox"_sym, s_class);
        }
        client = static_cast<Client*>(object_alloc(s_class));
        client->changes = this;
        object_attach_byptr_register(client, colors(), "nobox"_sym);
    }
    using juce::AsyncUpdater::handleUpdateNowIfNeeded;
    ~ThemeChanges() override {
        object_detach_byptr(client, colors());
        object_free(client);
    }

private:
    struct Client {
        object ob;
        ThemeChanges* changes;
    };

    static void* colors() { return "jcolor_id2color"_sym->thing; }

    static void notify(Client* x, symbol*, symbol* message, void*, void*) {
        if (message == "color_modified"_sym)
            x->changes->triggerAsyncUpdate();
    }

    void handleAsyncUpdate() override {
        look.updateColours();
        juce::Desktop& desktop = juce::Desktop::getInstance();
        for (int i = desktop.getNumComponents(); --i >= 0;)
            if (juce::Component* const window = desktop.getComponent(i)) {
                window->sendLookAndFeelChange();
                ZubLookAndFeel::updateTexts(*window);
            }
    }

    static inline zubclass* s_class = nullptr;
    ZubLookAndFeel& look;
    Client* client;
};

// A part of a table's cell has the text of the cell.
class TooltipWindow : public juce::TooltipWindow {
public:
    using juce::TooltipWindow::TooltipWindow;

private:
    // After a click there is none until the mouse moves on. The framework compares the two places
    // exactly, but on scaled displays they differ by a rounding.
    static bool restsAfterClick() {
        const juce::MouseInputSource mouse = juce::Desktop::getInstance().getMainMouseSource();
        return mouse.getLastMouseDownPosition().getDistanceFrom(mouse.getScreenPosition()) <= 1;
    }

    juce::String getTipFor(juce::Component& c) override {
        if (restsAfterClick())
            return {};
        const juce::String tip = juce::TooltipWindow::getTipFor(c);
        auto* const cell = c.findParentComponentOfClass<DataTableComponent>();
        return tip.isEmpty() && cell ? juce::TooltipWindow::getTipFor(*cell) : tip;
    }
};

// Texts at the mouse. The framework looks for one ten times a second, so its window is there only
// while the mouse is in use.
class Tooltips : private juce::Timer {
public:
    void wake() {
        if (!window)
            window = std::make_unique<TooltipWindow>(nullptr, 700);
        startTimer(20000);
    }

private:
    void timerCallback() override {
        stopTimer();
        window = nullptr;
    }

    std::unique_ptr<TooltipWindow> window;
};

// Where hundreds of places close to each other have changed, all that lies around them is painted:
// leaving out what is between takes longer, as each cord is cut at all of their edges. Only the
// places themselves go to the screen.
struct ScreenLook : ZubLookAndFeel {
    std::unique_ptr<juce::LowLevelGraphicsContext>
    createGraphicsContext(const juce::Image& image, juce::Point<int> origin,
                          const juce::RectangleList<int>& places) override {
        if (places.getNumRectangles() <= 50)
            return ZubLookAndFeel::createGraphicsContext(image, origin, places);
        const juce::Rectangle<int> around = places.getBounds();
        int64_t area = 0;
        for (const juce::Rectangle<int>& place : places)
            area += (int64_t)place.getWidth() * place.getHeight();
        const bool isDense = area * 2 > (int64_t)around.getWidth() * around.getHeight();
        return ZubLookAndFeel::createGraphicsContext(
            image, origin, isDense ? juce::RectangleList<int>(around) : places);
    }
};

class TypedTexts : juce::FocusChangeListener {
public:
    TypedTexts() { juce::Desktop::getInstance().addFocusChangeListener(this); }
    ~TypedTexts() { juce::Desktop::getInstance().removeFocusChangeListener(this); }

private:
    void globalFocusChanged(juce::Component*) override {
        parts_holdall(text_hasfocus() && text_takeskeys());
    }
};

struct UserInterface {
    UserInterface() { juce::LookAndFeel::setDefaultLookAndFeel(&look); }
    ~UserInterface() { juce::LookAndFeel::setDefaultLookAndFeel(nullptr); }

    ScreenLook look;
    ThemeChanges changes{look};
    KernelContexts contexts;
    Tooltips tooltips;
    TypedTexts texts;
};

UserInterface* s_interface; // not freed behind the framework's back when the program just exits

// Listens to each window: as long as somebody listens to the whole desktop, the framework asks for
// the mouse all the time.
struct MouseInWindows : juce::MouseListener {
    void mouseMove(const juce::MouseEvent&) override {
        if (s_interface)
            s_interface->tooltips.wake();
    }
};

} // namespace

void offer_tooltips(juce::Component& window) {
    static auto& mouse = *new MouseInWindows; // windows may go after everything else
    window.addMouseListener(&mouse, true);
}

// Lower layers, which don't know the records of menus, call these functions through pointers.
static void fill_upcalls() {
    g_upcalls.jmenu_clearenums = [](void* menu, void* command) {
        jmenu_clearenums((t_jmenu*)menu, (_jcommand*)command);
    };
    g_upcalls.jmenu_addenum2 = [](void* menu, void* command, const char* text, void** item) {
        return jmenu_addenum2((t_jmenu*)menu, (_jcommand*)command, text, (t_jmenuitem**)item);
    };
    g_upcalls.jmenu_enumerate_path = [](void* menu, void* command, short folder, long options,
                                        long (*skip)(uint32_t, const char*), void*, _hashtab* files,
                                        const char* suffix) {
        jmenu_enumerate_path((t_jmenu*)menu, (_jcommand*)command, folder, options,
                             (jmenu_filter)skip, 0, files, suffix);
    };
    g_upcalls.jmenu_enumerate_getfile = jmenu_enumerate_getfile;
    g_upcalls.jmenu_enumerate_getfilebyname = jmenu_enumerate_getfilebyname;
}

void patcherview_initjuce() {
    if (s_interface)
        return;
    fill_upcalls();
    ZubApplication::addPrivateFonts();
    s_interface = new UserInterface;
}

void interface_takecolors() {
    if (s_interface)
        s_interface->changes.handleUpdateNowIfNeeded();
}

void patcherview_uninitjuce() {
    if (!s_interface)
        return;
    delete std::exchange(s_interface, nullptr);
    juce::Desktop::getInstance().getAnimator().cancelAllAnimations(false); // they need the display
    juce::shutdownJuce_GUI();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

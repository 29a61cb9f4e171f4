#include "ui/userinterface.h"

#include "app/ZubApplication.h"
#include "ui/ZubLookAndFeel.h"
#include "zub/eventcontext.h"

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

struct UserInterface {
    UserInterface() { juce::LookAndFeel::setDefaultLookAndFeel(&look); }
    ~UserInterface() { juce::LookAndFeel::setDefaultLookAndFeel(nullptr); }

    ZubLookAndFeel look;
    KernelContexts contexts;
};

UserInterface* s_interface; // not freed behind the framework's back when the program just exits

} // namespace

void patcherview_initjuce() {
    if (s_interface)
        return;
    ZubApplication::addPrivateFonts();
    s_interface = new UserInterface;
}

void patcherview_uninitjuce() {
    if (!s_interface)
        return;
    delete std::exchange(s_interface, nullptr);
    juce::shutdownJuce_GUI();
}

/*
 * Checks which codes key presses get and who is told of them. Presses and releases go in through
 * the zub_unicodekey functions or PluginKeys. A Listener on the event notifier writes down the
 * records it hears, and receivers behind the outlets of a KeyBox show through heard() what boxes
 * would send. Tests that need a display return early where there is none.
 */
#include "app/displayanswers.h"
#include "app/typedkeys.h"
#include "kernel/object/symbol_literal.h"
#include "objects/builtin.h"
#include "platform/desktop.h"
#include "tests/app/support/application.h"
#include "tests/support/keptdesktop.h"
#include "tests/support/listener.h"
#include "tests/support/receiver.h"
#include "tests/support/stored.h"
#include "tests/ui/support/display.h"
#include "view/canvas/modifiers.h"
#include "zub/class.h"
#include "view/pluginkeys.h"
#include "zub/object.h"

namespace {

class Keys : public ApplicationTest {
protected:
    void SetUp() override {
        ApplicationTest::SetUp();
        // Both calls must return 1, so starting the notifier again is allowed.
        EXPECT_EQ(global_eventnotifier_init(), 1);
        EXPECT_EQ(global_eventnotifier_init(), 1);
        heard();
    }
};

// A box with the outlets that all boxes of its class share.
class KeyBox {
public:
    // Fills the four global outlet pointers, from keycode down to key, and connects each to a
    // receiver of that name. The box is declared before the arrays, so it exists when this body
    // runs.
    KeyBox(outlet*& key, outlet*& code, outlet*& modifiers, outlet*& keycode)
        : outlets{&key, &code, &modifiers, &keycode} {
        const char* names[] = {"key", "code", "modifiers", "keycode"};
        for (int i = 4; i-- > 0;) {
            receivers[i] = receiver_new(names[i]);
            *outlets[i] = static_cast<outlet*>(outlet_new(box, nullptr));
            outlet_add(*outlets[i], receivers[i]);
        }
    }
    // The global pointers are cleared first, so that no key goes to an outlet whose box is being
    // freed.
    ~KeyBox() {
        for (int i = 0; i < 4; ++i)
            *outlets[i] = nullptr;
        object_free(box);
        for (receiver* each : receivers)
            object_free(each);
    }

private:
    receiver* box = receiver_new("box");
    receiver* receivers[4];
    outlet** outlets[4];
};

} // namespace

TEST_F(Keys, HaveTheCodeOfTheKeyboard) {
    if (!runs_on_display())
        return;
    desktopkeys_init();
    using Key = juce::KeyPress;
    const struct {
        Key pressed;
        long code, character;
    } cases[] = {
        {Key('a', {}, 'a'), 0, 'a'},
        {Key('.', {}, '.'), 47, '.'},
        {Key('!', juce::ModifierKeys::shiftModifier, '!'), 18, '!'}, // on the key of the 1
        {Key(Key::returnKey), 36, 13},
        {Key(Key::upKey), 126, 30},
        {Key(Key::F1Key), 122, 0},
    };
    for (const auto& c : cases) {
        const typedkey key = typedkey_from_juce(c.pressed);
        EXPECT_EQ(key.code, c.code) << c.pressed.getTextDescription();
        EXPECT_EQ(key.character, c.character) << c.pressed.getTextDescription();
    }
    std::string all; // those that have one: the characters, then the keys without
    // Code 0 is a real key, that of the a, so only -1 means that there is none. The second pass
    // sets the extra bit and marks its lines as special.
    for (const long kind : {0, 0x10000000})
        for (long i = 0; i < 256; ++i)
            if (const long code = g_desktop.keycode(kind | i); code != -1)
                all +=
                    std::to_string(i) + (kind ? " special: " : ": ") + std::to_string(code) + "\n";
    expect_stored("tests/app/typedkeys.txt", all);
}

TEST_F(Keys, ReachListenersFirstThenTheBoxes) {
    EXPECT_EQ(zub_unicodekeydown('a', 0, 0, 'a'), 0);
    std::string told;
    Listener listener([&](symbol* message, void*, void* data) {
        const auto* const key = (const keyrecord*)data;
        if (message == "key"_sym || message == "keyup"_sym)
            told += std::string(message->name) + " " + std::to_string(key->character) + " " +
                    std::to_string(key->code) + " " + std::to_string(key->modifiers) + " " +
                    std::to_string(key->keycode) + "\n";
    });
    listener.attach("##eventnotifier##"_sym->thing);
    EXPECT_EQ(zub_unicodekeydown('b', 11, 3, 'b'), 0);
    // The listener hears this key like the one before, but with 1 as the last argument the call
    // returns 1 although no box is there.
    EXPECT_EQ(zub_unicodekeydown_flags('c', -1, 0, -4, 1), 1);
    EXPECT_EQ(told, "key 98 11 3 98\nkey 99 -1 0 -4\n");
    {
        KeyBox box(g_key_keyout, g_key_codeout, g_key_modout, g_key_picodeout);
        EXPECT_EQ(zub_unicodekeydown('a', 7, 3, 'a'), 1);
        // The outlets send from keycode to key, and modifiers 3 come out as 3 * 256 = 768.
        EXPECT_EQ(heard(), "keycode: int 97\nmodifiers: int 768\ncode: int 7\nkey: int 97");
        // Character 0 and code -1 are not sent. 0x10c comes out as 7168, which is 0x1c00: the 0x0c
        // moves up by eight bits, while 0x100 becomes 0x1000.
        EXPECT_EQ(zub_unicodekeydown(0, -1, 0x10c, -4), 1);
        EXPECT_EQ(heard(), "keycode: int -4\nmodifiers: int 7168");
        // Modifiers 0x200, or 1 as the last argument, keep a press from the outlets though the
        // call returns 1. The release returns 0, as only outlets for presses are set.
        EXPECT_EQ(zub_unicodekeydown('a', 7, 0x200, 'a'), 1);
        EXPECT_EQ(zub_unicodekeydown_flags('a', 7, 0, 'a', 1), 1);
        EXPECT_EQ(zub_unicodekeyup('a', 7, 0, 'a'), 0);
        EXPECT_EQ(heard(), "");
    }
}

// Else the windows of plug-ins would get none any more.
TEST_F(Keys, AreNobodysOnceTheLastBoxHasGone) {
    if (!class_getifloaded("box"_sym, "key"_sym)) {
        key_initclass();
        keyup_initclass();
    }
    void* const boxes[] = {object_new("box"_sym, "key"_sym), object_new("box"_sym, "key"_sym),
                           object_new("box"_sym, "keyup"_sym)};
    for (void* const box : boxes) {
        ASSERT_NE(box, nullptr);
        // One box goes in each round. The keyup box is the last, so releases are taken in all
        // three rounds, but presses only in the first two.
        EXPECT_EQ(zub_unicodekeydown('a', 0, 0, 'a'), box != boxes[2]);
        EXPECT_EQ(zub_unicodekeyup('a', 0, 0, 'a'), 1);
        object_free(box);
    }
    EXPECT_EQ(zub_unicodekeydown('a', 0, 0, 'a'), 0);
    EXPECT_EQ(zub_unicodekeyup('a', 0, 0, 'a'), 0);
}

// Else the next press would count as one that the keyboard repeats.
TEST_F(Keys, AreReleasedWhenTheWindowOfAPlugInCloses) {
    if (!runs_on_display())
        return;
    const juce::ScopedJuceInitialiser_GUI gui;
    std::string told;
    Listener listener([&](symbol* message, void*, void* data) {
        if (message == "key"_sym || message == "keyup"_sym)
            told +=
                std::string(message->name) + " " + (char)((const keyrecord*)data)->character + ", ";
    });
    listener.attach("##eventnotifier##"_sym->thing);
    {
        juce::DocumentWindow window("editor", juce::Colours::black, 0);
        juce::Component editor;
        PluginKeys keys(window, editor);
        keys.keyPressed(juce::KeyPress('a', {}, 'a'), nullptr);
        EXPECT_EQ(told, "key a, ");
    }
    // The block has destroyed keys before editor and window. The release may still wait in the
    // message queue, so that is emptied before the check.
    handle_messages();
    EXPECT_EQ(told, "key a, keyup a, ");
}

TEST_F(Keys, HeldNowAreAskedOfTheDesktop) {
    const KeptDesktop desktop;
    g_desktop.heldmodifiers = [] { return long(HELD_SHIFT | HELD_CTRL); };
    // 768 is 0x300, one bit for each held key. Held ctrl counts as command here, so CmdKeyDown
    // gives 1 and CtrlKeyDown 0.
    EXPECT_EQ(CurrentOptionKeysDown(), 768);
    EXPECT_EQ(ShiftKeyDown(), 1);
    EXPECT_EQ(CmdKeyDown(), 1);
    EXPECT_EQ(OptionKeyDown(), 0);
    EXPECT_EQ(CtrlKeyDown(), 0);
}

// It is asked at each pass of the main queue.
TEST(DesktopKeys, KnowCommandAndPeriodWithoutTheServer) {
    if (!runs_on_display())
        return;
    juce::ScopedJuceInitialiser_GUI gui;
    const KeptDesktop desktop;
    desktop_init();
    juce::DocumentWindow window("front", juce::Colours::black, 0);
    window.setVisible(true);
    window.toFront(true);
    wait_until([] { return juce::Process::isForegroundProcess(); });
    stop_server("2");
    for (int i = 0; i < 1000; ++i)
        EXPECT_EQ(g_desktop.cmdperioddown(), 0);
    const juce::uint32 asked = juce::Time::getMillisecondCounter();
    g_desktop.heldmodifiers(); // this one waits for the server, which still rests
    // More than 50 ms of waiting shows that the server did stand still, so the thousand calls
    // above were answered without it.
    EXPECT_GT(juce::Time::getMillisecondCounter() - asked, 50u);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

/*
 * Checks the colour selector and the swatches that all selectors of the process share. The fixture
 * gives each test a new selector, but the swatches live on outside it, so tests that change one
 * put the old colour back at the end. The selector is driven through its sliders, text buttons and
 * real clicks, while the swatches are also driven directly, through their read, write, init and
 * shutdown functions. Changes to swatches reach the preferences folder late, by way of queues and
 * a writing thread, which the tests run by hand before they look at the file.
 */
#include "files/paths/writingthread.h"
#include "files/userfolders/preferencefolder.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/owned.h"
#include "kernel/object/symbol_literal.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/keptdesktop.h"
#include "tests/support/stored.h"
#include "tests/ui/lists/support/ListWindow.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/view.h"
#include "ui/colour/ColourSpace.h"
#include "ui/colour/JColourSelector.h"
#include "ui/colour/swatches.h"
#include "zub/atom.h"
#include "zub/dictionary.h"
#include "zub/dictionary_files.h"
#include "zub/jdrag.h"
#include "zub/jgraphics.h"
#include "zub/path.h"
#include "zub/qelem.h"

#include <cstring>
#include <fstream>
#include <optional>
#include <stdexcept>

namespace {

struct Listener : juce::ChangeListener {
    void changeListenerCallback(juce::ChangeBroadcaster*) override { ++count; }
    int count = 0;
};

// Looks at direct children only and keeps their order, so a test can address a slider by its
// place: 0 is used as red, 3 as alpha.
template <class Kind> std::vector<Kind*> children(const juce::Component& parent) {
    std::vector<Kind*> found;
    for (juce::Component* child : parent.getChildren())
        if (auto* const kind = dynamic_cast<Kind*>(child))
            found.push_back(kind);
    return found;
}

class ColourSelector : public ViewTest, public TestFolder {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        selector.emplace(31, 4, 7);
        selector->addChangeListener(&listener);
    }
    void TearDown() override {
        // Destroyed by hand, as the fixture's members would otherwise outlive what
        // ViewTest::TearDown takes down.
        selector.reset();
        ViewTest::TearDown();
    }

    // Throws if no button has this text, so that a missing button fails the test with its name
    // instead of giving a null pointer.
    juce::TextButton& button(const char* text) const {
        for (juce::TextButton* each : children<juce::TextButton>(*selector))
            if (each->getButtonText() == text)
                return *each;
        throw std::runtime_error(text);
    }
    Listener listener;
    std::optional<ColourSelectorWithSwatches> selector;
};

} // namespace

TEST_F(ColourSelector, ShowsAndReadsNumbersInThreeWays) {
    juce::Slider& red = *children<juce::Slider>(*selector)[0];
    // The slider's value runs from 0 to 255 in each mode, and only its text differs: 10 is shown
    // as 10 / 255 = 0.039, rounded to 0.04, and a typed 0.5 is read as 0.5 * 255 = 127.5. What is
    // typed out of range is clipped, so 300 gives 255 and -3 gives 0.
    const struct {
        int mode;
        const char *shown, *typed;
        double read;
    } cases[] = {
        {JColourSelector::bytes, "10", "300", 255},
        {JColourSelector::bytes, "10", "-3", 0},
        {JColourSelector::fractions, "0.04", "0.5", 127.5},
        {JColourSelector::fractions, "0.04", "2", 255},
        {JColourSelector::fractions, "0.04", "-1", 0},
        {JColourSelector::hexadecimal, "A", "ff", 255},
        {JColourSelector::hexadecimal, "A", "1F", 31},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::to_string(c.mode) + " " + c.typed);
        selector->setDisplayMode(c.mode);
        EXPECT_EQ(red.getTextFromValue(10), c.shown);
        EXPECT_EQ(red.getValueFromText(c.typed), c.read);
        EXPECT_EQ(JColourSelector(31, 4, 7).getDisplayMode(), c.mode); // the next one, too
    }
}

TEST_F(ColourSelector, TellsOfRealChangesOnly) {
    // Only the first call counts: the second sets the same red, whose hue is 0 already. The count
    // is read without running the message loop, so listeners have to be called before the setter
    // returns.
    selector->setCurrentColour(juce::Colours::red);
    selector->setCurrentColour(juce::Colours::red);
    selector->setHue(0);
    EXPECT_EQ(listener.count, 1);
    // With true as second argument the colour changes and nobody is told.
    selector->setCurrentColour(juce::Colours::blue, true);
    EXPECT_EQ(listener.count, 1);
    // Blue turned to a hue of 1/3 is pure green, the second change. Then a saturation of 2 is
    // clipped to 1 and the brightness halved, which gives green 128 and the third change.
    selector->setHue(1.0f / 3);
    selector->setSV(2, 0.5f);
    EXPECT_EQ(listener.count, 3);
    EXPECT_EQ(selector->getCurrentColour(), juce::Colour(0, 128, 0));
    // Moving alpha to 0 must keep the green: the colour becomes 00008000, not an empty 0.
    children<juce::Slider>(*selector)[3]->setValue(0, juce::sendNotificationSync);
    EXPECT_EQ(selector->getCurrentColour(), juce::Colour((juce::uint32)0x00008000));

    // 30 lacks the lowest bit of the fixture's 31. Such a selector has no transparency, so the
    // alpha of 0.2 is dropped and plain red comes out.
    JColourSelector opaque(30, 4, 7);
    opaque.setCurrentColour(juce::Colours::red.withAlpha(0.2f));
    EXPECT_EQ(opaque.getCurrentColour(), juce::Colours::red);
}

TEST_F(ColourSelector, KeepsOneModeOnAndStoresIntoOneSwatch) {
    selector->setCurrentColour(juce::Colours::red);
    // When nothing is being stored, useSwatch takes the colour of the swatch, here white.
    selector->useSwatch(1);
    EXPECT_EQ(selector->getCurrentColour(), juce::Colours::white);
    const auto press = [&](const char* name) { button(name).triggerClick(); };
    press("hex");
    press("0-255");
    press("0-255"); // stays
    press("store");
    // The presses were only posted, so none of them has had an effect until the messages are
    // handled.
    handle_messages(50);
    EXPECT_TRUE(button("0-255").getToggleState());
    EXPECT_FALSE(button("hex").getToggleState() || button("0-1").getToggleState());
    EXPECT_TRUE(selector->isStoring());
    selector->setCurrentColour(juce::Colours::lime);
    // While storing, the same call works the other way: it puts the current lime into the swatch,
    // then ends storing and releases the button.
    selector->useSwatch(1);
    EXPECT_FALSE(selector->isStoring() || button("store").getToggleState());
    EXPECT_EQ(selector->getSwatchColour(1), juce::Colours::lime);
    const _jrgba white{1, 1, 1, 1};
    swatches_set(1, &white);
}

TEST_F(ColourSelector, SharesItsSwatchesWithAllOthers) {
    ColourSelectorWithSwatches other(31, 4, 7);
    const ListWindow window(other, 300, 500);
    // The result is dropped on purpose. This takes up the painting due to the new window, so that
    // the later call can only report what the changed swatch has caused.
    repainted(other);
    // A copy, because swatches_get returns a pointer, through which the old colour couldn't be had
    // after the change.
    const _jrgba before = *swatches_get(3);
    selector->setSwatchColour(3, juce::Colours::lime);
    EXPECT_EQ(other.getSwatchColour(3), juce::Colours::lime);
    EXPECT_NE(repainted(other), "");
    swatches_set(3, &before);
}

TEST_F(ColourSelector, ReadsFilesOfAnyNumberOfSwatches) {
    // Writes count swatches that differ only in alpha, which is the place divided by 100. Swatch 9
    // is thus known by 0.09 and swatch 55 by 0.55.
    const auto file = [](int count) {
        std::string text = R"({"swatches": [)";
        for (int i = 0; i < count; ++i)
            text += (i ? ", " : "") + std::string(R"({"color": [0.5, 0.25, 0, )") +
                    std::to_string(i / 100.0) + "]}";
        return text + "]}";
    };
    swatches_init();
    // The untouched swatches are compared with a stored text, and the same file serves below to
    // bring them back.
    ASSERT_EQ(swatches_write("first", id()), 0);
    expect_stored("tests/ui/colour/swatches.txt", read("first"));
    const _jrgba last = *swatches_get(55);
    write("ten", file(10));
    write("sixty", file(60));
    write("none", R"({"swatches": []})");
    write("other", R"({"colors": []})");
    write("odd", R"({"swatches": [{"color": [1, 1]}, 5, {}]})");
    // A missing file and one without a swatches entry are errors. An empty list is not, nor are
    // entries of the wrong shape, such as a colour of two numbers, a bare 5 or an empty
    // dictionary.
    EXPECT_EQ(swatches_read("missing", id()), -1);
    EXPECT_EQ(swatches_read("other", id()), -1);
    EXPECT_EQ(swatches_read("none", id()), 0);
    EXPECT_EQ(swatches_read("odd", id()), 0);
    EXPECT_EQ(swatches_get(0)->red, 0); // black, as at first
    // A short file sets only as many swatches as it has: place 9 is replaced, while place 55 keeps
    // its alpha.
    EXPECT_EQ(swatches_read("ten", id()), 0);
    EXPECT_EQ(swatches_get(9)->alpha, 0.09);
    EXPECT_EQ(swatches_get(55)->alpha, last.alpha);
    EXPECT_EQ(swatches_read("sixty", id()), 0);
    EXPECT_EQ(swatches_get(55)->alpha, 0.55);
    EXPECT_EQ(swatches_read("first", id()), 0);
    EXPECT_TRUE(jrgba_compare(swatches_get(55), &last));
    // The comparison is exact, so the value is the one with six decimals: D3 is 211, and 211 / 255
    // = 0.827451.
    EXPECT_EQ(swatches_get(9)->red, 0.827451); // D35D8A
}

TEST_F(ColourSelector, KeepsTheSwatchesOfOtherRunningPrograms) {
    constexpr char file[] = "swatches.zubswatches";
    t_pathid settings = 0;
    ASSERT_EQ(preferences_path(nullptr, 1, &settings), 0);
    swatches_init();
    ASSERT_EQ(swatches_write(file, settings), 0);
    const auto read_all = [&] {
        _dictionary* d = nullptr;
        dictionary_read(file, settings, &d);
        return Owned<_dictionary>(d);
    };
    const auto color = [](const Owned<_dictionary>& d, size_t place) {
        return dictionaries_in(d.get(), "swatches"_sym).at(place);
    };
    const _jrgba before = *swatches_get(3), lime{0, 1, 0, 1}, theirs{1, 0, 1, 1};
    atom atoms[4];
    jrgba_to_atoms((_jrgba*)&theirs, atoms);
    // Plays the other program: it reads the file, changes the swatch at place 5 and writes the
    // whole file back, while the swatches in this process know nothing of it.
    const Owned<_dictionary> other = read_all();
    dictionary_appendatoms(color(other, 5), "color"_sym, 4, atoms);
    dictionary_write(other.get(), file, settings);
    swatches_set(3, &lime);
    // Setting a swatch doesn't write at once. The scheduler's queue runs first, then the qelems,
    // and then the writing thread is waited for; reading earlier could find the old file.
    sched_dequeue();
    sysqelem_dequeue();
    writing_finish();
    const Owned<_dictionary> all = read_all();
    // Both changes must be in the file: place 5 as the other program left it, and place 3 no
    // longer as in its copy, which was read before lime was set.
    EXPECT_EQ(json(color(all, 5)), json(color(other, 5)));
    EXPECT_NE(json(color(all, 3)), json(color(other, 3)));
    swatches_set(3, &before);
    path_deletefile(file, settings);
}

TEST_F(ColourSelector, KeepsSwatchesThoughTheProgramCrashes) {
    constexpr char file[] = "swatches.zubswatches";
    t_pathid settings = 0;
    ASSERT_EQ(preferences_path(nullptr, 1, &settings), 0);
    swatches_init();
    path_deletefile(file, settings);
    const _jrgba before = *swatches_get(3), lime{0, 1, 0, 1};
    swatches_set(3, &lime);
    // swatches_shutdown isn't called, as it wouldn't be in a crash. The file, deleted above, must
    // come back from the change alone.
    sched_dequeue();
    writing_finish();
    EXPECT_TRUE(path_exists(settings, file));
    swatches_set(3, &before);
}

// Static because the dialog functions below are plain function pointers, for which a lambda can't
// capture the folder.
static t_pathid s_swatchfolder;

TEST_F(ColourSelector, KeepsSwatchesInFiles) {
    ListWindow window(*selector, 300, 500);
    std::vector<juce::Component*> shown;
    // Swatches are told from the other children by their height of 18 and by not being buttons.
    for (juce::Component* const child : selector->getChildren())
        if (child->getHeight() == 18 && !dynamic_cast<juce::Button*>(child))
            shown.push_back(child);
    ASSERT_GT(shown.size(), 8u);
    s_swatchfolder = id();
    const KeptDesktop desktop;
    // Answers in place of the dialogs for saving and opening. Both name the same file in the
    // test's folder, so load reads what save has written.
    g_desktop.savefile = [](char* name, short* path, uint32_t*, const uint32_t*, long, short,
                            const char*, const char*, const char*, long) -> long {
        strcpy(name, "sea.zubswatches");
        *path = s_swatchfolder;
        return 0;
    };
    g_desktop.getfile = [](char* name, short* path, uint32_t*, const uint32_t*, long, short,
                           const char*, const char*) -> long {
        strcpy(name, "sea.zubswatches");
        *path = s_swatchfolder;
        return 0;
    };
    const _jrgba before = *swatches_get(3);
    const auto press = [&](const char* name) {
        button(name).triggerClick();
        handle_messages(50);
    };
    const auto click_swatch = [&](size_t index) {
        const juce::Point<int> place = shown[index]->getBounds().getCentre();
        window.click(place.x, place.y);
    };
    const auto store = [&](juce::Colour colour) {
        selector->setCurrentColour(colour);
        press("store");
        click_swatch(3);
        EXPECT_EQ(selector->getSwatchColour(3), colour);
    };
    // Lime goes into the file, then blue replaces it in memory only, so finding lime again after
    // load proves that it came from the file.
    store(juce::Colours::lime);
    press("save");
    store(juce::Colours::blue);
    press("load");
    EXPECT_EQ(selector->getSwatchColour(3), juce::Colours::lime);
    // Store isn't pressed this time, so the click takes the swatch's colour and the current blue
    // gives way to lime.
    click_swatch(3);
    EXPECT_EQ(selector->getCurrentColour(), juce::Colours::lime);
    swatches_set(3, &before);
}

// Onto a box, or into a patcher.
TEST_F(ColourSelector, LetsItsColourBeDragged) {
    if (!runs_on_display())
        return;
    ListWindow window(*selector, 300, 500);
    const auto spaces = children<JColourSpaceView>(*selector);
    ASSERT_EQ(spaces.size(), 1u);
    EXPECT_EQ(spaces[0]->getMouseCursor(), juce::MouseCursor::CrosshairCursor);
    selector->setCurrentColour(juce::Colour(0x80ff8000));
    window.press(150, 20);
    // A second press elsewhere, with no release between, is the movement that starts the drag.
    window.press(170, 60);
    ASSERT_TRUE(window.window.isDragAndDropActive());
    // The parts of 80ff8000 are passed as red, green, blue, alpha: ff is 1, each 80 is 128 / 255,
    // and 00 is 0.
    EXPECT_EQ(window.window.getCurrentDragDescription().toString(),
              jdrag_color_tostring("color"_sym, 1, 128 / 255., 0, 128 / 255.));
    std::string dragged;
    const juce::Desktop& desktop = juce::Desktop::getInstance();
    // Gathers each desktop window except the test's own, so the comparison also fails if there is
    // more than one drag picture or none.
    for (int i = 0; i < desktop.getNumComponents(); ++i)
        if (juce::Component& picture = *desktop.getComponent(i); &picture != &window.window)
            dragged += picture.getBounds().toString().toStdString() + " " +
                       picture.createComponentSnapshot(picture.getLocalBounds())
                           .getPixelAt(5, 5)
                           .toString()
                           .toStdString();
    // The mouse is at 170, 60 and the picture is 16 wide and high, so its corner is at 154, 44.
    EXPECT_EQ(dragged, "154 44 16 16 fffec58c"); // it ends at the mouse, and shines through
    window.release(170, 60);
    EXPECT_TRUE(wait_until([&] { return !window.window.isDragAndDropActive(); }));
    selector->setCurrentColour(juce::Colours::red);
}

using ColourSwatches = ViewTest;

// Also those of the file that earlier versions wrote.
TEST_F(ColourSwatches, AreKeptFromOneStartToTheNext) {
    if (!runs_on_display())
        return;
    constexpr char file[] = "swatches.zubswatches", old[] = "swatches.zubpref";
    t_pathid settings = 0;
    char place[PATH_NAME_SIZE] = "";
    ASSERT_EQ(preferences_path(nullptr, 1, &settings), 0);
    ASSERT_EQ(path_toabsolutesystempath(settings, nullptr, place), 0);
    // With the newer file gone, swatches_init can find these colours only in the old one.
    path_deletefile(file, settings);
    std::ofstream(std::string(place) + "/" + old)
        << R"({"swatches": [{"color": [0.5, 0.25, 0, 1]}]})";
    swatches_init();
    EXPECT_EQ(swatches_get(0)->green, 0.25);
    // Reading clips a place to the nearest end, whereas setting one past the end, as below,
    // changes nothing and so causes no file.
    EXPECT_EQ(swatches_get(-3), swatches_get(0));
    EXPECT_EQ(swatches_get(99), swatches_get(SWATCH_COUNT - 1));
    swatches_shutdown();
    EXPECT_FALSE(path_exists(settings, file)) << "nobody has changed any";
    const _jrgba lime{0, 1, 0, 1};
    swatches_set(SWATCH_COUNT, &lime); // there is none
    swatches_shutdown();
    EXPECT_FALSE(path_exists(settings, file));
    swatches_set(SWATCH_COUNT - 1, &lime);
    swatches_shutdown();
    EXPECT_TRUE(path_exists(settings, file));
    // Both files go, or a later swatches_init would start from these swatches.
    path_deletefile(file, settings);
    path_deletefile(old, settings);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

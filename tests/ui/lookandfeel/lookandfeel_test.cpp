// Every widget in every theme: text has to stand out from what lies under it, whatever the state.
#include "files/paths/pathobject.h"
#include "kernel/object/symbol_literal.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/view.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "ui/lookandfeel/floating.h"
#include "zub/jcolor.h"

#include <cmath>
#include <filesystem>
#include <functional>
#include <map>

namespace {

// Loads a theme into look and paints widgets with it into images, on the window background of that
// theme. load has to come before picture, or the colours are not those of the theme.
class Look : public ViewTest {
protected:
    void load(const char* theme) {
        // Relative to the working directory, so the tests have to run from the folder that holds
        // resources.
        const auto folder = std::filesystem::absolute("resources/interfaces/themes").string();
        ASSERT_EQ(jcolor_loadtheme(theme, pathid_fromdiskpath(folder), 0), 0);
        look.updateColours();
        // Read after updateColours, which brings the look up to date with the theme just loaded.
        background = look.getCurrentColourScheme().getUIColour(
            juce::LookAndFeel_V4::ColourScheme::windowBackground);
    }

    juce::Image picture(int width, int height, const std::function<void(juce::Graphics&)>& draw) {
        const juce::Image image(juce::Image::RGB, width, height, true);
        juce::Graphics g(image);
        // Widgets that leave parts unpainted are seen on the window colour, not on the black of a
        // new image.
        g.fillAll(background);
        draw(g);
        return image;
    }
    juce::Image picture(juce::Component& widget, int width, int height) {
        // The look comes before the size, so that a layout done on resizing already goes by its
        // fonts and measures.
        widget.setLookAndFeel(&look);
        widget.setSize(width, height);
        ZubLookAndFeel::updateTexts(widget);
        const juce::Image image = picture(
            width, height, [&](juce::Graphics& g) { widget.paintEntireComponent(g, true); });
        // The widget must not keep a pointer to the look beyond this call. The next theme sets it
        // again.
        widget.setLookAndFeel(nullptr);
        return image;
    }

    ZubLookAndFeel look;
    juce::Colour background;
};

// Relative luminance as in the WCAG contrast formula, from 0 for black to 1 for white.
double luminance(juce::Colour color) {
    // Undoes the sRGB curve, as light adds up only in linear values: 0.5 becomes about 0.214.
    const auto linear = [](double part) {
        return part <= 0.03928 ? part / 12.92 : std::pow((part + 0.055) / 1.055, 2.4);
    };
    return 0.2126 * linear(color.getFloatRed()) + 0.7152 * linear(color.getFloatGreen()) +
           0.0722 * linear(color.getFloatBlue());
}

// Between the commonest colour there and the one that differs most from it.
double contrast(const juce::Image& image, juce::Rectangle<int> area) {
    std::map<juce::uint32, int> counts;
    for (int y = area.getY(); y < area.getBottom(); ++y)
        for (int x = area.getX(); x < area.getRight(); ++x)
            ++counts[image.getPixelAt(x, y).getARGB()];
    // Text covers fewer pixels than what lies under it, so the commonest colour counts as the
    // ground. The area has to be tight enough to hold text, and wide enough for the ground to
    // prevail.
    const auto ground = std::max_element(counts.begin(), counts.end(),
                                         [](auto& a, auto& b) { return a.second < b.second; });
    const double below = luminance(juce::Colour(ground->first));
    double best = 1;
    for (const auto& [color, count] : counts) {
        const double ink = luminance(juce::Colour(color));
        // The lighter one goes on top, so the ratio is at least 1: black and white give 1.05 /
        // 0.05 = 21, an area of one colour gives 1. Smoothed edges lie between ink and ground and
        // so don't lower the result.
        best = std::max(best, (std::max(ink, below) + 0.05) / (std::min(ink, below) + 0.05));
    }
    return best;
}

} // namespace

// Builds each widget once, then paints them all in both themes and measures the contrast in the
// part of each picture where its text or mark is.
TEST_F(Look, KeepsTextReadable) {
    using juce::PopupMenu;
    PopupMenu::Item plain("Paste Replace"), off("Paste Replace"), ticked("Snap");
    // JUCE keeps 0 for "nothing chosen", so a real item needs another number.
    plain.itemID = off.itemID = ticked.itemID = 1;
    plain.shortcutKeyDescription = off.shortcutKeyDescription = "Ctrl+Alt+V";
    off.isEnabled = false;
    ticked.isTicked = true;
    const auto item = [&](const PopupMenu::Item& item, bool highlighted) {
        // highlighted is a parameter that is gone when the painter runs, so it is copied. The item
        // is only referred to and has to live as long as the table below.
        return [&, highlighted](juce::Graphics& g) {
            look.drawPopupMenuBackgroundWithOptions(g, 220, 24, {});
            look.drawPopupMenuItemWithOptions(g, {0, 0, 220, 24}, highlighted, item, {});
        };
    };

    juce::TextButton button("Cancel"), standard("Save"), disabled("Save");
    // The Return key is what sets "button-default" apart from "button" in the table.
    standard.addShortcut(juce::KeyPress(juce::KeyPress::returnKey));
    disabled.setEnabled(false);
    juce::ToggleButton tick("Include in Presentation");
    tick.setToggleState(true, juce::dontSendNotification);
    juce::ComboBox choice;
    choice.addItem("regular", 1);
    choice.setSelectedId(1);
    juce::TextEditor field;
    field.setText("softener");
    // The bar keeps a reference to this variable, so it has to be declared first and outlive the
    // bar.
    double share = 0.4;
    juce::ProgressBar progress(share);
    juce::Slider slider(juce::Slider::LinearHorizontal, juce::Slider::NoTextBox);
    // On the slider's default range of 0 to 10 this leaves track on both sides of the thumb.
    slider.setValue(4);
    juce::TableHeaderComponent header;
    header.addColumn("Name", 1, 120);
    header.addColumn("Value", 2, 100);
    header.setSortColumnId(1, true);
    juce::TabbedButtonBar tabs(juce::TabbedButtonBar::TabsAtTop);
    for (const char* name : {"Basic", "Layout", "All"})
        tabs.addTab(name, background, -1);

    // The thread is never started, as no folder is read: the list is only there because
    // drawFileBrowserRow asks for one. Each of the three refers to the one before, so the order
    // matters.
    juce::TimeSliceThread reader("files");
    juce::DirectoryContentsList folder(nullptr, reader);
    juce::FileListComponent files(folder);

    // text is the area to measure, in pixels of the picture. least is the lowest ratio allowed:
    // 4.5 is what WCAG asks for normal text, and the entries for disabled widgets and for shapes
    // without text set a lower one.
    const struct {
        const char* name;
        std::function<juce::Image()> paint;
        juce::Rectangle<int> text;
        double least = 4.5;
    } widgets[] = {
        {"item", [&] { return picture(220, 24, item(plain, false)); }, {24, 4, 90, 16}},
        {"item-shortcut", [&] { return picture(220, 24, item(plain, false)); }, {140, 4, 72, 16}},
        {"item-highlighted", [&] { return picture(220, 24, item(plain, true)); }, {24, 4, 90, 16}},
        {"item-disabled", [&] { return picture(220, 24, item(off, true)); }, {24, 4, 90, 16}, 2.5},
        {"item-ticked", [&] { return picture(220, 24, item(ticked, false)); }, {4, 4, 18, 16}},
        {"menu-header",
         [&] {
             return picture(220, 22, [&](juce::Graphics& g) {
                 look.drawPopupMenuSectionHeaderWithOptions(g, {0, 0, 220, 22}, "Colors", {});
             });
         },
         {10, 2, 60, 18}},
        {"button", [&] { return picture(button, 80, 28); }, {14, 6, 52, 16}},
        {"button-default", [&] { return picture(standard, 80, 28); }, {14, 6, 52, 16}},
        {"button-disabled", [&] { return picture(disabled, 80, 28); }, {14, 6, 52, 16}, 2},
        {"tickbox", [&] { return picture(tick, 180, 24); }, {22, 4, 140, 16}},
        {"tickbox-tick", [&] { return picture(tick, 180, 24); }, {7, 9, 5, 5}},
        {"choice", [&] { return picture(choice, 120, 24); }, {6, 4, 60, 16}},
        {"field", [&] { return picture(field, 120, 24); }, {4, 4, 60, 16}},
        {"progress", [&] { return picture(progress, 120, 12); }, {0, 0, 120, 12}, 3},
        {"slider", [&] { return picture(slider, 120, 24); }, {0, 0, 120, 24}, 3},
        {"table", [&] { return picture(header, 220, 24); }, {4, 4, 60, 16}},
        {"tabs", [&] { return picture(tabs, 240, 26); }, {4, 4, 60, 16}},
        {"file",
         [&] {
             return picture(560, 22, [&](juce::Graphics& g) {
                 // Only the right end of the row is measured, from x = 440 to 552 of 560.
                 look.drawFileBrowserRow(g, 560, 22, {}, "steps.zubpat", nullptr, "9.1 KB",
                                         "27 Dec '26 00:15", false, false, 0, files);
             });
         },
         {440, 2, 112, 18}},
        {"tooltip",
         [&] {
             return picture(
                 200, 26, [&](juce::Graphics& g) { look.drawTooltip(g, "Outlet: int", 200, 26); });
         },
         {50, 4, 100, 18}},
    };
    for (const char* theme : {"default.zubtheme", "light.zubtheme"}) {
        // The painters refer to the look, so the same table shows the new theme once it is loaded.
        load(theme);
        for (const auto& widget : widgets) {
            const juce::Image image = widget.paint();
            save(image, (std::string(widget.name) + "-" + theme + ".png").c_str());
            // Doesn't stop at a failure, so one run names every widget and theme that falls short.
            EXPECT_GE(contrast(image, widget.text), widget.least) << widget.name << " in " << theme;
        }
    }
    // The loop ends with the light theme, which would otherwise stay loaded for whatever runs
    // next.
    load("default.zubtheme");
}

// What is painted again, in whatever parts, looks as it did.
TEST_F(Look, GivesWhatFloatsAShadowWhereWindowsMayBeTransparent) {
    if (!runs_on_display())
        return;
    const juce::Rectangle<int> all(0, 0, 240, 200), panel(60, 60, 120, 80);
    const juce::Colour fill = juce::Colours::orange;
    // Paints on a transparent image, clipped to part as in a partial repaint, so that the alpha
    // read later comes from paint_floating alone.
    const auto paint = [&](juce::Rectangle<int> part) {
        const juce::Image image(juce::Image::ARGB, all.getWidth(), all.getHeight(), true);
        juce::Graphics g(image);
        g.reduceClipRegion(part);
        paint_floating(g, panel, fill);
        return image;
    };
    // Without transparent windows there is no room for a shadow, and the fill has to reach even
    // the corner at 0, 0, well outside the panel.
    EXPECT_EQ(get_roomforshadow(), 0);
    const juce::Image flat = paint(all);
    for (const juce::Point<int> each : {all.getPosition(), panel.getCentre()})
        EXPECT_EQ(flat.getPixelAt(each.x, each.y), fill) << each.toString();

    // Has to stay alive to the end of the test: everything below counts on windows that may be
    // transparent.
    const Compositing compositing;
    const int room = get_roomforshadow();
    ASSERT_GT(room, 0);
    const juce::Image whole = paint(all);
    const auto seen = [&](int x, int y) { return (int)whole.getPixelAt(x, y).getAlpha(); };
    EXPECT_EQ(whole.getPixelAt(panel.getCentreX(), panel.getCentreY()), fill);
    // beside lies 2 pixels outside the panel, where the shadow has to show. around lies one pixel
    // beyond the room for it, where nothing may be painted: with a room of 20 its left edge is at
    // 60 - 21 = 39.
    const juce::Rectangle<int> beside = panel.expanded(2), around = panel.expanded(room + 1);
    for (const bool near : {true, false}) {
        const juce::Rectangle<int>& edge = near ? beside : around;
        for (const juce::Point<int> each : {juce::Point<int>(edge.getX(), edge.getCentreY()),
                                            {edge.getRight(), edge.getCentreY()},
                                            {edge.getCentreX(), edge.getY()},
                                            {edge.getCentreX(), edge.getBottom()}}) {
            EXPECT_EQ(seen(each.x, each.y) > 0, near) << each.toString();
            // Even next to the panel the shadow has to let something through.
            EXPECT_LT(seen(each.x, each.y), 255) << each.toString();
        }
    }
    // The parts lie inside the panel, around it with some shadow, half beside it, below it, and
    // across it up to x = 100. The one below runs from y = 180 past the image's end at 200, where
    // both images read as transparent and so agree.
    for (const juce::Rectangle<int> part :
         {panel.reduced(8), panel.expanded(10), panel.translated(30, 0), panel.translated(0, 120),
          all.withWidth(100)}) {
        const juce::Image again = paint(part);
        int others = 0;
        for (int x = part.getX(); x < part.getRight(); ++x)
            for (int y = part.getY(); y < part.getBottom(); ++y)
                others += again.getPixelAt(x, y) != whole.getPixelAt(x, y);
        EXPECT_EQ(others, 0) << part.toString();
    }
}

TEST_F(Look, GivesTheSizeOfTextByTheHeightOfItsLines) {
    const juce::Font font = interface_font(15);
    // The numbers below hold for this typeface only, so another one ends the test here.
    ASSERT_EQ(font.getTypefacePtr()->getName(), "Lato");
    // The 15 is the height of a line, not the size in points: for Lato that is 15 / 1.2 = 12.5.
    EXPECT_FLOAT_EQ(font.getHeightInPoints(), 12.5f);
    EXPECT_GT(font.getAscent(), 12.3f); // room for accents on capitals
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// How the framework's widgets are drawn, and how much room they ask for, in each of their states.
#include "files/paths/pathobject.h"
#include "tests/support/stored.h"
#include "tests/ui/support/OffscreenPeer.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/interface.h"
#include "tests/ui/support/shown.h"
#include "ui/lookandfeel/floating.h"

#include <utility>

namespace {

using Widgets = ShownTest;

// The rows and section headers drawn below are handed this one font, so their text doesn't depend
// on what the look would pick for itself.
const juce::Font font = juce::Font("Lato", "Regular", 14);
// Each pair is "mouse over" and "pressed". Pressed without over isn't listed, as a press goes with
// the mouse being there.
const std::pair<bool, bool> mouse[] = {{false, false}, {true, false}, {true, true}};
// Pressed is asked first because {true, true} has both set and would otherwise be named as merely
// under the mouse. At rest nothing is added, so the picture keeps its bare name.
std::string state(std::pair<bool, bool> mouse) {
    return mouse.second ? " pressed" : mouse.first ? " under the mouse" : "";
}

// The temporary Graphics ends with its statement, so the fill is done before the image is handed
// out. The image has no alpha: its whole square is covered, and two sizes can be told apart in a
// picture.
juce::Image icon(int size) {
    const juce::Image image(juce::Image::RGB, size, size, true);
    juce::Graphics(image).fillAll(juce::Colours::orange);
    return image;
}

} // namespace

// For both themes this notes the colours, the shadow and a text field, then once the sizes and
// fonts. The result is held against one stored text.
TEST_F(Widgets, HaveTheirColors) {
    // A text keeps the colour that it was typed in, until it is told.
    juce::Component around;
    juce::TextEditor field;
    around.addAndMakeVisible(field);
    around.setSize(100, 20);
    field.setSize(100, 20);
    // The text goes in once, before any theme of the loop is loaded. In both passes it is
    // therefore older than the theme, and its colour in the picture depends on updateTexts()
    // below.
    field.setText("typed");
    for (const char* const theme : {"default.zubtheme", "light.zubtheme"}) {
        load_theme(theme);
        look->updateColours();
        note(theme);
        // The end is exclusive, so 0x10000 or 65536 numbers are tried. Numbers without a colour
        // are left out first, because findColour() of the framework asserts on them and answers
        // black, which would look like a real entry.
        constexpr int first = 0x1000000, last = 0x1010000; // of the framework's numbers
        for (int id = first; id < last; ++id)
            if (look->isColourSpecified(id))
                note("  " + juce::String::toHexString(id).toStdString() + " " +
                     look->findColour(id).toString().toStdString());
        const juce::DropShadow shadow = ZubLookAndFeel::getShadow();
        note("  shadow " + shadow.colour.toString().toStdString() + " " +
             std::to_string(shadow.radius) + " " + shadow.offset.toString().toStdString());
        ZubLookAndFeel::updateTexts(around);
        show("  field", around);
    }
    // What else the framework asks for.
    juce::TextButton button("OK");
    juce::Slider slider;
    juce::ComboBox box;
    juce::ScrollBar bar(true);
    // The loop has ended with the light theme, so the sizes and fonts from here on are asked while
    // that one is loaded.
    const std::pair<const char*, int> sizes[] = {
        {"menu border", look->getPopupMenuBorderSizeWithOptions({})},
        {"menu bar", look->getDefaultMenuBarHeight()},
        {"scroll bar", look->getDefaultScrollbarWidth()},
        {"shortest thumb", look->getMinimumScrollbarThumbSize(bar)},
        {"overlap of tabs", look->getTabButtonOverlap(26)},
        {"slider thumb", look->getSliderThumbRadius(slider)},
        {"button of an alert", look->getAlertWindowButtonHeight()},
    };
    // The inner brackets matter: name is a plain pointer, and adding ": " to it directly would be
    // adding two pointers. With the brackets the right side is a std::string already.
    for (const auto& [name, size] : sizes)
        note(name + (": " + std::to_string(size)));
    // "others" is a font that names no typeface, so it tells what the framework falls back on when
    // a widget doesn't choose.
    const std::pair<const char*, juce::Font> fonts[] = {
        {"buttons", look->getTextButtonFont(button, 28)},
        {"choices", look->getComboBoxFont(box)},
        {"menus", look->getPopupMenuFont()},
        {"titles", look->getAlertWindowTitleFont()},
        {"messages", look->getAlertWindowMessageFont()},
        {"alerts", look->getAlertWindowFont()},
        {"others", juce::Font(14)},
    };
    // The name is read from the typeface that was found, not from the font, which would only
    // repeat what was asked for. Heights lose their fraction: 14.5 would be noted as 14.
    for (const auto& [name, font] : fonts)
        note(name + (": " + font.getTypefacePtr()->getName().toStdString() + " " +
                     font.getTypefaceStyle().toStdString() + " " +
                     std::to_string((int)font.getHeight())));
    note("other scripts: " + juce::Font::getFallbackFontName().toStdString());
    note("no such colour " + interface_color(gensym("no such colour")).toString().toStdString());
    // The light theme is still loaded here. The default one is put back so that whatever runs next
    // doesn't start with the wrong colours.
    load_theme("default.zubtheme");
    expect_stored("tests/ui/lookandfeel/colors.txt", all);
}

// Rows, headers, scroll bars, tables, files and tabs are mostly drawn by calling the look
// directly, which allows states that a real widget reaches only with a mouse.
TEST_F(Widgets, InLists) {
    for (const bool active : {true, false})
        show(active ? "bar" : "bar of another window", 200, 30,
             [&](auto& g) { look->paintBarBackground(g, 200, 30, false, active); });
    // none is a null image. A second icon can thus be missing in two ways, as no pointer at all or
    // as a pointer to a null image, and the rows below cover both.
    const juce::Image first = icon(12), second = icon(10), none;
    // The rows hold a reference and a pointer to the images above instead of copies, so those
    // images have to be declared first and outlive the table.
    const struct {
        const char* name;
        int width;
        const juce::Image &icon, *second;
        const char* detail;
        bool dash;
    } rows[] = {
        {"plain row", 300, none, nullptr, "", true},
        {"row", 300, first, nullptr, "detail", true},
        {"row without a dash", 300, first, &none, "detail", false},
        {"row with two icons", 300, first, &second, "detail", true},
        {"no room for text", 54, first, &second, "detail", true},
        {"no room for the detail", 80, first, &second, "detail", true},
    };
    for (const auto& row : rows)
        show(row.name, row.width, 20, [&](auto& g) {
            // A colour is set before the row is painted, as a caller might leave it. Green in the
            // picture then marks the parts that are drawn without a colour of their own.
            g.setColour(juce::Colours::green);
            look->paintRowItem(g, row.width, 20, false, false, font, row.icon, row.second, "name",
                               row.detail, row.dash);
        });
    // An open header can lack its toggle in two ways, by shows being false or by an empty text,
    // and both are drawn. Headers that give no width are 200 wide; only the narrow one says 100.
    const struct {
        const char* name;
        bool selected, triangle, open;
        const char* toggle;
        bool shows;
        int width = 200;
    } headers[] = {
        {"header", false, false, false, "Show More", true},
        {"selected header", true, true, false, "Show More", true},
        {"open header", false, true, true, "Show More", true},
        {"open header without a toggle", false, true, true, "Show More", false},
        {"open header with an empty toggle", false, true, true, "", true},
        {"narrow header", false, true, true, "Show More", true, 100},
    };
    for (const auto& each : headers)
        show(each.name, each.width, 22, [&](auto& g) {
            look->paintSectionHeader(g, each.width, 22, each.selected, "Colors", each.triangle,
                                     each.open, font, each.toggle, each.shows);
        });

    // This bar is never shown itself. It is what the look wants as an argument, while place,
    // direction and thumb come from the numbers in the calls.
    juce::ScrollBar bar(true);
    for (const bool vertical : {true, false})
        for (const auto& m : mouse)
            show((vertical ? "scroll bar" : "flat scroll bar") + state(m), 100, 100, [&](auto& g) {
                // The area starts at 2, 3 and not at the corner, so a drawing that ignored its
                // origin would come out differently. Being 100 long, it runs over the edge of the
                // picture and is cut there.
                look->drawScrollbar(g, bar, 2, 3, vertical ? 10 : 100, vertical ? 100 : 10,
                                    vertical, 20, 30, m.first, m.second);
            });
    // A thumb of size 0 is what the framework passes when the track is too short to hold one, so
    // the look must cope with it.
    show("scroll bar without a thumb", 10, 100,
         [&](auto& g) { look->drawScrollbar(g, bar, 0, 0, 10, 100, true, 20, 0, false, false); });

    // The columns take 120 + 100 + 60 = 280 of the 300 pixels. The last 20 show how the header
    // looks where there is no column.
    juce::TableHeaderComponent table;
    table.addColumn("Name", 1, 120);
    table.addColumn("Value", 2, 100);
    table.addColumn("Unit", 3, 60);
    table.setSize(300, 24);
    show("table", table);
    // The mouse and the sorting are independent, so each of the three mouse states is drawn
    // unsorted, forwards and backwards. The flag's number goes into the name of the picture.
    for (const auto& m : mouse)
        for (const int flags : {0, (int)juce::TableHeaderComponent::sortedForwards,
                                (int)juce::TableHeaderComponent::sortedBackwards})
            show("column sorted " + std::to_string(flags) + state(m), 100, 24, [&](auto& g) {
                look->drawTableHeaderColumn(g, table, "Name", 1, 100, 24, m.first, m.second, flags);
            });

    // The thread isn't started and the list has no folder, so no disk is read: the rows get their
    // texts from the call. Each of the three refers to the one before it, hence this order.
    juce::TimeSliceThread reader("files");
    juce::DirectoryContentsList folder(nullptr, reader);
    juce::FileListComponent files(folder);
    // The framework's own look adds size and date to a file's row only when it is wider than 450,
    // so these two widths lie on either side of that limit.
    for (const int width : {450, 451})
        for (const bool isFolder : {true, false})
            for (const bool selected : {true, false})
                show(std::string(selected ? "selected " : "") + (isFolder ? "folder " : "file ") +
                         std::to_string(width),
                     width, 22, [&](auto& g) {
                         look->drawFileBrowserRow(g, width, 22, {}, "steps.zubpat", nullptr, "9 KB",
                                                  "27 Dec '26 00:15", isFolder, selected, 0, files);
                     });

    for (const auto side : {juce::TabbedButtonBar::TabsAtTop, juce::TabbedButtonBar::TabsAtLeft}) {
        juce::TabbedButtonBar tabs(side);
        for (const char* const name : {" Basic ", "Layout", "Gone"})
            tabs.addTab(name, juce::Colours::black, -1);
        // Index 2 is "Gone". It exists only after the loop has added all three tabs; before that
        // the framework would answer with a null pointer.
        tabs.getTabButton(2)->setEnabled(false);
        tabs.setSize(side == juce::TabbedButtonBar::TabsAtTop ? 240 : 26, 240);
        show(tabs.isVertical() ? "tabs at the left" : "tabs", tabs);
        for (const auto& m : mouse)
            for (int i = 0; i < 3; ++i)
                show("tab " + std::to_string(i) + state(m), 240, 240, [&](auto& g) {
                    look->drawTabButton(*tabs.getTabButton(i), g, m.first, m.second);
                });
        // Tab 0 is the one with blanks around its name, so the noted width also tells whether they
        // count.
        note("width " + std::to_string(look->getTabButtonBestWidth(*tabs.getTabButton(0), 26)));
    }
    expect_stored("tests/ui/lookandfeel/lists.txt", all);
}

// Menu items are drawn from items built by hand, without opening a menu, so no window or mouse is
// needed.
TEST_F(Widgets, InMenus) {
    const juce::PopupMenu::Options options;
    // The number is the standard height of an item. In the framework's own look only a height
    // above zero counts, so 0 and -1 both stand for having none, and 30 for a given one.
    for (const auto& [text, separator, height] :
         std::initializer_list<std::tuple<const char*, bool, int>>{{"Paste Replace", false, 0},
                                                                   {"Paste", false, 30},
                                                                   {"Colors", false, -1},
                                                                   {"", true, 0}}) {
        // Both are filled in by reference. They start at 0 anew for each item, so a size that the
        // look leaves alone is noted as 0 and not as the one before.
        int w = 0, h = 0;
        look->getIdealPopupMenuItemSizeWithOptions(text, separator, height, w, h, options);
        note("'" + std::string(text) + "' " + std::to_string(height) + ": " + std::to_string(w) +
             " " + std::to_string(h));
    }
    show("background", 100, 200,
         [&](auto& g) { look->drawPopupMenuBackgroundWithOptions(g, 100, 200, options); });
    show("header", 100, 20, [&](auto& g) {
        // The area ends at 2 + 96 = 98 and 3 + 17 = 20, within the picture of 100 by 20, so
        // nothing of it is cut off.
        look->drawPopupMenuSectionHeaderWithOptions(g, {2, 3, 96, 17}, "Colors", options);
    });
    juce::PopupMenu more, none;
    more.addItem(1, "one");
    // One way in which an item differs from the plain one. make gets a fresh item with the text
    // "Snap" and the id 1, and changes only what the name tells.
    struct Kind {
        const char* name;
        std::function<void(juce::PopupMenu::Item&)> make;
    };
    const Kind kinds[] = {
        {"item", [](auto&) {}},
        {"separator", [](auto& i) { i.isSeparator = true; }},
        {"disabled", [](auto& i) { i.isEnabled = false; }},
        {"ticked", [](auto& i) { i.isTicked = true; }},
        {"coloured", [](auto& i) { i.colour = juce::Colours::orange; }},
        {"with a key", [](auto& i) { i.shortcutKeyDescription = "ctrl + alt + V"; }},
        {"opens another", [&](auto& i) { i.subMenu = std::make_unique<juce::PopupMenu>(more); }},
        {"opens an empty one",
         [&](auto& i) { i.subMenu = std::make_unique<juce::PopupMenu>(none); }},
        {"opens an empty one, and is no command",
         [&](auto& i) {
             // The framework counts an empty submenu as a submenu only if the item's id is 0; with
             // another id it needs at least one entry. This kind and the one before it cover the
             // two cases.
             i.itemID = 0;
             i.subMenu = std::make_unique<juce::PopupMenu>(none);
         }},
    };
    // Draws the item at rest and highlighted, since the highlight may change the colours of text,
    // tick, key and arrow.
    const auto add = [&](const std::string& name, const juce::PopupMenu::Item& item) {
        for (const bool highlighted : {false, true})
            show(name + (highlighted ? " highlighted" : ""), 220, 24, [&](auto& g) {
                look->drawPopupMenuItemWithOptions(g, {0, 0, 220, 24}, highlighted, item, options);
            });
    };
    for (const Kind& kind : kinds) {
        juce::PopupMenu::Item item("Snap");
        // The id has to be set before make runs, because one of the kinds puts it back to 0.
        item.itemID = 1;
        kind.make(item);
        add(kind.name, item);
    }
    for (const bool enabled : {true, false}) {
        juce::PopupMenu::Item item("Snap");
        item.itemID = 1;
        // The item is ticked and has an image too, so the picture shows how the look settles
        // between the two.
        item.isTicked = true;
        item.isEnabled = enabled;
        // The item takes ownership of its image, so each pass needs a new one. At 24 by 24 it is
        // as high as the whole row, which shows whether it is scaled down to fit.
        auto square = std::make_unique<juce::DrawableRectangle>();
        square->setRectangle(juce::Rectangle<float>(0, 0, 24, 24));
        square->setFill(juce::Colours::orange);
        item.image = std::move(square);
        add(enabled ? "with an icon" : "disabled with an icon", item);
    }

    // Without a model the bar has no menus of its own. The look only needs it as the component
    // that it draws for.
    juce::MenuBarComponent bar(nullptr);
    show("bar", 300, 26, [&](auto& g) { look->drawMenuBarBackground(g, 300, 26, false, bar); });
    for (const bool enabled : {true, false}) {
        bar.setEnabled(enabled);
        // Here the pairs are read as "over" and "open" instead of over and pressed, so an open
        // menu always has the mouse on it.
        for (const auto& [over, open] : mouse)
            show(std::string(enabled ? "in the bar" : "in another bar") + (open ? " open"
                                                                           : over
                                                                               ? " under the mouse"
                                                                               : ""),
                 60, 26, [&](auto& g) {
                     look->drawMenuBarItem(g, 60, 26, 0, "File", over, open, over, bar);
                 });
    }
    note("width " + std::to_string(look->getMenuBarItemWidth(bar, 0, "File")));
    expect_stored("tests/ui/lookandfeel/menus.txt", all);
}

TEST_F(Widgets, InDialogs) {
    Offscreen<juce::Component> window;
    window.setSize(300, 200);
    window.addToDesktop(0);
    window.setVisible(true);
    // The framework gives the keyboard only to a component that is showing in a window. The peer
    // is told that it has the focus, so that the fields below can take it without a real desktop.
    window.peer().focused = true;

    juce::TextButton button("Cancel"), standard("Do All of This and More");
    // The return key makes this the standard button, the one that a dialog presses by itself. The
    // loop draws it in the same states as the plain one, so the two can be compared.
    standard.addShortcut(juce::KeyPress(juce::KeyPress::returnKey));
    for (juce::TextButton* const each : {&button, &standard}) {
        note("width " + std::to_string(look->getTextButtonWidthToFitText(*each, 28)));
        each->setSize(100, 28);
        for (const bool enabled : {true, false}) {
            each->setEnabled(enabled);
            for (const bool on : {true, false}) {
                each->setToggleState(on, juce::dontSendNotification);
                show("text button", *each);
            }
        }
        // The loops above end with the button disabled and its toggle off. It is enabled again so
        // that the mouse states aren't drawn greyed.
        each->setEnabled(true);
        for (const auto& m : mouse)
            show("button" + state(m), 100, 28, [&](auto& g) {
                look->drawButtonBackground(g, *each, juce::Colours::green, m.first, m.second);
            });
    }
    for (const int edge : {juce::Button::ConnectedOnLeft, juce::Button::ConnectedOnRight,
                           juce::Button::ConnectedOnTop, juce::Button::ConnectedOnBottom}) {
        // This replaces the edges set before instead of adding to them, so each picture has
        // exactly one connected side.
        button.setConnectedEdges(edge);
        show("button beside another", button);
    }

    juce::ToggleButton tick("Include in Presentation");
    tick.setSize(180, 24);
    for (const bool enabled : {true, false})
        for (const bool on : {true, false}) {
            tick.setEnabled(enabled);
            tick.setToggleState(on, juce::dontSendNotification);
            show("tick", tick);
        }
    for (const auto& m : mouse)
        show("tick" + state(m), 180, 24,
             [&](auto& g) { look->drawToggleButton(g, tick, m.first, m.second); });

    juce::TextEditor field;
    field.setSize(120, 24);
    window.addAndMakeVisible(field);
    juce::ComboBox choice;
    choice.addItem("regular", 1);
    choice.setSelectedId(1);
    choice.setSize(120, 24);
    choice.setWantsKeyboardFocus(true);
    window.addAndMakeVisible(choice);
    for (juce::Component* const each : {(juce::Component*)&field, (juce::Component*)&choice}) {
        show("field", *each);
        each->grabKeyboardFocus();
        // With true a focused child counts as well, so it doesn't matter whether the widget or a
        // part of it takes the keys. Without this check a lost focus would only show as a picture
        // that differs.
        EXPECT_TRUE(each->hasKeyboardFocus(true));
        show("field with the focus", *each);
        field.setReadOnly(true);
        show("to be read", *each);
        // The focus is given up and the field made writable again before the widget is turned off.
        // The last picture then shows that one state alone, and the next widget starts without a
        // focused neighbour.
        juce::Component::unfocusAllComponents();
        field.setReadOnly(false);
        each->setEnabled(false);
        show("field that is off", *each);
    }
    // The four zeros are the place of the arrow's button, which the look is given but the test
    // leaves empty.
    show("choice that is open", 120, 24,
         [&](auto& g) { look->drawComboBox(g, 120, 24, true, 0, 0, 0, 0, choice); });

    for (const auto style : {juce::Slider::LinearHorizontal, juce::Slider::LinearVertical,
                             juce::Slider::LinearBar, juce::Slider::TwoValueHorizontal})
        for (const bool enabled : {true, false}) {
            juce::Slider slider(style, juce::Slider::NoTextBox);
            slider.setEnabled(enabled);
            slider.setRange(0, 10);
            // A slider with two thumbs takes its values as a pair; the framework asserts if
            // setValue() is used on it. The range comes first because values are limited to it.
            if (slider.isTwoValue())
                slider.setMinAndMaxValues(2, 4);
            else
                slider.setValue(4);
            slider.setSize(120, 90);
            show("slider " + std::to_string(style), slider);
        }
    // The progress bar keeps a reference to share, so share has to be declared before it. It stays
    // 0, as the amount that is drawn comes from the call.
    double share = 0;
    juce::ProgressBar progress(share);
    // Of 120 pixels 0.01 is about one, a sliver narrower than any rounded end, while 0.4 is 48.
    // The two others are an empty and a full bar.
    for (const double done : {0., 0.01, 0.4, 1.})
        show("progress " + std::to_string(done), 120, 20,
             [&](auto& g) { look->drawProgressBar(g, progress, 120, 20, done, ""); });

    // The second text has 18 characters eight times over, 143 after the last blank is trimmed. It
    // is there to be too long for one line.
    const juce::String texts[] = {"Outlet: int",
                                  juce::String::repeatedString("much that is said ", 8).trim()};
    // The screen reaches from 10 to 1010 across and from 20 to 720 down. So 12 and 1005 are next
    // to its sides, 15 is 5 above its top, and 660, 669 and 675 leave 60, 51 and 45 pixels below
    // the mouse.
    const juce::Rectangle<int> screen(10, 20, 1000, 700);
    for (const juce::String& text : texts) {
        for (const juce::Point<int> at : {juce::Point<int>(500, 300),
                                          {500, 660},
                                          {12, 300},
                                          {1005, 300},
                                          {500, 15},
                                          {500, 675},
                                          {500, 669}})
            note("tooltip at " + at.toString().toStdString() + ": " +
                 look->getTooltipBounds(text, at, screen).toString().toStdString());
        show("tooltip", 300, 60, [&](auto& g) { look->drawTooltip(g, text, 300, 60); });
    }
    show("floating", 100, 80, [&](auto& g) {
        paint_floating(g, {0, 0, 100, 80}, juce::Colours::green.withAlpha(0.5f));
    });
    juce::TextLayout header;
    // The lines are broken at 300, the width of the picture, and this has to happen before the
    // layout can be drawn.
    header.createLayout(look->createFileChooserHeaderText("Open a File", ""), 300);
    show("above files", 300, 60, [&](auto& g) { header.draw(g, {0, 0, 300, 60}); });
    expect_stored("tests/ui/lookandfeel/dialogs.txt", all);
}

// Nobody knows how long it takes: a third of the bar travels from end to end.
TEST_F(Widgets, ShowProgressOfUnknownLength) {
    double share = -1;
    juce::ProgressBar bar(share);
    // The look finds the bar's colours through the bar, so it has to be the same look that lit is
    // taken from. Otherwise no pixel would match.
    bar.setLookAndFeel(&*look);
    const juce::Colour lit = look->findColour(juce::ProgressBar::foregroundColourId);
    // Both lie outside 0 to 1, one below and one above, and the framework treats either as
    // progress of unknown length.
    for (const double unknown : {-1., 1.5}) {
        bool comes = false, isWhole = false, goes = false;
        // The place of the lit part changes with time, so each try draws a new picture and the
        // three flags add up over the tries. The limit on its length is checked in every one.
        EXPECT_TRUE(wait_until([&] {
            const juce::Image image(juce::Image::ARGB, 120, 20, true);
            juce::Graphics g(image);
            look->drawProgressBar(g, bar, 120, 20, unknown, "");
            // If nothing is lit these stay as they are: last - first is then -121, so the limit
            // holds and none of the flags is set.
            int first = 120, last = -1;
            for (int x = 0; x < 120; ++x)
                if (image.getPixelAt(x, 10) == lit) {
                    first = std::min(first, x);
                    last = x;
                }
            // A third of 120 is 40 pixels, whose first and last are 39 apart. Blurred ends don't
            // equal lit and only make it shorter, which is why a part counts as whole from 37
            // apart.
            EXPECT_LE(last - first, 40);
            // Coming in means touching the left end while still cut short: it starts at 0 to 2 and
            // ends before 36. Leaving is the mirror of it, ending at 117 or later and starting at
            // 84 or later.
            comes |= first < 3 && last >= 0 && last < 36;
            isWhole |= last - first > 36;
            goes |= last > 116 && first > 83;
            return comes && isWhole && goes;
        })) << comes
            << isWhole << goes;
    }
    // The bar doesn't own the look, so it lets go of it before the look can be destroyed.
    bar.setLookAndFeel(nullptr);
}

// These need real windows. Without a display the test returns early and passes, and the stored
// text isn't compared at all.
TEST_F(Widgets, InWindowsOfTheirOwn) {
    if (!runs_on_display())
        return;
    for (const auto icon :
         {juce::MessageBoxIconType::NoIcon, juce::MessageBoxIconType::InfoIcon,
          juce::MessageBoxIconType::WarningIcon, juce::MessageBoxIconType::QuestionIcon}) {
        juce::AlertWindow alert("Title", "What it says.", icon);
        alert.addButton("OK", 1);
        alert.addButton("Do It at Once and for Ever", 2);
        alert.addTextEditor("name", "text", "Name");
        alert.setTopLeftPosition(0, 0);
        show("alert", alert);
    }
    {
        // This holds until the end of the block, so it needs a name: a temporary would be gone
        // before the first picture. The button's ring below is drawn after it has ended.
        const Compositing desktop;
        note("room for a shadow " + std::to_string(get_roomforshadow()));
        // The first area fills the picture and leaves nothing around it. The second leaves 20 at
        // the left, right and bottom and 10 at the top, where a shadow can show.
        for (const juce::Rectangle<int> area : {juce::Rectangle<int>(100, 80), {20, 10, 60, 50}})
            show("floating", 100, 80,
                 [&](auto& g) { paint_floating(g, area, juce::Colours::green.withAlpha(0.5f)); });
    }
    juce::Component window;
    juce::TextButton button("OK");
    window.setBounds(100, 100, 200, 100);
    window.addAndMakeVisible(button);
    button.setBounds(20, 20, 80, 28);
    window.addToDesktop(0);
    window.setVisible(true);
    const std::unique_ptr<juce::FocusOutline> outline =
        look->createFocusOutlineForComponent(button);
    outline->setOwner(&button);
    // The outline puts its ring into the button's parent, maybe not at once, so this waits for a
    // second child. A failure ends the test here, so the child is never fetched when it isn't
    // there.
    ASSERT_TRUE(wait_until([&] { return window.getNumChildComponents() > 1; }));
    juce::Component* const ring = window.getChildComponent(1);
    // Had the ring been put below the button, index 1 would be the button itself and the picture
    // would show the wrong component.
    ASSERT_NE(ring, &button);
    show("around a button", *ring);
    expect_stored("tests/ui/lookandfeel/windows.txt", all);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

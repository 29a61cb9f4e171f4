// Which lines a list of the console shows, how it breaks them, and how it looks.
#include "graphics/context.h"
#include "graphics/fonts.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "objects/zubpcre.h"
#include "tests/painted/components.h"
#include "tests/support/folder.h"
#include "tests/support/listener.h"
#include "tests/support/stored.h"
#include "tests/ui/console/support/console.h"
#include "tests/ui/support/interface.h"
#include "tests/view/support/offscreenwindow.h"
#include "ui/console/EventViewerComponent.h"
#include "ui/console/ZubWindowEventViewerModel.h"
#include "ui/console/zubviewerbox.h"
#include "ui/console/zubwindow.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/typedmess.h"

#include <functional>
#include <utility>

namespace {

// Posts rows into the console's store and checks what one list box makes of them: which rows pass
// its filters, how many lines each needs, what is drawn and which messages clicks and keys send. A
// row waits until list() takes it over, so tests call that between posting and looking, and
// shown() does it by itself. Counts and filters are asked of box->model, while scrolling,
// selection and mouse go through the component that the view holds. SetUp gives each test its own
// patcher, box and view, but the store behind "globalzubwindow" is shared with other such boxes.
class ZubViewerBox : public ConsoleTest {
protected:
    // The box fills the whole view of 500 by 200, so places in the window are places in the list.
    // With "globalzubwindow" set it shows the store of the program; a box without it keeps a store
    // of its own, as a later test shows.
    void SetUp() override {
        ConsoleTest::SetUp();
        zubpcre_init();
        patcher = new_patcher(R"({"name": "verse"})");
        box =
            (_zubviewerbox*)new_box(patcher, "zubviewerbox",
                                    R"({"globalzubwindow": 1, "patching_rect": [0, 0, 500, 200]})");
        view = show(patcher, 500, 200);
    }

    // Each text is followed by one space, so "apple " is a list of one row and "" an empty one.
    // Expected strings need that last space too.
    std::string shown() {
        list();
        std::string all;
        for (const Postrow* const row : zubviewerbox_getshown(box))
            all += row->text + " ";
        return all;
    }
    // The component belongs to the view, so it is asked for at each call instead of being kept:
    // after the view is freed and made again, an older reference would point to nothing. The view
    // must be showing the box when this is called.
    EventViewerComponent& component() {
        void* found = nullptr;
        object_method(view, "getcontainedcomponent"_sym, box, &found);
        return *dynamic_cast<EventViewerComponent*>((juce::Component*)found);
    }

    _jpatcher* patcher;
    _zubviewerbox* box;
    _patcherview* view;
};

} // namespace

TEST_F(ZubViewerBox, ShowsWhatPassesItsFilters) {
    _jbox* const x = new_box(patcher, "viewbox", "{}");
    _jbox* const gone = new_box(patcher, "viewbox", "{}");
    void* const elsewhere = new_receiver();
    post(x, "apple");
    post(nullptr, "Pear", 2);
    post(gone, "ERROR", 1);
    post(elsewhere, "terror", 1);
    // The rows are taken over while their posters still exist. Then one poster is freed, to show
    // that its line stays in the list and can still be found by the name "viewbox".
    list();
    object_free(gone);
    const std::string all = "apple Pear ERROR terror ";
    ASSERT_EQ(shown(), all);

    // Plain text is found anywhere and in either case: "PP" finds "apple". Between two slashes it
    // is a pattern in which case counts, so "/err.r/" finds "terror" but not "ERROR". "/^[aP]/"
    // finds "apple" although its poster is called "viewbox", so name and text are tried apart.
    // "/err" lacks its second slash and finds nothing here.
    const struct {
        const char *text, *rows;
    } texts[] = {
        {"PP", "apple "},           {"view", "apple ERROR "}, // by the poster's name
        {"/err.r/", "terror "},     {"/^[aP]/", "apple Pear "}, {"/err", ""}, {"//", ""},
        {"/view/", "apple ERROR "}, {"/l/", "apple "},
        {"", all.c_str()},
    };
    // A new text takes the place of the one before. The empty one comes last and brings back all
    // four rows, from which the next checks start.
    for (const auto& each : texts) {
        object_method(box, "textfilter"_sym, each.text);
        EXPECT_EQ(shown(), each.rows) << each.text;
    }
    // Kind 1 marks an error, as "ERROR" and "terror" were posted. "Pear" has kind 2 and stays
    // hidden. The switch goes off again before the model's own filters are tried, since it would
    // narrow them too.
    object_method(box, "showonlyerrors"_sym, 1L);
    EXPECT_EQ(shown(), "ERROR terror ");
    object_method(box, "showonlyerrors"_sym, 0L);

    ZubWindowEventViewerModel& model = *box->model;
    // An empty list sets no limit. Within one list it is enough to match one entry, so "viewbox"
    // and "testreceiver" together give "apple terror ". Different lists must all agree: the
    // patcher with class "testreceiver" gives nothing. Rows of a freed poster match neither its
    // old address nor its class, and a row of nobody fails each of these filters.
    const std::tuple<std::vector<object*>, std::vector<object*>, std::vector<symbol*>, const char*>
        filters[] = {
            {{(object*)patcher}, {}, {}, "apple "},
            {{}, {(object*)elsewhere}, {}, "terror "},
            {{}, {(object*)gone}, {}, ""},
            {{}, {}, {"viewbox"_sym}, "apple "},
            {{(object*)patcher}, {}, {"testreceiver"_sym}, ""},
            {{}, {}, {"viewbox"_sym, "testreceiver"_sym}, "apple terror "},
        };
    for (const auto& [patchers, objects, classes, rows] : filters) {
        model.patcherfilter = patchers;
        model.referentfilter = objects;
        model.classfilter = classes;
        // The lists are plain fields that can be changed without the model noticing. This call
        // makes it sort the rows again.
        model.filterChanged();
        EXPECT_EQ(shown(), rows);
    }
    model.clearFilterList();
    // This limit is a field of its own beside the three lists. It also has to hold for rows that
    // come later: "new" is from a box in the patcher and gets in, while "other" is from a receiver
    // outside it and doesn't.
    model.onlypatcher = (object*)patcher;
    model.filterChanged();
    post(x, "new");
    post(elsewhere, "other");
    EXPECT_EQ(shown(), "apple new ");
    object_free(elsewhere);
}

// Without "globalzubwindow" the box collects what is sent to it and nothing that is posted
// elsewhere. The names "list", "int" and "float" are left out of the line, while "word", "alone"
// and "bang" are written.
TEST_F(ZubViewerBox, TakesMessagesAsLinesOfItsOwn) {
    auto* const own = (_zubviewerbox*)new_box(patcher, "zubviewerbox", "{}");
    atom atoms[2];
    atom_setlong(atoms, 1);
    atom_setfloat(atoms + 1, 2.5);
    object_method_typed(own, "word"_sym, 2, atoms, nullptr);
    object_method_typed(own, "alone"_sym, 0, nullptr, nullptr);
    object_method_typed(own, "list"_sym, 2, atoms, nullptr);
    object_method_typed(own, "bang"_sym, 0, nullptr, nullptr);
    object_method_typed(own, "int"_sym, 1, atoms, nullptr);
    // 2 to the power of 40 is 1099511627776, which doesn't fit into 32 bits. The line would show
    // another number if the value were cut on its way.
    atom_setlong(atoms, 1L << 40);
    object_method_typed(own, "int"_sym, 1, atoms, nullptr);
    object_method_typed(own, "float"_sym, 1, atoms + 1, nullptr);
    // A symbol that holds a space is written in quotes, so that it can be told from two symbols.
    atom_setsym(atoms, "two words"_sym);
    object_method_typed(own, "list"_sym, 1, atoms, nullptr);
    post(nullptr, "elsewhere");
    list();
    EXPECT_EQ(zubwindow_gettext(zubviewerbox_getshown(own)),
              "word 1 2.5\nalone\n1 2.5\nbang\n1\n1099511627776\n2.5\n\"two words\"\n");
    EXPECT_EQ(shown(), "elsewhere ");

    // They go with it, while those of the program stay.
    std::string told;
    // Both stores are watched while both boxes are freed. Just one "own " may be told: the private
    // store ends with its box, but that of the program must outlive the boxes that show it.
    Listener listener([&](symbol* message, void* store, void*) {
        if (message == "free"_sym)
            told += store == zubwindow_instance() ? "all " : "own ";
    });
    listener.attach(own->store);
    listener.attach(box->store);
    object_free(own);
    object_free(box);
    EXPECT_EQ(told, "own ");
}

TEST_F(ZubViewerBox, BreaksLinesWhereTheyEnd) {
    // The loop ends at 304 characters: "word" and 60 times " word", which makes 61 words. That is
    // long enough for several lines at a width of 500 and short enough for one at 5000.
    std::string text = "word";
    while (text.size() < 300)
        text += " word";
    post(nullptr, text.c_str());
    // Both "\n" and "\r\n" end a line, so this row needs three lines at a width where nothing
    // wraps. The empty row after it still takes one, or it would have no height.
    post(nullptr, "a\nb\r\nc");
    post(nullptr, "");
    list();
    ZubWindowEventViewerModel& model = *box->model;
    // One font has letters of different widths and the other of one width. The model's count must
    // hold for both.
    for (const char* font : {"Arial", "JetBrains Mono"}) {
        SCOPED_TRACE(font);
        model.setFont(find_font(gensym(font), 0, 0, 12, false));
        model.setDestinationWidth(500);
        const int wrapped = model.getLinesForRow(0);
        EXPECT_GT(wrapped, 3);
        broken_text broken;
        // The same text is broken here at the width that the model leaves for it. If the two
        // counts differed, a row would be painted over the next one or leave a gap.
        break_text(model.getFont(), text.c_str(), model.getTextWidth(0), broken);
        EXPECT_EQ((size_t)wrapped, broken.lines.size()); // as it is painted
        model.setDestinationWidth(5000);
        EXPECT_EQ(model.getLinesForRow(0), 1);
        EXPECT_EQ(model.getLinesForRow(1), 3);
        EXPECT_EQ(model.getLinesForRow(2), 1);
        // With no room left for a text, the model must still assume some width. The 61 words have
        // 244 letters, so a count below 150 shows that it doesn't put one letter on each line.
        model.setDestinationWidth(10); // narrower than any name
        EXPECT_GT(model.getLinesForRow(0), wrapped);
        EXPECT_LT(model.getLinesForRow(0), 150);
    }
    // A row that still grows.
    post(nullptr, "begin", 0, POSTFLAG_PART | POSTFLAG_SHOW);
    list();
    // The row is measured while it is short. When the next part makes it longer, that count is out
    // of date and has to be found again, though the row keeps its index 3.
    model.setDestinationWidth(500);
    EXPECT_EQ(model.getLinesForRow(3), 1);
    post(nullptr, text.c_str(), 0, POSTFLAG_PART);
    list();
    EXPECT_GT(model.getLinesForRow(3), 3);
    // Another comes at the same time as its last part.
    store().clear();
    post(nullptr, "begin", 0, POSTFLAG_PART | POSTFLAG_SHOW);
    list();
    // The last part ends the row and the next row follows before list() runs, so both arrive in
    // one go. Row 0 must be measured with its new text, even though it is no longer the last one.
    post(nullptr, text.c_str(), 0, POSTFLAG_LINE);
    post(nullptr, "next");
    list();
    EXPECT_GT(model.getLinesForRow(0), 3);
    EXPECT_EQ(model.getLinesForRow(1), 1);
    const juce::IrregularListBox& rows = component().getListBox();
    // The list box has to take over the model's counts. Row 1 has one line, so if row 0 needs
    // four, it must be four times as high.
    EXPECT_EQ(rows.getRowHeight(0), model.getLinesForRow(0) * rows.getRowHeight(1));
}

// To the pixel, with all that may stand before a text.
TEST_F(ZubViewerBox, FindsHowManyLinesItNeedsAtEachWidth) {
    _jbox* const x = new_box(patcher, "viewbox", "{}");
    const std::string text = "some words that need one line or two";
    // Six rows come of this: 0 to 2 are of nobody and 3 to 5 of a box, each with the badges 0, 7
    // and 12345. Name and number of digits may both change the room that is left for the text.
    for (void* const poster : {(void*)nullptr, (void*)x})
        for (const long badge : {0, 7, 12345})
            store().queue.add(postrow_new(poster, 0, POSTFLAG_LINE, text, badge));
    list();
    ZubWindowEventViewerModel& model = *box->model;
    std::string all;
    for (const char* const font : {"Arial", "JetBrains Mono"})
        for (const bool times : {false, true}) {
            model.setFont(find_font(gensym(font), 0, 0, 12, false));
            model.setDestinationWidth(300);
            // Turning the switch over first makes the second call a real change in each round,
            // whichever state it was in. So the widths are found anew with the font that was just
            // set.
            model.setShowTimes(!times);
            model.setShowTimes(times);
            all += std::string(font) + (times ? ", with times\n" : "\n");
            for (int row = 0; row < model.getNumRows(); ++row) {
                model.setDestinationWidth(300);
                all += "    row " + std::to_string(row) + ": " +
                       std::to_string(model.getTextWidth(row)) + " of 300, " +
                       std::to_string(model.getLinesForRow(row)) + " lines";
                // The width shrinks by one until the row no longer fits on one line, which gives
                // the greatest width below 1000 that needs two. A step of one finds the exact
                // border, where measuring and painting would first disagree.
                int width = 1000;
                model.setDestinationWidth(width);
                while (model.getLinesForRow(row) < 2)
                    model.setDestinationWidth(--width);
                all += "; two at " + std::to_string(width);
                // 20 is too narrow for what stands before the text. The stored result records
                // which width the model gives the text even then.
                model.setDestinationWidth(20);
                all += "; " + std::to_string(model.getTextWidth(row)) + " of 20\n";
            }
        }
    expect_stored("tests/ui/console/widths.txt", all);
}

// The clicks and keys that its box hears of.
TEST_F(ZubViewerBox, TellsOfClicksOnItsLines) {
    // The functions below are passed as plain pointers and so can't capture anything. What they
    // write must be static, and is emptied first because it would outlive this test.
    static std::string heard;
    heard.clear();
    object_addmethod(
        box, (method) + [](void*, long row) { heard += " opens " + std::to_string(row); },
        "rowdoubleclicked", ATYPE_CANT, 0);
    object_addmethod(
        box,
        (method) + [](void*, const Postrow* row, long, long) {
            heard += " menu of " + (row ? row->text.substr(0, 3) : "nothing");
        },
        "contextmenu", ATYPE_CANT, 0);
    object_addmethod(
        box, (method) + [](void*, void* object) { heard += object ? " marks" : " marks nothing"; },
        "tinge", ATYPE_CANT, 0);
    object_addmethod(
        box, (method) + [](void*) { heard += " selects"; }, "selectionchanged", ATYPE_CANT, 0);
    object_addmethod(
        box, (method) + [](void*) { heard += " deletes"; }, "deleteselectedrows", ATYPE_CANT, 0);
    // The first row has two lines and the second has one. Counted in lines from the top, 0.5 and
    // 1.5 lie in the first row, 2.5 in the second, and 5 below both.
    post(new_box(patcher, "viewbox", "{}"), "one\nand more");
    post(nullptr, "two");
    list();
    OffscreenWindow window(view);
    const float line = (float)component().getListBox().getRowHeight(1), name = 20, text = 150;
    const int left = juce::ModifierKeys::leftButtonModifier,
              right = juce::ModifierKeys::rightButtonModifier;
    const struct {
        const char* what;
        juce::Point<float> at;
        int buttons;
    } clicks[] = {
        {"a name", {name, line / 2}, left},
        {"below the name", {name, line * 1.5f}, left},
        {"the text", {text, line / 2}, left},
        {"the name, with the right button", {name, line / 2}, right},
        {"a line of nobody", {name, line * 2.5f}, left},
        {"below all lines", {name, line * 5}, left},
    };
    std::string all;
    for (const auto& [what, at, buttons] : clicks) {
        // The mouse first goes to an empty corner and the selection is dropped, so each click
        // starts from the same state. What these two steps tell is thrown away before the mouse
        // moves to its place.
        window.move({480, 190});
        component().getListBox().deselectAllRows();
        heard.clear();
        window.move(at);
        window.press(at, buttons);
        window.release(at);
        all += what + (":" + heard) + "\n";
    }
    heard.clear();
    window.double_click({text, line / 2});
    // The text is taken out and emptied at once, so the line for "Delete" holds just what the key
    // causes. The double click has left a row selected for that key.
    all += "twice:" + std::exchange(heard, {}) + "\n";
    component().getListBox().keyPressed(juce::KeyPress(juce::KeyPress::deleteKey));
    all += "Delete:" + heard + "\n";
    expect_stored("tests/ui/console/clicks.txt", all);
}

// They grow while nothing else happens.
TEST_F(ZubViewerBox, PaintsAgesAnewAfterAWhile) {
    post(nullptr, "one");
    list();
    auto& timer = (juce::Timer&)component();
    // Painting starts the timer, and only when times are shown. That is why each check of the
    // timer comes after a drawing.
    drawing_of(component());
    EXPECT_FALSE(timer.isTimerRunning());
    box->model->setShowTimes(true);
    drawing_of(component());
    EXPECT_EQ(timer.getTimerInterval(), 15000);
    OffscreenWindow window(view);
    window.take_repaints();
    // The callback is called directly instead of waiting 15 seconds. The timer is started afresh
    // just before, and earlier repaints were taken away, so the repaint that is found comes from
    // this call and the interval must still be set after it.
    timer.stopTimer();
    timer.startTimer(15000);
    timer.timerCallback();
    EXPECT_TRUE(window.take_repaints()); // and that goes on
    EXPECT_EQ(timer.getTimerInterval(), 15000);
    timer.stopTimer();
}

TEST_F(ZubViewerBox, OpensFilesThatAreDroppedOnIt) {
    static std::string opened;
    opened.clear();
    const TestFolder folder;
    folder.write("a.txt", "text");
    folder.write("b.txt", "text");
    // The function that opens files is replaced by one that writes down names, so no editor
    // appears. It is put back before the result is checked, since other tests share the table.
    const auto before = std::exchange(g_upcalls.jed_openfile, [](const char* name, short) {
        opened += std::string(name) + " ";
        return 0L;
    });
    juce::StringArray files;
    // The file in the middle doesn't exist. It must be passed over without keeping the one after
    // it from being opened, and it doesn't make the component refuse the drag.
    for (const char* const name : {"a.txt", "missing/c.txt", "b.txt"})
        files.add((folder.folder / name).c_str());
    EXPECT_TRUE(component().isInterestedInFileDrag(files));
    component().filesDropped(files, 0, 0);
    g_upcalls.jed_openfile = before;
    EXPECT_EQ(opened, "a.txt b.txt ");
}

TEST_F(ZubViewerBox, FollowsNewLinesWhenItIsToldTo) {
    const auto top = [this] { return component().getListBox().getViewport()->getViewPositionY(); };
    const auto fill = [this] {
        for (int i = 0; i < 50; ++i)
            post(nullptr, "line");
        list();
    };
    fill();
    EXPECT_EQ(top(), 0);
    // This scrolls once and sets no habit: after 50 more lines the position is still the same. It
    // takes "autoscroll" to follow each new line.
    object_method(box, "scrolltoend"_sym);
    const int end = top();
    EXPECT_GT(end, 0);
    fill();
    EXPECT_EQ(top(), end);
    object_attr_setlong(box, "autoscroll"_sym, 1);
    fill();
    // With rows of height h, the end was at 50h - 200 after the first 50. Now there are 150 and
    // the end is at 150h - 200, which is more than twice as far.
    EXPECT_GT(top(), 2 * end);
    component().getListBox().getViewport()->setViewPosition(0, 0);
    // The list was moved to the top by hand. When the view appears, a following list goes to its
    // end again, but it does so later, so the scheduler gets a few turns first.
    object_method(box, "patcherview_vis"_sym, view); // it appears
    for (int i = 0; i < 3; ++i)
        sched_dequeue();
    EXPECT_GT(top(), 2 * end);

    // The font is that of the box.
    const int before = component().getListBox().getRowHeight(0);
    object_attr_setfloat(box, "fontsize"_sym, 30);
    EXPECT_GT(component().getListBox().getRowHeight(0), 2 * before);
}

// In Armenian. Letters that a font lacks come from another one, where they are wider.
TEST_F(ZubViewerBox, BreaksLinesThatTheFontHasNoLettersFor) {
    std::string text = "\u057d\u0561\u0580";
    for (int i = 0; i < 20; ++i)
        text += " \u057d\u0561\u0580";
    post(nullptr, text.c_str());
    list();
    ZubWindowEventViewerModel& model = *box->model;
    model.setFont(find_font("JetBrains Mono"_sym, 0, 0, 12, false));
    broken_text broken;
    break_text(model.getFont(), text.c_str(), no_wrap, broken);
    // The list gets exactly the width of the text, so margins leave slightly too little and the
    // last word must wrap. Measured with the font's own narrower widths, the text would seem to
    // fit on one line, and the second would have no room.
    model.setDestinationWidth((int)broken.widest(true)); // less the margins
    break_text(model.getFont(), text.c_str(), model.getTextWidth(0), broken);
    EXPECT_EQ(broken.lines.size(), 2u); // as it is painted
    EXPECT_EQ(model.getLinesForRow(0), 2);
}

// The next row may get the address of one that was deleted, but not its measurements.
TEST_F(ZubViewerBox, MeasuresRowsAnewAfterOthersHaveGone) {
    const std::string wide(400, 'w');
    for (int round = 0; round < 20; ++round) {
        // Wide and short texts take turns, so a count left over from the row before is wrong in
        // each round: 400 letters need several lines and "short" needs one.
        post(nullptr, round % 2 ? "short" : wide.c_str());
        list();
        EXPECT_EQ(box->model->getLinesForRow(0) > 1, round % 2 == 0) << round;
        store().remove(store().getRows());
    }
}

TEST_F(ZubViewerBox, TellsTheAgeOfItsLines) {
    post(nullptr, "one");
    list();
    // The waits add up to 0, 29, 31, 90, 181, 241 and 303 seconds. From one minute on, full
    // minutes are told: 90 seconds are "1 min" and 181 are "3 mins". Beyond five minutes it no
    // longer counts.
    const struct {
        double wait; // since the one before, in seconds
        const char* age;
    } ages[] = {{0, "< 30 s"},  {29, "< 30 s"}, {2, "< 1 min"}, {59, "1 min"},
                {91, "3 mins"}, {60, "4 mins"}, {62, ">5 mins"}};
    for (const auto& each : ages) {
        pass_time(1000 * each.wait);
        EXPECT_EQ(box->model->getTimeStampForRow(0), each.age);
    }
}

TEST_F(ZubViewerBox, ShowsWhatARowIsAndFollowsTheTheme) {
    for (const char* theme : {"default.zubtheme", "light.zubtheme"}) {
        load_theme(theme);
        store().clear();
        // Seven rows, but eight colors below: the last one is the empty ground under the rows,
        // which goes on with the stripes. Two neighbors of one kind show that even and odd rows
        // differ.
        const int kinds[] = {0, 0, 1, 1, 2, 2, 3};
        for (const int kind : kinds)
            post(kind ? patcher : nullptr, "text", kind);
        list();
        const juce::Image image = paint(view);
        save(image, (std::string("console-") + theme + ".png").c_str());
        const int line = (int)(box->model->getFont().getHeight() * 1.5f);
        const char* const colors[] = {
            "inspector_background",         "refbar_stripe2",
            "zubwindow_errorbackground",    "zubwindow_errorbackground2",
            "zubwindow_warningbackground1", "zubwindow_warningbackground2",
            "zubwindow_warningbackground1", "refbar_stripe2"};
        for (int row = 0; row < (int)std::size(colors); ++row) {
            juce::Colour expected;
            jcolor_getjucecolor(gensym(colors[row]), &expected);
            // At 450 the pixel lies to the right of the short text, and in the middle of the line.
            // So it shows the ground and neither a letter nor an edge.
            EXPECT_EQ(image.getPixelAt(450, row * line + line / 2), expected) << theme << row;
        }
    }
    load_theme("default.zubtheme");
}

TEST_F(ZubViewerBox, DrawsItsLinesAsStored) {
    load_theme("default.zubtheme");
    std::string all;
    const auto draw = [&](const char* what) {
        all += std::string(what) + "\n" + drawing_of(component());
    };
    draw("nothing yet");

    // Three lines are of a patcher in a device.
    _jpatcher* const inside = new_patcher();
    _jpatcher* const device = new_patcher(R"({"name": "Echo"})");
    object_obex_storeflags(inside, "##plugdevice##"_sym, (object*)device, KFLAG_REF);
    _jbox* const x = new_box(patcher, "viewbox", "{}");
    _jbox* const devices = new_box(inside, "viewbox", "{}");
    _jbox* const gone = new_box(patcher, "viewbox", "{}");
    // These make rows 0 to 7, by turns of a box and of nobody. After them, row 8 is of the box
    // that is freed, 9 and 10 are of the device, 11 has a long badge and 12 is the one that wraps.
    for (const int kind : {0, 1, 2, 3}) {
        post(x, "of a box", kind);
        post(nullptr, "of nobody", kind);
    }
    post(gone, "of one that is gone");
    post(devices, "of a device");
    store().queue.add(postrow_new(devices, 0, POSTFLAG_LINE, "first\nsecond", 7));
    store().queue.add(postrow_new(nullptr, 0, POSTFLAG_LINE, "watched", 12345));
    post(x, "many words that need more than one line where the list is narrow, and say nothing");
    list();
    object_free(gone);
    draw("many lines");

    // Under the mouse, in the first line of a row.
    const auto point = [this](int row, float from_left) {
        juce::IrregularListBox& rows = component().getListBox();
        const juce::Point<int> corner = rows.getRowPosition(row, true).getPosition();
        // The list makes components for rows in view, so the row has to be on screen. The mouse
        // event is built by hand and given to the component itself, with a place counted from its
        // corner, so no real mouse is needed.
        juce::Component* const at = rows.getComponentAt(corner.translated(5, 5));
        const juce::Point<float> place(from_left, 5);
        const juce::Time now = juce::Time::getCurrentTime();
        at->mouseMove({juce::Desktop::getInstance().getMainMouseSource(),
                       place,
                       {},
                       0,
                       0,
                       0,
                       0,
                       0,
                       at,
                       at,
                       now,
                       place,
                       now,
                       0,
                       false});
    };
    juce::IrregularListBox& rows = component().getListBox();
    rows.selectRow(0);
    // The last argument keeps row 0 selected while row 3 is added.
    rows.selectRow(3, true, false);
    point(0, 20);
    draw("two selected, and the mouse over a name");
    object_method(box, "focusgained"_sym, view);
    point(8, 20);
    draw("with the keys, and the mouse over the name of one that is gone");
    object_method(box, "focuslost"_sym, view);
    rows.deselectAllRows();
    box->model->setShowTimes(true);
    "##RondoVersionString##"_sym->thing = (object*)"11.2"_sym;
    // After 70 seconds the ages are no longer those of new lines. The component is then narrower
    // than the view, so the long row wraps beside names and times.
    pass_time(70000);
    component().setSize(260, 400);
    draw("narrow, with times and devices");
    point(9, 80);
    point(10, 500);
    draw("the mouse beyond a text");
    "##RondoVersionString##"_sym->thing = nullptr;
    box->model->setShowTimes(false);
    zubviewerbox_setfont(box, "JetBrains Mono"_sym, 11);
    draw("in letters of one width");
    zubviewerbox_setfont(box, "Lato"_sym, 20);
    draw("in a large font");
    box->model->setShowTimes(true);
    // Everything but the first row goes, after the list was measured in the large font with more
    // rows.
    store().remove({store().getRows().begin() + 1, store().getRows().end()});
    draw("one line, in a large font");
    expect_stored("tests/ui/console/lines.txt", all);
    object_obex_storeflags(inside, "##plugdevice##"_sym, nullptr, KFLAG_REF);
}

// The view takes its component along, and the lines go on.
TEST_F(ZubViewerBox, OutlivesItsViews) {
    post(nullptr, "one");
    list();
    component().getListBox().selectRow(0);
    ASSERT_NE(zubviewerbox_firstselected(box), nullptr);
    // The selection lives in the component and ends with it, so none is found afterwards. The rows
    // belong to the store, and "two" is taken over although nobody shows it.
    object_free(view);
    post(nullptr, "two");
    EXPECT_EQ(shown(), "one two ");
    EXPECT_EQ(zubviewerbox_firstselected(box), nullptr);
    view = show(patcher, 500, 200);
    EXPECT_EQ(component().getListBox().getVisibleRowWidth(), 500);
    // Now the box goes while its view is still open. Posting once more shows that the store no
    // longer tells a box that is gone.
    object_free(box);
    post(nullptr, "three");
    list();
}

TEST_F(ZubViewerBox, DeletesTheLinesOfOneObject) {
    _jbox* const x = new_box(patcher, "viewbox", "{}");
    // This second box shows the same store. Lines that are picked in the first one are removed
    // from the store, so they must vanish here too and leave three.
    auto* const second =
        (_zubviewerbox*)new_box(patcher, "zubviewerbox", R"({"globalzubwindow": 1})");
    for (const char* text : {"a", "b", "c"}) {
        post(x, text);
        post(nullptr, text);
    }
    list();
    store().remove(zubviewerbox_selectbyreferent(box, x));
    EXPECT_EQ(shown(), "a b c ");
    EXPECT_EQ(zubviewerbox_getshown(second).size(), 3u);
    post(x, "d");
    list();
    EXPECT_EQ(zubviewerbox_selectbyreferent(box, x).size(), 1u);
    object_free(x);
    // Here x is an address that is compared and never followed. A freed poster must no longer
    // match its rows or stand among the posters, since another object may get that address.
    EXPECT_EQ(zubviewerbox_selectbyreferent(box, x).size(), 0u);
    const std::vector<object*> posters = store().getPosters();
    EXPECT_EQ(std::count(posters.begin(), posters.end(), (object*)x), 0);
}

// "Delete" is meant for what was selected, not for what stands there now.
TEST_F(ZubViewerBox, KeepsLinesSelectedWhileOthersAreFiltered) {
    for (const char* const text : {"apple", "pear", "plum", "peach", "fig"})
        post(nullptr, text, *text == 'p');
    list();
    component().getListBox().selectRow(1);
    // Rows 1 and 3 are "pear" and "peach". When just errors are shown, they move to rows 0 and 2,
    // so a selection kept as row numbers would then mean other lines.
    component().getListBox().selectRow(3, false, false);
    const auto selected = [this] {
        std::string all;
        for (const Postrow* const row : zubviewerbox_makeselectedarray(box))
            all += row->text + " ";
        return all;
    };
    const auto search = [this](const char* text) { object_method(box, "textfilter"_sym, text); };
    const auto only_errors = [this](long on) { object_method(box, "showonlyerrors"_sym, on); };
    // A selected line that a filter hides is dropped from the selection: "ch" leaves "peach".
    // Clearing the search brings "pear" back to the list but not to the selection, so "Delete"
    // then removes one line.
    const std::pair<std::function<void()>, const char*> steps[] = {
        {[&] { only_errors(1); }, "pear peach "}, {[&] { search("ea"); }, "pear peach "},
        {[&] { only_errors(0); }, "pear peach "}, {[&] { search("ch"); }, "peach "},
        {[&] { search(""); }, "peach "},
    };
    for (const auto& [filter, rows] : steps) {
        filter();
        EXPECT_EQ(selected(), rows);
    }
    component().getListBox().keyPressed(juce::KeyPress(juce::KeyPress::deleteKey));
    EXPECT_EQ(shown(), "apple pear plum fig ");
    EXPECT_EQ(selected(), "");
}

// The messages by which its window chooses lines.
TEST_F(ZubViewerBox, HearsWhatToShow) {
    _jpatcher* const other = new_patcher();
    post(new_box(patcher, "viewbox", "{}"), "mine");
    post(new_box(other, "viewbox", "{}"), "other");
    void* const plain = new_receiver();
    post(plain, "plain");
    list();
    // The message changes the list of classes, and filterChanged() applies it. With clear set, the
    // list is emptied before the name is added.
    const auto filter = [this](symbol* name, long clear) {
        object_method(box, "classfilter"_sym, name, clear);
        box->model->filterChanged();
    };
    const auto choose = [this](_jpatcher* which, long add, long single, long clear) {
        object_method(box, "patcherfilter"_sym, which, add, single, clear);
        box->model->filterChanged();
    };
    // The steps build on each other. Classes add up until one comes with clear. A patcher is added
    // with 1 and taken out with 0, and taking it out twice does no harm. One added with single is
    // kept apart: clearing the others leaves it, so "mine " remains, until it is taken out as
    // single itself.
    const std::pair<std::function<void()>, const char*> steps[] = {
        {[&] { filter("viewbox"_sym, 0); }, "mine other "},
        {[&] { filter("testreceiver"_sym, 0); }, "mine other plain "},
        {[&] { filter("testreceiver"_sym, 1); }, "plain "},
        {[&] { filter(ps_, 1); }, "mine other plain "},
        {[&] { filter(nullptr, 0); }, "mine other plain "},
        {[&] { choose(patcher, 1, 0, 0); }, "mine "},
        {[&] { choose(other, 1, 0, 0); }, "mine other "},
        {[&] { choose(patcher, 0, 0, 0); }, "other "},
        {[&] { choose(patcher, 0, 0, 0); }, "other "},
        {[&] { choose(patcher, 1, 1, 0); }, "mine other "},
        {[&] { choose(nullptr, 0, 0, 1); }, "mine "},
        {[&] { choose(patcher, 0, 1, 0); }, "mine other plain "},
    };
    int number = 0;
    for (const auto& [act, rows] : steps) {
        act();
        EXPECT_EQ(shown(), rows) << number;
        // The last row is "plain". The box is asked about this one row, and its answer must agree
        // with what the whole list shows.
        const Postrow* const last = store().getRows().back();
        EXPECT_EQ(object_method(box, "performfilter"_sym, last) != nullptr,
                  std::string(rows).find("plain") != std::string::npos)
            << number++;
    }
    object_free(plain);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

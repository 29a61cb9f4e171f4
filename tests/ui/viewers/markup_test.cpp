// Rich text: what the tags do to it, and what its links send.
#include "graphics/context.h"
#include "graphics/fonts.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/editing/controller.h"
#include "patcher/patcher.h"
#include "tests/painted/components.h"
#include "tests/support/atoms.h"
#include "tests/support/listener.h"
#include "tests/support/objects.h"
#include "tests/support/receiver.h"
#include "tests/support/stored.h"
#include "tests/view/support/offscreenwindow.h"
#include "tests/view/support/view.h"
#include "ui/viewers/MarkupComponent.h"
#include "ui/viewers/markup.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/dictionary.h"
#include "zub/format.h"
#include "zub/jgraphics.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/outlet.h"
#include "zub/patcherview.h"
#include "zub/qelem.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"
#include "zub/zubstring.h"

#include <functional>

namespace {

// Shows one box in one view and connects its outlet to a receiver called "out", so that heard()
// tells what the box sends. Tests compare the source kept in the box with the text and pictures of
// its component.
class Markup : public ViewTest {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        patcher = new_patcher();
        box = (_markup*)new_box(patcher, "markup",
                                R"({"patching_rect": [0, 0, 300, 200], "fontsize": 14})");
        ASSERT_NE(box, nullptr);
        outlet_add(box->outlet, receiver_new("out"));
        view = show(patcher);
        ::heard();
    }

    // Asks the view each time, since some tests replace the view or the box and an old reference
    // would dangle. A component of another type throws std::bad_cast.
    MarkupComponent& component() {
        juce::Component* found = nullptr;
        object_method(view, "getcontainedcomponent"_sym, box, &found);
        return dynamic_cast<MarkupComponent&>(*found);
    }
    // Sets the source through the attribute and returns the text as laid out, without its tags.
    std::string show_text(const std::string& text) {
        object_attr_setsym(box, "text"_sym, gensym(text.c_str()));
        return component().getLayout().getText().toStdString();
    }
    // The text is parsed into atoms first, so "two 2.5" arrives as a symbol and a number, and
    // quotes keep words together.
    void send(const char* name, const char* text) {
        object_method_parse(box, gensym(name), text, nullptr);
    }
    // A box that never got a text has a null pointer, which is told apart here from an empty text.
    std::string source() { return box->text ? box->text : "(none)"; }

    // The picture that the text makes, or that runs added by hand make.
    static juce::Image picture(HypertextComponent& text) {
        // The size is that of the box, and the white ground is the same for both pictures that are
        // compared.
        juce::Image image(juce::Image::RGB, 300, 200, true);
        juce::Graphics g(image);
        g.fillAll(juce::Colours::white);
        text.paint(g);
        return image;
    }
    // Compares exact colours. Both pictures must have the same size, since only that of the first
    // is looked at.
    static bool same(const juce::Image& a, const juce::Image& b) {
        for (int y = 0; y < a.getHeight(); ++y)
            for (int x = 0; x < a.getWidth(); ++x)
                if (a.getPixelAt(x, y) != b.getPixelAt(x, y))
                    return false;
        return true;
    }

    _jpatcher* patcher = nullptr;
    _markup* box = nullptr;
    _patcherview* view = nullptr;
};

// Names for the argument of face, so that calls don't show a bare true or false.
constexpr bool plain = false, bold = true;

// The size has to be given: tests use 14 for plain text, the font size set in SetUp. find_font
// wants its arguments in another order.
juce::Font face(double size, bool isbold = plain, bool italic = false, bool underlined = false,
                const char* name = "Arial") {
    return find_font(gensym(name), italic, isbold, size, underlined);
}

} // namespace

TEST_F(Markup, ShowsFontsColoursAndLinks) {
    // With these numbers "key" is bold and underlined and no link, so its pattern isn't seen. The
    // leading 1 makes "ref" a link, and its pattern becomes the message: "readme" sends "open
    // readme".
    send("define_element", "key \"press %s\" 0 1 0 1 #ff0000");
    send("define_element", "ref \"open %s\" 1 0 0 0");
    const juce::Colour black = juce::Colours::black, blue(0, 0, 255), green(0, 255, 0);
    using Text = HypertextComponent;
    // Each markup stands next to the runs it should amount to. The colour "#0f0" isn't taken, and
    // its text stays black.
    const struct {
        const char* text;
        std::function<void(Text&)> runs;
    } cases[] = {
        {"one  <B>two</B><i>three</i>",
         [&](Text& t) {
             // Two blanks become one, and tags may be written in capitals.
             t.appendText("one ", face(14), black);
             t.appendText("two", face(14, bold), black);
             t.appendText("three", face(14, plain, true), black);
         }},
        {"<font face=\"Courier\" color=\"#00FF00\">a<font size=\"20\">b</font></font><u>c</u>",
         [&](Text& t) {
             // The inner font changes only the size and keeps the face and colour of the outer
             // one. After both have ended the defaults are back.
             t.appendText("a", face(14, plain, false, false, "Courier"), green);
             t.appendText("b", face(20, plain, false, false, "Courier"), green);
             t.appendText("c", face(14, plain, false, true), black);
         }},
        {"<font color=\"#0f0\">a</font>", [&](Text& t) { t.appendText("a", face(14), black); }},
        {"<b><a href=\"x\">link</a></b><br/>next",
         [&](Text& t) {
             // A link is underlined and not bold, even inside <b>. A line break is a "\r" in the
             // text.
             t.appendLink("link", "x", "", face(14, plain, false, true), blue);
             t.appendText("\r", face(14), black);
             t.appendText("next", face(14), black);
         }},
        {"<key>esc </key><ref>readme</ref><other>c</other>",
         [&](Text& t) {
             // The blank at the end of a defined element is dropped. A tag that nobody defined
             // leaves its text as it is.
             t.appendText("esc", face(14, bold, false, true), juce::Colours::red);
             t.appendLink("readme", "open readme", "", face(14), blue);
             t.appendText("c", face(14), black);
         }},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        show_text(c.text);
        HypertextComponent byhand(nullptr);
        // Both have the same width, so that lines break at the same places.
        byhand.setSize(component().getLayout().getWidth(), component().getLayout().getHeight());
        c.runs(byhand);
        byhand.relayout();
        EXPECT_EQ(component().getLayout().getText(), byhand.getText());
        // The text alone would not show a wrong font or colour, so the pictures are compared as
        // well.
        EXPECT_TRUE(same(picture(component().getLayout()), picture(byhand)));
    }
    EXPECT_EQ(posted(), "");
}

TEST_F(Markup, LaysOutWhatStandsBeforeAnError) {
    // Line ends become blanks. The crossed tags lose the piece between them and all that follows.
    EXPECT_EQ(show_text("good\n<b>bold</b>\n<i><b>crossed</i></b> rest"), "good bold ");
    // The message quotes the text inside the <foo> element that is put around it to give it a
    // single root.
    EXPECT_EQ(posted(), "parsing error at line 3: mismatched tag\n"
                        "text: <foo>good\n<b>bold</b>\n<i><b>crossed</i></b> rest</foo>");
    // A bare "&" spoils the whole piece of text it is in, so the "a " before it is lost as well.
    EXPECT_EQ(show_text("a & b"), "");
    EXPECT_NE(posted(), "");
    // The function allocates the escaped text, and the caller frees it.
    char* escaped = nullptr;
    markup_escapedtext_util("a & <b>", &escaped);
    EXPECT_EQ(show_text(escaped), "a & <b>");
    sysmem_freeptr(escaped);

    // Long pieces are cut, but never inside a character.
    std::string wide;
    // Each of these characters takes two bytes in UTF-8, so the text has 3000 bytes, like the
    // other one.
    for (int i = 0; i < 1500; ++i)
        wide += "\xc3\xa9";
    EXPECT_EQ(show_text(std::string(3000, 'x')).size(), 2047u);
    // 2047 bytes would end in the middle of a character, so the cut is one byte earlier, after
    // 1023 of them.
    EXPECT_EQ(show_text(wide).size(), 2046u);
    EXPECT_EQ(posted(), "");
}

TEST_F(Markup, ShowsItsTextInEveryView) {
    // Each view has its own component for the box, and a new text has to reach both.
    _patcherview* const second = show(patcher);
    show_text("both");
    for (_patcherview* const each : {view, second}) {
        juce::Component* found = nullptr;
        object_method(each, "getcontainedcomponent"_sym, box, &found);
        EXPECT_EQ(dynamic_cast<MarkupComponent&>(*found).getLayout().getText(), "both");
    }
}

TEST_F(Markup, AlignsTheCellsOfTables) {
    // The first row has two cells and the second three, and the blanks and line ends between the
    // tags must not show up in the text.
    show_text("Keys:<table>\n <tr><td>a</td><td>add</td></tr>\n <tr><td><b>very long</b></td>"
              "<td><a href=\"x\">remove</a></td><td>now</td></tr></table>done");
    const juce::String text = component().getLayout().getText();
    const juce::StringArray lines = juce::StringArray::fromTokens(text, "\r", "");
    // The text before the table, its two rows, and the text after it.
    ASSERT_EQ(lines.size(), 4);
    EXPECT_EQ(lines[0], "Keys:");
    EXPECT_EQ(lines[3], "done");
    // The second column begins at the same place.
    const auto width = [](const juce::String& s, bool isbold) {
        return face(14, isbold).getStringWidthFloat(s);
    };
    // Skips the 9 characters of "very long" and takes the blanks up to the "r" of "remove".
    const juce::String blanks = lines[2].substring(9).upToFirstOccurrenceOf("r", false, false);
    // Columns are filled up with blanks, so their places agree only roughly, here to 4 pixels. The
    // bold words are measured in bold, as they are wider that way.
    EXPECT_NEAR(width(lines[1].upToFirstOccurrenceOf("add", false, false), plain),
                width("very long", bold) + width(blanks, plain), 4);
}

TEST_F(Markup, IsWrittenByMessages) {
    // Each case works on the text that the one before it left. Appending nothing leaves a box
    // without text as it was, and appending a word to it begins with a blank. Prepending to an
    // empty text adds no blank.
    const struct {
        const char *message, *atoms, *text;
    } cases[] = {
        {"append", "", "(none)"},
        {"append", "one", " one"},
        {"set", "two 2.5", "two 2.5"},
        {"prepend", "zero", "zero two 2.5"},
        {"appendset", "three", "zero two 2.5 three"},
        {"set", "", ""},
        {"prepend", "\"<b>a b</b>\"", "<b>a b</b>"},
    };
    for (const auto& c : cases) {
        send(c.message, c.atoms);
        EXPECT_EQ(source(), c.text);
    }
    // This message takes a plain C string instead of atoms.
    object_method(box, "prepend2"_sym, "first");
    EXPECT_EQ(component().getLayout().getText(), "first a b");
    send("define_element", "a b 1 1");
    EXPECT_EQ(posted(), "not enough arguments for define_element");

    // A message from another thread only leaves work in the queue: the component keeps its text
    // until sched_dequeue runs here.
    elsewhere([this] { send("set", "later"); }); // with overdrive on
    EXPECT_EQ(component().getLayout().getText(), "first a b");
    sched_dequeue();
    EXPECT_EQ(component().getLayout().getText(), "later");

    // A view that is gone isn't drawn into any more.
    object_free(view);
    // No component is left to be told, but the box has to keep the text for the next view.
    send("set", "alone");
    view = show(patcher);
    EXPECT_EQ(component().getLayout().getText(), "alone");
}

TEST_F(Markup, TellsInspectorsOfTextsFromMessages) {
    std::string shown;
    // Reads the source inside the notification, so the test fails if listeners are told before the
    // text has changed.
    Listener inspector([&](symbol* message, void*, void* data) {
        if (message == "attr_modified"_sym && object_method(data, "getname"_sym) == "text"_sym)
            shown = source();
    });
    inspector.attach(box);
    for (const char* const message : {"set", "append", "prepend", "appendset"}) {
        send(message, "word");
        EXPECT_EQ(shown, source()) << message;
    }
    // "set" begins anew, and the other three add one word each.
    EXPECT_EQ(shown, "word word word word");
}

TEST_F(Markup, LinksSendMessages) {
    // Put under a symbol below, so that links with a semicolon can reach it by name.
    receiver* const named = receiver_new("named");
    "markupreceiver"_sym->thing = &named->ob;
    // A link that begins with a number goes out as a list, an empty one sends nothing, and one
    // with a semicolon goes to the named receiver instead of the outlet. A name without a receiver
    // is passed over in silence. With "evaluatehref" the third item holds the messages, so a link
    // of two words does nothing.
    const struct {
        const char* attribute;
        const char *link, *heard;
    } cases[] = {
        {"", "open readme 5", "out: open readme 5"},
        {"", "1 2", "out: list 1 2"},
        {"", "", ""},
        {"", "; markupreceiver play 3", "named: play 3"},
        {"", "; nobody play", ""},
        {"preservehref", "open read me", "out: open read me"},
        {"evaluatehref", "a b \"; markupreceiver go 1; markupreceiver stop\"",
         "named: go 1\nnamed: stop"},
        {"evaluatehref", "too short", ""},
    };
    for (const auto& c : cases) {
        // Turns on the attribute of this case and turns off the other one. An empty name turns off
        // both.
        for (const char* name : {"preservehref", "evaluatehref"})
            object_attr_setchar(box, gensym(name), !strcmp(name, c.attribute));
        object_method(box, "action"_sym, c.link);
        EXPECT_EQ(::heard(), c.heard) << c.link;
    }
    "markupreceiver"_sym->thing = nullptr;
    // The symbol lets go of the receiver first, so that it never points to a freed object.
    object_free(named);

    // The last case left this on.
    object_attr_setchar(box, "evaluatehref"_sym, 0);
    show_text("<a href=\"bang\" title=\"tip\">XXXXXXXXXX</a>");
    EXPECT_EQ(::heard(), ""); // nothing happens without a click
    OffscreenWindow window(view);
    // The point is on the first line, within the ten letters of the link.
    window.click({30, 10});
    EXPECT_EQ(::heard(), "out: bang");

    // Between its words, too.
    show_text("<a href=\"bang\">XX XX XX</a>");
    juce::String hits;
    // Clicks at every second pixel and notes a hit as "#" and a miss as ".".
    for (int x = 0; x < 100; x += 2) {
        window.click({(float)x, 10});
        hits << (::heard().empty() ? "." : "#");
    }
    // The misses before and after the link are cut off. More than 10 hits are more than 20 pixels,
    // and a "." left among them would be a gap between two words.
    EXPECT_GT(hits.trimCharactersAtStart(".").trimCharactersAtEnd(".").length(), 10) << hits;
    EXPECT_FALSE(hits.trimCharactersAtStart(".").trimCharactersAtEnd(".").containsChar('.'))
        << hits;
}

TEST_F(Markup, TextsComeBackByUndo) {
    send("text", "before");
    atom object, text;
    atom_setobj(&object, box);
    // The string is the test's own and is freed once the transaction has ended. The text has to
    // stay readable after that, also for undo and redo.
    atom_setobj(&text, string_new("<b>after</b>"));
    jpatchercontroller_begintransaction(patcher->controller, "text");
    jpatchercontroller_setattr(patcher->controller, 1, &object, "text"_sym, -1, 1, &text);
    jpatchercontroller_endtransaction(patcher->controller);
    object_free(text.value.as_obj);
    EXPECT_EQ(source(), "<b>after</b>");
    EXPECT_TRUE(jpatcher_get_dirty(patcher));
    // The whole transaction is one step to undo.
    jpatchercontroller_undo(patcher->controller);
    EXPECT_EQ(source(), "before");
    jpatchercontroller_redo(patcher->controller);
    EXPECT_EQ(source(), "<b>after</b>");
}

TEST_F(Markup, KeepsItsTextWithThePatcher) {
    show_text("a <b>b</b>");
    _dictionary* const d = dictionary_new();
    object_method(box, "appendtodictionary"_sym, d);
    const char* text = nullptr;
    // The pointer belongs to the dictionary, so it is compared before the dictionary is freed.
    dictionary_getstring(d, "text"_sym, &text);
    EXPECT_STREQ(text, "a <b>b</b>");
    EXPECT_EQ(object_attr_getchar(box, "linkunderline"_sym), 1);
    object_free(d);
}

TEST_F(Markup, KeepsTheStringThatReadersOfItsTextGet) {
    // The array of atoms is the reader's to free, but the string in it isn't: it stays with the
    // box, and a second read must find it intact.
    const auto read = [this] {
        long count = 0;
        atom* atoms = nullptr;
        object_attr_getvalueof(box, "text"_sym, &count, &atoms);
        const std::string text =
            count == 1 ? string_getptr((_string*)atom_getobj(atoms)) : "(none)";
        sysmem_freeptr(atoms);
        return text;
    };
    // A box that never got a text still hands out a string, an empty one.
    EXPECT_EQ(read(), "");
    for (const char* const text : {"one", "another"}) {
        show_text(text);
        EXPECT_EQ(read(), text);
        EXPECT_EQ(read(), text);
    }
}

// The framework alone hangs them from the top, and leaves no room for the larger ones.
TEST_F(Markup, WordsOfSeveralSizesStandOnOneLevel) {
    juce::AttributedString text;
    text.append("small ", face(10));
    text.append("Large", face(40));
    text.append("\rbelow", face(10));
    juce::TextLayout layout;
    // The width is far more than the words need, so only the "\r" makes a new line.
    layout.createLayout(text, 1000);
    ASSERT_EQ(layout.getNumLines(), 2);
    const juce::TextLayout::Line& first = layout.getLine(0);
    // The anchors of both sizes must have the same height, or the small words would hang above or
    // below the level of the large one.
    for (const juce::TextLayout::Run* const run : first.runs)
        for (const juce::TextLayout::Glyph& glyph : run->glyphs)
            EXPECT_EQ(glyph.anchor.y, 0);
    EXPECT_FLOAT_EQ(first.getLineBoundsY().getStart(), 0);
    // The larger font decides the height of the line, and the next line begins right where this
    // one ends.
    EXPECT_FLOAT_EQ(first.getLineBoundsY().getLength(), face(40).getHeight());
    EXPECT_FLOAT_EQ(layout.getLine(1).getLineBoundsY().getStart(), first.getLineBoundsY().getEnd());
}

// Each text, and how the box shows it.
TEST_F(Markup, IsDrawnAsStored) {
    object_attr_setsym(box, "fontname"_sym, "Lato"_sym);
    send("define_element", "key \"press %s\" 0 1 0 1 #ff0000");
    send("define_element", "ref \"open %s now\" 1 0 1 0");
    send("define_element", "gone \"x\" 0 1 0 0");
    // A definition that was removed must leave the tag like one that was never known.
    send("undefine_element", "gone");
    std::string all;
    // Adds what the component draws now to one text, which is compared at the end, so the order of
    // the steps matters.
    const auto look = [&](const std::string& what) {
        pass_time(0);
        all += what + "\n" + drawing_of(component());
    };
    // Among them are sizes and colours that aren't numbers, a table in a table, cells without a
    // row and a table that never ends.
    for (const char* const text :
         {"one <b>two <i>three</i></b> <u>four</u>",
          "<font face=\"JetBrains Mono\" size=\"20\">a<font color=\"#00ff80\">b</font>c</font>d",
          "<font size=\"0\">a</font><font size=\"large\" color=\"green\">b</font>",
          "<a href=\"x\" TITLE=\"tip\">link</a> and <link to=\"two words\" n=\"3\">another</link>",
          "<key>esc </key><ref>readme</ref><gone>here</gone>",
          "<table><tr><th>Key</th><th>What</th></tr><tr><td>a<br/>b</td><td>add "
          "<table><tr><td>inner</td></tr></table></td></tr></table>after",
          "before<table> <td>alone</td></table>", "cut <table><tr><td>off</td>"}) {
        show_text(text);
        look(text);
    }
    // Drops the messages about the faulty texts above.
    posted();
    show_text("some words");
    // The first pair is spelled out because it gives the list its type. The border stays while the
    // justification changes.
    for (const auto& [name, value] :
         {std::pair("border", 12), {"justification", 1}, {"justification", 2}}) {
        object_attr_setlong(box, gensym(name), value);
        look(name + (" " + std::to_string(value)));
    }
    const _jrgba yellow{1, 1, 0, 0.5};
    object_attr_setjrgba(box, "bgcolor"_sym, &yellow);
    show_text("<a href=\"x\">link</a>");
    // The link is still bold when it loses its underline.
    for (const auto& [name, value] : {std::pair("linkbold", 1), {"linkunderline", 0}}) {
        object_attr_setchar(box, gensym(name), (char)value);
        look(name);
    }
    for (const char* const message : {"set", "__test"}) {
        send(message, "");
        look(message);
    }
    expect_stored("tests/ui/viewers/markup.txt", all);
}

TEST_F(Markup, TellsItsListener) {
    // Static, because the functions below become plain pointers and can't capture.
    static std::string told;
    receiver* const listener = receiver_new("listener");
    // The "+" turns the lambda into a function pointer, which can then be cast to method. This one
    // gets the message as atoms, and the one below as a single string.
    object_addmethod(
        listener, (method) + [](void*, long count, atom* atoms) { told = describe(count, atoms); },
        "clicked", ATYPE_CANT, 0);
    object_addmethod(
        listener, (method) + [](void*, const char* link) { told = link; }, "linked", ATYPE_CANT, 0);
    // Returns what the listener and the outlet got together, so a message that reached both, or
    // the wrong one, shows up.
    const auto click = [this] {
        told.clear();
        OffscreenWindow window(view);
        window.click({30, 10});
        return told + ::heard();
    };
    show_text("<link to=\"two words\" n=\"3\">XXXXXXXXXX</link>");
    // The name of the tag comes first, then each attribute with its value.
    EXPECT_EQ(click(), "out: link to two words n 3");
    object_attr_setobj(box, "listener"_sym, listener);
    object_attr_setsym(box, "listenermessage"_sym, "clicked"_sym);
    // Each atom is described with a letter for its type: "two words" is one symbol, and 3 has
    // become a number.
    EXPECT_EQ(click(), "slink sto stwo words sn l3");
    object_attr_setchar(box, "preservehref"_sym, 1);
    object_attr_setsym(box, "listenermessage"_sym, "linked"_sym);
    // The link stays one text here, so quotes have to hold the two words together.
    EXPECT_EQ(click(), "link to \"two words\" n 3 ");
    object_attr_setobj(box, "listener"_sym, nullptr);
    EXPECT_EQ(click(), "out: link to \"two words\" n 3 ");
    object_attr_setobj(box, "listener"_sym, listener);
    // The box still has the listener set when that is freed, and has to go back to its outlet.
    object_free(listener);
    EXPECT_EQ(click(), "out: link to \"two words\" n 3 ");

    char text[512] = "";
    const char* const descriptions[] = {"Messages to Set or Modify Text",
                                        "Output When Link Clicked"};
    // Only index 0 has a description. For index 1 the buffer must stay empty, which is why it is
    // cleared in between.
    for (const long kind : {1, 2}) {
        object_method(box, "assist"_sym, nullptr, kind, 0L, text);
        EXPECT_STREQ(text, descriptions[kind - 1]);
        *text = 0;
        object_method(box, "assist"_sym, nullptr, kind, 1L, text);
        EXPECT_STREQ(text, "");
    }
    long length = -1;
    char* source = text;
    // Only "text" is answered. For another attribute the length keeps its -1.
    object_method(box, "getattrtext"_sym, "bgcolor"_sym, nullptr, &length, &source);
    EXPECT_EQ(length, -1);
    show_text("words");
    object_method(box, "getattrtext"_sym, "text"_sym, nullptr, &length, &source);
    EXPECT_EQ(length, 5);
    EXPECT_STREQ(source, "words");
}

TEST_F(Markup, SaysWhatToDoWhileItIsEmpty) {
    std::string all;
    for (const char* const record : {R"({"patching_rect": [0, 0, 300, 200]})",
                                     R"({"patching_rect": [0, 0, 300, 200], "noviewport": 1})"}) {
        // The box from SetUp and the one from the round before are replaced, as "noviewport" is
        // given in the record.
        object_free(box);
        box = (_markup*)new_box(patcher, "markup", record);
        for (const char locked : {0, 1}) {
            patcherview_set_locked(view, locked);
            for (const char* const words : {"", "two words"}) {
                // Empty words make no atoms at all, so the attribute is set with a count of 0. The
                // other text arrives as two atoms.
                std::vector<atom> atoms = atoms_from_text(words);
                object_attr_setvalueof(box, "text"_sym, (long)atoms.size(), atoms.data());
                all += std::string(locked ? "locked" : "edited") + " '" + words + "'\n" +
                       drawing_of(component());
            }
            // Empties the box, so that the locked state doesn't begin with the words of the one
            // before.
            send("set", "");
        }
    }
    expect_stored("tests/ui/viewers/markuphints.txt", all);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

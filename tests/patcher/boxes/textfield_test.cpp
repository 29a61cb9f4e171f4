// The text of a box, and what follows from it: its size and how it is redrawn.
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/box.h"
#include "tests/patcher/support/textbox.h"
#include "tests/support/failing.h"
#include "zub/atom.h"
#include "zub/binbuf.h"
#include "zub/jgraphics.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/qelem.h"
#include "zub/textfield.h"
#include "zub/typedmess.h"

#include <cmath>
#include <cstring>
#include <string>
#include <thread>

using Textfield = CordTest;

// Copies the text, so a result stays valid when the field's buffer changes later.
static std::string text_of(const _jbox* box) {
    return (const char*)object_method(box->textfield, "getptr"_sym);
}

static void set_text(const _jbox* box, const char* text) {
    object_method(box->textfield, "settext"_sym, text);
}

// The height of 20 is no limit: MeasuresWithItsMargins expects four rows to come back at their
// full height.
static textlayoutinfo layout(_jbox* box, double width) {
    return jbox_layouttext(box, width, 20);
}

// The "a" given to new_textbox is the id. The field starts without text, which is why appending
// "b" and prepending "a" gives "ab".
TEST_F(Textfield, HoldsTextOfAnyLength) {
    _jpatcher* p = new_patcher();
    const _jbox* box = new_textbox(p, "a");
    void* field = box->textfield;
    const std::string longer(500, 'x');
    object_method(field, "appendtext"_sym, "b");
    object_method(field, "prependtext"_sym, "a");
    object_method(field, "appendtext"_sym, longer.c_str());
    EXPECT_EQ(text_of(box), "ab" + longer);
    char* text;
    long capacity;
    object_method(field, "gettextptr"_sym, &text, &capacity);
    // 2 + 500 characters are in it by now.
    EXPECT_GE(capacity, 502);
    object_method(field, "settext"_sym, text + 2); // out of its own buffer
    EXPECT_EQ(text_of(box), longer);
    // The argument is the field's own buffer, which may have to move as it grows, so the old text
    // must stay readable until it is copied. Each message doubles the text: 500 characters become
    // 1000, then 2000.
    for (const char* message : {"appendtext", "prependtext"})
        object_method(field, gensym(message), object_method(field, "getptr"_sym));
    EXPECT_EQ(text_of(box), longer + longer + longer + longer);
}

TEST_F(Textfield, KeepsTheOldTextWithoutMemory) {
    _jpatcher* p = new_patcher();
    const _jbox* box = new_textbox(p, "a");
    set_text(box, "old");
    // Much longer than "old", so that the field needs new memory for it.
    const std::string longer(100, 'x');
    {
        // Lasts only for this block, so that the checks below can allocate again.
        FailingAllocation failing(1);
        EXPECT_EQ((long)object_method(box->textfield, "settext"_sym, longer.c_str()), -4);
        // Shows that an allocation did fail; otherwise the test would say nothing about running
        // out of memory.
        ASSERT_TRUE(failing.happened());
    }
    EXPECT_EQ(text_of(box), "old");
    EXPECT_NE(posted().find("textfield_settext: out of memory"), std::string::npos);
}

// Expected sizes are in characters and rows of a font whose characters are equally wide. The
// margins 1, 2, 3 and 4 add 1 + 3 = 4 to each width and 2 + 4 = 6 to each height.
TEST_F(Textfield, MeasuresWithItsMargins) {
    _jpatcher* p = new_patcher();
    show(p);
    _jbox* box = new_textbox(p, "a", 0, 0, R"("fontname": "Courier", "fontsize": 10.0, )");
    t_jfont* font = jbox_createfont(box);
    double em, line;
    jfont_text_measure(font, "M", &em, &line);
    jfont_destroy(font);
    textfield_set_textmargins(box->textfield, 1, 2, 3, 4);

    // At 5 characters "one two" breaks after the space, which still counts: 4 wide, 2 rows. Line
    // breaks at either end add height but no lines, so "\none\n\n" has 1 line and 4 rows, while
    // the empty line inside "one\n\ntwo" counts in both. Text without characters is still one
    // character wide.
    const struct {
        const char* text;
        double characters; // the box's width
        long lines;
        double width; // characters
        double rows;
    } cases[] = {
        {"one two", 10, 1, 7, 1}, {"one two", 5, 2, 4, 2}, {"\none\n\n", 10, 1, 3, 4},
        {"\n\n", 10, 1, 1, 3},    {"", 10, 1, 1, 1},       {"one\n\ntwo", 10, 3, 3, 3},
    };
    for (const auto& c : cases) {
        set_text(box, c.text);
        // Rounded up, and with the margins added, so that exactly this many characters fit and a
        // fraction of a pixel doesn't wrap the last one.
        const textlayoutinfo info = layout(box, std::ceil(c.characters * em) + 4);
        EXPECT_EQ(info.lines, c.lines) << c.text;
        EXPECT_NEAR(info.width, c.width * em + 4, 1) << c.text;
        EXPECT_NEAR(info.height, c.rows * line + 6, 1.1) << c.text;
        EXPECT_NEAR(info.minwidth, em + 4, 1);
    }
    textfield_set_wordwrap(box->textfield, 0);
    set_text(box, "one two");
    EXPECT_EQ(layout(box, 30).lines, 1);

    // What was measured before doesn't stand in the way of changes.
    const double before = layout(box, 30).width;
    // Writes into the buffer without telling the field, so a kept measurement can't rely on
    // settext to learn of changes. "one" is shorter than what was there and fits.
    strcpy((char*)object_method(box->textfield, "getptr"_sym), "one");
    EXPECT_LT(layout(box, 30).width, before);
    textfield_set_textmargins(box->textfield, 11, 2, 3, 4);
    // The margins at the sides are now 11 + 3 = 14, around three characters.
    EXPECT_NEAR(layout(box, 30).width, 3 * em + 14, 1);
    jbox_set_fontsize(box, 20);
    // Twice the font size makes three characters as wide as six were, and the margins come on top.
    EXPECT_GT(layout(box, 30).width, 6 * em);
}

TEST_F(Textfield, SizesItsBox) {
    _jpatcher* p = new_patcher();
    show(p);
    _jbox* box = new_textbox(p, "a");
    // Sets the text, then lets the field size the box to between least and most wide. The
    // rectangle is returned by value, so earlier results can be compared with later ones.
    const auto fit = [&](const char* text, double least, double most) {
        set_text(box, text);
        textfield_sizeboxtofittext(box->textfield, "patching_rect"_sym, least, most);
        return box->patching_rect;
    };
    const _rect word = fit("metronome", 0, 600);
    EXPECT_EQ(word.width, layout(box, 600).width);
    EXPECT_EQ(fit("", 0, 600).width, word.width); // empty text doesn't shrink it
    // One letter needs less than 50, so the lower bound decides.
    EXPECT_EQ(fit("a", 50, 600).width, 50);
    const _rect wrapped = fit("a metronome and another metronome", 0, 100);
    EXPECT_LE(wrapped.width, 100);
    EXPECT_GT(wrapped.height, 2 * (word.height - 6));

    // "reline" finds the width for a number of lines, "bfixwidth" the one that the text needs.
    jbox_reline(box, "patching_rect"_sym, 2);
    // Laying the text out again at the width found is the real check, as many widths give two
    // lines.
    EXPECT_EQ(layout(box, box->patching_rect.width).lines, 2);
    // Without arguments there is no view to go by; the next test passes one.
    jbox_bfixwidth(box, nullptr, 0, nullptr);
    EXPECT_EQ(layout(box, box->patching_rect.width).lines, 1);
}

// Somebody may have scrolled away from the box that he types into.
TEST_F(Textfield, KeepsItsWidthOutsideOfTheWindow) {
    _jpatcher* const p = new_patcher();
    show(p); // a view that shows no part of the patcher
    _jbox* const box = new_textbox(p, "a");
    set_text(box, "a metronome");
    // Wider than the text needs, so that fixing the width has something to take away.
    jbox_setrect(box, "patching_rect"_sym, 0, 0, 200, 20);
    atom view;
    atom_setobj(&view, jpatcher_get_firstview(p));
    jbox_bfixwidth(box, "bfixwidth"_sym, 1, &view);
    EXPECT_LT(box->patching_rect.width, 200);
    EXPECT_EQ(layout(box, box->patching_rect.width).lines, 1);
}

// Also in the layout that nobody looks at.
TEST_F(Textfield, FitsItsBoxInBothLayouts) {
    _jpatcher* const p = new_patcher();
    show(p);
    _jbox* const box = new_textbox(p, "a");
    object_attr_setlong(box, "presentation"_sym, 1);
    // From here on setting the text has to be enough: nothing below asks for a new size, yet both
    // rectangles must grow.
    object_attr_setchar(box->textfield, "editwhenunlocked"_sym, 1);
    const double low[] = {box->patching_rect.height, box->presentation_rect.height};
    set_text(box, "a metronome\nand another\nand a third one");
    EXPECT_GT(box->patching_rect.height, low[0]);
    EXPECT_GT(box->presentation_rect.height, low[1]);
}

TEST_F(Textfield, TellsViewsWhatTheyShow) {
    _jpatcher* p = new_patcher();
    show(p);
    _jbox* box = new_textbox(p, "a");
    // Drops the notes about making the box, so that the comparison below can be exact.
    notified();
    textfield_set_wordwrap(box->textfield, 0);
    textfield_set_selectallonedit(box->textfield, 0); // no view cares
    // An exact match, so a note about selectallonedit would fail the test as well.
    EXPECT_EQ(notified(), "box wordwrap a");
}

TEST_F(Textfield, PaintsThePlaceholderOfEmptyText) {
    _jpatcher* p = new_patcher();
    object* view = (object*)show(p);
    _jbox* box = new_textbox(p, "a", 0, 0, R"("fontsize": 14.0, )");
    t_jsurface* surface = jgraphics_image_surface_create(SURFACE_ARGB, 60, 20);
    // Paints onto a cleared surface and counts the pixels that are clearly covered. The alpha
    // threshold leaves out the faint edges of smoothed letters.
    const auto painted = [&] {
        jgraphics_image_surface_clear(surface, 0, 0, 60, 20);
        canvas = jgraphics_create(surface);
        object_method(box->textfield, "paint"_sym, view);
        // Canvas is emptied before the context is destroyed, so it never points to one that is
        // gone.
        jgraphics_destroy(std::exchange(canvas, nullptr));
        long count = 0;
        for (long i = 0; i < 60 * 20; ++i) {
            _jrgba pixel;
            // Walks row by row: i = 125 is x 5, y 2.
            jgraphics_image_surface_get_pixel(surface, i % 60, i / 60, &pixel);
            count += pixel.alpha > 0.3;
        }
        return count;
    };
    EXPECT_EQ(painted(), 0);
    textfield_set_emptytext(box->textfield, "search"_sym);
    EXPECT_GT(painted(), 20);
    set_text(box, "i");
    // A thin "i" covers a few pixels. The upper bound would be passed if the placeholder were
    // still painted with it.
    EXPECT_TRUE(painted() > 5 && painted() < 30);
    object_method(box->textfield, "seteditview"_sym, view);
    EXPECT_EQ(painted(), 0); // the editor shows it
    jgraphics_surface_destroy(surface);
}

// --- The box's side

static void run_queue() {
    for (int i = 0; i < 10; ++i) // a few elements at a time
        sched_dequeue();
}

// Atoms are appended to the box first and the field is updated afterwards. An update from another
// thread only leaves work for the queue; one on the main thread takes effect at once.
TEST_F(Textfield, FollowsTheAtomsOfItsBox) {
    _jpatcher* p = new_patcher();
    _jbox* box = new_textbox(p, "a", 0, 0, R"("text": "route 1 2", )");
    EXPECT_EQ(text_of(box), "route 1 2");
    atom a;
    atom_setlong(&a, 3);
    atombuf_append(&box->text, nullptr, 1, &a);
    const auto update_elsewhere = [](_jbox* b) {
        // Joining at once means that the request has been made before the test goes on, so the
        // order of events is fixed.
        std::thread([b] { jbox_updatetextfield_safe(b, 1); }).join();
    };
    update_elsewhere(box);
    EXPECT_EQ(text_of(box), "route 1 2"); // the main thread may be drawing it
    atombuf_append(&box->text, nullptr, 1, &a);
    update_elsewhere(box);
    run_queue();
    // Both 3s are there, though the first request was still waiting when the second atom was
    // added.
    EXPECT_EQ(text_of(box), "route 1 2 3 3");

    // The newest text wins, wherever it was made, and none reaches a box that is gone.
    update_elsewhere(box);
    set_text(box, "old");
    atombuf_append(&box->text, nullptr, 1, &a);
    // The request made two steps earlier is still queued with one atom less. When the queue runs,
    // it must not put that older text over this one.
    jbox_updatetextfield(box);
    run_queue();
    EXPECT_EQ(text_of(box), "route 1 2 3 3 3");
    _jbox* gone = new_textbox(p, "b", 0, 0, R"("text": "gone", )");
    update_elsewhere(gone);
    // Freed while its update is waiting; running the queue must not touch it.
    object_free(gone);
    run_queue();
    jbox_settextjustification(box, 2);
    // The field keeps justification in its low three bits, with other values than the box: 2 is 2
    // in both, but the box's 0 is the field's 1.
    EXPECT_EQ(textfield_get_justification(box->textfield) & 7, 2);
    // Out of range, so the box falls back to 0.
    jbox_settextjustification(box, 7);
    EXPECT_EQ(box->textjustification, 0);
    EXPECT_EQ(textfield_get_justification(box->textfield) & 7, 1);
}

using Redraw = CordTest;

// Requests are kept by the box and sent from the queue, and only once a view is there to hear
// them.
TEST_F(Redraw, WaitsUntilSomebodySeesTheBox) {
    _jpatcher* p = new_patcher();
    _jbox *a = new_textbox(p, "a"), *b = new_textbox(p, "b");
    jbox_redraw(a);
    run_queue();
    // The queue has run, but without a view the request stays with the box.
    EXPECT_EQ(a->redrawlevel, 2);
    show(p);
    run_queue();
    EXPECT_NE(notified().find("box redraw a"), std::string::npos);
    jbox_redraw(a);
    jbox_redrawcontents(a); // doesn't replace the stronger request
    std::thread([&] { jbox_redrawcontents(b); }).join();
    // Requests alone tell nobody anything; that happens when the queue runs.
    EXPECT_EQ(notified(), "");
    run_queue();
    const std::string heard = notified();
    EXPECT_NE(heard.find("box redraw a"), heard.npos) << heard;
    EXPECT_NE(heard.find("box redrawcontents b"), heard.npos) << heard;
    jbox_redrawpeers(a);
    run_queue();
    // The peers are the other boxes of the patcher, without the one that asks.
    EXPECT_EQ(notified(), "box redraw b");
}

TEST_F(Redraw, NeedsAViewOfThePatcherItself) {
    _jpatcher *top = new_patcher(), *inner = new_subpatcher(top);
    EXPECT_FALSE(jpatcher_hasvisibleview(inner));
    show(top);
    EXPECT_TRUE(jpatcher_hasvisibleview(top));
    EXPECT_FALSE(jpatcher_hasvisibleview(inner)); // in a window of its own
}

using BoxSwitches = CordTest;

TEST_F(BoxSwitches, SendABoxToTheBackOnce) {
    _jpatcher* p = new_patcher();
    show(p);
    _jbox *a = new_textbox(p, "a"), *b = new_textbox(p, "b");
    // Puts both in a known order, a below b, before either goes to the back.
    jbox_bringtofront(a);
    jbox_bringtofront(b);
    notified();
    jbox_setbackground(b, 1);
    EXPECT_NE(notified().find("box background b"), std::string::npos);
    // Index 0 is the box furthest back.
    EXPECT_EQ(jpatcher_getnthobject(p, 0), b);
    jbox_setbackground(a, 1);
    EXPECT_EQ(jpatcher_getnthobject(p, 0), a);
    notified();
    // Any value but 0 means on, and b is on already. Nothing is told, and b doesn't go behind a a
    // second time.
    jbox_setbackground(b, 5);
    EXPECT_EQ(notified(), "");
    EXPECT_EQ(jpatcher_getnthobject(p, 0), a);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// "lessondesc": a card over the patcher in which one works, while its lesson shows a film. It says
// how lessons go, what to do in a step, or what to do with the finished work. Its patcher holds a
// "lessondescui", which paints the card and lets one drag it.
//
// The player makes one for each text, and hears when it goes: the user may close it.
#include "browser/windows/lessonplayer/player.h"
#include "browser/windows/newbox.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/object/messagerow.h"
#include "patcher/boxes/boxclass.h"
#include "patcher/boxes/facebox.h"
#include "patcher/newpatcher.h"
#include "ui/following.h"
#include "ui/windows/toolwindow.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary_files.h"
#include "zub/jcolor.h"
#include "zub/jgraphics.h"
#include "zub/jsvg.h"
#include "zub/obex.h"
#include "zub/patcherview.h"
#include "zub/path.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <cmath>
#include <cstddef>
#include <cstdio>
#include <utility>

namespace {

// These share the number range of the steps, so a step numbered -1 or 1000 would be taken for one
// of these cards.
enum { CARD_INTRODUCTION = -1, CARD_COMPLETION = 1000 }; // others are steps

// The card frees its patcher itself, but only follows the owner view and the player, which belong
// to others. Following clears these pointers when their objects go, so every use after
// construction has to allow for null.
struct lessondesc {
    object header;
    void* obex;
    object* patcher; // its own, as the next one
    object* view;
    object* ownerview; // over which it lies
    int64_t offset;    // from its left edge to where cards stand
    int64_t step;
    symbol* text;
    _jbox *save, *close, *replay, *closebutton;
    object* player;
    // Set once the card's end is queued or has begun, so that it is queued no more than once.
    int8_t leaving;
};

// The box inside the card's patcher. Its parent is null until lessondesc_makepatcher sets the
// attribute, which is why the mouse methods test it.
struct lessondescui {
    _jbox box;
    lessondesc* parent;
    int64_t step;
    long start[2]; // of a drag: the pointer and the card, on the screen
    _rect startrect;
};

zubclass *s_class, *s_faceclass;
// Zero until find_introduction has read the file; make_introduction sizes both the box and the
// card from it.
_size s_introduction; // of its picture

// Where the user wants the cards: the upper right corner, from that of the view. They begin a
// little over the lesson's page, to which they belong.
_pt s_corner{20, 10};

// --- The face

struct title {
    char text[128];
    double width, height;
};

// The caller owns the font and must destroy it.
t_jfont* card_font(bool bold) {
    return jfont_create(systemfontsym()->name, 0, bold, 12);
}

// Makes the title and measures it in the bold font that lessondescui_paint draws with, so the
// badge fits the translated text. Step 3 gives "Step 3"; a text longer than 127 bytes is cut.
title title_of(int64_t step) {
    title made;
    if (step == CARD_COMPLETION)
        snprintf(made.text, sizeof made.text, "%s", str_tr("Lesson Completed"));
    else if (step == CARD_INTRODUCTION)
        snprintf(made.text, sizeof made.text, "%s", str_tr("How to Use Lessons"));
    else
        snprintf(made.text, sizeof made.text, "%s %ld", str_tr("Step"), (long)step);
    t_jfont* const font = card_font(true);
    jfont_text_measure(font, made.text, &made.width, &made.height);
    jfont_destroy(font);
    return made;
}

_jrgba color_named(symbol* name) {
    // Opaque black stands if the lookup leaves the colour unset.
    _jrgba color{0, 0, 0, 1};
    jcolor_getcolor(name, &color, nullptr);
    return color;
}

void lessondescui_paint(lessondescui* x, void* view) {
    t_jgraphics* const g = patcherview_get_jgraphics(view);
    _rect rect;
    // A nonzero result means the box has no rectangle in this view.
    if (!g || jbox_get_rect_for_view(x, view, &rect))
        return;
    constexpr double corner = 20;
    const title shown = title_of(x->step);
    // The edge is the share of the height that the title bar takes, as gradient stops run from 0
    // to 1. A title 16 high on a card 142 high gives 24 / 142, about 0.17.
    const double width = rect.width, height = rect.height, edge = (shown.height + 8) / height;
    const _jrgba bar = color_named("lesson_step_titlebar"_sym),
                 top = color_named("lesson_step_topgradient"_sym),
                 bottom = color_named("lesson_step_bottomgradient"_sym),
                 border = color_named("lesson_step_border"_sym),
                 badge = color_named("lesson_step_circle"_sym);
    t_jpattern* const fill = jgraphics_pattern_create_linear(0, 0, 0, height);
    // Two stops at the same edge make a sharp line there: the bar colour is even above it, and the
    // gradient from top to bottom colour starts below it.
    const std::pair<double, const _jrgba&> stops[] = {
        {0, bar}, {edge, bar}, {edge, top}, {1, bottom}};
    for (const auto& [at, color] : stops)
        jgraphics_pattern_add_color_stop_rgba(fill, at, color.red, color.green, color.blue,
                                              color.alpha);
    jgraphics_rectangle_rounded(g, 0, 0, width, height, corner, corner);
    jgraphics_set_source(g, fill);
    // Keeps the path, so that the stroke below can outline the same rounded rectangle.
    jgraphics_fill_preserve(g);
    jgraphics_pattern_destroy(fill);
    jgraphics_set_source_jrgba(g, &border);
    jgraphics_set_line_width(g, 1);
    jgraphics_stroke(g);
    // The badge leaves 8 on either side of the title, which is why the text starts at 8. For a
    // title 16 high it is 24 high, with the baseline at 18.
    jgraphics_rectangle_rounded(g, 0, 0, shown.width + 16, shown.height + 8, corner, corner);
    jgraphics_set_source_jrgba(g, &badge);
    jgraphics_fill(g);
    constexpr _jrgba white{1, 1, 1, 1};
    t_jfont* const font = card_font(true);
    jgraphics_set_source_jrgba(g, &white);
    jgraphics_select_jfont(g, font);
    jgraphics_move_to(g, 8, shown.height + 2);
    jgraphics_show_text(g, shown.text);
    jfont_destroy(font);
}

void lessondescui_mousedown(lessondescui* x, void* view, _pt at, long) {
    _rect own;
    if (!x->parent || !x->parent->view || jbox_get_rect_for_view(x, view, &own))
        return;
    // The pointer is kept in screen coordinates because the card's own coordinates move along with
    // it during the drag.
    patcherview_canvas_to_screen(view, own.x + at.x, own.y + at.y, x->start, x->start + 1);
    patcherview_get_rect(x->parent->view, &x->startrect);
}

// Also serves mouseup, so the place where the button is released counts too. Each call starts
// again from the rectangle saved at mousedown and adds the whole distance, so no errors add up
// over a long drag.
void lessondescui_mousedrag(lessondescui* x, void* view, _pt at, long) {
    _rect own, around{};
    if (!x->parent || !x->parent->view || !x->parent->ownerview ||
        jbox_get_rect_for_view(x, view, &own))
        return;
    long now[2];
    patcherview_canvas_to_screen(view, own.x + at.x, own.y + at.y, now, now + 1);
    _rect rect = x->startrect;
    rect.x += (double)(now[0] - x->start[0]);
    rect.y += (double)(now[1] - x->start[1]);
    patcherview_set_rect(x->parent->view, &rect);
    patcherview_get_rect(x->parent->ownerview, &around);
    // Remembered for all later cards, measured from the view's upper right corner to that of the
    // card. A card at 700 with width 220 over a view from 0 to 900 gives 920 - 900 = 20. The
    // introduction card can change this too, though it isn't placed by it.
    s_corner = {rect.x + rect.width - (around.x + around.width), rect.y - around.y};
}

void* face_new(symbol*, long count, atom* atoms) {
    // Without a dictionary among the arguments nothing is allocated and the box isn't made.
    auto* const x =
        object_dictionaryarg(count, atoms) ? (lessondescui*)object_alloc(s_faceclass) : nullptr;
    if (!x)
        return nullptr;
    constexpr long flags =
        boxflag_noborder | boxflag_drawinlast | 8 | boxflag_growy | boxflag_background;
    if (jbox_new(&x->box, flags, count, atoms)) {
        object_free(x);
        return nullptr;
    }
    x->box.firstin = &x->box.header;
    facebox_ready(x, count, atoms);
    return x;
}

// --- What stands on the card

_jbox* new_button(lessondesc* x, const char* label, double left) {
    _jbox* const button =
        new_box(x->patcher, "textbutton", {left, 42, 99, 26}, {{"fontsize", 13}}, str_tr(label));
    if (button)
        object_attach_byptr_register(x, button, "nobox"_sym);
    return button;
}

void new_explanation(lessondesc* x, const char* text, const _rect& place) {
    _jbox* const comment = new_comment(x->patcher, place, 13, str_tr(text), 2);
    if (!comment)
        return;
    constexpr _jrgba white{1, 1, 1, 1};
    object_attr_setjrgba(comment, "textcolor"_sym, &white);
    object_attr_setlong(comment, "textjustification"_sym, 1);
}

// Three columns 120 apart, each with a button 99 wide and its explanation below. The last button
// ends at 266 + 99 = 365, which leaves 20 of the 385 on the right.
_size make_completion(lessondesc* x) {
    x->save = new_button(x, "Save", 26);
    x->close = new_button(x, "Close", 146);
    x->replay = new_button(x, "Replay", 266);
    new_explanation(x, "your work in a new file", {27, 75, 97, 38});
    new_explanation(x, "without saving your patcher", {146, 75, 99, 38});
    new_explanation(x, "the lesson video", {270, 75, 90, 38});
    return {385, 142};
}

// Hands the picture back so that lessondesc_makepatcher can raise it above boxes made later. A
// picture of 300 by 200 gives a card of 320 by 246: 10 at each side, 36 above and 10 below.
_size make_introduction(lessondesc* x, _jbox** picture) {
    *picture =
        new_box(x->patcher, "svgcolor", {10, 36, s_introduction.width, s_introduction.height},
                {{"draggable", 0}, {"freesize", 1}});
    if (*picture)
        object_attr_setsym(*picture, "filename"_sym, "lessonintro.svg"_sym);
    return {s_introduction.width + 20, s_introduction.height + 46};
}

// The width is fixed and the height follows the text, laid out at 204 because the markup box has a
// border of 8 on both sides of 220. Font and size have to match those of the markup, or the lines
// would break elsewhere.
_size size_of_step(const lessondesc* x) {
    t_jfont* const font = card_font(false);
    t_jtextlayout* const layout = jtextlayout_create();
    double width, height, line;
    long lines = 0;
    jtextlayout_set(layout, x->text->name, font, 0, 0, 204, 1000, 9, 0);
    jtextlayout_measuretext(layout, 0, -1, 0, &width, &height, &lines);
    // Only the height matters here, as that of a single line. With three lines of 14.6 the card
    // becomes (3 + 1) * 15 + 32 = 92 high; the additional line is spare room.
    jfont_text_measure(font, "foo", &width, &line);
    jtextlayout_destroy(layout);
    jfont_destroy(font);
    return {220, (double)(lines + 1) * std::floor(line + 0.5) + 32};
}

// Fails only if the patcher itself can't be made; a box that fails is left out. The patcher starts
// at a provisional size, since the real one is known only after its contents are made or measured.
bool lessondesc_makepatcher(lessondesc* x) {
    _dictionary* const d = dictionary_sprintf("@defrect 0 0 1000 1000 @bgcolor 1. 1. 1. 0. "
                                              "@presentation 0 @boxfadetime 0 @noedit 1");
    dictionary_appendsym(d, "toolbarid"_sym, ps_);
    x->patcher = (object*)newpatcher_fromdictionary(d);
    if (!x->patcher)
        return false;
    for (symbol* const bar : {"enablehscroll"_sym, "enablevscroll"_sym})
        object_attr_setchar(x->patcher, bar, 0);
    object_attr_setchar(x->patcher, "locked"_sym, 1);
    constexpr _jrgba clear{1, 1, 1, 0};
    object_attr_setcolor(x->patcher, "locked_bgcolor"_sym, &clear);
    _jbox* picture = nullptr;
    // The first two functions also put their boxes into the patcher, so this has to come after it
    // exists.
    const _size size = x->step == CARD_COMPLETION     ? make_completion(x)
                       : x->step == CARD_INTRODUCTION ? make_introduction(x, &picture)
                                                      : size_of_step(x);
    const _rect whole{0, 0, size.width, size.height};
    jpatcher_set_defrect(x->patcher, &whole);
    // On a card 220 wide this runs from 201 to 214, in the right end of the title bar.
    x->closebutton = new_box(x->patcher, "closebutton", {size.width - 19, 5, 13, 13});
    if (x->closebutton)
        object_attach_byptr_register(x, x->closebutton, "nobox"_sym);
    // The face covers the whole card and draws its background. It needs the parent to reach the
    // card's view when dragged.
    if (_jbox* const face =
            new_box(x->patcher, "lessondescui", whole, {{"stepnumber", (double)x->step}}))
        object_attr_setobj(face, "parent"_sym, x);
    _jbox* const markup = new_box(x->patcher, "markup", {0, 24, size.width, size.height - 16},
                                  {{"border", 8}, {"fontsize", 12}});
    if (markup) {
        constexpr _jrgba white{1, 1, 1, 1};
        object_attr_setsym(markup, "fontname"_sym, systemfontsym());
        object_attr_setjrgba(markup, "textcolor"_sym, &white);
    }
    // The picture stands in front of the empty markup. If it couldn't be made, the introduction
    // shows its text instead, as a step does. On the completion card the markup stays empty and
    // isn't raised, as it would lie over the buttons.
    if (picture) {
        object_method(picture, "bringtofront"_sym);
    } else if (markup && x->step != CARD_COMPLETION) {
        object_method(markup, "bringtofront"_sym);
        object_method(markup, "prepend2"_sym, x->text->name);
    }
    // Lets notify hear when the patcher is freed from elsewhere, which ends the card.
    object_attach_byptr_register(x, x->patcher, "nobox"_sym);
    return true;
}

// --- Where it lies

void lessondesc_positionview(lessondesc* x) {
    _rect around{}, rect{};
    patcherview_get_rect(x->ownerview, &around);
    jpatcher_get_defrect(x->patcher, &rect);
    // Where cards stand, in the coordinates of the owner view's rectangle. The introduction is
    // centred on it; other cards put their right side at it plus s_corner.x. With a view at 100,
    // an offset of 600, a corner of 20 and a width of 220, the card runs from 500 to 720.
    const double edge = around.x + (double)x->offset;
    if (x->step == CARD_INTRODUCTION) {
        rect.x = edge - rect.width / 2;
        rect.y = around.y + 30;
    } else {
        rect.x = edge + s_corner.x - rect.width;
        rect.y = around.y + s_corner.y;
    }
    jpatcher_set_defrect(x->patcher, &rect);
}

// Opens the card's window, both at creation and on the "vis" message. A former view is freed
// first, so a card has one at most.
void vis(lessondesc* x) {
    object_freefollowed(x, x->view);
    if (!x->patcher || !x->ownerview)
        return;
    _dictionary* const d = dictionary_sprintf(
        "@autodismiss 0 @followownerview 1 @ignorekeypresses 1 @borderthickness 0. "
        "@bordercornersize 2. @candragbackground 1");
    // The popover is made from the patcher, so the rectangle has to be set beforehand.
    lessondesc_positionview(x);
    object_follow(x, x->view, toolwindow_newpopover(x->patcher, x->ownerview, d));
    // Without a view the card still exists, and isvisible answers 0.
    if (!x->view)
        return;
    object_attr_setobj(x->view, "owner"_sym, x);
    object_method(x->view, "vis"_sym);
}

long isvisible(const lessondesc* x) {
    return x->view && object_attr_getchar(x->view, "visible"_sym);
}

// --- Life

void leave(lessondesc* x) {
    // A click on the close button and the view's disappearance can both lead here, and a second
    // queued free would hit a dead object. The free is deferred because the callers are still
    // running inside the card's own methods.
    if (!std::exchange(x->leaving, 1))
        defer_low(x, (method)object_free, nullptr, 0, nullptr);
}

void notify(lessondesc* x, symbol*, symbol* message, void* sender, void*) {
    if (message == "free"_sym) {
        // Has to be found out before object_forget clears the pointers it compares. The card can't
        // go on without its patcher or owner view, but it survives the loss of its view or player.
        const bool last = sender == x->patcher || sender == x->ownerview;
        object_forget(sender, {&x->view, &x->patcher, &x->ownerview, &x->player});
        if (last)
            leave(x);
    } else if (message == "mousedown"_sym && sender) {
        // Tested before the player, so the card can be closed even when the player is gone. The
        // sender was checked for null above, because buttons this card doesn't have are null and
        // would otherwise match.
        if (sender == x->closebutton)
            leave(x);
        else if (!x->player)
            return;
        else if (sender == x->close)
            lessonwindow_closeworkpatcher(x->player);
        else if (sender == x->save)
            lessonwindow_saveworkpatcher(x->player);
        else if (sender == x->replay)
            lessonwindow_replaylessonvideo(x->player);
    }
}

// Reads the picture's size for make_introduction, so it has to run before the patcher is made. A
// width other than zero means it is known already; after a failure the next card tries again.
void find_introduction() {
    char name[2048] = "lessonintro.svg";
    t_pathid folder = 0;
    uint32_t type = 0;
    if (s_introduction.width || locatefile_extended(name, &folder, &type, nullptr, 0))
        return;
    if (t_jsvg* const picture = jsvg_create_from_file(name, folder)) {
        jsvg_get_size(picture, &s_introduction.width, &s_introduction.height);
        jsvg_destroy(picture);
    }
}

// Makes the card and shows it at once. The owner view is followed first, because vis does nothing
// without it. A null text counts as empty.
void* lessondesc_new(object* ownerview, object* player, long step, const char* text, long offset) {
    auto* const x = (lessondesc*)object_alloc(s_class);
    if (!x)
        return nullptr;
    object_follow(x, x->ownerview, ownerview);
    object_follow(x, x->player, player);
    x->step = step;
    x->offset = offset;
    x->text = gensym(text ? text : "");
    find_introduction();
    if (!lessondesc_makepatcher(x)) {
        // Runs lessondesc_free, which therefore has to cope with a card that has no patcher or
        // view.
        object_free(x);
        return nullptr;
    }
    vis(x);
    return x;
}

void lessondesc_free(lessondesc* x) {
    // Freeing the patcher below can bring its "free" message to notify, which calls leave. With
    // this set, leave doesn't queue a second free of the card.
    x->leaving = 1;
    // The view is only let go here, not freed, and the owner view and player live on.
    for (object** const place : {&x->ownerview, &x->player, &x->view})
        object_follow(x, *place, nullptr);
    object_freefollowed(x, x->patcher);
}

} // namespace

void lessoncard_initclass() {
    // With ATYPE_CANT the constructor gets plain C arguments instead of atoms, so whoever makes a
    // card must pass exactly the types that lessondesc_new takes.
    zubclass* c = s_class = class_new("lessondesc", (method)lessondesc_new, (method)lessondesc_free,
                                      sizeof(lessondesc), nullptr, ATYPE_CANT, 0);
    class_obexoffset_set(c, offsetof(lessondesc, obex));
    class_addrow(c, {.name = "step",
                     .type = "long",
                     .flags = ATTR_FLAG_NOSET,
                     .offset = offsetof(lessondesc, step)});
    // Binding patcherview_invis to leave means that a card doesn't outlive being hidden: it is
    // freed rather than kept for another showing.
    const messagerow messages[] = {
        {"vis", (method)vis},
        {"patcherview_invis", (method)leave},
        {"isvisible", (method)isvisible},
        {"notify", (method)notify},
    };
    class_addmessages(c, messages);
    class_register("nobox"_sym, c);

    // Registered as a box so that new_box can find it by name when lessondesc_makepatcher asks for
    // the face; this must happen before the first card is made.
    c = s_faceclass = boxclass_new<lessondescui>("lessondescui", face_new, jbox_free);
    class_addrow(c, {.name = "stepnumber",
                     .type = "long",
                     .offset = offsetof(lessondescui, step),
                     .marks = "invisible paint"});
    class_addrow(c, {.name = "parent",
                     .type = "object",
                     .offset = offsetof(lessondescui, parent),
                     .marks = "invisible"});
    const messagerow facemessages[] = {
        {"paint", (method)lessondescui_paint},
        {"mousedown", (method)lessondescui_mousedown},
        {"mousedrag", (method)lessondescui_mousedrag},
        {"mouseup", (method)lessondescui_mousedrag},
    };
    class_addmessages(c, facemessages);
    class_register("box"_sym, c);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

/*
 * Draws one month as seven equal rows, a title and six weeks, and turns presses on it into a day's
 * menu or a change of month. Painting and pressing both map a cell number to a date and ask the
 * model for that day's state, so what is drawn and what can be clicked agree. Painting the title
 * also stores where the arrows are and whether they are enabled, and mouse-up goes by what the
 * last paint stored. A press on a day runs its menu inside the mouse-down handler, so the box may
 * be gone before that handler ends.
 */
#include "browser/windows/calendar/calendargrid.h"

#include "graphics/themecolor.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/watch.h"
#include "patcher/boxes/boxclass.h"
#include "patcher/boxes/facebox.h"
#include "patcher/startupclasses.h"
#include "zub/class.h"
#include "zub/jgraphics.h"
#include "zub/obex.h"
#include "zub/patcherview.h"
#include "zub/popupmenu.h"
#include "zub/registry.h"
#include "zub/style.h"
#include "zub/systime.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <chrono>
#include <cstdio>

// --- Months

static long length_of(long year, long month) {
    using namespace std::chrono;
    // `last` lets the library settle leap years: February gives 29 for 2024 and 28 for 2023. The
    // month has to be 1 to 12, since the day is unspecified for others.
    const year_month_day_last end{std::chrono::year((int)year) /
                                  std::chrono::month((unsigned)month) / last};
    return (unsigned)end.day();
}

// The weekday comes from a count of days, hence the conversion to sys_days. March 2024 begins on a
// Friday, so it gives first 5, previouslength 29 and length 31. January takes December's 31
// directly, which spares a step into the year before.
void calendargrid_firstdayofmonth(long year, long month, long* first, long* previouslength,
                                  long* length) {
    using namespace std::chrono;
    const sys_days start{std::chrono::year((int)year) / std::chrono::month((unsigned)month) / 1};
    *first = (long)weekday(start).c_encoding();
    *previouslength = month == 1 ? 31 : length_of(year, month - 1);
    *length = length_of(year, month);
}

// Made for steps of 1 or -1: a month that leaves 1 to 12 lands on the other end, however far it
// went. December 2024 plus 1 makes month 13, which becomes January 2025.
static void step(long& year, long& month, int by) {
    month += by;
    if (month < 1 || month > 12) {
        month = month < 1 ? 12 : 1;
        year += by;
    }
}

// Counts days from the cell of the 1st, then moves what falls outside into the neighbouring month.
// With Monday first, March 2024 has its 1st in cell 4: cell 0 gives day -3, plus 29 is 26
// February, and cell 41 gives day 38, minus 31 is 7 April.
griddate calendargrid_dateofcell(long year, long month, bool mondayfirst, long cell) {
    long first, previouslength, length;
    calendargrid_firstdayofmonth(year, month, &first, &previouslength, &length);
    // Renumbers the weekday from Sunday-first to Monday-first: Sunday goes from 0 to 6, Monday
    // from 1 to 0.
    if (mondayfirst)
        first = (first + 6) % 7;
    griddate date{year, month, cell - first + 1, true};
    if (date.day >= 1 && date.day <= length)
        return date;
    date.inmonth = false;
    // Has to be settled before the day is corrected, because step needs the direction afterwards.
    // For cells 0 to 41 one correction is enough: the day lies between -5 and 42, and no month is
    // shorter than 28 days.
    const bool before = date.day < 1;
    date.day += before ? previouslength : -length;
    step(date.year, date.month, before ? -1 : 1);
    return date;
}

// --- The box

namespace {

// Five weeks would be too few: a month of 31 days that begins in the last column needs 6 + 31 = 37
// cells.
constexpr long cells = 42;

// The box comes first because x itself is handed to the jbox functions. Year and month are what is
// shown now, and step keeps the month within 1 to 12, which the title's table of names depends on.
struct calendargrid {
    _jbox box;
    _jrgba bgcolor, color, elementcolor;
    long year, month;
    long currentyear, currentmonth; // the newest that can be shown
    long highlighted;               // the cell whose menu is open, or -1
    _rect previous, next;           // the arrows, as they were last drawn
    object* model;
    uint8_t firstweekday; // 2: Monday
    uint8_t menudone;     // during this press
    // Written by paint_title and read by mouse-up, so they describe the month that was painted
    // last.
    uint8_t previousenabled, nextenabled;
};

zubclass* s_class;

struct cellstate {
    griddate date;
    bool istoday;
    long state;
};

// Shared by painting and mouse-down. Today is passed in, so one paint compares all its cells with
// the same date. A day of a neighbouring month can be today as well, for instance the 1st of this
// month seen at the end of the month before.
cellstate calendargrid_getstate(const calendargrid* x, long cell, const datetime& today) {
    cellstate found{};
    found.date = calendargrid_dateofcell(x->year, x->month, x->firstweekday == 2, cell);
    const griddate& date = found.date;
    found.istoday = date.year == today.year && date.month == today.month && date.day == today.day;
    // The state stays 0 without a model and for days outside the month. Such cells get no coloured
    // fill, and a click on them opens no menu.
    if (date.inmonth && x->model)
        object_method(x->model, "getdaystate"_sym, date.year, date.month, date.day, &found.state);
    return found;
}

// --- Painting

void set_color(t_jgraphics* g, symbol* name) {
    const _jrgba color = theme_color(name);
    jgraphics_set_source_jrgba(g, &color);
}

void fill(t_jgraphics* g, symbol* color, const _rect& r) {
    set_color(g, color);
    jgraphics_rectangle(g, r.x, r.y, r.width, r.height);
    jgraphics_fill(g);
}

void fill_triangle(t_jgraphics* g, symbol* color, _pt a, _pt b, _pt c) {
    set_color(g, color);
    jgraphics_triangle(g, a.x, a.y, b.x, b.y, c.x, c.y);
    jgraphics_fill(g);
}

// Centred. Answers its height.
double draw_text(t_jgraphics* g, const char* text, t_jfont* font, symbol* color, const _rect& r) {
    t_jtextlayout* const layout = jtextlayout_create();
    const _jrgba shown = theme_color(color);
    jtextlayout_set(layout, text, font, r.x, r.y, r.width, r.height, 4 | 32, TEXTLAYOUT_ONELINE);
    jtextlayout_settextcolor(layout, &shown);
    jtextlayout_draw(layout, g);
    double width = 0, height = 0;
    long lines = 0;
    jtextlayout_measuretext(layout, 0, -1, 0, &width, &height, &lines);
    jtextlayout_destroy(layout);
    return height;
}

// The vertical lines start one row down to leave the title undivided. With k from 0 to 6 the right
// and bottom edges get no line of their own.
void paint_lines(t_jgraphics* g, double width, double height) {
    set_color(g, "toolbar_enabled_off"_sym);
    jgraphics_set_line_width(g, 1);
    for (int k = 0; k < 7; ++k) {
        const double x = width / 7 * k, y = height / 7 * k;
        jgraphics_move_to(g, x, height / 7);
        jgraphics_line_to(g, x, height);
        jgraphics_stroke(g);
        jgraphics_move_to(g, 0, y);
        jgraphics_line_to(g, width, y);
        jgraphics_stroke(g);
    }
}

// Does more than paint: it works out the arrows' places and whether each may be used. The measured
// height of the title is needed for that, so the text is drawn first.
void paint_title(calendargrid* x, t_jgraphics* g, double width, double rowheight) {
    static constexpr const char* months[] = {"January",   "February", "March",    "April",
                                             "May",       "June",     "July",     "August",
                                             "September", "October",  "November", "December"};
    fill(g, "inspector_header_background"_sym, {0, 0, width, rowheight});
    fill(g, "inspector_headerline"_sym, {0, 0, width, 1});
    char title[256];
    snprintf(title, sizeof title, "%s %ld", str_tr(months[x->month - 1]), x->year);
    t_jfont* const font = jfont_create(jbox_get_fontname(x)->name, 0, 0, 14);
    const double textheight =
        draw_text(g, title, font, "zubwindow_posttext"_sym, {0, 0, width, rowheight});
    jfont_destroy(font);

    constexpr double room = 105; // for the title, between the arrows
    // At a width of 240 the title's room starts at 67.5, which puts the arrows at 45.5 and 186.5,
    // each 6 wide. The 3 added to y and the 6 taken from the height keep them centred on the text.
    const double start = (width - room) / 2, y = (rowheight - textheight) / 2 + 3;
    // January 2009 is the earliest month that can be shown; from there the arrow back is disabled.
    // The other end is the month in which the box was made.
    x->previousenabled = x->year > 2009 || (x->year == 2009 && x->month > 1);
    x->nextenabled =
        x->year < x->currentyear || (x->year == x->currentyear && x->month < x->currentmonth);
    x->previous = {start - 22, y, 6, textheight - 6};
    x->next = {start + room + 14, y, 6, textheight - 6};
    const auto color = [](bool enabled) {
        return enabled ? "toolbar_enabled_off"_sym : "toolbar_disabled_active"_sym;
    };
    const _rect& p = x->previous;
    const _rect& n = x->next;
    fill_triangle(g, color(x->previousenabled), {p.x, p.y + p.height / 2}, {p.x + p.width, p.y},
                  {p.x + p.width, p.y + p.height});
    fill_triangle(g, color(x->nextenabled), {n.x + n.width, n.y + n.height / 2}, {n.x, n.y},
                  {n.x, n.y + n.height});
}

void paint_cell(t_jgraphics* g, const cellstate& cell, bool highlighted, const _rect& r,
                t_jfont* font) {
    // The cell is taken as a square as wide as its column. In a box that is not square it
    // therefore starts at the top of its row without matching the row's height.
    const double c = r.width;
    // The open menu's highlight outranks success, and success outranks plain activity. The inset
    // of 0.5 leaves part of the grid lines visible, and the small triangle, pointing down, marks a
    // day that has a menu to offer.
    if (cell.state) {
        fill(g,
             highlighted       ? "inspector_selectedrow"_sym
             : cell.state == 2 ? "calendar_success"_sym
                               : "calendar_activity"_sym,
             {r.x + 0.5, r.y + 0.5, c - 1, c - 1});
        fill_triangle(g, "toolbar_enabled_off"_sym, {r.x + 0.4 * c, r.y + 0.75 * c},
                      {r.x + 0.6 * c, r.y + 0.75 * c}, {r.x + 0.5 * c, r.y + 0.85 * c});
    }
    char number[24];
    snprintf(number, sizeof number, "%ld", cell.date.day);
    draw_text(g, number, font,
              cell.date.inmonth ? "zubwindow_posttext"_sym : "toolbar_disabled_active"_sym, r);
    if (cell.istoday) {
        set_color(g, "toolbar_enabled_off"_sym);
        jgraphics_set_line_width(g, 2);
        jgraphics_rectangle(g, r.x + 1, r.y + 1, c - 2, c - 2);
        jgraphics_stroke(g);
    }
}

void calendargrid_paint(calendargrid* x, void* view) {
    t_jgraphics* const g = patcherview_get_jgraphics(view);
    _rect rect;
    // A result other than 0 means that there is no rectangle for this view, and nothing is
    // painted.
    if (!g || jbox_get_rect_for_view(x, view, &rect))
        return;
    const double column = rect.width / 7, row = rect.height / 7;
    fill(g, "browser_background"_sym, {0, 0, rect.width, rect.height});
    paint_lines(g, rect.width, rect.height);
    paint_title(x, g, rect.width, row);
    datetime today;
    systime_datetime(&today);
    const char* const fontname = jbox_get_fontname(x)->name;
    t_jfont* const regular = jfont_create(fontname, 0, 0, 12);
    t_jfont* const bold = jfont_create(fontname, 0, 1, 12);
    for (long i = 0; i < cells; ++i) {
        const cellstate cell = calendargrid_getstate(x, i, today);
        // The added row skips the title: cell 10 lands in column 3 of row 2. Mouse-down undoes
        // this with 7 * row + column - 7, so both have to change together.
        paint_cell(g, cell, i == x->highlighted,
                   {column * (double)(i % 7), row * (double)(i / 7 + 1), column, column},
                   cell.state ? bold : regular);
    }
    jfont_destroy(regular);
    jfont_destroy(bold);
}

// --- Mouse

// The menu handles events: whatever closes the window frees the box meanwhile.
void open_menu(calendargrid* x, void* view, long cell, const griddate& date, const _rect& place) {
    datetime day{};
    day.year = (int32_t)date.year;
    day.month = (int32_t)date.month;
    day.day = (int32_t)date.day;
    t_jpopupmenu* menu = nullptr;
    object_method(x->model, "calendarmenu"_sym, &day, &menu);
    if (!menu)
        return;
    // Must exist before the menu runs, to tell afterwards whether x may still be touched.
    const ObjectWatch there(x);
    x->highlighted = cell;
    jbox_redraw(&x->box);
    // The cell's place is relative to the box, but the menu wants screen coordinates. The box's
    // corner is converted through the view, and the cell's offset is added to it.
    _rect box{};
    jbox_get_rect_for_view(x, view, &box);
    long left = 0, top = 0;
    patcherview_canvas_to_screen(view, box.x, box.y, &left, &top);
    const int chosen = jpopupmenu_popup_belowrect(
        menu, {(double)left + place.x, (double)top + place.y, place.width, place.height}, 0);
    // 0 means that nothing was chosen. The model is tested again because calendargrid_notify may
    // have cleared it while the menu was open. The message can itself end the box, so the watch is
    // asked once more below, after the menu has been destroyed in either case.
    if (there && chosen && x->model)
        object_method(x->model, "menuresult"_sym, (long)chosen);
    jpopupmenu_destroy(menu);
    if (!there)
        return;
    x->highlighted = -1;
    x->menudone = 1;
    jbox_redraw(&x->box);
}

// Handles the six weeks; a press in row 0, the title, is left to mouse-up. The size is checked
// first because it becomes a divisor.
void calendargrid_mousedown(calendargrid* x, void* view, _pt at, long) {
    _rect rect;
    if (jbox_get_rect_for_view(x, view, &rect) || rect.width <= 0 || rect.height <= 0)
        return;
    const double width = rect.width / 7, height = rect.height / 7;
    const long row = (long)(at.y / height), column = (long)(at.x / width);
    if (row < 1 || row > 6 || column < 0 || column > 6 || !x->model)
        return;
    datetime today;
    systime_datetime(&today);
    const long cell = 7 * row + column - 7;
    const cellstate clicked = calendargrid_getstate(x, cell, today);
    if (clicked.date.inmonth && clicked.state)
        open_menu(x, view, cell, clicked.date,
                  {(double)column * width, (double)row * height, width, height});
}

// An arrow acts on release, with 4 added on every side, so its 6 units of width take clicks over
// 14. The redraw after a step also renews the arrows' enabled state. A release elsewhere clears
// the mark that a menu left, or does nothing.
void calendargrid_mouseup(calendargrid* x, void*, _pt at, long) {
    const auto hits = [at](const _rect& r) {
        constexpr double around = 4;
        return jgraphics_ptinrect(at, {r.x - around, r.y - around, r.width + 2 * around,
                                       r.height + 2 * around}) != 0;
    };
    if (x->previousenabled && hits(x->previous))
        step(x->year, x->month, -1);
    else if (x->nextenabled && hits(x->next))
        step(x->year, x->month, 1);
    else if (x->menudone)
        x->menudone = 0;
    else
        return;
    jbox_redraw(&x->box);
}

// --- Life

long set_model(calendargrid* x, void*, long count, atom* atoms) {
    // Leaves the old model first, so that its later messages no longer arrive here. Setting no
    // value at all just clears the model.
    if (x->model)
        object_detach_byptr(x, x->model);
    x->model = count > 0 ? (object*)atom_getobj(atoms) : nullptr;
    if (x->model)
        object_attach_byptr_register(x, x->model, "nobox"_sym); // it may go first
    return KERR_NONE;
}

// Lets go of a model that is being freed, so that neither painting nor calendargrid_free uses it
// afterwards. The base box gets each message too.
void* calendargrid_notify(calendargrid* x, symbol* name, symbol* message, void* sender,
                          void* data) {
    if (message == "free"_sym && sender == x->model)
        x->model = nullptr;
    return jbox_notify(&x->box, name, message, sender, data);
}

void* calendargrid_new(symbol*, long count, atom* atoms) {
    auto* const x = facebox_new<calendargrid>(s_class, count, atoms);
    if (!x)
        return nullptr;
    datetime now;
    systime_datetime(&now);
    // The month of creation is both the one shown first and the newest allowed, so the arrow
    // forward starts out disabled.
    x->year = x->currentyear = now.year;
    x->month = x->currentmonth = now.month;
    x->firstweekday = (uint8_t)sysdateformat_getfirstweekday();
    x->highlighted = -1;
    facebox_ready(x, count, atoms);
    return x;
}

void calendargrid_free(calendargrid* x) {
    jbox_free(&x->box);
    // Without this a model that outlives the box would go on notifying freed memory.
    if (x->model)
        object_detach_byptr(x, x->model);
}

} // namespace

void calendargrid_initclass() {
    if (s_class)
        return;
    zubclass* const c = boxclass_new<calendargrid>(
        "calendargrid", calendargrid_new, calendargrid_free, "0. 0. 200. 200.", boxflag_fontattr);
    class_addstyleattr(c, "bgcolor", "Background Color", "bgcolor",
                       offsetof(calendargrid, bgcolor));
    class_addstyleattr(c, "color", "Event 1 Color", "color", offsetof(calendargrid, color));
    class_addstyleattr(c, "elementcolor", "Event 2 Color", "elementcolor",
                       offsetof(calendargrid, elementcolor));
    // The setter is what attaches the box to its model. Writing the field directly would skip
    // that, and the model's end would go unnoticed.
    class_addrow(c, {.name = "model",
                     .type = "object",
                     .flags = ATTR_FLAG_USER_NOSET,
                     .offset = offsetof(calendargrid, model),
                     .set = set_model,
                     .marks = "invisible"});
    class_addmessages(c, {
                             {"notify", (method)calendargrid_notify},
                             {"mousedown", (method)calendargrid_mousedown},
                             {"mouseup", (method)calendargrid_mouseup},
                             {"paint", (method)calendargrid_paint},
                         });
    class_register("box"_sym, c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

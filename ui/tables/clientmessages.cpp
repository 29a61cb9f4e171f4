// What a table asks its client, and tells it. Nothing of the table is touched after a message that
// hasn't been looked up again: the client may have freed it.
#include "graphics/themecolor.h"
#include "kernel/object/symbol_literal.h"
#include "ui/dialogs/fontpanel.h"
#include "ui/tables/jdataview.h"
#include "ui/tables/tabletexts.h"
#include "ui/windows/jclue.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/format.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <string>
#include <utility>

// The function with which the client answers, or null.
static method answer(_jdataview* x, symbol* message) {
    // A null client or a null message counts as no answer, so the result of message_of can be
    // handed in unchecked. method_false is turned into null as well, which leaves callers a single
    // test before they call.
    const method found = x->client && message ? zgetfn(x->client, message) : nullptr;
    return found == (method)method_false ? nullptr : found;
}

// Messages about a cell need all three.
static bool complete(const _jdataview* x, const symbol* column, const void* row) {
    // A row of null means that there is no row, so a client can't use 0 to identify one of its
    // rows.
    return column && row && x->client;
}

// The message that the column has for that purpose, or null.
static symbol* message_of(_jdataview* x, symbol* column, symbol* _jcolumn::*message) {
    // The last parameter is a pointer to a member: &_jcolumn::cellclick, say, picks that field of
    // the newest column of the name. A column without a message for the purpose gives null, which
    // answer takes as nothing to ask.
    const _jcolumn* const c = column ? jdataview_getnamedcolumn(x, column) : nullptr;
    return c ? c->*message : nullptr;
}

// --- Contents

long jdataview_getcelltext(_jdataview* x, symbol* column, void* row, char* text, long size) {
    *text = 0;
    // The text is already empty here, so a caller that ignores the -1 still has a valid string.
    if (!complete(x, column, row))
        return -1;
    object_method(x->client, "getcelltext"_sym, column, row, text, size);
    return 0;
}

// Unlike jdataview_getcelltext this looks for the function first. A client that doesn't have it
// gives -1, which a caller can tell from a text of length 0.
long jdataview_getcelltextlength(_jdataview* x, symbol* column, void* row, long* length) {
    *length = 0;
    const method ask = complete(x, column, row) ? answer(x, "getcelltextlength"_sym) : nullptr;
    if (!ask)
        return -1;
    ask(x->client, column, row, length);
    return 0;
}

// The theme's colour is put in first and remains unless the column names a message for it and the
// client has a function for that message. The client may also leave the colour as it finds it.
void jdataview_getcelltextcolor(_jdataview* x, symbol* column, void* row, _jrgba* color) {
    *color = theme_color("zubwindow_posttext"_sym);
    if (complete(x, column, row))
        if (const method ask = answer(x, message_of(x, column, &_jcolumn::celltextcolor)))
            ask(x->client, column, row, color);
}

void jdataview_getcelltextstyle(_jdataview* x, symbol* column, void* row, long* style,
                                long* alignment) {
    *style = *alignment = 0;
    // Both results are 0 by now, so a client needs to write only the one it wants to change.
    if (complete(x, column, row))
        if (const method ask = answer(x, message_of(x, column, &_jcolumn::celltextstyle)))
            ask(x->client, column, row, style, alignment);
}

// The indent is the column's spacing times the level that the client gives: a spacing of 12 and a
// level of 3 make 36. With a spacing of 0 the client isn't asked at all.
double jdataview_getcellindent(_jdataview* x, symbol* column, void* row) {
    const _jcolumn* const c = column ? jdataview_getnamedcolumn(x, column) : nullptr;
    const double spacing = c ? c->indentspacing : 0;
    if (spacing == 0 || !complete(x, column, row))
        return 0;
    const method ask = answer(x, "getcellindentlevel"_sym);
    // The result of a method is a pointer by type and can't become a double directly, hence the
    // step through long.
    return ask ? spacing * (double)(long)ask(x->client, column, row) : 0;
}

// On entry count is the room in value, on return the number of atoms found. A client without the
// function gives 0 atoms and still a result of 0; only an incomplete request gives -1.
long jdataview_getcellvalue(_jdataview* x, symbol* column, void* row, long* count, atom* value) {
    // The room is remembered and the count set to 0 in one step, so that each early way out
    // reports no atoms.
    const long wanted = std::exchange(*count, 0);
    if (!complete(x, column, row))
        return -1;
    if (const method ask = answer(x, "getcellvalue"_sym)) {
        // Emptied atoms let the loop below see how far the client has written, even if it never
        // sets the count.
        std::fill_n(value, wanted, atom{});
        *count = wanted;
        // The client is told the room and may lower it. If it writes 3 atoms into a room of 128
        // and leaves the count alone, the loop takes 128 down to 3.
        ask(x->client, column, row, count, value);
        *count = std::clamp(*count, 0L, 512L);
        // A count above the room is left as it is, since atoms past the room weren't emptied here
        // and their type would say nothing.
        while (*count > 0 && *count <= wanted && value[*count - 1].type == ATYPE_NOTHING)
            --*count; // the client has written nothing there
    }
    return 0;
}

long jdataview_getcellunitsyms(_jdataview* x, symbol* column, void* row, long* count,
                               atom** units) {
    *count = 0;
    *units = nullptr;
    if (!complete(x, column, row))
        return -1;
    // The result 0 says only that the client was asked. Whether there are units is for the caller
    // to see from count and units, which start as 0 and null.
    object_method(x->client, "getcellunitsyms"_sym, column, row, count, units);
    return 0;
}

long jdataview_getcellmenu(_jdataview* x, symbol* column, void* row, long* count, atom* items,
                           char** enabled, long* ticked) {
    *count = 0;
    *enabled = nullptr;
    if (!complete(x, column, row))
        return -1;
    // The items aren't emptied first, unlike the atoms in jdataview_getcellvalue, so only the
    // first count of them mean anything. The count is then held to 0 to 512: -1 becomes 0 and 600
    // becomes 512. What ticked holds before the call is up to the caller.
    object_method(x->client, "getcellmenu"_sym, column, row, count, items, enabled, ticked);
    *count = std::clamp(*count, 0L, 512L);
    return 0;
}

long jdataview_getcellicon(_jdataview* x, symbol* column, void* row, t_jsurface** icon) {
    *icon = nullptr;
    if (!complete(x, column, row))
        return -1;
    // Here the client's own result is passed on, where the neighbouring functions return 0 once
    // they have asked.
    return (long)object_method(x->client, "getcellicon"_sym, column, row, icon);
}

// The text must have room for 2048 bytes, as that is the size the client is told.
long jdataview_getcelltooltip(_jdataview* x, symbol* column, void* row, _rect cell, char* text) {
    *text = 0;
    if (!complete(x, column, row))
        return -1;
    // The rectangle goes by value between pointers, so the call needs the function's real
    // signature instead of the general method type. Without such a function the text stays empty
    // and the result is still 0.
    if (const method ask = answer(x, "getcelltooltip"_sym))
        ((void (*)(void*, symbol*, void*, _rect, char*, long))ask)(x->client, column, row, cell,
                                                                   text, 2048);
    return 0;
}

long jdataview_getcelldescription(_jdataview* x, symbol* column, void* row, char* text) {
    *text = 0;
    if (!complete(x, column, row))
        return -1;
    object_method(x->client, "getcelldescription"_sym, column, row, text);
    return 0;
}

long jdataview_getcellfiletypes(_jdataview* x, symbol* column, void* row, long* count,
                                uint32_t** types, char* allocated) {
    *count = 0;
    *types = nullptr;
    *allocated = 0;
    // No failure is reported for an incomplete request: a count of 0 is the only sign that there
    // are no types.
    if (complete(x, column, row))
        object_method(x->client, "getcellfiletypes"_sym, column, row, count, types, allocated);
    return 0;
}

symbol* jdataview_getcellfilterval(_jdataview* x, symbol* column, void* row) {
    const method ask = complete(x, column, row) ? answer(x, "getcellfilterval"_sym) : nullptr;
    return ask ? (symbol*)ask(x->client, column, row) : nullptr;
}

long jdataview_getcelleditable(_jdataview* x, symbol* column, void* row) {
    const method ask = complete(x, column, row) ? answer(x, "getcelleditable"_sym) : nullptr;
    // Cells can be edited unless the client objects. That holds for an incomplete request too.
    return ask ? (long)ask(x->client, column, row) : 1;
}

// A column has either one component for all its rows or a message that asks for each row. The
// message wins: once it is set, the column's own component isn't looked at.
long jdataview_getcellcomponent(_jdataview* x, symbol* column, void* row, long* options,
                                symbol** argument) {
    *options = 0;
    *argument = ps_;
    const _jcolumn* const c = column ? jdataview_getnamedcolumn(x, column) : nullptr;
    if (!c || !c->rowcomponent)
        return c ? c->component : 0;
    // This is what the caller gets if the client doesn't write a kind or the request is
    // incomplete.
    long kind = 0;
    if (complete(x, column, row))
        object_method(x->client, c->rowcomponent, column, row, &kind, options, argument);
    return kind;
}

// --- Drawing

long jdataview_colorbycell(_jdataview* x) {
    // Only the presence of the function is tested, nothing is called. A view can thus find out
    // once whether asking cell by cell is worthwhile.
    return answer(x, "getcellcolor"_sym) != nullptr;
}

void jdataview_getcellcolor(_jdataview* x, symbol* column, void* row, long odd, _jrgba* color) {
    // The colour isn't preset here, unlike in jdataview_getrowcolor. The caller must fill it
    // before the call, or it has no value when nobody answers.
    if (complete(x, column, row))
        object_method(x->client, "getcellcolor"_sym, column, row, odd, color);
}

void jdataview_getrowcolor(_jdataview* x, void* row, long odd, _jrgba* color) {
    *color = odd ? x->rowcolor1 : x->rowcolor2;
    // One of the table's two row colours is already in place, rowcolor1 for odd rows, and the
    // client may replace it.
    if (const method ask = answer(x, "getrowcolor"_sym))
        ask(x->client, row, odd, color);
}

// The client's function takes selected and index before width and height, the other way round than
// here. The cast to painter keeps the doubles as doubles and gives the arguments the types and
// places that the client expects.
void jdataview_clientpaintcell(_jdataview* x, symbol* message, void* patcherview, symbol* column,
                               void* row, double width, double height, long selected, long index) {
    using painter = void (*)(void*, void*, symbol*, void*, long, long, double, double);
    if (const method paint = complete(x, column, row) ? answer(x, message) : nullptr)
        ((painter)paint)(x->client, patcherview, column, row, selected, index, width, height);
}

long jdataview_getpaintoverchildren(_jdataview* x) {
    const method ask = answer(x, "haspaintoverchildren"_sym);
    // Both are needed: the function must exist and answer with something other than 0.
    return ask && (long)ask(x->client);
}

void jdataview_paintoverchildren(_jdataview* x, void* patcherview) {
    if (const method paint = answer(x, "performpaintoverchildren"_sym))
        paint(x->client, patcherview);
}

// --- Clues

struct clue {
    // The strings are borrowed, from the table's group, a symbol or the client. Nothing here frees
    // them.
    char* title = nullptr;
    char* text = nullptr;
    // Not 0 if title and text are names under which the real clue has to be looked up, 0 if they
    // are the words to show.
    long ismessage = 0;
    // Used only for words shown directly, in jclue_writetext; a looked up clue does without it.
    long kind = 0;
};

// The clue to start from when the table has a group: the group is the title and the column's name
// without its number is the text. Without a group everything stays empty.
static clue clue_of_group(const _jdataview* x, symbol* column) {
    clue c;
    const char* const group = jdataview_getcluegroup(x);
    if (!group)
        return c;
    std::string name = column->name;
    // Numbered columns share one clue: "gain12" becomes "gain". A name of digits alone becomes
    // empty, because find_last_not_of then gives npos and adding 1 makes 0.
    name.resize(name.find_last_not_of("0123456789") + 1);
    c.title = (char*)group;
    // The local string ends with this function, but the characters of a symbol stay, so the clue
    // points to those.
    c.text = (char*)gensym(name.c_str())->name;
    c.ismessage = 1;
    return c;
}

static clue ask_clue(_jdataview* x, symbol* column, void* row) {
    clue c = clue_of_group(x, column);
    // The client gets pointers to the group's clue and can replace any part of it. What it doesn't
    // touch remains in force.
    if (complete(x, column, row))
        if (const method ask = answer(x, message_of(x, column, &_jcolumn::cellclue)))
            ask(x->client, column, row, &c.title, &c.text, &c.ismessage, &c.kind);
    return c;
}

void jdataview_getcellclue(_jdataview* x, symbol* column, void* row, char** text) {
    clue c = ask_clue(x, column, row);
    // A clue by name is exchanged for the text found under it, and null goes out if there is none.
    // Words given directly skip this and go out as they are.
    if (c.ismessage && c.title && c.text) {
        char *title = nullptr, *found = nullptr;
        jclue_getmessage(gensym(c.title), gensym(c.text), &title, &found);
        c.text = found;
    }
    *text = c.text;
}

long jdataview_iscellexplained(_jdataview* x, symbol* column, void* row) {
    const method ask = complete(x, column, row) ? answer(x, "iscellexplained"_sym) : nullptr;
    // No function for it means yes, the opposite of most questions here.
    return !ask || ask(x->client, column, row);
}

long jdataview_getcolumnheaderclue(_jdataview* x, _jcolumn* column, char** title, char** text) {
    clue c = clue_of_group(x, column->name);
    // This message belongs to the table, not to one column. The client receives the column itself
    // instead of its name, no row, and no place for a kind.
    if (const method ask = answer(x, x->columnheadercluemsg))
        ask(x->client, column, nullptr, &c.title, &c.text, &c.ismessage);
    // A header takes only clues that are looked up by name; words given directly count as no clue.
    if (!c.title || !c.text || !c.ismessage)
        return -1;
    *title = *text = nullptr;
    jclue_getmessage(gensym(c.title), gensym(c.text), title, text);
    // The title alone decides whether something was found.
    return *title ? 0 : -1;
}

void jdataview_cellenter(_jdataview* x, symbol* column, void* row, int, int) {
    const clue c = ask_clue(x, column, row);
    // Half a clue is not shown, and whatever was shown before stays.
    if (!c.title || !c.text)
        return;
    if (c.ismessage)
        jclue_writemessage(c.title, c.text);
    else
        jclue_writetext(c.kind, c.title, c.text);
}

void jdataview_cellmove(_jdataview*, symbol*, void*, int, int) {
}

void jdataview_cellexit(_jdataview*, symbol*, void*, int, int) {
    jclue_clear();
}

long jdataview_getcolumnmenuforcell(_jdataview*, symbol*, void*, long* count, atom** items,
                                    char** enabled) {
    *count = 0;
    *items = nullptr;
    *enabled = nullptr;
    return -1;
}

void jdataview_cellcolumnmenuresult(_jdataview*, symbol*, void*, long) {
}

// --- What the user does

static void tell(_jdataview* x, symbol* message, symbol* column, void* row) {
    // A client that has no function for the message simply doesn't hear of it. As the client may
    // free the table in here, callers make this their last step.
    if (const method hear = complete(x, column, row) ? answer(x, message) : nullptr)
        hear(x->client, column, row);
}

void jdataview_selected(_jdataview* x, symbol* column, void* row) {
    tell(x, "selected"_sym, column, row);
}

void jdataview_doubleclick(_jdataview* x, symbol* column, void* row) {
    tell(x, "doubleclick"_sym, column, row);
}

void jdataview_contextualclick(_jdataview* x, symbol* column, void* row) {
    tell(x, "contextualclick"_sym, column, row);
}

void jdataview_selectedrow(_jdataview* x, void* row) {
    // Only the row is needed here, so this doesn't go through tell.
    if (const method hear = row ? answer(x, "selectedrow"_sym) : nullptr)
        hear(x->client, row);
}

void jdataview_unselected(_jdataview* x) {
    if (const method hear = answer(x, "unselected"_sym))
        hear(x->client);
}

// The position arrives in whole pixels, but the client's function takes doubles. The cast to
// hearer makes the compiler convert them.
void jdataview_cellclick(_jdataview* x, symbol* column, void* row, int px, int py) {
    using hearer = void (*)(void*, symbol*, void*, double, double);
    if (complete(x, column, row))
        if (const method hear = answer(x, message_of(x, column, &_jcolumn::cellclick)))
            ((hearer)hear)(x->client, column, row, px, py);
}

// Opens a change that jdataview_endcellchange closes, with calls of jdataview_setcellvalue between
// them. The table is marked even if the column has no message for the beginning.
void jdataview_begincellchange(_jdataview* x, symbol* column, void* row) {
    if (!jdataview_getnamedcolumn(x, column))
        return;
    // Set before the client is told, so that it already sees the mark, and because the table may
    // be gone afterwards.
    x->incellchange = 1;
    tell(x, message_of(x, column, &_jcolumn::beginchange), column, row);
}

// Turns typed text into atoms. The client's own reading comes first; without one, the present
// value of the cell decides how the text is read.
long jdataview_readcelltext(_jdataview* x, symbol* column, void* row, const char* text, long* count,
                            atom** atoms) {
    if (const method ask = complete(x, column, row) ? answer(x, "readcelltext"_sym) : nullptr)
        return (long)ask(x->client, column, row, text, count, atoms);
    // Larger than the 128 atoms asked for, since jdataview_getcellvalue lets a client return a
    // count of up to 512.
    atom before[512];
    long known = 128;
    jdataview_getcellvalue(x, column, row, &known, before);
    // The test for more than 0 is needed because all_of is true for an empty range, and an empty
    // cell would pass for numbers.
    const bool numbers = known > 0 && std::all_of(before, before + known, [](const atom& now) {
                             return now.type == ATYPE_LONG || now.type == ATYPE_FLOAT;
                         });
    // If the cell holds 0.5, then "0.75" is tried as numbers first, and only if that reports an
    // error is it parsed as general text. A cell that holds a symbol goes straight to the parser.
    return numbers && !atom_settypednumbers(count, atoms, text) ? (long)KERR_NONE
                                                                : atom_setparse(count, atoms, text);
}

void jdataview_setcellvalue(_jdataview* x, symbol* column, void* row, long count, atom* value) {
    symbol* const message = message_of(x, column, &_jcolumn::value);
    // The value goes to the client alone and the table keeps no copy. A column without a value
    // message ignores the change.
    if (message && complete(x, column, row))
        object_method(x->client, message, column, row, count, value);
}

void jdataview_endcellchange(_jdataview* x, symbol* column, void* row) {
    if (!jdataview_getnamedcolumn(x, column))
        return;
    // Cleared before the client hears of the end, for the same reasons as in
    // jdataview_begincellchange.
    x->incellchange = 0;
    tell(x, message_of(x, column, &_jcolumn::endchange), column, row);
}

void jdataview_focusgained(_jdataview* x, void* patcherview) {
    if (const method hear = answer(x, "focusgained"_sym))
        hear(x->client, patcherview);
}

void jdataview_focuslost(_jdataview* x, void* patcherview) {
    if (const method hear = answer(x, "focuslost"_sym))
        hear(x->client, patcherview);
}

void jdataview_entermodalstate(_jdataview* x, long on) {
    // This sets an attribute of the client instead of sending a message; any number but 0 counts
    // as 1.
    if (x->client)
        object_attr_setchar(x->client, "modal"_sym, on != 0);
}

void* jdataview_getrowobject(_jdataview* x, void* row) {
    const method ask = row ? answer(x, "getrowobject"_sym) : nullptr;
    return ask ? ask(x->client, row) : nullptr;
}

void* jdataview_getdragreceiver(_jdataview* x) {
    const method ask = answer(x, "dragreceiver"_sym);
    return ask ? ask(x->client) : nullptr;
}

void jdataview_updatefontpanelforclient(_jdataview* x, long show) {
    long count = 0;
    atom* objects = nullptr;
    void* view = nullptr;
    // The client allocates the list of objects and gives it away: it is freed at the end of this
    // function, so it must come from sysmem and not be kept by the client.
    if (const method ask = answer(x, "getfonttarget"_sym))
        ask(x->client, &count, &objects, &view);
    if (count && objects) {
        void* const panel = fontpanel_getinstance();
        // The panel gets its objects even if it isn't to be shown, and gets them before it is
        // shown.
        object_method(panel, "set"_sym, count, objects, view);
        if (show)
            object_method(panel, "show"_sym);
    }
    sysmem_freeptr(objects);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

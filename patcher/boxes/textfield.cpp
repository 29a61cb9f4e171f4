// The text in a box: its looks, and what happens while and after it is edited.
#include "zub/textfield.h"

#include "kernel/attributes/attributetable.h"
#include "kernel/attributes/registry.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/box.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/windowcalls.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/jcolor.h"
#include "zub/jgraphics.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/patcherview.h"
#include "zub/post.h"
#include "zub/preferences.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstring>
#include <string>
#include <utility>

namespace {
// Keeps the text of a box, measures it and draws it. Text set through its messages goes into a
// growing buffer and then through textfield_notifytextchanged, which drops the old measurement,
// refits the box and tells the owner. Sizes come from textfield_getlayoutinfo, which measures
// again when the text, the font, the whitespace argument or the wrapping width no longer fits the
// kept result. Painting builds a fresh layout each time and leaves out the view whose editor shows
// the text. The class is registered by textfield_initclass, which has to run before the first
// field is made.
struct textsize {
    double width, height;
    long lines;
    double minwidth, minheight;
};

// What a font is made of.
struct fontkey {
    // Compared by pointer, which is enough because equal names share one symbol.
    symbol* name;
    double size;
    int8_t face, underline;
    // Sizes have to match exactly, so 12 and 12.5 are two fonts and each gets its own measurement.
    bool operator==(const fontkey&) const = default;
};

// Indices into textmargins. textfield_get_textmargins and textfield_set_textmargins list their
// values in this same order, so a change here has to be made there, too.
enum { LEFT, TOP, RIGHT, BOTTOM };

// The attribute table in textfield_initclass reaches these fields by offset and by type name: the
// int8_t ones are registered as "char", the color and the margins as four doubles. A field that
// changes its type needs its row changed with it. The text buffer belongs to the field and is
// freed with it; the owner isn't.
struct _textfield {
    object header;
    void* obex;
    object* owner;
    char* text;
    // The terminating zero isn't counted: the buffer has one byte more than this.
    long capacity; // characters
    _jrgba textcolor;
    double textmargins[4];
    double emwidth, emheight;
    // Shown in place of an empty text. Layout reads its name directly, so "nothing" is the empty
    // symbol and not null.
    symbol* emptytext;
    object* editview; // whose editor shows the text, or null

    // The last measurement, which holds while `laidout` is set.
    fontkey font;
    long whitespace;
    // The width that the text itself had, without the margins, or 1e9 if it wasn't to be wrapped.
    double wrapwidth;
    // Here the margins are included, so they have to come off again before a comparison with
    // wrapwidth.
    textsize measured;

    int8_t laidout;
    int8_t editwhenunlocked;
    int8_t editonclick;
    int8_t selectallonedit;
    int8_t noactivate;
    int8_t readonly;
    int8_t wordwrap;
    int8_t useellipsis;
    int8_t autoscroll;
    int8_t wantsreturn;
    int8_t wantstab;
    int8_t autofixwidth;
    int8_t isediting;
    int8_t underline;
    int8_t dontsave;
    int8_t visible;
    // While this is 0, a change of text or attributes just drops the measurement: the box isn't
    // refitted, and neither patcher nor owner hears of it.
    int8_t ready;
    int8_t justification;
    int8_t ownertextcolor;
};
} // namespace

static zubclass* s_textfield_class;

// The old numbers stay where they are; with the flag down, textfield_getlayoutinfo doesn't use
// them.
static void forget_layout(_textfield* x) {
    x->laidout = 0;
}

static _jbox* owner_of(const _textfield* x) {
    return (_jbox*)x->owner;
}

// --- Changes

static void fit_while_editing(_textfield* x) {
    _jbox* box = owner_of(x);
    // Growing needs three things at once: somebody is editing, the preference is on, and this
    // field allows it.
    const bool grows = x->isediting && preferences_getlong("autofixwidth") && x->autofixwidth;
    // Without an editor the first view stands in. There may be none at all, and then the patching
    // rectangle counts as the one that is seen.
    void* view = x->editview ? (void*)x->editview : jpatcher_get_firstview(box->patcher);
    const bool inpresentation = view && patcherview_get_presentation(view);
    // The present width goes in as the minimum. Without growing it is the maximum, too: a box 100
    // wide with a longer text stays at 100, and wrapping shows in its height alone. The rectangle
    // of the mode that isn't on screen gets no extra width, as the edge of the view says nothing
    // about it.
    const auto fit = [&](symbol* name, bool seen) {
        _rect rect{};
        jbox_get_rect_for_sym(box, name, &rect);
        const double widest =
            grows && seen && view ? jbox_maxonscreenwidth_forview(box, view) : rect.width;
        textfield_sizeboxtofittext(x, name, rect.width, widest);
    };
    // A box in the presentation has two rectangles, and the text has to fit both, whichever is
    // seen now.
    if (box->presentation)
        fit("presentation_rect"_sym, inpresentation);
    fit("patching_rect"_sym, !inpresentation);
    // Sent after both rectangles are set, so that listeners find the final size.
    jpatcher_boxnotify(box->patcher, box, "textchanged"_sym);
}

// The measurement goes before the early return, or a field that isn't ready yet would later answer
// with the size of its former text. The box is refitted before the owner's "textchanged" runs, so
// the owner already sees the new rectangle.
static void textfield_notifytextchanged(_textfield* x) {
    forget_layout(x);
    const _jbox* box = owner_of(x);
    if (!x->ready || box->state & jboxstate_textdeferred)
        return;
    if (box->patcher && x->editwhenunlocked)
        fit_while_editing(x);
    if (method changed = zgetfn(x->owner, "textchanged"_sym))
        changed(x->owner);
}

static void* textfield_notify(_textfield* x, symbol*, symbol* message, void* sender, void* data) {
    if (message != "attr_modified"_sym)
        return nullptr;
    // Asked before the sender is looked at: at this stage any modified attribute is reason enough
    // to measure again.
    if (!x->ready) {
        forget_layout(x);
        return nullptr;
    }
    // Changes of other objects that are heard here don't concern the field.
    if (sender != x || !data)
        return nullptr;
    auto* name = (symbol*)object_method(data, "getname"_sym);
    // These change how the lines are laid out. A new font needs no entry, as
    // textfield_getlayoutinfo compares the font each time.
    const bool layout = name == "textmargins"_sym || name == "wordwrap"_sym ||
                        name == "useellipsis"_sym || name == "justification"_sym;
    // The patcher hears of these as well, but the measurement survives them. That holds for
    // "underline", too, as it is part of the fontkey.
    const bool passed = layout || name == "textcolor"_sym || name == "noactivate"_sym ||
                        name == "readonly"_sym || name == "autoscroll"_sym ||
                        name == "wantsreturn"_sym || name == "wantstab"_sym ||
                        name == "underline"_sym || name == "editonclick"_sym;
    if (!passed)
        return nullptr;
    if (layout)
        forget_layout(x);
    if (object* patcher = owner_of(x)->patcher)
        jpatcher_boxnotify(patcher, x->owner, name);
    else
        error("textfield_notify: no patcher.");
    return nullptr;
}

// --- The text

// Gets the new buffer first: without memory the old text stays.
static bool make_room(_textfield* x, long length) {
    // The length comes without the terminating zero. The buffer doesn't shrink: a shorter text
    // leaves the capacity as it was.
    if (length <= x->capacity)
        return true;
    char* larger = (char*)sysmem_newptr((uint64_t)length + 1);
    if (!larger)
        return false;
    // The old text has to move along, as add_text puts the new one before or behind it.
    memcpy(larger, x->text, strlen(x->text) + 1);
    sysmem_freeptr(std::exchange(x->text, larger));
    x->capacity = length;
    return true;
}

// Setting the text that is there already changes nothing and notifies nobody, which also ends a
// round in which an owner sets the same text again from its "textchanged".
static long textfield_settext(_textfield* x, const char* text) {
    if (!x || !text)
        return KERR_GENERIC;
    if (!strcmp(text, x->text))
        return KERR_NONE;
    const long length = (long)strlen(text);
    // A pointer into our own buffer is kept as a distance, which stays right wherever the buffer
    // is. With "hello" and a pointer to its third character the distance is 2, and the text
    // becomes "llo".
    const long offset = text >= x->text && text <= x->text + x->capacity ? text - x->text : -1;
    if (!make_room(x, length)) {
        error("textfield_settext: out of memory\n");
        return KERR_OUT_OF_MEMORY;
    }
    memmove(x->text, offset < 0 ? text : x->text + offset, (size_t)length + 1); // it may be our own
    textfield_notifytextchanged(x);
    return KERR_NONE;
}

// The room is made for both texts together before a byte moves, so a failure leaves the old text
// whole.
static long add_text(_textfield* x, const char* given, bool infront) {
    if (!x || !given)
        return KERR_GENERIC;
    const std::string text = given; // it may be our own
    const size_t old = strlen(x->text);
    if (!make_room(x, (long)(old + text.size())))
        return KERR_GENERIC;
    if (infront) {
        // The old text moves first and takes its terminating zero along. For "ab" in front of
        // "cd", "cd" and the zero move up by 2, then "ab" fills the gap without a zero of its own.
        memmove(x->text + text.size(), x->text, old + 1);
        memcpy(x->text, text.data(), text.size());
    } else {
        memcpy(x->text + old, text.c_str(), text.size() + 1);
    }
    textfield_notifytextchanged(x);
    return KERR_NONE;
}

static long textfield_appendtext(_textfield* x, const char* text) {
    return add_text(x, text, false);
}

static long textfield_prependtext(_textfield* x, const char* text) {
    return add_text(x, text, true);
}

// Whoever has the buffer may change the text in place.
static char* textfield_getptr(_textfield* x) {
    forget_layout(x);
    return x->text;
}

// With the capacity the caller knows how far it may write: that many characters and a zero behind
// them.
static long textfield_gettextptr(_textfield* x, char** text, long* capacity) {
    if (!x || !text || !capacity)
        return KERR_GENERIC;
    *text = textfield_getptr(x);
    *capacity = x->capacity;
    return KERR_NONE;
}

// An unlocked view shows the frozen text where the box has one, so that it can be edited as it was
// typed. Without a view, or in a locked one, it is the text in the buffer.
static const char* textfield_getptr_forview(_textfield* x, void* view) {
    const char* text = textfield_getptr(x);
    if (!view || patcherview_get_locked(view))
        return text;
    const char* frozen = jbox_frozentext(x->owner);
    return frozen ? frozen : text;
}

// The hold on the box's parts lasts as long as an editor is set. textfield_free ends it if the
// field goes while it is being edited.
static void textfield_seteditview(_textfield* x, object* view) {
    x->editview = view;
    x->isediting = view != nullptr;
    parts_hold(owner_of(x), view != nullptr);
}

static void textfield_appendtodictionary(_textfield* x, _dictionary* d) {
    dictionary_appendstring(d, "text"_sym, x->text);
}

// --- Layout

static t_jfont* textfield_createfont(_textfield* x) {
    // The caller gets the font and has to destroy it. The box knows nothing of the underline,
    // which is the field's own, so it is added here.
    t_jfont* font = jbox_createfont(x->owner);
    if (font && x->underline)
        jfont_set_underline(font, 1);
    return font;
}

// An owner with its own "getptr_forview" decides what is shown; the field's own choice is the
// fallback.
static const char* text_forview(_textfield* x, void* view) {
    if (method getptr = zgetfn(x->owner, "getptr_forview"_sym))
        return (const char*)getptr(x->owner, view);
    return textfield_getptr_forview(x, view);
}

// May fail with a layout already made, when just the font is missing. The caller therefore
// destroys what it got in both cases.
static long textfield_newtextlayout(_textfield* x, void* view, t_jtextlayout** layout) {
    if (!layout)
        return KERR_GENERIC;
    _jbox* box = owner_of(x);
    const char* text = text_forview(x, view);
    if (!text || !*text)
        text = x->emptytext->name;
    // White with an alpha of 0, so that what the box has painted stays visible behind the text.
    _jrgba background{1, 1, 1, 0};
    *layout = jtextlayout_withbgcolor(g_windows.patcherview_get_jgraphics(view), &background);
    t_jfont* font = textfield_createfont(x);
    if (!*layout || !font) {
        jfont_destroy(font);
        return KERR_GENERIC;
    }
    _rect rect = box->patching_rect;
    if (box->presentation)
        jbox_get_rect_for_view(box, view, &rect);
    const double* margins = x->textmargins;
    // An ellipsis needs a single line to cut, so it wins over wordwrap.
    const long flags = x->useellipsis ? TEXTLAYOUT_ONELINE | TEXTLAYOUT_ELLIPSIS
                       : x->wordwrap  ? 0
                                      : (long)TEXTLAYOUT_ONELINE;
    // The layout gets what is left inside the margins: with 4 on either side, a box 100 wide
    // leaves 92.
    jtextlayout_set(*layout, text, font, 0, 0, rect.width - margins[LEFT] - margins[RIGHT],
                    rect.height - margins[TOP] - margins[BOTTOM], x->justification, flags);
    jfont_destroy(font);
    return KERR_NONE;
}

static void textfield_paint(_textfield* x, object* view) {
    t_jgraphics* g = g_windows.patcherview_get_jgraphics(view);
    // The editor already shows the text in that view, and painting it here would show it twice.
    // Other views of the same patcher still get it.
    if (!g || view == x->editview)
        return;
    t_jtextlayout* layout = nullptr;
    const char* text = text_forview(x, view);
    const bool empty = !text || !*text;
    // Zero means success.
    if (!textfield_newtextlayout(x, view, &layout)) {
        // An empty text gets the color for placeholders. Otherwise an owner that works out its
        // color is asked, and one that doesn't gives its "textcolor" attribute.
        _jrgba color = x->textcolor;
        if (empty)
            jcolor_getcolor("toolbar_searchbar_emptytext"_sym, &color, nullptr);
        else if (method displaycolor = zgetfn(x->owner, "gettextdisplaycolor"_sym))
            displaycolor(x->owner, &color);
        else
            object_attr_getjrgba(x->owner, "textcolor"_sym, &color);
        jtextlayout_settextcolor(layout, &color);
        jtextlayout_draw(layout, g); // the context begins inside the margins
    }
    jtextlayout_destroy(layout);
}

// The blank lines at both ends, which measuring leaves out.
static size_t count_outer_breaks(const char* text) {
    // For "\nab\n\n" this is 1 in front and 2 behind, so 3. The loop stops at the leading breaks:
    // a text of nothing but "\n\n" counts 2 and not 4.
    const size_t leading = strspn(text, "\r\n");
    size_t trailing = 0;
    for (size_t n = strlen(text); n > leading; --n, ++trailing)
        if (text[n - 1] != '\r' && text[n - 1] != '\n')
            break;
    return leading + trailing;
}

// The small allowance keeps rounding noise from costing a whole pixel: 12.00005 stays 12, while
// 12.01 becomes 13.
static double round_up(double value) {
    return std::ceil(value - 0.0001);
}

namespace {
struct measuredfont {
    fontkey madeof;
    t_jfont* font;
    double emwidth, emheight, lineheight;
};
} // namespace

// Most boxes have the font of the one before, and measuring a font takes as long as a text. Null
// when memory runs out.
static const measuredfont* measured_font(_textfield* x, const fontkey& key) {
    // One font for each thread, so no lock is needed. The result points here and holds until the
    // next call on this thread with another key. The key has to describe x itself, as the font is
    // made from x and not from the key.
    static thread_local measuredfont last;
    if (last.font && last.madeof == key)
        return &last;
    t_jfont* const font = textfield_createfont(x);
    if (!font)
        return nullptr;
    // The former font goes after the new one exists. If that can't be made, the last one stays
    // usable with its key.
    jfont_destroy(std::exchange(last.font, font));
    last.madeof = key;
    jfont_get_em_dimensions(font, &last.emwidth, &last.emheight);
    last.emwidth = round_up(last.emwidth);
    last.emheight = round_up(last.emheight);
    jfont_extents_data extents;
    jfont_extents(font, &extents);
    // Not rounded, unlike the em sizes: it gets multiplied by the number of outer breaks, and the
    // sum is rounded once.
    last.lineheight = extents.height;
    return &last;
}

// `width` and `height` come in as the size of the box.
static void textfield_getlayoutinfo(_textfield* x, long whitespace, double* width, double* height,
                                    long* lines, double* minwidth, double* minheight) {
    const _jbox* const box = owner_of(x);
    // Read from the box each time, so a changed font is noticed here without anybody reporting it.
    const fontkey key{box->fontname, box->fontsize, box->fontface, x->underline};
    const bool known = x->laidout && x->font == key;
    if (!known) {
        const measuredfont* const font = measured_font(x, key);
        // The results stay as the caller set them, which is why textfield_sizeboxtofittext fills
        // in all of its variables first.
        if (!font)
            return;
        x->emwidth = font->emwidth;
        x->emheight = font->emheight;
    }
    const double* margins = x->textmargins;
    const double across = margins[LEFT] + margins[RIGHT], down = margins[TOP] + margins[BOTTOM];
    // Wide enough that a text without wordwrap breaks at its own line ends alone.
    double wrap = 1e9;
    // A box narrower than one em is treated as one em wide.
    if (x->wordwrap)
        wrap = std::max(width ? *width : 0, x->emwidth) - across;

    // One line stays one as long as there is room for it.
    const bool fits =
        x->wrapwidth == wrap || (x->measured.lines == 1 && wrap >= x->measured.width - across &&
                                 x->wrapwidth >= x->measured.width - across);
    // An example of a kept result: one line measured 60 with margins of 8, so its text needs 52.
    // If it was measured at 92 and 70 is asked for now, both are at least 52 and the line can't
    // break differently. At 50 it has to be measured again.
    if (!known || x->whitespace != whitespace || !fits) {
        const measuredfont* const font = measured_font(x, key);
        if (!font)
            return;
        const char* text = x->text;
        // Unlocked views show the frozen text and locked ones the other, so the longer of the two
        // sets the size for both.
        if (const char* frozen = jbox_frozentext(x->owner); frozen && strlen(frozen) > strlen(text))
            text = frozen;
        textsize size{};
        jfont_text_measuretext_wrapped(font->font, text, wrap, whitespace, &size.width,
                                       &size.height, &size.lines);
        size.width = std::max(size.width, x->emwidth);
        size.height = std::max(size.height, x->emheight) +
                      font->lineheight * (double)count_outer_breaks(text);
        // Rounded before the margins are added: a text of 52.3 with margins of 8 gives 53 + 8 =
        // 61.
        size.width = round_up(size.width) + across;
        size.height = round_up(size.height) + down;
        size.minwidth = x->emwidth + across;
        size.minheight = x->emheight + down;
        x->measured = size;
        x->whitespace = whitespace;
        x->wrapwidth = wrap;
        x->font = key;
        x->laidout = 1;
    }

    // A caller passes null for what it doesn't want to know.
    const auto put = [](auto* result, auto value) {
        if (result)
            *result = value;
    };
    put(width, x->measured.width);
    put(height, x->measured.height);
    put(lines, x->measured.lines);
    put(minwidth, x->measured.minwidth);
    put(minheight, x->measured.minheight);
}

// The text is first measured as if the box had its largest width. With limits of 100 and 300, a
// text that needs 180 gets 180 at once. One that needs 60 gets 100.
void textfield_sizeboxtofittext(void* field, symbol* name, double minwidth, double maxwidth) {
    auto* x = (_textfield*)field;
    _rect rect;
    if (!x || jbox_get_rect_for_sym(x->owner, name, &rect))
        return;
    double width = maxwidth, height = rect.height, leastwidth = 0, leastheight = 0;
    textfield_getlayoutinfo(x, 1, &width, &height, nullptr, &leastwidth, &leastheight);
    const double least = std::max(leastwidth, minwidth);
    // An empty text has no width to follow, so the box keeps the one it has.
    const double wanted = *x->text ? width : rect.width;
    rect.width = wanted < least ? least : std::min(wanted, maxwidth);
    // Where the text wraps, and so how high it gets, depends on the width. If the box doesn't get
    // the measured one, the height has to be asked for again with the width it does get.
    if (rect.width != width) {
        width = rect.width;
        textfield_getlayoutinfo(x, 1, &width, &height, nullptr, nullptr, nullptr);
    }
    rect.height = std::max(height, leastheight);
    jbox_set_rect_for_sym(x->owner, name, &rect);
}

// From the left edge of the box to 5 short of the right edge of what is visible: if 0 to 800 is
// visible and the box begins at 600, that is 195.
double jbox_maxonscreenwidth_forview(_jbox* box, void* view) {
    _rect visible{}, rect{};
    object_method(view, "getvisiblecanvasrect"_sym, &visible);
    jbox_get_rect_for_view(box, view, &rect);
    return visible.x + visible.width - rect.x - 5;
}

// --- Life

static void* textfield_new(symbol*, long argc, atom* argv) {
    void* owner = argc > 0 ? atom_getobj(argv) : nullptr;
    if (!owner) {
        error("textfield_new: first parameter needs to be the owner.");
        return nullptr;
    }
    auto* x = (_textfield*)object_alloc(s_textfield_class);
    if (!x)
        return nullptr;
    // Room for 31 characters and the zero. The buffer is cleared, so it is a valid empty string
    // before the first strlen reads it.
    constexpr long bytes = 32;
    x->text = (char*)sysmem_newptrclear(bytes);
    if (!x->text) {
        error("textfield_new: can't allocate text buffer.");
        object_free(x);
        return nullptr;
    }
    x->capacity = bytes - 1;
    x->owner = (object*)owner;
    x->textcolor = {0, 0, 0, 1};
    x->textmargins[LEFT] = x->textmargins[RIGHT] = 4;
    x->textmargins[TOP] = x->textmargins[BOTTOM] = 3;
    x->emptytext = ps_;
    x->editonclick = x->selectallonedit = x->wordwrap = x->wantsreturn = x->visible = 1;
    x->justification = 1;
    object_obex_autostimulate_set(x, 1);
    const char* text = nullptr;
    void* d = argc > 1 ? atom_getobjclass(argv + 1, "dictionary"_sym) : nullptr;
    // The getter returns zero when it finds the entry.
    if (d && !dictionary_getstring((_dictionary*)d, "text"_sym, &text) && text)
        textfield_settext(x, text);
    return x;
}

// Gives back the hold that textfield_seteditview took, if the editor is still there.
static void textfield_free(_textfield* x) {
    if (x->editview)
        parts_hold(owner_of(x), false);
    sysmem_freeptr(x->text);
    forget_layout(x);
}

void textfield_initclass() {
    constexpr long hidden = ATTR_FLAG_USER_NOGET | ATTR_FLAG_USER_NOSET;
    // FIELD takes name and offset from the same word, so renaming one of those fields renames its
    // attribute, too, and callers that look it up by name miss it.
    constexpr struct {
        const char* name;
        const char* type;
        size_t offset;
        long flags;
        long size;
    } attributes[] = {
#define FIELD(name) #name, "char", offsetof(_textfield, name)
        {"owner", "object", offsetof(_textfield, owner), hidden, 0},
        {"textcolor", "float64", offsetof(_textfield, textcolor), 0, 4},
        {"textmargins", "float64", offsetof(_textfield, textmargins), 0, 4},
        {"emptytext", "symbol", offsetof(_textfield, emptytext), 0, 0},
        {"editview", "object", offsetof(_textfield, editview), hidden, 0},
        {FIELD(editwhenunlocked), 0, 0},
        {FIELD(editonclick), 0, 0},
        {FIELD(selectallonedit), 0, 0},
        {FIELD(noactivate), 0, 0},
        {FIELD(readonly), 0, 0},
        {FIELD(wordwrap), 0, 0},
        {FIELD(useellipsis), 0, 0},
        {FIELD(autoscroll), 0, 0},
        {FIELD(wantsreturn), 0, 0},
        {FIELD(wantstab), 0, 0},
        {FIELD(autofixwidth), 0, 0},
        {FIELD(isediting), 0, 0},
        {FIELD(underline), 0, 0},
        {FIELD(dontsave), 0, 0},
        {FIELD(visible), 0, 0},
        {FIELD(ready), hidden, 0},
        {FIELD(justification), 0, 0},
        {FIELD(ownertextcolor), 0, 0},
#undef FIELD
    };
    // The cast to method drops the parameter types, so nothing checks callers that send these by
    // name: a changed signature has to be changed at each of them.
    const messagerow messages[] = {
        {"newtextlayout", (method)textfield_newtextlayout},
        {"createfont", (method)textfield_createfont},
        {"paint", (method)textfield_paint},
        {"settext", (method)textfield_settext},
        {"appendtext", (method)textfield_appendtext},
        {"prependtext", (method)textfield_prependtext},
        {"gettextptr", (method)textfield_gettextptr},
        {"getptr", (method)textfield_getptr},
        {"getptr_forview", (method)textfield_getptr_forview},
        {"seteditview", (method)textfield_seteditview},
        {"textchanged", (method)textfield_notifytextchanged},
        {"notify", (method)textfield_notify},
        {"getlayoutinfo", (method)textfield_getlayoutinfo},
        {"appendtodictionary", (method)textfield_appendtodictionary},
    };
    zubclass* c = class_new("textfield", (method)textfield_new, (method)textfield_free,
                            sizeof(_textfield), nullptr, ATYPE_GIMME, 0);
    class_obexoffset_set(c, offsetof(_textfield, obex));
    for (const auto& a : attributes)
        class_addrow(c, {.name = a.name,
                         .type = a.type,
                         .flags = a.flags,
                         .offset = (long)a.offset,
                         .size = a.size});
    class_addmessages(c, messages);
    class_register("nobox"_sym, c);
    s_textfield_class = c;
}

// --- Single attributes

object* textfield_get_owner(void* field) {
    return (object*)object_attr_getobj(field, "owner"_sym);
}

long textfield_get_textcolor(void* field, _jrgba* color) {
    return object_attr_getcolor(field, "textcolor"_sym, color);
}

long textfield_set_textcolor(void* field, const _jrgba* color) {
    return object_attr_setcolor(field, "textcolor"_sym, color);
}

long textfield_get_bgcolor(void* field, _jrgba* color) {
    return object_attr_getcolor(field, "bgcolor"_sym, color);
}

long textfield_set_bgcolor(void* field, const _jrgba* color) {
    return object_attr_setcolor(field, "bgcolor"_sym, color);
}

long textfield_get_textmargins(void* field, double* left, double* top, double* right,
                               double* bottom) {
    double values[4];
    // Returns how many values it has read; fewer than four isn't a set of margins.
    if (object_attr_getdouble_array(field, "textmargins"_sym, 4, values) != 4)
        return KERR_GENERIC;
    // Null stands for a side that the caller doesn't ask for.
    double* const results[] = {left, top, right, bottom};
    for (int i = 0; i < 4; ++i)
        if (results[i])
            *results[i] = values[i];
    return KERR_NONE;
}

long textfield_set_textmargins(void* field, double left, double top, double right, double bottom) {
    const double values[] = {left, top, right, bottom};
    return object_attr_setdouble_array(field, "textmargins"_sym, 4, values);
}

symbol* textfield_get_emptytext(void* field) {
    return object_attr_getsym(field, "emptytext"_sym);
}

long textfield_set_emptytext(void* field, symbol* text) {
    return object_attr_setsym(field, "emptytext"_sym, text);
}

// Makes a getter and a setter for one flag. The name serves as the end of both function names and
// as the attribute's name, so an entry in TEXTFIELD_FLAGS has to be spelled like the attribute.
#define X(name)                                                                                    \
    char textfield_get_##name(void* field) {                                                       \
        return object_attr_getchar(field, gensym(#name));                                          \
    }                                                                                              \
    long textfield_set_##name(void* field, char value) {                                           \
        return object_attr_setchar(field, gensym(#name), value);                                   \
    }
TEXTFIELD_FLAGS(X)
#undef X

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

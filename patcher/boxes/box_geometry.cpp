// Where a box stands, how large it may be, and what of it a click hits.
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/box.h"
#include "patcher/boxes/jboxview.h"
#include "patcher/boxes/rects.h"
#include "patcher/boxes/restoring.h"
#include "patcher/editing/beforechange.h"
#include "patcher/patcher.h"
#include "patcher/windowcalls.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/desktop.h"
#include "zub/jgraphics.h"
#include "zub/keys.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/patcherview.h"
#include "zub/preferences.h"
#include "zub/style.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cmath>

// Reads, changes and hit-tests a box's two rectangles, one for patching and one for presentation,
// which callers pick by name through rect_named. A new rectangle normally goes through
// jbox_setrect, where jbox_checksize adjusts it and jbox_putrect then stores it and notifies the
// patcher. Font changes are bracketed: the text is measured under the old font, the result waits
// on the box, and the size is refitted once the new font is set. A hit test starts with a cheap
// distance check, then works inwards from the ports and the frame to the contents.
static _rect* rect_named(_jbox* x, symbol* name) {
    if (name == "patching_rect"_sym)
        return &x->patching_rect;
    return name == "presentation_rect"_sym ? &x->presentation_rect : nullptr;
}

// Any other name leaves rect as the caller filled it.
void jbox_getrect(_jbox* x, symbol* name, _rect* rect) {
    if (const _rect* const own = rect_named(x, name))
        *rect = *own;
}

// Both values of an attribute's attribute, such as the "min" of "patching_size".
static bool size_limit(_jbox* x, symbol* limit, _size& size) {
    atom values[2];
    atom* atoms = values;
    long count = 2;
    void* const attribute = object_attr_attr_get(x, "patching_size"_sym, limit);
    // A nonzero return means failure, and so does any count but two; size is then left untouched.
    if (!attribute || object_attr_attr_getvalueof(x, "patching_size"_sym, limit, &count, &atoms) ||
        count != 2)
        return false;
    size = {atom_getfloat(values), atom_getfloat(values + 1)};
    return true;
}

// Adjusts rect in place and stores nothing. The order matters: the box's own oksize may end the
// work by returning zero, then the limits apply, and the text has the last word, so it can push
// the result past "max".
void jbox_checksize(_jbox* x, symbol* name, _rect* rect) {
    const _rect* const now = rect_named(x, name);
    if (!now || x->state & jboxstate_textdeferred ||
        (Restoring::isOn() && !(x->state & jboxstate_ready)))
        return;
    // While jbox_validaterects runs, the validating flag makes this false, so that an unchanged
    // size is checked again instead of passing as a move.
    const bool settled = (x->state & (jboxstate_ready | jboxstate_validating)) == jboxstate_ready;
    if (settled && now->width > 0 && now->height > 0 && rect->width == now->width &&
        rect->height == now->height)
        return; // a move
    // A box outside the presentation keeps an empty rectangle there; the "min" limit must not blow
    // it up.
    if (now == &x->presentation_rect && !x->presentation && rect->width == 0 && rect->height == 0)
        return;

    const method oksize = zgetfn(x, "oksize"_sym);
    if (oksize && !oksize(x, rect, name))
        return;
    _size limit;
    if (size_limit(x, "min"_sym, limit)) {
        rect->width = std::max(limit.width, rect->width); // NaN becomes the limit
        rect->height = std::max(limit.height, rect->height);
    }
    // Applied after "min", so the maximum wins where the two conflict: with min 40 and max 30, a
    // width of 35 becomes 40 and then 30.
    if (size_limit(x, "max"_sym, limit)) {
        rect->width = std::min(rect->width, limit.width);
        rect->height = std::min(rect->height, limit.height);
    }
    if (!x->textfield || x->growboth)
        return;
    // The text decides the height.
    textlayoutinfo text = jbox_layouttext(x, rect->width, rect->height);
    // The height depends on where lines break, so a wider box needs a second layout. With a
    // minwidth of 35, a width of 20 becomes 35 and the text is laid out anew at 35.
    if (text.minwidth > rect->width) {
        rect->width = text.minwidth;
        text = jbox_layouttext(x, rect->width, rect->height);
    }
    rect->height = std::max(text.height, text.minheight);
}

// An inlet or outlet box moved: the port that it makes on the box around its patcher follows.
static void move_parent_port(_jbox* x) {
    // A patcher without a box around it has no ports to move.
    _jbox* const parent = patcher_of(x)->box;
    symbol* const classname = object_classname(x);
    if (!parent)
        return;
    void* port = nullptr;
    if (classname == "inlet"_sym) {
        if (!jinlet_get_inlet(x, &port))
            jbox_moveinlet(parent, port);
    } else if (classname == "outlet"_sym) {
        if (!joutlet_get_outlet(x, &port))
            jbox_moveoutlet(parent, port);
    } else {
        return;
    }
    jbox_redraw(x);
    jbox_redrawpeers(x); // their numbers change
}

void jbox_setrect(_jbox* x, symbol* name, double left, double top, double width, double height) {
    _rect rect = {left, top, width, height};
    jbox_checksize(x, name, &rect);
    jbox_putrect(x, name, rect);
}

// Stores the rectangle as given, without a size check; jbox_setrect is the checked way in. An
// unchanged rectangle stops here, so setting the same one twice notifies nobody the second time.
void jbox_putrect(_jbox* x, symbol* name, const _rect& rect) {
    _rect* const own = rect_named(x, name);
    if (!own || same(rect, *own) ||
        !std::isfinite(rect.x + rect.y + rect.width + rect.height)) // nobody would find it again
        return;
    // Both are worked out before the old rectangle is overwritten. Only a sideways move in the
    // patching layout goes on to move_parent_port.
    const bool sideways = rect.x != own->x, patching = own == &x->patching_rect;
    if (patching)
        edits_keepsendorders(x);
    *own = rect;
    if (patching)
        jbox_io(x);
    // Runs for both layouts, once the new rectangle is in place.
    jpatcher_boxnotify(x->patcher, x, name);
    if (patching && sideways)
        move_parent_port(x);
}

// Values that are not given keep their present state, and atoms after the fourth are ignored. For
// a box of 50 by 30, the atoms 10 20 give 10 20 50 30, a plain move.
void jbox_setrect_fromatoms(_jbox* x, symbol* name, long argc, const atom* argv) {
    const _rect* const own = rect_named(x, name);
    if (!own)
        return;
    double values[] = {own->x, own->y, own->width, own->height};
    for (long i = 0; i < std::min(argc, 4L); ++i)
        values[i] = atom_getfloat(argv + i);
    jbox_setrect(x, name, values[0], values[1], values[2], values[3]);
}

// Sets each rectangle to its own values again, so that limits and text height are applied even
// though the size did not change.
void jbox_validaterects(_jbox* x) {
    if (x->state & jboxstate_textdeferred)
        return;
    x->state |= jboxstate_validating;
    // The numbers are copied into the call, so r may be the very rectangle that gets overwritten.
    const auto again = [x](symbol* name, const _rect& r) {
        jbox_setrect(x, name, r.x, r.y, r.width, r.height);
    };
    again("patching_rect"_sym, x->patching_rect);
    if (x->presentation)
        again("presentation_rect"_sym, x->presentation_rect);
    // If this flag stayed set, every later move would go through the full size check.
    x->state &= ~jboxstate_validating;
}

void jbox_setpresentation(_jbox* x, long on) {
    const bool changed = (x->presentation != 0) != (on != 0);
    // Set before the rectangle below, because jbox_checksize lets an empty presentation size
    // through while this is off.
    x->presentation = on != 0;
    if (!changed)
        return;
    // Joining the presentation starts from the patching rectangle. Leaving it clears the
    // presentation one, so a box that leaves and comes back does not return to its earlier place
    // there.
    if (on) {
        const _rect& r = x->patching_rect;
        jbox_setrect(x, "presentation_rect"_sym, r.x, r.y, r.width, r.height);
    } else {
        x->presentation_rect = {};
    }
    jpatcher_boxnotify(x->patcher, x, "presentation"_sym);
}

long jbox_intersectsrect(_jbox* x, symbol* name, const _rect* rect) {
    const _rect* const own = rect_named(x, name);
    return own && jgraphics_rectintersectsrect(*own, *rect);
}

long jbox_intersectspt(_jbox* x, symbol* name, _pt point) {
    const _rect* const own = rect_named(x, name);
    return own && jgraphics_ptinrect(point, *own);
}

// A symbol is handed back unchecked, so it may name neither rectangle. The view is written only
// for an object atom; callers must set it beforehand.
symbol* jbox_whichviewrect(_jbox* x, long argc, const atom* argv, void** view) {
    symbol* const patching = "patching_rect"_sym;
    if (argc < 1)
        return patching;
    if (argv->type == ATYPE_SYM)
        return argv->value.as_sym ? argv->value.as_sym : patching;
    if (argv->type != ATYPE_OBJ)
        return patching;
    *view = argv->value.as_obj;
    return *view && patcherview_get_presentation(*view) ? "presentation_rect"_sym : patching;
}

// The answer is -1, not 1, so test for nonzero. A hidden box disappears only in locked views; one
// outside the presentation disappears in presentation views.
long jbox_hiddenforview(_jbox* x, void* view) {
    if (x->hidden && patcherview_get_locked(view))
        return -1;
    return !x->presentation && patcherview_get_presentation(view) ? -1 : 0;
}

// Fonts.

struct textmeasurement {
    int32_t lines;
    double ratio; // of the text's width to the box's
};

// Justification is not part of the comparison, so changing it alone does not count as a new font.
struct boxfont {
    const symbol* name;
    double size;
    int8_t face;

    bool operator==(const boxfont&) const = default;
};

// Lives on the box only between jbox_prepareforfontchanges and jbox_updatesizeafterfontchanges.
struct boxtextmeasurements {
    textmeasurement patching, presentation;
    int8_t presented; // the second was taken
    boxfont font;
    _size sizes[2]; // of the box, in both layouts
};

// A box that gets back the font that it had before the last one gets back its size, too: widths are
// rounded, and would creep.
struct boxbeforefont {
    boxfont font;
    // Sizes under the earlier font and right after leaving it, patching first. Going from size 12
    // to 14 might turn a width of 100 into 117; back at 12, a width still at 117 returns to
    // exactly 100, while one resized meanwhile does not.
    _size before[2], after[2];
};

typedef void (*measure_method)(void* x, symbol* name, long* lines, double* ratio);
typedef void (*fontfixwidth_method)(void* x, symbol* name, long lines, double ratio);

static boxfont font_of(const _jbox* x) {
    return {x->fontname, x->fontsize, x->fontface};
}

static void get_sizes(const _jbox* x, _size* sizes) {
    sizes[0] = {x->patching_rect.width, x->patching_rect.height};
    sizes[1] = {x->presentation_rect.width, x->presentation_rect.height};
}

static bool same(const _size& a, const _size& b) {
    return a.width == b.width && a.height == b.height;
}

// Call this while the old font is still set. If the box is not ready, has no "measuretext" or
// memory runs out, nothing is stored, and the later update finds nothing to do.
void jbox_prepareforfontchanges(_jbox* x) {
    const auto measure = (measure_method)zgetfn(x, "measuretext"_sym);
    if (!(x->state & jboxstate_ready) || !measure)
        return;
    const auto take = [x, measure](symbol* name) {
        long lines = 0;
        double ratio = 0;
        measure(x, name, &lines, &ratio);
        return textmeasurement{(int32_t)lines, ratio};
    };
    auto* const kept = (boxtextmeasurements*)sysmem_newptrclear(sizeof(boxtextmeasurements));
    if (!kept)
        return;
    kept->patching = take("patching_rect"_sym);
    if (x->presentation) {
        kept->presentation = take("presentation_rect"_sym);
        kept->presented = 1;
    }
    kept->font = font_of(x);
    get_sizes(x, kept->sizes);
    object_obex_storeflags(x, "boxtextmeasurements"_sym, kept, KFLAG_MEMORY);
}

void jbox_updatesizeafterfontchanges(_jbox* x) {
    void* stored = nullptr;
    object_obex_lookup(x, "boxtextmeasurements"_sym, &stored);
    if (!stored)
        return;
    // Copied first, so that the block can be detached and freed before any early return. Each
    // measurement thus serves one font change only.
    const boxtextmeasurements kept = *(boxtextmeasurements*)stored;
    object_obex_chuck(x, "boxtextmeasurements"_sym);
    sysmem_freeptr(stored);
    const auto fix = (fontfixwidth_method)zgetfn(x, "fontfixwidth"_sym);
    if (!fix)
        return;
    const textmeasurement* const texts[] = {&kept.patching,
                                            kept.presented ? &kept.presentation : nullptr};
    void* found = nullptr;
    object_obex_lookup(x, "boxbeforefont"_sym, &found);
    const boxbeforefont last = found ? *(boxbeforefont*)found : boxbeforefont{};
    for (int i = 0; i < 2; ++i) {
        symbol* const name = i ? "presentation_rect"_sym : "patching_rect"_sym;
        if (!texts[i])
            continue;
        fix(x, name, texts[i]->lines, texts[i]->ratio);
        // Restores the old size over the one that "fontfixwidth" chose, but only if the box
        // returns to the remembered font and had not been resized since leaving it.
        if (found && last.font == font_of(x) && same(last.after[i], kept.sizes[i])) {
            const _rect& rect = *rect_named(x, name);
            jbox_setrect(x, name, rect.x, rect.y, last.before[i].width, last.before[i].height);
        }
    }
    // Without a real change the record of the earlier font stays valid and must not be
    // overwritten.
    if (font_of(x) == kept.font)
        return;
    auto* const next = (boxbeforefont*)(found ? found : sysmem_newptrclear(sizeof(boxbeforefont)));
    if (!next)
        return;
    next->font = kept.font;
    std::copy_n(kept.sizes, 2, next->before);
    // Read after the refit, so these are the sizes that the box really got.
    get_sizes(x, next->after);
    if (!found)
        object_obex_storeflags(x, "boxbeforefont"_sym, next, KFLAG_MEMORY);
}

// The order is essential: measure with the old font, change the fields, refit, and only then
// report the change, when font and size agree.
void jbox_updatefont(_jbox* x, symbol* attr, symbol* fontname, long fontface,
                     long textjustification, double fontsize) {
    jbox_prepareforfontchanges(x);
    x->fontname = fontname;
    x->fontface = (int8_t)fontface;
    x->textjustification = (int8_t)textjustification;
    x->fontsize = fontsize;
    jbox_updatesizeafterfontchanges(x);
    jbox_fontchanged(x, attr);
}

void jbox_setfontsize(_jbox* x, double size) {
    // Old files measure fonts by the height of their characters.
    if (jpatcher_get_fileversion(x->patcher) == 0)
        if (t_jfont* const font = jfont_create(x->fontname->name, 0, 0, size)) {
            const double ratio = jfont_get_heighttocharheightratio(font);
            jfont_destroy(font);
            // With a size of 12 and a ratio of 1.6, this gives 16 / 1.6 = 10. If no font can be
            // made or the ratio is not positive, the size stays as it was.
            if (ratio > 0)
                size = size * 1.333333333333 / ratio;
        }
    jbox_updatefont(x, "fontsize"_sym, x->fontname, x->fontface, x->textjustification,
                    std::max(4.0, size)); // NaN becomes 4
}

// Hit testing.

double hit_margin(const _jpatcher* p) {
    const double inlets = std::abs(p->inletheight) + std::abs(p->inletoffset);
    const double outlets = std::abs(p->outletheight) + std::abs(p->outletoffset);
    return std::max(inlets, outlets) + std::abs(p->inlettargetwidth) + std::abs(p->inletinset) + 16;
}

namespace {

struct viewstate {
    // A null view leaves all three false, which means the patching layout, unlocked and without
    // autolock.
    explicit viewstate(void* view)
        : presentation(view && patcherview_get_presentation(view)),
          interaction(view && (patcherview_get_locked(view) ||
                               object_attr_getchar(view, "unlockedinteraction"_sym))),
          autolock(view && object_attr_getchar(view, "autolockunselected"_sym)) {}

    bool presentation, interaction, autolock;
};

// The box's own ignoreclick always wins. Under autolock, "noautolockunselected" decides if the box
// has it; otherwise a box without any mouse-down method is passive.
bool ignores_clicks(_jbox* x, bool autolock) {
    if (x->ignoreclick || !autolock)
        return x->ignoreclick;
    if (const method passive = zgetfn(x, "noautolockunselected"_sym))
        return passive(x);
    return !zgetfn(x, "mousedown"_sym) && !zgetfn(x, "mt_mousedown"_sym);
}

// The port under a point in box coordinates, or -1.
long port_at(_jbox* box, void* view, bool outlets, bool cordsfirst, double height, double x,
             double y) {
    const double zoom = view ? patcherview_get_zoomfactor(view) : 1;
    // The tolerance shrinks as the view is enlarged: 4 by 3 units up to a zoom of 1.25, but 3 by 2
    // at a zoom of 2.
    const double smaller = zoom > 1.25 ? zoom - 1 : 0;
    const _size tolerance = {4 - smaller, 3 - smaller};
    const long count = outlets ? jbox_numoutlets(box) : jbox_numinlets(box);
    for (long i = 0; i < count; ++i) {
        _rect port;
        if (jbox_ioplacement(box, view, i, &port, nullptr, outlets))
            break;
        port.x -= tolerance.width / 2;
        port.y -= tolerance.height / 2;
        port.width += tolerance.width;
        port.height += tolerance.height;
        // Cords come first above the upper edge, and from one unit below the lower one.
        if (cordsfirst && !outlets && port.y < 0) {
            // Cuts off the part above the box: a port from -1.5 with height 6 becomes one from 0
            // with height 4.5.
            port.height += port.y;
            port.y = 0;
        } else if (cordsfirst && outlets) {
            // In a box 20 high, a port from 17 with height 8 is cut to 4 and ends at 21.
            port.height = std::min(port.height, height + 1 - port.y);
        }
        // Where widened ports overlap, the lower index wins.
        if (jgraphics_ptinrect({x, y}, port))
            return i;
    }
    return -1;
}

} // namespace

// Tries both rectangles because the view is not known here. It may say yes too often, but must
// never say no to a real hit.
bool jbox_mightbehit(const _jbox* box, double x, double y) {
    const double farthest = hit_margin(patcher_of(box));
    return is_near(box->patching_rect, farthest, x, y) ||
           is_near(box->presentation_rect, farthest, x, y);
}

// With these keys the mouse drags the patcher in the box, wherever it is pressed.
static bool scrolls_contents(_jbox* box) {
    constexpr long keys = MODIFIER_COMMAND | MODIFIER_SHIFT;
    return object_attr_getlong(box, "lockeddragscroll"_sym) &&
           (jkeyboard_getcurrentmodifiers() & keys) == keys;
}

// The return value is always 0; the answer goes to result, and both pointers may be null. The
// point comes in the patcher's coordinates and is made relative to the box below. The first test
// that decides ends the search, so their order sets the priority.
long jbox_hittest(_jbox* box, void* view, long flags, int32_t* result, int64_t* index, double x,
                  double y) {
    const auto answer = [result](int32_t hit) {
        if (result)
            *result = hit;
        return 0L;
    };
    if (!jbox_mightbehit(box, x, y))
        return answer(HIT_NOTHING); // without asking the view: it is so for most boxes
    const _jpatcher* const patcher = patcher_of(box);

    const viewstate state(view);
    const bool passive = ignores_clicks(box, state.autolock);
    const _rect& rect = state.presentation ? box->presentation_rect : box->patching_rect;
    x -= rect.x;
    y -= rect.y;
    const double width = rect.width, height = rect.height;
    const bool selected =
        view && !state.interaction && g_windows.jbox_is_selected_in_view(box, view);

    if (!state.interaction && !state.presentation) {
        // The flag inverts the preference, whichever way that is set.
        const bool cordsfirst = (preferences_getlong("prioritizepatchlines") != 0) !=
                                ((flags & HITTEST_SWAPPRIORITY) != 0);
        // An unselected box that takes clicks under autolock gives up its port zones, leaving its
        // whole inside to the contents; ports then answer only at or beyond the edges.
        const bool closed = state.autolock && !passive && !selected;
        const double inletzone = closed ? 0 : patcher->inletheight + patcher->inletoffset;
        const double outletzone = closed ? 0 : patcher->outletheight + patcher->outletoffset;
        // With zones of 4 in a box 20 high, inlets are tried for y up to 4, outlets from 16, and
        // neither in between. In a very low box the inlets win where the zones overlap.
        const bool outlets = y > inletzone;
        if (!outlets || y >= height - outletzone) {
            const long port = port_at(box, view, outlets, cordsfirst, height, x, y);
            // A miss between ports falls through to the tests for the box itself.
            if (port >= 0) {
                if (index)
                    *index = port;
                return answer(outlets ? HIT_OUTLET : HIT_INLET);
            }
        }
    }
    if (!jgraphics_ptinrect({x, y}, {0, 0, width, height})) {
        // Just outside, a frame still counts as the box: for any box under autolock, otherwise
        // only for a selected one. At x = -5 the margin of 6 hits and that of 3 does not.
        const double margin = state.autolock ? 6 : 3;
        const bool around =
            !state.interaction && (selected || state.autolock) &&
            jgraphics_ptinrect({x, y}, {-margin, -margin, width + 2 * margin, height + 2 * margin});
        return answer(around ? HIT_BOX : HIT_NOTHING);
    }
    if (!state.interaction && state.autolock && jboxview_display_containingview(box)) {
        int32_t inner = HIT_NOTHING;
        int64_t port = 0;
        _jbox* subbox = nullptr;
        g_windows.jboxview_hittest(box, view, &inner, &subbox, &port, x, y);
        // An empty spot inside, or an inner box that ignores clicks, counts as the outer box, so
        // that it can still be grabbed.
        if (inner == HIT_NOTHING || (subbox && subbox->ignoreclick))
            return answer(HIT_BOX);
        if (index)
            *index = port;
        return answer(inner);
    }
    // An empty spot lets the click pass through the box, except while the scroll keys are held. A
    // hit inside does not settle the answer; the tests below still run.
    if (state.interaction && jboxview_display_containingview(box) &&
        object_attr_getlong(box, "clickthrough"_sym) && !scrolls_contents(box)) {
        int32_t inner = HIT_NOTHING;
        g_windows.jboxview_hittest(box, view, &inner, nullptr, nullptr, x, y);
        if (inner == HIT_NOTHING)
            return answer(HIT_NOTHING);
    }
    if (state.interaction) {
        typedef long (*hittest_method)(void*, void*, double, double);
        // A box with its own "hittest" has the final say here, and the rounded corners are not
        // checked.
        if (const auto own = (hittest_method)zgetfn(box, "hittest"_sym))
            return answer(own(box, view, x, y) ? HIT_CONTENTS : HIT_NOTHING);
    }
    if (!jgraphics_ptinroundedrect({x, y}, patcher->cornersize, patcher->cornersize,
                                   {0, 0, width, height}))
        return answer(HIT_NOTHING);
    const bool contents = state.interaction || (state.autolock && !passive);
    return answer(contents ? HIT_CONTENTS : HIT_BOX);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

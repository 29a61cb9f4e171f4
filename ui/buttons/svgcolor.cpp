/*
 * Keeps the settings of a box that shows a recolourable drawing, and passes them on to one
 * SvgButtonComponent per view. The box leads: messages and setters write to its fields first and
 * then go through components to update or repaint the views, while a new view copies the current
 * fields when it is added. Colour pairs are held per state in remaps, which the views read as they
 * paint, so a change there takes a repaint and no copying. The components list has to exist before
 * a setter runs, and to outlast jbox_free.
 */
#include "ui/buttons/svgcolor.h"

#include "graphics/themecolor.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/containers/dictobj.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/box_attributes.h"
#include "patcher/boxes/boxclass.h"
#include "patcher/boxes/facebox.h"
#include "patcher/startupclasses.h"
#include "system/mainthread.h"
#include "ui/buttons/SvgButtonComponent.h"
#include "view/boxcontents/showninviews.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/jgraphics.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/qelem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <utility>

static zubclass* s_class;

// The position of a name is the index into remaps, so the order has to match svgstate.
static constexpr const char* s_states[SVG_STATES] = {"global", "mouseover", "mousedown", "on",
                                                     "off"};
static constexpr char remap_start[] = "remap_"; // of the messages that recolour them

static int state_named(const char* name) { // -1: none
    const auto* const found = std::find_if(
        s_states, s_states + SVG_STATES, [name](const char* each) { return !strcmp(each, name); });
    return found == s_states + SVG_STATES ? -1 : (int)(found - s_states);
}

static void repaint_all(svgcolor* x) {
    x->components->each([](SvgButtonComponent& c) { c.repaint(); });
}

// --- Other colours

static void add_remap(svgremap& remap, const _jrgba& from, const _jrgba& to) {
    int64_t i = 0;
    // A colour that is already a source gets its new target in place, even in a full table. With a
    // count of 2, a match at 1 leaves the count at 2, while a new source goes to index 2 and makes
    // it 3.
    while (i < remap.count && !jrgba_compare(&remap.from[i], &from))
        ++i;
    // The table is full and has no such source, so the new pair is dropped.
    if (i == svgremap::most)
        return;
    remap.from[i] = from;
    remap.to[i] = to;
    remap.count = std::max(remap.count, i + 1);
}

static void svgcolor_remap(svgcolor* x, symbol* message, long count, atom* atoms) {
    if (count < 8) {
        object_error(x, "%s requires 8 arguments", message->name);
        return;
    }
    // The prefix is skipped unchecked, as the class registers this function under names that begin
    // with it: "remap_on" leaves "on", which is state 3.
    const int state = state_named(message->name + strlen(remap_start));
    if (state < 0)
        return;
    _jrgba from, to;
    atoms_to_jrgba(4, atoms, &from);
    atoms_to_jrgba(4, atoms + 4, &to);
    add_remap(x->remaps[state], from, to);
    repaint_all(x);
}

template <svgstate state> static long set_remap(svgcolor* x, void*, long count, atom* atoms) {
    if (count != 4)
        return KERR_NONE;
    _jrgba to;
    atoms_to_jrgba(4, atoms, &to);
    // The attribute brings just a target. The source is that of the first pair, so after
    // "remap_on" messages on_remap changes the target of the colour that came first. Clearing
    // resets the count and leaves this source in place.
    add_remap(x->remaps[state], x->remaps[state].from[0], to);
    repaint_all(x);
    return KERR_NONE;
}

void svgcolor_recolor(_jbox* box, symbol* message, double grey, const _jrgba& color) {
    atom colors[8];
    // The eight atoms lie as svgcolor_remap reads them, source before target. A grey of 0.5
    // becomes the source 0.5 0.5 0.5 1.
    const _jrgba from{grey, grey, grey, 1};
    jrgba_to_atoms(&from, colors);
    jrgba_to_atoms(&color, colors + 4);
    if (box)
        object_method_typed(box, message, 8, colors, nullptr);
}

void svgcolor_recolor(_jbox* box, symbol* message, double grey, symbol* color) {
    svgcolor_recolor(box, message, grey, theme_color(color));
}

// "clear", "clear on" or "clear remap_on".
static void svgcolor_clear(svgcolor* x, symbol*, long count, atom* atoms) {
    const char* name = count > 0 ? atom_getsym(atoms)->name : "";
    if (!strncmp(name, remap_start, strlen(remap_start)))
        name += strlen(remap_start);
    // An unknown name gives -1, which equals no index, so nothing is cleared. Without arguments
    // every state is.
    const int state = state_named(name);
    for (int i = 0; i < SVG_STATES; ++i)
        if (count <= 0 || i == state)
            x->remaps[i].count = 0;
    repaint_all(x);
}

// --- On, off and pulsing

static void svgcolor_int(svgcolor* x, long state) {
    x->state = state;
    x->components->each([x](SvgButtonComponent& c) { c.setState(x->state); });
    jbox_redraw(&x->box);
}

static void svgcolor_pulsate(svgcolor* x, long pulsates) {
    const bool on = pulsates;
    // The views hear of a real change alone, because SvgButtonComponent::pulsate starts again at
    // full opacity and a repeated 1 would make the pulse jump.
    if (std::exchange(x->pulsating, on) != on)
        x->components->each([on](SvgButtonComponent& c) { c.pulsate(on); });
}

// --- What it shows, and what is dragged

static void svgcolor_reload(svgcolor* x) {
    x->components->each([](SvgButtonComponent& c) { c.reload(); });
}

static void release_dictionary(svgcolor* x) {
    if (_dictionary* const held = std::exchange(x->dictionary, nullptr))
        dictobj_release(held);
}

static void svgcolor_dictionary(svgcolor* x, symbol* name) {
    // The new dictionary is retained before the old one is released, so naming the same one again
    // can't drop its last reference.
    _dictionary* const found = dictobj_findregistered_retain(name);
    // An unknown name leaves the held dictionary as it was, whereas ps_ lets go of it without an
    // error.
    if (!found && name != ps_) {
        object_error(x, "no dictionary named %s", name->name);
        return;
    }
    release_dictionary(x);
    x->dictionary = found;
    x->dataname = name;
    x->dragrole = "patcherdictionary"_sym;
}

// The caller's arrays need room for svgremap::most colours, as no size is passed. For a state out
// of range the count is 0, and from and to stay untouched.
static void svgcolor_getremap(svgcolor* x, long state, long* count, _jrgba* from, _jrgba* to) {
    *count = 0;
    if (state < 0 || state >= SVG_STATES)
        return;
    const svgremap& remap = x->remaps[state];
    *count = remap.count;
    std::copy_n(remap.from, remap.count, from);
    std::copy_n(remap.to, remap.count, to);
}

static void* svgcolor_getname(svgcolor* x) {
    return x->dataname;
}

// --- Views

static void svgcolor_newpatcherview(svgcolor* x, void* view) {
    SvgButtonComponent* const c =
        x->components->add(view, x, std::make_unique<SvgButtonComponent>(x));
    if (!c)
        return;
    c->toggles = x->togglemode;
    c->drawsContentArea = x->drawcontentarea;
    c->setVisible(x->visible);
    c->square = !x->freesize;
    c->setState(x->state);
}

static void svgcolor_freepatcherview(svgcolor* x, void* view) {
    x->components->remove(view);
}

static void svgcolor_patcherview(svgcolor*, void*) {
}

// --- Attributes

template <auto field> static long set_flag(svgcolor* x, void*, long count, atom* atoms) {
    // One body serves four attributes. It changes just the given field but hands all four settings
    // to each view, so it needn't know which one it was called for.
    x->*field = count > 0 && atom_getlong(atoms);
    x->components->each([x](SvgButtonComponent& c) {
        c.toggles = x->togglemode;
        c.drawsContentArea = x->drawcontentarea;
        c.square = !x->freesize;
        c.setVisible(x->visible);
        c.repaint();
    });
    return KERR_NONE;
}

static long set_filename(svgcolor* x, void*, long count, atom* atoms) {
    x->filename = count > 0 ? atom_getsym(atoms) : ps_;
    x->components->each([x](SvgButtonComponent& c) { c.setFilename(x->filename); });
    return KERR_NONE;
}

static void add_attributes(zubclass* c) {
#define FIELD(name) offsetof(svgcolor, name)
    const attributerow rows[] = {
        {.name = "filename",
         .type = "symbol",
         .offset = FIELD(filename),
         .set = on_main<set_filename, svgcolor>,
         .marks = "save paint"},
        {.name = "dataname", .type = "symbol", .offset = FIELD(dataname), .marks = "save"},
        {.name = "dataindex", .type = "long", .offset = FIELD(dataindex), .marks = "save"},
        {.name = "togglemode",
         .type = "char",
         .offset = FIELD(togglemode),
         .set = on_main<set_flag<&svgcolor::togglemode>, svgcolor>,
         .marks = "save"},
        {.name = "dragrole", .type = "symbol", .offset = FIELD(dragrole)},
        {.name = "draggable",
         .type = "char",
         .offset = FIELD(draggable),
         .label = "Draggable",
         .style = "onoff",
         .marks = "save"},
        {.name = "freesize",
         .type = "char",
         .offset = FIELD(freesize),
         .set = on_main<set_flag<&svgcolor::freesize>, svgcolor>},
        {.name = "visible",
         .type = "char",
         .offset = FIELD(visible),
         .set = on_main<set_flag<&svgcolor::visible>, svgcolor>},
        {.name = "bordersize", .type = "long", .offset = FIELD(bordersize), .marks = "paint"},
        {.name = "drawcontentarea",
         .type = "char",
         .offset = FIELD(drawcontentarea),
         .set = on_main<set_flag<&svgcolor::drawcontentarea>, svgcolor>},
    };
#undef FIELD
    class_addrows(c, rows);
    // These have no offset: the setter is what stores the colour, in remaps.
    const std::pair<const char*, attributemethod> remaps[] = {
        {"off_remap", on_main<set_remap<SVG_OFF>, svgcolor>},
        {"mouseover_remap", on_main<set_remap<SVG_MOUSEOVER>, svgcolor>},
        {"mousedown_remap", on_main<set_remap<SVG_MOUSEDOWN>, svgcolor>},
        {"on_remap", on_main<set_remap<SVG_ON>, svgcolor>},
    };
    for (const auto& [name, set] : remaps)
        class_addrow(c, {.name = name, .type = "float64", .set = set, .marks = "paint"});
}

// --- Life

static void svgcolor_free(svgcolor* x) {
    // A "freepatcherview" that arrives while jbox_free runs still needs the components, so they go
    // last.
    jbox_free(&x->box);
    release_dictionary(x);
    delete std::exchange(x->components, nullptr);
}

static void* svgcolor_new(symbol*, long count, atom* atoms) {
    auto* const x = facebox_new<svgcolor>(s_class, count, atoms);
    if (!x)
        return nullptr;
    // The setters of filename and of the flags go through components, so it has to exist before
    // facebox_ready gets the arguments. The defaults come earlier too, so as not to overwrite what
    // is set there.
    x->components = new ShownInViews<SvgButtonComponent>;
    x->filename = x->dataname = ps_;
    x->dragrole = "object"_sym;
    x->draggable = x->visible = 1;
    facebox_ready(x, count, atoms);
    return x;
}

void svgcolor_initclass() {
    if (s_class)
        return;
    zubclass* const c =
        boxclass_new<svgcolor>("svgcolor", svgcolor_new, svgcolor_free, "0. 0. 200. 200.");
    add_attributes(c);
    // Each state gets a message of its own, from "remap_global" to "remap_off". They all lead to
    // svgcolor_remap, which tells them apart by the name.
    for (const char* state : s_states)
        class_addmethod(c, on_mainthread<svgcolor_remap>,
                        (std::string(remap_start) + state).c_str(), ATYPE_GIMME, 0);
    class_addmethod(c, on_mainthread<svgcolor_clear>, "clear", ATYPE_GIMME, 0);
    class_addmethod(c, on_mainthread<svgcolor_int>, "int", ATYPE_LONG, 0);
    class_addmethod(c, on_mainthread<svgcolor_pulsate>, "pulsate", ATYPE_LONG, 0);
    class_addmethod(c, on_mainthread<svgcolor_reload>, "reload", 0);
    class_addmethod(c, on_mainthread<svgcolor_dictionary>, "dictionary", ATYPE_SYM, 0);
    const messagerow messages[] = {
        {"getremap", (method)svgcolor_getremap},
        {"getname", (method)svgcolor_getname},
        {"newpatcherview", (method)svgcolor_newpatcherview},
        {"freepatcherview", (method)svgcolor_freepatcherview},
        {"patcherview_vis", (method)svgcolor_patcherview},
        {"patcherview_invis", (method)svgcolor_patcherview},
    };
    class_addmessages(c, messages);
    class_register("box"_sym, c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

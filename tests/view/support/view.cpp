/*
 * Builds patchers and boxes from JSON records, shows them in views, paints those into images and
 * calls the canvas's mouse handlers directly, so a test needs neither a real mouse nor the
 * desktop's routing. A small box class, registered once per process, appends a line to one shared
 * string for each message it handles, painting apart. heard() hands that string over and empties
 * it, so what a test reads depends on when it last asked. Patchers made by new_patcher are
 * remembered by id and freed in TearDown if they still exist.
 */
#include "tests/view/support/view.h"

#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "objects/builtin.h"
#include "parameters/parameters.h"
#include "patcher/functions.h"
#include "tests/support/fromjson.h"
#include "tests/ui/support/display.h"
#include "view/frame/sidebarcontroller.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/dictionary.h"
#include "zub/eventcontext.h"
#include "zub/object.h"
#include "zub/outlet.h"
#include "zub/qelem.h"
#include "zub/typedmess.h"

#include <cstddef>
#include <cstring>
#include <utility>

static zubclass* s_box_class;
static std::string s_heard;

// The line break goes before a line, not after it, so two messages give "a key ...\nb key ..."
// without an empty line at the end. The box's id is read here, so this has to run before the box
// is freed.
static void write_down(_jbox* x, const std::string& what) {
    s_heard += (s_heard.empty() ? "" : "\n") + std::string(x->id->name) + " " + what;
}

// Else it finds no files of its project.
static std::string for_whom(const _jbox* x) {
    const eventcontext* const work = eventcontext_get();
    return work && work->object == x ? "" : " for nobody";
}

// Coordinates are cut to whole numbers: 10.9 is written as 10, and -0.5 as 0. The possible suicide
// comes last because the lines above it still read the box.
template <symbol_text name> static void hear_mouse(_jbox* x, void*, _pt point, long modifiers) {
    write_down(x, std::string(name.text) + " " + std::to_string((long)point.x) + " " +
                      std::to_string((long)point.y) + " " + std::to_string(modifiers) +
                      for_whom(x));
    if (!strcmp(name.text, "mousedown") && !strcmp(jbox_get_hintstring(x), "die"))
        object_free(x);
}

// The hint has to be the message's own name, a blank and the deed, so "focuslost close" does
// nothing on "focusgained". Freeing the patcher is the last thing done.
template <symbol_text name> static void hear_view(_jbox* x, void*) {
    write_down(x, name.text);
    const std::string then = std::string(name.text) + " ";
    const std::string hint = jbox_get_hintstring(x);
    if (hint == then + "close")
        typedmess(x->patcher, "wclose"_sym, 0, nullptr);
    else if (hint == then + "free")
        object_free(x->patcher);
}

static void* hear_key(_jbox* x, void*, long keycode, long modifiers, long character) {
    write_down(x, "key " + std::to_string(keycode) + " " + std::to_string(modifiers) + " " +
                      std::to_string(character) + for_whom(x));
    return (void*)1;
}

static void* box_new(symbol*, long count, atom* atoms) {
    auto* x = (_jbox*)object_alloc(s_box_class);
    // jbox_new answers nonzero when it fails; the half-made object is then freed here and the
    // caller gets null.
    if (jbox_new(x, boxflag_drawfirstin | boxflag_growboth, count, atoms)) {
        object_free(x);
        return nullptr;
    }
    x->firstin = &x->header;
    outlet_new(x, nullptr);
    outlet_new(x, nullptr);
    jbox_ready(x);
    return x;
}

static void box_paint(_jbox* x, void* view) {
    t_jgraphics* const g = patcherview_get_jgraphics(view);
    jgraphics_set_source_jrgba(g, &x->color);
    jgraphics_rectangle(g, 0, 0, x->patching_rect.width, x->patching_rect.height);
    jgraphics_fill(g);
}

static void make_box_class() {
    // The instance is a plain _jbox without fields of its own, which is why all boxes share
    // s_heard and each line starts with the box's id.
    zubclass* c = class_new("viewbox", (method)box_new, (method)jbox_free, sizeof(_jbox), nullptr,
                            ATYPE_GIMME, 0);
    c->flags |= CLASS_FLAG_NEWDICTIONARY;
    jbox_initclass(c, boxflag_colorattr);
    // A handler writes down its template argument, not the name it was called by, so both strings
    // in a row must be the same or the tests read a wrong message.
    const messagerow messages[] = {
        {"mousedown", (method)hear_mouse<"mousedown">},
        {"mousedrag", (method)hear_mouse<"mousedrag">},
        {"mouseup", (method)hear_mouse<"mouseup">},
        {"mouseenter", (method)hear_mouse<"mouseenter">},
        {"mouseleave", (method)hear_mouse<"mouseleave">},
        {"focusgained", (method)hear_view<"focusgained">},
        {"focuslost", (method)hear_view<"focuslost">},
        {"newpatcherview", (method)hear_view<"newpatcherview">},
        {"freepatcherview", (method)hear_view<"freepatcherview">},
        {"patcherview_vis", (method)hear_view<"patcherview_vis">},
        {"patcherview_invis", (method)hear_view<"patcherview_invis">},
        {"patcherview_notify_locked", (method)hear_view<"patcherview_notify_locked">},
        {"closebang", (method)hear_view<"closebang">},
        {"key", (method)hear_key},
        {"paint", (method)box_paint},
    };
    class_addmessages(c, messages);
    class_register("box"_sym, c);
    s_box_class = c;
}

void ViewTest::SetUp() {
    SchedulerTest::SetUp();
    start_juce();
    // The initialiser of a static local runs once, so the classes are registered for the first
    // test and stay for all later ones in the process.
    static const bool started = [] {
        parameter_init();
        jpatcher_api_init();
        internals_initclass();
        make_box_class();
        for (int i = 0; i < 10; ++i) // each new class leaves a call in the queue
            sched_dequeue();
        return true;
    }();
    (void)started;
    g_newpatchershowsdrawer = 0; // windows have the size that the test gives them
    // Throws away what is still noted from before, so a test starts with nothing heard.
    heard();
}

void ViewTest::TearDown() {
    // Ids are kept rather than pointers, because a test may have freed a patcher itself; the
    // lookup then finds nothing and it isn't freed twice.
    for (symbol* id : ids)
        if (_jpatcher* x = jpatcher_frompatcherid(id))
            object_free(x);
    pass_time(0);
    SchedulerTest::TearDown();
}

_dictionary* ViewTest::parse(const char* json) {
    return parse_record(json);
}

_jpatcher* ViewTest::new_patcher(const char* json) {
    auto* const x = (_jpatcher*)new_from_record("nobox", "jpatcher", parse(json));
    if (x)
        ids.push_back(jpatcher_patcherid(x));
    return x;
}

_jbox* ViewTest::new_box(_jpatcher* patcher, const char* classname, const char* json) {
    _dictionary* const d = parse(json);
    dictionary_appendobject_flags(d, common_sym(hash_P), patcher, KFLAG_REF);
    // As the program does, or subpatchers have clocks of their own.
    void* const before = std::exchange(common_sym(hash_P)->thing, (void*)patcher);
    auto* const box = (_jbox*)new_from_record("box", classname, d);
    common_sym(hash_P)->thing = before;
    return box;
}

_jpatchline* ViewTest::connect(_jbox* from, long outlet, _jbox* to, long inlet) {
    atom arguments[5];
    atom_setobj(arguments, from->patcher);
    atom_setobj(arguments + 1, from);
    atom_setlong(arguments + 2, outlet);
    atom_setobj(arguments + 3, to);
    atom_setlong(arguments + 4, inlet);
    return (_jpatchline*)object_new_typed("nobox"_sym, "jpatchline"_sym, 5, arguments);
}

_patcherview* ViewTest::show(_jpatcher* patcher, int width, int height) {
    atom arguments[2];
    atom_setobj(arguments, patcher);
    atom_setsym(arguments + 1, ps_);
    auto* view = (_patcherview*)object_new_typed("nobox"_sym, "patcherview"_sym, 2, arguments);
    const _rect rect{0, 0, (double)width, (double)height};
    patcherview_set_rect(view, &rect);
    patcherview_set_visible(view, 1);
    return view;
}

juce::Image ViewTest::paint(_patcherview* view, float scale) {
    // The scale multiplies the size of the image: a canvas of 400 by 300 painted at 2 gives 800 by
    // 600 pixels.
    return view->canvas->createComponentSnapshot(view->canvas->getLocalBounds(), true, scale);
}

void ViewTest::save(const juce::Image& image, const char* name) {
    const char* folder = getenv("ZUB_PICTURES");
    if (!folder)
        return;
    const juce::File file = juce::File(folder).getChildFile(name);
    // A FileOutputStream appends to a file that exists, so an older picture has to go first or the
    // new one would follow its bytes.
    file.deleteFile();
    juce::FileOutputStream out(file);
    juce::PNGImageFormat().writeImageToStream(image, out);
}

// With flags of 0 or more a new gesture begins: its place and buttons are kept in the statics.
// With -1 the event takes both from there, so a press at 20, 15 followed by a drag to 40, 15 still
// reports 20, 15 as where the button went down. The statics are shared by all views.
static juce::MouseEvent event_at(_patcherview* view, double x, double y, int flags) {
    juce::Component& content = view->canvas->getContentComponent();
    const juce::Point<float> position =
        view->canvas->getZoomController().canvasToComponentPosition(content, x, y).toFloat();
    static juce::Point<float> down;
    static int held;
    if (flags >= 0) {
        down = position;
        held = flags;
    }
    const juce::Time now = juce::Time::getCurrentTime();
    return {juce::Desktop::getInstance().getMainMouseSource(),
            position,
            juce::ModifierKeys(held),
            1,
            0,
            0,
            0,
            0,
            &content,
            &content,
            now,
            down,
            now,
            1,
            false};
}

void ViewTest::press(_patcherview* view, double x, double y, int flags) {
    view->canvas->getContentComponent().mouseDown(event_at(view, x, y, flags));
}

void ViewTest::drag(_patcherview* view, double x, double y) {
    view->canvas->getContentComponent().mouseDrag(event_at(view, x, y, -1));
}

void ViewTest::release(_patcherview* view, double x, double y) {
    // The event still carries the button of the press, as JUCE's own mouseUp events do.
    view->canvas->getContentComponent().mouseUp(event_at(view, x, y, -1));
}

void ViewTest::move(_patcherview* view, double x, double y) {
    // Passing 0 rather than -1 also forgets the held button, so a drag after a move needs a new
    // press.
    view->canvas->getContentComponent().mouseMove(event_at(view, x, y, 0));
}

std::string ViewTest::heard() {
    return std::exchange(s_heard, {});
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

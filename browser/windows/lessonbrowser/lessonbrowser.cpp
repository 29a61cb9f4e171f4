// "lessonbrowser": all lessons, in a page of the sidebar or a window of their own. Above is a row
// of squares for each level, with the state of its lessons, below a list of one topic or of all. A
// patcher with these boxes.
#include "browser/lessons/registry.h"
#include "browser/windows/lessonbrowser/lessonlist.h"
#include "browser/windows/newbox.h"
#include "graphics/context.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/valueatoms.h"
#include "patcher/startupclasses.h"
#include "ui/following.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "ui/windows/ownercommands.h"
#include "ui/windows/toolwindow.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/jcolor.h"
#include "zub/menu.h"
#include "zub/obex.h"
#include "zub/patcherview.h"
#include "zub/qelem.h"
#include "zub/quit.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/systime.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <juce_gui_basics/juce_gui_basics.h>

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <memory>
#include <string>
#include <utility>
#include <vector>

namespace {

constexpr int levels = 3;
// Together they make steps of 21: square 2 of a bar reaches from 42 to 58. The squares are laid
// out with these numbers and the bubble is placed with them.
constexpr int square = 16, gap = 5;

// Says what a square stands for. It keeps no lesson: these come and go.
class LessonBubble : public juce::BubbleComponent, private juce::Timer {
public:
    // Copies the texts and colors it needs, so the lesson may go while the bubble still shows.
    explicit LessonBubble(lesson& shown) {
        long state = LESSON_TODO;
        datetime date;
        _jrgba color;
        lesson_status(&shown, &date, &state);
        lesson_colorforstate(state, &color);
        stateColour = juce_color_from_jrgba(color);
        stateText = juce::String::fromUTF8(lesson_statetext(state));
        title = juce::String::fromUTF8(shown.title->name);
        // The time stays empty for a lesson that gives no minutes.
        if (shown.minutes)
            time = juce::String::formatted(juce::String::fromUTF8(format_tr("%ld minutes")),
                                           (long)shown.minutes);
        const juce::Colour back = interface_color("toolbar_background_inactive"_sym);
        setColour(backgroundColourId, back);
        edge = back.contrasting(0.2f);
        // Where windows can't be semi-transparent, the bubble is an opaque rectangle. This has to
        // precede the next line, which asks isOpaque to choose the color of the outline.
        setOpaque(!juce::Desktop::canUseSemiTransparentWindows());
        setColour(outlineColourId, isOpaque() ? back : edge);
        setAllowedPlacement(below);
        setAlwaysOnTop(true);
        // In milliseconds; timerCallback then hides the bubble.
        startTimer(2500);
    }

    void paint(juce::Graphics& g) override {
        if (isOpaque()) { // a plain box, as nothing would be painted around another shape
            g.fillAll(findColour(backgroundColourId));
            g.setColour(edge);
            g.drawRect(getLocalBounds());
        }
        BubbleComponent::paint(g);
    }

private:
    void getContentSize(int& width, int& height) override {
        // A title 180.2 wide gives 181 + 15 = 196; a short one still gets 130, for the state and
        // the time.
        width = std::max(130, (int)std::ceil(titleFont().getStringWidthFloat(title)) + 15);
        height = 78;
    }
    void paintContent(juce::Graphics& g, int width, int) override {
        // The lines are written by their height: the state at 3, the title at 20 and the time at
        // 45, within the 78 of getContentSize.
        const auto write = [&](const juce::String& text, int y, int height) {
            g.drawText(text, 5, y, width - 3, height, juce::Justification::centredLeft, true);
        };
        g.setFont(interface_font(13));
        g.setColour(stateColour);
        write(stateText, 3, 15);
        g.setColour(interface_color("patcherbrowser_results_textcolor"_sym));
        write(time, 45, 15);
        g.setFont(titleFont());
        write(title, 20, 18);
    }
    static juce::Font titleFont() { return interface_font(14, "Bold"); }
    // Only hides it. The bubble belongs to browserparts, whose pointer would be left dangling if
    // it deleted itself.
    void timerCallback() override {
        stopTimer();
        setVisible(false);
    }

    juce::String stateText, title, time;
    juce::Colour stateColour, edge;
};

struct level {
    // Either may be null when the box couldn't be made.
    _jbox *header, *bar;
    // The index of a lesson here is the number of its square in the bar. pointed_lesson and
    // getstate depend on that.
    std::vector<lesson*> lessons; // sorted, and not owned
};

// The C++ members are apart from lessonbrowser because object_alloc runs no constructors for that.
// lessonbrowser_new makes them and lessonbrowser_free deletes them.
struct browserparts {
    level byLevel[levels];
    // Not owned either. The list reads it through lessonbrowser_lessons.
    std::vector<lesson*> filtered; // by topic, for the list
    std::unique_ptr<LessonBubble> bubble;
};

struct lessonbrowser {
    object header;
    void* obex;
    object* patcher; // its own, as the next one
    object* view;
    browserparts* parts;
    _jbox *topiclabel, *topicmenu, *list;
    object* ownerview; // with the sidebar; null in a window of its own
    symbol* topic;     // the empty one: all
    // Set while fill_topics changes the menu, so that hear_topic doesn't take this for a choice of
    // the user.
    int8_t updating;
};

zubclass* s_class;

// Takes 0 to levels - 1; the table needs one text for each level. They are translated at each
// call.
const char* header_text(int i) {
    static constexpr const char* texts[] = {"Getting Started wth Zub", "Building Projects",
                                            "Specialized Topics"};
    return str_tr(texts[i]);
}

// Does nothing for a null box, so boxes that couldn't be made need no test by the caller.
void send(_jbox* box, symbol* message, std::initializer_list<atom> atoms = {}) {
    if (box)
        object_method_typed(box, message, (long)atoms.size(), (atom*)atoms.begin(), nullptr);
}

// --- The list and its topics

void lessonbrowser_filter(lessonbrowser* x) {
    // Keeps the order of lessons_listed. The list is told only when the vector is complete, as it
    // reads its rows from there.
    x->parts->filtered.clear();
    for (lesson* const each : lessons_listed())
        if (x->topic == ps_ || lesson_hastopic(each, x->topic))
            x->parts->filtered.push_back(each);
    if (x->list)
        object_method(x->list, "refresh"_sym);
}

// Builds the menu anew and restores the choice. Without topics there is no "All" either, and the
// menu is hidden with its label; lessonbrowser_resized looks at that, so it has to run afterwards.
void fill_topics(lessonbrowser* x) {
    long count = 0;
    symbol** topics = nullptr;
    lesson_gettopics(&count, &topics);
    x->updating = 1;
    send(x->topicmenu, "clear"_sym);
    if (count)
        send(x->topicmenu, "append"_sym, {symbol_value(gensym_tr("All"))});
    for (long i = 0; i < count; ++i)
        send(x->topicmenu, "append"_sym, {symbol_value(topics[i])});
    // Symbols are unique, so comparing pointers is enough. With a count of 0 nothing is found, and
    // the topic falls back to all.
    if (std::find(topics, topics + count, x->topic) == topics + count)
        x->topic = ps_; // it went with its package
    send(x->topicmenu, "set"_sym, {symbol_value(x->topic == ps_ ? gensym_tr("All") : x->topic)});
    x->updating = 0;
    for (_jbox* const box : {x->topiclabel, x->topicmenu})
        if (box)
            jbox_set_hidden(box, !count);
    // Only the array is freed, not the symbols in it.
    sysmem_freeptr(topics);
}

void hear_topic(lessonbrowser* x) {
    symbol* const name = object_attr_getsym(x->topicmenu, "activename"_sym);
    symbol* const topic = !name || name == gensym_tr("All") ? ps_ : name;
    // Choosing the same topic again is ignored too, so the list keeps its place.
    if (x->updating || topic == x->topic)
        return;
    x->topic = topic;
    // Filters first, so that going to the top concerns the new rows.
    lessonbrowser_filter(x);
    if (x->list)
        lessonlist_gototop((lessonlist*)x->list);
}

// --- The levels

void lessonbrowser_updatelevel(lessonbrowser* x, int i) {
    // Fills the bar and the vector side by side. The third lesson of a level gets the name "2",
    // reaches from 42 to 58, and is the element 2 of the vector.
    level& shown = x->parts->byLevel[i];
    shown.lessons.clear();
    send(shown.bar, "clear"_sym);
    for (lesson* const each : lessons_listed()) {
        if (each->level != i)
            continue;
        const auto place = (long)shown.lessons.size();
        symbol* const name = gensym(std::to_string(place).c_str());
        datetime date;
        long state = 0;
        lesson_status(each, &date, &state);
        send(shown.bar, "addrect"_sym,
             {symbol_value(name), long_value(place * (square + gap)),
              long_value(place * (square + gap) + square), long_value(-1)});
        // The bar counts states from 1, so a state of 0 is sent as 1. getstate answers in the same
        // way.
        send(shown.bar, "set"_sym, {symbol_value(name), long_value(state + 1)});
        shown.lessons.push_back(each);
    }
}

// Asked by the bars, which get this object as their "statesupplier" in make_bar; i is the level. A
// level or index that doesn't exist gives 1, like a lesson whose state is 0.
long getstate(lessonbrowser* x, long i, long index) {
    if (i < 0 || i >= levels || index < 0 || index >= (long)x->parts->byLevel[i].lessons.size())
        return 1;
    datetime date;
    long state = 0;
    lesson_status(x->parts->byLevel[i].lessons[(size_t)index], &date, &state);
    return state + 1;
}

// The lesson under the mouse, or null.
lesson* pointed_lesson(lessonbrowser* x, const void* bar, long* index) {
    *index = object_attr_getlong((void*)bar, "mouseover"_sym);
    // An index that belongs to no lesson, such as -1, gives null, and so does a sender that isn't
    // one of the bars.
    for (const level& each : x->parts->byLevel)
        if (each.bar == bar && *index >= 0 && *index < (long)each.lessons.size())
            return each.lessons[(size_t)*index];
    return nullptr;
}

void lessonbrowser_track(lessonbrowser* x, void* bar, void* view) {
    long index;
    // The old bubble goes in any case, so that none remains once the mouse has left the squares.
    x->parts->bubble.reset();
    lesson* const shown = pointed_lesson(x, bar, &index);
    _rect place;
    if (!shown || !view || jbox_get_rect_for_view(bar, view, &place))
        return;
    long left, bottom;
    // The middle of the lower edge of the square: for index 2 it is 2 * 21 + 8 = 50 to the right
    // of the bar's left edge.
    patcherview_canvas_to_screen(view, place.x + (double)(index * (square + gap) + square / 2),
                                 place.y + place.height, &left, &bottom);
    auto bubble = std::make_unique<LessonBubble>(*shown);
    // A window of its own, so it can reach beyond the sidebar. It ignores key presses and leaves
    // the keyboard to the window in use.
    bubble->addToDesktop(juce::ComponentPeer::windowIsTemporary |
                         juce::ComponentPeer::windowIgnoresKeyPresses);
    // The rectangle is empty, so the bubble points at exactly this position.
    bubble->setPosition(juce::Rectangle<int>((int)left, (int)bottom, 0, 0), 10);
    bubble->setVisible(true);
    x->parts->bubble = std::move(bubble);
}

// --- Layout

void lessonbrowser_resized(lessonbrowser* x) {
    // Places everything by the size of the view. Without a view, or when its size can't be had,
    // the boxes stay where they are.
    _rect rect;
    if (!x->view || patcherview_get_rect(x->view, &rect))
        return;
    double y = 6;
    for (int i = 0; i < levels; ++i) {
        const level& each = x->parts->byLevel[i];
        // A level without lessons is hidden and takes no room, so the ones below move up.
        for (_jbox* const box : {each.header, each.bar})
            if (box)
                jbox_set_hidden(box, each.lessons.empty());
        if (each.lessons.empty())
            continue;
        place_box(each.header, 15, y, std::max(rect.width - 15, 1.), 27);
        place_box(each.bar, 20, y + 27, std::max(rect.width - 20, 1.), square);
        // 27 for the header, 16 for the bar and 3 between levels. With three levels, y ends at 6 +
        // 3 * 46 = 144.
        y += 46;
    }
    // As fill_topics left it. The list moves up when there are no topics: after y = 144 it starts
    // at 168 instead of 208.
    const bool hastopics = x->topicmenu && !jbox_get_hidden(x->topicmenu);
    place_box(x->topiclabel, 15, y + 24, 95, 20);
    place_box(x->topicmenu, 110, y + 23, 150, 20);
    const double top = y + (hastopics ? 64 : 24);
    // At least 1 high, also when the view is shorter than what lies above the list.
    place_box(x->list, 0, top, rect.width, std::max(rect.height - top, 1.));
}

// The order matters. The layout depends on which levels are empty and whether topics are shown,
// and the filter on the topic, which fill_topics may have reset.
void lessonbrowser_refresh(lessonbrowser* x) {
    if (!x->patcher)
        return;
    x->parts->bubble.reset();
    for (int i = 0; i < levels; ++i)
        lessonbrowser_updatelevel(x, i);
    fill_topics(x);
    lessonbrowser_resized(x);
    lessonbrowser_filter(x);
}

// --- Its own patcher

_jbox* make_bar(lessonbrowser* x, int i) {
    // Out of sight until lessonbrowser_resized gives it a place.
    _jbox* const bar = new_box(x->patcher, "rectbar", out_of_sight,
                               {{"normalheight", square},
                                {"playbutton", 1},
                                {"showcaption", 0},
                                {"toggle", 0},
                                {"id", (double)i}});
    if (!bar)
        return nullptr;
    const std::pair<symbol*, symbol*> colors[] = {
        {"bgcolor"_sym, "browser_background"_sym}, {"color"_sym, "formatpalette_inherited"_sym},
        {"color2"_sym, "lesson_step_circle"_sym},  {"color3"_sym, "calendar_success"_sym},
        {"color4"_sym, "lesson_inprogress"_sym},
    };
    // Linked to named colors rather than set to fixed ones.
    for (const auto& [attribute, color] : colors)
        jcolor_linkcolor(bar, color, attribute);
    constexpr _jrgba white{1, 1, 1, 1};
    object_attr_setcolor(bar, "playcolor"_sym, &white);
    object_attr_setobj(bar, "statesupplier"_sym, x);
    // Lets notify hear the bar's "rectbar_track" and "rectbar_click".
    object_attach_byptr_register(x, bar, "nobox"_sym);
    return bar;
}

_jbox* make_text(lessonbrowser* x, const char* text, double fontsize, symbol* color) {
    _jbox* const box = new_comment(x->patcher, out_of_sight, fontsize, text);
    if (box)
        jcolor_linkcolor(box, color, "textcolor"_sym);
    return box;
}

// Makes the boxes without content or place; both come with lessonbrowser_refresh. It fails only
// without a patcher. Boxes can be missing, which is why their pointers are tested elsewhere.
bool make_patcher(lessonbrowser* x) {
    object_follow(x, x->patcher,
                  toolwindow_newpatcher({600, 100, 400, 600}, str_tr("Lessons"), "lessonbrowser"));
    if (!x->patcher)
        return false;
    jcolor_linkcolor(x->patcher, "browser_background"_sym, "locked_bgcolor"_sym);
    for (int i = 0; i < levels; ++i)
        x->parts->byLevel[i] = {
            make_text(x, header_text(i), 14, "zubwindow_posttext"_sym), make_bar(x, i), {}};
    x->topiclabel = make_text(x, str_tr("Topic"), 12, "toolbar_enabled_off"_sym);
    x->topicmenu = new_box(x->patcher, "umenu", out_of_sight);
    // So that notify hears "modified" when a topic is chosen.
    if (x->topicmenu)
        object_attach_byptr_register(x, x->topicmenu, "nobox"_sym);
    x->list = new_box(x->patcher, "lessonlist", out_of_sight);
    // Tells the list which browser to take its lessons from.
    if (x->list)
        object_attr_setobj(x->list, "browser"_sym, x);
    return true;
}

// There is one view at a time: an earlier one is freed first. The new one is followed, as its
// changes of size and visibility drive the layout and the refresh. The result is null when it
// couldn't be made.
void* makepatcherview(lessonbrowser* x, long embedded) {
    object_freefollowed(x, x->view);
    object_follow(x, x->view, toolwindow_newview(x->patcher, x, embedded != 0));
    return x->view;
}

// --- Commands

void close_sidebar(lessonbrowser* x) {
    // In a window of its own there is no owner view, and nothing happens.
    if (x->ownerview)
        object_handlecommand(x->ownerview, "closesidebar"_sym, 0, nullptr, nullptr);
}

long never(lessonbrowser*, symbol*) { // there is no window for it
    return 0;
}

long can_title(lessonbrowser* x, symbol* name) {
    // The mark shows whether the view has the focus; the command itself is always enabled.
    jmenu_command_setstate(name, x->view && object_method(x->view, "hasfocus"_sym));
    return 1;
}

// --- Life

// Frees it later: whoever tells that it goes isn't done yet.
void hear_end(lessonbrowser* x, void* sender) {
    // Decided before object_forget clears these fields. In the sidebar the end of the view is
    // enough; in a window of its own it isn't, and the patcher has to go.
    const bool last = sender == x->patcher || (sender == x->view && x->ownerview);
    if (sender == x->patcher) {
        // The boxes go with their patcher, so their pointers are dropped. The levels are emptied
        // with them, and getstate and pointed_lesson then find no lesson.
        x->topiclabel = x->topicmenu = x->list = nullptr;
        for (level& each : x->parts->byLevel)
            each = {};
    }
    x->parts->bubble.reset();
    object_forget(sender, {&x->patcher, &x->view, &x->ownerview});
    if (last)
        defer_low(x, (method)object_free, nullptr, 0, nullptr);
}

// Only two attributes matter. On showing, everything is built anew, as lessons may have changed
// meanwhile. On hiding, the bubble has to be removed here, since it is a window apart from the
// view.
void hear_view(lessonbrowser* x, const symbol* attribute) {
    if (attribute == "rect"_sym)
        lessonbrowser_resized(x);
    else if (attribute != "visible"_sym)
        return;
    else if (object_attr_getchar(x->view, "visible"_sym))
        lessonbrowser_refresh(x);
    else
        x->parts->bubble.reset();
}

// Everything this object listens to arrives here: its patcher and views, the menu, the bars, and
// the object from lesson_getheadmaster.
void notify(lessonbrowser* x, symbol*, symbol* message, void* sender, void* data) {
    if (message == "free"_sym) {
        hear_end(x, sender);
    } else if (message == "attr_modified"_sym && data && sender == x->view) {
        // The data is the attribute, which is asked for its name.
        hear_view(x, (symbol*)object_method(data, "getname"_sym));
    } else if (message == "modified"_sym && sender && sender == x->topicmenu) {
        hear_topic(x);
    } else if (message == "rectbar_track"_sym) {
        // The data is the view in which the mouse moves, needed to place the bubble on the screen.
        lessonbrowser_track(x, sender, data);
    } else if (message == "lesson_status_changed"_sym) {
        lessonbrowser_refresh(x);
    } else if (message == "rectbar_click"_sym) {
        long index;
        x->parts->bubble.reset();
        if (lesson* const clicked = pointed_lesson(x, sender, &index))
            lesson_show(clicked);
    }
}

// First cuts the ties through which messages come in, then frees the patcher. The parts are
// deleted last, because hear_end and getstate still use them if a box calls while it goes.
void lessonbrowser_free(lessonbrowser* x) {
    x->parts->bubble.reset();
    object_detach_byptr(x, lesson_getheadmaster());
    for (object** const place : {&x->view, &x->ownerview})
        object_follow(x, *place, nullptr);
    object_freefollowed(x, x->patcher);
    delete std::exchange(x->parts, nullptr);
}

// Makes the object and its patcher but no view; that is asked for with "makepatcherview". The
// lessons are filled in once the view becomes visible.
void* lessonbrowser_new(object* ownerview) {
    auto* const x = (lessonbrowser*)object_alloc(s_class);
    if (!x)
        return nullptr;
    // Comes before anything that can fail, as lessonbrowser_free uses it without a test.
    x->parts = new browserparts;
    x->topic = ps_;
    // Brings "lesson_status_changed" to notify; undone in lessonbrowser_free.
    object_attach_byptr(x, lesson_getheadmaster());
    object_follow(x, x->ownerview, ownerview);
    if (make_patcher(x))
        return x;
    object_free(x);
    return nullptr;
}

} // namespace

// The browser's own vector, not a copy. Each run of lessonbrowser_filter changes it, so references
// to its elements shouldn't be kept beyond a refresh. The argument has to be a lessonbrowser.
const std::vector<lesson*>& lessonbrowser_lessons(const object* browser) {
    return ((const lessonbrowser*)browser)->parts->filtered;
}

void lessonbrowser_initclass() {
    // The browser's patcher holds a "lessonlist", so that class is set up along with this one.
    lessonlist_initclass();
    zubclass* const c = s_class =
        class_new("lessonbrowser", (method)lessonbrowser_new, (method)lessonbrowser_free,
                  sizeof(lessonbrowser), nullptr, ATYPE_CANT, 0);
    class_obexoffset_set(c, offsetof(lessonbrowser, obex));
    // Others can read these but not set them, because the object follows both and setting the
    // fields from outside would bypass that.
    const std::pair<const char*, size_t> objects[] = {
        {"view", offsetof(lessonbrowser, view)},
        {"ownerpatcherview", offsetof(lessonbrowser, ownerview)}};
    for (const auto& [name, offset] : objects)
        class_addrow(
            c, {.name = name, .type = "object", .flags = ATTR_FLAG_NOSET, .offset = (long)offset});
    // Each command has a function that runs it and one that tells whether it is enabled. Three of
    // them do nothing when run and serve only for their second function.
    const struct {
        const char* name;
        method run, enabled;
    } commands[] = {
        {"closesidebar", (method)toolwindow_command<lessonbrowser, close_sidebar>,
         (method)toolwindow_always},
        {"searchlessons", (method)toolwindow_nothing, (method)never},
        {"sidebarsearchbarenabler", (method)toolwindow_nothing, (method)toolwindow_always},
        {"titleenabler", (method)toolwindow_nothing, (method)can_title},
    };
    for (const auto& each : commands)
        class_addcommand(c, each.run, each.enabled, nullptr, each.name);
    // "getstate" is for the bars, "refresh" builds the page anew from outside, and
    // "makepatcherview" is how the window or sidebar gets its view.
    const messagerow messages[] = {
        {"notify", (method)notify},
        {"updatecommand", (method)owner_updatecommand},
        {"makepatcherview", (method)makepatcherview},
        {"getstate", (method)getstate},
        {"refresh", (method)lessonbrowser_refresh},
    };
    class_addmessages(c, messages);
    class_register("nobox"_sym, c);
    // Left to the end of the program: a browser only borrows its lessons, and lessonbrowser_free
    // doesn't touch them.
    quittask_install((method)lessonbrowser_freelessons, nullptr);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

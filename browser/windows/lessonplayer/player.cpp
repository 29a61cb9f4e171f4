/*
 * Shows a lesson beside the patcher in which one works, either a film cut into steps or a row of
 * pages, in a tool window patcher filled with boxes. Mouse messages from those boxes arrive in
 * notify, which passes them on to change the step or the film's position, after which
 * lessonwindow_updateforstep brings texts, buttons and card up to date. While a film plays, a
 * clock sets a qelem whose function reads the film's position, sets the clock again and watches
 * for the end of the step. When either patcher goes, the lesson pointer becomes null and the
 * window is freed a little later, so deferred functions test that pointer first.
 */
#include "browser/windows/lessonplayer/player.h"

#include "browser/windows/newbox.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/object/messagerow.h"
#include "patcher/functions.h"
#include "patcher/startupclasses.h"
#include "patcher/views/helpandlessons.h"
#include "ui/buttons/svgcolor.h"
#include "ui/following.h"
#include "ui/windows/ownercommands.h"
#include "ui/windows/toolwindow.h"
#include "view/frame/sidebarcontroller.h"
#include "view/patcherview.h"
#include "view/toolbars/patcheraudio.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/clock.h"
#include "zub/jcolor.h"
#include "zub/menu.h"
#include "zub/obex.h"
#include "zub/object_attr.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/textfield.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <juce_gui_basics/juce_gui_basics.h>

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstdio>
#include <cstring>
#include <string>
#include <utility>

namespace {

struct lessonwindow;

// The keys belong to the patcher in which one works: after a click on a page it gets them back,
// unless the click was on a text that can be copied or written. The page tells by its cursor, a
// little later when the mouse has only just come there.
class PageListener : public juce::MouseListener, private juce::Timer {
public:
    explicit PageListener(lessonwindow& itsPlayer) : player(itsPlayer) {}
    void follow(juce::Component* component);
    void mouseUp(const juce::MouseEvent& event) override;

private:
    void timerCallback() override;

    lessonwindow& player;
    // Both can be deleted while the timer waits; a SafePointer then turns null by itself.
    juce::Component::SafePointer<juce::Component> page, clicked;
    // Looks at the cursor that are left for the present click.
    int attempts = 0;
};

// The header comes first, so that a pointer to this struct can be passed as an object. The box
// pointers may be null, either because a box couldn't be made or because hear_end cleared them
// with their patcher.
struct lessonwindow {
    object header;
    void* obex;
    struct lesson* lesson; // null once its patcher is gone
    object* patcher;       // its own, as the next one
    object* view;
    _rect rect;
    _jbox *title, *range, *scrubber, *previous, *next, *play, *replay;
    _jbox *content, *counter, *comment, *elapsed;
    // Counts from 0, while the counter and the card show it counted from 1.
    int64_t step;
    int8_t autostop;
    double time, duration; // milliseconds
    int8_t playing;
    int8_t shownplaying; // -1: none yet
    // The time last written to the elapsed text; lessonwindow_start sets it to -1, which no
    // position equals, to force the first writing.
    double showntime;
    int8_t wasplaying; // when the scrubber was pressed
    int8_t completed;  // and written down
    int8_t intro;      // nobody has begun yet
    // These two are followed and stay null when the lesson was opened without a patcher beside it.
    object* workpatcher;
    object* workview;
    struct clock* clock; // these two only for films
    qelem* update;
    object* card;
    PageListener* keyboard;
};

zubclass* s_class;

// Besides being the pace at which a playing film is looked at, this is how near to its end counts
// as the end.
constexpr double tick = 100; // milliseconds

// Null without a lesson and also when it has no steps, since step 0 is then already beyond the
// count.
const lessonstep* step_of(const lessonwindow* x) {
    return x->lesson && x->step < x->lesson->stepcount ? x->lesson->steps + x->step : nullptr;
}

// The lesson must not be null here. Without steps this is true, as 0 >= -1.
bool is_last(const lessonwindow* x) {
    return x->step >= x->lesson->stepcount - 1;
}

// A lesson can be a film and yet have no box for it, when make_filmboxes found that the box can't
// play; the commands to the film then do nothing.
bool has_film(const lessonwindow* x) {
    return x->lesson && x->lesson->ismovie && x->content;
}

// --- Buttons

void enable(_jbox* button, bool on) {
    if (!button)
        return;
    // A disabled button stays visible but dimmed, and lets clicks pass unheard.
    object_attr_setchar(button, "ignoreclick"_sym, !on);
    symbol* const color =
        on ? "patcherbrowser_results_textcolor"_sym : "toolbar_disabled_active"_sym;
    svgcolor_recolor(button, "remap_off"_sym, 0, color);
    jcolor_linkcolor(button, color, "off_remap"_sym); // also in another theme
}

void lessonwindow_updateplaycolor(lessonwindow* x) {
    const lessonstep* const step = step_of(x);
    // Play is highlighted where a press leads on: at the very start, or at the end of a step that
    // isn't the last. With a first step from 0 to 5000, that is at 0 and from 5000 on, but not
    // when paused at 3000.
    const bool waits = step && !x->playing && !is_last(x) &&
                       ((x->step == 0 && x->time == step->start) || x->time >= step->stop);
    svgcolor_recolor(x->play, "remap_off"_sym, 1,
                     waits ? "lesson_play"_sym : "patcherbrowser_results_textcolor"_sym);
    if (!x->play)
        return;
    atom pulsates;
    atom_setlong(&pulsates, x->intro);
    object_method_typed(x->play, "pulsate"_sym, 1, &pulsates, nullptr);
}

// --- The film

// While the film plays, the patcher is muted.
void lessonwindow_updateplaystate(lessonwindow* x) {
    // Called on each tick, so it returns unless the state has changed. The first call gets through
    // because shownplaying is then -1.
    if (x->playing == x->shownplaying)
        return;
    const bool first = x->shownplaying < 0;
    x->shownplaying = x->playing;
    if (x->play)
        object_attr_setsym(x->play, "filename"_sym,
                           x->playing ? "roundpause.svg"_sym : "roundplay.svg"_sym);
    // A film that stands still when the window opens sends no unmute, so a patcher that was muted
    // already stays so.
    if (x->workview && has_film(x) && !(first && !x->playing)) {
        atom muted;
        atom_setlong(&muted, x->playing);
        object_handlecommand(x->workview, "audiomute"_sym, 1, &muted, nullptr);
    }
    lessonwindow_updateplaycolor(x);
}

void lessonwindow_updatetime(lessonwindow* x) {
    // Both times come from the same source, so an exact comparison will do; it spares the texts
    // and the knob a change while the film stands.
    if (x->time == x->showntime || !x->elapsed)
        return;
    // For 125000 ms the minutes are floor(2.08) = 2 and the seconds 125 mod 60 = 5, written as
    // 02:05.
    const auto minutes = [](double ms) { return (int)std::floor(ms / 60000); };
    const auto seconds = [](double ms) { return (int)std::fmod(ms / 1000, 60); };
    char text[64];
    snprintf(text, sizeof text, "%.2d:%.2d / %.2d:%.2d", minutes(x->time), seconds(x->time),
             minutes(x->duration), seconds(x->duration));
    set_text(x->elapsed, text);
    if (x->scrubber) {
        atom part;
        // The scrubber works with parts of the whole film, from 0 to 1; lessonwindow_start has
        // made sure that the duration isn't 0.
        atom_setfloat(&part, x->time / x->duration);
        object_method_typed(x->scrubber, "set"_sym, 1, &part, nullptr);
    }
    x->showntime = x->time;
}

// Takes time and state from the film itself, whatever was last asked of it. Pages have neither, so
// both end up as 0.
void lessonwindow_update(lessonwindow* x) {
    x->time = 0;
    x->playing = 0;
    if (has_film(x)) {
        char playing = 0;
        double position = 0, unused = 0;
        object_method(x->content, "getplaystate"_sym, &playing, &position, &unused);
        // The film gives its position as a part of the whole: 0.25 of 60000 ms is 15000.
        x->time = position * x->duration;
        x->playing = playing != 0;
        // Only a playing film sets the clock again, so the ticks end by themselves after a pause.
        if (playing)
            clock_fdelay(x->clock, tick);
    }
    lessonwindow_updateplaystate(x);
    lessonwindow_updatetime(x);
}

void tell_film(lessonwindow* x, symbol* message) {
    if (!has_film(x))
        return;
    object_method_typed(x->content, message, 0, nullptr, nullptr);
    clock_fdelay(x->clock, 0); // it may play now
}

// The position is a part of the whole film, not milliseconds; callers divide by the duration
// first.
void position_film(lessonwindow* x, double part) {
    atom a;
    atom_setfloat(&a, part);
    if (!has_film(x))
        return;
    object_method_typed(x->content, "pos"_sym, 1, &a, nullptr);
    clock_fdelay(x->clock, tick); // the time and the knob follow, also while it waits
}

// --- The card over the patcher in which one works

void leave_card(lessonwindow* x) {
    object_freefollowed(x, x->card);
}

void update_card(lessonwindow* x) {
    // Numbers for the cards that belong to no single step; ordinary cards carry the step counted
    // from 1. The value for none is what the comparison below uses when there is no card.
    constexpr long none = -100, introduction = -1, completion = 1000;
    if (!x->lesson->ismovie || !x->workview || !x->lesson->stepcount)
        return;
    long wanted = x->step + 1;
    const char* text = step_of(x)->description;
    if (x->intro && x->step == 0) {
        wanted = introduction;
        text = "";
    } else if (is_last(x) && x->time > x->duration - tick) {
        // The last tick may come shortly before the end, so the final 100 ms count as finished:
        // for a film of 60000 ms, anything beyond 59900.
        wanted = completion;
        text = "";
    }
    // The card itself knows which step it shows. Without this test each update would free it and
    // make the same one again.
    if (wanted == (x->card ? object_attr_getlong(x->card, "step"_sym) : none))
        return;
    leave_card(x);
    _rect around{};
    patcherview_get_rect(x->workview, &around);
    void* const card =
        object_new("nobox"_sym, "lessondesc"_sym, x->workview, x, wanted, text, (long)around.width);
    object_follow(x, x->card, card);
}

// --- Steps

// Should the program end, it goes on there.
void remember_step(const lessonwindow* x) {
    char file[PATH_NAME_SIZE];
    // A patcher must be there to keep the record, and the lesson's file must resolve to a path; a
    // nonzero result means that it didn't.
    if (!x->workpatcher || path_topathname(x->lesson->folder, x->lesson->filename->name, file))
        return;
    auto& known = record_of<patcherlesson>((_jpatcher*)x->workpatcher);
    // -1 means that the introduction is still showing; lessonwindow_resume ignores a negative
    // step, so it would leave the introduction in place.
    const int64_t step = x->intro && !x->step ? -1 : x->step;
    // The workspace is told only of real changes, since this runs with every update of the step.
    if (known.file == gensym(file) && known.step == step)
        return;
    known.file = gensym(file);
    known.step = step;
    object_method(x->workpatcher, "notifyzubworkspacechange"_sym);
}

// Brings all that depends on the step in line; callers set step and intro beforehand. It also runs
// deferred from lessonwindow_new, by which time the lesson may already be gone.
void lessonwindow_updateforstep(lessonwindow* x) {
    if (!x->lesson)
        return;
    remember_step(x);
    const int64_t count = x->lesson->stepcount;
    char text[256] = "";
    if (count && x->intro) // pages have no such button, but an arrow
        snprintf(text, sizeof text, format_tr("Click the %s Buton to Start the Lesson"),
                 x->lesson->ismovie ? "\u25b6" : "\u2192");
    else if (count)
        snprintf(text, sizeof text, format_tr("Step %ld / %ld"), (long)x->step + 1, (long)count);
    set_text(x->counter, text);
    update_card(x);
    const lessonstep* const step = step_of(x);
    // Reaching the last step is written down once per window. The introduction doesn't count, even
    // if the lesson has just one step.
    if (step && is_last(x) && !x->intro && !x->completed) {
        x->completed = 1;
        lesson_addevent(x->lesson, 1);
    }
    set_text(x->comment, step && !x->intro ? step->comment : "");
    // On the first step it is still of use once the film has moved on, because lessonwindow_prev
    // can then start that step again.
    enable(x->previous, step && (x->step > 0 || x->time > step->start));
    // The introduction of pages comes before step 0, so there is one more place to go. With a
    // single page, 0 < 1 allows the button during the introduction and 0 < 0 disables it
    // afterwards.
    enable(x->next, step && x->step < count - (x->intro ? 0 : 1));
    if (step && x->range) {
        atom span[2];
        // The slider was made 200 units long. A step from 15000 to 30000 ms in a film of 60000
        // covers 50 to 100.
        atom_setfloat(span, step->start / x->duration * 200);
        atom_setfloat(span + 1, step->stop / x->duration * 200);
        object_method_typed(x->range, "list"_sym, 2, span, nullptr);
    }
    lessonwindow_updateplaystate(x);
    lessonwindow_updatetime(x);
}

// Loads an address as it is and looks for any other name in the lesson's content folder. An empty
// name, or one that can't be resolved, leaves the present page alone.
void lessonwindow_loadurl(lessonwindow* x, const symbol* name) {
    char path[PATH_NAME_SIZE];
    if (!x->content || !*name->name)
        return;
    atom a;
    const bool elsewhere = !strncmp(name->name, "http", 4);
    if (elsewhere)
        atom_setsym(&a, (symbol*)name);
    else if (lesson_resolvecontenturl(x->lesson) ||
             path_topathname(x->lesson->content, name->name, path))
        return;
    else
        atom_setsym(&a, gensym(path));
    object_method_typed(x->content, elsewhere ? "url"_sym : "readfile"_sym, 1, &a, nullptr);
    // The keys go back to the patcher in which one works, as after a click on the page.
    if (x->workview)
        object_method(x->workview, "select"_sym);
}

// Goes to the beginning of the present step. Pages are loaded anew, and resume matters only to
// films.
void lessonwindow_startstep(lessonwindow* x, bool resume) {
    const lessonstep* const step = step_of(x);
    if (!step)
        return;
    if (!x->lesson->ismovie) {
        lessonwindow_loadurl(x, step->name);
        return;
    }
    position_film(x, step->start / x->duration);
    if (resume)
        tell_film(x, "resume"_sym);
}

void lessonwindow_replay(lessonwindow* x, bool resume) {
    // Texts and buttons change first, still with the old time; the clock set by position_film then
    // fetches the new one.
    lessonwindow_updateforstep(x);
    lessonwindow_startstep(x, resume);
}

// Goes to a place given as a part of the whole and makes the step that holds it the present one. A
// place between steps or beyond the last one changes nothing.
void lessonwindow_seek(lessonwindow* x, double part) {
    const double time = x->duration * part;
    for (int64_t i = 0; i < x->lesson->stepcount; ++i) {
        const lessonstep& step = x->lesson->steps[i];
        // The stop no longer belongs to its step. With steps 0 to 5000 and 5000 to 9000 in a film
        // of 10000, a part of 0.5 gives 5000 and so the second step.
        if (time < step.start || time >= step.stop)
            continue;
        x->step = i;
        x->time = time;
        position_film(x, part);
        lessonwindow_updateforstep(x);
        return;
    }
}

// Expects time and state fresh from lessonwindow_update, and acts when a playing film has reached
// the end of its step.
void lessonwindow_checkautostop(lessonwindow* x) {
    const lessonstep* const step = step_of(x);
    // The end of the film counts too, because the last stop may lie just 1 ms before it, where a
    // look every 100 ms could miss it.
    if (!x->playing || !step || (x->time < step->stop && x->time <= x->duration - tick))
        return;
    // With autostop the film pauses and the step stays, until play leads to the next. Otherwise
    // seeking to the present time finds the step that has begun there, and the film goes on.
    if (x->autostop && has_film(x))
        tell_film(x, "pause"_sym);
    else
        lessonwindow_seek(x, x->time / x->duration);
    // The film is asked again before the step is shown, as the pause or the seek may have changed
    // its state.
    lessonwindow_update(x);
    lessonwindow_updateforstep(x);
}

// The qelem may still be set when the lesson goes, for leave stops only the clock.
void lessonwindow_qfn(lessonwindow* x) {
    if (!x->lesson)
        return;
    lessonwindow_update(x);
    lessonwindow_checkautostop(x);
}

// Leaves the work to lessonwindow_qfn: asking the film and changing boxes happens in the qelem,
// not in the clock.
void lessonwindow_tick(lessonwindow* x) {
    qelem_set(x->update);
}

// --- What buttons do

void lessonwindow_prev(lessonwindow* x) {
    const lessonstep* const step = step_of(x);
    // More than a quarter into a step, this starts it again; before that, it goes one back. In a
    // step from 10000 to 14000 the border is at 11000. Early in the first step nothing happens.
    if (step && x->time - (step->stop - step->start) * 0.25 > step->start) {
        lessonwindow_replay(x, false);
    } else if (x->step > 0) {
        --x->step;
        lessonwindow_replay(x, false);
    }
}

void lessonwindow_next(lessonwindow* x, bool resume) {
    // Leaving the introduction of pages shows step 0, so the step isn't raised. A film keeps its
    // introduction flag until play is pressed or lessonwindow_resume is called. On the last step
    // this merely starts the step again.
    if (x->intro && !x->lesson->ismovie)
        x->intro = 0;
    else if (!is_last(x))
        ++x->step;
    lessonwindow_replay(x, resume);
}

void lessonwindow_playpause(lessonwindow* x) {
    const lessonstep* const step = step_of(x);
    x->intro = 0;
    // After an autostop the time lies at or past the stop, so play means going on with the next
    // step rather than resuming this one.
    if (step && x->time >= step->stop) {
        lessonwindow_next(x, true);
        return;
    }
    // Set ahead of the film's answer, so that the button changes at once; the next tick puts in
    // what the film really does.
    x->playing = has_film(x) && !x->playing;
    if (x->lesson->ismovie)
        tell_film(x, x->playing ? "resume"_sym : "pause"_sym);
    else
        lessonwindow_startstep(x, false);
    lessonwindow_updateforstep(x);
}

// The film pauses while the knob is held, follows each movement, and plays on after the release if
// it did before.
void hear_scrubber(lessonwindow* x, symbol* message) {
    double part = 0;
    object_method(x->scrubber, "getvalue"_sym, &part);
    if (message == "mousedown"_sym) {
        // Kept apart, since the ticks after the pause set playing to 0 long before the release.
        x->wasplaying = x->playing;
        tell_film(x, "pause"_sym);
    }
    lessonwindow_seek(x, part);
    if (message == "mouseup"_sym && x->wasplaying)
        tell_film(x, "resume"_sym);
}

void hear_mouse(lessonwindow* x, symbol* message, void* sender) {
    // Clicks can still arrive between leave and the deferred freeing.
    if (!x->lesson)
        return;
    if (sender == x->scrubber)
        hear_scrubber(x, message);
    else if (message != "mouseup"_sym)
        return;
    else if (sender == x->previous)
        lessonwindow_prev(x);
    else if (sender == x->next)
        lessonwindow_next(x, false);
    else if (sender == x->play)
        lessonwindow_playpause(x);
    else if (sender == x->replay)
        lessonwindow_replay(x, true);
}

// --- Layout

void lessonwindow_resized(lessonwindow* x) {
    if (!x->view || patcherview_get_rect(x->view, &x->rect))
        return;
    const double width = x->rect.width, height = x->rect.height;
    // Proportions for pages, and for films that don't tell their size.
    long size[2] = {640, 800};
    if (has_film(x)) {
        long count = 0;
        atom* atoms = nullptr;
        object_attr_getvalueof(x->content, "moviedim"_sym, &count, &atoms);
        if (count == 2 && atom_getlong(atoms) > 0 && atom_getlong(atoms + 1) > 0)
            std::transform(atoms, atoms + 2, size, [](atom& a) { return atom_getlong(&a); });
        // The film's box allocated the atoms for us, so they are freed here whether or not they
        // were usable.
        sysmem_freeptr(atoms);
    }
    // Fills the width and keeps the proportions: 1280 by 720 in a width of 250 gives a height of
    // about 140.6.
    double high = (double)size[1] * width / (double)size[0], wide = width;
    constexpr double top = 36; // two lines
    constexpr double below = 98;
    const double buttons = x->play ? 50 : 36; // what it leaves is for the comment
    place_box(x->title, 0, 0, width, top);
    // If less than 98 would be left below, the content gives way. At 250 by 400 with the default
    // proportions, 36 + 312.5 leaves 51.5, so the height becomes 400 - 134 = 266. A film is also
    // narrowed, here to 212, while a page keeps its full width.
    if (height - (top + high) < below) {
        high = std::max(height - (top + below), 1.);
        if (x->lesson && x->lesson->ismovie)
            wide = std::floor(high * (double)size[0] / (double)size[1]);
    }
    place_box(x->content, 0, top, wide, high);
    const double y1 = high + top, y2 = y1 + 24;
    // Pages have no elapsed time, so their counter gets the whole line.
    place_box(x->counter, 0, y1, x->elapsed ? width * 0.5 : width, 24);
    place_box(x->elapsed, width * 0.5, y1, width * 0.5, 24);
    // Range and scrubber lie on the same spot; the range ignores clicks and thus leaves them to
    // the scrubber.
    place_box(x->range, 100, y2 + 8, width - 200, 27);
    place_box(x->scrubber, 100, y2 + 8, width - 200, 27);
    place_box(x->previous, 14.5, y2 + 11, 21, 21);
    place_box(x->next, width - 85.5, y2 + 11, 21, 21);
    place_box(x->replay, width - 35.5, y2 + 11, 21, 21);
    place_box(x->play, 50, y2, 42, 42);
    place_box(x->comment, 0, y2 + buttons, width, std::max(height - (y2 + buttons), 1.));
}

// --- Its own patcher

_jbox* new_button(lessonwindow* x, const char* icon, const char* hint) {
    _jbox* const button = new_box(x->patcher, "svgcolor", out_of_sight, {{"draggable", 0}});
    if (!button)
        return nullptr;
    object_attr_setsym(button, "filename"_sym, gensym(icon));
    object_attr_setsym(button, "hint"_sym, gensym_tr(hint));
    // Attached so that its mouse messages reach notify, where hear_mouse tells the buttons apart
    // by their pointer.
    object_attach_byptr_register(x, button, "nobox"_sym);
    return button;
}

_jbox* new_text(lessonwindow* x, double fontsize, symbol* color) {
    _jbox* const text = new_comment(x->patcher, out_of_sight, fontsize);
    if (!text)
        return nullptr;
    jcolor_linkcolor(text, color, "textcolor"_sym);
    textfield_set_textmargins(jbox_get_textfield(text), 20, 3, 20, 3); // as pages have them
    return text;
}

// Whatever plays films answers this.
bool is_player(_jbox* box) {
    return zgetfn(jbox_get_object(box), "getplaystate"_sym);
}

void make_filmboxes(lessonwindow* x) {
    x->scrubber = new_box(x->patcher, "scrubber", {-100, -100, 10, 10});
    if (x->scrubber)
        object_attach_byptr_register(x, x->scrubber, "nobox"_sym);
    // Shows which part of the film the present step covers. Its size of 200 has to match the
    // factor in lessonwindow_updateforstep.
    x->range = new_box(x->patcher, "rslider", out_of_sight,
                       {{"ignoreclick", 1}, {"min", 0}, {"size", 200}});
    if (x->range) {
        constexpr _jrgba clear{0, 0, 0, 0};
        object_attr_setjrgba(x->range, "bgcolor"_sym, &clear);
        jcolor_linkcolor(x->range, "lesson_range"_sym, "color"_sym);
        jcolor_linkcolor(x->range, "lesson_button_background"_sym, "bordercolor"_sym);
        object_attr_setsym(x->range, "hint"_sym, gensym_tr("Scrub Video"));
    }
    x->previous = new_button(x, "rewind.svg", "Previous Step");
    x->next = new_button(x, "ffwd.svg", "Next Step");
    x->play = new_button(x, "roundplay.svg", "Play / Pause");
    x->replay = new_button(x, "replay.svg", "Replay");
    x->content =
        new_box(x->patcher, "imovie", {-100, -100, 10, 10}, {{"border", 0}, {"autofit", 1}});
    // The box that was made may be unable to play. It is then given up, and with content null
    // has_film says no everywhere.
    if (x->content && !is_player(x->content))
        object_free(std::exchange(x->content, nullptr));
    if (x->content)
        object_attr_setsym(x->content, "name"_sym, x->lesson->movie);
    x->elapsed = new_text(x, 12, "zubwindow_posttext"_sym);
    if (x->elapsed)
        object_attr_setlong(x->elapsed, "textjustification"_sym, 2);
}

void lessonwindow_makeobjects(lessonwindow* x) {
    x->title = new_text(x, 14, "zubwindow_posttext"_sym);
    if (x->title)
        textfield_set_textmargins(jbox_get_textfield(x->title), 20, 3, 20, 0);
    x->counter = new_text(x, 12, "zubwindow_posttext"_sym);
    x->comment = new_text(x, 12, "toolbar_enabled_off"_sym);
    if (x->lesson->ismovie) {
        make_filmboxes(x);
        return;
    }
    x->previous = new_button(x, "backarrow.svg", "Previous Step");
    x->next = new_button(x, "fwdarrow.svg", "Next Step");
    const lessonstep* const first = step_of(x);
    // lessonwindow_new assumes an introduction; pages have one only if the lesson names it, and
    // otherwise begin with the first step.
    x->intro = x->lesson->htmlintro && *x->lesson->htmlintro->name;
    if (!x->intro && !first)
        return; // there is no page
    // Without a background of its own, which is white until the page is there.
    constexpr long transparent = 2;
    x->content = new_box(x->patcher, "jweb", {-100, -100, 10, 10}, {{"rendermode", transparent}});
    // Without an introduction the return above guarantees that there is a first step.
    lessonwindow_loadurl(x, x->intro ? x->lesson->htmlintro : first->name);
}

bool lessonwindow_makepatcher(lessonwindow* x) {
    x->rect = {600, 100, 250, 600};
    object_follow(x, x->patcher, toolwindow_newpatcher(x->rect, str_tr("Lesson"), "lessonwindow"));
    if (x->patcher)
        jcolor_linkcolor(x->patcher, "browser_background"_sym, "locked_bgcolor"_sym);
    return x->patcher;
}

// Must come before the view goes: the patcher beside it holds a reference to the view under this
// name, and the listener hangs on a component inside it.
void forget_view(lessonwindow* x) {
    if (x->workpatcher)
        object_obex_chuck(x->workpatcher, "##lessonview##"_sym);
    x->keyboard->follow(nullptr);
}

void* makepatcherview(lessonwindow* x, long embedded) {
    // A second call replaces the view. The former one is no longer followed when it is freed, so
    // its end isn't taken for that of the present view.
    if (object* const former = x->view) {
        forget_view(x);
        object_follow(x, x->view, nullptr);
        object_free(former);
    }
    object_follow(x, x->view, toolwindow_newview(x->patcher, x, embedded != 0));
    if (!x->view)
        return nullptr;
    if (x->workpatcher)
        object_obex_storeflags(x->workpatcher, "##lessonview##"_sym, x->view, KFLAG_REF);
    // Stays null for films, or when the box has no component yet; follow then simply stops
    // listening.
    juce::Component* page = nullptr;
    if (x->content && !x->lesson->ismovie)
        object_method(x->view, "getcontainedcomponent"_sym, x->content, &page);
    x->keyboard->follow(page);
    return x->view;
}

// --- The page and the keys

void PageListener::follow(juce::Component* component) {
    // A page that was deleted meanwhile reads as null here, so there is nothing to take the
    // listener from.
    if (page)
        page->removeMouseListener(this);
    page = component;
    // With true the listener also hears clicks on components nested in the page.
    if (page)
        page->addMouseListener(this, true);
}

void PageListener::mouseUp(const juce::MouseEvent& event) {
    clicked = event.eventComponent;
    // 25 looks with 20 ms between them make 24 waits, about half a second, before a click counts
    // as not being on text.
    attempts = 25;
    timerCallback();
}

void PageListener::timerCallback() {
    // The cursor with which text is selected shows that the keys should stay with the page. If the
    // clicked component is gone, waiting stops at once.
    const bool text = clicked && clicked->getMouseCursor() == juce::MouseCursor::IBeamCursor;
    if (clicked && !text && --attempts > 0)
        return startTimer(20);
    stopTimer();
    // The keys are taken only from the page or something within it; if the focus has moved
    // elsewhere by now, it stays there.
    if (!text && player.workview && page && page->hasKeyboardFocus(true))
        object_method(player.workview, "select"_sym);
}

// --- Commands

void toggle_autostop(lessonwindow* x) {
    x->autostop = !x->autostop;
}

// Asked whether the command is enabled, it also sets the check mark in the menu.
long can_autostop(lessonwindow* x, symbol* name) {
    jmenu_command_setstate(name, x->autostop);
    return x->lesson && x->lesson->ismovie;
}

long never(lessonwindow*, symbol*) {
    return 0;
}

// What sets how loud the patcher of a view plays, to be freed; null without a sound engine.
void* gain_of(void* view) {
    symbol* const name =
        view ? patcheraudio_gainname(patcherview_getmixerpatcherowner(view)) : nullptr;
    return name ? object_new("nobox"_sym, "mixer_gaincontrol"_sym, name) : nullptr;
}

// Never louder than what the learner has set for the lesson.
void show_answer(lessonwindow* x) {
    // With 0.5 set for the lesson and 0.8 in the answer, the answer gets 0.5; if it is already
    // quieter it stays as it is. Without both gains nothing is changed.
    void* const own = gain_of(x->workview);
    void* const answer =
        x->lesson ? lesson_loadpatcher(x->lesson, x->lesson->endpatcher, true) : nullptr;
    void* const gain =
        jpatcher_is_patcher(answer) ? gain_of(jpatcher_get_firstview(answer)) : nullptr;
    if (own && gain)
        object_attr_setfloat(gain, "gain"_sym,
                             std::min(object_attr_getfloat(gain, "gain"_sym),
                                      object_attr_getfloat(own, "gain"_sym)));
    // These are just the controls, not the patchers, so freeing them leaves the answer open.
    for (void* const each : {own, gain})
        if (each)
            object_free(each);
}

long has_answer(lessonwindow* x, symbol*) {
    return x->lesson && x->lesson->endpatcher && *x->lesson->endpatcher->name;
}

// The sidebar in which it lies, or null.
void* drawer_of(const lessonwindow* x) {
    return x->workview ? ((_patcherview*)x->workview)->drawer : nullptr;
}

void show_list(lessonwindow* x) {
    if (void* const drawer = drawer_of(x))
        drawercontroller_lessonlist(drawer);
}

long is_besidepatcher(lessonwindow* x, symbol*) {
    return x->workview != nullptr;
}

void copy_frompage(lessonwindow* x) {
    object_method(x->content, "bcopy"_sym);
}

long has_page(lessonwindow* x, symbol*) {
    return x->content && x->lesson && !x->lesson->ismovie;
}

// Other commands leave the text untouched.
void caption(lessonwindow*, symbol* command, long on, symbol** text) {
    if (command == "lessonbrowser"_sym)
        *text = on ? gensym_tr("Hide Lesson") : gensym_tr("Show Lesson");
}

// Pages don't stop by themselves.
void* toolbarcommandvisible(lessonwindow* x, symbol* name) {
    return (void*)(long)(name != "autostop"_sym || (x->lesson && x->lesson->ismovie));
}

// --- Life

// A film says how long it is, and where its last step ends.
void lessonwindow_start(lessonwindow* x) {
    x->duration = 0;
    if (has_film(x))
        object_method(x->content, "getdurationms"_sym, &x->duration);
    // Pages, and films that can't tell their length, get a positive duration, because times are
    // divided by it. The negated test catches a NaN as well.
    if (!(x->duration > 0))
        x->duration = 100;
    // Neither value can occur, so the first update shows both state and time.
    x->shownplaying = -1;
    x->showntime = -1;
    // -1 marks a last step with an open end. It becomes 59999 for a film of 60000 ms, and since it
    // is written into the lesson itself, the value remains there after this window.
    if (const int64_t count = x->lesson->stepcount; count && x->lesson->steps[count - 1].stop == -1)
        x->lesson->steps[count - 1].stop = x->duration - 1;
    lessonwindow_update(x);
}

void do_free(lessonwindow* x) {
    object_free(x);
}

// Frees it later: whoever tells that it goes isn't done yet.
void leave(lessonwindow* x) {
    // The lesson may already belong to another window, whose entry must stay.
    if (x->lesson && x->lesson->window == &x->header)
        x->lesson->window = nullptr;
    x->lesson = nullptr;
    if (x->clock)
        clock_unset(x->clock);
    defer_low(x, (method)do_free, nullptr, 0, nullptr);
}

void hear_end(lessonwindow* x, void* sender) {
    // Worked out before the pointers are cleared below, as it compares with them. Once leave has
    // run, the lesson is null, so the freeing isn't deferred a second time.
    const bool last = x->lesson && (sender == x->workpatcher || sender == x->patcher);
    if (sender == x->view)
        forget_view(x);
    // The boxes go with their patcher, so no pointer to them may remain for the time until this
    // window is freed.
    if (sender == x->patcher)
        for (_jbox** const box :
             {&x->title, &x->range, &x->scrubber, &x->previous, &x->next, &x->play, &x->replay,
              &x->content, &x->counter, &x->comment, &x->elapsed})
            *box = nullptr;
    object_forget(sender, {&x->view, &x->patcher, &x->workview, &x->workpatcher, &x->card});
    if (last)
        leave(x);
}

void notify(lessonwindow* x, symbol*, symbol* message, void* sender, void* data) {
    if (message == "free"_sym) {
        hear_end(x, sender);
    } else if (message == "attr_modified"_sym && data && sender == x->view) {
        // For a changed attribute the data is the attribute itself, which is asked for its name.
        const auto* const name = (symbol*)object_method(data, "getname"_sym);
        if (name == "rect"_sym || name == "visible"_sym)
            lessonwindow_resized(x);
    } else if (message == "mousedown"_sym || message == "mousedrag"_sym ||
               message == "mouseup"_sym) {
        hear_mouse(x, message, sender);
    }
}

void lessonwindow_free(lessonwindow* x) {
    // Also runs when lessonwindow_new gives up halfway, so view, patcher and workview may still be
    // null here.
    if (x->lesson && x->lesson->window == &x->header)
        x->lesson->window = nullptr;
    leave_card(x);
    forget_view(x);
    // Given back only if it is still ours; another window may own the caption by now.
    if (x->workview && object_attr_getobj(x->workview, "captionowner"_sym) == x)
        object_attr_setobj(x->workview, "captionowner"_sym, nullptr);
    // Following ends before the patcher is freed below, so that the view's end doesn't come back
    // to a window that is being taken apart.
    for (object** const place : {&x->workview, &x->workpatcher, &x->view})
        object_follow(x, *place, nullptr);
    object_freefollowed(x, x->patcher);
    if (x->clock)
        object_free(x->clock);
    if (x->update)
        qelem_free(x->update);
    // Deleted after forget_view has taken it off the page; a timer that still waits ends with it.
    delete std::exchange(x->keyboard, nullptr);
}

void* lessonwindow_new(lesson* shown, _patcherview* workview) {
    // Members that aren't set below, such as the step and the card, are relied upon to start as
    // zero.
    auto* const x = (lessonwindow*)object_alloc(s_class);
    if (!x)
        return nullptr;
    x->lesson = shown;
    x->autostop = x->intro = 1;
    // Made before anything can fail, because freeing the window passes through forget_view, which
    // uses it unconditionally.
    x->keyboard = new PageListener(*x);
    x->clock = clock_new(x, (method)lessonwindow_tick);
    x->update = qelem_new(x, (method)lessonwindow_qfn);
    if (workview)
        object_follow(x, x->workpatcher, workview->patcher);
    if (!lessonwindow_makepatcher(x)) {
        object_free(x);
        return nullptr;
    }
    object_follow(x, x->workview, workview);
    // The boxes come before the view, since makepatcherview looks for the page's component in the
    // content box.
    lessonwindow_makeobjects(x);
    makepatcherview(x, workview != nullptr);
    if (workview)
        object_attr_setobj(workview, "captionowner"_sym, x);
    else
        object_method(x->patcher, "vis"_sym);
    lessonwindow_start(x);
    set_text(x->title, shown->description);
    svgcolor_recolor(x->replay, "remap_off"_sym, 0, "patcherbrowser_results_textcolor"_sym);
    svgcolor_recolor(x->play, "remap_off"_sym, 0, "lesson_button_background"_sym);
    // Deferred, so that a caller who goes on with lessonwindow_resume straight away does so before
    // the first step is shown and remembered.
    defer_low(x, (method)lessonwindow_updateforstep, nullptr, 0, nullptr);
    return x;
}

void close_workpatcher(lessonwindow* x) {
    if (!x->workpatcher)
        return;
    jpatcher_marksaved((_jpatcher*)x->workpatcher); // nobody is asked about it
    object_method_typed(x->workpatcher, "wclose"_sym, 0, nullptr, nullptr);
}

void save_workpatcher(lessonwindow* x) {
    if (x->workview)
        object_handlecommand(x->workview, "windsaveas"_sym, 0, nullptr, nullptr);
}

// The sidebar may be closed, or show another page.
void show_page(lessonwindow* x) {
    if (void* const drawer = drawer_of(x))
        drawercontroller_clicked(drawer, sidebar_tabname(LESSONS_TAB));
}

void replay_video(lessonwindow* x) {
    // This was deferred, and the lesson may have gone in the meantime.
    if (!x->lesson)
        return;
    // Seeking picks the step that holds the beginning; the next call moves the film to the start
    // of that step and plays it.
    lessonwindow_seek(x, 0);
    lessonwindow_startstep(x, true);
}

} // namespace

void* lessonplayer_new(lesson* shown, _patcherview* workview) {
    void* const x = lessonwindow_new(shown, workview);
    if (x)
        show_page((lessonwindow*)x);
    return x;
}

void lessonwindow_resume(void* window, int64_t step) {
    auto* const x = (lessonwindow*)window;
    // A step outside the lesson is ignored and leaves the window as it was, introduction included.
    if (step < 0 || step >= x->lesson->stepcount)
        return;
    x->intro = 0;
    x->step = step;
    // Set before the replay below, which would otherwise write the completion down again for a
    // lesson resumed on its last step.
    x->completed = x->lesson->completed = is_last(x); // when it came there
    lessonwindow_replay(x, false);
}

void lessonwindow_showpage(void* x) {
    defer_low(x, (method)show_page, nullptr, 0, nullptr);
}

// Deferred because closing that patcher also ends this window, while the caller may still be at
// work in it.
void lessonwindow_closeworkpatcher(void* x) {
    defer_low(x, (method)close_workpatcher, nullptr, 0, nullptr);
}

void lessonwindow_saveworkpatcher(void* x) {
    defer_low(x, (method)save_workpatcher, nullptr, 0, nullptr);
}

void lessonwindow_replaylessonvideo(void* x) {
    defer_low(x, (method)replay_video, nullptr, 0, nullptr);
}

void scrubber_initclass();
void lessoncard_initclass();

// Has to run before a lesson is opened, as lessonwindow_new allocates from s_class.
void lessonwindow_initclass() {
    scrubber_initclass();
    lessoncard_initclass();
    zubclass* const c =
        class_new("lessonwindow", (method)lessonwindow_new, (method)lessonwindow_free,
                  sizeof(lessonwindow), nullptr, ATYPE_CANT, 0);
    class_obexoffset_set(c, offsetof(lessonwindow, obex));
    // Both views can be read from outside but not set; they change only through following.
    class_addrow(c, {.name = "view",
                     .type = "object",
                     .flags = ATTR_FLAG_NOSET,
                     .offset = offsetof(lessonwindow, view)});
    class_addrow(c, {.name = "ownerpatcherview",
                     .type = "object",
                     .flags = ATTR_FLAG_NOSET,
                     .offset = offsetof(lessonwindow, workview)});
    // Each command is paired with the function that tells whether it is enabled at the moment.
    const struct {
        const char* name;
        method run, enabled;
    } commands[] = {
        {"autostop", (method)toolwindow_command<lessonwindow, toggle_autostop>,
         (method)can_autostop},
        {"lesson_related", (method)toolwindow_nothing, (method)never},
        {"lessonlist", (method)toolwindow_command<lessonwindow, show_list>,
         (method)is_besidepatcher},
        {"showanswer", (method)toolwindow_command<lessonwindow, show_answer>, (method)has_answer},
        // What a page lets one select.
        {"copy", (method)toolwindow_command<lessonwindow, copy_frompage>, (method)has_page},
    };
    for (const auto& each : commands)
        class_addcommand(c, each.run, each.enabled, nullptr, each.name);
    // These are found by name, so the names must stay as they are even though nothing here sends
    // them.
    const messagerow messages[] = {
        {"notify", (method)notify},
        {"updatecommand", (method)owner_updatecommand},
        {"makepatcherview", (method)makepatcherview},
        {"caption", (method)caption},
        {"toolbarcommandvisible", (method)toolbarcommandvisible},
    };
    class_addmessages(c, messages);
    class_register("nobox"_sym, c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

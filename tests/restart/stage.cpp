// The object "stage", which tests put into a patcher of its own: it does what the lines of the file
// "steps" say, in the folder STAGE, as a user would, and answers each in a line of the log.
//
//     open PATH              as from the menu
//     send NAME ID MESSAGE   to a box of that document; "ID/ID" for one in another
//     store NAME ID SLOT     a click that stores a preset
//     snapshot NAME          takes one
//     show NAME ID           what its file would hold of that box
//     save NAME [ID]         as Ctrl+S in its window, or in that of the patcher in the box
//     saveas NAME PATH       as with that name in the dialog
//     look NAME              what is wrong, or asked for: "good" when nothing is
//     await NAME             looks until that is so, for half a minute
//     play PATH COPY         opens it unseen, plays for a second and saves it as COPY. COPY.played
//                            tells what was sent and heard
//     make SEED PATH         a patcher of whatever boxes there are
//     quit                   as from the menu
#include "kernel/object/symbol_literal.h"
#include "kernel/object/valueatoms.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "patcher/presets/jpreset.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/views/obtrusiveerrors.h"
#include "tests/patcher/support/generator.h"
#include "ui/windows/jwind.h"
#include "zub/atom.h"
#include "zub/atomtext.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/clock.h"
#include "zub/dictionary.h"
#include "zub/format.h"
#include "zub/jbox.h"
#include "zub/json.h"
#include "zub/keys.h"
#include "zub/linklist.h"
#include "zub/loader.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/outlet.h"
#include "zub/path.h"
#include "zub/qelem.h"
#include "zub/sysmem.h"
#include "zub/timerthread.h"
#include "zub/typedmess.h"
#include "zub/window.h"

#include <cmath>
#include <cstdlib>
#include <fstream>
#include <iostream>
#include <sstream>
#include <string>
#include <utility>
#include <vector>

namespace {

// Two handles work in turn: the clock waits between steps and sets the qelem when it fires, and
// the qelem runs next_step, which sets the clock again. The chain ends when next_step returns
// without setting the clock, once the steps are used up. The object header has to stay the first
// member, as the struct is handed around as an object.
struct stage {
    object ob;
    qelem* next;
    struct clock* clock;
};

zubclass* s_class;

// Skips the blanks in front but keeps those inside, so a path or message taken this way may hold
// blanks. With nothing left on the line it gives an empty string.
std::string rest_of(std::istream& line) {
    std::string rest;
    std::getline(line >> std::ws, rest);
    return rest;
}

// --- Documents

_jpatcher* document(const std::string& name) {
    // Patchers that sit in a box, have an owner or have no view are passed over. If several
    // documents share the name, the last one visited is taken; without a match the result is null,
    // which run answers with "no such document".
    _jpatcher* found = nullptr;
    jpatcher_each([&](_jpatcher* x) {
        if (!x->box && !x->owner && jpatcher_get_firstview(x) && x->name->name == name)
            found = x;
    });
    return found;
}

void* window_of(_jpatcher* x) { // or null
    // The way leads from a window to its owner and from there to the patcher, so a window without
    // an owner is skipped before its attribute is asked for.
    for (long i = 0; i < jwind_getcount(); ++i)
        if (void* const owner = jwind_owner(jwind_getat(i));
            owner && object_attr_getobj(owner, "patcher"_sym) == x)
            return jwind_getat(i);
    return nullptr;
}

// For "obj-2/obj-5" this finds obj-2 in x, takes the object in it for a patcher and looks for
// obj-5 there. The cast is not checked, so each part before a slash has to name a box that holds a
// patcher. A null patcher or an unknown id gives null at whatever depth it comes up.
_jbox* box_at(_jpatcher* x, const std::string& path) {
    const size_t end = path.find('/');
    _jbox* const box = x ? jpatcher_getboxfromid(x, gensym(path.substr(0, end).c_str())) : nullptr;
    if (end == path.npos || !box)
        return box;
    return box_at((_jpatcher*)jbox_get_object(box), path.substr(end + 1));
}

// The first atom decides the call: "seed 5" calls the method seed with 5, "1 2" calls list with
// both numbers, and "1" calls int. Text that can't be parsed, or holds no atoms, sends nothing.
void tell(void* x, const std::string& message) {
    long count = 0;
    atom* atoms = nullptr;
    if (atom_setparse(&count, &atoms, message.c_str()) || !count)
        return;
    if (atoms->type == ATYPE_SYM)
        object_method_typed(x, atom_getsym(atoms), count - 1, atoms + 1, nullptr);
    else
        object_method_typed(x, count > 1 ? "list"_sym : "int"_sym, count, atoms, nullptr);
    sysmem_freeptr(atoms);
}

std::string open(const std::string& path) {
    t_pathid folder = 0;
    char name[PATH_NAME_SIZE];
    // path_frompathname answers nonzero when it fails, dropload when it succeeds, hence the one
    // negation. A path that isn't found and a file that won't open both read as "missing".
    return !path_frompathname(path.c_str(), &folder, name) && dropload(name, folder) ? "good"
                                                                                     : "missing";
}

std::string look(_jpatcher* x) {
    // Each fault is added with a blank before it, and the last line cuts off the first blank. A
    // changed patcher with a bogus box obj-3 gives "star missing:obj-3".
    std::string faults = jpatcher_getdirty(x) ? " star" : "";
    const char* told = nullptr;
    // The errors have no count: the index goes up until the call reports that there is none.
    for (long i = 0; !jpatcher_get_obtrusiveerror(x, i, nullptr, &told, nullptr, nullptr, nullptr,
                                                  nullptr, nullptr);
         ++i)
        faults += std::string(" (") + told + ")";
    // The plus turns the lambda into a plain function pointer, without which the cast to method
    // below would not compile. So it can't capture anything and gets the string as an argument.
    const auto find_missing = +[](const _jpatcher* inner, std::string* all) -> long {
        for (const linklistelem* e = inner->boxes->head; e; e = e->next)
            if (const auto* const box = (const _jbox*)e->thing; box->bogus)
                *all += std::string(" missing:") + box->id->name;
        return 0;
    };
    jpatcher_traverse(x, (method)find_missing, &faults, nullptr);
    return faults.empty() ? "good" : faults.substr(1);
}

std::string show(_jbox* box) {
    _dictionary* const d = dictionary_new();
    jbox_appendtodictionary(box, d);
    jsonwriter* const writer = jsonwriter_new();
    sysmem_handle output = nullptr;
    jsonwriter_writedictionary(writer, d);
    jsonwriter_getoutput(writer, &output);
    // The text goes through json_value and out again, so that its dump, not the writer, decides
    // the layout in the log. It is parsed before the writer is freed.
    const json_value record = json_value::parse(*output);
    object_free(writer);
    object_free(d);
    return record.dump();
}

// The window may have to open first.
std::string save(_jpatcher* x) {
    // window_of is asked again after "vis", because the window to save in may not have existed
    // before.
    if (!window_of(x))
        object_method(x, "vis"_sym);
    return jwind_save(window_of(x)) ? "not saved" : "good";
}

// The box has to be a preset object, as the cast isn't checked. The mouse methods are looked up by
// name and called directly, with null where the view would stand.
void store(_jbox* box, long slot) {
    typedef void (*mousemethod)(void*, void*, _pt, long);
    auto* const x = (jpreset*)box;
    const double pitch = x->bubblesize + preset_spacing;
    // Slots count from 1, and the half puts the click in the middle of a slot: with a pitch of 14,
    // slot 1 is hit 7 behind the margin and slot 3 is hit 35 behind it. The height is fixed, so
    // slots of the first row are what can be reached.
    const _pt place{preset_margin + (slot - 0.5) * pitch, preset_margin + 1};
    // The click is complete only with both calls, and shift is what makes it store instead of
    // recall.
    for (const char* each : {"mousedown", "mouseup"})
        ((mousemethod)zgetfn(x, gensym(each)))(x, nullptr, place, MODIFIER_SHIFT);
}

// --- Playing

// Writes down what comes out of an outlet.
struct listener {
    object ob;
    // The name is made in attach and deleted in play; the other string belongs to the Playing on
    // play's stack, so no listener may be sent anything after play returns.
    std::string *name, *played;
};

// Holds the listeners that attach has connected, nested patchers included, until play frees them
// and leaves this empty for the next run.
std::vector<listener*> s_listeners;

void hear(listener* x, symbol* selector, long argc, atom* argv) {
    long size = 0;
    char* text = nullptr;
    // The text stays null if nothing is written, which the next line turns into an empty one. An
    // int 1 from the first outlet of the first box, a toggle, becomes "0:toggle.0 int 1".
    atom_gettext(argc, argv, &size, &text, 0);
    *x->played += *x->name + " " + selector->name + " " + (text ? text : "") + "\n";
    sysmem_freeptr(text);
}

void hear_bang(listener* x) {
    hear(x, "bang"_sym, 0, nullptr);
}

// Single numbers arrive as plain C values, so they are packed into an atom first. That way hear
// gives them the same form as lists and other messages.
void hear_int(listener* x, long value) {
    atom a = long_value(value);
    hear(x, "int"_sym, 1, &a);
}

void hear_float(listener* x, double value) {
    atom a;
    atom_setfloat(&a, value);
    hear(x, "float"_sym, 1, &a);
}

zubclass* listener_class() {
    // The static makes sure that the class is built and registered once, at the first listener,
    // however many patchers are played.
    static zubclass* const c = [] {
        zubclass* const made =
            class_new("stagelistener", nullptr, nullptr, sizeof(listener), nullptr, 0);
        class_addmethod(made, (method)hear, "anything", ATYPE_GIMME, 0);
        class_addmethod(made, (method)hear, "list", ATYPE_GIMME, 0);
        class_addmethod(made, (method)hear_bang, "bang", 0);
        class_addmethod(made, (method)hear_int, "int", ATYPE_LONG, 0);
        class_addmethod(made, (method)hear_float, "float", ATYPE_FLOAT, 0);
        class_register("nobox"_sym, made);
        return made;
    }();
    return c;
}

// To all outlets that send messages, and with the same numbers in all random sequences.
void attach(_jpatcher* x, const std::string& path, std::string& played) {
    // Boxes are numbered by their place in the list, so the names don't depend on ids. A button
    // that comes first in a patcher that is box 2 is "2:patcher/0:button" if that object's class
    // is called patcher, and its outlets add ".0", ".1" and so on.
    long index = 0;
    for (const linklistelem* e = x->boxes->head; e; e = e->next) {
        auto* const box = (_jbox*)e->thing;
        const std::string name =
            path + std::to_string(index++) + ":" + object_classname(jbox_get_object(box))->name;
        void* const held = jbox_get_object(box);
        // Whatever object has a method "seed" gets the same seed, before anything is played.
        if (held && zgetfn(held, "seed"_sym))
            tell(held, "seed 5");
        for (long i = 0; i < jbox_numoutlets(box); ++i) {
            outlet* const from = jbox_getoutlet(box, i);
            auto* const to = (listener*)object_alloc(listener_class());
            // A listener has to exist before the outlet can be asked whether it takes one. A
            // refused one is freed here, before it has a name or a place in s_listeners, so play
            // doesn't free it again.
            if (!from || !outlet_canadd(from, to)) {
                object_free(to);
                continue;
            }
            s_listeners.push_back(to);
            to->name = new std::string(name + "." + std::to_string(i));
            to->played = &played;
            outlet_add(from, to);
        }
        if (held && jpatcher_is_patcher(held))
            attach((_jpatcher*)held, name + "/", played);
    }
}

// Somebody switches on what there is.
void switch_on(_jpatcher* x) {
    // Ids are symbols and outlast their boxes. Each is looked up again just before its box is
    // used, so a box that an earlier message removed is skipped instead of being reached through a
    // stale pointer.
    std::vector<symbol*> ids; // any message may free boxes
    for (const linklistelem* e = x->boxes->head; e; e = e->next)
        ids.push_back(((_jbox*)e->thing)->id);
    for (symbol* const id : ids)
        if (_jbox* const box = jpatcher_getboxfromid(x, id)) {
            const symbol* const name = object_classname(box);
            if (name == "toggle"_sym || name == "button"_sym)
                tell(box, name == "toggle"_sym ? "1" : "bang");
        }
}

// Shared by play and open_unseen, which the clock calls with a pointer to it. A null patcher after
// begun is set means that opening failed, and the answer then still has the "missing" that play
// put there.
struct Playing {
    std::string path, copy, answer, played;
    _jpatcher* patcher = nullptr;
    bool begun = false;
};

void open_unseen(Playing* x) {
    // Set before anything can fail, since play lets time pass until it is true and would otherwise
    // wait forever for a file that isn't there.
    x->begun = true;
    t_pathid folder = 0, place = 0;
    char name[PATH_NAME_SIZE], copyname[PATH_NAME_SIZE];
    if (path_frompathname(x->path.c_str(), &folder, name) ||
        path_frompotentialpathname(x->copy.c_str(), &place, copyname))
        return;
    // Loadbangs are held back until the listeners are connected, else what the patcher sends on
    // opening would be lost to them. They are resumed even if loading failed.
    loadbang_suspend();
    x->patcher = (_jpatcher*)jpatcher_load(name, folder, 0, nullptr);
    if (x->patcher)
        attach(x->patcher, "", x->played);
    loadbang_resume();
    if (!x->patcher)
        return;
    // What the loadbangs have put off runs now, so that changes made by it count for the star and
    // go into the copy.
    sched_dequeue();
    sysqelem_dequeue();
    // Read before saving, which may clear it. A patcher that counts as changed just from being
    // opened is answered with "star", unless saving fails, which goes first.
    const bool star = jpatcher_getdirty(x->patcher);
    x->answer = jpatcher_saveto(x->patcher, nullptr, copyname, place, 0) ? "not saved"
                : star                                                   ? "star"
                                                                         : "good";
    // Comes after saving, so the copy doesn't hold the toggles that are switched on here.
    switch_on(x->patcher);
}

// The time passes as the clocks here say, and all begins on one of them: so each second is the
// same.
std::string play(const std::string& path, const std::string& copy) {
    // In milliseconds, and kept from one call to the next. It starts ten seconds ahead of the
    // system's timer, and the line with max keeps it from falling behind what the scheduler has
    // reached, so time never runs backwards for the clocks.
    static double now = std::ceil(systimer_gettime()) + 10000;
    double reached = 0;
    scheduler_gettime(nullptr, &reached);
    now = std::max(now, std::ceil(reached)) + 1;
    sched_takepoll(1, &now);
    Playing playing{path, copy, "missing", {}};
    struct clock* const begin = clock_new(&playing, (method)open_unseen);
    clock_fdelay(begin, 10);
    // The patcher is opened from within the scheduler, after about ten passes of one millisecond.
    // The loop also keeps the Playing alive until the clock has used it.
    while (!playing.begun)
        sched_takepoll(1, &(now += 1));
    freeobject(begin);
    if (!playing.patcher)
        return playing.answer;

    void* const dsp = "dsp"_sym->thing;
    // With the driver "None" no device asks for sound, so the signal is computed just when render
    // is called below, in step with the made-up time.
    if (object_attr_getsym(dsp, "driver"_sym) != "None"_sym) {
        object_attr_setsym(dsp, "driver"_sym, "None"_sym);
        object_attr_setlong(dsp, "samplerate"_sym, 44100);
    }
    object_attr_setlong(dsp, "attr_dspstate"_sym, 1);
    // The frames for one millisecond: a thousand passes render 44,000 of them, a little less than
    // a second at 44,100.
    constexpr long frames = 44;
    std::vector<double> left(frames), right(frames);
    double loudness = 0;
    for (int i = 0; i < 1000; ++i) {
        // The order is the same in each pass: first the clocks that are due, then what they put
        // off, then the sound that follows from both.
        sched_takepoll(1, &(now += 1));
        sched_dequeue();
        double* places[] = {left.data(), right.data()};
        object_method(dsp, "render"_sym, places, 2L, frames);
        // The sum of the squares of both channels: silence gives exactly 0, and any other sample
        // raises it.
        for (long k = 0; k < frames; ++k)
            loudness += left[k] * left[k] + right[k] * right[k];
    }
    // The patcher goes first, while its outlets still point at living listeners; whatever it sends
    // on closing is written down too.
    object_free(playing.patcher);
    for (listener* const each : std::exchange(s_listeners, {})) {
        delete each->name;
        object_free(each);
    }
    // The system's timer is moved to the time that was made up here, which the scheduler has
    // already reached.
    systimer_settime(now);
    std::ofstream(copy + ".played") << playing.played;
    std::ofstream(copy + ".heard") << loudness;
    return playing.answer;
}

std::string make(uint32_t seed, const std::string& path) {
    PatcherGenerator generator(seed);
    // The boxes are made first and the cords later, because the generator learns the inlets and
    // outlets of a box from what the loaded patcher saves of it.
    json_value file{{"patcher", generator.patcher()}};
    const std::string text = file.dump();
    loadbang_suspend(); // only to see which ports it has
    auto* const x = (_jpatcher*)lowload_jpatcher_frombuffer(text.c_str(), (long)text.size());
    const sysmem_handle saved = sysmem_newhandle(0);
    object_method(x, "savetohandle"_sym, saved);
    object_free(x);
    loadbang_resume();
    // Both ends are given, so the handle needs no closing zero. The same generator then adds the
    // cords to its own patcher, not to the saved one, and that is what goes into the file.
    const json_value boxes = json_value::parse(*saved, *saved + sysmem_handlesize(saved));
    sysmem_freehandle(saved);
    generator.add_cords(file["patcher"], boxes["patcher"]);
    std::ofstream(path) << file.dump();
    return "good";
}

// --- Steps

std::string run(const std::string& step) {
    // Commands that need no open document are handled first; from there on the second word is the
    // name of one. Paths read with >> end at a blank, so those of play can't contain any, while
    // the path of open, make or saveas takes the rest of the line.
    std::istringstream words(step);
    std::string command, name, box;
    words >> command;
    if (command == "open")
        return open(rest_of(words));
    if (command == "play") {
        words >> name >> box;
        return play(name, box);
    }
    if (command == "make") {
        words >> name;
        return make((uint32_t)std::stoul(name), rest_of(words));
    }
    if (command == "quit") {
        tell("zub"_sym->thing, "quit");
        return "good";
    }
    words >> name;
    _jpatcher* const x = document(name);
    if (!x)
        return "no such document";
    if (command == "look" || command == "await")
        return look(x);
    // The condition itself reads the third word. Without one the document is saved; with one, box
    // is already filled, which is why it is read below only if it is empty.
    if (command == "save" && !(words >> box))
        return save(x);
    if (command == "saveas") {
        t_pathid folder = 0;
        char file[PATH_NAME_SIZE];
        if (path_frompotentialpathname(rest_of(words).c_str(), &folder, file))
            return "no such folder";
        return jpatcher_saveto(x, jpatcher_get_firstview(x), file, folder, 0) ? "not saved"
                                                                              : "good";
    }
    if (command == "snapshot") {
        tell(x, "snapshot");
        return "good";
    }
    if (box.empty())
        words >> box;
    _jbox* const found = box_at(x, box);
    if (!found)
        return "no such box";
    if (command == "show")
        return show(found);
    if (command == "save")
        return save((_jpatcher*)jbox_get_object(found));
    if (command == "store")
        store(found, std::stol(rest_of(words)));
    else if (command == "send")
        tell(jbox_get_object(found), rest_of(words));
    return "good";
}

// Between two steps the program does what it has to, as while a user thinks.
void next_step(stage* x) {
    // The folder is looked up and the file opened once, at the first step, so STAGE has to be set
    // before that. The step is static as well, because an await has to find it again at the next
    // call.
    static std::ifstream steps(std::string(getenv("STAGE")) + "/steps");
    static std::string step;
    static int awaited = 0;
    if (!awaited && !std::getline(steps, step)) {
        std::cerr << "stage: end" << std::endl;
        return;
    }
    const std::string answer = run(step);
    // Counts the looks that failed so far; while it isn't 0, the same step runs again and no line
    // is read. With 300 milliseconds between them, 100 repeats make the half minute, after which
    // the last answer is logged and the story goes on.
    awaited = step.starts_with("await") && answer != "good" && awaited < 100 ? awaited + 1 : 0;
    if (awaited)
        return clock_fdelay(x->clock, 300);
    std::cerr << "stage: " << step << ": " << answer << std::endl;
    // After play and make the next step follows at once, as they leave no window behind that would
    // need time.
    clock_fdelay(x->clock, step.starts_with("play") || step.starts_with("make") ? 1 : 300);
}

void* stage_new() {
    auto* const x = (stage*)object_alloc(s_class);
    x->next = qelem_new(x, (method)next_step);
    // The clock doesn't run the step itself but hands it to the qelem, so that steps run as queued
    // work and not inside the call of a clock. That matters to play, which drives the scheduler
    // itself.
    x->clock = clock_new(
        x, (method) + [](stage* self) { qelem_set(self->next); });
    clock_fdelay(x->clock, 1000);
    return x;
}

void stage_free(stage* x) {
    // The clock goes first, as it could otherwise fire and set a qelem that is already freed.
    freeobject(x->clock);
    qelem_free(x->next);
}

} // namespace

extern "C" void ext_main(void*) {
    s_class = class_new("stage", (method)stage_new, (method)stage_free, sizeof(stage), nullptr, 0);
    class_register(gensym("box"), s_class);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

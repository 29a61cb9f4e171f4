// The object "edits", which tests/crash/run puts into a patcher of its own: from then on it edits
// all other open documents at random, as fast as no hand does, by hand and by scripts, and writes
// down what they were like at which time. Where a program was killed before, it first compares what
// came back with that.
//
// In "refrain.zubpat" it edits the abstraction that lies there, and in "mixer.zubpat" it only sends
// messages to the boxes, which change by themselves: each is compared alone.
//
// In the folder CRASH_FOLDER: "states" (a line for each edit: when, which document, a sum of its
// contents), "killed" (when), and "result" with what it found.
#include "kernel/object/symbol_literal.h"
#include "patcher/editing/controller.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/views/obtrusiveerrors.h"
#include "patcher/windowcalls.h"
#include "zub/atom.h"
#include "zub/boxlists.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/format.h"
#include "zub/jbox.h"
#include "zub/jpatchercontroller.h"
#include "zub/json.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <fstream>
#include <functional>
#include <map>
#include <random>
#include <string>
#include <thread>
#include <vector>

namespace {

// A thread of its own sets a qelem about every 20 milliseconds, and step(), which the qelem runs,
// picks a document and changes it. The first step compares the documents with the record of the
// run before, moves that record aside and begins a new one. After a change write_down() notes the
// time and a hash for the parts of the document, and compare() looks for the same hashes in the
// next run. Both take their parts from parts_of() and contents(), so after a change to these two
// an older record no longer fits.
struct edits {
    object ob;
    qelem* next;
};

zubclass* s_class;
// Seeded anew in each process and the seed is not written down, so a run can't be repeated;
// "states" and the texts beside it are its only trace.
std::mt19937 s_random(std::random_device{}());

// Gives 0 to n - 1, so below(4) is 0, 1, 2 or 3. For zero or less it gives 0, which keeps the
// modulo from dividing by zero when a list is empty.
long below(long n) {
    return n > 0 ? long(s_random() % (unsigned long)n) : 0;
}
// The numbers from 0 to 99 are compared, so chance(15) holds for 15 of 100, chance(0) never and
// chance(100) always.
bool chance(int percent) {
    return below(100) < percent;
}
// The wall clock, not a steady one, because the times are compared with those of another process.
// The number in "killed" has to be in milliseconds since 1970, too, as compare() subtracts one
// from the other.
long now() {
    using namespace std::chrono;
    return duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count();
}
// CRASH_FOLDER has to be set, since no string can be made from the null that getenv() gives
// otherwise.
std::string file(const char* name) {
    return std::string(getenv("CRASH_FOLDER")) + "/" + name;
}
// --- Documents

bool is_mixer(const _jpatcher* x) {
    return x->filename == "mixer.zubpat"_sym;
}

// With the abstraction that is edited, but not the document around it.
std::vector<_jpatcher*> documents(const void* self) {
    std::vector<_jpatcher*> all;
    jpatcher_each([&](_jpatcher* x) {
        const bool named = x->filename != ps_ || x->name != ps_; // tools in the sidebar aren't
        // A document stands by itself, in no box and with no owner. An abstraction counts only
        // once it has a path and is being edited, so it appears here after edit_abstractions() has
        // done its work.
        const bool document = !x->box && !x->owner && x->filename != "refrain.zubpat"_sym;
        const bool abstraction = x->path && x->editedabstraction;
        // Without a first view there would be no window for parts_of() to ask, and self is the
        // patcher that holds this object, which is not to edit itself.
        if ((document || abstraction) && jpatcher_get_firstview(x) && x != self && named)
            all.push_back(x);
    });
    return all;
}

// Skips the abstractions that are being edited already. It has to run before step() counts and
// writes down the documents, or those it opens would be missing from both.
void edit_abstractions() {
    jpatcher_each([](_jpatcher* x) {
        if (x->filename != "voice.zubpat"_sym || x->editedabstraction)
            return;
        object_method(x, "allowmod"_sym);
        object_method(x, "vis"_sym);
    });
}

// Spaces have to go because compare() reads the name as one word between two numbers: "my
// song.zubpat" would put "song.zubpat" where the sum belongs. A document without a file name goes
// by the name of its patcher.
std::string name_of(_jpatcher* x) {
    std::string name = x->filename != ps_ ? x->filename->name : x->name->name;
    std::replace(name.begin(), name.end(), ' ', '_');
    return name;
}

// Cuts what stands between all pairs of these texts.
void cut(std::string& text, const std::string& from, const std::string& to) {
    // The first text goes, the second stays: from "index" : 3, and a line end only the line end is
    // left. As the match itself is erased, the search can go on at the same place. Where the
    // second text doesn't follow, all up to the end is erased.
    for (size_t at = 0; (at = text.find(from, at)) != std::string::npos;)
        text.erase(at, text.find(to, at) - at);
}

// What has to come back. Cords and groups have no order. Patchers with unsaved edits are shown
// then, and boxes that are shown are as large as their text.
std::string contents(_jpatcher* x) {
    // The same document must give the same text before and after the crash, so whatever may differ
    // without being a loss is taken out, first from the dictionary and then from the text.
    _dictionary* const d = dictionary_new();
    jpatcher_appendtodictionary(x, d);
    void* inner = nullptr;
    dictionary_getdictionary(d, "patcher"_sym, &inner);
    forget_entries((_dictionary*)inner, {"boxgroups"_sym, "rect"_sym, "openrect"_sym, "name"_sym});
    jpatcher_sortdictionary(d);
    jsonwriter* const writer = jsonwriter_new();
    sysmem_handle output = nullptr;
    jsonwriter_writedictionary(writer, d);
    jsonwriter_getoutput(writer, &output);
    std::string text = *output;
    object_free(writer);
    object_free(d);
    cut(text, "\"index\" :", "\n");
    cut(text, "\"outlettype\" :", "\n");
    // The quotation mark in front matters: it keeps "patching_rect" and its like from being cut
    // here, as the loop below still needs their positions.
    cut(text, "\"rect\" :", "\n");
    cut(text, "\"visible\" :", "\n");
    cut(text, "\"linecount\" :", "\n");
    // Takes the last two of four numbers: with "patching_rect" : [ 9, 8, 40, 22 ] the search goes
    // back from the bracket to the comma before 40, and [ 9, 8] is left. The key stays, so the
    // search has to step past it, unlike in cut().
    for (size_t at = 0; (at = text.find("_rect\" :", at)) != std::string::npos; ++at) {
        const size_t end = text.find(']', at), size = text.rfind(',', text.rfind(',', end) - 1);
        text.erase(size, end - size);
    }
    // The tabs go first, because a line that was cut may still hold its indentation. Only then is
    // it empty, and the loop below can join the line ends around it.
    std::erase(text, '\t');
    for (size_t at; (at = text.find("\n\n")) != std::string::npos;)
        text.erase(at, 1);
    return text;
}

// What is compared as a whole.
struct Part {
    // The name is one word in "states" and also part of file names.
    std::string name, text;
};

// Gives a part for the window and one for the whole text, or for the mixer one for each box, so
// that its boxes needn't come back from the same moment. The patcher must have a view, which
// documents() makes sure of.
std::vector<Part> parts_of(_jpatcher* x) {
    const std::string text = contents(x);
    _rect window{};
    g_windows.patcherview_getsaverect(jpatcher_get_firstview(x), &window);
    // The height of the window is left out, so a window that differs in nothing else counts as the
    // same.
    std::vector<Part> parts = {{name_of(x) + ".window", std::to_string(window.x) + " " +
                                                            std::to_string(window.y) + " " +
                                                            std::to_string(window.width)}};
    if (!is_mixer(x)) {
        parts.push_back({name_of(x), text});
        return parts;
    }
    const std::string start = "\"box\" :";
    for (size_t at = text.find(start); at != std::string::npos;) {
        // A box reaches to the next one or to the list of cords, whichever comes first. Behind the
        // last box there is no next, so npos leaves the choice to "lines" and then ends the loop.
        // The part is named after the id, as in "mixer.zubpat.obj-12".
        const size_t next = text.find(start, at + 1);
        const size_t id = text.find("obj-", at);
        parts.push_back({name_of(x) + "." + text.substr(id, text.find('"', id) - id),
                         text.substr(at, std::min(next, text.find("\"lines\"", at)) - at)});
        at = next;
    }
    return parts;
}

void write_down(_jpatcher* x) {
    for (const auto& [name, text] : parts_of(x)) {
        // This sum is compared with one that a later process makes, so both need the same
        // std::hash.
        const size_t sum = std::hash<std::string>()(text);
        // The stream is closed after each line, so the line has left the process before the next
        // edit can begin. The text goes into a file with the sum in its name, where one can look
        // up what a line stands for; a state that returns through undo has the same sum and the
        // same file.
        std::ofstream(file("states"), std::ios::app)
            << now() << " " << name << " " << sum << std::endl;
        std::ofstream(file(("text_" + name + "_" + std::to_string(sum)).c_str())) << text;
    }
}

// A line of "states" without its name. The states of a name stay in the order of the file, oldest
// first, on which the search in compare() relies.
struct State {
    long time;
    size_t sum;
};

// Has to run before anything is edited and before step() moves "states" away. Without a time in
// "killed" there is nothing to compare, and no result is written, not even its "end".
void compare(const void* self) {
    std::ifstream states(file("states")), killed(file("killed"));
    long end = 0;
    if (!(killed >> end))
        return;
    std::map<std::string, std::vector<State>> known;
    std::string name;
    // Ends at the first line that lacks one of its three fields, so a line that broke off there is
    // not taken.
    for (State each; states >> each.time >> name >> each.sum;)
        known[name].push_back(each);
    std::ofstream result(file("result"), std::ios::app);
    std::vector<Part> parts;
    for (_jpatcher* const x : documents(self)) {
        for (Part& each : parts_of(x))
            parts.push_back(std::move(each));
        const char* told = nullptr;
        // Goes through the errors that the patcher shows, by their index, until the call reports
        // that there is none.
        for (long i = 0; !jpatcher_get_obtrusiveerror(x, i, nullptr, &told, nullptr, nullptr,
                                                      nullptr, nullptr, nullptr);
             ++i)
            if (told && std::string(told).starts_with("This file has changed"))
                result << "WRONG " << name_of(x) << " has changed, it says" << std::endl;
    }
    for (const auto& [name, text] : parts) {
        // This is a copy, as the entry is erased at once: what is left in the map at the end has
        // no document any more. A name that was never written down gets an empty list here and so
        // counts as WRONG.
        const std::vector<State> all = known[name];
        known.erase(name);
        const size_t sum = std::hash<std::string>()(text);
        // Searches from the newest back, because undo and redo can bring the same sum several
        // times and the latest one means the smallest loss.
        const auto found = std::find_if(all.rbegin(), all.rend(),
                                        [=](const State& each) { return each.sum == sum; });
        if (found == all.rend()) {
            std::ofstream(file(("wrong_" + name).c_str())) << text;
            result << "WRONG " << name << std::endl;
        } else {
            // In a reversed list the previous entry is the state written next, the first that is
            // lost. With states at 1000, 4000 and 9000 and a kill at 10000, coming back as at 4000
            // loses 1000 milliseconds and is good; as at 1000 it loses 6000 and is LATE.
            const long lost = found == all.rbegin() ? 0 : end - std::prev(found)->time;
            result << (lost > 5000 ? "LATE " : "good ") << name << " " << lost << std::endl;
        }
    }
    // Counts from the first state, so a document first written down 3000 milliseconds before the
    // kill may be missing, but not one that was known for 6000. No list here is empty, since those
    // made by the lookup above were erased with their names.
    for (const auto& [missing, all] : known) // it may just have been opened
        result << (end - all.front().time > 5000 ? "MISSING " : "good ") << missing << " "
               << end - all.front().time << std::endl;
    // Stands last, so a result without it was not finished.
    result << "end" << std::endl;
}

// --- Edits

std::vector<atom> some_boxes(_jpatcher* x) {
    // Gives one to four boxes in random order, fewer if the patcher has fewer, and none if it is
    // empty: with two boxes and a draw of four it is two. The array is freed here, but the boxes
    // still belong to the patcher, so the list is of use only until one of them is removed.
    long count = 0;
    atom* atoms = nullptr;
    jpatcher_getboxes(x, &count, &atoms);
    std::vector<atom> all(atoms, atoms + count);
    if (atoms)
        sysmem_freeptr(atoms);
    std::shuffle(all.begin(), all.end(), s_random);
    all.resize((size_t)std::min(count, 1 + below(4)));
    return all;
}

void make_box(jpatchercontroller* x) {
    static const char* const records[] = {
        R"("zubclass": "newobj", "text": "metro 200")",
        R"("zubclass": "newobj", "text": "p verse")",
        R"("zubclass": "newobj", "text": "p chorus", "patcher": {"boxes": [{"box": {"zubclass":
            "newobj", "text": "int 7", "id": "obj-1", "patching_rect": [9, 9, 40, 22]}}]})",
        R"("zubclass": "newobj", "text": "+ 3")",
        R"("zubclass": "message", "text": "one two \"three\"")",
        R"("zubclass": "comment", "text": "what is this?")",
        R"("zubclass": "toggle")",
        R"("zubclass": "newobj", "text": "no such object")",
    };
    // A record is the inside of a box without its braces, so that the position can follow after a
    // comma. Among them are a patcher with contents, a text with quotation marks and an object
    // that doesn't exist.
    const std::string text = "{\"box\": {" + std::string(records[below(std::size(records))]) +
                             ", \"patching_rect\": [" + std::to_string(below(400)) + ", " +
                             std::to_string(below(300)) + ", 60, 22]}}";
    jsonreader* const reader = jsonreader_new();
    atom record{};
    jsonreader_parse(reader, text.c_str(), &record);
    object_free(reader);
    jpatchercontroller_newobjects(x, 0, 1, &record);
    // What was parsed outlives its reader and is freed by itself, after the boxes have been made
    // from it.
    object_free(record.value.as_obj);
}

// The first word is the message and the rest its arguments: "set volume 64" becomes "set" with the
// two atoms volume and 64. A text that is empty or can't be parsed does nothing.
void tell(void* x, const char* message) {
    long count = 0;
    atom* atoms = nullptr;
    if (atom_setparse(&count, &atoms, message) || !count)
        return;
    object_method_typed(x, atom_getsym(atoms), count - 1, atoms + 1, nullptr);
    sysmem_freeptr(atoms);
}

// What "thispatcher" passes on.
void run_script(_jpatcher* x) {
    // With just six names it happens often that a name is taken or that both ends of a cord exist.
    const auto name = [] { return "made" + std::to_string(below(6)); };
    const std::string one = name(), other = name();
    const std::string place = std::to_string(below(400)) + " " + std::to_string(below(300));
    const std::string scripts[] = {"script newdefault " + one + " " + place + " toggle",
                                   "script newdefault " + one + " " + place + " + 5",
                                   "script delete " + one,
                                   "script connect " + one + " 0 " + other + " 0",
                                   "script disconnect " + one + " 0 " + other + " 0"};
    const size_t which = (size_t)below(std::size(scripts));
    const bool there = jpatcher_getnamedbox(x, gensym(one.c_str()));
    // The first two scripts make a box, which needs a free name and fewer than 60 boxes; the
    // others need the first box to be there. The second name isn't checked, so a cord may also be
    // asked for to a box that doesn't exist, or to the same one.
    if (which < 2 ? !there && x->boxes->count < 60 : there)
        tell(x, scripts[which].c_str());
}

// Messages get "set volume" with a number from 0 to 126, and other boxes the number alone. No box
// is added or removed, so the parts of the mixer keep their names.
void move_faders(_jpatcher* x) {
    for (const atom& each : some_boxes(x)) {
        const std::string value = std::to_string(below(127));
        const bool message = object_classname(each.value.as_obj) == "message"_sym;
        tell(each.value.as_obj, ((message ? "set volume " : "int ") + value).c_str());
    }
}

void edit(_jpatcher* patcher) {
    if (is_mixer(patcher))
        return move_faders(patcher);
    if (chance(15))
        return run_script(patcher);
    auto* const x = (jpatchercontroller*)patcher->controller;
    const std::vector<atom> boxes = some_boxes(patcher);
    const auto count = (long)boxes.size();
    // An empty patcher always gets a box, as the edits below need at least one. The limit of 60 is
    // checked before an edit, so duplicating four boxes at 59 can still lead to 63.
    if (!count || (chance(25) && patcher->boxes->count < 60))
        return make_box(x);
    auto* const first = (_jbox*)boxes[0].value.as_obj;
    const _rect rect{(double)below(400), (double)below(300), 30. + (double)below(80), 22};
    const atom size = [] {
        atom a;
        atom_setfloat(&a, (double)(8 + below(20)));
        return a;
    }();
    static const char* const texts[] = {"metro 300", "int 4", "p bridge", "what", "* 2"};
    static const char* const messages[] = {"bringtofront", "sendtoback",  "hide",
                                           "show",         "ignoreclick", "addtopresentation"};
    switch (below(10)) {
    case 0:
        jpatchercontroller_removeobjects(x, count, boxes.data());
        break;
    case 1:
        jpatchercontroller_beginentertext(x, first);
        jpatchercontroller_entertext(x, first, below(2), texts[below(std::size(texts))]);
        break;
    case 2:
        // The cord goes from the first outlet to the first inlet, so there must be two boxes and
        // each must have its end.
        if (count > 1 && jbox_numoutlets(first) && jbox_numinlets((_jbox*)boxes[1].value.as_obj))
            jpatchercontroller_connectobjects(x, first, 0, boxes[1].value.as_obj, 0, nullptr);
        break;
    case 3:
        jpatchercontroller_setattr(x, count, boxes.data(), "fontsize"_sym, -1, 1, &size);
        break;
    case 4:
        if (patcher->boxes->count < 60)
            jpatchercontroller_duplicateboxes(x, count, boxes.data());
        break;
    case 5:
        object_method_typed(x, gensym(messages[below(std::size(messages))]), count,
                            (atom*)boxes.data(), nullptr);
        break;
    case 6:
        for (long n = 1 + below(4); n--;)
            jpatchercontroller_undo(x);
        break;
    case 7:
        for (long n = 1 + below(4); n--;)
            jpatchercontroller_redo(x);
        break;
    // Takes both 8 and 9, so moving a box comes up twice as often as any other case. It changes
    // only the first box, as there is one rectangle.
    default:
        jpatchercontroller_setboxrect(x, SETBOXRECT_RECORD, boxes.data(), "patching_rect"_sym,
                                      &rect);
    }
}

// Began is static, so the comparison is made once in a process, even if there are several of these
// objects.
void step(edits* x) {
    static bool began;
    void* self = nullptr;
    object_obex_lookup(x, "#P"_sym, &self);
    if (!began) {
        // The order matters. The old record is read before it is renamed, and renamed before
        // write_down() begins a new one. The abstractions are opened before documents are counted,
        // and all documents are written down before the first edit, so that their untouched state
        // is known as well. The file "editing" comes last, when all this is done.
        began = true;
        compare(self);
        rename(file("states").c_str(), file("states_before").c_str());
        edit_abstractions();
        if (documents(self).size() < 5)
            object_method(jpatcher_newuntitled(), "vis"_sym);
        for (_jpatcher* const each : documents(self))
            write_down(each);
        std::ofstream(file("editing"));
    }
    // Set when this line is first reached, so the time that the comparison took doesn't count
    // towards the wait.
    static const long start = now();
    if (now() < start + 1500) // nobody is faster after a start
        return;
    const std::vector<_jpatcher*> all = documents(self);
    _jpatcher* const document = all.empty() ? nullptr : all[(size_t)below((long)all.size())];
    // The edit may go into a patcher inside the document, in three of ten cases a level deeper
    // each time, until a box has none. What is written down is still the document, since its text
    // holds the inner patchers.
    _jpatcher* edited = document;
    while (document && chance(30)) {
        const std::vector<atom> boxes = some_boxes(edited);
        _jpatcher* const inner =
            boxes.empty() ? nullptr
                          : jpatcher_subpatcherfrombox_withindex(boxes[0].value.as_obj, 0);
        if (!inner)
            break;
        edited = inner;
    }
    if (document && chance(1)) {
        atom rect[4];
        // It fits on the screen, also with a bar and a title above. Otherwise it comes closer when
        // it is brought to the front.
        const long places[] = {100 + below(100), 130 + below(100), 450 + below(100),
                               400 + below(100)};
        for (size_t i = 0; i < std::size(rect); ++i)
            atom_setfloat(&rect[i], (double)places[i]);
        object_attr_setvalueof(jpatcher_get_firstview(document), "rect"_sym, 4, rect);
        // The window is a part of its own, so moving it counts as an edit that has to come back.
        write_down(document);
    } else if (document) {
        edit(edited);
        write_down(document); // before its file holds it
        // Only documents that have a folder are saved, under the name they have; untitled ones go
        // on without a file.
        if (chance(1) && document->path)
            jpatcher_saveto(document, nullptr, document->filename->name, document->path, 0);
    }
}

void* edits_new() {
    auto* const x = (edits*)object_alloc(s_class);
    x->next = qelem_new(x, (method)step);
    // The thread holds only the qelem and never touches a patcher; the edits happen where the
    // qelem runs. Neither ends nor is freed, and the class has no free method, so the object has
    // to live as long as the process.
    std::thread([next = x->next] { // until somebody kills the program
        for (;;) {
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
            qelem_set(next);
        }
    })
        .detach();
    return x;
}

} // namespace

extern "C" void ext_main(void*) {
    s_class = class_new("edits", (method)edits_new, nullptr, sizeof(edits), nullptr, 0);
    class_register(gensym("box"), s_class);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

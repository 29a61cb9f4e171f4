// A thousand random edits, with undo and redo in between. Whatever was done, each step of undo must
// lead to the file that was there before, and each step of redo to the one that came after.
//
//     EDITS_SEED=5 EDITS_COUNT=100000 build/zub_model_tests --gtest_filter='RandomEdits*'

#include "files/paths/writingthread.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/owned.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxsets/boxgroups.h"
#include "patcher/check.h"
#include "patcher/editing/editorlog.h"
#include "patcher/fields.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/saving/recoveryrecords.h"
#include "tests/patcher/support/edits.h"
#include "tests/patcher/support/records.h"
#include "tests/patcher/support/shippedboxes.h"
#include "tests/support/atoms.h"
#include "tests/support/failing.h"
#include "tests/support/folder.h"
#include "tests/support/objects.h"
#include "tests/support/searched.h"
#include "zub/atomlist.h"
#include "zub/attr.h"
#include "zub/boxlists.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/itm.h"
#include "zub/jpatchline.h"
#include "zub/loader.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstdlib>
#include <functional>
#include <iostream>
#include <optional>
#include <random>
#include <set>
#include <utility>

// Puts a patcher through randomly chosen edits and compares its text after undo and redo with the
// text kept from before. In the base class the texts lie in a list indexed by the depth of the
// undo stack, so a step back or forward is checked against one entry. The derived classes let the
// same edits wander through nested patchers, where that list no longer fits, and compare the
// document's whole text around a few steps instead. The edits, the checks and the undo calls work
// on the patcher p and its controller x, which have to be changed together. One seeded generator
// makes the choices, so a seed that was printed can repeat a run.
class RandomEdits : public EditingTest {
protected:
    using edit = void (RandomEdits::*)();
    // Pairs the name that failures print with the method to run. one_edit picks an entry by index,
    // so an edit takes part only once it stands in this table, and a new entry changes what an old
    // seed leads to.
    static const struct kind {
        const char* name;
        edit run;
    } kinds[];

    void SetUp() override {
        EditingTest::SetUp();
        start_objects();
        shown.write("narrow.zubpat", R"({"patcher": {"boxes": [
            {"box": {"zubclass": "inlet", "id": "i"}},
            {"box": {"zubclass": "outlet", "id": "o"}}]}})");
        // This file has two inlets and two outlets where narrow.zubpat has one of each, so a box
        // that goes from one file to the other gains or loses connections.
        shown.write("wide.zubpat", R"({"patcher": {"boxes": [
            {"box": {"zubclass": "inlet", "id": "i", "patching_rect": [0, 0, 9, 9]}},
            {"box": {"zubclass": "inlet", "id": "j", "patching_rect": [50, 0, 9, 9]}},
            {"box": {"zubclass": "outlet", "id": "o", "patching_rect": [0, 50, 9, 9]}},
            {"box": {"zubclass": "outlet", "id": "q", "patching_rect": [50, 50, 9, 9]}}]}})");
        searched.emplace(shown.id());
        // Box b holds a patcher with boxes and a cord of its own, which gives unpacking, the
        // nested tests and AreUndoneInASubpatcherToo something to work on from the start.
        p = new_patcher(R"({"boxes": [
            {"box": {"zubclass": "textbox", "id": "a", "text": "one", "patching_rect": [9, 9, 60, 20]}},
            {"box": {"zubclass": "newobj", "id": "b", "text": "p verse", "patching_rect": [9, 90, 60, 20],
                "patcher": {"boxes": [{"box": {"zubclass": "inlet", "id": "i"}},
                    {"box": {"zubclass": "newobj", "id": "t", "text": "t i i",
                        "patching_rect": [20, 60, 60, 22]}}],
                    "lines": [{"patchline": {"source": ["i", 0], "destination": ["t", 0]}}]}}},
            {"box": {"zubclass": "newobj", "id": "c", "text": "t i b", "patching_rect": [90, 9, 60, 20]}}],
            "lines": [{"patchline": {"source": ["a", 0], "destination": ["b", 0]}}]})");
        x = (jpatchercontroller*)jpatcher_get_controller(p);
        show(p);
        jpatcher_update_boxes_before_vis(p);
        jpatcher_set_dontshowsubpatcher(p, 1); // whether they are open is no edit
    }
    void TearDown() override {
        jpatcher_set_dontshowsubpatcher(p, 0);
        searched.reset();
        EditingTest::TearDown();
    }

    const TestFolder shown; // the files that boxes show
    // Filled in SetUp, as it needs the folder's id, and declared behind the folder so that it
    // would also be destroyed before it.
    std::optional<Searched> searched;
    // When this is false, show_another can still be picked but goes over an empty list and changes
    // nothing.
    bool shows_another = true; // now and then
    bool packs = true;         // the same, and unpacks

    // --- Chance

    std::mt19937 random;
    // Gives 0 to n - 1. For n of zero or less it gives 0 and draws no number, so a caller that
    // uses the result as an index has to know that there is something to pick.
    long below(long n) { return n > 0 ? long(random() % (unsigned long)n) : 0; }
    // chance(30) holds for the draws 0 to 29 out of 0 to 99.
    bool chance(int percent) { return below(100) < percent; }
    // Gives multiples of 5 from 0 to 295. With just sixty values, boxes often share an edge or a
    // place.
    double place() { return double(below(60)) * 5; }
    // Widths go from 20 to 315 and heights from 20 to 93.75. The braces make the four draws happen
    // from left to right, so the same numbers give the same rectangle.
    _rect rect() { return {place(), place(), 20 + place(), 20 + place() / 4}; }
    // A text that is passed twice is twice as likely. show_another makes use of this: with "wide",
    // "narrow" and "wide" the wide file comes up two times out of three.
    template <class... T> const char* one_of(T... texts) {
        const char* const all[] = {texts...};
        return all[below(sizeof...(texts))];
    }
    // Needs a patcher with at least one box; one_edit sees to that before it runs an edit.
    atom any_box() {
        return object_atom(jpatcher_getnthobject(p, below(jpatcher_boxlist(p)->count)));
    }
    // Different ones, up to five.
    std::vector<atom> some_boxes() {
        long count = 0;
        atom* atoms = nullptr;
        jpatcher_getboxes(p, &count, &atoms);
        // The array belongs to the caller, so its atoms are copied before it is freed.
        std::vector<atom> all(atoms, atoms + count);
        sysmem_freeptr(atoms);
        std::shuffle(all.begin(), all.end(), random);
        // Draws one to five and takes no more than there are: of three boxes, a draw of four still
        // gives three. An empty patcher gives an empty list.
        all.resize(std::min(count, 1 + below(5)));
        return all;
    }
    // One to three different cords, or none when the patcher has none, which callers have to
    // expect.
    std::vector<atom> some_lines() {
        std::vector<atom> all;
        for (const linklistelem* e = jpatcher_linelist(p)->head; e; e = e->next)
            all.push_back(object_atom(e->thing));
        std::shuffle(all.begin(), all.end(), random);
        all.resize(std::min<size_t>(all.size(), 1 + below(3)));
        return all;
    }
    // The presentation rectangle is chosen only for a box that is in the presentation, and then in
    // three cases out of ten.
    symbol* layout(const atom& box) {
        return chance(30) && jbox_get_presentation(box.value.as_obj) ? "presentation_rect"_sym
                                                                     : "patching_rect"_sym;
    }
    // Gives the text of one new box without an id. It is virtual so that a derived class can offer
    // other kinds of boxes to the same edits.
    virtual std::string box_record() {
        static const char* const texts[] = {"t i b", "int 5", "p chorus", "no such class", "+ 3"};
        const _rect r = rect();
        // Ends with the brackets that close the rectangle, the box and the record. Each case below
        // therefore leaves its two braces open and stops behind a comma.
        const std::string at = R"("patching_rect": [)" + std::to_string(r.x) + "," +
                               std::to_string(r.y) + "," + std::to_string(r.width) + ",20]}}";
        switch (below(6)) {
        case 0:
            return R"({"box": {"zubclass": "textbox", "text": "two three", )" + at;
        case 1:
            return R"({"box": {"zubclass": "testbox", "varname": "osc", )" + at;
        case 2:
            return R"({"box": {"zubclass": "newobj", "text": "p verse", "patcher": {"boxes": [{"box":
                {"zubclass": "newobj", "text": "int 7", "id": "z",
                 "patching_rect": [20, 20, 60, 22]}}]}, )" +
                   at;
        case 3:
            return std::string(R"({"box": {"zubclass": "bpatcher", "name": ")") +
                   one_of("wide", "narrow") + ".zubpat\", " + at;
        case 4:
            return std::string(R"({"box": {"zubclass": ")") + one_of("inlet", "outlet") + "\", " +
                   at;
        // The bound 5 has to match the number of texts above.
        default:
            return std::string(R"({"box": {"zubclass": "newobj", "text": ")") + texts[below(5)] +
                   "\", " + at;
        }
    }

    // --- Edits

    void send_boxes(const char* message, std::vector<atom> first, const std::vector<atom>& boxes) {
        // The list in front holds arguments such as the attribute's name, and the message expects
        // them before the boxes. It came by value, so the caller's list stays as it was.
        first.insert(first.end(), boxes.begin(), boxes.end());
        send(message, first);
    }
    // The whole rectangle is drawn anew, so the box changes its size along with its place.
    void move() {
        const atom box = any_box();
        const _rect r = rect();
        jpatchercontroller_setboxrect(x, SETBOXRECT_RECORD, &box, layout(box), &r);
    }
    void scale() { // as a handle of a box does it
        const atom a = any_box();
        auto* const box = (_jbox*)a.value.as_obj;
        // The place and the font size have to be taken now: the second way below changes the box
        // first, and the controller then needs the old values to make a step that can be undone.
        const _rect before = box->patching_rect;
        const double size = jbox_get_fontsize(box);
        _rect r = rect();
        // A box in the presentation always goes this way, since the other one handles nothing but
        // the patching rectangle.
        if (chance(50) || box->presentation) {
            jpatchercontroller_setboxrect(x, SETBOXRECT_RECORD | SETBOXRECT_SCALEFONT, &a,
                                          layout(a), &r);
            return;
        }
        // The change of the box and the report of it belong to one transaction, so they are undone
        // together.
        jpatchercontroller_begintransaction(x, "scale");
        jbox_setrect_scalefontsize(box, "patching_rect"_sym, &r);
        jpatchercontroller_finishmoveorsizebox(x, box, "patching_rect"_sym, &before, size);
        jpatchercontroller_endtransaction(x);
    }
    void line_up() {
        const atom name = symbol_atom("patching_rect");
        switch (below(5)) {
        case 0:
            return send_boxes("alignboxes", {name}, some_boxes());
        case 1:
            return send_boxes("alignboxes_specific",
                              {name, symbol_atom(one_of("align_left", "align_middle"))},
                              some_boxes());
        case 2:
            return send_boxes(
                "distribute",
                {name, symbol_atom(one_of("distribute_horizontally", "distribute_vertically"))},
                some_boxes());
        case 3:
            return send_boxes("fixwidth", {name}, some_boxes());
        default:
            const std::vector<atom> boxes = some_boxes();
            jpatchercontroller_alignconnections_imp(x, long(boxes.size()), boxes.data());
        }
    }
    void connect_boxes() {
        _jbox *const from = (_jbox*)any_box().value.as_obj, *const to =
                                                                (_jbox*)any_box().value.as_obj;
        // Both ends may turn out to be the same box, or one may have no outlet or inlet. Then
        // nothing is connected, and the edit has to leave no trace.
        if (const long outlets = jbox_numoutlets(from), inlets = jbox_numinlets(to);
            outlets && inlets && from != to)
            jpatchercontroller_connectobjects(x, from, below(outlets), to, below(inlets), nullptr);
        posted();
    }
    void change_lines() {
        const std::vector<atom> lines = some_lines();
        const long count = long(lines.size());
        if (!count)
            return;
        // Moving or removing a segment concerns a single cord, so these cases use the first of the
        // chosen ones, while the others get the whole list.
        auto* const line = (_jpatchline*)lines[0].value.as_obj;
        const atom hidden = long_atom(below(2));
        // Red is one of 0, 0.25, 0.5, 0.75 and 1, so a cord is now and then given the colour it
        // already has.
        const _jrgba color{double(below(5)) / 4, 0, 0, 1};
        switch (below(7)) {
        case 0:
            jpatchercontroller_removelines(x, count, lines.data());
            break;
        case 1:
            send("alignlines", lines);
            break;
        case 2:
            jpatchercontroller_movelines(x, 1, count, lines.data(), place(), place());
            break;
        case 3:
            jpatchercontroller_movesegment(x, line, 1, 0, place(), place());
            break;
        case 4:
            jpatchercontroller_removesegment(x, line, 0);
            break;
        case 5:
            jpatchercontroller_setattr(x, count, lines.data(), "hidden"_sym, -1, 1, &hidden);
            break;
        default:
            jpatchercontroller_setcolorattr(x, count, lines.data(), "patchlinecolor"_sym, -1,
                                            &color);
        }
    }
    // Makes one to three boxes in a single call, which is to become a single step.
    void make_boxes() {
        std::vector<atom> records;
        for (long n = 1 + below(3); n--;)
            records.push_back(object_atom(parse(box_record().c_str())));
        const long bits = chance(50) ? NEWOBJECTS_TOFRONT : 0;
        jpatchercontroller_newobjects(x, bits, long(records.size()), records.data());
        // The records still belong to this method after the call, so they are freed here.
        for (const atom& record : records)
            object_free(record.value.as_obj);
        posted();
    }
    void remove_boxes() {
        const std::vector<atom> boxes = some_boxes();
        // At least four boxes stay: five of nine may go, but five of eight may not. This keeps the
        // patcher from running empty through removal alone.
        if (jpatcher_boxlist(p)->count > long(boxes.size()) + 3)
            jpatchercontroller_removeobjects(x, long(boxes.size()), boxes.data());
    }
    void type() {
        // A box without a text field cannot be typed into. The edit then does nothing, and its
        // caller checks that no change was made without a step.
        auto* const box = (_jbox*)any_box().value.as_obj;
        if (!box->textfield)
            return;
        jpatchercontroller_beginentertext(x, box);
        jpatchercontroller_entertext(
            x, box, below(2), one_of("t b b i", "int 9", "p bridge", "bag", "gone for good"));
        posted();
    }
    // Puts one new box in the place of up to five old ones. The record needs a list named "boxes"
    // around it, and it is freed here after the call.
    void replace() {
        const std::vector<atom> boxes = some_boxes();
        _dictionary* const d = parse(("{\"boxes\": [" + box_record() + "]}").c_str());
        jpatchercontroller_begintransaction(x, "replace");
        jpatchercontroller_replaceboxes(x, d, long(boxes.size()), boxes.data(), 0);
        jpatchercontroller_endtransaction(x);
        object_free(d);
        posted();
    }
    void set_attribute() {
        const std::vector<atom> boxes = some_boxes();
        const long count = long(boxes.size());
        // Often one that a box has, as that one may begin to look as if it followed.
        const atom size = float_atom(chance(50) ? jbox_get_fontsize(any_box().value.as_obj)
                                                : double(8 + below(20))),
                   number = long_atom(below(2));
        const atom name = symbol_atom(one_of("osc", "lfo", "amp"));
        const _jrgba color{double(below(5)) / 4, 0, 0, 1};
        switch (below(6)) {
        case 0:
            jpatchercontroller_setattr(x, count, boxes.data(), "fontsize"_sym, -1, 1, &size);
            break;
        case 1:
            // The name goes to the first box alone, while the other attributes go to all that were
            // chosen.
            jpatchercontroller_setattr(x, 1, boxes.data(), "varname"_sym, -1, 1, &name);
            break;
        case 2:
            jpatchercontroller_setcolorattr(x, count, boxes.data(), "color"_sym, -1, &color);
            break;
        case 3:
            // These three belong to the patcher itself, so no box is passed along.
            jpatchercontroller_setpatcherattr(x, "title"_sym, 1, &name);
            jpatchercontroller_setpatcherattr(x, "fontsize"_sym, 1, &size);
            jpatchercontroller_setpatcherattr(x, gensym(one_of("fontface", "textjustification")), 1,
                                              &number);
            break;
        case 4:
            jpatchercontroller_setdefaults(x, count, boxes.data(), number.value.as_long);
            break;
        default:
            jpatchercontroller_setattr(x, count, boxes.data(), "hint"_sym, -1, 1, &name);
        }
    }
    // Changes the first bpatcher among the chosen boxes and then stops. If there is none among
    // them, the edit does nothing.
    void show_another() {
        for (const atom& each : shows_another ? some_boxes() : std::vector<atom>()) {
            if (object_classname(each.value.as_obj) != "bpatcher"_sym)
                continue;
            const bool embedded = object_attr_getlong(each.value.as_obj, "embed"_sym);
            // SetUp writes no "gone.zubpat", so with that name the box refers to a file that
            // cannot be found. A box that is embedded is never given it and gets a second chance
            // of the wide file instead.
            const atom name = symbol_atom(
                one_of("wide.zubpat", "narrow.zubpat", embedded ? "wide.zubpat" : "gone.zubpat"));
            const atom embed = long_atom(below(2));
            if (chance(50))
                jpatchercontroller_setattr(x, 1, &each, "name"_sym, -1, 1, &name);
            else
                jpatchercontroller_setattr(x, 1, &each, "embed"_sym, -1, 1, &embed);
            return;
        }
    }
    // Some of these messages change nothing, as when a box that is visible is told to show. Such a
    // call may record a step or not, but without one the text must stay the same.
    void switch_boxes() {
        send(one_of("hide", "show", "ignoreclick", "respondtoclick", "addtopresentation",
                    "removefrompresentation", "includebg", "excludebg"),
             some_boxes());
    }
    void restack() {
        send(one_of("bringtofront", "sendtoback", "bringforward", "sendbackward"), some_boxes());
    }
    void regroup() {
        send(one_of("boxgroup_create", "boxgroup_delete", "boxgroup_append", "boxgroup_remove"),
             some_boxes());
    }
    void copy() {
        // Above a limit of 60 nothing is copied, so copies alone cannot let the patcher, and the
        // text that is compared after each step, grow without end. At 59 boxes five more may still
        // come.
        const std::vector<atom> boxes = some_boxes();
        if (jpatcher_boxlist(p)->count < 60)
            jpatchercontroller_duplicateboxes(x, long(boxes.size()), boxes.data());
        posted();
    }

    // The transaction makes one step of the two commands. Callers count on an edit to add one step
    // at most, and undo has to bring back the boxes that were cut and take away those that were
    // pasted at once.
    void cut_and_paste() {
        const std::vector<atom> boxes = some_boxes();
        jpatchercontroller_begintransaction(x, "cut and paste");
        send("cut", boxes);
        jpatchercontroller_paste(x);
        jpatchercontroller_endtransaction(x);
        posted();
    }

    void pack() {
        if (packs)
            send("encapsulate", some_boxes());
    }
    // Unpacks the first of the chosen boxes that can be unpacked and stops there, so the edit
    // stays a single step.
    void unpack() {
        for (const atom& each : packs ? some_boxes() : std::vector<atom>())
            if (jpatchercontroller_candeencapsulate(x, each.value.as_obj)) {
                send("deencapsulate", {each});
                return;
            }
    }

    // --- What has to be the same again

    static void erase_each(std::string& text, const std::string& from, const std::string& to) {
        // Cuts out everything from each start mark up to and including the next end mark: with the
        // marks for the index, "index":3,"x":1 becomes "x":1. An end mark has to follow each start
        // mark, because the search goes on from behind it.
        std::string rest;
        size_t last = 0;
        for (size_t at; (at = text.find(from, last)) != text.npos;) {
            rest.append(text, last, at - last);
            last = text.find(to, at) + to.size();
        }
        text = rest.append(text, last);
    }

    // Boxes and groups in their order; cords may come in any.
    std::string file() const {
        // Describes whichever patcher p points to at the moment, so look_at decides what a
        // comparison is about.
        _dictionary* const d = dictionary_new();
        jpatcher_appendtodictionary(p, d);
        // Cords that undo puts back may stand in another order than before. Sorting has to come
        // before the text is made, or such a difference would count as a change.
        jpatcher_sortdictionary(d);
        std::string text = ::json(d);
        // Inlets that lie at one place have no order.
        erase_each(text, "\"index\":", ",");
        // What comes out of an inlet's box is what goes in first, so it depends on the cords'
        // order.
        erase_each(text, "\"outlettype\":", "]");
        object_free(d);
        return text;
    }
    // From where two texts differ.
    static std::string difference(const std::string& a, const std::string& b) {
        // The search ends with the shorter text. If "ab" is compared with "abcd", the difference
        // is at 2, where the first one ends.
        const size_t at =
            std::mismatch(a.begin(), a.begin() + std::min(a.size(), b.size()), b.begin()).first -
            a.begin();
        // Shows up to 200 characters before the difference and as many behind it: for one at 1000,
        // those from 800 to 1199. The start never lies beyond the end of either text, as substr
        // requires.
        const size_t from = at > 200 ? at - 200 : 0;
        return "\n  was: " + a.substr(from, 400) + "\n  now: " + b.substr(from, 400);
    }

    // What undo or redo ran: "setboxrect patching_rect 1 obj-3 10 20 60 20; ...".
    static std::string messages(const _linklist* list) {
        std::string text;
        for (const linklistelem* e = list->head; e; e = e->next) {
            const auto* const each = (const invocation*)e->thing;
            text += std::string("; ") + each->message->name;
            for (long i = 0; i < each->count; ++i) {
                symbol* id = nullptr;
                // Atoms without an object are written as they are. Of a record only the id is
                // written; one without an id is written in full if it is a cord or has a "box1"
                // entry, and as {} otherwise, so that a failure stays readable.
                void* const object = atom_getobj(each->atoms + i);
                if (!object)
                    text += std::string(" ") + atom_string(each->atoms + i);
                else if (!atomisdictionary(each->atoms + i))
                    text += " \"...\""; // what was typed
                else if (dictionary_getsym((_dictionary*)object, "id"_sym, &id))
                    text += dictionary_hasentry((_dictionary*)object, "box1"_sym) ||
                                    dictionary_hasentry((_dictionary*)object, "patchline"_sym)
                                ? " " + ::json((_dictionary*)object)
                                : " {}";
                else
                    text += std::string(" ") + id->name;
            }
        }
        return "\n  ran" + text;
    }

    // The index is the number of steps that are done. After five steps and two undos it is 3:
    // files[3] is what the patcher must look like now, while files[4] and files[5] wait for redo.
    // The list of names below always has the same length.
    std::vector<std::string> files; // behind each step, the first one before all
    std::vector<std::string> made;  // what each step did
    std::string doing;

    // Counts the steps on the undo stack of the controller in x. A step that joins the one before
    // it does not raise this.
    long done() const { return x->undo->undostack->count; }

    void one_edit() {
        // Most edits start by picking a box, so a patcher that has run empty is given new ones
        // first. Inside a transaction this is checked again before each edit.
        if (!jpatcher_boxlist(p)->count)
            return make_boxes();
        const auto& each = kinds[below(kind_count)];
        doing += std::string(" ") + each.name;
        (this->*each.run)();
    }
    // The further explanation comes as a function, so the lists of messages are put together only
    // when a comparison fails.
    bool expect_file(
        const std::string& wanted, const std::string& when,
        const std::function<std::string()>& more = [] { return std::string(); }) {
        const std::string now = file();
        if (now == wanted)
            return true;
        // This reports the failure but does not leave the test, so the result has to be passed on
        // for the loops to stop.
        ADD_FAILURE() << when << difference(wanted, now) << more();
        return false;
    }
    bool go_back() {
        // Taken before the undo, which lowers the count. An undo that had nothing to do returns
        // nonzero and counts as good, so callers may ask for more steps than there are.
        const long from = done();
        return jpatchercontroller_undo(x) ||
               expect_file(files[from - 1], "undoing" + made[from], [this] {
                   // The step that was just undone now lies on top of the redo stack, and its undo
                   // list is what ran.
                   return messages(((undoable_command*)x->undo->redostack->head->thing)->undo_list);
               });
    }
    bool go_forward() {
        // The redo runs before the other side is looked at, so the count already includes the step
        // that was redone and leads to the text behind it.
        return jpatchercontroller_redo(x) ||
               expect_file(files[done()], "redoing" + made[done()],
                           [this] { return messages(top()->do_list); });
    }
    bool edit_once() {
        // The serial number tells whether something was recorded. The depth of the stack would
        // not, as it stays the same when a step joins the last one.
        const long before = jpatchercontroller_topserialnumber(x);
        const std::string old = files[done()];
        doing.clear();
        if (chance(80))
            x->endtime = -1000; // else the step may join the last one
        // Has to be read before the edit, which may set the time anew.
        const bool joins = x->endtime > 0;
        if (chance(60)) {
            one_edit();
        } else {
            // Takes none to seven edits together. With none of them, the transaction is one more
            // case in which nothing should have changed.
            jpatchercontroller_begintransaction(x, "several");
            for (long n = below(8); n--;)
                one_edit();
            // Only a step that cannot join the last one is cancelled, so the text to come back to
            // is the one from just before it.
            if (!joins && chance(15)) {
                jpatchercontroller_canceltransaction(x, 1);
                return expect_file(old, "cancelling" + doing);
            }
            jpatchercontroller_endtransaction(x);
        }
        // An edit that recorded no step must not have changed the file either, or undo could never
        // take the change back.
        if (jpatchercontroller_topserialnumber(x) == before)
            return expect_file(old, "recorded nothing of" + doing);
        const long now = done();
        // If the step joined the last one, the depth is as before and the names of both are kept
        // together. Otherwise the entry starts afresh.
        const std::string joined = now < long(made.size()) && joins ? made[now] + " +" : "";
        // Cuts off the texts that could be redone until now, as a new step ends them, and the text
        // of a step that was joined. The new text then lands at the index that equals the depth,
        // which works as long as an edit adds one step at most.
        files.resize(now);
        made.resize(now);
        files.push_back(file());
        made.push_back(joined + doing);
        return true;
    }
    // Of a hundred rounds about 85 edit, 9 undo and 6 redo, the last two by none to nine steps. At
    // the end everything is undone to the very first text and redone to the last.
    bool run(long count) {
        files = {file()};
        made = {""};
        for (long i = 0; i < count; ++i) {
            bool good = true;
            if (chance(85))
                good = edit_once();
            else if (chance(60))
                for (long n = below(10); good && n--;)
                    good = go_back();
            else
                for (long n = below(10); good && n--;)
                    good = go_forward();
            // Equal texts do not prove that the patcher fits together inside, so this check runs
            // after each round, and also after a failed comparison.
            const std::string wrong = patcher_check(p);
            EXPECT_EQ(wrong, "") << "after " << made.back();
            if (!good || !wrong.empty())
                return false;
        }
        while (done())
            if (!go_back())
                return false;
        // There may be fewer steps to redo than texts, as after a cancelled transaction. A redo
        // without anything left counts as good, so the extra rounds do no harm.
        for (size_t i = 1; i < files.size(); ++i)
            if (!go_forward())
                return false;
        return true;
    }

private:
    static const long kind_count;
};

const RandomEdits::kind RandomEdits::kinds[] = {
    {"move", &RandomEdits::move},           {"scale", &RandomEdits::scale},
    {"line up", &RandomEdits::line_up},     {"connect", &RandomEdits::connect_boxes},
    {"cords", &RandomEdits::change_lines},  {"make", &RandomEdits::make_boxes},
    {"remove", &RandomEdits::remove_boxes}, {"type", &RandomEdits::type},
    {"replace", &RandomEdits::replace},     {"attribute", &RandomEdits::set_attribute},
    {"switch", &RandomEdits::switch_boxes}, {"restack", &RandomEdits::restack},
    {"group", &RandomEdits::regroup},       {"copy", &RandomEdits::copy},
    {"cut", &RandomEdits::cut_and_paste},   {"show another", &RandomEdits::show_another},
    {"pack", &RandomEdits::pack},           {"unpack", &RandomEdits::unpack},
};
// Has to stand behind the table, since the length of the array is known only from its entries.
const long RandomEdits::kind_count = std::size(kinds);

// A variable that is not set gives the default. Text that does not start with a number gives 0, as
// atol does.
static long setting(const char* name, long otherwise) {
    const char* const text = getenv(name);
    return text ? atol(text) : otherwise;
}

// Prints the seed even when it was given, so the output of each run holds what is needed to repeat
// it.
static unsigned long new_seed() {
    const auto seed = (unsigned long)setting("EDITS_SEED", long(std::random_device()()));
    std::cout << "EDITS_SEED=" << seed << "\n";
    return seed;
}

TEST_F(RandomEdits, AreUndoneAndRedoneWithoutLoss) {
    random.seed(new_seed());
    EXPECT_TRUE(run(setting("EDITS_COUNT", 1000)));
}

TEST_F(RandomEdits, AreUndoneInASubpatcherToo) {
    random.seed(new_seed());
    // The patcher and its controller are exchanged together: the text is read from the one and the
    // steps are undone in the other. It also needs a view of its own, as SetUp opened just the
    // outer one.
    p = (_jpatcher*)jbox_get_object(box("b"));
    x = (jpatchercontroller*)jpatcher_get_controller(p);
    show(p);
    jpatcher_update_boxes_before_vis(p);
    EXPECT_TRUE(run(setting("EDITS_COUNT", 300)));
}

// One step shows two files in an embedded box, one after the other.
TEST_F(RandomEdits, EndWithTheLastOfTwoFilesInABox) {
    _dictionary* const d = parse(R"({"zubclass": "bpatcher", "id": "shown", "embed": 1,
        "name": "wide.zubpat"})");
    jpatchercontroller_createobject(x, d, 0);
    object_free(d);
    const atom shown_box = symbol_atom("shown");
    jpatchercontroller_begintransaction(x, "several");
    // The box already shows the wide file, so the first change names the same file again. Undo of
    // the whole step must lead back to the wide one and redo to the narrow one.
    for (const char* name : {"wide.zubpat", "narrow.zubpat"}) {
        const atom file = symbol_atom(name);
        jpatchercontroller_setattr(x, 1, &shown_box, "name"_sym, -1, 1, &file);
        jpatchercontroller_connectobjects(x, box("a"), 0, box("c"), *name == 'n', nullptr);
    }
    jpatchercontroller_endtransaction(x);
    // This inlet is made through the inner patcher's own controller, so the document's undo stack
    // knows nothing of it. It must still be there after the step around it was undone and redone.
    _dictionary* const more = parse(R"({"zubclass": "inlet", "id": "more"})");
    jpatchercontroller_createobject(
        ((_jpatcher*)jpatcher_subpatcherfrombox_withindex(box("shown"), 0))->controller, more, 0);
    object_free(more);
    for (int i = 0; i < 3; ++i) {
        // The narrow file brings one inlet and one outlet, and the inlet that was added makes two.
        // After undo the two outlets of the wide file show that it is back. Three rounds make sure
        // that nothing is lost by repeating it.
        EXPECT_EQ(jbox_numinlets(box("shown")), 2);
        EXPECT_EQ(jbox_numoutlets(box("shown")), 1);
        jpatchercontroller_undo(x);
        EXPECT_EQ(jbox_numoutlets(box("shown")), 2);
        jpatchercontroller_redo(x);
    }
}

// An embedded patcher gives way to a file, and comes back.
TEST_F(RandomEdits, AreUndoneInAnEmbeddedPatcherThatCameBack) {
    _dictionary* const d = parse(R"({"zubclass": "bpatcher", "id": "shown", "embed": 1,
        "name": "wide.zubpat"})");
    jpatchercontroller_createobject(x, d, 0);
    object_free(d);
    // The box may hold another patcher after each step, so it is asked anew each time instead of
    // keeping a pointer.
    const auto inner = [this] {
        return (_jpatcher*)jpatcher_subpatcherfrombox_withindex(box("shown"), 0);
    };
    const long before = jpatcher_boxlist(inner())->count;
    _dictionary* const more = parse(R"({"zubclass": "textbox", "id": "more"})");
    jpatchercontroller_createobject(inner()->controller, more, 0);
    object_free(more);
    const atom shown_box = symbol_atom("shown");
    // Takes the embedded patcher away in two manners: by no longer embedding, and by naming
    // another file.
    for (const auto& [name, value] :
         {std::pair("embed", long_atom(0)), {"name", symbol_atom("narrow.zubpat")}}) {
        jpatchercontroller_setattr(x, 1, &shown_box, gensym(name), -1, 1, &value);
        // Once the outer step is undone, the embedded patcher must be back together with its own
        // undo stack: undoing there removes the added box, and redoing brings it back before the
        // outer step is done again.
        for (int turns = 2; turns--;) {
            EXPECT_EQ(jpatchercontroller_undo(x), 0) << name;
            EXPECT_TRUE(object_attr_getlong(box("shown"), "embed"_sym));
            EXPECT_EQ(jpatchercontroller_undo(inner()->controller), 0) << name;
            EXPECT_EQ(jpatcher_boxlist(inner())->count, before) << name;
            EXPECT_EQ(jpatchercontroller_redo(inner()->controller), 0) << name;
            EXPECT_EQ(jpatchercontroller_redo(x), 0) << name;
        }
        // Leaves the embedded patcher in its box, with the added box, as the next attribute starts
        // from there.
        EXPECT_EQ(jpatchercontroller_undo(x), 0) << name;
    }
}

// --- In a patcher and its parts by turns

class NestedEdits : public RandomEdits {
protected:
    // Keeps the outermost patcher, because p and x are moved to inner ones from now on.
    void SetUp() override {
        RandomEdits::SetUp();
        document = p;
    }
    void TearDown() override {
        // The teardown of the base class works on p, which may still point to an inner patcher.
        look_at(document);
        RandomEdits::TearDown();
    }
    // Moves the patcher and its controller together. Code that changed only one of them would
    // compare one patcher and undo in another.
    void look_at(_jpatcher* patcher) {
        p = patcher;
        x = (jpatchercontroller*)jpatcher_get_controller(p);
    }
    void open() { // edits see what lies in groups
        if (jpatcher_get_firstview(p))
            return;
        show(p);
        jpatcher_update_boxes_before_vis(p);
    }
    void look_anywhere() {
        // Starts at the document and goes one level deeper with a chance of 30 percent each time,
        // so two levels down is reached in fewer than one case in ten.
        look_at(document);
        while (chance(30)) {
            _jpatcher* const inner =
                jpatcher_subpatcherfrombox_withindex(any_box().value.as_obj, 0);
            // An inner patcher needs at least one box, since the next round picks one from it.
            // When the chosen box leads nowhere, the patcher that was reached so far is used.
            if (!inner || !jpatcher_boxlist(inner) || jpatcher_boxlist(inner)->count < 1 ||
                jpatcher_folder(inner)) // a document of its own
                return;
            look_at(inner);
        }
    }
    // The ids of the boxes around the patcher.
    std::string where() const {
        // Climbs from p to the document and puts each id in front, so a patcher in box z inside
        // box b gives " b z". The document itself gives an empty text.
        std::string ids;
        for (void* each = p; _jbox* const box = (_jbox*)jpatcher_get_box(each); each = box->patcher)
            ids = std::string(" ") + box->id->name + ids;
        return ids;
    }
    // The document's.
    std::string whole_file() {
        // Remembered and restored below, so callers can compare the whole document in the middle
        // of their work on an inner patcher.
        _jpatcher* const shown = p;
        look_at(document);
        std::string text = file();
        erase_each(text, "\"visible\":1", ","); // which parts are open is no edit
        if (!sizes)
            for (const char* const each : {"\"patching_rect\":", "\"presentation_rect\":"})
                erase_each(text, each, "]");
        look_at(shown);
        return text;
    }
    // Compares the whole document even when the step was made in an inner patcher, so a change in
    // a wrong place is noticed too. The number of steps affects only what a failure prints.
    bool expect_whole(const std::string& wanted, const std::string& when, long steps = 1) {
        const std::string now = whole_file();
        if (now == wanted)
            return true;
        ADD_FAILURE() << when << " in" << where() << difference(wanted, now) << ran(steps);
        return false;
    }
    // The last steps that were done, or undone.
    std::string ran(long steps) const {
        std::string all;
        // Looks at both stacks from the top, since the steps in question lie on the one or the
        // other, depending on which way they went last.
        for (const _linklist* stack : {x->undo->undostack, x->undo->redostack}) {
            const linklistelem* e = stack->head;
            for (long i = 0; i < steps && e; ++i, e = e->next)
                all += messages(((undoable_command*)e->thing)->do_list) + " | " +
                       messages(((undoable_command*)e->thing)->undo_list);
            all += "\n or";
        }
        return all;
    }
    // Edits that were made around a part or in it meanwhile stay.
    bool there_and_back(bool undo) {
        const std::string before = whole_file();
        // Tries one to four steps and counts those that worked. The one that found nothing to do
        // is left out, so the way back has exactly as many steps as the way there.
        long steps = 1 + below(4), gone = 0;
        for (; steps--; ++gone)
            if (undo ? jpatchercontroller_undo(x) : jpatchercontroller_redo(x))
                break;
        for (long n = gone; n--;)
            undo ? jpatchercontroller_redo(x) : jpatchercontroller_undo(x);
        // Without a step there is nothing to compare.
        return !gone || expect_whole(before,
                                     std::to_string(gone) +
                                         (undo ? " undone and redone" : " redone and undone"),
                                     gone);
    }
    bool edit_and_undo() {
        const long before = jpatchercontroller_topserialnumber(x);
        const std::string old = whole_file();
        doing.clear();
        // The step must not join an earlier one, because a single undo has to lead exactly to the
        // text taken above.
        x->endtime = -1000;
        one_edit();
        // The edit may have done nothing, and then an undo would take back an older step.
        if (jpatchercontroller_topserialnumber(x) == before)
            return expect_whole(old, "recorded nothing of" + doing);
        const std::string now = whole_file();
        jpatchercontroller_undo(x);
        if (!expect_whole(old, "undoing" + doing))
            return false;
        jpatchercontroller_redo(x);
        return expect_whole(now, "redoing" + doing);
    }

    // After each edit. Writes down what was done, and in which patcher.
    bool is_whole(const std::string& there) {
        posted();
        // From here on p is the document. The place of the edit therefore comes as an argument
        // that was worked out before.
        look_at(document);
        const std::string wrong = patcher_check(p);
        EXPECT_EQ(wrong, "");
        last += "\n" + there + ":" + doing;
        // Keeps the last 2000 characters, enough to see what led to a failure in a long run.
        last.erase(0, last.size() > 2000 ? last.size() - 2000 : 0);
        return wrong.empty();
    }

    _jpatcher* document = nullptr;
    bool sizes = true; // and places count
    std::string last;  // what was done last
};

TEST_F(NestedEdits, AreUndoneAroundEachOther) {
    random.seed(new_seed());
    for (long i = setting("EDITS_COUNT", 600); i--;) {
        look_anywhere();
        open();
        const std::string there = where();
        bool good = true;
        if (chance(60))
            good = edit_and_undo();
        else if (chance(70))
            good = there_and_back(chance(50));
        else
            for (long n = below(4), undo = below(2); n--;)
                undo ? jpatchercontroller_undo(x) : jpatchercontroller_redo(x);
        // The check stands first so that it always runs and writes down the edit, even when the
        // comparison has already failed.
        ASSERT_TRUE(is_whole(there) && good) << last;
    }
}

// --- In two windows, of which each has its own undo

class EditsInTwoWindows : public NestedEdits {
protected:
    void SetUp() override {
        NestedEdits::SetUp();
        sizes = false; // texts may fit only once they are seen
    }
    // Any subpatcher of the document is the second one.
    void choose() {
        // Collects the patchers in the document's boxes, without those that have a folder and so
        // are documents of their own.
        look_at(document);
        std::vector<_jbox*> all;
        for (const linklistelem* e = jpatcher_boxlist(p)->head; e; e = e->next)
            if (jpatcher_is_patcher(jbox_get_object(e->thing)) &&
                !jpatcher_folder((_jpatcher*)jbox_get_object(e->thing)))
                all.push_back((_jbox*)e->thing);
        holder = nullptr;
        if (all.empty())
            return;
        _jbox* const chosen = all[(size_t)below((long)all.size())];
        holder = chosen->id;
        // The id of the box is not enough to know the part again, as the box may come to hold
        // another patcher. The tag is new for each choice and sits on the patcher itself.
        tag = gensym(("part " + std::to_string(++parts)).c_str());
        object_attr_setsym(jbox_get_object(chosen), "tags"_sym, tag);
        look_at(part());
        open(); // its boxes fit their texts from then on
    }
    // Null while its box is gone, or holds another one.
    _jpatcher* part() const {
        _jbox* const box = jpatcher_getboxfromid(document, holder);
        auto* const inner =
            box ? (_jpatcher*)jpatcher_subpatcherfrombox_withindex(box, 0) : nullptr;
        return inner && object_attr_getsym(inner, "tags"_sym) == tag ? inner : nullptr;
    }
    symbol *holder = nullptr, *tag = nullptr;
    int parts = 0;
    static const undomanager* undo_of(const _jpatcher* patcher) {
        return ((const jpatchercontroller*)patcher->controller)->undo;
    }
    // Asks for the part anew, since the edit before may have removed it. While it is there, each
    // side gets about half of the edits.
    void edit() {
        _jpatcher* const inner = part();
        look_at(inner && chance(50) ? inner : document);
        open();
        doing.clear();
        x->endtime = -1000;
        one_edit();
        // The place is worked out before the call moves p back to the document. A fault is
        // reported inside, so the result is not needed here.
        is_whole(where());
    }
    // Packing and unpacking take the part's boxes along as they are then, and its steps may go.
    static bool moves_boxes(const _linklist* steps) {
        const symbol* const kind =
            steps->head ? ((const undoable_command*)steps->head->thing)->kind : nullptr;
        return kind == "encapsulate"_sym || kind == "deencapsulate"_sym;
    }
    // Goes on where chance leads, until both have as many steps as at first, or all. False when the
    // document has put something else in the part's place before: what the steps that are left
    // would change outside stays as it is.
    bool walk(bool undo, const long (&least)[2]) {
        // Each round lists the sides that still have steps to go and moves one of them by a single
        // step, so the steps of both are mixed at random.
        for (bool whole = true;;) {
            std::vector<_jpatcher*> left;
            const auto add = [&](_jpatcher* patcher, long steps) {
                // Undo stops at the depth that was noted before the edits, so older steps stay.
                // Redo goes on until nothing is left, and the depth is not used.
                if (patcher && (undo ? undo_of(patcher)->undostack->count > steps
                                     : undo_of(patcher)->redostack->count > 0))
                    left.push_back(patcher);
            };
            // The part comes first: if it still has steps and the document's next one packs or
            // unpacks, the document has to wait, since that step takes the boxes along as they
            // are.
            add(part(), least[1]);
            if (left.empty() ||
                !moves_boxes(undo ? undo_of(document)->undostack : undo_of(document)->redostack))
                add(document, least[0]);
            if (left.empty())
                return whole;
            // Holds on redo while both sides have steps left. If the document's step then makes
            // the part disappear, what was left in it can no longer be redone, and the walk counts
            // as not whole.
            const bool waits = !undo && left.size() > 1;
            look_at(left[(size_t)below((long)left.size())]);
            // Names and place have to be read before the step, which changes what lies on top and
            // may take the part out of the document.
            doing = (undo ? " undo " : " redo ") +
                    std::string(undo ? jpatchercontroller_topundoname(x)
                                     : jpatchercontroller_topredoname(x));
            const std::string there = where();
            undo ? jpatchercontroller_undo(x) : jpatchercontroller_redo(x);
            whole = whole && !(waits && !part());
            is_whole(there);
        }
    }
};

TEST_F(EditsInTwoWindows, AreUndoneAndRedoneInAnyOrder) {
    random.seed(new_seed());
    // Counts single edits, of which a round makes one to six, so the number may fall below zero.
    for (long i = setting("EDITS_COUNT", 300); i > 0;) {
        choose();
        const std::string before = whole_file();
        const _jpatcher* const inner = part();
        // The depths from before the edits are the marks to which both sides are undone. Without a
        // part its mark is 0 and is not used.
        const long least[] = {undo_of(document)->undostack->count,
                              inner ? undo_of(inner)->undostack->count : 0};
        last.clear();
        for (long n = 1 + below(6); n--; --i)
            edit();
        const std::string after = whole_file();
        for (int turns = 2; turns--;) {
            // Both walks are made twice, each time in another random order, and the same two texts
            // have to come out. Only the redo can end without being whole, and then its text is
            // not compared.
            walk(true, least);
            ASSERT_TRUE(expect_whole(before, "undone", 0)) << last;
            ASSERT_TRUE(!walk(false, least) || expect_whole(after, "redone", 0)) << last;
        }
    }
}

// --- With messages in between, which are no edits: what they change stays, whatever is undone and
// done again around it, and goes and comes with its boxes.

class ToldEdits : public NestedEdits {
protected:
    void SetUp() override {
        NestedEdits::SetUp();
        itm_initclass();
        load_shippedboxes();
    }
    // Six times out of ten makes a box that can keep something a message sends to it, so that
    // there is something for undo to lose.
    std::string box_record() override {
        if (chance(40))
            return NestedEdits::box_record();
        const std::string kind = one_of(
            R"("zubclass": "slider")", R"("zubclass": "toggle")", R"("zubclass": "number")",
            R"("zubclass": "newobj", "text": "coll")", R"("zubclass": "newobj", "text": "int 3")",
            R"("zubclass": "newobj", "text": "metro 500")");
        return "{\"box\": {" + kind + R"(, "patching_rect": [)" + std::to_string(place()) + "," +
               std::to_string(place()) + ", 60, 20]}}";
    }
    // Changes a box without the controller, so no step is recorded. It may leave p at another
    // patcher, and callers that go on working have to return to theirs.
    void tell() {
        look_anywhere();
        if (!jpatcher_boxlist(p)->count)
            return;
        const std::string number = std::to_string(below(128));
        if (chance(30)) { // as a script does, and "attrui"
            auto* const box = (_jbox*)any_box().value.as_obj;
            const _jrgba color{double(below(128)) / 127, 1, 0, 1};
            if (chance(50))
                object_attr_setsym(box, "hint"_sym, gensym(("hint " + number).c_str()));
            else
                object_attr_setjrgba(box, "color"_sym, &color);
            doing += where() + " " + box->id->name + " looks like " + number;
            return;
        }
        // Not every box holds an object. Without one the name stays null, no case fits, and
        // nothing is sent or written down.
        void* const to = jbox_get_object(any_box().value.as_obj);
        symbol* const name = to ? object_classname(to) : nullptr;
        if (name == "coll"_sym)
            send_text(to, 0, "store " + number + " some " + number);
        else if (name == "metro"_sym || name == "toggle"_sym)
            send_text(to, 0, one_of("0", "1"));
        else if (name == "slider"_sym || name == "number"_sym || name == "int"_sym)
            send_text(to, 0, number);
        else
            return;
        doing += " " + where() + " " + name->name + " gets " + number;
    }
    // Writes one entry for each box that has something to tell, with the path of ids in front.
    // This covers what the file's text may not show, such as the number a slider holds.
    static void append_contents(_jpatcher* patcher, const std::string& path, std::string& all) {
        std::vector<std::string> found;
        for (const linklistelem* e = jpatcher_boxlist(patcher)->head; e; e = e->next) {
            auto* const box = (_jbox*)e->thing;
            void* const held = jbox_get_object(box);
            const std::string id = path + " " + box->id->name;
            if (void* const inner = jpatcher_subpatcherfrombox_withindex(box, 0)) {
                // The inner call fills a list of its own, so the reference to the new entry here
                // stays valid. A subpatcher with all that is in it remains one entry.
                append_contents((_jpatcher*)inner, id, found.emplace_back());
            } else if (held && zgetfn(held, "appendprogress"_sym)) {
                const Owned<_dictionary> d(new_record());
                object_method(held, "appendprogress"_sym, d.get());
                if (dictionary_hasentry(d.get(), "nexttime"_sym)) // the machine's time goes on
                    dictionary_appendsym(d.get(), "nexttime"_sym, "runs"_sym);
                found.push_back(id + " " + ::json(d.get()) + "\n");
            } else if (held == box && !box->textfield) {
                long count = 0;
                atom* value = nullptr;
                object_getvalueof(held, &count, &value);
                found.push_back(id + " " + (count ? atom_string(value) : "") + "\n");
                sysmem_freeptr(value);
            }
        }
        // The order of boxes may change without any change in what they hold, and the file's text
        // already covers it.
        std::sort(found.begin(), found.end());
        for (const std::string& each : found)
            all += each;
    }
    std::string state() {
        std::string all;
        append_contents(document, "", all);
        return all + whole_file();
    }
    bool expect_state(const std::string& wanted, const std::string& when, long steps) {
        const std::string now = state();
        if (now != wanted)
            ADD_FAILURE() << when << " in" << where() << difference(wanted, now) << ran(steps);
        return now == wanted;
    }
    // Here and there somebody sends something.
    bool go(bool undo) {
        // Counts the steps that worked, one to four at most. If there was none, the loop below is
        // skipped and the result is good.
        long steps = 1 + below(4), gone = 0;
        while (steps-- && !(undo ? jpatchercontroller_undo(x) : jpatchercontroller_redo(x)))
            ++gone;
        const std::string moved = std::to_string(gone) + (undo ? " undone" : " redone");
        _jpatcher* const here = p;
        // After three undos, the first turn redoes and undoes them, compares, and redoes them. The
        // second turn does the same from the other end, so both states are given messages and the
        // steps finish undone, as at first.
        for (int turns = 2; gone && turns--; undo = !undo) {
            for (long n = below(3); n--;)
                tell();
            // Messages may have gone to another patcher and moved p and x there.
            look_at(here);
            // Taken after the messages, so what they changed is part of what has to survive.
            const std::string before = state();
            // What was edited in a subpatcher since ends what can be redone beyond its unpacking.
            long there = 0;
            while (there < gone &&
                   !(undo ? jpatchercontroller_redo(x) : jpatchercontroller_undo(x)))
                ++there;
            for (long n = there; n--;)
                undo ? jpatchercontroller_undo(x) : jpatchercontroller_redo(x);
            if (!expect_state(before, moved + ", and there and back", gone))
                return false;
            // The next turn may cross no more steps than could be crossed here.
            gone = there;
            for (long n = gone; n--;)
                undo ? jpatchercontroller_redo(x) : jpatchercontroller_undo(x);
        }
        return true;
    }
};

TEST_F(ToldEdits, KeepWhatMessagesChange) {
    random.seed(new_seed());
    for (long i = setting("EDITS_COUNT", 600); i--;) {
        look_anywhere();
        open();
        const std::string there = where();
        doing.clear();
        x->endtime = -1000;
        bool good = true;
        if (chance(60))
            one_edit();
        else if (chance(50))
            tell();
        else
            good = go(chance(60));
        ASSERT_TRUE(is_whole(there) && good) << last;
    }
}

// --- After a crash

extern short g_editorlogs_folder;

// Edits a document and the patchers inside it, at random, while its log is written now and then.
class CrashedEdits : public NestedEdits, public TestFolder {
protected:
    void SetUp() override {
        NestedEdits::SetUp();
        shows_another = false; // cords find their ends anew when the file is read
        // Logs go into a folder of the test, where restored can read and copy them. The variable
        // is global, so TearDown sets it back.
        g_editorlogs_folder = id("logs");
    }
    void TearDown() override {
        NestedEdits::TearDown();
        g_editorlogs_folder = 0;
        writing_finish();
    }
    // What a box keeps changes without a step, as a list does that is typed into.
    void fill() {
        // The change goes straight to the box and not through the controller. As no step tells of
        // it, the box has to be reported as changed.
        if (!jpatcher_boxlist(p)->count)
            return;
        auto* const box = (_jbox*)any_box().value.as_obj;
        jbox_set_annotation(box, std::to_string(below(1000)).c_str());
        jbox_contentschanged(box);
        doing += " fill";
    }
    // The chances are tried one after another, so each applies to what is left: about 10 percent
    // fill, 1 percent just mark the patcher, 13 undo, 11 redo, 13 are transactions and the other
    // half are single edits.
    void edit_anywhere() {
        look_anywhere();
        doing = where() + ":";
        if (chance(70))
            x->endtime = -1000; // else the step may join the last one
        if (chance(10)) {
            fill();
        } else if (chance(1)) {
            jpatcher_set_dirty(p, 1); // nobody knows why
            doing += " something";
        } else if (chance(15)) {
            doing += " undo";
            for (long n = 1 + below(5); n--;)
                jpatchercontroller_undo(x);
        } else if (chance(15)) {
            doing += " redo";
            for (long n = 1 + below(5); n--;)
                jpatchercontroller_redo(x);
        } else if (chance(20)) {
            jpatchercontroller_begintransaction(x, "several");
            for (long n = below(5); n--;)
                one_edit();
            if (chance(20)) {
                jpatchercontroller_canceltransaction(x, 1);
                doing += " cancelled";
            } else {
                jpatchercontroller_endtransaction(x);
            }
        } else {
            one_edit();
        }
        // Saving, the log and the comparison of steps use p or x and expect the document there.
        look_at(document);
    }
    // Stays empty while the document has no log, which callers take as the sign that there is
    // none.
    std::string log() const {
        char name[512] = "";
        jpatchercontroller_getlogfilepath(x, nullptr, name);
        return name;
    }
    // As after a crash, from a copy of the log, while the document goes on.
    _jpatcher* restored() {
        const auto opened = [] {
            std::set<_jpatcher*> all;
            jpatcher_each([&](_jpatcher* each) { all.insert(each); });
            return all;
        };
        _dictionary* const data = dictionary_new();
        jpatcher_getzubworkspacedata(document, data);
        atom view = object_atom(parse(R"({"visible": 1})"));
        add_records(data, "views"_sym, 1, &view);
        if (!log().empty()) {
            // The restored patcher gets its own copy, so it does not share a log with the
            // document, which goes on writing to its own.
            write("logs/copy.log", read("logs/" + log()));
            dictionary_appendsym(data, "logfilename"_sym, "copy.log"_sym);
        }
        // Restoring does not return the patcher, so it is found by comparing the open ones before
        // and after. Those in boxes are skipped, as they come along with the document.
        const std::set<_jpatcher*> before = opened();
        posted();
        jpatcher_restorefromzubworkspace(data, 1);
        object_free(data);
        _jpatcher* found = nullptr;
        for (_jpatcher* const each : opened())
            if (!before.count(each) && !jpatcher_get_box(each))
                found = each;
        if (found)
            jpatcher_set_dontshowsubpatcher(found, 1);
        // Null when nothing was opened. Otherwise the caller has to free it.
        return found;
    }
    std::string file_of(_jpatcher* other) {
        // The methods that make the text look at the document, so another patcher takes its place
        // for a moment. Afterwards p and x are at the document again, wherever they were before.
        _jpatcher* const shown = std::exchange(document, other);
        std::string text = whole_file();
        look_at(document = shown);
        return text;
    }
    // Once its file is opened: corners that nearly lie in line are, and texts have their least
    // width.
    std::string reopened(_jpatcher* each) {
        // Writes the patcher as text, builds a new one from it and describes that one. Both sides
        // of a comparison go through this, so what opening a file evens out no longer counts.
        const Owned<_dictionary> d(dictionary_new());
        jpatcher_appendtodictionary(each, d.get());
        _jpatcher* const opened =
            new_patcher(::json(dictionary_in(d.get(), "patcher"_sym)).c_str());
        jpatcher_update_boxes_before_vis(opened);
        std::string text = file_of(opened);
        object_free(opened);
        return text;
    }
    // A text that was a little too wide for its box got room when the log was read. Undo of typing
    // leaves that to the text before, which may have fitted.
    static bool differ_in_room(const std::string& a, const std::string& b) {
        static const std::string key = "_rect\":[";
        size_t i = 0, j = 0;
        for (;;) {
            // If the key does not come again, find gives the largest number, and the minimum turns
            // it into the end of the text.
            const size_t next = std::min(a.find(key, i), a.size()),
                         other = std::min(b.find(key, j), b.size());
            // What lies between two rectangles has to be the same to the letter.
            if (a.compare(i, next - i, b, j, other - j))
                return false;
            if (next == a.size() || other == b.size())
                return next == a.size() && other == b.size();
            const char *one = a.c_str() + next + key.size(), *two = b.c_str() + other + key.size();
            for (int side = 0; side < 4; ++side, ++one, ++two) {
                char *end = nullptr, *otherend = nullptr;
                const double was = strtod(one, &end), now = strtod(two, &otherend);
                // The third number is the width, and only there may the second text have more, by
                // less than 1: 60 may become 60.5, but not 61 or 59.9. The order of the arguments
                // therefore matters.
                if (side == 2 ? now < was || now >= was + 1 : now != was)
                    return false;
                one = end;
                two = otherend;
            }
            i = size_t(one - a.c_str());
            j = size_t(two - b.c_str());
        }
    }
    bool expect_same(_jpatcher* back, const std::string& when) {
        // The plain comparison comes first, as it mostly spares building two more patchers.
        if (whole_file() == file_of(back))
            return true;
        const std::string lost = reopened(document), found = reopened(back);
        if (lost == found || differ_in_room(lost, found))
            return true;
        ADD_FAILURE() << when << difference(lost, found);
        return false;
    }
    // Undo goes back as far as to the last save, and leads to the same.
    bool expect_steps(_jpatcher* back) {
        void* const controller = jpatcher_get_controller(back);
        long known = 0;
        // Adds one for each step that came after the last save. Steps from before it are not
        // expected in the restored patcher.
        for (const linklistelem* e = x->undo->undostack->head; e; e = e->next)
            known += ((const undoable_command*)e->thing)->serialnumber >
                     ((const jpatchercontroller*)x)->patcher->savedserial;
        long gone = 0;
        bool good = true;
        // Goes back five steps at most, in both patchers side by side, and compares after each.
        for (; good && gone < std::min(known, 5L); ++gone) {
            EXPECT_EQ(jpatchercontroller_undo(x), 0);
            good = !jpatchercontroller_undo(controller) &&
                   expect_same(back, "undone " + std::to_string(gone + 1));
            EXPECT_TRUE(good) << "of " << known;
        }
        // The round that failed was counted too. Both are redone by the same number, so the
        // document goes on where it was.
        for (; gone--;) {
            jpatchercontroller_redo(x);
            jpatchercontroller_redo(controller);
        }
        return good && expect_same(back, "redone");
    }
};

TEST_F(CrashedEdits, ComeBackFromTheirLog) {
    random.seed(new_seed());
    for (long i = setting("EDITS_COUNT", 600); i--;) {
        edit_anywhere();
        // Keeps up to 2000 characters of the older edits and adds the new one.
        last = (last + "\n " + doing).substr(last.size() > 2000 ? last.size() - 2000 : 0);
        if (chance(2)) {
            ASSERT_EQ(jpatcher_saveto(document, nullptr, "song.zubpat", id(), 0), 0);
            // The history starts anew here, as what was done before the save is in the file.
            last = "saved";
        }
        if (chance(3) && jpatcher_folder(document)) {
            // The save has to fail while this object lives. The document then has to come back
            // from its earlier file and its log as if nobody had tried to save.
            const FullDisk full(1);
            ASSERT_NE(jpatcher_saveto(document, nullptr, "song.zubpat", id(), 0), 0);
            last += ", not saved";
        }
        static const bool each = getenv("EDITS_EACH"); // to find the edit
        // These are drawn even when every edit is to be looked at, so a seed leads to the same
        // edits with EDITS_EACH as without it. Otherwise the log is written after about 30 percent
        // of the edits and looked at after 9.
        const bool writes = !chance(70), looks = writes && !chance(70);
        if (!writes && !each)
            continue;
        editorlog_writeall();
        const bool logged = !log().empty(); // else undo may have made the same boxes anew
        // Without a log and without a file there is nothing to come back from.
        if ((!looks && !each) || !(logged || jpatcher_folder(document)))
            continue;
        _jpatcher* const back = restored();
        ASSERT_TRUE(back) << posted() << last;
        EXPECT_FALSE(jpatcher_filediffers(back)); // nobody else has changed it
        // A log may be left without edits, as it tells what scripts did, too.
        EXPECT_TRUE(jpatcher_getdirty(back) ? logged : !jpatcher_getdirty(document)) << last;
        // The steps are compared only if the patchers were the same to begin with, as every later
        // comparison would fail too.
        const bool good = expect_same(back, "restored") && expect_steps(back);
        posted();
        // The files are copied before the assertion leaves the test. EDITS_KEEP names the place
        // they go to.
        if (!good && getenv("EDITS_KEEP"))
            std::filesystem::copy(folder, getenv("EDITS_KEEP"),
                                  std::filesystem::copy_options::recursive);
        ASSERT_TRUE(good) << "after" << last;
        object_free(back);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

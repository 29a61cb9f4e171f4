// Copying, pasting, duplicating and what comes in from elsewhere.

#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/owned.h"
#include "patcher/boxes/boxpath.h"
#include "patcher/boxsets/boxgroups.h"
#include "patcher/editing/clipboard.h"
#include "patcher/editing/encapsulation.h"
#include "patcher/editing/newobjects.h"
#include "patcher/fields.h"
#include "patcher/functions.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/scripting/scripting.h"
#include "patcher/snapshots/snapshotlist.h"
#include "platform/desktop.h"
#include "tests/patcher/support/records.h"
#include "tests/patcher/support/shippedboxes.h"
#include "tests/patcher/support/steps.h"
#include "tests/support/keptdesktop.h"
#include "tests/support/objects.h"
#include "tests/support/texts.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/compression.h"
#include "zub/format.h"
#include "zub/itm.h"
#include "zub/jpatchercontroller.h"
#include "zub/linklist.h"
#include "zub/outlet.h"
#include "zub/path.h"
#include "zub/qelem.h"
#include "zub/style.h"
#include "zub/sysmem.h"
#include "zub/systemclip.h"

#include <cmath>
#include <cstring>

// Edits brings the patcher p, its controller x and helpers that make and find boxes by id. Copies
// go through the clipboard, which a test may also fill with text of its own, so each test first
// puts there what it pastes.
class Copying : public Edits {
protected:
    long copy(const Names& ids) { return call(jpatchercontroller_copyboxes, ids, 0L); }

    // Of the boxes above the first ones, the lowest first.
    static std::string places(const _jpatcher* patcher, long from = 0) {
        // Counts from down to zero before it adds anything, so with 3 the three lowest boxes are
        // left out. Pasted boxes lie above the others, and this singles them out.
        std::string text;
        for (const linklistelem* e = patcher->boxes->head; e; e = e->next)
            if (from-- <= 0) {
                const _rect& r = ((const _jbox*)e->thing)->patching_rect;
                text += (text.empty() ? "" : " ") + std::to_string(std::lround(r.x)) + "," +
                        std::to_string(std::lround(r.y));
            }
        return text;
    }

    // Tests put functions of their own into g_desktop and end without taking them out, so this has
    // to live as long as the fixture.
    const KeptDesktop desktop;
};

TEST_F(Copying, LandsFurtherAwayEachTime) {
    make({"a", "b"});
    connect(box("a"), 0, box("b"), 1);
    call(jpatchercontroller_jboxgroup_create, {"a", "b"});
    ASSERT_EQ(places(p), "10,40 0,0");
    EXPECT_EQ(copy({"a", "b"}), 0);
    _jpatcher* const other = new_patcher();
    // Each paste lies 15 further both ways than the one before: 10,40 becomes 25,55, then 40,70,
    // then 55,85.
    for (const char* expected : {"25,55 15,15", "40,70 30,30", "55,85 45,45"}) {
        expect_one_step([&] { EXPECT_EQ(jpatchercontroller_paste(x), 0); });
        EXPECT_EQ(places(p, linklist_getsize(p->boxes) - 2), expected);
    }
    EXPECT_EQ(linklist_getsize(p->lines), 4);
    EXPECT_TRUE(jboxgroup_boxisgrouped((_jbox*)p->boxes->tail->thing));
    // Another patcher counts by itself.
    jpatchercontroller_paste(other->controller);
    jpatchercontroller_paste(other->controller);
    EXPECT_EQ(places(other), "10,40 0,0 25,55 15,15");
}

TEST_F(Copying, TakesStylesAwayAgainThatCameAlong) {
    make({"a"});
    // Pasting and replacing both bring the style of the dictionary. The undo at the end of a round
    // leaves no warm behind, so the second round can't find that of the first.
    for (const bool replaces : {false, true}) {
        SCOPED_TRACE(replaces);
        _dictionary* const d = parse(R"({
            "styles": [{"name": "warm", "default": {"color": [1, 0, 0, 1]}}],
            "boxes": [{"box": {"zubclass": "newobj", "text": "int", "style": "warm"}}]})");
        expect_one_step([&] {
            const atom box = symbol_atom("a");
            replaces ? jpatchercontroller_replaceboxes(x, d, 1, &box, 0)
                     : jpatchercontroller_pastefromdictionary(x, d, 0);
        });
        EXPECT_TRUE(style_lookup(p, "warm"_sym));
        jpatchercontroller_undo(x);
        EXPECT_FALSE(style_lookup(p, "warm"_sym));
        object_free(d);
    }
}

TEST_F(Copying, LeavesStylesThatCameAlongToWhoeverUsesThem) {
    new_box(p, R"({"id": "s", "text": "p", "patcher": {
        "boxes": [{"box": {"zubclass": "newobj", "id": "a", "text": "int"}}]}})",
            "newobj");
    void* const inner = jpatcher_getboxfromid(jbox_get_object(box("s")), "a"_sym);
    ASSERT_TRUE(inner);
    _dictionary* const d = parse(R"({
        "styles": [{"name": "warm", "parentstyle": "base"}, {"name": "cold"},
                   {"name": "base", "default": {"accentcolor": [1, 0, 0, 1]}}],
        "boxes": [{"box": {"zubclass": "newobj", "text": "int", "style": "warm"}}]})");
    jpatchercontroller_pastefromdictionary(x, d, 0);
    object_free(d);
    object_attr_setsym(inner, "style"_sym, "warm"_sym);
    // Undo takes away the pasted box, but the one in the subpatcher has chosen warm since. So warm
    // has to stay, and base with it as its parent, while cold has no user and goes.
    jpatchercontroller_undo(x);
    EXPECT_TRUE(style_lookup(p, "warm"_sym));
    EXPECT_TRUE(style_lookup(p, "base"_sym));
    EXPECT_FALSE(style_lookup(p, "cold"_sym));
    jpatchercontroller_redo(x);
    // Nothing names warm any more once the inner box has given it up, so this time undo removes
    // it.
    object_attr_setsym(inner, "style"_sym, ps_);
    jpatchercontroller_undo(x);
    EXPECT_FALSE(style_lookup(p, "warm"_sym));
}

TEST_F(Copying, TakesAlongOnlyTheStylesThatAreUsed) {
    _dictionary* const d = parse(R"({
        "styles": [{"name": "warm", "parentstyle": "base"}, {"name": "base"}, {"name": "cold"},
                   {"name": "deep"}, {"name": "spare"}],
        "boxes": [{"box": {"zubclass": "newobj", "id": "a", "text": "int", "style": "warm"}},
                  {"box": {"zubclass": "newobj", "id": "b", "text": "int", "style": "cold"}},
                  {"box": {"zubclass": "newobj", "id": "c", "text": "int"}},
                  {"box": {"zubclass": "newobj", "id": "d", "text": "p", "patcher": {"boxes": [
                      {"box": {"zubclass": "newobj", "text": "int", "style": "deep"}}]}}}]})");
    jpatchercontroller_pastefromdictionary(x, d, 0);
    object_free(d);
    // Box a uses warm, which needs its parent base. Box d uses no style itself, and deep goes into
    // the styles of the patcher it holds, hence the parentheses. Nobody uses spare, so it is in no
    // copy.
    const struct {
        Names copied;
        const char* styles;
    } cases[] = {{{"a"}, "warm base "}, {{"b", "c"}, "cold "}, {{"c"}, ""}, {{"d"}, "(deep )"}};
    // A std::function because it calls itself for the patchers inside boxes. Each such patcher
    // adds a pair of parentheses, even when it has no styles.
    const std::function<std::string(_dictionary*)> names = [&](_dictionary* patcher) {
        std::string all;
        for (_dictionary* const each : dictionaries_in(patcher, "styles"_sym))
            all += text_at(each, "name"_sym)->name + std::string(" ");
        for (_dictionary* const each : dictionaries_in(patcher, "boxes"_sym))
            if (_dictionary* const inner =
                    dictionary_in(dictionary_in(each, "box"_sym), "patcher"_sym))
                all += "(" + names(inner) + ")";
        return all;
    };
    for (const auto& c : cases) {
        EXPECT_EQ(copy(c.copied), 0);
        _dictionary* copied = nullptr;
        ASSERT_EQ(clipboard_todictionary(nullptr, &copied), 0);
        EXPECT_EQ(names(copied), c.styles);
        object_free(copied);
    }
}

TEST_F(Copying, KeepsTheStackInFrontOfAllOthers) {
    make({"a", "b", "c", "d"});
    // Boxes in the background form a layer of their own below the rest. The copies of b and d have
    // to end above b and d but below c, and those of c and a on top of all.
    for (const char* const behind : {"d", "b"})
        jbox_set_background(box(behind), 1);
    ASSERT_EQ(places(p), "10,40 30,120 20,80 0,0");
    EXPECT_EQ(copy({"a", "b", "c", "d"}), 0);
    expect_one_step([&] { jpatchercontroller_paste(x); });
    EXPECT_EQ(places(p), "10,40 30,120 25,55 45,135 20,80 0,0 35,95 15,15");
}

// As when its text is typed anew. The other interval holds from the next bang on.
TEST_F(Copying, LetsWhatRunsGoOnInTheBoxThatReplacesIt) {
    itm_initclass();
    load_shippedboxes();
    new_box(p, R"({"id": "a", "text": "metro 250"})", "newobj");
    new_box(p, R"({"id": "b", "text": "metro 500"})", "newobj");
    // Asks the object for its progress: the interval, and a nexttime that is there while the metro
    // runs. The object is looked up anew, as a replacement puts another one into the box.
    const auto state = [&] {
        const Owned<_dictionary> progress(new_record());
        object_method(jbox_get_object(box("a")), "appendprogress"_sym, progress.get());
        long count = 0;
        atom* interval = nullptr;
        dictionary_getatoms(progress.get(), "interval"_sym, &count, &interval);
        return (count ? std::to_string(atom_getlong(interval)) : "") +
               (dictionary_hasentry(progress.get(), "nexttime"_sym) ? " runs" : " rests");
    };
    ASSERT_EQ(state(), "250 rests");
    EXPECT_EQ(copy({"b"}), 0);
    send("pastereplace", {"a"});
    EXPECT_EQ(state(), "500 rests");
    jpatchercontroller_undo(x);
    // Started now, it has to keep running through the replacement, its undo and its redo, each
    // time with the interval of the text that is in place.
    object_method_long(jbox_get_object(box("a")), "int"_sym, 1, nullptr);
    ASSERT_EQ(state(), "250 runs");
    send("pastereplace", {"a"});
    EXPECT_EQ(state(), "500 runs");
    jpatchercontroller_undo(x);
    EXPECT_EQ(state(), "250 runs");
    jpatchercontroller_redo(x);
    EXPECT_EQ(state(), "500 runs");
}

// From a megabyte on its boxes are read one after the other.
TEST_F(Copying, PastesALongTextAsAShortOne) {
    // Forty boxes with 30000 letters each come to 1.2 million, past the megabyte. Names holds bare
    // pointers, so the ids are taken from symbols, which stay.
    Names ids;
    for (int i = 0; i < 40; ++i)
        ids.push_back(gensym(("b" + std::to_string(i)).c_str())->name);
    make(ids);
    for (const auto& id : ids)
        jbox_set_annotation(box(id), std::string(30000, 'a').c_str());
    connect(box("b0"), 0, box("b1"), 1);
    // This cord ends at the last box, so it can't be made before all the boxes are read.
    connect(box("b1"), 0, box("b39"), 0);
    EXPECT_EQ(copy(ids), 0);
    for (int i = 1; i <= 2; ++i) {
        expect_one_step([&] { EXPECT_EQ(jpatchercontroller_paste(x), 0); });
        EXPECT_EQ(linklist_getsize(p->boxes), 40 + 40 * i);
        EXPECT_EQ(linklist_getsize(p->lines), 2 + 2 * i);
    }
}

TEST_F(Copying, RedoesAPasteAsItWas) {
    make({"a", "b"});
    connect(box("a"), 0, box("b"), 1);
    EXPECT_EQ(copy({"a", "b"}), 0);
    jpatchercontroller_paste(x);
    jpatcher_deleteobj(p, (_jbox*)p->boxes->tail->thing); // no edit, as by a script
    jpatchercontroller_undo(x);
    EXPECT_EQ(places(p), "10,40 0,0");
    jpatchercontroller_redo(x);
    // Redo brings both copies back, even the one that was deleted before undo, and the cord
    // between them.
    EXPECT_EQ(places(p), "10,40 0,0 25,55 15,15");
    EXPECT_EQ(linklist_getsize(p->lines), 2);
}

// Also without a box that a script has removed meanwhile, which comes back as it was.
TEST_F(Copying, BringsBackWhatWasEditedInTheBoxesOfAStep) {
    make({"a", "b"});
    newobject_sprintf(p, "@zubclass newobj @id s @text \"p verse\"");
    connect(box("a"), 0, box("b"), 1);
    // Looks from the top down, so it finds the copy and not the original, which lies below.
    const auto last = [this](symbol* name) {
        for (const linklistelem* e = p->boxes->tail; e; e = e->prev)
            if (auto* const each = (_jbox*)e->thing; object_classname(each) == name)
                return each;
        return (_jbox*)nullptr;
    };
    const auto inner = [&] { return (_jpatcher*)jbox_get_object(last("newobj"_sym)); };
    const auto edit = [&] { // returns what is in there
        const Owned<_dictionary> made(parse(R"({"zubclass": "newobj", "text": "p more"})"));
        jpatchercontroller_createobject(inner()->controller, made.get(), 0);
        return linklist_getsize(inner()->boxes);
    };
    // Three originals and three copies make 6. Each edit inside left one box and one step, so the
    // inner undo stack has to come back just as long as the list of boxes there.
    const auto expect = [&](long boxes, const char* cords) {
        EXPECT_EQ(linklist_getsize(p->boxes), 6);
        EXPECT_EQ(cords_of(p), cords);
        ASSERT_TRUE(inner());
        EXPECT_EQ(linklist_getsize(inner()->boxes), boxes);
        EXPECT_EQ(((jpatchercontroller*)inner()->controller)->undo->undostack->count, boxes);
    };
    EXPECT_EQ(copy({"a", "b", "s"}), 0);
    jpatchercontroller_paste(x);
    const std::string cords = cords_of(p);
    // The ids are kept and not the boxes, since those are deleted below and come back under the
    // same ids.
    symbol *const copied = last("newobj"_sym)->id, *const gone = last("textbox"_sym)->id;
    EXPECT_EQ(edit(), 1);
    jpatcher_deleteobj(p, jpatcher_getboxfromid(p, gone)); // no edit, as by a script
    jpatchercontroller_undo(x);
    EXPECT_EQ(linklist_getsize(p->boxes), 3);
    // Undo took the copies as they were at that moment, so redo brings the subpatcher back with
    // the box that was made in it after the paste.
    jpatchercontroller_redo(x);
    expect(1, cords.c_str());

    call(jpatchercontroller_removeobjects, {copied->name, gone->name});
    jpatchercontroller_undo(x);
    EXPECT_EQ(edit(), 2);
    jpatcher_deleteobj(p, jpatcher_getboxfromid(p, gone));
    // Removes the subpatcher once more, now without the other box, which has been deleted
    // meanwhile: 6 - 2 = 4 are left. Undo has to bring back both, with the second edit.
    jpatchercontroller_redo(x);
    EXPECT_EQ(linklist_getsize(p->boxes), 4);
    jpatchercontroller_undo(x);
    expect(2, cords.c_str());
}

// Their records are made a few at a time, and the rest when something needs them.
TEST_F(Copying, RedoesAPasteOfManyAsItWas) {
    // All strings are made before pointers to them are taken. Adding to the vector can move it,
    // and short strings keep their letters inside themselves, so earlier pointers would dangle.
    std::vector<std::string> names;
    for (int i = 0; i < 1000; ++i)
        names.push_back("b" + std::to_string(i));
    Names ids;
    for (const std::string& name : names)
        ids.push_back(name.c_str());
    make(ids);
    for (size_t i = 1; i < ids.size(); ++i)
        connect(box(ids[i - 1]), 0, box(ids[i]), i % 2);
    EXPECT_EQ(copy(ids), 0);
    const std::string before = file();
    // The number of turns varies how many records exist when the box is deleted and undo comes,
    // from none made in a turn of the scheduler to all of them.
    for (const int turns : {0, 1, 3, 5000}) {
        SCOPED_TRACE(turns);
        jpatchercontroller_paste(x);
        const std::string pasted = file();
        for (int i = 0; i < turns; ++i)
            sched_dequeue();
        jpatcher_deleteobj(p, (_jbox*)p->boxes->tail->thing); // nobody can ask it any more
        jpatchercontroller_undo(x);
        // Compared outside of the macro, so that a mismatch doesn't print two texts of a thousand
        // boxes.
        EXPECT_TRUE(file() == before);
        jpatchercontroller_redo(x);
        EXPECT_TRUE(file() == pasted);
        jpatchercontroller_undo(x);
    }
}

TEST_F(Copying, BringsBackInPlaceWhatWasCut) {
    make({"a", "b"});
    expect_one_step([&] { EXPECT_EQ(call(jpatchercontroller_cutboxes, {"b"}), 0); });
    EXPECT_EQ(boxes_of(p), "a");
    expect_one_step([&] { jpatchercontroller_paste(x); });
    EXPECT_EQ(places(p), "0,0 10,40");
    call(jpatchercontroller_cutboxes, {"a"});
    jpatchercontroller_undo(x);
    jpatchercontroller_paste(x); // beside the one that is back
    EXPECT_EQ(places(p), "0,0 10,40 15,15");
    jpatchercontroller_undo(x);
    // From here on the clipboard takes nothing, so the cut has to report a failure and leave the
    // box.
    g_desktop.putclipboardtext = [](const char*, long) { return -1L; };
    EXPECT_NE(call(jpatchercontroller_cutboxes, {"a"}), 0);
    EXPECT_EQ(places(p), "0,0 10,40"); // it would be lost
}

// Copies begin with what a file would hold.
TEST_F(Copying, LetsABoxGoOnOnceWhereItIsPastedAfterCut) {
    load_shippedboxes();
    // Counts the atoms that the topmost box gives as its rows. With embed 0 a coll doesn't write
    // them into a file, so a copy made from the saved text alone has none.
    const auto rows = [&] {
        const Owned<_dictionary> d(dictionary_new());
        object_method(jbox_get_object(p->boxes->tail->thing), "appendprogress"_sym, d.get());
        long count = 0;
        atom* atoms = nullptr;
        dictionary_getatoms(d.get(), "rows"_sym, &count, &atoms);
        return count;
    };
    newobject_sprintf(p, "@zubclass newobj @id c @text \"coll @embed 0\"");
    send_text(jbox_get_object(box("c")), 0, "store 1 one");
    const long all = rows();
    ASSERT_GT(all, 0);
    send("cut", {"c"});
    jpatchercontroller_paste(x);
    EXPECT_EQ(rows(), all);
    // The first paste took the rows along with the cut box. A second one from the same clipboard
    // makes another box, and that one begins empty.
    jpatchercontroller_paste(x);
    EXPECT_EQ(rows(), 0);
    jpatchercontroller_undo(x);
    jpatchercontroller_undo(x);
    jpatchercontroller_undo(x);
    EXPECT_EQ(rows(), all);
    send("cut", {"c"});
    jpatchercontroller_undo(x);
    jpatchercontroller_paste(x); // beside the one that is back
    EXPECT_EQ(rows(), 0);

    newobject_sprintf(p, "@zubclass newobj @id d @text \"coll @embed 0\"");
    send_text(jbox_get_object(box("d")), 0, "store 1 one");
    send("cut", {"c", "d"});
    jpatchercontroller_undo(x);
    // Box c is deleted but d is back from the undone cut, so the pasted boxes are copies beside an
    // original and begin empty.
    jpatcher_deleteobj(p, box("c"));
    jpatchercontroller_paste(x); // one of them is back
    EXPECT_EQ(rows(), 0);
}

// ... and wherever undo and redo bring it, with what came since.
TEST_F(Copying, LeavesABoxTheSameWhereverItWasCutAndPasted) {
    load_shippedboxes();
    newobject_sprintf(p, "@zubclass newobj @id c @text \"coll @embed 0\"");
    newobject_sprintf(p, "@zubclass newobj @id s @text \"p verse\"");
    int stored = 0;
    std::string wanted;
    // Adds one thing to each of the two boxes: a box inside the subpatcher or a row in the coll,
    // named by the next number. It goes past the controller, so the undo stack of p gets no step.
    const auto change = [&]() { // both of them
        const std::string number = std::to_string(++stored);
        for (const linklistelem* e = p->boxes->head; e; e = e->next)
            if (void* const held = jbox_get_object(e->thing); jpatcher_is_patcher(held))
                new_box((_jpatcher*)held, ("{\"id\": \"" + number + "\"}").c_str());
            else
                send_text(held, 0, ("store " + number + " x").c_str());
        wanted = number + (stored > 1 ? " " : "") + wanted;
    };
    const auto expect_all = [&]() {
        ASSERT_EQ(p->boxes->count, 2);
        for (const linklistelem* e = p->boxes->head; e; e = e->next)
            if (void* const held = jbox_get_object(e->thing); jpatcher_is_patcher(held)) {
                EXPECT_EQ(boxes_of((_jpatcher*)held), wanted);
            } else {
                const Owned<_dictionary> d(dictionary_new());
                object_method(held, "appendprogress"_sym, d.get());
                EXPECT_NE(::json(d.get()).find(std::to_string(stored)), std::string::npos);
            }
    };
    change();
    send("cut", {"c", "s"});
    jpatchercontroller_paste(x);
    record_waitingboxes(); // or a little later
    // Cut and paste are two steps. Going back over both and forth again, each time with a change
    // in between, shows that neither direction returns to an older state.
    for (int turn = 0; turn < 2; ++turn) {
        expect_all();
        change();
        jpatchercontroller_undo(x);
        jpatchercontroller_undo(x);
        expect_all();
        change();
        jpatchercontroller_redo(x);
        jpatchercontroller_redo(x);
    }
    expect_all();
}

// One step cuts and pastes a box and puts another one of the same text in its place.
TEST_F(Copying, LeavesABoxTheSameThatWasReplacedAtOnce) {
    newobject_sprintf(p, "@zubclass newobj @id s @text \"p verse\"");
    // Asked each time, since undo, redo and the replacement can put another patcher into s.
    const auto inside = [this] { return (_jpatcher*)jbox_get_object(box("s")); };
    new_box(inside(), R"({"id": "kept"})");
    _dictionary* const other = parse(
        R"({"boxes": [{"box": {"zubclass": "newobj", "text": "p verse", "patcher": {"boxes": [
            {"box": {"zubclass": "newobj", "text": "int", "id": "other"}}]}}}]})");
    // The cut, the paste and the replacement become one step. The box that was cut and the one
    // that took its place share id and text, so redo must not give the inside of the first to the
    // second.
    jpatchercontroller_begintransaction(x, "several");
    send("cut", {"s"});
    jpatchercontroller_paste(x);
    const atom s = symbol_atom("s");
    jpatchercontroller_replaceboxes(x, other, 1, &s, 0);
    jpatchercontroller_endtransaction(x);
    object_free(other);
    for (int turns = 2; turns--;) {
        EXPECT_EQ(boxes_of(inside()), "other");
        jpatchercontroller_undo(x);
        EXPECT_EQ(boxes_of(inside()), "kept");
        jpatchercontroller_redo(x);
    }
}

// Who pasted them in the wrong place undoes that, and pastes them elsewhere.
TEST_F(Copying, LetsBoxesGoOnWhereTheyArePastedOnceTheFirstPlaceIsUndone) {
    load_shippedboxes();
    newobject_sprintf(p, "@zubclass newobj @id c @text \"coll @embed 0\"");
    newobject_sprintf(p, "@zubclass newobj @id s @text \"p verse\"");
    _jpatcher *const wrong = new_patcher(), *const right = new_patcher();
    // Finds the patcher or the other object, by the flag. It gives null if there is none, so both
    // boxes have to be in the patcher that is asked.
    const auto held = [](const _jpatcher* in, bool patcher) {
        void* found = nullptr;
        for (const linklistelem* e = in->boxes->head; e; e = e->next)
            if (void* const each = jbox_get_object(e->thing);
                (jpatcher_is_patcher(each) != 0) == patcher)
                found = each;
        return found;
    };
    const auto rows = [&](const _jpatcher* in) {
        const Owned<_dictionary> d(dictionary_new());
        object_method(held(in, false), "appendprogress"_sym, d.get());
        return ::json(d.get());
    };
    const auto store = [&](const _jpatcher* in, const char* row) {
        send_text(held(in, false), 0, (std::string("store ") + row).c_str());
    };
    const auto undo_inside = [&](const _jpatcher* in) {
        return jpatchercontroller_undo(((_jpatcher*)held(in, true))->controller);
    };
    _dictionary* const d = parse(R"({"zubclass": "textbox"})");
    // One step of the subpatcher's own, which later shows whether its undo stack came along.
    jpatchercontroller_createobject(((_jpatcher*)held(p, true))->controller, d, 0);
    object_free(d);
    // The rows are looked for as text, so their numbers must not turn up elsewhere in what the
    // coll writes. Row 477 is stored before the first cut, 488 after its undo, and 499 in the
    // wrong patcher.
    store(p, "1 477");
    send("cut", {"c", "s"});
    jpatchercontroller_undo(x);
    store(p, "2 488");
    jpatchercontroller_redo(x); // cut again, as they are now
    jpatchercontroller_paste(wrong->controller);
    record_waitingboxes();
    store(wrong, "3 499");
    jpatchercontroller_undo(wrong->controller);
    EXPECT_EQ(wrong->boxes->count, 0);
    // The paste in the wrong patcher was undone, so these boxes may go on with what was cut: they
    // have all three rows and the inner step.
    jpatchercontroller_paste(right->controller);
    ASSERT_EQ(right->boxes->count, 2);
    for (const char* const row : {"477", "488", "499"})
        EXPECT_NE(rows(right).find(row), std::string::npos) << row;
    EXPECT_EQ(undo_inside(right), 0);
    // They are there now. Others begin anew, also once that was undone and redone.
    record_waitingboxes();
    jpatchercontroller_undo(right->controller);
    jpatchercontroller_redo(right->controller);
    // The right patcher has the boxes again after the redo. Another paste makes copies, without
    // the rows and with nothing to undo inside.
    jpatchercontroller_paste(wrong->controller);
    EXPECT_EQ(rows(wrong).find("477"), std::string::npos);
    EXPECT_NE(undo_inside(wrong), 0);
}

TEST_F(Copying, BringsBackTheCordsOutsideOfInletsThatWereCut) {
    make({"a"});
    _dictionary* const d = parse(R"({"zubclass": "newobj", "id": "s", "text": "p verse",
        "patcher": {"boxes": [
            {"box": {"zubclass": "inlet", "id": "i", "patching_rect": [10, 10, 30, 30]}},
            {"box": {"zubclass": "outlet", "id": "o", "patching_rect": [10, 90, 30, 30]}}]}})");
    jpatchercontroller_createobject(x, d, 0);
    object_free(d);
    connect(box("a"), 0, box("s"), 0);
    connect(box("s"), 0, box("a"), 1);
    void* const inside = ((_jpatcher*)jbox_get_object(box("s")))->controller;
    const atom ports[] = {symbol_atom("i"), symbol_atom("o")};
    // Without inlet and outlet the box s has no ports, so both cords around it go too, though the
    // edit is made inside.
    jpatchercontroller_cutboxes(inside, 2, ports);
    EXPECT_EQ(p->lines->count, 0);
    jpatchercontroller_paste(inside);
    // The paste has put the ports back, and each turn starts with both cords there. Undo reaches
    // the state after the cut, where there are none.
    for (int i = 0; i < 2; ++i) {
        EXPECT_TRUE(jpatcher_getpatchline(p, box("a"), 0, box("s"), 0));
        EXPECT_TRUE(jpatcher_getpatchline(p, box("s"), 0, box("a"), 1));
        jpatchercontroller_undo(inside);
        EXPECT_EQ(p->lines->count, 0);
        jpatchercontroller_redo(inside);
    }
    // What is drawn and removed outside since belongs to the patcher there.
    connect(box("a"), 1, box("s"), 0);
    // Of the cords outside, the first is now removed and another one is drawn to the same inlet,
    // from outlet 1. Undo inside must bring them back as they are now, not as they were at the
    // first cut.
    const atom removed = object_atom(jpatcher_getpatchline(p, box("a"), 0, box("s"), 0));
    jpatchercontroller_removelines(x, 1, &removed);
    const std::string cords = cords_of(p);
    for (int i = 0; i < 2; ++i) {
        jpatchercontroller_undo(inside);
        EXPECT_EQ(p->lines->count, 0);
        jpatchercontroller_undo(inside);
        EXPECT_EQ(cords_of(p), cords);
        jpatchercontroller_redo(inside);
        EXPECT_EQ(p->lines->count, 0);
        jpatchercontroller_redo(inside);
        EXPECT_EQ(cords_of(p), cords);
    }
    jpatchercontroller_cutboxes(inside, 2, ports);
    jpatchercontroller_paste(x); // elsewhere
    // The inlet and outlet are now boxes in p itself and no ports of s, so no cord comes back.
    EXPECT_EQ(p->lines->count, 0);
}

// Undo in a subpatcher that lies elsewhere by now finds no cords there, but where it was.
TEST_F(Copying, LeavesTheCordsOutsideOfInletsWhereTheyWere) {
    new_box(p, R"({"id": "obj-1", "text": "int"})", "newobj");
    new_box(p, R"({"id": "s", "text": "p", "patcher": {"boxes": [
        {"box": {"zubclass": "inlet", "id": "i"}}]}})",
            "newobj");
    // Both patchers have a box named obj-1. A cord remembered only by that id would find the wrong
    // one once s lies in q.
    new_box(p, R"({"id": "q", "text": "p", "patcher": {"boxes": [
        {"box": {"zubclass": "newobj", "id": "obj-1", "text": "int"}}]}})",
            "newobj");
    const auto controller = [](_jbox* box) {
        return (jpatchercontroller*)((_jpatcher*)jbox_get_object(box))->controller;
    };
    connect(box("obj-1"), 0, box("s"), 0);
    _jpatcher* const q = controller(box("q"))->patcher;
    const atom port = symbol_atom("i");
    // The inlet goes and takes the cord from outside with it. From here on both wait for an undo
    // inside s.
    jpatchercontroller_removeobjects(controller(box("s")), 1, &port);
    send("cut", {"s"});
    jpatchercontroller_paste(q->controller);
    record_waitingboxes();
    _jbox* const moved = jpatcher_getboxfromid(q, "s"_sym);
    ASSERT_TRUE(moved);
    // The inlet returns although s lies elsewhere, but its cord came from a box that is in p.
    EXPECT_EQ(jpatchercontroller_undo(controller(moved)), 0);
    EXPECT_EQ(jbox_numinlets(moved), 1);
    EXPECT_EQ(cords_of(q), "");
    // Undoing the paste in q and the cut in p brings s back to where it was. There its cord
    // returns too, for the inlet that was restored in between.
    for (int i = 0; i < 2; ++i) {
        jpatchercontroller_undo(q->controller);
        jpatchercontroller_undo(x);
        EXPECT_EQ(cords_of(p), "obj-1:0-s:0");
        jpatchercontroller_redo(x);
        jpatchercontroller_redo(q->controller);
        EXPECT_EQ(cords_of(q), "");
    }
    jpatchercontroller_undo(q->controller);
    jpatchercontroller_undo(x);

    // Packed alone, beside a new box.
    jpatchercontroller_removeobjects(controller(box("s")), 1, &port);
    // The same for s inside a new subpatcher: first right after packing, then with the packing
    // undone and redone. Either way undo inside s gives the inlet back without a cord, as obj-1
    // stayed outside.
    for (const bool redone : {false, true}) {
        if (redone) {
            jpatchercontroller_undo(x);
            jpatchercontroller_redo(x);
        } else {
            send("encapsulate", {"s"});
        }
        _jpatcher* pack = nullptr;
        for (const linklistelem* e = p->boxes->head; e; e = e->next)
            if (auto* const inner = (_jpatcher*)jpatcher_subpatcherfrombox_withindex(e->thing, 0))
                pack = jpatcher_getboxfromid(inner, "s"_sym) ? inner : pack;
        ASSERT_TRUE(pack);
        new_box(pack, R"({"text": "int"})", "newobj");
        jpatchercontroller* const inside = controller(jpatcher_getboxfromid(pack, "s"_sym));
        jpatchercontroller_undo(inside);
        EXPECT_EQ(cords_of(pack), "");
        jpatchercontroller_redo(inside);
    }
}

// Cords that wait for a box or a port aren't for another one that takes its id.
TEST_F(Copying, GivesCopiesNoCordsThatWaitForTheFirst) {
    const auto inside = [this] {
        return (jpatchercontroller*)((_jpatcher*)jbox_get_object(box("s")))->controller;
    };
    const auto add_subpatcher = [this] {
        new_box(p, R"({"id": "s", "text": "p", "patcher": {"boxes": [
            {"box": {"zubclass": "inlet", "id": "i"}}]}})",
                "newobj");
        connect(box("a"), 0, box("s"), 0);
    };
    const auto undo_and_redo = [](jpatchercontroller* in) {
        jpatchercontroller_undo(in);
        jpatchercontroller_redo(in);
    };
    make({"a", "b"});
    add_subpatcher();
    const atom port = symbol_atom("i");
    // The copy is taken while the inlet is there. After the removal, undone and redone once, the
    // cord from a waits for the inlet to return. The pasted inlet is another one and must not get
    // it.
    jpatchercontroller_copyboxes(inside(), 1, &port, 0);
    jpatchercontroller_removeobjects(inside(), 1, &port);
    undo_and_redo(inside());
    jpatchercontroller_paste(inside());
    record_waitingboxes();
    // An edit in p that has nothing to do with the cord. Undoing and redoing it must not hand the
    // waiting cord to the new inlet either.
    send("hide", {"b"});
    undo_and_redo(x);
    EXPECT_EQ(jbox_numinlets(box("s")), 1);
    EXPECT_EQ(cords_of(p), "");
    jpatchercontroller_undo(inside());
    jpatchercontroller_undo(inside());
    EXPECT_EQ(cords_of(p), "a:0-s:0");

    // A copy of the subpatcher that it was packed into is unpacked.
    jpatchercontroller_removeobjects(inside(), 1, &port);
    send("encapsulate", {"a"});
    // The inlet returns while a lies packed in another box, so the cord goes on waiting. Unpacking
    // a copy of that box brings out a copy of a, which must not get the cord.
    jpatchercontroller_undo(inside());
    _jbox* const pack = (_jbox*)p->boxes->tail->thing;
    call(jpatchercontroller_duplicateboxes, {pack->id->name});
    send("deencapsulate", {((_jbox*)p->boxes->tail->thing)->id->name});
    undo_and_redo(x);
    EXPECT_EQ(cords_of(p), "");
    // Takes back unpacking, duplicating and packing. The first a is in p again, and so is the
    // cord.
    for (int i = 0; i < 3; ++i)
        jpatchercontroller_undo(x);
    EXPECT_EQ(cords_of(p), "a:0-s:0");

    // Removed where both ends were packed, it doesn't come back out.
    jpatchercontroller_removeobjects(inside(), 1, &port);
    undo_and_redo(inside());
    send("encapsulate", {"a", "s"});
    auto* const packed = (_jpatcher*)jbox_get_object(p->boxes->tail->thing);
    // Inside the new subpatcher both ends are together, so here the cord does return, and removing
    // it is an edit of that patcher.
    jpatchercontroller_undo(
        ((_jpatcher*)jbox_get_object(jpatcher_getboxfromid(packed, "s"_sym)))->controller);
    ASSERT_EQ(cords_of(packed), "a:0-s:0");
    const atom cord = object_atom(packed->lines->head->thing);
    jpatchercontroller_removelines(packed->controller, 1, &cord);
    jpatchercontroller_undo(x);
    jpatchercontroller_undo(x);
    ASSERT_TRUE(box("s"));
    // Unpacked by undo, a and s come out without the cord, since it was removed by an edit after
    // it had returned.
    EXPECT_EQ(cords_of(p), "");
}

// Undo in another window may still ask for the box that had the id.
TEST_F(Copying, GivesForeignBoxesNoIdsOfThoseThatHaveGone) {
    _jpatcher* const other = new_patcher();
    // The other patcher has a box of the same id, once obj- with a number and once a plain name.
    // The paste must rename the foreign one, or undo inside s would draw the cord to it.
    for (const char* const id : {"obj-7", "voice"}) {
        SCOPED_TRACE(id);
        new_box(p, R"({"id": "s", "text": "p", "patcher": {"boxes": [
            {"box": {"zubclass": "inlet", "id": "i"}}]}})",
                "newobj");
        void* const inside = ((_jpatcher*)jbox_get_object(box("s")))->controller;
        make({id});
        new_textbox(other, id);
        const atom name = symbol_atom(id), port = symbol_atom("i");
        connect(box(id), 0, box("s"), 0);
        jpatchercontroller_removeobjects(inside, 1, &port);
        jpatchercontroller_removeobjects(x, 1, &name);
        jpatchercontroller_copyboxes(other->controller, 1, &name, 0);
        jpatchercontroller_paste(x);
        EXPECT_FALSE(box(id));
        jpatchercontroller_undo(inside);
        EXPECT_EQ(cords_of(p), "");
        // Undoes the paste and the removal. The first box has its id again, and as the inlet is
        // back already, its cord returns.
        jpatchercontroller_undo(x);
        jpatchercontroller_undo(x);
        EXPECT_EQ(cords_of(p), std::string(id) + ":0-s:0");
        // Its own ones keep theirs.
        jpatchercontroller_cutboxes(x, 1, &name);
        jpatchercontroller_paste(x);
        EXPECT_TRUE(box(id));
        object_free(box(id));
        object_free(box("s"));
    }
}

// The patcher's snapshots know plug-ins by the paths of their boxes.
TEST_F(Copying, LeavesSnapshotsTheStatesOfWhatWasCut) {
    for (const char* const id : {"s", "t"})
        newobject_sprintf(p, "@zubclass newobj @text p @id %s", id);
    _snapshotlist* const list = jpatcher_get_snapshotlist(p);
    // Two states: one for a plug-in within s, and one for a box that none of the edits below
    // touch, so its path must stay as it is through all of them.
    snapshotlist_append(list, new_container(parse(R"({"snapshot": {"childsnapshots": {
        "one": {"boxpath": "s::plugin"}, "two": {"boxpath": "other"}}}})")),
                        false);
    const auto paths = [list] {
        _dictionary* const states = dictionary_in(
            dictionary_in(snapshotlist_at(list, 0), "snapshot"_sym), "childsnapshots"_sym);
        std::string all;
        for (symbol* const key : keys_of(states))
            all += std::string(text_at(dictionary_in(states, key), "boxpath"_sym)->name) + " ";
        return all;
    };
    const auto inside = [this](const std::string& path) { return patcher_at(p, path)->controller; };
    // Cut from p and pasted into t, the box has one more part in its path: s::plugin becomes
    // t::s::plugin.
    send("cut", {"s"});
    jpatchercontroller_paste(inside("t"));
    EXPECT_EQ(paths(), "t::s::plugin other ");
    // Both patchers have steps of their own.
    send("encapsulate", {"t"});
    const std::string packed = boxes_of(p);
    EXPECT_EQ(paths(), packed + "::t::s::plugin other ");
    // The paste is a step of t, the packing and the cut are steps of p. Undone one by one in this
    // order, they lead the path back to s::plugin.
    jpatchercontroller_undo(inside(packed + "::t"));
    jpatchercontroller_undo(x);
    jpatchercontroller_undo(x);
    EXPECT_EQ(boxes_of(p), "t s");
    EXPECT_EQ(paths(), "s::plugin other ");
    jpatchercontroller_redo(x);
    jpatchercontroller_redo(inside("t"));
    EXPECT_EQ(paths(), "t::s::plugin other ");
    jpatchercontroller_undo(inside("t"));
    jpatchercontroller_paste(inside("t")); // once more, maybe elsewhere
    // Steps there know the first one by its id.
    const std::string now = boxes_of(patcher_at(p, "t"));
    // The second paste gave the box another id, and the path follows it under t.
    EXPECT_EQ(paths(), "t::" + now + "::plugin other ");

    // Two that change places, and one that comes where another was deleted.
    const BoxMoves moves{{"t"_sym, "other"_sym}, {"other"_sym, "t"_sym}};
    // Both moves have to apply at once. Done one after the other, t would become other and then,
    // with all that was there, t again.
    EXPECT_TRUE(jpatcher_snapshots_boxesmoved(p, moves));
    EXPECT_EQ(paths(), "other::" + now + "::plugin t ");
    // The state at t gives way to the one that arrives and takes the path other, which has become
    // free, so the two don't share a path.
    EXPECT_TRUE(jpatcher_snapshots_boxesmoved(p, {{"other"_sym, "t"_sym}}));
    EXPECT_EQ(paths(), "t::" + now + "::plugin other ");
    EXPECT_FALSE(jpatcher_snapshots_boxesmoved(p, {{"gone"_sym, "t"_sym}}));
    EXPECT_EQ(paths(), "t::" + now + "::plugin other ");
}

TEST_F(Copying, DuplicatesWithoutTheClipboard) {
    make({"a", "b", "c"});
    connect(box("a"), 0, box("b"), 0);
    connect(box("a"), 0, box("c"), 0);
    // Stands for what was copied before. Had duplicating gone through the clipboard, its kind
    // would no longer be plain text.
    systemclip_puttext("mine", 4);
    g_labelledcommand = "dup"_sym;
    expect_one_step([&] { call(jpatchercontroller_duplicateboxes, {"a", "b"}); });
    g_labelledcommand = nullptr;
    EXPECT_STREQ(undomanager_topundoname(x->undo), "dup");
    EXPECT_EQ(places(p, 3), "25,55 15,15");
    EXPECT_EQ(linklist_getsize(p->lines), 3); // only what lies between them
    EXPECT_EQ(jclipboard_datatypes(), CLIPBOARD_TEXT);
}

TEST_F(Copying, PastesAtAPoint) {
    make({"b"});
    copy({"b"});
    expect_one_step([&] {
        jpatchercontroller_setpatcherview(x, view);
        jpatchercontroller_pasteat(x, 100, 200);
        jpatchercontroller_setpatcherview(x, nullptr);
    });
    EXPECT_EQ(places(p, 1), "100,200");
    new_textbox(p, "c", 7, 8); // goes where it says
    EXPECT_EQ(box("c")->patching_rect.x, 7);
}

TEST_F(Copying, PastesBesideTheOriginalWhereThePointIsntSeen) {
    make({"b"});
    const _rect shown{30, 40, 60, 20};
    // The box is in the presentation too, while the view shows the patching places. Only those go
    // to the point; the presentation place of the copy is the old one moved by 15: 30,40 becomes
    // 45,55.
    object_attr_setlong(box("b"), "presentation"_sym, 1);
    jbox_set_rect_for_sym(box("b"), "presentation_rect"_sym, &shown);
    copy({"b"});
    expect_one_step([&] {
        jpatchercontroller_setpatcherview(x, view);
        jpatchercontroller_pasteat(x, 700, 800);
        jpatchercontroller_setpatcherview(x, nullptr);
    });
    EXPECT_EQ(places(p, 1), "700,800");
    const _rect& made = ((const _jbox*)p->boxes->tail->thing)->presentation_rect;
    EXPECT_EQ(made.x, 45);
    EXPECT_EQ(made.y, 55);
}

TEST_F(Copying, LetsANewPatcherFindTheFilesOfTheFirst) {
    make({"b"});
    p->path = path_getapppath();
    ASSERT_NE(p->path, 0);
    copy({"b"});
    clipboard_newfrom(nullptr);
    _jpatcher* made = nullptr;
    // The new patcher has to be searched for: it isn't p, lies in no box and has Untitled in its
    // name.
    jpatcher_each([&](_jpatcher* each) {
        if (each != p && !each->box && each->name && strstr(each->name->name, "Untitled"))
            made = each;
    });
    ASSERT_TRUE(made);
    EXPECT_EQ(made->path, p->path);
    EXPECT_EQ(made->filename, ps_);
    object_free(made);
}

// As when only the first lines of a mail were selected.
TEST_F(Copying, OpensNoPatcherFromHalfAText) {
    make({"b"});
    _dictionary* const d = parse(R"({"boxes": [{"box": {"zubclass": "textbox", "id": "a"}}]})");
    clipboard_fromdictionary_compress(nullptr, d, 1);
    object_free(d);
    const sysmem_handle text = sysmem_newhandle(0);
    long length = 0;
    // The text is read back from the clipboard, so that first half of it and later the whole can
    // be put there again.
    ASSERT_EQ(systemclip_gettext(&length, text), 0);
    const auto count = [] {
        int patchers = 0;
        jpatcher_each([&](_jpatcher*) { ++patchers; });
        return patchers;
    };
    // Static because the function that replaces advise is a plain pointer, for which a lambda can
    // capture nothing. It is set to 0 for when the test runs again.
    static int s_said;
    s_said = 0;
    const KeptDesktop desktop;
    g_desktop.advise = [](void*, const char*, const char*, const char*, const char*, const char*,
                          long, long, long) -> long { return ++s_said; };
    const int before = count();
    systemclip_puttext(*text, length / 2);
    clipboard_newfrom(nullptr);
    EXPECT_EQ(count(), before);
    EXPECT_EQ(s_said, 1);
    posted();
    jpatchercontroller_paste(x); // nor pastes it without a word
    EXPECT_EQ(posted(),
              "can't read the copied objects: a part of their text is missing or damaged");
    systemclip_puttext(*text, length);
    clipboard_newfrom(nullptr);
    EXPECT_EQ(count(), before + 1);
    EXPECT_EQ(s_said, 1);
    sysmem_freehandle(text);
    _jpatcher* made = nullptr;
    jpatcher_each([&](_jpatcher* each) { made = each == p ? made : each; });
    object_free(made);
}

// A subpatcher sends what it begins with through the cords that were copied with it.
TEST_F(Copying, LetsCopiesNameTheBoxesThatCameAlong) {
    const Owned<_dictionary> d(parse(R"({"boxes": [
        {"box": {"zubclass": "newobj", "id": "a", "text": "pvar vol 1"}},
        {"box": {"zubclass": "newobj", "id": "b", "text": "pvar \"my vol\""}},
        {"box": {"zubclass": "newobj", "id": "c", "text": "pvar elsewhere"}},
        {"box": {"zubclass": "newobj", "id": "d", "text": "int 3", "varname": "vol"}},
        {"box": {"zubclass": "preset", "id": "g", "pattrstorage": "vol"}},
        {"box": {"zubclass": "newobj", "id": "e", "text": "int 4", "varname": "my vol"}},
        {"box": {"zubclass": "newobj", "id": "f",
                 "text": "t script connect vol 0 \"my vol\" 1 vol, script hide vol"}}]})"));
    jpatchercontroller_pastefromdictionary(x, d.get(), 0);
    EXPECT_EQ(copy({"a", "b", "c", "d", "e", "f", "g"}), 0);
    // Each paste appends a number to the names of its boxes, and whatever names one of them has to
    // follow: vol becomes vol[1], then vol[2]. The name elsewhere belongs to no copied box and
    // stays.
    for (const std::string number : {"[1]", "[2]"}) {
        const long before = linklist_getsize(p->boxes);
        expect_one_step([&] { EXPECT_EQ(jpatchercontroller_paste(x), 0); });
        std::string all;
        long index = 0;
        for (const linklistelem* e = p->boxes->head; e; e = e->next)
            if (index++ >= before) {
                auto* const each = (_jbox*)e->thing;
                const symbol* const storage = object_attr_getsym(each, "pattrstorage"_sym);
                // One line for each new box: its name, its text with s before symbols and l before
                // whole numbers, and the name of its storage if it has one.
                all += std::string(jbox_get_varname(each)->name) + ": " +
                       (each->text ? describe(each->text->count, each->text->atoms) : "") +
                       (storage ? storage->name : "") + "\n";
            }
        EXPECT_EQ(all,
                  replaced(": st sscript sconnect svol# l0 smy vol# l1 svol, sscript shide svol#\n"
                           "my vol#: sint l4\n: vol#\nvol#: sint l3\n: spvar selsewhere\n"
                           ": spvar smy vol#\n: spvar svol# l1\n",
                           "#", number));
    }
}

TEST_F(Copying, SendsLoadbangsOnceAllIsThere) {
    make({"b"});
    _dictionary* const d = parse(R"({"zubclass": "newobj", "id": "s", "text": "p", "patcher": {
        "boxes": [{"box": {"zubclass": "newobj", "id": "l", "text": "loadbang"}},
                  {"box": {"zubclass": "newobj", "id": "i", "text": "int 5"}},
                  {"box": {"zubclass": "outlet", "id": "o"}}],
        "lines": [{"patchline": {"source": ["l", 0], "destination": ["i", 0]}},
                  {"patchline": {"source": ["i", 0], "destination": ["o", 0]}}]}})");
    jpatchercontroller_createobject(x, d, 0);
    object_free(d);
    // The bang goes from the loadbang through int 5 and the outlet to b, so it arrives only if the
    // cord between the copies is there when loadbangs are sent.
    connect(box("s"), 0, box("b"), 0);
    copy({"b", "s"});
    arrived();
    jpatchercontroller_paste(x);
    const std::string pasted = arrived();
    // The copy of b has another id, so only the end is compared. That the first match is at the
    // end also shows that it came just once.
    EXPECT_EQ(pasted.find(" int 5"), pasted.size() - 6) << pasted;
    clipboard_newfrom(nullptr);
    EXPECT_EQ(arrived(), "b int 5");
}

// What scripts do is no edit, and yet no undo takes it back.
TEST_F(Copying, KeepsCordsThatScriptsDrawAndRemoveMeanwhile) {
    make({"a", "b"});
    connect(box("a"), 0, box("b"), 0);
    call(jpatchercontroller_removeobjects, {"b"});
    jpatchercontroller_undo(x);
    // The cord that undo has just restored is deleted and one the other way is drawn, both past
    // the controller and so without a step.
    object_free(jpatcher_getpatchline(p, box("a"), 0, box("b"), 0));
    jpatcher_connectobj(p, box("b"), 0, box("a"), 0, nullptr, 0, 0);
    for (int turn = 0; turn < 2; ++turn) {
        jpatchercontroller_redo(x);
        EXPECT_EQ(cords_of(p), "");
        // Undo brings back the cords that redo removed, not those that were there when b was
        // removed first.
        jpatchercontroller_undo(x);
        EXPECT_EQ(cords_of(p), "b:0-a:0");
    }
}

// Whatever an edit in a subpatcher makes, or undo brings back, may delete that subpatcher.
TEST_F(Copying, MayDeleteThePatcherThatItIsIn) {
    static symbol* s_holder;
    static _jpatcher* s_around;
    s_around = p;
    const auto remove = (method) + [](void*) {
        // With s_around null this does nothing. The class below outlives the test and keeps this
        // method, so it must not reach for a patcher that is gone.
        _jbox* const holder = s_around ? jpatcher_getboxfromid(s_around, s_holder) : nullptr;
        if (holder)
            jpatcher_deleteobj(s_around, holder);
    };
    static zubclass* s_object;
    if (!s_object) {
        s_object = class_new(
            "remover", (method) + []() { return object_alloc(s_object); }, nullptr, sizeof(object),
            nullptr, ATYPE_NOTHING);
        class_addmethod(s_object, remove, "loadbang", ATYPE_CANT, 0);
        class_register("box"_sym, s_object);
    }
    zubclass* const control = class_findbyname("box"_sym, "testbox"_sym);
    // Kept to be put back at the end, since testbox is used by other tests as well.
    const method before = class_method(control, "loadbang"_sym);
    class_addmethod(control, remove, "loadbang", ATYPE_CANT, 0);
    const char* const boxes[] = {
        R"({"boxes": [{"box": {"zubclass": "testbox", "id": "one"}}]})",
        R"({"boxes": [{"box": {"zubclass": "newobj", "id": "two", "text": "p", "patcher": {
            "boxes": [{"box": {"zubclass": "newobj", "text": "remover"}}]}}}]})"};
    for (const bool redone : {false, true})
        for (const char* const each : boxes) {
            if (redone && each == boxes[0])
                continue; // a control that comes back sends nothing
            s_holder = nullptr;
            new_box(p, R"({"text": "p", "id": "s"})", "newobj");
            void* const inside = ((_jpatcher*)jbox_get_object(box("s")))->controller;
            // Named only when the deletion is wanted: at once for the paste or, for redo, after
            // the paste and its undo have passed undisturbed.
            s_holder = redone ? nullptr : "s"_sym;
            _dictionary* const d = parse(each);
            jpatchercontroller_pastefromdictionary(inside, d, NEWOBJECTS_TOFRONT);
            object_free(d);
            if (redone) {
                jpatchercontroller_undo(inside);
                s_holder = "s"_sym;
                jpatchercontroller_redo(inside);
            }
            // Runs what was put off to the scheduler. By then the patcher that inside belongs to
            // may be gone, and nothing may reach for it.
            sched_dequeue();
            EXPECT_FALSE(box("s")) << each;
        }
    class_addmethod(control, before, "loadbang", ATYPE_CANT, 0);
    s_around = nullptr; // the class stays
}

// The boxes of a subpatcher may be named as those around it.
TEST_F(Copying, LeavesOtherGroupsWhenItIsUndone) {
    make({"a", "b"});
    call(jpatchercontroller_jboxgroup_create, {"a", "b"});
    // The saved text holds the group of a and b. The pasted subpatcher has a group with the same
    // two ids, and undoing the paste must not take this one for that.
    const std::string before = file();
    _dictionary* const d = parse(R"({"boxes": [{"box": {"zubclass": "newobj", "text": "p inner",
        "patcher": {"boxes": [{"box": {"zubclass": "textbox", "id": "a"}},
                              {"box": {"zubclass": "textbox", "id": "b"}}],
                    "boxgroups": [{"boxes": ["a", "b"]}]}}}]})");
    jpatchercontroller_pastefromdictionary(x, d, 0);
    object_free(d);
    ASSERT_EQ(linklist_getsize(p->boxes), 3);
    EXPECT_EQ(jpatchercontroller_undo(x), 0);
    EXPECT_EQ(file(), before);
}

// --- What the clipboard holds

static std::string packed(const char* json) {
    const sysmem_handle text = sysmem_newhandle(0);
    compression_compressjson(json, (long)strlen(json), text);
    // The string finds its length by the zero at the end of the text and has to be copied before
    // the handle is freed.
    std::string result = *text;
    sysmem_freehandle(text);
    return result;
}

TEST_F(Copying, TakesBoxesFromAnyText) {
    const char* const json =
        R"({"boxes": [{"box": {"zubclass": "textbox", "patching_rect": [1, 2, 60, 20]}}]})";
    std::string forum = packed(json);
    // Each carriage return becomes a new line with a quote sign, as in a reply on a forum. The
    // loop ends because what it puts in contains no carriage return.
    for (size_t place = 0; (place = forum.find('\r', place)) != forum.npos;)
        forum.replace(place, 1, "\n> ");
    // A kind doesn't promise a box: the text that is cut off still counts as a dictionary but
    // makes none. The old format with two boxes and a cord gives 2, as only boxes are counted.
    const struct {
        std::string text;
        long types, made;
    } cases[] = {
        {json, CLIPBOARD_TEXT | CLIPBOARD_DICTIONARY, 1},
        {std::string(" \r\n\t") + json + "\n\n", CLIPBOARD_TEXT | CLIPBOARD_DICTIONARY, 1},
        {forum, CLIPBOARD_TEXT | CLIPBOARD_DICTIONARY, 1},
        {"#P newex 10 20 50 9109513 int 5;\r#P newex 10 50 50 9109513 int;\r#P connect 0 0 1 0;\r",
         CLIPBOARD_TEXT | CLIPBOARD_BINBUF, 2},
        {"{\"attributes\": {\"fontsize\": 9}}", CLIPBOARD_TEXT | CLIPBOARD_ATTRIBUTES, 0},
        {"{\"boxes\": [{\"box\": ", CLIPBOARD_TEXT | CLIPBOARD_DICTIONARY, 0}, // cut off
        {"Dear boxes", CLIPBOARD_TEXT, 0},
        {"", CLIPBOARD_TEXT, 0},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.text);
        systemclip_puttext(each.text.data(), (long)each.text.size());
        EXPECT_EQ(jclipboard_datatypes(), each.types);
        const long before = steps(), boxes = linklist_getsize(p->boxes);
        jpatchercontroller_paste(x);
        EXPECT_EQ(linklist_getsize(p->boxes) - boxes, each.made);
        EXPECT_EQ(steps() - before, each.made > 0);
        jpatchercontroller_begintransaction(x, "between"); // steps in quick succession become one
        jpatchercontroller_endtransaction(x);
        while (!jpatchercontroller_undo(x)) {
        }
        EXPECT_EQ(linklist_getsize(p->boxes), boxes);
    }
}

TEST_F(Copying, MakesTheSameOfLargeTexts) {
    std::string small;
    // Three hundred hints of 4000 letters pass a megabyte, those of 10 stay far below. Both sizes
    // have to give the same boxes, names and cords.
    for (const size_t hint : {10, 4000}) {
        std::string boxes, lines;
        for (int i = 1; i <= 300; ++i) {
            // The ids run from obj-2 to obj-600 in even numbers, which leaves gaps. The second
            // paste finds them all taken and has to choose others, the same ones for both sizes.
            const std::string comma = i > 1 ? ", " : "", id = "obj-" + std::to_string(i * 2);
            boxes += comma + R"({"box": {"zubclass": "testbox", "id": ")" + id + R"(", "hint": ")" +
                     std::string(hint, 'x') + "\"}}";
            lines += comma + R"({"patchline": {"source": ["obj-2", 0], "destination": [")" + id +
                     R"(", 0]}})";
        }
        const std::string text = "{\"boxes\": [" + boxes + "], \"lines\": [" + lines + "]}";
        clipboard_setdata(nullptr, (long)text.size(), CLIPBOARD_TEXT, text.data());
        _jpatcher* const other = new_patcher();
        for (int times = 0; times < 2; ++times) // the second ones get other names
            EXPECT_EQ(jpatchercontroller_paste(other->controller), 0);
        EXPECT_EQ(linklist_getsize(other->boxes), 600);
        EXPECT_EQ(linklist_getsize(other->lines), 600);
        const std::string now = boxes_of(other) + cords_of(other);
        // The first round has nothing to compare with and is checked against itself; the second is
        // checked against the first.
        EXPECT_EQ(now, small.empty() ? now : small);
        small = now;
    }
}

TEST_F(Copying, ReadsTheClipboardOnceAfterEachChange) {
    static long reads;
    static decltype(g_desktop.getclipboardtext) read;
    read = g_desktop.getclipboardtext;
    g_desktop.getclipboardtext = [](sysmem_handle text) {
        reads += text != nullptr;
        return read(text);
    };
    make({"a", "b"});
    for (const Names& ids : {Names{"a"}, Names{"a", "b"}, Names{"b"}}) {
        copy(ids);
        reads = 0;
        for (int i = 0; i < 10; ++i) {
            EXPECT_TRUE(clipboard_hasdatatype(nullptr, CLIPBOARD_DICTIONARY));
            EXPECT_EQ(clipboard_objectcount(nullptr), (long)ids.size());
        }
        EXPECT_LE(reads, 2); // for the kind, and for the count
    }
}

// --- Where new boxes go

TEST_F(Copying, MovesNewBoxesBesideOthers) {
    const auto moved = [&](const char* id) {
        call(
            [&](auto* x, long n, atom* boxes) {
                return jpatchercontroller_movetoavoidcollision(x, n, boxes, view);
            },
            {id});
        return std::lround(box(id)->patching_rect.x);
    };
    // Boxes 60 wide at 0, 62 and 124 leave gaps of 2, so a new one at 10 finds room only behind
    // the last, which ends at 62 * 2 + 60 = 184.
    for (int i = 0; i < 3; ++i)
        new_textbox(p, ("r" + std::to_string(i)).c_str(), 62 * i, 0);
    new_textbox(p, "new", 10, 5);
    EXPECT_GT(moved("new"), 62 * 2 + 60);
    EXPECT_LT(box("new")->patching_rect.x, 62 * 2 + 60 + 10);
    new_textbox(p, "far", 10, 40);
    EXPECT_EQ(moved("far"), 10);
    for (int i = 3; i < 12; ++i)
        new_textbox(p, ("r" + std::to_string(i)).c_str(), 62 * i, 0);
    new_textbox(p, "last", 10, 5);
    EXPECT_EQ(moved("last"), 10); // too far: it stays
    const _rect near{15, 45, 60, 22};
    jbox_set_patching_rect(box("r5"), &near); // now it is in the way
    // It has to get past the right edge of r5, which is now at 75.
    EXPECT_GT(moved("far"), 15 + 60);
}

static void* label_new(symbol*, long count, atom* atoms) {
    auto* const x = (_jbox*)object_alloc(class_findbyname("box"_sym, "label"_sym));
    jbox_new(x, 0, count, atoms);
    x->firstin = &x->header;
    jbox_ready(x);
    return x;
}

TEST_F(Copying, SplicesOnlyBoxesWithPorts) {
    zubclass* const c = class_new("label", (method)label_new, (method)jbox_free, sizeof(_jbox),
                                  nullptr, ATYPE_GIMME, 0);
    c->flags |= CLASS_FLAG_NEWDICTIONARY;
    jbox_initclass(c, 0);
    class_register("box"_sym, c);
    make({"a", "b"});
    _jpatchline* const cord = connect(box("a"), 0, box("b"), 0);
    const struct {
        const char* name;
        long cords;
    } cases[] = {{"label", 1}, {"textbox", 2}};
    // The order matters: a label can't be put into the cord, which stays whole for the textbox.
    // That one replaces it by two, from a to it and from it to b.
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        x->view = view;
        // The saved selection is filled by hand here. It comes from sysmem_newptr because the
        // controller frees it in the call after the block.
        x->selectedlines = (atom*)sysmem_newptr(sizeof(atom));
        atom_setobj(x->selectedlines, jpatcher_monikerforobject(p, cord));
        x->selectedlinecount = 1;
        {
            // Collects the boxes that are made while it lives, and autoconnect needs them, so both
            // have to be within the block.
            const NewBoxes made(x);
            newobject_sprintf(p, "@zubclass %s", each.name);
            ASSERT_EQ(made.get().size(), 1u);
            jpatchercontroller_autoconnectnewobjects(x);
        }
        jpatchercontroller_freesavedselections(x);
        x->view = nullptr;
        EXPECT_EQ(linklist_getsize(p->lines), each.cords);
    }
}

// Above or below it, as the mouse is to its middle, or else as they lie. Here the mouse is at 0.
TEST_F(Copying, ConnectsNewBoxesToTheSelectedOne) {
    struct settings {
        ::object header;
        long mouse;
    };
    static zubclass* const c = [] {
        zubclass* const made =
            class_new("mousesettings", nullptr, nullptr, sizeof(settings), nullptr, 0);
        class_addattr(made, attr_offset_new("autoconnectusesmouseposition", "long"_sym, 0, nullptr,
                                            nullptr, offsetof(settings, mouse)));
        return made;
    }();
    auto* const chosen = (settings*)object_alloc(c);
    // The setting is looked for in the thing of the symbol zub. It is exchanged for the small
    // object here and has to be put back before that is freed.
    void* const before = std::exchange("zub"_sym->thing, chosen);
    std::string result;
    // Without the mouse the places decide: the new box is at 50, so only a selected box at 100
    // lies below it and is fed by it. At 50 and less the selected one feeds the new.
    for (const long mouse : {0, 1})
        for (const double y : {100, 50, 49, -9, -10}) {
            chosen->mouse = mouse;
            _jbox* const selected = new_textbox(p, "a", 40, y);
            x->view = view;
            x->selectedboxes = (atom*)sysmem_newptr(sizeof(atom));
            *x->selectedboxes = symbol_atom("a");
            x->selectedboxcount = 1;
            _jbox* made = nullptr;
            {
                const NewBoxes boxes(x);
                newobject_sprintf(p, "@zubclass textbox @id new @patching_rect 10 50 60 22");
                made = jpatcher_boxfromatom(p, boxes.get().data());
                ASSERT_TRUE(made);
                jpatchercontroller_autoconnectnewobjects(x);
            }
            jpatchercontroller_freesavedselections(x);
            x->view = nullptr;
            result += (mouse ? "mouse, " : "") + std::to_string(std::lround(y)) + ": at " +
                      std::to_string(std::lround(made->patching_rect.x)) + "," +
                      std::to_string(std::lround(made->patching_rect.y));
            for (_jpatchline* const line : lines_of(p))
                result += std::string(" ") + line->box1->id->name + ":" +
                          std::to_string(line->outletnum) + ">" + line->box2->id->name + ":" +
                          std::to_string(line->inletnum);
            result += "\n";
            // Freed with their cords, so that lines_of shows only those of the next round.
            object_free(made);
            object_free(selected);
        }
    "zub"_sym->thing = before;
    object_free(chosen);
    // With the mouse at 0 its side of the middle decides. A selected box at -9, 20 high, has its
    // middle at 1, so the new one goes above: -9 - 10 - 22 = -41. At -10 the middle is 0 and the
    // new one goes below: -10 + 20 + 10 = 20. The x of 40 is that of the selected box.
    EXPECT_EQ(result, "100: at 10,50 new:0>a:0\n"
                      "50: at 10,50 a:0>new:0\n"
                      "49: at 10,50 a:0>new:0\n"
                      "-9: at 10,50 a:0>new:0\n"
                      "-10: at 10,50 a:0>new:0\n"
                      "mouse, 100: at 40,68 new:0>a:0\n"
                      "mouse, 50: at 40,18 new:0>a:0\n"
                      "mouse, 49: at 40,17 new:0>a:0\n"
                      "mouse, -9: at 40,-41 new:0>a:0\n"
                      "mouse, -10: at 40,20 a:0>new:0\n");
}

// A switch that is on, and the clock behind it that stands still, would be two truths.
TEST_F(Copying, PlaysWhatCopiedControlsShow) {
    start_objects();
    load_shippedboxes();
    new_box(p, R"({"id": "t", "value": 1, "patching_rect": [10, 10, 24, 24]})", "toggle");
    new_box(p, R"({"id": "n", "text": "int 5", "patching_rect": [10, 60, 50, 22]})", "newobj");
    jpatchercontroller_connectobjects(x, box("t"), 0, box("n"), 0, nullptr);
    const std::vector<atom> all{object_atom(box("t")), object_atom(box("n"))};
    // The copied toggle shows 1, and the copied int must get that 1 through the copied cord.
    // Nothing is sent to the first int, which keeps its 5.
    jpatchercontroller_duplicateboxes(x, 2, all.data());
    for (const linklistelem* e = jpatcher_boxlist(p)->head; e; e = e->next) {
        void* const held = jbox_get_object((_jbox*)e->thing);
        if (object_classname(held) != "int"_sym)
            continue;
        receiver* const hears = receiver_new("out");
        outlet_add(outlet_nth(held, 0), hears);
        heard();
        send_text(held, 0, "bang");
        EXPECT_EQ(heard(), e->thing == box("n") ? "out: int 5" : "out: int 1");
        object_free(hears);
    }
}

// Somebody who copies a switch that is off doesn't mean to stop what all others play.
TEST_F(Copying, LeavesTheTransportRunning) {
    start_objects();
    itm_initclass();
    load_shippedboxes();
    new_box(p, R"({"id": "t", "value": 0, "patching_rect": [10, 10, 24, 24]})", "toggle");
    new_box(p, R"({"id": "n", "text": "transport", "patching_rect": [10, 60, 80, 22]})", "newobj");
    jpatchercontroller_connectobjects(x, box("t"), 0, box("n"), 0, nullptr);
    // The transport runs although the toggle shows 0. If the copy sent that 0 on, as it does a 1,
    // the transport would stop.
    itm_resume((itm*)itm_getglobal());
    const std::vector<atom> all{object_atom(box("t")), object_atom(box("n"))};
    jpatchercontroller_duplicateboxes(x, 2, all.data());
    // The cord was copied too, so the 0 had a way to the transport and was held back.
    EXPECT_EQ(linklist_getsize(p->lines), 2);
    EXPECT_TRUE(itm_getstate((itm*)itm_getglobal()));
    // Shows that the cord works: a 0 sent through the toggle on purpose does stop the transport.
    object_method(box("t"), "int"_sym, 0L);
    EXPECT_FALSE(itm_getstate((itm*)itm_getglobal()));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

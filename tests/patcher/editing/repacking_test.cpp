// Packing and unpacking are undone and redone with all that came since.
#include "kernel/object/owned.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/objectbox.h"
#include "patcher/boxes/patcherinbox.h"
#include "patcher/editedmark.h"
#include "patcher/fields.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "patcher/saving/changedfiles.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/views/obtrusiveerrors.h"
#include "tests/patcher/support/edits.h"
#include "tests/patcher/support/records.h"
#include "tests/patcher/support/shippedboxes.h"
#include "tests/support/folder.h"
#include "tests/support/objects.h"
#include "tests/support/searched.h"
#include "zub/attr.h"
#include "zub/boxlists.h"
#include "zub/dictionary.h"
#include "zub/itm.h"
#include "zub/jbox.h"
#include "zub/linklist.h"
#include "zub/loader.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/outlet.h"
#include "zub/qelem.h"
#include "zub/style.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <functional>
#include <thread>

namespace {

// Drives a patcher's editor through packing boxes into a subpatcher ("encapsulate"), unpacking
// them ("deencapsulate"), and undoing and redoing both, with edits and messages in between. A test
// fills the patcher p with boxes, takes steps through its controller x, and then compares what the
// objects answer, which cords there are, or the whole patcher as sorted text. Boxes move between p
// and the packed subpatcher, so the helpers look them up again at each use instead of holding
// pointers across a step. The later tests use patchers that boxes show from files, whose unsaved
// edits must outlast the box that showed them.
class Repacking : public EditingTest {
protected:
    // Two tests call TearDown and this again between their cases to start from a fresh patcher, so
    // it has to work several times within one test.
    void SetUp() override {
        EditingTest::SetUp();
        start_objects();
        load_shippedboxes();
    }
    // Asks the controller which box it would unpack and returns the first one in list order, or
    // null while nothing is packed. Where p holds several such boxes, the others are passed over,
    // so a test that copies the packed box takes its pointer beforehand.
    _jbox* packed() const {
        for (const linklistelem* e = jpatcher_boxlist(p)->head; e; e = e->next)
            if (jpatchercontroller_candeencapsulate(x, e->thing))
                return (_jbox*)e->thing;
        return nullptr;
    }
    // Where the box is now.
    void* object(const char* id) const {
        // The outer patcher is tried first, so an id that exists both outside and inside means the
        // outer box. The second try reaches just one level down. For anything deeper, tests take
        // the subpatcher from here and search in that.
        _jbox* found = box(id);
        if (!found && packed())
            found = jpatcher_getboxfromid(jbox_get_object(packed()), gensym(id));
        // Null when the box is in neither place, which answer() reports as "gone".
        return found ? jbox_get_object(found) : nullptr;
    }
    std::string answer(const char* id, const char* ask) const { return answer(object(id), ask); }
    // Listens at the first outlet for the length of one message and returns what came out, headed
    // by the receiver's name. A slider at 6 that is sent "bang" gives "out: int 6".
    static std::string answer(void* asked, const char* ask) {
        // A missing object becomes a text that no expectation contains, so the comparison fails
        // with a readable message instead of a crash.
        if (!asked)
            return "gone";
        receiver* const hears = receiver_new("out");
        outlet* const from = outlet_nth(asked, 0);
        outlet_add(from, hears);
        // Empties what was heard earlier, so that the text returned at the end belongs to this
        // message alone.
        heard();
        send_text(asked, 0, ask);
        // The receiver has to leave the outlet before it is freed, or the next thing the object
        // sends would go to a dead receiver.
        outlet_rm(from, hears);
        object_free(hears);
        return heard();
    }
    // Takes the fields of a box without the braces around them, so a test can join pieces of a
    // record. The box is made through the controller, which makes it a step that x can undo. The
    // dictionary still belongs to this method afterwards and is freed here.
    void make(const std::string& record) const {
        _dictionary* const d = parse(("{\"box\": {" + record + "}}").c_str());
        const atom one = object_atom(d);
        jpatchercontroller_newobjects(x, 0, 1, &one);
        object_free(d);
    }
    // Lists the boxes by scripting name and the cords as pairs of such names. Boxes without a name
    // are left out, but their cords are not: a cord from an unnamed inlet to "new" reads ">new".
    // Each entry ends in a space and each list in "; ", so a single box without cords gives "new ;
    // ; ".
    static std::string contents(const _jpatcher* patcher) { // "a b; a>b"
        std::vector<std::string> boxes, cords;
        for (const linklistelem* e = jpatcher_boxlist(patcher)->head; e; e = e->next)
            if (const auto* const each = (const _jbox*)e->thing; *each->varname->name)
                boxes.push_back(each->varname->name);
        for (const linklistelem* e = jpatcher_linelist(patcher)->head; e; e = e->next)
            if (const auto* const line = (const _jpatchline*)e->thing)
                cords.push_back(std::string(line->box1->varname->name) + ">" +
                                line->box2->varname->name);
        std::string text;
        for (auto* const list : {&boxes, &cords}) {
            // Undo and redo may put boxes and cords back in another order, which doesn't matter
            // here, so both lists are sorted before they are compared.
            std::sort(list->begin(), list->end());
            for (const std::string& each : *list)
                text += each + " ";
            text += "; ";
        }
        return text;
    }
};

} // namespace

// Each row has a box, two messages that set its content one after the other, a question, and the
// answer that shows the second message won. For the slider, "set 5" and "set 6" are followed by
// "bang", which must give 6 and not the 5 it held when it was packed.
TEST_F(Repacking, KeepsWhatCameSince) {
    const struct {
        const char *record, *first, *later, *ask, *answer;
    } cases[] = {
        {R"("zubclass": "newobj", "text": "coll")", "store 1 one", "store 1 two", "1", "out: two"},
        {R"("zubclass": "newobj", "text": "coll @embed 1")", "store 1 one", "store 1 two", "1",
         "out: two"},
        {R"("zubclass": "newobj", "text": "int 1")", "set 5", "set 6", "bang", "out: int 6"},
        {R"("zubclass": "slider")", "set 5", "set 6", "bang", "out: int 6"},
        {R"("zubclass": "number")", "set 5", "set 6", "bang", "out: int 6"},
        {R"("zubclass": "message", "text": "one")", "set two", "set three", "bang", "out: three"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.record);
        make(std::string(R"("id": "b", "patching_rect": [10, 10, 50, 22], )") + c.record);
        ASSERT_NE(box("b"), nullptr);
        send_text(object("b"), 0, c.first);
        ASSERT_EQ(send("encapsulate", boxes("b")), 0);
        // Changes the content, takes one step back, asks, and does the same for the step forward.
        // It ends on a redo, so afterwards everything is as it was before the call, apart from the
        // content.
        const auto cross = [&] { // and change it on the way
            for (const bool undo : {true, false}) {
                // Goes back to the first value before the later one is set, so that there is a
                // real change before each step. Without it, every round after the first would set
                // what the object already holds.
                send_text(object("b"), 0, c.first);
                send_text(object("b"), 0, c.later);
                undo ? jpatchercontroller_undo(x) : jpatchercontroller_redo(x);
                EXPECT_EQ(answer("b", c.ask), c.answer) << (undo ? "undone" : "redone");
            }
        };
        cross();
        cross();
        // From here the latest step is the unpacking, so the next round undoes and redoes that one
        // instead of the packing.
        ASSERT_EQ(send("deencapsulate", {object_atom(packed())}), 0);
        cross();
        // The last redo left the box outside, where box() finds it. It has to go because the next
        // row uses the same id.
        object_free(box("b"));
    }
}

// Starts with a>b>c, packs b, and builds a box with two cords inside. Undoing the packing has to
// bring out the new box too, and a cord that began at the inlet must then begin at a, which was
// behind that inlet.
TEST_F(Repacking, BringsOutWhatWasBuiltInside) {
    for (const auto& [id, place] : {std::pair("a", 0.0), {"b", 50.0}, {"c", 100.0}})
        jbox_set_varname(add_box(id, 20, place), gensym(id));
    jpatchercontroller_connectobjects(x, box("a"), 0, box("b"), 0, nullptr);
    jpatchercontroller_connectobjects(x, box("b"), 0, box("c"), 0, nullptr);
    ASSERT_EQ(send("encapsulate", boxes("b")), 0);
    auto* inner = (_jpatcher*)jbox_get_object(packed());
    // The scripting name makes the box show up in contents(), and the place is far from the others
    // so that a lost position is noticed at the end.
    _jbox* const made = new_box(inner, R"({"id": "n", "varname": "new",
                                           "patching_rect": [300, 200, 50, 20]})",
                                "testbox");
    // From the inlet to the new box, and from there to the old one.
    _jbox* const port = jpatcher_getboxfromid(inner, "obj-in-1"_sym);
    ASSERT_TRUE(made && port);
    // The subpatcher has a controller with steps of its own. Edits made through it add nothing to
    // the steps of x, so the next undo of x is still that of the packing.
    void* const editor = jpatcher_get_controller(inner);
    jpatchercontroller_connectobjects(editor, port, 0, made, 0, nullptr);
    jpatchercontroller_connectobjects(editor, made, 0, jpatcher_getboxfromid(inner, "b"_sym), 0,
                                      nullptr);
    // Taken before the first undo as the measure for each redo. The ports have no scripting names,
    // so their cords show an empty side here.
    const std::string inside = contents(inner);
    for (int i = 0; i < 3; ++i) {
        jpatchercontroller_undo(x);
        // The cord from the inlet to "new" has become a>new. The old a>b stays beside it, since
        // the cord from the inlet to b was never removed.
        EXPECT_EQ(contents(p), "a b c new ; a>b a>new b>c new>b ; ");
        jpatchercontroller_redo(x);
        // The packed box is looked up after each redo, as inner and made may no longer exist by
        // then.
        ASSERT_NE(packed(), nullptr);
        EXPECT_EQ(contents((_jpatcher*)jbox_get_object(packed())), inside);
        EXPECT_EQ(jpatcher_getboxfromid(jbox_get_object(packed()), "n"_sym)->patching_rect.x, 300);
    }
}

// Inside a subpatcher that is packed, undo or redo of packing finds another outlet in front.
TEST_F(Repacking, KeepsCordsAtTheirPorts) {
    // The subpatcher has a single outlet at x 100. Outlets are numbered from left to right, so one
    // added at x 0 pushes it from index 0 to 1, and another one to 2. The cord to c must move
    // along with it.
    make(R"("zubclass": "newobj", "id": "s", "text": "p verse", "patcher": {"boxes": [
        {"box": {"zubclass": "outlet", "id": "o", "patching_rect": [100, 50, 30, 30]}}]})");
    add_box("c", 90, 0);
    ASSERT_EQ(jpatchercontroller_connectobjects(x, box("s"), 0, box("c"), 0, nullptr), 0);
    // Reads the outlet numbers from the cords themselves. An empty text means that there is no
    // cord left.
    const auto outlets = [](const _jpatcher* patcher) { // at which the cords of "s" are
        std::string all;
        for (const linklistelem* e = jpatcher_linelist(patcher)->head; e; e = e->next)
            all += std::to_string(((const _jpatchline*)e->thing)->outletnum) + " ";
        return all;
    };
    ASSERT_EQ(send("encapsulate", boxes("s")), 0);
    jpatchercontroller_undo(x);
    for (const char* const now : {"1 ", "2 "}) {
        _dictionary* const d = parse(R"({"zubclass": "outlet", "patching_rect": [0, 50, 30, 30]})");
        // The outlet is made through the controller of the subpatcher and not through x. A new
        // step in x would end the chance to redo the packing, which follows.
        jpatchercontroller_createobject(jpatcher_get_controller(jbox_get_object(box("s"))), d, 0);
        object_free(d);
        EXPECT_EQ(outlets(p), now);
        jpatchercontroller_redo(x);
        ASSERT_NE(packed(), nullptr);
        // While packed, the cord runs from s to the port of the outer subpatcher, yet it must
        // leave s at the same outlet as it does outside.
        EXPECT_EQ(outlets((_jpatcher*)jbox_get_object(packed())), now);
        jpatchercontroller_undo(x);
        EXPECT_EQ(outlets(p), now);
    }

    // One goes outside and comes back inside.
    const atom port = symbol_atom("o");
    // Takes away the very outlet that the cord is at, while s is outside. After the packing is
    // redone there is nothing for a cord to start from, so the list is empty.
    jpatchercontroller_removeobjects(jpatcher_get_controller(jbox_get_object(box("s"))), 1, &port);
    jpatchercontroller_redo(x);
    ASSERT_NE(packed(), nullptr);
    auto* const inner = (_jpatcher*)jbox_get_object(packed());
    EXPECT_EQ(outlets(inner), "");
    // Brings the outlet back by the steps of s, which by now lies within the packed subpatcher and
    // is looked up there. The cord has to return with it, behind the two outlets to its left, and
    // then survive the trip outside.
    jpatchercontroller_undo(
        jpatcher_get_controller(jbox_get_object(jpatcher_getboxfromid(inner, "s"_sym))));
    EXPECT_EQ(outlets(inner), "2 ");
    jpatchercontroller_undo(x);
    EXPECT_EQ(outlets(p), "2 ");
}

// Also groups, looks and corners of cords, which stay behind while the boxes are outside.
TEST_F(Repacking, BringsBackWhatWasEditedInside) {
    for (const auto& [id, place] : {std::pair("a", 0.0), {"b", 50.0}, {"c", 100.0}})
        add_box(id, 20, place);
    jpatchercontroller_connectobjects(x, box("a"), 0, box("b"), 0, nullptr);
    jpatchercontroller_connectobjects(x, box("b"), 0, box("c"), 0, nullptr);
    ASSERT_EQ(send("encapsulate", boxes("b c")), 0);
    // A function and not a pointer, because each undo takes the subpatcher away and each redo
    // brings one back.
    const auto inner = [&] { return (_jpatcher*)jbox_get_object(packed()); };
    // Writes the subpatcher as text with sorted keys, so that two equal patchers give equal
    // strings whatever order their keys were set in.
    const auto file = [&] {
        _dictionary* const d = dictionary_new();
        jpatcher_appendtodictionary(inner(), d);
        jpatcher_sortdictionary(d);
        const std::string text = ::json(d);
        object_free(d);
        return text;
    };
    new_box(inner(), R"({"id": "n", "patching_rect": [300, 200, 50, 20]})", "testbox");
    void* const editor = jpatcher_get_controller(inner());
    const atom on = long_atom(1), name = symbol_atom("name"),
               both[] = {symbol_atom("b"), symbol_atom("n")};
    // The group joins a box that was packed with one that was made inside, so it can't be put
    // together from the old boxes alone.
    EXPECT_EQ(jpatchercontroller_jboxgroup_create(editor, 2, both), 0);
    // The count is 1, so these four settings reach just the first of the two, b. The texts in the
    // next loop go to both.
    for (const char* const key : {"hidden", "presentation", "background", "ignoreclick"})
        jpatchercontroller_setattr(editor, 1, both, gensym(key), -1, 1, &on);
    for (const char* const key : {"hint", "annotation", "varname"})
        jpatchercontroller_setattr(editor, 2, both, gensym(key), -1, 1, &name);
    // The cord leads from the new box to an old one and has corners, which no cord outside had.
    const atom cord = object_atom(new_cord(
        inner(),
        R"({"source": ["n", 0], "destination": ["c", 0], "midpoints": [10, 50, 60, 50]})"));
    const _jrgba color{1, .5, 0, 1};
    jpatchercontroller_setcolorattr(editor, 1, &cord, "patchlinecolor"_sym, -1, &color);
    jpatchercontroller_setattr(editor, 1, &cord, "hidden"_sym, -1, 1, &on);
    jpatchercontroller_setpatcherattr(editor, "title"_sym, 1, &name);
    jpatchercontroller_setpatcherattr(editor, "openinpresentation"_sym, 1, &on);
    _dictionary* const styles =
        parse(R"({"styles": [{"name": "sky", "default": {"bgcolor": [0, 1, 0, 1]}}]})");
    long conflicts = 0;
    // The styles are copied into the patcher's own definitions by this call. It counts clashes of
    // names in conflicts, which this test doesn't look at.
    jpatcher_definestylesfromdictionary(inner(), styles, &conflicts);
    object_free(styles);
    const std::string before = file();
    for (int i = 0; i < 2; ++i) {
        jpatchercontroller_undo(x);
        ASSERT_TRUE(box("b"));
        EXPECT_TRUE(style_lookup(p, "sky"_sym)); // for the boxes that were built inside
        jpatchercontroller_redo(x);
        ASSERT_TRUE(packed());
        // Compares the complete text, so any setting, corner, group or style that is lost on the
        // way out and back is noticed. The second round shows that nothing wears off by
        // repetition.
        EXPECT_EQ(file(), before);
    }
}

// A slider that stood elsewhere must not jump back to its first value.
// ... also one level deeper.
TEST_F(Repacking, KeepsWhatWasBuiltInASubpatcherAmongTheBoxes) {
    make(R"("id": "verse", "zubclass": "newobj", "text": "p", "patcher": {"boxes": []})");
    send("encapsulate", boxes("verse"));
    // Goes through object(), so the same call finds the subpatcher whether it stands in p or lies
    // within the packed one.
    const auto verse = [&] { return (_jpatcher*)object("verse"); };
    new_box(verse(), R"({"id": "new", "varname": "new"})");
    jpatchercontroller_undo(x);
    ASSERT_TRUE(box("verse"));
    EXPECT_EQ(contents(verse()), "new ; ; ");
    // Now the subpatcher is edited while it is outside. The redo that follows must pack it as it
    // is now, with both boxes, and not as it was when it was first packed.
    new_box(verse(), R"({"id": "newer", "varname": "newer"})");
    jpatchercontroller_redo(x);
    // Makes sure that the subpatcher is no longer in p, so that the next line really looks inside
    // the packed one.
    ASSERT_FALSE(box("verse"));
    EXPECT_EQ(contents(verse()), "new newer ; ; ");
}

// As unpacking does. Earlier steps find everything as they left it.
TEST_F(Repacking, BringsOutWhatWasEditedInside) {
    // The edits below are plain function pointers, and a lambda converts to one just when it
    // captures nothing. What they need is therefore static. Both variables must be set again after
    // each packing and before an edit runs.
    static _jpatcher* inner;
    static void* editor;
    static const auto at = [](const char* id) {
        return object_atom(jpatcher_getboxfromid(inner, gensym(id)));
    };
    static const auto set = [](atom object, const char* name, const atom& value) {
        jpatchercontroller_setattr(editor, 1, &object, gensym(name), -1, 1, &value);
    };
    // Finds the cord from b to c by its two ends at each call, since every case packs new boxes.
    static const auto cord = [] {
        return object_atom(jpatcher_getpatchline(inner, (_jbox*)at("b").value.as_obj, 0,
                                                 (_jbox*)at("c").value.as_obj, 0));
    };
    const struct {
        const char* name;
        void (*edit)();
    } cases[] = {
        {"groups",
         [] {
             // Before the packing, b and c are a group. This one takes c together with d instead,
             // so the groups outside have to change as well when the boxes come out.
             const atom both[] = {at("c"), at("d")};
             jpatchercontroller_jboxgroup_create(editor, 2, both);
         }},
        {"ungrouped",
         [] { jpatchercontroller_jboxgroup_delete(editor, 1, &(const atom&)at("b")); }},
        {"corners",
         [] {
             // Four numbers are two corners, at 150, 130 and 70, 130. They are set on the cord
             // itself, while the color in the next case goes through the controller.
             atom points[] = {float_atom(150), float_atom(130), float_atom(70), float_atom(130)};
             object_attr_setvalueof(cord().value.as_obj, "midpoints"_sym, 4, points);
         }},
        {"a cord's color and a disabled cord",
         [] {
             const _jrgba color{1, .5, 0, 1};
             // The cast to a const reference gives the atom that cord() returns an address. It
             // lives until the end of this call, so it must not be kept any longer.
             jpatchercontroller_setcolorattr(editor, 1, &(const atom&)cord(), "patchlinecolor"_sym,
                                             -1, &color);
             set(cord(), "disabled", long_atom(1));
         }},
        {"settings",
         [] {
             for (const char* const key : {"hidden", "presentation", "background", "ignoreclick"})
                 set(at("b"), key, long_atom(1));
             for (const char* const key : {"hint", "annotation", "varname"})
                 set(at("c"), key, symbol_atom("name"));
         }},
        {"places",
         [] {
             // Place and size both differ from what the box has, so neither can come out right by
             // accident.
             const _rect rect{200, 300, 90, 30};
             jpatchercontroller_setboxrect(editor, SETBOXRECT_RECORD, &(const atom&)at("c"),
                                           "patching_rect"_sym, &rect);
         }},
        {"removed", [] { jpatchercontroller_removeobjects(editor, 1, &(const atom&)at("c")); }},
        {"new boxes",
         [] {
             _jbox* const made =
                 new_box(inner, R"({"id": "n", "patching_rect": [300, 200, 50, 20]})", "testbox");
             // Connects the new box to d, which no cord has reached so far.
             jpatchercontroller_connectobjects(editor, made, 0, at("d").value.as_obj, 0, nullptr);
         }},
    };
    const auto file = [&] {
        _dictionary* const d = dictionary_new();
        jpatcher_appendtodictionary(p, d);
        jpatcher_sortdictionary(d);
        const std::string text = ::json(d);
        object_free(d);
        return text;
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        for (const auto& [id, place] :
             {std::pair("b", 50.0), {"c", 100.0}, {"d", 150.0}, {"a", 0.0}})
            add_box(id, 20, place);
        jpatchercontroller_connectobjects(x, box("a"), 0, box("b"), 0, nullptr);
        jpatchercontroller_connectobjects(x, box("b"), 0, box("c"), 0, nullptr);
        // Gives the packing a group to carry in, which the first two cases then change.
        jpatchercontroller_jboxgroup_create(x, 2, boxes("b c").data());
        const atom colored = object_atom(box("c"));
        const atom hint = symbol_atom("first");
        // The test collects five states in order: first, then before with the hint, then packed,
        // then edited inside, then unpacked. Those that undo can reach are kept as text to compare
        // with.
        const std::string first = file();
        jpatchercontroller_setattr(x, 1, &colored, "hint"_sym, -1, 1, &hint);
        const std::string before = file();
        ASSERT_EQ(send("encapsulate", boxes("b c d")), 0);
        // Points the static variables at the subpatcher of this case, as those of the case before
        // are gone.
        inner = (_jpatcher*)jbox_get_object(packed());
        editor = jpatcher_get_controller(inner);
        c.edit();
        const std::string edited = file();

        ASSERT_EQ(send("deencapsulate", {object_atom(packed())}), 0);
        const std::string unpacked = file();
        // Undoing the unpacking must give the subpatcher with its edits, not the one that was
        // first packed.
        jpatchercontroller_undo(x);
        EXPECT_EQ(file(), edited);
        // Shows that the edit changes the text at all. If it did not, the comparisons below could
        // not tell the two states apart.
        EXPECT_NE(unpacked, before);
        for (int i = 0; i < 2; ++i) {
            // Going back, the packing is undone first with the edits kept, which equals the
            // unpacked state. The next undo takes the edits away as a step of their own, and the
            // third one removes the hint.
            for (const std::string& wanted : {unpacked, before, first}) {
                jpatchercontroller_undo(x);
                EXPECT_EQ(file(), wanted);
            }
            // The same way forward: the hint, then the edits on the boxes outside, then the
            // packing. After these three redos the loop starts again from the same state.
            for (const std::string& wanted : {before, unpacked, edited}) {
                jpatchercontroller_redo(x);
                EXPECT_EQ(file(), wanted);
            }
        }
        // Freeing a box takes it off the list, which is what ends this loop. All have to go, as
        // the next case makes boxes with the same ids.
        while (jpatcher_boxlist(p)->count)
            object_free(jpatcher_boxlist(p)->head->thing);
    }
}

// Nobody has seen the subpatcher, in which a text may have any size until then.
TEST_F(Repacking, BringsOutTextsInASizeThatFits) {
    // The outer patcher has to be visible and its boxes updated before the height is read, so that
    // it is the height the text needs in one line.
    show(p);
    jpatcher_update_boxes_before_vis(p);
    make(R"("id": "i", "zubclass": "newobj", "text": "int 9", "patching_rect": [10, 10, 50, 22])");
    const double height = box("i")->patching_rect.height;
    ASSERT_EQ(send("encapsulate", boxes("i")), 0);
    const atom i = symbol_atom("i");
    // Three times as high as needed, but with a width somebody may have chosen. Outside, the width
    // of 55 has to stay while the height goes back to that of one line.
    const _rect rect{10, 10, 55, 3 * height};
    jpatchercontroller_setboxrect(jpatcher_get_controller(jbox_get_object(packed())),
                                  SETBOXRECT_RECORD, &i, "patching_rect"_sym, &rect);
    jpatchercontroller_undo(x);
    EXPECT_EQ(box("i")->patching_rect.width, 55);
    EXPECT_EQ(box("i")->patching_rect.height, height);
}

// A preset finds the boxes whose ids were taken outside.
TEST_F(Repacking, BringsOutPresetsThatWereMadeInside) {
    add_box("a", 10, 10);
    add_box("b", 10, 50);
    ASSERT_EQ(send("encapsulate", boxes("b")), 0);
    // The box made inside has the id "a", which is taken outside. It comes out under the id of the
    // packed box, a hyphen and its own: from a box "obj-7" it would be "obj-7-a".
    const std::string renamed = packed()->id->name + std::string("-a");
    auto* const inner = (_jpatcher*)jbox_get_object(packed());
    _jbox* const slider = new_box(inner, R"({"id": "a"})", "slider");
    _jbox* const preset = new_box(inner, R"({"id": "stored"})", "preset");
    ASSERT_TRUE(slider && preset);
    send_text(slider, 0, "set 5");
    // The slot refers to the slider by the id it has inside, so the data of the preset must be
    // changed along with that id.
    send_text(preset, 0, "store 1");
    for (int i = 0; i < 2; ++i) {
        jpatchercontroller_undo(x);
        ASSERT_TRUE(box("stored") && box(renamed.c_str()));
        // Moves the slider away from the stored 5, so that the answer 5 can come from nothing but
        // the recalled slot.
        send_text(object(renamed.c_str()), 0, "set 9");
        send_text(object("stored"), 0, "1");
        EXPECT_EQ(answer(renamed.c_str(), "bang"), "out: int 5");
        jpatchercontroller_redo(x);
    }
}

// A slot that is stored meanwhile still has them, but not those that were deleted.
TEST_F(Repacking, KeepsPackedBoxesInTheSlotsOfPresets) {
    _jbox* const preset = new_box(p, R"({"id": "stored"})", "preset");
    for (const char* const id : {"a", "b", "c", "d"}) {
        new_box(p, ("{\"id\": \"" + std::string(id) + "\"}").c_str(), "slider");
        send_text(object(id), 0, "set 5");
    }
    // Another patcher with boxes that have the ids b and d. Once those in p are deleted, the
    // preset must not take these for them.
    new_box(p, R"({"id": "others", "text": "p", "patcher": {"boxes": [
        {"box": {"zubclass": "slider", "id": "b"}}, {"box": {"zubclass": "slider", "id": "d"}}]}})",
            "newobj");
    // Stores twice, so that the second time meets a slot that is already filled, and tells whether
    // the notice about controls in other patchers was posted. The first call of posted() drops
    // what was there before.
    const auto store = [&] {
        posted();
        for (int i = 0; i < 2; ++i)
            send_text(preset, 0, "store 1");
        return posted().find("Controls in other patchers aren't saved") != std::string::npos;
    };
    store();
    ASSERT_EQ(send("encapsulate", boxes("d")), 0);
    // Packing and undoing it leaves d outside again. It must count as an ordinary box after that,
    // so that deleting it takes it out of the slot.
    jpatchercontroller_undo(x);
    object_free(box("b"));
    object_free(box("d"));
    EXPECT_FALSE(store());
    // Just a and c are left, each with its 5. Neither the deleted b and d nor those in the other
    // patcher appear.
    EXPECT_EQ(saved_box(preset, "preset_data"),
              R"([{"number":1,"data":[5,"a","slider","int",5,5,"c","slider","int",5]}])");
    // Sends a through a deletion that is undone and a packing that is undone and redone. It ends
    // up packed, and the slot should still know it after all that.
    send("removeobjects", boxes("a"));
    jpatchercontroller_undo(x);
    ASSERT_EQ(send("encapsulate", boxes("a")), 0);
    jpatchercontroller_undo(x);
    jpatchercontroller_redo(x);
    send_text(object("c"), 0, "set 6");
    EXPECT_TRUE(store());
    // The slider outside is stored with its new 6. The packed one can't be read from here, so it
    // keeps the 5 from the slot, and the notice is posted.
    EXPECT_EQ(saved_box(preset, "preset_data"),
              R"([{"number":1,"data":[5,"c","slider","int",6,5,"a","slider","int",5]}])");
    // This one holds a subpatcher too, so packed() might return it instead of the box that is
    // meant in the next line.
    object_free(box("others"));
    ASSERT_EQ(send("deencapsulate", {object_atom(packed())}), 0);
    send_text(object("a"), 0, "set 9");
    send_text(preset, 0, "1");
    EXPECT_EQ(answer("a", "bang"), "out: int 5");
}

// ... while their objects keep what they got since, whichever step is undone.
TEST_F(Repacking, KeepsContentsWithAndWithoutTheEdits) {
    make(R"("id": "s", "zubclass": "slider")");
    send("encapsulate", boxes("s"));
    // The atom slider holds the subpatcher, and inside holds the box of the slider within it.
    const atom name = symbol_atom("name"), slider = object_atom(jbox_get_object(packed()));
    const atom inside = object_atom(jpatcher_getboxfromid(slider.value.as_obj, "s"_sym));
    // An edit by the controller, which undo takes back, in contrast to the value set by the
    // message after it, which no step may touch.
    jpatchercontroller_setattr(jpatcher_get_controller(slider.value.as_obj), 1, &inside, "hint"_sym,
                               -1, 1, &name);
    send_text(object("s"), 0, "set 77");
    const auto hint = [this] {
        return std::string(object_attr_getsym(object("s"), "hint"_sym)->name);
    };
    // The first undo brings the slider out with its hint, and the second takes the hint away. The
    // value stays 77 through both.
    for (const char* const wanted : {"name", ""}) {
        jpatchercontroller_undo(x);
        EXPECT_EQ(answer("s", "bang"), "out: int 77");
        EXPECT_EQ(hint(), wanted);
    }
    send_text(object("s"), 0, "set 78");
    // Both redos have the hint: the first puts the edit back on the box outside, and the second
    // packs it.
    for (int i = 0; i < 2; ++i) {
        jpatchercontroller_redo(x);
        EXPECT_EQ(answer("s", "bang"), "out: int 78");
        EXPECT_EQ(hint(), "name");
    }
}

// ... also those of boxes in a subpatcher among them, whenever a message changed them.
TEST_F(Repacking, KeepsContentsOneLevelDeeperWithAndWithoutTheEdits) {
    // Each round sends its message at a different moment. Moment 0 is before the packing, 1 is
    // after the edit inside, and 2 to 5 are the four steps of the first turn. So a whole second
    // turn follows even the latest change.
    constexpr int moments = 6;
    for (int when = 0; when < moments; ++when) {
        SCOPED_TRACE(when);
        make(R"("id": "verse", "zubclass": "newobj", "text": "p", "patcher": {"boxes": [
            {"box": {"zubclass": "newobj", "id": "i", "text": "int 7"}}]})");
        std::string known = "7";
        int moment = 0;
        // Looks the box up through its subpatcher at each call, as both may have been replaced by
        // the last step.
        const auto number = [&] {
            return jbox_get_object(jpatcher_getboxfromid(object("verse"), "i"_sym));
        };
        const auto pass = [&] {
            EXPECT_EQ(answer(number(), "bang"), "out: int " + known) << "before " << moment;
            // The question comes first and the change after it, so the new number is checked from
            // the next step on. known changes within the same expression and can't fall out of
            // step with the object.
            if (moment++ == when)
                send_text(number(), 0, "set " + (known = "20"));
        };
        pass();
        send("encapsulate", boxes("verse"));
        const atom hint = symbol_atom("hint"), verse = symbol_atom("verse");
        // Gives the packed subpatcher an edit, so that there are two steps to undo: the packing
        // and this hint.
        jpatchercontroller_setattr(jpatcher_get_controller(jbox_get_object(packed())), 1, &verse,
                                   "hint"_sym, -1, 1, &hint);
        pass();
        for (int turns = 2; turns--;) {
            for (const auto way : {jpatchercontroller_undo, jpatchercontroller_undo,
                                   jpatchercontroller_redo, jpatchercontroller_redo}) {
                way(x);
                pass();
            }
        }
        // Each turn ends with two redos, so everything is in the packed box and goes with it.
        object_free(packed());
    }
}

// What a box shows belongs to the settings that say where it comes from.
TEST_F(Repacking, KeepsWhatABoxShowedBeforeItShowedAnother) {
    const TestFolder files;
    files.write("one.zubpat", R"({"patcher": {"boxes": [{"box": {"zubclass": "inlet"}}]}})");
    files.write("none.zubpat", R"({"patcher": {"boxes": []}})");
    const Searched searched(files.id());
    const struct {
        long embed;
        const char* attribute;
        // The first row begins with the file and its one inlet. Embedding inside allows another
        // inlet to be added, hence "embedded 2". In the second row the way leads back to the file
        // and its one inlet. In the third, a file without inlets is embedded and gets one, hence
        // "embedded 1".
        atom value;
        const char *before, *after; // where it comes from, and how many inlets it has
    } cases[] = {
        {0, "embed", long_atom(1), "file 1", "embedded 2"},
        {1, "embed", long_atom(0), "embedded 2", "file 1"},
        {1, "name", symbol_atom("none.zubpat"), "embedded 2", "embedded 1"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.attribute) + " from " + c.before);
        make(R"("id": "b", "zubclass": "bpatcher", "name": "one.zubpat", "embed": )" +
             std::to_string(c.embed));
        const auto build = [](_jbox* shows) { // no file may be edited in its box
            auto* const shown = (_jpatcher*)jpatcher_subpatcherfrombox_withindex(shows, 0);
            // A patcher that has no folder isn't tied to a file and gets one more inlet. That
            // tells it from a fresh copy of the file, which has one less.
            if (!jpatcher_folder(shown))
                new_box(shown, "{}", "inlet");
        };
        const auto state = [this] {
            return std::string(object_attr_getlong(box("b"), "embed"_sym) ? "embedded " : "file ") +
                   std::to_string(jbox_numinlets(box("b")));
        };
        build(box("b"));
        ASSERT_EQ(state(), c.before);
        send("encapsulate", boxes("b"));
        void* const inner = jbox_get_object(packed());
        // The box inside the packed patcher, which is changed there and then gets its own
        // addition. What it showed before must still be there after two undos.
        const atom inside = object_atom(jpatcher_getboxfromid(inner, "b"_sym));
        jpatchercontroller_setattr(jpatcher_get_controller(inner), 1, &inside, gensym(c.attribute),
                                   -1, 1, &c.value);
        build((_jbox*)inside.value.as_obj);
        // One undo unpacks the box with its new setting, and the next takes the setting back
        // together with what was shown then. The two redos lead forward again, and the last of
        // them packs.
        for (int i = 0; i < 2; ++i) {
            jpatchercontroller_undo(x);
            EXPECT_EQ(state(), c.after);
            jpatchercontroller_undo(x);
            EXPECT_EQ(state(), c.before);
            jpatchercontroller_redo(x);
            EXPECT_EQ(state(), c.after);
            jpatchercontroller_redo(x);
        }
        object_free(packed());
    }
}

// It may have been renamed, or written by another program.
TEST_F(Repacking, KeepsATextWhateverBecomesOfItsFile) {
    const TestFolder files;
    for (const char* const name : {"notes.txt", "other.txt", "part.zubpat"})
        files.write(name, "{}");
    const Searched searched(files.id());
    const std::string notes = (files.folder / "notes.txt").string();
    // The three roads all take the box away and bring it back: by undoing a deletion, by undoing a
    // packing, or by pasting what was cut. On each of them the object might read its file again.
    const auto remove = [this] {
        send("removeobjects", boxes("t"));
        jpatchercontroller_undo(x);
    };
    const auto pack = [this] {
        send("encapsulate", boxes("t"));
        jpatchercontroller_undo(x);
    };
    const auto cut = [this] {
        atom self = object_atom(box("t"));
        jpatchercontroller_cutboxes(x, 1, &self);
        jpatchercontroller_paste(x);
    };
    const struct {
        const char* what;
        std::function<void()> edit;
    } roads[] = {{"removed", remove}, {"packed", pack}, {"cut", cut}};
    // Twelve rounds: the file is named in the text of the box or read by a message, the box takes
    // one of three roads, and the file is then either gone or has other words in it.
    for (const bool read : {false, true})
        for (const auto& road : roads)
            for (const char* const now : {"", "other\n"}) {
                SCOPED_TRACE(std::string(road.what) + (read ? ", read " : ", ") + now);
                files.write("notes.txt", "first\n");
                make(std::string(
                         R"("id": "t", "varname": "t", "zubclass": "newobj", "text": "text)") +
                     (read ? "" : " " + notes) + '"');
                // With a message, the text of the box says nothing about the file, so the content
                // can't be found again from the text alone.
                if (read)
                    send_text(object("t"), 0, "read " + notes);
                ASSERT_EQ(answer("t", "bang"), "out: first");
                files.write("notes.txt", now);
                // The empty entry stands for a file that is gone, so the file just written is
                // removed again.
                if (!*now)
                    std::filesystem::remove(files.folder / "notes.txt");
                road.edit();
                // Found by its scripting name, so that the check doesn't depend on the id the box
                // has after the road it took.
                _jbox* const after = (_jbox*)jpatcher_getnamedbox(p, "t"_sym);
                ASSERT_TRUE(after);
                EXPECT_EQ(answer(jbox_get_object(after), "bang"), "out: first");
                object_free(after);
            }

    // In a part, what messages have read goes on when somebody saves its original.
    files.write("notes.txt", "first\n");
    files.write("other.txt", "second\n");
    // Writes the part with room for another box in front of the text. The text keeps the id t, by
    // which its content can be matched when the part is read again.
    const auto write_part = [&](const char* more) {
        files.write("part.zubpat", R"({"patcher": {"boxes": [)" + std::string(more) + R"(
            {"box": {"zubclass": "newobj", "id": "t", "text": "text notes.txt"}}]}})");
    };
    write_part("");
    make(R"("id": "part", "zubclass": "bpatcher", "name": "part.zubpat")");
    const auto part = [this] {
        return (_jpatcher*)jpatcher_subpatcherfrombox_withindex(box("part"), 0);
    };
    const auto text = [&] { return jbox_get_object(jpatcher_getboxfromid(part(), "t"_sym)); };
    for (const char* const message : {"read other.txt", "append third"}) {
        SCOPED_TRACE(message);
        send_text(text(), 0, message);
        const std::string before = answer(text(), "bang");
        // Makes sure that the message changed the content. Otherwise a part that simply reads
        // notes.txt again would pass as well.
        EXPECT_NE(before, "out: first");
        write_part(R"({"box": {"zubclass": "slider"}}, )");
        // Tells the part that its file has changed, as if somebody had saved the original. text()
        // is evaluated again after it, because the box may be another one by then.
        object_method(part(), "filechanged"_sym);
        EXPECT_EQ(answer(text(), "bang"), before);
    }
    posted();
}

// Their boxes have the same names.
TEST_F(Repacking, KeepsApartWhatABoxShowsByTurns) {
    const TestFolder files;
    // Both files have the same boxes under the same ids. If contents were kept by id alone, those
    // of one file would turn up in the other.
    for (const char* const name : {"one.zubpat", "two.zubpat"})
        files.write(name, R"({"patcher": {"boxes": [
            {"box": {"zubclass": "slider", "id": "s"}},
            {"box": {"zubclass": "newobj", "id": "c", "text": "coll @embed 0"}}]}})");
    const Searched searched(files.id());
    const auto shown = [this] {
        return (_jpatcher*)jpatcher_subpatcherfrombox_withindex(box("b"), 0);
    };
    const auto inside = [=](const char* id) {
        return jbox_get_object(jpatcher_getboxfromid(shown(), gensym(id)));
    };
    const auto set = [=](const std::string& value) {
        send_text(inside("s"), 0, ("set " + value).c_str());
        send_text(inside("c"), 0, ("store 1 " + value).c_str());
    };
    // Joins the answers of the slider and the coll, so that one comparison covers a value and
    // stored data.
    const auto state = [=] { return answer(inside("s"), "bang") + answer(inside("c"), "1"); };
    const auto choose = [this](const char* attribute, const atom& value) {
        const atom self = symbol_atom("b");
        x->endtime = -1000; // a step of its own
        jpatchercontroller_setattr(x, 1, &self, gensym(attribute), -1, 1, &value);
    };
    // Declared outside the loop because the part after it starts from the last round, in which
    // two.zubpat was embedded and had 5.
    std::string second;
    for (const char* const embed : {"0", "1"}) {
        SCOPED_TRACE(embed);
        if (box("b"))
            object_free(box("b"));
        make(R"("id": "b", "zubclass": "bpatcher", "name": "one.zubpat", "embed": )" +
             std::string(embed));
        set("77");
        const std::string first = state();
        choose("name", symbol_atom("two.zubpat"));
        // The second file must not begin with the contents of the first, though its boxes are
        // named alike.
        ASSERT_NE(state(), first);
        set("5");
        second = state();
        for (int i = 0; i < 2; ++i) {
            jpatchercontroller_undo(x);
            EXPECT_EQ(state(), first);
            jpatchercontroller_redo(x);
            EXPECT_EQ(state(), second);
        }
    }

    // The same patcher from its file goes on, but its steps are edits of the file.
    choose("embed", long_atom(0));
    EXPECT_EQ(state(), second);
    object_method(shown(), "allowmod"_sym);
    new_box(shown(), R"({"id": "new"})");
    const atom hint = symbol_atom("new"), edited = symbol_atom("new");
    jpatchercontroller_setattr(jpatcher_get_controller(shown()), 1, &edited, "hint"_sym, -1, 1,
                               &hint);
    // Saving removes the star but leaves the steps, as the two lines below make sure. So the
    // patcher can still undo something while it has no unsaved edits.
    ASSERT_EQ(jpatcher_saveto(shown(), nullptr, "two.zubpat", files.id(), 0), 0);
    ASSERT_TRUE(jpatchercontroller_canundo(jpatcher_get_controller(shown())));
    ASSERT_FALSE(jpatcher_getdirty(shown()));
    set("6");
    const std::string third = state();
    jpatchercontroller_undo(x);
    // The embedded patcher comes back with the 6 that was set while the file was shown. The box
    // added to the file and the steps of its controller stay with the file.
    EXPECT_EQ(state(), third);
    EXPECT_FALSE(jpatcher_getboxfromid(shown(), "new"_sym));
    EXPECT_FALSE(jpatchercontroller_canundo(jpatcher_get_controller(shown())));
}

// Its edits wait for the box, or for whoever closes the document. Nothing in there plays on.
TEST_F(Repacking, KeepsAnEditedFileSilentThatABoxHasLeft) {
    itm_initclass();
    const TestFolder files;
    // Each file has a loadmess and a slider that feed the right inlets of two ints. Those keep a
    // number without sending it on, so a later "bang" tells whether anything was sent. Closing and
    // freeing both go to "ended".
    for (const char* const name : {"one.zubpat", "two.zubpat"})
        files.write(name, R"({"patcher": {"boxes": [
            {"box": {"zubclass": "newobj", "id": "begins", "text": "loadmess 1"}},
            {"box": {"zubclass": "newobj", "id": "plays", "text": "metro 1000"}},
            {"box": {"zubclass": "newobj", "id": "begun", "text": "int"}},
            {"box": {"zubclass": "slider", "id": "volume", "value": 10}},
            {"box": {"zubclass": "newobj", "id": "level", "text": "int"}},
            {"box": {"zubclass": "newobj", "id": "closes", "text": "closebang"}},
            {"box": {"zubclass": "newobj", "id": "ends", "text": "freebang"}},
            {"box": {"zubclass": "newobj", "id": "tells", "text": "s ended"}}], "lines": [
            {"patchline": {"source": ["begins", 0], "destination": ["begun", 1]}},
            {"patchline": {"source": ["volume", 0], "destination": ["level", 1]}},
            {"patchline": {"source": ["closes", 0], "destination": ["tells", 0]}},
            {"patchline": {"source": ["ends", 0], "destination": ["tells", 0]}}]}})");
    const Searched searched(files.id());
    make(R"("id": "b", "zubclass": "bpatcher", "name": "one.zubpat")");
    make(R"("id": "ended", "zubclass": "newobj", "text": "r ended")");
    receiver* const hears = receiver_new("ended");
    outlet_add(outlet_nth(object("ended"), 0), hears);
    const auto shown = [this] {
        return (_jpatcher*)jpatcher_subpatcherfrombox_withindex(box("b"), 0);
    };
    const auto inside = [](_jpatcher* patcher, const char* id) {
        return jbox_get_object(jpatcher_getboxfromid(patcher, gensym(id)));
    };
    // Asks the metro for its progress and looks for a wait in it. If the entry is missing, waits
    // stays 0 and the metro counts as stopped.
    const auto plays = [=](_jpatcher* patcher) {
        const Owned<_dictionary> progress(dictionary_new());
        object_method(inside(patcher, "plays"), "appendprogress"_sym, progress.get());
        long waits = 0;
        dictionary_getlong(progress.get(), "waits"_sym, &waits);
        return waits != 0;
    };
    const auto show = [this](const char* name) {
        const atom file = symbol_atom(name);
        object_method_typed(box("b"), "replace"_sym, 1, (atom*)&file, nullptr);
    };
    object_method(shown(), "allowmod"_sym);
    // The scripting name marks the edited patcher. A fresh copy from the file would not have it.
    jbox_set_varname(jpatcher_getboxfromid(shown(), "plays"_sym), "changed"_sym);
    jpatcher_set_dirty(shown(), 1);
    send_text(inside(shown(), "plays"), 0, "1");
    ASSERT_TRUE(plays(shown()));
    // The box leaves the file and returns to it at once. The edits must be the same, but the metro
    // that was running must stand still.
    show("two.zubpat");
    show("one.zubpat");
    ASSERT_TRUE(jpatcher_getnamedbox(shown(), "changed"_sym));
    EXPECT_FALSE(plays(shown()));
    EXPECT_EQ(answer(inside(shown(), "begun"), "bang"), "out: int 1");
    EXPECT_EQ(answer(inside(shown(), "level"), "bang"), "out: int 10"); // as the slider shows it
    heard();
    // The patcher has begun, so its closebang speaks when it is told to close. That it is heard
    // exactly once shows that leaving and returning added nothing.
    object_method(shown(), "closebang"_sym);
    EXPECT_EQ(heard(), "ended: bang");

    // Starts the metro again before the box leaves for good, so that the opened document could
    // play on if nothing stopped it.
    send_text(inside(shown(), "plays"), 0, "1");
    show("two.zubpat");
    files.write("one.zubpat", "{\"patcher\": {\"boxes\": []}}"); // by another program
    // Opens as documents the edited files that no box shows any longer, and returns their ids.
    // Just one.zubpat has edits, so there is one.
    const std::vector<symbol*> opened = bpatcher_openpages(p);
    ASSERT_EQ(opened.size(), 1);
    auto* const document = (_jpatcher*)jpatcher_frompatcherid(opened[0]);
    ASSERT_TRUE(document && jpatcher_getnamedbox(document, "changed"_sym));
    EXPECT_FALSE(plays(document));
    // Both ints are still at 0, so neither the loadmess nor the slider has sent anything in the
    // document.
    EXPECT_EQ(answer(inside(document, "begun"), "bang"), "out: int 0");
    EXPECT_EQ(answer(inside(document, "level"), "bang"), "out: int 0");
    EXPECT_TRUE(jpatcher_filediffers(document)); // saving asks
    heard();
    object_method(document, "closebang"_sym);
    object_free(document);
    EXPECT_EQ(heard(), ""); // it never began
    // The receiver is taken off the outlet before it is freed, since the box lives on until the
    // test is torn down.
    outlet_rm(outlet_nth(object("ended"), 0), hears);
    object_free(hears);
}

TEST_F(Repacking, KeepsWhatABoxShowsOfAFileThatCantBeRead) {
    const TestFolder files;
    const std::string whole = R"({"patcher": {"boxes": [
        {"box": {"zubclass": "newobj", "id": "a", "text": "int"}}]}})";
    files.write("two.zubpat", whole);
    const auto replace = [this](const char* name) {
        const atom file = symbol_atom(name);
        object_method_typed(box("b"), "replace"_sym, 1, (atom*)&file, nullptr);
    };
    const auto set = [this](const char* name, const atom& value) {
        const atom self = object_atom(box("b"));
        jpatchercontroller_setattr(x, 1, &self, gensym(name), -1, 1, &value);
    };
    const auto undo = [this] { jpatchercontroller_undo(x); };
    const struct {
        const char* what;
        std::function<void()> happens;
    } cases[] = {
        {"the same again", [&] { replace("one.zubpat"); }},
        {"the same by hand", [&] { set("name", symbol_atom("one")); }},
        {"another one and back", [&] { replace("two.zubpat"), replace("one.zubpat"); }},
        {"another one, undone", [&] { set("name", symbol_atom("two.zubpat")), undo(); }},
        {"an argument", [&] { set("args", long_atom(5)); }},
        {"an argument, undone", [&] { set("args", long_atom(5)), undo(); }},
        {"embedded, undone", [&] { set("embed", long_atom(1)), undo(); }},
        {"embedded and not", [&] { set("embed", long_atom(1)), set("embed", long_atom(0)); }},
    };
    for (const auto& c : cases)
        for (const bool gone : {true, false}) {
            SCOPED_TRACE(std::string(c.what) + (gone ? ", gone" : ", half written"));
            files.write("one.zubpat", whole);
            const Searched searched(files.id());
            make(R"("id": "b", "zubclass": "bpatcher", "name": "one.zubpat")");
            // The file is either gone or cut off after 40 characters, which leaves it in the
            // middle of its JSON.
            if (gone)
                std::filesystem::remove(files.folder / "one.zubpat");
            else
                files.write("one.zubpat", whole.substr(0, 40));
            // Keeps the change apart from the making of the box, so that an undo within a case
            // takes back that change alone.
            x->endtime = -1000;
            c.happens();
            void* const shown = jpatcher_subpatcherfrombox_withindex(box("b"), 0);
            EXPECT_TRUE(shown && jpatcher_getboxfromid(shown, "a"_sym));
            // Starts the next round with a new patcher. The framework calls SetUp before the test
            // and TearDown after it, so the order here has to be the reverse to keep the calls in
            // pairs.
            TearDown();
            SetUp();
        }
    posted();
}

// The patcher where the box is pasted has a file of that name beside it.
TEST_F(Repacking, KeepsUnsavedEditsApartFromAnotherFileOfTheirName) {
    const TestFolder files;
    // The box in each file has the id of its folder, which later tells whose patcher is shown.
    for (const char* const folder : {"one", "two"})
        files.write(std::string(folder) + "/part.zubpat",
                    R"({"patcher": {"boxes": [{"box": {"zubclass": "newobj", "id": ")" +
                        std::string(folder) + R"(", "text": "int"}}]}})");
    for (const char* const record : {R"("zubclass": "newobj", "text": "part")",
                                     R"("zubclass": "bpatcher", "name": "part.zubpat")"}) {
        SCOPED_TRACE(record);
        const auto part = [&] {
            return (_jpatcher*)jpatcher_subpatcherfrombox_withindex(box("b"), 0);
        };
        {
            // The first folder is searched just within this block. When the box is pasted, the
            // name "part" leads to the file in the second folder, so the name alone would give the
            // wrong patcher.
            const Searched one(files.id("one"));
            make(R"("id": "b", )" + std::string(record));
            object_method(part(), "allowmod"_sym);
            jpatcher_set_dirty(part(), 1);
        }
        const Searched two(files.id("two"));
        send("cut", boxes("b"));
        jpatchercontroller_paste(x);
        // Folder, contents and unsaved state must all be those of the first file.
        EXPECT_EQ(part()->path, files.id("one"));
        EXPECT_TRUE(jpatcher_getboxfromid(part(), "one"_sym));
        EXPECT_TRUE(jpatcher_getdirty(part()));
        object_free(box("b"));
    }
    posted();
}

// Somebody says where the file is now, or chooses another one of its name.
TEST_F(Repacking, ShowsAFileFromAnotherFolderInPlaceOfOneThatIsGone) {
    const TestFolder files;
    const auto write = [&](const char* name, const char* id) {
        files.write(name, R"({"patcher": {"boxes": [{"box": {"zubclass": "newobj", "id": ")" +
                              std::string(id) + R"(", "text": "int"}}]}})");
    };
    const auto name = [&](const char* place) { return (files.folder / place).string(); };
    // Tells the files apart by the id of the box in them, and is false too when the box shows
    // nothing.
    const auto shows = [&](const char* id) {
        void* const shown = jpatcher_subpatcherfrombox_withindex(box("b"), 0);
        return shown && jpatcher_getboxfromid(shown, gensym(id));
    };
    write("new/one.zubpat", "moved");
    for (const bool byhand : {false, true}) {
        SCOPED_TRACE(byhand);
        write("old/one.zubpat", "first");
        make(R"("id": "b", "zubclass": "bpatcher", "name": ")" + name("old/one.zubpat") + '"');
        std::filesystem::remove_all(files.folder / "old");
        // The old place is named first, where there is nothing any more, so what is shown stays.
        // The new place has a file, and that takes over.
        for (const auto& [place, id] :
             {std::pair("old/one.zubpat", "first"), {"new/one.zubpat", "moved"}}) {
            const atom self = object_atom(box("b")), file = symbol_atom(name(place).c_str());
            if (byhand)
                jpatchercontroller_setattr(x, 1, &self, "name"_sym, -1, 1, &file);
            else
                object_method_typed(box("b"), "replace"_sym, 1, (atom*)&file, nullptr);
            EXPECT_TRUE(shows(id)) << place;
        }
        object_free(box("b"));
    }
    // Also where its name alone finds it. Undo brings back what was there, and unsaved edits stay.
    for (const char* const record :
         {R"("zubclass": "newobj", "text": "one")", R"("zubclass": "bpatcher", "name": "one")"})
        for (const bool edited : {false, true}) {
            SCOPED_TRACE(std::string(record) + (edited ? ", edited" : ""));
            // Removes the new folder that earlier rounds have filled, so that the name "one" leads
            // to the old file to begin with.
            std::filesystem::remove_all(files.folder / "new");
            write("old/one.zubpat", "first");
            const Searched old(files.id("old"));
            make(R"("id": "b", )" + std::string(record));
            std::filesystem::remove(files.folder / "old/one.zubpat");
            write("new/one.zubpat", "moved");
            const Searched now(files.id("new"));
            // The name would lead to the new file by now, but undoing a deletion has to bring back
            // what the box showed, even if its file is gone.
            send("removeobjects", boxes("b"));
            jpatchercontroller_undo(x);
            EXPECT_TRUE(shows("first"));
            if (edited) {
                auto* const part = (_jpatcher*)jpatcher_subpatcherfrombox_withindex(box("b"), 0);
                object_method(part, "allowmod"_sym);
                jpatcher_set_dirty(part, 1);
            }
            // An object with text is given its name by typing, while a bpatcher has no text field
            // and gets a message. Both ask for "one" anew.
            if (const atom file = symbol_atom("one"); box("b")->textfield) {
                jpatchercontroller_beginentertext(x, box("b"));
                jpatchercontroller_entertext(x, box("b"), 1, "one");
            } else {
                object_method_typed(box("b"), "replace"_sym, 1, (atom*)&file, nullptr);
            }
            EXPECT_TRUE(shows(edited ? "first" : "moved"));
            auto* const shown = (_jpatcher*)jpatcher_subpatcherfrombox_withindex(box("b"), 0);
            // With unsaved edits the patcher from the old folder stays, and without them the file
            // that is found now replaces it.
            EXPECT_EQ(shown->path, files.id(edited ? "old" : "new"));
            object_free(box("b"));
        }
    posted();
}

TEST_F(Repacking, ShowsAFileOnceItIsBack) {
    const TestFolder files;
    const auto write = [&](const char* id) {
        files.write("one.zubpat",
                    R"({"patcher": {"boxes": [{"box": {"zubclass": "newobj", "id": ")" +
                        std::string(id) + R"(", "text": "int"}}]}})");
    };
    const auto shows = [&](const char* id) {
        void* const shown = jpatcher_subpatcherfrombox_withindex(box("b"), 0);
        return shown && jpatcher_getboxfromid(shown, gensym(id));
    };
    write("first");
    const Searched searched(files.id());
    make(R"("id": "b", "zubclass": "newobj", "text": "one")");
    std::filesystem::remove(files.folder / "one.zubpat");
    // Deleting and undoing leaves the box with a patcher whose file doesn't exist, and that is the
    // state in which the file comes back.
    send("removeobjects", boxes("b"));
    jpatchercontroller_undo(x);
    EXPECT_TRUE(shows("first"));
    write("now");
    // Waits at most 500 times 10 milliseconds, about five seconds. Each round also moves the time
    // of the test on and runs what is due, as real sleeping alone would not let the scheduler act.
    for (int i = 0; i < 500 && !shows("now"); ++i) { // the system tells it a little later
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
        pass_time(1001);
        sched_dequeue();
    }
    EXPECT_TRUE(shows("now"));
    posted();
}

TEST_F(Repacking, KeepsTheEditsOfAFileThatIsDamagedMeanwhile) {
    const TestFolder files;
    const char* const whole = R"({"patcher": {"boxes": [
        {"box": {"zubclass": "newobj", "id": "a", "text": "int"}}]}})";
    files.write("one.zubpat", whole);
    files.write("two.zubpat", whole);
    const Searched searched(files.id());
    make(R"("id": "b", "zubclass": "bpatcher", "name": "one.zubpat")");
    // Returns the patcher that the box shows afterwards, which may be null if the file could not
    // be shown.
    const auto show = [this](const char* name) {
        const atom file = symbol_atom(name);
        object_method_typed(box("b"), "replace"_sym, 1, (atom*)&file, nullptr);
        return (_jpatcher*)jpatcher_subpatcherfrombox_withindex(box("b"), 0);
    };
    auto* const page = (_jpatcher*)jpatcher_subpatcherfrombox_withindex(box("b"), 0);
    object_method(page, "allowmod"_sym);
    // Marks the patcher so that it can be told from one read anew. Both texts written below lack
    // this name.
    jbox_set_varname(jpatcher_getboxfromid(page, "a"_sym), "changed"_sym);
    jpatcher_set_dirty(page, 1);
    show("two.zubpat");
    // First the file breaks off in the middle, then it is whole again. In neither case may reading
    // it push the edits aside.
    for (const char* const text : {"{\"patcher\": {", whole}) {
        files.write("one.zubpat", text);
        _jpatcher* const back = show("one.zubpat");
        ASSERT_TRUE(back) << text;
        EXPECT_TRUE(jpatcher_getnamedbox(back, "changed"_sym)) << text;
        EXPECT_TRUE(patcher_hasfileedits(back)) << text;
    }

    show("two.zubpat");
    // This time the file breaks while the box shows another one, so the edits have to come from
    // what was kept and not from the disk.
    files.write("one.zubpat", "{\"patcher\": {");
    const std::vector<symbol*> opened = bpatcher_openpages(p);
    ASSERT_EQ(opened.size(), 1);
    auto* const document = (_jpatcher*)jpatcher_frompatcherid(opened[0]);
    EXPECT_TRUE(jpatcher_getnamedbox(document, "changed"_sym));
    EXPECT_TRUE(jpatcher_getdirty(document));
    object_free(document);
    posted();
}

// The bar of the window says "coll: The file has changed", and leads there.
TEST_F(Repacking, LeavesNoticesTheirObject) {
    // Stands in for the frame of a window: whoever asks the view for it gets the view itself. The
    // plus turns the lambda into a function pointer, which can then be cast to a method.
    object_addmethod(
        show(p), (method) + [](void* view, void** frame) -> void* { return *frame = view; },
        "getframecomponent_nosearch", ATYPE_CANT, 0);
    const atom self = symbol_atom("b");
    const auto undo = [this] { jpatchercontroller_undo(x); };
    const auto redo = [this] { jpatchercontroller_redo(x); };
    // The order matters, as each road begins where the last one ended: what is undone was packed
    // just before, and what is unpacked was packed again.
    const std::pair<const char*, std::function<void()>> roads[] = {
        {"packed", [&] { send("encapsulate", boxes("b")); }},
        {"packing undone", undo},
        {"packed again", redo},
        {"unpacked", [&] { send("deencapsulate", {object_atom(packed())}); }},
        {"deleted, then undone", [&] { send("removeobjects", boxes("b")), undo(); }},
        {"cut and pasted", [&] { send("cut", {self}), jpatchercontroller_paste(x); }},
    };
    for (const char* const record :
         {R"("zubclass": "newobj", "text": "coll")", R"("zubclass": "slider")",
          R"("zubclass": "newobj", "text": "p part", "patcher": {"boxes": []})"}) {
        make(std::string(R"("id": "b", )") + record);
        jpatcher_notice(p, object("b"), "The file has changed");
        for (const auto& [what, happens] : roads) {
            SCOPED_TRACE(std::string(record) + ", " + what);
            happens();
            // The notice is asked which object it belongs to. This must be the one that b has now,
            // even where a step has made a new object in place of the old.
            void* named = nullptr;
            jpatcher_get_obtrusiveerror(p, 0, &named, nullptr, nullptr, nullptr, nullptr, nullptr,
                                        nullptr);
            EXPECT_TRUE(named && named == object("b"));
        }
        // The notice and the box both go, so that notice 0 belongs to the next kind of box.
        jpatcher_clearall_obtrusiveerrors(p);
        send("removeobjects", boxes("b"));
    }
}

// As whoever closes the document would lose them. Once is enough, and where the edits are, or were
// saved, nobody has to be asked.
TEST_F(Repacking, AsksAboutEditsOfAFileThatOnlyUndoHas) {
    const TestFolder files;
    const char* const empty = R"({"patcher": {"boxes": []}})";
    files.write("part.zubpat", empty);
    files.write("other.zubpat", empty);
    // A file that itself has a box b showing part.zubpat. With it the part can be edited at two
    // depths, always under the same id.
    files.write("outer.zubpat", R"({"patcher": {"boxes": [
        {"box": {"zubclass": "newobj", "id": "b", "text": "part"}}]}})");
    const Searched searched(files.id());
    const auto type = [this](const char* text) {
        jpatchercontroller_beginentertext(x, box("b"));
        jpatchercontroller_entertext(x, box("b"), 0, text);
    };
    const auto remove = [this] { send("removeobjects", boxes("b")); };
    const auto undo = [this] { jpatchercontroller_undo(x); };
    const auto part_in = [](_jpatcher* around) {
        return (_jpatcher*)jpatcher_subpatcherfrombox_withindex(
            jpatcher_getboxfromid(around, "b"_sym), 0);
    };
    const auto part = [&] { return part_in(p); };
    // Adds a box with the id i and marks the patcher as unsaved. That box is later the proof that
    // an opened document has the edits and isn't just the file.
    const auto edit = [](_jpatcher* one) {
        object_method(one, "allowmod"_sym);
        newobject_sprintf(one, "@zubclass newobj @id i @text \"int 477\"");
        jpatcher_set_dirty(one, 1);
    };
    const auto remove_in = [](_jpatcher* around) {
        const atom inner = object_atom(jpatcher_getboxfromid(around, "b"_sym));
        jpatchercontroller_removeobjects(around->controller, 1, &inner);
    };
    const auto save_to = [&](_jpatcher* one, const char* name) {
        jpatcher_saveto(one, nullptr, name, files.id(), 0);
    };
    const auto save = [&](const char* name) { save_to(part(), name); };
    const atom self = symbol_atom("b"), other = symbol_atom("other.zubpat");
    const struct {
        // asks is how many documents have to be opened for edits that no box shows any more. Rows
        // without a record of their own use an object with text.
        const char* what;
        std::function<void()> happens;
        size_t asks;
        const char* record = R"("zubclass": "newobj", "text": "part")";
    } cases[] = {
        {"deleted", remove, 1},
        {"another text", [&] { type("int"); }, 1},
        {"mistyped", [&] { type("parrt"); }, 1},
        {"another text, then deleted", [&] { type("part 2"), remove(); }, 1},
        {"another text and back", [&] { type("int"), type("part"); }, 1},
        {"made, then undone", undo, 1},
        {"another file",
         [&] { jpatchercontroller_setattr(x, 1, &self, "name"_sym, -1, 1, &other); }, 1,
         R"("zubclass": "bpatcher", "name": "part.zubpat")"},
        {"packed and deleted",
         [&] {
             // The deleted box is the packed one, so the edited part lies one level down in what
             // undo keeps.
             send("encapsulate", boxes("b"));
             const atom all = object_atom(packed());
             jpatchercontroller_removeobjects(x, 1, &all);
         },
         1},
        {"nothing", [] {}, 0},
        {"deleted, then undone", [&] { remove(), undo(); }, 0},
        {"other arguments", [&] { type("part 2"); }, 0},
        {"packed", [&] { send("encapsulate", boxes("b")); }, 0},
        {"cut and pasted", [&] { send("cut", {self}), jpatchercontroller_paste(x); }, 0},
        {"saved", [&] { save("part.zubpat"), remove(); }, 0},
        {"other arguments, saved, deleted", [&] { type("part 2"), save("part.zubpat"), remove(); },
         0},
        {"other arguments, saved elsewhere, deleted",
         [&] { type("part 2"), save("new.zubpat"), remove(); }, 0},
        {"other arguments, given up, deleted",
         [&] {
             // The edits are given up on purpose here, so although the file never got them, nobody
             // is to be asked.
             type("part 2");
             jpatcher_marksaved(part());
             jpatcher_giveupedits(part());
             remove();
         },
         0},
        {"other arguments, saved, edited, deleted",
         [&] { type("part 2"), save("part.zubpat"), edit(part()), remove(); }, 1},
        {"saved, then edited in another part, saved there, deleted",
         [&] {
             // The text "outer" puts another file into the box, and that one shows the part in its
             // own b. The edit is made there, the arguments of the outer file change, and the part
             // is saved there, so nothing is left to ask.
             save("part.zubpat"), type("outer"), edit(part_in(part())), type("outer 2");
             save_to(part_in(part()), "part.zubpat"), remove();
         },
         0},
        {"saved, then edited in another part, deleted",
         [&] {
             // The same way without the second saving. The first one doesn't cover the edit that
             // came after it, so one document is opened.
             save("part.zubpat"), type("outer"), edit(part_in(part())), type("outer 2");
             remove();
         },
         1},
        {"deleted, undone, saved, redone",
         [&] { remove(), undo(), save("part.zubpat"), jpatchercontroller_redo(x); }, 0},
        {"embedded",
         [&] {
             // Once embedded, the edits belong to p and are saved with it.
             const atom on = long_atom(1);
             jpatchercontroller_setattr(x, 1, &self, "embed"_sym, -1, 1, &on);
         },
         0, R"("zubclass": "bpatcher", "name": "part.zubpat")"},
        {"cut and pasted twice, one deleted",
         [&] {
             send("cut", {self}), jpatchercontroller_paste(x), jpatchercontroller_paste(x);
             const atom last = object_atom(jpatcher_boxlist(p)->head->thing);
             jpatchercontroller_removeobjects(x, 1, &last);
         },
         1},
        {"cut, pasted in a subpatcher, brought back, deleted there",
         [&] {
             make(R"("id": "p", "zubclass": "newobj", "text": "p")");
             auto* const inside = (_jpatcher*)jbox_get_object(box("p"));
             // The cut box is pasted into the subpatcher, and undoing the cut in x brings it back
             // to p as well. Then just the pasted one is deleted.
             send("cut", {self}), jpatchercontroller_paste(inside->controller), undo();
             const atom pasted = object_atom(jpatcher_boxlist(inside)->head->thing);
             jpatchercontroller_removeobjects(inside->controller, 1, &pasted);
         },
         1},
        {"cut, pasted in another document, saved there, closed",
         [&] {
             _jpatcher* const song = new_patcher();
             send("cut", {self}), jpatchercontroller_paste(song->controller);
             // Saved from another document, which is closed right after. The steps of x still hold
             // the cut box, but its edits have reached the file.
             save_to(part_in(song), "part.zubpat");
             object_free(song);
         },
         0},
        {"deleted in a subpatcher that is deleted",
         [&] {
             send("encapsulate", boxes("b"));
             // The packed box is noted before the part inside it is deleted, so that it can still
             // be named after its subpatcher is empty. Two deletions around one part ask once.
             const atom all = object_atom(packed());
             remove_in((_jpatcher*)jbox_get_object(packed()));
             jpatchercontroller_removeobjects(x, 1, &all);
         },
         1},
        {"deleted in a subpatcher and in its copy",
         [&] {
             send("encapsulate", boxes("b"));
             auto* const first = (_jpatcher*)jbox_get_object(packed());
             send("copy", {object_atom(packed())});
             jpatchercontroller_paste(x);
             for (const linklistelem* e = jpatcher_boxlist(p)->head; e; e = e->next)
                 if (auto* const inside = (_jpatcher*)jbox_get_object(e->thing)) {
                     // The copy gets an edit of its own, so the two parts differ from then on, and
                     // both have to be asked about.
                     if (inside != first)
                         edit(part_in(inside));
                     remove_in(inside);
                 }
         },
         2},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        files.write("part.zubpat", empty);
        make(std::string(R"("id": "b", "patching_rect": [10, 10, 50, 22], )") + c.record);
        ASSERT_TRUE(jpatcher_is_patcher(part()));
        edit(part());
        // Sets the making of the box apart from the step that follows, so that an undo in a case
        // goes back exactly one of them.
        x->endtime = -1000;
        c.happens();
        const std::vector<symbol*> opened = bpatcher_openpages(p);
        EXPECT_EQ(opened.size(), c.asks);
        // A second request finds nothing, as the first has already turned the edits into
        // documents.
        EXPECT_TRUE(bpatcher_openpages(p).empty());
        for (symbol* const each : opened) {
            auto* const document = (_jpatcher*)jpatcher_frompatcherid(each);
            EXPECT_TRUE(jpatcher_getdirty(document));
            EXPECT_EQ(document->filename, "part.zubpat"_sym);
            EXPECT_TRUE(jpatcher_getboxfromid(document, "i"_sym));
            // The opened documents are closed by the test. Nothing else here would do so.
            object_free(document);
        }
        TearDown();
        SetUp();
    }
    posted();
}

// Edited since, it isn't made anew, so what undo would have given it is for no other file either.
TEST_F(Repacking, KeepsTheEditsOfAFileWhoseArgumentsComeBack) {
    const TestFolder files;
    for (const char* const name : {"one.zubpat", "two.zubpat"})
        files.write(name, R"({"patcher": {"boxes": [
            {"box": {"zubclass": "newobj", "id": "a", "text": "int"}}]}})");
    const Searched searched(files.id());
    make(R"("id": "b", "zubclass": "bpatcher", "name": "one.zubpat", "args": ["left"])");
    const auto shown = [this] {
        return (_jpatcher*)jpatcher_subpatcherfrombox_withindex(box("b"), 0);
    };
    const atom self = symbol_atom("b"), right = symbol_atom("right");
    x->endtime = -1000; // a step of its own
    // Changes the arguments while the patcher is unedited. The edit comes after this step, so the
    // undo below would bring back a state without it.
    jpatchercontroller_setattr(x, 1, &self, "args"_sym, -1, 1, &right);
    object_method(shown(), "allowmod"_sym);
    jbox_set_varname(jpatcher_getboxfromid(shown(), "a"_sym), "changed"_sym);
    jpatcher_set_dirty(shown(), 1);
    jpatchercontroller_undo(x);
    ASSERT_TRUE(jpatcher_getnamedbox(shown(), "changed"_sym));
    // Leaves the file and returns to it. The edited patcher must be found again, and not the one
    // that was there before the arguments changed.
    for (const char* const name : {"two.zubpat", "one.zubpat"}) {
        const atom file = symbol_atom(name);
        object_method_typed(box("b"), "replace"_sym, 1, (atom*)&file, nullptr);
    }
    EXPECT_TRUE(jpatcher_getnamedbox(shown(), "changed"_sym));
    posted();
}

// Edits that its file lacks come and go with the patcher that is read from there.
TEST_F(Repacking, KeepsUnsavedEditsWhileABoxShowsWhatItEmbedded) {
    const TestFolder files;
    files.write("one.zubpat", R"({"patcher": {"boxes": [{"box": {"zubclass": "inlet"}}]}})");
    const Searched searched(files.id());
    make(R"("id": "b", "zubclass": "bpatcher", "name": "one.zubpat", "embed": 1)");
    make(R"("id": "s", "zubclass": "slider")");
    const auto shown = [this] {
        return (_jpatcher*)jpatcher_subpatcherfrombox_withindex(box("b"), 0);
    };
    const atom self = symbol_atom("b"), off = long_atom(0);
    // From here the box shows the patcher from its file. What it embedded is kept by the step.
    jpatchercontroller_setattr(x, 1, &self, "embed"_sym, -1, 1, &off);
    object_method(shown(), "allowmod"_sym);
    new_box(shown(), R"({"id": "second", "patching_rect": [90, 0, 20, 20]})", "inlet");
    jpatcher_set_dirty(shown(), 1);
    // The cord ends at the second inlet, which exists just in the unsaved patcher. Undo shows the
    // embedded one, which has a single inlet.
    jpatcher_connectobj(p, box("s"), 0, box("b"), 1, nullptr, 0, 0);
    for (int i = 0; i < 2; ++i) {
        jpatchercontroller_undo(x);
        EXPECT_FALSE(jpatcher_getboxfromid(shown(), "second"_sym));
        // The embedded patcher has no folder and the one from the file has, so this tells which of
        // the two is shown.
        EXPECT_FALSE(jpatcher_folder(shown()));
        jpatchercontroller_redo(x);
        EXPECT_TRUE(jpatcher_getboxfromid(shown(), "second"_sym));
        EXPECT_TRUE(jpatcher_folder(shown()));
        EXPECT_TRUE(jpatcher_getdirty(shown()));
        EXPECT_EQ(jbox_numinlets(box("b")), 2);
    }
}

// Files hold its range, too.
TEST_F(Repacking, BringsOutAParametersRange) {
    make(R"("id": "n", "zubclass": "number", "varname": "n", "parameter_enable": 1)");
    // Sets the range from 0 to top through the controller of the given patcher, so the same change
    // can be made outside and inside.
    const auto set = [](_jpatcher* patcher, double top) {
        const atom number = object_atom(jpatcher_getboxfromid(patcher, "n"_sym));
        const atom range[] = {float_atom(0), float_atom(top)};
        jpatchercontroller_setattr(jpatcher_get_controller(patcher), 1, &number,
                                   "_parameter_range"_sym, -1, 2, range);
    };
    const auto file = [this] {
        _dictionary* const d = dictionary_new();
        jpatcher_appendtodictionary(p, d);
        jpatcher_sortdictionary(d);
        const std::string text = ::json(d);
        object_free(d);
        return text;
    };
    // Collects four states in the order in which redo reaches them: without a range, with 64, with
    // 10 outside, and with 10 inside.
    std::vector<std::string> wanted{file()};
    set(p, 64);
    wanted.push_back(file());
    send("encapsulate", boxes("n"));
    set((_jpatcher*)jbox_get_object(packed()), 10);
    // Taken while packed, but added as the last of the four, since the undo in between first shows
    // the same range outside.
    const std::string inside = file();
    jpatchercontroller_undo(x);
    wanted.push_back(file());
    wanted.push_back(inside);
    EXPECT_NE(wanted[2], wanted[1]);
    for (int i = 0; i < 2; ++i) {
        // Starts from state 2. Two undos lead to 1 and 0, and three redos to 1, 2 and 3.
        for (const int k : {1, 0}) {
            jpatchercontroller_undo(x);
            EXPECT_EQ(file(), wanted[(size_t)k]);
        }
        for (const int k : {1, 2, 3}) {
            jpatchercontroller_redo(x);
            EXPECT_EQ(file(), wanted[(size_t)k]);
        }
        // Goes from state 3 back to 2, where the next round has to begin.
        jpatchercontroller_undo(x);
    }
}

// Mappings know a parameter by its name, which stays when the edits around it are undone.
TEST_F(Repacking, KeepsAParametersName) {
    make(R"("id": "n", "zubclass": "number", "varname": "n", "parameter_enable": 1)");
    send("encapsulate", boxes("n"));
    const atom number = object_atom(jpatcher_getboxfromid(jbox_get_object(packed()), "n"_sym));
    void* const editor = jpatcher_get_controller(jbox_get_object(packed()));
    const atom name = symbol_atom("deep"), hint = symbol_atom("hint");
    jpatchercontroller_setattr(editor, 1, &number, "_parameter_longname"_sym, -1, 1, &name);
    jpatchercontroller_setattr(editor, 1, &number, "hint"_sym, -1, 1, &hint);
    // The first undo unpacks with the hint in place, and the second removes the hint. The redos
    // bring it back and pack again. The long name was set just like the hint, but stays "deep" at
    // each step.
    for (const auto& [undo, hinted] :
         {std::pair(true, "hint"), {true, ""}, {false, "hint"}, {false, "hint"}}) {
        undo ? jpatchercontroller_undo(x) : jpatchercontroller_redo(x);
        EXPECT_STREQ(object_attr_getsym(object("n"), "_parameter_longname"_sym)->name, "deep");
        EXPECT_STREQ(object_attr_getsym(object("n"), "hint"_sym)->name, hinted);
    }
}

TEST_F(Repacking, BringsOutWhatTookThePlaceOfABox) {
    make(R"("id": "a", "zubclass": "slider", "varname": "a")");
    const atom first = object_atom(box("a"));
    const _rect rect{10, 20, 130, 22};
    // Gives the slider a width of 130, by which it is recognized when it comes back.
    jpatchercontroller_setboxrect(x, SETBOXRECT_RECORD, &first, "patching_rect"_sym, &rect);
    send("encapsulate", boxes("a"));
    auto* const inner = (_jpatcher*)jbox_get_object(packed());
    _dictionary* const d =
        parse(R"({"boxes": [{"box": {"zubclass": "newobj", "text": "int 7"}}]})");
    const atom old = object_atom(jpatcher_getboxfromid(inner, "a"_sym));
    // Puts an int in the place of the slider inside. It takes over the id a, as the next question
    // is answered by it.
    jpatchercontroller_replaceboxes(jpatcher_get_controller(inner), d, 1, &old, 0);
    object_free(d);
    ASSERT_EQ(answer("a", "bang"), "out: int 7");
    jpatchercontroller_undo(x);
    ASSERT_TRUE(box("a"));
    EXPECT_EQ(answer("a", "bang"), "out: int 7");
    // The first undo brought out the int. This one takes back the replacement alone, so the slider
    // stands outside with its old width.
    jpatchercontroller_undo(x); // that alone
    EXPECT_EQ(object_classname(box("a")), "slider"_sym);
    EXPECT_EQ(box("a")->patching_rect.width, 130);
    jpatchercontroller_redo(x);
    EXPECT_EQ(answer("a", "bang"), "out: int 7");
    jpatchercontroller_redo(x);
    ASSERT_FALSE(box("a"));
    EXPECT_EQ(answer("a", "bang"), "out: int 7");
}

TEST_F(Repacking, LeavesNoStarOnceAllIsUndone) {
    add_box("a", 10, 10);
    jpatcher_marksaved(p);
    send("encapsulate", boxes("a"));
    EXPECT_TRUE(jpatcher_getdirty(p));
    send("deencapsulate", {object_atom(packed())});
    jpatchercontroller_undo(x);
    // One undo for the unpacking and one for the packing lead back to the state that was marked as
    // saved.
    jpatchercontroller_undo(x);
    EXPECT_FALSE(jpatcher_getdirty(p));
}

TEST_F(Repacking, BeginsNothingAnew) {
    make(R"("id": "s", "zubclass": "slider", "patching_rect": [10, 90, 50, 22])");
    make(R"("id": "m", "zubclass": "newobj", "text": "loadmess 5",
            "patching_rect": [10, 10, 50, 22])");
    make(
        R"("id": "f", "zubclass": "newobj", "text": "freebang", "patching_rect": [90, 10, 50, 22])");
    jpatchercontroller_connectobjects(x, box("m"), 0, box("s"), 0, nullptr);
    jpatchercontroller_connectobjects(x, box("f"), 0, box("s"), 0, nullptr);
    make(R"("id": "n", "zubclass": "newobj", "text": "int 0", "patching_rect": [10, 150, 50, 22])");
    jpatchercontroller_connectobjects(x, box("s"), 0, box("n"), 0, nullptr);
    // "set" changes the slider without sending, so the int after it stays at 0 until something
    // makes the slider speak.
    send_text(object("s"), 0, "set 77");
    // Runs a step and asks the int first. A loadmess or freebang that fired again would have gone
    // through the slider and left a number there.
    const auto step = [&](const char* what, auto go) {
        go();
        EXPECT_EQ(answer("n", "bang"), "out: int 0") << what; // the slider has sent nothing
        EXPECT_EQ(answer("s", "bang"), "out: int 77") << what;
        // Asking the slider has just sent its 77 along the cord to the int, so that has to go back
        // to 0 before the next step.
        send_text(object("n"), 0, "set 0");
    };
    step("packed", [&] { send("encapsulate", boxes("s m f")); });
    step("undone", [&] { jpatchercontroller_undo(x); });
    step("redone", [&] { jpatchercontroller_redo(x); });
    step("unpacked", [&] { send("deencapsulate", {object_atom(packed())}); });
    step("unpacking undone", [&] { jpatchercontroller_undo(x); });
    step("unpacking redone", [&] { jpatchercontroller_redo(x); });
}

// What refers to a box, as the slots of a preset do, finds it again.
TEST_F(Repacking, KeepsIds) {
    for (const char* const id : {"a", "b"})
        add_box(id, 20, 50);
    ASSERT_EQ(send("encapsulate", boxes("a")), 0);
    // box() looks in p alone, so null here means that the box has really gone inside.
    EXPECT_EQ(box("a"), nullptr);
    ASSERT_EQ(send("deencapsulate", {object_atom(packed())}), 0);
    EXPECT_NE(box("a"), nullptr);
}

// The same text means the same object.
TEST_F(Repacking, KeepsAnObjectWhoseTextIsTypedAgain) {
    make(R"("id": "b", "zubclass": "newobj", "text": "accum 3")");
    send_text(object("b"), 0, "set 7");
    // Typing "accum 3" again keeps the sum of 7. "accum 4" is another text and makes a new object,
    // which starts at its argument 4.
    for (const auto& [text, answered] :
         {std::pair("accum 3", "out: int 7"), {"accum 4", "out: int 4"}}) {
        jpatchercontroller_beginentertext(x, box("b"));
        jpatchercontroller_entertext(x, box("b"), 0, text);
        EXPECT_EQ(answer("b", "bang"), answered) << text;
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

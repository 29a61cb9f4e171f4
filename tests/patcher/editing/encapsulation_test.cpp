// Packing boxes into a subpatcher and unpacking it.
#include "kernel/attributes/attributevalue.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/box.h"
#include "patcher/boxes/objectbox.h"
#include "patcher/boxsets/boxgroups.h"
#include "patcher/fields.h"
#include "patcher/saving/patcherfile.h"
#include "tests/patcher/support/edits.h"
#include "tests/patcher/support/records.h"
#include "tests/patcher/support/shippedboxes.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/objects.h"
#include "tests/support/searched.h"
#include "zub/class.h"
#include "zub/format.h"
#include "zub/jbox.h"
#include "zub/jpatchline.h"
#include "zub/legacy.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/outlet.h"
#include "zub/qelem.h"
#include "zub/style.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <set>

namespace {

// Each test builds a small patch in p, sends messages to its controller x and compares text
// descriptions of the patch before and after packing, unpacking, undo and redo. The text keeps
// comparisons apart from pointers, so boxes that a step replaces can still be matched by name.
class Encapsulation : public EditingTest {
protected:
    // Both indexes are 0, so a cord runs from the first outlet of one box to the first inlet of
    // the other. The boxes are given by id, not by the scripting name that cords() prints.
    void connect(const char* from, const char* to) const {
        jpatchercontroller_connectobjects(x, box(from), 0, box(to), 0, nullptr);
    }

    // "a>b b>c", sorted, by the names that boxes keep when they go into another patcher.
    static std::string cords(const _jpatcher* patcher) {
        std::vector<std::string> all;
        // A box without a scripting name, or with an empty one, goes by its class. A new
        // subpatcher therefore reads as "newobj" and its ports as "inlet" and "outlet".
        const auto name = [](_jbox* b) {
            const symbol* const given = jbox_get_varname(b);
            return std::string(given && *given->name ? given->name : object_classname(b)->name);
        };
        for (const linklistelem* e = jpatcher_linelist(patcher)->head; e; e = e->next)
            if (const auto* const line = (const _jpatchline*)e->thing)
                all.push_back(name(line->box1) + ">" + name(line->box2));
        // Sorting makes the text independent of the order in which the patcher holds its lines.
        // Duplicates stay, so two cords between boxes of the same names count as two.
        std::sort(all.begin(), all.end());
        std::string text;
        for (const std::string& each : all)
            text += (text.empty() ? "" : " ") + each;
        return text;
    }
    // Asks the controller which box it could unpack and takes the first, or gives null if there is
    // none. Tests call it again after undo or redo rather than keep an old pointer.
    _jbox* the_subpatcher() const {
        for (const linklistelem* e = jpatcher_boxlist(p)->head; e; e = e->next)
            if (jpatchercontroller_candeencapsulate(x, e->thing))
                return (_jbox*)e->thing;
        return nullptr;
    }
};

} // namespace

TEST_F(Encapsulation, KeepsAllCordsAndComesBack) {
    // The first entry fixes the element type as a pair of const char* and double, and the braced
    // entries after it take that type.
    for (const auto& [id, place] : {std::pair("a", 0.0), {"b", 50.0}, {"c", 100.0}, {"d", 150.0}})
        jbox_set_varname(add_box(id, 20, place), gensym(id));
    connect("a", "b");
    connect("b", "c");
    connect("c", "d");
    connect("a", "d");
    const std::string before = cords(p);
    EXPECT_EQ(before, "a>b a>d b>c c>d");

    EXPECT_EQ(send("encapsulate", boxes("b c")), 0);
    _jbox* const packed = the_subpatcher();
    ASSERT_NE(packed, nullptr);
    // With b and c packed, a>b becomes a>newobj and c>d becomes newobj>d. The cord a>d touches
    // neither packed box and must stay as it is.
    EXPECT_EQ(cords(p), "a>d a>newobj newobj>d");
    EXPECT_EQ(cords((_jpatcher*)jbox_get_object(packed)), "b>c c>outlet inlet>b");
    // The history after packing. Redo must bring back this same state, not add a step of its own.
    const std::string done = steps();

    // One undo has to bring back all four cords and take the subpatcher away, so packing counts as
    // a single step.
    jpatchercontroller_undo(x);
    EXPECT_EQ(cords(p), before);
    EXPECT_EQ(the_subpatcher(), nullptr);
    jpatchercontroller_redo(x);
    EXPECT_EQ(cords(p), "a>d a>newobj newobj>d");
    EXPECT_EQ(steps(), done);

    EXPECT_EQ(send("deencapsulate", {object_atom(the_subpatcher())}), 0);
    EXPECT_EQ(the_subpatcher(), nullptr);
    EXPECT_EQ(cords(p), before);
    // This undoes only the unpacking: the patch is packed again, and the earlier packing stays in
    // place.
    jpatchercontroller_undo(x);
    EXPECT_EQ(cords(p), "a>d a>newobj newobj>d");
}

// What is edited in the new subpatcher meanwhile is no step of the patcher around it.
TEST_F(Encapsulation, FindsItsPortsAgainAfterEditsInside) {
    // a, b and c will be packed while d, e and f stay outside. The three parallel cords share no
    // end, so the subpatcher needs three outlets.
    for (const auto& [id, place] :
         {std::pair("a", 0.0), {"b", 50.0}, {"c", 100.0}, {"d", 0.0}, {"e", 50.0}, {"f", 100.0}})
        jbox_set_varname(add_box(id, 20, place), gensym(id));
    for (const char* const each : {"ad", "be", "cf"})
        connect(std::string(1, each[0]).c_str(), std::string(1, each[1]).c_str());
    const std::string before = cords(p);
    EXPECT_EQ(send("encapsulate", boxes("a b c")), 0);
    // A function instead of a pointer, because undo takes the subpatcher away and redo puts one
    // back. It must not be called while the patch is unpacked, as the_subpatcher() is null then.
    const auto inner = [this] { return (_jpatcher*)jbox_get_object(the_subpatcher()); };
    // Follows each outer cord back through the subpatcher. Its outlet number picks an id from the
    // port order, the id gives the port box inside, and inner cords that end there name the real
    // source. With a's port at 0, an outer cord from outlet 0 to d gives "a>d".
    const auto ways = [&] { // through each outlet
        std::set<std::string> all;
        for (const linklistelem* e = jpatcher_linelist(p)->head; e; e = e->next) {
            const auto* const line = (const _jpatchline*)e->thing;
            const std::vector<symbol*> ports = jbox_getportorder(the_subpatcher(), true);
            const auto* const port = jpatcher_getboxfromid(inner(), ports[(size_t)line->outletnum]);
            for (const linklistelem* i = jpatcher_linelist(inner())->head; i; i = i->next)
                if (const auto* const way = (const _jpatchline*)i->thing; way->box2 == port)
                    all.insert(std::string(jbox_get_varname(way->box1)->name) + ">" +
                               jbox_get_varname(line->box2)->name);
        }
        return all;
    };
    using Ways = std::set<std::string>;
    ASSERT_EQ(ways(), (Ways{"a>d", "b>e", "c>f"}));
    const atom first = object_atom(
        jpatcher_getboxfromid(inner(), jbox_getportorder(the_subpatcher(), true).front()));
    // The port goes through the inner patcher's own controller, so x records nothing, yet the
    // outer cord that used it must go too.
    jpatchercontroller_removeobjects(jpatcher_get_controller(inner()), 1, &first);
    // Without the first port, b's moves from index 1 to 0 and c's from 2 to 1. Outer cords that
    // kept their old outlet numbers would lead to the wrong port or past the end.
    ASSERT_EQ(ways(), (Ways{"b>e", "c>f"}));
    // The second round starts from a subpatcher that redo has made, so the edit inside has to
    // survive more than one trip through the history.
    for (int i = 0; i < 2; ++i) {
        jpatchercontroller_undo(x);
        // Undo restores the outer patch as it was before packing, with a>d, although the port for
        // that cord was deleted inside.
        EXPECT_EQ(cords(p), before);
        jpatchercontroller_redo(x);
        ASSERT_NE(the_subpatcher(), nullptr);
        EXPECT_EQ(ways(), (Ways{"b>e", "c>f"}));
    }
}

TEST_F(Encapsulation, KeepsGroups) {
    show(p);
    // The place comes from the letter: a lies at 0, b at 50 and c at 100.
    for (const char* const id : {"a", "b", "c"})
        jbox_set_varname(add_box(id, 20, 50. * (*id - 'a')), gensym(id));
    // Joins the names of grouped boxes in sorted order. The result is readable because the names
    // are single letters: "ab" means a and b.
    const auto grouped = [](const _jpatcher* patcher) {
        std::string names;
        for (const linklistelem* e = jpatcher_boxlist(patcher)->head; e; e = e->next)
            if (auto* const each = (_jbox*)e->thing; jboxgroup_boxisgrouped(each))
                names += jbox_get_varname(each)->name;
        std::sort(names.begin(), names.end());
        return names;
    };
    const std::vector<atom> group = boxes("a b");
    ASSERT_EQ(jpatchercontroller_jboxgroup_create(x, 2, group.data()), 0);
    // c is packed along with the group but doesn't belong to it, so a result of "abc" would mean
    // that packing had grouped everything it moved.
    EXPECT_EQ(send("encapsulate", boxes("a b c")), 0);
    ASSERT_NE(the_subpatcher(), nullptr);
    EXPECT_EQ(grouped((_jpatcher*)jbox_get_object(the_subpatcher())), "ab");

    EXPECT_EQ(send("deencapsulate", {object_atom(the_subpatcher())}), 0);
    EXPECT_EQ(grouped(p), "ab");
    jpatchercontroller_undo(x);
    ASSERT_NE(the_subpatcher(), nullptr);
    EXPECT_EQ(grouped((_jpatcher*)jbox_get_object(the_subpatcher())), "ab");
    jpatchercontroller_redo(x);
    EXPECT_EQ(grouped(p), "ab");
}

// A clock that drives all gates needs one inlet, and so do the buttons of one gate.
TEST_F(Encapsulation, SharesPorts) {
    for (const auto& [id, place] : {std::pair("clock", 0.0),
                                    {"b1", 40.0},
                                    {"b2", 80.0},
                                    {"g1", 0.0},
                                    {"g2", 40.0},
                                    {"g3", 80.0}})
        jbox_set_varname(add_box(id, 20, place), gensym(id));
    for (const char* const gate : {"g1", "g2", "g3"})
        connect("clock", gate);
    connect("b1", "g3");
    connect("b2", "g3");
    const std::string before = cords(p);

    EXPECT_EQ(send("encapsulate", boxes("g1 g2 g3")), 0);
    _jbox* const packed = the_subpatcher();
    ASSERT_NE(packed, nullptr);
    // Five cords need two inlets. The three from clock share their source and the two into g3
    // share their destination, so each bundle can go through one port.
    EXPECT_EQ(jbox_numinlets(packed), 2);
    EXPECT_EQ(cords(p), "b1>newobj b2>newobj clock>newobj");
    // The clock's inlet feeds all three gates and the buttons' inlet feeds g3 alone, which is why
    // inlet>g3 appears twice.
    EXPECT_EQ(cords((_jpatcher*)jbox_get_object(packed)), "inlet>g1 inlet>g2 inlet>g3 inlet>g3");

    EXPECT_EQ(send("deencapsulate", {object_atom(packed)}), 0);
    // Unpacking has to spread the two shared ports out into the five separate cords again.
    EXPECT_EQ(cords(p), before);
}

TEST_F(Encapsulation, KeepsTheLookThatThePatcherGives) {
    start_objects();
    load_shippedboxes();
    const _jrgba red{1, 0, 0, 1};
    // The look is set on the patcher before the comment is made, and the comment's record names
    // none of these values, so it takes them from the patcher.
    object_attr_setfloat(p, "fontsize"_sym, 20);
    object_attr_setlong(p, "textjustification"_sym, 2);
    object_attr_setjrgba(p, "textcolor"_sym, &red);
    _dictionary* const d = parse(R"({"zubclass": "comment", "id": "c", "text": "verse"})");
    jpatchercontroller_createobject(x, d, 0);
    object_free(d);
    // Reads the values that the box answers with, wherever they come from, and writes them one
    // after another. A type letter precedes each number, and a comma and a space follow each
    // attribute, the last one too.
    const auto look = [](_jbox* box) {
        std::string record;
        for (const char* name : {"fontsize", "textjustification", "textcolor"}) {
            const AttributeValue value(box, gensym(name));
            record += describe(value.count, value.atoms) + ", ";
        }
        return record;
    };
    const std::string before = look(box("c"));
    EXPECT_EQ(before, "f20, l2, f1 f0 f0 f1, ");
    send("encapsulate", boxes("c"));
    auto* const inside = (_jpatcher*)jbox_get_object(the_subpatcher());
    // c has no cords, so the subpatcher needs no ports and c is its first object.
    EXPECT_EQ(look(jpatcher_getnthobject(inside, 0)), before);
    const _jrgba blue{0, 0, 1, 1}; // another look, which boxes that come out don't take
    object_attr_setfloat(p, "fontsize"_sym, 12);
    object_attr_setlong(p, "textjustification"_sym, 0);
    object_attr_setjrgba(p, "textcolor"_sym, &blue);
    send("deencapsulate", {object_atom(the_subpatcher())});
    ASSERT_TRUE(box("c"));
    EXPECT_EQ(look(box("c")), before);
}

// Each of the 20 packed boxes has a source of its own, so no port can be shared and the subpatcher
// needs 20 inlets. Its box must grow wide enough for them.
TEST_F(Encapsulation, HasRoomForAllPorts) {
    std::string packed;
    for (int i = 0; i < 20; ++i) {
        const std::string from = "from" + std::to_string(i), to = "to" + std::to_string(i);
        add_box(from.c_str(), 20, i * 30.);
        add_box(to.c_str(), 60, i * 30.);
        connect(from.c_str(), to.c_str());
        // Only the "to" boxes go into the list of ids, separated by single spaces, so all 20 cords
        // cross the border of the subpatcher.
        packed += (i ? " " : "") + to;
    }
    EXPECT_EQ(send("encapsulate", boxes(packed.c_str())), 0);
    ASSERT_NE(the_subpatcher(), nullptr);
    EXPECT_EQ(jbox_numinlets(the_subpatcher()), 20);
    EXPECT_GE(the_subpatcher()->patching_rect.width, jbox_iowidth(the_subpatcher()));
}

// A box that was a port of an earlier subpatcher has the name that the next one would give.
TEST_F(Encapsulation, GivesPortsNamesOfTheirOwn) {
    // The ids look like those of ports, while the scripting names get "my-" in front. cords() can
    // then tell these boxes from the new ports, which have no scripting name and read as "inlet"
    // and "outlet".
    for (const auto& [id, place] :
         {std::pair("a", 0.0), {"obj-in-1", 50.0}, {"obj-out-1", 100.0}, {"d", 150.0}})
        jbox_set_varname(add_box(id, 20, place), gensym((std::string("my-") + id).c_str()));
    connect("a", "obj-in-1");
    connect("obj-in-1", "obj-out-1");
    connect("obj-out-1", "d");
    EXPECT_EQ(send("encapsulate", boxes("obj-in-1 obj-out-1")), 0);
    ASSERT_NE(the_subpatcher(), nullptr);
    // If a new port took the id of a packed box, a cord could be tied to the wrong one of the two.
    // The expected chain has both old boxes between both new ports.
    EXPECT_EQ(cords((_jpatcher*)jbox_get_object(the_subpatcher())),
              "inlet>my-obj-in-1 my-obj-in-1>my-obj-out-1 my-obj-out-1>outlet");
}

// A plug-in may write over all that its box has written.
TEST_F(Encapsulation, KeepsCordsOfObjectsThatWriteNoNames) {
    // The class is static because the lambdas below become plain function pointers and so can't
    // capture anything. The unary plus makes that conversion before the cast to method.
    static zubclass* s_class;
    s_class = class_new(
        "nameless", (method) + [] { return object_alloc(s_class); }, nullptr, sizeof(object),
        nullptr, ATYPE_NOTHING);
    // Takes the id out of the record being saved, so whoever moves the box can't count on finding
    // it there by id.
    class_addmethod(
        s_class, (method) + [](void*, _dictionary* d) { dictionary_deleteentry(d, "id"_sym); },
        "appendtodictionary", ATYPE_CANT, 0);
    class_register("box"_sym, s_class);
    // n and m have the same text and differ only in id, scripting name and place. A cord that lost
    // its box could end at m, and the test would then read a>m.
    new_box(p, R"({"id": "s", "text": "p", "patching_rect": [10, 10, 50, 22],
                   "patcher": {"boxes": [
                     {"box": {"id": "i", "zubclass": "inlet", "patching_rect": [10, 10, 30, 30]}},
                     {"box": {"id": "n", "zubclass": "newobj", "text": "nameless", "varname": "n",
                              "patching_rect": [10, 50, 50, 22]}},
                     {"box": {"id": "m", "zubclass": "newobj", "text": "nameless", "varname": "m",
                              "patching_rect": [10, 90, 50, 22]}}],
                    "lines": [{"patchline": {"source": ["i", 0], "destination": ["n", 0]}}]}})",
            "newobj");
    jbox_set_varname(add_box("a", 20, 0), "a"_sym);
    ASSERT_NE(the_subpatcher(), nullptr);
    jpatchercontroller_connectobjects(x, box("a"), 0, the_subpatcher(), 0, nullptr);
    ASSERT_EQ(cords(p), "a>newobj");
    EXPECT_EQ(send("deencapsulate", {object_atom(the_subpatcher())}), 0);
    // The outer cord a>newobj and the inner one from the inlet to n join into a single cord, and
    // the inlet itself goes away.
    EXPECT_EQ(cords(p), "a>n");
}

namespace {
// An object whose state is easy to see from outside. ob comes first so that a pointer to a worker
// can serve as a pointer to an object.
struct worker {
    object ob;
    // Tests write this directly or through an "int" message. It isn't part of the box's text, so
    // it survives a move only if it is carried along.
    long progress;
};
zubclass* s_worker;

// Sets no progress itself. The tests rely on a new worker starting at 0, which tells a fresh
// object from one that goes on.
void* worker_new() {
    return object_alloc(s_worker);
}
void worker_int(worker* x, long value) {
    x->progress = value;
}
// Writes the progress under "done", the key that worker_take reads. Both must use the same key, or
// the value is lost on the way.
void worker_append(worker* x, _dictionary* d) {
    dictionary_appendlong(d, "done"_sym, x->progress);
}
void worker_take(worker* x, _dictionary* d) {
    dictionary_getlong(d, "done"_sym, &x->progress);
}

// Searches depth first and also enters the patchers that boxes show, so it finds the worker
// whether it is packed or not. It returns the first one, so tests keep a single worker or remove
// the others first.
worker* find_worker(const _jpatcher* patcher) {
    for (const linklistelem* e = jpatcher_boxlist(patcher)->head; e; e = e->next) {
        void* const held = jbox_get_object((_jbox*)e->thing);
        if (object_classname(held) == "worker"_sym)
            return (worker*)held;
        long index = 0;
        auto* const shown = (_jpatcher*)object_subpatcher(held, &index, nullptr);
        if (worker* const inner = shown ? find_worker(shown) : nullptr)
            return inner;
    }
    return nullptr;
}
} // namespace

// The class is registered once for the whole run. Tests that need it call this themselves, so none
// depends on another having run before.
static void make_workers() {
    if (s_worker)
        return;
    s_worker =
        class_new("worker", (method)worker_new, nullptr, sizeof(worker), nullptr, ATYPE_NOTHING);
    class_addmethod(s_worker, (method)worker_int, "int", ATYPE_LONG, 0);
    class_addmethod(s_worker, (method)worker_append, "appendprogress", ATYPE_CANT, 0);
    class_addmethod(s_worker, (method)worker_take, "takeprogress", ATYPE_CANT, 0);
    class_register("box"_sym, s_worker);
}

// A file holds neither what its objects do nor what its switches show now.
TEST_F(Encapsulation, LetsPatchersFromFilesGoOn) {
    start_objects();
    load_shippedboxes();
    make_workers();
    const TestFolder files;
    files.write("verse.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "toggle", "id": "t"}},
        {"box": {"zubclass": "newobj", "id": "w", "text": "worker"}}]}})");
    const Searched searched(files.id());
    // Sums up the loaded patch, as in "7 1 deaf": the worker's progress, the toggle's value, then
    // notes on ignoreclick and the added box. It gives "none" if the worker, its patcher or the
    // toggle can't be found.
    const auto state = [&] {
        const worker* const found = find_worker(p);
        void* patcher = nullptr;
        if (found)
            object_obex_lookup((void*)found, "#P"_sym, &patcher);
        void* const toggle = patcher ? jpatcher_getboxfromid(patcher, "t"_sym) : nullptr;
        long count = 0;
        atom* value = nullptr;
        if (!toggle || object_getvalueof(toggle, &count, &value))
            return std::string("none");
        std::string text =
            std::to_string(found->progress) + " " + std::to_string(atom_getlong(value));
        // object_getvalueof hands over memory that the caller has to free. The number has already
        // been copied into the text by now.
        sysmem_freeptr(value);
        if (object_attr_getlong(toggle, "ignoreclick"_sym))
            text += " deaf";
        if (jpatcher_getboxfromid(patcher, "made"_sym))
            text += " with a new one";
        return text;
    };
    // The same record serves both kinds: a newobj finds the file by its text, a bpatcher by its
    // name.
    for (const char* kind : {"newobj", "bpatcher"}) {
        SCOPED_TRACE(kind);
        new_box(p, R"({"id": "v", "text": "verse", "name": "verse.zubpat",
                           "patching_rect": [10, 10, 50, 22]})",
                kind);
        ASSERT_EQ(state(), "0 0");
        find_worker(p)->progress = 7;
        void* patcher = nullptr;
        object_obex_lookup(find_worker(p), "#P"_sym, &patcher);
        object_method_long(jpatcher_getboxfromid(patcher, "t"_sym), "int"_sym, 1, nullptr);
        ASSERT_EQ(state(), "7 1");
        void* const toggle = jpatcher_getboxfromid(patcher, "t"_sym);
        send_text(toggle, 0, "ignoreclick 1");
        const std::vector<atom> all = boxes("v");
        // Removing and undoing makes the box again from a file that knows only a plain toggle and
        // worker. The 7, the 1 and the deafness must come from what the step has kept.
        jpatchercontroller_removeobjects(x, 1, all.data());
        jpatchercontroller_undo(x);
        EXPECT_EQ(state(), "7 1 deaf");
        object_obex_lookup(find_worker(p), "#P"_sym, &patcher);
        // This box isn't in the file, so reading the file again while packing would lose it.
        new_box((_jpatcher*)patcher, R"({"id": "made"})", "toggle");
        EXPECT_EQ(send("encapsulate", boxes("v")), 0);
        EXPECT_EQ(state(), "7 1 deaf with a new one");
        jpatchercontroller_undo(x);
        EXPECT_EQ(state(), "7 1 deaf with a new one");
        // Leaves p without a worker, so that find_worker can't meet this round's one in the next.
        object_free(box("v"));
    }
}

// Somebody may have changed the file before the box comes back.
TEST_F(Encapsulation, LetsOtherObjectsOfAFileBeginAnew) {
    start_objects();
    const TestFolder files;
    const auto write = [&](const std::string& text) {
        files.write("verse.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
            {"box": {"zubclass": "newobj", "id": "n", "text": ")" +
                                        text + "\"}}]}}");
    };
    write("- 0");
    const Searched searched(files.id());
    for (const char* const text : {"% 5", "- 2"}) {
        SCOPED_TRACE(text);
        // The round before has left other text in the file, so each one begins by writing the old
        // text again.
        write("- 0");
        new_box(p, R"({"id": "v", "text": "verse", "patching_rect": [10, 10, 50, 22]})", "newobj");
        const std::vector<atom> all = boxes("v");
        jpatchercontroller_removeobjects(x, 1, all.data());
        ASSERT_EQ(box("v"), nullptr);
        // The file changes while the box exists only in the history, so undo loads an object that
        // doesn't match the state kept for the old one.
        write(text);
        jpatchercontroller_undo(x);
        ASSERT_NE(box("v"), nullptr);
        auto* const inner = (_jpatcher*)jbox_get_object(box("v"));
        void* const object = jbox_get_object(jpatcher_getboxfromid(inner, "n"_sym));
        receiver* const hears = receiver_new("out");
        outlet_add(outlet_nth(object, 0), hears);
        // Drops what was heard so far, so that the check below sees only the answer to the 7.
        heard();
        send_text(object, 0, "7");
        // 7 % 5 is 2 and 7 - 2 is 5. Had the operand 0 of the old "- 0" been put into the new "-
        // 2", the answer would be 7.
        EXPECT_EQ(heard(), *text == '%' ? "out: int 2" : "out: int 5");
        // The box goes first, because its outlet still points to the receiver.
        object_free(box("v"));
        object_free(hears);
    }
}

// Or a switch would start its clock again, out of time.
TEST_F(Encapsulation, SendsNothingFromControls) {
    start_objects();
    load_shippedboxes();
    make_workers();
    // The toggle is on and wired to the worker. If it sent its 1 while being made again,
    // worker_int would overwrite the 7 with 1.
    new_box(p, R"({"id": "t", "value": 1, "patching_rect": [10, 10, 24, 24]})", "toggle");
    new_box(p, R"({"id": "w", "text": "worker", "patching_rect": [10, 50, 50, 22]})", "newobj");
    connect("t", "w");
    find_worker(p)->progress = 7;
    EXPECT_EQ(send("encapsulate", boxes("t w")), 0);
    EXPECT_EQ(find_worker(p)->progress, 7);
    jpatchercontroller_undo(x);
    EXPECT_EQ(find_worker(p)->progress, 7);
    jpatchercontroller_redo(x);
    EXPECT_EQ(find_worker(p)->progress, 7);
}

// Whoever packs a part of a patcher that plays must not hear it.
TEST_F(Encapsulation, KeepsWhatMessagesHaveSet) {
    start_objects();
    // Each case makes a box from text, sends it set and then expects answer in reply to ask. The
    // answer differs from what the bare text would give: "+ 1" set to 5 turns 1 into 6, not 2.
    const struct {
        const char *text, *set, *ask, *answer;
    } cases[] = {
        {"int 1", "set 5", "bang", "int 5"},
        {"float 1.", "set 0.5", "bang", "float 0.5"},
        {"+ 1", "1: 5", "1", "int 6"},
        {"* 1.", "1: 0.5", "1", "float 0.5"},
        {"accum", "set 5", "bang", "int 5"},
        {"gate", "1", "1: 7", "int 7"},
        {"switch", "2", "2: 7", "int 7"},
        {"pack 1 2", "1: 5", "bang", "list 1 5"},
        {"select 1", "1: 5", "5", "bang"},
        {"select 1", "1: 5.", "5", "bang"},
        {"route 1", "1: 5", "5 7", "int 7"},
        {"swap 1", "1: 5", "2", "int 5"},
        {"dict", "set key 5", "get key", "key 5"},
        {"bag", "7 1", "bang", "int 7"},
        {"stripnote", "1: 100", "60", "int 60"},
        {"value v 1", "5", "bang", "int 5"},
        {"random 100 3", "1: 1", "bang", "int 0"},
        {"expr $i1 + $f2", "1: 0.5", "1", "float 1.5"},
        {"if $i1 > $i2 then 7 else 8", "1: 5", "4", "int 8"},
        {"unpack 1 2", "5 6", "bang", "int 5"},
    };
    // "1: 5" sends "5" to inlet 1, and a message without such a prefix goes to inlet 0. The prefix
    // is one digit, a colon and a space, hence the 3 characters skipped.
    const auto send_each = [](void* object, const std::string& message) {
        const bool inlet = message.size() > 1 && message[1] == ':';
        send_text(object, inlet ? message[0] - '0' : 0, inlet ? message.substr(3) : message);
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        new_box(p, (R"({"id": "b", "text": ")" + std::string(c.text) + "\"}").c_str(), "newobj");
        send_each(jbox_get_object(box("b")), c.set);
        ASSERT_EQ(send("encapsulate", boxes("b")), 0);
        // Listens at one outlet while asking. The receiver is taken off before it is freed, so the
        // object can be asked again or deleted later. The dict's answer is read from its second
        // outlet.
        const auto answer = [&](void* object) {
            receiver* const hears = receiver_new("out");
            outlet* const from = outlet_nth(object, std::string(c.text) == "dict" ? 1 : 0);
            outlet_add(from, hears);
            heard();
            send_each(object, c.ask);
            outlet_rm(from, hears);
            object_free(hears);
            return heard();
        };
        auto* const inner = (_jpatcher*)jbox_get_object(the_subpatcher());
        // The box has no cords, so no ports are made and it is the only one inside.
        EXPECT_EQ(answer(jbox_get_object(jpatcher_boxlist(inner)->head->thing)),
                  std::string("out: ") + c.answer);
        jpatchercontroller_undo(x);
        EXPECT_EQ(answer(jbox_get_object(box("b"))), std::string("out: ") + c.answer);
        object_free(box("b"));
    }
}

// "set b" and the like, where the text of the box says another one.
TEST_F(Encapsulation, KeepsNamesThatMessagesHaveSet) {
    start_objects();
    // Wraps the fields in a box record and hands it to the controller as an atom. The dictionary
    // still belongs to this function, which frees it afterwards.
    const auto make = [this](const std::string& more) {
        _dictionary* const d = parse((R"({"box": {"zubclass": "newobj", )" + more + "}}").c_str());
        const atom record = object_atom(d);
        jpatchercontroller_newobjects(x, 0, 1, &record);
        object_free(d);
    };
    make(R"("id": "i", "text": "int 7", "varname": "seven")");
    make(R"("id": "r", "text": "receive b")");
    make(R"("id": "s", "text": "send c")");
    connect("r", "i");
    // A case tells where to send the question as well, since the box under test needn't be the one
    // asked. "receive" set to c is tested by sending 7 into "send c", while grab and pvar get a
    // bang themselves and fetch the 7 of box i.
    const struct {
        const char *text, *set, *asked, *ask; // which box, and what
    } cases[] = {
        {"grab 1 a", "set b", "grab", "bang"},
        {"pvar other", "setname seven", "pvar", "bang"},
        {"receive", "set c", "send", "7"},
    };
    // Finds an object by class, which works in both the outer and the inner patcher. Both receive
    // boxes have the same class, so unnamed asks for one with inlets, which "receive b" lacks. The
    // :: is needed because the local variable hides the type object.
    const auto held = [](const _jpatcher* patcher, const char* name, bool unnamed) -> void* {
        for (const linklistelem* e = jpatcher_boxlist(patcher)->head; e; e = e->next)
            if (void* const object = jbox_get_object((_jbox*)e->thing);
                object_classname(object) == gensym(name) &&
                (!unnamed || ((::object*)object)->inlets))
                return object;
        return nullptr;
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        make(R"("id": "b", "text": ")" + std::string(c.text) + '"');
        send_text(jbox_get_object(box("b")), 0, c.set);
        const char* const name = object_classname(jbox_get_object(box("b")))->name;
        const auto answer = [&](const _jpatcher* patcher) {
            void* const object = held(patcher, name, !strcmp(name, "receive"));
            if (!object)
                return std::string("none");
            sched_dequeue(); // names are told a little later
            receiver* const hears = receiver_new("out");
            outlet* const from = outlet_nth(object, 0);
            outlet_add(from, hears);
            heard();
            send_text(held(patcher, c.asked, false), 0, c.ask);
            outlet_rm(from, hears);
            object_free(hears);
            return heard();
        };
        ASSERT_EQ(answer(p), "out: int 7");
        // The partners go in together with the box, so the int named "seven" is still in the same
        // patcher when pvar looks for it.
        ASSERT_EQ(send("encapsulate", boxes("i r s b")), 0);
        EXPECT_EQ(answer((_jpatcher*)jbox_get_object(the_subpatcher())), "out: int 7");
        jpatchercontroller_undo(x);
        EXPECT_EQ(answer(p), "out: int 7");
        object_free(box("b"));
    }
}

TEST_F(Encapsulation, LetsObjectsGoOnWithTheirWork) {
    make_workers();
    new_box(p, R"({"id": "w", "text": "worker", "patching_rect": [10, 10, 50, 22]})", "newobj");
    // -1 stands for no worker at all, which keeps a lost object apart from one that has begun anew
    // at 0.
    const auto progress = [&] {
        const worker* const found = find_worker(p);
        return found ? found->progress : -1;
    };
    ASSERT_EQ(progress(), 0);
    find_worker(p)->progress = 7;
    EXPECT_EQ(send("encapsulate", boxes("w")), 0);
    EXPECT_EQ(progress(), 7);
    jpatchercontroller_undo(x);
    EXPECT_EQ(progress(), 7);
    jpatchercontroller_redo(x);
    EXPECT_EQ(progress(), 7);
    EXPECT_EQ(send("deencapsulate", {object_atom(the_subpatcher())}), 0);
    EXPECT_EQ(progress(), 7);

    atom box;
    atom_setobj(&box, jpatcher_boxlist(p)->head->thing);
    // The copy must be made before the original is removed. After that it is the only worker left,
    // so progress() reads the copy.
    jpatchercontroller_duplicateboxes(x, 1, &box);
    jpatchercontroller_removeobjects(x, 1, &box);
    EXPECT_EQ(progress(), 0); // a copy begins anew
}

// Boxes that come out of a subpatcher follow its named styles by their names.
TEST_F(Encapsulation, BringsStylesOut) {
    new_box(p, R"({"id": "s", "text": "p", "patcher": {
        "styles": [{"name": "warm", "default": {"color": [1, 0, 0, 1]}}],
        "boxes": [{"box": {"zubclass": "newobj", "id": "a", "text": "int", "style": "warm"}}]}})",
            "newobj");
    send("deencapsulate", boxes("s"));
    ASSERT_TRUE(box("a"));
    // The box must keep the reference to the style, not have its colors written out, and p must
    // get the definition to go with it.
    EXPECT_EQ(saved_box(box("a"), "style"), R"("warm")");
    EXPECT_NE(saved(p).find(R"("name":"warm")"), std::string::npos);
    jpatchercontroller_undo(x);
    // p had no such style before the unpacking, so undo has to remove the definition as well as
    // the boxes.
    EXPECT_FALSE(style_lookup(p, "warm"_sym));
    jpatchercontroller_redo(x);
    EXPECT_TRUE(style_lookup(p, "warm"_sym));
}

// Both patchers define "warm", green outside and red inside. A box that came out with nothing but
// the name would turn green.
TEST_F(Encapsulation, KeepsTheLookOfStylesThatMeanSomethingElseOutside) {
    _dictionary* const d =
        parse(R"({"styles": [{"name": "warm", "default": {"accentcolor": [0, 1, 0, 1]}}]})");
    long conflicts = 0;
    jpatcher_definestylesfromdictionary(p, d, &conflicts);
    object_free(d);
    new_box(p, R"({"id": "s", "text": "p", "patcher": {
        "styles": [{"name": "warm", "default": {"accentcolor": [1, 0, 0, 1]}}],
        "boxes": [{"box": {"zubclass": "newobj", "id": "a", "text": "int", "style": "warm"}}]}})",
            "newobj");
    // Gives the red part of the color: 1 for the inner style, 0 for the outer one and -1 if the
    // box has no color.
    const auto red = [](void* box) {
        const AttributeValue color(box, "color"_sym);
        return color.count > 0 ? atom_getfloat(color.atoms) : -1;
    };
    ASSERT_EQ(red(jpatcher_getboxfromid(jbox_get_object(box("s")), "a"_sym)), 1);
    send("deencapsulate", boxes("s"));
    EXPECT_EQ(red(box("a")), 1);
    jpatchercontroller_undo(x);
    jpatchercontroller_redo(x);
    EXPECT_EQ(red(box("a")), 1);
}

// A script may have defined the style before the step came back.
TEST_F(Encapsulation, TakesStylesOfARedoneStepForItsOwnBoxesOnly) {
    _dictionary* const pasted = parse(R"({
        "styles": [{"name": "warm", "default": {"accentcolor": [1, 0, 0, 1]}}],
        "boxes": [{"box": {"zubclass": "newobj", "id": "a", "text": "int", "style": "warm"}}]})");
    jpatchercontroller_pastefromdictionary(x, pasted, 0);
    object_free(pasted);
    // Takes back the paste together with the style it brought, so the name "warm" is free for the
    // green definition below.
    jpatchercontroller_undo(x);
    _dictionary* const d =
        parse(R"({"styles": [{"name": "warm", "default": {"accentcolor": [0, 1, 0, 1]}}]})");
    long conflicts = 0;
    jpatcher_definestylesfromdictionary(p, d, &conflicts);
    object_free(d);
    // The redone paste carries a red "warm" while p now has a green one. The green one must remain
    // the patcher's.
    jpatchercontroller_redo(x);
    _dictionary* const later =
        parse(R"({"box": {"zubclass": "newobj", "id": "later", "text": "int", "style": "warm"}})");
    send("newobjects", {long_atom(0), object_atom(later)});
    object_free(later);
    ASSERT_TRUE(box("later"));
    const AttributeValue color(box("later"), "color"_sym);
    ASSERT_GT(color.count, 0);
    // A box made later with "warm" gets the green definition, whose red part is 0. A 1 would mean
    // that redo had replaced the patcher's style.
    EXPECT_EQ(atom_getfloat(color.atoms), 0);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// Each class that ships, by every road on which boxes are made anew. One object stays where it is,
// its twin is packed, unpacked, deleted, cut, typed again and read anew from its file, and brought
// back by undo and redo. Both get the same messages and send the same, and nothing on the way. A
// class that loses something fails here.
#include "kernel/containers/dictobj.h"
#include "kernel/object/owned.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/box.h"
#include "patcher/boxes/objectbox.h"
#include "patcher/boxes/passage.h"
#include "patcher/editedmark.h"
#include "patcher/fields.h"
#include "patcher/functions.h"
#include "patcher/names/ownnumbers.h"
#include "patcher/patcher.h"
#include "patcher/records.h"
#include "patcher/saving/changedfiles.h"
#include "patcher/saving/patcherfile.h"
#include "tests/patcher/support/edits.h"
#include "tests/patcher/support/records.h"
#include "tests/patcher/support/shippedboxes.h"
#include "tests/support/folder.h"
#include "tests/support/objects.h"
#include "tests/support/searched.h"
#include "tests/support/texts.h"
#include "zub/atomlist.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/itm.h"
#include "zub/jbox.h"
#include "zub/keys.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/outlet.h"
#include "zub/qelem.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <dlfcn.h>
#include <map>
#include <set>

namespace {

// Why a class isn't walked.
const std::map<std::string, const char*> others{
    {"random", "answers by chance"},
    {"dict", "has a name of its own, which it sends"},
    {"inlet", "stays with its patcher"},
    {"outlet", "stays with its patcher"},
    {"jpatcher", "holds others, which are walked"},
    {"patcher", "holds others, which are walked"},
    {"bpatcher", "holds others, which are walked"},
    {"thispatcher", "answers with its patcher"},
    {"transport", "tells a time that all share, and that goes on between two questions"},
    {"grab", "asks the objects at its cords, and gets no answer through an outlet"},
    {"juibogus", "stands for a class that is missing"},
    {"toolfile", "is no object of patchers"},
    {"ear", "listens"},
    {"nameless", "belongs to another test, as the next ones"},
    {"completable", ""},
    {"remover", ""},
};

// Whose arguments aren't "3 4". Intervals are long: roads take some of the machine's time.
const std::map<std::string, const char*> arguments{
    {"bag", ""},           {"expr", "$i1 + 4"}, {"if", "$i1 > 3 then $i1 else 7"},
    {"r", "road"},         {"receive", "road"}, {"s", "elsewhere"},
    {"send", "elsewhere"}, {"v", "$"},          {"value", "$"},
    {"metro", "1000"},     {"delay", "1000"},   {"countdown", "@interval 1000"},
    {"part", ""},          {"p", ""},           {"outer", ""},
    {"shown", ""},
};

// Objects of the class "ear" write down what they get.
std::map<symbol*, std::string> s_ears;

// The header comes first, so a pointer to an ear also serves as a pointer to an object. What an
// ear hears is kept in s_ears under its name and not in the ear. So ears of one name write into
// one text, and the text outlasts an ear that is freed.
struct ear {
    object header;
    void* obex;
    symbol* name;
};

// SetUp runs this before each test, but the class is registered once in a process: the static
// pointer ends the later calls early.
void make_ears() {
    static zubclass* c = nullptr;
    if (c)
        return;
    c = class_new(
        "ear",
        (method) +
            [](symbol*, long count, atom* atoms) {
                // c is static, so the lambda reaches it without a capture. Only a lambda without
                // captures turns into a plain function pointer, which the + asks for. An ear
                // without an argument goes by the empty symbol.
                auto* const x = (ear*)object_alloc(c);
                x->name = count ? atom_getsym(atoms) : ps_;
                return x;
            },
        nullptr, sizeof(ear), nullptr, ATYPE_GIMME, 0);
    class_obexoffset_set(c, offsetof(ear, obex));
    // Each message becomes one line: its name, then its atoms with a space before each. So "set 7"
    // is written as "set 7" and a line break.
    const auto hear = [](ear* x, symbol* message, long count, atom* atoms) {
        std::string& all = s_ears[x->name];
        all += std::string(message->name);
        for (long i = 0; i < count; ++i)
            all += std::string(" ") + atom_string(atoms + i);
        all += "\n";
    };
    class_addmethod(c, (method) + hear, "anything", ATYPE_GIMME, 0);
    class_addmethod(c, (method) + hear, "list", ATYPE_GIMME, 0);
    // Bang, int and float have handlers with fixed arguments, which get no symbol, so bare numbers
    // are written without a name before them. The type still shows: an int 1 is written as "1", a
    // float 1 as "1.000000" by std::to_string.
    class_addmethod(
        c, (method) + [](ear* x) { s_ears[x->name] += "bang\n"; }, "bang", ATYPE_NOTHING);
    class_addmethod(
        c, (method) + [](ear* x, long n) { s_ears[x->name] += std::to_string(n) + "\n"; }, "int",
        ATYPE_LONG, 0);
    class_addmethod(
        c, (method) + [](ear* x, double n) { s_ears[x->name] += std::to_string(n) + "\n"; },
        "float", ATYPE_FLOAT, 0);
    class_register("box"_sym, c);
}

// Hearing also empties: the text is swapped for an empty one, so each call returns only what came
// since the call before. Callers that ignore the result use it to drop what was sent so far.
std::string heard_by(const char* name) {
    return std::exchange(s_ears[gensym(name)], "");
}

class EveryRoad : public EditingTest, public TestFolder {
protected:
    // The base class goes first, since its patcher p is shown at the end. Boxes are loaded and the
    // ears registered before a test can name them in a record.
    void SetUp() override {
        EditingTest::SetUp();
        start_objects();
        itm_initclass();
        load_shippedboxes();
        load_soundingboxes();
        if (void* const engine = "dsp"_sym->thing)
            object_attr_setsym(engine, "driver"_sym, "None"_sym);
        make_ears();
        view = show(p);
    }
    // What the object boxes of a patcher can hold, and its controls.
    static std::vector<std::pair<std::string, bool>> classes() {
        // Only names whose class is loaded are taken, each with whether it is a control. The array
        // of names belongs to the caller and is freed here, after its names are copied into
        // strings. Sorting makes the walks go by name, whatever order the names come in. The
        // test's own ear is among them; others keeps it out.
        std::vector<std::pair<std::string, bool>> all;
        long count = 0;
        symbol** names = nullptr;
        class_namespace_getclassnames("box"_sym, &count, &names);
        for (long i = 0; i < count; ++i)
            if (zubclass* const c = class_getifloaded("box"_sym, names[i]))
                all.emplace_back(names[i]->name, class_is_ui(c) != 0);
        sysmem_freeptr(names);
        std::sort(all.begin(), all.end());
        return all;
    }
    // A name that objects share is another one for each.
    static std::string text(const std::string& name, const std::string& id) {
        // Three cases: a class that isn't in the table gets "3 4", a "$" stands for the id, and
        // all else is taken as it is. So text("metro", "first") is "metro 1000", and text("v",
        // "second") is "v second", which keeps the twins from sharing one value.
        const auto found = arguments.find(name);
        const std::string own = found == arguments.end() ? "3 4" : found->second;
        return name + " " + (own == "$" ? id : own);
    }
    // A control is named by its class directly, while another object is a newobj that holds its
    // class and arguments as text. The twins get 10 and 200 as x and are 60 wide, so they cover 10
    // to 70 and 200 to 260 and don't overlap.
    static std::string record(const std::string& id, const std::string& name, bool isui, int x) {
        const std::string kind = isui ? "\"zubclass\": \"" + name + '"'
                                      : R"("zubclass": "newobj", "text": ")" + text(name, id) + '"';
        return R"({"box": {"id": ")" + id + "\", " + kind + R"(, "patching_rect": [)" +
               std::to_string(x) + ", 10, 60, 22]}}";
    }
    // The parsed dictionary stays with this method, which frees it once the boxes are made. The
    // box is then looked up by id, so id has to be the one inside the text.
    _jbox* make(const std::string& id, const std::string& text) const {
        _dictionary* const d = parse(text.c_str());
        const atom one = object_atom(d);
        jpatchercontroller_newobjects(x, 0, 1, &one);
        object_free(d);
        return box(id.c_str());
    }
    // All outlets lead into the one inlet of the ear. What they send thus ends up in one text in
    // the order of sending, which makes the order among outlets part of the comparison, though not
    // the outlet's number.
    void connect_ear(_jbox* from, const char* ear) const {
        for (long i = 0; i < jbox_numoutlets(from); ++i)
            jpatcher_connectobj((_jpatcher*)from->patcher, from, i,
                                jpatcher_getboxfromid(from->patcher, gensym(ear)), 0, nullptr, 0,
                                0);
    }
    // Wherever it is by now, and under which id.
    _jbox* place(const char* name) const {
        // "first" is a role and not a fixed id: paste changes walked, and callers go on asking for
        // "first". The patcher itself is searched before the patchers one level inside it, where
        // the box is while it's packed. The result is null while it is cut or deleted. The
        // parameter hides the field name, which is that of the class.
        const char* const id = name == std::string("first") ? walked.c_str() : name;
        _jbox* found = box(id);
        for (const linklistelem* e = jpatcher_boxlist(p)->head; e && !found; e = e->next)
            if (void* const inner = jpatcher_subpatcherfrombox_withindex(e->thing, 0))
                found = jpatcher_getboxfromid(inner, gensym(id));
        return found;
    }
    void* object(const char* name) const {
        _jbox* const found = place(name);
        return found ? jbox_get_object(found) : nullptr;
    }
    // A message that has a colon as its second character goes to inlet 1 without its first three
    // characters: "1: 6" sends "6" there, while "1" goes to inlet 0. Objects with a single inlet
    // are passed over then. Each message reaches both twins before the next one is sent, which
    // keeps them in step. Messages need at least one character.
    void tell(std::initializer_list<const char*> messages) const {
        for (const char* const each : messages)
            for (const char* const id : {"first", "second"})
                if (void* const x = object(id))
                    if (const long inlet = each[1] == ':'; inlet < inlet_count(x))
                        send_text(x, inlet, inlet ? each + 3 : each);
    }
    // Takes the first box that can be unpacked, so a walk should have no other such box before the
    // one that pack made. Without one, the atom is empty.
    atom packed() const {
        for (const linklistelem* e = jpatcher_boxlist(p)->head; e; e = e->next)
            if (jpatchercontroller_candeencapsulate(x, e->thing))
                return object_atom(e->thing);
        return {};
    }

public: // the ways
    // These are public because the table of roads takes their addresses outside the class. They
    // share one signature without arguments, result or const, as the type of its entries asks.
    void undo() { jpatchercontroller_undo(x); }
    void redo() { jpatchercontroller_redo(x); }
    void pack() { send("encapsulate", boxes(walked)); }
    void unpack() { send("deencapsulate", {packed()}); }
    void remove() { send("removeobjects", boxes(walked)); }
    void cut() { send("cut", boxes(walked)); }
    void paste() {
        // A pasted box may get a new id, so it's found by comparing the list of boxes before and
        // after. walked then names the newcomer, and place("first") leads to it from here on. Were
        // there several new ones, the last in the list would count. If nothing is pasted, walked
        // stays as it was.
        std::set<void*> before;
        for (const linklistelem* e = jpatcher_boxlist(p)->head; e; e = e->next)
            before.insert(e->thing);
        jpatchercontroller_paste(x);
        for (const linklistelem* e = jpatcher_boxlist(p)->head; e; e = e->next)
            if (!before.contains(e->thing))
                walked = jbox_get_id(e->thing)->name;
        connect_ear(box(walked.c_str()), "one"); // only cords among copied boxes are copied
    }
    // Only a box with a text field that holds something other than itself can be typed again. The
    // text is always made for "first", even if walked has another id by now, so that a value or v
    // keeps the name it shared before.
    void type() {
        _jbox* const first = box(walked.c_str());
        istyped = first->textfield && first->firstin != &first->header;
        if (!istyped)
            return;
        jpatchercontroller_beginentertext(x, first);
        jpatchercontroller_entertext(x, first, 1, text(name, "first").c_str());
    }

    // For a box that wasn't typed, there is no step of typing to take back. An undo here would
    // then take back the paste before it, and so this does nothing, as does retype.
    void untype() {
        if (istyped)
            undo();
    }
    void retype() {
        if (istyped)
            redo();
    }

    std::string name;     // of the class
    std::string walked;   // the id of the first one
    bool istyped = false; // the last step
    bool bangs = true;    // what comes first after a road
    // The view of p, as SetUp got it; click hands it to the mouse methods.
    void* view = nullptr;

protected:
    // The id serves twice: connect_ear finds the box by it, and the ear inside gets it as its
    // argument and so as the key for heard_by. For "one" the text is "ear one".
    static std::string ear_record(const std::string& id) {
        return R"({"box": {"id": ")" + id + R"(", "zubclass": "newobj", "text": "ear )" + id +
               "\"}}";
    }
    // A box can be there without a working object, so its pointer alone says too little: a bogus
    // box or one that holds nothing counts as not made.
    static bool is_made(_jbox* box) { return box && !box->bogus && jbox_get_object(box); }

    // An ASSERT in a walk leaves only the walk's lambda, so the boxes are still freed here and the
    // next class is tried. Boxes are looked up by id and missing ones skipped, so a walk may make
    // just some of them. walked is read after the walk, since a paste may have changed it.
    template <class Walk> void each_class(Walk walk) {
        long tried = 0;
        for (const auto& [each, isui] : classes()) {
            if (others.contains(each))
                continue;
            SCOPED_TRACE(each);
            name = each;
            walked = "first";
            ++tried;
            walk(isui);
            for (const char* const id : {walked.c_str(), "second", "part", "one", "two"})
                if (_jbox* const made = box(id))
                    object_free(made);
            posted();
        }
        // A walk over an empty or short list would pass without testing much, so the number of
        // classes is checked as well.
        EXPECT_GT(tried, 60);
    }
    // As a hand does it, near the upper left corner.
    void click(void* box) const {
        using mouse = void (*)(void* box, void* view, _pt point, long modifiers);
        // A class that lacks one of the two methods is just not sent it. zgetfn gives an untyped
        // method, so the cast has to spell out the arguments that mouse methods take.
        for (symbol* const message : {"mousedown"_sym, "mouseup"_sym})
            if (const auto act = (mouse)zgetfn(box, message))
                act(box, view, {6, 6}, MODIFIER_LEFTBUTTON);
    }
    void begin() {
        // Brings both twins out of the state in which they were made; otherwise a class that loses
        // its state on a road would still look like its twin. The messages are a mix for many
        // kinds of objects, with "1: 6" for a second inlet. Both ears are emptied at the end, so
        // that the comparisons start from nothing.
        tell({"store 1 one", "5", "set 7", "append 9", "1: 6", "2 8", "1", "144", "60"});
        for (const char* const id : {"first", "second"})
            if (void* const x = object(id); class_is_ui(object_class(x)))
                click(x);
        pass_time(500);
        heard_by("one");
        heard_by("two");
    }
    // What a file would hold of a control, but for its value: it sends that.
    std::string saved_object(const char* id) const {
        // The id and the place differ between the twins anyway, so they are taken out. Where a
        // setting still holds the word "first", it's replaced by "second", so that names made from
        // the ids compare as equal.
        const Owned<_dictionary> d(new_record());
        jbox_appendtodictionary(place(id), d.get());
        forget_entries(d.get(), {"id"_sym, "patching_rect"_sym, "value"_sym, "activetab"_sym});
        return replaced(::json(d.get()), "first", "second");
    }
    // The twins answer and run alike, and the one that went has sent nothing on its way.
    void expect_same(bool begins) {
        // The order matters. Settings are compared and the ear of the first is read before time
        // passes or a message is sent, since afterwards one couldn't tell what it sent on its way.
        // Next the clocks run for a while, and only then do both get new messages. The ear "two"
        // isn't emptied before, so anything the second sent meanwhile makes the first comparison
        // fail.
        ASSERT_TRUE(object("first") && object("second"));
        if (class_is_ui(object_class(object("second")))) {
            EXPECT_EQ(saved_object("first"), saved_object("second"));
        }
        const std::string sent = heard_by("one");
        // These may send when they are made or freed. What they sent is dropped on a road that
        // begins, and isn't compared with anything. On the roads of packing and unpacking even
        // these have to be silent.
        const bool loads =
            name == "loadbang" || name == "loadmess" || name == "patcherargs" || name == "freebang";
        EXPECT_EQ(begins && loads ? "" : sent, "");
        pass_time(1000);
        EXPECT_EQ(heard_by("one"), heard_by("two")) << "while it runs";
        // What it kept first, before it gets anything new. A bang may end that, as in a stream of
        // bytes, which the next number shows.
        tell({bangs ? "bang" : "99", "1", "5", "dump", "bang"});
        tell({"144", "60"});
        pass_time(500);
        EXPECT_EQ(heard_by("one"), heard_by("two"));
    }
};

// The order of the roads is part of the test, as each starts where the one before has ended.
// "pack, undone" takes back the pack above it, "unpack" needs the box that "pack, redone" has
// packed again, and "paste, undone and redone" needs the paste. A road moved or left out changes
// what the later undos and redos act on.
const struct {
    const char* name;
    // They run one after the other, and expect_same is called after the last one only. So a
    // deleted box is back by undo before it's compared.
    std::vector<void (EveryRoad::*)()> ways;
    bool begins; // with its loadbangs
} roads[] = {
    {"pack", {&EveryRoad::pack}, false},
    {"pack, undone", {&EveryRoad::undo}, false},
    {"pack, redone", {&EveryRoad::redo}, false},
    {"unpack", {&EveryRoad::unpack}, false},
    {"unpack, undone", {&EveryRoad::undo}, false},
    {"unpack, redone", {&EveryRoad::redo}, false},
    {"delete", {&EveryRoad::remove, &EveryRoad::undo}, true},
    {"delete, redone", {&EveryRoad::redo, &EveryRoad::undo}, true},
    {"cut", {&EveryRoad::cut, &EveryRoad::undo}, true},
    {"cut and paste", {&EveryRoad::cut, &EveryRoad::paste}, true},
    {"paste, undone and redone", {&EveryRoad::undo, &EveryRoad::redo}, true},
    {"type", {&EveryRoad::type}, true},
    {"type, undone", {&EveryRoad::untype}, true},
    {"type, redone", {&EveryRoad::retype}, true},
};

} // namespace

TEST_F(EveryRoad, LeadsToTheSameObject) {
    // The twins differ only in id, place and what text makes of the id. The first goes all the
    // roads in a row and isn't made afresh between them, so a loss on one road also shows on those
    // after it.
    const auto walk = [&](bool isui) {
        make("one", ear_record("one"));
        make("two", ear_record("two"));
        make("first", record("first", name, isui, 10));
        make("second", record("second", name, isui, 200));
        // A class that fails here can't be made from "3 4": it needs an entry in arguments, or a
        // reason in others.
        ASSERT_TRUE(is_made(box("first")) && is_made(box("second"))) << "needs other arguments";
        connect_ear(box("first"), "one");
        connect_ear(box("second"), "two");
        begin();
        for (const auto& road : roads) {
            SCOPED_TRACE(road.name);
            for (const auto way : road.ways)
                (this->*way)();
            expect_same(road.begins);
        }
    };
    each_class(walk);
    // The second round starts with new objects, as each_class has freed those of the first. Only
    // the message that comes first after a road differs.
    bangs = false;
    each_class(walk);
}

// Sizes follow the font as soon as a patcher is seen, also those of boxes that were packed before.
TEST_F(EveryRoad, LeadsToTheSameSizeInAnyFont) {
    // Each walk puts a patcher of its own in place of p and has to put this one back before it
    // returns, since each_class then looks for boxes to free in p.
    _jpatcher* const usual = p;
    const auto look_at = [](void* patcher) {
        jpatcher_update_boxes_before_vis(patcher);
        return show((_jpatcher*)patcher);
    };
    // One line for each box of p, in the order of its list: the box itself before it is packed,
    // and the one that holds it afterwards. Places are left out, so only sizes can make two texts
    // differ.
    const auto sizes = [this] {
        std::string all;
        for (const linklistelem* e = jpatcher_boxlist(p)->head; e; e = e->next) {
            const _rect& r = ((const _jbox*)e->thing)->patching_rect;
            all += std::to_string(r.width) + " x " + std::to_string(r.height) + "\n";
        }
        return all;
    };
    // Three fonts, each with a patcher that is seen before the packing or only after it, make six
    // walks through the classes.
    for (const char* const font : {"12.0", "14.0", "20.0"})
        for (const bool seen : {true, false})
            each_class([&](bool isui) {
                SCOPED_TRACE(std::string(font) + (seen ? "" : ", packed before it was seen"));
                p = new_patcher((R"({"fileversion": 1, "default_fontsize": )" + std::string(font) +
                                 R"(, "boxes": [)" + record("first", name, isui, 10) + "]}")
                                    .c_str());
                // The ways all go through the controller x, so it has to change together with p,
                // both here and when the usual patcher comes back.
                x = (jpatchercontroller*)jpatcher_get_controller(p);
                if (seen)
                    look_at(p);
                pack();
                if (!seen)
                    look_at(p);
                const std::string after = sizes();
                undo();
                const std::string before = sizes();
                // Has the box check its rectangle again. If its size had followed the font
                // already, nothing changes; another size now means that undo had brought back a
                // stale one.
                jbox_validaterects(box("first"));
                EXPECT_EQ(sizes(), before) << "they didn't fit";
                redo();
                EXPECT_EQ(sizes(), after);
                // Looking into the packed patcher updates the boxes inside it as well. Its view is
                // freed at once, before the undo takes that patcher away. The sizes must then be
                // those from before the look.
                object_free(look_at(jbox_get_object(packed().value.as_obj)));
                undo();
                EXPECT_EQ(sizes(), before);
                // The exchange sets p back first, and only then is the patcher of this walk freed,
                // so p never points to a freed one.
                object_free(std::exchange(p, usual));
                x = (jpatchercontroller*)jpatcher_get_controller(p);
            });
}

// Its disk may be gone, or another program be writing it.
TEST_F(EveryRoad, LeadsPastFilesThatCantBeRead) {
    // The part holds a toggle, whose value shows whether its state was kept, and an inlet, which
    // is replaced later on to show that the file is read again. openinpresentation is a setting of
    // the patcher itself, which could be lost apart from its boxes.
    const std::string whole = R"({"patcher": {"fileversion": 1, "openinpresentation": 1, "boxes": [
        {"box": {"zubclass": "toggle", "id": "t"}}, {"box": {"zubclass": "inlet", "id": "i"}}]}})";
    // Wraps a part in one more file, under the id "inner", so that the lost file is also tried two
    // levels deep.
    const auto outer = [&](const char* box) {
        return R"({"patcher": {"fileversion": 1, "boxes": [{"box": {"id": "inner", )" +
               std::string(box) + "}}]}}";
    };
    // "readable" matches none of these and leaves the file alone, as the case to compare with. The
    // first 100 characters end in the middle of the first box, so the half written file is no
    // complete JSON.
    const auto lose = [&](const std::string& how) {
        if (how == "gone")
            std::filesystem::remove(folder / "parts/part.zubpat");
        else if (how == "gone with its folder")
            std::filesystem::remove_all(folder / "parts");
        else if (how == "half written")
            write("parts/part.zubpat", whole.substr(0, 100));
    };
    const char* const text = R"("zubclass": "newobj", "text": "part")";
    const char* const shown = R"("zubclass": "bpatcher", "name": "part.zubpat")";
    write("outer.zubpat", outer(text));
    write("shown.zubpat", outer(shown));
    write("parts/part.zubpat", whole);
    const Searched searched(id());
    const struct {
        const char *name, *record;
    } kinds[] = {{"part", text},
                 {"bpatcher", shown},
                 {"outer", R"("zubclass": "newobj", "text": "outer")"},
                 {"shown", R"("zubclass": "newobj", "text": "shown")"}};
    // Finds the innermost patcher from whatever the box holds. The object may be the patcher
    // itself or something that shows one, and for "outer" and "shown" there is one more level,
    // behind the box "inner". It's looked up on each call, because the roads make these objects
    // anew.
    const auto part = [&] {
        auto* inner = (_jpatcher*)object("first");
        if (inner && !jpatcher_is_patcher(inner))
            inner = (_jpatcher*)jpatcher_subpatcherfrombox_withindex(place("first"), 0);
        if (_jbox* const deeper = inner ? jpatcher_getboxfromid(inner, "inner"_sym) : nullptr)
            inner = (_jpatcher*)jpatcher_subpatcherfrombox_withindex(deeper, 0);
        return jpatcher_is_patcher(inner) ? inner : nullptr;
    };
    // One text for all that must survive, so a single comparison covers it. A fresh part gives "0
    // as set"; with its toggle on it is "1 as set", and an edited one ends in "with a new box
    // edited". "nothing" means that the toggle wasn't found.
    const auto state = [&] {
        _jpatcher* const inner = part();
        _jbox* const toggle = inner ? jpatcher_getboxfromid(inner, "t"_sym) : nullptr;
        if (!toggle)
            return std::string("nothing");
        return std::string(atom_string(shown_by(&toggle->header).data())) +
               (inner->openinpresentation ? " as set" : "") +
               (jpatcher_getboxfromid(inner, "new"_sym) ? " with a new box" : "") +
               (patcher_hasfileedits(inner) ? " edited" : "");
    };
    const auto told_gone = [&] { return peek_record<ReadFile>(part()).gone; };
    for (const auto& kind : kinds)
        for (const char* const how : {"readable", "gone", "gone with its folder", "half written"})
            for (const bool edited : {false, true}) {
                SCOPED_TRACE(std::string(kind.name) + ", " + how + (edited ? ", edited" : ""));
                // The case before may have removed the file, cut it short or put another box in
                // it. It's written before the folder is searched, since "gone with its folder" has
                // removed that folder, too.
                write("parts/part.zubpat", whole);
                const Searched parts(id("parts"));
                name = kind.name;
                walked = "first";
                make("one", ear_record("one"));
                make("first", R"({"box": {"id": "first", "patching_rect": [10, 10, 60, 22], )" +
                                  std::string(kind.record) + "}}");
                ASSERT_EQ(state(), "0 as set");
                // The file says nothing about the toggle, which begins at 0. Once it's on, a part
                // that was merely read again can be told from one that kept its state.
                send_text(jpatcher_getboxfromid(part(), "t"_sym), 0, "1");
                if (edited) {
                    object_method(part(), "allowmod"_sym);
                    newobject_sprintf(part(), "@zubclass newobj @id new @text int");
                    jpatcher_set_dirty(part(), 1);
                }
                const std::string before = state();
                // The file is lost while the box is deleted, so the undo has to bring the part
                // back without reading it.
                remove();
                lose(how);
                undo();
                EXPECT_EQ(state(), before);
                for (const auto& road : roads)
                    for (const auto way : road.ways) {
                        (this->*way)();
                        // Checked after each way and not only at the end of a road. In between the
                        // box may be cut or deleted, and then there's nothing to compare.
                        if (place("first")) {
                            EXPECT_EQ(state(), before) << road.name;
                        }
                    }
                // Only a file that isn't there counts as gone. One that is half written is still
                // there, so its part mustn't be marked.
                EXPECT_EQ(told_gone(), std::string(how).starts_with("gone"));
                // This compares pointers, which is enough because the first kind holds the very
                // pointer text. The script needs a varname to find the box by. A replaced box may
                // begin with another value, so the first character, the toggle's 0 or 1, is left
                // out: "1 as set" becomes " as set".
                if (kind.record == text) {
                    object_attr_setsym(place("first"), "varname"_sym, "first"_sym);
                    send_text(p, 0, "script replace first newex 10 10 60 196617 part");
                    EXPECT_EQ(state().substr(1), before.substr(1)) << "replaced by a script";
                }
                send("copy", boxes(walked));
                // walked is emptied first, so that a paste that brings nothing leaves it empty and
                // state() says "nothing", instead of finding the original and passing. The copy is
                // freed and the id put back for the steps below.
                const std::string original = std::exchange(walked, "");
                paste();
                EXPECT_NE(state(), "nothing") << "copied";
                object_free(box(walked.c_str()));
                walked = original;
                // Once the file is back, the part follows it again.
                write("parts/part.zubpat", replaced(whole, R"("inlet", "id": "i")",
                                                    R"("newobj", "id": "new", "text": "int")"));
                object_method(part(), "filechanged"_sym);
                EXPECT_NE(state().find(" with a new box"), std::string::npos) << state();
                EXPECT_EQ(patcher_hasfileedits(part()), edited);
                EXPECT_FALSE(told_gone());
                for (const char* const id : {walked.c_str(), "one"})
                    if (_jbox* const made = box(id))
                        object_free(made);
                posted();
            }
}

// While somebody edits the original, its copies play.
TEST_F(EveryRoad, LeadsThroughAFileThatChanges) {
    write("part.zubpat", "{}");
    const Searched searched(id());
    each_class([&](bool isui) {
        make("two", ear_record("two"));
        make("second", record("second", name, isui, 200));
        ASSERT_TRUE(is_made(box("second")));
        connect_ear(box("second"), "two");
        // The cords inside the file are written by the second's number of outlets, as the first
        // doesn't exist yet. For two outlets there are two lines, from ["first", 0] and ["first",
        // 1], both to inlet 0 of the ear.
        std::string cords;
        for (long i = 0; i < jbox_numoutlets(box("second")); ++i)
            cords += (i ? ", " : "") + (R"({"patchline": {"source": ["first", )" +
                                        std::to_string(i) + R"(], "destination": ["one", 0]}})");
        // more goes before the other boxes and has to bring its own comma at the end.
        const auto write_part = [&](const std::string& more) {
            write("part.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [)" + more +
                                     ear_record("one") + ", " + record("first", name, isui, 10) +
                                     R"(], "lines": [)" + cords + "]}}");
        };
        write_part("");
        make("part", R"({"box": {"id": "part", "zubclass": "bpatcher", "name": "part.zubpat"}})");
        void* const part = jpatcher_subpatcherfrombox_withindex(box("part"), 0);
        ASSERT_TRUE(part && object("first"));
        begin();
        write_part(R"({"box": {"id": "new", "zubclass": "newobj", "text": "t b"}}, )");
        object_method(part, "filechanged"_sym);
        // The patcher is asked for again, since the old pointer may not be the one in use after
        // the change. Without the new box, the file wasn't read again, and the comparison below
        // would prove nothing.
        ASSERT_TRUE(
            jpatcher_getboxfromid(jpatcher_subpatcherfrombox_withindex(box("part"), 0), "new"_sym));
        expect_same(true);
    });
}

// A switch that was on has started its clock long ago; one that is new has yet to.
TEST_F(EveryRoad, BeginsOnlyWhatAFileThatChangesBrings) {
    write("part.zubpat", "{}");
    const Searched searched(id());
    std::string parameter;
    const auto write_part = [&](const std::vector<std::string>& switches) {
        std::string boxes, cords;
        // Each switch is a toggle whose id is "t" and the name of its ear, so "one" gets "tone",
        // and a cord joins the two. Each entry begins with a comma, which substr(2) removes from
        // the first one.
        for (const std::string& each : switches) {
            boxes += ", " + ear_record(each) + R"(, {"box": {"zubclass": "toggle", "value": 1, )" +
                     parameter + R"("id": "t)" + each + "\"}}";
            cords += (cords.empty() ? "" : ", ") + (R"({"patchline": {"source": ["t)" + each) +
                     R"(", 0], "destination": [")" + each + R"(", 0]}})";
        }
        write("part.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [)" + boxes.substr(2) +
                                 R"(], "lines": [)" + cords + "]}}");
    };
    for (const char* const part : {R"("zubclass": "bpatcher", "name": "part.zubpat")",
                                   R"("zubclass": "newobj", "text": "part")"})
        for (const char* const each : {"", R"("parameter_enable": 1, )"}) {
            SCOPED_TRACE(std::string(part) + each);
            parameter = each;
            write_part({"one"});
            make("part", R"({"box": {"id": "part", )" + std::string(part) + "}}");
            const auto inside = [&] {
                return jpatcher_subpatcherfrombox_withindex(box("part"), 0);
            };
            ASSERT_TRUE(inside());
            EXPECT_EQ(heard_by("one"), "1\n");
            // The switch now differs from its file, which says 1. That is what the change below
            // must not undo.
            send_text(jpatcher_getboxfromid(inside(), "tone"_sym), 0, "int 0");
            EXPECT_EQ(heard_by("one"), "0\n");
            write_part({"one", "two"});
            object_method(inside(), "filechanged"_sym);
            EXPECT_EQ(heard_by("one"), "");
            EXPECT_EQ(heard_by("two"), "1\n");
            // A bang flips the toggle. Had the new file set it back to its saved 1, the answer
            // would be 0.
            send_text(jpatcher_getboxfromid(inside(), "tone"_sym), 0, "bang");
            EXPECT_EQ(heard_by("one"), "1\n"); // it was still off
            object_free(box("part"));
        }
}

// Also in parts, whose parameters the patcher around keeps.
TEST_F(EveryRoad, LeavesSwitchesThatHavePlayed) {
    write("part.zubpat", "{}");
    const Searched searched(id());
    int cases = 0;
    for (const char* const parameter : {"", R"("parameter_enable": 1, )"}) {
        // Without braces around it, the same text serves as a whole file, where they are added,
        // and as an entry in the record of a p that holds its patcher itself.
        const std::string contents =
            R"("patcher": {"fileversion": 1, "boxes": [{"box": {"zubclass": "toggle", )" +
            std::string(parameter) + R"("id": "switch"}}, )" + ear_record("one") +
            R"(], "lines": [{"patchline": {"source": ["switch", 0], "destination": ["one", 0]}}]})";
        write("part.zubpat", "{" + contents + "}");
        for (const std::string& record : {
                 std::string(R"("zubclass": "bpatcher", "name": "part.zubpat")"),
                 std::string(R"("zubclass": "newobj", "text": "part")"),
                 R"("zubclass": "newobj", "text": "p", )" + contents,
             }) {
            SCOPED_TRACE(record);
            // type() enters this word again. The record of the bpatcher has "part.zubpat", with no
            // quote right after "part", so it counts as "p" here, as does the third one.
            name = record.find("part\"") == record.npos ? "p" : "part";
            walked = "first" + std::to_string(++cases); // parameters know those that went
            // The check below reads this before the first road that types, so a value left from
            // the case before would excuse all its roads.
            istyped = false;
            make("one", ear_record("one"));
            make(walked, R"({"box": {"patching_rect": [10, 10, 60, 22], "id": ")" + walked +
                             "\", " + record + "}}");
            const auto press = [&] {
                void* const inner = jpatcher_subpatcherfrombox_withindex(place("first"), 0);
                send_text(jpatcher_getboxfromid(inner, "switch"_sym), 0, "bang");
            };
            heard_by("one");
            press();
            EXPECT_EQ(heard_by("one"), "1\n");
            bool on = true;
            for (const auto& road : roads) {
                SCOPED_TRACE(road.name);
                for (const auto way : road.ways)
                    (this->*way)();
                ASSERT_TRUE(place("first"));
                EXPECT_EQ(heard_by("one"), "");
                press();
                const std::string now = heard_by("one");
                // Each press flips the switch, so the answers alternate: on is true after the
                // first press, the next must give 0, the one after that 1. A road that resets it
                // breaks the alternation. Once the box has been typed again, either answer will
                // do, and on follows what was heard.
                EXPECT_TRUE(istyped || now == (on ? "0\n" : "1\n")); // undo of typing goes back
                on = now == "1\n";
            }
            for (const char* const id : {walked.c_str(), "one"})
                object_free(box(id));
            posted();
        }
    }
}

// No copy's arguments get into the file of a part.
TEST_F(EveryRoad, LeavesPlaceholdersInSettings) {
    write("part.zubpat", "{}");
    const Searched searched(id());
    long tried = 0;
    for (const auto& [name, isui] : classes()) {
        if (others.contains(name))
            continue;
        make("second", record("second", name, isui, 200));
        void* const x = jbox_get_object(box("second"));
        long count = 0;
        symbol** names = nullptr;
        object_attr_getnames(x, &count, &names);
        std::map<std::string, std::string> settings; // by the box's id
        std::string all;
        for (long i = 0; i < count; ++i) {
            void* const attribute = object_attr_get(x, names[i]);
            auto* const type = (symbol*)object_method(attribute, "gettype"_sym);
            // Only settings that are saved and hold a number or a symbol are tried. The part gets
            // the arguments "1 word", so #1 fits the numbers and #2 the symbols.
            const bool number = type == "long"_sym || type == "char"_sym || type == "float64"_sym;
            if (!object_attr_getlong(attribute, "save"_sym) || (!number && type != "symbol"_sym))
                continue;
            const std::string box = "b" + std::to_string(i);
            settings[box] = names[i]->name;
            const std::string value = number ? "#1" : "#2";
            // One box for each setting, so that a failure names just one. A control gets the
            // placeholder as an entry of its record, such as "size": "#1", while an object gets it
            // in its text, as in "table 3 4 @size #1".
            all += (all.empty() ? "" : ", ") + (R"({"box": {"id": ")" + box) + "\", " +
                   (isui ? R"("zubclass": ")" + name + "\", \"" + names[i]->name + "\": \"" +
                               value + '"'
                         : R"("zubclass": "newobj", "text": ")" + text(name, "x") + " @" +
                               names[i]->name + " " + value + '"') +
                   "}}";
        }
        sysmem_freeptr(names);
        write("part.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [)" + all + "]}}");
        make("part", R"({"box": {"id": "part", "zubclass": "newobj", "text": "part 1 word"}})");
        void* const part = jpatcher_subpatcherfrombox_withindex(box("part"), 0);
        ASSERT_TRUE(part);
        for (const auto& [id, setting] : settings) {
            _jbox* const box = jpatcher_getboxfromid(part, gensym(id.c_str()));
            if (!box || box->bogus)
                continue;
            ++tried;
            // By now the object has the real value, 1 or word, but the placeholder must be what is
            // saved. For an object with text, the setting must not appear as an entry of its own
            // either, as that would put the value of this one copy beside the placeholder.
            const std::string kept = saved_box(box);
            EXPECT_NE(kept.find('#'), kept.npos) << name << " " << setting << " " << kept;
            if (!isui && setting != "autosave") { // that is a part of its snapshots
                EXPECT_EQ(kept.find('"' + setting + '"'), kept.npos)
                    << name << " " << setting << " " << kept;
            }
        }
        for (const char* const id : {"part", "second"})
            object_free(box(id));
        posted();
    }
    EXPECT_GT(tried, 100);
}

// Nothing stands for its placeholders where they are pasted.
TEST_F(EveryRoad, LeadsOutOfPartsWithTheirSettings) {
    write("part.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "id": "t", "text": "table @size #1"}}]}})");
    const Searched searched(id());
    _jbox* const holder =
        make("part", R"({"box": {"id": "part", "zubclass": "newobj", "text": "part 77"}})");
    auto* const part = (_jpatcher*)jpatcher_subpatcherfrombox_withindex(holder, 0);
    ASSERT_TRUE(part);
    // The controller takes the box by its id here, in place of a pointer.
    const atom table = symbol_atom("t");
    // The + makes function pointers of both lambdas, which gives the list one type. Copying goes
    // first because cutting takes the box out of the part.
    for (const auto take :
         {+[](void*in, const atom*box) { return jpatchercontroller_copyboxes(in, 1, box, 0); },
          +[](void*in, const atom*box) { return jpatchercontroller_cutboxes(in, 1, box); }}) {
        // As long as the box is in its part, the size is only in its text, as #1. Outside, nothing
        // would replace that, so the pasted table has to bring 77, the part's argument, along.
        EXPECT_EQ(saved_box(jpatcher_getboxfromid(part, "t"_sym)).find("size\""),
                  std::string::npos);
        take(part->controller, &table);
        jpatchercontroller_paste(x);
        void* const pasted = jpatcher_boxlist(p)->tail->thing;
        EXPECT_EQ(object_attr_getlong(jbox_get_object(pasted), "size"_sym), 77);
        object_free(pasted);
    }
    posted();
}

// What lies around has their value already, and not the one that the part begins with.
TEST_F(EveryRoad, LeavesControlsSilentWhileTheirPartBeginsAgain) {
    // The text stops within the list of boxes, and lines begins with the bracket that closes it,
    // so more boxes can be put between the two. On loading, 5 goes through the slider to the
    // outlet, and 6 goes there directly.
    const std::string contents = R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "outlet", "id": "out"}},
        {"box": {"zubclass": "newobj", "id": "five", "text": "loadmess 5"}},
        {"box": {"zubclass": "newobj", "id": "six", "text": "loadmess 6"}},
        {"box": {"zubclass": "slider", "id": "s"}})";
    const std::string lines = R"(], "lines": [
        {"patchline": {"source": ["five", 0], "destination": ["s", 0]}},
        {"patchline": {"source": ["s", 0], "destination": ["out", 0]}},
        {"patchline": {"source": ["six", 0], "destination": ["out", 0]}}]}})";
    write("part.zubpat", contents + lines);
    const Searched searched(id());
    for (const char* const record : {R"("zubclass": "newobj", "text": "part")",
                                     R"("zubclass": "bpatcher", "name": "part.zubpat")"}) {
        SCOPED_TRACE(record);
        make("one", ear_record("one"));
        make("first", R"({"box": {"patching_rect": [10, 10, 60, 22], "id": "first", )" +
                          std::string(record) + "}}");
        connect_ear(box("first"), "one");
        const auto slider = [&] {
            void* const part = jpatcher_subpatcherfrombox_withindex(box("first"), 0);
            return part ? jpatcher_getboxfromid(part, "s"_sym) : nullptr;
        };
        ASSERT_TRUE(slider());
        // The larger size comes first, so that 777 is within the range. Neither is in the file, so
        // both show whether the slider was kept.
        send_text(slider(), 0, "size 1000");
        send_text(slider(), 0, "777");
        heard_by("one");
        write("part.zubpat", contents + R"(, {"box": {"zubclass": "inlet"}})" + lines);
        object_method(jpatcher_subpatcherfrombox_withindex(box("first"), 0), "filechanged"_sym);
        ASSERT_EQ(jbox_numinlets(box("first")), 1);
        // The 6 comes from the loadmess that is joined to the outlet. The other loadmess sends its
        // 5 to the slider again, which must neither take it nor pass it on, as the bang below
        // shows by answering 777.
        EXPECT_EQ(heard_by("one"), "6\n");
        send_text(slider(), 0, "bang");
        EXPECT_EQ(heard_by("one"), "777\n"); // in the range that it was given since

        // A box that is new behind it hears what it shows.
        write("part.zubpat",
              contents + R"(, {"box": {"zubclass": "newobj", "id": "new", "text": "+ 0"}})" +
                  std::string(lines).replace(lines.rfind("]}}"), 3, R"(,
            {"patchline": {"source": ["s", 0], "destination": ["new", 1]}}]}})"));
        object_method(jpatcher_subpatcherfrombox_withindex(box("first"), 0), "filechanged"_sym);
        void* const part = jpatcher_subpatcherfrombox_withindex(box("first"), 0);
        ASSERT_TRUE(jpatcher_getboxfromid(part, "new"_sym));
        EXPECT_EQ(heard_by("one"), "6\n"); // and nothing else does
        void* const sum = jbox_get_object(jpatcher_getboxfromid(part, "new"_sym));
        receiver* const hears = receiver_new("sum");
        outlet_add(outlet_nth(sum, 0), hears);
        // Drops what was heard before. The sum then tells what came in at the right: 1 + 777 is
        // 778, whereas an inlet that had heard nothing would leave the 0 of its text and give 1.
        heard();
        send_text(sum, 0, "1");
        EXPECT_EQ(heard(), "sum: int 778");
        object_free(hears);
        heard_by("one");
        write("part.zubpat", contents + lines);
        object_free(box("first"));
        object_free(box("one"));
    }
}

// What one has edited there is none that messages have set.
TEST_F(EveryRoad, GivesUpEditsOfPartsWhole) {
    const auto contents = [](const char* size) {
        return R"({"patcher": {"fileversion": 1, "boxes": [{"box": {"zubclass": "slider",
            "id": "s", "patching_rect": [10, 10, 20, 100], "size": )" +
               std::string(size) + "}}]}}";
    };
    write("part.zubpat", contents("100"));
    const Searched searched(id());
    make("first", R"({"box": {"patching_rect": [10, 10, 60, 22], "id": "first",
        "zubclass": "bpatcher", "name": "part.zubpat"}})");
    const auto part = [&] {
        return (_jpatcher*)jpatcher_subpatcherfrombox_withindex(box("first"), 0);
    };
    const auto slider = [&] { return jpatcher_getboxfromid(part(), "s"_sym); };
    const auto edit = [&] {
        // allowmod comes before the edits, as they are made in a part that comes from a file. They
        // are three steps, which the loop of three undos below relies on. The move is by 200, so x
        // goes from 10 to 210.
        object_method(part(), "allowmod"_sym);
        atom edited = object_atom(slider()), size = long_atom(1000), on = long_atom(1);
        jpatchercontroller_moveboxes(part()->controller, 1, &edited, "patching_rect"_sym, 200, 0);
        jpatchercontroller_setattr(part()->controller, 1, &edited, "size"_sym, 0, 1, &size);
        jpatchercontroller_setattr(part()->controller, 1, &edited, "hidden"_sym, 0, 1, &on);
    };
    const auto state = [&] {
        return std::to_string(object_attr_getlong(slider(), "size"_sym)) + " " +
               std::to_string(object_attr_getlong(slider(), "hidden"_sym)) + " " +
               std::to_string((long)slider()->patching_rect.x);
    };
    edit();
    send_text(slider(), 0, "ignoreclick 1");
    EXPECT_EQ(state(), "1000 1 210");
    // The part is marked as clean and saved before its edits are given up. All three settings must
    // then be those of the file again, though nothing was written to it.
    jpatcher_set_dirty(part(), 0);
    jpatcher_marksaved(part());
    jpatcher_giveupedits(part());
    EXPECT_EQ(state(), "100 0 10");
    EXPECT_EQ(object_attr_getlong(slider(), "ignoreclick"_sym), 1); // a message has set that

    edit();
    // Edits that were undone must not count as edits any more: the size has to follow the file to
    // 500, and not stay at 100 or go back to 1000.
    for (int i = 0; i < 3; ++i)
        jpatchercontroller_undo(part()->controller);
    jpatcher_set_dirty(part(), 0);
    jpatcher_marksaved(part());
    write("part.zubpat", contents("500"));
    object_method(part(), "filechanged"_sym);
    EXPECT_EQ(state(), "500 0 10");
    posted();
}

// Copies get others.
TEST_F(EveryRoad, LeavesPartsTheNamesThatTheyMakeOfTheirNumbers) {
    write("inner.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "id": "five", "text": "loadmess 5"}},
        {"box": {"zubclass": "slider", "id": "s"}}],
        "lines": [{"patchline": {"source": ["five", 0], "destination": ["s", 0]}}]}})");
    const std::string contents = R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "id": "inner", "text": "inner #0"}},
        {"box": {"zubclass": "newobj", "id": "d", "text": "dict #0-state"}})";
    write("part.zubpat", contents + "]}}");
    const Searched searched(id());
    const auto in = [](void* patcher, const char* id) {
        return jbox_get_object(jpatcher_getboxfromid(patcher, gensym(id)));
    };
    const auto part = [this] { return jpatcher_subpatcherfrombox_withindex(place("first"), 0); };
    // Joins the numbers of both patchers, the name of the dictionary, the slider's value and the
    // entry "a". A part with the number 1005 gives a text that begins with 1005 and ends in
    // "1005-state 77 3". The value comes in memory that is freed here, and the dictionary that was
    // retained is released; an unknown name leaves 0.
    const auto state = [&](void* x) {
        std::string all;
        for (void* const each : {x, in(x, "inner")})
            all += std::to_string(object_attr_getlong(each, "arguments"_sym)) + " ";
        all += object_attr_getsym(in(x, "d"), "name"_sym)->name;
        long count = 0, value = 0;
        atom* shown = nullptr;
        object_getvalueof(in(in(x, "inner"), "s"), &count, &shown);
        all += " " + std::to_string(atom_getlong(shown));
        sysmem_freeptr(shown);
        if (auto* const d = (_dictionary*)dictobj_findregistered_retain(
                object_attr_getsym(in(x, "d"), "name"_sym))) {
            dictionary_getlong(d, "a"_sym, &value);
            dictobj_release(d);
        }
        return all + " " + std::to_string(value);
    };
    int cases = 0;
    for (const char* const record :
         {R"("zubclass": "newobj", "text": "part")",
          R"("zubclass": "bpatcher", "name": "part.zubpat")",
          R"("zubclass": "bpatcher", "name": "part.zubpat", "embed": 1)"})
        for (const bool edited : {false, true}) {
            SCOPED_TRACE(record + std::string(edited ? ", edited" : ""));
            name = "part";
            walked = "first" + std::to_string(++cases);
            make("one", ear_record("one"));
            make(walked, R"({"box": {"patching_rect": [10, 10, 60, 22], "id": ")" + walked +
                             "\", " + record + "}}");
            ASSERT_TRUE(part() && in(part(), "inner") && in(part(), "d"));
            if (edited) {
                object_method(part(), "allowmod"_sym);
                new_box((_jpatcher*)part(), "{}");
                jpatcher_set_dirty(part(), 1);
            }
            // 77 and 3 differ from what a fresh part has, which is 5 from its loadmess and 0 for a
            // missing entry.
            send_text(in(in(part(), "inner"), "s"), 0, "set 77");
            send_text(in(part(), "d"), 0, "set a 3");
            const std::string before = state(part());
            ASSERT_TRUE(before.ends_with("-state 77 3")) << before;
            for (const auto& road : roads) {
                SCOPED_TRACE(road.name);
                for (const auto way : road.ways)
                    (this->*way)();
                ASSERT_TRUE(place("first") && part());
                EXPECT_EQ(state(part()), before);
            }
            // Tried only with parts that have no edits and that have a folder. The number has to
            // survive a new reading of the file as well, and the file is put back for the next
            // case.
            if (!edited && jpatcher_folder((_jpatcher*)part())) {
                write("part.zubpat", contents + R"(, {"box": {"zubclass": "inlet"}}]}})");
                object_method(part(), "filechanged"_sym);
                EXPECT_EQ(jbox_numinlets(place("first")), 1);
                EXPECT_EQ(state(part()), before);
                write("part.zubpat", contents + "]}}");
            }

            // One that is cut here and pasted there is another one once it is back here, too.
            const std::string original = walked;
            send("duplicate", boxes(walked));
            const auto newest = [](_jpatcher* x) {
                return jpatcher_subpatcherfrombox_withindex(x->boxes->tail->thing, 0);
            };
            // A copy begins anew: it has another number, and with it another dictionary, and so 5
            // and 0 in place of 77 and 3. The comparisons take the first four characters as the
            // number.
            const std::string copy = state(newest(p));
            EXPECT_TRUE(copy.ends_with("-state 5 0")) << copy;
            EXPECT_NE(copy.substr(0, 4), before.substr(0, 4));
            object_free(p->boxes->tail->thing);
            cut();
            _jpatcher* const other = new_patcher();
            // The part that was cut keeps its number and its contents in the other patcher. The
            // undo then makes a second one here, which needs a number of its own. Otherwise both
            // would share one dictionary, and the 4 that is set below would reach the other, too.
            jpatchercontroller_paste(jpatcher_get_controller(other));
            ASSERT_TRUE(newest(other));
            EXPECT_EQ(state(newest(other)), before);
            undo();
            ASSERT_TRUE(part());
            const std::string second = state(part());
            EXPECT_NE(second.substr(0, 4), before.substr(0, 4));
            EXPECT_NE(second.find(second.substr(0, 4) + "-state"), second.npos) << second;
            send_text(in(part(), "d"), 0, "set a 4");
            EXPECT_EQ(state(newest(other)), before);
            object_free(other);
            for (const char* const id : {walked.c_str(), "one"})
                object_free(box(id));
            posted();
        }
}

// Somebody, or a message, has given it another name than its text. The one in the text may belong
// to others, and what they hold is theirs.
TEST_F(EveryRoad, LeavesDictionariesUnderTheirNames) {
    name = "dict";
    const auto value = [](const char* dict, const char* key) {
        long found = 0;
        if (_dictionary* const d = dictobj_findregistered_retain(gensym(dict))) {
            dictionary_getlong(d, gensym(key), &found);
            dictobj_release(d);
        }
        return found;
    };
    // Three texts, five ways of naming and three neighbours make 45 cases.
    for (const char* const typed : {"dict", "dict verse", "dict verse @embed 1"})
        for (const std::string how :
             {"by hand", "by a message", "both", "unnamed", "unnamed by hand"})
            for (const char* const theirs : {"", "clear", "set b 2"}) { // without a name: nobody
                SCOPED_TRACE(std::string(typed) + ", " + how + ", " + theirs);
                walked = "first";
                make("one", ear_record("one"));
                const auto held = [&](const char* id) { return jbox_get_object(place(id)); };
                make("first", R"({"box": {"id": "first", "zubclass": "newobj", "text": ")" +
                                  std::string(typed) + "\"}}");
                if (*theirs) {
                    make("two", R"({"box": {"id": "two", "zubclass": "newobj",
                                            "text": "dict verse"}})");
                    send_text(held("two"), 0, theirs);
                }
                const std::string given = how.starts_with("unnamed") ? "" : "song";
                // The controller stands for the hand, and the attribute set directly for a
                // message. "both" does one after the other: the hand names it verse, then the
                // message names it song, and the later one must win on the roads. "unnamed by
                // hand" goes through the controller alone, with an empty name.
                if (how.ends_with("by hand") || how == "both") {
                    const atom first = object_atom(held("first")),
                               now = symbol_atom(how == "both" ? "verse" : given.c_str());
                    jpatchercontroller_setattr(x, 1, &first, "name"_sym, 0, 1, &now);
                }
                if (!how.ends_with("by hand"))
                    object_attr_setsym(held("first"), "name"_sym, gensym(given.c_str()));
                send_text(held("first"), 0, "set a 5");
                const long before = value("verse", "b");
                // Shows the name only if it's song, since an unnamed dictionary may have another
                // name after each road. Then come its own "a" and the "a" and "b" of verse. With
                // "set b 2" beforehand, a song gives "song 5 0 2": the 5 is kept and hasn't got
                // into verse, whose 2 is untouched.
                const auto look = [&] {
                    const std::string now = object_attr_getsym(held("first"), "name"_sym)->name;
                    return (now == "song" ? now : "") + " " +
                           std::to_string(value(now.c_str(), "a")) + " " +
                           std::to_string(value("verse", "a")) + " " +
                           std::to_string(value("verse", "b"));
                };
                const std::string expected = given + " 5 0 " + std::to_string(before);
                for (const auto& road : roads) {
                    SCOPED_TRACE(road.name);
                    // Typing is one of the last three roads, so the loop ends there. Entering the
                    // text again is checked on its own below, without a change to it.
                    if (std::ranges::find(road.ways, &EveryRoad::type) != road.ways.end())
                        break;
                    for (const auto way : road.ways)
                        (this->*way)();
                    ASSERT_TRUE(place("first"));
                    EXPECT_EQ(look(), expected);
                }
                jnewobj_enter((_jnewobj*)place("first"));
                EXPECT_EQ(look(), expected) << "typed again";
                for (const char* const id : {walked.c_str(), "one", "two"})
                    if (_jbox* const made = box(id))
                        object_free(made);
                posted();
            }
}

// The text of a box names what it holds by the number of its patcher. All else in there stays as it
// is.
TEST_F(EveryRoad, NamesAnewOnlyWhatTheTextNames) {
    write("part.zubpat", R"({"patcher": {"fileversion": 1, "boxes": []}})");
    const Searched searched(id());
    for (const char* const part : {"one", "two"})
        make(part, R"({"box": {"zubclass": "newobj", "text": "part", "id": ")" + std::string(part) +
                       "\"}}");
    const auto inside = [this](const char* id) {
        return (_jpatcher*)jpatcher_subpatcherfrombox_withindex(box(id), 0);
    };
    _jpatcher *const one = inside("one"), *const two = inside("two");
    ASSERT_TRUE(one && two);
    ASSERT_NE(number_inside(one), number_inside(two));
    // A patcher without a number, as p is here, leaves #0 in names as it stands, so that is what
    // to expect there.
    const auto number = [](const _jpatcher* x) {
        return number_inside(x) ? std::to_string(number_inside(x)) : "#0";
    };
    // Searches from the end of the list, where new boxes are, and goes by the class of the object
    // inside, since a pasted box may have another id.
    const auto newest = [](_jpatcher* x, const char* name) -> _jbox* {
        for (const linklistelem* e = x->boxes->tail; e; e = e->prev)
            if (object_classname(jbox_get_object(e->thing)) == gensym(name))
                return (_jbox*)e->thing;
        return nullptr;
    };
    // The pairs lead into a part, from one part to another and out of a part. The last one repeats
    // the second with a dictionary that embeds its contents.
    for (const auto& [from, to, record] : {std::tuple(p, one, R"({"text": "dict #0-state"})"),
                                           {one, two, R"({"text": "dict #0-state"})"},
                                           {two, p, R"({"text": "dict #0-state"})"},
                                           {one, two, R"({"text": "dict #0-state @embed 1"})"}}) {
        SCOPED_TRACE(number(from) + " to " + number(to) + record);
        atom both[] = {
            object_atom(new_box(from, record, "newobj")),
            object_atom(new_box(from, R"({"text": "coll #0-takes @embed 0"})", "newobj"))};
        // This name has the number in it, but as contents of the coll. It must come through the
        // cut and paste with the old number, while the name of the dictionary, which the text
        // gives as #0-state, takes that of the new patcher.
        const std::string take = "take-" + number(from) + ".wav";
        send_text(jbox_get_object(newest(from, "coll")), 0, ("store 1 " + take).c_str());
        send_text(jbox_get_object(newest(from, "dict")), 0, "set a 5");
        object_method_typed(jpatcher_get_controller(from), "cut"_sym, 2, both, nullptr);
        jpatchercontroller_paste(jpatcher_get_controller(to));
        ASSERT_TRUE(newest(to, "dict") && newest(to, "coll"));
        void* const state = jbox_get_object(newest(to, "dict"));
        EXPECT_EQ(object_attr_getsym(state, "name"_sym)->name, number(to) + "-state");
        for (const auto& [name, held] : {std::pair("coll", take), {"dict", "5"}}) {
            const Owned<_dictionary> d(new_record());
            // Both messages are sent to fill one record, so the contents are found whichever of
            // the two an object uses to save them.
            for (symbol* const message : {"appendprogress"_sym, "appendtodictionary"_sym})
                object_method(jbox_get_object(newest(to, name)), message, d.get());
            EXPECT_NE(::json(d.get()).find(held), std::string::npos) << ::json(d.get());
        }
        for (const char* const name : {"dict", "coll"})
            object_free(newest(to, name));
    }
    object_free(box("one"));
    object_free(box("two"));
    posted();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

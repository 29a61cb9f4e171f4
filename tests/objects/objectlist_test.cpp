/*
 * Runs calls on object lists against the boxes a, b and c that the fixture puts into a patcher. A
 * test makes a list out of box ids, works on the list as a whole, and then looks at the boxes, the
 * list or the number of undo steps. A smart pointer frees each list the fixture makes, while the
 * boxes live on without it. One custom attribute keeps its values in a map shared by its getter,
 * its setter and the test that uses it, and that test has to empty the map at its end.
 */
#include "kernel/attributes/attributes.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/object/symbol_literal.h"
#include "tests/patcher/support/steps.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/obex.h"
#include "zub/object_attr.h"
#include "zub/objectlist.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <memory>
#include <set>
#include <utility>

namespace {

// Owns the dictionaries. The keys are addresses, so a walk over the map follows no fixed order of
// boxes.
std::map<void*, _dictionary*> s_fills; // of boxes that have one

// Lends the pointer that the map owns, without a copy. The lookup adds a null entry for a box that
// has none, so the test gives each box its dictionary before the attribute.
long get_fill(void* x, void*, long* count, atom** atoms) {
    return give_atoms(1, count, atoms, [x](atom* a) { atom_setobj(a, s_fills[x]); });
}

long set_fill(void* x, void*, long, atom* atoms) {
    // The clone comes before the old value is freed, since the incoming dictionary may be the very
    // one that get_fill lent out. The caller keeps its own and may free it afterwards.
    _dictionary* const fill = dictionary_clone((_dictionary*)atom_getobj(atoms));
    object_free(std::exchange(s_fills[x], fill));
    return 0;
}

class ObjectList : public Edits {
protected:
    struct Free {
        void operator()(objectlist* x) const { object_free(x); }
    };
    using List = std::unique_ptr<objectlist, Free>;

    void SetUp() override {
        Edits::SetUp();
        make({"a", "b", "c"});
    }
    List list(const Names& ids) const {
        std::vector<void*> all;
        for (const char* id : ids)
            all.push_back(box(id));
        // The array dies with this call, so objectlist_new has to keep the pointers elsewhere. No
        // ids give a count of 0, and an id given twice puts its box in twice.
        return List(objectlist_new((long)all.size(), all.data()));
    }
    static std::string names(const List& x) {
        std::string text;
        for (long i = 0; i < x->count; ++i)
            text += jbox_get_id(x->objects[i])->name;
        return text;
    }
    template <class Ask> static std::set<std::string> attributes(const List& x, Ask ask) {
        // With -1 here a call that writes nothing is caught: the pointer stays null while the
        // count isn't 0, and the check below fails.
        long count = -1;
        symbol** all = nullptr;
        ask(x.get(), &count, &all);
        EXPECT_EQ(!all, !count);
        std::set<std::string> texts;
        for (long i = 0; i < count; ++i)
            texts.insert(all[i]->name);
        if (all)
            sysmem_freeptr(all);
        return texts;
    }
    std::string hints() const {
        std::string text;
        for (const char* id : {"a", "b", "c"})
            text += std::string(jbox_get_hintstring(box(id))) + "|";
        return text;
    }
};

TEST_F(ObjectList, ComparesItsObjects) {
    const List all = list({"a", "b", "a"}), pair = list({"a", "b"}), none = list({});
    void* const twice[] = {box("a"), box("a")};
    // This goes one way only: the counts agree and a is in the list, so a, a matches a, b though b
    // isn't in the array. Against the list of three it fails, with 2 entries to 3.
    EXPECT_TRUE(objectlist_matchlist(pair.get(), 2, (void**)twice));
    EXPECT_FALSE(objectlist_matchlist(all.get(), 2, (void**)twice));
    EXPECT_FALSE(objectlist_matchlist(nullptr, 2, (void**)twice));
    EXPECT_FALSE(objectlist_contains(nullptr, box("a")));
    EXPECT_FALSE(objectlist_contains(pair.get(), box("c")));

    long count = 0;
    atom* atoms = nullptr;
    ASSERT_EQ(objectlist_toatoms(all.get(), &count, &atoms), 0);
    EXPECT_TRUE(objectlist_atom_sameobjects(all.get(), count, atoms));
    EXPECT_FALSE(objectlist_atom_sameobjects(pair.get(), count, atoms));
    const List copy(objectlist_new_fromatoms(count, atoms, 0));
    sysmem_freeptr(atoms);
    EXPECT_TRUE(objectlist_same(all.get(), copy.get()));
    EXPECT_FALSE(objectlist_same(all.get(), pair.get()));

    objectlist_remove(copy.get(), box("a")); // the later one
    EXPECT_EQ(names(copy), "ab");
    // c isn't in the list, so this changes nothing. The next two calls take out the rest, and an
    // empty list has no first object.
    objectlist_remove(copy.get(), box("c"));
    objectlist_remove(copy.get(), box("a"));
    objectlist_remove(copy.get(), box("b"));
    EXPECT_EQ(objectlist_getfirst(copy.get()), nullptr);

    EXPECT_EQ(objectlist_classname(all.get()), "textbox"_sym);
    EXPECT_EQ(objectlist_classname(none.get()), nullptr);
    EXPECT_TRUE(objectlist_allhavestyle(none.get()));
    EXPECT_FALSE(objectlist_anyhasstyle(none.get()));
    void* const mixed[] = {box("a"), p};
    const List both(objectlist_new(2, (void**)mixed));
    EXPECT_FALSE(objectlist_sameclass(both.get()));
}

TEST_F(ObjectList, FindsWhatAllCanShow) {
    const List one = list({"a"}), two = list({"a", "b"}), none = list({});
    const auto alone = attributes(one, objectlist_getcommonboxattributes);
    EXPECT_TRUE(alone.contains("hint"));
    EXPECT_TRUE(alone.contains("varname"));
    EXPECT_FALSE(alone.contains("prevobject")); // of no use to people
    // Sharing takes away varname and nothing else: with it put back, the set of two equals that of
    // one.
    auto shared = attributes(two, objectlist_getcommonboxattributes);
    EXPECT_FALSE(shared.contains("varname")); // each has its own
    shared.insert("varname");
    EXPECT_EQ(shared, alone);
    object_attr_setinvisible(two->objects[0], "hint"_sym, 1); // as comments have it for clicks
    EXPECT_FALSE(attributes(two, objectlist_getcommonboxattributes).contains("hint"));
    object_attr_setinvisible(two->objects[0], "hint"_sym, 0);
    objectlist_addattr(one.get(), "mine"_sym, "long"_sym, 0, 0, nullptr);
    EXPECT_TRUE(attributes(one, objectlist_getcommonboxattributes).contains("mine"));
    EXPECT_FALSE(attributes(two, objectlist_getcommonboxattributes).contains("mine"));

    EXPECT_TRUE(attributes(two, objectlist_getcommonobjattributes).contains("varname"));
    EXPECT_TRUE(attributes(none, objectlist_getcommonobjattributes).empty());
    EXPECT_TRUE(attributes(none, objectlist_getcommonboxattributes).empty());
    void* patcher = p;
    const List patchers(objectlist_new(1, &patcher));
    EXPECT_TRUE(attributes(patchers, objectlist_getcommonobjattributes).empty());
}

TEST_F(ObjectList, ChangesAllInOneStep) {
    const List two = list({"a", "c"});
    atom text = symbol_atom("new");
    expect_one_step([&] { objectlist_setattr(two.get(), "hint"_sym, x, 1, &text); });
    EXPECT_EQ(hints(), "new||new|");
    jpatchercontroller_undo(x);
    EXPECT_EQ(hints(), "|||");
    // A box whose attribute is disabled is passed over, and the other one still gets the value.
    object_attr_setdisabled(box("c"), "hint"_sym, 1);
    objectlist_setattr(two.get(), "hint"_sym, x, 1, &text);
    EXPECT_EQ(hints(), "new|||");
    jpatchercontroller_undo(x);
    object_attr_setdisabled(box("c"), "hint"_sym, 0);

    // The two entries overlap: rect alone would put c at x 1, but position wins with 5, and the
    // width of 30 stays. b isn't in the list and keeps its 10.
    _dictionary* const d = parse(R"({"rect": [1, 2, 30, 40], "position": [5, 6]})");
    atom holder;
    atom_setobj(&holder, d);
    expect_one_step([&] { objectlist_setattr(two.get(), "patching"_sym, x, 1, &holder); });
    object_free(d);
    EXPECT_EQ(box("c")->patching_rect.x, 5);
    EXPECT_EQ(box("c")->patching_rect.width, 30);
    EXPECT_EQ(box("b")->patching_rect.x, 10);
}

// Not part by part, as above.
TEST_F(ObjectList, SetsGradientsAsAWhole) {
    const List two = list({"a", "b"});
    // Each box starts with a color, so the undo below has something to bring back.
    for (void* const one : {two->objects[0], two->objects[1]}) {
        s_fills[one] = parse(R"({"type": "color", "color": [0, 1, 0, 1]})");
        object_addattr(one,
                       attribute_new("paper", "atom"_sym, 0, (method)get_fill, (method)set_fill));
        object_attr_addattr_parse(one, "paper", "fill", "long"_sym, 0, "1");
    }
    const auto types = [] {
        std::string all;
        for (const auto& [one, fill] : s_fills) {
            symbol* type = ps_;
            dictionary_getsym(fill, "type"_sym, &type);
            all += type->name + std::string(" ");
        }
        return all;
    };
    _dictionary* const d =
        parse(R"({"type": "gradient", "color1": [1, 0, 0, 1], "color2": [0, 0, 1, 1]})");
    atom holder;
    atom_setobj(&holder, d);
    const long before = steps();
    objectlist_setattr(two.get(), "paper"_sym, x, 1, &holder);
    object_free(d);
    EXPECT_EQ(steps(), before + 1);
    EXPECT_EQ(types(), "gradient gradient ");
    jpatchercontroller_undo(x);
    EXPECT_EQ(types(), "color color ");
    // Takes the entries out before freeing them, so that the map holds no dead pointers and the
    // next test finds it empty.
    for (const auto& [one, fill] : std::exchange(s_fills, {}))
        object_free(fill);
}

TEST_F(ObjectList, SetsBoxesAtOnceAndPatchersAsAnEdit) {
    const long before = steps();
    void* const mixed[] = {box("b"), p};
    const List both(objectlist_new(2, (void**)mixed));
    atom text = symbol_atom("words");
    objectlist_attr_setvalueof(list({"b"}).get(), "hint"_sym, 1, &text);
    EXPECT_EQ(hints(), "|words||");
    EXPECT_EQ(steps(), before);
    // The box in this list adds no step, as shown just above, so the one step comes from the
    // patcher.
    objectlist_attr_setvalueof(both.get(), "description"_sym, 1, &text);
    EXPECT_EQ(steps(), before + 1);
    EXPECT_EQ(object_attr_getsym(p, "description"_sym), "words"_sym);
}

TEST_F(ObjectList, AddsAttributesOfItsOwn) {
    const List two = list({"a", "b"});
    atom value = long_atom(7);
    // The call returns the attribute made for the first object. The second object gets it too,
    // with the value 7.
    void* const made = objectlist_addattr(two.get(), "mine"_sym, "long"_sym, 0, 1, &value);
    EXPECT_EQ(made, object_attr_get(box("a"), "mine"_sym));
    EXPECT_EQ(object_attr_getlong(box("b"), "mine"_sym), 7);
    EXPECT_NE(object_attr_attr_get(box("b"), "mine"_sym, "instanceattr"_sym), nullptr);
    objectlist_deleteattr(two.get(), "mine"_sym);
    EXPECT_EQ(object_attr_get(box("a"), "mine"_sym), nullptr);
}

// The box draws what it holds. Other objects have nothing to draw.
TEST_F(ObjectList, RedrawsTheBoxesAroundObjects) {
    // Its data is as large as a box and zeroed, so that a redraw which took this for a box would
    // leave its trace there instead of writing past the end.
    struct plain {
        object header;
        char data[sizeof(_jbox)];
    };
    static zubclass* const c =
        class_new("plainobject", nullptr, nullptr, sizeof(plain), nullptr, 0);
    auto* const alone = (plain*)object_alloc(c);
    void* const held = new_receiver();
    object_obex_storeflags(held, "#B"_sym, box("b"), KFLAG_REF);
    memset(alone->data, 0, sizeof alone->data);
    void* both[] = {alone, held};
    const List all(objectlist_new(2, both));
    box("b")->redrawlevel = 0;
    objectlist_redraw(all.get());
    EXPECT_EQ(box("b")->redrawlevel, 2);
    EXPECT_EQ(std::ranges::count(alone->data, 0), (long)sizeof alone->data);
    object_free(alone);
    object_free(held);
}

TEST_F(ObjectList, KeepsEmptyValuesAsTheObjectsOwn) {
    const List one = list({"a"});
    objectlist_addattr(one.get(), "mine"_sym, "long"_sym, 0, 0, nullptr);
    const long before = steps();
    // mine was added without a value, yet saying that it isn't inherited still counts as one step.
    objectlist_setinherited(one.get(), "mine"_sym, x, 0);
    EXPECT_EQ(steps(), before + 1);
}

// A client that hears of the end of an object takes it off the list.
struct watcher {
    object header;
    // Borrowed from the test, which sets it before attaching because the method below uses it.
    objectlist* list;
    long heard;
};

TEST_F(ObjectList, TellsWhoIsAttached) {
    static zubclass* const c = [] {
        zubclass* const made =
            class_new("listwatcher", nullptr, nullptr, sizeof(watcher), nullptr, 0);
        class_addmethod(
            made,
            (method) +
                [](watcher* w, symbol*, symbol* message, void* sender, void*) {
                    // Counts only hello, so the free message of a dying box doesn't disturb the
                    // number.
                    w->heard += message == "hello"_sym;
                    if (message == "free"_sym)
                        objectlist_remove(w->list, sender);
                },
            "notify", ATYPE_CANT, 0);
        return made;
    }();
    auto* const client = (watcher*)object_alloc(c);
    const List all = list({"a", "b", "c"});
    client->list = all.get();
    client->heard = 0;
    objectlist_attach(all.get(), client);
    objectlist_notify(all.get(), "hello"_sym, nullptr);
    EXPECT_EQ(client->heard, 3);
    object_free(box("b"));
    EXPECT_EQ(names(all), "ac");
    // Has to come before the client is freed, or the boxes would keep a dead listener. The second
    // hello then leaves the count at 3.
    objectlist_detach(all.get(), client);
    objectlist_notify(all.get(), "hello"_sym, nullptr);
    EXPECT_EQ(client->heard, 3);
    object_free(client);
}

} // namespace

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// Edits of snapshots. Those of mappings and banks are tested where these live.
#include "kernel/object/messagerow.h"
#include "patcher/editing/stateedits.h"
#include "tests/patcher/support/steps.h"
#include "zub/obex.h"

#include <algorithm>

namespace {

// A list of snapshots, each {"ID": ..., "name": ...}, which the tests see as "id=name ...".
struct list {
    // The header comes first so that a pointer to a list also serves as a pointer to an object.
    object header;
    // Points at the vector of the fixture, so freeing a list leaves the snapshots themselves
    // alone.
    std::vector<std::pair<symbol*, symbol*>>* snapshots;
    long replayed; // what the last insertion said
};

// A missing key gives ps_ and not an uninitialised pointer, as value keeps what it started with.
symbol* text(_dictionary* d, const char* key) {
    symbol* value = ps_;
    dictionary_getsym(d, gensym(key), &value);
    return value;
}

// Compares pointers, which is enough because gensym gives one symbol for one name. An unknown id
// gives end(), which the callers below that dereference or erase must not meet.
auto place_of(list* x, symbol* id) {
    return std::find_if(x->snapshots->begin(), x->snapshots->end(),
                        [=](const auto& each) { return each.first == id; });
}

void* getcontainerid(list*, _dictionary* d) {
    return text(d, "ID");
}

// The dictionary that getcontainerbyid handed out last. It stays the property of this file.
_dictionary* s_held;

// Builds a fresh dictionary for the snapshot it finds and frees the one from the call before, so a
// caller may neither free the result nor use it after the next successful call. An unknown id
// gives null and leaves the held one as it is.
void* getcontainerbyid(list* x, symbol* id) {
    const auto place = place_of(x, id);
    if (place == x->snapshots->end())
        return nullptr;
    if (s_held)
        object_free(s_held);
    s_held = dictionary_new();
    dictionary_appendsym(s_held, "ID"_sym, id);
    dictionary_appendsym(s_held, "name"_sym, place->second);
    return s_held;
}

// Counts from 0. An id that is not in the list gives the length of the list, as place_of then
// stops at the end.
long getcontainerposition(list* x, symbol* id) {
    return place_of(x, id) - x->snapshots->begin();
}

// The position may run from 0 to the length of the list, where the length appends. Only the two
// symbols are taken from d, so the list doesn't depend on d afterwards.
void insertcontainer(list* x, _dictionary* d, long position, long replaying) {
    x->snapshots->insert(x->snapshots->begin() + position, {text(d, "ID"), text(d, "name")});
    x->replayed = replaying;
}

// The entry keeps its place but takes its id from d, so a later call has to use the new id.
void replacecontainer(list* x, symbol* id, _dictionary* d) {
    *place_of(x, id) = {text(d, "ID"), text(d, "name")};
}

void deletecontainerandfile(list* x, symbol* id) {
    x->snapshots->erase(place_of(x, id));
}

void movecontainer(list* x, symbol* id, long position) {
    // Copied, as the erase below would leave a reference pointing at another entry. The position
    // counts in the list without the moved entry: moving s1 to 3 among four leaves three, and 3 is
    // then their end.
    const auto each = *place_of(x, id);
    x->snapshots->erase(place_of(x, id));
    x->snapshots->insert(x->snapshots->begin() + position, each);
}

void namecontainer(list* x, symbol* id, symbol* name) {
    place_of(x, id)->second = name;
}

// Static because the lambda that answers "snapshotlist" may capture nothing if it is to become a
// plain function.
list* s_list;

// Gives the box "a" a list of snapshots to answer with, made of the functions above. The edits
// under test reach that list through messages, and the tests read the outcome straight from the
// vector.
class SnapshotEdits : public Edits {
protected:
    void SetUp() override {
        Edits::SetUp();
        // SetUp runs before each test, but the class is made and registered once in a process.
        static zubclass* const c = [] {
            zubclass* const made =
                class_new("fakelist", nullptr, nullptr, sizeof(list), nullptr, 0);
            const messagerow calls[] = {
                {"getcontainerid", (method)getcontainerid},
                {"getcontainerbyid", (method)getcontainerbyid},
                {"getcontainerposition", (method)getcontainerposition},
                {"insertcontainer", (method)insertcontainer},
                {"replacecontainer", (method)replacecontainer},
                {"deletecontainerandfile", (method)deletecontainerandfile},
                {"movecontainer", (method)movecontainer},
                {"namecontainer", (method)namecontainer},
            };
            class_addmessages(made, calls);
            class_register("nobox"_sym, made);
            return made;
        }();
        // The list is ready before the box gets its method, so the box never answers with a list
        // of an earlier test.
        s_list = (list*)object_alloc(c);
        s_list->snapshots = &snapshots;
        make({"a"});
        object_addmethod(
            box("a"), (method) + [](void*) { return s_list; }, "snapshotlist", ATYPE_CANT, 0);
    }
    // Exchanging s_held for null keeps the next test from freeing the same dictionary again.
    void TearDown() override {
        object_free(s_list);
        if (s_held)
            object_free(std::exchange(s_held, nullptr));
        Edits::TearDown();
    }

    std::string all() const {
        std::string text;
        for (const auto& [id, name] : snapshots)
            text += std::string(text.empty() ? "" : " ") + id->name + "=" + name->name;
        return text;
    }

    static _dictionary* snapshot(const char* id, const char* name) {
        _dictionary* const d = dictionary_new();
        dictionary_appendsym(d, "ID"_sym, gensym(id));
        dictionary_appendsym(d, "name"_sym, gensym(name));
        return d;
    }

    std::vector<std::pair<symbol*, symbol*>> snapshots{
        {"s1"_sym, "dark"_sym}, {"s2"_sym, "light"_sym}, {"s3"_sym, "loud"_sym}};
};

} // namespace

TEST_F(SnapshotEdits, AreUndoneByTheIdsOfTheList) {
    _dictionary *const added = snapshot("s4", "soft"), *const other = snapshot("s5", "new");
    void* const a = box("a");
    // Each edit starts from the list that the one before it left, so their order matters: s5
    // exists only after the second edit has put it in the place of s2.
    const struct {
        std::function<long()> edit;
        const char* result;
    } edits[] = {
        {[=] { return jpatchercontroller_addsnapshot(a, added, 1); },
         "s1=dark s4=soft s2=light s3=loud"},
        {[=] { return jpatchercontroller_replacesnapshot(a, "s2"_sym, other); },
         "s1=dark s4=soft s5=new s3=loud"},
        {[=] { return jpatchercontroller_namesnapshot(a, "s5"_sym, "new"_sym, "old"_sym); },
         "s1=dark s4=soft s5=old s3=loud"},
        {[=] { return jpatchercontroller_movesnapshot(a, "s1"_sym, 3); },
         "s4=soft s5=old s3=loud s1=dark"},
        {[=] { return jpatchercontroller_deletesnapshot(a, "s5"_sym, 1); },
         "s4=soft s3=loud s1=dark"},
    };
    // states[0] is the list before the edits and states[i] the list after the i-th, which gives
    // six states for five edits.
    std::vector<std::string> states{all()};
    for (const auto& each : edits) {
        EXPECT_EQ(each.edit(), 0);
        EXPECT_EQ(all(), each.result);
        EXPECT_EQ(s_list->replayed, 0);
        EXPECT_EQ(jpatchercontroller_topundocategory(x), "snapshotlist"_sym);
        states.push_back(all());
        x->endtime = 0; // the next one is a step of its own
    }
    // Freed before anything is undone, so undoing and redoing must work without the dictionaries
    // of the caller.
    object_free(added);
    object_free(other);
    // The test of i comes before its decrement, so the body sees 4 down to 0: five undos, each
    // compared with the state before its edit. An unsigned i would never fall below 0 in a usual
    // loop.
    for (size_t i = states.size() - 1; i-- > 0;) {
        jpatchercontroller_undo(x);
        EXPECT_EQ(all(), states[i]);
    }
    for (size_t i = 1; i < states.size(); ++i) {
        jpatchercontroller_redo(x);
        EXPECT_EQ(all(), states[i]);
    }
    // The last insertion was the redone addition of s4, which says 1 where the edit itself said 0.
    EXPECT_EQ(s_list->replayed, 1);
}

// Box "b" has no "snapshotlist" method. Deleting a snapshot there and the refused dependency must
// both leave the number of steps as it was.
TEST_F(SnapshotEdits, LeaveObjectsWithoutSnapshotsAlone) {
    make({"b"});
    const long before = steps();
    jpatchercontroller_deletesnapshot(box("b"), "s1"_sym, 0);
    EXPECT_EQ(jpatchercontroller_adddependency(x, "a"_sym, "b"_sym), -1);
    EXPECT_EQ(steps(), before);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

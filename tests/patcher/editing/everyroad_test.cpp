// Each class that ships, by every road on which boxes are made anew: an object that has been
// packed, unpacked, deleted, cut and typed again answers what its twin does, which stayed where it
// was. A class that loses something on the way fails here.
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/box.h"
#include "patcher/fields.h"
#include "tests/patcher/support/edits.h"
#include "tests/patcher/support/records.h"
#include "tests/patcher/support/shippedboxes.h"
#include "tests/support/objects.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/jbox.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/outlet.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <set>

namespace {

class EveryRoad : public EditingTest {
protected:
    void SetUp() override {
        EditingTest::SetUp();
        start_objects();
        load_shippedboxes();
    }
    // What the object boxes of a patcher can hold, and its controls.
    static std::vector<std::pair<std::string, bool>> classes() {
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
    _jbox* make(const std::string& id, const std::string& name, bool isui, double x) const {
        const std::string kind = isui ? "\"zubclass\": \"" + name + '"'
                                      : R"("zubclass": "newobj", "text": ")" + name + " 3 4\"";
        _dictionary* const d =
            parse((R"({"box": {"id": ")" + id + "\", " + kind + R"(, "patching_rect": [)" +
                   std::to_string(x) + ", 10, 60, 22]}}")
                      .c_str());
        const atom one = object_atom(d);
        jpatchercontroller_newobjects(this->x, 0, 1, &one);
        object_free(d);
        return box(id.c_str());
    }
    // Wherever it is by now.
    void* object(symbol* id) const {
        _jbox* found = jpatcher_getboxfromid(p, id);
        for (const linklistelem* e = jpatcher_boxlist(p)->head; e && !found; e = e->next)
            if (jpatchercontroller_candeencapsulate(x, e->thing))
                found = jpatcher_getboxfromid(jbox_get_object(e->thing), id);
        return found ? jbox_get_object(found) : nullptr;
    }
    static std::string answers(void* object, std::initializer_list<const char*> questions) {
        std::vector<receiver*> hear;
        const long outlets = outlet_count(object);
        for (long i = 0; i < outlets; ++i) {
            hear.push_back(receiver_new(std::to_string(i)));
            outlet_add(outlet_nth(object, i), hear.back());
        }
        heard();
        std::string all;
        for (const char* const each : questions) {
            send_text(object, 0, each);
            all += std::string(each) + ": " + heard() + "\n";
        }
        for (long i = 0; i < outlets; ++i) {
            outlet_rm(outlet_nth(object, i), hear[(size_t)i]);
            object_free(hear[(size_t)i]);
        }
        return all;
    }
    atom packed() const {
        for (const linklistelem* e = jpatcher_boxlist(p)->head; e; e = e->next)
            if (jpatchercontroller_candeencapsulate(x, e->thing))
                return object_atom(e->thing);
        return {};
    }
};

} // namespace

TEST_F(EveryRoad, LeadsToTheSameObject) {
    // Whose answers tell of chance or of a name that is made up, and those that are no objects of
    // their own: ports stay with their patcher.
    const std::set<std::string> others{
        "random",  "dict",     "inlet",       "outlet",
        "patcher", "jpatcher", "thispatcher", "nameless"}; // the last one is made by another test
    const char* const states[] = {"store 1 one", "5", "set 7", "1: 6", "2 8", "1"};
    long tried = 0;
    for (const auto& [name, isui] : classes()) {
        SCOPED_TRACE(name);
        if (others.contains(name))
            continue;
        _jbox *const first = make("first", name, isui, 10), *const second =
                                                                make("second", name, isui, 200);
        if (!first || !second || first->bogus || !jbox_get_object(first) ||
            (!isui && object_classname(jbox_get_object(first)) != gensym(name.c_str()))) {
            for (_jbox* const each : {first, second})
                object_free(each);
            continue;
        }
        ++tried;
        for (const char* const state : states)
            for (const char* const id : {"first", "second"})
                if (void* const each = object(gensym(id)))
                    if (const long inlet = state[1] == ':'; inlet < inlet_count(each))
                        send_text(each, inlet, inlet ? state + 3 : state);
        const std::vector<atom> one = boxes("first");
        send("encapsulate", one);
        jpatchercontroller_undo(x);
        jpatchercontroller_redo(x);
        send("deencapsulate", {packed()});
        jpatchercontroller_undo(x);
        jpatchercontroller_redo(x);
        const std::vector<atom> again = boxes("first");
        ASSERT_EQ(again.size(), 1u);
        jpatchercontroller_removeobjects(x, 1, again.data());
        jpatchercontroller_undo(x);
        void *const moved = object("first"_sym), *const stayed = object("second"_sym);
        ASSERT_TRUE(moved && stayed);
        const auto questions = {"bang", "1", "5", "dump"};
        EXPECT_EQ(answers(moved, questions), answers(stayed, questions));
        for (const char* const id : {"first", "second"})
            object_free(box(id));
        posted();
    }
    EXPECT_GT(tried, 60);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

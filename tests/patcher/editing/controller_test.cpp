#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "patcher/editing/controller.h"
#include "tests/patcher/support/patcher.h"
#include "zub/atom.h"
#include "zub/dictionary.h"
#include "zub/object.h"
#include "zub/timerthread.h"

#include <chrono>
#include <thread>

// Steps are named by their keys, in capitals.
class Editing : public PatcherTest {
protected:
    void SetUp() override {
        PatcherTest::SetUp();
        lookup = g_upcalls.localize_lookupstring;
        g_upcalls.localize_lookupstring = [](symbol*, symbol* element, const char** text) {
            *text = element->name;
            return element == "unknown"_sym ? -1L : 0L;
        };
        p = new_patcher();
        x = (jpatchercontroller*)p->controller;
    }
    void TearDown() override {
        g_upcalls.localize_lookupstring = lookup;
        PatcherTest::TearDown();
    }

    void move(_jbox* box, double left, double top = 0) const {
        atom a;
        atom_setobj(&a, box);
        const _rect rect{left, top, 50, 20};
        jpatchercontroller_setboxrect(x, SETBOXRECT_RECORD, &a, "patching_rect"_sym, &rect);
    }
    void begin(const char* key) const {
        jpatchercontroller_begintransaction_localized(x, gensym(key));
    }
    // The names of the steps, the last one first, then of those that were undone.
    std::string steps() const {
        std::string names;
        for (const _linklist* stack : {x->undo->undostack, x->undo->redostack}) {
            names += stack == x->undo->redostack ? "|" : "";
            for (const linklistelem* e = stack->head; e; e = e->next)
                names +=
                    std::string(e == stack->head ? "" : " ") + ((undoable_command*)e->thing)->name;
        }
        return names;
    }
    const undoable_command* top() const {
        return (undoable_command*)x->undo->undostack->head->thing;
    }

    _jpatcher* p = nullptr;
    jpatchercontroller* x = nullptr;

private:
    decltype(g_upcalls.localize_lookupstring) lookup = nullptr;
};

TEST_F(Editing, KeepsTheFirstPlaceForUndoAndTheLastForRedo) {
    _jbox* const box = new_box(p, R"({"patching_rect": [3, 0, 50, 20]})");
    begin("drag");
    for (int i = 1; i <= 50; ++i)
        move(box, 10 * i);
    jpatchercontroller_endtransaction(x);
    EXPECT_EQ(top()->do_list->count, 1);
    EXPECT_EQ(top()->undo_list->count, 1);
    EXPECT_EQ(jpatchercontroller_undo(x), 0);
    EXPECT_EQ(box->patching_rect.x, 3);
    EXPECT_EQ(jpatchercontroller_redo(x), 0);
    EXPECT_EQ(box->patching_rect.x, 500);
    EXPECT_EQ(steps(), "drag|");
    EXPECT_EQ(jpatchercontroller_redo(x), -1);
}

// Uses patchers in windows at random: whatever anybody does, and whichever message comes when, the
// program goes on. A seed always does the same. ZUB_SEEDS=1000 tries more of them, which is worth
// its time in a build with sanitizers; ZUB_FIRST_SEED=999 begins with a later one.
#include "kernel/object/symbol_literal.h"
#include "patcher/check.h"
#include "patcher/patcher.h"
#include "platform/desktop.h"
#include "tests/support/objects.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/view.h"
#include "view/boxes/BoxComponent.h"
#include "view/typing/TextfieldComponent.h"
#include "view/typing/TextfieldTextEditor.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/inlet.h"
#include "zub/jpatcher.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/path.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <random>

namespace {

// Each step draws its action from one generator. do_anything picks a patcher and an action, the
// action runs on pointers just read from the patcher's lists, and edit and type call do_anything
// again in mid-gesture. Since a step may free the patcher, view or box in use, the fixture keeps a
// patcher id instead of a pointer, and the gestures look things up again between steps.
class RandomUse : public ViewTest {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        start_objects();
        path_init();
        // Answers at once with a fixed value, so that a question about unsaved changes can't hold
        // up the run waiting for a user.
        g_desktop.advise = [](void*, const char*, const char*, const char*, const char*,
                              const char*, long, long, long) -> long { return 3; }; // doesn't save
    }

    // n must not be 0, as the remainder would divide by zero. The standard fixes the output of
    // mt19937, so a plain remainder gives the same number with every library, which
    // uniform_int_distribution doesn't promise. Adding or moving a draw changes all that a seed
    // does after it.
    size_t below(size_t n) { return random() % n; }
    // The vector must not be empty, and the reference lives only as long as the vector does.
    template <class T> const T& one_of(const std::vector<T>& all) { return all[below(all.size())]; }

    // Copies the pointers out, so that the list may change while a caller works through them. A
    // null list gives an empty vector. The copy doesn't keep the objects alive: a pointer in it
    // may dangle after the next message.
    static std::vector<void*> things(const _linklist* list) {
        std::vector<void*> all;
        for (const linklistelem* e = list ? list->head : nullptr; e; e = e->next)
            if (e->thing)
                all.push_back(e->thing);
        return all;
    }

    // Looks the top patcher up by its id, and makes another if none is found. Then each box that
    // holds a patcher gets one chance in three, and the first to win is returned. With two such
    // boxes the odds are 1/3, 2/9 and, for the top patcher, 4/9. The patcher field keeps naming
    // the top one.
    _jpatcher* any_patcher() {
        auto* p = jpatcher_frompatcherid(patcher);
        if (!p) {
            p = new_patcher();
            patcher = p->patcherid;
        }
        for (void* box : things(p->boxes))
            if (void* held = jbox_get_object(box); jpatcher_is_patcher(held) && below(3) == 0)
                return (_jpatcher*)held;
        return p;
    }

    atom any_atom() {
        static const std::vector<const char*> words = {"", "foo", "a", "b", "set", "int", "#1"};
        // NAN and 1e300 fit no integer type, so a method that casts its float argument without a
        // check meets undefined behaviour here.
        static const std::vector<double> numbers = {-1e300, -1, 0, 0.5, 3, 200, 1e300, NAN};
        static const std::vector<long> integers = {LONG_MIN, -1, 0, 1, 2, 50, INT_MAX, LONG_MAX};
        atom a;
        switch (below(3)) {
        case 0:
            atom_setsym(&a, gensym(one_of(words)));
            break;
        case 1:
            atom_setfloat(&a, one_of(numbers));
            break;
        default:
            atom_setlong(&a, one_of(integers));
        }
        return a;
    }

    // A message that its class lets users send, or an attribute that they may set.
    void send_anything(void* target) {
        atom atoms[8];
        for (atom& a : atoms)
            a = any_atom();
        // From 0 to 8 arguments. All eight atoms are filled whatever the count is, so the number
        // of atoms drawn doesn't depend on it.
        const auto count = (long)below(std::size(atoms) + 1);
        auto* const c = (zubclass*)object_class(target);
        if (below(3)) {
            std::vector<symbol*> selectors;
            // Leaves out the first and the last entry of the table, and in between those without a
            // selector or marked ATYPE_CANT, which aren't for users to send.
            for (long i = 1; i < c->entry_count - 1; ++i)
                if (const messlist& m = c->messages[i]; m.selector && m.types[0] != ATYPE_CANT)
                    selectors.push_back(m.selector);
            if (!selectors.empty())
                object_method_typed(target, one_of(selectors), count, atoms, nullptr);
            return;
        }
        long names = 0;
        symbol** name = nullptr;
        object_attr_getnames(target, &names, &name);
        // The test of names comes before the draw, since below(0) would divide by zero.
        if (symbol* const chosen = names ? name[below((size_t)names)] : nullptr;
            chosen && object_attr_usercanset(target, chosen))
            object_attr_setvalueof(target, chosen, count, atoms);
        // The array of names belongs to the caller; the symbols in it don't.
        sysmem_freeptr(name);
    }

    void add_box(_jpatcher* p) {
        // These go into the JSON below unescaped, so a text must hold no quote or backslash. With
        // only a and b as names, boxes soon share one, and pvar a and pvar b have something to
        // refer to.
        static const std::vector<const char*> texts = {
            "thispatcher", "pcontrol",  "p inside", "pvar a",  "pvar b",   "s foo",   "r foo",
            "freebang",    "closebang", "loadbang", "t b l",   "grab 1 c", "int",     "value v",
            "active",      "inlet",     "outlet",   "nothing", "gate 2",   "pack 0 0"};
        const std::string place = std::to_string(below(300)) + ", " + std::to_string(below(200));
        const std::string json = std::string(R"({"text": ")") + one_of(texts) +
                                 R"(", "varname": ")" + (below(2) ? "a" : "b") +
                                 R"(", "patching_rect": [)" + place + R"(, 50, 22], "hint": ")" +
                                 (below(4) ? "" : "die") + "\"}";
        _jbox* const box = new_box(p, below(4) ? "newobj" : "viewbox", json.c_str());
        // Read after the box is made, so the new box can be drawn as its own partner; the test
        // below then leaves it unconnected. The inlets are counted there before one is drawn, as a
        // box without any would make below divide by zero.
        const std::vector<void*> all = things(p->boxes);
        auto* const other = (_jbox*)one_of(all);
        if (box && box != other && jbox_numoutlets(box) && jbox_numinlets(other))
            connect(box, 0, other, (long)below((size_t)jbox_numinlets(other)));
    }

    // The view isn't returned or kept: later steps find it in the patcher's list of views.
    static void open_window(_jpatcher* p) {
        atom argument;
        atom_setobj(&argument, p);
        if (void* const view = object_new_typed("nobox"_sym, "patcherview"_sym, 1, &argument))
            object_method(view, "vis"_sym);
    }

    // A click and a drag, which may take the view away.
    void play(_jpatcher* p, _patcherview* view) {
        // Copied now, because p may be gone when the id is needed.
        symbol* const id = p->patcherid;
        // The order matters: p is read only once its id still leads to the same address, and the
        // view is merely compared with the list's entries, so a freed one is never read. Every
        // event below asks again, since the one before it may have closed the window.
        const auto shown = [&] {
            return jpatcher_frompatcherid(id) == p && p->views &&
                   linklist_objptr2index(p->views, view) >= 0;
        };
        const double x = (double)below(300), y = (double)below(200);
        object_attr_setlong(view, "locked"_sym, below(4) != 0);
        if (shown())
            move(view, x, y);
        if (shown())
            press(view, x, y);
        // The drag can leave the canvas at the top: a press at y = 4 goes on to y = -6.
        if (shown())
            drag(view, x + 10, y - 10);
        if (shown())
            release(view, x + 10, y - 10);
        if (shown())
            view->canvas->getContentComponent().keyPressed(juce::KeyPress('5'));
    }

    // A gesture on an unlocked canvas, in the midst of which anything else may happen: the box, the
    // cord, the view or the patcher goes, or another view is used.
    void edit(_jpatcher* p, _patcherview* view) {
        symbol* const id = p->patcherid;
        const auto shown = [&] {
            return jpatcher_frompatcherid(id) == p && p->views &&
                   linklist_objptr2index(p->views, view) >= 0;
        };
        using Keys = juce::ModifierKeys;
        static const std::vector<int> buttons = {Keys::leftButtonModifier,
                                                 Keys::leftButtonModifier,
                                                 Keys::leftButtonModifier | Keys::shiftModifier,
                                                 Keys::leftButtonModifier | Keys::ctrlModifier,
                                                 Keys::leftButtonModifier | Keys::altModifier,
                                                 Keys::middleButtonModifier};
        static const std::vector<int> keys = {juce::KeyPress::escapeKey,
                                              juce::KeyPress::deleteKey,
                                              juce::KeyPress::tabKey,
                                              juce::KeyPress::leftKey,
                                              juce::KeyPress::downKey,
                                              juce::KeyPress::returnKey,
                                              'n',
                                              'b'};
        static const std::vector<const char*> commands = {"selectall",
                                                          "undo",
                                                          "redo",
                                                          "dup",
                                                          "clr",
                                                          "presentation",
                                                          "encapsulate",
                                                          "deencapsulate",
                                                          "scaleobjects",
                                                          "openspace",
                                                          "zoomin",
                                                          "zoomreset",
                                                          "boxgroup_create",
                                                          "scalespacing"};
        // At a corner, a port, the middle or anywhere.
        const auto somewhere = [&] {
            _pt place{(double)below(300), (double)below(200)};
            const std::vector<void*> boxes = things(p->boxes);
            if (boxes.empty() || below(4) == 0)
                return place;
            const _rect& r = ((_jbox*)one_of(boxes))->patching_rect;
            const double across[] = {0, 9, r.width / 2, r.width},
                         down[] = {0, r.height / 2, r.height};
            place = {r.x + across[below(4)], r.y + down[below(3)]};
            return place;
        };
        object_attr_setlong(view, "locked"_sym, 0);
        if (shown() && below(3) == 0) {
            atom done;
            object_method_typed(view, gensym(one_of(commands)), 0, nullptr, &done);
        }
        _pt place = somewhere();
        if (shown())
            move(view, place.x, place.y);
        if (shown())
            press(view, place.x, place.y, one_of(buttons));
        // Up to four drags. The loop's test asks for the view again before somewhere reads the
        // patcher's boxes, as the step before may have freed both.
        for (size_t steps = below(5); steps > 0 && shown(); --steps) {
            place = somewhere();
            drag(view, place.x, place.y);
            if (below(3) == 0 && ++depth < 3)
                do_anything();
            depth = 0;
            if (shown() && below(6) == 0)
                view->canvas->keyPressedFromContentComponent(juce::KeyPress(one_of(keys)));
        }
        // One time in eight the button isn't released, so that the next gesture starts with this
        // one unfinished.
        if (shown() && below(8))
            release(view, place.x, place.y);
        if (shown() && below(3) == 0)
            view->canvas->keyPressedFromContentComponent(juce::KeyPress(one_of(keys)));
    }

    // Types into a box, in the midst of which anything else may happen.
    void type(_jpatcher* p, _patcherview* view) {
        symbol* const id = p->patcherid;
        // Finds the editor anew for every key, because a key such as Return or Escape, or anything
        // done in between, may end the edit and delete it. Gives null when the patcher, the view
        // or the edit is gone.
        const auto editor = [&]() -> juce::TextEditor* {
            if (jpatcher_frompatcherid(id) != p || !p->views ||
                linklist_objptr2index(p->views, view) < 0)
                return nullptr;
            BoxComponent* const edited = view->canvas->getCurrentEditBox();
            return edited ? edited->getTextfieldComponent()->getEditor() : nullptr;
        };
        using Key = juce::KeyPress;
        // The third value is the character that a text editor inserts; keys made from a code alone
        // carry none.
        static const std::vector<Key> keys = {{'P', 0, 'p'},
                                              {'A', 0, 'a'},
                                              {'T', 0, 't'},
                                              {'1', 0, '1'},
                                              {' ', 0, ' '},
                                              Key(Key::downKey),
                                              {Key::tabKey, 0, 9},
                                              {Key::returnKey, 0, 13},
                                              Key(Key::backspaceKey),
                                              Key(Key::escapeKey),
                                              {'Z', juce::ModifierKeys::ctrlModifier, 26}};
        object_attr_setlong(view, "locked"_sym, 0);
        // If the box drawn doesn't open an editor, the loop below ends before its first key.
        if (const std::vector<void*> boxes = things(p->boxes); !boxes.empty())
            object_method(view, "begineditbox"_sym, one_of(boxes));
        for (size_t count = below(12); count > 0 && editor(); --count) {
            editor()->keyPressed(one_of(keys));
            if (below(6) == 0 && ++depth < 3)
                do_anything();
            depth = 0;
        }
    }

    // The order of the branches keeps one_of from an empty vector: past the first there are at
    // least four boxes, past the second at least one view. Until then a patcher is filled up and
    // opened whatever the number drawn.
    void do_anything() {
        _jpatcher* const p = any_patcher();
        const std::vector<void*> boxes = things(p->boxes), views = things(p->views);
        const size_t what = below(20);
        if (boxes.size() < 4 || what == 0) {
            add_box(p);
        } else if (views.empty() || what == 1) {
            // At most three windows for each patcher from here; with three open, the step does
            // nothing.
            if (views.size() < 3)
                open_window(p);
        } else if (what < 6) {
            using Use = void (RandomUse::*)(_jpatcher*, _patcherview*);
            const std::vector<Use> uses = {&RandomUse::play, &RandomUse::edit, &RandomUse::type};
            (this->*one_of(uses))(p, (_patcherview*)one_of(views));
        } else if (what == 6) {
            object_method(one_of(views), below(2) ? "wclose"_sym : "close"_sym);
        } else if (what == 7) {
            object_free(one_of(boxes));
        } else if (what == 8) {
            // The dictionary stays ours after the patcher has written itself into it, so it is
            // freed here.
            _dictionary* const d = dictionary_new();
            jpatcher_appendtodictionary(p, d);
            object_free(d);
        } else if (what < 12) {
            pass_time((double)below(50));
            // Runs the message loop for a millisecond, so that messages queued by earlier steps
            // arrive between two others.
            juce::MessageManager::getInstance()->runDispatchLoopUntil(1);
        } else if (void* const held = jbox_get_object(one_of(boxes)); what < 16 && held) {
            send_anything(held);
        } else {
            send_anything(below(4) ? one_of(boxes) : p);
        }
    }

    std::mt19937 random;
    // The id of the top patcher, which can still be looked up after the patcher is freed.
    symbol* patcher = ps_;
    int depth = 0; // of gestures within gestures
};

} // namespace

TEST_F(RandomUse, NeverEndsTheProgram) {
    if (!runs_on_display())
        return;
    const char* const wanted = getenv("ZUB_SEEDS");
    const char* const first = getenv("ZUB_FIRST_SEED");
    // ZUB_SEEDS is where the seeds end, not how many there are: from 7 with the default of 10, the
    // seeds 7, 8 and 9 run.
    for (unsigned seed = first ? (unsigned)atoi(first) : 0;
         seed < (wanted ? (unsigned)atoi(wanted) : 10); ++seed) {
        // Printed before the first step, so that after a crash the last such line names the seed
        // to repeat.
        fprintf(stderr, "seed %u\n", seed);
        random.seed(seed);
        for (int i = 0; i < 300; ++i) {
            do_anything();
            if (_jpatcher* const p = jpatcher_frompatcherid(patcher)) {
                // An empty text means that the check found nothing wrong. It runs after every
                // step, so a failure names the step that did the damage, and it ends the test
                // there.
                ASSERT_EQ(patcher_check(p), "") << "step " << i;
            }
        }
        // Frees what this seed leaves, so that the next one starts with a new patcher.
        if (_jpatcher* const p = jpatcher_frompatcherid(patcher))
            object_free(p);
    }
    posted();
    ::heard();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

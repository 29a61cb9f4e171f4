/*
 * Compares boxesinarea_find with a plain look at each box. The fixture lists the boxes that it has
 * put into one patcher. Each step adds, frees or moves some of them, then asks both ways for those
 * in an area of one layout, and the two sets must be equal. The seed is fixed, so every run takes
 * the same steps.
 */
#include "patcher/boxsets/boxesinarea.h"
#include "patcher/patcher.h"
#include "tests/patcher/support/patcher.h"
#include "zub/jbox.h"
#include "zub/object.h"

#include <random>
#include <set>
#include <vector>

namespace {

class BoxesInArea : public PatcherTest {
protected:
    void SetUp() override {
        PatcherTest::SetUp();
        p = new_patcher();
    }

    // Places lie 5 apart, so that many boxes only touch.
    double place(unsigned most) { return 5.0 * (double)(random() % most); }
    void move(_jbox* box) {
        const _rect rect{place(60), place(60), place(6) + 5, place(6) + 5};
        if (random() % 2)
            jbox_set_patching_rect(box, &rect);
        else
            jbox_set_presentation_rect(box, &rect);
    }
    _jbox* any() { return all[random() % all.size()]; }
    void add() {
        all.push_back(new_box(p, R"({"presentation": 1})"));
        move(all.back());
        move(all.back());
    }
    void remove(size_t index) {
        object_free(all[index]);
        all.erase(all.begin() + (long)index);
    }
    // The slow answer to compare with. Boxes that only touch the area count as in it, hence <= and
    // not <.
    std::set<const _jbox*> look(bool presentation, const _rect& area) const {
        std::set<const _jbox*> found;
        for (const _jbox* const box : all) {
            const _rect& r = presentation ? box->presentation_rect : box->patching_rect;
            if (r.x <= area.x + area.width && area.x <= r.x + r.width &&
                r.y <= area.y + area.height && area.y <= r.y + r.height)
                found.insert(box);
        }
        return found;
    }

    _jpatcher* p = nullptr;
    std::mt19937 random{3};
    std::vector<_jbox*> all;
};

} // namespace

TEST_F(BoxesInArea, AreThoseThatALookAtEachFindsWhileTheyComeAndGo) {
    while (all.size() < 240)
        add();
    bool presentation = false;
    for (int step = 0; step < 400; ++step) {
        SCOPED_TRACE(step);
        switch (random() % 8) {
        case 0:
            add();
            break;
        case 1: // mostly one of the last
            // Three times out of four it takes one of the last 40, which needs at least that many
            // boxes.
            remove(random() % 4 ? all.size() - 1 - random() % 40 : random() % all.size());
            break;
        case 2:
            // One time in three 150 boxes move between two searches, otherwise 4.
            for (int i = random() % 3 ? 4 : 150; i; --i)
                move(any());
            break;
        default:
            move(any());
        }
        presentation ^= random() % 12 == 0;
        // Every fifth area holds everything: places end at 295 and sizes at 30, so no box reaches
        // beyond 325.
        const _rect area = step % 5 ? _rect{place(60), place(60), place(12), place(12)}
                                    : _rect{-100, -100, 1000, 1000};
        const std::vector<_jbox*> found = boxesinarea_find(p, presentation, area);
        EXPECT_EQ(std::set<const _jbox*>(found.begin(), found.end()), look(presentation, area));
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

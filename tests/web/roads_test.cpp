// Where pages may go, by every road, in the engine itself: the table of web/schemes.cpp, walked
// with the mouse.
#include "kernel/object/symbol_literal.h"
#include "tests/support/folder.h"
#include "tests/support/receiver.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/view.h"
#include "tests/web/support/engine.h"
#include "tests/web/support/server.h"
#include "zub/atom.h"
#include "zub/object.h"
#include "zub/outlet.h"
#include "zub/typedmess.h"

#include <gtest/gtest.h>

// A strip to click for each road. The page's title says when it is there, and which strip was
// clicked last.
static const char s_from[] = R"page(<!DOCTYPE html><title>From</title>
<style>body { margin: 0 } div { position: fixed; width: 100%; height: 10% }
a, button { position: absolute; width: 100%; height: 100%; opacity: 0.5 }
iframe { width: 1px; height: 1px }</style><script>
const query = new URLSearchParams(location.search), to = query.get('to');
const redirected = query.get('via') + encodeURIComponent(to);
let told = 0;
const tell = what => { document.title = what + ' ' + ++told };
const frame = address => {
    const made = document.createElement('iframe');
    made.src = address;
    document.body.append(made);
};
[
    `<a href="${to}">link</a>`,
    `<button onclick="location = to">script</button>`,
    `<form action="${to}"><button>form</button></form>`,
    `<button onclick="frame(to)">frame</button>`,
    `<button onclick="window.open(to)">open</button>`,
    `<a href="${to}" target=_blank>blank</a>`,
    `<button onclick="frame(redirected)">redirected frame</button>`,
    `<a href="${redirected}">redirect</a>`,
].forEach((road, i) => document.write(
    `<div style="top: ${i * 10}%" onmousedown="tell('clicked ' + ${i})">${road}</div>`));
onload = () => tell('ready');
</script>)page";

static std::string there(const std::string& place) {
    return R"(<!DOCTYPE html><title>There</title><iframe src="zubmessage:at/)" + place +
           R"("></iframe>)";
}

namespace {

class Roads : public ViewTest, public TestFolder, public testing::WithParamInterface<int> {
protected:
    // How many lines that begin so came out since then: a form adds a question mark.
    long count(const std::string& line, size_t since = 0) {
        all += ::heard() + '\n';
        long found = 0;
        for (size_t at = since; (at = all.find(line, at)) != std::string::npos; ++at)
            ++found;
        return found;
    }
    // A busy machine takes its time.
    template <class Condition> static bool eventually(Condition condition) {
        for (int i = 0; i < 6 && !condition(); ++i)
            wait_until(condition);
        return condition();
    }

    std::string all; // that came out since the round began
};

} // namespace

// One run for each row of the table.
INSTANTIATE_TEST_SUITE_P(All, Roads, testing::Range(0, 3));

TEST_P(Roads, LeadOnlyWhereThePageMayGo) {
    if (!runs_on_display())
        return;
    const PageEngine engine(folder / "profile");
    const auto pages = [](const std::string& place) {
        return std::map<std::string, std::string>{
            {"/from", s_from}, {"/there", there(place)}, {"/go", "302"}};
    };
    write("from.html", s_from);
    write("there.html", there("file"));
    const std::string file = "file://" + folder.string();
    const Server web(pages("web"), stranger()), machine(pages("machine"));

    // A box for each place to go to, side by side.
    _jpatcher* const p = new_patcher();
    std::vector<_jbox*> boxes;
    for (int i = 0; i < 5; ++i) {
        char record[100];
        snprintf(record, sizeof record, R"({"id": "%d", "patching_rect": [%d, 0, 100, 100]})", i,
                 i * 110);
        boxes.push_back(new_box(p, "rudi", record));
        ASSERT_NE(boxes[i], nullptr);
        outlet_add(outlet_nth(boxes[i], 0), receiver_new(("box" + std::to_string(i)).c_str()));
    }
    _patcherview* const view = show(p, 600, 200);
    patcherview_set_locked(view, 1);
    juce::Component window;
    window.setBounds(0, 0, 600, 200);
    window.addAndMakeVisible(view->canvas);
    window.addToDesktop(0);
    window.setVisible(true);
    void* const program = "zub"_sym->thing;
    receiver* const commanded = receiver_new("program");
    "zub"_sym->thing = commanded;

    // May it go there? `via` sends on to other addresses, and only where it may go itself.
    const struct {
        std::string from;
        bool web, machine, file, zub;
        std::string via;
        bool viaFile, viaZub;
    } table[] = {
        {web.url("/from"), true, true, false, false, web.url("/go?to="), false, false},
        {machine.url("/from"), true, true, false, true, machine.url("/go?to="), false, true},
        {file + "/from.html", true, true, true, true, web.url("/go?to="), false, false},
    };
    enum { FRAME = 3, REDIRECTED_FRAME = 6, REDIRECT = 7 }; // of the page's strips
    const struct {
        int strip;
        const char* click;
    } roads[] = {
        {0, "click 1"},        {0, "click 2"}, {0, "keydown shift click 1 keyup shift"},
        {1, "click 1"},        {2, "click 1"}, {FRAME, "click 1"},
        {4, "click 1"},        {5, "click 1"}, {REDIRECTED_FRAME, "click 1"},
        {REDIRECT, "click 1"}, // the last: refused, it may leave a page about the failure
    };
    const auto& row = table[GetParam()];
    const struct {
        std::string to, heard;
        bool allowed, allowedVia;
    } cells[] = {
        {web.url("/there"), "box0: zubmessage at web", row.web, true},
        {machine.url("/there"), "box1: zubmessage at machine", row.machine, true},
        {file + "/there.html", "box2: zubmessage at file", row.file, row.viaFile},
        {"zub:there/zub", "program: there zub", row.zub, row.viaZub},
        {"zubmessage:at/box", "box4: zubmessage at box", true, true},
    };
    const auto says = [](size_t i, const std::string& what) {
        return "box" + std::to_string(i) + ": title " + what + ' ';
    };
    bool isThere[std::size(cells)] = {};
    size_t since[std::size(cells)]; // what was heard before isn't of this road
    for (const auto& road : roads) {
        SCOPED_TRACE(row.from + " by road " + std::to_string(road.strip) + ", " + road.click);
        const bool isFrame = road.strip == FRAME || road.strip == REDIRECTED_FRAME;
        const bool isRedirected = road.strip == REDIRECT || road.strip == REDIRECTED_FRAME;
        for (size_t i = 0; i < std::size(cells); ++i) {
            since[i] = all.size();
            if (isThere[i])
                continue;
            atom value;
            atom_setsym(&value,
                        gensym((row.from + "?to=" + cells[i].to + "&via=" + row.via).c_str()));
            object_method_typed(boxes[i], "read"_sym, 1, &value, nullptr);
        }
        for (size_t i = 0; i < std::size(cells); ++i) {
            ASSERT_TRUE(isThere[i] ||
                        eventually([&] { return count(says(i, "ready"), since[i]) > 0; }))
                << all;
            since[i] = all.size();
            const auto isClicked = [&] {
                return count(says(i, "clicked " + std::to_string(road.strip)), since[i]) ||
                       count(cells[i].heard, since[i]);
            };
            // A click may be lost while the page comes into sight.
            for (int n = 0; n < 50 && !isClicked(); ++n) {
                std::system(("xdotool mousemove " + std::to_string(i * 110 + 50) + " " +
                             std::to_string(road.strip * 10 + 5) + " " + road.click)
                                .c_str());
                wait_until([&, until = juce::Time::getMillisecondCounter() + 1000] {
                    return isClicked() || juce::Time::getMillisecondCounter() > until;
                });
            }
        }
        bool isAllowed[std::size(cells)];
        for (size_t i = 0; i < std::size(cells); ++i) {
            SCOPED_TRACE(cells[i].to);
            // Strangers have no page of this machine in a frame.
            isAllowed[i] = (isRedirected ? cells[i].allowedVia : cells[i].allowed) &&
                           !(i == 1 && isFrame && row.from == web.url("/from"));
            isThere[i] = !isAllowed[i] || isFrame || cells[i].to.starts_with("zub");
            EXPECT_TRUE(!isAllowed[i] || eventually([&] {
                return count(cells[i].heard, since[i]) > 0;
            })) << all;
        }
        handle_messages(300);
        for (size_t i = 0; i < std::size(cells); ++i)
            EXPECT_TRUE(isAllowed[i] || !count(cells[i].heard, since[i])) << cells[i].to << '\n'
                                                                          << all;
    }
    "zub"_sym->thing = program;
    object_free(commanded);
    posted();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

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

// All of it is one thing to click, which takes the road. It says when it is there and when it was
// clicked, by frames that lead out of the box.
static const char s_from[] = R"page(<!DOCTYPE html><title>From</title>
<style>body { margin: 0 } a, button { position: fixed; inset: 0; width: 100%; opacity: 0.5 }
iframe { width: 1px; height: 1px }</style><script>
const query = new URLSearchParams(location.search), to = query.get('to');
const frame = address => {
    const made = document.createElement('iframe');
    made.src = address;
    document.body.append(made);
};
const link = (text, address = to) => document.write(`<a href="${address}" ${text}>go</a>`);
const redirected = query.get('via') + encodeURIComponent(to);
({
    link: () => link(''),
    blank: () => link('target=_blank'),
    form: () => document.write(`<form action="${to}"><button>go</button></form>`),
    script: () => { onclick = () => { location = to } },
    open: () => { onclick = () => open(to) },
    frame: () => { onclick = () => frame(to) },
    redirect: () => link('', redirected),
    redirectedframe: () => { onclick = () => frame(redirected) },
})[query.get('road')]();
addEventListener('mousedown', () => frame('zubmessage:clicked'), true);
onload = () => frame('zubmessage:ready');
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
    const struct {
        const char* road;
        const char* click;
    } roads[] = {
        {"link", "click 1"},
        {"script", "click 1"},
        {"form", "click 1"},
        {"frame", "click 1"},
        {"open", "click 1"},
        {"blank", "click 1"},
#ifdef WEBKITVIEWER // the other engine closes such pages, some before they say where they lead
        {"link", "click 2"},
        {"link", "keydown shift click 1 keyup shift"},
#endif
        {"redirect", "click 1"},
        {"redirectedframe", "click 1"},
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
    for (const auto& road : roads) {
        SCOPED_TRACE(row.from + " by " + road.road + ", " + road.click);
        const bool isRedirected = std::string(road.road).starts_with("redirect");
        // For a stranger's page that is a right, which one of the engines refuses.
        const bool framesMachine = std::string(road.road).ends_with("frame") &&
                                   (isRedirected ? row.via : row.from).starts_with(web.url(""));
        ::heard();
        all.clear();
        const auto says = [](size_t i, const char* what) {
            return "box" + std::to_string(i) + ": zubmessage " + what;
        };
        for (size_t i = 0; i < std::size(cells); ++i) {
            atom value;
            atom_setsym(&value, gensym((row.from + "?road=" + road.road + "&to=" + cells[i].to +
                                        "&via=" + row.via)
                                           .c_str()));
            object_method_typed(boxes[i], "read"_sym, 1, &value, nullptr);
        }
        size_t readyAt[std::size(cells)]; // what came before is of the page before
        for (size_t i = 0; i < std::size(cells); ++i) {
            ASSERT_TRUE(eventually([&] { return count(says(i, "ready")) > 0; })) << all;
            readyAt[i] = all.size();
            const auto isClicked = [&] {
                return count(says(i, "clicked"), readyAt[i]) || count(cells[i].heard, readyAt[i]);
            };
            // A click may be lost while the page comes into sight.
            for (int n = 0; n < 50 && !isClicked(); ++n) {
                std::system(
                    ("xdotool mousemove " + std::to_string(i * 110 + 50) + " 50 " + road.click)
                        .c_str());
                wait_until([&, until = juce::Time::getMillisecondCounter() + 300] {
                    return isClicked() || juce::Time::getMillisecondCounter() > until;
                });
            }
        }
        for (size_t i = 0; i < std::size(cells); ++i) {
            SCOPED_TRACE(cells[i].to);
            if (i == 1 && framesMachine)
                continue;
            if (isRedirected ? cells[i].allowedVia : cells[i].allowed) {
                EXPECT_TRUE(eventually([&] { return count(cells[i].heard, readyAt[i]) > 0; }))
                    << all;
                continue;
            }
            const long before = count(says(i, "ready"));
            object_method_typed(boxes[i], "reload"_sym, 0, nullptr, nullptr);
            if (isRedirected) // which may leave a page about the failure
                handle_messages(300);
            else
                EXPECT_TRUE(eventually([&] { return count(says(i, "ready")) > before; })) << all;
            EXPECT_EQ(count(cells[i].heard, readyAt[i]), 0) << all;
        }
    }
    "zub"_sym->thing = program;
    object_free(commanded);
    posted();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// What becomes of the interface's colours and of those who follow them: see support/toldstory.h.
// "a" and "b" are patchers, whose colours "editing_bgcolor" and "locked_bgcolor" follow.
#include "kernel/object/symbol_literal.h"
#include "patcher/patcher.h"
#include "tests/patcher/support/patcher.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/listener.h"
#include "tests/support/toldstory.h"
#include "zub/class.h"
#include "zub/dictionary_files.h"
#include "zub/jcolor.h"
#include "zub/jgraphics.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/style.h"
#include "zub/sysmem.h"

#include <optional>

namespace {

// Three significant digits hide small rounding differences, so 1/3 reads 0.333 in a story.
std::string text_of(const _jrgba& color) {
    char text[100];
    snprintf(text, sizeof text, "%.3g %.3g %.3g %.3g", color.red, color.green, color.blue,
             color.alpha);
    return text;
}

// An empty word or "null" means no colour. sscanf writes only the parts it finds, so "1,0,0" keeps
// the alpha of 1 set before.
std::optional<_jrgba> color_in(const std::string& word) { // "1,0,0"
    if (word.empty() || word == "null")
        return {};
    _jrgba color{0, 0, 0, 1};
    sscanf(word.c_str(), "%lf,%lf,%lf,%lf", &color.red, &color.green, &color.blue, &color.alpha);
    return color;
}

symbol* name_in(const std::string& word) {
    return word == "null" ? nullptr : gensym(word.c_str());
}

// The pointer looks into word and is good only while that string lives. Unlike name_in, this turns
// an empty word into null and passes "null" on as text.
const char* text_in(const std::string& word) {
    return word.empty() ? nullptr : word.c_str();
}

// SetUp ties the story to the kernel: the verbs make the calls and report results through answer
// or story.say, told gathers what was heard and posted, and state describes the colours as text.
class ThemeStories : public PatcherTest, public TestFolder {
protected:
    using Words = ToldStory::Words;

    void SetUp() override {
        PatcherTest::SetUp();
        story.files = [] { return ToldStory::State(); };
        story.preparing = {"write"};
        story.begin = [this] {
            // Patchers left from an earlier begin are freed first, since assigning the map would
            // drop their pointers.
            for (auto& [name, patcher] : patchers)
                object_free(patcher);
            patchers = {{"a", new_patcher()}, {"b", new_patcher()}};
        };
        story.told = [this] {
            // heard is emptied as it is taken, so each message is reported once. Posted lines come
            // after the messages, whatever the real order was.
            std::string all = std::exchange(heard, {});
            if (const std::string lines = posted(); !lines.empty())
                all += "posted " + lines + "\n";
            return all;
        };
        story.state = [this] { return state(); };
        auto& verbs = story.verbs;
        verbs["write"] = [this](const Words& w) { write(w[0], w[1]); };
        verbs["listen"] = [this](const Words&) { listener.attach("jcolor_id2color"_sym->thing); };
        verbs["read"] = [](const Words& w) {
            // The dictionary still belongs to this verb after jcolor_fromdictionary has read it,
            // so it is freed here.
            _dictionary* const d = parse(w[0].c_str());
            jcolor_fromdictionary(d);
            object_free(d);
        };
        verbs["new"] = [](const Words& w) { // name, both colours, flags, label, category
            // The optionals must outlive the call, which gets pointers into them, or null for a
            // missing colour.
            const auto on = color_in(w[1]), off = color_in(w[2]);
            jcolor_new(name_in(w[0]), on ? &*on : nullptr, off ? &*off : nullptr,
                       w[3].empty() ? 0 : std::stol(w[3]), text_in(w[4]), text_in(w[5]));
        };
        verbs["set"] = [this](const Words& w) {
            const auto on = color_in(w[1]), off = color_in(w[2]);
            answer(jcolor_setcolor(name_in(w[0]), on ? &*on : nullptr, off ? &*off : nullptr));
        };
        verbs["get"] = [this](const Words& w) {
            // The 9s show up in the answer if the call leaves a colour unwritten. The second call
            // passes null for both colours, and its result is ignored.
            _jrgba on{9, 9, 9, 9}, off = on;
            const long result = jcolor_getcolor(name_in(w[0]), &on, &off);
            jcolor_getcolor(name_in(w[0]), nullptr, nullptr);
            story.say("answers " + std::to_string(result) + ": " + text_of(on) + " / " +
                      text_of(off));
        };
        verbs["link"] = [this](const Words& w) { // who, colour, attribute
            // at() throws on an unknown name, where [] would quietly add a null patcher.
            void* const x = w[0] == "null" ? nullptr : patchers.at(w[0]);
            jcolor_linkcolor(x, name_in(w[1]), name_in(w[2]));
        };
        verbs["paint"] = [this](const Words& w) { // who, attribute, colour: by somebody else
            const auto color = color_in(w[2]);
            object_attr_setjrgba(patchers.at(w[0]), gensym(w[1].c_str()), &*color);
        };
        verbs["free"] = [this](const Words& w) {
            object_free(patchers.at(w[0]));
            // Erasing the entry keeps state, begin and TearDown from using or freeing the patcher
            // again.
            patchers.erase(w[0]);
        };
        verbs["load"] = [this](const Words& w) { // file, flags
            answer(jcolor_loadtheme(w[0].c_str(), id(), std::stol(w[1])));
        };
        verbs["save"] = [this](const Words& w) {
            answer(jcolor_savetheme(w[0].c_str(), id(), std::stol(w[1])));
            // The saved file is read back to tell the story whether it holds an entry for
            // styledefaults.
            _dictionary* d = nullptr;
            if (!dictionary_read(w[0].c_str(), id(), &d) && d)
                story.say(dictionary_hasentry(d, "styledefaults"_sym) ? "with defaults"
                                                                      : "without defaults");
            object_free(d);
        };
    }
    void TearDown() override {
        for (auto& [name, patcher] : patchers)
            object_free(patcher);
        style_resetdefault();
        PatcherTest::TearDown();
    }

    void answer(long value) { story.say("answers " + std::to_string(value)); }

    ToldStory::State state() const {
        ToldStory::State all;
        long count = 0;
        symbol** names = nullptr;
        // The array of names has to be freed here, but not the symbols in it.
        jcolor_getnames(&count, &names);
        for (long i = 0; i < count; ++i) {
            const jcolor& c = *jcolor_lookup(names[i]);
            all["color " + std::string(c.name->name)] =
                text_of(c.on) + " / " + text_of(c.off) + " flags " + std::to_string(c.flags) +
                (c.label ? " label " + std::string(c.label->name) : "") +
                (c.category ? " in " + std::string(c.category->name) : "");
        }
        sysmem_freeptr(names);
        for (const auto& [name, patcher] : patchers)
            for (const char* const each : {"editing_bgcolor", "locked_bgcolor"}) {
                _jrgba color{};
                object_attr_getjrgba(patcher, gensym(each), &color);
                all[name + " " + each] = text_of(color);
            }
        _jrgba element{};
        // The first patcher by name is asked, so b answers once a is freed. With none left the
        // colour stays 0 0 0 0.
        if (!patchers.empty())
            jpatcher_getdefaultcolor(patchers.begin()->second, "elementcolor"_sym, &element);
        all["elementcolor by default"] = text_of(element);
        return all;
    }

    ToldStory story;
    std::map<std::string, _jpatcher*> patchers;
    std::string heard;
    // Declared after heard and so destroyed before it, since the callback writes there. The data
    // is taken to be a symbol, and null gives an empty name.
    Listener listener{[this](symbol* message, void*, void* data) {
        heard +=
            "told " + std::string(message->name) + " " + (data ? ((symbol*)data)->name : "") + "\n";
    }};
};

} // namespace

TEST_F(ThemeStories, EndAsTheyDid) {
    story.tell("tests/graphics/themes/stories/colors.txt");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

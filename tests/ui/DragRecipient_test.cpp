// What objects hear of things that are dragged over a component: drags.txt. The left half of the
// component, 100 x 100, belongs to one object, the right one to another; below 50 nobody hears.
#include "kernel/object/symbol_literal.h"
#include "patcher/dragging/jdrag.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/texts.h"
#include "tests/support/toldstory.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/view.h"
#include "ui/DragRecipient.h"
#include "ui/windows/jclue.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/path.h"
#include "zub/zubstring.h"

namespace {

// The handlers append to this, and story.told takes it and leaves it empty, so each telling holds
// only what was heard since the last one.
std::string s_heard;

// The class is made with the size of this struct, and object_alloc hands out its memory, so the
// header has to stay first.
struct dragreceiver {
    object header;
    const char* name;
    bool accepts, couldAccept, asksAgain;
};

// Writes one line: who heard what, then for each item its role and, if it has them, its colour and
// url, then the quoted names of the drag and the number of its actions. A receiver that hears of
// two items still gets a single line.
void hear(const dragreceiver* x, const char* what, _jdrag* drag, const std::string& more = {}) {
    s_heard += std::string(x->name) + " " + what + more + ":";
    for (const dragitem& each : *drag->items) {
        s_heard += " " + std::string(object_attr_getsym(each.object, "dragrole"_sym)->name);
        if (object_attr_get(each.object, "color"_sym))
            s_heard += " " + describe(each.object, "color");
        if (object_attr_get(each.object, "url"_sym))
            s_heard +=
                " " +
                std::string(string_getptr((_string*)object_attr_getobj(each.object, "url"_sym)));
    }
    for (const symbol* const each : jdrag_getnames(drag))
        s_heard += " '" + std::string(each->name) + "'";
    s_heard += ", " + std::to_string(drag->actions->size()) + " actions\n";
}
// Only the unusual is spelled out: a source when there is one, a reference when there is none.
// With a reference and no source, 20 and 40 give just " at 20 40".
std::string at(void* reference, juce::Component* source, long x, long y) {
    return std::string(source ? " from a component" : "") + " at " + std::to_string(x) + " " +
           std::to_string(y) + (reference ? "" : " without a reference");
}

// It is written down before the action is added, so the count in this line leaves out the
// receiver's own "take". Lines written later about the same drag count it.
long acceptsdrag(dragreceiver* x, _jdrag* drag, void*) {
    hear(x, "accepts?", drag);
    if (x->accepts)
        jdrag_add(drag, x, "take"_sym, "Take it", nullptr);
    return x->accepts;
}
// Unlike acceptsdrag this only answers and adds no action, so the count of actions stays as it
// was.
long couldacceptdrag(dragreceiver* x, _jdrag* drag, void*) {
    hear(x, "could accept?", drag);
    return x->couldAccept;
}
void dragenter(dragreceiver* x, _jdrag* drag, void* r, juce::Component* s, long left, long top) {
    hear(x, "enter", drag, at(r, s, left, top));
}
// The answer goes back through the last argument, not as a return value; it is written at every
// move, so an earlier answer never lingers.
void dragmove(dragreceiver* x, _jdrag* drag, void* r, juce::Component* s, long left, long top,
              long* again) {
    hear(x, "move", drag, at(r, s, left, top));
    *again = x->asksAgain;
}
void dragexit(dragreceiver* x, _jdrag* drag, void*, juce::Component* s) {
    hear(x, "exit", drag, s ? " from a component" : "");
}
void dragdrop(dragreceiver* x, _jdrag* drag, void* r, juce::Component* s, long left, long top) {
    hear(x, "drop", drag,
         at(r, s, left, top) + ", on the screen " + std::to_string(drag->globalx) + " " +
             std::to_string(drag->globaly));
}
void dragfail(dragreceiver* x, _jdrag* drag, void*) {
    hear(x, "fail", drag);
}

// Stands in for a component with two halves: 49 49 belongs to the left object, 50 49 to the right
// one, and 49 50 to nobody, which is null. The using-declaration makes receiverIsGone callable
// from the test.
struct Recipient : DragRecipient {
    void* getDragReceiver(_jdrag*, juce::Point<int> point) override {
        return point.y >= 50 ? nullptr : point.x < 50 ? left : right;
    }
    void* getDragReference() override { return reference; }
    // Doubling tells a converted point from the one that came in: 10 20 turns into 20 40, so the
    // stored lines show which of the two a receiver was given.
    juce::Point<int> getDragPoint(juce::Point<int> point) override { return point * 2; }
    using DragRecipient::receiverIsGone;

    dragreceiver *left = nullptr, *right = nullptr;
    void* reference = nullptr;
};

class Drags : public ViewTest, public TestFolder {};

} // namespace

TEST_F(Drags, AreToldAsStored) {
    using Words = ToldStory::Words;
    // Static, so that the class is made and registered once even if the test is repeated in the
    // same process.
    static zubclass* const c = [] {
        zubclass* const made =
            class_new("dragreceiver", nullptr, nullptr, sizeof(dragreceiver), nullptr, 0);
        // The casts drop the signatures and ATYPE_CANT declares no argument types, so nothing
        // checks that a handler's parameters match what is sent. Change one only together with its
        // sender.
        const std::pair<const char*, method> messages[] = {
            {"acceptsdrag", (method)acceptsdrag}, {"couldacceptdrag", (method)couldacceptdrag},
            {"dragenter", (method)dragenter},     {"dragmove", (method)dragmove},
            {"dragexit", (method)dragexit},       {"dragdrop", (method)dragdrop},
            {"dragfail", (method)dragfail},
        };
        for (const auto& [name, function] : messages)
            class_addmethod(made, function, name, ATYPE_CANT, 0);
        class_register("nobox"_sym, made);
        return made;
    }();
    if (!path_getcache())
        path_buildcache();
    // Two files share the name onpath.txt, but only the folder "found" is put on the search path.
    // A story can thus drag a file that the path leads to, its namesake elsewhere, and one whose
    // name isn't on the path at all.
    write("found/onpath.txt", "");
    write("away/onpath.txt", "");
    write("away/other.txt", "");
    path_addpath(id("found"), 1, 0);
    std::unique_ptr<Recipient> recipient;
    juce::Component area, source;
    area.setBounds(300, 200, 100, 100);

    ToldStory story;
    story.state = [] { return ToldStory::State(); };
    story.told = [this] {
        std::string all = std::exchange(s_heard, {});
        // The clue is looked at first and written again afterwards, so that the next telling can
        // notice if the step before it cleared the clue.
        if (jclue_isclear())
            all += "the clue is gone\n";
        jclue_writetext(0, "Drag", "what the mouse is over");
        // The test folder differs between runs and machines; with its path replaced, the stored
        // text stays the same.
        return replaced(all, folder.string(), "FOLDER");
    };
    story.begin = [&] {
        // The receivers belong to the test, not to the recipient, so they are freed here while the
        // old recipient still holds the pointers to them. The first time there is no recipient
        // yet.
        if (recipient)
            for (dragreceiver* const each : {recipient->left, recipient->right})
                object_free(each);
        recipient = std::make_unique<Recipient>();
        recipient->setRecipientComponent(&area);
        recipient->reference = &area;
        for (auto& [name, one] :
             {std::pair("left", &recipient->left), {"right", &recipient->right}}) {
            *one = (dragreceiver*)object_alloc(c);
            (*one)->name = name;
        }
    };
    const auto is = [](const Words& w, const char* word) {
        return std::find(w.begin(), w.end(), word) != w.end();
    };
    // All three answers are set each time, and a word left out means no: "let left accept" also
    // takes back an earlier "could" or "again". Any first word but "left" means the right one.
    story.verbs["let"] = [&](const Words& w) { // one of them answer so
        dragreceiver* const x = w[0] == "left" ? recipient->left : recipient->right;
        x->accepts = is(w, "accept");
        x->couldAccept = is(w, "could");
        x->asksAgain = is(w, "again");
    };
    // Both are only reported as gone; the objects live on until begin frees them.
    story.verbs["gone"] = [&](const Words&) {
        recipient->receiverIsGone(recipient->left);
        recipient->receiverIsGone(recipient->right);
    };

    // Things of the program, files and texts take the same way.
    const auto number = [](const std::string& word) { return word.empty() ? 0 : std::stoi(word); };
    // Words two and three are the place, where an empty word counts as 0. "nonsense" anywhere
    // among the words swaps the url for a description that isn't made by jdrag_url_tostring.
    const auto details = [&](const Words& w) {
        return juce::DragAndDropTarget::SourceDetails(
            is(w, "nonsense") ? "nonsense" : jdrag_url_tostring("http://example.com/"), &source,
            {number(w[1]), number(w[2])});
    };
    story.verbs["thing"] = [&](const Words& w) {
        const auto d = details(w);
        if (w[0] == "interests")
            story.say(recipient->isInterestedInDragSource(d) ? "yes" : "no");
        else if (w[0] == "enters")
            recipient->itemDragEnter(d);
        else if (w[0] == "moves")
            recipient->itemDragMove(d);
        else if (w[0] == "leaves")
            recipient->itemDragExit(d);
        else
            recipient->itemDropped(d);
        // Said after every step, even a mere question, so a story shows when the timer starts,
        // stops or changes its interval.
        story.say(recipient->isTimerRunning()
                      ? "asks again after " + std::to_string(recipient->getTimerInterval())
                      : "asks no more");
    };
    // The view stays the reference until begin sets it back to the plain area.
    story.verbs["patcher"] = [&](const Words& w) { // the drag is over the view of one, in a folder
        _jpatcher* const patcher = new_patcher();
        jpatcher_filename(patcher, "own.zubpat", id(w[0]));
        recipient->reference = show(patcher);
    };
    // Names start at the fourth word and end at the first empty one, each taken as relative to the
    // test folder. With fewer words the list is empty.
    const auto files_in = [&](const Words& w) {
        juce::StringArray files;
        for (size_t i = 3; i < w.size() && !w[i].empty(); ++i)
            files.add((folder / w[i]).string());
        return files;
    };
    // The words here are "interest", "enter", "move" and "leave", without the s that things and
    // texts have. Any other word falls through to the drop, so a misspelt one drops the files.
    // Place words are needed even where they go unused, as the names follow them.
    story.verbs["files"] = [&](const Words& w) {
        const juce::StringArray files = files_in(w);
        const int x = number(w[1]), y = number(w[2]);
        if (w[0] == "interest")
            story.say(recipient->isInterestedInFileDrag(files) ? "yes" : "no");
        else if (w[0] == "enter")
            recipient->fileDragEnter(files, x, y);
        else if (w[0] == "move")
            recipient->fileDragMove(files, x, y);
        else if (w[0] == "leave")
            recipient->fileDragExit(files);
        else
            recipient->filesDropped(files, x, y);
    };
    // Only the fourth word is the text; as with things, whatever isn't one of the four known words
    // is a drop.
    story.verbs["text"] = [&](const Words& w) {
        const juce::String text(w[3]);
        const int x = number(w[1]), y = number(w[2]);
        if (w[0] == "interests")
            story.say(recipient->isInterestedInTextDrag(text) ? "yes" : "no");
        else if (w[0] == "enters")
            recipient->textDragEnter(text, x, y);
        else if (w[0] == "moves")
            recipient->textDragMove(text, x, y);
        else if (w[0] == "leaves")
            recipient->textDragExit(text);
        else
            recipient->textDropped(text, x, y);
    };
    story.tell("tests/ui/drags.txt");
    // Frees the receivers of the last story and puts a new recipient in place of the one that took
    // part in it. The new pair that this makes is freed right after.
    story.begin();
    for (dragreceiver* const each : {recipient->left, recipient->right})
        object_free(each);
    // The search path outlives this test, so the folder has to be taken off again.
    path_removepath(id("found"));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

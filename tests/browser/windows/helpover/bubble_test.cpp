// A bubble that explains an operator, from the first click to the last: how it looks and lies, what
// it tells the program, and when it goes.
#include "files/searchpath/searchpath.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/functions.h"
#include "tests/browser/support/fileindex.h"
#include "tests/browser/support/language.h"
#include "tests/browser/support/liststory.h"
#include "tests/browser/support/popovers.h"
#include "tests/externals/support/externals.h"
#include "tests/support/folder.h"
#include "tests/support/kept.h"
#include "tests/support/listener.h"
#include "tests/support/receiver.h"
#include "tests/support/stored.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/view.h"
#include "zub/attr.h"
#include "zub/dictionary.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/patcherview.h"
#include "zub/qelem.h"
#include "zub/typedmess.h"

#include <cstring>
#include <map>

namespace {

// Opens the help bubble for an operator over a box in a patcher window, ends it in many ways and
// writes what happens into one text, which is compared with a stored file. open builds patcher,
// box, window and bubble; tell describes the bubble's place, parts and looks; tell_end reports
// what the program heard and whether the bubble is gone, then frees what is left. A listener
// clears the bubble pointer when the bubble is freed, and the helpers rely on that to know what
// still exists.
class OperatorBubble : public ViewTest, public TestFolder {
protected:
    void open(const std::string& name, const std::string& text, bool onbox = true) {
        p = new_patcher();
        box = new_box(p, "viewbox", R"({"patching_rect": [150, 50, 50, 20]})");
        owner = show(p);
        if (names)
            object_addmethod(
                box, (method) + [](void*, char* help) { strcpy(help, "its help"); }, "helpname",
                ATYPE_CANT, 0);
        bubble = (object*)object_new("nobox"_sym, "helpover"_sym, owner, "dsp.fexo"_sym,
                                     onbox ? box : nullptr, gensym(name.c_str()), text.c_str());
        // Making a helpover can also give a help patcher, or nothing. Then there is no inner
        // patcher to read and nothing to listen to, so inner keeps its former value and must not
        // be used.
        if (!bubble || object_classname(bubble) != "helpover"_sym)
            return;
        listener.attach(bubble);
        // Reads the memory right behind the object header, so the inner patcher has to remain the
        // first field of the bubble.
        inner = ((object**)(bubble + 1))[0]; // the first field
        object_method(bubble, "vis"_sym);
        handle_messages();
    }
    // Finds the first box of that class in the bubble's inner patcher, or null if there is none.
    object* part(const char* kind) const {
        for (_jbox* each = jpatcher_get_firstobject(inner); each; each = jbox_get_nextobject(each))
            if (object_classname(each) == gensym(kind))
                return (object*)each;
        return nullptr;
    }
    void settle() {
        // Several rounds, because what runs in one may queue something for the next.
        for (int i = 0; i < 5; ++i)
            sched_dequeue();
    }
    // Where it lies beside its box, what it is made of from the front on, and how it looks.
    void tell() {
        long left = 0, top = 0;
        patcherview_canvas_to_screen(owner, 0, 0, &left, &top);
        _rect place{};
        object_attr_get_rect(inner, "defrect"_sym, &place);
        // Measured from the corner of the owner's canvas on the screen, so the stored numbers
        // don't depend on where the window stands. With the canvas at 100 and the bubble at 250 it
        // writes 150.
        text += "  lies at " + std::to_string((long)place.x - left) + " " +
                std::to_string((long)place.y - top) + "\n  holds";
        for (_jbox* each = jpatcher_get_firstobject(inner); each; each = jbox_get_nextobject(each))
            text += std::string(" ") + object_classname(each)->name;
        text += "\n  writes its letter in " +
                std::string(object_attr_getsym(part("comment"), "fontname"_sym)->name) +
                ", fades in " + std::to_string(object_attr_getlong(inner, "boxfadetime"_sym)) +
                " ms";
        for (const char* const ground : {"locked_bgcolor", "editing_bgcolor"}) {
            _jrgba color{};
            object_attr_getjrgba(inner, gensym(ground), &color);
            text += color.alpha == 0 ? ", clear" : ", opaque";
        }
        text += "\n  floats with " +
                popover_settings((_patcherview*)jpatcher_get_firstview(inner)) + "\n";
        ListStory looks;
        looks.tell("  looks", (_patcherview*)jpatcher_get_firstview(inner));
        text += looks.text;
    }
    void tell_end() {
        settle();
        if (const std::string told = ::heard(); !told.empty())
            text += "  " + told + "\n";
        // The listener has set bubble to null if it was freed by now, so a null here means that it
        // went by itself.
        text += bubble ? "  stays\n" : "  goes\n";
        if (bubble)
            object_free(bubble);
        // One of the ends below frees the patcher itself and sets p to null, so that it isn't
        // freed twice.
        if (p)
            object_free(p);
        settle();
        // The bubble's inner patcher must have gone with it. Whatever patcher still exists adds a
        // line to the text, and the comparison fails.
        jpatcher_each([this](_jpatcher*) { text += "  a patcher is left\n"; });
    }

    // Other objects may report too, so the sender is compared before the pointer is cleared.
    // Without this tell_end would free a bubble that is already gone.
    Listener listener{[this](symbol* message, void* sender, void*) {
        if (message == "free"_sym && sender == bubble)
            bubble = nullptr;
    }};
    bool names = false; // the box has a help of its own
    std::string text;
    _jpatcher* p = nullptr;
    _jbox* box = nullptr;
    _patcherview* owner = nullptr;
    object *bubble = nullptr, *inner = nullptr;
};

} // namespace

TEST_F(OperatorBubble, LooksAndEndsAsStored) {
    // For the process in which it runs: only the fonts that the project installs.
    setenv("FONTCONFIG_FILE",
           (std::filesystem::current_path() / "tests/painted/fonts.conf").c_str(), 1);
    if (!runs_on_display())
        return;
    load_externals();
    FileIndex index;
    path_setdefault(id(), 0);
    receiver* const program = receiver_new("program");
    // Puts a receiver in the place of the program, so that what the bubble sends there can be
    // told. The former object is put back at the end.
    void* const before = std::exchange("zub"_sym->thing, (void*)program);
    ::heard();
    // Besides plain markup these try escaped signs, one tag inside another, a bare < with a tag
    // that isn't closed, and no text at all.
    for (const auto& [name, words] : {std::pair("!=", "1 when <b>not</b> equal"),
                                      {"<", "a &lt; b &amp; c <i>x<b>y</b></i> z"},
                                      {"broken", "a < b <b>c"},
                                      {"empty", ""}}) {
        text += std::string(name) + "\n";
        open(name, words);
        tell();
        tell_end();
    }
    // The functions capture by reference and look up the bubble and its parts when they are
    // called. The table can therefore be made once and used on each newly opened bubble.
    const std::pair<const char*, std::function<void()>> ends[] = {
        {"click its button", [&] { object_notify(part("rondo.button"), "modified"_sym, nullptr); }},
        {"another part changes", [&] { object_notify(part("markup"), "modified"_sym, nullptr); }},
        {"click its link", [&] { object_method(part("markup"), "action"_sym, "doc"); }},
        {"click elsewhere", [&] { object_method(bubble, "patcherview_invis"_sym, nullptr); }},
        {"it is hidden",
         [&] {
             object_method(jpatcher_get_firstview(inner), "hidewindow"_sym);
             text += object_method(bubble, "isvisible"_sym) ? "  shows\n" : "  doesn't show\n";
         }},
        {"its box goes", [&] { object_free(box); }},
        {"its own patcher goes", [&] { object_free(inner); }},
        {"its button goes", [&] { object_free(part("rondo.button")); }},
        {"the window goes",
         [&] {
             object_free(owner);
             object_method(bubble, "vis"_sym); // nobody shows it
         }},
        {"all goes", [&] { object_free(std::exchange(p, nullptr)); }},
    };
    // Goes through the ends twice, first with a plain box and then with one that has a helpname
    // method, since open reads names while it builds the box.
    for (names = false;; names = true) {
        for (const auto& [what, end] : ends) {
            text += std::string(what) + (names ? ", with a help of its own\n" : "\n");
            open("!=", "unequal");
            end();
            tell_end();
        }
        if (names)
            break;
    }
    text += "without a box\n";
    open("!=", "unequal", false);
    text += object_method(bubble, "isvisible"_sym) ? "  shows\n" : "  doesn't show\n";
    tell_end();

    text += "opens help of its own for\n";
    path_setdefault(id(), 0); // another patcher had it
    // Writes a minimal help patcher for each word. The operators asked for below are mostly signs,
    // and one like / couldn't stand in a file name.
    for (const char* const name :
         {"plus", "minus", "times", "div", "mod", "gt", "lt", "eq", "noteq", "lte", "gte", "other"})
        write(
            std::string("dsp.fexo-") + name + ".zubhelp",
            std::string(R"({"patcher": {"fileversion": 1, "boxes": [], "lines": [], "title": ")") +
                name + "\"}}");
    for (const char* const name :
         {"+", "-", "*", "/", "%", ">", "<", "==", "!=", "<=", ">=", "other", "=", "++"}) {
        open(name, "");
        // A help patcher is told by its file name, anything else by its class. Operators without a
        // help file of their own are among the names on purpose.
        const bool helps = bubble && object_classname(bubble) == "jpatcher"_sym;
        text += std::string("  ") + name + " " +
                (helps ? jpatcher_get_filename(bubble)->name : object_classname(bubble)->name) +
                "\n";
        object_free(bubble);
        object_free(p);
    }
    text += "leaves places for arguments as they are\n";
    write("dsp.fexo-places.zubhelp", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "text": "pack #1 #2 #9"}}]}})");
    open("places", "");
    // Here the bubble is the help patcher itself, so its first box is read directly and not
    // through inner.
    text += std::string("  ") +
            (const char*)object_method(jbox_get_textfield(jpatcher_get_firstobject(bubble)),
                                       "getptr"_sym) +
            "\n";
    object* const first = bubble;
    // Frees the first patcher and its window but keeps the help open, because the question is
    // whether asking again gives that same object.
    object_free(p);
    open("places", "");
    text += bubble == first ? "  comes to the front\n" : "  opens once more\n";
    object_free(bubble);
    object_free(p);

    text += "is as high as its text, in words\n";
    p = new_patcher();
    box = new_box(p, "viewbox", R"({"patching_rect": [150, 50, 50, 20]})");
    owner = show(p);
    std::string said;
    double height = 0;
    // Adds one short word per round and makes a new bubble for it, without showing it.
    for (int words = 0; words < 120; ++words, said += "a ") {
        bubble = (object*)object_new("nobox"_sym, "helpover"_sym, owner, "dsp.fexo"_sym, box,
                                     "long"_sym, said.c_str());
        _rect place{};
        object_attr_get_rect(((object**)(bubble + 1))[0], "defrect"_sym, &place);
        // Writes a line when the height differs from the round before, and keeps the new height
        // for the next. If the text wraps at the 31st word, the line for 31 appears and those for
        // 32 onwards don't until the next wrap.
        if (std::exchange(height, place.height) != place.height)
            text += "  " + std::to_string(words) + ": " + std::to_string((long)height) + "\n";
        object_free(bubble);
    }
    object_free(p);

    {
        text += "speaks the language of the program\n";
        // The marked language has to exist before the bubble opens, and lasts until the end of
        // this block, after the bubble has been ended.
        const MarkedLanguage language({"Open Operator Documentation", "Open Fexo Documentation"});
        open("&", "Both");
        for (const char* const kind : {"markup", "rondo.button"}) {
            _dictionary* const d = dictionary_new();
            jbox_appendtodictionary((_jbox*)part(kind), d);
            const char* said = "";
            if (dictionary_getstring(d, "text"_sym, &said))
                dictionary_getstring(d, "hint"_sym, &said);
            // Copies the words into the text before the dictionary is freed, since they may lie in
            // it.
            text += std::string("  ") + said + "\n";
            object_free(d);
        }
        tell_end();
    }

    text += "without a name ";
    // Leaves out the operator's name here and the kind below, along with the owner and the box, to
    // tell whether anything opens.
    text += object_new("nobox"_sym, "helpover"_sym, nullptr, "dsp.fexo"_sym, nullptr, nullptr, "")
                ? "opens\n"
                : "opens nothing\n";
    text += "without its kind ";
    text += object_new("nobox"_sym, "helpover"_sym, nullptr, nullptr, nullptr, "+"_sym, "")
                ? "opens\n"
                : "opens nothing\n";
    "zub"_sym->thing = before;
    // Freed after the symbol has its former object back, so the symbol at no time points to a
    // freed receiver.
    object_free(program);
    expect_stored("tests/browser/windows/helpover/bubble.txt", text);
}

// Its face is painted each time that something below it moves.
TEST_F(OperatorBubble, PaintsWithoutATrace) {
    // Uses the face's own box, helpoverui, in an ordinary window. No bubble is needed, and a
    // painting that keeps something behind makes the test fail.
    p = new_patcher();
    new_box(p, "helpoverui", R"({"patching_rect": [10, 10, 200, 80]})");
    owner = show(p);
    EXPECT_FALSE(keeps_something([this] { paint(owner); }));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

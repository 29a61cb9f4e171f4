// What objects answer, as text that people read and tests compare:
//
//     select 5 foo
//       5 -> 0: bang
//       1: 7
//       7 -> 0: bang
//
// A box stands at the start of a line, below it the messages to it, behind the arrow what came out
// of which outlet, "~" and what the object tells those that follow it, "!" and what the console
// said. A message begins with its inlet unless that is
// the leftmost. "@exact" reads an attribute, "@exact 1" sets it first. Words with a slash are no
// messages:
//
//     /ports          what inlets and outlets are for; "=" marks inlets that cause no output
//     /wait 250       milliseconds pass
//     /saved          the box's record
//     /again          makes the box anew from its record
//     /goon           the same, as edits do: it goes on with what it was doing
//     /files          the files that the object reports
//     /editor         opens its text editor, "/edited 1 2" types that there and closes it
//     /value          the object's value, "/value 5" sets it first
//     /kept           what goes along when an edit makes the box anew
//     /preset         the messages that a preset stores
//     /call dblclick  a message of the program, without arguments
//     /click 6 6      the mouse, in the box; "/click 6 6 9 6" drags it on
//     /type abc       keys
//     /keys 49 13     the same by their characters, also Return and others
//     /hold 1         modifiers that go with the mouse and the keys from now on
//     /choose 2       what is chosen from menus from now on, 0 for nothing
//     /enter a 5      a text that is typed into the box
//     /leave          the keys go elsewhere
//     /with receive x  puts another box beside it, whose outlets are heard, too
//     /cord 0 1       from its outlet 0 to inlet 1 of the box that was put beside it last
//     /to foo 1       a message to that box, and "/name verse" gives it a name
//     /midi 144 60 9  bytes come from a MIDI device
//     /write a.txt 5  writes a file, in which "\n" ends a line
//     /read a.txt     tells what it holds
//     /hear 441       samples pass: some of them, and how loud they are
//     /patcher        all boxes of the patcher and their cords
//     /gone           frees the box
//
// In place of a box, "/patcher" asks the patcher itself.
//
// Names that the program makes up read "u1", "u2" and so on, and the test's folder is FOLDER.
#pragma once

#include "zub/jbox.h"
#include "zub/jpatcher.h"

#include <functional>
#include <map>
#include <set>
#include <string>
#include <vector>

struct Surroundings {
    std::function<_jpatcher*()> new_patcher;
    std::function<void(double milliseconds)> pass_time;
    // A line for each thing that the console says, and with "~" for what else is seen.
    std::function<std::string()> posted;
    std::string folder;                                               // its name is left out
    std::function<void(const std::vector<uint8_t>&)> play;            // from a MIDI device
    std::function<std::vector<double>(long frames)> render = nullptr; // of the left channel
    // What menus and the keyboard answer where there are no windows.
    int* choice = nullptr;
    long* modifiers = nullptr;
    // Sends a message, and comes back when that is done. Null: on this thread.
    std::function<void(const std::function<void()>&)> send = nullptr;
};

class Interview {
public:
    explicit Interview(Surroundings where) : around(std::move(where)) {}

    // Asks the questions of the text again, and returns it with today's answers. What a class
    // understands and the text doesn't ask is named, or with `complete` asked, if `everything` has
    // to be.
    std::string repeat(const std::string& text, bool complete, bool everything = true);

private:
    struct Block {
        std::string box;
        std::vector<std::string> questions;
    };
    void begin(const std::string& box);
    void take(_jbox* made);
    void ask(const std::string& question);
    void send(const std::function<void()>& message);
    void order(const std::string& word, const std::string& rest);
    void listen(_jbox* to, const std::string& prefix);
    void look_for_unasked(std::set<std::string>& asked, bool complete);
    void end();
    std::string told(); // since the last question

    Surroundings around;
    std::string result;
    std::vector<std::string> said;
    std::map<std::string, std::string> names; // that the program made up
    _jpatcher* patcher = nullptr;
    void* x = nullptr; // that is asked: the box's object, or the patcher
    _jbox *box = nullptr, *other = nullptr;
    bool isnew = false; // the box
    std::vector<void*> ears;
};

// What a class of boxes understands: "int", "in1", "clear", "@exact".
std::set<std::string> understood(void* x);

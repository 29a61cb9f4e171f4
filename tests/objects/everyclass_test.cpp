// What holds for every built-in class.
#include "tests/support/objects.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/jbox.h"
#include "zub/object.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>

// Checks what does not depend on a single class: descriptions of inlets and outlets say the right
// thing, stay inside their buffer and end in a whole character, and boxes survive odd arguments
// and messages. The tests make a box from text, question it or send to it, and free it before
// making the next. Descriptions are read through one helper that also checks the buffer's bounds,
// so a call whose text is ignored still tests something. The last test draws its boxes from the
// class registry, so a class that passes the filter is covered without an entry here.
class EveryClass : public ObjectTest {
protected:
    // The description, which has 512 bytes of room.
    static std::string assist(void* x, long kind, long index) {
        char text[520];
        // The marks show afterwards how far the method wrote, since a byte it left alone still
        // holds '#'.
        memset(text, '#', sizeof text);
        // An empty text to start with, so that a class which writes nothing for an index is read
        // as "" and not as a run of marks.
        text[0] = 0;
        object_method(x, gensym("assist"), nullptr, kind, index, text);
        // The closing zero has to be among bytes 0 to 511, which leaves 511 bytes at most for the
        // text itself.
        EXPECT_NE(memchr(text, 0, 512), nullptr);
        // Byte 512 is the first one beyond the room. A method that puts its closing zero after 512
        // full bytes would overwrite this mark.
        EXPECT_EQ(text[512], '#');
        return text;
    }

    // Those that are made from arguments, without a patcher.
    static std::vector<std::string> names() {
        // These are tested whatever the filter below decides. A name that passes the filter as
        // well is only tested twice.
        std::vector<std::string> result = {"float", "f", "swap", "fswap", "opened"};
        long count = 0;
        symbol** all = nullptr;
        class_namespace_getclassnames(common_sym(box), &count, &all);
        for (long i = 0; i < count; ++i) {
            zubclass* c = class_getifloaded(common_sym(box), all[i]);
            // Three conditions leave a class out: a flag for a dictionary constructor or a user
            // interface, no constructor function, or a first argument type of ATYPE_CANT, which
            // arguments in a text cannot supply.
            const bool plain = !(c->flags & (CLASS_FLAG_NEWDICTIONARY | CLASS_FLAG_UI)) &&
                               c->constructor && c->constructor->function &&
                               c->constructor->types[0] != ATYPE_CANT;
            // The tests call "assist" on every object made from these names, so a class without
            // that method is not taken.
            if (plain && class_fastmess(c, gensym("assist")))
                result.push_back(all[i]->name);
        }
        // The array is released here, but not the symbols it points to. The names have been copied
        // into strings by then.
        sysmem_freeptr(all);
        return result;
    }
};

TEST_F(EveryClass, DescribesItsInletsAndOutlets) {
    // Descriptions are listed from index 0. An inlet list may be shorter than the box has inlets,
    // and an empty one means they are not checked. An outlet list must be complete, because its
    // length is compared with the real count: {} stands for no outlets and {""} for one outlet
    // without a description. An additional "" after the inlets, as for "+", demands that this
    // index yields no text.
    const struct {
        const char* box;
        std::vector<const char*> inlets;
        std::vector<const char*> outlets;
    } cases[] = {
        {"+",
         {"Set Left Operand, Trigger the Calculation", "Set Right Operand", ""},
         {"Result = Left + Right"}},
        {">> 1", {}, {"Result = Left >> Right"}},
        {"route 5 2.5 foo",
         {"Number or list to be Routed", "Change Selector for Match 5",
          "Change Selector for Match 2.50", "Change Selector for Match foo"},
         {"Outputs if Input Matches 5", "Outputs if Input Matches 2.50",
          "Outputs if Input Matches foo", "Input if Input Doesn't Match"}},
        {"messfilt foo",
         {"Message to be Routed"},
         {"Message Arguments if Message is foo", "Input Message if Message Doesn't Match"}},
        {"select foo 2.5",
         {"Value to be Tested", "Set Value (foo) to Match", "Set Value (2.5) to Match"},
         {"bang if Input Matches foo", "bang if Input Matches 2.5",
          "Input if Input Doesn't Match"}},
        {"gate 2 1",
         {" 0 Closes gate, Non-zero Opens Gate Outlet", " Incoming Gated Messages"},
         {"Gate Output 1 (Currently Open)", "Gate Output 2 (Currently Closed)"}},
        {"switch 2 2",
         {"0 Turns switch Off, Non-zero Selects Input", "Switch Input 1 (Currently Closed)",
          "Switch Input 2 (Currently Open)"},
         {"Output if Open Input Receives Anything"}},
        {"grab 1",
         {"Message to Send to Object"},
         {"Result of Remote Message", "Connect to Object That Will Receive Message"}},
        {"pack 1 2. s",
         {"int to be Element 1 In List, Causes Output", "float to be Element 2 In List",
          "symbol to be Element 3 In List"},
         {"Combined list from Inputs"}},
        {"unpack", {"List to be Unpacked"}, {"Element 1 of List", "Element 2 of List"}},
        {"trigger i f l s b 5 2.5 foo #1",
         {"Message to be Fanned to Multiple Outputs"},
         {"Output Order 9 (int)", "Output Order 8 (float)", "Output Order 7 (list)",
          "Output Order 6 (symbol)", "Output Order 5 (bang)", "Output Order 4 (5)",
          "Output Order 3 (2.500000)", "Output Order 2 (foo)", "Output Order 1 (anything)"}},
        {"bangbang 3",
         {"Any Message, Repeated as One or More bangs"},
         {"Last bang Output", "bang Output After Right Outlet", "First bang Output"}},
        {"bangbang 1", {}, {"First bang Output"}},
        {"swap",
         {" Sets Value for Right Outlet, Causes Output", " Sets Value for Left Outlet"},
         {" Value From Right Inlet", " Value From Left Inlet"}},
        {"int",
         {" bang Outputs Value, int Sets and Outputs Value", " Set Value Without Output"},
         {" Value"}},
        {"float",
         {" bang Outputs Value, int Sets and Outputs Value", " Set Value Without Output"},
         {" Value"}},
        {"value assisted",
         {"int or float Sets Value, bang Causes Output"},
         {"Value Shared by All value assisted Objects"}},
        {"accum",
         {" int Sets and Outputs Value, bang Outputs Value", " Add Input to Current Value",
          " Multiplies Current Value by Input"},
         {" Accumulator Output"}},
        {"bag",
         {" list Adds Items, bang Dumps Items", " Item Value in List"},
         {" Output for Items When bang is Received"}},
        {"change",
         {" Repeated to Output if Number Changes"},
         {" Number if it Changes", " 1 for Logical Transition from 0 to Non-Zero",
          " 1 for Logical Transition from Non-Zero to 0"}},
        {"random",
         {" Causes Random Number Output", " Set the Random Number Range"},
         {" Random Number Output"}},
        {"abs", {" Input for Absolute Value"}, {" Absolute Value of Input"}},
        {"stripnote",
         {" Pitch (from notein Left Outlet)", " Velocity (from notein Velocity Outlet)"},
         {" Pitch", " Velocity if Note-on Message"}},
        {"expr $i1 + $i2",
         {" Evaluate Expression, int $i1, float $f1, table $s1", "int $i2, float $f2, table $s2"},
         {" Expression Result"}},
        {"if $i1 then $i2 else out2 3",
         {"int = $i1, float = $f1", "int = $i2, float = $f2"},
         {" Message Following \"then\" or \"else\"", " Message if \"out2\" Follows then or else"}},
        {"send assisted", {"Message to Send to receive assisted"}, {}},
        {"receive assisted",
         {"set Changes Receive Source (currently assisted)"},
         {"Message Received from send assisted"}},
        {"receive", {"set Changes Receive Source (currently not assigned)"}, {""}},
        {"pvar assisted",
         {"Messages for Object assisted (Disconnected)"},
         {"Object assisted (Disconnected) output 1 (Not In Use)"}},
        {"savebang", {" Sends bang When Patcher Is Saved"}, {" Sends bang When Patcher Is Saved"}},
        {"closebang",
         {" Sends bang When Patcher Window Is Closed"},
         {" Sends bang When Patcher Window Is Closed"}},
        {"freebang", {" Sends bang When Patcher Is Freed"}, {" Sends bang When Patcher Is Freed"}},
        {"active",
         {" 1 When Window Active, O When Window Inactive"},
         {" 1 When Window Active, O When Window Inactive"}},
        {"opened",
         {" bang Reports Opened Filename and Type"},
         {" Pathname", " Filename", " Four-character Type Code"}},
        {"pcontrol",
         {" Control Message to Send to Patcher Window"},
         {" Connect to Inlet of Patcher to be Controlled"}},
        {"thispatcher",
         {" Messages (write,dispose,etc.) to Send to Patcher"},
         {" Output From window info Messages", " Pathname If patcher Is a File"}},
        {"print", {" Anything to be Printed in Zub Window"}, {}},
        {"loadbang",
         {" Outputs bang When Patcher Window is Loaded"},
         {" Outputs bang When Patcher Window is Loaded"}},
        {"key",
         {},
         {"ASCII Code of Key Pressed", "Platform-Specific Keyboard Code of Key Pressed",
          "Modifier Keys of Key Pressed", "Platform-Independent Keyboard Code of Key Pressed"}},
        {"keyup",
         {},
         {"ASCII Code of Key Released", "Platform-Specific Keyboard Code of Key Released",
          "Modifier Keys of Key Released", "Platform-Independent Keyboard Code of Key Released"}},
    };
    for (const auto& c : cases) {
        void* x = object_from_text(c.box);
        // Stops the test here, since the calls below need an object. The box text tells which
        // entry failed.
        ASSERT_NE(x, nullptr) << c.box;
        for (size_t i = 0; i < c.inlets.size(); ++i)
            EXPECT_EQ(assist(x, ASSIST_INLET, (long)i), c.inlets[i]) << c.box;
        for (size_t i = 0; i < c.outlets.size(); ++i)
            EXPECT_EQ(assist(x, ASSIST_OUTLET, (long)i), c.outlets[i]) << c.box;
        // Catches an outlet that was added to a box without a description in the table, which the
        // loop above would not notice.
        EXPECT_EQ(outlet_count(x), (long)c.outlets.size()) << c.box;
        freeobject(x);
    }
}

TEST_F(EveryClass, CutsLongDescriptionsAtAWholeCharacter) {
    std::string name;
    // Ends at exactly 600 bytes, or 300 characters, so the name alone is already longer than the
    // room for a description.
    while (name.size() < 600)
        name += "\xc3\xa4"; // two bytes
    // The words before the name differ in length, which moves the place of the cut. "Outputs if
    // Input Matches " has 25 bytes, so 243 characters fill all 511. "bang if Input Matches " has
    // 22, so 244 characters reach 510 and the last byte stays free, because half a character must
    // not be written.
    for (const char* box : {"route ", "select ", "trigger ", "messfilt "}) {
        void* x = object_from_text(box + name);
        const std::string text = assist(x, ASSIST_OUTLET, 0);
        // Only 510 and 511 are possible lengths: a shorter text would have lost more than the one
        // byte that a split character costs.
        EXPECT_GE(text.size(), 510u);
        // Half a character at the end would leave a lone first byte here. For "trigger" this also
        // shows that the closing parenthesis was cut off together with the rest of the name.
        EXPECT_EQ(text.substr(text.size() - 2), "\xc3\xa4") << box;
        freeobject(x);
    }
}

TEST_F(EveryClass, StandsWhateverItIsGiven) {
    // Nothing at all, numbers of either kind, negative and very large ones, words, escaped
    // separators, an attribute nobody has, and pieces of formulas. Many are wrong for many
    // classes, which is intended.
    const char* const arguments[] = {
        "",
        "5",
        "-1",
        "2.5",
        "foo",
        "foo 1 2.5 bar",
        "1 foo 2 3 4 5 6",
        "\\; 1",
        "5 \\, 2",
        "@nothing 1",
        "$1",
        "1e30",
        "$i1 then 1",
        "$i1 + $f2",
        "0x7fff",
        "100000000",
        "-9223372036854775808",
    };
    // One object gets these in this order and keeps its state in between, so later messages meet
    // what earlier ones left behind. "bang" comes first to reach the fresh object and again last,
    // after the others have changed it.
    const char* const messages[] = {
        "bang",     "0",           "5",        "-3",       "2.5",   "1e300",  "1 2 3",
        "foo",      "foo 1 2.5 x", "list",     "set",      "set 1", "symbol", "nth",
        "symbol x", "clear",       "1. foo 3", "send x 1", "in1 5", "in9 5",  "ft1 2.5",
        "sm1 foo",  "mode +",      "length",   "bang",
    };
    const std::vector<std::string> all = names();
    // Without this, a filter that let hardly any class through would leave the loops below with
    // little to do, and the test would still pass.
    EXPECT_GT(all.size(), 60u);
    for (const std::string& name : all)
        for (const char* argument : arguments) {
            // Adds the box text to a failure reported from within assist(), which knows only the
            // object.
            SCOPED_TRACE(name + ' ' + argument);
            void* x = object_from_text(name + ' ' + argument);
            // A class may refuse arguments. What matters is that it does so by giving no object.
            if (!x)
                continue;
            const long inlets = inlet_count(x), outlets = outlet_count(x);
            // Goes one index below the first and two beyond the last of the longer side. With 2
            // inlets and 1 outlet that is -1 to 3, so both kinds are also asked for places that do
            // not exist.
            for (long i = -1; i <= std::max(inlets, outlets) + 1; ++i) {
                assist(x, ASSIST_INLET, i);
                assist(x, ASSIST_OUTLET, i);
                // Room for the answer of "inletinfo", which is not looked at. The call just has to
                // cope with every index, the impossible ones included.
                char cold = 0;
                object_method(x, gensym("inletinfo"), nullptr, i, &cold);
            }
            // Sent only after the descriptions were read, so those were asked of an object in its
            // initial state.
            for (long inlet = 0; inlet < inlets; ++inlet)
                for (const char* message : messages)
                    send_text(x, inlet, message);
            freeobject(x);
        }
    // Takes away what the boxes sent and posted. None of it is compared, because the test only
    // asks that they keep running.
    heard();
    posted();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

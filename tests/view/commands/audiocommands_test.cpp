// The sound of a window's patcher: what its commands tell whoever makes the sound, and whether
// menus offer and tick them.
#include "kernel/object/symbol_literal.h"
#include "tests/support/atoms.h"
#include "tests/support/objects.h"
#include "tests/ui/support/interface.h"
#include "tests/view/support/view.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/menu.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/typedmess.h"

#include <cstddef>
#include <utility>

namespace {

// The object header has to come first, so that a pointer to this is also one to an object. The
// attributes read the two longs by their offsets.
struct sound {
    object ob;
    long started, muted;
};

std::string s_told;

// Notes the command and its atoms, joined by commas if there are several. The 7 is there to be
// told apart: the test expects the view to answer 1, so this result must not get through.
long hear(sound*, symbol* name, long count, atom* atoms, atom* result) {
    s_told += (s_told.empty() ? "" : ", ") + std::string(name->name) + " " + describe(count, atoms);
    if (result)
        atom_setlong(result, 7);
    return 0;
}

long always(sound*, symbol*) {
    return 1;
}

// The class is made and registered once, on the first call; later calls only allocate from it.
sound* new_sound() {
    static zubclass* const c = [] {
        zubclass* const made = class_new("sound", nullptr, nullptr, sizeof(sound), nullptr, 0);
        for (const auto& [name, offset] :
             {std::pair("started", offsetof(sound, started)), {"muted", offsetof(sound, muted)}})
            class_addattr(made,
                          attr_offset_new(name, "long"_sym, 0, nullptr, nullptr, (long)offset));
        for (const char* const name : {"audiopower", "audiomute"})
            class_addcommand(made, (method)hear, (method)always, nullptr, name);
        class_register("nobox"_sym, made);
        return made;
    }();
    return (sound*)object_alloc(c);
}

} // namespace

using AudioCommands = ViewTest;

// The view shows the inner patcher, while the sound is stored with the outer one. So each command
// has to find its way up from the window's patcher to the whole document.
TEST_F(AudioCommands, GoToTheSoundOfTheWholeDocument) {
    start_objects();
    read_interface();
    _jpatcher* const patcher = new_patcher(R"({"boxes": [{"box": {"zubclass": "newobj", "id": "p",
        "text": "p inner", "patching_rect": [20, 20, 60, 22], "patcher": {"boxes": []}}}]})");
    _patcherview* const view =
        show((_jpatcher*)jbox_get_object(jpatcher_getboxfromid(patcher, "p"_sym)));
    const auto state = [=] { // with "*" where a menu has a tick
        std::string all;
        for (symbol* const name : {"audiopower"_sym, "audiomute"_sym}) {
            // Asked before the tick is read. The tick starts at -1, so if nobody sets it a "*"
            // appears and the comparison fails.
            const long can = object_commandenabled(view, name);
            long ticked = -1;
            jmenu_command_getstate(name, &ticked);
            all += std::to_string(can) + (ticked ? "* " : " ");
        }
        return all;
    };
    // Sends the command twice, with room for a result and without, so what was told comes out
    // doubled and neither form may fail. The exchange empties the record for the next call. The
    // answer is 1 even where there is no sound to tell.
    const auto run = [=](symbol* name, const std::vector<atom>& atoms) {
        atom result = long_atom(-1);
        object_handlecommand(view, name, (long)atoms.size(), (atom*)atoms.data(), &result);
        EXPECT_EQ(atom_getlong(&result), 1) << name->name; // it was understood
        object_handlecommand(view, name, (long)atoms.size(), (atom*)atoms.data(), nullptr);
        return std::exchange(s_told, {});
    };
    // Without a sound both commands are known but not offered, not ticked, and tell nobody.
    EXPECT_EQ(state(), "0 0 ");
    for (symbol* const name : {"audiopower"_sym, "audiomute"_sym})
        EXPECT_EQ(run(name, {}), "");

    sound* const made = new_sound();
    object_obex_store(patcher, "##mixerpatcherowner##"_sym, made);
    // "power" is what audiopower tells when it comes without a value: the opposite of started,
    // whatever muted is. A started sound gets 0, a stopped one gets 1.
    const struct {
        long started, muted;
        const char *state, *power;
    } cases[] = {{0, 0, "1 1 ", "l1"}, {1, 0, "1* 1 ", "l0"}, {0, 1, "1 1* ", "l1"}};
    for (const auto& c : cases) {
        made->started = c.started;
        made->muted = c.muted;
        EXPECT_EQ(state(), c.state);
        const auto twice = [](const std::string& each) { return each + ", " + each; };
        EXPECT_EQ(run("audiopower"_sym, {}), twice(std::string("audiopower ") + c.power));
        // A given value is handed on as it is, even if it is the state that the sound already has.
        for (const long on : {0, 1}) {
            const std::string value = "l" + std::to_string(on);
            EXPECT_EQ(run("audiopower"_sym, {long_atom(on)}), twice("audiopower " + value));
            EXPECT_EQ(run("audiomute"_sym, {long_atom(on)}), twice("audiomute " + value));
        }
        // Unlike audiopower, audiomute without a value passes none on, so only the name and the
        // blank after it are noted.
        EXPECT_EQ(run("audiomute"_sym, {}), twice("audiomute "));
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

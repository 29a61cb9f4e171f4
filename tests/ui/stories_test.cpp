// What the windows beside patchers do with the mouse, the keys and commands, and what else happens
// meanwhile: see tests/view/support/viewstories.h. Here these are words, too:
//
//     zub zubwindow              a message to the program's own object
//     post 1 a some words        to the console, from this box: 1 is an error, 2 a warning
//     value one {"a": 1}         the dictionary of that name
//     page freeze                a command of the sidebar's page; which it can do is compared
//     device                     the patcher is that of a device in a host, which has banks
//     banks addbank              a command of their window
//     wander 7 40                only before the story is stored: 40 steps by chance, which then
//                                stand in place of this line
#include "kernel/object/symbol_literal.h"
#include "parameters/hub.h"
#include "parameters/parameters.h"
#include "tests/externals/support/externals.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/objects.h"
#include "tests/support/storedcases.h"
#include "tests/ui/support/fixedday.h"
#include "tests/ui/support/hand.h"
#include "tests/ui/support/interface.h"
#include "tests/ui/support/wanderer.h"
#include "ui/console/zubwindow.h"
#include "ui/console/zubwindowcontroller.h"
#include "ui/inspector/inspectorcontroller_record.h"
#include "view/frame/PatcherFrameComponent.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictobj.h"
#include "zub/menu.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/typedmess.h"

#include <filesystem>
#include <map>
#include <sstream>

namespace fs = std::filesystem;

namespace {

const fs::path s_folder = "tests/ui/stories";

const char* const s_pagecommands[] = {
    "undo", "redo", "cut", "copy", "paste", "clr", "selectall",
    // the inspector's
    "addattr", "removeattr", "attr_reveal", "freeze", "unfreeze", "showattrs", "showheader",
    "copyattribute", "makeselectedattr", "sidebarpatcherinspector", "revert", "setdefault",
    "setnameddefault", "setfrozen",
    // the console's
    "zubclearall", "showonlyerrors", "now", "addsearchrow", "reveal", "sidebarpatcherzubwindow"};

class InterfaceStories : public Wanderer,
                         public TestFolder,
                         public testing::WithParamInterface<std::string> {
protected:
    bool act_otherwise(const std::string& verb, const std::string& rest) override {
        std::istringstream words(rest);
        if (verb == "zub") {
            std::vector<atom> atoms = atoms_from_text(rest);
            object_method_typed("zub"_sym->thing, atom_getsym(atoms.data()), (long)atoms.size() - 1,
                                atoms.data() + 1, nullptr);
        } else if (verb == "post") {
            long kind = 0;
            std::string box, text;
            words >> kind >> box;
            std::getline(words >> std::ws, text);
            object_poststring(jpatcher_getboxfromid(p, gensym(box.c_str())), kind, 7, text.data());
        } else if (verb == "value") {
            std::string name, text;
            words >> name;
            std::getline(words, text);
            symbol* key = gensym(name.c_str());
            dictobj_register(parse(text.c_str()), &key);
        } else if (verb == "device") {
            static zubclass* const c =
                class_new("rondoowner", nullptr, nullptr, sizeof(object), nullptr, 0);
            static object* const device = (object*)object_alloc(c); // outlives all patchers
            object_obex_storeflags(p, "##plugdevice##"_sym, device, KFLAG_REF);
        } else if (verb == "banks") {
            const auto* const hub = (param_hub*)parameter_get_hub_for_patcher(p, 0);
            atom answer;
            if (hub && hub->data->bankswindow)
                object_method_typed(hub->data->bankswindow, gensym(rest.c_str()), 0, nullptr,
                                    &answer);
            sysmenu_update(); // as after each command, or it depends on when the window gets active
        } else if (verb == "page") {
            atom answer;
            method command;
            object* const owner = page();
            if (owner && !object_getcommand(owner, gensym(rest.c_str()), &command))
                object_method_typed(owner, gensym(rest.c_str()), 0, nullptr, &answer);
        } else {
            return Wanderer::act_otherwise(verb, rest);
        }
        return true;
    }
    object* page() const { // who answers for it
        const _patcherview* const shown = view->frame->getSidebarPage();
        return shown ? (object*)shown->owner : nullptr;
    }
    void add_state(flatrecord& all) const override {
        object* const owner = page();
        for (const char* const each : s_pagecommands) {
            method command;
            long on = 0;
            if (!owner || object_getcommand(owner, gensym(each), &command))
                continue;
            const bool can = object_commandenabled(owner, gensym(each)) != 0;
            jmenu_command_getstate(gensym(each), &on);
            all[std::string("page-can ") + each] = can ? "1" : "";
            all[std::string("page-ticks ") + each] = on ? "1" : "";
        }
    }
    bool tells(const std::string& line) const override { // as often as the mouse likes
        return !line.starts_with("boxmouse");
    }
    std::vector<std::string> own_steps() const override {
        std::vector<std::string> all{"post 0 a one",
                                     "post 1 a is two",
                                     "post 2 b three words here",
                                     "post 2 c one",
                                     "do sidebarconsole",
                                     "do dialog",
                                     "watch SidebarComponent",
                                     "watch PatcherComponent",
                                     "set locked 1",
                                     "set locked 0",
                                     "set presentation 1",
                                     "set presentation 0",
                                     "value one {\"a\": 5, \"more\": {\"b\": [1, 2]}}",
                                     "value two {\"x\": \"y\"}"};
        const std::map<std::string, std::vector<std::string>> told{
            {"dict.view", {"dictionary one", "dictionary two", "dictionary none"}},
            {"jdatatest",
             {"bang", "addrow", "addcolumn six Six 80", "deletecolumn one", "setcolumnwidth two 30",
              "setscroll 1. 1.", "setscroll 0. 0.5"}},
            {"fcb",
             {"bang", "setcell 1 2 7", "addrow", "addcolumn", "deleterow 1", "deletecolumn 1",
              "list 2 3"}},
            {"markup",
             {"set a <b>bold</b> word", "append and <i>more</i>", "prepend first", "bang",
              "append <a href=x>there</a>"}},
            {"codebox", {"seterror 1 1 wrong", "clearerrors", "highlight_range 2 6"}},
            {"slider", {"int 5", "bang"}},
            {"number", {"int 7", "bang"}},
            {"message", {"bang"}},
            {"colorselector", {"0.2 0.4 0.6 1", "1 0 0 0.5"}},
            {"colorwell", {"set 0.2 0.4 0.6 1", "showpopup"}},
        };
        for (const char* const each : s_pagecommands)
            all.push_back(std::string("page ") + each);
        for (void* box = jpatcher_get_firstobject(p); box; box = jbox_get_nextobject(box))
            if (const auto own = told.find(object_classname(box)->name); own != told.end())
                for (int twice = 0; twice < 2; ++twice)
                    for (const std::string& each : own->second)
                        all.push_back("tell " + std::string(jbox_get_id(box)->name) + " " + each);
        return all;
    }
};

} // namespace

TEST_P(InterfaceStories, EndAsTheyDid) {
    // For the process in which it runs: only the fonts that the project installs.
    setenv("FONTCONFIG_FILE", (fs::current_path() / "tests/painted/fonts.conf").c_str(), 1);
    if (!runs_on_fixedday())
        return;
    setenv("PAINTED", folder.c_str(), 1); // has another name each time
    read_interface();
    load_externals();
    inspector_definepreferences();
    console_definepreferences();
    tell((s_folder / (GetParam() + ".txt")).string());
}

INSTANTIATE_TEST_SUITE_P(, InterfaceStories, testing::ValuesIn(stored_cases(s_folder)),
                         [](const auto& each) { return each.param; });

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

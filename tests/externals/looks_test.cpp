// How the faces of plug-ins look: what of their drawing becomes different with each attribute, each
// message and under the mouse, wide and tall. Below the name of a class stands how it is drawn at
// first; "-" went, "+" came.
#include "kernel/object/symbol_literal.h"
#include "tests/externals/support/externals.h"
#include "tests/painted/components.h"
#include "tests/support/atoms.h"
#include "tests/support/objects.h"
#include "tests/support/stored.h"
#include "tests/ui/support/interface.h"
#include "tests/view/support/view.h"
#include "zub/atom.h"
#include "zub/atomtext.h"
#include "zub/attr.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/qelem.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <filesystem>
#include <set>

namespace {

// Runs a test per class of plug-in: makes a box of it, draws it, then acts on it and writes down
// which lines of the drawing changed. open() puts the first drawing into `last`. After a step,
// report() compares the present drawing with it, adds the difference to `result` and moves `last`
// on, so an entry tells the change since the step before, not since the start. values_for() picks
// what try_attributes() sets. At the end `result` is checked against the text stored for the
// class, so the order of the steps is part of what is stored.
struct Face {
    const char* name;
    const char* record;                // beyond its place
    std::vector<const char*> messages; // after each other
};

// The messages go to the same box in turn and their effects add up: toggle gets "1" and then "0",
// and the second entry shows the way back. A message that changes nothing in the drawing leaves no
// entry.
const Face s_faces[] = {
    {"attrui", R"("attr": "bgcolor")", {"attr fontsize", "attr hidden", "attr nothing"}},
    {"button", "", {"bang"}},
    {"comment", R"("text": "Some words")", {"set", "set Others"}},
    {"filldemo", "", {}},
    {"flonum", "", {"2.5", "-100.25", "0."}},
    {"fpic", "", {}},
    {"message", R"("text": "1 2")", {"set 5", "append 7", "bang"}},
    {"number", "", {"5", "-100", "0"}},
    {"panel", "", {}},
    {"radiogroup", "", {"1", "2", "0"}},
    {"rondo.button", "", {"1", "0"}},
    {"rondo.line", "", {}},
    {"rslider", "", {"10 20", "0 127", "127 0"}},
    {"slider", "", {"20", "127", "0"}},
    {"sw2", "", {"0.2 0.4 0.6 0.8"}},
    {"sw3", "", {"0.2 0.4 0.6 0.8"}},
    {"sw4", "", {"0.2 0.4 0.6 0.8"}},
    {"sw5", "", {"0.2 0.4 0.6 0.8"}},
    {"tab", R"("tabs": ["one", "two", "three"])", {"1", "2", "0"}},
    {"textbutton", R"("text": "Go")", {"1", "bang", "0"}},
    {"toggle", "", {"1", "0"}},
    {"umenu", R"("items": ["one", ",", "two", ",", "three"])", {"1", "2", "0"}},
};

// Googletest makes a new fixture for each face, so `result` begins empty there and then gathers
// both shapes of the box.
class Looks : public ViewTest, public testing::WithParamInterface<Face> {
protected:
    // The variable must be set before ViewTest::SetUp(), as fontconfig reads it when it starts.
    // The path begins at the current directory, so the tests have to run from the root of the
    // project.
    void SetUp() override {
        // For the process in which it runs: only the fonts that the project installs.
        setenv("FONTCONFIG_FILE",
               (std::filesystem::current_path() / "tests/painted/fonts.conf").c_str(), 1);
        ViewTest::SetUp();
        start_objects();
        load_external(GetParam().name);
        load_theme("default.zubtheme");
    }

    void open(int width, int height) {
        const Face& face = GetParam();
        p = new_patcher();
        // The record goes into the braces after the rectangle, so it must be pairs of key and
        // value without braces. An empty one adds no comma, which would break the JSON.
        const std::string more = *face.record ? ", " + std::string(face.record) : "";
        box = new_box(p, face.name,
                      (R"({"id": "a", "patching_rect": [0, 0, )" + std::to_string(width) + ", " +
                       std::to_string(height) + "]" + more + "}")
                          .c_str());
        ASSERT_TRUE(box);
        view = show(p, 200, 200);
        patcherview_set_locked(view, 1);
        settle();
        last = look();
    }
    // What a clock queues is done in the same round, but what the queue gives back to the
    // scheduler waits for the next, hence several rounds. Their number is fixed, so a box that
    // keeps itself busy can't hold up the test.
    void settle() {
        for (int i = 0; i < 3; ++i) {
            sched_dequeue();
            sysqelem_dequeue();
        }
    }
    std::string look() const { return drawing_of(view->canvas->getContentComponent()); }

    void report(const std::string& what) {
        settle();
        const std::string now = look();
        const std::string difference = changes(last, now);
        // Moved on even if nothing differs, and before the early return, so that the next step is
        // measured from here.
        last = now;
        if (difference.empty())
            return;
        result += "  " + what + "\n";
        // Unchanged lines around a difference are left out. The sign and the blank after it stay
        // and the indentation behind them goes: "-     fill" becomes "- fill". A changed line
        // needs something other than blanks after its second character, as substr() throws
        // otherwise.
        for (const std::string& line : lines_of(difference))
            if (line[0] == '-' || line[0] == '+')
                result +=
                    "    " + line.substr(0, 2) + line.substr(line.find_first_not_of(' ', 2)) + "\n";
    }

    // The style decides first and the type of the present value only afterwards: an on/off
    // attribute holds a long too, but gets 0 and 1 and not 7.
    static std::vector<std::string> values_for(void* attribute, const std::vector<atom>& now) {
        const std::string style = describe(attribute, "style");
        if (style == "sonoff")
            return {"0", "1"};
        if (style == "srgba")
            return {"0.1 0.2 0.3 0.4"};
        // An attribute with three names gets "0", "1", "2" if it stores the index, or the three
        // names themselves if it stores the symbol.
        if (style == "senumindex" || style == "senum") {
            long count = 0;
            atom* names = nullptr;
            object_attr_getvalueof(attribute, "enumvals"_sym, &count, &names);
            std::vector<std::string> all;
            for (long i = 0; i < count; ++i)
                all.push_back(style == "senum" ? atom_getsym(names + i)->name : std::to_string(i));
            sysmem_freeptr(names);
            return all;
        }
        if (now.size() == 1 && now[0].type == ATYPE_LONG)
            return {"0", "1", "7"};
        if (now.size() == 1 && now[0].type == ATYPE_FLOAT)
            return {"0.", "2.5"};
        if (now.size() == 1 && now[0].type == ATYPE_SYM)
            return {"foo"};
        // Empty values and lists without a known style are not tried.
        return {};
    }

    void try_attributes() {
        static const std::set<std::string> elsewhere{"hidden", "varname", "id", "presentation"};
        long count = 0;
        symbol** names = nullptr;
        object_attr_getnames(box, &count, &names);
        // Sorting keeps the stored text the same when a class adds its attributes in another
        // order.
        const std::set<std::string> all = [&] { // whatever order they have
            std::set<std::string> sorted;
            for (long i = 0; i < count; ++i)
                sorted.insert(names[i]->name);
            return sorted;
        }();
        sysmem_freeptr(names);
        for (const std::string& name : all) {
            symbol* const key = gensym(name.c_str());
            void* const attribute = object_attr_get(box, key);
            if (elsewhere.contains(name) || name.find("rect") != name.npos ||
                name.find("parameter") != name.npos || !attribute)
                continue;
            long size = 0;
            atom* atoms = nullptr;
            object_attr_getvalueof(box, key, &size, &atoms);
            // A copy, because the atoms are freed at once and the old value is needed again after
            // the trials.
            std::vector<atom> before(atoms, atoms + size);
            sysmem_freeptr(atoms);
            // The old value doesn't come back between two trials: with 0 and 1, the entry for 1
            // shows what differs from 0.
            for (const std::string& each : values_for(attribute, before)) {
                std::vector<atom> value = atoms_from_text(each);
                object_attr_setvalueof(box, key, (long)value.size(), value.data());
                report("@" + name + " " + each);
            }
            object_attr_setvalueof(box, key, size, before.data());
            settle();
            // Putting the old value back is no step of its own. Taking the drawing anew keeps it
            // out of the entry for the next attribute.
            last = look();
        }
    }

    _jpatcher* p = nullptr;
    _jbox* box = nullptr;
    _patcherview* view = nullptr;
    std::string last, result;
};

} // namespace

TEST_P(Looks, AreAsStored) {
    const Face& face = GetParam();
    for (const auto& [width, height] : {std::pair(100, 24), {24, 100}}) {
        open(width, height);
        // The whole drawing stands once below each size; what follows are differences.
        result += std::to_string(width) + " " + std::to_string(height) + "\n" + last;
        for (const char* const each : face.messages) {
            send_text(jbox_get_object(box), 0, each);
            report(each);
        }
        // True for 100 by 24 only, so the attributes are tried in one shape. The box then still
        // has the state that the last message left.
        if (width > height)
            try_attributes();
        // For the wide box this is a press at 25, 6 and a drag to 75, 18, both inside it.
        press(view, width / 4., height / 4.);
        report("pressed");
        drag(view, width * 0.75, height * 0.75);
        report("dragged");
        release(view, width * 0.75, height * 0.75);
        report("released");
        object_free(p);
    }
    expect_stored("tests/externals/looks/" + std::string(face.name) + ".txt", result);
}

// Googletest allows no dots in the names of tests, so rondo.button becomes rondobutton. The stored
// file keeps the dot.
INSTANTIATE_TEST_SUITE_P(, Looks, testing::ValuesIn(s_faces), [](const auto& each) {
    std::string name = each.param.name;
    std::erase(name, '.');
    return name;
});

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

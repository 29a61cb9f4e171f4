// The attributes of every class that is there: the built-in ones, those with a face, and plug-ins.
#include "files/userfolders/dialogfolders.h"
#include "kernel/attributes/attributes.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/check.h"
#include "patcher/inspecting/attributequeries.h"
#include "tests/externals/support/externals.h"
#include "tests/painted/components.h"
#include "tests/support/objects.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/offscreenwindow.h"
#include "tests/view/support/view.h"
#include "ui/inspector/jinspector.h"
#include "ui/tables/jdataview.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/clock.h"
#include "zub/dictionary.h"
#include "zub/itm.h"
#include "zub/jpatcher.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/objectlist.h"
#include "zub/path.h"
#include "zub/qelem.h"
#include "zub/sysmem.h"
#include "zub/systhread.h"
#include "zub/typedmess.h"

#include <climits>
#include <cmath>
#include <cstring>
#include <filesystem>
#include <map>
#include <set>

namespace {

// Holds what the three tests share. each_box() builds a box per class and hands it to a visitor;
// walk() runs the checks, which report through EXPECT, so one bad attribute doesn't end the run.
class EveryAttribute : public ViewTest {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        start_objects();
        path_init();
        itm_initclass();
    }

    // Takes over an array that a kernel call has allocated: the pointers are copied and the array
    // is freed at once, so callers have nothing to release. The symbols themselves aren't freed.
    static std::vector<symbol*> taken(long count, symbol** names) {
        std::vector<symbol*> all(names, names + count);
        sysmem_freeptr(names);
        return all;
    }

    static std::vector<symbol*> attributes(void* x) {
        long count = 0;
        symbol** names = nullptr;
        object_attr_getnames(x, &count, &names);
        return taken(count, names);
    }

    // Lists the classes worth building. Aliases and classes without a constructor function are
    // left out. Plug-ins are listed once they are loaded, so each_box() loads them before it calls
    // this.
    static std::vector<symbol*> classes() {
        long count = 0;
        symbol** names = nullptr;
        class_namespace_getclassnames("box"_sym, &count, &names);
        std::vector<symbol*> all;
        for (symbol* name : taken(count, names))
            if (const zubclass* const c = class_getifloaded("box"_sym, name);
                !(c->flags & CLASS_FLAG_ALIAS) && c->constructor && c->constructor->function &&
                name != "inspector"_sym &&      // it is nothing without objects to inspect
                name != "calendarstream"_sym && // it is nothing without the calendar around it
                name != "coremidi"_sym)         // a driver, which the MIDI system makes
                all.push_back(name);
        return all;
    }

    // The program's own windows consist of these; no inspector shows them.
    static bool is_inside(void* x) {
        static const std::set<std::string> names = {
            "clickscreen", "closebutton", "colorwell", "jpatchline", "lessondescui", "obc",
            "patcherview", "rectbar",     "refbar",    "svgcolor",   "tourbutton",   "tourmask"};
        return names.count(object_classname(x)->name);
    }

    static bool is_visible(void* x, symbol* name) {
        return !is_inside(x) && object_attr_inspectable(x, name);
    }

    // What is hidden may have no value, such as the settings of a parameter that is none.
    static void reads(void* x, symbol* name) {
        if (!object_attr_usercanget(x, name))
            return;
        long count = 0;
        atom* atoms = nullptr;
        // A result other than 0 means that there is no value. Hidden attributes may answer so, but
        // even then count must be 0 and the pointer null.
        if (object_attr_getvalueof(x, name, &count, &atoms)) {
            EXPECT_FALSE(is_visible(x, name)) << "can't be read";
            EXPECT_FALSE(count || atoms) << "a value without success";
        }
        // An empty value may come without an array, but a count above 0 needs one. EXPECT goes on
        // after a failure, so the loop tests atoms again.
        EXPECT_TRUE(count >= 0 && (!count || atoms));
        for (long i = 0; atoms && i < count; ++i)
            EXPECT_TRUE(atoms[i].type != ATYPE_SYM || atoms[i].value.as_sym);
        sysmem_freeptr(atoms);
    }

    static void is_described(void* x, symbol* name) {
        if (!is_visible(x, name))
            return;
        for (symbol* const what : {"label"_sym, "category"_sym}) {
            const symbol* const text = object_attr_attr_getsym(x, name, what);
            EXPECT_TRUE(text && *text->name) << "no " << what->name;
        }
    }

    static void bears_anything(void* x, symbol* name) {
        if (!object_attr_usercanset(x, name))
            return;
        // Three types, some at the ends of their ranges. 1e300 fits neither a float nor a long,
        // NAN compares equal to nothing and LONG_MIN has no positive counterpart, so careless
        // conversions and clamps show up.
        atom wrong[8];
        atom_setsym(wrong, "foo"_sym);
        atom_setfloat(wrong + 1, NAN);
        atom_setlong(wrong + 2, LONG_MIN);
        atom_setsym(wrong + 3, ps_);
        atom_setfloat(wrong + 4, -1e300);
        atom_setlong(wrong + 5, LONG_MAX);
        atom_setfloat(wrong + 6, 1e300);
        atom_setlong(wrong + 7, -1);
        // Results of setting aren't checked, since an attribute may refuse what it gets. It gets
        // no atoms, then one at a time, then eight together, which is more than a rectangle of
        // four numbers holds.
        object_attr_setvalueof(x, name, 0, nullptr);
        for (atom& each : wrong)
            object_attr_setvalueof(x, name, 1, &each);
        object_attr_setvalueof(x, name, (long)std::size(wrong), wrong);
        reads(x, name);
    }

    // Every setting that a user may see has its row, with a label and a cell.
    static void is_inspected(_jpatcher* around, _jbox* box) {
        _dictionary* const d = dictionary_new();
        dictionary_appendsym(d, "zubclass"_sym, "inspector"_sym);
        dictionary_appendobject(d, "inspectees"_sym, objectlist_new(1, (void**)&box));
        auto* const x = (jinspector*)newobject_fromdictionary(around, d);
        object_free(d);
        // The loop below expects a row for each inspectable attribute, so the view mustn't be
        // narrowed to some of them.
        jinspector_selectview(x, VIEW_ALL);
        for (symbol* const name : attributes(box)) {
            const auto found = x->parts->rows.find(name);
            // Holds in both directions: an inspectable attribute needs a row, and a hidden one
            // mustn't have one. A row marked objectlevel counts as none. The != 0 makes both sides
            // bools.
            EXPECT_EQ(found != x->parts->rows.end() && !found->second->objectlevel,
                      object_attr_inspectable(box, name) != 0)
                << name->name;
        }
        for (const auto& [name, row] : x->parts->rows) {
            char text[2048] = "";
            jdataview_getcelltext(x->table, "name"_sym, row, text, sizeof text);
            EXPECT_TRUE(*text) << name->name;
            jdataview_getcelltext(x->table, "value"_sym, row, text, sizeof text);
        }
        object_free(x);
    }

    // Runs one check over all attributes before the next check starts. bears_anything() overwrites
    // values, so it comes last; with the loops the other way round, the second attribute would be
    // read after the first had been spoilt.
    static void walk(void* x) {
        for (auto* const check : {reads, is_described, bears_anything})
            for (symbol* const name : attributes(x)) {
                SCOPED_TRACE(std::string(object_classname(x)->name) + " @" + name->name);
                check(x, name);
            }
    }

    // A box of each class in a patcher that is shown, one after the other.
    template <class Visit> void each_box(_jpatcher* p, Visit visit) {
        // Has to come before classes() is asked, or the plug-ins would be missing from its list.
        for (const auto& each : std::filesystem::directory_iterator("externals"))
            if (each.is_directory())
                load_external(each.path().filename());
        // Those that need arguments.
        const std::map<std::string, const char*> arguments = {
            {"expr", " $i1"}, {"if", " $i1 then 1"}, {"send", " verse"}, {"value", " verse"}};
        const std::vector<symbol*> all = classes();
        // Keeps the tests from passing on a list that is almost empty.
        EXPECT_GT(all.size(), 90u);
        for (symbol* const name : all) {
            SCOPED_TRACE(name->name);
            const zubclass* const c = class_getifloaded("box"_sym, name);
            // A class with this flag is a box itself and is made by its name. Others go into a
            // newobj box whose text names them.
            const bool isbox = c->flags & CLASS_FLAG_NEWDICTIONARY;
            const auto found = arguments.find(name->name);
            const std::string text =
                name->name + std::string(found == arguments.end() ? "" : found->second);
            _jbox* const box =
                isbox ? new_box(p, name->name, R"({"patching_rect": [10, 10, 50, 20]})")
                      : new_box(p, "newobj", (R"({"text": ")" + text + "\"}").c_str());
            // A newobj box can exist although its object couldn't be made; it is then bogus. The
            // loop notes this and goes on.
            if (!box || (!isbox && jbox_get_bogus(box))) {
                ADD_FAILURE() << "can't be made";
                continue;
            }
            // For a box class both arguments are the same pointer. The visitor has to free the
            // box, as this loop doesn't, and one box should be gone before the next comes.
            visit(box, isbox ? box : jbox_get_object(box));
        }
    }

    // Owns a copy of the atoms, so it outlasts the array that they were read from.
    struct Value {
        symbol* name;
        std::vector<atom> atoms;
    };

    // Others than now, of what clocks may set: neither what is in a patcher nor which of its boxes
    // are parameters.
    static std::vector<Value> other_values(void* x) {
        std::vector<Value> all;
        for (symbol* const name : attributes(x)) {
            long count = 0;
            atom* atoms = nullptr;
            if (name != "patcherdictionary"_sym && !strstr(name->name, "parameter_") &&
                object_attr_usercanset(x, name) && !object_attr_getvalueof(x, name, &count, &atoms))
                all.push_back({name, {atoms, atoms + count}});
            sysmem_freeptr(atoms);
        }
        // Count and types stay, the contents change: 0 becomes 1, 5 becomes 0, 0.25 becomes 0.75
        // and a symbol becomes foo. Atoms of other types are kept as they are.
        for (Value& each : all)
            for (atom& a : each.atoms)
                if (a.type == ATYPE_LONG)
                    atom_setlong(&a, !atom_getlong(&a));
                else if (a.type == ATYPE_FLOAT)
                    atom_setfloat(&a, atom_getfloat(&a) + 0.5);
                else if (a.type == ATYPE_SYM)
                    atom_setsym(&a, "foo"_sym);
        return all;
    }

    // Every message that a patcher can send, with arguments that it may have.
    static void send_all(void* x) {
        atom atoms[4];
        atom_setsym(atoms, "foo"_sym);
        atom_setlong(atoms + 1, 1);
        atom_setfloat(atoms + 2, 0.5);
        atom_setsym(atoms + 3, "bar"_sym);
        const auto* const c = (zubclass*)object_class(x);
        // Leaves out the first and the last entry of the table. Each message that remains is sent
        // without arguments, with a list that begins with a symbol and with one that begins with a
        // number.
        for (long i = 1; i < c->entry_count - 1; ++i) {
            const messlist& m = c->messages[i];
            if (!m.selector || m.types[0] == ATYPE_CANT || m.selector == "pop"_sym)
                continue; // "pop" ends a patcher in an old text file
            object_method_typed(x, m.selector, 0, nullptr, nullptr);
            object_method_typed(x, m.selector, 4, atoms, nullptr);
            object_method_typed(x, m.selector, 3, atoms + 1, nullptr);
        }
    }
};

} // namespace

TEST_F(EveryAttribute, AnswersBearsWrongTypesAndIsDescribed) {
    if (!runs_on_display())
        return;
    _jpatcher* const p = new_patcher();
    _patcherview* const view = show(p);
    // The inspector comes before walk(), which leaves odd values behind. Checking the patcher
    // after each box is freed ties a failure to the class that the trace names.
    each_box(p, [=](_jbox* box, void* x) {
        is_inspected(p, box);
        walk(x);
        object_free(box);
        EXPECT_EQ(patcher_check(p), "");
    });
    _jbox* const from = new_box(p, "viewbox", "{}");
    walk(connect(from, 0, new_box(p, "viewbox", "{}"), 0));
    walk(view);
    walk(p);
    // Drops what was posted, since complaints about wrong values are expected here.
    posted();
}

// What changes the look of a box asks for a repaint.
TEST_F(EveryAttribute, IsSeenAtOnce) {
    if (!runs_on_display())
        return;
    _jpatcher* const p = new_patcher();
    _patcherview* const view = show(p, 200, 120);
    OffscreenWindow window(view);
    const auto settle = [] {
        for (int i = 0; i < 3; ++i) { // what is put off may put off more
            sched_dequeue();
            sysqelem_dequeue();
            handle_messages(1);
        }
    };
    each_box(p, [&](_jbox* box, void* x) {
        // Building the box may ask for repaints as well. They are taken away here so that they
        // don't count for the first attribute.
        settle();
        window.take_repaints();
        std::string before = drawing_of(*view->canvas);
        for (const Value& each : other_values(x)) {
            object_attr_setvalueof(x, each.name, (long)each.atoms.size(), (atom*)each.atoms.data());
            const auto asked = [&] {
                settle();
                return window.take_repaints();
            };
            const bool soon = asked();
            const std::string now = drawing_of(*view->canvas);
            // Enough is a repaint asked for at once or an unchanged picture; the wait for a late
            // repaint starts only if both are missing. Changes add up, so each picture is compared
            // with the one just before it.
            EXPECT_TRUE(soon || now == before || wait_until(asked)) << each.name->name;
            before = now;
        }
        object_free(box);
    });
    posted();
}

// In overdrive, clocks send from the timer thread while the main thread does something else.
TEST_F(EveryAttribute, IsSetByTheSchedulersThreadAsAllMessagesAre) {
    if (!runs_on_display())
        return;
    g_zub_testing_dialogsuppress = 1;
    _jpatcher* const p = new_patcher();
    show(p);
    each_box(p, [=](_jbox* box, void* x) {
        // The values are gathered in the capture, on the calling thread, before the work is handed
        // over. The box is freed after elsewhere() returns, so the work has to be finished by
        // then.
        elsewhere([=, values = other_values(x)] {
            // Held from the first value to the last message, as it would be while a clock runs.
            critical_region* const clocks = scheduler_get_timer_critical(nullptr);
            critical_enter(clocks);
            for (const Value& each : values)
                object_attr_setvalueof(x, each.name, (long)each.atoms.size(),
                                       (atom*)each.atoms.data());
            send_all(x);
            critical_exit(clocks);
        });
        object_free(box); // and what it put off
    });
    g_zub_testing_dialogsuppress = 0;
    posted();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

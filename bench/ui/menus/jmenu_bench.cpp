// Refreshing all menus before one opens: 2,000 items, whose receiver tells for each whether it is
// enabled, against as many virtual calls.
#include "bench/support/yardstick.h"
#include "bench/ui/support/framework.h"
#include "kernel/object/symbol_literal.h"
#include "tests/support/start_kernel.h"
#include "ui/menus/jmenu.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/object.h"

#include <juce_gui_basics/juce_gui_basics.h>

#include <memory>
#include <string>
#include <vector>

constexpr int item_count = 2000, per_menu = 50;

namespace {

struct commandowner {
    object ob;

    // The answer is bit 6 of the symbol's address: 0x1040 gives 1 and 0x1080 gives 0. It needs no
    // lookup, so asking costs little more than the call that gets here.
    static long enabled(commandowner*, symbol* name) { return ((uintptr_t)name >> 6) & 1; }
    // Registered as "updatecommand" below. It passes the name on to object_commandenabled(), and
    // the functions for the single commands are those given to class_addcommand().
    static long update(commandowner* x, symbol* name, long*) {
        return object_commandenabled(x, name);
    }
    static void run(commandowner*, symbol*, long, atom*, atom*) {}
};

struct Enabler {
    virtual ~Enabler() = default;
    virtual long enabled(symbol* name) const = 0;
};
struct Odd : Enabler {
    long enabled(symbol* name) const override { return ((uintptr_t)name >> 6) & 1; }
};
// Gives the opposite of Odd for the same symbol. With two classes that take turns, the calls in
// ask_directly() don't all go to one function.
struct Even : Enabler {
    long enabled(symbol* name) const override { return !(((uintptr_t)name >> 6) & 1); }
};

} // namespace

namespace {

struct Menus {
    std::vector<t_jmenu*> menus;
    std::vector<symbol*> names;
    std::vector<std::unique_ptr<Enabler>> enablers;
    void* owner;

    // The order matters: the framework and the kernel are started before the first symbol, class
    // or menu is made, and the menus' own setup runs before jmenu_new().
    Menus() {
        start_framework();
        start_kernel();
        jmenu_init();
        zubclass* const c =
            class_new("commandowner", nullptr, nullptr, sizeof(commandowner), nullptr, 0);
        class_addmethod(c, (method)commandowner::update, "updatecommand", ATYPE_CANT, 0);
        for (int i = 0; i < item_count; ++i) {
            symbol* const name = gensym(("command" + std::to_string(i)).c_str());
            class_addcommand(c, (method)commandowner::run, (method)commandowner::enabled, nullptr,
                             name->name);
            names.push_back(name);
            // A menu begins at items 0, 50, 100 and so on up to 1950, which makes 40 menus. As
            // item 0 begins one, menus.back() below is valid from the first pass on.
            if (i % per_menu == 0)
                menus.push_back(jmenu_new(gensym(("menu" + std::to_string(i)).c_str()), "Menu"_sym,
                                          nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, 0,
                                          0, 0, nullptr));
            jmenu_add(menus.back(), jcommand_new(name, name, "owner"_sym, nullptr, nullptr, nullptr,
                                                 nullptr, nullptr, 0, 0, nullptr, nullptr, nullptr,
                                                 nullptr, nullptr, nullptr, 0, nullptr));
            // One enabler is added for each name, so that names[i] and enablers[i] belong
            // together; ask_directly() relies on that.
            if (i % 2)
                enablers.push_back(std::make_unique<Odd>());
            else
                enablers.push_back(std::make_unique<Even>());
        }
        // The class is registered once its method and all 2,000 commands have been added, and then
        // the one owner is made that answers for all menus.
        class_register("nobox"_sym, c);
        owner = object_alloc(c);
    }
};

} // namespace

static const Menus& all_menus() {
    // Made at the first call and never destroyed, so both benchmarks use the same symbols and pay
    // nothing for the setup inside their loops.
    static const auto& menus = *new Menus;
    return menus;
}

static void refresh_menus(benchmark::State& state) {
    const Menus& x = all_menus();
    for (auto _ : state)
        for (t_jmenu* const menu : x.menus)
            jmenu_update(menu, x.owner);
}

static void ask_directly(benchmark::State& state) {
    const Menus& x = all_menus();
    for (auto _ : state) {
        long enabled = 0;
        for (size_t i = 0; i < x.names.size(); ++i)
            enabled += x.enablers[i]->enabled(x.names[i]);
        // The sum is handed over so that the compiler can't drop the calls as unused.
        benchmark::DoNotOptimize(enabled);
    }
}
YARDSTICK("refresh menus with 2,000 items", refresh_menus, "2,000 virtual calls", ask_directly, 15);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

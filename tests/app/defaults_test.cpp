#include "kernel/object/symbol_literal.h"
#include "patcher/defaults.h"
#include "tests/app/support/application.h"
#include "zub/atom.h"
#include "zub/attr.h"

using ObjectDefaults = ApplicationTest;

TEST_F(ObjectDefaults, AreKeptWhenTheUserChangedThem) {
    void* const defaults = defaults_getinstance();
    atom factory;
    for (const char* name : {"color", "size"}) {
        atom_setlong(&factory, 3);
        defaults_class_addattr(defaults, "lamp"_sym,
                               defaults_define("lamp"_sym, gensym(name), nullptr, nullptr, nullptr,
                                               0, nullptr, &factory));
    }
    object_attr_setlong(defaults, "lamp_size"_sym, 5);
    defaults_shutdown();
    const std::string file = read_settings("defaults.zubdefaults");
    EXPECT_NE(file.find("lamp_size"), std::string::npos) << file;
    EXPECT_EQ(file.find("lamp_color"), std::string::npos) << file;

    object_attr_setlong(defaults, "lamp_size"_sym, 3);
    defaults_startup();
    EXPECT_EQ(object_attr_getlong(defaults, "lamp_size"_sym), 5);
    defaults_shutdown();
    EXPECT_EQ(posted(), "");
}

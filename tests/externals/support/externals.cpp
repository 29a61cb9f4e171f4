#include "tests/externals/support/externals.h"

#include <gtest/gtest.h>

#include <dlfcn.h>
#include <set>

void load_external(const std::string& name) {
    static std::set<std::string> loaded;
    if (!loaded.insert(name).second)
        return;
    const std::string file = EXTERNALS_FOLDER "/" + name + ".zbo/Contents/Linux/" + name + ".so";
    void* const code = dlopen(file.c_str(), RTLD_NOW | RTLD_LOCAL);
    ASSERT_TRUE(code) << dlerror();
    ((void (*)(void*))dlsym(code, "ext_main"))(nullptr);
}

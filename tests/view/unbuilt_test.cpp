/*
 * Looks up the names of a list in the running program and expects all to share the address of
 * zub_unbuilt.
 */
#include <gtest/gtest.h>

#include <dlfcn.h>

TEST(UnbuiltFunctions, AreThoseOfTheList) {
    void* const unbuilt = dlsym(RTLD_DEFAULT, "zub_unbuilt");
    ASSERT_TRUE(unbuilt);
    const char* const names[] = {
#define X(function) #function,
#include "graphics/unbuilt_list.h"
    };
    for (const char* name : names)
        EXPECT_EQ(dlsym(RTLD_DEFAULT, name), unbuilt) << name << " is built: take it off the list";
}

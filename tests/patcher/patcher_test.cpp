#include "kernel/object/symbol_literal.h"
#include "patcher/patcher.h"
#include "tests/patcher/support/patcher.h"

using Patcher = PatcherTest;

TEST_F(Patcher, StartsEmptyAndLocked) {
    _jpatcher* p = new_patcher();
    ASSERT_TRUE(p);
    EXPECT_EQ(jpatcher_get_count(p), 0);
    EXPECT_EQ(jpatcher_get_locked(p), 1);
    EXPECT_EQ(jpatcher_get_dirty(p), 0);
}

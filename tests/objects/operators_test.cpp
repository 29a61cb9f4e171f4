/*
 * Checks the arithmetic, comparison, logic and bit objects by what they send in reply. Most of it
 * is a table: a row makes a box, feeds it messages in turn and compares all that was heard as one
 * text. The other tests cover arguments that are refused, and NaN sent through an outlet directly.
 */
#include "tests/support/objects.h"
#include "zub/object.h"

#include <cmath>
#include <limits>

using Operators = ObjectTest;

TEST_F(Operators, Compute) {
    // Ints wrap around, an int divided by 0 stays as it is, and shift counts go by 64: << 64
    // shifts by 0 and << -1 by 63.
    const struct {
        const char* box;
        // Semicolons part the messages, and 1: leads to the second inlet, which stores without
        // answering. So + given 2; 1: 3; 1 answers 2, then 1 + 3 = 4.
        const char* messages;
        const char* heard;
    } cases[] = {
        {"+ 1", "5", "0: int 6"},
        {"+ 1", "2.9", "0: int 3"},
        {"+ 1.5", "2", "0: float 3.5"},
        {"+", "2; 1: 3; 1; bang", "0: int 2, 0: int 4, 0: int 4"},
        {"+ foo", "7", "0: int 7"},
        {"-", "3 4; 10", "0: int -1, 0: int 6"},
        {"* 2", "set 5; bang", "0: int 10"},
        {"+ 1", "9223372036854775807", "0: int -9223372036854775808"},
        {"/ 4.", "10", "0: float 2.5"},
        {"/ 2", "-7", "0: int -3"},
        {"/", "7; 1: 0; 7", "0: int 7, 0: int 7"},
        {"/ 0", "7", "0: int 7"},
        {"/ 0.", "1", "0: float inf"},
        {"/ -1", "-9223372036854775808; 5", "0: int -9223372036854775808, 0: int -5"},
        {"% 2", "-7", "0: int -1"},
        {"% -2", "7", "0: int 1"},
        {"%", "7; 1: 0; 7; 1: 4; 7", "0: int 0, 0: int 0, 0: int 3"},
        {"% 0.", "2.5; 1: 0.; 2.5", "0: float 0.5, 0: float -nan"},
        {"% -1", "-9223372036854775808", "0: int 0"},
        {"> 1.5", "2; 1", "0: int 1, 0: int 0"},
        {">= 2", "2", "0: int 1"},
        {"< 2", "2", "0: int 0"},
        {"<= 2", "2", "0: int 1"},
        {"== 3", "3; 4", "0: int 1, 0: int 0"},
        {"!= 3", "3; 4", "0: int 0, 0: int 1"},
        {"&& 2", "1; 0", "0: int 1, 0: int 0"},
        {"|| 0", "1; 0", "0: int 1, 0: int 0"},
        {"& 6", "3", "0: int 2"},
        {"| 6", "3", "0: int 7"},
        {">> 1", "-8", "0: int -4"},
        {"<< 64", "1", "0: int 1"},
        {"<< -1", "1", "0: int -9223372036854775808"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(answers(c.box, c.messages), c.heard) << c.box << " given " << c.messages;
    EXPECT_EQ(posted(), "");
}

TEST_F(Operators, RefuseFloatsWhereOnlyIntsCount) {
    for (const char* box : {"&& 1.5", "& 1.5", "|| 1.5", "| 1.5", ">> 1.5", "<< 1.5"}) {
        EXPECT_EQ(object_from_text(box), nullptr) << box;
        EXPECT_EQ(posted(), "int only") << box;
    }
}

TEST_F(Operators, CompareWhatIsNoNumber) {
    for (const char* box : {"== 0.", "!= 0."}) {
        Network net(std::string("test: ") + box);
        net.listen("test");
        outlet* cord = outlet_new(nullptr, nullptr);
        outlet_add(cord, net["test"]);
        // NaN equals nothing, so == answers 0 and != answers 1.
        outlet_float(cord, std::numeric_limits<double>::quiet_NaN());
        object_free(cord);
        EXPECT_EQ(heard(), box[0] == '=' ? "test 0: int 0" : "test 0: int 1");
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

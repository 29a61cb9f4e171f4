// Clocks whose time comes from numbers, in each of their modes.
#include "tests/support/objects.h"

#include <cstdlib>

class SettableClocks : public ObjectTest {
protected:
    // How far it gets meanwhile, as its box tells.
    double progress(Network& net, double milliseconds) {
        const double before = time(net);
        for (double i = 0; i < milliseconds; ++i)
            pass_time(1);
        return time(net) - before;
    }

private:
    static double time(Network& net) {
        heard();
        net.send("clock", "bang");
        const std::string told = heard(); // "clock 0: float 5"
        return atof(told.substr(told.rfind(' ')).c_str());
    }
};

TEST_F(SettableClocks, TakeTheirTimeFromNumbers) {
    EXPECT_EQ(answers("setclock base", "100; bang; 25.5; bang; set 7; bang"),
              "0: float 100, 0: float 25.5, 0: float 7");
    EXPECT_EQ(answers("setclock base add", "100; 20; bang; set 7; bang"),
              "0: float 120, 0: float 7");
    EXPECT_EQ(answers("setclock base interp", "reset 40; bang"), "0: float 40");
}

TEST_F(SettableClocks, RunAtTheirOwnSpeed) {
    Network net("clock: setclock base mul 2");
    net.listen("clock");
    EXPECT_NEAR(progress(net, 1000), 500, 5);
    net.send("clock", "10", 1); // updated less often, and as fast
    EXPECT_NEAR(progress(net, 1000), 500, 10);
    net.send("clock", "4");
    EXPECT_NEAR(progress(net, 1000), 250, 10);
    net.send("clock", "0.5");
    EXPECT_NEAR(progress(net, 1000), 2000, 40);
}

// Each number says how far it will have got when the next one comes, if that takes as long.
TEST_F(SettableClocks, GoSmoothlyFromOneNumberToTheNext) {
    Network net("clock: setclock base interp");
    net.listen("clock");
    net.send("clock", "100");
    pass_time(1000);
    net.send("clock", "100");
    EXPECT_NEAR(progress(net, 500), 50, 2);
    EXPECT_NEAR(progress(net, 2000), 49, 2); // and waits there
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

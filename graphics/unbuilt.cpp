struct nothing {
    long whole;
    double fraction; // whatever the caller expects: they come back in different registers
};

extern "C" nothing zub_unbuilt() {
    return {};
}

#define X(function) extern "C" __attribute__((weak, alias("zub_unbuilt"))) nothing function();
#include "graphics/unbuilt_list.h"

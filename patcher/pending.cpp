/*
 * Gives the rows of the pending table weak bodies that hand back their answers, so that patchers
 * link without those subsystems and an ordinary definition wins.
 */
#include "patcher/pending.h"

#include "zub/symbol.h"

// An empty answer leaves a bare `return`, which fits the rows of type void.
#define X(type, function, arguments, answer)                                                       \
    __attribute__((weak)) type function arguments {                                                \
        return answer;                                                                             \
    }
extern "C" {
PENDING_CALLS(X)
__attribute__((weak)) int8_t g_zubapp_disablecrashrecovery = 0;
}
#undef X

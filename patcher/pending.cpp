#include "patcher/pending.h"

#include "zub/symbol.h"

#define X(type, function, arguments, answer)                                                       \
    __attribute__((weak)) type function arguments {                                                \
        return answer;                                                                             \
    }
extern "C" {
PENDING_CALLS(X)
}
#undef X

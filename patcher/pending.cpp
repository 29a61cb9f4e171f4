#include "patcher/pending.h"

#include "kernel/object/symbol_literal.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/hashtab.h"
#include "zub/object.h"

#include <cstddef>
#include <string>

#define X(type, function, arguments, answer)                                                       \
    __attribute__((weak)) type function arguments {                                                \
        return answer;                                                                             \
    }
extern "C" {
PENDING_CALLS(X)
}
#undef X

// Until edits can be undone, a controller counts them only: whoever edits raises its
// "topserialnumber", which makes the patcher dirty.
struct editcounter {
    object ob;
    long topserialnumber;
};

static zubclass* s_editcounter_class;

static void* editcounter_new(void*) {
    return object_alloc(s_editcounter_class);
}

extern "C" {
__attribute__((weak)) void jpatchercontroller_initclass() {
    s_editcounter_class = class_new("jpatchercontroller", (method)editcounter_new, nullptr,
                                    sizeof(editcounter), nullptr, ATYPE_CANT, 0);
    class_addattr(s_editcounter_class,
                  attr_offset_new("topserialnumber", "long"_sym, 0, nullptr, nullptr,
                                  offsetof(editcounter, topserialnumber)));
    class_register("nobox"_sym, s_editcounter_class);
}

__attribute__((weak)) long jpatchercontroller_topserialnumber(void* controller) {
    return ((editcounter*)controller)->topserialnumber;
}
}

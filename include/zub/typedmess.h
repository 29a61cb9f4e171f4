// Messages between objects: finds the function that answers a selector and calls it, either with
// atoms that are checked against the declared argument types, or with plain C arguments.
//
// Any thread. Nothing here locks; methods run on the calling thread.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct _method_object method_object;

// Messages with atoms. Misses and mismatches are reported on the console.
void* typedmess(void* target, symbol* selector, short count, atom* atoms);

// Like typedmess, with a result code. Without a selector the first atom names the message when it
// is a symbol, else all atoms are sent as "list". `result`, which may be null, receives the answer
// of methods that give one (ATYPE_GIMMEBACK) and is cleared otherwise.
int object_method_typed(void* target, symbol* selector, long count, atom* atoms, atom* result);
int object_method_typedfun(void* target, messlist* entry, symbol* selector, long count, atom* atoms,
                           atom* result);

// Messages with C arguments, each one word: use object_method below, which fills up with zeros.
void* object_method_imp(void* target, symbol* selector, void* a1, void* a2, void* a3, void* a4,
                        void* a5, void* a6, void* a7, void* a8);
void* object_super_method_imp(void* target, symbol* selector, void* a1, void* a2, void* a3,
                              void* a4, void* a5, void* a6, void* a7, void* a8);
void* object_this_method_imp(void* target, symbol* selector, void* a1, void* a2, void* a3, void* a4,
                             void* a5, void* a6, void* a7, void* a8);

// The function for a selector. On a miss: method_false (null for objects of classic classes).
method object_getmethod(void* target, symbol* selector);

// The function and the receiver for a call without the dispatcher. On a miss: nullfn.
method object_method_direct_getmethod(void* target, symbol* selector);
void* object_method_direct_getobject(void* target, symbol* selector);

method getfn(void* target, symbol* selector);  // on a miss posts and gives nullfn
method egetfn(void* target, symbol* selector); // on a miss gives nullfn
method zgetfn(void* target, symbol* selector); // on a miss gives null
void* nullfn(void* target, ...);               // returns null

messlist* object_mess(void* target, symbol* selector); // null when nothing answers
method_object* object_getmethod_object(void* target, symbol* selector);

// Values. When *count and *atoms are both non-zero the caller supplies the array, otherwise it is
// allocated for the caller, who frees it with sysmem_freeptr.
int object_getvalueof(void* target, long* count, atom** atoms);
int object_setvalueof(void* target, long count, atom* atoms);
int object_getvalueof_ext(void* target, long* count, atom** atoms, void* extra);
int object_setvalueof_ext(void* target, long count, atom* atoms, void* extra);

#ifdef __cplusplus
}

// object_method(target, selector, ...): up to eight integers, enumerators or pointers, widened to
// whole words, and zeros for those not given. Numbers with a fraction are refused: pass their
// address, or call the method through a pointer of its exact type.
#include <type_traits>

template <class T> inline void* object_method_word(T value) {
    static_assert(!std::is_floating_point_v<T>, "object_method can't pass floating-point values");
    if constexpr (std::is_null_pointer_v<T>)
        return nullptr;
    else if constexpr (std::is_pointer_v<T>)
        return (void*)value;
    else
        return (void*)(intptr_t)value;
}

#define ZUB_METHOD_CALLER(name)                                                                    \
    template <class... Arguments>                                                                  \
    inline void* name(void* target, symbol* selector, Arguments... arguments) {                    \
        static_assert(sizeof...(arguments) <= 8, #name " passes at most eight arguments");         \
        void* words[8] = {object_method_word(arguments)...};                                       \
        return name##_imp(target, selector, words[0], words[1], words[2], words[3], words[4],      \
                          words[5], words[6], words[7]);                                           \
    }
ZUB_METHOD_CALLER(object_method)
ZUB_METHOD_CALLER(object_super_method)
ZUB_METHOD_CALLER(object_this_method)
#undef ZUB_METHOD_CALLER

#else

struct object_method_cannot_pass_floating_point {
    int unused;
};
#define ZUB_METHOD_WORD(value)                                                                     \
    ((void*)(intptr_t)_Generic((value),                                                            \
         float: (struct object_method_cannot_pass_floating_point){0},                              \
         double: (struct object_method_cannot_pass_floating_point){0},                             \
         long double: (struct object_method_cannot_pass_floating_point){0},                        \
         default: (value)))
#define ZUB_METHOD_CALL(call, target, selector, a1, a2, a3, a4, a5, a6, a7, a8, ...)               \
    call((target), (selector), ZUB_METHOD_WORD(a1), ZUB_METHOD_WORD(a2), ZUB_METHOD_WORD(a3),      \
         ZUB_METHOD_WORD(a4), ZUB_METHOD_WORD(a5), ZUB_METHOD_WORD(a6), ZUB_METHOD_WORD(a7),       \
         ZUB_METHOD_WORD(a8))
#define object_method(...)                                                                         \
    ZUB_METHOD_CALL(object_method_imp, __VA_ARGS__, 0, 0, 0, 0, 0, 0, 0, 0, 0)
#define object_super_method(...)                                                                   \
    ZUB_METHOD_CALL(object_super_method_imp, __VA_ARGS__, 0, 0, 0, 0, 0, 0, 0, 0, 0)
#define object_this_method(...)                                                                    \
    ZUB_METHOD_CALL(object_this_method_imp, __VA_ARGS__, 0, 0, 0, 0, 0, 0, 0, 0, 0)

#endif

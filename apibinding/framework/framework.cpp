// What plug-ins may link with: each of the program's functions under its own name, which jumps to
// what the program has handed over for it at start-up.
//
// A bare jump leaves the arguments where they are, whatever their number and types. A function that
// was never handed over answers 0.

#if defined(__x86_64__)
#define ANSWER_ZERO "xor %eax, %eax\n pxor %xmm0, %xmm0\n ret\n"
#define JUMP(slot) "jmp *" slot "(%rip)\n"
#elif defined(__aarch64__)
#define ANSWER_ZERO "mov x0, xzr\n fmov d0, xzr\n ret\n"
#define JUMP(slot) "adrp x16, " slot "\n ldr x16, [x16, :lo12:" slot "]\n br x16\n"
#else
#error "nobody has written how this processor jumps"
#endif

__asm__(".text\n.type unfilled, @function\nunfilled:\n" ANSWER_ZERO);

#define error zub_error // the C library has a function of this name, and plug-ins of these two
#define setup zub_setup
#define alias zub_alias
#define LINK_NAME(name) #name
#define FUNCTION(link_name, slot)                                                                  \
    __asm__(".data\n.balign 8\n" slot ": .quad unfilled\n"                                         \
            ".text\n.balign 16\n.globl " link_name "\n.type " link_name ", @function\n" link_name  \
            ":\n" JUMP(slot))
#define SLOT(name)                                                                                 \
    FUNCTION(LINK_NAME(name), "slot_" #name);                                                      \
    extern "C" __attribute__((visibility("hidden"))) void (*slot_##name)();                        \
    extern "C" void fset_##name(void (*function)()) {                                              \
        slot_##name = function;                                                                    \
    }
#define REPEATED_SLOT(name)
#include "apibinding/slots.inc"

// Macros with these names complete the arguments and call the functions by others.
#define WITH_ALL_ARGUMENTS(name) __asm__(".globl " #name "_imp\n.set " #name "_imp, " #name)
WITH_ALL_ARGUMENTS(object_method);
WITH_ALL_ARGUMENTS(object_super_method);
WITH_ALL_ARGUMENTS(object_this_method);
WITH_ALL_ARGUMENTS(object_new);
WITH_ALL_ARGUMENTS(class_super_construct);
WITH_ALL_ARGUMENTS(linklist_methodall);
WITH_ALL_ARGUMENTS(linklist_methodindex);
WITH_ALL_ARGUMENTS(hashtab_methodall);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// Reading and setting atoms, and turning their kinds into each other.
#include "zub/atom.h"

#include "kernel/numbers.h"
#include "kernel/object/header.h"
#include "zub/class.h"
#include "zub/json.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <cstdlib>
#include <cstring>

// Fills atoms and reads them as the kind that is asked for. The setters store the type together
// with the value; the getters go by that type to convert, or fall back on 0, ps_ or null. The
// atom_arg_ functions first check the position in an argument list and then use the same getters.
// Atoms that hold objects are told apart by class name, which the string conversions build on.
long atom_setlong(atom* a, int64_t value) {
    if (!a)
        return KERR_INVALID_PTR;
    a->type = ATYPE_LONG;
    a->value.as_long = value;
    return KERR_NONE;
}

long atom_setfloat(atom* a, double value) {
    if (!a)
        return KERR_INVALID_PTR;
    a->type = ATYPE_FLOAT;
    a->value.as_float = value;
    return KERR_NONE;
}

long atom_setsym(atom* a, symbol* value) {
    if (!a)
        return KERR_INVALID_PTR;
    a->type = ATYPE_SYM;
    a->value.as_sym = value;
    return KERR_NONE;
}

long atom_setobj(atom* a, void* value) {
    if (!a)
        return KERR_INVALID_PTR;
    a->type = ATYPE_OBJ;
    a->value.as_obj = value;
    return KERR_NONE;
}

static int64_t long_in_symbol(const symbol* name) {
    if (!name)
        return 0;
    char* end;
    // Reads as far as the digits go: "12abc" gives 12 without a warning, "abc" gives 0 with one.
    const int64_t value = strtoll(name->name, &end, 10);
    if (end == name->name)
        warn("%s: bad number", name->name);
    return value;
}

// In single precision: a symbol 0.1 equals the float that a single-precision 0.1 becomes.
static double float_in_symbol(const symbol* name) {
    if (!name)
        return 0;
    char* end;
    const float value = strtof_l(name->name, &end, number_locale());
    if (end == name->name)
        warn("%s: bad number", name->name);
    return value;
}

int64_t atom_getlong(const atom* a) {
    switch (atom_gettype(a)) {
    case ATYPE_LONG:
        return a->value.as_long;
    case ATYPE_FLOAT:
        return float_to_long(a->value.as_float);
    case ATYPE_SYM:
        return long_in_symbol(a->value.as_sym);
    default:
        return 0;
    }
}

double atom_getfloat(const atom* a) {
    switch (atom_gettype(a)) {
    case ATYPE_LONG:
        // Integers beyond 2^53 may be rounded: 9007199254740993 gives 9007199254740992.
        return (double)a->value.as_long;
    case ATYPE_FLOAT:
        return a->value.as_float;
    case ATYPE_SYM:
        return float_in_symbol(a->value.as_sym);
    default:
        return 0;
    }
}

// By message: a box class may be called "string", too.
static symbol* symbol_of_string(void* string) {
    auto* text = static_cast<const char*>(object_method(string, gensym("getptr")));
    return text ? gensym(text) : ps_;
}

// A number gives ps_, not its text. So does a symbol atom whose pointer is null, since
// atomisstring accepts objects only.
symbol* atom_getsym(const atom* a) {
    if (a && a->type == ATYPE_SYM && a->value.as_sym)
        return a->value.as_sym;
    return atomisstring(a) ? symbol_of_string(a->value.as_obj) : ps_;
}

void* atom_getobj(const atom* a) {
    return a && a->type == ATYPE_OBJ ? a->value.as_obj : nullptr;
}

// Integers are taken as they are, floats are scaled by 255: the integer 1 stays 1, 1.0 gives 255,
// and 0.5 becomes 127.5 and then 127. Results are held between 0 and 255.
long atom_getcharfix(const atom* a) {
    if (!a || (a->type != ATYPE_LONG && a->type != ATYPE_FLOAT))
        return 0;
    const double value = a->type == ATYPE_LONG ? (double)a->value.as_long : a->value.as_float * 255;
    if (!(value > 0)) // so that what is no number gives 0
        return 0;
    return value < 255 ? (long)value : 255;
}

long atom_gettype(const atom* a) {
    return a ? a->type : 0;
}

// Null unless the place for the result, the array and the index are all usable; with ac 2 the
// index is 0 or 1. The callers then return before writing, so a default set beforehand survives.
static const atom* argument(const void* value, long index, long ac, const atom* av) {
    return value && av && index >= 0 && index < ac ? av + index : nullptr;
}

long atom_arg_getlong(int64_t* value, long index, long ac, const atom* av) {
    const atom* a = argument(value, index, ac, av);
    if (!a)
        return KERR_GENERIC;
    *value = atom_getlong(a);
    return KERR_NONE;
}

long atom_arg_getfloat(float* value, long index, long ac, const atom* av) {
    const atom* a = argument(value, index, ac, av);
    if (!a)
        return KERR_GENERIC;
    *value = (float)atom_getfloat(a);
    return KERR_NONE;
}

long atom_arg_getdouble(double* value, long index, long ac, const atom* av) {
    const atom* a = argument(value, index, ac, av);
    if (!a)
        return KERR_GENERIC;
    *value = atom_getfloat(a);
    return KERR_NONE;
}

long atom_arg_getsym(symbol** value, long index, long ac, const atom* av) {
    const atom* a = argument(value, index, ac, av);
    if (!a)
        return KERR_GENERIC;
    *value = atom_getsym(a);
    return KERR_NONE;
}

long atomisstring(const atom* a) {
    static symbol* const name = gensym("string");
    return atom_getobjclass(a, name) != nullptr;
}

long atomisatomarray(const atom* a) {
    static symbol* const name = gensym("atomarray");
    return atom_getobjclass(a, name) != nullptr;
}

long atomisdictionary(const atom* a) {
    static symbol* const name = gensym("dictionary");
    return atom_getobjclass(a, name) != nullptr;
}

// Uses up the string: the atom holds a symbol afterwards and the object is freed, so its pointer
// must not be used again.
void string_toatom(atom* a) {
    if (!atomisstring(a))
        return;
    void* string = a->value.as_obj;
    atom_setsym(a, symbol_of_string(string));
    object_free(string);
}

// Gives back the caller's buffer while count fits, else new memory: capacity 16 and count 20
// allocates 20 atoms. Null means too many atoms or no memory. Hand both pointers to
// atom_dynamic_end, which frees only what was allocated.
atom* atom_dynamic_start(atom* buffer, long capacity, long count) {
    if (count <= 0 || count <= capacity)
        return buffer;
    if (count > (long)(PTRDIFF_MAX / sizeof(atom)))
        return nullptr;
    return static_cast<atom*>(sysmem_newptr(count * sizeof(atom)));
}

void atom_dynamic_end(atom* buffer, atom* used) {
    if (used && used != buffer)
        sysmem_freeptr(used);
}

// Copies the atoms alone; objects they point to are then shared by both arrays.
void atom_copy(long count, const atom* source, atom* destination) {
    if (count > 0)
        sysmem_copyptr(source, destination, count * sizeof(atom));
}

void* atom_getobjclass(const atom* a, symbol* classname) {
    void* x = atom_getobj(a);
    return header_alive(x) && header_class(x)->name == classname ? x : nullptr;
}

method my_object_getmethod(void* x, symbol* selector) {
    const method function = object_getmethod(x, selector);
    // Asked with nulls, object_getmethod gives the function it answers when there is no such
    // method. That one becomes null here, so callers can test the result.
    return function == object_getmethod(nullptr, nullptr) ? nullptr : function;
}

void postdictionary(void* dictionary) {
    jsonwriter* writer = jsonwriter_new();
    if (!writer)
        return;
    char** text = nullptr;
    jsonwriter_writedictionary(writer, static_cast<_dictionary*>(dictionary));
    jsonwriter_getoutput(writer, &text);
    // The text is an argument and not the format, so percent signs in it are posted as they are.
    if (text && *text)
        post("%s", *text);
    object_free(writer);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

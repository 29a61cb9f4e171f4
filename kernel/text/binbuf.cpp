#include "kernel/text/binbuf.h"

#include "kernel/containers/atomlist.h"
#include "kernel/object/classic.h"
#include "zub/atomtext.h"
#include "zub/classic.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/stringutil.h"
#include "zub/symbol.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <iterator>

thread_local char s_binbuf_error = 0;

static messlist* s_binbuf_class;

void c_binbuf() {
    c_new(gensym("binbuf"), reinterpret_cast<method>(binbuf_free), sizeof(binbuf), 1, 1);
    c_addmess(reinterpret_cast<method>(binbuf_set), gensym("set"), ATYPE_GIMME, 0);
    c_addmess(reinterpret_cast<method>(binbuf_append), gensym("append"), ATYPE_GIMME, 0);
}

binbuf* binbuf_new() {
    auto* x = static_cast<binbuf*>(obj_new(&s_binbuf_class, c_binbuf));
    if (!x)
        return nullptr;
    x->storage = sysmem_newhandleclear(8);
    if (!x->storage) {
        freeobject(x);
        return nullptr;
    }
    x->type_area = x->used = 8;
    x->count = 0;
    return x;
}

void binbuf_free(binbuf* x) {
    if (x->storage)
        sysmem_freehandle(x->storage);
}

void binbuf_clear(binbuf* x) {
    sysmem_resizehandle(x->storage, 8);
    x->type_area = x->used = 8;
    x->count = 0;
    **x->storage = 0;
}

static bool storable(const atom& value) {
    switch (value.type) {
    case ATYPE_LONG:
    case ATYPE_FLOAT:
    case ATYPE_SYM:
    case ATYPE_OBJ:
    case ATYPE_SEMI:
    case ATYPE_COMMA:
    case ATYPE_DOLLAR:
    case ATYPE_DOLLSYM:
        return true;
    default:
        return false;
    }
}

// Makes the storage fit `count` more atoms, `values` of them with a value. The caller writes these
// into the places given, which are zero.
static long extend(binbuf* x, long count, long values, long grow, long growonly, char** types_at,
                   char** values_at) {
    const long need = (x->count + count) / 8 * 8 + 8; // above the new count, for the final 0
    long type_area = x->type_area;
    if (need > type_area)
        type_area = grow ? need + need / 4 / 8 * 8 : need;
    const long shift = type_area - x->type_area;
    const long used = x->used + values * 8 + shift;
    if (!growonly || long(sysmem_handlesize(x->storage)) <= used)
        if (sysmem_resizehandle(x->storage, used)) {
            warn("couldn't grow binbuf to %ld", used);
            s_binbuf_error = 1;
            return -1;
        }
    char* bytes = *x->storage;
    if (shift > 0)
        memmove(bytes + type_area, bytes + x->type_area, x->used - x->type_area);
    *types_at = bytes + x->count;
    *values_at = bytes + used - values * 8;
    x->type_area = type_area;
    x->count += count;
    x->used = used;
    bytes[x->count] = 0;
    return 0;
}

long binbuf_insq(binbuf* x, long count, const atom* atoms, long grow, long growonly) {
    long stored = 0, values = 0;
    for (long i = 0; i < count; ++i)
        if (storable(atoms[i])) {
            ++stored;
            values += binbuf_type_has_value(atoms[i].type);
        }
    char *types_at, *values_at;
    if (extend(x, stored, values, grow, growonly, &types_at, &values_at))
        return -1;
    for (long i = 0; i < count; ++i)
        if (storable(atoms[i])) {
            *types_at++ = char(atoms[i].type);
            if (binbuf_type_has_value(atoms[i].type)) {
                memcpy(values_at, &atoms[i].value, 8);
                values_at += 8;
            }
        }
    return 0;
}

static bool is_digit(char c) {
    return c >= '0' && c <= '9';
}

static bool is_digit_1_9(char c) {
    return c >= '1' && c <= '9';
}

static void set_dollar(atom* value, char digit) {
    value->type = ATYPE_DOLLAR;
    value->value.as_long = digit - '0';
}

void dollarprocess(atom* value) {
    const char* text = value->value.as_sym->name;
    if (is_digit_1_9(text[1]) && !text[2]) {
        set_dollar(value, text[1]);
        return;
    }
    if (is_digit_1_9(text[1]) && !is_digit_1_9(text[2])) {
        value->type = ATYPE_DOLLSYM;
        value->value.as_sym = gensym(text + 1);
    }
    unslash(&value->value.as_sym);
}

void dollarprocess2(atom* value) {
    const char* text = value->value.as_sym->name;
    if (!is_digit(text[1]) || is_digit(text[2]))
        return;
    if (!text[2]) {
        set_dollar(value, text[1]);
    } else {
        value->type = ATYPE_DOLLSYM;
        value->value.as_sym = gensym(text + 1);
    }
}

// "$1", "$1-x", ";", "\\;" and their like become the atoms that they stand for.
static void atoms_fromsymbols(long count, atom* atoms) {
    for (atom* each = atoms; each < atoms + count; ++each) {
        if (each->type != ATYPE_SYM)
            continue;
        switch (each->value.as_sym->name[0]) {
        case '$':
            dollarprocess(each);
            break;
        case ',':
            *each = {ATYPE_COMMA, {0}};
            break;
        case ';':
            *each = {ATYPE_SEMI, {0}};
            break;
        default:
            unslash(&each->value.as_sym);
        }
    }
}

long binbuf_set(binbuf* x, symbol*, long count, atom* atoms) {
    atoms_fromsymbols(count, atoms);
    binbuf_clear(x);
    return binbuf_insq(x, count, atoms, 0, 0);
}

long binbuf_append(binbuf* x, symbol*, long count, atom* atoms) {
    atoms_fromsymbols(count, atoms);
    return binbuf_insq(x, count, atoms, 1, 0);
}

void binbuf_insert(binbuf* x, symbol*, long count, atom* atoms) {
    constexpr long longest = 4096;
    if (count > longest) {
        warn("message too long");
        count = longest;
    }
    if (count <= 0)
        return;
    for (atom* each = atoms; each < atoms + count; ++each)
        if (each->type == ATYPE_SYM && each->value.as_sym->name[0] == '#')
            dollarprocess2(each);
    const atom end = {ATYPE_SEMI, {0}};
    if (!binbuf_insq(x, count, atoms, 1, 0))
        binbuf_insq(x, 1, &end, 1, 0);
}

void binbuf_vinsert(binbuf* x, const char* letters, ...) {
    va_list values;
    va_start(values, letters);
    binbuf_valistinsert(x, letters, values);
    va_end(values);
}

void binbuf_valistinsert(binbuf* x, const char* letters, va_list values) {
    atom atoms[32];
    long count = 0;
    for (; *letters && count < long(std::size(atoms)); ++letters) {
        atom& next = atoms[count];
        switch (*letters) {
        case 'l':
            next.type = ATYPE_LONG;
            next.value.as_long = va_arg(values, int);
            break;
        case 'f':
            next.type = ATYPE_FLOAT;
            next.value.as_float = float(va_arg(values, double));
            break;
        case 's':
            next.type = ATYPE_SYM;
            next.value.as_sym = va_arg(values, symbol*);
            break;
        case 'o':
            next.type = ATYPE_OBJ;
            next.value.as_obj = va_arg(values, void*);
            break;
        default:
            continue;
        }
        ++count;
    }
    binbuf_insert(x, nullptr, count, atoms);
}

void binbuf_inshandle(binbuf* x, sysmem_handle numbers, long count) {
    char *types_at, *values_at;
    if (count <= 0 || extend(x, count, count, 0, 0, &types_at, &values_at))
        return;
    memset(types_at, ATYPE_LONG, count);
    memcpy(values_at, *numbers, count * 8);
}

long binbuf_getatom(binbuf* x, long* type_position, long* value_position, atom* out) {
    const char* bytes = *x->storage;
    *out = {bytes[*type_position], {0}};
    if (!out->type)
        return 1;
    ++*type_position;
    if (binbuf_type_has_value(out->type)) {
        // Deletions leave the values at any offset.
        memcpy(&out->value, bytes + x->type_area + *value_position, 8);
        *value_position += 8;
    }
    return 0;
}

long binbuf_getint32(binbuf* x, long* type_position, long* value_position, int32_t* out) {
    atom next;
    if (binbuf_getatom(x, type_position, value_position, &next) || next.type != ATYPE_LONG)
        return 1;
    *out = int32_t(next.value.as_long);
    return 0;
}

long binbuf_getsemi(binbuf* x, long* type_position, long* value_position) {
    atom next;
    return binbuf_getatom(x, type_position, value_position, &next) || next.type != ATYPE_SEMI;
}

long binbuf_countatoms(binbuf* x) {
    return x->count;
}

void binbuf_delete(binbuf* x, long first, long end, long first_value, long end_value) {
    const long values = x->used - x->type_area;
    if (first < 0 || end < first || end > x->count || first_value < 0 || end_value < first_value ||
        end_value > values)
        return;
    const long shrink = (end - first) & ~1L;
    char* bytes = *x->storage;
    memmove(bytes + first, bytes + end, x->type_area - end);
    memmove(bytes + x->type_area - shrink, bytes + x->type_area, values);
    x->type_area -= shrink;
    char* value_area = bytes + x->type_area;
    memmove(value_area + first_value, value_area + end_value, values - end_value);
    x->used -= shrink + end_value - first_value;
    x->count -= end - first;
    if (x->used < 8)
        x->used = x->type_area = 8; // or the next value would be read back from another place
    sysmem_resizehandle(x->storage, x->used);
    if (!x->count)
        **x->storage = 0;
}

atombuf* atombuf_new(long count, const atom* atoms) {
    count = std::max(count, 0L);
    auto* x = static_cast<atombuf*>(
        sysmem_newptr(offsetof(atombuf, atoms) + std::max(count, 1L) * sizeof(atom)));
    if (!x)
        return nullptr;
    x->count = count;
    if (atoms)
        memcpy(x->atoms, atoms, count * sizeof(atom));
    return x;
}

void atombuf_free(atombuf* x) {
    sysmem_freeptr(x);
}

long atombuf_count(atombuf* x) {
    return x->count;
}

atombuf* atombuf_frombinbuf(binbuf* from, long type_position, long value_position, long skip) {
    atombuf* x = atombuf_new(from->count - skip, nullptr);
    if (!x)
        return nullptr;
    long read = 0;
    while (read < x->count &&
           !binbuf_getatom(from, &type_position, &value_position, &x->atoms[read]))
        ++read;
    x->count = read;
    return x;
}

// Atoms may come from the old block: it goes last.
static void put_in_place(atombuf** x, atombuf* made) {
    atombuf* old = *x;
    *x = made;
    if (old)
        atombuf_free(old);
}

void atombuf_replace(atombuf** x, symbol*, long count, const atom* atoms) {
    atombuf* made = atombuf_new(count, atoms);
    if (!made)
        return;
    atombuf_set(made, 0, 0);
    put_in_place(x, made);
}

void atombuf_set(atombuf* x, long first, long count) {
    if (!first && !count)
        count = x->count;
    first = std::clamp(first, 0L, long(x->count));
    atoms_fromsymbols(std::min(count, long(x->count) - first), x->atoms + first);
}

// The old atoms with `count` others before the one at `at`.
static atombuf** insert_atoms(atombuf** x, long at, long count, const atom* atoms) {
    const long old = *x ? (*x)->count : 0;
    if (count <= 0)
        return x;
    atombuf* made = atombuf_new(old + count, nullptr);
    if (!made)
        return x;
    if (*x) {
        memcpy(made->atoms, (*x)->atoms, at * sizeof(atom));
        memcpy(made->atoms + at + count, (*x)->atoms + at, (old - at) * sizeof(atom));
    }
    memcpy(made->atoms + at, atoms, count * sizeof(atom));
    atoms_fromsymbols(count, made->atoms + at);
    put_in_place(x, made);
    return x;
}

atombuf** atombuf_prepend(atombuf** x, symbol*, long count, const atom* atoms) {
    return insert_atoms(x, 0, count, atoms);
}

atombuf** atombuf_append(atombuf** x, symbol*, long count, const atom* atoms) {
    return insert_atoms(x, *x ? (*x)->count : 0, count, atoms);
}

long atombuf_next(atombuf* x, long* index, atom* out) {
    if (*index < 0 || *index >= x->count)
        return 1;
    *out = x->atoms[(*index)++];
    return 0;
}

long atombuf_firstatom(atombuf* x, atom* out) {
    if (x->count <= 0)
        return 1;
    *out = x->atoms[0];
    return 0;
}

void atombuf_subst(atombuf* x, const atom* value, long index) {
    if (index >= 0 && index < x->count)
        x->atoms[index] = *value;
}

long atombuf_misc(atombuf* x) {
    long result = 0;
    if (x->count > 0 && x->atoms[0].type == ATYPE_SYM) {
        const char* name = x->atoms[0].value.as_sym->name;
        result |= !strcmp(name, "patcher") || !strcmp(name, "p");
    }
    for (long i = 0; i < x->count; ++i)
        if (x->atoms[i].type == ATYPE_SEMI || x->atoms[i].type == ATYPE_COMMA)
            result |= 2;
    return result;
}

void atombuf_save(atombuf* x, atom* out, long maximum) {
    char escaped[READATOM_TOKEN_SIZE + 1];
    char* const text = escaped + 1; // room for a dollar sign before it
    auto set_symbol = [](atom& value, const char* name) {
        value.type = ATYPE_SYM;
        value.value.as_sym = gensym(name);
    };
    for (long i = 0; i < std::min(long(x->count), maximum); ++i) {
        const atom& from = x->atoms[i];
        switch (from.type) {
        case ATYPE_LONG:
        case ATYPE_FLOAT:
            out[i] = from;
            break;
        case ATYPE_SYM:
            out[i] = from;
            if (slash(text, from.value.as_sym->name))
                set_symbol(out[i], text);
            break;
        case ATYPE_SEMI:
            set_symbol(out[i], ";");
            break;
        case ATYPE_COMMA:
            set_symbol(out[i], ",");
            break;
        case ATYPE_DOLLAR:
            snprintf(text, 32, "$%ld", long(from.value.as_long));
            set_symbol(out[i], text);
            break;
        case ATYPE_DOLLSYM:
            if (!slash(text, from.value.as_sym->name))
                strcpy(text, from.value.as_sym->name);
            text[-1] = '$';
            set_symbol(out[i], text - 1);
            break;
        }
    }
}

long atombuf_replaceargs(atombuf* x, long argc, const atom* argv, char prefix, long flag) {
    long replaced = 0;
    for (long i = 0; i < x->count; ++i)
        replaced |= atom_replacearg(&x->atoms[i], argc, argv, prefix, flag, 0);
    return replaced;
}

long atombuf_replacepoundargs(atombuf* x, long argc, const atom* argv) {
    return atombuf_replaceargs(x, argc, argv, '#', 0);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

/*
 * Keeps a growable list of atoms as an object that can also be reached through messages. The count
 * ac and the block av change together: storing a list of another length replaces the block, while
 * adding atoms goes through insert and make_room, which shift what is there and grow the block
 * when it is full. Copies share the objects in the atoms, except those made by atomarray_clone.
 * The flags say whether freeing the array also frees its objects; removing or clearing atoms
 * leaves the objects alone.
 */
#include "kernel/containers/atomarray.h"

#include "kernel/containers/atomlist.h"
#include "kernel/object/class.h"
#include "kernel/object/messagerow.h"
#include "zub/atom.h"
#include "zub/commonsyms.h"
#include "zub/json.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <cstring>

static zubclass* s_atomarray_class;

void atomarray_init() {
    if (s_atomarray_class)
        return;
    zubclass* c = s_atomarray_class =
        class_new("atomarray", (method)atomarray_new, (method)atomarray_free, sizeof(_atomarray),
                  nullptr, ATYPE_CANT, 0);
    if (!c)
        return;
    class_addmessages(c, {
                             {"setatoms", (method)atomarray_setatoms},
                             {"setvalueof", (method)atomarray_setatoms},
                             {"setatoms64", (method)atomarray_setatoms64},
                             {"getatoms", (method)atomarray_getatoms},
                             {"getatoms64", (method)atomarray_getatoms64},
                             {"copyatoms", (method)atomarray_copyatoms},
                             {"getvalueof", (method)atomarray_copyatoms},
                             {"getindex", (method)atomarray_getindex},
                             {"setindex", (method)atomarray_setindex},
                             {"duplicate", (method)atomarray_duplicate},
                             {"getsize", (method)atomarray_getsize},
                             {"object_clone", (method)atomarray_clone},
                             {"append", (method)atomarray_appendatom},
                             {"appendatoms", (method)atomarray_appendatoms},
                             {"chuckindex", (method)atomarray_chuckindex},
                             {"clear", (method)atomarray_clear},
                             {"funall", (method)atomarray_funall},
                             {"serializeblob", (method)atomarray_serializeblob},
                             {"deserializeblob", (method)atomarray_deserializeblob},
                         });
    class_register(common_sym(nobox), c);
}

// The limit keeps the byte count within half of what size_t can hold, so the product can't wrap. A
// count of zero gives null, just as a failed allocation does.
static atom* atoms_new(long count) {
    return count > 0 && (uint64_t)count <= SIZE_MAX / sizeof(atom) / 2
               ? (atom*)sysmem_newptr(count * sizeof(atom))
               : nullptr;
}

// Makes room for `count` more atoms at `index`. The old block lives on until *old is freed, since
// what is to be stored may stand in it. Null when memory runs out; nothing has changed then.
static atom* make_room(_atomarray* x, long index, long count, atom** old) {
    *old = nullptr;
    const long needed = x->ac + count;
    // The capacity isn't stored in the array but worked out from the size of its block, so av must
    // come from sysmem_newptr.
    const long capacity = sysmem_ptrsize(x->av) / sizeof(atom);
    atom* const from = x->av;
    // From a capacity of 4 on, growth is by at least half: with 8 places and 9 atoms needed, the
    // new block gets 12. Smaller arrays get just what they need.
    if (needed > capacity) {
        // Arrays that are filled atom by atom take more than they need at once.
        atom* const to = atoms_new(std::max(needed, capacity >= 4 ? capacity + capacity / 2 : 0));
        if (!to)
            return nullptr;
        if (from) {
            memcpy(to, from, index * sizeof(atom));
            memcpy(to + index + count, from + index, (x->ac - index) * sizeof(atom));
        }
        *old = from;
        x->av = to;
    } else {
        memmove(from + index + count, from + index, (x->ac - index) * sizeof(atom));
    }
    x->ac = needed;
    return x->av + index;
}

_atomarray* atomarray_new(long ac, atom* av) {
    atomarray_init();
    _atomarray* x = (_atomarray*)object_alloc(s_atomarray_class);
    if (!x)
        return nullptr;
    // The fields need values before atomarray_setatoms compares the count and frees the old block,
    // and before atomarray_free reads them when the copy fails.
    x->ac = 0;
    x->av = nullptr;
    x->flags = 0;
    if (ac > 0 && av && atomarray_setatoms(x, ac, av)) {
        object_free(x); // an empty array would pass for the whole one
        return nullptr;
    }
    return x;
}

void atomarray_free(_atomarray* x) {
    if (x->flags & ATOMARRAY_FLAG_FREECHILDREN)
        for (long i = 0; i < x->ac; ++i)
            if (x->av[i].type == ATYPE_OBJ)
                object_free(x->av[i].value.as_obj);
    sysmem_freeptr(x->av);
}

long atomarray_setatoms(_atomarray* x, long ac, atom* av) {
    if (!x || (ac > 0 && !av))
        return KERR_GENERIC;
    if (ac <= 0) {
        atomarray_clear(x);
        return KERR_GENERIC;
    }
    // The block is overwritten in place, so pointers from atomarray_getatoms stay valid; memmove
    // allows av to lie in that very block.
    if (ac == x->ac) {
        memmove(x->av, av, ac * sizeof(atom));
        return KERR_NONE;
    }
    atom* const atoms = atoms_new(ac);
    if (!atoms)
        return KERR_GENERIC;
    // av may point into the old block, so that one is freed only after the copy.
    memcpy(atoms, av, ac * sizeof(atom));
    atom* const old = x->av;
    x->av = atoms;
    x->ac = ac;
    sysmem_freeptr(old);
    return KERR_NONE;
}

long atomarray_setatoms64(_atomarray* x, long ac, atom* av) {
    return atomarray_setatoms(x, ac, av);
}

// Hands out the array's own block, not a copy. The pointer lasts until a call that grows, replaces
// or clears the block.
long atomarray_getatoms(_atomarray* x, long* ac, atom** av) {
    if (!x || !ac || !av)
        return KERR_GENERIC;
    *ac = x->ac;
    *av = x->ac ? x->av : nullptr;
    return KERR_NONE;
}

long atomarray_getatoms64(_atomarray* x, long* ac, atom** av) {
    return atomarray_getatoms(x, ac, av);
}

long atomarray_copyatoms(_atomarray* x, long* ac, atom** av) {
    if (!x)
        return KERR_GENERIC;
    return copyatoms(x->ac, x->av, ac, av);
}

long atomarray_getindex(_atomarray* x, long index, atom* av) {
    if (!x || !av || index < 0 || index >= x->ac)
        return KERR_GENERIC;
    *av = x->av[index];
    return KERR_NONE;
}

long atomarray_setindex(_atomarray* x, long index, atom* a) {
    if (!x || !a || index < 0 || index >= x->ac)
        return KERR_GENERIC;
    x->av[index] = *a;
    return KERR_NONE;
}

long atomarray_getsize(_atomarray* x) {
    return x ? x->ac : 0;
}

// The copy shares the objects and starts with no flags, so freeing it leaves them to the original.
_atomarray* atomarray_duplicate(_atomarray* x) {
    return x ? atomarray_new(x->ac, x->av) : nullptr;
}

_atomarray* atomarray_clone(_atomarray* x) {
    _atomarray* const clone = atomarray_duplicate(x);
    if (!clone)
        return nullptr;
    // Taking over the flags works only because the loop below replaces each object: otherwise both
    // arrays could free the same one.
    clone->flags = x->flags;
    for (long i = 0; i < clone->ac; ++i) {
        atom& a = clone->av[i];
        if (a.type != ATYPE_OBJ)
            continue;
        void* const original = a.value.as_obj;
        // An object that can't be cloned leaves a null pointer in the clone, not a shared object.
        a.value.as_obj = object_clone(original);
        if (!a.value.as_obj)
            cpost("atomarray_clone: non-clonable entity; class is %s",
                  original ? object_classname(original)->name : "<NULL>");
    }
    return clone;
}

void atomarray_appendatom(_atomarray* x, atom* a) {
    atomarray_appendatoms(x, 1, a);
}

static void insert(_atomarray* x, long index, long ac, const atom* av) {
    if (!x || ac <= 0 || !av)
        return;
    atom* old;
    // Without a move, the source may have been shifted by what it makes room for.
    const bool inside = x->av && av >= x->av && av < x->av + x->ac;
    // Worked out before make_room changes av and ac. As an offset, the place holds in the old
    // block as well as in the new one. Putting b from [a b c] at the front without a move shifts b
    // from 1 to 2, and the last branch below reads it there.
    const long place = inside ? av - x->av : 0;
    atom* const room = make_room(x, index, ac, &old);
    if (!room)
        return;
    if (!inside)
        memcpy(room, av, ac * sizeof(atom));
    else if (old)
        memcpy(room, old + place, ac * sizeof(atom));
    else
        memcpy(room, x->av + place + (place >= index ? ac : 0), ac * sizeof(atom));
    sysmem_freeptr(old);
}

void atomarray_appendatoms(_atomarray* x, long ac, atom* av) {
    if (x)
        insert(x, x->ac, ac, av);
}

void atomarray_insertatom(_atomarray* x, atom* a) {
    insert(x, 0, 1, a);
}

void atomarray_chuckindex(_atomarray* x, long index) {
    if (!x || index < 0 || index >= x->ac)
        return;
    if (x->ac == 1)
        return atomarray_clear(x);
    memmove(x->av + index, x->av + index + 1, (x->ac - index - 1) * sizeof(atom));
    --x->ac;
}

void atomarray_clear(_atomarray* x) {
    if (!x)
        return;
    atom* const old = x->av;
    x->ac = 0;
    x->av = nullptr;
    sysmem_freeptr(old);
}

long atomarray_shift(_atomarray* x, long index, long direction) {
    if (!x || index < 0 || index >= x->ac)
        return 0;
    // With [a b c d] and index 1 two atoms move: a negative direction gives [a c d d], a positive
    // one [a b b c], where d is lost.
    const size_t bytes = (x->ac - index - 1) * sizeof(atom);
    if (direction < 0)
        memmove(x->av + index, x->av + index + 1, bytes);
    else if (direction > 0)
        memmove(x->av + index + 1, x->av + index, bytes);
    return 0;
}

void atomarray_funall(_atomarray* x, method fun, void* arg) {
    // Count and block are read anew for each atom, so fun may remove atoms, though removing the
    // current one skips its successor.
    for (long i = 0; x && i < x->ac; ++i)
        fun(x->av + i, arg);
}

void atomarray_flags(_atomarray* x, long flags) {
    if (x)
        x->flags = flags;
}

long atomarray_getflags(_atomarray* x) {
    return x ? x->flags : 0;
}

long atomarray_serializeblob(_atomarray* x, char*** text) {
    jsonwriter* const writer = x && text ? jsonwriter_new() : nullptr;
    if (!writer)
        return KERR_GENERIC;
    const long result = jsonwriter_writeatomarray(writer, x);
    if (!result) {
        jsonwriter_getoutput(writer, text);
        jsonwriter_detachoutput(writer, 1);
    }
    object_free(writer);
    return result;
}

// The text is parsed in full before x is touched, and x changes only when the result is an atom
// array. The length isn't used, so the text must end in a zero.
long atomarray_deserializeblob(_atomarray* x, long, const char* text) {
    jsonreader* const reader = x && text ? jsonreader_new() : nullptr;
    if (!reader)
        return KERR_GENERIC;
    atom parsed = {};
    long result = jsonreader_parse(reader, text, &parsed);
    object_free(reader);
    if (!result && parsed.type == ATYPE_NOTHING)
        result = KERR_GENERIC; // the text was cut off
    void* const made = !result && parsed.type == ATYPE_OBJ ? parsed.value.as_obj : nullptr;
    if (made && atomisatomarray(&parsed)) {
        // The flag goes with the contents: it says who owns the objects in them.
        _atomarray* const other = (_atomarray*)made;
        // The parsed array takes the old atoms along with their flags, so freeing it below also
        // frees the old objects if x owned them.
        std::swap(x->ac, other->ac);
        std::swap(x->av, other->av);
        std::swap(x->flags, other->flags);
        for (long i = 0; i < x->ac; ++i)
            string_toatom(&x->av[i]);
    }
    object_free(made);
    return result;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// Six bits make a letter, the lowest first: letter i holds the bits from 6 * i on, and the lowest
// bit of a byte comes first.
#include "zub/binarydata.h"

#include "kernel/containers/zubstring.h"
#include "zub/atom.h"
#include "zub/atomarray.h"
#include "zub/dictionary.h"
#include "zub/object.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <array>
#include <cstring>

// The place in this string is the value: '.' is 0, 'A' 1, 'a' 27, '0' 53 and '+' 63.
static constexpr char letters[] =
    ".ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+";

static constexpr std::array<uint8_t, 256> values = [] {
    std::array<uint8_t, 256> made{};
    // 255 marks a byte that is no letter, since true values end at 63.
    made.fill(255);
    for (int i = 0; i < 64; ++i)
        made[(uint8_t)letters[i]] = (uint8_t)i;
    return made;
}();

static void encode(const uint8_t* from, uint64_t count, char* to) {
    // Three bytes fill exactly four letters. The bytes 1, 2, 3 make the number 0x030201, whose
    // six-bit parts from the lowest up are 1, 8, 48, 0, written as "AHv.".
    for (; count >= 3; count -= 3, from += 3, to += 4) {
        const uint32_t bits = from[0] | (uint32_t)from[1] << 8 | (uint32_t)from[2] << 16;
        to[0] = letters[bits & 63];
        to[1] = letters[bits >> 6 & 63];
        to[2] = letters[bits >> 12 & 63];
        // No mask here: 24 bits shifted by 18 leave just six.
        to[3] = letters[bits >> 18];
    }
    if (!count)
        return;
    // One byte left over takes two letters and two take three, with zeros in the unused high bits.
    // No padding follows, so a reader needs the byte count kept beside the text.
    const uint32_t bits = from[0] | (count > 1 ? (uint32_t)from[1] << 8 : 0);
    *to++ = letters[bits & 63];
    *to++ = letters[bits >> 6 & 63];
    if (count > 1)
        *to = letters[bits >> 12];
}

// False at a letter that is none of ours. Letters beyond the last byte are only looked at.
static bool decode(const char* text, uint8_t* to, uint64_t count) {
    // The low `held` bits of `bits` wait to become a byte. At most 7 wait when a letter comes in,
    // so there are never more than 13.
    uint32_t bits = 0, held = 0;
    for (; *text; ++text) {
        const uint32_t value = values[(uint8_t)*text];
        if (value == 255)
            return false;
        bits |= value << held;
        held += 6;
        if (held < 8)
            continue;
        if (count) {
            *to++ = (uint8_t)bits;
            --count;
        }
        bits >>= 8;
        held -= 8;
    }
    // A text that ends early still gives its last bits. Bytes beyond them are not written, so the
    // caller has to pass a cleared block.
    if (count && held)
        *to = (uint8_t)bits;
    return true;
}

long binarydata_appendtodictionary(const void* bytes, uint64_t count, symbol* key, symbol* type,
                                   _dictionary* d) {
    // The bound keeps 8 * count + 5 from overflowing and lets the count fit the signed atom below.
    if (!bytes || !d || count > INT64_MAX / 8)
        return KERR_GENERIC;
    // Rounds up to whole letters: 1 byte gives 13 / 6 = 2, 2 bytes give 3, and 3 bytes give 4,
    // just what encode writes.
    const uint64_t length = (8 * count + 5) / 6;
    auto* const text = (char*)sysmem_newptr(length + 1);
    if (!text)
        return KERR_GENERIC;
    encode((const uint8_t*)bytes, count, text);
    text[length] = 0;
    _string* const held = string_new(nullptr);
    if (!held) {
        sysmem_freeptr(text);
        return KERR_GENERIC;
    }
    // From here the failure paths free the string object and no longer the text by itself.
    string_setptr(held, text);
    atom atoms[3] = {};
    atom_setlong(atoms, (long)count);
    atom_setsym(atoms + 1, type);
    atom_setobj(atoms + 2, held);
    _atomarray* const list = atomarray_new(3, atoms);
    if (!list) {
        object_free(held);
        return KERR_GENERIC;
    }
    // With this flag the list answers for the string inside it, so the path below frees just the
    // list, while the one above had to free the string.
    atomarray_flags(list, ATOMARRAY_FLAG_FREECHILDREN);
    if (!dictionary_appendatomarray(d, key, list))
        return KERR_NONE;
    object_free(list);
    return KERR_GENERIC;
}

long atomarray_decodebinarydata(_atomarray* x, void** bytes, uint64_t* count, symbol** type) {
    if (!x || !bytes || !count || !type)
        return KERR_GENERIC;
    *bytes = nullptr;
    *count = 0;
    *type = nullptr;
    long argc = 0;
    atom* argv = nullptr;
    atomarray_getatoms(x, &argc, &argv);
    // The three atoms are the ones the writer above makes: count, type, text. A count of zero is
    // refused like a negative one, and the results are already cleared by then.
    if (argc < 3 || argv[0].type != ATYPE_LONG || argv[0].value.as_long <= 0)
        return KERR_GENERIC;
    // Readers turn short texts into symbols.
    const char* const text = atomisstring(argv + 2) ? string_getptr((_string*)argv[2].value.as_obj)
                             : argv[2].type == ATYPE_SYM ? argv[2].value.as_sym->name
                                                         : nullptr;
    if (!text)
        return KERR_GENERIC;
    const auto size = (uint64_t)argv[0].value.as_long;
    void* const made = sysmem_newptrclear(size); // untouched memory costs nothing
    // The block is made to the stated count, not to the text's length; what a short text does not
    // reach stays zero.
    if (!made || !decode(text, (uint8_t*)made, size)) {
        sysmem_freeptr(made);
        return KERR_GENERIC;
    }
    *bytes = made;
    *count = size;
    *type = atom_getsym(argv + 1);
    return KERR_NONE;
}

// Bit 0 is the lowest bit of the first byte, and the first bit read becomes the lowest of the
// result. From bit 10 with a count of 4, bits 2 to 5 of byte 1 land in bits 0 to 3. Bits beyond
// `size` read as zero, and a count above 32 is cut.
uint32_t getBitRange(const uint8_t* bytes, uint64_t size, uint64_t firstbit, long count) {
    uint32_t value = 0;
    for (long i = 0; i < std::min(count, 32L); ++i)
        if (const uint64_t bit = firstbit + (uint64_t)i; bit / 8 < size)
            value |= (uint32_t)(bytes[bit / 8] >> bit % 8 & 1) << i;
    return value;
}

// The mirror of getBitRange: places beyond `size` are skipped and neighbouring bits keep their
// state. Writing 5 from bit 6 with a count of 4 sets bit 6, clears bit 7, then sets bit 0 and
// clears bit 1 of the next byte.
void setBitRange(uint8_t* bytes, uint64_t size, uint64_t firstbit, long count, uint32_t value) {
    for (long i = 0; i < std::min(count, 32L); ++i)
        if (const uint64_t bit = firstbit + (uint64_t)i; bit / 8 < size) {
            const auto mask = (uint8_t)(1 << bit % 8);
            bytes[bit / 8] =
                (uint8_t)(value >> i & 1 ? bytes[bit / 8] | mask : bytes[bit / 8] & ~mask);
        }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

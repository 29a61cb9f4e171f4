/*
 * Tells a file's type from its first bytes, at most 256 of them. One list holds an entry for each
 * type, with a function, the bytes it wants and its pattern; the entries set at start-up, by
 * callers and by messages all reach it through add_sniffer. Asking by name reads the bytes from
 * disk, asking by data takes them from memory, and both end in sniff, which returns the type of
 * the first entry that accepts. A mutex guards the list, while the functions run on a copy without
 * the lock.
 */
#include "files/types/filesniffers.h"

#include "files/types/filetype.h"
#include "zub/atom.h"
#include "zub/fileformat.h"
#include "zub/path.h"
#include "zub/symbol.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <mutex>
#include <string_view>
#include <vector>

constexpr long SNIFFED_BYTES = 256;
// Lies above all byte values, which is why patterns take 16 bits for each byte.
constexpr uint16_t ANY = 0xFFFF;

namespace {
struct sniffer {
    uint32_t type;
    fileformat_sniffer function;
    // The most bytes that the function gets; it gets fewer when the file is shorter.
    long length;
    const void* pattern;
    // Shared, so that the copy of the list in sniff keeps the pattern alive even if
    // filesniffers_clear runs meanwhile.
    std::shared_ptr<uint16_t[]> own; // where the pattern is ours
};
} // namespace

static std::mutex s_lock; // guards the list
static auto& s_sniffers = *new std::vector<sniffer>;

// The first entry for a type stays; a later one for the same type is dropped without notice.
static void add_sniffer(sniffer added) {
    const std::lock_guard hold(s_lock);
    if (std::none_of(s_sniffers.begin(), s_sniffers.end(),
                     [&](const sniffer& each) { return each.type == added.type; }))
        s_sniffers.push_back(std::move(added));
}

void fileformat_installsniffer(uint32_t type, fileformat_sniffer function, long length,
                               const void* pattern) {
    fileformat_init();
    // With no owner, the pattern is kept as a bare pointer and must outlive the entry. A negative
    // length becomes 0.
    add_sniffer({type, function, std::clamp(length, 0l, SNIFFED_BYTES), pattern, nullptr});
}

static long sniff_pattern(sysfile*, const uint8_t* bytes, long count, uint64_t,
                          const void* pattern) {
    const auto* wanted = (const uint16_t*)pattern;
    bool compared = false; // a few bytes that may have any value prove nothing
    for (long i = 0; i < count; ++i) {
        if (wanted[i] != ANY && wanted[i] != bytes[i])
            return 0;
        compared |= wanted[i] != ANY;
    }
    return compared;
}

static bool is_printable(uint8_t c) {
    return (c >= 0x20 && c < 0x7F) || c >= 0xA0 || (c >= '\t' && c <= '\r');
}

// In Latin 1 or UTF-8, where characters go on with bytes that Latin 1 has no signs for.
static long sniff_text(sysfile*, const uint8_t* bytes, long count, uint64_t, const void*) {
    int missing = 0; // of the character that has begun
    for (long i = 0; i < count; ++i) {
        const uint8_t c = bytes[i];
        const bool continues = missing > 0 && (c & 0xC0) == 0x80;
        if (!continues && !is_printable(c))
            return 0;
        // For E2 80 9C, a quotation mark in UTF-8, this goes 2, 1, 0. The bytes 80 and 9C pass
        // just because a character is open; alone they aren't printable.
        missing = continues ? missing - 1 : c >= 0xF0 ? 3 : c >= 0xE0 ? 2 : c >= 0xC2 ? 1 : 0;
    }
    // An empty file gets here too, as does one whose last character is cut off by the limit of 16
    // bytes.
    return 1;
}

static long sniff_patcher(sysfile*, const uint8_t* bytes, long count, uint64_t, const void*) {
    return count >= 5 && (!memcmp(bytes, "\2\0\0\0p", 5) || !memcmp(bytes, "\3\0\0\0p", 5));
}

static void add_pattern(uint32_t type, std::shared_ptr<uint16_t[]> pattern, long length) {
    // Two views of one block: the function is given this pointer, while the entry's `own` keeps
    // the block alive.
    const void* bytes = pattern.get();
    add_sniffer({type, sniff_pattern, length, bytes, std::move(pattern)});
}

// "?" stands for any byte.
static void add_pattern(uint32_t type, std::string_view text) {
    std::shared_ptr<uint16_t[]> pattern(new uint16_t[text.size()]);
    // Without the cast to uint8_t, "\xFF" would widen to 0xFFFF where char is signed and so turn
    // into ANY.
    for (size_t i = 0; i < text.size(); ++i)
        pattern[i] = text[i] == '?' ? ANY : (uint8_t)text[i];
    add_pattern(type, std::move(pattern), (long)text.size());
}

// The first argument names the type, each further one a byte: a number, or a symbol that counts by
// its first letter. "*" and atoms of other kinds stand for any byte, so 82 I * 70 gives 0x52,
// 0x49, ANY, 0x46. What goes beyond 256 bytes is ignored.
void* fileformat_definesniffer(void*, symbol*, long argc, atom* argv) {
    if (argc < 1 || argv[0].type != ATYPE_SYM)
        return nullptr;
    const long length = std::min(argc - 1, SNIFFED_BYTES);
    std::shared_ptr<uint16_t[]> pattern(new uint16_t[SNIFFED_BYTES]);
    for (long i = 0; i < length; ++i) {
        const atom& byte = argv[i + 1];
        const char* text = byte.type == ATYPE_SYM ? byte.value.as_sym->name : "*";
        pattern[i] = byte.type == ATYPE_LONG ? (uint8_t)byte.value.as_long
                     : *text == '*'          ? ANY
                                             : (uint8_t)*text;
    }
    fileformat_init();
    uint32_t type;
    fileformat_symtofiletype(argv[0].value.as_sym, &type);
    add_pattern(type, std::move(pattern), length);
    return nullptr;
}

// Runs the sniffers for each type in turn, or all of them.
static long sniff(sysfile* file, const uint8_t* bytes, long read, uint64_t filesize, uint32_t* type,
                  const uint32_t* types, short count) {
    std::vector<sniffer> sniffers;
    {
        const std::lock_guard hold(s_lock);
        sniffers = s_sniffers;
    }
    const bool any = !types || count <= 0;
    // With types given, their order outranks that of the list. Without, one round tries the whole
    // list in order.
    for (short i = 0; i < (any ? 1 : count); ++i)
        for (const sniffer& each : sniffers)
            if ((any || each.type == types[i]) &&
                each.function(file, bytes, std::min(read, each.length), filesize, each.pattern)) {
                *type = each.type;
                return 1;
            }
    return 0;
}

long fileformat_sniff(const char* name, short path, uint32_t* type, const uint32_t* types,
                      short count) {
    sysfile* file = nullptr;
    if (path_opensysfile(name, path, &file, SYSFILE_READ))
        return 0;
    uint8_t bytes[SNIFFED_BYTES];
    // Goes in as the count wanted and comes back as the count read. Bytes beyond it are unset, so
    // sniffers must heed their count.
    uint64_t read = sizeof bytes, size = 0;
    sysfile_read(file, &read, bytes);
    sysfile_geteof(file, &size);
    const long found = sniff(file, bytes, (long)read, size, type, types, count);
    sysfile_close(file);
    return found;
}

long fileformat_sniffdata(const void* data, uint64_t length, uint32_t* type, const uint32_t* types,
                          short count) {
    const long read = (long)std::min<uint64_t>(length, SNIFFED_BYTES);
    // There is no file here, so a sniffer must be ready for null.
    return sniff(nullptr, (const uint8_t*)data, read, length, type, types, count);
}

// ---- Start-up and end

void filesniffers_init() {
    // First in the list, so it is asked first when no types are given. An AIFF file below 16 MB
    // gets past it because the top byte of its size is 0, which isn't printable.
    add_sniffer({filetype("TEXT"), sniff_text, 16, nullptr, nullptr});
    add_sniffer({filetype("zubb"), sniff_patcher, 16, nullptr, nullptr});
    add_pattern(filetype("zb@c"), "zb@c");
    add_pattern(filetype("AIFF"), "FORM????AIF");
    add_pattern(filetype("NxTS"), ".snd");
    add_pattern(filetype("WAVE"), "RIFF????WAVE");
    add_pattern(filetype("Midi"), "MThd");
    add_pattern(filetype("GIFf"), "GIF");
    add_pattern(filetype("JPEG"), "\xFF\xD8\xFF???????");
    add_pattern(filetype("MooV"), "????moov");
}

void filesniffers_clear() {
    const std::lock_guard hold(s_lock);
    s_sniffers.clear();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

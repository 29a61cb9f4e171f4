// The table of symbols: each text once, for the whole life of the program.
#include "zub/symbol.h"

#include "kernel/checks.h"
#include "kernel/text/wholechars.h"
#include "zub/atomlist.h"
#include "zub/commonsyms.h"
#include "zub/post.h"
#include "zub/qelem.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <mutex>
#include <string_view>

symbol *ps_int, *ps_float, *ps_bang, *ps_list, *ps_symbol, *ps_anything, *ps_set, *ps_in1, *ps_in2,
    *ps_ft1, *ps_ft2, *ps_assist, *ps_dblclick, *ps_click, *ps_enable, *ps_update, *ps_monitor,
    *ps_;

namespace {

constexpr size_t longest_text = 32767;
constexpr uint64_t chain_count = 32749;

constexpr const char* static_texts[] = {
#include "kernel/object/symbol_static.h"
};
symbol static_symbols[std::size(static_texts)];

// A name's text, with its length before it.
struct stored_text {
    uint32_t length;
    char text[1];
};

uint32_t stored_length(const char* name) {
    uint32_t length;
    memcpy(&length, name - offsetof(stored_text, text), sizeof length);
    return length;
}

// An open-addressed table of symbols. A slot holds the symbol's address in its low 48 bits and 16
// bits of the text's hash above them, so that a search seldom looks at a record in vain. Slots are
// only ever filled, never changed, so readers take no lock.
struct slot_table {
    uint64_t mask;
    std::atomic<uint64_t> slots[1]; // mask + 1 of them
};
constexpr uint64_t address_bits = (uint64_t(1) << 48) - 1;

slot_table no_symbols = {0, {0}}; // until mess_init: finds nothing
std::atomic<slot_table*> table = &no_symbols;

std::mutex g_symtab_critical; // guards adding symbols and the arena
std::atomic<long> dynamic_count = 0;
constexpr size_t arena_size = 65536;
constexpr size_t longest_in_arena = 1024; // longer texts get a block of their own
char* arena = nullptr;
size_t arena_left = 0;

std::atomic<bool> context_in_use = false;
std::atomic<long> context_number = 0;

// Memory that is never given back. The blocks hang together, so that leak checkers find them
// although the table keeps no plain pointers.
char* allocate(size_t size) {
    needs_lock(g_symtab_critical);
    static char* newest = nullptr;
    auto* block = static_cast<char*>(calloc(1, sizeof newest + size));
    if (!block)
        return nullptr;
    memcpy(block, &newest, sizeof newest);
    newest = block;
    return block + sizeof newest;
}

template <class word> uint64_t load(const char* from) {
    word value;
    memcpy(&value, from, sizeof value);
    return value;
}

// The first and the last bytes of a text. With its length they say all about a text of up to 16.
struct text_ends {
    uint64_t first, last;
    bool operator==(const text_ends&) const = default;
};

text_ends ends(const char* text, size_t length) {
    if (length >= 8)
        return {load<uint64_t>(text), load<uint64_t>(text + length - 8)};
    if (length >= 4)
        return {load<uint32_t>(text), load<uint32_t>(text + length - 4)};
    if (length >= 2)
        return {load<uint16_t>(text), load<uint16_t>(text + length - 2)};
    return {length ? uint64_t(uint8_t(text[0])) : 0, 0};
}

uint64_t mix(uint64_t a, uint64_t b) {
    const auto product = static_cast<unsigned __int128>(a) * b;
    return uint64_t(product) ^ uint64_t(product >> 64);
}

// Reads the whole text, unlike rawhash: names often differ only at their ends.
uint64_t text_hash(const char* text, size_t length, text_ends at) {
    constexpr uint64_t k0 = 0xa0761d6478bd642f, k1 = 0xe7037ed1a0b428db, k2 = 0x8ebc6af09c88c6e3;
    uint64_t seed = k2;
    if (length > 16) [[unlikely]]
        for (size_t i = 8; i + 8 < length; i += 8)
            seed = mix(load<uint64_t>(text + i) ^ k1, seed);
    return mix(k0 ^ length, mix(at.first ^ k1, at.last ^ seed));
}

symbol* find(const slot_table* in, const char* text, size_t length, text_ends at, uint64_t hash) {
    const uint64_t tag = hash & ~address_bits;
    for (uint64_t i = hash & in->mask;; i = (i + 1) & in->mask) {
        const uint64_t slot = in->slots[i].load(std::memory_order_acquire);
        if (!slot)
            return nullptr;
        if ((slot & ~address_bits) != tag)
            continue;
        auto* found = reinterpret_cast<symbol*>(slot & address_bits);
        if (stored_length(found->name) == length && ends(found->name, length) == at &&
            (length <= 16 || !memcmp(found->name, text, length)))
            return found;
    }
}

void put(slot_table* in, symbol* added) {
    const size_t length = stored_length(added->name);
    const uint64_t hash = text_hash(added->name, length, ends(added->name, length));
    uint64_t i = hash & in->mask;
    while (in->slots[i].load(std::memory_order_relaxed))
        i = (i + 1) & in->mask;
    in->slots[i].store(reinterpret_cast<uint64_t>(added) | (hash & ~address_bits),
                       std::memory_order_release);
}

slot_table* new_table(uint64_t slots) {
    auto* made = reinterpret_cast<slot_table*>(allocate(sizeof(slot_table) + (slots - 1) * 8));
    if (made)
        made->mask = slots - 1;
    return made;
}

// The functions down to `add` return null when memory runs out, and then say in *lack what for.

char* store_text(char* at, const char* text, size_t length) {
    auto* stored = reinterpret_cast<stored_text*>(at);
    stored->length = uint32_t(length);
    memcpy(stored->text, text, length);
    stored->text[length] = 0;
    return stored->text;
}

char* take(size_t size, const char** lack) {
    needs_lock(g_symtab_critical);
    size = (size + 7) & ~size_t(7);
    if (size > arena_left) {
        char* next = allocate(arena_size);
        if (!next) {
            *lack = "no space for new symbol";
            return nullptr;
        }
        arena = next;
        arena_left = arena_size;
    }
    char* taken = arena;
    arena += size;
    arena_left -= size;
    return taken;
}

slot_table* build_table(const char** lack) {
    needs_lock(g_symtab_critical);
    slot_table* first = new_table(16384);
    if (!first) {
        *lack = "no space for symtab";
        return nullptr;
    }
    for (size_t i = 0; i < std::size(static_texts); ++i) {
        const size_t length = strlen(static_texts[i]);
        char* at = take(offsetof(stored_text, text) + length + 1, lack);
        if (!at) {
            *lack = "no space for symtab 2";
            return nullptr;
        }
        static_symbols[i].name = store_text(at, static_texts[i], length);
        put(first, &static_symbols[i]);
    }
    table.store(first, std::memory_order_release);
    return first;
}

// Other threads may still read the old table, so it stays. All the old ones together are smaller
// than the new one.
slot_table* grow_table(slot_table* old) {
    needs_lock(g_symtab_critical);
    slot_table* bigger = new_table((old->mask + 1) * 2);
    if (!bigger)
        return old;
    for (uint64_t i = 0; i <= old->mask; ++i)
        if (const uint64_t slot = old->slots[i].load(std::memory_order_relaxed))
            put(bigger, reinterpret_cast<symbol*>(slot & address_bits));
    table.store(bigger, std::memory_order_release);
    return bigger;
}

// The text stands right behind its record: reading a name seldom touches more than one cache line.
symbol* new_symbol(const char* text, size_t length, const char** lack) {
    needs_lock(g_symtab_critical);
    const size_t size = sizeof(symbol) + offsetof(stored_text, text) + length + 1;
    char* at;
    if (length <= longest_in_arena) {
        at = take(size, lack);
    } else {
        at = allocate(size);
        if (!at)
            *lack = "no space for new string";
    }
    if (!at)
        return nullptr;
    auto* made = reinterpret_cast<symbol*>(at);
    made->name = store_text(at + sizeof(symbol), text, length);
    return made;
}

[[gnu::noinline]] symbol* add(const char* text, size_t length, text_ends at, uint64_t hash) {
    const char* lack = nullptr;
    {
        std::lock_guard hold(g_symtab_critical);
        slot_table* now = table.load(std::memory_order_relaxed);
        if (now == &no_symbols)
            now = build_table(&lack);
        if (now) {
            // Another thread may have made it meanwhile.
            if (symbol* found = find(now, text, length, at, hash))
                return found;
            const uint64_t total =
                std::size(static_symbols) + dynamic_count.load(std::memory_order_relaxed) + 1;
            if (total * 2 > now->mask)
                now = grow_table(now);
            if (total >= now->mask) // a search needs an empty slot to end at
                lack = "no space for new symbol";
            else if (symbol* made = new_symbol(text, length, &lack)) {
                put(now, made);
                dynamic_count.fetch_add(1, std::memory_order_relaxed);
                return made;
            }
        }
    }
    cpost("%s", lack);
    return nullptr;
}

size_t kept_length(const char* text) {
    const size_t length = strlen(text);
    return length > longest_text ? whole_characters(text, longest_text) : length;
}

symbol* intern(const char* text) {
    const size_t length = kept_length(text);
    const text_ends at = ends(text, length);
    const uint64_t hash = text_hash(text, length, at);
    if (symbol* found = find(table.load(std::memory_order_acquire), text, length, at, hash))
        return found;
    return add(text, length, at, hash);
}

[[gnu::noinline]] symbol* intern_in_context(const char* text) {
    // One byte more than a symbol keeps, to see where a character is cut.
    char changed[longest_text + 2];
    const size_t length = strnlen(text, longest_text + 1);
    memcpy(changed, text, length);
    changed[length] = 0;
    const long number = context_number.load(std::memory_order_relaxed);
    changed[0] = char('0' + number / 100);
    changed[1] = char('0' + number / 10 % 10);
    changed[2] = char('0' + number % 10);
    return intern(changed);
}

} // namespace

symbol* gensym(const char* text) {
    if (context_in_use.load(std::memory_order_relaxed) && !strncmp(text, "---", 3) &&
        text[3] != '-') [[unlikely]]
        return intern_in_context(text);
    return intern(text);
}

symbol* lookupsym(const char* text, long* chain) {
    const size_t length = kept_length(text);
    const text_ends at = ends(text, length);
    symbol* found =
        find(table.load(std::memory_order_acquire), text, length, at, text_hash(text, length, at));
    if (!found)
        *chain = long(rawhash(text) % chain_count);
    return found;
}

uint64_t rawhash(const char* text) {
    constexpr size_t hashed = 16;
    // Names of registered objects differ mostly at their ends.
    if (!strncmp(text, "obj:", 4))
        if (const size_t length = strlen(text); length > hashed)
            text += length - hashed;
    uint64_t hash = 1;
    for (size_t i = 0; i < hashed && text[i]; ++i) {
        const auto c = uint64_t(int64_t(int8_t(text[i])));
        hash = (hash + c) * c;
    }
    return hash;
}

void mess_init() {
    if (!gensym("")) // builds the table
        return;
    symbols_init();
    common_symbols_init();
}

void symbols_init() {
    ps_int = gensym("int");
    ps_float = gensym("float");
    ps_bang = gensym("bang");
    ps_list = gensym("list");
    ps_symbol = gensym("symbol");
    ps_anything = gensym("anything");
    ps_set = gensym("set");
    ps_in1 = gensym("in1");
    ps_in2 = gensym("in2");
    ps_ft1 = gensym("ft1");
    ps_ft2 = gensym("ft2");
    ps_assist = gensym("assist");
    ps_dblclick = gensym("dblclick");
    ps_click = gensym("click");
    ps_enable = gensym("enable");
    ps_update = gensym("update");
    ps_monitor = gensym("monitor");
    ps_ = gensym("");
}

long symtab_total() {
    constexpr long statics = std::size(static_symbols);
    post("%ld static symbols", statics);
    return statics + dynamic_count.load(std::memory_order_relaxed);
}

void utils_setcontext(void*, long number) {
    context_number.store((number % 1000 + 1000) % 1000, std::memory_order_relaxed);
}

long utils_usecontext(short on) {
    return context_in_use.exchange(on != 0, std::memory_order_relaxed);
}

long utils_getcontextnumber() {
    return context_number.load(std::memory_order_relaxed);
}

long utils_contextinuse() {
    return context_in_use.load(std::memory_order_relaxed);
}

symbol* getdollsym(symbol* name, long argc, const atom* argv) {
    const long number = name->name[0] - '0';
    if (number < 0 || number > 9 || number >= argc)
        return nullptr;
    char text[longest_text + 2];
    const char* argument = atom_string(&argv[number]);
    const size_t length = strnlen(argument, longest_text + 1);
    memcpy(text, argument, length);
    const size_t rest = strnlen(name->name + 1, longest_text + 1 - length);
    memcpy(text + length, name->name + 1, rest);
    text[length + rest] = 0;
    return gensym(text);
}

long symbol_compare(const symbol* a, const symbol* b) {
    return strcmp(a->name, b->name) <= 0;
}

long symbolarray_sort(long count, symbol** symbols) {
    if (count > 0)
        std::sort(symbols, symbols + count,
                  [](const symbol* a, const symbol* b) { return strcmp(a->name, b->name) < 0; });
    return KERR_NONE;
}

symbol* symbol_stripquotes(symbol* name) {
    const std::string_view text = name->name;
    if (text.empty() || text.front() != '"' || text.back() != '"')
        return name;
    char inside[longest_text + 1];
    const size_t length = text.size() < 2 ? 0 : text.size() - 2;
    memcpy(inside, text.data() + 1, length);
    inside[length] = 0;
    return gensym(inside);
}

static void error_on_main(void* x, symbol* text, long, atom*) {
    object_error(x, "%s", text->name);
}

static void post_on_main(void* x, symbol* text, long, atom*) {
    object_post(x, "%s", text->name);
}

void error_sym(void* x, symbol* text) {
    defer_medium(x, reinterpret_cast<method>(error_on_main), text, 0, nullptr);
}

void post_sym(void* x, symbol* text) {
    defer_medium(x, reinterpret_cast<method>(post_on_main), text, 0, nullptr);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

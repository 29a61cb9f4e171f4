#include "kernel/text/atomtext.h"

#include "kernel/codecs/charset.h"
#include "kernel/text/binbuf.h"
#include "kernel/text/numbertext.h"
#include "kernel/text/textbuffer.h"
#include "kernel/text/wholechars.h"
#include "zub/atom.h"
#include "zub/charset.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/stringutil.h"
#include "zub/symbol.h"

#include <algorithm>
#include <array>
#include <utility>

namespace {

constexpr long longest_token = READATOM_TOKEN_SIZE - 1;

thread_local long s_cmdlex_oldreadatom = 0;

// What a character means to the lexer, and to a symbol that is written.
enum : uint8_t { ORDINARY = 0, BLANK = 1, COMMA = 2, SEMI = 4, QUOTE = 8, BACKSLASH = 16 };

constexpr std::array<uint8_t, 256> kinds = [] {
    std::array<uint8_t, 256> table{};
    for (const char c : {' ', '\t', '\n', '\v', '\f', '\r'})
        table[uint8_t(c)] = BLANK;
    table[','] = COMMA;
    table[';'] = SEMI;
    table['"'] = QUOTE;
    table['\\'] = BACKSLASH;
    return table;
}();

uint8_t kind(char c) {
    return kinds[uint8_t(c)];
}

bool is_digit(char c) {
    return c >= '0' && c <= '9';
}

bool is_hex_digit(char c) {
    return is_digit(c) || (c >= 'a' && c <= 'f') || (c >= 'A' && c <= 'F');
}

bool read_hexadecimal(const char* token, long length, atom* out) {
    if (length < 3 || token[0] != '0' || token[1] != 'x' ||
        !std::all_of(token + 2, token + length, is_hex_digit))
        return false;
    uint64_t value = 0;
    if (std::from_chars(token + 2, token + length, value, 16).ec == std::errc::result_out_of_range)
        value = ~uint64_t(0);
    out->type = ATYPE_LONG;
    out->value.as_long = int64_t(value);
    return true;
}

// Narrower than strtod: "1e5", "+5" and "inf" are symbols.
bool read_number(const char* token, long length, atom* out) {
    const char* const end = token + length;
    const char* at = token + (token[0] == '-');
    long points = 0;
    for (; at < end; ++at) {
        if (*at == '.')
            ++points;
        else if (!is_digit(*at))
            return read_hexadecimal(token, length, out);
    }
    if (points > 1 || (length == 1 && !is_digit(token[0])))
        return false;
    if (points) {
        out->type = ATYPE_FLOAT;
        out->value.as_float = read_float(token, end);
    } else {
        out->type = ATYPE_LONG;
        out->value.as_long = read_integer(token, end);
    }
    return true;
}

bool read_dollar(const char* token, long length, atom* out) {
    if (length < 2 || !is_digit(token[1]))
        return false;
    if (length == 2) {
        out->type = ATYPE_DOLLAR;
        out->value.as_long = token[1] - '0';
        return true;
    }
    if (token[2] >= '1' && token[2] <= '9')
        return false;
    out->type = ATYPE_DOLLSYM;
    out->value.as_sym = gensym(token + 1);
    return true;
}

// The token ends with a zero. `dollar`: its "$" was not escaped.
long classify(const char* token, long length, bool dollar, bool quoted, atom* out) {
    if (!quoted) {
        if (!length)
            return 0;
        if (dollar ? read_dollar(token, length, out)
                   : (is_digit(token[0]) || token[0] == '-' || token[0] == '.') &&
                         read_number(token, length, out))
            return 1;
    }
    out->type = ATYPE_SYM;
    out->value.as_sym = gensym(token);
    return 1;
}

long separator_atom(char c, atom* out) {
    out->type = c == ';' ? ATYPE_SEMI : ATYPE_COMMA;
    out->value.as_long = 0;
    return 1;
}

// Collects a token's characters. Those beyond the longest token are dropped, whole ones only.
struct token_writer {
    char* token;
    long length = 0;
    bool full = false;

    void put(char c) {
        if (full)
            return;
        token[length] = c;
        if (length == longest_token) {
            length = whole_characters(token, length);
            full = true;
        } else {
            ++length;
        }
    }
};

long readatom_new_flags(char* token, const char* text, long* position, long length, atom* out,
                        long flags) {
    uint8_t separators = COMMA | SEMI;
    if (flags & ATOMTEXT_PLAIN_COMMA)
        separators &= ~COMMA;
    if (flags & ATOMTEXT_PLAIN_SEMI)
        separators &= ~SEMI;
    long at = *position;
    while (at < length && kind(text[at]) == BLANK)
        ++at;
    if (at >= length) {
        *position = at;
        return 0;
    }
    if (kind(text[at]) & separators) {
        *position = at + 1;
        return separator_atom(text[at], out);
    }
    const bool dollar = text[at] == '$';

    // Nearly all tokens are one plain piece of the text.
    const uint8_t stops = BLANK | separators | QUOTE | BACKSLASH;
    const long start = at;
    const long limit = std::min(length, start + longest_token);
    while (at < limit && !(kind(text[at]) & stops))
        ++at;
    if (at == length || at == limit || kind(text[at]) & (BLANK | separators)) {
        long size = at - start;
        if (at < length && at == limit) // goes on as another token
            size = whole_characters(text + start, size);
        memcpy(token, text + start, size);
        token[size] = 0;
        *position = start + size;
        return classify(token, size, dollar, false, out);
    }

    memcpy(token, text + start, at - start);
    token_writer writer = {token, at - start};
    bool inside = false, quoted = false;
    for (; at < length; ++at) {
        const char c = text[at];
        if (kind(c) == BACKSLASH) {
            if (++at == length)
                break;
            writer.put(text[at]);
        } else if (kind(c) == QUOTE) {
            quoted |= inside;
            inside = !inside;
        } else if (inside) {
            writer.put(c);
        } else if (kind(c) & (BLANK | separators)) {
            break;
        } else if (writer.length >= longest_token || writer.full) {
            const long size = writer.length;
            writer.put(c); // may belong to the last character, which then begins the next token
            at -= size - writer.length;
            break;
        } else {
            writer.put(c);
        }
    }
    token[writer.length] = 0;
    *position = std::min(at, length);
    return classify(token, writer.length, dollar, quoted, out);
}

// Old patchers keep the quotes around a name without blanks.
long readatom_old(char* token, const char* text, long* position, long length, atom* out) {
    long at = *position;
    while (at < length && kind(text[at]) == BLANK)
        ++at;
    if (at >= length) {
        *position = at;
        return 0;
    }
    if (kind(text[at]) & (COMMA | SEMI)) {
        *position = at + 1;
        return separator_atom(text[at], out);
    }
    const bool dollar = text[at] == '$';
    long size = 0;
    long opened = -1; // where the quote of the open stretch stands in the token
    bool blank_inside = false, kept_quotes = false, at_separator = false;
    auto drop_opening_quote = [&] {
        memmove(token + opened, token + opened + 1, size - opened - 1);
        --size;
    };
    for (; at < length && size < longest_token; ++at) {
        char c = text[at];
        if (kind(c) & (COMMA | SEMI)) {
            at_separator = true;
            break;
        }
        if (kind(c) == QUOTE) {
            if (opened < 0) {
                opened = size;
                blank_inside = false;
                token[size++] = c;
            } else {
                if (blank_inside) {
                    drop_opening_quote();
                } else {
                    token[size++] = c;
                    kept_quotes = true;
                }
                opened = -1;
            }
            continue;
        }
        if (kind(c) == BACKSLASH) {
            if (++at == length)
                break;
            c = text[at];
        } else if (kind(c) == BLANK && opened < 0) {
            break;
        }
        blank_inside |= kind(c) == BLANK;
        token[size++] = c;
    }
    if (at < length && size == longest_token) { // goes on as another token
        token[size] = text[at];
        const long whole = whole_characters(token, size);
        at -= size - whole;
        size = whole;
    }
    if (opened >= 0) {
        const bool just_opened = opened == size - 1;
        drop_opening_quote();
        if (at_separator && just_opened && !kept_quotes)
            token[size++] = ' ';
    }
    token[size] = 0;
    *position = std::min(at, length);
    return classify(token, size, dollar, false, out);
}

} // namespace

long readatom(char* token, char** text, long* position, long length, atom* out) {
    return readatom_flags(token, text, position, length, out, 0);
}

long readatom_flags(char* token, char** text, long* position, long length, atom* out, long flags) {
    if (s_cmdlex_oldreadatom)
        return readatom_old(token, *text, position, length, out);
    return readatom_new_flags(token, *text, position, length, out, flags);
}

long cmdlex_setoldreadatom(long on) {
    return std::exchange(s_cmdlex_oldreadatom, on);
}

long binbuf_smartquotestoquotes(char* text, long length) {
    long from = 0, to = 0;
    while (from < length && text[from]) {
        const uint8_t lead = uint8_t(text[from]);
        const long more = lead >= 0xC2 && lead <= 0xDF   ? 1
                          : lead >= 0xE1 && lead <= 0xEF ? 2
                          : lead >= 0xF1 && lead <= 0xF4 ? 3
                                                         : 0;
        for (long i = 1; i <= more; ++i)
            if (from + i >= length || (text[from + i] & 0xC0) != 0x80)
                return to;
        if (more == 2 && !memcmp(text + from, "\xE2\x80", 2) &&
            (text[from + 2] == '\x98' || text[from + 2] == '\x99')) {
            text[to++] = '"';
        } else {
            memmove(text + to, text + from, more + 1);
            to += more + 1;
        }
        from += more + 1;
    }
    if (to < length)
        text[to] = 0;
    return to;
}

static long binbuf_dotext(binbuf* x, char* text, long length, bool replace) {
    char* converted = nullptr;
    if (length > 0 && !charset_isvalidutf8(text, length, nullptr)) {
        converted = charset_macromantoutf8(text, length, &length);
        if (!converted) {
            binbuf_clear(x);
            return 1;
        }
        text = converted;
        length = binbuf_smartquotestoquotes(text, length);
    }
    if (replace)
        binbuf_clear(x);
    s_binbuf_error = 0;
    char token[READATOM_TOKEN_SIZE];
    atom atoms[4096];
    long position = 0, count = 0;
    bool more = true;
    while (more && !s_binbuf_error) {
        atom& next = atoms[count];
        more = readatom(token, &text, &position, length, &next);
        if (more) {
            ++count;
            if (!replace && (next.type == ATYPE_SEMI || next.type == ATYPE_COMMA)) {
                next.value.as_sym = gensym(next.type == ATYPE_SEMI ? ";" : ",");
                next.type = ATYPE_SYM;
            }
        }
        if (count == long(std::size(atoms)) || !more) {
            binbuf_insq(x, count, atoms, 1, 1);
            count = 0;
        }
    }
    sysmem_freeptr(converted);
    if (!s_binbuf_error)
        return 0;
    binbuf_clear(x);
    return 1;
}

long binbuf_text(binbuf* x, char** text, long length) {
    return binbuf_dotext(x, *text, length, true);
}

long binbuf_addtext(binbuf* x, char** text, long length) {
    return binbuf_dotext(x, *text, length, false);
}

void atombuf_text(atombuf** x, char** text, long length) {
    atombuf_text_flags(x, text, length, 0);
}

void atombuf_text_flags(atombuf** x, char** text, long length, long flags) {
    char token[READATOM_TOKEN_SIZE];
    AtomBuffer atoms;
    long position = 0;
    for (atom next; readatom_flags(token, text, &position, length, &next, flags);)
        atoms.add(next);
    atombuf* made = atoms.failed ? nullptr : atombuf_new(atoms.count, atoms.items);
    if (!made)
        return;
    atombuf* old = std::exchange(*x, made);
    if (old)
        atombuf_free(old);
}

namespace {

const char* object_text(void* x) {
    return x && !object_isnogood(x) ? object_classname(x)->name : "<nogood_object>";
}

// A symbol as it is read back. Few need more than a look at each character.
void add_symbol(TextBuffer& to, const char* name, long flags, bool after_dollar) {
    const char first = name[0];
    const char* end = name;
    while (*end && !kind(*end))
        ++end;
    const bool like_a_number = is_digit(first) || first == '-' || first == '.' || first == '$';
    if (!*end && (after_dollar || !like_a_number)) {
        to.add(name, end - name);
        return;
    }
    char text[READATOM_TOKEN_SIZE];
    if (!slash_flags(text, name, flags))
        strcpy(text, name);
    if (!after_dollar) {
        if (!strcmp(text, "-.")) // a number to the lexer, but not to requote
            strcpy(text, "\"-.\"");
        requote(text);
        add_text(to, text);
        return;
    }
    // Quotes would take the dollar's meaning away.
    for (const char* at = text; *at; ++at) {
        if (kind(*at) == BLANK)
            to.add('\\');
        to.add(*at);
    }
}

// What add_symbol leaves bare, though it reads back as something else.
bool needs_quotes(const char* name) {
    atom read;
    return !*name || strpbrk(name, "\t\n\v\f\r") || (name[0] == '$' && name[1] == '0') ||
           read_hexadecimal(name, (long)strlen(name), &read);
}

void add_quoted(TextBuffer& to, const char* name) {
    to.add('"');
    for (; *name; ++name) {
        if (kind(*name) & (QUOTE | BACKSLASH))
            to.add('\\');
        to.add(*name);
    }
    to.add('"');
}

void add_atom(TextBuffer& to, const atom& value, long flags) {
    switch (value.type) {
    case ATYPE_LONG:
        add_integer(to, value.value.as_long);
        break;
    case ATYPE_FLOAT:
        if (char* at = to.room(longest_float_text)) {
            const bool sixdigits = flags & ATOMTEXT_SIXDIGITS;
            if (flags & ATOMTEXT_EXACT && !sixdigits) {
                to.added(write_whole_float(at, value.value.as_float));
                break;
            }
            write_float(at, value.value.as_float,
                        sixdigits ? decimals_for_sixdigits(value.value.as_float) : 6);
            eatzeros(at, atom_getlong(&value));
            to.added(long(strlen(at)));
        }
        break;
    case ATYPE_SYM:
        if (flags & ATOMTEXT_EXACT && needs_quotes(value.value.as_sym->name))
            add_quoted(to, value.value.as_sym->name);
        else
            add_symbol(to, value.value.as_sym->name, flags, false);
        break;
    case ATYPE_OBJ:
        to.add('(');
        add_text(to, object_text(value.value.as_obj));
        to.add(')');
        break;
    case ATYPE_SEMI:
        to.add(";\r", 2);
        break;
    case ATYPE_COMMA:
        to.add(',');
        break;
    case ATYPE_DOLLAR:
        to.add('$');
        add_integer(to, value.value.as_long);
        break;
    case ATYPE_DOLLSYM:
        to.add('$');
        add_symbol(to, value.value.as_sym->name, flags, true);
        break;
    default:
        to.add("???", 3);
    }
}

// Atoms with the blanks between them.
struct message_writer {
    TextBuffer text;
    long flags = 0;
    long before = ATYPE_SEMI; // type of the atom before: nothing stands before the first one

    void add(const atom& value) {
        if (before != ATYPE_SEMI && value.type != ATYPE_SEMI && value.type != ATYPE_COMMA)
            text.add(' ');
        add_atom(text, value, flags);
        before = value.type;
    }

    long deliver(sysmem_handle handle, long* size) {
        if (text.failed || sysmem_resizehandle(handle, text.count)) {
            sysmem_resizehandle(handle, 1);
            *size = 0;
            return 1;
        }
        memcpy(*handle, text.items, text.count);
        *size = text.count;
        return 0;
    }
};

} // namespace

std::string message_text(long count, const atom* atoms) {
    message_writer writer;
    writer.flags = ATOMTEXT_EXACT;
    std::for_each_n(atoms, count, [&](const atom& each) { writer.add(each); });
    return std::string(writer.text.items, (size_t)writer.text.count);
}

long binbuf_totext(binbuf* x, sysmem_handle text, long* size) {
    *size = 0;
    if (!x->count)
        return 0;
    message_writer writer;
    long type_position = 0, value_position = 0;
    for (atom next; !binbuf_getatom(x, &type_position, &value_position, &next);)
        writer.add(next);
    return writer.deliver(text, size);
}

long atombuf_totext(atombuf* x, sysmem_handle text, long* size) {
    return atombuf_totext_flags(x, text, size, 0);
}

long atombuf_totext_flags(atombuf* x, sysmem_handle text, long* size, long flags) {
    message_writer writer;
    writer.flags = flags;
    for (long i = 0; i < x->count; ++i)
        writer.add(x->atoms[i]);
    const long locked = sysmem_lockhandle(text, 0);
    const long result = writer.deliver(text, size);
    if (locked)
        sysmem_lockhandle(text, 1);
    return result;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

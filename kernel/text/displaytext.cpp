// Atoms in one line for the screen: the rest of atomtext.h.
#include "kernel/text/textbuffer.h"
#include "kernel/text/wholechars.h"
#include "zub/atomtext.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"

#include <algorithm>

namespace {

// Works in runs: strcspn finds how many bytes come before the next special character, they go over
// in one piece, and that character follows behind a backslash. With "," in the set, "a,b" becomes
// "a\,b".
void add_escaped(TextBuffer& to, const char* text, const char* escaped) {
    while (*text) {
        const long plain = long(strcspn(text, escaped));
        to.add(text, plain);
        text += plain;
        if (*text) {
            const char pair[] = {'\\', *text++};
            to.add(pair, 2);
        }
    }
}

void add_symbol_for_display(TextBuffer& to, const atom& value, long options) {
    if (!value.value.as_sym) {
        add_text(to, "<unknown>");
        return;
    }
    const char* name = value.value.as_sym->name;
    const char* dollar = value.type == ATYPE_DOLLSYM ? "$" : "";
    const bool force = options & ATOM_GETTEXT_SYM_FORCE_QUOTE;
    // Forced quotes win when both options are set.
    const bool plain = !force && options & ATOM_GETTEXT_SYM_NO_QUOTE;
    const bool quoted = force || (!plain && strchr(name, ' '));
    const bool escape = !plain && !(options & ATOM_GETTEXT_NO_ESCAPE);
    if (quoted)
        to.add('"');
    add_text(to, dollar);
    // Inside quotes only the quote and the backslash need a backslash; without quotes a comma,
    // semicolon or dollar sign in the name would read as syntax. The "$" of a dollar symbol is
    // written before this step and so stays bare.
    if (escape)
        add_escaped(to, name, quoted ? "\"\\" : "\"\\,;$");
    else
        add_text(to, name);
    if (quoted)
        to.add('"');
}

void add_object_for_display(TextBuffer& to, void* x) {
    static symbol* const getvaluetext = gensym("getvaluetext");
    if (!x || object_isnogood(x)) {
        add_text(to, "<nogood_object>");
        return;
    }
    long size = 0;
    char* text = nullptr;
    object_method(x, getvaluetext, &size, &text);
    // The size may count a terminating zero or more, so the text ends at the first zero byte or at
    // the size, whichever comes first.
    if (size && text)
        to.add(text, long(strnlen(text, size)));
    else
        add_text(to, object_classname(x)->name);
    sysmem_freeptr(text);
}

void add_atom_for_display(TextBuffer& to, const atom& value, long options, int decimals) {
    switch (value.type) {
    case ATYPE_LONG:
        add_integer(to, value.value.as_long);
        break;
    case ATYPE_FLOAT:
        if (char* at = to.room(longest_float_text)) {
            const double number = value.value.as_float;
            long length = options & ATOM_GETTEXT_EXACT ? write_whole_float(at, number)
                          : options & ATOM_GETTEXT_SIXDIGITS
                              ? write_float(at, number, decimals_for_sixdigits(number))
                              : write_float(at, number, decimals);
            // Cuts trailing zeros, so "1.500000" becomes "1.5" and "2.000000" becomes "2." with
            // its point. The search for a point keeps a text like "100" whole, and the point also
            // stops the loop.
            if (!(options & ATOM_GETTEXT_KEEP_ZEROS) && memchr(at, '.', length))
                while (at[length - 1] == '0')
                    --length;
            to.added(length);
        }
        break;
    case ATYPE_SYM:
    case ATYPE_DOLLSYM:
        add_symbol_for_display(to, value, options);
        break;
    case ATYPE_OBJ:
        add_object_for_display(to, value.value.as_obj);
        break;
    case ATYPE_SEMI:
        to.add(';');
        break;
    case ATYPE_COMMA:
        to.add(',');
        break;
    case ATYPE_DOLLAR:
        to.add('$');
        add_integer(to, value.value.as_long);
        break;
    default:
        add_text(to, "<unknown>");
    }
}

// Fills the caller's block when there is one with a positive size, cutting the text to fit and
// leaving the size alone. Otherwise it allocates a block that the caller then owns. The size then
// counts the terminating zero, or is 0 when there were no atoms.
long deliver_text(const TextBuffer& from, bool atoms, long* size, char** text) {
    if (*text && *size > 0) {
        long length = from.count;
        // One byte is kept for the terminating zero, and the cut falls between characters, so no
        // half of a multibyte one is left at the end.
        if (length > *size - 1)
            length = whole_characters(from.items, *size - 1);
        memcpy(*text, from.items, length);
        (*text)[length] = 0;
        return KERR_NONE;
    }
    *text = static_cast<char*>(sysmem_newptr(from.count + 1));
    *size = 0;
    if (!*text)
        return KERR_GENERIC;
    memcpy(*text, from.items, from.count);
    (*text)[from.count] = 0;
    *size = atoms ? from.count + 1 : 0;
    return KERR_NONE;
}

} // namespace

long atom_gettext(long count, const atom* atoms, long* size, char** text, long options) {
    return atom_gettext_precision(count, atoms, size, text, options, -1);
}

long atom_gettext_precision(long count, const atom* atoms, long* size, char** text, long options,
                            long precision) {
    if (!atoms || count < 0)
        return KERR_GENERIC;
    // A negative precision leaves the choice to the options: 12 decimals before 2, and 6 with
    // neither.
    if (precision < 0)
        precision = options & ATOM_GETTEXT_PRECISION_12  ? 12
                    : options & ATOM_GETTEXT_PRECISION_2 ? 2
                                                         : 6;
    // Limited before the conversion, so that a huge long can't wrap around as an int.
    const int decimals = int(std::min(precision, 256L));
    const char* separator = options & ATOM_GETTEXT_COMMA_DELIM ? ", " : " ";
    const bool bare_linebreaks = options & ATOM_GETTEXT_LINEBREAK_NODELIM;
    TextBuffer written;
    for (long i = 0; i < count; ++i) {
        add_atom_for_display(written, atoms[i], options, decimals);
        // A comma atom attaches to what precedes it: the atoms a, comma and b give "a, b". A
        // semicolon does get a separator in front.
        if (i + 1 < count && atoms[i + 1].type != ATYPE_COMMA &&
            !(bare_linebreaks && (atom_gettext_atomislinebreak(&atoms[i]) ||
                                  atom_gettext_atomislinebreak(&atoms[i + 1]))))
            add_text(written, separator);
    }
    if (written.failed)
        return KERR_GENERIC;
    return deliver_text(written, count > 0, size, text);
}

// The symbol has to be exactly one line feed or carriage return; "\r\n" doesn't count.
long atom_gettext_atomislinebreak(const atom* value) {
    if (!value || value->type != ATYPE_SYM || !value->value.as_sym)
        return 0;
    const char* name = value->value.as_sym->name;
    return (name[0] == '\n' || name[0] == '\r') && !name[1];
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

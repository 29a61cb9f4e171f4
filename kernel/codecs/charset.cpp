/*
 * Changes texts from one encoding to another and guesses what a text is written in. Conversions by
 * name go through a converter object around iconv, with separate functions for Mac Roman; UTF-16
 * goes through ICU, and letters are composed on the way back to UTF-8. charset_init has to run
 * first, since it fills the symbols that the lookup compares by address and registers the class
 * that converters are allocated from. New texts are sysmem blocks that pass to the caller, while
 * scratch blocks are freed before the return.
 */
#include "kernel/codecs/charset.h"

#include "kernel/codecs/macroman.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"

#include <unicode/unorm2.h>
#include <unicode/ustring.h>

#include <cstring>
#include <iconv.h>

symbol* ps_utf_8;
symbol* ps_utf_16;
symbol* ps_utf_16be;
symbol* ps_utf_16le;
symbol* ps_iso_8859_1;
symbol* ps_us_ascii;
symbol* ps_macroman;
symbol* ps_ms_ansi;
symbol* ps_shift_jis;
symbol* ps_binary;

static zubclass* s_converter_class;

// The object header comes first, so that a pointer to the converter serves as an object for
// object_alloc and object_free. `source` and `target` point at names in the static table and are
// not freed.
struct charset_converter {
    object header;
    iconv_t converter; // null when none. Mac Roman goes through UTF-8, by our own table
    const char* source;
    const char* target;
};

// A named array, because Mac Roman is recognized by this address and not by comparing letters.
static const char macroman_name[] = "MACROMAN";

// Holds the addresses of the symbol variables, as the symbols themselves do not exist before
// charset_init. Plain utf-16 shares the big-endian entry's iconv name, so both give the same
// bytes.
static const struct {
    symbol** name;
    const char* text;
    const char* iconv_name;
} encodings[] = {
    {&ps_utf_8, "utf-8", "UTF-8"},
    {&ps_utf_16, "utf-16", "UTF-16BE"},
    {&ps_utf_16be, "utf-16be", "UTF-16BE"},
    {&ps_utf_16le, "utf-16le", "UTF-16LE"},
    {&ps_iso_8859_1, "iso-8859-1", "ISO-8859-1"},
    {&ps_us_ascii, "us-ascii", "US-ASCII"},
    {&ps_macroman, "macroman", macroman_name},
    {&ps_ms_ansi, "ms-ansi", "MS-ANSI"},
    {&ps_shift_jis, "shift_jis", "SHIFT_JIS"},
    {&ps_binary, "binary", nullptr},
};

void charset_init() {
    for (const auto& encoding : encodings)
        *encoding.name = gensym(encoding.text);
    s_converter_class = class_new("charset_converter", (method)charset_converter_new,
                                  (method)charset_converter_free, sizeof(charset_converter),
                                  nullptr, ATYPE_CANT, 0);
    class_addmethod(s_converter_class, (method)charset_converter_convert, "convert", ATYPE_CANT, 0);
    class_register(gensym("nobox"), s_converter_class);
}

static const char* iconv_name(symbol* encoding) {
    // Before charset_init the variables are all null, so a null encoding would match the first of
    // them without the test.
    for (const auto& entry : encodings)
        if (encoding && *entry.name == encoding)
            return entry.iconv_name;
    return nullptr;
}

charset_converter* charset_converter_new(symbol* from, symbol* to) {
    const char* source = iconv_name(from);
    const char* target = iconv_name(to);
    // "binary" is refused here too, since its entry has a null iconv name.
    if (!source || !target) {
        error("charset: could not create new converter (bad or no character set supplied)");
        return nullptr;
    }
    // iconv_open takes the target first. A Mac Roman side is opened as UTF-8, and
    // convert_through_utf8 adds the missing step.
    const iconv_t converter = iconv_open(target == macroman_name ? "UTF-8" : target,
                                         source == macroman_name ? "UTF-8" : source);
    if (converter == (iconv_t)-1) {
        error("charset: could not create new converter (error initializing converter)");
        return nullptr;
    }
    auto* x = static_cast<charset_converter*>(object_alloc(s_converter_class));
    if (!x) {
        // Nothing owns the iconv handle until it is stored in the object, so it has to be closed
        // here.
        iconv_close(converter);
        return nullptr;
    }
    x->converter = converter;
    x->source = source;
    x->target = target;
    return x;
}

void charset_converter_free(charset_converter* x) {
    if (x->converter)
        iconv_close(x->converter);
    x->converter = nullptr;
}

// Converts into `scratch`, which holds four bytes for each given one. Returns the bytes written, or
// -1.
static long convert_into(const charset_converter* x, const char* bytes, long count, char* scratch) {
    char* in = const_cast<char*>(bytes);
    char* out = scratch;
    size_t in_left = count, out_left = 4 * (size_t)count;
    iconv(x->converter, nullptr, nullptr, nullptr, nullptr); // a failed text may have left a state
    // Success is exactly 0. A positive result counts letters that iconv replaced by something
    // similar, and such a lossy conversion is refused along with a real error.
    if (iconv(x->converter, &in, &in_left, &out, &out_left) != 0)
        return -1;
    return out - scratch;
}

// Both Mac Roman directions take a step through UTF-8: before the conversion, or after it.
static long convert_through_utf8(const charset_converter* x, const char* bytes, long count,
                                 char* scratch) {
    // Same encoding on both sides, so the bytes are copied and neither iconv nor the table is
    // asked.
    if (x->source == macroman_name && x->target == macroman_name) {
        memcpy(scratch, bytes, count);
        return count;
    }
    if (x->source == macroman_name) {
        // Room for three UTF-8 bytes for each Mac Roman letter, the most that macroman_to_utf8 can
        // need.
        char* utf8 = static_cast<char*>(sysmem_newptr(3 * count));
        if (!utf8)
            return KERR_OUT_OF_MEMORY;
        const size_t length = macroman_to_utf8(bytes, count, utf8);
        // A letter takes at most three bytes as UTF-8, and no more in any other encoding.
        char* in = utf8;
        char* out = scratch;
        // The room is counted from the Mac Roman letters, not from the longer UTF-8 text, because
        // the caller sized `scratch` by them.
        size_t in_left = length, out_left = 4 * (size_t)count;
        const size_t failed = iconv(x->converter, &in, &in_left, &out, &out_left);
        sysmem_freeptr(utf8);
        return failed ? -1 : out - scratch;
    }
    // The second step reads and writes the same block. A Mac Roman letter takes one byte and its
    // UTF-8 form at least one, so the writing place need not overtake the reading place; a new
    // utf8_to_macroman has to keep to that.
    const long length = convert_into(x, bytes, count, scratch);
    return length < 0 ? length : utf8_to_macroman(scratch, length, scratch);
}

long charset_converter_convert(charset_converter* x, const char* bytes, long count,
                               char** converted, long* convertedcount) {
    if (!x || !bytes || count <= 0 || !converted || !convertedcount || !x->source || !x->target)
        return KERR_GENERIC;
    // A count whose fourfold size would overflow is treated like a failed allocation.
    char* scratch = count <= INT64_MAX / 4 ? static_cast<char*>(sysmem_newptr(4 * count)) : nullptr;
    if (!scratch) {
        error("charset: memory error allocating temporary character buffer");
        return KERR_OUT_OF_MEMORY;
    }
    const bool macroman = x->source == macroman_name || x->target == macroman_name;
    const long length = macroman ? convert_through_utf8(x, bytes, count, scratch)
                                 : convert_into(x, bytes, count, scratch);
    long result = KERR_NONE;
    // Tested before the sign, so that a lack of memory is not reported as a text that cannot be
    // converted.
    if (length == KERR_OUT_OF_MEMORY) {
        error("charset: memory error allocating temporary character buffer");
        result = KERR_OUT_OF_MEMORY;
    } else if (length < 0) {
        error("charset: error %d converting character encodings", (int)length);
        result = KERR_GENERIC;
    } else {
        // The scratch block is up to four times too large, so the caller gets one of the exact
        // size. A length of zero succeeds even when the block is null.
        char* output = static_cast<char*>(sysmem_newptr(length));
        if (length && !output) {
            error("charset: memory error allocating output character buffer");
            result = KERR_OUT_OF_MEMORY;
        } else {
            if (length)
                memcpy(output, scratch, length);
            *converted = output;
            *convertedcount = length;
        }
    }
    sysmem_freeptr(scratch);
    return result;
}

long charset_convert(symbol* from, const char* text, long length, symbol* to, char** converted,
                     long* convertedlength) {
    // Cleared before anything can fail, so a caller finds null and 0 after each failure.
    if (converted)
        *converted = nullptr;
    if (convertedlength)
        *convertedlength = 0;
    charset_converter* x = charset_converter_new(from, to);
    if (!x)
        return KERR_GENERIC;
    char* bytes = nullptr;
    long count = 0;
    long result = KERR_GENERIC;
    // Without a place for the result nothing is converted, and the call ends with KERR_GENERIC.
    if (converted)
        result = charset_converter_convert(x, text, length, &bytes, &count);
    object_free(x);
    if (result)
        return result;
    // Makes sure that the last byte is zero and counts it: "abc" with a length of 3 comes back as
    // 4 bytes, while "abc" given with its zero as 4 stays at 4.
    if (!count || bytes[count - 1]) {
        char* ended = static_cast<char*>(sysmem_newptr(count + 1));
        if (ended) {
            memcpy(ended, bytes, count);
            ended[count++] = 0;
        }
        sysmem_freeptr(bytes);
        if (!ended) {
            error("charset: memory error allocating output character buffer");
            return KERR_OUT_OF_MEMORY;
        }
        bytes = ended;
    }
    *converted = bytes;
    if (convertedlength)
        *convertedlength = count;
    return KERR_NONE;
}

// Converts with a function that returns the length or -1, in a block of `growth` times the size.
template <class Convert>
static char* convert_text(const char* text, long length, long* convertedlength, long growth,
                          Convert convert) {
    if (convertedlength)
        *convertedlength = 0;
    if (!text)
        return nullptr;
    // The final zero is taken in as an ordinary letter, which is what ends the result. With an
    // explicit length the result has a zero only where the given bytes had one.
    if (length < 0)
        length = strlen(text) + 1;
    char* scratch = static_cast<char*>(sysmem_newptr(growth * length));
    if (!scratch)
        return nullptr;
    const long count = convert(text, length, scratch);
    // Both -1 and an empty result give null. An empty text with a negative length is one byte
    // long, its zero, and so still gives a text.
    char* converted = count > 0 ? static_cast<char*>(sysmem_newptr(count)) : nullptr;
    if (converted) {
        memcpy(converted, scratch, count);
        if (convertedlength)
            *convertedlength = count;
    }
    sysmem_freeptr(scratch);
    return converted;
}

char* charset_macromantoutf8(const char* text, long length, long* convertedlength) {
    // A Mac Roman byte becomes at most three bytes of UTF-8, hence the growth of 3; the way back
    // does not grow, hence 1 below.
    return convert_text(text, length, convertedlength, 3, macroman_to_utf8);
}

char* charset_utf8tomacroman(const char* text, long length, long* convertedlength) {
    return convert_text(text, length, convertedlength, 1, utf8_to_macroman);
}

// Gathers all bytes with "or", so one test at the end finds a high bit anywhere. The copy into
// `word` lets the text start at any address.
static bool is_ascii(const char* text, size_t length) {
    uint64_t bits = 0;
    size_t i = 0;
    for (; i + 8 <= length; i += 8) {
        uint64_t word;
        memcpy(&word, text + i, 8);
        bits |= word;
    }
    for (; i < length; ++i)
        bits |= (unsigned char)text[i];
    return !(bits & 0x8080808080808080);
}

symbol* charset_macromantoutf8_sym(symbol* name) {
    // ASCII reads the same in both encodings, so such names keep their symbol without a
    // conversion. A name that fails to convert is also handed back as it is.
    if (!name || is_ascii(name->name, strlen(name->name)))
        return name;
    char* text = charset_macromantoutf8(name->name, -1, nullptr);
    if (!text)
        return name;
    symbol* converted = gensym(text);
    sysmem_freeptr(text);
    return converted;
}

// Bytes of the character that this byte leads; 0 when it leads none.
static int character_size(unsigned char lead) {
    if (lead < 0x80)
        return 1;
    // 0x80 to 0xBF continue a character, 0xC0 and 0xC1 could lead only overlong forms, and from
    // 0xF5 on the character would lie beyond the end of Unicode.
    if (lead < 0xC2 || lead > 0xF4)
        return 0;
    return lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : 4;
}

static bool continues(char byte) {
    // Bytes of the form 10xxxxxx. The final zero is not one, which is what stops the loops that
    // walk over a text.
    return (byte & 0xC0) == 0x80;
}

long charset_isvalidutf8(const char* text, long length, long* ascii) {
    if (!text)
        return 0;
    const bool whole = length < 0;
    const char* in = text;
    const char* const end = text + (whole ? (long)strnlen(text, INT32_MAX) : length);
    bool plain = true, valid = true;
    while (valid && in < end) {
        if (end - in >= 8) {
            uint64_t word;
            memcpy(&word, in, 8);
            // Taking 1 from a zero byte sets its high bit, and `& ~word` drops bytes that had
            // theirs before. Eight bytes are skipped together when none is zero or beyond ASCII:
            // 0x41 gives 0x40 & ~0x41, no high bit, but 0x00 gives 0xFF.
            const uint64_t zeros = (word - 0x0101010101010101) & ~word;
            if (!((word | zeros) & 0x8080808080808080)) {
                in += 8;
                continue;
            }
        }
        if (!*in) {
            // A zero is allowed as the very last byte: "abc" with its zero and a length of 4 is
            // valid, "a", zero, "b" is not.
            valid = in == end - 1;
            break;
        }
        const int size = character_size(*in);
        plain = plain && size == 1;
        // A size of 0 means no character starts here, and a size beyond the end means that the
        // last one is cut off. The size is tested first so that the loop below stays inside the
        // text.
        valid = size && size <= end - in;
        for (int i = 1; valid && i < size; ++i)
            valid = continues(in[i]);
        in += size;
    }
    // Written for invalid texts too, where it covers just the part up to the bad place; a null
    // text leaves it untouched.
    if (ascii)
        *ascii = plain;
    return valid;
}

symbol* charset_whichencoding(const char* text, long length, long* ascii) {
    // The strict test goes first, because a text that is valid UTF-8 is rarely anything else. Null
    // and empty texts also end here.
    if (charset_isvalidutf8(text, length, ascii) || !text)
        return ps_utf_8;
    if (length < 0)
        length = strlen(text);
    if (length >= 2 && !memcmp(text, "\xFE\xFF", 2))
        return ps_utf_16be;
    if (length >= 2 && !memcmp(text, "\xFF\xFE", 2))
        return ps_utf_16le;
    // The search for zeros leaves out the tail: a tenth of the text, but at least 10 bytes when it
    // is longer than 40. With 50 bytes the limit rises from 5 to 10, so 20 pairs are looked at;
    // with 1000 bytes the last 100 are left.
    long limit = length / 10;
    if (length > 40 && limit < 10)
        limit = 10;
    bool even = false, odd = false;
    long left = length;
    for (const char* pair = text; left > limit && left >= 2; pair += 2, left -= 2) {
        even = even || !pair[0];
        odd = odd || !pair[1];
        // One zero at an even place and one at an odd place settle it, even when they come from
        // different pairs.
        if (even && odd)
            return ps_binary;
    }
    return memchr(text, 0, left) ? ps_binary : ps_macroman;
}

// Behind the character at `position`, which is not at the final zero.
static const char* next_character(const char* position) {
    // A byte that leads nothing has size 0 and is stepped over alone, so broken text still moves
    // on. A character cut short ends at the first byte that does not continue it, and so not
    // behind the final zero.
    const int size = character_size(*position++);
    for (int i = 1; i < size && continues(*position); ++i)
        ++position;
    return position;
}

// The bytes C3 A9 21 are two characters and three bytes. A null text gives 0 for both.
long charset_utf8_count(const char* text, long* bytes) {
    long characters = 0;
    const char* position = text;
    for (; position && *position; ++characters)
        position = next_character(position);
    if (bytes)
        *bytes = position - text;
    return characters;
}

char* charset_utf8_offset(const char* position, long characters, long* byteoffset) {
    const char* const start = position;
    if (!position)
        return nullptr;
    for (; characters > 0 && *position; --characters)
        position = next_character(position);
    // Going back has no stop of its own: the caller has to know that this many characters lie
    // before the position. From behind C3 A9 one step passes A9, which continues, and halts at C3.
    // The byte offset is then negative.
    for (; characters < 0; ++characters) {
        --position;
        while (continues(*position))
            --position;
    }
    if (byteoffset)
        *byteoffset = position - start;
    return const_cast<char*>(position);
}

// `encoded` needs three bytes for each byte of the text and one more for the zero, as nothing here
// checks its size.
long charset_urlencode(const char* text, char* encoded) {
    if (!text || !encoded)
        return KERR_GENERIC;
    static const char digits[] = "0123456789ABCDEF";
    for (; *text; ++text) {
        const unsigned char byte = *text;
        // All bytes from 0x7B up are escaped, so a UTF-8 letter goes out byte by byte: C3 A9
        // becomes "%C3%A9", and a space "%20". The byte is unsigned, or those above 127 would
        // compare as negative.
        if (byte < 0x20 || byte >= 0x7B || strchr(" \"#%'():<>[\\]^", byte)) {
            *encoded++ = '%';
            *encoded++ = digits[byte >> 4];
            *encoded++ = digits[byte & 15];
        } else {
            *encoded++ = byte;
        }
    }
    *encoded = 0;
    return KERR_NONE;
}

// UTF-16 units of a text, ended with a zero; null when it is not UTF-8.
static uint16_t* units_of(const char* text, int32_t length, int32_t* count) {
    // No text has more units than bytes.
    auto* units = static_cast<uint16_t*>(sysmem_newptr(2 * ((uint64_t)length + 1)));
    if (!units)
        return nullptr;
    UErrorCode status = U_ZERO_ERROR;
    // The capacity includes the final zero, but `count` does not. Broken UTF-8 makes ICU report a
    // failure, and the block is dropped.
    u_strFromUTF8((UChar*)units, length + 1, count, text, length, &status);
    if (U_SUCCESS(status))
        return units;
    sysmem_freeptr(units);
    return nullptr;
}

// The composed form as UTF-8, or null.
static char* conformed_text(const uint16_t* units, int32_t count, long* length) {
    // Up to three units for one, and up to three UTF-8 bytes for each of those, make nine; within
    // this bound all sizes below fit 32 bits.
    if (count > INT32_MAX / 9)
        return nullptr;
    UErrorCode status = U_ZERO_ERROR;
    const UNormalizer2* composer = unorm2_getNFCInstance(&status);
    // Composing never takes more than three units for one.
    const int32_t capacity = 3 * count + 1;
    auto* composed = static_cast<UChar*>(sysmem_newptr(2 * (uint64_t)capacity));
    if (!composed)
        return nullptr;
    // An ICU call does nothing when it is given a failed status, so one test after this call also
    // covers the fetch of the composer.
    const int32_t composed_count =
        unorm2_normalize(composer, (const UChar*)units, count, composed, capacity, &status);
    int32_t size = 0;
    char* text = nullptr;
    if (U_SUCCESS(status)) {
        // The first call has no room and just measures, so an overflow is its normal outcome. The
        // status has to be reset before the second call, which would otherwise do nothing.
        u_strToUTF8(nullptr, 0, &size, composed, composed_count, &status);
        if (status == U_BUFFER_OVERFLOW_ERROR || U_SUCCESS(status)) {
            status = U_ZERO_ERROR;
            text = static_cast<char*>(sysmem_newptr((uint64_t)size + 1));
            if (text)
                u_strToUTF8(text, size + 1, &size, composed, composed_count, &status);
        }
    }
    sysmem_freeptr(composed);
    // The second call can fail as well, and then its half-written text must not get out.
    if (text && U_FAILURE(status)) {
        sysmem_freeptr(text);
        text = nullptr;
    }
    if (text)
        *length = size;
    return text;
}

long zubstring_conform(const char* text, long length, char** conformed, long* size) {
    // 0 means that there is no new text and the caller keeps its own. ASCII is already composed
    // and ends here.
    if (!text || !conformed || length <= 0 || is_ascii(text, strnlen(text, length)))
        return 0;
    const size_t whole = strlen(text);
    if (whole > INT32_MAX / 9)
        return 0;
    int32_t count;
    uint16_t* units = units_of(text, whole, &count);
    if (!units)
        return 0;
    long composed_length;
    char* composed = conformed_text(units, count, &composed_length);
    sysmem_freeptr(units);
    if (!composed)
        return 0;
    *conformed = composed;
    // Counts the final zero: "e" with a combining acute accent, the bytes 65 CC 81, becomes C3 A9
    // and a size of 3.
    if (size)
        *size = composed_length + 1;
    return 1;
}

char* UnicodeToUTF8(const uint16_t* units, long count, long* length) {
    if (length)
        *length = 0;
    if (!units || count < 0)
        return nullptr;
    // A count of zero asks for the units up to the final zero, so units passed that way must have
    // one.
    if (!count)
        while (units[count])
            ++count;
    uint16_t bits = 0;
    for (long i = 0; i < count; ++i)
        bits |= units[i];
    long size = count;
    char* text;
    // The units joined by "or" stay below 0x80 only when each of them does. Such a text needs no
    // composing and is copied unit by unit, without ICU and its 32-bit limit.
    if (bits < 0x80) {
        text = static_cast<char*>(sysmem_newptr(count + 1));
        if (text) {
            for (long i = 0; i < count; ++i)
                text[i] = (char)units[i];
            text[count] = 0;
        }
    } else {
        text = count <= INT32_MAX ? conformed_text(units, count, &size) : nullptr;
    }
    if (text && length)
        *length = size;
    return text;
}

uint16_t* UTF8ToUnicode(const char* text, long* length) {
    if (length)
        *length = 0;
    const size_t size = text ? strlen(text) : 0;
    int32_t count = 0;
    // The strict bound leaves room for the length + 1 that units_of hands to ICU as a 32-bit
    // number.
    uint16_t* units = text && size < INT32_MAX ? units_of(text, size, &count) : nullptr;
    if (!units) {
        error("Attempting to convert non UTF-8 characters");
        units = static_cast<uint16_t*>(sysmem_newptr(2 * (size + 1)));
        if (!units)
            return nullptr;
        // The fallback keeps one unit for each byte, with a star for those beyond ASCII: a broken
        // two-byte letter becomes "**". A null text comes this way too and gives an empty one.
        for (size_t i = 0; i < size; ++i)
            units[i] = text[i] & 0x80 ? '*' : text[i];
        units[size] = 0;
        count = size;
    }
    if (length)
        *length = count;
    return units;
}

uint16_t* charset_utf8tounicode(const char* text, long* length) {
    return UTF8ToUnicode(text, length);
}

char* charset_unicodetoutf8(const uint16_t* units, long count, long* length) {
    return UnicodeToUTF8(units, count, length);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// Text and bytes of any origin.
#include "kernel/codecs/charset.h"
#include "kernel/codecs/fontinfo.h"
#include "tests/fuzz/readers.h"
#include "zub/base64.h"
#include "zub/path.h"
#include "zub/semver.h"
#include "zub/symbol.h"
#include "zub/sysfile.h"
#include "zub/sysmem.h"

#include <cstring>
#include <vector>

// Zeros are no text, but may be converted with it.
static bool is_utf8(std::string text) {
    for (char& c : text)
        c = c ? c : ' ';
    return charset_isvalidutf8(text.data(), (long)text.size(), nullptr);
}

void fuzz_encodings(std::string_view given) {
    const char* const text = given.data();
    const long length = (long)given.size();
    static symbol* const encodings[] = {ps_utf_8,      ps_utf_16,   ps_utf_16be,
                                        ps_utf_16le,   ps_macroman, ps_ms_ansi,
                                        ps_iso_8859_1, ps_us_ascii, ps_shift_jis};
    long ascii = 0;
    charset_whichencoding(text, length, &ascii);
    charset_isvalidutf8(text, length, &ascii);
    for (symbol* const from : encodings)
        for (symbol* const to : {ps_utf_8, ps_macroman, ps_utf_16}) {
            char* converted = nullptr;
            long size = 0;
            if (charset_convert(from, text, length, to, &converted, &size))
                continue;
            must(!converted[size - 1], "a converted text ends with a zero");
            if (to == ps_utf_8)
                must(is_utf8({converted, (size_t)size - 1}), "it is UTF-8");
            sysmem_freeptr(converted);
        }
    const std::string whole(given);
    long size = 0;
    sysmem_freeptr(charset_macromantoutf8(text, length, &size));
    sysmem_freeptr(charset_utf8tomacroman(text, length, &size));
    for (const uint32_t encoding : {0u, 1u, 0x100u}) {
        char* converted = nullptr;
        if (!fontinfo_convert(nullptr, text, length, encoding, &converted))
            sysmem_freeptr(converted);
        converted = nullptr;
        if (!fontinfo_reconvert(nullptr, text, length, encoding, &converted))
            sysmem_freeptr(converted);
    }
    size = 0;
    if (uint16_t* const units = charset_utf8tounicode(whole.c_str(), &size)) {
        long back = 0;
        char* const again = charset_unicodetoutf8(units, size, &back);
        must(again && is_utf8({again, (size_t)back}), "UTF-16 becomes UTF-8");
        sysmem_freeptr(again);
        sysmem_freeptr(units);
    }
    char* conformed = nullptr;
    if (zubstring_conform(whole.c_str(), length, &conformed, &size))
        sysmem_freeptr(conformed);
    std::vector<char> encoded(3 * strlen(whole.c_str()) + 1);
    charset_urlencode(whole.c_str(), encoded.data());
    long bytes = 0;
    const long characters = charset_utf8_count(whole.c_str(), &bytes);
    charset_utf8_offset(whole.c_str(), characters / 2, &bytes);
    semver version{};
    semver_parse(whole.c_str(), &version);
    semver_compare(version, version);
    semver_free(&version);
}

void fuzz_textfile(std::string_view given) {
    if (given.empty())
        return;
    const short folder = given_file(given.substr(1));
    sysfile* file = nullptr;
    must(!path_opensysfile("given", folder, &file, SYSFILE_READ), "the file is there");
    sysmem_handle const text = sysmem_newhandle(0);
    const long flags = given[0] & 15;
    const bool raw = given[0] & 16;
    if (!sysfile_readtextfile(file, text, given[0] & 32 ? 5 : 0,
                              flags | TEXT_ZERO | (raw ? TEXT_UNCONVERTED : 0))) {
        must(!(*text)[sysmem_handlesize(text) - 1], "a text that was read ends with a zero");
        if (!raw)
            must(is_utf8({*text, sysmem_handlesize(text) - 1}), "a text that was read is UTF-8");
    }
    sysmem_freehandle(text);
    sysfile_close(file);
}

void fuzz_base64(std::string_view given) {
    for (const long lines : {0, 1}) {
        void* bytes = nullptr;
        int32_t count = 0;
        if (!b64_dounencode(given.data(), (long)given.size(), &bytes, &count, lines))
            sysmem_freeptr(bytes);
        char* text = nullptr;
        must(!b64_doencode(given.data(), (long)given.size(), &text, &count, lines),
             "all bytes have a text");
        must(!b64_dounencode(text, count - 1, &bytes, &count, lines) &&
                 (given.empty() ||
                  (count == (long)given.size() && !memcmp(bytes, given.data(), given.size()))),
             "bytes come back from their text");
        sysmem_freeptr(bytes);
        sysmem_freeptr(text);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// Checking and converting texts between character sets.
#include "bench/support/yardstick.h"
#include "kernel/codecs/charset.h"
#include "zub/sysmem.h"

#include <unicode/unorm2.h>
#include <unicode/ustring.h>

#include <iconv.h>
#include <string>

// Times three operations on texts, each against a known counterpart: checking UTF-8 against ICU,
// conforming a file name against a plain copy, and converting from MacRoman against iconv. The
// first and the last share one document of about 100,000 bytes, which has a letter outside ASCII
// in each line.
static const std::string file_name = "/home/player/patches/set one/opening drone.zubpat";
static const std::string document = [] {
    std::string text;
    // Whole lines are added, so the text ends with a complete line, less than one line beyond the
    // limit.
    while (text.size() < 100000)
        text += "{ \"name\" : \"gr\u00fcner Klang\", \"box\" : [ 1.5, 2.25, \"cycle 440\" ] },\n";
    return text;
}();

static void check_document(benchmark::State& state) {
    for (auto _ : state)
        benchmark::DoNotOptimize(charset_isvalidutf8(document.data(), document.size(), nullptr));
}

static void measure_units(benchmark::State& state) {
    for (auto _ : state) {
        // Without a destination ICU only counts the UTF-16 units and reports a buffer overflow in
        // status. ICU functions return at once when status already holds an error, so it has to be
        // reset in each round.
        UErrorCode status = U_ZERO_ERROR;
        int32_t units;
        u_strFromUTF8(nullptr, 0, &units, document.data(), document.size(), &status);
        benchmark::DoNotOptimize(units);
    }
}

YARDSTICK("charset_isvalidutf8 of a document", check_document, "ICU, u_strFromUTF8", measure_units,
          1.0);

static void conform_name(benchmark::State& state) {
    char* conformed = nullptr;
    long size;
    for (auto _ : state)
        benchmark::DoNotOptimize(
            zubstring_conform(file_name.c_str(), file_name.size(), &conformed, &size));
}

static void copy_name(benchmark::State& state) {
    for (auto _ : state)
        benchmark::DoNotOptimize(std::string(file_name));
}

YARDSTICK("zubstring_conform of an ASCII name", conform_name, "std::string, copied", copy_name,
          1.0);

static void read_macroman(benchmark::State& state) {
    for (auto _ : state)
        sysmem_freeptr(charset_macromantoutf8(document.data(), document.size(), nullptr));
}

static void read_with_iconv(benchmark::State& state) {
    const iconv_t converter = iconv_open("UTF-8", "MACINTOSH");
    for (auto _ : state) {
        // A MacRoman character takes at most three bytes in UTF-8, so this size is enough for any
        // input.
        std::string utf8(3 * document.size(), 0);
        // iconv moves both pointers and lowers both counts, so all four are set anew for each
        // round. It takes a pointer to non-const but does not write to the input.
        char* in = const_cast<char*>(document.data());
        char* out = utf8.data();
        size_t in_left = document.size(), out_left = utf8.size();
        iconv(converter, &in, &in_left, &out, &out_left);
        benchmark::DoNotOptimize(out);
    }
    iconv_close(converter);
}

YARDSTICK("charset_macromantoutf8 of a document", read_macroman, "iconv", read_with_iconv, 1.0);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

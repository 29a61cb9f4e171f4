// The names behind the font numbers of old patchers.
#include "kernel/codecs/fontinfo.h"

#include "kernel/codecs/charset.h"
#include "zub/charset.h"
#include "zub/hashtab.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/stringutil.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <cstring>
#include <iconv.h>
#include <iterator>
#include <string>

// Translates between the font numbers of old files and font names, and turns text in old encodings
// into UTF-8. Two hash tables hold the numbers and names; fontinfo_init() fills them once from a
// table of ranges and a list of consecutive numbers, and fontinfo_add() runs it before it stores
// more. The lookups don't fill the tables: until then fontinfo_getname() answers Arial and
// fontinfo_getnumber() -1. The conversions use no tables: fontinfo_reconvert() gets Mac Roman
// bytes back from UTF-8 text and hands them to fontinfo_convert(), which works through iconv
// except for Mac Roman itself.
double g_zub_importfontscale = 1;
signed char g_zub_fontinfo_checkencoding = 1;

// Both ends belong to a range, and the rows cover 0 to 141 without gaps. Some names stand in
// several rows, so going from number to name and back needn't give the same number.
static constexpr struct {
    int16_t first, last;
    const char* name;
} s_low_numbers[] = {
    {0, 1, "Arial"},
    {2, 2, "Times New Roman"},
    {3, 3, "Arial"},
    {4, 4, "Courier New"},
    {5, 9, "Times New Roman"},
    {10, 10, "Arial"},
    {11, 11, "Wingdings"},
    {12, 12, "Baskerville Old Face"},
    {13, 19, "Arial"},
    {20, 20, "Times New Roman"},
    {21, 21, "Arial"},
    {22, 22, "Courier New"},
    {23, 23, "Symbol"},
    {24, 24, "Wingdings"},
    {25, 127, "Arial"},
    {128, 128, "MS Serif"},
    {129, 129, "Baskerville Old Face"},
    {130, 130, "MS Serif"},
    {131, 133, "MS Sans Serif"},
    {134, 134, "Courier"},
    {135, 135, "Modern"},
    {136, 136, "Roman"},
    {137, 137, "Script"},
    {138, 138, "Terminal"},
    {139, 139, "Arial"},
    {140, 140, "Times New Roman"},
    {141, 141, "Courier New"},
};

// Follows the last row above. The place in the list makes the number: "@Arial Unicode MS" is 142,
// "ADMUI3Lg" 144. A name put in the middle would renumber those behind it.
static constexpr int first_single = 142;
static constexpr const char* s_single_numbers[] = {
    "@Arial Unicode MS",
    "@MS Mincho",
    "ADMUI3Lg",
    "ADMUI3Sm",
    "Agency FB",
    "Algerian",
    "Arial Black",
    "Arial Narrow",
    "Arial Rounded MT Bold",
    "Arial Unicode MS",
    "Baskerville Old Face",
    "Bauhaus 93",
    "Bell MT",
    "Berlin Sans FB",
    "Berlin Sans FB Demi",
    "Bernard MT Condensed",
    "Blackadder ITC",
    "Bodoni MT",
    "Bodoni MT Black",
    "Bodoni MT Condensed",
    "Bodoni MT Poster Compressed",
    "Book Antiqua",
    "Bookman Old Style",
    "Bookshelf Symbol 7",
    "Bradley Hand ITC",
    "Britannic Bold",
    "Broadway",
    "Brush Script MT",
    "Calibri",
    "Californian FB",
    "Calisto MT",
    "Cambria",
    "Cambria Math",
    "Candara",
    "Castellar",
    "Centaur",
    "Century",
    "Century Gothic",
    "Century Schoolbook",
    "Chiller",
    "Colonna MT",
    "Comic Sans MS",
    "Consolas",
    "Constantia",
    "Cooper Black",
    "Copperplate Gothic Bold",
    "Copperplate Gothic Light",
    "Corbel",
    "Curlz MT",
    "Edwardian Script ITC",
    "Elephant",
    "Engravers MT",
    "Eras Bold ITC",
    "Eras Demi ITC",
    "Eras Light ITC",
    "Eras Medium ITC",
    "Estrangelo Edessa",
    "Felix Titling",
    "Fixedsys",
    "Footlight MT Light",
    "Forte",
    "Franklin Gothic Book",
    "Franklin Gothic Demi",
    "Franklin Gothic Demi Cond",
    "Franklin Gothic Heavy",
    "Franklin Gothic Medium",
    "Franklin Gothic Medium Cond",
    "Freestyle Script",
    "French Script MT",
    "Garamond",
    "Gautami",
    "Georgia",
    "Gigi",
    "Gill Sans MT",
    "Gill Sans MT Condensed",
    "Gill Sans MT Ext Condensed Bold",
    "Gill Sans Ultra Bold",
    "Gill Sans Ultra Bold Condensed",
    "Gloucester MT Extra Condensed",
    "Goudy Old Style",
    "Goudy Stout",
    "Haettenschweiler",
    "Harlow Solid Italic",
    "Harrington",
    "High Tower Text",
    "Impact",
    "Imprint MT Shadow",
    "Informal Roman",
    "Jokerman",
    "Juice ITC",
    "Kartika",
    "Kristen ITC",
    "Kunstler Script",
    "Latha",
    "Lucida Bright",
    "Lucida Calligraphy",
    "Lucida Console",
    "Lucida Fax",
    "Lucida Handwriting",
    "Lucida Sans",
    "Lucida Sans Typewriter",
    "Lucida Sans Unicode",
    "Magneto",
    "Maiandra GD",
    "Mangal",
    "Marlett",
    "Matura MT Script Capitals",
    "Microsoft Sans Serif",
    "Mistral",
    "Modern No. 20",
    "Monotype Corsiva",
    "MS Mincho",
    "MS Outlook",
    "MS Reference Sans Serif",
    "MS Reference Specialty",
    "MT Extra",
    "MV Boli",
    "Myriad Condensed Web",
    "Myriad Web",
    "Myriad Web Pro",
    "Myriad Web Pro Condensed",
    "Niagara Engraved",
    "Niagara Solid",
    "OCR A Extended",
    "Old English Text MT",
    "Onyx",
    "Palace Script MT",
    "Palatino Linotype",
    "Papyrus",
    "Parchment",
    "Perpetua",
    "Perpetua Titling MT",
    "Playbill",
    "Poor Richard",
    "Pristina",
    "Raavi",
    "Rage Italic",
    "Ravie",
    "Rockwell",
    "Rockwell Condensed",
    "Rockwell Extra Bold",
    "Script MT Bold",
    "Segoe UI",
    "Showcard Gothic",
    "Shruti",
    "Small Fonts",
    "Snap ITC",
    "Stencil",
    "Sydnie",
    "Sylfaen",
    "System",
    "Tahoma",
    "Tempus Sans ITC",
    "Trebuchet MS",
    "Tunga",
    "Tw Cen MT",
    "Tw Cen MT Condensed",
    "Tw Cen MT Condensed Extra Bold",
    "Verdana",
    "Viner Hand ITC",
    "VisualUI",
    "Vivaldi",
    "Vladimir Script",
    "Vrinda",
    "Webdings",
    "Wide Latin",
    "Wingdings 2",
    "Wingdings 3",
    "WST_Czec",
    "WST_Engl",
    "WST_Fren",
    "WST_Germ",
    "WST_Ital",
    "WST_Span",
};

// Null until fontinfo_init() has run, which takes this as the sign that there is something to do.
static _hashtab* s_number_to_name;
// The keys are names in lower case, so a search must go through fontinfo_lowersym(), too.
static _hashtab* s_name_to_number;

// Works on a copy, since the text of a symbol is shared by whoever holds it.
symbol* fontinfo_lowersym(symbol* name) {
    std::string text = name->name;
    lower_string(text.data());
    return gensym(text.c_str());
}

// Numbers are stored one higher: a table has no place for 0.
static void store(int16_t number, symbol* name) {
    // The step through uint16_t keeps negative numbers away from 0: -1 becomes 65535 and is stored
    // as 65536. Extended with its sign it would be -1, and one higher just the 0 that has no
    // place.
    const auto word = (uintptr_t)(uint16_t)number + 1;
    // The key here and the value in the next line are numbers dressed as pointers; nothing may
    // follow them.
    hashtab_storeflags(s_number_to_name, (symbol*)word, name, KFLAG_DATA);
    hashtab_storeflags(s_name_to_number, fontinfo_lowersym(name), (void*)word, KFLAG_DATA);
}

void fontinfo_init() {
    if (s_number_to_name)
        return;
    s_number_to_name = hashtab_new(0);
    s_name_to_number = hashtab_new(0);
    for (const auto& row : s_low_numbers)
        for (int number = row.first; number <= row.last; ++number)
            store((int16_t)number, gensym(row.name));
    for (size_t i = 0; i < std::size(s_single_numbers); ++i)
        store((int16_t)(first_single + i), gensym(s_single_numbers[i]));
    // These two come after the loops because they use keys that the loops have stored already:
    // "Arial Black" is also 148 in the list, and 3 is also Arial in the ranges.
    store(12077, gensym("Arial Black"));
    store(3, gensym("Geneva"));
}

// Filling the tables first makes sure that they exist, and that the built-in names don't come
// after the added one. The number is cut to 16 bits.
void fontinfo_add(void*, long number, symbol* name) {
    fontinfo_init();
    store((int16_t)number, name);
}

// The number is cut to 16 bits and raised by one as in store(), or the key wouldn't match. An
// unknown number gives Arial rather than null, so callers have a name to work with.
symbol* fontinfo_getname(long number) {
    void* name = nullptr;
    if (s_number_to_name &&
        !hashtab_lookup(s_number_to_name, (symbol*)((uintptr_t)(uint16_t)number + 1), &name))
        return (symbol*)name;
    return gensym("Arial");
}

// Undoes the shift of store(): the word 4 is number 3, and 65535 is 65534 before the cast and -2
// after it. As -1 stands for an unknown name, a font stored under -1 looks unknown, too.
long fontinfo_getnumber(symbol* name) {
    void* word = nullptr;
    if (!s_name_to_number || !name ||
        hashtab_lookup(s_name_to_number, fontinfo_lowersym(name), &word))
        return -1;
    return (int16_t)((uintptr_t)word - 1);
}

double fontinfo_getsize(long size) {
    return (double)size * g_zub_importfontscale;
}

long fontinfo_getencoding() {
    return 0;
}

long fontinfo_makefile() {
    return 0;
}

long fontinfo_makecode() {
    return 0;
}

long fontinfo_prefcheckencoding() {
    return g_zub_fontinfo_checkencoding;
}

// --- Text in the encodings of old systems

// What the C library calls them, by their old numbers; null for those that it doesn't know.
static const char* encoding_name(uint32_t encoding) {
    // 0 is missing here because fontinfo_convert() deals with it before it asks.
    switch (encoding) {
    case 1:
        return "SHIFT_JIS";
    case 2:
        return "BIG5";
    case 3:
        return "EUC-KR";
    case 7:
        return "MAC-CYRILLIC";
    case 25:
        return "GB2312";
    case 29:
        return "MAC-CENTRALEUROPE";
    case 0x201:
        return "ISO-8859-1";
    case 0x500:
        return "WINDOWS-1252";
    case 0x8000100:
        return "UTF-8";
    }
    return nullptr;
}

// On success the result is a block with a terminating zero that the caller frees with
// sysmem_freeptr(); on failure it stays null. `text` needs no zero at its end, but must have
// `length` bytes.
long fontinfo_convert(void* x, const char* text, long length, uint32_t encoding, char** result) {
    *result = nullptr;
    if (encoding == 0) { // Mac Roman
        // The copy supplies the terminating zero that the text itself may lack.
        const std::string whole(text, (size_t)length);
        *result = charset_macromantoutf8(whole.c_str(), -1, nullptr); // with its end
        return *result ? 0 : (long)KERR_GENERIC;
    }
    const char* const name = encoding_name(encoding);
    // An unknown encoding gets the same value that iconv_open() returns on failure, so one test
    // below covers both.
    const iconv_t converter = name ? iconv_open("UTF-8", name) : (iconv_t)-1;
    long code = KERR_GENERIC;
    if (converter != (iconv_t)-1) {
        // A character takes at most 4 bytes in UTF-8, so this holds one character for each byte
        // read: 10 bytes get room for 40, and one byte is kept back.
        std::string made((size_t)length * 4 + 1, 0);
        char* from = const_cast<char*>(text);
        char* to = made.data();
        size_t left = (size_t)length, room = made.size() - 1;
        // What can't be read becomes "?", as long as the rest can.
        while (iconv(converter, &from, &left, &to, &room) == (size_t)-1 && left && room) {
            // iconv() leaves `from` at the byte that it couldn't read and `to` behind what it has
            // written, so stepping over one byte lets the next round go on from there. A character
            // cut off at the end is replaced byte by byte.
            ++from;
            --left;
            *to++ = '?';
            --room;
        }
        iconv_close(converter);
        made.resize((size_t)(to - made.data()));
        // The string can't be handed out itself, as the caller frees the result with
        // sysmem_freeptr().
        if ((*result = (char*)sysmem_newptr(made.size() + 1))) {
            memcpy(*result, made.c_str(), made.size() + 1);
            code = 0;
        }
    }
    if (code)
        object_error(x, "error %ld converting text", code);
    return code;
}

// For text that was taken for Mac Roman though it was written in another encoding: going back to
// the bytes loses nothing that Mac Roman can express, and they are then read as what they are.
long fontinfo_reconvert(void* x, const char* text, long length, uint32_t encoding, char** result) {
    *result = nullptr;
    long count = 0;
    char* const bytes = charset_utf8tomacroman(text, length, &count);
    if (!bytes)
        return KERR_GENERIC;
    const long code = fontinfo_convert(x, bytes, count, encoding, result);
    // The bytes belong to this function, whether the conversion has worked or not.
    sysmem_freeptr(bytes);
    return code;
}

// Replaces the text in the handle, which must end with a zero. When converting or resizing fails,
// the old text stays.
void fontinfo_reconverthandle(void* x, char** text, uint32_t encoding) {
    char* made = nullptr;
    if (fontinfo_reconvert(x, *text, (long)strlen(*text), encoding, &made))
        return;
    // Resizing may move the block, so *text is read again for the copy.
    if (!sysmem_resizehandle(text, strlen(made) + 1))
        strcpy(*text, made);
    sysmem_freeptr(made);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// What each form of text and of bytes is read as, and how it is written again.
#include "kernel/codecs/charset.h"
#include "kernel/codecs/fontinfo.h"
#include "kernel/codecs/json.h"
#include "kernel/codecs/jsonlists.h"
#include "kernel/codecs/macroman.h"
#include "kernel/codecs/xmltext.h"
#include "kernel/codecs/xmltree.h"
#include "kernel/codecs/yaml.h"
#include "tests/support/counted.h"
#include "tests/support/toldcalls.h"
#include "zub/atom.h"
#include "zub/atomarray.h"
#include "zub/base64.h"
#include "zub/binarydata.h"
#include "zub/charset.h"
#include "zub/commonsyms.h"
#include "zub/compression.h"
#include "zub/dictionary.h"
#include "zub/dictobj.h"
#include "zub/fontinfo.h"
#include "zub/json.h"
#include "zub/object.h"
#include "zub/semver.h"
#include "zub/signedtext.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"
#include "zub/xmltree.h"
#include "zub/yaml.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {

// The fixture of the four tests below. Each gives tell_calls a text file from calls/ and a lambda,
// in which title names a section and CALL takes a call together with the values it has set.
// Outputs are often preset to 7, so that one the call left alone can be told from one it set to 0.
// Values named after a call in the same CALL are meant to be read once it has run, so their order
// matters.
class CodecCalls : public ToldCalls<KernelTest> {
protected:
    // Writes two digits for each byte, "\xc3\xa4" as c3a4, so that bytes which aren't valid text
    // can be told too. Null or a count below 1 gives an empty text, which lets the result of a
    // failed call be passed as it is. Without the cast to unsigned char a negative char would be
    // widened to ffffffc3 and cut to three digits by the small buffer.
    static std::string hex(const void* bytes, long count) {
        std::string text;
        char two[4];
        for (long i = 0; bytes && i < count; ++i) {
            snprintf(two, sizeof two, "%02x", ((const unsigned char*)bytes)[i]);
            text += two;
        }
        return text;
    }
};

} // namespace

TEST_F(CodecCalls, Charsets) {
    tell_calls(
        "tests/kernel/codecs/calls/charsets.txt",
        [&] {
            // In turn: ASCII; an umlaut and the euro sign in UTF-8; U+1D11E, which needs four
            // bytes there and two units in UTF-16; two bytes that aren't UTF-8; "ab" in UTF-16
            // with the high byte first and with the low byte first; a letter with a combining
            // mark; a sequence cut after its first byte; and one unit with the low byte first.
            // Those with zeros need their size given, or the string would end at the first zero.
            const std::string texts[] = {"plain",
                                         "\xc3\xa4\xe2\x82\xac",
                                         "\xf0\x9d\x84\x9e",
                                         "\x8a\xdb",
                                         std::string("\0a\0b", 4),
                                         std::string("a\0b\0", 4),
                                         "a\xcc\x88",
                                         "\xc3",
                                         std::string("a\0", 2)};
            const char* const names[] = {"utf-8",      "utf-16",   "utf-16be", "utf-16le",
                                         "iso-8859-1", "us-ascii", "macroman", "shift_jis"};
            for (const std::string& text : texts)
                for (const char* from : names) {
                    // Converts one text from one encoding to all eight and puts the results on a
                    // single line, the bytes as hex or, where the call failed, its error number.
                    // With 9 texts and 8 encodings to read them as, that makes 72 titles for 576
                    // conversions. Both outputs are new for each target, so a failure can't show
                    // or free the bytes of the one before.
                    const auto convert = [&] {
                        std::string all;
                        for (const char* to : names) {
                            char* converted = nullptr;
                            long length = 7;
                            const long failed =
                                charset_convert(gensym(from), text.data(), (long)text.size(),
                                                gensym(to), &converted, &length);
                            all += std::string(" ") + to + " " +
                                   (failed ? std::to_string(failed) : hex(converted, length));
                            sysmem_freeptr(converted);
                        }
                        return all;
                    };
                    title(hex(text.data(), (long)text.size()) + " as " + from + convert());
                    posted();
                }
            title("nothing");
            char* converted = nullptr;
            long length = 7;
            symbol* const utf8 = gensym("utf-8");
            for (symbol* const other : {gensym("binary"), gensym("unknown")}) {
                CALL(charset_convert(other, "a", 1, utf8, &converted, &length), length, converted);
                CALL(charset_convert(utf8, "a", 1, other, &converted, &length), length, converted);
            }
            // One argument at a time is null, or the size is 0, while the others are usable, so
            // each case shows on its own what the call returns for it. length isn't set back in
            // between: what is told may be left from an earlier call, and a call moved elsewhere
            // may change the expected text.
            CALL(charset_convert(nullptr, "a", 1, utf8, &converted, &length), length);
            CALL(charset_convert(utf8, nullptr, 1, utf8, &converted, &length), length);
            CALL(charset_convert(utf8, "a", 0, utf8, &converted, &length), length);
            CALL(charset_convert(utf8, "a", 1, utf8, nullptr, &length), length);
            CALL(charset_convert(utf8, "a", 1, utf8, &converted, nullptr), converted);
            sysmem_freeptr(converted);
            CALL(charset_macromantoutf8(nullptr, 5, &length), length);
            CALL(charset_macromantoutf8_sym(nullptr));
            CALL(charset_macromantoutf8_sym(gensym("plain and more")),
                 charset_macromantoutf8_sym(gensym("plain \x8a")));
            CALL(charset_isvalidutf8(nullptr, 5, &length));
            CALL(charset_whichencoding(nullptr, 5, &length));
            CALL(charset_utf8_count(nullptr, &length), length);
            CALL(charset_utf8_offset(nullptr, 1, &length));
            CALL(charset_urlencode(nullptr, nullptr));

            title("which it is");
            std::vector<std::string> unknown(std::begin(texts), std::end(texts));
            // These lie at the borders of UTF-8: 0x7F is the last single byte, C2 80 and DF BF the
            // first and last pair, E0 A0 80 and EF BF BF the ends of three bytes, F0 90 80 80 the
            // first of four. C1 and F5 can't start a character, 80 can't stand alone, and E2 82
            // lacks its third byte. FE FF and FF FE are the byte order marks of UTF-16.
            for (const char* lead :
                 {"\x7f", "\xc1\x80", "\xc2\x80", "\xdf\xbf", "\xe0\xa0\x80", "\xef\xbf\xbf",
                  "\xf0\x90\x80\x80", "\xf4\x80\x80\x80", "\xf5\x80\x80\x80", "\x80", "\xe2\x82",
                  "\xfe\xff", "\xff\xfe", "\xfe", "\xe2\x82x"})
                for (const char* start : {"", "1234567", "12345678"}) {
                    // The starts put the bytes at offsets 0, 7 and 8, so that a sequence at 7 lies
                    // across the border between the first eight bytes and the next. Each is added
                    // once at the very end of the text and once with letters behind it, as a cut
                    // sequence can look different when more follows. 15 leads give 90 texts.
                    unknown.push_back(std::string(start) + lead);
                    unknown.push_back(std::string(start) + lead + "end");
                }
            // Builds texts with a known share of zeros, first at the end and then, turned round,
            // at the start. The sizes lie close to each other so that the share changes a little:
            // 2 zeros are just over, exactly and just under a twentieth of 39, 40 and 41 bytes,
            // and 1 zero does the same round a hundredth of 99, 100 and 101. The byte 0x8A keeps
            // each text from being plain ASCII or valid UTF-8.
            for (const int zeros : {1, 2, 9, 11})
                for (const int size : {20, 39, 40, 41, 42, 99, 100, 101, 200})
                    for (const char* letter : {"\x8a", "a"}) {
                        std::string text(size, letter[0]);
                        text[0] = '\x8a';
                        for (int i = 0; i < zeros; ++i)
                            text[size - 1 - i] = 0;
                        unknown.push_back(text);
                        std::reverse(text.begin(), text.end());
                        text[size - 1] = '\x8a';
                        unknown.push_back(text);
                    }
            for (const std::string& text : unknown) {
                long ascii = 7;
                // At most 20 bytes are written out, so that a text of 200 doesn't fill the line
                // with 400 digits; the full size stands beside them.
                CALL(charset_whichencoding(text.data(), (long)text.size(), &ascii),
                     hex(text.data(), std::min((long)text.size(), 20l)), (long)text.size(), ascii);
                // With -1 in place of a size, the end has to be found from the closing zero. Texts
                // with zeros inside are therefore shorter here than in the call above, and those
                // that start with a zero are empty. The same goes for the two checks for UTF-8,
                // once with the size and once without.
                CALL(charset_whichencoding(text.c_str(), -1, nullptr),
                     charset_isvalidutf8(text.data(), (long)text.size(), nullptr),
                     charset_isvalidutf8(text.c_str(), -1, &ascii), ascii);
            }

            title("character by character");
            for (const char* text :
                 {"a\xc3\xa4\xe2\x82\xac\xf0\x9d\x84\x9ez", "", "\xc3", "\x80\x80"}) {
                long bytes = 7;
                CALL(charset_utf8_count(text, &bytes), bytes);
                // The first text has five characters in 1 + 2 + 3 + 4 + 1 = 11 bytes, so 5 steps
                // reach its end and 6 would go past it. Offsets are told rather than pointers,
                // which differ from run to run.
                for (long n = 0; n < 7; ++n) {
                    CALL((long)(charset_utf8_offset(text, n, &bytes) - text), n, bytes);
                    // Steps back from the end, only in the text that starts with a and has five
                    // characters. The limit of 5 keeps the walk inside it: the call gets no start
                    // of the text, so a sixth step would read in front of it.
                    if (*text == 'a')
                        CALL((long)(charset_utf8_offset(text + strlen(text), -std::min(n, 5l),
                                                        &bytes) -
                                    text),
                             bytes);
                }
                // A byte takes up to three characters as %XX, so the longest text here, of 11
                // bytes, needs 33 and the zero.
                char encoded[64];
                CALL(charset_urlencode(text, encoded), encoded);
                long count = 7;
                // Goes to UTF-16 and back. The count is in units, so hex gets two bytes for each
                // and two more for the closing zero unit. On the way back the same variable is
                // both the size given and the size returned, which works because it is passed by
                // value first.
                uint16_t* const units = charset_utf8tounicode(text, &count);
                CALL(count, hex(units, 2 * count + 2));
                char* const back = charset_unicodetoutf8(units, count, &count);
                CALL(back, count);
                sysmem_freeptr(back);
                sysmem_freeptr(units);
                char* conformed = nullptr;
                CALL(zubstring_conform(text, (long)strlen(text), &conformed, &count), conformed,
                     count);
                sysmem_freeptr(conformed);
            }
            std::string bytes;
            for (int c = 1; c < 256; ++c)
                bytes += (char)c;
            char encoded[1000];
            // Takes the bytes 1 to 255 in five pieces of 51, each at most 153 characters once
            // encoded. Zero is left out because it would end the text.
            for (int i = 0; i < 255; i += 51)
                CALL(charset_urlencode(bytes.substr(i, 51).c_str(), encoded), encoded);
            char* conformed = nullptr;
            // The sizes cut the text on purpose: 1 keeps the a and drops its combining mark, 3
            // takes both, as the mark has two bytes. For "plain" they leave "p" and "pla".
            for (const char* text : {"a\xcc\x88", "plain"})
                for (const long size : {0, 1, 3}) {
                    CALL(zubstring_conform(text, size, &conformed, &length), conformed, length);
                    // The pointer is set to null as it is freed, so that a call which fails in the
                    // next round neither shows nor frees the old text again.
                    sysmem_freeptr(std::exchange(conformed, nullptr));
                }
            CALL(zubstring_conform(nullptr, 1, &conformed, &length),
                 zubstring_conform("a", 1, nullptr, &length));
            const uint16_t ascii[] = {'a', 'b', 0}, other[] = {0x61, 0x308, 0}, none[] = {0};
            // With 1 only the first unit is taken, although more follow in two of the arrays; in
            // the third it is the closing zero itself. With -1 the end has to be found from that
            // zero, so each array needs one.
            for (const uint16_t* units : {ascii, other, none})
                for (const long count : {-1, 0, 1}) {
                    char* const text = charset_unicodetoutf8(units, count, &length);
                    CALL(text, count, length);
                    sysmem_freeptr(text);
                }
            CALL(charset_unicodetoutf8(nullptr, 1, &length));
            // The first unit is read below, so even for a null text the call has to return a
            // buffer that holds at least the closing zero.
            uint16_t* const nothing = charset_utf8tounicode(nullptr, &length);
            CALL(length, (long)nothing[0]);
            sysmem_freeptr(nothing);

            title("Mac Roman");
            // Takes the upper half of Mac Roman in four rows of 32 characters. Each needs at most
            // three bytes in UTF-8, so 97 is enough for a row and its zero. The text is then
            // turned back, and the first 32 bytes have to be the row again; the calls get sizes,
            // so nothing depends on a zero in between.
            for (int first = 0x80; first < 0x100; first += 0x20) {
                std::string row;
                for (int c = first; c < first + 0x20; ++c)
                    row += (char)c;
                char utf8text[97] = "", back[97] = "";
                const size_t count = macroman_to_utf8(row.data(), row.size(), utf8text);
                CALL((long)count, first, hex(utf8text, (long)count));
                CALL(utf8_to_macroman(utf8text, count, back), std::string(back, 0x20) == row);
            }
            // Texts that have no Mac Roman form or are broken: sequences cut short or with a wrong
            // byte inside, U+1D11E, a Cyrillic letter, and C1 80, which is a longer form than
            // UTF-8 allows. They are at most four bytes, so the room is ample. Only the result is
            // told, not what was written.
            char room[8];
            for (const char* text :
                 {"\xc3", "\xc3x", "\xe2\x82", "\xe2x\x82", "\xe2\x82x", "\xf0\x9d\x84\x9e",
                  "\xd0\x90", "\xc2\x80", "\xc1\x80", "\xef\xbf\xbf"})
                CALL(utf8_to_macroman(text, strlen(text), room), hex(text, (long)strlen(text)));

            title("texts and fonts of old files");
            for (const uint32_t encoding :
                 {0u, 1u, 2u, 3u, 7u, 25u, 29u, 0x201u, 0x500u, 0x8000100u, 99u})
                for (const char* text : {"a\xc4\x80 b", "\xa4\xa2", "plain"}) {
                    // The pointer is cleared again before the second call, or a failure there
                    // would have the first text shown and freed twice.
                    char* made = nullptr;
                    CALL(fontinfo_convert(nullptr, text, (long)strlen(text), encoding, &made),
                         (long)encoding, made);
                    sysmem_freeptr(made);
                    made = nullptr;
                    CALL(fontinfo_reconvert(nullptr, "\xc3\xa4 x", 4, encoding, &made), made);
                    sysmem_freeptr(made);
                    // Four bytes of text and the zero make 5. The conversion works on the handle
                    // itself, and as its block may move when it changes size, the text is read
                    // through the handle again afterwards and not through a pointer kept from
                    // before.
                    char** const handle = sysmem_newhandle(5);
                    strcpy(*handle, "\xc3\xa4 x");
                    CALL(fontinfo_reconverthandle(nullptr, handle, encoding), *handle);
                    sysmem_freehandle(handle);
                }
            fontinfo_init();
            // Takes font numbers to names and back, so that a number which doesn't survive the way
            // there and back shows in the line. Negative ones and those beyond 16 bits, 65535
            // being the last that fits, are among them.
            for (const long number :
                 {0, 1, 2, 3, 4, 20, 21, 22, 23, 1024, 12077, 32767, -1, -5, 65535, 99999})
                CALL(fontinfo_getname(number), number,
                     fontinfo_getnumber(fontinfo_getname(number)));
            CALL(fontinfo_getnumber(nullptr), fontinfo_getnumber(gensym("no such font")),
                 fontinfo_getnumber(gensym("GENEVA")));
            CALL(fontinfo_getsize(10), fontinfo_getencoding(), fontinfo_makefile(),
                 fontinfo_makecode(), fontinfo_prefcheckencoding());
            _dictionary* d = nullptr;
            CALL(dictionary_yaml_init());
            CALL(dictionary_read_yaml("a", 0, &d), dictionary_write_yaml(d, "a", 0));
        },
        3);
}

TEST_F(CodecCalls, BytesAsText) {
    tell_calls(
        "tests/kernel/codecs/calls/bytes.txt",
        [&] {
            // As 7 is odd, i * 7 takes each of the 256 byte values once within the 256 bytes, in
            // an order that isn't simply rising.
            std::string all;
            for (int i = 0; i < 256; ++i)
                all += (char)(i * 7);
            // 0 to 4 go round one group of base64, which takes three bytes and is filled up when
            // there are fewer. 48 bytes fill 16 groups, 64 letters; 47 needs filling up, and 49
            // starts a 17th group.
            for (const long size : {0, 1, 2, 3, 4, 47, 48, 49, 256}) {
                title(std::to_string(size) + " bytes");
                for (const long lines : {0, 1}) {
                    char* text = nullptr;
                    int32_t length = 7;
                    CALL(b64_doencode(all.data(), size, &text, &length, lines), lines, length,
                         std::string(text));
                    void* back = nullptr;
                    int32_t count = 7;
                    // The closing zero is counted in length and mustn't be decoded. The sizes are
                    // compared before memcmp, so a wrong count gives false and doesn't make it
                    // read past the shorter block.
                    CALL(b64_dounencode(text, length - 1, &back, &count, lines), count,
                         count == size && !memcmp(back, all.data(), size));
                    sysmem_freeptr(back);
                    sysmem_freeptr(text);
                }
                char* text = nullptr;
                int32_t length = 7;
                CALL(b64_encode_nonl(all.data(), size, &text, &length), length);
                void* back = nullptr;
                int32_t count = 7;
                CALL(b64_unencode_nonl(text, length - 1, &back, &count), count);
                sysmem_freeptr(back);
                sysmem_freeptr(text);

                _dictionary* const d = dictionary_new();
                CALL(
                    binarydata_appendtodictionary(all.data(), size, gensym("a"), gensym("kind"), d),
                    json(d));
                // The list still belongs to the dictionary, so it is not freed here and d has to
                // live until it has been decoded.
                void* array = nullptr;
                dictionary_getatomarray(d, gensym("a"), &array);
                uint64_t bytes = 7;
                symbol* kind = nullptr;
                // For size 0 the last value is false even if the counts agree: a count of 0 stops
                // the comparison before memcmp, as there may be no block to read.
                CALL(atomarray_decodebinarydata((_atomarray*)array, &back, &bytes, &kind),
                     (long)bytes, kind,
                     bytes == (uint64_t)size && bytes && !memcmp(back, all.data(), size));
                sysmem_freeptr(back);
                object_free(d);
                char* sum = nullptr;
                CALL(md5_hash(all.data(), size, &sum), sum);
                sysmem_freeptr(sum);
            }
            title("lists that aren't bytes");
            void* back = nullptr;
            uint64_t count = 7;
            symbol* kind = nullptr;
            // Three bytes are 24 bits, four letters of six, so the first list has a size that fits
            // its text. Each of the others differs in one way: too few letters, too many for one
            // byte, a sign that is no letter, a number in place of the text, a count of 0, a count
            // that is a float, no text, and nothing at all.
            for (const std::vector<atom>& atoms :
                 {std::vector<atom>{long_atom(3), symbol_atom("k"), symbol_atom("ABCD")},
                  {long_atom(3), symbol_atom("k"), symbol_atom("AB")},
                  {long_atom(1), symbol_atom("k"), symbol_atom("ABCD")},
                  {long_atom(3), symbol_atom("k"), symbol_atom("AB!D")},
                  {long_atom(3), symbol_atom("k"), long_atom(1)},
                  {long_atom(0), symbol_atom("k"), symbol_atom("ABCD")},
                  {float_atom(3), symbol_atom("k"), symbol_atom("ABCD")},
                  {long_atom(3), symbol_atom("k")},
                  {}}) {
                _atomarray* const array = atomarray_new((long)atoms.size(), (atom*)atoms.data());
                CALL(atomarray_decodebinarydata(array, &back, &count, &kind), describe(atoms),
                     (long)count, kind, hex(back, (long)count));
                sysmem_freeptr(back);
                CALL(atomarray_decodebinarydata(array, nullptr, &count, &kind),
                     atomarray_decodebinarydata(array, &back, nullptr, &kind),
                     atomarray_decodebinarydata(array, &back, &count, nullptr),
                     atomarray_decodebinarydata(nullptr, &back, &count, &kind));
                object_free(array);
            }
            CALL(binarydata_appendtodictionary(nullptr, 1, gensym("a"), gensym("k"), nullptr));

            title("bits");
            // Four bytes have 32 bits, so 30 and 5 run past the end, and 40 is more than the 32
            // bits a value can hold. The bytes are made anew for each pair. Read from bit 8, 16
            // bits are the bytes 0x34 and 0x56 with the lower first, 0x5634 or 22068.
            for (const uint64_t first : {0, 3, 8, 13, 30})
                for (const long bits : {0, 1, 5, 16, 32, 40}) {
                    uint8_t some[4] = {0x12, 0x34, 0x56, 0x78};
                    CALL((long)getBitRange(some, 4, first, bits), (long)first, bits);
                    setBitRange(some, 4, first, bits, 0xA5A5A5A5);
                    CALL(hex(some, 4));
                }

            title("compressed texts");
            // One long run of the same digit, 308 characters in all, which compression makes much
            // shorter. The two handles start empty and are used for all the calls below, so each
            // call has to set the size anew and not add to what is there.
            const std::string json = "{\"a\":[" + std::string(300, '1') + "]}";
            sysmem_handle const text = sysmem_newhandle(0);
            sysmem_handle const again = sysmem_newhandle(0);
            for (const bool headless : {false, true}) {
                CALL(headless
                         ? compression_compressjson_headless(json.data(), (long)json.size(), text)
                         : compression_compressjson(json.data(), (long)json.size(), text),
                     headless, (long)sysmem_handlesize(text), *text);
                const long size = (long)sysmem_handlesize(text);
                // Both readers are tried on both forms, so each also gets the one that it wasn't
                // written for.
                CALL(compression_istextcompressedjson(*text, size));
                CALL(compression_decompressjson(*text, size, again),
                     (long)sysmem_handlesize(again));
                CALL(compression_decompressjson_headless(*text, size, again),
                     (long)sysmem_handlesize(again));
                // The copy lets the text be cut at will without changing the handle. Decompressing
                // gets a piece with a zero of its own, while the check after it gets the whole
                // text and a smaller size, so it has to go by that size.
                const std::string whole = *text;
                for (const size_t cut : {0ul, 10ul, 49ul, 50ul, 51ul, whole.size() / 2})
                    CALL(compression_decompressjson(whole.substr(0, cut).c_str(), (long)cut, again),
                         (long)cut, (long)sysmem_handlesize(again),
                         compression_istextcompressedjson(whole.data(), (long)cut));
            }
            std::string large;
            // The numbers stay below 1009 and follow no simple run, so they compress less well
            // than equal digits. The largest square, 19999 * 19999, is just under 400 million and
            // fits an int.
            for (int i = 0; i < 20000; ++i)
                large += std::to_string(i * i % 1009) + " ";
            compression_compressjson(large.data(), (long)large.size(), text);
            // The comparison reads the handle as a C string, so the result has to end with a zero.
            // Whether the handle's size counts that zero shows in the difference of the sizes, and
            // the 20000 numbers themselves stay out of the expected text.
            CALL(compression_decompressjson(*text, (long)sysmem_handlesize(text), again),
                 *again == large, (long)sysmem_handlesize(again) - (long)large.size());
            // Broken forms of a number, a point and letters: nothing, no point, nothing after the
            // point, letters that are no compressed data, a number too large for 32 bits, no
            // number, and a number of 0.
            for (const char* damaged : {"", "5", "5.", "5.ABCDEFG", "12345678901.A", "x.A", "0."})
                CALL(compression_decompressjson_headless(damaged, (long)strlen(damaged), again),
                     damaged, (long)sysmem_handlesize(again));
            CALL(compression_decompressjson(nullptr, 5, again),
                 compression_istextcompressedjson(nullptr, 5));
            sysmem_freehandle(text);
            sysmem_freehandle(again);

            title("keys");
            char* made = nullptr;
            long length = 7;
            // Two keys with both parts, then keys that lack the comma or a part, have no digits,
            // or end in 1 or 0. As a modulus, 1 would leave 0 for any input, and 0 would mean a
            // division by zero.
            for (const char* key : {"3,21", "7,21", "3", "3,", "3,1", "3,0", "x,y", ""}) {
                CALL(rsakey_apply(key, "\x05", 1, &made, &length), key, length, hex(made, length));
                sysmem_freeptr(std::exchange(made, nullptr));
            }
            CALL(rsakey_apply(nullptr, "a", 1, &made, &length),
                 rsakey_apply("3,21", nullptr, 1, &made, &length),
                 rsakey_apply("3,21", "a", 1, nullptr, &length),
                 rsakey_apply("3,21", "a", 1, &made, nullptr),
                 rsakey_apply("3,21", "a", -1, &made, &length));
            CALL(md5_hash(nullptr, 1, &made), md5_hash("a", 1, nullptr), md5_hash("a", -1, &made));
        },
        15);
}

TEST_F(CodecCalls, Json) {
    tell_calls(
        "tests/kernel/codecs/calls/json.txt",
        [&] {
            title("reading");
            // One reader takes all the texts, so what a failed one leaves behind, such as its
            // line, column and state, must not reach the next. The message is asked for once
            // before anything was read.
            jsonreader* const reader = jsonreader_new();
            char message[256] = "";
            CALL(jsonreader_errorstring(reader, "", message), message);
            // Longer than the 256 bytes of message, so an error behind this key can't be told with
            // the whole line in front of it.
            const std::string longkey(300, 'k');
            // First texts that are whole, with numbers at the edge of their range, escapes, a byte
            // order mark, a key given twice and surrogates in pairs and alone. Then texts that end
            // too early, at nearly each place where one can; then wrong signs, numbers and
            // escapes; then whole texts with more behind them. Those with line ends, a long key or
            // letters of two bytes show how the place of an error is counted.
            for (const std::string& text : std::vector<std::string>{
                     "{}",
                     "[]",
                     "[1,2.5,-3,0,-0,1e3,1E+2,1e-2,0.5e1]",
                     "[true,false,null]",
                     "[\"a\",\"\\u00e4\\n\\t\\\\\\\"\\/"
                     "\\b\\f\\r\",\"$1\",\"$1x\",\"$12\",\";\",\",\",\"\\u0024\"]",
                     "{\"a\":{\"b\":[{\"c\":1}]},\"d\":2}",
                     "\xEF\xBB\xBF{}",
                     "{\"a\":1,\"a\":2}",
                     " [ 1 , 2 ] ",
                     "[99999999999999999999,-1e999,1e-999]",
                     "[\"\\ud834\\udd1e\",\"\\ud834\",\"\\udd1e\",\"\\ud834\\u0041\"]",
                     "",
                     "{",
                     "[",
                     "{\"a\"",
                     "{\"a\":",
                     "{\"a\":1",
                     "{\"a\":1,",
                     "{\"a\":1,}",
                     "[1,",
                     "[1,]",
                     "[1 2]",
                     "{1:2}",
                     "{\"a\" 1}",
                     "{\"a\":1 \"b\":2}",
                     "{\"a\":}",
                     "}",
                     "]",
                     ",",
                     ":",
                     "\"a\"",
                     "1",
                     "tru",
                     "[tru]",
                     "[tr",
                     "[fals",
                     "[nul",
                     "[nulx]",
                     "[01]",
                     "[1.]",
                     "[.5]",
                     "[1e]",
                     "[1e",
                     "[-",
                     "[-]",
                     "[+1]",
                     "[1.5.2]",
                     "{\"a",
                     "[\"a\\x\"]",
                     "[\"\\u12",
                     "[\"\\u12g4\"]",
                     "[1]x",
                     "[1]]",
                     "{}{}",
                     "[\n1,\n\nx]",
                     "{\"" + longkey + "\":x}",
                     "{\"a\":[1,{\"b\":x}]}",
                     "[\"\xc3\xa4\", \xc3\xa4]",
                     "{\"key\":1,\n  \"other\" : [1,2,}",
                     "[\"a\nb\"]",
                     "{\"a\":1}  \xa0",
                     "\xa0[1]"}) {
                // Made anew for each text, so that after a failure the type isn't the one of the
                // text before.
                atom value = atom{};
                CALL(jsonreader_parse(reader, text.c_str(), &value), text, value.type,
                     atomisdictionary(&value) ? json((_dictionary*)value.value.as_obj)
                                              : std::string());
                // Has to come after the parse of the same text: the reader keeps only where it
                // stopped, and the text is handed in again to show that place.
                CALL(jsonreader_errorstring(reader, text.c_str(), message), message);
                CALL(reader->line, reader->column, reader->position, reader->state,
                     reader->final_mode);
                // json above was given dictionaries only, so lists are written here, item by item.
                // Strings get quotes, which tells "1" from the number 1, and "$1" from a
                // placeholder. The array is only looked at here; freeing value below takes it
                // along.
                if (atomisatomarray(&value)) {
                    const auto* const array = (_atomarray*)value.value.as_obj;
                    std::string all;
                    for (long i = 0; i < array->ac; ++i)
                        all += (atomisstring(array->av + i)
                                    ? "\"" + std::string(atom_getsym(array->av + i)->name) + "\""
                                    : describe(1, array->av + i)) +
                               " ";
                    CALL(array->ac, all);
                }
                if (value.type == ATYPE_OBJ)
                    object_free(value.value.as_obj);
                // Both return a pointer into the text, or null when they find no end, and are told
                // as an offset or -1. They see the broken texts too, so they can't count on
                // brackets that match.
                CALL((long)(json_skipobject(text.c_str())
                                ? json_skipobject(text.c_str()) - text.c_str()
                                : -1),
                     (long)(json_skipsection(text.c_str(), '[', ']')
                                ? json_skipsection(text.c_str(), '[', ']') - text.c_str()
                                : -1));
                std::vector<jsonlist> lists;
                const std::string rest = json_takelists(text, "", {"b", "list"}, lists);
                CALL(rest, (long)lists.size());
            }
            atom value = atom{};
            // The last call gets size 3, so it reads "[1]" and mustn't see the x behind it. Its
            // array is what value holds at the end, which is why it comes last and is freed below.
            CALL(jsonreader_parse(nullptr, "{}", &value), jsonreader_parse(reader, nullptr, &value),
                 jsonreader_parse(reader, "{}", nullptr),
                 jsonreader_parse_len(reader, "{}", -1, &value),
                 jsonreader_parse_len(reader, "{}", 0, &value),
                 jsonreader_parse_len(reader, "[1] x", 3, &value));
            object_free(value.value.as_obj);
            object_free(reader);

            title("lists taken out");
            for (const char* outer : {"", "patcher"})
                for (const std::string& inner : std::vector<std::string>{
                         "{\"boxes\":[{\"box\":{\"id\":\"a\",\"x\":{\"id\":\"no\"}}},{\"box\":{"
                         "\"id\":"
                         "\"b\"}}],\"n\":[1],\"lines\":[]}",
                         "{\"n\":{\"boxes\":[1]},\"boxes\":[1,2]}", "{\"boxes\":[1],\"boxes\":[2]}",
                         "{\"boxes\":5}", "{\"boxes\":[{\"box\":{\"id\":\"a\\n\"}}]}", "[1]"}) {
                    // Puts the same object one level down, under "patcher", behind another one
                    // that has a "boxes" of its own. That shows whether the search keeps to the
                    // object it was told to look in. "[1]" has no keys to find at all.
                    const std::string text =
                        *outer ? "{\"x\":{\"boxes\":[7]},\"patcher\":" + inner + "}" : inner;
                    std::vector<jsonlist> lists;
                    const std::string rest = json_takelists(text, outer, {"boxes", "lines"}, lists);
                    CALL(rest, text);
                    // The ids and pieces are views, which own no characters, so text has to stay
                    // as it is until they have been told.
                    for (const jsonlist& each : lists) {
                        std::string ids, pieces;
                        for (const std::string_view id : each.ids)
                            ids += std::string(id) + " ";
                        for (const std::string_view piece : each.pieces)
                            pieces += std::string(piece) + "|";
                        CALL(std::string(each.key), ids, pieces);
                    }
                }
            // The numbers have 48890 digits and 12000 commas, with the first 1 that is 60891
            // characters, so the list is long enough to show how it is cut into several pieces.
            std::string many = "{\"boxes\":[1";
            for (int i = 0; i < 12000; ++i)
                many += "," + std::to_string(i);
            std::vector<jsonlist> lists;
            // The text passed is a temporary and gone after this statement. Below only the sizes
            // of the pieces are read; their characters would need a text that lives on.
            const std::string rest = json_takelists(many + "]}", "", {"boxes"}, lists);
            std::string sizes;
            for (const std::string_view piece : lists.at(0).pieces)
                sizes += std::to_string(piece.size()) + " ";
            CALL(rest, sizes);

            title("writing");
            _dictionary* const inner = dictionary_new();
            dictionary_appendlong(inner, gensym("a\"b\nc"), 1);
            _atomarray* const array = atomarray_new(0, nullptr);
            atom one = long_atom(1);
            atomarray_appendatom(array, &one);
            atomarray_appendatom(array, &one);
            counted::alive = 0;
            void* const other = counted::make();
            object* const list = jsonlist_new(1);
            CALL(jsonlist_add(list, &one), jsonlist_add(list, &one));
            // One atom of nearly each kind, and odd ones: a symbol and an object that are null, a
            // type of 99, and an object that is neither dictionary nor list. The key in inner
            // holds a quote and a line end, which JSON has to escape.
            std::vector<atom> kinds = {atom{},
                                       long_atom(-5),
                                       long_atom(INT64_MIN),
                                       typed_atom(ATYPE_SEMI, 0),
                                       typed_atom(ATYPE_COMMA, 0),
                                       typed_atom(ATYPE_DOLLAR, 3),
                                       dollar_symbol_atom("1-\"x"),
                                       typed_atom(ATYPE_DOLLSYM, 0),
                                       typed_atom(ATYPE_SYM, 0),
                                       typed_atom(99, 0),
                                       object_atom(inner),
                                       object_atom(array),
                                       object_atom(other),
                                       object_atom(nullptr),
                                       object_atom(list)};
            // Numbers that are hard to write briefly and still exactly: 0.1 has no exact double,
            // 2.000000000000001 and 0.9999999999999999 differ from whole numbers only in the last
            // digits, and 9007199254740992 is 2 to the 53rd, beyond which doubles skip whole
            // numbers. Minus zero has a sign to keep, and NaN and the infinities have no form in
            // JSON.
            for (const double number : {0.,
                                        -0.,
                                        0.1,
                                        0.05,
                                        1e-20,
                                        1.5,
                                        2.000000000000001,
                                        0.9999999999999999,
                                        123456789.125,
                                        1e15,
                                        9007199254740992.,
                                        1e300,
                                        1. / 3,
                                        0.25,
                                        0.0625,
                                        0.09,
                                        100.01,
                                        1.00000001,
                                        (double)NAN,
                                        (double)INFINITY,
                                        -(double)INFINITY})
                kinds.push_back(float_atom(number));
            // Quotes and lengths lie round eight bytes: a quote as the eighth and as the ninth
            // character, and plain texts of 8 and 9. Signs such as ; and $1 are symbols here and
            // have to stay apart from the atoms of the same look above.
            for (const char* text :
                 {"", "plain", "12345678", "123456789", "1234567\"", "12345678\"",
                  "a\\b/c\n\r\t\b\f\x01", "$", "$1", "$1x", "$12", "$0", ";", ",", ";;",
                  "\xc3\xa4\xc3\xa4\xc3\xa4\xc3\xa4\xc3\xa4"})
                kinds.push_back(symbol_atom(text));
            for (atom& each : kinds) {
                jsonwriter* const writer = jsonwriter_new();
                char** output = nullptr;
                CALL(jsonwriter_writeatom(writer, &each), each.type);
                CALL(jsonwriter_getoutput(writer, &output), *output, writer->length,
                     (long)sysmem_handlesize(output));
                // The second atom is the one case in which the output is detached, so there it
                // outlives the writer and is freed here. For the others the writer keeps it, and
                // freeing it as well would do so twice. The comparison goes by address, so kinds
                // mustn't grow in this loop.
                if (&each == &kinds[1])
                    jsonwriter_detachoutput(writer, 1);
                object_free(writer);
                if (&each == &kinds[1])
                    sysmem_freehandle(output);
            }
            jsonwriter* const writer = jsonwriter_new();
            // With KFLAG_REF the dictionary only refers to the list, which is therefore freed on
            // its own below. The array and the empty dictionary are handed over and go with inner.
            // Freeing them here too would be once too often.
            dictionary_appendobject_flags(inner, gensym("list"), list, KFLAG_REF);
            dictionary_appendatomarray(inner, gensym("array"), array);
            dictionary_appenddictionary(inner, gensym("empty"), dictionary_new());
            CALL(jsonwriter_writedictionary(writer, inner));
            char** output = nullptr;
            CALL(jsonwriter_getoutput(writer, &output));
            for (const std::string& line : lines_of(*output))
                CALL(line);
            CALL(jsonwriter_writedictionary(nullptr, inner),
                 jsonwriter_writedictionary(writer, nullptr),
                 jsonwriter_writeatomarray(nullptr, array),
                 jsonwriter_writeatomarray(writer, nullptr), jsonwriter_writeatom(nullptr, &one),
                 jsonwriter_writeatom(writer, nullptr), jsonwriter_getoutput(nullptr, &output),
                 jsonwriter_getoutput(writer, nullptr));
            object_free(writer);
            object_free(list);
            object_free(inner);
            object_free(other);
        },
        20);
}

TEST_F(CodecCalls, Xml) {
    tell_calls("tests/kernel/codecs/calls/xml.txt", [&] {
        auto* const x = (xmltree_document*)object_new_typed(common_sym(nobox),
                                                            gensym("xmltree_document"), 0, nullptr);
        // The document as text, line by line, each passed through shown. It is asked for again
        // whenever the state is told, so it mustn't change the document.
        const auto text_of = [](xmltree_document* d) {
            std::string lines;
            for (const std::string& line : lines_of(xmltree_document_text(d)))
                lines += shown(line) + "\n";
            return lines;
        };
        // Holds x by reference, so x has to live for as long as state is set.
        state = [&] { return text_of(x); };
        // An escaped sign in an attribute, texts with an element, a comment and a CDATA section
        // between them; a header that names ISO-8859-1, in which the byte E4 is one letter, though
        // alone it isn't UTF-8; then elements left open or closed by another name, text without an
        // element, an attribute given twice, and spaces round a text.
        const char* const texts[] = {
            "<a b=\"1 2\" c='x&lt;y'>t1<d/>t2<!--com--ment--><![CDATA[<raw>]]></a>",
            "<?xml version=\"1.0\" encoding=\"ISO-8859-1\"?><?target data here?><r>\xe4</r>",
            "<a><b>one</b><b>two</b></a>",
            "<a>",
            "<a></b>",
            "plain",
            "",
            "<a b='1' b='2'/>",
            "<a>\n  x\n  y  \n</a>"};
        for (const char* text : texts) {
            CALL(xmltree_document_read_frombuffer(x, text, (long)strlen(text)), text);
            CALL(xmltree_document_print(x));
            // Takes out what was read, also the part read before an error, so the next text starts
            // with an empty document.
            xmltree_node_removeallchildren(&x->node);
        }
        CALL(xmltree_document_read_frombuffer(x, nullptr, 1),
             xmltree_document_read_frombuffer(x, "", -1));
        for (const char* encoding : {"utf-8", "utf-16", "iso-8859-1", "us-ascii", "other"}) {
            xmltree_document_createheader(x, gensym(encoding));
            void* const node = xmltree_document_createelement(x, gensym("n"));
            // The text holds a letter that ISO-8859-1 has and ASCII lacks, a character that
            // neither has and that takes two units in UTF-16, and a lone first byte that is no
            // character. The result is told as hex because most of these encodings aren't UTF-8.
            xmltree_node_appendchild(
                (xmltree_node*)node,
                (xmltree_node*)xmltree_document_createtextnode(x, "\xc3\xa4\xf0\x9d\x84\x9e\xc3"));
            xmltree_node_appendchild(&x->node, (xmltree_node*)node);
            const std::string written = xmltree_document_text(x);
            CALL(hex(written.data(), (long)written.size()), encoding);
            xmltree_node_removeallchildren(&x->node);
        }
        xmltree_document_createheader(x, nullptr);

        title("nodes");
        // A new element knows its document but has no place in the tree until it is appended or
        // inserted.
        const auto element = [x](const char* name) {
            return (xmltree_node*)xmltree_document_createelement(x, gensym(name));
        };
        xmltree_node *const root = &x->node, *const a = element("a"), *const b = element("b"),
                            *const c = element("c");
        CALL(xmltree_node_haschildnodes(root));
        CALL(xmltree_node_appendchild(root, a), xmltree_node_haschildnodes(root));
        CALL(xmltree_node_insertbefore(root, b, a));
        // b is a child of root and not of a, so there is no place in a to put c before.
        CALL(xmltree_node_insertbefore(a, c, b));
        // c goes under root first. Root under c, or a under itself, would then close a ring, and a
        // walk over the tree, such as the one that writes it, would find no end.
        CALL(xmltree_node_appendchild(root, c), xmltree_node_appendchild(c, root),
             xmltree_node_appendchild(a, a), xmltree_node_appendchild(nullptr, a),
             xmltree_node_appendchild(root, nullptr));
        // Links are told as true or false, since addresses differ from run to run. Each change has
        // to keep both directions and the ends of the list in step.
        CALL(a->level, c->level, a->parentnode == root, c->ownerdocument == x, b->nextsibling == a,
             a->previoussibling == b, root->firstchild == b, root->lastchild == a);
        xmltree_node* const d = element("d");
        CALL(xmltree_node_replacechild(root, d, b), d->nextsibling == a, a->previoussibling == d);
        CALL(xmltree_node_replacechild(root, a, a), xmltree_node_replacechild(root, nullptr, a),
             xmltree_node_replacechild(root, a, nullptr), xmltree_node_replacechild(nullptr, a, d),
             xmltree_node_replacechild(c, a, d));
        CALL(xmltree_node_removechild(root, c), xmltree_node_removechild(nullptr, c),
             xmltree_node_removechild(root, nullptr), xmltree_node_removechild(c, a));
        // The function answers whether the first node may stay in front of the second; with <=
        // equal names may keep their order. d was put before a above, so sorting by name has to
        // swap them and set the outer links anew, which are told last.
        CALL(xmltree_node_sortchildlist(
                 root,
                 (method) + [](xmltree_node* one, xmltree_node* two) -> long {
                     return strcmp(one->nodename->name, two->nodename->name) <= 0;
                 }),
             root->firstchild == a, root->lastchild == d, a->previoussibling, d->nextsibling);
        CALL(xmltree_node_sortchildlist(nullptr, nullptr), xmltree_node_sortchildlist(c, nullptr));
        for (const char* tag : {"a", "c", "none"}) {
            _linklist* const found = xmltree_document_getelementsbytagname(x, gensym(tag));
            CALL(linklist_getsize(found), tag);
            // Puts away the list but not the nodes in it: they belong to the document, and a is
            // used until the end of this test.
            linklist_chuck(found);
        }
        CALL(xmltree_element_getelementsbytagname(nullptr, gensym("a")),
             xmltree_element_getelementsbytagname(a, nullptr));
        CALL(xmltree_node_removeallchildren(nullptr), xmltree_node_clonenode(a));

        title("values");
        atom values[] = {long_atom(1),
                         float_atom(2.5),
                         symbol_atom("a b"),
                         typed_atom(ATYPE_COMMA, 0),
                         typed_atom(ATYPE_DOLLAR, 2),
                         dollar_symbol_atom("1x"),
                         object_atom(x),
                         object_atom(nullptr),
                         typed_atom(ATYPE_SYM, 0),
                         typed_atom(ATYPE_SEMI, 0)};
        symbol* const name = gensym("name");
        // Each count takes that many from the front: none, the long, then also the float and a
        // symbol with a space, then all ten with signs, objects and null. The space matters
        // because "a b" looks like two values once it is text.
        for (const long count : {0, 1, 3, 10}) {
            CALL(xmltree_element_setattribute(a, name, count, values), count);
            CALL(xmltree_element_getattribute_sym(a, name),
                 xmltree_element_getattribute_long(a, name),
                 xmltree_element_getattribute_float(a, name));
            auto* const node = (xmltree_node*)xmltree_element_getattributenode(a, name);
            CALL(xmltree_valuetext(node));
            // Both ways to get values: with null and 0 the call makes the room and the caller
            // frees it; otherwise it fills the room given. Two atoms and five characters are too
            // few for the longer values, which shows what happens then. The underscores reveal
            // what wasn't written, and the sixth character stays zero if the call keeps to 5.
            for (const bool given : {false, true}) {
                atom room[2] = {};
                long argc = given ? 2 : 0;
                atom* argv = given ? room : nullptr;
                CALL(xmltree_element_getattribute(a, name, &argc, &argv), argc);
                if (!given)
                    sysmem_freeptr(argv);
                char text[6] = "_____";
                long size = given ? 5 : 0;
                char* written = given ? text : nullptr;
                CALL(xmltree_node_getnodevalasstring(node, &size, &written), size, written);
                if (!given)
                    sysmem_freeptr(written);
            }
        }
        // Sets the value as text and reads it back as each type, where x is no number and 2.5 no
        // whole one. Only 2 longs are asked for although there is room for 3, so the last one
        // shows whether the call stops in time.
        for (const char* text : {"1 2.5 x", "", (const char*)nullptr}) {
            auto* const node = (xmltree_node*)xmltree_element_getattributenode(a, name);
            CALL(xmltree_node_setnodevalasstring(node, text));
            long longs[3] = {};
            float floats[3] = {};
            symbol* symbols[3] = {};
            CALL(xmltree_element_getattribute_long_array(a, name, 2, longs), longs[0], longs[1],
                 longs[2]);
            CALL(xmltree_element_getattribute_float_array(a, name, 3, floats), floats[1]);
            CALL(xmltree_element_getattribute_sym_array(a, name, 3, symbols), symbols[2]);
        }
        const long longs[] = {4, 5};
        CALL(xmltree_element_setattribute_long_array(a, name, 2, (long*)longs));
        CALL(xmltree_element_setattribute_float(a, name, 0.5f));
        CALL(xmltree_element_setattribute_sym(a, gensym("second"), gensym("two")));
        CALL(xmltree_element_setattribute_long_array(a, nullptr, 2, (long*)longs),
             xmltree_element_setattribute_long_array(nullptr, name, 2, (long*)longs),
             xmltree_element_setattribute_long_array(a, name, 2, nullptr));
        // Has the same name as an attribute that a holds already, so setting it has to deal with
        // the old one; the second call sets the very node that is there by then.
        auto* const other = (xmltree_attribute*)xmltree_document_createattribute(x, name);
        xmltree_node_nodevalue_long(&other->node, 77);
        CALL(xmltree_element_setattributenode(a, other),
             xmltree_element_setattributenode(a, other));
        CALL(xmltree_element_setattributenode(nullptr, other),
             xmltree_element_setattributenode(a, nullptr));
        // The second call looks for an attribute that the first has just removed.
        CALL(xmltree_element_removeattribute(a, gensym("second")),
             xmltree_element_removeattribute(a, gensym("second")));
        CALL(xmltree_element_removeattributenode(a, other),
             xmltree_element_removeattributenode(a, nullptr));
        long argc = 0;
        atom* argv = nullptr;
        CALL(xmltree_element_getattribute(a, name, &argc, &argv),
             xmltree_element_getattribute(nullptr, name, &argc, &argv),
             xmltree_node_getnodevalue(nullptr, nullptr, &argc, &argv),
             xmltree_node_getnodevalue(a, nullptr, nullptr, &argv),
             xmltree_node_getnodevalue(a, nullptr, &argc, nullptr),
             xmltree_node_nodevalue(nullptr, nullptr, 1, values),
             xmltree_node_setnodevalasstring(nullptr, "x"),
             xmltree_element_setattribute(a, nullptr, 1, values),
             xmltree_element_setattribute(nullptr, name, 1, values));

        title("characters");
        auto* const text = (xmltree_charnode*)xmltree_document_createtextnode(x, "abc");
        xmltree_node_appendchild(a, &text->node);
        // "abc" becomes "abcdef" with length 6, then "abc--def" with 8, and "abcdef" again.
        // Replacing 2 characters from 1, "bc", by "BCB" makes it "aBCBdef" with 7.
        CALL(xmltree_charnode_appenddata(text, "def"), text->length);
        CALL(xmltree_charnode_insertdata(text, 3, "--"), text->length);
        CALL(xmltree_charnode_deletedata(text, 3, 2), text->length);
        CALL(xmltree_charnode_replacedata(text, 1, 2, "BCB"));
        // With a length of 7, offset 6 is the last character, where only one of the two asked for
        // is left, 7 is the end and 8 lies past it. Inserting an empty text and deleting 0
        // characters leave the text alone, so the next offset meets the same one.
        for (const long offset : {-1, 0, 6, 7, 8}) {
            char* const part = xmltree_charnode_substringdata(text, offset, 2);
            CALL(part, offset);
            sysmem_freeptr(part);
            CALL(xmltree_charnode_insertdata(text, offset, ""),
                 xmltree_charnode_deletedata(text, offset, 0),
                 xmltree_charnode_replacedata(text, offset, -1, nullptr));
        }
        // The count goes far past the end. If it is cut to what is there, "aBCBd" with 5
        // characters is left.
        CALL(xmltree_charnode_deletedata(text, 5, 99), text->length);
        CALL(xmltree_charnode_appenddata(text, nullptr), text->length);
        // Data that could end its own node: "]]>" closes a CDATA section, and XML allows neither
        // "--" inside a comment nor a dash at its end. In plain text <, & and > need entities. The
        // same data goes into all three kinds of node.
        for (const char* data : {"a]]>b", "a--b-", "--", "<&>\"", "]]", "-"}) {
            xmltree_node_appendchild(a,
                                     (xmltree_node*)xmltree_document_createcdatasection(x, data));
            xmltree_node_appendchild(a, (xmltree_node*)xmltree_document_createcomment(x, data));
            xmltree_node_appendchild(a, (xmltree_node*)xmltree_document_createtextnode(x, data));
            // Carries the size of the data in and that of the escaped text out, so it is set anew
            // for each.
            long length = (long)strlen(data);
            char* const escaped = xmltree_convert_entities(data, &length);
            CALL(escaped, length);
            sysmem_freeptr(escaped);
        }
        // state reads x, so it has to go before the document is freed; otherwise telling it once
        // more would read freed memory.
        state = nullptr;
        object_free(x);
    });
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

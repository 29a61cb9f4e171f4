/*
 * Checks that sound file headers are written byte for byte, read back with the same meaning, and
 * refused when they are broken. The fixture's made writes a header to a file and returns its
 * bytes; parse puts bytes into a file and has them read into a t_soundfileinfo. Most tests pass
 * data from one to the other or start from hexadecimal text through bytes_of. The chunks that
 * parse leaves in the info belong to the caller, so free_chunks follows once a test is done with
 * them.
 */
#include "files/types/filetype.h"
#include "tests/support/folder.h"
#include "tests/support/stored.h"
#include "zub/soundfile.h"
#include "zub/symobject.h"
#include "zub/sysmem.h"

#include <cstdlib>
#include <cstring>
#include <random>
#include <tuple>

namespace {

class SoundFileHeaders : public FolderTest {
protected:
    // The info is cleared first, so its chunk pointers are null and not leftovers when the file is
    // refused early.
    long parse(const std::string& bytes, const char (&type)[5], t_soundfileinfo& info) {
        write("sound", bytes);
        info = {};
        return sndfile_info("sound", id(), filetype(type), &info);
    }
    // The header of the file that is made, as text of hexadecimal bytes.
    std::string made(const char (&type)[5], long size, long channels, long bytes, long rate,
                     uint32_t format) {
        sysfile* file = nullptr;
        EXPECT_EQ(path_createsysfile("made", id(), 0, &file), 0);
        // Calls within a test reuse the name "made". Cutting the file to nothing makes sure that a
        // refused header reads as "" and not as the one before.
        sysfile_seteof(file, 0);
        result = sndfile_writeheader(file, filetype(type), size, channels, bytes, rate, format);
        sysfile_close(file);
        return read("made");
    }
    // What the last call of made got from sndfile_writeheader.
    long result = 0;
};

// Expects digits in pairs, with spaces only in front of a pair: none inside one and none at the
// end, because after the spaces two digits are always taken.
std::string bytes_of(const char* hexadecimal) {
    std::string bytes;
    for (const char* at = hexadecimal; *at; at += 2) {
        while (*at == ' ')
            ++at;
        bytes += (char)strtol(std::string(at, 2).c_str(), nullptr, 16);
    }
    return bytes;
}

void free_chunks(t_soundfileinfo& info) {
    sysmem_freeptr(info.instrument);
    sysmem_freeptr(info.markers);
}

} // namespace

TEST_F(SoundFileHeaders, AreWrittenByteForByte) {
    // 44100 Hz as a number of 80 bits is 400e ac44 and zeros.
    const struct {
        const char (&type)[5];
        long size, channels, bytes;
        uint32_t format;
        const char* header;
    } cases[] = {
        {"AIFF", 400, 2, 2, SOUNDFORMAT_INTEGER,
         "464f524d 000001be 41494646 434f4d4d 00000012 0002 00000064 0010 400eac44000000000000"
         "53534e44 00000198 00000000 00000000"},
        {"AIFF", 400, 1, 4, SOUNDFORMAT_FLOAT32,
         "464f524d 000001d0 41494643 46564552 00000004 a2805140 434f4d4d 00000018 0001 00000064"
         "0010 400eac44000000000000 666c3332 0000 53534e44 00000198 00000000 00000000"},
        {"ULAW", 400, 1, 3, SOUNDFORMAT_INTEGER,
         "2e736e64 00000018 00000190 00000004 0000ac44 00000001"},
        {"WAVE", 400, 2, 2, SOUNDFORMAT_INTEGER,
         "52494646 b6010000 57415645 666d7420 12000000 0100 0200 44ac0000 10b10200 0400 1000 0000"
         "64617461 90010000"},
        {"WAVE", 400, 4, 4, SOUNDFORMAT_FLOAT32,
         "52494646 cc010000 57415645 666d7420 28000000 feff 0400 44ac0000 40c40a00 1000 2000 1600"
         "2000 0f000000 03000000 0000 1000 800000aa00389b71 64617461 90010000"},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.header);
        const std::string header =
            made(each.type, each.size, each.channels, each.bytes, 44100, each.format);
        EXPECT_EQ(result, 0);
        EXPECT_EQ(header, bytes_of(each.header));
        // And read again, with the samples behind it.
        t_soundfileinfo info;
        ASSERT_EQ(parse(header + std::string(each.size, 0), each.type, info), 0);
        EXPECT_EQ(info.samplerate, 44100);
        EXPECT_EQ(info.channels, each.channels);
        EXPECT_EQ(info.bytespersample, each.bytes);
        EXPECT_EQ(info.format, each.format);
        // The samples must begin right behind the header, as they were appended to it.
        EXPECT_EQ(info.dataoffset, (int64_t)header.size());
        EXPECT_EQ(info.frames, each.size / each.channels / each.bytes);
        EXPECT_EQ(info.bigendian, strcmp(each.type, "WAVE") != 0);
    }
    // An unknown type, no channels and no bytes a sample. Each has to fail before a single byte is
    // written.
    for (const auto& [type, channels, bytes] :
         {std::tuple("DATA", 1L, 2L), {"WAVE", 0L, 2L}, {"AIFF", 1L, 0L}}) {
        const char code[5] = {type[0], type[1], type[2], type[3], 0};
        EXPECT_EQ(made(code, 400, channels, bytes, 44100, SOUNDFORMAT_INTEGER), "");
        EXPECT_EQ(result, -1);
    }
}

TEST_F(SoundFileHeaders, TellMarkersAndLoops) {
    const std::string file = bytes_of(
        "464f524d 00000000 41494646 61626364 00000001 ff00" // an odd chunk, which nobody knows
        "4d41524b 0000001a 0002 0001 00000010 026162 00 0002 00000020 03616263 0003 0000"
        "494e5354 00000014 3c 05 00 7f 01 7f fffa 0001 0001 0002 0000 0000 0000"
        "434f4d4d 00000012 0001 00000002 0010 400eac44000000000000"
        "53534e44 0000000c 00000000 00000000 00010002");
    t_soundfileinfo info;
    ASSERT_EQ(parse(file, "AIFF", info), 0);
    EXPECT_EQ(info.frames, 2);
    ASSERT_TRUE(info.markers && info.instrument);
    uint16_t count, gain;
    uint32_t position;
    // The chunk keeps its header of 8 bytes, then comes the count, then the markers from 10 on.
    // The first takes 2 for the number, 4 for the position and 4 for its name, which is a length,
    // two letters and a zero. Another 2 for the second number lead to the second position, at 22,
    // which is why memcpy is used and not a cast.
    memcpy(&count, (char*)info.markers + 8, 2);
    memcpy(&position, (char*)info.markers + 10 + 2 + 4 + 4 + 2, 4);
    // Behind the header of 8 bytes are six single bytes, then the gain; fffa is -6.
    memcpy(&gain, (char*)info.instrument + 14, 2);
    // Plain comparisons hold on a machine with the lowest byte first only because the numbers in
    // the chunks have been turned round from the order of the file.
    EXPECT_EQ(count, 2);
    EXPECT_EQ(position, 32u);
    EXPECT_EQ((int16_t)gain, -6);
    // The chunk itself is 34 bytes with its header; the block that holds it has to be larger.
    EXPECT_GE(sysmem_ptrsize(info.markers), 272u);
    free_chunks(info);
}

TEST_F(SoundFileHeaders, RefuseWhatIsCutOrLies) {
    const struct {
        const char (&type)[5];
        const char* bytes;
        long result;
    } cases[] = {
        {"AIFF", "464f524d 00000000 41494658", -1}, // neither AIFF nor AIFC
        {"AIFF", "464f524d 00000000 41494646 4d41524b 7fffffff 0001", -1},
        {"AIFF", "464f524d 00000000 41494646 4d41524b 00000004 0009 0001", -1}, // nine markers
        {"AIFF",
         "464f524d 00000000 41494643 434f4d4d 00000018 0001 00000002 0010"
         "400eac44000000000000 61626364 0000",
         -1}, // unknown compression
        {"ULAW", "2e736e64 00000018 00000190 00000004 0000ac44 00000001", -1},         // no samples
        {"ULAW", "2e736e64 00000018 00000190 00000003 0000ac44 00000001 00010002", 0}, // some
        {"ULAW", "2e736e64 00000018 ffffffff 00000003 0000ac44 00000001 00010002", 0},
        {"ULAW", "2e736e64 00000018 00000000 00000009 0000ac44 00000001", -1},
        {"WAVE", "52494646 00000000 57415645 666d7420 30000000", -1}, // too long a format
        {"WAVE", "52494646 00000000 57415645 64617461 00000000", -1}, // none
        {"WAVE", "52494646 00000000 574156", -1},
        // An extensible format whose leading fields were written the other way round.
        {"WAVE",
         "52494646 00000000 57415645 666d7420 28000000 feff 0100 44ac0000 88580100 0200 1000"
         "1600 1000 01000000 00000001 0000 0010 800000aa00389b71 64617461 00000000",
         0},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.bytes);
        t_soundfileinfo info;
        EXPECT_EQ(parse(bytes_of(each.bytes), each.type, info), each.result);
        // Needed after a refusal too, since a chunk may have been read before the fault was met.
        free_chunks(info);
    }
}

// Cut anywhere and with any byte changed, a file is read or refused, never more.
TEST_F(SoundFileHeaders, SurviveDamage) {
    // The seed differs from run to run, so it goes into the trace: with it a failure can be
    // repeated.
    const unsigned seed = std::random_device{}();
    SCOPED_TRACE("seed " + std::to_string(seed));
    std::mt19937 random(seed);
    const char types[3][5] = {"AIFF", "ULAW", "WAVE"};
    for (const auto& type : types) {
        std::string whole = made(type, 64, 2, 2, 48000, SOUNDFORMAT_INTEGER) + std::string(64, 7);
        if (!strcmp(type, "AIFF"))
            whole.insert(12,
                         bytes_of("4d41524b 0000000a 0001 0001 00000010 0161"
                                  "494e5354 00000014 3c05007f017ffffa000100010002000000000000"));
        for (int i = 0; i < 150; ++i) {
            // Every third round cuts the file, to any length from 0 to one byte less than the
            // whole; the others keep it complete.
            std::string damaged = whole.substr(0, i % 3 ? whole.size() : random() % whole.size());
            // At most three bytes change, as the same place can be hit twice. An empty file is
            // left out because there is no remainder by 0.
            for (int n = 0; n < 3 && !damaged.empty(); ++n)
                damaged[random() % damaged.size()] = (char)random();
            t_soundfileinfo info;
            if (!parse(damaged, type, info)) {
                // An accepted file may claim only samples that lie within it, or whoever reads
                // them would run past the end.
                EXPECT_LE(info.dataoffset + info.datasize, (int64_t)damaged.size());
            }
            free_chunks(info);
        }
    }
}

// Every type of file with every kind of samples: its bytes, and what they are read as.
TEST_F(SoundFileHeaders, OfEveryFormatAreReadBack) {
    const struct {
        const char* name;
        uint32_t format;
        std::vector<long> bytes;
    } formats[] = {
        {"integers", SOUNDFORMAT_INTEGER, {1, 2, 3, 4, 8}},
        {"unsigned", SOUNDFORMAT_UNSIGNED, {1}},
        {"floats", SOUNDFORMAT_FLOAT32, {4}},
        {"floats", SOUNDFORMAT_FLOAT64, {8}},
        {"ulaw", SOUNDFORMAT_ULAW, {1}},
        {"alaw", SOUNDFORMAT_ALAW, {1}},
    };
    const auto as_text = [](uint32_t code) {
        std::string text;
        for (int shift = 24; shift >= 0; shift -= 8)
            text += (char)(code >> shift);
        // Codes whose first byte is not zero are shown as four letters, small ones as numbers.
        return text[0] ? text : std::to_string(code);
    };
    // Hides the fixture's member of the same name, so the code from made is not in the text. A
    // refused header shows as an empty line of bytes.
    std::string result;
    const auto tell = [&](const std::string& bytes, const char(&type)[5]) {
        t_soundfileinfo info;
        const long code = parse(bytes, type, info);
        result += "  read " + std::to_string(code);
        if (!code)
            result += ": " + std::string(info.name) + " " + as_text(info.filetype) + ", " +
                      std::to_string(info.samplerate) + " Hz, " + std::to_string(info.channels) +
                      " channels of " + std::to_string(info.bytespersample) + " bytes, " +
                      std::to_string(info.bytesperframe) + " a frame, " +
                      std::to_string(info.frames) + " frames, " + std::to_string(info.datasize) +
                      " bytes from " + std::to_string(info.dataoffset) + ", " +
                      as_text(info.format) + (info.bigendian ? ", big" : "");
        result += "\n";
        free_chunks(info);
    };
    const auto each = [&](const char(&type)[5]) {
        for (const auto& [name, format, sizes] : formats)
            for (const long bytes : sizes)
                for (const long channels : {1, 3}) {
                    // 48 bytes are whole frames for all combinations but one: 3 channels of 3
                    // bytes make 9 a frame, which leaves 3 bytes over.
                    const std::string header = this->made(type, 48, channels, bytes, 8000, format);
                    result += std::string(type) + ", " + std::to_string(channels) + " of " +
                              std::to_string(bytes) + " bytes, " + name + "\n  ";
                    // Unsigned, because a negative char would be widened and printed as ffffff80
                    // instead of 80.
                    for (const unsigned char c : header) {
                        char text[3];
                        snprintf(text, sizeof text, "%02x", c);
                        result += text;
                    }
                    result += "\n";
                    tell(header + std::string(48, 1), type);
                }
    };
    each("AIFF");
    each("ULAW");
    each("WAVE");
    for (const uint64_t encoding : {0, 1, 4, 5, 6, 7, 8, 200}) {
        result += "ULAW with encoding " + std::to_string(encoding) + "\n";
        // The samples are said to start at 1c, which is 28, four bytes behind the 24 written here,
        // and to be 16 bytes long. The 40 ones cover both and leave some over.
        tell(bytes_of("2e736e64 0000001c 00000010 000000") + (char)encoding +
                 bytes_of("0000ac44 00000001") + std::string(40, 1),
             "ULAW");
    }
    for (const char* compression : {"NONE", "sowt", "in24", "IN24", "in32", "IN32", "fl32", "FL32",
                                    "fl64", "FL64", "ulaw", "ULAW", "alaw", "ALAW", "mine"})
        for (const char* bits : {"0000", "0008", "0020", "0028"}) {
            // Only NONE is tried with each number of bits; the other names go with 32 alone.
            if (strcmp(bits, "0020") && strcmp(compression, "NONE"))
                continue;
            result += std::string("AIFC with ") + compression + " of 0x" + bits + " bits\n";
            tell(bytes_of("464f524d 00000000 41494643 434f4d4d 00000018 0001 00000002") +
                     bytes_of(bits) + bytes_of("400eac44000000000000") + compression +
                     bytes_of("0000 53534e44 00000028 00000000 00000000") + std::string(32, 1),
                 "AIFF");
        }
    result += posted() + "\n";
    unsigned char rate[10];
    for (const double value : {0.0, 1.0, -1.0, 0.5, 44100.0, 48000.25, 1e300, 1.0 / 0.0}) {
        double_to_ieee_80(rate, value);
        // Capped at 1e9 before the cast, as infinity and 1e300 do not fit into a long. The label
        // is therefore only rough: 0.0 and 0.5 both read 0, and their order tells them apart.
        result += std::to_string((long)std::min(value, 1e9)) + " is ";
        for (const unsigned char c : rate) {
            char text[3];
            snprintf(text, sizeof text, "%02x", c);
            result += text;
        }
        result += "\n";
    }
    expect_stored("tests/files/types/soundfileheaders.txt", result);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

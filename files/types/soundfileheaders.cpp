// The headers of AIFF, AU and WAVE files. No samples are read here.
#include "files/types/filetype.h"
#include "kernel/checks.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/soundfile.h"
#include "zub/symobject.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <utility>
#include <vector>

namespace {

// The first byte weighs most: 01 02 gives 258. At most 8 bytes fit.
uint64_t big(const uint8_t* bytes, int count) {
    uint64_t value = 0;
    for (int i = 0; i < count; ++i)
        value = value << 8 | bytes[i];
    return value;
}

uint64_t little(const uint8_t* bytes, int count) {
    uint64_t value = 0;
    for (int i = count - 1; i >= 0; --i)
        value = value << 8 | bytes[i];
    return value;
}

// From the file's order to this machine's, in place.
template <class Number> void to_host(uint8_t* bytes) {
    // Copied rather than cast in place, because fields such as those of markers may lie at odd
    // addresses.
    const auto value = (Number)big(bytes, sizeof(Number));
    memcpy(bytes, &value, sizeof value);
}

// What the parsers found. Owns the two chunks until they are handed over.
struct header {
    int64_t rate = 0, datasize = 0, bytespersample = 0, channels = 0, dataoffset = 0;
    uint32_t format = SOUNDFORMAT_INTEGER;
    bool bigendian = true;
    uint8_t *instrument = nullptr, *markers = nullptr;

    header() = default;
    // A copy would free both chunks a second time.
    header(const header&) = delete;
    ~header() {
        sysmem_freeptr(instrument);
        sysmem_freeptr(markers);
    }
};

// Counts the position itself, so that a read beyond the end fails before the file is touched.
// After a failed read the file may have moved while `position` has not; the parsers stop there.
class Source {
public:
    explicit Source(sysfile* opened) : file(opened) {
        uint64_t size = 0;
        sysfile_geteof(file, &size);
        length = (int64_t)size;
    }
    int64_t left() const { return length - position; }
    bool read(void* bytes, int64_t count) {
        auto done = (uint64_t)count;
        if (count > left() || sysfile_read(file, &done, bytes) || (int64_t)done != count)
            return false;
        position += count;
        return true;
    }
    void go(int64_t to) {
        // A chunk may claim to end beyond the file, or lack its last padding byte. Stopping at the
        // end leaves 0 bytes, which finishes the parsers' loops.
        position = std::min(to, length);
        sysfile_setpos(file, SYSFILE_FROMSTART, position);
    }

    int64_t position = 0, length = 0;

private:
    sysfile* const file;
};

// Chunks start at even offsets, but their size doesn't count the padding: 5 bytes take up 6.
int64_t even(int64_t size) {
    return size + (size & 1);
}

// The samples end where the file does, whatever its header says: who writes into a pipe can't know
// how many will come and promises a great many, and recordings and downloads break off. False when
// none of those that it promises is there.
bool take_data(header& h, Source& s, int64_t size) {
    if (size < 0 || (size > 0 && !s.left()))
        return false;
    // With 0xFFFFFFFF promised and 1000 bytes left this gives 1000. A promise of 0 passes even at
    // the end of the file, as an empty sound.
    h.datasize = std::min(size, s.left());
    h.dataoffset = s.position;
    return true;
}

// --- AIFF

double aiff_extended80ToDouble(const uint8_t* bytes) {
    const bool negative = bytes[0] & 0x80;
    const int exponent = (int)big(bytes, 2) & 0x7fff;
    const uint64_t high = big(bytes + 2, 4), low = big(bytes + 6, 4);
    // The mantissa is a 64-bit integer, read in two halves, and the exponent has a bias of 16383
    // with 63 bits after the point. For 44100 the exponent is 16398 and `high` is 44100 << 16, so
    // scaling by 2 to the -16 gives 44100. Infinity and NaN, with all exponent bits set, come out
    // as 1.
    double value = exponent == 0x7fff ? 1
                                      : std::ldexp((double)high, exponent - 16414) +
                                            std::ldexp((double)low, exponent - 16446);
    return negative ? -value : value;
}

// Turns the four letters of a compression into format, width and byte order. The width replaces
// the one that COMM stated. With unknown letters it returns false and aiff_parse gives up.
bool set_compression(header& h, const uint8_t* type) {
    static const struct {
        char name[5];
        uint32_t format;
        int bytes;
    } known[] = {
        {"sowt", SOUNDFORMAT_INTEGER, 2}, {"in24", SOUNDFORMAT_INTEGER, 3},
        {"IN24", SOUNDFORMAT_INTEGER, 3}, {"in32", SOUNDFORMAT_INTEGER, 4},
        {"IN32", SOUNDFORMAT_INTEGER, 4}, {"fl32", SOUNDFORMAT_FLOAT32, 4},
        {"FL32", SOUNDFORMAT_FLOAT32, 4}, {"fl64", SOUNDFORMAT_FLOAT64, 8},
        {"FL64", SOUNDFORMAT_FLOAT64, 8}, {"ulaw", SOUNDFORMAT_ULAW, 1},
        {"ULAW", SOUNDFORMAT_ULAW, 1},    {"alaw", SOUNDFORMAT_ALAW, 1},
        {"ALAW", SOUNDFORMAT_ALAW, 1},
    };
    // Plain samples: the width from COMM holds if it is 1 to 4 bytes, otherwise 2 is assumed.
    if (!memcmp(type, "NONE", 4)) {
        if (h.bytespersample < 1 || h.bytespersample > 4)
            h.bytespersample = 2;
        return true;
    }
    for (const auto& each : known)
        if (!memcmp(type, each.name, 4)) {
            h.format = each.format;
            h.bytespersample = each.bytes;
            // Of the known codes, "sowt" alone means little-endian samples.
            h.bigendian = memcmp(type, "sowt", 4) != 0;
            return true;
        }
    return false;
}

// The whole chunk in a new block of at least `least` bytes. Null when the file is shorter.
uint8_t* aiff_readchunk(Source& s, const uint8_t* start, int64_t size, int64_t least) {
    // The size comes from the file and may be close to 4 GB, so it is checked before memory is
    // asked for.
    if (size > s.left())
        return nullptr;
    // 8 more for the chunk's own header, which stays in front: offsets into the block count from
    // there and the content begins at 8. It is cleared, so a chunk shorter than `least` ends in
    // zeros.
    auto* const chunk = (uint8_t*)sysmem_newptrclear((uint64_t)std::max(size + 8, least));
    if (!chunk)
        return nullptr;
    memcpy(chunk, start, 8);
    // The size is converted here, the content by the caller, who also owns the block.
    to_host<uint32_t>(chunk + 4);
    if (s.read(chunk + 8, size))
        return chunk;
    sysmem_freeptr(chunk);
    return nullptr;
}

// Swaps the count and each marker's number and position in place, checking every step against the
// chunk's end. On false some markers are already swapped, so the block is of no use then.
bool convert_markers(uint8_t* chunk, int64_t size) {
    if (size < 2)
        return false;
    const auto count = (int)big(chunk + 8, 2);
    to_host<uint16_t>(chunk + 8);
    int64_t at = 10;
    for (int i = 0; i < count; ++i) {
        // A marker has 7 fixed bytes: 2 for its number, 4 for its position and 1 for the length of
        // its name.
        if (at + 7 > size + 8)
            return false;
        to_host<uint16_t>(chunk + at);
        to_host<uint32_t>(chunk + at + 2);
        const int letters = chunk[at + 6];
        at += 7 + letters;
        // Checked before the padding is added, so that the last marker may lack it.
        if (at > size + 8)
            return false;
        // The length byte and the letters together take an even number of bytes: 4 letters need
        // one more, 3 letters none.
        at += !(letters & 1);
    }
    return true;
}

// Goes from chunk to chunk and skips the kinds it doesn't know. COMM and SSND may come in either
// order. Without COMM it still returns true, but the channels stay 0 and soundfile_info refuses
// the file.
bool aiff_parse(header& h, Source& s) {
    uint8_t start[8];
    while (s.left() >= 8 && s.read(start, 8)) {
        const auto size = (int64_t)big(start + 4, 4);
        // Set before the content is read, so the next chunk is found however much of this one a
        // branch takes.
        int64_t next = s.position + even(size);
        if (!memcmp(start, "FORM", 4)) {
            char type[4];
            if (!s.read(type, 4) || (memcmp(type, "AIFF", 4) && memcmp(type, "AIFC", 4)))
                return false;
            // The other chunks lie inside FORM, so the walk goes on right behind its type instead
            // of skipping it whole.
            next = s.position;
        } else if (!memcmp(start, "COMM", 4)) {
            // The content goes in at 8, so offsets count from the chunk's header. What a short
            // chunk leaves out reads as 0.
            uint8_t chunk[32] = {};
            if (!s.read(chunk + 8, std::min<int64_t>(size, 24)))
                return false;
            h.channels = (int64_t)big(chunk + 8, 2);
            h.bytespersample = (int64_t)big(chunk + 14, 2) >> 3;
            const double rate = aiff_extended80ToDouble(chunk + 16);
            // Converting a double that doesn't fit an integer is undefined, so rates out of range
            // become 0.
            h.rate = rate >= 0 && rate < 0x7fffffff ? (int64_t)rate : 0;
            h.format = SOUNDFORMAT_INTEGER;
            // The letters of the compression follow 18 bytes of content, at offset 26. A plain
            // AIFF file has a COMM of just 18 and skips this.
            if (size + 8 > 26 && !set_compression(h, chunk + 26))
                return false;
        } else if (!memcmp(start, "SSND", 4)) {
            // Two fields of 4 bytes stand before the samples and are counted in the chunk's size.
            // A size below 8 turns negative and take_data refuses it.
            s.go(s.position + 8);
            if (!take_data(h, s, size - 8))
                return false;
        } else if (!memcmp(start, "INST", 4)) {
            uint8_t* const chunk = aiff_readchunk(s, start, size, 28);
            if (!chunk)
                return false;
            // Six single bytes come first, at 8 to 13, then seven 16-bit numbers. The block has at
            // least 28 bytes, so this stays inside it even when the chunk is shorter.
            for (int at = 14; at < 28; at += 2)
                to_host<uint16_t>(chunk + at);
            // A second chunk of the kind replaces the first, which would leak otherwise.
            sysmem_freeptr(h.instrument);
            h.instrument = chunk;
        } else if (!memcmp(start, "MARK", 4)) {
            uint8_t* const chunk = aiff_readchunk(s, start, size, 272);
            if (!chunk)
                return false;
            sysmem_freeptr(h.markers);
            // Handed to the header before the conversion, so that the block is freed when that
            // fails.
            h.markers = chunk;
            if (!convert_markers(chunk, size))
                return false;
        }
        s.go(next);
    }
    return true;
}

// --- AU

bool au_parse(header& h, Source& s) {
    uint8_t start[24];
    if (!s.read(start, 24) || memcmp(start, ".snd", 4))
        return false;
    static const struct {
        uint32_t format;
        int bytes;
    } encodings[] = {
        {SOUNDFORMAT_INTEGER, 0}, // unknown
        {SOUNDFORMAT_ULAW, 1},    {SOUNDFORMAT_INTEGER, 1}, {SOUNDFORMAT_INTEGER, 2},
        {SOUNDFORMAT_INTEGER, 3}, {SOUNDFORMAT_INTEGER, 4}, {SOUNDFORMAT_FLOAT32, 4},
        {SOUNDFORMAT_FLOAT64, 8},
    };
    const uint64_t encoding = big(start + 12, 4);
    // The file's number is the index. Numbers beyond the table use entry 0, whose width of 0 makes
    // soundfile_info refuse the file.
    const auto& known = encodings[encoding < std::size(encodings) ? encoding : 0];
    h.format = known.format;
    h.bytespersample = known.bytes;
    h.rate = (int64_t)big(start + 16, 4);
    h.channels = (int64_t)big(start + 20, 4);
    const auto offset = (int64_t)big(start + 4, 4);
    if (offset > s.length)
        return false;
    // Text of any length may stand between the fixed 24 bytes and the samples; the offset leads
    // past it.
    s.go(offset);
    return take_data(h, s, (int64_t)big(start + 8, 4));
}

// --- WAVE

constexpr uint8_t subformat[] = {0, 0, 0, 0, 0, 0, 0x10, 0, 0x80, 0, 0, 0xaa, 0, 0x38, 0x9b, 0x71};

// The format tag is the first byte of the GUID; the other 15 are the same for every tag tested
// here.
bool sf_guid_equal(const uint8_t* guid, uint8_t code) {
    uint8_t wanted[16];
    memcpy(wanted, subformat, 16);
    wanted[0] = code;
    return !memcmp(guid, wanted, 16);
}

// The plain format tag of an extensible one; 0 when it has none.
int subformat_tag(const uint8_t* guid) {
    uint8_t swapped[16]; // some wrote the leading fields the other way round
    memcpy(swapped, guid, 16);
    // The leading fields have 4, 2 and 2 bytes. 00 00 00 01, 00 00, 00 10 becomes 01 00 00 00, 00
    // 00, 10 00, which is tag 1.
    std::reverse(swapped, swapped + 4);
    std::reverse(swapped + 4, swapped + 6);
    std::reverse(swapped + 6, swapped + 8);
    for (const uint8_t* const each : {guid, (const uint8_t*)swapped})
        for (const int tag : {1, 3, 6, 7})
            if (sf_guid_equal(each, (uint8_t)tag))
                return tag;
    return 0;
}

uint32_t wave_format(int tag, int64_t bytes) {
    switch (tag) {
    case 1:
        // WAVE keeps samples of one byte unsigned and wider ones signed.
        return bytes == 1 ? SOUNDFORMAT_UNSIGNED : SOUNDFORMAT_INTEGER;
    case 3:
        return bytes == 8 ? SOUNDFORMAT_FLOAT64 : SOUNDFORMAT_FLOAT32;
    case 6:
        return SOUNDFORMAT_ALAW;
    case 7:
        return SOUNDFORMAT_ULAW;
    default:
        return SOUNDFORMAT_UNKNOWN;
    }
}

bool wave_parse(header& h, Source& s) {
    h.bigendian = false;
    bool unfinished = false; // whoever wrote it couldn't go back to the sizes
    uint8_t start[8];
    while (s.left() >= 8 && s.read(start, 8)) {
        auto size = (int64_t)little(start + 4, 4);
        // Taken from the stated size; the data chunk corrects it below.
        int64_t next = s.position + even(size);
        if (!memcmp(start, "RIFF", 4)) {
            char type[4];
            if (!s.read(type, 4) || memcmp(type, "WAVE", 4))
                return false;
            // 36 is 4 for "WAVE", 24 for the smallest "fmt " chunk with its header and 8 for the
            // header of "data".
            unfinished = size < 36; // shorter than any
            next = s.position;
        } else if (!memcmp(start, "fmt ", 4)) {
            // Room for 8 bytes of header, left empty, and the 40 of the extensible form. A shorter
            // chunk leaves zeros behind it, a longer one is refused.
            uint8_t chunk[48] = {};
            if (size > 40 || !s.read(chunk + 8, size))
                return false;
            h.channels = (int64_t)little(chunk + 10, 2);
            h.rate = (int64_t)little(chunk + 12, 4);
            h.bytespersample = ((int64_t)little(chunk + 22, 2) + 7) >> 3; // 12 bits fill two
            int tag = (int)little(chunk + 8, 2);
            // An extensible header keeps its real tag in the GUID, at 24 bytes into the content.
            // For a plain tag the width of 1 is arbitrary, since whether a tag is known doesn't
            // depend on it.
            if (tag == 0xfffe)
                tag = subformat_tag(chunk + 32);
            else if (wave_format(tag, 1) == SOUNDFORMAT_UNKNOWN)
                post("wave_parse: unknown WAVE_FORMAT_EXTENSIBLE SubFormat");
            h.format = wave_format(tag, h.bytespersample);
        } else if (!memcmp(start, "data", 4)) {
            // In a file whose sizes were never filled in, 0 means that the samples go on to the
            // end. Elsewhere it means an empty sound.
            if (!size && unfinished)
                size = s.left();
            if (!take_data(h, s, size))
                return false;
            // Counted from what is really there, as the size may have been replaced or cut.
            next = s.position + even(h.datasize);
        }
        s.go(next);
    }
    return true;
}

// --- Writing

class Writer {
public:
    // Takes exactly four letters and no terminator; a shorter string would be read beyond its end.
    void text(const char* letters) { bytes.insert(bytes.end(), letters, letters + 4); }
    void code(uint32_t value) { big(value, 4); }
    void big(uint64_t value, int count) {
        for (int i = count - 1; i >= 0; --i)
            bytes.push_back((uint8_t)(value >> (8 * i)));
    }
    void little(uint64_t value, int count) {
        for (int i = 0; i < count; ++i)
            bytes.push_back((uint8_t)(value >> (8 * i)));
    }
    void rate(long value) {
        uint8_t extended[10];
        double_to_ieee_80(extended, (double)value);
        bytes.insert(bytes.end(), extended, extended + 10);
    }
    std::vector<uint8_t> bytes;
};

struct sound {
    uint64_t size;
    long channels, bytespersample, rate;
    uint32_t format;
};

void sf_aiff_writeheader(Writer& w, const sound& s) {
    // sndfile_writeheader has made sure that neither factor is 0.
    const uint64_t frames = s.size / (uint64_t)(s.channels * s.bytespersample);
    const bool compressed = s.format != SOUNDFORMAT_INTEGER;
    w.text("FORM");
    // Counts all that follows the first 8 bytes. 46 is 4 for the type, 26 for COMM and 16 for SSND
    // up to the samples; 64 adds 12 for FVER and 6 for the compression in COMM.
    w.big(s.size + (compressed ? 64 : 46), 4);
    w.text(compressed ? "AIFC" : "AIFF");
    if (compressed) {
        w.text("FVER");
        w.big(4, 4);
        w.big(0xa2805140, 4);
    }
    w.text("COMM");
    w.big(compressed ? 24 : 18, 4);
    w.big((uint64_t)s.channels, 2);
    w.big(frames, 4);
    // With a compression the width follows from its letters, as in set_compression, so a fixed 16
    // does here.
    w.big(compressed ? 16 : (uint64_t)s.bytespersample * 8, 2);
    w.rate(s.rate);
    if (compressed) {
        const char* const name = s.format == SOUNDFORMAT_FLOAT32   ? "fl32"
                                 : s.format == SOUNDFORMAT_FLOAT64 ? "fl64"
                                 : s.format == SOUNDFORMAT_ALAW    ? "alaw"
                                 : s.format == SOUNDFORMAT_ULAW    ? "ulaw"
                                                                   : nullptr;
        if (name)
            w.text(name);
        else
            w.code(s.format);
        w.big(0, 2); // no name of the compression
    }
    w.text("SSND");
    // The 8 are the two empty fields written next, which aiff_parse takes off again.
    w.big(s.size + 8, 4);
    w.big(0, 8);
}

void sf_au_writeheader(Writer& w, const sound& s) {
    // The numbers are the indexes of `encodings` in au_parse: 2-byte integers get 3, 4-byte ones
    // 5.
    const int encoding = s.format == SOUNDFORMAT_ULAW      ? 1
                         : s.format == SOUNDFORMAT_FLOAT64 ? 7
                         : s.format == SOUNDFORMAT_FLOAT32 ? 6
                         : s.bytespersample <= 4           ? (int)s.bytespersample + 1
                                                           : 3;
    w.text(".snd");
    // Where the samples begin: right behind these six fields of 4 bytes.
    w.big(24, 4);
    for (const uint64_t value :
         {s.size, (uint64_t)encoding, (uint64_t)s.rate, (uint64_t)s.channels})
        w.big(value, 4);
}

void sf_wave_writeheader(Writer& w, const sound& s) {
    const bool extensible = s.channels > 2;
    const uint8_t tag = s.format == SOUNDFORMAT_FLOAT32 || s.format == SOUNDFORMAT_FLOAT64 ? 3
                        : s.format == SOUNDFORMAT_ALAW                                     ? 6
                        : s.format == SOUNDFORMAT_ULAW                                     ? 7
                                                                                           : 1;
    const auto frame = (uint64_t)(s.bytespersample * s.channels);
    const auto bits = (uint64_t)s.bytespersample * 8;
    w.text("RIFF");
    // Counts all that follows the first 8 bytes: 4 for "WAVE", 8 and 18 for "fmt ", 8 for the
    // header of "data". The extensible form has 22 more.
    w.little(s.size + (extensible ? 60 : 38), 4);
    w.text("WAVE");
    w.text("fmt ");
    w.little(extensible ? 40 : 18, 4);
    w.little(extensible ? 0xfffe : tag, 2);
    w.little((uint64_t)s.channels, 2);
    w.little((uint64_t)s.rate, 4);
    w.little(frame * (uint64_t)s.rate, 4);
    w.little(frame, 2);
    w.little(bits, 2);
    // The length of the extension: 2 for the bits, 4 for the mask of channels and 16 for the GUID.
    w.little(extensible ? 22 : 0, 2);
    if (extensible) {
        w.little(bits, 2);
        // One bit for each channel, from the lowest: 6 channels give 0x3F.
        w.little((1ULL << (s.channels % 32)) - 1, 4);
        // The GUID as sf_guid_equal expects it: the tag, then the 15 fixed bytes.
        w.bytes.push_back(tag);
        w.bytes.insert(w.bytes.end(), subformat + 1, subformat + 16);
    }
    w.text("data");
    w.little(s.size, 4);
}

} // namespace

// Picks a parser by type, runs it and fills `info` if the header makes sense. A type of 0 is
// looked up first. Returns 0, the error of the lookup or of opening, or -1 for other types and bad
// headers; `info` isn't written to on failure.
long soundfile_info(const char* name, t_pathid path, uint32_t type, t_soundfileinfo* info) {
    main_thread_only();
    if (!type)
        if (const long failed = getfiletype(name, path, &type))
            return failed;
    bool (*parse)(header&, Source&) = nullptr;
    if (type == filetype("WAVE") || type == filetype(".WAV"))
        parse = wave_parse;
    else if (type == filetype("AIFF") || type == filetype("AIFC"))
        parse = aiff_parse;
    else if (type == filetype("ULAW") || type == filetype("NxTS"))
        parse = au_parse;
    if (!parse)
        return -1;
    sysfile* file = nullptr;
    if (const long failed = path_opensysfile(name, path, &file, SYSFILE_READ))
        return failed;
    header h;
    Source source(file);
    const bool read = parse(h, source);
    // Closed before the result is looked at, so that every way out leaves it closed.
    sysfile_close(file);
    // Also keeps the division by bytesperframe below from dividing by 0.
    if (!read || h.bytespersample <= 0 || h.channels <= 0)
        return -1;
    info->samplerate = (int32_t)h.rate;
    info->datasize = h.datasize;
    info->bytespersample = h.bytespersample;
    info->filetype = type;
    info->format = h.format;
    snprintf(info->name, sizeof info->name, "%s", name);
    info->bigendian = h.bigendian;
    info->channels = (int32_t)h.channels;
    info->bytesperframe = h.bytespersample * h.channels;
    // Drops an unfinished frame at the end: 1001 bytes at 4 for each frame make 250.
    info->frames = h.datasize / info->bytesperframe;
    info->dataoffset = h.dataoffset;
    // The chunks now belong to the caller, and the nulls left behind keep the header's destructor
    // from freeing them. For other types these two fields of `info` aren't touched.
    if (parse == aiff_parse) {
        info->instrument = std::exchange(h.instrument, nullptr);
        info->markers = std::exchange(h.markers, nullptr);
    }
    return 0;
}

long sndfile_info(const char* name, t_pathid path, uint32_t type, t_soundfileinfo* info) {
    main_thread_only();
    return soundfile_info(name, path, type, info);
}

// Builds the whole header in memory and writes it in one go at the file's current position.
// Returns what sysfile_write does, or -1 for values that don't fit the fields and for other types.
// For "AIFF" the format decides between the plain and the compressed form.
long sndfile_writeheader(sysfile* file, uint32_t type, int64_t datasize, long channels,
                         long bytespersample, long samplerate, uint32_t format) {
    main_thread_only();
    // 64 is the most that any of the three adds to the size of the samples, so the sums stay
    // within 32 bits.
    constexpr int64_t longest = 0xffffffff - 64; // the header counts itself in 32 bits
    if (channels < 1 || channels > 0xffff || bytespersample < 1 || bytespersample > 8 ||
        samplerate < 0 || datasize < 0 || datasize > longest)
        return -1;
    const sound s{(uint64_t)datasize, channels, bytespersample, samplerate, format};
    Writer w;
    if (type == filetype("AIFF"))
        sf_aiff_writeheader(w, s);
    else if (type == filetype("ULAW"))
        sf_au_writeheader(w, s);
    else if (type == filetype("WAVE"))
        sf_wave_writeheader(w, s);
    else
        return -1;
    uint64_t count = w.bytes.size();
    return sysfile_write(file, &count, w.bytes.data());
}

// The reverse of aiff_extended80ToDouble: writes 10 bytes, with sign and exponent in the first
// two.
void double_to_ieee_80(unsigned char* bytes, double value) {
    int exponent = 0;
    const double fraction = frexp(fabs(value), &exponent); // at least 0.5, below 1
    const bool finite = std::isfinite(value);
    // The fraction is below 1, so it fits into 64 bits, and at least 0.5, so the top bit is set,
    // as the format wants for normal numbers. Infinity and NaN get that bit alone.
    const uint64_t mantissa = finite ? (uint64_t)ldexp(fraction, 64) : uint64_t{1} << 63;
    // frexp puts the leading 1 behind the point and the format puts it before, hence the -1. 44100
    // is about 0.673 times 2 to the 16, which gives 15 + 16383 = 0x400E and a mantissa that begins
    // with AC 44.
    const unsigned head = !finite ? 0x7fff : value == 0 ? 0 : (unsigned)(exponent - 1 + 16383);
    bytes[0] = (unsigned char)(head >> 8 | (value < 0 ? 0x80 : 0));
    bytes[1] = (unsigned char)head;
    for (int i = 0; i < 8; ++i)
        bytes[2 + i] = (unsigned char)(mantissa >> (56 - 8 * i));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

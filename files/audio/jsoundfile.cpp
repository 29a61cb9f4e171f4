// Sound files that code opens, reads, writes and plays. Whoever plays one calls "playsamples" on
// one thread, and nothing else meanwhile on another.
#include "files/audio/EncodedAudioReader.h"
#include "files/audio/Mp3AudioReader.h"
#include "files/audio/Vx9RawAudioFormat.h"
#include "files/paths/disktree.h"
#include "files/types/filetype.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/startupclasses.h"
#include "system/sysfile.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/soundfile.h"
#include "zub/sysmem.h"

#include <juce_audio_devices/juce_audio_devices.h>

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <filesystem>
#include <functional>
#include <memory>
#include <string>
#include <unistd.h>
#include <vector>

namespace {

// The framework's own source repeats nothing that is shorter than a block.
class FileSource : public juce::AudioFormatReaderSource {
public:
    explicit FileSource(juce::AudioFormatReader& file) : AudioFormatReaderSource(&file, false) {}

    // While it loops, a block is cut where the file ends, so that no part passes it. With 100
    // frames in the file, the position at 90 and 256 wanted, the parts are 10, 100, 100 and 46.
    void getNextAudioBlock(const juce::AudioSourceChannelInfo& info) override {
        for (int done = 0; done < info.numSamples;) {
            const juce::int64 left = getTotalLength() - getNextReadPosition();
            const int all = info.numSamples - done;
            const int part = isLooping() ? (int)std::min<juce::int64>(all, left) : all;
            AudioFormatReaderSource::getNextAudioBlock(
                juce::AudioSourceChannelInfo(info.buffer, info.startSample + done, part));
            done += part;
        }
    }
};

// What is there only while a file is open.
struct opened {
    juce::MemoryBlock memory; // the whole file, when it isn't one on disk
    // Members are destroyed from the last to the first, so these outlive what reads from them: the
    // resampler pulls from the transport, that from the source, that from the reader, and the
    // reader perhaps from memory.
    std::unique_ptr<juce::AudioFormatReader> reader;
    std::unique_ptr<FileSource> source;
    std::unique_ptr<juce::AudioTransportSource> transport;
    std::unique_ptr<juce::ResamplingAudioSource> resampler;
    juce::AudioBuffer<float> buffer;
    // Its startSample runs round buffer and is kept from one call of playsamples to the next.
    juce::AudioSourceChannelInfo info;

    ~opened() {
        resampler = nullptr;
        if (transport)
            transport->setSource(nullptr);
    }
};

// The values of the instrument chunk.
struct instrument {
    // Opening sets them to 0 before it looks for a chunk; closing leaves them, so they can be
    // asked for afterwards.
    int sustainloopmode, sustainloopstart, sustainloopend;
    int releaseloopmode, releaseloopstart, releaseloopend;
    int basepitch, detune, lowpitch, highpitch, lowvelocity, highvelocity, gain;
};

struct _jsoundfile {
    object header;
    void* completionobject;
    void (*completion)(void*);
    std::string* target; // the file on disk that "open" named last
    opened* file;        // null while nothing is open
    // Both come from preparetoplay, and the rate from sr as well; writefloats puts that rate into
    // its files. A block size of 0 means that nothing has been prepared yet.
    int32_t samplerate, blocksize;
    // The kind that writefloats writes: opening sets it to the kind of the file, format to
    // another.
    uint32_t format;
    struct instrument instrument;
    int8_t started;
    int8_t forcefloat; // the numbers of the file are the bits of floats
    uint8_t* markers;  // the chunk, or null
};

zubclass* s_class;

// Goes by the names that readers give, so these must match them to the letter. AU files, for one,
// aren't listed and give SOUNDFORMAT_UNKNOWN.
uint32_t format_of(const juce::String& name) {
    static const struct {
        const char* name;
        uint32_t code;
    } known[] = {
        {"FLAC file", filetype("FLAC")},
        {"WAV file", filetype("WAVE")},
        {"AIFF file", filetype("AIFF")},
        {Mp3AudioReader::name, filetype("MPG3")},
        {Vx9RawAudioFormat::name, filetype("DATA")},
    };
    for (const auto& each : known)
        if (name == each.name)
            return each.code;
    return SOUNDFORMAT_UNKNOWN;
}

// Keeps target, format and rate, so writefloats still works with nothing open.
void jsoundfile_close(_jsoundfile* x) {
    delete std::exchange(x->file, nullptr);
    sysmem_freeptr(std::exchange(x->markers, nullptr));
    x->started = 0;
}

// --- Opening

// A file in a collective, which is read where it stands. What has no file on disk is read whole,
// and so is what a newer collective has taken the name from.
std::unique_ptr<juce::InputStream> open_entry(const char* name, long path, opened& f) {
    sysfile* file = nullptr;
    if (path_opensysfile(name, (t_pathid)path, &file, SYSFILE_READ) || !file)
        return nullptr;
    std::unique_ptr<juce::InputStream> stream;
    if (file->descriptor >= 0) {
        uint64_t length = 0;
        sysfile_geteof(file, &length);
        std::error_code failed;
        // Linux names the file behind a descriptor in this link. Opening it anew gives the stream
        // a read position of its own and lets it outlive the sysfile. If the file has been deleted
        // or replaced, the link ends in " (deleted)", opening fails, and the data is read through
        // the sysfile below.
        const auto link = "/proc/self/fd/" + std::to_string(file->descriptor);
        const std::string around = std::filesystem::read_symlink(link, failed);
        auto whole = std::make_unique<juce::FileInputStream>(
            juce::File(juce::String::fromUTF8(around.c_str())));
        // With a start of 4096, byte 0 of the stream is byte 4096 of the collective. The last
        // argument makes the region own the whole file.
        if (whole->openedOk())
            stream = std::make_unique<juce::SubregionStream>(
                whole.release(), (juce::int64)file->start, (juce::int64)length, true);
    }
    if (!stream) {
        char* bytes = nullptr;
        // A second call for the same file uses what the first one read. Appending again would
        // double the data and could move it under a reader that still points into it.
        if (f.memory.isEmpty() && !sysfile_readtoptr(file, &bytes) && bytes)
            f.memory.append(bytes, sysmem_ptrsize(bytes));
        sysmem_freeptr(bytes);
        if (!f.memory.isEmpty())
            stream = std::make_unique<juce::MemoryInputStream>(f.memory, false);
    }
    sysfile_close(file);
    return stream;
}

void make_playback(_jsoundfile* x, opened& f, int channels, int length) {
    f.source = std::make_unique<FileSource>(*f.reader);
    // The transport isn't told the rate of the file and corrects nothing: at 48000, a file of
    // 44100 plays 1.088 times as fast until speed is given 44100 / 48000 = 0.91875.
    f.transport = std::make_unique<juce::AudioTransportSource>();
    // Whoever plays it reads ahead.
    f.transport->setSource(f.source.get(), 0, nullptr, 0, 2);
    f.resampler = std::make_unique<juce::ResamplingAudioSource>(f.transport.get(), false, 2);
    // A negative count asks for as many channels as the file has.
    f.buffer.setSize(channels < 0 ? (int)f.reader->numChannels : channels, length);
    f.buffer.clear(); // no more than two channels are played
    f.info = juce::AudioSourceChannelInfo(&f.buffer, 0, length);
    f.transport->setPosition(0);
    if (x->blocksize)
        f.resampler->prepareToPlay(x->blocksize, x->samplerate);
}

// The framework misses some encodings, and trusts headers that make it divide by zero.
bool choose_reader(opened& f, const t_soundfileinfo& info,
                   const std::function<std::unique_ptr<juce::InputStream>()>& open) {
    // The framework's reader stays if it agrees with the header as soundfile_info read it: 32-bit
    // floats must show as 32 bits, samples must fill whole bytes (24 passes, 12 doesn't), and a
    // length of 0 counts only if the header has no frames either. 64-bit floats, u-law and A-law
    // are left to EncodedAudioReader.
    const bool knows = f.reader && info.format != SOUNDFORMAT_FLOAT64 &&
                       info.format != SOUNDFORMAT_ULAW && info.format != SOUNDFORMAT_ALAW &&
                       (info.format != SOUNDFORMAT_FLOAT32 || f.reader->bitsPerSample == 32) &&
                       f.reader->bitsPerSample % 8 == 0 &&
                       (f.reader->lengthInSamples || !info.frames) &&
                       (info.format != SOUNDFORMAT_UNKNOWN || !f.reader->lengthInSamples);
    // For formats whose header wasn't asked for, info is all zeros, and the framework's reader
    // stands whatever came out above.
    if (!knows && info.channels) {
        if (info.format == SOUNDFORMAT_UNKNOWN) // compressed in another way: it would be noise
            return false;
        // The first stream belongs to the framework's reader or went with it, so a new one is
        // needed.
        std::unique_ptr<juce::InputStream> stream = open();
        if (!stream)
            return false;
        const juce::String name = f.reader                            ? f.reader->getFormatName()
                                  : info.filetype == filetype("WAVE") ? "WAV file"
                                                                      : "AU file";
        f.reader = std::make_unique<EncodedAudioReader>(stream.release(), name, info);
    }
    if (!f.reader || !f.reader->numChannels || f.reader->sampleRate <= 0)
        return false;
    if (info.channels && f.reader->lengthInSamples > info.frames) // the file was cut off
        f.reader->lengthInSamples = info.frames;
    constexpr unsigned int most = 5760; // bytes that the framework reads at once
    // 1440 channels of 32 bits make 5760 bytes and pass, 1441 don't. A frame of 0 bytes is refused
    // too.
    const unsigned int frame = f.reader->numChannels * f.reader->bitsPerSample / 8;
    return frame && frame <= most;
}

void take_instrument(_jsoundfile* x, const t_soundfileinfo& info) {
    if (const auto* const chunk = (const uint8_t*)info.instrument) {
        const auto word = [=](int at) {
            int16_t value;
            memcpy(&value, chunk + at, 2);
            return (int)value;
        };
        // Detune is the one signed byte: 206 counts as -50.
        x->instrument = {word(16),  word(18),  word(20),         word(22),  word(24),
                         word(26),  chunk[8],  (int8_t)chunk[9], chunk[10], chunk[11],
                         chunk[12], chunk[13], word(14)};
    }
    // From here x owns the markers, and closing frees them. The instrument chunk stays with the
    // caller, which frees it.
    x->markers = (uint8_t*)info.markers;
}

// Returns 0, or an error with nothing open. A negative path is a folder, others stand for
// collectives. On disk, target is set before anything is read, so after a failure to read,
// writefloats can still make the file. A length above 0 also sets up playback, with a buffer of
// that many frames.
long jsoundfile_open(_jsoundfile* x, long path, const char* name, long channels, long length) {
    jsoundfile_close(x);
    x->instrument = {};
    juce::AudioFormatManager formats;
    formats.registerBasicFormats();
    // For a file on disk the manager goes by the ending of its name; for a stream it tries each
    // format in turn, and this one takes what the rest refuse.
    formats.registerFormat(new Vx9RawAudioFormat, false);
    const bool mp3 = juce::String::fromUTF8(name).endsWithIgnoreCase(".mp3");
    auto f = std::make_unique<opened>();
    juce::File disk;
    int64_t size = 0;
    if ((t_pathid)path < 0) {
        char file[PATH_NAME_SIZE] = "";
        if (const long failed = path_toabsolutesystempath((t_pathid)path, name, file))
            return failed;
        *x->target = file;
        disk = juce::File(juce::String::fromUTF8(file));
        size = disk.getSize();
        if (!mp3)
            f->reader.reset(formats.createReaderFor(disk));
        else if (std::unique_ptr<juce::InputStream> stream = disk.createInputStream())
            f->reader = Mp3AudioReader::open(std::move(stream));
    } else {
        std::unique_ptr<juce::InputStream> stream = open_entry(name, path, *f);
        if (!stream)
            return -1;
        size = stream->getTotalLength();
        if (mp3)
            f->reader = Mp3AudioReader::open(std::move(stream));
        else
            f->reader.reset(formats.createReaderFor(std::move(stream)));
    }
    const uint32_t format = f->reader ? format_of(f->reader->getFormatName()) : 0;
    t_soundfileinfo info{};
    if ((!format && !mp3) || format == filetype("AIFF") || format == filetype("WAVE"))
        soundfile_info(name, (t_pathid)path, format, &info);
    const std::unique_ptr<void, void (*)(void*)> instrument(info.instrument, sysmem_freeptr);
    const auto open_again = [&]() -> std::unique_ptr<juce::InputStream> {
        if ((t_pathid)path < 0)
            return disk.createInputStream();
        return open_entry(name, path, *f);
    };
    if (!choose_reader(*f, info, open_again)) {
        sysmem_freeptr(info.markers);
        return -1;
    }
    x->format = format_of(f->reader->getFormatName());
    // Four bytes a frame, and a rest is dropped: 1002 bytes are 250 frames.
    if (x->format == filetype("DATA"))
        f->reader->lengthInSamples = size / 4;
    // At most 64 channels may be asked for, and 16777216 frames; a negative channel count passes
    // through.
    if (length > 0)
        make_playback(x, *f, (int)std::min(channels, 64L), (int)std::min(length, 1L << 24));
    take_instrument(x, info);
    x->file = f.release();
    return 0;
}

// --- Reading and writing

void jsoundfile_readfloats(_jsoundfile* x, float* values, unsigned long start, unsigned long count,
                           long channels) {
    if (!x->file || channels < 1 || !count)
        return;
    juce::AudioFormatReader& reader = *x->file->reader;
    // One channel asked of several gives their average: 0.5 and 0.25 become 0.375. Otherwise
    // channels are copied, and those the file lacks come out silent.
    const bool mixes = channels == 1 && reader.numChannels > 1;
    const int used = mixes ? (int)reader.numChannels : (int)channels;
    const bool floats = reader.usesFloatingPointData || x->forcefloat;
    constexpr int most = 1 << 16;
    std::vector<std::vector<int>> samples((size_t)used,
                                          std::vector<int>(std::min<size_t>(count, most)));
    std::vector<int*> places;
    for (auto& each : samples)
        places.push_back(each.data());
    // The framework gives integers scaled to 32 bits, so 0x40000000 times 2^-31 is 0.5 at any
    // sample size. Floats come as their bits.
    const auto value = [&](int c, int i) {
        float number;
        memcpy(&number, &samples[c][i], sizeof number);
        return floats ? number : (float)samples[c][i] * 0x1p-31f;
    };
    for (unsigned long done = 0; done < count; done += most) {
        const int length = (int)std::min<unsigned long>(count - done, most);
        if (!reader.read(places.data(), used, (juce::int64)(start + done), length, false)) {
            cpost("jsoundfile fail\n");
            return;
        }
        float* out = values + done * (unsigned long)channels;
        for (int i = 0; i < length; ++i) {
            if (!mixes) {
                for (int c = 0; c < used; ++c)
                    *out++ = value(c, i);
                continue;
            }
            double sum = 0;
            for (int c = 0; c < used; ++c)
                sum += value(c, i);
            *out++ = (float)(sum / used);
        }
    }
}

// Into an open file.
class DescriptorStream : public juce::OutputStream {
public:
    // Tells a failure where it outlives the stream: writers complete the header at their end.
    DescriptorStream(int opened, bool& failure) : failed(failure), descriptor(opened) {}
    void flush() override {}
    // Writers go back to the start to complete their headers. The descriptor stays open when the
    // stream goes, as it belongs to whoever passed it.
    bool setPosition(juce::int64 to) override { return lseek(descriptor, to, SEEK_SET) == to; }
    juce::int64 getPosition() override { return lseek(descriptor, 0, SEEK_CUR); }
    bool write(const void* data, size_t count) override {
        for (const char* at = (const char*)data; count;) {
            const ssize_t done = ::write(descriptor, at, count);
            if (done <= 0)
                return failed = true, false;
            at += done;
            count -= (size_t)done;
        }
        return true;
    }

private:
    bool& failed;
    const int descriptor;
};

// What to write: values holds frames * channels interleaved numbers, which stay the caller's.
struct request {
    const float* values;
    long frames, channels, bits;
    bool floats;
    double rate;
    uint32_t format;
};

// The framework writes no floats into AIFF files.
bool write_aiff_floats(int descriptor, const request& r) {
    // A duplicate, so that closing the sysfile leaves descriptor open. The two share one file
    // position, hence setPosition below.
    sysfile* const file = sysfile_new(dup(descriptor));
    if (!file)
        return false;
    const int64_t size = (int64_t)r.frames * r.channels * 4;
    bool written = !sndfile_writeheader(file, filetype("AIFF"), size, r.channels, 4, (long)r.rate,
                                        SOUNDFORMAT_FLOAT32);
    sysfile_close(file);
    // Readers that take the size of a sample from its field want to see the true one.
    const uint8_t bits[] = {0, 32};
    written = written && pwrite(descriptor, bits, 2, 38) == 2;
    bool failed = false;
    DescriptorStream stream(descriptor, failed);
    // The samples begin here, and both this number and the 38 above must follow the header that
    // sndfile_writeheader writes.
    stream.setPosition(72);
    std::vector<uint32_t> block;
    for (long i = 0; i < r.frames * r.channels && written; i += (long)block.size()) {
        block.resize((size_t)std::min(r.frames * r.channels - i, 1L << 16));
        memcpy(block.data(), r.values + i, block.size() * 4);
        // AIFF is big-endian: 1.0f, 0x3f800000, must stand in the file as 3f 80 00 00.
        for (uint32_t& each : block)
            each = __builtin_bswap32(each);
        written = stream.write(block.data(), block.size() * 4);
    }
    return written;
}

// Tells a failed write from a format that can't be written, as writefloats has a message for each.
enum class Written { yes, no, unknownformat };

Written write_samples(int descriptor, const request& r) {
    if (r.format == filetype("AIFF") && r.floats)
        return write_aiff_floats(descriptor, r) ? Written::yes : Written::no;
    bool failed = false;
    auto* const stream = new DescriptorStream(descriptor, failed);
    std::unique_ptr<juce::AudioFormatWriter> writer;
    const auto channels = (unsigned int)r.channels;
    const auto bits = (int)r.bits;
    if (r.format == filetype("AIFF"))
        writer.reset(
            juce::AiffAudioFormat().createWriterFor(stream, r.rate, channels, bits, {}, 0));
    else if (r.format == filetype("FLAC"))
        writer.reset(
            juce::FlacAudioFormat().createWriterFor(stream, r.rate, channels, bits, {}, 0));
    else if (r.format == filetype("WAVE"))
        writer.reset(juce::WavAudioFormat().createWriterFor(stream, r.rate, channels, bits, {}, 0));
    else if (r.format != filetype("MPG3")) // which is only read
        writer.reset(
            Vx9RawAudioFormat::createWriterForFloat(stream, r.rate, channels, bits, r.floats));
    // The stream passes to the writer only if one was made. There is none for MP3, nor for a
    // sample size that the format doesn't have.
    if (!writer) {
        delete stream;
        return Written::unknownformat;
    }
    constexpr long most = 1 << 16;
    std::vector<std::vector<int>> samples((size_t)r.channels, std::vector<int>((size_t)most));
    std::vector<const int*> places;
    for (const auto& each : samples)
        places.push_back(each.data());
    places.push_back(nullptr);
    bool written = true;
    for (long done = 0; done < r.frames && written; done += most) {
        const long length = std::min(r.frames - done, most);
        for (long i = 0; i < length; ++i)
            for (long c = 0; c < r.channels; ++c) {
                const float value = r.values[(done + i) * r.channels + c];
                // Integers span 32 bits at any sample size, of which the writer keeps the highest:
                // 0.5 becomes 1073741823, 1 and above 2147483647. NaN fails all the comparisons
                // and becomes 0.
                int& sample = samples[c][i];
                // What kind of numbers a file holds follows from its format and their size.
                if (writer->isFloatingPoint())
                    memcpy(&sample, &value, sizeof sample);
                else
                    sample = value > -1 && value < 1 ? (int)((double)value * 2147483647)
                             : value >= 1            ? 2147483647
                             : value <= -1           ? -2147483647
                                                     : 0; // no number
            }
        written = writer->write(places.data(), (int)length);
    }
    writer = nullptr; // completes the header, and deletes the stream
    // Read after the writer is gone, because completing the header can still fail.
    return written && !failed ? Written::yes : Written::no;
}

long jsoundfile_writefloats(_jsoundfile* x, const float* values, unsigned long frames,
                            long channels, long bits, long floats) {
    if (!frames || channels < 1 || channels > 1024 || x->target->empty())
        return -1;
    // No size given means 24 bits. Of floats the lowest byte counts, so 256 is false.
    const request r{values,           (long)frames,         channels,
                    bits ? bits : 24, (floats & 0xff) != 0, (double)x->samplerate,
                    x->format};
    Written result = Written::no;
    bool begun = false;
    // The old recording stays until the new one is whole.
    const long failed = disk_replacecontent(*x->target, [&](int descriptor) -> long {
        begun = true;
        result = write_samples(descriptor, r);
        return result == Written::yes ? 0 : -1;
    });
    if (!failed)
        return 0;
    // If the callback never ran, the new file couldn't be made; begun tells that from failures
    // while writing or putting it in place.
    if (!begun)
        object_error(x, "jsoundfile_writefloats: could not create output stream. check permissions "
                        "of output directory.");
    else if (result == Written::unknownformat)
        object_error(x, "jsoundfile_writefloats: bogus format specified");
    else
        object_error(x,
                     "jsoundfile_writefloats: not enough memory for file, try running in 64-bits");
    return -1;
}

// --- Playing

void jsoundfile_skipto(_jsoundfile* x, long frame) {
    if (!x->file || !x->file->transport)
        return;
    // In frames of the file. The flush drops what the resampler had already taken from the old
    // place, which would be heard first.
    x->file->transport->setNextReadPosition(frame);
    x->file->resampler->flushBuffers();
}

void jsoundfile_start(_jsoundfile* x) {
    if (!x->file || !x->file->transport)
        return;
    jsoundfile_skipto(x, 0);
    x->file->transport->start();
    // From now on playsamples looks for the end. resume doesn't set this, so it brings no report
    // of its own.
    x->started = 1;
}

void jsoundfile_stop(_jsoundfile* x) {
    if (x->file && x->file->transport)
        x->file->transport->stop();
}

void jsoundfile_resume(_jsoundfile* x) {
    if (x->file && x->file->transport)
        x->file->transport->start();
}

// A loop over 0 frames would divide by zero in the framework. While looping, the transport doesn't
// stop at the end, so completion isn't called there.
void jsoundfile_loop(_jsoundfile* x, long on) {
    if (x->file && x->file->source) // which is what the transport asks, too
        x->file->source->setLooping(on && x->file->reader->lengthInSamples > 0);
}

void jsoundfile_speed(_jsoundfile* x, const double* ratio) {
    // Frames of the file for each one played: 2 is twice as fast and an octave up. Negative ratios
    // and NaN are ignored. The ratio goes with the file and must be given again after opening.
    if (x->file && x->file->resampler && *ratio >= 0)
        x->file->resampler->setResamplingRatio(*ratio);
}

void jsoundfile_getposition(_jsoundfile* x, double* position) {
    const auto* const transport = x->file ? x->file->transport.get() : nullptr;
    // As a share of the whole: 2.5 of 10 seconds give 0.25; an empty file gives 0.
    const double length = transport ? transport->getLengthInSeconds() : 0;
    *position = length > 0 ? transport->getCurrentPosition() / length : 0;
}

void jsoundfile_preparetoplay(_jsoundfile* x, unsigned long frames, const double* rate) {
    // Kept for files opened later. Fractions of the rate are lost here, while the resampler gets
    // it whole.
    x->blocksize = (int32_t)frames;
    x->samplerate = (int32_t)*rate;
    if (x->file && x->file->resampler)
        x->file->resampler->prepareToPlay((int)frames, *rate);
}

void jsoundfile_playsamples(_jsoundfile* x, unsigned long channels, unsigned long frames,
                            double** out) {
    opened* const f = x->file && x->file->resampler ? x->file : nullptr;
    for (unsigned long c = 0; c < channels; ++c)
        if (!f || (int)c >= f->buffer.getNumChannels())
            std::fill_n(out[c], frames, 0.0);
    if (!f)
        return;
    // In as many parts as its buffer asks for.
    for (unsigned long done = 0; done < frames;) {
        juce::AudioSourceChannelInfo& info = f->info;
        // With 1024 frames in the buffer and startSample at 900, 512 frames come as 124 and then
        // 388 from the start. room is at least 1, because startSample goes back to 0 at the end.
        const int room = f->buffer.getNumSamples() - info.startSample;
        info.numSamples = (int)std::min<unsigned long>(frames - done, (unsigned long)room);
        f->resampler->getNextAudioBlock(info);
        for (int c = 0; c < std::min((int)channels, f->buffer.getNumChannels()); ++c)
            std::copy_n(f->buffer.getReadPointer(c, info.startSample), info.numSamples,
                        out[c] + done);
        done += (unsigned long)info.numSamples;
        info.startSample += info.numSamples;
        if (info.startSample >= f->buffer.getNumSamples())
            info.startSample = 0;
    }
    // The transport stops by itself past the end, but stop and pause lead here too. started is
    // cleared first and nothing of the file is touched after the call, so completion may start,
    // close or open again.
    if (x->started && !f->transport->isPlaying()) {
        x->started = 0;
        if (x->completion)
            x->completion(x->completionobject);
    }
}

void jsoundfile_setcallback(_jsoundfile* x, void* receiver, void (*function)(void*)) {
    x->completionobject = receiver;
    x->completion = function;
}

// --- Values

void jsoundfile_sr(_jsoundfile* x, double rate) {
    // For writing; what is playing goes on at the rate from preparetoplay.
    x->samplerate = (int32_t)rate;
}

void jsoundfile_format(_jsoundfile* x, unsigned long code) {
    x->format = (uint32_t)code;
}

void* jsoundfile_getformat(_jsoundfile* x) {
    return (void*)(long)x->format;
}

template <auto juce::AudioFormatReader::*member> void* get_property(_jsoundfile* x) {
    // Cut to a whole number, and 0 with nothing open: a rate of 44100.0 gives 44100, a bool 0 or
    // 1.
    return (void*)(long)(x->file ? (*x->file->reader).*member : 0);
}

template <int instrument::*member> void* get_instrument(_jsoundfile* x) {
    return (void*)(long)(x->instrument.*member);
}

// The chunk was checked when it was read.
void* jsoundfile_searchmarkers(_jsoundfile* x, long id) {
    if (!x->markers)
        return nullptr;
    uint16_t count, number;
    uint32_t position;
    memcpy(&count, x->markers + 8, 2);
    // The count stands at byte 8 and the markers follow: number (2 bytes), position (4), length of
    // the name (1), name. Length and name together fill an even number of bytes, so names of 4 and
    // 5 letters both step 7 + 5 = 12.
    const uint8_t* at = x->markers + 10;
    for (int i = 0; i < count; ++i, at += 7 + (at[6] | 1)) {
        memcpy(&number, at, 2);
        memcpy(&position, at + 2, 4);
        if (number == id)
            return (void*)(long)position;
    }
    return nullptr;
}

void* jsoundfile_new() {
    auto* const x = (_jsoundfile*)object_alloc(s_class);
    if (x) {
        // The remaining fields must come zeroed from object_alloc, since the first open closes
        // what file points to.
        x->target = new std::string;
        x->format = filetype("FLAC");
    }
    return x;
}

void jsoundfile_free(_jsoundfile* x) {
    jsoundfile_close(x);
    delete x->target;
}

} // namespace

// Must run before the first object is made, since jsoundfile_new allocates by s_class, set at the
// end.
void jsoundfile_initclass() {
    zubclass* const c = class_new("jsoundfile", (method)jsoundfile_new, (method)jsoundfile_free,
                                  sizeof(_jsoundfile), nullptr, 0);
// METHOD(open) makes the pair of "open" and jsoundfile_open, so renaming a function renames its
// message.
#define METHOD(name)                                                                               \
    { #name, (method)jsoundfile_##name }
#define INSTRUMENT(name)                                                                           \
    { "get" #name, (method)get_instrument<&instrument::name> }
    using Reader = juce::AudioFormatReader;
    // The casts drop the signatures, so callers must match each function's arguments: sr takes a
    // double, speed and preparetoplay a pointer to one.
    const messagerow messages[] = {
        METHOD(open),
        METHOD(close),
        METHOD(readfloats),
        METHOD(writefloats),
        METHOD(sr),
        METHOD(format),
        METHOD(getformat),
        METHOD(searchmarkers),
        METHOD(start),
        METHOD(stop),
        {"pause", (method)jsoundfile_stop},
        METHOD(resume),
        METHOD(skipto),
        METHOD(loop),
        METHOD(speed),
        METHOD(getposition),
        METHOD(preparetoplay),
        METHOD(playsamples),
        METHOD(setcallback),
        {"getsr", (method)get_property<&Reader::sampleRate>},
        {"getchannelcount", (method)get_property<&Reader::numChannels>},
        {"getlength", (method)get_property<&Reader::lengthInSamples>},
        {"getbitspersample", (method)get_property<&Reader::bitsPerSample>},
        {"getisfloatdata", (method)get_property<&Reader::usesFloatingPointData>},
        INSTRUMENT(sustainloopmode),
        INSTRUMENT(sustainloopstart),
        INSTRUMENT(sustainloopend),
        INSTRUMENT(releaseloopmode),
        INSTRUMENT(releaseloopstart),
        INSTRUMENT(releaseloopend),
        INSTRUMENT(basepitch),
        INSTRUMENT(detune),
        INSTRUMENT(lowpitch),
        INSTRUMENT(highpitch),
        INSTRUMENT(lowvelocity),
        INSTRUMENT(highvelocity),
        INSTRUMENT(gain),
    };
#undef METHOD
#undef INSTRUMENT
    class_addmessages(c, messages);
    // The field must stay one byte wide to fit "char".
    class_addattr(c, attr_offset_new("forcefloat", "char"_sym, 0, nullptr, nullptr,
                                     offsetof(_jsoundfile, forcefloat)));
    class_register("nobox"_sym, c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

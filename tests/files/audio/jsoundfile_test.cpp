/*
 * Writes, reads and plays sound files through one jsoundfile object per test and compares the
 * samples with what was put in. There are two ways to make a file: save sends samples through the
 * object, while put sets raw bytes behind a header, so reading can be checked without the object's
 * own writing. open then ties the object to a file, and get asks it a question. The playing tests
 * keep a further order: preparetoplay, open with a buffer size, start, then playsamples block by
 * block. Results with many details are gathered as text and compared with stored files.
 */
#include "files/types/filetype.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "packages/collective.h"
#include "packages/packages.h"
#include "tests/support/folder.h"
#include "tests/support/samples.h"
#include "tests/support/stored.h"
#include "tests/view/support/view.h"
#include "zub/object.h"
#include "zub/soundfile.h"
#include "zub/typedmess.h"

#include <cmath>
#include <cstdlib>
#include <fcntl.h>
#include <filesystem>
#include <random>
#include <sys/resource.h>

namespace {

// The object under test is made after the view's setup and freed before its teardown, since it is
// built on what ViewTest sets up.
class SoundFiles : public ViewTest, public TestFolder {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        x = object_new("nobox"_sym, "jsoundfile"_sym);
    }
    void TearDown() override {
        object_free(x);
        ViewTest::TearDown();
    }

    // Returns 0 on success. The arguments go through an untyped call, so numbers must be passed as
    // long, which is why the folder's id is cast and literals elsewhere have an L.
    long open(const char* name, long channels = 0, long frames = 0) {
        return (long)object_method(x, "open"_sym, (long)id(), name, channels, frames);
    }
    long get(const char* message) { return (long)object_method(x, gensym(message)); }
    // Two channels of 1000 frames: a slope, and its negative.
    static std::vector<float> slope() {
        // The value tells the frame: 0.45 on the left is frame 450. The channels lie interleaved
        // and cancel each other when they are mixed into one.
        std::vector<float> values;
        for (int i = 0; i < 1000; ++i)
            values.insert(values.end(), {(float)i / 1000, (float)-i / 1000});
        return values;
    }
    long save(const char* name, const char (&format)[5], long bits, long floats,
              const std::vector<float>& values, long channels = 2) {
        open(name); // names the file
        // The format and the rate have to be set before writefloats uses them. The rate is a
        // double passed by value, so its method is fetched and called by its true type instead of
        // through object_method.
        object_method(x, "format"_sym, (long)filetype(format));
        ((void (*)(void*, double))zgetfn(x, "sr"_sym))(x, 48000);
        // The length is given in frames, not in samples: 2000 values in 2 channels are 1000
        // frames. The answer is 0 on success.
        return (long)object_method(x, "writefloats"_sym, values.data(),
                                   (long)values.size() / channels, channels, bits, floats);
    }

    // Samples behind the header that plug-ins write.
    void put(const char* name, const char (&type)[5], uint32_t format, long size,
             const std::string& samples, long channels = 1) {
        // Makes the file first, so that there is something to open for writing.
        write(name, "");
        sysfile* file = nullptr;
        ASSERT_EQ(path_opensysfile(name, id(), &file, SYSFILE_WRITE), 0);
        // The header is told the size of the data in bytes before any data is there. The size
        // argument is the bytes of one sample, and the rate is always 48000.
        sndfile_writeheader(file, filetype(type), (int64_t)samples.size(), channels, size, 48000,
                            format);
        sysfile_close(file);
        // The samples are appended as they are, without any swapping, so the caller must give them
        // in the byte order of the format.
        write(name, TestFolder::read(name) + samples);
    }

    void* x = nullptr;
};

} // namespace

TEST_F(SoundFiles, ReadWhatTheyWrote) {
    const std::vector<float> values = slope();
    // The last number is the error allowed. A step of 16 bits is 1/32768, about 0.00003, and fits
    // into 1e-4; a step of 24 bits is about 1.2e-7 and fits into 1e-6. Asking for 0 bits gives 24
    // in a wave file.
    const struct {
        const char* name;
        const char (&format)[5];
        long bits, floats, readbits;
        double error;
    } cases[] = {
        {"a.wav", "WAVE", 0, 0, 24, 1e-6},   {"b.wav", "WAVE", 16, 0, 16, 1e-4},
        {"c.wav", "WAVE", 32, 1, 32, 0},     {"d.wav", "WAVE", 32, 0, 32, 0},
        {"e.flac", "FLAC", 24, 0, 24, 1e-6}, {"f.aiff", "AIFF", 16, 0, 16, 1e-4},
        {"g.aiff", "AIFF", 32, 1, 32, 0},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        ASSERT_EQ(save(each.name, each.format, each.bits, each.floats, values), 0);
        ASSERT_EQ(open(each.name), 0);
        EXPECT_EQ(get("getsr"), 48000);
        EXPECT_EQ(get("getlength"), 1000);
        EXPECT_EQ(get("getchannelcount"), 2);
        EXPECT_EQ(get("getbitspersample"), each.readbits);
        EXPECT_EQ(get("getformat"), (long)filetype(each.format));
        // Room for 10 frames more than the file has. The 7 can't come from the file, so a place
        // that was left untouched shows.
        std::vector<float> read(2020, 7);
        object_method(x, "readfloats"_sym, read.data(), 0L, 1010L, 2L);
        for (size_t i = 0; i < 2000; ++i)
            ASSERT_NEAR(read[i], values[i], each.error) << i;
        for (size_t i = 2000; i < 2020; ++i)
            EXPECT_EQ(read[i], 0); // behind the end
        object_method(x, "readfloats"_sym, read.data(), 0L, 1000L, 1L);
        // Frame 500 is 0.5 and -0.5, which cancel out.
        EXPECT_NEAR(read[500], 0, each.error); // both channels together
    }
}

// What a file of each format says of itself, its first bytes, and a few of its samples.
TEST_F(SoundFiles, HoldWhatIsStored) {
    // Twelve values make 12, 6 or 4 whole frames for 1, 2 or 3 channels. Some lie beyond full
    // scale and one is NaN, so the stored text also shows what happens to these.
    const std::vector<float> loud = {0.1f, -0.2f, 0.3f, 1.5f,   -1.5f, 1,
                                     -1,   0,     0.5f, -0.25f, NAN,   0.75f};
    // Odd requests such as 12 bits, or writing MP3, are here for their answers: success isn't
    // demanded, the outcome is only written down.
    const struct {
        const char* name;
        const char (&format)[5];
        long bits, floats, channels;
    } cases[] = {
        {"a.wav", "WAVE", 8, 0, 1},   {"b.wav", "WAVE", 16, 0, 2},  {"c.wav", "WAVE", 0, 0, 3},
        {"d.wav", "WAVE", 32, 1, 2},  {"e.wav", "WAVE", 32, 0, 2},  {"f.aiff", "AIFF", 8, 0, 2},
        {"g.aiff", "AIFF", 24, 0, 2}, {"h.aiff", "AIFF", 32, 1, 3}, {"i.raw", "DATA", 8, 0, 1},
        {"j.raw", "DATA", 16, 1, 2},  {"k.raw", "DATA", 24, 0, 1},  {"l.raw", "DATA", 32, 1, 1},
        {"m.raw", "DATA", 32, 0, 2},  {"n.raw", "DATA", 12, 0, 2},  {"o.flac", "FLAC", 16, 0, 2},
        {"p.wav", "WAVE", 16, 0, 0},  {"q.mp3", "MPG3", 16, 0, 2},
    };
    std::string result;
    // A piece longer than 199 characters would be cut off, so long lines are put together from
    // several calls.
    const auto add = [&](const char* format, auto... values) {
        char text[200];
        snprintf(text, sizeof text, format, values...);
        result += text;
    };
    const auto tell = [&](const char* name) {
        if (const long failed = open(name))
            return add("  can't be opened: %ld\n", failed);
        // Only the lower 32 bits are shown, so an answer of -1 would appear as 4294967295.
        for (const char* const each : {"getsr", "getlength", "getchannelcount", "getbitspersample",
                                       "getisfloatdata", "getformat"})
            add("  %s %ld", each, get(each) & 0xffffffff);
        result += "\n";
        // Starts at frame 1 and asks for 7 frames. A file of 4 frames therefore gives 3 of its own
        // and then what comes behind the end.
        for (const long channels : {1, 2, 3}) {
            std::vector<float> read(40, 7);
            object_method(x, "readfloats"_sym, read.data(), 1L, 7L, channels);
            add("  %ld:", channels);
            // Goes one sample further than was asked for. That one must still be 7.000, or the
            // read went past its room. Adding 0.0 turns a negative zero into a plain one, which
            // would otherwise be printed with a sign.
            for (long i = 0; i <= 7 * channels; ++i)
                add(" %.3f", (double)read[(size_t)i] + 0.0);
            result += "\n";
        }
    };
    for (const auto& each : cases) {
        std::vector<float> values = loud;
        // save divides by the number of channels, so the case with 0 is written with one, while
        // the text still says 0.
        const long answer = save(each.name, each.format, each.bits, each.floats, values,
                                 std::max(each.channels, 1l));
        add("%s %s %ld bits%s, %ld channels: %ld\n", each.name, each.format, each.bits,
            each.floats ? " of floats" : "", each.channels, answer);
        // The bytes are taken from the disk and not from the object, so a mistake made alike in
        // writing and reading can't hide.
        const std::string bytes = TestFolder::read(each.name);
        add("  %ld bytes:", (long)bytes.size());
        if (strcmp(each.format, "FLAC")) // whose encoder names itself
            for (size_t i = 0; i < std::min<size_t>(bytes.size(), 100); ++i)
                add(" %02x", (uint8_t)bytes[i]);
        result += "\n";
        tell(each.name);
    }
    // Complaints made along the way belong to the result too.
    result += posted() + "\n";
    // Every value that a byte has in telephony.
    std::string codes;
    for (int i = 0; i < 256; ++i)
        codes += (char)i;
    // Each of the 256 byte values is one sample. The results are scaled to 16 bits, so 0.5 is
    // shown as 16384, in rows of 16.
    for (const uint32_t format : {SOUNDFORMAT_ULAW, SOUNDFORMAT_ALAW, SOUNDFORMAT_UNSIGNED}) {
        put("codes.wav", "WAVE", format, 1, codes);
        ASSERT_EQ(open("codes.wav"), 0);
        std::vector<float> read(256);
        object_method(x, "readfloats"_sym, read.data(), 0L, 256L, 1L);
        add("codes of %08x\n", format);
        for (size_t i = 0; i < 256; ++i)
            add("%s%ld%s", i % 16 ? " " : "  ", std::lround((double)read[i] * 32768),
                i % 16 == 15 ? "\n" : "");
    }
    // A changed header byte, rounding or clipping shows up as a difference from this text.
    expect_stored("tests/files/audio/formats.txt", result);
}

// What is heard after each message.
TEST_F(SoundFiles, PlayWhatIsStored) {
    ASSERT_EQ(save("play.wav", "WAVE", 32, 1, slope()), 0);
    std::string result;
    long ended = 0;
    // Plays one block of 100 frames into three outputs and notes the sound, the position and how
    // often the end was told. Outputs and position start at 7 so that places nobody wrote to are
    // seen.
    const auto play = [&](const std::string& what) {
        std::vector<double> out[3];
        double* places[3];
        for (int i = 0; i < 3; ++i) {
            out[i].assign(100, 7);
            places[i] = out[i].data();
        }
        object_method(x, "playsamples"_sym, 3L, 100L, places);
        double position = 7;
        object_method(x, "getposition"_sym, &position);
        char text[100];
        // The count is set back to 0 as it is read, so each paragraph tells only the ends since
        // the one before.
        snprintf(text, sizeof text, "  at %.2f, ended %ld\n", position, std::exchange(ended, 0));
        result += what + "\n";
        for (const auto& each : out)
            result += "  " + sound_of(each) + "\n";
        result += text;
    };
    double rate = 48000;
    // The ratio goes by address, as a double wouldn't pass through the untyped call by value.
    const auto speed = [&](double ratio) { object_method(x, "speed"_sym, &ratio); };
    // No file is open and preparetoplay hasn't been called yet. These messages, and the first
    // block after them, must do no harm.
    for (const char* const message : {"start", "stop", "resume", "pause"})
        object_method(x, gensym(message)); // without a file
    object_method(x, "skipto"_sym, 5L);
    object_method(x, "loop"_sym, 1L);
    speed(2);
    object_method(x, "close"_sym);
    play("closed");
    object_method(x, "preparetoplay"_sym, 100L, &rate);
    // The plus turns the lambda into a plain function pointer, which is possible because it
    // captures nothing. The counter comes back as the argument, and the cast must match its type,
    // long here.
    object_method(
        x, "setcallback"_sym, &ended, (void*)+[](void* count) { ++*(long*)count; });
    // The same object opens the file again while the last one is still playing. The buffer of 130
    // frames is no multiple of the block of 100, so blocks run across its edges.
    for (const long channels : {-1, 1, 3}) {
        ASSERT_EQ(open("play.wav", channels, 130), 0);
        play("open for " + std::to_string(channels) + " channels");
        object_method(x, "start"_sym);
        play("start");
    }
    play("on");
    object_method(x, "stop"_sym);
    play("stop");
    play("still stopped");
    object_method(x, "resume"_sym);
    play("resume");
    object_method(x, "start"_sym);
    play("start again");
    object_method(x, "skipto"_sym, 500L);
    play("skip to 500");
    speed(2);
    play("twice as fast");
    speed(0.5);
    play("half as fast");
    speed(-1);
    play("backwards");
    speed(1);
    // Only 50 frames are left before the end at 1000, so a block of 100 has to go on from the
    // beginning while the loop is on.
    object_method(x, "skipto"_sym, 950L);
    object_method(x, "loop"_sym, 1L);
    play("round the end");
    object_method(x, "loop"_sym, 0L);
    // The same place without the loop: the sound ends within the block, and the blocks after it
    // show what is played behind the end.
    object_method(x, "skipto"_sym, 950L);
    play("to the end");
    play("behind it");
    play("further behind it");
    expect_stored("tests/files/audio/playing.txt", result);
}

// Longer than anything that reads or writes at once.
TEST_F(SoundFiles, ReadLongOnesWholeAndInPieces) {
    // An odd length, so that it is no multiple of the even block sizes that reading or writing may
    // use.
    constexpr size_t frames = 200001;
    // The generator gives the same numbers everywhere for the same seed, so a failure can be
    // repeated.
    std::mt19937 random(1);
    std::vector<float> values(frames * 2);
    // Brings the 32-bit numbers into the range from -0.5 to 0.5, where nothing is clipped.
    for (float& each : values)
        each = (float)random() * 0x1p-32f - 0.5f;
    ASSERT_EQ(save("long.wav", "WAVE", 32, 1, values), 0);
    ASSERT_EQ(open("long.wav"), 0);
    ASSERT_EQ(get("getlength"), (long)frames);
    // The first pass reads the whole file at once. The others start anywhere and may go up to 99
    // frames past the end: from 200000 one frame is left, so the count is 100.
    for (int i = 0; i < 30; ++i) {
        const size_t start = i ? random() % frames : 0,
                     count = i ? random() % (frames - start) + 100 : frames;
        SCOPED_TRACE(testing::Message() << count << " from " << start);
        // The expected values start as zeros and only the frames that exist are copied in, so the
        // part behind the end must be silent.
        std::vector<float> read(count * 2, 7), expected(count * 2);
        std::copy_n(values.begin() + (long)start * 2, std::min(count, frames - start) * 2,
                    expected.begin());
        object_method(x, "readfloats"_sym, read.data(), (long)start, (long)count, 2L);
        // Floats of 32 bits are stored as they are, so the values must be equal and not merely
        // near.
        ASSERT_TRUE(read == expected);
    }
}

TEST_F(SoundFiles, AreReadInAnOpenCollectiveAlsoWhenANewerOneTookItsName) {
    // The upcalls are global. They are replaced for the collective and put back at the end, or
    // later tests would run with them.
    const kernel_upcalls before = g_upcalls;
    packages_fillupcalls();
    xpcoll_init();
    ASSERT_EQ(save("a.wav", "WAVE", 16, 0, slope()), 0);
    // Packs a.wav into a.zbf. Calling it again puts a new collective under the same name.
    const auto make = [this] {
        xpcoll* made = nullptr;
        sysfile* file = nullptr;
        ASSERT_EQ(xpcoll_beginwrite("a.zbf", id(), &made), 0);
        ASSERT_EQ(path_opensysfile("a.wav", id(), &file, SYSFILE_READ), 0);
        xpcoll_addfilehandle(made, "a.wav", file, filetype("WAVE"), 0, 0);
        sysfile_close(file);
        EXPECT_EQ(xpcoll_endwrite(made), 0);
        object_free(made);
    };
    make();
    xpcoll* const collective = xpcoll_open("a.zbf", id(), filetype("zb@c"), 0, 0, nullptr);
    // The first pass reads from the collective as it was opened. By the second, make has put
    // another file in its place, and the open one must still give its sound.
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(
            (long)object_method(x, "open"_sym, (long)xpcoll_getvol(collective), "a.wav", 0L, 0L),
            0);
        EXPECT_EQ(get("getlength"), 1000);
        make();
    }
    // The object lets go of the file inside the collective before the collective itself is freed.
    object_method(x, "close"_sym);
    object_free(collective);
    g_upcalls = before;
}

TEST_F(SoundFiles, TakeAnyDataAsRawSamples) {
    // The length 8 is given because the zeros would end the text. The first four bytes are the
    // highest first: 0x40000000 of 0x80000000 is 0.5, and 0xc0000000 is -0.5. The 400 bytes make
    // 100 frames of one channel with 4 bytes each.
    write("data.raw", std::string("\x40\0\0\0\xc0\0\0\0", 8) + std::string(392, 0));
    ASSERT_EQ(open("data.raw"), 0);
    EXPECT_EQ(get("getlength"), 100);
    EXPECT_EQ(get("getchannelcount"), 1);
    EXPECT_EQ(get("getsr"), 44100);
    float read[2];
    object_method(x, "readfloats"_sym, read, 0L, 2L, 1L);
    EXPECT_EQ(read[0], 0.5f);
    EXPECT_EQ(read[1], -0.5f);
    ASSERT_EQ(save("too loud.raw", "DATA", 32, 0, {1.5f, -3, NAN}, 1), 0);
    // 1.5 is held at 0x7fffffff and -3 at 0x80000001, its exact negative, so the lowest number
    // 0x80000000 isn't used. NaN becomes silence.
    EXPECT_EQ(TestFolder::read("too loud.raw"),
              std::string("\x7f\xff\xff\xff\x80\0\0\1\0\0\0\0", 12));
    EXPECT_NE(open("missing.wav"), 0);
    // A failed open also drops the file that was open before, so the rate is 0 and not the old
    // one.
    EXPECT_EQ(get("getsr"), 0);
    write("text.wav", "no sound");
    EXPECT_EQ(open("text.wav"), -1);
}

TEST_F(SoundFiles, KeepTheOldRecordingWhenTheNewOneFails) {
    ASSERT_EQ(save("take.wav", "WAVE", 16, 0, slope()), 0);
    const std::string before = TestFolder::read("take.wav");
    // Throws away what was posted so far, so that the next check sees only the complaint about 13
    // bits.
    posted();
    EXPECT_EQ(save("take.wav", "WAVE", 13, 0, slope()), -1); // no such size
    EXPECT_NE(posted().find("bogus format specified"), std::string::npos);
    rlimit limit;
    getrlimit(RLIMIT_FSIZE, &limit);
    // 1000 frames of two channels with 2 bytes each need 4000 bytes, so writing breaks off on the
    // way. The upper limit stays as it is, which allows the lower one to be raised again.
    const rlimit small{1000, limit.rlim_max};
    // By default this signal ends the process when a file grows past the limit. Ignored, it leaves
    // the write to fail with an error.
    signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &small);
    const long result = save("take.wav", "WAVE", 16, 0, slope());
    // Raised again before the checks, so that nothing after the save is held to 1000 bytes.
    setrlimit(RLIMIT_FSIZE, &limit);
    EXPECT_EQ(result, -1);
    EXPECT_EQ(TestFolder::read("take.wav"), before);
    // The broken attempt may not leave a file of its own beside the old recording.
    EXPECT_EQ(listing(), "take.wav");
}

TEST_F(SoundFiles, PlayToTheEndAndTellItOnce) {
    ASSERT_EQ(save("play.wav", "WAVE", 32, 1, slope()), 0);
    double rate = 48000, left[300], right[300], *out[] = {left, right};
    int told = 0;
    object_method(x, "preparetoplay"_sym, 100L, &rate);
    ASSERT_EQ(open("play.wav", -1, 256), 0); // no multiple of what is asked for
    // The counter is an int here, so the cast differs from the one in PlayWhatIsStored.
    object_method(
        x, "setcallback"_sym, &told, (void*)+[](void* count) { ++*(int*)count; });
    object_method(x, "start"_sym);
    double position = 0, backwards = -1;
    // 15 blocks are 1500 frames for a sound of 1000. The last five blocks lie behind the end and
    // must not tell it again.
    for (int i = 0; i < 15; ++i) {
        object_method(x, "playsamples"_sym, 2L, 100L, out);
        // The fifth block holds the frames 400 to 499, so index 50 is frame 450 with 0.45 and
        // -0.45. Afterwards 500 of 1000 frames are played, and the position, a share of the whole,
        // is 0.5.
        if (i == 4) {
            EXPECT_NEAR(left[50], 0.45, 0.002);
            EXPECT_NEAR(right[50], -0.45, 0.002);
            object_method(x, "getposition"_sym, &position);
            EXPECT_NEAR(position, 0.5, 0.01);
            object_method(x, "speed"_sym, &backwards); // no such thing
        }
    }
    EXPECT_EQ(told, 1);
    // The last block must be written with silence and not be left with old samples.
    EXPECT_EQ(left[50], 0);
}

TEST_F(SoundFiles, StandStillAndPauseWhereTheyAre) {
    ASSERT_EQ(save("play.wav", "WAVE", 32, 1, slope()), 0);
    double rate = 48000, left[100], right[100], *out[] = {left, right};
    object_method(x, "preparetoplay"_sym, 100L, &rate);
    ASSERT_EQ(open("play.wav", 2, 100), 0);
    object_method(x, "start"_sym);
    for (double speed : {1., 0.5, 0.}) {
        object_method(x, "speed"_sym, &speed);
        for (int i = 0; i < 2; ++i) // the first still comes from what was read before
            object_method(x, "playsamples"_sym, 2L, 100L, out);
        // The slope rises by 0.001 with each frame, so 50 frames make 0.05 at full speed, 0.025 at
        // half speed and 0 when it stands still.
        EXPECT_NEAR(left[99] - left[49], speed * 0.05, 0.002) << speed;
    }
    object_method(x, "pause"_sym);
    EXPECT_EQ(get("getlength"), 1000); // it stays open
}

TEST_F(SoundFiles, RepeatWhatIsShorterThanABlock) {
    ASSERT_EQ(save("play.wav", "WAVE", 32, 1, slope()), 0);
    double rate = 48000;
    std::vector<double> left(3000), right(3000);
    double* out[] = {left.data(), right.data()};
    // A block of 3000 for a file of 1000 frames, so a single call has to go round the loop and
    // play the sound three times: index 2500 is frame 500 again.
    object_method(x, "preparetoplay"_sym, 3000L, &rate);
    ASSERT_EQ(open("play.wav", 2, 3000), 0);
    object_method(x, "loop"_sym, 1L);
    object_method(x, "start"_sym);
    object_method(x, "playsamples"_sym, 2L, 3000L, out);
    for (int i = 0; i < 3000; ++i)
        ASSERT_NEAR(left[i], i % 1000 / 1000.0, 1e-6) << i;
    // Nothing, again and again.
    put("empty.wav", "WAVE", SOUNDFORMAT_INTEGER, 2, "");
    // With no frames at all, going back to the beginning brings nothing new. The loop has to end
    // all the same and give silence.
    ASSERT_EQ(open("empty.wav", 2, 3000), 0);
    object_method(x, "loop"_sym, 1L);
    object_method(x, "start"_sym);
    object_method(x, "playsamples"_sym, 2L, 3000L, out);
    EXPECT_EQ(left[100], 0);
}

// What samplers write into their files.
TEST_F(SoundFiles, TellWhereTheirLoopsAre) {
    // 200 bytes with 2 for each sample are 100 frames. The chunks added below must not change that
    // length.
    put("note.aiff", "AIFF", SOUNDFORMAT_INTEGER, 2, std::string(200, '\1'));
    const std::string plain = TestFolder::read("note.aiff");
    // Numbers have their highest byte first. MARK has 22 bytes: 2 for the count and 10 for each
    // mark, made of its id, its place and its name with the length in front, filled up to an even
    // size. INST has 20: 8 for notes, velocities and gain, and 6 for each of two loops. 0xfb is -5
    // and 0xfffa is -6.
    const unsigned char chunks[] = {
        'M', 'A',  'R', 'K', 0, 0,   0,    22,                       //
        0,   2,    0,   1,   0, 0,   0,    16,   2,   'i', 'n', 0,   // the first at 16
        0,   2,    0,   0,   1, 32,  3,    'o',  'u', 't',           // the second at 288
        'I', 'N',  'S', 'T', 0, 0,   0,    20,                       //
        60,  0xfb, 1,   127, 2, 126, 0xff, 0xfa,                     // notes, velocities, gain
        0,   1,    0,   1,   0, 2,   0,    2,    0,   3,   0,   4};  // both loops
    const std::string added((const char*)chunks, sizeof chunks);
    // The first 12 bytes are the head of the file. The chunks go right behind it, so the reader
    // meets them before the description of the sound.
    write("note.aiff", plain.substr(0, 12) + added + plain.substr(12));
    ASSERT_EQ(open("note.aiff"), 0);
    // The loops give ids of marks and not frames. The sustaining loop from 1 to 2 thus means the
    // places 16 and 288, which searchmarkers finds. An id that isn't there gives 0.
    const std::pair<const char*, long> cases[] = {
        {"getbasepitch", 60},     {"getdetune", -5},         {"getlowpitch", 1},
        {"gethighpitch", 127},    {"getlowvelocity", 2},     {"gethighvelocity", 126},
        {"getgain", -6},          {"getsustainloopmode", 1}, {"getsustainloopstart", 1},
        {"getsustainloopend", 2}, {"getreleaseloopmode", 2}, {"getreleaseloopstart", 3},
        {"getreleaseloopend", 4},
    };
    for (const auto& [question, answer] : cases)
        EXPECT_EQ(get(question), answer) << question;
    for (const auto& [id, place] : {std::pair(1L, 16L), {2L, 288L}, {3L, 0L}})
        EXPECT_EQ((long)object_method(x, "searchmarkers"_sym, id), place);
    EXPECT_EQ(get("getlength"), 100);
    ASSERT_EQ(save("plain.wav", "WAVE", 16, 0, slope()), 0);
    ASSERT_EQ(open("plain.wav"), 0);
    // The same object had the other file open before, and nothing of its notes and marks may
    // remain.
    EXPECT_EQ(get("getbasepitch"), 0);
    EXPECT_EQ(object_method(x, "searchmarkers"_sym, 1L), nullptr);
}

TEST_F(SoundFiles, ReadSamplesBehindOurHeaders) {
    // Bytes stand in the order of each format: highest first in AIFF and AU, lowest first in WAVE.
    // So the same double 0.5 is written as 3f e0 and zeros in one and reversed in the other.
    const struct {
        const char* name;
        const char (&type)[5];
        uint32_t format;
        long size;
        std::string samples; // 0.5 and -0.5, or nearly
    } cases[] = {
        {"a.aiff", "AIFF", SOUNDFORMAT_FLOAT32, 4, {"\x3f\0\0\0\xbf\0\0\0", 8}},
        {"b.aiff",
         "AIFF",
         SOUNDFORMAT_FLOAT64,
         8,
         {"\x3f\xe0\0\0\0\0\0\0\xbf\xe0\0\0\0\0\0\0", 16}},
        {"c.wav", "WAVE", SOUNDFORMAT_FLOAT64, 8, {"\0\0\0\0\0\0\xe0\x3f\0\0\0\0\0\0\xe0\xbf", 16}},
        {"d.wav", "WAVE", SOUNDFORMAT_ULAW, 1, "\x8f\x0f"},
        {"e.wav", "WAVE", SOUNDFORMAT_ALAW, 1, "\xa5\x25"},
        {"f.au", "ULAW", SOUNDFORMAT_INTEGER, 2, {"\x40\0\xc0\0", 4}},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        put(each.name, each.type, each.format, each.size, each.samples);
        ASSERT_EQ(open(each.name), 0);
        EXPECT_EQ(get("getlength"), 2);
        // One more than the file has, so the last place must be set to 0.
        float read[3] = {7, 7, 7};
        object_method(x, "readfloats"_sym, read, 0L, 3L, 1L);
        // The bound is wide because the samples of telephony only come near to 0.5.
        EXPECT_NEAR(read[0], 0.5, 0.02);
        EXPECT_NEAR(read[1], -0.5, 0.02);
        EXPECT_EQ(read[2], 0);

        // Two channels, of which the third has nothing.
        const std::string up = each.samples.substr(0, (size_t)each.size),
                          down = each.samples.substr((size_t)each.size);
        put(each.name, each.type, each.format, each.size,
            up + down + down + down + up + up + down + up, 2);
        ASSERT_EQ(open(each.name), 0);
        EXPECT_EQ(get("getlength"), 4);
        EXPECT_EQ(get("getchannelcount"), 2);
        EXPECT_EQ(get("getsr"), 48000);
        float two[12];
        object_method(x, "readfloats"_sym, two, 1L, 4L, 3L);
        // Reading starts at frame 1 and asks for 4 frames, of which 3 are left. Each has its two
        // channels and a silent third, and the last frame is all zeros.
        const double expected[] = {-0.5, -0.5, 0, 0.5, 0.5, 0, -0.5, 0.5, 0, 0, 0, 0};
        for (size_t i = 0; i < 12; ++i)
            EXPECT_NEAR(two[i], expected[i], 0.02) << i;
    }
}

// As streams and stopped recorders leave them: the file's end is that of the sound.
TEST_F(SoundFiles, ReadWaveFilesWithoutTheirLength) {
    ASSERT_EQ(save("whole.wav", "WAVE", 16, 0, slope()), 0);
    const std::string whole = TestFolder::read("whole.wav");
    // Points behind the name of the chunk, at the four bytes of its length.
    const size_t data = whole.find("data") + 4;
    // Lengths with the lowest byte first: the largest number, one just below 0x80000000,
    // 0x80000000 itself, and zero. Each replaces both the length of the whole file at 4 and that
    // of the data.
    for (const std::string& size : {std::string(4, '\xff'), std::string("\0\xf0\xff\x7f", 4),
                                    std::string("\0\0\0\x80", 4), std::string(4, '\0')}) {
        // The highest byte differs in each case, 255, 127, 128 and 0, so it is enough to name
        // them.
        SCOPED_TRACE((int)(uint8_t)size[3]);
        write("open.wav", std::string(whole).replace(4, 4, size).replace(data, 4, size));
        ASSERT_EQ(open("open.wav"), 0);
        EXPECT_EQ(get("getlength"), 1000);
        EXPECT_EQ(get("getformat"), (long)filetype("WAVE"));
        float read[4];
        // The last two frames, so read[2] and read[3] are frame 999. A length guessed too short
        // would give silence here.
        object_method(x, "readfloats"_sym, read, 998L, 2L, 2L);
        EXPECT_NEAR(read[2], 0.999, 1e-4);
        EXPECT_NEAR(read[3], -0.999, 1e-4);
    }
}

// What is wrong with them: headers that nobody can play, and folders that aren't there.
TEST_F(SoundFiles, AreRefusedWhenNobodyCanPlayThem) {
    // The bound lies in the bytes of one frame: 1900 channels of 3 bytes are 5700 and pass, 1920
    // are 5760 and pass, 2000 are 6000 and don't.
    put("wide.wav", "WAVE", SOUNDFORMAT_INTEGER, 3, std::string(3 * 1900, '\1'), 1900);
    EXPECT_EQ(open("wide.wav"), 0);
    put("wider.wav", "WAVE", SOUNDFORMAT_INTEGER, 3, std::string(3 * 2000, '\1'), 2000);
    EXPECT_EQ(open("wider.wav"), -1); // more than is read at once
    EXPECT_EQ(get("getsr"), 0);
    put("widest.wav", "WAVE", SOUNDFORMAT_INTEGER, 3, std::string(3 * 1920, '\1'), 1920);
    EXPECT_EQ(open("widest.wav"), 0);
    for (const long folder : {-30000L, 0L, 32000L})
        EXPECT_EQ((long)object_method(x, "open"_sym, folder, "a.wav", 0L, 0L), -1) << folder;
}

// The last samples are on their way until the file is complete.
TEST_F(SoundFiles, KeepTheOldRecordingWhenTheDiskIsFullAtTheEnd) {
    std::mt19937 random(5);
    std::vector<float> noise(2000);
    // Noise hardly gets smaller when it is packed, so the 1000 frames stay well above the limit of
    // 1000 bytes.
    for (float& each : noise)
        each = (float)random() * 0x1p-31f - 1;
    ASSERT_EQ(save("take.flac", "FLAC", 16, 0, slope()), 0);
    const std::string before = TestFolder::read("take.flac");
    rlimit limit;
    getrlimit(RLIMIT_FSIZE, &limit);
    const rlimit small{1000, limit.rlim_max};
    signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &small);
    const long result = save("take.flac", "FLAC", 16, 0, noise);
    // The limit is lifted before the old file is read and compared.
    setrlimit(RLIMIT_FSIZE, &limit);
    EXPECT_EQ(result, -1);
    EXPECT_EQ(TestFolder::read("take.flac"), before);
    EXPECT_EQ(listing(), "take.flac");
    posted();
}

// Samples of 12 or 20 bits fill two or three bytes from the top.
TEST_F(SoundFiles, ReadSamplesThatFillTheirBytesInPart) {
    for (const auto& [bytes, bits] : {std::pair(2, 12), {3, 20}}) {
        ASSERT_EQ(save("part.wav", "WAVE", 8 * bytes, 0, slope()), 0);
        std::string file = TestFolder::read("part.wav");
        // Counted from the chunk's name, the kind of coding is at 8 and the bits of a sample are
        // at 22, behind the name, the length and the fields for channels, rates and frame size.
        const size_t format = file.find("fmt ");
        ASSERT_EQ(file[format + 22], 8 * bytes);
        // Only the stated bits change, the samples stay as they were. Frame 500 must still be 0.5,
        // so values are scaled by the whole bytes and not by 12 or 20 bits.
        file[format + 22] = (char)bits;
        write("part.wav", file);
        ASSERT_EQ(open("part.wav"), 0);
        EXPECT_EQ(get("getlength"), 1000);
        float read[2];
        object_method(x, "readfloats"_sym, read, 500L, 1L, 2L);
        EXPECT_NEAR(read[0], 0.5, 1e-4);
        EXPECT_NEAR(read[1], -0.5, 1e-4);
        constexpr char adpcm = 0x11; // four bits, which aren't a sample
        file[format + 8] = adpcm;
        file[format + 22] = 4;
        // The same bytes, now declared to be of a coding that isn't read, must be refused and not
        // played as noise.
        write("part.wav", file);
        EXPECT_EQ(open("part.wav"), -1);
    }
}

// Four thousand frames of a sine of 50, as an encoder wrote them.
TEST_F(SoundFiles, ReadMp3FilesToTheSample) {
    std::filesystem::copy("tests/files/audio/sine.mp3", folder / "Sine.MP3");
    ASSERT_EQ(open("Sine.MP3", -1, 256), 0);
    EXPECT_EQ(get("getsr"), 16000);
    EXPECT_EQ(get("getchannelcount"), 1);
    EXPECT_EQ(get("getlength"), 4000);
    // Goes forward and then back to 100. From 3000 on, 1010 frames reach 10 past the end, and
    // these must be 0.
    for (const long start : {0L, 1234L, 3000L, 100L}) {
        std::vector<float> read(1010, 7);
        object_method(x, "readfloats"_sym, read.data(), start, 1010L, 1L);
        // At its steepest the sine changes by 0.49 * 2 * pi / 50, about 0.06, from one frame to
        // the next. That is more than the 0.05 allowed, so being off by a single frame fails.
        for (long i = 0; i < 1010; ++i)
            ASSERT_NEAR(read[(size_t)i],
                        start + i < 4000 ? 0.49 * std::sin((double)(start + i) * 2 * M_PI / 50) : 0,
                        0.05)
                << start << " " << i;
    }
    EXPECT_EQ(save("Sine.MP3", "MPG3", 16, 0, slope()), -1); // nobody writes them
    posted();
    const std::string whole = TestFolder::read("Sine.MP3");
    std::mt19937 random(3);
    for (int i = 0; i < 200; ++i) { // each is read in part or refused
        // Every other copy is cut at a random length, which may be 0. Then up to five bytes are
        // overwritten, unless there are none to choose from.
        std::string damaged = whole.substr(0, i % 2 ? whole.size() : random() % whole.size());
        for (int n = 0; n < 5 && !damaged.empty(); ++n)
            damaged[random() % damaged.size()] = (char)random();
        write("damaged.mp3", damaged);
        std::vector<float> read(5000);
        // The values aren't checked. The test is passed if neither opening nor reading breaks
        // down.
        if (!open("damaged.mp3"))
            object_method(x, "readfloats"_sym, read.data(), 0L, 5000L, 1L);
    }
}

// Another program's files. The same as sox writes them, where it is installed.
TEST_F(SoundFiles, AgreeWithSox) {
    if (system("sox --version > /dev/null 2>&1"))
        GTEST_SKIP() << "sox is not installed";
    const std::string place = folder.string();
    const struct {
        const char *name, *options;
        uint32_t format;
        long bytes;
    } cases[] = {
        {"a.wav", "-b 8 -e unsigned-integer", SOUNDFORMAT_UNSIGNED, 1},
        {"b.wav", "-b 16", SOUNDFORMAT_INTEGER, 2},
        {"c.wav", "-b 24", SOUNDFORMAT_INTEGER, 3},
        {"d.wav", "-b 32 -e floating-point", SOUNDFORMAT_FLOAT32, 4},
        {"e.wav", "-b 64 -e floating-point", SOUNDFORMAT_FLOAT64, 8},
        {"f.wav", "-e u-law", SOUNDFORMAT_ULAW, 1},
        {"g.wav", "-e a-law", SOUNDFORMAT_ALAW, 1},
        {"h.aiff", "-b 16", SOUNDFORMAT_INTEGER, 2},
        {"i.aiff", "-b 24", SOUNDFORMAT_INTEGER, 3},
        {"j.aifc", "-b 16", SOUNDFORMAT_INTEGER, 2},
        {"n.aifc", "-b 24", SOUNDFORMAT_INTEGER, 3},
        {"o.aifc", "-b 32", SOUNDFORMAT_INTEGER, 4},
        {"k.au", "-b 16 -e signed-integer", SOUNDFORMAT_INTEGER, 2},
        {"l.au", "-e u-law", SOUNDFORMAT_ULAW, 1},
        {"m.au", "-b 32 -e floating-point", SOUNDFORMAT_FLOAT32, 4},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        // 22050 divided by 441 makes a period of 50 frames, and "1000s" means 1000 samples, not
        // seconds.
        const std::string make = "sox -r 22050 -n -c 2 " + std::string(each.options) + " " + place +
                                 "/" + each.name + " synth 1000s sine 441 2> /dev/null";
        ASSERT_EQ(system(make.c_str()), 0);
        t_soundfileinfo info{};
        EXPECT_EQ(sndfile_info(each.name, id(), 0, &info), 0);
        EXPECT_EQ(info.format, each.format);
        EXPECT_EQ(info.bytespersample, each.bytes);
        EXPECT_EQ(info.samplerate, 22050);
        EXPECT_EQ(info.channels, 2);
        EXPECT_EQ(info.frames, 1000);
        ASSERT_EQ(open(each.name), 0);
        std::vector<float> read(1000);
        // Both channels hold the same sine, and one channel is asked for. The result must have the
        // height of one, so the channels are averaged and not added.
        object_method(x, "readfloats"_sym, read.data(), 0L, 1000L, 1L);
        for (int i = 0; i < 1000; ++i) { // a sine of 50 frames
            ASSERT_NEAR(read[i], std::sin(i * 2 * M_PI / 50), 0.04) << i;
        }
        // Cut off, as by a crash, it has what is there.
        const int64_t rest = 500;
        // Leaves 500 frames and one byte more. That byte is only a part of a frame and must not be
        // counted.
        std::filesystem::resize_file(place + "/" + each.name,
                                     (uint64_t)(info.dataoffset + rest * info.bytesperframe + 1));
        EXPECT_EQ(sndfile_info(each.name, id(), 0, &info), 0);
        EXPECT_EQ(info.frames, rest);
        ASSERT_EQ(open(each.name), 0);
        EXPECT_EQ((long)object_method(x, "getlength"_sym), rest);
        object_method(x, "readfloats"_sym, read.data(), 0L, rest, 1L);
        // Frame 462 is 12 frames into a period, close to the peak, so silence couldn't pass for
        // it.
        EXPECT_NEAR(read[rest - 38], std::sin((rest - 38) * 2 * M_PI / 50), 0.04);
    }
    // Into a pipe, where it can't come back to write the length.
    const std::string piped =
        "sox -r 22050 -n -b 16 -t wav - synth 1000s sine 441 2> /dev/null | cat > " + place +
        "/piped.wav";
    // The pipe through cat keeps sox from going back in its output, even though the result ends up
    // in a file.
    ASSERT_EQ(system(piped.c_str()), 0);
    ASSERT_EQ(open("piped.wav"), 0);
    EXPECT_EQ(get("getlength"), 1000);
    for (const char* name : {"ours.wav", "ours.aiff", "floats.aiff", "ours.flac"}) {
        SCOPED_TRACE(name);
        const bool aiff = strstr(name, "aiff"), floats = strstr(name, "floats");
        ASSERT_EQ(save(name, "WAVE", 16, 0, slope()), 0); // the name is known now
        // Each name was first written as a wave file. Saving again must replace both the content
        // and the format.
        if (aiff) {
            ASSERT_EQ(save(name, "AIFF", floats ? 32 : 16, floats, slope()), 0);
        } else if (strstr(name, "flac")) {
            ASSERT_EQ(save(name, "FLAC", 16, 0, slope()), 0);
        }
        // soxi counts 1000 samples for each channel. The largest value must be that of the last
        // frame, 0.999, or a step less after rounding; sox prints it with its errors, hence the
        // redirection.
        const std::string check = "test \"$(soxi -s " + place + "/" + name + ")\" = 1000 && sox " +
                                  place + "/" + name +
                                  " -n stat 2>&1 | grep -q 'Maximum.*0.99[89]'";
        EXPECT_EQ(system(check.c_str()), 0);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

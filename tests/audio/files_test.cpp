// sfplay~ and playlist~.
#include "files/types/filetype.h"
#include "kernel/object/owned.h"
#include "kernel/object/symbol_literal.h"
#include "packages/dependencies.h"
#include "patcher/boxes/objectbox.h"
#include "patcher/fields.h"
#include "system/clock.h"
#include "tests/audio/audiothreadrules.h"
#include "tests/audio/engine.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/goingon.h"
#include "tests/support/keptdesktop.h"
#include "tests/support/objects.h"
#include "tests/support/receiver.h"
#include "tests/support/searched.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/clock.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/jpatchercontroller.h"
#include "zub/loader.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/path.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/systhread.h"
#include "zub/timerthread.h"
#include "zub/typedmess.h"

#include <cmath>
#include <cstdlib>
#include <fstream>
#include <thread>

namespace {

// Because the test files are slopes, each sample tells its own place in its file: value times
// length is the frame. A file of 44100 frames reads 0.25 at frame 11025, and 0.125 on the right.
// So most tests here check where a player stands, how fast it runs and which of several files it
// plays by comparing a sample with a fraction.
class PlayedFiles : public EngineTest, public TestFolder {
protected:
    // A slope on the left, its half on the right.
    std::string save(const char* name, long frames, double rate = 44100) {
        // The frames are interleaved, left before right. The last frame holds (frames - 1) /
        // frames, so a file stays just below 1: one of 50 frames peaks at 0.98. Tests that expect
        // a peak count on this.
        std::vector<float> values;
        for (long i = 0; i < frames; ++i)
            values.insert(values.end(), {(float)i / frames, (float)i / frames / 2});
        void* const file = object_new("nobox"_sym, "jsoundfile"_sym);
        object_method(file, "open"_sym, (long)id(), name, 0L, 0L);
        // The rate is a double, so the call after this one fetches the method and casts it to its
        // real signature instead of passing the value through object_method like the integers and
        // pointers around it.
        object_method(file, "format"_sym, (long)filetype("WAVE"));
        ((void (*)(void*, double))zgetfn(file, "sr"_sym))(file, rate);
        EXPECT_EQ(object_method(file, "writefloats"_sym, values.data(), frames, 2L, 32L, 1L),
                  nullptr);
        // The sound file object is freed before the path is returned, so the players in a test
        // open a file that nobody here is still writing.
        object_free(file);
        return (folder / name).string();
    }
    // What came out, until now.
    std::string told() {
        // Time moves on by one before the messages are read, so that a clock which is due gets its
        // turn. Tests that must see what was sent at once, without any time passing, call
        // ::heard() directly. Reading also empties the record, which is why a second call in a row
        // can prove that something was told just once.
        pass_time(1);
        return ::heard();
    }
    // As in Overdrive, while the main thread saves a patcher or waits for the screen.
    void send_from_elsewhere(const char* name, const std::string& text) {
        // The box is looked up in the capture, on the calling thread, before the new thread
        // starts. The text is captured by reference, which holds because join waits for the thread
        // before this method returns. While it waits, the main thread can do nothing for the
        // player.
        std::thread([&, x = (*this)[name]] { send_text(x, 0, text); }).join();
    }
    // Nothing that waits for the main thread is done.
    static std::vector<double> render_only(long frames) {
        // The engine is asked directly for its first channel, without the help of render(). A
        // sound that shows up here was started without any work on the main thread. The engine
        // takes an array of channel pointers, here the address of a single one.
        std::vector<double> samples((size_t)frames);
        double* channel = samples.data();
        object_method(dsp(), "render"_sym, &channel, 1L, frames);
        return samples;
    }
    // A box "play", whose position comes out on the right.
    void start_player() {
        // The file lasts exactly a second, so the position runs up to 1000 ms. It arrives on
        // channel 1, which is what play_block() reads.
        make("play: sfplay~ 1 0 1 @audiofile " + save("a.wav", 44100) +
             "\n"
             "out: dac~ 1 2\n"
             "play 0 -> out 0\n"
             "play 1 -> out 1");
        start_system_time();
        send("out", "1");
    }
    // The positions in the next block, after the clocks that are due in it.
    std::vector<double> play_block() {
        // A block of 64 frames lasts 64 / 44.1, about 1.451 ms. The clocks due up to its end run
        // first and the block is rendered afterwards, so a start that falls within the block has
        // reached the player by the time its samples are computed.
        double end = 0;
        scheduler_getaudioschedulertime(scheduler_getglobal(), &end);
        end += 64 / 44.1;
        sched_takepoll(1, &end);
        return render(64, 1);
    }
    // Asks eight times for a start at a known moment and works out from the position in which
    // frame the file began. The distances between the starts must match those between the moments
    // asked for; a delay that is the same each time doesn't matter. With anew, the box that was
    // started hands over to "again" at once, and the position is read from that one.
    void expect_distances(bool anew) {
        // The clock keeps a pointer to this pair, so the pair has to outlive it; the clock is
        // freed at the end of the method. An empty second half means that no edit follows the
        // start.
        std::pair<void*, void*> boxes{(*this)["play"], anew ? (*this)["again"] : nullptr};
        struct clock* const starts = clock_new(
            &boxes, (method) + [](std::pair<void*, void*>* x) {
                send_text(x->first, 0, "1");
                if (x->second)
                    go_on(x->first, x->second);
            });
        double block = 0, first = 0;
        long frame = 0, begun = 0;
        for (int i = 0; i < 8; ++i) {
            scheduler_getaudioschedulertime(scheduler_getglobal(), &block);
            // The 5.3 ms leave the current block behind, and the added i moves each start to
            // another place within a block, so that rounding to whole blocks would show.
            const double asked = block + 5.3 + i;
            clock_fset(starts, asked);
            std::vector<double> ms;
            // Forty blocks are 2560 frames or about 58 ms, well past the latest start at 12.3 ms.
            // Only the last block is kept: by then the position belongs to the new start and no
            // longer to the one of the round before.
            for (int n = 0; n < 40; ++n, frame += 64)
                ms = play_block();
            // The loop has already added the last block to frame, so that block began at frame -
            // 64. Taking off the frames played until then gives the beginning. With frame at 2560
            // and a position of 50 ms this is 2496 - 2205 = 291.
            const long began = frame - 64 - std::lround(ms[0] * 44.1);
            // The first round is the reference for the others, so its own comparison is 0 against
            // 0.
            if (!i) {
                first = asked;
                begun = began;
            }
            // The second round, for example, is due 40 blocks and 1 ms after the first, which is
            // 2560 + 44.1 = 2604.1 frames. The margin of one frame covers rounding to whole frames
            // and no more.
            EXPECT_NEAR(began - begun, (asked - first) * 44.1, 1.01) << i;
        }
        freeobject(starts);
    }
};

} // namespace

// Somebody exports a sound anew while it plays: samples of another kind would be noise.
TEST_F(PlayedFiles, FollowAFileThatIsWrittenAnewInPlace) {
    // Writes one channel at a constant level, as floats with 32 bits and as integers otherwise.
    // With a level instead of a slope, a single wrong sample stands out wherever it is played.
    const auto save_level = [&](const char* name, float level, long bits) {
        const std::vector<float> values(200000, level);
        void* const file = object_new("nobox"_sym, "jsoundfile"_sym);
        object_method(file, "open"_sym, (long)id(), name, 0L, 0L);
        object_method(file, "format"_sym, (long)filetype("WAVE"));
        ((void (*)(void*, double))zgetfn(file, "sr"_sym))(file, 44100);
        object_method(file, "writefloats"_sym, values.data(), 200000L, 1L, bits, bits == 32);
        object_free(file);
    };
    save_level("a.wav", 0.2f, 32);
    save_level("b.wav", 0.1f, 16);
    make("play: sfplay~ 1 @audiofile " + (folder / "a.wav").string() +
         "\n"
         "out: dac~ 1\n"
         "play 0 -> out 0");
    send("play", "loop 1");
    send("play", "1");
    send("out", "1");
    EXPECT_NEAR(render(44100)[40000], 0.2, 0.001);
    const std::string later = read("b.wav");
    // The stream empties the existing file and writes into it, so it stays the same file on disk
    // for those who have it open. Removing it and saving another under its name would leave them
    // the old contents, which is what PlayWhatTheFileHoldsNow relies on.
    std::ofstream(folder / "a.wav") << later;
    double loudest = 0, last = 0;
    // Renders until the new level is heard, at most 2000 times a tenth of a second. The short
    // sleep gives real time to work that goes on beside the rendering, which itself runs much
    // faster than sound would. The loop that was switched on keeps the file playing all the while.
    for (int i = 0; i < 2000 && std::abs(last - 0.1) > 0.001; ++i) {
        for (const double sample : render(4410))
            loudest = std::max(loudest, std::abs(last = sample));
        systhread_sleep(5);
    }
    EXPECT_NEAR(last, 0.1, 0.001);
    // Both files stay at or below 0.2. Anything louder would come from reading the samples of one
    // kind as the other, even for a moment during the change.
    EXPECT_LT(loudest, 0.201);
}

// Follows one player through start, pause, resume, end and a new start. Outlets 0 and 1 carry the
// channels, 2 the position in milliseconds, and 3 the bang at the end.
TEST_F(PlayedFiles, PlayFromDiskAndTellTheirEndOnce) {
    const std::string file = save("a.wav", 44100);
    make("play: sfplay~ 2 120000 1 @audiofile " + file +
         "\n"
         "out: dac~ 1 2\n"
         "time: dac~ 3\n"
         "play 0 -> out 0\n"
         "play 1 -> out 1\n"
         "play 2 -> time 0");
    listen("play");
    send("out", "1");
    EXPECT_EQ(peak(render(2000)), 0);
    send("play", "1");
    const std::vector<double> begin = render(22050), ms = render(2205, 2);
    EXPECT_NEAR(begin[11025], 0.25, 0.0001);
    // The position is read after 22050 frames, which are 500 ms at 44100.
    EXPECT_NEAR(ms[0], 500, 6);
    long playing = 0, loops = 0;
    double position = 0;
    object_method((*this)["play"], "getplaystate"_sym, &playing, &position, &loops);
    EXPECT_TRUE(playing);
    // Here the position is a fraction of the file and not milliseconds: (22050 + 2205) / 44100 =
    // 0.55.
    EXPECT_NEAR(position, 0.55, 0.01);
    send("play", "pause");
    render(2000);
    // The 2000 frames before this leave room for the sound to fade, so that silence can be
    // expected exactly.
    EXPECT_EQ(peak(render(1000)), 0);
    send("play", "resume");
    render(1000);
    // This is the right channel, which holds half the slope. The pause came at 0.55 and another
    // 1000 frames add 0.023, so about 0.573 / 2 = 0.287 is expected. Starting over would give
    // about 0.01.
    EXPECT_NEAR(render(1000, 1)[0], 0.29, 0.01); // goes on where it was
    EXPECT_EQ(told(), "");
    render(44100);
    EXPECT_EQ(told(), "play 3: bang");
    EXPECT_EQ(peak(render(1000)), 0);
    EXPECT_EQ(told(), "");
    send("play", "toggleplay"); // from the beginning
    render(1000);
    // After the 1000 frames above, these 441 lead up to frame 1441, and 1441 / 44100 is about
    // 0.033. Had the player gone on from somewhere else, the peak would be higher.
    EXPECT_NEAR(peak(render(441)), 0.032, 0.002);

    // The clock that tells the end is on its way when the file starts again.
    render(44100 + 2000);
    scheduler* const all = scheduler_getglobal();
    double now = 0;
    scheduler_gettime(all, &now);
    dueclock end{};
    // Takes the due clocks one by one and runs those of other owners, until it holds the one that
    // belongs to the player. That one is kept back, so that the new start can be sent between the
    // moment it was taken and the moment it runs.
    while (scheduler_take_due(all, now + 1000, 0, false, false, &end) &&
           end.owner != (*this)["play"])
        dueclock_run(&end);
    ASSERT_EQ(end.owner, (*this)["play"]);
    send("play", "1");
    dueclock_run(&end);
    // The clock was taken for the first playing, so its bang still has to come, once. The second
    // playing must then tell its own end, and neither may swallow or double the other's.
    EXPECT_EQ(told(), "play 3: bang");
    render(44100 + 2000);
    EXPECT_EQ(told(), "play 3: bang");
}

// As lists of files do, which open the chosen one and toggle.
TEST_F(PlayedFiles, StayPausedWhenAnotherFileWasMeant) {
    // The first toggle pauses the playing file. When opening another one fails after that, the
    // next toggle must not resume the old file, since it was meant for the new one.
    make("play: sfplay~ 1 @audiofile " + save("a.wav", 44100) +
         "\n"
         "out: dac~ 1\n"
         "play 0 -> out 0");
    send("out", "1");
    send("play", "1");
    render(22050);
    send("play", "toggleplay");
    render(2000);
    write("notes.txt", "no sound");
    send("play", "open " + (folder / "notes.txt").string());
    // Reads and drops what opening the text file has posted, so that the next check sees only the
    // message that the toggle causes.
    posted();
    send("play", "toggleplay");
    EXPECT_EQ(posted(), "the last file to open can't be played");
    EXPECT_EQ(peak(render(2000)), 0);
    // Both start out at 1, so that the checks below fail if getplaystate leaves them as they are.
    long playing = 1, loops = 0;
    double position = 1;
    object_method((*this)["play"], "getplaystate"_sym, &playing, &position, &loops);
    EXPECT_FALSE(playing);
    EXPECT_EQ(position, 0);
    send("play", "open " + save("b.wav", 44100));
    send("play", "toggleplay");
    EXPECT_GT(peak(render(2000)), 0);
}

// A millisecond long.
TEST_F(PlayedFiles, BeginAsLoudAsTheyAre) {
    keep_rate();
    make("play: sfplay~ 1 @audiofile " + save("hit.wav", 44) +
         "\n"
         "out: dac~ 1\n"
         "play 0 -> out 0");
    send("out", "1");
    render(2000);
    for (int i = 0; i < 2; ++i) {
        send("play", "1");
        // The last of the 44 frames holds 43 / 44, about 0.977, and the one before it 42 / 44,
        // about 0.955. With a margin of 0.001, the test fails if even the last frame is lost or
        // any fade reaches it. The second round checks that playing it again is just as complete.
        EXPECT_NEAR(peak(render(2000)), 43. / 44, 0.001);
    }
}

// As when their boxes are packed, with a file that came by message.
TEST_F(PlayedFiles, GoOnWhereAnEditMakesThemAnew) {
    // The third argument gives each box an outlet for its position, and each position has a
    // channel of its own. So channel 0, 1 or 2 tells which of the three boxes is playing.
    make("before: sfplay~ 1 0 1\n"
         "after: sfplay~ 1 0 1\n"
         "last: sfplay~ 1 0 1\n"
         "out: dac~ 1 2 3\n"
         "before 1 -> out 0\n"
         "after 1 -> out 1\n"
         "last 1 -> out 2");
    send("out", "1");
    send("before", "open " + save("a.wav", 44100));
    send("before", "loop 1");
    send("before", "1");
    const std::vector<double> ms = render(22050);
    go_on((*this)["before"], (*this)["after"]);
    // 2205 frames are 50 ms, so the second box must be about that far beyond the last position of
    // the first.
    EXPECT_NEAR(render(2205, 1).back(), ms.back() + 50, 30);
    // By now 22050 + 2205 + 44100 frames have passed, more than the file has. Sound after this
    // shows that the loop setting was handed over together with the place.
    render(44100);
    EXPECT_GT(peak(render(441, 1)), 0); // round and round
    send("after", "0");
    // A stopped box hands over its file but must not make the next one play. That is why silence
    // is checked before the start.
    go_on((*this)["after"], (*this)["last"]);
    EXPECT_EQ(peak(render(4410, 2)), 0);
    send("last", "1");
    EXPECT_GT(peak(render(4410, 2)), 0); // it has its file
}

// As when somebody adds a file to the list while one plays.
TEST_F(PlayedFiles, GoOnWhereTheNewTextStillNamesThem) {
    const std::string a = save("a.wav", 441000), b = save("b.wav", 441000);
    const std::string play = "sfplay~ 1 0 0 @audiofile ";
    // Each case types a box, sends it messages, then types another text into the same box. Whether
    // the sound goes on depends on whether the new text still leads to the playing file: a longer
    // list that contains it does, a text that names another file doesn't. In the last case neither
    // text names a file, and the opened one stays.
    const struct {
        std::string typed, message, again;
        bool plays;
    } cases[] = {
        {"playlist~ " + a, "1", "playlist~ " + b + " " + a, true},
        {"playlist~ " + a, "1", "playlist~ " + b, false},
        {play + a, "1", "sfplay~ 1 @audiofile " + a, true},
        {play + a, "1", play + b, false},
        {"sfplay~ 1", "open " + a + "; 1", "sfplay~ 1 0", true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.typed + " -> " + c.again);
        make("play: " + c.typed + "\nout: dac~ 1\nplay 0 -> out 0");
        send("out", "1");
        // Splits the messages at "; ", so "open x; 1" is sent as "open x" and then "1". For the
        // last piece, find returns npos and min turns that into the size, after which at lies
        // beyond the end and the loop stops.
        for (size_t at = 0, end; at < c.message.size(); at = end + 2) {
            end = std::min(c.message.find("; ", at), c.message.size());
            send("play", c.message.substr(at, end - at));
        }
        // The files last ten seconds and only a part of one is played here, so silence after the
        // edit can't be the end of the file.
        render(22050);
        void* box = nullptr;
        object_obex_lookup((*this)["play"], "#B"_sym, &box);
        // Sets the text in the box and enters it, as typing does. The pointer to the box isn't
        // used after that, because entering may put another box in its place.
        object_method(((_jbox*)box)->textfield, "settext"_sym, c.again.c_str());
        jnewobj_enter((_jnewobj*)box);
        sched_dequeue();
        render(4410);
        EXPECT_EQ(peak(render(4410)) > 0, c.plays);
    }
}

// No text says whether they do.
TEST_F(PlayedFiles, GoRoundAndRoundAlsoWhenTheTextNamesAnother) {
    const std::string play = "sfplay~ 1 @audiofile ", second = play + save("b.wav", 44100);
    make("play: " + play + save("a.wav", 44100) + "\nout: dac~ 1\nplay 0 -> out 0");
    send("out", "1");
    send("play", "loop 1");
    void* box = nullptr;
    object_obex_lookup((*this)["play"], "#B"_sym, &box);
    // The id is taken before the edit, since it is the way to find the box again afterwards. The
    // object in it is a new one, and the old pointers must not be used.
    symbol* const id = jbox_get_id((_jbox*)box);
    object_method(((_jbox*)box)->textfield, "settext"_sym, second.c_str());
    jnewobj_enter((_jnewobj*)box);
    sched_dequeue();
    send_text(jbox_get_object(jpatcher_getboxfromid(p, id)), 0, "1");
    // One and a half times the length of the file: there is sound now only if the loop setting has
    // come over to the new file.
    render(44100 + 22050);
    EXPECT_GT(peak(render(441)), 0);
}

// The position counts from the frame in which the file began. An edit may make the box anew before.
TEST_F(PlayedFiles, KeepTheDistanceAtWhichTheyWereStarted) {
    start_player();
    add("again", "sfplay~ 1 0 1");
    for (const bool anew : {false, true}) {
        SCOPED_TRACE(anew);
        if (anew) {
            // In the second round the position on channel 1 has to come from the new box, as
            // expect_distances() hands each start over to it. The frames rendered next let the
            // change of cords settle before anything is measured.
            disconnect("play", 1, "out", 1);
            connect("again", 1, "out", 1);
        }
        render(2000);
        expect_distances(anew);
    }
}

// The second one is asked for before the first is heard.
TEST_F(PlayedFiles, BeginTwiceWithinABlock) {
    start_player();
    // Thirty whole blocks, so that rendering stays in step with the blocks that the starts below
    // are counted in.
    render(64 * 30);

    void* const player = (*this)["play"];
    struct clock* const starts[] = {clock_new(
                                        player, (method) + [](void* x) { send_text(x, 0, "1"); }),
                                    clock_new(
                                        player, (method) + [](void* x) { send_text(x, 0, "1"); })};
    double block = 0;
    scheduler_getaudioschedulertime(scheduler_getglobal(), &block);
    // The length of a block in milliseconds. The starts are 13.2 and 13.7 blocks away, so both
    // fall into the fourteenth block from now, half a block or 32 frames apart.
    constexpr double length = 64 / 44.1;
    clock_fset(starts[0], block + 13.2 * length); // both within one block
    clock_fset(starts[1], block + 13.7 * length);
    std::vector<double> ms;
    long first = 0, frame = 0;
    for (int n = 0; n < 40; ++n, frame += 64) {
        ms = play_block();
        // Looks for the first frame with a position above 0, which is where the first start is
        // heard. Zero can stand for "not found yet" because no start is due in the first thirteen
        // blocks.
        for (long i = 0; i < 64 && !first; ++i)
            if (ms[(size_t)i] > 0)
                first = frame + i;
    }
    // The second start is worked out backwards from the last block, as in expect_distances(). Had
    // it been dropped or moved to the edge of a block, the distance would be far from 32 frames.
    const long second = frame - 64 - std::lround(ms[0] * 44.1);
    EXPECT_NEAR(second - first, 32, 2.01);
    for (struct clock* const each : starts)
        freeobject(each);
}

// The second is asked for before the first is heard, and called off before it begins itself.
TEST_F(PlayedFiles, ForgetWhatWasToFollow) {
    start_player();
    for (const char* const message : {"pause", "0"}) {
        SCOPED_TRACE(message);
        render(64 * 30);
        // The clocks keep pointers to the elements of this array, so the elements must stay where
        // they are until the clocks are freed at the end of the round. The third message comes a
        // tenth of a block after the second start, within the same block, which is how it arrives
        // before anything of it is heard.
        struct Message {
            void* player;
            const char* text;
            double blocks; // from now on
            struct clock* clock;
        } all[] = {{(*this)["play"], "1", 13.2, nullptr},
                   {(*this)["play"], "1", 13.7, nullptr},
                   {(*this)["play"], message, 13.8, nullptr}};
        double block = 0;
        scheduler_getaudioschedulertime(scheduler_getglobal(), &block);
        for (Message& each : all) {
            each.clock = clock_new(
                &each, (method) + [](Message* x) { send_text(x->player, 0, x->text); });
            clock_fset(each.clock, block + each.blocks * 64 / 44.1);
        }
        for (int n = 0; n < 40; ++n)
            play_block();
        EXPECT_EQ(peak(render(64)), 0);
        // Starts at 1, so that the check fails if nothing is written. The places for position and
        // loop are null, as nobody here asks for them.
        long plays = 1;
        object_method((*this)["play"], "getplaystate"_sym, &plays, nullptr, nullptr);
        EXPECT_EQ(plays, 0);
        for (const Message& each : all)
            freeobject(each.clock);
    }
}

// Who shows a list of files controls the player that is connected to it.
TEST_F(PlayedFiles, LinkToTheListThatAsks) {
    // The object header has to come first, because the list is created and handled as a plain
    // object and cast back to this type.
    struct list {
        object ob;
        void* linked;
    };
    // The class is made and registered once per process, even if the test runs repeatedly. Its
    // method takes an untyped pointer, hence ATYPE_CANT.
    static zubclass* const c = [] {
        zubclass* const made = class_new("askinglist", nullptr, nullptr, sizeof(list), nullptr, 0);
        class_addmethod(
            made, (method) + [](list* x, void* player) { x->linked = player; }, "link", ATYPE_CANT,
            0);
        class_register("nobox"_sym, made);
        return made;
    }();
    make("play: sfplay~ 1");
    object_method((*this)["play"], "__controller__"_sym); // nobody asks
    // Whoever asks puts itself into the thing of the symbol, and the player that gets the message
    // links itself to it. The symbol is cleared before the list is freed, or it would go on
    // pointing to an object that is gone.
    auto* const asks = (list*)object_alloc(c);
    "__controller__"_sym->thing = (object*)asks;
    object_method((*this)["play"], "__controller__"_sym);
    EXPECT_EQ(asks->linked, (*this)["play"]);
    "__controller__"_sym->thing = nullptr;
    object_free(asks);
}

// What they share is only the beginning: the first one to go on has read it, the others have not.
TEST_F(PlayedFiles, GoOnWithoutASeamInSeveralBoxes) {
    // Three boxes play the same file one after the other, and almost every sample is compared with
    // the slope. A gap, a repeat or a shift between what was read before and what is read while
    // playing would show as a step. The second file has 48000 frames at a rate of 48000, so it too
    // lasts 44100 frames as heard.
    constexpr long length = 44100; // as heard
    const char* const names[] = {"a", "b", "c"};
    const struct {
        double rate, error; // filters come a little late
    } cases[] = {{44100, 1e-5}, {48000, 1e-4}};
    for (const auto& each : cases) {
        const std::string file = save("long.wav", (long)each.rate, each.rate);
        std::string lines = "out: dac~ 1\n";
        for (const std::string name : names)
            lines += name + ": sfplay~ 1 @audiofile " + file + "\n";
        make(lines);
        send("out", "1");
        for (const char* const name : names) {
            SCOPED_TRACE(name);
            connect(name, 0, "out", 0);
            render(2000);
            send(name, "1");
            const std::vector<double> all = render(length);
            const auto first = std::find_if(all.begin(), all.end(), [](double x) { return x > 0; });
            // Frame 0 of the slope is 0, so the first sample above 0 is frame 1 and the beginning
            // lies one before it. In pure silence the search ends at the end of the vector, and
            // the check below fails.
            const long begin = first - all.begin() - 1;
            ASSERT_LT(begin, 200);
            // The last 200 samples are left out because the beginning may be up to 199 frames
            // late: 199 + 43899 = 44098 is still inside the 44100 rendered ones.
            for (long i = 1000; i < length - 200; ++i) // the cord fades in
                ASSERT_NEAR(all[(size_t)(begin + i)], (double)i / length, each.error) << i;
            disconnect(name, 0, "out", 0);
        }
    }
}

// Somebody may record anew into the file that others play.
TEST_F(PlayedFiles, PlayWhatTheFileHoldsNow) {
    const std::string file = save("take.wav", 44100);
    make("old: sfplay~ 1 @audiofile " + file +
         "\n"
         "out: dac~ 1\n");
    // Removing the file first makes the next save a new file under the same name, while "old"
    // still has the earlier one.
    std::filesystem::remove(file);
    save("take.wav", 22050); // steeper
    add("new", "sfplay~ 1 @audiofile " + file);
    connect("new", 0, "out", 0);
    send("out", "1");
    render(2000);
    send("new", "1");
    // After 11025 frames the new file of 22050 stands at 0.5. The contents that "old" has read
    // would give 0.25.
    EXPECT_NEAR(render(11025).back(), 0.5, 0.01);
}

TEST_F(PlayedFiles, BeginWhileTheMainThreadIsBusy) {
    const std::string file = save("a.wav", 44100);
    make("play: sfplay~ 1 @audiofile " + file +
         "\n"
         "out: dac~ 1\n"
         "play 0 -> out 0");
    send("out", "1");
    render(2000);
    // Plays the file once to its end with the main thread's help. What follows shows that a new
    // start needs none of that help any more.
    send("play", "1");
    render(44100 + 2000);
    ASSERT_EQ(peak(render(100)), 0); // it has ended

    send_from_elsewhere("play", "1");
    EXPECT_NEAR(render_only(11025).back(), 0.25, 0.01);
    send_from_elsewhere("play", "0");
    render_only(1000);
    EXPECT_EQ(peak(render_only(1000)), 0);
    send_from_elsewhere("play", "1");
    EXPECT_NEAR(render_only(11025).back(), 0.25, 0.01);
    // The place is 11025 + 22050 = 33075 frames, or 0.75.
    EXPECT_NEAR(render(22050).back(), 0.75, 0.01); // what follows was read in time

    // Behind a message for which the main thread is needed, everything waits for it.
    send_from_elsewhere("play", "open " + save("b.wav", 22050));
    send_from_elsewhere("play", "1");
    // The start waits behind the open, so the old file is still heard, now at (33075 + 2205) /
    // 44100 = 0.8. Once render() lets the main thread do its part, the new file opens and starts,
    // and 11025 of its 22050 frames give 0.5.
    EXPECT_NEAR(render_only(2205).back(), 0.8, 0.01);
    EXPECT_NEAR(render(11025).back(), 0.5, 0.01);
}

// Nobody waits for a file that wasn't chosen.
TEST_F(PlayedFiles, BeginThoughADialogWasCancelled) {
    const KeptDesktop desktop;
    // Stands in for the dialog and returns 1 without filling in a name, as when somebody cancels
    // it.
    g_desktop.getfile = [](char*, short*, uint32_t*, const uint32_t*, long, short, const char*,
                           const char*) -> long { return 1; };
    make("play: sfplay~ 1 @audiofile " + save("a.wav", 44100) +
         "\n"
         "out: dac~ 1\n"
         "play 0 -> out 0");
    send("out", "1");
    render(2000);
    send("play", "1");
    render(44100 + 2000);
    // An open without a name asks through the dialog. Messages from other threads wait behind an
    // open that is pending, so a cancelled one has to release them; otherwise the start that
    // follows would not be heard.
    send("play", "open");
    send_from_elsewhere("play", "1");
    EXPECT_NEAR(render_only(11025).back(), 0.25, 0.01);
}

TEST_F(PlayedFiles, AreChosenWhileTheMainThreadIsBusy) {
    keep_rate(); // at another one the beginnings would be read anew, while nobody waits for them
    const std::string a = save("a.wav", 44100), b = save("b.wav", 22050);
    make("list: playlist~ " + a + " " + b + "\none: sfplay~ 2 @audiofile " + a +
         "\ntwo: sfplay~ 2 @audiofile " + b +
         "\n"
         "out: dac~ 1\n"
         "list 0 -> out 0");
    for (const char* other : {"one", "two"}) { // all share the beginnings, which are read now
        send(other, "1");
        send(other, "0");
    }
    send("out", "1");
    render(2000);
    send_from_elsewhere("list", "2");
    // The lengths differ so that the value tells the files apart: after 11025 frames the second
    // stands at 0.5 and the first at 0.25.
    EXPECT_NEAR(render_only(11025).back(), 0.5, 0.01);
    send_from_elsewhere("list", "1");
    EXPECT_NEAR(render_only(11025).back(), 0.25, 0.01);
    EXPECT_NEAR(render(22050).back(), 0.75, 0.01); // what follows was read in time
    send_from_elsewhere("list", "0");
    render_only(1000);
    EXPECT_EQ(peak(render_only(1000)), 0);

    // Behind a message for which the main thread is needed, everything waits for it.
    send_from_elsewhere("list", "sources " + b);
    send_from_elsewhere("list", "1");
    // The new list must be taken over before its first file can be chosen, and that needs the main
    // thread. Then number 1 is b.wav and reaches 0.5, where the old first file would reach 0.25.
    EXPECT_EQ(peak(render_only(1000)), 0);
    EXPECT_NEAR(render(11025).back(), 0.5, 0.01);
}

// Else a list that plays on at each end would never stop choosing.
TEST_F(PlayedFiles, TellNoEndWhenTheListChoosesAnother) {
    make("list: playlist~ " + save("a.wav", 44100) + " " + save("b.wav", 22050) +
         "\n"
         "out: dac~ 1\n"
         "list 0 -> out 0");
    listen("list");
    for (const char* power : {"1", "0"}) { // what was to play waits without sound
        SCOPED_TRACE(power);
        send("out", power);
        render(2000);
        // Chooses the next file before the last one has ended, and also the same one twice. Each
        // choice cuts a file off, and none of these may be told as an end.
        for (const char* number : {"1", "2", "2"}) {
            send("list", number);
            render(2000);
            EXPECT_EQ(told(), "");
        }
    }
    send("out", "1");
    // Now the last choice is left alone and plays through its 22050 frames, which is an end of its
    // own and is told once.
    render(22050 + 2000);
    EXPECT_EQ(told(), "list 2: bang");
}

// A disk that is pulled takes nothing away that is in memory.
TEST_F(PlayedFiles, StayInMemoryWhenTheyAreShort) {
    const std::string file = save("drum.wav", 4410);
    make("play: sfplay~ 1 @audiofile " + file +
         "\n"
         "out: dac~ 1\n"
         "play 0 -> out 0");
    send("out", "1");
    render(2000);
    send("play", "1");
    render(10000);
    // By now the file has been played once from beginning to end. It is gone when the next two
    // starts come, which must be complete and post nothing.
    std::filesystem::remove(file);
    posted();
    for (int i = 0; i < 2; ++i) {
        send("play", "1");
        EXPECT_GT(peak(render(10000)), 0.9);
    }
    EXPECT_EQ(posted(), "");
    save("drum.wav", 44100); // and what is there now plays
    send("play", "1");
    // The new file has ten times the length: after 22050 frames the old one would have ended long
    // ago, while this one stands at 0.5.
    EXPECT_NEAR(render(22050).back(), 0.5, 0.01);
}

// The one before is heard until the edit is done, and the disk takes longer for a later place.
TEST_F(PlayedFiles, GoOnWhereTheOneBeforeWouldBe) {
    // The cases are a place early in a file, one in the second round of a loop, and one far into a
    // long file. In the second, 44100 + 5000 frames were heard, so the place is 5000 again.
    const struct {
        long length, heard;
        bool loops;
    } cases[] = {{44100, 5000, false}, {44100, 44100 + 5000, true}, {600000, 500000, false}};
    for (const auto& each : cases) {
        SCOPED_TRACE(each.heard);
        const std::string file = save("a.wav", each.length);
        make("play: sfplay~ 1 @audiofile " + file + "\nanew: sfplay~ 1 @audiofile " + file +
             "\n"
             "out: dac~ 1\n"
             "anew 0 -> out 0");
        send("out", "1");
        render(2000);
        send("play", each.loops ? "loop 1" : "loop 0");
        send("play", "1");
        render(each.heard);
        _dictionary* const progress = dictionary_new();
        object_method((*this)["play"], "appendprogress"_sym, progress);
        // These frames pass between the moment the progress is noted and the moment it is taken
        // up. The new box has to add them instead of going on at the noted place.
        render(4096);
        object_method((*this)["anew"], "takeprogress"_sym, progress);
        // Where a player that was never interrupted would be. After 14096 frames the first case
        // stands at 5000 + 14096 = 19096. After 64096 it is past its end, so 0 is expected; the
        // loop then stands at 49100 + 64096 = 113196, which is frame 24996 of its round.
        const auto place_after = [&](long frames) {
            const long place = each.heard + frames;
            return each.loops || place < each.length ? place % each.length : 0;
        };
        const std::vector<double> all = render(10000);
        EXPECT_GT(peak({all.begin(), all.begin() + 64}), 0); // at once, however far it is
        // 14096 are the 4096 frames before the handover and the 10000 after it. The margin of 44
        // frames is about a millisecond.
        EXPECT_NEAR(all.back() * (double)each.length, (double)place_after(14096), 44);
        render(40000); // as undo, which comes when the file has ended, or begun again
        // The same progress is taken a second time, 40000 frames later. It must therefore survive
        // the first use, and the time that has passed must be counted from when it was noted.
        object_method((*this)["anew"], "takeprogress"_sym, progress);
        object_free(progress);
        EXPECT_NEAR(render(10000).back() * (double)each.length, (double)place_after(64096), 44);
    }
}

// A long one can be played again and again as long as it is open.
TEST_F(PlayedFiles, PlayOnWhenTheyAreMovedAway) {
    for (const std::string player : {"sfplay~ 1 @audiofile ", "playlist~ "})
        for (const bool elsewhere : {false, true}) {
            SCOPED_TRACE(player + (elsewhere ? "elsewhere" : ""));
            const std::string file = save("pad.wav", 88200);
            make("play: " + player + file +
                 "\n"
                 "out: dac~ 1\n"
                 "play 0 -> out 0");
            send("out", "1");
            render(2000);
            send("play", "1");
            render(44100);
            // On Linux a removed file stays readable for those who have it open. The player must
            // keep it open beyond the end of the file and beyond a stop for the starts below to
            // work.
            std::filesystem::remove(file);
            posted();
            render(50000);
            for (int i = 0; i < 2; ++i) { // after its end, then after a stop
                elsewhere ? send_from_elsewhere("play", "1") : send("play", "1");
                EXPECT_NEAR(render(66150).back(), 0.75, 0.01) << i;
                send("play", "0");
                render(1000);
            }
            if (player == "playlist~ ")
                continue;
            send("play", "loop 1");
            send("play", "1");
            // One whole round and 22050 frames of the next: 22050 / 88200 = 0.25. The loop has to
            // return to the beginning of a file that has no name any more.
            EXPECT_NEAR(render(22050 + 88200).back(), 0.25, 0.01);
        }
}

// Another device may have another rate, and the file may have gone by then.
TEST_F(PlayedFiles, KeepTheirPitchWhenTheDeviceChanges) {
    for (const std::string player : {"sfplay~ 1 @audiofile ", "playlist~ "})
        for (const bool moved : {false, true}) {
            SCOPED_TRACE(player + (moved ? "moved" : ""));
            const std::string file = save("pad.wav", 176400);
            make("play: " + player + file +
                 "\n"
                 "out: dac~ 1\n"
                 "play 0 -> out 0");
            send("out", "1");
            render(22050);
            send("play", "1");
            render(44100);
            if (moved)
                std::filesystem::remove(file);
            posted();
            object_attr_setlong(dsp(), "samplerate"_sym, 22050);
            // The file has played for a second of its four. At the new rate 6615 frames are 0.3
            // seconds, so this is somewhat above 0.25, and the playing has neither stopped nor
            // started over.
            const double before = render(6615).back();
            EXPECT_GT(before, 0.25);
            // At 22050 this is a second, or a quarter of the file. If its frames were still played
            // one for one, the value would rise by only 22050 / 176400 = 0.125.
            EXPECT_NEAR(render(22050).back() - before, 0.25, 0.001); // a second of four
            send("play", "1");
            EXPECT_NEAR(render(22050).back(), 0.25, 0.01);
            EXPECT_EQ(posted(), "");
            object_attr_setlong(dsp(), "samplerate"_sym, 44100);
        }
}

// Those that wait in a list are read again one after the other, or when somebody asks for one.
TEST_F(PlayedFiles, ComeAtTheirPitchFromAListWhenTheDeviceHasChanged) {
    make("list: playlist~ " + save("a.wav", 44100) + " " + save("b.wav", 88200) +
         "\n"
         "out: dac~ 1\n"
         "list 0 -> out 0");
    send("out", "1");
    render(2000);
    for (const bool soon : {true, false}) {
        SCOPED_TRACE(soon);
        // The first round asks for a file immediately after the change, the second gives the list
        // 2000 frames to prepare. The file lasts two seconds: 11025 frames are half a second at
        // 22050, which gives 0.25, and a quarter of a second at 44100, which gives 0.125.
        object_attr_setlong(dsp(), "samplerate"_sym, soon ? 22050L : 44100L);
        if (!soon)
            render(2000);
        send_from_elsewhere("list", "2");
        EXPECT_NEAR(render(11025).back(), soon ? 0.25 : 0.125, 0.01);
    }
}

// Packing and undo make the players anew, which look for their files.
TEST_F(PlayedFiles, OutliveEditsWhenTheyAreMovedAway) {
    const std::pair<std::string, const char*> players[] = {
        {"sfplay~ 1 @audiofile pad.wav", nullptr},
        {"playlist~ pad.wav", nullptr},
        {"sfplay~ 1", "audiofile"}, // chosen otherwise: edits keep the complete name
        {"playlist~", "sources"}};
    // Sixteen runs cover four players, two lengths and two moments of removal. Run 6, for example,
    // takes player 6 / 4 = 1, the short length as 6 is even, and the later removal as 6 / 2 is
    // odd.
    for (int i = 0; i < 16; ++i) {
        const auto& [player, attribute] = players[i / 4];
        const long length = i % 2 ? 441000 : 20000; // that is in memory as a whole
        const bool later = i / 2 % 2;
        SCOPED_TRACE(player + (later ? ", later " : " ") + std::to_string(length));
        const std::string file = save("pad.wav", length);
        const Searched here(id());
        make("play: " + player +
             "\n"
             "out: dac~ 1\n"
             "play 0 -> out 0");
        void* found = nullptr;
        object_obex_lookup((*this)["play"], "#B"_sym, &found);
        // Packing and undo put other boxes in place of this one. The id finds the one that undo
        // has brought back.
        symbol* const id = jbox_get_id((_jbox*)found);
        atom box;
        atom_setobj(&box, found);
        if (attribute)
            object_attr_setsym((*this)["play"], gensym(attribute), "pad.wav"_sym);
        send("out", "1");
        render(2000);
        send("play", "1");
        // Each stretch is a fifth of the file, so the value rises from 0.2 to 0.4 and 0.6 as long
        // as packing and undo keep the place, whichever length is played.
        EXPECT_NEAR(render(length / 5).back(), 0.2, 0.02);
        posted();
        // The file goes either before the packing or between the packing and undo. The removal
        // further down does nothing when the file has already gone.
        if (!later)
            std::filesystem::remove(file);
        void* const controller = jpatcher_get_controller(p);
        object_method_typed(controller, "encapsulate"_sym, 1, &box, nullptr);
        EXPECT_NEAR(render(length / 5).back(), 0.4, 0.02);
        std::filesystem::remove(file);
        EXPECT_EQ(jpatchercontroller_undo(controller), 0);
        EXPECT_NEAR(render(length / 5).back(), 0.6, 0.02);
        send_text(jbox_get_object(jpatcher_getboxfromid(p, id)), 0, "1");
        EXPECT_NEAR(render(length / 5).back(), 0.2, 0.02);
        EXPECT_EQ(posted(), "");
    }
    // On Linux this directory holds a link for each open file, which still shows the path after
    // the file was removed. Counting those with the name shows whether earlier players have let go
    // of their files. The error code keeps read_symlink from throwing for an entry that can't be
    // read.
    const std::filesystem::directory_iterator open("/proc/self/fd");
    EXPECT_LE(std::count_if(begin(open), end(open),
                            [](const auto& each) {
                                std::error_code none;
                                return read_symlink(each.path(), none).string().find("pad.wav") !=
                                       std::string::npos;
                            }),
              2); // those of the last one
}

// As commands on the files of a project tell all patchers.
TEST_F(PlayedFiles, GoOnUnlessTheirNameLeadsToAnotherFile) {
    namespace fs = std::filesystem;
    save("pad.wav", 441000);
    const Searched here(id());
    const t_pathid before = path_getdefault();
    make("play: sfplay~ 1 @audiofile pad.wav\n"
         "out: dac~ 1\n"
         "play 0 -> out 0");
    send("out", "1");
    render(2000);
    send("play", "1");
    EXPECT_NEAR(render(88200).back(), 0.2, 0.02);
    // The name still leads to the same file, so the player must not be disturbed: two stretches of
    // 88200 out of 441000 frames make 0.4.
    object_method(p, "updatepathids"_sym);
    EXPECT_NEAR(render(88200).back(), 0.4, 0.02);
    write("first/empty", "");
    fs::copy_file(folder / "pad.wav", folder / "first/pad.wav");
    path_setdefault(id("first"), 0); // which is searched before
    // The same name now leads to the copy in the other folder, which counts as another file
    // although its contents are equal. So the player stops, and plays the copy from its beginning
    // when it is started again.
    object_method(p, "updatepathids"_sym);
    render(2000);
    EXPECT_EQ(render(4410).back(), 0);
    send("play", "1");
    EXPECT_NEAR(render(88200).back(), 0.2, 0.02);
    path_setdefault(before, 0);
    fs::remove(folder / "first/pad.wav"); // or moved back
    // The copy is gone and the name leads to the first file again. This time the sound is expected
    // to go on, from 0.2 to 0.4, and not to stop as it did when the copy appeared.
    object_method(p, "updatepathids"_sym);
    EXPECT_NEAR(render(88200).back(), 0.4, 0.02);
}

// Then the box shows no more that one is missing.
TEST_F(PlayedFiles, OfAListAreFoundOnceTheyAreThere) {
    make("list: playlist~ late.wav");
    render(100);
    EXPECT_NE(posted(), "");
    // The box can be asked whether a file is missing. After the file has appeared and the patcher
    // has looked again, the answer must change without a new box and without another post.
    EXPECT_TRUE(object_method((*this)["list"], "lacksfile"_sym));
    save("late.wav", 4410);
    const Searched here(id());
    object_method(p, "updatepathids"_sym);
    EXPECT_FALSE(object_method((*this)["list"], "lacksfile"_sym));
    EXPECT_EQ(posted(), "");
}

// It is their end that begins them again, which undo's record of the packing knows nothing of.
TEST_F(PlayedFiles, GoOnWithWhatThePackedOnesDidLast) {
    // The bang at the end of the file goes through the int box back into the player, so it is the
    // patch that repeats the file and not the loop setting. Packing and undo come in different
    // rounds of it.
    const std::string file = save("a.wav", 44100);
    make("play: sfplay~ 1 @audiofile " + file +
         "\n"
         "again: int 1\n"
         "out: dac~ 1\n"
         "play 0 -> out 0\n"
         "play 1 -> again 0\n"
         "again 0 -> play 0");
    void* found = nullptr;
    object_obex_lookup((*this)["play"], "#B"_sym, &found);
    atom box;
    atom_setobj(&box, found);
    void* const controller = jpatcher_get_controller(p);
    // Renders in steps of 10 ms and lets time pass after each, so that the clock which tells the
    // end gets its turn and the next round begins soon. In one long stretch the file would end and
    // stay silent.
    const auto pass = [&](long frames) {
        double last = 0;
        for (long n = 0; n < frames; n += 441) {
            last = render(441).back();
            told();
        }
        return last;
    };
    send("out", "1");
    send("play", "1");
    EXPECT_NEAR(pass(35280), 0.8, 0.05);
    object_method_typed(controller, "encapsulate"_sym, 1, &box, nullptr);
    // 35280 + 22050 = 57330 frames are one round and 13230 more, or 0.3. Another 22050 lead to 0.8
    // again. The margins grow because each new round begins a little late.
    EXPECT_NEAR(pass(22050), 0.3, 0.1);
    EXPECT_EQ(jpatchercontroller_undo(controller), 0);
    EXPECT_NEAR(pass(22050), 0.8, 0.1);
    EXPECT_NEAR(pass(22050), 0.3, 0.15);
}

TEST_F(PlayedFiles, TellAnEndThatComesDuringAnEdit) {
    const std::string file = save("a.wav", 8820);
    make("play: sfplay~ 1 @audiofile " + file + "\nanew: sfplay~ 1 @audiofile " + file +
         "\n"
         "out: dac~ 1\n"
         "anew 0 -> out 0");
    listen("anew");
    send("out", "1");
    send("play", "1");
    render(4410);
    Owned<_dictionary> progress(dictionary_new());
    object_method((*this)["play"], "appendprogress"_sym, progress.get());
    // The progress was noted at frame 4410 of 8820, and the file ends while these frames pass.
    // What the first box tells about it is dropped; the new box has to tell the end that fell
    // between the two.
    render(8820);
    told();
    object_method((*this)["anew"], "takeprogress"_sym, progress.get());
    EXPECT_EQ(told(), ""); // in Overdrive the clocks go on, and there are no cords yet
    sched_dequeue();
    EXPECT_EQ(told(), "anew 1: bang");
    EXPECT_EQ(told(), "");
    render(88200);
    // The end now lies 88200 frames further back. Taking the same progress again must not tell it
    // once more.
    object_method((*this)["anew"], "takeprogress"_sym, progress.get());
    sched_dequeue();
    EXPECT_EQ(told(), ""); // undo, long afterwards
}

// Patchers couldn't be saved any more when the lists had all files open that a program may have.
TEST_F(PlayedFiles, LeaveRoomForOthers) {
    keep_rate();
    // Counts the entries in the list of open files. The iterator has one open itself, but in both
    // counts, so the difference is right.
    const auto count_open = [] {
        const std::filesystem::directory_iterator open("/proc/self/fd");
        return std::distance(begin(open), end(open));
    };
    std::string lines;
    for (int list = 0; list < 5; ++list) {
        lines += "list" + std::to_string(list) + ": playlist~";
        for (int i = 0; i < 64; ++i)
            lines += " " + save((std::to_string(list * 64 + i) + ".wav").c_str(), 100);
        lines += "\n";
    }
    const auto before = count_open();
    make(lines + "out: dac~ 1\nlist4 0 -> out 0");
    send("out", "1");
    render(64 * 400);
    // The lists name 5 * 64 = 320 files. Fewer than 280 more being open shows that they don't all
    // stay open; the last file of the last list must play nevertheless.
    EXPECT_LT(count_open(), before + 280);
    send("list4", "64");
    EXPECT_GT(peak(render(1000)), 0.9);
}

TEST_F(PlayedFiles, EndWhereTheFileHasGone) {
    const std::string file = save("gone.wav", 44100);
    make("first: sfplay~ 1 @audiofile " + file + "\nplay: sfplay~ 1 @audiofile " + file +
         "\n"
         "out: dac~ 1\n"
         "play 0 -> out 0");
    listen("play");
    send("first", "loop 1"); // has the file that was opened when it was still there
    send("play", "loop 1");
    render(2000);
    std::filesystem::remove(file);
    posted();
    // The first box plays from the file it has open. The second finds nothing under the name, so
    // it posts that and sends the bang of an end, and whatever waits for the end can go on.
    send("first", "1");
    EXPECT_EQ(posted(), "");
    send("play", "1");
    render(1000);
    EXPECT_EQ(posted(), "can't read \"" + file + "\" any more");
    EXPECT_EQ(told(), "play 1: bang");
    save("gone.wav", 44100); // it is there again
    send("play", "1");
    EXPECT_GT(peak(render(11025)), 0.2);
}

// Shorter than what is read ahead, and than a block.
TEST_F(PlayedFiles, LoopWithoutAPause) {
    const std::string file = save("wave.wav", 50);
    make("play: sfplay~ 1 @audiofile " + file +
         "\n"
         "out: dac~ 1\n"
         "play 0 -> out 0");
    send("out", "1");
    send("play", "loop 1");
    render(2000);
    send("play", "1");
    render(1000);
    const std::vector<double> all = render(5000);
    // The file has 50 frames, so each sample must equal the one 50 before it. A missing or doubled
    // frame where the rounds meet would shift everything after it. The peak of 49 / 50 = 0.98
    // shows that it is this file and not silence that repeats.
    for (size_t i = 50; i < all.size(); ++i)
        ASSERT_NEAR(all[i], all[i - 50], 1e-6) << i;
    EXPECT_NEAR(peak(all), 0.98, 0.001);
}

TEST_F(PlayedFiles, LoopAndFollowTheRate) {
    const std::string file = save("half.wav", 11025, 22050);
    make("play: sfplay~ 1\n"
         "out: dac~ 1\n"
         "play 0 -> out 0");
    listen("play");
    send("out", "1");
    send("play", "open " + file);
    send("play", "loop 1");
    render(2000); // the cords have faded in
    send("play", "1");
    // The file has 11025 frames at 22050, which is half a second or 22050 frames as heard. So the
    // second round has just begun here, and 11026 frames later it is about halfway.
    render(22150);
    EXPECT_NEAR(render(1)[0], 0, 0.02); // half a second at twice the rate
    EXPECT_NEAR(render(11026)[11025], 0.5, 0.02);
    render(44100);
    // A file that goes round has no end to tell. The bang comes only after the loop is switched
    // off and the round is finished.
    EXPECT_EQ(told(), "");
    send("play", "loop 0");
    render(88200);
    EXPECT_EQ(told(), "play 1: bang");
}

// Messages that come between two blocks, or while audio is off.
TEST_F(PlayedFiles, TakeMessagesBeforeTheyAreHeard) {
    const std::string file = save("short.wav", 4410);
    make("play: sfplay~ 3 @audiofile " + file +
         "\n"
         "out: dac~ 1 2\n"
         "third: dac~ 1\n"
         "play 0 -> out 0");
    listen("play");
    send("play", "1");
    // The stop comes before a single block was rendered, so nothing of the start may be heard once
    // audio is on.
    send("play", "0");
    send("out", "1");
    EXPECT_EQ(peak(render(3000)), 0);
    send("play", "1");
    send("play", "loop 1");
    render(10000);
    EXPECT_NEAR(peak(render(5000)), 1, 0.001);
    send("play", "loop 0");
    render(15000); // not all that was read ahead
    EXPECT_EQ(told(), "play 3: bang");
    EXPECT_EQ(peak(render(1000)), 0);

    // The end isn't told yet when it begins again.
    send("play", "1");
    render(5000);
    send("play", "1");
    // Read without letting time pass: the end of the playing before is told by the new start
    // itself, ahead of its clock, and must not be told again later. The next bang belongs to the
    // second playing.
    EXPECT_EQ(::heard(), "play 3: bang");
    render(5000);
    EXPECT_EQ(told(), "play 3: bang");

    // What has ended stays so when the rate changes.
    object_attr_setlong(dsp(), "samplerate"_sym, 22050);
    EXPECT_EQ(peak(render(3000)), 0);
    object_attr_setlong(dsp(), "samplerate"_sym, 44100);

    disconnect("play", 0, "out", 0);
    // The box has three channels but the file has two, so the third outlet stays silent while the
    // file plays.
    connect("play", 2, "third", 0); // files play two channels
    render(1000);
    send("play", "1");
    EXPECT_EQ(peak(render(3000)), 0);
}

TEST_F(PlayedFiles, ReplaceEachOtherWithoutAClick) {
    const std::string a = save("a.wav", 44100), b = save("b.wav", 44100);
    make("play: sfplay~ 1\n"
         "out: dac~ 1\n"
         "play 0 -> out 0");
    listen("play");
    send("out", "1");
    send("play", "open " + a);
    send("play", "1");
    render(22050);
    EXPECT_EQ(::heard(), "");
    send("play", "open " + b);
    EXPECT_EQ(::heard(), "play 1: bang"); // at once: later it would mean the new one
    send("play", "1");
    // The old file is near 0.5 when the new one starts at 0. A direct change would be a jump of
    // that size, so the two have to be blended.
    EXPECT_LT(roughness(render(4410)), 0.001);
    posted();
    send("play", "open missing.wav");
    EXPECT_EQ(posted(), "can't find \"missing.wav\"");
    add("typed", "sfplay~ song.wav"); // as people expect
    EXPECT_EQ(posted(), "write \"@audiofile song.wav\" to name a sound file");
    // A file that can't be opened doesn't interrupt the one that is playing. But it is remembered
    // as the one that was asked for, so after a stop the next start posts the reason instead of
    // playing the old file.
    EXPECT_GT(peak(render(1000)), 0); // the old one goes on
    send("play", "0");
    render(1000);
    send("play", "1"); // but isn't what is meant now
    EXPECT_EQ(peak(render(1000)), 0);
    EXPECT_EQ(posted(), "the last file to open can't be played");
    send("play", "open " + a);
    send("play", "1");
    render(1000);
    EXPECT_GT(peak(render(1000)), 0);

    make("list: playlist~ @autochan 1 @sources " + a + " " + b +
         "\n"
         "out: dac~ 1\n"
         "list 0 -> out 0");
    send("out", "1");
    render(1000);
    send("list", "2");
    render(4410);
    // The first 4410 of 44100 frames are over, so the chosen file stands at 0.1.
    EXPECT_NEAR(render(1)[0], 0.1, 0.01);
    send("list", "0");
    render(1000);
    EXPECT_EQ(peak(render(1000)), 0);
    posted();
    send("list", "3");
    EXPECT_EQ(posted(), "there is no file 3");
    make("list: playlist~ " + a + " " + b); // as one types it first
    EXPECT_EQ(object_attr_getsym((*this)["list"], "sources"_sym), gensym(a.c_str()));
}

TEST_F(PlayedFiles, AreMissedWhenTheirListIsMade) {
    make("list: playlist~ nowhere.wav " + save("a.wav", 100));
    render(100);
    EXPECT_EQ(posted(), "can't find \"nowhere.wav\"");
    // After a change of rate the files are read again, which must not bring up the missing one a
    // second time.
    object_attr_setlong(dsp(), "samplerate"_sym, 22050);
    render(100);
    object_attr_setlong(dsp(), "samplerate"_sym, 44100);
    render(100);
    EXPECT_EQ(posted(), "");

    // Once, also when the list or its box is edited.
    atom now[] = {symbol_atom("nowhere.wav"), symbol_atom("gone.wav")};
    object_attr_setvalueof((*this)["list"], "sources"_sym, 2, now);
    render(100);
    EXPECT_EQ(posted(), "can't find \"gone.wav\"");
    add("next", "playlist~ nowhere.wav gone.wav");
    // The new list takes over before anything is rendered, so it learns from the old one what was
    // already told before it gets to post anything itself.
    go_on((*this)["list"], (*this)["next"]);
    render(100);
    EXPECT_EQ(posted(), "");
}

TEST_F(PlayedFiles, ComeAlongWithTheirPatcher) {
    const std::string a = save("a.wav", 100), b = save("b.wav", 100), c = save("c.wav", 100);
    make("play: sfplay~ 1 @audiofile " + a + "\nlist: playlist~ @sources " + b + " " + c);
    render(100);
    void* const needed = dependencylist_new(p);
    for (const char* name : {"a.wav", "b.wav", "c.wav"})
        EXPECT_TRUE(dependencylist_getnamed(needed, gensym(name), nullptr, 0)) << name;
    object_free(needed);
}

// A patcher that plays what its argument says is found along the search path, the sound beside the
// patcher that uses it.
TEST_F(PlayedFiles, ComeAlongWhenAPatcherFromElsewherePlaysThem) {
    save("kick.wav", 100);
    write("tune.txt", "0 144 60 100;\n");
    write("parts/hitter.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "text": "sfplay~ 1 @audiofile #1.wav"}},
        {"box": {"zubclass": "newobj", "text": "playlist~ #1.wav"}},
        {"box": {"zubclass": "newobj", "text": "seq #2.txt"}}]}})");
    write("song.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "text": "hitter kick tune"}}]}})");
    const Searched searched(id("parts"));
    void* const song = jpatcher_load("song.zubpat", id(), 0, nullptr);
    ASSERT_NE(song, nullptr);
    EXPECT_EQ(posted(), "reading tune.txt");
    // Moves the default path elsewhere, so that the files have to be found by what the patcher
    // itself knows and not by where it was loaded from.
    path_restoredefault(path_getapppath()); // as when another patcher was opened since
    void* const needed = dependencylist_new(song);
    for (const char* name : {"kick.wav", "tune.txt"}) {
        void* const entry = dependencylist_getnamed(needed, gensym(name), nullptr, 0);
        ASSERT_NE(entry, nullptr) << name;
        // The path must be the folder of the song and not "parts", where the patcher that names
        // the files lies.
        EXPECT_EQ(object_attr_getlong(entry, "path"_sym), id()) << name;
    }
    object_free(needed);
    object_free(song);
}

// What a text names alone joins the single files of the search path. Of the rest somebody hears.
TEST_F(PlayedFiles, AreFoundWhenTheirPatcherIsSavedElsewhere) {
    const Searched searched(id("searched"));
    id("sounds");
    save("kick.wav", 100);
    // save() writes into the folder of the test itself, so the file is moved to where the patcher
    // names it.
    std::filesystem::rename(save("hat.wav", 100), folder / "sounds/hat.wav");
    write("tune.txt", "0 144 60 100;\n");
    write("song.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "text": "playlist~ kick.wav sounds/hat.wav"}},
        {"box": {"zubclass": "newobj", "text": "seq tune.txt"}}]}})");
    void* const song = jpatcher_load("song.zubpat", id(), 0, nullptr);
    render(100);
    EXPECT_EQ(posted(), "reading tune.txt");
    ASSERT_EQ(jpatcher_saveto(song, nullptr, "song.zubpat", (short)id("other"), 0), 0);
    // The files named alone can still be found, since they join the search path. A name with a
    // folder in it works only from the old place, so it is the one that gets reported.
    EXPECT_EQ(posted(), "Not found from the new place the next time: sounds/hat.wav");
    object_free(song);
    const t_pathid before = path_getdefault();
    path_restoredefault(id("other")); // as for the patcher there
    for (const char* const file : {"kick.wav", "tune.txt"}) {
        char name[PATH_NAME_SIZE];
        // The search may write into the name, so it gets a buffer of its own for each file.
        snprintf(name, sizeof name, "%s", file);
        t_pathid found = 0;
        uint32_t type = 0;
        EXPECT_EQ(locatefile_extended(name, &found, &type, nullptr, 0), 0) << file;
        EXPECT_EQ(found, id()) << file;
        // Takes the file off the search path again, so that later tests don't find it there.
        path_removefile((folder / file).c_str());
    }
    path_restoredefault(before);
}

TEST_F(PlayedFiles, ChosenForABoxAreSavedWithItAndMoveWithThePatcher) {
    const std::string far = save("far.wav", 100);
    save("beside.wav", 100);
    id("song/sounds");
    std::filesystem::copy(far, folder / "song/sounds/inner.wav");
    std::filesystem::rename(folder / "beside.wav", folder / "song/beside.wav");
    make("a: sfplay~\nb: sfplay~\nc: sfplay~\nopened: sfplay~\ntyped: sfplay~ 1 @audiofile " + far);
    // Sets the attribute, as choosing a file does. Together with the dialog for "c" this makes
    // three files that belong to their boxes. The one opened by message is not saved, and the
    // typed one is already in its text, so "chosenfile" is expected three times.
    const auto choose = [&](const char* box, const std::string& name) {
        object_attr_setsym((*this)[box], "audiofile"_sym, gensym((folder / name).c_str()));
    };
    choose("a", "song/beside.wav");
    choose("b", "song/sounds/inner.wav");
    const KeptDesktop desktop;
    // The dialog is replaced by a plain function pointer, which can't capture anything, so the
    // place is handed to it through a static.
    static t_pathid s_place;
    s_place = id();
    g_desktop.getfile = [](char* name, short* path, uint32_t* type, const uint32_t*, long, short,
                           const char*, const char*) {
        strcpy(name, "far.wav");
        *path = s_place;
        *type = filetype("WAVE");
        return 0L;
    };
    send("c", "open"); // by the dialog
    send("opened", "open " + far);
    ASSERT_EQ(jpatcher_saveto(p, nullptr, "song.zubpat", (short)id("song"), 0), 0);
    const std::string text = read("song/song.zubpat");
    size_t saved = 0;
    for (size_t at = 0; (at = text.find("\"chosenfile\"", at)) != std::string::npos; ++at)
        ++saved;
    EXPECT_EQ(saved, 3) << text;

    std::filesystem::rename(folder / "song", folder / "moved");
    void* const again = jpatcher_load("song.zubpat", (short)id("moved"), 0, nullptr);
    ASSERT_NE(again, nullptr);
    std::string files; // the newest box comes first
    for (_jbox* box = jpatcher_get_firstobject(again); box; box = jbox_get_nextobject(box))
        files +=
            std::string(object_attr_getsym(jbox_get_object(box), "audiofile"_sym)->name) + "\n";
    // Read backwards from the newest box: the typed file, nothing for the one opened by message,
    // the far file by its complete name, and the two that lie with the patcher by names relative
    // to it. The relative ones are why the renamed folder does no harm.
    EXPECT_EQ(files, far + "\n\n" + far + "\nsounds/inner.wav\nbeside.wav\n");
    EXPECT_EQ(posted(), "");
    // Saving into another folder leaves the sounds behind, so their relative names would lead
    // nowhere from there and have to become complete ones.
    ASSERT_EQ(jpatcher_saveto(again, nullptr, "copy.zubpat", (short)id("other"), 0), 0);
    for (const char* name : {"moved/beside.wav", "moved/sounds/inner.wav"}) // which stay there
        EXPECT_NE(read("other/copy.zubpat").find((folder / name).string()), std::string::npos);
    object_free(again);
}

TEST_F(PlayedFiles, ChosenForAListAreSavedWithIt) {
    const std::string far = save("far.wav", 100);
    id("song");
    std::filesystem::copy(far, folder / "song/beside.wav");
    // The four lists cover files chosen without any text, a typed list that was emptied, one left
    // as typed, and a setting that was changed against the text.
    make("chosen: playlist~\nemptied: playlist~ " + far + "\ntyped: playlist~ " + far +
         " @autochan 1\nswitched: playlist~ @autochan 1");
    atom files[] = {symbol_atom(far.c_str()), symbol_atom((folder / "song/beside.wav").c_str())};
    object_attr_setvalueof((*this)["chosen"], "sources"_sym, 2, files);
    object_attr_setvalueof((*this)["emptied"], "sources"_sym, 0, nullptr);
    object_attr_setlong((*this)["chosen"], "autochan"_sym, 1);
    object_attr_setlong((*this)["switched"], "autochan"_sym, 0);
    ASSERT_EQ(jpatcher_saveto(p, nullptr, "song.zubpat", (short)id("song"), 0), 0);
    std::filesystem::rename(folder / "song", folder / "moved");
    void* const again = jpatcher_load("song.zubpat", (short)id("moved"), 0, nullptr);
    ASSERT_NE(again, nullptr);
    std::string found; // the newest box comes first
    for (_jbox* box = jpatcher_get_firstobject(again); box; box = jbox_get_nextobject(box)) {
        void* const object = jbox_get_object(box);
        found += describe(object, "sources") + " " +
                 std::to_string(object_attr_getlong(object, "autochan"_sym)) + "\n";
    }
    // What was set wins over what was typed: the emptied list stays empty although its text names
    // a file, and the last one keeps 0 against the 1 in its text. The file beside the patcher has
    // become a relative name, so it is still found after the folder was renamed.
    EXPECT_EQ(found, " 0\ns" + far + " 1\n 0\ns" + far + " sbeside.wav 1\n");
    object_free(again);
}

// The test of the tests: they see what they have to.
TEST_F(PlayedFiles, WouldBeCaughtWaitingOnTheAudioThread) {
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
    // For a moment this thread counts as the audio thread and breaks the rule on purpose. Both
    // calls must be recorded by name, or the silence of this check in the other tests would prove
    // nothing. Builds with a sanitizer leave this out, as those bring their own malloc and free.
    systhread_markasaudiothread_begin();
    free(malloc(10));
    systhread_markasaudiothread_end();
    EXPECT_EQ(broken_audiothreadrules(), "malloc free");
#endif
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// Sound files that play. A thread of its own reads half a second ahead of what is heard, as the
// audio thread can't wait for a disk. The first half second is read before anybody asks for it, so
// that all begin at once, and stays in memory once for all who play the file.
#pragma once

#include "program.h"
#include "zub/path.h"

#include <array>
#include <atomic>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

struct Beginning;
class FileSource;

// One playback of a file, from its beginning. Its player makes and ends it and sets the switches,
// the reader fills it, the audio thread empties it. Only the main thread opens files.
class Playback {
public:
    // Null when the file can't be read: the console says why. Begins at a part of it, from 0 to 1.
    static std::shared_ptr<Playback> open(void* x, symbol* file, int channels, double rate,
                                          bool loops, double from = 0);
    static bool hasRoom(); // main thread: for files that nobody has asked for yet
    // Main thread, when their player is freed: an edit may make it anew though the file has gone
    // from the disk, which stays open until that is done.
    static void leaveOpen(std::shared_ptr<Playback> x);
    // One of these once more, or null.
    static std::shared_ptr<Playback> takeLeft(symbol* file, int channels, double rate, bool loops,
                                              double from = 0);
    // The same for a device of another rate, also when the file has gone from the disk.
    std::shared_ptr<Playback> atRate(void* x, double rate, bool loops, double from = 0);
    // The same once more, without asking the disk.
    std::shared_ptr<Playback> again(bool loops) const;
    // Main thread. The file is what it was, or has gone and is in memory or still open.
    bool isCurrent() const;
    bool hasLostFile() const; // main thread: it has gone from the disk
    // Main thread, when another takes its place: if the file has gone from the disk, that one gets
    // it, and this one ends with what was read.
    void handOnFile();
    bool sharesFile(const Playback& other) const { return beginning == other.beginning; }
    bool isReady() const; // to play without the main thread, for half a second at least

    // Audio thread. The frame of the coming block at which it begins: `frames` when not yet.
    long getBegin(long frames) const;
    // What isn't there yet is silence. Sounds from one frame on and until another.
    void play(double* const* out, int channels, double* position, long frames, long from,
              long until);
    bool isSilent() const { return !level.moves() && level.now() == 0; }
    // At a time of the scheduler. On the main thread it may have to read first, others leave what
    // follows the beginning to `goOn`.
    void playFrom(double when);
    void goOn();                // main thread
    void setLoop(bool on);      // main thread
    bool readBeginning();       // reader; false: it is there
    bool fill();                // reader; false: nothing to read until a switch changes
    static void freeFinished(); // main thread

    bool plays() const { return course.load(std::memory_order_acquire) >= 0; }
    double getAsked() const { return course; } // when to play: see playFrom. Below 0: it doesn't
    bool pause();                              // false: it didn't play
    bool hasEnded() const { return course.load(std::memory_order_acquire) == ended; }
    // The audio thread won't touch it again, and nothing is read any more.
    void leave() { course.store(left, std::memory_order_release); }
    bool isLeft() const { return course.load(std::memory_order_acquire) == left; }
    std::atomic<Playback*> follower{nullptr}; // comes after this one

    // The time of the scheduler at which its first frame was heard, or would have been; 0 before it
    // plays. One that takes the place of another joins it there: edits take time, and so does the
    // disk.
    std::atomic<double> origin{0}, joins{0};

    bool isFresh() const { return taken == begin; }
    double getPosition() const; // 0 to 1
    double getRate() const { return rate; }
    double getTime() const { return (double)length * 1000 / rate; } // of the whole file
    symbol* getFile() const { return file; }                        // as it was asked for
    symbol* getPlace() const; // main thread; the complete name

private:
    // What it does is one value, so that no thread sees half of it: the time of the scheduler from
    // which on it plays, or one of these.
    static constexpr double rests = -1, ended = -2, left = -3;
    std::atomic<double> course{rests};

    Playback() = default;
    ~Playback();
    static std::shared_ptr<Playback> make(std::shared_ptr<Beginning> beginning, symbol* file,
                                          bool loops, double from);
    static void finish(Playback* x); // by the last who holds it, on any thread
    void keepTime(long from);
    void playPart(bool on, double* const* out, int channels, double* position, long from, long to);
    void copy(int channel, int64_t from, long count, double* out) const;
    long writable() const;
    void takeBeginning();
    void openSource();
    void followFile(); // main thread: somebody has written something else into it
    void handOnBeginning();
    bool readOn();
    void endThisPass();

    symbol* file = nullptr;
    std::shared_ptr<Beginning> beginning;
    int64_t shared = 0;                  // frames that are played from there
    std::mutex lock;                     // guards the file, with the next four
    std::unique_ptr<FileSource> source;  // null: the beginning is enough
    std::array<int64_t, 5> unreadable{}; // when what it held was no sound
    std::atomic<bool> isstale{false};    // the file holds something else than that
    std::atomic<bool> loops{false};
    bool looping = false; // what the source was told last
    int64_t skips = 0;    // frames before those to be read next
    int channels = 0;
    double rate = 0;
    int64_t length = 0; // in frames of the device
    int64_t begin = 0;
    std::vector<double> ring; // what follows: the channels one after the other
    int64_t size = 0;
    std::vector<double> block; // in the same way
    std::atomic<int64_t> written{0}, taken{0};
    std::atomic<int64_t> end{0}; // in `written`; 0: not known yet
    bool running = false;        // has begun, and wasn't told to pause
    Ramp level{0};
    long rampframes = 0;
};

bool reader_fill(); // all, on the calling thread; false: nothing plays that needs more
void reader_wake(); // it sleeps while nothing plays
void reader_stop();

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

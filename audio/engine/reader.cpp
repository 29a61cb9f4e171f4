/*
 * Plays sound files from disk without making the audio thread wait for it. The main thread finds a
 * file and makes a Playback on a Beginning, the first stretch of that file, which playbacks with
 * the same file, channels and rate share. A reader thread decodes beginnings and keeps the rings
 * of those that play filled from their FileSource. For sound, play copies from the beginning if it
 * was taken, and from the ring behind it. Both sides meet in atomic frame counts: written is how
 * far reading has come, taken how far playing has, and end where it stops.
 */
#include "reader.h"

#include "engine.h"
#include "pulse.h"
#include "zub/fileformat.h"
#include "zub/object.h"
#include "zub/objectfiles.h"
#include "zub/post.h"
#include "zub/qelem.h"
#include "zub/symbol.h"
#include "zub/systhread.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <ctime>
#include <numeric>
#include <string_view>
#include <sys/stat.h>
#include <utility>

static std::mutex s_lock; // guards the playbacks
// Weak, so that this list keeps nothing alive: a playback goes when its last user lets go.
static auto& s_playbacks = *new std::vector<std::weak_ptr<Playback>>;
static auto& s_finished = *new std::vector<Playback*>; // the reader was the last to hold them
static auto& s_left = *new std::vector<std::shared_ptr<Playback>>; // main thread: see leaveOpen
static qelem* s_free;
static systhread* s_thread;
static std::atomic<bool> s_stops;
static std::atomic<int> s_wakes; // changes whenever there may be something to read

constexpr long chunk = 1024; // frames read at once

// Half a second.
static int64_t frames_ahead(double rate) {
    // Rounded to whole chunks, with at least one to spare: at 44100 it is 22050 / 1024 = 21, and 2
    // more make 23 chunks or 23552 frames. Both the beginning and the ring have this size.
    return ((int64_t)(rate / 2) / chunk + 2) * chunk;
}

// Gives a copy, so that s_lock is free again while the caller works. It has to be: a caller may
// turn out to be the last holder of a playback, and finish takes s_lock itself on the reader's
// thread.
static std::vector<std::weak_ptr<Playback>> all_playbacks() {
    const std::lock_guard hold(s_lock);
    std::erase_if(s_playbacks, [](const auto& each) { return each.expired(); });
    return s_playbacks;
}

// Those that play go first.
static bool read_beginnings() {
    // The rings are filled first, and again after every eighth beginning that had to be decoded,
    // so that many newly opened files can't starve the ones that sound. Beginnings that were there
    // already don't count.
    bool more = reader_fill();
    int count = 0;
    for (const auto& each : all_playbacks())
        if (const std::shared_ptr<Playback> playback = each.lock();
            playback && !s_stops && playback->readBeginning() && ++count % 8 == 0)
            more |= reader_fill();
    return more;
}

static void* run(void*) {
    systhread_set_name("zub reader");
    while (!s_stops) {
        // Taken before the work. A wake that comes while this thread reads changes the number, so
        // the wait below returns at once and nothing is missed.
        const int before = s_wakes;
        // While something plays, nobody tells when its ring has room again, so this looks every 10
        // ms. Otherwise it sleeps until reader_wake.
        if (read_beginnings())
            systhread_sleep(10);
        else
            s_wakes.wait(before);
    }
    return nullptr;
}

void reader_wake() {
    ++s_wakes;
    s_wakes.notify_one();
}

bool reader_fill() {
    bool more = false;
    // All of them are filled, whatever the others answer. True means that at least one wants
    // another look soon.
    for (const auto& each : all_playbacks())
        if (const std::shared_ptr<Playback> playback = each.lock())
            more |= playback->fill();
    return more;
}

// Files are closed on the main thread.
void Playback::finish(Playback* x) {
    // The deleter that make gives to each shared pointer. On another thread the playback is only
    // put aside, and the queue element has freeFinished delete it on the main thread.
    if (systhread_ismainthread()) {
        delete x;
        return;
    }
    const std::lock_guard hold(s_lock);
    s_finished.push_back(x);
    qelem_set(s_free);
}

void Playback::freeFinished() {
    // Ends the grace that leaveOpen gave: until here takeLeft could still find these.
    s_left.clear();
    for (const auto& each : all_playbacks())
        if (const std::shared_ptr<Playback> playback = each.lock())
            playback->followFile();
    std::vector<Playback*> all;
    {
        // Only the swap needs the lock. Destructors look at the disk and close files, and the
        // reader shouldn't wait for that.
        const std::lock_guard hold(s_lock);
        all.swap(s_finished);
    }
    for (Playback* const each : all)
        delete each;
}

void reader_stop() {
    if (!s_thread)
        return;
    // The flag has to be set before the wake, or the thread could look at it too early and sleep
    // again. Once it is joined, what it put aside is deleted here without waiting for the queue.
    // Open starts a new thread when one is needed.
    s_stops = true;
    reader_wake();
    systhread_join(s_thread, nullptr);
    s_thread = nullptr;
    Playback::freeFinished();
}

// --- Files

struct Place {
    t_pathid path = 0;
    std::string name;
};

// Tells a file from a later one of its name. Those inside others have none.
struct Stamp {
    explicit Stamp(const Place& place) {
        char path[PATH_NAME_SIZE];
        struct stat info;
        if (place.path < 0 && !path_toabsolutesystempath(place.path, place.name.c_str(), path) &&
            !stat(path, &info))
            values = {(int64_t)info.st_dev, (int64_t)info.st_ino, info.st_size, info.st_mtim.tv_sec,
                      info.st_mtim.tv_nsec};
    }
    // Without a file all values stay zero, and the inode tells. Two empty stamps are not equal
    // either, so files that have none don't share a beginning.
    explicit operator bool() const { return values[1]; }
    bool operator==(const Stamp& other) const { return *this && values == other.values; }
    bool isSameFile(const Stamp& other) const {
        return *this && values[0] == other.values[0] && values[1] == other.values[1];
    }
    // With a patience of 200, a file written 150 ms ago is not quiet and one written 250 ms ago
    // is. A time in the future counts as quiet, as waiting for the clock to reach it could take
    // forever. An empty stamp is quiet too, its time being zero.
    bool isQuiet(int64_t patience) const { // nobody has written for so many milliseconds
        timespec now;
        clock_gettime(CLOCK_REALTIME, &now);
        const int64_t ms = (now.tv_sec - values[3]) * 1000 + (now.tv_nsec - values[4]) / 1'000'000;
        return ms < 0 || ms > (*this && !values[2] ? 3000 : patience); // it was only emptied
    }

    // Device, inode, size, and the seconds and nanoseconds of the last change.
    std::array<int64_t, 5> values{};
};

// Read from one frame of the device on, a chunk after the other. Files play two channels at most.
class FileSource {
public:
    // Null when it can't be read. Begins at its beginning.
    static std::unique_ptr<FileSource> open(const Place& place, int channels, double rate);
    ~FileSource() { object_free(file); }
    FileSource(const FileSource&) = delete;

    int64_t getLength() const { return length; }
    // Somebody writes something else into it: samples of another kind would be noise.
    bool isOverwritten() const {
        // The same inode with another size or time. A file that was replaced by a new one under
        // its name has another inode, and the old one can still be read through what is open.
        const Stamp now(place);
        return now.isSameFile(stamp) && !(now == stamp);
    }
    void setRate(double wanted); // and begins anew
    void start();
    void setLoop(bool on);
    // As if all before a frame had been read. Gives how many frames are still to be read before it:
    // filters need a moment, and frames of the file and of the device meet only now and then.
    int64_t skipTo(int64_t frame);
    void read(std::vector<double>& block); // the channels one after the other

private:
    FileSource(void* opened, const Place& where) : file(opened), place(where), stamp(where) {}
    void copyFrames(float* to, long frames);

    void* const file;
    const Place place;
    const Stamp stamp;
    int channels = 0;
    double rate = 0;
    int64_t length = 1; // in frames of the device
    long ownrate = 0;
    bool converts = false;

    // Without a conversion the frames are taken as they are.
    int64_t next = 0;
    bool loops = false;
    int stored = 1; // channels of these
    std::vector<float> values;
};

std::unique_ptr<FileSource> FileSource::open(const Place& place, int channels, double rate) {
    void* const opened = object_new(gensym("nobox"), gensym("jsoundfile"));
    if (!opened)
        return nullptr;
    // The stamp is taken here, before the file is opened, so a change in between shows later as
    // overwriting. From here on the source owns the object and frees it on every return.
    std::unique_ptr<FileSource> made(new FileSource(opened, place));
    if (object_method(opened, gensym("open"), (long)place.path, place.name.c_str(), (long)channels,
                      chunk))
        return nullptr;
    made->channels = channels;
    made->ownrate = (long)object_method(opened, gensym("getsr"));
    // Files with more than two channels are read as two.
    made->stored = (long)object_method(opened, gensym("getchannelcount")) > 1 ? 2 : 1;
    made->setRate(rate);
    return made;
}

void FileSource::setRate(double wanted) {
    rate = wanted;
    converts = ownrate > 0 && (double)ownrate != rate;
    // Frames of the file for one of the device. A file at 96000 on a device at 48000 gives 2, and
    // its 96000 frames become a length of 48000. The length is at least 1, because positions are
    // divided by it.
    const double ratio = converts ? (double)ownrate / rate : 1;
    const auto frames = (double)(long)object_method(file, gensym("getlength"));
    length = std::max<int64_t>(1, (int64_t)(frames / ratio));
    if (converts) {
        object_method(file, gensym("preparetoplay"), chunk, &rate);
        object_method(file, gensym("speed"), &ratio);
    }
    setLoop(false);
    start();
}

void FileSource::start() {
    next = 0;
    if (converts)
        object_method(file, gensym("start"));
}

void FileSource::setLoop(bool on) {
    loops = on;
    if (converts)
        object_method(file, gensym("loop"), (long)on);
}

// A conversion can only begin where a whole chunk of the device meets a whole frame of the file.
// For a file at 44100 on a device at 48000 that is every 5120 frames, which are 4704 of the file.
// To reach 25600 it goes 4096 back for the filters, to 21504, then down to 20480, and answers
// 5120: five chunks to read and throw away.
int64_t FileSource::skipTo(int64_t frame) {
    if (!converts) {
        next = frame;
        return 0;
    }
    const auto device = (long)rate;
    const int64_t every = device / std::gcd(chunk * ownrate, device) * chunk;
    const int64_t place = std::max(0L, frame - 4 * chunk) / every * every;
    object_method(file, gensym("skipto"), place * ownrate / device);
    return frame - place;
}

void FileSource::copyFrames(float* to, long frames) {
    while (frames > 0) {
        // Also brings a position right at the end back to 0. With a length of 1500, the second
        // chunk takes 476 frames up to the end and 548 from the start. A file shorter than a chunk
        // goes around several times.
        if (loops)
            next %= length;
        const long part = (long)std::clamp<int64_t>(length - next, 0, frames);
        // Behind the end without a loop: the rest of the buffer stays as the caller left it, which
        // is zero.
        if (!part)
            return;
        object_method(file, gensym("readfloats"), to, (long)next, part, (long)stored);
        next += part;
        to += part * stored;
        frames -= part;
    }
}

// The block must hold a chunk for each channel. A converting file object fills it directly;
// otherwise the interleaved floats are spread here. A file with one channel goes to the first two,
// and channels from the third on are silent.
void FileSource::read(std::vector<double>& block) {
    if (converts) {
        double* places[most_channels];
        for (int c = 0; c < channels; ++c)
            places[c] = block.data() + c * chunk;
        object_method(file, gensym("playsamples"), (long)channels, chunk, places);
        return;
    }
    values.assign((size_t)(chunk * stored), 0);
    copyFrames(values.data(), chunk);
    for (int c = 0; c < channels; ++c) {
        double* const to = block.data() + c * chunk;
        const int from = std::min(c, stored - 1);
        for (long i = 0; i < chunk; ++i)
            to[i] = c < 2 ? values[(size_t)(i * stored + from)] : 0;
    }
}

// The first frames_ahead of a file, decoded once for all who play it with the same channels and
// rate. A file that is no longer than this needs no ring unless it loops.
struct Beginning {
    Beginning(const Place& where, const Stamp& now, int count, double devicerate)
        : place(where), stamp(now), channels(count), rate(devicerate) {}
    bool read(); // false: it was there
    bool isWhole() const { return frames == length; }

    const Place place;
    const Stamp stamp;
    const int channels;
    const double rate;
    int64_t length = 0;                 // of the whole file, in frames of the device
    int64_t frames = 0;                 // of it that are here
    // Set after the last sample is written, so whoever sees it may read the samples without the
    // lock.
    std::atomic<bool> isthere{false};   // the samples don't change any more
    std::atomic<bool> isold{false};     // the file was seen to hold something else
    std::mutex lock;                    // guards what follows
    // After read it stands right behind the samples, so its taker goes on without opening or
    // skipping. It must not be taken before, as read needs it.
    std::unique_ptr<FileSource> source; // has come to what follows. Who plays that first takes it
    std::vector<double> samples;        // the channels one after the other
    std::unique_ptr<FileSource> spare;  // main thread: still open, though the file's name has gone
};

// Called by the reader, or by whoever needs the beginning before the reader came to it. The lock
// makes a second caller wait for the first, and then find the samples. They lie with a stride of
// frames, not of chunk, and the last chunk is cut to what still fits.
bool Beginning::read() {
    const std::lock_guard hold(lock);
    if (!samples.empty())
        return false;
    samples.resize((size_t)(frames * channels));
    std::vector<double> block((size_t)(chunk * channels));
    for (int64_t at = 0; at < frames; at += chunk) {
        source->read(block);
        for (int c = 0; c < channels; ++c)
            std::copy_n(block.data() + c * chunk, std::min(frames - at, (int64_t)chunk),
                        samples.data() + c * frames + at);
    }
    isthere = true;
    return true;
}

// Main thread.
static std::vector<std::weak_ptr<Beginning>>& all_beginnings() {
    static auto& s_all = *new std::vector<std::weak_ptr<Beginning>>;
    std::erase_if(s_all, [](const auto& each) { return each.expired(); });
    return s_all;
}

bool Playback::hasRoom() {
    // Counts beginnings, since each may hold an open file, both as source and as spare.
    return all_beginnings().size() < 256; // often a program can open 1024
}

// The rate must match exactly, because the samples are already converted to it.
static std::shared_ptr<Beginning> known_beginning(const Stamp& stamp, int channels, double rate) {
    for (const auto& each : all_beginnings())
        if (std::shared_ptr<Beginning> known = each.lock();
            known && known->stamp == stamp && known->channels == channels && known->rate == rate)
            return known;
    return nullptr;
}

static std::shared_ptr<Beginning> new_beginning(const Place& place, const Stamp& stamp,
                                                int channels, double rate,
                                                std::unique_ptr<FileSource> source) {
    const auto made = std::make_shared<Beginning>(place, stamp, channels, rate);
    made->length = source->getLength();
    // At 44100, a drum of 10000 frames is in memory as a whole; of a longer file it is 23552
    // frames. Nothing is decoded yet.
    made->frames = std::min(made->length, frames_ahead(rate));
    made->source = std::move(source);
    all_beginnings().push_back(made);
    return made;
}

// Null when it is no sound file. Main thread.
static std::shared_ptr<Beginning> beginning_of(const Place& place, int channels, double rate) {
    const Stamp stamp(place);
    if (std::shared_ptr<Beginning> known = known_beginning(stamp, channels, rate))
        return known;
    std::unique_ptr<FileSource> source = FileSource::open(place, channels, rate);
    return source ? new_beginning(place, stamp, channels, rate, std::move(source)) : nullptr;
}

// --- Reading

std::shared_ptr<Playback> Playback::open(void* x, symbol* file, int channels, double rate,
                                         bool loops, double from) {
    char name[PATH_NAME_SIZE] = "";
    snprintf(name, sizeof name, "%s", file->name);
    t_pathid path = 0;
    uint32_t type = 0;
    const bool missing = locatefile_forobject(x, name, &path, &type, nullptr, 0);
    std::shared_ptr<Beginning> found =
        missing ? nullptr : beginning_of({path, name}, channels, rate);
    if (!found) {
        // The name may be gone while a playback that was just left still has the file open. Only
        // if that fails too is there an error.
        std::shared_ptr<Playback> left = takeLeft(file, channels, rate, loops, from);
        if (!left)
            object_error(x,
                         missing ? "can't find \"%s\"" : "can't read \"%s\": it is no sound file",
                         file->name);
        return left;
    }
    if (!s_free)
        s_free = qelem_new(
            nullptr, (method) + [](void*) { Playback::freeFinished(); });
    if (!s_thread) {
        s_stops = false;
        systhread_create((method)run, nullptr, 0, 0, 0, &s_thread);
    }
    return make(std::move(found), file, loops, from);
}

// Keeps it until the queue element runs. An open of the same file before that can take over what
// it has, even if the file's name has gone.
void Playback::leaveOpen(std::shared_ptr<Playback> x) {
    s_left.push_back(std::move(x));
    qelem_set(s_free);
}

// Edits may ask for it by its complete name.
static bool leads_to(const symbol* file, const Place& place) {
    char path[PATH_NAME_SIZE];
    return !path_toabsolutesystempath(place.path, place.name.c_str(), path) &&
           std::string_view(path) == file->name;
}

std::shared_ptr<Playback> Playback::takeLeft(symbol* file, int channels, double rate, bool loops,
                                             double from) {
    for (const std::shared_ptr<Playback>& each : s_left)
        if ((each->file == file || leads_to(file, each->beginning->place)) &&
            each->channels == channels && each->rate == rate) {
            // Both come before isCurrent, which accepts a file without a name only if it is in
            // memory as a whole or there is a spare.
            each->handOnFile();
            each->handOnBeginning();
            if (each->isCurrent())
                return make(each->beginning, file, loops, from);
        }
    return nullptr;
}

symbol* Playback::getPlace() const {
    char whole[PATH_NAME_SIZE];
    const Place& place = beginning->place;
    return path_topathname(place.path, place.name.c_str(), whole) ? file : gensym(whole);
}

std::shared_ptr<Playback> Playback::make(std::shared_ptr<Beginning> beginning, symbol* file,
                                         bool loops, double from) {
    std::shared_ptr<Playback> made(new Playback, finish);
    made->file = file;
    made->channels = beginning->channels;
    made->rate = beginning->rate;
    // Five milliseconds: 220 frames at 44100.
    made->rampframes = std::max(1L, (long)(made->rate / 200));
    made->length = beginning->length;
    made->size = frames_ahead(made->rate);
    made->loops = loops;
    // Down to a whole chunk: half of 100000 frames is 50000, so it begins at 49152. With written
    // and taken both there, nothing is ready to play yet.
    made->begin = (int64_t)(std::clamp(from, 0.0, 1.0) * (double)made->length) / chunk * chunk;
    made->written = made->taken = made->begin;
    made->beginning = std::move(beginning);
    {
        // Listed last, since the reader may come to it as soon as the lock is free.
        const std::lock_guard hold(s_lock);
        s_playbacks.push_back(made);
    }
    reader_wake();
    return made;
}

std::shared_ptr<Playback> Playback::atRate(void* x, double wanted, bool loop, double from) {
    if (!hasLostFile())
        return open(x, file, channels, wanted, loop, from);
    // The file can't be opened by its name any more, so the open one has to serve. Another
    // playback may already have moved it to the wanted rate; otherwise the spare is set to that
    // rate and becomes the source of a new beginning.
    handOnFile();
    handOnBeginning();
    const Stamp& stamp = beginning->stamp;
    std::shared_ptr<Beginning> found = known_beginning(stamp, channels, wanted);
    if (!found && beginning->spare) {
        beginning->spare->setRate(wanted);
        found = new_beginning(beginning->place, stamp, channels, wanted,
                              std::exchange(beginning->spare, nullptr));
    }
    return found ? make(std::move(found), file, loop, from)
                 : open(x, file, channels, wanted, loop, from);
}

std::shared_ptr<Playback> Playback::again(bool loop) const {
    return make(beginning, file, loop, 0);
}

// True if the file is as it was, or if it is gone but can still be played: from memory, or through
// the spare. False if it holds something else, and for files without a stamp.
bool Playback::isCurrent() const {
    const Stamp now(beginning->place);
    return now == beginning->stamp ||
           (!now && beginning->stamp && (beginning->isWhole() || beginning->spare));
}

bool Playback::hasLostFile() const {
    return beginning->stamp && !Stamp(beginning->place);
}

// Keeps a file without a name from being closed along with its playback. While the name still
// leads to one, it can be opened again and nothing needs to be kept. The lock is there because the
// reader may be using the source.
void Playback::handOnFile() {
    const std::lock_guard hold(lock);
    if (source && !beginning->spare && hasLostFile())
        beginning->spare = std::exchange(source, nullptr);
}

// What was in memory as a whole goes on from a later place only with its file.
void Playback::handOnBeginning() {
    if (!hasLostFile())
        return;
    // Must come before the source is taken away, and before the lock below, which read takes
    // itself.
    beginning->read(); // the reader may not have come to it
    const std::lock_guard hold(beginning->lock);
    if (!beginning->spare)
        beginning->spare = std::exchange(beginning->source, nullptr);
}

bool Playback::isReady() const {
    return beginning->isthere && !beginning->isold;
}

Playback::~Playback() {
    handOnFile();
}

// One that starts further in has no use for the beginning.
bool Playback::readBeginning() {
    return !begin && beginning->read();
}

void Playback::playFrom(double when) {
    // Nothing written means that it starts at 0 and nothing is prepared. Otherwise a thread other
    // than the main one skips all this and neither locks nor reads.
    if (!written || systhread_ismainthread()) { // else the clocks would wait for the disk
        const std::lock_guard hold(lock);
        const bool fresh = !written;
        if (fresh && !loops) // a loop without a seam needs a source of its own
            takeBeginning();
        if (systhread_ismainthread())
            openSource();
        if (fresh && loops)
            readOn();
    }
    origin = 0;
    // A course below zero means that it doesn't play, so a time is kept from falling below it. The
    // store comes last, and with it the audio thread sees everything prepared above.
    if (!hasEnded()) // as there was nothing to read
        course.store(std::max(when, 0.0), std::memory_order_release);
    reader_wake();
}

bool Playback::pause() {
    double now = course;
    // The audio thread may end it at the same moment. Then the exchange fails, now becomes that
    // end, and the loop stops without overwriting it.
    while (now >= 0 && !course.compare_exchange_weak(now, rests)) {
    }
    return now >= 0;
}

void Playback::goOn() {
    {
        const std::lock_guard hold(lock);
        if (plays())
            openSource();
    }
    // Files without a stamp are left out, as isCurrent is false for them anyway.
    if (beginning->stamp && !isCurrent())
        beginning->isold = true;
    reader_wake();
}

void Playback::setLoop(bool on) {
    {
        const std::lock_guard hold(lock);
        loops = on;
        // One that lived on its beginning alone has no source yet, and needs one to go around. The
        // reader notices the changed loops in readOn and does the rest.
        if (plays())
            openSource();
    }
    reader_wake();
}

void Playback::takeBeginning() {
    beginning->read();
    // Frames below shared are copied from the beginning, the others from the ring. It is set
    // before written is published, because the audio thread relies on it from then on. If that was
    // the whole file, the end is known at once.
    shared = beginning->frames;
    written.store(shared, std::memory_order_release);
    if (shared == length)
        end.store(length, std::memory_order_release);
}

// Opens a file again that was overwritten while it played, and goes on in the new content at the
// same place. If it can't be read, its stamp is remembered and fill gives it 3000 ms to change. If
// it is then still the same or gone, the playback ends with what was read.
void Playback::followFile() {
    if (!isstale) // nobody waits for a slow disk
        return;
    const std::lock_guard hold(lock);
    isstale = false;
    source = FileSource::open(beginning->place, channels, rate);
    if (source) {
        source->setLoop(looping);
        skips = source->skipTo(written % length);
        reader_wake();
    } else if (const Stamp now(beginning->place); now && now.values != unreadable) {
        isstale = true; // it may not be whole yet
        unreadable = now.values;
    } else {
        end.store(written, std::memory_order_release);
    }
}

// Unless the beginning is enough.
void Playback::openSource() {
    if (source || (end && !loops))
        return;
    if (shared) {
        const std::lock_guard hold(beginning->lock);
        source = std::exchange(beginning->source, nullptr);
    }
    if (source)
        return;
    source = FileSource::open(beginning->place, channels, rate);
    if (!source && !beginning->spare)
        handOnBeginning();
    if (!source && beginning->spare) {
        source = std::exchange(beginning->spare, nullptr);
        source->setLoop(false);
        source->start();
    }
    if (source) {
        if (!end) // from there it goes on at the beginning
            skips = source->skipTo(written);
        return;
    }
    error("can't read \"%s\" any more", file->name);
    end.store(written, std::memory_order_release);
    if (!written) // no end that anybody could hear
        course = ended;
}

double Playback::getPosition() const {
    return (double)(taken.load(std::memory_order_relaxed) % length) / (double)length;
}

// With a ring of 23552, written at 30720 and taken at 10240, 20480 frames wait and 3072 are free:
// three chunks. Acquiring taken makes sure that those frames were copied out before they are
// overwritten.
long Playback::writable() const {
    return (long)(size - (written.load(std::memory_order_relaxed) -
                          taken.load(std::memory_order_acquire)));
}

// What was read ahead may hold the file many times. Not within the blocks that play now.
void Playback::endThisPass() {
    const int64_t from = taken + (plays() ? 8 * chunk : 0);
    const int64_t passend = (from / length + 1) * length;
    if (passend <= written)
        end.store(passend, std::memory_order_release);
}

bool Playback::fill() {
    const std::lock_guard hold(lock);
    if (!isstale)
        return source && readOn();
    // Files are opened on the main thread, so this only asks for followFile once the writing has
    // stopped. A stamp that already failed waits longer.
    const Stamp now(beginning->place); // until nobody writes any more it is silent
    if (now.isQuiet(now.values == unreadable ? 3000 : 200))
        qelem_set(s_free);
    return true;
}

// The caller holds the lock. The buffers get their size at the first call and keep it, so the ring
// stays in place while the audio thread reads it.
bool Playback::readOn() {
    if (!source)
        return false;
    ring.resize((size_t)(size * channels));
    block.resize((size_t)(chunk * channels));
    if (looping != loops) {
        looping = loops;
        source->setLoop(looping);
        if (!looping)
            endThisPass();
        else if (end && !hasEnded()) { // it goes on behind its last sample
            // Here the source has read the file to its end and must begin anew. If the end lay
            // before written, the passes behind it are still in the ring and the source goes on
            // from there, so dropping the end is enough.
            if (end == written)
                source->start();
            end.store(0, std::memory_order_release);
        }
    }
    for (int i = 0; i < 256 && skips > 0; ++i, skips -= chunk) // others wait for theirs
        source->read(block);
    if (skips > 0)
        return true;
    while (writable() >= chunk && !end) {
        source->read(block);
        // Asked after reading but before written moves, so a chunk that may mix old and new
        // content isn't heard.
        if (source->isOverwritten()) {
            isstale = true;
            return true;
        }
        const int64_t at = written.load(std::memory_order_relaxed);
        const int64_t passend = (at / length + 1) * length;
        // With a length of 2500 and 2048 written, the pass ends within this chunk: 452 frames are
        // kept and the end is 2500. In a loop whole chunks are written, and the source goes around
        // by itself.
        const bool last = !looping && passend <= at + chunk;
        const auto frames = last ? (long)(passend - at) : chunk;
        // After an end was taken back, chunks may lie across the ring's end: at 23000 of 23552,
        // 552 frames go there and 472 to its start.
        const long first = std::min(frames, (long)(size - at % size)); // before the ring's end
        for (int c = 0; c < channels; ++c) {
            const double* const samples = block.data() + c * chunk;
            std::copy_n(samples, first, ring.data() + c * size + at % size);
            std::copy_n(samples + first, frames - first, ring.data() + c * size);
        }
        // Before the end, because playPart loads them the other way round: if it sees an end, it
        // also sees all frames before it.
        written.store(at + frames, std::memory_order_release);
        if (last)
            end.store(at + frames, std::memory_order_release);
    }
    return plays() && !end;
}

// The frame of this block at which it starts, or frames if it doesn't start in it. One that ran at
// the end of the last block goes on at 0.
long Playback::getBegin(long frames) const {
    const double from = course.load(std::memory_order_acquire);
    if (from < 0)
        return frames;
    return running ? 0 : std::min(engine().getDelay(from), frames);
}

void Playback::keepTime(long from) {
    const double now = engine().getBlockTime() + (double)from * 1000 / rate;
    int64_t at = taken.load(std::memory_order_relaxed);
    // What joins holds is left for a later block, when there is something to jump within.
    if (written.load(std::memory_order_acquire) <= at)
        return; // the disk takes its time
    // Taken out, so that it happens once. If it should have begun 100 ms ago at 44100, it belongs
    // at frame 4410 and jumps there, but only forward and by less than a ring.
    if (const double joined = joins.exchange(0, std::memory_order_relaxed); joined != 0) {
        int64_t there = std::llround((now - joined) * rate / 1000);
        if (loops)
            there = begin + (there - begin) % length;
        if (there > at && there - at < size)
            taken.store(at = there, std::memory_order_release);
    }
    // The time at which frame 0 would have sounded: with frame 4410 now, 100 ms ago at 44100.
    origin.store(now - (double)at * 1000 / rate, std::memory_order_relaxed);
}

void Playback::play(double* const* out, int count, double* position, long frames, long from,
                    long until) {
    // Has to come first, as it may move taken, from which playPart reads.
    if (from < until)
        keepTime(from);
    running = from < frames;
    // The parts outside from and until are played too, switched off, so that a level that still
    // falls can reach silence.
    if (from > 0)
        playPart(false, out, count, position, 0, from);
    if (from < until)
        playPart(true, out, count, position, from, until);
    if (const long rest = std::max(from, until); rest < frames)
        playPart(false, out, count, position, rest, frames);
}

// In pieces, as the frames may cross from the beginning into the ring or over the ring's end. With
// 23552 shared, 64 frames from 23500 on are 52 of the beginning and 12 from the ring's start. The
// caller asks for no more than is written.
void Playback::copy(int channel, int64_t from, long count, double* out) const {
    for (int64_t at = from; at < from + count;) {
        const bool begins = at < shared;
        const double* const samples = begins ? beginning->samples.data() + channel * shared + at
                                             : ring.data() + channel * size + at % size;
        const int64_t whole = begins ? shared - at : size - at % size; // in one piece
        const int64_t part = std::min(from + count - at, whole);
        out = std::copy_n(samples, part, out);
        at += part;
    }
}

void Playback::playPart(bool on, double* const* out, int count, double* position, long from,
                        long to) {
    const long frames = to - from;
    double* places[most_channels];
    for (int c = 0; c < count; ++c)
        places[c] = out[c] + from;
    const int64_t at = taken.load(std::memory_order_relaxed);
    if (on && !at && isSilent())
        level = Ramp(1); // a drum is loudest at once
    // All other starts, and all stops, take rampframes. While it falls, frames are still used up.
    level.aim(on, rampframes);
    const int64_t last = end.load(std::memory_order_acquire);
    const bool moves = !isSilent();
    int64_t there = moves ? written.load(std::memory_order_acquire) - at : 0;
    if (last)
        there = std::min(there, last - at);
    // If the disk is late, the rest of the block is silent and taken moves only by what was there.
    // So nothing is skipped, and the position stands still until more comes.
    const long used = (long)std::clamp<int64_t>(there, 0, frames);
    for (int c = 0; c < count; ++c) {
        const long ready = c < channels ? used : 0;
        copy(c, at, ready, places[c]);
        std::fill_n(places[c] + ready, frames - ready, 0.0);
    }
    level.multiply(places, count, frames);
    if (position)
        for (long i = 0; i < frames; ++i)
            position[from + i] = (double)((at + std::min(i, used)) % length) * 1000 / rate;
    // Gives these frames back to the reader, so it must come after the copying.
    taken.store(at + used, std::memory_order_release);
    // One that is silent already doesn't end here, even if it rests right at its end.
    if (moves && last && at + used >= last && !hasEnded()) {
        course.store(ended, std::memory_order_release);
        pulse_wake();
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// A sound card for tests, as a plug-in of the ALSA library: it plays at the pace of its clock into
// a file of interleaved 32-bit samples.
//
//     pcm_type.testcard { lib "FOLDER/soundcard.so" }
//     pcm.speakers { type testcard file "/tmp/played" rate 48000 hint { show on } }
//
// A file "/tmp/played.pulled" pulls it out; "/tmp/played.stumbles" is removed, with one underrun.
// As long as there is "/tmp/played.hangs", the driver does, and nobody else gets the card. With
// "/tmp/played.slow" it takes its time to start, and with "/tmp/played.idles" it plays only a
// second after each start, as a sound server does whose device idled. With "handle_underrun 0" it
// goes on by itself after an underrun, and tells nobody.
#include <algorithm>
#include <alsa/asoundlib.h>
#include <alsa/pcm_external.h>
#include <cstdint>
#include <ctime>
#include <string>
#include <sys/timerfd.h>
#include <unistd.h>

namespace {

struct Card {
    snd_pcm_ioplug_t io{};
    std::string name;
    FILE* file = nullptr;
    long tells = 1;                            // of underruns
    double began = 0;                          // in seconds; 0: it stands
    snd_pcm_uframes_t written = 0, played = 0; // since then

    bool has(const char* suffix) const { return !access((name + suffix).c_str(), F_OK); }
};

Card& card_of(snd_pcm_ioplug_t* io) {
    return *(Card*)io->private_data;
}

double seconds() {
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return (double)now.tv_sec + (double)now.tv_nsec / 1e9;
}

int card_start(snd_pcm_ioplug_t* io) {
    Card& card = card_of(io);
    card.began = seconds() + (card.has(".idles") ? 1 : 0);
    return 0;
}

int card_stop(snd_pcm_ioplug_t* io) {
    card_of(io).began = 0;
    return 0;
}

int card_prepare(snd_pcm_ioplug_t* io) {
    Card& card = card_of(io);
    card.began = 0;
    card.written = card.played = 0;
    if (card.has(".slow"))
        usleep(500'000);
    return card.has(".pulled") ? -ENODEV : 0;
}

snd_pcm_sframes_t card_pointer(snd_pcm_ioplug_t* io) {
    Card& card = card_of(io);
    if (card.has(".pulled"))
        return -ENODEV;
    if (card.has(".stumbles")) {
        remove((card.name + ".stumbles").c_str());
        if (card.tells)
            return -EPIPE;
    }
    if (!card.began)
        return 0;
    // It waits for what comes late: else the tests would hear how busy the machine is. A whole turn
    // since the last call would look like none.
    const auto due = (snd_pcm_uframes_t)(std::max(seconds() - card.began, 0.0) * io->rate);
    card.played = std::min({due, card.written, card.played + io->buffer_size / 2});
    return (snd_pcm_sframes_t)(card.played % io->buffer_size);
}

snd_pcm_sframes_t card_transfer(snd_pcm_ioplug_t* io, const snd_pcm_channel_area_t* areas,
                                snd_pcm_uframes_t offset, snd_pcm_uframes_t size) {
    Card& card = card_of(io);
    while (card.has(".hangs"))
        usleep(1000);
    const char* const samples =
        (const char*)areas->addr + (areas->first + areas->step * offset) / 8;
    fwrite(samples, sizeof(int32_t) * io->channels, size, card.file);
    fflush(card.file);
    card.written += size;
    return (snd_pcm_sframes_t)size;
}

// Its timer ticks all the time: whether there is room is for ALSA to find out.
int card_revents(snd_pcm_ioplug_t* io, pollfd* files, unsigned count, unsigned short* events) {
    uint64_t ticks;
    (void)!read(files->fd, &ticks, sizeof ticks);
    const snd_pcm_sframes_t room = snd_pcm_avail_update(io->pcm);
    *events = room < 0                                     ? POLLERR | POLLOUT
              : (snd_pcm_uframes_t)room >= io->period_size ? POLLOUT
                                                           : 0;
    return 0;
}

int card_close(snd_pcm_ioplug_t* io) {
    Card* const card = &card_of(io);
    if (card->file)
        fclose(card->file);
    close(io->poll_fd);
    delete card;
    return 0;
}

const snd_pcm_ioplug_callback_t functions = [] {
    snd_pcm_ioplug_callback_t all{};
    all.start = card_start;
    all.stop = card_stop;
    all.prepare = card_prepare;
    all.pointer = card_pointer;
    all.transfer = card_transfer;
    all.poll_revents = card_revents;
    all.close = card_close;
    return all;
}();

void limit(snd_pcm_ioplug_t& io, long rate) {
    const unsigned access[] = {SND_PCM_ACCESS_RW_INTERLEAVED, SND_PCM_ACCESS_MMAP_INTERLEAVED};
    const unsigned format[] = {SND_PCM_FORMAT_S32};
    snd_pcm_ioplug_set_param_list(&io, SND_PCM_IOPLUG_HW_ACCESS, 2, access);
    snd_pcm_ioplug_set_param_list(&io, SND_PCM_IOPLUG_HW_FORMAT, 1, format);
    snd_pcm_ioplug_set_param_minmax(&io, SND_PCM_IOPLUG_HW_CHANNELS, 2, 2);
    snd_pcm_ioplug_set_param_minmax(&io, SND_PCM_IOPLUG_HW_RATE, rate ? rate : 22050,
                                    rate ? rate : 96000);
    snd_pcm_ioplug_set_param_minmax(&io, SND_PCM_IOPLUG_HW_PERIOD_BYTES, 16 * 8, 4096 * 8);
    snd_pcm_ioplug_set_param_minmax(&io, SND_PCM_IOPLUG_HW_PERIODS, 2, 8);
}

} // namespace

extern "C" {

SND_PCM_PLUGIN_DEFINE_FUNC(testcard) {
    const char* file = nullptr;
    long rate = 0, tells = 1;
    snd_config_iterator_t i, next;
    snd_config_for_each(i, next, conf) {
        snd_config_t* const entry = snd_config_iterator_entry(i);
        const char* id = "";
        snd_config_get_id(entry, &id);
        if (!strcmp(id, "file"))
            snd_config_get_string(entry, &file);
        else if (!strcmp(id, "rate"))
            snd_config_get_integer(entry, &rate);
        else if (!strcmp(id, "handle_underrun"))
            snd_config_get_integer(entry, &tells);
    }
    if (!file || stream != SND_PCM_STREAM_PLAYBACK)
        return -EINVAL;
    auto* const card = new Card;
    card->name = file;
    card->tells = tells;
    if (card->has(".pulled") || card->has(".hangs")) {
        const int failed = card->has(".hangs") ? -EBUSY : -ENODEV;
        delete card;
        return failed;
    }
    snd_pcm_ioplug_t& io = card->io;
    io.version = SND_PCM_IOPLUG_VERSION;
    io.name = "Test card";
    io.callback = &functions;
    io.private_data = card;
    io.poll_fd = timerfd_create(CLOCK_MONOTONIC, TFD_NONBLOCK | TFD_CLOEXEC);
    io.poll_events = POLLIN;
    const itimerspec often{{0, 1'000'000}, {0, 1'000'000}};
    timerfd_settime(io.poll_fd, 0, &often, nullptr);
    if (const int failed = snd_pcm_ioplug_create(&io, name, stream, mode)) {
        close(io.poll_fd);
        delete card;
        return failed;
    }
    card->file = fopen(file, "ab");
    limit(io, rate);
    *pcmp = io.pcm;
    return card->file ? 0 : -EIO;
}

SND_PCM_PLUGIN_SYMBOL(testcard);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

/*
 * Answers ALSA sequencer calls from tables in memory, so tests can play the devices at the other
 * end. Events from a test or from the program are matched against the subscriptions; those for the
 * program's client go into its queue and raise an eventfd, while those for other clients become
 * text that the test collects. One mutex guards the tables, and the helpers that deliver and
 * announce expect it to be held already. The program has to open its handle before its ports and
 * subscriptions can exist.
 */
#include "tests/externals/support/sequencer.h"

#include <algorithm>
#include <alsa/asoundlib.h>
#include <deque>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <sys/eventfd.h>
#include <unistd.h>
#include <utility>

using Address = std::pair<int, int>;

namespace {

struct PortState {
    std::string name;
    unsigned capabilities;
};

struct Client {
    std::string name;
    std::map<int, PortState> ports;
};

struct Event {
    snd_seq_event_t event;
    // Owned here because the event itself only points to the sender's bytes, which may be gone
    // before the program reads it.
    std::vector<uint8_t> data; // of a system-exclusive one
};

std::mutex s_lock; // guards all below
std::map<int, Client> s_clients;
std::set<std::pair<Address, Address>> s_subscriptions;
std::string s_received;
int s_nextclient = 20;

constexpr Address announcements = {SND_SEQ_CLIENT_SYSTEM, SND_SEQ_PORT_SYSTEM_ANNOUNCE};

} // namespace

// The count in readable follows the length of queue: each delivery adds one and each input takes
// one. The event last handed out stays in current, since the caller gets a pointer to it.
struct _snd_seq {
    int client;
    int readable;
    std::deque<Event> queue;
    Event current;
};

static snd_seq_t* s_user; // the one client that is a program of ours

static void write_bytes(const std::string& to, const snd_seq_event_t* event) {
    uint8_t bytes[300];
    snd_midi_event_t* decoder;
    snd_midi_event_new(sizeof bytes, &decoder);
    // Without running status each message is written in full, so two equal notes in a row both
    // show their status byte.
    snd_midi_event_no_status(decoder, 1);
    const long length = snd_midi_event_decode(decoder, bytes, sizeof bytes, event);
    snd_midi_event_free(decoder);
    s_received += (s_received.empty() ? "" : "\n") + to + ":";
    // An event that has no MIDI bytes gives a negative length, and then only the name and the
    // colon are written.
    for (long i = 0; i < length; ++i)
        s_received += " " + std::to_string(bytes[i]);
}

// With the lock held.
static void deliver(const snd_seq_event_t* event, Address to) {
    // Clients other than the program have no queue; what reaches them is written down as text. The
    // count check keeps the lookup from creating a client that is gone.
    if (!s_user || to.first != s_user->client) {
        if (s_clients.count(to.first))
            write_bytes(s_clients[to.first].name, event);
        return;
    }
    Event copy = {*event, {}};
    copy.event.dest = {(unsigned char)to.first, (unsigned char)to.second};
    if (event->type == SND_SEQ_EVENT_SYSEX)
        copy.data.assign((uint8_t*)event->data.ext.ptr,
                         (uint8_t*)event->data.ext.ptr + event->data.ext.len);
    s_user->queue.push_back(copy);
    // Comes after the push, so whoever wakes up finds an event in the queue.
    eventfd_write(s_user->readable, 1);
}

// Takes the event by value to stamp the source on its own copy. Needs the lock held, as does
// announce, because the mutex can't be locked twice by one thread.
static void deliver_from(snd_seq_event_t event, Address from) {
    event.source = {(unsigned char)from.first, (unsigned char)from.second};
    for (const auto& [source, target] : s_subscriptions)
        if (source == from)
            deliver(&event, target);
}

static void announce(int type, Address what) {
    snd_seq_event_t event;
    snd_seq_ev_clear(&event);
    event.type = (unsigned char)type;
    event.data.addr = {(unsigned char)what.first, (unsigned char)what.second};
    deliver_from(event, announcements);
}

// --- What tests do

int sequencer::add_client(const std::string& name) {
    std::lock_guard hold(s_lock);
    s_clients[s_nextclient] = {name, {}};
    return s_nextclient++;
}

int sequencer::add_port(int client, const std::string& name, bool sends, bool receives) {
    std::lock_guard hold(s_lock);
    auto& ports = s_clients[client].ports;
    const int number = (int)ports.size();
    ports[number] = {name,
                     (sends ? SND_SEQ_PORT_CAP_READ | SND_SEQ_PORT_CAP_SUBS_READ : 0u) |
                         (receives ? SND_SEQ_PORT_CAP_WRITE | SND_SEQ_PORT_CAP_SUBS_WRITE : 0u)};
    announce(SND_SEQ_EVENT_PORT_START, {client, number});
    return number;
}

void sequencer::remove_client(int client) {
    std::lock_guard hold(s_lock);
    // The copy keeps the port numbers for the announcements below. Client and subscriptions go
    // first, and the lock is held throughout, so a program that reacts to an announcement no
    // longer finds the device.
    const Client gone = s_clients[client];
    s_clients.erase(client);
    std::erase_if(s_subscriptions, [=](const auto& each) {
        return each.first.first == client || each.second.first == client;
    });
    for (const auto& [number, port] : gone.ports)
        announce(SND_SEQ_EVENT_PORT_EXIT, {client, number});
}

void sequencer::play(int client, int port, const std::vector<uint8_t>& message) {
    snd_midi_event_t* encoder;
    snd_midi_event_new(300, &encoder);
    snd_seq_event_t event;
    snd_seq_ev_clear(&event);
    snd_midi_event_encode(encoder, message.data(), (long)message.size(), &event);
    {
        std::lock_guard hold(s_lock);
        deliver_from(event, {client, port});
    }
    // Freed only after delivery: a system-exclusive event points into the encoder's buffer until
    // deliver has copied the bytes.
    snd_midi_event_free(encoder);
}

std::string sequencer::received() {
    std::lock_guard hold(s_lock);
    return std::exchange(s_received, "");
}

// --- What programs call

extern "C" {
int snd_seq_open(snd_seq_t** handle, const char*, int, int) {
    std::lock_guard hold(s_lock);
    // In semaphore mode a read takes one from the count instead of all of it, so three queued
    // events allow three reads.
    s_user = *handle = new _snd_seq{128, eventfd(0, EFD_SEMAPHORE), {}, {}};
    s_clients[128] = {"", {}};
    return 0;
}

int snd_seq_close(snd_seq_t* handle) {
    std::lock_guard hold(s_lock);
    s_clients.erase(handle->client);
    // Every subscription has the program at one end, as only the two connect functions add them,
    // so all can go. The tests' clients stay.
    s_subscriptions.clear();
    close(handle->readable);
    delete std::exchange(s_user, nullptr);
    return 0;
}

int snd_seq_client_id(snd_seq_t* handle) {
    return handle->client;
}

int snd_seq_set_client_name(snd_seq_t* handle, const char* name) {
    std::lock_guard hold(s_lock);
    s_clients[handle->client].name = name;
    return 0;
}

int snd_seq_query_next_client(snd_seq_t*, snd_seq_client_info_t* info) {
    std::lock_guard hold(s_lock);
    // Finds the next higher number, whether or not the given one exists: with clients 20 and 128,
    // -1 leads to 20, 20 to 128, and 128 to -ENOENT.
    const auto next = s_clients.upper_bound(snd_seq_client_info_get_client(info));
    if (next == s_clients.end())
        return -ENOENT;
    snd_seq_client_info_set_client(info, next->first);
    snd_seq_client_info_set_name(info, next->second.name.c_str());
    return 0;
}

int snd_seq_query_next_port(snd_seq_t*, snd_seq_port_info_t* info) {
    std::lock_guard hold(s_lock);
    const auto client = s_clients.find(snd_seq_port_info_get_client(info));
    if (client == s_clients.end())
        return -ENOENT;
    // The number is a byte: 255 comes before the first.
    const auto next =
        client->second.ports.lower_bound((uint8_t)(snd_seq_port_info_get_port(info) + 1));
    if (next == client->second.ports.end())
        return -ENOENT;
    snd_seq_port_info_set_port(info, next->first);
    snd_seq_port_info_set_name(info, next->second.name.c_str());
    snd_seq_port_info_set_capability(info, next->second.capabilities);
    return 0;
}

int snd_seq_create_simple_port(snd_seq_t* handle, const char* name, unsigned capabilities,
                               unsigned) {
    std::lock_guard hold(s_lock);
    auto& ports = s_clients[handle->client].ports;
    // One past the highest number, not the count, since deleting leaves gaps: with ports 0 and 2
    // left, the new one is 3, where the count would overwrite 2.
    const int number = ports.empty() ? 0 : ports.rbegin()->first + 1;
    ports[number] = {name, capabilities};
    return number;
}

int snd_seq_delete_simple_port(snd_seq_t* handle, int port) {
    std::lock_guard hold(s_lock);
    return s_clients[handle->client].ports.erase(port) ? 0 : -ENOENT;
}

int snd_seq_connect_from(snd_seq_t* handle, int port, int client, int other) {
    std::lock_guard hold(s_lock);
    // The sender always stands first in the pair, so here the other client comes before the
    // program; connect_to has it the other way round. A pair that is already there gives -EBUSY.
    const std::pair<Address, Address> way = {{client, other}, {handle->client, port}};
    return s_subscriptions.insert(way).second ? 0 : -EBUSY;
}

int snd_seq_connect_to(snd_seq_t* handle, int port, int client, int other) {
    std::lock_guard hold(s_lock);
    const std::pair<Address, Address> way = {{handle->client, port}, {client, other}};
    return s_subscriptions.insert(way).second ? 0 : -EBUSY;
}

int snd_seq_poll_descriptors_count(snd_seq_t*, short) {
    return 1;
}

int snd_seq_poll_descriptors(snd_seq_t* handle, pollfd* to, unsigned, short events) {
    *to = {handle->readable, events, 0};
    return 1;
}

int snd_seq_event_input(snd_seq_t* handle, snd_seq_event_t** event) {
    eventfd_t one;
    // Must happen before locking: deliver needs the lock to add the event this waits for.
    eventfd_read(handle->readable, &one); // waits for it
    std::lock_guard hold(s_lock);
    handle->current = handle->queue.front();
    handle->queue.pop_front();
    // The bytes were copied along with the event, so the pointer has to be set to the copy in
    // current. It holds until the next input call replaces current.
    if (handle->current.event.type == SND_SEQ_EVENT_SYSEX)
        handle->current.event.data.ext.ptr = handle->current.data.data();
    *event = &handle->current.event;
    return 1;
}

int snd_seq_event_input_pending(snd_seq_t* handle, int) {
    std::lock_guard hold(s_lock);
    return (int)handle->queue.size();
}

int snd_seq_event_output_direct(snd_seq_t* handle, snd_seq_event_t* event) {
    std::lock_guard hold(s_lock);
    // Only the port is taken from the event; the client is that of the handle, whatever the event
    // says.
    const Address from = {handle->client, event->source.port};
    if (event->dest.client == SND_SEQ_ADDRESS_SUBSCRIBERS) {
        deliver_from(*event, from);
        return 0;
    }
    // A device is open while somebody subscribes to it.
    const Address to = {event->dest.client, event->dest.port};
    if (!s_clients.count(to.first))
        return -ENODEV;
    // Without a subscription from this very port the event is dropped, yet the call still returns
    // 0; only a missing client is an error.
    if (s_subscriptions.count({from, to}))
        deliver(event, to);
    return 0;
}
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// coremidi: the MIDI devices and programs that ALSA's sequencer knows, and ports of our own that
// other programs can be connected to.
//
// Devices come and go while the program runs. One thread reads what they send; what they get is
// written by whoever sends it.
#include "zub.h"

#include <algorithm>
#include <alsa/asoundlib.h>
#include <atomic>
#include <memory>
#include <mutex>
#include <poll.h>
#include <string>
#include <sys/eventfd.h>
#include <thread>
#include <unistd.h>
#include <vector>

namespace {

// The values double as indexes into the table of standing ports in start, so OUTPUT has to stay 0
// and INPUT 1.
enum { OUTPUT = 0, INPUT = 1 };

// A client and its port as one number, never 0.
int64_t address_of(int client, int port) {
    // The port takes the low 8 bits and the client the bits above: client 20, port 1 gives 20 *
    // 256 + 1 = 5121. connect and send take it apart again with >> 8 and & 255.
    return (int64_t)client << 8 | port;
}

// One of the system's ports, or one that we offer. It lives as long as the driver.
struct Port {
    std::string name;
    int64_t address;
    // Seen from the program: INPUT ports bring it bytes, OUTPUT ports get bytes from it.
    long direction;
    bool ours;
    _midiportinfo* record = nullptr;
    // Set on one thread while send may read it on another. It is never cleared: a device that
    // comes back gets a new Port.
    std::atomic<bool> gone{false};

    std::mutex encoding; // of bytes that come one by one, from any thread
    // Stays null for INPUT ports, and send gives up on those.
    snd_midi_event_t* encoder = nullptr;

    ~Port() {
        if (encoder)
            snd_midi_event_free(encoder);
    }
};

class Sequencer {
public:
    explicit Sequencer(void* driver) : driver(driver) { changed = qelem_new(this, (method)rescan); }
    ~Sequencer();

    void start(); // finds ports, and watches for others
    void open();  // hears and feeds them
    void stop();
    bool offer(symbol* name, long direction, long flags); // a port of our own
    bool withdraw(_midiportinfo* record);
    void send(Port& port, long count, const uint8_t* bytes);
    void silence(Port& port);

private:
    struct Found {
        int64_t address;
        std::string name;
    };
    std::vector<Found> find(long direction);
    std::string free_name(const std::string& name, long direction) const;
    Port& add(const std::string& name, int64_t address, long direction, bool ours, long flags);
    void connect(const Port& port);
    void update();
    static void rescan(Sequencer* x) { x->update(); }

    void listen();
    void receive(const snd_seq_event_t& event);

    void* const driver;
    snd_seq_t* handle = nullptr;
    int client = -1;
    int hidden = -1; // our port that talks to those of the system
    // Never reset. Until open sets it, update adds ports without connecting them and silence sends
    // nothing.
    bool opened = false;
    // Records hold plain pointers to these ports, so each is allocated on its own and stays put
    // when the vector grows. Nothing is erased, only marked as gone.
    std::vector<std::unique_ptr<Port>> ports; // main thread
    qelem* changed;

    std::mutex exits;            // guards the next line
    std::vector<int64_t> exited; // ports that went, even when they are back already

    std::mutex output; // the handle writes through one buffer
    std::atomic<bool> running{false};
    std::thread reader;
    int wakeup = -1;
    snd_midi_event_t* decoder = nullptr;
};

// --- What is there

constexpr int midi_through = 14; // a client that returns all it gets: a loop, not a device

std::vector<Sequencer::Found> Sequencer::find(long direction) {
    // Capabilities are named from the other port's side: what is input for us must be readable
    // there. The SUBS bit is needed too, as we reach the port by a subscription.
    const unsigned wanted = direction == INPUT
                                ? SND_SEQ_PORT_CAP_READ | SND_SEQ_PORT_CAP_SUBS_READ
                                : SND_SEQ_PORT_CAP_WRITE | SND_SEQ_PORT_CAP_SUBS_WRITE;
    std::vector<Found> found;
    snd_seq_client_info_t* clientinfo;
    snd_seq_port_info_t* portinfo;
    snd_seq_client_info_alloca(&clientinfo);
    snd_seq_port_info_alloca(&portinfo);
    // The query moves on to the next higher number, so -1 makes it begin with the first client.
    // The ports below start over in the same way for each client.
    snd_seq_client_info_set_client(clientinfo, -1);
    while (snd_seq_query_next_client(handle, clientinfo) >= 0) {
        const int id = snd_seq_client_info_get_client(clientinfo);
        // Without the test for our own client, the ports that we offer would be found as devices.
        if (id == SND_SEQ_CLIENT_SYSTEM || id == midi_through || id == client)
            continue;
        const std::string clientname = snd_seq_client_info_get_name(clientinfo);
        snd_seq_port_info_set_client(portinfo, id);
        snd_seq_port_info_set_port(portinfo, -1);
        while (snd_seq_query_next_port(handle, portinfo) >= 0) {
            const unsigned can = snd_seq_port_info_get_capability(portinfo);
            if ((can & wanted) != wanted || can & SND_SEQ_PORT_CAP_NO_EXPORT)
                continue;
            const std::string name = snd_seq_port_info_get_name(portinfo);
            // Client "Synth" with port "Port 1" becomes "Synth Port 1", while a port called "Synth
            // MIDI 1" already begins with the client's name and stays as it is.
            found.push_back({address_of(id, snd_seq_port_info_get_port(portinfo)),
                             name.find(clientname) == 0 ? name : clientname + " " + name});
        }
    }
    return found;
}

// Two devices of one kind have the same name. Settings belong to names.
std::string Sequencer::free_name(const std::string& name, long direction) const {
    std::string free = name;
    // With "Synth" and "Synth 2" taken, the result is "Synth 3". Only names of the same direction
    // count, so an input and an output may share one.
    for (int n = 2; sysmidi_nametoport(gensym(free.c_str()), direction); ++n)
        free = name + " " + std::to_string(n);
    return free;
}

Port& Sequencer::add(const std::string& name, int64_t address, long direction, bool ours,
                     long flags) {
    auto port = std::make_unique<Port>();
    port->name = name;
    port->address = address;
    port->direction = direction;
    port->ours = ours;
    // The encoder keeps a message's bytes between calls. System exclusive data that outgrows the
    // 256 bytes leaves in several events.
    if (direction == OUTPUT)
        snd_midi_event_new(256, &port->encoder);
    // The record gets the Port's address, which withdraw, coremidi_output and coremidi_portenable
    // cast back from driverref. Moving the unique_ptr below does not move the Port itself.
    port->record =
        sysmidi_createport(sysmidi_uniqueid(), (int64_t)port.get(),
                           gensym(free_name(name, direction).c_str()), driver, direction, flags);
    // receive looks ports up by this number.
    if (port->record)
        port->record->data1 = address;
    // Kept even when there is no record, so that the next update recognises the address and does
    // not add it again.
    ports.push_back(std::move(port));
    return *ports.back();
}

void Sequencer::connect(const Port& port) {
    const int other = (int)(port.address >> 8), number = (int)(port.address & 255);
    if (port.ours || port.gone) // others connect to ours
        return;
    if (port.direction == INPUT)
        snd_seq_connect_from(handle, hidden, other, number);
    else
        snd_seq_connect_to(handle, hidden, other, number);
}

// Compares what the system has now with the ports known so far, retires those that went and adds
// the new ones. Each direction is done separately, because one system port that can do both
// becomes two Ports.
void Sequencer::update() {
    if (!running)
        return;
    // Taken before the search: an exit that is reported later stays in the list for the next
    // update, which receive asks for after adding it.
    std::vector<int64_t> went;
    {
        std::lock_guard hold(exits);
        went.swap(exited);
    }
    for (const long direction : {INPUT, OUTPUT}) {
        std::vector<Found> found = find(direction);
        for (const auto& port : ports) {
            if (port->ours || port->gone || port->direction != direction)
                continue;
            const auto still = std::find_if(found.begin(), found.end(), [&](const Found& each) {
                return each.address == port->address;
            });
            // Being found is not enough. If 5121 was unplugged and plugged in again since the last
            // update, it is in both lists: the old Port is retired and the entry left in found
            // becomes a new one.
            if (still != found.end() &&
                std::find(went.begin(), went.end(), port->address) == went.end()) {
                // What remains in found after this loop is new and gets added below.
                found.erase(still);
                continue;
            }
            port->gone = true;
            if (port->record)
                port->record->deleted = 1;
        }
        // Comes before add, so that free_name no longer meets the names of devices that went.
        // Records of gone ports are not touched after this, as the loop above skips those ports.
        sysmidi_deletemarked(direction);
        for (const Found& each : found)
            add(each.name, each.address, direction, false, MIDIPORT_ENABLED | MIDIPORT_PERSISTENT);
    }
    if (opened)
        for (const auto& port : ports)
            connect(*port); // nothing happens to those that are
    object_notify(driver, gensym("driverchanged"), nullptr);
}

// --- Ports of our own

bool Sequencer::offer(symbol* name, long direction, long flags) {
    // The reverse of find: others write to our input and read from our output.
    const unsigned can = direction == INPUT ? SND_SEQ_PORT_CAP_WRITE | SND_SEQ_PORT_CAP_SUBS_WRITE
                                            : SND_SEQ_PORT_CAP_READ | SND_SEQ_PORT_CAP_SUBS_READ;
    const int number = handle ? snd_seq_create_simple_port(handle, name->name, can,
                                                           SND_SEQ_PORT_TYPE_MIDI_GENERIC |
                                                               SND_SEQ_PORT_TYPE_APPLICATION)
                              : -1;
    if (number < 0)
        return false;
    add(name->name, address_of(client, number), direction, true, flags);
    return true;
}

bool Sequencer::withdraw(_midiportinfo* record) {
    Port& port = *(Port*)record->driverref;
    if (!port.ours)
        return false;
    // Set first, so that send turns away new calls before the port is deleted.
    port.gone = true;
    snd_seq_delete_simple_port(handle, (int)(port.address & 255));
    return true;
}

// --- Life

void Sequencer::start() {
    // On failure running stays false, and update, open, stop and send then do nothing.
    if (snd_seq_open(&handle, "default", SND_SEQ_OPEN_DUPLEX, 0) < 0) {
        handle = nullptr;
        cpost("coremidi: there is no ALSA sequencer\n");
        return;
    }
    client = snd_seq_client_id(handle);
    snd_seq_set_client_name(handle, "Zub");
    // It has no SUBS capability, so other clients can't subscribe to it; the connections are made
    // from our side.
    hidden = snd_seq_create_simple_port(
        handle, "devices",
        SND_SEQ_PORT_CAP_READ | SND_SEQ_PORT_CAP_WRITE | SND_SEQ_PORT_CAP_NO_EXPORT,
        SND_SEQ_PORT_TYPE_MIDI_GENERIC | SND_SEQ_PORT_TYPE_APPLICATION);
    // Subscribed before the first update, so that a device which appears during the search is
    // still announced. The events wait until the reader starts.
    snd_seq_connect_from(handle, hidden, SND_SEQ_CLIENT_SYSTEM, SND_SEQ_PORT_SYSTEM_ANNOUNCE);
    snd_midi_event_new(64, &decoder);
    // Every decoded message then carries its own status byte, which receive needs to tell messages
    // apart.
    snd_midi_event_no_status(decoder, 1);
    wakeup = eventfd(0, EFD_CLOEXEC);
    // Has to precede update, which returns at once while this is false.
    running = true;
    update();
    void* const application = gensym("zub")->thing;
    const auto isoff = [=](const char* what) {
        return application && object_attr_getchar(application, gensym(what));
    };
    const std::pair<const char*, const char*> standing[] = {
        {"Zub Out", "disablevirtualmidisources"}, {"Zub In", "disablevirtualmididestinations"}};
    for (const long direction : {INPUT, OUTPUT}) {
        const auto& [name, off] = standing[direction];
        if (isoff(off) || !offer(gensym(name), direction, MIDIPORT_ENABLED | MIDIPORT_PERSISTENT))
            continue;
        // The first letters and channels stay free for devices, also for those that come later.
        if (_midiportinfo* const port = ports.back()->record) {
            port->abbrev = 26;
            port->offset = 304;
        }
    }
    // Started last, since the thread uses the handle, hidden, decoder and wakeup without locks.
    reader = std::thread([this] { listen(); });
}

void Sequencer::open() {
    opened = true;
    if (running)
        for (const auto& port : ports)
            connect(*port);
}

void Sequencer::stop() {
    // Only the first call after a start gets past this, so the destructor may call stop again and
    // the thread is joined once.
    if (!running.exchange(false))
        return;
    // The reader polls without a timeout; without this, join would wait until some event happened
    // to arrive. The descriptor is closed only after the thread has ended.
    eventfd_write(wakeup, 1);
    reader.join();
    close(wakeup);
}

Sequencer::~Sequencer() {
    // The reader uses changed, handle and decoder, so it must end before they are freed.
    stop();
    qelem_free(changed);
    if (handle)
        snd_seq_close(handle);
    if (decoder)
        snd_midi_event_free(decoder);
}

// --- Input, on a thread of its own

void Sequencer::listen() {
    systhread_set_name("zub midi");
    std::vector<pollfd> ready(snd_seq_poll_descriptors_count(handle, POLLIN));
    snd_seq_poll_descriptors(handle, ready.data(), (unsigned)ready.size(), POLLIN);
    // Added last, so that back() below is the wakeup descriptor.
    ready.push_back({wakeup, POLLIN, 0});
    while (running) {
        // After a signal or a wakeup, the loop goes back to check running, which stop clears
        // before it writes to wakeup.
        if (poll(ready.data(), ready.size(), -1) < 0 || ready.back().revents)
            continue;
        // One read can fetch several events into the library's buffer, where poll doesn't see
        // them. They are all handled before waiting again.
        do {
            snd_seq_event_t* event = nullptr;
            if (snd_seq_event_input(handle, &event) >= 0 && event)
                receive(*event);
        } while (running && snd_seq_event_input_pending(handle, 0) > 0);
    }
}

void Sequencer::receive(const snd_seq_event_t& event) {
    if (event.source.client == SND_SEQ_CLIENT_SYSTEM) {
        if (event.type == SND_SEQ_EVENT_PORT_EXIT) {
            std::lock_guard hold(exits);
            exited.push_back(address_of(event.data.addr.client, event.data.addr.port));
        }
        qelem_set(changed);
        return;
    }
    // Events from devices arrive at the hidden port, and their source tells which device it was.
    // For a port that we offer, the destination is the port and the sender doesn't matter.
    const snd_seq_addr_t& from = event.dest.port == hidden ? event.source : event.dest;
    _midiportinfo* const port = sysmidi_data1toport(address_of(from.client, from.port), INPUT);
    if (!port)
        return;
    const double now = systimer_gettime();
    if (event.type == SND_SEQ_EVENT_SYSEX) { // a piece of a long one
        sysmidi_enqbigpacket(port, (const uint8_t*)event.data.ext.ptr, event.data.ext.len, 0, now);
        return;
    }
    uint8_t bytes[64];
    // Negative for events that have no MIDI bytes, and then the loop below does not run.
    const long length = snd_midi_event_decode(decoder, bytes, sizeof bytes, &event);
    // Some events stand for several messages.
    for (long begin = 0, end; begin < length; begin = end) {
        // A 14-bit controller may decode to b0 07 64 b0 27 00. The first message ends at index 3,
        // where the next byte has its high bit set, and the second runs from 3 to 6.
        end = begin + 1;
        while (end < length && bytes[end] < 0x80)
            ++end;
        sysmidi_enqbigpacket(port, bytes + begin, end - begin, 0, now);
    }
}

// --- Output

void Sequencer::send(Port& port, long count, const uint8_t* bytes) {
    if (port.gone || !running || !port.encoder)
        return;
    // Held for the whole call, so that bytes from two threads don't mix within one message.
    std::lock_guard whole(port.encoding);
    for (long i = 0; i < count; ++i) {
        snd_seq_event_t event;
        snd_seq_ev_clear(&event);
        // Gives 1 when a byte completes an event. Of 90 3c 64, the first two bytes only fill the
        // encoder and the third yields the note.
        if (snd_midi_event_encode_byte(port.encoder, bytes[i], &event) != 1)
            continue;
        const int number = (int)(port.address & 255);
        snd_seq_ev_set_direct(&event);
        // Our own port sends to whoever has subscribed to it; a device is addressed directly from
        // the hidden port.
        if (port.ours) {
            snd_seq_ev_set_source(&event, number);
            snd_seq_ev_set_subs(&event);
        } else {
            snd_seq_ev_set_source(&event, hidden);
            snd_seq_ev_set_dest(&event, (int)(port.address >> 8), number);
        }
        std::lock_guard writing(output);
        snd_seq_event_output_direct(handle, &event);
    }
}

// Lets go of all keys and pedals of a device that gets nothing more.
void Sequencer::silence(Port& port) {
    constexpr uint8_t sustain = 64, all_notes_off = 123;
    // The pedal goes up first, because notes that it holds would outlast "all notes off". On
    // channel index 9 the messages are b9 40 00 and b9 7b 00.
    for (uint8_t channel = 0; opened && channel < 16; ++channel)
        for (const uint8_t controller : {sustain, all_notes_off}) {
            const uint8_t message[] = {(uint8_t)(0xb0 | channel), controller, 0};
            send(port, sizeof message, message);
        }
}

// --- The driver that the program sees

struct coremidi {
    // First in the struct, so a pointer to the object is also one to its driver record.
    _sysmididriver record;
    Sequencer* sequencer;
};

zubclass* s_class;

void coremidi_output(void* x, _midiportinfo* port, long count, long byte1, long byte2, long byte3) {
    if (!__atomic_load_n(&port->enabled, __ATOMIC_RELAXED))
        return;
    // A message of two bytes comes with count 2 and the third is ignored. The limit of 3 keeps
    // send within this array.
    const uint8_t bytes[] = {(uint8_t)byte1, (uint8_t)byte2, (uint8_t)byte3};
    ((coremidi*)x)->sequencer->send(*(Port*)port->driverref, std::min(count, 3L), bytes);
}

void* coremidi_new() {
    if (!gensym("#SM_DI")->thing) // it is no box
        return nullptr;
    auto* const x = (coremidi*)object_alloc(s_class);
    // This only prepares the object; the sequencer is opened in coremidi_setup.
    if (x)
        x->sequencer = new Sequencer(x);
    return x;
}

void coremidi_free(coremidi* x) {
    delete x->sequencer;
}

void coremidi_mididriverinfo(coremidi* x) {
    x->record.name = gensym("coremidi");
    x->record.output = coremidi_output;
    x->record.valid = 1; // also without a sequencer: the settings of all devices stay known
}

void coremidi_setup(coremidi* x, void*) {
    x->sequencer->start();
}

void coremidi_openports(coremidi* x) {
    x->sequencer->open();
}

void coremidi_stop(coremidi* x) {
    x->sequencer->stop();
}

void coremidi_portenable(coremidi* x, _midiportinfo* port, long before) {
    Port& changed = *(Port*)port->driverref;
    // Acts only when an output goes from on to off. By then coremidi_output would refuse the port,
    // so silence hands its bytes to send directly.
    if (before && !port->enabled && changed.direction == OUTPUT)
        x->sequencer->silence(changed);
}

void coremidi_saveprefs(coremidi*, symbol*, binbuf*) {
}

void coremidi_createport(coremidi* x, symbol* selector, long argc, atom* argv) {
    // Both create messages arrive here, and the selector tells which one it was.
    const long direction = selector == gensym("createinport") ? INPUT : OUTPUT;
    if (argc < 1 || argv->type != ATYPE_SYM)
        return;
    // offer itself tells nobody about the new port, unlike update, so the notification is sent
    // here.
    if (x->sequencer->offer(argv->value.as_sym, direction,
                            MIDIPORT_ENABLED | MIDIPORT_DYNAMIC | MIDIPORT_PERSISTENT))
        object_notify(x, gensym("driverchanged"), nullptr);
    else
        object_error(x, "can't make the port %s: ALSA's sequencer refuses",
                     argv->value.as_sym->name);
}

void coremidi_deleteport(coremidi* x, _midiportinfo* port, long, int16_t* deleted) {
    *deleted = x->sequencer->withdraw(port);
}

} // namespace

void ext_main(void*) {
    zubclass* const c = class_new("coremidi", (method)coremidi_new, (method)coremidi_free,
                                  sizeof(coremidi), nullptr, 0);
    class_addmethod(c, (method)coremidi_mididriverinfo, "mididriverinfo", ATYPE_CANT, 0);
    class_addmethod(c, (method)coremidi_setup, "setup", ATYPE_CANT, 0);
    class_addmethod(c, (method)coremidi_openports, "openports", ATYPE_CANT, 0);
    class_addmethod(c, (method)coremidi_stop, "stop", ATYPE_CANT, 0);
    class_addmethod(c, (method)coremidi_portenable, "portenable", ATYPE_CANT, 0);
    class_addmethod(c, (method)coremidi_saveprefs, "saveprefs", ATYPE_CANT, 0);
    class_addmethod(c, (method)coremidi_createport, "createinport", ATYPE_GIMME, 0);
    class_addmethod(c, (method)coremidi_createport, "createoutport", ATYPE_GIMME, 0);
    class_addmethod(c, (method)coremidi_deleteport, "deleteinport", ATYPE_CANT, 0);
    class_addmethod(c, (method)coremidi_deleteport, "deleteoutport", ATYPE_CANT, 0);
    class_register(gensym("box"), c);
    // coremidi_new allocates from this, so it must be set before the first object is made.
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

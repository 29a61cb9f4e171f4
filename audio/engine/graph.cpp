/*
 * Keeps a record of each object that computes sound and turns the cords between them into
 * programs, whose steps the audio thread runs in order. Class messages and the graph_ functions
 * only change these records and call engine().edited(). Graph::compile then gathers the sounds
 * that have a bus, follows their cords, silences loops, and compares the result with what it
 * remembered last time. If something differs, Sorter puts sources before their listeners and
 * Builder lays out the vectors that the steps read and write. The records in s_nodes and s_order
 * are shared by all of this without a lock, so it belongs on the main thread.
 */
#include "graph.h"

#include "engine.h"
#include "patcherbus.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/connection.h"
#include "zub/inlet.h"
#include "zub/object.h"
#include "zub/outlet.h"
#include "zub/post.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <string>
#include <tuple>
#include <unordered_map>
#include <unordered_set>
#include <utility>

// By the place in memory: whoever computes sound is found again from the end of a cord.
static auto& s_nodes = *new std::unordered_map<void*, std::unique_ptr<signalnode>>;
// Owns nothing: the pointers belong to s_nodes, so both have to change together. The fixed order
// lets compile() compare two lists of sounds element by element.
static auto& s_order = *new std::vector<signalnode*>; // as they were made

// Null when it computes no sound.
static signalnode* find_node(void* x) {
    const auto found = s_nodes.find(x);
    return found == s_nodes.end() ? nullptr : found->second.get();
}

// --- Cords

// Calls fn(object, inlet) for whatever an outlet reaches, through the ports of subpatchers.
template <class Function>
static void follow(const outlet* from, const Function& fn, int depth = 0) {
    if (depth > 100) // a subpatcher patched into itself
        return;
    for (const dll* c = from->connections; c; c = c->next) {
        if (!c->target)
            continue;
        // A chained inlet leads on to another outlet, so the walk continues there and the port
        // itself isn't reported. A cord without an inlet ends at the object's leftmost one, which
        // fn gets as null.
        if (c->through && c->through->chained)
            follow(c->through->chained, fn, depth + 1);
        else if (c->through)
            fn((void*)c->through->owner, c->through);
        else
            fn(c->target, (inlet*)nullptr);
    }
}

// Null is the leftmost inlet, number 0; the others count from 1 along the owner's list. The second
// in that list gives 2. A port that isn't found gives the list's length plus one, which callers
// compare with `ins` to leave it out.
static long number_of(const signalnode* node, const inlet* port) {
    long n = port ? 1 : 0;
    for (const inlet* each = port ? node->owner->inlets : nullptr; each && each != port;
         each = each->next)
        ++n;
    return n;
}

template <class Function> static void each_cord(const signalnode* node, const Function& fn) {
    for (long out = 0; out < node->outs; ++out)
        if (const outlet* const port = outlet_nth(node->owner, out))
            follow(port, [&](void* target, const inlet* through) {
                const signalnode* const to = find_node(target);
                const long in = to ? number_of(to, through) : 0;
                // Cords to objects without a record, or to inlets beyond those that take signals,
                // carry no sound.
                if (to && in < to->ins)
                    fn(out, to, in);
            });
}

// Searches along the cords with a stack of its own. `seen` makes it end even where cords already
// form a loop, and keeps branches that meet again from being walked twice. An object reaches
// itself, so a cord from an object to its own inlet counts as a loop.
static bool reaches(const signalnode* from, const signalnode* wanted) {
    std::vector<const signalnode*> left{from};
    std::unordered_set<const signalnode*> seen{from};
    while (!left.empty()) {
        const signalnode* const node = left.back();
        left.pop_back();
        if (node == wanted)
            return true;
        each_cord(node, [&](long, const signalnode* to, long) {
            if (seen.insert(to).second)
                left.push_back(to);
        });
    }
    return false;
}

// --- What classes answer

static void answer_signal(void*) { // signal cords connect to who answers this
}

static void answer_userconnect(void*, outlet*) {
    engine().edited();
}

// The user can't make a loop: the ports stay unlit.
static void* answer_connectionaccept(void* source, void* destination, long, long, outlet* from,
                                     void* to) {
    const signalnode* const here = find_node(source);
    // Only a signal cord from a known object can close a loop of sound; others are accepted
    // without a search.
    if (!here || from->type != gensym("signal"))
        return (void*)1;
    bool loop = false;
    const auto look = [&](void* target, const inlet* through) {
        const signalnode* const there = find_node(target);
        if (there && number_of(there, through) < there->ins)
            loop |= reaches(there, here);
    };
    // The destination itself stands for its leftmost inlet, which number_of() expects as null.
    inlet* const port = to == destination ? nullptr : (inlet*)to;
    // Behind a subpatcher's port there may be several objects, and one that leads back to the
    // source is enough to refuse the cord.
    if (port && port->chained)
        follow(port->chained, look);
    else
        look(destination, port);
    return (void*)(long)!loop;
}

// The pointer stays good as long as the node does, because graph_make() sizes `probes` once.
static signalnode::Probe* probe_of(void* x, long out) {
    signalnode* const node = find_node(x);
    return node && out >= 0 && out < node->outs ? &node->probes[out] : nullptr;
}

static void answer_startprobe(void* x, long out) {
    signalnode::Probe* const probe = probe_of(x, out);
    // Users are counted, so only the first one makes a meter and asks for a new program.
    if (!probe || probe->users++)
        return;
    probe->meter = std::make_shared<Swing>();
    engine().edited();
}

static void answer_endprobe(void* x, long out) {
    signalnode::Probe* const probe = probe_of(x, out);
    if (!probe || !probe->users || --probe->users)
        return;
    // A program that still runs has its own share in `meters`, so the step that writes to this
    // meter doesn't lose it.
    probe->meter = nullptr;
    engine().edited();
}

static void answer_probevalue(void* x, long, long out, long* status, long* count, atom* value) {
    const signalnode::Probe* const probe = probe_of(x, out);
    // Without a meter, status, count and value stay as the caller set them.
    if (!probe || !probe->meter)
        return;
    *status = 0;
    *count = 1;
    atom_setfloat(value, probe->meter->value());
}

static void answer_probechannels(void*, long, long* channels) {
    *channels = 1;
}

static void answer_dsp64(void*, long) {
}

void graph_addsignal(zubclass* c) {
    const struct {
        const char* name;
        method function;
    } messages[] = {
        {"signal", (method)answer_signal},
        {"userconnect", (method)answer_userconnect},
        {"connectionaccept", (method)answer_connectionaccept},
        {"signal_startprobe", (method)answer_startprobe},
        {"signal_endprobe", (method)answer_endprobe},
        {"signal_probevalue", (method)answer_probevalue},
        {"signal_probechannels", (method)answer_probechannels},
        {"dsp64", (method)answer_dsp64}, // marks signal objects
    };
    // A class that already has a method of that name keeps it, so its own methods have to be added
    // before this is called.
    for (const auto& each : messages)
        if (!class_fastmess(c, gensym(each.name)))
            class_addmethod(c, each.function, each.name, ATYPE_CANT, 0);
}

// --- Objects

signalnode* graph_make(void* x, long ins, long outs) {
    auto node = std::make_unique<signalnode>();
    node->owner = (object*)x;
    node->ins = std::clamp(ins, 0L, (long)most_channels);
    node->outs = std::clamp(outs, 0L, (long)most_channels);
    node->probes.resize(node->outs);
    // The leftmost inlet is the object itself, so three inlets need only the proxies 2 and 1, made
    // from right to left.
    for (long i = node->ins - 1; i > 0; --i)
        if (void* const port = proxy_new(x, i, nullptr))
            node->proxies.push_back(port);
    for (long i = 0; i < node->outs; ++i)
        outlet_new(x, "signal");
    signalnode* const made = node.get();
    s_nodes[x] = std::move(node);
    s_order.push_back(made);
    engine().edited();
    return made;
}

// Cords are told apart by their Sound, so a new one for the same object makes its old cords go and
// new ones come: while playing, compile() fades between the two.
void graph_run(signalnode* s, std::shared_ptr<Sound> sound) {
    sound->ins = (int)s->ins;
    sound->outs = (int)s->outs;
    s->sound = std::move(sound);
    engine().edited();
}

void graph_run(signalnode* s, signal_perform perform, void* state, signal_end end) {
    auto sound = std::make_shared<Sound>();
    sound->perform = perform;
    sound->state = state;
    sound->end = end;
    graph_run(s, std::move(sound));
}

void graph_silence(signalnode* s) {
    // The record stays, and present() passes over nodes without a sound. Programs and the graph's
    // last list hold shares of their own, so the old sound can still fade out.
    s->sound = nullptr;
    engine().edited();
}

void graph_drop(signalnode* s) {
    for (void* const port : s->proxies)
        freeobject(port);
    // The list comes first, since erasing from s_nodes frees the node; `s` is invalid afterwards.
    std::erase(s_order, s);
    s_nodes.erase(s->owner);
    engine().edited();
}

static void tell_rate(signalnode* node, long rate) {
    if (node->toldrate == rate)
        return;
    // Noted before the message is sent, so the same rate isn't told again if the answer leads back
    // here.
    node->toldrate = rate;
    object_method(node->owner, gensym("dsp64"), rate);
}

static void tell_all(long rate) {
    // They may make and free others.
    const std::vector<signalnode*> all = s_order;
    // An object that an earlier answer has freed is no longer in s_order and is skipped. One that
    // was just made has called edited() and is told by a later compile().
    for (signalnode* const each : all)
        if (std::find(s_order.begin(), s_order.end(), each) != s_order.end())
            tell_rate(each, rate);
}

void graph_tellmissing(long outputs, const char* device) {
    for (signalnode* const each : s_order) {
        std::string missing;
        long count = 0;
        if (each->sound)
            for (const int channel : each->sound->speakers)
                if (channel >= outputs)
                    missing += (count++ ? ", " : "") + std::to_string(channel + 1);
        // Warns only when more channels are missing than last time. With two outputs and the
        // channels 0, 1, 4 and 5, the text names "5, 6" and the count 2 is kept; the next call
        // finds 2 again and is silent. A smaller count is kept as well, so a later rise warns
        // anew.
        if (const long before = std::exchange(each->toldmissing, count); count > before)
            object_warn(each->owner, "audio device \"%s\" has no %s %s: only %ld", device,
                        count > 1 ? "channels" : "channel", missing.c_str(), outputs);
    }
}

// --- Programs

static auto key(const Cord& c) {
    // One total order for sorting, subtracting and merging cords. Lists that aren't sorted by it
    // would give wrong differences below.
    return std::tuple((uintptr_t)c.from, c.out, (uintptr_t)c.to, c.in);
}
static bool before(const Cord& a, const Cord& b) {
    return key(a) < key(b);
}

// Both lists have to be sorted, and the result is too. Equal cords are counted: if two subpatcher
// routes give the same cord twice and `gone` has it once, one remains.
static std::vector<Cord> without(const std::vector<Cord>& all, const std::vector<Cord>& gone) {
    std::vector<Cord> rest;
    std::set_difference(all.begin(), all.end(), gone.begin(), gone.end(), std::back_inserter(rest),
                        before);
    return rest;
}

static std::vector<Cord> together(const std::vector<Cord>& a, const std::vector<Cord>& b) {
    std::vector<Cord> all;
    std::merge(a.begin(), a.end(), b.begin(), b.end(), std::back_inserter(all), before);
    return all;
}

namespace {
// The sounds so that each stands behind those that it hears.
class Sorter {
public:
    explicit Sorter(const std::vector<Cord>& cords) {
        // Source lists are kept by listener, because add() walks against the flow of sound.
        for (const Cord& each : cords)
            sources[each.to].push_back(each.from);
    }

    // False when there is a loop.
    bool add(Sound* sound) {
        // A stack on the heap, so that a long chain of objects doesn't become deep recursion. With
        // cords A to B and B to C, add(C) opens C, B and A and closes them in reverse, which
        // leaves A, B, C in `sorted`.
        std::vector<std::pair<Sound*, size_t>> open; // with the next source to look at
        const auto enter = [&](Sound* s) {
            char& mark = marks[s];
            if (!mark) {
                mark = visiting;
                open.emplace_back(s, 0);
            }
            // False only for a sound that is still open further down the stack: its own sources
            // led back to it. One that is done is fine, as when two listeners share a source.
            return mark != visiting || open.back().first == s;
        };
        enter(sound);
        while (!open.empty()) {
            auto& [top, next] = open.back();
            const auto found = sources.find(top);
            if (found == sources.end() || next == found->second.size()) {
                marks[top] = done;
                sorted.push_back(top);
                open.pop_back();
                continue;
            }
            // `next` moves on and `top` is compared before enter() runs, because its emplace_back
            // can move the stack and leave both references dangling.
            Sound* const source = found->second[next++];
            if (source == top || !enter(source))
                return false;
        }
        return true;
    }

    std::vector<Sound*> sorted;

private:
    // An unseen sound has the mark 0, which the map gives to new entries.
    enum : char { visiting = 1, done };
    std::unordered_map<Sound*, std::vector<Sound*>> sources;
    std::unordered_map<Sound*, char> marks;
};
} // namespace

static bool has_loop(const std::vector<Cord>& cords) {
    Sorter sorter(cords);
    // Asking from the listening ends is enough, since every sound in a loop is one. The search
    // stops at the first loop, as the marks left behind then are of no further use.
    return std::any_of(cords.begin(), cords.end(),
                       [&](const Cord& each) { return !sorter.add(each.to); });
}

std::vector<Graph::Placed> Graph::present() const {
    std::vector<Placed> all;
    // Sounds whose patcher has no bus are left out, and so are their cords.
    for (signalnode* const node : s_order)
        if (node->sound)
            if (std::shared_ptr<Bus> bus = patcherbus_of(node->owner))
                all.push_back({node->sound, std::move(bus), node});
    return all;
}

std::vector<Cord> Graph::cordsOf(const std::vector<Placed>& all) const {
    std::unordered_map<const signalnode*, const Placed*> known;
    for (const Placed& each : all)
        known[each.node] = &each;
    std::vector<Cord> found;
    for (const Placed& each : all)
        each_cord(each.node, [&](long out, const signalnode* to, long in) {
            const auto there = known.find(to);
            // A cord counts only between two present sounds on the same bus. `known` points into
            // `all`, which therefore must not change during the walk.
            if (there != known.end() && there->second->bus == each.bus)
                found.push_back({each.sound.get(), (int)out, to->sound.get(), (int)in});
        });
    std::sort(found.begin(), found.end(), before);
    return found;
}

// Cords that sound already come first; a new one that closes a loop stays silent.
void Graph::dropLoops(std::vector<Cord>& wanted, const std::vector<Placed>& all) {
    if (!has_loop(wanted)) {
        // Forgotten once there is no loop, so that the same cord is reported again if it closes
        // one later.
        ignored.clear();
        return;
    }
    const std::vector<Cord> fresh = without(wanted, cords);
    // Starts from the wanted cords that already sound, which were free of loops, then tries the
    // new ones singly. If A to B sounds and B to A is new, only B to A is left out. Two new cords
    // that close a loop together are decided by their sort order: the first stays.
    std::vector<Cord> good = without(wanted, fresh), silent;
    for (const Cord& each : fresh) {
        std::vector<Cord> next = together(good, {each});
        if (has_loop(next))
            silent.push_back(each);
        else
            good = std::move(next);
    }
    // Only cords that weren't silent before are reported, at the object they come from.
    for (const Cord& each : without(silent, ignored))
        for (const Placed& place : all)
            if (place.sound.get() == each.from)
                object_error(place.node->owner, "signal loop: cord ignored");
    ignored = std::move(silent);
    wanted = std::move(good);
}

namespace {
// Puts one program together.
class Builder {
public:
    explicit Builder(Program& made) : program(made) {}

    struct Live {
        std::shared_ptr<Bus> bus;
        const signalnode* node;
    };
    // To be filled before build(): add() skips a sound without an entry. The node is null when the
    // object is gone.
    std::unordered_map<Sound*, Live> live;

    void build(const std::vector<std::shared_ptr<Bus>>& buses, const std::vector<Sound*>& sorted,
               const std::vector<Cord>& steady, const std::vector<Cord>& coming,
               const std::vector<Cord>& going) {
        silence = vector();
        // Groups exist for all open buses, even those without a sound.
        for (const auto& each : buses)
            groupOf(each);
        for (const auto* const cords : {&steady, &coming, &going})
            for (const Cord& each : *cords) {
                outgoing[each.from].push_back({each, cords == &steady   ? Fade::none
                                                     : cords == &coming ? Fade::in
                                                                        : Fade::out});
                // Cords that fade out are counted too, so a steady cord beside one is mixed for as
                // long as this program runs.
                ++incoming[{each.to, each.in}];
            }
        // Sources have to come first: output() enters the vectors that the listeners' add() then
        // looks up.
        for (Sound* const each : sorted)
            add(each);
    }

private:
    struct Going {
        Cord cord;
        Fade fade;
    };
    struct Port {
        Sound* sound;
        int number;
        bool operator==(const Port&) const = default;
    };
    struct Hash {
        size_t operator()(const Port& p) const {
            return std::hash<void*>()(p.sound) * 31 + (size_t)p.number;
        }
    };

    // The pointers are kept in ports and adds, so `program.vectors` must not move its elements as
    // it grows.
    double* vector() { return program.vectors.emplace_back().samples; }

    Program::Group& groupOf(const std::shared_ptr<Bus>& bus) {
        // An index stays right when the list of groups grows, where a pointer might not.
        const auto [place, isnew] = groups.try_emplace(bus.get(), program.groups.size());
        if (isnew)
            program.groups.push_back({bus, {}, {}});
        return program.groups[place->second];
    }

    // Whether the only cord of an inlet, which then reads the source's own vector.
    bool isAlone(const Going& going) {
        return going.fade == Fade::none && going.cord.to->perform &&
               incoming[{going.cord.to, going.cord.in}] == 1;
    }

    double* mixOf(Program::Group& group, int channel) {
        if ((int)group.mix.size() <= channel)
            group.mix.resize(channel + 1);
        // A channel that nothing plays into keeps a null here, even when higher ones are in use.
        double*& place = group.mix[channel];
        return place ? place : place = vector();
    }

    void add(Sound* sound) {
        const auto found = live.find(sound);
        if (found == live.end())
            return;
        Program::Group& group = groupOf(found->second.bus);
        // Without a perform function there is no step, only places in the mix. The speakers 0 and
        // 5 make it six channels long even if no cord arrives, and compile() takes the bus's
        // channel count from that.
        if (!sound->perform) {
            for (const int channel : sound->speakers)
                if ((int)group.mix.size() <= channel)
                    group.mix.resize(channel + 1);
            return;
        }
        Program::Step step{sound->perform, sound->state, {}, {}, {}};
        std::vector<double*>& ports = program.ports.emplace_back(sound->ins + sound->outs);
        for (int i = 0; i < sound->ins; ++i) {
            const auto input = inputs.find({sound, i});
            ports[i] = input == inputs.end() ? silence : input->second;
            // One bit for each inlet with a cord: inlets 0 and 2 give 5. A cord that fades out
            // still sets its bit.
            if (input != inputs.end())
                step.block.connected |= 1ULL << i;
        }
        for (int out = 0; out < sound->outs; ++out)
            ports[sound->ins + out] = output(sound, out, group, step, found->second.node);
        // Inputs and outputs lie in one array: with two inlets and one outlet, `in` starts at 0
        // and `out` at 2. It got its full size at once, so these pointers hold.
        step.block.in = ports.data();
        step.block.out = ports.data() + sound->ins;
        step.block.rate = program.rate;
        group.steps.push_back(std::move(step));
    }

    // What is only added to others goes into a vector that all steps share: it stays in the cache.
    double* output(Sound* sound, int out, Program::Group& group, Program::Step& step,
                   const signalnode* node) {
        const std::vector<Going>& cords = outgoing[sound];
        const bool kept = std::any_of(cords.begin(), cords.end(), [&](const Going& each) {
            return each.cord.out == out && isAlone(each);
        });
        // One shared vector for each outlet number, so the outputs of one step don't overwrite
        // each other. The next step may, which is why adds and peaks belong to the step that made
        // the samples.
        while (!kept && (int)scratch.size() <= out)
            scratch.push_back(vector());
        double* const samples = kept ? vector() : scratch[out];
        for (const Going& each : cords) {
            if (each.cord.out != out)
                continue;
            if (isAlone(each)) {
                inputs[{each.cord.to, each.cord.in}] = samples;
                continue;
            }
            double* to;
            if (each.cord.to->perform) {
                // The first cord into an inlet makes its vector and the later ones add to the
                // same.
                double*& place = inputs[{each.cord.to, each.cord.in}];
                to = place ? place : place = vector();
            } else {
                to = mixOf(group, each.cord.to->speakers[each.cord.in]);
            }
            // The last value is true only for the first add into a vector: three cords into one
            // inlet give true, false, false. That holds because steps are built in the order of
            // `sorted`.
            step.adds.push_back({samples, to, each.fade, filled.insert(to).second});
        }
        if (node && node->probes[out].meter) {
            // The step has only a bare pointer to the meter; this share keeps it alive when the
            // probe ends.
            program.meters.push_back(node->probes[out].meter);
            step.peaks.push_back({samples, node->probes[out].meter.get()});
        }
        return samples;
    }

    Program& program;
    double* silence = nullptr;
    std::vector<double*> scratch;
    std::unordered_map<Sound*, std::vector<Going>> outgoing;
    std::unordered_map<Port, int, Hash> incoming;
    std::unordered_map<Port, double*, Hash> inputs;
    std::unordered_map<Bus*, size_t> groups;
    std::unordered_set<double*> filled; // earlier in the program
};
} // namespace

std::unique_ptr<Program> Graph::compile(bool playing, double rate, double rampms) {
    // Has to come before present(), because the answers may set sounds or make and free objects.
    tell_all((long)rate);
    std::vector<Placed> now = present();
    std::vector<Cord> wanted = cordsOf(now);
    dropLoops(wanted, now);
    std::vector<Swing*> meters;
    for (const Placed& each : now)
        for (const auto& probe : each.node->probes)
            if (probe.meter)
                meters.push_back(probe.meter.get());
    std::vector<std::shared_ptr<Bus>> open = patcherbus_all();

    // When nothing plays, both stay empty and all wanted cords count as steady, so there are no
    // fades.
    std::vector<Cord> coming, going;
    if (playing) {
        coming = without(wanted, cords);
        going = without(cords, wanted);
    }
    // Nothing to do only if sounds, cords, meters, buses and rate are the same. A program with
    // fades needs a successor without them, in which new cords are steady and old ones are gone;
    // an incomplete one still has cords waiting.
    if (now == placed && without(wanted, cords).empty() && without(cords, wanted).empty() &&
        meters == probed && open == buses && rate == lastrate && !fading && complete)
        return nullptr;

    const std::vector<Cord> steady = without(wanted, coming);
    std::vector<Cord> all = together(together(steady, coming), going);
    complete = true;
    // Two boxes that were swapped: first the old cords fall.
    if (!coming.empty() && !going.empty() && has_loop(all)) {
        // Say A to B sounds and B to A replaces it: both at once would be a loop. This program
        // only fades out A to B. Remembering just the steady cords makes B to A count as new in
        // the next compile().
        complete = false;
        coming.clear();
        all = together(steady, going);
        wanted = steady;
    }

    auto program = std::make_unique<Program>();
    program->rate = rate;
    // At least one frame, however short the ramp. At 44100 Hz, 5 ms are 220.5 frames, cut to 220.
    program->rampframes = std::max(1L, (long)(rate * rampms / 1000));
    program->emergeframes = (long)(rate * 0.3);
    program->fades = !coming.empty() || !going.empty();
    program->faded = !program->fades;
    Builder builder(*program);
    Sorter sorter(all);
    const auto place = [&](const Placed& each, bool there) {
        // The first entry for a sound wins. Present ones are placed first, so a sound that is also
        // in the old list keeps its node and with it its meters.
        if (!builder.live.try_emplace(each.sound.get(), each.bus, there ? each.node : nullptr)
                 .second)
            return;
        // Steps have only bare pointers to state; this share lets the sound outlast its object.
        program->sounds.push_back(each.sound);
        sorter.add(each.sound.get());
    };
    for (const Placed& each : now)
        place(each, true);
    // A removed object goes on computing while its cords fade out, else they would have nothing to
    // fade. Those without such a cord are dropped at once.
    if (!going.empty())
        for (const Placed& each : placed) // those whose boxes are gone
            if (std::any_of(going.begin(), going.end(), [&](const Cord& c) {
                    return c.from == each.sound.get() || c.to == each.sound.get();
                }))
                place(each, false);
    builder.build(open, sorter.sorted, steady, coming, going);
    // At least two channels, even for a patcher without outputs.
    for (Program::Group& group : program->groups) {
        if (group.mix.size() < 2)
            group.mix.resize(2);
        group.bus->channels = (int)group.mix.size();
    }

    // Replaced only now, since the old lists were needed for the differences and for the sounds of
    // removed objects. `cords` already leaves out those that fade, so the next call compares with
    // what sounds afterwards.
    placed = std::move(now);
    cords = std::move(wanted);
    probed = std::move(meters);
    buses = std::move(open);
    lastrate = rate;
    fading = program->fades;
    return program;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

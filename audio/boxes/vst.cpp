// vst~: an audio plug-in, named in its argument. Signals go in and come out on the left; the other
// outlets tell parameters that were changed in the plug-in, and its MIDI.
#include "../engine/answers.h"
#include "../engine/engine.h"
#include "../engine/hosttime.h"
#include "../engine/patcherbus.h"
#include "../engine/pluginscan.h"
#include "../engine/pulse.h"
#include "classes.h"
#include "leftbehind.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/audioplugin.h"
#include "zub/class.h"
#include "zub/clock.h"
#include "zub/connection.h"
#include "zub/dictionary.h"
#include "zub/dictionary_files.h"
#include "zub/evaluate.h"
#include "zub/eventcontext.h"
#include "zub/filedialog.h"
#include "zub/fileusage.h"
#include "zub/inlet.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/jpatchline.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/objectfiles.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/qelem.h"
#include "zub/snapshot.h"
#include "zub/sysmem.h"
#include "zub/systhread.h"
#include "zub/typedmess.h"
#include "zub/zubstring.h"

#include <algorithm>
#include <bitset>
#include <cmath>
#include <cstdlib>
#include <filesystem>
#include <mutex>
#include <set>
#include <string>
#include <utility>
#include <vector>

namespace {

constexpr long queue_size = 1024;

using Event = std::array<uint8_t, 4>; // up to three bytes of MIDI

// MIDI on its way to a plug-in. While that is switched off, notes pass unheard; but the ends of
// those that it still holds wait for it, and so does what changes the sound of the next ones.
class Incoming {
public:
    ~Incoming() {
        if (queue)
            lockfreequeue_free(queue);
    }
    void send(const Event& event, bool on);
    void letGo(bool on); // all that is held down
    void goOn();

    lockfreequeue* const queue = lockfreequeue_new(queue_size, sizeof(Event)); // read when it plays
    std::atomic<bool> waits{false};

private:
    void keep(const Event& event);
    void flush();

    std::mutex lock; // guards the members below, and the writing end of the queue
    std::vector<Event> waiting;
    std::bitset<16 * 128> held; // keys of all channels
    std::bitset<16> pedals;
};

constexpr int sustain_pedal = 64;

void Incoming::send(const Event& event, bool on) {
    const int kind = event[0] & 0xf0;
    const bool note = kind == 0x80 || kind == 0x90, begins = kind == 0x90 && event[2];
    const size_t key = (event[0] & 15) * 128 + (event[1] & 127);
    const std::lock_guard hold(lock);
    if (on) {
        flush();
        lockfreequeue_push(queue, event.data());
    } else if (note ? !begins && held[key] : kind >= 0xb0 && kind <= 0xe0) {
        keep(event);
    }
    if (note)
        held[key] = begins && (on || held[key]);
    else if (kind == 0xb0 && event[1] == sustain_pedal)
        pedals[event[0] & 15] = event[2] >= 64;
}

void Incoming::letGo(bool on) {
    std::vector<Event> ends;
    {
        const std::lock_guard hold(lock);
        for (size_t key = 0; key < held.size(); ++key)
            if (held[key])
                ends.push_back({uint8_t(0x80 | key / 128), uint8_t(key % 128), 64});
        for (size_t channel = 0; channel < pedals.size(); ++channel)
            if (pedals[channel])
                ends.push_back({uint8_t(0xb0 | channel), sustain_pedal, 0});
    }
    for (const Event& each : ends)
        send(each, on);
}

// Of a controller only the last value counts, unless the others tell what it means.
void Incoming::keep(const Event& event) {
    const int kind = event[0] & 0xf0, number = event[1];
    const bool part =
        kind == 0xb0 && (number == 6 || number == 38 || (number >= 96 && number < 102));
    if (kind >= 0xb0 && !part)
        std::erase_if(waiting, [&](const Event& each) {
            return each[0] == event[0] && (kind != 0xb0 || each[1] == number);
        });
    if ((long)waiting.size() < queue_size)
        waiting.push_back(event);
    waits = true;
}

void Incoming::flush() {
    for (const Event& each : waiting)
        lockfreequeue_push(queue, each.data());
    waiting.clear();
    waits = false;
}

void Incoming::goOn() {
    const std::lock_guard hold(lock);
    flush();
}

// Belongs to what sounds, and answers the plug-in when the box is long gone.
struct pluginowner {
    object ob;
    object* box;          // the main thread's; null once that has another plug-in, or is gone
    itm_syncrecord* time; // filled for each block that asks
    std::atomic<float>* values;
    std::atomic<bool>* changes; // of each parameter; those who hear of them reset it
    std::atomic<bool> changed;
    std::atomic<long> count; // last, when there is room for them
    long known;              // the main thread's: the parameter whose change isn't told
};

// Of pluginowner::known. Others are parameters, counted from 1.
constexpr long none_known = 0, all_known = -1;

zubclass *s_class, *s_owner_class;

void free_objects(void*, symbol*, long count, atom* atoms) {
    for (long i = 0; i < count; ++i)
        object_free(atom_getobj(atoms + i));
}

// One plug-in, as long as anything of it is heard.
struct Plugin {
    void* wrapper = nullptr;
    symbol* file = nullptr;
    long uniqueid = 0; // in there
    pluginowner* owner = nullptr;
    Incoming midiin;
    lockfreequeue* midiout = nullptr;
    audioplugin_perform64 perform64 = nullptr;
    audioplugin_perform perform = nullptr;
    void* receiver = nullptr; // of both
    int ins = 0, outs = 0, channels = 0;
    std::vector<Vector> doubles; // of the channels beyond what the object has
    std::vector<std::array<float, SIGNAL_FRAMES>> floats;

    Plugin() = default;
    Plugin(const Plugin&) = delete;
    ~Plugin() { // wherever the last one lets go of it
        atom objects[2];
        long count = 0;
        for (void* const each : {wrapper, (void*)owner})
            if (each)
                atom_setobj(objects + count++, each);
        defer(nullptr, (method)free_objects, nullptr, count, objects);
        if (midiout)
            lockfreequeue_free(midiout);
    }
};

struct vst;

// A plug-in that is being looked into first, as it may crash or hang.
struct Awaited {
    symbol* name;
    std::string file; // its name alone, while only the scan may find that
    std::vector<std::pair<method, std::vector<atom>>> told; // to the box meanwhile, for the plug-in
    std::string state;     // for it, while the box still has another one
    bool restored = false; // a snapshot brings it
    bool sought = false;   // by the scan
};

struct vst {
    object ob;
    signalnode* signal;
    std::shared_ptr<Plugin>* plugin;
    std::shared_ptr<Bus>* bus; // of its patcher, once it is known
    outlet *parameters, *midi;
    struct clock* clock;
    std::atomic<bool> told; // the clock is set
    symbol* name;
    symbol* given;     // the name that an argument of the part around stands for; or null
    _string* state;    // waits for the plug-in
    _string* answered; // the last one that was asked for
    Awaited* awaited;  // null: no plug-in is on its way
    _dictionary* left; // by the plug-in that the box had before a name that there isn't; or null
    _snapshotlist* snapshots;
    qelem* differs; // tells them that it isn't as the last one any more
    bool turned;    // by messages, since its patcher began. Main thread
};

Plugin* plugin_of(const vst* x) {
    return x->plugin->get();
}

// --- What plug-ins ask and tell

void tell_soon(vst* x) {
    if (!x->told.exchange(true))
        clock_fdelay(x->clock, 0);
}

void owner_parameterchanged(pluginowner* x, int32_t index, float value) {
    if (index < 0 || index >= x->count)
        return;
    x->values[index].store(value, std::memory_order_relaxed);
    if (systhread_ismainthread() && (x->known == all_known || x->known == index + 1))
        return;
    x->changes[index].store(true, std::memory_order_release);
    x->changed.store(true, std::memory_order_release);
    if (!systhread_ismainthread()) // the pulse sees to it while there is sound
        pulse_wake();
    else if (x->box)
        tell_soon((vst*)x->box);
}

void owner_processorchanged(pluginowner*) {
}

// What snapshots say is another state now. Main thread, which `differs` waits for.
void leave_snapshot(vst* x) {
    snapshotlist_devalidate_snapshot(x->snapshots);
}

void* owner_getbox(pluginowner* x) {
    void* box = nullptr;
    if (x->box)
        object_obex_lookup(x->box, gensym("#B"), &box);
    return box;
}

// Whoever closes the patcher now is asked whether to save it. Plug-ins tell that, too, of what they
// do by themselves: without their window it is nobody's work.
void owner_edited(pluginowner* x) {
    defer(
        x,
        (method) +
            [](pluginowner* self, symbol*, long, atom*) {
                void* editor = nullptr;
                if (self->box)
                    leave_snapshot((vst*)self->box);
                if (self->box)
                    object_method(plugin_of((vst*)self->box)->wrapper, gensym("getcomponent"),
                                  &editor);
                if (void* const box = editor ? owner_getbox(self) : nullptr)
                    object_method(box, gensym("editedbyhand"));
            },
        nullptr, 0, nullptr);
}

void owner_timeupdate(pluginowner* x, itm_syncrecord** record) {
    if (hosttime_read(*x->time, engine().getBlockTime()))
        *record = x->time;
}

void owner_free(pluginowner* x) {
    delete x->time;
    delete[] x->values;
    delete[] x->changes;
}

void forget_changes(Plugin& p) {
    std::fill_n(p.owner->changes, p.owner->count.load(), false);
}

// --- Sound

void run_plugin(void* state, const signal_block* b) {
    Plugin& p = **(std::shared_ptr<Plugin>*)state;
    for (int c = 0; c < 2; ++c)
        for (long i = 0; i < b->frames; ++i) { // what is no number would stay in it for ever
            const double sample = b->in[c][i];
            b->out[c][i] = sample - sample == 0 ? sample : 0;
        }
    if (p.perform64) {
        double* places[most_channels];
        for (int c = 0; c < p.channels; ++c) {
            places[c] = c < 2 ? b->out[c] : p.doubles[c - 2].samples;
            if (c >= 2 || c >= p.ins)
                std::fill_n(places[c], b->frames, 0.0);
        }
        p.perform64(p.receiver, places, p.channels, b->frames, p.midiin.queue, p.midiout);
    } else {
        float* places[most_channels];
        for (int c = 0; c < p.channels; ++c) {
            places[c] = p.floats[c].data();
            if (c < 2 && c < p.ins)
                std::copy_n(b->out[c], b->frames, places[c]);
            else
                std::fill_n(places[c], b->frames, 0.0f);
        }
        p.perform(p.receiver, places, p.channels, b->frames, p.midiin.queue, p.midiout);
        for (int c = 0; c < 2; ++c)
            std::copy_n(places[c], b->frames, b->out[c]);
    }
    if (p.midiin.waits || p.midiout->written != p.midiout->read)
        pulse_wake();
    if (p.outs == 1)
        std::copy_n(b->out[0], b->frames, b->out[1]);
    else if (!p.outs)
        for (int c = 0; c < 2; ++c)
            std::fill_n(b->out[c], b->frames, 0.0);
}

void prepare(Plugin& p) {
    const bool doubles = object_method(p.wrapper, gensym("canperform64"));
    object_method(p.wrapper, gensym("prepare"), (long)engine().getRate(), (long)SIGNAL_FRAMES,
                  (long)doubles);
    p.ins = (int)object_attr_getlong(p.wrapper, gensym("numinputs"));
    p.outs = (int)object_attr_getlong(p.wrapper, gensym("numoutputs"));
    p.channels = std::clamp(std::max(p.ins, p.outs), 2, most_channels);
    p.doubles.resize(p.channels);
    p.floats.resize(p.channels);
    symbol* const message = gensym(doubles ? "perform64" : "perform");
    p.receiver = object_method_direct_getobject(p.wrapper, message);
    const method found = object_method_direct_getmethod(p.wrapper, message);
    p.perform64 = doubles ? (audioplugin_perform64)found : nullptr;
    p.perform = doubles ? nullptr : (audioplugin_perform)found;
}

// --- Loading

struct Found {
    std::string file; // or nothing
    long uniqueid = 0;
};

// By the name that the plug-in gives itself, as the scan wrote it down; or that note itself.
Found find_known(const std::string& name) {
    char pathname[PATH_NAME_SIZE] = "", file[PATH_NAME_SIZE] = "";
    constexpr const char* prefix = "Vx9_VST3:/";
    const std::string note =
        name.starts_with(prefix) || name.ends_with(".vst3info") ? name : prefix + name;
    t_pathid folder = 0;
    _dictionary* record = nullptr;
    if (path_nameconform(note.c_str(), pathname, PATH_STYLE_SLASH, PATH_TYPE_ABSOLUTE) ||
        path_frompathname(pathname, &folder, file) || dictionary_read(file, folder, &record) ||
        !record)
        return {};
    Found found;
    const char* place = nullptr;
    if (!dictionary_getstring(record, gensym("path"), &place) && place)
        found.file = place;
    dictionary_getlong(record, gensym("uniqueid"), &found.uniqueid);
    object_free(record);
    std::error_code code;
    return std::filesystem::exists(found.file, code) ? found : Found();
}

// A path, or a name with or without its suffix. The patcher's project may have brought it.
Found find_plugin(vst* x, const symbol* name) {
    namespace fs = std::filesystem;
    std::error_code code;
    const fs::path given(name->name);
    const bool placed = given.is_absolute() && given.extension() != ".vst3info";
    if (placed && fs::exists(given, code))
        return {given.string()};
    fs::path file = placed ? given.filename() : given; // it may have come along to another machine
    if (file.extension() != ".vst3")
        file += ".vst3";
    std::vector<fs::path> folders;
    if (const char* const home = getenv("HOME"))
        folders.push_back(fs::path(home) / ".vst3");
    folders.insert(folders.end(), {"/usr/lib/vst3", "/usr/local/lib/vst3"});
    for (const fs::path& folder : folders) {
        if (fs::exists(folder / file, code))
            return {(folder / file).string()};
        for (fs::recursive_directory_iterator each(folder, code), end; !code && each != end;
             each.increment(code)) {
            if (each->path().filename() == file)
                return {each->path().string()};
            if (each->path().extension() == ".vst3")
                each.disable_recursion_pending();
        }
    }
    if (Found known = find_known(name->name); !known.file.empty())
        return known;
    char found[PATH_NAME_SIZE] = "", system[PATH_NAME_SIZE] = "";
    snprintf(found, sizeof found, "%s", file.c_str());
    t_pathid path = 0;
    uint32_t type = 0;
    if (locatefile_forobject(x, found, &path, &type, nullptr, 0) ||
        path_toabsolutesystempath(path, found, system))
        return {};
    return {system};
}

std::shared_ptr<Plugin> load_plugin(vst* x, symbol* name, const Found& found) {
    const auto& [file, uniqueid] = found;
    if (file.empty()) {
        object_error(x, "can't find the plug-in \"%s\"", name->name);
        return nullptr;
    }
    auto made = std::make_shared<Plugin>();
    made->owner = (pluginowner*)object_alloc(s_owner_class);
    made->midiout = lockfreequeue_new(queue_size, sizeof(Event));
    if (!made->owner || !made->midiin.queue || !made->midiout)
        return nullptr;
    made->owner->time = new itm_syncrecord{};
    made->file = gensym(file.c_str());
    made->uniqueid = uniqueid;
    const std::string title = std::filesystem::path(file).filename().string();
    made->wrapper = object_new(gensym("nobox"), gensym("jpluginwrapper"), gensym("VST3"),
                               title.c_str(), 0L, made->owner, file.c_str(), uniqueid);
    if (!made->wrapper) // which has told why
        return nullptr;
    prepare(*made); // which may bring more parameters
    const long count = object_attr_getlong(made->wrapper, gensym("parametercount"));
    made->owner->values = new std::atomic<float>[std::max(count, 1L)]();
    made->owner->changes = new std::atomic<bool>[std::max(count, 1L)]();
    made->owner->count = count;
    if (std::max(made->ins, made->outs) > most_channels) {
        object_error(x, "\"%s\" has more than %d channels", name->name, most_channels);
        return nullptr;
    }
    return made;
}

void run(vst* x) {
    signal_run(x->signal, run_plugin, new std::shared_ptr<Plugin>(*x->plugin),
               [](void* state) { delete (std::shared_ptr<Plugin>*)state; });
}

void set_state(vst* x) {
    Plugin* const p = plugin_of(x);
    if (!p || !x->state || !*string_getptr(x->state)) // nobody has set it
        return;
    p->owner->known = all_known;
    object_method(p->wrapper, gensym("setpresetblobbase64"), 1L, string_getptr(x->state));
    p->owner->known = none_known;
    p->owner->changed = false; // a patcher that opens tells nobody how it was
    forget_changes(*p);
    object_free(x->state);
    x->state = nullptr;
}

void set_waiting(vst* x, const char* text) {
    _string* const state = string_new(text);
    object_free(x->state);
    x->state = state;
}

void take_state(vst* x, const char* text) {
    if (x->awaited && plugin_of(x)) { // which is as it was until the next one comes
        x->awaited->state = text;
        return;
    }
    set_waiting(x, text);
    set_state(x);
}

std::mutex s_replacing; // guards the shared pointers of vst~, which the main thread changes

std::shared_ptr<Plugin> current(const vst* x) {
    const std::lock_guard hold(s_replacing);
    return *x->plugin;
}

bool is_on(const vst* x) {
    const std::lock_guard hold(s_replacing);
    return *x->bus && (*x->bus)->on;
}

// Main thread. An object doesn't know its patcher before it is finished.
void find_bus(vst* x) {
    if (*x->bus)
        return;
    std::shared_ptr<Bus> found = patcherbus_of(x);
    const std::lock_guard hold(s_replacing);
    x->bus->swap(found);
}

// Before it gets another plug-in or goes.
void let_go(vst* x) {
    pulse_remove(x);
    if (Plugin* const p = plugin_of(x)) {
        p->owner->box = nullptr;
        object_method(p->wrapper, gensym("closeeditor")); // while the rest may still be heard
    }
}

void set_plugin(vst* x, std::shared_ptr<Plugin> next) {
    let_go(x);
    {
        const std::lock_guard hold(s_replacing);
        x->plugin->swap(next);
    }
    x->told = false;
    run(x);
    pulse_add(x, [](void* object) {
        auto* const self = (vst*)object;
        Plugin* const p = plugin_of(self);
        if (p->midiin.waits && is_on(self))
            p->midiin.goOn();
        if (p->owner->changed || p->midiout->written != p->midiout->read)
            tell_soon(self);
    });
}

// It sounds as if it weren't there: its box shows it.
long vst_lacksfile(vst* x) {
    return x->name && !plugin_of(x) && !x->awaited;
}

void redraw_box(vst* x) {
    void* box = nullptr;
    object_obex_lookup(x, gensym("#B"), &box);
    if (box)
        jbox_redraw((_jbox*)box);
}

void plug(vst* x, symbol* name, const Found& found, bool leaves) {
    std::shared_ptr<Plugin> next = load_plugin(x, name, found);
    if (!next && plugin_of(x)) {
        object_free(std::exchange(x->state, nullptr)); // which was for the new one
        return;
    }
    x->name = name; // also one that this machine lacks: the file keeps it
    redraw_box(x);
    if (!next)
        return;
    set_plugin(x, std::move(next));
    set_state(x);
    plugin_of(x)->owner->box = &x->ob; // from now on the user's edits count
    if (leaves)
        leave_snapshot(x);
}

std::vector<vst*> s_awaiting; // main thread's

void await_no_more(vst* x) {
    std::erase(s_awaiting, x);
    delete std::exchange(x->awaited, nullptr);
}

// Somebody wants the one that is there after all.
void keep_plugin(vst* x) {
    if (plugin_of(x))
        await_no_more(x);
}

// Any of them may free others.
void plug_awaited() {
    for (;;) {
        const auto ready = std::find_if(s_awaiting.begin(), s_awaiting.end(), [](const vst* each) {
            const Awaited& a = *each->awaited;
            return a.sought ? !pluginscan_runs() || !find_known(a.file).file.empty()
                            : !pluginscan_isat(a.file);
        });
        if (ready == s_awaiting.end())
            return;
        vst* const x = *ready;
        s_awaiting.erase(ready);
        const std::unique_ptr<Awaited> now(std::exchange(x->awaited, nullptr));
        if (!now->state.empty())
            set_waiting(x, now->state.c_str());
        for (const auto& [function, atoms] : now->told)
            defer_low(x, function, nullptr, (long)atoms.size(), atoms.data());
        // One that was the first here is as snapshots that were taken meanwhile say.
        plug(x, now->name, find_plugin(x, now->name), plugin_of(x) && !now->restored);
    }
}

void vst_doplug(vst* x, symbol*, long count, atom* atoms) {
    symbol* const name = count ? atom_getsym(atoms) : gensym("");
    if (!*name->name) {
        object_error(x, "plug: which one?");
        return;
    }
    await_no_more(x);
    const Found found = find_plugin(x, name);
    if (!found.file.empty() && !pluginscan_isat(found.file) &&
        !audioplugin_isknown(found.file.c_str(), found.uniqueid))
        pluginscan_begin(found.file);
    const bool sought = found.file.empty() && pluginscan_runs();
    if (!sought && (found.file.empty() || !pluginscan_isat(found.file))) {
        plug(x, name, found, true);
        return;
    }
    x->awaited = new Awaited{name, sought ? name->name : found.file, {}};
    x->awaited->sought = sought;
    s_awaiting.push_back(x);
    if (!plugin_of(x))
        x->name = name;
    redraw_box(x);
    leave_snapshot(x);
}

// --- Messages

void vst_plug(vst* x, symbol*, long count, atom* atoms) {
    defer(x, (method)vst_doplug, nullptr, count, atoms);
}

// What the plug-in has told since.
void vst_tick(vst* x) {
    x->told = false;
    const std::shared_ptr<Plugin> p = current(x);
    if (!p)
        return;
    outlet_send sends;
    outlet_sends_begin(&sends, x->midi);
    uint8_t event[4];
    while (sends.from && !lockfreequeue_pop(p->midiout, event)) {
        atom bytes[3];
        const long length = (event[0] & 0xe0) == 0xc0 ? 2 : 3;
        for (long i = 0; i < length; ++i)
            atom_setlong(bytes + i, event[i]);
        outlet_anything(sends.from, gensym("midievent"), (short)length, bytes);
    }
    if (sends.from && p->owner->changed.exchange(false)) {
        qelem_set(x->differs);
        for (long i = 0; i < p->owner->count && sends.from; ++i)
            if (p->owner->changes[i].exchange(false)) {
                atom pair[2];
                atom_setlong(pair, i);
                atom_setfloat(pair + 1, p->owner->values[i]);
                outlet_list(x->parameters, nullptr, 2, pair);
            }
    }
    outlet_sends_end(&sends);
}

template <void (*act)(vst*, Plugin&, long, atom*)> void on_main(vst* x, symbol*, long n, atom* a) {
    defer(
        x,
        (method) +
            [](vst* self, symbol*, long count, atom* atoms) {
                if (self->awaited) // also when there is another one: the last "plug" counts
                    self->awaited->told.emplace_back((method)on_main<act>,
                                                     std::vector<atom>(atoms, atoms + count));
                else if (const std::shared_ptr<Plugin> p = *self->plugin)
                    act(self, *p, count, atoms);
                else
                    object_error(self, "there is no plug-in yet");
            },
        nullptr, n, a);
}

void open_editor(vst*, Plugin& p, long, atom*) {
    object_method(p.wrapper, gensym("openeditor"), 0L, 0L, 0L); // stays where it is, if it is open
}

void vst_dblclick(vst* x) {
    on_main<open_editor>(x, nullptr, 0, nullptr);
}

void close_editor(vst*, Plugin& p, long, atom*) {
    object_method(p.wrapper, gensym("closeeditor"));
}

// By a message, which nobody is asked about: it comes back after a crash all the same.
void tell_change(vst* x) {
    x->turned |= !eventcontext_isloading();
    leave_snapshot(x);
    void* box = nullptr;
    object_obex_lookup(x, gensym("#B"), &box);
    if (box)
        object_method(box, gensym("valuechanged"));
}

void set_parameter(vst* x, Plugin& p, long count, atom* atoms) {
    const long index = count ? atom_getlong(atoms) : -1;
    if (count < 2 || index < 0 || index >= p.owner->count) {
        object_error(x, "there is no parameter %ld", index);
        return;
    }
    const double value = atom_getfloat(atoms + 1);
    if (std::isnan(value)) { // the plug-in might never sound again
        object_error(x, "parameter %ld: that is no number", index);
        return;
    }
    symbol* const message = gensym("setparameter");
    p.owner->known = index + 1; // whoever sent it knows: a slider may hang on both ends
    ((audioplugin_setparameter)object_method_direct_getmethod(p.wrapper, message))(
        object_method_direct_getobject(p.wrapper, message), index, std::clamp(value, 0., 1.));
    p.owner->known = none_known;
    p.owner->changes[index] = false; // some tell it on a thread of their own
    tell_change(x);
}

void set_program(vst* x, Plugin& p, long, atom* atoms) {
    object_method(p.wrapper, gensym("setprogram"), (long)atom_getlong(atoms));
    tell_change(x);
}

// Before it is asked for its state: with the sound off it hasn't heard of what was set since.
void tell_parameters(const vst* x, const Plugin& p) {
    const method flush =
        *x->bus && (*x->bus)->sounds ? nullptr : zgetfn(p.wrapper, gensym("flush"));
    if (flush)
        flush(p.wrapper);
}

// Of files: a program's, and a bank's where there are any.
struct PresetTypes {
    explicit PresetTypes(const Plugin& p) {
        object_method(p.wrapper, gensym("presetfiletypes"), all, suffixes, &count);
    }
    uint32_t all[2] = {};
    symbol* suffixes[2] = {};
    int16_t count = 0;
};

void read_preset(vst* x, Plugin& p, long count, atom* atoms) {
    char name[PATH_NAME_SIZE] = "";
    t_pathid path = 0;
    uint32_t type = 0;
    const PresetTypes types(p);
    if (count)
        snprintf(name, sizeof name, "%s", atom_getsym(atoms)->name);
    eventcontext_watch(x);
    const bool cancelled = !count && open_dialog(name, &path, &type, nullptr, 0);
    if (!eventcontext_unwatch() || cancelled)
        return;
    // As it was written: the suffix can be left out.
    if (count && locatefile_forobject(x, name, &path, &type, types.all, types.count) &&
        locatefile_forobject(x, name, &path, &type, nullptr, 0)) {
        object_error(x, "can't find \"%s\"", name);
        return;
    }
    p.owner->known = all_known; // thousands may come at once, as with a state
    object_method(p.wrapper, gensym("loadpresetfile"), name, (long)path, 0L);
    p.owner->known = none_known;
    forget_changes(p);
    tell_change(x);
}

// Of a new file. It gets its suffix if need be, so the project may have it already. Plug-ins that
// keep their presets themselves are told the mere name.
void find_place(vst* x, const Plugin& p, const std::string& given, char* name, t_pathid* path) {
    const PresetTypes types(p);
    std::string suffix = types.count ? std::string(".") + types.suffixes[0]->name : "";
    if (given.ends_with(suffix))
        suffix = "";
    newfile_forobject(x, (given + suffix).c_str(), name, path);
    if (std::string_view(name).ends_with(suffix))
        name[strlen(name) - suffix.size()] = 0;
}

void write_preset(vst* x, Plugin& p, long count, atom* atoms) {
    char name[PATH_NAME_SIZE] = "";
    t_pathid path = 0;
    uint32_t type = 0;
    if (count)
        find_place(x, p, atom_getsym(atoms)->name, name, &path);
    eventcontext_watch(x);
    const bool cancelled =
        !count && saveasdialog_extended(name, &path, &type, PresetTypes(p).all, 1);
    if (!eventcontext_unwatch() || cancelled)
        return;
    tell_parameters(x, p);
    if (!object_method(p.wrapper, gensym("savepresetfile"), name, (long)path, 0L))
        return;
    object_error(x, "can't write \"%s\"", name);
    if (!count)
        objectfiles_tellunsaved(x, name);
}

void vst_int(vst* x, long program) {
    atom a{};
    atom_setlong(&a, program);
    on_main<set_program>(x, nullptr, 1, &a);
}

// At once: notes can't wait for the main thread.
void vst_midievent(vst* x, symbol*, long count, atom* atoms) {
    const std::shared_ptr<Plugin> p = current(x);
    if (!p || count < 1 || count > 3)
        return;
    Event event{};
    for (long i = 0; i < count; ++i)
        event[i] = (uint8_t)atom_getlong(atoms + i);
    if (systhread_ismainthread())
        find_bus(x);
    p->midiin.send(event, is_on(x));
}

// --- Notes end with the last cord that could end them

bool sends_messages(const outlet* x, std::set<const outlet*>& seen) {
    if (!x || !seen.insert(x).second) // a subpatcher may be patched into itself
        return false;
    if (!x->chained) // else a port of a subpatcher
        return x->type != gensym("signal");
    for (const dll* c = x->chained->back_connections; c; c = c->next)
        if (sends_messages((const outlet*)c->function, seen))
            return true;
    return false;
}

void end_notes(vst* x, symbol*, long, atom*) {
    void* box = nullptr;
    object_obex_lookup(x, gensym("#B"), &box);
    std::set<const outlet*> seen;
    void* line = box ? jpatcher_get_firstline(jbox_get_patcher((_jbox*)box)) : nullptr;
    for (; line; line = jpatchline_get_nextline(line))
        if (jpatchline_get_box2(line) == box && !jpatchline_get_inletnum(line) &&
            jpatchline_get_box1(line) &&
            sends_messages(
                jbox_getoutlet(jpatchline_get_box1(line), jpatchline_get_outletnum(line)), seen))
            return;
    if (Plugin* const p = plugin_of(x))
        p->midiin.letGo(is_on(x));
}

// Edits may cut a cord and make it anew: it counts what there is afterwards.
void vst_outerlinecut(vst* x, void*, const void* port) {
    if (port == x)
        defer_low(x, (method)end_notes, nullptr, 0, nullptr);
}

void vst_patchlineupdate(vst* x, void* line, long type, void*, long, const void* destination,
                         long inlet) {
    constexpr long disconnected = 0;
    if (type == disconnected && destination == x && !inlet)
        vst_outerlinecut(x, line, x);
}

void vst_dsp64(vst* x, long) { // nothing plays when the rate changes
    find_bus(x);
    if (Plugin* const p = plugin_of(x))
        prepare(*p);
}

// --- What is saved

long get_name(vst* x, void*, long* count, atom** atoms) {
    return give_atoms(count, atoms, {to_atom(x->name)});
}

long set_name(vst* x, void*, long count, atom* atoms) {
    if (count && *atom_getsym(atoms)->name && !ispound(atoms)) // as parts have them as documents
        defer(x, atom_getsym(atoms) == x->name ? (method)keep_plugin : (method)vst_doplug, nullptr,
              count, atoms);
    return KERR_NONE;
}

std::string state_of(const vst* x, const Plugin& p) {
    tell_parameters(x, p);
    uint64_t length = 0;
    char* text = nullptr;
    object_method(p.wrapper, gensym("getpresetblobbase64"), 1L, &length, &text);
    const std::string state = text ? text : "";
    sysmem_freeptr(text);
    return state;
}

// A text that stays with the object.
long get_state(vst* x, void*, long* count, atom** atoms) {
    if (const Plugin* const p = plugin_of(x)) {
        object_free(x->answered);
        x->answered = string_new(state_of(x, *p).c_str());
    } else if (!x->state) {
        x->state = string_new("");
    }
    atom a{};
    atom_setobj(&a, plugin_of(x) ? x->answered : x->state);
    return give_atoms(count, atoms, {a});
}

void do_savestate(vst* x, symbol*, long count, atom* atoms) {
    const char* text = nullptr;
    if (count && atoms->type == ATYPE_SYM)
        text = atom_getsym(atoms)->name;
    else if (count && atoms->type == ATYPE_OBJ &&
             object_classname_compare(atom_getobj(atoms), gensym("string")))
        text = string_getptr((_string*)atom_getobj(atoms));
    if (text && *text)
        take_state(x, text);
}

long save_state(vst* x, void*, long count, atom* atoms) {
    defer(x, (method)do_savestate, nullptr, count, atoms);
    return KERR_NONE;
}

// --- Snapshots: which plug-in it is, and its state

symbol* vst_snapshotname(vst* x) {
    return x->name ? gensym(std::filesystem::path(x->name->name).stem().c_str())
                   : object_classname(x);
}

// Also one that is on its way, or missing on this machine: its settings wait for it.
long vst_cansnapshot(vst* x) {
    return plugin_of(x) || (x->name && x->state && *string_getptr(x->state));
}

void vst_getsearchdata(vst* x, symbol**, symbol** origin, symbol** type, symbol**) {
    *origin = vst_snapshotname(x);
    *type = gensym("plugin");
}

long vst_createsnapshotpayload(vst* x, symbol** type, symbol** subtype, symbol** origin,
                               _dictionary** payload) {
    const Plugin* const p = plugin_of(x);
    *payload = vst_cansnapshot(x) ? dictionary_new() : nullptr;
    if (!*payload)
        return KERR_GENERIC;
    vst_getsearchdata(x, nullptr, origin, type, nullptr);
    *subtype = gensym("VST3");
    dictionary_appendsym(*payload, gensym("plugin"), x->name);
    dictionary_appendstring(*payload, gensym("state"),
                            p ? state_of(x, *p).c_str() : string_getptr(x->state));
    return KERR_NONE;
}

void vst_applysnapshotpayload(vst* x, _dictionary* payload) {
    symbol* name = nullptr;
    const char* state = nullptr;
    if (dictionary_getsym(payload, gensym("plugin"), &name) ||
        dictionary_getstring(payload, gensym("state"), &state))
        return;
    const Plugin* const p = plugin_of(x);
    const bool same = p && (name == x->name || find_plugin(x, name).file == p->file->name);
    if (same) {
        keep_plugin(x);
    } else {
        atom a{};
        atom_setsym(&a, name);
        vst_doplug(x, nullptr, 1, &a);
        if (x->awaited)
            x->awaited->restored = true;
    }
    if (same || x->awaited || x->name == name) // else it has told why
        take_state(x, state);
    tell_change(x);
}

// --- In the next box

const char* const progress_keys[] = {"editor", "file", "uniqueid", "settings"};

// The name may have been mistyped: what there was waits for the next one.
void keep_left(vst* x, _dictionary* progress) {
    if (plugin_of(x) || x->awaited || !dictionary_hasentry(progress, gensym("settings")))
        return;
    object_free(x->left);
    x->left = dictionary_clone(progress);
}

void vst_appendprogress(vst* x, _dictionary* d) {
    const Plugin* const p = plugin_of(x);
    void* editor = nullptr;
    if (p)
        object_method(p->wrapper, gensym("getcomponent"), &editor);
    long count = 0;
    atom* place = nullptr;
    if (editor && !object_attr_getvalueof(p->wrapper, gensym("windowrect"), &count, &place))
        dictionary_appendatoms(d, gensym("editor"), count, place);
    sysmem_freeptr(place);
    if (!p && x->awaited && x->state) {
        dictionary_appendsym(d, gensym("file"), gensym(x->awaited->file.c_str()));
        dictionary_appendlong(d, gensym("uniqueid"), 0);
        dictionary_appendstring(d, gensym("settings"), string_getptr(x->state));
    }
    if (!p && !x->awaited && x->left) {
        symbol* keys[std::size(progress_keys) + 1] = {};
        std::ranges::transform(progress_keys, keys, gensym);
        dictionary_copyentries(x->left, d, keys);
    }
    if (!p)
        return;
    dictionary_appendsym(d, gensym("file"), p->file);
    dictionary_appendlong(d, gensym("uniqueid"), p->uniqueid);
    dictionary_appendstring(d, gensym("settings"), state_of(x, *p).c_str());
}

// What messages have turned outlasts a newer file of the part around it.
void vst_appendtold(vst* x, _dictionary* d) {
    const Plugin* const p = plugin_of(x);
    if (!p || !x->turned)
        return;
    dictionary_appendsym(d, gensym("file"), p->file);
    dictionary_appendstring(d, gensym("settings"), state_of(x, *p).c_str());
}

void vst_taketold(vst* x, _dictionary* d) {
    const Plugin* const p = plugin_of(x);
    symbol* file = nullptr;
    const char* settings = nullptr;
    if (!p || dictionary_getsym(d, gensym("file"), &file) || file != p->file ||
        dictionary_getstring(d, gensym("settings"), &settings))
        return;
    take_state(x, settings);
    x->turned = true;
}

void vst_takeprogress(vst* x, _dictionary* d) {
    const Plugin* const p = plugin_of(x);
    long count = 0;
    atom* place = nullptr;
    keep_left(x, d);
    if (p && !dictionary_getatoms(d, gensym("editor"), &count, &place) && count > 1)
        object_method(p->wrapper, gensym("openeditor"), 0L, (long)atom_getlong(place),
                      (long)atom_getlong(place + 1));
}

// Another text that names the same plug-in leaves it as it was set.
void go_on(vst* x) {
    const Plugin* const p = plugin_of(x);
    const symbol* const now = p ? p->file : x->awaited ? gensym(x->awaited->file.c_str()) : nullptr;
    _dictionary* const before = progress_left("vst~");
    if (before)
        keep_left(x, before);
    symbol* file = nullptr;
    long uniqueid = 0;
    const char* settings = nullptr;
    if (!now || !before || dictionary_getsym(before, gensym("file"), &file) || file != now ||
        dictionary_getlong(before, gensym("uniqueid"), &uniqueid) ||
        (uniqueid && p && p->uniqueid && uniqueid != p->uniqueid) ||
        dictionary_getstring(before, gensym("settings"), &settings))
        return;
    take_state(x, settings);
    vst_takeprogress(x, before);
}

// ---

void vst_assist(vst*, void*, long kind, long index, char* text) {
    const char* const inlets[] = {"Left Channel (signal), Messages", "Right Channel (signal)"};
    const char* const outlets[] = {"Left Channel (signal)", "Right Channel (signal)",
                                   "Changed Parameters (list)", "MIDI"};
    give_assistance(text,
                    kind == ASSIST_INLET ? inlets[index != 0] : outlets[std::clamp(index, 0L, 3L)]);
}

constexpr const char* by_argument = "plugin_by_argument"; // beside what is saved of it

void vst_appendtodictionary(vst* x, _dictionary* d) {
    snapshotlist_appendtodictionary(x->snapshots, d);
    if (x->given && x->given == x->name)
        dictionary_appendlong(d, gensym(by_argument), 1);
}

void vst_fileusage(vst* x, void* collector) {
    snapshotlist_fileusage(x->snapshots, collector);
    const Found plugin = x->name ? find_plugin(x, x->name) : Found();
    char pathname[PATH_NAME_SIZE], name[FILE_NAME_SIZE] = "";
    t_pathid path = 0, folder = 0;
    if (plugin.file.empty() || path_fromabsolutesystempath(plugin.file.c_str(), pathname) ||
        path_frompathname(pathname, &path, name))
        return;
    if (*name)
        folder = path;
    else if (path_getname(path, name, &folder)) // most are folders
        return;
    fileusage_addfile(collector, 0, name, folder);
}

_dictionary* saved_settings() {
    auto* const d = (_dictionary*)gensym("#D")->thing;
    void* settings = nullptr;
    return d && !dictionary_getdictionary(d, gensym("saved_object_attributes"), &settings)
               ? (_dictionary*)settings
               : nullptr;
}

// The one that its file names, whatever the text of the box says. When this machine lacks it, no
// other takes its place: the next save would forget it. A placeholder stands for the text's.
symbol* saved_plugin() {
    long count = 0;
    atom* atoms = nullptr;
    if (_dictionary* const settings = saved_settings())
        dictionary_getatoms(settings, gensym("plugin"), &count, &atoms);
    return count && *atom_getsym(atoms)->name && !ispound(atoms) ? atom_getsym(atoms) : nullptr;
}

// Whether arguments of the part around it stand in the text of its box.
bool has_placeholders(const atom& plugin) {
    void* const box = gensym("#B")->thing;
    return ispound(&plugin) || (box && object_attr_get(box, gensym("frozen_text")) &&
                                object_attr_getobj(box, gensym("frozen_text")));
}

// The file of a part has the plug-in, and its settings, of the copy in which it was saved. One that
// was given another begins with that.
void forget_others(vst* x, const atom& plugin) {
    auto* const d = (_dictionary*)gensym("#D")->thing;
    const symbol *const saved = saved_plugin(), *const given = atom_getsym(&plugin);
    if (!saved || saved == given || ispound(&plugin) ||
        !dictionary_hasentry(d, gensym(by_argument)))
        return;
    const Found one = find_plugin(x, saved), other = find_plugin(x, given);
    if (!one.file.empty() && one.file == other.file && one.uniqueid == other.uniqueid)
        return;
    for (const char* const each : {"plugin", "state"})
        dictionary_deleteentry(saved_settings(), gensym(each));
}

void* vst_new(symbol*, long argc, atom* argv) {
    auto* const x = (vst*)object_alloc(s_class);
    if (!x)
        return nullptr;
    x->plugin = new std::shared_ptr<Plugin>;
    x->bus = new std::shared_ptr<Bus>;
    x->midi = outlet_new(x, nullptr);
    x->parameters = listout(x);
    x->signal = signal_new(x, 2, 2);
    x->differs = qelem_new(x, (method)leave_snapshot);
    x->clock = clock_new(x, (method)vst_tick);
    const bool named = attr_args_offset((short)argc, argv) > 0;
    if (named)
        forget_others(x, *argv);
    symbol* const saved = saved_plugin();
    if (saved) {
        atom a{};
        atom_setsym(&a, saved);
        vst_doplug(x, nullptr, 1, &a);
    } else if (named) {
        vst_doplug(x, nullptr, 1, argv);
    }
    auto* const d = (_dictionary*)gensym("#D")->thing;
    if (named && has_placeholders(*argv) && (!saved || dictionary_hasentry(d, gensym(by_argument))))
        x->given = saved ? saved : atom_getsym(argv);
    go_on(x);
    symbol* types[] = {gensym("plugin"), gensym("list")};
    x->snapshots = snapshotlist_setup(x, nullptr, nullptr, 2, types, saved_before("vst~"), 0);
    object_attr_addattr_parse(x, "snapshotvalid", "save", gensym("long"), 0, "1");
    attr_args_process(x, (short)argc, argv);
    return x;
}

void vst_free(vst* x) {
    let_go(x);
    await_no_more(x);
    freeobject(x->clock);
    qelem_free(x->differs); // which its function sets, on another thread
    signal_free(x->signal);
    delete x->plugin;
    delete x->bus;
    for (_string* const each : {x->state, x->answered})
        object_free(each);
    object_free(x->left);
}

} // namespace

void vst_initclass() {
    pluginscan_settold(plug_awaited);
    zubclass* c = class_new("audiopluginowner", nullptr, (method)owner_free, sizeof(pluginowner),
                            nullptr, ATYPE_CANT, 0);
    class_addmethod(c, (method)owner_parameterchanged, "parameterchanged", ATYPE_CANT, 0);
    class_addmethod(c, (method)owner_processorchanged, "processorchanged", ATYPE_CANT, 0);
    class_addmethod(c, (method)owner_timeupdate, "timeupdate", ATYPE_CANT, 0);
    class_addmethod(c, (method)owner_edited, "edited", ATYPE_CANT, 0);
    class_addmethod(c, (method)owner_getbox, "getbox", ATYPE_CANT, 0);
    class_register(gensym("nobox"), s_owner_class = c);

    c = class_new("vst~", (method)vst_new, (method)vst_free, sizeof(vst), nullptr, ATYPE_GIMME, 0);
    class_addmethod(c, (method)vst_plug, "plug", ATYPE_GIMME, 0);
    class_addmethod(c, (method)on_main<open_editor>, "open", ATYPE_GIMME, 0);
    class_addmethod(c, (method)on_main<close_editor>, "close", ATYPE_GIMME, 0);
    class_addmethod(c, (method)on_main<set_parameter>, "list", ATYPE_GIMME, 0);
    class_addmethod(c, (method)on_main<read_preset>, "read", ATYPE_GIMME, 0);
    class_addmethod(c, (method)on_main<write_preset>, "write", ATYPE_GIMME, 0);
    class_addmethod(c, (method)vst_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)vst_midievent, "midievent", ATYPE_GIMME, 0);
    class_addmethod(c, (method)vst_outerlinecut, "outerlinecut", ATYPE_CANT, 0);
    class_addmethod(c, (method)vst_patchlineupdate, "patchlineupdate", ATYPE_CANT, 0);
    class_addmethod(c, (method)vst_dsp64, "dsp64", ATYPE_CANT, 0);
    class_addmethod(c, (method)vst_dblclick, "dblclick", ATYPE_CANT, 0);
    class_addmethod(c, (method)vst_assist, "assist", ATYPE_CANT, 0);
    class_addmethod(c, (method)vst_lacksfile, "lacksfile", ATYPE_CANT, 0);
    class_addmethod(c, (method)vst_fileusage, "fileusage", ATYPE_CANT, 0);
    class_addmethod(c, (method)vst_appendtodictionary, "appendtodictionary", ATYPE_CANT, 0);
    class_addmethod(c, (method)vst_snapshotname, "snapshotname", ATYPE_CANT, 0);
    class_addmethod(c, (method)vst_cansnapshot, "cansnapshot", ATYPE_CANT, 0);
    class_addmethod(c, (method)vst_getsearchdata, "getsearchdata", ATYPE_CANT, 0);
    class_addmethod(c, (method)vst_createsnapshotpayload, "createsnapshotpayload", ATYPE_CANT, 0);
    class_addmethod(c, (method)vst_applysnapshotpayload, "applysnapshotpayload", ATYPE_CANT, 0);
    class_addmethod(c, (method)vst_appendprogress, "appendprogress", ATYPE_CANT, 0);
    class_addmethod(c, (method)vst_takeprogress, "takeprogress", ATYPE_CANT, 0);
    class_addmethod(c, (method)vst_appendtold, "appendtold", ATYPE_CANT, 0);
    class_addmethod(c, (method)vst_taketold, "taketold", ATYPE_CANT, 0);
    const struct {
        const char *name, *type;
        method get, set;
    } attributes[] = {
        {"plugin", "symbol", (method)get_name, (method)set_name},
        {"state", "atom", (method)get_state, (method)save_state},
    };
    for (const auto& each : attributes) {
        class_addattr(c, attribute_new(each.name, gensym(each.type), 0, each.get, each.set));
        class_attr_addattr_parse(c, each.name, "save", gensym("long"), 0, "1");
        class_attr_addattr_parse(c, each.name, "tellschange", gensym("long"), 0, "1");
        class_attr_addattr_parse(c, each.name, "invisible", gensym("long"), 0, "1");
    }
    class_addsignal(c);
    class_register(gensym("box"), c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

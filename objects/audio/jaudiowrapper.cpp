// Sound cards for the audio engine, which makes an object of this class for the driver that it
// wants. Another small class tells which drivers there are.
#include "objects/audio/jaudiowrapper.h"

#include "kernel/object/symbol_literal.h"
#include "patcher/startupclasses.h"
#include "zub/audiodevice.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/quit.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <cstddef>
#include <vector>

namespace {

// Puts a JUCE audio device behind messages that the audio engine sends by name. The drivers are
// collected once into a shared list; a wrapper object is made for one of them, borrows it, and
// owns at most one device. Making a device doesn't open it: start opens it with all its channels
// and hands it the callback, which passes each block on to the owner's function. A new sample rate
// or vector size is stored, and a device that is open is closed and opened again with it.
class WrapperCallback;

// The driver type is borrowed from the shared list and may be gone after shutdown, while the
// device and the callback belong to this object and are deleted in jaudiowrapper_free.
struct _jaudiowrapper {
    object header;
    void* owner; // the first argument of both callbacks
    juce::AudioIODeviceType* type;
    juce::AudioIODevice* device; // owned; may be null
    audiodevice_io iocallback;
    audiodevice_changed hardwarecallback;
    WrapperCallback* callback; // owned
    double samplerate;         // as asked for; 0 at first, as is the size
    int64_t vectorsize;
    symbol* inputname; // as asked for
    symbol* outputname;
};

class WrapperCallback : public juce::AudioIODeviceCallback,
                        public juce::AudioIODeviceType::Listener {
public:
    explicit WrapperCallback(_jaudiowrapper* served) : wrapper(served) {}

    // The driver calls this on its audio thread, for each block, from start until stop or close.
    void audioDeviceIOCallbackWithContext(const float* const* in, int ins, float* const* out,
                                          int outs, int frames,
                                          const juce::AudioIODeviceCallbackContext&) override {
        // The pointer is read once into a local, so that the test and the call use the same
        // function. Without a function the outputs are filled with silence below.
        if (const audiodevice_io call = wrapper->iocallback) {
            call(wrapper->owner, in, ins, out, outs, frames);
            return;
        }
        for (int i = 0; i < outs; ++i) // they hold anything: loud noise
            if (out[i])
                std::fill_n(out[i], frames, 0.0f);
    }
    void audioDeviceAboutToStart(juce::AudioIODevice*) override {}
    void audioDeviceStopped() override {}
    // Comes from the driver type, not from the device, because jaudiowrapper_new registers the
    // callback as a listener there. So it works while no device is open, too.
    void audioDeviceListChanged() override {
        if (const audiodevice_changed call = wrapper->hardwarecallback)
            call(wrapper->owner);
    }

private:
    _jaudiowrapper* const wrapper;
};

// Made at start-up; they go in a quit task.
struct drivers {
    juce::AudioDeviceManager manager;
    // Owns the driver types. The wrapper objects keep plain pointers to them.
    juce::OwnedArray<juce::AudioIODeviceType> types;
    // names[i] is the name of types[i]; jaudiowrapper_new relies on the two having the same order.
    std::vector<symbol*> names;

    // Asks just the types that have no name yet, so it can run again when a driver is added: with
    // 3 names and 4 types, it asks types[3] alone.
    void add_names() {
        for (int i = (int)names.size(); i < types.size(); ++i)
            names.push_back(gensym(types[i]->getTypeName().toRawUTF8()));
    }
};

drivers* s_drivers;
zubclass *s_list_class, *s_class;

void jaudiowrapper_setup() {
    s_drivers = new drivers;
    s_drivers->manager.createAudioDeviceTypes(s_drivers->types);
    s_drivers->add_names();
}

// The null pointer tells the other functions that the types are gone: the list of drivers is then
// empty, and jaudiowrapper_free leaves its type alone.
void jaudiowrapper_shutdown(void*) {
    delete s_drivers;
    s_drivers = nullptr;
}

// --- The list of drivers

void* jaw_typelist_new() {
    return object_alloc(s_list_class);
}

// Hands out the vector's own memory, not a copy as give makes. The caller must not free it, and it
// stays valid until a driver is added or the drivers are deleted.
void jaw_typelist_gettypes(void*, symbol*** names, long* count) {
    *names = s_drivers ? s_drivers->names.data() : nullptr;
    *count = s_drivers ? (long)s_drivers->names.size() : 0;
}

// --- Devices

// New blocks for the caller.
template <class To, class From> void give(const From& values, To** array, long* count) {
    *count = 0;
    *array = (To*)sysmem_newptr((uint64_t)std::max(1, (int)values.size()) * sizeof(To));
    // The count grows with each value written, so it stays 0 when there is no memory. Room for at
    // least one element is asked for, so an empty list asks for a block as well.
    if (*array)
        for (const auto& value : values)
            (*array)[(*count)++] = (To)value;
}

std::vector<symbol*> symbols_of(const juce::StringArray& texts) {
    std::vector<symbol*> names;
    for (const juce::String& text : texts)
        names.push_back(gensym(text.toRawUTF8()));
    return names;
}

juce::String text_of(const symbol* name) {
    return juce::String::fromUTF8(name ? name->name : "");
}

// Does nothing when there is no device or it is open already. Whether opening worked is not
// returned: callers ask isOpen() afterwards.
void jaudiowrapper_open(_jaudiowrapper* x) {
    if (!x->device || x->device->isOpen())
        return;
    juce::BigInteger inputs, outputs;
    // Switches on every channel that the device names: two inputs set bits 0 and 1.
    inputs.setRange(0, x->device->getInputChannelNames().size(), true);
    outputs.setRange(0, x->device->getOutputChannelNames().size(), true);
    x->device->open(inputs, outputs, x->samplerate, (int)x->vectorsize);
}

// A driver that hangs keeps its device, which is left alone: the program goes on without it.
void jaudiowrapper_close(_jaudiowrapper* x) {
    if (!x->device || !x->device->isOpen())
        return;
    x->device->close();
    if (x->device->isOpen())
        object_error(x->owner, "audio device \"%s\" hangs: it is left alone",
                     x->device->getName().toRawUTF8());
}

void jaudiowrapper_reopen(_jaudiowrapper* x) {
    if (!x->device || !x->device->isOpen())
        return;
    // Read before the device is stopped, as it decides at the end whether sound starts again.
    const bool playing = x->device->isPlaying();
    if (playing)
        x->device->stop();
    jaudiowrapper_close(x);
    // A device that is still open hangs, so opening it again is not tried and it stays stopped.
    if (x->device->isOpen())
        return;
    jaudiowrapper_open(x);
    if (playing && x->device->isOpen())
        x->device->start(x->callback);
}

// Both results are cleared first, so without a device the caller gets null and 0.
void jaudiowrapper_getsamplerates(_jaudiowrapper* x, double** rates, long* count) {
    *rates = nullptr;
    *count = 0;
    if (x->device)
        give(x->device->getAvailableSampleRates(), rates, count);
}

void jaudiowrapper_getvectorsizes(_jaudiowrapper* x, long** sizes, long* count) {
    *sizes = nullptr;
    *count = 0;
    if (x->device)
        give(x->device->getAvailableBufferSizes(), sizes, count);
}

// "None" takes place 0, so the driver's device i stands at i + 1. The functions that answer with
// an index add the same 1 and must change together with this list. The scan comes first because
// JUCE gives names as of the last scan.
void jaudiowrapper_getdevicenames(_jaudiowrapper* x, long output, symbol*** names, long* count) {
    x->type->scanForDevices();
    std::vector<symbol*> all = symbols_of(x->type->getDeviceNames(!output));
    all.insert(all.begin(), "None"_sym);
    give(all, names, count);
}

void jaudiowrapper_getnuminputchannels(_jaudiowrapper* x, long* count) {
    *count = x->device ? x->device->getInputChannelNames().size() : 0;
}

void jaudiowrapper_getnumoutputchannels(_jaudiowrapper* x, long* count) {
    *count = x->device ? x->device->getOutputChannelNames().size() : 0;
}

// Without a device just the count is set, so a caller must look at it before it touches the names.
void jaudiowrapper_getinputchannelnames(_jaudiowrapper* x, symbol*** names, long* count) {
    *count = 0;
    if (x->device)
        give(symbols_of(x->device->getInputChannelNames()), names, count);
}

void jaudiowrapper_getoutputchannelnames(_jaudiowrapper* x, symbol*** names, long* count) {
    *count = 0;
    if (x->device)
        give(symbols_of(x->device->getOutputChannelNames()), names, count);
}

// The driver counts from 0 and the list of names starts with "None", so the driver's default
// device 2 is answered as 3.
void jaudiowrapper_getdefaultdeviceindex(_jaudiowrapper* x, long output, long* index) {
    // Drivers without devices answer 0, too.
    *index = x->type->getDeviceNames(!output).isEmpty()
                 ? 0
                 : x->type->getDefaultDeviceIndex(!output) + 1;
}

// A name that the driver doesn't have gives -1 from indexOf and so 0 here, the place of "None";
// the first device gives 1.
long index_of(_jaudiowrapper* x, bool output, const symbol* name) {
    if (!x->device || !name)
        return 0;
    return x->type->getDeviceNames(!output).indexOf(text_of(name)) + 1;
}

void jaudiowrapper_getcurrentinputdeviceindex(_jaudiowrapper* x, long* index) {
    *index = index_of(x, false, x->inputname);
}

void jaudiowrapper_getcurrentoutputdeviceindex(_jaudiowrapper* x, long* index) {
    *index = index_of(x, true, x->outputname);
}

void jaudiowrapper_getdefaultvectorsize(_jaudiowrapper* x, long* size) {
    *size = x->device ? x->device->getDefaultBufferSize() : 512;
}

// 44100 is the answer if the device offers it or if there are no rates to choose from. Otherwise
// the first one counts: with 48000 and 96000 it is 48000.
void jaudiowrapper_getdefaultsamplerate(_jaudiowrapper* x, double* rate) {
    const juce::Array<double> rates =
        x->device ? x->device->getAvailableSampleRates() : juce::Array<double>();
    *rate = rates.isEmpty() || rates.contains(44100.0) ? 44100 : rates.getFirst();
}

// The same rate again returns early, as reopening would interrupt the sound. A new one is stored
// even while no device is open, and the next opening uses it.
void jaudiowrapper_setsamplerate(_jaudiowrapper* x, long rate) {
    if (x->samplerate == (double)rate)
        return;
    x->samplerate = (double)rate;
    jaudiowrapper_reopen(x);
}

void jaudiowrapper_setvectorsize(_jaudiowrapper* x, long size) {
    if (x->vectorsize == size)
        return;
    x->vectorsize = size;
    jaudiowrapper_reopen(x);
}

// The old device is closed and deleted before the new one is made, so the object doesn't hold two
// at once. The new one stays closed until start. JUCE takes the output's name first, the reverse
// of this function's order.
void jaudiowrapper_createdevice(_jaudiowrapper* x, symbol* input, symbol* output) {
    jaudiowrapper_close(x);
    delete x->device;
    x->inputname = input;
    x->outputname = output;
    x->device = x->type->createDevice(text_of(output), text_of(input));
}

void jaudiowrapper_setiocallback(_jaudiowrapper* x, audiodevice_io callback) {
    x->iocallback = callback;
}

void jaudiowrapper_sethardwarecallback(_jaudiowrapper* x, audiodevice_changed callback) {
    x->hardwarecallback = callback;
}

// Opening can fail, so the device is asked again before it is started.
void jaudiowrapper_start(_jaudiowrapper* x) {
    jaudiowrapper_open(x);
    if (x->device && x->device->isOpen())
        x->device->start(x->callback);
}

void jaudiowrapper_stop(_jaudiowrapper* x) {
    if (x->device && x->device->isOpen())
        x->device->stop();
}

void jaudiowrapper_audiocaptureauth(_jaudiowrapper*, long) {
    // no microphone is refused here
}

void* jaudiowrapper_new(void* owner, symbol* wanted) {
    juce::AudioIODeviceType* type = nullptr;
    // Ends at the first driver that fits. Once the drivers are deleted it finds none, and the
    // error below is posted.
    for (int i = 0; s_drivers && !type && i < s_drivers->types.size(); ++i)
        if (wanted == ""_sym || s_drivers->names[i] == wanted)
            type = s_drivers->types[i];
    if (!type) {
        error("unknown audio device type %s", wanted ? wanted->name : "");
        return nullptr;
    }
    auto* const x = (_jaudiowrapper*)object_alloc(s_class);
    if (!x)
        return nullptr;
    x->owner = owner;
    x->type = type;
    // JUCE wants a scan before names or default devices are asked for. A default index outside the
    // list gives an empty text from the StringArray, so a driver without devices needs no check
    // here.
    type->scanForDevices();
    x->device = type->createDevice(type->getDeviceNames(false)[type->getDefaultDeviceIndex(false)],
                                   type->getDeviceNames(true)[type->getDefaultDeviceIndex(true)]);
    x->callback = new WrapperCallback(x);
    type->addListener(x->callback);
    return x;
}

// The device goes before the callback, since an open device may still call it.
void jaudiowrapper_free(_jaudiowrapper* x) {
    jaudiowrapper_close(x);
    delete x->device;
    if (x->callback) {
        // The listener can be taken off just while the types exist; after shutdown x->type points
        // to a deleted one.
        if (s_drivers)
            x->type->removeListener(x->callback);
        delete x->callback;
    }
}

} // namespace

void jaudiowrapper_addtype(std::unique_ptr<juce::AudioIODeviceType> type) {
    if (!s_drivers) // the tests before this one have ended the program
        jaudiowrapper_setup();
    // The unique_ptr still owns the type here, so one whose name is known already is deleted on
    // return.
    if (std::find(s_drivers->names.begin(), s_drivers->names.end(),
                  gensym(type->getTypeName().toRawUTF8())) != s_drivers->names.end())
        return;
    // The array takes over ownership, and the name must be added straight away so that the two
    // lists stay in step.
    s_drivers->types.add(type.release());
    s_drivers->add_names();
}

void jaudiowrapper_initclass() {
    zubclass* c =
        class_new("jaw_typelist", (method)jaw_typelist_new, nullptr, sizeof(object), nullptr, 0);
    class_addmethod(c, (method)jaw_typelist_gettypes, "gettypes", ATYPE_CANT, 0);
    class_register("nobox"_sym, s_list_class = c);

    c = class_new("jaudiowrapper", (method)jaudiowrapper_new, (method)jaudiowrapper_free,
                  sizeof(_jaudiowrapper), nullptr, ATYPE_CANT, 0);
// Registers a function under its name without the prefix: METHOD(start) makes jaudiowrapper_start
// answer to "start".
#define METHOD(name) class_addmethod(c, (method)jaudiowrapper_##name, #name, ATYPE_CANT, 0)
    METHOD(getsamplerates);
    METHOD(getvectorsizes);
    METHOD(getdevicenames);
    METHOD(getnuminputchannels);
    METHOD(getnumoutputchannels);
    METHOD(getinputchannelnames);
    METHOD(getoutputchannelnames);
    METHOD(getdefaultdeviceindex);
    METHOD(getcurrentinputdeviceindex);
    METHOD(getcurrentoutputdeviceindex);
    METHOD(getdefaultvectorsize);
    METHOD(getdefaultsamplerate);
    METHOD(setsamplerate);
    METHOD(setvectorsize);
    METHOD(createdevice);
    METHOD(setiocallback);
    METHOD(sethardwarecallback);
    METHOD(start);
    METHOD(stop);
    METHOD(audiocaptureauth);
#undef METHOD
    class_register("nobox"_sym, s_class = c);
    jaudiowrapper_setup();
    // Deletes at the end of the program what the setup in the line before has made.
    quittask_install((method)jaudiowrapper_shutdown, nullptr);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

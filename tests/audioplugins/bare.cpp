// An audio plug-in for tests, which itself never allocates, locks or waits: what the audio thread
// does so is the host's doing. Each key that is held adds 0.1 to the signal, which its first
// parameter multiplies; MIDI's volume moves that. Its second parameter tells the level. It passes
// notes on, and is restarted when its third parameter moves. To a note of key 0 it adds what it
// knows of the transport: a note with the time signature, one with the sixteenths since the bar
// began and the tempo, and one that says whether it runs and at which quarter note, of a hundred.
//
// With ZUB_SECOND_PLUGIN in the environment there is a second one in the same file, of that name.
#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstdlib>
#include <pluginterfaces/base/ibstream.h>
#include <pluginterfaces/vst/ivstaudioprocessor.h>
#include <pluginterfaces/vst/ivstcomponent.h>
#include <pluginterfaces/vst/ivsteditcontroller.h>
#include <pluginterfaces/vst/ivstevents.h>
#include <pluginterfaces/vst/ivstmidicontrollers.h>
#include <pluginterfaces/vst/ivstparameterchanges.h>
#include <pluginterfaces/vst/ivstprocesscontext.h>
#include <string>
#include <utility>

using namespace Steinberg;
using namespace Steinberg::Vst;

namespace {

// Both classes of the factory build on this id: getClassInfo adds the class's index to its first
// byte, so that the second class gets an id of its own.
const TUID class_id = INLINE_UID(0x5a756231, 0x42617265, 0x506c7567, 0x496e3031);

// The ids start at 70, so an id is not its own index: index 2 is id 72. END is 73 and makes the
// count, END - LEVEL, 3. The order has to stay that of the names in getParameterInfo and of the
// array values.
enum Parameter : ParamID { LEVEL = 70, PEAK, RESTART, END };

// One object is the component and the controller at once, so getControllerClassId has no second
// class to name. The halves still keep their numbers apart: setParamNormalized writes values,
// while the sound follows level, which changes through process and setState.
class Bare : public IComponent,
             public IAudioProcessor,
             public IEditController,
             public IMidiMapping {
public:
    virtual ~Bare() = default;

    // The interfaces are separate bases, and each has its own address within the object, so the
    // cast has to name the one asked for. FUnknown is reachable through several of them; it is
    // answered by way of IComponent, so that whoever compares two FUnknown pointers of one object
    // finds them equal.
    tresult PLUGIN_API queryInterface(const TUID id, void** found) override {
        *found = nullptr;
        if (FUnknownPrivate::iidEqual(id, IAudioProcessor::iid))
            *found = static_cast<IAudioProcessor*>(this);
        else if (FUnknownPrivate::iidEqual(id, IEditController::iid))
            *found = static_cast<IEditController*>(this);
        else if (FUnknownPrivate::iidEqual(id, IMidiMapping::iid))
            *found = static_cast<IMidiMapping*>(this);
        else if (FUnknownPrivate::iidEqual(id, IComponent::iid) ||
                 FUnknownPrivate::iidEqual(id, IPluginBase::iid) ||
                 FUnknownPrivate::iidEqual(id, FUnknown::iid))
            *found = static_cast<IComponent*>(this);
        // The pointer that goes out carries a reference, which the caller has to release. For an
        // unknown id found stays null and no reference is counted.
        if (*found)
            addRef();
        return *found ? kResultOk : kNoInterface;
    }
    uint32 PLUGIN_API addRef() override { return ++users; }
    uint32 PLUGIN_API release() override {
        // The new count is kept in a local, as the member is gone once the object has deleted
        // itself.
        const uint32 left = --users;
        if (!left)
            delete this;
        return left;
    }

    tresult PLUGIN_API initialize(FUnknown*) override { return kResultOk; }
    tresult PLUGIN_API terminate() override { return kResultOk; }

    // --- The component
    tresult PLUGIN_API getControllerClassId(TUID) override { return kResultFalse; }
    tresult PLUGIN_API setIoMode(IoMode) override { return kResultOk; }
    // One bus for each type and direction: audio in and out, events in and out.
    int32 PLUGIN_API getBusCount(MediaType, BusDirection) override { return 1; }
    tresult PLUGIN_API getBusInfo(MediaType type, BusDirection direction, int32,
                                  BusInfo& bus) override {
        bus.mediaType = type;
        bus.direction = direction;
        // An audio bus is stereo; for an event bus the number counts MIDI channels.
        bus.channelCount = type == kAudio ? 2 : 16;
        // Four characters are the three letters and the zero that ends them.
        std::copy_n(u"Bus", 4, bus.name);
        bus.busType = kMain;
        bus.flags = BusInfo::kDefaultActive;
        return kResultOk;
    }
    tresult PLUGIN_API getRoutingInfo(RoutingInfo&, RoutingInfo&) override {
        return kNotImplemented;
    }
    tresult PLUGIN_API activateBus(MediaType, BusDirection, int32, TBool) override {
        return kResultOk;
    }
    tresult PLUGIN_API setActive(TBool) override { return kResultOk; }
    // A state is the bare bytes of one double. Where the read leaves saved alone, the level
    // becomes 1, and the stream's own result goes back to the host.
    tresult PLUGIN_API setState(IBStream* state) override {
        double saved = 1;
        const tresult result = state->read(&saved, sizeof saved, nullptr);
        level = saved;
        return result;
    }
    tresult PLUGIN_API getState(IBStream* state) override { // as the last block has it
        double now = level;
        return state->write(&now, sizeof now, nullptr);
    }

    // --- Sound
    tresult PLUGIN_API setBusArrangements(SpeakerArrangement* ins, int32 inputs,
                                          SpeakerArrangement* outs, int32 outputs) override {
        // The counts are tested first, so with no input or output bus the arrays are not read.
        return inputs == 1 && outputs == 1 && *ins == SpeakerArr::kStereo &&
                       *outs == SpeakerArr::kStereo
                   ? kResultOk
                   : kResultFalse;
    }
    tresult PLUGIN_API getBusArrangement(BusDirection, int32, SpeakerArrangement& answer) override {
        answer = SpeakerArr::kStereo;
        return kResultOk;
    }
    tresult PLUGIN_API canProcessSampleSize(int32) override { return kResultOk; }
    uint32 PLUGIN_API getLatencySamples() override { return 0; }
    tresult PLUGIN_API setupProcessing(ProcessSetup&) override { return kResultOk; }
    tresult PLUGIN_API setProcessing(TBool) override { return kResultOk; }
    uint32 PLUGIN_API getTailSamples() override { return 0; }

    // The order matters: parameters first, then events, then the sound, so the block is played
    // with the level and the keys as they stand at its end. A key that goes down at frame 300 of
    // 512 is heard from frame 0.
    tresult PLUGIN_API process(ProcessData& data) override {
        int32 offset, index;
        for (int32 i = 0;
             data.inputParameterChanges && i < data.inputParameterChanges->getParameterCount();
             ++i) {
            // A queue holds the block's changes of one parameter in order of time, and its last
            // point counts: of 0.2, 0.5 and 0.9 the level becomes 0.9. Changes to the other
            // parameters are passed over.
            IParamValueQueue* const queue = data.inputParameterChanges->getParameterData(i);
            ParamValue value;
            if (queue->getParameterId() == LEVEL &&
                queue->getPoint(queue->getPointCount() - 1, offset, value) == kResultOk)
                level = value;
        }
        Event event;
        for (int32 i = 0; data.inputEvents && i < data.inputEvents->getEventCount(); ++i) {
            if (data.inputEvents->getEvent(i, event) != kResultOk)
                continue;
            // This counts notes and not keys: two that begin and one that ends leave 1, whatever
            // their pitches. Other types of event add 0.
            held += event.type == Event::kNoteOnEvent    ? 1
                    : event.type == Event::kNoteOffEvent ? -1
                                                         : 0;
            // The event goes out unchanged, with its own offset, and before the notes of tellTime,
            // which therefore follow the one that asked for them.
            if (data.outputEvents)
                data.outputEvents->addEvent(event);
            if (event.type == Event::kNoteOnEvent && !event.noteOn.pitch)
                tellTime(data, event);
        }
        // The host picks the sample size, and canProcessSampleSize agrees to either. The buffers'
        // pointers share a union, so symbolicSampleSize has to decide which member is read.
        const double peak = data.symbolicSampleSize == kSample64
                                ? play(data.inputs->channelBuffers64,
                                       data.outputs->channelBuffers64, data.numSamples)
                                : play(data.inputs->channelBuffers32,
                                       data.outputs->channelBuffers32, data.numSamples);
        // The host may want no changes back or have no queue to give; then the peak is dropped.
        // Otherwise one point at offset 0 stands for the whole block, cut to 1 since parameters
        // run from 0 to 1: a peak of 1.3 is told as 1.
        if (IParamValueQueue* const queue =
                data.outputParameterChanges
                    ? data.outputParameterChanges->addParameterData(PEAK, index)
                    : nullptr)
            queue->addPoint(0, std::min(peak, 1.0), index);
        return kResultOk;
    }

    // --- Parameters
    tresult PLUGIN_API setComponentState(IBStream*) override { return kResultOk; }
    int32 PLUGIN_API getParameterCount() override { return END - LEVEL; }
    tresult PLUGIN_API getParameterInfo(int32 index, ParameterInfo& info) override {
        const char16_t* const names[] = {u"Level", u"Peak", u"Restart"};
        // Clearing the struct also ends the title, as the copy below takes the letters without
        // their zero.
        info = {};
        info.id = LEVEL + index;
        std::copy_n(names[index], std::char_traits<char16_t>::length(names[index]), info.title);
        // The comparison gives 1 for LEVEL and 0 for the others, the same numbers that values
        // starts with.
        info.defaultNormalizedValue = info.id == LEVEL;
        // The peak is the plug-in's to write, so the host may show it but not automate it.
        info.flags = info.id == PEAK ? ParameterInfo::kIsReadOnly : ParameterInfo::kCanAutomate;
        return kResultOk;
    }
    tresult PLUGIN_API getParamStringByValue(ParamID, ParamValue, String128) override {
        return kNotImplemented;
    }
    tresult PLUGIN_API getParamValueByString(ParamID, TChar*, ParamValue&) override {
        return kNotImplemented;
    }
    // Plain and normalized values are the same here, in both directions.
    ParamValue PLUGIN_API normalizedParamToPlain(ParamID, ParamValue value) override {
        return value;
    }
    ParamValue PLUGIN_API plainParamToNormalized(ParamID, ParamValue value) override {
        return value;
    }
    // The id has to be one of the three in Parameter, as it becomes an index: 71 reads values[1].
    ParamValue PLUGIN_API getParamNormalized(ParamID id) override { return values[id - LEVEL]; }
    tresult PLUGIN_API setParamNormalized(ParamID id, ParamValue value) override {
        // The new value is stored before the host is told, so a host that asks again from within
        // restartComponent reads the new one. Going from 0 to 0.5 restarts; setting 0.5 once more
        // does not.
        const bool moved = std::exchange(values[id - LEVEL], value) != value;
        if (id == RESTART && moved && handler)
            handler->restartComponent(kReloadComponent | kIoChanged | kMidiCCAssignmentChanged);
        return kResultOk;
    }
    tresult PLUGIN_API setComponentHandler(IComponentHandler* told) override {
        handler = told;
        return kResultOk;
    }
    IPlugView* PLUGIN_API createView(FIDString) override { return nullptr; }

    // The answer is the same for every bus and channel. The id is filled in for other controllers
    // too, so the result alone says whether it holds. Volume then reaches process as a change of
    // LEVEL.
    tresult PLUGIN_API getMidiControllerAssignment(int32, int16, CtrlNumber number,
                                                   ParamID& id) override {
        id = LEVEL;
        return number == kCtrlVolume ? kResultTrue : kResultFalse;
    }

private:
    // The note is taken by value because tell overwrites its key and velocity. Its type, channel
    // and offset stay, so the answers sound where the question did. Without a context, an output
    // or a valid time signature nothing is said.
    static void tellTime(ProcessData& data, Event note) {
        const ProcessContext* const time = data.processContext;
        if (!time || !data.outputEvents || !(time->state & ProcessContext::kTimeSigValid))
            return;
        // A note carries two numbers: the key, rounded to a whole one, and the velocity, divided
        // by 127 so that a reader who scales it to MIDI's range gets the number back. A signature
        // of 3/4 becomes key 3 and velocity 4/127.
        const auto tell = [&](double key, double velocity) {
            note.noteOn.pitch = (int16)std::lround(key);
            note.noteOn.velocity = (float)(velocity / 127);
            data.outputEvents->addEvent(note);
        };
        tell(time->timeSigNumerator, time->timeSigDenominator);
        // Positions count quarter notes, hence the 4: at 6.5 in a bar that began at 4 the key is
        // 10.
        tell(4 * (time->projectTimeMusic - time->barPositionMusic), time->tempo);
        // Quarter note 250 is told as 50, which keeps the number within what a velocity can carry.
        tell(time->state & ProcessContext::kPlaying ? 2 : 1,
             std::fmod(time->projectTimeMusic, 100));
    }

    // Each sample is read before its place is written, so in and out may be the same buffers. With
    // three keys held, silence and a level of 0.5 give 0.15. The peak is taken after the level,
    // over both channels.
    template <class Sample> double play(Sample** in, Sample** out, int32 frames) {
        double peak = 0;
        for (int c = 0; c < 2; ++c)
            for (int32 i = 0; i < frames; ++i) {
                out[c][i] = (Sample)((in[c][i] + 0.1 * held) * level);
                peak = std::max(peak, std::fabs((double)out[c][i]));
            }
        return peak;
    }

    // The count starts at 1 for whoever makes the object; createInstance gives that one back.
    std::atomic<uint32> users{1};
    IComponentHandler* handler = nullptr;
    double values[END - LEVEL] = {1, 0, 0}; // the main thread's
    // Atomic because a state may be saved or loaded on another thread while a block plays.
    std::atomic<double> level{1};           // the audio thread's, but for states
    int held = 0;
};

// The one factory is a static object, so its references need no counting and release must not
// delete it.
class Factory : public IPluginFactory {
public:
    tresult PLUGIN_API queryInterface(const TUID id, void** found) override {
        const bool known = FUnknownPrivate::iidEqual(id, IPluginFactory::iid) ||
                           FUnknownPrivate::iidEqual(id, FUnknown::iid);
        *found = known ? this : nullptr;
        return known ? kResultOk : kNoInterface;
    }
    uint32 PLUGIN_API addRef() override { return 1; }
    uint32 PLUGIN_API release() override { return 1; }
    tresult PLUGIN_API getFactoryInfo(PFactoryInfo* info) override {
        *info = PFactoryInfo("Zub", "", "", 0);
        return kResultOk;
    }
    int32 PLUGIN_API countClasses() override { return getenv("ZUB_SECOND_PLUGIN") ? 2 : 1; }
    tresult PLUGIN_API getClassInfo(int32 index, PClassInfo* info) override {
        *info = PClassInfo(class_id, PClassInfo::kManyInstances, kVstAudioEffectClass,
                           index ? getenv("ZUB_SECOND_PLUGIN") : "Bare");
        info->cid[0] += (char)index;
        return kResultOk;
    }
    // Both classes make the same Bare, so the class id is not looked at. The new object has 1
    // user, queryInterface makes it 2 and release leaves 1, the caller's. If the interface is
    // unknown, the count falls from 1 to 0 and the object deletes itself.
    tresult PLUGIN_API createInstance(FIDString, FIDString id, void** found) override {
        auto* const made = new Bare;
        const tresult result = made->queryInterface(id, found);
        made->release();
        return result;
    }
};

} // namespace

extern "C" {
bool ModuleEntry(void*) {
    return true;
}
bool ModuleExit() {
    return true;
}
// Made at the first call and kept until the module goes, so every call returns the same pointer.
IPluginFactory* GetPluginFactory() {
    static Factory factory;
    return &factory;
}
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

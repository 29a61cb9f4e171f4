// An audio plug-in for the audio engine: loading, sound and MIDI, parameters and programs.
//
// A block may be under way on the audio thread whenever the main thread changes the plug-in. The
// audio thread says that it is busy before it looks whether it may begin; the main thread forbids
// it before it looks whether one is busy. So one of them always sees the other.
#include "objects/audio/jpluginwrapper.h"

#include "app/ZubApplication.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/checks.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "objects/audio/plugincache.h"
#include "patcher/startupclasses.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/registry.h"
#include "zub/symbol.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <cstddef>
#include <cstring>
#include <thread>

// What the plug-in tells and asks, on any thread: passed on to the owner.
class WrapperInterface : public juce::AudioProcessorListener, public juce::AudioPlayHead {
public:
    // Looks up the owner's four messages once. Without an owner the receivers are null, and the
    // callbacks tell nobody.
    WrapperInterface(void* told, std::atomic<bool>& set)
        : unheard(set), parameterchanged(told, "parameterchanged"_sym),
          processorchanged(told, "processorchanged"_sym), timeupdate(told, "timeupdate"_sym),
          edited(told, "edited"_sym) {}

    // The flag is set even if nobody listens, because jpluginwrapper_flush goes by it: the half of
    // the plug-in that plays hasn't heard of the new value until its next block, which clears the
    // flag.
    void audioProcessorParameterChanged(juce::AudioProcessor*, int index, float value) override {
        unheard = true;
        if (parameterchanged.receiver)
            ((audioplugin_parameterchanged)parameterchanged.function)(parameterchanged.receiver,
                                                                      index, value);
    }
    // Any change is passed on as processorchanged, but just a change of state outside the
    // parameters counts as an edit here. Edits of parameters are told when a gesture ends, once
    // for the whole movement rather than for each value on the way.
    void audioProcessorChanged(juce::AudioProcessor*, const ChangeDetails& what) override {
        if (processorchanged.receiver)
            processorchanged.function(processorchanged.receiver);
        if (what.nonParameterStateChanged && edited.receiver)
            edited.function(edited.receiver);
    }
    void audioProcessorParameterChangeGestureEnd(juce::AudioProcessor*, int) override {
        if (edited.receiver)
            edited.function(edited.receiver);
    }
    // Plug-ins ask this while they process a block, so it may run on the audio thread. The owner
    // points time at its own record; if it leaves the pointer null, the plug-in hears that there
    // is no position.
    juce::Optional<PositionInfo> getPosition() const override {
        itm_syncrecord* time = nullptr;
        if (timeupdate.receiver)
            ((audioplugin_timeupdate)timeupdate.function)(timeupdate.receiver, &time);
        if (!time)
            return {};
        PositionInfo info;
        info.setTimeInSeconds(0.0);
        info.setTimeInSamples(juce::int64(0)); // the framework wants one
        info.setEditOriginTime(0.0);
        // The flags tell which fields of the record hold something. What isn't flagged is left out
        // of the answer, so that the plug-in doesn't take stale numbers for real ones.
        if (time->flags & AUDIOPLUGIN_TEMPO)
            info.setBpm(time->tempo);
        if (time->flags & AUDIOPLUGIN_TIMESIGNATURE)
            info.setTimeSignature(TimeSignature{(int)time->numerator, (int)time->denominator});
        if (time->flags & AUDIOPLUGIN_POSITION) {
            // The units are how far the position is into its bar: at quarter 9 with 1 unit, the
            // bar began at quarter 8.
            info.setPpqPosition(time->quarters);
            info.setPpqPositionOfLastBarStart(time->quarters - time->units);
        }
        info.setIsPlaying(time->flags & AUDIOPLUGIN_PLAYING);
        return info;
    }

private:
    // Found once: the audio thread looks nothing up.
    struct Message {
        Message(void* owner, symbol* name)
            : function(owner ? object_method_direct_getmethod(owner, name) : nullptr),
              receiver(owner ? object_method_direct_getobject(owner, name) : nullptr) {}
        const method function;
        void* const receiver;
    };
    // Refers to the wrapper object's own flag. That object must outlive this one, which
    // jpluginwrapper_free ensures by deleting the callbacks while the object still exists.
    std::atomic<bool>& unheard;
    const Message parameterchanged, processorchanged, timeupdate, edited;
};

namespace {

class Vx9AudioPluginFormatManager;
Vx9AudioPluginFormatManager* s_formats;
zubclass* s_class;

// JUCE deletes this object when it shuts down. The destructor clears the global pointer, so that
// code running later finds null instead of a deleted manager.
class Vx9AudioPluginFormatManager : public juce::DeletedAtShutdown {
public:
    Vx9AudioPluginFormatManager() { manager.addDefaultFormats(); }
    ~Vx9AudioPluginFormatManager() override { s_formats = nullptr; }
    juce::AudioPluginFormatManager manager;
};

// Relaxed order is enough on the main thread, which stores the pointer in jpluginwrapper_new and
// jpluginwrapper_free. The audio thread loads it in the default, stricter order, since there the
// load has to stay behind the setting of busy.
juce::AudioPluginInstance* plugin_of(const _jpluginwrapper* x) {
    return x->instance.load(std::memory_order_relaxed);
}

// Waits in steps of 50 microseconds until the block under way has ended. The caller must first
// have cleared prepared or instance: otherwise the next block could begin right after the wait, or
// even during it.
void wait_for_block(const _jpluginwrapper* x) {
    while (x->busy)
        std::this_thread::sleep_for(std::chrono::microseconds(50));
}

// --- Loading

juce::AudioPluginFormat* jpluginwrapper_getnamedformat(symbol* name) {
    // Upper and lower case count as the same, so "vst3" finds "VST3". The manager keeps ownership
    // of the format.
    if (s_formats)
        for (juce::AudioPluginFormat* const each : s_formats->manager.getFormats())
            if (each->getName().equalsIgnoreCase(juce::String::fromUTF8(name->name)))
                return each;
    return nullptr;
}

using Descriptions = juce::OwnedArray<juce::PluginDescription>;

// What the scan of plug-ins is busy with, in another process.
bool is_being_scanned(const juce::File& plugin) {
    // The functions are reached through symbols, whose thing is null unless they have been put
    // there. Without them nothing counts as being scanned.
    const auto percent = (void* (*)(long)) "##setplugpath_vstscan_percent##"_sym->thing;
    const auto progress = (void* (*)(long)) "##setplugpath_vstscan_progressmsg##"_sym->thing;
    // A negative percentage stands for no scan. During a scan, the progress message has to end
    // with the full path of this very plug-in.
    return percent && progress && (long)percent(0) >= 0 &&
           juce::String::fromUTF8((const char*)progress(0)).endsWith(plugin.getFullPathName());
}

// Whether the plug-in crashed when it was scanned: it would take the program along. One that is
// being scanned now gets some time to finish.
bool is_refused(_jpluginwrapper* x, const char* name, const juce::File& plugin) {
    constexpr int step = 20, patience = 3000; // ms
    // Asks the cache anew after each sleep, as the scan may finish in the meantime. The calling
    // thread waits for at most 150 sleeps of 20 ms, 3000 ms in all.
    for (int waited = 0; plugincache_isbad(*x->format, plugin); waited += step) {
        // A bad plug-in that isn't being scanned is refused at once, since waiting would change
        // nothing.
        if (waited >= patience || !is_being_scanned(plugin)) {
            error(format_tr("%s: isn't loaded, as it crashed when the plug-ins were scanned. "
                            "\"Full Scan\" in the preferences tries it again"),
                  name);
            return true;
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(step));
    }
    return false;
}

// Loads the code of the plug-ins in a file. An error is posted when there are none.
void scan(_jpluginwrapper* x, const char* name, short path, const char* identifier,
          Descriptions& found) {
    // The identifier is tried first: one for an Audio Unit is no path and goes straight to the
    // format, while an absolute path that exists is used as the file. If neither leads anywhere,
    // the name and the path number give the file.
    const juce::String text = juce::String::fromUTF8(identifier);
    juce::File file;
    if (text.startsWith("AudioUnit:"))
        x->format->findAllTypesForFile(found, text);
    else if (juce::File::isAbsolutePath(text) && juce::File(text).exists()) // may be a folder
        file = juce::File(text);
    if (!found.isEmpty())
        return;
    if (file == juce::File())
        file = ZubApplication::getJuceFileFromZubPath(path, name);
    if (!file.exists()) {
        error(format_tr("%s: plugin file not found"), name);
        return;
    }
    // This look comes before the refusal below, so that whatever it leaves in the cache counts
    // already. Plug-ins that are known as bad or are being scanned right now are not looked into.
    if (const auto look = (void (*)(const char*)) "##setplugpath_lookinto##"_sym->thing;
        look && !plugincache_isbad(*x->format, file) && !is_being_scanned(file))
        look(file.getFullPathName().toRawUTF8());
    if (is_refused(x, name, file))
        return;
    // From here the plug-in's own code may run in this process, which is why the refusal has to
    // stand before it.
    x->format->findAllTypesForFile(found, file.getFullPathName());
    if (found.isEmpty())
        error(format_tr("%s: no format %s exists"), name, x->formatname->name);
}

std::unique_ptr<juce::AudioPluginInstance> load(_jpluginwrapper* x, const char* name, short path,
                                                const char* identifier, int64_t uniqueid) {
    Descriptions found;
    // A description found in the cache spares the scan, so that the plug-in's code isn't loaded
    // before the instance is made.
    if (*identifier)
        if (auto known =
                jpluginwrapper_getdescriptionfromxmlfile(x->format, identifier, name, uniqueid))
            found.add(known.release());
    const bool known = !found.isEmpty();
    // A plug-in may have a description and still be marked as bad, so the cache is asked in this
    // case, too. An identifier that is no absolute path gives an empty file, because juce::File
    // accepts no relative paths.
    if (known && is_refused(x, name,
                            juce::File::isAbsolutePath(found[0]->fileOrIdentifier)
                                ? juce::File(found[0]->fileOrIdentifier)
                                : juce::File()))
        return nullptr;
    if (!known)
        scan(x, name, path, identifier, found);
    if (found.isEmpty())
        return nullptr;

    const juce::PluginDescription* chosen = found[0];
    if (!known) {
        // Runs from the last to the first without stopping, so of several plug-ins with the wanted
        // id the first wins: with matches at 1 and 3 it ends with found[1]. An id of 0 skips the
        // search and leaves found[0], as does an id that nobody has.
        for (int i = found.size(); uniqueid && --i >= 0;)
            if (found[i]->uniqueId == (int)uniqueid)
                chosen = found[i];
        // Kept for the next time, when the description is found in the cache and the scan is
        // skipped.
        jpluginwrapper_adddescriptiontoxmlfile(x->format, *chosen);
    }
    juce::String message;
    // The rate of 44100 and the 256 frames are there to make the instance with;
    // jpluginwrapper_prepare sets the real ones before any block is played.
    auto plugin = s_formats->manager.createPluginInstance(*chosen, 44100, 256, message);
    if (!plugin) {
        error(format_tr("%s (format %s): failed to instantiate, error: %s"), name,
              x->formatname->name, message.toRawUTF8());
        return nullptr;
    }
    x->issynth = found[0]->isInstrument;
    // One file can hold several plug-ins. The table then leads from their names to their ids,
    // which are stored as plain numbers in the place of a pointer. It belongs to the wrapper and
    // is freed with it.
    if (found.size() > 1 && (x->ids = hashtab_new(0)))
        for (const juce::PluginDescription* const each : found)
            hashtab_storeflags(x->ids, gensym(each->name.toRawUTF8()),
                               (void*)(intptr_t)each->uniqueId, KFLAG_DATA);
    return plugin;
}

extern "C" long audioplugin_isknown(const char* systempath, int64_t uniqueid) {
    main_thread_only();
    const juce::File file(juce::String::fromUTF8(systempath));
    juce::AudioPluginFormat* const format = jpluginwrapper_getnamedformat("VST3"_sym);
    // The answer is also 1 if the format is missing or the plug-in is marked as bad, so it doesn't
    // promise that there is a description.
    return !format || plugincache_isbad(*format, file) ||
           jpluginwrapper_getdescriptionfromxmlfile(
               format, systempath, file.getFileName().toRawUTF8(), uniqueid) != nullptr;
}

// Loads the plug-in first, then makes the buffers and callbacks, and stores the instance near the
// end. The order matters both for a load that fails and for the audio thread.
void* jpluginwrapper_new(symbol* formatname, const char* name, long path, void* owner,
                         const char* identifier, int64_t uniqueid) {
    main_thread_only();
    juce::AudioPluginFormat* const format = jpluginwrapper_getnamedformat(formatname);
    if (!format) {
        object_error(owner, "%s: not a valid plug-in format", formatname->name);
        return nullptr;
    }
    auto* const x = (_jpluginwrapper*)object_alloc(s_class);
    if (!x)
        return nullptr;
    // Null is replaced here because load reads the first character of the identifier without
    // asking.
    name = name ? name : "";
    identifier = identifier ? identifier : "";
    x->formatname = formatname;
    x->owner = owner;
    x->format = format;
    x->presetformat = pluginpresets_format(formatname);
    x->title = gensym(*identifier ? identifier : name);
    x->listwindow = 1;
    auto plugin = load(x, name, (short)path, identifier, uniqueid);
    if (!plugin) {
        // Leads to jpluginwrapper_free with an object that has no plug-in or buffers yet. That
        // works since the plug-in's part is skipped there and deleting null does nothing.
        object_free(x);
        return nullptr;
    }
    x->midi = new juce::MidiBuffer;
    x->wide = new _widebuffers;
    x->views = new std::vector<_editorview*>;
    x->callbacks = new WrapperInterface(owner, x->unheard);
    // The plug-in keeps plain pointers to the callbacks, as listener and as play head, so they
    // have to live as long as it does.
    plugin->addListener(x->callbacks);
    plugin->setPlayHead(x->callbacks);
    x->producesmidi = plugin->producesMidi();
    x->acceptsmidi = plugin->acceptsMidi();
    x->parametercount = plugin->getParameters().size();
    x->programcount = plugin->getNumPrograms();
    x->haseditor = plugin->hasEditor();
    x->initialdelay = plugin->getLatencySamples();
    plugin->enableAllBuses();
    x->savesuserpresets = userpresets_of(*plugin).canSaveUserPresets();
    // Stored after the buffers exist, as a block needs them. From here on the wrapper owns the
    // plug-in.
    x->instance = plugin.release();
    object_register("nobox"_sym, symbol_unique(), x);
    return x;
}

void jpluginwrapper_free(_jpluginwrapper* x) {
    main_thread_only();
    // The pointer is taken away before the wait: a block that begins now finds null, and one that
    // began earlier has ended when the wait returns. After that the audio thread holds the plug-in
    // no more, and it can be deleted.
    juce::AudioPluginInstance* const plugin = x->instance.exchange(nullptr);
    wait_for_block(x);
    if (plugin) {
        // Editors must be gone before their plug-in is, as JUCE demands.
        jpluginwrapper_closeeditor(x);
        plugineditor_clearviews(x);
        if (x->prepared.exchange(false))
            plugin->releaseResources();
        plugin->removeListener(x->callbacks);
        delete plugin;
    }
    // The callbacks go after the plug-in, which had them as its play head up to its end.
    delete x->callbacks;
    delete x->views;
    delete x->midi;
    delete x->wide;
    if (x->ids)
        object_free(x->ids);
}

// --- Sound

// As long as it lives, no block begins. A plug-in takes a new layout only while it is unprepared.
class Pause {
public:
    // The exchange forbids new blocks and remembers in one step whether they were allowed. It has
    // to come before the wait, which would otherwise miss a block that begins just after it.
    explicit Pause(_jpluginwrapper* paused) : x(paused), was(paused->prepared.exchange(false)) {
        wait_for_block(x);
    }
    ~Pause() { x->prepared = was; }
    Pause(const Pause&) = delete;

    _jpluginwrapper* const x;
    // What the destructor puts back into prepared. It isn't const because jpluginwrapper_prepare
    // sets it, so that blocks may begin even if the plug-in was unprepared before.
    bool was;
};

void jpluginwrapper_prepare(_jpluginwrapper* x, long rate, long frames, long doubles) {
    main_thread_only();
    juce::AudioPluginInstance* const plugin = plugin_of(x);
    if (!plugin)
        return;
    Pause pause(x);
    // A plug-in that was prepared has to release its resources before it takes other settings.
    if (pause.was)
        plugin->releaseResources();
    // JUCE wants the precision, the rate and the block size to be set before prepareToPlay, which
    // allocates by them.
    plugin->setProcessingPrecision(doubles ? juce::AudioProcessor::doublePrecision
                                           : juce::AudioProcessor::singlePrecision);
    plugin->setRateAndBufferSizeDetails((double)rate, (int)frames);
    plugin->prepareToPlay((double)rate, (int)frames);
    x->midi->ensureSize(1 << 15); // more than a block brings: the audio thread doesn't allocate
    const int channels =
        std::max(plugin->getTotalNumInputChannels(), plugin->getTotalNumOutputChannels());
    // Sized here, on the main thread, for the larger side: 40 inputs and 34 outputs give 40
    // channels. The audio thread then finds enough room in perform_copied.
    x->wide->floats.setSize(channels, (int)frames);
    x->wide->doubles.setSize(channels, (int)frames);
    x->parametercount = plugin->getParameters().size();
    // Lets the blocks begin when pause goes out of scope, after everything above is done.
    pause.was = true;
}

void* jpluginwrapper_canperform64(_jpluginwrapper* x) {
    const juce::AudioPluginInstance* const plugin = plugin_of(x);
    return (void*)(long)(plugin && plugin->supportsDoublePrecisionProcessing());
}

void* jpluginwrapper_usingperform64(_jpluginwrapper* x) {
    const juce::AudioPluginInstance* const plugin = plugin_of(x);
    return (void*)(long)(plugin && plugin->isUsingDoublePrecision());
}

// Keeps the precision in use now and leaves the rest, the pause included, to
// jpluginwrapper_prepare.
void jpluginwrapper_setsamplerateandvectorsize(_jpluginwrapper* x, long rate, long frames) {
    jpluginwrapper_prepare(x, rate, frames, (long)jpluginwrapper_usingperform64(x));
}

void midieventbuf_tojucemidibuffer(lockfreequeue* from, juce::MidiBuffer& to) {
    to.clear();
    uint8_t event[4];
    // The pop answers 0 as long as it delivers an event. Program changes and channel pressure,
    // 0xC0 to 0xDF, have one data byte: 0xC5 & 0xe0 is 0xC0, so two bytes are added, while 0x90
    // gives 0x80 and three bytes. Each event is put at the start of the block.
    while (from && !lockfreequeue_pop(from, event))
        to.addEvent(event, (event[0] & 0xe0) == 0xc0 ? 2 : 3, 0);
}

void midieventbuf_fromjucemidibuffer(const juce::MidiBuffer& from, lockfreequeue* to) {
    for (const juce::MidiMessageMetadata each : from) {
        if (!to || each.numBytes > 3) // half a system-exclusive message is worse than none
            continue;
        // Filled with zeros, so that the bytes behind a shorter message are defined. The place
        // within the block isn't passed on, as the queue takes just the four bytes.
        uint8_t event[4] = {};
        memcpy(event, each.data, (size_t)each.numBytes);
        lockfreequeue_push(to, event);
    }
}

// A buffer that refers to so many channels or more allocates a list of them.
constexpr long most_referred = 32;

template <class Sample>
void perform_copied(juce::AudioBuffer<Sample>& buffer, juce::AudioPluginInstance& plugin,
                    juce::MidiBuffer& midi, Sample** channels, int count, int frames) {
    // The last argument lets JUCE keep the memory it has and divide it anew, so this allocates
    // nothing as long as the channels and frames fit into it.
    buffer.setSize(count, frames, false, false, true); // within what was prepared
    for (int i = 0; i < count; ++i)
        buffer.copyFrom(i, 0, channels[i], frames);
    plugin.processBlock(buffer, midi);
    for (int i = 0; i < count; ++i)
        std::copy_n(buffer.getReadPointer(i), frames, channels[i]);
}

template <class Sample>
void jpluginwrapper_perform(_jpluginwrapper* x, Sample** channels, long count, long frames,
                            lockfreequeue* midiin, lockfreequeue* midiout) {
    // This store and the loads of instance and prepared use the default, sequentially consistent
    // order. With a weaker one the store could take effect after the loads, and then a block and
    // the main thread might both go ahead.
    x->busy = true;
    juce::AudioPluginInstance* const plugin = x->instance;
    // If there is no prepared plug-in, or it can't process doubles when they come, the channels
    // stay as they are and the MIDI events remain in their queue.
    if (plugin && x->prepared &&
        (sizeof(Sample) == sizeof(float) || plugin->supportsDoublePrecisionProcessing())) {
        // Cleared before the block rather than after it, so that a parameter changed during the
        // block sets the flag again and isn't forgotten by jpluginwrapper_flush.
        x->unheard.store(false, std::memory_order_relaxed);
        midieventbuf_tojucemidibuffer(midiin, *x->midi);
        // Up to 31 channels are processed in place, in the caller's memory. From 32 on they are
        // copied into the prepared buffer and back.
        if (count < most_referred) {
            juce::AudioBuffer<Sample> buffer(channels, (int)count, (int)frames);
            plugin->processBlock(buffer, *x->midi);
        } else {
            perform_copied(x->wide->of<Sample>(), *plugin, *x->midi, channels, (int)count,
                           (int)frames);
        }
        midieventbuf_fromjucemidibuffer(*x->midi, midiout);
    }
    // Release order makes sure that whoever sees the flag cleared also sees everything that the
    // block has written.
    x->busy.store(false, std::memory_order_release);
}

// Plug-ins in two halves answer with the state of the one that plays, which hears of parameters
// with its next block. One without samples is their format's way to tell it no more than that.
template <class Sample> void process_nothing(juce::AudioPluginInstance& plugin) {
    juce::AudioBuffer<Sample> buffer(
        std::max(plugin.getTotalNumInputChannels(), plugin.getTotalNumOutputChannels()), 0);
    juce::MidiBuffer midi;
    plugin.processBlock(buffer, midi);
}

void jpluginwrapper_flush(_jpluginwrapper* x) {
    main_thread_only();
    juce::AudioPluginInstance* const plugin = plugin_of(x);
    const Pause pause(x);
    // The flag is asked last and so is cleared just when a block without samples really follows. A
    // plug-in that isn't prepared keeps it for a later call.
    if (!plugin || !pause.was || !x->unheard.exchange(false))
        return;
    // The plug-in is prepared for one precision, and the empty block must have the same.
    if (plugin->isUsingDoublePrecision())
        process_nothing<double>(*plugin);
    else
        process_nothing<float>(*plugin);
}

// --- Parameters and programs

juce::AudioProcessorParameter* parameter_of(_jpluginwrapper* x, long index) {
    // Null stands for a missing plug-in as well as for an index out of range. The callers rely on
    // this instead of checking the index, and jpluginwrapper_getparameterindex ends its loop by
    // it.
    const juce::AudioPluginInstance* const plugin = plugin_of(x);
    return plugin && index >= 0 && index < plugin->getParameters().size()
               ? plugin->getParameters()[(int)index]
               : nullptr;
}

void jpluginwrapper_refreshparameters(_jpluginwrapper* x) {
    if (juce::AudioPluginInstance* const plugin = plugin_of(x)) {
        // The list may be of another length afterwards, so the count that the attribute shows is
        // read again.
        plugin->refreshParameterList();
        x->parametercount = plugin->getParameters().size();
    }
}

void jpluginwrapper_setparameter(_jpluginwrapper* x, long index, double value) {
    // Besides setting the value this calls the listeners, so the owner hears of a change that it
    // has made itself, and the parameter counts as unheard.
    if (juce::AudioProcessorParameter* const parameter = parameter_of(x, index))
        parameter->setValueNotifyingHost((float)value);
}

void jpluginwrapper_getparameter(_jpluginwrapper* x, long index, double* value) {
    const juce::AudioProcessorParameter* const parameter = parameter_of(x, index);
    *value = parameter ? parameter->getValue() : 0;
}

template <auto get>
void jpluginwrapper_parametertext(_jpluginwrapper* x, long index, const char** text) {
    // The function that asks the parameter is a template argument, so three messages share this
    // one. Null means that there is no plug-in, while an unknown parameter gives an empty text.
    const juce::AudioProcessorParameter* const parameter = parameter_of(x, index);
    *text = !plugin_of(x) ? nullptr : lasting_text(parameter ? get(*parameter) : juce::String());
}

juce::String name_of(const juce::AudioProcessorParameter& parameter) {
    return parameter.getName(1024);
}
juce::String text_of(const juce::AudioProcessorParameter& parameter) {
    return parameter.getCurrentValueAsText();
}
juce::String label_of(const juce::AudioProcessorParameter& parameter) {
    return parameter.getLabel();
}

void* jpluginwrapper_getparameterindex(_jpluginwrapper* x, symbol* name) {
    // The index grows until parameter_of gives null behind the last parameter. Names must match
    // exactly, and of equal ones the first counts; -1 means that there is none.
    for (long i = 0; const juce::AudioProcessorParameter* const each = parameter_of(x, i); ++i)
        if (name_of(*each) == juce::String::fromUTF8(name->name))
            return (void*)i;
    return (void*)-1L;
}

void jpluginwrapper_setprogram(_jpluginwrapper* x, long index) {
    juce::AudioPluginInstance* const plugin = plugin_of(x);
    // An index out of range is ignored and doesn't reach the plug-in.
    if (plugin && index >= 0 && index < plugin->getNumPrograms())
        plugin->setCurrentProgram((int)index);
}

void jpluginwrapper_getprogramname(_jpluginwrapper* x, long index, const char** text) {
    juce::AudioPluginInstance* const plugin = plugin_of(x);
    *text = plugin ? lasting_text(plugin->getProgramName((int)index)) : nullptr;
}

void jpluginwrapper_setprogramname(_jpluginwrapper* x, symbol* name) {
    if (juce::AudioPluginInstance* const plugin = plugin_of(x))
        plugin->changeProgramName(plugin->getCurrentProgram(), juce::String::fromUTF8(name->name));
}

void jpluginwrapper_getpluginname(_jpluginwrapper* x, const char** text) {
    const juce::AudioPluginInstance* const plugin = plugin_of(x);
    *text = plugin ? lasting_text(plugin->getName()) : nullptr;
}

void jpluginwrapper_setlatency(_jpluginwrapper* x, long samples) {
    if (juce::AudioPluginInstance* const plugin = plugin_of(x))
        plugin->setLatencySamples((int)samples);
}

void jpluginwrapper_getidtab(_jpluginwrapper* x, _hashtab** ids) {
    *ids = x->ids;
}

void* jpluginwrapper_updatecommand(_jpluginwrapper*, symbol*) {
    return nullptr; // no command of the menus is for plug-ins
}

void jpluginwrapper_setpower(_jpluginwrapper*, long) {
}

// --- Attributes that the plug-in answers

template <auto ask> long jpluginwrapper_get(_jpluginwrapper* x, void*, long* count, atom** atoms) {
    // The value is asked from the plug-in each time, and the field registered with the attribute
    // isn't read. Without a plug-in the answer is 0.
    juce::AudioPluginInstance* const plugin = plugin_of(x);
    return give_atoms(1, count, atoms,
                      [=](atom* a) { atom_setlong(a, plugin ? ask(*plugin) : 0); });
}

using Plugin = juce::AudioPluginInstance;

int accepts_midi(const Plugin& plugin) {
    return plugin.acceptsMidi();
}
int initial_delay(const Plugin& plugin) {
    return plugin.getLatencySamples();
}
int user_presets(Plugin& plugin) {
    // A plug-in without user presets of its own gives the shared stand-by object here, so no null
    // check is needed.
    UserPresets& presets = userpresets_of(plugin);
    return presets.canSaveUserPresets() ? presets.getNumUserPresets() : 0;
}
template <bool input> int all_channels(const Plugin& plugin) {
    return input ? plugin.getTotalNumInputChannels() : plugin.getTotalNumOutputChannels();
}
template <bool input> int main_channels(const Plugin& plugin) {
    // The main bus is number 0. A plug-in without a bus on this side has 0 channels there.
    const juce::AudioProcessor::Bus* const bus = plugin.getBus(input, 0);
    return bus ? bus->getNumberOfChannels() : 0;
}

bool set_layout(juce::AudioProcessor::Bus& bus, int channels) {
    // JUCE answers with a disabled layout if the bus has none with so many channels, and setting
    // that would switch the bus off instead.
    const juce::AudioChannelSet layout = bus.supportedLayoutWithChannels(channels);
    return !layout.isDisabled() && bus.setCurrentLayout(layout);
}

// As many channels as the plug-in takes, at most as many as wished for.
template <bool input> long set_channels(_jpluginwrapper* x, void*, long count, atom* atoms) {
    constexpr long most = 1024;
    if (!count || !atoms)
        return -1;
    const long wanted = atom_getlong(atoms);
    juce::AudioPluginInstance* const plugin = plugin_of(x);
    juce::AudioProcessor::Bus* const bus = plugin ? plugin->getBus(input, 0) : nullptr;
    // Without a bus that takes channels there is nothing to change, and the call ends without an
    // error.
    if (!bus || !bus->getMaxSupportedChannels(36) ||
        !plugin->checkBusesLayoutSupported(plugin->getBusesLayout()))
        return 0;
    const Pause pause(x);
    if (pause.was)
        plugin->releaseResources();
    bool done = false;
    // Tries one channel fewer each time until the bus agrees: 5 wished for on a bus that takes 1
    // or 2 fails with 5, 4 and 3 and ends with 2. A wish of 5000 starts at 1024, and one of 0 or
    // less tries nothing and fails.
    for (int channels = (int)std::clamp(wanted, 0L, most); channels > 0 && !done; --channels)
        done = set_layout(*bus, channels);
    // Prepares the plug-in again with the rate and block size it had, before pause lets the blocks
    // begin.
    if (pause.was)
        plugin->prepareToPlay(plugin->getSampleRate(), plugin->getBlockSize());
    if (!done)
        cpost(input ? "could not set %ld inputs\n" : "could not set %ld outputs\n", wanted);
    return done ? 0 : -1;
}

} // namespace

// --- For the other sources

juce::AudioPluginFormatManager* jpluginwrapper_formats() {
    // Null before the class is set up and after JUCE has deleted the manager, so callers have to
    // check.
    return s_formats ? &s_formats->manager : nullptr;
}

void jpluginwrapper_addformat(std::unique_ptr<juce::AudioPluginFormat> format) {
    // Needs the manager, so it must be called after jpluginwrapper_initclass and before shutdown.
    // The manager takes over the format.
    s_formats->manager.addFormat(format.release());
}

UserPresets& userpresets_of(juce::AudioPluginInstance& plugin) {
    // Shared by all plug-ins that don't implement UserPresets, which spares the callers a check
    // for null.
    static UserPresets none;
    auto* const own = dynamic_cast<UserPresets*>(&plugin);
    return own ? *own : none;
}

const char* lasting_text(const juce::String& text) {
    // The symbol table keeps its own copy of the text, so the pointer stays valid when the
    // juce::String is gone. Equal texts share one symbol.
    return gensym(text.toRawUTF8())->name;
}

// --- The class

static void add_attributes(zubclass* c) {
    constexpr long readonly = ATTR_FLAG_NOSET | ATTR_FLAG_USER_NOSET;
    const struct {
        const char *name, *type;
        // Where the field lies in the object. Entries with a getter of their own don't read it,
        // which is why several of them can share the place of initialdelay.
        size_t place;
        // Attributes can't be set unless their entry says otherwise, as the 0 of title, dirty and
        // listwindow does.
        long flags = readonly;
        method get = nullptr, set = nullptr;
    } attributes[] = {
#define PLACE(field) offsetof(_jpluginwrapper, field)
#define ASKS(...) readonly, (method)jpluginwrapper_get<__VA_ARGS__>
        {"title", "symbol", PLACE(title), 0},
        {"dirty", "char", PLACE(dirty), 0},
        {"listwindow", "char", PLACE(listwindow), 0},
        {"acceptsmidi", "char", PLACE(acceptsmidi), ASKS(accepts_midi)},
        {"producesmidi", "char", PLACE(producesmidi)},
        {"parametercount", "int32", PLACE(parametercount)},
        {"programcount", "int32", PLACE(programcount)},
        {"presetcount", "int32", PLACE(programcount), ASKS(user_presets)},
        {"haseditor", "char", PLACE(haseditor)},
        {"issynth", "char", PLACE(issynth)},
        {"uniqueid", "long", PLACE(uniqueid)},
        {"initialdelay", "int32", PLACE(initialdelay), ASKS(initial_delay)},
        {"numinputs", "int32", PLACE(initialdelay), ASKS(all_channels<true>),
         (method)set_channels<true>},
        {"savesuserpresets", "char", PLACE(savesuserpresets)},
        {"numoutputs", "int32", PLACE(initialdelay), ASKS(all_channels<false>),
         (method)set_channels<false>},
        {"nummaininputs", "int32", PLACE(initialdelay), ASKS(main_channels<true>)},
        {"nummainoutputs", "int32", PLACE(initialdelay), ASKS(main_channels<false>)},
#undef ASKS
#undef PLACE
    };
    for (const auto& each : attributes)
        class_addattr(c, attr_offset_new(each.name, gensym(each.type), each.flags, each.get,
                                         each.set, (long)each.place));
}

void jpluginwrapper_initclass() {
    zubclass* const c =
        class_new("jpluginwrapper", (method)jpluginwrapper_new, (method)jpluginwrapper_free,
                  sizeof(_jpluginwrapper), nullptr, ATYPE_CANT, 0);
// Pairs a message with the function of the same name behind the prefix. The templates are written
// out below, because each of their messages needs its own instance.
#define MESSAGE(name)                                                                              \
    { #name, (method)jpluginwrapper_##name }
    const messagerow messages[] = {
        MESSAGE(setsamplerateandvectorsize),
        MESSAGE(prepare),
        MESSAGE(flush),
        {"perform", (method)jpluginwrapper_perform<float>},
        {"perform64", (method)jpluginwrapper_perform<double>},
        MESSAGE(canperform64),
        MESSAGE(usingperform64),
        MESSAGE(updatecommand),
        MESSAGE(setpower),
        MESSAGE(getidtab),
        MESSAGE(refreshparameters),
        MESSAGE(setparameter),
        MESSAGE(getparameter),
        {"getparametername", (method)jpluginwrapper_parametertext<name_of>},
        {"getparametertext", (method)jpluginwrapper_parametertext<text_of>},
        {"getparameterlabel", (method)jpluginwrapper_parametertext<label_of>},
        MESSAGE(getparameterindex),
        MESSAGE(setprogram),
        MESSAGE(getprogramname),
        MESSAGE(setprogramname),
        MESSAGE(getpluginname),
        MESSAGE(setlatency),
    };
#undef MESSAGE
    class_addmessages(c, messages);
    plugineditor_addmessages(c);
    pluginpresets_addmessages(c);
    add_attributes(c);
    class_register("nobox"_sym, s_class = c);
    plugineditor_initclass();
    // A manager that exists already is kept, along with the formats that were added to it.
    if (!s_formats)
        s_formats = new Vx9AudioPluginFormatManager;
    pluginpresets_initformats();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

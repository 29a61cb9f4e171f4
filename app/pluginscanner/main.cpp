// Looks into audio plug-ins for the program, which stays alive when one of them crashes.
//
// pluginscanner list FOLDER [full]: names the files to look into, one a line: those that are new or
//     have changed, or all. Plug-ins that are gone are forgotten.
// pluginscanner scan FOLDER FILE: loads a file and writes down what is in it: in the list of known
//     plug-ins, which the program reads before it loads one, and for the browser.
//
// FOLDER is that of the preferences. A file counts as bad from the moment that it is loaded until
// it has answered, so one that crashed isn't tried again before it is asked for or has changed.
#include "objects/audio/plugincache.h"
#include "zub/path.h"

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <thread>
#include <unistd.h>
#include <vector>

namespace {

const char* const information = ".vst3info";

juce::AudioPluginFormat* format_of(juce::AudioPluginFormatManager& formats) {
    for (juce::AudioPluginFormat* const each : formats.getFormats())
        if (each->getName() == "VST3")
            return each;
    return nullptr;
}

// What the browser reads: a file for each plug-in, with its name.
struct Note {
    juce::File file;
    juce::String plugin; // its path
    int uniqueid;        // in there
};

std::vector<Note> notes_in(const juce::File& folder) {
    std::vector<Note> notes;
    for (const juce::File& each :
         folder.findChildFiles(juce::File::findFiles, false, juce::String("*") + information)) {
        const juce::var record = juce::JSON::parse(each);
        notes.push_back({each, record["path"].toString(), record["uniqueid"]});
    }
    return notes;
}

void forget_gone(const juce::File& folder) {
    for (const Note& each : notes_in(folder))
        if (juce::File::isAbsolutePath(each.plugin) && !juce::File(each.plugin).exists())
            each.file.deleteFile();
}

int list(juce::AudioPluginFormat& format, const juce::File& cache, const juce::File& folder,
         bool full) {
    juce::KnownPluginList known;
    plugincache_read(cache, known);
    juce::StringArray written; // those that the browser knows, too
    for (const Note& each : notes_in(folder))
        written.add(each.plugin);
    for (const juce::String& file :
         format.searchPathsForPlugins(format.getDefaultLocationsToSearch(), true, false))
        if (full || !((known.isListingUpToDate(file, format) && written.contains(file)) ||
                      known.getBlacklistedFiles().contains(file)))
            puts(file.toRawUTF8());
    return 0;
}

// The second plug-in of a name gets a number behind it.
juce::File free_place(const juce::File& folder, const juce::PluginDescription& plugin) {
    char name[PATH_NAME_SIZE];
    path_sanitizeplugname(plugin.name.toRawUTF8(), name);
    juce::File place = folder.getChildFile(juce::String::fromUTF8(name) + information);
    for (int number = 2; place.exists(); ++number)
        place = folder.getChildFile(juce::String::fromUTF8(name) + " " + juce::String(number) +
                                    information);
    return place;
}

void write_note(const juce::File& place, const juce::PluginDescription& plugin) {
    juce::DynamicObject::Ptr record = new juce::DynamicObject;
    record->setProperty("path", plugin.fileOrIdentifier);
    record->setProperty("name", plugin.name);
    record->setProperty("uniqueid", plugin.uniqueId);
    place.replaceWithText(juce::JSON::toString(juce::var(record.get())));
}

// Those of a file keep their notes, so that what names them finds them still.
void write_notes(const juce::File& folder, const juce::String& file,
                 const juce::OwnedArray<juce::PluginDescription>& found) {
    folder.createDirectory();
    std::vector<Note> old = notes_in(folder);
    std::erase_if(old, [&](const Note& each) { return each.plugin != file; });
    for (const juce::PluginDescription* const plugin : found) {
        const auto known = std::find_if(old.begin(), old.end(), [&](const Note& each) {
            return each.uniqueid == plugin->uniqueId;
        });
        write_note(known == old.end() ? free_place(folder, *plugin) : known->file, *plugin);
        if (known != old.end())
            old.erase(known);
    }
    for (const Note& each : old)
        each.file.deleteFile();
}

int scan(juce::AudioPluginFormat& format, const juce::File& cache, const juce::File& folder,
         const juce::String& file) {
    plugincache_change(cache, [&](juce::KnownPluginList& known) { known.addToBlacklist(file); });
    juce::OwnedArray<juce::PluginDescription> found;
    format.findAllTypesForFile(found, file);
    if (found.isEmpty())
        return 1;
    plugincache_change(cache, [&](juce::KnownPluginList& known) {
        known.removeFromBlacklist(file);
        for (const juce::PluginDescription& old : known.getTypes())
            if (old.fileOrIdentifier == file)
                known.removeType(old);
        for (int i = found.size(); --i >= 0;) // each comes in front of the others
            known.addType(*found[i]);
    });
    write_notes(folder, file, found);
    return 0;
}

} // namespace

int main(int count, char** arguments) {
    const bool lists = count > 2 && !strcmp(arguments[1], "list");
    if (!lists && (count != 4 || strcmp(arguments[1], "scan"))) {
        fputs("usage: pluginscanner list FOLDER [full]\n"
              "       pluginscanner scan FOLDER FILE\n",
              stderr);
        return 2;
    }
    sigset_t end;
    sigemptyset(&end);
    sigaddset(&end, SIGTERM);
    pthread_sigmask(SIG_BLOCK, &end, nullptr); // also in the threads of plug-ins
    prctl(PR_SET_PDEATHSIG, SIGTERM);          // nobody waits for it then
    const rlimit none{0, 0};
    setrlimit(RLIMIT_CORE, &none);

    const juce::ScopedJuceInitialiser_GUI framework;
    juce::AudioPluginFormatManager formats;
    formats.addDefaultFormats();
    juce::AudioPluginFormat* const format = format_of(formats);
    if (!format)
        return 1;
    const juce::File home(juce::String::fromUTF8(arguments[2]));
    const juce::File cache = home.getChildFile(plugincache_filename(format->getName()));
    const juce::File folder = home.getChildFile("VST3s");
    const juce::String file = lists ? juce::String() : juce::String::fromUTF8(arguments[3]);
    std::thread([=] { // a plug-in that was interrupted isn't bad
        int signal;
        sigwait(&end, &signal);
        if (!lists)
            plugincache_change(
                cache, [&](juce::KnownPluginList& known) { known.removeFromBlacklist(file); });
        _exit(3);
    })
        .detach();
    if (!lists)
        return scan(*format, cache, folder, file);
    forget_gone(folder);
    return list(*format, cache, folder, count > 3);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

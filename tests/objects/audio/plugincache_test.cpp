// What is known of audio plug-ins without loading them.
#include "kernel/object/symbol_literal.h"
#include "objects/audio/jpluginwrapper.h"
#include "objects/audio/plugincache.h"
#include "tests/objects/audio/fakeplugins.h"
#include "tests/support/folder.h"
#include "tests/support/stored.h"
#include "tests/view/support/view.h"
#include "zub/audioplugin.h"

#include <filesystem>

namespace {

// Tests the stored list of plug-ins by itself, without making a wrapper. The list is a file in the
// program's own plug-in folder, not in the test's, so it is deleted before and after each test;
// the inherited test folder holds the plug-in files.
class KnownPlugins : public ViewTest, public TestFolder {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        fake_plugins().updated.clear();
        // The functions of the list take a format, and the fake one is found among those
        // registered by its name.
        for (juce::AudioPluginFormat* const each : jpluginwrapper_formats()->getFormats())
            if (each->getName() == "Fake")
                format = each;
        ASSERT_TRUE(format);
        char path[PATH_NAME_SIZE];
        ASSERT_EQ(audioplugin_folder(path), 0);
        cache = juce::File(path).getChildFile("Fake_Scanned_64.xml");
        cache.deleteFile();
    }
    void TearDown() override {
        cache.deleteFile();
        ViewTest::TearDown();
    }
    // Both number fields get the same value, so a lookup by number doesn't depend on which of them
    // it compares.
    static juce::PluginDescription plugin(const char* name, const juce::String& place, int id) {
        juce::PluginDescription made;
        made.name = name;
        made.pluginFormatName = "Fake";
        made.fileOrIdentifier = place;
        made.uniqueId = made.deprecatedUid = id;
        return made;
    }

    juce::AudioPluginFormat* format = nullptr;
    juce::File cache;
};

} // namespace

TEST_F(KnownPlugins, AreFoundByTheirPlaceNameAndNumber) {
    // Added one at a time, as scans would do it. The order matters below, where the later of two
    // at the same place is preferred.
    for (const auto& each : {plugin("Alto", "/a/duo.fake", 1), plugin("Bass", "/a/duo.fake", 2),
                             plugin("Solo", "solo.fake", 3), plugin("Old", "/a/old.fake", 4),
                             plugin("Reverb", "AudioUnit:Effects/aufx,rvrb,zub", 5),
                             plugin("Organ", "AudioUnit:Synths/aumu,orgn,zub", 6)})
        jpluginwrapper_adddescriptiontoxmlfile(format, each);
    // Makes the fake format report this one as changed since it was listed, so its entry no longer
    // counts.
    fake_plugins().updated = "Old";
    // The place comes first and the number picks among those there; an unknown number such as 9
    // falls back to the last, Bass. If nothing has that place, an entry listed under the bare name
    // is taken, so "solo.fake" is found but "duo.fake", listed with a full path, isn't. Audio
    // Units may match by what follows the slash, provided that both the prefix and the slash are
    // there.
    const struct {
        const char *identifier, *name;
        int64_t id;
        const char* found;
    } cases[] = {
        {"/a/duo.fake", "", 1, "Alto"},
        {"/a/duo.fake", "", 2, "Bass"},
        {"/a/duo.fake", "solo.fake", 9, "Bass"}, // the one that came last
        {"/a/duo.fake", "", 0, "Bass"},
        {"/b/solo.fake", "solo.fake", 0, "Solo"},
        {"/b/duo.fake", "duo.fake", 2, "none"},
        {"/a/old.fake", "", 4, "none"}, // it has been updated since
        {"AudioUnit:Effects/aufx,rvrb,zub", "", 0, "Reverb"},
        {"AudioUnit:Instruments/aumu,orgn,zub", "", 0, "Organ"}, // it has moved
        {"AudioUnit:Instruments/aumu,none,zub", "", 0, "none"},
        {"AudioUnit:aumu,orgn,zub", "", 0, "none"},
        {"Instruments/aumu,orgn,zub", "", 0, "none"},
        {"", "", 0, "none"},
    };
    for (const auto& each : cases) {
        const auto found =
            jpluginwrapper_getdescriptionfromxmlfile(format, each.identifier, each.name, each.id);
        EXPECT_EQ(found ? found->name : "none", each.found)
            << each.identifier << " " << each.name << " " << each.id;
    }
    // One plug-in a line, in the order in which they came.
    juce::StringArray names;
    // Takes one name from a line, so two plug-ins on the same line would leave a name missing and
    // fail the comparison with the list that was read.
    for (const juce::String& line : juce::StringArray::fromLines(cache.loadFileAsString()))
        if (line.contains("<PLUGIN"))
            names.add(line.fromFirstOccurrenceOf("name=\"", false, false)
                          .upToFirstOccurrenceOf("\"", false, false));
    juce::KnownPluginList list;
    plugincache_read(cache, list);
    juce::StringArray read;
    for (const juce::PluginDescription& each : list.getTypes())
        read.add(each.name);
    EXPECT_EQ(read.joinIntoString(" "), names.joinIntoString(" "));
    EXPECT_TRUE(cache.loadFileAsString().startsWith("<?xml version=\"1.0\" encoding=\"UTF-8\"?>"));
}

// Somebody may look into it, and the scan reads and writes the same.
TEST_F(KnownPlugins, AreWrittenInOneForm) {
    // The ampersand has to be escaped in the file, which makes the stored text cover that too.
    juce::PluginDescription made = plugin("Solo & Co", "/a/solo.fake", 31);
    made.manufacturerName = "Somebody";
    made.numInputChannels = 1;
    made.numOutputChannels = 2;
    jpluginwrapper_adddescriptiontoxmlfile(format, made);
    expect_stored("tests/objects/audio/plugincache.txt", cache.loadFileAsString().toStdString());
    char path[PATH_NAME_SIZE];
    const juce::File folder = cache.getParentDirectory(), away = folder.getSiblingFile("away");
    // Moved aside rather than deleted, since the folder may hold more than this test has put
    // there.
    ASSERT_TRUE(folder.moveFileTo(away));
    EXPECT_EQ(audioplugin_folder(path), 0); // which makes it
    EXPECT_TRUE(folder.isDirectory());
    // The newly made folder goes first, to clear the place for the one that was moved away.
    folder.deleteRecursively();
    ASSERT_TRUE(away.moveFileTo(folder));
}

TEST_F(KnownPlugins, AreBadUnderEachOfTheirNames) {
    for (const char* const name : {"bad.fake", "good.fake"})
        write(name, "");
    // Each file gets a second name through a link, so that a ban can be set under one name and
    // asked for under the other.
    std::filesystem::create_symlink(folder / "bad.fake", folder / "link.fake");
    std::filesystem::create_symlink(folder / "good.fake", folder / "other.fake");
    const auto is_bad = [&](const char* name) {
        return plugincache_isbad(*format, juce::File((folder / name).string()));
    };
    EXPECT_FALSE(is_bad("bad.fake")); // there is no list yet
    for (const char* const listed : {"bad.fake", "link.fake"}) {
        SCOPED_TRACE(listed);
        plugincache_change(cache, [&](juce::KnownPluginList& list) {
            // Both parts are emptied, or the ban from the first round would still answer in the
            // second.
            list.clear();
            list.clearBlacklistedFiles();
            // A bare name without a folder must not ban the file of that name, so "good.fake"
            // stays good below.
            list.addToBlacklist("good.fake"); // no place
            list.addToBlacklist((folder / listed).string());
        });
        EXPECT_TRUE(is_bad("bad.fake"));
        EXPECT_TRUE(is_bad("link.fake"));
        EXPECT_FALSE(is_bad("good.fake"));
        EXPECT_FALSE(is_bad("other.fake"));
    }
    // An empty file has no place to compare, and the answer is simply no.
    EXPECT_FALSE(plugincache_isbad(*format, juce::File()));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

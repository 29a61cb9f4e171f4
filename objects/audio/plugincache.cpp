/*
 * Keeps a file of plug-in descriptions for each format and looks plug-ins up in it. Lists are
 * filled through read, which drops the entries its caller has no use for: outdated bad ones for
 * plugincache_read, all bad ones for a search for a description. Writing goes through
 * plugincache_change, which holds a lock between processes while it reads, changes and writes the
 * file. A bad plug-in is stored with a sum over its files, so it gets another chance once they
 * differ.
 */
#include "objects/audio/plugincache.h"

#include "files/userfolders/preferencefolder.h"
#include "zub/audioplugin.h"

namespace {

constexpr const char* audiounit = "AudioUnit:";

// The files of a bundle, which may just be copied: another text once one of them is another.
juce::String files_of(const juce::String& plugin) {
    // An identifier that is no absolute path gives an empty File, and so the sum 0 each time: once
    // stored with that sum, such a plug-in never becomes outdated.
    const juce::File bundle =
        juce::File::isAbsolutePath(plugin) ? juce::File(plugin) : juce::File();
    juce::uint64 sum = 0;
    const auto add = [&](const juce::File& each) {
        // Adding the hashes makes the order in which the folder is walked irrelevant. Overflow
        // just wraps, as the type is unsigned.
        sum +=
            (juce::uint64)(each.getRelativePathFrom(bundle) + " " + juce::String(each.getSize()) +
                           " " + juce::String(each.getLastModificationTime().toMilliseconds()))
                .hashCode64();
    };
    if (bundle.existsAsFile())
        add(bundle);
    else if (bundle.isDirectory())
        for (const auto& each : juce::RangedDirectoryIterator(
                 bundle, true, "*", juce::File::findFiles, juce::File::FollowSymlinks::noCycles))
            add(each.getFile());
    return juce::String::toHexString(sum);
}

// It was bad as it was then.
bool is_outdated(const juce::XmlElement& bad) {
    // An entry without the attribute counts as current, so its plug-in stays bad.
    return bad.hasAttribute("files") &&
           bad.getStringAttribute("files") != files_of(bad.getStringAttribute("id"));
}

// Leaves the list as it was when the file is missing or can't be parsed.
void read(const juce::File& file, juce::KnownPluginList& list,
          bool (*leaves)(const juce::XmlElement&)) {
    const std::unique_ptr<juce::XmlElement> xml = juce::parseXML(file);
    if (!xml)
        return;
    // A list puts what it reads in front: backwards, the plug-ins of a file keep their order.
    juce::XmlElement backwards(xml->getTagName());
    while (juce::XmlElement* const each = xml->getFirstChildElement()) {
        // Taken out without being deleted, so each element has to be deleted here or handed on to
        // its new parent. Children a, b, c become c, b, a there, and the list then ends with a, b,
        // c.
        xml->removeChildElement(each, false);
        if (leaves(*each))
            delete each;
        else
            backwards.prependChildElement(each);
    }
    list.recreateFromXml(backwards);
}

// Nowhere without a folder for preferences.
juce::File cache_of(const juce::AudioPluginFormat& format) {
    // Each failure gives an empty File, which callers must check for before they use it.
    t_pathid folder = 0;
    char pathname[PATH_NAME_SIZE] = "", native[PATH_NAME_SIZE] = "";
    if (preferences_path(nullptr, 0, &folder) || path_topathname(folder, "", pathname) ||
        path_nameconform(pathname, native, PATH_STYLE_NATIVE, PATH_TYPE_BOOT) || !*native)
        return {};
    return juce::File(juce::String::fromUTF8(native))
        .getChildFile(plugincache_filename(format.getName()));
}

} // namespace

juce::String plugincache_filename(const juce::String& format) {
    return format + "_Scanned_64.xml";
}

void plugincache_read(const juce::File& file, juce::KnownPluginList& list) {
    read(file, list, is_outdated);
}

void plugincache_change(const juce::File& file,
                        const std::function<void(juce::KnownPluginList&)>& change) {
    // The name comes from the file's path, so programs that change the same file wait for each
    // other, and none overwrites what another has just added.
    juce::InterProcessLock lock("zub" + juce::String::toHexString(file.hashCode64()));
    const juce::InterProcessLock::ScopedLockType hold(lock);
    juce::KnownPluginList list;
    plugincache_read(file, list);
    change(list);
    juce::XmlElement::TextFormat format;
    format.customEncoding = "UTF-8";
    format.lineWrapLength = 60;
    const std::unique_ptr<juce::XmlElement> xml = list.createXml();
    // The list remembers just the identifiers of bad plug-ins, so their sums are worked out anew
    // before each write.
    for (juce::XmlElement* const each : xml->getChildWithTagNameIterator("BLACKLISTED"))
        each->setAttribute("files", files_of(each->getStringAttribute("id")));
    xml->writeTo(file, format);
}

bool plugincache_isbad(const juce::AudioPluginFormat& format, const juce::File& plugin) {
    const juce::File cache = cache_of(format);
    if (cache == juce::File() || plugin == juce::File())
        return false;
    const std::unique_ptr<juce::XmlElement> xml = juce::parseXML(cache);
    if (!xml)
        return false;
    for (const juce::XmlElement* const each : xml->getChildWithTagNameIterator("BLACKLISTED")) {
        const juce::String id = each->getStringAttribute("id");
        // This comes first, as juce::File wants an absolute path. Links are followed on both
        // sides, so a plug-in reached through one matches too. The sum is last because it may walk
        // a whole bundle.
        if (juce::File::isAbsolutePath(id) &&
            (juce::File(id) == plugin ||
             juce::File(id).getLinkedTarget() == plugin.getLinkedTarget()) &&
            !is_outdated(*each))
            return true;
    }
    return false;
}

juce::String jpluginwrapper_createidentifierstring(const juce::String& fileOrIdentifier,
                                                   int64_t uniqueid) {
    // JUCE ends its identifiers with the same two 32-bit numbers in hexadecimal, so the two must
    // stay alike. A uniqueid of 255 gives "-ff" at the end; the upper half of a 64-bit one is cut
    // off.
    return "-" + juce::String::toHexString(fileOrIdentifier.hashCode()) + "-" +
           juce::String::toHexString((int)uniqueid);
}

std::unique_ptr<juce::PluginDescription>
jpluginwrapper_getdescriptionfromxmlfile(juce::AudioPluginFormat* format, const char* identifier,
                                         const char* name, int64_t uniqueid) {
    const juce::File file = cache_of(*format);
    if (file == juce::File())
        return nullptr;
    juce::KnownPluginList list; // without the bad ones, whose files would be looked at
    read(file, list, [](const juce::XmlElement& each) { return each.hasTagName("BLACKLISTED"); });
    const juce::String wanted = juce::String::fromUTF8(identifier);
    // The searches go from the most exact to the loosest, each tried when those before it found
    // nothing. A uniqueid of 0 skips the first.
    std::unique_ptr<juce::PluginDescription> found;
    if (uniqueid)
        found = list.getTypeForIdentifierString(
            jpluginwrapper_createidentifierstring(wanted, uniqueid));
    if (!found)
        found = list.getTypeForFile(wanted);
    if (!found)
        found = list.getTypeForFile(juce::String::fromUTF8(name));
    // For "AudioUnit:A/x" the text from the first slash on, "/x", is compared, so an entry
    // "AudioUnit:B/x" is found as well.
    if (!found && wanted.startsWith(audiounit) && wanted.containsChar('/')) {
        const juce::String end = wanted.fromFirstOccurrenceOf("/", true, false);
        for (const juce::PluginDescription& each : list.getTypes())
            if (each.fileOrIdentifier.startsWith(audiounit) && each.fileOrIdentifier.endsWith(end))
                return std::make_unique<juce::PluginDescription>(each);
    }
    if (found && format->pluginNeedsRescanning(*found)) // it has been updated since
        return nullptr;
    return found;
}

void jpluginwrapper_adddescriptiontoxmlfile(juce::AudioPluginFormat* format,
                                            const juce::PluginDescription& description) {
    const juce::File file = cache_of(*format);
    if (file != juce::File())
        plugincache_change(file, [&](juce::KnownPluginList& list) { list.addType(description); });
}

long audioplugin_folder(char* systempath) {
    t_pathid folder = 0;
    // If there is no folder, its error is returned and systempath isn't written.
    const long failed = preferences_path(nullptr, 1, &folder);
    return failed ? failed : path_toabsolutesystempath(folder, "", systempath);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

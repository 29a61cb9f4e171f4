// The program that looks into audio plug-ins, run as the application runs it: what it says, and
// what stands in its files afterwards, step by step, as in steps.txt.
#include "tests/support/folder.h"
#include "tests/support/stored.h"
#include "tests/support/texts.h"

#include <gtest/gtest.h>
#include <juce_core/juce_core.h>

#include <algorithm>
#include <cstdio>
#include <vector>

namespace fs = std::filesystem;

namespace {

// The temporary folder serves the scanner as its home. Tests lay plug-ins into it, run the scanner
// through step and compare the collected result with a stored text at the end.
class PluginScanner : public testing::Test, public TestFolder {
protected:
    // Links instead of copies let one plug-in appear at several places, and removing one of them
    // leaves the built plug-in alone.
    void put(const char* plugin, const char* place) const {
        const fs::path to = folder / ".vst3" / place;
        fs::create_directories(to.parent_path());
        fs::create_symlink(fs::path(AUDIOPLUGINS) / (std::string(plugin) + ".vst3"), to);
    }

    static std::string sorted(std::vector<std::string> lines) { // files come in any order
        std::sort(lines.begin(), lines.end());
        std::string all;
        for (const std::string& each : lines)
            all += each + "\n";
        return all;
    }

    // What it prints, and how it ended.
    std::string run(const std::string& arguments) const {
        // HOME changes only inside this shell, and the arguments stand there unquoted, so that
        // "$HOME" in them is expanded. The exit at the end keeps the shell from replacing itself
        // with the scanner: a scanner killed by a signal then gives 128 plus its number, for
        // instance 139 for SIGSEGV, instead of a status that WEXITSTATUS can't read.
        const std::string command = "cd '" + folder.string() +
                                    "' && export HOME=\"$PWD\"; '" PLUGINSCANNER "' " + arguments +
                                    " 2>&1; exit $?";
        FILE* const output = popen(command.c_str(), "r");
        std::string all;
        for (int c; (c = fgetc(output)) != EOF;)
            all += (char)c;
        const int status = WEXITSTATUS(pclose(output));
        if (status > 128)
            return "crashes\n";
        // Only "list préfs", with or without more words, gets its lines sorted. What a scan prints
        // stays in its order.
        return (arguments.starts_with("list p") ? sorted(lines_of(all)) : all) + "ends with " +
               std::to_string(status) + "\n";
    }

    // The plug-ins that are known, the last one first, and those that are bad.
    std::string known() const {
        // Without a readable file the pointer is null, the loop doesn't run and the answer is
        // empty. Attributes that an element lacks are left out, so plug-ins and bad files can
        // share the loop.
        const auto xml =
            juce::parseXML(juce::File((folder / "préfs/VST3_Scanned_64.xml").string()));
        std::string all;
        for (const juce::XmlElement* each = xml ? xml->getFirstChildElement() : nullptr; each;
             each = each->getNextElement()) {
            all += (each->getTagName() + ":").toStdString();
            for (const char* const part : {"name", "id", "file", "uniqueId"})
                if (each->hasAttribute(part))
                    all += " " + each->getStringAttribute(part).toStdString();
            all += "\n";
        }
        return all;
    }

    std::string notes() const {
        std::vector<fs::path> files;
        // With the error code a missing folder gives no entries instead of an exception, as before
        // the first scan.
        std::error_code none;
        for (const auto& each : fs::directory_iterator(folder / "préfs/VST3s", none))
            files.push_back(each);
        std::sort(files.begin(), files.end());
        std::string all;
        for (const fs::path& each : files) {
            // Parts that are missing, or a file that is no JSON, show as empty texts between the
            // blanks.
            const juce::var record = juce::JSON::parse(juce::File(each.string()));
            all += each.filename().string() + ":";
            for (const char* const part : {"name", "path", "uniqueid"})
                all += " " + record[part].toString().toStdString();
            all += "\n";
        }
        return all;
    }

    void note(const char* name, const std::string& path) const { // as the scanner writes them
        write(std::string("préfs/VST3s/") + name + ".vst3info",
              "{\"path\": \"" + path + "\", \"name\": \"" + name + "\", \"uniqueid\": 7}");
    }

    // Adds the arguments and, indented below them, what was said and what the files hold now. The
    // temporary folder has another name in each run, so it is replaced by HOME before anything is
    // stored.
    void step(const std::string& arguments) {
        result += arguments + "\n";
        std::string said = run(arguments);
        said += known();
        said += notes();
        said = replaced(said, folder.string(), "HOME");
        for (const std::string& line : lines_of(said))
            result += "  " + line + "\n";
    }

    std::string result;
};

// Waits for a plug-in that doesn't end to load, then does what is said to the scanner, whose
// process is $1.
constexpr char INTERRUPT[] = R"sh(
    cd "$HOME"
    mkdir -p prefs .vst3/hang.vst3/Contents/$(uname -m)-linux
    mkfifo .vst3/hang.vst3/Contents/$(uname -m)-linux/hang.so
    exec 2> /dev/null
    known() { grep -o '<BLACKLISTED id="[^"]*' prefs/VST3_Scanned_64.xml | sed "s|$HOME|HOME|"; }
    loading() {
        for i in $(seq 1000); do grep -q BLACKLISTED prefs/VST3_Scanned_64.xml && break; sleep 0.01; done
        known
    }
    "$SCANNER" scan prefs "$HOME/.vst3/hang.vst3" &
    loading
    grep 'core file' /proc/$!/limits | tr -s ' '
    kill -TERM $!
    wait $!
    echo "ends with $?"
    known
    # Whoever started it crashes.
    sh -c '"$SCANNER" scan prefs "$HOME/.vst3/hang.vst3" & echo $! > scanner; wait' &
    loading
    kill -KILL $!
    for i in $(seq 1000); do kill -0 $(cat scanner) || break; sleep 0.01; done
    known
    echo "ends, too"
)sh";

} // namespace

// The library of the plug-in is a named pipe that nobody writes to, so loading it never ends, and
// the scanner can be stopped in the middle.
TEST_F(PluginScanner, BlamesNoPluginThatWasInterrupted) {
    setenv("SCANNER", PLUGINSCANNER, 1);
    // Copied into a string, since the pointer from getenv need not outlast the setenv that
    // follows. The shell takes over the environment when popen starts it, so HOME can be set back
    // right afterwards.
    const std::string before = getenv("HOME");
    setenv("HOME", folder.c_str(), 1);
    FILE* const output = popen(INTERRUPT, "r");
    setenv("HOME", before.c_str(), 1);
    std::string all;
    for (int c; (c = fgetc(output)) != EOF;)
        all += (char)c;
    pclose(output);
    const std::string bad = "<BLACKLISTED id=\"HOME/.vst3/hang.vst3\n";
    // The entry is there while the plug-in loads and must be gone after either end: "known" prints
    // nothing after "ends with 3" and nothing before "ends, too". The pattern of grep stops before
    // the closing quote, therefore it is missing here as well.
    EXPECT_EQ(all, bad + "Max core file size 0 0 bytes \nends with 3\n" + bad + "ends, too\n");
}

// The steps build on one another: the files that one leaves are what the next one finds. A step
// that is added or moved changes the stored text of those after it.
TEST_F(PluginScanner, StepsAreAsStored) {
    fs::create_directories(folder / "préfs");
    put("gain", "gain.vst3");
    put("gain", "older/gain.vst3");
    put("gain", "ältest/gain.vst3");
    put("bare", "bare.vst3");
    put("crash", "crash.vst3");
    for (const char* const arguments : {"", "list", "scan préfs", "scan préfs a b", "look préfs a"})
        step(arguments);
    step("list préfs");
    // "nothing" was never put there, so the last of these scans asks for a file that doesn't
    // exist.
    for (const char* const name : {"gain", "bare", "crash", "older/gain", "ältest/gain", "nothing"})
        step("scan préfs \"$HOME/.vst3/" + std::string(name) + ".vst3\"");
    step("list préfs");
    step("list préfs full");
    note("Former", (folder / ".vst3/gain.vst3").string()); // was in that file, too
    note("Elsewhere", "no file");
    step("scan préfs \"$HOME/.vst3/gain.vst3\""); // it keeps its note
    fs::remove(folder / ".vst3/older/gain.vst3"); // another version takes its place
    fs::create_directory(folder / ".vst3/older/gain.vst3");
    step("list préfs");
    fs::remove(folder / ".vst3/gain.vst3");
    fs::remove(folder / "préfs/VST3s/Bare.vst3info");
    step("list préfs");
    // One file with two plug-ins, whose next version has one again.
    setenv("ZUB_SECOND_PLUGIN", "B\u00e4r/2", 1); // a file can't be called so
    // Twice with the same two plug-ins, to see what a repeated scan does to entries and notes that
    // are there already. The scanner inherits the variable through the shell.
    step("scan préfs \"$HOME/.vst3/bare.vst3\"");
    step("scan préfs \"$HOME/.vst3/bare.vst3\"");
    unsetenv("ZUB_SECOND_PLUGIN");
    step("scan préfs \"$HOME/.vst3/bare.vst3\"");
    // One that is being copied.
    write(".vst3/late.vst3/Contents/Info.json", "{}");
    // The bundle has its Info.json but no library yet. The library appears below as an empty file,
    // and the list is asked for before and after that.
    step("scan préfs \"$HOME/.vst3/late.vst3\"");
    step("list préfs");
    write(".vst3/late.vst3/Contents/x86_64-linux/late.so", "");
    step("list préfs");
    expect_stored("tests/app/pluginscanner/steps.txt", result);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

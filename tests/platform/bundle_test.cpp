/*
 * Checks how a folder is taken as a bundle: its information is read from Contents, its code is
 * loaded, and the address of a function leads back to the bundle around it. The tests write small
 * trees into a folder, get the bundle by path with bundle_get() and compare what it tells. The
 * same folder gives the same pointer, even if the path holds "..", so bundles can be compared by
 * address. A function is found only after bundle_load(). Information that breaks off or is nested
 * too deep counts as empty.
 */
#include "platform/bundle.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/kept.h"
#include "zub/dictionary.h"
#include "zub/symbol.h"

#include <zlib.h>

#include <dlfcn.h>

namespace fs = std::filesystem;

namespace {
using Bundle = FolderTest;
} // namespace

TEST_F(Bundle, LoadsCodeWithItsInformation) {
    // Any library will do.
    Dl_info library;
    // The shared library that zlibVersion lies in is copied as the code of both bundles, so the
    // tests need one that was loaded dynamically.
    ASSERT_TRUE(dladdr((void*)dlsym(RTLD_DEFAULT, "zlibVersion"), &library));
    write("a.zbo/Contents/Info.json", R"({"CFBundleIdentifier": "org.test.a"})");
    // b names its code itself, so "code" in MacOS is loaded; a has no such entry, and there a.so
    // is found by the name of the bundle.
    write("b.zbo/Contents/Info.plist",
          "<?xml version=\"1.0\"?><plist><dict><key>CFBundleIdentifier</key><string>org.test.b"
          "</string><key>CFBundleExecutable</key><string>code</string><key>list</key><array>"
          "<integer>3</integer><dict><key>x</key><true/></dict></array></dict></plist>");
    fs::create_directories(folder / "a.zbo/Contents/Linux");
    fs::create_directories(folder / "b.zbo/Contents/MacOS");
    fs::copy_file(library.dli_fname, folder / "a.zbo/Contents/Linux/a.so");
    fs::copy_file(library.dli_fname, folder / "b.zbo/Contents/MacOS/code");
    for (const char* name : {"a", "b"}) {
        bundle* b = bundle_get(folder / (std::string(name) + ".zbo"));
        ASSERT_NE(b, nullptr);
        EXPECT_EQ(bundle_identifier(b), std::string("org.test.") + name);
        // Null before loading, although the program itself has a function of that name.
        EXPECT_EQ(bundle_function(b, "zlibVersion"), nullptr);
        // Starts with text, as a load that succeeds has to empty it.
        std::string reason = "old";
        EXPECT_EQ(bundle_load(b, &reason), 0) << reason;
        EXPECT_EQ(reason, "");
        EXPECT_EQ(bundle_load(b), 0);
        void* function = bundle_function(b, "zlibVersion");
        ASSERT_NE(function, nullptr);
        EXPECT_EQ(GetCurrentlyExecutingBundleOfFunction(function), b);
    }
    long count;
    atom* atoms;
    bundle* b = bundle_get(folder / "b.zbo/Contents/..");
    EXPECT_EQ(dictionary_getatoms(bundle_info(b), gensym("list"), &count, &atoms), 0);
    EXPECT_EQ(count, 2);
}

TEST_F(Bundle, SurvivesWhatIsNone) {
    write("bad.zbo/Contents/Info.plist", "<plist><dict><key>a</key><array><string>b</string>");
    write("bad.zbo/Contents/Linux/bad.so", "no code");
    bundle* b = bundle_get(folder / "bad.zbo");
    EXPECT_EQ(bundle_identifier(b), "");
    std::string reason;
    EXPECT_EQ(bundle_load(b, &reason), -1);
    EXPECT_NE(reason, "");
    EXPECT_EQ(bundle_get(folder / "none.zbo"), nullptr);
    // Well formed, and 200001 dictionaries deep with the outer one. It must come out empty instead
    // of using up the stack.
    std::string deep = "<plist><dict><key>CFBundleIdentifier</key><string>x</string>";
    for (int i = 0; i < 200000; ++i)
        deep += "<key>a</key><dict>";
    for (int i = 0; i < 200001; ++i)
        deep += "</dict>";
    write("deep.zbo/Contents/Info.plist", deep + "</plist>");
    EXPECT_EQ(bundle_identifier(bundle_get(folder / "deep.zbo")), "");
    // Each round adds one dictionary around the text, so 100 gives 99 rounds and, with the
    // outermost, 100 levels. Each level has the identifier, so at 101 its absence means that the
    // whole was given up.
    for (const int depth : {100, 101}) { // as much as is read, and more
        std::string text = "<key>CFBundleIdentifier</key><string>x</string>";
        for (int i = 1; i < depth; ++i)
            text = "<key>CFBundleIdentifier</key><string>x</string><key>a</key><dict>" + text +
                   "</dict>";
        const std::string name = std::to_string(depth) + ".zbo";
        write(name + "/Contents/Info.plist", "<plist><dict>" + text + "</dict></plist>");
        EXPECT_EQ(bundle_identifier(bundle_get(folder / name)), depth > 100 ? "" : "x");
    }
    b = bundle_get(folder);
    EXPECT_EQ(bundle_load(b, &reason), -1);
    EXPECT_EQ(reason, "there is no code in " + folder.string());
}

// What finds no place in the information, and what was read until a text broke off.
TEST_F(Bundle, KeepsNothingOfWhatItCantRead) {
    std::string many;
    for (int i = 0; i < 3000; ++i)
        many += "<dict/>";
    const std::string texts[] = {
        "<plist><dict>" + many + "</dict></plist>",
        "<plist><array>" + many + "</array><dict/></plist>",
        "<plist><dict/>" + many + "</plist>",
        "<plist><dict><key>a</key><array>" + many,
        "<plist><dict><key>a</key><array>" + many + "</array></dict>",
    };
    for (const std::string& text : texts) {
        auto read_again = [&, i = 0]() mutable {
            // The number grows over all calls for a text, so each reading gets a folder of its
            // own; a folder used before would give the bundle that is already there.
            const std::string name =
                std::to_string(&text - texts) + "." + std::to_string(++i) + ".zbo";
            write(name + "/Contents/Info.plist", text);
            EXPECT_EQ(json(bundle_info(bundle_get(folder / name))), "{}");
        };
        read_again(); // what it takes is used again
        const held before;
        for (int i = 0; i < 10; ++i)
            read_again();
        const held after;
        // Ten readings of 3000 dictionaries make 30000; keeping as little as 34 bytes of each
        // would pass the limit.
        EXPECT_LT(after.bytes, before.bytes + 1'000'000) << text.substr(0, 50);
        EXPECT_EQ(after.files, before.files);
    }
}

// Tests run without a bundle: then it is the folder of the program.
TEST_F(Bundle, OfTheProgramIsItsFolder) {
    bundle* const own = bundle_get(fs::read_symlink("/proc/self/exe").parent_path());
    EXPECT_EQ(bundle_main(), own);
    EXPECT_EQ(GetCurrentlyExecutingBundle(), own);
    int local = 0;
    EXPECT_EQ(GetCurrentlyExecutingBundleOfFunction(&local), nullptr); // there is no code
    bundle* const other = bundle_get(folder);
    // A bundle set here comes before the folder of the program.
    g_mainbundle = other;
    EXPECT_EQ(bundle_main(), other);
    g_mainbundle = nullptr;
}

// Code in a plug-in that lies in our program belongs to the program, and to the plug-in elsewhere.
TEST_F(Bundle, IsTheOneAroundTheCode) {
    Dl_info library;
    ASSERT_TRUE(dladdr((void*)dlsym(RTLD_DEFAULT, "zlibVersion"), &library));
    // The identifier is also the name of the folder. With the program's own, the answer is the
    // outer bundle; with the other, the inner one.
    for (const char* identifier : {"com.velloc.zub", "org.test.other"}) {
        const std::string around = identifier;
        write(around + "/Contents/Info.json", "{\"CFBundleIdentifier\": \"" + around + "\"}");
        // Info.json comes first: were this read instead, the identifier would be "lost" and the
        // first case would fail.
        write(around + "/Contents/Info.plist",
              "<plist><dict><key>CFBundleIdentifier</key><string>lost</string></dict></plist>");
        write(around + "/Contents/in.zbo/Contents/Linux/x", "");
        fs::copy_file(library.dli_fname, folder / around / "Contents/in.zbo/Contents/Linux/in.so");
        bundle* const inner = bundle_get(folder / around / "Contents/in.zbo");
        ASSERT_EQ(bundle_load(inner), 0);
        EXPECT_EQ(GetCurrentlyExecutingBundleOfFunction(bundle_function(inner, "zlibVersion")),
                  around == "com.velloc.zub" ? bundle_get(folder / around) : inner);
    }
}

TEST_F(Bundle, ReadsAllKindsOfInformation) {
    // Booleans become 1 and 0, dates and data stay text, and an unknown tag is left out with its
    // key. What has no key, lies outside the first dictionary or belongs to a text that breaks off
    // is left out too.
    const struct {
        const char *text, *record;
    } cases[] = {
        {"<plist><dict><key>a</key><string>x &amp; ü</string><key>b</key><integer>-3</integer>"
         "<key>c</key><real>1.5</real><key>d</key><true/><key>e</key><false/><key>f</key><date>"
         "2026</date><key>g</key><data>AAA=</data><key>h</key><other>x</other></dict></plist>",
         R"({"a":"x & ü","b":-3,"c":1.5,"d":1,"e":0,"f":"2026","g":"AAA="})"},
        {"<plist><dict><key>a</key><array><string>x</string><array><integer>1</integer></array>"
         "<dict><key>b</key><dict/></dict></array><key>c</key><string/></dict></plist>",
         R"({"a":["x",[1],{"b":{}}],"c":""})"},
        {"<plist><dict><string>without a key</string><dict/></dict></plist>", "{}"},
        {"<plist><string>outside</string><array><dict/></array></plist>", "{}"},
        {"<plist><dict><key>a</key><true/></dict><dict><key>b</key><true/></dict></plist>",
         R"({"a":1})"},
        {"<plist><dict><key>a</key><true/></dict>", "{}"}, // damaged
        {"", "{}"},
    };
    for (const auto& c : cases) {
        const std::string name = std::to_string(&c - cases) + ".zbo";
        write(name + "/Contents/Info.plist", c.text);
        bundle* const b = bundle_get(folder / name);
        EXPECT_EQ(json(bundle_info(b)), c.record) << c.text;
        EXPECT_EQ(bundle_folder(b), folder / name);
        // Both are paths only; neither folder has been made here.
        EXPECT_EQ(bundle_resources(b), folder / name / "Contents/Resources");
        EXPECT_EQ(bundle_frameworks(b), folder / name / "Contents/Frameworks");
        EXPECT_FALSE(BundleIsZub(b));
    }
    // The identifier is compared without regard to case.
    write("ours/Contents/Info.json", R"({"CFBundleIdentifier": "COM.velloc.zub"})");
    EXPECT_TRUE(BundleIsZub(bundle_get(folder / "ours")));
    // Without Contents the folder itself holds the resources.
    id("plain");
    EXPECT_EQ(bundle_resources(bundle_get(folder / "plain")), folder / "plain");
    EXPECT_EQ(bundle_get(folder / "plain/../plain"), bundle_get(folder / "plain"));
    write("file", "");
    EXPECT_EQ(bundle_get(folder / "file"), nullptr);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

/*
 * Makes small fontconfig configurations from copies of a few fonts, sets each as the current one
 * and checks which families installed_families lists and which of them it calls fixed. The current
 * configuration belongs to the whole process, so each step holds a reference to the previous one
 * and puts it back before it destroys its own. The copies made at the start are used again by the
 * later steps.
 */
#include "platform/installedfonts.h"
#include "tests/support/folder.h"
#include "tests/support/kept.h"

#include <fontconfig/fontconfig.h>

namespace fs = std::filesystem;

namespace {

// The file of a family that the program needs anyway, for signs that others lack.
std::string file_of(const char* family) {
    // Asks the current configuration for the files of this family and takes the first one. The
    // result is empty if there is none, which makes the test skip.
    FcPattern* const wanted = FcPatternCreate();
    FcPatternAddString(wanted, FC_FAMILY, (const FcChar8*)family);
    FcObjectSet* const objects = FcObjectSetBuild(FC_FILE, nullptr);
    FcFontSet* const found = FcFontList(nullptr, wanted, objects);
    FcChar8* file = nullptr;
    if (found && found->nfont)
        FcPatternGetString(found->fonts[0], FC_FILE, 0, &file);
    // The string belongs to the font set, so it must be copied before the set is destroyed.
    const std::string path = file ? (const char*)file : "";
    FcFontSetDestroy(found);
    FcObjectSetDestroy(objects);
    FcPatternDestroy(wanted);
    return path;
}

using InstalledFonts = FolderTest;

} // namespace

TEST_F(InstalledFonts, AreThoseThatCanBeDrawn) {
    const std::string plain = file_of("DejaVu Sans"), fixed = file_of("DejaVu Sans Mono"),
                      other = file_of("DejaVu Serif");
    if (plain.empty() || fixed.empty() || other.empty())
        GTEST_SKIP() << "the machine lacks the fonts";
    // The fixed font is there twice and must be listed once. The suffix in capitals must be
    // accepted, and the family in the .woff file must be missing from the result.
    const std::pair<std::string, const char*> files[] = {
        {plain, "plain.ttf"}, {fixed, "fixed.OTF"}, {fixed, "again.ttf"}, {other, "other.woff"}};
    // This reference keeps the usual configuration alive while another one is current; otherwise
    // replacing it could free it.
    FcConfig* const usual = FcConfigReference(nullptr);
    // A new configuration is empty, so none of the machine's other fonts can get into the result.
    FcConfig* const own = FcConfigCreate();
    for (const auto& [file, name] : files) {
        fs::copy_file(file, folder / name);
        EXPECT_TRUE(FcConfigAppFontAddFile(own, (const FcChar8*)(folder / name).c_str()));
    }
    FcConfigSetCurrent(own);
    std::string result;
    for (const installedfamily& family : installed_families())
        result += family.name + (family.fixedwidth ? " (fixed)\n" : "\n");
    // This has to run before the usual configuration returns, so that it goes through the same few
    // fonts.
    EXPECT_FALSE(keeps_something([] { installed_families(); }));
    FcConfigSetCurrent(usual);
    FcConfigDestroy(usual);
    FcConfigDestroy(own);
    EXPECT_EQ(result, "DejaVu Sans\nDejaVu Sans Mono (fixed)\n");

    // A family is fixed when all of its faces are.
    constexpr char wide[] = R"(<?xml version="1.0"?><fontconfig><match target="scan">
        <test name="file" compare="contains"><string>again</string></test>
        <edit name="spacing" mode="assign"><int>0</int></edit></match></fontconfig>)";
    // The two faces are added in both orders, so neither the first nor the last one alone may
    // decide. The rule gives "again.ttf" a spacing of 0, while the other file stays fixed.
    for (const auto& names : {std::pair("fixed.OTF", "again.ttf"), {"again.ttf", "fixed.OTF"}}) {
        FcConfig* const mixed = FcConfigCreate();
        // Rules for "scan" are applied while a font file is read, so they must be loaded before
        // the files are added.
        EXPECT_TRUE(FcConfigParseAndLoadFromMemory(mixed, (const FcChar8*)wide, FcTrue));
        for (const char* name : {names.first, names.second})
            FcConfigAppFontAddFile(mixed, (const FcChar8*)(folder / name).c_str());
        FcConfig* const kept = FcConfigReference(nullptr);
        FcConfigSetCurrent(mixed);
        const std::vector<installedfamily> families = installed_families();
        // Stops here if the two files didn't become one family, as the next line reads the first
        // entry.
        ASSERT_EQ(families.size(), 1u);
        EXPECT_FALSE(families[0].fixedwidth);
        FcConfigSetCurrent(kept);
        FcConfigDestroy(kept);
        FcConfigDestroy(mixed);
    }

    // As the index has them: only outlines can be drawn, and some are fixed but for wide signs.
    const std::pair<const char*, const char*> marks[] = {
        {"<edit name='scalable' mode='assign'><bool>false</bool></edit>", ""},
        {"<edit name='spacing' mode='assign'><int>90</int></edit>", "DejaVu Sans"},
        {"<edit name='spacing' mode='assign'><int>100</int></edit>", "DejaVu Sans (fixed)"},
        {"<edit name='spacing' mode='assign'><int>110</int></edit>", "DejaVu Sans (fixed)"},
    };
    // Each mark changes what fontconfig says of the same plain font. Without outlines the list is
    // empty; a spacing of 90 doesn't count as fixed, while 100 and 110 do.
    for (const auto& [mark, expected] : marks) {
        FcConfig* const marked = FcConfigCreate();
        const std::string rules = "<?xml version='1.0'?><fontconfig><match target='scan'>" +
                                  std::string(mark) + "</match></fontconfig>";
        EXPECT_TRUE(FcConfigParseAndLoadFromMemory(marked, (const FcChar8*)rules.c_str(), FcTrue));
        FcConfigAppFontAddFile(marked, (const FcChar8*)(folder / "plain.ttf").c_str());
        FcConfig* const kept = FcConfigReference(nullptr);
        FcConfigSetCurrent(marked);
        result.clear();
        for (const installedfamily& family : installed_families())
            result += family.name + (family.fixedwidth ? " (fixed)" : "");
        EXPECT_EQ(result, expected) << mark;
        FcConfigSetCurrent(kept);
        FcConfigDestroy(kept);
        FcConfigDestroy(marked);
    }
    // By their suffix.
    result.clear();
    // The same file is copied under nine names, so nothing but the suffix can make the difference.
    // Each copy has a configuration of its own, as they are all of one family and an accepted one
    // would hide that another was refused.
    for (const char* suffix :
         {".ttf", ".otf", ".pfb", ".pcf", ".TTF", ".OTF", ".ttc", ".woff", ""}) {
        FcConfig* const one = FcConfigCreate();
        fs::copy_file(other, folder / ("font" + std::string(suffix)));
        FcConfigAppFontAddFile(one,
                               (const FcChar8*)(folder / ("font" + std::string(suffix))).c_str());
        FcConfig* const kept = FcConfigReference(nullptr);
        FcConfigSetCurrent(one);
        if (!installed_families().empty())
            result += suffix;
        FcConfigSetCurrent(kept);
        FcConfigDestroy(kept);
        FcConfigDestroy(one);
    }
    // Capitals don't matter, and .ttc, .woff and a name without a suffix are left out.
    EXPECT_EQ(result, ".ttf.otf.pfb.pcf.TTF.OTF");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

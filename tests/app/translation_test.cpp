// Texts of the interface in the language that the user chose.
#include "app/settings/preferences.h"
#include "app/settings/translation.h"
#include "app/settings/translationfiles.h"
#include "files/loading/extras.h"
#include "files/searchpath/searchpath.h"
#include "kernel/attributes/attributes.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "tests/app/support/application.h"
#include "tests/support/atoms.h"
#include "tests/support/kept.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/fileformat.h"
#include "zub/hashtab.h"
#include "zub/object.h"
#include "zub/object_attr.h"

#include <algorithm>
#include <utility>
#include <vector>

namespace {

// Gives each test a support folder of its own inside the test's folder. A test first writes
// translations and settings there, then calls start() or translation_init(), which read them. The
// support path, the texts in use and the labels are global, so TearDown has to undo them all.
class Translation : public ApplicationTest {
protected:
    void SetUp() override {
        // The base class comes first, because id() and the writing of files depend on the folder
        // that it prepares.
        ApplicationTest::SetUp();
        fileformat_init();
        support = path_getsupportpath();
        path_setsupportpath(id("support"));
    }
    void TearDown() override {
        preferences_shutdown();
        translation_core_map(nullptr);
        path_setsupportpath(support);
        // Comes after the two lines above: the labels are read from the support folder and
        // translated on the way, so both the old path and the untranslated texts must be back.
        localize_init(); // the labels that other tests expect
        ApplicationTest::TearDown();
    }

    // As the application starts.
    static void start() {
        // The language is settled before the preferences are restored, so a value restored by the
        // last call comes too late to change it.
        translation_init();
        translation_initpreferences();
        preferences_startup();
    }

private:
    t_pathid support = 0;
};

} // namespace

TEST_F(Translation, ReplacesTextsByThoseOfTheChosenFolder) {
    // Cells may be quoted or bare, a doubled quote inside a quoted cell stands for one, and lines
    // may end in a carriage return and a line feed. The last row has a different placeholder from
    // its source on purpose.
    write("support/translations/de/texts.csv", "\"Open\",\"Öffnen\"\r\n%d boxes,%d Kästen\r\n"
                                               "Undo,\"Back \"\"one\"\"\"\r\n"
                                               "%s is bad,%n böse\r\n");
    write("support/translations/de/menus.txt", "\"Close\" = \"Schließen\";");
    // Neither a folder inside that of the language nor a file of another type is read, so "never"
    // must not turn up as a text.
    write("support/translations/de/inside/no.csv", "Open,never");
    write("support/translations/de/picture.png", "\"Close\" = \"never\"");
    write("support/translations/fr/texts.csv", "Open,Ouvrir");
    // The choice may be a display name, even with quotes around it. The code in parentheses is
    // what leads to the folder.
    write_settings("translation2.zubpref", R"({"current_translation": "\"Deutsch (de)\""})");

    EXPECT_STREQ(str_tr("Open"), "Open"); // not yet
    start();
    EXPECT_STREQ(str_tr("Open"), "Öffnen");
    EXPECT_STREQ(str_tr("Close"), "Schließen");
    EXPECT_STREQ(str_tr("Unknown"), "Unknown");
    EXPECT_EQ(symbol_tr(nullptr), nullptr);
    EXPECT_EQ(String_tr("Open"), juce::String::fromUTF8("Öffnen"));
    EXPECT_EQ(TRANS("Undo"), "Back \"one\""); // as in the menu of a text field
    char text[64];
    // The result counts bytes: "3 Kästen" has 8 characters, but ä takes two bytes in UTF-8, which
    // makes 9.
    EXPECT_EQ(sprintf_tr(text, "%d boxes", 3), 9);
    EXPECT_STREQ(text, "3 Kästen");
    // With the translated format, %n would make the function write through the pointer to "x". A
    // translation whose placeholders don't match is passed over, and the source text is used.
    sprintf_tr(text, "%s is bad", "x");
    EXPECT_STREQ(text, "x is bad");
}

// Their names have quotes in the program's sources, but not in front of translators.
TEST_F(Translation, NamesThePagesOfThePreferences) {
    write("support/translations/de/texts.csv",
          "Files and Folders,Dateien und Ordner\nInterface,Oberfläche\n");
    write_settings("translation2.zubpref", R"({"current_translation": "de"})");
    start();
    const struct {
        const char *preference, *given, *shown;
    } pages[] = {{"translationtest1", "\"Files and Folders\"", "\"Dateien und Ordner\""},
                 {"translationtest2", "Interface", "Oberfläche"},
                 {"translationtest3", "\"Node for Zub\"", "\"Node for Zub\""}};
    for (const auto& each : pages) {
        // Defined after the start, when the texts are already loaded, because the category is
        // translated for the attribute.
        preferences_define(each.preference, "long", "A Number", nullptr, each.given, 0, nullptr,
                           nullptr, 0);
        EXPECT_EQ(
            object_attr_attr_getsym("zub"_sym->thing, gensym(each.preference), "category"_sym),
            gensym(each.shown));
    }
}

// Which looks up its texts by itself.
TEST_F(Translation, ReachesTheMenusOfTheFramework) {
    const char* const texts[] = {"Cut",
                                 "Copy",
                                 "Paste",
                                 "Delete",
                                 "Select All",
                                 "Undo",
                                 "Redo",
                                 "Auto-size this column",
                                 "Auto-size all columns"};
    std::string lines;
    // The rows read like "Cut,x Cut". The prefix makes a text that was missed differ from one that
    // was translated.
    for (const char* const each : texts)
        lines += std::string(each) + ",x " + each + "\n";
    write("support/translations/de/texts.csv", lines);
    write_settings("translation2.zubpref", R"({"current_translation": "de"})");
    // Enough without the preferences, since this call also hands the texts to the framework, where
    // TRANS looks them up.
    translation_init();
    for (const char* const each : texts)
        EXPECT_EQ(TRANS(each), juce::String("x ") + each);
}

// By this or an earlier version, with or without an administrator.
TEST_F(Translation, IsReadFromTheFirstOfThreeFiles) {
    // Each folder translates "Open" by its own code, so one lookup tells which choice won.
    for (const char* const code : {"de", "es", "fr"})
        write(std::string("support/translations/") + code + "/texts.csv",
              std::string("Open,") + code);
    const auto choice = [](const char* code) {
        return std::string(R"({"current_translation": ")") + code + "\"}";
    };
    // The files are written from the weakest to the strongest and stay in place, so each step
    // shows that the new one wins over those before it. Each call of translation_init() reads the
    // choice afresh.
    write_settings("translation.zubpref", choice("de"));
    translation_init();
    EXPECT_STREQ(str_tr("Open"), "de");
    write("support/translation.zubpref", choice("es"));
    translation_init();
    EXPECT_STREQ(str_tr("Open"), "es");
    write_settings("translation2.zubpref", choice("fr"));
    translation_init();
    EXPECT_STREQ(str_tr("Open"), "fr");
}

TEST_F(Translation, IsEnglishWithoutAGoodChoice) {
    write("support/translations/de/texts.csv", "Open,Öffnen");
    for (const char* choice : {"English (en)", "en", "Klingon (tlh)", ""}) {
        SCOPED_TRACE(choice);
        write_settings("translation2.zubpref",
                       std::string(R"({"current_translation": ")") + choice + "\"}");
        translation_init();
        EXPECT_STREQ(str_tr("Open"), "Open");
    }
    // A choice without a folder is ignored in silence at the start, unlike one made through the
    // preference, which is reported.
    EXPECT_EQ(posted(), "");
    // Some source texts are replaced even in English. Naming std::pair once lets the loop deduce
    // the type of the list, and the other entries convert to it.
    for (const auto& [text, right] : // by which translations are found, so they stay
         {std::pair("Getting Started wth Zub", "Getting Started with Zub"),
          {"Click the %s Buton to Start the Lesson", "Click the %s Button to Start the Lesson"},
          {"Fexo Vurbe Operators", "Fexo Vurble Operators"},
          {"Magnify Under Cursor (Option Down)", "Magnify Under Cursor (Alt Down)"}})
        EXPECT_STREQ(str_tr(text), right);
}

TEST_F(Translation, IsChosenForTheNextStart) {
    write("support/translations/de/texts.csv", "Open,Öffnen");
    write("support/translations/fr/texts.csv", "Open,Ouvrir");
    // The raw string needs a delimiter of its own, because the text contains a parenthesis
    // followed by a quote, which would end a plain one.
    write_settings("zubpreferences.zubpref",
                   R"json({"preferences": {"translation": "French (fr)"}})json");
    start();
    EXPECT_EQ(asked(), ""); // a restored value never switches the language
    // The stored "French (fr)" is not what the program runs in, so the preference shows the
    // language in use instead.
    EXPECT_EQ(preferences_getsym("translation"), gensym("English (en)"));
    long count = 0;
    atom* atoms = nullptr;
    object_attr_attr_getvalueof("zub"_sym->thing, "translation"_sym, "enumvals"_sym, &count,
                                &atoms);
    // English comes first although it has no folder. German stands before French, so the order is
    // that of the codes, de and fr, not of the names.
    EXPECT_EQ(describe(count, atoms), "sEnglish (en) sGerman (de) sFrench (fr)");
    sysmem_freeptr(atoms);
    void* const zub = "zub"_sym->thing;
    EXPECT_EQ(object_attr_attr_getsym(zub, "translation"_sym, "style"_sym), "enum"_sym);
    EXPECT_EQ(object_attr_getlong(object_attr_get(zub, "translation"_sym), "basic"_sym), 1);

    preferences_setsym("translation", gensym("Klingon (tlh)"));
    EXPECT_NE(posted().find("Klingon (tlh): no such translation"), std::string::npos);
    // A name that isn't found is reported and leaves no file behind, so the next start isn't
    // affected.
    EXPECT_EQ(read_settings("translation2.zubpref"), "(none)");
    // Reading the questions also clears them, so the loop below begins with none.
    asked();

    for (int i = 0; i < 2; ++i) { // also when it is chosen already
        preferences_setsym("translation", gensym("German (de)"));
        EXPECT_EQ(asked(), "Restart Zub?|Restart Zub to change Zub Translation|OK|Cancel");
        EXPECT_EQ(posted(), "Restart Zub to change Zub Translation.");
    }
    // The texts in use stay as they are until translation_init() runs again, which here stands for
    // the restart.
    EXPECT_STREQ(str_tr("Open"), "Open");
    preferences_savenow();
    EXPECT_NE(read_settings("zubpreferences.zubpref").find("German (de)"), std::string::npos);
    // The choice goes into two files, but this is the one that the next start reads. The value in
    // the general preferences was passed over above.
    EXPECT_NE(read_settings("translation2.zubpref").find("German (de)"), std::string::npos);
    translation_init();
    EXPECT_STREQ(str_tr("Open"), "Öffnen");

    // Takes the choice back, after which the next start is in English again.
    translation_set(ps_);
    translation_init();
    EXPECT_STREQ(str_tr("Open"), "Open");
}

// As the Preferences list them: "Portuguese (Brazil) (pt-BR)".
TEST_F(Translation, TellsRegionsOfOneLanguageApart) {
    write("support/translations/pt-BR/texts.csv", "Open,Brazilian");
    write("support/translations/pt-PT/texts.csv", "Open,European");
    start();
    long count = 0;
    atom* atoms = nullptr;
    object_attr_attr_getvalueof("zub"_sym->thing, "translation"_sym, "enumvals"_sym, &count,
                                &atoms);
    std::vector<symbol*> listed;
    for (long i = 0; i < count; ++i)
        listed.push_back(atom_getsym(atoms + i));
    sysmem_freeptr(atoms);
    // English and the two regions. Going by the language alone, the regions would fall together.
    ASSERT_EQ(listed.size(), 3u);
    const char* const texts[] = {"Open", "Brazilian", "European"};
    // Runs from the last to the first, so that each step changes the language, beginning from
    // English and returning to it at the end.
    for (const int i : {2, 1, 0}) {
        SCOPED_TRACE(listed[i]->name);
        translation_set(listed[i]);
        EXPECT_EQ(posted(), "");
        EXPECT_EQ(preferences_getsym("translation"), listed[i]); // so the menu ticks it
        translation_init();
        EXPECT_STREQ(str_tr("Open"), texts[i]);
        EXPECT_EQ(preferences_getsym("translation"), listed[i]);
    }
}

TEST_F(Translation, SubstitutesFoldersOfTheSearchPath) {
    // The files are empty and serve to make the folders exist.
    for (const char* file : {"help/a/x", "help/a/deep/x", "help/a/more/x", "help/b/x", "docs/d/x",
                             "docs/e/x", "docs/d/in/x", "tours/t/x", "content/c/x", "extras/g/x",
                             "extras/h/x", "interfaces/one.json", "interfaces/two.json"})
        write(std::string("support/") + file, "");
    // Covers only a part of the folders above and adds two that have no counterpart there,
    // "docs/f" and "tours/u".
    for (const char* file :
         {"help/a/x", "help/a/deep/x", "docs/d/x", "docs/d/in/x", "docs/f/x", "tours/u/x",
          "content/c/x", "extras/g/x", "interfaces/inside/one.json"})
        write(std::string("support/translations/de/") + file, "");
    write_settings("translation2.zubpref", R"({"current_translation": "de"})");
    for (const char* name : {"help", "docs", "tours", "content", "extras"})
        path_addpath(id(std::string("support/") + name), 1, 0);
    start();
    // Works on the search path as it stands, so the folders have to be added and the language
    // chosen before.
    translation_initpaths();

    std::vector<std::string> found;
    for (const pathlink* each = s_pathlist_search; each; each = each->next) {
        char path[PATH_NAME_SIZE];
        path_toabsolutesystempath(each->id, nullptr, path);
        // The list is global and may hold folders from elsewhere, which are left out.
        if (std::string(path).starts_with(folder.string()))
            found.push_back(std::filesystem::path(path).lexically_relative(folder / "support"));
    }
    std::sort(found.begin(), found.end());
    const std::string de = "translations/de/";
    // In help, docs and content the top folder stays and a subfolder is replaced where a
    // translated one matches: "docs/d" goes, "docs/e" stays, and the unmatched "docs/f" isn't
    // added. "help/a/more" stays although "help/a" is replaced. For tours and extras the
    // translated top folder takes over with all inside it, so "tours/u" is added, while "tours/t"
    // stays for want of a translation.
    EXPECT_EQ(found, (std::vector<std::string>{"content", "docs", "docs/e", "extras/h", "help",
                                               "help/a/more", "help/b", "tours/t", de + "content/c",
                                               de + "docs/d", de + "docs/d/in", de + "extras",
                                               de + "extras/g", de + "help/a", de + "help/a/deep",
                                               de + "tours", de + "tours/u"}));
    // Static for the function below, which can't capture. It is set in a statement of its own
    // because the initializer of a static runs only once, even if the test is repeated.
    static t_pathid extras;
    extras = 0;
    const auto enumerate = std::exchange(
        g_upcalls.jmenu_enumerate_path,
        [](void*, void*, short from, long, auto, void*, _hashtab*, const char*) { extras = from; });
    extras_enumerate(nullptr, nullptr);
    g_upcalls.jmenu_enumerate_path = enumerate;
    extras_setpath(0);
    EXPECT_EQ(extras, id("support/translations/de/extras"));
    t_pathid interfaces = 0;
    // The translated file lies one folder deeper, in "inside", but the folder given back is still
    // that of the interfaces. A file without a translation leads to the original folder.
    EXPECT_EQ(translation_getinterfacepath("one.json", &interfaces), 0);
    EXPECT_EQ(interfaces, id("support/translations/de/interfaces"));
    EXPECT_EQ(translation_getinterfacepath("two.json", &interfaces), 0);
    EXPECT_EQ(interfaces, id("support/interfaces"));
    // The search path outlives the test, so whatever was found of this test's folders is taken out
    // again.
    for (const std::string& name : found)
        path_remove(&s_pathlist_search, id("support/" + name), 0);
}

TEST_F(Translation, LabelsElementsOfTheInterface) {
    write("support/translations/de/texts.csv", "Open,Öffnen");
    // Holds entries that must be skipped without ending the reading: numbers in place of objects,
    // a class without elements and elements without a class. "last" follows them to show that
    // reading went on.
    write("support/interfaces/zubelements.json", R"({"zubelements": [
        {"class": "editor", "elements": [{"id": "open", "label": "Open"}, {"id": "plain"}, 5]},
        {"class": "empty"}, {"elements": [{"id": "x", "label": "X"}]}, 7,
        {"class": "last", "elements": [{"id": "plain"}, {"id": "open", "label": "Open"}]}]})");
    write_settings("translation2.zubpref", R"({"current_translation": "de"})");
    start();
    // After the start, since the labels are translated when they are read.
    localize_init();
    // Reading again has to replace the labels. Repeated calls must not add to what is kept.
    EXPECT_FALSE(keeps_something(localize_init, 10));
    const struct {
        const char *classname, *element;
        long result;
        const char* label;
    } cases[] = {{"editor", "open", 0, "Öffnen"},      {"editor", "plain", -1, "plain"},
                 {"editor", "unknown", -1, "unknown"}, {"unknown", "open", -1, "open"},
                 {"last", "open", 0, "Öffnen"},        {"empty", "open", -1, "open"}};
    for (const auto& each : cases) {
        // Null in each round, so that a text left over from the round before can't pass for a
        // result.
        const char* label = nullptr;
        EXPECT_EQ(localize_lookupstring(gensym(each.classname), gensym(each.element), &label),
                  each.result);
        EXPECT_STREQ(label, each.label);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

/*
 * Checks which language the program takes from the environment, how it names languages and what
 * environment it hands on to others. As the answer is read once for a process, told_in() forks,
 * sets the variables in the child, runs a function there and brings its text back through a pipe.
 * language_in() and the test of what is handed on build on it. Text conversion and leftover memory
 * are checked in the test's own process.
 */
#include "platform/userlanguage.h"
#include "tests/support/kept.h"
#include "tests/support/kernel.h"
#include "zub/sysmem.h"

#include <cstdlib>
#include <sys/wait.h>
#include <unistd.h>

namespace {

using variables = std::initializer_list<std::pair<const char*, const char*>>;

// The language is read once, so every case needs a process of its own.
std::string told_in(const variables& environment, std::string (*tell)()) {
    int answer[2];
    if (pipe(answer))
        return "no pipe";
    const pid_t child = fork();
    if (!child) {
        // The user's own settings would decide the outcome otherwise.
        for (const char* name : {"LANGUAGE", "LC_ALL", "LC_MESSAGES", "LANG"})
            unsetenv(name);
        for (const auto& [name, value] : environment)
            setenv(name, value, 1);
        const std::string text = tell();
        [[maybe_unused]] const ssize_t written = write(answer[1], text.data(), text.size());
        _exit(0);
    }
    // With the parent's writing end closed, a child that dies without an answer ends the read
    // below instead of leaving it waiting.
    close(answer[1]);
    char text[256] = "";
    [[maybe_unused]] const ssize_t size = read(answer[0], text, sizeof text - 1);
    close(answer[0]);
    waitpid(child, nullptr, 0);
    return text;
}

std::string language_in(const variables& environment) {
    // The function captures nothing, so it fits the plain function pointer that told_in() takes.
    return told_in(environment, [] {
        char *code = nullptr, *name = nullptr;
        cocoa_utils_getpreferredlanguage(&code, &name);
        return std::string(code) + " " + name + " " + std::to_string(cocoa_utils_getfirstweekday());
    });
}

// What other programs find of the locale.
std::string handed_on() {
    std::string text;
    for (const std::string& each : userlanguage_environment())
        if (each.starts_with("LANG") || each.starts_with("LC_"))
            text += each + " ";
    return text;
}

using UserLanguage = KernelTest;

} // namespace

TEST_F(UserLanguage, ConvertsTextsOfTheSystem) {
    // The clef takes two UTF-16 units, which become one character. Half of such a pair, as in the
    // last case, becomes U+FFFD, in UTF-8 the bytes ef bf bd.
    const struct {
        const char16_t* text;
        const char* expected;
    } cases[] = {{u"", ""}, {u"Größe 𝄞", "Größe 𝄞"}, {u"a\xd834z", "a\xef\xbf\xbdz"}};
    for (const auto& c : cases) {
        char* text = nullptr;
        cocoa_utils_nstoc(c.text, &text);
        EXPECT_STREQ(text, c.expected);
        sysmem_freeptr(text);
    }
}

TEST_F(UserLanguage, ComesFromTheEnvironment) {
    EXPECT_EQ(language_in({}), "en English 1");
    // LANGUAGE doesn't count while the locale is C or POSIX.
    EXPECT_EQ(language_in({{"LANG", "C.UTF-8"}, {"LANGUAGE", "de"}}), "en English 1");
    EXPECT_EQ(language_in({{"LANG", "POSIX"}, {"LANGUAGE", "de"}}), "en English 1");
    EXPECT_EQ(language_in({{"LANG", "de_DE.UTF-8"}}), "de-DE Deutsch (Deutschland) 2");
    EXPECT_EQ(language_in({{"LANG", "de_DE"}, {"LC_MESSAGES", "fr"}}), "fr français 2");
    // LC_ALL goes before LC_MESSAGES, which goes before LANG, and what follows the @ is dropped.
    EXPECT_EQ(language_in({{"LANG", "de_DE"}, {"LC_ALL", "it_IT@euro"}, {"LC_MESSAGES", "fr"}}),
              "it-IT italiano (Italia) 2");
    // With a real locale LANGUAGE goes first, and the first entry of its list is taken.
    EXPECT_EQ(language_in({{"LANG", "de_DE"}, {"LANGUAGE", "sv:de"}}), "sv svenska 2");
}

TEST_F(UserLanguage, NamesOtherLanguages) {
    // Names come in the user's language, here German. A code that names no language leaves a null
    // pointer, shown as "none".
    EXPECT_EQ(told_in({{"LANG", "de_DE.UTF-8"}},
                      [] {
                          std::string text;
                          for (const char* code : {"fr", "pt-BR", "xx", "no code at all"}) {
                              char* name = nullptr;
                              cocoa_utils_getnameforlanguagecode(code, &name);
                              text += std::string(name ? name : "none") + ", ";
                          }
                          return text;
                      }),
              "Französisch, Portugiesisch (Brasilien), none, none, ");
}

TEST_F(UserLanguage, KeepsNothingOfAQuestion) {
    EXPECT_FALSE(keeps_something([] {
        char *code = nullptr, *name = nullptr;
        cocoa_utils_getpreferredlanguage(&code, &name);
        sysmem_freeptr(code);
        sysmem_freeptr(name);
        cocoa_utils_getnameforlanguagecode("fr", &name);
        sysmem_freeptr(name);
        cocoa_utils_getfirstweekday();
    }));
    EXPECT_EQ(cocoa_utils_runninglion(), 0);
}

// Start-up sets a locale for this program alone.
TEST_F(UserLanguage, IsHandedOnToOtherProgramsAsTheUserHadIt) {
    // The first read remembers what the user had; the second comes after the change and must not
    // replace that.
    const auto start = [] {
        const std::string before = handed_on();
        userlanguage_read();
        setenv("LANG", "C", 1);
        setenv("LC_ALL", "C", 1);
        userlanguage_read();
        return before + "| " + handed_on();
    };
    // LC_ALL was not set by the user, so its C is left out, and LANG gets its old value back. It
    // now stands last, as restored variables follow the others.
    EXPECT_EQ(told_in({{"LANG", "de_DE"}, {"LC_MESSAGES", "fr"}}, start),
              "LANG=de_DE LC_MESSAGES=fr | LC_MESSAGES=fr LANG=de_DE ");
    EXPECT_EQ(told_in({{"LC_ALL", "it_IT"}}, start), "LC_ALL=it_IT | LC_ALL=it_IT ");
    EXPECT_EQ(told_in({}, start), "| ");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

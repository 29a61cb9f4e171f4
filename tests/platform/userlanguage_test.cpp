#include "platform/userlanguage.h"
#include "tests/support/kernel.h"
#include "zub/sysmem.h"

#include <cstdlib>
#include <sys/wait.h>
#include <unistd.h>

namespace {

// The language is read once, so every case needs a process of its own.
std::string language_in(std::initializer_list<std::pair<const char*, const char*>> environment) {
    int answer[2];
    if (pipe(answer))
        return "no pipe";
    const pid_t child = fork();
    if (!child) {
        for (const char* name : {"LANGUAGE", "LC_ALL", "LC_MESSAGES", "LANG"})
            unsetenv(name);
        for (const auto& [name, value] : environment)
            setenv(name, value, 1);
        char *code = nullptr, *name = nullptr;
        cocoa_utils_getpreferredlanguage(&code, &name);
        const std::string text =
            std::string(code) + " " + name + " " + std::to_string(cocoa_utils_getfirstweekday());
        [[maybe_unused]] const ssize_t written = write(answer[1], text.data(), text.size());
        _exit(0);
    }
    close(answer[1]);
    char text[256] = "";
    [[maybe_unused]] const ssize_t size = read(answer[0], text, sizeof text - 1);
    close(answer[0]);
    waitpid(child, nullptr, 0);
    return text;
}

using UserLanguage = KernelTest;

} // namespace

TEST_F(UserLanguage, ConvertsTextsOfTheSystem) {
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
    EXPECT_EQ(language_in({{"LANG", "C.UTF-8"}, {"LANGUAGE", "de"}}), "en English 1");
    EXPECT_EQ(language_in({{"LANG", "de_DE.UTF-8"}}), "de-DE Deutsch (Deutschland) 2");
    EXPECT_EQ(language_in({{"LANG", "de_DE"}, {"LC_MESSAGES", "fr"}}), "fr français 2");
    EXPECT_EQ(language_in({{"LANG", "de_DE"}, {"LC_ALL", "it_IT@euro"}, {"LC_MESSAGES", "fr"}}),
              "it-IT italiano (Italia) 2");
    EXPECT_EQ(language_in({{"LANG", "de_DE"}, {"LANGUAGE", "sv:de"}}), "sv svenska 2");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

/*
 * Finds the user's language in the environment and uses ICU for language names and the first day
 * of the week. The language is determined once and then kept. userlanguage_read must run before
 * start-up replaces LANG and LC_ALL: it fixes the language and records the user's values, which
 * userlanguage_environment puts back into its copy of the environment.
 */
#include "platform/userlanguage.h"

#include "zub/stringutil.h"
#include "zub/sysmem.h"

#include <unicode/ucal.h>
#include <unicode/uloc.h>
#include <unicode/ustring.h>

#include <algorithm>
#include <cstdlib>
#include <iterator>
#include <optional>
#include <string>
#include <string_view>
#include <unistd.h>
#include <utility>

static std::string environment(const char* name) {
    const char* value = getenv(name);
    return value ? value : "";
}

// "de_DE.UTF-8@euro" is "de-DE".
static std::string language_of(std::string locale) {
    // Without a dot or at sign the search gives the largest number, and min keeps the whole text.
    locale.resize(std::min(locale.size(), locale.find_first_of(".@")));
    std::replace(locale.begin(), locale.end(), '_', '-');
    return locale == "C" || locale == "POSIX" ? "" : locale;
}

static std::string find_language() {
    std::string locale;
    // The first one that isn't empty wins; an empty variable counts as unset.
    for (const char* name : {"LC_ALL", "LC_MESSAGES", "LANG"})
        if (locale.empty())
            locale = environment(name);
    const std::string language = language_of(locale);
    if (language.empty())
        return "en"; // whoever wants no locale wants no list of languages either
    const std::string list = environment("LANGUAGE");
    // Only the first entry of the list counts: "de_AT:de:en" gives "de-AT".
    const std::string preferred = language_of(list.substr(0, list.find(':')));
    return preferred.empty() ? language : preferred;
}

static const std::string& user_language() {
    // Later changes of the environment have no effect on it.
    static const std::string language = find_language();
    return language;
}

// The language's name in the user's own language. Empty when ICU has none, which shows as a
// warning or as the code coming back unchanged.
static std::string name_of(const std::string& code) {
    UChar name[256];
    UErrorCode error = U_ZERO_ERROR;
    const int32_t length =
        uloc_getDisplayName(code.c_str(), user_language().c_str(), name, 256, &error);
    // A name that fills the buffer has no terminating zero, and cocoa_utils_nstoc reads up to
    // that.
    if (U_FAILURE(error) || error == U_USING_DEFAULT_WARNING || length >= 256)
        return {};
    char* converted = nullptr;
    cocoa_utils_nstoc(name, &converted);
    const std::string text = converted ? converted : "";
    sysmem_freeptr(converted);
    return text == code ? "" : text;
}

// Converts UTF-16 to UTF-8 in two passes, the first for the length. Unpaired surrogates become
// U+FFFD. The result is null when there is no memory; otherwise the caller frees it with
// sysmem_freeptr.
void cocoa_utils_nstoc(const char16_t* text, char** result) {
    constexpr UChar32 unreadable = 0xfffd;
    int32_t length = 0;
    UErrorCode error = U_ZERO_ERROR; // only the length is asked for
    u_strToUTF8WithSub(nullptr, 0, &length, text, -1, unreadable, nullptr, &error);
    *result = (char*)sysmem_newptrclear(length + 1);
    // The first pass reports an overflow by design, and ICU functions do nothing when they are
    // handed an error.
    error = U_ZERO_ERROR;
    if (*result)
        u_strToUTF8WithSub(*result, length + 1, nullptr, text, -1, unreadable, nullptr, &error);
}

// What start-up replaces in the environment, and what the user had there: null for nothing.
static struct {
    std::string name;
    std::optional<std::string> value;
} s_replaced[] = {{"LANG", {}}, {"LC_ALL", {}}};
// Until this is set, userlanguage_environment leaves the variables as they are.
static bool s_read;

void userlanguage_read() {
    user_language();
    // A second call would take start-up's replacements for the user's values.
    if (std::exchange(s_read, true))
        return;
    for (auto& each : s_replaced)
        if (const char* const value = getenv(each.name.c_str()))
            each.value = value;
}

std::vector<std::string> userlanguage_environment() {
    std::vector<std::string> all;
    for (char** each = environ; *each; ++each) {
        const std::string_view variable = *each;
        // The equals sign matters: without it, "LANG" would also remove LANGUAGE.
        if (!s_read || std::none_of(std::begin(s_replaced), std::end(s_replaced),
                                    [&](auto& r) { return variable.starts_with(r.name + "="); }))
            all.emplace_back(variable);
    }
    // What the user hadn't set stays out altogether.
    for (const auto& each : s_replaced)
        if (each.value)
            all.push_back(each.name + "=" + *each.value);
    return all;
}

void cocoa_utils_getpreferredlanguage(char** code, char** name) {
    *code = newstr(user_language().c_str());
    *name = newstr(name_of(user_language()).c_str());
}

// Null for an unknown code, where cocoa_utils_getpreferredlanguage gives an empty text.
void cocoa_utils_getnameforlanguagecode(const char* code, char** name) {
    const std::string found = name_of(code);
    *name = found.empty() ? nullptr : newstr(found.c_str());
}

// Days count from Sunday as 1, so Monday is 2. Sunday is also the answer when the calendar can't
// be opened.
long cocoa_utils_getfirstweekday() {
    UErrorCode error = U_ZERO_ERROR;
    UCalendar* const calendar =
        ucal_open(nullptr, 0, user_language().c_str(), UCAL_DEFAULT, &error);
    if (U_FAILURE(error))
        return UCAL_SUNDAY;
    const int32_t day = ucal_getAttribute(calendar, UCAL_FIRST_DAY_OF_WEEK);
    ucal_close(calendar);
    return day;
}

long cocoa_utils_runninglion() {
    return 0;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

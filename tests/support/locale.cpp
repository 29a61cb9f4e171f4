/*
 * Builds a German locale with localedef in a folder of its own, makes it the program's locale
 * while a DecimalComma lives, and goes back to "C" afterwards.
 */
#include "tests/support/locale.h"

#include <clocale>
#include <cstdlib>
#include <filesystem>
#include <stdexcept>
#include <string>

// Machines have few locales installed, so the test makes its own.
static void make_locale() {
    std::string folder = std::filesystem::temp_directory_path() / "locale-XXXXXX";
    if (!mkdtemp(folder.data()))
        throw std::runtime_error("can't make a folder for a locale");
    const std::string command = "localedef -i de_DE -f ISO-8859-1 " + folder + "/de_DE";
    // Only setlocale needs this, to find de_DE there; localedef gets the full path.
    setenv("LOCPATH", folder.c_str(), 1);
    const bool made = system(command.c_str()) == 0 && setlocale(LC_ALL, "de_DE");
    unsetenv("LOCPATH");
    // By now setlocale has read what it needs, so the folder goes whether that worked or not.
    std::filesystem::remove_all(folder);
    if (!made)
        throw std::runtime_error("can't make a locale: is the package locales installed?");
}

DecimalComma::DecimalComma() {
    make_locale();
}

DecimalComma::~DecimalComma() {
    setlocale(LC_ALL, "C");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

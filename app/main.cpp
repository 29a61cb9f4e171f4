// The program: everything it does stands in libzub.
#include "app/ZubApplication.h"
#include "platform/openrequests.h"

#include <cstdio>
#include <cstring>
#include <filesystem>

static const char help[] = "zub [--running] [FILE...]: opens patchers, projects and collectives.\n"
                           "--running: in the program that runs already, if there is one.\n";

// "--running" comes first when the desktop launches the program.
static bool others_take(int argc, char* argv[]) {
    if (argc < 2 || strcmp(argv[1], "--running") != 0)
        return false;
    std::vector<std::string> files;
    for (int i = 2; i < argc; ++i)
        files.push_back(std::filesystem::absolute(argv[i]));
    return openrequests_handover(files);
}

int main(int argc, char* argv[]) {
    if (argc == 2 && (!strcmp(argv[1], "--help") || !strcmp(argv[1], "-h"))) {
        fputs(help, stdout);
        return 0;
    }
    if (others_take(argc, argv))
        return 0;
    juce::JUCEApplicationBase::createInstance = []() -> juce::JUCEApplicationBase* {
        return new ZubApplication;
    };
    return juce::JUCEApplicationBase::main(argc, (const char**)argv);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

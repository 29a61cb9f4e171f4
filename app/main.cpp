// The program: everything it does stands in libzub.
#include "app/ZubApplication.h"
#include "platform/openrequests.h"

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <unistd.h>

static const char help[] = "zub [--running] [FILE...]: opens patchers, projects and collectives.\n"
                           "--running: in the program that runs already, if there is one.\n";

// "--running" comes first when the desktop launches the program. The exit status once the program
// that runs already has the files, and tells of those that it can't open; -1: nobody takes them.
static int others_take(int argc, char* argv[]) {
    if (argc < 2 || strcmp(argv[1], "--running") != 0)
        return -1;
    std::vector<std::string> files;
    for (int i = 2; i < argc; ++i)
        files.push_back(std::filesystem::absolute(argv[i]));
    if (!openrequests_handover(files))
        return -1;
    int status = 0;
    for (const std::string& file : files)
        if (access(file.c_str(), F_OK)) {
            fprintf(stderr, "Zub: unable to open %s: %s\n", file.c_str(), strerror(errno));
            status = 1;
        }
    return status;
}

int main(int argc, char* argv[]) {
    if (argc == 2 && (!strcmp(argv[1], "--help") || !strcmp(argv[1], "-h"))) {
        fputs(help, stdout);
        return 0;
    }
    if (const int status = others_take(argc, argv); status >= 0)
        return status;
    juce::JUCEApplicationBase::createInstance = []() -> juce::JUCEApplicationBase* {
        return new ZubApplication;
    };
    return juce::JUCEApplicationBase::main(argc, (const char**)argv);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// One program for all readers: the first argument chooses one, the others are the fuzzer's.
#include "kernel/upcalls.h"
#include "tests/fuzz/readers.h"
#include "tests/support/folder.h"
#include "tests/support/start_kernel.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <unistd.h>

static const struct {
    const char* name;
    void (*read)(std::string_view);
} readers[] = {
    {"json", fuzz_json},     {"colonform", fuzz_colonform},     {"compressed", fuzz_compressed},
    {"signed", fuzz_signed}, {"binarydata", fuzz_binarydata},   {"keypaths", fuzz_keypaths},
    {"yaml", fuzz_yaml},     {"oldbinary", fuzz_oldbinary},     {"oldtext", fuzz_oldtext},
    {"xml", fuzz_xml},       {"encodings", fuzz_encodings},     {"textfile", fuzz_textfile},
    {"base64", fuzz_base64}, {"soundheader", fuzz_soundheader}, {"midifile", fuzz_midifile},
};

static void (*s_read)(std::string_view);

// In memory: the files are written all the time.
static TestFolder& folder() {
    static struct InMemory : TestFolder {
        InMemory() {
            std::filesystem::remove(folder);
            folder = "/dev/shm/zub_fuzz." + std::to_string(getpid());
            std::filesystem::create_directory(folder);
        }
    } made;
    return made;
}

short given_file(std::string_view bytes) {
    static const short id = folder().id();
    FILE* const file = fopen(path_of("given").c_str(), "wb");
    fwrite(bytes.data(), 1, bytes.size(), file);
    fclose(file);
    return id;
}

std::string path_of(const char* name) {
    return (folder().folder / name).string();
}

void must(bool holds, const char* what) {
    if (holds)
        return;
    fprintf(stderr, "==FUZZ== ERROR: %s\n", what);
    abort();
}

void must_be(const std::string& read, const std::string& written) {
    if (read != written)
        fprintf(stderr, "written: %s\nread:    %s\n", written.c_str(), read.c_str());
    must(read == written, "what is read is what was written");
}

extern "C" int LLVMFuzzerInitialize(int* argc, char*** argv) {
    // The fuzzer starts itself again for some of its work, without this argument.
    if (*argc > 1) {
        for (const auto& each : readers)
            if (!strcmp((*argv)[1], each.name)) {
                setenv("ZUB_FUZZ_READER", each.name, 1);
                (*argv)[1] = (*argv)[0];
                ++*argv;
                --*argc;
                break;
            }
    }
    const char* const wanted = getenv("ZUB_FUZZ_READER");
    for (const auto& each : readers)
        if (wanted && !strcmp(wanted, each.name))
            s_read = each.read;
    if (!s_read) {
        fputs("The first argument is one of:", stderr);
        for (const auto& each : readers)
            fprintf(stderr, " %s", each.name);
        fputs("\n", stderr);
        exit(2);
    }
    folder();
    must(start_kernel(), "the kernel starts");
    g_upcalls.poststring = [](void*, long, long, char* text) {
        must(strlen(text) < 1 << 20, "lines in the console stay short");
    };
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
    s_read({(const char*)bytes, size});
    return 0;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// What the functions for types of files answer, as calls.txt tells.
#include "files/types/filetype.h"
#include "tests/files/support/calls.h"
#include "tests/support/atoms.h"
#include "zub/fileformat.h"
#include "zub/filekind.h"
#include "zub/soundfile.h"
#include "zub/sysmem.h"

#include <cstring>
#include <utility>

using TypeCalls = CallStories;

TEST_F(TypeCalls, AreAsStored) {
// The verb is the function's own name as spelled here, so the story has to use the same spelling.
#define ADD(function) add(#function, function)
    ADD(fileformat_type);
    ADD(fileformat_getflags);
    ADD(fileformat_subok);
    ADD(fileformat_suffixtotype);
    ADD(fileformat_typetofirstsuffix);
    ADD(fileformat_suffixcouldmap);
    ADD(fileformat_typesuffix);
    ADD(fileformat_filetype);
    ADD(fileformat_filetype_foldertest);
    ADD(fileformat_sniff);
    ADD(fileformat_ispkg);
    ADD(fileformat_symtofiletype);
    ADD(fileformat_filetypetosym);
    ADD(fileformat_shutdown);
    ADD(fileformat_init);
    ADD(filekind_getname);
    ADD(filekind_getname_fromfilename);
    ADD(filekind_gettypeandsuffix);
#undef ADD
    // These two change a name in place. `true` fills their first text buffer from the story's
    // line; without it the buffer would begin as "(as before)" and the name would go to a later
    // argument.
    add("fileformat_stripsuffix", fileformat_stripsuffix, true);
    add("fileformat_stripsuffixnosub", fileformat_stripsuffixnosub, true);
    // Written by hand, as the function takes a list of atoms of varying length. A word that begins
    // with a digit becomes a long, another one a symbol, and empty words are left out.
    story.verbs["sniffer"] = [](const ToldStory::Words& w) { // TYPE and its first bytes
        std::vector<atom> atoms;
        for (const std::string& each : w)
            if (!each.empty())
                atoms.push_back(isdigit(each[0]) ? long_atom(std::stol(each))
                                                 : symbol_atom(each.c_str()));
        fileformat_definesniffer(nullptr, nullptr, (long)atoms.size(), atoms.data());
    };
    story.verbs["fileformat_ispackage"] = [this](const ToldStory::Words& w) {
        fileref ref{};
        // Stays null when the function finds no extension, which is told as "none". A text that it
        // does hand out belongs to the caller and is freed below, after it was told.
        char* extension = nullptr;
        uint32_t type = 0;
        fileref_frompath(&ref, folder_of(w[0]), w[1].c_str());
        const long answer = fileformat_ispackage(&ref, &extension, &type);
        story.say("answers " + std::to_string(answer) + " " + (extension ? extension : "none") +
                  " " + typed(type));
        sysmem_freeptr(extension);
    };
    // Whose header can't be written.
    story.verbs["header"] = [this](const ToldStory::Words& w) { // TYPE SIZE CHANNELS BYTES RATE
        sysfile* file = nullptr;
        path_createsysfile("header", folder_of("."), 0, &file);
        // "closed" opens the same file again for reading only, so the header meets a file that
        // takes no writing.
        if (w[5] == "closed") {
            sysfile_close(file);
            path_opensysfile("header", folder_of("."), &file, SYSFILE_READ);
        }
        story.say("answers " + std::to_string(sndfile_writeheader(
                                   file, type_code(w[0].c_str()), std::stol(w[1]), std::stol(w[2]),
                                   std::stol(w[3]), std::stol(w[4]), SOUNDFORMAT_INTEGER)));
        sysfile_close(file);
    };
    story.verbs["sound"] = [this](const ToldStory::Words& w) { // NAME TYPE
        // Starts as all zeros, so fields that a failed call leaves alone are told as 0 and the
        // chunks stay null.
        t_soundfileinfo info{};
        const long answer = sndfile_info(w[0].c_str(), folder_of("."),
                                         w[1].empty() ? 0 : type_code(w[1].c_str()), &info);
        story.say("answers " + std::to_string(answer));
        story.say(typed(info.filetype) + " of " + typed(info.format) + ", " +
                  std::to_string(info.samplerate) + " a second, channels " +
                  std::to_string(info.channels) + ", bytes " + std::to_string(info.bytespersample) +
                  " " + std::to_string(info.bytesperframe) +
                  (info.bigendian ? ", the highest first" : ""));
        story.say("frames " + std::to_string(info.frames) + " in " + std::to_string(info.datasize) +
                  " bytes at " + std::to_string(info.dataoffset));
        // Both chunks have the same layout and are told alike; one that is null gets no line.
        for (const auto& [name, chunk] :
             {std::pair{"instrument", info.instrument}, {"markers", info.markers}})
            if (chunk) {
                std::string bytes = name + std::string(" of ") +
                                    (sysmem_ptrsize(chunk) < 28 ? "too few" : "enough") + " bytes:";
                uint32_t size;
                // The length stands in bytes 4 to 7, in the machine's own byte order. It doesn't
                // count the eight bytes before the content, so a length of 4 makes the loop print
                // 12 bytes.
                memcpy(&size, (const char*)chunk + 4, sizeof size);
                for (uint32_t i = 0; i < size + 8; ++i) {
                    char text[4];
                    // A blank goes before each even byte, which groups them in pairs: 01 02 03 04
                    // becomes " 0102 0304". The unsigned cast keeps a byte such as ff at two
                    // digits, which with the blank and the closing null fill `text`.
                    snprintf(text, sizeof text, i & 1 ? "%02x" : " %02x", ((uint8_t*)chunk)[i]);
                    bytes += text;
                }
                story.say(bytes);
            }
        // The chunks were handed over with `info`, so they are freed here once their bytes are
        // told.
        sysmem_freeptr(info.instrument);
        sysmem_freeptr(info.markers);
    };
    // Comes last, since the story can only use verbs that are already in place.
    tell("tests/files/types/calls.txt");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

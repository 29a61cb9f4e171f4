// What the functions for types of files answer, as calls.txt tells.
#include "files/types/filetype.h"
#include "tests/files/support/calls.h"
#include "tests/support/atoms.h"
#include "zub/fileformat.h"
#include "zub/filekind.h"
#include "zub/soundfile.h"
#include "zub/sysmem.h"

using TypeCalls = CallStories;

TEST_F(TypeCalls, AreAsStored) {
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
    add("fileformat_stripsuffix", fileformat_stripsuffix, true);
    add("fileformat_stripsuffixnosub", fileformat_stripsuffixnosub, true);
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
        char* extension = nullptr;
        uint32_t type = 0;
        fileref_frompath(&ref, folder_of(w[0]), w[1].c_str());
        const long answer = fileformat_ispackage(&ref, &extension, &type);
        story.say("answers " + std::to_string(answer) + " " + (extension ? extension : "none") +
                  " " + typed(type));
        sysmem_freeptr(extension);
    };
    story.verbs["sound"] = [this](const ToldStory::Words& w) { // NAME TYPE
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
                  " bytes at " + std::to_string(info.dataoffset) +
                  (info.instrument ? ", instrument" : "") + (info.markers ? ", markers" : ""));
        sysmem_freeptr(info.instrument);
        sysmem_freeptr(info.markers);
    };
    tell("tests/files/types/calls.txt");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

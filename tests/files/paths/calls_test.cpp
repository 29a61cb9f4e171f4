// What the functions for files, folders and path names answer and change, as calls.txt tells.
#include "files/paths/relativepath.h"
#include "files/paths/replacetext.h"
#include "files/paths/writingthread.h"
#include "tests/files/support/calls.h"

#include <cstring>

using PathCalls = CallStories;

// Registers the functions and verbs under the names that the stored story uses, then has the story
// told. The checks are thus in the text, and a function that is missing here cannot be called from
// there.
TEST_F(PathCalls, AreAsStored) {
// Turns the identifier into a string, so the name in the story cannot drift from the function that
// is called.
#define ADD(function) add(#function, function)
    ADD(path_getname);
    ADD(path_getpath);
    ADD(path_createfolder);
    ADD(path_createnewfolder);
    ADD(path_exists);
    ADD(path_getmoddate);
    ADD(path_inpath);
    ADD(path_collpathnamefrompath);
    ADD(path_fileisresource);
    ADD(path_namesfolder);
    ADD(path_folder_is_essentially_empty);
    ADD(path_nameconform);
    ADD(path_topotentialname);
    ADD(path_topathname);
    ADD(path_frompathname);
    ADD(path_frompotentialpathname);
    ADD(path_toabsolutesystempath);
    ADD(path_fromabsolutesystempath);
    ADD(path_getstyle);
    ADD(path_getseparator);
    ADD(path_namehasseparators);
    ADD(path_nameisrelative);
    ADD(path_namefrompathname);
    ADD(path_splitnames);
    ADD(path_lastname);
    ADD(path_concat);
    ADD(path_tourl);
    ADD(path_sanitizeplugname);
    ADD(path_desanitizeplugname);
    ADD(path_opensysfile);
    ADD(path_createsysfile);
    ADD(path_openressysfile);
    ADD(path_createressysfile);
    ADD(path_openresfile);
    ADD(path_deletefile);
    ADD(path_renamefile);
    ADD(path_copyfile);
    ADD(path_movefile);
    ADD(path_getfilemoddate);
    ADD(path_setfilemoddate);
    ADD(path_getfilecreationdate);
    ADD(path_getfilesize);
    ADD(path_getfiledatesandsize);
    ADD(path_setfileinfo);
    ADD(path_fileinfo);
    ADD(path_setexistingfile);
    ADD(path_overwritefile);
    ADD(path_copyfolder);
    ADD(path_mergefolder);
    ADD(path_do_copyfolder);
    ADD(path_deletefolder);
    ADD(path_torelativepath);
    ADD(path_fromrelativepath);
    ADD(path_isrelativepath);
    ADD(writefromhandle);
    ADD(pathobject_fromstring);
    ADD(pathobject_tostring);
    ADD(pathobject_equal);
    ADD(pathobject_isroot);
    ADD(pathobject_getname);
    ADD(pathobject_getparent);
    ADD(pathobject_getparent_inplace);
    ADD(pathobject_subfolder);
    ADD(pathobject_getfileref_name);
    ADD(pathobject_getfileinfo);
    ADD(pathobject_setfileinfo);
    ADD(pathobject_parse);
    ADD(pathobject_getmoddate);
    ADD(pathobject_getfilemoddate);
    ADD(pathobject_getfiledatesandsize);
    ADD(pathobject_setfilemoddate);
    ADD(pathobject_renamefile);
    ADD(pathobject_deletefile);
    ADD(pathobject_copyfile);
    ADD(pathobject_movefile);
    ADD(pathobject_createfolder);
    ADD(pathobject_topotentialname);
    ADD(fileref_fromstring);
    ADD(fileref_fromstring_no_alias_resolution);
    ADD(fileref_frompath);
    ADD(fileref_resolvealias);
    ADD(fileref_getname);
    ADD(fileref_isfolder);
    ADD(fileref_ispackage);
    ADD(fileref_getfiletype);
    ADD(fileref_getparent);
    ADD(fileref_getdatesandsize);
    ADD(fileref_getsize);
#undef ADD
    // These two take a further argument besides the function, which the macro does not pass.
    add("path_finalseparator", path_finalseparator, true);
    add("path_normalize", path_normalize, true);
    add_folder("path_resourcespath", path_resourcespath);
    // Takes a file name and a folder, and tells what can be learned from the open file alone.
    story.verbs["information"] = [this](const ToldStory::Words& w) { // of an open file
        sysfile* file = nullptr;
        path_opensysfile(w[0].c_str(), folder_of(w[1]), &file, SYSFILE_READ);
        // Shows up in the answer if the call does not write a name.
        char name[PATH_NAME_SIZE] = "(as before)";
        t_pathid place = 0;
        story.say("answers " + std::to_string(path_infoforopensysfile(&file, name, &place)) +
                  " \"" + name + "\" in " + named(place));
        // The handle stays null when the file could not be opened, and then there is nothing to
        // close.
        if (file)
            sysfile_close(file);
    };
    story.verbs["later"] = [this](const ToldStory::Words& w) { // NAME FOLDER TEXT
        // Exactly as large as the text, with no closing zero, so the length comes from the handle.
        // It is passed on below and not freed here.
        const sysmem_handle text = sysmem_newhandle((long)w[2].size());
        memcpy(*text, w[2].data(), w[2].size());
        replace_textfile_later(w[0].c_str(), folder_of(w[1]), type_code("TEXT"), text, TEXT_LF);
        // The writing was only put off, so it must be finished before the next step of the story
        // looks at the file.
        writing_finish();
    };
    // Something counts as published when the symbol of that name has a thing bound to it.
    story.verbs["published"] = [this](const ToldStory::Words& w) { // for plug-ins
        story.say(gensym(w[0].c_str())->thing ? "is there" : "is missing");
    };
    // All entries of a folder, as they come.
    story.verbs["entries"] = [this](const ToldStory::Words& w) {
        // The second word is the flags for opening, the third is handed to each step through the
        // folder. Both must be numbers, or std::stoi throws.
        folderstate* state = path_openfolder_flags(folder_of(w[0]), std::stoi(w[1]));
        // A folder that cannot be opened has no state to close, so leaving early is in order.
        if (!state)
            return story.say("none");
        char name[FILE_NAME_SIZE];
        uint32_t type = 0;
        // Ends with the first answer of 0. The type is written anew for each entry, and name is
        // one buffer that is used again, so both are told at once.
        while (path_foldernextfile(state, &type, name, std::stoi(w[2])))
            story.say(std::string(name) + " " + typed(type));
        path_closefolder(state);
    };
    // Comes last, because the story can use only what has been added by now.
    tell("tests/files/paths/calls.txt");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

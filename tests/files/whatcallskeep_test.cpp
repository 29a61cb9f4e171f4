// Calls that people make for hours give back all that they take.
#include "kernel/containers/dictionary.h"
#include "kernel/containers/dictionary_files.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/kept.h"
#include "tests/support/listener.h"
#include "tests/support/receiver.h"
#include "zub/atomarray.h"
#include "zub/atomtext.h"
#include "zub/binbuf.h"
#include "zub/dictobj.h"
#include "zub/fileformat.h"
#include "zub/format.h"
#include "zub/object_attr.h"
#include "zub/outlet.h"
#include "zub/path.h"
#include "zub/registry.h"
#include "zub/signedtext.h"
#include "zub/symbol.h"
#include "zub/sysfile.h"
#include "zub/xmltree.h"

#include <cstring>
#include <functional>

using WhatCallsKeep = FolderTest;

// Everything that the calls share is made before the table and freed after it. So whatever a call
// still holds at its end was taken by the call itself.
TEST_F(WhatCallsKeep, IsNothing) {
    write("a.txt", "one two three\n");
    write("a.json", R"({"a": 1, "b": [1, "x", {"c": 2.5}], "d": {"e": "f"}})");
    write("a.xml", "<a b=\"1\"><c>text</c><!--comment--></a>");
    const t_pathid id = this->id();
    _dictionary* d = nullptr;
    // Must succeed, as most calls on dictionaries below start from d.
    ASSERT_EQ(dictionary_read("a.json", id, &d), 0);
    receiver *const sender = receiver_new("a"), *const hearer = receiver_new("b");
    outlet* const out = outlet_new(sender, nullptr);
    outlet_add(out, hearer);
    outlet_cache_init();
    binbuf* const buffer = binbuf_new();
    std::vector<atom> atoms(200, long_atom(1));

    // Each entry is a name for the message and a function that frees all it makes. The functions
    // hold references to the locals above, so they can't outlive this test.
    const std::pair<const char*, std::function<void()>> calls[] = {
        {"read and write a dictionary",
         [&] {
             _dictionary* read = nullptr;
             dictionary_read("a.json", id, &read);
             // Writes to another file, so that a.json stays the same for the other calls that read
             // it.
             dictionary_write(read, "b.json", id);
             object_free(read);
         }},
        {"copy a dictionary",
         [&] {
             _dictionary* const copy = dictionary_clone(d);
             // The copy already has every key of d, so this call and the two after it meet entries
             // that are there before them. An entry that gives way to a new one must be given back
             // too.
             dictionary_copyunique(copy, d);
             dictionary_clone_to_existing(d, copy);
             dictionary_merge_to_existing(d, copy, nullptr);
             object_free(copy);
         }},
        {"compare a dictionary with a pattern", [&] { dictobj_validate(d, d); }},
        {"make atoms of a dictionary and back",
         [&] {
             long count = 0;
             atom* made = nullptr;
             // Allocates the array, which is the caller's to free; the dictionary made from it is
             // freed separately.
             dictobj_dictionarytoatoms(d, &count, &made);
             _dictionary* back = nullptr;
             dictobj_dictionaryfromatoms(&back, count, made);
             sysmem_freeptr(made);
             object_free(back);
         }},
        {"read a dictionary from a message",
         [&] {
             char message[256];
             _dictionary* made = nullptr;
             dictobj_dictionaryfromstring(&made, "a : 1 b : [ 1, 2 ]", 0, message);
             object_free(made);
             // The variable is used again only after its first dictionary is freed, or that one
             // would be lost.
             made = dictionary_sprintf("@name foo @size 3 4");
             object_free(made);
         }},
        {"name a dictionary",
         [&] {
             // The address is passed because registering may put another name in its place.
             symbol* name = gensym("whatcallskeep");
             _dictionary* const named = dictobj_register(dictionary_new(), &name);
             // Takes the place of object_free here: the registered dictionary is let go through
             // its registration and must not be freed besides.
             dictobj_release(named);
         }},
        {"sign a dictionary",
         [&] {
             // Starts with no bytes; the signing makes it as large as the text needs.
             sysmem_handle text = sysmem_newhandle(0);
             jcrypto_dictionarytosignedtext("57996e55e220673e,ba260a768084db65", d, text);
             sysmem_freehandle(text);
         }},
        {"read text of old files",
         [&] {
             char text[] = "caf\x8E \"a b\" 1 2.5;";
             // A pointer of its own, since the call takes its address and an array's can't be
             // moved along. The byte 8E in the text isn't valid UTF-8.
             char* characters = text;
             binbuf_text(buffer, &characters, (long)strlen(text));
             // Hides the outlet of the same name inside this function.
             sysmem_handle out = sysmem_newhandle(0);
             long size = 0;
             binbuf_totext(buffer, out, &size);
             sysmem_freehandle(out);
         }},
        {"make atoms of a text and back",
         [&] {
             long count = 0, size = 0;
             // A count of zero and a null pointer ask the parser to allocate the atoms itself. The
             // text below is asked for in the same way, so both are freed here.
             atom* made = nullptr;
             char* text = nullptr;
             atom_setparse(&count, &made, "1 2.5 foo \"a b\"");
             atom_gettext(count, made, &size, &text, 0);
             sysmem_freeptr(text);
             sysmem_freeptr(made);
         }},
        {"fill and clear an array",
         [&] {
             _atomarray* const array = atomarray_new((long)atoms.size(), atoms.data());
             // Clears an array that has atoms and then fills it again, so the memory of both
             // fillings has to come back.
             atomarray_clear(array);
             atomarray_appendatoms(array, (long)atoms.size(), atoms.data());
             // Nothing else points to the duplicate, so it is freed on the spot.
             object_free(atomarray_duplicate(array));
             object_free(array);
         }},
        {"keep and forget the last message of an outlet",
         [&] {
             // The message is kept with its 200 atoms until the next line clears it.
             outlet_cache(out, gensym("list"), (long)atoms.size(), atoms.data());
             outlet_cache_clear(out);
         }},
        {"attach to an object and leave it",
         [&] {
             void* const server =
                 object_register(gensym("nobox"), gensym("whatcallskeep"), dictionary_new());
             {
                 // Both listeners are destroyed at the end of this inner block, while the server
                 // still exists. Without the block they would outlive it.
                 Listener a([](symbol*, void*, void*) {}), b([](symbol*, void*, void*) {});
                 a.attach(server);
                 b.attach(server);
             }
             object_free(server);
         }},
        {"read and write XML",
         [&] {
             void* const x = object_new(gensym("nobox"), gensym("xmltree_document"));
             // The paths are passed as atoms, in the way that a message brings them.
             atom in = symbol_atom((folder / "a.xml").c_str());
             atom out = symbol_atom((folder / "b.xml").c_str());
             xmltree_document_read((xmltree_document*)x, nullptr, 1, &in);
             xmltree_document_write((xmltree_document*)x, nullptr, 1, &out);
             object_free(x);
         }},
        {"read a path of two-byte characters",
         [&] {
             std::u16string text;
             // Makes one 16-bit unit of each byte, which gives the right path as long as it is
             // plain ASCII.
             for (const char c : (folder / "a.txt").string())
                 text += (char16_t)c;
             t_pathid found = 0;
             char name[PATH_NAME_SIZE];
             path_fromunicodepathname((const uint16_t*)text.c_str(), &found, name, 1);
         }},
        {"walk through a folder",
         [&] {
             folderstate* const state = path_openfolder(id);
             uint32_t type = 0;
             char name[PATH_NAME_SIZE];
             // The call does all the work: it gives 0 after the last entry.
             while (path_foldernextfile(state, &type, name, 0))
                 ;
             // Reaching the end doesn't close the folder; the state is held until this call.
             path_closefolder(state);
         }},
        {"copy a file",
         [&] {
             path_copyfile(id, "a.txt", id, "c.txt");
             // Removes the copy, so that the call finds the folder as it was if it runs again.
             path_deletefile("c.txt", id);
         }},
        {"read and write a text",
         [&] {
             // Null, so that reading makes the handle; from then on it belongs to this function.
             sysmem_handle text = nullptr;
             long size = 0;
             readtohandle("a.txt", (short)id, &text, &size);
             writefromhandle("d.txt", (short)id, text);
             sysmem_freehandle(text);
         }},
        {"look into files",
         [&] {
             uint32_t type = 0;
             // The last file isn't there: a call that fails must keep nothing either.
             for (const char* name : {"a.txt", "a.json", "a.xml", "none"}) {
                 fileformat_filetype(name, (short)id, &type, nullptr, 0, 1);
                 uint64_t created, modified, size;
                 path_getfiledatesandsize(name, id, &created, &modified, nullptr, &size);
             }
         }},
    };
    // A failure names the entry, and the loop goes on to the others.
    for (const auto& [name, call] : calls)
        EXPECT_FALSE(keeps_something(call)) << name;
    posted();
    object_free(sender);
    object_free(hearer);
    object_free(buffer);
    object_free(d);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

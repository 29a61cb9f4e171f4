/*
 * Stores collections in the user's folder, renames and deletes them, and reads a list of nested
 * ones from a file and writes it back. save and names wrap the calls that the first test repeats,
 * while two listeners on the collection manager write what they hear into one string. That string
 * shows which calls notify, in which order, and that each listener is told.
 */
#include "files/userfolders/productfolder.h"
#include "kernel/object/symbol_literal.h"
#include "packages/collections.h"
#include "tests/support/folder.h"
#include "tests/support/fromjson.h"
#include "tests/support/listener.h"
#include "zub/atomarray.h"
#include "zub/obex.h"
#include "zub/sysmem.h"

class FileCollections : public FolderTest {
protected:
    void SetUp() override {
        FolderTest::SetUp();
        collection_initclass();
        // The listeners attach to the manager that the symbol holds, so collection_initclass has
        // to come before.
        for (Listener& each : listeners)
            each.attach("##collectionmanager##"_sym->thing);
        user = product_subfolder("collections");
        ASSERT_TRUE(user);
    }
    void TearDown() override {
        // This folder lies in the product's folder and not in the test's, so it is deleted here,
        // or the next test would find its collections.
        path_deletefolder(product_folder(), "collections");
        FolderTest::TearDown();
    }
    static long save(const char* json) {
        _dictionary* const d = parse_record(json);
        const long result = collection_updatefromdictionary(d);
        object_free(d);
        return result;
    }
    static std::string names(long sources) {
        _atomarray* found = nullptr;
        // A result other than 0 means that there are none, and then no array is left to free.
        if (collection_getallnames(&found, sources))
            return "(none)";
        std::string text;
        for (long i = 0; i < found->ac; ++i)
            text += std::string(atom_getsym(found->av + i)->name) + " ";
        object_free(found);
        return text;
    }

    std::string heard;
    const Listener::Hear hear = [this](symbol* message, void*, void* data) {
        heard += std::string(message->name) + " " + ((symbol*)data)->name + ", ";
    };
    // Members are set up in the order in which they stand here, so hear has to come before the
    // listeners that are made from it.
    Listener listeners[2]{Listener(hear), Listener(hear)};
    t_pathid user;
};

TEST_F(FileCollections, AreMadeRenamedDeletedAndHeard) {
    EXPECT_EQ(names(COLLECTIONS_USER), "(none)");
    ASSERT_EQ(save(R"({"collections": [
        {"name": "drums", "type": "filelist", "contents": ["kick.wav", "snare.wav"]},
        {"name": "loud", "type": "query", "contents": ["kind", "is", "audiofile"]}]})"),
              0);
    EXPECT_EQ(names(COLLECTIONS_USER), "drums loud ");
    // Each name appears twice because both listeners write into the same string.
    EXPECT_EQ(heard, "modified drums, modified drums, modified loud, modified loud, ");
    heard.clear();
    // A new name equal to the old one succeeds without a message. A name in use or one with a
    // slash is refused, also silently.
    EXPECT_EQ(collection_renamenamed("drums"_sym, "drums"_sym), 0);
    EXPECT_EQ(collection_renamenamed("drums"_sym, "loud"_sym), -1);
    EXPECT_EQ(collection_renamenamed("drums"_sym, "a/b"_sym), -1);
    EXPECT_EQ(collection_renamenamed("drums"_sym, ps_), -1);
    EXPECT_EQ(names(COLLECTIONS_USER), "drums loud ");
    EXPECT_EQ(heard, "");
    EXPECT_EQ(collection_renamenamed("drums"_sym, "Drums"_sym), 0);
    // The new name is announced before the old one goes.
    EXPECT_EQ(heard, "modified Drums, modified Drums, delete drums, delete drums, ");

    collection* const found = collection_findnamed("Drums"_sym, COLLECTIONS_USER);
    ASSERT_TRUE(found);
    _dictionary* files = nullptr;
    // Makes a dictionary with one key for each file of the collection. It and the found collection
    // belong to the caller, who frees both.
    collection_maketestdictionary(found, &files);
    EXPECT_TRUE(dictionary_hasentry(files, "kick.wav"_sym));
    EXPECT_EQ(dictionary_getentrycount(files), 2);
    object_free(files);
    object_free(found);
    ASSERT_EQ(save(R"({"collections": [{"name": "DRUMS", "type": "filelist", "contents": []}]})"),
              0);
    EXPECT_EQ(collection_renamenamed("Drums"_sym, "DRUMS"_sym), -1); // another one
    EXPECT_EQ(collection_deletenamed("DRUMS"_sym), 0);
    EXPECT_EQ(collection_deletenamed("Drums"_sym), 0);
    // The first call deleted it, so a second one has nothing to delete and fails.
    EXPECT_EQ(collection_deletenamed("Drums"_sym), -1);
    EXPECT_EQ(names(COLLECTIONS_USER), "loud ");
    // What can't be stored isn't reported as a success.
    EXPECT_EQ(save(R"({"collections": [{"name": "x", "type": "container", "contents": []}]})"), -1);
}

TEST_F(FileCollections, StandInEachOther) {
    // Containers hold collections, here two levels deep. The object among the files of "B" is no
    // file name and has to do no harm, and "E" has no type but counts as a collection.
    write("list.json", R"({"collections": [
        {"name": "A", "type": "container", "contents": [
            {"name": "B", "type": "filelist", "contents": ["b", {"name": "no", "contents": []}]},
            {"name": "D", "type": "container", "contents": [
                {"name": "C", "type": "query", "contents": ["x"]}]}]},
        {"name": "E", "contents": [1]}]})");
    collectionlist* list = nullptr;
    ASSERT_EQ(collectionlist_read("list.json", id(), &list), 0);
    long count = 0;
    symbol** all = nullptr;
    collectionlist_getnames(list, &count, &all);
    // Containers aren't listed themselves but become part of the names in them, as in "A/D/C".
    ASSERT_EQ(count, 3);
    EXPECT_EQ(all[0], gensym("A/B"));
    EXPECT_EQ(all[1], gensym("A/D/C"));
    EXPECT_EQ(all[2], gensym("E"));
    // Only the array belongs to the caller; the symbols in it stay.
    sysmem_freeptr(all);
    collection* found = nullptr;
    EXPECT_TRUE(collectionlist_findbyname(list, &found, "A/D/C"_sym));
    EXPECT_EQ(object_method(found, "gettype"_sym), (void*)"query"_sym);
    EXPECT_FALSE(collectionlist_findbyname(list, &found, "A"_sym));

    // The same by messages.
    EXPECT_EQ(object_method(list, "getsize"_sym), (void*)2);
    auto* const last = (collection*)object_method(list, "getindex"_sym, (void*)1);
    EXPECT_EQ(object_method(last, "getname"_sym), (void*)"E"_sym);
    EXPECT_EQ(object_method(list, "getnamed"_sym, "E"_sym), last);
    // Below the top level a collection is known by its whole name, "A/B".
    EXPECT_EQ(object_method(list, "getnamed"_sym, "B"_sym), nullptr);
    EXPECT_EQ(object_method(list, "write"_sym, "again.json", (void*)(intptr_t)id()), nullptr);
    // The collections found above belong to the list, so they aren't freed one by one and may not
    // be used after this.
    object_free(list);
    ASSERT_EQ(collectionlist_read("again.json", id(), &list), 0);
    // The nesting has survived being written and read again.
    EXPECT_TRUE(collectionlist_findbyname(list, &found, "A/B"_sym));
    object_free(list);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

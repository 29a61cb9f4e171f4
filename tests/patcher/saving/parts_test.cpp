// Objects that people made as patchers beside the file that uses them.
#include "files/searchpath/singlefiles.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "tests/patcher/support/textbox.h"
#include "tests/support/folder.h"
#include "tests/support/keptdesktop.h"
#include "tests/support/objects.h"
#include "tests/support/searched.h"
#include "zub/atom.h"
#include "zub/jpatchercontroller.h"
#include "zub/loader.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/typedmess.h"

class Parts : public CordTest, public TestFolder {
protected:
    void SetUp() override {
        CordTest::SetUp();
        start_objects();
        write("first/voice.zubpat", with("inlet"));
        write("first/song.zubpat", with("voice"));
        write("second/other.zubpat", R"({"patcher": {"fileversion": 1, "boxes": []}})");
        posted();
    }
    void TearDown() override {
        for (const char* const name : {"first/voice.zubpat", "second/voice.zubpat"})
            singlefiles_remove((folder / name).c_str());
        CordTest::TearDown();
    }

    static std::string with(const std::string& text) {
        return R"({"patcher": {"fileversion": 1, "boxes": [
            {"box": {"zubclass": "newobj", "id": "voice", "text": ")" +
               text + "\"}}]}}";
    }
    _jpatcher* open(const char* file, const char* place) const {
        return (_jpatcher*)fileload(file, id(place));
    }
    static bool is_missing(_jpatcher* x) {
        const auto* const box = (_jbox*)jpatcher_get_firstobject(x);
        return !box || box->bogus;
    }
    static void copy(_jpatcher* from, _jpatcher* to) {
        atom box;
        atom_setobj(&box, jpatcher_get_firstobject(from));
        jpatchercontroller_copyboxes(from->controller, 1, &box, 0);
        jpatchercontroller_paste(to->controller);
    }

    const KeptDesktop desktop;
};

TEST_F(Parts, AreFoundWhereTheirBoxesArePasted) {
    const Searched anywhere(id("elsewhere")); // so that there is a search path
    _jpatcher *song = open("song.zubpat", "first"), *other = open("other.zubpat", "second");
    copy(song, other);
    EXPECT_FALSE(is_missing(other));
    EXPECT_EQ(jpatcher_saveto(other, nullptr, "other.zubpat", id("second"), 0), 0);
    object_free(song);
    object_free(other);
    EXPECT_TRUE(singlefiles_exists((folder / "first/voice.zubpat").c_str()));
    other = open("other.zubpat", "second");
    EXPECT_FALSE(is_missing(other));
    object_free(other);
    EXPECT_EQ(posted(), "");
}

TEST_F(Parts, SayWhenAnotherOfTheirNameTakesTheirPlace) {
    write("second/voice.zubpat", with("outlet"));
    _jpatcher *const song = open("song.zubpat", "first"), *const other =
                                                              open("other.zubpat", "second");
    copy(song, other);
    EXPECT_NE(posted().find("voice.zubpat: another file of that name is found"), std::string::npos);
    object_free(song);
    object_free(other);
}

TEST_F(Parts, AreLookedForAgainOnceTheirPatcherHasAFolder) {
    const std::string text = with("voice 5");
    auto* const x = (_jpatcher*)lowload_jpatcher_frombuffer(text.c_str(), (long)text.size());
    EXPECT_TRUE(is_missing(x));
    EXPECT_EQ(jpatcher_saveto(x, nullptr, "new.zubpat", id("first"), 0), 0);
    EXPECT_FALSE(is_missing(x));
    object_free(x);
    posted();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// The bytes of collectives, both ways, and what damaged ones do.
#include "files/types/filetype.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "packages/collectives/record.h"
#include "packages/packages.h"
#include "patcher/snapshots/snapshot.h"
#include "tests/support/failing.h"
#include "tests/support/folder.h"
#include "tests/support/kept.h"
#include "tests/support/scheduler.h"
#include "tests/support/stored.h"
#include "tests/support/usednames.h"
#include "zub/dictionary.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"

#include <cmath>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <random>

// Checks how collectives are written, opened, searched and ended, by making small ones in a test
// folder and comparing their bytes, lookups and lifetimes. The usual path is that begin starts
// one, add appends entries, xpcoll_endwrite puts the file under its name and object_free lets it
// go; then open and text_of read it back through its volume number. Fields of an added entry can
// still be changed until xpcoll_endwrite, and several tests count on that. SetUp fills the global
// upcall table and TearDown puts the saved one back, so tests that use other fixtures don't see
// the change.
class Container : public FolderTest {
protected:
    void SetUp() override {
        FolderTest::SetUp();
        // Must come before packages_fillupcalls: saved any later, the copy would already hold the
        // changes that TearDown has to undo.
        before = g_upcalls;
        packages_fillupcalls();
        xpcoll_init();
        // The result is dropped, so that later comparisons see only what the test itself has
        // posted.
        posted();
    }
    void TearDown() override {
        g_upcalls = before;
        FolderTest::TearDown();
    }

    // Wraps the text in a handle that lives only for the call: it is freed here whether or not an
    // entry came back. The result is null once writing has been cancelled, so callers that write
    // through the pointer count on success. The last argument, 7, is the date that turns up under
    // mdat in the expected bytes.
    static xpcentry* add(xpcoll* x, const char* name, const std::string& text, long flags = 0) {
        const sysmem_handle data = sysmem_newhandle(0);
        sysmem_ptrandhand(text.data(), data, text.size());
        xpcentry* const entry = xpcoll_addhandle(x, data, name, filetype("TEXT"), 0, 0, flags, 7);
        sysmem_freehandle(data);
        return entry;
    }
    xpcoll* begin(const char* name) const {
        xpcoll* x = nullptr;
        EXPECT_EQ(xpcoll_beginwrite(name, id(), &x), 0);
        return x;
    }
    xpcoll* open(const char* name) const {
        return xpcoll_open(name, id(), filetype("zb@c"), 0, 0, nullptr);
    }
    // Goes through the volume number and the path functions instead of asking the collective
    // directly, so it also covers how an open collective is found by its number. "(none)" stands
    // for an entry that can't be opened, which keeps it apart from an empty one, "".
    static std::string text_of(xpcoll* x, const char* name) {
        sysfile* file = nullptr;
        if (path_opensysfile(name, xpcoll_getvol(x), &file, SYSFILE_READ))
            return "(none)";
        uint64_t size = 0;
        sysfile_geteof(file, &size);
        std::string text(size, 0);
        sysfile_read(file, &size, text.data());
        EXPECT_EQ(sysfile_close(file), 0);
        return text;
    }

    kernel_upcalls before;
};

TEST_F(Container, HasTheseBytes) {
    xpcoll* x = begin("a.zbf");
    add(x, "Verse", "la");
    ASSERT_EQ(xpcoll_endwrite(x), 0);
    object_free(x);
    // Numbers are big-endian, and each chunk's length includes its own 8 bytes of name and length.
    // The header takes 16 bytes and "la" two, so the directory starts at 0x12 = 18. The name with
    // its zero is padded from 6 to 8 bytes, which makes fnam 16 long. The dire chunk is 8 + 16 + 6
    // * 12 = 96 = 0x60, and dlst adds 8 for 0x68. The length is given because the text contains
    // zeros, and the literals are split since the "d" of "dire" would otherwise be read as part of
    // the hex escape before it.
    const auto expected = std::string("zb@c\0\0\0\x10\0\0\0\0\0\0\0\x12"
                                      "la"
                                      "dlst\0\0\0\x68"
                                      "dire\0\0\0\x60"
                                      "type\0\0\0\x0c"
                                      "TEXT"
                                      "fnam\0\0\0\x10"
                                      "Verse\0\0\0"
                                      "sz32\0\0\0\x0c\0\0\0\x02"
                                      "of32\0\0\0\x0c\0\0\0\x10"
                                      "vers\0\0\0\x0c\0\0\0\0"
                                      "flag\0\0\0\x0c\0\0\0\0"
                                      "mdat\0\0\0\x0c\0\0\0\x07",
                                      18 + 0x68);
    EXPECT_EQ(read("a.zbf"), expected);
    EXPECT_EQ(listing(), "a.zbf");

    // Without entries the directory follows the header at once, at 0x10, and dlst is just its own
    // 8 bytes: 24 in all. Writing over the earlier a.zbf also shows that nothing of the longer
    // file remains.
    x = begin("a.zbf");
    ASSERT_EQ(xpcoll_endwrite(x), 0);
    object_free(x);
    EXPECT_EQ(read("a.zbf"), std::string("zb@c\0\0\0\x10\0\0\0\0\0\0\0\x10"
                                         "dlst\0\0\0\x08",
                                         24));
}

TEST_F(Container, KeepsTheOldFileUntilTheNewOneIsWhole) {
    write("a.zbf", "old");
    xpcoll* x = begin("a.zbf");
    add(x, "Verse", "la");
    object_free(x); // never ended
    EXPECT_EQ(read("a.zbf"), "old");
    x = begin("a.zbf");
    // A cancelled writing can't be ended with success afterwards; the object still has to be
    // freed.
    xpcoll_cancelwrite(x);
    EXPECT_NE(xpcoll_endwrite(x), 0);
    object_free(x);
    bool written = false;
    // Writes the same collective again and again while the disk runs full at different points.
    // Each round that fails must report it and leave "old" in place. A round that failed after a
    // successful one would break the last check, so the success has to come at the end.
    for_each_full_disk([&](const FullDisk& full) {
        x = begin("a.zbf");
        add(x, "Verse", "la");
        const long failed = xpcoll_endwrite(x);
        object_free(x);
        EXPECT_EQ(failed != 0, full.happened());
        written = !failed;
        EXPECT_EQ(read("a.zbf") == "old", !written);
    });
    EXPECT_TRUE(written);
    // No half-written file may stay behind under another name, however the rounds above ended.
    EXPECT_EQ(listing(), "a.zbf");
    EXPECT_EQ(xpcoll_beginwrite("a.zbf", id("gone") ? (t_pathid)-32000 : (t_pathid)0, &x), -1);
    posted();
}

TEST_F(Container, StaysWhatItIsWhileItIsOpen) {
    const auto make = [this](const char* file, const char* name, const std::string& text) {
        xpcoll* const x = begin(file);
        // The entry itself gets the type of a collective, because xpcoll_open is later asked for
        // that type when it looks for a.zbf inside the album.
        add(x, name, text)->type = filetype("zb@c");
        EXPECT_EQ(xpcoll_endwrite(x), 0);
        object_free(x);
    };
    make("a.zbf", "Verse", "la");
    xpcoll* const old = open("a.zbf");
    make("a.zbf", "Chorus", "la la la"); // built anew
    // The name now leads to the new file, but the collective opened earlier still reads the bytes
    // it was opened with.
    EXPECT_EQ(text_of(old, "Verse"), "la");
    object_free(old);

    // One may lie in another one.
    make("album.zbf", "a.zbf", read("a.zbf"));
    xpcoll* const album = open("album.zbf");
    // The folder also has an a.zbf on disk; passing the album's volume number makes the lookup go
    // to the entry inside it.
    xpcoll* const inner =
        xpcoll_open("a.zbf", xpcoll_getvol(album), filetype("zb@c"), 0, 0, nullptr);
    ASSERT_TRUE(inner) << posted();
    EXPECT_EQ(text_of(inner, "Chorus"), "la la la");
    object_free(inner);
    object_free(album);

    // Or in memory, behind other bytes.
    const std::string bytes = "before" + read("a.zbf");
    sysfile* file = nullptr;
    ASSERT_EQ(sysfile_openptrsize((char*)bytes.data(), bytes.size(), 0, &file), 0);
    // Skips the 6 bytes of "before", so offsets in the collective count from its own header and
    // not from the start of the memory.
    sysfile_subfile(file, 6, bytes.size() - 6);
    xpcoll* const kept = xpcoll_opensysfile("a.zbf", filetype("zb@c"), file, 0, 0, nullptr);
    ASSERT_TRUE(kept) << posted();
    EXPECT_EQ(text_of(kept, "Chorus"), "la la la");
    object_free(kept);
}

TEST_F(Container, FindsEntriesByName) {
    xpcoll* x = begin("a.zbf");
    add(x, "Top", "{}", XPCENTRY_FLAG_TOPLEVEL);
    add(x, "Verse.txt", "la");
    add(x, "hidden.txt", "x", XPCENTRY_FLAG_HIDDEN);
    add(x, "Spare.txt", "spare", XPCENTRY_FLAG_LOWPRIORITY);
    add(x, "\xc3\x84.txt", "umlaut");
    // While it is written it has no number, and answers no lookup.
    t_pathid path = 0;
    uint32_t found = 0;
    long spare = 0;
    EXPECT_EQ(xpcoll_filesearch("verse.txt", 0, &path, &found, nullptr, 0, &spare), -1);
    ASSERT_EQ(xpcoll_endwrite(x), 0);
    object_free(x);

    x = open("a.zbf");
    ASSERT_TRUE(x);
    EXPECT_GE(xpcoll_getvol(x), FIRST_VOLUME);
    // Lookups ignore case for ASCII letters only: "\xc3\x84.TXT" finds the umlaut entry by its
    // extension's case, while the lower-case umlaut \xc3\xa4 doesn't. A hidden entry can't be
    // found, and a low-priority one is found but reported as spare.
    const struct {
        const char* name;
        long result, spare;
        const char* text;
    } cases[] = {
        {"VERSE.txt", 0, 0, "la"},        {"spare.txt", 0, 1, "spare"},
        {"hidden.txt", -1, 0, "(none)"},  {"\xc3\xa4.txt", -1, 0, "(none)"},
        {"\xc3\x84.TXT", 0, 0, "umlaut"},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        // Set back for each case, or the 1 from spare.txt would still be there for the names after
        // it.
        spare = 0;
        EXPECT_EQ(xpcoll_filesearch(each.name, 0, &path, &found, nullptr, 0, &spare), each.result);
        EXPECT_EQ(spare, each.spare);
        EXPECT_EQ(text_of(x, each.name), each.text);
    }
    // A name far longer than an entry's name can be must simply not be found.
    EXPECT_EQ(
        xpcoll_filesearch(std::string(3000, 'x').c_str(), 0, &path, &found, nullptr, 0, &spare),
        -1);
    // The name matches, but the entry is of type TEXT and only WAVE is asked for.
    const uint32_t sounds[] = {filetype("WAVE")};
    EXPECT_EQ(xpcoll_filesearch("verse.txt", 0, &path, &found, sounds, 1, &spare), -1);
    // Null in place of a name picks an entry without naming it, both when renaming and when
    // looking up. The lookup of "new" for "New" ignores case as well.
    xpcoll_renameentry(x, nullptr, "New"_sym);
    EXPECT_EQ(xpcoll_getnamedentry(x, "new"_sym), xpcoll_getnamedentry(x, nullptr));

    // On the search path, a file goes before a spare one, and an entry before other files.
    write("files/spare.txt", "disk");
    write("files/verse.txt", "disk");
    path_setdefault(id("files"), 0);
    // The search takes a writable buffer, so the name is copied in anew for the second search.
    char name[PATH_NAME_SIZE] = "spare.txt";
    EXPECT_EQ(locatefile_extended(name, &path, &found, nullptr, 0), 0);
    EXPECT_EQ(path, id("files"));
    strcpy(name, "verse.txt");
    EXPECT_EQ(locatefile_extended(name, &path, &found, nullptr, 0), 0);
    EXPECT_EQ(path, xpcoll_getvol(x));
    // Ends the use of the files folder as default, so its two files play no part in the lookups
    // that follow.
    path_restoredefault(path_getapppath());

    // Somebody remembers a collective that is closed: another one holds the name, too.
    sysfile* file = nullptr;
    // The number given belongs to no open collective, so success here means that the entry was
    // found by its name alone.
    EXPECT_EQ(xpcoll_openfile("verse.txt", NO_FILE - 1, &file, SYSFILE_READ), 0);
    if (file)
        sysfile_close(file);
    file = nullptr;

    // An open entry doesn't end a collective that nobody has held yet.
    EXPECT_EQ(text_of(x, "Verse.txt"), "la");
    // The last reference goes while an entry is open. The open file keeps the collective alive,
    // and closing it ends the collective. That is why there is no object_free at the end, and why
    // the volume number is copied first: x can't be asked for it afterwards.
    xpcoll_reference(x);
    ASSERT_EQ(path_opensysfile("verse.txt", xpcoll_getvol(x), &file, SYSFILE_READ), 0);
    const t_pathid volume = xpcoll_getvol(x);
    xpcoll_dereference(x);
    EXPECT_EQ(xpcoll_fromvolid(volume), x);
    sysfile_close(file);
    EXPECT_EQ(xpcoll_fromvolid(volume), nullptr);
}

// Those that were in a folder of somebody else's. Another one on the search path makes no
// difference.
TEST_F(Container, HasTheSnapshotsOfItsPatchers) {
    // The recorded folder doesn't exist here. A file of the same name in the default folder isn't
    // accepted in its place, but a snapshot entry in an open collective is, and only for as long
    // as that collective stays open.
    _dictionary* const snapshot = dictionary_new();
    snapshot_append_fileref(snapshot, "take"_sym, "take.zubsnap"_sym, "/somebody/else"_sym, ps_,
                            -1);
    write("take.zubsnap", "{}");
    path_setdefault(id(), 0);
    EXPECT_FALSE(snapshot_fileexists(snapshot));
    xpcoll* x = begin("a.zbf");
    add(x, "take.zubsnap", "{}", XPCENTRY_FLAG_LOWPRIORITY)->type = TYPE_SNAPSHOT;
    ASSERT_EQ(xpcoll_endwrite(x), 0);
    object_free(x);
    x = open("a.zbf");
    EXPECT_TRUE(snapshot_fileexists(snapshot));
    char name[FILE_NAME_SIZE] = "";
    t_pathid path = 0;
    EXPECT_EQ(snapshot_getfilenameandvol(snapshot, name, &path), 0);
    EXPECT_STREQ(name, "take.zubsnap");
    // Found, but not in the folder that the snapshot records.
    EXPECT_FALSE(snapshot_fileisinplace(snapshot));
    object_free(x);
    EXPECT_FALSE(snapshot_fileexists(snapshot));
    object_free(snapshot);
}

TEST_F(Container, HoldsDataUnderAName) {
    const sysmem_handle data = sysmem_newhandle(0);
    sysmem_ptrandhand("la la", data, 5);
    xpcoll* const x = xpcoll_fromnameddata(data, 1, "song.txt");
    sysmem_freehandle(data);
    ASSERT_TRUE(x);
    // Asking without data gives back the collective that already has the name, whatever its case,
    // instead of a second one.
    EXPECT_EQ(xpcoll_fromnameddata(nullptr, 0, "Song.TXT"), x);
    EXPECT_EQ(text_of(x, "song.txt"), "la la");
    // Dropping the only reference doesn't end it at once, unlike a collective opened from a file.
    xpcoll_reference(x);
    xpcoll_dereference(x);
    EXPECT_EQ(text_of(x, "song.txt"), "la la"); // for a minute
    object_free(x);
}

// ZUB_FUZZ says how many directories are damaged; a run takes a few without it.
TEST_F(Container, BearsDamage) {
    xpcoll* x = begin("a.zbf");
    for (int i = 0; i < 5; ++i)
        add(x, ("entry" + std::to_string(i)).c_str(), "text");
    ASSERT_EQ(xpcoll_endwrite(x), 0);
    object_free(x);
    const std::string whole = read("a.zbf");
    // The seed differs in each run and goes into the trace, so that a failing run can be repeated
    // with it.
    const unsigned seed = std::random_device()();
    SCOPED_TRACE(seed);
    std::mt19937 random(seed);
    const long count = getenv("ZUB_FUZZ") ? atol(getenv("ZUB_FUZZ")) : 2000;
    const t_pathid folder = id();
    for (long i = 0; i < count; ++i) {
        std::string bytes = whole;
        // Changes one to four bytes. Two times out of three the new value is random, otherwise it
        // is 0 or 255, which makes extreme lengths and offsets more frequent.
        for (unsigned changes = random() % 4 + 1; changes--;)
            bytes[random() % bytes.size()] = (char)(random() % 3 ? random() : random() % 2 * 255);
        // A quarter of the files are also cut short, to anything from no bytes to one less than
        // the whole.
        if (random() % 4 == 0)
            bytes.resize(random() % bytes.size());
        // At least one byte is asked for, since malloc(0) may return null. The exact size lets a
        // memory checker notice a read past the end.
        char* const block = (char*)malloc(bytes.size() ? bytes.size() : 1); // no byte more
        memcpy(block, bytes.data(), bytes.size());
        sysfile* file = nullptr;
        sysfile_openptrsize(block, bytes.size(), 0, &file);
        xpcoll* const damaged = xpcoll_new("damaged"_sym, NO_FILE, file, 0);
        if (!xpcoll_loaddirectory(damaged))
            for (const linklistelem* e = xpcoll_getentries(damaged)->head; e; e = e->next) {
                auto* const entry = (xpcentry*)e->thing;
                sysfile* opened = nullptr;
                if (xpcoll_openentry(damaged, entry, &opened))
                    continue;
                // The size comes from the damaged directory, so this counts on xpcoll_openentry
                // refusing an entry that reaches beyond the file; otherwise one changed byte could
                // ask for gigabytes.
                std::string text(entry->size, 0);
                uint64_t size = text.size();
                sysfile_read(opened, &size, text.data());
                sysfile_close(opened);
            }
        // Must come before free: the collective's file still reads from the block.
        object_free(damaged);
        free(block);
    }
    EXPECT_TRUE(folder);
    // Has the right first four bytes but ends before the header is complete.
    write("bad.zbf", "zb@c");
    EXPECT_EQ(open("bad.zbf"), nullptr);
    EXPECT_EQ(open("missing.zbf"), nullptr);
    // The exact comparison also shows that none of the damaged directories above posted anything:
    // loading one directly only returns an error, while xpcoll_open is what reports it.
    EXPECT_EQ(posted(), "bad.zbf: error -1 making directory\nmissing.zbf: error opening file");
}

// What is read when any of its bytes is one more or one less: it may say too much, but each entry
// lies within the file, or none is taken.
TEST_F(Container, ReadsEachByteOfItsDirectory) {
    xpcoll* x = begin("a.zbf");
    xpcentry* const entry = add(x, "Verse", "la la", XPCENTRY_FLAG_LOAD);
    // Set after adding, so that these fields differ from their defaults and a change to their
    // bytes shows up in the result.
    entry->version = 3;
    entry->author = "me"_sym;
    entry->creator = filetype("Zub!");
    entry->creatorversion = 2;
    entry->compression = 1;
    add(x, "b", "text");
    ASSERT_EQ(xpcoll_endwrite(x), 0);
    object_free(x);
    const std::string whole = read("a.zbf");
    // Makes names printable for the stored text: a space or any byte outside visible ASCII becomes
    // a backslash and two hex digits. The cast to uint8_t keeps a negative char from being printed
    // with eight digits.
    const auto shown = [](const char* text) {
        std::string all;
        for (const char* c = text; *c; ++c) {
            char code[8];
            snprintf(code, sizeof code, "\\%02x", (unsigned)(uint8_t)*c);
            all += *c > ' ' && *c < 127 ? std::string(1, *c) : code;
        }
        return all;
    };
    // Loads a directory from memory and puts each entry on one line of text. The entries are
    // listed even after "refused", so one that was taken before the failure would show. The bytes
    // are a copy that outlives the collective reading from them.
    const auto entries = [&](std::string bytes) {
        sysfile* file = nullptr;
        sysfile_openptrsize(bytes.data(), bytes.size(), 0, &file);
        xpcoll* const read = xpcoll_new("read"_sym, NO_FILE, file, 0);
        std::string all = xpcoll_loaddirectory(read) ? "refused" : "";
        for (const linklistelem* e = xpcoll_getentries(read)->head; e; e = e->next) {
            const auto* const each = (xpcentry*)e->thing;
            char line[256];
            snprintf(line, sizeof line, "[%s %x %u+%u v%d %x %s %x.%d %d %u]",
                     each->name ? shown(each->name->name).c_str() : "-", each->type, each->offset,
                     each->size, each->version, (unsigned)each->flags,
                     each->author ? shown(each->author->name).c_str() : "-", each->creator,
                     each->creatorversion, each->compression, each->date);
            all += line;
        }
        object_free(read);
        return all;
    };
    const std::string usual = entries(whole);
    std::string result = "as written " + usual + "\n";
    for (size_t i = 0; i < whole.size(); ++i)
        for (const int change : {-1, 1}) {
            // Starts from the undamaged bytes each time, so each line of the result comes from one
            // changed byte. The value wraps: 0 less one becomes 255. Changes that make no
            // difference to the entries are left out.
            std::string bytes = whole;
            bytes[i] = (char)(bytes[i] + change);
            if (const std::string now = entries(bytes); now != usual)
                result += std::to_string(i) + (change < 0 ? " less " : " more ") + now + "\n";
        }
    // Cuts at telling places: within the last chunk of the directory, within "la la" (which starts
    // at 16, so 20 is inside it), right after the header, and within the header.
    for (const size_t size :
         {whole.size() - 1, whole.size() - 8, size_t(20), size_t(16), size_t(7)})
        result += "only " + std::to_string(size) + " " + entries(whole.substr(0, size)) + "\n";
    expect_stored("tests/packages/collectives/bytes.txt", result);
}

TEST_F(Container, KeepsNamesAsLongAsTheyMayBe) {
    // The first takes 2 bytes and the second 3, so with 509 letters loose makes 512 bytes, and 511
    // once composed.
    const std::string accent = "\xc3\xa4", loose = "a\xcc\x88"; // composed, and in two parts
    const struct {
        std::string name;
        size_t kept;
        bool found;
    } cases[] = {
        {std::string(510, 'a'), 510, true},
        {std::string(511, 'a'), 511, true},
        {std::string(512, 'a'), 511, true},
        {accent + std::string(509, 'a'), 511, true},
        {accent + std::string(510, 'a'), 511, true},
        {loose + std::string(509, 'a'), 511, true}, // one byte less in the end
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name.substr(0, 3) + std::to_string(each.name.size()));
        xpcoll* x = begin("a.zbf");
        add(x, each.name.c_str(), "la");
        ASSERT_EQ(xpcoll_endwrite(x), 0);
        object_free(x);
        x = open("a.zbf");
        ASSERT_TRUE(x);
        const auto* const entry = (xpcentry*)xpcoll_getentries(x)->head->thing;
        EXPECT_EQ(strlen(entry->name->name), each.kept);
        // Looks up the name as it was kept, so a name cut from 512 to 511 bytes must still lead to
        // its own entry.
        EXPECT_EQ(xpcoll_getnamedentry(x, entry->name) == entry, each.found);
        object_free(x);
    }
}

// The first failure counts: what comes later is mere consequence.
TEST_F(Container, TellsWhatEndedIt) {
    write("long.txt", std::string(3000000, 'x'));
    xpcoll* x = begin("a.zbf");
    sysfile* file = nullptr;
    ASSERT_EQ(path_opensysfile("long.txt", id(), &file, SYSFILE_READ), 0);
    std::string parts;
    // Progress is told before each part and not once more at the end. The numbers fit parts of
    // 1048576 bytes: of 3000000 that is 0.3495, shown as 35, and two parts are 0.699, shown as 70.
    EXPECT_TRUE(xpcoll_addlargefile(x, "long.txt", file, filetype("TEXT"), 0, 0, [&](double done) {
        parts += std::to_string(std::lround(done * 100)) + " ";
        return true;
    }));
    EXPECT_EQ(parts, "0 35 70 ");
    // Returning false stops the writing. Here that happens at the third call, at about 0.7, and
    // from then on nothing can be added and the end fails.
    EXPECT_FALSE(xpcoll_addlargefile(x, "again.txt", file, filetype("TEXT"), 0, 0,
                                     [](double done) { return done < 0.5; }));
    EXPECT_FALSE(add(x, "late.txt", "la"));
    sysfile_close(file);
    EXPECT_NE(xpcoll_endwrite(x), 0);
    EXPECT_EQ(x->tables->problem, ""); // the user did
    object_free(x);
    x = begin("a.zbf");
    // Sets an earlier failure by hand. Cancelling mustn't replace it, so xpcoll_endwrite returns
    // this very number.
    x->failure = 28;
    xpcoll_cancelwrite(x);
    EXPECT_EQ(xpcoll_endwrite(x), 28);
    object_free(x);
    // Neither of the two attempts left an a.zbf or any other file.
    EXPECT_EQ(listing(), "long.txt");
}

TEST_F(Container, KnowsTheNamesOfStoredFoldersAndParts) {
    xpcoll* const x = begin("a.zbf");
    std::string result;
    // A stored folder needs exactly one non-empty name before "/zipfolder": a deeper path, a
    // longer last name or a missing slash gives "". A part is told by the name after the first
    // slash, and more may follow it, as in x/resfile/a.txt.
    for (const char* const name :
         {"kit/zipfolder", "/zipfolder", "kit/zipfolders", "a/b/zipfolder", "kitzipfolder", "kit",
          "x.zbo/zipfile", "x/plist", "x/resfile/a.txt", "x/resource", "x/executable", "x/other"}) {
        xpcentry* const entry = add(x, name, "");
        result += std::string(name) + ": " + xpcentry_storedfolder(entry) +
                  (xpcentry_ismachosubfile(entry) ? " part" : "") + "\n";
    }
    // An entry without a name, as a damaged directory may give, must be answered like any other
    // name that doesn't match.
    xpcentry nameless{};
    EXPECT_EQ(xpcentry_storedfolder(&nameless), "");
    EXPECT_EQ(xpcentry_ismachosubfile(&nameless), 0);
    EXPECT_EQ(result, "kit/zipfolder: kit\n"
                      "/zipfolder: \n"
                      "kit/zipfolders: \n"
                      "a/b/zipfolder: \n"
                      "kitzipfolder: \n"
                      "kit: \n"
                      "x.zbo/zipfile:  part\n"
                      "x/plist:  part\n"
                      "x/resfile/a.txt:  part\n"
                      "x/resource:  part\n"
                      "x/executable:  part\n"
                      "x/other: \n");
    object_free(x);
}

namespace {
// Stands in for a resource file with three resources of one type. Index 1 is "Old" with id 1000,
// index 2 has an empty name, and any other index is "Late". Only id 1000 has data, four zero
// bytes.
struct fakeresources : resourcefile {
    long count(uint32_t type) override { return type == 0x54455854 ? 3 : 0; }
    void info(uint32_t, long index, long* id, const char** name) override {
        *id = index * 1000;
        *name = index == 2 ? "" : index == 1 ? "Old" : "Late";
    }
    sysmem_handle load(uint32_t, long id) override {
        return id == 1000 ? sysmem_newhandleclear(4) : nullptr;
    }
};
} // namespace

TEST_F(Container, MayBeMadeOfResources) {
    EXPECT_EQ(xpcoll_open("old", id(), 1, 0, 0, nullptr), nullptr);
    EXPECT_EQ(posted(), "old: error opening file");
    const auto none = std::exchange(
        g_open_resources, [](const char*, t_pathid) -> resourcefile* { return new fakeresources; });
    xpcoll* const x = xpcoll_open("old", id(), 1, 0, 0, nullptr);
    // Put back before the first assertion that could leave the test, so the fake can't stay in
    // place for later tests.
    g_open_resources = none;
    ASSERT_TRUE(x);
    // The resource with the empty name is left out. "Late" is listed although its data couldn't be
    // loaded, and only opening it fails; its flags lack the lowest bit that "Old" has.
    ASSERT_EQ(linklist_getsize(xpcoll_getentries(x)), 2);
    EXPECT_EQ(xpcoll_getnamedentry(x, "old"_sym)->flags, 5);
    EXPECT_EQ(xpcoll_getnamedentry(x, "late"_sym)->flags, 4);
    EXPECT_EQ(text_of(x, "old"), std::string(4, 0));
    EXPECT_EQ(text_of(x, "late"), "(none)");
    EXPECT_EQ(xpcoll_sourcetype(nullptr, xpcoll_getvol(x)), 1);
    object_free(x);
}

// Folders for what is taken out have names of their own, which stay; all else is given back.
TEST_F(Container, GivesBackWhatItTakes) {
    use_up_names();
    // Used both to prepare the file and as one of the measured calls. By then open_one is open, so
    // it goes on reading the file that has been replaced.
    const auto write_one = [this] {
        xpcoll* const made = begin("often.zbf");
        add(made, "one.txt", "la la");
        add(made, "two.txt", std::string(5000, 'x'));
        EXPECT_EQ(xpcoll_endwrite(made), 0);
        object_free(made);
    };
    write_one();
    xpcoll* const open_one = open("often.zbf");
    ASSERT_TRUE(open_one);
    const std::pair<const char*, std::function<void()>> calls[] = {
        {"written", write_one},
        {"left before its end",
         [&] {
             xpcoll* const made = begin("never.zbf");
             add(made, "one.txt", "la la");
             object_free(made);
         }},
        {"read", [&] { EXPECT_EQ(text_of(open_one, "one.txt"), "la la"); }},
        {"searched", [&] { xpcoll_getnamedentry(open_one, "two.txt"_sym); }},
    };
    // Each call is checked by itself, so a failure names the one that kept something. open_one is
    // freed only afterwards because two of the calls use it.
    for (const auto& [what, call] : calls)
        EXPECT_FALSE(keeps_something(call, 20)) << what;
    object_free(open_one);
}

// Joins a scheduler whose time the test moves by hand with a folder. It has none of Container's
// set-up, so the test calls xpcoll_init itself.
class NamedData : public SchedulerTest, public TestFolder {};

// Its users come back within a minute.
TEST_F(NamedData, GoesAMinuteAfterItsLastUse) {
    xpcoll_init();
    const sysmem_handle data = sysmem_newhandle(0);
    sysmem_ptrandhand("la la", data, 5);
    // The second round differs only in a reference that is taken and dropped while the entry is
    // open. The first round must have ended its collective, so the same data and name make a new
    // one.
    for (const bool held : {false, true}) {
        SCOPED_TRACE(held);
        xpcoll* const x = xpcoll_fromnameddata(data, 1, "song.txt");
        ASSERT_TRUE(x);
        const t_pathid volume = xpcoll_getvol(x);
        // Moves the time, runs the clocks that are due and then the queue, in this order, so that
        // work a clock passes on to the queue is done before the look. It asks by volume number
        // because x may be gone.
        const auto lasts = [&](long milliseconds) {
            pass_time(milliseconds);
            sched_dequeue();
            sysqelem_dequeue();
            return xpcoll_fromvolid(volume) != nullptr;
        };
        EXPECT_TRUE(lasts(200000)); // nobody has used it yet
        sysfile* file = nullptr;
        ASSERT_EQ(xpcoll_openfile("song.txt", volume, &file, SYSFILE_READ), 0);
        if (held) {
            xpcoll_reference(x);
            xpcoll_dereference(x);
        }
        for (int i = 0; i < 3; ++i)
            EXPECT_TRUE(lasts(60001)); // it is still open
        // Closing the file starts the minute: after 59000 ms it is still there.
        sysfile_close(file);
        EXPECT_TRUE(lasts(59000));
        // Stops the countdown: the next 59000 ms make 118000 since the close, well over a minute,
        // and it is still there.
        xpcoll_reference(x); // again
        EXPECT_TRUE(lasts(59000));
        // Starts a full new minute: it lasts through 59000 ms and is gone after 1001 more, 60001
        // in all.
        xpcoll_dereference(x);
        EXPECT_TRUE(lasts(59000));
        EXPECT_FALSE(lasts(1001));
    }
    sysmem_freehandle(data);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

/*
 * Tries a buffered file of bytes through its C calls, and the object named obfile through messages
 * and attributes, on real files in the folder that FolderTest gives. The toolfile tests call the
 * functions directly and note what a step answers and leaves behind. The obfile tests make an
 * object from a path and an access, send it messages and compare the returned atoms as text. Long
 * runs gather one text for expect_stored. The default folder, the resource limits and the handling
 * of signals belong to the whole process, so a test that changes them has to put them back.
 */
#include "files/bytes/toolfile.h"
#include "files/paths/pathobject.h"
#include "tests/support/atoms.h"
#include "tests/support/failing.h"
#include "tests/support/folder.h"
#include "tests/support/kept.h"
#include "tests/support/stored.h"
#include "zub/atom.h"
#include "zub/atomarray.h"
#include "zub/attr.h"
#include "zub/commonsyms.h"
#include "zub/format.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/symbol.h"
#include "zub/sysfile.h"
#include "zub/typedmess.h"
#include "zub/zubstring.h"

#include <csignal>
#include <cstring>
#include <fcntl.h>
#include <fstream>
#include <sys/mman.h>
#include <sys/resource.h>
#include <unistd.h>

using ToolFile = FolderTest;

TEST_F(ToolFile, ReadsWhatItWrote) {
    std::string bytes;
    // 7 shares no factor with 256, so the pattern runs through all 256 byte values, zero and those
    // above 127 included, before it repeats.
    for (int i = 0; i < 2000; ++i)
        bytes += (char)(i * 7);
    write("data", std::string(5000, 'x')); // longer than what comes
    // In these tests a last argument other than 0 opens a file to write, and 0 one to read. The
    // 5000 old bytes have to be gone, or more than the 2000 new ones would be found.
    toolfile* file = toolfile_new("data", id(), 0x54455854);
    ASSERT_TRUE(file);
    EXPECT_EQ(toolfile_fwrite(file, bytes.data(), 2000), 2000);
    object_free(file);
    EXPECT_EQ(read("data"), bytes);

    file = toolfile_new("data", id(), 0);
    EXPECT_EQ(toolfile_length(file), 2000u);
    // The same reads run twice, first from disk, then from the memory that toolfile_burp fills. It
    // takes what lies from the current position on, so a turn has to end at 0, or the second one
    // would hold nothing.
    for (const bool memory : {false, true}) {
        if (memory) {
            ASSERT_TRUE(toolfile_burp(file));
        }
        std::string back(3000, 0);
        toolfile_seek(file, 1000);
        // A byte comes back as 0 to 255, which keeps it apart from the -1 for the end, while bytes
        // holds plain chars that may be negative.
        EXPECT_EQ(toolfile_getc(file), (unsigned char)bytes[1000]);
        toolfile_seek(file, 0);
        EXPECT_EQ(toolfile_fread(file, back.data(), 3000), 2000);
        EXPECT_EQ(back.substr(0, 2000), bytes);
        EXPECT_EQ(toolfile_getc(file), -1);
        toolfile_seek(file, 1000000);
        EXPECT_EQ(toolfile_getc(file), -1);
        toolfile_seek(file, 0);
    }
    toolfile_freedata(file);
    object_free(file);
    EXPECT_EQ(toolfile_new("missing", id(), 0), nullptr);
    EXPECT_FALSE(keeps_something([&] { toolfile_new("missing", id(), 0); }));
}

// Each step: what the call answers, and what it leaves.
TEST_F(ToolFile, TellsWhatWorkedAtEachStep) {
    std::string result;
    toolfile* file = nullptr;
    // The answer is worked out before step is entered, so error, length and size show the state
    // after the call. file is caught by reference and follows each new file, but the size on disk
    // is that of "data" even while another file or memory is read.
    const auto step = [&](const char* what, long answer) {
        result += std::string(what) + ": " + std::to_string(answer) + "\n  error " +
                  std::to_string(toolfile_error(file)) + ", length " +
                  std::to_string(toolfile_length(file)) + ", on disk " +
                  std::to_string(read("data").size()) + "\n";
    };
    for (long version = 0; version < 5; ++version) {
        file = toolfile_new("data", id(), 0x54455854);
        result += "version " + std::to_string(version) + ": " +
                  std::to_string(toolfile_check(file, version)) + "\n";
        object_free(file);
    }

    result += "a file that is written\n";
    file = toolfile_new("data", id(), 0x54455854);
    const std::string block(512, 'a');
    step("512 bytes", toolfile_fwrite(file, block.data(), 512));
    step("one more", toolfile_putc(file, 'b'));
    step("reading", toolfile_getc(file));
    step("flush", toolfile_flush(file));
    step("flush again", toolfile_flush(file));
    step("back to 2", toolfile_seek(file, 2));
    step("another", toolfile_putc(file, 'c'));
    step("on to 5", toolfile_seek(file, 5)); // which writes what waits
    step("and another", toolfile_putc(file, 'e'));
    object_free(file);
    // 512 times a and one b make 513 bytes. The c replaced the byte at 2 and the e the one at 5,
    // so the first 6 are followed by 506 untouched ones and the b, and the length is the same as
    // before.
    EXPECT_EQ(read("data"), "aacaae" + std::string(506, 'a') + "b");

    result += "a file that is read\n";
    file = toolfile_new("data", id(), 0);
    step("writing", toolfile_putc(file, 'd'));
    step("flush", toolfile_flush(file));
    step("to the last", toolfile_seek(file, 512));
    step("the last", toolfile_getc(file));
    step("behind it", toolfile_getc(file));
    step("to 2", toolfile_seek(file, 2));
    step("the third", toolfile_getc(file));
    char few[3];
    step("three", toolfile_fread(file, few, 3));
    step("none", toolfile_fread(file, few, 0));
    // Of 513 bytes two lie from 511 on, so the handle has to hold just these.
    toolfile_seek(file, 511);
    const sysmem_handle burped = toolfile_burp(file); // from there on
    step("from memory", toolfile_getc(file));
    EXPECT_EQ(toolfile_burp(file), nullptr); // there already
    EXPECT_EQ(sysmem_handlesize(burped), 2u);
    toolfile_freedata(file);
    // The second call has to bear that the memory is gone already.
    toolfile_freedata(file);
    step("to 1 once they are gone", toolfile_seek(file, 1));
    step("a byte", toolfile_getc(file));
    object_free(file);

    result += "a file that grows\n";
    // The end is met while the file has one byte. It then gets a second one while it is still
    // open, so the last step shows whether reading can go on from there.
    write("grown", "a");
    file = toolfile_new("grown", id(), 0);
    step("the only one", toolfile_getc(file));
    step("behind it", toolfile_getc(file));
    write("grown", "ab");
    step("the next", toolfile_getc(file));
    object_free(file);
    EXPECT_FALSE(keeps_something([this] {
        toolfile* const read = toolfile_new("grown", id(), 0);
        toolfile_burp(read);
        toolfile_freedata(read);
        object_free(read);
    }));

    result += "a full disk\n";
    {
        const FullDisk full(2); // the first block still fits
        file = toolfile_new("data", id(), 0x54455854);
        // 1500 bytes are two blocks of 512 and 476 more, so the disk is full when a part has been
        // taken already.
        step("512 and more", toolfile_fwrite(file, std::string(1500, 'a').data(), 1500));
        step("flush", toolfile_flush(file));
        toolfile_seek(file, 0);
        step("flush of nothing", toolfile_flush(file));
        object_free(file);
    }

    result += "memory\n";
    EXPECT_EQ(toolfile_fromhandle(nullptr, 3), nullptr);
    // First 3 of the 4 bytes of an unlocked handle, so that the z lies behind the end though it is
    // in memory; then 100 bytes of a locked one, which is more than it holds.
    for (const bool locked : {false, true}) {
        const sysmem_handle bytes = sysmem_newhandle(4);
        memcpy(*bytes, "wxyz", 4);
        sysmem_lockhandle(bytes, locked);
        file = toolfile_fromhandle(bytes, locked ? 100 : 3);
        // Asking this way also sets the state: the handle is locked from here on, and the call
        // after object_free unlocks it again.
        result += "is locked: " + std::to_string(sysmem_lockhandle(bytes, 1)) + "\n";
        step("to 2", toolfile_seek(file, 2));
        step("a byte", toolfile_getc(file));
        step("the next", toolfile_getc(file));
        step("writing", toolfile_putc(file, 'd'));
        object_free(file);
        result += "was locked: " + std::to_string(sysmem_lockhandle(bytes, 0)) + "\n";
        // The handle is still the test's own, so it is freed here, after the file that read from
        // it.
        sysmem_freehandle(bytes);
    }
    expect_stored("tests/files/bytes/toolfile.txt", result);
}

// A file that can't be read for a while: what this process holds in memory, of which a part comes
// later.
TEST_F(ToolFile, ReadsOnAfterAnErrorOnlyWhenItIsTold) {
    write("memory", "");
    const int file = ::open((folder / "memory").c_str(), O_RDONLY | O_CLOEXEC);
    // The file is empty, so nothing lies behind the addresses of this page. Touching them would
    // raise a signal, but in /proc/self/mem they are positions in a file, where reading just fails
    // with an error.
    void* const page = mmap(nullptr, 4096, PROT_READ, MAP_SHARED, file, 0);
    ASSERT_NE(page, MAP_FAILED);
    toolfile* const own = toolfile_new("mem", pathid_fromdiskpath("/proc/self"), 0);
    ASSERT_NE(own, nullptr);
    EXPECT_EQ(toolfile_seek(own, (uint64_t)page), 0);
    EXPECT_EQ(toolfile_getc(own), -1); // nothing is there yet
    // With in, the mapped file is opened as it is. Its 4096 bytes now lie behind the same
    // addresses, so the next two reads could work, and fail because the error is remembered until
    // a seek, even one to the same place.
    std::ofstream(folder / "memory", std::ios::in) << std::string(4096, 'x');
    char few[3];
    EXPECT_EQ(toolfile_getc(own), -1);
    EXPECT_EQ(toolfile_fread(own, few, 3), 0);
    EXPECT_EQ(toolfile_seek(own, (uint64_t)page), 0);
    EXPECT_EQ(toolfile_getc(own), 'x');
    object_free(own);
    munmap(page, 4096);
    close(file);
}

class ObFile : public FolderTest {
protected:
    void* open(const char* access) {
        atom arguments[] = {symbol_atom((folder / "file.bin").c_str()), symbol_atom(access)};
        return object_new_typed(common_sym(nobox), gensym("obfile"), 2, arguments);
    }

    // Sends one message and gives its answer as text, with a letter for the type before each
    // value: l for a long, f for a float, s for a symbol. No answer gives an empty text, and a
    // failure that leaves none looks the same, as the returned code isn't kept. An object is taken
    // for a list of atoms and freed here, so readtext, which answers with a string object, must
    // not be sent through this.
    static std::string ask(void* x, const char* selector, std::vector<atom> arguments) {
        atom result = {};
        object_method_typed(x, gensym(selector), (long)arguments.size(), arguments.data(), &result);
        if (result.type != ATYPE_OBJ)
            return result.type ? describe({result}) : "";
        const std::string text = listed(result.value.as_obj);
        object_free(result.value.as_obj);
        return text;
    }

    static std::string listed(void* list) {
        long count;
        atom* atoms;
        atomarray_getatoms((_atomarray*)list, &count, &atoms);
        return describe(count, atoms);
    }
};

TEST_F(ObFile, ReadsWhatItWrote) {
    void* x = open("readwrite");
    ASSERT_EQ(object_attr_getlong(x, gensym("isopen")), 1);
    object_attr_setsym(x, gensym("byteorder"), gensym("big"));
    object_attr_setsym(x, gensym("linebreak"), gensym("dos"));
    // What is written is counted in values, or in letters for a text: two 16-bit numbers answer
    // l2, and a line of four letters l4, without its line break. What comes back can be less than
    // what went in: 256 keeps its low eight bits, which are 0, and writechars takes just the first
    // letter of "ab".
    const struct {
        const char* write;
        std::vector<atom> values;
        const char* written;
        const char* read;
        const char* back;
    } cases[] = {
        {"writeint16", {long_atom(1), long_atom(-2)}, "l2", "readint16", "l1 l-2"},
        {"writeint32", {long_atom(100000)}, "l1", "readint32", "l100000"},
        {"writefloat32", {float_atom(1.5)}, "l1", "readfloat32", "f1.5"},
        {"writefloat64", {float_atom(0.1)}, "l1", "readfloat64", "f0.1"},
        {"writebytes", {long_atom(255), long_atom(256)}, "l2", "readbytes", "l255 l0"},
        {"writechars", {symbol_atom("ab"), symbol_atom("c")}, "l2", "readchars", "sa sc"},
        {"writestring", {symbol_atom("text")}, "l4", "readstring", "stext"},
        {"writeline", {symbol_atom("line")}, "l4", "readline", "sline"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.write);
        // Cuts off what the case before has written, or the read that asks for too much would find
        // old bytes behind the new ones.
        object_attr_setlong(x, gensym("eof"), 0);
        object_attr_setlong(x, gensym("position"), 0);
        EXPECT_EQ(ask(x, c.write, c.values), c.written);
        object_attr_setlong(x, gensym("position"), 0);
        // Numbers aren't read without a count. The position must not move either, since the next
        // read expects them from the first one on.
        if (strstr(c.read, "int") || strstr(c.read, "float")) {
            EXPECT_EQ(ask(x, c.read, {}), "");
        }
        EXPECT_EQ(ask(x, c.read, {long_atom(1000000000)}), c.back); // more than there is
        EXPECT_EQ(ask(x, c.read, {long_atom(1)}), "");
    }
    object_free(x);
}

TEST_F(ObFile, TellsWhereItIs) {
    write("file.bin", "one\r\ntwo\rthree");
    void* const x = open("readwrite");
    const auto at = [x](const char* name) { return object_attr_getlong(x, gensym(name)); };
    // The lines and their breaks are 3 + 2 + 3 + 1 + 5 bytes. Position 5 is thus the start of the
    // second line, and an eof of 8 cuts the file right behind it.
    EXPECT_EQ(at("eof"), 14);
    ask(x, "readbytes", {long_atom(5)});
    EXPECT_EQ(at("position"), 5);
    object_attr_setlong(x, gensym("eof"), 8);
    EXPECT_EQ(at("eof"), 8);
    EXPECT_EQ(read("file.bin"), "one\r\ntwo");
    EXPECT_EQ(std::filesystem::path(object_attr_getsym(x, gensym("foldername"))->name).filename(),
              folder.filename());
    // From 0, the two bytes of the line break come back as a single newline; from 5 there is no
    // break left to change.
    for (const auto& [position, rest] : {std::pair(5L, "two"), {0L, "one\ntwo"}}) {
        object_attr_setlong(x, gensym("position"), position);
        atom result = {};
        object_method_typed(x, gensym("readtext"), 0, nullptr, &result);
        ASSERT_EQ(result.type, ATYPE_OBJ);
        EXPECT_STREQ(string_getptr((_string*)result.value.as_obj), rest);
        object_free(result.value.as_obj);
    }
    object_free(x);
}

TEST_F(ObFile, ReadsLinesOfAnyKind) {
    write("file.bin", "a\r\nb\rc\n\nend");
    void* const x = open("append"); // which is kept, but reads back as "read" when it is set
    object_attr_setsym(x, gensym("access"), gensym("append"));
    EXPECT_EQ(object_attr_getsym(x, gensym("access")), gensym("read"));
    ask(x, "open", {});
    std::string lines;
    // The breaks are a return with a newline, a return alone and a newline alone; then come an
    // empty line and one that ends with the file. The empty line gives an empty symbol, shown as
    // s, while the end of the file gives no answer at all.
    for (int i = 0; i < 5; ++i)
        lines += ask(x, "readline", {}) + "|";
    EXPECT_EQ(lines, "sa|sb|sc|s|send|");
    EXPECT_EQ(ask(x, "readline", {}), "");
    ask(x, "close", {});
    EXPECT_EQ(ask(x, "readbytes", {long_atom(1)}), "");
    object_free(x);
}

// What has no folder goes beside the document, and so does what names a folder that isn't there.
TEST_F(ObFile, FindsAndMakesFilesBesideTheDocument) {
    write("here/song.txt", std::string(600, 'x') + "\none");
    write("other/file.txt", "");
    const t_pathid before = path_getdefault();
    path_setdefault(id("here"), 0);
    const auto make = [](std::vector<atom> arguments) {
        return object_new_typed(common_sym(nobox), gensym("obfile"), (long)arguments.size(),
                                arguments.data());
    };
    // To make the object and free it is enough to make the file. The first three end up in "here":
    // a bare name, one in a missing folder, and one whose folder is really a file. The last one
    // names a folder that exists and stays there.
    for (const std::string& name :
         {std::string("new.txt"), (folder / "none/lost.txt").string(),
          (folder / "other/file.txt/inner.txt").string(), (folder / "other/there.txt").string()})
        object_free(make({symbol_atom(name.c_str()), symbol_atom("write"), symbol_atom("TEXT")}));
    EXPECT_EQ(listing(), "here here/inner.txt here/lost.txt here/new.txt here/song.txt other "
                         "other/file.txt other/there.txt");
    const auto song = [&] {
        return make({symbol_atom("song"), symbol_atom("read"), symbol_atom("JSON"),
                     symbol_atom("TEXT")}); // the last one has the file
    };
    void* const x = song();
    EXPECT_EQ(object_attr_getsym(x, gensym("filename")), gensym("song.txt"));
    // Without a count, 512 of the 600 letters are read, and the next 88 lead to 600, right before
    // the line break. The read after that gives an empty line and takes the break with it, which
    // leads to 601.
    EXPECT_EQ(ask(x, "readline", {}), "s" + std::string(512, 'x')); // as much as a line holds
    EXPECT_EQ(ask(x, "readline", {long_atom(88)}), "s" + std::string(88, 'x'));
    EXPECT_EQ(object_attr_getlong(x, gensym("position")), 600);
    EXPECT_EQ(ask(x, "readline", {long_atom(1)}), "s");
    EXPECT_EQ(object_attr_getlong(x, gensym("position")), 601);
    object_free(x);
    EXPECT_FALSE(keeps_something([&] { object_free(song()); }));
    path_setdefault(before, 0);
}

// One object for several files: the next one may be new, and in another folder.
TEST_F(ObFile, GoesOnToOtherFiles) {
    id("a");
    id("b");
    atom arguments[] = {symbol_atom((folder / "a/one").c_str()), symbol_atom("write")};
    void* const x = object_new_typed(common_sym(nobox), gensym("obfile"), 2, arguments);
    ask(x, "writestring", {symbol_atom("1")});
    // "two" names no folder and goes where the file before it is, into a; the full path then leads
    // on to b.
    for (const std::string& name : {std::string("two"), (folder / "b/three").string()}) {
        object_attr_setsym(x, gensym("filename"), gensym(name.c_str()));
        ask(x, "open", {});
        EXPECT_EQ(object_attr_getlong(x, gensym("isopen")), 1) << name;
        ask(x, "writestring", {symbol_atom("more")});
    }
    object_attr_setsym(x, gensym("access"), gensym("read"));
    object_attr_setsym(x, gensym("filename"), gensym((folder / "a/one").c_str()));
    ask(x, "open", {});
    EXPECT_EQ(ask(x, "readstring", {long_atom(9)}), "s1");
    object_free(x);
    EXPECT_EQ(listing(), "a a/one a/two b b/three");
    EXPECT_EQ(read("a/two"), "more");
    EXPECT_EQ(read("b/three"), "more");
}

// What each message answers, and how it changes the object's attributes and its file.
TEST_F(ObFile, AnswersEveryMessage) {
    const char* const names[] = {"filename", "foldername", "isopen",    "position", "eof",
                                 "access",   "byteorder",  "linebreak", "filetype", "typelist"};
    const struct {
        const char* arguments; // of a new object: its file below the folder, then the others
        std::vector<const char*> messages; // or "=attribute value"
    } cases[] = {
        {"", {"open", "writestring a", "readbytes 1", "readtext", "=position 3", "=eof 3"}},
        {"missing read", {"readbytes 4", "close"}},
        {"missing", {}},
        {"text.txt",
         {"readstring 3", "readstring 0",    "readstring -1", "writestring no",    "=position 0",
          "readline 2",   "readline",        "readline 0",    "readline 100",      "=position 0",
          "readchars",    "readstring",      "readbytes",     "readline 3",        "readline 3",
          "=position 0",  "readtext 0",      "=position 0",   "readtext",          "=position 100",
          "readbytes 1",  "=eof -1",         "close",         "=access write",     "open",
          "readbytes 1",  "writestring new", "close",         "=access readwrite", "=access",
          "open",         "readline 4",      "readline 4",    "readline",          "readline"}},
        {"text.txt read TEXT", {}},
        {"text.txt read JSON maxb", {}},
        {"below/new.txt write TEXT",
         {"writeline one", "=linebreak mac", "writeline two", "=linebreak unix", "writeline three",
          "=linebreak dos", "writeline", "writeline four", "=linebreak other"}},
        {"none/new readwrite AB", {"writechars ab cd \"\" e", "=position 0", "readchars 9"}},
        {"numbers readwrite",
         {"writeint16 1 -2 70000 1.9",
          "writeint32 1 -2 5000000000",
          "writefloat32 1.5 -2",
          "writefloat64 1.5",
          "writebytes 1 -1 256",
          "writebytes",
          "=byteorder big",
          "writeint16 1",
          "writeint32 1",
          "writefloat32 1.5",
          "writefloat64 1.5",
          "=position 0",
          "readint16 1",
          "=byteorder little",
          "readint16 2",
          "=byteorder other",
          "readint16 0",
          "=eof 11",
          "readint32 1",
          "=position 8",
          "readint32 2",
          "=position 9",
          "readbytes 100"}},
    };
    std::string result;
    // Turns a byte that isn't printable into a backslash and two hex digits, such as 0a for a
    // newline. With the closing zero these are the 4 chars of the buffer.
    const auto hex = [](const std::string& bytes) {
        std::string text;
        for (const unsigned char c : bytes)
            if (char each[4]; c < ' ' || c > '~') {
                snprintf(each, sizeof each, "\\%02x", c);
                text += each;
            } else {
                text += (char)c;
            }
        return text;
    };
    write("text.txt", "one\r\ntwo\nthree");
    id("below");
    const t_pathid before = path_getdefault();
    path_setdefault(id(), 0);
    for (const auto& c : cases) {
        std::string text = c.arguments;
        result += "obfile " + text + "\n";
        long count = 0;
        atom* arguments = nullptr;
        atom_setparse(&count, &arguments, text.c_str());
        const std::string name = text.substr(0, text.find(' '));
        // The first case has no arguments and so no atom to set. In the others the name that was
        // parsed is replaced by its full path in the test's folder.
        if (count)
            atom_setsym(arguments, gensym((folder / name).c_str()));
        void* const x = object_new_typed(common_sym(nobox), gensym("obfile"), count, arguments);
        sysmem_freeptr(arguments);
        if (text.empty()) {
            result += "    may be set:";
            for (const char* each : names)
                if (object_method(object_attr_get(x, gensym(each)), gensym("canset")))
                    result += std::string(" ") + each;
            result += "\n";
        }
        std::string old[std::size(names)], bytes;
        // Adds just what differs from the last call, first the attributes, then the bytes of the
        // file, and remembers the new state. As the old one starts out empty, the first call tells
        // the state of the new object.
        const auto changes = [&] {
            for (size_t i = 0; i < std::size(names); ++i) {
                std::string now = describe(x, names[i]);
                // The stored text must not depend on where the test's folder lies.
                if (const size_t at = now.find(folder); at != std::string::npos)
                    now.replace(at, folder.string().size(), "FOLDER");
                if (now != old[i])
                    result += "    " + std::string(names[i]) + " " + now + "\n";
                old[i] = now;
            }
            const std::string now = hex(name.empty() ? "" : read(name));
            if (now != bytes)
                result += "    file " + now + "\n";
            bytes = now;
        };
        changes();
        for (const char* message : c.messages) {
            result += "  " + std::string(message) + "\n";
            count = 0;
            atom* atoms = nullptr;
            // The comparison counts as 1 when the message starts with = and so skips that sign.
            // "=position 3" leaves two atoms, the name and a single value, which is why count - 1
            // is handed on; "=access" is set with no value at all.
            atom_setparse(&count, &atoms, message + (*message == '='));
            symbol* const selector = atom_getsym(atoms);
            if (*message == '=') {
                object_attr_setvalueof(x, selector, count - 1, atoms + 1);
            } else {
                atom answer = {};
                const auto code =
                    (long)object_method_typed(x, selector, count - 1, atoms + 1, &answer);
                std::string told = describe({answer});
                // Strings and lists both come as objects, so the class decides how the answer is
                // read. It is freed below, once its text is taken.
                if (answer.type == ATYPE_OBJ &&
                    object_classname(answer.value.as_obj) == gensym("string"))
                    told = "\"" + hex(string_getptr((_string*)answer.value.as_obj)) + "\"";
                else if (answer.type == ATYPE_OBJ)
                    told = listed(answer.value.as_obj);
                if (answer.type == ATYPE_OBJ)
                    object_free(answer.value.as_obj);
                result += "    answers " + std::to_string(code) +
                          (answer.type ? " " + told : std::string()) + "\n";
            }
            sysmem_freeptr(atoms);
            changes();
        }
        object_free(x);
    }
    path_setdefault(before, 0);
    result += "lies in " + listing() + "\n" + posted();
    expect_stored("tests/files/bytes/obfile.txt", result);
}

// Of each form of path names, and whatever letters other files there have.
TEST_F(ObFile, MakesFilesWithJustTheirNames) {
    id("a");
    write("verse", "small");
    char whole[PATH_NAME_SIZE];
    ASSERT_EQ(path_topotentialname(id("a"), "", whole, 0), 0);
    // The number of the style ends the file's name, so listing shows a file for each. If a form
    // weren't understood, the file would lie elsewhere or have separators in its name.
    for (const long style : {PATH_STYLE_SLASH, PATH_STYLE_COLON, PATH_STYLE_BACKSLASH}) {
        char name[PATH_NAME_SIZE];
        const std::string file = std::string(whole) + "/new" + std::to_string(style);
        ASSERT_EQ(path_nameconform(file.c_str(), name, style, PATH_TYPE_ABSOLUTE), 0);
        atom arguments[] = {symbol_atom(name), symbol_atom("write")};
        object_free(object_new_typed(common_sym(nobox), gensym("obfile"), 2, arguments));
    }
    // Opening "verse" to write and writing nothing leaves its text as it was. "Verse" then has to
    // become a second file beside it, though the two names differ just in a capital.
    atom arguments[] = {symbol_atom((folder / "verse").c_str()), symbol_atom("write")};
    void* const x = object_new_typed(common_sym(nobox), gensym("obfile"), 2, arguments);
    object_attr_setsym(x, gensym("filename"), gensym("Verse"));
    ask(x, "open", {});
    ask(x, "writestring", {symbol_atom("capital")});
    object_free(x);
    EXPECT_EQ(listing(), "Verse a a/new1 a/new2 a/new4 verse");
    EXPECT_EQ(read("verse") + read("Verse"), "smallcapital");
}

// What can't be done as a whole says how far it came.
TEST_F(ObFile, BearsThatThereIsNoRoom) {
    void* const x = open("readwrite");
    // Writing beyond the limit raises SIGXFSZ, which would end the process. When it is ignored,
    // the write fails with an error instead.
    const auto before = signal(SIGXFSZ, SIG_IGN);
    rlimit files;
    getrlimit(RLIMIT_FSIZE, &files);
    // The hard limit stays as it is, so the old soft one can be set again. Of the nine letters of
    // "seventeen" five fit, which are "seven", and then nothing of "more" does.
    const rlimit few{5, files.rlim_max};
    setrlimit(RLIMIT_FSIZE, &few);
    const std::string written = ask(x, "writestring", {symbol_atom("seventeen")}),
                      more = ask(x, "writestring", {symbol_atom("more")});
    setrlimit(RLIMIT_FSIZE, &files);
    signal(SIGXFSZ, before);
    EXPECT_EQ(written + " " + more, "l5 l0");
    EXPECT_EQ(read("file.bin"), "seven");

    bool told = false;
    // Lets the nth allocation fail, one further on with each turn, until a read gets through
    // without a failure. The position is set back because a read that worked has moved it.
    for (long n = 1; !told; ++n) { // all of the text, or none and an error
        object_attr_setlong(x, gensym("position"), 0);
        atom result = {};
        const FailingAllocation failing(n);
        const auto code = (long)object_method_typed(x, gensym("readtext"), 0, nullptr, &result);
        told = !failing.happened();
        EXPECT_EQ(code, result.type == ATYPE_OBJ ? 0 : -1) << n;
        if (result.type == ATYPE_OBJ) {
            const char* const text = string_getptr((_string*)result.value.as_obj);
            EXPECT_TRUE(!text || !strcmp(text, "seven")) << text;
            object_free(result.value.as_obj);
        }
    }
#if !defined(__SANITIZE_ADDRESS__) &&                                                              \
    !defined(__SANITIZE_THREAD__) // which take all memory there is
    // The file is made 8 GiB long, so the count isn't cut down to what is there. The first number
    // in statm is the size of the address space in pages; 64 MiB on top of that can't hold the 2
    // GiB that are asked for, so the call has to return without an answer.
    std::filesystem::resize_file(folder / "file.bin", 1l << 33);
    long pages = 0;
    std::ifstream("/proc/self/statm") >> pages;
    rlimit memory;
    getrlimit(RLIMIT_AS, &memory);
    const rlimit little{(rlim_t)pages * 4096 + (64 << 20), memory.rlim_max};
    setrlimit(RLIMIT_AS, &little);
    atom result = {};
    atom all = long_atom(1l << 31);
    const auto code = (long)object_method_typed(x, gensym("readbytes"), 1, &all, &result);
    // Put back before the expectations, which may need memory themselves.
    setrlimit(RLIMIT_AS, &memory);
    EXPECT_EQ(code, 0);
    EXPECT_EQ(result.type, ATYPE_NOTHING);
#endif
    object_free(x);

    // Behind the path and the access come 138 types, of which 128 are kept. Their values are
    // handed out in memory that the caller has to free.
    std::vector<atom> arguments(140, symbol_atom("TEXT"));
    arguments[0] = symbol_atom((folder / "file.bin").c_str());
    arguments[1] = symbol_atom("read");
    void* const many = object_new_typed(common_sym(nobox), gensym("obfile"), (long)arguments.size(),
                                        arguments.data());
    long count = 0;
    atom* types = nullptr;
    object_attr_getvalueof(many, gensym("typelist"), &count, &types);
    EXPECT_EQ(count, 128);
    sysmem_freeptr(types);
    object_free(many);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

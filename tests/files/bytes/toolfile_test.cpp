#include "files/bytes/toolfile.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "zub/atom.h"
#include "zub/atomarray.h"
#include "zub/attr.h"
#include "zub/commonsyms.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"
#include "zub/zubstring.h"

#include <cstring>

using ToolFile = FolderTest;

TEST_F(ToolFile, ReadsWhatItWrote) {
    std::string bytes;
    for (int i = 0; i < 2000; ++i)
        bytes += (char)(i * 7);
    write("data", std::string(5000, 'x')); // longer than what comes
    toolfile* file = toolfile_new("data", id(), 0x54455854);
    ASSERT_TRUE(file);
    EXPECT_EQ(toolfile_fwrite(file, bytes.data(), 2000), 2000);
    object_free(file);
    EXPECT_EQ(read("data"), bytes);

    file = toolfile_new("data", id(), 0);
    EXPECT_EQ(toolfile_length(file), 2000u);
    for (const bool memory : {false, true}) {
        if (memory) {
            ASSERT_TRUE(toolfile_burp(file));
        }
        std::string back(3000, 0);
        toolfile_seek(file, 1000);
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
}

class ObFile : public FolderTest {
protected:
    void* open(const char* access) {
        atom arguments[] = {symbol_atom((folder / "file.bin").c_str()), symbol_atom(access)};
        return object_new_typed(common_sym(nobox), gensym("obfile"), 2, arguments);
    }

    static std::string ask(void* x, const char* selector, std::vector<atom> arguments) {
        atom result = {};
        object_method_typed(x, gensym(selector), (long)arguments.size(), arguments.data(), &result);
        if (result.type != ATYPE_OBJ)
            return result.type ? describe({result}) : "";
        long count;
        atom* atoms;
        atomarray_getatoms((_atomarray*)result.value.as_obj, &count, &atoms);
        const std::string text = describe(count, atoms);
        object_free(result.value.as_obj);
        return text;
    }
};

TEST_F(ObFile, ReadsWhatItWrote) {
    void* x = open("readwrite");
    ASSERT_EQ(object_attr_getlong(x, gensym("isopen")), 1);
    object_attr_setsym(x, gensym("byteorder"), gensym("big"));
    object_attr_setsym(x, gensym("linebreak"), gensym("dos"));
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
        object_attr_setlong(x, gensym("eof"), 0);
        object_attr_setlong(x, gensym("position"), 0);
        EXPECT_EQ(ask(x, c.write, c.values), c.written);
        object_attr_setlong(x, gensym("position"), 0);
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
    EXPECT_EQ(at("eof"), 14);
    ask(x, "readbytes", {long_atom(5)});
    EXPECT_EQ(at("position"), 5);
    object_attr_setlong(x, gensym("eof"), 8);
    EXPECT_EQ(at("eof"), 8);
    EXPECT_EQ(read("file.bin"), "one\r\ntwo");
    EXPECT_EQ(std::filesystem::path(object_attr_getsym(x, gensym("foldername"))->name).filename(),
              folder.filename());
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
    for (int i = 0; i < 5; ++i)
        lines += ask(x, "readline", {}) + "|";
    EXPECT_EQ(lines, "sa|sb|sc|s|send|");
    EXPECT_EQ(ask(x, "readline", {}), "");
    ask(x, "close", {});
    EXPECT_EQ(ask(x, "readbytes", {long_atom(1)}), "");
    object_free(x);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// After a header of four bytes, each atom begins with a byte whose high half tells what it is. The
// low half is a small value, or the size of the number that follows. A symbol's text stands where
// its number is used first. Numbers are little-endian.
#include "files/loading/oldbinary.h"

#include "files/types/filetype.h"
#include "kernel/codecs/charset.h"
#include "kernel/object/typedmess.h"
#include "kernel/text/evaluate.h"
#include "kernel/upcalls.h"
#include "zub/commonsyms.h"
#include "zub/loader.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/stringutil.h"
#include "zub/symbol.h"
#include "zub/sysfile.h"

#include <cstring>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

// Turns files of tagged atoms into objects and atoms into files, with the state of each direction
// in s_reader and s_writer. A reader is opened by bf_openfromtoolfile, drained by bf_getatom until
// that answers nonzero, and ended by bf_closeread; bf_fastload and bf_singlefast run such a course
// on their own and evaluate the atoms. Writing goes from bf_opentowrite through bf_putatom to
// bf_closewrite, which moves a temporary file over the real one. Both directions number symbols by
// first use, so reader and writer must count alike.
static constexpr uint32_t type_binary = filetype("zubb");

// bf_closewrite leaves its result here, 0 after success.
int16_t g_zub_file_error;

// The high halves of the tag bytes. Byte 0x53 is small_long with 3 in its low half, the number 3
// itself. Byte 0x12 is sized_long with a number of two bytes after it.
enum : uint8_t {
    sized_long = 1,
    sized_float = 2,
    sized_symbol = 3,
    small_long = 5,
    small_symbol = 7,
    small_dollsym = 9,
    semicolon = 10,
    comma = 11,
    dollar = 12,
    sized_dollsym = 13,
};

// --- Reading

namespace {
// The index in `symbols` is the number that the file uses for a symbol. A null file means that
// nothing is being read.
struct Reader {
    toolfile* file = nullptr;
    std::vector<symbol*> symbols;
};

// `temporary` is the name written under and `name` the one it gets in the end, both in the folder
// `path`.
struct Writer {
    toolfile* file = nullptr;
    std::unordered_map<symbol*, uint32_t> symbols;
    std::string temporary, name;
    short path = 0;
};
} // namespace

static Reader s_reader;
static Writer s_writer;
static long s_serial = 60; // of the last temporary file

// The lowest byte comes first: 0x2C and 0x01 give 0x2C + 0x100 = 300. The end of the file isn't
// noticed here; bf_getatom finds it at the next tag.
static uint32_t read_word(toolfile* file, int size) {
    uint32_t value = 0;
    for (int i = 0; i < size; ++i)
        value |= (uint32_t)(toolfile_getc(file) & 255) << 8 * i;
    return value;
}

// One byte is read without sign and gives 0 to 255; two and four bytes carry a sign. bf_putint32
// chooses its sizes to match, so 200 fits one byte while -1 takes two.
long bf_getlong(long size) {
    switch (size) {
    case 1:
        return read_word(s_reader.file, 1);
    case 2:
        return (int16_t)read_word(s_reader.file, 2);
    case 4:
        return (int32_t)read_word(s_reader.file, 4);
    }
    error("bf_getlong: data size error %d", (int)size);
    return 0;
}

symbol* bf_getsym() {
    std::string text;
    // Stops at the zero byte or at the end of the file. Characters beyond 4095 are dropped but
    // still read, or the next tag would be taken from the middle of the text.
    for (long c; (c = toolfile_getc(s_reader.file)) > 0;)
        if (text.size() < 4095)
            text += (char)c;
    return gensym(text.c_str());
}

// A number equal to the count of known symbols announces a new one, whose text follows. With five
// known, 5 reads a text and 3 gives the fourth symbol.
static symbol* symbol_at(long index) {
    auto& known = s_reader.symbols;
    if (index == (long)known.size()) {
        known.push_back(bf_getsym());
        return known.back();
    }
    if (index < 0 || index > (long)known.size())
        index = 0; // a damaged file
    // The table can be empty here only for a number other than 0, since 0 would have been read as
    // a new symbol above.
    return known.empty() ? common_sym(empty) : known[(size_t)index];
}

// Gives 0 with an atom, or KERR_GENERIC at the end, without an open file and at an unknown tag.
// The atom is cleared first, so it holds nothing stale after a failure.
long bf_getatom(atom* out) {
    *out = {};
    const long tag = s_reader.file ? toolfile_getc(s_reader.file) : -1;
    if (tag < 0)
        return KERR_GENERIC;
    const long low = tag & 15;
    auto set = [&](int type, long value) { *out = {(int16_t)type, {.as_long = value}}; };
    auto set_symbol = [&](int type, long index) {
        *out = {(int16_t)type, {.as_sym = symbol_at(index)}};
    };
    switch (tag >> 4) {
    case sized_long:
        set(ATYPE_LONG, bf_getlong(low));
        break;
    case sized_float: {
        if (low != 4)
            error("unknown floating-point size");
        const uint32_t bits = read_word(s_reader.file, 4);
        float value;
        // Copies the bits as they are; a cast would convert the integer's value instead.
        memcpy(&value, &bits, sizeof value);
        *out = {ATYPE_FLOAT, {.as_float = value}};
        break;
    }
    case sized_symbol:
        set_symbol(ATYPE_SYM, bf_getlong(low));
        break;
    case small_long:
        set(ATYPE_LONG, low);
        break;
    case small_symbol:
        set_symbol(ATYPE_SYM, low);
        break;
    case small_dollsym:
        set_symbol(ATYPE_DOLLSYM, low);
        break;
    case sized_dollsym:
        set_symbol(ATYPE_DOLLSYM, bf_getlong(low));
        break;
    case semicolon:
        set(ATYPE_SEMI, 0);
        break;
    case comma:
        set(ATYPE_COMMA, 0);
        break;
    case dollar:
        set(ATYPE_DOLLAR, low);
        break;
    default:
        // Reading can't go on after an unknown tag, because nothing tells how many bytes belong to
        // it.
        error("bad file byte %d", (int)tag);
        return KERR_GENERIC;
    }
    return 0;
}

// The two headers that can be read; 3 marks a protected file.
static bool read_header(toolfile* file, uint32_t* header) {
    *header = read_word(file, 4);
    return !toolfile_check(file, *header);
}

// On success the reader holds the file and bf_closeread frees it. On failure, result 1, the file
// still belongs to the caller.
long bf_openfromtoolfile(toolfile* file, long) {
    uint32_t header;
    if (!read_header(file, &header))
        return 1;
    s_reader = {file, {}};
    g_zub_no_unlock = header == 3;
    return 0;
}

void bf_closeread() {
    // The pointer is cleared as it is taken, so a second call frees nothing.
    if (toolfile* const file = std::exchange(s_reader.file, nullptr))
        freeobject(file);
    s_reader.symbols.clear();
}

// Gives the open file, which the caller must free, or null after a message. The form is told by
// the fourth byte: the header that bf_opentowrite writes is 2, 0, 0, 0 and counts as new.
toolfile* bf_chktype(const char* name, short path, long* newform) {
    toolfile* const file = toolfile_new(name, path, 0);
    if (!file) {
        error("%s: error %d opening file", name, g_zub_file_error);
        return nullptr;
    }
    char bytes[4];
    if (toolfile_fread(file, bytes, 4) != 4) {
        error("%s: error %d reading file", name, g_zub_file_error);
        freeobject(file);
        return nullptr;
    }
    *newform = bytes[3] != 1;
    // Back to the start, so that the caller can read the header itself.
    toolfile_seek(file, 0);
    return file;
}

long bf_newformat(const char* name, short path, long* newform) {
    sysfile* file = nullptr;
    if (const long code = path_opensysfile(name, path, &file, SYSFILE_READ)) {
        error("%s: error %d opening file", name, (int)code);
        return 1;
    }
    // Zeroed because a file may have fewer than four bytes; its missing fourth byte then counts as
    // new form.
    char bytes[4] = {};
    uint64_t count = 4;
    sysfile_read(file, &count, bytes);
    sysfile_close(file);
    *newform = bytes[3] != 1;
    return 0;
}

// All atoms of the file that is being read, which is closed.
static std::vector<atom> read_atoms(bool convert) {
    std::vector<atom> atoms;
    for (atom next; !bf_getatom(&next);) {
        // When there is no converted symbol, the atom keeps the one it had.
        if (convert && next.type == ATYPE_SYM)
            if (symbol* const name = charset_macromantoutf8_sym(next.value.as_sym))
                next.value.as_sym = name;
        atoms.push_back(next);
    }
    return atoms;
}

// Null unless the last message made an object: other messages answer with anything.
static void* evaluate(const std::vector<atom>& atoms, long argc, const atom* argv) {
    void* const made = aeval((long)atoms.size(), atoms.data(), argc, argv, nullptr);
    return made == g_zub_newest ? made : nullptr;
}

// Reads the file into memory, collects its atoms, and lets go of file and reader before anything
// is evaluated. Objects made by the atoms can then load such files themselves, although there is
// just one reader.
void* bf_fastload(const char* name, short path, long binary, long argc, const atom* argv) {
    toolfile* const file = toolfile_new(name, path, 0);
    if (!file) {
        error("%s: can't open, error %d", name, g_zub_file_error);
        return nullptr;
    }
    const bool whole = toolfile_burp(file);
    uint32_t header = 0;
    const bool readable = whole && read_header(file, &header);
    std::vector<atom> atoms;
    if (readable) {
        // Another header leaves the flag as the caller set it.
        if (header == 3)
            g_zub_no_unlock = 1;
        s_reader = {file, {}};
        atoms = read_atoms(true);
        // Reset by hand instead of through bf_closeread, which would free the file before
        // toolfile_freedata has had it.
        s_reader = {};
    }
    if (whole)
        toolfile_freedata(file);
    freeobject(file);
    if (!readable) {
        if (whole)
            error("%s: can't open, bad header.", name);
        else
            error("%s: can't read, out of memory", name);
        return nullptr;
    }
    sysmem_handle numbers = nullptr;
    long count = 0;
    // A result of 0 means that the atoms are a table of numbers. They go to tabfromhandle rather
    // than being evaluated, and the handle is freed here.
    if (!atombuf_gethandle((long)atoms.size(), atoms.data(), &numbers, &count, gensym("table"))) {
        void* const table = g_upcalls.tabfromhandle(numbers, count);
        sysmem_freehandle(numbers);
        return table;
    }
    return evaluate(atoms, argc, argv);
}

// The same for bytes in memory, with symbols left unconverted. Null for a negative length, a
// refused header, or atoms that make no object.
void* bf_singlefast(sysmem_handle bytes, long length, long argc, const atom* argv) {
    toolfile* const file = length >= 0 ? toolfile_fromhandle(bytes, (uint64_t)length) : nullptr;
    if (!file)
        return nullptr;
    if (bf_openfromtoolfile(file, 1)) {
        freeobject(file);
        return nullptr;
    }
    // Must follow bf_openfromtoolfile, which sets the flag from the header. It stays on while the
    // atoms are evaluated, whatever the header was.
    g_zub_no_unlock = 1;
    const std::vector<atom> atoms = read_atoms(false);
    bf_closeread();
    void* const made = evaluate(atoms, argc, argv);
    g_zub_no_unlock = 0;
    return made;
}

// --- Writing

// Beside the file that it will replace, under a name that nobody uses.
static std::string free_name(const std::string& name, short path) {
    std::string candidate;
    do {
        const std::string serial = std::to_string(++s_serial);
        // The whole must stay under 32 characters. With serial 61, a name of 29 gives 31 and is
        // kept; one of 30 gives 32, so "binary61" is tried.
        candidate = name.size() + serial.size() < 32 ? name + serial : "binary" + serial;
    } while (path_exists(path, candidate.c_str()));
    return candidate;
}

long bf_opentowrite(const char* name, short path, long binary) {
    char leaf[PATH_NAME_SIZE];
    t_pathid folder = path;
    // A name with folders in it is split into leaf and folder. If it has none, or can't be
    // resolved, it is taken as a leaf in `path`, or in the default folder when that is 0.
    if (!path_namehasseparators(name, nullptr) || path_frompotentialpathname(name, &folder, leaf)) {
        strncpy_zero(leaf, name, sizeof leaf);
        folder = path ? path : path_getdefault();
    }
    s_writer = {nullptr, {}, free_name(leaf, folder), leaf, folder};
    path_setexistingfile(leaf, folder);
    s_writer.file = toolfile_new(s_writer.temporary.c_str(), folder, type_binary);
    // Undone before the test for failure, so that it lasts for this one file in either case.
    path_setexistingfile(nullptr, 0);
    if (!s_writer.file) {
        error("%s: error %d creating file", name, g_zub_file_error);
        return 1;
    }
    if (!binary)
        bug("bf_opentowrite"); // text has a way of its own
    // Three bytes of the literal and the zero that ends it make the four of the header.
    toolfile_fwrite(s_writer.file, "\2\0\0", 4);
    return 0;
}

static void write_word(uint32_t value, int size) {
    for (int i = 0; i < size; ++i)
        toolfile_putc(s_writer.file, value >> 8 * i & 255);
}

// With small_long, 5 becomes the one byte 0x55. With sized_long, 200 takes one more byte after the
// tag, 300 and -1 take two, and 40000 takes four, since it doesn't survive the cast to int16_t.
void bf_putint32(long sized, long small, int32_t value) {
    const bool tiny = value >= 0 && value < 16;
    const int size = value >= 0 && value < 256 ? 1 : value == (int16_t)value ? 2 : 4;
    toolfile_putc(s_writer.file, tiny ? small << 4 | value : sized << 4 | size);
    if (!tiny)
        write_word((uint32_t)value, size);
}

// The size is taken before the symbol goes in, so the first gets 0, the next 1. This is the count
// that symbol_at compares with.
static void put_symbol(long sized, long small, symbol* name) {
    const auto [entry, added] =
        s_writer.symbols.try_emplace(name, (uint32_t)s_writer.symbols.size());
    bf_putint32(sized, small, (int32_t)entry->second);
    // The ending zero is written too; bf_getsym stops at it.
    if (added)
        toolfile_fwrite(s_writer.file, name->name, (long)strlen(name->name) + 1);
}

void bf_putatom(const atom* value) {
    if (!s_writer.file)
        return;
    switch (value->type) {
    case ATYPE_LONG:
        if (value->value.as_long > INT32_MAX)
            warn("bf_putatom: atom contains value too big for binbuf!");
        return bf_putint32(sized_long, small_long, (int32_t)value->value.as_long);
    case ATYPE_FLOAT: {
        // The file holds floats of 32 bits, so finer digits are lost.
        const auto narrow = (float)value->value.as_float;
        uint32_t bits;
        memcpy(&bits, &narrow, sizeof bits);
        toolfile_putc(s_writer.file, sized_float << 4 | 4);
        return write_word(bits, 4);
    }
    case ATYPE_SYM:
        return put_symbol(sized_symbol, small_symbol, value->value.as_sym);
    case ATYPE_DOLLSYM:
        return put_symbol(sized_dollsym, small_dollsym, value->value.as_sym);
    case ATYPE_SEMI:
        toolfile_putc(s_writer.file, semicolon << 4);
        return;
    case ATYPE_COMMA:
        toolfile_putc(s_writer.file, comma << 4);
        return;
    case ATYPE_DOLLAR:
        toolfile_putc(s_writer.file, dollar << 4 | (value->value.as_long & 15));
        return;
    }
    bug("bf_putatom");
}

// Taking the file out makes a second call, or one after a failed opening, answer KERR_GENERIC and
// touch nothing.
long bf_closewrite() {
    toolfile* const file = std::exchange(s_writer.file, nullptr);
    if (!file)
        return KERR_GENERIC;
    // Flushed before the error is asked for, so that a failure with the last bytes counts. An
    // incomplete file must not replace the old one.
    toolfile_flush(file);
    const long incomplete = toolfile_error(file);
    freeobject(file);
    const char* const temporary = s_writer.temporary.c_str();
    const long code = incomplete ? incomplete
                                 : path_overwritefile(temporary, s_writer.path,
                                                      s_writer.name.c_str(), type_binary);
    // When the old file can't be replaced, the new one stays beside it: it may be all there is.
    if (!code || incomplete)
        path_deletefile(temporary, s_writer.path);
    g_zub_file_error = (int16_t)code;
    s_writer.symbols.clear();
    return code;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

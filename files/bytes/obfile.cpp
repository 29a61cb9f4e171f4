// obfile: a file whose bytes, numbers and lines scripts read and write.
#include "files/bytes/toolfile.h"
#include "files/types/filetype.h"
#include "kernel/numbers.h"
#include "kernel/object/messagerow.h"
#include "zub/atom.h"
#include "zub/atomarray.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/stringutil.h"
#include "zub/symbol.h"
#include "zub/sysfile.h"
#include "zub/zubstring.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <string>
#include <unistd.h>
#include <utility>
#include <vector>

namespace {
// The capacity of typelist, shared by the loop in obfile_new and the array attribute in
// obfile_init.
constexpr long most_types = 128;
// What a missing or empty type name stands for, see type_of.
constexpr uint32_t type_text = filetype("TEXT");

// obfile_init publishes most of these fields by offset together with a type name, so a field's C
// type has to go on matching the type it is registered with.
struct obfile {
    object ob;
    // Rewritten by a successful open: it then holds the name as the file was found or created,
    // which may differ from what was asked for.
    symbol* filename;
    // 1 only between a successful obfile_open and the next obfile_close; scripts can read it, but
    // not set it.
    long isopen;
    symbol* access;
    symbol* byteorder;
    symbol* linebreak;
    symbol* filetype;
    // How many entries of typelist count, from 0 to most_types.
    int64_t typecount;
    symbol* typelist[most_types];
    t_pathid folder; // 0 until a file was found
    // Owned by this object and null while nothing is open; the methods that touch the file test it
    // first.
    sysfile* file;
};
} // namespace

// Set at the end of obfile_init, which therefore has to run before the first obfile_new.
static zubclass* s_obfile_class;

// Packs the first four characters into one number, the first in the highest byte. Shorter names
// are filled up with spaces, so "abc" gives 0x61626320, and anything after the fourth character is
// ignored.
static uint32_t type_of(const symbol* name) {
    if (!name || !*name->name)
        return type_text;
    uint32_t type = 0;
    const char* text = name->name;
    // The pointer stays on the terminator once it gets there, so a short name is never read past
    // its end.
    for (int i = 0; i < 4; ++i)
        type = type << 8 | (uint8_t)(*text ? *text++ : ' ');
    return type;
}

// Can be called at any time: the pointer is cleared before the file is closed, so a second call
// finds null and closes nothing twice.
static long obfile_close(obfile* x) {
    if (sysfile* const file = std::exchange(x->file, nullptr))
        sysfile_close(file);
    x->isopen = 0;
    return 0;
}

// In that folder, unless the name leads to another one that is there.
static long create_file(obfile* x, char* name, t_pathid* folder, uint32_t type) {
    char* const slash = strrchr(name, '/');
    char* const colon = strrchr(name, ':');
    char* const backslash = strrchr(name, '\\');
    // The separator furthest to the right splits the name. Without one, all three are null and the
    // name is used in the given folder as it is.
    if (char* const last = std::max({slash, colon, backslash})) {
        char parent[PATH_NAME_SIZE], leaf[PATH_NAME_SIZE];
        // The leaf gets a buffer of its own, because name is overwritten with it below and the two
        // would overlap.
        strncpy_zero(leaf, last + 1, sizeof leaf);
        // The limit counts the terminator. In "sub/a.txt" the slash is at 3, so the limit is 5 and
        // parent becomes "sub/".
        strncpy_zero(parent, name, std::min<size_t>(sizeof parent, last - name + 2));
        t_pathid found;
        char rest[PATH_NAME_SIZE];
        // The folder changes only if the whole parent could be resolved, with nothing left in
        // rest. Otherwise the file is created in the folder that the caller passed.
        if (!path_frompathname(parent, &found, rest) && !*rest)
            *folder = found;
        // The caller's name shrinks to the leaf, and obfile_open later stores that as the
        // filename.
        strncpy_zero(name, leaf, PATH_NAME_SIZE);
    }
    return path_createsysfile(name, *folder, type, &x->file);
}

// With just these letters: whoever writes "verse" must not hit "Verse".
static bool is_in(t_pathid folder, const char* name) {
    char path[PATH_NAME_SIZE];
    // A folder of 0, as before the first file was found, fails here without a look at the disk.
    // F_OK asks only whether the file exists, not whether it may be read or written.
    return folder < 0 && !path_toabsolutesystempath(folder, name, path) && !access(path, F_OK);
}

// Opens what the attributes describe at this moment. It closes the old file, decides on a folder,
// searches if there is none, and creates the file if it is missing and the access isn't "read".
// The fields that describe the file are updated only at the end, so a failure leaves them as they
// were.
static long obfile_open(obfile* x) {
    uint32_t type = type_of(x->filetype);
    // Converted anew at each open, since scripts may have changed typelist in the meantime.
    std::vector<uint32_t> types;
    for (int64_t i = 0; i < x->typecount; ++i)
        types.push_back(type_of(x->typelist[i]));
    // Comes before the first return, so that an open that fails or has no name still leaves the
    // object closed.
    obfile_close(x);
    if (!x->filename || !*x->filename->name)
        return 0;
    char name[PATH_NAME_SIZE];
    // A copy, because the search and create_file write into the name, while a symbol's text is
    // shared by all who hold the symbol.
    strncpy_zero(name, x->filename->name, sizeof name);
    // Symbols are unique, so comparing pointers compares the words.
    const bool reads = x->access == gensym("read");
    // Since the last file was opened, the name may have become that of another one.
    const bool isthere = is_in(x->folder, name);
    // The last folder is kept if the file is there or if the name is a plain one. A name with
    // separators that isn't there gives 0, and so does a plain name before the first file was
    // found; both lead to a search.
    const t_pathid known =
        isthere || !path_namehasseparators(name, nullptr) ? x->folder : (t_pathid)0;
    t_pathid folder = known;
    // Sends a plain name that is new in the known folder straight to creation. After "a.txt" was
    // opened, "b.txt" with access "write" is thus made next to it. With "read" the code stays
    // clear, and path_opensysfile gets to report the missing file.
    long code = known && !isthere && !reads ? KERR_GENERIC : KERR_NONE;
    // The search may change name, folder and type, all of which are stored once the file is open.
    if (!known)
        code = locatefile_extended(name, &folder, &type, types.data(), (short)types.size());
    // Reading never creates a file.
    if (code && reads)
        return code;
    if (code) {
        // After a search without result folder can't be relied on, so the default folder takes
        // over.
        folder = known ? known : path_getdefault();
        code = create_file(x, name, &folder, type);
    } else {
        // An access that is neither "read" nor "write" opens the file for both.
        code = path_opensysfile(name, folder, &x->file,
                                reads                          ? SYSFILE_READ
                                : x->access == gensym("write") ? SYSFILE_WRITE
                                                               : SYSFILE_READWRITE);
    }
    if (code || !x->file)
        return code ? code : (long)KERR_GENERIC;
    x->isopen = 1;
    // The type that was found replaces the one asked for, and the next open starts from it.
    x->filetype = gensym(OSTypeString(type));
    x->filename = gensym(name);
    // Kept when the file is closed, so that a later open with a plain name stays in this folder.
    x->folder = folder;
    return 0;
}

// --- Reading and writing

static long count_of(long argc, const atom* argv, long otherwise) {
    // Negative counts become 0, so the callers' casts to unsigned can't turn them into huge ones.
    // The upper bound keeps the product with an item's size small: INT32_MAX doubles are
    // 17179869176 bytes, which fits in 64 bits.
    return argc > 0 ? (long)std::clamp<int64_t>(atom_getlong(argv), 0, INT32_MAX) : otherwise;
}

// At most so many bytes; no more room is taken than the file can fill.
static std::string read_bytes(obfile* x, uint64_t count) {
    uint64_t size = 0, position = 0;
    if (!x->file || sysfile_geteof(x->file, &size) || sysfile_getpos(x->file, &position))
        return {};
    // With 100 bytes wanted, a size of 40 and the position at 30, this makes room for 10. A
    // position past the end gives 0, where a plain subtraction would wrap around.
    std::string bytes(std::min(count, size > position ? size - position : 0), 0);
    count = bytes.size();
    if (count)
        sysfile_read(x->file, &count, bytes.data());
    // count now says how many bytes really came, and the rest of the string is cut off.
    bytes.resize(count);
    return bytes;
}

// Answers how many bytes were written. A failed write that still reports some bytes counts as a
// partial one, so callers see that number and not 0.
static uint64_t write_bytes(obfile* x, const std::string& bytes) {
    uint64_t count = bytes.size();
    if (!x->file || !count || (sysfile_write(x->file, &count, bytes.data()) && !count))
        return 0;
    return count;
}

// Without atoms the result stays as the caller passed it, which is how scripts get no list at the
// end of the file.
static void answer_list(atom* result, std::vector<atom>& atoms) {
    if (atoms.empty())
        return;
    if (_atomarray* const list = atomarray_new((long)atoms.size(), atoms.data()))
        atom_setobj(result, list);
}

// Appends the bytes of one value. The host is taken to store the lowest byte first, so only "big"
// asks for a swap: the int16_t 258 is stored as 2, 1 and goes out as 1, 2.
template <class T> static void put(std::string& bytes, T value, bool swap) {
    char each[sizeof value];
    memcpy(each, &value, sizeof value);
    if (swap)
        std::reverse(each, each + sizeof value);
    bytes.append(each, sizeof value);
}

// The reverse of put. The caller has to make sure that sizeof(T) bytes are there; they needn't be
// aligned, since they are copied.
template <class T> static T take(const char* bytes, bool swap) {
    char each[sizeof(T)];
    memcpy(each, bytes, sizeof each);
    if (swap)
        std::reverse(each, each + sizeof each);
    T value;
    memcpy(&value, each, sizeof value);
    return value;
}

// Gathers all arguments into one string and writes that at once. Values are cast to T, so as
// uint8_t a 300 is written as 44.
template <class T>
static long write_numbers(obfile* x, symbol*, long argc, atom* argv, atom* result) {
    const bool swap = x->byteorder == gensym("big");
    std::string bytes;
    for (long i = 0; i < argc; ++i)
        if constexpr (std::is_floating_point_v<T>)
            put(bytes, (T)atom_getfloat(argv + i), swap);
        else
            put(bytes, (T)atom_getlong(argv + i), swap);
    // Counts whole values only: 10 bytes written as int32_t answer 2.
    atom_setlong(result, (long)(write_bytes(x, bytes) / sizeof(T)));
    return 0;
}

// Asks for count items, turns the bytes into atoms and answers them as a list, floats for floating
// point types and longs for the others.
template <class T>
static long read_numbers(obfile* x, symbol*, long argc, atom* argv, atom* result) {
    const bool swap = x->byteorder == gensym("big");
    const std::string bytes = read_bytes(x, (uint64_t)count_of(argc, argv, 0) * sizeof(T));
    std::vector<atom> atoms;
    // An incomplete value at the end is dropped: 7 bytes give three int16_t. The file's position
    // has moved past all 7 all the same.
    for (size_t i = 0; i + sizeof(T) <= bytes.size(); i += sizeof(T)) {
        const T value = take<T>(bytes.data() + i, swap);
        if constexpr (std::is_floating_point_v<T>)
            atoms.push_back({ATYPE_FLOAT, {.as_float = value}});
        else
            atoms.push_back({ATYPE_LONG, {.as_long = value}});
    }
    answer_list(result, atoms);
    return 0;
}

// Takes one byte from each argument, the first of its name. An empty symbol adds a zero byte, so
// the number of bytes equals the number of arguments.
static long obfile_writechars(obfile* x, symbol*, long argc, atom* argv, atom* result) {
    std::string bytes;
    for (long i = 0; i < argc; ++i)
        bytes += *atom_getsym(argv + i)->name;
    atom_setlong(result, (long)write_bytes(x, bytes));
    return 0;
}

// Makes one symbol per byte, so a character of several bytes in UTF-8 comes out as several
// symbols, and a zero byte as the empty one.
static long obfile_readchars(obfile* x, symbol*, long argc, atom* argv, atom* result) {
    std::vector<atom> atoms;
    for (const char c : read_bytes(x, (uint64_t)count_of(argc, argv, 0))) {
        const char text[] = {c, 0};
        atoms.push_back({ATYPE_SYM, {.as_sym = gensym(text)}});
    }
    answer_list(result, atoms);
    return 0;
}

// Writes the first argument's text alone, without terminator or line break. Other arguments are
// ignored.
static long obfile_writestring(obfile* x, symbol*, long argc, atom* argv, atom* result) {
    atom_setlong(result, argc > 0 ? (long)write_bytes(x, atom_getsym(argv)->name) : 0);
    return 0;
}

static long obfile_readstring(obfile* x, symbol*, long argc, atom* argv, atom* result) {
    const std::string bytes = read_bytes(x, (uint64_t)count_of(argc, argv, 0));
    // The symbol ends at the first zero byte, though the position has moved past all bytes read.
    // At the end of the file the result isn't touched.
    if (!bytes.empty())
        atom_setsym(result, gensym(bytes.c_str()));
    return 0;
}

// More than there is memory for: nothing is read.
template <long (*read)(obfile*, symbol*, long, atom*, atom*)>
static long careful(obfile* x, symbol* selector, long argc, atom* argv, atom* result) {
    // The list of atoms needs far more room than the bytes it is made from and can fail, too. The
    // wrapped methods set their result last, so after a failure it is still as it came.
    try {
        return read(x, selector, argc, argv, result);
    } catch (const std::bad_alloc&) {
        return 0;
    }
}

// Text and line break go out in one write. "native" and "unix" both end the line with a line feed,
// and a call without arguments writes just the break.
static long obfile_writeline(obfile* x, symbol*, long argc, atom* argv, atom* result) {
    const std::string text = argc > 0 ? atom_getsym(argv)->name : "";
    const uint64_t written = write_bytes(x, text + (x->linebreak == gensym("dos")   ? "\r\n"
                                                    : x->linebreak == gensym("mac") ? "\r"
                                                                                    : "\n"));
    // The break isn't counted: "abc" with "dos" writes 5 bytes and answers 3.
    atom_setlong(result, (long)std::min<uint64_t>(written, text.size()));
    return 0;
}

// Reads a block, looks for the first break in it and then moves the file back to where the next
// line starts. Each kind of break is recognized, whatever the linebreak attribute says.
static long obfile_readline(obfile* x, symbol*, long argc, atom* argv, atom* result) {
    const auto wanted = (uint64_t)count_of(argc, argv, 512);
    uint64_t start = 0;
    if (!x->file || !wanted || sysfile_getpos(x->file, &start))
        return 0;
    std::string line = read_bytes(x, wanted + 1); // one more: a break may be two bytes
    if (line.empty())
        return 0;
    const size_t end = line.find_first_of("\r\n");
    uint64_t next = std::min<uint64_t>(line.size(), wanted);
    // With 5 wanted and "abc\r\ndef" in the file, 6 bytes are read and end is 3. Both bytes of the
    // break are skipped, so next is 5 and the line "abc"; after a single "\n" next would be 4.
    // Without a break among the wanted bytes, the line is cut there and the remainder is left for
    // the next call.
    if (end < wanted) {
        next = end + (line.compare(end, 2, "\r\n") ? 1 : 2);
        line.resize(end);
    } else {
        line.resize(next);
    }
    // Needed because read_bytes has usually gone beyond the line.
    sysfile_setpos(x->file, SYSFILE_FROMSTART, (int64_t)(start + next));
    // An empty line answers the empty symbol, while at the end of the file the result is left
    // alone. That is how the two can be told apart.
    atom_setsym(result, gensym(line.c_str()));
    return 0;
}

static long obfile_readtext(obfile* x, symbol*, long argc, atom* argv, atom* result) {
    sysmem_handle const text = x->file ? sysmem_newhandle(0) : nullptr;
    if (!text)
        return KERR_GENERIC;
    // The argument replaces the default conversion, but TEXT_ZERO is added in any case: string_new
    // gets no length and needs the terminator.
    const long flags = argc > 0 ? (long)atom_getlong(argv) : (long)TEXT_LF;
    long code = sysfile_readtextfile(x->file, text, 0, flags | TEXT_ZERO);
    _string* const made = code ? nullptr : string_new(*text);
    sysmem_freehandle(text);
    if (made)
        atom_setobj(result, made);
    return made ? 0 : KERR_GENERIC;
}

// --- Attributes

static long answer_value(long* argc, atom** argv, const atom& value) {
    // A caller that brings no room gets a new atom, which is then the caller's to free. If there
    // is no memory for it, the count becomes 0.
    if (!*argc || !*argv)
        *argv = (atom*)sysmem_newptr(sizeof(atom));
    *argc = *argv != nullptr;
    if (*argv)
        **argv = value;
    return *argv ? KERR_NONE : KERR_OUT_OF_MEMORY;
}

// Answers 0 while no file is open, as get_eof does.
static long get_position(obfile* x, void*, long* argc, atom** argv) {
    uint64_t position = 0;
    if (x->file)
        sysfile_getpos(x->file, &position);
    return answer_value(argc, argv, {ATYPE_LONG, {.as_long = (int64_t)position}});
}

// Counts from the start of the file. Without a file the value is dropped and no error reported.
static long set_position(obfile* x, void*, long argc, atom* argv) {
    if (x->file && argc > 0)
        sysfile_setpos(x->file, SYSFILE_FROMSTART, atom_getlong(argv));
    return KERR_NONE;
}

static long get_eof(obfile* x, void*, long* argc, atom** argv) {
    uint64_t size = 0;
    if (x->file)
        sysfile_geteof(x->file, &size);
    return answer_value(argc, argv, {ATYPE_LONG, {.as_long = (int64_t)size}});
}

// Negative sizes are ignored, since as unsigned numbers they would be enormous.
static long set_eof(obfile* x, void*, long argc, atom* argv) {
    if (x->file && argc > 0 && atom_getlong(argv) >= 0)
        sysfile_seteof(x->file, (uint64_t)atom_getlong(argv));
    return KERR_NONE;
}

static long get_foldername(obfile* x, void*, long* argc, atom** argv) {
    // Starts out empty, so that gensym gets a terminated text even if nothing is written to it.
    char name[PATH_NAME_SIZE] = "";
    path_topotentialname(x->folder, "", name, 0);
    return answer_value(argc, argv, {ATYPE_SYM, {.as_sym = gensym(name)}});
}

// One of two values, or else the first.
template <symbol* obfile::*member>
static long set_choice(obfile* x, long argc, atom* argv, std::initializer_list<const char*> all) {
    symbol* const given = argc > 0 ? atom_getsym(argv) : common_sym(empty);
    // The first word is the default and stays unless one matches exactly: a byteorder of "middle"
    // becomes "native".
    x->*member = gensym(*all.begin());
    for (const char* each : all)
        if (given == gensym(each))
            x->*member = given;
    return KERR_NONE;
}

// Only stores the word. A file that is open keeps its mode until the next open.
static long set_access(obfile* x, void*, long argc, atom* argv) {
    return set_choice<&obfile::access>(x, argc, argv, {"read", "write", "readwrite"});
}

// Looked up at each call that reads or writes numbers, so it can be changed in the middle of a
// file.
static long set_byteorder(obfile* x, void*, long argc, atom* argv) {
    return set_choice<&obfile::byteorder>(x, argc, argv, {"native", "big", "little"});
}

static long set_linebreak(obfile* x, void*, long argc, atom* argv) {
    return set_choice<&obfile::linebreak>(x, argc, argv, {"native", "dos", "mac", "unix"});
}

// ---

static void* obfile_new(symbol*, long argc, atom* argv) {
    // typecount, folder and file aren't set here, so this relies on object_alloc handing out
    // zeroed memory.
    auto* const x = (obfile*)object_alloc(s_obfile_class);
    if (!x)
        return nullptr;
    x->filename = argc > 0 ? atom_getsym(argv) : common_sym(empty);
    x->access = argc > 1 ? atom_getsym(argv + 1) : gensym("read");
    x->byteorder = x->linebreak = gensym("native");
    x->filetype = argc > 2 ? atom_getsym(argv + 2) : common_sym(empty);
    // Starts at the third argument again, so the file type is also the first entry of the list.
    // Arguments beyond most_types are ignored.
    for (long i = 2; i < argc && x->typecount < most_types; ++i)
        x->typelist[x->typecount++] = atom_getsym(argv + i);
    // The result is dropped on purpose: the object exists even if the file couldn't be opened, and
    // isopen tells.
    obfile_open(x);
    return x;
}

// Ignores its arguments; what to open comes from the attributes alone.
static long obfile_doopen(obfile* x, symbol*, long, atom*, atom*) {
    return obfile_open(x);
}

static long obfile_doclose(obfile* x, symbol*, long, atom*, atom*) {
    return obfile_close(x);
}

static void obfile_free(obfile* x) {
    obfile_close(x);
}

void obfile_init() {
    zubclass* const c = class_new("obfile", (method)obfile_new, (method)obfile_free, sizeof(obfile),
                                  nullptr, ATYPE_GIMME, 0);
    symbol* const sym = gensym("symbol");
    symbol* const number = gensym("long");
    // Rows without get or set go straight to the field at their offset. Rows with an offset of 0
    // have no field to offer, so their functions, or ATTR_FLAG_NOSET, must cover both directions.
    const struct {
        const char* name;
        symbol* type;
        long flags;
        method get, set;
        long offset;
    } attributes[] = {
        {"filename", sym, 0, nullptr, nullptr, offsetof(obfile, filename)},
        {"foldername", sym, ATTR_FLAG_NOSET, (method)get_foldername, nullptr, 0},
        {"position", number, 0, (method)get_position, (method)set_position, 0},
        {"eof", number, 0, (method)get_eof, (method)set_eof, 0},
        {"isopen", number, ATTR_FLAG_NOSET, nullptr, nullptr, offsetof(obfile, isopen)},
        {"access", sym, 0, nullptr, (method)set_access, offsetof(obfile, access)},
        {"byteorder", sym, 0, nullptr, (method)set_byteorder, offsetof(obfile, byteorder)},
        {"linebreak", sym, 0, nullptr, (method)set_linebreak, offsetof(obfile, linebreak)},
        {"filetype", sym, 0, nullptr, nullptr, offsetof(obfile, filetype)},
    };
    for (const auto& each : attributes)
        class_addattr(
            c, attr_offset_new(each.name, each.type, each.flags, each.get, each.set, each.offset));
    class_addattr(c,
                  attr_offset_array_new("typelist", sym, most_types, 0, nullptr, nullptr,
                                        offsetof(obfile, typecount), offsetof(obfile, typelist)));
    // The reading methods whose size a script chooses go through careful; a new one of that kind
    // should, too.
    const messagerow methods[] = {
        {"open", (method)obfile_doopen, ATYPE_GIMMEBACK},
        {"close", (method)obfile_doclose, ATYPE_GIMMEBACK},
        {"writebytes", (method)write_numbers<uint8_t>, ATYPE_GIMMEBACK},
        {"readbytes", (method)careful<read_numbers<uint8_t>>, ATYPE_GIMMEBACK},
        {"writechars", (method)obfile_writechars, ATYPE_GIMMEBACK},
        {"readchars", (method)careful<obfile_readchars>, ATYPE_GIMMEBACK},
        {"writestring", (method)obfile_writestring, ATYPE_GIMMEBACK},
        {"readstring", (method)careful<obfile_readstring>, ATYPE_GIMMEBACK},
        {"writeint16", (method)write_numbers<int16_t>, ATYPE_GIMMEBACK},
        {"readint16", (method)careful<read_numbers<int16_t>>, ATYPE_GIMMEBACK},
        {"writeint32", (method)write_numbers<int32_t>, ATYPE_GIMMEBACK},
        {"readint32", (method)careful<read_numbers<int32_t>>, ATYPE_GIMMEBACK},
        {"writefloat32", (method)write_numbers<float>, ATYPE_GIMMEBACK},
        {"readfloat32", (method)careful<read_numbers<float>>, ATYPE_GIMMEBACK},
        {"writefloat64", (method)write_numbers<double>, ATYPE_GIMMEBACK},
        {"readfloat64", (method)careful<read_numbers<double>>, ATYPE_GIMMEBACK},
        {"writeline", (method)obfile_writeline, ATYPE_GIMMEBACK},
        {"readline", (method)careful<obfile_readline>, ATYPE_GIMMEBACK},
        {"readtext", (method)obfile_readtext, ATYPE_GIMMEBACK},
    };
    class_addmessages(c, methods);
    s_obfile_class = c;
    class_register(gensym("nobox"), c);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// All forms in which dictionaries arrive.
#include "kernel/codecs/yaml.h"
#include "kernel/containers/dictionary.h"
#include "kernel/containers/dictionary_files.h"
#include "kernel/containers/dictobj.h"
#include "tests/fuzz/readers.h"
#include "zub/atom.h"
#include "zub/binarydata.h"
#include "zub/class.h"
#include "zub/compression.h"
#include "zub/extmain.h"
#include "zub/json.h"
#include "zub/object.h"
#include "zub/signedtext.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/zubstring.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

// Empty when it can't be written.
static std::string json_of(const atom& value) {
    jsonwriter* const writer = jsonwriter_new();
    // What isn't a dictionary is written as an array, so callers may pass only these two kinds of
    // object.
    if (atomisdictionary(&value))
        jsonwriter_writedictionary(writer, (_dictionary*)value.value.as_obj);
    else
        jsonwriter_writeatomarray(writer, value.value.as_obj);
    char** text = nullptr;
    // The text is copied here because it belongs to the writer, which is freed next.
    const std::string result = jsonwriter_getoutput(writer, &text) ? "" : *text;
    object_free(writer);
    return result;
}

static std::string json_of(_dictionary* d) {
    return json_of(atom{ATYPE_OBJ, {.as_obj = d}});
}

// Null when the text is none.
static void* parsed(std::string_view text) {
    jsonreader* const reader = jsonreader_new();
    atom value{};
    // The length is passed along, so the text needs no zero at its end.
    const long code = jsonreader_parse_len(reader, text.data(), (long)text.size(), &value);
    char message[256];
    // Asked for after good texts too: the message must fit whatever the text was.
    jsonreader_errorstring(reader, text.data(), message);
    must(strlen(message) < sizeof message, "errors fit their buffer");
    object_free(reader);
    must(!code || value.type == ATYPE_NOTHING, "a text with an error gives nothing");
    // A text that is only a number or a word gives null as well. An object belongs to the caller,
    // who frees it.
    return value.type == ATYPE_OBJ ? value.value.as_obj : nullptr;
}

// One round through the reader and the writer. It takes only text that the writer made, since
// failing to read it counts as an error.
static std::string read_and_written(const std::string& text) {
    void* const x = parsed(text);
    must(x, "what is written can be read");
    const std::string result = json_of({ATYPE_OBJ, {.as_obj = x}});
    object_free(x);
    return result;
}

// A symbol "$" is escaped, and comes back as a string, which isn't: so the second text counts.
// Control bytes are written as they are, and left out when they are read.
static void check_written(void* x) {
    const std::string first = json_of({ATYPE_OBJ, {.as_obj = x}});
    // Such bytes would be missing after reading, so the texts couldn't be compared.
    if (first.empty() || std::any_of(first.begin(), first.end(), [](unsigned char c) {
            return c < ' ' && !strchr("\t\n\r", c);
        }))
        return;
    // The first text may still change by being read; from the second on, another round must give
    // the same text again.
    const std::string second = read_and_written(first);
    must_be(read_and_written(second), second);
}

void fuzz_json(std::string_view given) {
    if (void* const x = parsed(given)) {
        check_written(x);
        object_free(x);
    }
}

void fuzz_colonform(std::string_view given) {
    // A copy that ends with a zero, as the calls below take no length. A zero byte inside the
    // given text ends it early for them.
    const std::string text(given);
    _dictionary* d = nullptr;
    char message[256];
    dictobj_dictionaryfromstring(&d, text.c_str(), 0, message);
    if (d) {
        long argc = 0;
        atom* argv = nullptr;
        if (!dictobj_dictionarytoatoms(d, &argc, &argv)) {
            dictobj_dictionaryfromatoms(&d, argc, argv);
            sysmem_freeptr(argv);
        }
        // Asked again, since the call above was given the address of d and may have changed it.
        if (d)
            object_free(d);
    }
    // As the messages of dict boxes take it: also JSON, and compressed.
    d = nullptr;
    atom first;
    // The whole text travels as a string object in a single atom. The object stays ours and is
    // freed after the call.
    atom_setobj(&first, string_new(text.c_str()));
    dictobj_dictionaryfromatoms_extended(&d, nullptr, 1, &first);
    object_free(first.value.as_obj);
    if (d)
        object_free(d);
    // And as defaults are written: @name foo @size 3 4
    if ((d = dictionary_fromtext(text.c_str()))) {
        check_written(d);
        object_free(d);
    }
}

void fuzz_compressed(std::string_view given) {
    sysmem_handle const text = sysmem_newhandle(0);
    // Both ways of unpacking get the same bytes and write into the same handle, one after the
    // other.
    for (auto* const unpack : {compression_decompressjson, compression_decompressjson_headless}) {
        // Anything but 0 means that the bytes couldn't be unpacked, which is no error here.
        if (unpack(given.data(), (long)given.size(), text))
            continue;
        // The size of the handle counts the ending zero, so that is its last byte. It goes to the
        // reader below along with the text.
        must(!(*text)[sysmem_handlesize(text) - 1], "an unpacked text ends with a zero");
        if (void* const x = parsed({*text, sysmem_handlesize(text)}))
            object_free(x);
    }
    sysmem_freehandle(text);
}

// Made for tests.
static const char* const public_key =
    "11,ba260a768084db65247d613b775a472a4080397308a097e19d2e705c105b25048fdb9e593efa5b4b";
static const char* const private_key =
    "57996e55e220673ea7c2881bfbee3f9b69a5c0adcbf69fdd5403cd67fc61026590b7169915bda031,"
    "ba260a768084db65247d613b775a472a4080397308a097e19d2e705c105b25048fdb9e593efa5b4b";

static std::string signed_text(_dictionary* d) {
    sysmem_handle const text = sysmem_newhandle(0);
    must(!jcrypto_dictionarytosignedtext(private_key, d, text), "dictionaries can be signed");
    // Copied by the size of the handle and not up to a zero.
    const std::string result(*text, sysmem_handlesize(text));
    sysmem_freehandle(text);
    return result;
}

// Gives the JSON of what was signed, or an empty text when no dictionary comes out. The callers
// that pass arbitrary texts or keys ignore the result: for them it only matters that the call
// comes back.
static std::string verified(const std::string& key, std::string_view text) {
    _dictionary* d = nullptr;
    jcrypto_signedtexttodictionary(key.c_str(), text.data(), (long)text.size(), &d);
    const std::string result = d ? json_of(d) : "";
    if (d)
        object_free(d);
    return result;
}

// The first letter says what the rest is: what is packed in the text, a key for a good text, JSON
// to sign, or else the text itself. Signing takes long: only some of the texts get that far.
void fuzz_signed(std::string_view given) {
    if (given.empty())
        return;
    const char kind = given[0];
    const std::string_view rest = given.substr(1);
    if (kind == 'p') {
        sysmem_handle const text = sysmem_newhandle(0);
        // Packs the rest without signing it, so that arbitrary content gets past the unpacking and
        // reaches the code behind it.
        compression_compressjson(rest.data(), (long)rest.size(), text);
        verified(public_key, {*text, sysmem_handlesize(text)});
        sysmem_freehandle(text);
    } else if (kind == 'k') {
        // Signed once, when the first text of this kind comes, and then used with every key.
        static const std::string good = [] {
            void* const d = parsed("{\"a\":1}");
            const std::string text = signed_text((_dictionary*)d);
            object_free(d);
            return text;
        }();
        verified(std::string(rest), good);
    } else if (kind == 'j' && given.size() % 16 == 0) {
        void* const d = parsed(rest);
        // The text may also have been an array, which must not be passed on as a dictionary.
        if (d && object_classname_compare(d, gensym("dictionary"))) {
            const std::string json = json_of((_dictionary*)d);
            // Verifying reads the signed text once, so the result is compared with JSON that has
            // also been read and written once more, not with the first JSON.
            if (!json.empty())
                must_be(verified(public_key, signed_text((_dictionary*)d)), read_and_written(json));
        }
        if (d)
            object_free(d);
    } else {
        verified(public_key, given);
    }
}

void fuzz_binarydata(std::string_view given) {
    const std::string text(given);
    char* letters;
    // "3 AAAA" gives the count 3 and the letters "AAAA", as one space is skipped below. Without a
    // number the count is 0 and the whole text is taken as letters.
    const long count = strtol(text.c_str(), &letters, 10);
    if (count > 1 << 24) // costs the system nothing, but the sanitizer much time
        return;
    atom atoms[3] = {};
    atom_setlong(atoms, count);
    atom_setsym(atoms + 1, gensym("t"));
    atom_setobj(atoms + 2, string_new(letters + (*letters == ' ')));
    _atomarray* const list = atomarray_new(3, atoms);
    // With this flag, freeing the list also frees the string object in its third atom.
    atomarray_flags(list, ATOMARRAY_FLAG_FREECHILDREN);
    void* bytes;
    uint64_t size;
    symbol* type;
    // The three results are set only when this gives 0, so they are used nowhere but inside.
    if (!atomarray_decodebinarydata(list, &bytes, &size, &type)) {
        must((long)size == count, "the count is that of the list");
        // Larger data is decoded but not sent through a dictionary and back.
        if (size < 1 << 20) {
            _dictionary* const d = dictionary_new();
            binarydata_appendtodictionary(bytes, size, type, type, d);
            void *again, *written = nullptr;
            uint64_t newsize;
            dictionary_getatomarray(d, type, &written);
            // The sizes are compared before the bytes, so that memcmp doesn't read past the
            // shorter one.
            must(!atomarray_decodebinarydata((_atomarray*)written, &again, &newsize, &type) &&
                     newsize == size && !memcmp(again, bytes, size),
                 "bytes come back from a dictionary");
            // Decoding allocates the bytes, so they are freed here; the array they came from is
            // still part of d and goes with it.
            sysmem_freeptr(again);
            object_free(d);
        }
        sysmem_freeptr(bytes);
    }
    object_free(list);
}

// Each line is a path into one fixed dictionary, after a letter that says what to do: + makes the
// place and puts a number there, - deletes it, = looks without asking for an index, and others
// only read. Changes stay, so a line works on what the earlier ones left.
void fuzz_keypaths(std::string_view given) {
    auto* const d = (_dictionary*)parsed(
        R"({"a":{"b":[{"c":1},2,{"d":{}},[3,{"e":4}]]},"f":"x","g":["y",5],"h":[{"i":{"j":6}}]})");
    std::string text(given);
    while (!text.empty()) {
        // Without a newline, find gives a number larger than any size, so the rest is the last
        // line. Erasing one character more than there is does no harm: erase stops at the end.
        const size_t end = std::min(text.find('\n'), text.size());
        const std::string line = text.substr(0, end);
        text.erase(0, end + 1);
        // An empty line has no letter to skip, hence 0, and is tried as an empty path.
        const char kind = line.empty() ? 0 : line[0];
        atom key;
        atom_setobj(&key, string_new(line.c_str() + (kind != 0)));
        _dictionary* found = nullptr;
        symbol* name = nullptr;
        int32_t index = -1;
        if (!dictobj_key_parse(nullptr, d, &key, kind == '+', &found, &name,
                               kind == '=' ? nullptr : &index)) {
            // Both are used below without another check.
            must(found && name, "a path that leads somewhere says where");
            if (kind == '+') {
                dictionary_appendlong(found, name, index);
            } else if (kind == '-') {
                dictionary_deleteentry(found, name);
            } else {
                long argc = 0;
                atom* argv = nullptr;
                dictionary_getatoms(found, name, &argc, &argv);
                // Converts the atoms in place, and so changes the dictionary that is written at
                // the end.
                for (long i = 0; i < argc; ++i)
                    dictobj_atomtotype(argv + i);
            }
        }
        long argc = 0;
        atom* argv = nullptr;
        char errstr[2048];
        // The same path once more through the other lookup, after the line may have changed or
        // deleted what it leads to.
        if (!dictionary_get_ex(d, gensym(line.c_str() + (kind != 0)), &argc, &argv, errstr))
            for (long i = 0; i < argc; ++i)
                dictobj_atomtotype(argv + i);
        object_free(key.value.as_obj);
    }
    // Whatever the lines made of the dictionary, it must still be written and read without a
    // change.
    check_written(d);
    object_free(d);
}

void fuzz_yaml(std::string_view given) {
    // Registers the plug-in at the first text only, as this function runs many times in one
    // process.
    static const bool loaded = [] {
        ext_main(nullptr); // the plug-in is linked into this program
        return true;
    }();
    (void)loaded;
    _dictionary* d = nullptr;
    const short folder = given_file(given);
    if (dictionary_read_yaml("given", folder, &d))
        return must(!d, "a text with an error gives no dictionary");
    // Taken before the file is written anew, to compare with what is read back.
    const std::string once = json_of(d);
    // Writes over the given text, so the second reading sees only what the writer made. A
    // dictionary that can't be written as YAML is passed over.
    if (!dictionary_write_yaml(d, "given", folder)) {
        _dictionary* again = nullptr;
        must(!dictionary_read_yaml("given", folder, &again), "what is written can be read");
        must_be(json_of(again), once);
        object_free(again);
    }
    object_free(d);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

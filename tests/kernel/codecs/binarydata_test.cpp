#include "tests/support/atoms.h"
#include "tests/support/kernel.h"
#include "zub/atomarray.h"
#include "zub/binarydata.h"
#include "zub/dictionary.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/zubstring.h"

using BinaryData = KernelTest;

TEST_F(BinaryData, ComesBackFromADictionary) {
    _dictionary* const d = dictionary_new();
    std::string bytes;
    for (int size = 1; size < 300; ++size) {
        bytes += (char)(size * 37);
        symbol* const key = gensym("bytes");
        ASSERT_EQ(binarydata_appendtodictionary(bytes.data(), bytes.size(), key, gensym("kind"), d),
                  0);
        void* list = nullptr;
        ASSERT_EQ(dictionary_getatomarray(d, key, &list), 0);
        void* back;
        uint64_t count;
        symbol* type;
        ASSERT_EQ(atomarray_decodebinarydata((_atomarray*)list, &back, &count, &type), 0);
        EXPECT_EQ(std::string((char*)back, count), bytes);
        EXPECT_EQ(type, gensym("kind"));
        sysmem_freeptr(back);
    }
    object_free(d);
}

TEST_F(BinaryData, ReadsItsOwnLettersOnly) {
    const struct {
        long count;
        const char* text;
        int result;
        std::string bytes;
    } cases[] = {
        {1, "AA", 0, "\x41"}, // the lowest bits first
        {3, "AA", 0, std::string("\x41\0\0", 3)},
        {1, "AAAAAAAA", 0, "\x41"},
        {2, "AA/", -1, ""},
        {2, "AA==", -1, ""},
        {0, "AA", -1, ""},
        {-5, "AA", -1, ""},
        {INT64_MAX, "AA", -1, ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        _string* const text = string_new(c.text);
        atom atoms[] = {long_atom(c.count), symbol_atom("t"), typed_atom(ATYPE_OBJ, (long)text)};
        _atomarray* const list = atomarray_new(3, atoms);
        void* back;
        uint64_t count;
        symbol* type;
        EXPECT_EQ(atomarray_decodebinarydata(list, &back, &count, &type), c.result);
        EXPECT_EQ(std::string((char*)back, count), c.bytes);
        if (back)
            sysmem_freeptr(back);
        object_free(list);
        object_free(text);
    }
}

// The record of what is being dragged.
#include "patcher/editing/jdrag.h"

#include "kernel/object/symbol_literal.h"
#include "zub/object.h"
#include "zub/stringutil.h"
#include "zub/typedmess.h"

#include <cstring>
#include <string>
#include <vector>

struct dragitem {
    void* object; // borrowed
    long word;
};

struct jdrag {
    std::vector<dragitem> items;
};

void* jdrag_new() {
    static jdrag drag;
    // The same static record is handed out for each drag, so pointers from an earlier one now see
    // the new items.
    drag.items.clear();
    return &drag;
}

void jdrag_addsource(void* drag, void* object, long word) {
    ((jdrag*)drag)->items.push_back({object, word});
}

long jdrag_itemcount(void* drag) {
    return long(((jdrag*)drag)->items.size());
}

void* jdrag_getobject(void* drag, long index) {
    const auto& items = ((jdrag*)drag)->items;
    return index >= 0 && index < long(items.size()) ? items[index].object : nullptr;
}

const char* jdrag_getitemstring(void* drag, long index, long quote, long escape) {
    // Static, so that the returned pointer outlives the call; the next call overwrites it.
    static std::string text;
    void* const x = jdrag_getobject(drag, index);
    const method getname = x ? zgetfn(x, "getname"_sym) : nullptr;
    auto* const name = getname ? (symbol*)getname(x) : nullptr;
    text = name ? name->name : "";
    if (quote) {
        // Room for every character to double, plus eight: 3 characters get 14 bytes. The buffer
        // starts as zeros, and going through c_str() drops those left over.
        std::string quoted(2 * text.size() + 8, 0);
        quotestring_copy(text.c_str(), quoted.data(), escape);
        text = quoted.c_str();
    }
    return text.c_str();
}

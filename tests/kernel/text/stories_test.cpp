// What buffers of messages hold and send while many calls change them.
#include "tests/support/callstory.h"
#include "tests/support/folder.h"
#include "zub/atom.h"
#include "zub/binbuf.h"
#include "zub/evaluate.h"
#include "zub/path.h"

#include <cstring>

namespace {

class TextStories : public CallStory {
protected:
    // Calls that may swap the atombuf get the address of this field, so the wrapper keeps one
    // address through a whole story while the pointer inside it changes.
    struct buffer { // an atombuf that is replaced when it grows
        atombuf* atoms;
    };
    // The write and read calls are lambdas turned into plain function pointers by the +, which
    // rules out captures, so the folder's id reaches them through this static.
    static inline short s_path;

    static std::string text_of(binbuf* x) {
        sysmem_handle const text = sysmem_newhandle(0);
        long size = 0;
        binbuf_totext(x, text, &size);
        const std::string all(*text, size);
        sysmem_freehandle(text);
        return all;
    }
};

} // namespace

#define ADD(function) add(#function, function)

TEST_F(TextStories, OfBuffers) {
    const TestFolder folder;
    s_path = folder.id();
    shows<binbuf>([](binbuf* x) { return describe(atoms_of(x)) + " = " + shown(text_of(x)); });
    // A wrapper may hold no atombuf, hence the null tests. Printing the answer of atombuf_count
    // beside the stored list makes a disagreement between the two visible.
    shows<buffer>([](buffer* x) {
        return std::to_string(atombuf_count(x->atoms)) + " " +
               describe(x->atoms ? x->atoms->count : 0, x->atoms ? x->atoms->atoms : nullptr);
    });
    make(
        "binbuf", +[] { return binbuf_new(); });
    make(
        "atombuf",
        +[](long count, const atom* atoms) { return new buffer{atombuf_new(count, atoms)}; },
        [](void* x) {
            // The inner atombuf belongs to the wrapper and has to go first: after the delete its
            // pointer could no longer be read.
            atombuf_free(((buffer*)x)->atoms);
            delete (buffer*)x;
        });
    make(
        "receiver", +[](const char* called) {
            receiver* const x = receiver_new(called);
            return x;
        });
    add(
        "bind", +[](symbol* name, receiver* x) { name->thing = x; });
    ADD(binbuf_clear);
    ADD(binbuf_set);
    ADD(binbuf_append);
    ADD(binbuf_insert);
    add(
        "text", +[](binbuf* x, const char* text) {
            // binbuf_text takes the address of a char pointer, so it gets a local one to work on;
            // the length leaves out the terminator.
            char* all = (char*)text;
            return binbuf_text(x, &all, (long)strlen(text));
        });
    add(
        "addtext", +[](binbuf* x, const char* text) {
            char* all = (char*)text;
            return binbuf_addtext(x, &all, (long)strlen(text));
        });
    add(
        "delete", +[](binbuf* x, long first, long count) { // atoms
            // binbuf_delete wants positions while the story counts atoms, so the atoms are walked
            // from the start. With first 1 and count 2, the position before atom 1 is saved in
            // from and from_value, and type and value end up behind atom 2. If binbuf_getatom
            // answers nonzero on the way, the result is -1 and nothing is deleted.
            long type = 0, value = 0, from = 0, from_value = 0;
            atom a;
            for (long i = 0; i < first + count; ++i) {
                if (i == first)
                    from = type, from_value = value;
                if (binbuf_getatom(x, &type, &value, &a))
                    return -1L;
            }
            binbuf_delete(x, from, type, from_value, value);
            return 0L;
        });
    add(
        "eval", +[](binbuf* x, long count, const atom* atoms, receiver* to) {
            binbuf_eval(x, count, atoms, to);
        });
    add(
        "make", +[](binbuf* x, long count, const atom* atoms, receiver* to) {
            binbuf_make(x, count, atoms, to);
        });
    add(
        "write", +[](binbuf* x, const char* name, long binary) {
            // Just the lowest bit is passed on, so whatever number a story gives becomes a flag: 2
            // turns into 0 and 3 into 1.
            return binbuf_write(x, name, s_path, binary & 1);
        });
    add(
        "read", +[](binbuf* x, const char* name, long binary) {
            return binbuf_read(x, name, s_path, binary & 1);
        });
    add(
        "prepend", +[](buffer* x, long count, const atom* atoms) {
            atombuf_prepend(&x->atoms, nullptr, count, atoms);
        });
    add(
        "append", +[](buffer* x, long count, const atom* atoms) {
            atombuf_append(&x->atoms, nullptr, count, atoms);
        });
    add(
        "replace", +[](buffer* x, long count, const atom* atoms) {
            atombuf_replace(&x->atoms, nullptr, count, atoms);
        });
    add(
        "settext", +[](buffer* x, const char* text, long flags) {
            char* all = (char*)text;
            atombuf_text_flags(&x->atoms, &all, (long)strlen(text), flags & 3);
        });
    add(
        "gettext", +[](buffer* x, long options) {
            char* text = nullptr;
            long size = 0;
            if (!x->atoms || atom_gettext(x->atoms->count, x->atoms->atoms, &size, &text, options))
                return gensym("none");
            // The symbol holds the text from here on, so the allocated memory can be given back
            // before returning.
            symbol* const all = gensym(text);
            sysmem_freeptr(text);
            return all;
        });
    add(
        "subst", +[](buffer* x, const atom* value, long index) {
            if (index >= 0 && index < atombuf_count(x->atoms))
                atombuf_subst(x->atoms, value, index);
        });
    add(
        "send", +[](buffer* x, long count, const atom* atoms, receiver* to) {
            atombuf_eval(x->atoms, count, atoms, to);
        });
    add(
        "pound", +[](buffer* x, long count, const atom* atoms) {
            return atombuf_replacepoundargs(x->atoms, count, atoms);
        });
    add(
        "kind", +[](buffer* x) { return atombuf_misc(x->atoms); });
    // Symbols outlive the story, so a, b and c would go on pointing at its receivers if their
    // thing were not cleared.
    ended = [] {
        for (const char* each : {"a", "b", "c"})
            gensym(each)->thing = nullptr;
    };
    tell("tests/kernel/text/stories/buffers.txt");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

/*
 * Turns stored atoms into messages and sends them. Both storage forms, the packed types and values
 * of a binbuf and a plain array of atoms, are first copied into an AtomBuffer, since placeholders
 * are overwritten in place. The evaluation class then walks that copy once: it looks up a
 * receiver, fills in the placeholders of one message, sends it, and goes on behind the separator.
 * The entry points differ in how they number the arguments and how long a message may be. The
 * loaders at the end recognise patchers and tables and take the numbers out of a table.
 */
#include "kernel/text/evaluate.h"

#include "kernel/containers/atomlist.h"
#include "kernel/object/header.h"
#include "kernel/object/typedmess.h"
#include "kernel/object/watch.h"
#include "kernel/text/binbuf.h"
#include "kernel/text/textbuffer.h"
#include "kernel/upcalls.h"
#include "zub/atomlist.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/symbol.h"

#include <algorithm>
#include <cstdio>
#include <iterator>
#include <limits>

// Shared by all evaluations; argpad takes the present value and moves it on by one, so the first
// list gets 1000 and the next 1001.
int64_t g_zub_dollzerocount = 1000;

namespace {

// Errors in text files are worded a little differently from those in the texts of boxes, and
// scripts look for both.
enum class source { buffer, list };

bool ends_message(const atom& value) {
    return value.type == ATYPE_SEMI || value.type == ATYPE_COMMA;
}

bool is_digit_1_9(char c) {
    return c >= '1' && c <= '9';
}

// Sends the messages in its own copy of the atoms. Placeholders are replaced in place.
template <source from> class evaluation {
public:
    evaluation(atom* atoms, long count, long argc, const atom* argv, long longest)
        : at(atoms), end(atoms + count), argc(argc), argv(argv), longest(longest) {}

    // A comma keeps the receiver and a semicolon drops it: "foo 1, 2; bar 3" sends 1 and 2 to foo,
    // then 3 to bar. With a first receiver, the atoms start with a message instead of a name. The
    // result is that of the last message sent, or null when none was.
    void* run(void* first_receiver) {
        ObjectWatch receiver(first_receiver);
        while (at < end) {
            if (at->type == ATYPE_SEMI)
                receiver.x = nullptr;
            if (ends_message(*at)) {
                ++at;
            } else if (receiver.x) {
                send(receiver.x);
                // The messages behind further commas were meant for the same object, so everything
                // up to the semicolon is dropped. Without this, the next atom after a comma would
                // be looked up as a receiver.
                if (!receiver.x) // the message freed it
                    while (at < end && at->type != ATYPE_SEMI)
                        ++at;
            } else {
                receiver.x = find_receiver(*at++);
                if (!receiver.x)
                    skip();
            }
        }
        return result;
    }

private:
    void skip() {
        while (at < end && !ends_message(*at))
            ++at;
    }

    // Slot 0 doesn't count as an argument here: with an argc of 3, "$1" and "$2" are in range,
    // while "$0" and "$3" are not.
    bool in_range(const atom& dollar) const {
        return dollar.value.as_long >= 1 && dollar.value.as_long < argc;
    }

    static const char* text(const atom& value) {
        return from == source::list ? atom_string(&value) : attostr(value.type, &value.value);
    }

    // Null means that an error has been posted already; run then passes over the message.
    void* find_receiver(const atom& value) const {
        symbol* name;
        switch (value.type) {
        case ATYPE_SYM:
            name = value.value.as_sym;
            break;
        case ATYPE_DOLLAR: {
            if (!in_range(value)) {
                error("%s: argument out of range", text(value));
                return nullptr;
            }
            const atom& argument = argv[value.value.as_long];
            // The argument has to name the receiver, so a number or an object in its place is
            // refused.
            if (argument.type != ATYPE_SYM) {
                error("%s: not a symbol", atom_string(&argument));
                return nullptr;
            }
            name = argument.value.as_sym;
            break;
        }
        case ATYPE_DOLLSYM:
            name = getdollsym(value.value.as_sym, argc, argv);
            if (!name) {
                error("%s: argument out of range", text(value));
                return nullptr;
            }
            break;
        default:
            error("%s: not a symbol", text(value));
            return nullptr;
        }
        void* const receiver = bound_object(name);
        if (!receiver)
            error("%s: no such object", name->name);
        return receiver;
    }

    // Puts the value in place of a placeholder. False when the atom can't be in a message.
    bool fill_in(atom& value) const {
        switch (value.type) {
        case ATYPE_SYM:
            if (from == source::list) {
                const char* name = value.value.as_sym->name;
                // In lists, "#i1" to "#i9" stand for the integer 0 and "#f1" to "#f9" for 0.0,
                // judged by the first digit alone. "#i0" stays a symbol.
                if (name[0] == '#' && (name[1] == 'i' || name[1] == 'f') && is_digit_1_9(name[2])) {
                    value.type = name[1] == 'i' ? ATYPE_LONG : ATYPE_FLOAT;
                    value.value.as_long = 0; // and 0.0
                }
            }
            return true;
        case ATYPE_LONG:
        case ATYPE_FLOAT:
            return true;
        case ATYPE_DOLLAR:
            if (in_range(value)) {
                // The argument goes in as it is and isn't filled in again. As send looks for
                // separators before it calls this, a comma that comes from an argument doesn't end
                // the message.
                value = argv[value.value.as_long];
            } else {
                const long number = value.value.as_long;
                if (from == source::list)
                    error("\"$\" variable out of range (%ld)", number);
                else
                    error("\"$\" variable out of range");
                char name[32];
                snprintf(name, sizeof name, "$%ld", number);
                // The message still goes out after the error, with the placeholder as a plain
                // symbol: "$7" arrives as the text "$7".
                value.type = ATYPE_SYM;
                value.value.as_sym = gensym(name);
            }
            return true;
        case ATYPE_DOLLSYM:
            if (symbol* name = getdollsym(value.value.as_sym, argc, argv))
                value.value.as_sym = name;
            else if (from == source::list)
                error("\"$\" symbol variable out of range");
            else
                error("\"$\" variable out of range");
            // Also reached when there was no replacement; the symbol then keeps its old name and
            // merely loses its special type.
            value.type = ATYPE_SYM;
            return true;
        default:
            if (from == source::list)
                error("bad argument (%d)", value.type);
            else
                error("%s: bad argument", text(value));
            return false;
        }
    }

    // Starts on an atom that is no separator, so there is at least one to look at below. Whether
    // the message is sent or refused, `at` ends up on the next separator or at the end, where run
    // goes on.
    void send(void* receiver) {
        atom* const message = at;
        for (; at < end && !ends_message(*at); ++at) {
            // Tested before the atom is filled in: with a limit of 4096, the atom after the 4096th
            // makes the whole message fail, and nothing of it is sent.
            if (at - message >= longest) {
                error("Message stack overflow");
                return skip();
            }
            if (!fill_in(*at))
                return skip();
        }
        const long count = at - message;
        symbol* selector;
        long used = 0;
        switch (message->type) {
        case ATYPE_LONG:
            // A number in front has no selector of its own: "5" is sent as int with 5, and "5 6"
            // as list with both numbers.
            selector = count == 1 ? ps_int : ps_list;
            break;
        case ATYPE_FLOAT:
            selector = count == 1 ? ps_float : ps_list;
            break;
        case ATYPE_SYM:
            selector = message->value.as_sym;
            // The symbol becomes the selector and isn't passed among the arguments.
            used = 1;
            break;
        default:
            error("badly formed message");
            return;
        }
        // The count is passed as a short, and a larger one would be cut to a wrong number.
        if (count - used > std::numeric_limits<short>::max()) {
            error("%s: message too long", selector->name);
            return;
        }
        result = typedmess(receiver, selector, short(count - used), message + used);
    }

    atom* at;
    atom* const end;
    const long argc;
    const atom* const argv;
    const long longest;
    void* result = nullptr;
};

} // namespace

// Makes the list in which "$1" is the first argument: slot 0 gets a fresh number and the arguments
// follow from slot 1. Slots without an argument hold the integer 0, so a missing "$3" becomes 0
// and is no error. The list must have room for ARGPAD_COUNT atoms; arguments beyond that are left
// out.
void argpad(long argc, const atom* argv, long* count, atom* list) {
    constexpr atom zero = {ATYPE_LONG, {0}};
    static constexpr atom unused[ARGPAD_COUNT] = {zero, zero, zero, zero, zero,
                                                  zero, zero, zero, zero, zero};
    memcpy(list, unused, sizeof unused);
    // One atomic step reads and advances the counter, so that two threads can't get the same
    // number.
    list[0].value.as_long = __atomic_fetch_add(&g_zub_dollzerocount, 1, __ATOMIC_RELAXED);
    if (argc > 0)
        std::copy_n(argv, std::min(argc, ARGPAD_COUNT - 1L), list + 1);
    *count = ARGPAD_COUNT;
}

// With `padding`, the arguments are the plain ones of binbuf_eval. Few messages have placeholders:
// only those need the list, and only they can tell what "$0" is.
static void* evaluate_buffer(sysmem_handle storage, long type_area, long argc, const atom* argv,
                             bool padding, void* receiver, long size) {
    AtomBuffer atoms;
    atom* next = atoms.room(type_area); // there are fewer atoms
    if (!next) {
        error("out of memory");
        return nullptr;
    }
    const char* types = *storage;
    const char* values = types + type_area;
    bool placeholders = false;
    // The types are one byte per atom and end with a zero byte.
    for (; *types; ++types, ++next) {
        next->type = *types;
        // Separators take no space among the values. For the types symbol, comma, long, the values
        // are at bytes 0 and 8, and moving on for the comma would shift all that follow.
        if (binbuf_type_has_value(*types)) {
            // Copied as bytes, since the values start right behind the type area, at an address
            // that need not be aligned.
            memcpy(&next->value, values, 8);
            values += 8;
        }
        placeholders |= *types == ATYPE_DOLLAR || *types == ATYPE_DOLLSYM;
    }
    atoms.added(next - atoms.items);
    // Declared out here because argv may point to it until the evaluation is over.
    atom list[ARGPAD_COUNT];
    if (padding && placeholders) {
        // The old count goes in by value, so it can be overwritten with the new one in the same
        // call.
        argpad(argc, argv, &argc, list);
        argv = list;
    }
    return evaluation<source::buffer>(atoms.items, atoms.count, argc, argv, size).run(receiver);
}

constexpr long longest_message = 4096;

// Here "$1" is argv[0], because the padding puts slot 0 in front.
void* binbuf_eval(binbuf* x, long argc, const atom* argv, void* receiver) {
    return evaluate_buffer(x->storage, x->type_area, argc, argv, true, receiver, longest_message);
}

// The arguments are used without padding: "$1" is argv[1], and argv[0] has to be there as slot 0.
// A "$2" with an argc of 2 is out of range and not 0.
void* binbuf_make(binbuf* x, long argc, const atom* argv, void* receiver) {
    return eval(x->storage, x->type_area, argc, argv, receiver);
}

void* binbuf_eval_dynamic(binbuf* x, long argc, const atom* argv, void* receiver, long size) {
    return evaluate_buffer(x->storage, x->type_area, argc, argv, true, receiver,
                           size ? size : x->used + 20);
}

void* eval(sysmem_handle storage, long type_area, long argc, const atom* argv, void* receiver) {
    return eval_internal(storage, type_area, argc, argv, receiver, longest_message);
}

void* eval_internal(sysmem_handle storage, long type_area, long argc, const atom* argv,
                    void* receiver, long size) {
    return evaluate_buffer(storage, type_area, argc, argv, false, receiver, size);
}

// The caller's atoms stay as they are, so the same list can be evaluated again with other
// arguments. The limit is the number of all atoms, which no single message can exceed.
void* aeval(long count, const atom* atoms, long argc, const atom* argv, void* receiver) {
    AtomBuffer own;
    own.add(atoms, std::max(count, 0L));
    if (own.failed) {
        error("out of memory");
        return nullptr;
    }
    return evaluation<source::list>(own.items, own.count, argc, argv, own.count).run(receiver);
}

// Puts an integer 0 in front of the arguments, so "$1" is argv[0], and takes at most 19 of them.
// Unlike argpad it doesn't fill up the rest: with two arguments, "$3" is out of range.
void* atombuf_eval(atombuf* x, long argc, const atom* argv, void* receiver) {
    if (argc <= 0)
        return aeval(x->count, x->atoms, argc, argv, receiver);
    atom list[20] = {{ATYPE_LONG, {0}}};
    const long given = std::min(argc, long(std::size(list)) - 1);
    std::copy_n(argv, given, list + 1);
    return aeval(x->count, x->atoms, given + 1, list, receiver);
}

static bool is_symbol(const atom& value, const char* name) {
    // gensym gives the same symbol for the same name, so comparing pointers is enough.
    return value.type == ATYPE_SYM && value.value.as_sym == gensym(name);
}

// Decides by the first atom that isn't part of a leading comment, and leaves the rest unread. A
// buffer that is empty or holds nothing but comments gives 0.
long binbuf_chkload(binbuf* x) {
    long type_position = 0, value_position = 0;
    bool comment = false; // up to a semicolon, for an object that is bound to "//"
    for (atom next; !binbuf_getatom(x, &type_position, &value_position, &next);) {
        if (comment)
            comment = next.type != ATYPE_SEMI;
        else if (is_symbol(next, "//") && gensym("//")->thing)
            comment = true;
        else
            return is_symbol(next, "zub") || is_symbol(next, "new") || is_symbol(next, "#N") ||
                   is_symbol(next, "table");
    }
    return 0;
}

void* binbuf_loadeval(binbuf* x, long argc, const atom* argv, void* receiver) {
    sysmem_handle numbers;
    long count;
    // 0 means that a table was found, 1 that the buffer is something else and has to be evaluated,
    // and anything else that the table could not be read.
    switch (binbuf_gethandle(x, &numbers, &count, gensym("table"))) {
    case 0: {
        void* table = g_upcalls.tabfromhandle(numbers, count);
        sysmem_freehandle(numbers);
        return table;
    }
    case 1: {
        void* made = eval(x->storage, x->type_area, argc, argv, receiver);
        // eval hands back whatever the last message returned. It counts as the object made only
        // when it is also the newest one.
        return made == g_zub_newest ? made : nullptr;
    }
    default:
        return nullptr;
    }
}

// Gives 0 with a new handle that the caller must free, 1 when the first atom isn't `name`, and -1
// without memory. The two outputs are set on success alone.
long binbuf_gethandle(binbuf* x, sysmem_handle* numbers, long* count, symbol* name) {
    long type_position = 0, value_position = 0;
    atom next;
    if (binbuf_getatom(x, &type_position, &value_position, &next) || next.type != ATYPE_SYM ||
        next.value.as_sym != name)
        return 1;
    const char* types = *x->storage;
    long end = type_position;
    // Reading the name has moved both positions to the atom behind it. The zero byte after the
    // last type isn't ATYPE_LONG either, so the loop ends there at the latest.
    while (types[end] == ATYPE_LONG)
        ++end;
    const long bytes = (end - type_position) * 8;
    sysmem_handle made = sysmem_newhandle(bytes);
    if (!made) {
        cpost("no space for table");
        return -1;
    }
    // Integers in a row have their values side by side, so one copy is enough: "table 5 6 7" gives
    // 24 bytes and a count of 3.
    memcpy(*made, *x->storage + x->type_area + value_position, bytes);
    if ((*x->storage)[end])
        warn("extra baggage after table");
    *numbers = made;
    *count = end - type_position;
    return 0;
}

long atombuf_gethandle(long ac, const atom* av, sysmem_handle* numbers, long* count, symbol* name) {
    if (ac <= 0 || av[0].type != ATYPE_SYM || av[0].value.as_sym != name)
        return 1;
    long end = 1;
    while (end < ac && av[end].type == ATYPE_LONG)
        ++end;
    sysmem_handle made = sysmem_newhandle((end - 1) * 8);
    if (!made)
        return -1;
    auto* to = reinterpret_cast<int64_t*>(*made);
    // In an array each value has its type next to it, so the numbers are picked out one by one.
    // The name is in slot 0, which puts atom 1 at index 0.
    for (long i = 1; i < end; ++i)
        to[i - 1] = av[i].value.as_long;
    if (end < ac)
        warn("extra baggage after %s", name->name);
    *numbers = made;
    *count = end - 1;
    return 0;
}

// Looks at the first digit alone and takes 0 as well, so "#0" and "#1abc" both count.
long ispound(const atom* value) {
    if (value->type != ATYPE_SYM)
        return 0;
    const char* name = value->value.as_sym->name;
    return name[0] == '#' && name[1] >= '0' && name[1] <= '9';
}

void helpstring() {
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// trigger: sends its input from right to left, each time as another kind.
#include "objects/object_class.h"
#include "zub/sysmem.h"

#include <cctype>
#include <cstring>

// Sends one incoming message out of all outlets, from the right to the left, each time in the form
// its argument asked for. trigger_new turns the arguments into entries with the help of kind_of.
// The input methods pack their message into a trigger_input that holds its forms side by side, and
// fan_out gives it to the entries one by one, through send_entry unless the entry is a plain
// integer.
enum class trigger_kind : int8_t {
    integer,
    number,
    list,
    name,
    bang,
    constant_int,
    constant_float,
    constant_symbol,
    pass,
};

struct trigger_entry {
    trigger_kind kind;
    // The argument as it was typed; only the three constant kinds read it.
    atom constant;
    outlet* out;
};

struct trigger {
    object ob;
    long count;
    trigger_entry* entries; // one for each outlet, from the left
};

static zubclass* s_trigger_class;

static void trigger_free(trigger* x) {
    sysmem_freeptr(x->entries);
}

// The argument's kind, and the type of its outlet.
static trigger_kind kind_of(const atom& argument, const char** type) {
    *type = nullptr;
    if (argument.type == ATYPE_LONG) {
        *type = "int";
        return trigger_kind::constant_int;
    }
    if (argument.type == ATYPE_FLOAT) {
        *type = "float";
        return trigger_kind::constant_float;
    }
    const char* name = argument.value.as_sym->name;
    // Only single letters name a kind. A longer word such as "bang", and any other letter, becomes
    // a constant symbol.
    if (name[0] && !name[1])
        switch (name[0]) {
        case 'i':
            *type = "int";
            return trigger_kind::integer;
        case 'f':
            *type = "float";
            return trigger_kind::number;
        case 'b':
            *type = "bang";
            return trigger_kind::bang;
        case 'l':
            return trigger_kind::list;
        case 's':
            return trigger_kind::name;
        }
    // '#' and a digit, such as "#1". The cast keeps isdigit defined for characters beyond ASCII.
    if (name[0] == '#' && isdigit((unsigned char)name[1]))
        return trigger_kind::pass;
    // The word becomes the outlet's type, too, unless it begins with "get": "stop" gives an outlet
    // of type "stop", "getsize" one without a type.
    if (strncmp(name, "get", 3))
        *type = name;
    return trigger_kind::constant_symbol;
}

static void* trigger_new(symbol*, long argc, atom* argv) {
    auto* x = (trigger*)object_alloc(s_trigger_class);
    if (!x)
        return nullptr;
    // The test must match the one in the loop below, or the entries would not fill the array
    // exactly.
    for (long i = 0; i < argc; ++i)
        x->count += is_number(argv[i]) || argv[i].type == ATYPE_SYM;
    if (!argc)
        x->count = 2;
    // One more than needed, so the size is not zero when no argument counts.
    x->entries = (trigger_entry*)sysmem_newptrclear((x->count + 1) * sizeof(trigger_entry));
    if (!x->entries) {
        freeobject(x);
        return nullptr;
    }
    if (!argc)
        for (long i = 2; i-- > 0;)
            x->entries[i] = {trigger_kind::integer, {}, outlet_new(x, nullptr)};
    // Filled from the end, since outlets are added from right to left: for "i b", b takes
    // entries[1] and its outlet is made first.
    trigger_entry* entry = x->entries + x->count;
    for (long i = argc; i-- > 0;) {
        if (!is_number(argv[i]) && argv[i].type != ATYPE_SYM)
            continue;
        const char* type;
        const trigger_kind kind = kind_of(argv[i], &type);
        *--entry = {kind, argv[i], outlet_new(x, type)};
    }
    return x;
}

// What came in, as each kind of outlet wants it.
struct trigger_input {
    symbol* selector; // of a list the empty symbol; null for a number
    // Both numbers stay 0 for a symbol or a bang, so an integer outlet then sends 0.
    long integer = 0;
    double number = 0;
    bool is_float = false;
    bool is_list = false;
    short argc = 0;
    atom* argv = nullptr;
};

static void send_number(outlet* out, const trigger_input& in) {
    if (in.is_float)
        outlet_float(out, in.number);
    else
        outlet_int(out, in.integer);
}

// A symbol without arguments stands alone, as the message of that name.
static void send_symbol(outlet* out, const trigger_input& in) {
    outlet_anything(out, in.selector ? in.selector : ps_, in.argc, in.argv);
}

static void send_entry(const trigger_entry& entry, const trigger_input& in) {
    outlet* const out = entry.out;
    switch (entry.kind) {
    case trigger_kind::integer:
        outlet_int(out, in.integer);
        break;
    case trigger_kind::number:
        outlet_float(out, in.number);
        break;
    case trigger_kind::bang:
        outlet_bang(out);
        break;
    case trigger_kind::constant_int:
        outlet_int(out, entry.constant.value.as_long);
        break;
    case trigger_kind::constant_float:
        outlet_float(out, entry.constant.value.as_float);
        break;
    case trigger_kind::constant_symbol:
        outlet_anything(out, entry.constant.value.as_sym, 0, nullptr);
        break;
    case trigger_kind::name:
        send_symbol(out, in);
        break;
    case trigger_kind::list:
        // A null selector marks a number, which goes out as the int or float it came as.
        if (!in.selector)
            send_number(out, in);
        else if (in.is_list)
            outlet_list(out, ps_list, in.argc, in.argv);
        else
            send_symbol(out, in);
        break;
    case trigger_kind::pass:
        // Like the list kind, but a list that begins with a number sends only that: 5 6 7 gives 5.
        // in.argv[0] exists because trigger_list drops empty lists.
        if (!in.selector)
            send_number(out, in);
        else if (in.is_list && in.argv[0].type != ATYPE_SYM)
            outlet_atoms(out, 1, in.argv);
        else
            send_symbol(out, in);
        break;
    }
}

static void fan_out(trigger* x, const trigger_input& in) {
    Sender x_lives(x);
    for (long i = x->count; i-- > 0;) {
        const trigger_entry& entry = x->entries[i];
        if (entry.kind == trigger_kind::integer) // the most usual ones need no table of kinds
            outlet_int(entry.out, in.integer);
        else
            send_entry(entry, in);
        // A receiver may have freed the object and its entries, so nothing of x is read after
        // that.
        if (!x_lives)
            return;
    }
}

static void trigger_int(trigger* x, long n) {
    fan_out(x, {.selector = nullptr, .integer = n, .number = (double)n});
}

static void trigger_float(trigger* x, double value) {
    fan_out(
        x,
        {.selector = nullptr, .integer = float_to_long(value), .number = value, .is_float = true});
}

static void trigger_list(trigger* x, symbol*, long argc, atom* argv) {
    // From 4 5 6, an integer outlet gets 4, a number outlet 4.0 and a list outlet all three. An
    // empty list is ignored, as there is no first element to read.
    if (argc)
        fan_out(x, {.selector = ps_,
                    .integer = long_of(argv[0]),
                    .number = float_of(argv[0]),
                    .is_list = true,
                    .argc = (short)argc,
                    .argv = argv});
}

static void trigger_anything(trigger* x, symbol* selector, long argc, atom* argv) {
    fan_out(x, {.selector = selector, .argc = (short)argc, .argv = argv});
}

static void trigger_bang(trigger* x) {
    // With bang as its selector, it leaves the list, name and pass outlets as the message "bang".
    fan_out(x, {.selector = ps_bang});
}

static void trigger_assist(trigger* x, void*, long kind, long index, char* text) {
    if (kind == ASSIST_INLET)
        return write_answer(text, "Message to be Fanned to Multiple Outputs");
    if (index < 0 || index >= x->count)
        return;
    static const char* const names[] = {"int", "float", "list", "symbol", "bang"};
    const trigger_entry& entry = x->entries[index];
    // Counts from the right: of three outlets, index 2 is order 1 and index 0 is order 3.
    const long order = x->count - index;
    switch (entry.kind) {
    case trigger_kind::constant_int:
        write_answer(text, "Output Order %ld (%ld)", order, entry.constant.value.as_long);
        break;
    case trigger_kind::constant_float:
        write_answer(text, "Output Order %ld (%f)", order, entry.constant.value.as_float);
        break;
    case trigger_kind::constant_symbol:
        write_answer(text, "Output Order %ld (%s)", order, entry.constant.value.as_sym->name);
        break;
    case trigger_kind::pass:
        write_answer(text, "Output Order %ld (anything)", order);
        break;
    default:
        // The other four kinds have cases above, so the index is 0 to 4, and names must follow the
        // order of the enum.
        write_answer(text, "Output Order %ld (%s)", order, names[(int)entry.kind]);
    }
}

extern "C" void trigger_initclass() {
    zubclass* c = class_new("trigger", (method)trigger_new, (method)trigger_free, sizeof(trigger),
                            nullptr, ATYPE_GIMME, 0);
    class_addmethod(c, (method)trigger_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)trigger_float, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)trigger_list, "list", ATYPE_GIMME, 0);
    class_addmethod(c, (method)trigger_bang, "bang", 0);
    class_addmethod(c, (method)trigger_anything, "anything", ATYPE_GIMME, 0);
    class_addmethod(c, (method)trigger_assist, "assist", ATYPE_CANT, 0);
    s_trigger_class = c;
    class_register("box"_sym, c);
    class_alias(c, "t"_sym);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

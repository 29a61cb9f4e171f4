// Writes what it gets to the console. Any thread.
#include "kernel/containers/dictobj.h"
#include "kernel/messaging/post.h"
#include "kernel/text/wholechars.h"
#include "objects/object_class.h"
#include "ui/console/zubwindow.h"
#include "ui/dialogs/popup.h"
#include "zub/atomlist.h"
#include "zub/atomtext.h"
#include "zub/attr.h"
#include "zub/clock.h"
#include "zub/sysmem.h"
#include "zub/translation.h"

#include <cstddef>
#include <cstdio>
#include <string>

// Turns each message into one text and posts it to the console. The handlers for bang, numbers,
// lists and other messages only build the text; print_line adds the time prefix, splits what is
// too long and shows the bubble. The attributes popup, time, deltatime and floatprecision are
// fields of the object that are read afresh for each message, so a change applies from the next
// one on.
enum { PRECISION_REGULAR, PRECISION_LOW, PRECISION_HIGH };

struct print {
    object ob;
    atom name;
    int8_t popup;
    void* bubble; // from when popup was first on: other threads may be showing something in it
    int8_t time;
    int8_t deltatime;
    double last; // when it posted, in milliseconds
    long floatprecision;
};

static zubclass* s_print_class;

static void print_free(print* x) {
    if (x->bubble)
        popup_free(x->bubble);
}

static void* print_new(symbol*, long argc, atom* argv) {
    auto* x = (print*)object_alloc(s_print_class);
    if (!x)
        return nullptr;
    // attr_args_offset counts the atoms before the first attribute. "print foo @popup 1" is
    // therefore named foo, while "print @popup 1" has an offset of 0 and gets the default name.
    x->name = attr_args_offset((short)argc, argv) ? argv[0] : symbol_value("print"_sym);
    attr_args_process(x, (short)argc, argv);
    return x;
}

static long print_setpopup(print* x, void*, long argc, atom* argv) {
    const bool on = argc && long_of(*argv);
    // The bubble is made before the flag is set, because print_line tests the flag and then uses
    // the bubble. Turning popup off keeps the bubble for the next time; only print_free gives it
    // back.
    if (on && !x->bubble)
        x->bubble = popup_new();
    x->popup = on;
    return KERR_NONE;
}

static std::string time_prefix(print* x) {
    // With both switches off, last stays as it is. The first interval after deltatime is turned on
    // therefore reaches back to the last message that had a prefix.
    if (!x->time && !x->deltatime)
        return {};
    double now = 0;
    scheduler_gettime(scheduler_fromobject(x), &now);
    // Stores the new time and takes the old one in a single step. If last was 1000 and now is
    // 1250, since is 250, and with both switches on the prefix reads "1250.0 ms 250.0 ms - ".
    const double since = now - std::exchange(x->last, now);
    // Room for two of the largest doubles, which have 309 digits before the point.
    char text[800];
    NumberLocale numbers;
    if (x->time && x->deltatime)
        snprintf(text, sizeof text, "%.1f ms %.1f ms - ", now, since);
    else
        snprintf(text, sizeof text, "%.1f ms - ", x->time ? now : since);
    return text;
}

// The console's lines end after so many bytes. Longer ones go on in the next.
constexpr size_t longest_line = 2048;

static void print_line(print* x, const std::string& text) {
    // The prefix counts towards the length and stands only in the first piece of a split line.
    std::string line = time_prefix(x) + text;
    while (line.size() > longest_line) {
        // Looks for the last space at index 2048 or before, so a piece never exceeds 2048 bytes. A
        // space at index 0 doesn't count, as it would give an empty piece. With 3000 bytes and
        // that space at 2040, the first piece has 2040 bytes, the space is dropped, and 959 bytes
        // remain. When a single word is cut, nothing is dropped.
        size_t end = line.rfind(' ', longest_line);
        const bool between = end != line.npos && end > 0;
        if (!between) // one word
            end = whole_characters(line.c_str(), longest_line);
        // The text goes in as an argument, since a percent sign in it would otherwise be read as a
        // format.
        object_post(x, "%s", line.substr(0, end).c_str());
        line.erase(0, end + between);
    }
    object_post(x, "%s", line.c_str());
    // The bubble gets the whole text, neither split nor with the time before it.
    if (x->popup)
        popup_show(x->bubble, x, text.c_str());
}

static std::string text_of(print* x, long argc, const atom* argv) {
    const long precision = x->floatprecision == PRECISION_LOW    ? ATOM_GETTEXT_PRECISION_2
                           : x->floatprecision == PRECISION_HIGH ? ATOM_GETTEXT_PRECISION_12
                                                                 : 0;
    long size = 0;
    // Being null, this makes atom_gettext allocate the text itself. The result is copied into a
    // string and then freed here; if there is no text, the string is empty.
    char* text = nullptr;
    atom_gettext(argc, argv, &size, &text, precision);
    std::string result = text ? text : "";
    sysmem_freeptr(text);
    return result;
}

static void print_bang(print* x) {
    print_line(x, "bang");
}

static void print_int(print* x, long n) {
    print_line(x, std::to_string(n));
}

static void print_float(print* x, double value) {
    // The longest result is 309 digits with a sign, a point and 12 decimals, which fits.
    char text[400];
    {
        NumberLocale numbers;
        snprintf(text, sizeof text, "%.*f",
                 x->floatprecision == PRECISION_LOW    ? 2
                 : x->floatprecision == PRECISION_HIGH ? 12
                                                       : 6,
                 value);
    }
    print_line(x, text);
}

static void print_list(print* x, symbol*, long argc, atom* argv) {
    print_line(x, text_of(x, argc, argv));
}

static void print_anything(print* x, symbol* selector, long argc, atom* argv) {
    std::string text = selector->name;
    // text_of gets only the arguments, so the selector is put before them here. Without arguments
    // no space is left at the end.
    if (argc)
        text += ' ' + text_of(x, argc, argv);
    print_line(x, text);
}

static void print_dictionary(print* x, symbol* name) {
    print_line(x, std::string("dictionary ") + name->name);
    // This line follows the name even if no such dictionary exists. A dictionary that is found
    // comes with a reference, which must be released once it has been posted.
    if (_dictionary* d = dictobj_findregistered_retain(name)) {
        object_postdictionary(x, d);
        dictobj_release(d);
    }
}

// A name that is not a symbol is turned into one by way of its text, so the argument 5 gives the
// symbol "5". The name "print" gives the empty symbol, whether it is the default or was typed.
static void print_postname(print* x, symbol** name) {
    if (x->name.type != ATYPE_SYM)
        *name = gensym(atom_string(&x->name));
    else
        *name = x->name.value.as_sym == "print"_sym ? ps_ : x->name.value.as_sym;
}

static void print_dblclick(print*) {
    zubwindowcontroller_showstandalone();
}

static void print_objectspecific_enumerate(print*, long* count, symbol*** items) {
    *items = (symbol**)sysmem_newptr(sizeof(symbol*));
    *count = *items ? 1 : 0;
    // If the allocation failed, the count is already 0 and there is nothing to fill.
    if (*items)
        (*items)[0] = gensym_tr("Show Output");
}

static void print_objectspecific_itemchosen(print* x) {
    zubwindow_showoutput(x);
}

static void print_assist(print*, void*, long, long, char* text) {
    write_answer(text, "%s", str_tr(" Anything to be Printed in Zub Window"));
}

static void describe(zubclass* c, const char* name, const char* label, const char* style) {
    const auto add = [=](const char* what, const char* value) {
        atom text = symbol_value(gensym(value));
        class_attr_addattr_atoms(c, name, what, ps_symbol, 0, 1, &text);
    };
    add("label", str_tr(label));
    add("style", style);
    add("category", str_tr("Behavior"));
    class_attr_addattr_parse(c, name, "default", ps_symbol, 0, "\"0\"");
    class_attr_addattr_parse(c, name, "basic", ps_symbol, 0, "\"1\"");
    class_attr_addattr_parse(c, name, "save", "long"_sym, 0, "2");
}

extern "C" void print_initclass() {
    zubclass* c = class_new("print", (method)print_new, (method)print_free, sizeof(print), nullptr,
                            ATYPE_GIMME, 0);
    class_addmethod(c, (method)print_bang, "bang", 0);
    class_addmethod(c, (method)print_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)print_float, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)print_list, "list", ATYPE_GIMME, 0);
    class_addmethod(c, (method)print_anything, "anything", ATYPE_GIMME, 0);
    class_addmethod(c, (method)print_dictionary, "dictionary", ATYPE_SYM, 0);
    class_addmethod(c, (method)print_dblclick, "dblclick", ATYPE_CANT, 0);
    class_addmethod(c, (method)print_postname, "postname", ATYPE_CANT, 0);
    class_addmethod(c, (method)print_objectspecific_enumerate, "objectspecific_enumerate",
                    ATYPE_CANT, 0);
    class_addmethod(c, (method)print_objectspecific_itemchosen, "objectspecific_itemchosen",
                    ATYPE_CANT, 0);
    class_addmethod(c, (method)print_assist, "assist", ATYPE_CANT, 0);

    // The type must agree with the field at the offset: "char" for int8_t, "long" for long.
    // Without a setter the value goes straight into the field; popup needs one because it may have
    // to create the bubble.
    const auto add = [c](const char* name, const char* type, size_t offset, method setter) {
        class_addattr(c, attr_offset_new(name, gensym(type), 0, nullptr, setter, (long)offset));
    };
    add("popup", "char", offsetof(print, popup), (method)print_setpopup);
    add("time", "char", offsetof(print, time), nullptr);
    add("deltatime", "char", offsetof(print, deltatime), nullptr);
    add("floatprecision", "long", offsetof(print, floatprecision), nullptr);
    describe(c, "popup", "Popup When Message Received", "onoff");
    describe(c, "time", "Print Message Time", "onoff");
    describe(c, "deltatime", "Print Time Between Messages", "onoff");
    describe(c, "floatprecision", "Float Precision", "enumindex");
    atom values[3];
    // The order must be that of the enum at the top, since floatprecision holds the index of the
    // chosen name: 1 is "low" and gives two decimals.
    const char* const names[] = {"regular", "low", "high"};
    for (int i = 0; i < 3; ++i)
        values[i] = symbol_value(gensym_tr(names[i]));
    class_attr_addattr_atoms(c, "floatprecision", "enumvals", ps_symbol, 0, 3, values);
    s_print_class = c;
    class_register("box"_sym, c);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// sprintf: puts what arrives into the places of a text, "sprintf voice %d: %.1f Hz".
//
// There is an inlet for each place, and the left one sends. The result leaves as a message, or as a
// single word with "@symout 1". The text belongs to users, so it is read here and never handed to
// the C library: %d %i %x, %f %e %g, %s and %% with flags, width and precision are places, all else
// stands as it is.
#include "zub.h"

#include <ctype.h>
#include <pthread.h>
#include <stdbool.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

// Fills a user's text with kept values and sends the result. At creation read_format finds the
// places once, and each gets a start value and, but for the first, an inlet of its own. A message
// writes into `values` from its inlet onwards, and at the left inlet goes on to sprintf_bang,
// which copies the values, has sprintf_eval build the text and sends it. The lock guards only
// `values`: the format, the places and their count stay as they are after creation.
enum { MOST_PLACES = 32, TEXT_SIZE = 4096, WIDEST = 999 };

typedef struct place {
    long start; // of the "%", in the format
    long end;   // behind the letter
    char conversion;
    // Room for each of the five flags once and the closing zero.
    char flags[6];
    int width;     // 0: none
    int precision; // -1: none
} place;

typedef struct sprintfbox {
    object ob;
    outlet* out;
    char* format;
    long count;
    place places[MOST_PLACES];
    pthread_mutex_t lock; // guards the next one
    atom values[MOST_PLACES];
    void* inlets[MOST_PLACES]; // all but the left one
    long symout;
} sprintfbox;

static zubclass* sprintf_class;

// --- The text

static int read_number(const char** at) {
    int n = 0;
    for (; isdigit((unsigned char)**at); ++*at)
        n = n * 10 + **at - '0' > WIDEST ? WIDEST : n * 10 + **at - '0';
    return n;
}

// Reads the place that begins with the "%" there. False when it is none.
static bool read_place(const char* at, place* p) {
    const char* const start = at++;
    memset(p, 0, sizeof(*p));
    p->precision = -1;
    // Repeated flags are kept once, or they would overrun `flags`. The test for the end of the
    // text is needed, as strchr also finds the closing zero.
    for (; *at && strchr("-+ 0#", *at); ++at)
        if (!strchr(p->flags, *at))
            p->flags[strlen(p->flags)] = *at;
    p->width = read_number(&at);
    // A point without digits means precision 0, as in C.
    if (*at == '.') {
        ++at;
        p->precision = read_number(&at);
    }
    // Length letters are dropped, so "%ld" is the same as "%d"; write_place adds the one it needs.
    while (*at == 'l')
        ++at;
    if (!*at || !strchr("dixfegs", *at))
        return false;
    p->conversion = *at;
    // Counted from the "%"; read_format makes it a position in the whole format.
    p->end = at + 1 - start;
    return true;
}

static void read_format(sprintfbox* x) {
    // Ends after MOST_PLACES places; whatever follows stays plain text.
    for (const char* at = x->format; (at = strchr(at, '%')) && x->count < MOST_PLACES;) {
        place* p = &x->places[x->count];
        // Skips both, or the second "%" could begin a place: "%%d" is the text "%d".
        if (at[1] == '%') {
            at += 2;
        } else if (read_place(at, p)) {
            // In "voice %d: %.1f Hz" the places are 6 to 8 and 10 to 14, the end not included.
            p->start = at - x->format;
            p->end += p->start;
            at = x->format + p->end;
            atom* a = &x->values[x->count++];
            // Start values of the fitting type, so a bang before any input writes 0 or, for %s,
            // nothing.
            if (strchr("dix", p->conversion))
                atom_setlong(a, 0);
            else if (p->conversion == 's')
                atom_setsym(a, gensym(""));
            else
                atom_setfloat(a, 0);
        } else {
            // Only one step, as a place may begin right behind: in "%5%d" the "%5" is text and
            // "%d" a place.
            ++at;
        }
    }
}

static void write_place(const place* p, const atom* value, char* text, size_t size) {
    // Built from what was understood, so it takes exactly one value of the type that follows.
    char format[64], precision[16] = "";
    char width[16] = "";
    // Width 0 is left out, while precision 0 has to be written, as "%.0f" differs from "%f".
    if (p->width)
        snprintf(width, sizeof(width), "%d", p->width);
    if (p->precision >= 0)
        snprintf(precision, sizeof(precision), ".%d", p->precision);
    const bool whole = strchr("dix", p->conversion) != NULL;
    // The "l" fits the long that is passed below: "%05d" becomes "%05ld".
    snprintf(format, sizeof(format), "%%%s%s%s%s%c", p->flags, width, precision, whole ? "l" : "",
             p->conversion);
    if (whole) {
        snprintf(text, size, format, (long)atom_getlong(value));
    } else if (p->conversion != 's') {
        snprintf(text, size, format, atom_getfloat(value));
    } else {
        // Any atom may arrive for %s, so numbers are turned into text first. The text is allocated
        // and has to be freed here.
        long length = 0;
        char* word = NULL;
        atom_gettext(1, value, &length, &word, ATOM_GETTEXT_SYM_NO_QUOTE | ATOM_GETTEXT_SIXDIGITS);
        snprintf(text, size, format, word ? word : "");
        if (word)
            sysmem_freeptr(word);
    }
}

// Cuts what does not fit into TEXT_SIZE and closes the text each time. `text` must be closed
// already, since its length is measured.
static void append(char* text, const char* from, long length) {
    const size_t used = strlen(text), room = TEXT_SIZE - 1 - used;
    const size_t taken = (size_t)length < room ? (size_t)length : room;
    memcpy(text + used, from, taken);
    text[used + taken] = 0;
}

// "%%" is one.
static void append_literal(char* text, const char* from, const char* end) {
    while (from < end) {
        append(text, from, 1);
        // One "%" was copied, so a pair is stepped over whole: "100%% wet" becomes "100% wet". The
        // pair has to lie before `end`.
        from += from[0] == '%' && from + 1 < end && from[1] == '%' ? 2 : 1;
    }
}

// `text` needs room for TEXT_SIZE characters. With fewer values than places, the remaining places
// stay as written: "%d %d" with only 5 gives "5 %d".
static void sprintf_eval(sprintfbox* x, char* text, long count, const atom* values) {
    const char* at = x->format;
    *text = 0;
    for (long i = 0; i < x->count && i < count; ++i) {
        char value[TEXT_SIZE];
        append_literal(text, at, x->format + x->places[i].start);
        write_place(&x->places[i], values + i, value, sizeof(value));
        append(text, value, (long)strlen(value));
        at = x->format + x->places[i].end;
    }
    append_literal(text, at, x->format + strlen(x->format));
}

// The caller frees the atoms with sysmem_freeptr.
static void sprintf_getargs(sprintfbox* x, long* count, atom** atoms) {
    *count = 0;
    *atoms = x->count ? (atom*)sysmem_newptr(x->count * sizeof(atom)) : NULL;
    // No places or no memory: the caller gets a count of 0 and null.
    if (!*atoms)
        return;
    pthread_mutex_lock(&x->lock);
    memcpy(*atoms, x->values, x->count * sizeof(atom));
    pthread_mutex_unlock(&x->lock);
    *count = x->count;
}

// An edit makes the box anew: the values go along.
static void sprintf_appendprogress(sprintfbox* x, _dictionary* d) {
    long count = 0;
    atom* values = NULL;
    sprintf_getargs(x, &count, &values);
    if (!values)
        return;
    dictionary_appendatoms(d, gensym("values"), count, values);
    sysmem_freeptr(values);
}

static void sprintf_takeprogress(sprintfbox* x, _dictionary* d) {
    long count = 0;
    atom* values = NULL;
    // Values are taken over only when the edited text has as many places as before; their types
    // need not fit, as write_place converts them.
    if (dictionary_getatoms(d, gensym("values"), &count, &values) || count != x->count)
        return;
    pthread_mutex_lock(&x->lock);
    memcpy(x->values, values, count * sizeof(atom));
    pthread_mutex_unlock(&x->lock);
}

// --- Messages. The receivers may free the box: sending comes last.

static void sprintf_bang(sprintfbox* x) {
    char text[TEXT_SIZE];
    atom values[MOST_PLACES];
    // Copies and unlocks before sending, because a receiver may send back into this box, which
    // takes the same lock.
    pthread_mutex_lock(&x->lock);
    memcpy(values, x->values, sizeof(values));
    pthread_mutex_unlock(&x->lock);
    sprintf_eval(x, text, x->count, values);
    if (x->symout) {
        atom word;
        atom_setsym(&word, gensym(text));
        outlet_anything(x->out, gensym("symbol"), 1, &word);
        return;
    }
    long count = 0;
    atom* atoms = NULL;
    // The text is split into atoms again, so numbers leave as numbers. An empty text sends
    // nothing.
    if (!atom_setparse(&count, &atoms, text) && count > 0)
        outlet_atoms(x->out, (short)count, atoms);
    if (atoms)
        sysmem_freeptr(atoms);
}

static void sprintf_take(sprintfbox* x, long argc, const atom* argv) {
    const long inlet = proxy_getinlet(x);
    pthread_mutex_lock(&x->lock);
    // Fills from the inlet to the right and drops the surplus: with three places, "1 2" at the
    // second inlet sets the second and third.
    for (long i = 0; i < argc && inlet + i < x->count; ++i)
        x->values[inlet + i] = argv[i];
    pthread_mutex_unlock(&x->lock);
    if (!inlet)
        sprintf_bang(x);
}

static void sprintf_int(sprintfbox* x, long value) {
    atom a;
    atom_setlong(&a, value);
    sprintf_take(x, 1, &a);
}

static void sprintf_float(sprintfbox* x, double value) {
    atom a;
    atom_setfloat(&a, value);
    sprintf_take(x, 1, &a);
}

static void sprintf_list(sprintfbox* x, symbol* selector, long argc, atom* argv) {
    sprintf_take(x, argc, argv);
}

static void sprintf_anything(sprintfbox* x, symbol* selector, long argc, atom* argv) {
    atom all[MOST_PLACES];
    // Leaves one slot free for the selector.
    long count = argc < MOST_PLACES - 1 ? argc : MOST_PLACES - 1;
    // "symbol foo" brings the word foo alone, while in "foo 1 2" the selector is itself the first
    // value and the arguments follow it.
    const bool word = selector == gensym("symbol") && argc > 0;
    if (!word)
        atom_setsym(all, selector);
    if (count > 0)
        memcpy(all + !word, argv, count * sizeof(atom));
    sprintf_take(x, count + !word, all);
}

static void sprintf_assist(sprintfbox* x, void* box, long kind, long index, char* text) {
    if (kind == ASSIST_OUTLET)
        strncpy_zero(text, "Text", 512);
    else if (index < x->count)
        snprintf(text, 512, "Value for %.*s%s",
                 (int)(x->places[index].end - x->places[index].start),
                 x->format + x->places[index].start, index ? "" : ", Sends the Text");
    else
        strncpy_zero(text, "Bang Sends the Text", 512);
}

// --- Life

static void sprintf_free(sprintfbox* x) {
    for (long i = 1; i < x->count; ++i)
        if (x->inlets[i])
            object_free(x->inlets[i]);
    if (x->format)
        sysmem_freeptr(x->format);
    pthread_mutex_destroy(&x->lock);
}

static void* sprintf_new(symbol* name, long argc, atom* argv) {
    sprintfbox* x = object_alloc(sprintf_class);
    if (!x)
        return NULL;
    // Before anything can fail, since sprintf_free destroys the lock.
    pthread_mutex_init(&x->lock, NULL);
    const long count = attr_args_offset((short)argc, argv);
    long size = 0;
    if (count > 0)
        atom_gettext(count, argv, &size, &x->format,
                     ATOM_GETTEXT_SYM_NO_QUOTE | ATOM_GETTEXT_EXACT);
    // Without arguments the format is an empty text, so the other functions need no test for null.
    if (!x->format)
        x->format = sysmem_newptrclear(1);
    if (!x->format) {
        object_free(x);
        return NULL;
    }
    read_format(x);
    // From right to left, so the inlets stand in the order of the places. The first place uses the
    // box's own inlet.
    for (long i = x->count - 1; i > 0; --i)
        x->inlets[i] = proxy_new(x, i, NULL);
    x->out = outlet_new(x, NULL);
    attr_args_process(x, (short)argc, argv);
    return x;
}

void ext_main(void* bundle) {
    zubclass* c = class_new("sprintf", (method)sprintf_new, (method)sprintf_free,
                            sizeof(sprintfbox), NULL, ATYPE_GIMME, 0);
    class_addmethod(c, (method)sprintf_bang, "bang", 0);
    class_addmethod(c, (method)sprintf_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)sprintf_float, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)sprintf_list, "list", ATYPE_GIMME, 0);
    class_addmethod(c, (method)sprintf_anything, "anything", ATYPE_GIMME, 0);
    class_addmethod(c, (method)sprintf_getargs, "getargs", ATYPE_CANT, 0);
    class_addmethod(c, (method)sprintf_eval, "eval", ATYPE_CANT, 0);
    class_addmethod(c, (method)sprintf_appendprogress, "appendprogress", ATYPE_CANT, 0);
    class_addmethod(c, (method)sprintf_takeprogress, "takeprogress", ATYPE_CANT, 0);
    class_addmethod(c, (method)sprintf_assist, "assist", ATYPE_CANT, 0);
    class_addattr(
        c, attr_offset_new("symout", gensym("long"), 0, NULL, NULL, offsetof(sprintfbox, symout)));
    class_attr_addattr_parse(c, "symout", "label", gensym("symbol"), 0, "\"Send One Word\"");
    class_attr_addattr_parse(c, "symout", "category", gensym("symbol"), 0, "Behavior");
    class_attr_addattr_parse(c, "symout", "style", gensym("symbol"), 0, "onoff");
    class_attr_addattr_parse(c, "symout", "save", gensym("long"), 0, "2");
    class_attr_addattr_parse(c, "symout", "default", gensym("long"), 0, "0");
    class_register(gensym("box"), c);
    sprintf_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// yaml: reads dictionaries from YAML files and writes them there. dict boxes ask for it.
#include "zub.h"

#include <errno.h>
#include <locale.h>
#include <math.h>
#include <stdbool.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <strings.h>
#include <yaml.h>

static zubclass* yaml_class;

// Reading and writing both call themselves for each level, so this also limits how much stack they
// use.
enum { DEEPEST = 1000 }; // maps and lists in each other

// --- Reading

// A small file can name one list a thousand times, in lists that it names a thousand times. So
// there is an end to what is made. The same goes for long texts.
typedef struct reading {
    yaml_document_t document;
    long left; // values and bytes of texts that may still be made
} reading;

static bool read_node(reading* r, int index, long depth, atom* value);

// The words must end with NULL: the loop stops there, and it is that NULL which turns into false.
static bool is_one_of(const char* text, const char* const* words) {
    while (*words && strcmp(*words, text))
        ++words;
    return *words;
}

// What a word means that isn't in quotes. False: only itself.
static bool read_plain(const char* text, atom* value) {
    static const char* const nothing[] = {"", "~", "null", "Null", "NULL", NULL};
    static const char* const yes[] = {"true", "True", "TRUE", NULL};
    static const char* const no[] = {"false", "False", "FALSE", NULL};
    // The zeroed atom is already the answer for the words in nothing.
    memset(value, 0, sizeof *value);
    if (is_one_of(text, nothing))
        return true;
    // There is no type of its own for these: true becomes the integer 1 and false 0, and
    // write_atom later writes them as 1 and 0.
    if (is_one_of(text, yes) || is_one_of(text, no)) {
        atom_setlong(value, is_one_of(text, yes));
        return true;
    }
    static const char* const infinite[] = {".inf", ".Inf", ".INF", "+.inf", "+.Inf", "+.INF", NULL};
    static const char* const negative[] = {"-.inf", "-.Inf", "-.INF", NULL};
    static const char* const none[] = {".nan", ".NaN", ".NAN", NULL};
    if (is_one_of(text, infinite) || is_one_of(text, negative) || is_one_of(text, none)) {
        atom_setfloat(value, is_one_of(text, none)       ? NAN
                             : is_one_of(text, infinite) ? INFINITY
                                                         : -INFINITY);
        return true;
    }
    // strtod alone would also take "inf", "nan" and "0x1F". So a number needs at least one digit
    // and no characters but these; "-" and "12:30" stay texts.
    if (!strpbrk(text, "0123456789") || text[strspn(text, "+-.0123456789eE")])
        return false;
    // Without a point or an exponent it is an integer: "12" is a long, "12.0" and "1e5" are
    // floats.
    bool whole = !text[strspn(text, "+-0123456789")];
    char* end;
    if (whole) {
        // strtol sets errno when a number is too large but doesn't clear it, so an old ERANGE
        // would spoil a good number.
        errno = 0;
        long number = strtol(text, &end, 10);
        if (errno == ERANGE)
            return false; // as a text it keeps all of its digits
        atom_setlong(value, number);
    } else {
        // In a locale with a decimal comma, strtod would stop at the point of "1.5". uselocale
        // changes the calling thread only, and the locale from before must be back before this one
        // is freed.
        locale_t c = newlocale(LC_ALL_MASK, "C", NULL), before = uselocale(c); // for the point
        atom_setfloat(value, strtod(text, &end));
        uselocale(before);
        freelocale(c);
    }
    // All of the text has to be used up. "10-20" passes the tests above, but strtol stops at the
    // second "-", so it is a text. By then value already holds 10, so after false the caller has
    // to set it anew.
    return !*end;
}

// Frees the objects in the atoms as well as the array. It is for atoms that no dictionary or
// atomarray has taken over yet.
static void free_atoms(long count, atom* atoms) {
    for (long i = 0; i < count; ++i)
        if (atoms[i].type == ATYPE_OBJ)
            object_free(atoms[i].value.as_obj);
    if (atoms)
        sysmem_freeptr(atoms);
}

// On true the caller owns the array and the objects in it. On false nothing is left to free, and
// atoms points to memory that is gone.
static bool read_list(reading* r, const yaml_node_t* node, long depth, long* count, atom** atoms) {
    long size = node->data.sequence.items.top - node->data.sequence.items.start;
    *count = 0;
    *atoms = sysmem_newptr((uint64_t)(size + 1) * sizeof(atom));
    // The one atom more than size keeps the request above zero for an empty list, so NULL here
    // does mean a failure.
    if (!*atoms)
        return false;
    // count goes up only after an item is complete. When the third item fails it is 2, and just
    // those two are freed.
    for (; *count < size; ++*count)
        if (!read_node(r, node->data.sequence.items.start[*count], depth + 1, *atoms + *count)) {
            free_atoms(*count, *atoms);
            return false;
        }
    return true;
}

// Returns a dictionary that the caller owns, or NULL if anything in it can't be read: one bad item
// gives up the whole map. Keys have to be scalars, and a key such as 12 is taken as the text "12",
// without read_plain.
static _dictionary* read_map(reading* r, const yaml_node_t* node, long depth) {
    _dictionary* d = dictionary_new();
    for (yaml_node_pair_t* pair = node->data.mapping.pairs.start;
         d && pair < node->data.mapping.pairs.top; ++pair) {
        yaml_node_t* key = yaml_document_get_node(&r->document, pair->key);
        yaml_node_t* item = yaml_document_get_node(&r->document, pair->value);
        bool read = key && item && key->type == YAML_SCALAR_NODE;
        if (read) {
            symbol* name = gensym((const char*)key->data.scalar.value);
            // A list right under a key becomes the atoms of that entry, without an atomarray
            // around them. It doesn't pass through read_node, so the count in left and the depth
            // are checked here.
            if (item->type == YAML_SEQUENCE_NODE) {
                long count;
                atom* atoms;
                read = --r->left > 0 && depth < DEEPEST &&
                       read_list(r, item, depth + 1, &count, &atoms);
                if (read) {
                    dictionary_appendatoms(d, name, count, atoms);
                    // Only the array goes. The objects in it belong to the dictionary now and are
                    // freed with it.
                    sysmem_freeptr(atoms);
                }
            } else {
                atom value;
                read = read_node(r, pair->value, depth + 1, &value);
                if (read)
                    dictionary_appendatom(d, name, &value);
            }
        }
        if (!read) {
            object_free(d);
            return NULL;
        }
    }
    return d;
}

// Makes one atom from a node and calls read_map and read_list for what is inside it. When it
// returns false, value owns nothing, so callers free only the atoms before it.
static bool read_node(reading* r, int index, long depth, atom* value) {
    yaml_node_t* node = yaml_document_get_node(&r->document, index);
    memset(value, 0, sizeof *value);
    // An alias leads to the same node as its anchor, so a node costs again each time it is named.
    // A list that names itself would never end without these two limits.
    if (!node || --r->left < 0 || depth > DEEPEST)
        return false;
    if (node->type == YAML_SCALAR_NODE) {
        const char* text = (const char*)node->data.scalar.value;
        // Only words without quotes can be numbers or the like: 12 is an integer, "12" in quotes
        // is a text.
        if (node->data.scalar.style == YAML_PLAIN_SCALAR_STYLE && read_plain(text, value))
            return true;
        // A text costs its length on top of the one for its node, so a long one that is named
        // again and again uses up left soon.
        r->left -= (long)node->data.scalar.length;
        if (r->left < 0)
            return false;
        atom_setobj(value, string_new(text));
        return true;
    }
    if (node->type == YAML_MAPPING_NODE) {
        _dictionary* d = read_map(r, node, depth);
        atom_setobj(value, d);
        // NULL turns into false here, and the atom with the empty pointer is not used.
        return d;
    }
    long count;
    atom* atoms;
    if (!read_list(r, node, depth, &count, &atoms))
        return false;
    _atomarray* list = atomarray_new(count, atoms);
    // Until there is an atomarray, the objects still belong to this function and go with the
    // array.
    if (!list) {
        free_atoms(count, atoms);
        return false;
    }
    // With this flag the objects are freed along with the list. From here on only the plain array
    // is left to free.
    atomarray_flags(list, ATOMARRAY_FLAG_FREECHILDREN);
    sysmem_freeptr(atoms);
    atom_setobj(value, list);
    return true;
}

// Returns 0 and a dictionary that the caller has to free, or an error code with d at NULL.
static long yaml_read(void* x, const char* name, long path, _dictionary** d) {
    sysfile* file;
    sysmem_handle text = NULL;
    *d = NULL;
    long code = path_opensysfile(name, (t_pathid)path, &file, SYSFILE_READ);
    if (code)
        return code;
    code = sysfile_readtohandle(file, &text);
    sysfile_close(file);
    if (code || !text)
        return code ? code : KERR_OUT_OF_MEMORY;
    // The limit grows with the file: 1000 bytes of YAML may become 14000 values and bytes. A file
    // without aliases stays far below it.
    reading r = {.left = 10000 + 4 * (long)sysmem_handlesize(text)};
    yaml_parser_t parser;
    yaml_parser_initialize(&parser);
    // The parser reads straight from this memory, so text may not be freed or resized before the
    // parser is deleted.
    yaml_parser_set_input_string(&parser, (const unsigned char*)*text, sysmem_handlesize(text));
    code = KERR_GENERIC;
    if (yaml_parser_load(&parser, &r.document)) {
        yaml_node_t* root = yaml_document_get_root_node(&r.document);
        if (root && root->type == YAML_MAPPING_NODE)
            *d = read_map(&r, root, 0);
        else
            error("%s: no map of keys and values", name);
        // read_map can fail too, at a limit or at a key that is no scalar. The nodes belong to the
        // document, so it is deleted only after read_map is done with them.
        code = *d ? 0 : KERR_GENERIC;
        yaml_document_delete(&r.document);
    } else {
        // The parser counts lines from 0, people from 1.
        error("%s, line %ld: %s", name, (long)parser.problem_mark.line + 1,
              parser.problem ? parser.problem : "no YAML");
    }
    yaml_parser_delete(&parser);
    sysmem_freehandle(text);
    return code;
}

// --- Writing. The emitter frees events that it refuses, too.

static int write_out(void* text, unsigned char* bytes, size_t count) {
    return !sysmem_ptrandhand(bytes, text, count);
}

// Without quotes, somebody would read a text as something else: numbers have many forms, among them
// 0x1F, 1_000 and 12:30, dates begin with digits, too, and older readers take "no" for false.
static bool needs_quotes(const char* text) {
    static const char* const words[] = {"y",    "n",     "yes",  "no", "on", "off",
                                        "true", "false", "null", "=",  "<<", NULL};
    atom meaning;
    for (const char* const* word = words; *word; ++word)
        if (!strcasecmp(text, *word))
            return true;
    // Signs and points in front are skipped, so "-5" and ".5" get quotes as well as "5". It is
    // stricter than read_plain: "3 apples" gets them, too.
    const char* number = text + strspn(text, "+-.");
    // read_plain finds the rest, such as "", "~" and ".inf". What it puts into meaning isn't
    // needed.
    return (*number >= '0' && *number <= '9') || read_plain(text, &meaning);
}

// istext is false for numbers and null, which must stay without quotes to be read as such again.
// For other texts the emitter picks the style and adds quotes where YAML itself needs them, as in
// "a: b".
static bool write_scalar(yaml_emitter_t* to, const char* text, bool istext) {
    yaml_event_t event;
    yaml_scalar_style_t style =
        istext && needs_quotes(text) ? YAML_DOUBLE_QUOTED_SCALAR_STYLE : YAML_ANY_SCALAR_STYLE;
    return yaml_scalar_event_initialize(&event, NULL, NULL, (const unsigned char*)text,
                                        (int)strlen(text), 1, 1, style) &&
           yaml_emitter_emit(to, &event);
}

static bool write_map(yaml_emitter_t* to, _dictionary* d, long depth);
static bool write_list(yaml_emitter_t* to, long count, atom* atoms, long depth);

// The counterpart of read_node. Each map or list inside another goes one deeper, and write_map and
// write_list do the check, which also ends structures that contain themselves.
static bool write_atom(yaml_emitter_t* to, const atom* a, long depth) {
    if (a->type == ATYPE_OBJ) {
        long count = 0;
        atom* atoms = NULL;
        if (atomisdictionary(a))
            return write_map(to, a->value.as_obj, depth + 1);
        if (atomisstring(a)) {
            const char* text = string_getptr(a->value.as_obj);
            return write_scalar(to, text ? text : "", true);
        }
        // Other objects have no form in YAML. A null keeps their place, so the items after them
        // don't move up.
        if (!atomisatomarray(a))
            return write_scalar(to, "null", false);
        atomarray_getatoms(a->value.as_obj, &count, &atoms);
        return write_list(to, count, atoms, depth + 1);
    }
    if (a->type == ATYPE_SYM)
        return write_scalar(to, a->value.as_sym->name, true);
    if (a->type == ATYPE_NOTHING)
        return write_scalar(to, "null", false);
    if (a->type == ATYPE_FLOAT && !isfinite(a->value.as_float))
        return write_scalar(to,
                            isnan(a->value.as_float)  ? ".nan"
                            : a->value.as_float > 0.0 ? ".inf"
                                                      : "-.inf",
                            false);
    if (a->type == ATYPE_FLOAT) {
        char number[64];
        locale_t c = newlocale(LC_ALL_MASK, "C", NULL), before = uselocale(c);
        snprintf(number, sizeof number, "%.17g", a->value.as_float);
        // 17 digits are enough for each double, but they look odd: 0.1 becomes
        // 0.10000000000000001. The form with 15 digits, 0.1, is taken if it reads back as the same
        // number.
        if (strtod(number, NULL) == a->value.as_float) {
            char shorter[64];
            snprintf(shorter, sizeof shorter, "%.15g", a->value.as_float);
            if (strtod(shorter, NULL) == a->value.as_float)
                strcpy(number, shorter);
        }
        uselocale(before);
        freelocale(c);
        // 5.0 is printed as "5" and gets its ".0" back. 1e+20 has an "e" and is read as a float
        // without it.
        if (!strpbrk(number, ".e"))
            strcat(number, ".0"); // or it would be read as an integer
        return write_scalar(to, number, false);
    }
    long size = 0;
    char* text = NULL;
    if (atom_gettext(1, a, &size, &text, ATOM_GETTEXT_NO_ESCAPE))
        return false;
    // Integers stay bare. What else comes here is written as a text, with quotes if it needs them.
    bool written = write_scalar(to, text, a->type != ATYPE_LONG);
    sysmem_freeptr(text);
    return written;
}

static bool write_list(yaml_emitter_t* to, long count, atom* atoms, long depth) {
    yaml_event_t event;
    bool written =
        depth < DEEPEST &&
        yaml_sequence_start_event_initialize(&event, NULL, NULL, 1, YAML_ANY_SEQUENCE_STYLE) &&
        yaml_emitter_emit(to, &event);
    for (long i = 0; written && i < count; ++i)
        written = write_atom(to, atoms + i, depth);
    return written && yaml_sequence_end_event_initialize(&event) && yaml_emitter_emit(to, &event);
}

static bool write_map(yaml_emitter_t* to, _dictionary* d, long depth) {
    yaml_event_t event;
    long keycount = 0;
    symbol** keys = NULL;
    bool written =
        depth < DEEPEST &&
        yaml_mapping_start_event_initialize(&event, NULL, NULL, 1, YAML_BLOCK_MAPPING_STYLE) &&
        yaml_emitter_emit(to, &event);
    // The keys are fetched even if the start failed. The loop then does nothing, and they are
    // freed below all the same.
    dictionary_getkeys_ordered(d, &keycount, &keys);
    for (long i = 0; written && i < keycount; ++i) {
        long count = 0;
        atom* atoms = NULL;
        dictionary_getatoms_ext(d, keys[i], 0, &count, &atoms);
        // One value stands alone, but a list of one must remain a list: [5] may not turn into 5.
        // An entry without values becomes an empty list.
        written = write_scalar(to, keys[i]->name, true) &&
                  (count == 1 && !dictionary_entryisatomarray(d, keys[i])
                       ? write_atom(to, atoms, depth)
                       : write_list(to, count, atoms, depth));
    }
    if (keys)
        dictionary_freekeys(d, keycount, keys);
    return written && yaml_mapping_end_event_initialize(&event) && yaml_emitter_emit(to, &event);
}

// The whole YAML is made in memory first, and the file is touched only if each step worked.
static long yaml_write(void* x, _dictionary* d, const char* name, long path) {
    sysmem_handle text = sysmem_newhandle(0);
    yaml_emitter_t to;
    yaml_event_t event;
    if (!text)
        return KERR_OUT_OF_MEMORY;
    yaml_emitter_initialize(&to);
    yaml_emitter_set_output(&to, write_out, text);
    // Letters beyond ASCII are written as they are, not as escapes, and the width of -1 keeps long
    // texts from being broken into lines.
    yaml_emitter_set_unicode(&to, 1);
    yaml_emitter_set_width(&to, -1);
    // The emitter takes events in this order only: stream, document, the map, and the ends in
    // reverse. The first failure skips the rest.
    bool written = yaml_stream_start_event_initialize(&event, YAML_UTF8_ENCODING) &&
                   yaml_emitter_emit(&to, &event) &&
                   yaml_document_start_event_initialize(&event, NULL, NULL, NULL, 1) &&
                   yaml_emitter_emit(&to, &event) && write_map(&to, d, 0) &&
                   yaml_document_end_event_initialize(&event, 1) &&
                   yaml_emitter_emit(&to, &event) && yaml_stream_end_event_initialize(&event) &&
                   yaml_emitter_emit(&to, &event);
    yaml_emitter_delete(&to);
    // The old file stays when this fails.
    long code = written && !writefromhandle(name, (short)path, text) ? 0 : KERR_GENERIC;
    sysmem_freehandle(text);
    return code;
}

static void* yaml_new(symbol* name, long argc, atom* argv) {
    return object_alloc(yaml_class);
}

void ext_main(void* bundle) {
    zubclass* c = class_new("yaml", (method)yaml_new, NULL, sizeof(object), NULL, ATYPE_GIMME, 0);
    class_addmethod(c, (method)yaml_read, "dictionary_yamlread", ATYPE_CANT, 0);
    class_addmethod(c, (method)yaml_write, "dictionary_yamlwrite", ATYPE_CANT, 0);
    class_register(gensym("nobox"), c);
    // yaml_new allocates from this, so it has to be set before the first object is made.
    yaml_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

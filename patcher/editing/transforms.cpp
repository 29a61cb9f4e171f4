// A box turned into one of another class that keeps what both know.
#include "zub/transforms.h"

#include "kernel/attributes/attributevalue.h"
#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/text/atomtext.h"
#include "patcher/inspecting/attributequeries.h"
#include "patcher/saving/patcherfile.h"
#include "zub/atom.h"
#include "zub/atomtext.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/format.h"
#include "zub/jbox.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <cstring>
#include <string>
#include <string_view>

// The texts are attributes of the method's own object, not of the class, so each transform carries
// its own.
static void add_text(void* method, const char* name, const char* text) {
    atom value;
    atom_setsym(&value, gensym(text));
    object_addattr_atoms(method, name, "symbol"_sym, 0, 1, &value);
}

void class_addtransform(zubclass* c, method transform, const char* name, const char* enabler,
                        const char* label, const char* text) {
    main_thread_only();
    // Has to come first, as the texts below are attached to the method object that this creates.
    // Without a function of its own, a transform is answered by object_transform_parse, which
    // needs the text.
    class_addmethod(c, transform ? transform : (method)object_transform_parse, name, ATYPE_CANT, 0);
    void* const method = class_getmethod_object(c, gensym(name));
    if (!method)
        return;
    if (text)
        add_text(method, "transform", text);
    add_text(method, "transformlabel", label);
    if (enabler)
        add_text(method, "transformenabler", enabler);
}

long object_transform_parse(void* box, symbol* name, _dictionary** result) {
    main_thread_only();
    *result = nullptr;
    // The name under which the method was called leads to its object and so to its text. This lets
    // one function serve many transforms. Without a text the result stays null, which is no error.
    void* const method = class_getmethod_object(object_class(box), name);
    symbol* const text = method && object_attr_get(method, "transform"_sym)
                             ? object_attr_getsym(method, "transform"_sym)
                             : nullptr;
    if (text)
        *result = dictionary_sprintf("%s", text->name);
    return KERR_NONE;
}

// Attributes become arguments.

enum family { OTHER, MATRIX, DRAWING };

static family family_of(std::string_view text) {
    // The longer prefix is tested first, since a name with "vbl.gl." also starts with "vbl." and
    // would count as MATRIX.
    return text.starts_with("vbl.gl.") ? DRAWING : text.starts_with("vbl.") ? MATRIX : OTHER;
}

static bool is_rotation(symbol* name) {
    return name == "rotate"_sym || name == "rotatexyz"_sym || name == "quat"_sym;
}

// No value, and an empty text, leave what was typed.
static void take_value(void* x, symbol* name, _dictionary* arguments) {
    const AttributeValue value(x, name);
    const bool empty =
        value.count == 1 && value.atoms->type == ATYPE_SYM && value.atoms->value.as_sym == ps_;
    if (value.count > 0 && !empty)
        dictionary_appendatoms_flags(arguments, name, value.count, value.atoms, KFLAG_CLONE);
}

static void take_changed(void* x, family kind, _dictionary* arguments) {
    long count = 0;
    symbol** names = nullptr;
    bool rotated = false;
    object_attr_getnames(x, &count, &names);
    for (long i = 0; i < count; ++i) {
        symbol* const name = names[i];
        // An attribute is taken if it can be set and was typed, changed or frozen. For the DRAWING
        // family the two about bounds are passed over, so they stay only as typed.
        if (!object_attr_usercanset(x, name) ||
            (kind == DRAWING && (name == "boundcalc"_sym || name == "bounds"_sym)) ||
            (!dictionary_hasentry(arguments, name) && !object_attr_getdirty(x, name) &&
             !object_attr_frozen(x, name)))
            continue;
        take_value(x, name, arguments);
        rotated |= kind == DRAWING && is_rotation(name);
    }
    if (names)
        sysmem_freeptr(names);
    if (!rotated) // one of the three ways to say it is enough
        return;
    // Whichever of the three was found, "rotatexyz" alone remains: a typed "quat" is forgotten and
    // the present rotation is read in its place.
    forget_entries(arguments, {"rotate"_sym, "quat"_sym});
    if (!dictionary_hasentry(arguments, "rotatexyz"_sym))
        take_value(x, "rotatexyz"_sym, arguments);
}

// What was typed before the first attribute.
static std::string without_attributes(const char* typed, long atoms_before) {
    char token[READATOM_TOKEN_SIZE];
    auto* text = (char*)typed;
    const long length = (long)strlen(typed);
    long end = 0;
    atom skipped;
    // Each atom read moves the end forward. For "foo 1 2 @bar 3" and three atoms it stops after
    // the 2. Cutting the typed text keeps its spelling, which writing the atoms anew might not.
    while (atoms_before-- > 0 && readatom(token, &text, &end, length, &skipped)) {
    }
    std::string result(typed, (size_t)end);
    // If there are only spaces, npos + 1 is 0 and the text becomes empty.
    result.erase(result.find_last_not_of(' ') + 1);
    return result;
}

static std::string text_of(_dictionary* arguments) {
    std::string result;
    for (const linklistelem* e = arguments->order->head; e; e = e->next) {
        symbol* const key = ((_dictionary_entry*)e->thing)->key;
        long count = 0;
        atom* atoms = nullptr;
        // Zero means that the atoms were found. An entry "size" with 320 and 240 adds " @size 320
        // 240", and the leading space parts it from what is before it.
        if (!dictionary_getatoms(arguments, key, &count, &atoms))
            result += " @" + std::string(key->name) + " " + message_text(count, atoms);
    }
    return result;
}

long object_transform_changedattrs(void* box, symbol*, _dictionary** result) {
    main_thread_only();
    *result = nullptr;
    auto* const x = (_jbox*)box;
    // Needs both the object in the box and its text field. Without typed text the result stays
    // null.
    const auto* const typed = x->firstin && x->textfield
                                  ? (const char*)object_method(x->textfield, "getptr"_sym)
                                  : nullptr;
    _dictionary* const arguments = typed ? new_record() : nullptr;
    if (!arguments)
        return KERR_NONE;
    long count = 0, offset = 0;
    atom* atoms = nullptr;
    if (!atom_setparse(&count, &atoms, typed)) {
        // The number of atoms before the first attribute. "foo 1 @bar 2" has four atoms and gives
        // 2, so the last two fill the dictionary. The same number then tells without_attributes
        // where to cut.
        offset = attr_args_offset((short)count, atoms);
        attr_args_dictionary(arguments, (short)(count - offset), atoms + offset);
        sysmem_freeptr(atoms);
    }
    const std::string text = without_attributes(typed, offset);
    // Runs after the typed attributes are in, because having been typed is one reason to take an
    // attribute, and its present value then replaces the typed one.
    take_changed(x->firstin, family_of(typed), arguments);
    if ((*result = new_record())) {
        dictionary_appendsym(*result, "zubclass"_sym, "newobj"_sym);
        dictionary_appendstring(*result, "text"_sym, (text + text_of(arguments)).c_str());
    }
    // The arguments were only needed to build the text. The result goes to the caller.
    object_free(arguments);
    return KERR_NONE;
}

void jnewobj_addstandardtransforms(zubclass* c) {
    main_thread_only();
    // There is no text here, since the function works out the new box from the present one.
    class_addtransform(c, (method)object_transform_changedattrs, "transform_changedattrs",
                       "transform_changedattrs_enable", "Changed Attributes to Arguments", nullptr);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

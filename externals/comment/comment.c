// comment: a text in the patcher. Clicks pass through it. "set" replaces the text.
#include "../boxes.h"

#include <string.h>

typedef struct comment {
    _jbox box;
    _jrgba bgcolor;
    bool told; // messages have changed the text since its patcher began, or somebody typed it
    bool held; // see shared_isheld
} comment;

static zubclass* comment_class;

// Symbols as they are, without the quotes and backslashes of messages. Null without atoms.
static char* comment_gettext(long argc, atom* argv) {
    long size = 0;
    char* text = NULL;
    if (argc > 0)
        atom_gettext(argc, argv, &size, &text,
                     ATOM_GETTEXT_SYM_NO_QUOTE | ATOM_GETTEXT_NO_ESCAPE | ATOM_GETTEXT_SIXDIGITS);
    return text;
}

static void comment_doset(comment* x, symbol* selector, long argc, atom* argv) {
    char* text = comment_gettext(argc, argv);
    object_method(x, gensym("settext"), text ? text : "");
    if (text)
        sysmem_freeptr(text);
    x->told |= !eventcontext_isloading();
}

// Its contents came back with it: what its patcher sends when it begins leaves them.
static void comment_holdshared(comment* x, long held) {
    x->held = held == 2;
}

static void comment_set(comment* x, symbol* selector, long argc, atom* argv) {
    if (!shared_refuses(x, &x->held, "set", argc, argv))
        defer(x, (method)comment_doset, selector, argc, argv);
}

// The user has typed.
static void comment_enter(comment* x) {
    x->told = false;
}

// For the same box in a patcher that is read anew from its file.
static void comment_appendtold(comment* x, _dictionary* d) {
    const char* text = object_method(x->box.textfield, gensym("getptr"));
    if (x->told)
        dictionary_appendstring(d, gensym("text"), text ? text : "");
}

static void comment_taketold(comment* x, _dictionary* d) {
    const char* text = NULL;
    if (dictionary_getstring(d, gensym("text"), &text))
        return;
    object_method(x, gensym("settext"), text);
    x->told = true;
}

// Shows the text and the suffix, with as much of the text as fits the width.
static void comment_setwithtruncation(comment* x, const char* text, long width,
                                      const char* suffix) {
    size_t length = strlen(text), room = length + strlen(suffix) + 1;
    char* shown = sysmem_newptr((long)room);
    t_jfont* font = jbox_createfont(x);
    for (; shown; --length) {
        while (length > 0 && ((unsigned char)text[length] & 0xc0) == 0x80)
            --length; // not in the middle of a character
        memcpy(shown, text, length);
        strncpy_zero(shown + length, suffix, room - length);
        double needed, height;
        jfont_text_measure(font, shown, &needed, &height);
        if (length == 0 || needed <= (double)width)
            break;
    }
    jfont_destroy(font);
    if (!shown)
        return;
    object_method(x, gensym("settext"), shown);
    sysmem_freeptr(shown);
}

static void comment_paint(comment* x, void* view) {
    _rect r;
    if (x->bgcolor.alpha > 0)
        box_fill(x, view, &x->bgcolor, &r);
}

// The text stands alone: its inlet is seen when it has a cord, or the mouse is over it.
// Without a text, an edge shows where it is while the patcher is edited. In the presentation the
// view draws one around every box.
static void comment_getdrawparams(comment* x, void* view, _jboxdrawparams* params) {
    params->inletheight = 0;
    const char* text = object_method(x->box.textfield, gensym("getptr"));
    if ((text && *text) || x->bgcolor.alpha > 0 || !view || patcherview_get_locked(view) ||
        patcherview_get_presentation(view))
        return;
    params->bordersize = 1;
    object_attr_getjrgba(x->box.patcher, gensym("accentcolor"), &params->bordercolor);
}

static void comment_assist(comment* x, void* box, long kind, long index, char* text) {
    strncpy_zero(text, "\"set\" and a Text", 512);
}

// A line of an old text file. Unlike that of a message, the text is shown as it is.
static long comment_stdargs(_dictionary* d, symbol* name, long argc, atom* argv) {
    if (argc > 0 && argv->type == ATYPE_SYM && argv->value.as_sym == gensym("twobytecomment")) {
        --argc;
        ++argv;
    }
    if (argc < 4)
        return 0;
    jnewobj_stdargs(d, name, argc, argv);
    char* text = comment_gettext(argc - 4, argv + 4);
    if (text) {
        dictionary_appendstring(d, gensym("text"), text);
        sysmem_freeptr(text);
    }
    return 0;
}

static void* comment_new(symbol* name, long argc, atom* argv) {
    comment* x = box_create(comment_class, boxflag_noclick | boxflag_textfield, argc, argv);
    if (!x)
        return NULL;
    object_attr_setchar(x->box.textfield, gensym("editwhenunlocked"), 1);
    textfield_set_editonclick(x->box.textfield, 0);
    attr_dictionary_process(x, object_dictionaryarg(argc, argv));
    jbox_ready(&x->box);
    return x;
}

void ext_main(void* bundle) {
    zubclass* c = box_newclass("comment", (method)comment_new, (method)jbox_free, sizeof(comment),
                               boxflag_textfield | boxflag_fixwidth | boxflag_textjustification |
                                   boxflag_noclick,
                               "0. 0. 150. 20.");
    box_addfontstyle(c);
    class_attr_setstyle(c, "textjustification");
    class_attr_setstyle(c, "textcolor");
    class_addstyleattr(c, "bgcolor", "Background Color", "clearcolor", offsetof(comment, bgcolor));

    class_addmethod(c, (method)comment_set, "set", ATYPE_GIMME, 0);
    class_addmethod(c, (method)comment_enter, "enter", ATYPE_CANT, 0);
    class_addmethod(c, (method)comment_appendtold, "appendtold", ATYPE_CANT, 0);
    class_addmethod(c, (method)comment_holdshared, "holdshared", ATYPE_CANT, 0);
    class_addmethod(c, (method)comment_taketold, "taketold", ATYPE_CANT, 0);
    class_addmethod(c, (method)comment_setwithtruncation, "setwithtruncation", ATYPE_CANT, 0);
    class_addmethod(c, (method)comment_paint, "paint", ATYPE_CANT, 0);
    class_addmethod(c, (method)comment_getdrawparams, "getdrawparams", ATYPE_CANT, 0);
    class_addmethod(c, (method)comment_assist, "assist", ATYPE_CANT, 0);
    class_addmethod(c, (method)comment_stdargs, "stdargs", ATYPE_CANT, 0);
    class_register(gensym("box"), c);
    comment_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

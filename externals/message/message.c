// message: sends its text when it is clicked, or gets a bang.
//
// A number or list does the same with its parts in place of $1 to $9. In the text a comma begins
// the next message, and a semicolon one whose first word names the receiver. "set", "append" and
// "prepend" change the text, as does whatever comes to the right inlet.
#include "../boxes.h"

#include <stdatomic.h>
#include <stdbool.h>
#include <string.h>

typedef struct message {
    _jbox box; // its text is what the box shows and saves, on the main thread
    outlet* out;
    void* right; // the right inlet
    long inlet;  // through which a message came
    systhread_mutex* lock;
    atombuf* text; // what is sent; any thread may change it under the lock
    qelem* show;
    atomic_bool told; // messages have changed the text since its patcher began, or it was typed
    bool held;        // see shared_isheld
    bool pressed;
    _jrgba bgcolor;
    _jrgba edgecolor;
    _jrgba clickcolor;
} message;

enum { MESSAGE_CORNER = 11 }; // radius

static zubclass* message_class;

// Sends a copy of the text: what it causes may change the text, or free the box.
static void message_send(message* x, long argc, atom* argv) {
    struct {
        int64_t count;
        atom atoms[32];
    } small; // laid out as an atombuf
    atombuf* large = NULL;
    systhread_mutex_lock(x->lock);
    small.count = x->text->count;
    if (small.count <= 32)
        memcpy(small.atoms, x->text->atoms, (size_t)small.count * sizeof(atom));
    else
        large = atombuf_new(x->text->count, x->text->atoms);
    systhread_mutex_unlock(x->lock);
    if (large) {
        atombuf_eval(large, argc, argv, x->out);
        atombuf_free(large);
    } else if (small.count <= 32) {
        atombuf_eval((atombuf*)&small, argc, argv, x->out);
    }
}

// --- The text

// As it is: atombuf_replace would make an escaped comma begin a message.
static void copy_text(atombuf** to, const atombuf* from) {
    atombuf* copy = atombuf_new(from->count, from->atoms);
    if (!copy)
        return;
    atombuf_free(*to);
    *to = copy;
}

static void message_show(message* x) {
    systhread_mutex_lock(x->lock);
    copy_text(&x->box.text, x->text);
    systhread_mutex_unlock(x->lock);
    jbox_updatetextfield(&x->box);
    jbox_redraw(&x->box);
}

static void message_changed(message* x) {
    x->told |= !eventcontext_isloading();
    if (systhread_ismainthread())
        message_show(x);
    else
        qelem_set(x->show);
}

// Its contents came back with it: what its patcher sends when it begins leaves them.
static void message_holdshared(message* x, long held) {
    x->held = held == 2;
}

static void message_set(message* x, symbol* selector, long argc, atom* argv) {
    if (shared_refuses(x, &x->held, "set", argc, argv))
        return;
    systhread_mutex_lock(x->lock);
    atombuf_replace(&x->text, NULL, argc, argv);
    systhread_mutex_unlock(x->lock);
    message_changed(x);
}

static void message_append(message* x, symbol* selector, long argc, atom* argv) {
    if (shared_refuses(x, &x->held, "append", argc, argv))
        return;
    systhread_mutex_lock(x->lock);
    atombuf_append(&x->text, NULL, argc, argv);
    systhread_mutex_unlock(x->lock);
    message_changed(x);
}

static void message_prepend(message* x, symbol* selector, long argc, atom* argv) {
    if (shared_refuses(x, &x->held, "prepend", argc, argv))
        return;
    systhread_mutex_lock(x->lock);
    atombuf_prepend(&x->text, NULL, argc, argv);
    systhread_mutex_unlock(x->lock);
    message_changed(x);
}

// The user has typed.
static void message_enter(message* x) {
    jbox_entertext(&x->box);
    systhread_mutex_lock(x->lock);
    copy_text(&x->text, x->box.text);
    systhread_mutex_unlock(x->lock);
    x->told = false;
}

// For the same box in a patcher that is read anew from its file.
static void message_appendtold(message* x, _dictionary* d) {
    systhread_mutex_lock(x->lock);
    if (x->told)
        dictionary_appendatoms(d, gensym("text"), x->text->count, x->text->atoms);
    systhread_mutex_unlock(x->lock);
}

static void message_taketold(message* x, _dictionary* d) {
    long count = 0;
    atom* atoms = NULL;
    if (dictionary_getatoms(d, gensym("text"), &count, &atoms))
        return;
    message_set(x, NULL, count, atoms);
    x->told = true;
}

// --- Messages

static void message_list(message* x, symbol* selector, long argc, atom* argv) {
    if (proxy_getinlet(x))
        message_set(x, selector, argc, argv);
    else
        message_send(x, argc, argv);
}

static void message_bang(message* x) {
    atom bang;
    atom_setsym(&bang, gensym("bang"));
    message_list(x, NULL, proxy_getinlet(x) ? 1 : 0, &bang);
}

static void message_int(message* x, long value) {
    atom a;
    atom_setlong(&a, value);
    message_list(x, NULL, 1, &a);
}

static void message_float(message* x, double value) {
    atom a;
    atom_setfloat(&a, value);
    message_list(x, NULL, 1, &a);
}

// The selector is the first part.
static void message_anything(message* x, symbol* selector, long argc, atom* argv) {
    atombuf* all = box_wholemessage(selector, argc, argv);
    if (!all)
        return;
    message_list(x, selector, argc + 1, all->atoms);
    atombuf_free(all);
}

// --- The mouse, and looks

static void message_mousedown(message* x, void* view, _pt point, long modifiers) {
    if (box_isrightclick(modifiers))
        return;
    x->pressed = true;
    jbox_redraw(&x->box);
    message_send(x, 0, NULL);
}

static void message_mouseup(message* x, void* view, _pt point, long modifiers) {
    x->pressed = false;
    jbox_redraw(&x->box);
}

static void message_paint(message* x, void* view) {
    _rect r;
    t_jgraphics* g = patcherview_get_jgraphics(view);
    if (!g || jbox_get_rect_for_view(&x->box, view, &r))
        return;
    jgraphics_set_source_jrgba(g, x->pressed ? &x->clickcolor : &x->bgcolor);
    jgraphics_rectangle_rounded(g, 0, 0, r.width, r.height, 2 * MESSAGE_CORNER, 2 * MESSAGE_CORNER);
    jgraphics_fill(g);
    jgraphics_set_source_jrgba(g, &x->edgecolor);
    jgraphics_set_line_width(g, 1);
    jgraphics_rectangle_rounded(g, 0.5, 0.5, r.width - 1, r.height - 1, 2 * MESSAGE_CORNER - 1,
                                2 * MESSAGE_CORNER - 1);
    jgraphics_stroke(g);
}

// The view draws its ring and its lights around the same shape.
static void message_getdrawparams(message* x, void* view, _jboxdrawparams* params) {
    params->cornersize = 2 * MESSAGE_CORNER;
}

// Readable while the box is filled with another colour, too.
static void message_gettextdisplaycolor(message* x, _jrgba* color) {
    if (x->pressed)
        jgraphics_jrgba_contrasting(color, &x->clickcolor, 1);
    else
        object_attr_getjrgba(x, gensym("textcolor"), color);
}

static void message_assist(message* x, void* box, long kind, long index, char* text) {
    const char* inlets[] = {"Bang Sends the Message, Numbers Replace $1 to $9",
                            "Anything Becomes the Message"};
    strncpy_zero(text, kind == ASSIST_INLET ? inlets[index != 0] : "Message", 512);
}

// --- Life

// A line of an old text file.
static long message_stdargs(_dictionary* d, symbol* name, long argc, atom* argv) {
    return argc < 4 ? 0 : jnewobj_stdargs(d, name, argc, argv);
}

static void message_free(message* x) {
    jbox_free(&x->box);
    if (x->right)
        freeobject(x->right);
    if (x->show)
        qelem_free(x->show);
    if (x->text)
        atombuf_free(x->text);
    if (x->lock)
        systhread_mutex_free(x->lock);
}

static void* message_new(symbol* name, long argc, atom* argv) {
    message* x = box_create(message_class, boxflag_textfield | boxflag_textatoms, argc, argv);
    if (!x)
        return NULL;
    x->text = x->box.text ? atombuf_new(x->box.text->count, x->box.text->atoms) : NULL;
    systhread_mutex_new(&x->lock, 0);
    x->show = qelem_new(x, (method)message_show);
    x->right = proxy_new(x, 1, &x->inlet);
    x->out = outlet_new(x, NULL);
    if (!x->text || !x->lock || !x->show) {
        object_free(x);
        return NULL;
    }
    object_attr_setchar(x->box.textfield, gensym("editwhenunlocked"), 1);
    textfield_set_editonclick(x->box.textfield, 0);
    textfield_set_autofixwidth(x->box.textfield, 1);
    textfield_set_wantsreturn(x->box.textfield, 0);
    textfield_set_textmargins(x->box.textfield, 9, 4, 9, 4);
    attr_dictionary_process(x, object_dictionaryarg(argc, argv));
    jbox_ready(&x->box);
    return x;
}

void ext_main(void* bundle) {
    zubclass* c = box_newclass(
        "message", (method)message_new, (method)message_free, sizeof(message),
        boxflag_textfield | boxflag_fixwidth | boxflag_textjustification, "0. 0. 40. 22.");
    box_addfontstyle(c);
    class_attr_setstyle(c, "textjustification");
    class_attr_stylemap(c, "textcolor", "textcolor_inverse");
    class_addstyleattr(c, "bgcolor", "Background Color", "bgcolor", offsetof(message, bgcolor));
    class_addstyleattr(c, "edgecolor", "Edge Color", "accentcolor", offsetof(message, edgecolor));
    class_addstyleattr(c, "clickcolor", "Click Color", "selectioncolor",
                       offsetof(message, clickcolor));

    class_addmethod(c, (method)message_bang, "bang", 0);
    class_addmethod(c, (method)message_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)message_float, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)message_list, "list", ATYPE_GIMME, 0);
    class_addmethod(c, (method)message_anything, "anything", ATYPE_GIMME, 0);
    class_addmethod(c, (method)message_set, "set", ATYPE_GIMME, 0);
    class_addmethod(c, (method)message_append, "append", ATYPE_GIMME, 0);
    class_addmethod(c, (method)message_prepend, "prepend", ATYPE_GIMME, 0);
    class_addmethod(c, (method)message_enter, "enter", ATYPE_CANT, 0);
    class_addmethod(c, (method)message_appendtold, "appendtold", ATYPE_CANT, 0);
    class_addmethod(c, (method)message_holdshared, "holdshared", ATYPE_CANT, 0);
    class_addmethod(c, (method)message_taketold, "taketold", ATYPE_CANT, 0);
    class_addmethod(c, (method)message_mousedown, "mousedown", ATYPE_CANT, 0);
    class_addmethod(c, (method)message_mouseup, "mouseup", ATYPE_CANT, 0);
    class_addmethod(c, (method)message_paint, "paint", ATYPE_CANT, 0);
    class_addmethod(c, (method)message_getdrawparams, "getdrawparams", ATYPE_CANT, 0);
    class_addmethod(c, (method)message_gettextdisplaycolor, "gettextdisplaycolor", ATYPE_CANT, 0);
    class_addmethod(c, (method)message_assist, "assist", ATYPE_CANT, 0);
    class_addmethod(c, (method)stdinletinfo, "inletinfo", ATYPE_CANT, 0);
    class_addmethod(c, (method)message_stdargs, "stdargs", ATYPE_CANT, 0);
    class_register(gensym("box"), c);
    message_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

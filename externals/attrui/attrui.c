// attrui: shows one setting of the object at the other end of its cord, and sets it.
//
// A click on the name lists the settings of that object. A number or list is a new value, a bang
// sends the present one. While the patcher is edited, name and value can be typed together, as in a
// message: "size 20".
#include "../boxes.h"
#include "../number/valueedit.h"

#include <stdbool.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

// The cord decides target and targetbox; attrui_findsetting derives owner and setting from them
// and from attr, and sets or clears these two together. The value itself is not kept here but read
// from the owner whenever it is needed. Only text that is still being typed lives in edit.
typedef struct attrui {
    _jbox box;
    outlet* out;
    symbol* attr; // as messages name it
    // All are null without an object that has the setting.
    object* target;
    _jbox* targetbox;
    object* owner;   // of the setting: one of these two
    symbol* setting; // its own name
    valueedit edit;
    // Set by a mouse down on a number, so that drags which began elsewhere are ignored.
    bool dragging;
    double popupclosetime; // milliseconds; the click that closed it opens it no more
    _jrgba bgcolor;
    _jrgba textcolor;
    _jrgba labelcolor;
} attrui;

// Decides how a value is painted and edited. STYLE_TEXT also stands for a missing setting. The
// value of STYLE_ENUM is one of the words, that of STYLE_ENUMINDEX the position of a word, counted
// from 0.
typedef enum {
    STYLE_TEXT,
    STYLE_NUMBER,
    STYLE_ONOFF,
    STYLE_ENUM,
    STYLE_ENUMINDEX,
    STYLE_RGBA
} style;

static zubclass* attrui_class;

// --- The object

// The setting's name in this object, also when `name` is only what messages call it.
static symbol* find_setting(void* x, symbol* name) {
    // A setting of exactly this name wins. Otherwise the first one whose "msgattrname" is the name
    // is taken, and null means that there is none.
    if (!x || object_attr_get(x, name))
        return x ? name : NULL;
    long count = 0;
    symbol **names = NULL, *found = NULL;
    object_attr_getnames(x, &count, &names);
    for (long i = 0; i < count && !found; ++i) {
        void* attribute = object_attr_get(x, names[i]);
        if (attribute && object_attr_getsym(attribute, gensym("msgattrname")) == name)
            found = names[i];
    }
    if (names)
        sysmem_freeptr(names);
    return found;
}

// What stands in the box when typing begins: "size $1", with "sendbox" before it for a setting that
// only the target's box has.
static void attrui_offertext(attrui* x) {
    if (!x->box.textfield)
        return;
    void* attribute = x->owner ? object_attr_get(x->owner, x->setting) : NULL;
    long count = 0, size = 0;
    atom* arguments = NULL;
    char* values = NULL;
    if (attribute)
        object_method(attribute, gensym("getformat"), x->owner, &count, &arguments);
    if (count)
        atom_gettext(count, arguments, &size, &values, 0);
    char text[1024];
    // A setting "size" of the target without a format gives "size $1", and the same one of its box
    // "sendbox size $1". Without a name and a target the text is empty. What goes beyond 1023
    // bytes is cut off.
    snprintf(text, sizeof text, "%s%s%s%s", x->owner != x->target ? "sendbox " : "", x->attr->name,
             *x->attr->name ? " " : "",
             values           ? values
             : *x->attr->name ? "$1"
                              : "");
    object_method(x->box.textfield, gensym("settext"), text);
    if (arguments)
        sysmem_freeptr(arguments);
    if (values)
        sysmem_freeptr(values);
}

// Has to run after each change of attr or of the target. A setting of the object goes before one
// of the same name in its box.
static void attrui_findsetting(attrui* x) {
    x->owner = x->target;
    x->setting = find_setting(x->target, x->attr);
    if (!x->setting && x->targetbox) {
        x->owner = &x->targetbox->header;
        x->setting = find_setting(x->targetbox, x->attr);
    }
    if (!x->setting)
        x->owner = NULL;
    attrui_offertext(x);
    // What was being typed was meant for the setting shown before.
    x->edit.typed[0] = 0;
    jbox_redraw(&x->box);
}

// Leaves owner and setting as they were, pointing into the old object. Unless the box itself is
// being freed, attrui_findsetting has to come next.
static void attrui_forget(attrui* x) {
    if (x->target)
        object_detach_byptr(x, x->target);
    // An object can be its own box, and then it was attached just once.
    if (x->targetbox && &x->targetbox->header != x->target)
        object_detach_byptr(x, x->targetbox);
    x->target = NULL;
    x->targetbox = NULL;
}

// A null box means that nothing is connected. Both the object and its box are attached to, since
// the setting may be in either and each can report changes or its end.
static void attrui_settarget(attrui* x, _jbox* box) {
    attrui_forget(x);
    x->targetbox = box;
    x->target = box ? jbox_getobject(box) : NULL;
    if (x->target)
        object_attach_byptr_register(x, x->target, gensym("nobox"));
    if (box && &box->header != x->target)
        object_attach_byptr_register(x, box, gensym("nobox"));
    attrui_findsetting(x);
}

// The object at the end of the oldest cord, but for one that is about to go.
static _jbox* attrui_searchtarget(attrui* x, void* going) {
    // The loop doesn't stop at a match, so the last one in the patcher's list is kept. Null when
    // no other cord leaves this box.
    _jbox* found = NULL;
    for (_jpatchline* line = jpatcher_get_firstline(x->box.patcher); line;
         line = jpatchline_get_nextline(line))
        if (line != going && jpatchline_get_box1(line) == &x->box && jpatchline_get_box2(line))
            found = jpatchline_get_box2(line);
    return found;
}

// Cords come (type 1) and go (type 0). A new one isn't among those of the patcher yet.
static void attrui_patchlineupdate(attrui* x, void* cord, long type, void* from, long outletnum,
                                   void* to, long inletnum) {
    if (from != x)
        return;
    // A further cord doesn't replace the target. With cords to A and then B, the loss of the one
    // to B changes nothing, while the loss of the one to A moves on to B. With two cords to A, the
    // search finds A again.
    if (type == 1 && !x->target)
        attrui_settarget(x, jpatchline_get_box2(cord));
    else if (type == 0 && jpatchline_get_box2(cord) == x->targetbox)
        attrui_settarget(x, attrui_searchtarget(x, cord));
}

// An open colour popup follows the value.
static void attrui_tellcolor(attrui* x, symbol* selector, long argc, atom* argv) {
    object_notify(x, gensym("colorchanged"), NULL);
}

static void* attrui_notify(attrui* x, symbol* name, symbol* message, void* sender, void* data) {
    if (message == gensym("popuphiding"))
        x->popupclosetime = systimer_gettime();
    // The targets can be null, and without the first test a missing sender would equal them.
    if (sender && (sender == x->target || sender == x->targetbox)) {
        if (message == common_sym(free)) {
            // With the target gone, attrui_findsetting clears owner and setting, so nothing reads
            // from the freed object. The name stays for the next cord.
            attrui_forget(x);
            attrui_findsetting(x);
        } else if (message == common_sym(attr_modified)) {
            jbox_redraw(&x->box);
            // Only a change of the shown setting matters to the popup. It is told later, not in
            // the middle of the change.
            if (data && object_method(data, gensym("getname")) == x->setting)
                defer(x, (method)attrui_tellcolor, NULL, 0, NULL);
        }
    }
    return jbox_notify(&x->box, name, message, sender, data);
}

static long attrui_setattr(attrui* x, void* attribute, long count, atom* atoms) {
    // An empty name means no setting, and then attrui_send is silent. A name that isn't found yet
    // is kept and looked up again when a cord comes.
    x->attr = count > 0 ? atom_getsym(atoms) : gensym("");
    attrui_findsetting(x);
    return KERR_NONE;
}

// --- The value

static void* attrui_getattribute(attrui* x) {
    return x->owner ? object_attr_get(x->owner, x->setting) : NULL;
}

// The caller frees the atoms. No atoms: there is no value.
static long attrui_getvalue(attrui* x, atom** atoms) {
    long count = 0;
    *atoms = NULL;
    if (x->owner)
        object_attr_getvalueof(x->owner, x->setting, &count, atoms);
    // Callers read the first atom when the count isn't 0, so a count without atoms must not get
    // out.
    return *atoms ? count : 0;
}

// When the attribute names none of the four styles, the present value decides, and decimals and
// words of the editor are brought up to date on the way. The mouse and key handlers rely on that
// and ask for the style before they use the editor.
static style attrui_getstyle(attrui* x) {
    void* attribute = attrui_getattribute(x);
    if (!attribute)
        return STYLE_TEXT;
    symbol* name = object_attr_getsym(attribute, gensym("style"));
    if (name == gensym("onoff"))
        return STYLE_ONOFF;
    if (name == gensym("enum"))
        return STYLE_ENUM;
    if (name == gensym("enumindex"))
        return STYLE_ENUMINDEX;
    if (name == gensym("rgba"))
        return STYLE_RGBA;
    atom* atoms;
    long count = attrui_getvalue(x, &atoms);
    // 20 is a number without decimals and 1.5 one with them. A symbol, a list such as "1 2" or no
    // value at all is edited as words.
    bool number = count == 1 && (atoms->type == ATYPE_LONG || atoms->type == ATYPE_FLOAT);
    x->edit.decimals = number && atoms->type == ATYPE_FLOAT;
    x->edit.words = !number;
    if (atoms)
        sysmem_freeptr(atoms);
    return number ? STYLE_NUMBER : STYLE_TEXT;
}

// A receiver may free the box: sending comes last.
static void attrui_send(attrui* x, long argc, const atom* argv) {
    // Without a name there is no message to send.
    if (!*x->attr->name)
        return;
    // As a number this is 0 or 1, the room for the name in front. A value 20 for "size" goes out
    // as the message size with the atom 20, or, when the setting is the box's, as sendbox with the
    // atoms size and 20.
    bool box = x->owner && x->owner != x->target;
    atombuf* message = atombuf_new(argc + box, NULL);
    if (!message)
        return;
    if (box)
        atom_setsym(message->atoms, x->attr);
    atom_copy(argc, argv, message->atoms + box);
    outlet_anything(x->out, box ? gensym("sendbox") : x->attr, (short)message->count,
                    message->atoms);
    // After the outlet only this local message is touched, as x may no longer exist.
    atombuf_free(message);
}

static void attrui_bang(attrui* x) {
    atom* atoms;
    // A setting without a value sends nothing.
    long count = attrui_getvalue(x, &atoms);
    if (count)
        attrui_send(x, count, atoms);
    if (atoms)
        sysmem_freeptr(atoms);
}

static void attrui_int(attrui* x, long value) {
    atom a;
    atom_setlong(&a, value);
    attrui_send(x, 1, &a);
}

static void attrui_float(attrui* x, double value) {
    atom a;
    atom_setfloat(&a, value);
    attrui_send(x, 1, &a);
}

static void attrui_list(attrui* x, symbol* selector, long argc, atom* argv) {
    attrui_send(x, argc, argv);
}

static void attrui_anything(attrui* x, symbol* selector, long argc, atom* argv) {
    // A message that begins with a word is a value too: its selector belongs to it and goes along
    // in front of the arguments.
    atombuf* all = box_wholemessage(selector, argc, argv);
    if (!all)
        return;
    attrui_send(x, all->count, all->atoms);
    atombuf_free(all);
}

// --- Menus

// `now` is the item to begin at. 0 also when the box is gone.
static long attrui_popup(attrui* x, void* view, t_jpopupmenu* menu, long now) {
    // The patcher can change while the menu is open, so the box is watched across the call. With 0
    // the callers leave x alone and just free what is theirs, which is why the items count from 1.
    eventcontext_watch(x);
    int chosen = jpopupmenu_popup_nearbox(menu, x, view, (int)now);
    return eventcontext_unwatch() ? chosen : 0;
}

static const char* label_of(void* owner, symbol* name) {
    void* attribute = object_attr_get(owner, name);
    symbol* label = attribute ? object_attr_getsym(attribute, gensym("label")) : NULL;
    // A missing or empty label falls back on the name. The text belongs to a symbol, so nobody
    // frees it.
    return label && *label->name ? label->name : name->name;
}

// qsort passes no context to its comparison, so list_settings sets this just before it sorts. Two
// sorts must not run at the same time.
static void* s_sorted; // whose settings are compared

static int compare_labels(const void* a, const void* b) {
    return strcmp(label_of(s_sorted, *(symbol**)a), label_of(s_sorted, *(symbol**)b));
}

// The settings of an object that users may see and set, by their labels.
static long list_settings(void* owner, symbol*** names) {
    long count = 0, kept = 0;
    *names = NULL;
    object_attr_getnames(owner, &count, names);
    // The names are filtered in place, which works because kept never gets ahead of i. The caller
    // has to free the array even when the result is 0.
    for (long i = 0; i < count; ++i) {
        symbol* name = (*names)[i];
        void* attribute = object_attr_get(owner, name);
        if (attribute && object_attr_usercanset(owner, name) &&
            object_attr_usercanget(owner, name) &&
            !object_attr_getlong(attribute, gensym("invisible")) &&
            !object_attr_get(attribute, gensym("alias")))
            (*names)[kept++] = name;
    }
    s_sorted = owner;
    if (kept)
        qsort(*names, (size_t)kept, sizeof(symbol*), compare_labels);
    return kept;
}

// The user wants another setting, which is a step of undo.
static void attrui_show(attrui* x, symbol* name) {
    atom box, value;
    atom_setobj(&box, x);
    atom_setsym(&value, name);
    // attr isn't written here. The controller sets it as an attribute, and so the change passes
    // through attrui_setattr.
    object_method(x, gensym("editedbyhand"));
    jpatchercontroller_setattr(jpatcher_get_controller(x->box.patcher), 1, &box, gensym("attr"), -1,
                               1, &value);
}

static void attrui_choosesetting(attrui* x, void* view) {
    if (!x->target)
        return;
    object* owners[] = {x->target, x->targetbox ? &x->targetbox->header : NULL};
    symbol** names[2] = {NULL, NULL};
    long counts[2] = {0, 0}, now = 0;
    t_jpopupmenu* menu = jpopupmenu_create();
    // First the settings of the object, then those of its box, unless the two are the same.
    for (int o = 0; o < 2 && owners[o] && (o == 0 || owners[1] != owners[0]); ++o) {
        counts[o] = list_settings(owners[o], &names[o]);
        if (o && counts[0] && counts[1])
            jpopupmenu_addseparator(menu);
        for (long i = 0; i < counts[o]; ++i) {
            // Both lists share one numbering. With 3 settings in the object and 2 in the box, the
            // items are 1 to 3 and 4 to 5; item 5 becomes chosen = 4 below and so names[1][1].
            long item = 1 + i + o * counts[0];
            bool is = owners[o] == x->owner && names[o][i] == x->setting;
            now = is ? item : now;
            jpopupmenu_additem(menu, (int)item, label_of(owners[o], names[o][i]), NULL, is, 0,
                               NULL);
        }
    }
    // No choice gives -1, and then x isn't used again, since it may be gone.
    long chosen = attrui_popup(x, view, menu, now) - 1;
    if (chosen >= 0 && chosen < counts[0] + counts[1])
        attrui_show(x, chosen < counts[0] ? names[0][chosen] : names[1][chosen - counts[0]]);
    jpopupmenu_destroy(menu);
    for (int o = 0; o < 2; ++o)
        if (names[o])
            sysmem_freeptr(names[o]);
}

// The words that the value can have; the caller frees them. `now`: the present one, or -1.
static long attrui_getwords(attrui* x, style kind, atom** words, long* now) {
    long count = 0;
    *words = NULL;
    *now = -1;
    void* attribute = attrui_getattribute(x);
    if (!attribute || !object_attr_get(attribute, gensym("enumvals")))
        return 0;
    object_attr_getvalueof(attribute, gensym("enumvals"), &count, words);
    atom* value;
    if (attrui_getvalue(x, &value)) {
        // Here the value is the position itself and isn't compared with the count. Whoever uses it
        // as an index has to check it first, as attrui_paintvalue does.
        if (kind == STYLE_ENUMINDEX)
            *now = atom_getlong(value);
        else
            for (long i = 0; i < count && *now < 0; ++i)
                if (atom_equal(*words + i, value) || atom_getsym(*words + i) == atom_getsym(value))
                    *now = i;
    }
    if (value)
        sysmem_freeptr(value);
    return count;
}

static void attrui_chooseword(attrui* x, void* view, style kind) {
    atom* words;
    long now, count = attrui_getwords(x, kind, &words, &now);
    t_jpopupmenu* menu = jpopupmenu_create();
    for (long i = 0; i < count; ++i)
        jpopupmenu_additem(menu, (int)i + 1, atom_string(words + i), NULL, i == now, 0, NULL);
    // With the words off, low and high and low as the present one, now is 1 and the menu begins at
    // item 2. Choosing high gives chosen = 2, which is sent as 2 or as the word, depending on the
    // style. An empty list opens no menu.
    long chosen = count ? attrui_popup(x, view, menu, now + 1) - 1 : -1;
    if (chosen >= 0 && kind == STYLE_ENUMINDEX)
        attrui_int(x, chosen);
    else if (chosen >= 0)
        attrui_send(x, 1, words + chosen);
    jpopupmenu_destroy(menu);
    if (words)
        sysmem_freeptr(words);
}

// The popup reads and sets "color", which stands for the value. There may be none yet.
static void attrui_choosecolor(attrui* x, void* view) {
    enum { REST = 500 };
    // The click that closes the popup arrives here as a mouse down as well. When it closed at
    // 10000, a click at 10020 is ignored and one at 10700 opens it again. A closing time of 0
    // means that it hasn't closed yet.
    double passed = systimer_gettime() - x->popupclosetime; // below 0 when somebody set the time
    if (x->popupclosetime && passed >= 0 && passed < REST)
        return;
    _rect r;
    if (jbox_get_rect_for_view(x, view, &r))
        return;
    void* popup = object_new(gensym("nobox"), gensym("colorpopup"), x, 0, 0);
    if (!popup)
        return;
    long left, top, right, bottom;
    // Both corners are converted, not one corner and a size, so the rectangle is right in a zoomed
    // view too.
    patcherview_canvas_to_screen(view, r.x, r.y, &left, &top);
    patcherview_canvas_to_screen(view, r.x + r.width, r.y + r.height, &right, &bottom);
    _rect screen = {(double)left, (double)top, (double)(right - left), (double)(bottom - top)};
    object_method(popup, gensym("show"), view, view, &screen);
}

static long attrui_getcolor(attrui* x, void* attribute, long* count, atom** atoms) {
    // Opaque black stands in when there is no setting to read.
    _jrgba color = {0, 0, 0, 1};
    if (x->owner)
        object_attr_getjrgba(x->owner, x->setting, &color);
    return atom_setformat(count, atoms, "dddd", color.red, color.green, color.blue, color.alpha);
}

static long attrui_setcolor(attrui* x, void* attribute, long count, atom* atoms) {
    // Nothing is stored: the colour leaves through the outlet like other values. Before the box is
    // ready nothing may be sent, and fewer than three numbers make no colour; the fourth, alpha,
    // can be left out.
    if (x->box.state & jboxstate_ready && count >= 3)
        attrui_send(x, count, atoms);
    return KERR_NONE;
}

// --- The mouse and the keys

// Where the value begins.
static double value_left(const _rect* r) {
    // The name gets 60 percent, cut to whole pixels: a width of 151 gives 90. Mouse and painting
    // both use this, so a click meets what is seen.
    return (double)(long)(0.6 * r->width);
}

// Shared by the text field, the painted text and the start of a drag, so that they line up.
enum { TEXT_INSET = 6 };

static void attrui_mousedown(attrui* x, void* view, _pt point, long modifiers) {
    _rect r;
    // Cleared before the early return, so that a right click can't go on with an earlier drag.
    x->dragging = false;
    if (box_isrightclick(modifiers) || jbox_get_rect_for_view(x, view, &r))
        return;
    // Without a setting the whole box counts as its name.
    if (point.x < value_left(&r) || !x->owner) {
        attrui_choosesetting(x, view);
        return;
    }
    atom* value;
    long count = attrui_getvalue(x, &value);
    style kind = attrui_getstyle(x);
    // A missing value counts as the integer 0, so a click on an empty switch sends 1. The copy
    // lets the array be freed before menus or messages can remove the box.
    atom first = count ? value[0] : (atom){.type = ATYPE_LONG};
    if (value)
        sysmem_freeptr(value);
    switch (kind) {
    case STYLE_ONOFF:
        attrui_int(x, !atom_getlong(&first));
        break;
    case STYLE_ENUM:
    case STYLE_ENUMINDEX:
        attrui_chooseword(x, view, kind);
        break;
    case STYLE_RGBA:
        attrui_choosecolor(x, view);
        break;
    case STYLE_NUMBER:
        x->dragging = true;
        // The position is counted from where the text begins: at 120 in a box 150 wide it is 120 -
        // 90 - 6 = 24.
        valueedit_begindrag(&x->edit, x, &first, point.x - value_left(&r) - TEXT_INSET, point.y);
        break;
    case STYLE_TEXT:
        break; // it is typed
    }
}

static void attrui_mousedrag(attrui* x, void* view, _pt point, long modifiers) {
    if (!x->dragging)
        return;
    atom *before, value = valueedit_drag(&x->edit, point.y);
    // Compared with the setting's present value, not with what was sent last, so small movements
    // that change nothing send nothing.
    bool same = attrui_getvalue(x, &before) && atom_equal(before, &value);
    if (before)
        sysmem_freeptr(before);
    if (!same)
        attrui_send(x, 1, &value);
}

// What was typed becomes the value.
static void attrui_enter(attrui* x) {
    void* attribute = attrui_getattribute(x);
    // With nothing typed this does nothing, so losing the focus after the Enter key sends no
    // second message.
    if (!attribute || !x->edit.typed[0])
        return;
    // Asked for now, because x may be gone once the value is sent.
    jbox_redraw(&x->box);
    atom value;
    if (!x->edit.words) {
        if (valueedit_enter(&x->edit, &value))
            attrui_send(x, 1, &value);
        return;
    }
    long count = 0;
    atom* atoms = NULL;
    x->edit.refused = object_attr_readtyped(x->owner, x->setting, x->edit.typed, &count, &atoms);
    // A refused text stays in the editor and can be corrected. An accepted one is cleared before
    // sending, not after, for the same reason as above.
    if (!x->edit.refused) {
        x->edit.typed[0] = 0;
        attrui_send(x, count, atoms);
    }
    if (atoms)
        sysmem_freeptr(atoms);
}

// Nonzero when the box took the key.
static long attrui_key(attrui* x, void* view, long keycode, long modifiers, long character) {
    // Comes before valueedit_key, as it also brings the editor's flags up to date.
    style kind = attrui_getstyle(x);
    if (!x->owner || (kind != STYLE_NUMBER && kind != STYLE_TEXT))
        return 0;
    atom *atoms, value = {.type = ATYPE_LONG};
    if (attrui_getvalue(x, &atoms))
        value = atoms[0];
    if (atoms)
        sysmem_freeptr(atoms);
    // The key may change the value in place. VALUEEDIT_STEPPED means that it is to be sent as it
    // stands, VALUEEDIT_ENTER that the typed text counts.
    int did = valueedit_key(&x->edit, &value, modifiers, character);
    if (did)
        jbox_redraw(&x->box);
    if (did == VALUEEDIT_ENTER)
        attrui_enter(x);
    else if (did == VALUEEDIT_STEPPED)
        attrui_send(x, 1, &value);
    // did is a local variable and can still be read when the message has removed the box.
    return did != VALUEEDIT_IGNORED;
}

// Also when the patcher is saved.
static void attrui_endtyping(attrui* x) {
    eventcontext_watch(x); // what is set may free the box
    attrui_enter(x);
    if (eventcontext_unwatch())
        valueedit_forget(&x->edit);
}

// --- Name and value, typed together

static void attrui_settext(attrui* x, const char* text) {
    object_method(x->box.textfield, gensym("settext"), text);
}

static bool is_argument(const atom* a) {
    // A placeholder can arrive as a dollar atom or as a symbol that begins with "$".
    return a->type == ATYPE_DOLLAR || (a->type == ATYPE_SYM && a->value.as_sym->name[0] == '$');
}

static const char* behind_word(const char* text) {
    // The result points at the space behind the first word, or at the end of the text: "size 20"
    // gives " 20".
    text += strspn(text, " ");
    return text + strcspn(text, " ");
}

// Sends what stands behind the name, when it can be the value.
static void attrui_entervalue(attrui* x, const char* typed) {
    long count = 0;
    atom* atoms = NULL;
    typed += strspn(typed, " ");
    // The setting itself reads the text when there is one; without it the text is split into plain
    // atoms. A nonzero result is an error, which is reported, and nothing is sent.
    if (x->owner ? object_attr_readtyped(x->owner, x->setting, typed, &count, &atoms)
                 : atom_setparse(&count, &atoms, typed))
        object_error(x, "%s can't be %s", x->attr->name, typed);
    else
        attrui_send(x, count, atoms);
    if (atoms)
        sysmem_freeptr(atoms);
}

// A name alone, or one whose "$1" still stands, is shown from now on, and nothing is sent.
static void attrui_entertext(attrui* x) {
    long count = 0;
    atom* atoms = NULL;
    const char* text = object_method(x->box.textfield, gensym("getptr"));
    char* typed = sysmem_newptr(strlen(text) + 1); // the field may get another text
    if (!typed)
        return;
    strcpy(typed, text);
    const char* value = behind_word(typed);
    // Text that can't be parsed is treated like an empty one, which puts the offered text back.
    if (atom_setparse(&count, &atoms, typed))
        count = 0;
    const atom* first = atoms;
    // In "sendbox size 20" the first word is skipped both among the atoms and in the text, which
    // leaves the name size and the value " 20". A lone "sendbox" is taken as a name.
    if (count > 1 && atom_getsym(first) == gensym("sendbox")) {
        ++first;
        --count;
        value = behind_word(value);
    }
    symbol* name = count ? atom_getsym(first) : gensym("");
    // The name comes before the value, because attrui_entervalue reads and sends by the setting
    // that is shown by then. An unchanged name is no step of undo; the box just gets its offered
    // text again.
    if (*name->name && name != x->attr)
        attrui_show(x, name);
    else
        attrui_offertext(x);
    jbox_redraw(&x->box);
    // The typed text is passed on, not its atoms, so that the setting can read it in its own way.
    // "size 20" sends 20, while "size $1" sends nothing.
    if (*name->name && count > 1 && !is_argument(first + 1))
        attrui_entervalue(x, value);
    if (atoms)
        sysmem_freeptr(atoms);
    sysmem_freeptr(typed);
}

// --- Looks

static void paint_text(attrui* x, t_jgraphics* g, const char* text, double left, double width,
                       double height, _jrgba color) {
    t_jfont* font = jbox_createfont(x);
    t_jtextlayout* layout = jtextlayout_create();
    jtextlayout_set(layout, text, font, left + TEXT_INSET, 0, width - 2 * TEXT_INSET, height,
                    1 | 32, TEXTLAYOUT_ONELINE | TEXTLAYOUT_ELLIPSIS);
    jtextlayout_settextcolor(layout, &color);
    jtextlayout_draw(layout, g);
    jtextlayout_destroy(layout);
    jfont_destroy(font);
}

static void attrui_paintvalue(attrui* x, t_jgraphics* g, double left, double width, double height) {
    atom *atoms, *words = NULL;
    long count = attrui_getvalue(x, &atoms), now = -1;
    style kind = attrui_getstyle(x);
    double middle = height / 2;
    if (kind == STYLE_ENUMINDEX) {
        long last = attrui_getwords(x, kind, &words, &now) - 1;
        // A position behind the last word falls through to the plain text: with 3 words a value of
        // 5 is painted as "5".
        now = now > last ? -1 : now;
    }
    if (kind == STYLE_ONOFF) {
        bool on = count && atom_getlong(atoms);
        // A height of 22 gives a square of 11 that starts 5.5 from the top. The outline is drawn
        // half a pixel further in, so that its line of one pixel stays inside the square.
        double size = height * 0.5, top = middle - size / 2, start = left + TEXT_INSET;
        jgraphics_set_source_jrgba(g, &x->textcolor);
        jgraphics_set_line_width(g, 1);
        jgraphics_rectangle(g, start + 0.5, top + 0.5, size - 1, size - 1);
        jgraphics_stroke(g);
        if (on) {
            double from = 0.27 * size, to = size - from;
            jgraphics_set_line_width(g, 0.18 * size);
            jgraphics_move_to(g, start + from, top + from);
            jgraphics_line_to(g, start + to, top + to);
            jgraphics_move_to(g, start + from, top + to);
            jgraphics_line_to(g, start + to, top + from);
            jgraphics_stroke(g);
        }
    } else if (kind == STYLE_RGBA) {
        _jrgba color = {0, 0, 0, 1};
        atoms_to_jrgba(count, atoms, &color);
        jgraphics_set_source_jrgba(g, &color);
        jgraphics_rectangle_fill_fast(g, left + 4, 4, width - 8, height - 8);
        _jrgba edge = x->textcolor;
        // The edge keeps a colour visible that equals the background.
        edge.alpha *= 0.5;
        jgraphics_set_source_jrgba(g, &edge);
        jgraphics_set_line_width(g, 1);
        jgraphics_rectangle(g, left + 4.5, 4.5, width - 9, height - 9);
        jgraphics_stroke(g);
    } else if (now >= 0) {
        paint_text(x, g, atom_string(words + now), left, width, height, x->textcolor);
    } else {
        char* text = NULL;
        long size = 0;
        if (count == 2 && atom_getsym(atoms + 1) == gensym("notevalues"))
            count = 1; // "8n" says it
        if (count)
            atom_gettext(count, atoms, &size, &text, ATOM_GETTEXT_SYM_NO_QUOTE);
        // Text being typed hides the present value until it is entered or dropped.
        const char* shown = x->edit.typed[0] ? x->edit.typed : text ? text : "";
        _jrgba color = valueedit_color(&x->edit, &x->textcolor);
        paint_text(x, g, shown, left, width, height, color);
        if (text)
            sysmem_freeptr(text);
    }
    if (words)
        sysmem_freeptr(words);
    if (atoms)
        sysmem_freeptr(atoms);
}

static void attrui_paint(attrui* x, void* view) {
    // The copies are dimmed here, so the colours of the box remain as they were set.
    _jrgba bgcolor = x->bgcolor, labelcolor = x->labelcolor, textcolor = x->textcolor;
    if (!x->owner) {
        labelcolor.alpha *= 0.5;
        textcolor.alpha *= 0.5;
        bgcolor.alpha = 0;
    }
    _rect r;
    t_jgraphics* g = box_fill(x, view, &bgcolor, &r);
    if (!g)
        return;
    // Only the view in which the text is edited is skipped; others of the same patcher go on
    // painting the box.
    if (x->box.textfield && object_attr_getobj(x->box.textfield, gensym("editview")) == view)
        return; // the editor shows the text
    double left = x->owner ? value_left(&r) : r.width;
    jgraphics_set_source_jrgba(g, &labelcolor);
    jgraphics_rectangle(g, 0, 0, left, r.height);
    jgraphics_fill(g);
    // A box without a name shows a hint, but not in a locked view.
    if (!x->owner && !*x->attr->name && !patcherview_get_locked(view)) {
        jcolor_getcolor(gensym("toolbar_disabled_active"), &textcolor, NULL);
        paint_text(x, g, "setting", 0, left, r.height, textcolor);
        return;
    }
    paint_text(x, g, x->owner ? label_of(x->owner, x->setting) : x->attr->name, 0, left, r.height,
               textcolor);
    if (x->owner)
        attrui_paintvalue(x, g, left, r.width - left, r.height);
}

static long attrui_oksize(attrui* x, _rect* rect, symbol* name) {
    box_fitline(x, rect, 40);
    return 0; // nobody else has to look at the size
}

static void attrui_assist(attrui* x, void* box, long kind, long index, char* text) {
    strncpy_zero(text,
                 kind == ASSIST_INLET ? "New Value, Bang Sends the Present One"
                                      : "Connect to an Object to Set It",
                 512);
}

// --- Life

static void attrui_free(attrui* x) {
    // Comes first, so that no notice from the target can reach a box that is half gone.
    attrui_forget(x);
    jbox_free(&x->box);
}

static void* attrui_new(symbol* name, long argc, atom* argv) {
    attrui* x = box_create(attrui_class, boxflag_mousedragdelta | boxflag_textfield, argc, argv);
    if (!x)
        return NULL;
    // The other functions read attr->name without a test, so it must never be null, not even
    // before the settings are processed.
    x->attr = gensym("");
    if (x->box.textfield) {
        object_attr_setchar(x->box.textfield, gensym("visible"), 0);
        // The text is made anew from attr each time and needn't be saved.
        object_attr_setchar(x->box.textfield, gensym("dontsave"), 1);
        textfield_set_editonclick(x->box.textfield, 0);
        textfield_set_selectallonedit(x->box.textfield, 0);
        textfield_set_wordwrap(x->box.textfield, 0);
        textfield_set_useellipsis(x->box.textfield, 1); // the text never sizes the box
        textfield_set_wantsreturn(x->box.textfield, 0);
        textfield_set_textmargins(x->box.textfield, TEXT_INSET, 4, TEXT_INSET, 4);
    }
    x->out = outlet_new(x, NULL);
    // The text field has to be set up by now, since a saved "attr" passes through attrui_setattr,
    // which offers a text. jbox_ready follows when the settings are in.
    attr_dictionary_process(x, object_dictionaryarg(argc, argv));
    jbox_ready(&x->box);
    return x;
}

void ext_main(void* bundle) {
    zubclass* c = box_newclass("attrui", (method)attrui_new, (method)attrui_free, sizeof(attrui),
                               boxflag_fontattr | boxflag_fixwidth, "0. 0. 150. 22.");
    box_addfontstyle(c);
    class_addstyleattr(c, "bgcolor", "Background Color", "bgcolor", offsetof(attrui, bgcolor));
    class_addstyleattr(c, "textcolor", "Text Color", "textcolor_inverse",
                       offsetof(attrui, textcolor));
    class_addstyleattr(c, "labelcolor", "Name Background Color", "accentcolor",
                       offsetof(attrui, labelcolor));
    class_addattr(c, attr_offset_new("attr", gensym("symbol"), 0, NULL, (method)attrui_setattr,
                                     offsetof(attrui, attr)));
    class_attr_addattr_parse(c, "attr", "label", gensym("symbol"), 0, "Attribute");
    class_attr_addattr_parse(c, "attr", "category", gensym("symbol"), 0, "Behavior");
    class_attr_addattr_parse(c, "attr", "save", gensym("long"), 0, "1");
    // The value as a colour, for the popup that edits it.
    class_addattr(c, attr_offset_new("color", gensym("float64"), ATTR_FLAG_NODICT,
                                     (method)attrui_getcolor, (method)attrui_setcolor, 0));
    // This also keeps it out of the menu when one attrui is connected to another, as list_settings
    // skips what is invisible.
    class_attr_addattr_parse(c, "color", "invisible", gensym("long"), 0, "1");

    class_addmethod(c, (method)attrui_bang, "bang", 0);
    class_addmethod(c, (method)attrui_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)attrui_float, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)attrui_list, "list", ATYPE_GIMME, 0);
    class_addmethod(c, (method)attrui_anything, "anything", ATYPE_GIMME, 0);
    class_addmethod(c, (method)attrui_patchlineupdate, "patchlineupdate", ATYPE_CANT, 0);
    class_addmethod(c, (method)attrui_notify, "notify", ATYPE_CANT, 0);
    class_addmethod(c, (method)attrui_mousedown, "mousedown", ATYPE_CANT, 0);
    class_addmethod(c, (method)attrui_mousedrag, "mousedrag", ATYPE_CANT, 0);
    class_addmethod(c, (method)attrui_key, "key", ATYPE_CANT, 0);
    // Losing the focus and saving both enter what is half typed, so that it isn't lost.
    class_addmethod(c, (method)attrui_endtyping, "focuslost", ATYPE_CANT, 0);
    class_addmethod(c, (method)attrui_endtyping, "savebang", ATYPE_CANT, 0);
    class_addmethod(c, (method)attrui_settext, "settext", ATYPE_CANT, 0);
    class_addmethod(c, (method)attrui_entertext, "enter", ATYPE_CANT, 0);
    class_addmethod(c, (method)attrui_paint, "paint", ATYPE_CANT, 0);
    class_addmethod(c, (method)attrui_oksize, "oksize", ATYPE_CANT, 0);
    class_addmethod(c, (method)attrui_assist, "assist", ATYPE_CANT, 0);
    class_register(gensym("box"), c);
    attrui_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

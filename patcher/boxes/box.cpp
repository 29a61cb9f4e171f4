/*
 * Sets up boxes from a dictionary, finishes them and frees them. jbox_new finds the patcher, sets
 * defaults, replaces the patcher's arguments in the dictionary, reads attributes from it and links
 * the box into the patcher. What can't be applied yet waits in the box's obex: the size of its
 * text, the names of frozen attributes, and attributes of attributes. jbox_ready takes these out
 * in a fixed order and then announces the box. jbox_free undoes this, and does nothing for a box
 * that never got a patcher.
 */
#include "patcher/boxes/box.h"

#include "kernel/attributes/attributes.h"
#include "kernel/attributes/attributevalue.h"
#include "kernel/attributes/registry.h"
#include "kernel/containers/atomlist.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/typedmess.h"
#include "kernel/text/binbuf.h"
#include "parameters/parameters.h"
#include "patcher/boxes/changedsettings.h"
#include "patcher/boxes/jboxview.h"
#include "patcher/boxes/restoring.h"
#include "patcher/functions.h"
#include "patcher/instancecount.h"
#include "patcher/keptpatcher.h"
#include "patcher/patcher.h"
#include "patcher/saving/patcherfile.h"
#include "zub/atom.h"
#include "zub/atomtext.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/post.h"
#include "zub/registry.h"
#include "zub/style.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"
#include "zub/zubstring.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <string>
#include <utility>
#include <vector>

static instancecount s_count("jbox_instances", "jbox_bytecount");

// Only code puts patchers into a dictionary. What a file holds under the same key is none.
static _jpatcher* patcher_in(_dictionary* d) {
    atom value = {};
    return dictionary_getatom(d, "#P"_sym, &value)
               ? nullptr
               : (_jpatcher*)atom_getobjclass(&value, "jpatcher"_sym);
}

// Objects in a dictionary go with that, so no attribute may take them from there.
static bool holds_objects(long count, const atom* atoms) {
    return std::any_of(atoms, atoms + count, [](const atom& a) { return a.type == ATYPE_OBJ; });
}

static void set_flags(_jbox* x, long flags) {
    // Compared with zero before the cast: a flag of 256 cast to int8_t as it is would become 0.
    const auto has = [flags](long flag) { return (int8_t)((flags & flag) != 0); };
    x->drawfirstin = has(boxflag_drawfirstin);
    x->drawborder = !has(boxflag_noborder);
    x->drawinlast = has(boxflag_drawinlast);
    x->nogrow = has(boxflag_nogrow);
    x->growy = has(boxflag_growy);
    x->growboth = has(boxflag_growboth);
    x->ignoreclick = has(boxflag_noclick);
    // A box that has the attribute "nextfocus" can be highlighted even if its class doesn't pass
    // the flag.
    x->canhilite = has(boxflag_highlight) || object_attr_get(x, "nextfocus"_sym);
    x->background = has(boxflag_background);
    x->mousedragdelta = has(boxflag_mousedragdelta);
    x->showportslocked = has(boxflag_portslocked);
    x->framelayer = has(boxflag_framelayer);
    x->inspectbox = has(boxflag_inspectbox);
}

// Text at the top level wins over text in the "textfield" dictionary. With neither, the result is
// null.
static const char* text_in(_dictionary* d) {
    const char* text = nullptr;
    if (dictionary_getstring(d, "text"_sym, &text))
        dictionary_getstring(dictionary_in(d, "textfield"_sym), "text"_sym, &text);
    return text;
}

// Reads the text as atoms, with the patcher's arguments in place of "#1" and so on. The text as it
// was typed stays in "frozen_text", or saving an abstraction would lose its placeholders.
static void set_text(_jbox* x, const char* text, const AttributeValue& arguments) {
    // The reading function moves the pointer it is given, so it gets a copy and text still points
    // to the beginning below.
    char* from = (char*)text;
    atombuf_text_flags(&x->text, &from, (long)strlen(text),
                       x->newobjtext ? ATOMTEXT_PLAIN_COMMA | ATOMTEXT_PLAIN_SEMI : 0);
    // If nothing was replaced, the atoms still say what was typed, and no second copy of the text
    // is needed.
    if (arguments.count < 1 || !atombuf_replacepoundargs(x->text, arguments.count, arguments.atoms))
        return;
    atom frozen;
    atom_setobj(&frozen, string_new(text));
    // If the attribute can't be added, the string has no owner and is freed here. Otherwise it
    // stays with the box until jbox_freefrozentext.
    if (object_addattr_atoms(x, "frozen_text", "object"_sym,
                             ATTR_FLAG_NODICT | ATTR_FLAG_USER_NOGET | ATTR_FLAG_USER_NOSET, 1,
                             &frozen))
        object_free(frozen.value.as_obj);
    else
        object_attr_setinvisible(x, "frozen_text"_sym, 1);
}

static void read_text(_jbox* x, _dictionary* d, const AttributeValue& arguments) {
    const char* const text = text_in(d);
    // x->text exists only for classes that pass boxflag_textatoms; the others keep no atoms of
    // their text.
    if (!text || !x->text)
        return;
    const char* name = "";
    dictionary_getstring(d, "zubclass"_sym, &name);
    x->newobjtext = name && !strcmp(name, "newobj");
    set_text(x, text, arguments);
}

void jbox_entertext(_jbox* x) {
    if (!x->text || !x->textfield)
        return;
    // Copied, because the pointer leads into the textfield's own memory.
    const std::string text = (const char*)object_method(x->textfield, "getptr"_sym);
    // The kept text belongs to what stood in the box before. It is freed before its attribute is
    // deleted, as afterwards nothing would lead to the string. set_text then adds a new one if the
    // new text has placeholders.
    if (object_attr_get(x, "frozen_text"_sym)) {
        jbox_freefrozentext(x);
        object_deleteattr(x, "frozen_text"_sym);
    }
    set_text(x, text.c_str(), AttributeValue(x->patcher, "arguments"_sym));
    jbox_showtypedtext(x);
}

static bool is_placeholder(const atom& a) {
    const char* text = nullptr;
    if (a.type == ATYPE_SYM && a.value.as_sym)
        text = a.value.as_sym->name;
    else if (atomisstring(&a))
        text = string_getptr((_string*)a.value.as_obj);
    // Looks at the beginning alone: "#1" and "#2-gain" count, "gain#1" and "##1" don't.
    return text && text[0] == '#' && text[1] >= '0' && text[1] <= '9';
}

static void add_frozen(_jbox* x, const char* name, const char* attrname) {
    atom on;
    atom_setlong(&on, 1);
    object_attr_addattr_atoms(x, name, attrname, "char"_sym, 0, 1, &on);
}

// The same for all other values: those that are replaced go into "replaced_args".
static void replace_arguments(_jbox* x, _dictionary* d, const AttributeValue& arguments) {
    _dictionary* replaced = nullptr;
    // The keys are listed beforehand, so adding "replaced_args" inside the loop doesn't disturb
    // the walk.
    for (symbol* const key : keys_of(d)) {
        long count = 0;
        atom* atoms = nullptr;
        // The first look leaves string objects as they are. Only an entry that has a placeholder
        // is fetched the second time, so the others keep their strings. "text" is left to
        // set_text.
        if (key == "text"_sym || dictionary_getatoms_ext(d, key, 0, &count, &atoms) ||
            std::none_of(atoms, atoms + count, is_placeholder) ||
            dictionary_getatoms(d, key, &count, &atoms) || // string objects become symbols
            holds_objects(count, atoms)) // records in a list belong to that list alone
            continue;
        // The atoms lie in the dictionary itself and are changed in place, so that read_attributes
        // later finds the replaced values. This copy is the only record of the placeholders.
        std::vector<atom> before(atoms, atoms + count);
        for (long j = 0; j < count; ++j)
            atom_replacearg(atoms + j, arguments.count, arguments.atoms, '#', 0, 0);
        if (std::equal(before.begin(), before.end(), atoms,
                       [](const atom& a, const atom& b) { return atom_equal(&a, &b); }))
            continue; // in a document "#1" stands for itself, and the user may change it
        // Made at the first replacement, so a dictionary without any gets no such entry. It
        // belongs to d.
        if (!replaced) {
            replaced = dictionary_new();
            dictionary_appenddictionary(d, "replaced_args"_sym, replaced);
        }
        dictionary_appendatoms(replaced, key, count, before.data());
        // A key that is no attribute of the box has nothing that could be marked; its old value is
        // in "replaced_args" already.
        if (!object_attr_get(x, key))
            continue;
        const char* const name = key->name;
        add_frozen(x, name, "frozen");
        add_frozen(x, name, "autofrozen");
        // With the argument 5 for "#1", the dictionary now says 5 and "freezevalue" says "#1".
        // "autofrozen" lets remember_replaced find the attribute again.
        object_attr_addattr_atoms(x, name, "freezevalue", "atom"_sym, 0, count, before.data());
    }
}

// What the dictionary says beside the attributes.
struct boxplace {
    // ps_ stands for no id here and in the next field; give_id and jbox_new test for it.
    symbol* id = ps_;
    symbol* before = ps_; // the id of the box above it
    long front = 0;
    boxtextinfo text = {};
};

static void read_attributes(_jbox* x, _dictionary* d, bool own, boxplace& place) {
    // Sets those attributes of the box that d has a value for, in the order of the list.
    const auto take = [x, d](std::initializer_list<symbol*> names) {
        for (symbol* name : names)
            dictionary_getattribute(d, name, name, x);
    };
    if (!dictionary_hasentry(d, "patching_rect"_sym)) { // a file of an old version
        long count = 0;
        atom* atoms = nullptr;
        // Without a "rect" of its own, the box takes the one of its class.
        if (dictionary_getatoms(d, "rect"_sym, &count, &atoms))
            dictionary_getatoms(dictionary_prototypefromclass(object_class(x)), "rect"_sym, &count,
                                &atoms);
        if (count > 0 && own) {
            // The atoms may lie in d itself, which is about to get another entry, so a copy is
            // appended.
            const std::vector<atom> rect(atoms, atoms + count);
            dictionary_appendatoms(d, "patching_rect"_sym, count, (atom*)rect.data());
        } else if (count > 0) {
            // d is the prototype here. An entry in it would reach the other boxes of the class, so
            // the value goes straight to this box.
            object_attr_setvalueof(x, "patching_rect"_sym, count, atoms);
        }
    }
    take({"patching_rect"_sym, "patching_position"_sym, "presentation"_sym});
    long count = 0;
    atom* atoms = nullptr;
    // Taken only if width and height are both above zero: a rect of 10, 20, 0, 0 is passed over
    // and the box keeps what it had.
    if (!dictionary_getatoms(d, "presentation_rect"_sym, &count, &atoms) && count >= 4 &&
        atom_getfloat(atoms + 2) > 0 && atom_getfloat(atoms + 3) > 0)
        object_attr_setvalueof(x, "presentation_rect"_sym, count, atoms);
    take({"presentation_position"_sym, "hint"_sym, "hidden"_sym, "fontname"_sym, "fontface"_sym,
          "fontsize"_sym, "color"_sym, "varname"_sym});
    dictionary_getdefsym(d, "id"_sym, &place.id, ps_);
    take({"background"_sym, "ignoreclick"_sym, "boxalpha"_sym, "annotation"_sym, "hinttrack"_sym});
    dictionary_getdefsym(d, "prototypename"_sym, &x->prototypename, ps_);
    dictionary_getdefsym(d, "orderbefore"_sym, &place.before, ps_);
    dictionary_getdeflong(d, "orderfront"_sym, &place.front, 0);
    dictionary_getdeflong(d, "fixwidth"_sym, &place.text.fixwidth, 0);
    dictionary_getdeflong(d, "linecount"_sym, &place.text.linecount, 0);
    dictionary_getdeflong(d, "presentation_linecount"_sym, &place.text.presentation_linecount, 0);
    take({"nextfocus"_sym, "prevfocus"_sym});
}

static void give_id(_jbox* x, _jpatcher* patcher, symbol* asked) {
    // The id that was asked for may have been mapped to another one already. The result is kept if
    // no box in the patcher has it. Otherwise the box gets a new id and the change is noted, so
    // that a later look for the old id leads to this box. This must happen before the box is
    // linked, or it could meet itself in the search.
    symbol* const chosen = jpatcher_getnamechange(patcher, asked); // by whoever pastes it
    if (chosen != ps_ && !jpatcher_getboxfromid(patcher, chosen)) {
        x->id = chosen;
        return;
    }
    x->id = jpatcher_newobjid(patcher);
    if (asked != ps_)
        jpatcher_appendnamechange(patcher, asked, x->id);
}

static void make_textfield(_jbox* x, _dictionary* d) {
    atom owner;
    atom_setobj(&owner, x);
    x->textfield = (object*)object_new_typed("nobox"_sym, "textfield"_sym, 1, &owner);
    if (dictionary_getattribute(d, "textjustification"_sym, "textjustification"_sym, x))
        jbox_settextjustification(x, x->textjustification);
    const char* text = nullptr;
    // As it was typed: atoms give back fewer digits. But not with "#1" in it.
    const bool typed = !x->text || !object_attr_get(x, "frozen_text"_sym);
    // d may be null, which the test before text_in takes care of. If the typed text can't be used,
    // the field is filled from the atoms, where arguments already stand in place of "#1".
    if (x->textfield && typed && d && (text = text_in(d)) && *text)
        object_method(x->textfield, "settext"_sym, text);
    else if (x->text)
        jbox_updatetextfield_lock(x, 0, nullptr);
    dictionary_getattribute(d, "textcolor"_sym, "textcolor"_sym, x);
}

// Unless it had still to get the size that its font and its text need.
static bool keeps_size(_dictionary* d) {
    return Restoring::isOn() && !dictionary_hasentry(d, "unfitted"_sym);
}

bool jbox_isunfitted(_jbox* x) {
    // The entry is there from jbox_new until fit_text takes it out, so its presence alone says
    // that the size is still open.
    void* waiting = nullptr;
    return !object_obex_lookup(x, "boxtextinfo"_sym, &waiting) && waiting;
}

// Once the class has told the margins of its text. What waits for a view stays.
static void fit_text(_jbox* x) {
    // Does nothing while the text is deferred, and nothing the second time, as the entry is gone
    // by then.
    void* found = nullptr;
    if (x->state & jboxstate_textdeferred || object_obex_lookup(x, "boxtextinfo"_sym, &found) ||
        !found)
        return;
    // Copied and taken out before the size changes, so that the box no longer counts as unfitted
    // meanwhile. Taking it out doesn't free the memory; the next line but one does.
    const boxtextinfo text = *(boxtextinfo*)found;
    object_obex_chuck(x, "boxtextinfo"_sym);
    sysmem_freeptr(found);
    jbox_fixnewwidth(x, text);
    if (x->growboth) // the box has the size that it was given
        return;
    // The saved number of lines applies to each rect on its own, since a box may be narrower in
    // presentation than in the patcher. The second rect matters only if the box is part of the
    // presentation.
    jbox_reline(x, "patching_rect"_sym, text.linecount);
    if (x->presentation)
        jbox_reline(x, "presentation_rect"_sym, text.presentation_linecount);
}

// Lets others find the box, and the box hear what happens to itself.
static void register_box(_jbox* x) {
    const zubclass* const c = object_class(x);
    // Boxes of these three classes get no registered name, and they don't attach to themselves
    // either.
    for (symbol* name : {"newobj"_sym, "message"_sym, "comment"_sym})
        if (c->name == name)
            return;
    object_register("box"_sym, symbol_unique(), x);
    if (c->flags & CLASS_FLAG_NEWDICTIONARY)
        object_attach_byptr(x, x);
}

// Returns an error before anything is made if no patcher is found, and x->patcher then stays null,
// by which jbox_free knows such a box. The order within matters: arguments are put into the
// dictionary before attributes are read from it, the id is given before the box is linked, and its
// place among the others is set after that.
long jbox_new(_jbox* x, long flags, long argc, atom* argv) {
    void* const newest = g_zub_newest; // the textfield and others that are made here don't count
    // Starts at patcher, so the header before it, which the allocation filled in, is kept.
    memset((char*)x + offsetof(_jbox, patcher), 0, sizeof(_jbox) - offsetof(_jbox, patcher));
    zubclass* const c = object_class(x);
    _dictionary* const prototype = dictionary_prototypefromclass(c);
    // What is read if the arguments bring no dictionary. A class with CLASS_FLAG_NEWDICTIONARY
    // takes its dictionary and its patcher from the arguments, the others get the patcher first
    // and perhaps a dictionary second.
    _dictionary* d = prototype;
    _jpatcher* patcher = nullptr;
    if (c->flags & CLASS_FLAG_NEWDICTIONARY) {
        d = object_dictionaryarg(argc, argv);
        patcher = d ? patcher_in(d) : nullptr;
        if (!patcher)
            object_error((object*)x, "no patcher in box dictionary constructor");
    } else if (argc > 0) {
        // Asked for by class, so an argument of another kind counts as no patcher.
        patcher = (_jpatcher*)atom_getobjclass(argv, "jpatcher"_sym);
        if (argc > 1)
            d = (_dictionary*)atom_getobjclass(argv + 1, "dictionary"_sym);
    }
    if (!patcher)
        return KERR_GENERIC;

    // Any earlier entry is taken out first. The new one is a mere reference, so freeing the obex
    // doesn't free the box through it.
    object_obex_chuck(x, "#B"_sym);
    object_obex_storeflags(x, "#B"_sym, x, KFLAG_REF);
    x->patcher = &patcher->header;
    x->hidden = patcher->hidenewboxes != 0;
    x->varname = x->id = x->prototypename = ps_;
    x->color = {1, 1, 1, 1};
    x->useimagebuffer = 1;
    set_flags(x, flags);
    x->fontname = jpatcher_get_default_fontname(patcher);
    x->fontsize = jpatcher_get_default_fontsize(patcher);
    x->fontface = (int8_t)jpatcher_get_default_fontface(patcher);
    x->textjustification = object_attr_getchar(patcher, "textjustification"_sym);
    if (flags & boxflag_textatoms)
        x->text = atombuf_new(0, nullptr);
    // While no view of the patcher is visible, the size of the text has to wait. The state keeps
    // fit_text from running too early.
    const bool deferred = patcher->visibleviews <= 0;
    if (deferred)
        x->state = jboxstate_textdeferred;

    boxplace place;
    if (d) {
        const AttributeValue arguments(patcher, "arguments"_sym);
        // Comes before replace_arguments, which skips "text": the text has its own way of keeping
        // what was typed.
        read_text(x, d, arguments);
        object_style_init(x);
        const bool own = d != prototype; // the prototype serves all boxes of the class
        // Skipped for the prototype, where the arguments of one patcher would end up in boxes of
        // others.
        if (arguments.count > 0 && own)
            replace_arguments(x, d, arguments);
        read_attributes(x, d, own, place);
        // The size has to be worked out later if no view is visible, if a textfield shows the
        // text, or if the box is being restored. A restored box without "unfitted" keeps the size
        // from its record and gets no entry.
        if ((deferred || flags & boxflag_textfield || Restoring::isOn()) && !keeps_size(d))
            if (auto* info = (boxtextinfo*)sysmem_newptr(sizeof(boxtextinfo))) {
                *info = place.text;
                // The flag makes the memory go with the obex, in case the box is freed before
                // fit_text has used it.
                object_obex_storeflags(x, "boxtextinfo"_sym, info, KFLAG_MEMORY);
            }
    }
    give_id(x, patcher, place.id);
    if (d) {
        // These four read d now, but two of them store their part for jbox_ready: frozen names,
        // and attributes of attributes.
        jbox_getinstanceattributes(x, d);
        jbox_markfrozenattributes(x, d);
        jbox_cacheattrattributes(x, d);
        jboxview_cachejboxviewattributes(x, d);
    }
    if (flags & boxflag_textfield)
        make_textfield(x, d);
    object_attr_style_process(x, d);
    dictionary_getattribute(d, "jspainterfile"_sym, "jspainterfile"_sym, x);

    // The box has to be in the patcher's list before it can be moved within it.
    jpatcher_linkbox(patcher, x);
    // Null if no box in the patcher has that id; then "orderfront" may still decide.
    _jbox* const above =
        place.before == ps_ ? nullptr : jpatcher_getboxfromid(patcher, place.before);
    if (above && above != x)
        jbox_orderbefore(x, above);
    else if (place.front) // also above boxes that the background would lie below
        jbox_orderafter(x, (_jbox*)patcher->boxes->tail->thing);
    g_zub_newest = newest;
    register_box(x);
    // Reached only by a box that has a patcher. jbox_free subtracts the same size under the same
    // condition, which keeps both counts even.
    s_count.add(1, (long)object_class(x)->size);
    return KERR_NONE;
}

// What the arguments made of the placeholders. Once an attribute has another value, that one is
// saved.
static void remember_replaced(_jbox* x) {
    const mobex* const extension = object_mobex_get(x);
    // Without attributes of its own, the box has none that replace_arguments could have marked.
    if (!extension || !extension->attributes)
        return;
    std::vector<symbol*> names;
    // The walk only collects names. Values are read and added afterwards, when the table is no
    // longer being walked.
    hashtab_funall(
        extension->attributes,
        (method) + [](_hashtab_entry* e, std::vector<symbol*>* names) -> long {
            if (object_attr_getlong(e->value, "autofrozen"_sym))
                names->push_back((symbol*)e->key);
            return 0;
        },
        &names);
    // Continues the example of "#1" and 5: "replacedvalue" becomes what the attribute really holds
    // now, which may differ from the 5 that was given.
    for (symbol* name : names)
        if (const AttributeValue value(x, name); value.count > 0)
            object_attr_addattr_atoms(x, name->name, "replacedvalue", "atom"_sym, 0, value.count,
                                      value.atoms);
}

// Finishes a box after jbox_new. Frozen names and attributes of attributes come first, as they
// need the attributes to be there; then the ports, the size, and the values to be remembered. The
// box is announced to its patcher before the ready state is set.
void jbox_ready(_jbox* x) {
    jbox_process_frozen_pendingattrs(x);
    jbox_getattrattributes(x);
    if (jboxview_can_display_containingview(x))
        jboxview_restorejboxviewattributes(x);
    jbox_io(x);
    if (x->textfield)
        object_attr_setchar(x->textfield, "ready"_sym, 1);
    object_obex_autostimulate_set(x, 1);
    const auto fit = [x] {
        fit_text(x);
        jbox_validaterects(x);
    };
    // Sizes are taken from records until the box is ready.
    const bool fitslater = Restoring::isOn() && jbox_isunfitted(x);
    // A restored box that still lacks its size is fitted at the very end, after the ready state is
    // set. The others are fitted here, so that their size is settled when the patcher hears of
    // them.
    if (!fitslater)
        fit();
    remember_replaced(x);
    object_parameter_ownerready(x);
    jpatcher_boxnotify(x->patcher, x, "newobject"_sym);
    "g_zub_newest_box"_sym->thing = x;
    x->state |= jboxstate_ready;
    if (fitslater)
        fit();
}

// Null if nothing was replaced in the text. The characters belong to the box's string and are
// valid until jbox_freefrozentext.
const char* jbox_frozentext(void* x) {
    void* const text =
        object_attr_get(x, "frozen_text"_sym) ? object_attr_getobj(x, "frozen_text"_sym) : nullptr;
    return text ? string_getptr((_string*)text) : nullptr;
}

void jbox_freefrozentext(_jbox* x) {
    if (!object_attr_get(x, "frozen_text"_sym))
        return;
    void* const text = object_attr_getobj(x, "frozen_text"_sym);
    if (!text)
        return;
    // Cleared before the string is freed, so that the attribute never points to freed memory. The
    // attribute itself stays, and a second call finds null and returns.
    object_attr_setobj(x, "frozen_text"_sym, nullptr);
    object_free(text);
}

void jbox_free(_jbox* x) {
    if (!x->patcher) // jbox_new refused it
        return;
    const KeptPatcher kept((_jpatcher*)x->patcher);
    // Told while the box is still linked and whole, so that listeners can look at it once more.
    jpatcher_boxnotify(x->patcher, x, "free"_sym);
    jpatcher_unlinkbox(x->patcher, x);
    patcher_forget(x);
    jbox_dropnewtext(x);
    changedsettings_forget(x);
    if (void* const view = jbox_get_jboxview(x))
        object_free(view);
    jbox_freefrozentext(x);
    // Here and below the field becomes null before its content is freed, so whatever looks at the
    // box meanwhile finds nothing instead of something half gone.
    if (object* const textfield = std::exchange(x->textfield, nullptr))
        object_free(textfield);
    if (atombuf* const text = std::exchange(x->text, nullptr))
        atombuf_free(text);
    for (char** text : {&x->annotation, &x->hint})
        if (char* const old = std::exchange(*text, nullptr))
            sysmem_freeptr(old);
    // The ports of another object go with that.
    if (x->firstin && x->firstin != &x->header) {
        // With the lists left in place, freeing the box's header would free ports that another
        // object frees, too. If firstin is the header, the lists are the box's own and stay.
        x->header.inlets = nullptr;
        x->header.outlets = nullptr;
    }
    s_count.add(-1, (long)object_class(x)->size);
}

long jbox_get_bogus(_jbox* x) {
    return x->bogus;
}

// Attributes of one box.

void jbox_getinstanceattributes(_jbox* x, _dictionary* d) {
    // Adds the values from "instance_attributes" as new attributes of this one box, hidden from
    // the user. An entry that can't be read, holds objects or can't be added is passed over, and
    // the rest are still taken.
    _dictionary* const attributes = dictionary_in(d, "instance_attributes"_sym);
    if (!attributes)
        return;
    for (symbol* const key : keys_of(attributes)) {
        // An attribute of the box hides the class's. A file must not replace the objects that the
        // box relies on, such as its patcher, nor bring objects that go with the dictionary.
        void* const hidden = object_attr_get(x, key);
        // Only a hidden attribute of type "object" stops the entry; one with plain values may be
        // covered by it.
        if (hidden && object_method(hidden, "gettype"_sym) == "object"_sym)
            continue;
        long argc = 0;
        atom* argv = nullptr;
        if (dictionary_getatoms(attributes, key, &argc, &argv) || holds_objects(argc, argv))
            continue;
        if (object_addattr_atoms(x, key->name, "atom"_sym,
                                 ATTR_FLAG_USER_NOGET | ATTR_FLAG_USER_NOSET, argc, argv))
            continue;
        atom on;
        atom_setlong(&on, 1);
        // Marks the attribute as one that came from this dictionary, which tells it apart from
        // others that the box has added to itself.
        object_attr_addattr_atoms(x, key->name, "instanceattr", "long"_sym, 0, 1, &on);
    }
}

void jbox_markfrozenattributes(_jbox* x, _dictionary* d) {
    long count = 0;
    atom* names = nullptr;
    // Only notes the names. The freezing itself happens in jbox_ready, through
    // jbox_process_frozen_pendingattrs.
    if (dictionary_getatoms(d, "frozen_box_attributes"_sym, &count, &names))
        return;
    for (long i = 0; i < count; ++i)
        if (symbol* const name = atom_getsym(names + i); name != ps_)
            jbox_markattributefrozen(x, name);
}

// Makes the list at the first name and appends to it after that. If the list can't be made, the
// name is dropped.
void jbox_markattributefrozen(_jbox* x, symbol* name) {
    void* names = nullptr;
    object_obex_lookup(x, "frozen_pendingattrs"_sym, &names);
    if (!names) {
        names = linklist_new();
        if (!names)
            return;
        // The entries are symbols, which the list must not free when it is freed itself.
        linklist_flags((_linklist*)names, KFLAG_DATA);
        object_obex_store(x, "frozen_pendingattrs"_sym, names);
    }
    linklist_append((_linklist*)names, name);
}

// Takes a value out of the extension and frees it at the end.
template <class T> static std::unique_ptr<T, long (*)(void*)> take_stored(_jbox* x, symbol* key) {
    void* value = nullptr;
    object_obex_lookup(x, key, &value);
    // Taken out of the obex because the returned pointer frees it; left there, it would be freed
    // again with the box. Without a value the result is empty.
    if (value)
        object_obex_chuck(x, key);
    return {(T*)value, object_free};
}

void jbox_process_frozen_pendingattrs(_jbox* x) {
    const auto names = take_stored<_linklist>(x, "frozen_pendingattrs"_sym);
    for (long i = 0; names && i < linklist_getsize(names.get()); ++i) {
        auto* const name = (symbol*)linklist_getindex(names.get(), i);
        // A name that no attribute of the box answers to is dropped with the list.
        if (object_attr_get(x, name))
            object_attr_freeze(x, name, 1);
    }
}

void replace_placeholders(_dictionary* d, void* patcher) {
    // Changes the values of d in place: with the arguments 5 and "foo", an entry of "#2" and 10
    // becomes "foo" and 10. Without arguments d stays as it is, placeholders included.
    const AttributeValue arguments(patcher, "arguments"_sym);
    if (arguments.count < 1)
        return;
    for (const linklistelem* e = d->order->head; e; e = e->next) {
        long count = 0;
        atom* atoms = nullptr;
        dictionary_entry_getvalues((_dictionary_entry*)e->thing, &count, &atoms);
        for (long i = 0; i < count; ++i)
            atom_replacearg(atoms + i, arguments.count, arguments.atoms, '#', 0, 0);
    }
}

// The dictionary still belongs to the box, so the caller must not free it. Null if no setting had
// a placeholder.
_dictionary* jbox_typedsettings(const _jbox* x) {
    void* found = nullptr;
    object_obex_lookup((void*)x, "##typedsettings##"_sym, &found);
    return (_dictionary*)found;
}

// The box takes over the dictionary and frees the one it had, so the two must not be the same.
// Null merely removes what was there.
void jbox_settypedsettings(_jbox* x, _dictionary* typed) {
    if (_dictionary* const before = jbox_typedsettings(x)) {
        object_obex_chuck(x, "##typedsettings##"_sym);
        object_free(before);
    }
    if (typed)
        object_obex_store(x, "##typedsettings##"_sym, typed);
}

// Collects the entries that contain a placeholder, as they were typed. The record is made at the
// first such entry; if there is none, null goes to jbox_settypedsettings and an older record
// disappears as well.
static void keep_typedsettings(_jbox* x, _dictionary* settings) {
    _dictionary* typed = nullptr;
    for (symbol* const key : keys_of(settings)) {
        long count = 0;
        atom* atoms = nullptr;
        if (!dictionary_getatoms(settings, key, &count, &atoms) && !holds_objects(count, atoms) &&
            std::any_of(atoms, atoms + count, is_placeholder) && (typed || (typed = new_record())))
            dictionary_appendatoms(typed, key, count, atoms);
    }
    jbox_settypedsettings(x, typed);
}

void jbox_cacheattrattributes(_jbox* x, _dictionary* d) {
    _dictionary* const found = dictionary_in(d, "saved_attribute_attributes"_sym);
    // A copy, because placeholders are replaced in it below and because it outlives the call,
    // while d belongs to the caller.
    auto* const saved = found ? (_dictionary*)object_clone(found) : nullptr;
    if (!saved)
        return;
    if (_dictionary* const settings = dictionary_in(saved, "valueof"_sym)) {
        // Has to come before the replacement, after which no placeholder could be found any more.
        if (AttributeValue(x->patcher, "arguments"_sym).count > 0)
            keep_typedsettings(x, settings);
        replace_placeholders(settings, x->patcher);
    }
    // Waits here until jbox_getattrattributes takes it out and frees it.
    object_obex_store(x, "saved_attribute_attributes"_sym, saved);
}

void jbox_getattrattributes(_jbox* x) {
    const auto saved = take_stored<_dictionary>(x, "saved_attribute_attributes"_sym);
    if (!saved)
        return;
    // Two levels: the outer key names an attribute of the box, the inner one an attribute of that
    // attribute. An outer name that the box doesn't know is skipped with all it holds.
    for (symbol* const name : keys_of(saved.get())) {
        _dictionary* const values = dictionary_in(saved.get(), name);
        if (!values || !object_attr_get(x, name))
            continue;
        for (symbol* const key : keys_of(values)) {
            long argc = 0;
            atom* argv = nullptr;
            if (!dictionary_getatoms(values, key, &argc, &argv) && !holds_objects(argc, argv))
                object_attr_attr_setvalueof(x, name, key, argc, argv);
        }
    }
}

// Old patchers, whose boxes began with other values.

static bool needs_legacy_defaults(void* x, _dictionary* d) {
    // True as soon as one key of d names an attribute with a "legacydefault" and without a
    // "legacyexception" that is set.
    const std::vector<symbol*> keys = keys_of(d);
    return std::any_of(keys.begin(), keys.end(), [x](symbol* key) {
        return object_attr_attr_get(x, key, "legacydefault"_sym) &&
               !object_attr_attr_getlong(x, key, "legacyexception"_sym);
    });
}

// Fills d with the old default values of the class before they are read. The lowest bit of force
// does without the look at the keys of d, so 1 and 3 force it and 2 doesn't. A current user
// interface setting stops it in either case.
void jbox_processlegacydefaults(void* x, _dictionary* d, long force) {
    if (!x || !d || jpatcher_dictionary_modernui(nullptr) ||
        !(force & 1 || needs_legacy_defaults(x, d)))
        return;
    // Leads from the name of an attribute to the key under which its value stands in a dictionary.
    // The two can differ, which is why the value is appended under key and not under name.
    auto* const table =
        (_hashtab*)class_extra_lookup(object_class(x), "legacydefaults"_sym); // to dictionary keys
    for (symbol* const name : keys_of(table)) {
        symbol* key = nullptr;
        long argc = 0;
        atom* argv = nullptr;
        if (!dictionary_hasentry(d, name) && !hashtab_lookupsym(table, name, &key) &&
            !object_attr_attr_getvalueof(x, name, "legacydefault"_sym, &argc, &argv) && argc > 0)
            dictionary_appendatoms(d, key, argc, argv);
        // The values were handed out for this round alone, so they are freed before the next one
        // starts with a null pointer again.
        sysmem_freeptr(argv);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

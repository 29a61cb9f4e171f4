// The object box: it makes the object that its text names, and shows that object's ports.

#include "patcher/boxes/objectbox.h"

#include "kernel/attributes/attributes.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/attributes/attributevalue.h"
#include "kernel/codecs/fontinfo.h"
#include "kernel/containers/atomlist.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/header.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/patcheraround.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/typedmess.h"
#include "kernel/text/binbuf.h"
#include "patcher/boxes/box.h"
#include "patcher/boxes/boxclass.h"
#include "patcher/boxes/completion.h"
#include "patcher/boxes/jboxview.h"
#include "patcher/boxes/passage.h"
#include "patcher/defaults/defaults.h"
#include "patcher/functions.h"
#include "patcher/keptpatcher.h"
#include "patcher/patcher.h"
#include "patcher/saving/longtext.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/windowcalls.h"
#include "system/stackroom.h"
#include "zub/atom.h"
#include "zub/atomtext.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/dictionary.h"
#include "zub/evaluate.h"
#include "zub/eventcontext.h"
#include "zub/format.h"
#include "zub/hashtab.h"
#include "zub/jcolor.h"
#include "zub/jdrag.h"
#include "zub/jgraphics.h"
#include "zub/loader.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/patcherview.h"
#include "zub/post.h"
#include "zub/stringutil.h"
#include "zub/style.h"
#include "zub/sysmem.h"
#include "zub/textfield.h"
#include "zub/transforms.h"
#include "zub/translation.h"
#include "zub/typedmess.h"
#include "zub/zubstring.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <set>
#include <span>
#include <string>
#include <utility>
#include <vector>

// Turns what is typed in a box into a live object and keeps the two bound until the box is freed.
// jnewobj_new reads a record and either replaces the box through convert, or takes the object that
// make_object leaves in g_zub_newest and binds it with attach. Settings follow in a fixed order:
// typed words, saved messages, saved and frozen attributes, then the box's own attributes.
// jnewobj_jsave writes the entries that construction reads back, so their keys have to match.
// Constructors find their box and patcher through the bindings of two common symbols, which are
// restored afterwards because construction nests. jnewobj_initclass has to run first, since boxes
// are allocated from the class it stores.
zubclass* s_jnewobj_class;
// Read in prepare_textfield when a box is made, and passed on negated: while it is nonzero, the
// text field is told that it doesn't want the return key.
char g_zub_newobj_return_enters = 1;

// A subpatcher that lies deeper stays a record, which no edit can reach and every save keeps.
constexpr int deepest_subpatcher = 400;

// Null when there is no text, when it is empty, and when it begins with something other than a
// symbol: "metro 100" gives metro, "5 6" gives null. Callers pass the null on, so names_subpatcher
// and ui_class have to cope with it.
symbol* first_word(const _jnewobj* x) {
    const atombuf* const text = x->box.text;
    return text && text->count && text->atoms->type == ATYPE_SYM ? text->atoms->value.as_sym
                                                                 : nullptr;
}

bool names_subpatcher(symbol* name) {
    return name == "p"_sym || name == "patcher"_sym;
}

// Judges by the text alone, so it can be asked before an object exists. jnewobj_jsave relies on it
// to tell a subpatcher, whose contents go into this record, from a patcher that the box loaded by
// name.
long jnewobj_containspatcher(_jnewobj* x) {
    return names_subpatcher(first_word(x));
}

// No patcher, no name and ps_ all lead to "box", so class lookups get a usable name space in each
// case.
static symbol* name_space_of(const _jpatcher* patcher) {
    symbol* const name = patcher ? patcher->classnamespace : nullptr;
    return name && name != ps_ ? name : "box"_sym;
}

symbol* jnewobj_classnamespace(_jnewobj* x) {
    return name_space_of(patcher_of(&x->box));
}

// Copies entries that `to` lacks, at most `count` values of each.
static bool copy_entry(_dictionary* from, symbol* key, _dictionary* to, symbol* as, long most) {
    long count = 0;
    atom* atoms = nullptr;
    // The dictionary calls return nonzero on failure. An entry with an object anywhere among its
    // values is refused whole, so no object gets to be shared by two records.
    if (dictionary_getatoms(from, key, &count, &atoms) || count < 1 ||
        std::any_of(atoms, atoms + count, [](const atom& a) { return a.type == ATYPE_OBJ; }))
        return false;
    // Cuts the list at `most`: with 2, a rectangle of 10 20 100 22 gives 10 20. A list that comes
    // down to one value is appended as a plain atom below, not as a list.
    std::vector<atom> values(atoms, atoms + std::min(count, most));
    if (values.size() == 1)
        return !dictionary_appendatom(to, as, values.data());
    return !dictionary_appendatoms(to, as, (long)values.size(), values.data());
}

// Conversion: a text that names a class with a box of its own.

static void copy_position(_dictionary* from, _dictionary* to, symbol* position, symbol* rect) {
    // What the new record has already wins, as it comes from the typed settings. Otherwise the
    // position is taken, or else the first two values of the rectangle. The width and height of
    // the old box are not carried over.
    if (!dictionary_hasentry(to, position) && !dictionary_hasentry(to, rect) &&
        !copy_entry(from, position, to, position, 2))
        copy_entry(from, rect, to, position, 2);
}

// Concerns message boxes whose record says nothing of their size in the patching view. A
// patching_position doesn't count as such, since it gives a place but no width.
void fit_message(const zubclass* c, _dictionary* record) {
    if (c->name != "message"_sym || dictionary_hasentry(record, "patching_rect"_sym) ||
        dictionary_hasentry(record, "patching_size"_sym) || dictionary_hasentry(record, "rect"_sym))
        return;
    const bool presented = dictionary_hasentry(record, "presentation_rect"_sym) ||
                           dictionary_hasentry(record, "presentation_size"_sym);
    // With neither a presentation rectangle nor size, both bits are set. With one of them,
    // FIXWIDTH_PATCHING stands alone, so that the given presentation width is left as it is.
    dictionary_appendlong(record, "fixwidth"_sym,
                          FIXWIDTH_PATCHING | (presented ? 0 : FIXWIDTH_PRESENTATION));
}

// What was typed behind the name of a box for text is its text, up to the first setting.
static void keep_words(const zubclass* c, const char* typed, _dictionary* record) {
    if ((c->name != "message"_sym && c->name != "comment"_sym) ||
        dictionary_hasentry(record, "text"_sym))
        return;
    static const char blanks[] = " \t\r\n";
    // Steps over leading blanks, the class name, and the blanks behind it, so that `typed` stands
    // on the first word that follows.
    typed += strspn(typed, blanks);
    typed += strcspn(typed, blanks);
    typed += strspn(typed, blanks);
    const char* end = typed;
    // Goes on word by word, so an "@" ends the text only at the start of a word: "a@b" is kept.
    // "message hello there @fontsize 12" gives "hello there " with its last blank, and "message
    // @fontsize 12" leaves end at typed, so no entry is made.
    while (*end && *end != '@') {
        end += strcspn(end, blanks);
        end += strspn(end, blanks);
    }
    if (end > typed)
        dictionary_appendstring(record, "text"_sym, std::string(typed, end).c_str());
}

// The setting of a class that takes the file whose name is typed behind its own; null: it has none.
static symbol* file_setting(const zubclass* c) {
    return c->name == "fpic"_sym ? "pic"_sym : c->name == "rudi"_sym ? "url"_sym : nullptr;
}

static void keep_file(const zubclass* c, const atombuf* text, _dictionary* record) {
    // Takes the word right behind the class name: "fpic a.png" gives pic the value a.png. A number
    // or a word that begins with "@" is no file name, and a setting that was typed out in full has
    // already reached the record and wins.
    symbol* const setting = file_setting(c);
    const atom* const typed = text && text->count > 1 ? text->atoms + 1 : nullptr;
    if (setting && typed && typed->type == ATYPE_SYM && *typed->value.as_sym->name != '@' &&
        !dictionary_hasentry(record, setting))
        dictionary_appendsym(record, setting, typed->value.as_sym);
}

// Builds the record for the box that replaces this one; the caller has to free it. Typed settings
// go in first, then the old record and the class defaults fill in what is still lacking. That
// order is what gives typed settings precedence.
static _dictionary* describe_ui_box(_jnewobj* x, _dictionary* d, zubclass* c) {
    _dictionary* const record = new_record();
    if (!record)
        return nullptr;
    dictionary_appendsym(record, "zubclass"_sym, c->name);
    const atombuf* const text = x->box.text;
    // The first atom is the class name, so the settings start at the second and number one less.
    // The count is passed as a short, hence the upper bound: a longer text would wrap to a wrong
    // count, so its settings are left out.
    if (text && text->count > 1 && text->count <= INT16_MAX)
        attr_args_dictionary(record, (short)(text->count - 1), (atom*)text->atoms + 1);
    keep_file(c, text, record);
    copy_position(d, record, "patching_position"_sym, "patching_rect"_sym);
    // A presentation rectangle counts only if it has a width. Without that test, a box that was
    // never given a place in the presentation would bring an empty rectangle along as its
    // position.
    _rect shown{};
    if (dictionary_hasentry(d, "presentation_position"_sym) ||
        (!dictionary_gettrect(d, "presentation_rect"_sym, &shown) && shown.width > 0))
        copy_position(d, record, "presentation_position"_sym, "presentation_rect"_sym);
    for (symbol* name : {"id"_sym, "varname"_sym, "hidden"_sym, "orderfront"_sym, "orderbefore"_sym,
                         "presentation"_sym})
        if (!dictionary_hasentry(record, name))
            copy_entry(d, name, record, name, 1);
    const char* typed = nullptr;
    if (!dictionary_getstring(d, "text"_sym, &typed) && typed) {
        if (!dictionary_hasentry(record, "boxtext"_sym))
            dictionary_appendstring(record, "boxtext"_sym, typed);
        keep_words(c, typed, record);
    }
    // Has to come before the defaults: a rectangle among them would look like a size that somebody
    // chose, and the fixwidth entry would be left out.
    fit_message(c, record);
    dictionary_copyunique_defaults(record, c);
    return record;
}

// Entries that boxes read from their record, though they are no attributes.
static bool is_entry(symbol* name) {
    // Built at the first call. The set compares addresses, which works because each name has a
    // single symbol.
    static const std::set<symbol*> entries{
        "boxtext"_sym,
        "data"_sym,
        "fixwidth"_sym,
        "id"_sym,
        "linecount"_sym,
        "numinlets"_sym,
        "numoutlets"_sym,
        "orderbefore"_sym,
        "orderfront"_sym,
        "outlettype"_sym,
        "patcher"_sym,
        "patching_position"_sym,
        "patching_size"_sym,
        "position"_sym,
        "presentation_position"_sym,
        "rect"_sym,
        "size"_sym,
        "presentation_size"_sym,
        "text"_sym,
        "textfield"_sym,
        "value"_sym,
    };
    return entries.count(name) > 0;
}

// Says which settings in a typed text the box doesn't have.
static void check_settings(void* box, const std::vector<atom>& typed) {
    // Reports and changes nothing. A lone "@" is no setting, and for atoms that are not symbols
    // `word` is empty, so the test fails before a name is made.
    for (const atom& a : typed) {
        const char* const word = a.type == ATYPE_SYM ? a.value.as_sym->name : "";
        if (symbol* const name = *word == '@' && word[1] ? gensym(word + 1) : nullptr;
            name && !object_attr_get(box, name) && !is_entry(name))
            object_error((object*)box, "\"%s\" is not a valid attribute argument", name->name);
    }
}

// Frees x and returns the box that takes its place, or null, so the caller must not touch x
// afterwards. All that is needed later, the patcher, the typed atoms and the record, is gathered
// before the free.
static void* convert(_jnewobj* x, _dictionary* d, zubclass* c) {
    _jpatcher* const patcher = patcher_of(&x->box);
    const atombuf* const text = x->box.text;
    // A copy, because the atoms go with the box. Without a text both pointers are null, which
    // makes an empty vector.
    const std::vector<atom> typed(text ? text->atoms : nullptr,
                                  text ? text->atoms + text->count : nullptr);
    _dictionary* const record = describe_ui_box(x, d, c);
    object_free(x);
    if (!record)
        return nullptr;
    atom argument, made;
    atom_setobj(&argument, record);
    jpatcher_newobject(patcher, "newobject"_sym, 1, &argument, &made);
    object_free(record);
    void* const box = made.type == ATYPE_OBJ ? made.value.as_obj : nullptr;
    if (box)
        check_settings(box, typed);
    return box;
}

// Finds the class in the name space of the patcher without regard to case. It gives null for a
// null name, for an unknown one, and for a class that isn't a box of its own, so a result means
// that the box has to be converted.
zubclass* ui_class(_jpatcher* patcher, symbol* name) {
    zubclass* const c = name ? class_findbyname_casefree(name_space_of(patcher), name) : nullptr;
    return c && class_is_ui(c) ? c : nullptr;
}

// Making the object. Each leaves it in g_zub_newest.

static void make_placeholder() {
    // Serves two cases: an empty or unevaluated text, where the box is in order, and an object
    // that couldn't be made, where jnewobj_new marks the box as bogus as well.
    g_zub_newest = object_new_typed("box"_sym, "jbogus"_sym, 0, nullptr);
}

static _dictionary* new_subpatcher_record(_jpatcher* around) {
    _dictionary* const d = new_record();
    if (!d)
        return nullptr;
    dictionary_appendlong(d, "visible"_sym, 1);
    dictionary_appendlong(d, "locked"_sym, 0);
    if (around->subpatcher_template && around->subpatcher_template != ps_)
        dictionary_appendsym(d, "newobj_subpatcher_template"_sym, around->subpatcher_template);
    return d;
}

// Makes the inner patcher either from the record saved in d or from a fresh one. When it gives up,
// g_zub_newest stays as it was, null for a box of its own, and jnewobj_new puts a placeholder
// there and keeps d.
static void make_subpatcher(_jnewobj* x, _dictionary* d) {
    // Counts the calls that are under way, as the inner patcher makes its own boxes and these come
    // back here. The outermost call sees 0, so 400 levels are made and the next one, which sees
    // 400, is refused.
    static int depth;
    _jpatcher* const around = patcher_of(&x->box);
    _dictionary* const saved = dictionary_in(d, "patcher"_sym);
    if (depth >= deepest_subpatcher || !stack_has_room()) {
        object_error((object*)x, "patchers are nested too deep");
        return;
    }
    _dictionary* const inner = saved ? saved : new_subpatcher_record(around);
    if (!inner)
        return;
    // Who the patcher is, and what holds it, is never up to a file.
    forget_entries(inner, {"###box###"_sym, "filename"_sym, "vol"_sym, "arguments"_sym});
    // A saved subpatcher gets the arguments of the patcher around it, so that placeholders inside
    // stand for the same values there. They are put in anew, since those from the file have just
    // been removed.
    if (saved) {
        const AttributeValue arguments(around, "arguments"_sym);
        if (arguments.count > 0)
            dictionary_appendatoms(inner, "arguments"_sym, arguments.count, arguments.atoms);
        dictionary_appendlong(inner, "vol"_sym, 0);
    }
    // Lets the new patcher find the box that holds it. The entry is a reference, and it is taken
    // out below before the record is freed or goes back to d.
    dictionary_appendobject_flags(inner, "###box###"_sym, x, KFLAG_REF);
    atom argument;
    atom_setobj(&argument, inner);
    ++depth;
    // Code that makes the box need not have said in which patcher: it would have its own scheduler.
    void* const bound = std::exchange(common_sym(hash_P)->thing, (void*)around);
    g_zub_newest = object_new_typed("nobox"_sym, "jpatcher"_sym, 1, &argument);
    common_sym(hash_P)->thing = bound;
    --depth;
    // These entries were for the construction. A saved record lives on in d, where they would be a
    // leftover pointer to the box and arguments that belong to this one instance.
    forget_entries(inner, {"arguments"_sym, "###box###"_sym, "vol"_sym});
    // The saved record belongs to d; just the fresh one is ours to free.
    if (!saved)
        object_free(inner);
}

// Objects that wrote messages when they were saved. Those make the object and restore its state.
// Like a text, they may have placeholders for the arguments of the patcher. What the object writes
// next time has the arguments: the box keeps such messages as they were, by what became of them.

static std::string text_of_message(const atom* begin, const atom* end) {
    // The result serves as a key: fill_in stores under it and put_back_placeholders looks it up.
    // Both have to get the text from here with the same flags, or a message would not be found
    // again. The buffer comes from atom_gettext and is freed here.
    long size = 0;
    char* text = nullptr;
    atom_gettext(end - begin, begin, &size, &text, ATOM_GETTEXT_SYM_NO_QUOTE);
    const std::string copy = text ? text : "";
    sysmem_freeptr(text);
    return copy;
}

template <class Message> static void each_message(long count, atom* atoms, Message message) {
    // Hands over each run of atoms up to a semicolon, without the semicolon: "a 1 ; b" gives "a 1"
    // and "b". A semicolon at the end adds no empty message, but two in a row do.
    atom* const end = atoms + count;
    for (atom* from = atoms; from < end;) {
        atom* const to =
            std::find_if(from, end, [](const atom& a) { return a.type == ATYPE_SEMI; });
        message(from, to);
        // Steps over the semicolon if there is one, and doesn't go beyond `end` when the last
        // message has none.
        from = to + (to < end);
    }
}

static _dictionary* kept_messages(const _jnewobj* x) {
    void* kept = nullptr;
    object_obex_lookup((void*)x, "##typedmessages##"_sym, &kept);
    return (_dictionary*)kept;
}

static void keep_message(_jnewobj* x, const std::string& now, std::vector<atom> before) {
    // Maps the filled-in text of a message to its atoms with placeholders. The dictionary is made
    // with the first such message and stored with the box, so most readers have to expect that
    // there is none.
    _dictionary* kept = kept_messages(x);
    if (!kept && (kept = new_record()))
        object_obex_store(x, "##typedmessages##"_sym, kept);
    if (kept)
        dictionary_appendatoms(kept, gensym(now.c_str()), (long)before.size(), before.data());
}

static atombuf* read_messages(_dictionary* d, symbol* key) {
    // Gives a new buffer that the caller frees, or null when the dictionary or the entry is
    // missing or empty.
    long count = 0;
    atom* atoms = nullptr;
    if (d)
        dictionary_getatoms(d, key, &count, &atoms);
    atombuf* const messages = count > 0 ? atombuf_new(count, atoms) : nullptr;
    // Reads the atoms anew, so that a symbol that stands for something else gets that type.
    // each_message and the replacing of placeholders go by types and would miss it otherwise.
    if (messages)
        atombuf_set(messages, 0, 0);
    return messages;
}

static void fill_in(_jnewobj* x, _dictionary* d, symbol* key, atombuf* messages) {
    // Replaces placeholders in place and remembers the messages that changed. With 440 as
    // argument, "set $1" becomes "set 440", and the box keeps "set $1" under that text. Without
    // arguments there is nothing to fill in.
    const AttributeValue arguments(x->box.patcher, "arguments"_sym);
    if (arguments.count < 1)
        return;
    std::vector<atom> typed(messages->atoms, messages->atoms + messages->count);
    // The box has filled in "#1" by now.
    if (atombuf* const before = read_messages(dictionary_in(d, "replaced_args"_sym), key)) {
        // The atoms as they were, cut or padded to the length of `messages`, because the
        // comparison below finds its place in `typed` by the offset in `messages`.
        typed.assign(before->atoms, before->atoms + std::min(before->count, messages->count));
        typed.resize(messages->count);
        atombuf_free(before);
    }
    for (atom& each : std::span(messages->atoms, messages->count))
        if (each.type != ATYPE_SYM) // a text may begin like one
            atom_replacearg(&each, arguments.count, arguments.atoms, '$', 0, 0);
    each_message(messages->count, messages->atoms, [&](const atom* begin, const atom* end) {
        const auto from = typed.begin() + (begin - messages->atoms);
        // Both ranges have the same length and offset, since replacing an argument turns one atom
        // into one atom. Unchanged messages are not kept, as the object will write them in their
        // own form.
        const bool same = std::equal(
            begin, end, from, [](const atom& a, const atom& b) { return atom_equal(&a, &b) != 0; });
        if (!same)
            keep_message(x, text_of_message(begin, end), {from, from + (end - begin)});
    });
}

static void put_back_placeholders(const _jnewobj* x, std::vector<atom>& messages) {
    // Undoes fill_in for saving: a message whose text was kept gets its old atoms back. One that
    // has changed since then is not found and is saved as the object wrote it.
    _dictionary* const kept = kept_messages(x);
    if (!kept)
        return;
    std::vector<atom> all;
    each_message((long)messages.size(), messages.data(), [&](const atom* begin, const atom* end) {
        long count = 0, chain = 0;
        atom* before = nullptr;
        // Looks for an existing symbol and makes none: a message that was kept has left its
        // symbol, so without a symbol there can be nothing to put back.
        symbol* const now = lookupsym(text_of_message(begin, end).c_str(), &chain);
        if (now && !dictionary_getatoms(kept, now, &count, &before))
            all.insert(all.end(), before, before + count);
        else
            all.insert(all.end(), begin, end);
        // Closes each message, also the last one if it came without a semicolon, so "a 1 ; b"
        // leaves as "a 1 ; b ;".
        all.push_back({ATYPE_SEMI, {}});
    });
    messages = std::move(all);
}

static bool evaluate_saved(_jnewobj* x, _dictionary* d, symbol* key) {
    // The result says whether the record has the entry, not whether it worked. An entry that can't
    // be read still gives true, so make_object doesn't go on to evaluate the typed text in its
    // stead.
    if (!dictionary_hasentry(d, key))
        return false;
    atombuf* const messages = read_messages(d, key);
    if (!messages)
        return true;
    // Placeholders are filled in for "save" alone; "save2" is evaluated as it stands.
    if (key == "save"_sym)
        fill_in(x, d, key, messages);
    atombuf_eval(messages, 0, nullptr, nullptr);
    atombuf_free(messages);
    return true;
}

// An object that belongs somewhere else. Old files, and messages that a file brings, can leave the
// patcher around the box as the newest object, or what another box holds, or a view, a window and
// the like, which no box holds.
static bool is_taken(const _jnewobj* x, void* made) {
    const zubclass* const c = object_class(made);
    // Subpatchers are made from the "nobox" name space too, so they have to be let through here.
    // Without that exception each of them would be thrown out as an object that no box holds.
    if (!jpatcher_is_patcher(made) && c && class_getifloaded("nobox"_sym, c->name) == c)
        return true;
    for (_jpatcher* around = patcher_of(&x->box); around;
         around = jpatcher_getparentpatcher(around))
        if (made == around)
            return true;
    // The object may still name a box that is gone or has let go of it. It is taken only if that
    // box is another one, still valid, and holds this very object.
    void* box = nullptr;
    object_obex_lookup(made, "#B"_sym, &box);
    return box && box != x && box != made && !object_isnogood(box) &&
           class_is_ui(object_class(box)) && ((_jbox*)box)->firstin == made;
}

// Whether the box gets an object without a name, with one inlet and one outlet.
static bool make_object(_jnewobj* x, _dictionary* d, bool done) {
    _jpatcher* const patcher = patcher_of(&x->box);
    atombuf* const text = x->box.text;
    long noeval = 0;
    dictionary_getdeflong(d, "noeval"_sym, &noeval, 0);
    // The cases are tried in order, and the first that fits decides. A subpatcher in the "box"
    // name space comes before saved messages; those come before the text, so an object that saved
    // its state isn't made a second time. With `done` the object exists already, and just the
    // saved messages are evaluated.
    if (!done && jnewobj_containspatcher(x) && name_space_of(patcher) == "box"_sym) {
        make_subpatcher(x, d);
    } else if (evaluate_saved(x, d, "save"_sym)) {
        // it left the object there
    } else if (!done && text && atombuf_misc(text) & 2) {
        // Makes nothing, so the box ends up with a placeholder and marked as bogus.
        object_error((object*)x, "%s", str_tr("object box has comma or semicolon"));
    } else if (!done && (noeval || !text || !text->count)) {
        make_placeholder();
        return true;
    } else if (!done) {
        // The text goes as a message to the class factory: "metro 100" asks it for metro with the
        // argument 100. If that fails, g_zub_newest stays null, which is how the caller learns of
        // it.
        if (void* const maker = jpatcher_getclassfactory(patcher))
            atombuf_eval(text, 0, nullptr, maker);
    }
    // Only old files make a box first and its place afterwards: else the newest one is somebody's.
    const bool others = done && patcher && !patcher->importing && g_zub_newest &&
                        class_is_ui(object_class(g_zub_newest));
    // Just lets go of the object and doesn't free it, as it belongs to another holder. The null
    // leads jnewobj_new to a placeholder.
    if (g_zub_newest && (others || is_taken(x, g_zub_newest)))
        g_zub_newest = nullptr;
    return false;
}

static void attach(_jnewobj* x, void* made, bool ports) {
    // The constructor may have bound itself to the box already, through the symbol that Owner
    // sets. The links are stored when they are lacking or point to another box, and the patcher is
    // left alone if the object has one.
    void* box = nullptr;
    object_obex_lookup(made, "#B"_sym, &box);
    if (box != x) {
        object_obex_storeflags(made, "#B"_sym, x, KFLAG_REF);
        if (!patcher_around(made))
            object_obex_storeflags(made, "#P"_sym, x->box.patcher, KFLAG_REF);
    }
    jbox_setinlet(&x->box, made);
    if (ports) {
        jbogus_makeinlet(&x->box, 0);
        jbogus_makeoutlet(&x->box, 0);
    }
}

// Settings of the object.

// Constructors that take all that is typed look after the settings in there themselves.
static void apply_typed(void* made, const atombuf* text) {
    // Skips patchers, whose words are their arguments, and placeholders, whose text belongs to an
    // object that isn't there. For a constructor that takes one number, "foo 5 @bar 1" is passed
    // on as "5 @bar 1". The count goes through a short here as well.
    const zubclass* const c = object_class(made);
    if (text && text->count > 1 && text->count <= INT16_MAX && !jpatcher_is_patcher(made) &&
        c->constructor && c->constructor->types[0] != ATYPE_GIMME && c->name != "jbogus"_sym)
        attr_args_process(made, (short)(text->count - 1), (atom*)text->atoms + 1);
}

// Values from a file are never objects, nor do they replace the objects that an owner relies on.
static bool takes_value(void* x, symbol* name, long count, const atom* atoms) {
    // `x` may be an object or, for settings of settings, an attribute. An unknown name is refused,
    // and an attribute of type object or pointer is refused whatever the values are, so a number
    // from a file can't end up as an address.
    void* const attribute = object_attr_get(x, name);
    if (!attribute ||
        std::any_of(atoms, atoms + count, [](const atom& a) { return a.type == ATYPE_OBJ; }))
        return false;
    auto* const type = (symbol*)object_method(attribute, "gettype"_sym);
    return type != "object"_sym && type != "pointer"_sym;
}

// Only attributes of any type take such a text whole.
static bool restore_longtext(void* x, _dictionary* values, symbol* name) {
    // The tests run from left to right and the setter comes last, so nothing is changed unless all
    // of them hold. False means not dealt with, and restore_attributes then tries the usual way.
    long count = 0;
    atom* atoms = nullptr;
    void* const attribute = object_attr_get(x, name);
    return attribute && !dictionary_getatoms_ext(values, name, 0, &count, &atoms) && count == 1 &&
           is_longtext(*atoms) && (symbol*)object_method(attribute, "gettype"_sym) == "atom"_sym &&
           !object_attr_setvalueof(x, name, count, atoms);
}

// 1 when the object is to be a parameter, which has to wait for its other settings.
static long restore_attributes(_jnewobj* x, _dictionary* d, symbol* key, bool freeze) {
    void* const held = jbox_getheldobject(&x->box);
    _dictionary* const values = dictionary_in(d, key);
    if (!values)
        return 0;
    long parameter = 0;
    dictionary_getdeflong(values, "parameter_enable"_sym, &parameter, 0);
    // Has to be matched by the end below. The loop leaves an entry with continue and has no
    // return, so the two stay in pairs.
    eventcontext_begin(EVENTCONTEXT_LOADING, EVENTVARIANT_NONE, nullptr, x);
    // Without a held object there are no keys to go through, but the wish to be a parameter is
    // still reported.
    for (symbol* const name : keys_of(held ? values : nullptr)) {
        long argc = 0;
        atom* argv = nullptr;
        if (name == "parameter_enable"_sym || restore_longtext(held, values, name) ||
            dictionary_getatoms(values, name, &argc, &argv) || !takes_value(held, name, argc, argv))
            continue;
        // Frozen values are set and then frozen. The others are set and remembered as restored,
        // together with the atoms that the record had.
        dictionary_getattribute(values, name, name, held);
        if (freeze)
            object_attr_freeze(held, name, 1);
        else
            jbox_rememberrestored(held, name, argc, argv);
    }
    eventcontext_end();
    return parameter != 0;
}

static void jnewobj_getattrattributes(_jnewobj* x, _dictionary* d) {
    // Works on two levels: each key names an attribute of the object, and its value is a
    // dictionary with settings of that attribute. With gain holding label and Volume, the label of
    // the attribute gain becomes Volume.
    void* const held = jbox_getheldobject(&x->box);
    _dictionary* const saved = dictionary_in(d, "saved_attribute_attributes"_sym);
    if (!held || !saved)
        return;
    for (const linklistelem* e = saved->order->head; e; e = e->next) {
        auto* const entry = (_dictionary_entry*)e->thing;
        void* const attribute = object_attr_get(held, entry->key);
        // Attributes that the object doesn't have, and entries that are no dictionaries, are
        // passed over, so the cast below holds.
        if (!attribute || !atomisdictionary(&entry->value))
            continue;
        auto* const values = (_dictionary*)entry->value.value.as_obj;
        for (symbol* const name : keys_of(values)) {
            long argc = 0;
            atom* argv = nullptr;
            if (!dictionary_getatoms(values, name, &argc, &argv) &&
                takes_value(attribute, name, argc, argv))
                object_attr_attr_setvalueof(held, entry->key, name, argc, argv);
        }
    }
}

// Life.

static void jnewobj_settextmargins(_jnewobj* x, _jpatcher* patcher) {
    // The patcher is passed in because the class also offers this as a message. The margins decide
    // the height of the coloured bands too, as jnewobj_paint reads them back from the field.
    const double top = patcher && patcher->tallnewobj ? 6 : 4;
    if (x->box.textfield)
        textfield_set_textmargins(x->box.textfield, 4, top, 4, top);
}

static void prepare_textfield(_jnewobj* x) {
    object* const field = x->box.textfield;
    if (!field)
        return;
    object_attr_setchar(field, "editwhenunlocked"_sym, 1);
    textfield_set_autofixwidth(field, 1);
    textfield_set_editonclick(field, 0);
    textfield_set_wantsreturn(field, !g_zub_newobj_return_enters);
    jnewobj_settextmargins(x, patcher_of(&x->box));
}

namespace {
// Tells the object that is made next which box it belongs to.
struct Owner {
    // Saves both bindings before it sets its own. Making a subpatcher makes boxes with owners of
    // their own, and each has to give the outer one its place back.
    explicit Owner(void* x)
        : box(std::exchange(common_sym(hash_B)->thing, x)),
          fresh(std::exchange("##fresh_#B##"_sym->thing, (void*)1)) {}
    // Runs on each way out of jnewobj_new, also when convert has freed the box, so no binding to a
    // freed box remains.
    ~Owner() {
        common_sym(hash_B)->thing = box;
        "##fresh_#B##"_sym->thing = fresh;
    }
    void *box, *fresh;
};
} // namespace

static void* jnewobj_new(symbol*, long argc, atom* argv) {
    // May return another box than the one it allocates, as convert frees x and hands back its
    // replacement. Null means that there was no record, no memory, or no box.
    _dictionary* const d = object_dictionaryarg(argc, argv);
    auto* x = d ? (_jnewobj*)object_alloc(s_jnewobj_class) : nullptr;
    if (!x)
        return nullptr;
    long done = 0;
    dictionary_getdeflong(d, "donewobj"_sym, &done, 0);
    const Owner owner(x);
    jbox_processlegacydefaults(x, d, 0);
    if (jbox_new(&x->box,
                 boxflag_noborder | boxflag_textfield | boxflag_textatoms | boxflag_portslocked |
                     boxflag_framelayer,
                 argc, argv)) {
        object_free(x);
        return nullptr;
    }
    // Clears what an earlier box may have left, so that a failure isn't mistaken for success. With
    // `done` the newest object is just what this box has to take over, so it stays.
    if (!done)
        g_zub_newest = nullptr;
    if (!g_loader_depth) // files hold boxes of such classes as what they are
        if (zubclass* const c = ui_class(patcher_of(&x->box), first_word(x)))
            return convert(x, d, c);
    const bool unnamed = make_object(x, d, done);
    // Evaluating can still give an object with a box of its own. The box is then converted to the
    // class that the text names, or else to the class of that object.
    if (void* const made = g_zub_newest; made && class_is_ui(object_class(made))) {
        zubclass* const c = object_class(made);
        g_zub_newest = nullptr;
        // An object made in this call served to find the class and is freed. One that was there
        // before the call isn't ours to free.
        if (!done)
            object_free(made);
        zubclass* const named = ui_class(patcher_of(&x->box), first_word(x));
        return convert(x, d, named ? named : c);
    }
    // Nothing usable was made. The placeholder lets the box have ports all the same, and the mark
    // changes its colours and the name it posts under.
    if (!g_zub_newest) {
        make_placeholder();
        x->box.bogus = 1;
    }
    // The record is kept for boxes that have a mere placeholder, so that entries which no object
    // has read are not lost.
    if (x->box.bogus || unnamed)
        jbogus_keepdictionary(&x->box, d);
    // Takes the object and clears the global in one step, so that the next box can't pick it up
    // again.
    if (void* const made = std::exchange(g_zub_newest, nullptr)) {
        attach(x, made, unnamed);
        apply_typed(made, x->box.text);
        jbox_remembertyped(made, x->box.text);
    }
    if (x->box.bogus)
        jbogus_makeports(&x->box); // before the cords: their ends depend on how many there are
    // Needs the finished object: these messages go to something that exists, whereas those under
    // "save" may create it.
    evaluate_saved(x, d, "save2"_sym);
    long parameter = restore_attributes(x, d, "saved_object_attributes"_sym, false);
    // The second call has to run even if the first has given 1, which is why its result is
    // combined with |= and not with a short-circuiting operator.
    parameter |= restore_attributes(x, d, "frozen_object_attributes"_sym, true);
    jnewobj_getattrattributes(x, d);
    // Comes after saved, frozen and nested settings, so that the object becomes a parameter with
    // all of them in place.
    if (parameter)
        object_attr_setlong(jbox_get_object(x), "parameter_enable"_sym, 1);
    attr_dictionary_process(x, d);
    prepare_textfield(x);
    // A subpatcher gets the text as a message, so "p synth" reaches it as p with the argument
    // synth. A patcher that was loaded by name is left out, as its first word is no such message.
    void* const held = x->box.firstin;
    if (held && jpatcher_is_patcher(held) && jnewobj_containspatcher(x))
        atombuf_eval(x->box.text, 0, nullptr, held);
    jbox_ready(&x->box);
    return x;
}

static void jnewobj_free(_jnewobj* x) {
    // Declared first and so destroyed last, after jbox_free, which keeps the patcher there for all
    // the steps in between.
    const KeptPatcher kept((_jpatcher*)x->box.patcher);
    if (x->box.patcher) {
        // The cords go first: they hold the ports of the object.
        jpatcher_boxnotify(x->box.patcher, x, "free"_sym);
        // The port lists are dropped before the object is freed, so that nothing that runs later
        // can follow them through the box.
        x->box.header.inlets = nullptr;
        x->box.header.outlets = nullptr;
        // The box lets go before it frees: whatever the object sends back while it is being freed
        // finds an empty box.
        if (object* const held = std::exchange(x->box.firstin, nullptr)) {
            // Whoever retains the object keeps it, but not its box and its patcher.
            if (mobex* const record = object_mobex_get(held); record && record->retain_count > 1)
                record->box = record->patcher = nullptr;
            object_free(held);
        }
    }
    jbox_free(&x->box);
}

// The old form of a line: x, y, width, font code, text.
long jnewobj_stdargs(_dictionary* d, symbol* selector, long argc, atom* argv) {
    // Turns the arguments of the line into entries of d. Without a patcher there, font and line
    // count are skipped, but place and text are still stored.
    atom place;
    auto* const patcher = dictionary_getatom(d, "#P"_sym, &place)
                              ? nullptr
                              : (_jpatcher*)atom_getobjclass(&place, "jpatcher"_sym);
    // Such lines follow the one that made the object, so the box takes over the newest object.
    // Lines with another selector leave the entry out, and their box makes its own.
    if (selector == "newobj"_sym)
        dictionary_appendlong(d, "donewobj"_sym, 1);
    // Missing numbers count as 0, so a short line still gives a rectangle. The height is 0, as the
    // old form has none.
    const auto number = [=](long i) { return i < argc ? atom_getlong(argv + i) : 0; };
    const _rect rect{(double)number(0), (double)number(1), (double)number(2), 0};
    dictionary_appendtrect(d, "patching_rect"_sym, &rect);
    if (argc > 3 && patcher) {
        // The code packs two values: 196617 is 3 * 65536 + 9, so the font is 3 and the code for
        // the size is 9.
        double size = fontinfo_getsize(number(3) & 0xffff);
        symbol* name = nullptr;
        jpatcher_getboxfont(patcher, number(3) >> 16, &size, &name);
        // Each line has one, also where it is the patcher's.
        if (name && name != ps_ && name != patcher->fontname)
            dictionary_appendsym(d, "fontname"_sym, name);
        // A size equal to the patcher's is left out, unless the patcher has no file version; then
        // it is written in any case.
        if (size > 0 && (size != patcher->fontsize || !patcher->fileversion))
            dictionary_appendfloat(d, "fontsize"_sym, size);
        if (patcher->legacycount)
            dictionary_appendlong(d, "linecount"_sym, patcher->legacycount);
    }
    if (argc <= 4)
        return 0;
    // More than four arguments are certain here, so the count is at least 1. If an allocation or
    // the conversion fails, the box just gets no text entry.
    atombuf* const atoms = atombuf_new(argc - 4, argv + 4);
    sysmem_handle text = sysmem_newhandle(0);
    long size = 0;
    // The handle is followed after the conversion, which may have moved its memory, and the length
    // is given because the text needn't end in a zero.
    if (atoms && text && !atombuf_totext_flags(atoms, text, &size, ATOMTEXT_EXACT) && size > 0)
        dictionary_appendstring(d, "text"_sym, std::string(*text, size).c_str());
    if (atoms)
        atombuf_free(atoms);
    if (text)
        sysmem_freehandle(text);
    return 0;
}

// Saving.

// A text that a file would give back as something else, as "$20" or a comma.
static void escape(atom& a) {
    atombuf* const read = a.type == ATYPE_SYM ? atombuf_new(1, &a) : nullptr;
    if (!read)
        return;
    // Reads the single symbol the way read_messages does. If it comes back equal, it can be saved
    // as it is; if not, it is replaced by its slashed spelling.
    atombuf_set(read, 0, 0);
    if (!atom_equal(read->atoms, &a)) {
        std::vector<char> text(32768); // what a symbol can hold
        if (slash(text.data(), a.value.as_sym->name))
            atom_setsym(&a, gensym(text.data()));
    }
    atombuf_free(read);
}

std::vector<atom> messages_to_itself(const _jnewobj* x, symbol* selector) {
    std::vector<atom> atoms;
    object* const held = x->box.firstin;
    // An object without the method gives an empty list, and jnewobj_jsave then writes no entry.
    // That matters, because evaluate_saved goes by the mere presence of the entry.
    const method save = zgetfn(held, selector);
    binbuf* const messages = save ? binbuf_new() : nullptr;
    if (!messages)
        return atoms;
    save(held, messages);
    long type = 0, value = 0;
    for (atom next; !binbuf_getatom(messages, &type, &value, &next);)
        atoms.push_back(next);
    object_free(messages);
    // Has to come before the escaping: the kept messages are found by their plain text, and an
    // escaped symbol would change that text.
    put_back_placeholders(x, atoms);
    for (atom& each : atoms)
        escape(each);
    return atoms;
}

static void jnewobj_jsave(_jnewobj* x, _dictionary* d) {
    object* const held = x->box.firstin;
    if (!held)
        return;
    if (jpatcher_is_patcher(held) && !jnewobj_containspatcher(x))
        return; // a file of its own holds an abstraction
    for (symbol* const selector : {"save"_sym, "save2"_sym})
        if (std::vector<atom> all = messages_to_itself(x, selector); !all.empty())
            dictionary_appendatoms(d, selector, (long)all.size(), all.data());
    // Lets the object add entries of its own, next to the messages above.
    if (const method append = zgetfn(held, "appendtodictionary"_sym))
        append(held, d);
    // The three keys are those that restore_attributes and jnewobj_getattrattributes read back.
    // Saved and frozen values go to separate entries because they are treated differently when
    // they return.
    jbox_appendobjectattributes(held, d, "save"_sym, 0, "saved_object_attributes"_sym);
    jbox_appendobjectattributes(held, d, "frozen"_sym, 1, "frozen_object_attributes"_sym);
    jbox_appendattrattributes(held, d, "save"_sym, 0, "saved_attribute_attributes"_sym);
}

// Looks, and messages that the object answers.

// Whether it can't do its work, as its plug-in or sound is not on this machine. Objects to which
// that may happen answer "lacksfile", and draw their box again when it changes.
static bool lacks_file(object* held) {
    // An empty box and an object without the method both count as lacking nothing.
    const method ask = held ? zgetfn(held, "lacksfile"_sym) : nullptr;
    return ask && ask(held);
}

static void jnewobj_paint(_jnewobj* x, void* view) {
    t_jgraphics* const g = g_windows.patcherview_get_jgraphics(view);
    _rect rect;
    if (!g || jbox_get_rect_for_view(x, view, &rect))
        return;
    double top = 4, bottom = 4;
    textfield_get_textmargins(x->box.textfield, nullptr, &top, nullptr, &bottom);
    // A margin above 4 leaves one pixel between band and text: 6 gives a band of 5, while 4 gives
    // 4.
    const auto band = [](double margin) { return margin > 4 ? margin - 1 : margin; };
    _jrgba fill = x->bgcolor, bands = x->box.color;
    if (x->box.bogus || lacks_file(x->box.firstin)) {
        // Both colours start from the built-in one, which stays in use if the lookup finds
        // nothing.
        fill = bands = g_boguscolor;
        jcolor_getcolor("object_bogus_color"_sym, &fill, &bands);
    }
    const auto paint = [g](const _jrgba& color, double y, double width, double height) {
        jgraphics_set_source_jrgba(g, &color);
        jgraphics_rectangle(g, 0, y, width, height);
        jgraphics_fill(g);
    };
    // The background fills the whole box and the bands go on top. At a height of 22 with margins
    // of 4, they cover 0 to 4 and 18 to 22.
    paint(fill, 0, rect.width, rect.height);
    paint(bands, 0, rect.width, band(top));
    paint(bands, rect.height - band(bottom), rect.width, band(bottom));
}

// Empty while nothing was made yet: then the message itself says what is missing.
static void jnewobj_postname(_jnewobj* x, symbol** name) {
    symbol* const missing = x->box.bogus ? first_word(x) : nullptr;
    object* const held = x->box.bogus ? nullptr : x->box.firstin;
    *name = missing ? missing : held ? object_classname(held) : ps_;
}

static long jnewobj_noautolockunselected(_jnewobj* x) {
    return !jbox_get_jboxview(&x->box);
}

static void jnewobj_mousedoubleclick(_jnewobj* x, void*, _pt point, long modifiers) {
    object* const held = x->box.firstin;
    if (!held)
        return;
    // "dblclick" wins if the object has both, and it gets no position. The other method takes the
    // modifiers before the point and no view, which is why it is cast to its own type.
    if (const method open = zgetfn(held, "dblclick"_sym))
        open(held);
    else if (const method click = zgetfn(held, "mousedoubleclick"_sym))
        ((void (*)(void*, long, _pt))click)(held, modifiers, point);
}

static void jnewobj_objectspecific_enumerate(_jnewobj* x, long* count, char*** texts) {
    // If the object doesn't answer, count and texts stay as the caller set them.
    if (x->box.firstin && zgetfn(x->box.firstin, "objectspecific_enumerate"_sym))
        object_method(x->box.firstin, "objectspecific_enumerate"_sym, count, texts);
}

static void jnewobj_objectspecific_itemchosen(_jnewobj* x, long item) {
    if (x->box.firstin && zgetfn(x->box.firstin, "objectspecific_itemchosen"_sym))
        object_method(x->box.firstin, "objectspecific_itemchosen"_sym, item);
}

// Offered by objects that read dropped files: they get the name of each in a message.
static void jnewobj_drag_newobj_message(_jnewobj* x, _jdrag* drag, long, void*, symbol* selector) {
    const long count = selector ? jdrag_itemcount(drag) : 0;
    // Looks at the held object before each message, as its answer to the last one may have changed
    // what the box holds.
    for (long i = 0; i < count && x->box.firstin; ++i) {
        atom name;
        atom_setsym(&name, gensym(jdrag_getitemstring(drag, i, 0, 0)));
        typedmess(x->box.firstin, selector, 1, &name);
    }
}

static void* jnewobj_nothing() {
    return nullptr;
}

// The class.

static void describe(zubclass* c, const char* name, const char* key, symbol* type,
                     const char* text) {
    // Adds a setting to an attribute, or gives it a new value if the attribute has it already, as
    // those taken over from the box class may.
    if (!class_attr_attr_get(c, gensym(name), gensym(key))) {
        class_attr_addattr_parse(c, name, key, type, 0, text);
        return;
    }
    long count = 0;
    atom* atoms = nullptr;
    // Parsing allocates the atoms, so they are freed here: "0. 0. 100. 0." gives four.
    if (!atom_setparse(&count, &atoms, text)) {
        class_attr_attr_setvalueof(c, gensym(name), gensym(key), count, atoms);
        sysmem_freeptr(atoms);
    }
}

// What boxes began with before they had the looks of today.
static void add_legacydefault(zubclass* c, const char* name, const char* value) {
    // The table belongs to the class and is made with its first entry. Its values are symbols and
    // no objects, hence KFLAG_DATA.
    auto* table = (_hashtab*)class_extra_lookup(c, "legacydefaults"_sym);
    if (!table) {
        table = hashtab_new(0);
        hashtab_flags(table, KFLAG_DATA);
        class_extra_store(c, "legacydefaults"_sym, table);
    }
    // Key and value are the same name, so the table serves as a list of attributes; the value
    // itself is stored with the attribute, as "legacydefault".
    hashtab_storesym(table, gensym(name), gensym(name));
    describe(c, name, "legacydefault", "float64"_sym, value);
}

static void add_attributes(zubclass* c) {
    class_addrow(c, {.name = "bgcolor",
                     .type = "float64",
                     .offset = offsetof(_jnewobj, bgcolor),
                     .set = jgraphics_attr_setrgba,
                     .size = 4,
                     .category = "Color",
                     .label = "Background Color",
                     .style = "rgba",
                     .marks = "paint save"});
    // A second name for the colour that the box has as "color": both use the same memory. It isn't
    // marked for saving, so one colour isn't written twice. The offset is that in _jbox, so the
    // box has to come first in _jnewobj.
    class_addrow(c, {.name = "bordercolor",
                     .type = "float64",
                     .offset = offsetof(_jbox, color),
                     .set = jgraphics_attr_setrgba,
                     .size = 4,
                     .marks = "nodefaultname invisible paint",
                     .alias = "color"});
    describe(c, "patching_rect", "default", "float64"_sym, "0. 0. 100. 0.");
    describe(c, "color", "label", "symbol"_sym, "\"Border Color\"");
    describe(c, "color", "msgattrname", "symbol"_sym, "bordercolor");
    describe(c, "color", "preview", "symbol"_sym, "horizontal_lines");
    describe(c, "textcolor", "preview", "symbol"_sym, "text_letter");
    describe(c, "bgcolor", "preview", "symbol"_sym, "rect_fill");
    class_attr_stylemap(c, "color", "accentcolor");
    class_attr_stylemap(c, "textcolor", "textcolor_inverse");
    for (const char* name :
         {"color", "textcolor", "bgcolor", "fontname", "fontface", "fontsize", "textjustification"})
        class_attr_setstyle(c, name);
    // Red, green, blue and alpha: opaque black text on opaque white.
    add_legacydefault(c, "textcolor", "0. 0. 0. 1.");
    add_legacydefault(c, "bgcolor", "1. 1. 1. 1.");
}

// Has to run before the first box is made, since jnewobj_new allocates from s_jnewobj_class.
// Attributes and messages are added before the class is registered and can be found.
void jnewobj_initclass() {
    zubclass* const c = boxclass_new<_jnewobj>(
        "newobj", jnewobj_new, jnewobj_free, nullptr,
        boxflag_textfield | boxflag_fontattr | boxflag_fixwidth | boxflag_colorattr |
            boxflag_textjustification | boxflag_legacycolor | boxflag_containedview);
    add_attributes(c);
    // The casts hide the real signatures from the compiler, so a handler whose parameters change
    // has to be checked by hand against what its message sends.
    const messagerow direct[] = {
        {"noautolockunselected", (method)jnewobj_noautolockunselected},
        {"paint", (method)jnewobj_paint},
        {"jsave", (method)jnewobj_jsave},
        {"getimage", (method)jnewobj_nothing},
        {"setimage", (method)jnewobj_nothing},
        {"mousedoubleclick", (method)jnewobj_mousedoubleclick},
        {"enter", (method)jnewobj_enter},
        {"pupdate", (method)jnewobj_pupdate},
        {"filerenamed", (method)jnewobj_filerenamed},
        {"postname", (method)jnewobj_postname},
        {"updatetextmargins", (method)jnewobj_settextmargins},
        {"notify", (method)jbox_notify},
        {"drag_newobj_message", (method)jnewobj_drag_newobj_message},
        {"objectspecific_enumerate", (method)jnewobj_objectspecific_enumerate},
        {"objectspecific_itemchosen", (method)jnewobj_objectspecific_itemchosen},
    };
    class_addmessages(c, direct);
    class_addmethod(c, (method)jnewobj_nothing, "preset", 0);
    jnewobj_addcompletion(c);
    jnewobj_addstandardtransforms(c);
    class_register("box"_sym, c);
    // Old lines that begin with "newex" find the same class, but jnewobj_stdargs doesn't mark them
    // as done.
    class_alias(c, "newex"_sym);
    s_jnewobj_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

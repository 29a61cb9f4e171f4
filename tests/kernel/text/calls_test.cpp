// How texts become atoms and messages, and back: every kind of atom with every option.
#include "kernel/text/atomtext.h"
#include "kernel/text/binbuf.h"
#include "kernel/text/evaluate.h"
#include "kernel/text/numbertext.h"
#include "kernel/text/wholechars.h"
#include "tests/support/counted.h"
#include "tests/support/failing.h"
#include "tests/support/toldcalls.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/commonsyms.h"
#include "zub/format.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/random.h"
#include "zub/stringutil.h"
#include "zub/symobject.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"
#include "zub/zubstring.h"

#include <array>
#include <cmath>
#include <cstring>
#include <limits>

namespace {

// The helpers turn binbufs and handles into text that can be told. content adds the count, the
// size of the type area, the bytes used and the size of the handle to the atoms, so a change in
// how a buffer grows shows up as well as a change in its atoms.
class TextCalls : public ToldCalls<KernelTest> {
protected:
    static std::string content(binbuf* x) {
        return describe(atoms_of(x)) + " in " + std::to_string(x->count) + " " +
               std::to_string(x->type_area) + " " + std::to_string(x->used) + " " +
               std::to_string(sysmem_handlesize(x->storage));
    }
    // The text comes by value because binbuf_text wants a pointer to writable characters.
    static void fill(binbuf* x, std::string text) {
        char* characters = text.data();
        binbuf_text(x, &characters, (long)text.size());
    }
    // The length comes from size, so the handle's text may contain zeros and needs no terminator.
    static std::string text_in(sysmem_handle text, long size) {
        return std::string(*text, (size_t)size);
    }
};

// Serves both as the method behind "say" and as a plain function for the call_method_ family. It
// posts the selector and the arguments, and gives their number twice: as the return value and, if
// the caller wants one, in result. A null selector or result is allowed.
void* tell_arguments(void*, symbol* s, long argc, atom* argv, atom* result) {
    if (result)
        atom_setlong(result, argc);
    post("%s %s", s ? s->name : "null", describe(argc, argv).c_str());
    return (void*)argc;
}

// Has a value, an attribute "size" and a message "say".
struct sayer {
    object header;
    // Reached by its offset through the attribute "size", which is declared as long, so the width
    // of this field and that type have to agree.
    int64_t size;
};
// The answer is the two symbols "its" and "value", whatever the object holds. atom_setparse puts
// them where ac and av say, or allocates.
long sayer_getvalueof(sayer*, long* ac, atom** av) {
    return atom_setparse(ac, av, "its value");
}
// Posts what arrives and stores nothing, so the object's size stays as it was.
long sayer_setvalueof(sayer*, long ac, atom* av) {
    post("value %s", describe(ac, av).c_str());
    return 0;
}
// Posts its arguments before it allocates, so a test can see what an object was created with. The
// class is looked up by name, so make_sayers has to run first.
void* sayer_new(symbol* s, long ac, atom* av) {
    post("new %s", describe(ac, av).c_str());
    return object_alloc(class_findbyname(common_sym(nobox), gensym("sayer")));
}
// The class is registered by the first call and later calls do nothing, which lets each test that
// needs sayers call this without caring about order.
void make_sayers() {
    static zubclass* const made = [] {
        zubclass* const c =
            class_new("sayer", (method)sayer_new, nullptr, sizeof(sayer), nullptr, ATYPE_GIMME, 0);
        class_addmethod(c, (method)tell_arguments, "say", ATYPE_GIMMEBACK, 0);
        class_addmethod(c, (method)sayer_getvalueof, "getvalueof", ATYPE_CANT, 0);
        class_addmethod(c, (method)sayer_setvalueof, "setvalueof", ATYPE_CANT, 0);
        class_addattr(c, attr_offset_new("size", gensym("long"), 0, nullptr, nullptr,
                                         (long)offsetof(sayer, size)));
        class_register(common_sym(nobox), c);
        return c;
    }();
    (void)made;
}

// Words that are easily taken for something else: numbers, dollars, separators, quotes, blanks and
// characters of two bytes. Three tests go through this list, so a new word changes the stored
// texts of atoms, buffers and plain. Each must also stay short, since quotestring_copy writes it,
// quoted, into 64 bytes.
const char* const s_words[] = {
    "plain", "two words", "",       "a,b",    "a;b",  "a\"b", "a\\b",
    "$1",    "$1-x",      "$12",    "$0",     "$",    "#1",   "12",
    "-12",   "1.5",       "-.",     ".",      "-",    "1e5",  "0x1F",
    "0x",    "tab\t",     "\"x\"",  "a\\ b",  "$1 a", "$1;",  "\xc3\xa4\xc3\xb6",
    "-0",    "1.2.3",     "a b\\c", "a b\"c", ";",    ",",
};

} // namespace

TEST_F(TextCalls, AtomsAsTextAndBack) {
    tell_calls(
        "tests/kernel/text/calls/atoms.txt",
        [&] {
            // One handle is used for all the written texts. It starts empty and is filled again by
            // each call, so its content counts only as far as the size told with it.
            sysmem_handle text = sysmem_newhandle(0);
            long size = 0;
            _string* const string = string_new("a text");
            counted::alive = 0;
            void* const object = counted::make();
            // The order matters: message_text below takes six atoms from place 19 on, which are
            // the semicolon, the comma, the dollar, the two dollar symbols and the atom of unknown
            // type 99. An atom put in before them would shift that stretch.
            std::vector<atom> kinds = {long_atom(0),
                                       long_atom(std::numeric_limits<int64_t>::min()),
                                       float_atom(0),
                                       float_atom(0.1),
                                       float_atom(-1.25),
                                       float_atom(3),
                                       float_atom(2.9999999),
                                       float_atom(12.3400001),
                                       float_atom(0.0000123456789),
                                       float_atom(0.09),
                                       float_atom(1e20),
                                       float_atom(1. / 3),
                                       float_atom(INFINITY),
                                       float_atom(-INFINITY),
                                       float_atom(NAN),
                                       typed_atom(ATYPE_SYM, 0),
                                       object_atom(string),
                                       object_atom(object),
                                       object_atom(nullptr),
                                       typed_atom(ATYPE_SEMI, 0),
                                       typed_atom(ATYPE_COMMA, 0),
                                       typed_atom(ATYPE_DOLLAR, 3),
                                       dollar_symbol_atom("1-x"),
                                       dollar_symbol_atom("1 x,y"),
                                       typed_atom(99, 0),
                                       symbol_atom("\n"),
                                       symbol_atom("\r")};
            for (const char* word : s_words)
                kinds.push_back(symbol_atom(word));
            title("every atom between two others");
            for (const atom& each : kinds) {
                // A neighbour on each side shows which blanks are written around the atom, and
                // whether reading it back joins it to them.
                const atom three[] = {long_atom(1), each, symbol_atom("z")};
                // A symbol atom with a null pointer has no name to show, so it is kept away from
                // describe, from the round trip and from ispound. atom_gettext below still gets
                // it.
                const bool unnamed = each.type == ATYPE_SYM && !each.value.as_sym;
                title(unnamed ? "no symbol" : describe(1, &each));
                atombuf* buffer = atombuf_new(3, three);
                // Not-a-number is left out of the round trip as well, although atom_gettext is
                // told for it further down.
                if (!unnamed && (each.type != ATYPE_FLOAT || !std::isnan(each.value.as_float)))
                    for (const long flags :
                         {0L, (long)ATOMTEXT_PLAIN_COMMA, (long)ATOMTEXT_PLAIN_SEMI,
                          (long)ATOMTEXT_EXACT, (long)ATOMTEXT_EXACT | ATOMTEXT_SIXDIGITS}) {
                        // Writing and reading back use the same flags. A separator that is left
                        // plain on the way out has to be taken as plain on the way in, or the
                        // atoms would differ.
                        CALL(atombuf_totext_flags(buffer, text, &size, flags), flags,
                             text_in(text, size));
                        atombuf* again = nullptr;
                        atombuf_text_flags(&again, text, size, flags);
                        CALL(again->count, describe(again->count, again->atoms));
                        atombuf_free(again);
                    }
                for (const long options : std::initializer_list<long>{
                         0, ATOM_GETTEXT_SYM_NO_QUOTE, ATOM_GETTEXT_SYM_FORCE_QUOTE,
                         ATOM_GETTEXT_COMMA_DELIM, ATOM_GETTEXT_KEEP_ZEROS,
                         ATOM_GETTEXT_PRECISION_12, ATOM_GETTEXT_PRECISION_2,
                         ATOM_GETTEXT_NO_ESCAPE, ATOM_GETTEXT_LINEBREAK_NODELIM, ATOM_GETTEXT_EXACT,
                         ATOM_GETTEXT_SIXDIGITS}) {
                    // A null pointer with length 0 asks atom_gettext to allocate the text, which
                    // is then freed here for each option.
                    char* made = nullptr;
                    long length = 0;
                    CALL(atom_gettext(3, three, &length, &made, options), options, length, made);
                    sysmem_freeptr(made);
                }
                CALL(atom_gettext_atomislinebreak(&each));
                CALL(ispound(unnamed ? &three[0] : &each));
                atombuf_free(buffer);
            }

            title("room for the text");
            const atom two[] = {long_atom(12), symbol_atom("\xc3\xa4\xc3\xb6")};
            // The text "12" with the two accented characters takes 7 bytes and a zero. Room 5
            // would cut through the first accented character and room 7 through the second, 8 is
            // just enough and 9 has one to spare.
            for (const long room : {1, 2, 3, 4, 5, 6, 7, 8, 9}) {
                // The underscores show how far the call has written. The array is longer than they
                // are, so it ends in zeros and can be told as a text even if nothing was written.
                char given[16] = "______________";
                char* at = given;
                long length = room;
                CALL(atom_gettext(2, two, &length, &at, 0), room, length, given);
            }
            // From no precision given, over none and one decimal, to 300, which is more than the
            // 256 that atom_gettext_precision writes.
            for (const long precision : {-1, 0, 1, 300}) {
                char* made = nullptr;
                long length = 0;
                const atom third = float_atom(1. / 3);
                CALL(atom_gettext_precision(1, &third, &length, &made, ATOM_GETTEXT_KEEP_ZEROS,
                                            precision),
                     precision, length, made);
                sysmem_freeptr(made);
            }
            char* made = nullptr;
            size = 0;
            // No atoms at all, then a negative number of atoms and a null pointer to them. made is
            // set to null before these, so it tells whether a refused call has left it alone.
            CALL(atom_gettext(0, two, &size, &made, 0), size, made);
            sysmem_freeptr(made);
            made = nullptr;
            CALL(atom_gettext(-1, two, &size, &made, 0), made);
            CALL(atom_gettext(1, nullptr, &size, &made, 0), made);
            CALL(atom_gettext_atomislinebreak(nullptr));

            CALL(message_text(6, kinds.data() + 19));
            CALL(message_text(0, nullptr));

            title("texts as atoms");
            // Besides ordinary lists there are a backslash at the very end, a quote that is not
            // closed, quotes in the middle of words, signs and points without digits, and numbers
            // too large for 64 bits.
            for (const char* written :
                 {"1 2.5 word",
                  "a,b;c",
                  " \t\n a",
                  "\"two words\" x",
                  "a\"b c\"d",
                  "a\\,b",
                  "a\\",
                  "\"open end",
                  "$1 $1-x $12 $0 $ \\$1 $1a",
                  "-5 - -. . 1. .5 1.2.3 1e5 +5 --5",
                  "0x1F 0xg 0x -0x1",
                  "99999999999999999999 -99999999999999999999 0xFFFFFFFFFFFFFFFFF",
                  "\"\" x",
                  "\"12\" 12",
                  "\"a\\\"b\"",
                  "a \"b\",\"c d\";",
                  "\"a;b\" \"c,\" x",
                  "\"ab\" \"a\" b\"",
                  "x\";",
                  "x \";"})
                for (const long old : {0, 1})
                    for (const long flags : {0, 1, 2, 3}) {
                        // The flags are combined with the new way of reading only, so each text is
                        // read five times: four times the new way and once the old way.
                        if (old && flags)
                            continue;
                        // This switch is global. It goes back to 0 right after the reading, before
                        // anything is told.
                        cmdlex_setoldreadatom(old);
                        std::string copy = written;
                        char* characters = copy.data();
                        atombuf* read = nullptr;
                        atombuf_text_flags(&read, &characters, (long)copy.size(), flags);
                        cmdlex_setoldreadatom(0);
                        CALL(read->count, written, old, flags, describe(read->count, read->atoms));
                        atombuf_free(read);
                    }
            // The numbers below zero wrap around as size_t, and wrap back when added, so the runs
            // of a's go from two bytes below READATOM_TOKEN_SIZE - 1 to five above it. The endings
            // then put a letter, a character of two bytes or a new word right at the place of the
            // cut.
            for (const size_t longer : {-2, -1, 0, 1, 5})
                for (const char* end : {"", "x", "\xc3\xa4", " y"})
                    for (const char* start : {"", "\""})
                        for (const long old : {0, 1}) {
                            cmdlex_setoldreadatom(old);
                            std::string copy =
                                start + std::string(READATOM_TOKEN_SIZE - 1 + longer, 'a') + end;
                            char* characters = copy.data();
                            atombuf* read = nullptr;
                            atombuf_text(&read, &characters, (long)copy.size());
                            cmdlex_setoldreadatom(0);
                            // The names are too long to be told, so each gives its length and last
                            // byte, which is enough to see where the cut fell. The texts consist
                            // of letters, so the atoms are symbols and as_sym can be read without
                            // a look at the type.
                            std::string lengths;
                            for (long i = 0; i < read->count; ++i) {
                                const std::string name = read->atoms[i].value.as_sym->name;
                                lengths +=
                                    std::to_string(name.size()) + name.substr(name.size() - 1);
                            }
                            CALL(read->count, (long)longer, std::string(end), start, old, lengths);
                            atombuf_free(read);
                        }
            for (const char* quoted : {"\xe2\x80\x98"
                                       "a\xe2\x80\x99",
                                       "\xe2\x80\x9c", "\xc3\xa4\xe2\x80", "\xf1\x80\x80\x80!",
                                       "a\xc3", "", "\xe1\x80\x80 \xc2\x80"}) {
                // The length passed leaves out the underscore, so the told text shows whether the
                // call has kept to its length. Some of the texts end in the middle of a character.
                std::string copy = std::string(quoted) + "_";
                CALL(binbuf_smartquotestoquotes(copy.data(), (long)copy.size() - 1), copy.c_str());
            }
            object_free(object);
            object_free(string);
            sysmem_freehandle(text);
        },
        15);
}

TEST_F(TextCalls, Buffers) {
    tell_calls("tests/kernel/text/calls/buffers.txt", [&] {
        binbuf* const x = binbuf_new();
        sysmem_handle text = sysmem_newhandle(0);
        long size = 7;
        // The lambda looks at x when it is called, not now, so it must be taken away before x is
        // freed or something else is to be shown.
        state = [&] { return content(x); };
        // size starts at 7, a value that an empty buffer would not give, so one can see that it
        // was written.
        CALL(binbuf_totext(x, text, &size), size);
        std::vector<atom> all;
        for (const char* word : s_words)
            all.push_back(symbol_atom(word));
        // binbuf_set gets a copy, which is told after the call: this shows whether the caller's
        // atoms are changed, and leaves the originals for the insertion below.
        std::vector<atom> copy = all;
        CALL(binbuf_set(x, nullptr, (long)copy.size(), copy.data()), describe(copy));
        CALL(binbuf_totext(x, text, &size), text_in(text, size));
        CALL(binbuf_clear(x));
        // The same words again with # in place of $, as binbuf_insert is to be seen with both
        // signs: "$1-x" becomes "#1-x".
        for (atom& each : all)
            if (each.value.as_sym->name[0] == '$')
                each = symbol_atom((std::string("#") + (each.value.as_sym->name + 1)).c_str());
        CALL(binbuf_insert(x, nullptr, (long)all.size(), all.data()));
        CALL(binbuf_insert(x, nullptr, 0, all.data()));
        CALL(binbuf_clear(x));
        // Next to numbers and separators there are an atom without a type, one of unknown type 99
        // and an object, to show what the buffer does with kinds that have no ordinary text.
        atom mixed[] = {
            long_atom(1),  atom{},         typed_atom(ATYPE_SEMI, 0),  typed_atom(99, 5),
            float_atom(2), object_atom(x), typed_atom(ATYPE_COMMA, 0), typed_atom(ATYPE_DOLLAR, 1)};
        // The buffer is not emptied between the four calls, so each adds to what the ones before
        // have left and growth is seen from different sizes.
        for (const long grow : {0, 1})
            for (const long growonly : {0, 1})
                CALL(binbuf_insq(x, 8, mixed, grow, growonly), grow, growonly);
        CALL(binbuf_clear(x));
        // The four values go to l, f, s and o. The ! has no argument.
        CALL(binbuf_vinsert(x, "lfso!", 5, 2.5, gensym("word"), x));
        std::array<int, 33> many{};
        CALL(binbuf_vinsert(x, "llllllllllllllllllllllllllllllllllll", 1, 2, 3, 4, 5, 6, 7, 8, 9,
                            10, 11, 12, 13, 14, 15, 16, 17, 18, 19, 20, 21, 22, 23, 24, 25, 26, 27,
                            28, 29, 30, 31, 32, 33, 34, 35, 36));
        (void)many;
        // Both positions start at the front and are carried on through the five calls below, so
        // each begins where the one before has stopped. number starts at 7 to show whether a
        // failing call touches it.
        long type_position = 0, value_position = 0;
        int32_t number = 7;
        CALL(binbuf_getint32(x, &type_position, &value_position, &number), number, type_position,
             value_position);
        CALL(binbuf_getint32(x, &type_position, &value_position, &number), number, type_position,
             value_position);
        CALL(binbuf_getsemi(x, &type_position, &value_position), type_position, value_position);
        CALL(binbuf_getsemi(x, &type_position, &value_position), type_position, value_position);
        CALL(binbuf_getsemi(x, &type_position, &value_position), type_position, value_position);
        // Six atoms with four values, so the values take 32 bytes.
        fill(x, "1 ; 2 , 3 4");
        // The first six stretches break a bound: a start below zero, an end before the start, an
        // end past the six atoms, a value position below zero, one after its end, and one past the
        // 32 bytes. Then come an empty stretch and proper ones. The buffer is not filled again in
        // between, so each call works on what is left.
        for (const auto& [first, end, first_value, end_value] : {std::array{-1L, 1L, 0L, 8L},
                                                                 {1L, 0L, 0L, 8L},
                                                                 {0L, 7L, 0L, 8L},
                                                                 {0L, 1L, -1L, 8L},
                                                                 {0L, 1L, 16L, 8L},
                                                                 {0L, 1L, 0L, 33L},
                                                                 {0L, 0L, 0L, 0L},
                                                                 {0L, 1L, 0L, 8L},
                                                                 {1L, 4L, 0L, 8L},
                                                                 {0L, 2L, 0L, 16L}})
            CALL(binbuf_delete(x, first, end, first_value, end_value), first, end, first_value,
                 end_value);
        // Room for two numbers of 8 bytes. The handle is first used with a count of 0 and then
        // with both.
        sysmem_handle numbers = sysmem_newhandle(16);
        memcpy(*numbers, std::array{7L, 8L}.data(), 16);
        CALL(binbuf_inshandle(x, numbers, 0));
        CALL(binbuf_inshandle(x, numbers, 2));
        sysmem_freehandle(numbers);
        std::string words = "a, b; $1";
        char* characters = words.data();
        CALL(binbuf_text(x, &characters, (long)words.size()));
        CALL(binbuf_addtext(x, &characters, (long)words.size()));
        CALL(binbuf_text(x, &characters, 0));
        words = "\xe4 \x91 \xd4quoted\xd5"; // as old files have it
        characters = words.data();
        CALL(binbuf_text(x, &characters, (long)words.size()));
        {
            // Makes an allocation fail while it lives, hence the block around it. fails.happened()
            // is told too, because without an allocation the result would say nothing about
            // failure.
            FailingAllocation fails(1);
            CALL(binbuf_insq(x, 8, mixed, 0, 0), fails.happened(), (long)s_binbuf_error);
        }
        // The error flag is global and is not cleared between the calls here, so it is set back
        // before the next buffer is tried.
        s_binbuf_error = 0;
        binbuf* const y = binbuf_new();
        // So many atoms that a new binbuf has to enlarge its storage, which gives the failure
        // something to hit.
        const std::vector<atom> thousands(4000, long_atom(1));
        words.clear();
        for (int i = 0; i < 5000; ++i)
            words += "7 ";
        characters = words.data();
        {
            FailingAllocation fails(1);
            CALL(binbuf_insq(y, 4000, thousands.data(), 1, 0), fails.happened(), content(y),
                 (long)s_binbuf_error);
        }
        {
            FailingAllocation fails(1);
            CALL(binbuf_text(y, &characters, (long)words.size()), fails.happened(), content(y),
                 (long)s_binbuf_error);
        }
        // The same buffer is used once more without a failure, which shows what state the failed
        // calls have left it in.
        CALL(binbuf_addtext(y, &characters, (long)words.size()), y->count, (long)s_binbuf_error);
        object_free(y);

        title("as objects");
        atom message[] = {long_atom(5), symbol_atom("$1")};
        // The same work as binbuf_set and binbuf_append, but reached through messages, as other
        // objects would do it.
        CALL(object_method_typed(x, gensym("set"), 2, message, nullptr));
        message[1] = symbol_atom(";");
        CALL(object_method_typed(x, gensym("append"), 2, message, nullptr));
        CALL(object_classname(x), (long)object_class(x)->tiny, (long)object_class(x)->noinlet,
             object_class(x)->size);

        title("atombufs");
        fill(x, "patcher 1 ; 2 , 3");
        long read_types = 0, read_values = 0;
        atom next;
        // One atom is read first, which moves both positions past "patcher". The atombuf is then
        // started from there.
        binbuf_getatom(x, &read_types, &read_values, &next);
        // The old lambda shows x, and the next one needs an atombuf that does not exist yet.
        // Between the two there is no state to show.
        state = nullptr;
        atombuf* a = atombuf_frombinbuf(x, read_types, read_values, 1);
        state = [&] { return describe(a->count, a->atoms); };
        CALL(atombuf_count(a));
        long index = 4;
        CALL(atombuf_next(a, &index, &next), index, next);
        CALL(atombuf_next(a, &index, &next), index);
        index = -1;
        CALL(atombuf_next(a, &index, &next), index);
        CALL(atombuf_firstatom(a, &next), next);
        atom word = symbol_atom("$2");
        CALL(atombuf_subst(a, &word, 4));
        CALL(atombuf_subst(a, &word, 5));
        CALL(atombuf_subst(a, &word, -1));
        CALL(atombuf_subst(a, &word, 1));
        CALL(atombuf_set(a, 2, 1));
        CALL(atombuf_set(a, 4, 9));
        CALL(atombuf_set(a, 0, 0));
        CALL(atombuf_subst(a, &word, 1));
        CALL(atombuf_set(a, 1, 1));
        // The returned address is compared and not told, since addresses differ from run to run
        // and could not be stored.
        CALL(atombuf_prepend(&a, nullptr, 1, &word) == &a);
        CALL(atombuf_append(&a, nullptr, 1, &word) == &a);
        CALL(atombuf_append(&a, nullptr, 0, &word) == &a);
        {
            FailingAllocation fails(1);
            CALL(atombuf_append(&a, nullptr, 1, &word) == &a, fails.happened());
        }
        {
            FailingAllocation fails(1);
            CALL(atombuf_replace(&a, nullptr, 1, &word), fails.happened());
        }
        for (const char* placeholder : {"#1", "#2x", "#9", "word"}) {
            // The placeholder is put in again before the second call, because the first one
            // replaces it in place. With three arguments given, #9 has nothing to stand for, and
            // "word" is no placeholder at all.
            const atom each = symbol_atom(placeholder);
            atombuf_subst(a, &each, 2);
            const atom arguments[] = {symbol_atom("zero"), long_atom(5), symbol_atom("two")};
            CALL(atombuf_replaceargs(a, 3, arguments, '#', 1));
            atombuf_subst(a, &each, 2);
            CALL(atombuf_replacepoundargs(a, 3, arguments));
        }
        const atom special[] = {typed_atom(ATYPE_SEMI, 0),
                                typed_atom(ATYPE_COMMA, 0),
                                typed_atom(ATYPE_DOLLAR, 4),
                                dollar_symbol_atom("1;x"),
                                symbol_atom("a,b"),
                                float_atom(2.5),
                                long_atom(3)};
        CALL(atombuf_replace(&a, nullptr, 7, special));
        // Fewer places than the seven atoms, just as many, and more. saved has nine, so the
        // largest number still fits, and it starts out zeroed so that places left alone can be
        // seen.
        for (const long most : {3, 7, 9}) {
            atom saved[9] = {};
            CALL(atombuf_save(a, saved, most), describe(7, saved));
        }
        // The lambda reads a, so it goes before a is freed. After that an append to a null pointer
        // shows that a new atombuf is made.
        state = nullptr;
        atombuf_free(a);
        a = nullptr;
        atombuf_append(&a, nullptr, 1, &word);
        CALL(a->count);
        atombuf_free(a);
        object_free(x);
        sysmem_freehandle(text);
    });
}

TEST_F(TextCalls, Evaluation) {
    make_sayers();
    tell_calls("tests/kernel/text/calls/evaluation.txt", [&] {
        receiver* const ear = receiver_new("ear");
        symbol* const foo = gensym("foo");
        symbol* const bar = gensym("bar-1");
        // A message that begins with a symbol goes to the thing of that symbol, so ear hears what
        // is sent to foo and to bar-1.
        foo->thing = bar->thing = ear;
        binbuf* const x = binbuf_new();
        // The first entry stands for $0. binbuf_make and aeval get the whole array of five, while
        // binbuf_eval and atombuf_eval start at $1 and get four. So $1 is foo and $4 is the symbol
        // 1, which turns "bar-$4" into bar-1, a name with a receiver. $9 is not given.
        const atom arguments[] = {symbol_atom("zero"), symbol_atom("foo"), long_atom(5),
                                  float_atom(1.5), symbol_atom("1")};
        for (const char* text :
             {"foo 1; foo 1 2; foo 2.5; foo 2.5 3; foo a 1", "$1 hello", "$2 hello; foo next",
              "$9 hello; foo next", "bar-$4 hello", "bar-$9 hello; foo next",
              "$4-bar hello; foo next", "$9-x hello; foo next", "5 hello, more; foo next",
              "nobody hello, more; foo next", "foo $2 $3 $9 $1-x $9-x", "foo , ; , foo a, b, ; c",
              "foo $3", "foo $2", "foo #i1 #f1 #x1 #i0 #", "foo"}) {
            fill(x, text);
            atombuf* const list = atombuf_frombinbuf(x, 0, 0, 0);
            // Without a first receiver the message has to name one itself. With ear given, even "5
            // hello" has somewhere to go.
            for (void* const first : {(void*)nullptr, (void*)ear}) {
                title(text + std::string(first ? ", with a receiver" : ""));
                // The counter goes on through the whole run, so its value depends on what ran
                // before. Told is just whether one call raised it by less than 2.
                const long before = g_zub_dollzerocount;
                CALL(binbuf_eval(x, 4, arguments + 1, first) != nullptr);
                CALL(binbuf_make(x, 5, arguments, first) != nullptr,
                     g_zub_dollzerocount - before < 2);
                CALL(aeval(list->count, list->atoms, 5, arguments, first) != nullptr);
                CALL(atombuf_eval(list, 4, arguments + 1, first) != nullptr);
                CALL(atombuf_eval(list, 0, nullptr, first) != nullptr);
            }
            atombuf_free(list);
        }
        title("how long a message may be");
        // Two messages of three and two atoms, against limits from 0 to 4: below both, at each of
        // them, and above.
        fill(x, "1 2 3, 4 5");
        for (const long longest : {0, 1, 2, 3, 4})
            CALL(binbuf_eval_dynamic(x, 0, nullptr, ear, longest) != nullptr, longest);
        const atom many[25] = {};
        std::vector<atom> padded(ARGPAD_COUNT);
        long count = 0;
        for (const long given : {0, 1, 9, 10, 25}) {
            std::vector<atom> numbers;
            for (long i = 0; i < 25; ++i)
                numbers.push_back(long_atom(i + 1));
            // All 25 numbers exist, but just the first given of them are passed on, from none to
            // more than the nine that $1 to $9 can name.
            argpad(given, numbers.data(), &count, padded.data());
            // Place 0 is overwritten so that whatever argpad put there does not reach the stored
            // text.
            padded[0] = long_atom(0);
            CALL(count, given, padded);
            // With 9 or more given this sends 9 and 1. With 0 or 1 given the first has no
            // argument, which shows what stands in for it.
            fill(x, "$9 $1");
            atombuf* const list = atombuf_frombinbuf(x, 0, 0, 0);
            CALL(atombuf_eval(list, given, numbers.data(), ear) != nullptr);
            atombuf_free(list);
        }
        (void)many;
        title("what can be loaded");
        for (const char* text : {"zub v2", "new 1", "#N x", "table 1 2", "// zub; new", "// a; b",
                                 "word", "", "5", "table", "table 1 x 2", "table 1 2.5"})
            for (const bool comments : {false, true}) {
                // With a thing bound to the symbol //, a text that starts with it is a message to
                // a receiver, and without one it is not. Each text is tried both ways.
                gensym("//")->thing = comments ? ear : nullptr;
                fill(x, text);
                sysmem_handle numbers = nullptr;
                // A count that a call does not touch would be told as 7.
                count = 7;
                CALL(binbuf_chkload(x), text, comments);
                // binbuf_gethandle is told in the round without a receiver for //, so it appears
                // once for each text.
                if (comments)
                    continue;
                // -1 stands for a handle that was not made, and the first number is read only if
                // there is one, since an empty handle has nothing to read.
                CALL(binbuf_gethandle(x, &numbers, &count, gensym("table")), count,
                     numbers ? (long)sysmem_handlesize(numbers) : -1,
                     numbers && count ? *(int64_t*)*numbers : -1);
                if (numbers)
                    sysmem_freehandle(numbers);
            }
        // Symbols outlive the test. A thing left behind would still point to ear after it is
        // freed, which is why foo and bar-1 are cleared below as well.
        gensym("//")->thing = nullptr;
        fill(x, "table 1 2 3");
        // Stays null unless a call makes a handle, so the two failing calls show whether they
        // leave the pointer alone.
        sysmem_handle none = nullptr;
        const atom table[] = {symbol_atom("table"), long_atom(4)};
        {
            FailingAllocation fails(1);
            CALL(binbuf_gethandle(x, &none, &count, gensym("table")), fails.happened(), none);
        }
        {
            FailingAllocation fails(1);
            CALL(atombuf_gethandle(2, table, &none, &count, gensym("table")), fails.happened(),
                 none);
        }
        foo->thing = bar->thing = nullptr;
        object_free(x);
        object_free(ear);
    });
}

TEST_F(TextCalls, AtomsFromFormats) {
    make_sayers();
    tell_calls("tests/kernel/text/calls/formats.txt", [&] {
        void* const x = object_new(common_sym(nobox), gensym("sayer"), nullptr, 0, nullptr);
        symbol* const say = gensym("say");
        symbol* const attribute = gensym("size");
        // The value that the messages built from an attribute pass on as their argument.
        object_attr_setlong(x, attribute, 42);
        binbuf* const buffer = binbuf_new();
        fill(buffer, "from a buffer");
        const auto function = (method)tell_arguments;
        // One atom serves for all the calls and is not reset. A call that does not write it would
        // therefore tell the result of the one before.
        atom result = atom{};
        // 200 does not fit a signed char, so it would turn negative if the bytes were read as
        // signed.
        const unsigned char bytes[] = {1, 200};
        const int64_t numbers[] = {-1, 2};
        const float floats[] = {1.5, 2.5};
        const double doubles[] = {-1.5, 0.25};
        symbol* const symbols[] = {gensym("a"), gensym("b")};
        // The second entry is null, so a missing object in an array is covered too.
        void* const objects[] = {x, nullptr};

        title("messages");
        CALL(object_method_parse(x, say, "1 two", &result), result);
        CALL(object_method_binbuf(x, say, buffer, &result), result);
        CALL(object_method_attrval(x, say, attribute, x, &result), result);
        // The arguments come from the object's getvalueof, so here x gets its own two symbols.
        CALL(object_method_objval(x, say, x, &result), result);
        CALL(object_method_format(x, say, &result, "ls", 5, say), result);
        CALL(object_method_char(x, say, 200, &result), result);
        CALL(object_method_long(x, say, -5, &result), result);
        CALL(object_method_float(x, say, 1.5f, &result), result);
        CALL(object_method_double(x, say, 0.1, &result), result);
        CALL(object_method_sym(x, say, say, &result), result);
        CALL(object_method_obj(x, say, x, &result), result);
        CALL(object_method_char_array(x, say, 2, bytes, &result), result);
        CALL(object_method_long_array(x, say, 2, numbers, &result), result);
        CALL(object_method_float_array(x, say, 2, floats, &result), result);
        CALL(object_method_double_array(x, say, 2, doubles, &result), result);
        CALL(object_method_sym_array(x, say, 2, symbols, &result), result);
        CALL(object_method_obj_array(x, say, 2, objects, &result), result);
        title("functions");
        // The same calls with a function and with a null one. In the second round nothing may
        // depend on the function being there.
        for (const method each : {function, (method) nullptr}) {
            CALL(call_method_parse(each, x, say, "1 two", &result), result);
            CALL(call_method_binbuf(each, x, say, buffer, &result), result);
            CALL(call_method_attrval(each, x, say, attribute, x, &result), result);
            CALL(call_method_objval(each, x, say, x, &result), result);
            CALL(call_method_format(each, x, say, &result, "ls", 5, say), result);
            // From here on no result is wanted, which tell_arguments has to allow for.
            CALL(call_method_char(each, x, say, 200, nullptr));
            CALL(call_method_long(each, x, say, -5, nullptr));
            CALL(call_method_float(each, x, say, 1.5f, nullptr));
            CALL(call_method_double(each, x, say, 0.1, nullptr));
            CALL(call_method_sym(each, x, say, say, nullptr));
            CALL(call_method_obj(each, x, say, x, nullptr));
            CALL(call_method_char_array(each, x, say, 2, bytes, nullptr));
            CALL(call_method_float_array(each, x, say, 2, floats, nullptr));
        }
        title("attributes");
        // Each way of setting brings another number, 12, 13 and 14, so one that had no effect
        // would show the number before it.
        CALL(object_attr_setparse(x, attribute, "12"), object_attr_getlong(x, attribute));
        CALL(object_attr_setformat(x, attribute, "l", 13), object_attr_getlong(x, attribute));
        fill(buffer, "14");
        CALL(object_attr_setbinbuf(x, attribute, buffer), object_attr_getlong(x, attribute));
        void* const other = object_new_parse(common_sym(nobox), gensym("sayer"), "a b");
        // other takes over the 14 that x has reached by now. In the next line x gets two symbols
        // for an attribute declared as long.
        CALL(object_attr_setattrval(other, attribute, attribute, x),
             object_attr_getlong(other, attribute));
        CALL(object_attr_setobjval(x, attribute, other), object_attr_getlong(x, attribute));
        // The first five ways give an attribute a value from a text, a binbuf, an attribute, an
        // object or a format, and the last one gives it no atoms.
        for (int way = 0; way < 6; ++way) {
            void* const made =
                way == 0   ? attribute_new_parse("made", gensym("long"), 0, "5 6")
                : way == 1 ? attribute_new_binbuf("made", gensym("long"), 0, buffer)
                : way == 2 ? attribute_new_attrval("made", gensym("long"), 0, attribute, other)
                : way == 3 ? attribute_new_objval("made", ps_symbol, 0, other)
                : way == 4 ? attribute_new_format("made", gensym("float64"), 0, "f", 2.5)
                           : attribute_new_atoms("made", ps_symbol, 0, 0, nullptr);
            // No room is offered, so the getter allocates the atoms, and they are freed after they
            // are told.
            long ac = 0;
            atom* av = nullptr;
            object_method(made, gensym("get"), nullptr, &ac, &av);
            CALL(way, describe(ac, av));
            sysmem_freeptr(av);
            object_free(made);
        }
        title("objects");
        symbol* const sayers = gensym("sayer");
        // The objects are freed as soon as they are made. What matters is the post of sayer_new,
        // which shows the arguments that each way has passed on.
        for (int way = 0; way < 4; ++way)
            CALL(object_free(
                     way == 0   ? object_new_binbuf(common_sym(nobox), sayers, buffer)
                     : way == 1 ? object_new_attrval(common_sym(nobox), sayers, attribute, other)
                     : way == 2 ? object_new_objval(common_sym(nobox), sayers, other)
                                : object_new_format(common_sym(nobox), sayers, "ls", 5, say)),
                 way);

        title("formats");
        const char* const texts[] = {"a", nullptr};
        const atom atoms[] = {long_atom(1), symbol_atom("x")};
        // With room 0 the pointer is null and the atoms are allocated. 1 and 3 are too few for the
        // format, and 40 is the size of given.
        for (const long room : {0, 1, 3, 40}) {
            atom given[40] = {};
            long ac = room;
            atom* av = room ? given : nullptr;
            // A small letter takes one argument, except v, which takes an object and the name of
            // its attribute, and ?, which takes none. A capital takes a count and an array. The
            // arguments are variadic, so their types must match the letters exactly, hence the
            // int64_t for x.
            CALL(atom_setformat(&ac, &av, "clxfdszoap?bv@CXFDSOZA", 1, 2, (int64_t)3, 4., 5., say,
                                "text", x, atoms, "6 seven", buffer, x, attribute, other, 2, bytes,
                                2, numbers, 2, floats, 2, doubles, 2, symbols, 2, objects, 2, texts,
                                2, atoms),
                 room, std::vector<atom>(av, av + ac));
            // Just the atoms made for room 0 are freed, since otherwise av points into given on
            // the stack.
            if (!room)
                sysmem_freeptr(av);
            ac = room;
            av = room ? given : nullptr;
            // Each array is announced with one element but is null.
            CALL(atom_setformat(&ac, &av, "CXLFDSOZAa", 1, nullptr, 1, nullptr, 1, nullptr, 1,
                                nullptr, 1, nullptr, 1, nullptr, 1, nullptr, 1, nullptr, 1, nullptr,
                                nullptr),
                 std::vector<atom>(av, av + ac));
            if (!room)
                sysmem_freeptr(av);
            // Typed numbers with a decimal comma, exponents, signs and points without digits,
            // mixed with words, and two that are too large: 1e999 for a float and a number of
            // twenty digits for 64 bits.
            for (const char* typed :
                 {"1 2.5", "0,5", "5e-1 1E3 1e+2", "+3 -4", "1.2.3", "a", "", "1e", "e5", "1,5,2",
                  "-", "5 x", "1e999", "1e5x", "+.5", "12345678901234567890"}) {
                ac = room;
                av = room ? given : nullptr;
                CALL(atom_settypednumbers(&ac, &av, typed), typed,
                     av ? std::vector<atom>(av, av + ac) : std::vector<atom>());
                if (!room)
                    sysmem_freeptr(av);
            }
        }
        long ac = 0;
        atom* av = nullptr;
        // Each of the three functions gets a null for one argument at a time. The last call of
        // each group has no source.
        CALL(atom_settypednumbers(nullptr, &av, "1"));
        CALL(atom_settypednumbers(&ac, nullptr, "1"));
        CALL(atom_settypednumbers(&ac, &av, nullptr));
        CALL(atom_setparse(nullptr, &av, "1"));
        CALL(atom_setparse(&ac, nullptr, "1"));
        CALL(atom_setparse(&ac, &av, nullptr), ac, av);
        CALL(atom_setbinbuf(nullptr, &av, buffer));
        CALL(atom_setbinbuf(&ac, nullptr, buffer));
        CALL(atom_setbinbuf(&ac, &av, nullptr), ac, av);

        title("back into variables");
        std::vector<atom> from;
        // Odd places hold integers and even ones floats, so 1, 2.5, 3, 4.5 and so on. The value
        // that arrives in a variable tells which atom it was taken from.
        for (long i = 1; i <= 26; ++i)
            from.push_back(i % 2 ? long_atom(i) : float_atom((double)i + 0.5));
        // Leaving the ! aside, the format names nine single places and nine pairs, 27 atoms in
        // all. 9 atoms just fill the single places, 12 end inside the second pair, and 26 are
        // still one short.
        for (const long count : {0, 1, 5, 9, 12, 26}) {
            // The variables are set anew in each round, so a place that got no atom tells its
            // starting value. small is also told one element past the two asked for.
            char letter = 0;
            int64_t whole = 0, other_whole = 0, wholes[3] = {};
            long longs[3] = {};
            float single = 0, singles[3] = {};
            double real = 0, reals[3] = {};
            symbol* name = nullptr;
            symbol* names[2] = {};
            const char* text = "";
            const char* strings[2] = {};
            void* object = x;
            void* things[2] = {};
            atom any = atom{}, anything[2] = {};
            unsigned char small[3] = {};
            CALL(atom_getformat(count, from.data(), "clxfdszoa!CXLFDSOZA", &letter, &whole,
                                &other_whole, &single, &real, &name, &text, &object, &any, 2, small,
                                2, wholes, 2, longs, 2, singles, 2, reals, 2, names, 2, things, 2,
                                strings, 2, anything),
                 count, (long)letter, whole, other_whole, single, real, name, text, object,
                 any.type, small[1], small[2], wholes[1], longs[1], singles[1], reals[1], names[1],
                 strings[1], anything[1].type);
            // The places before the last one are null. whole gets what the final l finds, which
            // tells how many atoms the null places have used up.
            CALL(atom_getformat(count, from.data(), "cCXLFDSOZAl", nullptr, 1, nullptr, 1, nullptr,
                                1, nullptr, 1, nullptr, 1, nullptr, 1, nullptr, 1, nullptr, 1,
                                nullptr, 1, nullptr, &whole),
                 whole);
        }
        title("arrays");
        // All nine pairs of held and wanted, so there are fewer, as many and more atoms than are
        // asked for.
        for (const long held : {0, 1, 2})
            for (const long wanted : {0, 1, 2}) {
                // The fillings 7, 8 and 9 differ, so it can be seen which places a call has left
                // alone. some is not reset in between: the numbers written into it first are the
                // ones read back next.
                atom some[2] = {long_atom(7), long_atom(7)};
                long longs[2] = {5, 6}, into[2] = {8, 8};
                atom copies[2] = {long_atom(9), long_atom(9)};
                CALL(atom_setplatformlong_array(held, some, wanted, longs), held, wanted,
                     describe(2, some));
                CALL(atom_getplatformlong_array(held, some, wanted, into), into[0], into[1]);
                CALL(atom_setatom_array(held, some, wanted, atoms), describe(2, some));
                CALL(atom_getatom_array(held, some, wanted, copies), describe(2, copies));
                CALL(atom_setplatformlong_array(held, nullptr, wanted, longs));
                CALL(atom_setplatformlong_array(held, some, wanted, nullptr), describe(2, some));
                CALL(atom_getplatformlong_array(held, nullptr, wanted, into));
                CALL(atom_getplatformlong_array(held, some, wanted, nullptr));
            }
        object_free(other);
        object_free(x);
        object_free(buffer);
    });
}

TEST_F(TextCalls, PlainTexts) {
    tell_calls("tests/kernel/text/calls/plain.txt", [&] {
        title("copies that are cut");
        // The text has 5 bytes and needs 6 with its zero. Size 3 leaves two bytes, which would cut
        // the accented character in half, and size 0 leaves room for nothing, not even the zero.
        for (const size_t size : {0, 1, 2, 3, 4, 5, 6}) {
            char to[8] = "a______";
            CALL(strncpy_zero(to,
                              "b\xc3\xa4"
                              "cd",
                              size) == to,
                 size, to);
            // Starts with one letter, and has room for the whole text even when nothing is cut: 1
            // + 5 bytes and the zero are 7 of 8.
            char end[8] = "a";
            CALL(strncat_zero(end,
                              "b\xc3\xa4"
                              "cd",
                              (long)size) == end,
                 end);
            // The full text would be 6 bytes and a zero, so even the largest size here cuts it.
            // With size 0 to may still show what the copy above has left.
            CALL(snprintf_zero(to, size, "%d\xc3\xa4%g", 5, 1.5), to);
        }
        char room[64] = "";
        CALL(strncpy_zero(nullptr, "a", 5));
        CALL(strncpy_zero(room, nullptr, 5));
        CALL(strncat_zero(nullptr, "a", 5));
        CALL(strncat_zero(room, nullptr, 5));
        CALL(snprintf_zero(nullptr, 5, "a"));
        char* copy = newstr("text");
        CALL(copy, (long)sysmem_ptrsize(copy));
        freestring(copy);
        CALL(newstr(nullptr));
        // A text with its length in the first byte: "five!" gives 5 at place 0 and the exclamation
        // mark at place 5. The array has 256 bytes, which is the length byte and the most it can
        // count.
        unsigned char counted_text[256] = "";
        CALL(ctopcpy(counted_text, "five!"), (long)counted_text[0], (long)counted_text[5]);
        CALL(ptoccpy(room, counted_text), room);
        unsigned char other[256] = "";
        // other was zeroed, so its place 6 tells whether more than the five characters were
        // copied.
        CALL(pstrcpy(counted_text, other), (long)other[0], (long)other[5], (long)other[6]);
        // 300 characters are more than one length byte can count.
        CALL(ctopcpy(counted_text, std::string(300, 'x').c_str()), (long)counted_text[0],
             (long)counted_text[255]);

        title("letters");
        // The characters just outside both ranges of letters, letters at the ends and in the
        // middle, and 200, which is outside ASCII.
        for (const int letter :
             std::initializer_list<int>{'@', 'A', 'M', 'Z', '[', '`', 'a', 'm', 'z', '{', 200})
            CALL(char_tolower(letter), letter, char_toupper(letter));
        // Both functions change room itself, so upper_string works on what lower_string has left.
        for (const char* text : {"aB\xc3\x84z", ""}) {
            strcpy(room, text);
            CALL(lower_string(room), room);
            CALL(upper_string(room), room);
        }
        // Besides proper pairs there are single brackets, nested and empty ones, and a pair that
        // closes before the end. The call works in place, so the text is copied anew each time.
        for (const char* text :
             {"[a]", "[[a]]", "[a", "a]", "[]", "[", "", "[[", "[[]", "a", "[ab]c"}) {
            strcpy(room, text);
            CALL(debracket(room), text, room);
        }
        title("quotes and backslashes");
        std::vector<char> large(READATOM_TOKEN_SIZE + 1);
        for (const char* word : s_words) {
            for (const long flags : {0, 1, 2, 3})
                CALL(slash_flags(large.data(), word, flags), word, flags, large.data());
            // unslash gets the address of the pointer and can put another symbol there. The
            // characters of a symbol are shared and must not be changed in place.
            symbol* name = gensym(word);
            CALL(unslash(&name), name);
            // requote works in place and may add characters, so the word is put into the large
            // array, which slash_flags has just used.
            strcpy(large.data(), word);
            CALL(requote(large.data()), large.data());
            CALL(quotestring(word));
            for (const long escaped : {0, 1})
                CALL(quotestring_copy(word, room, escaped), room);
            // This text belongs to the caller and is freed here, unlike the result of quotestring
            // above.
            char* const escaped = sqlstring_escape(word);
            CALL(escaped);
            sysmem_freeptr(escaped);
        }
        // The inner result is the outer input, so quotestring has to cope with being handed its
        // own text.
        CALL(quotestring(quotestring("a b")));
        // The first text has exactly length bytes with its blank near the front. The second has
        // two more and the blank near the end, where a cut could lose it. Just the lengths are
        // told, as the texts are too long.
        for (const long length : {2043, 2044, 2045, 2046, 2047}) {
            const std::string text = "a " + std::string(length - 2, 'x');
            CALL((long)strlen(quotestring(text.c_str())), length);
            CALL((long)strlen(quotestring((std::string(length, 'x') + " a").c_str())));
        }
        // The x's are reduced by the length of start, so all four texts of a round are equally
        // long: with "$1" and 32764 there are 32762 of them.
        for (const long length : {32764, 32765, 32766, 32767})
            for (const char* start : {"", ";", " ", "$1"}) {
                const std::string text = start + std::string(length - strlen(start), 'x');
                CALL(slash(large.data(), text.c_str()), length, start, (long)strlen(large.data()));
                strcpy(large.data(), text.c_str());
                CALL(requote(large.data()), (long)strlen(large.data()));
            }
        for (const char* text : {"100%_x", "", "%"}) {
            char* const escaped = sqlstring_escape(text);
            CALL(escaped, (long)sysmem_ptrsize(escaped));
            sysmem_freeptr(escaped);
        }
        CALL(OSTypeString(0x54455854));

        title("replaced texts");
        // Covers an empty text, an empty or longer wanted text, and characters outside ASCII whose
        // small and capital forms differ, each with and without regard to case.
        for (const char* text : {"abcABC", "", "a", "\xc3\xa4\xc3\x84", "ab", "aab"})
            for (const char* wanted : {"ab", "", "A", "\xc3\x84", "abcd"})
                for (const long nocase : {0, 1}) {
                    char* const made = stringutils_substitute(text, wanted, "<>", nocase);
                    CALL(made, text, wanted, nocase);
                    sysmem_freeptr(made);
                }

        title("versions");
        // Each version is compared with the eight below, and the answers are gathered in one line.
        // 2.0.0 appears on the left side alone.
        for (const char* a : {"1.2.3", "1.2.4", "1.2.3-b.1", "1.2.3-b.2", "1.2.3-a.1", "1.2.3-b",
                              "1.2", "x", "2.0.0"}) {
            std::string order;
            for (const char* b :
                 {"1.2.3", "1.2.4", "1.2.3-b.1", "1.2.3-b.2", "1.2.3-a.1", "1.2.3-b", "1.2", "x"})
                order += std::to_string(versioncmp(a, b)) + " ";
            CALL(versioncanparse(a), a, order);
        }
        title("characters that stay whole");
        // Each text is cut at every length from 0 to its end, so a cut falls on each byte of its
        // characters. The last text has continuation bytes alone, so no character ever starts in
        // it.
        for (const char* text : {"a\xc3\xa4",
                                 "\xe2\x82\xac"
                                 "b",
                                 "\xf0\x9d\x84\x9e"
                                 "c",
                                 "\x80\x80\x80\x80"})
            for (long length = 0; length <= (long)strlen(text); ++length)
                CALL(whole_characters(text, length), length);

        title("numbers");
        // Texts with six decimals, most of them a hair beside a shorter number, such as 2.999999
        // and 12.340001. The integer part is passed separately: atol gives 2 for the first and -3
        // for -3.999999.
        for (const char* text :
             {"1.500000", "2.999999", "2.999998", "12.340001", "12.349999", "-3.999999", "5.000001",
              "5.100000", "5.129998", "5.019999", "1.999999", "3", "0.999999", "7.990000",
              "9.123001", "9.120001", "-7.999999", "5.999989", "5.109981"})
            for (const int8_t correct : {1, 0}) {
                // The correction is a global switch. Each text is tried with it and without it,
                // and it is left at 1 afterwards.
                g_zub_floatcorrect = correct;
                strcpy(room, text);
                CALL(eatzeros(room, atol(text)), text, correct, room);
            }
        g_zub_floatcorrect = 1;
        for (const char* text : {"", "1", "1234", "12345", "99999", "19999", "91999", "12999",
                                 "12989", "12979", "10012", "00012", "11001", "12000"}) {
            strcpy(room, text);
            CALL(correctfloat(room), text, room);
        }
        // Includes the largest 64-bit integer, which cannot be raised by one in that type, a
        // number that is larger still, and a text without digits before the point.
        for (const char* text :
             {"5.25", "-5.25", "5", "99999999999999999999.5", "9223372036854775807.5", "x.5"}) {
            strcpy(room, text);
            CALL(incrementintegerpart(room, 1), text, room);
        }
        for (const double value : std::initializer_list<double>{
                 0., 0.1, 0.09, -0.001, 5., 1e-300, 1e300, -2.5, 1. / 3, INFINITY, -INFINITY}) {
            // write_whole_float is not told how much room there is, so the array must have this
            // length. 1e300 alone has 301 digits before its point.
            char number[longest_float_text];
            CALL(decimals_for_sixdigits(value), value);
            CALL(write_whole_float(number, value), number);
        }
        // The readers take a start and an end and so do not need a terminator. For the empty text
        // the two are equal.
        for (const std::string text : {"1.5", "-.5", "5.", "", "-", "0.0", "99999999999999999999",
                                       "-99999999999999999999"}) {
            CALL(read_float(text.data(), text.data() + text.size()), text);
            CALL(read_integer(text.data(), text.data() + text.size()));
        }
        // Holds the sign, despite its name. Behind it come 400 nines, more than a double can hold,
        // and a 1 behind 400 zeros, smaller than the least one above zero.
        for (const std::string zeros : {"", "-"})
            for (const std::string& digits :
                 {std::string(400, '9'), "0." + std::string(400, '0') + "1",
                  "000." + std::string(400, '0') + "1", "." + std::string(400, '0') + "1"}) {
                const std::string text = zeros + digits;
                CALL(read_float(text.data(), text.data() + text.size()), text);
            }

        title("random numbers");
        // The state is passed in, so each seed begins with a zeroed table and no run depends on
        // the one before. INT32_MIN is among the seeds because it has no positive counterpart.
        for (const int32_t seed : {0, 1, -5, 2147483647, INT32_MIN, 77}) {
            int32_t own = seed, table[32] = {}, last = 0;
            std::string drawn;
            for (int i = 0; i < 5; ++i)
                drawn += std::to_string(ran1s(&own, table, &last)) + " ";
            CALL(own, seed, drawn);
            // A new seed is set while table and last keep what the five draws have left in them.
            own = -3;
            CALL(ran1s(&own, table, &last));
        }
        rand_setseed(-12);
        rerand(); // fills the table
        int32_t own = 5;
        CALL(ran1(&own), own);
        CALL(rerand());
        // The seed goes back to -12, so the number told next does not depend on how many were
        // drawn before.
        rand_setseed(-12);
        CALL(rerand());

        title("symbols as objects");
        // A symobject is made for a symbol and for none, and both are matched against "word".
        for (symbol* const each : {gensym("word"), (symbol*)nullptr}) {
            symobject* const made = symobject_new(each);
            CALL(made->sym, symobject_linklist_match(made, gensym("word")));
            object_free(made);
        }
        atom word = symbol_atom("word");
        // The same atom is passed both times, but with count 0 the object has to manage without
        // it.
        for (const long count : {0, 1}) {
            auto* const made =
                (symobject*)object_new_typed(common_sym(nobox), gensym("symobject"), count, &word);
            CALL(made->sym, made->flags, made->thing);
            object_free(made);
        }
    });
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// Reads JSON into dictionaries.
#include "kernel/codecs/json.h"
#include "kernel/codecs/jsonlists.h"
#include "kernel/containers/dictionary.h"
#include "kernel/numbers.h"
#include "kernel/object/class.h"
#include "kernel/object/valueatoms.h"
#include "zub/atomarray.h"
#include "zub/commonsyms.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/zubstring.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <new>
#include <string_view>
#include <utility>
#include <vector>

namespace {

// What an entry of the stack builds.
enum mode : int32_t {
    mode_done = 1, // the bottom entry receives the value on top
    // Its one atom is the dictionary itself. Pairs reach it from the mode_dictvalue entries that
    // come and go above it.
    mode_dictionary = 2,
    // Lies on a dictionary until the colon, when its symbol moves to reader->key.
    mode_key = 3,
    mode_dictvalue = 5, // a key, then its value
    // Gathers the elements in order; they become an atomarray at the closing bracket.
    mode_array = 9,
};

// Indexed by mode for the messages, so the places must agree with the enum: 3 is "key", 9 is
// "array". 0 serves for modes outside the list.
const char* const s_json_err_sring[] = {"unknown",   "done",  "dictionary", "key",    "string",
                                        "dictvalue", "value", "number",     "string", "array"};

// One level of what is unfinished. After {"a": [1, the stack holds from the bottom mode_done,
// mode_dictionary, mode_dictvalue with the key "a", and mode_array with 1. Popping an entry puts
// its result into the one below.
struct jsonreader_stack_entry {
    tinyobject header;
    jsonreader* reader;
    int32_t mode;
    int64_t count;
    // Owned by the entry, as are the objects in the first `count` atoms until a pop hands them on.
    atom* atoms;
    int64_t capacity;
};

zubclass* s_reader_class;
zubclass* s_entry_class;

// One buffer serves the strings and numbers of a text in turn; reserve_token() doubles it when one
// is longer.
constexpr int64_t first_token_capacity = 8192;

// Character classes. Bytes above 127 are `etc`, but for a lone 0xA0 between the tokens, which is
// white.
enum character : int8_t {
    // Control bytes, which scan() passes over and ListTaker refuses. Being negative, it must be
    // sorted out before it is used as an index into the transitions.
    ignored = -1,
    // Apart from `white` because a string may contain a space, but no tab or line break.
    space = 0,
    white = 1,
    // From here to `zero` the order is that of the string `single` in ascii_class, and from low_a
    // to low_u that of `letters`.
    open_brace,
    close_brace,
    open_bracket,
    close_bracket,
    colon,
    comma,
    quote,
    backslash,
    slash,
    plus,
    minus,
    point,
    zero,
    digit,
    low_a,
    low_b,
    low_c,
    low_d,
    low_e,
    low_f,
    low_l,
    low_n,
    low_r,
    low_s,
    low_t,
    low_u,
    hex_capital, // A B C D F
    // Apart from the other capitals, as it may also begin an exponent.
    capital_e,
    etc,
    character_count
};

constexpr std::array<int8_t, 128> ascii_class = [] {
    std::array<int8_t, 128> classes;
    classes.fill(etc);
    for (int c = 0; c < 0x20; ++c)
        classes[c] = ignored;
    // Must come after the loop above, which has marked these three as ignored.
    for (char c : {'\t', '\n', '\r'})
        classes[c] = white;
    classes[' '] = space;
    // The place in the string gives the class: "}" is at 1, so it becomes open_brace + 1, which is
    // close_brace.
    constexpr char single[] = "{}[]:,\"\\/+-.0";
    for (int i = 0; single[i]; ++i)
        classes[single[i]] = int8_t(open_brace + i);
    for (char c = '1'; c <= '9'; ++c)
        classes[c] = digit;
    constexpr char letters[] = "abcdeflnrstu";
    for (int i = 0; letters[i]; ++i)
        classes[letters[i]] = int8_t(low_a + i);
    for (char c : {'A', 'B', 'C', 'D', 'F'})
        classes[c] = hex_capital;
    classes['E'] = capital_e;
    return classes;
}();

// States 0 and up; below are an error and the actions, named after the character that causes them.
enum state : int8_t {
    start = 0,
    object_start = 1,
    array_start = 2,
    in_string = 3,
    escape = 4,
    hex_1 = 5,
    hex_4 = 8,
    after_value = 9,
    // The letters of true pass through 10 to 12, of false through 13 to 16, of null through 17 to
    // 19. The named states are those that wait for the last letter, where scan() makes the value.
    after_tru = 12,
    after_fals = 16,
    after_nul = 19,
    // The states of numbers must stay together from here to number_exponent: is_number() tests the
    // range.
    number_minus = 20,
    number_zero = 21,
    number_integer = 22,
    number_fraction = 23,
    number_e = 24,
    number_sign = 25,
    number_exponent = 26,
    after_key = 27,
    value_expected = 28,
    key_expected = 29,
    state_count = 30,
    // From here down the values are no rows of the table. scan() must branch before it uses one as
    // the next state.
    syntax_error = -1,
    act_colon = -2,
    act_comma = -3,
    act_quote = -4,
    act_close_bracket = -5,
    act_open_bracket = -6,
    act_close_brace = -7,
    act_open_brace = -8,
    act_close_empty = -9,
    // Not in the table: open_container() sets it, so that the message can name the reason.
    too_deep = -10,
};

using transitions = std::array<std::array<int8_t, character_count>, state_count>;

constexpr transitions state_transition_table = [] {
    transitions t;
    // What isn't set below is an error.
    for (auto& row : t)
        row.fill(syntax_error);
    auto set = [&t](int from, std::initializer_list<int> classes, int to) {
        for (int c : classes)
            t[from][c] = int8_t(to);
    };
    // The states between tokens: start, object_start, array_start, after_value, after_key,
    // value_expected and key_expected. Blanks leave them as they are.
    for (int same : {0, 1, 2, 9, 27, 28, 29})
        set(same, {space, white}, same);
    set(start, {open_brace}, act_open_brace);
    set(start, {open_bracket}, act_open_bracket);
    set(object_start, {close_brace}, act_close_empty);
    set(object_start, {quote}, in_string);
    set(key_expected, {quote}, in_string);
    set(array_start, {close_bracket}, act_close_bracket);
    // The two differ in the closing bracket, which array_start alone takes: [] is allowed, [1,] is
    // not. object_start and key_expected differ in the same way for {} and {"a": 1,}.
    for (int value : {array_start, value_expected}) {
        set(value, {open_brace}, act_open_brace);
        set(value, {open_bracket}, act_open_bracket);
        set(value, {quote}, in_string);
        set(value, {minus}, number_minus);
        set(value, {zero}, number_zero);
        set(value, {digit}, number_integer);
        set(value, {low_f}, 13);
        set(value, {low_n}, 17);
        set(value, {low_t}, 10);
    }
    // A string takes everything at first; the lines after this one take out the exceptions and so
    // must follow it.
    for (int c = 0; c < character_count; ++c)
        t[in_string][c] = in_string;
    set(in_string, {white}, syntax_error);
    set(in_string, {quote}, act_quote);
    set(in_string, {backslash}, escape);
    set(escape, {quote, backslash, slash, low_b, low_f, low_n, low_r, low_t}, in_string);
    set(escape, {low_u}, hex_1);
    // Four digits lead from 5 over 6, 7 and 8 back into the string.
    for (int i = hex_1; i <= hex_4; ++i)
        set(i, {zero, digit, low_a, low_b, low_c, low_d, low_e, low_f, hex_capital, capital_e},
            i == hex_4 ? in_string : i + 1);
    // The remaining letters of true, false and null, and the colon after a key. For true, "t" has
    // led to 10; "r" leads to 11, "u" to 12 and "e" to after_value.
    const struct {
        int from, c, to;
    } letters[] = {{10, low_r, 11}, {11, low_u, 12}, {12, low_e, 9},        {13, low_a, 14},
                   {14, low_l, 15}, {15, low_s, 16}, {16, low_e, 9},        {17, low_u, 18},
                   {18, low_l, 19}, {19, low_l, 9},  {27, colon, act_colon}};
    for (auto& l : letters)
        set(l.from, {l.c}, l.to);
    // Nothing marks the end of a number but the character behind it, so these states take what
    // after_value takes. number_minus, number_e and number_sign are left out: -, or 1e, is an
    // error.
    for (int value : {after_value, number_zero, number_integer, number_fraction, number_exponent}) {
        set(value, {space, white}, after_value);
        set(value, {close_brace}, act_close_brace);
        set(value, {close_bracket}, act_close_bracket);
        set(value, {comma}, act_comma);
    }
    set(number_minus, {zero}, number_zero);
    set(number_minus, {digit}, number_integer);
    set(number_zero, {point}, number_fraction);
    set(number_integer, {point}, number_fraction);
    set(number_integer, {zero, digit}, number_integer);
    set(number_integer, {low_e, capital_e}, number_e);
    set(number_fraction, {zero, digit}, number_fraction);
    set(number_fraction, {low_e, capital_e}, number_e);
    set(number_e, {plus, minus}, number_sign);
    set(number_e, {zero, digit}, number_exponent);
    set(number_sign, {zero, digit}, number_exponent);
    set(number_exponent, {zero, digit}, number_exponent);
    return t;
}();

// Bytes that a string takes as they are.
constexpr std::array<bool, 256> plain_in_string = [] {
    // Derived from the table, so that copying whole runs can't disagree with it. Quotes,
    // backslashes and bytes below 0x20 end a run.
    std::array<bool, 256> plain{};
    for (int c = 0; c < 256; ++c)
        plain[c] = c >= 128 || (ascii_class[c] >= 0 &&
                                state_transition_table[in_string][ascii_class[c]] == in_string);
    return plain;
}();

constexpr std::array<bool, 256> digits = [] {
    std::array<bool, 256> all{};
    for (int c = '0'; c <= '9'; ++c)
        all[c] = true;
    return all;
}();

constexpr std::array<bool, 256> blanks = [] {
    std::array<bool, 256> all{};
    for (char c : {' ', '\t', '\n', '\r'})
        all[c] = true;
    return all;
}();

// True within an unfinished number as well, such as after its minus. Errors and actions are
// negative and give false.
bool is_number(int state) {
    return state >= number_minus && state <= number_exponent;
}

// Whether a byte belongs to the character that the bytes before it began.
bool continues_character(const unsigned char* text, int64_t at) {
    // Places before the beginning of the text count as 0, which begins no character.
    auto before = [=](int64_t n) { return at >= n ? text[at - n] : 0; };
    const int a = before(1), b = before(2), c = before(3);
    const bool a_continues = (a & 0xC0) == 0x80, b_continues = (b & 0xC0) == 0x80;
    // The byte before may begin a character of two to four bytes, the second before one of three
    // or four, the third before one of four. In C3 A0 the byte before A0 is C3, so A0 is part of a
    // letter and no blank.
    return (a & 0xE0) == 0xC0 || (a & 0xF0) == 0xE0 || (a & 0xF8) == 0xF0 ||
           (a_continues && ((b & 0xF0) == 0xE0 || (b & 0xF8) == 0xF0)) ||
           (a_continues && b_continues && (c & 0xF8) == 0xF0);
}

// For values that no container has taken over. A pop that succeeds sets the count to 0 without
// coming here, as its objects have a new owner.
void free_atoms(jsonreader_stack_entry* entry) {
    for (int64_t i = 0; i < entry->count; ++i)
        if (entry->atoms[i].type == ATYPE_OBJ)
            object_free(entry->atoms[i].value.as_obj);
    entry->count = 0;
}

// The free method of the entry class, so freeobject() on an entry ends up here.
void entry_free(jsonreader_stack_entry* entry) {
    free_atoms(entry);
    sysmem_freeptr(entry->atoms);
}

// False when memory runs out: the atom then stays the caller's.
bool entry_append(jsonreader_stack_entry* entry, const atom& value) {
    // The old block is given up only after the copy, so the entry is unchanged when memory runs
    // out. Doubling relies on a capacity above 0; jsonreader_push() starts with 8.
    if (entry->count == entry->capacity) {
        auto atoms = (atom*)sysmem_newptr(2 * entry->capacity * sizeof(atom));
        if (!atoms)
            return false;
        memcpy(atoms, entry->atoms, entry->count * sizeof(atom));
        sysmem_freeptr(entry->atoms);
        entry->atoms = atoms;
        entry->capacity *= 2;
    }
    entry->atoms[entry->count++] = value;
    return true;
}

} // namespace

// The entries stay allocated when they are popped, for the next push at the same depth.
struct jsonreader_stack {
    std::vector<jsonreader_stack_entry*> entries;
    // How many entries are in use. `entries` may be longer, with emptied ones behind.
    size_t depth = 0;
    // Counts open braces and brackets but not the entries for keys and values, so it is less than
    // the depth.
    int64_t nesting = 0;

    // Entries that are still in use after a failure own their values, which go first. Those that
    // were popped have a count of 0, so freeing them finds nothing more.
    ~jsonreader_stack() {
        while (depth)
            free_atoms(entries[--depth]);
        for (jsonreader_stack_entry* entry : entries)
            freeobject(entry);
    }

    jsonreader_stack_entry* top() { return depth ? entries[depth - 1] : nullptr; }
};

namespace {

// Of a dictionary's table. 0 for the usual number.
long slots_for(int64_t members) {
    // Asked when the closing brace is read, as the number of members is known only then: 600
    // members get 113 slots, 20,000 get 557.
    return members < 500 ? 0 : members < 10000 ? 113 : members < 50000 ? 557 : 1997;
}

// Opens a level. The entry at this depth is reused if there is one; its count is 0 since the pop
// that released it. The vector may throw when it grows, which jsonreader_parse_len() catches.
long jsonreader_push(jsonreader* reader, int32_t mode) {
    jsonreader_stack& stack = *reader->stack;
    if (stack.depth == stack.entries.size()) {
        auto entry = (jsonreader_stack_entry*)object_alloc(s_entry_class);
        if (!entry)
            return -1;
        entry->reader = reader;
        entry->capacity = 8;
        entry->atoms = (atom*)sysmem_newptr(entry->capacity * sizeof(atom));
        if (!entry->atoms) {
            freeobject(entry);
            return -1;
        }
        stack.entries.push_back(entry);
    }
    jsonreader_stack_entry* entry = stack.entries[stack.depth];
    entry->mode = mode;
    if (mode == mode_dictionary) {
        _dictionary* d = dictionary_new();
        if (!d)
            return -1;
        dictionary_readonly(d, 1);
        // From here the entry owns the dictionary, so a later failure frees it with the stack.
        entry_append(entry, object_value(d));
    } else if (mode == mode_dictvalue) {
        // The key is atom 0; the value will be appended as atom 1.
        entry_append(entry, {ATYPE_SYM, {.as_sym = reader->key}});
    }
    // Raised last, so that a push that failed leaves the level unused.
    ++stack.depth;
    return 0;
}

// Closes the top level and gives its result to the one below. The mode must match, which is how
// wrong brackets are found: in ["a"} the brace asks for mode_dictvalue, but mode_array is on top.
long jsonreader_pop(jsonreader* reader, int32_t mode) {
    jsonreader_stack& stack = *reader->stack;
    jsonreader_stack_entry* entry = stack.top();
    if (!entry || entry->mode != mode)
        return -1;
    // Null for the bottom entry, which has nowhere to pass its value.
    jsonreader_stack_entry* below = stack.depth > 1 ? stack.entries[stack.depth - 2] : nullptr;
    switch (mode) {
    case mode_dictionary:
        if (entry->count != 1)
            post("jsonreader_pop: MODE_DICTIONARY: argc not 1!");
        else if (auto* const d = (_dictionary*)entry->atoms->value.as_obj)
            dictionary_setslotcount(d, slots_for(dictionary_getentrycount(d)));
        // The count falls after the atom has moved, so that after a failure one owner is left to
        // free the dictionary.
        while (entry->count) {
            if (!below || !entry_append(below, entry->atoms[entry->count - 1]))
                return -1;
            --entry->count;
        }
        break;
    case mode_key:
        // Kept in the reader beyond the pop: the push of mode_dictvalue takes it from there, and
        // so does an error message.
        reader->key = entry->count ? entry->atoms[0].value.as_sym : nullptr;
        break;
    case mode_dictvalue: {
        // Below a key and its value must lie their dictionary, as its entry's first atom.
        if (!below || !below->count || below->atoms[0].type != ATYPE_OBJ) {
            post("jsonreader_pop: MODE_OBJECT: e1 is not an obj!");
            return -1;
        }
        atom value = {ATYPE_NOTHING, {0}};
        if (entry->count > 1)
            value = entry->atoms[1];
        // If this fails, the value still belongs to the entry and is freed with the stack.
        if (long result = dictionary_appendatom((_dictionary*)below->atoms[0].value.as_obj,
                                                entry->atoms[0].value.as_sym, &value))
            return result;
        break;
    }
    case mode_array: {
        _atomarray* array = atomarray_new(entry->count, entry->atoms);
        if (!array)
            return -1;
        // Without memory for its atoms it is empty.
        if (array->ac != entry->count || !below || !entry_append(below, object_value(array))) {
            freeobject(array); // doesn't own the elements yet
            return -1;
        }
        // Set once the array is sure to stay. Before that the entry owns the elements as well, and
        // freeing the array on failure would free them twice.
        atomarray_flags(array, ATOMARRAY_FLAG_FREECHILDREN);
        break;
    }
    }
    // Doesn't free the atoms, as their objects belong to the container now.
    entry->count = 0;
    --stack.depth;
    return 0;
}

long open_container(jsonreader* reader, int32_t mode) {
    // 2000 levels may be open; the next one fails. act() leaves the state alone on failure, so
    // too_deep remains for the message.
    if (reader->stack->nesting == json_max_nesting) {
        reader->state = too_deep;
        return -1;
    }
    ++reader->stack->nesting;
    return jsonreader_push(reader, mode);
}

long close_container(jsonreader* reader, int32_t mode) {
    --reader->stack->nesting;
    return jsonreader_pop(reader, mode);
}

// Room for `count` more bytes and a few that an escape or the terminating zero may need.
bool reserve_token(jsonreader* reader, int64_t count) {
    // The 8 spare bytes let append_utf8() write up to 4 and the callers add a zero without asking
    // again. The buffer may move here, so pointers into it don't survive a call.
    if (reader->token_length + count + 8 <= reader->token_capacity)
        return true;
    int64_t capacity = reader->token_capacity;
    while (reader->token_length + count + 8 > capacity)
        capacity *= 2;
    auto token = (char*)sysmem_newptr(capacity);
    if (!token)
        return false;
    memcpy(token, reader->token, reader->token_length);
    sysmem_freeptr(reader->token);
    reader->token = token;
    reader->token_capacity = capacity;
    return true;
}

// The state in which the number ended tells its kind: 12 ends in number_integer and becomes an
// integer, 1e3 ends in number_exponent and becomes the float 1000.
long append_number(jsonreader* reader, int state) {
    const char* from = reader->token;
    const char* to = from + reader->token_length;
    atom value;
    value.type = ATYPE_LONG;
    const bool whole = state == number_zero || state == number_integer;
    // One that is too large for an integer stays nearly what it is as a float.
    if (!whole ||
        std::from_chars(from, to, value.value.as_long).ec == std::errc::result_out_of_range) {
        value.type = ATYPE_FLOAT;
        // Stays 0 when there is no number to read, as with a lone minus. scan() then stops at the
        // character behind it.
        value.value.as_float = 0;
        if (std::from_chars(from, to, value.value.as_float).ec == std::errc::result_out_of_range) {
            // strtod_l() needs the zero, which from_chars() doesn't; reserve_token() has kept room
            // for it.
            reader->token[reader->token_length] = 0;
            value.value.as_float = strtod_l(from, nullptr, number_locale()); // 0 or infinite
        }
    }
    return entry_append(reader->stack->top(), value) ? 0 : -1;
}

bool is_1_to_9(char c) {
    return c >= '1' && c <= '9';
}

// The atom of a finished string. Some short texts stand for the special atoms of messages, unless
// they were written with \u escapes.
long append_string(jsonreader* reader) {
    jsonreader_stack_entry* top = reader->stack->top();
    char* text = reader->token;
    text[reader->token_length] = 0;
    atom value = {ATYPE_NOTHING, {0}};
    if (top->mode == mode_key) {
        // Keys become symbols whatever they contain: ";" or "$1" has no special meaning there.
        value = {ATYPE_SYM, {.as_sym = gensym(text)}};
        if (!value.value.as_sym)
            return -1;
    } else if (!reader->escaped && (text[0] == ';' || text[0] == ',') && !text[1]) {
        value.type = text[0] == ';' ? ATYPE_SEMI : ATYPE_COMMA;
    } else if (!reader->escaped && text[0] == '$' && is_1_to_9(text[1]) && !is_1_to_9(text[2])) {
        // "$1" becomes ATYPE_DOLLAR with 1, "$1-a" ATYPE_DOLLSYM with the symbol "1-a". "$12"
        // doesn't get here, as a second digit from 1 to 9 makes it an ordinary string; "$10" does,
        // and gives the symbol "10".
        if (text[2])
            value = {ATYPE_DOLLSYM, {.as_sym = gensym(text + 1)}};
        else
            value = {ATYPE_DOLLAR, {.as_long = text[1] - '0'}};
    } else {
        _string* string = string_new(text);
        if (!string)
            return -1;
        // A string object that couldn't get its text is treated as a failure, too.
        if (!string->text) {
            freeobject(string);
            return -1;
        }
        value = object_value(string);
    }
    if (entry_append(top, value))
        return 0;
    // The entry hasn't taken the atom, so the new string is still owned here. Symbols aren't
    // freed.
    if (value.type == ATYPE_OBJ)
        object_free(value.value.as_obj);
    return -1;
}

// Runs an action and sets the state that follows it.
long act(jsonreader* reader, int action) {
    // Stays the entry from before the action, even after a push or pop below.
    jsonreader_stack_entry* top = reader->stack->top();
    long result;
    int next;
    switch (action) {
    case act_open_brace:
        // A brace opens two levels, the dictionary and on it the entry for the first key.
        result = open_container(reader, mode_dictionary);
        if (!result)
            result = jsonreader_push(reader, mode_key);
        next = object_start;
        break;
    case act_open_bracket:
        result = open_container(reader, mode_array);
        next = array_start;
        break;
    case act_close_empty:
        // In {} that entry for the key is still on top and empty, and must go before the
        // dictionary can be closed.
        result = jsonreader_pop(reader, mode_key);
        if (!result)
            result = close_container(reader, mode_dictionary);
        next = after_value;
        break;
    case act_close_brace:
        // The last pair goes into the dictionary first, since no comma has stored it.
        result = jsonreader_pop(reader, mode_dictvalue);
        if (!result)
            result = close_container(reader, mode_dictionary);
        next = after_value;
        break;
    case act_close_bracket:
        result = close_container(reader, mode_array);
        next = after_value;
        break;
    case act_colon:
        // The pop leaves the key in reader->key, where the push finds it, so the two can't change
        // places.
        result = jsonreader_pop(reader, mode_key);
        if (!result)
            result = jsonreader_push(reader, mode_dictvalue);
        next = value_expected;
        break;
    case act_comma:
        // The elements are in the entry already, so there is nothing to store. In a dictionary the
        // comma ends a pair.
        if (top->mode == mode_array) {
            result = 0;
            next = value_expected;
        } else {
            result = jsonreader_pop(reader, mode_dictvalue);
            if (!result)
                result = jsonreader_push(reader, mode_key);
            next = key_expected;
        }
        break;
    case act_quote:
        if (top->mode != mode_key && top->mode != mode_dictvalue && top->mode != mode_array)
            return -1;
        result = append_string(reader);
        next = top->mode == mode_key ? after_key : after_value;
        break;
    default:
        return -1;
    }
    // After a failure the old state remains for the message: ["a"} reports that "," or "]" was
    // expected in the array.
    if (!result)
        reader->state = next;
    return result;
}

// Reads exactly four bytes, which the caller must have: 00e9 gives 233. -1 when one of them is no
// digit.
int hex_value(const unsigned char* digits) {
    int value = 0;
    for (int i = 0; i < 4; ++i) {
        const int c = digits[i];
        const int d = c >= '0' && c <= '9'   ? c - '0'
                      : c >= 'a' && c <= 'f' ? c - 'a' + 10
                      : c >= 'A' && c <= 'F' ? c - 'A' + 10
                                             : -1;
        if (d < 0)
            return -1;
        value = 16 * value + d;
    }
    return value;
}

// Writes up to 4 bytes without a check, so room must have been reserved. 0xE9 becomes C3 A9: 0xC0
// with the upper bits 3, then 0x80 with the lower six, 0x29.
void append_utf8(jsonreader* reader, int code) {
    char* to = reader->token + reader->token_length;
    if (code < 0x80) {
        *to++ = (char)code;
    } else if (code < 0x800) {
        *to++ = (char)(0xC0 | code >> 6);
        *to++ = (char)(0x80 | (code & 0x3F));
    } else {
        if (code < 0x10000) {
            *to++ = (char)(0xE0 | code >> 12);
        } else {
            *to++ = (char)(0xF0 | code >> 18);
            *to++ = (char)(0x80 | (code >> 12 & 0x3F));
        }
        *to++ = (char)(0x80 | (code >> 6 & 0x3F));
        *to++ = (char)(0x80 | (code & 0x3F));
    }
    reader->token_length = to - reader->token;
}

// The \u escape whose last digit stands at `at`. The first half of a surrogate pair waits in `high`
// for the second, which must follow at once.
void append_escape(jsonreader* reader, const unsigned char* text, int64_t at, int* high) {
    const int code = hex_value(text + at - 3);
    const bool low = code >= 0xDC00 && code < 0xE000;
    if (low && *high) {
        append_utf8(reader, 0x10000 + ((*high - 0xD800) << 10) + (code - 0xDC00));
        *high = 0;
        return;
    }
    // The last digit of a second escape would stand at at + 6, so that place must lie within the
    // text.
    if (code >= 0xD800 && code < 0xDC00 && at + 6 < reader->size && text[at + 1] == '\\' &&
        text[at + 2] == 'u') {
        // Only a look ahead: scan() still goes through the second escape and calls again at its
        // end. Half a pair that has no partner becomes U+FFFD below.
        const int second = hex_value(text + at + 3);
        if (second >= 0xDC00 && second < 0xE000) {
            *high = code;
            return;
        }
    }
    // Control bytes between the digits leave no number.
    append_utf8(reader, code < 0 || (code >= 0xD800 && code < 0xE000) ? 0xFFFD : code);
}

char unescaped(char c) {
    switch (c) {
    case 'b':
        return '\b';
    case 'f':
        return '\f';
    case 'n':
        return '\n';
    case 'r':
        return '\r';
    case 't':
        return '\t';
    }
    // Quote, backslash and slash stand for themselves. The table lets no other character get here.
    return c;
}

// Examines the whole text. Leaves the place where it stopped in the reader.
long scan(jsonreader* reader) {
    // Unsigned, so that bytes above 127 aren't negative in the comparisons and as indices.
    const auto text = (const unsigned char*)reader->text;
    const int64_t size = reader->size;
    int64_t at = std::string_view(reader->text, size).starts_with("\xEF\xBB\xBF") ? 3 : 0;
    int64_t line_start = at; // behind the mark that some editors put before UTF-8
    int high_surrogate = 0;
    long result = 0;
    for (; at < size; ++at) {
        const int c = text[at];
        int type;
        if (c < 128) {
            // A zero byte ends the text, even before `size`.
            if (!c)
                break;
            type = ascii_class[c];
            if (type == ignored)
                continue;
            if (c == '\n') {
                // A carriage return with a line feed is one line: the first has counted it, and
                // the second just moves the beginning of the line.
                if (at == 0 || text[at - 1] != '\r')
                    ++reader->line;
                line_start = at + 1;
            } else if (c == '\r') {
                ++reader->line;
                line_start = at + 1;
            }
        } else {
            // Texts in other encodings, as names of old files, are kept as they are.
            const bool blank =
                c == 0xA0 && reader->state != in_string && !continues_character(text, at);
            type = blank ? white : etc;
        }

        const int state = reader->state;
        const int next = state_transition_table[state][type];
        if (next == in_string || is_number(next)) {
            // Coming from none of these states, a new token begins. An opening quote ends up here
            // as well, but isn't stored, as the last condition below asks for a state that was
            // in_string before.
            if (state != in_string && state != escape && state != hex_4 && !is_number(state)) {
                reader->token_length = 0;
                reader->escaped = 0;
                high_surrogate = 0;
            }
            if (!reserve_token(reader, 1)) {
                result = -1;
                break;
            }
            if (state == hex_4) {
                append_escape(reader, text, at, &high_surrogate);
                reader->escaped = 1;
            } else if (state == escape) {
                reader->token[reader->token_length++] = unescaped((char)c);
            } else if (next != in_string || state == in_string) {
                reader->token[reader->token_length++] = (char)c;
            }
            reader->state = next;
            // Copies a run at once. In "abc" the opening quote brings in the three letters, and
            // `at` moves to the "c", so that the loop goes on with the closing quote. number_zero
            // and number_minus are left out because a digit there isn't simply repeated.
            if (next == in_string || next == number_integer || next == number_fraction ||
                next == number_exponent) { // what follows mostly changes no state
                const auto& same = next == in_string ? plain_in_string : digits;
                int64_t end = at + 1;
                while (end < size && same[text[end]])
                    ++end;
                const int64_t count = end - at - 1;
                if (!reserve_token(reader, count)) {
                    result = -1;
                    break;
                }
                memcpy(reader->token + reader->token_length, text + at + 1, count);
                reader->token_length += count;
                at += count;
            }
            continue;
        }
        if (next == state) { // only blanks do that here
            // Stops at line breaks, which must pass through the loop to be counted.
            while (at + 1 < size && (text[at + 1] == ' ' || text[at + 1] == '\t'))
                ++at;
            continue;
        }

        if (is_number(state)) {
            // The character behind a number ends it and has a meaning of its own: in [12, the
            // comma first stores 12 and then goes on to its action. The state may thus hold an
            // action when act() fails, and jsonreader_statestring() has texts for those.
            result = append_number(reader, state);
            reader->state = next;
            if (result)
                break;
        } else if (next == after_value &&
                   (state == after_tru || state == after_fals || state == after_nul)) {
            // true becomes the integer 1, false 0 and null an atom of ATYPE_NOTHING.
            atom value = {ATYPE_NOTHING, {0}};
            if (state != after_nul)
                value = {ATYPE_LONG, {.as_long = state == after_tru}};
            if (!entry_append(reader->stack->top(), value)) {
                result = -1;
                break;
            }
        }
        if (next >= 0)
            reader->state = next;
        else if ((result = next == syntax_error ? -1 : act(reader, next)))
            break;
    }
    reader->position = at;
    // Counted in bytes. When the text has run out, `at` is one too far and the last byte is taken
    // instead.
    reader->column = std::min(at, size - 1) - line_start + 2;
    return result;
}

// What the parser was at when it stopped, with the key in it. Returns the length.
int jsonreader_statestring(const jsonreader* reader, const char* key, char* text, size_t size) {
    // The entry that was on top at the end. It tells apart cases that share a state, as
    // after_value in an array from after_value in a dictionary.
    const int mode = (int)reader->final_mode;
    const bool in_value = mode == mode_dictvalue, in_array = mode == mode_array;
    const int state = reader->state;
    const char* fixed = nullptr;
    switch (state) {
    case start:
        fixed = "parsing object, possible missing initial '{' character";
        break;
    case object_start:
        fixed = "parsing object";
        break;
    case array_start:
        fixed = "parsing array";
        break;
    case in_string:
    case escape:
        fixed = mode == mode_key ? "parsing key, possible missing quote"
                                 : "parsing string, possible missing quote";
        break;
    case after_value:
        if (in_value)
            return snprintf(text, size, "',' or '}' character expected after value for key '%s'",
                            key);
        fixed = in_array ? "',' or ']' character expected in array"
                         : "',' or ']' or '}' character expected";
        break;
    case after_key:
        fixed = in_value || mode == mode_key ? "':' character expected after key"
                                             : "':' character expected";
        break;
    case value_expected:
        if (in_value)
            return snprintf(text, size, "value expected for key '%s'", key);
        fixed = in_array ? "value expected in array, possible extra comma or missing ']'"
                         : "value expected, possible extra comma";
        break;
    case key_expected:
        fixed = "key expected, possible extra comma or missing '}'";
        break;
    case syntax_error:
        if (in_value)
            return snprintf(text, size, "syntax error in value for key '%s'", key);
        // The mode is -1 when no entry was left, hence the test before it is used as an index.
        return snprintf(text, size, "syntax error in %s",
                        s_json_err_sring[mode >= 0 && mode <= mode_array ? mode : 0]);
    case act_colon:
        fixed = "':' character unexpected";
        break;
    case act_comma:
        fixed = "',' character unexpected";
        break;
    case act_quote:
        fixed = "'\"' character unexpected";
        break;
    case act_close_bracket:
        fixed = "']' character unexpected";
        break;
    case act_open_bracket:
        fixed = "'[' character unexpected";
        break;
    case act_close_brace:
        fixed = "'}' character unexpected";
        break;
    case act_open_brace:
        fixed = "'{' character unexpected";
        break;
    case act_close_empty:
        fixed = "'}' character unexpected (empty)";
        break;
    case too_deep:
        fixed = "nested too deep";
        break;
    default:
        // States without names are told by their range. The order matters: after_value lies just
        // below the letters of true.
        if (state >= hex_1 && state <= hex_4)
            fixed = "parsing unicode escape";
        else if (state > after_value && state <= after_fals)
            fixed = "parsing boolean";
        else if (state > after_fals && state <= after_nul)
            fixed = "parsing null";
        else if (is_number(state))
            fixed = "parsing number";
        else
            return snprintf(text, size, "state=%d", state);
    }
    return snprintf(text, size, "%s", fixed);
}

bool is_continuation(char c) {
    return (c & 0xC0) == 0x80;
}

} // namespace

void jsonreader_initclass() {
    // The static variable makes this run once, however often it is called.
    static const bool made = [] {
        s_reader_class = class_new("jsonreader", (method)jsonreader_new, (method)jsonreader_free,
                                   sizeof(jsonreader), nullptr, 0);
        class_addmethod(s_reader_class, (method)jsonreader_parse, "parse", ATYPE_CANT, 0);
        class_addmethod(s_reader_class, (method)jsonreader_parse_len, "parse_len", ATYPE_CANT, 0);
        class_addmethod(s_reader_class, (method)jsonreader_errorstring, "errorstring", ATYPE_CANT,
                        0);
        class_register(common_sym(nobox), s_reader_class);

        s_entry_class = class_new("jsonreader_stack_entry", nullptr, (method)entry_free,
                                  sizeof(jsonreader_stack_entry), nullptr, 0);
        s_entry_class->tiny = 1;
        class_register(common_sym(nobox), s_entry_class);
        return true;
    }();
    (void)made;
}

jsonreader* jsonreader_new() {
    // Readers can thus be made before the start-up has called it.
    jsonreader_initclass();
    return (jsonreader*)object_alloc(s_reader_class);
}

void jsonreader_free(jsonreader* reader) {
    delete reader->stack;
    reader->stack = nullptr;
}

long jsonreader_parse(jsonreader* reader, const char* text, atom* result) {
    if (!reader || !text || !result)
        return -1;
    return jsonreader_parse_len(reader, text, (long)strlen(text), result);
}

long jsonreader_parse_len(jsonreader* reader, const char* text, long length, atom* result) {
    if (!reader || !text || !result || length < 0)
        return -1;
    reader->text = text;
    // Callers may count the terminating zero in the length; one such zero is dropped.
    reader->size = length && !text[length - 1] ? length - 1 : length;
    reader->position = 0;
    reader->state = start;
    reader->key = nullptr;
    reader->result = -1;
    reader->line = 1;
    reader->column = 1;
    reader->final_mode = 0;
    reader->escaped = 0;
    reader->token_length = 0;
    reader->token_capacity = first_token_capacity;
    reader->token = (char*)sysmem_newptr(first_token_capacity);
    reader->stack = new (std::nothrow) jsonreader_stack;

    long outcome = -1;
    // Growing the vector of entries may throw. The failure must be turned into a result, and what
    // was allocated is freed below either way.
    try {
        if (reader->token && reader->stack && !jsonreader_push(reader, mode_done))
            outcome = scan(reader);
        if (!outcome && reader->state == after_value) {
            jsonreader_stack_entry* top = reader->stack->top();
            if (top->mode == mode_done) {
                if (top->count == 1) {
                    *result = top->atoms[0];
                    // The value is the caller's now; with the count left at 1 it would be freed
                    // with the stack.
                    top->count = 0;
                } else {
                    post("jsonreader_parse: done but e->s_argc != 1");
                    free_atoms(top);
                }
            }
            // after_value alone doesn't mean that the text is complete: after {"a": "b" the entry
            // on top is mode_dictvalue, so this pop fails.
            outcome = jsonreader_pop(reader, mode_done);
        }
    } catch (const std::bad_alloc&) {
        outcome = -1;
    }
    // The stack goes away below, so the mode that the message needs is noted first.
    jsonreader_stack_entry* top = reader->stack ? reader->stack->top() : nullptr;
    reader->final_mode = top ? top->mode : -1;
    reader->result = outcome;
    delete reader->stack;
    reader->stack = nullptr;
    sysmem_freeptr(reader->token);
    reader->token = nullptr;
    return outcome;
}

// `message` must have room for 256 bytes, as that many are copied whatever the length. `text` must
// be the one that was parsed, since the position is looked up in it.
long jsonreader_errorstring(jsonreader* reader, const char* text, char* message) {
    if (!reader->result && (reader->state == after_value || !reader->text)) {
        strcpy(message, "error: none");
        return 0;
    }
    // The text before the place where the parser stopped, with runs of blanks as one.
    char excerpt[72];
    int length = 0;
    // 64 bytes before the place, the one there and up to 3 more that complete its character make
    // 68, which fits the excerpt with its zero.
    int64_t from = std::max<int64_t>(0, reader->position - 64);
    int64_t to = std::min(reader->position + 1, reader->size);
    // Moves on to the beginning of a character, so that the excerpt doesn't start with part of
    // one.
    while (from < to && from > 0 && is_continuation(text[from]))
        ++from;
    while (to < reader->size && to > from && is_continuation(text[to]) && to - reader->position < 4)
        ++to;
    for (; from < to; ++from) {
        // A zero byte counts as a blank, too, since strchr() also finds the end of its string.
        const bool blank = strchr(" \t\n\r", text[from]) != nullptr;
        if (!blank)
            excerpt[length++] = text[from];
        else if (!length || excerpt[length - 1] != ' ')
            excerpt[length++] = ' ';
    }
    excerpt[length] = 0;

    // A key that is too long for the message is shortened.
    constexpr size_t room = 256;
    char description[2 * room];
    char key[room];
    snprintf(key, sizeof(key), "%s", reader->key ? reader->key->name : "<unknown>");
    for (;;) {
        jsonreader_statestring(reader, key, description, sizeof(description));
        char whole[4 * room];
        // The number returned is what the message would need, even where the buffer is too small.
        const int needed = snprintf(whole, sizeof(whole), "%s: line=%ld, char=%ld, text='...%s'",
                                    description, (long)reader->line, (long)reader->column, excerpt);
        const size_t key_length = strlen(key);
        if (needed < (int)room || !key_length) {
            whole[room - 1] = 0;
            memcpy(message, whole, room);
            return 0;
        }
        // With 300 bytes needed, 45 are taken off the key, which leaves 255 and the zero. At least
        // one goes each time, so the loop ends, with an empty key at the latest.
        size_t cut = key_length - std::min(key_length, size_t(needed) + 1 - room);
        // Goes back to where a character begins, so that none is cut in two.
        while (cut && is_continuation(key[cut]))
            --cut;
        key[cut] = 0;
    }
}

// `text` must begin with the opening bracket. Returns the place behind the matching one, or null
// when there is none. Brackets of another kind aren't checked, and those in strings don't count:
// {"a": "}"} ends at the last brace.
const char* json_skipsection(const char* text, char open, char close) {
    if (!text || !*text || *text != open)
        return nullptr;
    int64_t depth = 1;
    bool quoted = false;
    for (++text; *text; ++text) {
        if (*text == '"') {
            quoted = !quoted;
        } else if (quoted) {
            // Steps over an escaped character, so that \" doesn't end the string. A backslash at
            // the very end is left to the loop, which then finds the zero.
            if (*text == '\\' && text[1])
                ++text;
        } else if (*text == open) {
            ++depth;
        } else if (*text == close && --depth == 0) {
            return text + 1;
        }
    }
    return nullptr;
}

const char* json_skipobject(const char* text) {
    return json_skipsection(text, '{', '}');
}

namespace {

constexpr size_t piece_size = 16384; // or a little more

// Walks through a text as scan() does, and builds nothing.
class ListTaker {
public:
    // `place` is what `open` must be for a list to count: in the object of the text itself {[, in
    // one under the outer key {{[. Without an outer key the walk is in the right object from the
    // beginning.
    ListTaker(std::string_view whole, std::string_view outerkey,
              std::initializer_list<std::string_view> wanted, std::vector<jsonlist>& found)
        : text(whole), outer(outerkey), keys(wanted), lists(found),
          place(outerkey.empty() ? "{[" : "{{["), in_outer(outerkey.empty()) {}

    std::string take() {
        const auto* const from = (const unsigned char*)text.data();
        const auto* const end = from + text.size();
        int now = start;
        for (const unsigned char* c = from; c < end; ++c) {
            // Whether such a byte is a blank is left to scan(); here it means giving up.
            if (*c >= 128 && now != in_string)
                return {};
            const int type = *c < 128 ? ascii_class[*c] : (int)etc;
            // scan() passes over control bytes, but the pieces would be cut from a text that still
            // has them, so they count as an error.
            const int next =
                type == ignored ? (int)syntax_error : state_transition_table[now][type];
            if (next < 0) {
                at = (size_t)(c - from);
                if ((now = act(next)) < 0)
                    return {};
                continue;
            }
            // An opening quote, not one that was escaped. The state before it tells whether a key
            // begins, which the closing quote can't tell any more.
            if (next == in_string && type == quote && now != escape) {
                in_key = now == object_start || now == key_expected;
                token = (size_t)(c - from) + 1;
            }
            now = next;
            if (now == in_string)
                c = skip(c, end, plain_in_string);
            else if (type <= white)
                c = skip(c, end, blanks);
            else if (now == number_integer || now == number_fraction || now == number_exponent)
                c = skip(c, end, digits);
        }
        // Complete only when the brackets are closed and a value was there.
        if (!open.empty() || now != after_value)
            return {};
        rest += text.substr(copied);
        return std::move(rest);
    }

private:
    // The last one of a row of bytes that change no state.
    static const unsigned char* skip(const unsigned char* c, const unsigned char* end,
                                     const std::array<bool, 256>& same) {
        while (c + 1 < end && same[c[1]])
            ++c;
        return c;
    }

    bool is_inside(char bracket) const { return !open.empty() && open.back() == bracket; }

    // Returns the state that follows.
    int act(int action) {
        switch (action) {
        case act_open_brace:
            // Decided anew for each object or element at the second level. In an array `key` would
            // be an older one, so the bracket is tested as well.
            if (open.size() == 1 && !outer.empty())
                in_outer = is_inside('{') && key == outer;
            return enter('{') ? object_start : syntax_error;
        case act_open_bracket:
            // The bracket is in `open` already when it is compared with `place`. A key that comes
            // twice makes the walk give up.
            if (!enter('[') || (open == place && in_outer && is_wanted() && !begin_list()))
                return syntax_error;
            return array_start;
        case act_close_empty:
        case act_close_brace:
            return leave('{');
        case act_close_bracket:
            // The depth tells the end of the list itself from that of an array within one of its
            // elements.
            if (in_list && open.size() == place.size())
                end_list();
            return leave('[');
        case act_colon:
            return value_expected;
        case act_comma:
            // Cuts at commas between elements, and only after enough bytes, so a piece consists of
            // whole elements.
            if (in_list && open.size() == place.size() && at - piece >= piece_size)
                end_piece();
            return open.empty() ? syntax_error : is_inside('[') ? value_expected : key_expected;
        case act_quote:
            if (!in_key)
                return !is_id() || add_id() ? after_value : syntax_error;
            // Kept as written, so a key with escapes doesn't match a wanted one and its list stays
            // in the text.
            key = text.substr(token, at - token);
            in_key = false;
            return after_key;
        }
        return syntax_error;
    }

    bool enter(char bracket) {
        open += bracket;
        // The same limit as in open_container(): 2000 are allowed.
        return open.size() <= (size_t)json_max_nesting;
    }
    int leave(char bracket) {
        if (!is_inside(bracket))
            return syntax_error;
        open.pop_back();
        return after_value;
    }

    bool is_wanted() const { return std::find(keys.begin(), keys.end(), key) != keys.end(); }

    bool is_id() const {
        // In {"box": {"id": "a"}} two braces lie between the list and the id. The name of the
        // outer one isn't looked at.
        return in_list && open.size() == place.size() + 2 && is_inside('{') && key == "id";
    }
    // Not as it is written, when there are escapes in it.
    bool add_id() {
        lists.back().ids.push_back(text.substr(token, at - token));
        return lists.back().ids.back().find('\\') == std::string_view::npos;
    }

    // False when there is one already: of two, the last one counts.
    bool begin_list() {
        for (const jsonlist& list : lists)
            if (list.key == key)
                return false;
        in_list = true;
        // The key, ids and pieces are views into the caller's text, which must live as long as the
        // lists are used.
        lists.push_back({key, {}});
        piece = at + 1;
        // Copies up to the opening bracket and includes it; end_list() goes on from the closing
        // one. With the key a, {"a": [1,2], "b": 3} leaves {"a": [], "b": 3} and the piece 1,2.
        rest += text.substr(copied, piece - copied);
        return true;
    }
    void end_piece() {
        lists.back().pieces.push_back(text.substr(piece, at - piece));
        // Leaves out the comma that separates two pieces.
        piece = at + 1;
    }
    void end_list() {
        // What is left since the last cut; for an empty list that is one empty piece.
        end_piece();
        copied = at;
        in_list = false;
    }

    const std::string_view text, outer;
    // Refers to the caller's array, so a ListTaker mustn't outlive the call that made it.
    const std::initializer_list<std::string_view> keys;
    std::vector<jsonlist>& lists;
    std::string rest;
    std::string open; // the brackets around this place
    std::string_view key;
    // All are offsets into `text`: the current action, how far `rest` goes, and where the last
    // string and the current piece begin.
    size_t at = 0, copied = 0, token = 0, piece = 0;
    const std::string_view place; // the brackets around the elements of a list
    bool in_outer, in_key = false, in_list = false;
};

} // namespace

std::string json_takelists(std::string_view text, std::string_view outer,
                           std::initializer_list<std::string_view> keys,
                           std::vector<jsonlist>& lists) {
    // Ends at the first zero byte, as scan() does; without one the whole text is taken.
    return ListTaker(text.substr(0, text.find('\0')), outer, keys, lists).take();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// Turns the text of a formula into a list of nodes in prefix order.
#include "kernel/numbers.h"
#include "objects/expression.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>

// Compiles a formula in three passes, each working on the result of the one before. ex_lex cuts
// the text into tokens through getoken, which moves the shared s_text forward; ex_match then
// settles names and links openers to their closers, inside the same array; the parser splits
// ranges of tokens at their loosest operator and appends nodes in prefix order. ex_new runs the
// passes in this order, keeps the nodes in x->nodes and frees the tokens. The text "1 + 2 * 3"
// becomes + 1 * 2 3.
const char* const g_expr_fixsyms[EXPR_INPUTS] = {"in1", "in2", "in3", "in4", "in5",
                                                 "in6", "in7", "in8", "in9"};
const char* const g_expr_floatsyms[EXPR_INPUTS] = {"ft1", "ft2", "ft3", "ft4", "ft5",
                                                   "ft6", "ft7", "ft8", "ft9"};
const char* const g_expr_symsyms[EXPR_INPUTS] = {"sm1", "sm2", "sm3", "sm4", "sm5",
                                                 "sm6", "sm7", "sm8", "sm9"};

// The rest of the text that is being read. One text is compiled at a time.
static const char* s_text;

// Joins the pieces in a string of free length and cuts once at the end, so no branch has to watch
// `size`. The blank behind a piece keeps neighbours apart: 1 and 2 give "1 2 ", not "12".
void argstostr(long argc, const atom* argv, char* text, long size) {
    if (size <= 0)
        return post("argstostr: bad size");
    std::string all;
    // %f writes the largest double with 309 digits before the point; sign, point, six decimals,
    // blank and terminator bring that to 319 bytes.
    char number[400];
    NumberLocale numbers;
    for (long i = 0; i < argc; ++i) {
        const atom& a = argv[i];
        switch (a.type) {
        case ATYPE_LONG:
        case ATYPE_DEFLONG:
            snprintf(number, sizeof number, "%ld ", a.value.as_long);
            all += number;
            break;
        case ATYPE_FLOAT:
        case ATYPE_DEFFLOAT:
            snprintf(number, sizeof number, "%f ", a.value.as_float);
            all += number;
            break;
        case ATYPE_SYM:
            all.append(a.value.as_sym->name) += ' ';
            break;
        case ATYPE_SEMI:
            all += "; ";
            break;
        case ATYPE_COMMA:
            all += ", ";
            break;
        case ATYPE_DOLLAR:
            all += "$ ";
            break;
        case ATYPE_NOTHING:
        case ATYPE_DEFSYM:
            break;
        default:
            post("argstostr: wrong type %ld", (long)a.type);
        }
    }
    // The terminator needs a byte too: with a size of 10, nine characters fit and a text of ten is
    // cut to nine.
    if ((long)all.size() >= size) {
        error("expr: args truncated");
        all.resize(size - 1);
    }
    memcpy(text, all.c_str(), all.size() + 1);
}

long ex_getsym(const char* text, ex_ex* token) {
    token->value.as_sym = gensym(text);
    return !token->value.as_sym;
}

const char* ex_symname(symbol* name) {
    return name->name;
}

// Reading tokens. They end the compilation with false, after posting why.

static bool is_digit(char c) {
    return c >= '0' && c <= '9';
}

static bool is_name_character(char c) {
    // Setting bit 32 turns an ASCII capital into its small letter ('A', 65, becomes 97), so one
    // range covers both. Digits count as well, so getoken has to look for numbers first.
    return is_digit(c) || ((c | 32) >= 'a' && (c | 32) <= 'z') || c == '_' || c == '#';
}

static int digit_value(char c) {
    return c <= '9' ? c - '0' : (c | 32) - 'a' + 10;
}

// Leaves s_text on the first character behind the number. Digits are summed up on the way; once a
// point was seen, the sum is dropped and strtod_l reads the same characters again. "0x1F" gives
// the integer 31, "12.5" a float.
static bool atoif(ex_ex* token) {
    const char* const start = s_text;
    const bool hexadecimal = s_text[0] == '0' && (s_text[1] | 32) == 'x';
    if (hexadecimal)
        s_text += 2;
    bool point = false;
    // Unsigned, so that a long number wraps around instead of overflowing a signed type, which C++
    // leaves undefined. Sixteen hexadecimal F digits become -1 after the cast.
    uint64_t value = 0;
    for (;; ++s_text) {
        const char c = *s_text;
        const bool letter = (c | 32) >= 'a' && (c | 32) <= 'f';
        if (is_digit(c) || (letter && hexadecimal)) {
            value = value * (hexadecimal ? 16 : 10) + digit_value(c);
        } else if (letter || (c == '.' && (hexadecimal || point))) {
            // Reached by a letter from a to f in a decimal number, by a second point and by a
            // point in a hexadecimal number. "12e3" fails at the e, so there are no exponents.
            // Other letters just end the number.
            error("expr: syntax error %s", start);
            return false;
        } else if (c == '.') {
            point = true;
        } else {
            break;
        }
    }
    if (point) {
        token->kind = EX_FLOAT;
        token->value.as_float =
            strtod_l(std::string(start, s_text).c_str(), nullptr, number_locale());
    } else {
        token->kind = EX_INT;
        token->value.as_long = (int64_t)value;
    }
    return true;
}

// Reads a kind and a number counted from 1, such as "$f2". The token gets the index counted from
// 0, here 1, and the kind is noted in x->inputs[1] as well, where it stays even if the rest of the
// text fails to compile.
static bool read_input(expr* x, ex_ex* token) {
    const char* const start = s_text;
    int64_t kind;
    switch (start[1] | 32) {
    case 'i':
        kind = EX_INT_INPUT;
        break;
    case 'f':
        kind = EX_FLOAT_INPUT;
        break;
    case 's':
        kind = EX_TABLE_INPUT;
        break;
    default:
        // '^' with bit 32 set is '~', so this character is compared as it stands; otherwise "$^1"
        // would pass for a signal input.
        kind = start[1] == '~' ? EX_SIGNAL_INPUT : EX_END;
    }
    if (!kind) {
        object_error(x, "syntax error %s", start);
        return false;
    }
    s_text += 2;
    const char* const number = s_text;
    if (!atoif(token)) {
        object_error(x, "syntax error %s", start);
        return false;
    }
    if (token->kind == EX_FLOAT) {
        object_error(x, "syntax error %s", number);
        return false;
    }
    // "$i" without digits makes atoif give 0, so it is refused here, like "$i0", before the index
    // is used.
    if (token->value.as_long < 1 || token->value.as_long > EXPR_INPUTS) {
        object_error(x, "inlet out of range: %s", number);
        return false;
    }
    // The decrement changes the token itself, so the node will carry the index from 0. Kind 0
    // marks an input not used so far; using "$i1" twice is fine, "$i1 + $f1" is not.
    ex_ex& input = x->inputs[--token->value.as_long];
    if (input.kind && input.kind != kind) {
        object_error(x, "inlets can only have one type: %s", number);
        return false;
    }
    input.kind = token->kind = kind;
    return true;
}

static bool getoken(expr* x, ex_ex* token);

// Reads the content as an ordinary token and changes its kind afterwards. In x->inputs a quoted
// "$s1" stays marked as EX_TABLE_INPUT, so one formula can use both $s1[0] and "$s1".
static bool read_quoted(expr* x, ex_ex* token) {
    const char* const start = s_text++;
    if (!*s_text || *s_text == '"') {
        object_error(x, "empty symbol: %s", start);
        return false;
    }
    if (!getoken(x, token))
        return false;
    if (token->kind == EX_TABLE_INPUT) {
        token->kind = EX_SYMBOL_INPUT;
    } else if (token->kind == EX_NAME) {
        token->kind = EX_SYMBOL;
    } else {
        object_error(x, "bad symbol name: %s", start);
        return false;
    }
    // Exactly one token may stand between the quotes. With "my table" the token ends after my, a
    // blank follows instead of the quote, and the compilation stops.
    if (*s_text != '"') {
        object_error(x, "missing '\"'");
        return false;
    }
    ++s_text;
    return true;
}

static bool read_name(expr* x, ex_ex* token) {
    const char* const start = s_text;
    while (is_name_character(*s_text))
        ++s_text;
    token->kind = EX_NAME;
    if (!ex_getsym(std::string(start, s_text).c_str(), token))
        return true;
    object_error(x, "getoken: problems with ex_getsym");
    return false;
}

// The operator at the start of a text and its length, or 0.
static int64_t read_operator(const char* text, long* length) {
    // Longer ones first.
    static const struct {
        const char* text;
        int64_t code;
    } operators[] = {
        {"!=", OP_NOTEQUAL},
        {"&&", OP_AND},
        {"||", OP_OR},
        {"<=", OP_LESSEQUAL},
        {"<<", OP_SHIFTLEFT},
        {"==", OP_EQUAL},
        {">=", OP_GREATEREQUAL},
        {">>", OP_SHIFTRIGHT},
        {"!", OP_NOT},
        {"%", OP_MODULO},
        {"&", OP_BITAND},
        {"(", OP_OPENPARENTHESIS},
        {")", OP_CLOSEPARENTHESIS},
        {"*", OP_TIMES},
        {"+", OP_PLUS},
        {",", OP_COMMA},
        {"-", OP_MINUS},
        {"/", OP_DIVIDE},
        {"<", OP_LESS},
        {">", OP_GREATER},
        {"[", OP_OPENBRACKET},
        {"]", OP_CLOSEBRACKET},
        {"^", OP_BITXOR},
        {"|", OP_BITOR},
        {"~", OP_COMPLEMENT},
    };
    // The first entry that fits wins. If "<" stood before "<=", the text "<= 2" would give OP_LESS
    // and leave a "=" that getoken refuses. A new entry has to keep to this order.
    for (const auto& o : operators) {
        *length = (long)strlen(o.text);
        if (!strncmp(text, o.text, *length))
            return o.code;
    }
    return 0;
}

// Reads one token and moves s_text behind it. At the terminator the cleared token is the end
// token, since EX_END is 0, and s_text stays where it is.
static bool getoken(expr* x, ex_ex* token) {
    if (!s_text) {
        object_error(x, "getoken: expression string not set\n");
        return false;
    }
    while (*s_text == ' ' || *s_text == '\t')
        ++s_text;
    const char c = *s_text;
    *token = {};
    if (!c)
        return true;
    if (c == '.' || is_digit(c))
        return atoif(token);
    if (c == '$')
        return read_input(x, token);
    if (c == '"')
        return read_quoted(x, token);
    if (is_name_character(c))
        return read_name(x, token);
    long length;
    if (const int64_t code = read_operator(s_text, &length)) {
        *token = {{.as_long = code}, EX_OPERATOR};
        s_text += length;
        return true;
    }
    // "==" was already taken as an operator, so this "=" stands alone. The ";" that argstostr
    // writes for ATYPE_SEMI ends here too, as read_operator has no entry for it.
    if (c == '=')
        object_error(x, " =");
    else if (c == ';')
        object_error(x, "expr: ';' not implemented\n");
    else
        object_error(x, "syntax error %s", s_text);
    return false;
}

// All tokens, the end token included; null after an error.
static ex_ex* ex_lex(expr* x, long* count) {
    // Tokens of a full array move to a larger block: with 200 tokens there is no room for the end
    // token, so the next round takes a block of 400. No pointer breaks, because tokens are linked
    // only by ex_match, after the list is complete.
    constexpr long step = 200;
    ex_ex* tokens = nullptr;
    long room = 0;
    for (*count = 0;; ++*count) {
        if (*count == room) {
            room += step;
            auto* larger = (ex_ex*)sysmem_newptr(room * sizeof(ex_ex));
            if (!larger) {
                object_error(x, "out of memory");
                break;
            }
            if (tokens)
                memcpy(larger, tokens, *count * sizeof(ex_ex));
            sysmem_freeptr(tokens);
            tokens = larger;
        }
        if (!getoken(x, &tokens[*count]))
            break;
        if (!tokens[*count].kind) {
            ++*count;
            return tokens;
        }
    }
    sysmem_freeptr(tokens);
    return nullptr;
}

// Matching: finds the ends of groups, and what names stand for.

static bool is_operator(const ex_ex* token, int64_t code) {
    // The kind has to be compared as well: `value` is a union, and the plain integer 917531 has
    // the same bits as OP_OPENPARENTHESIS.
    return token->kind == EX_OPERATOR && token->value.as_long == code;
}

// Settles a name by its right neighbour, which exists because the list closes with an end token.
// This relies on ex_match going from left to right: the opener must still be an operator here, not
// yet linked to its closer.
static bool ex_match_name(expr* x, ex_ex* token) {
    if (is_operator(token + 1, OP_OPENBRACKET)) {
        token->kind = EX_TABLE;
        return true;
    }
    const char* name = ex_symname(token->value.as_sym);
    if (!is_operator(token + 1, OP_OPENPARENTHESIS)) {
        object_error(x, "bad string \"%s\"", name);
        return false;
    }
    const ex_function* entry = g_ex_funcs;
    while (entry->name && strcmp(entry->name, name))
        ++entry;
    if (!entry->name) {
        object_error(x, "function %s not found", name);
        return false;
    }
    *token = {{.as_function = entry}, EX_FUNCTION};
    return true;
}

// Returns the token that ends the group, or the list when `closer` is 0; null after an error.
static ex_ex* ex_match(expr* x, ex_ex* token, int64_t closer) {
    // Walks one level of nesting and calls itself for the next. An opener gets a pointer to its
    // closer, which lets the parser step over the group at once; the closer stays an operator
    // token.
    for (bool first = true;; first = false, ++token) {
        switch (token->kind) {
        case EX_END:
            if (!closer)
                return token;
            object_error(x, "open %s not matched",
                         closer == OP_CLOSEPARENTHESIS ? "parenthesis" : "bracket");
            return nullptr;
        case EX_NAME:
            if (!ex_match_name(x, token))
                return nullptr;
            break;
        case EX_OPERATOR: {
            const int64_t code = token->value.as_long;
            if (code == OP_OPENPARENTHESIS || code == OP_OPENBRACKET) {
                const bool bracket = code == OP_OPENBRACKET;
                ex_ex* end =
                    ex_match(x, token + 1, bracket ? OP_CLOSEBRACKET : OP_CLOSEPARENTHESIS);
                if (!end)
                    return nullptr;
                *token = {{.as_token = end}, bracket ? EX_BRACKET : EX_PARENTHESIS};
                token = end;
            } else if (code == OP_CLOSEPARENTHESIS || code == OP_CLOSEBRACKET) {
                // At the outermost level `closer` is 0, which no operator has, so a stray ")"
                // fails. "(1]" fails because the sorts differ.
                if (code == closer)
                    return token;
                object_error(x, "parenthesis or brackets not matched");
                return nullptr;
            } else if (code == OP_MINUS &&
                       (first || (token[-1].kind == EX_OPERATOR &&
                                  !is_operator(token - 1, OP_CLOSEPARENTHESIS) &&
                                  !is_operator(token - 1, OP_CLOSEBRACKET)))) {
                // A minus is a sign at the start of a level or behind an operator that doesn't
                // close a group. In "3 - -2" only the second one changes; in "(3) - 2" it stands
                // behind ")" and stays binary. `first` also keeps the test from reading before the
                // array.
                token->value.as_long = OP_NEGATE;
            }
            break;
        }
        case EX_INT:
        case EX_FLOAT:
        case EX_SYMBOL:
        case EX_SYMBOL_INPUT:
        case EX_INT_INPUT:
        case EX_FLOAT_INPUT:
        case EX_TABLE_INPUT:
        case EX_SIGNAL_INPUT:
            break;
        case EX_TABLE:
        case EX_FUNCTION:
        case EX_PARENTHESIS:
        case EX_BRACKET:
            object_error(x, "ex_match: unexpected type, %ld", (long)token->kind);
            return nullptr;
        default:
            object_error(x, "ex_match: bad type\n");
            return nullptr;
        }
    }
}

// Parsing: from tokens to nodes in prefix order. A range of tokens is closed by an end token, which
// stands in place of what follows meanwhile.

namespace {

// Ends a range early by turning a token into EX_END. The destructor gives the kind back, on early
// returns too. The value isn't touched, so a split operator keeps its code.
class RangeEnd {
public:
    explicit RangeEnd(ex_ex* at) : token(at), kind(at->kind) { token->kind = EX_END; }
    ~RangeEnd() { token->kind = kind; }
    RangeEnd(const RangeEnd&) = delete;
    RangeEnd& operator=(const RangeEnd&) = delete;

private:
    ex_ex* token;
    int64_t kind;
};

// Calls itself for ever smaller ranges of tokens. The calls share `next_node`, and an operator,
// function or table is written before its parts, which makes the prefix order. After an error the
// nodes written so far stay; ex_new frees the block.
class parser {
public:
    parser(expr* owner, ex_ex* room) : x(owner), next_node(room) {}

    // `commas`, which counts those between arguments, is null where none may stand.
    bool ex_parse(ex_ex* first, long* commas) {
        if (!first) {
            object_error(x, "ex_parse: input is null, iptr = 0x%lx", 0L);
            return false;
        }
        ex_ex* split = nullptr; // the rightmost of the operators that bind least
        long elements = 0;
        // Steps over the elements of this level: check() jumps across a group, a function with its
        // arguments or a table with its index, so operators inside them can't become the split.
        for (ex_ex* token = first; token->kind; ++elements) {
            ex_ex* next = check(first, token, commas);
            if (!next)
                return false;
            if (token == first && !next->kind)
                return element(token);
            // With <= the last of equal operators wins, so they group from the left: "8 - 3 - 2"
            // splits at the second minus, gives - - 8 3 2 and evaluates to 3. With < it would mean
            // 8 - (3 - 2), which is 7.
            if (token->kind == EX_OPERATOR && (!split || precedence(token) <= precedence(split)))
                split = token;
            token = next;
        }
        if (!elements)
            return false;
        if (!split)
            return fail(first, "missing operation");
        // An operator and its operand, as in "-2", whose minus ex_match has made OP_NEGATE. "+2"
        // fails, since a plus has no form with one operand.
        if (elements == 2) {
            if (split != first) {
                object_error(x, "ex_parse: unary operator should be first");
                return false;
            }
            const int64_t code = split->value.as_long;
            if (code != OP_NEGATE && code != OP_COMPLEMENT && code != OP_NOT)
                return fail(first, "not a unary operator");
            emit(split);
            return ex_parse(split + 1, commas);
        }
        if (split == first)
            return fail(first, "missing operand");
        // Commas leave no node, as the evaluator knows from argc how many arguments follow. They
        // bind less than the other operators getoken delivers, so "min(1 + 2, 3)" is cut at the
        // comma first. check() has made sure that `commas` isn't null.
        if (split->value.as_long == OP_COMMA)
            ++*commas;
        else
            emit(split);
        {
            RangeEnd end(split);
            if (!ex_parse(first, commas))
                return false;
        }
        return ex_parse(split + 1, commas);
    }

    // Copies the token. Groups are not emitted, only what is in them, so no node points into the
    // token array and ex_new can free it.
    void emit(const ex_ex* token) { *next_node++ = *token; }

private:
    // The upper bits are the precedence, the lower 16 only tell operators apart: OP_PLUS, 0xB0011,
    // gives 11, and OP_TIMES gives 12 and binds tighter.
    static int64_t precedence(const ex_ex* token) { return token->value.as_long >> 16; }

    // Posts the message, then the tokens from there on.
    bool fail(const ex_ex* from, const char* text) {
        object_error(x, "%s", text);
        ex_print(from);
        return false;
    }

    // The token behind the element that begins here, or null when it can't stand here.
    ex_ex* check(ex_ex* first, ex_ex* token, long* commas) {
        ex_ex* const next = token + 1;
        switch (token->kind) {
        case EX_INT:
        case EX_FLOAT:
        case EX_INT_INPUT:
        case EX_FLOAT_INPUT:
        case EX_SIGNAL_INPUT:
            return next;
        case EX_SYMBOL:
        case EX_SYMBOL_INPUT:
            // `commas` is set only directly between a function's parentheses; a group or an index
            // inside them passes null again, so symbols are refused there.
            if (commas)
                return next;
            fail(token, "symbols allowed for functions only");
            return nullptr;
        case EX_OPERATOR:
            if (token->value.as_long == OP_COMMA) {
                // A comma needs something on both sides. "min(1,,2)" passes at first and is split
                // at its second comma; then the left part "1," fails, because nothing follows its
                // comma.
                if (commas && token != first && next->kind)
                    return next;
                fail(next->kind ? token : first, "illegal comma");
                return nullptr;
            }
            if (next->kind)
                return next;
            fail(first, "missing operand");
            return nullptr;
        case EX_FUNCTION:
            if (next->kind == EX_PARENTHESIS)
                return next->value.as_token + 1;
            object_error(x, "ex_parse: no parenthesis\n");
            return nullptr;
        case EX_TABLE:
        case EX_TABLE_INPUT:
            if (next->kind == EX_BRACKET)
                return next->value.as_token + 1;
            fail(token, "tables need left bracket");
            return nullptr;
        case EX_PARENTHESIS:
        case EX_BRACKET:
            return token->value.as_token + 1;
        }
        ex_print(token);
        object_error(x, "ex_parse: type = 0x%lx\n", (long)token->kind);
        return nullptr;
    }

    bool group(ex_ex* opener, long* commas) {
        RangeEnd end(opener->value.as_token);
        return ex_parse(opener + 1, commas);
    }

    // A range of one element.
    bool element(ex_ex* token) {
        const auto is_empty = [](ex_ex* opener) { return opener->value.as_token == opener + 1; };
        switch (token->kind) {
        case EX_PARENTHESIS:
        case EX_BRACKET:
            if (is_empty(token))
                return fail(token, token->kind == EX_BRACKET ? "empty \"[]\"" : "empty \"()\"");
            return group(token, nullptr);
        case EX_TABLE:
        case EX_TABLE_INPUT:
            emit(token);
            if (is_empty(token + 1))
                return fail(token + 1, "empty \"[]\"");
            return group(token + 1, nullptr);
        case EX_FUNCTION: {
            emit(token);
            if (is_empty(token + 1))
                return fail(token, "missing argument");
            long commas = 0;
            if (!group(token + 1, &commas))
                return false;
            const ex_function* entry = token->value.as_function;
            // "pow(2, 3)" has one comma and two arguments. eval_func depends on this test: it
            // evaluates argc parts without looking for an end.
            if (commas + 1 == entry->argc)
                return true;
            object_error(x, "function \"%s\" needs %ld arguments", entry->name, entry->argc);
            return false;
        }
        }
        emit(token);
        return true;
    }

    expr* x;
    ex_ex* next_node;
};

} // namespace

// Returns 0 on success, and only then writes x->nodes. Kinds in x->inputs may be set even after an
// error. Because s_text is shared, two calls must not overlap.
long ex_new(expr* x, const char* text) {
    s_text = text;
    long count;
    ex_ex* tokens = ex_lex(x, &count);
    s_text = nullptr;
    if (!tokens)
        return 1;
    bool compiled = false;
    if (ex_match(x, tokens, 0)) {
        // One node for each token is enough: "1 + 2" has four tokens with its end and gives four
        // nodes with theirs. Parentheses, brackets and commas give none.
        auto* nodes = (ex_ex*)sysmem_newptr(count * sizeof(ex_ex)); // there are fewer
        parser p(x, nodes);
        if (!nodes) {
            object_error(x, "out of memory");
        } else if (p.ex_parse(tokens, nullptr)) {
            const ex_ex end = {};
            p.emit(&end);
            x->nodes = nodes;
            compiled = true;
        } else {
            sysmem_freeptr(nodes);
        }
    }
    sysmem_freeptr(tokens);
    return !compiled;
}

static const char* operator_text(int64_t code) {
    switch (code) {
    case OP_SEMICOLON:
        return ";";
    case OP_COMMA:
        return ",";
    case OP_OR:
        return "||";
    case OP_AND:
        return "&&";
    case OP_BITOR:
        return "|";
    case OP_BITXOR:
        return "^";
    case OP_BITAND:
        return "&";
    case OP_NOTEQUAL:
        return "!=";
    case OP_EQUAL:
        return "==";
    case OP_GREATEREQUAL:
        return ">=";
    case OP_GREATER:
        return ">";
    case OP_LESSEQUAL:
        return "<=";
    case OP_LESS:
        return "<";
    case OP_SHIFTRIGHT:
        return ">>";
    case OP_SHIFTLEFT:
        return "<<";
    case OP_MINUS:
    case OP_NEGATE:
        return "-";
    case OP_PLUS:
        return "+";
    case OP_MODULO:
        return "%";
    case OP_DIVIDE:
        return "/";
    case OP_TIMES:
        return "*";
    case OP_COMPLEMENT:
        return "~";
    case OP_NOT:
        return "!";
    case OP_CLOSEBRACKET:
        return "] ";
    case OP_OPENBRACKET:
        return "[";
    case OP_CLOSEPARENTHESIS:
        return ") ";
    case OP_OPENPARENTHESIS:
        return "(";
    }
    return nullptr;
}

// Stops at the first token of kind 0. While a RangeEnd is in force, that is the end of the part
// being parsed, so the message shows this part and not the rest of the formula.
void ex_print(const ex_ex* from) {
    for (const ex_ex* token = from; token->kind; ++token) {
        const long number = token->value.as_long;
        switch (token->kind) {
        case EX_INT:
            post("%ld ", number);
            break;
        case EX_FLOAT:
            post("%f ", token->value.as_float);
            break;
        case EX_NAME:
        case EX_TABLE:
            post("%s ", ex_symname(token->value.as_sym));
            break;
        case EX_FUNCTION:
            post("%s ", token->value.as_function->name);
            break;
        case EX_SYMBOL:
            post("\"%s\" ", ex_symname(token->value.as_sym));
            break;
        case EX_SYMBOL_INPUT:
            post("\"$s%ld\" ", number);
            break;
        case EX_INT_INPUT:
            post("$i%ld ", number);
            break;
        case EX_FLOAT_INPUT:
            post("$f%ld ", number);
            break;
        case EX_TABLE_INPUT:
            post("$s%ld ", number);
            break;
        case EX_SIGNAL_INPUT:
            post("$~%ld ", number);
            break;
        case EX_PARENTHESIS:
            post("(");
            break;
        case EX_BRACKET:
            post("[");
            break;
        case EX_OPERATOR:
            if (const char* text = operator_text(number))
                post("%s", text);
            else
                error("ex_print: bad op 0x%lx", number);
            break;
        default:
            error("ex_print: bad type 0x%lx", (long)token->kind);
        }
    }
    xsetpost();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

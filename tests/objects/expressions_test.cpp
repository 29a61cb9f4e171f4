// Formulas, and the boxes "expr" and "if" that compute them.
#include "objects/expression.h"
#include "tests/support/atoms.h"
#include "tests/support/objects.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/table.h"

#include <atomic>
#include <climits>
#include <thread>
#include <vector>

// Tests formulas through the "expr" box, through the functions that let other objects evaluate
// them, and through "if", which picks a message by a formula. Most tests are tables of texts with
// the result or the posted message each must give. Results are compared as text that includes the
// type, so int 3 and float 3 differ. Reading what was heard or posted also empties it, so each
// check has to follow directly on what it checks. Tables are stood in for by a small class that is
// bound to a symbol.
class Expressions : public ObjectTest {
protected:
    // What a text gives: "3", "3.5" or the message that refuses it.
    std::string value_of(const std::string& text, const char* input = "bang") {
        // The whole formula goes in as one symbol, so the expression has to split it into numbers,
        // operators and names itself.
        std::vector<atom> atoms = {symbol_atom(text.c_str())};
        void* x = object_new_typed(gensym("box"), gensym("expr"), 1, atoms.data());
        if (!x)
            return "no object";
        receiver* out = receiver_new("=");
        outlet_add(outlet_nth(x, 0), out);
        // Drops what was heard earlier, so that the result below comes from this input alone.
        heard();
        send_text(x, 0, input);
        const std::string result = heard();
        freeobject(x);
        freeobject(out);
        // Cuts off the receiver's name, so "=: int 7" becomes "int 7". If the formula sent
        // nothing, the result is an empty string, which the table test uses to tell a failed
        // evaluation from one that gave 0.
        return result.substr(0, 3) == "=: " ? result.substr(3) : result;
    }
};

// A table object as far as expressions see it.
struct tabledata {
    // Has to stay the first member, because a pointer to this struct is also used as a pointer to
    // the object.
    object ob;
    // Points into the vector of the TestTable and is not owned, so freeing the object leaves the
    // numbers alone.
    long* numbers;
    long size;
};

class TestTable {
public:
    // Binds the name to a table object that holds the given numbers. The object keeps the vector's
    // data pointer and size, so "all" must not grow or be replaced while the table is in use.
    TestTable(const char* text, std::vector<long> values)
        : name(gensym(text)), all(std::move(values)) {
        // Made once and then shared, so a second TestTable does not register the class again.
        static zubclass* const c = [] {
            zubclass* made =
                class_new("tabledata", nullptr, nullptr, sizeof(tabledata), nullptr, 0);
            class_addmethod(made, (method)gettabhandle, "gettabhandle", ATYPE_CANT, 0);
            class_addmethod(made, (method)getsize, "getsize", ATYPE_CANT, 0);
            // Registered apart from the boxes, so that it does not appear among the names of box
            // classes.
            class_register(gensym("nobox"), made);
            return made;
        }();
        table = (tabledata*)object_alloc(c);
        table->numbers = all.data();
        table->size = (long)all.size();
        // From here on a formula that mentions this name finds the table.
        name->thing = table;
    }
    ~TestTable() {
        // Unbinds the name before the object is freed, so the symbol never points to a dead table.
        name->thing = nullptr;
        freeobject(table);
    }

    symbol* name;
    std::vector<long> all;

private:
    // Hands out the address of the pointer and not the pointer itself, hence the three stars. What
    // a formula stores through it lands in "all".
    static void gettabhandle(tabledata* x, long*** handle) { *handle = &x->numbers; }
    static void getsize(tabledata* x, long* size) { *size = x->size; }

    tabledata* table;
};

TEST_F(Expressions, Compute) {
    // One float operand makes the result of arithmetic and comparisons float: "3 == 3." is float
    // 1. "%", "&&" and "||" first cut their operands to integers, so "7.9 % 3.9" is 7 % 3 and "0.5
    // && 1" is 0, while "!0.5" does see the fraction. Integer division drops the rest towards
    // zero, and shifts count modulo 64, so "1 << 65" is 2.
    const struct {
        const char* text;
        const char* value;
    } cases[] = {
        {"1 + 2 * 3", "int 7"},
        {"(1 + 2) * 3", "int 9"},
        {"[1 + 2] * 3", "int 9"},
        {"7 / 2", "int 3"},
        {"7. / 2", "float 3.5"},
        {"-7 / 2", "int -3"},
        {"-7 % 3", "int -1"},
        {"7.9 % 3.9", "int 1"},
        {"1.5 / 0", "float 1.5"},
        {"3 == 3.", "float 1"},
        {"3 != 3", "int 0"},
        {"3 < 4", "int 1"},
        {"4 >= 4", "int 1"},
        {"4 <= 3", "int 0"},
        {"4. > 3", "float 1"},
        {"0.5 && 1", "int 0"},
        {"0.5 || 0", "int 0"},
        {"1 && 2 || 0", "int 1"},
        {"!0.5", "int 0"},
        {"!0.", "int 1"},
        {"~5", "int -6"},
        {"1 << 65", "int 2"},
        {"-8 >> 1", "int -4"},
        {"6 & 3 | 8 ^ 1", "int 11"},
        {"2 - 3 - 4", "int -5"},
        {"-(-1)", "int 1"},
        {"-2 * 3", "int -6"},
        {"2 * -3", "int -6"},
        {"1 < 2 < 3", "int 1"},
        {"0x1F + 0Xa", "int 41"},
        {".5 + 5.", "float 5.5"},
        {"(0 - 9223372036854775807 - 1) / (0 - 1)", "int -9223372036854775808"},
        {"(0 - 9223372036854775807 - 1) % (0 - 1)", "int 0"},
        {"min(1, 2) + max(1, 2.5)", "float 3.5"},
        {"min(2, 2.)", "float 2"},
        {"int(2.9) + int(-2.9)", "int 0"},
        {"float(3) / 2", "float 1.5"},
        {"pow(2, 10)", "int 1024"},
        {"pow(2, -1)", "int 0"},
        {"pow(2., -1)", "float 0.5"},
        {"sqrt(16)", "float 4"},
        {"exp(0) + ln(1) + log(1) + log10(100)", "float 3"},
        {"sin(0) + cos(0) + tan(0)", "float 1"},
        {"asin(0) + acos(1) + atan(0) + atan2(0, 1)", "float 0"},
        {"sinh(0) + cosh(0) + tanh(0)", "float 1"},
        {"fact(5)", "int 120"},
        {"fact(0)", "int 1"},
        {"fact(-1)", "int 0"},
        {"fact(70)", "int 0"},
        {"abs(-3)", "int 3"},
        {"abs(-2.5)", "float 2.5"},
        {"bitfill(3) + bitfill(2)", "int 127"},
        {"round(2.5) + round(-2.5)", "float 0"},
        {"ceil(1.2) + floor(1.8)", "float 3"},
        {"fmod(7.5, 2)", "float 1.5"},
        {"fmod(7.5, 0)", "float 0.5"},
        {"random(5, 6)", "int 5"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(value_of(c.text), c.value) << c.text;
    // Covers the whole table at once. "1.5 / 0" and "fmod(7.5, 0)" are in it, so these two have to
    // pass without a message.
    EXPECT_EQ(posted(), "");
    // A zero divisor is reported and replaced by 1: 7 / 0 gives 7 and 7 % 0 gives 7 % 1, which is
    // 0. In "7 % 0.5" the divisor becomes zero only when its fraction is cut off.
    for (const auto& [text, value] : {std::pair("7 % 0", "int 0"),
                                      {"7 / 0", "int 7"},
                                      {"7 / 0.", "float 7"},
                                      {"7 % 0.5", "int 0"}}) {
        EXPECT_EQ(value_of(text), value) << text;
        EXPECT_EQ(posted(), "divide by zero detected") << text;
    }
}

// What an operator makes of two numbers, worked out the long way.
static atom expected(const std::string& op, const atom& left, const atom& right) {
    // One float is enough to make the calculation float, just as in the formulas.
    const bool floats = left.type == ATYPE_FLOAT || right.type == ATYPE_FLOAT;
    const auto number = [](const atom& a) {
        return a.type == ATYPE_FLOAT ? a.value.as_float : (double)a.value.as_long;
    };
    // Cuts towards zero, so -7.9 becomes -7. The conversion is defined only for values within the
    // range of long, which the test's largest, 4e18, respects.
    const auto whole = [](const atom& a) {
        return a.type == ATYPE_FLOAT ? (long)a.value.as_float : a.value.as_long;
    };
    const double x = number(left), y = number(right);
    // In 128 bits no sum, product or quotient of two longs overflows, not even LONG_MIN / -1.
    // Converting back to long then keeps the low 64 bits, which is the wrapped result wanted from
    // the formula.
    const __int128 a = whole(left), b = whole(right);
    // Integers are compared as integers, because large ones would lose digits as doubles. Only the
    // type of the answer depends on the operands.
    const auto compared = [&](bool ofints, bool offloats) {
        return floats ? float_atom(offloats) : long_atom(ofints);
    };
    if (op == "+")
        return floats ? float_atom(x + y) : long_atom((long)(a + b));
    if (op == "-")
        return floats ? float_atom(x - y) : long_atom((long)(a - b));
    if (op == "*")
        return floats ? float_atom(x * y) : long_atom((long)(a * b));
    if (op == "/") // by 1 instead of 0
        return floats ? float_atom(y == 0 ? x : x / y) : long_atom((long)(a / (b ? b : 1)));
    if (op == "%")
        return long_atom((long)(a % (b ? b : 1)));
    if (op == "==")
        return compared(a == b, x == y);
    if (op == "!=")
        return compared(a != b, x != y);
    if (op == "<")
        return compared(a < b, x < y);
    if (op == "<=")
        return compared(a <= b, x <= y);
    if (op == ">")
        return compared(a > b, x > y);
    if (op == ">=")
        return compared(a >= b, x >= y);
    if (op == "&&")
        return long_atom(a && b);
    if (op == "||")
        return long_atom(a || b);
    if (op == "&")
        return long_atom((long)(a & b));
    if (op == "|")
        return long_atom((long)(a | b));
    if (op == "^")
        return long_atom((long)(a ^ b));
    // The remainder of a negative number is negative in C++, so 64 is added before the second one:
    // -1 gives 63, -7 gives 57, and 64 gives 0.
    const int places = int((b % 64 + 64) % 64);
    // Any operator not handled above is taken for ">>", so a new one needs its own branch before
    // this line. The left shift works on unsigned bits, and the right shift keeps the sign.
    return long_atom(op == "<<" ? (long)((unsigned long)a << places) : (long)(a >> places));
}

TEST_F(Expressions, ComputeWithNumbersOfEveryKindAndSize) {
    std::vector<atom> numbers;
    // The ends of the long range, and 63 and 64 as the shift counts on either side of the wrap.
    for (const long each : {0L, 1L, -1L, 2L, -7L, 63L, 64L, LONG_MAX, LONG_MIN})
        numbers.push_back(long_atom(each));
    // Both zeros, fractions that become 0 when cut, and values near the end of the long range that
    // can still be converted.
    for (const double each : {0., -0., 0.5, -0.5, 1., -1., 2.5, -7.9, 4e18, -4e18})
        numbers.push_back(float_atom(each));
    for (const char* op : {"+", "-", "*", "/", "%", "==", "!=", "<", "<=", ">", ">=", "&&", "||",
                           "&", "|", "^", "<<", ">>"})
        for (const atom& left : numbers)
            for (const atom& right : numbers) {
                // Picks the input's type to match the number, so that the formula gets it
                // unconverted. Two floats joined by "+" give "$f1 + $f2".
                const auto input = [](const atom& a, const char* place) {
                    return symbol_atom(
                        (std::string(a.type == ATYPE_FLOAT ? "$f" : "$i") + place).c_str());
                };
                std::vector<atom> text = {input(left, "1"), symbol_atom(op), input(right, "2")};
                const atom values[] = {left, right};
                atom inputs[EXPR_INPUTS], result;
                expr* const x = expr_new((long)text.size(), text.data(), inputs);
                ASSERT_NE(x, nullptr);
                ASSERT_EQ(expr_eval(x, 2, values, &result), 1);
                const atom wanted = expected(op, left, right);
                // Comparing the descriptions checks the type along with the value.
                EXPECT_EQ(describe(1, &result), describe(1, &wanted))
                    << describe(1, &left) << " " << op << " " << describe(1, &right);
                freeobject(x);
            }
    posted(); // of zeros
}

TEST_F(Expressions, SayWhatIsWrongWithAText) {
    // A minus or "!" directly before a negative number is refused, although "-(-1)" and "2 * -3"
    // can be computed.
    const struct {
        const char* text;
        const char* message; // the first line
    } cases[] = {
        {"- -1", "missing operand"},
        {"!-1", "missing operand"},
        {"1 +", "missing operand"},
        {"* 2 3", "missing operand"},
        {"1 2", "missing operation"},
        {"* 2", "not a unary operator"},
        {"2 (*)", "missing operation"},
        {"$i1 + $f1", "inlets can only have one type: 1"},
        {"$i10", "inlet out of range: 10"},
        {"$i0", "inlet out of range: 0"},
        {"$i1.5", "syntax error 1.5"},
        {"$x1 + 1", "syntax error $x1 + 1"},
        {"1e3", "expr: syntax error 1e3"},
        {"1.2.3", "expr: syntax error 1.2.3"},
        {"1 ? 2", "syntax error ? 2"},
        {"1 = 2", " ="},
        {"sin(1, 2)", "function \"sin\" needs 1 arguments"},
        {"sin()", "missing argument"},
        {"foo(1)", "function foo not found"},
        {"foo", "bad string \"foo\""},
        {"min((1, 2), 3)", "illegal comma"},
        {"1, 2", "illegal comma"},
        {"min(1,)", "illegal comma"},
        {"()", "empty \"()\""},
        {"1 + []", "empty \"[]\""},
        {"(1 + 2", "open parenthesis not matched"},
        {"t[1", "open bracket not matched"},
        {"(1 + 2]", "parenthesis or brackets not matched"},
        {"1)", "parenthesis or brackets not matched"},
        {"\"foo\" + 1", "symbols allowed for functions only"},
        {"size(\"\")", "empty symbol: \"\")"},
        {"size(\"5\")", "bad symbol name: \"5\")"},
        {"size(\"a b\")", "missing '\"'"},
        {"$s1 + 1", "tables need left bracket"},
        {"1 ; 2", "expr: ';' not implemented"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(value_of(c.text), "no object") << c.text;
        const std::string lines = posted();
        // Keeps only the first line, because lines quoting the formula may follow. Without a line
        // break, find() gives npos and the whole text is kept.
        std::string first = lines.substr(0, lines.find('\n'));
        if (first.back() == ' ') // of the argument text
            first.pop_back();
        EXPECT_EQ(first, c.message) << c.text;
    }
    EXPECT_EQ(object_from_text("expr"), nullptr);
    EXPECT_EQ(posted(), "missing an expression");

    value_of("1 + $i1 2");
    // The full message for once: after the reason come the parts on both sides of the place. The
    // input typed as $i1 is shown as $i0, counted from zero.
    EXPECT_EQ(posted(), "missing operation\n$i0 \n2 \n");
}

TEST_F(Expressions, ReadAndWriteTables) {
    // The numbers add up to 36, and the empty table checks that nothing is read where there is
    // nothing.
    TestTable table("extable", {1, 0, 10, 20, 5}), empty("noextable", {});
    // Indexes past the end wrap, so 7 reads place 2, while -2 reads the first number. The end of a
    // range is not included: Sum from -5 to 3 adds 1, 0 and 10. For Sum an end of -1 means up to
    // the last number, but for Avg it gives 0. The stores change the table for all that follows,
    // so they come last: place 6 wraps to 1, and the 3 returned plus the 3 read back make 6.
    const struct {
        const char* text;
        const char* value;
    } cases[] = {
        {"extable[2]", "int 10"},
        {"extable[7]", "int 10"},
        {"extable[2.5]", "int 5"},
        {"extable[4.5]", "int 5"},
        {"extable[-2]", "int 1"},
        {"extable[-2.5]", "int 1"},
        {"extable[extable[0]]", "int 0"},
        {"noextable[3]", "int 0"},
        {"noextable[extable[-1]]", "int 0"},
        {"size(\"extable\") + size(\"nothing\")", "int 5"},
        {"sum(\"extable\")", "int 36"},
        {"Sum(\"extable\", 2, -1)", "int 35"},
        {"Sum(\"extable\", -5, 3)", "int 11"},
        {"Sum(\"extable\", 3, 2)", "int 0"},
        {"avg(\"extable\")", "int 7"},
        {"Avg(\"extable\", 2, 4)", "int 15"},
        {"Avg(\"extable\", 0, -1)", "int 0"},
        {"store(\"extable\", 6, 3) + extable[1]", "int 6"},
        {"store(\"extable\", -3, 8) + extable[0]", "int 16"},
        {"store(\"noextable\", 1, 8)", "int 8"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(value_of(c.text), c.value) << c.text;
    EXPECT_EQ(posted(), "");
    // An empty value means that the evaluation failed and sent nothing. With "int 0" only the
    // function failed, and the formula went on with 0.
    const struct {
        const char* text;
        const char* posted;
        const char* value;
    } faults[] = {
        {"nothing[1]", "no such table \"nothing\"", ""},
        {"extable[-1]", "bang: unrecognized result 7", ""},
        {"extable[extable[-1]]", "bad argument for table \"extable\"", ""},
        {"$s1[0]", "no string for inlet 0", ""},
        {"size(1)", "size: need a table name", "int 0"},
        {"Sum(\"extable\", 1., 2)", "Sum: boundries have to be int values", "int 0"},
        {"store(\"extable\", 1, 2.)", "store: arguments have to be integer", "int 0"},
        {"checksum(1, 2, 3)", "checksum: no current object", "int 0"},
    };
    for (const auto& f : faults) {
        EXPECT_EQ(value_of(f.text), f.value) << f.text;
        EXPECT_EQ(posted(), f.posted) << f.text;
    }
    // The symbol names the table both before a bracket and inside quotes: place 2 holds 10 and the
    // size is 5.
    EXPECT_EQ(value_of("$s1[2] + size(\"$s1\")", "symbol extable"), "int 15");
}

TEST_F(Expressions, ExprHasAnInletForEachInput) {
    Network net("e: expr $i1 + $f3");
    // The highest input number decides, so there is an inlet for the unused second input too.
    EXPECT_EQ(inlet_count(net["e"]), 3);
    // Inlets are counted from 0 here, and only the first one triggers. 1.9 is cut to 1 for $i1 and
    // gives 1 + 2.5. "set" fills several inputs silently, so the bang after it gives 2 + 3, and
    // after the 4 the next gives 2 + 4.
    EXPECT_EQ(answers("expr $i1 + $f3", "1: 7; 2: 2.5; 1.9; set 2 foo 3; bang; 2: 4; bang"),
              "0: float 3.5, 0: float 5, 0: float 6");
    EXPECT_EQ(posted(), "");
    EXPECT_EQ(answers("expr $f1 * 2", "3; in9 1"), "0: float 6");
    // "in9" counts from 0 and the message from 1, hence the 10.
    EXPECT_EQ(posted(), "expr_integer: inlet out of range 10");
    EXPECT_EQ(answers("expr 0.0000001 + 0", "bang"), "0: float 0"); // six decimals remain
}

TEST_F(Expressions, CutLongTexts) {
    std::string text = " 1";
    while (text.size() < 300)
        text += " +1";
    // The first 255 characters hold " 1", 84 times " +1" and one space, so the sum is 85 and no
    // operator is left dangling.
    EXPECT_EQ(value_of(text), "int 85"); // 255 characters
    EXPECT_EQ(posted(), "expr: args truncated");
}

TEST_F(Expressions, EvaluateForOtherObjects) {
    atom inputs[EXPR_INPUTS], result;
    std::vector<atom> text = {symbol_atom("$i1"), symbol_atom("+"), symbol_atom("$f2")};
    expr* x = expr_new((long)text.size(), text.data(), inputs);
    ASSERT_NE(x, nullptr);
    // expr_new fills in the type of each input: 1 for $i, 2 for $f and 0 where the formula uses
    // none.
    EXPECT_EQ(inputs[0].type, 1);
    EXPECT_EQ(inputs[1].type, 2);
    EXPECT_EQ(inputs[2].type, 0);
    const atom values[] = {long_atom(3), float_atom(0.5)};
    EXPECT_EQ(expr_eval(x, 2, values, &result), 1);
    EXPECT_EQ(describe(1, &result), "f3.5");
    // Inputs without a value count as 0, but $f2 is still a float, so the result is float 0 and
    // not int 0.
    EXPECT_EQ(expr_eval(x, 0, nullptr, &result), 1); // the inputs keep their types
    EXPECT_EQ(describe(1, &result), "f0");
    EXPECT_EQ(expr_eval(x, 2, values, &result), 1);
    EXPECT_EQ(describe(1, &result), "f3.5");
    freeobject(x);

    EXPECT_EQ(expr_eval(nullptr, 0, nullptr, &result), 0);
    EXPECT_EQ(posted(), "invalid object for expr_eval");
    // Starting one atom later with a count of 1 passes the "+" alone.
    EXPECT_EQ(expr_new(1, text.data() + 1, inputs), nullptr);
    EXPECT_EQ(posted(), "missing operand\n+\n\nbad expression + ");
}

TEST_F(Expressions, AreEvaluatedOnSeveralThreadsAtOnce) {
    // Works out to 1.5 + 2 * $f1 by way of several intermediate results. If two evaluations shared
    // the place for those, one thread would get numbers belonging to the other.
    std::vector<atom> text = {symbol_atom("(1+2)*0.5+$f1*3-$f1")};
    atom inputs[EXPR_INPUTS];
    expr* const x = expr_new(1, text.data(), inputs);
    ASSERT_NE(x, nullptr);
    // Both threads count here, and the sum is checked once they are done.
    std::atomic<long> wrong{0};
    const auto evaluate = [&](double own) {
        const atom input = float_atom(own);
        for (int i = 0; i < 200000; ++i) {
            atom result{};
            // An exact comparison is fine, because 9.5 and 2001.5 and all the steps towards them
            // are exact as doubles.
            if (!expr_eval(x, 1, &input, &result) || result.type != ATYPE_FLOAT ||
                result.value.as_float != 1.5 + 2 * own)
                ++wrong;
        }
    };
    std::thread other(evaluate, 4);
    // This thread evaluates as well, so the same expression is in use twice at the same time. It
    // may be freed only after join().
    evaluate(1000);
    other.join();
    EXPECT_EQ(wrong, 0);
    freeobject(x);
}

TEST_F(Expressions, IfChoosesAMessage) {
    // A chosen branch without text sends nothing, as does a missing "else". "out2" leads to the
    // second outlet. -0. chooses "then" although 0. chooses "else".
    const struct {
        const char* box;
        const char* messages;
        const char* heard;
    } cases[] = {
        {"if $i1 > 5 then $i1 else foo $i1 2", "6; 3", "0: int 6, 0: foo 3 2"},
        {"if $i1 then out2 bang", "1; 0", "1: bang"},
        {"if $i1 then 1 $i1 else out2 $f2", "1: 2.5; 4; 0", "0: list 1 4, 1: float 2.5"},
        {"if $f1 then 1 else 2", "0.; -0.; 0.5", "0: int 2, 0: int 1, 0: int 1"},
        {"if $i1 + $i3 then $i3", "2: 5; 0; symbol 1 7 8", "0: int 5, 0: int 8"},
        {"if $i1 then else 3", "1; 0", "0: int 3"},
        {"if 1 / $i1 then x", "1", "0: x"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(answers(c.box, c.messages), c.heard) << c.box << " given " << c.messages;
    EXPECT_EQ(posted(), "");
    EXPECT_EQ(object_from_text("if $i1 > 5"), nullptr);
    EXPECT_EQ(posted(), "if: missing then");
    EXPECT_EQ(answers("if $i1 then 1 $f4", "set foo"), "");
    EXPECT_EQ(posted(), "type conflict, 0, if 1, in 3");

    Network net("if: if $i1 then 1 $f4\n"
                "named: if $i1 then send iftarget $i1 else send iftarget 0\n"
                "target: + 1\n");
    // An input that occurs only in a message, such as $f4, gets its inlet too.
    EXPECT_EQ(inlet_count(net["if"]), 4);
    // Both branches send to a name, so no outlet is needed.
    EXPECT_EQ(outlet_count(net["named"]), 0);
    net.listen("target");
    gensym("iftarget")->thing = net["target"];
    net.send("named", "5");
    net.send("named", "0");
    // Unbound again, so that the name does not go on pointing to the box after this test.
    gensym("iftarget")->thing = nullptr;
    EXPECT_EQ(heard(), "target 0: int 6\ntarget 0: int 1");
}

TEST_F(Expressions, IfMayBeFreedByItsFirstMessage) {
    void* x = object_from_text("if 1 then first \\, second");
    receiver* out = receiver_new("out");
    outlet_add(outlet_nth(x, 0), out);
    // Frees the box while it is still sending. Setting x to null in the same step keeps a second
    // message from freeing it again.
    receiver_react(out, [&] {
        if (x)
            freeobject(std::exchange(x, nullptr));
    });
    send_text(x, 0, "bang");
    // Only the beginning is compared, which leaves open whether the second message still arrives.
    EXPECT_EQ(heard().substr(0, 10), "out: first");
    freeobject(out);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// What classes say of their values: ranges of their own, what messages set, what the type may be;
// and what their objects ask of their parameters.
#include "kernel/object/class.h"
#include "kernel/upcalls.h"
#include "parameters/classes.h"
#include "patcher/saving/patcherfile.h"
#include "tests/parameters/support/steps.h"
#include "tests/support/atoms.h"
#include "tests/support/objects.h"
#include "zub/atomlist.h"
#include "zub/attr.h"
#include "zub/dictionary.h"
#include "zub/object_attr.h"
#include "zub/qelem.h"
#include "zub/sysmem.h"

#include <map>
#include <utility>

// A dial with a range of its own.
namespace {
// The dial has to stay the first member: make_knob files the knob as a dial, and add_class gives
// its class methods that were written for dials.
struct knob {
    dial base;
    double low, high, size;
    char ranged;
    long flags; // of object_parameter_init_flags; -1: not called
};
} // namespace

// All these classes share knob_new, which finds the class to allocate by the name it is given.
static std::map<symbol*, zubclass*> s_knobs;
// Read by knob_new when an object is made, so they must be set before that. Negative flags skip
// object_parameter_init_flags altogether, and s_type then has no effect.
static long s_type, s_flags; // of the next one
// Shared by all knobs, not kept in each: what set_choices stores for one, get_choices returns for
// the next.
static std::vector<std::string> s_choices;
// Each method that runs adds its name and arguments here, so the text shows the order of the calls
// as well.
static std::string s_ran;

// The defaults are written before the dictionary is processed, so that a low, high or size in it
// replaces them. The parameter's type and flags are likewise given before the saved attributes are
// read, and jbox_ready comes last, when the box has all its values.
static void* knob_new(symbol* name, long argc, atom* argv) {
    auto* const x = (knob*)object_alloc(s_knobs[name]);
    x->low = 10;
    x->high = 40;
    x->size = 12;
    x->ranged = 1;
    if (jbox_new(&x->base.box, boxflag_drawfirstin | boxflag_growboth, argc, argv)) {
        object_free(x);
        return nullptr;
    }
    x->base.box.firstin = &x->base.box.header;
    if (s_flags >= 0)
        object_parameter_init_flags(x, s_type, s_flags);
    attr_dictionary_process(x, object_dictionaryarg(argc, argv));
    jbox_ready(&x->base.box);
    return x;
}

// The knob owns heard, which make_knob allocates after construction. A knob freed earlier may have
// none, and delete accepts null.
static void knob_free(knob* x) {
    jbox_free(&x->base.box);
    delete x->base.react;
    delete x->base.heard;
}

// Without a range it fails and leaves both results as they were, so a caller has to look at the
// answer before it reads them.
static long get_range(knob* x, double* min, double* max) {
    if (!x->ranged)
        return KERR_GENERIC;
    *min = x->low;
    *max = x->high;
    return KERR_NONE;
}

// Stores the two as they come, without ordering them, and leaves ranged alone: setting numbers
// does not switch a range on that was switched off.
static long set_range(knob* x, double min, double max) {
    x->low = min;
    x->high = max;
    return KERR_NONE;
}

static long is_ranged(knob* x) {
    return x->ranged;
}

static void set_ranged(knob* x, char on) {
    x->ranged = on;
}

// The array is newly allocated at each call and no pointer to it is kept here, so it belongs to
// the caller. The symbols in it are made anew from the strings.
static long get_choices(knob*, long* count, atom** atoms, long) {
    *count = (long)s_choices.size();
    *atoms = (atom*)sysmem_newptr(s_choices.size() * sizeof(atom));
    for (size_t i = 0; i < s_choices.size(); ++i)
        atom_setsym(*atoms + i, gensym(s_choices[i].c_str()));
    return KERR_NONE;
}

// Fails without touching s_choices, for a class whose choices can be read but not replaced.
static long refuse_choices(knob*, long, atom*) {
    return KERR_GENERIC;
}

// Replaces the whole list, whatever its length was. The names are copied into strings, so the
// atoms need not outlive the call.
static long set_choices(knob*, long count, atom* atoms) {
    s_choices.clear();
    for (long i = 0; i < count; ++i)
        s_choices.push_back(atom_getsym(atoms + i)->name);
    return KERR_NONE;
}

// The added one shows which number the later methods get: after "int 5", s_ran has 6 where the
// returned value was passed on and 5 where the sent one was.
static long before_int(knob*, long value) {
    s_ran += " before";
    return value + 1;
}

static void after_int(knob*, long value) {
    s_ran += " after " + std::to_string(value);
}

// Also stores the number in the dial, so that the object's value follows the message and not only
// the log.
static void run_int(knob* x, long value) {
    s_ran += " int " + std::to_string(value);
    x->base.value = (double)value;
}

static void run_bang(knob*) {
    s_ran += " bang";
}

// Writes down the name it was called by, since add_class registers this one function for "words",
// "plain" and "custom" and the log could not tell them apart otherwise.
static void run_words(knob*, symbol* name, long count, atom* atoms) {
    s_ran += " " + std::string(name->name) + " " + describe(count, atoms);
}

// Adds classes of knobs to the steps of ParameterSteps. The file's static variables outlive a
// test, so SetUp puts back the type, the flags, the choices and the log; s_knobs keeps its
// classes.
class ParameterClasses : public ParameterSteps {
protected:
    void SetUp() override {
        ParameterSteps::SetUp();
        s_type = s_flags = -1;
        s_choices = {"red", "green", "blue"};
        s_ran.clear();
    }

public:
    // Registers a class whose objects are knobs. Null for info leaves out the mapping of its
    // range. The plain dial is made only to borrow its methods and is freed at the end, after they
    // were looked up.
    void add_class(const char* name, parameter_mappable_info* info) {
        dial* const x = plain_dial(p);
        zubclass* const c = class_new(name, (method)knob_new, (method)knob_free, sizeof(knob),
                                      nullptr, ATYPE_GIMME, 0);
        c->flags |= CLASS_FLAG_NEWDICTIONARY;
        jbox_initclass(c, 0);
        // Takes the functions by which a dial gives and receives its value. They work on a knob
        // because it begins with a dial.
        for (const char* const each : {"getvalueof", "setvalueof"})
            class_addmethod(c, zgetfn(x, gensym(each)), each, ATYPE_CANT, 0);
        class_parameter_addmethod(c, (method)run_bang, "bang", 0, 0);
        // With both flags set, the two extra methods stand between the flags and the argument
        // types, first the one that runs before. They are variable arguments, which the compiler
        // does not check, so their order must fit the flags.
        class_parameter_addmethod(c, (method)run_int, "int",
                                  PARAMETER_METHOD_PRE | PARAMETER_METHOD_POST, (method)before_int,
                                  (method)after_int, ATYPE_LONG, 0);
        class_parameter_addmethod(c, (method)run_words, "words", 0, ATYPE_GIMME, 0);
        class_parameter_addmethod(c, (method)run_words, "plain", PARAMETER_METHOD_PLAIN,
                                  ATYPE_GIMME, 0);
        // This flag, too, is followed by a method ahead of the types; the calls for "words" and
        // "plain" have none there.
        class_parameter_addmethod(c, (method)run_words, "custom", PARAMETER_METHOD_CUSTOM,
                                  (method)run_words, ATYPE_GIMME, 0);
        const std::pair<const char*, long> numbers[] = {{"low", offsetof(knob, low)},
                                                        {"high", offsetof(knob, high)},
                                                        {"size", offsetof(knob, size)}};
        // No getter or setter is given, so setting one of these attributes writes straight into
        // the field at that offset, past set_range and set_ranged.
        for (const auto& [attribute, offset] : numbers)
            class_addattr(c,
                          attr_offset_new(attribute, "float64"_sym, 0, nullptr, nullptr, offset));
        class_register("box"_sym, c);
        // Has to be filled in before the first object of the class is made, because knob_new looks
        // here.
        s_knobs[gensym(name)] = c;
        if (info)
            class_parameter_mappable(c, info);
        object_free(x);
    }

    // The json must hold an "id", under which the knob is then found in dials. heard is allocated
    // only here, after the constructor, so nothing may be written to it while new_box runs.
    knob* make_knob(const char* name, const char* json) {
        const Making making(p);
        auto* const x = (knob*)new_box(p, json, name);
        x->base.heard = new std::vector<std::string>;
        dials[x->base.box.id->name] = &x->base;
        return x;
    }

    // Says the range three ways: as the attribute gives it, as the knob's own fields have it, and
    // whether there is one. Comparing them shows whether a change reached both sides.
    void range(knob* x) {
        long count = -7;
        atom* atoms = nullptr;
        // When this fails, the next line passes a count of 0, so that describe reads no atoms.
        const long result = object_attr_getvalueof(x, param_sym(parameter_minmax), &count, &atoms);
        say({"range ", result, " ", describe(result ? 0 : count, atoms), ", own ", x->low, " ",
             x->high, " ", x->size, ", has one ", object_parameter_hasrange(x), ", fixed ",
             object_parameter_hasfixedrange(x)});
        sysmem_freeptr(atoms);
    }
};

TEST_F(ParameterClasses, HaveRangesOfTheirOwn) {
    const method getenum = (method)get_choices, setenum = (method)set_choices;
    // What first, second and third hold depends on kind: names of attributes for MINMAX and SIZE,
    // functions for FUNCTIONS. Some rows are incomplete on purpose of the case they make: knob9
    // can read its range but not set it, knob10 names an attribute that add_class does not add,
    // and knob11 refuses new choices.
    struct row {
        const char* name;
        parameter_mappable_info info;
    } rows[] = {
        {"knob0", {.flags = PARAMETER_STYLE_ZEROONE}},
        {"knob1", {.flags = PARAMETER_STYLE_OFFON}},
        {"knob2",
         {.flags = PARAMETER_STYLE_ENUM,
          .kind = PARAMETER_RANGE_SIZE,
          .first = "size"_sym,
          .getenum = getenum,
          .setenum = setenum}},
        {"knob3", {.flags = PARAMETER_STYLE_INT127}},
        {"knob4", {.flags = PARAMETER_STYLE_INT255}},
        {"knob5",
         {.flags = PARAMETER_STYLE_INTRANGE,
          .kind = PARAMETER_RANGE_MINMAX,
          .first = "low"_sym,
          .second = "high"_sym}},
        {"knob6",
         {.flags = PARAMETER_STYLE_OWNRANGE,
          .kind = PARAMETER_RANGE_MINMAX,
          .first = "low"_sym,
          .second = "high"_sym,
          .third = (void*)1}},
        {"knob7",
         {.flags = PARAMETER_STYLE_OWNRANGE, .kind = PARAMETER_RANGE_SIZE, .first = "size"_sym}},
        {"knob8",
         {.flags = PARAMETER_STYLE_OWNRANGE,
          .kind = PARAMETER_RANGE_FUNCTIONS,
          .first = (void*)get_range,
          .second = (void*)set_range,
          .third = "low"_sym,
          .hasrange = (method)is_ranged,
          .sethasrange = (method)set_ranged}},
        {"knob9",
         {.flags = PARAMETER_STYLE_OWNRANGE,
          .kind = PARAMETER_RANGE_FUNCTIONS,
          .first = (void*)get_range}},
        {"knob10",
         {.flags = PARAMETER_STYLE_OWNRANGE,
          .kind = PARAMETER_RANGE_MINMAX,
          .first = "low"_sym,
          .second = "missing"_sym}},
        {"knob11",
         {.flags = PARAMETER_STYLE_ENUM,
          .kind = PARAMETER_RANGE_FUNCTIONS,
          .first = (void*)get_range,
          .getenum = getenum,
          .setenum = (method)refuse_choices}},
    };
    // Each row gets a class of its own, with the same name used for the class and the object's id.
    // The choices are not reset between rows, so knob11 begins with whatever knob2 left.
    for (row& each : rows) {
        const std::string name = each.name;
        add_class(each.name, &each.info);
        const std::string json = R"({"id": ")" + name + R"(", "parameter_enable": 1})";
        knob* x = nullptr;
        step(name + " is made", [&] { range(x = make_knob(each.name, json.c_str())); });
        // Says the range after each change, even a refused one, so that a failed call with a side
        // effect is seen as well.
        const auto change = [&](void* at, const char* attribute, const char* value) {
            step(name + " " + attribute + " " + value, [&] {
                std::vector<atom> atoms = atoms_from_text(value);
                say({"answers ", object_attr_setvalueof(at, gensym(attribute), (long)atoms.size(),
                                                        atoms.data())});
                range(x);
            });
        };
        // The changes build on each other, so their order is part of the test: "high 30" meets the
        // low of 5 set just before, not the 10 from knob_new.
        change(x, "low", "5");
        change(x, "high", "30");
        change(x, "size", "4");
        // Two numbers in falling order, then two words, then four numbers: the same attribute is
        // given lists of different kinds and lengths.
        change(x, "_parameter_range", "20 3");
        change(x, "_parameter_range", "yes no");
        change(x, "_parameter_range", "1 2 3 4");
        change(x, param_sym(parameter_minmax)->name, "2.5 7.5");
        // One number where the attribute was just given two, to see what an incomplete pair does
        // to the range before it.
        change(x, param_sym(parameter_minmax)->name, "2.5");
        change(x, param_sym(parameter_hasminmax)->name, "0");
        change(x, param_sym(parameter_hasminmax)->name, "1");
        for (const char* const type : {"0", "1", "2", "3"})
            change(x, "_parameter_type", type);
        step(name + " ranges by type", [&] {
            // Goes one further than the types set above, so the call is also asked about type 4.
            for (long type = 0; type < 5; ++type) {
                long count = 0;
                atom* atoms = nullptr;
                const long result = object_parameter_range_from_minmax(x, type, &count, &atoms);
                say({type, ": ", result, " ", result ? "" : describe(count, atoms)});
                if (!result)
                    sysmem_freeptr(atoms);
            }
        });
        forget(each.name);
    }
    compare("ranges");
}

TEST_F(ParameterClasses, SayWhichTypesTheirObjectsHave) {
    add_class("typeknob", nullptr);
    // Six types, three flags and two forms of json make 36 objects. With flags of -1 knob_new does
    // not pass the type on, so those rows show what a class gives without being told.
    for (const long type : {-1, 0, 1, 2, 3, 4})
        for (const long flags : {-1, 0, 1}) {
            s_type = type;
            s_flags = flags;
            // The saved settings carry a type of 1 and a maximum of 50, which compete with the
            // type given in knob_new whenever that is another one.
            for (const char* const saved : {"", R"(, "saved_attribute_attributes": {"valueof":
                     {"parameter_type": 1, "parameter_type_enable": 1, "parameter_mmax": 50.}})"}) {
                const std::string json =
                    std::string(R"({"id": "x", "parameter_enable": 1)") + saved + "}";
                step("type " + shown(type) + " flags " + shown(flags) + (*saved ? " saved" : ""),
                     [&] { make_knob("typeknob", json.c_str()); });
                // The next object has the same id, so this one has to go first.
                forget("x");
            }
        }
    // The knobs made from here on do not call object_parameter_init_flags, so what they have comes
    // from the class and the json.
    s_flags = -1;

    zubclass* const c = s_knobs["typeknob"_sym];
    step("standard settings", [&] {
        // Next to known settings there are codes of -1 and 19, and one setting with no atoms at
        // all. Each is read back straight after it is set, whether or not that worked.
        const std::pair<long, std::vector<atom>> settings[] = {
            {PARAMETER_INFO_TYPE, {long_atom(2)}},
            {PARAMETER_INFO_ENUM, {symbol_atom("a"), symbol_atom("b"), symbol_atom("c")}},
            {PARAMETER_INFO_UNITS, {symbol_atom("Hz")}},
            {-1, {long_atom(2)}},
            {19, {long_atom(2)}},
            {PARAMETER_INFO_STEPS, {}},
        };
        // Copies each pair, because the table is const and data() has to give atoms that are not.
        for (auto [code, atoms] : settings) {
            long count = 0;
            atom* now = nullptr;
            say({code, " set ",
                 class_parameter_setinfo(c, code, (long)atoms.size(), atoms.data())});
            const long result = class_parameter_getinfo(c, code, &count, &now);
            say({code, " is ", result, " ", result ? "" : describe(count, now)});
            if (!result)
                sysmem_freeptr(now);
        }
    });
    // Made after the class got its settings, and not forgotten: the messages below go to this "x".
    step("with standard settings",
         [&] { make_knob("typeknob", R"({"id": "x", "parameter_enable": 1})"); });
    // Each message is sent twice, first with the parameter enabled and then without. The log is
    // cleared in between, so a step shows only its own calls.
    for (const char* const message :
         {"bang", "int 5", "7", "2.5", "words 1 b", "plain 1 b", "custom 1 b", "list 1 2"})
        for (const bool on : {true, false})
            step(std::string(message) + (on ? "" : " to no parameter"), [&] {
                object_attr_setlong(dials["x"], "parameter_enable"_sym, on);
                s_ran.clear();
                std::vector<atom> atoms = atoms_from_text(message);
                // A leading word is the message itself and is taken off the atoms; a leading
                // number stays and gets the name of its type. "int 5" thus sends int with 5, "7"
                // sends int with 7 and "2.5" sends float with 2.5.
                symbol* const name = atoms[0].type == ATYPE_SYM    ? atoms[0].value.as_sym
                                     : atoms[0].type == ATYPE_LONG ? "int"_sym
                                                                   : "float"_sym;
                if (atoms[0].type == ATYPE_SYM)
                    atoms.erase(atoms.begin());
                object_method_typed(dials["x"], name, (long)atoms.size(), atoms.data(), nullptr);
                say({"ran", s_ran});
            });
    compare("types");
}

TEST_F(ParameterClasses, CallTheTextOfTheirObjectsInTheUsersLanguage) {
    // The function is swapped only while the class is made, which shows that its text is
    // translated then. It is put back before the check, so that a failure does not leave it in
    // place for other tests. The lambda may capture nothing, as it has to become a plain function
    // pointer.
    const auto before = std::exchange(g_upcalls.gensym_tr, [](const char* text) {
        return gensym((std::string(text) + ", translated").c_str());
    });
    add_class("foreignknob", nullptr);
    g_upcalls.gensym_tr = before;
    void* const text = class_attr_get(s_knobs["foreignknob"_sym], "annotation"_sym);
    EXPECT_STREQ(object_attr_getsym(text, "label"_sym)->name, "Info View Text, translated");
}

TEST_F(ParameterClasses, LetObjectsAskForTheirSettings) {
    host();
    const std::pair<const char*, dialsettings> kinds[] = {
        {"float", {.min = 20, .max = 120, .more = R"(, "parameter_exponent": 2.)"}},
        {"int", {.type = PARAMETER_TYPE_INT, .min = -3, .max = 90}},
        {"enum", {.type = PARAMETER_TYPE_ENUM}},
        {"blob", {.type = PARAMETER_TYPE_BLOB}},
    };
    // A copy, since the table is const and the name is filled in here. The same name is the
    // object's id and the start of each step's title.
    for (auto [name, settings] : kinds) {
        const std::string in = std::string(name) + " ";
        settings.name = name;
        step(in + "is made", [&] { make(name, settings); });
        dial* const x = dials[name];
        step(in + "turned", [&] { turn(x, 41); });
        step(in + "is asked", [&] {
            // Starts below the first code and ends one above PARAMETER_INFO_LINEAR, so that codes
            // out of range are answered, too.
            for (long code = -1; code <= PARAMETER_INFO_LINEAR + 1; ++code) {
                long count = 0;
                atom* atoms = nullptr;
                const long result = object_parameter_getinfo(x, code, &count, &atoms);
                say({code, " ", object_parameter_type2symbol(code), " ", result, " ",
                     result ? "" : describe(count, atoms)});
                sysmem_freeptr(atoms);
            }
            for (const long which :
                 std::initializer_list<long>{PARAMETER_CURRENT, PARAMETER_AUTOMATION, 2})
                for (long form = 0; form < 4; ++form)
                    say({"value ", which, " ", form, " ",
                         object_parameter_value_get(x, which, form, nullptr)});
            char* text = nullptr;
            // An unlikely number, so that a call which leaves value alone can be told from one
            // that writes to it.
            double value = -7;
            // The items in braces are evaluated from left to right, so text is read after the call
            // has set it. The same holds for value below; as plain function arguments their order
            // would be open.
            say({"text ", object_parameter_string_get(x, &text, 30), " ", text});
            sysmem_freeptr(text);
            say({"text nowhere ", object_parameter_string_get(x, nullptr, 30)});
            say({"of text ", object_parameter_stringtovalue(x, &value, "30"), " ", value});
            say({"of no text ", object_parameter_stringtovalue(x, &value, nullptr)});
            say({"is one ", object_parameter_is_parameter(x), ", named ",
                 object_parameter_is_initialized(x), ", automated ",
                 object_parameter_is_automated(x), ", order ", object_parameter_get_order(x),
                 ", in a host ", object_parameter_is_in_Rondo(x), ", in a box ",
                 object_parameter_is_in_zubtilde(x)});
        });
        // Each code is set twice, with a single 1 and then with no atoms, whatever kind of value
        // the setting takes.
        for (const long code : {0, 1, 3, 5, 6, 12, 17, 20, 22, 31, 35, 40, -1})
            step(in + "sets " + shown(code), [&] {
                atom a = long_atom(1);
                say({"answers ", object_parameter_setinfo(x, code, 1, &a), " ",
                     object_parameter_setinfo(x, code, 0, nullptr)});
            });
        for (const long state : {SETTING_NONE, SETTING_ORDINARY, SETTING_AUTOMATION,
                                 SETTING_IGNORED, SETTING_PUSHING, SETTING_CONVERTING})
            for (long operation = 0; operation <= PARAMETER_SET_REAL_SILENTLY; ++operation)
                step(in + "state " + shown(state) + " operation " + shown(operation), [&] {
                    // The two numbers are unlike each other, and real changes with the operation:
                    // operation 3 gets 5. What is said afterwards shows which of them was used or
                    // written to.
                    double normalised = 0.25, real = 2 + (double)operation;
                    // Begin and end must come in pairs around the call, or the state would still
                    // hold in the steps that follow. SETTING_NONE runs with neither.
                    if (state != SETTING_NONE)
                        param_begin_setting_state(parameter(x), state, 1);
                    const long result = object_parameter_value_set(x, operation, &normalised, &real,
                                                                   operation == 1);
                    if (state != SETTING_NONE)
                        param_end_setting_state();
                    say({"answers ", result, " ", normalised, " ", real});
                });
        // The fraction shows what a type without fractions makes of it. The silent call then gets
        // 13.6, another number, so that it has something to change.
        atom a = float_atom(12.6);
        step(in + "as atoms", [&] { say({object_parameter_value_setvalueof(x, 1, &a, 1)}); });
        a = float_atom(13.6);
        step(in + "silently",
             [&] { say({object_parameter_value_setvalueof_nonotify(x, 1, &a, 0)}); });
        step(in + "no atoms", [&] { say({object_parameter_value_setvalueof(x, 0, nullptr, 1)}); });
        step(in + "changed", [&] {
            // Writes the dial's field directly and only then reports it, the way an object changes
            // its own value. The silent step uses 16, so that it differs from the 15 before it.
            x->value = 15;
            say({object_parameter_value_changed(x, 1)});
        });
        step(in + "changed silently", [&] {
            x->value = 16;
            say({object_parameter_value_changed_nonotify(x, 0)});
        });
        step(in + "becomes initial", [&] { say({object_parameter_current_to_initial(x)}); });
        step(in + "hears of changes", [&] {
            parameter_notification changed = {};
            // A real attribute object of the parameter, passed as the data of a notification. The
            // calls below vary one thing at a time: no attribute, another attribute, the dial or
            // nothing as the sender, then other messages.
            void* const mode = object_attr_get(parameter(x), "parameter_steps"_sym);
            const auto hear = [&](const char* message, void* sender, void* data) {
                const long result =
                    object_parameter_notify(x, nullptr, gensym(message), sender, data, &changed);
                say({message, " ", result, " ", (long)changed.code, " ",
                     describe(changed.count, changed.atoms)});
                sysmem_freeptr(changed.atoms);
            };
            hear("attr_modified", parameter(x), mode);
            hear("attr_modified", parameter(x), nullptr);
            hear("attr_modified", parameter(x),
                 object_attr_get(parameter(x), "parameter_lmin"_sym));
            hear("attr_modified", x, mode);
            hear("attr_modified", nullptr, mode);
            hear("devicestatechanged", parameter(x), (void*)6);
            hear("other", parameter(x), (void*)6);
        });
        step(in + "is none", [&] { object_attr_setlong(x, "parameter_enable"_sym, 0); });
        step(in + "is asked in vain", [&] {
            atom one = long_atom(1);
            double real = 3, normalised = 0;
            char* text = nullptr;
            // Asks the same questions of an object that has no parameter now. real may have been
            // written by object_parameter_stringtovalue before object_parameter_value_set reads
            // it, as the items are evaluated in order.
            say({object_parameter_getinfo(x, 3, nullptr, nullptr), " ",
                 object_parameter_setinfo(x, 3, 1, &one), " ",
                 object_parameter_current_to_initial(x), " ",
                 object_parameter_string_get(x, &text, 1), " ",
                 object_parameter_stringtovalue(x, &real, "1"), " ",
                 object_parameter_is_parameter(x), " ", object_parameter_is_initialized(x), " ",
                 object_parameter_is_automated(x), " ",
                 object_parameter_value_set(x, PARAMETER_SET_REAL, &normalised, &real, 0)});
        });
        // Enabled again before it is forgotten, which shows whether the object can get a parameter
        // a second time.
        step(in + "is one again", [&] { object_attr_setlong(x, "parameter_enable"_sym, 1); });
        forget(name);
    }
    compare("objects");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

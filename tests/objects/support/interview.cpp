/*
 * Replays a written interview with objects and returns the same text with fresh answers. The text
 * is cut into a box line and its questions, and for each such block a patcher and box are made,
 * asked and freed again, in the order begin, ask, end. Receivers on the outlets, an observer on
 * the object and the orders themselves append to one shared list, and after each question that
 * list is emptied, joined with the console's lines and written behind the arrow. At the last block
 * of a class, what it understands but nobody asked can be named or asked as well.
 */
#include "tests/objects/support/interview.h"

#include "files/paths/writingthread.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/fields.h"
#include "patcher/saving/patcherfile.h"
#include "tests/patcher/support/records.h"
#include "tests/support/atoms.h"
#include "tests/support/objects.h"
#include "tests/support/samples.h"
#include "tests/support/texts.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/hashtab.h"
#include "zub/inlet.h"
#include "zub/keys.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/outlet.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cctype>
#include <cmath>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <sstream>

// Longs and floats must stay distinguishable in the answers: the long 7 reads "7", the float 7
// reads "7.", and 0.5 stays "0.5".
static std::string text_of(const atom& a) {
    char text[40];
    switch (a.type) {
    case ATYPE_LONG:
        return std::to_string(a.value.as_long);
    case ATYPE_FLOAT:
        // Handled before printing because C libraries differ in how they write a NaN, some with a
        // sign.
        if (std::isnan(a.value.as_float))
            return "nan";
        snprintf(text, sizeof text, "%.6g", a.value.as_float);
        // "%.6g" drops the point of whole numbers, so one is added unless the text has a point, an
        // exponent (1e+20) or the "n" of "inf".
        return text + std::string(strpbrk(text, ".en") ? "" : ".");
    case ATYPE_SYM: {
        // Quotes keep an empty name visible and a name with blanks apart from several atoms.
        const std::string name = a.value.as_sym->name;
        return name.empty() || name.find(' ') != std::string::npos ? '"' + name + '"' : name;
    }
    default:
        return "?";
    }
}

static std::string text_of(long count, const atom* atoms) {
    std::string all;
    for (long i = 0; i < count; ++i)
        all += (i ? " " : "") + text_of(atoms[i]);
    return all;
}

// An answer must not contain a line end, since repeat() takes each line of the text for a box or a
// question.
static std::string in_one_line(std::string text) {
    return replaced(text, "\n", "\\n");
}

static std::string with_lines(std::string text) {
    return replaced(text, "\\n", "\n");
}

// "u" and nine digits, wherever they stand.
static size_t find_made_name(const std::string& text, size_t from) {
    // The size is tested first, so the nine characters after "u" exist before they are looked at.
    for (size_t at = from; (at = text.find('u', at)) != std::string::npos; ++at)
        if (at + 10 <= text.size() &&
            std::all_of(&text[at + 1], &text[at + 1] + 9, [](char c) { return isdigit(c); }))
            return at;
    return std::string::npos;
}

// Empties said and returns it as one line, so each call covers just what happened since the
// previous one. What the outlets and the observer reported comes first and the console's lines
// follow, whatever their order in time.
std::string Interview::told() {
    // Comes before the console is read, so whatever this step brings about still belongs to the
    // current answer.
    around.pass_time(0);
    std::istringstream lines(around.posted());
    // Reading the flag also clears it: "~drawn" is left out of the first answer after a box was
    // made and shown in later ones.
    const bool appeared = std::exchange(isnew, false); // each new box is drawn
    for (std::string line; std::getline(lines, line);)
        if (!appeared || line != "~drawn")
            said.push_back((line[0] == '~' ? "" : "! ") + line);
    // Only equal neighbours that begin with "~" are merged. Two "0: bang" in a row stay two,
    // because the number of outputs matters.
    said.erase(std::unique(said.begin(), said.end(),
                           [](auto& a, auto& b) { return a == b && a[0] == '~'; }),
               said.end());
    std::string all;
    for (const std::string& each : std::exchange(said, {}))
        all += (all.empty() ? "" : " | ") + in_one_line(each);
    // Numbers follow the first appearance: operator[] adds the entry before size() is read, so the
    // first made-up name becomes "u1". The map lasts for the whole block, so the same name gets
    // the same number in later answers.
    for (size_t at = 0; (at = find_made_name(all, at)) != std::string::npos; ++at) {
        std::string& name = names[all.substr(at, 10)];
        if (name.empty())
            name = "u" + std::to_string(names.size());
        all.replace(at, 10, name);
    }
    return replaced(all, around.folder, "FOLDER");
}

// Attached to the object that is asked: hears of its changes.
struct observer {
    // Stands first so that a pointer to the observer is also a pointer to its object header.
    object ob;
    // Belongs to the Interview, which has to outlive the observer.
    std::vector<std::string>* said;
};

// Turns a notification into a "~" line. A changed attribute is told by its own name, for example
// "~size", and other messages by theirs. The two about freeing are dropped, or each box would
// report them at its end.
static void observer_notify(observer* x, symbol*, symbol* message, void*, void* data) {
    if (message == "willfree"_sym || message == "free"_sym)
        return;
    // For a changed attribute, data is the attribute, which is asked for its name. Without data
    // the message's name has to do.
    const bool setting = message == "attr_modified"_sym && data;
    x->said->push_back(std::string("~") + (setting
                                               ? ((symbol*)object_method(data, "getname"_sym))->name
                                               : message->name));
}

static observer* observer_new(std::vector<std::string>* said) {
    // The static initializer registers the class once, at the first observer. It has no
    // constructor, so instances come from object_alloc and get their list by hand.
    static zubclass* const type = [] {
        zubclass* const c = class_new("observer", nullptr, nullptr, sizeof(observer), nullptr, 0);
        class_addmethod(c, (method)observer_notify, "notify", ATYPE_CANT, 0);
        class_register("nobox"_sym, c);
        return c;
    }();
    auto* const x = (observer*)object_alloc(type);
    x->said = said;
    return x;
}

// A text editor without a window.
struct editor {
    object ob;
    symbol* title;
    char visible, scratch;
    // Made in the constructor and deleted in the free method below. The object itself is allocated
    // as raw memory, so a plain std::string member would not be constructed.
    std::string* text;
};
// Set by the constructor, which is how the orders /editor and /edited find an editor that the
// object opened by itself.
static editor* s_editor; // the last one

static void editor_initclass() {
    if (class_findbyname("nobox"_sym, "jed"_sym))
        return;
    // Static because the constructor lambda needs it long after this function has returned, and a
    // lambda that captures cannot become a plain function pointer.
    static zubclass* c;
    c = class_new(
        "jed",
        (method) +
            [](void*, long) {
                s_editor = (editor*)object_alloc(c);
                s_editor->text = new std::string;
                return s_editor;
            },
        (method) + [](editor* x) { delete x->text; }, sizeof(editor), nullptr, ATYPE_CANT, 0);
    class_addmethod(
        c, (method) + [](editor* x, const char* text) { *x->text = text; }, "settext", ATYPE_CANT,
        0);
    // Text is added at the end, so several calls after one "settext" build up the whole.
    class_addmethod(
        c, (method) + [](editor* x, const char* text) { *x->text += text; }, "inserttext",
        ATYPE_CANT, 0);
    // Accepts the message and does nothing, as there is no window to open.
    class_addmethod(
        c, (method) + [](editor*) {}, "openwindow", ATYPE_CANT, 0);
    // The attributes are bound to offsets in the struct, so setting "title" writes straight into
    // the field that /editor reads.
    class_addattr(
        c, attr_offset_new("title", "symbol"_sym, 0, nullptr, nullptr, offsetof(editor, title)));
    class_addattr(
        c, attr_offset_new("visible", "char"_sym, 0, nullptr, nullptr, offsetof(editor, visible)));
    class_addattr(
        c, attr_offset_new("scratch", "char"_sym, 0, nullptr, nullptr, offsetof(editor, scratch)));
    class_register("nobox"_sym, c);
}

// Gives each outlet a receiver of its own, so that a line can name where it came from: "0: " for
// the box itself, "receive 0: " for one put beside it.
void Interview::listen(_jbox* to, const std::string& prefix) {
    void* const x = jbox_get_object(to);
    for (long i = 0; i < outlet_count(x); ++i) {
        receiver* const ear = receiver_new("");
        const std::string from = prefix + std::to_string(i) + ": ";
        receiver_take(ear, [this, from](const std::string& message, long count, const atom* atoms) {
            // The message name is left out where the atoms already show it: int 7 gives "7" and
            // list 1 2 gives "1 2". A list that starts with a symbol keeps its "list", or "list
            // foo 1" would read like the message foo. With no atoms the name is all there is, and
            // atoms is not touched.
            const bool named = !count || (message != "int" && message != "float" &&
                                          (message != "list" || atoms->type == ATYPE_SYM));
            said.push_back(from + (named ? message : "") + (named && count ? " " : "") +
                           text_of(count, atoms));
        });
        // Kept even if the outlet refuses it below, so that end() frees it.
        ears.push_back(ear);
        if (outlet_canadd(outlet_nth(x, i), ear))
            outlet_add(outlet_nth(x, i), ear);
    }
}

// Makes a box the one that is asked, at the start of a block and again after /again or /goon. The
// ears of an earlier box stay in the list until end(). Null leaves x null, and later questions get
// "no box".
void Interview::take(_jbox* made) {
    isnew = true;
    box = made;
    x = made ? jbox_get_object(made) : nullptr;
    if (made) {
        listen(made, "");
        ears.push_back(observer_new(&said));
        // The registration makes the object's notifications reach observer_notify.
        object_attach_byptr_register(ears.back(), x, "nobox"_sym);
    } else
        said.push_back("no box");
}

void Interview::begin(const std::string& text) {
    // Made-up names are counted anew in each block, so a change in one block doesn't renumber the
    // next.
    names.clear();
    patcher = around.new_patcher();
    if (text == "/patcher")
        x = patcher;
    else
        take(newobject_fromboxtext(patcher, text.c_str()));
    // What the box said while it was made goes behind its own line.
    const std::string answer = told();
    result += text + (answer.empty() ? "" : " -> " + answer) + "\n";
}

// The patcher goes first, then its last words are collected, and the ears are freed at the end,
// because objects may still send something while they are freed.
void Interview::end() {
    if (!patcher)
        return;
    object_free(std::exchange(patcher, nullptr));
    // The answers set by /choose and /hold would otherwise reach into the next block.
    if (around.choice)
        *around.choice = 0;
    if (around.modifiers)
        *around.modifiers = 0;
    x = box = other = nullptr;
    // Written like a question, so the next run reads the line back as the order /gone and gets
    // these words as its answer.
    if (const std::string answer = told(); !answer.empty())
        result += "  /gone -> " + answer + "\n";
    for (void* const each : std::exchange(ears, {}))
        object_free(each);
}

static std::string ports_of(_jbox* box) {
    void* const x = jbox_get_object(box);
    std::string all;
    const auto describe = [&](long kind, long count) {
        for (long i = 0; i < count; ++i) {
            // Both are reset for each port: an object that doesn't answer leaves an empty text and
            // counts as causing output, without the "=".
            char text[512] = "", cold = 0;
            object_method(x, "assist"_sym, box, kind, i, text);
            if (kind == ASSIST_INLET)
                object_method(x, "inletinfo"_sym, box, i, &cold);
            all += (all.empty() ? "" : " | ") + std::string(kind == ASSIST_INLET ? "in" : "out") +
                   (cold ? "= " : " ") + text;
        }
    };
    describe(ASSIST_INLET, inlet_count(x));
    describe(ASSIST_OUTLET, outlet_count(x));
    return all;
}

// The dictionary is new and goes to the caller: saved_settings() frees it, /again puts it into
// another one.
static _dictionary* record_of(_jbox* box) {
    _dictionary* const d = dictionary_new();
    jbox_appendtodictionary(box, d);
    return d;
}

// Without what all boxes have, and the fonts of the machine decide.
static std::string saved_settings(_jbox* box) {
    _dictionary* const d = record_of(box);
    for (symbol* const key : {"id"_sym, "patching_rect"_sym, "zubclass"_sym, "numinlets"_sym,
                              "numoutlets"_sym, "outlettype"_sym, "linecount"_sym, "patcher"_sym})
        dictionary_deleteentry(d, key);
    const std::string text = json(d);
    object_free(d);
    return text;
}

// Carries out a slash word and leaves its answer in said, where ask() collects it. The order of
// the branches matters: /wait, /patcher and /hear stand before the test of x and work after /gone,
// while all others then answer "no box".
void Interview::order(const std::string& word, const std::string& rest) {
    std::istringstream words(rest);
    const long held = around.modifiers ? *around.modifiers : 0;
    if (word == "/wait") {
        around.pass_time(std::stod(rest));
    } else if (word == "/patcher") {
        // Goes from the tail of the list to its head, a line for each box, and the cords come
        // last.
        for (const linklistelem* e = jpatcher_boxlist(patcher)->tail; e; e = e->prev)
            said.push_back(((_jbox*)e->thing)->id->name + (" " + saved_settings((_jbox*)e->thing)));
        said.push_back(cords_of(patcher));
    } else if (word == "/hear") {
        said.push_back(sound_of(around.render(std::stol(rest))));
    } else if (!x) {
        said.push_back("no box");
    } else if (word == "/ports") {
        said.push_back(ports_of(box));
    } else if (word == "/saved") {
        said.push_back(saved_settings(box));
    } else if (word == "/again" || word == "/goon") {
        // The record, and for /goon the progress, must be taken while the old box still lives.
        // Then it is freed, the new one is made from the record, and x is the new object by the
        // time the progress is handed over.
        _dictionary *const d = dictionary_new(), *const kept = dictionary_new();
        dictionary_appenddictionary(d, "box"_sym, record_of(box));
        if (word == "/goon")
            object_method(x, "appendprogress"_sym, kept);
        object_free(box);
        take(newobject_fromdictionary(patcher, d));
        // x is null if no box could be made from the record.
        if (word == "/goon" && x)
            object_method(x, "takeprogress"_sym, kept);
        object_free(kept);
        object_free(d);
    } else if (word == "/files") {
        binbuf* const reports = binbuf_new();
        object_method(x, "fileusage"_sym, reports);
        std::vector<atom> atoms = atoms_of(reports);
        for (atom& each : atoms)
            if (each.type == ATYPE_LONG && each.value.as_long < 0) // the number of a folder
                each = symbol_atom("there");
        said.push_back(text_of((long)atoms.size(), atoms.data()));
        object_free(reports);
    } else if (word == "/editor") {
        // The class has to exist before the double click, which is what may create an editor and
        // so set s_editor.
        editor_initclass();
        object_method(x, "dblclick"_sym);
        if (s_editor)
            said.push_back(std::string(s_editor->title->name) + " shows \"" + *s_editor->text +
                           '"');
    } else if (word == "/edited") {
        std::string text = with_lines(rest);
        // The object gets the address of this pointer, so it needs a variable, and text has to
        // live until the call returns.
        char* typed = text.data();
        if (s_editor)
            object_method(x, "edclose"_sym, &typed, (long)text.size(), s_editor);
        // Cleared along with freeing, so a second /edited without a new /editor reaches no object.
        object_free(std::exchange(s_editor, nullptr));
    } else if (word == "/value") {
        const std::vector<atom> atoms = atoms_from_text(rest);
        // Without arguments the value is only read. With them it is read back after setting, which
        // shows what the object made of it.
        if (!atoms.empty())
            object_setvalueof(x, (long)atoms.size(), (atom*)atoms.data());
        long count = 0;
        atom* value = nullptr;
        object_getvalueof(x, &count, &value);
        said.push_back("value " + text_of(value ? count : 0, value));
        sysmem_freeptr(value);
    } else if (word == "/kept") {
        _dictionary* const d = dictionary_new();
        object_method(x, "appendprogress"_sym, d);
        for (symbol* const time : {"nexttime"_sym, "written"_sym, "wait"_sym}) // of the machine
            dictionary_deleteentry(d, time);
        said.push_back(json(d));
        object_free(d);
    } else if (word == "/preset") {
        binbuf* const stored = binbuf_new();
        // Objects store their preset into whatever this symbol's thing points to, so it is lent
        // the buffer for the one call and gets its old value back.
        void* const before = std::exchange("_preset"_sym->thing, (void*)stored);
        object_method(x, "preset"_sym);
        "_preset"_sym->thing = before;
        const std::vector<atom> atoms = atoms_of(stored);
        said.push_back(text_of((long)atoms.size(), atoms.data()));
        object_free(stored);
    } else if (word == "/call") {
        object_method(x, gensym(rest.c_str()));
    } else if (word == "/click") {
        using mouse = void (*)(void* box, void* view, _pt point, long modifiers);
        const auto act = [&](symbol* message, const _pt& point, long modifiers) {
            // Looked up for each event. When the patcher itself is asked, box is null and nothing
            // is called.
            if (const auto function = box ? (mouse)zgetfn(box, message) : nullptr)
                function(box, jpatcher_get_firstview(patcher), point, modifiers | held);
        };
        _pt point{};
        words >> point.x >> point.y;
        act("mousedown"_sym, point, MODIFIER_LEFTBUTTON);
        // "/click 6 6 9 6" presses at 6 6, drags to 9 6 and releases there: the read that fails at
        // the end of the words leaves the point as it was.
        while (words >> point.x >> point.y)
            act("mousedrag"_sym, point, MODIFIER_LEFTBUTTON);
        act("mouseup"_sym, point, 0);
    } else if (word == "/type") {
        using key = long (*)(void*, void*, long, long, long);
        if (const auto act = (key)zgetfn(box, "key"_sym))
            for (const char c : rest)
                act(box, jpatcher_get_firstview(patcher), c, 0, c);
    } else if (word == "/keys") {
        using key = long (*)(void*, void*, long, long, long);
        // A key method that returns 0 has not used the key, which is told as "leaves 13". Unlike
        // /type, this passes the held modifiers on.
        for (long each; words >> each;)
            if (const auto act = box ? (key)zgetfn(box, "key"_sym) : nullptr;
                act && !act(box, jpatcher_get_firstview(patcher), each, held, each))
                said.push_back("leaves " + std::to_string(each));
    } else if (word == "/hold") {
        *around.modifiers = std::stol(rest);
    } else if (word == "/choose") {
        *around.choice = std::stoi(rest);
    } else if (word == "/enter") {
        object_method(box->textfield, "settext"_sym, rest.c_str());
        object_method(box, "enter"_sym);
        // Read back after "enter", as the box may have changed the text that was typed.
        if (box && box->textfield)
            said.push_back("reads \"" +
                           std::string((const char*)object_method(box->textfield, "getptr"_sym)) +
                           '"');
    } else if (word == "/leave") {
        object_method(box, "focuslost"_sym, jpatcher_get_firstview(patcher));
    } else if (word == "/with") {
        // An earlier neighbour stays in the patcher and is still heard, but /to, /name and /cord
        // now mean this one.
        other = newobject_fromboxtext(patcher, rest.c_str());
        if (other)
            listen(other, rest.substr(0, rest.find(' ')) + " ");
    } else if (word == "/to") {
        send_text(jbox_get_object(other), 0, rest);
    } else if (word == "/name") {
        jbox_set_varname(other, gensym(rest.c_str()));
    } else if (word == "/midi") {
        std::vector<uint8_t> bytes;
        // Read as int, because a stream would take a uint8_t for a single character and read "144"
        // as '1'.
        for (int each; words >> each;)
            bytes.push_back((uint8_t)each);
        around.play(bytes);
    } else if (word == "/cord") {
        long outlet = 0, inlet = 0;
        words >> outlet >> inlet;
        jpatcher_connectobj(patcher, box, outlet, other, inlet, nullptr, 0, 0);
    } else if (word == "/write") {
        const std::filesystem::path file = around.folder + "/" + rest.substr(0, rest.find(' '));
        // Lets the name contain folders that don't exist yet.
        std::filesystem::create_directories(file.parent_path());
        // The temporary stream is closed at the end of the statement, so the file is complete
        // before the next question.
        std::ofstream(file) << with_lines(rest.substr(rest.find(' ') + 1));
    } else if (word == "/read") {
        // Has to come before the file is opened, or a write still under way could be missed.
        writing_finish();
        std::ifstream file(around.folder + "/" + rest);
        said.push_back(file ? std::string(std::istreambuf_iterator<char>(file), {}) : "no file");
    } else if (word == "/gone") {
        // Both pointers are null before the object is freed. Its ears stay, so what it sends while
        // it goes is still heard.
        x = nullptr;
        object_free(std::exchange(box, nullptr));
    } else {
        said.push_back("unknown order");
    }
}

// Starts with a null pointer, so the call allocates the atoms and they are freed here. A result
// other than zero means that there is no value to show.
static std::string read(void* x, symbol* name) {
    long count = 0;
    atom* atoms = nullptr;
    if (object_attr_getvalueof(x, name, &count, &atoms))
        return "nothing";
    const std::string text = text_of(count, atoms);
    sysmem_freeptr(atoms);
    return text;
}

void Interview::send(const std::function<void()>& message) {
    // The message must be done when this returns: the lambdas refer to the caller's local
    // variables, and told() is called right after.
    if (around.send && !jpatcher_is_patcher(x)) // thispatcher puts off what these are told
        around.send(message);
    else
        message();
}

// Sorts the question by its first characters: "/" is an order, "@" an attribute, a digit with a
// colon an inlet, and the rest goes to the leftmost inlet. The line is written with the text as it
// came, so FOLDER stays in it and can be replayed elsewhere.
void Interview::ask(const std::string& written) {
    std::string question = replaced(written, "FOLDER", around.folder);
    // Without a blank, "bang" gives a position of 4 here and min(5, 4) below, so the rest is empty
    // and not out of range.
    const size_t blank = std::min(question.find(' '), question.size());
    const std::string first = question.substr(0, blank);
    const std::string rest = question.substr(std::min(blank + 1, question.size()));
    if (question[0] == '/') {
        order(first, rest);
    } else if (!x) {
        said.push_back("no box");
    } else if (question[0] == '@') {
        symbol* const name = gensym(first.c_str() + 1);
        std::vector<atom> atoms = atoms_from_text(rest);
        if (!atoms.empty())
            send([&] { object_attr_setvalueof(x, name, (long)atoms.size(), atoms.data()); });
        // Read after setting, too, so the answer shows a value that was clipped or refused.
        said.push_back(read(x, name));
    } else if (first.back() == ':' && isdigit(first[0])) {
        // stol stops at the colon: "1: 7" gives inlet 1 and the rest "7".
        if (const long inlet = std::stol(first); inlet < inlet_count(x))
            send([&] { send_text(x, inlet, rest); });
        else
            said.push_back("no such inlet");
    } else {
        send([&] { send_text(x, 0, question); });
    }
    const std::string answer = told();
    result += "  " + written + (answer.empty() ? "" : " -> " + answer) + "\n";
}

// What the question is about: "int", "in1", "clear", "@exact".
static std::string subject(std::string question) {
    // Brings questions into the form of understood(), so the two can be compared: "5" becomes
    // "int", "1: 7" "in1", "1: 0.5" "ft1" and "1: foo" "sm1". Other values no longer matter.
    std::string inlet;
    if (const size_t colon = question.find(": "); colon == 1 && isdigit(question[0])) {
        inlet = question[0];
        question.erase(0, 3);
    }
    const std::vector<atom> atoms = atoms_from_text(question);
    if (atoms.empty())
        return "";
    if (atoms[0].type == ATYPE_SYM)
        return inlet.empty() ? atoms[0].value.as_sym->name : "sm" + inlet;
    // The inlet plays no part here: "1: 2 3" is a "list" as well.
    if (atoms.size() > 1)
        return "list";
    const bool whole = atoms[0].type == ATYPE_LONG;
    return inlet.empty() ? whole ? "int" : "float" : (whole ? "in" : "ft") + inlet;
}

// Collects the names a user can type or read. Messages of type ATYPE_CANT are meant for the
// program and left out, and attributes get an "@" so they can't be mixed up with messages.
std::set<std::string> understood(void* x) {
    std::set<std::string> all;
    const zubclass* const c = object_class(x);
    // The first and the last slot of the table are passed over, as are slots without a selector.
    for (long i = 1; i < c->entry_count - 1; ++i)
        if (const messlist& m = c->messages[i]; m.selector && m.types[0] != ATYPE_CANT)
            all.insert(m.selector->name);
    long count = 0;
    symbol** names = nullptr;
    object_attr_getnames(x, &count, &names);
    for (long i = 0; i < count; ++i)
        if (object_attr_usercanget(x, names[i]))
            all.insert(std::string("@") + names[i]->name);
    sysmem_freeptr(names);
    return all;
}

// What many classes have in common is asked of one of them.
static bool is_asked_elsewhere(const std::string& classname, const std::string& what) {
    static const char* const parts[] = {
        "parameter_", "##parameter", "@font",     "@textjust",
        "@boxatoms",  "@ignore",     "bfixwidth", "@annotation_name",
    };
    // Looks for the part anywhere in the name, so "@font" covers "@fontsize", too. Only "number"
    // is asked about all of these.
    return classname != "number" && std::any_of(std::begin(parts), std::end(parts), [&](auto part) {
               return what.find(part) != std::string::npos;
           });
}

// Tells numbers that are others in each run.
static bool is_never_the_same(const std::string& what) {
    return what == "@vol" || what == "info";
}

static std::vector<std::string> questions_about(void* x, const std::string& what) {
    // Puts the name before each argument: "@exact" with "" and " 1" gives "@exact" and "@exact 1".
    // An empty first argument shows the state before anything is changed.
    const auto with = [&](std::initializer_list<const char*> arguments) {
        std::vector<std::string> all;
        for (const char* const each : arguments)
            all.push_back(what + each);
        return all;
    };
    if (what[0] == '@') {
        symbol* const name = gensym(what.c_str() + 1);
        long count = 0;
        atom* atoms = nullptr;
        // An attribute that can't be set or read gets the single question that reads it.
        if (!object_attr_usercanset(x, name) || object_attr_getvalueof(x, name, &count, &atoms))
            return {what};
        // The present value decides which kind of values to try. Without one the type is 0, and a
        // symbol is tried.
        const int type = count ? atoms->type : 0;
        sysmem_freeptr(atoms);
        return count > 1 ? with({"", type == ATYPE_SYM ? " foo bar" : " 0.25 0.5 0.75 1"})
               : type == ATYPE_LONG  ? with({"", " 1", " 7", " -1", " 0"})
               : type == ATYPE_FLOAT ? with({"", " 0.5", " -3", " 100"})
                                     : with({"", " foo"});
    }
    if (what == "int")
        return {"0", "3", "-2", "1000"};
    if (what == "float")
        return {"0.5", "-1.75", "7."};
    if (what == "list")
        return {"1 2 3", "2.5 foo"};
    if (what == "anything")
        return {"foo", "foo 1 2.5 bar"};
    if (what.size() == 3 && isdigit(what[2])) { // through an inlet
        const std::string to = what.substr(2) + ": ";
        // "in1" needs a second inlet: with an inlet count of 1, 1 <= 1 holds and there is nothing
        // to ask.
        if (inlet_count(x) <= what[2] - '0')
            return {};
        return what[0] == 'i'   ? std::vector{to + "0", to + "3", to + "-2"}
               : what[0] == 'f' ? std::vector{to + "0.5", to + "-1.75"}
                                : std::vector{to + "symbol foo"};
    }
    // The first declared argument type picks the samples. Types with a default are also tried
    // without an argument, those that require a number are not.
    const messlist* const m = class_fastmess(object_class(x), gensym(what.c_str()));
    switch (m ? m->types[0] : 0) {
    case ATYPE_NOTHING:
        return {what};
    case ATYPE_LONG:
    case ATYPE_FLOAT:
        return with({" 0", " 5", " -2.5"});
    case ATYPE_DEFLONG:
    case ATYPE_DEFFLOAT:
        return with({"", " 0", " 5"});
    case ATYPE_SYM:
        return with({" foo"});
    default:
        return with({"", " 1", " 1 2.5 foo", " foo 2"});
    }
}

// Goes through what the class understands and the text left out, while the block's object still
// lives. With complete it asks, otherwise it only names. Handled subjects are added to asked.
void Interview::look_for_unasked(std::set<std::string>& asked, bool complete) {
    if (!x || (box && jbox_get_bogus(box)))
        return;
    const std::string name = object_classname(x)->name;
    const bool bangs = class_fastmess(object_class(x), "bang"_sym);
    std::set<std::string> all = understood(x);
    // A word that was asked but isn't in the class's own list can only have gone to "anything",
    // which thus counts as asked. This has to be tested before the common names are erased below,
    // or those would look unknown.
    if (std::any_of(asked.begin(), asked.end(), [&](const std::string& each) {
            return isalpha(each[0]) && !all.contains(each);
        }))
        asked.insert("anything");
    if (name != "panel") { // which has what all boxes with a face have, and no more
        _jbox* const panel = newobject_fromboxtext(patcher, "panel");
        for (const std::string& each : understood(panel))
            all.erase(each);
        object_free(panel);
        // Thrown away: it is what the passing panel caused, and would otherwise show up in the
        // next answer.
        told();
    }
    if (box)
        all.insert({"/ports", "/saved", "/again"});
    if (box && zgetfn(x, "appendprogress"_sym))
        all.insert("/kept");
    if (box && zgetfn(x, "preset"_sym))
        all.insert("/preset");
    if (box && zgetfn(x, "getvalueof"_sym))
        all.insert("/value");
    // The insertion stands last in the condition below, so names that are skipped for another
    // reason are not marked as asked.
    for (const std::string& what : all) {
        // The messages of patchers build, save and close them: they have tests of their own.
        if (is_never_the_same(what) || is_asked_elsewhere(name, what) ||
            (name == "jpatcher" && what[0] != '@') || !asked.insert(what).second)
            continue;
        const std::vector<std::string> questions =
            what[0] == '/' ? std::vector{what} : questions_about(x, what);
        if (!complete && !questions.empty()) {
            result += "  (nobody asks " + what + ")\n";
            continue;
        }
        for (const std::string& each : questions) {
            ask(each);
            // The result ends with a line end, so the search starts before it and finds the
            // beginning of the last line. If that has no arrow, a bang follows to bring out what
            // was stored: after a silent "1: 3" it may show the 3.
            const size_t line = result.rfind('\n', result.size() - 2);
            if (bangs && each != "bang" && result.find(" -> ", line) == std::string::npos)
                ask("bang");
            // /again may have ended without a box, and then there is nobody left to ask.
            if (!x)
                return;
        }
    }
}

// Reads the whole text before making the first box, because it has to know what is asked about a
// class in all its blocks.
std::string Interview::repeat(const std::string& text, bool complete, bool everything) {
    std::vector<Block> blocks;
    std::istringstream lines(text);
    for (std::string line; std::getline(lines, line);) {
        // Cuts the old answer off, so the output of one run can be the input of the next.
        line = line.substr(0, line.find(" -> "));
        // Two leading blanks mark a question to the block above. Any other line starts a block.
        if (line.starts_with("  ") && !blocks.empty())
            blocks.back().questions.push_back(line.substr(2));
        else
            blocks.push_back({line, {}});
    }
    result.clear();
    std::map<std::string, std::set<std::string>> asked; // of each class
    const auto name = [](const Block& block) { return block.box.substr(0, block.box.find(' ')); };
    for (const Block& block : blocks)
        for (const std::string& question : block.questions)
            asked[name(block)].insert(subject(question));
    for (size_t i = 0; i < blocks.size(); ++i) {
        begin(blocks[i].box);
        for (const std::string& question : blocks[i].questions)
            ask(question);
        // With the boxes select, panel, select, the second and third block are the last of their
        // class, and only there is it checked what was left out.
        const bool last =
            everything && std::none_of(blocks.begin() + (long)i + 1, blocks.end(),
                                       [&](auto& each) { return name(each) == name(blocks[i]); });
        if (last)
            look_for_unasked(asked[name(blocks[i])], complete);
        end();
    }
    return result;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

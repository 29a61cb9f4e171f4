// Stories of calls on objects that have names, in any order, as toldstory.h tells them.
//
//     dictionary_new d
//       d: { }
//     dictionary_appendlong d size 3
//       answers 0
//       d: { "size" : 3 }
//
// The first word is a function, the others are its arguments: names of objects, numbers, symbols,
// texts, and lists of atoms in `...`. Below it stands what it answered and wrote into its results,
// what else happened, and each named object that became another. "d/size" is an object that the
// dictionary d holds there, "null" a null pointer, "*a" a new small object for whoever takes it:
// called "a" until it is freed, which is told.
//
// The whole story is told many times, and has to give back what it takes.
#pragma once

#include "tests/support/atoms.h"
#include "tests/support/receiver.h"
#include "tests/support/scheduler.h"
#include "tests/support/texts.h"
#include "tests/support/toldcalls.h"
#include "tests/support/toldstory.h"
#include "zub/atomtext.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/format.h"
#include "zub/object.h"
#include "zub/registry.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <map>
#include <memory>
#include <tuple>
#include <typeindex>
#include <typeinfo>
#include <utility>

// A test registers functions with add, make or give, which store a verb that ends in call. That
// resets the reading position and lets call_with build one Given per parameter, each taking the
// words its type needs. If all could be read, the function runs, answer tells its result, and each
// Given tells what was written through it. So the signature alone decides how a line is read.
class CallStory : public SchedulerTest {
protected:
    void SetUp() override {
        SchedulerTest::SetUp();
        shows<_dictionary>([](_dictionary* d) { return json(d); });
        story.verbs["free"] = [this](const ToldStory::Words& w) {
            if (!objects.contains(w[0]))
                return impossible();
            // The object leaves the map before it is freed, so that state and called don't meet a
            // dead pointer.
            const Named gone = objects.extract(w[0]).mapped();
            (gone.free ? gone.free : [](void* x) { object_free(x); })(gone.x);
        };
        story.begin = [this] {
            clear();
            if (prepare)
                prepare();
        };
        story.state = [this] {
            ToldStory::State all;
            // Objects whose type was not given to shows have no state to tell, but can still be
            // used as arguments and be named in answers.
            for (const auto& [name, each] : objects)
                if (const auto found = shown_as.find(each.type); found != shown_as.end())
                    all[name] = in_line(found->second(each.x));
            return all;
        };
        story.told = [this] {
            // The texts are emptied as they are read, so a piece that was freed is told once,
            // below the call that freed it.
            std::string all = std::exchange(s_gone, {}) + (happened ? happened() : "");
            for (const std::string& each : lines_of(heard()))
                all += "heard " + each + "\n";
            for (const std::string& each : lines_of(posted()))
                all += "posted " + each + "\n";
            std::string lines;
            for (const std::string& each : lines_of(all))
                lines += in_line(each) + "\n";
            return lines;
        };
    }
    void TearDown() override {
        clear();
        SchedulerTest::TearDown();
    }
    void tell(const std::string& file, bool gives_back = true) {
        story.tell(file);
        clear();
        if (!gives_back || stores_anew())
            return;
        // The story has been told once by now, so what is set up at first use exists already.
        // Names are used up beforehand, as their symbols stay and would look like memory that is
        // kept.
        use_up_names();
        EXPECT_FALSE(keeps_something([&] {
            story.act_all(file); // what classes and files keep may change what is told
            clear();
        })) << "the calls keep memory or files";
    }

    // Named objects of a type are told as this says.
    template <class T> void shows(std::string (*text)(T*)) {
        // The key is the pointer type, the same that name stores, so the cast back from void* is
        // right.
        shown_as[typeid(T*)] = [text](void* x) { return text((T*)x); };
    }
    template <class T> void name(const std::string& name, T* x, void (*free)(void*) = nullptr) {
        // An object that already has this name is dropped from the map without being freed.
        // Without a function of its own the new one is freed with object_free.
        objects.insert_or_assign(name, Named{(void*)x, typeid(T*), free});
    }
    void clear() { // the newest first
        // The map is sorted by name, so "b" is freed before "a". Each is taken out before it is
        // freed.
        while (!objects.empty()) {
            const Named each = objects.extract(std::prev(objects.end())).mapped();
            (each.free ? each.free : [](void* x) { object_free(x); })(each.x);
        }
        // Freeing a piece takes it out of s_pieces through its class's free method, which is what
        // lets this loop end.
        while (!s_pieces.empty())
            object_free(s_pieces.begin()->second);
        if (ended)
            ended();
    }

    // For functions whose result and arguments stay with whoever has them. With allocates, atoms
    // that come out through an atom** are freed once they are told.
    template <class Result, class... Args>
    void add(const char* name, Result (*function)(Args...), bool allocates = false) {
        story.verbs[name] = [this, function, allocates](const ToldStory::Words& w) {
            allocated = allocates; // the atoms that come out are the caller's
            call(function, w, 0);
            allocated = false;
        };
    }
    // What it answers gets the name that stands first.
    template <class Result, class... Args>
    void make(const char* verb, Result (*function)(Args...), void (*free)(void*) = nullptr) {
        story.verbs[verb] = [this, function, free](const ToldStory::Words& w) {
            // The new name must be free, else the old object would be lost. While making is set,
            // answer keeps the pointer instead of telling it, and the arguments are read from the
            // second word on: in "dictionary_new d" none are left.
            if (objects.contains(w[0]))
                return impossible();
            made = nullptr;
            making = true;
            call(function, w, 1);
            making = false;
            if (made)
                name(w[0], (std::remove_pointer_t<Result>*)made, free);
            else
                story.say("answers none");
        };
    }
    // The object named last belongs to the other one from then on, unless that refuses it.
    template <class Result, class... Args>
    void give(const char* name, Result (*function)(Args...)) {
        story.verbs[name] = [this, function](const ToldStory::Words& w) {
            // Empty words at the end are skipped to find the last name. An object can't be given
            // to itself or to something inside it: with "d/list" first and "d" last, nothing is
            // called.
            const auto last =
                std::find_if(w.rbegin(), w.rend(), [](auto& each) { return !each.empty(); });
            if (last == w.rend() || !objects.contains(*last) ||
                w[0].substr(0, w[0].find('/')) == *last)
                return impossible();
            // A nonzero answer counts as a refusal, and the object stays with the story. A
            // function that returns nothing leaves the 0, so it counts as having taken it. The
            // object is then forgotten, not freed, as its new owner does that.
            answered = 0;
            call(function, w, 0);
            if (!missing && !answered)
                objects.erase(*last);
        };
    }

public:
    // The name of an object.
    std::string called(const void* x) const {
        // Pointers are told by name because addresses would change from one run to the next. One
        // that belongs to no named object or piece is "something".
        if (!x)
            return "none";
        for (const auto& [name, each] : objects)
            if (each.x == x)
                return name;
        for (const auto& [name, piece] : s_pieces)
            if (piece == x)
                return name;
        return "something";
    }

protected:
    void impossible() { story.say("impossible"); }

    ToldStory story;
    std::function<void()> prepare, ended;  // before each title, after it
    std::function<std::string()> happened; // lines
    // What a story may name where a parameter is a method; a test fills it in.
    std::map<std::string, method> functions;

private:
    // Those that the program makes up are symbols, which stay. They come back once there are
    // enough.
    static void use_up_names() {
        for (int i = 0; i < 10010; ++i) {
            _dictionary* const d = dictionary_new();
            object_register(gensym("nobox"), symbol_unique(), d);
            object_free(d);
        }
    }

    struct Piece {
        object ob;
        symbol* name;
    };
    static void* new_piece(const std::string& name) {
        static zubclass* const type = [] {
            zubclass* const made = class_new(
                "piece", nullptr,
                (method) +
                    [](Piece* x) {
                        s_gone += std::string(x->name->name) + " is freed\n";
                        s_pieces.erase(x->name->name);
                    },
                sizeof(Piece), nullptr, 0);
            class_register(gensym("nobox"), made);
            return made;
        }();
        auto* const x = (Piece*)object_alloc(type);
        x->name = gensym(name.c_str());
        return s_pieces[name] = x;
    }
    // The pieces that are still alive, by name without the star; the text beside it collects those
    // freed since it was last told.
    static inline std::map<std::string, void*> s_pieces;
    static inline std::string s_gone;

    struct Named {
        void* x;
        std::type_index type;
        void (*free)(void*);
    };

    // The null pointer carries the types only and is never followed. The void* behind the last
    // argument gives that one a next type too, which Given asks for.
    template <class Result, class... Args>
    void call(Result (*function)(Args...), const ToldStory::Words& w, size_t first) {
        words = &w;
        at = first;
        missing = false;
        call_with(function, std::index_sequence_for<Args...>(),
                  (std::tuple<Args..., void*>*)nullptr);
    }
    template <class Function, size_t... I, class Types>
    void call_with(Function function, std::index_sequence<I...>, Types*);

    // When the words run out, the last one is given again for each further parameter, so there has
    // to be at least one.
    std::string take() { return (*words)[at < words->size() ? at++ : words->size() - 1]; }
    // Finds what a word stands for. On failure it sets missing, which keeps call_with from calling
    // the function, so a result that comes with it isn't used.
    void* object_of(const std::string& word, std::type_index type) {
        if (word == "null")
            return nullptr;
        // Pieces are for parameters that take any object. "*a" makes one if no "a" is alive; "a"
        // then means that piece, even before a named object.
        if (type == typeid(void*)) {
            if (word.starts_with("*") && !s_pieces.contains(word.substr(1)))
                return new_piece(word.substr(1));
            if (const auto piece = s_pieces.find(word); piece != s_pieces.end())
                return piece->second;
        }
        const size_t slash = word.find('/');
        const auto found = objects.find(word.substr(0, slash));
        if (found == objects.end()) {
            missing = true;
            return nullptr;
        }
        if (slash == word.npos) {
            // A void* on either side fits everything; otherwise the types have to be the same,
            // which keeps a story from passing the wrong kind of object.
            if (type != typeid(void*) && found->second.type != type &&
                found->second.type != typeid(void*))
                missing = true;
            return found->second.x;
        }
        void* x = found->second.x;
        // Goes down one key for each slash. For "d/a/b" it first takes "a" from d, which has to be
        // a dictionary, as more follows; then "b", which may also be an atom array because it is
        // the last.
        for (size_t from = slash; from != word.npos;) {
            const size_t next = word.find('/', from + 1);
            symbol* const key = gensym(word.substr(from + 1, next - from - 1).c_str());
            void* held = nullptr;
            if (!dictionary_entryisdictionary((_dictionary*)x, key) &&
                !(next == word.npos && dictionary_entryisatomarray((_dictionary*)x, key)))
                missing = true;
            else
                dictionary_getobject((_dictionary*)x, key, &held);
            if (missing || !held || !(x = held))
                return missing = true, nullptr;
            from = next;
        }
        // What lies inside a dictionary has no recorded type, so its class name tells which
        // pointer type it fits.
        const bool list = object_classname(x) == gensym("atomarray");
        if (type != typeid(void*) && type != (list ? typeid(_atomarray*) : typeid(_dictionary*)))
            missing = true;
        return x;
    }
    static std::string in_line(const std::string& text) {
        // Keeps a text of several lines on one, as the story is compared by lines.
        return readable(replaced(text, "\n", " | "));
    }
    template <class T> void answer(T result) {
        // Kept in addition to being told, since give reads it to learn whether the object was
        // refused.
        if constexpr (std::is_integral_v<T>)
            answered = (long)result;
        // Atoms and functions have no name to tell, so it is only said whether there are any.
        if constexpr (std::is_same_v<T, atom*> || std::is_same_v<T, method>)
            story.say(result ? "answers something" : "answers none");
        else if constexpr (std::is_arithmetic_v<T> || std::is_same_v<T, symbol*> ||
                           std::is_same_v<T, const char*> || std::is_same_v<T, char*>)
            story.say("answers " + in_line(shown(result)));
        else if constexpr (std::is_pointer_v<T>) {
            if (making)
                made = (void*)result;
            else
                story.say("answers " + called((void*)result));
        }
    }

    template <class T, class Next> struct Given;
    template <class T, class Next> friend struct Given;

    std::map<std::string, Named> objects;
    std::map<std::type_index, std::function<std::string(void*)>> shown_as;
    const ToldStory::Words* words = nullptr;
    size_t at = 0;
    bool missing = false, making = false, allocated = false;
    void* made = nullptr;
    long answered = 0;
    // Filled by a count, and used by the atoms that come right after it, so that one word serves
    // both parameters.
    std::vector<atom> list; // whose count was taken
    bool listed = false;
    long* count = nullptr; // of the atoms that come out
};

// An argument, by its type and that of the next one.
template <class T, class Next> struct CallStory::Given {
    static constexpr bool pointer = std::is_pointer_v<T>;
    using Pointed = std::remove_const_t<std::remove_pointer_t<T>>;
    static constexpr bool atoms = std::is_same_v<Pointed, atom> && pointer;
    // An integer right before atoms is taken for their number: for (long, atom*) the list `1 2
    // foo` gives 3 and the three atoms.
    static constexpr bool counts =
        std::is_integral_v<T> && (std::is_same_v<Next, atom*> || std::is_same_v<Next, const atom*>);
    static constexpr bool text = std::is_same_v<T, const char*>;
    // A pointer to a number or to another pointer that isn't const is a place to write into, such
    // as long* or atom**. It takes no word from the line; Held has the room for it.
    static constexpr bool result = pointer && !atoms && !text &&
                                   !std::is_const_v<std::remove_pointer_t<T>> &&
                                   (std::is_arithmetic_v<Pointed> || std::is_pointer_v<Pointed>);
    static constexpr bool function = std::is_same_v<T, method>;
    using Held = std::conditional_t<
        atoms, std::vector<atom>,
        std::conditional_t<text, std::string, std::conditional_t<result, Pointed, T>>>;

    explicit Given(CallStory& s) {
        if constexpr (counts) {
            s.list = read_atoms(s.take());
            s.listed = true;
            held = (T)s.list.size();
        } else if constexpr (atoms) {
            // If a count came just before, its list is used; else the atoms read a word of their
            // own.
            held = std::exchange(s.listed, false) ? s.list : read_atoms(s.take());
            // An empty list still gets one atom, so that the function receives a pointer to real
            // memory. The text is kept to see later whether the function changed anything.
            if (held.empty())
                held.resize(1), empty = true;
            before = describe(held);
        } else if constexpr (text) {
            held = s.take();
        } else if constexpr (function) {
            const auto found = s.functions.find(s.take());
            s.missing |= found == s.functions.end();
            held = found == s.functions.end() ? nullptr : found->second;
        } else if constexpr (result) {
            held = {};
        } else if constexpr (std::is_same_v<T, symbol*>) {
            const std::string word = s.take();
            held = word == "null" ? nullptr : gensym(word.c_str());
        } else if constexpr (pointer) {
            held = (T)s.object_of(s.take(), typeid(Pointed*));
        } else if constexpr (std::is_floating_point_v<T>) {
            held = (T)atof(s.take().c_str());
        } else {
            // Base 0 reads "0x10" as 16 and "010" as 8; a word that is no number gives 0.
            held = (T)strtoll(s.take().c_str(), nullptr, 0);
        }
    }
    static std::vector<atom> read_atoms(const std::string& text) {
        long count = 0;
        atom* found = nullptr;
        if (!text.empty())
            atom_setparse(&count, &found, text.c_str());
        const std::vector<atom> all(found, found + count);
        sysmem_freeptr(found);
        return all;
    }
    // For atoms, texts and results the pointer leads into held, so this object has to stay where
    // it is until tell has run.
    T value() {
        if constexpr (atoms)
            return held.data();
        else if constexpr (text)
            return held == "null" ? nullptr : held.c_str();
        else if constexpr (result)
            return (T)&held;
        else
            return held;
    }
    void tell(CallStory& s, bool allocated) {
        // A result of 8 bytes may be the number of the atoms that come out after it, so it is
        // remembered for them. For (long*, atom**) the list is told with that length; without such
        // a number it is told as empty.
        if constexpr (result && std::is_integral_v<Pointed>)
            s.count = sizeof(Pointed) == 8 ? (long*)&held : nullptr;
        if constexpr (atoms && !std::is_const_v<std::remove_pointer_t<T>>) {
            if (const std::string now = describe(held); now != before)
                s.story.say("atoms " + now);
        } else if constexpr (result) {
            if constexpr (std::is_same_v<Pointed, atom*>) {
                s.story.say("atoms " + (held ? describe(s.count ? *s.count : 0, held) : "none"));
                if (allocated)
                    sysmem_freeptr(held);
            } else if constexpr (std::is_arithmetic_v<Pointed> ||
                                 std::is_same_v<Pointed, symbol*> ||
                                 std::is_same_v<Pointed, const char*>) {
                s.story.say("result " + in_line(shown(held)));
            } else {
                s.story.say("result " + s.called((void*)held));
            }
        }
    }
    Held held;
    std::string before;
    bool empty = false;
};

template <class Function, size_t... I, class Types>
void CallStory::call_with(Function function, std::index_sequence<I...>, Types*) {
    // The braces are needed: they make the arguments be built from left to right, while
    // parentheses would leave the order open and words could go to the wrong parameter.
    std::tuple<Given<std::tuple_element_t<I, Types>, std::tuple_element_t<I + 1, Types>>...> all{
        Given<std::tuple_element_t<I, Types>, std::tuple_element_t<I + 1, Types>>(*this)...};
    // Checked once all arguments are read, so a name that isn't known keeps the function from
    // running at all.
    if (missing)
        return impossible();
    using Result = decltype(function(std::declval<std::tuple_element_t<I, Types>>()...));
    if constexpr (std::is_void_v<Result>)
        function(std::get<I>(all).value()...);
    else
        answer(function(std::get<I>(all).value()...));
    // Cleared so that a number from an earlier call isn't used. The results are told from left to
    // right, so a count has to stand before its atoms.
    count = nullptr;
    (std::get<I>(all).tell(*this, allocated), ...);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

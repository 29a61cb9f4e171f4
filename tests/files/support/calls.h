// Stories of calls: each line names an exported function and what it is given, and below it stands
// all that it answered, wrote into its results, posted, and changed on disk and in the search path.
//
//     path_getname a/b
//       answers 0
//       "b"
//       folder ~/a
//
// "~" is the test's folder, "null" a null pointer, "#5" the identifier 5, "TEXT,JSON" a list of
// types, and ` ` an empty text. Results that stay as they were aren't told.
#pragma once

#include "files/paths/fileref.h"
#include "files/paths/pathobject.h"
#include "tests/files/support/patchers.h"
#include "tests/support/toldstory.h"
#include "zub/object.h"
#include "zub/symbol.h"

#include <tuple>
#include <type_traits>
#include <utility>
#include <vector>

class CallStories : public PatcherFilesTest {
protected:
    void SetUp() override;

    // In a process of its own: what other tests have left doesn't count.
    void tell(const std::string& file);

    // `named`: the first text that the function writes to holds a name before.
    template <class Result, class... Args>
    void add(const char* name, Result (*function)(Args...), bool named = false) {
        story.verbs[name] = [this, function, named](const ToldStory::Words& given) {
            words = &given;
            next = 0;
            takes_name = named;
            std::tuple<Given<Args>...> arguments{Given<Args>(*this)...};
            const auto call = [&](auto&... each) { return function(each.value()...); };
            if constexpr (std::is_void_v<Result>)
                std::apply(call, arguments);
            else
                answer(std::apply(call, arguments));
            std::apply([this](auto&... each) { (each.tell(*this), ...); }, arguments);
        };
    }
    // Whose answer is a folder.
    template <class... Args> void add_folder(const char* name, t_pathid (*function)(Args...)) {
        add(name, function);
        story.verbs[name] = [this, act = story.verbs[name]](const ToldStory::Words& given) {
            answers_folder = true;
            act(given);
            answers_folder = false;
        };
    }

    std::string masked(std::string text) const;         // with "~" for the test's folder
    std::string in_line(const std::string& text) const; // the same, of several lines
    std::string named(t_pathid id) const;
    t_pathid folder_of(const std::string& word); // also of one that was there before
    void wait_for_notices();                     // of all changes of files that were made
    static std::string typed(uint32_t type);
    static std::string dated(uint64_t number); // "now" for dates around now
    static void log(const std::string& line);  // what the story tells of the present line

    ToldStory story;
    std::vector<std::string> settings; // files of the settings that belong to the state

private:
    template <class T> struct Given;
    template <class T> friend struct Given;

    std::string take() { return (*words)[next < words->size() ? next++ : 0]; }
    std::string take_text(); // with the test's folder for "~"
    template <class T> void answer(T result) {
        if constexpr (std::is_same_v<T, const char*>)
            story.say("answers \"" + masked(result) + "\"");
        else if constexpr (std::is_same_v<T, symbol*>)
            story.say("answers \"" + std::string(result ? result->name : "(null)") + "\"");
        else if constexpr (std::is_same_v<T, void*>) { // an object, which isn't kept
            story.say(result ? "answers an object" : "answers none");
            if (result)
                object_free(result);
        } else if constexpr (std::is_same_v<T, uint64_t>)
            story.say("answers " + dated(result));
        else if constexpr (std::is_same_v<T, uint32_t>)
            story.say("answers " + typed(result));
        else if (answers_folder)
            story.say("answers " + named((t_pathid)result));
        else
            story.say("answers " + std::to_string(result));
    }
    ToldStory::State files() const;

    const TestFolder beside; // whose changes are told after all earlier ones
    std::map<std::string, t_pathid> folders;
    long opened = 0; // files that are open at the beginning
    const ToldStory::Words* words = nullptr;
    size_t next = 0;
    bool takes_name = false, answers_folder = false;
    short types = 0; // in the list that was given last
};

template <class T> struct CallStories::Given { // a number
    explicit Given(CallStories& c) : number((T)strtoll(c.take().c_str(), nullptr, 0)) {}
    T value() { return number; }
    void tell(CallStories&) {}
    T number;
};

template <> struct CallStories::Given<char> { // a number, or a sign as it is
    explicit Given(CallStories& c) {
        const std::string word = c.take();
        sign = word.empty() || isdigit(word[0]) ? (char)atoi(word.c_str()) : word[0];
    }
    char value() { return sign; }
    void tell(CallStories&) {}
    char sign;
};

template <> struct CallStories::Given<t_pathid> { // a folder, or how many types there are
    explicit Given(CallStories& c)
        : number(c.types >= 0 ? std::exchange(c.types, (short)-1) : c.folder_of(c.take())) {}
    t_pathid value() { return number; }
    void tell(CallStories&) {}
    t_pathid number;
};

template <> struct CallStories::Given<uint32_t> {
    explicit Given(CallStories& c) {
        const std::string word = c.take();
        type = word.empty() || word == "0" ? 0 : type_code(word.c_str());
    }
    uint32_t value() { return type; }
    void tell(CallStories&) {}
    uint32_t type;
};

template <> struct CallStories::Given<const uint32_t*> {
    explicit Given(CallStories& c) {
        std::string word = c.take();
        for (size_t at; !word.empty(); word.erase(0, at == word.npos ? at : at + 1))
            types.push_back(type_code(word.substr(0, at = word.find(',')).c_str()));
        c.types = (short)types.size();
    }
    const uint32_t* value() { return types.empty() ? nullptr : types.data(); }
    void tell(CallStories&) {}
    std::vector<uint32_t> types;
};

template <> struct CallStories::Given<const char*> {
    explicit Given(CallStories& c) : text(c.take_text()) {}
    const char* value() { return text == "null" ? nullptr : text.c_str(); }
    void tell(CallStories&) {}
    std::string text;
};

template <> struct CallStories::Given<symbol*> {
    explicit Given(CallStories& c) : name(gensym(c.take_text().c_str())) {}
    symbol* value() { return name; }
    void tell(CallStories&) {}
    symbol* name;
};

template <> struct CallStories::Given<char*> {
    explicit Given(CallStories& c)
        : before(std::exchange(c.takes_name, false) ? c.take_text() : "(as before)"),
          text(before.begin(), before.end()) {
        text.resize(PATH_NAME_SIZE);
    }
    char* value() { return text.data(); }
    void tell(CallStories& c) {
        if (text.data() != before)
            c.story.say("\"" + c.masked(text.data()) + "\"");
    }
    std::string before;
    std::vector<char> text;
};

template <> struct CallStories::Given<symbol**> {
    explicit Given(CallStories&) {}
    symbol** value() { return &name; }
    void tell(CallStories& c) {
        if (name)
            c.story.say("\"" + c.masked(name->name) + "\"");
    }
    symbol* name = nullptr;
};

template <> struct CallStories::Given<t_pathid*> {
    explicit Given(CallStories&) {}
    t_pathid* value() { return &id; }
    void tell(CallStories& c) {
        if (id != before)
            c.story.say("folder " + c.named(id));
    }
    static constexpr t_pathid before = 12345;
    t_pathid id = before;
};

template <> struct CallStories::Given<uint32_t*> {
    explicit Given(CallStories&) {}
    uint32_t* value() { return &type; }
    void tell(CallStories& c) {
        if (type != before)
            c.story.say("type " + typed(type));
    }
    static constexpr uint32_t before = 12345;
    uint32_t type = before;
};

template <class T> struct NumberResult {
    T* value() { return &number; }
    static constexpr T before = 12345;
    T number = before;
};

template <> struct CallStories::Given<uint64_t*> : NumberResult<uint64_t> {
    explicit Given(CallStories&) {}
    void tell(CallStories& c) {
        if (number != before)
            c.story.say("number " + dated(number));
    }
};

template <> struct CallStories::Given<long*> : NumberResult<long> {
    explicit Given(CallStories&) {}
    void tell(CallStories& c) {
        if (number != before)
            c.story.say("number " + std::to_string(number));
    }
};

template <> struct CallStories::Given<fileinfo*> {
    explicit Given(CallStories&) {}
    fileinfo* value() { return &info; }
    void tell(CallStories& c) {
        c.story.say("info " + typed(info.type) + " " + typed(info.creator) + " " +
                    std::to_string(info.flags));
    }
    fileinfo info{1, 2, 3};
};

template <> struct CallStories::Given<const fileinfo*> { // TYPE,CREATOR
    explicit Given(CallStories& c) {
        const std::string word = c.take();
        info = {type_code(word.substr(0, 4).c_str()), type_code(word.substr(5).c_str()), 0};
    }
    const fileinfo* value() { return &info; }
    void tell(CallStories&) {}
    fileinfo info;
};

template <> struct CallStories::Given<sysfile**> { // what it reads, or where it writes "new"
    explicit Given(CallStories&) {}
    sysfile** value() { return &file; }
    void tell(CallStories& c);
    sysfile* file = nullptr;
};

template <> struct CallStories::Given<sysmem_handle> {
    explicit Given(CallStories& c);
    sysmem_handle value() { return text; }
    void tell(CallStories&) { sysmem_freehandle(text); }
    sysmem_handle text;
};

template <> struct CallStories::Given<void*> { // no owner
    explicit Given(CallStories&) {}
    void* value() { return nullptr; }
    void tell(CallStories&) {}
};

template <> struct CallStories::Given<pathcache_fast*> { // that of the search path
    explicit Given(CallStories&) {}
    pathcache_fast* value() { return path_getcache(); }
    void tell(CallStories&) {}
};

template <> struct CallStories::Given<pathlink*> {
    explicit Given(CallStories& c);
    pathlink* value() { return list; }
    void tell(CallStories&) {}
    pathlink* list;
};

template <> struct CallStories::Given<pathlink**> {
    explicit Given(CallStories& c);
    pathlink** value() { return list; }
    void tell(CallStories&) {}
    pathlink** list;
};

template <> struct CallStories::Given<_atomarray*> { // "a,b"
    explicit Given(CallStories& c);
    _atomarray* value() { return list; }
    void tell(CallStories&);
    _atomarray* list;
};

template <> struct CallStories::Given<pathobject*> {
    explicit Given(CallStories& c) : record() {
        if (const t_pathid id = c.folder_of(c.take()))
            pathobject_frompath(&record, id);
        before = record.ref.folder;
    }
    pathobject* value() { return &record; }
    void tell(CallStories& c) {
        if (record.ref.folder != before)
            c.story.say("folder " + c.masked(pathobject_diskpath(&record)));
    }
    pathobject record;
    const folderplace* before;
};

template <> struct CallStories::Given<const pathobject*> : Given<pathobject*> {
    using Given<pathobject*>::Given;
};

template <> struct CallStories::Given<fileref*> { // by its path name; "-" doesn't follow links
    explicit Given(CallStories& c) : ref() {
        const std::string name = c.take_text();
        if (name.starts_with("-"))
            fileref_fromstring_no_alias_resolution(&ref, name.c_str() + 1);
        else if (!name.empty())
            fileref_fromstring(&ref, name.c_str());
    }
    fileref* value() { return &ref; }
    void tell(CallStories& c);
    fileref ref;
};

template <> struct CallStories::Given<const fileref*> : Given<fileref*> {
    using Given<fileref*>::Given;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

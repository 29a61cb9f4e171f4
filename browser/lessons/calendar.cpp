#include "browser/lessons/calendar.h"

#include "browser/lessons/calendarevents.h"
#include "browser/windows/calendar/calendarwindow.h"
#include "browser/windows/saveastemplate/saveastemplatewindow.h"
#include "files/paths/filestamp.h"
#include "files/userfolders/preferencefolder.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/startupclasses.h"
#include "zub/atom.h"
#include "zub/dictionary.h"
#include "zub/dictionary_files.h"
#include "zub/fileformat.h"
#include "zub/filekind.h"
#include "zub/nametab.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <map>

static constexpr char file_name[] = "zubcalendar.json";

namespace {
struct calendarday {
    dayevents events;
    dayevents away; // of files whose folder isn't there now, such as a disk: only kept
};
} // namespace

struct calendar {
    object header;
    std::map<std::string, calendarday>* days; // by date key, which is the order of time
    int8_t dirty;
    int8_t unreadable; // the file that is there: it must not be lost
};

static zubclass* s_class;
static calendar* s_calendar;
static FileStamp s_stamp; // of the file as it was read or written last

// --- Dates

symbol* calendar_getdatekey(const datetime* date) {
    char text[48];
    snprintf(text, sizeof text, "%d-%02d-%02d", date->year, date->month, date->day);
    return gensym(text);
}

static int64_t noon_of(const std::string& key) {
    datetime date{};
    if (sscanf(key.c_str(), "%d-%d-%d", &date.year, &date.month, &date.day) != 3)
        return 0;
    date.hour = 12;
    return (int64_t)systime_datetoseconds(&date);
}

namespace {
struct agerange {
    const char* name;
    int first, last; // days before now
};
constexpr agerange s_ages[calendar_ages] = {
    {"today", 0, 0},       {"yesterday", 1, 1},    {"2daysago", 2, 2},        {"3daysago", 3, 3},
    {"4daysago", 4, 4},    {"5daysago", 5, 5},     {"6daysago", 6, 6},        {"7daysago", 7, 7},
    {"last2weeks", 7, 13}, {"last30days", 14, 29}, {"morethan30days", 0, -1},
};
} // namespace

symbol* calendar_getage(long index) {
    return index >= 0 && index < calendar_ages ? gensym(s_ages[index].name) : nullptr;
}

static std::vector<datetime> dates_of(const symbol* age) {
    std::vector<datetime> dates;
    datetime now;
    systime_datetime(&now);
    for (const agerange& each : s_ages)
        for (int days = each.first; age == gensym(each.name) && days <= each.last; ++days) {
            datetime date = now; // a day isn't always 24 hours long
            date.day -= days;
            systime_secondstodate(systime_datetoseconds(&date), &dates.emplace_back());
        }
    return dates;
}

void calendar_rangetodatetimes(symbol* age, long* count, datetime** dates) {
    const std::vector<datetime> found = dates_of(age);
    *count = 0;
    *dates =
        found.empty() ? nullptr : (datetime*)sysmem_newptr((long)(found.size() * sizeof(datetime)));
    if (*dates) {
        std::copy(found.begin(), found.end(), *dates);
        *count = (long)found.size();
    }
}

// --- Events

static const dayevents& events_of(const calendar* x, const datetime& date) {
    static const dayevents none;
    if (!x)
        return none;
    const auto found = x->days->find(calendar_getdatekey(&date)->name);
    return found == x->days->end() ? none : found->second.events;
}

const dayevents& calendar_getday(const datetime& date) {
    return events_of(s_calendar, date);
}

long calendar_numitemsinrange(calendar* x, symbol* age) {
    size_t count = 0;
    for (const datetime& date : dates_of(age))
        count += events_of(x, date).size();
    return (long)count;
}

void calendar_getnthiteminrange(calendar* x, symbol* age, long n, datedevent** event) {
    if (n < 0)
        return;
    auto left = (size_t)n;
    for (const datetime& date : dates_of(age)) {
        const dayevents& events = events_of(x, date);
        if (left < events.size()) {
            *event = events[left].get();
            return;
        }
        left -= events.size();
    }
}

long calendar_getdaystate(const datetime* date) {
    const dayevents& events = calendar_getday(*date);
    if (events.empty())
        return DAYSTATE_NOTHING;
    const auto completed = [](const auto& each) { return each->kind == "completed_lesson"_sym; };
    return std::any_of(events.begin(), events.end(), completed) ? DAYSTATE_SUCCESS
                                                                : DAYSTATE_ACTIVITY;
}

long calendar_todayisspecial() {
    datetime now;
    systime_datetime(&now);
    return calendar_getdaystate(&now);
}

static bool split_pathname(const std::string& pathname, t_pathid* folder, char* name) {
    *folder = 0;
    *name = 0;
    return pathname.size() < PATH_NAME_SIZE && !path_frompathname(pathname.c_str(), folder, name) &&
           *folder && *name;
}

void calendar_openfile(const std::string& pathname, symbol* type) {
    char name[PATH_NAME_SIZE];
    t_pathid folder;
    uint32_t filetype = 0;
    fileformat_symtofiletype(type, &filetype);
    if (split_pathname(pathname, &folder, name) && path_exists(folder, name))
        recent_openfile(name, folder, filetype);
}

// Takes the one out that has the same file and type. Null when there is none.
static dayevents::iterator find_same(dayevents& events, const datedevent& event) {
    return std::find_if(events.begin(), events.end(), [&](const auto& each) {
        return each->pathname == event.pathname && each->type == event.type;
    });
}

static std::unique_ptr<datedevent> take_same(dayevents& events, const datedevent& event) {
    const auto found = find_same(events, event);
    if (found == events.end())
        return nullptr;
    std::unique_ptr<datedevent> taken = std::move(*found);
    events.erase(found);
    return taken;
}

static bool is_there(const datedevent& event) {
    char name[PATH_NAME_SIZE];
    t_pathid folder;
    return split_pathname(event.pathname, &folder, name);
}

symbol* calendar_getfilekind(datedevent* event) {
    char name[PATH_NAME_SIZE];
    t_pathid folder;
    if (!event->filekind) {
        event->filekind = "file"_sym;
        if (split_pathname(event->pathname, &folder, name))
            filekind_getname(name, folder, &event->filekind);
    }
    return event->filekind;
}

void calendar_addevent(const char* pathname, const char* name, symbol* type, symbol* kind) {
    if (recent_initializing())
        return;
    if (!s_calendar)
        calendar_init();
    if (!s_calendar)
        return;
    datetime now;
    systime_datetime(&now);
    auto event = std::make_unique<datedevent>(
        datedevent{(int64_t)systime_datetoseconds(&now), kind, pathname, name, type, nullptr});
    if (!is_there(*event))
        return;
    calendarday& today = (*s_calendar->days)[calendar_getdatekey(&now)->name];
    take_same(today.away, *event);
    std::unique_ptr<datedevent> former = take_same(today.events, *event);
    // What was completed today stays so, at that time, when somebody looks at it again.
    const bool stays = former && former->kind == "completed_lesson"_sym && kind == "lesson"_sym;
    today.events.push_back(std::move(stays ? former : event));
    s_calendar->dirty = 1;
    calendar_autosave();
}

long calendar_search(const char* filename, symbol* type, long flags, datetime* date,
                     symbol** kind) {
    const symbol* const wanted = flags & CALENDAR_PREFER_KIND && kind ? *kind : nullptr;
    if (kind)
        *kind = nullptr;
    if (date)
        *date = {};
    if (!s_calendar)
        return 0;
    std::vector<const dayevents*> days;
    for (const auto& [key, day] : *s_calendar->days)
        days.push_back(&day.events);
    if (!(flags & CALENDAR_OLDEST_FIRST))
        std::reverse(days.begin(), days.end());
    long known = 0;
    for (const dayevents* const day : days) {
        const auto found = std::find_if(day->begin(), day->end(), [=](const auto& each) {
            char last[PATH_NAME_SIZE];
            path_lastname(each->pathname.c_str(), last);
            return each->type == type && !strcmp(last, filename);
        });
        if (found == day->end())
            continue;
        known = 1;
        if (kind)
            *kind = (*found)->kind;
        if (date)
            systime_secondstodate((uint64_t)(*found)->time, date);
        if (!wanted || (*found)->kind == wanted)
            break;
    }
    return known;
}

// --- The file

static _dictionary* to_dictionary(const datedevent& event) {
    _dictionary* const d = dictionary_new();
    dictionary_appendstring(d, "timestring"_sym, std::to_string(event.time).c_str());
    dictionary_appendstring(d, "pathname"_sym, event.pathname.c_str());
    dictionary_appendstring(d, "name"_sym, event.name.c_str());
    dictionary_appendsym(d, "kind"_sym, event.kind);
    dictionary_appendsym(d, "type"_sym, event.type);
    return d;
}

static _dictionary* calendar_todictionary(const calendar* x) {
    _dictionary* const d = dictionary_new();
    for (const auto& [key, day] : *x->days) {
        std::vector<atom> atoms;
        for (const dayevents* const events : {&day.events, &day.away})
            for (const auto& each : *events)
                atom_setobj(&atoms.emplace_back(), to_dictionary(*each));
        dictionary_appendatoms(d, gensym(key.c_str()), (long)atoms.size(), atoms.data());
    }
    return d;
}

// The file that can't be read makes room for a new one, and stays for whoever can mend it.
static bool keep_unreadable(t_pathid folder) {
    std::string name = "zubcalendar-unreadable.json";
    for (int i = 2; path_exists(folder, name.c_str()); ++i)
        name = "zubcalendar-unreadable-" + std::to_string(i) + ".json";
    return !path_exists(folder, file_name) || !path_renamefile(file_name, folder, name.c_str());
}

static std::string text_at(_dictionary* d, symbol* key) {
    atom value{};
    const char* text = nullptr;
    if (!dictionary_getstring(d, key, &text) && text)
        return text;
    return !dictionary_getatom(d, key, &value) && value.type == ATYPE_SYM
               ? atom_getsym(&value)->name
               : "";
}

static std::unique_ptr<datedevent> read_event(_dictionary* d, const std::string& key) {
    auto event = std::make_unique<datedevent>();
    long time = 0;
    dictionary_getlong(d, "time"_sym, &time);
    event->time = time;
    if (const std::string text = text_at(d, "timestring"_sym); !text.empty())
        event->time = strtoll(text.c_str(), nullptr, 10);
    if (event->time <= 0)
        event->time = noon_of(key);
    event->pathname = text_at(d, "pathname"_sym);
    event->name = text_at(d, "name"_sym);
    event->kind = gensym(text_at(d, "kind"_sym).c_str());
    event->type = gensym(text_at(d, "type"_sym).c_str());
    return event;
}

// Each file has one event a day: that of its completion, else the one that is known.
static void add(calendarday& day, std::unique_ptr<datedevent> event) {
    for (dayevents* const events : {&day.events, &day.away})
        if (const auto known = find_same(*events, *event); known != events->end()) {
            if (event->kind == "completed_lesson"_sym && (*known)->kind != event->kind)
                *known = std::move(event);
            return;
        }
    (is_there(*event) ? day.events : day.away).push_back(std::move(event));
}

static void calendar_fromdictionary(calendar* x, _dictionary* d) {
    for (symbol* const each : keys_of(d)) {
        long entries = 0;
        atom* atoms = nullptr;
        if (dictionary_getatoms(d, each, &entries, &atoms) || entries < 1)
            continue;
        const std::string key = each->name;
        calendarday& day = (*x->days)[key];
        for (long k = 0; k < entries; ++k) {
            auto* const entry = (_dictionary*)atom_getobjclass(atoms + k, "dictionary"_sym);
            auto event = entry ? read_event(entry, key) : nullptr;
            if (event && !event->pathname.empty())
                add(day, std::move(event));
        }
    }
}

static void read_file(calendar* x, t_pathid folder) {
    _dictionary* d = nullptr;
    s_stamp = filestamp(file_name, folder);
    if (!path_exists(folder, file_name))
        return;
    dictionary_read(file_name, folder, &d);
    x->unreadable = !d;
    if (d)
        calendar_fromdictionary(x, d);
    object_free(d);
}

void calendar_autosave() {
    calendar* const x = s_calendar;
    if (!x || !x->dirty)
        return;
    t_pathid folder = 0;
    const bool writes = !preferences_savefolder(file_name, &folder);
    if (writes && filestamp(file_name, folder) != s_stamp) // another running program has written it
        read_file(x, folder);
    if (writes && (!x->unreadable || keep_unreadable(folder))) {
        x->unreadable = 0;
        _dictionary* const d = calendar_todictionary(x);
        x->dirty = dictionary_write(d, file_name, folder) != 0; // the next event tries again
        s_stamp = filestamp(file_name, folder);
        object_free(d);
    }
    object_notify(x, "modified"_sym, nullptr);
}

void calendar_open() {
    t_pathid folder = 0;
    if (s_calendar || preferences_path(nullptr, 1, &folder))
        return;
    s_calendar = (calendar*)object_new("nobox"_sym, "calendar"_sym);
    if (!s_calendar)
        return;
    object_register("nobox"_sym, symbol_unique(), s_calendar);
    read_file(s_calendar, folder);
}

calendar* calendar_get() {
    return s_calendar;
}

// --- The class

static void* calendar_new() {
    auto* const x = (calendar*)object_alloc(s_class);
    if (x)
        x->days = new std::map<std::string, calendarday>;
    return x;
}

static void calendar_free(calendar* x) {
    if (s_calendar == x)
        s_calendar = nullptr;
    delete x->days;
}

static void calendar_initclass() {
    if (s_class)
        return;
    zubclass* const c = class_new("calendar", (method)calendar_new, (method)calendar_free,
                                  sizeof(calendar), nullptr, 0);
    class_addmessages(c, {
                             {"numitemsinrange", (method)calendar_numitemsinrange},
                             {"getnthiteminrange", (method)calendar_getnthiteminrange},
                         });
    class_register("nobox"_sym, c);
    s_class = c;
}

void calendar_init() {
    calendar_initclass();
    calendarwindow_initclass();
    saveastemplatewindow_initclass();
    calendar_open();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

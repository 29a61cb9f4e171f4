/*
 * Turns undo steps, and the two stacks that hold them, into dictionaries and these into the JSON
 * text of log records, and makes steps from such records again. append_command walks both lists of
 * a step and lets StepRecord build one record per message; PlainStep does the same from a small
 * copy, so that text_of_step can leave the text for later. On the way back, LogReader takes one
 * record after another from a file, and undomanager_fromdictionary refills the stacks through
 * undoable_command_new_fromdictionary. The keys written on the first path are those that the
 * second looks for, so they have to change together.
 */
#include "patcher/editing/editorlog_format.h"

#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/editing/controller.h"
#include "patcher/editing/newobjects.h"
#include "patcher/patcher.h"
#include "patcher/saving/longtext.h"
#include "patcher/saving/patcherfile.h"
#include "zub/atom.h"
#include "zub/dictionary.h"
#include "zub/json.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/zubstring.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <memory>
#include <utility>
#include <vector>

// --- Steps

namespace {

// The record of one, message by message.
class StepRecord {
public:
    // The objects in the arguments are copied (KFLAG_CLONE), belong to the step still (KFLAG_REF),
    // or to the record from now on (KFLAG_OBJ).
    void add(bool undo, symbol* message, long count, atom* arguments, long objects,
             bool withbefore) {
        _dictionary* const record = new_record();
        if (!record)
            return;
        dictionary_appendsym(record, "message"_sym, message);
        if (withbefore)
            dictionary_appendlong(record, "withbefore"_sym, 1);
        dictionary_appendatoms_flags(record, "arguments"_sym, count, arguments, objects);
        // `undo` is the index: false is 0, the messages that do the step, and true is 1, those
        // that undo it. Records stay in the order in which they are added, which is the order of
        // the step's lists.
        atom_setobj(&messages[undo].emplace_back(), record);
    }
    void finish(_dictionary* d, const char* name, symbol* kind, symbol* category,
                long serialnumber) {
        dictionary_appendstring(d, "name"_sym, name);
        // An empty kind or category is left out of the record. Both symbols must be there, as
        // their names are read without a check.
        if (*kind->name)
            dictionary_appendsym(d, "kind"_sym, kind);
        if (*category->name)
            dictionary_appendsym(d, "category"_sym, category);
        dictionary_appendlong(d, "serialnumber"_sym, serialnumber);
        add_records(d, "do_invocations"_sym, (long)messages[0].size(), messages[0].data());
        add_records(d, "undo_invocations"_sym, (long)messages[1].size(), messages[1].data());
    }

private:
    std::vector<atom> messages[2]; // do, undo
};

// A step that says of boxes and cords only which ones they are, as one that moves thousands does.
// Copying it takes a fraction of the time in which its text is made.
class PlainStep {
public:
    // False when an argument is an object that take_box can't reduce. Some words may have been
    // taken by then, so the copy is of no use and has to be dropped. The name is copied as text,
    // so that record() needs nothing of the step itself.
    bool take(const undoable_command* x) {
        name = x->name;
        kind = x->kind;
        category = x->category;
        serialnumber = x->serialnumber;
        return take(x->do_list, messages[0]) && take(x->undo_list, messages[1]);
    }
    _dictionary* record() const {
        _dictionary* const d = new_record();
        if (!d)
            return nullptr;
        StepRecord step;
        // Runs on through both lists and isn't reset between them, as take() put all words in one
        // row, first those of do_list. With two messages of 2 and 1 words to do and one of 2 to
        // undo, the ends are 2, 3 and 5, and the messages get words 0 to 1, 2, and 3 to 4.
        size_t next = 0;
        std::vector<atom> atoms;
        for (const bool undo : {false, true})
            for (const Message& each : messages[undo]) {
                atoms.clear();
                for (; next < each.end; ++next)
                    atoms.push_back(atom_of(words[next]));
                // KFLAG_OBJ, because atom_of has just made the box dictionaries for this record
                // and nobody else holds them.
                step.add(undo, each.name, (long)atoms.size(), atoms.data(), KFLAG_OBJ, false);
            }
        step.finish(d, name.c_str(), kind, category, serialnumber);
        return d;
    }

private:
    struct Word {
        // The box's id as a symbol when `type` is set, otherwise the argument as it was.
        atom value;
        symbol* type; // of the box with that id; null for what is no box
    };
    struct Message {
        symbol* name;
        // One past its last word, counted from the start of `words` and not from that of the
        // message. A message without arguments has the same end as the one before it.
        size_t end; // of its words
    };

    bool take(const _linklist* list, std::vector<Message>& taken) {
        for (const linklistelem* e = list->head; e; e = e->next) {
            const auto* const each = (const invocation*)e->thing;
            for (long i = 0; i < each->count; ++i) {
                Word word{each->atoms[i], nullptr};
                // Numbers and symbols are taken as they are. An object must become an id here, as
                // a pointer to it could outlive what it points to.
                if (word.value.type == ATYPE_OBJ && !take_box(word))
                    return false;
                words.push_back(word);
            }
            taken.push_back({each->message, words.size()});
        }
        return true;
    }
    static bool take_box(Word& word) {
        symbol* id = nullptr;
        if (!atomisdictionary(&word.value))
            return false;
        auto* const d = (_dictionary*)word.value.value.as_obj;
        // Exactly these two entries, since record() can bring back no others. A dictionary with
        // "type", "id" and a third entry is refused, so the step is told in full instead of losing
        // that entry.
        if (dictionary_getentrycount(d) != 2 || dictionary_getsym(d, "type"_sym, &word.type) ||
            dictionary_getsym(d, "id"_sym, &id))
            return false;
        atom_setsym(&word.value, id);
        return true;
    }
    static atom atom_of(const Word& word) {
        atom a = word.value;
        // A symbol among the arguments looks just like an id here. Only the type tells which of
        // them has to become a dictionary again.
        if (!word.type)
            return a;
        _dictionary* const box = new_record();
        if (box) {
            dictionary_appendsym(box, "type"_sym, word.type);
            dictionary_appendsym(box, "id"_sym, word.value.value.as_sym);
        }
        atom_setobj(&a, box);
        return a;
    }

    std::string name;
    symbol *kind = nullptr, *category = nullptr;
    long serialnumber = 0;
    std::vector<Message> messages[2]; // do, undo
    std::vector<Word> words;
};

} // namespace

// `objects` says whose the objects in the arguments are, as for StepRecord::add: KFLAG_CLONE for a
// dictionary that may outlive the step, KFLAG_REF for one that is used up before the step can
// change. The call of record_waitingboxes has to stay ahead of the loop that reads the arguments.
static void append_command(const undoable_command* x, _dictionary* d, long objects) {
    record_waitingboxes();
    StepRecord step;
    for (const bool undo : {false, true})
        for (const linklistelem* e = (undo ? x->undo_list : x->do_list)->head; e; e = e->next) {
            const auto* const each = (const invocation*)e->thing;
            step.add(undo, each->message, each->count, each->atoms, objects, each->withbefore);
        }
    step.finish(d, x->name, x->kind, x->category, x->serialnumber);
}

void undoable_command_appendtodictionary(const undoable_command* x, _dictionary* d) {
    main_thread_only();
    append_command(x, d, KFLAG_CLONE);
}

// The id of a patcher inside may be another one's by now, so the way there counts.
static void forget_patcherid(const atom& moniker) {
    // Only where there is a way to follow instead: without "way" the id is all that leads to the
    // patcher, so it stays, as do the ids of boxes. The atom is const, but the dictionary behind
    // it is changed in place.
    auto* const d = atomisdictionary(&moniker) ? (_dictionary*)atom_getobj(&moniker) : nullptr;
    if (d && dictionary_hasentry(d, "way"_sym) && text_at(d, "type"_sym) == "jpatcher"_sym)
        dictionary_deleteentry(d, "id"_sym);
}

// Symbols are texts in the record. Those that are too long for one had been strings.
static Arguments read_arguments(_dictionary* record) {
    // The strings are asked for as strings (the 0), since is_longtext has to see them before they
    // become symbols. They are replaced in `all`, a copy of the row, so the record's own atoms
    // stay as they were. Without arguments the row is empty.
    long count = 0;
    atom* atoms = nullptr;
    dictionary_getatoms_ext(record, "arguments"_sym, 0, &count, &atoms);
    std::vector<atom> all(atoms, atoms + count);
    for (atom& each : all)
        if (atomisstring(&each) && !is_longtext(each))
            atom_setsym(&each, gensym(string_getptr((_string*)atom_getobj(&each))));
    return Arguments().add_copies(count, all.data());
}

// Appends in the order of the records, so the messages run as they did in the step that was told.
// A record that is no dictionary or has no "message" is passed over, and the others are still
// read.
static void read_invocations(_dictionary* d, symbol* key, _linklist* list, void* receiver) {
    long count = 0;
    atom* records = nullptr;
    dictionary_getatoms(d, key, &count, &records);
    for (long i = 0; i < count; ++i) {
        symbol* message = nullptr;
        if (!atomisdictionary(records + i))
            continue;
        auto* const record = (_dictionary*)records[i].value.as_obj;
        if (dictionary_getsym(record, "message"_sym, &message))
            continue;
        Arguments copies = read_arguments(record);
        std::for_each(copies.data(), copies.data() + copies.count(), forget_patcherid);
        invocation* const made = copies.send_to((jpatchercontroller*)receiver, message);
        if (made)
            made->withbefore = dictionary_hasentry(record, "withbefore"_sym) != 0;
        linklist_append(list, made);
    }
}

// `receiver` has to be a jpatchercontroller: the messages are addressed to it. Null only when no
// command could be made; a dictionary without any of the entries gives a step without messages.
undoable_command* undoable_command_new_fromdictionary(_dictionary* d, void* receiver) {
    main_thread_only();
    const char* name = "";
    dictionary_getdefstring(d, "name"_sym, &name, "");
    undoable_command* const x = undoable_command_new(name);
    if (!x)
        return nullptr;
    x->kind = text_at(d, "kind"_sym);
    x->category = text_at(d, "category"_sym);
    dictionary_getlong(d, "serialnumber"_sym, &x->serialnumber);
    read_invocations(d, "do_invocations"_sym, x->do_list, receiver);
    // What came into the list counts, not what the dictionary told: of three records, one of them
    // without a message, 2 remain. It is taken before the undo messages are read, which don't
    // count.
    x->changes = x->do_list->count;
    read_invocations(d, "undo_invocations"_sym, x->undo_list, receiver);
    return x;
}

// --- The undo manager's two stacks

using Wanted = std::function<bool(undoable_command*)>;

// Goes from head to tail, the order in which read_stack appends them again. When no step is
// wanted, the key is left out altogether, on which append_stacks relies.
static void append_stack(_dictionary* d, symbol* key, const _linklist* stack, const Wanted& wanted,
                         long objects) {
    std::vector<atom> records;
    for (const linklistelem* e = stack->head; e; e = e->next) {
        auto* const command = (undoable_command*)e->thing;
        if (!wanted(command))
            continue;
        if (_dictionary* const record = new_record()) {
            append_command(command, record, objects);
            atom_setobj(&records.emplace_back(), record);
        }
    }
    if (!records.empty())
        add_records(d, key, long(records.size()), records.data());
}

// Nothing when none of them is wanted, unless `always`.
static long append_stacks(const undomanager* x, _dictionary* d, const Wanted& wanted, bool always,
                          long objects) {
    _dictionary* const undo = new_record();
    if (!undo)
        return KERR_GENERIC;
    dictionary_appendlong(undo, "savedserialnumber"_sym, x->savedserialnumber);
    append_stack(undo, "undostack"_sym, x->undostack, wanted, objects);
    append_stack(undo, "redostack"_sym, x->redostack, wanted, objects);
    // "savedserialnumber" is then the only entry, as neither stack has added its key. The result
    // is the same as for a failure, and `d` is left without an "undo" entry.
    if (!always && dictionary_getentrycount(undo) == 1) {
        object_free(undo);
        return KERR_GENERIC;
    }
    return add_record(d, "undo"_sym, undo) ? KERR_NONE : KERR_GENERIC;
}

// All steps, or those between the saved patcher and what is shown.
long undomanager_appendtodictionary(undomanager* x, _dictionary* d, long all) {
    main_thread_only();
    const long saved = ((const jpatchercontroller*)x->owner)->patcher->savedserial;
    const long shown = undomanager_topserialnumber(x);
    // Above the lower number, up to and with the higher one. Saved at 5 and shown at 8, these are
    // 6, 7 and 8 on the undo stack; saved at 8 and undone to 5, they are the same three on the
    // redo stack. When both numbers are equal there are none, and unless `all` is set nothing is
    // appended.
    const auto wanted = [=](const undoable_command* each) {
        return all || (each->serialnumber > std::min(saved, shown) &&
                       each->serialnumber <= std::max(saved, shown));
    };
    return append_stacks(x, d, wanted, all != 0, KFLAG_CLONE);
}

static void read_stack(undomanager* x, _dictionary* d, symbol* key, _linklist* stack) {
    // What the stack held goes even when the dictionary has no such key: the steps read replace
    // the old ones and don't join them.
    linklist_clear(stack);
    long count = 0;
    atom* records = nullptr;
    dictionary_getatoms(d, key, &count, &records);
    for (long i = 0; i < count; ++i) {
        if (!atomisdictionary(records + i))
            continue;
        undoable_command* const command =
            undoable_command_new_fromdictionary((_dictionary*)records[i].value.as_obj, x->owner);
        if (!command)
            continue;
        linklist_append(stack, command);
        x->serialnumber = std::max(x->serialnumber, command->serialnumber);
    }
}

// Without an "undo" entry it fails before anything is changed, so the manager keeps its stacks and
// numbers.
long undomanager_fromdictionary(undomanager* x, _dictionary* d) {
    main_thread_only();
    void* undo = nullptr;
    if (dictionary_getdictionary(d, "undo"_sym, &undo))
        return KERR_GENERIC;
    dictionary_getdeflong((_dictionary*)undo, "savedserialnumber"_sym, &x->savedserialnumber, 0);
    // Before the stacks, as read_stack only raises it. With 4 saved, steps 5 and 6 to undo and 7
    // to redo, it ends at 7, so it is below no step that was read.
    x->serialnumber = x->savedserialnumber;
    read_stack(x, (_dictionary*)undo, "undostack"_sym, x->undostack);
    read_stack(x, (_dictionary*)undo, "redostack"_sym, x->redostack);
    return KERR_NONE;
}

void jpatchercontroller_restoreundofromdictionary(void* controller, _dictionary* d) {
    auto* const x = (jpatchercontroller*)controller;
    // The patcher counts as saved in the state that the top of the undo stack stands for. Right
    // after this, undomanager_appendtodictionary finds no step between saved and shown. When
    // nothing was read, savedserial stays.
    if (x && x->undo && !undomanager_fromdictionary(x->undo, d))
        x->patcher->savedserial = undomanager_topserialnumber(x->undo);
}

// --- Texts

LogText made_text(std::string text) {
    // For a text that had to be made at once: each call gives a copy of it, with nothing left to
    // work out.
    return [text = std::move(text)] { return text; };
}

// Takes the record over and frees it, also when no writer could be made, so callers must not touch
// it afterwards. Null gives an empty text. The line break at the end keeps records apart in the
// file, and LogReader::next skips it.
std::string text_of_record(_dictionary* record) {
    jsonwriter* const writer = jsonwriter_new();
    std::string text;
    sysmem_handle output = nullptr;
    if (writer && record) {
        jsonwriter_writedictionary(writer, record);
        if (!jsonwriter_getoutput(writer, &output))
            text = std::string(*output) + "\n";
    }
    if (writer)
        object_free(writer);
    if (record)
        object_free(record);
    return text;
}

// Takes `told` over. Null stands for an event with nothing more to say, which gets a 1: "undo" in
// "obj-3" becomes {"in" : "obj-3", "undo" : 1}. An empty `in` means the document itself, and the
// entry is left out.
std::string text_of_event(const std::string& in, const char* what, _dictionary* told) {
    _dictionary* const record = new_record();
    if (!record)
        return "";
    if (!in.empty())
        dictionary_appendsym(record, "in"_sym, gensym(in.c_str()));
    if (told)
        add_record(record, gensym(what), told);
    else
        dictionary_appendlong(record, gensym(what), 1);
    return text_of_record(record);
}

LogText text_of_step(const std::string& in, const char* what, const undoable_command* x) {
    record_waitingboxes();
    auto step = std::make_shared<PlainStep>();
    // The text is then made only when the result is called, from the copy alone, so the step may
    // have changed or gone by that time. `in` is copied too, but `what` is kept as a pointer and
    // has to live as long, as a literal does.
    if (step->take(x))
        return [step, in, what] { return text_of_event(in, what, step->record()); };
    _dictionary* const record = new_record();
    if (record)
        append_command(x, record, KFLAG_REF);
    // The record refers to objects that are still the step's, so its text has to be made before
    // this returns.
    return made_text(text_of_event(in, what, record));
}

// Empty when no step on either stack is wanted, so that there is no record to write. Otherwise the
// stacks are under "undo" inside "steps", as undomanager_fromdictionary expects them.
std::string text_of_steps(const std::string& in, const undomanager* x, const Wanted& wanted) {
    _dictionary* const steps = new_record();
    // Only good until the next edit: what thousands of boxes hold isn't copied.
    if (steps && !append_stacks(x, steps, wanted, false, KFLAG_REF))
        return text_of_event(in, "steps", steps);
    // After an error `steps` was handed to nobody; on the other path text_of_event has taken it.
    if (steps)
        object_free(steps);
    return "";
}

// Puts the entries straight into `record`, while stamp_in looks for them in a dictionary under a
// key. Whoever writes a stamp has to add that dictionary under the key itself.
void append_stamp(_dictionary* record, const FileStamp& stamp) {
    dictionary_appendlong(record, "size"_sym, stamp.size);
    dictionary_appendlong(record, "time"_sym, stamp.seconds);
    dictionary_appendlong(record, "part"_sym, stamp.nanoseconds);
}

// Without a dictionary under the key, the stamp is as FileStamp makes it.
FileStamp stamp_in(_dictionary* d, symbol* key) {
    void* record = nullptr;
    FileStamp stamp;
    if (!dictionary_getdictionary(d, key, &record)) {
        dictionary_getlong((_dictionary*)record, "size"_sym, &stamp.size);
        dictionary_getlong((_dictionary*)record, "time"_sym, &stamp.seconds);
        dictionary_getlong((_dictionary*)record, "part"_sym, &stamp.nanoseconds);
    }
    return stamp;
}

// --- Reading

LogReader::LogReader(const std::string& place) {
    // Reads the whole file at once. If there is none, or the place is a folder, the text stays
    // empty and the first next() gives null; the error code keeps the question from throwing.
    std::error_code code;
    if (!std::filesystem::is_regular_file(place, code))
        return;
    std::ifstream file(place, std::ios::binary);
    text.assign(std::istreambuf_iterator<char>(file), {});
}

// Null at the end of the text, and also at a record that is cut short or can't be parsed. The
// position moves only past a record that was read, so every later call gives null too, and nothing
// behind a broken record is used.
LogRecord LogReader::next() {
    const size_t start = text.find_first_not_of("\n", position);
    const char* const end = start == text.npos ? nullptr : json_skipobject(text.c_str() + start);
    if (!end)
        return nullptr;
    jsonreader* const reader = jsonreader_new();
    atom result{};
    if (reader) {
        // Only this record is parsed, not the rest of the text. In {"undo" : 1}, a line break and
        // {"redo" : 1}, the first ends at 12; the next search finds 13, and the second is 25 - 13
        // = 12 characters long.
        jsonreader_parse_len(reader, text.c_str() + start, end - text.c_str() - (long)start,
                             &result);
        object_free(reader);
    }
    // Without a reader, or when the text holds something else than a dictionary, this is null, as
    // `result` started out empty.
    LogRecord found((_dictionary*)atom_getobjclass(&result, "dictionary"_sym));
    if (found)
        position = (size_t)(end - text.c_str());
    return found;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

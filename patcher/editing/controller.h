// The editing controller from within: what the files of edits need to run and record them.
//
// An edit is a message to the controller: a row in the table of its file, which controller.cpp
// lists. Undo and redo send the same messages again, with monikers in place of boxes and cords, and
// then nothing is recorded:
//
//     static long hide(jpatchercontroller* x, symbol* message, long argc, atom* argv) {
//         Transaction step(x, jpatchercontroller_begintransaction_command, message);
//         if (step) // not while undo or redo runs
//             record_undo(x, "show"_sym, Arguments().add_monikers(x, argc, argv));
//         ... change the boxes: jpatcher_boxfromatom takes objects, monikers and ids ...
//         if (step)
//             record_do(x, message, Arguments().add_monikers(x, argc, argv));
//         return 0;
//     }
//
//     const editmessage hiding_edits[] = {{"hide", hide}, {"show", show}, {}};
#pragma once

#include "patcher/editing/undomanager.h"
#include "patcher/keptpatcher.h"
#include "zub/jpatcher.h"
#include "zub/jpatchercontroller.h"

#include <initializer_list>
#include <optional>
#include <vector>

class KeptCorners;
class KeptPorts;

struct jpatchercontroller {
    object header;
    void* obex;
    _jpatcher* patcher; // owns the controller
    undomanager* undo;
    undoable_command* command; // of the open transaction, or null
    KeptCorners* corners;      // when it began, as the next one
    KeptPorts* ports;
    struct waitinglist* waiting; // cords whose ports are gone; or null
    long continued;              // changes of the step that the transaction continues; or 0
    long recorded;               // what that step has for undo
    long depth;                  // of transactions
    bool keeps;                  // an edit runs that keeps the patcher, see Transaction
    double endtime;              // of the last transaction that left a step, by steady_time
    struct TypedBox* typed;      // how a box was before somebody began to type into it; or null
    long selectedboxcount;       // before an edit that asked for it, as the next three
    atom* selectedboxes;
    long selectedlinecount;
    atom* selectedlines;
    void* view;           // from which the edit comes, or null
    bool contentschanged; // objects have told since the last save that what they keep differs
    bool halfsaved;       // ... the last save came in the middle of the open transaction
    _pt pasteoffset;
    long offsetdisabled;
    long autoeditnextbox;
    long keepnewobjects;
    symbol* prototypename; // for new boxes that ask for it
    _pt position;          // the same
    short logfolder;       // 0 without a log
    char logname[512];
};

// A message that edits. Two records of it may set the same thing (the place of one box): `match`
// and `key` tell, so that a transaction keeps only the last for redo and the first for undo.
// Without them every record stays.
struct editmessage {
    const char* name = nullptr; // null in the last row of a table
    long (*run)(jpatchercontroller* x, symbol* message, long argc, atom* argv) = nullptr;
    invocation_match match = nullptr;
    invocation_key key = nullptr;
};

extern const editmessage boxrect_edits[];
extern const editmessage alignment_edits[];
extern const editmessage line_edits[];
extern const editmessage corner_edits[];
extern const editmessage outercord_edits[];
extern const editmessage port_edits[];
extern const editmessage box_edits[];
extern const editmessage typing_edits[];
extern const editmessage attribute_edits[];
extern const editmessage parameter_edits[];
extern const editmessage hiding_edits[];
extern const editmessage presentation_edits[];
extern const editmessage stacking_edits[];
extern const editmessage copying_edits[];
extern const editmessage moving_edits[];
extern const editmessage encapsulation_edits[];
extern const editmessage repacking_edits[];
extern const editmessage state_edits[];
extern const editmessage mapping_edits[];
extern const editmessage preset_edits[];

// The arguments of a message that is recorded. Owns the objects in them until it is recorded.
class Arguments {
public:
    Arguments() = default;
    Arguments(Arguments&& other) noexcept : atoms(std::move(other.atoms)) { other.atoms.clear(); }
    Arguments& operator=(Arguments&&) = delete;
    ~Arguments();

    Arguments&& add(long value);
    Arguments&& add(double value);
    Arguments&& add(symbol* value);
    Arguments&& add_owned(void* object); // null is left out
    Arguments&& add_copies(long count, const atom* values);
    Arguments&& add_all(Arguments&& more);
    Arguments&& add_moniker(const jpatchercontroller* x, void* object);
    // Of the boxes and cords that the atoms name; what isn't there any more is left out.
    Arguments&& add_monikers(const jpatchercontroller* x, long count, const atom* objects);
    // The id of a box, else a moniker: those of thousands take longer than what is done with them.
    Arguments&& add_name(const jpatchercontroller* x, void* object);
    Arguments&& add_boxnames(const jpatchercontroller* x, long count, const atom* boxes);

    long count() const { return long(atoms.size()); }
    const atom* data() const { return atoms.data(); }
    invocation* send_to(jpatchercontroller* x, symbol* message); // takes the arguments along

private:
    std::vector<atom> atoms;
};

// The box or cord that an atom names as an object, a moniker or (boxes only) an id; or null.
void* object_from_atom(const jpatchercontroller* x, const atom* a);
// The dictionary at a place of a message's arguments, or null.
_dictionary* dictionary_in(long count, const atom* atoms, long index);
// A box and where it is: `name` says in which layout. False where it has no place there.
bool place_from_atom(const jpatchercontroller* x, const atom* a, symbol* name, _jbox*& box,
                     _rect& rect);

// For jpatchercontroller_setattr: what follows its style goes on to do so.
enum { KEEP_INHERITANCE = -1 };

// Undo or redo runs: the same messages as in an edit, but nothing is recorded.
bool is_replaying(const jpatchercontroller* x);
// Adds a box or cord to the selection of the view from which undo or redo comes.
void select_touched(jpatchercontroller* x, void* object);

// Record in the open transaction, or nothing when there is none. Undo runs what was recorded last
// first. These two merge by the rule of the message.
void record_do(jpatchercontroller* x, symbol* message, Arguments&& arguments);
void record_undo(jpatchercontroller* x, symbol* message, Arguments&& arguments);
// These keep every record.
void append_do(jpatchercontroller* x, symbol* message, Arguments&& arguments);
void append_undo(jpatchercontroller* x, symbol* message, Arguments&& arguments);

// Undo and redo lead to what was recorded. Messages, scripts and edits in other patchers may have
// changed it since, which isn't theirs to lose: before a message sets something again, the one that
// takes it back holds what is there now.
//
// The message that takes back the one that undo or redo is running, among those of these names; or
// null.
invocation* message_back(const jpatchercontroller* x, std::initializer_list<const char*> names);
void fill(invocation* made, Arguments&& arguments); // in place of those that it has
// For all attributes at once, as one that is set may change the others: before a step runs.
void renew_attributes(jpatchercontroller* x);

// Windows offer undo by it. A step of other edits doesn't become one of these.
void set_category(jpatchercontroller* x, symbol* category);

// Puts boxes into the background, or takes them out.
long change_layer(jpatchercontroller* x, bool background, long count, const atom* boxes);

// Around a change that may move or resize boxes on its way, as a font does. Records their places
// where they are others afterwards. Undo and redo set each value that was recorded and nothing
// else, in whatever order: then the places stay as they were.
class KeptPlaces {
public:
    KeptPlaces(jpatchercontroller* x, long count, const atom* objects); // cords have no place
    ~KeptPlaces();
    KeptPlaces(const KeptPlaces&) = delete;

private:
    struct place {
        symbol* id; // the box may go
        bool presented;
        _rect rects[2];
    };
    jpatchercontroller* controller;
    std::vector<place> places;
};

// Each letter that somebody types into a box, which then has this text. It may free the box. What
// others change there meanwhile isn't undone with the typing.
void type_text(jpatchercontroller* x, _jbox* box, const char* text);
void forget_typing(jpatchercontroller* x);
bool is_typed(const jpatchercontroller* x);    // somebody is at it, and has changed the text
_jbox* typed_box(const jpatchercontroller* x); // that somebody is at, or null
// What stands there, as long as the box itself has another text; or null.
const char* text_typed(_jbox* box);
// The old text made an object, which isn't given up for half a word.
bool holds_object(_jbox* box);

// While undo or redo changes an attribute, `cause`, and the object loses another one by that: the
// other direction gives it back before, as it is now.
void refresh_attr(jpatchercontroller* x, void* object, symbol* name, symbol* cause);

// What the "wiretap_info" of a removed cord held goes on in the one that takes its place.
void pass_watchpoint(void* controller, _jpatchline* to, long id, long flags);

// The records of cords, for the message "newlines".
Arguments describe_lines(const jpatchercontroller* x, long count, const atom* lines);

extern "C" {
// Records the present rectangles in a list of a command.
long jpatchercontroller_dosaveboxrects(jpatchercontroller* x, undoable_command* command,
                                       _linklist* list, symbol* name, long count,
                                       const atom* boxes);
}

// For the message "setboxrect": puts a box there.
Arguments describe_place(symbol* name, const _jbox* box, const _rect& rect);

// Undo or redo of typing begins: a script may have moved the box since, which stays.
void follow_place(const jpatchercontroller* x, const _jbox* box);

// Once the command is complete.
void combine_rects(jpatchercontroller* x, undoable_command* command);

// As jpatchercontroller_begintransaction, for what is part of the program: `kind` is the key or the
// command that gives the step its name. What else depends on the step asks for it, as the name may
// be translated.
long begin_step(void* controller, symbol* kind, const char* name);

// The transaction of one edit, which ends with it. None while undo or redo runs. Whatever the edit
// makes or calls, its patcher stays until then.
class Transaction {
public:
    template <class... Name>
    Transaction(jpatchercontroller* x, long (*begin)(void* controller, Name... name), Name... name)
        : controller(is_replaying(x) ? nullptr : x), keeper(controller && !x->keeps ? x : nullptr) {
        if (keeper) {
            kept.emplace(x->patcher);
            x->keeps = true;
        }
        if (controller)
            begin(controller, name...);
    }
    ~Transaction() {
        end();
        if (keeper)
            keeper->keeps = false;
    }
    Transaction(const Transaction&) = delete;

    explicit operator bool() const { return controller; } // whether the edit is recorded
    long end();
    void drop(); // nothing came of it: forgets what was recorded, and changes nothing

private:
    jpatchercontroller *controller, *const keeper;
    std::optional<EditedPatcher> kept;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

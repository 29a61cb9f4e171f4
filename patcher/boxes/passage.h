// One way across for boxes that are made anew: packed and unpacked, typed anew, brought back by
// undo and redo, pasted where they were cut, or inside a patcher that is read from its file again.
// What a box has that its record for files doesn't hold goes along. `kinds` in passage.cpp is the
// whole list: a new kind of state is one row more.
//
// While a Passage lives, the record of each box holds all that as one more entry, as far as the
// road takes it. Whoever makes a box from such a record gives it back by that. Main thread.
#pragma once

#include "files/paths/filestamp.h"
#include "kernel/object/owned.h"
#include "patcher/names/ownnumbers.h"
#include "patcher/views/activewindow.h"
#include "zub/atom.h"
#include "zub/base.h"

#include <optional>
#include <vector>

struct _dictionary;
struct _jbox;
struct _jpatcher;

// From the one that takes least to those that take all.
enum class Road {
    file,   // none: what isn't in a file is gone
    copy,   // the box stays, its copy begins anew
    cut,    // what the clipboard tells others: it begins anew there, with its unsaved edits
    typed,  // it has another text now, which says how it begins
    reread, // the file of its patcher changed; what is in there begins, and then goes on
    moved,  // cut, and pasted for the first time: patchers begin, and then go on
    back,   // undo and redo: the same
    across, // into another patcher or another kind of box, and back: nothing begins or ends
};

class Passage {
public:
    explicit Passage(Road road); // inside another one the road that takes more counts
    ~Passage();
    Passage(const Passage&) = delete;

    static Road road(); // `file` for what is read from files meanwhile

private:
    const Road taken;
    const std::optional<AppearBehind> behind; // somebody works in the window in front
};

// Nobody hears that these boxes begin or go: neither "loadbang" nor "freebang".
inline bool passage_isquiet() {
    return Passage::road() == Road::across;
}

// To the record of a box, and into the box that was made from it. What the patchers inside would
// change when they begin comes a little later, once they have.
void passage_take(_jbox* box, _dictionary* record);
void passage_give(_jbox* box, _dictionary* record);
void passage_arrive(); // patchers have begun

// While a box, or what it shows, is made from such a record: its patcher and the parts inside have
// their own numbers again.
class SameNumbers {
public:
    explicit SameNumbers(_dictionary* record);
    ~SameNumbers();
    SameNumbers(const SameNumbers&) = delete;

private:
    _dictionary* const outer;
    const NumberOfNext next;
};

// What the patcher that is made of this file has by now, as a new dictionary; null: the file
// counts. One that can't be read gives way to what its part held at last.
_dictionary* passage_contents(const char* name, short path, bool unreadable);

// The file of the part that goes on in this box, if the name means it and it is gone. Once somebody
// has searched in vain, also that of another part. `file` has PATH_NAME_SIZE bytes.
bool passage_lostfile(const char* name, char* file, short* path, bool searched);

// For constructors that can't wait for it: what "takeprogress" will bring the object that is being
// made. Null: nothing.
_dictionary* passage_ahead();

// Whether an argument of the patcher around stands in the text: "#1" to "#9".
bool names_argument(const char* text);

// A newer file has brought the box, which has yet to begin.
bool passage_isnew(const _jbox* box);

// What a control shows; nothing when it doesn't tell.
std::vector<atom> shown_by(object* x);

// The box was made, and holds what its record says. In a part it remembers that, if its object can
// tell by it which rows messages have changed: all others follow the file.
void passage_wasread(_jbox* box);

// The file of a part was saved: it holds what messages have set in there so far. Once it changes,
// the newer one counts, unless it was saved with what they have set in another box that shows it.
void passage_wassaved(_jpatcher* x);

// Whether a record holds unsaved edits of files.
bool passage_hasedits(_dictionary* record);

// Unsaved edits were made in a version of the file that such a record names: saving asks when there
// is a newer one.
FileStamp passage_version(_dictionary* edits);
void passage_giveversion(_jpatcher* x, _dictionary* edits);

// Whether somebody who types the name may mean that file.
bool passage_namesfile(const char* name, const symbol* file, long folder);

// Whether the box that such a record makes has the file that this one shows, as a part of it.
bool passage_issamepart(_jbox* box, _dictionary* record);

// The same without the entry.
Owned<_dictionary> passage_pack(_jbox* box);

// For a box that stays while the patcher in it is made anew, from wherever: all boxes in there that
// are the same go on. Not when memory runs out.
void passage_takeinside(_jbox* box, _dictionary* record);

// For such a patcher that gets the arguments back that it had `before`: what they named is as it
// was then, all else as it is now. Edits of files stay as they are.
void passage_takenamed(_jpatcher* patcher, _dictionary* now, _dictionary* before);

// An object that runs on when its text is typed anew does so in the next box of its kind, too, with
// the settings of the new object. Null: it is none of these.
Owned<_dictionary> progress_of(_jbox* box);
void go_on(_jbox* box, _dictionary* progress); // changes the record

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

/*
 * Remembers which controls are to wait while a patcher is read back, and plays them afterwards
 * with the values they held last. The newest object is found through current(). holdsBack() fills
 * a queue of names, tells() and putBack() note which of them have a last value, and play() empties
 * the queue in the order of the cords. keep() and putBack() belong together, one before a patcher
 * begins and the other after. Boxes are remembered by the ids of patcher and box, not by pointer,
 * so that one freed in between is simply not found.
 */
#include "patcher/saving/laststates.h"

#include "kernel/checks.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/box.h"
#include "patcher/boxes/boxpath.h"
#include "patcher/boxes/openingmessages.h"
#include "patcher/boxes/passage.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/editing/controller.h"
#include "patcher/editing/editorlog.h"
#include "patcher/loadbangs.h"
#include "patcher/patcher.h"
#include "patcher/saving/movedfiles.h"
#include "patcher/saving/patcherfile.h"
#include "zub/atom.h"
#include "zub/atomlist.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/eventcontext.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/outlet.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstdint>

static LastStates* s_current;

LastStates* LastStates::current() {
    return s_current;
}

// Takes the words from the document's own log and from those that the entries of "subpatchers"
// name; an entry that is no dictionary is passed over. It becomes current last, when the words are
// complete.
LastStates::LastStates(_dictionary* record) : before(s_current) {
    main_thread_only();
    editorlog_addwords(text_at(record, "logfilename"_sym)->name, words);
    _dictionary* const inner = dictionary_in(record, "subpatchers"_sym);
    for (symbol* const key : keys_of(inner))
        if (_dictionary* const each = dictionary_in(inner, key))
            editorlog_addwords(text_at(each, "logfilename"_sym)->name, words);
    s_current = this;
}

// These form a chain through `before`, so they must be freed in the reverse order of their making.
LastStates::~LastStates() {
    s_current = before;
}

// Ids repeat in other files, whose controls play as these say.
bool LastStates::isTold(_jpatcher* x, const _jbox* box) const {
    // The words say nothing of the patcher, so an id logged for one patcher also matches a box
    // with the same id in another patcher of the file. Such a box waits and plays in play() like
    // the rest.
    const _jpatcher* const document = owner_of_file(x);
    return (!document->box || ((const jpatchercontroller*)document->controller)->logfolder) &&
           words.contains(box->id->name);
}

bool LastStates::holdsBack(_jpatcher* x, _jbox* box) {
    if (!isTold(x, box))
        return false;
    // A name may get in twice, as the patcher begins and again from play(); inOrder() makes one of
    // them.
    waiting.emplace_back(x->patcherid, box->id);
    return true;
}

void LastStates::tells(const _jpatcher* x, symbol* box) {
    told.emplace(x->patcherid, box);
}

// Null if the patcher or the box has gone.
static _jbox* find(const std::pair<symbol*, symbol*>& name) {
    _jpatcher* const x = jpatcher_frompatcherid(name.first);
    return x ? jpatcher_getboxfromid(x, name.second) : nullptr;
}

void LastStates::keep(_jpatcher* document, _dictionary* whole) {
    std::set<Name> begun;
    long count = 0;
    atom* atoms = nullptr;
    if (_dictionary* const origin = dictionary_in(whole, "of"_sym))
        dictionary_getatoms(origin, "begun"_sym, &count, &atoms);
    // The atoms come in pairs, the place of a patcher in the document and the id of a box in it.
    // Of five atoms, `i` takes 0 and 2, and the odd one at the end is left out.
    for (long i = 0; i + 1 < count; i += 2)
        if (const _jpatcher* const x = patcher_at(document, atom_getsym(atoms + i)->name))
            begun.emplace(x->patcherid, atom_getsym(atoms + i + 1));
    // A box that got its value as it began is passed over, unless a log has told of it since: with
    // A and B in `begun` and B in `told`, B is kept and A isn't. A box whose patcher belongs to
    // another file is left out as well.
    for (const Name& each :
         whole ? editorlog_boxes(document) : std::vector<Name>(told.begin(), told.end()))
        if (_jbox* const box = begun.contains(each) && !told.contains(each) ? nullptr : find(each);
            box && owner_of_file((_jpatcher*)box->patcher) == document)
            kept.push_back({each, editorlog_recordofbox(box)});
}

void LastStates::putBack() {
    // The list is emptied before the loop, so a second call has nothing to do. Each name becomes
    // known, even if its box has gone; only a box that was brought back counts as told, and so may
    // play as one that is asked alone.
    for (const Kept& each : std::exchange(kept, {})) {
        known.insert(each.name);
        if (const _jbox* const box = find(each.name);
            box && editorlog_bringback((_jpatcher*)box->patcher, each.boxes.get()))
            told.insert(each.name);
    }
}

namespace {

// While outlets count their messages.
class Counting {
public:
    // Restoring the earlier value instead of 0 lets these nest: counting goes on until the
    // outermost one ends.
    Counting() : before(std::exchange(g_outlet_cache, 1)) {}
    ~Counting() { g_outlet_cache = before; }
    Counting(const Counting&) = delete;

private:
    const char before;
};

// The counts run on, so a sum means something only beside an earlier one of the same box: if both
// are equal, nothing has come out in between.
uint64_t messages_of(const _jbox* box) {
    uint64_t count = 0;
    for (const outlet* each = box->header.outlets; each; each = each->next)
        count += each->message_count;
    return count;
}

// A control as it was before play() let the first one play: the value to return to, and the sum of
// its messages by then.
struct Control {
    std::pair<symbol*, symbol*> name;
    std::vector<atom> last;
    uint64_t messages;
};

bool shows(_jbox* box, const std::vector<atom>& value) {
    const std::vector<atom> now = shown_by(&box->header);
    // Lengths are compared too, so {1} and {1, 0} differ.
    return std::equal(now.begin(), now.end(), value.begin(), value.end(),
                      [](const atom& a, const atom& b) { return atom_equal(&a, &b) != 0; });
}

// One that others set plays only if it is asked alone.
void play_control(_jbox* box, void* document, bool alone) {
    const BeginningPatcher beginning(patcher_of(box));
    eventcontext_begin(EVENTCONTEXT_LOADING, alone ? EVENTVARIANT_NONE : EVENTVARIANT_LOADBANG,
                       nullptr, document);
    if (const method play = zgetfn(box, "loadbang"_sym))
        play(box);
    eventcontext_end();
}

std::vector<_jbox*> sources_of(_jbox* box) {
    std::pair<_jbox*, std::vector<_jbox*>> search{box, {}};
    const auto look = +[](_jpatchline* line, std::pair<_jbox*, std::vector<_jbox*>>* search) {
        // A cord counts if this box is its second end; the first end is then the source. Two cords
        // from one box give it twice, which `seen` in boxes_alongcords() evens out.
        if (line->box2 == search->first && line->box1)
            search->second.push_back(line->box1);
    };
    jbox_applytolines(box, (method)look, &search);
    return search.second;
}

} // namespace

// These boxes and those whose cords lead to them, which come before them.
static std::vector<_jbox*> boxes_alongcords(const std::vector<_jbox*>& boxes) {
    struct Step {
        _jbox* box;
        std::vector<_jbox*> sources; // that are still to come
    };
    // A box is marked when it is put on the way, not when it is done, so that a loop of cords
    // comes to an end. With cords from A to B to C and C given, the way grows to C, B, A, and the
    // result is A, B, C. If A and B lead to each other and A is given, B comes first.
    std::unordered_set<const _jbox*> seen;
    std::vector<_jbox*> all;
    for (_jbox* const box : boxes) {
        std::vector<Step> way;
        if (seen.insert(box).second)
            way.push_back({box, sources_of(box)});
        while (!way.empty()) {
            std::vector<_jbox*>& sources = way.back().sources;
            if (sources.empty()) {
                all.push_back(way.back().box);
                way.pop_back();
                continue;
            }
            // Copied and erased before anything is added: push_back() may move the steps, and
            // `sources` would then refer to freed memory.
            _jbox* const source = sources.front();
            sources.erase(sources.begin());
            if (seen.insert(source).second)
                way.push_back({source, sources_of(source)});
        }
    }
    return all;
}

std::vector<LastStates::Name> LastStates::inOrder() {
    std::vector<_jbox*> boxes;
    for (const Name& each : waiting)
        if (_jbox* const box = find(each))
            boxes.push_back(box);
    // The sources that were added on the way serve the order alone and are dropped again. They are
    // needed, as two boxes that wait may be joined through one that doesn't.
    const std::set<Name> wanted(waiting.begin(), waiting.end());
    waiting.clear();
    std::vector<Name> all;
    for (const _jbox* const box : boxes_alongcords(boxes))
        if (const Name name{((const _jpatcher*)box->patcher)->patcherid, box->id};
            wanted.contains(name))
            all.push_back(name);
    return all;
}

void LastStates::play(_jpatcher* document) {
    struct Search {
        LastStates* states;
        std::vector<Name> others; // that have a last value, where those that play may lead to
    } search{this, {}};
    const auto add = +[](_jpatcher* x, Search* search) -> long {
        for (const linklistelem* e = x->boxes ? x->boxes->head : nullptr; e; e = e->next)
            if (auto* const box = (_jbox*)e->thing; box && loadbang_iscontrol(box))
                if (const Name name{x->patcherid, box->id};
                    !search->states->holdsBack(x, box) && search->states->known.contains(name))
                    search->others.push_back(name);
        return 0;
    };
    if (document)
        jpatcher_traverse_flags(document, (method)add, &search, nullptr, PT_POSTORDER);
    // Must be taken before the others join the queue, for these get a place in the order but no
    // turn.
    const std::set<Name> playing(waiting.begin(), waiting.end());
    waiting.insert(waiting.end(), search.others.begin(), search.others.end());
    // All values are read before the first control plays, since it may change those that its cords
    // lead to.
    std::vector<Control> controls;
    for (const Name& each : inOrder())
        if (_jbox* const box = find(each))
            controls.push_back({each, shown_by(&box->header), messages_of(box)});
    const Counting counting;
    // Answers whether a value had to be set again. If the last value was {5} and an earlier
    // control has made it {7}, {5} is set and the answer is true; if it still shows {5}, nothing
    // is set and the answer is false.
    const auto sets = [this](_jbox* box, Control& control) {
        const bool has = told.contains(control.name) || known.contains(control.name);
        const method set =
            has && !shows(box, control.last) ? zgetfn(box, "setvalueof"_sym) : nullptr;
        if (set)
            set(box, (long)control.last.size(), control.last.data());
        return set != nullptr;
    };
    const auto hold = [](_jbox* box, long waits) {
        if (const method await = zgetfn(box, "awaitturn"_sym))
            await(box, waits);
    };
    // All are told to wait before the first has its turn, as its messages may reach any of them.
    // Each loop looks the boxes up anew, because playing may remove some.
    for (const Control& each : controls)
        if (_jbox* const box = playing.contains(each.name) ? find(each.name) : nullptr)
            hold(box, 1);
    for (Control& each : controls)
        if (_jbox* const box = playing.contains(each.name) ? find(each.name) : nullptr) {
            hold(box, 0);
            // Whatever was set again, or has sent something since the values were read, isn't
            // played a second time.
            if (!sets(box, each) && messages_of(box) == each.messages)
                play_control(box, document, told.contains(each.name));
        }
    for (Control& each : controls) // also without a cord, as by "send"
        if (_jbox* const box = find(each.name))
            sets(box, each);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

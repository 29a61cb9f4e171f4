// Copying, cutting, pasting and duplicating, and what comes in from files and dictionaries.

#include "files/types/filetype.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/containers/dictobj.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/box.h"
#include "patcher/boxes/openingmessages.h"
#include "patcher/boxes/passage.h"
#include "patcher/boxes/restoring.h"
#include "patcher/boxsets/boxgroups.h"
#include "patcher/editing/clipboard.h"
#include "patcher/editing/movedboxes.h"
#include "patcher/editing/newobjects.h"
#include "patcher/editing/waitingcords.h"
#include "patcher/loadbangs.h"
#include "patcher/patcher.h"
#include "patcher/saving/foreignboxes.h"
#include "patcher/saving/openeditors.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/stack.h"
#include "patcher/styles/namedstyles.h"
#include "patcher/views/eachview.h"
#include "patcher/walkedpatcher.h"
#include "zub/atom.h"
#include "zub/binbuf.h"
#include "zub/class.h"
#include "zub/desktop.h"
#include "zub/dictionary.h"
#include "zub/eventcontext.h"
#include "zub/fileformat.h"
#include "zub/keys.h"
#include "zub/legacy.h"
#include "zub/linklist.h"
#include "zub/loader.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/preferences.h"
#include "zub/registry.h"
#include "zub/stringutil.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <cstring>
#include <optional>
#include <utility>

// Every copy lands a bit further from what was copied.
constexpr double paste_step = 15;

// The bits shared by the pastes that are given coordinates. jpatchercontroller_pasteat takes
// NEWOBJECTS_ATOFFSET out again and puts NEWOBJECTS_ATPOINT in its place when the controller has a
// view.
constexpr long at_a_point =
    NEWOBJECTS_TOFRONT | NEWOBJECTS_SCROLL | NEWOBJECTS_ATOFFSET | NEWOBJECTS_SELECT;

namespace {
// By how much pasted boxes move while this lives, whatever the pasting on the way asks for.
class PasteOffset {
public:
    // Setting offsetdisabled is what makes this offset win: the paste functions test that flag and
    // then leave out an offset of their own. The old value is kept because the flag may already be
    // set by an outer caller.
    PasteOffset(jpatchercontroller* x, const _pt& by)
        : controller(x), disabled(std::exchange(x->offsetdisabled, 1)) {
        jpatcher_setoffset(x->patcher, by.x, by.y);
    }
    // The flag goes back to what it was before, but the offset goes back to zero, not to an
    // earlier one, so later additions to the patcher aren't shifted.
    ~PasteOffset() {
        controller->offsetdisabled = disabled;
        jpatcher_setoffset(controller->patcher, 0, 0);
    }
    PasteOffset(const PasteOffset&) = delete;

private:
    jpatchercontroller* controller;
    long disabled;
};
} // namespace

static jpatchercontroller* self(void* controller) {
    return (jpatchercontroller*)controller;
}

// Copying.

long jpatchercontroller_copytodictionary(void* controller, long count, const atom* boxes,
                                         _dictionary** result) {
    // On success the caller owns the record and has to free it. On failure *result is null,
    // because it is cleared before anything else can go wrong.
    _jpatcher* const patcher = self(controller)->patcher;
    *result = nullptr;
    // A passage opened by a caller, such as Road::cut or Road::moved in cut(), can still be the
    // one in force after this line, which is why the road is asked for again below instead of
    // being taken as Road::copy.
    const Passage passage(Road::copy);
    const WalkedPatcher walked(patcher);
    if (Passage::road() == Road::copy) // on all others it goes along
        openeditors_takefrom(patcher, count, boxes);
    // From here on the atoms are read as boxes, so this is the last point at which to give up if
    // some were freed. An empty selection fails too, and so jpatchercontroller_copyboxes returns
    // before it touches the clipboard.
    if (count <= 0 || !walked.unchanged()) // it freed some of them
        return KERR_GENERIC;
    _dictionary* const d = *result = new_record();
    if (!d)
        return KERR_GENERIC;
    jpatcher_appendboxestodictionary(patcher, d, count, (atom*)boxes);
    // The outcome for the cords is the one that decides the result. The record is still completed
    // after a failure and then thrown away as a whole below.
    const long failed = jpatcher_appendlinestodictionary(patcher, d, count, (atom*)boxes);
    jpatcher_appendgroupstodictionary(patcher, d, count, boxes);
    jpatcher_appendappversiontodictionary(d);
    // The styles used by the boxes are gathered in one list first, so that they are appended in a
    // single call after the last box has been looked at.
    std::vector<symbol*> styles;
    for (long i = 0; i < count; ++i)
        style_addused(styles, patcher, jpatcher_boxfromatom(patcher, boxes + i));
    jpatcher_appendstyles(patcher, d, styles);
    jpatcher_appendclassnamespacetodictionary(patcher, d);
    // Frees the record and clears the caller's pointer in one go, so that nobody is left holding a
    // freed dictionary.
    if (failed)
        object_free(std::exchange(*result, nullptr));
    return failed;
}

// Starts the row of offsets afresh: the first paste after a copy lands 15 to the right and 15
// down, and since paste() adds 15 each time, the second lands at 30. cut() sets the offset back to
// zero after calling this.
long jpatchercontroller_copyboxes(void* controller, long count, const atom* boxes,
                                  long compressed) {
    self(controller)->pasteoffset = {paste_step, paste_step};
    _dictionary* d = nullptr;
    if (const long failed = jpatchercontroller_copytodictionary(controller, count, boxes, &d))
        return failed;
    const long result = clipboard_fromdictionary_compress(nullptr, d, compressed);
    // The origin is noted only if the clipboard took the record, and while the record still
    // exists, as it is freed right after.
    if (!result)
        clipboard_copiedfrom(self(controller)->patcher, count, boxes, d);
    object_free(d);
    return result;
}

static long copy(jpatchercontroller* x, symbol*, long count, atom* boxes) {
    return jpatchercontroller_copyboxes(x, count, boxes, 0);
}

// Copies twice before it removes anything: once to the clipboard under Road::cut, and once under
// Road::moved into a record that is kept aside and that paste_clipboard prefers. The transaction
// makes the removal and its bookkeeping one step.
static long cut(jpatchercontroller* x, symbol* message, long count, atom* boxes) {
    const Transaction step(x, jpatchercontroller_begintransaction_command, message);
    openeditors_leave(x->patcher, count, boxes);
    {
        const Passage passage(Road::cut);
        // What isn't on the clipboard must not leave the patcher.
        if (const long failed = jpatchercontroller_copyboxes(x, count, boxes, 0))
            return failed;
    }
    // This unique symbol ties the removal to a later paste. It goes into the record as "##move##"
    // and to movedboxes_cut, and paste_boxes reads it back and hands it to movedboxes_pasted.
    symbol* const move = symbol_unique();
    {
        const Passage passage(Road::moved);
        // If this second copy fails, d stays null and an empty Owned is passed on. The cut goes on
        // all the same, since the clipboard has its copy already.
        _dictionary* d = nullptr;
        jpatchercontroller_copytodictionary(x, count, boxes, &d);
        if (d)
            dictionary_appendsym(d, "##move##"_sym, move);
        // The ids are taken now because the atoms lead to boxes that are about to be removed,
        // whereas an id can still be compared afterwards.
        std::vector<symbol*> ids;
        for (long i = 0; i < count; ++i)
            if (const _jbox* const box = jpatcher_boxfromatom(x->patcher, boxes + i))
                ids.push_back(box->id);
        clipboard_moves(x->patcher, std::move(ids), Owned<_dictionary>(d));
    }
    // Undoes the 15, 15 that jpatchercontroller_copyboxes has set: what was cut has left its place
    // free, so the first paste may land exactly there.
    x->pasteoffset = {0, 0};
    const long result = jpatchercontroller_removeobjects(x, count, boxes);
    // When the removal recorded nothing there is no step that undo could take back, and so no move
    // to remember.
    if (!jpatchercontroller_currenttransactionisempty(x))
        movedboxes_cut(x, move);
    return result;
}

long jpatchercontroller_cutboxes(void* controller, long count, const atom* boxes) {
    return cut(self(controller), "cut"_sym, count, (atom*)boxes);
}

// Pasting.

// Those inside new subpatchers come and go with their boxes.
static void record_new_groups(jpatchercontroller* x) {
    // The log is the one opened by jboxgroup_beginlognewgroups, so this has to run before
    // jboxgroup_endlognewgroups.
    for (long i = 0; i < jboxgroup_loggedgroupscount(); ++i) {
        long count = 0;
        atom* boxes = nullptr;
        // On a nonzero result the group is passed over and no array is freed.
        if (jboxgroup_boxes_forloggedgroup(i, &count, &boxes))
            continue;
        // The first box stands for its whole group. Create and delete get the same boxes, written
        // as monikers, so that undo and redo can find them again.
        if ((_jpatcher*)((const _jbox*)atom_getobj(boxes))->patcher == x->patcher) {
            append_do(x, "boxgroup_create"_sym, Arguments().add_monikers(x, count, boxes));
            append_undo(x, "boxgroup_delete"_sym, Arguments().add_monikers(x, count, boxes));
        }
        sysmem_freeptr(boxes);
    }
}

void jpatchercontroller_processnewgroups(void* controller) {
    const Transaction step(self(controller), jpatchercontroller_begintransaction_localized,
                           "boxgroup_create_wrapper"_sym);
    record_new_groups(self(controller));
}

namespace {
// Copies leave what others have set and follow, as a tempo, while they begin.
class HeldCopies {
public:
    // Goes through the pasted boxes and, where a box has a subpatcher at index 0, through the
    // boxes inside that too. The plus sign turns the lambda into a plain function pointer, which
    // the cast to method needs.
    HeldCopies(_jpatcher* patcher, const std::vector<atom>& boxes) {
        const auto hold_inside = +[](_jpatcher* x, HeldCopies* all) -> long {
            for (const linklistelem* e = x->boxes->head; e; e = e->next)
                if (e->thing)
                    all->hold((_jbox*)e->thing);
            return 0;
        };
        for (const atom& each : boxes) {
            auto* const box = (_jbox*)atom_getobj(&each);
            hold(box);
            if (void* const inner = jpatcher_subpatcherfrombox_withindex(box, 0))
                jpatcher_traverse(inner, (method)hold_inside, this, nullptr);
        }
    }
    // Looks patcher and box up again by id, since either may have been deleted since. A box that
    // is gone comes to tell() as null and is passed over.
    ~HeldCopies() {
        for (const auto& [patcher, id] : held)
            if (_jpatcher* const x = jpatcher_frompatcherid(patcher))
                tell(jpatcher_getboxfromid(x, id), 0);
    }
    HeldCopies(const HeldCopies&) = delete;

private:
    // Tells whether the object has a "holdshared" method at all. hold() remembers a box only in
    // that case, so the destructor turns to just those that were held.
    static bool tell(_jbox* box, long how) {
        void* const object = box ? jbox_get_object(box) : nullptr;
        const method hold = object ? zgetfn(object, "holdshared"_sym) : nullptr;
        if (hold)
            hold(object, how);
        return hold;
    }
    void hold(_jbox* box) {
        if (tell(box, 4))
            held.emplace_back(jpatcher_patcherid((_jpatcher*)box->patcher), box->id);
    }

    std::vector<std::pair<symbol*, symbol*>> held; // patchers and boxes, which may go
};
} // namespace

// Copied controls play what they show, as when their patcher is opened: else a switch would be on
// while its clock stands still. By their names, as that may free any of them.
static void play_controls(_jpatcher* patcher, const std::vector<atom>& boxes) {
    // Takes only boxes that are their own object, which is how the controls are told from boxes
    // that merely show another object.
    std::vector<symbol*> ids;
    for (const atom& each : boxes)
        if (jbox_get_object(each.value.as_obj) == each.value.as_obj)
            ids.push_back(jbox_get_id(each.value.as_obj));
    // The count returned includes this very call, so 1 means that nobody else holds loadbangs
    // back. With 2 or more, a patcher is still opening and will send them itself, and the loop
    // below then runs over an empty list. The resume follows at once to keep the count balanced
    // before the early return.
    const bool begins = loadbang_suspend() > 1; // the patcher, which tells them then
    loadbang_resume();
    if (Passage::road() == Road::moved) // what they started goes on
        return;
    const WalkedPatcher walked(patcher);
    const BeginningPatcher beginning(patcher);
    eventcontext_begin(EVENTCONTEXT_LOADING, EVENTVARIANT_LOADBANG, nullptr, patcher);
    // The patcher is asked for anew on each round, because a control that plays may delete it
    // along with the boxes. Presets are left out.
    for (symbol* const id : begins ? std::vector<symbol*>() : ids)
        if (_jbox* const box = walked.there() ? jpatcher_getboxfromid(patcher, id) : nullptr)
            if (const method play =
                    object_classname(box) == "preset"_sym ? nullptr : zgetfn(box, "loadbang"_sym))
                play(box);
    eventcontext_end();
}

// Cords that wait for a box or a port don't mean its copy.
static long paste_copies(jpatchercontroller* x, _dictionary* d) {
    // Name changes are gathered in a fresh dictionary for this paste alone, and the earlier one is
    // put back afterwards. An id that some cord is waiting for is renamed before pasting, so that
    // the cord doesn't attach itself to the copy.
    const std::vector<symbol*> ids = ids_tobepasted(d);
    _dictionary* const before = std::exchange(x->patcher->namechanges, dictionary_new());
    for (symbol* const id : ids)
        if (is_awaited(x, id))
            give_newid(x->patcher, id, {ids.begin(), ids.end()});
    const long result = jpatcher_pastefromdictionary(x->patcher, d);
    object_free(std::exchange(x->patcher->namechanges, before));
    return result;
}

// A record without "##move##" holds plain copies. Otherwise this finds out which new id each moved
// box got, so that movedboxes_pasted can match the boxes with those that were cut.
static long paste_boxes(jpatchercontroller* x, _dictionary* d) {
    symbol* const move = text_at(d, "##move##"_sym);
    if (!*move->name)
        return paste_copies(x, d);
    BoxIds ids;
    // Naming the key is enough to make an entry with no value yet. The values are filled in after
    // the paste: if "obj-3" came in as "obj-7", ids["obj-3"] becomes "obj-7". That has to happen
    // before the name changes are freed.
    for (_dictionary* const each : records_in(d, "boxes"_sym, "box"_sym))
        ids[text_at(each, "id"_sym)];
    _dictionary* const before = std::exchange(x->patcher->namechanges, dictionary_new());
    const long result = jpatcher_pastefromdictionary(x->patcher, d);
    for (auto& [old, id] : ids)
        id = jpatcher_getnamechange(x->patcher, old);
    object_free(std::exchange(x->patcher->namechanges, before));
    movedboxes_pasted(x, move, ids);
    return result;
}

// The way that dictionaries take into the patcher, whether from the clipboard, from duplicate() or
// from files. The order matters: make the boxes, hold them, let loadbangs go, process the new
// boxes, then play the controls.
long jpatchercontroller_pastefromdictionary(void* controller, _dictionary* d, long bits) {
    auto* const x = self(controller);
    const Transaction step(x, begin_step, "pastefromdictionary"_sym, "pastefromdictionary");
    // Left empty when a caller has fixed the offset already, as jpatchercontroller_pasteat does.
    // Otherwise the running offset of the controller applies until this function returns.
    std::optional<PasteOffset> offset;
    if (!x->offsetdisabled)
        offset.emplace(x, x->pasteoffset);
    // Has to come before the paste, since with NEWOBJECTS_SELECT the new boxes take over the
    // selection.
    if (bits & NEWOBJECTS_CONNECT)
        jpatchercontroller_saveselections(x);
    // Two shapes come in: a plain record of boxes, or the wrapper from wrap_as_group, whose
    // "group" entry holds a name and a "patcher". Styles are looked for in the innermost record
    // there is, while the boxes are pasted from the outer one.
    _dictionary *const group = dictionary_in(d, "group"_sym), *const outer = group ? group : d,
                       *const inner = dictionary_in(outer, "patcher"_sym);
    record_newstyles(x, inner ? inner : outer);
    // Stands before the paste so that it can tell afterwards, through get(), which boxes have come
    // in.
    const NewBoxes made(x);
    const InFront infront(x->patcher, bits & NEWOBJECTS_TOFRONT && !is_replaying(x));
    jboxgroup_beginlognewgroups();
    const bool goeson = Passage::road() == Road::moved;
    std::optional<SuspendedLoadbang> waits; // until all copies are held
    if (!goeson)
        waits.emplace();
    const long result = paste_boxes(x, outer);
    // Made while loadbangs are still suspended, so no copy begins before it is held. It lives
    // until the function returns, and so the copies stay held while process() and play_controls
    // run.
    const HeldCopies held(x->patcher, goeson ? std::vector<atom>() : made.get());
    // Must come before play_controls, which counts the suspensions: with this one still in force
    // it would take the patcher for one that is opening and play nothing.
    waits.reset();
    made.process(bits);
    if (!is_replaying(x))
        play_controls(x->patcher, made.get());
    // Still inside the log of new groups, which is closed on the next line.
    jpatchercontroller_processnewgroups(x);
    jboxgroup_endlognewgroups();
    if (group)
        patcherview_newgroup_fromnewobjects(x->view);
    jpatchercontroller_freesavedselections(x);
    return result;
}

// The counterpart for messages in a binbuf. It uses the same offset and the same processing of new
// boxes, but records no styles or groups, and returns KERR_NONE whatever came in.
long jpatchercontroller_pastefrombinbuf(void* controller, binbuf* messages, long flag, long bits) {
    auto* const x = self(controller);
    const Transaction step(x, begin_step, "pastefrombinbuf"_sym, "pastefrombinbuf");
    std::optional<PasteOffset> offset;
    if (!x->offsetdisabled)
        offset.emplace(x, x->pasteoffset);
    const NewBoxes made(x);
    jpatcher_pastefrombinbuf(x->patcher, messages, flag);
    made.process(bits);
    return KERR_NONE;
}

// Tries three sources in order: the record that cut() has set aside, then a dictionary, then a
// binbuf. With none of them KERR_GENERIC stays as the result.
static long paste_clipboard(jpatchercontroller* x, long bits) {
    clipboard_bringfiles(x->patcher);
    const ForeignBoxes foreign(x->patcher, !clipboard_isfrom(x->patcher));
    const long types = jclipboard_datatypes();
    long result = KERR_GENERIC;
    if (const Owned<_dictionary> moved = clipboard_takemoved()) {
        // Under Road::moved, pasting neither suspends loadbangs nor holds or replays the boxes, as
        // they carry on from where they were cut.
        const Passage passage(Road::moved);
        result = jpatchercontroller_pastefromdictionary(x, moved.get(), bits);
    } else if (types & CLIPBOARD_DICTIONARY) {
        // The result tells whether the clipboard could be used. What the paste itself returns is
        // dropped here.
        result = clipboard_usedictionary(
            [=](_dictionary* d) { jpatchercontroller_pastefromdictionary(x, d, bits); });
    } else if (types & CLIPBOARD_BINBUF) {
        binbuf* const messages = binbuf_new();
        short flag = 0;
        // Zero means that the messages were read. The binbuf is freed in either case.
        if (messages && !(result = clipboard_tobinbuf(nullptr, messages, &flag)))
            jpatchercontroller_pastefrombinbuf(x, messages, flag, bits);
        object_free(messages);
    }
    return result;
}

// Matters after a cut, which leaves the offset at zero: once undo has brought the originals back,
// that would put the paste right on top of them.
static void step_aside(jpatchercontroller* x) {
    if (clipboard_isbackin(x->patcher)) // or the copies would cover them
        x->pasteoffset = {paste_step, paste_step};
}

// Moves the offset on after pasting, so copies form a staircase: 15, 30, 45 after a copy, and 0,
// 15, 30 after a cut.
static long paste(jpatchercontroller* x, symbol* message, long count, atom* atoms) {
    const Transaction step(x, jpatchercontroller_begintransaction_command, message);
    const long bits = count > 0 ? atom_getlong(atoms) : 0;
    step_aside(x);
    // The depth is read with the transaction above already open, so 1 means that no other one
    // surrounds this paste.
    const long result = paste_clipboard(x, x->depth == 1 ? bits | NEWOBJECTS_RECORDLATER : bits);
    x->pasteoffset.x += paste_step;
    x->pasteoffset.y += paste_step;
    return result;
}

static long paste_with(jpatchercontroller* x, long bits) {
    atom a;
    atom_setlong(&a, bits);
    return paste(x, "paste"_sym, 1, &a);
}

long jpatchercontroller_paste(void* controller) {
    return paste_with(self(controller), NEWOBJECTS_TOFRONT | NEWOBJECTS_SCROLL | NEWOBJECTS_SELECT |
                                            NEWOBJECTS_INSIGHT);
}

// The point is one of the layout that is seen. In the other one the copies land beside the
// originals, however far away that is.
long jpatchercontroller_pasteat(void* controller, double x, double y) {
    auto* const c = self(controller);
    const EditedPatcher kept(c->patcher); // what is pasted may delete it
    const _pt point{x, y};
    step_aside(c);
    // With a view, the point travels in c->position and the usual offset stays in force. Without
    // one, the point itself serves as the offset. Either way the paste further down finds offsets
    // disabled and adds none of its own.
    const PasteOffset offset(c, c->view ? c->pasteoffset : point);
    // The position is lent for the length of this paste and put back afterwards.
    const _pt before = std::exchange(c->position, point);
    const long result = paste_with(
        c, c->view ? (at_a_point & ~NEWOBJECTS_ATOFFSET) | NEWOBJECTS_ATPOINT : at_a_point);
    c->position = before;
    return result;
}

static long pastereplace(jpatchercontroller* x, symbol* message, long count, atom* boxes) {
    const Transaction step(x, jpatchercontroller_begintransaction_command, message);
    _dictionary* d = nullptr;
    // Fails before anything in the patcher has changed. After this the dictionary belongs to this
    // function.
    if (const long failed = clipboard_todictionary(nullptr, &d))
        return failed;
    clipboard_bringfiles(x->patcher);
    const ForeignBoxes foreign(x->patcher, !clipboard_isfrom(x->patcher));
    const long result =
        jpatchercontroller_replaceboxes(x, d, count, boxes, NEWOBJECTS_SCROLL | NEWOBJECTS_SELECT);
    object_free(d);
    return result;
}

// Returns the former setting, so that a caller can put it back when done.
long jpatchercontroller_disableoffset(void* controller, long disable) {
    return std::exchange(self(controller)->offsetdisabled, disable);
}

// Goes through a dictionary of its own and leaves the clipboard and the controller's running
// offset alone. So duplicating twice from the same box lands in the same place, 15 further on.
static long duplicate(jpatchercontroller* x, symbol*, long count, atom* boxes) {
    const Transaction step(x, jpatchercontroller_begintransaction_command, "dup"_sym);
    const Restoring restoring;
    _dictionary* d = nullptr;
    if (const long failed = jpatchercontroller_copytodictionary(x, count, boxes, &d))
        return failed;
    std::optional<PasteOffset> offset;
    if (!x->offsetdisabled)
        offset.emplace(x, _pt{paste_step, paste_step});
    long bits = NEWOBJECTS_TOFRONT | NEWOBJECTS_SCROLL | NEWOBJECTS_SELECT;
    // Connecting needs three things at once: a single box, the preference, and the shift key held
    // down at this moment.
    if (count == 1 && preferences_getlong("patchingmechanics") &&
        jkeyboard_getcurrentmodifiers() & MODIFIER_SHIFT)
        bits |= NEWOBJECTS_CONNECT;
    if (preferences_getlong("constrainduplicates"))
        bits |= NEWOBJECTS_INSIGHT;
    const long result = jpatchercontroller_pastefromdictionary(x, d, bits);
    object_free(d);
    return result;
}

long jpatchercontroller_duplicateboxes(void* controller, long count, const atom* boxes) {
    return duplicate(self(controller), "duplicate"_sym, count, (atom*)boxes);
}

// At a point of the canvas.

long jpatchercontroller_pastedictobjat(void* controller, _dictionary* d, double x, double y) {
    // Overrides the controller's running offset with the given point until the paste is done.
    const PasteOffset offset(self(controller), {x, y});
    const ForeignBoxes foreign(self(controller)->patcher);
    jpatchercontroller_pastefromdictionary(controller, d, at_a_point);
    return KERR_NONE;
}

long jpatchercontroller_pastedictionaryat(void* controller, symbol* name, void*, double x,
                                          double y) {
    // Retained so that the dictionary can't go away during the paste. The release below is its
    // counterpart.
    void* const d = dictobj_findregistered_retain(name);
    if (!d) {
        bug("no dict for %s", name->name);
        return KERR_GENERIC;
    }
    const long result = jpatchercontroller_pastedictobjat(controller, (_dictionary*)d, x, y);
    dictobj_release((_dictionary*)d);
    return result;
}

// Builds {"group": {"name", "patcher"}}, the shape that jpatchercontroller_pastefromdictionary
// takes for a group. The name is that of the file without its suffix. The caller frees the
// wrapper.
static _dictionary* wrap_as_group(const char* name, _dictionary* patcher) {
    char text[PATH_NAME_SIZE];
    strncpy_zero(text, name, sizeof(text));
    uint32_t types[TYPELIST_MOST];
    short count = 0;
    typelist_make(types, TYPELIST_PATCHERS | TYPELIST_SNIPPETS, &count);
    fileformat_stripsuffix(text, types, count);
    _dictionary *const wrapper = new_record(), *const group = new_record();
    // A clone, because paste_json frees both the wrapper and the file that the patcher belongs to.
    // Sharing it would free it twice.
    _dictionary* const copy = dictionary_clone(patcher);
    dictionary_appendstring(group, "name"_sym, text);
    add_record(group, "patcher"_sym, copy);
    add_record(wrapper, "group"_sym, group);
    return wrapper;
}

static void paste_json(void* controller, const char* name, t_pathid folder, long asgroup) {
    _dictionary* file = nullptr;
    dictionary_read(name, folder, &file);
    // The patcher belongs to the file's dictionary, which is therefore freed last. A file without
    // a "patcher" entry pastes nothing and reports nothing.
    if (_dictionary* const patcher = dictionary_in(file, "patcher"_sym)) {
        _dictionary* const group = asgroup ? wrap_as_group(name, patcher) : nullptr;
        const ForeignBoxes foreign(self(controller)->patcher);
        jpatchercontroller_pastefromdictionary(controller, group ? group : patcher, at_a_point);
        object_free(group);
    }
    object_free(file);
}

static void paste_text(void* controller, const char* name, t_pathid folder, bool binary) {
    binbuf* const messages = binbuf_new();
    // Zero from binbuf_read means success. A file that can't be read leaves the patcher as it was.
    if (messages && !binbuf_read(messages, name, folder, binary))
        jpatchercontroller_pastefrombinbuf(controller, messages, 1, at_a_point);
    object_free(messages);
}

long jpatchercontroller_dopastefileat(void* controller, const char* filename, void*, long asgroup,
                                      double x, double y) {
    char name[PATH_NAME_SIZE];
    strncpy_zero(name, filename, sizeof(name));
    uint32_t types[TYPELIST_MOST], type = 0;
    short count = 0;
    t_pathid folder = 0;
    typelist_make(types, TYPELIST_PATCHERS | TYPELIST_SNIPPETS, &count);
    // Besides finding the file, this fills in its folder and its type, on which the choice of
    // reader below depends. A file that isn't found still gives KERR_NONE.
    if (locatefile_extended(name, &folder, &type, types, count))
        return KERR_NONE;
    const PasteOffset offset(self(controller), {x, y});
    // JSON files and snippets are read as dictionaries. The rest are read as messages, in binary
    // form if the type is "zubb" and as text otherwise.
    if (type == filetype("JSON") || type == TYPE_SNIPPET)
        paste_json(controller, name, folder, asgroup);
    else
        paste_text(controller, name, folder, type == filetype("zubb"));
    return KERR_NONE;
}

long jpatchercontroller_pastefileat(void* controller, const char* filename, void* origin, double x,
                                    double y) {
    return jpatchercontroller_dopastefileat(controller, filename, origin, 0, x, y);
}

void* jpatchercontroller_pastefileintoobject(void*, void* object, const char* filename, void*) {
    long index = 0;
    // An object may hold several patchers. The index is passed by address so that each call can
    // move on to the next one, and null ends the loop. The file is pasted into each of them at 0,
    // 0.
    while (void* const inner = object_subpatcher(object, &index, nullptr))
        jpatchercontroller_pastefileat(jpatcher_get_controller(inner), filename, nullptr, 0, 0);
    return nullptr;
}

const editmessage copying_edits[] = {
    {"copy", copy},           {"cut", cut}, {"paste", paste}, {"pastereplace", pastereplace},
    {"duplicate", duplicate}, {},
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// Edits that make boxes and remove them.

#include "patcher/editing/newobjects.h"

#include "kernel/attributes/attributevalue.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/messaging/debugger.h"
#include "kernel/object/obex.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "patcher/boxes/box.h"
#include "patcher/boxes/passage.h"
#include "patcher/boxes/restoring.h"
#include "patcher/boxsets/boxgroups.h"
#include "patcher/cords/keptcord.h"
#include "patcher/editing/boxrecords.h"
#include "patcher/editing/boxset.h"
#include "patcher/editing/editorlog.h"
#include "patcher/editing/movedboxes.h"
#include "patcher/editing/waitingcords.h"
#include "patcher/patcher.h"
#include "patcher/saving/openeditors.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/stack.h"
#include "patcher/views/eachview.h"
#include "system/timerthread.h"
#include "zub/atom.h"
#include "zub/boxlists.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/jgraphics.h"
#include "zub/jpatchline.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/objectcollection.h"
#include "zub/patcherview.h"
#include "zub/post.h"
#include "zub/qelem.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <memory>
#include <utility>

// Ten thousand boxes are more than the caches hold: those that come soon are fetched meanwhile.
static void fetch(const _jbox* box) {
    constexpr size_t cacheline = 64;
    for (size_t at = 0; at < sizeof(_jbox); at += cacheline)
        __builtin_prefetch((const char*)box + at);
}

// What the box refers to, once it is there itself.
static void fetch_parts(const _jbox* box) {
    for (const void* part : {(const void*)obex_of(box), (const void*)box->firstin,
                             (const void*)box->textfield, (const void*)box->text})
        __builtin_prefetch(part);
}

namespace {
struct StackedBox {
    _jbox* box;
    symbol* above; // the id of the box above it; or null
};
} // namespace

// From the front to the rear: the box above each one is there before it is made again.
static std::vector<StackedBox> in_stack(_jpatcher* patcher, long count, const atom* boxes) {
    const BoxSet wanted(patcher, count, boxes);
    std::vector<StackedBox> found;
    const _jbox* above = nullptr;
    for (const linklistelem* e = patcher->boxes->tail; e && found.size() < wanted.size();
         e = e->prev) // new ones are in front
        if (auto* const box = (_jbox*)e->thing) {
            if (wanted.has(box))
                found.push_back({box, above ? above->id : nullptr});
            above = box;
        }
    return found;
}

// {"box": ...}, {"box": ...}...
static void describe(const std::vector<StackedBox>& boxes, Arguments& records) {
    const Restoring restoring;
    const Passage passage(Road::back);
    constexpr size_t soon = 2, later = 4;
    for (size_t i = 0; i < boxes.size(); ++i) {
        if (i + later < boxes.size())
            fetch(boxes[i + later].box);
        if (i + soon < boxes.size())
            fetch_parts(boxes[i + soon].box);
        const auto& [box, above] = boxes[i];
        _dictionary *const wrapper = new_record(), *const record = new_record();
        if (!wrapper || !record || !add_record(wrapper, "box"_sym, record)) {
            object_free(wrapper);
            continue;
        }
        object_method(box, "appendtodictionary"_sym, record);
        if (above)
            dictionary_appendsym(record, "orderbefore"_sym, above);
        else
            dictionary_appendlong(record, "orderfront"_sym, 1);
        records.add_owned(wrapper);
    }
}

Arguments describe_records(const jpatchercontroller* x, long count, const atom* boxes) {
    Arguments records;
    describe(in_stack(x->patcher, count, boxes), records);
    return records;
}

// What is recorded of boxes: "newobjects" bits, {"box": ...}, {"box": ...}...
static Arguments describe_boxes(const jpatchercontroller* x, long bits, long count,
                                const atom* boxes) {
    return Arguments().add(bits).add_all(describe_records(x, count, boxes));
}

// All cords at the boxes, the oldest first, as they are made again.
static std::vector<atom> cords_at(const jpatchercontroller* x, long count, const atom* boxes) {
    long linecount = 0;
    atom* lines = nullptr;
    jpatcher_getsemiconnectedlines(x->patcher, count, boxes, &linecount, &lines);
    std::vector<atom> all(lines, lines + linecount);
    std::reverse(all.begin(), all.end());
    sysmem_freeptr(lines);
    return all;
}

static bool leads_to(_dictionary* cord, const BoxRecords& boxes) {
    const auto [from, outlet, to, inlet] = key_of_cord(cord);
    return boxes.contains(from) || boxes.contains(to);
}

// Those that `before` has and whose ports are gone for now, or whose boxes are, are among them.
static invocation* describe_cords(jpatchercontroller* x, long count, const atom* boxes,
                                  const invocation* before = nullptr, const BoxRecords& gone = {}) {
    const std::vector<atom> lines = cords_at(x, count, boxes);
    Arguments cords = describe_lines(x, (long)lines.size(), lines.data());
    for (long i = 0; before && i < before->count; ++i)
        if (is_waiting(x, before->atoms + i) ||
            (!gone.empty() && leads_to(dictionary_in(before->count, before->atoms, i), gone)))
            cords.add_copies(1, before->atoms + i);
    invocation* const made = cords.count() ? cords.send_to(x, "newlines"_sym) : nullptr;
    if (made)
        made->withbefore = true;
    return made;
}

// Those that are packed take what is typed along.
static void leave_texts(const jpatchercontroller* x, long count, const atom* boxes) {
    if (Passage::road() != Road::across)
        openeditors_leave(x->patcher, count, boxes);
}

bool save_boxes(jpatchercontroller* x, undoable_command* command, _linklist* list, long bits,
                long count, const atom* boxes, bool stay) {
    const bool undo = list == command->undo_list;
    if (undo && !stay) {
        leave_texts(x, count, boxes);
        leave_tosteps(x, count, boxes);
    }
    Arguments records = describe_boxes(x, bits | NEWOBJECTS_ASTHEYWERE, count, boxes);
    if (records.count() < 2)
        return false;
    const auto add = [=](invocation* made) {
        undoable_command_add_invocation(command, list, MERGE_BYLIST, made, nullptr, nullptr);
    };
    invocation* const made = records.send_to(x, "newobjects"_sym);
    invocation* const cords = describe_cords(x, count, boxes);
    const auto add_outside = [&] {
        for (Arguments& outside : describe_outer_cords(x, count, boxes))
            add(outside.send_to(x, "newoutercords"_sym));
    };
    // The boxes are there before their cords: undo begins with what is added last.
    if (undo)
        add_outside();
    add(undo ? cords : made);
    add(undo ? made : cords);
    if (!undo)
        add_outside();
    return true;
}

// Redo's records of boxes that were pasted. Those of thousands take long, and nobody needs them at
// once: each turn of the queue makes some of them, and what is left then is made before anything
// else is edited, undone or written down.

namespace {
struct WaitingBoxes {
    struct Box {
        symbol *id, *above;
    };
    jpatchercontroller* x;
    const undoable_command* command;
    invocation *makeboxes, *makecords; // still without their records
    std::vector<Box> boxes;            // from the front to the rear
    std::vector<KeptCord> cords;
    size_t recordedboxes = 0, recordedcords = 0;
    Arguments boxrecords, cordrecords;
    bool underway = false;  // an object that is described may come back here,
    bool forgotten = false; // and end the step
};
} // namespace

static std::shared_ptr<WaitingBoxes> s_waiting;

// Those that have gone are left out. False when all are recorded.
static bool record_part(WaitingBoxes& all) {
    constexpr size_t part = 16;
    jpatchercontroller* const x = all.x;
    if (x->patcher->freeing) // its boxes are going, and so is the step
        return false;
    if (all.recordedboxes < all.boxes.size()) {
        std::vector<StackedBox> boxes;
        const size_t end = std::min(all.recordedboxes + part, all.boxes.size());
        for (size_t& i = all.recordedboxes; i < end; ++i)
            if (_jbox* const box = jpatcher_getboxfromid(x->patcher, all.boxes[i].id))
                boxes.push_back({box, all.boxes[i].above});
        describe(boxes, all.boxrecords);
        return true;
    }
    std::vector<atom> cords;
    const size_t end = std::min(all.recordedcords + part, all.cords.size());
    for (size_t& i = all.recordedcords; i < end; ++i)
        if (_jpatchline* const line = all.cords[i].get(x->patcher))
            atom_setobj(&cords.emplace_back(), line);
    all.cordrecords.add_all(describe_lines(x, (long)cords.size(), cords.data()));
    return all.recordedcords < all.cords.size();
}

// `more` is asked before each part.
template <class More> static void record_while(More more) {
    const std::shared_ptr<WaitingBoxes> all = s_waiting;
    if (!all || all->underway)
        return;
    all->underway = true;
    bool left = true;
    while (left && !all->forgotten &&
           (s_waiting != all || more())) // doesn't ask once another paste waits
        left = record_part(*all);
    all->underway = false;
    if (left || all->forgotten)
        return;
    fill(all->makeboxes, std::move(all->boxrecords));
    fill(all->makecords, std::move(all->cordrecords));
    if (s_waiting == all)
        s_waiting.reset();
}

void record_waitingboxes() {
    if (s_waiting)
        record_while([] { return true; });
}

static void record_soon() {
    static qelem* const turn = qelem_new(
        nullptr, (method) + [] {
            constexpr double longest = 2; // ms
            const double end = steady_time() + longest;
            record_while([end] { return steady_time() < end; });
            if (s_waiting)
                record_soon();
        });
    qelem_set(turn);
}

static void save_boxes_later(jpatchercontroller* x, long bits, const std::vector<atom>& boxes) {
    record_waitingboxes();
    auto all = std::make_shared<WaitingBoxes>();
    const long count = (long)boxes.size();
    for (const auto& [box, above] : in_stack(x->patcher, count, boxes.data()))
        all->boxes.push_back({box->id, above});
    for (const atom& line : cords_at(x, count, boxes.data()))
        all->cords.emplace_back((const _jpatchline*)line.value.as_obj);
    all->boxrecords.add(bits | NEWOBJECTS_ASTHEYWERE);
    const auto add = [x](symbol* message) {
        invocation* const made = invocation_new(x, message, 0, nullptr);
        undoable_command_add_do_invocation(x->command, made, nullptr, nullptr);
        return made;
    };
    all->x = x;
    all->command = x->command;
    all->makeboxes = add("newobjects"_sym);
    all->makecords = add("newlines"_sym);
    if (!all->makeboxes || !all->makecords)
        return;
    all->makecords->withbefore = true;
    for (Arguments& outside : describe_outer_cords(x, count, boxes.data()))
        append_do(x, "newoutercords"_sym, std::move(outside));
    s_waiting = std::move(all);
    record_soon();
}

void forget_waitingboxes(const void* owner) {
    if (!s_waiting || (s_waiting->command != owner && s_waiting->x != owner))
        return;
    s_waiting->forgotten = true;
    s_waiting.reset();
}

static bool makes_outer_cords_of(const jpatchercontroller* x, const invocation* made, long count,
                                 const atom* boxes) {
    return made->message == "newoutercords"_sym &&
           std::any_of(boxes, boxes + count, [=](const atom& each) {
               const _jbox* const box = jpatcher_boxfromatom(x->patcher, &each);
               return box && box->id == atom_getsym(made->atoms);
           });
}

// Those at the inlets and outlets among the boxes, which come back behind them. Other records of
// the step may make boxes of the same names, with cords of their own.
static void refresh_outer_cords(jpatchercontroller* x, _linklist* records, invocation* made,
                                long count, const atom* boxes) {
    std::vector<invocation*> old;
    const linklistelem* e = records->head;
    while (e->thing != made)
        e = e->next;
    for (e = e->next; e; e = e->next) {
        auto* const each = (invocation*)e->thing;
        if (each->message == "newobjects"_sym || each->message == "removeobjects"_sym)
            break;
        if (makes_outer_cords_of(x, each, count, boxes))
            old.push_back(each);
    }
    for (invocation* const each : old)
        linklist_deleteindex(records, linklist_objptr2index(records, each));
    const long place = linklist_objptr2index(records, made) + 1;
    for (Arguments& cords : describe_outer_cords(x, count, boxes)) {
        let_waitoutside(x, cords);
        linklist_insertindex(records, cords.send_to(x, "newoutercords"_sym), place);
    }
}

// What brings back their cords with them; or null.
static invocation* cords_behind(const _linklist* records, const invocation* made) {
    const linklistelem* e = records->head;
    while (e->thing != made)
        e = e->next;
    auto* const next = e->next ? (invocation*)e->next->thing : nullptr;
    return next && next->withbefore ? next : nullptr;
}

// Scripts may have removed some of the boxes, which come back as they were. Returns these.
static BoxRecords keep_gone(invocation* now, const invocation* known) {
    if (now->count == known->count)
        return {};
    BoxRecords gone = records_of(known);
    for (const auto& [id, record] : records_of(now))
        gone.erase(id);
    Arguments all = Arguments().add_copies(now->count, now->atoms);
    for (long i = 1; i < known->count; ++i) // the one above each of them comes first
        if (gone.contains(text_at(dictionary_in(known->atoms + i, "box"_sym), "id"_sym)))
            all.add_copies(1, known->atoms + i);
    fill(now, std::move(all));
    return gone;
}

// The boxes may have changed since they were made, without a step of their own, as a subpatcher
// does when it is edited: the other direction brings them back as they are now. Where a step makes
// boxes of the same names more than once, the last ones are the first to go.
static void refresh_boxes(jpatchercontroller* x, const undoable_command* running, long count,
                          const atom* boxes) {
    leave_texts(x, count, boxes);
    invocation* const now =
        describe_boxes(x, NEWOBJECTS_SELECT, count, boxes).send_to(x, "newobjects"_sym);
    if (!now || now->count < 2) { // nothing is left of them
        object_free(now);
        return;
    }
    _linklist* const records =
        undomanager_insideundo(x->undo) ? running->do_list : running->undo_list;
    const linklistelem* e = records->tail;
    while (e && (((const invocation*)e->thing)->refreshed == x->undo->runs ||
                 !makes_all((const invocation*)e->thing, now)))
        e = e->prev;
    if (auto* const known = e ? (invocation*)e->thing : nullptr) {
        // A script may have drawn some since, and removed others. Those that the step itself draws
        // once the boxes are there have gone before them.
        invocation* const old = cords_behind(records, known);
        const BoxRecords gone = keep_gone(now, known);
        invocation* const cords = describe_cords(x, count, boxes, old, gone);
        follow_changes(x, {known, old}, {now, cords});
        now->atoms[0] = known->atoms[0];
        std::swap(known->atoms, now->atoms);
        movedboxes_renew(x, running, known, {now, old}, cords);
        // Undo elsewhere may have brought some since, which stay at the box that comes now. Those
        // that the step knows go with it, or it makes them again itself.
        if (cords && undomanager_insideundo(x->undo))
            let_waitforother(x, cords, old);
        known->refreshed = x->undo->runs;
        if (old)
            linklist_deleteindex(records, linklist_objptr2index(records, old));
        refresh_outer_cords(x, records, known, count, boxes);
        if (cords)
            linklist_insertindex(records, cords, linklist_objptr2index(records, known) + 1);
    }
    object_free(now);
}

// The log of new boxes has one end for everybody, so only the first who began it ends it.

NewBoxes::NewBoxes(jpatchercontroller* x)
    : controller(x),
      before(x->patcher->newobjectslog ? jpatcher_getnewobjectssize(x->patcher) : -1) {
    jpatcher_beginlognewobjects(x->patcher);
}

NewBoxes::~NewBoxes() {
    if (before < 0 && !controller->keepnewobjects)
        jpatcher_endlognewobjects(controller->patcher);
}

std::vector<atom> NewBoxes::get() const {
    long count = 0;
    atom* atoms = nullptr;
    jpatcher_getnewobjects(controller->patcher, &count, &atoms);
    std::vector<atom> boxes(atoms + std::clamp(before, 0L, count), atoms + count);
    sysmem_freeptr(atoms);
    return boxes;
}

// What happens to new boxes.

static void select_boxes(void* view, std::vector<atom>& boxes) {
    object_attr_setvalueof(view, "selectedlines"_sym, 0, nullptr);
    object_attr_setvalueof(view, "selectedboxes"_sym, (long)boxes.size(), boxes.data());
}

// Copies that go further and further away begin anew in the corner that is seen.
static _pt place_in_sight(jpatchercontroller* x, void* view, const _rect& span) {
    _rect visible{};
    object_method(view, "getvisiblecanvasrect"_sym, &visible);
    if (x->pasteoffset.x > visible.width - 50 || x->pasteoffset.y > visible.height - 50)
        x->pasteoffset = {15, 15};
    return jgraphics_rectintersectsrect(span, visible)
               ? _pt{span.x, span.y}
               : _pt{visible.x + x->pasteoffset.x, visible.y + x->pasteoffset.y};
}

static void place_boxes(jpatchercontroller* x, void* view, long bits,
                        const std::vector<atom>& boxes) {
    const bool insight = bits & NEWOBJECTS_INSIGHT && !undomanager_inside_loadfromlogfile(x->undo);
    if (!insight && !(bits & (NEWOBJECTS_ATOFFSET | NEWOBJECTS_ATPOSITION | NEWOBJECTS_ATPOINT)))
        return;
    const long count = (long)boxes.size();
    symbol* const name =
        patcherview_get_presentation(view) ? "presentation_rect"_sym : "patching_rect"_sym;
    _rect span{};
    jpatcher_boxspan(x->patcher, view, count, boxes.data(), &span);
    const auto move_to = [&](const _pt& corner) {
        if (corner.x != span.x || corner.y != span.y)
            jpatchercontroller_moveboxes(x, count, boxes.data(), name, corner.x - span.x,
                                         corner.y - span.y);
        span.x = corner.x;
        span.y = corner.y;
    };
    if (insight)
        move_to(place_in_sight(x, view, span));
    if (bits & NEWOBJECTS_ATOFFSET) {
        _pt offset{};
        jpatcher_getoffset(x->patcher, &offset);
        move_to(offset);
    }
    if (bits & NEWOBJECTS_ATPOINT)
        move_to(x->position);
    if (bits & NEWOBJECTS_ATPOSITION)
        jpatchercontroller_assignboxposition(x, count, boxes.data(), name, x->position.x,
                                             x->position.y);
}

static void scroll_to(jpatchercontroller* x, void* view, const std::vector<atom>& boxes) {
    _rect span{};
    jpatcher_boxspan(x->patcher, view, (long)boxes.size(), boxes.data(), &span);
    object_method(view, "scrollviewtoshow"_sym, &span, 1L);
}

// What the records of the boxes say already: redo must not do it once more.
constexpr long done_with = NEWOBJECTS_ATOFFSET | NEWOBJECTS_AVOIDOTHERS | NEWOBJECTS_INSIGHT |
                           NEWOBJECTS_PROTOTYPE | NEWOBJECTS_ATPOSITION | NEWOBJECTS_CONNECT |
                           NEWOBJECTS_ATPOINT | NEWOBJECTS_RECORDLATER;

static void process_boxes(jpatchercontroller* x, long bits, std::vector<atom> boxes) {
    const bool edit = std::exchange(x->autoeditnextbox, 0) && boxes.size() == 1;
    if (boxes.empty())
        return;
    const long count = (long)boxes.size();
    undoable_command* const command = bits & NEWOBJECTS_UNRECORDED ? nullptr : x->command;
    void* const view = x->view;
    const auto each = [&](auto act) {
        for (const atom& a : boxes)
            act((_jbox*)a.value.as_obj);
    };
    symbol* const name = object_classname(boxes[0].value.as_obj);
    const bool typing =
        edit && (name == "newobj"_sym || name == "message"_sym || name == "comment"_sym);
    if (view && !is_replaying(x) && patcherview_get_presentation(view)) {
        atom on;
        atom_setlong(&on, 1);
        jpatchercontroller_setattr(x, count, boxes.data(), "presentation"_sym, -1, 1, &on);
    }
    if (view && bits & NEWOBJECTS_SELECT && !typing &&
        !undomanager_inside_loadfromlogfile(x->undo) && !patcherview_get_locked(view))
        select_boxes(view, boxes);
    if (bits & NEWOBJECTS_TOFRONT && !is_replaying(x))
        jpatcher_bringtofront(x->patcher, nullptr, count, boxes.data());
    if (bits & NEWOBJECTS_FIXWIDTH)
        each([x](_jbox* box) { jpatchercontroller_dofixwidth(x, box, nullptr); });
    if (bits & NEWOBJECTS_PROTOTYPE) {
        each([x](_jbox* box) { jbox_set_prototypename(box, x->prototypename); });
        x->prototypename = nullptr;
    }
    if (bits & NEWOBJECTS_RECENT)
        each([x](_jbox* box) {
            objectcollection_addobject(x->patcher->classnamespace, "recent"_sym, box);
        });
    if (view)
        place_boxes(x, view, bits, boxes);
    if (view && bits & NEWOBJECTS_AVOIDOTHERS)
        jpatchercontroller_movetoavoidcollision(x, count, boxes.data(), view);
    if (view && (bits & NEWOBJECTS_SCROLL || is_replaying(x)) &&
        !undomanager_inside_loadfromlogfile(x->undo))
        scroll_to(x, view, boxes); // where they stay
    if (bits & NEWOBJECTS_CONNECT)
        jpatchercontroller_autoconnectnewobjects(x);
    if (command) {
        append_undo(x, "removeobjects"_sym, Arguments().add_boxnames(x, count, boxes.data()));
        if (bits & NEWOBJECTS_RECORDLATER)
            save_boxes_later(x, bits & ~done_with, boxes);
        else
            save_boxes(x, command, command->do_list, bits & ~done_with, count, boxes.data());
    }
    if (typing && view)
        object_method(view, "begineditbox"_sym, boxes[0].value.as_obj);
}

void NewBoxes::process(long bits) const {
    process_boxes(controller, bits, get());
}

long jpatchercontroller_processnewobjects(void* controller, void* view, long bits) {
    auto* const x = (jpatchercontroller*)controller;
    long count = 0;
    atom* atoms = nullptr;
    jpatcher_getnewobjects(x->patcher, &count, &atoms);
    void* const before = std::exchange(x->view, view);
    process_boxes(x, bits, {atoms, atoms + count});
    x->view = before;
    sysmem_freeptr(atoms);
    return KERR_GENERIC;
}

// Making boxes.

static long newobjects(jpatchercontroller* x, symbol*, long count, atom* atoms) {
    if (count < 1)
        return KERR_GENERIC;
    const long bits = atom_getlong(atoms);
    if (bits & NEWOBJECTS_CONNECT)
        jpatchercontroller_saveselections(x);
    Transaction step(x, jpatchercontroller_begintransaction_localized,
                     count > 2 ? "insertobjects"_sym : "insertobject"_sym);
    {
        const NewBoxes made(x);
        const Making making(x->patcher); // once for all
        const Restoring restoring(bits & NEWOBJECTS_ASTHEYWERE);
        const Passage passage(bits & NEWOBJECTS_ASTHEYWERE ? Road::back : Road::file);
        for (long i = 1; i < count; ++i) {
            atom box{};
            jpatcher_newobject(x->patcher, "newobject"_sym, 1, atoms + i, &box);
            if (void* const there = atom_getobj(&box))
                jpatcher_checkstylename(x->patcher, (_jbox*)there);
        }
        made.process(bits);
        // After a crash, patchers in them begin without their steps since the save, or hold edits
        // that the file doesn't: nobody can tell that all is as it was saved.
        const std::vector<atom> boxes = editorlog_isread() ? made.get() : std::vector<atom>();
        for (const atom& box : boxes)
            if (const _jpatcher* const inner =
                    jpatcher_subpatcherfrombox_withindex(box.value.as_obj, 0))
                x->contentschanged |= !inner->path;
    }
    jpatchercontroller_freesavedselections(x);
    if (step)
        return step.end();
    return x->keepnewobjects ? KERR_GENERIC : KERR_NONE;
}

long jpatchercontroller_newobjects(void* controller, long bits, long count,
                                   const atom* dictionaries) {
    std::vector<atom> atoms(1);
    atom_setlong(atoms.data(), bits);
    atoms.insert(atoms.end(), dictionaries, dictionaries + count);
    return newobjects((jpatchercontroller*)controller, "newobjects"_sym, (long)atoms.size(),
                      atoms.data());
}

void* jpatchercontroller_createobject(void* controller, _dictionary* box, long bits) {
    auto* const x = (jpatchercontroller*)controller;
    _dictionary* const wrapper = new_record();
    if (!wrapper)
        return nullptr;
    dictionary_appendobject_flags(wrapper, "box"_sym, box, KFLAG_REF);
    atom argument;
    atom_setobj(&argument, wrapper);
    std::vector<atom> boxes;
    {
        const NewBoxes made(x);
        jpatchercontroller_newobjects(x, bits, 1, &argument);
        boxes = made.get();
    }
    object_free(wrapper);
    return boxes.empty() ? nullptr : boxes[0].value.as_obj;
}

// What was selected before a box is made. By names: making the box may free anything.

void jpatchercontroller_freesavedselections(void* controller) {
    auto* const x = (jpatchercontroller*)controller;
    for (long i = 0; i < x->selectedlinecount; ++i)
        object_free(x->selectedlines[i].value.as_obj);
    for (atom** selection : {&x->selectedboxes, &x->selectedlines})
        sysmem_freeptr(std::exchange(*selection, nullptr));
    x->selectedboxcount = x->selectedlinecount = 0;
}

template <class Name>
static void copy_selection(void* view, symbol* attribute, long& count, atom*& atoms, Name name) {
    const AttributeValue selected(view, attribute);
    atoms = selected.count ? (atom*)sysmem_newptr(selected.count * sizeof(atom)) : nullptr;
    for (long i = 0; atoms && i < selected.count; ++i)
        if (name(atom_getobj(selected.atoms + i), atoms + count))
            ++count;
}

void jpatchercontroller_saveselections(void* controller) {
    auto* const x = (jpatchercontroller*)controller;
    jpatchercontroller_freesavedselections(x);
    copy_selection(x->view, "selectedboxes"_sym, x->selectedboxcount, x->selectedboxes,
                   [](void* box, atom* a) { return !atom_setsym(a, jbox_get_id(box)); });
    copy_selection(x->view, "selectedlines"_sym, x->selectedlinecount, x->selectedlines,
                   [x](void* line, atom* a) {
                       _dictionary* const moniker = jpatcher_monikerforobject(x->patcher, line);
                       return moniker && !atom_setobj(a, moniker);
                   });
}

// Removing boxes.

long jpatchercontroller_checkdebugstack(void* controller, long count, const atom* boxes,
                                        const char* name) {
    for (long i = 0; i < count; ++i) {
        auto* const x = (jpatchercontroller*)controller;
        _jbox* const box = jpatcher_boxfromatom(x->patcher, boxes + i);
        if (box && (g_msg_debug_intraceloop || msg_stack_contains_object(jbox_get_object(box)))) {
            object_error(&box->header, "%s: object in use by debugger", name);
            return KERR_GENERIC;
        }
    }
    return KERR_NONE;
}

bool has_to_stay(jpatchercontroller* x, symbol* key, long count, const atom* boxes) {
    if (!msg_stack_objectcount() && !g_msg_debug_intraceloop)
        return false;
    const char* name = "";
    g_upcalls.localize_lookupstring("transactions"_sym, key, &name);
    return jpatchercontroller_checkdebugstack(x, count, boxes, name) != KERR_NONE;
}

static long removeobjects(jpatchercontroller* x, symbol* message, long count, atom* atoms) {
    long refresh = 1;
    if (count > 0 && atoms->type == ATYPE_LONG) {
        refresh = atom_getlong(atoms++);
        --count;
    }
    if (count < 1)
        return KERR_GENERIC;
    symbol* const key = count > 1 ? "removeobjects"_sym : "removeobject"_sym;
    if (has_to_stay(x, key, count, atoms))
        return KERR_NONE;
    Transaction step(x, jpatchercontroller_begintransaction_localized, key);
    jpatcher_freegroup_withboxes(x->patcher, count, atoms);
    for (const atom& line : cords_at(x, count, atoms)) // the step has them from now on
        forget_cord(x, (const _jpatchline*)line.value.as_obj);
    if (step) {
        if (!save_boxes(x, x->command, x->command->undo_list, NEWOBJECTS_SELECT, count, atoms)) {
            step.drop();
            return KERR_GENERIC;
        }
        append_do(x, message, Arguments().add_boxnames(x, count, atoms));
    } else if (refresh && !editorlog_tellsboxes()) {
        if (undoable_command* const running = undomanager_currentcommand(x->undo))
            refresh_boxes(x, running, count, atoms);
    }
    return jpatcher_remove(x->patcher, "remove"_sym, count, atoms);
}

long jpatchercontroller_removeobjects(void* controller, long count, const atom* boxes) {
    return removeobjects((jpatchercontroller*)controller, "removeobjects"_sym, count, (atom*)boxes);
}

const editmessage box_edits[] = {{"newobjects", newobjects}, {"removeobjects", removeobjects}, {}};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

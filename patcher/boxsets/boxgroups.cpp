/*
 * Keeps the groups of each patcher in a list stored with the patcher, and the boxes of each group
 * in a list of references. The map from box to groups holds the same relation the other way round,
 * so whatever adds or removes a member must change the list, the map and the attachment together.
 * Commands turn atoms into boxes and boxes into groups, newest first, and then edit them; some
 * pass through the patcher's controller. Outlines, one for a group in a view, follow either at
 * once or by a queued refresh, which messages from boxes set off.
 */
#include "patcher/boxsets/boxgroups.h"

#include "kernel/attributes/attributevalue.h"
#include "kernel/checks.h"
#include "kernel/containers/atomlist.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/editing/controller.h"
#include "patcher/functions.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/views/eachview.h"
#include "patcher/windowcalls.h"
#include "zub/atom.h"
#include "zub/boxlists.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/jbox.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/patcherview.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <climits>
#include <cstddef>
#include <unordered_map>
#include <unordered_set>
#include <utility>

// Null until jboxgroup_initclass has run, which must come before jboxgroup_new, as that allocates
// from it.
static zubclass* s_class;
static _linklist* s_newgroups; // the log
// It only grows, so no two groups have the same age, and the greatest age among a box's groups
// marks the newest.
static long s_newest;          // the age of the last one

static _linklist* groups_of(void* patcher) {
    // Stays null until jboxgroup_newat makes the list for the patcher's first group, so callers
    // must expect null.
    void* groups = nullptr;
    object_obex_lookup(patcher, "##jboxgrouplist##"_sym, &groups);
    return (_linklist*)groups;
}

// A list that owns nothing, of the main thread alone.
static _linklist* new_references() {
    _linklist* const list = linklist_new();
    if (list) {
        linklist_flags(list, KFLAG_REF);
        linklist_readonly(list, 1);
    }
    return list;
}

template <class T> static std::vector<T*> items(const _linklist* list) {
    // A copy, so that a loop over it may free groups, boxes or outlines and thereby shorten the
    // list itself. A null list gives an empty copy.
    std::vector<T*> all;
    for (const linklistelem* e = list ? list->head : nullptr; e; e = e->next)
        if (e->thing)
            all.push_back((T*)e->thing);
    return all;
}

// The groups of each box, so that nobody looks for it in all of them.
static std::unordered_map<const void*, std::vector<_jboxgroup*>>& memberships() {
    main_thread_only();
    // Made with new and never destroyed, so that no static destructor takes it away at exit while
    // groups are still being freed.
    static auto* const all = new std::unordered_map<const void*, std::vector<_jboxgroup*>>;
    return *all;
}

// The reference points into the map. It holds until leave erases the entry, and a loop over it
// must not add the box to a group or take it out of one.
static const std::vector<_jboxgroup*>& groups_with(const void* box) {
    static const std::vector<_jboxgroup*> none;
    const auto found = memberships().find(box);
    return found == memberships().end() ? none : found->second;
}

static bool holds(const _jboxgroup* x, const void* box) {
    const std::vector<_jboxgroup*>& groups = groups_with(box);
    return std::find(groups.begin(), groups.end(), x) != groups.end();
}

static void leave(const _jboxgroup* x, const void* box) {
    // The entry goes with its last group, so the map has keys only for boxes that are in some
    // group, and no address of a freed box lingers there.
    const auto found = memberships().find(box);
    if (found != memberships().end() && std::erase(found->second, x) && found->second.empty())
        memberships().erase(found);
}

// Atoms that lead to no box are left out, so the result may be shorter than count. A box named
// twice stays in twice.
static std::vector<_jbox*> boxes_from(void* patcher, long count, const atom* atoms) {
    std::vector<_jbox*> boxes;
    for (long i = 0; atoms && i < count; ++i)
        if (_jbox* const box = jpatcher_boxfromatom(patcher, atoms + i))
            boxes.push_back(box);
    return boxes;
}

// Those of the patcher's list, the newest first.
static std::vector<_jboxgroup*> groups_with_any(const std::vector<_jbox*>& boxes) {
    std::vector<_jboxgroup*> found;
    for (const _jbox* const box : boxes)
        for (_jboxgroup* const x : groups_with(box))
            if (x->attached)
                found.push_back(x);
    // A group comes once for each of its boxes that was asked for. As ages are distinct, sorting
    // by them also puts these repeats side by side, which std::unique needs.
    std::sort(found.begin(), found.end(),
              [](const _jboxgroup* a, const _jboxgroup* b) { return a->age > b->age; });
    found.erase(std::unique(found.begin(), found.end()), found.end());
    return found;
}

static std::vector<_jboxgroup*> groups_for(void* patcher, long count, const atom* atoms) {
    return groups_of(patcher) ? groups_with_any(boxes_from(patcher, count, atoms))
                              : std::vector<_jboxgroup*>();
}

// Outlines.

static void* outline_in(const _jboxgroup* x, void* view) {
    for (void* component : items<void>(x->components))
        if (g_windows.boxgroupcomponent_getpatcherview(component) == view)
            return component;
    return nullptr;
}

// False when the view shows none of the boxes.
static bool jboxgroup_updaterect(_jboxgroup* x, void* view) {
    long count = 0;
    atom* boxes = nullptr;
    // A group without boxes ends here. The array is null then, so there is nothing to free.
    if (jboxgroup_boxes_forgroup(x, &count, &boxes))
        return false;
    const bool shown = std::any_of(boxes, boxes + count, [view](const atom& each) {
        return !jbox_hiddenforview((_jbox*)atom_getobj(&each), view);
    });
    // An outline is made only when the view first shows one of the boxes. When it shows none, an
    // existing outline is kept with its old boxes, for jboxgroup_show to fade.
    if (shown) {
        if (void* const outline = outline_in(x, view))
            g_windows.boxgroupcomponent_setboxes(outline, count, boxes);
        else if (void* const made = g_windows.boxgroupcomponent_new(view, x, count, boxes))
            linklist_append(x->components, made);
    }
    sysmem_freeptr(boxes);
    return shown;
}

static void jboxgroup_show(_jboxgroup* x, void* view) {
    if (!view)
        return;
    // Runs before the outline is looked up, because it may make it. A locked view has its
    // outline's boxes updated too, but neither shown nor faded.
    const bool shown = jboxgroup_updaterect(x, view);
    void* const outline = patcherview_get_locked(view) ? nullptr : outline_in(x, view);
    if (outline)
        (shown ? g_windows.boxgroupcomponent_show : g_windows.boxgroupcomponent_fade)(outline);
}

// Brings the outlines up to date in all views of the patcher, which it finds through the first
// box. It runs at once after some edits, and otherwise as the task of the group's qelem.
static void refresh(_jboxgroup* x) {
    const std::vector<_jbox*> boxes = items<_jbox>(x->boxes);
    if (boxes.empty()) // nothing knows any more which views show it
        for (void* const outline : items<void>(x->components))
            g_windows.boxgroupcomponent_fade(outline);
    else if (boxes.front()->patcher)
        each_view((_jpatcher*)boxes.front()->patcher, [x](void* view) { jboxgroup_show(x, view); });
}

void jboxgroup_init_patcherview(_jboxgroup* x, void* view) {
    main_thread_only();
    // From here on jboxgroup_notify hears of the view's selection, lock and mode, and of its end.
    object_attach_byptr_register(x, view, "nobox"_sym);
    jboxgroup_show(x, view);
    // Undo has deselected the boxes, and only one of several views has selected them.
    if (void* const outline = outline_in(x, view))
        g_windows.boxgroupcomponent_setselected(outline, jboxgroup_intersects_selection(x, view));
}

void jboxgroup_attach_patcherview(void* view) {
    main_thread_only();
    // For a view that opens when the groups are already there; jboxgroup_init_patcherview does the
    // same for a new group in views already open.
    for (_jboxgroup* x : items<_jboxgroup>(groups_of(patcherview_get_patcher(view)))) {
        object_attach_byptr_register(x, view, "nobox"_sym);
        jboxgroup_show(x, view);
    }
}

// Life.

_jboxgroup* jboxgroup_new(symbol*, long count, atom* atoms) {
    main_thread_only();
    auto* const x = (_jboxgroup*)object_alloc(s_class);
    if (!x)
        return nullptr;
    x->age = ++s_newest;
    x->components = new_references();
    x->refresh = qelem_new(x, (method)refresh);
    // Without boxes the list stays null, and jboxgroup_appendbox then refuses each box that is
    // offered later.
    if (count > 0)
        x->boxes = new_references();
    for (long i = 0; i < count; ++i)
        jboxgroup_appendbox(x, (_jbox*)atom_getobj(atoms + i), 0);
    // The log only refers to the group, which is why jboxgroup_free has to take it out again.
    if (s_newgroups)
        linklist_append(s_newgroups, x);
    return x;
}

void jboxgroup_free(_jboxgroup* x) {
    main_thread_only();
    if (s_newgroups)
        linklist_chuckobject(s_newgroups, x);
    // Goes first, so that no queued refresh can run on a group that is half taken down.
    qelem_free(std::exchange(x->refresh, nullptr));
    for (_jbox* box : items<_jbox>(x->boxes)) {
        leave(x, box);
        object_detach_byptr(x, box);
    }
    if (x->boxes)
        linklist_chuck(std::exchange(x->boxes, nullptr));
    // jboxgroup_componentnotify may take outlines out of the list meanwhile, so the loop goes over
    // a copy, and the list itself is let go only afterwards.
    for (void* outline : items<void>(x->components))
        g_windows.boxgroupcomponent_free(outline);
    if (x->components)
        linklist_chuck(std::exchange(x->components, nullptr));
}

// Enters the box in all three places: the group's list, the map and the attachment by which the
// group hears of it. A null box or one already in the group is passed over, so callers need not
// check for duplicates.
void jboxgroup_appendbox(_jboxgroup* x, _jbox* box, long) {
    main_thread_only();
    if (!box || !x->boxes || holds(x, box))
        return;
    linklist_append(x->boxes, box);
    memberships()[box].push_back(x);
    object_attach_byptr_register(x, box, "box"_sym);
}

// The patcher's list owns its groups, unlike the lists of references, so taking one out this way
// also frees it.
void jpatcher_freegroup(_jpatcher* patcher, _jboxgroup* x) {
    main_thread_only();
    if (_linklist* const groups = groups_of(patcher))
        linklist_deleteobject(groups, x);
}

// Returns 1 when the group has ended with this box, and the caller must not touch x after that. Of
// three boxes the first to go leaves two and gives 0; the second leaves one, so the group is freed
// and the result is 1. A null view means that nothing is redrawn here.
long jboxgroup_removebox(_jboxgroup* x, _jbox* box, void* view) {
    main_thread_only();
    if (!box || !holds(x, box))
        return 0;
    object_detach_byptr(x, box);
    leave(x, box);
    linklist_chuckobject(x->boxes, box);
    if (linklist_getsize(x->boxes) <= 1) {
        jpatcher_freegroup((_jpatcher*)box->patcher, x);
        return 1;
    }
    jboxgroup_show(x, view);
    return 0;
}

// Numbers start at 1 and follow the list, so they must be given anew whenever a group comes or
// goes before the end.
static void renumber(const _linklist* groups) {
    long number = 0;
    for (_jboxgroup* const x : items<_jboxgroup>(groups))
        x->number = ++number;
}

// Keeps the order of ages equal to the order of the list. With A and B aged 1 and 2, a group x
// aged 3 put at place 1 gives A, x, B: x is then aged 4 and B 5, so B still counts as newer than
// x.
static void insert(_linklist* groups, _jboxgroup* x, long place) {
    if (place >= groups->count) {
        x->number = linklist_append(groups, x);
        return;
    }
    linklist_insertindex(groups, x, place);
    renumber(groups);
    for (_jboxgroup* const each : items<_jboxgroup>(groups))
        if (each->number >= x->number)
            each->age = ++s_newest;
}

long jboxgroup_newforpatcherview(void*, _jpatcher* patcher, long count, atom* atoms) {
    // LONG_MAX is beyond the end of any list, so the group is appended.
    return jboxgroup_newat(patcher, LONG_MAX, count, atoms);
}

// The place counts from 0. The patcher's list is made here with its first group, and a group
// without boxes is refused.
long jboxgroup_newat(_jpatcher* patcher, long place, long count, atom* atoms) {
    main_thread_only();
    if (!patcher || count < 1 || !atoms)
        return KERR_GENERIC;
    _linklist* groups = groups_of(patcher);
    if (!groups) {
        if (!(groups = linklist_new()))
            return KERR_GENERIC;
        linklist_readonly(groups, 1);
        object_obex_store(patcher, "##jboxgrouplist##"_sym, groups);
    }
    jboxgroup_initclass();
    _jboxgroup* const x = jboxgroup_new(nullptr, count, atoms); // a message holds fewer boxes
    if (!x)
        return KERR_GENERIC;
    insert(groups, x, place);
    // Only now does groups_with_any find the group. It must be in the list by then, since places
    // and ages are taken from there.
    x->attached = 1;
    each_view(patcher, [x](void* view) { jboxgroup_init_patcherview(x, view); });
    return KERR_NONE;
}

long jpatcher_newboxgroup(_jpatcher* patcher, symbol*, long count, atom* atoms) {
    main_thread_only();
    jboxgroup_newforpatcherview(first_view(patcher), patcher, count, atoms);
    return 0;
}

// Questions.

void jboxgroup_getboxes(_jboxgroup* x, long* count, atom** atoms) {
    main_thread_only();
    jboxgroup_boxes_forgroup(x, count, atoms);
}

// Null both for no boxes and when memory runs out. Otherwise the array is the caller's, to be
// freed with sysmem_freeptr.
static atom* new_atoms(const std::vector<_jbox*>& boxes) {
    auto* const atoms = boxes.empty() ? nullptr : (atom*)sysmem_newptr(boxes.size() * sizeof(atom));
    for (size_t i = 0; atoms && i < boxes.size(); ++i)
        atom_setobj(atoms + i, boxes[i]);
    return atoms;
}

long jboxgroup_boxes_forgroup(_jboxgroup* x, long* count, atom** atoms) {
    main_thread_only();
    if (!count || !atoms)
        return KERR_GENERIC;
    // Count and array always agree: either both are filled, or they are 0 and null and the result
    // is an error. A null group and an empty one are treated alike.
    const std::vector<_jbox*> boxes = x ? items<_jbox>(x->boxes) : std::vector<_jbox*>();
    *atoms = new_atoms(boxes);
    *count = *atoms ? (long)boxes.size() : 0;
    return *atoms ? KERR_NONE : KERR_GENERIC;
}

_jboxgroup* jboxgroup_newestforbox(_jbox* box) {
    main_thread_only();
    if (!box || !box->patcher || !groups_of(box->patcher))
        return nullptr;
    // They come sorted with the newest in front, so the first is the answer.
    const std::vector<_jboxgroup*> found = groups_with_any({box});
    return found.empty() ? nullptr : found.front();
}

long jboxgroup_boxes_forbox(_jbox* box, long* count, atom** atoms) {
    _jboxgroup* const newest = jboxgroup_newestforbox(box);
    if (!newest)
        return KERR_GENERIC;
    // Without a place for the boxes this only tells whether the box is in a group.
    return count && atoms ? jboxgroup_boxes_forgroup(newest, count, atoms) : (long)KERR_NONE;
}

long jboxgroup_boxisgrouped(_jbox* box) {
    return jboxgroup_newestforbox(box) != nullptr;
}

long jboxgroup_intersects_selection(_jboxgroup* x, void* view) {
    main_thread_only();
    const std::vector<_jbox*> boxes = items<_jbox>(x->boxes);
    return std::any_of(boxes.begin(), boxes.end(), [view](_jbox* box) {
        return g_windows.jbox_is_selected_in_view(box, view) != 0;
    });
}

// Notes every group that can be reached from the boxes through shared members, as a place in the
// list and the ids of its boxes. With groups {a, b}, {c, d} and {b, e}, asking for a reaches the
// first, and through b the third, so the result has places 0 and 2. Ids are kept rather than
// pointers, so the note outlives the boxes.
boxgroups boxgroups_around(_jpatcher* patcher, long count, const atom* atoms) {
    main_thread_only();
    std::vector<_jbox*> reached = boxes_from(patcher, count, atoms);
    std::unordered_set<const _jboxgroup*> touched;
    while (!reached.empty()) {
        const _jbox* const box = reached.back();
        reached.pop_back();
        for (const _jboxgroup* const x : groups_with(box))
            if (touched.insert(x).second)
                for (_jbox* const other : items<_jbox>(x->boxes))
                    reached.push_back(other);
    }
    boxgroups result;
    long place = -1;
    for (const _jboxgroup* const x : items<_jboxgroup>(groups_of(patcher))) {
        // Counted for the groups that are skipped too, as it must be the index in the whole list.
        ++place;
        if (!touched.count(x))
            continue;
        std::vector<atom>& ids = result.emplace_back(BoxGroup{place, {}}).boxes;
        for (const _jbox* const box : items<_jbox>(x->boxes))
            atom_setsym(&ids.emplace_back(), box->id);
    }
    return result;
}

// Puts back the members that a noted group has lost; those still in it are passed over by
// jboxgroup_appendbox, as are ids that lead to no box. The places hold only if the list has the
// same groups in the same order as when they were noted. No group is made here.
void boxgroups_takeback(_jpatcher* patcher, const boxgroups& groups) {
    main_thread_only();
    _linklist* const all = groups_of(patcher);
    for (const BoxGroup& each : groups) {
        auto* const x = all ? (_jboxgroup*)linklist_getindex(all, each.place) : nullptr;
        for (const atom& id : each.boxes)
            if (x)
                jboxgroup_appendbox(x, jpatcher_getboxfromid(patcher, atom_getsym(&id)), 0);
        if (x)
            qelem_set(x->refresh);
    }
}

// Null for no groups. Otherwise the list is the caller's, but the groups in it are not.
static _linklist* list_of(const std::vector<_jboxgroup*>& groups) {
    _linklist* const list = groups.empty() ? nullptr : new_references();
    for (_jboxgroup* x : groups)
        if (list)
            linklist_append(list, x);
    return list;
}

_linklist* patcherview_getgroupsforboxes(void* view, long count, const atom* atoms) {
    main_thread_only();
    return list_of(groups_for(patcherview_get_patcher(view), count, atoms));
}

void patcherview_iterategroupsforboxes(void* view, method fn, void* data, long count,
                                       const atom* atoms) {
    main_thread_only();
    void* const patcher = patcherview_get_patcher(view);
    const std::vector<_jbox*> boxes = boxes_from(patcher, count, atoms);
    std::vector<_jboxgroup*> groups = items<_jboxgroup>(groups_of(patcher));
    // The list runs from old to new, so the function is asked about the newest group first.
    std::reverse(groups.begin(), groups.end());
    // The function gets each group with each box, member or not, and has to tell them apart
    // itself. When it returns other than 0, the rest of the boxes are skipped for this group, and
    // the next group follows.
    for (_jboxgroup* x : groups)
        for (_jbox* box : boxes)
            if (fn(x, box, view, data))
                break;
}

// Those of which one box at most would stay.
static std::vector<_jboxgroup*> groups_ended_without(void* patcher, long count, const atom* atoms) {
    std::vector<_jbox*> boxes = boxes_from(patcher, count, atoms);
    // Sorted by address, for the binary searches below.
    std::sort(boxes.begin(), boxes.end());
    std::vector<_jboxgroup*> groups = groups_for(patcher, count, atoms);
    std::erase_if(groups, [&](_jboxgroup* x) {
        const std::vector<_jbox*> members = items<_jbox>(x->boxes);
        // Counts the members that would stay. Of three boxes, taking two leaves one, and the group
        // is in the result; taking one leaves two, and it is not.
        return std::count_if(members.begin(), members.end(), [&](_jbox* box) {
                   return !std::binary_search(boxes.begin(), boxes.end(), box);
               }) > 1;
    });
    return groups;
}

long patcherview_removalwoulddeletegroup(void* view, long count, const atom* atoms,
                                         _linklist** list) {
    main_thread_only();
    const auto groups = groups_ended_without(patcherview_get_patcher(view), count, atoms);
    // A null list pointer asks for the number alone. A pointer to null receives a new list, or
    // stays null when there are no groups, and a list that is already there is added to.
    if (list && !*list)
        *list = list_of(groups);
    else if (list)
        for (_jboxgroup* x : groups)
            linklist_append(*list, x);
    return (long)groups.size();
}

// Edits.

long patcherview_creategroup_withboxes(void* view, long count, atom* atoms) {
    main_thread_only();
    return jboxgroup_newforpatcherview(view, patcherview_get_patcher(view), count, atoms);
}

long patcherview_appendtogroup_withboxes(void* view, long count, atom* atoms, long* addedcount,
                                         atom** added) {
    return jpatcher_appendtogroup((_jpatcher*)patcherview_get_patcher(view), count, atoms,
                                  addedcount, added);
}

long jpatcher_appendtogroup(_jpatcher* patcher, long count, atom* atoms, long* addedcount,
                            atom** added) {
    main_thread_only();
    // Cleared before anything can fail, so the caller never reads old values.
    if (addedcount)
        *addedcount = 0;
    if (added)
        *added = nullptr;
    const auto groups = groups_for(patcher, count, atoms);
    // The boxes must point to exactly one group, for otherwise it would be unclear which one the
    // rest should join.
    if (groups.size() != 1)
        return KERR_GENERIC;
    std::vector<_jbox*> boxes = boxes_from(patcher, count, atoms);
    // What is left are the newcomers. If all boxes are members already, that counts as an error.
    std::erase_if(boxes, [&](_jbox* box) { return holds(groups.front(), box); });
    if (boxes.empty())
        return KERR_GENERIC;
    for (_jbox* box : boxes)
        jboxgroup_appendbox(groups.front(), box, 0);
    if (addedcount && added && (*added = new_atoms(boxes)))
        *addedcount = (long)boxes.size();
    refresh(groups.front());
    return KERR_NONE;
}

long patcherview_removefromgroup_withboxes(void* view, long count, atom* atoms, long* groupcount,
                                           atom** groupboxes) {
    return jpatcher_removefromgroup((_jpatcher*)patcherview_get_patcher(view), count, atoms,
                                    groupcount, groupboxes);
}

long jpatcher_removefromgroup(_jpatcher* patcher, long count, atom* atoms, long* groupcount,
                              atom** groupboxes) {
    main_thread_only();
    const auto groups = groups_for(patcher, count, atoms);
    if (groupcount && groupboxes) {
        *groupcount = 0;
        *groupboxes = nullptr;
        // Taken before the removal, as the group may lose boxes or end below. With several groups
        // there is no single answer, and the result stays empty.
        if (groups.size() == 1)
            jboxgroup_boxes_forgroup(groups.front(), groupcount, groupboxes);
    }
    std::vector<_jbox*> boxes = boxes_from(patcher, count, atoms);
    std::sort(boxes.begin(), boxes.end());
    for (_jboxgroup* x : groups) {
        bool ended = false;
        // Stops as soon as the group has ended, since x is freed then. If a, b and c are all to
        // go, the group ends with b, and c is not asked for. The null view puts off drawing to the
        // one refresh that follows.
        for (_jbox* box : items<_jbox>(x->boxes))
            if (!ended && std::binary_search(boxes.begin(), boxes.end(), box))
                ended = jboxgroup_removebox(x, box, nullptr);
        if (!ended)
            refresh(x);
    }
    return KERR_NONE;
}

long patcherview_freegroup_withboxes(void* view, long count, atom* atoms) {
    return jpatcher_freegroup_withboxes((_jpatcher*)patcherview_get_patcher(view), count, atoms);
}

long jpatcher_freegroup_withboxes(_jpatcher* patcher, long count, atom* atoms) {
    main_thread_only();
    if (!patcher || groups_for(patcher, count, atoms).empty())
        return KERR_NONE;
    // One group that would be left with one box or none is enough to send the whole request as a
    // delete; only if all of them keep at least two is it a remove.
    const bool ends = !groups_ended_without(patcher, count, atoms).empty();
    const long result =
        (ends ? jpatchercontroller_jboxgroup_delete : jpatchercontroller_jboxgroup_remove)(
            jpatcher_get_controller(patcher), count, atoms);
    // Closes the gaps that ended groups leave: 1 and 3 become 1 and 2.
    renumber(groups_of(patcher));
    for (const _jboxgroup* x : items<_jboxgroup>(groups_of(patcher)))
        qelem_set(x->refresh);
    return result;
}

long patcherview_appendtogroup(void* view) {
    main_thread_only();
    const AttributeValue selected(view, "selectedboxes"_sym);
    if (selected.count < 1)
        return KERR_GENERIC;
    return jpatchercontroller_jboxgroup_append(
        jpatcher_get_controller(patcherview_get_patcher(view)), selected.count, selected.atoms);
}

long patcherview_newgroup_fromnewobjects(void* view) {
    main_thread_only();
    jboxgroup_initclass();
    // The selection is first offered to an existing group. A result of 0 means that it was taken,
    // and no new group is needed.
    if (!patcherview_appendtogroup(view))
        return KERR_NONE;
    void* const patcher = patcherview_get_patcher(view);
    long count = 0;
    atom* boxes = nullptr;
    long result = jpatcher_getnewobjects(patcher, &count, &boxes);
    // One new box alone makes no group, and the result is then that of the question for the new
    // objects.
    if (count > 1)
        result =
            jpatchercontroller_jboxgroup_create(jpatcher_get_controller(patcher), count, boxes);
    sysmem_freeptr(boxes);
    return result;
}

// Dictionaries.

static void jboxgroup_grouplist_appendtodictionary(_dictionary* d,
                                                   const std::vector<_jboxgroup*>& groups) {
    std::vector<atom> records;
    for (const _jboxgroup* x : groups) {
        std::vector<atom> ids;
        for (const _jbox* box : items<_jbox>(x->boxes))
            atom_setsym(&ids.emplace_back(), box->id);
        // A group without boxes gets no record, and if no record is left the key is not written at
        // all.
        _dictionary* const record = ids.empty() ? nullptr : new_record();
        if (!record)
            continue;
        dictionary_appendatoms(record, "boxes"_sym, (long)ids.size(), ids.data());
        atom_setobj(&records.emplace_back(), record);
    }
    if (!records.empty())
        add_records(d, "boxgroups"_sym, (long)records.size(), records.data());
}

void jboxgroup_appendtodictionary(void* patcher, _dictionary* d) {
    main_thread_only();
    jboxgroup_grouplist_appendtodictionary(d, items<_jboxgroup>(groups_of(patcher)));
}

void jpatcher_appendgroupstodictionary(_jpatcher* patcher, _dictionary* d, long count,
                                       const atom* atoms) {
    main_thread_only();
    std::vector<_jboxgroup*> groups = items<_jboxgroup>(groups_of(patcher));
    if (groups.empty())
        return;
    std::vector<_jbox*> boxes = boxes_from(patcher, count, atoms);
    std::sort(boxes.begin(), boxes.end());
    // Only groups that lie wholly within the boxes are written. With a and b given, {a, b} is kept
    // and {b, c} is not.
    std::erase_if(groups, [&](const _jboxgroup* x) {
        const std::vector<_jbox*> members = items<_jbox>(x->boxes);
        return !std::all_of(members.begin(), members.end(), [&](_jbox* box) {
            return std::binary_search(boxes.begin(), boxes.end(), box);
        });
    });
    jboxgroup_grouplist_appendtodictionary(d, groups);
}

void patcherview_appendgroupstodictionary(void* view, _dictionary* d, long count,
                                          const atom* atoms) {
    if (void* const patcher = patcherview_get_patcher(view))
        jpatcher_appendgroupstodictionary((_jpatcher*)patcher, d, count, atoms);
}

void jboxgroup_restorefromdictionary(void* patcher, _dictionary* d) {
    main_thread_only();
    long count = 0;
    atom* groups = nullptr;
    if (dictionary_getatoms(d, "boxgroups"_sym, &count, &groups))
        return;
    // Groups are made in the order in which they were written, so their numbers and ages keep that
    // order as well. A record is either a dictionary with the ids under a key or a bare array of
    // them.
    for (long i = 0; i < count; ++i) {
        long size = 0;
        atom* ids = nullptr;
        if (atomisdictionary(groups + i))
            dictionary_getatoms((_dictionary*)groups[i].value.as_obj, "boxes"_sym, &size, &ids);
        else if (atomisatomarray(groups + i))
            atomarray_getatoms((_atomarray*)groups[i].value.as_obj, &size, &ids);
        std::vector<atom> boxes;
        // Ids pass through the patcher's name changes first, so that boxes renamed on the way in
        // are found. Ids without a box are dropped, and a group with none left is refused by
        // jboxgroup_newat.
        for (long j = 0; j < size; ++j)
            if (_jbox* const box = jpatcher_getboxfromid(
                    patcher, jpatcher_getnamechange(patcher, atom_getsym(ids + j))))
                atom_setobj(&boxes.emplace_back(), box);
        jboxgroup_newforpatcherview(first_view((_jpatcher*)patcher), (_jpatcher*)patcher,
                                    (long)boxes.size(), boxes.data());
    }
}

// The log.

void jboxgroup_beginlognewgroups() {
    main_thread_only();
    // A log that is already running goes on, with the groups it has.
    if (!s_newgroups)
        s_newgroups = new_references();
}

long jboxgroup_loggedgroupscount() {
    main_thread_only();
    return s_newgroups ? linklist_getsize(s_newgroups) : 0;
}

long jboxgroup_boxes_forloggedgroup(long index, long* count, atom** atoms) {
    main_thread_only();
    // Without a log the group is null, and the caller gets 0 boxes and an error. Indices shift
    // when a logged group is freed.
    return jboxgroup_boxes_forgroup(
        s_newgroups ? (_jboxgroup*)linklist_getindex(s_newgroups, index) : nullptr, count, atoms);
}

void jboxgroup_endlognewgroups() {
    main_thread_only();
    if (s_newgroups)
        linklist_chuck(std::exchange(s_newgroups, nullptr));
}

// What its boxes, and the views that show it, tell a group.

static void hear_attribute(_jboxgroup* x, void* view, symbol* name) {
    void* const outline = outline_in(x, view);
    if (name == "selectedboxes"_sym) {
        const long selected = jboxgroup_intersects_selection(x, view);
        if (selected)
            jboxgroup_show(x, view);
        // Looked up again, as jboxgroup_show may have made the outline just now. It is told of an
        // empty selection too, so that its mark goes away.
        if (void* const now = outline_in(x, view))
            g_windows.boxgroupcomponent_setselected(now, selected);
    } else if (name == "locked"_sym && outline && patcherview_get_locked(view)) {
        // Done here because jboxgroup_show leaves the outline of a locked view alone.
        g_windows.boxgroupcomponent_fade(outline);
    } else if ((name == "locked"_sym && outline) || name == "presentation"_sym) {
        // A change of mode is followed even without an outline, since it may bring boxes into view
        // for the first time.
        jboxgroup_show(x, view);
    }
}

// Attributes of boxes change on any thread, and are nothing to the group.
static void jboxgroup_notify(_jboxgroup* x, symbol*, symbol* message, void* sender, void* data) {
    // Sent by a box or by a view. Membership tells which, and must be asked before the box leaves
    // the map.
    if (message == "free"_sym) {
        const bool member = holds(x, sender);
        void* const outline = member ? nullptr : outline_in(x, sender);
        object_detach_byptr(x, sender);
        if (member) { // a script has erased it
            leave(x, sender);
            linklist_chuckobject(x->boxes, sender);
            // The group stays, however few boxes are left, so that boxgroups_takeback can fill it
            // again. An empty one has its outlines faded by the refresh.
            qelem_set(x->refresh);
        }
        if (outline)
            g_windows.boxgroupcomponent_free(outline);
    } else if (message == "moved_or_resized"_sym) {
        // Queued, so that 50 boxes dragged together cause one refresh and not 50.
        qelem_set(x->refresh);
    } else if (message == "attr_modified"_sym && data && !class_is_ui(object_class(sender))) {
        hear_attribute(x, sender, (symbol*)object_method(data, "getname"_sym));
    }
}

static void jboxgroup_componentnotify(_jboxgroup* x, symbol* message, void* component) {
    // Drops the reference to an outline that is going away, so that neither outline_in nor
    // jboxgroup_free meets it again.
    if (message == "free"_sym && x->components)
        linklist_chuckobject(x->components, component);
}

static long jboxgroup_getindex(_jboxgroup* x) {
    return x->number;
}

void jboxgroup_initclass() {
    main_thread_only();
    // May be called before each use, as only the first call does anything.
    if (s_class)
        return;
    zubclass* const c = class_new("jboxgroup", (method)jboxgroup_new, (method)jboxgroup_free,
                                  sizeof(_jboxgroup), nullptr, ATYPE_GIMME, 0);
    class_obexoffset_set(c, offsetof(_jboxgroup, obex));
    class_addmethod(c, (method)jboxgroup_notify, "notify", ATYPE_CANT, 0);
    class_addmethod(c, (method)jboxgroup_componentnotify, "componentnotify", ATYPE_CANT, 0);
    class_addmethod(c, (method)jboxgroup_getindex, "getindex", ATYPE_CANT, 0);
    class_addmethod(c, (method)jboxgroup_getboxes, "getboxes", ATYPE_CANT, 0);
    class_register("nobox"_sym, c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

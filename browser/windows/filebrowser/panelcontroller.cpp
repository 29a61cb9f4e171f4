// What the lists of a panel ask it for: results and tabs. All arguments are plain.
#include "browser/windows/filebrowser/owner.h"
#include "browser/windows/filebrowser/panelparts.h"
#include "browser/windows/filebrowser/patcherbrowser.h"
#include "graphics/themecolor.h"
#include "kernel/object/watch.h"
#include "patcher/dragging/jdrag.h"
#include "view/patcherview.h"
#include "zub/dictionary.h"
#include "zub/jpatcher.h"
#include "zub/object_attr.h"
#include "zub/popupmenu.h"
#include "zub/post.h"
#include "zub/sysmem.h"

#include <cstring>
#include <unordered_map>
#include <utility>

static constexpr _jrgba no_color{};

// The list of dictionaries under the key.
static std::pair<long, atom*> entries_of(_dictionary* d, symbol* key) {
    long count = 0;
    atom* atoms = nullptr;
    // A null dictionary, a missing key or a failed read all give an empty list, so callers can
    // loop or compare indexes without further tests. They read the atoms in place and do not free
    // them.
    if (!d || dictionary_getatoms(d, key, &count, &atoms))
        return {0, nullptr};
    return {count, atoms};
}

static _dictionary* nth(_dictionary* d, symbol* key, long index) { // or null
    const auto [count, atoms] = entries_of(d, key);
    // With three entries, 0 to 2 are valid; -1 and 3 give null.
    return index >= 0 && index < count ? (_dictionary*)atom_getobj(atoms + index) : nullptr;
}

// --- Results

_dictionary* panel_result(const _patcherbrowser* x, long index) {
    // The result is borrowed from x->found, which show_results replaces when a new answer arrives,
    // so don't keep the pointer beyond the call.
    return nth(x->found, "results"_sym, index);
}

static void results_getrowheight(_patcherbrowser*, long* height) {
    *height = 22;
}

static void results_count(_patcherbrowser* x, long* count) {
    *count = entries_of(x->found, "results"_sym).first;
}

static void* getnthresult(_patcherbrowser* x, long index) {
    return panel_result(x, index);
}

static void results_getitem(_patcherbrowser* x, long index, long, const char** title,
                            const char** second, const char** info, char* isnew) {
    _dictionary* const result = panel_result(x, index);
    *title = get_text(result, "displayname"_sym);
    if (second)
        *second = get_text(result, "filename"_sym);
    // Cleared first, because the owner may leave it alone.
    if (info) {
        *info = nullptr;
        ask_owner(x, "getresultinfo"_sym, index, result, info);
    }
    // The texts here belong to others, so the list must not free them; only text made for the
    // caller is marked as new.
    if (isnew)
        *isnew = 0;
}

static void results_itemcolors(_patcherbrowser*, long index, long selected, _jrgba* background,
                               _jrgba* frame, _jrgba* text) {
    *background = theme_color(index % 2 ? "patcherbrowser_results_darkrowbg"_sym
                                        : "patcherbrowser_results_lightrowbg"_sym);
    *frame = selected ? theme_color("patcherbrowser_results_selected"_sym) : no_color;
    *text = theme_color("patcherbrowser_results_textcolor"_sym);
}

static void show_details(_patcherbrowser* x, long index) {
    if (!x->details)
        return;
    const char* text = nullptr;
    char isnew = 0;
    // The row may no longer have a result. Then the owner isn't asked, and the details are simply
    // emptied below.
    _dictionary* const result = panel_result(x, index);
    if (result)
        ask_owner(x, "makedetails"_sym, result, &text, &isnew);
    object_attr_setsym(x->details, "text"_sym, ps_);
    if (text && *text)
        object_method(x->details, "prepend2"_sym, text);
    // Freed only after the box has been given the text, and only if the owner said that it was
    // made for this call.
    if (isnew)
        sysmem_freeptr((void*)text);
}

// As the patcher takes a drop in the middle of its view: one step of undo.
static void results_itemdblclick(_patcherbrowser* x, long index) {
    // Without a target there is no patcher to insert into, so no dragger is made at all.
    object* const dragger = x->target ? browserdragger_new(x, index) : nullptr;
    if (!dragger)
        return;
    _jdrag* const drag = jdrag_new();
    jdrag_addsource(drag, dragger, nullptr);
    // Nothing may read x after this call.
    object_method(x->target->patcher, "insertdrag"_sym, drag, x->target); // may close the panel
}

namespace {
// A drag may end anywhere: over the panel, a patcher or nothing. Then the panel gets clicks again.
struct DragEnd : juce::MouseListener {
    // Listening lasts exactly as long as the object. If the panel is freed during a drag, its
    // parts are deleted, and this listener is removed with them.
    explicit DragEnd(_patcherbrowser* panel) : x(panel) {
        juce::Desktop::getInstance().addGlobalMouseListener(this);
    }
    ~DragEnd() override { juce::Desktop::getInstance().removeGlobalMouseListener(this); }

    // Later: the drop comes first.
    void mouseUp(const juce::MouseEvent&) override {
        // Holds a weak reference instead of this, since the panel and its DragEnd may be gone by
        // the time the message is handled.
        juce::MessageManager::callAsync([self = juce::WeakReference<DragEnd>(this)] {
            if (!self)
                return;
            _patcherbrowser* const x = self->x;
            // Taken out of the parts before anything else: the object stays alive until the end of
            // this block even if the panel is freed, and the empty place lets results_getdrag
            // start a new one for the next drag.
            const std::unique_ptr<juce::MouseListener> over = std::move(x->parts->drags);
            const ObjectWatch watch(x);
            // A panel that was shrunk during the drag frees itself here, hence the watch before
            // the click screen comes back.
            object_method(x, "mouseup"_sym);
            if (watch)
                patcherbrowser_enableclickscreen(x, 1);
        });
    }

    _patcherbrowser* const x;
    JUCE_DECLARE_WEAK_REFERENCEABLE(DragEnd)
};
} // namespace

// The screen that catches clicks would catch the drop, too.
static void results_getdrag(_patcherbrowser* x, long index, object** dragger) {
    *dragger = browserdragger_new(x, index);
    // With a listener in place the click screen is already off, so asking for a second dragger
    // during the same drag changes nothing.
    if (!*dragger || x->parts->drags)
        return;
    x->parts->drags = std::make_unique<DragEnd>(x);
    patcherbrowser_enableclickscreen(x, 0);
}

static void results_previewcomponent(_patcherbrowser* x, long, juce::Component** component) {
    ask_owner(x, "createpreviewcomponent"_sym, x, component);
}

static void results_rowfilename(_patcherbrowser* x, long index, const char** name) {
    *name = get_text(panel_result(x, index), "filename"_sym);
}

static void results_addmetadata(_patcherbrowser* x, long index, _dictionary* d) {
    // A result without metadata leaves the caller's dictionary as it was.
    if (_dictionary* const metadata = get_metadata(panel_result(x, index)))
        dictionary_merge_to_existing(metadata, d, nullptr);
}

static void results_contextmenu(_patcherbrowser* x, long index, long item) {
    ask_owner(x, "contextmenu"_sym, x, index, item);
}

static void results_getcontextmenu(_patcherbrowser* x, long index, long* count, symbol*** items) {
    *count = 0;
    *items = nullptr;
    // If the owner does not answer, the count stays 0 and the menu gets no items from it.
    ask_owner(x, "getcontextmenu"_sym, x, index, count, items);
}

// --- Tabs

static std::unordered_map<symbol*, _dictionary*> s_lasttabs; // by category: what the tab asked for

void panel_remembertab(_patcherbrowser* x) {
    if (!x->extra) {
        cpost("NOGOOD!\n");
        return;
    }
    // A reference into the map: a category seen for the first time gets a null entry here, which
    // is then filled in. The older clone is freed before it is replaced.
    _dictionary*& kept = s_lasttabs[x->category];
    if (kept)
        object_free(kept);
    kept = dictionary_clone(x->extra);
}

static void use_extra(_patcherbrowser* x, long tab, long subtab) {
    _dictionary* extra = nullptr;
    // If the owner has no answer, the former dictionary stays in use. Otherwise the new one passes
    // to the panel, which frees it at the next change or when it closes.
    if (!ask_owner(x, "ouc_dictionary"_sym, tab, subtab, &extra))
        return;
    if (_dictionary* const before = std::exchange(x->extra, extra))
        object_free(before);
}

static void make_current(_patcherbrowser* x, long tab, long subtab) {
    // The row shows the name of its subtab, so it is repainted only when that changes: going from
    // 0 to 2, the exchange returns 0, which differs from 2.
    if (std::exchange(x->subtab, subtab) != subtab && x->filtertabs)
        object_method(x->filtertabs, "repaintrow"_sym, tab);
    // The order matters: the owner's new dictionary has to be in x->extra before it is remembered
    // and before the query takes a copy of it.
    use_extra(x, tab, subtab);
    panel_remembertab(x);
    patcherbrowser_sendquery(x);
}

static void filtertab_itemselected(_patcherbrowser* x, long index) {
    // No selection: the last query and its results stay.
    if (index < 0)
        return;
    x->parts->tabheard = true;
    // A subtab that is waiting is used once and then cleared to -1, so a later click on a tab
    // starts at subtab 0.
    const long pending = std::exchange(x->pendingsubtab, -1);
    make_current(x, index, pending < 0 ? 0 : pending);
}

static void select_tab(_patcherbrowser* x, long index) {
    atom a;
    atom_setlong(&a, index);
    // Setting the attribute makes the list report the choice, but not when that tab was chosen
    // already. The flag is cleared first to tell the two apart, so that the query goes out in both
    // cases.
    x->parts->tabheard = false;
    object_attr_setvalueof(x->filtertabs, "selected"_sym, 1, &a);
    if (!x->parts->tabheard) // it was chosen already
        filtertab_itemselected(x, index);
}

static symbol* label_of(_dictionary* tab) {
    // Made a symbol so that labels can be compared by pointer, as restore_tab does.
    return gensym(get_text(tab, "label"_sym));
}

// For the names All, Drums and Bass, Bass gives 2. A name that is no longer there gives 0, the
// same as the first.
static long position_of(_dictionary* tab, const symbol* subcategory) {
    const auto [count, names] = entries_of(tab, "subcategories"_sym);
    for (long i = 0; i < count; ++i)
        if (atom_getsym(names + i) == subcategory)
            return i;
    return 0;
}

static bool restore_tab(_patcherbrowser* x) {
    const auto kept = s_lasttabs.find(x->category);
    // With nothing remembered the category is the empty symbol, which keeps the loop from running
    // and kept->second from being read at the end of the map.
    symbol* const category = kept == s_lasttabs.end() ? ps_ : get_category(kept->second);
    const long count = entries_of(x->tabs, "tabs"_sym).first;
    for (long i = 0; category != ps_ && i < count; ++i) {
        _dictionary* const tab = nth(x->tabs, "tabs"_sym, i);
        if (label_of(tab) != category)
            continue;
        // Must be set before select_tab, because filtertab_itemselected picks it up during that
        // call.
        x->pendingsubtab = position_of(tab, gensym(get_text(kept->second, "subcategory"_sym)));
        select_tab(x, i);
        return true;
    }
    return false;
}

void patcherbrowser_initquery(_patcherbrowser* x) {
    // A panel without a list of tabs asks the owner for tab 0 and subtab 0 directly. With a list,
    // the query is sent by way of select_tab.
    if (!x->filtertabs) {
        use_extra(x, 0, 0);
        patcherbrowser_sendquery(x);
    } else if (!restore_tab(x)) {
        select_tab(x, 0);
    }
}

void panel_buildtabs(_patcherbrowser* x) {
    _dictionary* tabs = nullptr;
    panel_askbase(x);
    ask_owner(x, "filtertab"_sym, &tabs);
    // An owner that gives no tabs leaves this null, and the list then counts zero rows. The new
    // dictionary belongs to the panel, the previous one is freed.
    if (_dictionary* const before = std::exchange(x->tabs, tabs))
        object_free(before);
    long chosen = 0;
    if (tabs)
        dictionary_getdeflong(tabs, "defaultvalue"_sym, &chosen, 0);
    x->defaulttab = chosen;
    // Last, since the list asks for its rows from x->tabs.
    if (x->filtertabs)
        object_method(x->filtertabs, "refresh"_sym);
}

static long selected_tab(const _patcherbrowser* x) { // or -1
    long count = 0;
    atom* chosen = nullptr;
    object_attr_getvalueof(x->filtertabs, "selected"_sym, &count, &chosen);
    const long index = count > 0 ? atom_getlong(chosen) : -1;
    // The attribute hands out its own array of atoms, which is freed once the number has been
    // read.
    sysmem_freeptr(chosen);
    return index;
}

void patcherbrowser_updatefiltertabs(_patcherbrowser* x) {
    // Read before the list is refreshed. If tab 4 was chosen and only three tabs remain, 4 < 3
    // fails and tab 0 is taken; otherwise the same tab is chosen again, which sends a new query
    // and returns it to subtab 0.
    const long before = x->filtertabs ? selected_tab(x) : -1;
    panel_buildtabs(x);
    if (x->filtertabs)
        select_tab(x, before >= 0 && before < entries_of(x->tabs, "tabs"_sym).first ? before : 0);
}

static void filtertab_getrowheight(_patcherbrowser* x, long* height) {
    *height = x->owner ? object_attr_getlong(x->owner, "rowheight"_sym) : 22;
}

static void filtertab_count(_patcherbrowser* x, long* count) {
    *count = entries_of(x->tabs, "tabs"_sym).first;
}

// The chosen tab also says to which part of it the results are narrowed.
static void filtertab_getitem(_patcherbrowser* x, long index, long selected, char** text, char**,
                              char**, char* isnew) {
    _dictionary* const tab = nth(x->tabs, "tabs"_sym, index);
    const symbol* const label = label_of(tab);
    const auto [count, names] = entries_of(tab, "subcategories"_sym);
    *text = (char*)label->name;
    *isnew = 0;
    // Subtab 0 stands for the tab as a whole and adds nothing to the label. The upper bound
    // matters when this tab has fewer subcategories than x->subtab expects.
    if (!selected || x->subtab <= 0 || x->subtab >= count)
        return;
    // Label Audio with subtab 2 named Bass gives "Audio Bass": 10 characters, so 11 bytes with the
    // closing zero.
    const std::string whole = std::string(label->name) + " " + atom_getsym(names + x->subtab)->name;
    char* const copy = (char*)sysmem_newptr((long)whole.size() + 1);
    // Without memory the plain label stands, still marked as not new. Only the copy is marked for
    // the list to free; the label's name belongs to its symbol.
    if (!copy)
        return;
    memcpy(copy, whole.c_str(), whole.size() + 1);
    *text = copy;
    *isnew = 1;
}

static void filtertab_itemcolors(_patcherbrowser*, long, long selected, _jrgba* background,
                                 _jrgba* frame, _jrgba* text) {
    *background = theme_color("browser_background"_sym);
    *frame = no_color;
    *text = theme_color(selected ? "toolbar_active_unique"_sym
                                 : "patcherbrowser_results_textcolor"_sym);
}

static void filtertab_itemdblclick(_patcherbrowser*, long) {
}

static void filtertab_itemsubmenucount(_patcherbrowser* x, long index, long* count) {
    *count = 0;
    // The count stays 0, meaning no submenu, unless the owner sets it.
    ask_owner(x, "submenucount"_sym, index, count);
}

static void filtertab_itemsubmenupopup(_patcherbrowser* x, long index, _rect area) {
    t_jpopupmenu* const menu = jpopupmenu_create();
    jpopupmenu_setstandardstyle(menu, 1, 0, 0);
    const auto [count, names] = entries_of(nth(x->tabs, "tabs"_sym, index), "subcategories"_sym);
    // Items are numbered from 1 because 0 means that nothing was chosen. The third subcategory is
    // item 3 and comes back as subtab 2. The check mark needs both the subtab and the tab to
    // match, since x->subtab belongs to the selected tab only.
    for (long i = 0; i < count; ++i)
        jpopupmenu_additem(menu, (int)i + 1, atom_getsym(names + i)->name, nullptr,
                           x->subtab == i && selected_tab(x) == index, 0, nullptr);
    const ObjectWatch watch(x);
    // Tells patcherbrowser_clickinscreen that clicks now belong to the menu and must not close the
    // panel.
    x->popupopen = 1;
    const int chosen = jpopupmenu_popup_belowrect(menu, area, 0);
    // Destroyed before the watch is tested, so the menu is not left behind when the panel was
    // freed while it was open.
    jpopupmenu_destroy(menu);
    if (!watch)
        return;
    x->popupopen = 0;
    if (chosen > 0)
        make_current(x, index, chosen - 1);
}

void panel_addcontroller(zubclass* c) {
    // The casts hide the real signatures from the compiler, so the arguments of each function have
    // to match by hand what the lists send. Selecting a result and asking for its info share one
    // function.
    const messagerow messages[] = {
        {"getnthresult", (method)getnthresult},
        {"results_getrowheight", (method)results_getrowheight},
        {"results_count", (method)results_count},
        {"results_getitem", (method)results_getitem},
        {"results_itemcolors", (method)results_itemcolors},
        {"results_itemselected", (method)show_details},
        {"results_displayinfo", (method)show_details},
        {"results_itemdblclick", (method)results_itemdblclick},
        {"results_getdrag", (method)results_getdrag},
        {"results_previewcomponent", (method)results_previewcomponent},
        {"results_rowfilename", (method)results_rowfilename},
        {"results_addmetadata", (method)results_addmetadata},
        {"results_contextmenu", (method)results_contextmenu},
        {"results_getcontextmenu", (method)results_getcontextmenu},
        {"filtertab_getrowheight", (method)filtertab_getrowheight},
        {"filtertab_count", (method)filtertab_count},
        {"filtertab_getitem", (method)filtertab_getitem},
        {"filtertab_itemcolors", (method)filtertab_itemcolors},
        {"filtertab_itemselected", (method)filtertab_itemselected},
        {"filtertab_itemdblclick", (method)filtertab_itemdblclick},
        {"filtertab_itemsubmenucount", (method)filtertab_itemsubmenucount},
        {"filtertab_itemsubmenupopup", (method)filtertab_itemsubmenupopup},
    };
    class_addmessages(c, messages);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

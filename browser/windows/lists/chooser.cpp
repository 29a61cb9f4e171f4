/*
 * Runs the "chooser" box, a list of texts in a table whose chosen items go out of its outlets. The
 * texts lie behind a lock because messages may come from several threads, while the table belongs
 * to the main thread. Each change of the texts schedules one do_update(), which fills the table
 * again and restores the selection. Messages choose through choose(), the mouse through
 * select_by_user(), and both end in send(). Sending and notifying may free the box, so an
 * ObjectWatch or an outlet_send is looked at before the box is used again.
 */
#include "browser/windows/lists/chooser.h"

#include "kernel/attributes/attributetable.h"
#include "kernel/containers/dictobj.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/watch.h"
#include "patcher/boxes/box_attributes.h"
#include "patcher/boxes/boxclass.h"
#include "patcher/startupclasses.h"
#include "ui/tables/jdataview.h"
#include "ui/tables/tabletexts.h"
#include "zub/atom.h"
#include "zub/atomarray.h"
#include "zub/atomtext.h"
#include "zub/class.h"
#include "zub/clock.h"
#include "zub/dictionary.h"
#include "zub/dictobj.h"
#include "zub/filekind.h"
#include "zub/format.h"
#include "zub/jgraphics.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/patcherview.h"
#include "zub/post.h"
#include "zub/preset.h"
#include "zub/registry.h"
#include "zub/stringutil.h"
#include "zub/style.h"
#include "zub/sysmem.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <juce_gui_basics/juce_gui_basics.h>

#include <algorithm>
#include <cstring>
#include <utility>

static zubclass* s_class;

// Also keeps the counts well within the short that outlet_anything() is given.
constexpr size_t most_reported = 1024; // selected rows

// Rows of the table are the items' numbers, from 1.
static void* row_of(long index) {
    // Starting at 1 keeps item 0 apart from null, which stands for no row in select_by_user() and
    // ends the array of selected rows in find_chosen(). Item 0 is row 1, item 4 is row 5.
    return (void*)(index + 1);
}

static long index_of(void* row) {
    return (long)row - 1;
}

// --- The items

long chooser_count(_chooser* x) {
    // The count can be out of date as soon as the lock is released, so it doesn't vouch for an
    // index later on: chooser_gettext() checks again.
    const std::lock_guard hold(x->items->lock);
    return (long)x->items->texts.size();
}

bool chooser_gettext(_chooser* x, long index, std::string& text) {
    // Check and copy share one lock, so the caller has a text of its own whatever happens to the
    // list next. If there is no such item, `text` stays as it was.
    const std::lock_guard hold(x->items->lock);
    if (index < 0 || index >= (long)x->items->texts.size())
        return false;
    text = x->items->texts[(size_t)index];
    return true;
}

static std::string text_of(long count, const atom* atoms) {
    long size = 0;
    char* text = nullptr;
    // atom_gettext() allocates the text, which is copied and then freed here. No atoms, or an
    // error, give an empty string. The atoms Verse and 2 become "Verse 2", and a symbol with a
    // space in it gets no quotes.
    if (count < 1 || atom_gettext(count, atoms, &size, &text,
                                  ATOM_GETTEXT_SYM_NO_QUOTE | ATOM_GETTEXT_NO_ESCAPE))
        return {};
    const std::string result = text;
    sysmem_freeptr(text);
    return result;
}

// --- The table, on the main thread

// Of several selected rows the table knows, while somebody sees it.
static const std::vector<void*>& find_chosen(_chooser* x) {
    std::vector<void*>& chosen = x->items->chosen;
    // Without a view or without rows the last known selection stands. That is how it survives a
    // closed window.
    if (!jdataview_firstview(x->table) || !jdataview_getnumrows(x->table))
        return chosen;
    void** const rows = jdataview_getselectedrows(x->table);
    chosen.clear();
    // The array ends with a null and is freed here; it can also be null itself.
    for (void** row = rows; row && *row; ++row)
        chosen.push_back(*row);
    if (rows)
        sysmem_freeptr(rows);
    return chosen;
}

static void show_selected(_chooser* x) {
    // The table may still hold the old rows, and show_chosen() selects the right one at the end of
    // the update.
    if (x->updating) // which does it
        return;
    x->items->chosen = {row_of(x->selected)};
    // While this is set, select_by_user() ignores what the table reports. Otherwise a selection
    // made by the program would be sent out like a click.
    x->selecting = 1;
    jdataview_selectcell(x->table, "list"_sym, row_of(x->selected));
    x->selecting = 0;
}

// After the table has new rows, or a new view.
static void show_chosen(_chooser* x, std::vector<void*> chosen) {
    const long count = chooser_count(x);
    // Rows beyond the end of a shorter list are dropped: with 3 items left, row 3 stays and row 4
    // goes.
    std::erase_if(chosen, [count](void* row) { return index_of(row) >= count; });
    // Several rows come back as they were. If none is left, or only one can be selected, the row
    // of `selected` is shown, provided that something has been chosen at all.
    if (x->multiselect && !chosen.empty()) {
        x->selecting = 1;
        jdataview_selectrows(x->table, chosen);
        x->selecting = 0;
    } else if (x->shows && x->selected < count) {
        show_selected(x);
    }
}

static void do_update(_chooser* x) {
    // Cleared before the texts are read, so a change that comes in from now on schedules an update
    // of its own, and show_selected() isn't turned away below. When choose() has already done the
    // update, the deferred call finds 0 here and leaves.
    if (!x->updating.exchange(0))
        return;
    // A copy, taken while the old rows are still in the table, since show_selected() overwrites
    // the stored selection.
    const std::vector<void*> chosen = find_chosen(x);
    std::vector<void*> rows((size_t)chooser_count(x));
    for (size_t i = 0; i < rows.size(); ++i)
        rows[i] = row_of((long)i);
    x->selecting = 1;
    jdataview_clear(x->table);
    jdataview_addrows(x->table, (long)rows.size(), rows.data());
    x->selecting = 0;
    jdataview_redrawcolumn(x->table, "list"_sym);
    show_chosen(x, chosen);
}

static void update_later(_chooser* x) {
    // Only the change that turns the flag from 0 to 1 schedules anything: ten "append" messages
    // before the main thread gets to it make one update.
    if (!x->updating.exchange(1))
        defer_low(x, (method)do_update, nullptr, 0, nullptr);
}

static void do_redraw(_chooser* x) {
    jdataview_redrawcolumn(x->table, "list"_sym);
}

void chooser_redraw(_chooser* x) {
    // May be called from other threads, since the table is touched only in the deferred call.
    defer(x, (method)do_redraw, nullptr, 0, nullptr);
}

static double font_height(_chooser* x) {
    double width = 0, height = 0;
    t_jfont* const font = jbox_createfont(x);
    jfont_text_measure(font, nullptr, &width, &height);
    jfont_destroy(font);
    return height;
}

long chooser_measuredmargin(_chooser* x) {
    // 0 means that nothing has been measured yet. A "margin" of 0 asks for 0.8 of the font's
    // height: 16 gives 12.8, cut to 12.
    if (!x->usedmargin)
        x->usedmargin = x->margin ? x->margin : (long)(0.8 * font_height(x));
    return x->usedmargin;
}

static void measure_rows(_chooser* x) {
    // The margin depends on the font as the row height does, so it is forgotten here and measured
    // again when next needed. A font 16 high gives rows of 25.
    x->usedmargin = 0;
    jdataview_setheight(x->table, (long)(1.6 * font_height(x)));
}

// --- What goes out. Each message may free the box.

static void send_item(_chooser* x, outlet* to, const std::string& text) {
    // The item or its path is the selector of the message, not an argument. Without a folder, or
    // when it is to be ignored, the bare text goes out; concatenated, the whole path as one
    // symbol; otherwise the folder is the selector and the text its one argument.
    if (!x->folder || x->prefix_mode == CHOOSER_IGNORE) {
        outlet_anything(to, gensym(text.c_str()), 0, nullptr);
    } else if (x->prefix_mode == CHOOSER_CONCATENATE) {
        outlet_anything(to, gensym(chooser_pathname(x, text).c_str()), 0, nullptr);
    } else {
        atom item;
        atom_setsym(&item, gensym(text.c_str()));
        outlet_anything(to, gensym(chooser_pathname(x, "").c_str()), 1, &item);
    }
}

static void send_selection(_chooser* x, outlet* items, outlet* indices) {
    std::vector<atom> texts, numbers;
    const bool seen = jdataview_firstview(x->table) != nullptr;
    // Everything is collected before anything is sent, since the first message may change the
    // selection or free the box.
    for (void* const row : find_chosen(x)) {
        std::string text;
        const bool there = chooser_gettext(x, index_of(row), text);
        // With no view, the rows are the stored ones and may be older than the list, so the first
        // one without an item ends the collection.
        if (texts.size() == most_reported || (!there && !seen))
            break;
        if (there && x->folder && x->prefix_mode == CHOOSER_CONCATENATE)
            text = chooser_pathname(x, text);
        atom_setsym(&texts.emplace_back(), gensym(text.c_str()));
        atom_setlong(&numbers.emplace_back(), index_of(row));
    }
    if (texts.empty())
        return;
    outlet_send sends;
    outlet_sends_begin(&sends, indices);
    outlet_anything(items, "selecteditems"_sym, (short)texts.size(), texts.data());
    // `from` tells whether the box survived the first message. If not, the second outlet is gone
    // as well.
    if (sends.from)
        outlet_anything(indices, "selectedindices"_sym, (short)numbers.size(), numbers.data());
    outlet_sends_end(&sends);
}

static void send(_chooser* x, long index, bool doubleclick) {
    // Double clicks have a pair of outlets to themselves.
    outlet* const items = doubleclick ? x->doubleitem : x->item;
    outlet* const indices = doubleclick ? x->doubleindex : x->index;
    std::string text;
    // Here `index` plays no part: what goes out is the whole selection as find_chosen() knows it.
    if (x->multiselect) {
        send_selection(x, items, indices);
        return;
    }
    if (!chooser_gettext(x, index, text))
        return;
    outlet_send sends;
    outlet_sends_begin(&sends, indices);
    // The item goes out before its index, so whoever receives the index already has the text.
    send_item(x, items, text);
    if (sends.from)
        outlet_int(indices, index);
    outlet_sends_end(&sends);
}

// --- Choosing

static void tell_selected(_chooser* x) { // main thread
    const ObjectWatch there(x);
    // The listeners hear of the new value first, and one of them may free the box, so the row is
    // shown only if it is still there.
    object_notify(x, "modified"_sym, nullptr);
    if (there)
        show_selected(x);
}

static void choose(_chooser* x, long index, bool sends);

// Second half of a choice that came from another thread. choose() checks the index again, for the
// list may have become shorter on the way.
static void choose_later(_chooser* x, symbol*, long, atom* atoms) {
    choose(x, atom_getlong(atoms), atom_getlong(atoms + 1) != 0);
}

static void choose(_chooser* x, long index, bool sends) {
    // Out of range is ignored without a word. "next" on the last item relies on this, and so does
    // chooser_anything(), which passes the count when it finds nothing.
    if (index < 0 || index >= chooser_count(x))
        return;
    const bool main = systhread_ismainthread();
    if (x->multiselect && !main) { // what goes out is read from the table
        atom atoms[2];
        atom_setlong(atoms, index);
        atom_setlong(atoms + 1, sends);
        defer(x, (method)choose_later, nullptr, 2, atoms);
        return;
    }
    x->selected = index;
    x->shows = 1;
    const ObjectWatch there(x);
    if (main) {
        // Finishes a pending update at once. Otherwise show_selected() would leave the row to it,
        // and send() would still read the old selection.
        if (x->multiselect)
            do_update(x);
        tell_selected(x);
    } else {
        // Runs tell_selected() later on the main thread, once for several choices in quick
        // succession. The item itself is sent from this thread without waiting for that.
        qelem_set(x->select);
    }
    if (there && sends)
        send(x, index, false);
}

static void chooser_int(_chooser* x, long index) {
    choose(x, index, true);
}

static void chooser_float(_chooser* x, double index) {
    // The fraction is cut off: 2.7 chooses item 2.
    choose(x, (long)index, true);
}

static void chooser_set(_chooser* x, long index) {
    choose(x, index, false);
}

// Of several selected rows only the main thread knows.
static bool has_to_wait(const _chooser* x) {
    return x->multiselect && !systhread_ismainthread();
}

// A shorter list leaves the index as it was, since it may fill again.
static long last_chosen(_chooser* x) {
    // With `selected` at 7 and 5 items left this is 4. An empty list gives -1, which
    // chooser_gettext() refuses, and a step from there to 0 is refused by choose().
    return std::min<long>(x->selected, chooser_count(x) - 1);
}

static void chooser_bang(_chooser* x) {
    if (has_to_wait(x))
        defer(x, (method)chooser_bang, nullptr, 0, nullptr);
    else
        send(x, last_chosen(x), false);
}

// One body serves "next", "prev", "setnext" and "setprev". There is no wrapping: a step beyond
// either end changes nothing and sends nothing.
template <int step, bool sends> static void chooser_step(_chooser* x) {
    if (has_to_wait(x))
        defer(x, (method)chooser_step<step, sends>, nullptr, 0, nullptr);
    else
        choose(x, last_chosen(x) + step, sends);
}

static void chooser_anything(_chooser* x, symbol* selector, long count, atom* atoms) {
    // "Verse 2" arrives as the selector Verse with the atom 2, so both are joined again to look
    // for the item. For a list the selector is no part of the text.
    std::string text = selector == ps_list ? "" : selector->name;
    if (count > 0)
        text += (text.empty() ? "" : " ") + text_of(count, atoms);
    long found;
    {
        // Held only for the search, since choose() takes the same lock again through
        // chooser_count(). Of equal items the first is found; if there is none, `found` is the
        // count.
        const std::lock_guard hold(x->items->lock);
        const auto& texts = x->items->texts;
        found = std::find(texts.begin(), texts.end(), text) - texts.begin();
    }
    choose(x, found, true);
}

static long chooser_getvalueof(_chooser* x, long* count, atom** atoms) {
    return give_atoms(1, count, atoms, [x](atom* a) { atom_setlong(a, x->selected); });
}

static long chooser_setvalueof(_chooser* x, long count, atom* atoms) {
    // A value set from outside counts as a choice and is sent out, like an "int".
    if (count > 0)
        choose(x, atom_getlong(atoms), true);
    return KERR_NONE;
}

static void chooser_preset(_chooser* x) {
    preset_int(x, x->selected);
}

// --- Changing the list

template <class Change> static void change_texts(_chooser* x, Change change) {
    {
        // The changes below all pass through here, so that none can forget the lock or the update.
        // `change` runs with the lock held and therefore mustn't call chooser_count() or
        // chooser_gettext(), which take it too.
        const std::lock_guard hold(x->items->lock);
        change(x->items->texts);
    }
    update_later(x);
}

void chooser_settexts(_chooser* x, std::vector<std::string> texts) {
    // A swap keeps the lock short. The old texts end up in the parameter and are freed after the
    // lock is released.
    change_texts(x, [&texts](auto& items) { items.swap(texts); });
}

static void chooser_append(_chooser* x, symbol*, long count, atom* atoms) {
    change_texts(x, [text = text_of(count, atoms)](auto& items) { items.push_back(text); });
}

static void chooser_insert(_chooser* x, symbol*, long count, atom* atoms) {
    // It takes an index and at least one atom of text.
    if (count < 2)
        return;
    const long index = atom_getlong(atoms);
    change_texts(x, [index, text = text_of(count - 1, atoms + 1)](auto& items) {
        // An index below 0 inserts at the front and one past the end appends: 9 in a list of 3
        // puts the text last.
        items.insert(items.begin() + std::clamp(index, 0L, (long)items.size()), text);
    });
}

static void chooser_delete(_chooser* x, symbol*, long count, atom* atoms) {
    std::vector<long> gone;
    for (long i = 0; i < count; ++i)
        gone.push_back(atom_getlong(atoms + i));
    // Sorted for the binary search. Indices mean the list as it was before the message: 1 and 2
    // take b and c out of a, b, c, d. Those outside the list match nothing, and duplicates do no
    // harm.
    std::sort(gone.begin(), gone.end());
    change_texts(x, [&gone](auto& items) {
        long index = 0;
        // The counter is captured by reference, so it goes on counting even if the algorithm
        // copies the predicate.
        std::erase_if(items, [&](const std::string&) {
            return std::binary_search(gone.begin(), gone.end(), index++);
        });
    });
}

static void chooser_clear(_chooser* x) {
    chooser_settexts(x, {});
}

static void chooser_sort(_chooser* x, long forwards) {
    change_texts(x, [forwards](auto& items) {
        // Above 0 sorts upwards, anything else downwards. Items that differ only in case count as
        // equal and keep their order in both directions.
        std::stable_sort(items.begin(), items.end(),
                         [forwards](const std::string& a, const std::string& b) {
                             const juce::CharPointer_UTF8 first(a.c_str()), second(b.c_str());
                             const int order = first.compareIgnoreCase(second);
                             return forwards > 0 ? order < 0 : order > 0;
                         });
    });
}

static void chooser_tellcount(_chooser* x) {
    atom count;
    atom_setlong(&count, chooser_count(x));
    outlet_anything(x->dump, "count"_sym, 1, &count);
}

static void tell_items(_chooser* x) {
    object_attr_touch(x, "items"_sym);
}

static void chooser_dictionary(_chooser* x, symbol* name) {
    // The dictionary comes retained, so each way out from here on has to pass the release at the
    // end.
    _dictionary* const d = dictobj_findregistered_retain(name);
    if (!d)
        return;
    void* items = nullptr;
    // This returns 0 on success. Each atom is one item here, with no commas between them, and is
    // copied into a string before the dictionary is released.
    if (!dictionary_getatomarray(d, "items"_sym, &items) && items) {
        long count = 0;
        atom* atoms = nullptr;
        atomarray_getatoms((_atomarray*)items, &count, &atoms);
        std::vector<std::string> texts;
        for (long i = 0; i < count; ++i)
            texts.push_back(text_of(1, atoms + i));
        chooser_settexts(x, std::move(texts));
        defer(x, (method)tell_items, nullptr, 0, nullptr);
    }
    dictobj_release(d);
}

// --- As an attribute: atoms, with a comma between items

static bool is_comma(const atom& a) {
    // A comma counts in both forms, as an atom of its own type and as a plain symbol.
    return a.type == ATYPE_COMMA || (a.type == ATYPE_SYM && !strcmp(a.value.as_sym->name, ","));
}

static long get_items(_chooser* x, void*, long* count, atom** atoms) {
    std::vector<atom> all;
    {
        const std::lock_guard hold(x->items->lock);
        for (const std::string& text : x->items->texts) {
            // Comparing addresses finds the first item, even when a later one has the same text.
            if (&text != &x->items->texts.front())
                all.emplace_back().type = ATYPE_COMMA;
            long n = 0;
            atom* parsed = nullptr;
            atom_setparse(&n, &parsed, text.c_str());
            // The parsed atoms are used only if they lead back to exactly this text. Two words
            // with two spaces between them would come back with one, so such an item goes out
            // whole, as a single symbol.
            if (std::none_of(parsed, parsed + n, is_comma) && text_of(n, parsed) == text)
                all.insert(all.end(), parsed, parsed + n);
            else // "Verse, Chorus" would come back as two
                atom_setsym(&all.emplace_back(), gensym(text.c_str()));
            if (parsed)
                sysmem_freeptr(parsed);
        }
    }
    // Stands for a list without items; set_items() knows it and makes an empty list of it.
    if (all.empty())
        atom_setsym(&all.emplace_back(), "<empty>"_sym);
    return give_atoms((long)all.size(), count, atoms,
                      [&all](atom* a) { std::copy(all.begin(), all.end(), a); });
}

static long set_items(_chooser* x, void*, long count, atom* atoms) {
    std::vector<std::string> texts;
    const bool empty = count < 1 || (count == 1 && atom_getsym(atoms) == "<empty>"_sym);
    // Runs one step past the last atom to close the last item, and tests for that step first, so
    // atoms[count] isn't read. The atoms a , b c give "a" at i = 1 and "b c" at i = 4. Two commas
    // in a row give an empty item.
    for (long start = 0, i = 0; !empty && i <= count; ++i)
        if (i == count || is_comma(atoms[i])) {
            texts.push_back(text_of(i - start, atoms + start));
            start = i + 1;
        }
    chooser_settexts(x, std::move(texts));
    return KERR_NONE;
}

// --- What the table asks and tells

static void chooser_getcelltext(_chooser* x, symbol*, void* row, char* text, long size) {
    std::string item;
    // The table may ask for a row whose item has just gone. `item` then stays empty, and so does
    // the cell.
    chooser_gettext(x, index_of(row), item);
    strncpy_zero(text, item.c_str(), size);
}

static void chooser_getrowcolor(_chooser* x, void*, long odd, _jrgba* color) {
    *color = odd ? x->bgcolor : x->stripecolor;
}

static void chooser_paintitem(_chooser* x, void* view, symbol*, void* row, long selected,
                              long index, double width, double height) {
    t_jgraphics* const g = patcherview_get_jgraphics(view);
    // The rows alternate as in chooser_getrowcolor(): odd ones get the background colour, even
    // ones the stripe colour.
    const _jrgba clear{}, *ground = index % 2 ? &x->bgcolor : &x->stripecolor;
    // A selected row without a colour of its own is filled with a transparent one, which leaves
    // what the table has painted there.
    if (selected)
        ground = x->useselectioncolor ? &x->selectioncolor : &clear;
    jgraphics_set_source_jrgba(g, ground);
    jgraphics_rectangle_fill_fast(g, 0, 0, width, height);
    std::string text;
    if (!chooser_gettext(x, index_of(row), text))
        return;
    // A preview takes 1.2 row heights at the left. With rows of 25 and a margin of 12, the text
    // starts at 42 and is 54 narrower than the row.
    const double margin = (double)chooser_measuredmargin(x), offset = x->preview ? 1.2 * height : 0;
    if (x->preview)
        chooser_paintpreview(x, g, index_of(row), height, margin);
    static constexpr long justifications[] = {33, 36, 34};
    // Values other than 0 to 2 fall back to the last number in the call below.
    const int8_t wanted = x->box.textjustification;
    t_jfont* const font = jbox_createfont(x);
    t_jtextlayout* const layout = jtextlayout_create();
    jtextlayout_set(layout, text.c_str(), font, margin + offset, 0, width - (2 * margin + offset),
                    height, wanted >= 0 && wanted < 3 ? justifications[wanted] : 32, 3);
    jtextlayout_settextcolor(layout, &x->textcolor);
    jtextlayout_draw(layout, g);
    jtextlayout_destroy(layout);
    jfont_destroy(font);
    x->paintedheight = height;
}

static void select_by_user(_chooser* x, void* row, bool doubleclick) {
    // Leaves out the selections that the program makes itself, and reports without a row.
    if (x->selecting || !row)
        return;
    // chooser_click() compares with this time, to tell the click that selected a row from a later
    // one on the same row.
    clock_getftime(&x->selectiontime);
    x->selected = index_of(row);
    x->shows = 1;
    // The table may report rows while its views are brought into line, and those aren't choices of
    // the user.
    x->selecting = 1;
    jdataview_shareselection(x->table);
    x->selecting = 0;
    const ObjectWatch there(x);
    // The new value is stored before the listeners hear of it, and they hear before the outlets
    // do.
    object_notify(x, "modified"_sym, nullptr);
    if (there)
        send(x, index_of(row), doubleclick);
}

static void chooser_selectedrow(_chooser* x, void* row) {
    select_by_user(x, row, false);
}

static void chooser_doubleclick(_chooser* x, symbol*, void* row) {
    select_by_user(x, row, true);
}

static void chooser_click(_chooser* x, symbol*, void* row, double px, double py) {
    const ObjectWatch there(x);
    // This may free the box, hence the test of `there` before the box is read below.
    if (x->preview && x->player)
        chooser_clickpreview(x, index_of(row), {px, py});
    double now = 0;
    clock_getftime(&now);
    // A click on the selected row is sent only when the row was selected longer ago than a double
    // click takes. With 500 ms, a row selected at 1000 stays silent at 1200 and sends at 1700.
    if (there && x->selectedclick && index_of(row) == x->selected &&
        now - x->selectiontime > juce::MouseEvent::getDoubleClickTimeout())
        send(x, x->selected, false);
}

static void chooser_focus(_chooser* x, void* view) {
    jdataview_repaintforview(x->table, view);
}

static long chooser_haspaintoverchildren(_chooser* x) {
    void* painter = nullptr;
    // The lookup returns 0 when it finds something, so this is true only if a painter is attached.
    return !object_obex_lookup(x, "jspainter"_sym, &painter) && painter;
}

static void chooser_performpaintoverchildren(_chooser* x, void* view) {
    if (method_object* const paint = object_getmethod_object(x, "paint"_sym))
        method_object_getmethod(paint)(x, view);
}

static void chooser_paint(_chooser* x, void* view) {
    _rect area;
    t_jgraphics* const g = patcherview_get_jgraphics(view);
    // The rectangle call returns 0 on success. Without a context or a rectangle there is nothing
    // to paint on.
    if (!g || jbox_get_rect_for_view(x, view, &area))
        return;
    jgraphics_set_source_jrgba(g, &x->bgcolor);
    jgraphics_rectangle_fill_fast(g, 0, 0, area.width, area.height);
}

static void chooser_mousedown(_chooser*, void*, _pt, long) { // the table takes the mouse
}

static long chooser_oksize(_chooser* x, _rect* area, symbol*) {
    // The one column is kept as wide as the box.
    jcolumn_setwidth(jdataview_getnamedcolumn(x->table, "list"_sym), (long)area->width);
    return KERR_NONE;
}

// --- Dragging rows

struct chooserdrag {
    object header;
    void* obex;
    symbol* dragrole; // the kind of file
    symbol* name;     // at the drop, another one may stand in the row
};

static symbol* chooserdrag_getname(chooserdrag* x) {
    return x->name;
}

static void chooserdrag_dropaction(chooserdrag*) {
}

static zubclass* chooserdrag_class() {
    // Made and registered at the first drag, and just once, as the initializer of a static local.
    static zubclass* const c = [] {
        zubclass* const made =
            class_new("chooserdrag", nullptr, nullptr, sizeof(chooserdrag), nullptr, 0);
        class_obexoffset_set(made, offsetof(chooserdrag, obex));
        class_addrow(
            made,
            {.name = "dragrole", .type = "symbol", .offset = offsetof(chooserdrag, dragrole)});
        class_addmessages(made, {
                                    {"getname", (method)chooserdrag_getname},
                                    {"dropaction", (method)chooserdrag_dropaction},
                                });
        class_register("nobox"_sym, made);
        return made;
    }();
    return c;
}

// The drag only borrows it: there is one for each row, as long as the box.
static void* chooser_getrowobject(_chooser* x, void* row) {
    std::string text;
    const long index = index_of(row);
    if (!chooser_gettext(x, index, text))
        return nullptr;
    std::vector<object*>& drags = x->items->drags;
    // Grows up to the row that is asked for, so an object's place is the index of its item. Gaps
    // stay null until their rows are asked for, and chooser_free() skips those.
    drags.resize(std::max(drags.size(), (size_t)index + 1));
    auto*& drag = (chooserdrag*&)drags[(size_t)index];
    if (!drag && !(drag = (chooserdrag*)object_alloc(chooserdrag_class())))
        return nullptr;
    // Set again at each request, because the object is reused and another text may have moved into
    // the row.
    drag->name = gensym((x->folder ? chooser_pathname(x, text) : text).c_str());
    // Emptied first, so the kind of an earlier text can't linger if the call below finds none.
    drag->dragrole = ps_;
    filekind_getname_fromfilename(text.c_str(), 0, &drag->dragrole);
    return drag;
}

// --- Views, ports and notices

// While the patcher is edited, an empty list says how it is filled.
static void invite(_chooser* x, void* view) {
    jdataview_setemptytext(
        x->table, patcherview_get_locked(view) ? "" : str_tr("Set Items in the inspector."));
}

static void chooser_newpatcherview(_chooser* x, void* view) {
    // Taken before the view exists. Afterwards the table would be asked, which has nothing
    // selected in the new view yet. It is a copy, because the stored rows may be overwritten
    // meanwhile.
    const std::vector<void*> chosen = find_chosen(x);
    jdataview_patchervis(x->table, view, x);
    // Attached to hear when the view's "locked" changes; chooser_freepatcherview() undoes it.
    object_attach_byptr_register(x, view, "nobox"_sym);
    invite(x, view);
    show_chosen(x, chosen);
}

static void chooser_freepatcherview(_chooser* x, void* view) {
    object_detach_byptr(x, view);
    // The table answers only while it has a view, so its selection is stored before this one goes.
    find_chosen(x); // for the next one
    jdataview_patcherinvis(x->table, view);
}

static void do_measure(_chooser* x) {
    measure_rows(x);
    do_redraw(x);
}

static void* chooser_notify(_chooser* x, symbol* name, symbol* message, void* sender, void* data) {
    // The player's notices go to the preview code as well as to the box at the end.
    if (sender && sender == x->player)
        chooser_playernotify(x, message);
    if (message == "attr_modified"_sym) {
        const auto* const changed = (symbol*)object_method(data, "getname"_sym);
        // The same message comes from the views and from the box itself, and the sender tells them
        // apart: "locked" matters from a view, the font only from the box.
        if (sender != x && changed == "locked"_sym)
            invite(x, sender);
        else if (sender == x && (changed == "fontname"_sym || changed == "fontsize"_sym ||
                                 changed == "fontface"_sym))
            defer(x, (method)do_measure, nullptr, 0, nullptr);
    }
    return jbox_notify(&x->box, name, message, sender, data);
}

static void chooser_assist(_chooser* x, void*, long kind, long index, char* text) {
    static constexpr const char* outlets[][2] = {
        {"Index (Message or Single-Click)", "selectedindices Message (Message or Single-Click)"},
        {"Item (Message or Single-Click)", "selecteditems Message (Message or Single-Click)"},
        {"Index (Double-Click)", "selectedindices Message (Double-Click)"},
        {"Item (Double-Click)", "selecteditems Message (Double-Click)"},
        {"Preview Control", "Preview Control"},
        {"Dump Outlet", "Dump Outlet"},
    };
    constexpr long room = 512;
    const char* what = "Messages";
    // The second text of each pair is for multiple selection. An inlet, or an outlet outside the
    // table, gets the plain "Messages".
    if (kind == ASSIST_OUTLET && index >= 0 && index < (long)std::size(outlets))
        what = outlets[index][x->multiselect != 0];
    strncpy_zero(text, str_tr(what), room);
}

// --- Attributes

static long set_useselectioncolor(_chooser* x, void*, long count, atom* atoms) {
    x->useselectioncolor = count > 0 && atom_getlong(atoms);
    // The colour can't be edited as long as it isn't used.
    object_attr_setdisabled(x, "selectioncolor"_sym, !x->useselectioncolor);
    return KERR_NONE;
}

static long set_margin(_chooser* x, void*, long count, atom* atoms) {
    x->margin = count > 0 ? atom_getlong(atoms) : 0;
    // Forgets the margin measured before; otherwise chooser_measuredmargin() would go on giving
    // the old one.
    do_measure(x);
    return KERR_NONE;
}

static long set_headerheight(_chooser* x, void*, long count, atom* atoms) {
    const long height = count > 0 ? atom_getlong(atoms) : 0;
    // Heights outside 0 to 99 are ignored, and the old one stays.
    if (height >= 0 && height < 100) {
        x->headerheight = height;
        jdataview_setcolumnheaderheight(x->table, (double)height);
    }
    return KERR_NONE;
}

static long set_headerlabel(_chooser* x, void*, long count, atom* atoms) {
    x->headerlabel = count > 0 ? atom_getsym(atoms) : ps_;
    jcolumn_setlabel(jdataview_getnamedcolumn(x->table, "list"_sym), x->headerlabel);
    return KERR_NONE;
}

static long set_enabledrag(_chooser* x, void*, long count, atom* atoms) {
    x->enabledrag = count > 0 && atom_getlong(atoms);
    jdataview_setdragenabled(x->table, x->enabledrag);
    return KERR_NONE;
}

static long set_multiselect(_chooser* x, void*, long count, atom* atoms) {
    x->multiselect = count > 0 && atom_getlong(atoms);
    // send_selection() writes the folder only when it concatenates, so with a prepended one the
    // folder would be missing from what goes out. Turning multiple selection off again doesn't
    // bring the old mode back.
    if (x->multiselect && x->prefix_mode == CHOOSER_PREPEND) {
        object_warn(x, "multiple selection disables prefix mode 1");
        x->prefix_mode = CHOOSER_CONCATENATE;
    }
    jdataview_setcanselectmultiple(x->table, x->multiselect);
    return KERR_NONE;
}

static void add_attributes(zubclass* c) {
#define FIELD(name) offsetof(_chooser, name)
    const struct {
        const char *name, *label, *entry, *preview;
        size_t offset;
    } colors[] = {
        {"bgcolor", "Background Color", "bgcolor", "rect_fill", FIELD(bgcolor)},
        {"stripecolor", "Background Color 2", "accentcolor", "rect_fill", FIELD(stripecolor)},
        {"textcolor", "Text Color", "textcolor_inverse", "text_letter", FIELD(textcolor)},
        {"selectioncolor", "Selection Color", "selectioncolor", "rect_fill", FIELD(selectioncolor)},
    };
    // Each colour has to exist as an attribute before its "preview" can be attached to it.
    for (const auto& [name, label, entry, preview, offset] : colors) {
        class_addstyleattr(c, name, label, entry, (long)offset);
        class_attr_addattr_parse(c, name, "preview", "symbol"_sym, 0, preview);
    }
    // Setters that touch the table are wrapped in on_main. set_items() needs no such wrapper,
    // since it only swaps texts under the lock and leaves the table to the deferred update.
    const attributerow rows[] = {
        {.name = "useselectioncolor",
         .type = "char",
         .offset = FIELD(useselectioncolor),
         .set = on_main<set_useselectioncolor, _chooser>,
         .category = "Color",
         .label = "Use Custom Selection Color",
         .style = "onoff",
         .marks = "save paint",
         .standard = "0"},
        {.name = "margin",
         .type = "long",
         .offset = FIELD(margin),
         .set = on_main<set_margin, _chooser>,
         .category = "Appearance",
         .label = "Text Margin",
         .marks = "save paint",
         .standard = "0"},
        {.name = "headerheight",
         .type = "long",
         .offset = FIELD(headerheight),
         .set = on_main<set_headerheight, _chooser>,
         .category = "Appearance",
         .label = "Header Height",
         .marks = "save paint",
         .standard = "0"},
        {.name = "headerlabel",
         .type = "symbol",
         .offset = FIELD(headerlabel),
         .set = on_main<set_headerlabel, _chooser>,
         .category = "Appearance",
         .label = "Header Label",
         .style = "text_onesymbol",
         .marks = "save paint",
         .standard = "\"\""},
        {.name = "preview",
         .type = "char",
         .offset = FIELD(preview),
         .category = "Appearance",
         .label = "Show Preview",
         .style = "onoff",
         .marks = "save paint",
         .standard = "0"},
        {.name = "enabledrag",
         .type = "char",
         .offset = FIELD(enabledrag),
         .set = on_main<set_enabledrag, _chooser>,
         .category = "Behavior",
         .label = "Enable Drag",
         .style = "onoff",
         .marks = "save",
         .standard = "1"},
        {.name = "selectedclick",
         .type = "char",
         .offset = FIELD(selectedclick),
         .category = "Behavior",
         .label = "Report Clicks on Selected Items",
         .style = "onoff",
         .marks = "save",
         .standard = "0"},
        {.name = "multiselect",
         .type = "char",
         .offset = FIELD(multiselect),
         .set = on_main<set_multiselect, _chooser>,
         .category = "Behavior",
         .label = "Multiple Selection",
         .style = "onoff",
         .marks = "save",
         .standard = "0"},
        {.name = "items",
         .type = "atom",
         .get = get_items,
         .set = set_items,
         .category = "Items",
         .label = "Items",
         .style = "text_large",
         .marks = "save paint basic"},
    };
#undef FIELD
    class_addrows(c, rows);
    chooser_addfileattributes(c);
}

// --- Life

static void chooser_free(_chooser* x) {
    // This also runs for a box that chooser_new() gives up halfway, so the parts are tested before
    // they are freed. The player is kept in a local, so that detaching doesn't depend on the
    // field.
    if (object* const player = x->player) {
        chooser_forgetplayer(x);
        object_detach_byptr(x, player);
    }
    if (x->poll)
        freeobject(x->poll);
    for (qelem* each : {x->pollelement, x->select})
        if (each)
            qelem_free(each);
    // The table and the items are freed after the box, because chooser_freepatcherview() needs
    // both for as long as a view may still close.
    jbox_free(&x->box);
    if (x->table)
        object_free(x->table);
    // Drags only borrow these objects, so they are freed here and nowhere else in this code.
    if (x->items)
        for (object* drag : x->items->drags)
            if (drag)
                object_free(drag);
    delete x->items;
}

static void make_table(_chooser* x) {
    x->table = jdataview_new();
    jdataview_setclient(x->table, x);
    jdataview_setcolumnheaderheight(x->table, 0);
    _jcolumn* const column = jdataview_addcolumn(x->table, "list"_sym, nullptr);
    jcolumn_setlabel(column, ps_);
    // "paintitem" here and "click" below are messages that the table sends to the box, so they
    // must match the names in chooser_initclass().
    jcolumn_setcustompaint(column, "paintitem"_sym);
    jcolumn_setmaxwidth(column, 8000);
    jcolumn_setcellclickmsg(column, "click"_sym);
    jdataview_setsearchcolumn(x->table, column);
    jdataview_setautosizerightcolumn(x->table, 1);
    jdataview_setpaintcellseparator(x->table, 0);
    jdataview_setdrawgrid(x->table, 0);
}

static void* chooser_new(symbol*, long count, atom* atoms) {
    _dictionary* const d = object_dictionaryarg(count, atoms);
    auto* const x = d ? (_chooser*)object_alloc(s_class) : nullptr;
    if (!x)
        return nullptr;
    make_table(x); // the box asks at once for its size
    x->items = new chooser_items;
    // Attributes that the dictionary doesn't mention keep these, so no symbol among them is null
    // when it is read.
    x->headerlabel = x->prefix = x->collection = x->filekind = x->filtertext = ps_;
    x->openmessage = ps_;
    x->previewitem = -1;
    x->making = 1; // files are read once, when all is known about them
    if (jbox_new(&x->box,
                 boxflag_drawfirstin | boxflag_noborder | boxflag_drawinlast | boxflag_growboth |
                     boxflag_highlight,
                 count, atoms)) {
        // Ends in chooser_free(), which also clears away the table and the items made above.
        object_free(x);
        return nullptr;
    }
    x->box.firstin = &x->box.header;
    // Outlets are made from right to left, so this first one is the rightmost and `index` the
    // leftmost. chooser_assist() numbers them from the left, so a change of order here needs one
    // there.
    x->dump = outlet_new(x, nullptr);
    x->control = outlet_new(x, nullptr);
    for (outlet** each : {&x->doubleitem, &x->doubleindex, &x->item, &x->index})
        *each = outlet_new(x, nullptr);
    x->select = qelem_new(x, (method)tell_selected);
    x->pollelement = qelem_new(x, (method)chooser_pollplayer);
    x->poll = clock_new(x, (method)chooser_tick);
    // The setters run now and need the table, the items and the outlets, which is why all of these
    // are made first.
    attr_dictionary_process(x, d);
    x->making = 0;
    // Measured only now, since the font and the margin came with the attributes.
    measure_rows(x);
    jbox_ready(&x->box);
    chooser_populate(x);
    return x;
}

void chooser_initclass() {
    // Further calls do nothing: the class is made and registered once.
    if (s_class)
        return;
    zubclass* const c = boxclass_new<_chooser>("chooser", chooser_new, chooser_free, "0 0 100 100",
                                               boxflag_fontattr | boxflag_textjustification);
    for (const char* each : {"fontname", "fontface", "fontsize", "textjustification"})
        class_attr_setstyle(c, each); // the patcher's, until the user says otherwise
    add_attributes(c);
    // The functions are found by these names, and the cast to method hides their real parameters
    // from the compiler. Whoever changes a signature has to check by hand what the sender passes.
    // "list" and "anything" share one function, which looks at the selector.
    const messagerow messages[] = {
        {"int", (method)chooser_int, {ATYPE_LONG}},
        {"float", (method)chooser_float, {ATYPE_FLOAT}},
        {"bang", (method)chooser_bang, {}},
        {"set", (method)chooser_set, {ATYPE_LONG}},
        {"next", (method)chooser_step<1, true>, {}},
        {"prev", (method)chooser_step<-1, true>, {}},
        {"setnext", (method)chooser_step<1, false>, {}},
        {"setprev", (method)chooser_step<-1, false>, {}},
        {"anything", (method)chooser_anything, {ATYPE_GIMME}},
        {"list", (method)chooser_anything, {ATYPE_GIMME}},
        {"append", (method)chooser_append, {ATYPE_GIMME}},
        {"insert", (method)chooser_insert, {ATYPE_GIMME}},
        {"delete", (method)chooser_delete, {ATYPE_GIMME}},
        {"clear", (method)chooser_clear, {}},
        {"sort", (method)chooser_sort, {ATYPE_LONG}},
        {"count", (method)chooser_tellcount, {}},
        {"dictionary", (method)chooser_dictionary, {ATYPE_SYM}},
        {"preset", (method)chooser_preset, {}},
        {"getvalueof", (method)chooser_getvalueof},
        {"setvalueof", (method)chooser_setvalueof},
        {"notify", (method)chooser_notify},
        {"newpatcherview", (method)chooser_newpatcherview},
        {"freepatcherview", (method)chooser_freepatcherview},
        {"paint", (method)chooser_paint},
        {"mousedown", (method)chooser_mousedown},
        {"oksize", (method)chooser_oksize},
        {"assist", (method)chooser_assist},
        {"getcelltext", (method)chooser_getcelltext},
        {"getrowcolor", (method)chooser_getrowcolor},
        {"paintitem", (method)chooser_paintitem},
        {"selectedrow", (method)chooser_selectedrow},
        {"doubleclick", (method)chooser_doubleclick},
        {"click", (method)chooser_click},
        {"getrowobject", (method)chooser_getrowobject},
        {"focusgained", (method)chooser_focus},
        {"focuslost", (method)chooser_focus},
        {"haspaintoverchildren", (method)chooser_haspaintoverchildren},
        {"performpaintoverchildren", (method)chooser_performpaintoverchildren},
    };
    class_addmessages(c, messages);
    chooser_addpreviewmessages(c);
    class_register("box"_sym, c);
    // chooser_new() allocates from this, so it is set only when the class is complete.
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

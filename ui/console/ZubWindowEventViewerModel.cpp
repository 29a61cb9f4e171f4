/*
 * Chooses which of the store's rows are shown and works out how many lines each takes. Stored rows
 * pass performFilter once, in order, and those that pass go into shown, with their line counts at
 * the same places in lines; appliedcount tells how far this has come. Sizes that depend on the
 * font are kept per row, so a new list width needs just the line counts again. Colours and most
 * actions are asked of the owner by message.
 */
#include "ui/console/ZubWindowEventViewerModel.h"

#include "graphics/context.h"
#include "graphics/fonts.h"
#include "kernel/object/symbol_literal.h"
#include "ui/console/reveal.h"
#include "zub/attr.h"
#include "zub/clock.h"
#include "zub/loader.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/registry.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cmath>
#include <cstring>

// Three characters but five bytes, as the bullet takes three in UTF-8. It has to match what the
// component draws behind a name.
constexpr char behind_name[] = " \u2022 ";
// The same as time_room in the component, which places the columns.
constexpr int around_time = 12;

ZubWindowEventViewerModel::ZubWindowEventViewerModel(Poststore& poststore, object* listowner)
    : store(poststore), owner(listowner) {
    symbol* const name = object_attr_getsym(owner, "fontname"_sym);
    // Also measures the time stamp and the letters, so it has to run before rows are measured.
    setFont(find_font(name ? name : "Arial"_sym, 0, 0, 12, false));
}

ZubWindowEventViewerModel::~ZubWindowEventViewerModel() {
    if (regex)
        object_free(regex);
}

// --- Which rows

static bool contains_ignoring_case(const juce::String& text, const juce::String& part) {
    return juce::CharacterFunctions::indexOfIgnoreCase(text.getCharPointer(),
                                                       part.getCharPointer()) >= 0;
}

bool ZubWindowEventViewerModel::matches(const juce::String& text) const {
    // Without an expression, the text is looked for as it stands, in capitals or not.
    if (!regex)
        return contains_ignoring_case(text, textfilter);
    object* found = nullptr;
    // An answer of 0 counts as a match. The object that execute may hand back is freed here in
    // either case.
    const bool matched = !object_method(regex, "execute"_sym, text.toRawUTF8(), &found);
    if (found)
        object_free(found);
    return matched;
}

template <class Value> static bool allows(const std::vector<Value*>& filter, const void* value) {
    // An empty filter lets everything pass. Values are compared by address.
    return filter.empty() || std::find(filter.begin(), filter.end(), value) != filter.end();
}

bool ZubWindowEventViewerModel::performFilter(const Postrow& row) const {
    // A row stays if its text or its poster's name matches. An empty name isn't tried, because an
    // expression may match the empty string.
    if (textfilter.isNotEmpty() && !matches(juce::String::fromUTF8(row.text.c_str())) &&
        !(*row.refname->name && matches(juce::String::fromUTF8(row.refname->name))))
        return false;
    if (kindfilter != -1 && kindfilter != row.kind)
        return false;
    // The referent is looked up just for filters that need one. Once such a filter is on, a row
    // without a referent is dropped.
    const bool patchers = onlypatcher || !patcherfilter.empty();
    if (!patchers && classfilter.empty() && referentfilter.empty() && devicefilter.empty())
        return true;
    object* const x = postrow_getreferent(&row);
    if (!x)
        return false;
    if (patchers) {
        const void* const patcher = object_patcher(x);
        // The test for an empty list matters when onlypatcher is set alone: allows() would answer
        // true for an empty filter and let rows from other patchers in.
        if (!patcher ||
            (patcher != onlypatcher && (patcherfilter.empty() || !allows(patcherfilter, patcher))))
            return false;
    }
    return allows(classfilter, row.classname) && allows(referentfilter, x) &&
           allows(devicefilter, row.device);
}

void ZubWindowEventViewerModel::setTextFilter(const juce::String& text) {
    if (text == textfilter)
        return;
    textfilter = text;
    // The old expression goes first. If no new one is made, regex stays null and matches()
    // searches for plain text.
    if (regex)
        object_free(std::exchange(regex, nullptr));
    // "/ab/" becomes the expression ab, while "//" has nothing between its slashes and is searched
    // for as text.
    if (text.length() > 2 && text.startsWithChar('/') && text.endsWithChar('/'))
        regex = (object*)object_new("nobox"_sym, "zubpcre"_sym,
                                    text.substring(1, text.length() - 1).toRawUTF8());
    filterChanged();
}

// Leaves the text, the kind and onlypatcher as they are, and doesn't choose rows anew: that takes
// a call of filterChanged.
void ZubWindowEventViewerModel::clearFilterList() {
    patcherfilter.clear();
    classfilter.clear();
    referentfilter.clear();
    devicefilter.clear();
}

void ZubWindowEventViewerModel::filterChanged() {
    // Starts over from the store's first row. The measurements stay, since they don't depend on
    // the filters.
    shown.clear();
    lines.clear();
    appliedcount = 0;
    addNewRows();
}

void ZubWindowEventViewerModel::addNewRows() {
    const std::vector<Postrow*>& rows = store.getRows();
    if (appliedcount < rows.size())
        recalculateLastRow(); // it may have grown before the others came
    // Relies on new rows being added at the end of the store. With 40 applied and 43 stored, rows
    // 40 to 42 are tested.
    for (; appliedcount < rows.size(); ++appliedcount)
        if (performFilter(*rows[appliedcount]))
            add(rows[appliedcount]);
}

// New rows may get the addresses of those that are gone.
void ZubWindowEventViewerModel::rowsHaveGone() {
    // Reads the rows themselves, so they must still exist here, with listed already false. An
    // entry left behind would give its old sizes to a new row at the same address.
    std::erase_if(measurements, [](const auto& each) { return !each.first->listed; });
    filterChanged();
}

void ZubWindowEventViewerModel::add(const Postrow* row) {
    // Both lists grow together, as lines[i] belongs to shown[i].
    shown.push_back(row);
    lines.push_back(calculateRowLines(*row, getMeasurement(row)));
}

// --- Sizes

const ZubWindowEventViewerModel::PRCache&
ZubWindowEventViewerModel::getMeasurement(const Postrow* row) {
    // Measures a row when it is first asked for. Later growth isn't noticed here;
    // recalculateLastRow takes care of that.
    const auto [place, isnew] = measurements.try_emplace(row);
    if (isnew)
        place->second = measure(*row);
    return place->second;
}

static float width_of(const juce::Font& font, const char* text) {
    broken_text broken;
    break_text(font, text, no_wrap, broken);
    return broken.widest(true);
}

// Other letters may come from another font, whose widths differ.
static bool is_counted(const std::string& text) {
    // For plain ASCII the number of bytes is the number of letters, so a width can be had by
    // multiplying.
    return std::all_of(text.begin(), text.end(), [](char c) { return (c & 0x80) == 0; });
}

// Calls visit(line) for each, as they are broken when there is room.
template <class Visit> static void each_line(const std::string& text, Visit visit) {
    // An empty text still gives one line, and so does the end of a text behind its last break:
    // "a\n" gives "a" and "". In "a\r\nb" the pair counts as one break, so the next line starts at
    // 3.
    for (size_t from = 0; from <= text.size();) {
        const size_t end = std::min(text.find_first_of("\r\n", from), text.size());
        visit(text.substr(from, end - from));
        from = end + (text.compare(end, 2, "\r\n") == 0 ? 2 : 1);
    }
}

// The badge and the name take their width from each line of the text.
ZubWindowEventViewerModel::PRCache ZubWindowEventViewerModel::measure(const Postrow& row) {
    PRCache cache;
    const char* const name = row.refname->name;
    if (*name) {
        // Kept per name, since many rows can share a poster.
        const auto [place, isnew] = namewidths.try_emplace(row.refname);
        if (isnew)
            place->second =
                charwidth > 0 && is_counted(name)
                    ? (float)(strlen(name) + 3) * charwidth
                    : width_of(font.boldened(), (std::string(name) + behind_name).c_str());
        cache.titlewidth = place->second;
    }
    if (row.badge) {
        const std::string number = std::to_string(row.badge);
        const float digits = charwidth > 0 ? (float)number.size() * charwidth
                                           : width_of(font.boldened(), number.c_str());
        // Follows the component's pill: 4 around the digits, at least 0.7 of a line, and a gap of
        // 5. At font height 12 and 7 per digit, badge 3 needs max(11, 12.6) + 5 = 17.6.
        cache.titlewidth += std::max(digits + 4, font.getHeight() * 1.5f * 0.7f) + 5;
    }
    size_t longest = 0;
    each_line(row.text, [&](const std::string& line) {
        ++cache.lines;
        // Counted in bytes, which is used below just when the whole text is ASCII.
        longest = std::max(longest, line.size());
    });
    cache.textwidth =
        (int)std::ceil(charwidth > 0 && is_counted(row.text) ? (float)longest * charwidth
                                                             : width_of(font, row.text.c_str()));
    return cache;
}

int ZubWindowEventViewerModel::getMargin() const {
    // The component's columns begin at 10, which leaves 5 free on the right. A time stamp 40 wide
    // makes this 15 + 40 + 12 = 67.
    return 15 + (showtimes ? (int)timestampwidth + around_time : 0);
}

// In a list that is as narrow as a name, the text still gets some words on each line.
int ZubWindowEventViewerModel::getTextWidth(int index) const {
    const Postrow* const row = getRow(index);
    const auto cache = measurements.find(row);
    const float title = cache == measurements.end() ? 0 : cache->second.titlewidth;
    // Never below four font heights, so 48 at height 12. calculateRowLines has the same limit, and
    // both must agree or a row's height won't fit its text.
    return std::max((int)((float)(destinationwidth - getMargin()) - title),
                    (int)font.getHeight() * 4);
}

int ZubWindowEventViewerModel::calculateRowLines(const Postrow& row, const PRCache& cache) const {
    const float room = (float)(destinationwidth - getMargin()) - cache.titlewidth;
    // A text that fits needs no breaking: 500 - 15 - 56 leaves 429, and a text 70 wide keeps the
    // lines counted in measure().
    if (room > (float)cache.textwidth)
        return cache.lines;
    broken_text broken;
    break_text(font, row.text.c_str(), std::max((int)room, (int)font.getHeight() * 4), broken);
    // At least one, so that no row shown has a height of 0.
    return std::max(1, (int)broken.lines.size());
}

int ZubWindowEventViewerModel::getLinesForRow(int row) const {
    return row >= 0 && row < (int)lines.size() ? lines[(size_t)row] : 0;
}

void ZubWindowEventViewerModel::setFont(const juce::Font& next) {
    font = next;
    const float narrow = width_of(font, "iiii"), wide = width_of(font, "mmmm");
    // Equal widths for i and m mean a font of fixed pitch: 28 for four letters gives 7. A 0 tells
    // measure() to lay the text out instead, which takes longer.
    charwidth = std::abs(narrow - wide) < 0.01f ? wide / 4 : 0;
    // Both caches hold widths in the old font. They are emptied before widthChanged, which
    // measures the shown rows again.
    measurements.clear();
    namewidths.clear();
    timestampwidth = width_of(font, ">5 mins");
    widthChanged();
}

bool ZubWindowEventViewerModel::setDestinationWidth(int width) {
    if (width == destinationwidth)
        return false;
    destinationwidth = width;
    widthChanged();
    return true;
}

void ZubWindowEventViewerModel::setShowTimes(bool on) {
    showtimes = on;
    // The time stamps take room from the text, so the lines have to be counted anew.
    widthChanged();
}

void ZubWindowEventViewerModel::widthChanged() {
    // Cheap for rows that fit, as their measurements are kept; the others are broken again.
    for (size_t i = 0; i < shown.size(); ++i)
        lines[i] = calculateRowLines(*shown[i], getMeasurement(shown[i]));
}

void ZubWindowEventViewerModel::recalculateLastRow() {
    if (shown.empty())
        return;
    // Measured anew and stored over the old entry, because text added to the row makes that entry
    // wrong.
    PRCache& cache = measurements[shown.back()] = measure(*shown.back());
    lines.back() = calculateRowLines(*shown.back(), cache);
}

// --- What a row says

EventViewerModel::RowData ZubWindowEventViewerModel::getDataForRow(int index) const {
    const Postrow* const row = getRow(index);
    // An index without a row gives three empty strings.
    if (!row)
        return {};
    return {juce::String::fromUTF8(row->devicename->name),
            juce::String::fromUTF8(row->refname->name), juce::String::fromUTF8(row->text.c_str())};
}

juce::int64 ZubWindowEventViewerModel::getBadgeForRow(int index) const {
    const Postrow* const row = getRow(index);
    return row ? row->badge : 0;
}

juce::String ZubWindowEventViewerModel::getTimeStampForRow(int index) const {
    const Postrow* const row = getRow(index);
    double now = 0;
    clock_getftime(&now);
    // From milliseconds to minutes: 90000 is 1.5 and reads "1 min". Without a row it is 0.
    const double minutes = row ? (now - row->time) / 60000 : 0;
    if (minutes < 0.5)
        return "< 30 s";
    if (minutes < 1)
        return "< 1 min";
    if (minutes < 2)
        return "1 min";
    // Cut off, not rounded: 4.9 reads "4 mins", and anything over 5 reads ">5 mins".
    return minutes <= 5 ? juce::String((int)minutes) + " mins" : juce::String(">5 mins");
}

// --- Colours

juce::Colour ZubWindowEventViewerModel::getBackgroundRowColor(int row) const {
    // Zero at first, so the result is defined even if the owner leaves it untouched. The row isn't
    // checked, as the stripes below the last row ask, too.
    _jrgba color{};
    object_method(owner, "background"_sym, (long)row, &color);
    return juce_color_from_jrgba(color);
}

juce::Colour ZubWindowEventViewerModel::getTextRowColor(int row) const {
    _jrgba color{};
    object_method(owner, "textcolor"_sym, (long)row, &color);
    return juce_color_from_jrgba(color);
}

juce::Colour ZubWindowEventViewerModel::getObjectTextColor(int index, bool highlighted) const {
    _jrgba color{}, highlight{};
    object_method(owner, "name_textcolor"_sym, (long)index, &color, &highlight);
    const Postrow* const row = getRow(index);
    // Highlighted just while the referent exists, since a click has nowhere to lead without it.
    return juce_color_from_jrgba(highlighted && row && postrow_getreferent(row) ? highlight
                                                                                : color);
}

juce::Colour ZubWindowEventViewerModel::getSelectedBackgroundRowColor(int row) const {
    _jrgba color{};
    object_attr_getjrgba(owner, "selectionbg"_sym, &color);
    // Odd rows are a little brighter, so that stripes can still be told apart in a selection.
    if (row % 2)
        jgraphics_jrgba_brighter(&color, &color, 0.05);
    // Half transparent while the owner isn't focused, whatever alpha the attribute has.
    if (!object_attr_getchar(owner, "focused"_sym))
        color.alpha = 0.5;
    return juce_color_from_jrgba(color);
}

juce::Colour ZubWindowEventViewerModel::getBackgroundColor() const {
    _jrgba color{};
    object_attr_getjrgba(owner, "bgcolor"_sym, &color);
    return juce_color_from_jrgba(color);
}

// --- What is done in the list

void ZubWindowEventViewerModel::selectionChanged() {
    object_method(owner, "selectionchanged"_sym);
}

void ZubWindowEventViewerModel::rowClicked(int row, const juce::MouseEvent& event) {
    // Other clicks do nothing here; those on a name or in pairs arrive through nameClicked and
    // rowDoubleClicked.
    if (event.mods.isPopupMenu())
        object_method(owner, "contextmenu"_sym, getRow(row), (long)event.getScreenX(),
                      (long)event.getScreenY());
}

void ZubWindowEventViewerModel::nameClicked(int row) {
    rowDoubleClicked(row);
}

void ZubWindowEventViewerModel::rowDoubleClicked(int row) {
    object_method(owner, "rowdoubleclicked"_sym, (long)row);
}

void ZubWindowEventViewerModel::deletePressed() {
    object_method(owner, "deleteselectedrows"_sym);
}

void ZubWindowEventViewerModel::mouseIsOverRow(int index) {
    const Postrow* const row = getRow(index);
    // Null when the mouse is over no row, or when the row's referent is gone.
    object_method(owner, "tinge"_sym, row ? postrow_getreferent(row) : nullptr);
}

void ZubWindowEventViewerModel::openFiles(const juce::StringArray& files) {
    for (const juce::String& each : files) {
        char path[PATH_NAME_SIZE], name[FILE_NAME_SIZE];
        t_pathid folder = 0;
        // Both calls answer 0 on success, and the second needs the path from the first. A file
        // that fails is skipped, and the rest are still opened.
        if (!path_fromabsolutesystempath(each.toRawUTF8(), path) &&
            !path_frompathname(path, &folder, name))
            dropload(name, folder);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

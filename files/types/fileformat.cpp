// Types of files, their suffixes, and names with and without them.
#include "zub/fileformat.h"

#include "files/paths/diskname.h"
#include "files/paths/fileref.h"
#include "files/types/filesniffers.h"
#include "files/types/filesuffixes.h"
#include "files/types/filetype.h"
#include "kernel/checks.h"
#include "kernel/text/wholechars.h"
#include "zub/atom.h"
#include "zub/filekind.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/stringutil.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <cstring>
#include <deque>
#include <memory>
#include <mutex>
#include <shared_mutex>
#include <string>
#include <strings.h>
#include <unordered_map>

// Counts the terminating zero, so a suffix has at most 63 bytes. Buffers that callers pass for a
// suffix need this size.
constexpr size_t SUFFIX_SIZE = 64;

namespace {
// The maps point into the deque, which doesn't move its elements when more are appended; a vector
// would. The lists in the maps keep the order of registration, and where one answer is wanted
// their first entry gives it.
struct registry {
    std::deque<fileformat_entry> entries;
    std::unordered_map<std::string, std::vector<fileformat_entry*>> bysuffix; // in lower case
    std::unordered_map<uint32_t, std::vector<fileformat_entry*>> bytype;
};
} // namespace

static std::shared_mutex s_lock;            // guards the registry and its entries
static std::unique_ptr<registry> s_formats; // null before start-up and at the end

static std::string lowered(std::string_view text) {
    std::string lower(text);
    lower_string(lower.data());
    return lower;
}

// The list belongs to the registry, so the result may be used only while the caller holds the
// lock. It is null or has at least one entry, because add_entry fills a list as soon as it makes
// it; callers therefore use front() without a test.
static const std::vector<fileformat_entry*>* entries_of(std::string_view suffix) {
    needs_lock(s_lock);
    if (!s_formats || suffix.empty())
        return nullptr;
    const auto found = s_formats->bysuffix.find(lowered(suffix));
    return found == s_formats->bysuffix.end() ? nullptr : &found->second;
}

static const std::vector<fileformat_entry*>* entries_of(uint32_t type) {
    needs_lock(s_lock);
    if (!s_formats)
        return nullptr;
    const auto found = s_formats->bytype.find(type);
    return found == s_formats->bytype.end() ? nullptr : &found->second;
}

// ---- Types

void fileformat_typetostring(uint32_t type, char* text) {
    // The highest byte comes first: 0x54455854 becomes "TEXT". With the zero after it, the buffer
    // needs five bytes.
    for (int i = 0; i < 4; ++i)
        text[i] = (char)(type >> (24 - 8 * i));
    text[4] = 0;
}

long fileformat_symtofiletype(symbol* name, uint32_t* type) {
    *type = 0;
    const char* c = name ? name->name : "";
    // At the end of the name the pointer stays where it is and spaces fill the rest: "abc" becomes
    // "abc ", and a null name four spaces. Characters after the fourth are ignored. The cast keeps
    // bytes above 127 from spreading their sign over the others.
    for (int i = 0; i < 4; ++i)
        *type = *type << 8 | (uint8_t)(*c ? *c++ : ' ');
    return KERR_NONE;
}

long fileformat_filetypetosym(uint32_t type, symbol** name) {
    char text[5];
    fileformat_typetostring(type, text);
    // Takes off the padding that fileformat_symtofiletype puts on, so "abc" comes back as "abc".
    // Type 0 ends as the empty symbol.
    for (int end = 4; end && (text[end - 1] == ' ' || !text[end - 1]);)
        text[--end] = 0;
    *name = gensym(text);
    return KERR_NONE;
}

void typelist_make(uint32_t* types, long flags, short* count) {
    static constexpr struct {
        long flag;
        uint32_t type;
    } rows[] = {
        {TYPELIST_EXTERNALS, filetype("iLaX")}, {TYPELIST_PATCHERS, filetype("JSON")},
        {TYPELIST_PATCHERS, filetype("zubb")},  {TYPELIST_PATCHERS, filetype("TEXT")},
        {TYPELIST_PATCHERS, filetype("FxoX")},  {TYPELIST_PATCHERS, filetype("mPrj")},
        {TYPELIST_PATCHERS, filetype("mZip")},  {TYPELIST_PATCHERS, filetype("mLsn")},
        {TYPELIST_PATCHERS, filetype("mPak")},  {TYPELIST_COLLECTIVES, filetype("zb@c")},
        {TYPELIST_DEVICES, filetype("kdev")},   {TYPELIST_SNAPSHOTS, filetype("zb@s")},
        {TYPELIST_CODE, filetype("fDSP")},      {TYPELIST_CODE, filetype("fVBL")},
        {TYPELIST_SNIPPETS, filetype("mSnp")},
    };
    // Callers can size their array with TYPELIST_MOST, since all flags together write one type for
    // each row. A new row needs a higher constant.
    static_assert(std::size(rows) == TYPELIST_MOST);
    *count = 0;
    for (const auto& row : rows)
        if (flags & row.flag)
            types[(*count)++] = row.type;
}

long typelist_included(uint32_t type, const uint32_t* types, short count) {
    // No list means no restriction: null or a count of zero includes any type.
    return !types || count <= 0 || std::find(types, types + count, type) != types + count;
}

// ---- Registration

static void add_entry(symbol* suffix, uint32_t type, long flags, symbol* description) {
    std::unique_lock hold(s_lock);
    auto& same = s_formats->bysuffix[lowered(suffix->name)];
    // A pair of suffix and type is kept once. Registering it again changes the description alone;
    // its flags and its place in the order stay.
    const auto known =
        std::find_if(same.begin(), same.end(), [&](auto* each) { return each->type == type; });
    if (known != same.end()) {
        (*known)->description = description;
        return;
    }
    fileformat_entry* entry =
        &s_formats->entries.emplace_back(fileformat_entry{suffix, type, flags, description, 0});
    same.push_back(entry);
    s_formats->bytype[type].push_back(entry);
    // The mark goes to the earlier entries too, so looking at the first one is enough. ".pat"
    // comes first as "zubb" and then as "TEXT": the second call marks both, and "zubb" remains the
    // first answer.
    if (same.size() > 1)
        for (fileformat_entry* each : same)
            each->ambiguous = 1;
}

void fileformat_add(symbol* suffix, symbol* type, long flags, symbol* description, symbol* kind) {
    // Puts the built-in rows first, so that they come before whatever is added by others. The call
    // comes back here for each row, and ends at once then because the registry already exists.
    fileformat_init();
    uint32_t code;
    fileformat_symtofiletype(type, &code);
    add_entry(suffix, code, flags, description ? description : gensym(""));
    if (kind && *kind->name)
        filekind_add(kind, suffix, type);
}

void fileformat_addmulti(symbol* suffix, symbol* type, long flags, symbol* description, long count,
                         symbol** kinds) {
    // The first kind goes along with the entry, the others only to filekind_add. As a pair stays
    // with the kind that claimed it first, kinds[0] goes before the rest. With a count of zero the
    // format is registered without a kind.
    fileformat_add(suffix, type, flags, description, count > 0 ? kinds[0] : nullptr);
    for (long i = 1; i < count; ++i)
        filekind_add(kinds[i], suffix, type);
}

// ---- Start-up

void fileformat_init() {
    {
        // The lock must be free again before the rows are added: add_entry takes it for itself,
        // and a thread that already holds a std::shared_mutex may not lock it again.
        std::unique_lock hold(s_lock);
        if (s_formats)
            return;
        s_formats = std::make_unique<registry>();
    }
    // The order matters. The first row with a suffix gives its type, and the first row with a type
    // gives its suffix: ".pat" means "zubb" before "TEXT", and "zubb" leads to ".pat" before
    // ".zbb".
    static constexpr struct {
        const char *suffix, *type;
        long flags;
        const char *description, *kind;
    } rows[] = {
        {".txt", "TEXT", 0, "Text file", "textfile"},
        {".zbo", "iLaX", 0, "External object", "object"},
        {".zbe", "iLaF", 0, "Windows 32-bit external object", "object"},
        {".zbe64", "zb64", 0, "Windows 64-bit external object", "object"},
        {".app", "APPL", 0, "Application", "application"},
        {".pat", "zubb", 0, "", "patcher"},
        {".zbb", "zubb", 0, "", "patcher"},
        {".pat", "TEXT", 0, "", "patcher"},
        {".zbf", "zb@c", 0, "Collective", "collective"},
        {".help", "zubb", FILEFORMAT_KEEP_SUFFIX, "", "helpfile"},
        {".help", "TEXT", FILEFORMAT_KEEP_SUFFIX, "", "helpfile"},
        {".zubpat", "JSON", 0, "Zub 5 patcher", "patcher"},
        {".zubhelp", "JSON", FILEFORMAT_KEEP_SUFFIX, "Zub 5 help file", "helpfile"},
        {".zubsnip", "mSnp", 0, "Zub snippet", "snippetfile"},
        {".strings", "TEXT", 0, "", "stringsfile"},
        {".kdev", "kdev", 0, "Zub for Rondo device", "zubforrondo"},
        {".zubsnap", "zb@s", 0, "Zub Snapshot", "zubsnapshot"},
        {".zubmap", "mMap", 0, "Zub Mappings", ""},
    };
    for (const auto& row : rows) {
        fileformat_add(gensym(row.suffix), gensym(row.type), row.flags, gensym(row.description),
                       gensym(row.kind));
        if (!strcmp(row.kind, "application"))
            filekind_seticonfileforname(gensym("object"), gensym("object_icon.png"));
    }
    filesniffers_init();
}

void fileformat_shutdown() {
    filesniffers_clear();
    std::unique_lock hold(s_lock);
    // From here on lookups find nothing, but a later fileformat_add would build the registry
    // again.
    s_formats.reset();
}

void fileformat_printlist() {
    // Entries are copied by value, so that posting happens without the lock and doesn't depend on
    // the registry still being there.
    std::vector<fileformat_entry> entries;
    {
        std::shared_lock hold(s_lock);
        if (s_formats)
            entries.assign(s_formats->entries.begin(), s_formats->entries.end());
    }
    for (const fileformat_entry& each : entries) {
        char type[5];
        fileformat_typetostring(each.type, type);
        post("%s -> %s, flags %ld, ambiguous %d", each.suffix->name, type, each.flags,
             each.ambiguous);
    }
}

// ---- Names

static std::string_view plain_suffix(std::string_view name) {
    // The dot is part of the suffix. "a.b.txt" gives ".txt", ".hidden" gives all of itself, and a
    // name without a dot gives nothing. The result points into the name and lasts no longer than
    // it.
    const size_t dot = name.rfind('.');
    return dot == std::string_view::npos ? "" : name.substr(dot);
}

// Treats ".xml" as an addition to the suffix before it. In "a.zubpat.xml" the last dot is at 8 and
// the one before it at 1, so the result is 1 and the suffix ".zubpat.xml". "a.xml" has no earlier
// dot and gives 1 as well. Without a suffix the result is the length of the name.
size_t suffix_start(std::string_view name) {
    const std::string_view suffix = plain_suffix(name);
    const size_t start = name.size() - suffix.size();
    // The test of start also protects the search below: for a name that is just ".xml" start is 0,
    // and start - 1 would wrap round to the largest size.
    if (suffix.size() != 4 || strncasecmp(suffix.data(), ".xml", 4) || !start)
        return start;
    const size_t before = name.rfind('.', start - 1);
    return before == std::string_view::npos ? start : before;
}

static void copy_suffix(char* out, std::string_view suffix) {
    // A suffix that is too long is cut between characters, so that no part of a multibyte one is
    // left at the end.
    const size_t length = suffix.size() < SUFFIX_SIZE
                              ? suffix.size()
                              : (size_t)whole_characters(suffix.data(), SUFFIX_SIZE - 1);
    memcpy(out, suffix.data(), length);
    out[length] = 0;
}

void fileformat_suffix(const char* name, char* suffix) {
    copy_suffix(suffix, plain_suffix(name));
}

void fileformat_divide(const char* name, char* suffix, char* base) {
    // Works on a copy, so the name may lie in the same buffer as one of the results.
    const std::string text = name;
    const size_t dot = text.rfind('.');
    // Unlike plain_suffix, a dot at the very start doesn't begin a suffix here: ".hidden" is all
    // base, while "a.txt" divides into "a" and ".txt".
    const size_t end = !dot || dot == std::string::npos ? text.size() : dot;
    copy_suffix(suffix, std::string_view(text).substr(end));
    copy_filename(base, std::string_view(text).substr(0, end));
}

long fileformat_type(const char* name, uint32_t* type) {
    const std::string_view suffix = plain_suffix(name);
    std::shared_lock hold(s_lock);
    if (!s_formats || suffix.empty())
        return 0;
    // The answer 1 says only that the name has a suffix; an unregistered one gives type 0. Where
    // the answer is 0, the type isn't written.
    const auto* entries = entries_of(suffix);
    *type = entries ? entries->front()->type : 0;
    return 1;
}

long fileformat_getflags(const char* name) {
    std::shared_lock hold(s_lock);
    const auto* entries = entries_of(plain_suffix(name));
    return entries ? entries->front()->flags : 0;
}

long fileformat_subok(const char* suffix) {
    std::shared_lock hold(s_lock);
    const auto* entries = entries_of(std::string_view(suffix));
    // An unknown suffix gets 0, just like one that has to stay.
    return entries && !(entries->front()->flags & FILEFORMAT_KEEP_SUFFIX);
}

uint32_t fileformat_suffixtotype(const char* suffix) {
    std::shared_lock hold(s_lock);
    const auto* entries = entries_of(std::string_view(suffix));
    return entries ? entries->front()->type : 0;
}

void fileformat_typetosuffix(uint32_t type, symbol** suffixes, long* count) {
    fileformat_typetosuffix_description(type, suffixes, nullptr, count);
}

// The arrays carry no size, so the caller must provide room for all entries registered with the
// type. Descriptions may be null; otherwise both arrays use the same index for the same entry.
void fileformat_typetosuffix_description(uint32_t type, symbol** suffixes, symbol** descriptions,
                                         long* count) {
    *count = 0;
    std::shared_lock hold(s_lock);
    if (const auto* entries = entries_of(type))
        for (const fileformat_entry* each : *entries) {
            if (descriptions)
                descriptions[*count] = each->description;
            suffixes[(*count)++] = each->suffix;
        }
}

void fileformat_typetofirstsuffix(uint32_t type, symbol** suffix) {
    std::shared_lock hold(s_lock);
    const auto* entries = entries_of(type);
    *suffix = entries ? entries->front()->suffix : gensym("");
}

std::vector<symbol*> suffixes_tried(const uint32_t* types, short count, long most) {
    std::vector<symbol*> suffixes;
    suffixes.reserve(16);
    std::shared_lock hold(s_lock);
    for (short i = 0; i < count; ++i)
        if (const auto* entries = entries_of(types[i])) {
            // The limit counts the entries looked at, not the suffixes returned. Among the
            // built-in rows "zubb" has ".pat", ".zbb" and ".help"; a limit of 3 still gives two,
            // because ".help" must be kept. A suffix that belongs to two of the types appears
            // twice.
            const long end = std::min((long)entries->size(), most);
            for (long n = 0; n < end; ++n)
                if (!((*entries)[n]->flags & FILEFORMAT_KEEP_SUFFIX))
                    suffixes.push_back((*entries)[n]->suffix);
        }
    return suffixes;
}

// Needs the lock.
static bool is_of_types(std::string_view suffix, const uint32_t* types, short count) {
    // Looks at all entries of the suffix, not just the first: ".pat" also counts as "TEXT". An
    // empty list of types matches nothing here, whereas in typelist_included it matches
    // everything.
    const auto* entries = entries_of(suffix);
    return entries && std::any_of(entries->begin(), entries->end(), [&](const auto* each) {
               return std::find(types, types + count, each->type) != types + count;
           });
}

bool has_suffix_of(std::string_view name, const uint32_t* types, short count) {
    std::shared_lock hold(s_lock);
    return is_of_types(name.substr(suffix_start(name)), types, count);
}

bool suffix_isambiguous(std::string_view suffix) {
    std::shared_lock hold(s_lock);
    const auto* entries = entries_of(suffix);
    return entries && entries->front()->ambiguous;
}

long fileformat_suffixcouldmap(const char* name, uint32_t type) {
    const std::string_view suffix = plain_suffix(name);
    std::shared_lock hold(s_lock);
    // A name without a suffix says nothing against a type, so it passes for each of them.
    return suffix.empty() || is_of_types(suffix, &type, 1);
}

void fileformat_typesuffix(const char* name, char* suffix, const uint32_t* types, short count) {
    const std::string_view text = name, whole = text.substr(suffix_start(text));
    std::shared_lock hold(s_lock);
    // The long form is tried first, so "a.zubpat.xml" can give ".zubpat.xml" if that is registered
    // with one of the types. Failing that, ".xml" is still reported, registered or not, and other
    // suffixes come out empty. "Song.TXT" with "TEXT" gives ".txt".
    if (is_of_types(whole, types, count))
        copy_suffix(suffix, lowered(whole));
    else
        copy_suffix(suffix, lowered(plain_suffix(text)) == ".xml" ? ".xml" : "");
}

void fileformat_stripsuffix(char* name, const uint32_t* types, short count) {
    fileformat_stripsuffixnosub(name, types, count, 0);
}

void fileformat_stripsuffixnosub(char* name, const uint32_t* types, short count, long stripall) {
    const std::string_view text = name;
    size_t start = suffix_start(text);
    std::shared_lock hold(s_lock);
    const auto* entries = entries_of(text.substr(start));
    if (!entries) { // of "a.b.xml" only ".xml" may be known
        start = text.size() - plain_suffix(text).size();
        entries = entries_of(text.substr(start));
    }
    // The flag of the first entry decides before the types are looked at: "main.zubhelp" stays
    // whole, and becomes "main" only with stripall.
    if (entries && entries->front()->flags & FILEFORMAT_KEEP_SUFFIX && !stripall)
        return;
    // Without a list of types even an unregistered suffix goes: "a.foo" becomes "a". The view
    // reads the same buffer that is cut here, so the cut has to come last.
    if (!types || count <= 0 || is_of_types(text.substr(start), types, count))
        name[start] = 0;
}

// ---- Files

long fileformat_ispackage(fileref* ref, char** extension, uint32_t* type) {
    if (extension)
        *extension = nullptr;
    if (!fileref_ispackage(ref))
        return 0;
    char name[FILE_NAME_SIZE] = "";
    fileref_getname(ref, name);
    const std::string_view suffix = plain_suffix(name);
    // The caller gets its own copy without the dot. The cleared block has one byte more than is
    // copied, which ends the text: ".app" takes four bytes for "app" and its zero. Without a
    // suffix or memory the extension stays null, and the answer is still 1.
    if (extension && suffix.size() > 1)
        if (auto* copy = (char*)sysmem_newptrclear(suffix.size())) {
            memcpy(copy, suffix.data() + 1, suffix.size() - 1);
            *extension = copy;
        }
    if (type)
        *type = fileref_getfiletype(ref, 0);
    return 1;
}

long fileformat_ispkg(const char* name, short path, char* suffix, uint32_t* type) {
    fileref ref;
    // The tests that need only the arguments come before those that need a fileref.
    if (path > 0 || !package_suffix(name) || fileref_frompath(&ref, path, name) ||
        !fileref_ispackage(&ref))
        return 0;
    if (suffix)
        fileformat_suffix(name, suffix);
    if (type)
        *type = fileref_getfiletype(&ref, 0);
    return 1;
}

long fileformat_filetype(const char* name, short path, uint32_t* type, const uint32_t* types,
                         short count, long sniff) {
    return fileformat_filetype_foldertest(name, path, type, types, count, sniff, 1);
}

long fileformat_filetype_foldertest(const char* name, short path, uint32_t* type,
                                    const uint32_t* types, short count, long sniff,
                                    long testfolders) {
    // Holds the type of a package at first; a registered suffix replaces it further down.
    uint32_t package = 0;
    {
        std::shared_lock hold(s_lock);
        if (!s_formats)
            return 0;
    }
    if (testfolders) {
        if (fileformat_ispkg(name, path, nullptr, &package)) {
            // A package is a folder, so there are no bytes to sniff. If its suffix isn't
            // registered, the type found by fileformat_ispkg is the answer.
            sniff = 0;
        } else if (path <= 0 && path_namesfolder(path, name, 1)) {
            *type = filetype("fold");
            return 1;
        }
    }
    const std::string_view text = name, suffix = text.substr(suffix_start(text));
    if (!suffix.empty()) {
        std::vector<uint32_t> same;
        bool known = false;
        {
            std::shared_lock hold(s_lock);
            if (const auto* entries = entries_of(suffix)) {
                known = true;
                package = entries->front()->type;
                // Only an ambiguous suffix needs a look into the file, and then the choice is
                // among its own types, not those the caller passed. They are copied because the
                // lock is released before sniffing.
                if (sniff && entries->front()->ambiguous)
                    for (const fileformat_entry* each : *entries)
                        same.push_back(each->type);
            }
        }
        // The first registered type is set before sniffing, and the answer is 1 whatever
        // fileformat_sniff returns. Without sniffing an unknown suffix also gets 1, with type 0
        // unless it is a package.
        if (known || !sniff) {
            *type = package;
            if (!same.empty())
                fileformat_sniff(name, path, type, same.data(), (short)same.size());
            return 1;
        }
    }
    // Reached with sniffing on and an unknown suffix, or with no suffix at all. Here the caller's
    // types do count.
    return sniff ? fileformat_sniff(name, path, type, types, count) : 0;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// Where the items of a chooser come from when they are files: a folder, or the file database, for
// which the search path stands in.
#include "browser/search.h"
#include "browser/search/filedatabase.h"
#include "browser/windows/lists/ask.h"
#include "browser/windows/lists/chooser.h"
#include "files/paths/diskname.h"
#include "files/paths/listedfolder.h"
#include "files/paths/pathobject.h"
#include "files/searchpath/pathcache.h"
#include "files/types/filetype.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "packages/collections.h"
#include "patcher/boxes/box_attributes.h"
#include "zub/atom.h"
#include "zub/atomtext.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/fileformat.h"
#include "zub/filekind.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/objectfiles.h"
#include "zub/post.h"
#include "zub/stringutil.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <cstring>
#include <strings.h>
#include <unordered_map>
#include <utility>

// Fills a chooser with file names and keeps the attributes that say which files are wanted. Most
// setters store their value and end in chooser_populate, which searches by collection or kind when
// one is set and otherwise walks the prefix's folder. The names pass a test for dots and filter
// text, and one for types if some are given, then go to chooser_settexts, and their number to the
// dump outlet. Files from subfolders are listed with slashes, as in "drums/kick.wav";
// chooser_pathname and chooser_isinfolder split such an item again to find its file.
constexpr uint32_t type_folder = filetype("fold");
// set_types reads no more atoms than this, which also keeps the number of types within the short
// that hasType passes on.
constexpr size_t most_types = 64;

// The first four characters.
static uint32_t code_of(const char* text) {
    // Packed with the first character highest and blanks for missing ones: "ab" gives 0x61622020.
    // Because of the blanks the code is never 0, so 0 can stand for "type unknown" in the tests
    // below.
    uint32_t code = 0;
    for (int i = 0; i < 4; ++i)
        code = code << 8 | (uint8_t)(*text ? *text++ : ' ');
    return code;
}

// The reverse of code_of, except that the padding stays: a type set as "ab" is read back with two
// blanks behind it.
static symbol* name_of(uint32_t code) {
    const char text[5] = {(char)(code >> 24), (char)(code >> 16), (char)(code >> 8), (char)code};
    return gensym(text);
}

// The folder of an item that lies in one below, which takes no identifier for it. Its name there,
// or null without such a folder.
static const char* find_inner(const _chooser* x, const std::string& item, pathobject* place) {
    // Splits at the last slash: "a/b/c.wav" gives the folder "a/b" and the name "c.wav". Callers
    // must have checked that there is a slash. The name returned points into the item, so it is
    // valid only as long as that string.
    const size_t slash = item.rfind('/');
    const std::string folder =
        disk_join(diskfolder(x->folder).path, disk_name(item.substr(0, slash)));
    return pathobject_fromdiskpath(place, folder) ? item.c_str() + slash + 1 : nullptr;
}

// Falls back to the item as it stands when it is too long, its folder is not found or no path can
// be made, so the caller gets a text in either case and no error.
std::string chooser_pathname(const _chooser* x, const std::string& item) {
    char pathname[PATH_NAME_SIZE] = "";
    if (item.find('/') == std::string::npos)
        return item.size() >= PATH_NAME_SIZE || path_topathname(x->folder, item.c_str(), pathname)
                   ? item
                   : pathname;
    pathobject place;
    const char* const name = find_inner(x, item, &place);
    return !name || pathobject_topotentialname(&place, name, pathname, 1) ? item : pathname;
}

// Without a folder the answer is false, whatever the item. An item with a slash is looked up in
// its own subfolder, one without directly by the folder's identifier.
bool chooser_isinfolder(const _chooser* x, const std::string& item) {
    if (item.find('/') == std::string::npos)
        return x->folder && path_exists(x->folder, item.c_str());
    pathobject place;
    const char* const name = x->folder ? find_inner(x, item, &place) : nullptr;
    return name && !pathobject_finditem(&place, name).empty();
}

// --- Which files

static bool passes_filter(const _chooser* x, const char* name) {
    // An empty filter passes all names. One character must be the first of the name, while a
    // longer text may stand anywhere in it: "a" passes "apple" but not "banana", "an" passes
    // "banana". Case counts in both.
    const char* const filter = x->filtertext->name;
    return !*filter || (filter[1] ? strstr(name, filter) != nullptr : *name == *filter);
}

// Tests a bare name, without the folders before it.
static bool passes(const _chooser* x, const char* name) {
    return (*name != '.' || x->showdotfiles) && passes_filter(x, name);
}

namespace {

// The files of a folder and those below, each behind the names of the folders that lead there.
class FolderListing {
public:
    // Takes a copy of the types, so the walk tests all entries against the same list.
    explicit FolderListing(_chooser* chooser) : x(chooser), types(x->items->types) {}

    // Reads one folder and calls itself for those inside. The chooser's own folder is level 0, so
    // a depth of 0 lists only what lies directly in it, and 1 adds the contents of its subfolders.
    // `way` is empty at first and then ends in a slash.
    void add(const listedfolder& folder, const std::string& way, long level) {
        // A link may lead back to a folder that is being read.
        if (x->depth < level ||
            std::find(around.begin(), around.end(), folder.path) != around.end())
            return;
        if (!folder.there)
            return object_post(x, "no folder");
        // Only the folders on the way down to this one are remembered, and each is taken off again
        // when it is done. That stops circles, yet a folder reached by two separate ways is listed
        // under both.
        around.push_back(folder.path);
        for (const folderentry& each : folder.entries) {
            const char* const name = each.name.c_str();
            // Only links are resolved. The real path is what a circle is recognized by, since the
            // path through the link would look new each time round.
            const std::string path = each.link ? disk_realpath(folder.pathof(each)) : "";
            // A link whose name has a package suffix gets an empty path here instead of its
            // target's.
            const listedfolder linked(package_suffix(each.name) ? "" : path);
            const bool inner = each.folder || linked.there;
            // A subfolder is an item too if it passes, and stands before its contents.
            if (passes(x, name) && hasType(folder, name, inner))
                found.push_back(way + name);
            // Going down does not depend on the filter text or the types: with the filter "kick",
            // "drums/kick.wav" is found although "drums" fails. Hidden folders are entered only
            // when dot files are shown.
            if (inner && x->depth > level && (*name != '.' || x->showdotfiles))
                add(each.link ? linked : listedfolder(folder.pathof(each)), way + name + "/",
                    level + 1);
        }
        around.pop_back();
    }

    std::vector<std::string> found;

private:
    // Cheapest test first: without types all pass, a folder has a fixed type, and a file is judged
    // by its name. Only if the name tells nothing is the file itself asked. A type that stays 0
    // matches none of those wanted.
    bool hasType(const listedfolder& folder, const char* name, bool inner) const {
        if (types.empty())
            return true;
        uint32_t type = inner ? type_folder : 0;
        fileinfo info{};
        pathobject place; // which takes no identifier
        if (!inner)
            fileformat_filetype_foldertest(name, 0, &type, nullptr, 0, 0, 0);
        if (!type && pathobject_fromdiskpath(&place, folder.path) &&
            !pathobject_getfileinfo(&place, name, &info, types.data(), (short)types.size(), 1))
            type = info.type; // by what is inside
        return std::find(types.begin(), types.end(), type) != types.end();
    }

    _chooser* const x;
    const std::vector<uint32_t> types;
    std::vector<std::string> around; // the folders that are being read, without links
};

} // namespace

// The collection goes before the kind. A name with a blank is quoted to remain one term: the kind
// "my kind" with factory content gives kind:"my kind" factory:true.
static std::string search_text(const _chooser* x) {
    const bool collected = *x->collection->name;
    std::string name = (collected ? x->collection : x->filekind)->name;
    if (name.find(' ') != std::string::npos)
        name = "\"" + name + "\"";
    return (collected ? "collection:" : "kind:") + name +
           (x->factorycontent ? " factory:true" : "");
}

namespace {
// What is found along the search path by its name alone. It stands in for an index of files.
class PathListing {
public:
    explicit PathListing(const _chooser* chooser) : x(chooser) {}

    // The callback captures nothing, so that it can be passed as a plain function; the listing
    // reaches it through the data pointer. Kinds are symbols, so comparing pointers is enough.
    void addKind() {
        pathcache_eachfile(
            path_getcache(),
            [](void* data, const char* name, t_pathid folder) {
                auto* const self = (PathListing*)data;
                symbol* kind = nullptr;
                if (!filekind_getname_fromfilename(name, 0, &kind) && kind == self->x->filekind)
                    self->consider(name, folder);
            },
            this);
        // Sorted without regard to case, as the cache is walked in no order that is relied on
        // here. addCollection keeps the order of the dictionary's keys instead.
        std::sort(found.begin(), found.end(), [](const std::string& a, const std::string& b) {
            return strcasecmp(a.c_str(), b.c_str()) < 0;
        });
    }

    // An unknown collection leaves the list empty, and members that are not found along the search
    // path are left out.
    void addCollection() {
        collection* const chosen =
            collection_findnamed(x->collection, COLLECTIONS_USER | COLLECTIONS_PACKAGES);
        if (!chosen)
            return;
        _dictionary* files = nullptr;
        collection_maketestdictionary(chosen, &files);
        object_free(chosen);
        long count = 0;
        symbol** names = nullptr;
        dictionary_getkeys_ordered(files, &count, &names);
        for (long i = 0; i < count; ++i) {
            char name[PATH_NAME_SIZE];
            t_pathid folder = 0;
            uint32_t type = 0;
            // The lookup gets a buffer of its own to work on; what is listed is the key's text.
            strncpy_zero(name, names[i]->name, sizeof name);
            if (!locatefile_extended(name, &folder, &type, nullptr, 0))
                consider(names[i]->name, folder);
        }
        // The keys are given back before the dictionary they came from is freed.
        dictionary_freekeys(files, count, names);
        object_free(files);
    }

    std::vector<std::string> found;

private:
    // Unlike the walk through a folder, this goes by the name alone and never asks the file: with
    // types given, a name that tells no type is dropped. The test for factory folders comes after
    // the one for the name, which costs less.
    void consider(const char* name, t_pathid folder) {
        const std::vector<uint32_t>& types = x->items->types;
        uint32_t type = 0;
        if (!types.empty())
            fileformat_filetype_foldertest(name, 0, &type, nullptr, 0, 0, 0);
        if (passes(x, name) && (x->factorycontent || !isFactory(folder)) &&
            (types.empty() || std::find(types.begin(), types.end(), type) != types.end()))
            found.emplace_back(name);
    }

    // As searches in an index tell it.
    bool isFactory(t_pathid folder) {
        // Many files share a folder, so the answer is worked out once for each and kept as long as
        // this listing. try_emplace enters false for a new folder, and the block below replaces
        // it.
        const auto [known, added] = factory.try_emplace(folder);
        if (added) {
            char pathname[PATH_NAME_SIZE] = "", place[PATH_NAME_SIZE] = "";
            path_topathname(folder, "", pathname);
            path_nameconform(pathname, place, PATH_STYLE_SLASH, PATH_TYPE_DATABASE);
            const t_pathid examples = path_examplesfolder();
            known->second = !strncmp(place, "Vx9:/", 5) || !strncmp(place, "./", 2) ||
                            (examples && path_inpath(folder, examples));
        }
        return known->second;
    }

    const _chooser* const x;
    std::unordered_map<t_pathid, bool> factory; // by folder
};
} // namespace

// Returns names without folders. With a negative state the search path is used instead, and the
// collection again goes before the kind.
static std::vector<std::string> search_database(const _chooser* x) {
    if (zubdb_getstate() < 0) {
        PathListing listing(x);
        if (*x->collection->name)
            listing.addCollection();
        else
            listing.addKind();
        // A member is not moved out by a plain return; without std::move the whole list would be
        // copied.
        return std::move(listing.found);
    }
    std::vector<std::string> found;
    _dictionary* const result = dictionary_new();
    const bool failed = unibrowser_search_dosearch(search_text(x).c_str(), result);
    const std::vector<uint32_t>& types = x->items->types;
    for (_dictionary* const row : dictionaries_in(failed ? nullptr : result, "sqlresult"_sym)) {
        const char *name = nullptr, *path = nullptr, *type = nullptr;
        // A row without one of the three strings is passed over. Of the path, only its presence
        // matters.
        if (dictionary_getstring(row, "_filename"_sym, &name) ||
            dictionary_getstring(row, "_path"_sym, &path) ||
            dictionary_getstring(row, "_type"_sym, &type) || !name || !type)
            continue;
        // Factory content is not tested here, because search_text has already put it into the
        // query. The type comes as text and is packed like those in the attribute, so that the two
        // can be compared.
        if (passes(x, name) &&
            (types.empty() || std::find(types.begin(), types.end(), code_of(type)) != types.end()))
            found.emplace_back(name);
    }
    // The names were copied into the list, so the rows they came from may go.
    object_free(result);
    return found;
}

// Does nothing while the box is being made, so attributes set then do not each start a search.
// Without a source or auto-populate the present texts stay. A search that finds nothing does
// replace them, with an empty list.
void chooser_populate(_chooser* x) {
    const bool database = *x->collection->name || *x->filekind->name;
    if (x->making || !x->autopopulate || (!database && !x->folder)) // then they are the user's
        return;
    std::vector<std::string> found;
    if (database) {
        found = search_database(x);
    } else {
        FolderListing listing(x);
        listing.add(listedfolder(x->folder), "", 0);
        found = std::move(listing.found);
    }
    // Counted before the list is moved away, but sent only after the texts are set, so that
    // whoever answers the message at once meets the new items.
    atom count;
    atom_setlong(&count, (long)found.size());
    chooser_settexts(x, std::move(found));
    outlet_anything(x->dump, "populate"_sym, 1, &count);
}

// --- Attributes. Of a folder, a collection and a kind, the one that was set last counts.

static symbol* symbol_of(long count, atom* atoms) {
    // Setting an attribute without a value thus empties it.
    return count > 0 ? atom_getsym(atoms) : ps_;
}

// Accepts a folder's name, a path or any other text. Folder and prefix are emptied first, so a
// text that names no folder is kept as a mere prefix with folder 0, and the list is not read anew.
static long set_prefix(_chooser* x, void*, long count, atom* atoms) {
    symbol* const wanted = symbol_of(count, atoms);
    x->prefix = ps_;
    x->folder = 0;
    if (wanted == ps_)
        return KERR_NONE;
    char name[PATH_NAME_SIZE], pathname[PATH_NAME_SIZE] = "";
    t_pathid folder = 0;
    uint32_t type = 0;
    strncpy_zero(name, wanted->name, sizeof(name));
    // The length is checked because a name cut off to fit the buffer could find a different
    // folder.
    const bool located = strlen(wanted->name) < sizeof(name) &&
                         !locatefile_forobject(x, name, &folder, &type, &type_folder, 1) &&
                         !path_topathname(folder, name, pathname);
    std::string prefix = located ? pathname : wanted->name;
    // Only a path that is used up entirely names a folder; a file name left over in `name` means
    // that it does not.
    if (prefix.size() < PATH_NAME_SIZE && !path_frompathname(prefix.c_str(), &folder, name) &&
        !*name) {
        // Added only if missing, so that an item can be put right behind the prefix:
        // "disk:/sounds" becomes "disk:/sounds/".
        const char separator = path_getseparator(prefix.c_str());
        if (separator && prefix.back() != separator)
            prefix += separator;
        x->folder = folder;
    }
    x->prefix = gensym(prefix.c_str());
    if (x->folder) {
        // Setting the empty collection does not undo the folder just stored, since set_collection
        // clears the prefix only for a name that is not empty.
        object_attr_setsym(x, "collection"_sym, ps_);
        chooser_populate(x);
    }
    return KERR_NONE;
}

// Only a prefix that names a folder is removed; other text stays. set_prefix returns early for the
// empty symbol, so this starts no search of its own.
static void clear_prefix(_chooser* x) {
    if (x->folder)
        object_attr_setsym(x, "prefix"_sym, ps_);
}

// The choices of an attribute of the class, with the empty one first.
static void offer(const _chooser* x, symbol* attribute, std::vector<symbol*> names,
                  std::vector<symbol*>& offered) {
    // `offered` holds the empty choice as well, so it must be added before the two are compared.
    // The choices belong to the class and thus to all choosers, and are written only when they
    // have changed.
    names.insert(names.begin(), ps_);
    if (names == offered)
        return;
    offered = names;
    std::vector<atom> atoms(names.size());
    for (size_t i = 0; i < names.size(); ++i)
        atom_setsym(&atoms[i], names[i]);
    class_attr_attr_setvalueof(object_class((void*)x), attribute, "enumvals"_sym,
                               (long)atoms.size(), atoms.data());
}

static void offer_collections(const _chooser* x) {
    // Shared by all choosers and without a lock, which is enough because get_offered comes here on
    // the main thread only.
    static std::vector<symbol*> offered;
    std::vector<symbol*> names = collection_names(COLLECTIONS_USER | COLLECTIONS_PACKAGES);
    symbolarray_sort((long)names.size(), names.data());
    offer(x, "collection"_sym, std::move(names), offered);
}

static void offer_filekinds(const _chooser* x) {
    static std::vector<symbol*> offered;
    long count = 0;
    symbol** names = nullptr;
    filekind_getnames(&count, &names);
    // The symbols are copied into a vector, after which the array can be freed.
    offer(x, "filekind"_sym, std::vector<symbol*>(names, names + count), offered);
    sysmem_freeptr(names);
}

// Whoever asks may show the choices next.
template <auto field, auto offer_all>
static long get_offered(_chooser* x, void*, long* count, atom** atoms) {
    // On other threads only the value is given, and the choices stay as they were last offered.
    if (systhread_ismainthread())
        offer_all(x);
    return give_atoms(1, count, atoms, [x](atom* a) { atom_setsym(a, x->*field); });
}

static long set_collection(_chooser* x, void*, long count, atom* atoms) {
    long size = 0;
    char* text = nullptr;
    symbol* wanted = ps_;
    // All atoms are joined into one text, so a name with blanks may arrive unquoted, as several
    // atoms. If no text can be made, the collection is emptied.
    if (count > 0 && !atom_gettext(count, atoms, &size, &text,
                                   ATOM_GETTEXT_SYM_NO_QUOTE | ATOM_GETTEXT_NO_ESCAPE)) {
        wanted = gensym(text);
        sysmem_freeptr(text);
    }
    if (wanted == x->collection)
        return KERR_NONE;
    if (wanted != ps_) {
        clear_prefix(x);
        // Written directly and not through set_filekind; the touch stands in for the setter's
        // notice.
        if (std::exchange(x->filekind, ps_) != ps_)
            object_attr_touch(x, "filekind"_sym);
    }
    x->collection = wanted;
    chooser_populate(x);
    return KERR_NONE;
}

// Emptying the kind leaves the list as it is. Setting the same kind again searches again, which
// set_collection does not do.
static long set_filekind(_chooser* x, void*, long count, atom* atoms) {
    x->filekind = symbol_of(count, atoms);
    if (x->filekind == ps_)
        return KERR_NONE;
    if (std::exchange(x->collection, ps_) != ps_)
        object_attr_touch(x, "collection"_sym);
    clear_prefix(x);
    chooser_populate(x);
    return KERR_NONE;
}

static long get_types(_chooser* x, void*, long* count, atom** atoms) {
    const std::vector<uint32_t>& types = x->items->types;
    return give_list((long)types.size(), count, atoms, [&types](atom* a) {
        for (const uint32_t type : types)
            atom_setsym(a++, name_of(type));
    });
}

static long set_types(_chooser* x, void*, long count, atom* atoms) {
    // Numbers and empty symbols are skipped but still count towards the limit. No atoms at all
    // means that files of all types pass.
    x->items->types.clear();
    for (long i = 0; i < std::min(count, (long)most_types); ++i)
        if (atoms[i].type == ATYPE_SYM && atom_getsym(atoms + i) != ps_)
            x->items->types.push_back(code_of(atom_getsym(atoms + i)->name));
    chooser_populate(x);
    return KERR_NONE;
}

static long set_depth(_chooser* x, void*, long count, atom* atoms) {
    const long depth = count > 0 ? atom_getlong(atoms) : 0;
    // A negative depth is ignored and the old one stays. Here and in the setters below, exchange
    // stores the new value and returns the old, so that an unchanged one costs no new reading.
    if (depth >= 0 && std::exchange(x->depth, depth) != depth)
        chooser_populate(x);
    return KERR_NONE;
}

template <auto field> static long set_switch(_chooser* x, void*, long count, atom* atoms) {
    // Reduced to 0 or 1 first, so going from 1 to 5 is no change. Switching autopopulate off
    // reaches chooser_populate too, which then returns and leaves the list alone.
    const int8_t on = count > 0 && atom_getlong(atoms);
    if (std::exchange(x->*field, on) != on)
        chooser_populate(x);
    return KERR_NONE;
}

static long set_filtertext(_chooser* x, void*, long count, atom* atoms) {
    symbol* const text = symbol_of(count, atoms);
    // Texts that were filtered out are not kept, so a new filter means reading the files again.
    if (std::exchange(x->filtertext, text) != text)
        chooser_populate(x);
    return KERR_NONE;
}

static long set_prefix_mode(_chooser* x, void*, long count, atom* atoms) {
    // Values outside go to the nearest mode: -1 to 0 and 7 to 2. A refused mode leaves the former
    // one in place.
    const long mode = std::clamp(count > 0 ? atom_getlong(atoms) : 0L, 0L, 2L);
    if (mode == CHOOSER_PREPEND && x->multiselect) {
        object_error(x, "cannot use prefix mode 1 with multiple selection");
        return KERR_NONE;
    }
    x->prefix_mode = mode;
    return KERR_NONE;
}

void chooser_addfileattributes(zubclass* c) {
#define FIELD(name) offsetof(_chooser, name)
    // Most rows point at a field of the box. "types" has no offset, since its values lie in
    // chooser_items and pass through get_types and set_types.
    const attributerow rows[] = {
        {.name = "autopopulate",
         .type = "char",
         .offset = FIELD(autopopulate),
         .set = on_main<set_switch<&_chooser::autopopulate>, _chooser>,
         .label = " Auto-Populate",
         .style = "onoff",
         .standard = "0"},
        {.name = "prefix_mode",
         .type = "long",
         .offset = FIELD(prefix_mode),
         .set = on_main<set_prefix_mode, _chooser>,
         .label = "Prefix Mode",
         .style = "enumindex",
         .standard = "0",
         .enumvals = "Concatenate Prepend Ignore"},
        {.name = "prefix",
         .type = "symbol",
         .offset = FIELD(prefix),
         .set = on_main<set_prefix, _chooser>,
         .label = "Prefix or Folder",
         .style = "filefolder",
         .standard = "\"\""},
        {.name = "collection",
         .type = "symbol",
         .offset = FIELD(collection),
         .get = get_offered<&_chooser::collection, offer_collections>,
         .set = on_main<set_collection, _chooser>,
         .label = "Collection Name",
         .style = "enum",
         .standard = "\"\"",
         .enumvals = "\"\""},
        {.name = "types",
         .type = "atom",
         .get = get_types,
         .set = on_main<set_types, _chooser>,
         .label = "File Types",
         .style = "text_large"},
        {.name = "filekind",
         .type = "symbol",
         .offset = FIELD(filekind),
         .get = get_offered<&_chooser::filekind, offer_filekinds>,
         .set = on_main<set_filekind, _chooser>,
         .label = "File Kind",
         .style = "enum",
         .standard = "\"\"",
         .enumvals = "\"\""},
        {.name = "depth",
         .type = "long",
         .offset = FIELD(depth),
         .set = on_main<set_depth, _chooser>,
         .label = "Folder Depth",
         .standard = "0"},
        {.name = "showdotfiles",
         .type = "char",
         .offset = FIELD(showdotfiles),
         .set = on_main<set_switch<&_chooser::showdotfiles>, _chooser>,
         .label = "Show Dot Files",
         .style = "onoff",
         .standard = "0"},
        {.name = "factorycontent",
         .type = "char",
         .offset = FIELD(factorycontent),
         .set = on_main<set_switch<&_chooser::factorycontent>, _chooser>,
         .label = "Include Factory Content",
         .style = "onoff",
         .standard = "0"},
        {.name = "filtertext",
         .type = "symbol",
         .offset = FIELD(filtertext),
         .set = on_main<set_filtertext, _chooser>,
         .label = "Filter Text",
         .style = "text_onesymbol",
         .standard = "\"\""},
    };
#undef FIELD
    // By value, because the rows are constant and each copy gets the category and mark they have
    // in common.
    for (attributerow row : rows) {
        row.category = "Files";
        row.marks = "save";
        class_addrow(c, row);
        // Setting one of these may alter others: a collection empties the folder prefix and the
        // kind, and a search replaces the items.
        class_attr_addattr_parse(c, row.name, "changes", "symbol"_sym, 0,
                                 "prefix collection filekind items");
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// Path names: their forms and separators, and what they have to do with folders.

#include "files/paths/pathname.h"

#include "files/paths/diskname.h"
#include "files/paths/disktree.h"
#include "files/paths/folderplace.h"
#include "files/paths/pathfiles.h"
#include "files/paths/pathobject.h"
#include "files/userfolders/preferencefolder.h"
#include "kernel/upcalls.h"
#include "zub/charset.h"
#include "zub/retired.h"
#include "zub/symbol.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <strings.h>
#include <vector>

// The one volume. Its name has no separators, as path names begin with it.
constexpr char BOOT_VOLUME[] = "Root";

// All three characters count as separators whatever style is wanted, so input may mix styles. The
// wanted style matters only when a name is written out again.
static bool is_separator(char c) {
    return c == '/' || c == ':' || c == '\\';
}

// ---- Forms

namespace {

// What differs between the ways of writing a name. In slash style a home name begins with "~/" and
// a volume is followed by ":/"; in colon style these are "~:" and ":".
struct pathstyle {
    char separator;
    const char *relative, *home, *volume, *root; // `volume` follows a volume's name
};

// What the first part of a name stands for. `volume` is also the fallback for a first part that no
// table knows, and for the empty name.
enum class kind {
    volume,
    relative,
    root,
    home,
    support,
    desktop,
    temporary,
    product,
    plugin,
    package,
};

struct known_name {
    const char* name;
    kind what;
};

struct pluginkind {
    const char *prefix, *folder, *suffix;
};

// A name cut in two: what it starts from, and the way from there. `plugin` is set only for
// kind::plugin and points into the static table, so copies of this struct stay valid.
struct parsed {
    kind what;
    std::string prefix; // in the wanted style
    // For a plug-in this is the text as given, with its separators unchanged.
    std::string rest;   // after separators, in the wanted style
    const pluginkind* plugin = nullptr;

    std::string text() const { return prefix + rest; }
};

} // namespace

// A style other than colon or backslash is treated as slash. The tables are static, so the
// returned reference stays valid.
static const pathstyle& style_of(long style) {
    static constexpr pathstyle slash{'/', "./", "~/", ":/", "/"}, colon{':', ":", "~:", ":", "^:"},
        backslash{'\\', ".\\", "~\\", ":\\", "\\"};
    return style == PATH_STYLE_COLON ? colon : style == PATH_STYLE_BACKSLASH ? backslash : slash;
}

// First parts that stand for something other than a volume. They are compared as whole words, so
// "Desktop2:/a" is still a name on a volume "Desktop2".
constexpr known_name KNOWN_NAMES[] = {
    {"Vx9", kind::support},          {"Desktop", kind::desktop}, {"~", kind::home},
    {"Tempfolder", kind::temporary}, {"Userzub", kind::product}, {"Package", kind::package},
};

// The longer prefix first: one begins with the other.
constexpr pluginkind PLUGINS[] = {
    {"Vx9_AU", "AudioUnits", ".auinfo"},
    {"Vx9_VST3", "VST3s", ".vst3info"},
    {"Vx9_VST", "VSTs", ".vstinfo"},
};

// With the first letter in either case.
static bool is_known_name(std::string_view text, std::string_view name) {
    // The sizes are compared first, which keeps text[0] from being read in an empty text. Setting
    // bit 0x20 makes an ASCII letter lower case: "vx9" matches "Vx9", but "VX9" does not.
    return text.size() == name.size() && (text[0] | 0x20) == (name[0] | 0x20) &&
           text.substr(1) == name.substr(1);
}

// Replaces one character by one, so lengths and positions stay the same.
static std::string with_separators(std::string_view text, char separator) {
    std::string styled(text);
    std::replace_if(styled.begin(), styled.end(), is_separator, separator);
    return styled;
}

// Drops at most `most` separators from the front. With -1 the count never reaches zero, so all of
// them go; with 0 none do.
static std::string skip_separators(std::string_view text, long most) {
    while (most-- && !text.empty() && is_separator(text[0]))
        text.remove_prefix(1);
    return std::string(text);
}

// Tries the fixed prefixes first, then takes the text before the first separator as a name to look
// up. In slash style "Root:/takes/a.wav" gives the prefix "Root:/" and the rest "takes/a.wav". No
// folder is looked up here; to_absolute does that.
static parsed parse(const std::string& source, const pathstyle& style) {
    // `from` is limited to the size because substr throws beyond the end: "~" alone asks for
    // position 2 of a text of length 1.
    const auto rest = [&](size_t from, long skipped) {
        return with_separators(
            skip_separators(std::string_view(source).substr(std::min(from, source.size())),
                            skipped),
            style.separator);
    };
    if (source.empty())
        return {kind::volume, "", ""};
    if (source.starts_with("./") || source.starts_with(".\\"))
        return {kind::relative, style.relative, rest(2, 0)};
    if (source[0] == ':')
        return {kind::relative, style.relative, rest(1, 0)};
    // One character is the prefix and one more separator may follow it, so "/a", "//a" and "^:a"
    // all leave "a".
    if (source[0] == '/' || source[0] == '\\' || source[0] == '^')
        return {kind::root, style.root, rest(1, 1)};
    // Only a lone "~" or one before a separator means home. "~me/a" goes on to the lookup below,
    // as a first part named "~me".
    if (source[0] == '~' && (source.size() == 1 || is_separator(source[1])))
        return {kind::home, style.home, rest(2, 1)};

    // Without a separator the whole text is the first part: "takes" becomes the volume name
    // "takes:/" with nothing after it. Two separators are skipped, as ":/" after a volume has two.
    const size_t length = std::find_if(source.begin(), source.end(), is_separator) - source.begin();
    const std::string name = source.substr(0, length);
    parsed result{kind::volume, name + style.volume, rest(length, 2)};
    for (const known_name& known : KNOWN_NAMES)
        if (is_known_name(name, known.name))
            result.what = known.what;
    for (const pluginkind& plugin : PLUGINS)
        if (is_known_name(name, plugin.prefix)) {
            result.what = kind::plugin;
            result.plugin = &plugin;
            // A plug-in's name is no path: what looks like separators in it stays.
            result.rest = skip_separators(std::string_view(source).substr(length), 2);
        }
    return result;
}

// An absolute name in the style, without a separator at its end but for the volume itself.
static std::string absolute_in_style(const std::string& diskpath, const pathstyle& style) {
    // The disk path has to begin with "/", which substr(1) drops because style.volume already ends
    // in a separator: "/takes" gives "Root:/takes". The inner parentheses make a std::string
    // first, as two plain character pointers can't be added.
    return diskpath.empty()
               ? ""
               : BOOT_VOLUME + (style.volume +
                                with_separators(system_name(diskpath).substr(1), style.separator));
}

std::string absolute_name(const std::string& diskpath) {
    return absolute_in_style(diskpath, style_of(PATH_STYLE_SLASH));
}

// Empty for id 0 and for an id that can't be resolved. Callers take the empty text as a missing
// folder.
static std::string folder_of_id(t_pathid id) {
    pathobject record;
    return id && !pathobject_frompath(&record, id) ? pathobject_diskpath(&record) : "";
}

// The disk path of the folder that a kind is relative to, or empty when it can't be had. Volume,
// root, plug-in and package names fall to the default, as to_absolute treats them itself.
static std::string folder_of_kind(kind what) {
    pathobject record;
    switch (what) {
    case kind::relative:
        return folder_of_id(path_getapppath());
    case kind::support:
        return folder_of_id(path_getsupportpath());
    case kind::desktop:
        return pathobject_desktopfolder(&record) ? "" : pathobject_diskpath(&record);
    case kind::home:
        return pathobject_userfolder(&record) ? "" : pathobject_diskpath(&record);
    case kind::temporary:
        return pathobject_tempfolder(&record) ? "" : pathobject_diskpath(&record);
    case kind::product:
        return folder_of_id(path_userzubfolder());
    default:
        return "";
    }
}

// The plug-in's folder is looked up inside the preferences folder. A non-zero code from either
// call means failure, and the second runs only when the first has filled `settings`.
static std::string plugin_folder(const pluginkind& plugin) {
    t_pathid settings, folder;
    return preferences_path(nullptr, 0, &settings) || path_getpath(settings, plugin.folder, &folder)
               ? ""
               : folder_of_id(folder);
}

static std::string joined(const std::string& folder, const std::string& rest, char separator) {
    // A missing folder must not yield the bare rest, which would look like a name of its own.
    if (folder.empty())
        return {};
    // The volume itself already ends in a separator: "Root:/" and "a" make "Root:/a", while
    // "Root:/takes" and "a" need one put between them.
    if (rest.empty() || folder.back() == separator)
        return folder + rest;
    return folder + separator + rest;
}

// Empty when a folder is missing.
static std::string to_absolute(const parsed& name, const pathstyle& style) {
    // A volume name is absolute already and is returned without a look at the disk. Other kinds
    // apart from root need their folder, and give an empty text without it.
    switch (name.what) {
    case kind::volume:
        return name.text();
    case kind::root:
        return BOOT_VOLUME + (style.volume + name.rest);
    case kind::plugin: {
        const std::string folder = absolute_in_style(plugin_folder(*name.plugin), style);
        // With no plug-in named, the folder itself is meant: "Vx9_VST:/" stands for the folder of
        // the VST entries.
        if (folder.empty() || name.rest.empty())
            return folder;
        // The plug-in's name has to become one file name, so its separators are escaped before the
        // suffix is added: "Vx9_VST:/A/B" ends in "A&#47;B.vstinfo".
        char sanitized[PATH_NAME_SIZE];
        path_sanitizeplugname(name.rest.c_str(), sanitized);
        return joined(folder, std::string(sanitized) + name.plugin->suffix, style.separator);
    }
    case kind::package: {
        // The first part of the rest names the package and what follows is a place inside it. In
        // "Package:/tools/help/a.txt" the package is "tools" and "help/a.txt" is joined to its
        // folder. Without a separator the whole rest is the package.
        const size_t end = std::min(name.rest.find(style.separator), name.rest.size());
        const t_pathid id =
            g_upcalls.packages_getpackagepath_caseinsensitive(name.rest.substr(0, end).c_str());
        return joined(absolute_in_style(folder_of_id(id), style),
                      skip_separators(std::string_view(name.rest).substr(end), 1), style.separator);
    }
    default:
        return joined(absolute_in_style(folder_of_kind(name.what), style), name.rest,
                      style.separator);
    }
}

// What follows the folder's name in the text; false when the text lies outside.
static bool cut_folder(const std::string& text, const std::string& folder, bool anycase,
                       std::string& rest) {
    // An empty folder is one that could not be found. It must not match, since each text begins
    // with the empty text.
    const size_t length = folder.size();
    if (!length || text.size() < length ||
        (anycase ? strncasecmp(text.c_str(), folder.c_str(), length)
                 : strncmp(text.c_str(), folder.c_str(), length)))
        return false;
    // The match has to end where a part ends: "Root:/takes" holds "Root:/takes/a" but not
    // "Root:/takes2/a". A folder that ends in a separator, such as "Root:/", has that boundary in
    // itself.
    if (text.size() > length && !is_separator(text[length]) && !is_separator(folder.back()))
        return false;
    rest = skip_separators(std::string_view(text).substr(length), 1);
    return true;
}

static std::string without_plugin_suffix(const std::string& name) {
    for (const pluginkind& plugin : PLUGINS)
        if (name.ends_with(plugin.suffix))
            return name.substr(0, name.size() - strlen(plugin.suffix));
    return name;
}

static bool to_plugin_form(const parsed& name, const pathstyle& style, std::string& result) {
    // A name already in this form is not checked against the disk; it only loses its suffix, so
    // "Vx9_VST:/Gain.vstinfo" becomes "Vx9_VST:/Gain".
    if (name.what == kind::plugin) {
        result = without_plugin_suffix(name.text());
        return true;
    }
    // Names relative to another known folder are refused, even if that folder should contain a
    // plug-in folder.
    if (name.what != kind::root && name.what != kind::volume)
        return false;
    const std::string absolute = to_absolute(name, style);
    // The folder names are searched for in a slash copy, so one test serves the three styles. The
    // indices follow the order of PLUGINS and have to change with it; the last entry is the
    // default, and cut_folder then decides whether it fits.
    const std::string slashes = with_separators(absolute, '/');
    const pluginkind& plugin = slashes.find("/AudioUnits") != std::string::npos ? PLUGINS[0]
                               : slashes.find("/VST3s") != std::string::npos    ? PLUGINS[1]
                                                                                : PLUGINS[2];
    std::string rest;
    if (!cut_folder(absolute, absolute_in_style(plugin_folder(plugin), style), true, rest))
        return false;
    char plain[PATH_NAME_SIZE];
    // The reverse of to_absolute: the suffix goes first, then the escapes are undone, so
    // "A&#47;B.vstinfo" becomes "A/B".
    path_desanitizeplugname(without_plugin_suffix(rest).c_str(), plain);
    result = std::string(plugin.prefix) + style.volume + plain;
    return true;
}

// Relative to a folder that a prefix stands for.
static bool to_folder_form(const parsed& name, const pathstyle& style, kind wanted,
                           const std::string& prefix, std::string& result) {
    if (name.what == wanted) {
        result = name.text();
        return true;
    }
    // A name that already uses a known prefix is not rewritten to another one: "Desktop:/a" does
    // not become "~/Desktop/a". The one exception is a relative name, which may be turned into the
    // support form.
    const bool known = name.what != kind::root && name.what != kind::volume;
    if (known && (wanted != kind::support || name.what == kind::relative))
        return false;
    std::string rest;
    // With "/Users/me" as home, "/Users/me/Music/a.wav" is compared as
    // "Root:/Users/me/Music/a.wav" and leaves "Music/a.wav", which gives "~/Music/a.wav". Case is
    // ignored except for the application's folder.
    if (!cut_folder(to_absolute(name, style), absolute_in_style(folder_of_kind(wanted), style),
                    wanted != kind::relative, rest))
        return false;
    result = prefix + rest;
    return true;
}

static bool to_root_form(const parsed& name, const pathstyle& style, std::string& result) {
    if (name.what == kind::root) {
        result = name.text();
        return true;
    }
    const std::string absolute = to_absolute(name, style);
    // For the empty name this succeeds with an empty result. For the other kinds an empty text
    // means that the folder is missing.
    if (absolute.empty())
        return name.what == kind::volume;
    // The boot volume's name disappears, so "Root:/takes/a" becomes "/takes/a".
    const std::string boot = std::string(BOOT_VOLUME) + style.volume;
    if (absolute.starts_with(boot)) {
        result = style.root + absolute.substr(boot.size());
        return true;
    }
    // Other volumes are shown under "/Volumes": "Disk:/takes/a" becomes "/Volumes/Disk/takes/a".
    // The reverse step is in conform.
    const size_t colon = absolute.find(style.volume);
    const std::string rest =
        absolute.substr(std::min(colon + strlen(style.volume), absolute.size()));
    result = std::string(style.root) + "Volumes" + style.separator + absolute.substr(0, colon) +
             style.separator + rest;
    return true;
}

static bool conform(std::string source, const pathstyle& style, long type, std::string& result) {
    // Otherwise parse would take ".." for the name of a volume. "../a" is read as "./../a",
    // relative to the application's folder.
    if (source.starts_with("..") && source.size() > 2 && is_separator(source[2]))
        source.insert(0, "./");
    // Undoes the "/Volumes" form before parsing, so that "/Volumes/Disk/takes/a" is treated as
    // "Disk:/takes/a". Nine characters are needed for the name with its closing separator; plain
    // "/Volumes" stays a folder on the boot volume.
    if (source.size() >= 9 && is_separator(source[0]) && !source.compare(1, 7, "Volumes") &&
        is_separator(source[8])) {
        const std::string volume = source.substr(9);
        const size_t end =
            std::find_if(volume.begin(), volume.end(), is_separator) - volume.begin();
        source = volume.substr(0, end) + style.volume +
                 skip_separators(std::string_view(volume).substr(end), -1);
    }
    const parsed name = parse(source, style);
    const auto volume_form = [&](const char* prefix) { return std::string(prefix) + style.volume; };
    switch (type) {
    case PATH_TYPE_ABSOLUTE:
        result = to_absolute(name, style);
        // An empty result is right only for an empty source, which parse calls a volume. For the
        // other kinds it means that a folder is missing.
        return !result.empty() || name.what == kind::volume;
    case PATH_TYPE_RELATIVE:
        return to_folder_form(name, style, kind::relative, style.relative, result);
    case PATH_TYPE_BOOT:
    case PATH_TYPE_PATH:
        return to_root_form(name, style, result);
    case PATH_TYPE_VX9:
        return to_folder_form(name, style, kind::support, volume_form("Vx9"), result);
    case PATH_TYPE_DESKTOP:
        return to_folder_form(name, style, kind::desktop, volume_form("Desktop"), result);
    case PATH_TYPE_TILDE:
        return to_folder_form(name, style, kind::home, style.home, result);
    case PATH_TYPE_TEMPFOLDER:
        return to_folder_form(name, style, kind::temporary, volume_form("Tempfolder"), result);
    case PATH_TYPE_USERZUB:
        return to_folder_form(name, style, kind::product, volume_form("Userzub"), result);
    case PATH_TYPE_PLUGIN:
        return to_plugin_form(name, style, result);
    default:
        // With no special type only the separators and the prefix are restyled; a name under a
        // known folder stays relative to it.
        result = name.text();
        return true;
    }
}

long path_nameconform(const char* source, char* destination, long style, long type) {
    if (!source || !destination)
        return KERR_GENERIC;
    if (type == PATH_TYPE_DATABASE) {
        // The copy lets source and destination be the same buffer, since the destination is
        // cleared before the call. An empty answer counts as failure even with a zero code.
        const std::string copy = source;
        *destination = 0;
        const long code = g_upcalls.zubdb_pathname_conform(copy.c_str(), destination);
        return code || !*destination ? KERR_GENERIC : KERR_NONE;
    }
    // Such a name already has the wanted form and is copied as it stands. It skips path_normalize
    // too, so "." and ".." parts remain in it.
    if (type == PATH_TYPE_PATH && style == PATH_STYLE_SLASH && *source == '/')
        return fit_pathname(destination, source) ? KERR_NONE : KERR_GENERIC;
    const pathstyle& wanted = style_of(style);
    std::string result;
    const bool done = conform(source, wanted, type, result) && fit_pathname(destination, result);
    if (!done)
        *destination = 0;
    // Also runs after a failure, where it finds an empty text and leaves it alone.
    path_normalize(destination, wanted.separator);
    return done ? KERR_NONE : KERR_GENERIC;
}

// Resolves "." and ".." in the text alone, without looking at the disk. The first part is always
// kept, so "Root:/a/../b" becomes "Root:/b" but "/a/../b" stops at "/a/". Callers that need ".."
// resolved correctly therefore pass a name that begins with its volume.
void path_normalize(char* pathname, char separator) {
    const std::string text = pathname;
    std::vector<std::string> parts;
    bool dotted = false;
    for (size_t from = 0; from <= text.size();) {
        const size_t end = std::min(text.find(separator, from), text.size());
        std::string part = text.substr(from, end - from);
        // A dot part at the very start doesn't count, as "./" is the relative prefix and has to
        // survive.
        dotted = dotted || (from && (part == "." || part == ".."));
        if (!part.empty())
            parts.push_back(std::move(part));
        from = end + 1;
    }
    // Without dot parts the text is left exactly as it was, doubled separators included. With
    // them, empty parts are dropped as well.
    if (!dotted)
        return;
    std::vector<std::string> kept;
    for (const std::string& part : parts) {
        if (kept.empty()) {
            kept.push_back(part);
        } else if (part == "..") {
            // Stops the whole walk, so parts after a ".." that leads too far are lost:
            // "Root:/../b" becomes "Root:/".
            if (kept.size() == 1)
                break; // above the top
            kept.pop_back();
        } else if (part != ".") {
            kept.push_back(part);
        }
    }
    std::string result = text[0] == separator ? std::string(1, separator) : "";
    for (size_t i = 0; i < kept.size(); ++i)
        result += (i ? std::string(1, separator) : "") + kept[i];
    // A single part is the volume or the prefix and needs its separator back: "Root:" becomes
    // "Root:/".
    if (kept.size() == 1)
        result += separator;
    copy_pathname(pathname, result);
}

// ---- Names and folders

static bool to_disk(const char* pathname, std::string& path) {
    char absolute[PATH_NAME_SIZE], conformed[PATH_NAME_SIZE];
    if (!pathname || !*pathname)
        return false;
    // ".." never leads above the first part of a name: that has to be the volume, not a folder.
    if (strstr(pathname, "..")) {
        if (path_nameconform(pathname, absolute, PATH_STYLE_SLASH, PATH_TYPE_ABSOLUTE))
            return false;
        pathname = absolute;
    }
    if (path_nameconform(pathname, conformed, PATH_STYLE_SLASH, PATH_TYPE_BOOT))
        return false;
    path = disk_name(conformed);
    // Final slashes go, so that the last part can be taken as a name; the size test keeps "/"
    // itself.
    while (path.size() > 1 && path.back() == '/')
        path.pop_back();
    return true;
}

bool pathname_todisk(const char* pathname, std::string& path) {
    if (!to_disk(pathname, path))
        return false;
    // The search starts at the first slash, so the colon after a volume's name, as in "Root:/a",
    // doesn't count as part of a file name.
    const char* const slash = strchr(pathname, '/');
    if (!slash || !strpbrk(slash, ":\\"))
        return true;
    // In "/takes/12:30.wav" the colon is part of a name, unless there is something behind it.
    const auto is_there = [](std::string place) { return disk_findpath(place); };
    std::string plain;
    // The first reading of "/takes/12:30.wav" is "30.wav" in a folder "/takes/12". The second
    // reading wins only if the first finds nothing and either the second exists or only its folder
    // does, which lets a new file with a colon be made in "/takes".
    if (!is_there(path) &&
        to_disk((std::string(pathname, slash) + system_name(slash)).c_str(), plain) &&
        (is_there(plain) || (!is_there(disk_foldername(path)) && is_there(disk_foldername(plain)))))
        path = plain;
    return true;
}

long path_topotentialname(t_pathid id, const char* name, char* pathname, long mustexist) {
    pathobject record;
    std::string leaf;
    *pathname = 0;
    return locate_item(name, id, &record, leaf)
               ? pathobject_topotentialname(&record, leaf.c_str(), pathname, mustexist)
               : (long)KERR_GENERIC;
}

long path_topathname(t_pathid id, const char* name, char* pathname) {
    return path_topotentialname(id, name, pathname, 1);
}

std::string pathname_followed(const std::string& pathname) {
    std::string path;
    // Only names that begin with "/" or "~" are followed. The test for empty has to come first,
    // because strchr would also find the closing zero.
    if (pathname.empty() || !strchr("/~", pathname[0]) || !pathname_todisk(pathname.c_str(), path))
        return pathname;
    const std::string now = place_followpath(path);
    // A path that leads nowhere else returns the caller's own text, so its form isn't changed. A
    // moved one comes back as an absolute name with its volume.
    return now == path ? pathname : absolute_name(now);
}

symbol* path_followed(symbol* pathname) {
    char now[PATH_NAME_SIZE];
    const std::string found = pathname_followed(pathname->name);
    // `now` is filled only when the name has changed, and is used only when the conversion worked.
    // In the other cases the caller gets the same symbol back.
    return found == pathname->name ||
                   path_nameconform(found.c_str(), now, PATH_STYLE_SLASH, PATH_TYPE_BOOT)
               ? pathname
               : gensym(now);
}

long path_frompathname(const char* pathname, t_pathid* id, char* name) {
    pathobject record;
    *id = 0;
    if (pathobject_parse(pathname, &record, name, 0))
        return KERR_GENERIC;
    *id = pathobject_genpath(&record);
    return *id ? KERR_NONE : KERR_GENERIC;
}

// Gives 0 unless the whole name is a folder: a name left over after parsing means that a file was
// named. `name` starts empty so that it can be tested.
t_pathid folder_ofpathname(const char* pathname) {
    t_pathid id = 0;
    char name[FILE_NAME_SIZE] = "";
    return path_frompathname(pathname, &id, name) || *name ? (t_pathid)0 : id;
}

t_pathid path_makefromsymbol(symbol* pathname) {
    return pathname ? folder_ofpathname(pathname->name) : (t_pathid)0;
}

long path_frompotentialpathname(const char* pathname, t_pathid* id, char* name) {
    pathobject record;
    std::string path;
    *id = 0;
    *name = 0;
    if (!pathname_todisk(pathname, path))
        return KERR_GENERIC;
    // Only a file of exactly this name is meant: a new one may differ in case from an old one.
    std::string exact = path;
    // The lookup can find a file whose name differs in case, so the last names are compared as
    // well. If "Take.wav" exists and "take.wav" is asked for, this is skipped and the name below
    // is the one given by the caller.
    if (disk_findpath(exact) && disk_lastname(exact) == disk_lastname(path) &&
        !path_frompathname(pathname, id, name))
        return KERR_NONE;
    // For a new file only the folder has to exist.
    std::string folder = disk_foldername(path);
    if (!disk_findpath(folder) || !pathobject_fromdiskpath(&record, folder))
        return KERR_GENERIC;
    copy_filename(name, system_name(disk_lastname(path)));
    *id = pathobject_genpath(&record);
    return *id ? KERR_NONE : KERR_GENERIC;
}

long path_topotentialunicodename(t_pathid id, const char* name, uint16_t** text, long* length) {
    char pathname[PATH_NAME_SIZE], root[PATH_NAME_SIZE];
    *text = nullptr;
    *length = 0;
    // path_topathname asks for an existing item, so a name that is merely possible fails here.
    if (path_topathname(id, name, pathname) ||
        path_nameconform(pathname, root, PATH_STYLE_SLASH, PATH_TYPE_PATH))
        return KERR_GENERIC;
    *text = charset_utf8tounicode(root, length);
    return *text ? KERR_NONE : KERR_GENERIC;
}

// The text has to end with a zero unit, as its length is counted here. If the conversion fails,
// `id` and `name` are not written.
long path_fromunicodepathname(const uint16_t* text, t_pathid* id, char* name, long mustexist) {
    long length = 0;
    while (text[length])
        ++length;
    char* pathname = charset_unicodetoutf8(text, length, &length);
    if (!pathname)
        return KERR_GENERIC;
    const long code = mustexist ? path_frompathname(pathname, id, name)
                                : path_frompotentialpathname(pathname, id, name);
    // The converted text belongs to this function and is freed whether or not the name was found.
    sysmem_freeptr(pathname);
    return code;
}

long path_toabsolutesystempath(t_pathid id, const char* name, char* systempath) {
    pathobject record;
    std::string leaf;
    *systempath = 0;
    if (!locate_item(name, id, &record, leaf))
        return KERR_GENERIC;
    const std::string path = pathobject_itempath(&record, leaf.c_str());
    return !path.empty() && fit_pathname(systempath, path) ? KERR_NONE : KERR_GENERIC;
}

long path_fromabsolutesystempath(const char* systempath, char* pathname) {
    *pathname = 0;
    if (*systempath != '/')
        return KERR_GENERIC;
    // The disk isn't consulted: "/takes/a" becomes "Root:/takes/a" whether or not it exists.
    return fit_pathname(pathname, absolute_name(systempath)) ? KERR_NONE : KERR_GENERIC;
}

long FSRefMakePathFormC(const fsref* ref, char* systempath, long size) {
    std::string path = fsref_diskpath(*ref);
    // The closing zero needs room too, so a size of 10 takes at most 9 characters. A longer path
    // is refused rather than cut, and with size 0 nothing is written.
    if (path.empty() || (long)path.size() >= size) {
        if (size > 0)
            *systempath = 0;
        return KERR_GENERIC;
    }
    memcpy(systempath, path.c_str(), path.size() + 1);
    return KERR_NONE;
}

long pathname_fromfsref(t_pathid* id, char* name, const fsref* ref) {
    const std::string path = fsref_diskpath(*ref);
    *id = 0;
    *name = 0;
    return path.empty() ? (long)KERR_GENERIC
                        : path_frompathname(absolute_name(path).c_str(), id, name);
}

// ---- Texts

long path_getstyle(const char* name) {
    // Only a slash or a colon decides; a name with neither gives -1. "Root:/a" is native,
    // "Root:\a" backslash and "Root:a" colon. Reading found[1] is fine at the end of the text,
    // where it is the closing zero.
    const char* found = strpbrk(name, "/:");
    if (!found)
        return -1;
    if (*found == '/' || found[1] == '/')
        return PATH_STYLE_NATIVE;
    return found[1] == '\\' ? PATH_STYLE_BACKSLASH : PATH_STYLE_COLON;
}

char path_getseparator(const char* name) {
    const char* found = strpbrk(name, "/:\\");
    // In "Root:/a" the colon belongs to the volume, so the slash after it is the answer.
    return !found ? 0 : *found == ':' && found[1] == '/' ? '/' : *found;
}

void path_finalseparator(char* name, long style) {
    const size_t length = strlen(name);
    // The buffer has to hold PATH_NAME_SIZE characters. A name that leaves no room for the
    // separator and the closing zero stays unchanged; an empty name becomes just the separator.
    if ((!length || !is_separator(name[length - 1])) && length + 1 < PATH_NAME_SIZE) {
        name[length] = style_of(style).separator;
        name[length + 1] = 0;
    }
}

long path_namehasseparators(const char* name, short* flag) {
    const bool relative = !strncmp(name, "./", 2) || !strncmp(name, ".\\", 2);
    // The flag, which may be null, is stricter than the result: "takes/a.wav" has a separator but
    // leaves the flag 0, while "./a", "/a" and "Root:/a" set both.
    if (flag)
        *flag = relative || *name == '/' || strpbrk(name, ":\\");
    return relative || strpbrk(name, "/:\\");
}

// `kind` gets the length of the relative prefix, 2 for "./" and 1 for ":", or 0 when there is
// none.
long path_nameisrelative(const char* name, short* kind) {
    *kind = !strncmp(name, "./", 2) || !strncmp(name, ".\\", 2) ? 2 : *name == ':' ? 1 : 0;
    return *kind != 0;
}

// The last separator before `end`; npos when there is none.
static size_t last_separator(const std::string& text, size_t end) {
    // Zero is handled apart because end - 1 would wrap round and search the whole text.
    return end ? text.find_last_of("/:\\", end - 1) : std::string::npos;
}

static std::string without_final_separator(const std::string& text) {
    return !text.empty() && is_separator(text.back()) ? text.substr(0, text.size() - 1) : text;
}

void path_namefrompathname(const char* pathname, char* name) {
    const std::string text = pathname;
    const size_t found = last_separator(text, text.size());
    // If the only separator is the first character the text is copied whole, so "/a" stays "/a". A
    // name that ends in a separator otherwise gives an empty result.
    copy_filename(name, found == std::string::npos || !found ? text : text.substr(found + 1));
}

void path_splitnames(const char* pathname, char* folder, char* name) {
    const std::string text = pathname;
    // The search leaves out the last character, so a final separator doesn't split: "/takes/sets/"
    // gives "/takes" and "sets". Without a split the whole text goes to `folder` and `name` is
    // empty.
    const size_t found = last_separator(text, text.empty() ? 0 : text.size() - 1);
    const bool split = found != std::string::npos;
    copy_pathname(folder, split ? text.substr(0, found) : without_final_separator(text));
    copy_filename(name, split ? without_final_separator(text.substr(found + 1)) : "");
}

void path_lastname(const char* pathname, char* name) {
    const std::string text = without_final_separator(pathname);
    // Without a separator npos + 1 wraps to 0, which takes the whole text.
    copy_filename(name, text.substr(last_separator(text, text.size()) + 1));
}

void path_concat(char* pathname, const char* folder, const char* name, char separator) {
    std::string text = folder;
    if (text.empty() || !is_separator(text.back()))
        text += separator;
    // The text is complete before it is copied, so `folder` or `name` may be the same buffer as
    // `pathname`.
    copy_pathname(pathname, text + name);
}

long path_tourl(const char* pathname, char* url) {
    const std::string text = pathname;
    // What follows the file's name is set aside for the lookup and put back unchanged at the end.
    // A "#" is looked for first and a "?" only without one; with neither, the tail is empty.
    const size_t tail = std::min(
        {text.find('#') != std::string::npos ? text.find('#') : text.find('?'), text.size()});
    char name[PATH_NAME_SIZE], systempath[PATH_NAME_SIZE];
    copy_pathname(name, text.substr(0, tail));
    t_pathid id = 0;
    uint32_t type = 0;
    *url = 0;
    if (locatefile_extended(name, &id, &type, nullptr, 0) ||
        path_toabsolutesystempath(id, name, systempath))
        return KERR_GENERIC;
    std::string result = "file://";
    for (const char* c = systempath; *c; ++c)
        result += *c == ' ' ? "%20" : std::string(1, *c);
    return fit_pathname(url, result + text.substr(tail)) ? KERR_NONE : KERR_GENERIC;
}

void path_sanitizeplugname(const char* name, char* sanitized) {
    std::string result;
    // The character's number is written in decimal, so "A:B" becomes "A&#58;B" and can serve as
    // one file name.
    for (; *name; ++name)
        result += is_separator(*name) ? "&#" + std::to_string(*name) + ";" : std::string(1, *name);
    copy_pathname(sanitized, result);
}

void path_desanitizeplugname(const char* name, char* plain) {
    std::string result;
    while (*name) {
        int code = 0, length = 0;
        // %n stores a length only after the ";" has matched, so an unfinished "&#47" leaves it 0
        // and is copied as plain text. The range keeps out 0, which would end the text, and codes
        // beyond ASCII.
        if (sscanf(name, "&#%3d;%n", &code, &length) == 1 && length && code > 0 && code < 128) {
            result += (char)code;
            name += length;
        } else {
            result += *name++;
        }
    }
    copy_pathname(plain, result);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

/*
 * Packs a file or folder into a zip archive, unpacks and lists archives, reads single entries, and
 * offers this as messages of a class without state of its own. Packing, and unpacking a project,
 * work in a temporary folder beside the goal and move the finished item into place, so an earlier
 * error leaves the goal as it was. Unpacking checks all names before it writes, then writes the
 * files and makes symbolic links last. Each function opens the archive anew and owns its handle
 * until it returns.
 */
#include "packages/archive.h"

#include "files/paths/diskname.h"
#include "files/paths/disktree.h"
#include "files/paths/pathname.h"
#include "files/paths/pathobject.h"
#include "kernel/object/symbol_literal.h"
#include "packages/files.h"
#include "system/diskfile.h"
#include "zub/atom.h"
#include "zub/atomarray.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/sysmem.h"
#include "zub/zubstring.h"

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstring>
#include <ctime>
#include <fcntl.h>
#include <filesystem>
#include <memory>
#include <set>
#include <string>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>
#include <vector>
#include <zip.h>

namespace fs = std::filesystem;

namespace {

// Gives an archive up without writing it. Writing happens in Packer::finish, which calls zip_close
// itself.
struct discard {
    void operator()(zip_t* archive) const { zip_discard(archive); }
    void operator()(zip_file_t* entry) const { zip_fclose(entry); }
};
using Archive = std::unique_ptr<zip_t, discard>;
using EntryReader = std::unique_ptr<zip_file_t, discard>;

// A folder that is deleted at the end, or when the next item is made beside it after a kill.
class FolderBeside {
public:
    // When mkdir fails, `descriptor` stays -1: made() is false, and the destructor leaves alone a
    // folder that it didn't make.
    explicit FolderBeside(const std::string& neighbour) : path(disk_besidename(neighbour)) {
        if (mkdir(path.c_str(), 0777))
            return;
        descriptor = open(path.c_str(), O_RDONLY | O_CLOEXEC);
        flock(descriptor, LOCK_EX | LOCK_NB); // says that it isn't abandoned
    }
    ~FolderBeside() {
        if (descriptor < 0)
            return;
        // Deletes while the lock is held. Closing first would give the lock up, and the folder
        // would look abandoned while it is still being deleted.
        disk_delete(path);
        close(descriptor);
    }
    FolderBeside(const FolderBeside&) = delete;
    bool made() const { return descriptor >= 0; }

    const std::string path;

private:
    int descriptor = -1;
};

// --- Reading

struct Entry {
    std::string name; // with "/"; that of a folder ends so
    zip_uint64_t index;
    mode_t mode; // 0: unknown

    bool isfolder() const { return name.ends_with('/'); }
    bool islink() const { return S_ISLNK(mode); }
};

Archive open_archive(const char* pathname) {
    std::string path;
    return Archive(pathname_todisk(pathname, path) // what its two lists say has to agree
                       ? zip_open(path.c_str(), ZIP_RDONLY | ZIP_CHECKCONS, nullptr)
                       : nullptr);
}

std::vector<Entry> entries_of(zip_t* archive) {
    std::vector<Entry> entries;
    const zip_int64_t count = zip_get_num_entries(archive, 0);
    for (zip_int64_t i = 0; i < count; ++i) {
        const char* const name = zip_get_name(archive, i, 0);
        zip_uint8_t system = ZIP_OPSYS_UNIX;
        zip_uint32_t attributes = 0;
        zip_file_get_external_attributes(archive, i, 0, &system, &attributes);
        entries.push_back({name ? name : "", (zip_uint64_t)i, 0});
        // Unix systems keep the file mode in the upper 16 bits: 0x81A40000 >> 16 is 0100644, a
        // plain file with the rights 644. For other systems the mode stays 0, and "a\b.txt"
        // becomes "a/b.txt" before stays_inside splits the name at "/".
        if (system == ZIP_OPSYS_UNIX || system == ZIP_OPSYS_OS_X)
            entries.back().mode = attributes >> 16;
        else
            std::replace(entries.back().name.begin(), entries.back().name.end(), '\\', '/');
    }
    return entries;
}

// Calls take(bytes, count) until the entry ends; take answers 0 or an error code. The check sum is
// compared at the end.
template <class Take> long read_entry(zip_t* archive, zip_uint64_t index, Take take) {
    const EntryReader reader(zip_fopen_index(archive, index, 0));
    if (!reader)
        return KERR_GENERIC;
    std::vector<char> bytes(1 << 16);
    zip_int64_t count = 0;
    while ((count = zip_fread(reader.get(), bytes.data(), bytes.size())) > 0)
        if (const long code = take(bytes.data(), (size_t)count))
            return code;
    // A wrong check sum shows up after the last bytes, as -1 from zip_fread. By then `take` has
    // had the data, so callers must not rely on it before they see this result.
    return count ? KERR_GENERIC : KERR_NONE;
}

// --- Unpacking

bool stays_inside(const std::string& name) {
    // Compares whole parts of the path: "a/../b" is refused although it would end inside, while
    // "a..b" passes. An entry without a name arrives as an empty one and is refused too.
    const fs::path path = name;
    return !name.empty() && !path.is_absolute() &&
           std::find(path.begin(), path.end(), "..") == path.end();
}

// Makes the file anew instead of writing into one that exists. O_EXCL fails when the name is
// taken, even by a link; the name is then unlinked and tried once more. If a name comes twice in
// the archive, the later content stays.
long write_entry(zip_t* archive, const Entry& entry, const std::string& path) {
    // Drops the set-user-ID, set-group-ID and sticky bits and lets the owner read and write in any
    // case: 0100444 becomes 0644.
    const mode_t mode = entry.mode ? (entry.mode & 0777) | 0600 : 0666;
    constexpr int flags = O_RDWR | O_CREAT | O_EXCL | O_NOFOLLOW;
    int file = disk_open(path, flags, mode);
    if (file == DISK_EXISTS && !unlink(path.c_str()))
        file = disk_open(path, flags, mode);
    if (file < 0)
        return file;
    uint64_t position = 0;
    long code = read_entry(archive, entry.index, [&](const char* bytes, size_t count) {
        size_t done = 0;
        const long failed = disk_write(file, bytes, count, position, &done);
        position += done;
        return failed;
    });
    zip_stat_t status;
    if (!zip_stat_index(archive, entry.index, 0, &status) && status.valid & ZIP_STAT_MTIME) {
        // Has to follow the writing, which would change the date again. A date in the future is
        // cut to now.
        const timespec date{std::min(status.mtime, time(nullptr)), 0}, dates[] = {date, date};
        futimens(file, dates);
    }
    // An error of the writing goes before one of close, and an interrupted close counts as done.
    return close(file) && !code && errno != EINTR ? disk_error(errno) : code;
}

// Links come last, so that nothing is written through them.
long make_links(zip_t* archive, const std::vector<Entry>& links, const std::string& folder) {
    long code = 0;
    std::vector<std::string> made;
    for (const Entry& link : links) {
        std::string target;
        const std::string path = disk_join(folder, link.name);
        if (!code)
            code = read_entry(archive, link.index, [&](const char* bytes, size_t count) {
                target.append(bytes, count);
                return target.size() < PATH_MAX ? KERR_NONE : KERR_GENERIC;
            });
        if (!code && symlink(target.c_str(), path.c_str()))
            code = disk_error(errno);
        if (!code)
            made.push_back(path);
    }
    // A link may lead out by way of others, so they are tried when all are there.
    for (const std::string& path : made) {
        std::error_code failed;
        // A relative target counts from the folder of the link. An absolute one replaces the left
        // side of the "/", so it passes only if it leads into `folder` by itself.
        const fs::path named = disk_foldername(path) / fs::read_symlink(path, failed);
        // weakly_canonical allows the last parts to be absent, so a link to nothing is accepted as
        // long as it points inside.
        const fs::path target = fs::weakly_canonical(named, failed);
        if (failed || !disk_isinside(target, folder))
            code = KERR_GENERIC;
    }
    for (const std::string& path : made)
        if (code)
            unlink(path.c_str());
    return code;
}

// Files written before an error stay there. A caller that wants all or nothing gives a temporary
// folder, as archive_unzubzip does.
long unpack(zip_t* archive, const std::string& destination) {
    std::vector<Entry> entries = entries_of(archive), links;
    // Runs before the first write, so one refused name stops the whole archive with nothing
    // changed on disk.
    for (const Entry& entry : entries)
        if (!stays_inside(entry.name))
            return KERR_GENERIC;
    std::error_code failed;
    fs::create_directories(destination, failed);
    const std::string folder = disk_realpath(destination);
    if (failed || folder.empty())
        return KERR_GENERIC;

    std::set<std::string> checked;
    for (const Entry& entry : entries) {
        const std::string path = disk_join(folder, entry.name);
        // A folder entry asks for itself, without its last "/", and a file for the folder around
        // it. "a/b/" and "a/b/c" both give "a/b", which is made and checked once.
        const std::string parent =
            entry.isfolder() ? path.substr(0, path.size() - 1) : disk_foldername(path);
        if (checked.insert(parent).second) {
            fs::create_directories(parent, failed);
            if (failed)
                return disk_error(failed.value());
            if (!disk_isinside(disk_realpath(parent), folder)) // through a link that was there
                return KERR_GENERIC;
        }
        // The link is only noted here. If the archive also has entries below the same name, a real
        // folder is there first, and make_links then fails instead of redirecting them.
        if (entry.islink())
            links.push_back(entry);
        else if (!entry.isfolder())
            if (const long code = write_entry(archive, entry, path))
                return code;
    }
    return make_links(archive, links, folder);
}

// --- Packing

class Packer {
public:
    explicit Packer(const std::string& target)
        : archive(zip_open(target.c_str(), ZIP_CREATE | ZIP_EXCL, nullptr)) {}

    long add(const std::string& path, const std::string& name) { return add(path, name, path); }

    // The packed files are read in zip_close and not when they are added, so they have to stay in
    // place until then, and errors of reading them appear here.
    long finish(const PackingProgress& going) {
        bool cancelled = false;
        const struct {
            const PackingProgress& going;
            bool& cancelled;
        } asked{going, cancelled};
        if (going) {
            void* const data = (void*)&asked;
            const auto tell = [](zip_t*, double done, void* data) {
                const auto* const to = (const decltype(asked)*)data;
                // After a refusal `going` isn't asked again. The other callback passes the refusal
                // on, and zip_close then fails.
                to->cancelled = to->cancelled || !to->going(done);
            };
            const auto cancel = [](zip_t*, void* data) -> int {
                return ((const decltype(asked)*)data)->cancelled;
            };
            zip_register_progress_callback_with_state(archive.get(), 0.01, tell, nullptr, data);
            zip_register_cancel_callback_with_state(archive.get(), cancel, nullptr, data);
        }
        // A zip_close that succeeds frees the handle, so it is released afterwards, or `discard`
        // would free it a second time. After a failure the handle is still ours and gets
        // discarded.
        if (!archive || zip_close(archive.get()))
            return KERR_GENERIC;
        (void)archive.release();
        return KERR_NONE;
    }

private:
    using Identity = std::pair<dev_t, ino_t>;

    long add_source(const std::string& name, zip_source_t* source, mode_t mode, time_t date) {
        const zip_int64_t index =
            source ? zip_file_add(archive.get(), name.c_str(), source, ZIP_FL_ENC_UTF_8) : -1;
        // zip_file_add takes the source over only when it succeeds; otherwise it has to be freed
        // here.
        if (index < 0) {
            zip_source_free(source);
            return KERR_GENERIC;
        }
        zip_file_set_mtime(archive.get(), index, date, 0);
        // The counterpart of entries_of: the mode goes into the upper 16 bits with the file type,
        // so that a link is recognized as one when unpacked.
        zip_file_set_external_attributes(archive.get(), index, 0, ZIP_OPSYS_UNIX, mode << 16);
        return KERR_NONE;
    }

    // `around` is packed whole. What a link out of it leads to comes along, once for each link.
    long add(const std::string& path, const std::string& name, const std::string& around) {
        struct stat status;
        if (!archive || lstat(path.c_str(), &status))
            return KERR_GENERIC;
        if (!S_ISLNK(status.st_mode))
            return add_plain(path, name, around, status);
        const std::string target = disk_realpath(path);
        if (target.empty() || stat(target.c_str(), &status))
            return KERR_NONE; // nothing is there
        if (disk_isinside(target, around))
            return add_link(target, disk_foldername(path), name);
        // The set is emptied only at an outermost link. Two such links to one folder each bring
        // its content along, while links inside that content can't lead round in a circle: a
        // second arrival at the same device and inode is skipped.
        if (!following)
            followed.clear();
        if (!followed.insert({status.st_dev, status.st_ino}).second)
            return KERR_NONE;
        ++following;
        // The target takes the name of the link and becomes the new `around`, so links that stay
        // within it are packed as links.
        const long code = add_plain(target, name, target, status);
        --following;
        return code;
    }

    long add_plain(const std::string& path, const std::string& name, const std::string& around,
                   const struct stat& status) {
        if (S_ISDIR(status.st_mode))
            return add_folder(path, name, around);
        return S_ISREG(status.st_mode)
                   ? add_source(name, zip_source_file_create(path.c_str(), 0, -1, nullptr),
                                status.st_mode, status.st_mtime)
                   : (long)KERR_NONE;
    }

    long add_link(const std::string& target, const std::string& folder, const std::string& name) {
        // A relative target still holds wherever the archive is unpacked: from /p/patches to
        // /p/data/a.wav it is "../data/a.wav".
        const std::string relative = fs::path(target).lexically_relative(disk_realpath(folder));
        // The 1 hands the buffer to libzip, which releases it with free, hence the strdup. The
        // size leaves out the final zero.
        return add_source(
            name, zip_source_buffer_create(strdup(relative.c_str()), relative.size(), 1, nullptr),
            S_IFLNK | 0777, time(nullptr));
    }

    long add_folder(const std::string& path, const std::string& name, const std::string& around) {
        if (zip_dir_add(archive.get(), name.c_str(), ZIP_FL_ENC_UTF_8) < 0)
            return KERR_GENERIC;
        // Reading all names first closes the folder before the recursion goes deeper, and allows
        // sorting: the order on disk isn't fixed, so the entries would otherwise come in a varying
        // order.
        std::vector<std::string> names;
        std::error_code failed;
        for (fs::directory_iterator i(path, failed), end; !failed && i != end; i.increment(failed))
            names.push_back(i->path().filename());
        if (failed)
            return disk_error(failed.value());
        std::sort(names.begin(), names.end());
        for (const std::string& each : names)
            if (const long code = add(disk_join(path, each), name + "/" + each, around))
                return code;
        return KERR_NONE;
    }

    Archive archive;
    int following = 0;           // links, one inside the other
    std::set<Identity> followed; // since the outermost of them
};

} // namespace

// Works beside the target so that the rename at the end stays on one file system and replaces an
// older archive in one step.
long archive_pack(const char* item, const char* archive, const PackingProgress& going) {
    std::string path, target;
    if (!pathname_todisk(item, path) || !pathname_todisk(archive, target))
        return KERR_GENERIC;
    const std::string real = disk_realpath(path);
    const FolderBeside beside(target);
    if (real.empty() || !beside.made())
        return KERR_GENERIC;
    const std::string made = disk_join(beside.path, "archive.zip");
    // Declared after `beside`, so that on an error the archive is discarded before its folder is
    // deleted.
    Packer packer(made);
    // A link given as the item is followed, but what it leads to is packed under the name that was
    // given.
    if (const long code = packer.add(real, disk_lastname(path)))
        return code;
    if (const long code = packer.finish(going))
        return code;
    const int file = disk_open(made, O_RDWR);
    // The bytes have to be on disk before the name changes, or a power failure could leave the
    // target without its content.
    const bool written = file >= 0 && !fsync(file);
    if (file >= 0)
        close(file);
    return written && !rename(made.c_str(), target.c_str()) ? KERR_NONE : KERR_GENERIC;
}

long archive_zip(const char* item, const char* archive) {
    return archive_pack(item, archive, {});
}

long archive_unzip(const char* archive, const char* folder) {
    const Archive opened = open_archive(archive);
    std::string destination;
    return opened && pathname_todisk(folder, destination) ? unpack(opened.get(), destination)
                                                          : (long)KERR_GENERIC;
}

// The caller frees the array, and the names go with it. Names of folders end with "/".
_atomarray* archive_getfilelist(const char* archive) {
    const Archive opened = open_archive(archive);
    _atomarray* const names = opened ? atomarray_new(0, nullptr) : nullptr;
    if (!names)
        return nullptr;
    atomarray_flags(names, ATOMARRAY_FLAG_FREECHILDREN);
    for (const Entry& entry : entries_of(opened.get())) {
        atom name;
        atom_setobj(&name, string_new(entry.name.c_str()));
        atomarray_appendatom(names, &name);
    }
    return names;
}

// Gives a copy with a zero behind it that `size` doesn't count: "hello" takes 6 bytes and has the
// size 5. The caller frees it. `entry` has to be the full name in the archive; of equal names the
// first is taken.
long archive_getfiledata(const char* archive, const char* entry, char** bytes, long* size) {
    *bytes = nullptr;
    *size = 0;
    const Archive opened = open_archive(archive);
    const std::vector<Entry> entries = opened ? entries_of(opened.get()) : std::vector<Entry>{};
    const auto found = std::find_if(entries.begin(), entries.end(),
                                    [&](const Entry& each) { return each.name == entry; });
    if (found == entries.end())
        return KERR_GENERIC;
    const sysmem_handle data = sysmem_newhandle(0);
    long code = data ? read_entry(opened.get(), found->index,
                                  [&](const char* read, size_t count) {
                                      return sysmem_ptrandhand(read, data, count);
                                  })
                     : (long)KERR_OUT_OF_MEMORY;
    const uint64_t length = data ? sysmem_handlesize(data) : 0;
    // Skipped after an error of reading, so `bytes` stays null when the check sum was wrong.
    if (!code && !(*bytes = (char*)sysmem_newptr(length + 1)))
        code = KERR_OUT_OF_MEMORY;
    if (!code) {
        if (length)
            memcpy(*bytes, *data, length);
        (*bytes)[length] = 0;
        *size = (long)length;
    }
    if (data)
        sysmem_freehandle(data);
    return code;
}

// The project file of an archive: at the top, or in the one folder there.
static std::string find_project(const std::string& folder) {
    std::error_code failed;
    for (fs::directory_iterator i(folder, failed), end; !failed && i != end; i.increment(failed))
        if (i->path().extension() == ".zubproj" && i->is_regular_file(failed))
            return i->path();
    return {};
}

// Unpacks to a temporary folder, looks for the project file and moves the folder that holds it to
// an unused name in `folder`. What the archive has outside that folder is deleted with `beside`.
long archive_unzubzip(const char* archive, const char* folder, char* pathname, t_pathid* path) {
    *pathname = 0;
    *path = 0;
    std::string destination;
    const Archive opened = open_archive(archive);
    if (!opened || !pathname_todisk(folder, destination))
        return KERR_GENERIC;
    const FolderBeside beside(disk_join(destination, "project"));
    if (!beside.made())
        return KERR_GENERIC;
    const std::string unpacked = disk_join(beside.path, "project");
    if (const long code = unpack(opened.get(), unpacked))
        return code;
    std::string project = find_project(unpacked);
    std::error_code failed;
    // Runs only when the top has no project file. Links are passed over, so the folder that is
    // moved is one that was unpacked here.
    for (fs::directory_iterator i(unpacked, failed), end; project.empty() && !failed && i != end;
         i.increment(failed))
        if (i->is_directory(failed) && !i->is_symlink(failed))
            project = find_project(i->path());
    if (project.empty())
        return KERR_GENERIC;
    const t_pathid parent = pathid_fromdiskpath(disk_realpath(destination));
    const std::string file = disk_lastname(project);
    // Takes the name of the project file without its extension, "Song" for "Song.zubproj", as the
    // wish for a free name.
    const std::string name =
        free_filename(parent, system_name(file.substr(0, file.size() - strlen(".zubproj"))));
    const std::string target = disk_join(destination, disk_name(name));
    if (const long code = disk_moveitem(disk_foldername(project), target))
        return code;
    *path = pathid_fromdiskpath(disk_realpath(target));
    return *path ? path_topathname(*path, system_name(file).c_str(), pathname) : (long)KERR_GENERIC;
}

// --- The class

namespace {

struct zubzlib {
    object header;
};
zubclass* s_class;

long zubzlib_unzip(zubzlib*, const char* archive, const char* folder) {
    return archive_unzip(archive, folder);
}

_atomarray* zubzlib_getfilelist(zubzlib*, const char* archive) {
    return archive_getfilelist(archive);
}

long zubzlib_getfiledata(zubzlib*, const char* archive, const char* entry, char** bytes,
                         long* size) {
    return archive_getfiledata(archive, entry, bytes, size);
}

long zubzlib_zip(zubzlib*, const char* item, const char* archive) {
    return archive_zip(item, archive);
}

// The extension is appended as it is and has to bring its dot: "songs" and ".zip" give
// "songs.zip".
long zubzlib_zipext(zubzlib*, const char* item, const char* archive, const char* extension) {
    return archive_zip(item, (std::string(archive) + extension).c_str());
}

long zubzlib_unzubzip(zubzlib*, const char* archive, const char* folder, char* pathname,
                      t_pathid* path) {
    return archive_unzubzip(archive, folder, pathname, path);
}

zubzlib* zubzlib_new() {
    return (zubzlib*)object_alloc(s_class);
}

} // namespace

void zubzlib_initclass() {
    if (s_class)
        return;
    s_class = class_new("zubzlib", (method)zubzlib_new, nullptr, sizeof(zubzlib), nullptr, 0);
    // Two messages may share a function: "zip" and "zubzip" do the same.
    const struct {
        const char* name;
        method function;
    } messages[] = {
        {"unzip", (method)zubzlib_unzip},
        {"getfilelist", (method)zubzlib_getfilelist},
        {"getfiledata", (method)zubzlib_getfiledata},
        {"zip", (method)zubzlib_zip},
        {"zubzip", (method)zubzlib_zip},
        {"zipext", (method)zubzlib_zipext},
        {"unzubzip", (method)zubzlib_unzubzip},
    };
    for (const auto& each : messages)
        class_addmethod(s_class, each.function, each.name, ATYPE_CANT, 0);
    class_register("nobox"_sym, s_class);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

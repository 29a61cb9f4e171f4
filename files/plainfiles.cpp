// Files by full path name, until the path layer is there: other folders than the default one aren't
// known, text is UTF-8, and types aren't kept. Whoever builds one of these calls deletes it here.
#include "kernel/filecalls.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <fcntl.h>
#include <memory>
#include <string>
#include <sys/stat.h>
#include <unistd.h>

// At link time an ordinary definition of the same name wins over a weak one, without a clash.
#define WEAK __attribute__((weak))

struct sysfile {
    int descriptor;
};

// Only path 0 is served. On failure *file is null and no descriptor stays open; on success
// sysfile_close must end it.
static long open_file(const char* name, short path, sysfile** file, int flags) {
    *file = nullptr;
    const int descriptor = path ? -1 : open(name, flags | O_CLOEXEC, 0666);
    if (descriptor < 0)
        return -1;
    *file = new (std::nothrow) sysfile{descriptor};
    if (*file)
        return 0;
    close(descriptor);
    return -1;
}

static bool write_all(int descriptor, const char* bytes, size_t count) {
    // write() may take fewer bytes than asked: if 4 of 10 are taken, the next round offers the
    // other 6.
    while (count) {
        const ssize_t written = write(descriptor, bytes, count);
        if (written <= 0)
            return false;
        bytes += written;
        count -= written;
    }
    return true;
}

// Makes the handle exactly as large as the file, with no zero added at the end. An empty file
// succeeds without a read; one that got shorter meanwhile fails, as read() then gives 0.
static bool read_all(int descriptor, sysmem_handle text) {
    struct stat status;
    if (fstat(descriptor, &status) || sysmem_resizehandle(text, status.st_size))
        return false;
    for (off_t at = 0; at < status.st_size;) {
        const ssize_t count = read(descriptor, *text + at, status.st_size - at);
        if (count <= 0)
            return false;
        at += count;
    }
    return true;
}

extern "C" {
WEAK long path_opensysfile(const char* name, short path, sysfile** file, long permission) {
    return open_file(name, path, file, permission == 1 ? O_RDONLY : O_RDWR);
}

WEAK long path_createsysfile(const char* name, short path, uint32_t, sysfile** file) {
    return open_file(name, path, file, O_RDWR | O_CREAT | O_TRUNC);
}

// The old file stays until the new one is complete; its mode stays, and a link still leads to it.
WEAK long path_overwritefile(const char* source, short path, const char* name, uint32_t) {
    if (path)
        return -1;
    // Resolves links, as rename() would otherwise replace the link and not the file behind it. For
    // a new file realpath gives null, and the name is used as it is.
    std::unique_ptr<char, decltype(&free)> linked(realpath(name, nullptr), free);
    const std::string target = linked ? linked.get() : name;
    // In the same folder, because rename() can't cross file systems; the process id keeps two
    // programs from sharing the file.
    const std::string beside = target + ".new-" + std::to_string(getpid());
    struct stat status;
    const bool replaces = !stat(target.c_str(), &status);

    sysmem_handle text = sysmem_newhandle(0);
    const int from = open(source, O_RDONLY | O_CLOEXEC);
    const int to = open(beside.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0666);
    // The order matters: fsync comes last, so the content is on disk before the rename makes it
    // visible.
    bool done = text && from >= 0 && to >= 0 && read_all(from, text) &&
                write_all(to, *text, sysmem_handlesize(text)) &&
                (!replaces || !fchmod(to, status.st_mode & 07777)) && !fsync(to);
    if (from >= 0)
        close(from);
    if (to >= 0)
        done = !close(to) && done;
    if (text)
        sysmem_freehandle(text);
    if (done && !rename(beside.c_str(), target.c_str()))
        return 0;
    // Reached on each failure after the opening; the target hasn't been touched.
    unlink(beside.c_str());
    return -1;
}

WEAK long path_deletefile(const char* name, short path) {
    return path || unlink(name) ? -1 : 0;
}

// On success the new handle belongs to the caller; on failure it is freed and *text is null.
WEAK long sysfile_readtohandle(sysfile* file, sysmem_handle* text) {
    *text = sysmem_newhandle(0);
    if (*text && read_all(file->descriptor, *text))
        return 0;
    if (*text)
        sysmem_freehandle(*text);
    *text = nullptr;
    return -1;
}

WEAK long sysfile_readtextfile(sysfile* file, sysmem_handle text, uint64_t, long) {
    return read_all(file->descriptor, text) ? 0 : -1;
}

WEAK long sysfile_writetextfile(sysfile* file, sysmem_handle text, long linebreaks) {
    std::string bytes(*text, sysmem_handlesize(text));
    // Drops one zero at the end, which belongs to the text in memory and not to the file. `bytes`
    // is a copy, so the handle keeps its zero.
    if (!bytes.empty() && !bytes.back())
        bytes.pop_back();
    if (linebreaks) {
        size_t length = 0;
        for (size_t i = 0; i < bytes.size(); ++i)
            if (bytes[i] != '\n' || !i || bytes[i - 1] != '\r')
                bytes[length++] = bytes[i] == '\r' ? '\n' : bytes[i];
        bytes.resize(length);
    }
    return write_all(file->descriptor, bytes.data(), bytes.size()) ? 0 : -1;
}

// The object is gone even when close() fails, so the pointer can't be used again.
WEAK long sysfile_close(sysfile* file) {
    const int failed = close(file->descriptor);
    delete file;
    return failed ? -1 : 0;
}
}

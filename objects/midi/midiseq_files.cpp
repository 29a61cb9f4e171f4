// How sequences are read from files and written to them: Standard MIDI Files, and texts with a line
// for each event, its time and its bytes.
#include "files/types/filetype.h"
#include "objects/midi/midiseq.h"
#include "zub/attr.h"
#include "zub/eventcontext.h"
#include "zub/filedialog.h"
#include "zub/objectfiles.h"
#include "zub/path.h"
#include "zub/qelem.h"
#include "zub/toolfile.h"

#include <cstring>
#include <string>
#include <utility>

using Lock = std::lock_guard<std::recursive_mutex>;

// The order counts: types[0] and types[1] are compared by index below, and do_dump passes a count
// of 1 to offer MIDI files alone.
static constexpr uint32_t types[] = {filetype("Midi"), filetype("TEXT")};

// The old events may be playing on another thread until this moment. What would have ended their
// notes goes with them. Receivers of that may free the object.
static void replace_store(midiseq* x, jmidifile* store) {
    // Taken out under the lock but freed after it, when x->store no longer points there.
    // midiseq_letgo comes last and without the lock, since x may be gone once it returns.
    jmidifile* old;
    {
        const Lock hold(*x->lock);
        midiseq_dropevents(x);
        old = std::exchange(x->store, store);
    }
    object_free(old);
    midiseq_letgo(x);
}

// --- Files that others may change, too

static symbol* whole_name(const char* name, t_pathid path) {
    char whole[PATH_NAME_SIZE];
    return path_topathname(path, name, whole) ? nullptr : gensym(whole);
}

static bool find_file(midiseq* x, const symbol* name, char* file, t_pathid* path) {
    uint32_t type = 0;
    snprintf(file, PATH_NAME_SIZE, "%s", name->name);
    return !locatefile_forobject(x, file, path, &type, types, 2);
}

// The file of its argument, which it hasn't read or written yet.
static bool is_missed(midiseq* x, const symbol* whole) {
    // x->missed is tested first: it is set where the name equals x->filename, which may otherwise
    // be null. The search runs anew, because the file may have turned up since.
    char own[PATH_NAME_SIZE];
    t_pathid folder = 0;
    return x->missed && find_file(x, x->filename, own, &folder) && whole == whole_name(own, folder);
}

// Notes which file the object last dealt with and how it looked then, for is_changed to compare.
// x->missed falls once that file is the one of the argument, and stays when it is another.
static void know_file(midiseq* x, const char* name, t_pathid path) {
    x->known = whole_name(name, path);
    x->stamp = filestamp(name, path);
    x->missed = x->missed && !is_missed(x, x->known);
}

// Or made by others, though the object has that name.
static bool is_changed(midiseq* x, const char* name, t_pathid path) {
    // Without a stamp or a whole name the answer is false. For the known file the stamps decide;
    // another file counts as changed when it is the argument's and was missing before.
    const FileStamp now = filestamp(name, path);
    const symbol* const whole = now ? whole_name(name, path) : nullptr;
    return whole && (x->known == whole ? now != x->stamp : is_missed(x, whole));
}

// --- Reading

static bool read_midifile(midiseq* x, const char* name, t_pathid path) {
    // Reads into a fresh store, so a file that can't be read leaves the present events as they
    // are.
    jmidifile* const store = jmidifile_new();
    if (!store || jmidifile_read(store, name, path)) {
        object_free(store);
        object_error(x, "%s: can't open", name);
        return false;
    }
    replace_store(x, store);
    return true;
}

// An event is a time, its bytes and a semicolon. From "480 144 60 100;" the outer loop takes 480
// as the time, the inner one adds 144, 60 and 100 with that time, and the semicolon ends the
// event.
static bool read_textfile(midiseq* x, const char* name, t_pathid path) {
    binbuf* const text = binbuf_new();
    if (!text || binbuf_read(text, name, path, 0)) {
        object_error(x, "%s: read failed", name);
        object_free(text);
        return false;
    }
    object_post(x, "reading %s", name);
    jmidifile* const store = jmidifile_new();
    long type = 0, value = 0;
    int32_t number;
    bool whole = true;
    while (store && whole && !binbuf_getint32(text, &type, &value, &number)) {
        _midifile_byte next = {(double)number, 0};
        long type_before = type, value_before = value;
        // Runs until something isn't an integer. That call may have moved type and value on, so
        // the place before it is kept, to be tested again for a semicolon.
        while (!binbuf_getint32(text, &type, &value, &number)) {
            next.byte = (uint8_t)number;
            jmidifile_addbyte(store, &next);
            type_before = type;
            value_before = value;
        }
        type = type_before; // back to what was no integer
        value = value_before;
        whole = !binbuf_getsemi(text, &type, &value);
    }
    object_free(text);
    // A text that breaks off is reported, yet the events before that place are still taken and the
    // result is true.
    if (!whole)
        object_error(x, "bad MIDI file (truncated)");
    if (store)
        replace_store(x, store);
    return true;
}

static bool read_file(midiseq* x, const char* name, t_pathid path, uint32_t type) {
    // Stamped before the contents are read: a change made during the reading then shows as a
    // different stamp later.
    know_file(x, name, path);
    return type == filetype("Midi") ? read_midifile(x, name, path) : read_textfile(x, name, path);
}

bool midiseq_locate(midiseq* x, symbol* name, const char* complaint) {
    char file[PATH_NAME_SIZE];
    t_pathid path = 0;
    fileinfo info = {};
    const bool found = find_file(x, name, file, &path);
    x->missed |= !found && name == x->filename;
    if (!found || path_extendedfileinfo(file, path, &info, types, 2, 1) ||
        (info.type != types[0] && info.type != types[1])) {
        object_error(x, "%s %s", complaint, name->name);
        return false;
    }
    // Set ahead of read_file, which lets notes go at its end and may thereby lose x. It stays set
    // when the reading fails.
    if (char whole[PATH_NAME_SIZE]; name == x->filename && !path_topathname(path, file, whole))
        x->place = gensym(whole);
    return read_file(x, file, path, info.type);
}

static void* do_read(midiseq* x, symbol*, long argc, atom* argv) {
    if (argc > 0 && argv->type == ATYPE_SYM) {
        midiseq_locate(x, argv->value.as_sym, "could not locate");
        return nullptr;
    }
    char name[FILE_NAME_SIZE] = "";
    t_pathid path = 0;
    uint32_t type = 0;
    // The object may be freed while the dialog is open. eventcontext_unwatch stands first in the
    // test so that it runs whatever the dialog answered, and x is not touched when it returns
    // false.
    eventcontext_watch(x);
    const bool chosen = !open_dialog(name, &path, &type, types, 2);
    if (!eventcontext_unwatch() || !chosen)
        return nullptr;
    eventcontext_watch(x); // receivers of the last notes may free it
    const bool read = read_file(x, name, path, type);
    if (!eventcontext_unwatch() || !read)
        return nullptr;
    // Must come after read_file: replace_store calls midiseq_dropevents, which clears x->chosen.
    // midiseq_noteedit needs the lock, too.
    const Lock hold(*x->lock);
    x->chosen = whole_name(name, path);
    midiseq_noteedit(x);
    return nullptr;
}

void midiseq_read(midiseq* x, symbol* selector, long argc, atom* argv) {
    defer(x, (method)do_read, selector, argc, argv);
}

// --- Writing

static std::string midifile_name(const std::string& name) {
    // The test minds case: "song" becomes "song.mid", and "song.MID" becomes "song.MID.mid".
    return name.ends_with(".mid") ? name : name + ".mid";
}

static bool write_midifile(midiseq* x, const std::string& given, t_pathid path, long tracks) {
    const std::string name = midifile_name(given);
    jmidifile* copy; // the disk may take its time
    {
        const Lock hold(*x->lock);
        copy = jmidifile_copy(x->store);
    }
    const bool written = copy && !jmidifile_write(copy, name.c_str(), path, tracks);
    if (!written) {
        object_error(x, "%s: can't create", name.c_str());
    } else {
        objectfiles_waswritten(name.c_str(), path);
        // Stamped after the write, so that the object's own file doesn't pass for one that others
        // changed when it is written again.
        know_file(x, name.c_str(), path);
    }
    object_free(copy);
    return written;
}

static bool write_textfile(midiseq* x, const char* name, t_pathid path) {
    constexpr uint8_t meta_event = 0xff;
    object_post(x, "writing: %s", name);
    binbuf* const text = binbuf_new();
    if (!text)
        return false;
    {
        // The text is built under the lock, so that the events can't change halfway; the disk is
        // written to after its release.
        const Lock hold(*x->lock);
        _midifile_event event;
        for (long i = 0; !jmidifile_getevent(x->store, i, &event); ++i) {
            // Meta events such as tempo and track names are left out of the text, and so are
            // events without bytes.
            if (event.size < 1 || event.data[0] == meta_event)
                continue;
            const atom time = long_value(float_to_long(event.time)), end = {ATYPE_SEMI, {0}};
            binbuf_insq(text, 1, &time, 1, 0);
            for (long n = 0; n < event.size; ++n) {
                const atom byte = long_value(event.data[n]);
                binbuf_insq(text, 1, &byte, 1, 1);
            }
            binbuf_insq(text, 1, &end, 1, 0);
        }
    }
    const bool written = !binbuf_write(text, name, path, 0); // else it has posted what goes wrong
    if (written) {
        objectfiles_waswritten(name, path);
        know_file(x, name, path);
    }
    object_free(text);
    return written;
}

// Looks at what follows the last dot: "song.txt.mid" is no text. Mixed case such as ".Txt" isn't
// listed, so that name gets ".mid" added.
static bool is_textname(const char* name) {
    const char* const dot = strrchr(name, '.');
    for (const char* suffix : {".txt", ".text", ".TXT", ".TEXT"})
        if (dot && !strcmp(dot, suffix))
            return true;
    return false;
}

static void* do_write(midiseq* x, symbol*, long argc, atom* argv) {
    const bool named = argc > 0 && argv->type == ATYPE_SYM;
    // named counts as 0 or 1 here: "write 1" has the flag at argv[0], "write song 1" at argv[1]. A
    // nonzero number becomes 1, and a missing one gives 0.
    const long tracks = argc > named ? long_of(argv[named]) != 0 : 0;
    char name[PATH_NAME_SIZE];
    t_pathid path = 0;
    if (named) {
        const char* const given = argv->value.as_sym->name;
        const bool text = is_textname(given);
        // The suffix is added before the place is looked up, so that is_changed looks at the same
        // file that write_midifile will write.
        newfile_forobject(x, text ? given : midifile_name(given).c_str(), name, &path);
        if (is_changed(x, name, path) && !objectfiles_keepnewer(x, name, path))
            return nullptr;
        if (text)
            write_textfile(x, name, path);
        else
            write_midifile(x, name, path, tracks);
        return nullptr;
    }
    snprintf(name, sizeof name, "%s", x->filename ? x->filename->name : "Untitled.mid");
    uint32_t type = types[0];
    saveas_autoextension(1);
    saveas_setselectedtype(types[0]);
    eventcontext_watch(x);
    const bool chosen = !saveasdialog_extended(name, &path, &type, types, 2);
    if (!eventcontext_unwatch() || !chosen)
        return nullptr;
    // Here the type picked in the dialog decides the format, not the suffix.
    if (!(type == types[1] ? write_textfile(x, name, path) : write_midifile(x, name, path, tracks)))
        objectfiles_tellunsaved(x, name);
    return nullptr;
}

void midiseq_write(midiseq* x, symbol* selector, long argc, atom* argv) {
    defer(x, (method)do_write, selector, argc, argv);
}

// --- A file's raw bytes, in a text editor

static void* do_dump(midiseq* x, symbol*, long, atom*) {
    char name[FILE_NAME_SIZE];
    snprintf(name, sizeof name, "%s", x->filename ? x->filename->name : "");
    t_pathid path = 0;
    uint32_t type = 0;
    eventcontext_watch(x);
    const bool chosen = !open_dialog(name, &path, &type, types, 1);
    if (!eventcontext_unwatch() || !chosen)
        return nullptr;
    // Shows the file as it is on the disk, not the events in x->store.
    toolfile* const file = toolfile_new(name, path, 0);
    if (!file) {
        object_error(x, "%s: can't open", name);
        return nullptr;
    }
    std::string text;
    long count = 0;
    // A negative number ends the loop. Eight bytes make a line: the start of a usual MIDI file
    // reads "77 84 104 100 0 0 0 6".
    for (long byte; (byte = toolfile_getc(file)) >= 0;) {
        text += std::to_string(byte) + " ";
        if (++count % 8 == 0)
            text += "\n";
    }
    object_free(file);
    if (void* const editor = object_new("nobox"_sym, "jed"_sym, nullptr, 0L)) {
        object_attr_setsym(editor, "title"_sym, gensym(name));
        object_method(editor, "inserttext"_sym, text.c_str(), "utf-8"_sym);
        object_attr_setchar(editor, "dirty"_sym, 0); // nobody has written anything yet
    }
    return nullptr;
}

void midiseq_dump(midiseq* x) {
    defer(x, (method)do_dump, nullptr, 0, nullptr);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

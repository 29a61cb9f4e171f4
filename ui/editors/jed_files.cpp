// The text of an editor window: where it comes from and where it is saved.
#include "app/settings/preferences.h"
#include "files/loading/oldbinary.h"
#include "files/paths/replacetext.h"
#include "files/types/filetype.h"
#include "kernel/checks.h"
#include "kernel/codecs/charset.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "platform/alerts.h"
#include "platform/launch.h"
#include "ui/editors/jed_record.h"
#include "ui/windows/jwind.h"
#include "zub/attr.h"
#include "zub/binbuf.h"
#include "zub/class.h"
#include "zub/eventcontext.h"
#include "zub/filedialog.h"
#include "zub/fileformat.h"
#include "zub/loader.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/preferences.h"
#include "zub/quit.h"
#include "zub/sysfile.h"
#include "zub/sysmem.h"
#include "zub/translation.h"
#include "zub/typedmess.h"
#include "zub/window.h"

#include <cstdio>
#include <cstring>
#include <memory>
#include <optional>
#include <string_view>
#include <utility>

constexpr uint32_t text_type = filetype("TEXT");
constexpr uint32_t binary_type = filetype("zubb");

// --- In and out of the editor

// Calls `show` with the text, unless it is invalid. 0 or an error.
template <class Show> static long with_utf8(jed* x, const char* text, symbol* encoding, Show show) {
    // Without an encoding, text that is valid UTF-8 is taken as such and all other text as
    // MacRoman. The bytes "caf\x8e" are no valid UTF-8, so they are converted and show as "café".
    if (!text)
        return KERR_GENERIC;
    if (!encoding)
        encoding = charset_isvalidutf8(text, -1, nullptr) ? ps_utf_8 : ps_macroman;
    char* converted = nullptr;
    long length = 0;
    if (encoding != ps_utf_8) {
        const long code =
            charset_convert(encoding, text, (long)strlen(text), ps_utf_8, &converted, &length);
        // A conversion that yields no text counts as failed even if its code is 0; otherwise the
        // caller would take the editor for filled.
        if (!converted)
            return code ? code : (long)KERR_GENERIC;
        text = converted;
    }
    // Tested for converted text, too, and for text that the caller declared to be UTF-8, because
    // fromUTF8 expects valid input. The string has its own copy, so the converted block can be
    // freed below.
    const bool valid = charset_isvalidutf8(text, -1, nullptr) != 0;
    if (valid)
        show(juce::String::fromUTF8(text));
    else
        object_error(x->owner, "invalid text data, could not display in editor window");
    if (converted)
        sysmem_freeptr(converted);
    return valid ? KERR_NONE : KERR_GENERIC;
}

static long set_text(jed* x, const char* text, symbol* encoding) {
    return with_utf8(x, text, encoding,
                     [x](const juce::String& all) { text_editor(x).setText(all, true); });
}

static long inserttext(jed* x, const char* text, symbol* encoding) {
    return with_utf8(x, text, encoding,
                     [x](const juce::String& more) { code_editor(x).insertTextAtCaret(more); });
}

static void copy_text(jed* x, char** block) {
    const juce::String text = text_editor(x).getDocument().getAllContent();
    // The size includes the zero at the end. The block passes to the caller, who gets null when
    // memory runs out.
    const size_t size = text.getNumBytesAsUTF8() + 1;
    if (block && (*block = (char*)sysmem_newptr(size)))
        memcpy(*block, text.toRawUTF8(), size);
}

char** jed_texthandle(jed* x, long* length) {
    const juce::String text = text_editor(x).getDocument().getAllContent();
    *length = (long)text.getNumBytesAsUTF8();
    const sysmem_handle handle = sysmem_newhandle((uint64_t)*length + 1);
    if (handle)
        memcpy(*handle, text.toRawUTF8(), (size_t)*length + 1);
    return handle;
}

// --- Opening

static void open_window(jed* x) {
    // The external editor needs a file on disk: an untitled text, or one whose file has
    // disappeared, is shown here even when the preference is set.
    if (preferences_getlong("useexternaleditor") && *x->filename->name &&
        path_exists(x->path, x->filename->name))
        jed_openexternaleditor(x);
    else
        object_attr_setchar(x, "visible"_sym, 1);
}

static void finish_opening(jed* x, long failed) {
    // Callers must not use x after this. It is freed on failure, and on success the way to the
    // external editor may close it.
    if (!failed)
        open_window(x);
    else
        object_free(x); // saved, its empty text would replace the file
}

// The first line end decides for the whole file. A CR is judged by the letter behind it: "a\r\nb"
// gives CRLF and "a\rb" gives CR. A CR as the last letter counts as CR, and a text without line
// ends as LF.
static long line_ends(std::string_view bytes) {
    bool returned = false; // the last letter was a CR
    for (const char c : bytes) {
        if (c == '\0') // there are two bytes for each letter
            continue;
        if (returned)
            return c == '\n' ? TEXT_CRLF : TEXT_CR;
        if (c == '\n')
            return TEXT_LF;
        returned = c == '\r';
    }
    return returned ? TEXT_CR : TEXT_LF;
}

constexpr std::string_view byte_order_mark = "\xef\xbb\xbf"; // in UTF-8

// How a file holds its text: it is written back in the same way.
static void read_form(jed* x, const char* name, t_pathid path) {
    sysfile* file = nullptr;
    sysmem_handle bytes = nullptr;
    // When the file can't be opened or read, the record keeps the line ends, encoding and mark
    // that it had.
    if (path_opensysfile(name, path, &file, SYSFILE_READ))
        return;
    if (!sysfile_readtohandle(file, &bytes)) {
        // A view into the handle, not a copy, so the handle is freed only after the last test.
        const std::string_view all(*bytes, (size_t)sysmem_handlesize(bytes));
        x->lineends = line_ends(all);
        x->encoding = charset_whichencoding(all.data(), (long)all.size(), nullptr);
        x->marked = all.starts_with(byte_order_mark) || all.starts_with("\xfe\xff") ||
                    all.starts_with("\xff\xfe");
        sysmem_freehandle(bytes);
    }
    sysfile_close(file);
}

static sysmem_handle binary_astext(const char* name, t_pathid path) {
    // The unique_ptr frees the binbuf on each way out. The text handle belongs to the caller, who
    // gets null after an error has been posted.
    const std::unique_ptr<binbuf, void (*)(binbuf*)> messages(binbuf_new(),
                                                              [](binbuf* b) { freeobject(b); });
    if (!messages || binbuf_read(messages.get(), name, path, 1)) {
        error("%s: read failed error %d", name, g_zub_file_error);
        return nullptr;
    }
    const sysmem_handle text = sysmem_newhandle(0);
    long size = 0;
    if (text && !binbuf_totext(messages.get(), text, &size))
        return text;
    error("jed_openfile: binbuf_totext ran out of memory!");
    if (text)
        sysmem_freehandle(text);
    return nullptr;
}

static sysmem_handle file_astext(const char* name, t_pathid path) {
    sysmem_handle text = nullptr;
    long size = 0;
    if (!readtohandle(name, path, &text, &size))
        return text;
    error("%s: can't open, error %d", name, g_zub_file_error);
    return nullptr;
}

long jed_openfile(const char* name, short path) {
    main_thread_only();
    uint32_t type = 0;
    path_getzubfiletype(name, path, &type);
    const bool binary = type == binary_type;
    // Reading may set this global flag. Its value from before is kept, so that it can be put back
    // and a file opened while it was set counts as protected, too.
    const char loading = g_zub_no_unlock; // from a collective
    const sysmem_handle text = binary ? binary_astext(name, path) : file_astext(name, path);
    // The exchange restores the old value and returns what reading has left. It stands to the left
    // of the || so that it happens in either case.
    const bool is_protected = std::exchange(g_zub_no_unlock, loading) || loading;
    if (!text)
        return KERR_GENERIC;
    if (is_protected) {
        sysmem_freehandle(text);
        error("%s: file is protected", name);
        return KERR_GENERIC;
    }
    // Measured before the zero is added, so that the comparison with strlen below finds zeros
    // inside the text.
    const uint64_t length = sysmem_handlesize(text);
    sysmem_nullterminatehandle(text);
    // Made hidden, since finish_opening shows it only once the text is in; a text that fails never
    // appears.
    auto* const x = (jed*)jed_new(nullptr, 1);
    long result = KERR_GENERIC;
    // A zero byte inside the text would cut off all that follows it, as the text is passed on as a
    // C string. With 10 bytes and a zero at index 4, strlen gives 4, and the file is refused.
    if (x && strlen(*text) < length) {
        error("invalid text data, could not display in editor window");
        object_free(x);
    } else if (x) {
        // A binary file keeps its name only if its suffix may also stand for text. Otherwise the
        // window is untitled, because saving under that name would replace the binary file with
        // text. The bytes of a binary file say nothing about line ends or encoding of its text, so
        // read_form is left out.
        if (!binary || fileformat_suffixcouldmap(name, text_type)) {
            jed_setfile(x, name, path);
            if (!binary)
                read_form(x, name, path);
        } else {
            object_attr_setsym(x, "title"_sym, jwind_nextuntitled());
        }
        jed_updatesyntax(x);
        // The result is kept in a local, because finish_opening may free x.
        result = set_text(x, *text, nullptr);
        finish_opening(x, result);
    }
    sysmem_freehandle(text);
    return result;
}

void jed_binbuf(binbuf* messages) {
    main_thread_only();
    const sysmem_handle text = sysmem_newhandle(0);
    long size = 0;
    if (!text || binbuf_totext(messages, text, &size)) {
        error("jed_binbuf: binbuf_totext ran out of memory!");
    } else if (auto* const x = (jed*)jed_new(nullptr, 1)) {
        // set_text reads up to a zero byte, so the handle needs one before its content is passed
        // on.
        sysmem_nullterminatehandle(text);
        object_attr_setsym(x, "title"_sym, jwind_nextuntitled());
        finish_opening(x, set_text(x, *text, ps_utf_8));
    }
    if (text)
        sysmem_freehandle(text);
}

void* jed_open() {
    main_thread_only();
    uint32_t types[TYPELIST_MOST], type = 0;
    short count = 0;
    char name[FILE_NAME_SIZE] = "";
    t_pathid path = 0;
    typelist_make(types, TYPELIST_PATCHERS, &count);
    dialog_setkey(filetype("otxt"));
    // The dialog returns 0 when a file was chosen. What comes of opening it is not passed on:
    // jed_openfile posts its own errors, and the result here is null in any case.
    if (!open_dialog(name, &path, &type, types, count))
        jed_openfile(name, path);
    return nullptr;
}

// --- Saving

// As the file was read, so that all that nobody has touched stays. A null handle when memory runs
// out, or the encoding has no place for a letter.
static sysmem_handle encoded(const jed* x, std::string_view text) {
    const std::string_view end = x->lineends == TEXT_CRLF ? "\r\n"
                                 : x->lineends == TEXT_CR ? "\r"
                                                          : "\n";
    // The mark is put in as UTF-8 even for other encodings. It is a character like the rest of the
    // text, so the conversion turns it into the form of the target, such as FF FE in little-endian
    // UTF-16.
    std::string whole(x->marked ? byte_order_mark : "");
    // Each LF becomes the line end of the file: with CRLF, "a\nb" is written as "a\r\nb".
    for (const char c : text)
        c == '\n' ? whole += end : whole += c;
    char* converted = nullptr;
    long size = 0;
    const auto length = (long)whole.size() + 1; // with the zero at the end, which files don't get
    if (charset_convert(ps_utf_8, whole.c_str(), length, x->encoding, &converted, &size))
        return nullptr;
    if (x->encoding == ps_utf_16le || x->encoding == ps_utf_16be)
        --size; // one zero byte of two
    const sysmem_handle bytes = sysmem_newhandle((uint64_t)size);
    if (bytes)
        memcpy(*bytes, converted, (size_t)size);
    sysmem_freeptr(converted);
    return bytes;
}

static bool wants_utf8(jed* x) {
    // The window can close while the question is on the screen. The answer counts only if x still
    // exists, so that the caller may go on to change it.
    eventcontext_watch(x);
    const long answer = wind_advise_explain(
        x->window, str_tr("Save the text as UTF-8?"),
        str_tr("The encoding of this file has no place for all letters of the text."),
        str_tr("Save"), str_tr("Cancel"), nullptr);
    return eventcontext_unwatch() && answer == ADVISE_FIRST;
}

// 0 when the file has the text.
static long write_file(jed* x, const char* name, t_pathid path, sysmem_handle text, long length) {
    // The owner may write the text itself. A positive answer counts as success, a negative one is
    // passed on as the error, and 0 leaves the writing to the code below.
    if (const method save = x->owner ? zgetfn(x->owner, "edsave"_sym) : nullptr)
        if (const auto saved = (long)save(x->owner, text, length, name, (long)path))
            return saved > 0 ? (long)KERR_NONE : saved;
    // UTF-8 without a mark needs no conversion, so the text handle itself is written. In all other
    // cases a null `bytes` means that encoding has failed.
    const bool plain = x->encoding == ps_utf_8 && !x->marked;
    sysmem_handle bytes = plain ? nullptr : encoded(x, {*text, (size_t)length});
    if (!plain && !bytes) {
        // After a refusal x may be gone, so nothing of it is touched on the way out. After consent
        // the record changes to UTF-8 without a mark, `bytes` stays null and the unconverted text
        // is written; later saves don't ask again.
        if (!wants_utf8(x))
            return save_cancelled;
        x->encoding = ps_utf_8;
        x->marked = 0;
    }
    bool created = false;
    // The encoded bytes already have their line ends, so 0 is passed for them in place of the
    // file's kind.
    const long code = replace_textfile(name, path, text_type, bytes ? bytes : text,
                                       bytes ? 0 : x->lineends, &created);
    if (bytes)
        sysmem_freehandle(bytes);
    if (code && !created)
        error("%s: error %d creating file", name, -1);
    else if (code)
        error("%s: error %d writing file", name, (int)code);
    return code;
}

// The text is saved, or its owner has it.
static void textwastaken(jed* x) {
    text_editor(x).setSavePoint();
    object_attr_setchar(x, "dirty"_sym, 0);
}

// Other windows of the file that this one has just replaced keep what they show.
static void tell_replaced(jed* x) {
    // Symbols with the same path are the same pointer. Comparing the classes is what makes the
    // cast to jed below valid, since other kinds of windows have owners of other types.
    const symbol* const file = object_attr_getsym(x, "filepath"_sym);
    for (long i = 0; i < jwind_getcount(); ++i) {
        void* const window = jwind_getat(i);
        void* const owner = window ? jwind_owner(window) : nullptr;
        if (owner && owner != x && object_class(owner) == object_class(x) &&
            object_attr_getsym(owner, "filepath"_sym) == file)
            text_editor((jed*)owner).loseSavePoint();
    }
}

// When it fails, all stays as it was: the text, its name and the mark of unsaved edits.
static long saveto(jed* x, const char* name, long path) {
    if (!name)
        return KERR_GENERIC;
    long length = 0;
    // The text is copied out before any owner is called, so it stays usable even if the editor
    // closes during the save.
    const sysmem_handle text = jed_texthandle(x, &length);
    if (!text) {
        error("%s: error allocating memory to write file", name);
        return KERR_GENERIC;
    }
    eventcontext_watch(x); // owners may close their editor
    long failed = write_file(x, name, (t_pathid)path, text, length);
    sysmem_freehandle(text);
    // The handle is not part of x and is freed in either case. If x has gone, the result is
    // returned at once, which may well be success.
    bool there = eventcontext_unwatch() != 0;
    if (failed || !there)
        return failed;
    jed_savelocation(x, gensym(name));
    // Read before jed_setfile changes it. Only a save to another path, as with "Save As", replaces
    // a file that other windows may show; saving to the same path leaves them alone.
    const symbol* const before = object_attr_getsym(x, "filepath"_sym);
    jed_setfile(x, name, path);
    if (object_attr_getsym(x, "filepath"_sym) != before)
        tell_replaced(x);
    textwastaken(x);
    code_editor(x).sendChangeMessage(); // other commands may be enabled: it has a file
    // A second watch, because eddidsave is another call into the owner that may close the editor.
    // The syntax is updated only if x is still there, but the save has succeeded either way.
    eventcontext_watch(x);
    if (x->owner)
        object_method(x->owner, "eddidsave"_sym, name, path);
    there = eventcontext_unwatch() != 0;
    if (there)
        jed_updatesyntax(x);
    return KERR_NONE;
}

// What an object holds goes into the object, as when its editor is closed. Only "Save As" makes a
// file of it. The text stays unsaved when the object refuses it.
static long rawsave(jed* x, long* handled) {
    // Applies only to a scratch text without a file whose owner has a taketext method. Otherwise
    // `handled` is left alone, so the caller can tell that nothing was done here from a refusal by
    // the owner.
    const symbol* const file = object_attr_getsym(x, "filepath"_sym);
    const method take = x->scratch && x->owner && !(file && *file->name)
                            ? zgetfn(x->owner, "taketext"_sym)
                            : nullptr;
    if (!take)
        return KERR_GENERIC;
    *handled = 1;
    eventcontext_watch(x); // owners may close their editor
    // Any answer but null is a refusal. The text is marked as taken only if the owner accepted it
    // and the editor still exists.
    const bool refused = take(x->owner) != nullptr;
    if (eventcontext_unwatch() && !refused)
        textwastaken(x);
    return refused ? KERR_GENERIC : KERR_NONE;
}

template <class... Out> static bool ask_owner(jed* x, const char* question, Out... out) {
    // True as soon as the owner has the method, whatever it puts into `out`; the callers fill in
    // their defaults only when it is false.
    const method answer = x->owner ? zgetfn(x->owner, gensym(question)) : nullptr;
    if (answer)
        answer(x, out...); // the editor stands for its owner here
    return answer != nullptr;
}

static void gettypelist(jed* x, long* count, uint32_t** types) {
    if (ask_owner(x, "gettypelist", count, types))
        return;
    *types = (uint32_t*)sysmem_newptr(sizeof(uint32_t));
    *count = *types != nullptr;
    // The list belongs to the caller. When memory runs out, it is null and the count is 0.
    if (*types)
        **types = text_type;
}

static void getdefext(jed* x, char* extension) {
    if (!ask_owner(x, "getdefext", extension))
        strcpy(extension, ".txt");
}

static void getdeftype(jed* x, uint32_t* type) {
    if (!ask_owner(x, "getdeftype", type))
        *type = text_type;
}

// --- Closing

static void okclose(jed* x, char* prompt, short* answer) {
    enum { ask = 0, close = 3 };
    *answer = x->scratch ? close : ask;
    // The answer set so far is the default: a scratch text closes without a question, others ask.
    // An owner with its own okclose may change both the prompt and the answer.
    const method owners = x->owner ? zgetfn(x->owner, "okclose"_sym) : nullptr;
    if (!owners)
        return;
    if (object_class(x->owner)->flags & 0x800000) // its texts may always be thrown away
        g_wind_nosave = 0;
    owners(x->owner, prompt, answer);
}

// The other program reads the file, so the file has to be as new as the text.
static bool saved_or_discarded(jed* x) {
    if (!x->dirty || x->scratch)
        return true;
    char prompt[4096];
    snprintf(prompt, sizeof prompt, format_tr("Save changes to %s before closing?"),
             x->filename->name);
    // Kept in a local, because x may be gone when the question returns.
    void* const window = x->window;
    eventcontext_watch(x);
    const long answer = wind_advise(window, "%s", prompt);
    // The third button discards the edits. The first one saves, which counts only if the window is
    // still open and jwind_save returns 0. After a cancel or a failed save the text stays here.
    const bool done = answer == ADVISE_THIRD ||
                      (answer == ADVISE_FIRST && jwind_isopen(window) && !jwind_save(window));
    return eventcontext_unwatch() && done;
}

// Only after seconds does the desktop say that no program opens the file: then the text stays here.
// One that opens takes the keyboard. What was typed here until then is nowhere else.
static void close_once_opened(jed* x, const juce::String& opened, pid_t program, int tries) {
    // The pointer becomes null when the frame is deleted, which means that the window closed
    // during the wait; x must not be touched then.
    juce::Timer::callAfterDelay(100, [=, there = juce::Component::SafePointer(x->frame)] {
        if (!there)
            return;
        const std::optional<int> result = launch_result(program);
        // Goes on waiting while there is no result, tries are left and this program is still in
        // front. With 150 tries of 100 ms that is about 15 seconds.
        if (!result && tries > 1 && juce::Process::isForegroundProcess()) {
            close_once_opened(x, opened, program, tries - 1);
        } else if (result.value_or(0)) {
            error("no other program opens \"%s\"", x->filename->name);
            // The window may have been opened hidden, so it is shown now that the text has to stay
            // here.
            object_attr_setchar(x, "visible"_sym, 1);
        } else if (text_editor(x).getDocument().getAllContent() == opened) {
            // Reached with a result of 0, when another program has come to the front, or when the
            // tries are used up. The window closes only if its text is still the one that was
            // handed over.
            jed_close(x);
        }
    });
}

void jed_openexternaleditor(jed* x) {
    // After a false answer x may no longer exist, so nothing else is done with it.
    if (!saved_or_discarded(x))
        return;
    // An answer other than null means that the launch failed, and the text is shown here. With an
    // editor set in the preferences the window closes at once; otherwise it stays until the
    // outcome of the launch is known.
    if (object_method(x->window, "openexternaleditor"_sym))
        object_attr_setchar(x, "visible"_sym, 1);
    else if (*g_zubapp_externaleditor)
        jed_close(x);
    else
        close_once_opened(x, text_editor(x).getDocument().getAllContent(), launch_latest(), 150);
}

void jed_addfilemessages(zubclass* c) {
    // The casts hide the signatures from the compiler, so a changed parameter list has to be
    // matched by hand wherever the message is sent.
    const messagerow messages[] = {
        {"settext", (method)set_text},        {"inserttext", (method)inserttext},
        {"gettext", (method)copy_text},       {"saveto", (method)saveto},
        {"gettypelist", (method)gettypelist}, {"getdefext", (method)getdefext},
        {"getdeftype", (method)getdeftype},   {"okclose", (method)okclose},
        {"openwindow", (method)open_window},  {"textwastaken", (method)textwastaken},
        {"rawsave", (method)rawsave},
    };
    class_addmessages(c, messages);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

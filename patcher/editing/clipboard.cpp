/*
 * Reads and writes the system's clipboard for patchers, and sorts its text into dictionaries, old
 * messages, attributes and other text. The object registered at the end has no state of its own:
 * answers about the contents are remembered in statics until the clipboard's change number moves
 * on. Copying notes that number along with the source patcher, its folder and its files, and these
 * notes count only while the number is the same. Cut boxes are kept as well, so that their first
 * paste can be told from later ones and from an undone cut.
 */
#include "patcher/editing/clipboard.h"

#include "files/loading/waitingrecords.h"
#include "kernel/checks.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/watch.h"
#include "kernel/text/atomtext.h"
#include "patcher/editing/controller.h"
#include "patcher/editing/editorlog.h"
#include "patcher/fields.h"
#include "patcher/functions.h"
#include "patcher/loadbangs.h"
#include "patcher/patcher.h"
#include "patcher/saving/foreignboxes.h"
#include "patcher/saving/movedfiles.h"
#include "patcher/saving/patcherfile.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/binbuf.h"
#include "zub/class.h"
#include "zub/compression.h"
#include "zub/dictionary.h"
#include "zub/json.h"
#include "zub/legacy.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/quit.h"
#include "zub/systemclip.h"
#include "zub/translation.h"
#include "zub/typedmess.h"
#include "zub/window.h"

#include <algorithm>
#include <cctype>
#include <cstdlib>
#include <cstring>
#include <string>
#include <string_view>
#include <utility>

namespace {
// Nothing but what the class needs. All objects of it share the statics in this file, as there is
// one clipboard.
struct clipboard {
    object ob;
    void* obex;
};

// A memory handle that goes with its scope.
class Text {
public:
    Text() : handle(sysmem_newhandle(0)), failed(systemclip_gettext(&length, handle)) {}
    ~Text() { sysmem_freehandle(handle); }
    // A copy would free the same handle a second time.
    Text(const Text&) = delete;

    std::string_view view() const {
        return failed ? std::string_view() : std::string_view(*handle, (size_t)length);
    }

    // Must stay declared before `failed`: members are set in this order, and the clipboard writes
    // the length while `failed` is set. Declared later, its 0 would wipe that out.
    long length = 0;
    sysmem_handle handle;
    long failed; // the clipboard's error
};

// An answer that holds until the clipboard changes.
template <class Find> long remember(long& number, long& answer, Find find) {
    const long now = systemclip_changenumber();
    // Asks again after a change, and also while the answer is negative, which is how the callers
    // mark that there is none yet. The number is the one from before the search, so a change
    // during it leads to a new search next time.
    if (number != now || answer < 0) {
        answer = find();
        number = now;
    }
    return answer;
}
} // namespace

// What a text is.

static std::string_view without_blanks(std::string_view text) {
    // Bytes from 128 on count as text and never get to isspace, whose answer for them could depend
    // on the locale.
    const auto start = std::find_if(text.begin(), text.end(),
                                    [](unsigned char c) { return c >= 128 || !isspace(c); });
    return text.substr((size_t)(start - text.begin()));
}

static bool holds(std::string_view text, std::string_view part) {
    return text.find(part) != text.npos;
}

static long kind_of(std::string_view text) {
    const std::string_view start = without_blanks(text);
    if (compression_istextcompressedjson(text.data(), (long)text.size()))
        return CLIPBOARD_DICTIONARY;
    if (start.starts_with('{')) {
        // Boxes are looked for first, so a text with both words is taken for boxes. This is a
        // search for words, not a parse: a text counts as a dictionary here and may still fail to
        // be read.
        if (holds(start, "\"boxes\""))
            return CLIPBOARD_DICTIONARY;
        if (holds(start, "\"attributes\""))
            return CLIPBOARD_ATTRIBUTES;
    }
    if (start.starts_with("zub v2;") || start.starts_with("#P") || start.starts_with("#N"))
        return CLIPBOARD_BINBUF;
    return CLIPBOARD_OTHER;
}

long clipboard_datatypes(void*) {
    main_thread_only();
    static long number, types = -1;
    return remember(number, types, [] {
        long found = 0;
        if (!systemclip_getimage(nullptr))
            found |= CLIPBOARD_IMAGE;
        // Text of no special kind gets CLIPBOARD_TEXT alone, since the bit for other text is
        // masked out. Text with boxes has both bits, so whoever prefers boxes must ask for them
        // first.
        if (const Text text; !text.failed)
            found |= CLIPBOARD_TEXT | (kind_of(text.view()) & ~CLIPBOARD_OTHER);
        return found;
    });
}

long jclipboard_datatypes() {
    main_thread_only();
    return clipboard_datatypes(nullptr);
}

long clipboard_hasdatatype(void* x, long types) {
    main_thread_only();
    // One of the asked types is enough.
    return (clipboard_datatypes(x) & types) != 0;
}

// How many boxes, without reading them.

static long count_json(std::string_view text) {
    // Must be spelled as in the written text, with the blank before the colon. The count ends at
    // 2, which stands for several.
    constexpr std::string_view key = "\"box\" :";
    const size_t first = text.find(key);
    const size_t brace = first == text.npos ? text.npos : text.find('{', first);
    if (brace == text.npos)
        return 0;
    // Goes on behind the whole first box, so that boxes in a patcher inside it aren't counted: a
    // single box with ten others within gives 1. Both calls take no length and need text that ends
    // with a null.
    const char* const rest = json_skipobject(text.data() + brace);
    return rest && strstr(rest, key.data()) ? 2 : 1;
}

static long count_messages(std::string_view text) {
    constexpr std::string_view counted = "window clipboard copycount";
    // A count that is written in the text is believed and cut to the range from 0 to 2, so 7
    // becomes 2.
    if (const size_t place = text.find(counted); place != text.npos)
        return std::clamp(atol(text.data() + place + counted.size()), 0L, 2L);
    long count = 0;
    for (size_t place = text.find("#P"); place != text.npos && count < 2;
         place = text.find("#P", place)) {
        place += 2;
        const std::string_view line = text.substr(place);
        const std::string_view others[] = {" window setfont", " connect",    " pop",
                                           " fasten",         " objectname", " window linecount"};
        // Counts the line unless it begins like one of those above, which stand for no box.
        // Comparing with the rest of the line, cut to the same length, also leaves out a line that
        // breaks off early, and a "#P" at the very end. A "#P newex" followed by a "#P connect"
        // gives 1.
        count += std::none_of(std::begin(others), std::end(others), [line](std::string_view other) {
            return other.starts_with(line.substr(0, other.size()));
        });
    }
    return count;
}

long clipboard_objectcount(void*) {
    main_thread_only();
    static long number, count = -1;
    return remember(number, count, [] {
        const Text text;
        // If the clipboard has no text, the view is empty, its kind is other text, and the count
        // is 0.
        const long kind = kind_of(text.view());
        return kind == CLIPBOARD_DICTIONARY ? count_json(text.view())
               : kind == CLIPBOARD_BINBUF   ? count_messages(text.view())
                                            : 0;
    });
}

// Dictionaries.

// What waits is taken out of the text, and needs it.
static long read_dictionary(Text& text, WaitingRecords* waiting, _dictionary** d) {
    if (text.failed)
        return text.failed;
    if (compression_istextcompressedjson(*text.handle, text.length)) {
        // A copy, since the handle that holds the packed text is also where the unpacked one goes.
        // From then on the length in `text` no longer fits, and the handle is read as a string
        // that ends with a null.
        const std::string packed(text.view());
        if (const long failed =
                compression_decompressjson(packed.c_str(), (long)packed.size(), text.handle)) {
            error("can't read the copied objects: a part of their text is missing or damaged");
            return failed;
        }
    }
    const std::string rest = waiting ? waiting->take(*text.handle, "") : "";
    // If nothing was taken out, the text is parsed as it stands.
    const char* const json = rest.empty() ? *text.handle : rest.c_str();
    jsonreader* const reader = jsonreader_new();
    if (!reader)
        return KERR_OUT_OF_MEMORY;
    atom parsed{};
    long result = jsonreader_parse(reader, json, &parsed);
    if (result) {
        char message[256];
        jsonreader_errorstring(reader, json, message);
        error("clipboard JSON conversion");
        error("%s", message);
    } else if (atomisdictionary(&parsed)) {
        *d = (_dictionary*)parsed.value.as_obj;
    } else {
        // Valid JSON that is no dictionary is not handed out and so has to be freed here.
        if (parsed.type == ATYPE_OBJ && parsed.value.as_obj)
            object_free(parsed.value.as_obj);
        result = KERR_GENERIC;
    }
    object_free(reader);
    return result;
}

// On success the dictionary is the caller's to free; on failure it is null.
long clipboard_todictionary(void*, _dictionary** d) {
    main_thread_only();
    if (!d)
        return KERR_GENERIC;
    *d = nullptr;
    Text text;
    return read_dictionary(text, nullptr, d);
}

long clipboard_usedictionary(const std::function<void(_dictionary*)>& use) {
    // The order matters: what waits refers to this text, so the text is declared first and goes
    // last. The dictionary is freed as soon as `use` returns, which therefore mustn't keep it.
    Text text;
    WaitingRecords waiting;
    _dictionary* d = nullptr;
    if (const long failed = read_dictionary(text, &waiting, &d))
        return failed;
    waiting.belongTo(d);
    use(d);
    object_free(d);
    return KERR_NONE;
}

long clipboard_fromdictionary_compress(void*, _dictionary* d, long compress) {
    main_thread_only();
    jsonwriter* const writer = jsonwriter_new();
    if (!writer)
        return KERR_OUT_OF_MEMORY;
    char** output = nullptr;
    jsonwriter_writedictionary(writer, d);
    long result = jsonwriter_getoutput(writer, &output);
    if (!result && compress) {
        const sysmem_handle packed = sysmem_newhandle(0);
        compression_compressjson(*output, (long)strlen(*output), packed);
        result = systemclip_puttext(*packed, (long)strlen(*packed));
        sysmem_freehandle(packed);
    } else if (!result) {
        result = systemclip_puttext(*output, (long)strlen(*output));
    }
    // Only now, after the output has been read, as that came from the writer.
    object_free(writer);
    return result;
}

long clipboard_fromdictionary(void* x, _dictionary* d) {
    main_thread_only();
    return clipboard_fromdictionary_compress(x, d, 0);
}

// The messages of old text files.

long clipboard_tobinbuf(void*, binbuf* messages, short* flag) {
    main_thread_only();
    const Text text;
    if (text.failed)
        return text.failed;
    std::string lines(text.view());
    // The flag works both ways. Coming in, it asks to put bare messages into a patcher of their
    // own; going out, it tells whether the text had its header already. Bare messages with the
    // flag set are wrapped, and the flag comes back as 0.
    const bool whole = holds(lines, "zub v2;");
    if (!whole && *flag)
        lines = "zub v2;\r#N vpatcher 100 100 700 500;\r" + lines + "#P pop;\r";
    *flag = whole;
    // A setting beyond this call, so the former one is put back as soon as the text is read.
    const long before = cmdlex_setoldreadatom(1);
    char* from = lines.data();
    binbuf_text(messages, &from, (long)lines.size());
    cmdlex_setoldreadatom(before);
    return KERR_NONE;
}

void clipboard_frombinbuf(void*, binbuf* messages) {
    main_thread_only();
    const sysmem_handle text = sysmem_newhandle(0);
    long size = 0;
    // If the conversion fails, the clipboard keeps what it has.
    if (text && !binbuf_totext(messages, text, &size))
        systemclip_puttext(*text, size);
    sysmem_freehandle(text);
}

void clipboard_getcopytext(void*, sysmem_handle result) {
    main_thread_only();
    constexpr std::string_view phrase = "window clipboard copytext";
    const Text text;
    const std::string_view all = text.view();
    const size_t place = all.find(phrase);
    if (kind_of(all) != CLIPBOARD_BINBUF || place == all.npos)
        return;
    // Skips the one character behind the phrase, but never goes past the end of the text.
    const size_t start = std::min(place + phrase.size() + 1, all.size());
    const size_t end = all.find("#E", start);
    if (end == all.npos)
        return;
    // Leaves out the character before "#E". From "abc" in quotes, a blank and "#E" remains the
    // quoted word, and then abc. When "#E" follows at once, the length is 0 and doesn't wrap
    // around.
    std::string_view copied = all.substr(start, std::max(end, start + 1) - 1 - start);
    if (copied.starts_with('"'))
        copied.remove_prefix(1);
    if (copied.ends_with('"'))
        copied.remove_suffix(1);
    if (!sysmem_resizehandle(result, copied.size() + 1)) {
        copied.copy(*result, copied.size());
        (*result)[copied.size()] = 0;
    }
}

// Data by type.

long clipboard_getdatasize(void*, long type) {
    main_thread_only();
    long length = 0;
    if (type != CLIPBOARD_IMAGE)
        systemclip_gettext(&length, nullptr);
    return length;
}

long clipboard_getimage(void*, t_jsurface** surface) {
    main_thread_only();
    return systemclip_getimage(surface);
}

long clipboard_getdata(void* x, void* handle, long type) {
    main_thread_only();
    // The type decides what the handle is taken for: the address of a surface pointer for images,
    // a memory handle for everything else. The caller has to pass the one that fits.
    if (type == CLIPBOARD_IMAGE)
        return clipboard_getimage(x, (t_jsurface**)handle);
    return systemclip_gettext(nullptr, (sysmem_handle)handle) ? KERR_GENERIC : KERR_NONE;
}

long clipboard_setdata(void*, long size, long type, const char* text) {
    main_thread_only();
    if (type == CLIPBOARD_IMAGE)
        return KERR_GENERIC;
    return systemclip_puttext(text, size);
}

long clipboard_clear(void*) {
    main_thread_only();
    systemclip_clear();
    return KERR_NONE;
}

// A new document.

static symbol* s_from;     // the patcher that the boxes came from
static t_pathid s_folder;  // of that one
// The notes above and below hold only while the clipboard still has this number.
static long s_copied = -1; // the clipboard's number then

static auto& s_files = *new FilesBeside; // that they use

namespace {
// The last cut. No boxes means that there is none. A cut starts as not pasted, its first paste
// sets the mark, and undo and redo of that paste can change it through clipboard_setpasted.
struct Moved {
    Owned<_dictionary> boxes;
    symbol* patcher; // where they were
    std::vector<symbol*> ids;
    bool pasted; // and not undone
};
} // namespace

static auto& s_moved = *new Moved;

void clipboard_moves(const _jpatcher* from, std::vector<symbol*> ids, Owned<_dictionary> boxes) {
    // Has to come after clipboard_copiedfrom for the same cut, since that one clears what is set
    // here.
    s_moved = {std::move(boxes), jpatcher_patcherid(from), std::move(ids), false};
}

// Tells whether the cut was undone: one of its boxes is found by id in the patcher it came from.
// After a paste the answer is null whatever is found there, because pasted boxes could be taken
// for it.
static void* back_in() { // the patcher, or null
    void* const from =
        s_moved.boxes && !s_moved.pasted ? jpatcher_frompatcherid(s_moved.patcher) : nullptr;
    const bool back = from && std::ranges::any_of(s_moved.ids, [from](symbol* id) {
                          return jpatcher_getboxfromid(from, id) != nullptr;
                      });
    return back ? from : nullptr;
}

// What lies there comes from a patcher of this program.
static bool clipboard_isown() {
    return s_copied == systemclip_changenumber();
}

bool clipboard_haslanded() {
    // False while cut boxes wait for their first paste, and also when the contents come from
    // elsewhere.
    return clipboard_isown() && (!s_moved.boxes || s_moved.pasted || back_in());
}

bool clipboard_isbackin(const _jpatcher* x) {
    return back_in() == x && clipboard_isown();
}

bool clipboard_movesfrom(const symbol* patcher) {
    return s_moved.boxes && s_moved.patcher == patcher;
}

Owned<_dictionary> clipboard_takemoved() {
    // A cut that was undone, or whose text is no longer in the clipboard, is forgotten here. Of
    // the others the first paste gets a copy and sets the mark; the second gets null.
    if (back_in() || !clipboard_isown())
        s_moved = {};
    const bool first = s_moved.boxes && !std::exchange(s_moved.pasted, true);
    return Owned<_dictionary>(first ? dictionary_clone(s_moved.boxes.get()) : nullptr);
}

_dictionary* clipboard_moved(const symbol* move) {
    // Still owned by the record of the cut, so the pointer is good only until the next copy or
    // cut.
    _dictionary* const boxes =
        clipboard_isown() && !editorlog_isread() ? s_moved.boxes.get() : nullptr;
    return boxes && text_at(boxes, "##move##"_sym) == move ? boxes : nullptr;
}

void clipboard_setpasted(const symbol* move, bool pasted) {
    if (clipboard_moved(move))
        s_moved.pasted = pasted;
}

void clipboard_copiedfrom(_jpatcher* x, long count, const atom* boxes, _dictionary* copies) {
    s_moved = {};
    s_from = jpatcher_patcherid(x);
    s_folder = (t_pathid)owner_of_file(x)->path;
    s_files = files_beside(x, count, boxes, copies);
    for (Part& part : s_files.parts)
        part.box = nullptr; // it may go
    // Taken last, and to be called only when the copied text is in the clipboard already: putting
    // it there later would change the number, and the copy would pass for a foreign one.
    s_copied = systemclip_changenumber();
}

bool clipboard_isfrom(const _jpatcher* x) {
    return s_from == jpatcher_patcherid(x) && s_copied == systemclip_changenumber();
}

void clipboard_bringfiles(_jpatcher* x) {
    const auto folder = (t_pathid)owner_of_file(x)->path;
    // Nothing to do in the same folder, where the files are found as before.
    if (folder != s_folder && s_copied == systemclip_changenumber())
        files_stayfindable(s_files, folder);
}

// False when nothing came out of it.
static bool open_boxes() {
    const SuspendedLoadbang suspended;
    _jpatcher* const patcher = jpatcher_newuntitled();
    // True, although there is no patcher, because false makes the caller say that the text holds
    // no objects.
    if (!patcher)
        return true;
    if (!patcher->path && s_copied == systemclip_changenumber())
        patcher->path = s_folder;                         // its boxes find their files there
    const long before = jpatcher_boxlist(patcher)->count; // of the template
    begin_step(jpatcher_get_controller(patcher), "New From Clipboard"_sym, "New From Clipboard");
    jpatchercontroller_paste(jpatcher_get_controller(patcher));
    jpatchercontroller_endtransaction(jpatcher_get_controller(patcher));
    // The new patcher may have boxes from its template, so only a higher count shows that the
    // paste brought something. If not, the patcher goes before it was ever shown.
    if (jpatcher_boxlist(patcher)->count == before) {
        object_free(patcher);
        return false;
    }
    const ObjectWatch there(patcher);
    object_method(patcher, "vis"_sym);
    if (there) // nothing in it didn't want to be seen
        jpatcher_set_dirty(patcher, 1);
    return true;
}

static void open_text() {
    void* const editor = object_new("nobox"_sym, "jed"_sym, nullptr, 0L);
    if (!editor)
        return;
    object_attr_setsym(editor, "title"_sym, jwind_nextuntitled());
    atom answer;
    object_method_typed(editor, "paste"_sym, 0, nullptr, &answer);
}

void clipboard_newfrom(void* x) {
    main_thread_only();
    const long types = clipboard_datatypes(x);
    loadbang_clearqueue();
    // Asked before plain text, because text with boxes has that bit, too. With only an image
    // nothing is opened.
    if (types & (CLIPBOARD_BINBUF | CLIPBOARD_DICTIONARY)) {
        if (!open_boxes())
            ouchstring("%s",
                       str_tr("The copied text holds no objects. Maybe a part of it is missing."));
    } else if (types & CLIPBOARD_TEXT) {
        open_text();
    }
}

// The class.

static zubclass* s_class;

static void* clipboard_new() {
    return object_alloc(s_class);
}

void clipboard_initclass() {
    main_thread_only();
    // A second call changes nothing, so the class is registered once.
    if (s_class)
        return;
    zubclass* const c =
        class_new("clipboard", (method)clipboard_new, nullptr, sizeof(clipboard), nullptr, 0);
    class_obexoffset_set(c, offsetof(clipboard, obex));
    const messagerow messages[] = {
        {"tobinbuf", (method)clipboard_tobinbuf},
        {"frombinbuf", (method)clipboard_frombinbuf},
        {"todictionary", (method)clipboard_todictionary},
        {"fromdictionary", (method)clipboard_fromdictionary},
        {"fromdictionary_compress", (method)clipboard_fromdictionary_compress},
        {"getcopytext", (method)clipboard_getcopytext},
        {"objectcount", (method)clipboard_objectcount},
        {"clear", (method)clipboard_clear},
        {"hasdatatype", (method)clipboard_hasdatatype},
        {"datatypes", (method)clipboard_datatypes},
        {"getdatasize", (method)clipboard_getdatasize},
        {"getdata", (method)clipboard_getdata},
        {"setdata", (method)clipboard_setdata},
        {"getimage", (method)clipboard_getimage},
    };
    class_addmethod(c, (method)clipboard_newfrom, "newfrom", 0);
    class_addmessages(c, messages);
    class_register("nobox"_sym, c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

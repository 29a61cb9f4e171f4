// Text editor windows: files, saving and closing, commands, and what they do for an owner.
#include "app/zubobject.h"
#include "files/paths/writingthread.h"
#include "files/types/filetype.h"
#include "kernel/object/owned.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "patcher/saving/openeditors.h"
#include "patcher/saving/recovery.h"
#include "platform/desktop.h"
#include "platform/launch.h"
#include "tests/externals/support/externals.h"
#include "tests/support/atoms.h"
#include "tests/support/failing.h"
#include "tests/support/fakeopener.h"
#include "tests/support/folder.h"
#include "tests/support/listener.h"
#include "tests/support/objects.h"
#include "tests/support/texts.h"
#include "tests/ui/editors/support/owner.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/hand.h"
#include "tests/ui/support/interface.h"
#include "tests/ui/support/touched.h"
#include "tests/view/support/view.h"
#include "ui/dialogs/fontpanel.h"
#include "ui/editors/jed.h"
#include "ui/editors/jed_record.h"
#include "ui/windows/ZubTopLevelWindow.h"
#include "ui/windows/jwind.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/binbuf.h"
#include "zub/dictionary.h"
#include "zub/dictobj.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/preferences.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"
#include "zub/window.h"

#include <cstdlib>
#include <cstring>
#include <random>

namespace {

// The functions put into g_desktop are plain function pointers without a context of their own, so
// what they are asked and what they answer has to pass through statics. SetUp does not reset
// these, so they carry over from one test to the next. A test clears s_asked just before the step
// whose question it wants to see.
std::string s_asked, s_button; // the last question, and the button that answers it
int s_savedialogs;

// Stands in for the question dialog: it keeps the message and picks the button whose title equals
// s_button. A dialog whose first button is "Save As..." gets that button whatever s_button says.
// button2 and button3 may be null, button1 may not.
long answer(void*, const char* message, const char*, const char* button1, const char* button2,
            const char* button3, long, long, long) {
    s_asked = message;
    // The codes do not follow the order of the parameters: the first button is 1, the second 3 and
    // the third 2. With s_button "Cancel", a dialog that has it as its third button gets 2. A
    // title that no button has gives 0.
    return s_button == button1 || !strcmp(button1, "Save As...") ? 1
           : button2 && s_button == button2                      ? 3
           : button3 && s_button == button3                      ? 2
                                                                 : 0;
}

// Stands in for the dialog that chooses where to save. The nonzero result means cancelled, so name
// and path stay unset, and the counter is the only trace that the dialog was wanted.
long cancel_saving(char*, short*, uint32_t*, const uint32_t*, long, short, const char*, const char*,
                   const char*, long) {
    ++s_savedialogs;
    return -1;
}

class TextWindows : public ViewTest, public TestFolder {
protected:
    // With both entries replaced, questions and save dialogs are answered at once, and no test
    // waits for a person.
    void SetUp() override {
        ViewTest::SetUp();
        g_desktop.advise = answer;
        g_desktop.savefile = cancel_saving;
    }

    // Takes the last window of the list for the newest and casts its owner without a check. It is
    // therefore meaningful only while that last window belongs to an editor. Without windows it
    // returns null.
    static jed* newest() {
        void* const window = jwind_getcount() ? jwind_getat(jwind_getcount() - 1) : nullptr;
        return window ? (jed*)jwind_owner(window) : nullptr;
    }
    // jed_openfile gives nonzero when it fails, and then there is no editor to return. After a
    // success the new window is expected at the end of the list, where newest looks.
    jed* open(const std::string& name) {
        return jed_openfile(name.c_str(), id()) ? nullptr : newest();
    }
    // Makes an editor that works for an object instead of a file. Its window starts hidden, unlike
    // what a double click on a dictionary gives.
    static jed* open_for(textowner* owner) {
        return (jed*)object_new("nobox"_sym, "jed"_sym, owner, 1L);
    }
    // The message hands over a block that the caller must free, so the text is copied before the
    // block goes.
    static std::string text(jed* x) {
        char* text = nullptr;
        object_method(x, "gettext"_sym, &text);
        const std::string copy = text;
        sysmem_freeptr(text);
        return copy;
    }
    // Goes in through the editor component, as keys do, so it marks the text dirty and can be
    // undone. A selection is replaced. The caret of a newly opened file is at its start, so typing
    // "!" into "a" gives "!a".
    static void type(jed* x, const char* what) { code_editor(x).insertTextAtCaret(what); }
    static void command(jed* x, const char* name) {
        atom result;
        object_method_typed(x, gensym(name), 0, nullptr, &result);
    }
    // Gives the selection as start and end, the end not included. Without a selection both are the
    // caret, so "0-0" means nothing selected at the very start.
    static std::string selected(jed* x) {
        const juce::Range<int> r = code_editor(x).getHighlightedRegion();
        return std::to_string(r.getStart()) + "-" + std::to_string(r.getEnd());
    }
};

} // namespace

TEST_F(TextWindows, OpenAndSaveFilesInTheirEncodings) {
    // Without a display the test ends here and counts as passed, since none of the windows could
    // be made.
    if (!runs_on_display())
        return;
    using namespace std::string_literals;
    // The letters fill offsets 0 to 4094, so in the file "\r" is at 4095 and "\n" at 4096. A
    // reader that takes 4096 bytes at a time sees the two halves of one line end in different
    // blocks and must still make one "\n" of them.
    const std::string line(4095, 'x'); // its end lies in two blocks of the file
    // The columns are the bytes on disk, the UTF-8 text with "\n" that the window shows, and the
    // bytes after "!" was added at the end. Byte order marks, line ends and encoding must survive:
    // in wide.txt the "!" becomes 21 00, in big.txt 00 21. Literals with zero bytes need the s
    // suffix, or they would end at the first zero.
    const struct {
        const char* name;
        std::string file, text, saved;
    } cases[] = {
        {"unix.txt", "caf\xc3\xa9\nb\n", "caf\xc3\xa9\nb\n", "caf\xc3\xa9\nb\n!"},
        {"marked.txt", "\xef\xbb\xbf\x61", "a", "\xef\xbb\xbf\x61!"},
        {"windows.txt", "a\r\nb\r\n", "a\nb\n", "a\r\nb\r\n!"},
        {"old.txt", "caf\x8e\rb", "caf\xc3\xa9\nb", "caf\x8e\rb!"},
        {"wide.txt", "\xff\xfe\x61\0\r\0\n\0\x62\0"s, "a\nb", "\xff\xfe\x61\0\r\0\n\0\x62\0!\0"s},
        {"big.txt", "\xfe\xff\0\x61\0\n\0\x62"s, "a\nb", "\xfe\xff\0\x61\0\n\0\x62\0!"s},
        {"empty.txt", "", "", "!"},
        {"long.txt", line + "\r\nb", line + "\nb", line + "\r\nb!"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        write(c.name, c.file);
        jed* const x = open(c.name);
        ASSERT_NE(x, nullptr);
        EXPECT_EQ(text(x), c.text);
        EXPECT_EQ(x->title, gensym(c.name));
        // Saving a text that nobody has changed succeeds too.
        EXPECT_EQ(jwind_save(x->window), 0);
        // The caret is still at the start, and the last column expects the "!" behind everything
        // else.
        code_editor(x).moveCaretToEnd(false);
        type(x, "!");
        EXPECT_EQ(x->dirty, 1);
        EXPECT_EQ(jwind_save(x->window), 0);
        EXPECT_EQ(x->dirty, 0);
        EXPECT_EQ(read(c.name), c.saved);
        EXPECT_EQ(jwind_close(x->window), 0);
    }
    EXPECT_EQ(jwind_getcount(), 0);

    // A zero byte makes a file unfit for a text window, wherever it stands, and missing.txt is
    // never written. In these three cases no window may be left behind and a message must say why.
    write("binary.txt", "a\0b\0\0\xff\xff"s);
    write("zero.txt", "all\0rest"s);
    for (const char* name : {"binary.txt", "zero.txt", "missing.txt"}) {
        EXPECT_EQ(open(name), nullptr) << name;
        EXPECT_NE(posted(), "");
    }
    EXPECT_EQ(jwind_getcount(), 0);
}

// Starts with a file in a one-byte encoding, which must be written back byte for byte as long as
// it can hold the text. Only a letter that it cannot hold brings up the question, and cancelling
// must leave file and window as they were.
TEST_F(TextWindows, AskBeforeTheyGiveAFileAnotherEncoding) {
    if (!runs_on_display())
        return;
    std::string every;
    // The counter is an int because a char could not go past 0xff to end the loop. The 128 bytes
    // do not form valid UTF-8, so the file has to be read as one byte per letter.
    for (int letter = 0x80; letter <= 0xff; ++letter)
        every += (char)letter;
    write("old.txt", every);
    jed* const x = open("old.txt");
    ASSERT_NE(x, nullptr);
    type(x, "a");
    EXPECT_EQ(jwind_save(x->window), 0);
    EXPECT_EQ(read("old.txt"), "a" + every);

    // A Han character has no code in a one-byte encoding. From here on the file can be saved only
    // as UTF-8.
    type(x, "\xe6\xbc\xa2");
    s_asked.clear();
    s_button = "Cancel";
    s_savedialogs = 0;
    EXPECT_EQ(jwind_save(x->window), -1);
    EXPECT_EQ(s_asked, "Save the text as UTF-8?"); // and nothing else
    EXPECT_EQ(s_savedialogs, 0);
    EXPECT_EQ(read("old.txt"), "a" + every);
    EXPECT_EQ(x->dirty, 1);
    s_button = "Save";
    EXPECT_EQ(jwind_save(x->window), 0);
    // The text has no line ends that saving might translate, so the bytes of the file must equal
    // the UTF-8 that the window gives.
    EXPECT_EQ(read("old.txt"), text(x));
    posted();
}

TEST_F(TextWindows, ShowOldPatchersUnlessTheyAreProtected) {
    if (!runs_on_display())
        return;
    using namespace std::string_literals;
    // The two files differ only in their first byte. With 2 the content is shown as text, with 3
    // the file is refused with a message and without a window.
    write("plain.pat", "\2\0\0\0\x55\xa0"s);
    write("closed.pat", "\3\0\0\0\x55\xa0"s);
    EXPECT_EQ(open("closed.pat"), nullptr);
    EXPECT_EQ(posted(), "closed.pat: file is protected");
    jed* const x = open("plain.pat");
    ASSERT_NE(x, nullptr);
    EXPECT_EQ(text(x), "5;\r");
    EXPECT_EQ(jwind_close(x->window), 0);
}

// Cut off, it would replace the whole file when it is saved.
TEST_F(TextWindows, OpenWholeTextsOrNone) {
    if (!runs_on_display())
        return;
    // The pieces are complete UTF-8 sequences, so however they are joined the file is valid UTF-8,
    // and only the zero byte can make it unfit. That one needs a counted string, since a plain
    // literal would be empty. A "\r" that happens to precede "\n" forms one more "\r\n".
    const std::string letters[] = {"a",
                                   " ",
                                   "\t",
                                   "\n",
                                   "\r\n",
                                   "\r",
                                   "\x01",
                                   "\x1a",
                                   "\x7f",
                                   "\xc3\xa9",
                                   "\xf0\x9d\x84\x9e",
                                   std::string(1, '\0')};
    // "\r\n" has to go first. If "\r" were replaced before it, "a\r\nb" would become "a\n\nb" and
    // gain a line.
    const auto lines = [](std::string text) { // however they end
        for (const char* const end : {"\r\n", "\r"})
            text = replaced(text, end, "\n");
        return text;
    };
    // The fixed seed gives the same 60 files in each run, so a failure can be repeated. The trace
    // below prints the file concerned.
    std::mt19937 random(1);
    for (int i = 0; i < 60; ++i) {
        std::string file;
        // A file has 1 to 12 pieces, so it is never empty.
        for (size_t count = 1 + random() % 12; count > 0; --count)
            file += letters[random() % std::size(letters)];
        SCOPED_TRACE(testing::PrintToString(file));
        write("any.txt", file);
        jed* const x = open("any.txt");
        // Reads away the message about a refused file, so that it does not pile up for later
        // checks.
        posted();
        // A window must appear exactly when the file has no zero byte. A text that was cut at the
        // zero would show up here as a window that should not exist.
        ASSERT_EQ(x == nullptr, file.find('\0') != file.npos);
        if (x) {
            EXPECT_EQ(text(x), lines(file));
            EXPECT_EQ(jwind_save(x->window), 0);
            EXPECT_EQ(jwind_close(x->window), 0);
        }
        // This holds for refused files as well, which must not have been touched. Both sides are
        // normalized because a file with mixed line ends may be saved with a single kind.
        EXPECT_EQ(lines(read("any.txt")), lines(file));
    }
}

TEST_F(TextWindows, StayWithEverythingWhenSavingFails) {
    if (!runs_on_display())
        return;
    write("song.js", "var a;");
    jed* const x = open("song.js");
    ASSERT_NE(x, nullptr);
    type(x, "// ");
    // What has to hold after each failed or cancelled attempt: text, title, syntax and dirty flag
    // are as before, and so is the file on disk.
    const auto unchanged = [&] {
        EXPECT_EQ(text(x), "// var a;");
        EXPECT_EQ(x->title, "song.js"_sym);
        EXPECT_EQ(object_attr_getsym(x, "syntax"_sym), ".js"_sym);
        EXPECT_EQ(x->dirty, 1);
        EXPECT_EQ(read("song.js"), "var a;");
    };
    s_button = "Save";
    {
        // The disk is full only inside this block, so the later attempts can succeed. Closing
        // answers "Save", the writing fails, and the "Save As..." that follows leads to the save
        // dialog, which cancels. That makes one save dialog and a result of -1.
        FullDisk full(1);
        EXPECT_EQ(jwind_close(x->window), -1);
        // Makes sure that closing failed because of the full disk and not for some other reason.
        EXPECT_TRUE(full.happened());
    }
    EXPECT_NE(posted(), "");
    EXPECT_EQ(s_savedialogs, 1); // it may go elsewhere
    ASSERT_EQ(jwind_getcount(), 1);
    unchanged();
    // The folder does not exist. The name ends in .txt, so a window that took over the new name
    // before the writing succeeded would show it in its title and syntax.
    EXPECT_EQ((long)object_method(x, "saveto"_sym, "none/such.txt", (long)id()), -1);
    EXPECT_NE(posted(), "");
    unchanged();

    s_button = "Cancel";
    EXPECT_EQ(jwind_close(x->window), -1);
    unchanged();
    // With room on the disk again the same answer writes the text and closes the window, so the
    // failures before have not spoiled anything.
    s_button = "Save";
    EXPECT_EQ(jwind_close(x->window), 0);
    EXPECT_EQ(read("song.js"), "// var a;");
}

// The command hands a file to another program, after which its window closes, but not at once.
// Text typed in between exists nowhere else, so that window has to stay.
TEST_F(TextWindows, StayWithWhatIsTypedWhileAnotherProgramOpensTheFile) {
    if (!runs_on_display())
        return;
    workspace_initclass();
    // The script does nothing, which is enough, since only the windows matter here.
    const FakeOpener opener(*this, "#!/bin/sh\n");
    write("typed.txt", "a");
    write("left.txt", "b");
    jed* const typed = open("typed.txt");
    ASSERT_NE(typed, nullptr);
    command(typed, "openexternaleditor");
    // Typed after the command and before messages are handled, so the window becomes dirty while
    // its closing is still to come.
    type(typed, "!");
    jed* const left = open("left.txt");
    ASSERT_NE(left, nullptr);
    command(left, "openexternaleditor");
    EXPECT_TRUE(wait_until([] { return jwind_getcount() < 2; }));
    // The first window to go ends the wait above. Handling messages for longer gives the other one
    // the chance to close by mistake, which the next line would notice.
    handle_messages(200);
    ASSERT_EQ(jwind_getcount(), 1);
    EXPECT_EQ(newest(), typed);
    EXPECT_EQ(text(typed), "!a");
    // Frees the editor directly, which closes the window without a question about the typed text.
    object_free(typed);
}

// As rescue_begin's list of them, from which they would come back.
TEST_F(TextWindows, SayWhileACrashWouldTakeTheText) {
    if (!runs_on_display())
        return;
    write("verse.txt", "one");
    write("chorus.txt", "two");
    jed *const typed = open("verse.txt"), *const read = open("chorus.txt");
    ASSERT_TRUE(typed && read);
    type(typed, "more");
    // Looks only at the direct children of the frame and stops at the first message bar. A bar
    // that exists but is hidden counts as none.
    const auto bar = [](jed* x) -> MessageBarComponent* {
        for (juce::Component* const each : x->frame->getChildren())
            if (auto* const found = dynamic_cast<MessageBarComponent*>(each))
                return found->isVisible() ? found : nullptr;
        return nullptr;
    };
    // The text moves down when the bar appears above it, so its position shows whether the bar has
    // taken up room and given it back.
    const auto place = [](jed* x) { return text_editor(x).getAnnotationComponent().getY(); };
    const int top = place(typed);
    // A FullDisk works for the thread that makes it, and the rescue copies are written on another
    // one. It is therefore made and destroyed by jobs on that thread, and is static because it has
    // to last beyond this call.
    const auto fill_disk = [](bool full) {
        static std::unique_ptr<FullDisk> disk; // of the thread that writes
        writing_add([full] { disk = full ? std::make_unique<FullDisk>(1) : nullptr; });
    };
    rescue_begin();
    fill_disk(true);
    type(typed, "more");
    // The comma first runs what waits in the queue and then looks for the bar. Without that step
    // on each turn the news from the writing thread would never reach the window.
    EXPECT_TRUE(wait_until([&] { return sysqelem_dequeue(), bar(typed) != nullptr; }));
    EXPECT_FALSE(bar(read)); // which has nothing to lose
    EXPECT_GT(place(typed), top);
    // Nothing more is typed after this. The warning has to go by itself once a copy can be written
    // again.
    fill_disk(false);
    EXPECT_TRUE(wait_until([&] { return sysqelem_dequeue(), !bar(typed); }));
    EXPECT_EQ(place(typed), top);
    rescue_end();
    posted();
}

// The file changes on disk while the window holds unsaved text. Saving must ask first, and after
// "Replace" the window's own version is the known one, so the next save has nothing to ask.
TEST_F(TextWindows, AskBeforeTheyReplaceWhatSomebodyElseWrote) {
    if (!runs_on_display())
        return;
    write("verse.txt", "one");
    jed* const x = open("verse.txt");
    ASSERT_NE(x, nullptr);
    type(x, "mine ");
    // Writes past the editor, as another program would.
    write("verse.txt", "theirs");
    s_asked.clear();
    s_button = "Cancel";
    // Cancelling counts as not saved: the result is -1, the other text stays on disk, and the
    // window stays dirty.
    EXPECT_EQ(jwind_save(x->window), -1);
    EXPECT_EQ(s_asked, "verse.txt was changed by another program. Replace it?");
    EXPECT_EQ(read("verse.txt"), "theirs");
    EXPECT_EQ(x->dirty, 1);
    s_button = "Replace";
    EXPECT_EQ(jwind_save(x->window), 0);
    EXPECT_EQ(read("verse.txt"), "mine one");
    s_asked.clear();
    type(x, "and ");
    EXPECT_EQ(jwind_save(x->window), 0);
    EXPECT_EQ(s_asked, ""); // once
    object_free(x);
}

// One window saves over the file that another one shows. The text of the second is then on no
// disk, so it must count as unsaved although nobody has typed in it.
TEST_F(TextWindows, AskWhenTheyCloseWhoseFileAnotherOneReplaced) {
    if (!runs_on_display())
        return;
    write("chorus.txt", "one");
    write("verse.txt", "two");
    jed *const x = open("chorus.txt"), *const other = open("verse.txt");
    ASSERT_TRUE(x && other);
    EXPECT_EQ((long)object_method(x, "saveto"_sym, "verse.txt", (long)id()), 0);
    EXPECT_EQ(x->dirty, 0);
    EXPECT_EQ(other->dirty, 1);
    type(other, "!");
    // Undo brings back exactly the text that was read. That would normally mean clean, but the
    // file no longer holds this text, so the window has to stay dirty.
    command(other, "undo");
    EXPECT_EQ(other->dirty, 1);
    s_asked.clear();
    s_button = "Cancel";
    EXPECT_EQ(jwind_close(other->window), -1);
    EXPECT_EQ(s_asked, "Save changes to verse.txt before closing?");
    // Saving asks about the other window, while closing asked the usual question. Both are
    // cancelled, so "two" still exists only in this window.
    EXPECT_EQ(jwind_save(other->window), -1);
    EXPECT_EQ(s_asked, "verse.txt was saved by another window. Replace it?");
    // A new name replaces nobody's text, so this needs no answer although s_button still says
    // "Cancel". Afterwards both windows are clean and can be closed without a question.
    EXPECT_EQ((long)object_method(other, "saveto"_sym, "bridge.txt", (long)id()), 0);
    EXPECT_EQ(read("bridge.txt"), "two");
    EXPECT_EQ(other->dirty, 0);
    EXPECT_EQ(x->dirty, 0);
    EXPECT_EQ(jwind_closeall(nullptr), 0);
}

// Their text belongs to the version that they have read.
TEST_F(TextWindows, AskBeforeTheyReplaceWhatWasWrittenAfterACrash) {
    if (!runs_on_display())
        return;
    // The real function is in the table only for this test. The last line puts the former entry
    // back.
    const auto before = std::exchange(g_upcalls.jed_openfile, jed_openfile);
    for (const bool changed : {false, true}) {
        write("verse.txt", "one");
        jed* x = open("verse.txt");
        ASSERT_NE(x, nullptr);
        type(x, "mine ");
        // Takes the place of the record that outlasts a crash. It is filled while the editor is
        // open, and the 1 stands for the one editor that went into it.
        const Owned<_dictionary> kept(dictionary_new());
        EXPECT_EQ(openeditors_append(nullptr, kept.get()), 1);
        // Frees the editor without saving, as a crash would end it. Only the dictionary still has
        // "mine one".
        object_free(x);
        if (changed)
            write("verse.txt", "theirs");
        openeditors_restore(nullptr, kept.get());
        x = newest();
        ASSERT_NE(x, nullptr);
        EXPECT_EQ(text(x), "mine one");
        s_asked.clear();
        s_button = "Cancel";
        // If the file is as it was when first read, saving goes through in silence. If it has
        // changed since, saving asks and the cancel gives -1. A window that took the version found
        // on restoring for its own would overwrite "theirs" unasked.
        EXPECT_EQ(jwind_save(x->window), changed ? -1 : 0);
        EXPECT_EQ(s_asked, changed ? "verse.txt was changed by another program. Replace it?" : "");
        EXPECT_EQ(read("verse.txt"), changed ? "theirs" : "mine one");
        object_free(x);
    }
    g_upcalls.jed_openfile = before;
}

// A name with another ending changes the syntax, and the text is shown anew for it. Whatever the
// user sees or relies on must come through that: text, font, caret, focus and error marks.
TEST_F(TextWindows, ColourTheTextByTheNameUnderWhichItIsSaved) {
    if (!runs_on_display())
        return;
    write("notes.txt", "var total;\n");
    jed* const x = open("notes.txt");
    ASSERT_NE(x, nullptr);
    EXPECT_EQ(x->syntax, ps_);
    atom error, answer;
    atom_setobj(&error, parse(R"({"line": 1, "msg": "wrong"})"));
    object_method_typed(x, "seterror"_sym, 1, &error, &answer);
    object_free(atom_getobj(&error));
    type(x, "\n\n");
    const juce::Font font = code_editor(x).getFont();
    // The ending decides, in capitals or not, and a name without a dot has none. Endings without a
    // syntax stand between the others, so leaving a syntax is tried as well as taking one.
    const struct {
        const char *name, *syntax;
    } cases[] = {{"a.js", ".js"}, {"a.cp", ".cpp"}, {"a.lua", ".lua"}, {"a.genexpr", ".genexpr"},
                 {"a.h", ""},     {"js", ""},       {"A.JS", ".js"}};
    for (const auto& c : cases) {
        EXPECT_EQ((long)object_method(x, "saveto"_sym, c.name, (long)id()), 0);
        EXPECT_EQ(x->syntax, gensym(c.syntax)) << c.name;
        EXPECT_EQ(text(x), "\n\nvar total;\n");
        EXPECT_EQ(code_editor(x).getFont(), font);
        EXPECT_EQ(code_editor(x).getCaretPosition(), 2);
        EXPECT_TRUE(code_editor(x).hasKeyboardFocus(true));
        EXPECT_EQ(x->dirty, 0);
        const auto& annotations = text_editor(x).getAnnotationComponent().getAnnotations();
        ASSERT_EQ(annotations.size(), 1u);
        EXPECT_EQ(annotations[0]->getLine(), 3); // edits have moved it
    }
    // Filling the window again must not count as an edit, or undo could take the whole text away.
    EXPECT_FALSE(text_editor(x).getDocument().getUndoManager().canUndo());
    object_method_typed(x, "clearerrors"_sym, 0, nullptr, &answer);
    EXPECT_TRUE(text_editor(x).getAnnotationComponent().getAnnotations().empty());
    jwind_close(x->window);
}

// The owner here notes the messages it gets, and its fields decide how it answers. The text must
// reach it through edclose once per window, whether the window is closed or freed.
TEST_F(TextWindows, GiveTheTextBackToTheirOwnerOnce) {
    if (!runs_on_display())
        return;
    textowner* const owner = textowner_new();
    owner->syntax = ".lua"_sym;
    const auto close = [](jed* x) { return jwind_close(x->window); };
    {
        jed* const x = open_for(owner);
        EXPECT_FALSE(x->visible);
        object_method(x, "settext"_sym, "one", nullptr);
        EXPECT_EQ(x->syntax, ".lua"_sym);
        EXPECT_EQ(close(x), 0); // nothing to ask
        EXPECT_EQ(heard_by(owner), "edclose one");
    }
    jed* x = open_for(owner);
    object_method(x, "settext"_sym, "two", nullptr);
    object_attr_setsym(x, "title"_sym, "mine"_sym);
    type(x, "+");
    // With this answer the owner keeps the window open: closing gives -1, and no edclose is sent.
    owner->okclose = 4; // stay
    EXPECT_EQ(close(x), -1);
    EXPECT_EQ(heard_by(owner), "okclose 0");
    // Now the owner does the saving itself. It gets the name and the text, and the editor must not
    // write the file, which is why reading it gives "(none)". The editor still becomes clean and
    // reports with eddidsave.
    owner->saves = 1;
    EXPECT_EQ((long)object_method(x, "saveto"_sym, "taken.txt", (long)id()), 0);
    EXPECT_EQ(heard_by(owner), "edsave taken.txt +two\neddidsave taken.txt");
    EXPECT_EQ(read("taken.txt"), "(none)");
    EXPECT_EQ(x->dirty, 0);
    // Makes the text dirty again, so that the missing question below means something. The caret is
    // still behind the first "+", hence "++two".
    type(x, "+");
    x->scratch = 1;
    owner->okclose = -1;
    s_asked.clear();
    EXPECT_EQ(close(x), 0);
    EXPECT_EQ(s_asked, "");
    EXPECT_EQ(heard_by(owner), "okclose 3\nedclose ++two");

    // Commands go to the owner first.
    x = open_for(owner);
    object_method(x, "settext"_sym, "three", nullptr);
    // While the owner takes the command over, the editor must do nothing, so the selection stays
    // "0-0". When it does not, the editor goes on and selects the five letters. The owner hears
    // the command both times.
    owner->takesover = "selectall"_sym;
    command(x, "selectall");
    EXPECT_EQ(selected(x), "0-0");
    owner->takesover = nullptr;
    command(x, "selectall");
    EXPECT_EQ(selected(x), "0-5");
    EXPECT_EQ(heard_by(owner), "selectall\nselectall");
    // Freeing sends edclose too. The editor therefore has to go before its owner, which must still
    // be there to receive it.
    object_free(x);
    EXPECT_EQ(heard_by(owner), "edclose three");
    object_free(owner);
}

// It has no file, and needs none.
TEST_F(TextWindows, SaveWhatAnObjectHoldsIntoTheObject) {
    if (!runs_on_display())
        return;
    textowner* const owner = textowner_new();
    jed* const x = open_for(owner);
    x->scratch = 1;
    type(x, "+");
    // The owner takes the text with taketext, no name is involved, and the editor counts as saved.
    EXPECT_EQ(jwind_save(x->window), 0);
    EXPECT_EQ(heard_by(owner), "taketext");
    EXPECT_EQ(x->dirty, 0);
    object_free(x);
    object_free(owner);
}

TEST_F(TextWindows, FindForthAndBackAndRoundTheEnd) {
    if (!runs_on_display())
        return;
    auto* const x = (jed*)jed_new(nullptr, 0);
    // The positions used below count "\r" and "\n" as one each. "Key" is at 2-5, "key" at 9-12 and
    // "KEY" at 18-21, so the search has to ignore case to find all three.
    object_method(x, "settext"_sym, "a Key, a key;\r\nno KEY", "utf-8"_sym);
    command(x, "find");
    FindComponent& bar = x->frame->getFindBar();
    EXPECT_TRUE(bar.isVisible());
    bar.setFindText("key");
    // Pairs of a command and the selection that it must leave. Going forth from 18-21 comes round
    // to 2-5, and going back from 2-5 comes round to 18-21.
    const char* const steps[] = {"findnext", "2-5",      "findnext", "9-12",     "findnext",
                                 "18-21",    "findnext", "2-5",      "findprev", "18-21",
                                 "findprev", "9-12",     "findprev", "2-5"};
    for (size_t i = 0; i < std::size(steps); i += 2) {
        command(x, steps[i]);
        EXPECT_EQ(selected(x), steps[i + 1]) << i;
    }
    // The steps end at 2-5, so Next must select 9-12 and Prev return to 2-5. The buttons and the
    // commands share one search.
    for (const auto& [button, found] : {std::pair("Next", "9-12"), {"Prev", "2-5"}}) {
        ASSERT_TRUE(press_button(button, &bar));
        handle_messages();
        EXPECT_EQ(selected(x), found) << button;
    }
    auto* const field = find_within<juce::TextEditor>(bar);
    ASSERT_NE(field, nullptr);
    // Return in the field finds the next one, from 2-5 to 9-12.
    field->keyPressed(juce::KeyPress(juce::KeyPress::returnKey));
    handle_messages();
    EXPECT_EQ(selected(x), "9-12");
    bar.setFindText("nowhere");
    // A text that is not found leaves the selection where it was.
    command(x, "findnext");
    EXPECT_EQ(selected(x), "9-12");
    field->keyPressed(juce::KeyPress(juce::KeyPress::escapeKey));
    handle_messages();
    EXPECT_FALSE(bar.isVisible());

    // Lines count from 1. The first one takes 13 letters and two for "\r\n", so the second starts
    // at 15.
    object_method(x, "selectline"_sym, 2L);
    EXPECT_EQ(selected(x), "15-21");
    // Turns "\r\n" into "\n" as an edit of its own, which a single undo takes back.
    object_method(x, "normalize"_sym);
    EXPECT_EQ(text(x), "a Key, a key;\nno KEY");
    command(x, "undo");
    EXPECT_EQ(text(x), "a Key, a key;\r\nno KEY");
    object_free(x);
}

TEST_F(TextWindows, OfferTheCommandsThatCanBeUsed) {
    if (!runs_on_display())
        return;
    write("file.txt", "text");
    jed* const x = open("file.txt");
    auto* const untitled = (jed*)jed_new(nullptr, 1);
    // Asks for a fixed list of commands and joins the names of those that the editor says can be
    // used. "lock" is among them as one that a text window should not offer.
    const auto offered = [](jed* x) {
        std::string all;
        for (const char* name : {"cut", "copy", "clr", "selectall", "showinfinder", "windsave",
                                 "undo", "redo", "find", "findnext", "showfontpanel", "lock"})
            if (object_method(x, "updatecommand"_sym, gensym(name), nullptr))
                all += std::string(name) + " ";
        return all;
    };
    // Without a selection there is nothing to cut, copy or clear, and without edits nothing to
    // undo or redo. The new text also lacks showinfinder, because it has no file to show.
    EXPECT_EQ(offered(untitled), "selectall windsave find findnext showfontpanel ");
    EXPECT_EQ(offered(x), "selectall showinfinder windsave find findnext showfontpanel ");
    command(x, "selectall");
    command(x, "clr");
    EXPECT_EQ(text(x), "");
    // Takes back the only edit, so redo becomes available and undo does not. The selection made
    // next adds cut, copy and clr.
    command(x, "undo");
    command(x, "selectall");
    EXPECT_EQ(offered(x),
              "cut copy clr selectall showinfinder windsave redo find findnext showfontpanel ");
    object_free(untitled);
    object_free(x);
}

TEST_F(TextWindows, HaveButtonsForCommands) {
    if (!runs_on_display())
        return;
    read_interface();
    auto* const x = (jed*)jed_new(nullptr, 0);
    // Looks through the parts of the frame for a button with this title, but only in bars 32 high,
    // so that buttons of other parts are not taken for those of the toolbar.
    const auto button = [x](const char* title) -> juce::Button* {
        for (juce::Component* const part : x->frame->getChildren())
            for (juce::Component* const each : part->getChildren())
                if (auto* const found = dynamic_cast<juce::Button*>(each);
                    found && found->getTitle() == title && part->getHeight() == 32)
                    return found;
        return nullptr;
    };
    for (const char* title : {"Save", "Undo", "Redo", "Find", "Open in Other Editor"})
        ASSERT_NE(button(title), nullptr) << title;
    // The button must start within the last 32 pixels, which puts it at the right end of the bar.
    EXPECT_GT(button("Open in Other Editor")->getX(), x->frame->getWidth() - 32);
    // The buttons follow the state of the text with a delay, so their state is waited for instead
    // of read at once.
    EXPECT_TRUE(wait_until([&] { return !button("Undo")->isEnabled(); }));
    EXPECT_FALSE(button("Open in Other Editor")->isEnabled());
    type(x, "typed");
    EXPECT_TRUE(wait_until([&] { return button("Undo")->isEnabled(); }));
    // triggerClick only posts the click, so its effect also has to be waited for.
    button("Undo")->triggerClick();
    EXPECT_TRUE(wait_until([&] { return text(x).empty() && button("Redo")->isEnabled(); }));
    button("Find")->triggerClick();
    EXPECT_TRUE(wait_until([&] { return x->frame->getFindBar().isVisible(); }));
    object_free(x);
}

TEST_F(TextWindows, ShowWhichButtonIsUnderTheMouseAndWhichIsPressed) {
    if (!runs_on_display())
        return;
    read_interface();
    load_theme("default.zubtheme");
    auto* const x = (jed*)jed_new(nullptr, 0);
    // Gives the buttons time to take on their states before they are sorted into enabled and
    // disabled.
    handle_messages(30);
    int enabled = 0, disabled = 0;
    for (juce::Component* const bar : x->frame->getChildren())
        for (juce::Component* const each : bar->getChildren())
            if (dynamic_cast<juce::Button*>(each) && bar->isVisible() && bar->getHeight() == 32) {
                SCOPED_TRACE(each->getTitle());
                expect_touched(*each);
                ++(each->isEnabled() ? enabled : disabled);
            }
    // Without these counts the test would also pass if the loop found no buttons, or only those of
    // one state.
    EXPECT_GT(enabled, 0);
    EXPECT_GT(disabled, 0);
    object_free(x);
}

TEST_F(TextWindows, OpenWithTheLastFontAndAtTheLastPlace) {
    if (!runs_on_display())
        return;
    auto* const first = (jed*)jed_new(nullptr, 1);
    auto* const other = (jed*)jed_new(nullptr, 1);
    object_attr_setsym(first, "title"_sym, "notes"_sym);
    object_attr_setfloat(first, "fontsize"_sym, 20);
    // The preferences must be defined before a window can store its font in them.
    m_obj_init();
    for (const char* const name : {"jed_fontname", "jed_fontsize"})
        preferences_define(name, "atom", nullptr, nullptr, nullptr, 0, nullptr, nullptr, 0);
    // The listener collects the names of the preferences that report a change.
    std::string told; // else a crash would take it
    Listener listener([&](symbol* message, void*, void* data) {
        if (message == "attr_modified"_sym)
            told += std::string(((symbol*)object_method(data, "getname"_sym))->name) + " ";
    });
    listener.attach("zub"_sym->thing);
    // Makes the font of the first window the one for later windows. Windows that are already open
    // keep theirs, so the other one stays at 12.
    object_method(first, "fontinfochanged"_sym);
    EXPECT_EQ(told, "jed_fontname jed_fontsize ");
    EXPECT_EQ(object_attr_getfloat(other, "fontsize"_sym), 12);
    const double place[] = {300, 200, 350, 250};
    object_attr_setdouble_array(first, "rect"_sym, 4, place);
    // Closing keeps the place under the title "notes". The new window further down gets it back
    // when it is given that title.
    object_method(first, "close"_sym);
    object_method(other, "saveto"_sym, "other.js", (long)id()); // shows its text anew
    EXPECT_EQ(other->syntax, ".js"_sym);

    auto* const next = (jed*)jed_new(nullptr, 1);
    EXPECT_EQ(next->fontsize, 20);
    // The other window has been filled anew for its syntax since the default became 20. It must
    // still have its own smaller font, which the heights of the lines show.
    EXPECT_EQ(code_editor(next).getLineHeight() > code_editor(other).getLineHeight(), true);
    object_attr_setsym(next, "title"_sym, "notes"_sym);
    double rect[4] = {};
    object_attr_getdouble_array(next, "rect"_sym, 4, rect);
    for (int i = 0; i < 4; ++i)
        EXPECT_EQ(rect[i], place[i]);
    object_free(next);
    object_free(other);
}

// Whatever messages change while it is open stays, and all boxes of a name share it.
TEST_F(TextWindows, ChangeInDictionariesOnlyWhatWasTyped) {
    if (!runs_on_display())
        return;
    _jpatcher* const patcher = new_patcher();
    _jbox *const one = new_box(patcher, "newobj", R"({"text": "dict shared"})"),
                 *const two = new_box(patcher, "newobj", R"({"text": "dict shared"})");
    // One digit for each key from a to d, with 0 for a missing one, since value then keeps its
    // start. "2110" means a is 2, b and c are 1, and d does not exist. The dictionary is retained
    // only while it is read.
    const auto contents = [] {
        _dictionary* const d = dictobj_findregistered_retain("shared"_sym);
        std::string all;
        for (const char* key : {"a", "b", "c", "d"}) {
            long value = 0;
            dictionary_getlong(d, gensym(key), &value);
            all += std::to_string(value);
        }
        dictobj_release(d);
        return all;
    };
    for (const char* const message : {"set a 1", "set b 1", "set c 1"})
        send_text(one->firstin, 0, message);
    object_method(one->firstin, "dblclick"_sym);
    // Both boxes name the same dictionary, so the second double click must not open another
    // window.
    object_method(two->firstin, "dblclick"_sym);
    ASSERT_EQ(jwind_getcount(), 1);
    // Changes the dictionary behind the open window, whose text still says that a is 1.
    send_text(two->firstin, 0, "set a 2");
    const auto save = [=] { // as the patcher does: its objects take what is typed
        const sysmem_handle text = sysmem_newhandle(0);
        object_method(patcher, "savetohandle"_sym, text);
        sysmem_freehandle(text);
    };
    save();
    // Nothing was typed, so the older text in the window must not bring back a as 1.
    EXPECT_EQ(contents(), "2110");
    EXPECT_EQ(object_attr_getchar(one->firstin, "embed"_sym), 0); // nobody has typed
    code_editor(newest()).selectAll();
    // Only the differences from the text first shown count. There a was 1 and still is, so it
    // keeps the 2 from the message. b goes from 1 to 3, c is gone, and d is new, which makes
    // "2304".
    type(newest(), R"({"a": 1, "b": 3, "d": 4})");
    save();
    EXPECT_EQ(contents(), "2304");
    // Once more a message after the last save. Closing without further typing must keep the 5.
    send_text(two->firstin, 0, "set b 5");
    EXPECT_EQ(jwind_close(newest()->window), 0);
    EXPECT_EQ(contents(), "2504");
    object_method(one->firstin, "dblclick"_sym);
    ASSERT_EQ(jwind_getcount(), 1);
    // Goes to the second box although the window was opened by the first: they share it.
    send_text(two->firstin, 0, "wclose");
    EXPECT_EQ(jwind_getcount(), 0);
    object_free(patcher);
    posted();
}

TEST_F(TextWindows, EditDictionaries) {
    if (!runs_on_display())
        return;
    _jpatcher* const patcher = new_patcher();
    _jbox* const box = new_box(patcher, "newobj", R"({"text": "dict words"})");
    symbol* name = "words"_sym;
    // The start of -1 tells a missing entry apart from every value that the test expects.
    const auto value = [&] {
        _dictionary* const d = dictobj_findregistered_retain(name);
        long a = -1;
        dictionary_getlong(d, "a"_sym, &a);
        dictobj_release(d);
        return a;
    };
    // The columns are the typed text, the button that answers the question, the result of closing,
    // and the value left in the dictionary. Text that cannot be parsed never changes the
    // dictionary: the 5 of the first row stays, whether the window is kept open or the changes are
    // dropped.
    const struct {
        const char *text, *button;
        long result, value;
    } cases[] = {
        {"{\"a\": 5}", "", 0, 5},
        {"{\"a\": ", "Stop and Fix Problem", -1, 5},
        {"{\"a\": ", "Discard Changes and Continue", 0, 5},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.button);
        object_method(box->firstin, "dblclick"_sym);
        jed* const x = newest();
        ASSERT_NE(x, nullptr);
        EXPECT_EQ(x->syntax, ".js"_sym);
        EXPECT_TRUE(x->visible);
        code_editor(x).selectAll();
        type(x, c.text);
        s_button = c.button;
        EXPECT_EQ(jwind_save(x->window) != 0, *c.button != 0); // the question comes all the same
        EXPECT_EQ(x->dirty != 0, *c.button != 0);
        EXPECT_EQ(jwind_close(x->window), c.result);
        EXPECT_EQ(value(), c.value);
        // "Stop and Fix Problem" keeps the window open. It is freed here so that the next row
        // starts without windows.
        if (c.result)
            object_free(x);
        EXPECT_EQ(jwind_getcount(), 0);
    }

    // In a message "$5" would stand for an argument. In a value it is plain text, and the window
    // must show it unchanged.
    send_text(box->firstin, 0, "set price \"$5 off\"");
    object_method(box->firstin, "dblclick"_sym);
    EXPECT_NE(text(newest()).find("\"price\" : \"$5 off\""), std::string::npos);
    EXPECT_EQ(jwind_close(newest()->window), 0);

    // Nothing is left to ask about once the text is in a file.
    for (const bool valid : {false, true}) {
        object_method(box->firstin, "dblclick"_sym);
        jed* const x = newest();
        ASSERT_NE(x, nullptr);
        code_editor(x).selectAll();
        type(x, valid ? "{\"a\": 7}" : "{\"a\": ");
        posted();
        // The file is written even if the text is no dictionary. That is only posted, not asked,
        // and the value stays 5. Valid text also goes into the dictionary, as 7.
        EXPECT_EQ((long)object_method(x, "saveto"_sym, "words.json", (long)id()), 0);
        EXPECT_EQ(posted(), valid ? "" : "unable to parse dictionary from the editor window");
        EXPECT_EQ(jwind_close(x->window), 0);
        EXPECT_EQ(value(), valid ? 7 : 5);
    }

    // What is typed later would come back from there as it was.
    object_attr_setchar(box->firstin, "embed"_sym, 0);
    // The question is about words.json only, and the dictionary takes what was typed either way.
    // "Save" puts 8 into both. After "Don't Save" the dictionary has 9 and the file still has 8.
    for (const bool saves : {true, false}) {
        object_method(box->firstin, "dblclick"_sym);
        jed* const x = newest();
        ASSERT_NE(x, nullptr);
        code_editor(x).selectAll();
        type(x, saves ? "{\"a\": 8}" : "{\"a\": 9}");
        s_asked.clear();
        s_button = saves ? "Save" : "Don't Save";
        EXPECT_EQ(jwind_close(x->window), 0);
        EXPECT_EQ(s_asked, "Save changes to words.json before closing?");
        EXPECT_EQ(value(), saves ? 8 : 9);
        EXPECT_EQ(read("words.json"), "{\"a\": 8}");
    }

    // Each file has the form that its name says.
    load_external("yaml");
    object_method(box->firstin, "dblclick"_sym);
    code_editor(newest()).selectAll();
    // What is typed is in JSON, but the ending .yaml decides how it is written. The dictionary
    // gets the same value from it.
    type(newest(), "{\"a\": 8}");
    EXPECT_EQ((long)object_method(newest(), "saveto"_sym, "words.yaml", (long)id()), 0);
    EXPECT_EQ(jwind_close(newest()->window), 0);
    EXPECT_NE(read("words.yaml").find("a: 8"), std::string::npos) << read("words.yaml");
    EXPECT_EQ(value(), 8);
    object_free(patcher);
    posted();
}

// An owner may show the window itself, and then knows where it stands.
TEST_F(TextWindows, StandWhereTheirOwnersSay) {
    if (!runs_on_display())
        return;
    // The functions given to the owner are lambdas turned into plain pointers, which cannot
    // capture, so what they note has to be static.
    static std::string told;
    textowner* const owner = textowner_new();
    jed* const x = open_for(owner);
    const double place[] = {210, 220, 330, 240}, other[] = {15, 25, 300, 200};
    const auto set = [x](const char* name, const double* values) {
        object_attr_setdouble_array(x, gensym(name), 4, (double*)values);
    };
    const auto places = [x] { return describe(x, "rect") + ", " + describe(x, "windowrect"); };
    set("rect", place);
    // As long as the owner has no say, both attributes stand for the same place, and setting one
    // moves the other.
    EXPECT_EQ(places(), "f210 f220 f330 f240, f210 f220 f330 f240");
    set("windowrect", other);
    EXPECT_EQ(places(), "f15 f25 f300 f200, f15 f25 f300 f200");
    // A rectangle with three numbers is ignored as a whole, so not even the first three may take
    // effect.
    object_attr_setdouble_array(x, "rect"_sym, 3, (double*)place); // one is missing
    EXPECT_EQ(places(), "f15 f25 f300 f200, f15 f25 f300 f200");
    // Adds a method while the window already exists. The editor must therefore look for it when it
    // needs an answer, not once at the start.
    const auto answer = [owner](const char* message, method function) {
        object_addmethod(owner, function, message, ATYPE_CANT, 0);
    };
    answer(
        "getrect", (method) + [](void*, void*, _rect* r) {
            return *r = {1, 2, 3, 4}, 1L;
        });
    // An answer to getrect alone serves for both attributes. Once getwindowrect is answered too,
    // each has its own.
    EXPECT_EQ(places(), "f1 f2 f3 f4, f1 f2 f3 f4");
    answer(
        "getwindowrect", (method) + [](void*, void*, _rect* r) {
            return *r = {5, 6, 7, 8}, 1L;
        });
    EXPECT_EQ(places(), "f1 f2 f3 f4, f5 f6 f7 f8");
    answer(
        "setrect", (method) + [](void*, void*, const _rect* r) {
            return told += "rect " + std::to_string((int)r->x) + ", ", 1L;
        });
    answer(
        "setwindowrect", (method) + [](void*, void*, const _rect* r) {
            return told += "window " + std::to_string((int)r->width) + ", ", 1L;
        });
    set("rect", place);
    set("windowrect", other);
    // The places now go to the owner. 210 is the x of the first rectangle and 300 the width of the
    // second, so the two cannot have been mixed up.
    EXPECT_EQ(std::exchange(told, {}), "rect 210, window 300, ");
    object_free(x);
    object_free(owner);
}

TEST_F(TextWindows, AnswerWhoeverUsesThem) {
    if (!runs_on_display())
        return;
    textowner* const owner = textowner_new();
    jed* const x = open_for(owner);
    object* window = nullptr;
    EXPECT_EQ(object_method(x, "getwind"_sym, &window), x->window);
    EXPECT_EQ(window, x->window);
    EXPECT_EQ(object_method(x, "getwind"_sym, nullptr), x->window);
    EXPECT_EQ(object_method(x, "getowner"_sym), owner);
    // Starts with a value that is no answer, so that the 0 must have been written by the message.
    t_pathid path = -5;
    EXPECT_EQ((long)object_method(x, "getpath"_sym, &path), 0);
    EXPECT_EQ(path, 0);
    EXPECT_NE((long)object_method(x, "getpath"_sym, nullptr), 0);
    EXPECT_EQ(describe(x, "filepath"), "s");
    // The message sets title, file name and folder together, without reading a file.
    object_method(x, "filename"_sym, "song.lua", (long)id());
    EXPECT_EQ(describe(x, "title") + " " + describe(x, "filename"), "ssong.lua ssong.lua");
    EXPECT_NE(describe(x, "filepath"), "s");
    object_method(x, "getpath"_sym, &path);
    EXPECT_EQ(path, id());

    // Without a named encoding, bytes that are valid UTF-8 are taken as such and others as Mac
    // Roman. A named encoding is binding: "caf\x8e" is refused as UTF-8, and the text stays
    // "before".
    const struct {
        const char *text, *encoding, *shown;
        bool refused;
    } texts[] = {
        {"caf\x8e", nullptr, "caf\xc3\xa9", false},
        {"caf\x8e", "macroman", "caf\xc3\xa9", false},
        {"caf\xc3\xa9", nullptr, "caf\xc3\xa9", false},
        {"caf\xc3\xa9", "utf-8", "caf\xc3\xa9", false},
        {"caf\x8e", "utf-8", "before", true},
        {nullptr, "utf-8", "before", true},
    };
    for (const auto& c : texts)
        for (const char* const message : {"settext", "inserttext"}) {
            SCOPED_TRACE(message + std::string(" ") + (c.text ? c.text : "null"));
            // Puts back a known text and a clean state. With all of it selected, inserttext
            // replaces everything, so both messages must give the same text.
            object_method(x, "settext"_sym, "before", "utf-8"_sym);
            code_editor(x).selectAll();
            const long code = (long)object_method(x, gensym(message), c.text,
                                                  c.encoding ? gensym(c.encoding) : nullptr);
            EXPECT_EQ(code != 0, c.refused);
            EXPECT_EQ(text(x), c.shown);
            // Only inserttext, the one that starts with i, counts as an edit. settext leaves the
            // window clean.
            EXPECT_EQ(x->dirty != 0, !c.refused && *message == 'i');
            // A text that cannot be read is reported, a null one is refused in silence.
            EXPECT_EQ(posted() == "", !c.refused || !c.text);
        }

    object_method(x, "settext"_sym, "one\ntwo two\nthree", "utf-8"_sym);
    // The lines are at 0-3, 4-11 and 12-17. Numbers below 1 select the first line, and one past
    // the last leaves the caret at the end, 17.
    const std::pair<long, const char*> lines[] = {
        {2, "4-11"}, {0, "0-3"}, {-9, "0-3"}, {3, "12-17"}, {99, "17-17"}};
    for (const auto& [number, range] : lines) {
        object_method(x, "selectline"_sym, number);
        EXPECT_EQ(selected(x), range) << number;
    }
    // In these rows the selection ends at the second number minus the first, but not before the
    // start or past the text. 4 and 11 give 4-7, 5 and 6 give 5-5 because 1 lies before the start,
    // and 2 and 99 stop at 17.
    const std::tuple<long, long, const char*> ranges[] = {
        {0, 3, "0-3"}, {4, 11, "4-7"}, {5, 6, "5-5"}, {2, 99, "2-17"}};
    for (const auto& [start, end, range] : ranges) {
        object_method(x, "scroll"_sym, start, end);
        EXPECT_EQ(selected(x), range) << start << " " << end;
    }
    // An empty notice hides the bar again.
    object_method(x, "setnotice"_sym, "Nobody saves this.");
    EXPECT_TRUE(find_within<MessageBarComponent>(*x->frame)->isVisible());
    object_method(x, "setnotice"_sym, "");
    EXPECT_FALSE(find_within<MessageBarComponent>(*x->frame)->isVisible());
    object_attr_setchar(x, "visible"_sym, 1);
    EXPECT_TRUE(jwind_component(x->window)->isVisible() && x->visible);
    object_attr_setchar(x, "visible"_sym, 0);
    EXPECT_FALSE(jwind_component(x->window)->isVisible() || x->visible);
    object_free(x);
    object_free(owner);
}

TEST_F(TextWindows, OfferTheTypesOfTheirOwners) {
    if (!runs_on_display())
        return;
    textowner* const owner = textowner_new();
    jed* const x = open_for(owner);
    // Asks for the default type, the list and the extension, and puts them into one line: the
    // count, the extension, the default type and the last type offered. The list belongs to the
    // asker, who frees it.
    const auto types = [x] {
        uint32_t type = 0, *offered = nullptr;
        long count = 0;
        char extension[FILE_NAME_SIZE] = "";
        object_method(x, "getdeftype"_sym, &type);
        object_method(x, "gettypelist"_sym, &count, &offered);
        object_method(x, "getdefext"_sym, extension);
        std::string all = extension;
        for (const uint32_t each : {type, count ? offered[count - 1] : 0}) {
            all += ' ';
            // A type holds four letters in 32 bits, the first in the highest byte.
            for (int shift = 24; shift >= 0; shift -= 8)
                all += (char)(each >> shift & 255);
        }
        sysmem_freeptr(offered);
        return std::to_string(count) + " " + all;
    };
    EXPECT_EQ(types(), "1 .txt TEXT TEXT");
    const auto answer = [owner](const char* message, method function) {
        object_addmethod(owner, function, message, ATYPE_CANT, 0);
    };
    answer(
        "getdeftype", (method) + [](void*, uint32_t* type) { *type = filetype("luaS"); });
    answer(
        "getdefext", (method) + [](void*, char* extension) { strcpy(extension, ".lua"); });
    // The block comes from sysmem_newptr because whoever asks frees it with sysmem_freeptr.
    answer(
        "gettypelist", (method) + [](void*, long* count, uint32_t** offered) {
            *count = 2;
            *offered = (uint32_t*)sysmem_newptr(2 * sizeof(uint32_t));
            (*offered)[0] = filetype("TEXT");
            (*offered)[1] = filetype("luaB");
        });
    EXPECT_EQ(types(), "2 .lua luaS luaB");
    object_free(x);
    object_free(owner);
}

TEST_F(TextWindows, ShowWhatIsChosenAndWhatMessagesSay) {
    if (!runs_on_display())
        return;
    write("chosen.txt", "chosen");
    // The lambda below becomes a plain function pointer and cannot capture, so it finds folder and
    // name in statics.
    static t_pathid folder;
    static const char* chosen;
    folder = id();
    g_desktop.getfile = [](char* name, short* path, uint32_t*, const uint32_t*, long, short,
                           const char*, const char*) -> long {
        strcpy(name, chosen ? chosen : "");
        *path = folder;
        // Nonzero means cancelled, which is the case as long as no name is chosen.
        return !chosen;
    };
    jed_open(); // cancelled
    EXPECT_EQ(jwind_getcount(), 0);
    chosen = "chosen.txt";
    jed_open();
    ASSERT_EQ(jwind_getcount(), 1);
    EXPECT_EQ(text(newest()), "chosen");
    EXPECT_TRUE(newest()->visible);
    object_free(newest());

    binbuf* const messages = binbuf_new();
    atom atoms[] = {symbol_atom("play"), long_atom(2)};
    binbuf_insert(messages, nullptr, 2, atoms);
    jed_binbuf(messages);
    // Freed before the window is looked at, so the window must have a text of its own.
    object_free(messages);
    ASSERT_EQ(jwind_getcount(), 1);
    EXPECT_EQ(replaced(text(newest()), "\r", ""), "play 2;");
    // The text comes from no file and nobody has typed it, so the window has a made-up title and
    // is clean.
    EXPECT_TRUE(std::string(newest()->title->name).starts_with("Untitled"));
    EXPECT_TRUE(newest()->visible && !newest()->dirty);
    object_free(newest());
}

TEST_F(TextWindows, ClearInAStepOfItsOwn) {
    if (!runs_on_display())
        return;
    auto* const x = (jed*)jed_new(nullptr, 0);
    type(x, "one two");
    // Selects " two", so that the next command has something to clear.
    object_method(x, "scroll"_sym, 3L, 10L); // from 3 to 7
    command(x, "clr");
    type(x, " three");
    EXPECT_EQ(text(x), "one three");
    // Typing, clearing and typing again must be three steps. If clearing were joined to the typing
    // around it, undo would skip "one" or "one two".
    for (const char* const before : {"one", "one two", ""}) {
        command(x, "undo");
        EXPECT_EQ(text(x), before);
    }
    object_free(x);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

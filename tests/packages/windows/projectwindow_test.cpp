// What a user does in the window of a project: its rows, their menus, and what is said below them.
#include "app/zubobject.h"
#include "browser/search/filedatabase.h"
#include "files/types/filetype.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "packages/projects/messages.h"
#include "packages/windows/ProjectViewComponent.h"
#include "patcher/patcher.h"
#include "patcher/saving/recovery.h"
#include "patcher/views/openwindows.h"
#include "tests/support/folder.h"
#include "tests/support/keptdesktop.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/interface.h"
#include "tests/ui/support/menukeys.h"
#include "tests/view/support/view.h"
#include "ui/viewers/markup.h"
#include "ui/widgets/ClearableTextEditor.h"
#include "view/frame/PatcherFrameComponent.h"
#include "view/frame/SaveByNameComponent.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/fileformat.h"
#include "zub/jbox.h"
#include "zub/menu.h"
#include "zub/nametab.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/preferences.h"
#include "zub/qelem.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <functional>

// Acts on the window of a small project on disk with clicks, keys, drops and commands, and checks
// the rows, the text below them, the project's contents and the files that result. open_project
// writes the folder song, loads it and keeps the project in x, from which the helpers reach the
// tree, the details text and the marks. Clicks, drops and commands can leave work for later that
// turn carries out, so a check made before it may see the old state. A test returns at once where
// there is no display, and otherwise closes its projects with project_free_open.
class ProjectWindow : public ViewTest, public TestFolder {
protected:
    // In a process of its own, with a display.
    void open_project() {
        read_interface();
        g_upcalls.zubdb_pathname_conform = zubdb_pathname_conform;
        // The contents written below name their kinds themselves. beat.wav, which a later test
        // drops in from outside, has no kind written down, and is expected among the audiofile
        // entries.
        fileformat_add(".wav"_sym, "WAVE"_sym, 0, ps_, "audiofile"_sym);
        project_init();
        if (!path_getcache())
            path_buildcache();
        // The box's text names voice.zubpat, which the project file doesn't list. That is what
        // makes voice an implicit dependency, found by reading what main.zubpat needs.
        write("song/patchers/main.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
            {"box": {"zubclass": "newobj", "id": "v", "text": "voice"}}]}})");
        write("song/patchers/voice.zubpat", R"({"patcher": {"fileversion": 1, "boxes": []}})");
        write("song/media/kick.wav", "kick");
        write("song/media/snare & hat.wav", "snare");
        // gone.wav is listed but was not written to disk, so it is the missing file. The "&" in
        // the other name has to be escaped where it is shown as markup.
        write("song/song.zubproj", R"({"name": "song", "readonly": 0, "contents": {
            "patchers": {"main.zubpat": {"kind": "patcher", "local": 1}},
            "media": {"kick.wav": {"kind": "audiofile", "local": 1},
                      "snare & hat.wav": {"kind": "audiofile", "local": 1},
                      "gone.wav": {"kind": "audiofile", "local": 1}}}})");
        x = project_load("song.zubproj", id("song"));
        ASSERT_TRUE(x);
        // Without this the project knows its listed contents, but voice.zubpat would not have been
        // looked for yet. The window is checked after a turn, not before.
        project_read_needs(x, 0);
        turn();
        ASSERT_TRUE(x->projectview);
        // Takes away what loading has posted.
        posted();
    }
    // Lets deferred work run: messages first, then twenty rounds of the scheduler's queue, then
    // messages again, since what the scheduler runs may send new ones.
    static void turn() {
        handle_messages(30);
        for (int i = 0; i < 20; ++i)
            sched_dequeue();
        handle_messages();
    }

    // Counts on the tree being the first child of the view's component.
    juce::TreeView& tree() const {
        auto* const component = ((_projectview*)x->projectview)->component->getComponent();
        return *dynamic_cast<juce::TreeView*>(component->getChildComponent(0));
    }
    // Searches depth first from the root and gives the first row whose unique name ends with the
    // given one, or null. So "hat.wav" is enough to find "snare & hat.wav", and a file shown in
    // two places is found at the upper one.
    juce::TreeViewItem* row(const char* name) const {
        // A std::function, because the lambda has to call itself by name.
        const std::function<juce::TreeViewItem*(juce::TreeViewItem*)> find =
            [&](juce::TreeViewItem* each) -> juce::TreeViewItem* {
            if (each->getUniqueName().endsWith(name))
                return each;
            for (int i = 0; i < each->getNumSubItems(); ++i)
                if (auto* const found = find(each->getSubItem(i)))
                    return found;
            return nullptr;
        };
        return find(tree().getRootItem());
    }
    // Hands a made-up mouse event straight to the row, past the tree. The place, 100 and 5, is the
    // same for any row, since the row is found by name and not by where it lies.
    void click(const char* name, juce::ModifierKeys::Flags button, int times = 1) const {
        juce::TreeViewItem* const item = row(name);
        ASSERT_TRUE(item) << name;
        const juce::Time now = juce::Time::getCurrentTime();
        const juce::Point<float> at(100, 5);
        const juce::MouseEvent event(juce::Desktop::getInstance().getMainMouseSource(), at, button,
                                     1, 0, 0, 0, 0, &tree(), &tree(), now, at, now, times, false);
        // The tree would select the row on a real click; here it must be done by hand. The second
        // argument deselects the other rows, so the details speak of this one alone.
        item->setSelected(true, true);
        item->itemClicked(event);
        // A double click reaches the row as a click first and then as a double click, with the
        // same event.
        if (times == 2)
            item->itemDoubleClicked(event);
        turn();
    }
    std::string details() const {
        const auto* const box = (_markup*)x->detailsbox;
        return box->text ? box->text : "";
    }
    // Runs the marked names together without a blank between them, so comparing the result with
    // one name also shows that nothing else is marked.
    std::string marked() const {
        std::string all;
        for (const auto& [lower, each] : x->parts->byname)
            if (each->marked)
                all += each->name->name;
        return all;
    }

    // Set by open_project, or by the test itself where it makes a project or opens one again.
    _project* x = nullptr;
};

TEST_F(ProjectWindow, TellsOfTheSelectedItem) {
    if (!runs_on_display())
        return;
    open_project();
    const std::string place = (folder / "song/").string();
    // What differs from row to row: the "&" comes out as &#0038;, a file that is gone has
    // "missing" in place of its path, patchers also say whether they open with the project, and an
    // implicit one offers the link to its parents.
    const struct {
        const char* name;
        std::string text;
    } cases[] = {
        {"kick.wav", "<b>kick.wav</b><br />Kind: <i>audiofile</i><br />Path: <i>" + place +
                         "media/kick.wav</i> (project folder)<br />"},
        {"hat.wav", "<b>snare &#0038; hat.wav</b><br />Kind: <i>audiofile</i><br />Path: <i>" +
                        place + "media/snare &#0038; hat.wav</i> (project folder)<br />"},
        {"gone.wav", "<b>gone.wav</b><br />Kind: <i>audiofile</i><br />Path: "
                     "<i><b>missing</b></i><br />"},
        {"main.zubpat", "<b>main.zubpat</b><br />Kind: <i>patcher</i><br />Path: <i>" + place +
                            "patchers/main.zubpat</i> (project folder)<br />Is <i>not</i> opened "
                            "on project load<br />"},
        {"voice.zubpat", "<b>voice.zubpat</b><br />Kind: <i>patcher</i><br />Path: <i>" + place +
                             "patchers/voice.zubpat</i> (project folder)<br /><i>Implicit</i> "
                             "dependency [<showparents>show parent(s)</showparents>]<br />Is "
                             "<i>not</i> opened on project load<br />"},
    };
    for (const auto& c : cases) {
        click(c.name, juce::ModifierKeys::leftButtonModifier);
        EXPECT_EQ(details(), c.text);
    }
    // The link marks the patcher that needs it, until something else is selected.
    object_method(x->detailsbox, "action"_sym, "showparents");
    // voice.zubpat is still selected from the last case, and main.zubpat is so far the one patcher
    // with a box that names it.
    EXPECT_EQ(marked(), "main.zubpat");
    click("kick.wav", juce::ModifierKeys::leftButtonModifier);
    EXPECT_EQ(marked(), "");

    // It stays where it was among the patchers that need it.
    write("song/patchers/second.zubpat", read("song/patchers/main.zubpat"));
    // The copy of main.zubpat needs voice.zubpat too, so once the needs are read again voice has a
    // row below both patchers.
    project_add_file(x, "second.zubpat", id("song/patchers"), nullptr, nullptr);
    project_read_needs(x, 0);
    turn();
    ASSERT_EQ(row("second.zubpat")->getNumSubItems(), 1);
    // Taken as a child of its parent, since row("voice.zubpat") would give whichever of the two
    // rows comes first.
    row("second.zubpat")->getSubItem(0)->setSelected(true, true);
    object_method(x->detailsbox, "action"_sym, "showparents");
    turn();
    EXPECT_TRUE(row("second.zubpat")->getSubItem(0)->isSelected());

    // Nothing is said of what isn't shown.
    EXPECT_NE(details(), "");
    // The selected row, voice.zubpat, doesn't match "kick" and is filtered out. The check above
    // makes sure that there was a text to lose.
    object_method(x, "performsearch"_sym, "kick");
    turn();
    EXPECT_EQ(details(), "");
    project_free_open();
}

TEST_F(ProjectWindow, ChangesWhatTheProjectHolds) {
    if (!runs_on_display())
        return;
    open_project();
    const int down = juce::KeyPress::downKey, enter = juce::KeyPress::returnKey;
    // Names in the order in which the project keeps them, parted by commas, so that the place of a
    // dropped file can be checked as well.
    const auto names = [this](const char* category) {
        std::string all;
        for (symbol* each :
             keys_of(project_category_to_dict(x, project_find_cat(gensym(category)))))
            all += std::string(all.empty() ? "" : ", ") + each->name;
        return all;
    };
    // The keys are given before the click, because it is the click that opens the menu they are
    // meant for.
    type({down, enter}); // nothing else can be chosen for a file that is gone
    click("gone.wav", juce::ModifierKeys::rightButtonModifier);
    EXPECT_EQ(names("audiofile"), "kick.wav, snare & hat.wav");
    EXPECT_FALSE(row("gone.wav"));
    // The fourth entry makes the patcher open with its project: the text goes from "Is <i>not</i>
    // opened on project load" to "Is opened on project load".
    type({down, down, down, down, enter});
    click("main.zubpat", juce::ModifierKeys::rightButtonModifier);
    EXPECT_NE(details().find("Is opened on project load"), std::string::npos) << details();

    // Dragged to another place, and dropped from outside before it.
    juce::TreeViewItem* const media = row("media");
    // The row itself says what is dragged. A void description would mean that it can't be dragged
    // at all.
    const juce::DragAndDropTarget::SourceDetails drag(row("hat.wav")->getDragSourceDescription(),
                                                      &tree(), {});
    ASSERT_FALSE(drag.description.isVoid());
    EXPECT_TRUE(media->isInterestedInDragSource(drag));
    // An audio file has no place among the patchers, so that row turns the drag down.
    EXPECT_FALSE(row("patchers")->isInterestedInDragSource(drag));
    // Index 0 puts the file before the first row: "kick, snare" becomes "snare, kick".
    media->itemDropped(drag, 0);
    turn();
    EXPECT_EQ(names("audiofile"), "snare & hat.wav, kick.wav");
    write("loops/beat.wav", "beat");
    write("loops/notes.txt", "notes");
    const juce::String beat = (folder / "loops/beat.wav").string(),
                       notes = (folder / "loops/notes.txt").string();
    // The row is looked up again after a turn, as an older pointer would dangle if the tree had
    // made its rows anew. One file of another kind is enough for media to refuse the whole drag.
    EXPECT_TRUE(row("media")->isInterestedInFileDrag({beat}));
    EXPECT_FALSE(row("media")->isInterestedInFileDrag({beat, notes}));
    // Index 1 lies between the two files there are, so beat.wav comes out second of three.
    row("media")->filesDropped({beat}, 1);
    turn();
    EXPECT_EQ(names("audiofile"), "snare & hat.wav, beat.wav, kick.wav");
    // The root takes any kind. beat.wav is in this folder as well but is in the project already,
    // and the list after the deletion below shows it once.
    tree().getRootItem()->filesDropped({(folder / "loops").string()}, 0); // a whole folder
    turn();
    EXPECT_EQ(names("textfile"), "notes.txt");

    click("kick.wav", juce::ModifierKeys::leftButtonModifier);
    // The delete key is handled by the component around the tree, not by the row.
    tree().getParentComponent()->keyPressed(juce::KeyPress(juce::KeyPress::deleteKey));
    turn();
    EXPECT_EQ(names("audiofile"), "snare & hat.wav, beat.wav");
    // Deleting a row takes the file out of the project and leaves it on disk.
    EXPECT_EQ(read("song/media/kick.wav"), "kick");
    click("main.zubpat", juce::ModifierKeys::leftButtonModifier, 2);
    dataspec* main = nullptr;
    // False means that the name is taken, and then main is the record that has it.
    ASSERT_FALSE(project_itemname_is_unique(x, "main.zubpat", &main));
    ASSERT_TRUE(main->document);
    EXPECT_TRUE(jpatcher_get_firstview(main->document));
    EXPECT_NE(details().find("(currently open)"), std::string::npos) << details();
    object_free(main->document);
    project_free_open();
}

TEST_F(ProjectWindow, ObeysItsCommands) {
    if (!runs_on_display())
        return;
    open_project();
    // The project's window is a patcher itself. This view of it gives the boxes' places and,
    // further down, the frame.
    void* const view = jpatcher_get_firstview(x->projectwindow);
    // Checks that the command is enabled before sending it, and lets its work finish before
    // anything is compared.
    const auto run = [this](const char* command) {
        EXPECT_TRUE(object_commandenabled(x, gensym(command))) << command;
        atom result;
        object_method_typed(x, gensym(command), 0, nullptr, &result);
        turn();
    };
    // Gives tree, divider and details as "top+height", cut to whole numbers, or "-" for a hidden
    // box.
    const auto places = [=, this] { // from the top down
        std::string all;
        for (void* const box : {x->projectview, x->dividerbox, x->detailsbox}) {
            _rect r{};
            jbox_get_rect_for_view(box, view, &r);
            all += jbox_get_hidden(box)
                       ? "- "
                       : std::to_string((long)r.y) + "+" + std::to_string((long)r.height) + " ";
        }
        return all;
    };
    // With a height of 400, plain is "1+400 - - " and detailed is "1+280 282+10 283+119 ": the
    // details take 120 from the tree, and the divider reaches over their upper edge.
    const auto height = (long)x->viewrect[3];
    const std::string plain = "1+" + std::to_string(height) + " - - ",
                      detailed = "1+" + std::to_string(height - 120) + " " +
                                 std::to_string(height - 118) + "+10 " +
                                 std::to_string(height - 117) + "+119 ";
    // The window may start with or without details, so the test takes either as its start and
    // expects the command to switch to the other.
    const bool details = x->detailsvisible;
    EXPECT_EQ(places(), details ? detailed : plain);
    run("showitemdetails");
    EXPECT_EQ(places(), details ? plain : detailed);
    // The first switch goes to the folders as they are on disk, the second back to patchers with
    // what they need below them.
    run("projectviewmode");
    EXPECT_TRUE(row("voice.zubpat")->getParentItem() == row("patchers"));
    run("projectviewmode");
    EXPECT_TRUE(row("voice.zubpat")->getParentItem() == row("main.zubpat"));
    // Rows follow the search at once, without a turn.
    object_method(x, "performsearch"_sym, "kick");
    EXPECT_TRUE(row("kick.wav") && !row("main.zubpat"));
    object_method(x, "performsearch"_sym, "");

    // A copy gets the name that is typed into the window.
    write("home/Projects/song Copy/taken", "");
    // "song Copy" is taken by the folder just written under Projects, so the name proposed below
    // has to be "song Copy 1".
    project_setdefaultpath(id("home"), 0);
    run("dupeproject");
    // What lies on top of a frame is its last child, so the overlay is looked for there.
    juce::Component& frame = *((_patcherview*)view)->frame;
    auto* const overlay = dynamic_cast<SaveByNameComponent*>(
        frame.getChildComponent(frame.getNumChildComponents() - 1));
    ASSERT_TRUE(overlay);
    EXPECT_EQ(overlay->textForPhase(), "Duplicate Project");
    for (juce::Component* const child : overlay->getChildren())
        if (auto* const field = dynamic_cast<ClearableTextEditor*>(child)) {
            EXPECT_EQ(field->getEditor().getText(), "song Copy 1");
            field->getEditor().setText("tune", false);
            field->getEditor().keyPressed(juce::KeyPress(juce::KeyPress::returnKey));
        }
    // Copying may go on after the key press has returned, so the last phase is waited for before
    // the files are listed.
    EXPECT_TRUE(wait_until([=] { return overlay->textForPhase() == "Project Duplicated!"; }));
    // voice.zubpat is copied although the project file doesn't list it, gone.wav is left out, and
    // the project file takes the new name.
    EXPECT_EQ(listing("home/Projects/tune"),
              "media media/kick.wav media/snare & hat.wav patchers patchers/main.zubpat "
              "patchers/voice.zubpat tune.zubproj");
    project_free_open();
    project_clean_defaultpath(0);
}

TEST_F(ProjectWindow, IsThereAgainAfterQuitting) {
    if (!runs_on_display())
        return;
    // Done once in a process: the symbol has its object from then on.
    if (!"zub"_sym->thing)
        m_obj_init();
    preferences_setlong("restorewindows", 1);
    open_project();
    // From rescue_begin to rescue_end is one run of Zub. This one quits with the project open, and
    // the next one, below, has to bring it back.
    rescue_begin();
    rescue_quitting(1);
    project_free_open();
    turn();
    rescue_end();
    // Put at the top of the project folder between the two runs. Right after reopening it must
    // still lie there, and after a turn it has been sorted into media.
    write("song/late.wav", "late");
    rescue_begin();
    rescue_reopen();
    EXPECT_TRUE(std::filesystem::exists(folder / "song/late.wav")); // patchers may come from there
    turn();
    EXPECT_TRUE(std::filesystem::exists(folder / "song/media/late.wav"));
    // The old pointer is from the project that was closed. Cleared, it can be set again only by a
    // project that is open now.
    x = nullptr;
    project_each_open([this](_project* each) { x = each; });
    ASSERT_TRUE(x);
    EXPECT_TRUE(x->projectwindow);
    project_free_open();
    rescue_end();
}

// One that is new gets a file while Zub asks about it, and the project sorts that in as it closes.
TEST_F(ProjectWindow, OpensPatchersAgainThatItMovedWhileZubQuit) {
    if (!runs_on_display())
        return;
    if (!"zub"_sym->thing)
        m_obj_init();
    preferences_setlong("restorewindows", 1);
    open_project();
    rescue_begin();
    auto* const document = (_jpatcher*)project_open_patcher(x, "main.zubpat", 1);
    ASSERT_TRUE(document);
    // Saved at the top of the project folder, not in patchers, so that there is something to move.
    ASSERT_EQ(jpatcher_saveto(document, nullptr, "new.zubpat", id("song"), 0), 0);
    recent_add("new.zubpat", id("song"), filetype("JSON"), 0);
    // Quitting begins while the patcher still lies in song/new.zubpat. When the project has closed
    // it lies in song/patchers, so the place it had at first is out of date for the next run.
    rescue_quitting(1);
    object_free(document);
    turn();
    project_free_open();
    turn();
    rescue_end();
    ASSERT_TRUE(std::filesystem::exists(folder / "song/patchers/new.zubpat"));
    long count = 0;
    atom* recent = nullptr;
    // The list is handed over to the caller, who frees it with sysmem_freeptr. The newest file is
    // its first entry.
    recent_getlist(&count, &recent);
    EXPECT_TRUE(count > 0 &&
                std::string(atom_getsym(recent)->name).ends_with("/song/patchers/new.zubpat"));
    sysmem_freeptr(recent);
    rescue_begin();
    rescue_reopen();
    turn();
    void* const again = jpatcher_windowalreadyopen("new.zubpat"_sym, 0);
    EXPECT_TRUE(again);
    if (again)
        object_free(again);
    project_free_open();
    rescue_end();
}

TEST_F(ProjectWindow, TellsOpenRecentWhereItCollectsFiles) {
    if (!runs_on_display())
        return;
    if (!"zub"_sym->thing)
        m_obj_init();
    open_project();
    // Keeps the project from moving the file by itself, so that it is project_consolidate that
    // moves it and has to correct the recent files.
    x->autoorganize = 0;
    write("song/new.zubpat", R"({"patcher": {"boxes": []}})");
    ASSERT_EQ(project_add_file(x, "new.zubpat", id("song"), nullptr, nullptr), 1);
    recent_add("new.zubpat", id("song"), filetype("JSON"), 0);
    project_consolidate(x, 1, 0);
    ASSERT_TRUE(std::filesystem::exists(folder / "song/patchers/new.zubpat"));
    long count = 0;
    atom* recent = nullptr;
    recent_getlist(&count, &recent);
    EXPECT_TRUE(count > 0 &&
                std::string(atom_getsym(recent)->name).ends_with("/song/patchers/new.zubpat"));
    sysmem_freeptr(recent);
    project_free_open();
}

// The copy is made of files: edits that nobody has saved wouldn't be in it.
TEST_F(ProjectWindow, AsksAboutEditsBeforeItIsCopied) {
    if (!runs_on_display())
        return;
    open_project();
    project_setdefaultpath(id("home"), 0);
    click("main.zubpat", juce::ModifierKeys::leftButtonModifier, 2);
    dataspec* main = nullptr;
    ASSERT_FALSE(project_itemname_is_unique(x, "main.zubpat", &main));
    ASSERT_TRUE(main->document);
    // Static, because the lambda below becomes a plain function pointer and so can't capture
    // anything.
    static long answer;
    const KeptDesktop desktop;
    g_desktop.advise = [](void*, const char*, const char*, const char*, const char*, const char*,
                          long, long, long) { return answer; };
    const juce::Component& frame =
        *((_patcherview*)jpatcher_get_firstview(x->projectwindow))->frame;
    // Cancel has to be tried first: it must leave no overlay, while the one that Don't Save brings
    // up would still be there in a later round.
    for (const long each : {3L, 2L}) { // Cancel, Don't Save
        jpatcher_set_dirty(main->document, 1);
        answer = each;
        atom result;
        object_method_typed(x, "dupeproject"_sym, 0, nullptr, &result);
        turn();
        EXPECT_EQ(dynamic_cast<SaveByNameComponent*>(
                      frame.getChildComponent(frame.getNumChildComponents() - 1)) != nullptr,
                  each == 2);
    }
    jpatcher_set_dirty(main->document, 0);
    object_free(main->document);
    project_free_open();
    project_clean_defaultpath(0);
}

TEST_F(ProjectWindow, IsMadeWithAFirstPatcherToEdit) {
    if (!runs_on_display())
        return;
    read_interface();
    project_init();
    if (!path_getcache())
        path_buildcache();
    // Makes the plain name taken, so the first dialog proposes "New Project 2".
    write("home/Projects/New Project/taken", "");
    project_setdefaultpath(id("home"), 0);
    static std::string advice, proposed;
    static std::vector<const char*> answers;
    // Used from the back: "a/b" is typed first and the name with blanks around it last. That one
    // is accepted as "tune", without the blanks and the suffix.
    answers = {" \ttune.zubproj ", "New Project", "..", ".tune", "a/b"};
    static const auto answer = [] { // the next dialog, once it is open
        // Sent as a message, since the dialog holds up the code that opens it. The message is
        // handled while the dialog waits.
        juce::MessageManager::callAsync([] {
            juce::Component* const dialog = juce::Component::getCurrentlyModalComponent();
            ASSERT_TRUE(dialog && !answers.empty());
            for (juce::Component* const child : dialog->getChildren())
                if (auto* const field = dynamic_cast<juce::TextEditor*>(child)) {
                    proposed += field->getText().toStdString() + "|";
                    field->setText(answers.back(), false);
                }
            answers.pop_back();
            dialog->keyPressed(juce::KeyPress(juce::KeyPress::returnKey));
        });
    };
    const KeptDesktop desktop;
    g_desktop.advise = [](void*, const char*, const char* explanation, const char*, const char*,
                          const char*, long, long, long) {
        advice += explanation;
        // A refused name brings the dialog back, so the next answer is laid ready before the
        // warning returns.
        answer();
        return 1L;
    };
    // The first answer has to be on its way before project_create, which comes back when a name
    // was accepted.
    answer();
    x = project_create();
    ASSERT_TRUE(x);
    // Four of the five names are refused, in the order typed: "a/b", ".tune", "..", "New Project".
    EXPECT_EQ(advice, "The name can't contain \"/\"."
                      "A folder can't have this name.A folder can't have this name."
                      "There is a project of this name already.");
    EXPECT_EQ(proposed, "New Project 2|a/b|.tune|..|New Project|"); // as it was typed
    long count = 0;
    atom* recent = nullptr;
    recent_project_getlist(&count, &recent);
    EXPECT_TRUE(count > 0 && std::string(atom_getsym(recent)->name).ends_with("/tune.zubproj"));
    sysmem_freeptr(recent);
    EXPECT_EQ(listing("home/Projects/tune"), "patchers patchers/tune.zubpat tune.zubproj");
    dataspec* main = nullptr;
    ASSERT_FALSE(project_itemname_is_unique(x, "tune.zubpat", &main));
    EXPECT_TRUE(main->toplevel);
    ASSERT_TRUE(main->document);
    // The new patcher is unlocked, so it can be edited straight away.
    EXPECT_EQ(object_attr_getlong(jpatcher_get_firstview(main->document), "locked"_sym), 0);
    object_free(main->document);
    project_free_open();
    project_clean_defaultpath(0);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

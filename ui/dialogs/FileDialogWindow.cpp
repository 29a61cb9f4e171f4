/*
 * Puts the framework's file browser into a question window, rearranges its parts and gives back
 * what was chosen or typed. The window listens to the browser, so a change of selection or folder
 * ends in selectionChanged(), which enables or disables the confirming button. That button, Return
 * in the name and a double click meet in confirm(), which checks the answer, asks before a file is
 * replaced and ends the modal loop. run() then reads the answer from the browser. The two
 * yes-or-Cancel questions share one helper.
 */
#include "ui/dialogs/FileDialogWindow.h"

#include "app/settings/translation.h"
#include "ui/dialogs/ModalEditorWindow.h"
#include "ui/frameclue.h"

constexpr int width = 640, list_height = 360, row = 24, gap = 8;

// The parts of the framework's browser, on the lines of the dialog.
class FileDialogWindow::Browser : public juce::FileBrowserComponent,
                                  private juce::FocusChangeListener {
public:
    // The framework keeps its parts private, so they are found among the children by type.
    Browser(int browserFlags, const juce::File& start, const juce::FileFilter* fileFilter)
        : FileBrowserComponent(browserFlags, start, fileFilter, nullptr),
          savesFile(isSaveMode() && !(browserFlags & canSelectDirectories)) {
        for (juce::Component* const child : getChildren())
            if (auto* const label = dynamic_cast<juce::Label*>(child)) {
                // Detached, the label stays where resized() puts it instead of following the
                // field.
                label->attachToComponent(nullptr, false);
                label->setBorderSize({});
                label->setText(String_tr("Name"), juce::dontSendNotification);
            } else if (auto* const editor = dynamic_cast<juce::TextEditor*>(child)) {
                name = editor;
                editor->onReturnKey = [this] { enter(); };
                set_frameclue(*editor, "dialog_name");
            } else if (dynamic_cast<juce::ComboBox*>(child)) {
                set_frameclue_within(*child, "dialog_folder");
            } else if (dynamic_cast<juce::Button*>(child)) {
                set_frameclue(*child, "dialog_up");
            }
        if (auto* const list = dynamic_cast<juce::FileListComponent*>(getDisplayComponent()))
            list->setRowHeight(row);
        if (auto* const list = dynamic_cast<juce::Component*>(getDisplayComponent()))
            set_frameclue_within(*list, "dialog_files");
        set_frameclue(newFolder, "dialog_newfolder");
        newFolder.setButtonText(String_tr("New Folder"));
        // Added after the loop above, which would otherwise take this button for the one that
        // leads up.
        if (isSaveMode())
            addAndMakeVisible(newFolder);
        // The height is 360 + 2 * (24 + 8) = 424, so the list keeps 360 once both lines and their
        // gaps are taken. This calls resized(), so the parts must be there already.
        setSize(width, list_height + 2 * (row + gap));
        juce::Desktop::getInstance().addFocusChangeListener(this);
    }
    ~Browser() override { juce::Desktop::getInstance().removeFocusChangeListener(this); }

    void resized() override {
        // Buttons and label are cut off first, and the two fields get what remains, so their loop
        // comes after the others. Without New Folder, the folder's field is 640 - 24 - 8 = 608
        // wide.
        juce::Rectangle<int> area = getLocalBounds(), top = area.removeFromTop(row),
                             bottom = area.removeFromBottom(row);
        if (newFolder.isVisible()) {
            newFolder.changeWidthToFitText(row);
            newFolder.setBounds(top.removeFromRight(newFolder.getWidth()));
            top.removeFromRight(gap);
        }
        for (juce::Component* const child : getChildren())
            if (auto* const button = dynamic_cast<juce::Button*>(child);
                button && button != &newFolder) {
                button->setBounds(top.removeFromRight(row));
                top.removeFromRight(gap);
            }
        for (juce::Component* const child : getChildren())
            if (auto* const label = dynamic_cast<juce::Label*>(child))
                label->setBounds(
                    bottom.removeFromLeft(label->getFont().getStringWidth(label->getText()) + gap));
        for (juce::Component* const child : getChildren())
            if (dynamic_cast<juce::ComboBox*>(child))
                child->setBounds(top);
            else if (dynamic_cast<juce::TextEditor*>(child))
                child->setBounds(bottom);
        if (auto* const list = dynamic_cast<juce::Component*>(getDisplayComponent()))
            list->setBounds(area.reduced(0, gap));
    }

    // The framework lets nobody type where several files can be chosen. Its field names the file,
    // unless there are several.
    void updateName() { name->setReadOnly(getNumSelectedFiles() > 1); }

    // What is saved gets a suffix: "song" may be a new file beside a folder of that name, which is
    // "song/".
    bool namesNewFile() const {
        // A path such as "a/b" has another parent than the root and doesn't count as a new name.
        const juce::File named = getSelectedFile(0);
        return savesFile && named.isDirectory() && named != getRoot() && // without a name
               named.getParentDirectory() == getRoot() && !name->getText().endsWithChar('/');
    }

    juce::TextButton newFolder;
    std::function<void()> onFile;

private:
    // The outline of the folder's field tells whether the keys go to the editor inside it.
    void globalFocusChanged(juce::Component*) override {
        for (juce::Component* const child : getChildren())
            if (dynamic_cast<juce::ComboBox*>(child))
                child->repaint();
    }

    // A typed path leads into a folder that is there; everything else is the answer.
    void enter() {
        const juce::File typed = getSelectedFile(0);
        if (!name->isEmpty() && typed.isDirectory() && !namesNewFile()) {
            // Names are resolved against the root: after a move into "music", a leftover "music"
            // would mean "music/music". It is cleared first because setRoot() notifies the window,
            // which looks at the name.
            name->clear();
            setRoot(typed);
        } else if (onFile) {
            onFile();
        }
    }

    const bool savesFile;
    juce::TextEditor* name = nullptr; // the framework's
};

// The browser keeps the address of `filter`, which therefore has to be declared before it and so
// outlives it. Without the flag for files the patterns are empty, and no file suits the filter.
FileDialogWindow::FileDialogWindow(const juce::String& title, int flags, const juce::File& start,
                                   const juce::String& patterns, const juce::String& proposed)
    : QuestionWindow(title, {}, nullptr),
      filter(flags & juce::FileBrowserComponent::canSelectFiles ? patterns : juce::String(),
             flags & juce::FileBrowserComponent::canSelectDirectories ? "*" : "", {}),
      browser(std::make_unique<Browser>(flags, start, &filter)) {
    addContent(*browser);
    addButton(browser->getActionVerb(), 1, juce::KeyPress(juce::KeyPress::returnKey));
    // The loop keeps the last TextButton it meets, so it must run before Cancel is added. New
    // Folder isn't met, being a child of the browser.
    for (juce::Component* const child : getChildren())
        if (auto* const button = dynamic_cast<juce::TextButton*>(child))
            confirmButton = button;
    confirmButton->onClick = [this] { confirm(); };
    addButton(String_tr("Cancel"), 0, juce::KeyPress(juce::KeyPress::escapeKey));
    browser->onFile = [this] { confirm(); };
    browser->newFolder.onClick = [this] { makeFolder(); };
    if (proposed.isNotEmpty()) // which may be the name of a folder, too
        browser->setFileName(proposed);
    browser->addListener(this);
    setContentWidth(width);
    setGrowing();
    layOut();
    // Listening began after the proposed name was set, so the button is brought up to date here.
    selectionChanged();
}

FileDialogWindow::~FileDialogWindow() {
    browser->removeListener(this);
}

juce::Array<juce::File> FileDialogWindow::run() {
    if (!runModalLoop())
        return {};
    if (browser->namesNewFile())
        return {browser->getSelectedFile(0)};
    // Opening "song" may have to give "song.wav", so this comes before the plain selection is
    // read.
    if (const juce::File only = typed(); only != juce::File())
        return {only};
    juce::Array<juce::File> chosen;
    for (int i = 0; i < browser->getNumSelectedFiles(); ++i)
        chosen.add(browser->getSelectedFile(i));
    return chosen;
}

// The only file that has the typed name and a suffix.
juce::File FileDialogWindow::typed() const {
    const juce::File file = browser->getSelectedFile(0);
    if (browser->isSaveMode() || file == juce::File() || file.exists())
        return {};
    // For "song" the pattern also finds "song.old.wav", whose name without the extension is
    // "song.old"; that one is removed. If "song.wav" and "song.aif" both remain, the name is
    // ambiguous and nothing is returned.
    juce::Array<juce::File> found = file.getParentDirectory().findChildFiles(
        juce::File::findFiles, false, file.getFileName() + ".*");
    found.removeIf([&](const juce::File& each) {
        return each.getFileNameWithoutExtension() != file.getFileName() ||
               !filter.isFileSuitable(each);
    });
    return found.size() == 1 ? found[0] : juce::File();
}

bool FileDialogWindow::hasAnswer() const {
    return browser->currentFileIsValid() || browser->namesNewFile() || typed() != juce::File();
}

void FileDialogWindow::selectionChanged() {
    browser->updateName();
    confirmButton->setEnabled(hasAnswer());
}

void FileDialogWindow::confirm() {
    // Return in the name and a double click get here even while the button is disabled.
    if (!hasAnswer())
        return;
    const juce::File file = browser->getSelectedFile(0);
    // Cancel leaves the modal loop running, so another name can be typed. A folder of that name
    // raises no question, as existsAsFile() is false for it.
    if (browser->isSaveMode() && file.existsAsFile() && !may_replace(file))
        return;
    exitModalState(1);
}

void FileDialogWindow::makeFolder() {
    ModalEditorWindow window(this, {}, String_tr("New Folder"), false);
    if (!window.runModalLoop())
        return;
    const juce::String name = juce::File::createLegalFileName(window.getEditorText().trim());
    const juce::File folder = browser->getRoot().getChildFile(name);
    // With an empty name, `folder` is the root itself, and creating that would count as a success.
    if (name.isEmpty())
        return;
    // This also succeeds for a folder that exists already, which is then simply opened.
    if (folder.createDirectory()) {
        browser->setRoot(folder);
        return;
    }
    QuestionWindow failure(String_tr("Couldn't create the folder."), folder.getFullPathName(),
                           this);
    failure.addButton(String_tr("OK"), 1, juce::KeyPress(juce::KeyPress::returnKey));
    failure.layOut();
    failure.runModalLoop();
}

// Return presses the button with the focus, which the first one has.
static bool ask_about(const juce::File& file, const char* question, const char* yes,
                      bool returnsaysyes) {
    const juce::KeyPress returnkey(juce::KeyPress::returnKey), none;
    QuestionWindow window(String_tr(question), file.getFullPathName(), nullptr);
    if (returnsaysyes)
        window.addButton(String_tr(yes), 1, returnkey);
    // The button added first gets the focus. If Return is to mean no, Cancel comes first and
    // answers to both keys, while the other button has no key.
    window.addButton(String_tr("Cancel"), 0, juce::KeyPress(juce::KeyPress::escapeKey),
                     returnsaysyes ? none : returnkey);
    if (!returnsaysyes)
        window.addButton(String_tr(yes), 1);
    window.layOut();
    return window.runModalLoop() != 0;
}

// Return keeps the file, as Escape does: whoever types a name ends with that key.
bool may_replace(const juce::File& file) {
    return ask_about(file, "Replace the file?", "Replace", false);
}

// A new folder replaces nothing, so Return may agree here.
bool may_make(const juce::File& folder) {
    return ask_about(folder, "Make the folder?", "Make", true);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

/*
 * Asks the user something in a modal window and hands the answer back as a return code plus output
 * arguments. Text questions, the editor over a box and the name and password form are built on the
 * stack, run in a modal loop and read out once it ends. Choosing files and folders is passed on:
 * to g_desktop for a single choice, to filedialog_several for lists. The codes for a suppressed
 * dialog differ: jdialog_showtext gives 0, the box editor and the single choosers -1, the password
 * form false.
 */
#include "ui/dialogs/jdialog.h"

#include "app/settings/translation.h"
#include "files/types/filetype.h"
#include "files/userfolders/dialogfolders.h"
#include "graphics/readabletext.h"
#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "platform/desktop.h"
#include "ui/dialogs/ModalEditorWindow.h"
#include "ui/dialogs/NativeDialogWindow.h"
#include "ui/dialogs/filedialogs.h"
#include "view/boxes/BoxComponent.h"
#include "view/canvas/PatcherComponent.h"
#include "zub/jpatcher.h"
#include "zub/stringutil.h"
#include "zub/sysmem.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>

// The size includes the terminating zero, which getNumBytesAsUTF8 leaves out: "abc" takes 4 bytes.
// Gives null when no memory could be had.
static char* copy_text(const juce::String& text) {
    const size_t size = text.getNumBytesAsUTF8() + 1;
    auto* const copy = (char*)sysmem_newptr((long)size);
    if (copy)
        memcpy(copy, text.toRawUTF8(), size);
    return copy;
}

// --- One line of text

long cocoa_utils_textdialog(const char* message, const char* text, const char* checkboxtitle,
                            long flags, const char** typed, long* checkbox) {
    main_thread_only();
    // Both outputs are set before the first return, so without a display the caller finds null and
    // 0 rather than old values.
    if (typed)
        *typed = nullptr;
    // The same variable brings the proposed state in and takes the answer out, so it has to be
    // read before it is cleared.
    const bool ticked = checkbox && *checkbox;
    if (checkbox)
        *checkbox = 0;
    if (!has_display())
        return 0;
    const bool hasfield = !(flags & TEXTDIALOG_NOFIELD);
    // A password character of 0 makes the editor show plain text.
    juce::TextEditor field({}, flags & TEXTDIALOG_HIDDEN ? juce::juce_wchar(0x2022) : 0);
    field.setSize(300, 26);
    field.setText(readable_text(text), false);
    field.selectAll();
    // Lets Return and Escape pass through the editor to the window, where they are the shortcuts
    // of the buttons below.
    field.setEscapeAndReturnKeysConsumed(false);
    juce::ToggleButton toggle(checkboxtitle && *checkboxtitle ? readable_text(checkboxtitle)
                                                              : String_tr("Don't show again"));
    toggle.setSize(300, 24);
    toggle.setToggleState(ticked, juce::dontSendNotification);
    // Without a field the text becomes the window's explanation; with one it is already the
    // field's proposal. The window is declared after the field and the toggle, so it is destroyed
    // before them.
    QuestionWindow window(readable_title(message), hasfield ? juce::String() : readable_text(text),
                          nullptr);
    if (hasfield)
        window.addContent(field);
    if (flags & TEXTDIALOG_CHECKBOX)
        window.addContent(toggle);
    const bool yesno = flags & TEXTDIALOG_YESNO;
    // The numbers are the return values. Flags of 24 (yes/no without Cancel) give Yes as 1 and No
    // as 2, and then no button here has Escape as its key.
    window.addButton(String_tr(yesno ? "Yes" : "OK"), 1, juce::KeyPress(juce::KeyPress::returnKey));
    if (yesno)
        window.addButton(String_tr("No"), 2);
    if (!(flags & TEXTDIALOG_NOCANCEL))
        window.addButton(String_tr("Cancel"), 0, juce::KeyPress(juce::KeyPress::escapeKey));
    window.layOut();
    const int answer = window.runModalLoop();
    // Doesn't depend on the answer: a tick is reported even when the user cancels.
    if (checkbox && flags & TEXTDIALOG_CHECKBOX)
        *checkbox = toggle.getToggleState();
    // Answers 0 and 2 leave the null from above, and so does a dialog without a field.
    if (answer == 1 && hasfield && typed)
        *typed = copy_text(field.getText());
    return answer;
}

long jdialog_showtext(const char* message, const char* text, long flags, const char** typed) {
    main_thread_only();
    return g_zub_testing_dialogsuppress
               ? 0
               : cocoa_utils_textdialog(message, text, nullptr, flags, typed, nullptr);
}

long jdialog_boxeditorwindow(_jbox* box, void* view, const char* title, const char* text,
                             long flags, char** typed) {
    main_thread_only();
    if (g_zub_testing_dialogsuppress)
        return -1;
    // Without a view, the first one of the box's patcher is used. If view, canvas or component
    // can't be found, the result is -1 before any window exists.
    if (!view)
        view = jpatcher_get_firstview(jbox_get_patcher(box));
    PatcherComponent* canvas = nullptr;
    // A view that has no such method leaves the canvas null, which ends in the same -1.
    if (const method get = view ? zgetfn(view, "patchercomponent"_sym) : nullptr)
        get(view, &canvas);
    BoxComponent* const component = canvas ? canvas->boxComponentFromBox(box) : nullptr;
    if (!component)
        return -1;
    ModalEditorWindow window(component, readable_text(text), readable_text(title), flags & 1);
    if (!window.runModalLoop())
        return -1;
    // Written after confirmation only. On -1 the caller's pointer keeps the value it had, unlike
    // in cocoa_utils_textdialog, which clears it first.
    if (typed)
        *typed = copy_text(window.getEditorText());
    return 0;
}

// --- Files and folders

long jdialog_getfile(char* name, short* path, uint32_t* type, const uint32_t* types, long count,
                     short start, const char* message, const char* prompt) {
    main_thread_only();
    return g_zub_testing_dialogsuppress
               ? -1
               : g_desktop.getfile(name, path, type, types, count, start, message, prompt);
}

long jdialog_savefile(char* name, short* path, uint32_t* type, const uint32_t* types, long count,
                      short start, const char* proposed, const char* prompt, const char* message,
                      long autosuffix) {
    main_thread_only();
    return g_zub_testing_dialogsuppress ? -1
                                        : g_desktop.savefile(name, path, type, types, count, start,
                                                             proposed, prompt, message, autosuffix);
}

long jdialog_choosefolder(short* path, short start) {
    main_thread_only();
    return g_zub_testing_dialogsuppress ? -1 : g_desktop.choosefolder(path, start);
}

constexpr uint32_t folder_type = filetype("fold");

long jdialog_open_dialog_multi(_linklist** list, short start, const uint32_t* types, long count) {
    main_thread_only();
    // A count of 0 or -1 makes the range empty, so the types may be null then.
    const bool folders = std::count(types, types + std::max(count, 0L), folder_type) > 0;
    // The last two arguments say whether files and whether folders can be chosen. Compared as a
    // number, folders is 0 or 1: for 'fold' alone, 1 > 1 is false and files are out; for 'fold'
    // and one other type, 2 > 1 lets both in.
    return filedialog_several(list, start, types, count, count <= 0 || count > folders, folders);
}

long jdialog_choosefilesandfolders(_linklist** list, short start) {
    main_thread_only();
    return filedialog_several(list, start, nullptr, -1, true, true);
}

// --- Name and password

int NativeDialogWindow::showModalDialog(const juce::String& title, juce::Component* content,
                                        juce::Component* around, juce::Colour background,
                                        bool escapeCloses, bool resizable, bool cornerResizer) {
    NativeDialogWindow window(title, background, escapeCloses, true);
    window.setUsingNativeTitleBar(true);
    // The content stays the caller's, who can still read it when the window is gone. The window
    // takes its size from it, so this comes before the centring, which needs the width and height.
    window.setContentNonOwned(content, true);
    window.centreAroundComponent(around, window.getWidth(), window.getHeight());
    window.setResizable(resizable, cornerResizer);
    // Gives back the number that was passed to exitModalState.
    return window.runModalLoop();
}

namespace {

// The form, without a window of its own. The buttons, and Return or Escape in either editor, lead
// to end(), which closes the dialog around it. It never writes to the caller's buffers; whoever
// runs the dialog reads the public members afterwards.
class NameAndPasswordContentComponent : public juce::Component, private juce::TextEditor::Listener {
public:
    NameAndPasswordContentComponent(const char* name, const char* password, const char* remember) {
        title.setText(String_tr("enter name and password"), juce::dontSendNotification);
        title.setJustificationType(juce::Justification::centred);
        nameLabel.setText(String_tr("Name:"), juce::dontSendNotification);
        passwordLabel.setText(String_tr("Password:"), juce::dontSendNotification);
        nameEditor.setText(readable_text(name), false);
        passwordEditor.setName("password");
        passwordEditor.setPasswordCharacter(0x2022);
        passwordEditor.setText(readable_text(password), false);
        for (juce::Component* const c : std::initializer_list<juce::Component*>{
                 &title, &nameLabel, &passwordLabel, &nameEditor, &passwordEditor, &cancel,
                 &connect})
            addAndMakeVisible(c);
        // With null the toggle still exists and gets bounds, but it is never added as a child and
        // so doesn't appear.
        if (remember) {
            toggle.setToggleState(*remember != 0, juce::dontSendNotification);
            addAndMakeVisible(toggle);
        }
        for (juce::TextEditor* const editor : {&nameEditor, &passwordEditor})
            editor->addListener(this);
        cancel.onClick = [this] { end(0); };
        connect.onClick = [this] { end(1); };
        // Comes last because it triggers resized(), which measures the label texts set above.
        setSize(430, 220);
    }

    void paint(juce::Graphics& g) override {
        g.fillAll(findColour(juce::ResizableWindow::backgroundColourId));
    }

    void resized() override {
        title.setBounds(50, 24, getWidth() - 100, 46);
        placeLabel(nameLabel, 75);
        placeLabel(passwordLabel, 105);
        nameEditor.setBounds(180, 75, 230, 25);
        passwordEditor.setBounds(180, 105, 230, 25);
        toggle.setBounds(108, 140, 300, 18);
        cancel.setBounds(237, 180, 79, 23);
        connect.setBounds(330, 180, 79, 23);
    }

    juce::TextEditor nameEditor, passwordEditor;
    juce::ToggleButton toggle{String_tr("Remember Me")};

private:
    // Lines up the right ends of the labels: a text 40 wide starts at 130 and ends at 170, 10
    // before the editors at 180. Without a border the text begins right at the label's edge; the 5
    // extra pixels leave it some slack.
    static void placeLabel(juce::Label& label, int y) {
        const int width = label.getFont().getStringWidth(label.getText());
        label.setBorderSize({});
        label.setBounds(170 - width, y, width + 5, 25);
    }
    void end(int result) {
        // Ends the modal loop with this result. Outside a dialog window nothing happens.
        if (auto* const window = findParentComponentOfClass<juce::DialogWindow>())
            window->exitModalState(result);
    }
    void textEditorReturnKeyPressed(juce::TextEditor&) override { end(1); }
    void textEditorEscapeKeyPressed(juce::TextEditor&) override { end(0); }

    juce::Label title, nameLabel, passwordLabel;
    juce::TextButton cancel{String_tr("Cancel")}, connect{String_tr("Connect")};
};

} // namespace

bool jdialog_getnameandpasswordandremember(char* name, char* password, char* remember) {
    main_thread_only();
    constexpr long size = 512;
    if (g_zub_testing_dialogsuppress || !has_display())
        return false;
    NameAndPasswordContentComponent content(name, password, remember);
    if (!NativeDialogWindow::showModalDialog({}, &content, nullptr, juce::Colours::white, false,
                                             false, false))
        return false;
    // The caller's buffers are first written here, so cancelling leaves the proposals in them. The
    // size has to agree with the room that the header demands of callers.
    strncpy_zero(name, content.nameEditor.getText().toRawUTF8(), size);
    strncpy_zero(password, content.passwordEditor.getText().toRawUTF8(), size);
    if (remember)
        *remember = content.toggle.getToggleState();
    return true;
}

bool jdialog_getnameandpassword(char* name, char* password) {
    main_thread_only();
    return jdialog_getnameandpasswordandremember(name, password, nullptr);
}

void jdialog_publish() {
    // The symbols carry bare pointers: whoever calls through them must cast to the right
    // signature, with two arguments or three.
    main_thread_only();
    "name+password"_sym->thing = (void*)jdialog_getnameandpassword;
    "name+password+remember"_sym->thing = (void*)jdialog_getnameandpasswordandremember;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

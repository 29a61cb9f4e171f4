// Alerts and file dialogs. They wait for the user in an event loop of their own, in which the
// program goes on.
#include "app/displayanswers.h"
#include "app/menustate.h"
#include "app/settings/translation.h"
#include "graphics/readabletext.h"
#include "platform/desktop.h"
#include "ui/dialogs/QuestionWindow.h"
#include "zub/fileformat.h"
#include "zub/path.h"
#include "zub/stringutil.h"

#include <juce_gui_basics/juce_gui_basics.h>

#include <array>
#include <memory>

namespace {

decltype(g_desktop.advise) s_advise_log;

bool has_display() {
    return !juce::Desktop::getInstance().getDisplays().displays.isEmpty();
}

juce::Component* component_of(const void* view) {
    for (int i = juce::ComponentPeer::getNumPeers(); view && --i >= 0;)
        if (juce::ComponentPeer* peer = juce::ComponentPeer::getPeer(i);
            peer->getNativeHandle() == view)
            return &peer->getComponent();
    return nullptr;
}

bool cancels(const char* button) {
    return readable_text(button) == "Cancel" || readable_text(button) == String_tr("Cancel");
}

long advise_window(void* view, const char* message, const char* explanation, const char* button1,
                   const char* button2, const char* button3, long enable1, long enable2,
                   long enable3) {
    if (!has_display())
        return s_advise_log(view, message, explanation, button1, button2, button3, enable1, enable2,
                            enable3);
    QuestionWindow window(readable_text(message), readable_text(explanation), component_of(view));
    const long third = button3 && *button3 ? 2 : 3;
    const struct {
        const char* title;
        long enabled, answer;
    } buttons[] = {{button1, enable1, 1}, {button2, enable2, 3}, {button3, enable3, third}};
    long escape = third;
    bool first = true;
    for (const auto& button : buttons) {
        if (!button.title)
            continue;
        // Closing the window must never do what nobody chose.
        if (cancels(button.title))
            escape = button.answer;
        window.addButton(readable_text(button.title), (int)button.answer,
                         std::exchange(first, false) ? juce::KeyPress(juce::KeyPress::returnKey)
                                                     : juce::KeyPress());
        window.getChildComponent(window.getNumChildComponents() - 1)
            ->setEnabled(button.enabled != 0);
    }
    window.layOut();
    const int answer = window.runModalLoop();
    return answer ? answer : escape;
}

juce::File file_of(t_pathid folder) {
    char systempath[PATH_NAME_SIZE];
    return folder && !path_toabsolutesystempath(folder, nullptr, systempath)
               ? juce::File(juce::String::fromUTF8(systempath))
               : juce::File();
}

bool take_file(const juce::File& file, t_pathid* path, char* name) {
    char pathname[PATH_NAME_SIZE];
    return !path_fromabsolutesystempath(file.getFullPathName().toRawUTF8(), pathname) &&
           !path_frompathname(pathname, path, name);
}

juce::StringArray suffixes_of(uint32_t type) {
    std::array<symbol*, 64> suffixes{};
    long count = 0;
    fileformat_typetosuffix(type, suffixes.data(), &count);
    juce::StringArray result;
    for (long i = 0; i < count; ++i)
        result.add(readable_text(suffixes[(size_t)i]->name));
    return result;
}

juce::String patterns_of(const uint32_t* types, long count) {
    juce::StringArray patterns;
    for (long i = 0; i < count; ++i)
        for (const juce::String& suffix : suffixes_of(types[i]))
            patterns.addIfNotAlreadyThere("*" + suffix);
    return patterns.isEmpty() ? "*" : patterns.joinIntoString(";");
}

// Menus offer only what texts need while a dialog asks for a name.
struct OpenDialog {
    OpenDialog() { tell(true); }
    ~OpenDialog() { tell(false); }
    static void tell(bool on) {
        interface_editmenuoverride_enable(on);
        juce::MenuBarModel::setMacSystemMenuMode(on);
    }
};

// The framework's own dialog: the desktop's may be missing.
juce::FileChooser chooser(const char* title, const juce::File& start,
                          const juce::String& patterns) {
    return {readable_text(title), start, patterns, false};
}

long getfile(char* name, short* path, uint32_t* type, const uint32_t* types, long count,
             short start, const char*, const char* prompt) {
    const OpenDialog open;
    juce::FileChooser dialog = chooser(prompt, file_of(start), patterns_of(types, count));
    if (!has_display() || !dialog.browseForFileToOpen() ||
        !take_file(dialog.getResult(), path, name))
        return 1;
    if (type)
        fileformat_type(name, type);
    return 0;
}

long savefile(char* name, short* path, uint32_t* type, const uint32_t* types, long count,
              short start, const char* proposed, const char* prompt, const char*, long autosuffix) {
    const OpenDialog open;
    juce::File folder = file_of(start);
    if (!folder.isDirectory())
        folder = juce::File::getSpecialLocation(juce::File::userDocumentsDirectory);
    // A title may hold what would lead to another folder.
    const juce::String name_in_folder = readable_text(proposed).replaceCharacter('/', '-');
    juce::FileChooser dialog =
        chooser(prompt, folder.getChildFile(name_in_folder), patterns_of(types, count));
    if (!has_display() || !dialog.browseForFileToSave(true))
        return -1;

    juce::File file = dialog.getResult();
    uint32_t chosen = count > 0 ? types[0] : 0;
    bool known = false;
    for (long i = 0; i < count && !known; ++i)
        for (const juce::String& suffix : suffixes_of(types[i]))
            if (file.getFileName().endsWithIgnoreCase(suffix)) {
                chosen = types[i];
                known = true;
            }
    uint32_t other = 0;
    fileformat_type(file.getFileName().toRawUTF8(), &other);
    if (autosuffix && !known && !other) // also for "take 1.2"
        if (const juce::StringArray suffixes = suffixes_of(type && *type ? *type : chosen);
            !suffixes.isEmpty()) {
            file = juce::File(file.getFullPathName() + suffixes[0]);
            if (file.exists() &&
                !juce::AlertWindow::showOkCancelBox(
                    juce::AlertWindow::WarningIcon, String_tr("File already exists"),
                    String_tr("Do you want to replace it?") + "\n" + file.getFullPathName(),
                    String_tr("Replace"), String_tr("Cancel"), nullptr, nullptr))
                return -1;
        }
    if (!take_file(file.getParentDirectory(), path, name))
        return -1;
    strncpy_zero(name, file.getFileName().toRawUTF8(), FILE_NAME_SIZE);
    if (type && chosen)
        *type = chosen;
    return 0;
}

long choosefolder(short* path, short start) {
    const OpenDialog open;
    juce::FileChooser dialog = chooser("", file_of(start), {});
    char name[FILE_NAME_SIZE];
    return has_display() && dialog.browseForDirectory() && take_file(dialog.getResult(), path, name)
               ? 0
               : -1;
}

} // namespace

void desktopdialogs_init() {
    if (g_desktop.advise != advise_window)
        s_advise_log = std::exchange(g_desktop.advise, advise_window);
    g_desktop.getfile = getfile;
    g_desktop.savefile = savefile;
    g_desktop.choosefolder = choosefolder;
}

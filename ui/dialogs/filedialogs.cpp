#include "ui/dialogs/filedialogs.h"

#include "app/menustate.h"
#include "app/settings/translation.h"
#include "files/loading/translated.h"
#include "files/paths/diskname.h"
#include "files/paths/pathobject.h"
#include "files/types/filetype.h"
#include "graphics/readabletext.h"
#include "kernel/checks.h"
#include "ui/dialogs/FileDialogWindow.h"
#include "ui/dialogs/jdialog.h"
#include "zub/fileformat.h"
#include "zub/linklist.h"
#include "zub/path.h"
#include "zub/quit.h"
#include "zub/stringutil.h"
#include "zub/sysmem.h"

#include <juce_gui_basics/juce_gui_basics.h>

#include <array>
#include <memory>

using Browser = juce::FileBrowserComponent;

constexpr uint32_t folder_type = filetype("fold");
constexpr uint32_t text_type = filetype("TEXT");

bool has_display() {
    main_thread_only();
    return !juce::Desktop::getInstance().getDisplays().displays.isEmpty();
}

static juce::File file_of(t_pathid folder) {
    char systempath[PATH_NAME_SIZE];
    return folder && !path_toabsolutesystempath(folder, nullptr, systempath)
               ? juce::File(juce::String::fromUTF8(systempath))
               : juce::File();
}

// Where files were last chosen or saved, whatever they were.
static juce::File& last_folder() {
    static juce::File folder;
    return folder;
}

static juce::File start_of(t_pathid folder) {
    for (const juce::File& each : {file_of(folder), last_folder()})
        if (each.isDirectory())
            return each;
    return juce::File::getSpecialLocation(juce::File::userDocumentsDirectory);
}

// Who chose it would wonder why nothing happens.
static bool taken(bool done, const juce::File& chosen) {
    if (!done)
        ouchstring("%s", translated(path_tableisfull()
                                        ? "%s can't be used: Zub has used as many folders as it "
                                          "can. It takes new ones when it is started again."
                                        : "%s can't be reached.",
                                    chosen.getFullPathName().toStdString())
                             .c_str());
    return done;
}

static bool take_file(const juce::File& file, t_pathid* path, char* name) {
    char pathname[PATH_NAME_SIZE];
    return taken(!path_fromabsolutesystempath(file.getFullPathName().toRawUTF8(), pathname) &&
                     !path_frompathname(pathname, path, name),
                 file);
}

// Also of a folder whose name looks like that of a program: it isn't a file in the one around it.
static bool take_folder(const juce::File& folder, t_pathid* path) {
    *path = pathid_fromdiskpath(folder.getFullPathName().toStdString());
    return taken(*path != 0, folder);
}

static juce::StringArray suffixes_of(uint32_t type) {
    std::array<symbol*, 64> suffixes{};
    long count = 0;
    fileformat_typetosuffix(type, suffixes.data(), &count);
    juce::StringArray result;
    for (long i = 0; i < count; ++i)
        result.add(readable_text(suffixes[(size_t)i]->name));
    return result;
}

static juce::String patterns_of(const uint32_t* types, long count) {
    juce::StringArray patterns;
    for (long i = 0; i < count; ++i)
        for (const juce::String& suffix : suffixes_of(types[i]))
            patterns.addIfNotAlreadyThere("*" + suffix);
    return patterns.isEmpty() ? "*" : patterns.joinIntoString(";");
}

namespace {
// Menus offer only what texts need while a dialog asks for a name. A clock may open another one.
struct OpenDialog {
    OpenDialog() {
        if (!count++)
            tell(true);
    }
    ~OpenDialog() {
        if (!--count)
            tell(false);
    }
    static void tell(bool on) {
        interface_editmenuoverride_enable(on);
        juce::MenuBarModel::setMacSystemMenuMode(on);
    }
    static inline int count = 0;
};

// The framework's browser begins in its list of files, and its field for the name takes Escape.
// Whatever is typed is meant as the name, and Escape closes the dialog from everywhere.
class TypedName : juce::FocusChangeListener, juce::KeyListener {
public:
    TypedName() {
        juce::Desktop::getInstance().addFocusChangeListener(this);
        juce::MessageManager::callAsync([alive = std::weak_ptr<TypedName*>(self)] {
            if (const auto found = alive.lock())
                (*found)->attachTo(juce::Component::getCurrentlyModalComponent());
        });
    }
    ~TypedName() override {
        juce::Desktop::getInstance().removeFocusChangeListener(this);
        if (dialog)
            dialog->removeKeyListener(this);
        if (name)
            name->removeKeyListener(this);
    }

private:
    void globalFocusChanged(juce::Component* focused) override {
        if (!focused)
            return;
        attachTo(focused->getTopLevelComponent());
        // The window's own first choice comes once the display has given it the keys.
        if (name && focused != name && !begun && dialog->isParentOf(focused))
            name->grabKeyboardFocus();
        begun |= focused == name;
    }

    void attachTo(juce::Component* window) {
        juce::TextEditor* const found = window && !dialog ? name_in(window) : nullptr;
        if (!found)
            return;
        dialog = window;
        name = found;
        dialog->addKeyListener(this);
        name->addKeyListener(this);
        name->grabKeyboardFocus();
    }

    bool keyPressed(const juce::KeyPress& key, juce::Component* where) override {
        if (key == juce::KeyPress::escapeKey) {
            dialog->exitModalState(0);
            return true;
        }
        const juce::juce_wchar character = key.getTextCharacter();
        if (where == name || character < ' ' || character == 127 || // the Delete key
            key.getModifiers().isCommandDown() || name->isReadOnly() ||
            dynamic_cast<juce::TextEditor*>(juce::Component::getCurrentlyFocusedComponent()))
            return false;
        name->grabKeyboardFocus(); // which selects what it holds
        name->insertTextAtCaret(juce::String::charToString(character));
        return true;
    }

    static juce::TextEditor* name_in(const juce::Component* parent) {
        for (juce::Component* const c : parent->getChildren()) {
            auto* const editor = dynamic_cast<juce::TextEditor*>(c);
            if (editor && dynamic_cast<const Browser*>(parent))
                return editor;
            if (juce::TextEditor* const found = name_in(c))
                return found;
        }
        return nullptr;
    }

    const std::shared_ptr<TypedName*> self = std::make_shared<TypedName*>(this);
    juce::Component::SafePointer<juce::Component> dialog;
    juce::Component::SafePointer<juce::TextEditor> name;
    bool begun = false; // the name has had the keys
};
} // namespace

// Empty when it was cancelled.
static juce::Array<juce::File> ask(int flags, const char* given, const char* title,
                                   const juce::File& start, const juce::String& patterns,
                                   const juce::String& proposed = {}) {
    if (!has_display())
        return {};
    const OpenDialog open;
    FileDialogWindow window(given && *given ? readable_text(given) : String_tr(title), flags, start,
                            patterns, proposed);
    const TypedName typed;
    juce::Array<juce::File> chosen = window.run();
    if (!chosen.isEmpty() && !(flags & Browser::canSelectDirectories))
        last_folder() = chosen[0].getParentDirectory();
    return chosen;
}

long filedialog_open(char* name, short* path, uint32_t* type, const uint32_t* types, long count,
                     short start, const char*, const char* prompt) {
    main_thread_only();
    const auto chosen = ask(Browser::openMode | Browser::canSelectFiles, prompt, "Open",
                            start_of(start), patterns_of(types, count));
    if (chosen.isEmpty() || !take_file(chosen[0], path, name))
        return 1;
    if (type)
        fileformat_type(name, type);
    return 0;
}

// A suffix consists of letters: ".2" in "take 1.2" is none.
static bool has_suffix(const juce::File& file) {
    const juce::String suffix = file.getFileExtension();
    return suffix.length() > 1 &&
           suffix.substring(1).containsOnly("abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ");
}

static bool make_if_wanted(const juce::File& folder) {
    const OpenDialog open;
    return may_make(folder) && folder.createDirectory();
}

// Empty when it was cancelled. The folder of the answer is there.
static juce::File ask_where(juce::File folder, juce::String name, const char* prompt,
                            const juce::String& patterns) {
    while (true) {
        const auto answer = ask(Browser::saveMode | Browser::canSelectFiles, prompt, "Save As",
                                folder, patterns, name);
        if (answer.isEmpty())
            return {};
        const juce::File file = answer[0];
        const juce::File parent = file.getParentDirectory(); // one may type a path
        if (parent.isDirectory() || make_if_wanted(parent))
            return file;
        for (folder = parent; !folder.isDirectory();)
            folder = folder.getParentDirectory();
        name = file.getRelativePathFrom(folder); // "3/4" may be meant as a name
    }
}

// Many kinds of files are of one type. What is saved stays of the kind that was proposed, but what
// is made of a help file is a patcher.
static juce::String suffix_for(uint32_t type, const juce::String& proposed) {
    const juce::StringArray suffixes = suffixes_of(type);
    for (const juce::String& each : suffixes)
        if (proposed.endsWithIgnoreCase(each) && !each.equalsIgnoreCase(".zubhelp"))
            return each;
    return suffixes[0];
}

// The type that the name tells, or the one that was chosen, whose suffix the name then gets.
static uint32_t complete_name(juce::File& file, uint32_t chosen, const uint32_t* types, long count,
                              const juce::String& proposed, bool autosuffix) {
    if (const juce::String named = file.getFileName(); autosuffix && named.endsWithChar('.'))
        file = file.getSiblingFile(named.trimCharactersAtEnd("."));
    for (long i = 0; i < count; ++i)
        for (const juce::String& suffix : suffixes_of(types[i]))
            if (file.getFileName().endsWithIgnoreCase(suffix))
                return types[i];
    uint32_t other = 0;
    fileformat_type(file.getFileName().toRawUTF8(), &other);
    // "take 1.2" gets one, too, but not a file that is to be replaced, nor "filter.js". Nothing
    // would open under the suffix of another type, as a patcher called "song.mp3", except texts.
    const bool wanted = other ? other != chosen && other != text_type : !file.existsAsFile();
    const bool is_text = chosen == text_type && has_suffix(file);
    if (autosuffix && ((wanted && !is_text) || other == filetype("APPL")))
        file = juce::File(file.getFullPathName() + suffix_for(chosen, proposed));
    return chosen;
}

long filedialog_save(char* name, short* path, uint32_t* type, const uint32_t* types, long count,
                     short start, const char* proposed, const char* prompt, const char*,
                     long autosuffix) {
    main_thread_only();
    // A title may hold what would lead to another folder.
    juce::String offered = readable_title(proposed).replaceCharacter('/', '-');
    juce::File folder = start_of(start), file, typed;
    const uint32_t usual = type && *type ? *type : count > 0 ? types[0] : 0;
    uint32_t chosen;
    const auto is_refused = [&] { // the browser only asked about the name without suffix
        const OpenDialog open;
        return file != typed && file.existsAsFile() && !may_replace(file);
    };
    while (true) {
        file = typed = ask_where(folder, offered, prompt, patterns_of(types, count));
        if (file == juce::File())
            return -1;
        chosen = complete_name(file, usual, types, count, readable_text(proposed), autosuffix);
        const bool inside = file.isDirectory(); // then it is asked for what goes in there
        if (!inside && !is_refused())
            break;
        folder = inside ? file : file.getParentDirectory();
        offered = inside ? juce::String() : file.getFileName();
    }
    if (!take_folder(file.getParentDirectory(), path))
        return -1;
    copy_filename(name, system_name(file.getFileName().toStdString()));
    if (type && chosen)
        *type = chosen;
    return 0;
}

long filedialog_folder(short* path, short start) {
    main_thread_only();
    // New folders can only be made where something is to be saved.
    const auto chosen = ask(Browser::saveMode | Browser::canSelectDirectories, nullptr,
                            "Choose a Folder", start_of(start), {});
    return !chosen.isEmpty() && chosen[0].createDirectory() && take_folder(chosen[0], path) ? 0
                                                                                            : -1;
}

static chosenfile* new_record(const juce::File& file) {
    auto* const record = (chosenfile*)sysmem_newptrclear(sizeof(chosenfile));
    char name[FILE_NAME_SIZE] = "";
    if (!record || !take_file(file, &record->path, name)) {
        sysmem_freeptr(record);
        return nullptr;
    }
    strncpy_zero(record->name, name, sizeof record->name);
    if (*name)
        fileformat_type(name, &record->type);
    else
        record->type = folder_type;
    return record;
}

long filedialog_several(_linklist** list, short start, const uint32_t* types, long count,
                        bool files, bool folders) {
    main_thread_only();
    *list = nullptr;
    const auto chosen = ask(Browser::openMode | Browser::canSelectMultipleItems |
                                (files ? Browser::canSelectFiles : 0) |
                                (folders ? Browser::canSelectDirectories : 0),
                            nullptr, "Open", start_of(start), patterns_of(types, count));
    for (const juce::File& file : chosen)
        if (chosenfile* const record = new_record(file)) {
            if (!*list) {
                *list = linklist_new();
                linklist_flags(*list, KFLAG_MEMORY);
            }
            linklist_append(*list, record);
        }
    if (*list)
        linklist_readonly(*list, 1);
    return chosen.isEmpty();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

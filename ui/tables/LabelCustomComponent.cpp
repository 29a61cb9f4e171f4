// A cell with a text that can be edited, and what stands beside it: an icon, a button, a unit, or a
// menu of values. Numbers change when they are dragged up and down.
#include "files/types/filetype.h"
#include "graphics/context.h"
#include "kernel/object/symbol_literal.h"
#include "ui/HiddenPointer.h"
#include "ui/dialogs/ModalEditorWindow.h"
#include "ui/lists/keysafterediting.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "ui/menus/popupmenu.h"
#include "ui/tables/DataTableComponent.h"
#include "zub/atom.h"
#include "zub/filedialog.h"
#include "zub/format.h"
#include "zub/path.h"
#include "zub/sysmem.h"
#include "zub/translation.h"

#include <algorithm>
#include <cstring>
#include <memory>

namespace {

// When this is the one type a cell wants, the "choose" button asks for a folder instead of a file,
// see chooseFile.
constexpr uint32_t folder_type = filetype("fold");
// With either flag the last atom of the value is the unit. It is drawn beside the label, and the
// label holds the atoms before it.
constexpr long has_unit = JCELL_TEXT_UNIT_DRAG | JCELL_TEXT_UNIT;

// The atoms of a cell as they are at this moment; later changes in the view do not reach it. In
// cells with a unit, the values 120 and "hz" give "120" as textOfNumber and "hz" as unit.
struct CellValue {
    explicit CellValue(DataViewComponent& view, const DataViewCell& cell) {
        view.getSectionCellValues(cell, &count, atoms);
    }
    juce::String textOfNumber() const { return cell_text(count - 1, atoms); }
    // The test keeps an empty cell from reading the atom before the array.
    juce::String unit() const {
        return count > 0 ? cell_text(1, atoms + count - 1) : juce::String();
    }

    // Goes to the view as 128 and comes back as the number of atoms that are filled in.
    long count = 128;
    atom atoms[512];
};

class BoxyTextButton : public juce::TextButton {
public:
    void paintButton(juce::Graphics& g, bool isMouseOver, bool isMouseDown) override {
        getLookAndFeel().drawButtonBackground(g, *this, findColour(buttonColourId), isMouseOver,
                                              isMouseDown);
        g.setColour(findColour(textColourOffId).withMultipliedAlpha(isEnabled() ? 1.0f : 0.5f));
        // The text grows with the button up to a limit: a height of 20 gives a size of 12, a
        // height of 30 would give 18 and gets 15.
        g.setFont(interface_font(std::min(0.6f * (float)getHeight(), 15.0f), "Bold"));
        g.drawText(getButtonText(), getLocalBounds(), juce::Justification::centred, true);
    }
};

class LabelCustomComponent;

// The cells whose text is a file. They get the wider button, their path is converted for reading,
// and a path that is too long loses its first folders when it is painted.
constexpr long names_file = JCELL_TEXT_BUTTON_CHOOSE | JCELL_TEXT_BUTTON_SET;

// As the rest of the desktop writes paths: "Root:/" begins those of this machine in patchers.
juce::String desktop_path(const juce::String& text) {
    char path[PATH_NAME_SIZE];
    const juce::String name = text.unquoted();
    // path_nameconform returns 0 when it succeeds. If the conversion fails, or the name has
    // another beginning, the text comes back untouched, with its quotes.
    return name.startsWith("Root:/") &&
                   !path_nameconform(name.toRawUTF8(), path, PATH_STYLE_SLASH, PATH_TYPE_BOOT)
               ? juce::String::fromUTF8(path)
               : text;
}

// The name of the file tells more than the folders before it.
juce::String end_of_path(const juce::String& path, const juce::Font& font, int width) {
    juce::String shown = path;
    // The search starts at 1, so a slash at the very beginning does not count as a folder to cut.
    // "/a/b/c.wav" becomes "…/b/c.wav" and then "…/c.wav", until it fits. After the last slash it
    // stops, even if the name alone is still too wide.
    for (int slash = path.indexOfChar(1, '/');
         slash > 0 && font.getStringWidthFloat(shown) > (float)width;
         slash = path.indexOfChar(slash + 1, '/'))
        shown = juce::String::fromUTF8("\u2026") + path.substring(slash);
    return shown;
}

// The text. It tells its cell what the user does with it.
class BoxyLabel : public juce::Label, private juce::Timer {
public:
    BoxyLabel(LabelCustomComponent& owner, long options);
    ~BoxyLabel() override;

    void edit();
    // setText is silent, so the cell hears of the new text once, through textWasEdited, and
    // applies the same rules as to typed text.
    void enter(const juce::String& text) { // as if the user had typed it
        setText(text, juce::dontSendNotification);
        textWasEdited();
    }

    void mouseDown(const juce::MouseEvent& e) override;
    void mouseDrag(const juce::MouseEvent& e) override;
    void mouseUp(const juce::MouseEvent& e) override;
    void mouseDoubleClick(const juce::MouseEvent& e) override;
    void paint(juce::Graphics& g) override;
    void inputAttemptWhenModal() override;

private:
    juce::TextEditor* createEditorComponent() override;
    void editorAboutToBeHidden(juce::TextEditor*) override;
    void textWasEdited() override;
    void timerCallback() override;
    void beginDrag(const juce::MouseEvent& e);
    void endDrag();
    double determineIncrement(int x) const;

    // Lives from the press on a number to its release. While it exists, the view has been told
    // that a change began and still has to hear that it ended, which is the task of endDrag.
    struct Drag {
        HiddenPointer pointer;
        // Kept as a double between the steps, and replaced after each step by what the view
        // reports.
        double value;
        double increment; // for each pixel; 0: whole numbers
        // Where the pointer was on the screen at the last step, not at the press, so that each
        // step adds just its own distance.
        double y;
    };

    LabelCustomComponent& cell;
    // Taken from the options once, when the label is made.
    const bool editsByDoubleClick, dragsWholeNumbers, dragsFractions, filters, namesFile;
    std::unique_ptr<Drag> drag;
    // Read by the timer, which starts at a press: if this is still false after 200 ms, the button
    // is being held.
    bool mouseReleased = true;
};

// setState brings the value from the view into the label, and paintCell draws what stands around
// it. Edits come back through labelTextChanged, steps of a drag through changeValue, and both end
// in setValue. Calls to the view can cost this cell its life or its owner, so the methods hold a
// SafePointer on the stack and look at it before they touch a member again.
class LabelCustomComponent : public DataTableComponent, private juce::Button::Listener {
public:
    // The view must not be null here, since its font is read at once.
    LabelCustomComponent(DataViewComponent* view, long cellOptions, symbol* cellArgument)
        : DataTableComponent(view, cellOptions, cellArgument), label(*this, cellOptions) {
        label.setComponentID("text");
        label.setFont(view->getFont());
        addAndMakeVisible(label);
        // Without this flag the button stays null, which resized and nameButton test for.
        if (!(options & JCELL_TEXT_BUTTON))
            return;
        const bool wide = options & names_file;
        buttonWidth = wide ? 60 : 40;
        button = std::make_unique<BoxyTextButton>();
        // A click on the button must leave the keyboard focus where it is.
        button->setWantsKeyboardFocus(false);
        button->setMouseClickGrabsKeyboardFocus(false);
        button->addListener(this);
        addAndMakeVisible(*button);
        // The label is still empty here, so a button that sets a file begins as "set".
        nameButton();
    }

    // --- For the label

    DataViewComponent* getOwner() const { return owner; }

    void labelTextChanged() {
        const juce::String text = label.getText();
        // A copy, like the text: the lambda below uses only these locals and the static setValue,
        // so it does not need the cell to survive the change.
        const long how = options;
        constexpr long numbers = JCELL_TEXT_DRAG_FLOAT | JCELL_TEXT_DRAG_INT | JCELL_TEXT_UNIT_DRAG;
        // A text such as "4n" begins with a digit and goes on without the test for plain numbers.
        // An empty text yields a null character here, which is no digit.
        const bool istime =
            how & JCELL_TEXT_UNIT_DRAG && juce::CharacterFunctions::isDigit(text[0]);
        if (how & numbers && !istime && typedNumbers(text).empty()) { // the old one stays
            label.setText(readText(), juce::dontSendNotification);
            return;
        }
        const SafePointer<LabelCustomComponent> there(this);
        // Stays false when setValue refuses the text or is not reached. Then the label goes back
        // to what the view holds, silently, so that this does not count as another edit.
        bool taken = false;
        change([&](DataViewComponent& view, const DataViewCell& place) {
            taken = setValue(view, place, text, how);
        });
        if (there && owner && !taken)
            label.setText(readText(), juce::dontSendNotification);
    }

    // Writes straight to the view, without change(): a drag sends its steps here between the
    // beginning and the end that it announces itself.
    void changeValue(const juce::String& text) override {
        if (owner)
            setValue(*owner, cell, text, options);
    }

    // The label calls this when a press has lasted 200 ms, so a menu opens by holding as well as
    // by clicking beside the text.
    void notifyDrag() override {
        if (options & JCELL_TEXT_MENU)
            popupMenu();
    }

    // --- DataTableComponent

    bool returnKeyPressed() override {
        // Opening the editor asks the client, which may refuse or remove the cell. The answer is
        // true only if the cell is still there and its editor is open.
        const SafePointer<LabelCustomComponent> there(this);
        label.edit();
        return there && isEditing();
    }

    void edit() override { label.edit(); }
    bool isEditing() override { return label.isBeingEdited(); }
    juce::TextEditor* getTextEditor() override { return label.getCurrentTextEditor(); }

    // True when the client paints the whole column itself. The label asks this too, or it would
    // draw its text over the client's picture. A missing owner, model or column means false.
    bool shouldNotPaint() override {
        _jdataview* const model = owner ? owner->getModel() : nullptr;
        const _jcolumn* const column = model ? jdataview_id2column(model, cell.column) : nullptr;
        return column && column->custompaint;
    }

    // --- juce::Component

    void resized() override {
        // The label gets what the icon or the button leaves over. With a unit or a menu it takes
        // 60 percent of the cell, at most 60 pixels: 48 in a cell of 80, 60 in one of 200. A menu
        // moves it 14 to the right, which leaves room for the arrows.
        juce::Rectangle<int> area = getLocalBounds();
        if (options & JCELL_TEXT_ICON)
            area.removeFromLeft(20);
        else if (button)
            button->setBounds(area.removeFromLeft(buttonWidth).reduced(1));
        else if (options & (has_unit | JCELL_TEXT_MENU))
            area = area.withX(options & JCELL_TEXT_MENU ? 14 : 0)
                       .withWidth(std::min((int)(0.6 * getWidth()), 60));
        label.setBounds(area);
    }

    void lookAndFeelChanged() override {
        if (owner)
            label.setFont(owner->getFont());
    }

    // Beside the label and the button.
    void mouseDown(const juce::MouseEvent&) override {
        // A click that has just ended an edit does only that. Without the test it would open the
        // menu as well.
        if (owner && !labelJustWentAway() && !owner->isMenuShowing())
            popupMenu();
    }

private:
    // Does nothing during an edit, since setText would overwrite what the user is typing.
    void setState() override {
        if (!owner || isEditing())
            return;
        const SafePointer<LabelCustomComponent> there(this);
        const juce::String text = readText();
        if (!there || !owner)
            return;
        const double indent = owner->getSectionCellIndent(cell);
        if (!there)
            return;
        label.setText(text, juce::dontSendNotification);
        label.setBorderSize({0, 4 + (int)indent, 0, 0}); // where texts of all cells begin
        // Has to follow setText, because "set" or "clear" depends on whether the label is empty.
        nameButton();
        repaint();
    }

    // Expects an owner. The colour and font given to the label here are those it paints with, as
    // JUCE paints children after their parent.
    void paintCell(juce::Graphics& g) override {
        const SafePointer<LabelCustomComponent> there(this);
        const SafePointer<DataViewComponent> view(owner);
        if (shouldNotPaint()) {
            const _jcolumn* const column = jdataview_id2column(view->getModel(), cell.column);
            view->customPaint(column->custompaint, g, cell, getWidth(), getHeight(),
                              view->getListBox()->isRowSelectedInSection(cell.section, cell.row));
            return;
        }
        const juce::Colour colour = view->getSectionCellTextColour(cell);
        // The colour was asked for just before, and the client may have removed the cell
        // meanwhile, so the style is only asked for if both are still there.
        const int style = there && view ? (int)view->getSectionCellTextStyle(cell) : 0;
        if (!there || !view)
            return;
        label.setColour(juce::Label::textColourId, colour);
        juce::Font font = view->getFont();
        font.setStyleFlags(style);
        label.setFont(font);
        // The icon goes into the 20 pixels that resized keeps free at the left.
        if (options & JCELL_TEXT_ICON)
            if (t_jsurface* const icon = view->getSectionCellIcon(cell); icon && there)
                g.drawImageAt(jgraphics_image_from_surface(icon), 0, 0);
        // The arrows stand at unitX and the text of the unit begins 10 pixels after them. Both are
        // drawn by the cell, since the label ends before them.
        if (there && view && options & has_unit) {
            const double x = unitX();
            const juce::String unit = CellValue(*view, cell).unit();
            if (!there || !view)
                return;
            view->drawTextInCell(g, colour.withMultipliedAlpha(isEnabled() ? 1.0f : 0.5f), unit,
                                 x + 10, getWidth() - x - 10, getHeight(), 0, false);
            drawArrows(g, x);
        }
        // Drawn in the 14 pixels before the label.
        if (there && options & JCELL_TEXT_MENU)
            drawArrows(g, 6);
    }

    // 12 pixels after the end of the label as resized places it for units: 60 in a cell of 80, 72
    // in a cell of 200. Change the two together.
    double unitX() const { return std::min(0.6 * getWidth() + 12, 72.0); }

    // The parser allocates the list. It is copied and freed here, so callers own nothing but the
    // vector. A text without numbers gives an empty one.
    static std::vector<atom> typedNumbers(const juce::String& text) {
        long count = 0;
        atom* atoms = nullptr;
        atom_settypednumbers(&count, &atoms, text.toRawUTF8());
        std::vector<atom> numbers;
        numbers.assign(atoms, atoms + count);
        sysmem_freeptr(atoms);
        return numbers;
    }

    // The text as the label shows it, read anew from the view. The owner must be set.
    juce::String readText() const {
        DataViewComponent& view = *owner;
        if (options & has_unit)
            return CellValue(view, cell).textOfNumber();
        const SafePointer<DataViewComponent> there(&view);
        long length;
        // A result of 0 means that the length is known. Then the buffer gets one byte more for the
        // closing null, and a length of 0 or less ends here with an empty text. Otherwise 2048
        // bytes have to do.
        const bool known = !view.getSectionCellTextLength(cell, &length);
        if (!there || (known && length <= 0))
            return {};
        const std::unique_ptr<char[]> text(new char[known ? length + 1 : 2048]);
        view.getSectionCellText(cell, text.get(), known ? (int)length + 1 : 2048);
        const juce::String read = juce::String::fromUTF8(text.get());
        return options & names_file ? desktop_path(read) : read;
    }

    // What the button does, or would do next.
    void nameButton() {
        if (!button)
            return;
        // The flags are tested in the same order as in buttonClicked. Keep it so, or the button
        // would name something other than what it does.
        const char* const name = options & JCELL_TEXT_BUTTON_CHOOSE ? "choose"
                                 : options & JCELL_TEXT_BUTTON_SET
                                     ? (label.getText().isEmpty() ? "set" : "clear")
                                 : options & JCELL_TEXT_BUTTON_VIEW ? "view"
                                 : options & JCELL_TEXT_BUTTON_SCAN ? "scan"
                                                                    : "edit";
        button->setButtonText(juce::String::fromUTF8(str_tr(name)));
    }

    // As "4n" or "2 hz".
    static bool namesUnit(const atom& last) {
        // One small letter is enough: the symbol "4n" counts, while a number or a symbol without
        // small letters does not.
        return last.type == ATYPE_SYM &&
               strpbrk(last.value.as_sym->name, "abcdefghijklmnopqrstuvwxyz");
    }

    // The unit stays, unless another one is typed with a time.
    static bool setValue(DataViewComponent& view, const DataViewCell& place,
                         const juce::String& text, long options) {
        // Without a unit the whole text goes to the client, and its answer says whether it was
        // taken.
        if (!(options & has_unit))
            return view.setSectionCellTextValue(place, text, options & JCELL_TEXT_ONESYMBOL,
                                                options & JCELL_TEXT_STRINGOBJECT);
        const juce::Component::SafePointer<DataViewComponent> there(&view);
        // Read before anything is written, because the old unit may be needed below.
        const CellValue before(view, place);
        // Only the first word is tried as a number, and the rest is parsed separately. "0,5 hz" is
        // split into "0,5" and " hz" and gives two atoms. If the first word holds no number, the
        // whole text is parsed instead.
        const juce::String first = text.trimStart().upToFirstOccurrenceOf(" ", false, false);
        std::vector<atom> value = typedNumbers(first); // as "0,5 hz"
        long count = 0;
        atom* typed = nullptr;
        atom_setparse(
            &count, &typed,
            (value.empty() ? text : text.trimStart().substring(first.length())).toRawUTF8());
        value.insert(value.end(), typed, typed + count);
        sysmem_freeptr(typed);
        // Nothing to store: the false makes labelTextChanged put the old text back.
        if (!there || value.empty())
            return false;
        // Typing "3" over 2 hz gives 3 hz, as the old unit is added again. Typing "3 ms" where
        // units can be dragged keeps ms, since the last atom already names a unit.
        if (before.count > 0 && !(options & JCELL_TEXT_UNIT_DRAG && namesUnit(value.back())))
            value.push_back(before.atoms[before.count - 1]);
        view.setSectionCellValues(place, (long)value.size(), value.data());
        return true;
    }

    // --- Menus of units and of values

    void popupMenu() {
        if (!owner || !isEnabled() || !(options & (has_unit | JCELL_TEXT_MENU)))
            return;
        const SafePointer<LabelCustomComponent> there(this);
        // Tells the view of the click before the menu is built, and the cell may not survive that.
        notifyClicked();
        if (!there || !owner)
            return;
        std::vector<atom> items;
        long ticked = -1;
        // If a cell has the flags of both, the units win.
        const bool units = options & has_unit;
        if (units) {
            long count;
            atom* list;
            owner->getSectionCellUnitSyms(cell, &count, &list);
            // A null list means that there are no units. The list is copied before it is freed,
            // and without items no menu opens.
            if (list)
                items.assign(list, list + std::max(count, 0L));
            sysmem_freeptr(list);
        } else {
            // 512 atoms are kept on the heap here rather than on the stack.
            const auto offered = std::make_unique<atom[]>(512);
            char* enabled;
            long count;
            owner->getSectionCellMenu(cell, &count, offered.get(), &enabled, &ticked);
            items.assign(offered.get(), offered.get() + count);
            sysmem_freeptr(enabled);
        }
        if (!there || !owner || items.empty())
            return;

        const juce::String unit = units ? CellValue(*owner, cell).unit() : juce::String();
        if (!there || !owner)
            return;
        const juce::Colour header = interface_color("inspector_menuheader"_sym);
        DarkStylePopupMenu menu(0, &header);
        // The id of "Other...", one after the last value: 4 when there are three. Units have no
        // such entry, and -1 cannot match, as choices below 1 return before the comparison.
        const int other = units ? -1 : (int)items.size() + 1;
        // Ids are the index plus one, because a JUCE menu returns 0 when nothing was chosen. A
        // separator uses up its index too, so the other ids still lead to the right atom.
        for (int i = 0; i < (int)items.size(); ++i) {
            const juce::String text = cell_text(1, &items[i]);
            // No tick comes with the units, so the first one that reads like the present unit gets
            // it.
            if (units && ticked < 0 && text == unit)
                ticked = i;
            if (text == "-")
                menu.addSeparator();
            else
                menu.addItem(i + 1, text, true, i == ticked);
        }
        if (!units) {
            menu.addItem(other, juce::String::fromUTF8(str_tr("Other...")), true, ticked < 0);
            // The index that belongs to "Other...", so that the menu is placed by this entry when
            // none of the values is ticked.
            if (ticked < 0)
                ticked = other - 1;
        }
        const int chosen = showMenu(menu, getMenuBounds((int)ticked, units ? (int)unitX() : 0, 0));
        if (!there || !owner || chosen < 1)
            return;
        // "Other..." opens the editor for a value that is not in the menu.
        if (chosen == other)
            returnKeyPressed();
        else
            replaceLastAtom(items[chosen - 1]);
    }

    // For units only the unit changes: 120 hz becomes 120 ms. For a value of a single atom the
    // last is also the first, so the whole value is replaced.
    void replaceLastAtom(const atom& chosen) {
        const SafePointer<LabelCustomComponent> there(this);
        CellValue value(*owner, cell);
        // An empty value has no last atom to replace.
        if (!there || value.count < 1)
            return;
        value.atoms[value.count - 1] = chosen;
        change([&](DataViewComponent& view, const DataViewCell& place) {
            view.setSectionCellValues(place, value.count, value.atoms);
        });
        if (there)
            refresh();
    }

    // --- The button

    void buttonClicked(juce::Button*) override {
        if (!owner)
            return;
        const SafePointer<LabelCustomComponent> there(this);
        juce::String text;
        if (options & JCELL_TEXT_BUTTON_CHOOSE) {
            if (!chooseFile(text, true))
                return;
        } else if (options & JCELL_TEXT_BUTTON_SET) {
            // "clear" needs no dialog: the text stays empty and is entered below. Only an empty
            // label asks for a file, and cancelling leaves the cell as it was.
            if (label.getText().isEmpty() && !chooseFile(text, false))
                return;
        } else if (options & JCELL_TEXT_BUTTON_VIEW) {
            return;
        } else if (options & JCELL_TEXT_BUTTON_SCAN) {
            text = juce::String::fromUTF8(str_tr("scanning..."));
        } else if (!editInWindow(text)) {
            return;
        }
        // From here on the text is treated like typed text. The cell may be gone afterwards, hence
        // the second test before the button is named anew.
        if (there)
            label.enter(text);
        if (there)
            nameButton();
    }

    // False when the user chose nothing.
    bool chooseFile(juce::String& text, bool orFolder) const {
        long count;
        uint32_t* types;
        char allocated;
        // The view says through allocated whether the list has to be freed here. It is copied
        // first, and a null list becomes an empty one.
        owner->getSectionCellFileTypes(cell, &count, &types, &allocated);
        const std::vector<uint32_t> wanted(types, types + (types ? std::max(count, 0L) : 0));
        if (allocated)
            sysmem_freeptr(types);

        // Both must begin empty: when a folder is chosen, name stays so, and the path is made from
        // the folder alone.
        char name[FILE_NAME_SIZE] = "", pathname[PATH_NAME_SIZE] = "";
        t_pathid path = 0;
        uint32_t type = 0;
        // Folders are asked for only by the "choose" button, and only if the client wants nothing
        // else.
        if (orFolder && wanted.size() == 1 && wanted[0] == folder_type) {
            if (getfolder(&path))
                return false;
        } else {
            if (open_dialog(name, &path, &type, wanted.data(), (short)wanted.size()))
                return false;
            char found[FILE_NAME_SIZE];
            // The search gets a copy, so that name remains what the user picked.
            snprintf(found, sizeof(found), "%s", name);
            t_pathid where = 0;
            // The bare name is enough if a search for it leads to the same folder. If "kick.wav"
            // is found first in another folder, or not at all, the whole path is stored instead.
            if (!locatefile_extended(found, &where, &type, wanted.data(), (short)wanted.size()) &&
                where == path) {
                text = juce::String::fromUTF8(name);
                return true;
            }
        }
        path_topathname(path, name, pathname);
        text = juce::String::fromUTF8(pathname);
        return true;
    }

    bool editInWindow(juce::String& text) const {
        const SafePointer<DataViewComponent> view(owner);
        const juce::String description = view->getSectionCellDescription(cell);
        if (!view || !view->getModel())
            return false;
        ModalEditorWindow window(view, label.getText(), description, true);
        // Paired with the call after the loop. The model may vanish while the window is open, so
        // it is looked up again there.
        jdataview_entermodalstate(view->getModel(), 1);
        const int result = window.runModalLoop();
        if (view && view->getModel())
            jdataview_entermodalstate(view->getModel(), 0);
        // Filled even when the user cancels; the caller uses it only if the result is true. After
        // the loop nothing of the cell itself is touched, since it may have been deleted.
        text = window.getEditorText();
        return result != 0;
    }

    // Destroyed before the base class, so the owner and the place that its destructor asks for
    // still exist.
    BoxyLabel label;
    std::unique_ptr<BoxyTextButton> button;
    int buttonWidth = 0;
};

// --- The label

BoxyLabel::BoxyLabel(LabelCustomComponent& owner, long options)
    : cell(owner), editsByDoubleClick(!(options & JCELL_TEXT_NO_DOUBLECLICK)),
      dragsWholeNumbers(options & JCELL_TEXT_DRAG_INT),
      dragsFractions(options & (JCELL_TEXT_DRAG_FLOAT | JCELL_TEXT_UNIT_DRAG)),
      filters(options & JCELL_TEXT_FILTER), namesFile(options & names_file) {
}

// A cell can go in the middle of a drag or an edit. The drag is ended for the view, and the
// unfinished text with its selection is handed over before the editor closes. hideEditor(true)
// discards the contents, so they are not stored as an edit.
BoxyLabel::~BoxyLabel() {
    endDrag();
    DataViewComponent* const view = cell.getOwner();
    if (const juce::TextEditor* const editor = view ? getCurrentTextEditor() : nullptr)
        view->keepEdit(cell.getCell(), editor->getText(), editor->getHighlightedRegion());
    hideEditor(true);
}

void BoxyLabel::edit() {
    DataViewComponent* const view = cell.getOwner();
    const SafePointer<BoxyLabel> there(this);
    // Asking the client comes late in the row, and the label is checked right after it, because
    // the answer may have removed it.
    if (!view || !isEnabled() || isBeingEdited() || !view->canEditSectionCell(cell.getCell()) ||
        !there || !cell.getOwner())
        return;
    // Tells the view which cell is edited. editorAboutToBeHidden takes this back.
    cell.getOwner()->setEditedCell(cell.getCell());
    showEditor();
}

void BoxyLabel::editorAboutToBeHidden(juce::TextEditor* editor) {
    if (DataViewComponent* const view = cell.getOwner()) {
        view->setEditedCell({});
        const SafePointer<juce::Component> list(view->getListBox());
        // The editor still exists at this point, so the list takes the keys in a later message. By
        // then the list may be gone, hence the SafePointer.
        juce::MessageManager::callAsync([list] { // when the text has gone
            if (list)
                take_keys_after_editing(*list);
        });
    }
    Label::editorAboutToBeHidden(editor);
}

void BoxyLabel::textWasEdited() {
    cell.labelTextChanged();
}

// JUCE calls this for a click outside the open editor, and Label ends the edit. The cell then
// remembers it, so that the same click does not open its menu.
void BoxyLabel::inputAttemptWhenModal() {
    const SafePointer<BoxyLabel> there(this);
    Label::inputAttemptWhenModal();
    if (there)
        cell.labelWentAway();
}

// Needs an owner, which edit has checked before showing the editor.
juce::TextEditor* BoxyLabel::createEditorComponent() {
    juce::TextEditor* const editor = Label::createEditorComponent();
    DataViewComponent& view = *cell.getOwner();
    const DataViewCell& place = cell.getCell();
    editor->applyFontToAllText(getFont());
    editor->setJustification(juce::Justification::centredLeft);
    editor->setBorder({});
    // The same left edge as the painted label, so the text does not jump when editing begins.
    editor->setIndents(getBorderSize().getLeft(), 0);
    const juce::Colour text = interface_color("toolbar_searchbar_text"_sym),
                       clear = interface_color("inspector_background"_sym).withAlpha(0.0f);
    editor->setColour(juce::TextEditor::backgroundColourId,
                      view.getSectionItemBackgroundColour(place.section, place.row + 1, false));
    editor->setColour(juce::TextEditor::textColourId, text);
    editor->setColour(juce::TextEditor::highlightedTextColourId, text);
    editor->setColour(juce::CaretComponent::caretColourId, text);
    editor->setColour(juce::TextEditor::highlightColourId,
                      interface_color("toolbar_searchbar_hilite"_sym));
    editor->setColour(juce::TextEditor::outlineColourId, clear);
    const juce::String unwanted = filters ? view.getSectionCellFilterVal(place) : juce::String();
    if (unwanted.isNotEmpty()) {
        struct DisallowedCharactersInputFilter : juce::TextEditor::InputFilter {
            explicit DisallowedCharactersInputFilter(const juce::String& c) : characters(c) {}
            // Works on each piece of text before it is inserted, pasted text too: with "/:"
            // unwanted, "a/b" arrives as "ab".
            juce::String filterNewText(juce::TextEditor&, const juce::String& typed) override {
                return typed.removeCharacters(characters);
            }
            const juce::String characters;
        };
        // With true the editor owns the filter and deletes it.
        editor->setInputFilter(new DisallowedCharactersInputFilter(unwanted), true);
    }
    return editor;
}

void BoxyLabel::paint(juce::Graphics& g) {
    // The open editor shows the text itself, and a column painted by the client needs none from
    // here.
    if (isBeingEdited() || cell.shouldNotPaint())
        return;
    const juce::Rectangle<int> area = getBorderSize().subtractedFrom(getLocalBounds());
    g.setColour(findColour(textColourId));
    g.setFont(getFont());
    // Only the picture is shortened; getText still returns the whole path for editing and storing.
    const juce::String text =
        namesFile ? end_of_path(getText(), getFont(), area.getWidth()) : getText();
    // As many lines as fit: a height of 40 with a font of 15 gives two. There is at least one,
    // however low the cell.
    g.drawFittedText(text, area, getJustificationType(),
                     std::max(1, (int)((float)area.getHeight() / getFont().getHeight())),
                     getMinimumHorizontalScale());
}

void BoxyLabel::mouseDoubleClick(const juce::MouseEvent& e) {
    if (editsByDoubleClick && !e.mods.isPopupMenu())
        edit();
}

void BoxyLabel::mouseDown(const juce::MouseEvent& e) {
    const SafePointer<BoxyLabel> there(this);
    cell.notifyClicked();
    if (!there || !cell.getOwner())
        return;
    // The last test looks at the label again after the client was asked. A cell that cannot be
    // edited gets no drag, but still the timer below, so its menu can open.
    if (isEnabled() && cell.getOwner()->canEditSectionCell(cell.getCell()) && there) {
        if (e.mods.isPopupMenu())
            cell.notifyContextualClicked();
        else if (dragsWholeNumbers || dragsFractions)
            beginDrag(e);
    }
    if (!there)
        return;
    mouseReleased = false;
    // One shot: the callback stops the timer first. If the button is still down then and no editor
    // is open, the cell hears of it.
    startTimer(200);
}

void BoxyLabel::timerCallback() {
    stopTimer();
    if (!isBeingEdited() && !mouseReleased)
        cell.notifyDrag();
}

void BoxyLabel::mouseUp(const juce::MouseEvent& e) {
    mouseReleased = true;
    // The pointer has to be put back before endDrag, which destroys it with the rest of the drag.
    if (drag)
        drag->pointer.putBack(e);
    endDrag();
}

// --- Dragging numbers: up is more

void BoxyLabel::beginDrag(const juce::MouseEvent& e) {
    const SafePointer<BoxyLabel> there(this);
    const SafePointer<DataViewComponent> view(cell.getOwner());
    const DataViewCell place = cell.getCell();
    // The beginning is announced before the value is read, so the drag starts from what the client
    // holds after that.
    view->notifyBeginChange(place);
    const double value = !there || !view     ? 0
                         : dragsWholeNumbers ? (double)view->getSectionCellIntegerValue(place)
                                             : view->getSectionCellDoubleValue(place);
    // The label went away during these calls and cannot end the change later, so it is ended here.
    if (!there) {
        if (view)
            view->notifyEndChange(place);
        return;
    }
    drag.reset(new Drag{HiddenPointer(*this), value,
                        dragsWholeNumbers ? 0 : determineIncrement(e.x),
                        (double)e.getScreenPosition().y});
}

void BoxyLabel::endDrag() {
    // Moved out first, so drag is already null when the view is called. A second call, as from the
    // destructor, then does nothing.
    if (const std::unique_ptr<Drag> ended = std::move(drag))
        if (DataViewComponent* const view = cell.getOwner())
            view->notifyEndChange(cell.getCell());
}

// By what was pressed: the digits before the point, the point, or one of the decimals.
double BoxyLabel::determineIncrement(int x) const {
    const juce::String text = getText();
    const int point = text.lastIndexOfChar('.');
    const int start = getBorderSize().getLeftAndRight();
    // Without a point there is no place to judge by, so each pixel counts 0.01.
    if (point < 0)
        return 0.01;
    if (x < start)
        return 1;
    // Finds the character under the pointer by measuring ever longer beginnings of the text. In
    // "12.34" a press on 1 or 2 gives 1 for each pixel, and a press on the point gives 0.1.
    for (int i = 0; i < text.length(); ++i)
        if ((float)(x - start) < getFont().getStringWidthFloat(text.substring(0, i + 1)))
            return i < point ? 1 : i == point ? 0.1 : 1.0 / (10 * (i - point));
    return 0.01;
}

void BoxyLabel::mouseDrag(const juce::MouseEvent& e) {
    if (!drag)
        return;
    drag->pointer.follow(e);
    const double y = e.getScreenPosition().y + drag->pointer.beyondScreen().y;
    // Screen coordinates grow downwards, so old minus new is positive on the way up: from 300 to
    // 296 is 4, which at 0.1 for each pixel adds 0.4. Moving sideways gives 0 and changes nothing.
    const double up = drag->y - y;
    if (up == 0)
        return;
    drag->y = y;
    drag->value += up * (dragsWholeNumbers ? 1 : drag->increment);
    const SafePointer<BoxyLabel> there(this);
    // Just the number is sent; setValue adds the old unit again where there is one.
    cell.changeValue(dragsWholeNumbers ? juce::String((juce::int64)drag->value)
                                       : juce::String(drag->value, 6));
    // The client may have kept it within its limits.
    DataViewComponent* const view = there ? cell.getOwner() : nullptr;
    if (!view || !drag)
        return;
    const double now = dragsWholeNumbers ? (double)view->getSectionCellIntegerValue(cell.getCell())
                                         : view->getSectionCellDoubleValue(cell.getCell());
    // Going on from the stored value lets the number turn at once. If the client stops at 127, ten
    // pixels too many still leave 127 here, and the next pixel down gives 126.
    if (there && drag)
        drag->value = now;
    if (there)
        cell.refresh();
}

} // namespace

// The way in from other files, as the class is local to this one. The new cell belongs to the
// caller.
DataTableComponent* new_text_cell(DataViewComponent* owner, long options, symbol* argument) {
    return new LabelCustomComponent(owner, options, argument);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// Commands and menus as a whole: what an interface file makes, and what each function changes of
// that. Stored beside this file.
#include "files/types/filetype.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "tests/support/folder.h"
#include "tests/support/receiver.h"
#include "tests/support/stored.h"
#include "tests/view/support/view.h"
#include "ui/menus/ZubMenuModel.h"
#include "ui/menus/enumeration.h"
#include "ui/menus/interfacefile.h"
#include "ui/menus/jmenu.h"
#include "ui/menus/keytext.h"
#include "ui/menus/windowitem.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/fileformat.h"
#include "zub/hashtab.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/typedmess.h"

#include <functional>
#include <iterator>
#include <sstream>

namespace {

// The entries differ on purpose in what they give: plain keys beside those ending in "_mac", a
// command with an empty message, and one with neither target nor list. "main" holds submenus as
// well as commands, and also "lost", which nothing here defines, and a number instead of a name.
// Changing an entry changes the stored texts of several tests.
constexpr char s_interface[] = R"({
    "commands": [
        {"message": "first", "label": "First", "target": "wholetarget", "shortcut": "F",
         "icon": "first.svg", "downicon": "down.svg", "caption": "First Caption",
         "downcaption": "Down Caption", "cluename": "clue", "color": "red", "navkey": "q"},
        {"message": "second", "label_mac": "Second", "shortcut_mac": "shift+alt+ctrl+S",
         "target": "wholetarget", "flags_mac": 17, "invmsg": "back", "invlabel": "Back"},
        {"message": "third", "label": "Third", "label_mac": "Never", "target": "owner",
         "shortcut": "F5", "navkey": "t"},
        {"message": "fourth", "label": "Fourth", "navkey": "f", "flags": 512},
        {"message": "undo", "label": "Undo", "target": "wholetarget"},
        {"message": "flat", "label": "Flat", "target": "wholetarget", "enummsg": "fill"},
        {"message": "deep", "label": "Deep", "target": "wholetarget", "flags": 8,
         "enumtarget": "wholelister", "enummsg": "fill", "shortcut": "D"},
        {"message": "", "label": "Nobody"}],
    "menus": [
        {"id": "inner", "label": "Inner", "commands": ["first", "third"], "enabler": "second",
         "icon": "i.svg", "downicon": "d.svg", "caption": "c", "downcaption": "dc",
         "defaultcommand": "third", "navkey": "n", "flags": 4},
        {"id": "free", "label": "Free", "commands": ["third"]},
        {"id": "main", "label": "Main",
         "commands": ["first", "-", "second", "third", "fourth", "undo", "-", "flat", "-", "deep",
                      "inner", "free", "lost", 5]},
        {"id": "other", "label": "Other", "commands_runtime_mac": ["undo", "first"],
         "commands": ["third"]},
        {"id": "bare", "label": "Bare"}]})";

// A missing symbol is written as "null", so it differs from one with an empty name and is never
// dereferenced.
std::string text(const symbol* s) {
    return s ? s->name : "null";
}

// No vector at all gives " none", an empty one gives nothing, so the two can be told apart in the
// stored text.
std::string names(const std::vector<t_jmenu*>* menus) {
    std::string all;
    for (const t_jmenu* const each : menus ? *menus : std::vector<t_jmenu*>())
        all += " " + text(each->id);
    return menus ? all : " none";
}

// Ids are given as they come: only those that the framework knows are told.
std::string id_of(long id, const _jcommand* command) {
    // Numbers from 4353 on are written as "its own", so the stored text doesn't depend on which
    // one was handed out: 4104 stays "4104", 5000 does not show. The mark "(unknown)" means that
    // looking up the id doesn't lead back to this command. With a null command that check is left
    // out.
    const std::string known = command && jcommand_fromid(id) != command ? " (unknown)" : "";
    return (id == 0 ? "0" : id < 4353 ? std::to_string(id) : "its own") + known;
}

// Five numbers in fixed order: kind, key, function, modifiers, glyph.
std::string describe(const MenuShortcut& s) {
    return std::to_string(s.kind) + " " + std::to_string(s.key) + " " + std::to_string(s.function) +
           " " + std::to_string(s.modifiers) + " " + std::to_string(s.glyph);
}

// Entries are only counted here; their details are told by the menus that hold them. The last two
// lines name the menus that refer to the command and those that show its list.
std::string describe(const _jcommand* c) {
    std::ostringstream all;
    all << "command " << text(c->name) << "\n  label " << text(c->label) << "\n  target "
        << text(c->target) << "\n  inverse " << text(c->inversemessage) << ", "
        << text(c->inverselabel) << "\n  list " << text(c->enummessage) << " of "
        << text(c->enumtarget) << "\n  icons " << text(c->icon) << ", " << text(c->downicon)
        << "\n  captions " << text(c->caption) << ", " << text(c->downcaption) << "\n  clue "
        << text(c->cluename) << "\n  color " << text(c->color) << "\n  flags " << c->flags
        << ", state " << c->state << ", navkey " << c->navkey << "\n  shortcut "
        << describe(c->shortcut) << "\n  id " << id_of(c->id, c) << "\n  items " << c->items->size()
        << "\n  in" << names(c->references) << "\n  lists in" << names(c->enummenus) << "\n";
    return all.str();
}

// Writes the menu as it is shown, one line per entry. Only what departs from a plain enabled entry
// is marked, so a disabled and checked one reads 'Undo' disabled checked. Of an id just its
// presence is told, not the number.
std::string describe(const _jm* menu, const std::string& indent = "  ") {
    std::string all;
    for (const _jm* const entry : *menu->items) {
        all += indent + (entry->separator ? "-" : "'" + text(entry->title) + "'") +
               (entry->enabled ? "" : " disabled") + (entry->checked ? " checked" : "") +
               (entry->header ? " header" : "") + (entry->hidden ? " hidden" : "") +
               (entry->hint ? " hint " + text(entry->hint) : "") +
               (entry->id ? " with an id" : "") + "\n";
        // The entries of a submenu follow their title directly, two spaces further in, at any
        // depth.
        if (entry->submenu)
            all += describe(entry->submenu, indent + "  ");
    }
    return all;
}

// Tells both sides of a menu: the items kept by t_jmenu and, under "shown", the native menu made
// from them. A change that reaches only one side is therefore visible. The reference line is 1
// when the native menu leads back to this very menu.
std::string describe(const t_jmenu* m) {
    std::ostringstream all;
    all << "menu " << text(m->id) << "\n  label " << text(m->label) << "\n  enabler "
        << text(m->enabler) << "\n  icons " << text(m->icon) << ", " << text(m->downicon)
        << "\n  captions " << text(m->caption) << ", " << text(m->downcaption) << "\n  default "
        << text(m->defaultcommand) << "\n  navkey " << m->navkey << ", flags " << m->flags
        << "\n  reference " << (jm_getreference(m->native, reference_jmenu) == m) << "\n  items\n";
    // Parent, command and submenu may each be null. The id is checked against the command only for
    // items of kind ITEM_COMMAND; for the others id_of gets null and looks nothing up.
    for (const t_jmenuitem* const i : *m->items)
        all << "    kind " << i->kind << " at " << i->index << " of "
            << text(i->parent ? i->parent->id : nullptr) << ", command "
            << text(i->command ? i->command->name : nullptr) << ", submenu "
            << text(i->submenu ? i->submenu->id : nullptr) << ", id "
            << id_of(i->id, i->kind == ITEM_COMMAND ? i->command : nullptr)
            << (i->enabled ? "" : ", disabled") << (i->textchanged ? ", other text" : "")
            << ", shortcut " << describe(i->shortcut) << ", flags " << (int)i->flags << "\n";
    // Where the list of a command begins moves when entries before it come or go, so it is told
    // beside the items.
    for (const ListPlace& each : *m->lists)
        all << "  list " << text(each.command->name) << " at " << each.begin << "\n";
    all << "  shown\n" << describe(m->native, "    ");
    return all.str();
}

// Fills lists, and says what is enabled: everything whose name doesn't stand in `disabled`.
struct lister {
    // The header is the whole object. What it lists and which commands it disables stands in the
    // statics below, so a test can change the answers without touching the object.
    object ob;
};
// The entries that the next call of fill adds. Tests replace them and then have the lists made
// again.
std::vector<std::string> s_entries;
// s_asked gathers the names that updatecommand was asked about, each after a space, until a test
// takes them out.
std::string s_disabled, s_asked;

// Clears the list before filling it, since otherwise a second call would add to the entries of the
// first. Only "grey" is added as disabled.
void fill(lister*, t_jmenu* menu, _jcommand* command) {
    jmenu_clearenums(menu, command);
    for (const std::string& each : s_entries)
        jmenu_addenum3(menu, command, each.c_str(), nullptr, each != "grey");
}
// Looks for the name as a part of s_disabled: with "third" there, third gets 0 and first gets 3.
// An empty s_disabled gives 3 for any command with a name. A name contained in a longer disabled
// one would count as disabled too.
long updatecommand(lister*, symbol* command, long*) {
    s_asked += " " + text(command);
    return s_disabled.find(command->name) == s_disabled.npos ? 3 : 0;
}

class WholeMenus : public ViewTest {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        jmenu_init();
        // The class is registered once for the whole program, while the object made from it is new
        // for each test.
        static zubclass* const c = [] {
            zubclass* const made =
                class_new("wholelister", nullptr, nullptr, sizeof(lister), nullptr, 0);
            class_addmethod(made, (method)fill, "fill", ATYPE_CANT, 0);
            class_addmethod(made, (method)updatecommand, "updatecommand", ATYPE_CANT, 0);
            class_register("nobox"_sym, made);
            return made;
        }();
        // The same object plays two parts: tests pass it as the owner of a menu, and "deep" finds
        // it through the symbol "wholelister" as the one that fills its list.
        owner = (object*)object_alloc(c);
        "wholelister"_sym->thing = owner;
        "wholetarget"_sym->thing = &receiver_new("target")->ob;
        // These statics outlive a test, so they are set back before the interface is read.
        s_entries = {"a", "grey", "-c"};
        s_disabled = s_asked = "";
        _dictionary* const interface = parse(s_interface);
        jmenu_interface_fromdictionary(interface);
        // Reading leaves the dictionary with the caller, who frees it. After that, whatever was
        // heard during the setup is dropped, so a test starts with nothing heard.
        object_free(interface);
        ::heard();
    }
    void TearDown() override {
        // The symbol is emptied before its object is freed, so nothing can reach a dying object
        // through the name. This also frees what `owner` points to, so that pointer must not be
        // freed separately.
        for (symbol* const each : {"wholelister"_sym, "wholetarget"_sym})
            object_free(std::exchange(each->thing, nullptr));
        ViewTest::TearDown();
    }
    // A menu may be gone, as "free" is after one of the steps, and is then skipped. The commands
    // must all exist, because describe reads them without a check.
    static std::string all() {
        std::string text;
        for (const char* const each :
             {"first", "second", "third", "fourth", "undo", "flat", "deep"})
            text += describe(jcommand_lookup(gensym(each)));
        for (const char* const each : {"main", "inner", "free", "other", "bare"})
            if (const t_jmenu* const menu = jmenu_lookup(gensym(each)))
                text += describe(menu);
        return text;
    }

    // Points to the object bound to "wholelister" and doesn't own it.
    object* owner = nullptr;
};

} // namespace

// The steps run one after another on the same menus, and each starts from what the one before left
// behind. Moving, adding or removing a step therefore changes the stored text of those that
// follow.
TEST_F(WholeMenus, AreReadAndChanged) {
    std::string told = "posted\n" + posted() + "\n\n", before = all();
    told += before + "\n";
    t_jmenu* const menu = jmenu_lookup("main"_sym);
    // Counts from 1 as the menu functions do, so item(1) is the first element. The index is not
    // checked.
    const auto item = [&](long index) { return (*menu->items)[(size_t)index - 1]; };
    // A name and a number, handed to jmenu_new in a later step. The steps capture the array by
    // reference, so it has to live as long as they do.
    atom picked[2];
    atom_setsym(picked, "first"_sym);
    atom_setlong(picked + 1, 3);
    // Each step returns a number that is written beside its name. Where two results matter they
    // are packed into one, and where only the effect on the menus counts it is 0.
    const std::pair<const char*, std::function<long()>> steps[] = {
        {"enable first 0", [] { return jmenu_command_enable("first"_sym, 0); }},
        {"enable first 7", [] { return jmenu_command_enable("first"_sym, 7); }},
        {"enable nobody", [] { return jmenu_command_enable("nobody"_sym, 1); }},
        {"enable second, which opens a menu", [] { return jmenu_command_enable("second"_sym, 0); }},
        {"enable all of the target",
         [] { return jmenu_command_enableall_fortarget("wholetarget"_sym, 0); }},
        {"and again", [] { return jmenu_command_enableall_fortarget("wholetarget"_sym, 1); }},
        {"text of third", [] { return jmenu_command_settext("third"_sym, "Other"_sym); }},
        {"text of nobody", [] { return jmenu_command_settext("nobody"_sym, "Other"_sym); }},
        {"second inverted", [] { return jmenu_command_invert("second"_sym, 1); }},
        {"second as it was", [] { return jmenu_command_invert("second"_sym, 0); }},
        {"nobody inverted", [] { return jmenu_command_invert("nobody"_sym, 1); }},
        {"second ticked 0", [] { return jmenu_command_setstate("second"_sym, 0); }},
        {"first ticked 2", [] { return jmenu_command_setstate("first"_sym, 2); }},
        {"nobody ticked", [] { return jmenu_command_setstate("nobody"_sym, 2); }},
        {"while nothing may change",
         [&] {
             // All four kinds of change are tried while updates are held back. The flag is read
             // before it is released and becomes the last digit: a result of 1 with the flag at 1
             // gives 11. Without the release, the steps after this one would be held back too.
             jmenu_inhibitupdates(2);
             const long result = jmenu_command_setstate("first"_sym, 0);
             jmenu_invalidate(menu, nullptr);
             jmenu_command_invalidate("flat"_sym, nullptr, nullptr);
             jmenu_update(menu, owner);
             const long on = jmenu_updatesinhibited();
             jmenu_inhibitupdates(0);
             return result * 10 + on;
         }},
        {"its state",
         [] {
             // Starts at 9 so that a state which was never written can be recognised in the sum.
             long state = 9;
             const long result = jmenu_command_getstate("first"_sym, &state);
             return result + state;
         }},
        {"nobody's state",
         [] {
             // The hundreds hold the result and the rest the state, so an untouched state still
             // shows as 9 at the end.
             long state = 9;
             const long result = jmenu_command_getstate("nobody"_sym, &state);
             return result * 100 + state;
         }},
        {"ids",
         [] {
             // Two results in one number: the tens tell about the id that is already taken, the
             // last digit about the command that doesn't exist.
             const long taken = jmenu_command_setid("first"_sym, 4104); // the one of undo
             return taken * 10 + jmenu_command_setid("nobody"_sym, 77);
         }},
        {"an id that nobody has", [] { return jmenu_command_setid("fourth"_sym, 77); }},
        {"update, with an owner that knows all but third",
         [&] {
             // Now updatecommand answers 0 for third and 3 for the others. Which commands were
             // asked about is written after the step.
             s_disabled = "third";
             jmenu_update(menu, owner);
             return 0L;
         }},
        {"update, all enabled",
         [&] {
             s_disabled = "";
             jmenu_update(menu, owner);
             return 0L;
         }},
        {"update without an owner",
         [&] {
             // One call has a menu but no owner, the other an owner but no menu.
             jmenu_update(menu, nullptr);
             jmenu_update(nullptr, owner);
             return 0L;
         }},
        {"lists with an owner",
         [&] {
             // Read after the lists were made, so the result shows whether the symbol "owner" is
             // still bound once the call is over.
             jmenu_invalidate(menu, owner);
             return (long)("owner"_sym->thing != nullptr);
         }},
        {"other lists",
         [&] {
             // Fewer entries than before, so leftovers of the longer list would show among the
             // changes.
             s_entries = {"x"};
             jmenu_invalidate(menu, owner);
             return 0L;
         }},
        {"only the deep one",
         [&] {
             // Names a command instead of a menu. If the list of "flat" were made again as well,
             // it would take on "y" and "z" and give itself away.
             s_entries = {"y", "z"};
             jmenu_command_invalidate("deep"_sym, nullptr, owner);
             return 0L;
         }},
        {"empty lists",
         [&] {
             // With nothing to add, fill only clears, so this is the way to a list without
             // entries. The next step fills it again from that state.
             s_entries = {};
             jmenu_invalidate(menu, owner);
             return 0L;
         }},
        {"full ones",
         [&] {
             s_entries = {"1", "2"};
             jmenu_invalidate(menu, owner);
             return 0L;
         }},
        {"entries by their places",
         [&] {
             // Places count from 1. Tried are the first, one far past the end, 0, the last, and
             // the one just behind the last, so both borders are met from inside and outside.
             jmenu_checkitem(menu, 1, 1);
             jmenu_checkitem(menu, 99, 1);
             jmenu_enableitem(menu, 1, 0);
             jmenu_enableitem(menu, 2, 0); // a separator
             jmenu_enableitem(menu, 0, 0);
             jmenu_enableitem(menu, (long)menu->items->size(), 0);
             jmenu_enableitem(menu, (long)menu->items->size() + 1, 0);
             return 0L;
         }},
        {"a list is cleared",
         [&] {
             // First the list of one command, then a call with no command at all.
             jmenu_clearenums(menu, jcommand_lookup("flat"_sym));
             jmenu_clearenums(menu, nullptr);
             return 0L;
         }},
        {"a command is taken out everywhere",
         [&] {
             // No menu is given here, unlike in the step before, so changes may appear in each
             // menu that holds the command.
             jmenu_clearenums(nullptr, jcommand_lookup("third"_sym));
             return 0L;
         }},
        {"and one of a menu",
         [&] {
             jmenu_clearcommands(menu, jcommand_lookup("first"_sym));
             return 0L;
         }},
        {"a new menu of an old name",
         [&] {
             // The id "other" already belongs to a menu from the interface. The result only says
             // whether a menu came back; what became of the old one is seen in the changes.
             return (long)(jmenu_new("other"_sym, "New"_sym, nullptr, nullptr, nullptr, nullptr,
                                     nullptr, nullptr, 5, 6, 2, picked) != nullptr);
         }},
        {"a submenu goes",
         [&] {
             // "free" stands in "main" as a submenu, so its going must also show there. A null
             // menu is passed as well.
             jmenu_free(jmenu_lookup("free"_sym));
             jmenu_free(nullptr);
             return 0L;
         }},
        {"a separator, and an entry again",
         [&] {
             // After the separator come two calls that each lack something, the first an item to
             // append, the second a menu to append to.
             jmenu_addseparator(menu);
             jmenu_appenditem(menu, nullptr, "nothing");
             jmenu_appenditem(nullptr, item(1), "nothing");
             return (long)(jmenu_add(menu, jcommand_lookup("first"_sym)) ==
                           item((long)menu->items->size()));
         }},
    };
    // Only the difference to the step before is written, which keeps the stored text short and
    // puts each effect beside its cause.
    for (const auto& [name, act] : steps) {
        const long result = act();
        const std::string now = all();
        told += std::string(name) + ": " + std::to_string(result) + "\n" + changes(before, now);
        // The names are taken out as they are written, so they can't turn up again under the next
        // step.
        if (!s_asked.empty())
            told += "asked:" + std::exchange(s_asked, "") + "\n";
        before = now;
    }
    expect_stored("tests/ui/menus/menus.txt", told);
}

// The owner of a view is asked first, and the view itself when that one has nothing to say.
TEST_F(WholeMenus, ListWhatAViewOffersUnlessItsOwnerDoes) {
    // The two commands differ in their flags: the list of "flatown" takes the place of its label,
    // while "deepown" keeps the label "Deep" and shows its list in a submenu.
    _dictionary* const interface = parse(R"({
        "commands": [
            {"message": "flatown", "label": "Flat", "target": "owner", "enumtarget": "owner",
             "enummsg": "fill"},
            {"message": "deepown", "label": "Deep", "target": "owner", "enumtarget": "owner",
             "enummsg": "fill", "flags": 8}],
        "menus": [{"id": "owned", "label": "Owned", "commands": ["flatown", "deepown"]}]})");
    jmenu_interface_fromdictionary(interface);
    object_free(interface);
    _patcherview* const view = show(new_patcher());
    // Gives this one view its own fill, whose entry names the view. The plus sign turns the lambda
    // into a function pointer, which can then be cast to a method.
    object_addmethod(
        view,
        (method) +
            [](void*, t_jmenu* menu, _jcommand* command) {
                jmenu_clearenums(menu, command);
                jmenu_addenum(menu, command, "of the view");
            },
        "fill", ATYPE_CANT, 0);
    // What the lister adds differs from what the view adds, so the text of an entry tells who
    // filled the list.
    s_entries = {"of the owner"};
    // Without an owner, or with one that lists nothing, the view fills in. Only the lister takes
    // precedence over it.
    const struct {
        const char* owner;
        void* object;
        const char* entry;
    } cases[] = {{"none", nullptr, "of the view"},
                 {"one that lists nothing", "wholetarget"_sym->thing, "of the view"},
                 {"one that lists", owner, "of the owner"}};
    t_jmenu* const menu = jmenu_lookup("owned"_sym);
    ASSERT_TRUE(menu);
    for (const auto& c : cases) {
        // The owner has to be set before the lists are made, because it is looked for at that
        // moment. For the lister the menu then shows 'of the owner', 'Deep', and below that 'of
        // the owner' again.
        object_attr_setobj(view, "owner"_sym, c.object);
        jmenu_invalidate(menu, view);
        EXPECT_EQ(describe(menu->native), std::string("  '") + c.entry +
                                              "' with an id\n  'Deep'\n    '" + c.entry +
                                              "' with an id\n")
            << c.owner;
    }
    // TearDown frees the objects that served as owners, so the view must not go on pointing to one
    // of them.
    object_attr_setobj(view, "owner"_sym, nullptr);
}

TEST_F(WholeMenus, RunWhatIsChosen) {
    std::string told;
    t_jmenu* const menu = jmenu_lookup("main"_sym);
    // Lists are filled first, so that their entries can be chosen like any other.
    jmenu_invalidate(menu, owner);
    std::vector<long> ids;
    // Writes the result of a choice and what the target heard. Ids above 4352 that belong to an
    // item of the menu are replaced, so if 5000 is such an id, "target: flat 5000" becomes
    // "target: flat (id)". Smaller ids are fixed and stay as they are.
    const auto take = [&](const std::string& what, long result) {
        std::string heard = ::heard();
        for (const t_jmenuitem* const item : *menu->items) // as they come
            if (const size_t at = heard.find(std::to_string(item->id));
                item->id > 4352 && at != heard.npos)
                heard.replace(at, std::to_string(item->id).size(), "(id)");
        told += what + ": " + std::to_string(result) + "\n    " + heard + "\n";
    };
    // Runs from 0 to one past the last place, though valid places go from 1 to the size, so a
    // choice outside the menu is tried at both ends.
    for (long i = 0; i <= (long)menu->items->size() + 1; ++i) {
        const long result = jmenu_processitem(menu, i, nullptr);
        take("entry " + std::to_string(i), result);
    }
    // Separators and submenus have no command and are left out here. The others are run again by
    // id, to be compared with the choice by place.
    for (const t_jmenuitem* const item : *menu->items)
        if (item->id && item->command) {
            const long result = jmenu_process(item->id, nullptr);
            take("by the id of " + text(item->command->name), result);
        }
    // The id given is not the command's own, so the stored text shows which of the two the target
    // is told.
    for (const char* const name : {"first", "second", "third", "fourth", "deep"}) {
        _jcommand* const command = jcommand_lookup(gensym(name));
        take(std::string(name) + " with another id",
             jmenu_command_process(command, 12345, nullptr));
    }
    expect_stored("tests/ui/menus/chosen.txt", told);
}

// --- Folders

TEST_F(WholeMenus, ListFolders) {
    // A small tree with each case once: a file without suffix, a hidden one, nested folders, a
    // folder with nothing but a hidden file, and one that a filter can leave out.
    TestFolder files;
    for (const char* const name :
         {"b.zubpat", "a.txt", "w.wav", "no suffix", ".hidden", "sub/c.txt", "sub/deeper/d.zubpat",
          "empty/.hidden", "left/e.zubsnip"})
        files.write(name, "{}");
    // The menu "bare" has no commands of its own, so whatever it shows comes from the enumeration.
    // The command "fourth" merely owns the entries, which lets them be cleared together.
    t_jmenu* const menu = jmenu_lookup("bare"_sym);
    _jcommand* const command = jcommand_lookup("fourth"_sym);
    // A result other than 0 leaves the file out: "a.txt" gives 1, "b.zubpat" gives 0.
    const jmenu_filter without_a = [](uint32_t, const char* name, short) {
        return (long)(*name == 'a');
    };
    // The same for folders, where the type must be that of a folder too, so a file called "left"
    // would stay.
    const jmenu_filter without_left = [](uint32_t type, const char* name, short) {
        return (long)(type == filetype("fold") && !strcmp(name, "left"));
    };
    // The cases change one or two settings at a time, so a difference in the stored text points to
    // its cause.
    const struct {
        const char* name;
        long options, kinds, database;
        jmenu_filter filter, folders;
        const char* suffix;
    } cases[] = {
        {"the folder", 0, 0, 0, nullptr, nullptr, nullptr},
        {"without suffixes, with dots", ENUMERATE_NOSUFFIX | ENUMERATE_DOTS, 0, 0, nullptr, nullptr,
         nullptr},
        {"with those in it", ENUMERATE_SUBFOLDERS, 0, 0, nullptr, nullptr, "x"},
        {"but for a folder and a", ENUMERATE_SUBFOLDERS, 0, 0, without_a, without_left, nullptr},
        {"without files", ENUMERATE_SUBFOLDERS, 0, 1, nullptr, nullptr, nullptr},
        {"patchers", ENUMERATE_SUBFOLDERS, TYPELIST_PATCHERS, 0, nullptr, nullptr, nullptr},
        {"snippets", ENUMERATE_SUBFOLDERS, TYPELIST_SNIPPETS, 0, nullptr, nullptr, nullptr},
    };
    std::string told;
    for (const auto& c : cases) {
        // Each case has its own table, which links the entries to their files. The lookups below
        // depend on it, so it is freed only after them.
        _hashtab* const table = hashtab_new(0);
        jmenu_enumerate_path_ext(menu, command, files.id(), c.options, c.filter, c.folders, c.kinds,
                                 table, c.database, c.suffix);
        told += std::string(c.name) + "\n" + describe(menu->native);
        // Asks with and without the suffix, for a file that lies in a subfolder, and for one that
        // doesn't exist.
        for (const char* const name : {"a", "a.txt", "c", "nobody"}) {
            uint32_t type = 0;
            short folder = 0;
            // An unlikely number and, below, a dash are set beforehand, so values that the lookup
            // leaves alone can be seen.
            long data = 5;
            char found[FILE_NAME_SIZE] = "-";
            const long result =
                jmenu_enumerate_getfilebyname(table, name, &type, found, &folder, &data);
            // 0 means found. Names that aren't found leave no line.
            if (!result)
                told += std::string("  ") + name + " is " + found + ", data " +
                        std::to_string(data) + ", " +
                        (folder == files.id()        ? "here"
                         : folder == files.id("sub") ? "in sub"
                                                     : "?") +
                        "\n";
        }
        // Now the other way, from the id of an entry to its file. Entries that stand for no file
        // are passed over.
        for (const t_jmenuitem* const item : *menu->items) {
            uint32_t type = 0;
            short folder = 0;
            char found[FILE_NAME_SIZE] = "-";
            if (!jmenu_enumerate_getfile(table, item->id, &type, found, &folder, nullptr))
                told += std::string("  '") + jmenuitem_text(item) + "' stands for " + found + "\n";
        }
        object_free(table);
        // The next case must begin with an empty menu.
        jmenu_clearenums(menu, command);
    }
    // Nothing is cleared between the two rounds, so the second shows what ENUMERATE_APPEND does
    // with entries that are already there. The cast gives both values one type, which the list in
    // braces needs.
    for (const long options : {0, (int)ENUMERATE_APPEND}) {
        jmenu_enumerate_path(menu, command, files.id("sub"), options, nullptr, 0, nullptr, nullptr);
        told += "options " + std::to_string(options) + "\n" + describe(menu->native);
    }
    _hashtab* const table = hashtab_new(0);
    // Static, so that the lambda below can use it without a capture and still be passed as a plain
    // function pointer.
    static const char* const texts[] = {"one", "two", "three"};
    // Called with rising indexes until it returns 0, which it does from 3 on. "one" and "three"
    // get the argument as their data, "two" gets null.
    const jmenu_datacallback give = [](long index, void* argument, char* to, void** data) {
        if (index >= 3)
            return 0L;
        strcpy(to, texts[index]);
        *data = index == 1 ? nullptr : argument;
        return 1L;
    };
    // The 99 is a number carried in a pointer. It is never dereferenced, only written out again
    // below.
    jmenu_enumerate_data(menu, command, nullptr, give, (void*)99L, table);
    told += "data\n" + describe(menu->native);
    for (const t_jmenuitem* const item : *menu->items) {
        void* data = nullptr;
        // The table is keyed by the id of the entry, cast to a symbol pointer just to fit the
        // signature. Data that is missing and data that is null both read as 0.
        hashtab_lookup(table, (symbol*)item->id, &data);
        told += std::string("  '") + jmenuitem_text(item) + "' has " + std::to_string((long)data) +
                "\n";
    }
    object_free(table);
    expect_stored("tests/ui/menus/folders.txt", told);

    EXPECT_FALSE(jcommand_iswatchingpath(command, files.id()));
    EXPECT_FALSE(jcommand_iswatchingpath(nullptr, files.id()));
    // Watching one folder must not count for another. The call without a command names "sub", and
    // the last check shows that it did not end up with this command.
    jcommand_watchpath(command, files.id(), 3);
    jcommand_watchpath(nullptr, files.id("sub"), 3);
    EXPECT_TRUE(jcommand_iswatchingpath(command, files.id()));
    EXPECT_FALSE(jcommand_iswatchingpath(command, files.id("sub")));
}

// --- The bar

TEST_F(WholeMenus, StandInABar) {
    // The bar that is in place is put aside and set again at the end, so this test can build and
    // destroy one of its own.
    ZubMenuModel* const others = jm_getbar();
    jm_setbar(nullptr);
    // "barmain" has separators at both ends and two in a row, "barempty" holds only a command for
    // another target and a separator, and "lost" is no menu at all. What the bar makes of these is
    // in the stored text.
    _dictionary* const interface = parse(R"({
        "commands": [
            {"message": "barkey", "label": "Key", "target": "wholetarget", "shortcut": "shift+K"},
            {"message": "barnavigated", "label": "Navigated", "target": "wholetarget", "navkey": "v"},
            {"message": "barheader", "label": "Header", "target": "wholetarget", "flags": 512},
            {"message": "barnobody", "label": "Nobody's", "target": "zub"},
            {"message": "barend", "label": "Before<end>After", "target": "wholetarget", "flags": 16}],
        "menus": [
            {"id": "barinner", "label": "Inner", "commands": ["barkey", "barnobody"]},
            {"id": "barempty", "label": "Empty", "commands": ["barnobody", "-"]},
            {"id": "barmain", "label": "Main",
             "commands": ["-", "barkey", "-", "-", "barnavigated", "barheader", "barnobody", "-",
                          "barend", "barinner", "barempty", "-"]},
            {"id": "barapple", "label": "<apple>", "commands": ["barnavigated"]}],
        "menubar": {"id": "bar", "menus_runtime": ["barmain", "barempty", "barapple", "lost"]}})");
    jmenu_interface_fromdictionary(interface);
    object_free(interface);
    jmenu_startup();
    std::string told;
    // A std::function, because the lambda has to call itself for submenus. As with describe, only
    // marks that apply are written.
    const std::function<void(const juce::PopupMenu&, const std::string&)> tell =
        [&](const juce::PopupMenu& menu, const std::string& indent) {
            for (juce::PopupMenu::MenuItemIterator i(menu); i.next();) {
                const juce::PopupMenu::Item& item = i.getItem();
                // Null for separators, headings and submenus whose id belongs to no command;
                // nothing is said to run then.
                const _jcommand* const command = jcommand_fromid(item.itemID);
                told += indent + (item.isSeparator ? "-" : "'" + item.text.toStdString() + "'") +
                        (item.isSectionHeader ? " header" : "") + (item.isTicked ? " ticked" : "") +
                        (item.isEnabled ? "" : " disabled") +
                        (command ? " runs " + text(command->name) : "") +
                        (item.shortcutKeyDescription.isEmpty()
                             ? ""
                             : " key " + item.shortcutKeyDescription.toStdString()) +
                        (item.commandManager ? " managed" : "") + "\n";
                if (item.subMenu)
                    tell(*item.subMenu, indent + "  ");
            }
        };
    // Goes one index past the last name on purpose. A juce::StringArray gives an empty string
    // there, so the model is asked for a menu that it doesn't have.
    const auto menus = [&](const char* when) {
        const juce::StringArray names = jm_mainmenu().getMenuBarNames();
        told += std::string(when) + ": " + names.joinIntoString(", ").toStdString() + "\n";
        for (int i = 0; i <= names.size(); ++i)
            tell(jm_mainmenu().getMenuForIndex(i, names[i]), "  ");
    };
    menus("at first");
    // The changes are made on commands and on the native menu, not on the bar, and then the menus
    // are asked for again to see whether they arrive.
    jmenu_command_enable("barkey"_sym, 0);
    jmenu_command_setstate("barkey"_sym, 1);
    jmenu_command_setstate("barend"_sym, 0);
    jm_entry(jmenu_lookup("barmain"_sym)->native, 5)->hidden = 1;
    menus("with one disabled, and one hidden");
    told += "as a popup menu\n";
    // The same native menu once more, this time built as a popup instead of through the bar.
    tell(jm_jucemenu(jmenu_lookup("barmain"_sym)->native, jm_getbar(), true), "  ");
    for (const char* const name : {"barkey", "barnavigated"})
        told += std::string(name) + " has the key '" +
                jcommand_keytext(jcommand_lookup(gensym(name))).toStdString() + "'\n";
    told += "nobody has '" + jcommand_keytext(nullptr).toStdString() + "'\n";
    // Begins empty with id 0, so the name, description, category and flags told below were filled
    // in by the bar.
    juce::ApplicationCommandInfo info(0);
    const long id = jcommand_lookup("barkey"_sym)->id;
    jm_getbar()->getCommandInfo((int)id, info);
    told += "known as " +
            (info.shortName + ", " + info.description + ", " + info.categoryName).toStdString() +
            ", flags " + std::to_string(info.flags) + "\n";
    // Acts as if the entry had been chosen with the mouse. The first 14 characters are just
    // "target: barkey"; the id behind them is cut off, since it is not fixed.
    jm_mainmenu().menuItemSelected((int)id, 0);
    told += "chosen: " + ::heard().substr(0, 14) + "\n";
    // Asked for once more after forgetting, to show what remains of the key text when the bar no
    // longer knows the command.
    jm_forgetcommand(id);
    told += "forgotten: '" + jcommand_keytext(jcommand_lookup("barkey"_sym)).toStdString() + "'\n";
    expect_stored("tests/ui/menus/bar.txt", told);
    // This test's bar is destroyed before the former one is put back, so that one is never
    // touched.
    jm_destroybar(jm_getbar());
    jm_setbar(others);
}

TEST_F(WholeMenus, KnowKeysByOtherNames) {
    using K = juce::KeyPress;
    const int ctrl = juce::ModifierKeys::ctrlModifier, shift = juce::ModifierKeys::shiftModifier,
              alt = juce::ModifierKeys::altModifier;
    std::string told;
    // Tries 15 keys with five sets of modifiers and writes only those that jm_menukey turns into
    // another key, so a missing line means that the key stays itself.
    for (const int code :
         {(int)'+', (int)'=', (int)'-', (int)'0', (int)'8', (int)'y', (int)'Y', (int)'z', (int)'a',
          0x7f, K::numberPadAdd, K::numberPadSubtract, K::numberPad0, K::F1Key, K::deleteKey})
        for (const int held : {0, shift, ctrl, ctrl | shift, ctrl | alt}) {
            const K key(code, held, 0), known = jm_menukey(key);
            // The character 0x7f can't be seen in a text file and is written as "erase".
            if (known != key)
                told += (key.getTextDescription() + " is " + known.getTextDescription() + "\n")
                            .replace("\x7f", "erase")
                            .toStdString();
        }
    // The plus sign is the hard case, being both what joins the parts and a key: alone, and as the
    // last part of "ctrl + +". An empty text is tried too.
    for (const char* const each :
         {"ctrl + S", "ctrl + shift + F5", "a", "", "+", "ctrl + +", "page up"})
        told +=
            std::string("'") + each + "' is written '" + shortcut_text(each).toStdString() + "'\n";
    expect_stored("tests/ui/menus/keys.txt", told);
}

// Names of windows in menus.
TEST_F(WholeMenus, NameWindows) {
    // Out of order on purpose, and the last without a title, which is then shown as "<untitled>".
    _jpatcher* const patchers[] = {new_patcher(R"({"title": "b"})"),
                                   new_patcher(R"({"title": "a"})"), new_patcher()};
    std::vector<windowitem*> items;
    for (_jpatcher* const each : patchers)
        items.push_back(windowitem_new(each, nullptr));
    std::string told;
    // Each item is compared with all of them, itself included. For "b" that gives "= > >": equal
    // to itself, and after both "a" and the one without a title.
    for (const windowitem* const each : items) {
        char title[2048];
        windowitem_makemenutitle(each, title);
        told += title;
        for (const windowitem* const other : items) {
            const long order = windowitem_comparetitles(each, other);
            told += order < 0 ? " <" : order > 0 ? " >" : " =";
        }
        told += "\n";
    }
    EXPECT_EQ(told, "b = > >\na < = >\n<untitled> < < =\n");
    // The items are freed here; the patchers they were made for are not.
    for (windowitem* const each : items)
        object_free(each);

    // Three ways for an inner patcher to be named: by what follows in its box's text, by the box's
    // varname, or not at all. The song itself lies in no other patcher, so its place is empty.
    _jpatcher* const song = new_patcher(R"({"title": "song", "boxes": [
        {"box": {"zubclass": "newobj", "id": "a", "text": "p voice 2", "patcher": {"boxes": []}}},
        {"box": {"zubclass": "newobj", "id": "b", "text": "p", "varname": "bass", "patcher": {"boxes": []}}},
        {"box": {"zubclass": "newobj", "id": "c", "text": "p", "patcher": {"boxes": []}}}]})");
    const auto place = [](void* x) {
        char text[2048];
        windowitem_makeplace((_jpatcher*)x, text);
        return std::string(text);
    };
    const auto inside = [song](symbol* id) {
        return jbox_get_object(jpatcher_getboxfromid(song, id));
    };
    EXPECT_EQ(place(inside("a"_sym)), " \u2013 song: voice 2");
    EXPECT_EQ(place(inside("b"_sym)), " \u2013 song: bass");
    EXPECT_EQ(place(inside("c"_sym)), " \u2013 song");
    EXPECT_EQ(place(song), "");
    // The second "a" becomes "a 3" because "a 2" is already the title of another window. The place
    // is added only where titles clash: the "b" of the song and that of the tune need it, while
    // "c" stands alone and goes without. Two equal titles in the same place get a number in front
    // of it, as in "b 2 in song".
    const std::vector<std::string> titles{"a",         "a 3", "b in song", "b 2 in song",
                                          "b in tune", "a 2", "c"};
    EXPECT_EQ(windowlist_titles({{"a", ""},
                                 {"a", ""},
                                 {"b", " in song"},
                                 {"b", " in song"},
                                 {"b", " in tune"},
                                 {"a 2", ""},
                                 {"c", " in song"}}),
              titles);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

/*
 * Plays stories: files in which each command for a live patcher is followed by indented lines that
 * tell what came of it. tell hands each command to act, which carries it out and, unless the verb
 * returns early, calls report. That takes a flat picture of the patcher with state, compares it
 * with the last one, and tries undo and redo if there is a new step. What is said gathers in
 * result, which is compared with the file at the end. A patcher has to be opened before the
 * commands that work on one, as last, lastserial and known carry over from one to the next.
 */
#include "tests/patcher/support/stories.h"

#include "files/paths/writingthread.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "parameters/parameters.h"
#include "parameters/record.h"
#include "patcher/boxes/box.h"
#include "patcher/boxsets/boxgroups.h"
#include "patcher/check.h"
#include "patcher/defaults/defaults.h"
#include "patcher/dragging/jdrag.h"
#include "patcher/editing/editorlog.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "patcher/saving/recoveryrecords.h"
#include "patcher/scripting/scripting.h"
#include "patcher/views/patchertabs.h"
#include "tests/objects/support/popups.h"
#include "tests/patcher/support/lampbox.h"
#include "tests/patcher/support/records.h"
#include "tests/patcher/support/shippedboxes.h"
#include "tests/support/atoms.h"
#include "tests/support/kept.h"
#include "tests/support/objects.h"
#include "tests/support/stored.h"
#include "tests/support/texts.h"
#include "tests/support/usednames.h"
#include "zub/atom.h"
#include "zub/atomtext.h"
#include "zub/attr.h"
#include "zub/hashtab.h"
#include "zub/itm.h"
#include "zub/keys.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/outlet.h"
#include "zub/path.h"
#include "zub/qelem.h"
#include "zub/style.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cmath>
#include <deque>
#include <dlfcn.h>
#include <functional>
#include <iterator>
#include <regex>
#include <set>
#include <sstream>
#include <tuple>

extern short g_editorlogs_folder;

// The classes are set up before the first patcher is made, because usual is read from one. The two
// upcalls that are kept here are put back by TearDown.
void StoryTest::SetUp() {
    CordTest::SetUp();
    start_objects();
    itm_initclass();
    load_shippedboxes();
    make_lampclass();
    lookup = g_upcalls.localize_lookupstring;
    packages = g_upcalls.packages_createsubpathlist;
    // A text that is looked up is its own key, so stories read alike whatever the language.
    g_upcalls.localize_lookupstring = [](symbol*, symbol* element, const char** text) {
        *text = element->name;
        return 0L;
    };
    // The record of an empty patcher. shorten uses it to drop the settings that say nothing.
    usual = json_value::parse(saved(new_patcher()))["patcher"];
    // Takes away what starting up has posted, or the first command would seem to have caused it.
    posted();
}

void StoryTest::TearDown() {
    g_outlet_cache = 0;
    g_upcalls.localize_lookupstring = lookup;
    g_upcalls.packages_createsubpathlist = packages;
    for (_dictionary* const each : records)
        object_free(each);
    CordTest::TearDown();
    // Patchers that were opened with these two hold only references to them, so they go after the
    // base class has torn down its patchers.
    object_free(own);
    object_free(override);
    // Only a story with "logs" sets the folder. Writing is finished before files, where the logs
    // lie, is let go.
    if (std::exchange(g_editorlogs_folder, 0))
        writing_finish();
    windows.reset();
    // This was made from the folder in files, so it goes first.
    searched.reset();
    files.reset();
}

jpatchercontroller* StoryTest::controller() const {
    return (jpatchercontroller*)jpatcher_get_controller(p);
}

// The newest step is at the head of the stack. Null means that there is nothing to undo. Callers
// compare its serial number with lastserial to see whether a command made a step.
undoable_command* StoryTest::top() const {
    const _linklist* const all = controller()->undo->undostack;
    return all->head ? (undoable_command*)all->head->thing : nullptr;
}

// --- What there is

// The settings that every new patcher has say nothing, wherever one lies in a record. Nor does the
// number under which this run knows it.
static void shorten(json_value& record, const json_value& usual) {
    // Only an entry with the very value of an empty patcher goes; one that was changed stays.
    // state hands in what lies under the outermost "patcher", so the settings of the whole patcher
    // stay and those of patchers inside boxes are thinned out.
    if (record.is_object()) {
        if (const auto patcher = record.find("patcher"); patcher != record.end())
            for (const auto& [key, value] : usual.items())
                if (patcher->contains(key) && (*patcher)[key] == value)
                    patcher->erase(key);
        record.erase("##document##");
    }
    // Goes down through objects and arrays alike, so a patcher in a box of a patcher in a box is
    // reached, too.
    if (record.is_structured())
        for (json_value& each : record)
            shorten(each, usual);
}

// Gives each setting one key, so that two patchers can be compared entry by entry. The text of box
// a is under "a.text", and that of box b in the patcher of a is under "a/b.text". The prefix in is
// empty for the outermost patcher and "a/" for the one in a.
static void flatten(const json_value& patcher, const std::string& in,
                    std::map<std::string, std::string>& all) {
    std::string keys;
    for (const auto& [key, value] : patcher.items()) {
        keys += (keys.empty() ? "" : " ") + key;
        std::string order;
        if (key == "boxes") {
            for (const json_value& each : value) {
                const json_value& box = each["box"];
                const std::string id = in + box.value("id", "");
                order += (order.empty() ? "" : " ") + box.value("id", "");
                // A patcher in the box is flattened under its longer prefix. Of the rectangle of a
                // newobj only the corner is kept, so [10, 20, 60, 22] becomes "10,20" under
                // ".place".
                for (const auto& [name, setting] : box.items())
                    if (name == "patcher")
                        flatten(setting, id + "/", all);
                    else if (name == "patching_rect" && box["zubclass"] == "newobj")
                        all[id + ".place"] = setting[0].dump() + "," + setting[1].dump();
                    else if (name != "id") // the fonts of the machine decide how large texts are
                        all[id + "." + name] = setting.dump();
            }
            // Only the ids, as in "a b". A box that moves in the stack changes this one entry and
            // none of its settings.
            all[in + key] = order;
        } else if (key == "lines") {
            for (const json_value& each : value) {
                // A copy, since port takes both ends out of it. What is left are the settings of
                // the cord.
                json_value cord = each["patchline"];
                const auto port = [&](const char* end) {
                    const json_value place = cord[end];
                    cord.erase(end);
                    return place[0].get<std::string>() + ":" + place[1].dump();
                };
                // The ends make the key and the rest the value: from outlet 0 of a to inlet 1 of b
                // is "a:0-b:1". A cord that is moved to another inlet therefore shows as one entry
                // gone and one new.
                const std::string from = port("source"), to = port("destination");
                all[in + from + "-" + to] = cord.dump();
            }
        } else if (key == "snapshot" && value.contains("snapshotlist")) {
            const json_value& list = value["snapshotlist"];
            // The number of the current snapshot, or -1 if the record names none, followed by the
            // snapshot itself. The entries of the list get keys of their own below, counted from
            // 0.
            all[in + "snapshot"] = std::to_string(list.value("current_snapshot", -1)) + " " +
                                   value.value("snapshot", json_value()).dump();
            size_t number = 0;
            for (json_value each : list["entries"]) {
                if (each.contains("fileref")) // the rest tells of this run
                    each["fileref"] = each["fileref"]["filename"];
                all[in + "snapshot " + std::to_string(number++)] = each.dump();
            }
        } else if (key != "appversion") {
            all[in + key] = value.dump();
        }
    }
    // All names in the order in which they lie in the record, even those that got no entry above,
    // such as "appversion". So a change of order shows.
    all[in + "keys"] = keys;
}

// The value of an attribute as one text. If one of its atoms is an object, the text is only
// "(object)", as a pointer would differ from run to run. Without atoms it is empty.
static std::string text_of(void* x, symbol* name) {
    long count = 0, size = 0;
    atom* atoms = nullptr;
    char* text = nullptr;
    object_attr_getvalueof(x, name, &count, &atoms);
    std::string all;
    for (long i = 0; i < count; ++i)
        if (atoms[i].type == ATYPE_OBJ)
            all = "(object)";
    // Zero from atom_gettext means that text was made. Both it and the atoms are freed here, after
    // the copy.
    if (all.empty() && count > 0 && !atom_gettext(count, atoms, &size, &text, 0) && text)
        all = text;
    sysmem_freeptr(text);
    sysmem_freeptr(atoms);
    return all;
}

static std::vector<symbol*> attributes_of(void* x) {
    long count = 0;
    symbol** names = nullptr;
    object_attr_getnames(x, &count, &names);
    std::vector<symbol*> all(names, names + count);
    sysmem_freeptr(names);
    // By spelling and not by address, since symbols lie elsewhere in each run.
    std::ranges::sort(all, {}, [](const symbol* each) { return std::string(each->name); });
    return all;
}

// A picture of the outermost patcher, even while p is one inside it. The attributes of watched
// objects are added under keys such as "(a) text"; one that can't be found at the moment is passed
// over, so its attributes show as gone.
StoryTest::flatrecord StoryTest::state() const {
    flatrecord all;
    json_value record = json_value::parse(saved(whole))["patcher"];
    shorten(record, usual);
    flatten(record, "", all);
    // These names are looked up in p, unlike the record above, which is that of whole.
    for (const std::string& each : watched)
        if (void* const x = named(each))
            for (symbol* const name : attributes_of(x))
                all["(" + each + ") " + name->name] =
                    text_of(x, name) + (object_attr_getinherited(x, name) ? " inherited" : "");
    return all;
}

// All of a box, whose keys begin with "a." or, in its patcher, with "a/".
static std::map<std::string, std::string> record_of(const std::map<std::string, std::string>& all,
                                                    const std::string& box) {
    std::map<std::string, std::string> one;
    // In ASCII the dot, the slash and the zero follow one another, so the range from "a." up to
    // "a0" holds the keys that go on with a dot or a slash and no others: "a-1.text" comes before
    // it and "ab.text" after. The name of the box is cut off, so that records of different boxes
    // can be compared.
    for (auto i = all.lower_bound(box + "."), end = all.lower_bound(box + "0"); i != end; ++i)
        one[i->first.substr(box.size())] = i->second;
    return one;
}

void StoryTest::say_changes(const std::string& of, const flatrecord& before,
                            const flatrecord& now) {
    for (const std::string& each : changed(before, now))
        say(of + each);
}

// A box that comes is compared with the one most like it that the story has had.
bool StoryTest::say_like(const std::string& when, const std::string& box, const flatrecord& now) {
    const flatrecord* closest = nullptr;
    std::string name;
    // To be like another, a box must differ in fewer entries than half of its own: with 20 entries
    // in 9 at most.
    size_t fewest = now.size() / 2;
    for (const auto& [each, record] : known) {
        // Begins with all entries of both and takes off two for an equal one and one for a key
        // with another value. So a changed value counts one, and an entry that only one side has
        // counts one, too. Records of 10 and 11 entries, with 9 equal and 1 changed, give 21 - 18
        // - 1 = 2.
        size_t differences = record.size() + now.size();
        for (const auto& [key, value] : now)
            if (const auto other = record.find(key); other != record.end())
                differences -= other->second == value ? 2 : 1;
        if (differences < fewest) {
            fewest = differences;
            closest = &record;
            name = each;
        }
    }
    if (closest) {
        say(when + box + " is like " + name);
        say_changes(when + box, *closest, now);
    }
    // Only now, since closest may point to this very entry if the name was used before.
    known[box] = now;
    // True if all has been said of the box. With false, the caller leaves its entries to be told
    // in full.
    return closest;
}

// Tells how two pictures differ, in as few lines as it can. A box that went is one line, a box
// that came is told by what sets it apart from a similar one, and only the rest is told entry by
// entry. Equal pictures say nothing.
void StoryTest::compare(const std::string& when, const flatrecord& before, const flatrecord& now) {
    const std::string kind = ".zubclass"; // that every box has
    // The boxes of the old picture are remembered first, so even one that has just gone can serve
    // as the model for one that comes. Keys in parentheses are attributes of watched objects and
    // not boxes.
    for (const auto& [key, value] : before)
        if (key.ends_with(kind) && key[0] != '(') {
            const std::string box = key.substr(0, key.size() - kind.size());
            known[box] = record_of(before, box);
        }
    // Copies, from which leave_out takes what has been said already, so that the last line doesn't
    // tell it again.
    flatrecord was = before, is = now;
    const auto leave_out = [&](const std::string& box) {
        // Takes out the box and all that is in its patcher, by the same range of keys as in
        // record_of.
        for (flatrecord* const each : {&was, &is})
            each->erase(each->lower_bound(box + "."), each->lower_bound(box + "0"));
    };
    // If a goes with box b in its patcher, "a.zubclass" comes before "a/b.zubclass", as the dot
    // sorts before the slash. Leaving out a takes b from was as well, so b gets no line of its
    // own.
    for (const auto& [key, value] : before)
        if (key.ends_with(kind) && was.contains(key) && !now.contains(key) && key[0] != '(') {
            const std::string box = key.substr(0, key.size() - kind.size());
            say(when + box + " is gone");
            leave_out(box);
        }
    // The same order holds here. If nothing is like the new box, its entries stay, and the boxes
    // in its patcher are then tried one by one.
    for (const auto& [key, value] : now)
        if (key.ends_with(kind) && is.contains(key) && !before.contains(key) && key[0] != '(') {
            const std::string box = key.substr(0, key.size() - kind.size());
            if (say_like(when, box, record_of(now, box)))
                leave_out(box);
        }
    say_changes(when, was, is);
}

// --- What is said of it

// Each notice once: how often one comes is a matter of speed.
void StoryTest::say_told(const char* when) {
    for (int i = 0; i < 3; ++i) // controls get their values a little later
        pass_time(20);
    if (windows) { // and outlines
        sched_dequeue();
        sysqelem_dequeue();
    }
    // The set also sorts them, so a story doesn't depend on the order in which they came.
    std::set<std::string> all;
    std::istringstream notices(notified());
    for (std::string each; std::getline(notices, each);)
        all.insert(each);
    std::string text;
    for (const std::string& each : all)
        text += (text.empty() ? "" : ", ") + each;
    if (!text.empty())
        say(when + text);
    // These are taken in any case, so that none is left over for later, but told only in stories
    // with windows.
    std::istringstream messages(arrived());
    for (std::string each; std::getline(messages, each);)
        if (windows)
            say("arrived " + each);
    std::istringstream lines(posted());
    for (std::string each; std::getline(lines, each);)
        say("posted " + each);
    // The whole is checked at each telling, also after undo and redo, so damage shows at the
    // command that did it.
    if (const std::string faults = patcher_check(whole); !faults.empty())
        say("FAULTS " + faults);
}

// Ends a command: tells what was heard and what has changed since last, and then tries a new step
// backwards and forwards. last and lastserial are moved on for the next command.
void StoryTest::report() {
    controller()->endtime = -1e9; // or a quick edit would go on with the step before
    // During "often" nothing is told. A new step is undone, so that each round begins with the
    // same patcher, and what was heard is dropped.
    if (repeats) {
        for (int i = 0; i < 3; ++i)
            pass_time(20);
        if (top() && top()->serialnumber != lastserial)
            jpatchercontroller_undo(controller());
        lastserial = top() ? top()->serialnumber : 0;
        notified();
        arrived();
        posted();
        return;
    }
    say_told("told ");
    // From here last is the picture after the command and before the one ahead of it.
    // undo_and_redo needs both.
    const flatrecord before = std::exchange(last, state());
    compare("", before, last);
    const undoable_command* const step = top();
    // Only another serial number at the top counts as a step of this command. Commands that change
    // the top without an edit, such as "undo", therefore set lastserial before they come here.
    const bool edited = step && step->serialnumber != lastserial;
    if (edited)
        undo_and_redo(before);
    lastserial = step ? step->serialnumber : lastserial;
    // Without a folder for logs there is nothing to recover from, and without a change the outcome
    // would be the one already told.
    if (g_editorlogs_folder && (edited || before != last))
        crash();
}

// Expects undo to lead back to before and redo to last. compare is silent where that holds, so a
// line with "undone" or "redone" names something that came out differently.
void StoryTest::undo_and_redo(const flatrecord& before) {
    const undoable_command* const step = top();
    // The name of the kind comes first; the step's own is used when that is empty. It is read
    // before the undo.
    say("step " + std::string(*step->kind->name ? step->kind->name : step->name));
    EXPECT_EQ(jpatchercontroller_undo(controller()), 0);
    say_told("undone told ");
    compare("undone ", before, state());
    EXPECT_EQ(jpatchercontroller_redo(controller()), 0);
    say_told("redone told ");
    compare("redone ", last, state());
}

// --- What is done

void* StoryTest::named(const std::string& name) const {
    // Finds the object that a word of a story means. Fixed words are tried first, then a part such
    // as "a.object", then a cord such as "a:0-b:1", and what is left is the id of a box in p.
    if (name == "patcher")
        return p;
    if (name == "view")
        return jpatcher_get_firstview(p);
    if (name == "defaults")
        return defaults_getinstance();
    if (name == "own" || name == "override")
        return name == "own" ? own : override;
    const auto box = [this](const std::string& id) {
        return jpatcher_getboxfromid(p, gensym(id.c_str()));
    };
    // The dot is looked for before the dash, so "obj-1.view" is a part of a box and not half a
    // cord.
    if (const size_t dot = name.find('.'); dot != name.npos) { // what belongs to a control
        const std::string owner = name.substr(0, dot), what = name.substr(dot + 1);
        if (owner == "style")
            return style_lookup(p, gensym(what.c_str()));
        if (owner == "tab")
            return jpatcher_gettabpatcherbyindex(p, atol(what.c_str()));
        void* const x = owner == "patcher" ? (void*)p : box(owner);
        // For a patcher this is the patcher itself, so "patcher.view" and "a.view" go the same
        // way.
        void* const inside =
            jpatcher_is_patcher(x) ? x : (void*)jpatcher_subpatcherfrombox_withindex(x, 0);
        // Whatever word isn't listed here means the parameter of the object.
        return what == "valueof"   ? object_attr_get(x, "valueof"_sym)
               : what == "object"  ? jbox_get_object(x)
               : what == "patcher" ? inside
               : what == "view"    ? jpatcher_get_firstview(inside)
               : what == "group"   ? jboxgroup_newestforbox((_jbox*)x)
               : what == "tab"     ? (void*)patcher_tabentry((_jpatcher*)inside)
                                   : (void*)object_parameter_getparameter(x);
    }
    // In "a:0-b:1" these are 3, 1 and 5. A cord needs two colons, the first of them before the
    // first dash; so "obj-1" is taken for a box.
    const size_t middle = name.find('-'), first = name.find(':'), second = name.rfind(':');
    if (middle == name.npos || first > middle || second == first || second == name.npos)
        return box(name);
    // atol stops at the first character that isn't a digit, so "0-b:1" reads as outlet 0. The id
    // of the second box lies between the dash and the last colon.
    return jpatcher_getpatchline(p, box(name.substr(0, first)), atol(&name[first + 1]),
                                 box(name.substr(middle + 1, second - middle - 1)),
                                 atol(&name[second + 1]));
}

// From a list in JSON. "@a" is the object itself, not its name.
std::vector<atom> StoryTest::arguments(const std::string& json) {
    // parse makes a dictionary, so the list is wrapped in one. It stays in records because the
    // atoms may point to records inside it; TearDown frees it, or each round of "often". An empty
    // text is an empty list.
    records.push_back(parse((R"({"all": )" + (json.empty() ? "[]" : json) + "}").c_str()));
    long count = 0;
    atom* atoms = nullptr;
    dictionary_getatoms(records.back(), "all"_sym, &count, &atoms);
    std::vector<atom> all(atoms, atoms + count);
    for (atom& each : all)
        if (each.type == ATYPE_SYM && *each.value.as_sym->name == '@')
            atom_setobj(&each, named(each.value.as_sym->name + 1));
    return all;
}

// Makes the patcher of the story, both as the whole and as the one that commands work on. The one
// before it isn't freed here.
void StoryTest::open(const std::string& json) {
    _dictionary* const d = parse(json.c_str());
    void* inner = nullptr;
    // An answer other than zero means that there is no such entry. Then the record is the patcher
    // itself, so {"patcher": {...}} and {...} both do.
    if (dictionary_getdictionary(d, "patcher"_sym, &inner))
        inner = d;
    // Only after "hosted". The new patcher gets its defaults and its style override by this table,
    // which holds them as references, so freeing it leaves both to TearDown.
    _hashtab* const handed = own ? hashtab_new(0) : nullptr;
    if (handed) {
        hashtab_storeflags(handed, "defaults"_sym, own, KFLAG_REF | 0x200);
        hashtab_storeflags(handed, "styleoverride"_sym, override, KFLAG_REF | 0x200);
        jpatcher_setnextobexprototype(handed);
    }
    whole = p = new_patcher(::json((_dictionary*)inner).c_str());
    if (handed) {
        // Before the table is freed, or the next patcher would be made from one that is gone.
        jpatcher_setnextobexprototype(nullptr);
        object_free(handed);
    }
    // inner may lie in d, so it isn't freed before the patcher is made.
    object_free(d);
    show(p);
    // What was watched belonged to another patcher, and so did the serial number.
    watched.clear();
    lastserial = 0;
}

// The upcall is a plain function that knows nothing of the test, so the folder is handed to it
// here. need_files sets it.
static const TestFolder* s_packages;

// The folder of this name beside the other files, as if a package had brought it.
static _linklist* packages_with(const char* name, long) {
    _linklist* const folders = linklist_new();
    // The list holds numbers of folders in the place of pointers; with this flag they aren't freed
    // as objects. If there is no such folder, the list is empty.
    linklist_flags(folders, KFLAG_DATA);
    if (std::filesystem::exists(s_packages->folder / name))
        linklist_append(folders, (void*)(intptr_t)s_packages->id(name));
    return folders;
}

// The folder is made when a command first needs it and serves the rest of the story. From then on
// packages are looked for in it, too.
void StoryTest::need_files() {
    if (files)
        return;
    files = std::make_unique<TestFolder>();
    s_packages = files.get();
    g_upcalls.packages_createsubpathlist = packages_with;
}

// As if the program had ended here: a second patcher comes back from the file, a copy of the log
// and what the workspace knows. What it lacks is told, but not again while it still does.
void StoryTest::crash() {
    // The log has to be on disk before it is copied below, or the last edits would be lacking in
    // the copy.
    editorlog_writeall();
    char log[512] = "";
    jpatchercontroller_getlogfilepath(jpatcher_get_controller(whole), nullptr, log);
    if (!*log && !whole->path)
        return; // a new patcher without edits
    _dictionary* const data = dictionary_new();
    jpatcher_getzubworkspacedata(whole, data);
    if (*log) {
        // The running patcher goes on with its own log. The restored one gets a copy, and the data
        // is changed to name it.
        files->write("logs/copy.log", files->read("logs/" + std::string(log)));
        dictionary_appendsym(data, "logfilename"_sym, "copy.log"_sym);
    }
    // The restored patcher is recognized as the one that wasn't there before and lies in no box.
    // The patchers in its boxes are new as well, hence the second condition.
    std::set<_jpatcher*> before;
    jpatcher_each([&](_jpatcher* each) { before.insert(each); });
    jpatcher_restorefromzubworkspace(data, 1);
    object_free(data);
    _jpatcher* back = nullptr;
    jpatcher_each([&](_jpatcher* each) {
        if (!before.contains(each) && !jpatcher_get_box(each))
            back = each;
    });
    // result is emptied for a while, so that what is said now can be sifted below before it joins
    // the story.
    const std::string story = std::exchange(result, "");
    say_told("restored told ");
    if (back) {
        // state reads whole, and compare writes to known, so both are changed only for this
        // comparison and then put back. watched is empty meanwhile, because its names are looked
        // up in p, which still belongs to the running patcher.
        const auto boxes = known;
        const std::vector<std::string> attributes = std::exchange(watched, {});
        _jpatcher* const lost = whole;
        const flatrecord now = state();
        whole = back;
        compare("restored ", now, state());
        whole = lost;
        watched = attributes;
        known = boxes;
        object_free(back);
    } else {
        say("nothing comes back");
    }
    const std::vector<std::string> lines = lines_of(std::exchange(result, story));
    // A line is told if the last crash didn't give it and the story doesn't have it yet. What is
    // heard during the restore itself is left out.
    for (const std::string& each : lines)
        if (!lacking.contains(each) && !each.starts_with("  restored told") &&
            each.find(restored_notice) == each.npos && result.find(each) == result.npos)
            result += each + "\n";
    // Replaced and not added to, so it holds what this crash has told and nothing older.
    lacking = {lines.begin(), lines.end()};
    // Restoring and freeing the second patcher has caused notices as well. They are dropped, or
    // the next command would seem to have caused them.
    notified();
    posted();
}

// What the inspector and others know of them.
void StoryTest::describe_attributes(void* x, const std::string& only) {
    for (symbol* const name : attributes_of(x)) {
        // With no name given all are told. Equal names are one symbol, so comparing pointers is
        // enough.
        if (!only.empty() && name != gensym(only.c_str()))
            continue;
        // An attribute is an object with attributes of its own, so the functions that read a box
        // can read it, too.
        auto* const attribute = (_attr*)object_attr_get(x, name);
        std::ostringstream text;
        text << name->name << " (" << attribute->type->name << " " << std::hex
             << (attribute->flags & ~ATTR_FLAG_TOUCHED) << ")";
        std::set<std::string> all;
        for (symbol* const each : attributes_of(attribute))
            all.insert(std::string(each->name) + "=" + text_of(attribute, each));
        for (const std::string& each : all)
            text << " " << each;
        say(text.str());
    }
}

// Another value of the same kind.
static std::vector<atom> other_value(void* x, symbol* name) {
    long count = 0;
    atom* atoms = nullptr;
    object_attr_getvalueof(x, name, &count, &atoms);
    std::vector<atom> all(atoms, atoms + count);
    sysmem_freeptr(atoms);
    // An attribute without a value is treated as an empty name and so becomes "other".
    if (all.empty())
        all.push_back(symbol_atom(""));
    for (atom& each : all)
        switch (each.type) {
        case ATYPE_LONG:
            atom_setlong(&each, each.value.as_long ? 0 : 1);
            break;
        case ATYPE_FLOAT:
            // 0.2 becomes 0.7 and 0.8 becomes 0.4, so a value between 0 and 1 stays in that range
            // and still changes.
            atom_setfloat(&each, each.value.as_float < 0.5 ? each.value.as_float + 0.5
                                                           : each.value.as_float / 2);
            break;
        case ATYPE_SYM:
            atom_setsym(&each, "other"_sym);
            break;
        default:
            // One atom of another kind, such as an object, is enough to give up; vary_attributes
            // passes over an empty list.
            return {};
        }
    return all;
}

// Each setting by an edit, which is undone at the end.
void StoryTest::vary_attributes(void* x, const std::string& name) {
    // If the object has a parameter, the attributes of that are varied and not its own. The edit
    // then goes by the long name of the parameter. For the patcher and for all other objects there
    // is a function each.
    param_object* const parameter = name == "patcher" ? nullptr : object_parameter_getparameter(x);
    void* const owner = parameter ? (void*)parameter : x;
    for (symbol* const each : attributes_of(owner)) {
        std::vector<atom> value = other_value(owner, each);
        if (value.empty() || !object_attr_usercanset(owner, each))
            continue;
        say("- " + std::string(each->name) + " " + text_of(owner, each));
        const long count = (long)value.size();
        const atom object = object_atom(named(name));
        if (parameter)
            jpatchercontroller_setparameterattr(controller(), parameter->longname, each, count,
                                                value.data());
        else if (x == p)
            jpatchercontroller_setpatcherattr(controller(), each, count, value.data());
        else
            jpatchercontroller_setattr(controller(), 1, &object, each, 0, count, value.data());
        // Read back from the object, since a setter may keep something other than it was given.
        say("is " + text_of(owner, each));
        // report moves lastserial on only if there was a new step. Without this test, an edit that
        // made none would undo the step of an earlier command.
        const long before = lastserial;
        report();
        if (lastserial != before)
            jpatchercontroller_undo(controller());
        // The undo was heard and seen, too. Taking the notices and a new picture lets the next
        // attribute begin as if this one had not been touched.
        notified();
        last = state();
        lastserial = top() ? top()->serialnumber : 0;
    }
}

// Edits that aren't messages: the last arguments are the objects.
void StoryTest::call(const std::string& name, const std::vector<atom>& a) {
    jpatchercontroller* const x = controller();
    // The numbers of an edit lie at fixed places and the objects, where there may be several, at
    // the end. For "movelines" a[0] and a[1] are numbers and the cords begin at a[2], so count - 2
    // are handed on. The arguments aren't counted here; a story has to give them all.
    const auto number = [&](size_t i) { return atom_getlong(&a[i]); };
    const auto real = [&](size_t i) { return atom_getfloat(&a[i]); };
    const auto object = [&](size_t i) { return atom_getobj(&a[i]); };
    const long count = (long)a.size();
    long answer = 0;
    if (name == "movelines")
        answer = jpatchercontroller_movelines(x, 1, count - 2, &a[2], real(0), real(1));
    else if (name == "movesegment")
        answer = jpatchercontroller_movesegment(x, object(3), 1, number(0), real(1), real(2));
    else if (name == "removesegment")
        answer = jpatchercontroller_removesegment(x, object(1), number(0));
    else if (name == "straighten")
        answer = jpatchercontroller_alignconnections_imp(x, count, a.data());
    else if (name == "connect")
        answer = jpatchercontroller_connectobjects(x, object(0), number(1), object(2), number(3),
                                                   nullptr);
    else if (name == "setdefaults")
        answer = jpatchercontroller_setdefaults(x, count - 1, &a[1], number(0));
    else if (name == "pasteat")
        answer = jpatchercontroller_pasteat(x, real(0), real(1));
    else if (name == "pasterecord")
        answer = jpatchercontroller_pastedictobjat(x, (_dictionary*)object(2), real(0), real(1));
    else if (name == "replaceboxes")
        answer = jpatchercontroller_replaceboxes(x, (_dictionary*)object(0), count - 1, &a[1], 0);
    else if (name == "type") {
        jpatchercontroller_beginentertext(x, object(0));
        answer = jpatchercontroller_entertext(x, object(0), 0, atom_getsym(&a[1])->name);
    } else
        ADD_FAILURE() << "no such edit: " << name;
    // Zero is the usual answer, so only others are told.
    if (answer)
        say("answers " + std::to_string(answer));
}

static std::string shown(void* x);

// --- Drops

// What objects there are decides what is offered: those that don't come with these tests only have
// their names.
static void name_objects() {
    const auto make = [](symbol* name, long, atom*) -> void* {
        // An instance is a bare object of the class without any behaviour.
        return object_alloc(class_findbyname("box"_sym, name));
    };
    // Classes that are there already stay as they are, so the real ones come first and a second
    // call registers nothing.
    for (const char* const each :
         {"buffer~",       "fexo~",       "folder",          "js",           "kdev~",
          "pfft~",         "playlist",    "playlist~",       "poly~",        "sfplay~",
          "text",          "vbl.fexo",    "vbl.gl.material", "vbl.gl.model", "vbl.gl.pass",
          "vbl.gl.shader", "vbl.gl.slab", "vbl.movie",       "vbl.playlist", "vst~"})
        if (!class_findbyname("box"_sym, gensym(each)))
            class_register("box"_sym, class_new(each, (method) + make, nullptr, sizeof(object),
                                                nullptr, ATYPE_GIMME, 0));
}

static _jdrag* drag_of(const std::string& role, const std::vector<std::string>& names) {
    // Colours and links are turned into text and read back, so that way is tried as well. Both use
    // the first name only, and there has to be one. Any other role gives a drag with one item for
    // each name.
    if (role == "color")
        return jdrag_fromstring(jdrag_color_tostring(gensym(names[0].c_str()), 1, 0.2, 0, 1));
    if (role == "url")
        return jdrag_fromstring(jdrag_url_tostring(names[0].c_str()));
    _jdrag* const drag = jdrag_new();
    for (const std::string& each : names)
        jdrag_additem(drag,
                      filedrag_new(drag->identity, gensym(each.c_str()), gensym(role.c_str())));
    return drag;
}

// What is offered in a view, to code without one, and when only asked; then what is told at each
// step of a drag that goes away again.
void StoryTest::carry(void* receiver, const std::string& role,
                      const std::vector<std::string>& names) {
    // Nothing is dropped here: the receiver is asked, then the drag enters, moves twice and
    // leaves.
    name_objects();
    void* const view = jpatcher_get_firstview(p);
    _jdrag* const drag = drag_of(role, names);
    for (void* const where : {view, (void*)nullptr}) {
        // Otherwise the answers for the view would still be in the list when the receiver is asked
        // without one.
        jdrag_clearactions(drag);
        const auto accepts = (long)object_method(receiver, "acceptsdrag"_sym, drag, where);
        say((where ? "in the view: " : "without a view: ") + std::to_string(accepts) +
            (drag->forcemenu ? ", asks" : ""));
        for (const dropaction& each : *drag->actions)
            say("- " + each.label + ": " + each.message->name + " of " + shown(each.target) +
                (each.iterated ? ", each" : ""));
    }
    if (jpatcher_is_patcher(receiver))
        say("would " + std::to_string((long)object_method(receiver, "couldacceptdrag"_sym, drag)));
    // Only boxes have this mark, so a patcher isn't asked for it. After the drag has left, "lit"
    // would show that a box has kept it.
    const auto say_light = [&](const char* when) {
        if (!jpatcher_is_patcher(receiver) && ((_jbox*)receiver)->draghover)
            say(std::string(when) + "lit");
        say_told(when);
    };
    long again = 0;
    object_method(receiver, "dragenter"_sym, drag, view);
    say_light("enters ");
    // Moves once without keys and once with the option key held, which may change what is offered.
    // The keys are let go before the drag leaves, or later commands would run with one held.
    for (const long held : {0L, (long)MODIFIER_OPTION}) {
        g_heldmodifiers = held;
        object_method(receiver, "dragmove"_sym, drag, view, nullptr, 100L, 50L, &again);
        say_light(again ? "moves, and asks again " : "moves ");
    }
    g_heldmodifiers = 0;
    object_method(receiver, "dragexit"_sym, drag, view);
    say_light("leaves ");
}

// All that is offered, and what each of it makes, which is undone.
void StoryTest::drop(void* receiver, const std::string& role,
                     const std::vector<std::string>& names) {
    name_objects();
    void* const view = jpatcher_get_firstview(p);
    // Each drop gets a new drag whose actions are asked for again, so none begins with what an
    // earlier drop left in it.
    const auto offer = [&] {
        _jdrag* const drag = drag_of(role, names);
        jdrag_clearactions(drag);
        object_method(receiver, "acceptsdrag"_sym, drag, view);
        return drag;
    };
    _jdrag* const over = offer();
    // Counted once on the first drag. The loop expects later ones to offer as many, in the same
    // order, though edits were made and undone in between.
    const size_t count = over->actions->size();
    long again = 0;
    object_method(receiver, "dragenter"_sym, over, view);
    object_method(receiver, "dragmove"_sym, over, view, nullptr, 100L, 50L, &again);
    object_method(receiver, "dragexit"_sym, over, view);
    say_told("over it told ");
    for (size_t i = 0; i < count; ++i) {
        _jdrag* const drag = offer();
        say("- " + drag->actions->at(i).label);
        drag->forcemenu = 1;
        // Asking for a menu and answering it beforehand picks one action. Items count from 1, so
        // action 0 is item 1.
        g_chosenitem = (int)i + 1;
        const long before = lastserial;
        object_method(receiver, "dragdrop"_sym, drag, view, nullptr, 100L, 50L);
        report();
        // Only if report found a new step, as in vary_attributes. Each action is thereby tried on
        // the same patcher.
        if (lastserial != before)
            jpatchercontroller_undo(controller());
        notified();
        last = state();
        lastserial = top() ? top()->serialnumber : 0;
    }
    // Back to no choice, or the next menu of the story would be answered, too.
    g_chosenitem = 0;
}

void StoryTest::open_menu(_jbox* box, int chosen) {
    // Empties what earlier menus have left, so only the one opened here is told.
    g_popupmenus.clear();
    g_chosenitem = chosen;
    say("offers " + std::to_string(jbox_boxcontextmenu(box, jpatcher_get_firstview(p))));
    g_chosenitem = 0;
    if (!g_popupmenus.empty())
        say("- " + std::exchange(g_popupmenus, ""));
}

void StoryTest::insert(const std::string& role, const std::vector<std::string>& names) {
    name_objects();
    // Each message gets a drag of its own, made from the same names.
    for (symbol* const message : {"insertdrag"_sym, "dragfail"_sym})
        object_method(p, message, drag_of(role, names), jpatcher_get_firstview(p));
}

// --- Pictures

// Each row in runs of one colour, "12a 3b", and equal rows once: "x5 12a 3b". The letters stand for
// red, green, blue and alpha, of 15 each.
static std::string described(t_jsurface* surface, long width, long height) {
    // Maps a colour to its letter. Letters are given out in the order in which colours first
    // appear, from the top left, so the same picture gives the same text.
    std::map<std::string, std::string> letters;
    std::string text, last;
    long rows = 0;
    // Writes the rows that were alike so far. Before the first row there are none, and it writes
    // nothing.
    const auto end_rows = [&] {
        if (rows)
            text +=
                "  " + (rows > 1 ? "x" + std::to_string(rows) + " " : std::string()) + last + "\n";
    };
    for (long y = 0; y < height; ++y) {
        std::string row, run;
        long length = 0;
        const auto end_run = [&] {
            if (length)
                row += (row.empty() ? "" : " ") + std::to_string(length) + run;
        };
        for (long x = 0; x < width; ++x) {
            _jrgba color;
            jgraphics_image_surface_get_pixel(surface, x, y, &color);
            char name[8];
            // 0 to 1 becomes 0 to 15, one hexadecimal digit each: 0.5 is 7.5 and rounds to 8. Full
            // red without transparency is "f00f".
            const auto part = [](double value) { return (unsigned)std::lround(value * 15); };
            snprintf(name, sizeof(name), "%x%x%x%x", part(color.red), part(color.green),
                     part(color.blue), part(color.alpha));
            // A colour seen for the first time gets an empty entry by this access. It is counted
            // in the size already, hence the minus one below.
            std::string& letter = letters[name];
            if (letter.empty()) {
                const size_t number = letters.size() - 1;
                // Number 0 is "a", 25 is "z", 26 is "za" and 52 is "zza", so no two colours share
                // a name.
                letter = std::string(number / 26, 'z') + char('a' + number % 26);
            }
            if (letter != run) {
                end_run();
                run = letter;
                length = 0;
            }
            ++length;
        }
        end_run();
        // Rows are compared by their text. The earlier ones are written before last is replaced,
        // as end_rows still needs it.
        if (row != last) {
            end_rows();
            last = row;
            rows = 0;
        }
        ++rows;
    }
    end_rows();
    text += " ";
    for (const auto& [name, letter] : letters)
        text += " " + letter + "=" + name;
    return text + "\n";
}

// A box, or a cord with a little around it.
void StoryTest::paint(void* x, bool selected) {
    const bool iscord = object_classname(x) == "jpatchline"_sym;
    _rect area{};
    if (iscord)
        jpatchline_getbounds((_jpatchline*)x, &area);
    else
        jbox_get_patching_rect(x, &area);
    // Rounded up, so that a part of a pixel gets a whole one: 20.5 becomes 21.
    const auto width = (long)std::ceil(area.width), height = (long)std::ceil(area.height);
    t_jsurface* const surface = jgraphics_image_surface_create(0, width, height);
    // canvas is set only while something is painted, and is null again before the pixels are read.
    canvas = jgraphics_create(surface);
    void* const view = jpatcher_get_firstview(p);
    if (iscord) {
        // A cord is painted where it lies in the patcher, so its corner is moved to that of the
        // surface. The shift is by whole pixels, 10 for 10.3, so edges fall within a pixel as they
        // would on screen. A box is painted without a shift.
        jgraphics_translate(canvas, -std::floor(area.x), -std::floor(area.y));
        jpatchline_paint((_jpatchline*)x, (object*)view, selected, nullptr);
    } else {
        object_method(x, "paint"_sym, view);
    }
    jgraphics_destroy(std::exchange(canvas, nullptr));
    result += described(surface, width, height);
    jgraphics_surface_destroy(surface);
}

// --- Questions

static std::string shown(double value) {
    char text[32];
    // Six digits hide the small errors of sums, and a negative zero is shown as 0.
    snprintf(text, sizeof(text), "%.6g", value == 0 ? 0 : value);
    // Only a value that isn't a number differs from itself.
    return value != value ? "nan" : text;
}

static std::string shown(void* x) {
    if (!x)
        return "nothing";
    symbol* const kind = object_classname(x);
    if (kind == "jpatchline"_sym) { // as the stories name it
        // An end without a box is told as "loose:0", so a cord that is half connected can be
        // shown, too.
        const auto end = [](const _jbox* box, int64_t port) {
            return (box ? box->id->name : std::string("loose")) + ":" + std::to_string(port);
        };
        const auto* const line = (_jpatchline*)x;
        return "cord " + end(line->box1, line->outletnum) + "-" + end(line->box2, line->inletnum);
    }
    // Patchers and views are told by their class alone. For others the id is added, unless it is
    // the empty symbol.
    symbol* const id = jpatcher_is_patcher(x) || kind == "patcherview"_sym
                           ? nullptr
                           : object_attr_getsym(x, "id"_sym);
    return kind->name + (id && id != ps_ ? " " + std::string(id->name) : "");
}

static std::string shown(long count, const atom* atoms) {
    std::string text;
    for (const atom* a = atoms; a < atoms + count; ++a) {
        text += text.empty() ? "" : ", ";
        // Records are told by what they hold and other objects by class and id, as an address
        // would differ in each run.
        if (a->type == ATYPE_OBJ)
            text += atomisdictionary(a) ? json((_dictionary*)a->value.as_obj)
                                        : shown((void*)a->value.as_obj);
        else if (a->type == ATYPE_SYM && jpatcher_frompatcherid(a->value.as_sym))
            text += "a patcher"; // its number is a matter of what was there before
        else
            text += describe(1, a);
    }
    return "[" + text + "]";
}

// Arguments are numbers, names, "@a" for objects, "'text", null, lists (their count and atoms) and
// records; and places for answers, which are told afterwards: "&long", "&double", "&name",
// "&object", "&text", "&words", "&atoms", "&records" (atoms with records that are the caller's) and
// "&names" (count and array), {"at": [1.0, 2.0]} for numbers and {"list": ["a"]} for lists that may
// change, {"order": ["a"]} for those that keep their length.
namespace {
// Differs from zero, because a function may well write null: that is told as "nothing", and a
// place it left alone as "untouched".
constexpr long untouched = 1; // what the place of an object or a name holds at first

// The arguments of one call and all that they point to. Integers and pointers go into whole,
// doubles into real, each in the order of the story. The storage is in deques because they leave
// their elements in place as they grow; in vectors the addresses in whole would become invalid.
struct Question {
    std::vector<long> whole;
    std::vector<double> real;
    // Called after the function has returned, in the order of the arguments. Each reads its place
    // and gives the text for it.
    std::vector<std::function<std::string()>> answers;
    std::deque<std::vector<atom>> lists;
    std::deque<std::vector<double>> numbers;
    std::deque<std::string> texts;
    std::deque<long> places;
    std::vector<_dictionary*> records;

    // These are the records that the story handed in, so the answers have to be read before this.
    ~Question() {
        for (_dictionary* const each : records)
            object_free(each);
    }

    template <class Tell> void place(Tell tell) {
        // One place of the size of a long also holds a double or a pointer. It begins as zero.
        long* const at = &places.emplace_back(0);
        whole.push_back((long)at);
        answers.push_back([=] { return tell(at); });
    }

    void add_place(const std::string& kind) {
        if (kind == "&long") {
            place([](long* at) { return std::to_string(*at); });
        } else if (kind == "&int") {
            // Reads only the four bytes that the function was to write.
            place([](long* at) { return std::to_string(*(int32_t*)at); });
        } else if (kind == "&double") {
            place([](long* at) { return shown(*(double*)at); });
        } else if (kind == "&name") {
            place([](long* at) {
                return *at == untouched ? "untouched"
                       : *at            ? (*(symbol**)at)->name
                                        : std::string("nothing");
            });
            places.back() = untouched;
        } else if (kind == "&words") { // that belong to somebody else
            place(
                [](long* at) { return *at ? "\"" + std::string(*(char**)at) + "\"" : "nothing"; });
        } else if (kind == "&object") {
            place([](long* at) { return *at == untouched ? "untouched" : shown(*(void**)at); });
            places.back() = untouched;
        } else if (kind == "&text") {
            // Room for 2048 characters, zeros at first. What is told ends at the first zero.
            std::string& text = texts.emplace_back(2048, '\0');
            whole.push_back((long)text.data());
            answers.push_back([&text] { return "\"" + std::string(text.c_str()) + "\""; });
        } else if (kind == "&atoms" || kind == "&records") {
            long* const count = &places.emplace_back(0);
            long* const atoms = &places.emplace_back(0);
            // One word in the story makes two arguments: where the count goes and where the array
            // goes.
            whole.insert(whole.end(), {(long)count, (long)atoms});
            answers.push_back([=, owned = kind == "&records"] {
                const std::string text = shown(*count, *(atom**)atoms);
                // Only after the text is made, since that reads the records. Then the array itself
                // goes; with "&atoms" the objects in it are left alone.
                for (long i = 0; owned && i < *count; ++i)
                    object_free(atom_getobj(*(atom**)atoms + i));
                if (*atoms)
                    sysmem_freeptr(*(atom**)atoms);
                return text;
            });
        } else if (kind == "&names") { // and their count, too
            long* const count = &places.emplace_back(0);
            long* const names = &places.emplace_back(0);
            whole.insert(whole.end(), {(long)count, (long)names});
            answers.push_back([=] {
                std::set<std::string> all; // tables have any order
                for (long i = 0; i < *count; ++i)
                    all.insert((*(symbol***)names)[i]->name);
                // Frees the array but not the names in it.
                sysmem_freeptr(*(void**)names);
                std::string text;
                for (const std::string& each : all)
                    text += (text.empty() ? "" : ", ") + each;
                return "[" + text + "]";
            });
        } else {
            ADD_FAILURE() << "no such place: " << kind;
        }
    }
};
} // namespace

void StoryTest::ask(const std::string& type, const std::string& call) {
    // The name ends at the first space, and the arguments are a JSON list from the first bracket
    // on. Without a bracket there are none.
    const std::string name = call.substr(0, call.find(' '));
    const size_t start = call.find('[');
    const json_value arguments =
        start == call.npos ? json_value::array() : json_value::parse(call.substr(start));
    const size_t slash = name.find('/'); // "@a/assist": a method of an object, which gets it first
    void* const x = slash == name.npos ? nullptr : named(name.substr(1, slash - 1));
    // A method is taken from the object itself. Any other function is looked up by name among the
    // symbols that the process has loaded, so it must be exported without mangling.
    void* const function =
        x ? (void*)zgetfn(x, gensym(&name[slash + 1])) : dlsym(RTLD_DEFAULT, name.c_str());
    ASSERT_TRUE(function) << name;
    Question q;
    if (x)
        q.whole.push_back((long)x);
    for (const json_value& each : arguments) {
        // How a number is written decides where it goes: 2.0 is real and 2 is whole. For a
        // parameter of type double a story has to write the point.
        if (each.is_number_float()) {
            q.real.push_back(each);
        } else if (each.is_number()) {
            q.whole.push_back(each);
        } else if (each.is_null()) {
            q.whole.push_back(0);
        } else if (each.is_array()) {
            // A list makes two arguments, its length and its atoms. It is kept in q until the call
            // is over.
            q.lists.push_back(this->arguments(each.dump()));
            q.whole.insert(q.whole.end(),
                           {(long)q.lists.back().size(), (long)q.lists.back().data()});
        } else if (each.is_object() && each.contains("at")) {
            auto& numbers = q.numbers.emplace_back(each["at"].get<std::vector<double>>());
            q.whole.push_back((long)numbers.data());
            q.answers.push_back([&numbers] {
                std::string text;
                for (const double number : numbers)
                    text += (text.empty() ? "" : " ") + shown(number);
                return text;
            });
        } else if (each.is_object() && each.contains("names")) {
            long* const count = &q.places.emplace_back(each["names"].get<long>());
            auto& names = q.lists.emplace_back(20); // the first words of which are names
            q.whole.insert(q.whole.end(), {(long)count, (long)names.data()});
            // However large the count is after the call, no more than 20 are read, which is what
            // there is room for.
            q.answers.push_back([&names, count] {
                std::string text;
                for (long i = 0; i < *count && i < 20; ++i)
                    text += (i ? ", " : "") + std::string(((symbol**)names.data())[i]->name);
                return "[" + text + "]";
            });
        } else if (each.is_object() && each.contains("order")) {
            auto& list = q.lists.emplace_back(this->arguments(each["order"].dump()));
            q.whole.insert(q.whole.end(), {(long)list.size(), (long)list.data()});
            q.answers.push_back([&list] { return shown((long)list.size(), list.data()); });
        } else if (each.is_object() && each.contains("list")) {
            // The count has a place of its own, as the function may change it. For "order" above,
            // the length is passed as a plain number.
            auto& list = q.lists.emplace_back(this->arguments(each["list"].dump()));
            long* const count = &q.places.emplace_back((long)list.size());
            q.whole.insert(q.whole.end(), {(long)count, (long)list.data()});
            q.answers.push_back([&list, count] { return shown(*count, list.data()); });
        } else if (each.is_object()) {
            _dictionary* const d = q.records.emplace_back(parse(each.dump().c_str()));
            q.whole.push_back((long)d);
            q.answers.push_back([d] { return nlohmann::json::parse(::json(d)).dump(); }); // sorted
        } else if (const std::string text = each; text[0] == '&') {
            q.add_place(text);
        } else if (text[0] == '\'') {
            q.whole.push_back((long)q.texts.emplace_back(text.substr(1)).c_str());
        } else {
            q.whole.push_back(text[0] == '@' ? (long)named(text.substr(1))
                                             : (long)gensym(text.c_str()));
        }
    }
    // run passes 12 whole and 8 real arguments in each call. The rest is filled with zeros, which
    // a function with fewer parameters doesn't look at.
    q.whole.resize(12);
    q.real.resize(8);
    // Whole and real arguments are counted apart by the machine, so one form serves all functions.
    const auto run = [&]<class Result>(Result) {
        const auto& [a, r] = std::tie(q.whole, q.real);
        return ((Result(*)(long, long, long, long, long, long, long, long, long, long, long, long,
                           double, double, double, double, double, double, double,
                           double))function)(a[0], a[1], a[2], a[3], a[4], a[5], a[6], a[7], a[8],
                                             a[9], a[10], a[11], r[0], r[1], r[2], r[3], r[4], r[5],
                                             r[6], r[7]);
    };
    // Real results come back in other registers than whole ones, so "double" and "float" are
    // called with types of their own. For all else the function is called once as if it gave a
    // long, and answer is then read as the type says. Only one of these branches makes a call.
    std::string text = "is";
    if (type == "double")
        text += " " + shown(run(0.));
    else if (type == "float")
        text += " " + shown((double)run(0.F));
    else if (const long answer = run(0L); type == "long")
        text += " " + std::to_string(answer);
    else if (type == "char")
        text += " " + std::to_string((char)answer);
    else if (type == "name")
        text += " " + (answer ? std::string(((symbol*)answer)->name) : "nothing");
    else if (type == "text")
        text += " " + (answer ? "\"" + std::string((const char*)answer) + "\"" : "nothing");
    else if (type == "object")
        text += " " + shown((void*)answer);
    else if (type == "record") { // that is the caller's
        // The number in a patcher's name depends on how many were made before, so "pat-12" is told
        // as "(patcher)".
        text += " " + (answer ? std::regex_replace(::json((_dictionary*)answer),
                                                   std::regex("pat-[0-9]+"), "(patcher)")
                              : "nothing");
        object_free((void*)answer);
    } else
        EXPECT_EQ(type, "void");
    for (const auto& each : q.answers)
        text += ", " + each();
    // A function without a result or places for answers says nothing here. What it did is left to
    // report.
    if (text != "is")
        say(text);
}

void StoryTest::act(const std::string& line) {
    std::istringstream words(line);
    // The first word is the verb and the second mostly what it works on. The rest of the line
    // keeps its spaces, since it may be JSON.
    std::string verb, what, rest;
    words >> verb >> what;
    std::getline(words >> std::ws, rest);
    if (verb == "patcher") { // and how it differs from an empty one, or from nothing
        const std::string record = what + " " + rest;
        last.clear();
        // An empty patcher is opened first and its picture kept, so report tells only what the
        // record adds to it. For "{}" last stays empty, and all of the empty patcher is told.
        if (what != "{}") {
            open("{}");
            last = state();
        }
        open(record);
    } else if (verb == "hosted") {
        own = object_new("nobox"_sym, "defaults"_sym);
        atom called = symbol_atom("override");
        override = object_new_typed("nobox"_sym, "style"_sym, 1, &called);
        // There may be no patcher yet, and report can't do without a controller. open uses both
        // objects for the patchers that follow.
        return;
    } else if (verb == "again") { // from its file
        // last is still the picture of the patcher that was saved, so report tells what the file
        // didn't bring back.
        open(saved(whole));
    } else if (verb == "in") { // a box, or the whole again
        // Only p moves. whole stays, so pictures and checks still cover the entire patcher.
        p = what == "patcher" ? whole
                              : (_jpatcher*)jpatcher_subpatcherfrombox_withindex(named(what), 0);
        // Without a view nothing would be heard of it.
        if (!jpatcher_get_firstview(p))
            show(p);
        // Each patcher has its own steps, so the number of another one would look like a new edit.
        lastserial = top() ? top()->serialnumber : 0;
    } else if (verb == "edit") {
        std::vector<atom> atoms = arguments(rest);
        symbol* const message = gensym(what.c_str());
        // The message is passed twice: once to find the method, and once as the first argument of
        // that method.
        if (const long answer = (long)object_method(controller(), message, message,
                                                    (long)atoms.size(), atoms.data()))
            say("answers " + std::to_string(answer));
    } else if (verb == "script") {
        std::vector<atom> atoms = arguments(rest);
        atoms.insert(atoms.begin(), symbol_atom(what.c_str()));
        jpatcher_script(p, "script"_sym, (long)atoms.size(), atoms.data());
    } else if (verb == "send") {
        std::istringstream parts(rest);
        std::string message, values;
        parts >> message;
        std::getline(parts >> std::ws, values);
        std::vector<atom> atoms = arguments(values);
        object_method_typed(named(what), gensym(message.c_str()), (long)atoms.size(), atoms.data(),
                            nullptr);
    } else if (verb == "call") {
        call(what, arguments(rest));
    } else if (verb == "frame") { // around the view: it has room for notices now
        object_addmethod(
            jpatcher_get_firstview(p),
            (method) + [](void* view, void** frame) -> void* { return *frame = view; },
            "getframecomponent_nosearch", ATYPE_CANT, 0);
    } else if (verb == "file") { // that is found by its name
        need_files();
        files->write(what, rest);
        // The old one goes first. Otherwise it would still be there while the new one is made and
        // end after it.
        searched.reset();
        searched = std::make_unique<Searched>(files->id());
    } else if (verb == "files") { // in such a folder
        for (const std::string& each : [&] {
                 std::istringstream names(files->listing(what));
                 return std::vector<std::string>(std::istream_iterator<std::string>(names), {});
             }())
            say(each + ": " + files->read(what + "/" + each));
    } else if (verb == "logs") { // of edits, from the next patcher on
        need_files();
        // This also turns on crash, which report then tries after each change.
        g_editorlogs_folder = files->id("logs");
        return;
    } else if (verb == "save") { // under this name
        need_files();
        if (const long answer = jpatcher_saveto(whole, nullptr, what.c_str(), files->id(), 0))
            say("answers " + std::to_string(answer));
    } else if (verb == "watch") {
        // Reads from the first space on, so the second word counts, too.
        std::istringstream all(line.substr(line.find(' ')));
        watched.assign(std::istream_iterator<std::string>(all), {});
        // A new picture with the attributes of these objects. With the old one, report would tell
        // each of them as new.
        last = state();
    } else if (verb == "windows") {
        if (!windows)
            windows = std::make_unique<NotedWindows>();
        for (const linklistelem* e = jpatcher_viewlist(p)->head; e; e = e->next)
            NotedWindows::frame(e->thing);
    } else if (verb == "cords") { // how they are drawn: outlined or not, width, outline, bend
        std::istringstream all(line.substr(line.find(' ')));
        int outlined = 0;
        all >> outlined >> p->cordwidth >> p->outlinewidth >> p->curveheight;
        p->drawoutlines = outlined != 0;
    } else if (verb == "probing") { // whether outlets keep what they sent last
        g_outlet_cache = what == "on";
    } else if (verb == "ask") {
        ask(what, rest);
    } else if (verb == "drag") {
        std::istringstream all(rest);
        std::string role;
        all >> role;
        carry(named(what), role, {std::istream_iterator<std::string>(all), {}});
    } else if (verb == "drop") { // onto what, the role, and the names of what is dropped
        std::istringstream all(rest);
        std::string role;
        all >> role;
        // Returns at once, as drop has called report for each action itself.
        return drop(named(what), role, {std::istream_iterator<std::string>(all), {}});
    } else if (verb == "menu") {
        open_menu((_jbox*)named(what), atoi(rest.c_str()));
    } else if (verb == "insert") {
        std::istringstream all(rest);
        std::string role;
        all >> role;
        insert(role, {std::istream_iterator<std::string>(all), {}});
    } else if (verb == "paint") {
        paint(named(what), rest == "selected");
    } else if (verb == "undo" || verb == "redo") {
        (verb == "undo" ? jpatchercontroller_undo : jpatchercontroller_redo)(controller());
        // The step now at the top is an older one or one that came back, not a new edit, so report
        // won't try it again.
        lastserial = top() ? top()->serialnumber : 0;
    } else if (verb == "often") {
        // The sizes before the first round, to which each round goes back.
        const size_t length = result.size(), known = records.size();
        use_up_names();
        repeats = true;
        const bool keeps = keeps_something(
            [&] {
                // The rest of the line is a command of its own. As repeats is set, its report
                // undoes the step and tells nothing.
                act(line.substr(line.find(' ') + 1));
                // Whatever this round has added is taken away again, or the test itself would
                // count as keeping something.
                for (; records.size() > known; records.pop_back())
                    object_free(records.back());
                result.resize(length);
            },
            12);
        repeats = false;
        if (keeps)
            say("keeps something");
    } else if (verb == "describe") {
        return describe_attributes(named(what), rest);
    } else if (verb == "vary") {
        return vary_attributes(named(what), what);
    } else {
        ADD_FAILURE() << "no such word: " << line;
        return;
    }
    report();
}

void StoryTest::tell(const std::string& file) {
    for (const std::string& line : lines_of(read_file(file))) {
        // Indented lines are the answers from before. They are passed over and made anew.
        if (line.starts_with(" "))
            continue;
        result += line + "\n";
        // Empty lines and those with # are copied to the result but not carried out.
        if (!line.empty() && line[0] != '#')
            act(line);
    }
    // By now result has the commands of the file with fresh answers between them, so it equals the
    // file if nothing has changed.
    expect_stored(file, result);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

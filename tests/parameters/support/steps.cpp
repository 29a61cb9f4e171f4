/*
 * Turns a test into a text that is checked against a stored file. step() runs the given work, lets
 * time pass and queued calls run, then appends to result what the dials got, what the listener and
 * the fake device wrote to told, what was posted, and how state() differs from last. state()
 * flattens dials, parameters, hub and maps into one sorted map of text, so finding a difference is
 * a comparison of strings. last passes from step to step and also keeps the entries of a "usual"
 * dial, made in SetUp(), with which new dials are compared.
 */
#include "tests/parameters/support/steps.h"

#include "kernel/attributes/attributes.h"
#include "kernel/object/class.h"
#include "kernel/object/messagerow.h"
#include "parameters/mapping/banks.h"
#include "parameters/record.h"
#include "parameters/valueof.h"
#include "tests/patcher/support/records.h"
#include "tests/support/atoms.h"
#include "tests/support/stored.h"
#include "zub/dictionary.h"
#include "zub/object.h"
#include "zub/object_attr.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <set>

// NaN is unequal to itself, which is how it is found here; it gets one spelling whatever its sign.
// Six significant digits hide rounding noise: 0.30000000000000004 becomes 0.3, and 1234567 becomes
// 1.23457e+06.
std::string ParameterSteps::shown(double value) {
    if (value != value)
        return "nan";
    char text[32];
    snprintf(text, sizeof(text), "%.6g", value == 0 ? 0 : value); // one zero only
    return text;
}

// The indent of two spaces sets the line under its step's title. Line breaks and tabs are dropped,
// not replaced, so two lines of a file run together without a space.
void ParameterSteps::say(std::initializer_list<Part> parts) {
    std::string line;
    for (const Part& each : parts)
        for (const char c : each.text) // texts of files in one line
            if (c != '\n' && c != '\t')
                line += c;
    result += "  " + line + "\n";
}

// --- A device and its interface in one, which write down what they are told

namespace {
// ob has to come first, because the object calls take a pointer to the device for a pointer to an
// object. told belongs to the ParameterSteps that made the device and has to outlive it.
struct fakedevice {
    object ob;
    long plugcontext;
    std::string* told;

    // Adds one line: "focus" and 2 give "host focus 2". The line break goes in front, and only
    // when told already holds something, so none is left at the end.
    template <class... Parts> void hear(const Parts&... parts) {
        *told += told->empty() ? "host" : "\nhost";
        ((*told += " " + ParameterSteps::shown(parts)), ...);
    }
};
} // namespace

// Answers automationoutput and audiobuffer with the device itself, so what is then sent to either
// of them arrives here too.
static void* itself(fakedevice* x) {
    return x;
}

static long write_value(fakedevice* x, long, long, const param_output* o) {
    x->hear("write", o->index, o->value, (long)o->hosttime);
    return 1;
}

// A fixed time, as a real clock could bring changing numbers into the stored text.
static void give_time(fakedevice*, uint64_t* time) {
    *time = 77;
}

// Serves two messages, told apart by the name written down. With atoms the answer depends on the
// first: 2 gives 42. Without atoms it is 5.
static void give_state(fakedevice* x, symbol* message, long count, atom* atoms, atom* answer) {
    x->hear(message, describe(count, atoms));
    atom_setlong(answer, count ? 40 + atom_getlong(atoms) : 5);
}

static void give_color(fakedevice*, double* color, int32_t* mode) {
    std::fill_n(color, 4, 0.5);
    *mode = 3;
}

static void hear_files(fakedevice* x, symbol* message, long count, atom* atoms) {
    x->hear(message, describe(count, atoms));
}

static fakedevice* new_device(std::string* told) {
    static zubclass* const c = [] {
        zubclass* made = class_new("rondoowner", nullptr, nullptr, sizeof(fakedevice), nullptr, 0);
        class_addattr(made, attr_offset_new("plugcontext", "long"_sym, 0, nullptr, nullptr,
                                            offsetof(fakedevice, plugcontext)));
        // The unary plus turns a lambda without captures into a plain function pointer, which the
        // cast to method needs.
        class_addmessages(
            made, {
                      {"automationoutput", (method)itself},
                      {"audiobuffer", (method)itself},
                      {"server_getschedtime", (method)give_time},
                      {"write", (method)write_value},
                      {"getlearningcolor", (method)give_color},
                      {"begingesture", (method) + [](fakedevice* x) { x->hear("touched"); }},
                      {"blob_changed", (method) + [](fakedevice* x) { x->hear("blobchanged"); }},
                      {"bankschanged", (method) + [](fakedevice* x) { x->hear("bankschanged"); }},
                      {"deviceselected", (method) + [](fakedevice* x) { x->hear("selected"); }},
                      {"focus", (method) + [](fakedevice* x, long i) { x->hear("focus", i); }},
                      {"contextmenu_items", (method) +
                                                [](fakedevice* x, long i, long* count) {
                                                    x->hear("items", i);
                                                    *count = 2;
                                                }},
                      {"contextmenu_action",
                       (method) + [](fakedevice* x, long i, long a) { x->hear("action", i, a); }},
                  });
        class_addmethod(made, (method)give_state, "getdevicestate", ATYPE_GIMMEBACK, 0);
        class_addmethod(made, (method)give_state, "getparameterstate", ATYPE_GIMMEBACK, 0);
        class_addmethod(made, (method)hear_files, "fileref_changed", ATYPE_GIMME, 0);
        class_register("steps"_sym, made);
        return made;
    }();
    auto* const x = (fakedevice*)object_alloc(c);
    x->plugcontext = 1;
    x->told = told;
    return x;
}

void ParameterSteps::host() {
    device = new_device(&told);
    // The same device is found under both keys. KFLAG_REF stores a reference only; the device is
    // freed in TearDown().
    for (const char* key : {"##pluginterface##", "##plugdevice##"})
        object_obex_storeflags(p, gensym(key), device, KFLAG_REF);
}

// --- What there is

static std::string value_of(void* x, symbol* name) {
    long count = 0;
    atom* atoms = nullptr;
    const long result = object_attr_getvalueof(x, name, &count, &atoms);
    constexpr long most = 16; // of which one reads each
    const std::string text = result ? "refused " + std::to_string(result)
                             : count > most
                                 ? std::to_string(count) + " from " + describe(2, atoms) + " to " +
                                       describe(1, atoms + count - 1)
                                 : describe(count, atoms);
    sysmem_freeptr(atoms);
    return text;
}

// Sorted by text, so that lists built from it, such as hidden and inapt, don't depend on the order
// in which the attributes come. Only the array is freed; the symbols stay valid.
static std::vector<symbol*> attributes_of(void* x) {
    long count = 0;
    symbol** names = nullptr;
    object_attr_getnames(x, &count, &names);
    std::vector<symbol*> all(names, names + count);
    sysmem_freeptr(names);
    std::ranges::sort(all, {}, [](const symbol* each) { return std::string(each->name); });
    return all;
}

static std::string text_of(const _atomarray* array) {
    return array ? describe(array->ac, array->av) : "-";
}

static std::string text_of(const param_ramp& ramp) {
    return ParameterSteps::shown(ramp.value) +
           (param_ramp_runs(&ramp) ? " to " + ParameterSteps::shown(ramp.target) : "");
}

// What the attributes don't tell.
static void add_fields(const param_object* p, const std::string& in,
                       std::map<std::string, std::string>& all) {
    // The casts to int8_t show a byte of 255 as -1. The two "stored" names keep the fields apart
    // from the attributes parameter_invisible and parameter_modmode, which state() enters as
    // "invisible" and "modmode" under the same prefix.
    const std::pair<const char*, double> numbers[] = {
        {"enabled", p->enabled},
        {"registered", p->registered},
        {"readonly", p->readonly},
        {"skipped", p->skipped},
        {"listed", p->listed != 0},
        {"marked", p->marked},
        {"pending", (int8_t)p->pending},
        {"gesture", (int8_t)p->gesture},
        {"restoreallowed", (int8_t)p->restoreallowed},
        {"filedecoding", p->filedecoding},
        {"orphaned", p->orphaned},
        {"stored visibility", p->invisible},
        {"stored modmode", p->modmode},
        {"held", p->held},
    };
    for (const auto& [name, value] : numbers)
        all[in + name] = ParameterSteps::shown(value);
    all[in + "automation"] = text_of(p->automation);
    all[in + "modulation"] = text_of(p->modulation);
    // Symbols are compared by address. "named" stands for the current longname, so a rename that
    // reaches both fields adds no line here, while one that reaches only longname does.
    all[in + "registered as"] =
        p->registeredas == p->longname ? "named" : ParameterSteps::shown(p->registeredas);
    all[in + "old name"] = ParameterSteps::shown(p->oldname);
    all[in + "path when freed"] = ParameterSteps::shown(p->deadpath);
    all[in + "value when freed"] = text_of(p->cached);
    all[in + "stored value"] = text_of(p->value);
    all[in + "overrides"] = json(p->overrides);
}

static bool has(void* x, symbol* name, const char* mark) {
    void* const attribute = object_attr_get(x, name);
    return attribute && object_attr_getlong(attribute, gensym(mark));
}

// As the inspector shows it: what is hidden and what is grey.
static void add_owner(void* owner, const std::string& in, std::map<std::string, std::string>& all) {
    // Both references stay valid while the loop adds more entries, as inserting into a std::map
    // moves none. The entries exist even when nothing is hidden or disabled.
    std::string& hidden = all[in + "hidden"];
    std::string& disabled = all[in + "disabled"];
    for (symbol* const name : attributes_of(owner)) {
        if (strncmp(name->name, "_parameter_", 11) != 0)
            continue;
        const std::string word = (name->name + 11) + std::string(" ");
        if (has(owner, name, "invisible"))
            hidden += word;
        if (object_attr_getdisabled(owner, name))
            disabled += word;
        long count = 0;
        atom* atoms = nullptr;
        // A result of 0 with atoms gives one flag for each choice. Three choices with the middle
        // one barred read "101"; a row without any 0 is shortened to "-".
        if (!object_attr_getenumenabled(owner, name, &count, &atoms) && atoms) {
            std::string& choices = all[in + "choices of " + (name->name + 11)];
            for (long i = 0; i < count; ++i)
                choices += std::to_string(atom_getlong(atoms + i));
            if (choices.find('0') == choices.npos)
                choices = "-"; // all
        }
        sysmem_freeptr(atoms);
    }
    for (const char* const name :
         {"parameter_enable", "parameter_mappable", "annotation", "annotation_name", "varname"})
        all[in + name] = value_of(owner, gensym(name));
}

static void add_hub(const param_hub* h, std::map<std::string, std::string>& all) {
    const hubdata& d = *h->data;
    const auto names = [](const std::vector<param_object*>& list) {
        std::string text;
        // A null entry keeps its place as "(none)", so the positions of those after it can still
        // be read off.
        for (const param_object* each : list)
            text +=
                (text.empty() ? "" : ", ") + std::string(each ? each->longname->name : "(none)");
        return text;
    };
    all["hub order"] = names(param_hub_parameters((param_hub*)h));
    all["hub indexed"] = d.current ? names(d.current->indexed) : "";
    all["hub files"] = d.current ? names(d.current->files) : "";
    all["hub remotes"] = std::to_string(d.current ? d.current->remotes.size() : 0);
    // current points to one of two records; this takes the other. Its list is read only when its
    // count isn't negative.
    const param_record* const next = d.current == &d.records[0] ? &d.records[1] : &d.records[0];
    all["hub next"] = d.current && next->count >= 0 ? names(next->parameters) : "";
    all["hub cached"] = json(d.cached);
    all["hub selected"] = d.selected ? d.selected->longname->name : "";
    all["hub orphans"] = std::to_string(d.orphans);
    all["hub restore"] = std::to_string(d.restore);
    all["hub changes"] = std::to_string(d.changes.size());
    all["hub device state"] = std::to_string(d.devicestate);
    all["hub period"] = ParameterSteps::shown(d.sampleperiod);
    if (d.banks)
        for (const parameterbank& each : *d.banks) {
            std::string& text = all["bank " + std::to_string(each.index)];
            text = std::string("\"") + each.name->name + (each.isgap ? "\" gap" : "\"");
            for (const symbol* const slot : each.slots)
                text += std::string(" ") + slot->name;
        }
}

ParameterSteps::State ParameterSteps::state() const {
    State all;
    // A set, because a parameter can be in both records of the hub and also belong to a dial. Its
    // order by address doesn't matter, as the entries end up sorted by key.
    std::set<param_object*> parameters;
    if (const param_hub* const h = hub(p)) {
        add_hub(h, all);
        for (const param_record& r : h->data->records)
            parameters.insert(r.parameters.begin(), r.parameters.end());
    }
    for (const auto& [id, x] : dials) {
        all[id + " has"] = shown((double)x->value);
        add_owner(x, id + " ", all);
        if (parameter(x))
            parameters.insert(parameter(x));
    }
    for (param_object* const each : parameters) {
        // A parameter without its owner goes by the path kept in deadpath, marked "old-", as in
        // "old-float mmin". The first space ends the prefix, and compare() splits the key there.
        const std::string in =
            (each->owner ? "" : "old-") +
            std::string(
                (each->owner ? object_parameter_boxpath(each->owner) : each->deadpath)->name) +
            " ";
        // add_fields() tells automation and modulation from their ramps instead. Names are cut by
        // the length of "parameter_" without a check, so each has to begin with it.
        for (symbol* const name : attributes_of(each))
            if (name != param_sym(parameter_automation_value) &&
                name != param_sym(parameter_modulation_value))
                all[in + (name->name + strlen("parameter_"))] = value_of(each, name);
        add_fields(each, in, all);
        std::string& inapt = all[in + "inapt"]; // settings that mean nothing for it
        for (symbol* const name : attributes_of(each))
            if (!param_object_display_enabled(each, name))
                inapt += name->name + strlen("parameter_") + std::string(" ");
    }
    for (const _parameter_mapinfo& m :
         parameter_map_getmaps(parameter_map_frompatcher(p, 0), "all"_sym)) {
        _dictionary* const d = parameter_mapinfo_todictionary(&m, 0);
        all["map " + shown(m.srctype) + " " + shown(m.dstname)] = json(d);
        object_free(d);
    }
    return all;
}

// A new one is compared with a dial that has the usual settings, one without its owner with what it
// was before.
void ParameterSteps::compare(const State& now) {
    // A key without a counterpart in last gets a line only when its value isn't one of these.
    const auto is_nothing = [](const std::string& value) {
        return value.empty() || value == "-" || value == "0" || value == "(none)";
    };
    for (const auto& [key, value] : now) {
        // Three tries: the same key; for "old-float mmin" also "float mmin"; then the usual dial's
        // "usual mmin". In a key without a space find() returns npos, on which substr() would
        // throw, hence the std::min().
        auto before = last.find(key);
        if (before == last.end() && key.starts_with("old-"))
            before = last.find(key.substr(4));
        if (before == last.end())
            before = last.find("usual" + key.substr(std::min(key.find(' '), key.size())));
        if (before == last.end() ? !is_nothing(value) : before->second != value)
            result += "  " + key + ": " + (value.empty() ? "-" : value) + "\n";
    }
    // One line for each owner, however many of its keys are missing; a single missing key is
    // enough. Keys of maps and banks count whole.
    std::set<std::string> gone;
    for (const auto& entry : last)
        if (const std::string owner = entry.first.substr(0, entry.first.starts_with("map ") ||
                                                                    entry.first.starts_with("bank ")
                                                                ? entry.first.npos
                                                                : entry.first.find(' '));
            !now.contains(entry.first) && owner != "usual" && gone.insert(owner).second)
            result += "  gone: " + owner + "\n";
    // Erasing comes first, because insert() keeps what is already there and the old values would
    // win.
    std::erase_if(last, [](const auto& entry) { return !entry.first.starts_with("usual "); });
    last.insert(now.begin(), now.end());
}

// --- What happens

void ParameterSteps::SetUp() {
    Maps::SetUp();
    listener = std::make_unique<Listener>([this](symbol* message, void* sender, void* data) {
        std::string line = followed[sender] + " " + message->name;
        // What data points to depends on the message: an attribute, a modification, a parameter, a
        // symbol or an event; for two messages it is a number carried in the pointer itself.
        // Messages not listed here are written by name alone.
        if (message == "attr_modified"_sym && data)
            line += " " + shown((symbol*)object_method(data, "getname"_sym));
        else if (message == param_sym(param_modify))
            line += " " + shown(((param_modification*)data)->parameter->longname) + " " +
                    shown(((param_modification*)data)->name);
        else if (message == param_sym(param_add) || message == param_sym(param_remove))
            line += " " + shown(((param_object*)data)->longname);
        else if (message == param_sym(parameter_valuemodified) || message == "rename"_sym)
            line += " " + shown((symbol*)data);
        else if (message == param_sym(param_valuechanged) ||
                 message == param_sym(devicestatechanged))
            line += " " + shown((long)(intptr_t)data);
        else if (message == param_sym(param_automate) || message == param_sym(param_modulate))
            line += " " + shown(((param_event*)data)->index) + " " +
                    shown(((param_event*)data)->value) + " " +
                    shown(((param_event*)data)->ramptime);
        told += (told.empty() ? "" : "\n") + line;
    });
    // The usual dial gets a patcher of its own, which keeps it out of the hub of p.
    _jpatcher* const other = new_patcher();
    dials["usual"] = new_dial(other, {.id = "usual"});
    pass_time(20);
    std::erase_if(last = state(),
                  [](const auto& entry) { return !entry.first.starts_with("usual"); });
    // Comes after state(), which needs the dial in this map. From here on steps don't look at it;
    // only its entries in last remain.
    dials.clear();
    notified();
    posted();
}

// The order counts. The listener goes first, so that it hears nothing of what Maps::TearDown()
// does; the device goes last, since p refers to it under the keys set in host().
void ParameterSteps::TearDown() {
    listener.reset();
    Maps::TearDown();
    if (device)
        object_free(device);
}

dial* ParameterSteps::make(const char* id, dialsettings settings, _jpatcher* patcher) {
    settings.id = id;
    dial* const x = new_dial(patcher ? patcher : p, settings);
    // hear() keeps values only if this exists, and step() relies on it for each dial. dial_free()
    // deletes it.
    x->heard = new std::vector<std::string>;
    return dials[id] = x;
}

void ParameterSteps::follow(void* x, const std::string& name) {
    // Entered before attach(), so that a message sent at once already finds its name.
    followed[x] = name;
    listener->attach(x);
}

void ParameterSteps::remove(const char* id) {
    // The entry is already null while the dial is being freed, so the map doesn't point to a dying
    // dial.
    object_free(std::exchange(dials[id], nullptr));
    dials.erase(id);
}

// Writes nothing to result: the state after the removal becomes last, and what was told or posted
// meanwhile is dropped.
void ParameterSteps::forget(const char* id) {
    remove(id);
    param_hub_gatherandswap(hub(p));
    settle();
    // state() gives no entries for the usual dial, so they are carried over; without them
    // compare() would have nothing to set a new dial against and would list far more of its
    // settings.
    State usual;
    for (const auto& entry : last)
        if (entry.first.starts_with("usual "))
            usual.insert(entry);
    last = state();
    last.insert(usual.begin(), usual.end());
    told.clear();
    posted();
}

// Passing time can queue work, and that work can wait for more time, so the two take turns.
void ParameterSteps::settle() {
    for (int i = 0; i < 3; ++i) {
        pass_time(20);
        run_queue();
    }
}

// Reports the work as a step, then undoes it without one. What back() doesn't restore gives a
// line: if mmin was 20 and reads 50.5 afterwards, "left float mmin: 50.5". The next step starts
// from the state found then, not from the one before the work.
void ParameterSteps::step_and_back(const std::string& title, const std::function<void()>& work,
                                   const std::function<void()>& back) {
    const State before = last;
    step(title, work);
    back();
    settle();
    last = state();
    for (const auto& [key, value] : last)
        if (const auto was = before.find(key); was == before.end() || was->second != value)
            say({"left ", key, ": ", value});
    last.insert(before.begin(), before.end()); // the usual one
    // What undoing caused is dropped, or the next step would claim it as its own. told is cleared
    // after notified(), which may still add to it.
    for (const auto& [id, x] : dials)
        x->heard->clear();
    notified();
    posted();
    told.clear();
}

void ParameterSteps::step(const std::string& title, const std::function<void()>& work) {
    result += title + "\n";
    work();
    // Deferred effects belong to this step; without the wait they would turn up in a later one.
    settle();
    for (const auto& [id, x] : dials) {
        std::string values;
        // Only the value is kept: "5 at 1000.4" gives "5", as the time can differ from run to run.
        // heard mustn't be null here, so the dials have to come from make().
        for (const std::string& each : *x->heard)
            values += " " + each.substr(0, each.find(' '));
        x->heard->clear();
        if (!values.empty())
            say({id, " got", values});
    }
    notified();
    std::string before; // how often something is said, is a matter of speed
    // Drops a line only when it equals the one just before: a, a, b, a gives a, b, a. told is
    // emptied in the same go, ready for the next step.
    for (const std::string& each : lines_of(std::exchange(told, {})))
        if (each != std::exchange(before, each))
            say({"told ", each});
    for (const std::string& each : lines_of(posted()))
        say({"posted ", each});
    // Also makes this state the new last, the base for the next step.
    compare(state());
}

// Belongs at the end of a test: result holds the text of all steps so far, and the name picks the
// stored file.
void ParameterSteps::compare(const char* name) {
    expect_stored("tests/parameters/steps/" + std::string(name) + ".txt", result);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// "browser_audio": sound files by their length. Each row has a circle that plays its file through a
// small patcher that nobody sees. One file plays at a time.
#include "browser/windows/filebrowser/optionbox.h"
#include "browser/windows/filebrowser/owner.h"
#include "browser/windows/filebrowser/owners.h"
#include "browser/windows/lists/PlayCircleComponent.h"
#include "kernel/containers/dictionary_files.h"
#include "patcher/dragging/jdrag.h"
#include "patcher/newpatcher.h"
#include "patcher/saving/patcherfile.h"
#include "ui/windows/toolwindow.h"
#include "zub/atom.h"
#include "zub/dictionary.h"
#include "zub/jbox.h"
#include "zub/jcolor.h"
#include "zub/jpatcher.h"
#include "zub/path.h"
#include "zub/preferences.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/soundfile.h"
#include "zub/sysmem.h"
#include "zub/translation.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <unordered_map>
#include <utility>

// Given both to ownerclass_new and to owner_alloc, so the class and its objects describe the same
// category.
static constexpr ownerclass s_what{.name = "audio_categoryowner",
                                   .category = "browser_audio",
                                   .label = "Audio",
                                   .description = "audio files",
                                   .omnistring = "kind:audio factory:true",
                                   .kind = "audiofile",
                                   .rowheight = 22,
                                   .detailsheight = 0,
                                   .multiselect = true};

// --- Lengths

// In milliseconds, for each place of the slider from its top: the shortest are counted in samples.
static const std::array<double, 129>& durations() {
    // Built once, at the first call. The rows below make exactly 129 values, which is the size of
    // the array; whoever adds or removes a step has to change the size, and the limits in
    // duration_text, as well.
    static const std::array<double, 129> map = [] {
        std::array<double, 129> made{};
        size_t n = 0;
        const auto add = [&](double from, double to, double step, double unit) {
            // The end is included. All steps are whole numbers, so value reaches it exactly,
            // without rounding errors that could drop the last one.
            for (double value = from; value <= to; value += step)
                made[n++] = value / unit;
        };
        // Samples in a millisecond at 44100 Hz: 1000 samples become about 22.7 ms.
        constexpr double samples = 44.1, ms = 1;
        for (const double value : {0, 10, 20, 30, 40, 60, 60, 70, 80, 90, 100})
            made[n++] = value / samples;
        add(200, 1000, 100, samples);
        add(1200, 2000, 200, samples);
        add(2500, 7000, 500, samples);
        // Place 35, the last one counted in samples, is about 181 ms; place 36 goes on with 200
        // ms, so the values keep rising across the change of unit.
        add(8000, 8000, 1, samples);
        add(200, 600, 25, ms);
        add(650, 1500, 50, ms);
        add(1600, 3000, 100, ms);
        add(3250, 6000, 250, ms);
        add(6500, 10000, 500, ms);
        add(11000, 20000, 1000, ms);
        add(25000, 40000, 5000, ms);
        add(50000, 90000, 10000, ms);
        for (const double value : {300000., 600000., 1200000., 4503599627370496.}) // no limit
            made[n++] = value;
        return made;
    }();
    return map;
}

static double duration_at(long slidervalue) {
    // The slider counts from the bottom, the table from the top: 127 gives place 0, which is 0 ms,
    // and 75 gives place 52, which is 600 ms. The clamp keeps any value within the array.
    return durations()[(size_t)std::clamp(127 - slidervalue, 0L, 128L)];
}

// Takes a place in the table, not a slider value, and doesn't clamp it, so it must be from 0 to
// 128. Place 15 gives "600 samples", place 39 "275 ms", place 87 "3.5 seconds" and place 111 "16
// seconds".
static std::string duration_text(long place) {
    const double d = durations()[(size_t)place];
    char text[64];
    if (place <= 35)
        snprintf(text, sizeof text, "%d samples", (int)(d * 44.1 + 0.001)); // against rounding
    else if (place <= 59)
        snprintf(text, sizeof text, "%d ms", (int)d);
    else if (d / 1000 > 5)
        snprintf(text, sizeof text, "%d seconds", (int)(d / 1000));
    else
        snprintf(text, sizeof text, "%.1f seconds", d / 1000);
    return text;
}

// --- The owner

namespace {
// Apart from the object because its members need constructors and destructors: audio_new creates
// it with new, and audio_free deletes it.
struct audio_state {
    // Owns its dictionaries; audio_free releases them, and others get clones.
    std::unordered_map<symbol*, _dictionary*> metadata; // by file name
    std::string basequery, query, details;
    OptionBox option;
    _jbox* slider = nullptr;
    object* client = nullptr; // the panel

    // Made once by make_preview and kept when the panel closes. The boxes and objects below live
    // inside it, so they must not be used after it is freed.
    _jpatcher* preview = nullptr;
    object *player = nullptr, *output = nullptr, *ending = nullptr;
    _jbox* position = nullptr;
    // The list of results deletes it, or gives it to another row.
    juce::Component::SafePointer<PlayCircleComponent> circle;
};

struct audio_categoryowner {
    // Must stay first: the object is handed out by the address of the header in it.
    categoryowner base;
    audio_state* state;
    symbol* current;       // the file that plays or waits; the empty symbol: none
    double played, length; // milliseconds
    qelem* progress;
    // low stands for the longest duration and high for the shortest, since short ones are at the
    // top.
    int64_t low, high; // of the slider
    // Set once the metadata has been read; from then on audio_basequery gives no query.
    int8_t built;
    int8_t switching; // one file takes the place of another, whose end is still to be heard of
    int8_t factorycontent;
};

// Tells the owner that a file has ended.
struct bbbang {
    object header;
    void* obex;
};
} // namespace

static zubclass *s_class, *s_bangclass;

// As the user left them in any panel.
static int8_t s_factorycontent = 1;
// For the first panel: slider value 75 is 600 ms and 25 is 8500 ms.
static int64_t s_low = 25, s_high = 75;

// --- Queries

static void audio_basequery(audio_categoryowner* x, long index, const char** sql) {
    *sql = x->built || index != 0 ? nullptr
                                  : "SELECT _filename, _path, _meta FROM _things WHERE _status = "
                                    "'' AND _kind IS 'audiofile'";
}

static void audio_baseresult(audio_categoryowner* x, long, long, long count,
                             const char* const* fields) {
    // A row without a file name or metadata is of no use here and is left out; audio_filter then
    // skips that file.
    if (count < 3 || !fields[0] || !fields[2])
        return;
    _dictionary* const d = dictionary_new();
    // Anything but 0 is a failure. The dictionary is freed here, because nothing else holds it
    // yet.
    if (dictionary_deserializeblob(d, (long)strlen(fields[2]), fields[2])) {
        object_free(d);
        return;
    }
    // A reference into the map, which is null for a new name. When a file name comes twice, the
    // later metadata replaces the earlier, which has to be freed.
    _dictionary*& kept = x->state->metadata[gensym(fields[0])];
    if (kept)
        object_free(kept);
    kept = d;
}

static void audio_finalize(audio_categoryowner* x) {
    x->built = 1;
}

static void audio_filtertab(audio_categoryowner*, _dictionary** result) {
    static constexpr struct {
        const char* label;
        // In milliseconds, read back by audio_filter. The lower end belongs to the row and the
        // upper doesn't, so 1000 ms is a hit and no impulse; 0 as the upper end means no limit.
        double least, most;
    } rows[] = {{"All", 0, 0},           {"Impulses", 0, 1000}, {"Hits", 1000, 2000},
                {"Samples", 2000, 3000}, {"Loops", 3000, 5000}, {"Recordings", 5000, 0}};
    std::vector<atom> tabs;
    for (const auto& row : rows) {
        _dictionary* const tab = dictionary_new();
        dictionary_appendsym(tab, "label"_sym, gensym(row.label));
        dictionary_appendfloat(tab, "minduration"_sym, row.least);
        dictionary_appendfloat(tab, "maxduration"_sym, row.most);
        atom_setobj(&tabs.emplace_back(), tab);
    }
    *result = new_filtertabs(tabs);
}

static void audio_ouc_dictionary(audio_categoryowner* x, long, long, _dictionary** result) {
    *result = dictionary_new();
    // The two ends trade places: the upper slider value gives the shorter duration. With 25 and
    // 75, the range is 600 to 8500 ms.
    dictionary_appendfloat(*result, "minduration"_sym, duration_at(x->high));
    dictionary_appendfloat(*result, "maxduration"_sym, duration_at(x->low));
}

static void audio_query(audio_categoryowner* x, symbol* text, _dictionary*, const char** sql) {
    std::string name, factory;
    categoryowner_setfiltercondition(name, "_filename", text, 0);
    categoryowner_setfactorycontentcondition(factory, x->factorycontent != 0);
    // Kept in the state, because the caller gets a pointer into this text; it holds until the next
    // query. Durations aren't part of the SQL: audio_filter tests them row by row against the
    // metadata.
    x->state->query =
        "SELECT _filename, _name FROM _things WHERE _status = '' AND _kind IS 'audiofile' " + name +
        " " + factory + " ORDER BY _name";
    *sql = x->state->query.c_str();
}

static void audio_filter(audio_categoryowner* x, long, long count, const char** fields,
                         _dictionary* extra, const char** name, char* skip, _dictionary** metadata,
                         symbol** kind) {
    // Everything is skipped unless it gets past all the tests below, so each early return leaves
    // the file out. A null file name counts as unknown.
    const auto known =
        fields[0] ? x->state->metadata.find(gensym(fields[0])) : x->state->metadata.end();
    *skip = 1;
    if (known == x->state->metadata.end())
        return;
    double least = 0, most = 0, duration = 0;
    // Without these limits both ends stay 0, which lets every known duration through.
    if (extra) {
        dictionary_getdeffloat(extra, "minduration"_sym, &least, 0);
        dictionary_getdeffloat(extra, "maxduration"_sym, &most, 0);
    }
    dictionary_getdeffloat(known->second, "duration"_sym, &duration, 0);
    // With limits of 1000 and 2000, a file of 1000 ms stays and one of 2000 ms goes. A file
    // without a duration counts as 0 and so passes only where there is no lower limit.
    if (duration < least || (most != 0 && duration >= most))
        return;
    *skip = 0;
    *name = count > 1 && fields[1] ? fields[1] : fields[0];
    *kind = "audiofile"_sym;
    *metadata = dictionary_clone(known->second);
}

static void audio_makedetails(audio_categoryowner* x, _dictionary* result, const char** text,
                              char* isnew) {
    _dictionary* const metadata = get_metadata(result);
    double duration = 0;
    long channels = 0;
    symbol* format = "Unknown"_sym;
    if (metadata) {
        dictionary_getdeffloat(metadata, "duration"_sym, &duration, 0);
        dictionary_getdeflong(metadata, "channels"_sym, &channels, 0);
        dictionary_getdefsym(metadata, "format"_sym, &format, "Unknown"_sym);
    }
    char line[128];
    // The caller gets a pointer into this text, so it is kept in the state and holds until the
    // next call. Names and formats are escaped because the text is markup.
    std::string& details = x->state->details;
    details =
        str_tr("Name: ") + escaped_for_markup(get_text(result, "filename"_sym)) + "<br/><br/>";
    details += with_names(str_tr("Format: %s<br/>"), {escaped_for_markup(format->name)});
    snprintf(line, sizeof line, format_tr("Length: %.1f seconds<br/>"), duration / 1000);
    details += line;
    // Written even for mono and stereo, where it isn't used; from three channels on, it is the
    // text itself.
    snprintf(line, sizeof line, format_tr("%d Channels"), (int)channels);
    details += channels == 1 ? str_tr("Mono") : channels == 2 ? str_tr("Stereo") : line;
    *text = details.c_str();
    *isnew = 0;
}

// --- The slider and the option

static void audio_filtertab_layout(audio_categoryowner* x, object* client, _jpatcher* patcher,
                                   void*, const _rect* area) {
    audio_state& state = *x->state;
    state.client = client;
    const _rect place{area->x, area->y, 30, area->height};
    // A later layout only moves the slider. Making another would lose the values and leave the old
    // box attached.
    if (state.slider) {
        object_attr_set_rect(state.slider, "patching_rect"_sym, &place);
        return;
    }
    state.slider =
        toolwindow_newbox(patcher, "rslider", place,
                          dictionary_sprintf("@bgcolor 0 0 0 0 @fgcolor 0.596 0.62 0.33 1."));
    if (state.slider) {
        atom values[2];
        atom_setlong(values, x->low);
        atom_setlong(values + 1, x->high);
        jcolor_linkcolor(state.slider, "toolbar_enabled_off"_sym, "bordercolor"_sym);
        // Set before x is attached to the slider, so this first change doesn't reach audio_notify
        // and start a query.
        object_method_typed(state.slider, "set"_sym, 2, values, nullptr);
        object_attach_byptr_register(x, state.slider, "nobox"_sym);
    }
    // Places from the top, on the slider's scale of 0 to 127. Each label is 20 high and is moved
    // up by 10 to centre it: in an area 254 high, place 63 is at 126, and its label starts at 116.
    for (const long i : {15, 39, 63, 87, 111})
        make_panellabel(
            patcher,
            {area->x + 32, area->y + (double)i / 127 * area->height - 10, area->width - 32, 20},
            duration_text(i).c_str(), "patcherbrowser_results_textcolor"_sym);
}

static void audio_option_layout(audio_categoryowner* x, object* client, _jpatcher* patcher, void*,
                                const _rect* area) {
    x->state->client = client;
    x->state->option.layOut(x, client, patcher, {area->x + 3, area->y + 4, 24, 20},
                            {area->x + 22, area->y + 4, 115, 20}, "Include Built-in Content",
                            x->factorycontent);
}

static void slider_moved(audio_categoryowner* x) {
    long count = 0;
    atom* values = nullptr;
    object_getvalueof(x->state->slider, &count, &values);
    // With fewer than two values the range stays as it was. The statics take the new range as
    // well, so the next owner starts with it.
    if (count > 1) {
        s_low = x->low = atom_getlong(values);
        s_high = x->high = atom_getlong(values + 1);
    }
    // The array was allocated for this call and has to be freed here.
    sysmem_freeptr(values);
    object_method(x->state->client, "initquery"_sym);
}

// --- Playing

static void send(object* to, const char* message, long value) {
    // Both forms of send ignore a null receiver, so playing does nothing when a part of the
    // preview couldn't be made.
    atom a;
    atom_setlong(&a, value);
    if (to)
        object_method_typed(to, gensym(message), 1, &a, nullptr);
}

static void send(object* to, const char* message) {
    if (to)
        object_method_typed(to, gensym(message), 0, nullptr, nullptr);
}

static void make_preview(audio_categoryowner* x) {
    audio_state& state = *x->state;
    // Both audio_createpreviewcomponent and audio_resume call this, so it has to be harmless when
    // the preview exists.
    if (state.preview)
        return;
    _dictionary* const settings =
        dictionary_sprintf("@defrect 0 0 100 100 @title preview @isolateaudio 1");
    state.preview = newpatcher_fromdictionary(settings);
    if (!state.preview)
        return;
    const auto make = [&](const char* text) {
        return newobject_sprintf(state.preview, "%s", text);
    };
    // Two channels come from the first two outlets, the position from the third and a bang at the
    // end from the fourth; the connections below count on that order.
    _jbox* const player =
        make("@zubclass newobj @patching_rect 0 0 100 15 @text \"sfplay~ 2 120000 1\"");
    _jbox* const output = make("@zubclass newobj @patching_rect 0 20 100 15 @text dac~");
    // Reports the position every 200 ms. It goes on to the number box, whose "modified" notice
    // leads to position_changed.
    _jbox* const snapshot =
        make("@zubclass newobj @patching_rect 0 40 100 15 @text \"snapshot~ 200\"");
    state.position = make("@zubclass flonum @patching_rect 0 60 100 15");
    _jbox* const ending = make("@zubclass newobj @patching_rect 0 80 100 15 @text bbbang");
    const auto connect = [&](_jbox* from, long outlet, _jbox* to, long inlet) {
        // A box that couldn't be made is left out, and the others are still connected.
        if (from && to)
            jpatcher_connectobj(state.preview, from, outlet, to, inlet, 0, 0, 0);
    };
    connect(player, 0, output, 0);
    connect(player, 1, output, 1);
    connect(player, 2, snapshot, 0);
    connect(snapshot, 0, state.position, 0);
    connect(player, 3, ending, 0);
    // Messages such as "open" go to the object within the box, not to the box.
    const auto object_in = [](_jbox* box) { return box ? (object*)jbox_get_object(box) : nullptr; };
    state.player = object_in(player);
    state.output = object_in(output);
    state.ending = object_in(ending);
    if (state.position)
        object_attach_byptr_register(x, state.position, "nobox"_sym);
    // The registry name differs from the one for the number box because the bbbang class is
    // registered under "box".
    if (state.ending)
        object_attach_byptr_register(x, state.ending, "box"_sym);
    x->current = ps_;
    x->played = 0;
}

static void audio_createpreviewcomponent(audio_categoryowner* x, object*,
                                         juce::Component** component) {
    make_preview(x);
    *component = new PlayCircleComponent(&x->base.header);
}

static void find_length(audio_categoryowner* x, const symbol* file) {
    char name[PATH_NAME_SIZE];
    t_pathid folder = 0;
    uint32_t type = 0;
    t_soundfileinfo info{};
    // Keeps strcpy within the buffer. The name is copied at all because locating a file may
    // rewrite the name it is given.
    if (strlen(file->name) >= sizeof name)
        return;
    strcpy(name, file->name);
    if (locatefile_extended(name, &folder, &type, nullptr, 0) ||
        soundfile_info(name, folder, type, &info))
        return;
    // Used when there is no DSP object to ask. The length follows from the rate at which the sound
    // is played: 88200 frames at 44100 Hz are 2000 ms.
    double rate = 44100;
    if (void* const dsp = "dsp"_sym->thing)
        object_method(dsp, "getsr"_sym, &rate);
    x->length = rate > 0 ? (double)info.frames * 1000 / rate : x->length;
}

static void audio_resume(audio_categoryowner* x, symbol* file, PlayCircleComponent* circle) {
    audio_state& state = *x->state;
    make_preview(x);
    x->switching = 0;
    // The file is already loaded: it goes on from where it was paused, or starts from its
    // beginning if it hasn't moved yet.
    if (file == x->current) {
        state.circle = circle; // a new one may stand for the same file
        if (x->played != 0)
            send(state.player, "resume");
        else
            send(state.player, "int", 1);
        return;
    }
    send(state.output, "int", 1);
    // Has to be decided before current is replaced. If another file was current, its end is still
    // to come and must not be taken for the end of this one.
    x->switching = x->current != ps_;
    x->current = file;
    atom name;
    atom_setsym(&name, file);
    if (state.player)
        object_method_typed(state.player, "open"_sym, 1, &name, nullptr);
    send(state.player, "int", 1);
    x->played = 0;
    find_length(x, file);
    // The circle of the file before goes back to its start, unless it is the same circle, which
    // now stands for the new file.
    if (state.circle && state.circle != circle)
        state.circle->reset();
    state.circle = circle;
}

static void audio_pause(audio_categoryowner* x) {
    // current and played stay as they are, which is how audio_resume knows that it can go on.
    send(x->state->player, "pause");
}

// On the main thread. The circle may show another file by now.
static void show_progress(audio_categoryowner* x) {
    PlayCircleComponent* const circle = x->state->circle;
    // The row may be gone by the time this runs; the safe pointer is null then.
    if (!circle)
        return;
    if (x->played > 0)
        x->switching = 0; // the end of the file before would have come by now
    if (x->current == ps_)
        circle->reset();
    else if (circle->getComponentID() == juce::String::fromUTF8(x->current->name))
        circle->setProgress(x->length > 0 ? x->played / x->length : 0);
}

static void position_changed(audio_categoryowner* x) {
    long count = 0;
    atom* value = nullptr;
    object_getvalueof(x->state->position, &count, &value);
    // Without a value the position counts as unchanged.
    const double played = count > 0 ? atom_getfloat(value) : x->played;
    sysmem_freeptr(value);
    // The position may be reported again without having moved, and that needs no drawing.
    if (played == x->played)
        return;
    x->played = played;
    // Leaves the drawing to the main thread. Several calls before show_progress runs lead to just
    // one run.
    qelem_set(x->progress);
}

static void audio_notify(audio_categoryowner* x, symbol*, symbol* message, void* sender, void*) {
    audio_state& state = *x->state;
    if (sender == state.slider && message == "free"_sym) {
        // Forgotten here, so that audio_close doesn't remove a box that no longer exists and the
        // next layout makes a new one.
        state.slider = nullptr;
    } else if (sender == state.slider && message == "modified"_sym) {
        slider_moved(x);
    } else if (sender == state.position && message == "modified"_sym) {
        position_changed(x);
    } else if (sender == state.ending && message == "bbbang"_sym) {
        // When B replaces A, the bang for A arrives with switching set: it only clears the flag,
        // and B stays current. A bang without the flag means that the current file has ended, and
        // show_progress then resets the circle.
        if (!x->switching)
            x->current = ps_;
        x->switching = 0;
        qelem_set(x->progress);
    } else if (state.option.hear(sender, message, x->factorycontent)) {
        s_factorycontent = x->factorycontent;
        // Stored at once; the static gives the same choice to the next owner.
        preferences_setchar("audiobrowser_factorycontent", s_factorycontent);
        object_method(state.option.getClient(), "sendquery"_sym);
    }
}

// Stops the sound and takes the panel's boxes away, but keeps the preview, so the owner can be
// shown again. audio_free calls it, too, so it must bear being called twice.
static void audio_close(audio_categoryowner* x) {
    audio_state& state = *x->state;
    send(state.player, "pause");
    send(state.output, "int", 0);
    if (_jbox* const slider = std::exchange(state.slider, nullptr)) {
        // Detached before the box is removed, so its end isn't reported to x.
        object_detach_byptr(x, slider);
        remove_panelbox(slider);
    }
    state.circle = nullptr;
    x->played = 0;
    x->current = ps_;
    state.option.remove(x);
}

static void bbbang_bang(bbbang* x) {
    // audio_notify hears this because make_preview attached the owner to the object.
    object_notify(x, "bbbang"_sym, nullptr);
}

static void* bbbang_new() {
    return object_alloc(s_bangclass);
}

// --- Life

static void audio_free(audio_categoryowner* x) {
    // First, since it still needs the state and the player.
    audio_close(x);
    // Freed before the state, which show_progress reads.
    qelem_free(x->progress);
    // Both live in the preview, so x lets go of them before the preview is freed and hears nothing
    // of their end.
    for (object* const heard : {(object*)x->state->position, x->state->ending})
        if (heard)
            object_detach_byptr(x, heard);
    if (x->state->preview)
        object_free(x->state->preview);
    for (const auto& [name, metadata] : x->state->metadata)
        object_free(metadata);
    delete std::exchange(x->state, nullptr);
}

static object* audio_new(symbol*, symbol*) {
    auto* const x = (audio_categoryowner*)owner_alloc(s_class, s_what);
    if (!x)
        return nullptr;
    // Needed before any message arrives, because nearly all methods use it without a check.
    x->state = new audio_state;
    x->current = ps_;
    x->factorycontent = s_factorycontent;
    x->low = s_low;
    x->high = s_high;
    x->progress = qelem_new(x, (method)show_progress);
    return &x->base.header;
}

void audio_categoryowner_initclass() {
    const messagerow messages[] = {
        {"createpreviewcomponent", (method)audio_createpreviewcomponent},
        {"makedetails", (method)audio_makedetails},
        {"filtertab", (method)audio_filtertab},
        {"ouc_dictionary", (method)audio_ouc_dictionary},
        {"resume", (method)audio_resume},
        {"pause", (method)audio_pause},
        {"notify", (method)audio_notify},
        {"basequery", (method)audio_basequery},
        {"baseresult", (method)audio_baseresult},
        {"finalize", (method)audio_finalize},
        {"query", (method)audio_query},
        {"filter", (method)audio_filter},
        {"close", (method)audio_close},
        {"filtertab_layout", (method)audio_filtertab_layout},
        {"option_layout", (method)audio_option_layout},
    };
    s_class = ownerclass_new(s_what, audio_new, (method)audio_free, sizeof(audio_categoryowner),
                             messages);
    // Tied to the static from which audio_new takes its first value.
    preferences_defineoption("audiobrowser_factorycontent", "Audio Browser Built-in Content",
                             "interface", &s_factorycontent, nullptr, PREFERENCE_INVISIBLE);
    // make_preview creates this object by its name in a box, so the class has to be registered
    // under "box" before the first preview is made.
    s_bangclass = class_new("bbbang", (method)bbbang_new, nullptr, sizeof(bbbang), nullptr, 0);
    class_obexoffset_set(s_bangclass, offsetof(bbbang, obex));
    class_addmethod(s_bangclass, (method)bbbang_bang, "bang", 0);
    class_register("box"_sym, s_bangclass);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

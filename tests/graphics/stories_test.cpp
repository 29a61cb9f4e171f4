// What drawing functions draw and answer, whole: see support/toldstory.h. A line calls a function
// of zub/jgraphics.h or zub/quickdraw.h, whose context goes without saying:
//
//     set_line_width 2
//     fill_extents ? ? ? ?        what it answers through pointers
//     get path copy_path          keeps the answer under a name, for others that take one
//     set_source_jrgba 1,0,0,1    the fields of a record
//
// "null" is a null pointer, and for numbers 1. A row shows how opaque each pixel is, from . by 1 to
// 7 to #. Below it stand its colours, when they aren't all black: Red, Green, Blue, Yellow, Cyan,
// Magenta, White, grey x, and other letters between them.
#include "graphics/context.h"
#include "graphics/keptshapes.h"
#include "kernel/object/symbol_literal.h"
#include "tests/support/folder.h"
#include "tests/support/stored.h"
#include "tests/support/toldstory.h"
#include "zub/quickdraw.h"
#include "zub/sysmem.h"

#include <cmath>
#include <tuple>
#include <type_traits>
#include <utility>

namespace {

// Four digits, and 0 for what is nearly 0, keep small differences in arithmetic out of the stored
// texts; this also drops the sign of a negative zero. 1234.56 becomes 1235.
std::string text_of(double value) {
    char text[40];
    snprintf(text, sizeof text, "%.4g", std::fabs(value) < 1e-3 ? 0 : value);
    return text;
}

// One digit anywhere is enough, so "1,0,0,1" and "-2.5" count, and so would a name with a digit in
// it.
bool is_number(const std::string& word) {
    return word == "nan" || word == "inf" || word.find_first_of("0123456789") != word.npos;
}

// Splits at the commas: "4,2.5" gives 4 and 2.5. A piece that isn't a number makes std::stod
// throw, and an empty word gives an empty list.
std::vector<double> numbers_in(const std::string& word) {
    std::vector<double> all;
    for (size_t at = 0; at < word.size();) {
        const size_t end = std::min(word.find(',', at), word.size());
        all.push_back(std::stod(word.substr(at, end - at)));
        at = end + 1;
    }
    return all;
}

// Records as rows of numbers.
template <class Record, class Each> void each_field(Record& r, Each each) {
    using Plain = std::remove_const_t<Record>;
    // The order of the fields here is the one in which stories write a record and get it back,
    // since record_in() and text_of_record() both go through this function.
    if constexpr (std::is_same_v<Plain, _jrgba>) {
        each(r.red), each(r.green), each(r.blue), each(r.alpha);
    } else if constexpr (std::is_same_v<Plain, _rect>) {
        each(r.x), each(r.y), each(r.width), each(r.height);
    } else if constexpr (std::is_same_v<Plain, _pt>) {
        each(r.x), each(r.y);
    } else if constexpr (std::is_same_v<Plain, jgraphics_matrix>) {
        // Row by row: the two factors for x and its shift, then those for y.
        each(r.xx), each(r.xy), each(r.x0), each(r.yx), each(r.yy), each(r.y0);
    } else if constexpr (std::is_same_v<Plain, jfont_extents_data>) {
        each(r.ascent), each(r.descent), each(r.height);
    } else if constexpr (std::is_same_v<Plain, qd_point>) {
        each(r.h), each(r.v);
    } else if constexpr (std::is_same_v<Plain, qd_color>) {
        each(r.red), each(r.green), each(r.blue);
    } else if constexpr (std::is_same_v<Plain, qd_rect> || std::is_same_v<Plain, qd_trect>) {
        // Stories give left and top first, though qd_rect itself begins with top and left.
        each(r.left), each(r.top), each(r.right), each(r.bottom);
    } else {
        // A plain number counts as a record with one field, so numbers need no path of their own.
        each(r);
    }
}

template <class Record> std::string text_of_record(const Record& r) {
    std::string all;
    each_field(r, [&](double value) { all += (all.empty() ? "" : ",") + text_of(value); });
    return all;
}

// Fields without a number become 0 and numbers left over are ignored: "1,0,0" read as a _jrgba has
// an alpha of 0. A number is cut to the field's type, so 2.7 becomes 2 in a long.
template <class Record> Record record_in(const std::string& word) {
    const std::vector<double> numbers = numbers_in(word);
    Record r{};
    size_t next = 0;
    each_field(r, [&](auto& field) {
        field =
            (std::remove_reference_t<decltype(field)>)(next < numbers.size() ? numbers[next] : 0);
        ++next;
    });
    return r;
}

// A letter for the type and then its points: a move to 1, 2 and a line to 5, 5 read "M1,2L5,5".
// The type serves as an index in both tables and has to lie between 0 and 3; a curve has three
// points and a closing none.
std::string text_of_elements(const jgraphics_pathelem* all, long count) {
    std::string text;
    for (long i = 0; i < count; ++i) {
        text += "MLCZ"[all[i].type];
        const long points[] = {1, 1, 3, 0};
        for (long p = 0; p < points[all[i].type]; ++p)
            text += (p ? " " : "") + text_of_record(all[i].points[p]);
    }
    return text;
}

// What a function may take that needs something, without being told what.
const char* usual(t_jsurface*) {
    return "canvas";
}
// The overload is picked by the type of the pointer alone, and the pointer itself isn't used. A
// type with a destroyer below needs one here too, or Argument doesn't compile for it.
const char* usual(t_jpattern*) {
    return "pattern";
}
const char* usual(jgraphics_path*) {
    return "path";
}
const char* usual(t_jfont*) {
    return "font";
}
const char* usual(t_jtextlayout*) {
    return "layout";
}
const char* usual(qd_poly*) {
    return "poly";
}
const char* usual(qd_region*) {
    return "region";
}

constexpr char s_answers[] = "?"; // pointers for answers, but nothing else
constexpr char s_handles[] = "+"; // the other way round

// What frees the things that functions make for their caller.
template <class T> constexpr auto destroyer = nullptr;
// Giving a type its destroyer also makes it opaque for Argument: its pointers are then looked up
// by name and not read as numbers.
template <> constexpr auto destroyer<t_jsurface> = jgraphics_surface_destroy;
template <> constexpr auto destroyer<t_jpattern> = jgraphics_pattern_destroy;
template <> constexpr auto destroyer<jgraphics_path> = jgraphics_path_destroy;
template <> constexpr auto destroyer<t_jfont> = jfont_destroy;
template <> constexpr auto destroyer<t_jtextlayout> = jtextlayout_destroy;
template <> constexpr auto destroyer<qd_poly> = qd_KillPoly;
template <> constexpr auto destroyer<qd_region> = qd_DisposeRgn;
// Tells the types with a destroyer from the rest, for which the template above holds a plain
// nullptr.
template <class T>
constexpr bool is_made = !std::is_null_pointer_v<std::remove_const_t<decltype(destroyer<T>)>>;

// What the calls of a story share. An Argument takes its word from next and its object from kept,
// the wrapper in Call adds to answer, and made remembers what has to be freed at the end.
struct Calls {
    t_jgraphics* g = nullptr;
    // Holds addresses only: the entry doesn't own the object, and its type is lost, so the
    // parameter that takes the name has to be of the right type.
    std::map<std::string, void*> kept;          // by name
    std::function<std::string()> next;          // word
    std::string answer;                         // of the last call
    // A multimap, because a function may hand out the same address twice; it then has two entries
    // and is destroyed twice.
    std::multimap<void*, void (*)(void*)> made; // and not freed yet, with what frees it

    // The lambda captures nothing, so it turns into a plain function pointer that still knows T.
    // Null is passed through and not recorded.
    template <class T> T* own(T* x) {
        if (x)
            made.emplace(x, [](void* each) { destroyer<T>((T*)each); });
        return x;
    }
    // Removes one entry, as one call of a destroyer gives back one of them.
    void disown(void* x) {
        if (const auto found = made.find(x); found != made.end())
            made.erase(found);
    }
    void free_made() {
        // The map is emptied before the first thing is destroyed, so a second call finds nothing
        // to free again.
        for (const auto& [x, destroy] : std::exchange(made, {}))
            destroy(x);
    }

    void tell(const std::string& more) { answer += (answer.empty() ? "" : " ") + more; }
};

// What a function takes, read from one word, and what it left there.
template <class T> struct Argument { // a number or a record
    using Plain = std::remove_const_t<T>;
    Plain value;
    explicit Argument(Calls& calls) {
        const std::string word = calls.next();
        // A name, "null", "?" or "+" gives ones here: the number 1, or a record whose first four
        // fields are 1.
        value = record_in<Plain>(is_number(word) ? word : "1,1,1,1");
    }
    T get() { return value; }
    void tell(Calls&) {}
};

template <class T> struct Argument<T*> { // a record that may be null, or something kept
    // Opaque things are found by name and kept as they are, the others are built in values from
    // numbers. Plain is int for the opaque ones only to give the unused vector an element type.
    static constexpr bool opaque = is_made<T>;
    using Plain = std::conditional_t<opaque, int, std::remove_const_t<T>>;
    const std::string word;
    std::vector<Plain> values; // with room behind them
    T* kept = nullptr;

    explicit Argument(Calls& calls) : word(calls.next()) {
        if constexpr (opaque) {
            // "null" and "?" leave the pointer null, and "+" takes the thing kept under its usual
            // name. For a name that nobody kept, at() throws.
            if (word != "null" && word != s_answers)
                kept = (T*)calls.kept.at(word == s_handles ? usual((T*)nullptr) : word);
        } else if constexpr (std::is_same_v<T, const double>) {
            // The whole list, as a pointer to const doubles stands for an array: "4,2" gives two
            // dashes. Other pointers get a single record.
            if (is_number(word))
                values = numbers_in(word);
        } else if (is_number(word)) {
            values = {record_in<Plain>(word)};
        } else if (word == s_answers && !std::is_const_v<T>) {
            // The nines show up in the answer if a function leaves the place untouched. Six of
            // them fill the largest record, the matrix. A pointer to const can't take an answer
            // and stays null.
            values = {record_in<Plain>("9,9,9,9,9,9")};
        }
    }
    T* get() {
        if constexpr (opaque)
            return kept;
        else
            return values.empty() ? nullptr : values.data();
    }
    void tell(Calls& calls) {
        // Only what the function could write to is told, and only if it had a place to write.
        if constexpr (!opaque && !std::is_const_v<T>)
            if (!values.empty())
                calls.tell(text_of_record(values[0]));
    }
};

// Takes no word, so the words of a line stay in step with the parameters that follow the context.
template <> struct Argument<t_jgraphics*> {
    Calls& calls;
    explicit Argument(Calls& of) : calls(of) {}
    t_jgraphics* get() { return calls.g; }
    void tell(Calls&) {}
};

template <> struct Argument<const char*> {
    // Keeps the characters for as long as the call runs, since get() hands out a pointer into
    // them.
    const std::string word;
    explicit Argument(Calls& calls) : word(calls.next()) {}
    const char* get() { return word == "null" || word == s_answers ? nullptr : word.c_str(); }
    void tell(Calls&) {}
};

template <> struct Argument<symbol*> {
    symbol* value;
    explicit Argument(Calls& calls) {
        const std::string word = calls.next();
        value = word == "null" || word == s_answers ? nullptr : gensym(word.c_str());
    }
    symbol* get() { return value; }
    void tell(Calls&) {}
};

// Texts, names and elements that come through a pointer.
template <class T> struct Given {
    const bool wanted;
    // Starts as null, so a function that sets nothing is told as "nothing" and freeing does no
    // harm.
    T value{};
    explicit Given(Calls& calls) : wanted(calls.next() == s_answers) {}
    T* get() { return wanted ? &value : nullptr; }
};
template <> struct Argument<char**> : Given<char*> {
    using Given::Given;
    void tell(Calls& calls) {
        if (wanted)
            calls.tell(value ? "\"" + std::string(value) + "\"" : "nothing");
        // The text is the caller's to free, once it has been copied into the answer.
        sysmem_freeptr(value);
    }
};
template <> struct Argument<symbol**> : Given<symbol*> {
    using Given::Given;
    // Unlike the text above, the name belongs to the symbol, so nothing is freed.
    void tell(Calls& calls) {
        if (wanted)
            calls.tell(value ? "\"" + std::string(value->name) + "\"" : "nothing");
    }
};
template <> struct Argument<jgraphics_pathelem**> : Given<jgraphics_pathelem*> {
    using Given::Given;
    // The number of elements is what the function returned. run_with() tells that before the
    // arguments, so the answer begins with it and std::stol reads just this first number.
    void tell(Calls& calls) {
        if (value)
            calls.tell(text_of_elements(value, std::stol(calls.answer)));
        sysmem_freeptr(value);
    }
};

// Wraps a library function, given as template argument, so that functions with different
// parameters share the one signature that the table below needs. The specialisation takes the
// parameter types apart and reads an Argument for each of them.
template <auto function> struct Call;
template <class Result, class... Arguments, Result (*function)(Arguments...)>
struct Call<function> {
    static void* run(Calls& calls) {
        // The braces matter: they make the arguments be built from left to right, so the words are
        // taken in the order of the parameters. The pointers are asked for later, with get(), when
        // the arguments have reached their place in the tuple.
        std::tuple<Argument<Arguments>...> all{Argument<Arguments>(calls)...};
        return std::apply([&](auto&... each) { return run_with(calls, each...); }, all);
    }

private:
    // Compares with the destroyer of the type of the argument. The signatures are compared first,
    // because pointers to functions of different types can't be compared at all.
    template <class T> static void disown(Calls& calls, T x) { // if this frees it
        if constexpr (is_made<std::remove_pointer_t<T>>)
            if constexpr (std::is_same_v<decltype(function), void (*)(T)>)
                if (function == destroyer<std::remove_pointer_t<T>>)
                    calls.disown(x);
    }

    template <class... Each> static void* run_with(Calls& calls, Each&... each) {
        void* made = nullptr;
        // An object that this call destroys is struck from made first, or free_made() would
        // destroy it a second time.
        if constexpr (std::is_void_v<Result>) {
            (disown<Arguments>(calls, each.get()), ...);
            function(each.get()...);
        } else if constexpr (std::is_same_v<Result, symbol*>) {
            calls.tell(function(each.get()...)->name);
        } else if constexpr (std::is_pointer_v<Result>) {
            // A pointer is handed back for "get" and not told, since its address would differ from
            // run to run; only null is told. What has a destroyer is owned from here on, even if
            // no name keeps it.
            const Result result = function(each.get()...);
            if constexpr (is_made<std::remove_pointer_t<Result>>)
                calls.own(result);
            made = (void*)result;
            if (!made)
                calls.tell("nothing");
        } else {
            // Numbers and enumerations alike go through double.
            calls.tell(text_of((double)function(each.get()...)));
        }
        (each.tell(calls), ...);
        return made;
    }
};

using Function = void* (*)(Calls&);

// Drops the prefix, so G(arc) makes the entry "arc" for jgraphics_arc, while F below keeps the
// full name.
#define G(name)                                                                                    \
    { #name, Call < jgraphics_##name> ::run }
#define F(name)                                                                                    \
    { #name, Call < name> ::run }
// An entry here becomes a verb of the stories and, unless it is skipped there, lines in the stored
// text of the last test. The map sorts by name, so moving an entry doesn't change that text.
const std::map<std::string, Function> s_functions{
    // what is made
    G(image_surface_create), G(surface_destroy), G(copy_path), G(path_createstroked),
    G(path_destroy), G(pattern_create_rgba), G(pattern_create_for_surface),
    G(pattern_create_linear), G(pattern_create_radial), G(pattern_destroy), G(pop_group),
    G(pop_group_surface), F(jfont_create), F(jfont_create_from_zubfont), F(jfont_destroy),
    F(jtextlayout_create), F(jtextlayout_destroy), F(qd_OpenPoly), F(qd_KillPoly), F(qd_OpenRgn),
    F(qd_DisposeRgn),
    // contexts
    G(save), G(restore), G(clip), G(push_group), G(pop_group_to_source), G(scale), G(translate),
    G(rotate), G(transform), G(set_matrix), G(get_matrix), G(identity_matrix), G(user_to_device),
    G(device_to_user), G(matrix_init), G(matrix_init_identity), G(matrix_init_translate),
    G(matrix_init_scale), G(matrix_init_rotate), G(matrix_translate), G(matrix_scale),
    G(matrix_rotate), G(matrix_invert), G(matrix_multiply), G(matrix_transform_point),
    G(set_source_rgba), G(set_source_rgb), G(set_source_jrgba), G(set_source),
    G(set_source_surface), G(scale_source_rgba), G(translate_source_rgba),
    G(pattern_add_color_stop_rgba), G(pattern_get_type), G(pattern_set_extend),
    G(pattern_get_extend), G(pattern_set_matrix), G(pattern_get_matrix), G(pattern_translate),
    G(pattern_scale), G(pattern_rotate), G(get_line_width), G(get_line_cap), G(set_line_join),
    G(get_line_join), G(set_fill_rule), G(get_fill_rule), G(set_line_width), G(set_line_cap),
    G(set_dash),
    // paths
    G(new_path), G(move_to), G(line_to), G(curve_to), G(rel_move_to), G(rel_line_to),
    G(rel_curve_to), G(close_path), G(get_current_point), G(arc), G(ovalarc), G(arc_negative),
    G(piesegment), G(rectangle), G(rectangle_rounded), G(ellipse), G(oval), G(bubble), G(triangle),
    G(path_roundcorners), G(fill_extents), G(in_fill), G(text_path), G(append_path),
    G(path_getnearestpoint), G(path_intersectsline), G(path_getpointalongpath),
    G(path_getpathelems),
    // geometry
    G(ptinrect), G(ptinroundedrect), G(rectintersectsrect), G(rectcontainsrect),
    G(points_on_same_side_of_line), G(round),
    // drawing
    G(stroke), G(stroke_preserve), G(fill), G(fill_preserve), G(fill_with_alpha),
    G(fill_preserve_with_alpha), G(stroke_with_alpha), G(stroke_preserve_with_alpha), G(paint),
    G(paint_with_alpha), G(image_surface_draw), G(image_surface_draw_fast), G(rectangle_draw_fast),
    G(line_draw_fast), G(rectangle_fill_fast), G(diagonal_line_fill), G(fill_kept), G(stroke_kept),
    // surfaces
    G(image_surface_get_width), G(image_surface_get_height), G(image_surface_get_pixel),
    G(image_surface_set_pixel), G(image_surface_scroll), G(image_surface_clear),
    G(surface_set_device_offset), G(surface_get_device_offset), G(image_file_supported),
    G(image_surface_writepng), G(image_surface_writejpeg), G(image_surface_create_from_file),
    // text
    F(jfont_text_measure), F(jfont_text_measuretext_wrapped), F(jfont_extents),
    F(jfont_get_em_dimensions), F(jfont_get_heighttocharheightratio), F(jfont_isequalto),
    F(jfont_set_underline), F(jfont_get_underline), F(jfont_get_family), F(jfont_set_family),
    F(jfont_get_font_size), F(jfont_set_font_size), F(jfont_get_slant), F(jfont_set_slant),
    F(jfont_get_weight), F(jfont_set_weight), F(jfont_ellipsifytext), F(jfont_isfixedwidth),
    F(jfont_normalizefontname), F(jfont_get_default_fixedwidth_name),
    F(jbox_fontface_to_weight_slant), G(select_font_face), G(set_font_size), G(select_jfont),
    G(set_underline), G(font_extents), G(text_measure), G(text_measuretext_wrapped), G(show_text),
    F(jtextlayout_set), F(jtextlayout_settext), F(jtextlayout_settextcolor), F(jtextlayout_draw),
    F(jtextlayout_measuretext), F(jtextlayout_getnumchars), F(jtextlayout_getchar),
    F(jtextlayout_getcharbox), F(jtextlayout_createpath), G(textbox),
    // pens
    F(qd_initialize), F(qd_PenNormal), F(qd_PenSize), F(qd_MoveTo), F(qd_Move), F(qd_GetPenLoc),
    F(qd_Black), F(qd_White), F(qd_RGBForeColor), F(qd_RGBBackColor), F(qd_GetForeColor),
    F(qd_GetBackColor), F(qd_OpColor), F(qd_GetPortOpColor), F(qd_SetForeJColor),
    F(qd_GetForeJColor), F(qd_SetBackJColor), F(qd_GetBackJColor), F(qd_SetOpJColor),
    F(qd_GetOpJColor), F(qd_BoxcolorIndexForeColor), F(qd_JRGBAToRGBColor), F(qd_RGBColorToJRGBA),
    F(qd_LineTo), F(qd_Line), F(qd_LineSegment), F(qd_EraseRect), F(qd_PaintRect), F(qd_FrameRect),
    F(qd_PaintTRect), F(qd_PaintOval), F(qd_FrameOval), F(qd_PaintRoundRect), F(qd_FrameRoundRect),
    F(qd_PaintArc), F(qd_FrameArc), F(qd_GetCPixel), F(qd_SetCPixel), F(qd_ClosePoly),
    F(qd_PaintPoly), F(qd_FramePoly), F(qd_CloseRgn), F(qd_PaintRgn), F(qd_FrameRgn), F(qd_SetRect),
    F(qd_InsetRect), F(qd_OffsetRect), F(qd_InsetTRect), F(qd_OffsetTRect), F(qd_EqualTRect),
    F(qd_TPtInTRect), F(qd_TRectToRect), F(qd_TRectToRectZero), F(qd_RectToTRect)};
#undef F
#undef G

// Turns the table into verbs of a story and gives the calls a canvas to draw on. A line of a story
// goes through call(), which says the answer, and state() then describes the pixels and the path
// for comparison.
class Drawn : public KernelTest, public TestFolder {
protected:
    void SetUp() override {
        KernelTest::SetUp();
        // The function is copied under a name of its own, as the lambda outlives the loop.
        for (const auto& [name, function] : s_functions)
            story.verbs[name] = [this, f = function](const ToldStory::Words& w) { call(f, w, 0); };
        // The first word is the name to keep, the second the function, so the arguments start at
        // 2. A null result is kept too, and the name then stands for a null pointer.
        story.verbs["get"] = [this](const ToldStory::Words& w) {
            calls.kept[w[0]] = call(s_functions.at(w[1]), w, 2);
        };
        story.verbs["canvas"] =
            [this](const ToldStory::Words& w) { // width, height, zoom; or "none"
                // A context without a surface. The name "canvas" stays known but null, so looking
                // it up doesn't throw.
                if (w[0] == "none") {
                    close();
                    qd_new(calls.g = jgraphics_create(nullptr));
                    calls.kept["canvas"] = nullptr;
                    return;
                }
                open(std::stol(w[0]), std::stol(w[1]), w[2].empty() ? 1 : std::stod(w[2]));
            };
        // Names are cleared before open(), which adds the canvas. What the last story made is
        // freed after it, when the old context and surface are gone.
        story.begin = [this] {
            calls.kept.clear();
            open(24, 10, 1);
            calls.free_made();
        };
        // Nothing on disk takes part in the comparison.
        story.files = [] { return ToldStory::State(); };
        // Messages posted meanwhile become part of the story, and silence adds nothing.
        story.told = [this] {
            const std::string lines = posted();
            return lines.empty() ? lines : "posted " + lines + "\n";
        };
        story.state = [this] { return state(); };
    }
    void TearDown() override {
        close();
        calls.free_made();
        KernelTest::TearDown();
    }

    void open(long width, long height, double zoom) {
        // The old canvas goes first, and the new context needs a pen of its own, as qd_ calls
        // would otherwise have none to draw with.
        close();
        surface = jgraphics_image_surface_create(SURFACE_ARGB, width, height);
        calls.g = zoom == 1 ? jgraphics_create(surface) : jgraphics_create_zoomed(surface, zoom);
        qd_new(calls.g);
        calls.kept["canvas"] = surface;
    }
    void close() {
        qd_ClosePoly(); // else no line is seen from then on
        // The same for a region that a story left open. Its pointer isn't known here, so a fresh
        // one is opened and given up at once.
        qd_DisposeRgn(qd_OpenRgn());
        // The context goes before its surface. Both members become null, so closing twice, as
        // open() and TearDown() do, destroys nothing twice.
        jgraphics_destroy(std::exchange(calls.g, nullptr));
        jgraphics_surface_destroy(std::exchange(surface, nullptr));
    }

    void* call(Function f, const ToldStory::Words& w, size_t first) {
        calls.answer.clear();
        // Counts on from first, one word with each call. The words are held by reference, so next
        // must not be used after this call has ended.
        calls.next = [&w, first]() mutable { return w.at(first++); };
        void* const made = f(calls);
        if (!calls.answer.empty())
            story.say("answers " + calls.answer);
        return made;
    }

    ToldStory::State state() const {
        ToldStory::State all;
        // Nine steps for an opacity in eighths: 0.5 * 8 = 4 gives '4', and 8 gives #.
        constexpr char levels[] = ".1234567#";
        // Three levels of three channels make 27 letters. Red counts 9, green 3 and blue 1: full
        // red is 2 * 9 = 18, the r, and middle grey is 9 + 3 + 1 = 13, the x.
        constexpr char letters[] = "knbhtagscdpvoxleijrumfqzyYw"; // red, green, blue in thirds
        const long width = jgraphics_image_surface_get_width(surface);
        const long height = jgraphics_image_surface_get_height(surface);
        for (long y = 0; y < height; ++y) {
            std::string opaque, colors;
            for (long x = 0; x < width; ++x) {
                _jrgba c;
                jgraphics_image_surface_get_pixel(surface, x, y, &c);
                const long level = std::lround(c.alpha * 8);
                opaque += levels[level];
                colors += level == 0
                              ? '.'
                              : letters[std::lround(c.red * 2) * 9 + std::lround(c.green * 2) * 3 +
                                        std::lround(c.blue * 2)];
            }
            char name[30];
            // Two digits make row 02 sort before row 10.
            snprintf(name, sizeof name, "row %02ld", y);
            all[name] = opaque;
            // The colours are left out when the visible pixels are all black, which keeps plain
            // drawings to one block.
            if (colors.find_first_not_of(".k") != colors.npos)
                all[name] += " " + colors;
        }
        // A copy, so that looking at the path leaves the context's own as it is.
        jgraphics_path whole(juce::Path(calls.g->path)); // in pixels
        jgraphics_pathelem* elements = nullptr;
        const long count = jgraphics_path_getpathelems(&whole, &elements);
        all["path"] = text_of_elements(elements, count);
        // Up to 24 elements are written out. Longer paths are told by their count, their bounds
        // and one sum.
        if (constexpr long most = 24; count > most) { // arcs are made of many lines
            // The y values are weighted by the element's place modulo 7, so the sum also notices
            // most changes of order: y values 1 and 2 in the first two elements give 2, but
            // swapped they give 1.
            double sum = 0;
            for (long i = 0; i < count; ++i)
                for (const _pt& each : elements[i].points)
                    sum += each.x + (double)(i % 7) * each.y;
            const juce::Rectangle<float> area = whole.path.getBounds();
            all["path"] =
                std::to_string(count) + " elements in " +
                text_of_record(_rect{area.getX(), area.getY(), area.getWidth(), area.getHeight()}) +
                ", sum " + text_of(sum);
        }
        // The list was allocated for the caller, and its text has been taken by now.
        sysmem_freeptr(elements);
        return all;
    }

    Calls calls;
    ToldStory story;
    t_jsurface* surface = nullptr;
};

// The parameter is the name of a story without its folder and ending.
class DrawnStories : public Drawn, public testing::WithParamInterface<const char*> {};

} // namespace

TEST_P(DrawnStories, EndAsTheyDid) {
    story.tell("tests/graphics/stories/" + std::string(GetParam()) + ".txt");
}

// The last argument names the tests after their stories, so that one can be picked by its name.
INSTANTIATE_TEST_SUITE_P(, DrawnStories,
                         testing::Values("contexts", "paths", "patterns", "pens", "surfaces",
                                         "text"),
                         [](const auto& each) { return std::string(each.param); });

// Without a context and the rest of what they need, then without a place for their answers.
TEST_F(Drawn, GoesOnWithoutWhatItNeeds) {
    std::string result;
    open(24, 10, 1);
    // Remembered here, because the first round takes the context out of calls.
    t_jgraphics* const g = calls.g;
    // Gives the context a path that isn't empty, which is copied below.
    jgraphics_line_to(g, 5, 5);
    // With "?" the opaque pointers are null and the answers have a place; with "+" the objects are
    // there and the places for answers are null.
    for (const char* const what : {s_answers, s_handles}) {
        // In the first round this also leaves the qd_ functions without a pen.
        qd_new(what == s_handles ? g : nullptr);
        calls.g = what == s_handles ? g : nullptr;
        // Made in both rounds, with the second set replacing the first under the same names. Both
        // are owned, so TearDown() frees them.
        calls.kept["pattern"] = calls.own(jgraphics_pattern_create_linear(0, 0, 1, 1));
        calls.kept["path"] = calls.own(jgraphics_copy_path(g));
        calls.kept["font"] = calls.own(jfont_create("Arial", 0, 0, 12));
        calls.kept["layout"] = calls.own(jtextlayout_create());
        calls.kept["poly"] = calls.own(qd_OpenPoly());
        calls.kept["region"] = calls.own(qd_OpenRgn());
        result += what == s_handles ? "\nWithout a place for answers\n" : "Without anything\n";
        for (const auto& [name, function] : s_functions) {
            // Catches the functions that free something by parts of their names; "estroy" fits a
            // small and a capital D. They run with null in the first round but are skipped in the
            // second, where the functions after them still need the kept objects.
            const bool frees = name.find("estroy") != name.npos || name.find("Kill") != name.npos ||
                               name.find("Dispose") != name.npos;
            if ((frees && what == s_handles) ||
                name == "textbox") // whose rectangle has to be there
                continue;
            calls.answer.clear();
            // The same word for all parameters, however many the function has.
            calls.next = [what] { return what; };
            function(calls);
            // A function without an answer still gets its line, so the stored text shows that it
            // was called.
            result += "  " + name + " " + calls.answer + "\n";
        }
    }
    // Put back, so that close() destroys the context.
    calls.g = g;
    expect_stored("tests/graphics/without.txt", result);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

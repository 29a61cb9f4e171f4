// What the clue window says about the thing under the mouse.
#include "graphics/readabletext.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/objectcategories.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/names/description.h"
#include "patcher/patcher.h"
#include "ui/windows/jclue.h"
#include "view/canvas/PatcherComponent.h"
#include "view/canvas/objectclue.h"
#include "view/cords/PatchlineComponent.h"
#include "view/patcherview.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/translation.h"

#include <utility>

// --- Objects

juce::String object_digest(_jbox* box) {
    // A box without an object gives an empty digest, which write_boxclue takes as nothing to say.
    void* const object = jbox_get_object(box);
    if (!object)
        return {};
    symbol* name = object_classname(object);
    if (jpatcher_is_patcher(object)) {
        const symbol* const own = ((_jpatcher*)object)->digest; // its author's
        if (own && *own->name)
            return readable_text(own->name);
        // The class of the box, not of its object, tells the two apart here. The chosen name is
        // then looked up like that of an ordinary class.
        name = object_classname(box) == "bpatcher"_sym ? "bpatcher"_sym : "patcher"_sym;
    }
    return readable_text(objdata_getdigest(name));
}

juce::String object_clue(_jbox* box) {
    juce::StringArray lines(object_digest(box));
    const auto add = [&](long kind, long count, const char* one, const char* several) {
        for (long i = 0; i < count; ++i) {
            char text[512] = "", cold = 0;
            assist_getstring(box, kind, i, text, &cold);
            // It may begin with the name.
            const juce::String told = readable_text(text).fromFirstOccurrenceOf(": ", false, false);
            // With the text "freq: in Hz" for the second of three inlets, told is "in Hz" and the
            // untranslated line reads "Inlet 2: in Hz". Without ": " told is empty and the whole
            // text is used. A port whose text is empty gets no line.
            if (told.isNotEmpty() || *text)
                lines.add(readable_text(str_tr(count > 1 ? several : one))
                              .replace("%ld", juce::String(i + 1)) +
                          ": " + (told.isEmpty() ? readable_text(text) : told));
        }
    };
    add(ASSIST_INLET, jbox_numinlets(box), "Inlet", "Inlet %ld");
    add(ASSIST_OUTLET, jbox_numoutlets(box), "Outlet", "Outlet %ld");
    // The digest is the first line and may be empty, which would leave a blank line on top.
    lines.removeEmptyStrings();
    return lines.joinIntoString("\n");
}

// --- The canvas

static void write_boxclue(_jbox* box) {
    const char* const annotation = jbox_get_annotation(box);
    const symbol* const title = object_attr_getsym(box, "annotation_name"_sym); // of parameters
    // A parameter's own title wins over the hint. Either the headline or the annotation is enough
    // to replace the digest.
    const char* const headline = title && *title->name ? title->name : jbox_get_hintstring(box);
    if (*annotation || *headline) {
        jclue_writetext(1, headline, annotation);
        return;
    }
    if (box->bogus) {
        char *title = nullptr, *text = nullptr;
        // Zero means that the message was found. Only its text is used, as the box's shown name
        // stands in for the title.
        if (!jclue_getmessage("jpatcher"_sym, "broken"_sym, &title, &text))
            jclue_writetext(0, jbox_getshownname(box), text);
        return;
    }
    const juce::String digest = object_digest(box);
    if (digest.isEmpty())
        return jclue_clear();
    const juce::String name = readable_text(jbox_getdescription(box)->name);
    // A name such as "patcher - " loses its last three characters and becomes "patcher".
    const bool nameless = name.endsWith(" - "); // a patcher
    jclue_writetext(0, (nameless ? name.dropLastCharacters(3) : name).toRawUTF8(),
                    digest.toRawUTF8());
}

namespace {
// Never used as pointers. There is one mouse.
struct Topic {
    const void *view = nullptr, *object = nullptr;
    int kind = -1;
    long index = 0;
    bool locked = false;
    bool operator==(const Topic&) const = default;
};
} // namespace

static Topic s_topic;
static bool s_isclear; // nothing is said of it

static void write_clue(_patcherview* view, int kind, _jbox* box, _jpatchline* cord) {
    // This stays the message when nothing more special was hit.
    const char* item = view->locked ? "locked" : "unlocked";
    switch (kind) {
    case HIT_INLET:
    case HIT_OUTLET:
        return;
    case HIT_SIZER:
        item = "growbox";
        break;
    case HIT_MENUBUTTON:
        item = "actionbutton";
        break;
    case HIT_SCALER:
        item = "scalebox";
        break;
    case HIT_CORDEND:
        item = "cordend";
        break;
    case HIT_CORD:
        if (cord->wiretap)
            return; // its badge has told
        item = jpatchline_issignaltype(cord) ? "cord_signal" : "cord";
        break;
    default:
        // Any other hit on a box is told by the box itself, whether the patcher is locked or not.
        if (box)
            return write_boxclue(box);
        if (view->box || view->patcher->noedit) { // no canvas on which one builds
            jclue_clear();
            return;
        }
    }
    jclue_writemessage("jpatcher", item);
}

// Ports tell by themselves (PointerHints.h), also while a cord is pulled to them.
void write_canvasclue(_patcherview* view, int kind, _jbox* box, _jpatchline* cord, long index) {
    // The lock state is part of the topic, so that locking under a still mouse counts as something
    // new.
    const Topic topic{view, cord ? (const void*)cord : box, kind, index, view->locked != 0};
    // The mouse may move many times over one thing. The clue is written again only if it had said
    // something and the window has been cleared since.
    if (topic == s_topic && (s_isclear || !jclue_isclear())) // others may have cleared it
        return;
    s_topic = topic;
    write_clue(view, kind, box, cord);
    // Read from the window, as write_clue may return without writing.
    s_isclear = jclue_isclear();
}

void clear_canvasclue() {
    // Forgetting the topic makes the next visit write again. If there was no topic, what others
    // wrote in the window stays.
    if (std::exchange(s_topic, {}) != Topic())
        jclue_clear();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

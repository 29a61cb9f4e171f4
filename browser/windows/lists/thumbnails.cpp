/*
 * Draws images at the size a tile needs, keeps the results in a map that all tiles share, and
 * reads files for them in the background. A request goes into a waiting list; a background task
 * takes the newest one, makes the picture and sends it to the main thread, where the callback of
 * Thumbnail::read stores it in the map and the tile. The map and its counters belong to the main
 * thread and have no lock, while the waiting list is shared between threads under s_lock. Requests
 * pushed out of a full list leave their tiles in s_dropped, to be repainted once the list has run
 * empty.
 */
#include "browser/windows/lists/thumbnails.h"

#include "graphics/context.h"
#include "kernel/checks.h"
#include "zub/backgroundtask.h"

#include <algorithm>
#include <functional>
#include <map>
#include <mutex>
#include <utility>
#include <vector>

// --- Making them

juce::Image make_thumbnail(const juce::Image& source, const ThumbnailLook& look) {
    // At least one pixel each way, as the ratios below divide by both.
    const int width = std::max(1, look.width), height = std::max(1, look.height);
    if (!source.isValid())
        return {};
    juce::Image picture(source.getFormat(), width, height, true);
    juce::Graphics g(picture);
    g.setImageResamplingQuality(juce::Graphics::mediumResamplingQuality);
    if (!look.background.isTransparent())
        g.fillAll(look.background);

    const juce::Rectangle<int> all = source.getBounds();
    juce::Rectangle<int> from = all, to = picture.getBounds();
    if (look.fitting == ThumbnailLook::FITTED) {
        // The smallest limit wins, and the 1 keeps small pictures from being enlarged. 400 x 300
        // in 100 x 100 gives 0.25, so it is drawn 100 x 75.
        const double scale =
            std::min({1., (double)width / all.getWidth(), (double)height / all.getHeight()});
        to.setSize((int)(all.getWidth() * scale), (int)(all.getHeight() * scale));
    } else if (look.fitting != ThumbnailLook::STRETCHED) {
        const bool centred = look.fitting == ThumbnailLook::CROPPED;
        // An area wider in proportion than the source takes its full width and cuts the height,
        // otherwise the reverse. 400 x 300 for 100 x 100 keeps 300 of the width, from 200 - 150 =
        // 50 on when centred.
        if ((double)width / height > (double)all.getWidth() / all.getHeight()) {
            const int high = all.getWidth() * height / width;
            from = {0, centred ? all.getHeight() / 2 - high / 2 : 0, all.getWidth(), high};
        } else {
            const int wide = all.getHeight() * width / height;
            from = {centred ? all.getWidth() / 2 - wide / 2 : 0, 0, wide, all.getHeight()};
        }
    }
    // What is thinner than a pixel still shows.
    from.setSize(std::max(1, from.getWidth()), std::max(1, from.getHeight()));
    to.setSize(std::max(1, to.getWidth()), std::max(1, to.getHeight()));
    g.drawImage(source, to.getX(), to.getY(), to.getWidth(), to.getHeight(), from.getX(),
                from.getY(), from.getWidth(), from.getHeight());
    return picture;
}

// --- Keeping them

ThumbnailKey::ThumbnailKey(const std::string& name, t_pathid folder, const ThumbnailLook& look)
    : width(look.width), height(look.height), fitting(look.fitting),
      background(look.background.getARGB()) {
    char full[PATH_NAME_SIZE] = "";
    if (path_topathname(folder, name.c_str(), full))
        full[0] = 0;
    pathname = *full ? full : name;
    path_getfiledatesandsize(name.c_str(), folder, nullptr, &modified, nullptr, nullptr);
}

namespace {

struct kept {
    juce::Image picture;
    uint64_t used;
};

constexpr size_t most_kept = 128 << 20; // bytes
size_t s_kept;
std::map<ThumbnailKey, kept>& all_kept() {
    static auto& pictures = *new std::map<ThumbnailKey, kept>; // some are shown to the end
    return pictures;
}
uint64_t s_uses;

// Reckons four bytes a pixel whatever the format: 128 x 128 counts as 65536, and 2048 of those
// fill most_kept. An empty image counts as 0, as keep_thumbnail needs for a new key.
size_t size_of(const juce::Image& picture) {
    return (size_t)picture.getWidth() * (size_t)picture.getHeight() * 4;
}

} // namespace

bool Thumbnail::find(const ThumbnailKey& key) {
    main_thread_only();
    const auto found = all_kept().find(key);
    if (found == all_kept().end())
        return false;
    // A growing count instead of a time, so that no two entries have the same stamp.
    found->second.used = ++s_uses;
    picture = found->second.picture;
    askedWidth = key.getWidth();
    return true;
}

void keep_thumbnail(const ThumbnailKey& key, const juce::Image& picture) {
    main_thread_only();
    auto& pictures = all_kept();
    kept& place = pictures[key];
    // Has to come before the old picture is overwritten. For a smaller picture the unsigned
    // difference wraps, but the sum still comes out right.
    s_kept += size_of(picture) - size_of(place.picture);
    place = {picture, ++s_uses};
    if (s_kept <= most_kept)
        return;
    // The half that was used longest ago goes at once, so that this is rare.
    std::vector<uint64_t> uses;
    for (const auto& each : pictures)
        uses.push_back(each.second.used);
    const auto middle = uses.begin() + (ptrdiff_t)uses.size() / 2;
    // Stamps 3, 8, 5, 9 have 8 in the middle, so 3 and 5 go. The entry just added has the highest
    // stamp and stays, even if it alone exceeds the limit.
    std::nth_element(uses.begin(), middle, uses.end());
    std::erase_if(pictures, [&](const auto& each) {
        const bool goes = each.second.used < *middle;
        s_kept -= goes ? size_of(each.second.picture) : 0;
        return goes;
    });
}

// --- Reading them

namespace {

struct wanted {
    std::string name;
    t_pathid folder;
    ThumbnailLook look;
    std::function<void(bool, const juce::Image&)> done;
};

constexpr size_t most_wanted = 200;
std::mutex s_lock; // guards the next one
std::vector<wanted>& all_wanted() {
    static auto& waiting = *new std::vector<wanted>;
    return waiting;
}

// On a background thread.
void read_next(void*, void*, void*) {
    wanted next;
    {
        const std::lock_guard hold(s_lock);
        // A dropped request leaves its task behind, which then may find nothing to do.
        if (all_wanted().empty())
            return;
        next = std::move(all_wanted().back());
        all_wanted().pop_back();
    }
    juce::Image picture;
    if (t_jsurface* const file =
            jgraphics_image_surface_create_from_file(next.name.c_str(), next.folder)) {
        picture = make_thumbnail(jgraphics_image_from_surface(file), next.look);
        jgraphics_surface_destroy(file);
    }
    // A file that could not be read also reports true, but with an invalid picture.
    juce::MessageManager::callAsync(
        [done = std::move(next.done), picture] { done(true, picture); });
}

// Unless so many are asked for meanwhile that nobody waits for this one any more: then `done` gets
// false.
void read_later(wanted next) {
    std::function<void(bool, const juce::Image&)> dropped;
    {
        const std::lock_guard hold(s_lock);
        auto& waiting = all_wanted();
        waiting.push_back(std::move(next));
        if (waiting.size() > most_wanted) {
            // Moved out under the lock and called after it, so that the callback does not run
            // while s_lock is held.
            dropped = std::move(waiting.front().done);
            waiting.erase(waiting.begin());
        }
    }
    if (dropped)
        dropped(false, {});
    backgroundtask_execute(nullptr, nullptr, (method)read_next, nullptr, nullptr, nullptr);
}

// Tiles whose pictures nobody reads any more. Those that are still seen ask again, once all others
// are there.
std::vector<juce::Component::SafePointer<juce::Component>> s_dropped;

void ask_again() {
    {
        const std::lock_guard hold(s_lock);
        if (!all_wanted().empty())
            return;
    }
    for (const auto& each : std::exchange(s_dropped, {}))
        if (each)
            each->repaint();
}

} // namespace

void Thumbnail::set(const ThumbnailKey& key, const juce::Image& made) {
    // Noted without a picture too, so that a tile does not ask again at every paint. After 100, a
    // width of 125 is still good enough and 126 is not.
    askedWidth = key.getWidth();
    if (made.isValid()) {
        picture = made;
        keep_thumbnail(key, made);
    }
    failed = !picture.isValid();
}

void Thumbnail::read(const std::string& name, t_pathid folder, const ThumbnailLook& look) {
    main_thread_only();
    reading = true;
    const ThumbnailKey key(name, folder, look);
    const juce::Component::SafePointer<juce::Component> there(&tile);
    // The thumbnail is part of its tile, so `there` also tells whether `this` still exists. A
    // picture that comes too late for its tile is kept for others.
    read_later({name, folder, look, [this, key, there](bool wasRead, const juce::Image& made) {
                    if (wasRead)
                        ask_again();
                    if (!there) {
                        if (made.isValid())
                            keep_thumbnail(key, made);
                        return;
                    }
                    reading = false;
                    if (!wasRead)
                        return s_dropped.push_back(there);
                    set(key, made);
                    tile.repaint();
                }});
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

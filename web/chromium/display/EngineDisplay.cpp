/*
 * Runs a small Wayland server on a thread of its own and hands the pictures its clients draw in
 * shared memory to whoever watches a window. Calls from outside become tasks in a locked list; an
 * eventfd wakes the server's loop, which runs them between the clients' requests, so the surfaces
 * need no lock. A commit passes its picture to the watcher, or keeps it until there is one.
 * Clients wait for frame callbacks before they draw again, and these are answered when a frame was
 * shown, or at once when nobody saw one, with a pause between them. Opening must find a usable
 * socket first; closing stops the thread before anything is taken down.
 */
#include "web/chromium/display/EngineDisplay.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <ctime>
#include <fractional-scale-v1.h>
#include <mutex>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <thread>
#include <unistd.h>
#include <utility>
#include <viewporter.h>
#include <wayland-server.h>
#include <xdg-shell.h>

namespace {

class Display;

// Counts on a clock that setting the time does not move. The result wraps after about 49 days,
// which does no harm as long as it is used in unsigned differences: 5 - 4294967290 gives 11.
uint32_t milliseconds() {
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return uint32_t(now.tv_sec * 1000 + now.tv_nsec / 1000000);
}

// What a client draws into. Its resources may go in any order, so they forget it when it goes.
struct Surface {
    wl_listener heldgone = {}; // first: its address is the surface's
    // The C handlers get nothing but a resource, and find their way back to the display through
    // this.
    Display* display = nullptr;
    wl_resource* resource = nullptr;
    // These belong to the client. Each is set to null by its own destroy function, so a value
    // other than null can be sent to.
    wl_resource* xdg = nullptr;
    wl_resource* toplevel = nullptr;
    wl_resource* popup = nullptr;
    wl_resource* fractionalscale = nullptr;
    int window = 0; // the number of a toplevel; 0: none

    // Since the last commit.
    wl_resource* buffer = nullptr;
    // Tells a commit after an attach from one without. It is set for an attach of null as well;
    // such a commit clears it and leaves the held picture alone.
    bool attached = false;
    std::vector<EngineDisplay::Rect> damage;      // in units of the surface
    std::vector<EngineDisplay::Rect> pixeldamage; // in pixels
    std::vector<wl_resource*> newcallbacks;

    // The client gets no release for it while it is here. The listener above is linked exactly
    // while this is set, which letGo relies on.
    wl_resource* held = nullptr;         // the last picture, while nobody has seen it
    std::vector<wl_resource*> callbacks; // to be called when the client may draw again
    // Becomes true with the first commit that finds a toplevel or popup, so that this first
    // configure goes out once.
    bool configured = false;
    bool active = false;
    EngineDisplay::Drawn drawn; // empty while nobody looks
    bool whole = true;          // the next frame counts as changed all over
    // In units of the surface, not in pixels. This size is what configure asks the client for,
    // until resize gives another.
    int width = 320, height = 240;
    double scale = 1;
    // The size of the last picture read. Starting at zero makes the first picture count as changed
    // all over.
    int pixelwidth = 0, pixelheight = 0;
    uint32_t lastframe = 0;           // when the client was last told to draw
    wl_event_source* timer = nullptr; // until it may be told so again
};

// Null for a callback, a role or a scale object that has outlived its surface, so their handlers
// must check. The resource of the surface itself keeps its pointer until it is destroyed, and its
// handlers need no check.
Surface* surface_of(wl_resource* resource) {
    return (Surface*)wl_resource_get_user_data(resource);
}

// Runs the resource's destroy function, just as a client's disconnect does, so the cleaning up is
// written in one place.
void destroy_resource(wl_client*, wl_resource* resource) {
    wl_resource_destroy(resource);
}

// Without captures it turns into a function pointer of any signature, and so fits every request.
// An entry left null would bring the process down at the first such request.
constexpr auto ignore = [](auto...) {};

// A resource that has nothing to say.
template <class Implementation>
wl_resource* make_resource(wl_client* client, const wl_interface* interface, uint32_t version,
                           uint32_t id, const Implementation* implementation, void* data = nullptr,
                           wl_resource_destroy_func_t destroyed = nullptr) {
    // The table is kept by address, not copied, so it must outlive the resource: the callers pass
    // static ones, or null with void for an interface without requests. On failure the client is
    // told, null comes back and the destroy function does not run, so data stays the caller's.
    wl_resource* const made = wl_resource_create(client, interface, (int)version, id);
    if (made)
        wl_resource_set_implementation(made, implementation, data, destroyed);
    else
        wl_client_post_no_memory(client);
    return made;
}

// After the constructor, the clients, surfaces and resources are touched by the display's thread
// alone, until the destructor has joined it. Public methods therefore do nothing but post, and
// return before their work is done.
class Display : public EngineDisplay {
public:
    // Takes over the display, which must already listen on its socket.
    Display(wl_display* made, std::string path, Titled windowTitled)
        : display(made), socket(std::move(path)), titled(std::move(windowTitled)) {
        // Offers shared memory, the one kind of buffer that readBuffer can read.
        wl_display_init_shm(display);
        addGlobals();
        // Without blocking, a read that finds the counter at zero returns at once instead of
        // stopping the whole loop.
        woken = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
        waker = wl_event_loop_add_fd(
            wl_display_get_event_loop(display), woken, WL_EVENT_READABLE,
            [](int, uint32_t, void* data) {
                ((Display*)data)->runTasks();
                return 0;
            },
            this);
        // Comes last: from here on the loop may call runTasks and the globals' handlers, which use
        // what was set up above.
        thread = std::thread([this] { wl_display_run(display); });
    }

    ~Display() override {
        // Goes through the tasks so that the loop is stopped from its own thread. Tasks posted
        // earlier still run before it.
        post([this] { wl_display_terminate(display); });
        thread.join();
        // Destroys the clients' resources, and with them the surfaces through remove. That also
        // takes their timers out of the loop, so the loop must still be there.
        wl_display_destroy_clients(display);
        wl_event_source_remove(waker);
        wl_display_destroy(display);
        close(woken);
        // The library was given a bare descriptor and does not know the path, so the file has to
        // be removed here.
        unlink(socket.c_str());
    }

    const std::string& getSocket() const override { return socket; }

    // An empty function ends the watching: later pictures are then held instead of read.
    void watch(int window, Drawn drawn) override {
        post([=, this, drawn = std::move(drawn)] {
            Surface* const surface = find(window);
            if (!surface)
                return;
            surface->drawn = drawn;
            // A new watcher has no earlier picture that a few changed rectangles could be added
            // to.
            surface->whole = true;
            // A page at rest may not draw again for long, so the picture kept from its last commit
            // is shown right away. With an empty function it stays held.
            if (wl_resource* const picture = drawn ? letGo(*surface) : nullptr) {
                readBuffer(*surface, picture);
                wl_buffer_send_release(picture);
            }
            drawAgain(*surface);
        });
    }

    void activate(int window, bool active) override {
        post([=, this] {
            Surface* const surface = find(window);
            // Stores the new state and compares the old one in one step, so a repeated call sends
            // the client nothing.
            if (!surface || std::exchange(surface->active, active) == active)
                return;
            configure(*surface);
            drawAgain(*surface);
        });
    }

    void resize(int window, int width, int height, double scale) override {
        post([=, this] {
            Surface* const surface = find(window);
            if (!surface)
                return;
            surface->width = width;
            surface->height = height;
            surface->scale = scale;
            surface->whole = true;
            // The scale goes out before the configure, so the client knows it when it draws for
            // the new size.
            sendScale(*surface);
            configure(*surface);
            drawAgain(*surface);
        });
    }

    // The answer a watcher owes for each frame it was given: commit leaves the callbacks waiting
    // in that case, and a client that waits for them would stand still.
    void frameShown(int window) override {
        post([=, this] {
            if (Surface* const surface = find(window))
                drawAgain(*surface);
        });
    }

private:
    // --- Work for the thread

    void post(std::function<void()> task) {
        {
            // The lock is given back before the write below, so the woken thread does not run into
            // it.
            std::lock_guard hold(lock);
            tasks.push_back(std::move(task));
        }
        // Adds to the eventfd's counter. Several posts before the loop wakes add up to one wake,
        // which is enough, as runTasks takes the whole list.
        const uint64_t one = 1;
        [[maybe_unused]] const ssize_t written = write(woken, &one, sizeof one);
    }

    void runTasks() {
        uint64_t count;
        // Sets the counter back to zero, and must come before the list is taken. The other way
        // round, a task posted in between would have its wake wiped out and lie there until the
        // next post.
        [[maybe_unused]] const ssize_t taken = read(woken, &count, sizeof count);
        std::vector<std::function<void()>> now;
        {
            std::lock_guard hold(lock);
            // The tasks run without the lock, in the order they were posted, so one of them may
            // post again; that one waits for the next wake.
            now.swap(tasks);
        }
        for (const auto& each : now)
            each();
    }

    // A window may have gone between the post and the run of a task, so callers must expect null.
    Surface* find(int window) {
        for (Surface* const each : surfaces)
            if (each->window == window)
                return each;
        return nullptr;
    }

    // --- Windows

    void sendScale(const Surface& surface) {
        // The protocol counts in 120ths: a scale of 1.25 is sent as 150. A client that has not
        // asked for the object yet gets the value when it does.
        if (surface.fractionalscale)
            wp_fractional_scale_v1_send_preferred_scale(surface.fractionalscale,
                                                        (uint32_t)std::lround(surface.scale * 120));
    }

    // A full screen window has neither title nor shadow, and takes any size.
    void configure(Surface& surface) {
        // The toplevel's event comes first, since the surface's configure below closes the set and
        // makes it count. A popup gets just the closing one.
        if (surface.toplevel) {
            wl_array states;
            wl_array_init(&states);
            *(uint32_t*)wl_array_add(&states, sizeof(uint32_t)) = XDG_TOPLEVEL_STATE_FULLSCREEN;
            if (surface.active)
                *(uint32_t*)wl_array_add(&states, sizeof(uint32_t)) = XDG_TOPLEVEL_STATE_ACTIVATED;
            xdg_toplevel_send_configure(surface.toplevel, surface.width, surface.height, &states);
            wl_array_release(&states);
        }
        if (surface.xdg)
            xdg_surface_send_configure(surface.xdg, wl_display_next_serial(display));
    }

    // Answers the waiting callbacks, at most once per pause. Callers need not look at the time: a
    // call that comes too early sets a timer, which calls this again.
    void drawAgain(Surface& surface) {
        constexpr uint32_t pause = 16; // milliseconds between frames
        // Unsigned, so it stays right when the clock wraps.
        const uint32_t since = milliseconds() - surface.lastframe;
        if (surface.callbacks.empty())
            return;
        // With the last frame at 1000 and now 1010, since is 10 and the timer is set to 6.
        if (since < pause) {
            // Made on first need and then used again. It carries a bare pointer to the surface, so
            // remove has to take it out of the loop.
            if (!surface.timer)
                surface.timer = wl_event_loop_add_timer(
                    wl_display_get_event_loop(display),
                    [](void* data) {
                        auto* const s = (Surface*)data;
                        s->display->drawAgain(*s);
                        return 0;
                    },
                    &surface);
            // The delay lies between 1 and 16. A zero would switch the timer off.
            wl_event_source_timer_update(surface.timer, int(pause - since));
            return;
        }
        surface.lastframe = milliseconds();
        // The list is emptied first, because destroying a callback runs its destroy function,
        // which erases from surface.callbacks. Looping over that list itself would break.
        for (wl_resource* const each : std::exchange(surface.callbacks, {})) {
            wl_callback_send_done(each, surface.lastframe);
            wl_resource_destroy(each);
        }
    }

    // Makes what was collected since the last commit count: attach, damage and frame requests do
    // nothing but note things down until then.
    void commit(Surface& surface) {
        // A client may not attach a picture to an xdg surface before its first configure, and asks
        // for that with a commit without one.
        if (surface.xdg && !surface.configured && (surface.toplevel || surface.popup)) {
            surface.configured = true;
            configure(surface);
        }
        bool seen = false; // somebody has a new picture, and will say when it was shown
        if (std::exchange(surface.attached, false) && surface.buffer) {
            // Taken out, so that a later commit without an attach does not read the same picture
            // again.
            wl_resource* const picture = std::exchange(surface.buffer, nullptr);
            // At most one picture is held. The older one goes back to the client, which may draw
            // into it again.
            if (wl_resource* const last = letGo(surface))
                wl_buffer_send_release(last);
            // The pixels are used up when readBuffer returns, so the client can have its buffer
            // back at once.
            if (surface.drawn) {
                seen = readBuffer(surface, picture);
                wl_buffer_send_release(picture);
            } else {
                hold(surface, picture);
            }
        }
        // Dropped for a held picture, too: watch marks the next one as changed all over, so these
        // rectangles will not be missed.
        surface.damage.clear();
        surface.pixeldamage.clear();
        for (wl_resource* const each : std::exchange(surface.newcallbacks, {}))
            surface.callbacks.push_back(each);
        // Without a watcher, a picture or a change, no frameShown will follow, so the client is
        // answered here. Otherwise it would stop drawing for good.
        if (!seen)
            drawAgain(surface);
    }

    // The client may take the picture away.
    static void hold(Surface& surface, wl_resource* picture) {
        // Nothing may be held already, as the listener can be in one list at a time; commit calls
        // letGo before this.
        surface.held = picture;
        surface.heldgone.notify = [](wl_listener* listener, void*) {
            ((Surface*)listener)->held = nullptr;
        };
        wl_resource_add_destroy_listener(picture, &surface.heldgone);
    }
    // Unlinks the listener and hands the picture over, or null. Releasing it to the client is left
    // to the caller.
    static wl_resource* letGo(Surface& surface) {
        if (surface.held)
            wl_list_remove(&surface.heldgone.link);
        return std::exchange(surface.held, nullptr);
    }

    // False when nothing changed.
    bool readBuffer(Surface& surface, wl_resource* picture) {
        // Null for a buffer that is not in shared memory. Such a picture counts as not seen.
        wl_shm_buffer* const buffer = wl_shm_buffer_get(picture);
        if (!buffer)
            return false;
        Frame frame;
        frame.width = wl_shm_buffer_get_width(buffer);
        frame.height = wl_shm_buffer_get_height(buffer);
        frame.stride = wl_shm_buffer_get_stride(buffer);
        frame.hasAlpha = wl_shm_buffer_get_format(buffer) == WL_SHM_FORMAT_ARGB8888;
        // Takes edges, not a width and height. They are cut to the picture and rounded outwards,
        // and what is empty then is dropped. Clients may send huge rectangles to mean everything;
        // as doubles their sums cannot overflow before the cut.
        const auto add = [&](double x, double y, double right, double bottom) {
            const int left = (int)std::floor(std::clamp(x, 0.0, (double)frame.width));
            const int top = (int)std::floor(std::clamp(y, 0.0, (double)frame.height));
            const int width = (int)std::ceil(std::clamp(right, 0.0, (double)frame.width)) - left;
            const int height = (int)std::ceil(std::clamp(bottom, 0.0, (double)frame.height)) - top;
            if (width > 0 && height > 0)
                frame.changed.push_back({left, top, width, height});
        };
        // The exchange stands first so that the mark is cleared in any case. A new size also makes
        // the old rectangles useless.
        if (std::exchange(surface.whole, false) || frame.width != surface.pixelwidth ||
            frame.height != surface.pixelheight) {
            add(0, 0, frame.width, frame.height);
        } else {
            // Outwards by a pixel: the client rounds, too.
            const double scale = (double)frame.width / surface.width;
            // A picture 750 wide for a surface 500 wide has a scale of 1.5. Damage from x 3 with
            // width 5 gives the edges 3.5 and 13, so left is 3 and the width 10.
            for (const Rect& r : surface.damage)
                add(r.x * scale - 1, r.y * scale - 1, ((double)r.x + r.width) * scale + 1,
                    ((double)r.y + r.height) * scale + 1);
            // Already in pixels of the picture, so neither scale nor margin is needed.
            for (const Rect& r : surface.pixeldamage)
                add(r.x, r.y, (double)r.x + r.width, (double)r.y + r.height);
        }
        surface.pixelwidth = frame.width;
        surface.pixelheight = frame.height;
        // The watcher is not called for nothing. The false result makes commit answer the client
        // itself.
        if (frame.changed.empty())
            return false;
        // The memory is shared with the client, which could shrink it during the read. Between
        // these two calls the library catches the fault that this would raise.
        wl_shm_buffer_begin_access(buffer);
        frame.pixels = (const uint8_t*)wl_shm_buffer_get_data(buffer);
        // Runs on the display's thread. The pixels are the client's own memory and go back to it
        // right after, so the watcher must copy what it wants to keep before it returns.
        surface.drawn(frame);
        wl_shm_buffer_end_access(buffer);
        return true;
    }

    // Called by the destroy function of the surface's resource, and ends with the surface deleted.
    // Whatever still points to it has to be undone first.
    void remove(Surface& surface) {
        std::erase(surfaces, &surface);
        // These resources live on until the client destroys them or leaves. Their handlers find
        // null from now on.
        for (wl_resource* const each :
             {surface.xdg, surface.toplevel, surface.popup, surface.fractionalscale})
            if (each)
                wl_resource_set_user_data(each, nullptr);
        for (const auto* const list : {&surface.callbacks, &surface.newcallbacks})
            for (wl_resource* const each : *list)
                wl_resource_set_user_data(each, nullptr);
        if (surface.timer)
            wl_event_source_remove(surface.timer);
        // The listener is part of the surface and must leave the picture's list before the memory
        // goes. No release is sent.
        letGo(surface);
        delete &surface;
    }

    // --- What clients may ask for

    template <class Bind> void addGlobal(const wl_interface* interface, int version, Bind) {
        // The library wants a plain function, so the inner lambda captures nothing and makes a new
        // Bind from its type alone. That works for handlers without captures, which is why the
        // tables they use are static.
        wl_global_create(display, interface, version, this,
                         [](wl_client* client, void* data, uint32_t wanted, uint32_t id) {
                             Bind()(*(Display*)data, client, wanted, id);
                         });
    }

    void addGlobals();
    static wl_resource* addSurface(Display& display, wl_client* client, uint32_t version,
                                   uint32_t id);
    static void addCallback(wl_client* client, wl_resource* resource, uint32_t id);

    wl_display* const display;
    const std::string socket;
    // Called on the display's thread.
    const Titled titled;
    // Owned: addSurface puts them in, remove takes them out and deletes them.
    std::vector<Surface*> surfaces;
    // Counted up before use, so the first window is 1 and no number comes twice.
    int lastWindow = 0;

    std::mutex lock; // guards the tasks
    std::vector<std::function<void()>> tasks;
    int woken = -1;
    wl_event_source* waker;
    std::thread thread;
};

void Display::addCallback(wl_client* client, wl_resource* resource, uint32_t id) {
    Surface* const surface = surface_of(resource);
    // A callback has no requests, hence void and no table.
    wl_resource* const made = make_resource<void>(client, &wl_callback_interface, 1, id, nullptr,
                                                  surface, [](wl_resource* gone) {
                                                      // It may be destroyed before or after its commit, so
                                                      // both lists are searched.
                                                      if (Surface* const s = surface_of(gone)) {
                                                          std::erase(s->callbacks, gone);
                                                          std::erase(s->newcallbacks, gone);
                                                      }
                                                  });
    // Waits here for the next commit, which moves it to the callbacks that drawAgain answers.
    if (made)
        surface->newcallbacks.push_back(made);
}

wl_resource* Display::addSurface(Display& display, wl_client* client, uint32_t version,
                                 uint32_t id) {
    static const struct wl_surface_interface surface = {
        .destroy = destroy_resource,
        .attach =
            [](wl_client*, wl_resource* r, wl_resource* buffer, int, int) {
                // A second attach before the commit replaces the first.
                surface_of(r)->buffer = buffer;
                surface_of(r)->attached = true;
            },
        .damage =
            [](wl_client*, wl_resource* r, int x, int y, int width, int height) {
                surface_of(r)->damage.push_back({x, y, width, height});
            },
        .frame = addCallback,
        .set_opaque_region = ignore,
        .set_input_region = ignore,
        .commit = [](wl_client*,
                     wl_resource* r) { surface_of(r)->display->commit(*surface_of(r)); },
        .set_buffer_transform = ignore,
        .set_buffer_scale = ignore,
        .damage_buffer =
            [](wl_client*, wl_resource* r, int x, int y, int width, int height) {
                surface_of(r)->pixeldamage.push_back({x, y, width, height});
            },
        .offset = ignore,
    };
    // Belongs to its resource from here on: the destroy function below has it deleted.
    auto* const made = new Surface;
    made->display = &display;
    made->resource = make_resource(client, &wl_surface_interface, version, id, &surface, made,
                                   [](wl_resource* gone) {
                                       Surface* const s = surface_of(gone);
                                       s->display->remove(*s);
                                   });
    // Without a resource no destroy function will ever run, so the surface must be deleted here.
    if (made->resource)
        display.surfaces.push_back(made);
    else
        delete made;
    return made->resource;
}

void Display::addGlobals() {
    static const struct wl_region_interface region = {
        .destroy = destroy_resource, .add = ignore, .subtract = ignore};
    static const struct wl_compositor_interface compositor = {
        .create_surface =
            [](wl_client* client, wl_resource* r, uint32_t id) {
                addSurface(*(Display*)wl_resource_get_user_data(r), client,
                           (uint32_t)wl_resource_get_version(r), id);
            },
        .create_region =
            [](wl_client* client, wl_resource*, uint32_t id) {
                make_resource(client, &wl_region_interface, 1, id, &region);
            },
    };
    // Version 4 is the first with damage_buffer. The offset request came with 5, so clients of
    // this global cannot send it.
    addGlobal(&wl_compositor_interface, 4,
              [](Display& d, wl_client* client, uint32_t version, uint32_t id) {
                  make_resource(client, &wl_compositor_interface, version, id, &compositor, &d);
              });

    // The parent is not noted, and nothing puts the child's picture into the parent's. The child's
    // commits still have their callbacks answered.
    static const struct wl_subsurface_interface subsurface = {.destroy = destroy_resource,
                                                              .set_position = ignore,
                                                              .place_above = ignore,
                                                              .place_below = ignore,
                                                              .set_sync = ignore,
                                                              .set_desync = ignore};
    static const struct wl_subcompositor_interface subcompositor = {
        .destroy = destroy_resource,
        .get_subsurface =
            [](wl_client* client, wl_resource*, uint32_t id, wl_resource*, wl_resource*) {
                make_resource(client, &wl_subsurface_interface, 1, id, &subsurface);
            },
    };
    addGlobal(&wl_subcompositor_interface, 1,
              [](Display&, wl_client* client, uint32_t version, uint32_t id) {
                  make_resource(client, &wl_subcompositor_interface, version, id, &subcompositor);
              });

    addGlobal(&wl_output_interface, 2,
              [](Display&, wl_client* client, uint32_t version, uint32_t id) {
                  wl_resource* const output =
                      make_resource<void>(client, &wl_output_interface, version, id, nullptr);
                  if (!output)
                      return;
                  wl_output_send_geometry(output, 0, 0, 500, 280, WL_OUTPUT_SUBPIXEL_UNKNOWN, "",
                                          "", WL_OUTPUT_TRANSFORM_NORMAL);
                  // A fixed screen of 1920 by 1080 at 60000 mHz, that is 60 Hz. The size of a
                  // window does not depend on it; that comes from configure.
                  wl_output_send_mode(output, WL_OUTPUT_MODE_CURRENT | WL_OUTPUT_MODE_PREFERRED,
                                      1920, 1080, 60000);
                  // Scale and done came with version 2. A client that bound version 1 would not
                  // know these events.
                  if (version >= WL_OUTPUT_DONE_SINCE_VERSION) {
                      wl_output_send_scale(output, 1);
                      wl_output_send_done(output);
                  }
              });

    // The mouse and the keys go another way: nobody sits here.
    static const struct wl_seat_interface seat = {.get_pointer = ignore,
                                                  .get_keyboard = ignore,
                                                  .get_touch = ignore,
                                                  .release = destroy_resource};
    addGlobal(&wl_seat_interface, 5,
              [](Display&, wl_client* client, uint32_t version, uint32_t id) {
                  if (wl_resource* const made =
                          make_resource(client, &wl_seat_interface, version, id, &seat))
                      wl_seat_send_capabilities(made, 0);
              });

    // A drag ends at once: the page would wait for its end.
    static const struct wl_data_source_interface source = {
        .offer = ignore, .destroy = destroy_resource, .set_actions = ignore};
    static const struct wl_data_device_interface device = {
        .start_drag =
            [](wl_client*, wl_resource*, wl_resource* dragged, wl_resource*, wl_resource*,
               uint32_t) {
                // Null when the drag has no data source and stays within the client. Then there is
                // nobody to tell.
                if (dragged)
                    wl_data_source_send_cancelled(dragged);
            },
        .set_selection = ignore,
        .release = destroy_resource,
    };
    static const struct wl_data_device_manager_interface devices = {
        .create_data_source =
            [](wl_client* client, wl_resource*, uint32_t id) {
                make_resource(client, &wl_data_source_interface, 3, id, &source);
            },
        .get_data_device =
            [](wl_client* client, wl_resource*, uint32_t id, wl_resource*) {
                make_resource(client, &wl_data_device_interface, 3, id, &device);
            },
    };
    addGlobal(&wl_data_device_manager_interface, 3,
              [](Display&, wl_client* client, uint32_t version, uint32_t id) {
                  make_resource(client, &wl_data_device_manager_interface, version, id, &devices);
              });

    // The size a client sets here is not needed: readBuffer works out the scale from the picture's
    // width and the surface's.
    static const struct wp_viewport_interface viewport = {
        .destroy = destroy_resource, .set_source = ignore, .set_destination = ignore};
    static const struct wp_viewporter_interface viewporter = {
        .destroy = destroy_resource,
        .get_viewport =
            [](wl_client* client, wl_resource*, uint32_t id, wl_resource*) {
                make_resource(client, &wp_viewport_interface, 1, id, &viewport);
            },
    };
    addGlobal(&wp_viewporter_interface, 1,
              [](Display&, wl_client* client, uint32_t version, uint32_t id) {
                  make_resource(client, &wp_viewporter_interface, version, id, &viewporter);
              });

    static const struct wp_fractional_scale_v1_interface scale = {.destroy = destroy_resource};
    static const struct wp_fractional_scale_manager_v1_interface scales = {
        .destroy = destroy_resource,
        .get_fractional_scale =
            [](wl_client* client, wl_resource*, uint32_t id, wl_resource* r) {
                Surface* const surface = surface_of(r);
                surface->fractionalscale =
                    make_resource(client, &wp_fractional_scale_v1_interface, 1, id, &scale, surface,
                                  [](wl_resource* gone) {
                                      if (Surface* const s = surface_of(gone))
                                          s->fractionalscale = nullptr;
                                  });
                // Sent at once, so the client can draw its first picture at the right scale. If
                // the object could not be made, sendScale does nothing.
                surface->display->sendScale(*surface);
            },
    };
    addGlobal(&wp_fractional_scale_manager_v1_interface, 1,
              [](Display&, wl_client* client, uint32_t version, uint32_t id) {
                  make_resource(client, &wp_fractional_scale_manager_v1_interface, version, id,
                                &scales);
              });

    // Positions do not matter, since popups are closed as soon as they are made.
    static const struct xdg_positioner_interface positioner = {
        .destroy = destroy_resource,
        .set_size = ignore,
        .set_anchor_rect = ignore,
        .set_anchor = ignore,
        .set_gravity = ignore,
        .set_constraint_adjustment = ignore,
        .set_offset = ignore,
        .set_reactive = ignore,
        .set_parent_size = ignore,
        .set_parent_configure = ignore,
    };
    static const struct xdg_popup_interface popup = {
        .destroy = destroy_resource, .grab = ignore, .reposition = ignore};
    static const struct xdg_toplevel_interface toplevel = {
        .destroy = destroy_resource,
        .set_parent = ignore,
        .set_title =
            [](wl_client*, wl_resource* r, const char* title) {
                // The number reaches the outside through this call; watch, resize and the others
                // then take it.
                if (const Surface* const s = surface_of(r))
                    s->display->titled(s->window, title);
            },
        .set_app_id = ignore,
        .show_window_menu = ignore,
        .move = ignore,
        .resize = ignore,
        .set_max_size = ignore,
        .set_min_size = ignore,
        .set_maximized = ignore,
        .unset_maximized = ignore,
        .set_fullscreen =
            [](wl_client*, wl_resource* r, wl_resource*) {
                // The client expects a configure in answer. It says full screen whatever was asked
                // for, here and for unset_fullscreen below.
                if (Surface* const s = surface_of(r))
                    s->display->configure(*s);
            },
        .unset_fullscreen =
            [](wl_client*, wl_resource* r) {
                if (Surface* const s = surface_of(r))
                    s->display->configure(*s);
            },
        .set_minimized = ignore,
    };
    static const struct xdg_surface_interface surface = {
        .destroy = destroy_resource,
        .get_toplevel =
            [](wl_client* client, wl_resource* r, uint32_t id) {
                Surface* const s = surface_of(r);
                if (!s)
                    return;
                s->toplevel = make_resource(client, &xdg_toplevel_interface,
                                            (uint32_t)wl_resource_get_version(r), id, &toplevel, s,
                                            [](wl_resource* gone) {
                                                if (Surface* const of = surface_of(gone))
                                                    of->toplevel = nullptr;
                                            });
                // Set before the client can send a title, so titled gets the real number.
                s->window = ++s->display->lastWindow;
            },
        // Nobody can use a menu here, and the page would wait for its end.
        .get_popup =
            [](wl_client* client, wl_resource* r, uint32_t id, wl_resource*, wl_resource*) {
                Surface* const s = surface_of(r);
                if (!s)
                    return;
                s->popup = make_resource(client, &xdg_popup_interface,
                                         (uint32_t)wl_resource_get_version(r), id, &popup, s,
                                         [](wl_resource* gone) {
                                             if (Surface* const of = surface_of(gone))
                                                 of->popup = nullptr;
                                         });
                if (s->popup)
                    xdg_popup_send_popup_done(s->popup);
            },
        .set_window_geometry = ignore,
        .ack_configure = ignore,
    };
    static const struct xdg_wm_base_interface shell = {
        .destroy = destroy_resource,
        .create_positioner =
            [](wl_client* client, wl_resource*, uint32_t id) {
                make_resource(client, &xdg_positioner_interface, 3, id, &positioner);
            },
        .get_xdg_surface =
            [](wl_client* client, wl_resource* base, uint32_t id, wl_resource* r) {
                Surface* const s = surface_of(r);
                // Takes the version the client bound the shell with, and passes it on to the
                // toplevel or popup made from it.
                s->xdg = make_resource(client, &xdg_surface_interface,
                                       (uint32_t)wl_resource_get_version(base), id, &surface, s,
                                       [](wl_resource* gone) {
                                           if (Surface* const of = surface_of(gone))
                                               of->xdg = nullptr;
                                       });
            },
        .pong = ignore,
    };
    // Version 3 covers the requests in the tables above, such as a popup's reposition.
    addGlobal(&xdg_wm_base_interface, 3,
              [](Display&, wl_client* client, uint32_t version, uint32_t id) {
                  make_resource(client, &xdg_wm_base_interface, version, id, &shell);
              });
}

} // namespace

std::unique_ptr<EngineDisplay> EngineDisplay::open(const std::string& folder, Titled windowTitled) {
    sockaddr_un address = {};
    address.sun_family = AF_UNIX;
    const std::string path = folder + "/display";
    // The path needs room for its closing zero: with the 108 bytes of Linux, 107 characters fit,
    // so the folder may have 99.
    if (path.size() >= sizeof address.sun_path)
        return nullptr;
    strcpy(address.sun_path, path.c_str());
    // A file left by an earlier run would make bind fail. If there is none, this does nothing.
    unlink(path.c_str());
    const int socket = ::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    wl_display* const display = wl_display_create();
    // The order matters: each step needs the one before, and the first failure skips the rest. The
    // last one gives the descriptor to the display, which closes it when it is destroyed.
    if (socket >= 0 && display && !bind(socket, (sockaddr*)&address, sizeof address) &&
        !listen(socket, 8) && !wl_display_add_socket_fd(display, socket))
        return std::make_unique<Display>(display, path, std::move(windowTitled));
    if (display)
        wl_display_destroy(display);
    // Reached when the display did not take the descriptor, so it is still ours to close.
    if (socket >= 0)
        close(socket);
    return nullptr;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

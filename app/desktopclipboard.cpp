// The clipboard, as the programs of a desktop share it: whoever copied last keeps the text and
// hands it out when others ask. JUCE's own does the same for text editors, but cuts long texts off.
#include "app/displayanswers.h"
#include "platform/desktop.h"

#include <X11/Xatom.h>
#include <X11/Xlib.h>
#include <X11/extensions/Xfixes.h>
#include <juce_gui_basics/juce_gui_basics.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdlib>
#include <functional>
#include <memory>
#include <mutex>
#include <poll.h>
#include <string>
#include <sys/eventfd.h>
#include <thread>
#include <unistd.h>
#include <utility>
#include <vector>

namespace juce {
extern ::Window juce_messageWindowHandle; // which keeps what was copied in a text editor
}

namespace {

using Clock = std::chrono::steady_clock;
constexpr auto patience = std::chrono::seconds(1); // with another program that doesn't answer
constexpr size_t piece = 256 * 1024;               // of a long text: the server takes no more

// A connection with a window that nobody sees. The server's end must not end the program here.
struct Connection {
    // Keeper and Reader each have one, so neither takes events that are meant for the other. When
    // no display opens, the atoms and the window stay None and works() says no.
    Connection() : display(XOpenDisplay(nullptr)) {
        if (!display)
            return;
        // Xlib would end the process once the connection breaks. This handler only sets the flag
        // that works() reads, so each loop here can leave by itself.
        XSetIOErrorExitHandler(
            display, [](Display*, void* lost) { *(std::atomic<bool>*)lost = true; }, &lost);
        window = XCreateSimpleWindow(display, DefaultRootWindow(display), 0, 0, 1, 1, 0, 0, 0);
        // A long text arrives as a row of changes to a property of this window. They are only
        // reported if they were asked for before.
        XSelectInput(display, window, PropertyChangeMask);
        clipboard = atom("CLIPBOARD");
        utf8 = atom("UTF8_STRING");
        targets = atom("TARGETS");
        inpieces = atom("INCR");
    }

    Atom atom(const char* name) const { return XInternAtom(display, name, False); }
    bool works() const { return display && !lost; }
    Window owner() const { return XGetSelectionOwner(display, clipboard); }

    Display* display;
    std::atomic<bool> lost = false;
    Window window = None;
    Atom clipboard = None, utf8 = None, targets = None, inpieces = None;
};

// Hands out what this program copied, on a thread of its own: others also ask while the main thread
// is busy, or waits for them.
class Keeper {
public:
    // Once the thread runs, requests to the server go through call() and are made on it. Without a
    // display there is no thread: call() returns at once, so get() gives null and put() false.
    Keeper() {
        if (x.works())
            thread = std::thread([this] { run(); });
    }

    // The last text that was put, while no other program has copied something since.
    std::shared_ptr<const std::string> get() {
        std::shared_ptr<const std::string> result;
        // Asks the server instead of trusting the text alone: the notice that another program has
        // taken over may still wait unread in the queue.
        call([&] { result = x.owner() == x.window ? text : nullptr; });
        return result;
    }

    bool put(std::string copied) {
        bool kept = false;
        call([&] {
            // A new string each time, never a change to the old one: transfers under way share the
            // old one and must go on sending the text they began with.
            text = std::make_shared<const std::string>(std::move(copied));
            XSetSelectionOwner(x.display, x.clipboard, x.window, CurrentTime);
            // Setting an owner reports nothing back, so the server is asked who owns the clipboard
            // now.
            kept = x.owner() == x.window;
        });
        return kept;
    }

    // To the clipboard manager, if one runs. It asks for the text before it answers.
    void handOver() {
        // Stays false when another program owns the clipboard, when no manager runs or when call()
        // couldn't work. Then there is nothing to wait for.
        bool asked = false;
        call([&] {
            const Atom manager = x.atom("CLIPBOARD_MANAGER");
            if (x.owner() != x.window || XGetSelectionOwner(x.display, manager) == None)
                return;
            XConvertSelection(x.display, manager, x.atom("SAVE_TARGETS"), x.atom("ZUB_SAVED"),
                              x.window, CurrentTime);
            // The thread runs this with the lock held and handles no event before it ends, so the
            // manager's answer can't come before the reset and be wiped out by it.
            saved = false;
            asked = true;
        });
        std::unique_lock hold(lock);
        // Since the wait looks at "saved" first, an answer that came before it isn't missed. A
        // refusal sets it too, and a manager that hangs costs one second.
        if (asked)
            changed.wait_for(hold, patience, [this] { return saved; });
    }

private:
    // A long text on its way, piece by piece.
    struct Transfer {
        Window to;
        Atom property, type;
        std::shared_ptr<const std::string> text;
        size_t sent = 0;
    };

    // Runs the work on the thread and waits for its end, which is why callers can hand in lambdas
    // that refer to their own local variables. The work runs with the lock held, so it must
    // neither take the lock nor use call() itself.
    void call(const std::function<void()>& work) {
        if (!x.works())
            return;
        std::unique_lock hold(lock);
        task = &work;
        const uint64_t one = 1;
        if (write(wake, &one, sizeof one) == sizeof one)
            changed.wait(hold, [this] { return !task; });
    }

    void run() {
        pollfd sources[] = {{ConnectionNumber(x.display), POLLIN, 0}, {wake, POLLIN, 0}};
        while (true) {
            // Xlib may already have read events into its own queue, where poll() can't see them.
            // They must be used up before the thread sleeps, or they would lie there until
            // something else arrives.
            while (x.works() && XPending(x.display)) {
                XEvent event;
                XNextEvent(x.display, &event);
                handle(event);
            }
            poll(sources, x.works() ? 2 : 1, -1);
            uint64_t count;
            if (sources[1].revents && read(wake, &count, sizeof count) == sizeof count) {
                // The task is cleared only after it has run, still under the lock, so a caller
                // that finds it gone also finds its results.
                std::lock_guard hold(lock);
                (*task)();
                task = nullptr;
                changed.notify_all();
            }
            if (!x.works())
                return;
        }
    }

    void handle(const XEvent& event) {
        if (event.type == SelectionRequest) {
            answer(event.xselectionrequest);
        } else if (event.type == SelectionClear) {
            if (x.owner() != x.window) // the notice may be older than the last text
                text = nullptr;
        } else if (event.type == SelectionNotify) {
            std::lock_guard hold(lock);
            saved = true;
            // Wakes handOver(), which waits on another thread.
            changed.notify_all();
        } else if (event.type == PropertyNotify && event.xproperty.state == PropertyDelete) {
            // The receiver deletes the property when it has read it, and so asks for more. Window
            // and property together name the transfer, as one window may receive several at once.
            for (size_t i = 0; i < transfers.size(); ++i)
                if (transfers[i].to == event.xproperty.window &&
                    transfers[i].property == event.xproperty.atom) {
                    if (!send_piece(transfers[i]))
                        transfers.erase(transfers.begin() + (long)i);
                    break;
                }
        }
    }

    // A text of 600 KiB, 614400 bytes, goes as 262144, 262144 and 90112 bytes, and the fourth call
    // sends none. That empty piece tells the receiver that the text is complete, and the false
    // answer makes handle() drop the transfer.
    bool send_piece(Transfer& transfer) {
        const size_t size = std::min(piece, transfer.text->size() - transfer.sent);
        set(transfer.to, transfer.property, transfer.type, transfer.text->data() + transfer.sent,
            size);
        transfer.sent += size;
        return size > 0; // the last one is empty
    }

    // Both callers keep the size within one piece, so it fits the int.
    void set(Window to, Atom property, Atom type, const char* bytes, size_t size) {
        XChangeProperty(x.display, to, property, type, 8, PropModeReplace,
                        (const unsigned char*)bytes, (int)size);
    }

    void answer(const XSelectionRequestEvent& request) {
        XEvent reply{};
        // Old programs may leave the property out and mean one named like the target. In the
        // reply, a property of None says that the request was refused.
        reply.xselection = {.type = SelectionNotify,
                            .serial = 0,
                            .send_event = True,
                            .display = x.display,
                            .requestor = request.requestor,
                            .selection = request.selection,
                            .target = request.target,
                            .property = request.property ? request.property : request.target,
                            .time = request.time};
        // The property is filled before the reply goes out, because the receiver reads it as soon
        // as the reply arrives.
        const bool done =
            request.target == x.atom("MULTIPLE")
                ? convert_all(request)
                : convert(request.requestor, request.target, reply.xselection.property);
        if (!done)
            reply.xselection.property = None;
        XSendEvent(x.display, request.requestor, False, NoEventMask, &reply);
    }

    bool convert(Window to, Atom target, Atom property) {
        const Atom texts[] = {x.utf8, x.atom("text/plain;charset=utf-8"), x.atom("text/plain"),
                              x.atom("TEXT"), XA_STRING};
        // Null before the first copy, and again once another program has taken the clipboard.
        if (!text)
            return false;
        if (target == x.targets) {
            std::vector<Atom> all(std::begin(texts), std::end(texts));
            all.insert(all.end(), {x.targets, x.atom("MULTIPLE")});
            // For 32-bit items Xlib wants an array of longs, whatever their size in memory. Atoms
            // have that size, so the vector goes in as it is.
            XChangeProperty(x.display, to, property, XA_ATOM, 32, PropModeReplace,
                            (const unsigned char*)all.data(), (int)all.size());
            return true;
        }
        if (std::find(std::begin(texts), std::end(texts), target) == std::end(texts))
            return false;
        // Exactly 262144 bytes still go at once; one byte more starts a transfer.
        if (text->size() <= piece) {
            set(to, property, target, text->data(), text->size());
            return true;
        }
        const long size = (long)text->size();
        // This must come before the property is written: its deletion by the receiver starts the
        // first piece, and would otherwise go unnoticed.
        XSelectInput(x.display, to, PropertyChangeMask);
        // No text yet, only the type that announces pieces and the size of the whole.
        XChangeProperty(x.display, to, property, x.inpieces, 32, PropModeReplace,
                        (const unsigned char*)&size, 1);
        transfers.push_back({to, property, target, text});
        return true;
    }

    // Several in one: a list of pairs, target and property.
    bool convert_all(const XSelectionRequestEvent& request) {
        Atom type = None;
        int format = 0;
        unsigned long count = 0, rest = 0;
        unsigned char* data = nullptr;
        // Reads up to 1024 items, which are 512 pairs.
        if (XGetWindowProperty(x.display, request.requestor, request.property, 0, 1024, False,
                               AnyPropertyType, &type, &format, &count, &rest, &data) ||
            !data)
            return false;
        auto* const pairs = (Atom*)data;
        // An odd item at the end has no partner and is left out. A pair that fails gets None as
        // its property, and the list is written back below so that the receiver sees which ones
        // failed.
        for (unsigned long i = 0; format == 32 && i + 1 < count; i += 2)
            if (!convert(request.requestor, pairs[i], pairs[i + 1]))
                pairs[i + 1] = None;
        if (format == 32)
            XChangeProperty(x.display, request.requestor, request.property, type, 32,
                            PropModeReplace, data, (int)count);
        XFree(data);
        return format == 32;
    }

    Connection x;
    // Lets one poll() wait for the server and for tasks from other threads alike.
    const int wake = eventfd(0, EFD_CLOEXEC);
    std::shared_ptr<const std::string> text; // used on the thread, as the next one
    std::vector<Transfer> transfers;
    std::mutex lock; // guards the next two
    // Belongs to the caller, who stays in call() until it is null again.
    const std::function<void()>* task = nullptr;
    bool saved = false;
    std::condition_variable changed;
    std::thread thread;
};

// Asks other programs for what they copied.
class Reader {
public:
    Reader() {
        int errors = 0;
        if (!x.works() || !XFixesQueryExtension(x.display, &notices, &errors))
            return;
        // The clipboard also changes when its owner's window or connection goes away without a
        // successor.
        XFixesSelectSelectionInput(x.display, x.window, x.clipboard,
                                   XFixesSetSelectionOwnerNotifyMask |
                                       XFixesSelectionWindowDestroyNotifyMask |
                                       XFixesSelectionClientCloseNotifyMask);
    }

    bool works() const { return x.works(); }
    Window owner() const { return x.owner(); }
    Atom atom(const char* name) const { return x.atom(name); }

    long countChanges() {
        XEvent event;
        // Fetches what the server has sent up to now, so the loop below can count it without
        // waiting. The program's own copies count as well, for the server reports them like
        // others.
        XSync(x.display, False);
        forgetLate();
        while (XCheckTypedEvent(x.display, notices + XFixesSelectionNotify, &event))
            ++changes;
        return changes;
    }

    // The data must come in empty, since the first take() appends to it. After a failure it may
    // hold part of a text.
    bool read(const char* target, std::string& data) {
        // Sixteen names take turns, so the 17th request uses the first one again. An answer that
        // comes late carries an older name and isn't mistaken for this one.
        const Atom property = x.atom(("ZUB_CLIPBOARD" + std::to_string(requests++ % 16)).c_str());
        const Atom type = x.atom(target);
        forgetLate();
        // An earlier request that was given up may have left its answer here.
        XDeleteProperty(x.display, x.window, property);
        XConvertSelection(x.display, x.clipboard, type, property, x.window, CurrentTime);
        XEvent event;
        while (true) {
            if (!wait(SelectionNotify, event))
                return false;
            const XSelectionEvent& answer = event.xselection;
            if (answer.target == type && answer.property == property)
                break;
            // A refusal has no property, so the target is all there is to know it by.
            if (answer.target == type && answer.property == None)
                return false;
            ++changes; // late, as those that are forgotten
        }
        // Drops the notices of the steps so far. It has to happen before take(), which deletes the
        // property and so asks for the first piece: afterwards, that piece's own notice could be
        // lost.
        forget(PropertyNotify);
        if (take(property, data) != x.inpieces)
            return true;
        // What came so far is the announced size, not text.
        data.clear();
        // The patience starts anew for each notice, so a long text may take more than a second as
        // long as its pieces keep coming.
        while (wait(PropertyNotify, event)) {
            // Each take() deletes the property, which is reported too; only newly written values
            // count.
            if (event.xproperty.atom != property || event.xproperty.state != PropertyNewValue)
                continue;
            const size_t before = data.size();
            take(property, data);
            if (data.size() == before)
                return true;
        }
        return false;
    }

private:
    // Adds the property's bytes and deletes it, which asks for the next piece. Answers its type.
    Atom take(Atom property, std::string& data) {
        Atom type = None;
        int format = 0;
        unsigned long count = 0, rest = 0;
        unsigned char* bytes = nullptr;
        // The length is in units of four bytes, so this covers nearly 2 GiB. The server deletes
        // the property only if it was read to its end, and the next piece depends on that.
        if (!XGetWindowProperty(x.display, x.window, property, 0, 0x1fffffff, True, AnyPropertyType,
                                &type, &format, &count, &rest, &bytes) &&
            bytes) {
            // Xlib hands out 32-bit items as longs: with longs of eight bytes, three atoms make 24
            // bytes. get_image() relies on this when it reads the data as atoms.
            data.append((const char*)bytes, count * (format == 32 ? sizeof(long) : format / 8));
            XFree(bytes);
        }
        return type;
    }

    long forget(int type) {
        XEvent event;
        long count = 0;
        while (XCheckTypedWindowEvent(x.display, x.window, type, &event))
            ++count;
        return count;
    }

    // Answers to requests that were given up. They count as changes: who asks again now gets what
    // the other program couldn't give in time.
    void forgetLate() { changes += forget(SelectionNotify); }

    bool wait(int type, XEvent& event) {
        const auto end = Clock::now() + patience;
        while (x.works()) {
            // Looks into the queue before it sleeps, and when it finds nothing sends off what Xlib
            // still holds back, so the request is out before poll() waits for its answer.
            if (XCheckTypedWindowEvent(x.display, x.window, type, &event))
                return true;
            // Other events wake poll() too. If one comes after 300 ms, about 700 ms are left, not
            // a whole second again.
            const auto left =
                std::chrono::duration_cast<std::chrono::milliseconds>(end - Clock::now()).count();
            pollfd source{ConnectionNumber(x.display), POLLIN, 0};
            if (left <= 0 || poll(&source, 1, (int)left) <= 0)
                return false;
        }
        return false;
    }

    Connection x;
    int notices = 0;
    // Starts above 0, which count_changes() gives without a connection.
    long changes = 1;
    unsigned requests = 0; // each has a property of its own, by which its answer is known
};

// Both live to the end: the thread may be at work when the program leaves.
Keeper& keeper() {
    static auto* const made = new Keeper;
    return *made;
}

Reader& reader() {
    static auto* const made = new Reader;
    return *made;
}

bool copied_in_editor() {
    // The second half matters when nobody owns the clipboard and JUCE has no such window: both are
    // 0 then, and would seem equal.
    return reader().owner() == juce::juce_messageWindowHandle && juce::juce_messageWindowHandle;
}

std::string from_latin1(const std::string& bytes) {
    std::string text;
    for (const unsigned char c : bytes)
        if (c < 0x80)
            text += (char)c;
        else
            text += {(char)(0xc0 | c >> 6), (char)(0x80 | (c & 0x3f))};
    return text;
}

bool read_text(std::string& text) {
    if (const auto own = keeper().get()) {
        text = *own;
        return true;
    }
    if (copied_in_editor()) { // it only answers on this thread
        text = juce::SystemClipboard::getTextFromClipboard().toStdString();
        return true;
    }
    if (reader().owner() == None)
        return false;
    if (reader().read("UTF8_STRING", text))
        return true;
    // A transfer that broke off may have left its first pieces here.
    text.clear();
    if (!reader().read("STRING", text))
        return false;
    text = from_latin1(text);
    return true;
}

// Answers 0 without copying when there is no handle or nothing to copy.
long give(const std::string& data, sysmem_handle handle) {
    return handle && !data.empty() ? sysmem_ptrandhand(data.data(), handle, data.size()) : 0;
}

long get_text(sysmem_handle handle) {
    std::string text;
    return reader().works() && read_text(text) ? give(text, handle) : -1;
}

long get_image(sysmem_handle handle) {
    std::string data;
    // What the keeper or a text editor of this program holds is text, so there is no image to look
    // for.
    if (!reader().works() || keeper().get() || copied_in_editor() || reader().owner() == None ||
        !reader().read("TARGETS", data))
        return -1;
    const auto* const offered = (const Atom*)data.data();
    const auto* const end = offered + data.size() / sizeof(Atom);
    // The order here decides, not the other program's: one that offers GIF and PNG is asked for
    // PNG.
    for (const char* type : {"image/png", "image/jpeg", "image/gif"})
        if (std::find(offered, end, reader().atom(type)) != end) {
            data.clear();
            // Without a handle the caller only learns whether there is an image: it gets 0, and
            // nothing is fetched.
            return !handle || reader().read(type, data) ? give(data, handle) : -1;
        }
    return -1;
}

long put_text(const char* text, long length) {
    return keeper().put({text, (size_t)length}) ? 0 : -1;
}

long count_changes() {
    return reader().works() ? reader().countChanges() : 0;
}

void hand_over() {
    if (!reader().works())
        return;
    // The keeper takes over the editor's text first, because handOver() passes on only what the
    // keeper itself owns.
    if (copied_in_editor())
        keeper().put(juce::SystemClipboard::getTextFromClipboard().toStdString());
    keeper().handOver();
}

} // namespace

void desktopclipboard_init() {
    // Without a display the entries keep the functions they had.
    if (!getenv("DISPLAY"))
        return;
    g_desktop.getclipboardtext = get_text;
    g_desktop.getclipboardimage = get_image;
    g_desktop.putclipboardtext = put_text;
    g_desktop.clipboardchanges = count_changes;
    g_desktop.handoverclipboard = hand_over;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

// node.script FILE ARGUMENTS: runs a script beside the program, with nodejs.
//
// Each line that the script prints leaves the left outlet as a message, and each message that comes
// in is a line of the script's input. Its errors go to the console. The right outlet tells
// "started", and "ended" with the exit code.
#include "../places.h"
#include "zub.h"

#include <algorithm>
#include <cerrno>
#include <condition_variable>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <memory>
#include <mutex>
#include <poll.h>
#include <set>
#include <spawn.h>
#include <string>
#include <string_view>
#include <sys/eventfd.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>
#include <utility>
#include <vector>

namespace {

// --- The script's process, and the thread that reads what it prints

struct Event {
    // ENDED comes last for a process, and only then does code mean something. The other kinds
    // carry a line without its newline.
    enum Kind { PRINTED, COMPLAINED, ENDED } kind;
    std::string line;
    int code = 0;
};

// That wait: then the script does, too.
constexpr size_t most_events = 10000;
// 16777216 bytes. Added up over the waiting events, it makes isFull true and reading pauses. For a
// single unfinished line it is where add begins to cut.
constexpr size_t most_bytes = 1 << 24; // of all their lines, and of each

// Held by shared pointers: one in the thread that start makes, others in the boxes. So it outlives
// a box that is freed while the script runs, and its descriptors stay open until the thread is
// done. The readers belong to that thread alone and need no lock. What comes after the mutex is
// also used by the boxes' threads.
class Process : public std::enable_shared_from_this<Process> {
public:
    // Null when there is no process, with `errno`. `news` is set when events wait.
    static std::shared_ptr<Process> start(const std::string& file, const std::string& folder,
                                          const std::vector<std::string>& arguments, qelem* news);
    static std::shared_ptr<Process> find(pid_t id); // null when it ends

    void write(std::string_view line); // any thread. Never waits
    std::vector<Event> take();         // all that wait
    void end(bool forget);             // soon: it is asked first. Forgotten, it tells nothing more
    // `news` belongs to the object that hears of the process. When an edit makes that object anew,
    // the new one takes over, before or after the former one leaves.
    void takeOver(qelem* next);
    bool leave(qelem* former); // false: another one has it
    bool isLeft();
    pid_t getId() const { return process; }
    const std::vector<std::string>& getArguments() const { return arguments; }
    static void end_all(); // waits for that
    ~Process();

private:
    // from turns to -1 when the pipe is closed. poll skips negative descriptors, so a closed
    // reader needs no special case in watch.
    struct Reader {
        int from;
        Event::Kind kind;
        std::string begun; // an unfinished line
    };

    void run();
    bool watch();
    void read(Reader& reader, long most);
    void add(Reader& reader, std::string_view text);
    bool isFull() const { return events.size() >= most_events || bytes >= most_bytes; }
    void flush();
    int finish();
    void tell(Event event);
    void wake() const;

    // Also the number of the script's process group, which is why finish can signal -process. It
    // isn't changed after start.
    pid_t process = -1;
    std::vector<std::string> arguments;
    int handle = -1; // readable once the process has ended
    // An eventfd that gets the thread out of poll when another thread has changed what it should
    // wait for.
    int woken = -1;
    Reader output{-1, Event::PRINTED, {}}, errors{-1, Event::COMPLAINED, {}};

    std::mutex lock;       // guards all below
    qelem* news = nullptr; // null for a moment while an edit makes the box anew
    // -1 once the script has stopped listening or is being ended. Lines written after that are
    // dropped.
    int input = -1;
    std::string unwritten; // what the pipe has no room for yet
    std::vector<Event> events;
    size_t bytes = 0; // of their lines
    bool ending = false, forgotten = false;
};

// Never freed: the threads may still end while the program leaves.
std::mutex& s_lock = *new std::mutex; // guards the set
// Notified when a process leaves the set. end_all waits on it, since the threads are detached and
// can't be joined.
std::condition_variable& s_fewer = *new std::condition_variable;
// Plain pointers, yet none dangles: a thread takes its process out before it lets go of its own
// shared pointer.
std::set<Process*>& s_running = *new std::set<Process*>;

// True when it worked. O_CLOEXEC keeps these ends out of other programs started meanwhile, which
// would otherwise hold the pipes open.
bool make_pipe(int (&ends)[2]) {
    return !pipe2(ends, O_CLOEXEC);
}

// Skips negative descriptors, so callers may pass ends that were never opened.
void close_all(std::initializer_list<int> descriptors) {
    for (const int each : descriptors)
        if (each >= 0)
            close(each);
}

// The kernel ends it with this program, however that ends. In a group of its own, so that its
// children go with it.
pid_t spawn(const std::string& file, const std::string& folder,
            const std::vector<std::string>& arguments, int in, int out, int err) {
    // setpriv replaces itself with nodejs, so the process number stays the same. Linux sends the
    // parent-death signal when the thread that spawned the child ends, so spawn must not be called
    // from a short-lived thread. A missing nodejs is noticed only after the spawn has succeeded:
    // it arrives as a complaint and an exit code.
    std::vector<std::string> texts = {"setpriv", "--pdeathsig", "KILL", "nodejs", file};
    texts.insert(texts.end(), arguments.begin(), arguments.end());
    std::vector<char*> words;
    for (std::string& each : texts)
        words.push_back(each.data());
    // The array has to end with a null. It points into the strings of texts, which therefore must
    // not change or go away before the spawn.
    words.push_back(nullptr);

    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    // The copies made by dup2 don't have the close-on-exec flag, so these three stay open in the
    // script. Everything from 3 up is closed after that, not before, as the pipe ends are still
    // needed for the copying.
    posix_spawn_file_actions_adddup2(&files, in, 0);
    posix_spawn_file_actions_adddup2(&files, out, 1);
    posix_spawn_file_actions_adddup2(&files, err, 2);
    posix_spawn_file_actions_addclosefrom_np(&files, 3);
    posix_spawn_file_actions_addchdir_np(&files, folder.c_str());
    posix_spawnattr_t attributes;
    posix_spawnattr_init(&attributes);
    // Ignored and blocked signals survive an exec. Without this reset the script would inherit
    // whatever this program ignores or blocks, perhaps the SIGTERM that finish sends.
    sigset_t all, none;
    sigfillset(&all);
    sigemptyset(&none);
    posix_spawnattr_setsigdefault(&attributes, &all);
    posix_spawnattr_setsigmask(&attributes, &none);
    // Zero makes the child the leader of a new group with its own process number.
    posix_spawnattr_setpgroup(&attributes, 0);
    posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGDEF | POSIX_SPAWN_SETSIGMASK |
                                              POSIX_SPAWN_SETPGROUP);
    pid_t child = -1;
    const int failed = posix_spawnp(&child, words[0], &files, &attributes, words.data(), environ);
    posix_spawn_file_actions_destroy(&files);
    posix_spawnattr_destroy(&attributes);
    // posix_spawnp returns its error and needn't set errno, which is where the callers of start
    // look.
    errno = failed;
    return failed ? -1 : child;
}

// Makes the pipes, spawns the script, fills in a Process and only then starts its thread, so that
// the thread finds each field set.
std::shared_ptr<Process> Process::start(const std::string& file, const std::string& folder,
                                        const std::vector<std::string>& arguments, qelem* news) {
    int in[2] = {-1, -1}, out[2] = {-1, -1}, err[2] = {-1, -1};
    const int woken = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    // Stops at the first step that fails. Pipes that weren't reached keep their -1 and are skipped
    // when closing.
    const pid_t child = woken >= 0 && make_pipe(in) && make_pipe(out) && make_pipe(err)
                            ? spawn(file, folder, arguments, in[0], out[1], err[1])
                            : -1;
    // Closing may change errno, so the reason is kept aside and put back.
    const int failed = errno;
    // The script has its own copies of these. If this program kept the writing ends open, reading
    // would never come to the end of the output.
    close_all({in[0], out[1], err[1]});
    if (child < 0) {
        close_all({in[1], out[0], err[0], woken});
        errno = failed;
        return nullptr;
    }
    auto made = std::make_shared<Process>();
    made->process = child;
    made->arguments = arguments;
    made->handle = (int)syscall(SYS_pidfd_open, child, 0);
    made->woken = woken;
    made->news = news;
    made->input = in[1];
    made->output.from = out[0];
    made->errors.from = err[0];
    // The thread must not get stuck in a read or write, or it would miss a call to end. The
    // script's own ends stay as they were, since the two ends of a pipe have separate flags.
    for (const int each : {in[1], out[0], err[0]})
        fcntl(each, F_SETFL, O_NONBLOCK);
    {
        // Before the thread starts: a script that ends at once could otherwise be erased before it
        // was inserted. Its pointer would then stay in the set, and end_all would wait forever.
        std::lock_guard hold(s_lock);
        s_running.insert(made.get());
    }
    // The captured pointer keeps the process alive while run works, even when no box holds it any
    // more.
    std::thread([made] {
        made->run();
        std::lock_guard hold(s_lock);
        s_running.erase(made.get());
        s_fewer.notify_all();
    }).detach();
    return made;
}

// Needs no lock: the last owner is gone, and so is the thread's use of it. Descriptors that were
// closed earlier are -1 by now.
Process::~Process() {
    close_all({input, output.from, errors.from, woken, handle});
}

// Several calls before the thread looks add up to one waking. The result may be ignored: the write
// would block only if the counter were nearly at its limit, and then the thread is being woken
// anyway.
void Process::wake() const {
    const uint64_t one = 1;
    [[maybe_unused]] const ssize_t written = ::write(woken, &one, sizeof one);
}

// Only queues the line; the thread passes it on in flush. After end, or once the script has closed
// its input, the line is dropped.
void Process::write(std::string_view line) {
    std::lock_guard hold(lock);
    if (ending || input < 0)
        return;
    unwritten.append(line);
    unwritten += '\n';
    // The thread may be asleep in poll without watching the input, as it does that only while
    // something is unwritten.
    wake();
}

// Holds the lock.
void Process::flush() {
    while (!unwritten.empty() && input >= 0) {
        const ssize_t count = ::write(input, unwritten.data(), unwritten.size());
        if (count >= 0) {
            // A pipe may take just a part. With room for 65536 of 100000 bytes, 34464 stay here,
            // the next write gives EAGAIN, and watch waits for room.
            unwritten.erase(0, count);
        } else if (errno == EAGAIN) {
            return;
        } else if (errno != EINTR) { // it doesn't listen any more
            // Clearing the text as well keeps watch from waiting for room in a pipe that is
            // closed.
            unwritten.clear();
            close(std::exchange(input, -1));
        }
    }
}

// Queues the event even when no box listens at the moment; takeOver then announces what has
// gathered. After a forgetting end nothing is queued.
void Process::tell(Event event) {
    std::lock_guard hold(lock);
    if (forgotten)
        return;
    bytes += event.line.size();
    events.push_back(std::move(event));
    if (news)
        qelem_set(news);
}

// Empties the queue in one go. If it was full, the thread has stopped watching the script's output
// and must be woken to start again. It can't look too early, as it needs the same lock.
std::vector<Event> Process::take() {
    std::lock_guard hold(lock);
    if (isFull())
        wake();
    bytes = 0;
    return std::exchange(events, {});
}

// Both flags only ever go on, so a later end(false) doesn't undo the forgetting. The thread sees
// ending before it flushes, so lines still unwritten are not sent.
void Process::end(bool forget) {
    std::lock_guard hold(lock);
    forgotten |= forget;
    ending = true;
    wake();
}

// Takes s_lock first and then the lock of each process, as find does. Code that holds a process's
// lock must not ask for s_lock, or the two could block each other. The wait releases s_lock, which
// the threads need to take themselves out.
void Process::end_all() {
    std::unique_lock hold(s_lock);
    for (Process* const each : s_running)
        each->end(true);
    s_fewer.wait(hold, [] { return s_running.empty(); });
}

// Turns a process number back into shared ownership. A process that has been told to end counts as
// gone, so no box takes up one that is about to stop.
std::shared_ptr<Process> Process::find(pid_t id) {
    std::lock_guard hold(s_lock);
    for (Process* const each : s_running)
        if (each->process == id)
            if (std::shared_ptr<Process> found = each->weak_from_this().lock()) {
                // Declared after found, so it unlocks before that pointer is released.
                std::lock_guard holdit(found->lock);
                return found->ending ? nullptr : found;
            }
    return nullptr;
}

void Process::takeOver(qelem* next) {
    std::lock_guard hold(lock);
    news = next;
    // Events told while news was null have set no qelem, so the new box would not hear of them
    // until the next one came.
    if (!events.empty())
        qelem_set(news);
}

// Under the lock that tell takes, so once this returns the former qelem can be freed: the thread
// won't set it again.
bool Process::leave(qelem* former) {
    std::lock_guard hold(lock);
    if (news != former)
        return false;
    news = nullptr;
    return true;
}

bool Process::isLeft() {
    std::lock_guard hold(lock);
    return !news;
}

// To the line that has begun, as far as that has room.
void Process::add(Reader& reader, std::string_view text) {
    // begun never grows beyond most_bytes, so this can't wrap around. With 16777210 bytes held and
    // 10 more coming, room is 6: six are kept and the complaint is told. The next piece finds no
    // room and adds nothing, without a second complaint.
    const size_t room = most_bytes - reader.begun.size();
    reader.begun.append(text, 0, room);
    // Also when the text just fills the room: afterwards room is 0, and a later cut would go
    // untold.
    if (room && text.size() >= room)
        tell({Event::COMPLAINED, "a line is too long: the rest of it is left out"});
}

// One piece after the other, until it has come to so many bytes.
void Process::read(Reader& reader, long most) {
    // With most at 1 this reads a single piece. With 65536 it goes on for four full pieces, or
    // more when they are smaller, unless the pipe runs dry first.
    char piece[16384];
    ssize_t count = 0;
    for (; most > 0 && (count = ::read(reader.from, piece, sizeof piece)) > 0; most -= count) {
        std::string_view rest(piece, count);
        for (size_t end; (end = rest.find('\n')) != std::string_view::npos;
             rest.remove_prefix(end + 1)) {
            // From "ab\ncd" the line "ab" is told and begun is emptied, then "cd" waits there for
            // its newline. Empty lines are told, too.
            add(reader, rest.substr(0, end));
            tell({reader.kind, std::exchange(reader.begun, {})});
        }
        add(reader, rest);
    }
    // The pipe is still open here: either enough has been read for now, or there is nothing to
    // read at the moment. Otherwise it has come to its end or failed.
    if (count > 0 || (count < 0 && (errno == EAGAIN || errno == EINTR)))
        return;
    close(std::exchange(reader.from, -1));
    // A last line without a newline counts as well.
    if (!reader.begun.empty())
        tell({reader.kind, std::exchange(reader.begun, {})});
}

// Waits for something to do. False once the process has ended, or has to.
bool Process::watch() {
    // The order matters, as the code below uses the indexes: waking, end of the process, room in
    // the input, output, errors. Those at -1 are ignored by poll unless they are filled in.
    pollfd watched[] = {{woken, POLLIN, 0},
                        {handle, POLLIN, 0},
                        {-1, POLLOUT, 0},
                        {-1, POLLIN, 0},
                        {-1, POLLIN, 0}};
    {
        std::lock_guard hold(lock);
        if (ending)
            return false;
        flush();
        // Only while something is left over. A pipe with room is always ready for writing, so poll
        // would return at once, again and again.
        if (!unwritten.empty())
            watched[2].fd = input;
        // While the box is behind, the output isn't read. The pipes fill up and the script has to
        // wait in its writes, until take wakes this thread.
        if (!isFull()) {
            watched[3].fd = output.from;
            watched[4].fd = errors.from;
        }
    }
    if (poll(watched, std::size(watched), -1) < 0)
        return true;
    // Sets the counter back to zero; otherwise poll would find it readable each time and never
    // sleep.
    if (uint64_t count; watched[0].revents) [[maybe_unused]]
        const ssize_t taken = ::read(woken, &count, sizeof count);
    // After the end, one pipe's capacity holds all that the script itself can have left. Waiting
    // for the end of the pipe could take forever if a child still has it open. This last reading
    // happens even when the queue is full.
    const bool ended = watched[1].revents;
    for (Reader* const each : {&output, &errors})
        if (ended && each->from >= 0) // what it has left. Its children may still print
            read(*each, fcntl(each->from, F_GETPIPE_SZ));
        else if (watched[each == &output ? 3 : 4].revents)
            read(*each, 1); // then look again whether it has to end
    return !ended;
}

void Process::run() {
    while (watch()) {
    }
    // finish has ended the group before this is queued, and nothing is read after it, so it is the
    // last event.
    tell({Event::ENDED, {}, finish()});
}

// Asks a script that still runs by closing its input and sending SIGTERM, and gives it 500
// milliseconds. Then it kills the group and collects the exit status.
int Process::finish() {
    pollfd ended = {handle, POLLIN, 0};
    if (!poll(&ended, 1, 0)) {
        {
            // write looks at input from other threads.
            std::lock_guard hold(lock);
            close_all({std::exchange(input, -1)});
        }
        kill(-process, SIGTERM);
        poll(&ended, 1, 500);
    }
    // Before waitpid: until the process has been collected, its number can't be given to another,
    // so the signal can't hit a stranger's group.
    kill(-process, SIGKILL); // and what it has left behind
    int status = 0;
    while (waitpid(process, &status, 0) < 0 && errno == EINTR) {
    }
    // An exit with 3 gives 3. A script ended by a signal gives 128 more than its number, as shells
    // do: 143 for SIGTERM, 137 for SIGKILL.
    return WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
}

// --- The object

struct node_script {
    // object_alloc runs no constructors, so the C++ members are pointers, made in node_script_new
    // and deleted in node_script_free.
    object ob;
    outlet *printed, *state;
    qelem* news;
    symbol* file;
    std::vector<atom>* args;
    std::shared_ptr<Process>* process;
    std::mutex* lock; // guards these two, for messages of any thread
    // Turns off when the box handles the ENDED event, which may be a little after the process has
    // gone.
    int64_t running;
    int64_t autostart;
    bool kept;     // another box may go on with the process
    bool unlogged; // the user knows that the log can't be written
};

zubclass* s_class;

// A copy, so the process stays alive for the caller even if the box gets another one meanwhile,
// and the lock isn't held during the call.
std::shared_ptr<Process> process_of(node_script* x) {
    std::lock_guard hold(*x->lock);
    return *x->process;
}

std::vector<atom> args_of(node_script* x) {
    std::lock_guard hold(*x->lock);
    return *x->args;
}

void set_running(node_script* x, bool on) {
    x->running = on;
    object_attr_touch(x, gensym("running"));
}

// Gives an empty string for no atoms or when the conversion fails. The buffer from atom_gettext is
// freed here, after copying.
std::string text_of(long count, const atom* atoms, long options) {
    long size = 0;
    char* text = nullptr;
    if (count < 1 || atom_gettext(count, atoms, &size, &text, options | ATOM_GETTEXT_EXACT) ||
        !text)
        return {};
    std::string copy = text;
    sysmem_freeptr(text);
    return copy;
}

// Arguments go to the program one by one: no shell reads them.
std::vector<std::string> texts_of(const std::vector<atom>& atoms) {
    std::vector<std::string> texts;
    // One atom makes one argument, so a name with a space in it stays whole.
    for (const atom& each : atoms)
        texts.push_back(text_of(1, &each, ATOM_GETTEXT_SYM_NO_QUOTE | ATOM_GETTEXT_NO_ESCAPE));
    return texts;
}

// Finds the script, starts it in the script's own folder and announces it. Refuses while running
// is set, so a box has one running script at a time.
void node_script_start(node_script* x, const std::vector<std::string>& arguments) {
    char name[PATH_NAME_SIZE], path[PATH_NAME_SIZE], place[PATH_NAME_SIZE];
    t_pathid folder = 0;
    if (x->running)
        return object_error(x, "%s is running already", x->file->name);
    if (!*x->file->name)
        return object_error(x, "which script? Write its name behind node.script");
    if (!places_findfile(x, x->file, name, &folder) ||
        path_toabsolutesystempath(folder, name, path) ||
        path_toabsolutesystempath(folder, "", place))
        return object_error(x, "can't find the script %s", x->file->name);
    const auto started = Process::start(path, place, arguments, x->news);
    if (!started)
        return object_error(x, "can't start %s: %s", x->file->name, strerror(errno));
    {
        std::lock_guard hold(*x->lock);
        *x->process = started;
    }
    set_running(x, true);
    // Comes last, as what it causes may free the box.
    outlet_anything(x->state, gensym("started"), 0, nullptr);
}

void send_line(node_script* x, std::string& line) {
    atombuf* message = atombuf_new(0, nullptr);
    char* text = line.data();
    atombuf_text_flags(&message, &text, (long)line.size(),
                       ATOMTEXT_PLAIN_COMMA | ATOMTEXT_PLAIN_SEMI);
    // The count is passed on as a short: 40000 atoms would turn into -25536.
    if (message && message->count > INT16_MAX)
        object_error(x, "message too long: %ld atoms", (long)message->count);
    else if (message && message->count)
        outlet_atoms(x->printed, (short)message->count, message->atoms);
    if (message)
        atombuf_free(message);
}

// As the preferences have it: otherwise beside the script, named after it.
void write_log(node_script* x, const std::vector<Event>& events) {
    void* const zub = gensym("zub")->thing;
    if (!zub || !object_attr_getlong(zub, gensym("n4z_debug_log_enabled")))
        return;
    char script[PATH_NAME_SIZE], path[PATH_NAME_SIZE];
    t_pathid folder = 0, chosen = 0;
    if (!places_findfile(x, x->file, script, &folder))
        return;
    // The chosen folder replaces the script's only if it can be found.
    if (places_findfolder(x, object_attr_getsym(zub, gensym("n4z_debug_log_folder"))->name,
                          &chosen))
        folder = chosen;
    std::string name = object_attr_getsym(zub, gensym("n4z_debug_log_name"))->name;
    if (name.empty())
        name = std::string(script) + ".log";
    // If the path can't be made, fopen isn't called, and the message below would otherwise tell of
    // some older failure.
    errno = 0;
    FILE* const log =
        path_toabsolutesystempath(folder, name.c_str(), path) ? nullptr : fopen(path, "ae");
    if (!log) {
        // Tells of the trouble once, not for every batch of lines. A log that opens again resets
        // this.
        if (!std::exchange(x->unlogged, true))
            object_error(x, "can't write the log %s: %s", name.c_str(), strerror(errno));
        return;
    }
    x->unlogged = false;
    for (const Event& each : events)
        if (each.kind != Event::ENDED)
            fprintf(log, "%s\n", each.line.c_str());
    fclose(log);
}

// Called through the qelem that the thread sets. Its own pointer to the process and the events it
// has taken stay valid even if a message it sends frees the box.
void node_script_news(node_script* x) {
    const std::shared_ptr<Process> from = process_of(x);
    if (!from)
        return;
    std::vector<Event> events = from->take();
    write_log(x, events);
    outlet_send sends;
    outlet_sends_begin(&sends, x->printed);
    for (Event& each : events) {
        if (!sends.from) // what it sent has freed it
            break;
        if (each.kind == Event::PRINTED) {
            send_line(x, each.line);
        } else if (each.kind == Event::COMPLAINED) {
            object_error(x, "%s", each.line.c_str());
        } else {
            // Before "ended" leaves, so that what this causes finds a box that can start again.
            set_running(x, false);
            atom code;
            atom_setlong(&code, each.code);
            outlet_anything(x->state, gensym("ended"), 1, &code);
        }
    }
    outlet_sends_end(&sends);
}

// "start a b" uses a and b for this run only; a plain "start" takes the stored arguments. Stopping
// doesn't forget the process, so its "ended" still comes.
void do_script(node_script* x, symbol*, long count, atom* atoms) {
    const symbol* const what = count > 0 ? atom_getsym(atoms) : gensym("");
    if (!strcmp(what->name, "start")) {
        node_script_start(x,
                          texts_of(count > 1 ? std::vector(atoms + 1, atoms + count) : args_of(x)));
    } else if (!strcmp(what->name, "stop")) {
        if (const auto process = process_of(x))
            process->end(false);
    } else {
        object_error(x, "script: start or stop, not %s", what->name);
    }
}

// Messages may come on any thread, while node_script_start reads and sets running without a lock.
void node_script_script(node_script* x, symbol*, long count, atom* atoms) {
    defer(x, (method)do_script, nullptr, count, atoms);
}

// A line stays one, whatever a name holds.
void write_message(node_script* x, std::string line) {
    for (char& each : line)
        if (each == '\n' || each == '\r')
            each = ' ';
    if (const auto process = process_of(x))
        process->write(line);
}

void node_script_anything(node_script* x, symbol* selector, long count, atom* atoms) {
    atom first;
    atom_setsym(&first, selector);
    std::string line = text_of(1, &first, 0);
    if (count > 0)
        line += ' ' + text_of(count, atoms, 0);
    write_message(x, line);
}

void node_script_list(node_script* x, symbol*, long count, atom* atoms) {
    write_message(x, text_of(count, atoms, 0));
}

void node_script_int(node_script* x, long value) {
    atom a;
    atom_setlong(&a, value);
    node_script_list(x, nullptr, 1, &a);
}

void node_script_float(node_script* x, double value) {
    atom a;
    atom_setfloat(&a, value);
    node_script_list(x, nullptr, 1, &a);
}

void node_script_loadbang(node_script* x) {
    // takeprogress may already have given the box a running process.
    if (x->autostart && !x->running)
        node_script_start(x, texts_of(args_of(x)));
}

void node_script_fileusage(node_script* x, void* collector) {
    char name[PATH_NAME_SIZE];
    t_pathid folder = 0;
    if (*x->file->name && places_findfile(x, x->file, name, &folder))
        fileusage_addfile(collector, 0, name, folder);
}

void node_script_assist(node_script*, void*, long kind, long index, char* text) {
    strncpy_zero(text,
                 kind == ASSIST_INLET ? "script start, script stop, Lines for the Script"
                 : index              ? "started, ended"
                                      : "What the Script Prints",
                 512);
}

// Files say so with an empty word when there are none any more.
long set_args(node_script* x, void*, long count, atom* atoms) {
    const bool none =
        count < 1 || (count == 1 && atoms->type == ATYPE_SYM && !*atom_getsym(atoms)->name);
    std::lock_guard hold(*x->lock);
    // With none, the range is empty and the stored arguments are cleared.
    x->args->assign(atoms, atoms + (none ? 0 : count));
    return KERR_NONE;
}

long get_args(node_script* x, void*, long* count, atom** atoms) {
    char made = 0;
    const std::vector<atom> args = args_of(x);
    const long wanted = (long)args.size();
    // Asks for at least one atom, so that an empty list also gets an array; the count is then set
    // to 0.
    if (const long failed = atom_alloc_array(std::max(wanted, 1L), count, atoms, &made))
        return failed;
    *count = std::min(*count, wanted);
    std::copy_n(args.begin(), *count, *atoms);
    return KERR_NONE;
}

// --- Going on: the process stays when the box is packed, and begins again when undo brings it back

void node_script_appendprogress(node_script* x, _dictionary* d) {
    // Notes the process's number and the arguments it was really started with, which may differ
    // from the stored ones after a "start" with its own.
    const auto process = process_of(x);
    if (!process || !x->running)
        return;
    std::vector<atom> arguments;
    for (const std::string& each : process->getArguments())
        atom_setsym(&arguments.emplace_back(), gensym(each.c_str()));
    dictionary_appendlong(d, gensym("process"), process->getId());
    dictionary_appendatoms(d, gensym("arguments"), (long)arguments.size(), arguments.data());
    // Makes node_script_free put off the ending, so that a new box has time to take over.
    x->kept = true;
}

// Joins the process if it still runs, otherwise starts the script again with the noted arguments.
void node_script_takeprogress(node_script* x, _dictionary* d) {
    long id = 0, count = 0;
    atom* atoms = nullptr;
    if (dictionary_getlong(d, gensym("process"), &id))
        return;
    const auto process = Process::find((pid_t)id);
    if (!process) {
        dictionary_getatoms(d, gensym("arguments"), &count, &atoms);
        return node_script_start(x, texts_of({atoms, atoms + count}));
    }
    {
        std::lock_guard hold(*x->lock);
        *x->process = process;
    }
    set_running(x, true);
    // After the box has its pointer: this may set the qelem, and node_script_news does nothing
    // without a process.
    process->takeOver(x->news);
}

// The old box is gone by now, so the process is looked up by its number. If another box has taken
// over, news is set again and the process goes on.
void end_if_left(void*, symbol*, long, atom* id) {
    const auto process = Process::find((pid_t)atom_getlong(id));
    if (process && process->isLeft())
        process->end(true);
}

void node_script_free(node_script* x) {
    const auto process = process_of(x);
    // False when a new box already has the process: then this one must not end it. It also has to
    // come before qelem_free, as the thread could otherwise set a freed qelem.
    if (process && process->leave(x->news)) {
        atom id;
        atom_setlong(&id, process->getId());
        if (x->kept)
            defer_low(nullptr, (method)end_if_left, nullptr, 1, &id);
        else
            process->end(true);
    }
    qelem_free(x->news);
    delete x->process;
    delete x->args;
    delete x->lock;
}

void* node_script_new(symbol*, long count, atom* atoms) {
    auto* const x = (node_script*)object_alloc(s_class);
    if (!x)
        return nullptr;
    // Made before the attributes are read, since set_args uses the lock and the vector.
    x->args = new std::vector<atom>;
    x->process = new std::shared_ptr<Process>;
    x->lock = new std::mutex;
    x->news = qelem_new(x, (method)node_script_news);
    // Outlets are made from right to left, so this first one is the right outlet.
    x->state = outlet_new(x, nullptr);
    x->printed = outlet_new(x, nullptr);
    x->file = gensym("");
    // Counts what stands before the first attribute. For "a.js x y @autostart 1" it is 3: the file
    // is a.js, and x and y are the arguments.
    const long plain = attr_args_offset((short)count, atoms);
    atom_arg_getsym(&x->file, 0, plain, atoms);
    if (plain > 1)
        x->args->assign(atoms + 1, atoms + plain);
    // After the typed arguments, so an @args attribute replaces them.
    attr_args_process(x, (short)count, atoms);
    return x;
}

} // namespace

void ext_main(void*) {
    zubclass* const c = class_new("node.script", (method)node_script_new, (method)node_script_free,
                                  sizeof(node_script), nullptr, ATYPE_GIMME, 0);
    class_addmethod(c, (method)node_script_script, "script", ATYPE_GIMME, 0);
    class_addmethod(c, (method)node_script_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)node_script_float, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)node_script_list, "list", ATYPE_GIMME, 0);
    class_addmethod(c, (method)node_script_anything, "anything", ATYPE_GIMME, 0);
    class_addmethod(c, (method)node_script_loadbang, "loadbang", ATYPE_CANT, 0);
    class_addmethod(c, (method)node_script_fileusage, "fileusage", ATYPE_CANT, 0);
    class_addmethod(c, (method)node_script_appendprogress, "appendprogress", ATYPE_CANT, 0);
    class_addmethod(c, (method)node_script_takeprogress, "takeprogress", ATYPE_CANT, 0);
    class_addmethod(c, (method)node_script_assist, "assist", ATYPE_CANT, 0);

    // Can't be set from outside: it follows the process, through set_running.
    class_addattr(c, attr_offset_new("running", gensym("long"), ATTR_FLAG_NOSET, nullptr, nullptr,
                                     offsetof(node_script, running)));
    class_attr_addattr_parse(c, "running", "category", gensym("symbol"), 0, "Behavior");
    class_attr_addattr_parse(c, "running", "label", gensym("symbol"), 0, "Running");
    class_addattr(c, attr_offset_new("autostart", gensym("long"), 0, nullptr, nullptr,
                                     offsetof(node_script, autostart)));
    class_attr_addattr_parse(c, "autostart", "category", gensym("symbol"), 0, "Behavior");
    class_attr_addattr_parse(c, "autostart", "label", gensym("symbol"), 0,
                             "\"Start When the Patcher Opens\"");
    class_attr_addattr_parse(c, "autostart", "style", gensym("symbol"), 0, "onoff");
    class_attr_addattr_parse(c, "autostart", "save", gensym("long"), 0, "2");
    class_attr_addattr_parse(c, "autostart", "default", gensym("long"), 0, "0");
    // Has its own methods because the vector may only be touched under the lock.
    class_addattr(c, attribute_new("args", gensym("atom"), 0, (method)get_args, (method)set_args));
    class_attr_addattr_parse(c, "args", "category", gensym("symbol"), 0, "Behavior");
    class_attr_addattr_parse(c, "args", "label", gensym("symbol"), 0, "Arguments");
    class_attr_addattr_parse(c, "args", "save", gensym("long"), 0, "2");
    class_register(gensym("box"), c);
    s_class = c;
    // So that at quitting the scripts are ended, and their threads done with them, before the
    // program goes on.
    quittask_install((method)Process::end_all, nullptr);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

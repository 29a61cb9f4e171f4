/*
 * Puts threads, keys, mutexes and conditions of the POSIX library behind opaque handles, and adds
 * a recursive lock built on a futex and two kinds of read-write lock. A systhread pointer is the
 * pthread_t itself, so there is no record to free; a thread's tid and wanted priority sit in a
 * table under one mutex. A thread made here passes through run_thread, which completes its table
 * entry, applies its priority and sets its floating-point mode before the caller's function runs.
 * systhread_init has to be called on the main thread, because the main-thread checks compare with
 * the id it stores. Read-write locks carry a table of functions, chosen when they are made,
 * through which their calls go.
 */
#include "system/systhread.h"

#include "kernel/checks.h"
#include "kernel/text/wholechars.h"
#include "zub/outlet.h"
#include "zub/post.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cerrno>
#include <cmath>
#include <cstring>
#include <ctime>
#include <linux/futex.h>
#include <mutex>
#include <new>
#include <pthread.h>
#include <sched.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <unistd.h>
#include <unordered_map>
#if defined(__x86_64__)
#include <xmmintrin.h>
#endif

namespace {

// Zero until systhread_init has run, which is how systhread_isstarted can tell. Nothing else is
// published through it, so relaxed loads are enough.
std::atomic<pthread_t> s_main_thread{};

// Read on the road of every message, so they sit in the part of the thread's memory that needs no
// call to reach.
__attribute__((tls_model("initial-exec"))) thread_local bool t_timer = false;
// A count and not a flag, so that pairs of begin and end may nest: after two begins and one end
// the thread still counts as an audio thread.
__attribute__((tls_model("initial-exec"))) thread_local int t_audio_marks = 0;

pthread_t native(systhread* thread) {
    return reinterpret_cast<pthread_t>(thread);
}

// Normal threads have a single priority here. So the value that was asked for is remembered, and
// turned into the thread's nice value where the system allows that.
struct thread_info {
    pid_t tid = 0; // 0 until the thread has said who it is
    int priority = 0;
};

struct thread_table {
    std::mutex lock; // guards the members below
    std::unordered_map<pthread_t, thread_info> threads;
};

thread_table& threads() {
    static auto* table = new thread_table; // outlives every thread
    return *table;
}

// introduce_self keeps one of these per thread, and its destructor runs when the thread ends. A
// stale entry would be dangerous, as the system reuses both pthread_t values and tids: a later
// setpriority could hit a stranger.
struct forget_at_exit {
    ~forget_at_exit() {
        std::lock_guard hold(threads().lock);
        threads().threads.erase(pthread_self());
    }
};

// Nice values run the other way round and reach from -20 to 19, hence the two scales: priority 30
// gives -20, 15 gives -10, and -30 gives 19. The result is ignored because raising a thread
// usually needs a privilege; the wish stays in the table all the same. With a tid of 0 setpriority
// would change the calling thread, so nothing is done until the tid is known. Callers hold the
// table's lock.
void apply_nice(const thread_info& info) {
    if (info.tid != 0)
        setpriority(PRIO_PROCESS, info.tid,
                    info.priority < 0 ? -info.priority * 19 / 30 : -info.priority * 20 / 30);
}

void introduce_self() {
    thread_local forget_at_exit forget;
    (void)forget;
    std::lock_guard hold(threads().lock);
    thread_info& info = threads().threads[pthread_self()];
    // setpriority wants the kernel's thread id, which a pthread_t doesn't give, so each thread has
    // to look up its own.
    info.tid = static_cast<pid_t>(syscall(SYS_gettid));
    if (info.priority != 0) // somebody was faster than the thread
        apply_nice(info);
}

// Lives on the heap, as systhread_create may return before the new thread has read it. Once
// pthread_create succeeds it belongs to run_thread.
struct thread_start {
    method entry;
    void* arg;
    int priority;
};

void* run_thread(void* data) {
    // Copied and freed before the entry runs, so that an entry which leaves through systhread_exit
    // leaks nothing.
    const thread_start start = *static_cast<thread_start*>(data);
    delete static_cast<thread_start*>(data);
    introduce_self();
    if (start.priority != 0)
        systhread_setpriority(systhread_self(), start.priority);
    systhread_eliminatedenormals();
    void* result = reinterpret_cast<void* (*)(void*)>(start.entry)(start.arg);
    // Looked at only now, because systhread_timerstacksetup may have set the mark while the entry
    // ran.
    if (t_timer)
        outlet_thread_destroy();
    return result;
}

double milliseconds_now() {
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return now.tv_sec * 1e3 + now.tv_nsec * 1e-6;
}

// One turn of waiting for another thread. It sleeps in the end: a real-time thread that only spun
// could keep the other one from ever running.
void wait_turn(int turn) {
    // Turns 0 to 99 only pause the processor, 100 to 119 yield, and from 120 on each turn sleeps
    // for 50 µs. Yielding alone isn't enough under real-time scheduling, since it doesn't let
    // threads of lower priority run.
    if (turn < 100) {
#if defined(__x86_64__)
        _mm_pause();
#endif
    } else if (turn < 120) {
        sched_yield();
    } else {
        const timespec nap = {0, 50'000};
        nanosleep(&nap, nullptr);
    }
}

} // namespace

void systhread_init(void) {
    s_main_thread = pthread_self();
}

// The unnamed arguments are ignored. Returns 0, -1 when there is no memory for the start record,
// or the error number of pthread_create. The thread is joinable, so its resources stay until
// somebody calls systhread_join or systhread_detach.
long systhread_create(method entry, void* arg, long, long priority, long, systhread** thread) {
    auto* start = new (std::nothrow) thread_start{entry, arg, static_cast<int>(priority)};
    if (start == nullptr)
        return -1;
    pthread_t created;
    // Held over the start, so that the new thread finds its entry.
    std::lock_guard hold(threads().lock);
    const int failed = pthread_create(&created, nullptr, run_thread, start);
    if (failed != 0) {
        // No thread came to life that could free the record.
        delete start;
        return failed;
    }
    // Replaces whatever an earlier thread with the same id may have left. The new thread fills in
    // its tid only after the lock is released, so this can't wipe it out.
    threads().threads[created] = {};
    // Written while the lock is held: the new thread can't get past introduce_self before, so its
    // entry function already finds the handle in place.
    if (thread != nullptr)
        *thread = reinterpret_cast<systhread*>(created);
    return 0;
}

long systhread_terminate(systhread*) {
    return 0;
}

void systhread_shutdown(void) {
}

void systhread_exit(long result) {
    pthread_exit(reinterpret_cast<void*>(result));
}

long systhread_join(systhread* thread, unsigned int* result) {
    if (thread == nullptr)
        return -1;
    void* value = nullptr;
    const int failed = pthread_join(native(thread), &value);
    // The value travels as a pointer and is cut to its lower 32 bits here, so systhread_exit(-1)
    // arrives as 4294967295.
    if (failed == 0 && result != nullptr)
        *result = static_cast<unsigned int>(reinterpret_cast<uintptr_t>(value));
    return failed;
}

long systhread_detach(systhread* thread) {
    return pthread_detach(native(thread));
}

systhread* systhread_self(void) {
    return reinterpret_cast<systhread*>(pthread_self());
}

long systhread_equal(systhread* a, systhread* b) {
    return pthread_equal(native(a), native(b)) != 0;
}

long systhread_set_name(const char* name) {
    char shortened[16]; // the system takes no more
    // Up to 15 bytes fit beside the closing zero. If the first 16 bytes hold no zero the name is
    // too long, and pthread_setname_np would refuse it instead of cutting it, so it is shortened
    // to at most 15 bytes first.
    size_t length = strnlen(name, sizeof shortened);
    if (length == sizeof shortened)
        length = whole_characters(name, sizeof shortened - 1);
    memcpy(shortened, name, length);
    shortened[length] = 0;
    return pthread_setname_np(pthread_self(), shortened);
}

// Positive values are milliseconds, negative ones microseconds: 5 sleeps for 5000 µs, -250 for 250
// µs. The negation is done unsigned because the smallest long has no positive counterpart.
void systhread_sleep(long n) {
    if (n == 0)
        return;
    const unsigned long microseconds =
        n > 0 ? static_cast<unsigned long>(n) * 1000 : 0UL - static_cast<unsigned long>(n);
    timespec left = {static_cast<time_t>(microseconds / 1'000'000),
                     static_cast<long>(microseconds % 1'000'000) * 1000};
    // A signal ends the sleep early; nanosleep then stores what is left in the same variable, so
    // the next turn sleeps only for the rest.
    while (nanosleep(&left, &left) != 0 && errno == EINTR)
        ;
}

// Takes -30 to 30 and clamps the rest. Where the thread's policy has a range of priorities, the
// value is spread over it: with 1 to 99, 0 becomes 50 and 30 becomes 99. Normal threads have no
// such range, so for them the wish goes into the table and becomes a nice value.
long systhread_setpriority(systhread* thread, int priority) {
    priority = std::clamp(priority, -30, 30);
    int policy;
    sched_param param;
    if (const int failed = pthread_getschedparam(native(thread), &policy, &param))
        return failed;
    const int lowest = sched_get_priority_min(policy), highest = sched_get_priority_max(policy);
    if (lowest != highest) {
        const double x = (priority + 30) / 60.0;
        param.sched_priority = static_cast<int>((1 - x) * lowest + x * highest);
        return pthread_setschedparam(native(thread), policy, &param);
    }
    // Gives threads that weren't made by systhread_create their tid. It has to come before the
    // lock below, since introduce_self takes the same lock and a std::mutex can't be taken twice.
    if (pthread_equal(native(thread), pthread_self()))
        introduce_self();
    std::lock_guard hold(threads().lock);
    // Makes an entry if there is none. Its tid is 0, so apply_nice does nothing and the value
    // waits until that thread introduces itself.
    thread_info& info = threads().threads[native(thread)];
    info.priority = priority;
    apply_nice(info);
    return 0;
}

// The way back from systhread_setpriority: with a range of 1 to 99, 50 gives x = 0.5 and so 0. For
// normal threads it returns the value that was asked for, even if the system refused the nice
// value, and 0 for a thread without an entry or when the system can't be asked.
long systhread_getpriority(systhread* thread) {
    int policy;
    sched_param param;
    if (pthread_getschedparam(native(thread), &policy, &param) != 0)
        return 0;
    const int lowest = sched_get_priority_min(policy), highest = sched_get_priority_max(policy);
    if (lowest != highest) {
        const double x = static_cast<double>(param.sched_priority - lowest) / (highest - lowest);
        return static_cast<long>(x * 30 - (1 - x) * 30);
    }
    std::lock_guard hold(threads().lock);
    const auto found = threads().threads.find(native(thread));
    return found == threads().threads.end() ? 0 : found->second.priority;
}

// The mode is part of the calling thread's processor state, so a call changes no other running
// thread. Arithmetic on denormal numbers can be many times slower than usual, which hurts where
// sound fades towards silence.
void systhread_eliminatedenormals(void) {
#if defined(__x86_64__)
    _mm_setcsr(_mm_getcsr() | 0x8040); // flush results to zero, take arguments as zero
#elif defined(__aarch64__)
    uint64_t control;
    __asm__ volatile("mrs %0, fpcr" : "=r"(control));
    __asm__ volatile("msr fpcr, %0" : : "r"(control | 1 << 24));
#endif
}

long systhread_ismainthread(void) {
    // Before systhread_init the stored id is 0, which matches no thread, so the answer is no
    // everywhere.
    return s_main_thread.load(std::memory_order_relaxed) == pthread_self();
}

bool systhread_isstarted() {
    return s_main_thread.load(std::memory_order_relaxed) != 0;
}

long systhread_istimerthread(void) {
    return t_timer;
}

long systhread_isaudiothread(void) {
    return t_audio_marks != 0;
}

void systhread_markasaudiothread_begin(void) {
    ++t_audio_marks;
}

void systhread_markasaudiothread_end(void) {
    --t_audio_marks;
}

void systhread_timerstacksetup(void) {
    // The main thread is never marked. For others the mark stays until they end, when run_thread
    // acts on it.
    if (!systhread_ismainthread())
        t_timer = true;
}

long systhread_getstacksize(void) {
    constexpr long usual = 8L << 20;
    if (systhread_ismainthread()) {
        // The main thread's stack grows up to the resource limit. It is asked for once, so a limit
        // changed later isn't noticed; a failed call, 0 or no limit at all count as 8 MB.
        static const long size = [] {
            rlimit limit;
            if (getrlimit(RLIMIT_STACK, &limit) != 0 || limit.rlim_cur == 0 ||
                limit.rlim_cur == RLIM_INFINITY)
                return usual;
            return static_cast<long>(limit.rlim_cur);
        }();
        return size;
    }
    pthread_attr_t attributes;
    size_t size = 0;
    if (pthread_getattr_np(pthread_self(), &attributes) == 0) {
        pthread_attr_getstacksize(&attributes, &size);
        pthread_attr_destroy(&attributes);
    }
    // Falls back to 512 KB when the system can't tell the size.
    return size != 0 ? static_cast<long>(size) : 512L << 10;
}

// Returns the lowest address the stack should reach, not its upper end: code compares its own
// position with it to stop a recursion in time. The answer is kept per thread.
void* systhread_getstackbase(void) {
    // Asking the system reads a file on the main thread.
    thread_local char* limit = nullptr;
    if (limit != nullptr)
        return limit;
    const long size = systhread_getstacksize();
    // Only a stand-by for when the system can't name the stack's bounds: the present frame then
    // counts as the top.
    char* top = static_cast<char*>(__builtin_frame_address(0));
    pthread_attr_t attributes;
    if (pthread_getattr_np(pthread_self(), &attributes) == 0) {
        void* bottom = nullptr;
        size_t mapped = 0;
        pthread_attr_getstack(&attributes, &bottom, &mapped);
        pthread_attr_destroy(&attributes);
        if (bottom != nullptr)
            top = static_cast<char*>(bottom) + mapped;
    }
    // Stacks grow downwards. A quarter of the size, but at most 256 KB, is kept in reserve: 8 MB
    // puts the limit 7.75 MB below the top, 512 KB puts it 384 KB below.
    limit = top - size + std::min(size / 4, 256L << 10);
    return limit;
}

long systhread_key_create(systhread_key* key, void (*destructor)(void*)) {
    // Since no destructor reaches the system, a value that needs freeing has to be freed by
    // whoever stored it before the thread ends.
    if (destructor != nullptr) {
        error("systhread_key_create: destructor must be NULL!");
        return -1;
    }
    return key == nullptr ? -1 : pthread_key_create(key, nullptr);
}

long systhread_key_delete(systhread_key key) {
    return pthread_key_delete(key);
}

long systhread_setspecific(systhread_key key, const void* value) {
    return pthread_setspecific(key, value);
}

void* systhread_getspecific(systhread_key key) {
    return pthread_getspecific(key);
}

// Returns 0 or an error number, and leaves null in *mutex on failure. Recursive wins if both flags
// are given. While g_checks is set, plain mutexes check for errors too, so that a second lock
// returns an error to expected() instead of hanging.
long systhread_mutex_new(systhread_mutex** mutex, long flags) {
    *mutex = nullptr;
    auto* made = new (std::nothrow) systhread_mutex{};
    if (made == nullptr)
        return ENOMEM;
    pthread_mutexattr_t attributes;
    pthread_mutexattr_init(&attributes);
    if (flags & SYSTHREAD_MUTEX_RECURSIVE)
        pthread_mutexattr_settype(&attributes, PTHREAD_MUTEX_RECURSIVE);
    else if (flags & SYSTHREAD_MUTEX_ERRORCHECK || g_checks)
        pthread_mutexattr_settype(&attributes, PTHREAD_MUTEX_ERRORCHECK);
    const int failed = pthread_mutex_init(&made->native, &attributes);
    pthread_mutexattr_destroy(&attributes);
    if (failed != 0)
        delete made;
    else
        *mutex = made;
    return failed;
}

// The mutex must not be locked or waited for. Null is allowed and does nothing.
long systhread_mutex_free(systhread_mutex* mutex) {
    if (mutex != nullptr)
        pthread_mutex_destroy(&mutex->native);
    delete mutex;
    return 0;
}

// In tests, whoever locks twice or unlocks what it doesn't hold is stopped there.
static long expected(int failed) {
    if (failed && g_checks)
        check_failed(std::strerror(failed), std::source_location::current());
    return failed;
}

long systhread_mutex_lock(systhread_mutex* mutex) {
    return expected(pthread_mutex_lock(&mutex->native));
}

long systhread_mutex_unlock(systhread_mutex* mutex) {
    return expected(pthread_mutex_unlock(&mutex->native));
}

// Doesn't go through expected(), as EBUSY is an ordinary answer here and no misuse.
long systhread_mutex_trylock(systhread_mutex* mutex) {
    return pthread_mutex_trylock(&mutex->native);
}

// Makes the mutex at its first use and locks it. *mutex has to start as null, and the flags count
// only for the call that makes it. The acquire load pairs with the release store, so whoever sees
// the pointer also sees a finished mutex.
long systhread_mutex_newlock(systhread_mutex** mutex, long flags) {
    systhread_mutex* present = __atomic_load_n(mutex, __ATOMIC_ACQUIRE);
    if (present == nullptr) {
        static std::mutex creation; // one thread makes the mutex, the others find it
        std::lock_guard hold(creation);
        // Looked at again, because another thread may have made the mutex while this one waited
        // for the creation lock.
        present = __atomic_load_n(mutex, __ATOMIC_ACQUIRE);
        if (present == nullptr) {
            const long failed = systhread_mutex_new(&present, flags);
            if (present == nullptr)
                return failed;
            __atomic_store_n(mutex, present, __ATOMIC_RELEASE);
        }
    }
    return systhread_mutex_lock(present);
}

// Asking the system takes longer than most of what a lock guards. Only a fork changes the answer.
static thread_local pid_t s_id = 0;
// The child of a fork would inherit the cached id although its one thread has a new one, so the
// handler clears it there.
[[maybe_unused]] static const int s_forgets =
    pthread_atfork(nullptr, nullptr, [] { s_id = 0; });

// The C library notes the holder's tid in the mutex. Other threads may change it during the read,
// but only this thread can put its own id there or take it away, so the answer holds.
bool mutex_isheld(const pthread_mutex_t* mutex) {
    if (!s_id)
        s_id = gettid();
    return mutex->__data.__owner == s_id;
}

bool mutex_isheld(const pthread_rwlock_t* rwlock) {
    // The lower three bits of the word are flags and the count of readers starts above them: 16
    // means two readers, a set bit 2 means a writer.
    constexpr unsigned int writing = 2, one_reader = 8;
    return (rwlock->__data.__readers & writing) || rwlock->__data.__readers >= one_reader;
}

struct systhread_cond {
    pthread_cond_t native;
};

long systhread_cond_new(systhread_cond** cond, long) {
    *cond = nullptr;
    auto* made = new (std::nothrow) systhread_cond{};
    if (made == nullptr)
        return ENOMEM;
    pthread_condattr_t attributes;
    pthread_condattr_init(&attributes);
    pthread_condattr_setclock(&attributes, CLOCK_MONOTONIC); // the wall clock may be moved
    const int failed = pthread_cond_init(&made->native, &attributes);
    pthread_condattr_destroy(&attributes);
    if (failed != 0)
        delete made;
    else
        *cond = made;
    return failed;
}

long systhread_cond_free(systhread_cond* cond) {
    if (cond != nullptr)
        pthread_cond_destroy(&cond->native);
    delete cond;
    return 0;
}

// The caller holds the mutex, and holds it again on return. A wait may end without a signal, so
// callers have to check what they wait for in a loop.
long systhread_cond_wait(systhread_cond* cond, systhread_mutex* mutex) {
    return pthread_cond_wait(&cond->native, &mutex->native);
}

long systhread_cond_timedwait(systhread_cond* cond, systhread_mutex* mutex, double seconds) {
    constexpr double longest = 31'536'000; // a year
    // Written this way round so that NaN becomes 0 as well. From 2^31 seconds up, infinity
    // included, the wait is a year, which keeps the cast to time_t in range.
    if (!(seconds > 0))
        seconds = 0;
    else if (seconds >= 2147483648.0)
        seconds = longest;
    const auto whole = static_cast<time_t>(seconds);
    timespec until;
    // Has to be the clock set in systhread_cond_new, because the deadline is compared with the
    // condition's own clock.
    clock_gettime(CLOCK_MONOTONIC, &until);
    until.tv_sec += whole;
    until.tv_nsec += static_cast<long>((seconds - static_cast<double>(whole)) * 1e9);
    // Both parts are below a second, so one carry is enough: 1.5 s after 10.7 s gives 11 s and
    // 1.2e9 ns, which becomes 12 s and 0.2e9 ns.
    if (until.tv_nsec >= 1'000'000'000) {
        until.tv_nsec -= 1'000'000'000;
        ++until.tv_sec;
    }
    return pthread_cond_timedwait(&cond->native, &mutex->native, &until);
}

long systhread_cond_signal(systhread_cond* cond) {
    return pthread_cond_signal(&cond->native);
}

long systhread_cond_broadcast(systhread_cond* cond) {
    return pthread_cond_broadcast(&cond->native);
}

// A recursive lock in one word, which names its owner: entering and leaving it needs no call into
// the C library while nobody else wants it. A single message may enter many regions.
struct critical_region {
    // The lowest bit is free for this because a pthread_t is the address of an aligned record
    // here.
    static constexpr uintptr_t contended = 1; // beside the owner: somebody may be waiting

    std::atomic<uintptr_t> owner{0};
    // Changed only by the thread that owns the region, so it needs no atomic. It is 0 after the
    // first entry and 1 after the second.
    long depth = 0; // how often the owner entered again

    bool try_enter(uintptr_t self) {
        uintptr_t present = 0;
        if (owner.compare_exchange_strong(present, self, std::memory_order_acquire,
                                          std::memory_order_relaxed))
            return true;
        // The failed exchange has put the present owner into the variable. Only this thread ever
        // writes its own id, so a match means that it is already inside.
        if ((present & ~contended) != self)
            return false;
        ++depth;
        return true;
    }

    // Called after try_enter failed, so this thread isn't the owner. It sets the mark before it
    // sleeps, so that the owner knows on leaving that it has to wake somebody. If the word changes
    // before the mark is set, the loop looks again.
    void wait_and_enter(uintptr_t self) {
        uintptr_t present = owner.load(std::memory_order_relaxed);
        for (;;) {
            if (present == 0) {
                // There may be others who wait.
                if (owner.compare_exchange_weak(present, self | contended,
                                                std::memory_order_acquire,
                                                std::memory_order_relaxed))
                    return;
            } else if (present & contended ||
                       owner.compare_exchange_weak(present, present | contended,
                                                   std::memory_order_relaxed)) {
                // The system puts the thread to sleep only if the word still holds this value, so
                // a leave() between the mark and the sleep isn't missed.
                system_call(FUTEX_WAIT_PRIVATE, static_cast<uint32_t>(present | contended));
                present = owner.load(std::memory_order_relaxed);
            }
        }
    }

    // Clears owner and mark in one step and wakes a single sleeper. That one enters with the mark
    // set, so its own leave() wakes the next.
    void leave() {
        if (owner.exchange(0, std::memory_order_release) & contended)
            system_call(FUTEX_WAKE_PRIVATE, 1);
    }

private:
    // The system looks at the lower half of the word.
    void system_call(int operation, uint32_t value) {
        syscall(SYS_futex, &owner, operation, value, nullptr, nullptr, 0);
    }
};
// The futex call compares the 32 bits at the word's address, and only in this byte order are they
// the half that holds the mark.
static_assert(std::endian::native == std::endian::little);

namespace {

critical_region s_first_region; // until there is a global scheduler
std::atomic<critical_region*> s_global_region{&s_first_region};

critical_region* resolve(critical_region* region) {
    // Null and -1 both stand for the global region: adding 1 turns them into 1 and, by wrapping
    // around, 0.
    if (reinterpret_cast<uintptr_t>(region) + 1 <= 1)
        return s_global_region.load(std::memory_order_acquire);
    return region;
}

} // namespace

void critical_new(critical_region** region) {
    if (region != nullptr)
        *region = new (std::nothrow) critical_region;
}

long critical_enter(critical_region* region) {
    region = resolve(region);
    const uintptr_t self = pthread_self();
    if (!region->try_enter(self))
        region->wait_and_enter(self);
    return 0;
}

long critical_exit(critical_region* region) {
    // Ownership is checked first, because the depth may be touched only by the owner. Each
    // critical_enter needs one critical_exit, and only the last of them gives the region up.
    region = resolve(region);
    if ((region->owner.load(std::memory_order_relaxed) & ~critical_region::contended) !=
        pthread_self())
        return expected(EPERM);
    if (region->depth > 0)
        --region->depth;
    else
        region->leave();
    return 0;
}

bool critical_iswanted(critical_region* region) {
    // May be true with nobody waiting any more, as wait_and_enter sets the mark whenever it takes
    // the region.
    return resolve(region)->owner.load(std::memory_order_relaxed) & critical_region::contended;
}

bool critical_isheld(critical_region* region) {
    return (resolve(region)->owner.load(std::memory_order_relaxed) & ~critical_region::contended) ==
           pthread_self();
}

// Succeeds for the owner too and then counts as another entry, so each 0 needs its critical_exit.
long critical_tryenter(critical_region* region) {
    return resolve(region)->try_enter(pthread_self()) ? 0 : EBUSY;
}

void critical_free(critical_region* region) {
    // Null and -1 only stand for the global region, and the first region is static, so none of
    // them may be deleted.
    if (region != nullptr && region != reinterpret_cast<critical_region*>(-1) &&
        region != &s_first_region)
        delete region;
}

// Must not happen while a thread is inside the global region: enter and exit each look the pointer
// up, and would then work on different regions. Null brings back the first region, which has to be
// done before the present one is freed.
void critical_setglobal(critical_region* region) {
    s_global_region = region != nullptr ? region : &s_first_region;
}

// The tables below are filled by position, so the order counts. The last two are null for a lock
// without a spin time, and the public calls then return -1.
struct rwlock_operations {
    long (*rdlock)(systhread_rwlock*);
    long (*tryrdlock)(systhread_rwlock*);
    long (*rdunlock)(systhread_rwlock*);
    long (*wrlock)(systhread_rwlock*);
    long (*trywrlock)(systhread_rwlock*);
    long (*wrunlock)(systhread_rwlock*);
    void (*free)(systhread_rwlock*); // the record, too
    long (*setspintime)(systhread_rwlock*, double);
    long (*getspintime)(systhread_rwlock*, double*);
};

struct systhread_rwlock {
    const rwlock_operations* operations;
};

namespace {

struct posix_lock : systhread_rwlock {
    pthread_rwlock_t native;
};

// Makes one function with the table's signature out of each pthread function, without a wrapper by
// hand.
template <int (*operation)(pthread_rwlock_t*)> long on_native(systhread_rwlock* lock) {
    return operation(&static_cast<posix_lock*>(lock)->native);
}

const rwlock_operations posix_operations = {
    on_native<pthread_rwlock_rdlock>,
    on_native<pthread_rwlock_tryrdlock>,
    on_native<pthread_rwlock_unlock>,
    on_native<pthread_rwlock_wrlock>,
    on_native<pthread_rwlock_trywrlock>,
    on_native<pthread_rwlock_unlock>,
    [](systhread_rwlock* lock) {
        on_native<pthread_rwlock_destroy>(lock);
        delete static_cast<posix_lock*>(lock);
    },
    nullptr,
    nullptr,
};

// Readers announce themselves and go on while no writer is there. A reader that has to wait takes
// its announcement back, or it and a writer would wait for each other.
struct lite_lock : systhread_rwlock {
    std::atomic<double> spintime{0}; // ms, 0 for ever; read again at every turn of a wait
    std::atomic<int32_t> readers{0};
    std::atomic<int32_t> writers{0};
    systhread_mutex* writer = nullptr; // held by the writer

    // Waits until the other side's count is 0. False when the spin time ran out.
    bool wait_for(const std::atomic<int32_t>& count, double start) const {
        // The limit is checked before each turn, and a limit of 0 or less never runs out.
        for (int turn = 0; count != 0; ++turn) {
            const double limit = spintime.load(std::memory_order_relaxed);
            if (limit > 0 && milliseconds_now() - start > limit)
                return false;
            wait_turn(turn);
        }
        return true;
    }
};

lite_lock* lite(systhread_rwlock* lock) {
    return static_cast<lite_lock*>(lock);
}

// The announcement has to come before the look at the writers. A writer does the same the other
// way round, so with these sequentially consistent counts at least one of the two sees the other.
long lite_tryrdlock(systhread_rwlock* lock) {
    lite(lock)->readers.fetch_add(1);
    if (lite(lock)->writers == 0)
        return 0;
    lite(lock)->readers.fetch_sub(1);
    return -1;
}

long lite_rdlock(systhread_rwlock* lock) {
    if (lite_tryrdlock(lock) == 0)
        return 0;
    // Taken once, so that the spin time covers all tries together.
    const double start = milliseconds_now();
    do {
        // Another writer may come between the end of this wait and the next announcement, hence
        // the loop.
        if (!lite(lock)->wait_for(lite(lock)->writers, start))
            return -1;
    } while (lite_tryrdlock(lock) != 0);
    return 0;
}

long lite_rdunlock(systhread_rwlock* lock) {
    lite(lock)->readers.fetch_sub(1);
    return 0;
}

// Also the way back for lite_wrlock and lite_trywrlock when readers are still inside.
long lite_wrunlock(systhread_rwlock* lock) {
    lite(lock)->writers.fetch_sub(1);
    systhread_mutex_unlock(lite(lock)->writer);
    return 0;
}

// The mutex lets one writer in at a time; its count then turns new readers away while those inside
// finish. The spin time covers only the wait for readers, not the one for the mutex. A thread that
// is reading must not ask to write, as it would wait for itself.
long lite_wrlock(systhread_rwlock* lock) {
    systhread_mutex_lock(lite(lock)->writer);
    lite(lock)->writers.fetch_add(1);
    if (lite(lock)->readers == 0 || lite(lock)->wait_for(lite(lock)->readers, milliseconds_now()))
        return 0;
    lite_wrunlock(lock);
    return -1;
}

long lite_trywrlock(systhread_rwlock* lock) {
    if (systhread_mutex_trylock(lite(lock)->writer) != 0)
        return -1;
    lite(lock)->writers.fetch_add(1);
    if (lite(lock)->readers == 0)
        return 0;
    lite_wrunlock(lock);
    return -1;
}

const rwlock_operations lite_operations = {
    lite_rdlock,
    lite_tryrdlock,
    lite_rdunlock,
    lite_wrlock,
    lite_trywrlock,
    lite_wrunlock,
    [](systhread_rwlock* lock) {
        systhread_mutex_free(lite(lock)->writer);
        delete lite(lock);
    },
    [](systhread_rwlock* lock, double milliseconds) {
        lite(lock)->spintime = milliseconds;
        return 0L;
    },
    [](systhread_rwlock* lock, double* milliseconds) {
        *milliseconds = lite(lock)->spintime;
        return 0L;
    },
};

} // namespace

// Returns 0 or an error. After -1, for an unknown kind or lack of memory for the record, *lock
// hasn't been written; when setting up the native lock fails, it is null.
long systhread_rwlock_new(systhread_rwlock** lock, long kind) {
    if (kind == SYSTHREAD_RWLOCK_POSIX) {
        auto* made = new (std::nothrow) posix_lock{{&posix_operations}, {}};
        if (made == nullptr)
            return -1;
        const int failed = pthread_rwlock_init(&made->native, nullptr);
        if (failed != 0) {
            delete made;
            made = nullptr;
        }
        *lock = made;
        return failed;
    }
    if (kind == SYSTHREAD_RWLOCK_LITE) {
        auto* made = new (std::nothrow) lite_lock;
        if (made == nullptr)
            return -1;
        made->operations = &lite_operations;
        const long failed = systhread_mutex_new(&made->writer, SYSTHREAD_MUTEX_NORMAL);
        if (failed != 0) {
            delete made;
            made = nullptr;
        }
        *lock = made;
        return failed;
    }
    return -1;
}

// The lock must be out of use; its record is deleted along with what it holds.
long systhread_rwlock_free(systhread_rwlock* lock) {
    if (lock == nullptr)
        return -1;
    lock->operations->free(lock);
    return 0;
}

long systhread_rwlock_rdlock(systhread_rwlock* lock) {
    // All calls on a read-write lock answer null with -1; otherwise the kind decides what the
    // result means, 0 being success.
    return lock == nullptr ? -1 : lock->operations->rdlock(lock);
}

long systhread_rwlock_tryrdlock(systhread_rwlock* lock) {
    return lock == nullptr ? -1 : lock->operations->tryrdlock(lock);
}

long systhread_rwlock_rdunlock(systhread_rwlock* lock) {
    return lock == nullptr ? -1 : lock->operations->rdunlock(lock);
}

long systhread_rwlock_wrlock(systhread_rwlock* lock) {
    return lock == nullptr ? -1 : lock->operations->wrlock(lock);
}

long systhread_rwlock_trywrlock(systhread_rwlock* lock) {
    return lock == nullptr ? -1 : lock->operations->trywrlock(lock);
}

long systhread_rwlock_wrunlock(systhread_rwlock* lock) {
    return lock == nullptr ? -1 : lock->operations->wrunlock(lock);
}

long systhread_rwlock_setspintime(systhread_rwlock* lock, double milliseconds) {
    if (lock == nullptr || lock->operations->setspintime == nullptr)
        return -1;
    return lock->operations->setspintime(lock, milliseconds);
}

long systhread_rwlock_getspintime(systhread_rwlock* lock, double* milliseconds) {
    if (lock == nullptr || lock->operations->getspintime == nullptr)
        return -1;
    return lock->operations->getspintime(lock, milliseconds);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

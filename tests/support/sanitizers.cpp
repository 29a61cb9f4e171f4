// What the sanitizers must not report. They ask for these themselves.

// Message tables that grew stay for good: headers of live objects point into them.
extern "C" const char* __lsan_default_suppressions() {
    return "leak:append_entry\n";
}

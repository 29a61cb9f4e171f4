// What the sanitizers must not report. They ask for these themselves.

// Classes stay for good, and so do the message tables that they outgrew: headers of live objects
// point into them.
extern "C" const char* __lsan_default_suppressions() {
    return "leak:append_entry\n"
           "leak:class_new\n";
}

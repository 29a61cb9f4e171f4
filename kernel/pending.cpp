// Neutral answers of the modules that the object system starts or asks and that are still to come,
// so that the kernel runs without them. Whoever builds one deletes its row.

#define PENDING(name)                                                                              \
    __attribute__((weak)) long name() {                                                            \
        return 0;                                                                                  \
    }

extern "C" {
PENDING(atomarray_init)
PENDING(attribute_new_atoms)
PENDING(attribute_new_parse)
PENDING(defer_low)
PENDING(dictionary_initclass)
PENDING(dictionary_new)
PENDING(dll_initclass)
PENDING(eventcontext_purge)
PENDING(inlet_free)
PENDING(isnewex)
PENDING(outlet_cache_init)
PENDING(proxy_forgetowner)
PENDING(quickmap_initclass)
PENDING(sched_purgeqelems)
PENDING(scheduler_fromobject)
PENDING(scheduler_get_timer_critical)
PENDING(scheduler_getglobal)
PENDING(scheduler_init)
PENDING(scheduler_purgeclocks)
PENDING(string_initclass)
}

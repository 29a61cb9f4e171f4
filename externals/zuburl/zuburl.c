// zuburl: loads files from the web into files, on threads of their own.
//
// "set_dictionary" (request, function, name) reads "url", "filename_out" and
// "overwrite_output_file". Later the main thread calls function(object, result, name), and the
// result holds "status", "body" (the file's path) and "content_length_download".
#define _GNU_SOURCE // asprintf
#include "zub.h"

#include <curl/curl.h>
#include <stdbool.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <unistd.h>

// The main thread makes it, one worker thread fills in status and length, and download_done frees
// it on the main thread. owner and next are for the main thread only; cancelled is how it tells
// the worker to stop.
typedef struct download {
    void* owner; // null once it is gone
    method function;
    symbol* name;
    char *url, *file, *partial, *proxy;
    bool overwrite;
    volatile bool cancelled;
    systhread* thread;
    struct download* next;
    // The HTTP status, or 0 if no complete file could be put in place.
    long status;
    long length;
} download;

typedef struct zuburl {
    object ob;
    // The newest comes first. A download stays in here until download_done takes it out.
    download* running; // main thread
} zuburl;

static zubclass* zuburl_class;

static void download_free(download* d) {
    free(d->url);
    free(d->file);
    free(d->partial);
    free(d->proxy);
    free(d);
}

static int download_progress(void* data, curl_off_t total, curl_off_t now, curl_off_t uptotal,
                             curl_off_t upnow) {
    return ((download*)data)->cancelled; // ends it
}

// Only a whole file takes its name.
static void download_load(download* d) {
    // The "x" makes this fail if the file is there already. Then out is NULL, and the unlink below
    // leaves that file alone, as it isn't from here.
    FILE* out = fopen(d->partial, "wbx");
    CURL* curl = out ? curl_easy_init() : NULL;
    // Stays an error if there is no file or no curl, so nothing below takes it for a success.
    CURLcode result = CURLE_WRITE_ERROR;
    if (curl) {
        curl_off_t length = 0;
        curl_easy_setopt(curl, CURLOPT_URL, d->url);
        // An empty text would tell curl to use no proxy at all. Skipped, it leaves curl to its own
        // defaults, such as the environment.
        if (d->proxy && *d->proxy)
            curl_easy_setopt(curl, CURLOPT_PROXY, d->proxy);
        curl_easy_setopt(curl, CURLOPT_PROTOCOLS_STR, "http,https");
        // The server chooses where a redirect leads, so the schemes are limited there, too.
        curl_easy_setopt(curl, CURLOPT_REDIR_PROTOCOLS_STR, "http,https");
        curl_easy_setopt(curl, CURLOPT_FOLLOWLOCATION, 1L);
        curl_easy_setopt(curl, CURLOPT_MAXREDIRS, 10L);
        // Curl may otherwise use signals for its timeouts, which doesn't go with several threads.
        curl_easy_setopt(curl, CURLOPT_NOSIGNAL, 1L);
        curl_easy_setopt(curl, CURLOPT_CONNECTTIMEOUT, 30L);
        curl_easy_setopt(curl, CURLOPT_LOW_SPEED_LIMIT, 1L); // for a minute: the server hangs
        curl_easy_setopt(curl, CURLOPT_LOW_SPEED_TIME, 60L);
        curl_easy_setopt(curl, CURLOPT_WRITEDATA, out);
        curl_easy_setopt(curl, CURLOPT_NOPROGRESS, 0L);
        curl_easy_setopt(curl, CURLOPT_XFERINFOFUNCTION, download_progress);
        curl_easy_setopt(curl, CURLOPT_XFERINFODATA, d);
        result = curl_easy_perform(curl);
        curl_easy_getinfo(curl, CURLINFO_RESPONSE_CODE, &d->status);
        curl_easy_getinfo(curl, CURLINFO_SIZE_DOWNLOAD_T, &length);
        d->length = (long)length;
        curl_easy_cleanup(curl);
    }
    // The page that comes with a 404 is written to the partial file as well, so CURLE_OK alone
    // isn't enough.
    bool whole = result == CURLE_OK && d->status == 200;
    // The last bytes may be written only now, so a full disk can show up here. It has to come
    // before the file gets its name.
    if (out && fclose(out))
        whole = false;
    // rename replaces an old file in one step, while link fails if there is one. Both work because
    // the partial file lies in the same directory.
    if (whole)
        whole = d->overwrite ? !rename(d->partial, d->file) : !link(d->partial, d->file);
    if (out)
        unlink(d->partial); // no part stays
    if (!whole) {
        d->length = 0;
        // A 404 stays a 404. A 200 whose file was cut off or couldn't get its name becomes 0.
        if (result != CURLE_OK || d->status == 200)
            d->status = 0; // nobody may take it for done
    }
}

// Main thread.
static void download_done(void* nobody, symbol* selector, long argc, atom* argv) {
    download* d = (download*)atom_getlong(argv);
    unsigned int result;
    // The worker has to be done before its results are read and d is freed.
    systhread_join(d->thread, &result);
    zuburl* x = d->owner;
    if (x) {
        // d leaves the list before function is called, so function may free x or start another
        // download. x isn't used after that call.
        for (download** place = &x->running; *place; place = &(*place)->next)
            if (*place == d) {
                *place = d->next;
                break;
            }
        _dictionary* answer = dictionary_new();
        dictionary_appendlong(answer, gensym("status"), d->status);
        dictionary_appendstring(answer, gensym("body"), d->file);
        dictionary_appendlong(answer, gensym("content_length_download"), d->length);
        d->function(x, answer, d->name);
        // The answer lives only as long as the call: function has to copy what it wants to keep.
        object_free(answer);
    }
    download_free(d);
}

static void* download_run(download* d) {
    download_load(d);
    atom self;
    atom_setlong(&self, (long)d);
    // Hands d to the main thread, which may free it at once. Nothing may use d after this.
    defer_low(NULL, (method)download_done, NULL, 1, &self);
    return NULL;
}

// Returns a copy that the caller frees, or NULL if the key is missing. The worker may still need
// it when the request is gone.
static char* text_of(_dictionary* d, const char* key) {
    const char* text = NULL;
    return dictionary_getstring(d, gensym(key), &text) || !text ? NULL : strdup(text);
}

// As the user's preferences have it.
static char* get_proxy(void) {
    void* zub = gensym("zub")->thing;
    symbol* proxy = zub ? object_attr_getsym(zub, gensym("zuburlproxy")) : NULL;
    return proxy ? strdup(proxy->name) : NULL;
}

// Returns 0 if the download has begun. After -1 nothing is left of it, and function won't be
// called.
static long zuburl_set_dictionary(zuburl* x, _dictionary* request, method function, symbol* name) {
    download* d = calloc(1, sizeof(download));
    if (!d)
        return -1;
    long overwrite = 0;
    dictionary_getlong(request, gensym("overwrite_output_file"), &overwrite);
    *d = (download){.owner = x,
                    .function = function,
                    .name = name,
                    .overwrite = overwrite != 0,
                    .url = text_of(request, "url"),
                    .file = text_of(request, "filename_out"),
                    .proxy = get_proxy()};
    // The address of d keeps two downloads to the same file apart, as in "a.wav.0x5581.part".
    if (!d->url || !d->file || asprintf(&d->partial, "%s.%p.part", d->file, (void*)d) < 0) {
        download_free(d);
        return -1;
    }
    // It is in the list before the thread starts. If that fails, d is still the first one and easy
    // to take out.
    d->next = x->running;
    x->running = d;
    if (systhread_create((method)download_run, d, 0, 0, 0, &d->thread)) {
        x->running = d->next;
        download_free(d);
        return -1;
    }
    return 0;
}

// Doesn't wait for the threads. Each download ends at its next progress call, and download_done,
// finding no owner, just frees it.
static void zuburl_free(zuburl* x) {
    for (download* d = x->running; d; d = d->next) {
        d->owner = NULL;
        d->cancelled = true;
    }
}

static void* zuburl_new(symbol* name, long argc, atom* argv) {
    zuburl* x = object_alloc(zuburl_class);
    if (x)
        attr_args_process(x, (short)argc, argv);
    return x;
}

void ext_main(void* bundle) {
    // Has to come before any thread uses curl.
    curl_global_init(CURL_GLOBAL_DEFAULT);
    zubclass* c = class_new("zuburl", (method)zuburl_new, (method)zuburl_free, sizeof(zuburl), NULL,
                            ATYPE_GIMME, 0);
    class_addmethod(c, (method)zuburl_set_dictionary, "set_dictionary", ATYPE_CANT, 0);
    class_register(gensym("box"), c);
    zuburl_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

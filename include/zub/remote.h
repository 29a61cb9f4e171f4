// Objects of another program on this machine: making, finding, calling and freeing them, and the
// server through which that program does the same here.
//
//     remoteobject* player = remote_object_get("zubremote://127.0.0.1:7401", gensym("player"), 0,
//                                              nullptr);
//
// Any thread may call; every call waits for the answer. On the main thread, what the other program
// asks for is done meanwhile, so both may call each other at once, and a program that gives no sign
// of life for ten seconds is given up. Results are 0, the error of the other side, or -1. Only the
// same user's programs are let in.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

// Stands for an object of the other program. object_free frees that one, too, unless the message
// "detach" came before.
typedef struct remoteobject {
    object ob;
    symbol* url;
    int64_t id; // 0: none
} remoteobject;

enum { REMOTE_NOT_WHILE_WAITING = 1 }; // flag: wait until the other main thread does nothing else

// `url` is "scheme://host:port" or the name of a local socket. The content is optional: bytes that
// the method reads with zubserver_getcontent.
remoteobject* remote_object_new_typed(const char* url, symbol* name_space, symbol* classname,
                                      long argc, const atom* argv, long contentlength,
                                      const void* content);
remoteobject* remote_object_new_typed_flags(const char* url, symbol* name_space, symbol* classname,
                                            long argc, const atom* argv, long flags,
                                            long contentlength, const void* content);
remoteobject* remote_object_get(const char* url, symbol* name, long contentlength,
                                const void* content);
remoteobject* remote_object_get_flags(const char* url, symbol* name, long flags, long contentlength,
                                      const void* content);
// `result` may be null. An object in it is a copy that belongs to the caller.
long remote_object_method_typed(remoteobject* x, symbol* selector, long argc, const atom* argv,
                                atom* result, long contentlength, const void* content);
long remote_object_method_typed_flags(remoteobject* x, symbol* selector, long argc,
                                      const atom* argv, atom* result, long flags,
                                      long contentlength, const void* content);
long remote_object_attr_setvalueof(remoteobject* x, symbol* name, long argc, const atom* argv,
                                   long contentlength, const void* content);
long remote_object_attr_setvalueof_flags(remoteobject* x, symbol* name, long argc, const atom* argv,
                                         long flags, long contentlength, const void* content);
// The caller frees the atoms with sysmem_freeptr. Null without values.
long remote_object_attr_getvalueof(remoteobject* x, symbol* name, long* argc, atom** argv,
                                   long contentlength, const void* content);
long remote_object_attr_getvalueof_flags(remoteobject* x, symbol* name, long* argc, atom** argv,
                                         long flags, long contentlength, const void* content);

// Where the other program listens; null without a server. Starts one when the command line asks.
symbol* zubserver_getremoteurl(void);
// Inside a method that the other program called: the bytes that came with it, until the method
// returns. -1 and null elsewhere.
long zubserver_getcontent(long* length, void** content);

// An object of the class "namedpipewrapper". Flags bit 0: fail when the pipe exists already.
long namedpipewrapper_createnewpipe_flags(void* x, symbol* name, long flags);
long namedpipeconnection_isconnected(void* x);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

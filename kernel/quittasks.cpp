// What subsystems want done before the program ends.
#include "kernel/quittasks.h"

#include "zub/sysmem.h"

struct quittask {
    quittask* next;
    method function;
    void* argument;
};

static quittask* s_tasks; // the newest first

void quittask_install(method function, void* argument) {
    if (auto* task = static_cast<quittask*>(sysmem_newptr(sizeof(quittask)))) {
        *task = {s_tasks, function, argument};
        s_tasks = task;
    }
}

template <class Fits> static void remove_first(Fits fits) {
    for (quittask** place = &s_tasks; *place; place = &(*place)->next)
        if (quittask* const task = *place; fits(task)) {
            *place = task->next;
            sysmem_freeptr(task);
            return;
        }
}

void quittask_remove(method function) {
    remove_first([=](const quittask* task) { return task->function == function; });
}

void quittask_remove2(method function, void* argument) {
    remove_first([=](const quittask* task) {
        return task->function == function && task->argument == argument;
    });
}

void quittask_exec() {
    while (quittask* const task = s_tasks) {
        s_tasks = task->next; // the task may install or remove others
        task->function(task->argument);
        sysmem_freeptr(task);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only

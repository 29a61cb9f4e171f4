// Work for the threads in the background.
#pragma once

extern "C" {
void backgroundtask_terminate();
}

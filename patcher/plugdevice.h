// The device of a host application that a patcher runs in.
#pragma once

extern "C" {
long jpatcher_is_in_rondo(void* patcher);
long jpatcher_is_in_zubtilde(void* patcher);
}

// The framework that plug-ins link against.
#pragma once

extern "C" {
void machoglue_init();
void machoglue_close();
}

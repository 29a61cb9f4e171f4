// Tempo, bars and beats.
#pragma once

extern "C" {
void itm_initclass();
}

// The box "param.api", which sends what is known about a parameter. Its functions stand in
// parameters.h.
#pragma once

extern "C" {
void parameter_api_init();
}

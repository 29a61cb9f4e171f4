// Signed texts and base64.
#pragma once

extern "C" {
void syscrypto_init();
}

/*
 * Keeps a wiretap's id and flags in the cord itself and no list of them, so the count stays 0 even
 * while a cord holds one.
 */
#include "patcher/cords/probes.h"

extern "C" {
void jpatchline_endprobe(_jpatchline*) {
}
// A second call overwrites the first, so a line holds one wiretap at most. The line must not be
// null.
void jpatchline_addwiretap(_jpatchline* line, long id, long flags) {
    line->wiretap_id = id, line->wiretap_flags = flags;
}
void jpatchline_removewiretap(_jpatchline* line) {
    // After this a line looks the same as one given id 0 and flags 0.
    line->wiretap_id = line->wiretap_flags = 0;
}
long wiretap_count() {
    return 0;
}
}

// Lessons: guided tours through patchers, which packages may bring.
#pragma once

extern "C" {
void lessonbrowser_harvestlessons(); // looks for all of them again
}

// The program: everything it does stands in libzub.
#include "app/ZubApplication.h"

START_JUCE_APPLICATION(ZubApplication)

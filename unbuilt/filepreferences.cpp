/*
 * Defines an initialiser that neither registers a class nor reads preferences.
 */
#include "ui/dialogs/filepreferences.h"

extern "C" {
void filepreferences_initclass() {
}
}

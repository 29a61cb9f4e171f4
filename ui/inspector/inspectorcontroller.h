// The inspector, which shows the attributes of what is selected in a view.
#pragma once

extern "C" {
// Answers the view that shows them, or null. In a sidebar the window places it.
void* inspectorcontroller_open(void* view, long edit, long sidebar);
}

// Cords that move by themselves for a moment.
#pragma once

struct _jpatchline;

extern "C" {
long jpatchline_wiggle(_jpatchline* line, double milliseconds);
void jpatchline_cancelanimations(_jpatchline* line);
void jpatchlineanimator_start(double milliseconds);
double jpatchlineanimator_progress(); // 1 while it rests
}

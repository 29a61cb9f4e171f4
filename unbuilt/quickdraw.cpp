// The drawing functions of old plug-ins.
#include "zub/quickdraw.h"

#include "patcher/startupclasses.h"

extern "C" {
void qd_initialize() {
}
// Makes no drawing state; the null can be passed to the copy below, which ignores both pointers.
void* qd_new(t_jgraphics*) {
    return nullptr;
}
void qd_copystate(void*, void*) {
}
void qd_PenNormal() {
}
void qd_PenSize(short, short) {
}
void qd_MoveTo(short, short) {
}
void qd_Move(short, short) {
}
// Moves of the pen aren't recorded, and the point stays unwritten.
void qd_GetPenLoc(qd_point*) {
}
void qd_Black() {
}
void qd_White() {
}
void qd_RGBForeColor(const qd_color*) {
}
void qd_RGBBackColor(const qd_color*) {
}
// Colours set above aren't kept, so there is none to give back; the caller's value remains.
void qd_GetForeColor(qd_color*) {
}
void qd_GetBackColor(qd_color*) {
}
void qd_OpColor(const qd_color*) {
}
void qd_GetPortOpColor(qd_color*) {
}
void qd_SetForeJColor(const _jrgba*) {
}
void qd_GetForeJColor(_jrgba*) {
}
void qd_SetBackJColor(const _jrgba*) {
}
void qd_GetBackJColor(_jrgba*) {
}
void qd_SetOpJColor(const _jrgba*) {
}
void qd_GetOpJColor(_jrgba*) {
}
void qd_BoxcolorIndexForeColor(long) {
}
// Converts nothing: the target keeps its old contents, here and in the reverse function below.
void qd_JRGBAToRGBColor(const _jrgba*, qd_color*) {
}
void qd_RGBColorToJRGBA(const qd_color*, _jrgba*) {
}
void qd_LineTo(short, short) {
}
void qd_Line(short, short) {
}
void qd_LineSegment(short, short, short, short) {
}
void qd_EraseRect(const qd_rect*) {
}
void qd_PaintRect(const qd_rect*) {
}
void qd_FrameRect(const qd_rect*) {
}
void qd_PaintTRect(const qd_trect*) {
}
void qd_PaintOval(const qd_rect*) {
}
void qd_FrameOval(const qd_rect*) {
}
void qd_PaintRoundRect(const qd_rect*, short, short) {
}
void qd_FrameRoundRect(const qd_rect*, short, short) {
}
void qd_PaintArc(const qd_rect*, short, short) {
}
void qd_FrameArc(const qd_rect*, short, short) {
}
// The colour stays unwritten, so a caller can't tell the pixel from what it held before.
void qd_GetCPixel(short, short, qd_color*) {
}
void qd_SetCPixel(short, short, const qd_color*) {
}
// Gives null, and the polygon functions below take that null without reading it.
qd_poly* qd_OpenPoly() {
    return nullptr;
}
void qd_ClosePoly() {
}
void qd_KillPoly(qd_poly*) {
}
void qd_PaintPoly(qd_poly*) {
}
void qd_FramePoly(qd_poly*) {
}
void qd_OpenRgn() {
}
// Records no outline into the region, which stays as the caller made it.
void qd_CloseRgn(qd_region*) {
}
void qd_DisposeRgn(qd_region*) {
}
void qd_PaintRgn(qd_region*) {
}
void qd_FrameRgn(qd_region*) {
}
// Writes no side, so a rectangle that was never initialised stays so after this call.
void qd_SetRect(qd_rect*, short, short, short, short) {
}
void qd_InsetRect(qd_rect*, short, short) {
}
void qd_OffsetRect(qd_rect*, short, short) {
}
void qd_InsetTRect(qd_trect*, double, double) {
}
void qd_OffsetTRect(qd_trect*, double, double) {
}
// Returns 0 even when the same rectangle is passed twice.
long qd_EqualTRect(const qd_trect*, const qd_trect*) {
    return 0;
}
// Returns 0 for any point, one at the centre included.
long qd_TPtInTRect(_pt, const qd_trect*) {
    return 0;
}
// The target isn't written, so code that goes on with it must have filled it before.
void qd_TRectToRect(const qd_trect*, qd_rect*) {
}
void qd_TRectToRectZero(const qd_trect*, qd_rect*) {
}
void qd_RectToTRect(const qd_rect*, qd_trect*) {
}
}

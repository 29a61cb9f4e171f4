// The clipboard's text, and how often it has changed.
#include "zub/systemclip.h"

#include "platform/desktop.h"

long systemclip_gettext(long* length, sysmem_handle text) {
    const sysmem_handle read = text ? text : sysmem_newhandle(0);
    sysmem_resizehandle(read, 0);
    long result = g_desktop.getclipboardtext(read);
    if (length)
        *length = result ? 0 : (long)sysmem_handlesize(read);
    if (!result && text)
        result = sysmem_resizehandle(text, sysmem_handlesize(text) + 1);
    if (!result && text)
        (*text)[sysmem_handlesize(text) - 1] = 0;
    if (!text)
        sysmem_freehandle(read);
    return text ? result : (long)KERR_GENERIC;
}

long systemclip_puttext(const char* text, long length) {
    return g_desktop.putclipboardtext(text, length);
}

long systemclip_puttext_open(const char* text, long length) {
    return text ? systemclip_puttext(text, length) : systemclip_puttext("", 0);
}

long systemclip_changenumber() {
    return g_desktop.clipboardchanges();
}

long systemclip_privatechangenumber() {
    return 0;
}

long systemclip_clear() {
    return KERR_GENERIC;
}

void systemclip_beginpatchercontext() {
}

void systemclip_endpatchercontext() {
}

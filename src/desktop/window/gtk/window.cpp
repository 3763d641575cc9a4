// The window with GTK and WebKit.

#include "desktop/window/module.hpp"

#include <cstdlib>
#include <gtk/gtk.h>
#include <string>
#include <webkit2/webkit2.h>

namespace {

GMainLoop* loop = nullptr;

gboolean quit(void*) {
    g_main_loop_quit(loop);
    return G_SOURCE_REMOVE;
}

/// Three white keys with the two black ones between them.
GdkPixbuf* make_icon() {
    constexpr int size = 64;
    GdkPixbuf* icon = gdk_pixbuf_new(GDK_COLORSPACE_RGB, TRUE, 8, size, size);
    gdk_pixbuf_fill(icon, 0x2b3a55ff);
    const auto paint = [&](int x, int y, int width, int height, guint32 color) {
        GdkPixbuf* part = gdk_pixbuf_new_subpixbuf(icon, x, y, width, height);
        gdk_pixbuf_fill(part, color);
        g_object_unref(part);
    };
    for (const int x : {6, 24, 42}) paint(x, 8, 16, 48, 0xfdf6e3ff);
    for (const int x : {17, 35}) paint(x, 8, 12, 28, 0x11141bff);
    return icon;
}

WebKitWebContext* make_context(const std::string& storage) {
    WebKitWebsiteDataManager* data =
        webkit_website_data_manager_new("base-data-directory", (storage + "/data").c_str(),
                                        "base-cache-directory", (storage + "/cache").c_str(), nullptr);
    // The page comes from this machine: a proxy could only get in the way.
    webkit_website_data_manager_set_network_proxy_settings(data, WEBKIT_NETWORK_PROXY_MODE_NO_PROXY, nullptr);
    WebKitWebContext* context = webkit_web_context_new_with_website_data_manager(data);
    g_object_unref(data);
    return context;
}

const char* open(const char* url, const char* storage) {
    gtk_disable_setlocale();                          // numbers are read and written the same way everywhere
    setenv("WEBKIT_DISABLE_DMABUF_RENDERER", "1", 0); // that renderer leaves the window blank on many cards
    g_set_prgname("quillomere");
    if (!gtk_init_check(nullptr, nullptr))
        return "there is no display; --server-only starts without a window";

    loop = g_main_loop_new(nullptr, FALSE);
    GtkWidget* window = gtk_window_new(GTK_WINDOW_TOPLEVEL);
    gtk_window_set_title(GTK_WINDOW(window), "Quillomere \u2014 Learn on your real instrument");
    gtk_window_set_default_size(GTK_WINDOW(window), 1360, 860);
    GdkPixbuf* icon = make_icon();
    gtk_window_set_icon(GTK_WINDOW(window), icon);
    g_object_unref(icon);
    g_signal_connect(window, "destroy", G_CALLBACK(+[] { g_main_loop_quit(loop); }), nullptr);

    WebKitWebContext* context = make_context(storage);
    GtkWidget* view = webkit_web_view_new_with_context(context);
    g_object_unref(context);
    gtk_container_add(GTK_CONTAINER(window), view);
    webkit_web_view_load_uri(WEBKIT_WEB_VIEW(view), url);
    gtk_widget_show_all(window);
    return nullptr;
}

void run() { g_main_loop_run(loop); }

// Queued, not called, because the loop may not have begun.
void close() { g_idle_add(quit, nullptr); }

} // namespace

extern "C" __attribute__((visibility("default")))
const zorv::WindowModule quillomere_window{open, run, close};

#include "Lavena/Window/Foreground.h"

#include <QApplication>
#include <QWidget>

#include <X11/Xlib.h>

namespace lavena {

namespace {

/// Qt's request says when this program was last used. Another window was used later, so KDE would only flash
/// the button in the panel. A request from a panel, marked by the 2, is always granted.
void activateOnX11(QWidget& window) {
    const auto* x11 = qApp->nativeInterface<QNativeInterface::QX11Application>();
    if (!x11 || !x11->display()) return;
    Display* display = x11->display();
    XEvent event{};
    event.xclient.type = ClientMessage;
    event.xclient.window = window.winId();
    event.xclient.message_type = XInternAtom(display, "_NET_ACTIVE_WINDOW", False);
    event.xclient.format = 32;
    event.xclient.data.l[0] = 2;
    XSendEvent(display, DefaultRootWindow(display), False, SubstructureRedirectMask | SubstructureNotifyMask,
               &event);
    XFlush(display);
}

} // namespace

void bringForward(QWidget& window, const QString& activationToken) {
    // Qt passes the token to the desktop with the next activation, and sets it itself if the tray has one.
    constexpr auto token = "XDG_ACTIVATION_TOKEN";
    if (!activationToken.isEmpty()) qputenv(token, activationToken.toUtf8());
    // Without a token (GNOME 43's notifications have none), only a new window comes to the front on Wayland.
    if (QGuiApplication::platformName().startsWith("wayland") && !qEnvironmentVariableIsSet(token) &&
        !window.isActiveWindow() && !QApplication::activeModalWidget())
        window.hide();
    window.isMinimized() ? window.showNormal() : window.show();
    window.raise();
    window.activateWindow();
    activateOnX11(window);
}

} // namespace lavena

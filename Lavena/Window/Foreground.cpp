#include "Lavena/Window/Foreground.h"

#include <QApplication>
#include <QWidget>

#include <X11/Xlib.h>

namespace lavena {

namespace {

/// Asks the window manager to activate the window, as a taskbar would. Qt's own request says when the user
/// last used this program. If they have used another one since, KDE would only flash the taskbar's button.
void activateOnX11(QWidget& window) {
    const auto* x11 = qApp->nativeInterface<QNativeInterface::QX11Application>();
    if (!x11 || !x11->display()) return;
    Display* display = x11->display();
    XEvent event{};
    event.xclient.type = ClientMessage;
    event.xclient.window = window.winId();
    event.xclient.message_type = XInternAtom(display, "_NET_ACTIVE_WINDOW", False);
    event.xclient.format = 32;
    event.xclient.data.l[0] = 2; // means that a taskbar asks, which is always granted
    XSendEvent(display, DefaultRootWindow(display), False, SubstructureRedirectMask | SubstructureNotifyMask,
               &event);
    XFlush(display);
}

} // namespace

void bringForward(QWidget& window, const QString& activationToken) {
    // Qt reads the token from the environment when it activates the window. After a click on the tray icon,
    // Qt has put it there itself.
    constexpr auto token = "XDG_ACTIVATION_TOKEN";
    if (!activationToken.isEmpty()) qputenv(token, activationToken.toUtf8());
    // On Wayland, only a new window comes to the front if there is no token. Notifications of GNOME 43, for
    // example, have none. So hide the window first: then it counts as new.
    if (QGuiApplication::platformName().startsWith("wayland") && !qEnvironmentVariableIsSet(token) &&
        !window.isActiveWindow() && !QApplication::activeModalWidget())
        window.hide();
    window.isMinimized() ? window.showNormal() : window.show();
    window.raise();
    window.activateWindow();
    activateOnX11(window);
}

} // namespace lavena

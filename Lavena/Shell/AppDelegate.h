#pragma once

#include "Lavena/Model/AppModel.h"
#include "Lavena/Shell/Quitting.h"
#include "Lavena/Shell/WaylandSession.h"

#include <QObject>
#include <QString>

#include <memory>
#include <string>

class QSessionManager;

namespace lavena {

class MainWindow;
class Mailbox;
class MenuBarLabel;
class MenuContent;
class QtMainLoop;

/// The running application. Holds the model, the tray icon and the window, and handles all requests to show
/// the window or to quit. Use it on the main loop's thread only.
class AppDelegate : public QObject {
public:
    /// Throws StoreError or platform::FileError if the database can't be used.
    explicit AppDelegate(AppServices services);
    ~AppDelegate() override;

    /// Shows the tray icon and the window. At login, shows the window only if the setup needs attention or
    /// there is no tray.
    void launch(bool isAtLogin);
    /// Opens the main window (users know it as "the panel") and brings it to the front. Some desktops allow
    /// that only after a click, which the activation token proves. The token may be empty.
    void openPanel(const std::string& activationToken = {});
    /// Calls openPanel() because the user has started the program again. Returns false if this instance is
    /// about to end, so that the new one may take its place.
    bool reopen(const std::string& activationToken);
    void quit(Quitting::Reason reason) { quitting_.request(reason); }
    bool isQuitting() const { return quitting_.isUnderWay(); }
    /// Quits after the display was lost, when Qt's event loop no longer runs. Returns when everything that
    /// was said is saved, as far as the disk has space.
    void quitWithoutDisplay(QtMainLoop& loop);
    /// Returns whether the program is to start again once it has ended.
    bool isRelaunching() const { return quitting_.isRestart(); }

    AppModel& model() { return model_; }
    MainWindow* window() { return window_.get(); } ///< null until it is first shown

protected:
    bool eventFilter(QObject* object, QEvent* event) override;

private:
    AppServices withDialogs(AppServices services); ///< adds the functions that need a window
    /// Implements launch(), after waiting up to `maxTraySeconds` for the desktop's system tray to appear.
    void launchWithTray(bool isAtLogin, int maxTraySeconds);
    /// Returns the main window, over which questions open. Returns null if it is closed or minimised.
    QWidget* visibleWindow() const;
    bool confirmQuitting();
    void prepareX11Logout(QSessionManager& session);
    bool quitForLogout(QSessionManager* x11Session);

    const std::shared_ptr<Mailbox> mailbox_;
    AppModel model_;
    Quitting quitting_;
    WaylandSession waylandSession_;
    std::unique_ptr<MenuContent> menu_;
    std::unique_ptr<MenuBarLabel> trayIcon_;
    std::unique_ptr<MainWindow> window_;
};

} // namespace lavena

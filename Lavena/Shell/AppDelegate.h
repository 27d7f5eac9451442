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

/// The running application: the model, the tray icon and the window, and all requests to show the window or
/// to quit. For the main loop's thread only.
class AppDelegate : public QObject {
public:
    /// Throws what AppModel throws.
    explicit AppDelegate(AppServices services);
    ~AppDelegate() override;

    /// Shows the window at once if started by hand; at login only if the setup needs attention or there is no
    /// tray.
    void launch(bool isAtLogin);
    /// Brings the window to the front. The desktop issued the token for that; it may be empty.
    void openPanel(const std::string& activationToken = {});
    /// The same when the user starts the program again. Returns false if this instance is about to end: then
    /// the new one may take its place.
    bool reopen(const std::string& activationToken);
    void quit(Quitting::By by) { quitting_.request(by); }
    bool isQuitting() const { return quitting_.isUnderWay(); }
    /// Quits as far as possible without Qt's event loop. Returns when nothing can be lost any more.
    void quitWithoutDisplay(QtMainLoop& loop);
    /// Whether the program restarts once it has ended.
    bool isRelaunching() const { return quitting_.isRestart(); }

    AppModel& model() { return model_; }
    MainWindow* window() { return window_.get(); } ///< null until it is first shown

protected:
    bool eventFilter(QObject* object, QEvent* event) override;

private:
    AppServices withDialogs(AppServices services);
    void showTrayIcon(bool isAtLogin, int retries);
    /// The window over which questions open; null if the user sees none.
    QWidget* visibleWindow() const;
    bool confirmQuitting();
    void endSession(QSessionManager& session);
    bool quitForLogout();

    const std::shared_ptr<Mailbox> mailbox_;
    AppModel model_;
    Quitting quitting_;
    WaylandSession session_;
    std::unique_ptr<MenuContent> menu_;
    std::unique_ptr<MenuBarLabel> label_;
    std::unique_ptr<MainWindow> window_;
};

} // namespace lavena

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

/// The application between its start and its end: one model, one icon in the tray, one window, and whoever
/// wants to see that or asks it to end. Lives on the application's main loop.
class AppDelegate : public QObject {
public:
    /// Throws what AppModel throws.
    explicit AppDelegate(AppServices services);
    ~AppDelegate() override;

    /// Started by hand, it shows the window at once; at login only when the setup needs attention or there is
    /// no tray.
    void launch(bool isAtLogin);
    /// Brings the window to the front. The token is what the desktop gave for that; may be empty.
    void openPanel(const std::string& activationToken = {});
    /// The same for who starts the program again. False while it is about to end: then his start may take its
    /// place.
    bool reopen(const std::string& activationToken);
    void quit(Quitting::By by) { quitting_.request(by); }
    bool isQuitting() const { return quitting_.isUnderWay(); }
    /// Quits without Qt's loop, as far as that goes: returns when nothing would be lost any more.
    void quitWithoutDisplay(QtMainLoop& loop);
    /// Whether the program is to start again once it has ended.
    bool isRelaunching() const { return quitting_.isRestart(); }

    AppModel& model() { return model_; }
    MainWindow* window() { return window_.get(); } ///< null until it is first shown

protected:
    bool eventFilter(QObject* object, QEvent* event) override;

private:
    AppServices withWindows(AppServices services);
    void showLabel(bool isAtLogin, int patience);
    /// For questions to stand over; null while the user sees none.
    QWidget* visibleWindow() const;
    bool confirmQuitting();
    void endSession(QSessionManager& session);
    bool maySessionEnd();

    const std::shared_ptr<Mailbox> mailbox_;
    AppModel model_;
    Quitting quitting_;
    WaylandSession session_;
    std::unique_ptr<MenuContent> menu_;
    std::unique_ptr<MenuBarLabel> label_;
    std::unique_ptr<MainWindow> window_;
};

} // namespace lavena

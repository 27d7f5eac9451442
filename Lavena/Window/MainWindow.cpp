#include "Lavena/Window/MainWindow.h"

#include "Lavena/Model/AppModel.h"
#include "Lavena/Setup/SetupView.h"

#include <QHBoxLayout>

namespace lavena {

struct MainWindow::Parts {
    AppModel& model;
};

MainWindow::MainWindow(AppModel& model) : parts_(new Parts{model}) {
    setWindowTitle("Lavena");
    resize(1120, 720);
    (new QHBoxLayout(this))->addWidget(new SetupView(model));
    model.addObserver(*this);
}

MainWindow::~MainWindow() { parts_->model.removeObserver(*this); }

void MainWindow::bringForward(const QString& activationToken) {
    // Qt hands the token to the desktop with the next activation.
    if (!activationToken.isEmpty()) qputenv("XDG_ACTIVATION_TOKEN", activationToken.toUtf8());
    showNormal();
    raise();
    activateWindow();
}

void MainWindow::changed(Changes) {}

} // namespace lavena

#include "Lavena/Controls/Style.h"
#include "Lavena/Model/AppModel.h"
#include "Lavena/Shell/QtMainLoop.h"
#include "Lavena/Window/MainWindow.h"
#include "Platform/Tasks/Task.h"

#include <QApplication>

int main(int count, char** arguments) {
    QApplication application(count, arguments);
    lavena::Style::prepare(application);
    int status;
    {
        lavena::QtMainLoop loop;
        lavena::AppModel model{lavena::AppServices(loop)};
        lavena::MainWindow window(model);
        window.bringForward();
        status = application.exec();
    }
    platform::waitForAllTasks();
    return status;
}

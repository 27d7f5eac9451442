#include "Lavena/Shell/SetupSnapshots.h"

#include "Lavena/Setup/Panes.h"
#include "Lavena/Shell/AppDelegate.h"
#include "Lavena/Window/MainWindow.h"
#include "Lavena/Window/Onboarding.h"
#include "Platform/Tasks/MainLoop.h"

#include <QFile>
#include <QPixmap>

#include <functional>
#include <memory>
#include <vector>

namespace lavena {

namespace {

/// Something to do after a pause, in which the window draws what the previous step has changed.
struct Step {
    double waitSeconds;
    std::function<void()> act;
};

/// Returns the widget with the questions of the first run, or null if it isn't open.
QWidget* findOnboarding(const MainWindow* window) {
    for (auto* widget : window->findChildren<QWidget*>())
        if (dynamic_cast<Onboarding*>(widget)) return widget;
    return nullptr;
}

/// Runs the steps one after the other, beginning with `next`.
void run(platform::MainLoop& loop, const std::shared_ptr<const std::vector<Step>>& steps, std::size_t next) {
    if (next == steps->size()) return;
    loop.after((*steps)[next].waitSeconds, [&loop, steps, next] {
        (*steps)[next].act();
        run(loop, steps, next + 1);
    });
}

} // namespace

void takeSetupSnapshots(AppDelegate& application, platform::MainLoop& loop, const platform::Path& folder) {
    AppModel& model = application.model();
    const auto save = [folder](QWidget* widget, const std::string& name) {
        widget->grab().save(QFile::decodeName((folder / name).c_str()));
    };

    std::vector<Step> steps{
        {2.5, [&application] { application.openPanel(); }},
        {1,
         [&application, &model, save] {
             if (QWidget* sheet = findOnboarding(application.window())) {
                 save(sheet, "onboarding.png");
                 model.hideOnboarding();
             }
             model.setSelection(SidebarItem::setup());
         }},
        // Make the window high enough to show most of a pane.
        {0.5, [&application] { application.window()->resize(1080, 1250); }},
    };
    for (std::size_t index = 0; index < paneChoices.size(); ++index) {
        steps.push_back({0, [&model, index] { model.setSetupPane(SetupPane(index)); }});
        steps.push_back({1.2, [&application, save, name = std::string(paneChoices[index].name)] {
                             save(application.window(), "setup-" + name + ".png");
                         }});
    }
    steps.push_back({0, [&application] { application.quit(Quitting::Reason::user); }});
    run(loop, std::make_shared<const std::vector<Step>>(std::move(steps)), 0);
}

} // namespace lavena

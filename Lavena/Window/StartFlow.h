#pragma once

#include <functional>

class QWidget;

namespace lavena {

class AppModel;

/// Starts a recording that the user has asked for in the window or in the tray's menu. Before that, reminds
/// them to tell the other people in the call.
///
/// If something is missing, such as the speech model, shows the setup page instead, and calls `openPanel` to
/// open the main window. Questions appear over `window`: the main window, or null if the user doesn't see it.
namespace StartFlow {

void run(AppModel& model, QWidget* window, const std::function<void()>& openPanel);

} // namespace StartFlow

/// Reminds the user to tell the other people that they are recorded. Usually asks a question, and returns
/// whether the user has confirmed it. If the user has switched that off, only shows a notification and
/// returns true.
namespace ConsentPrompt {

bool confirm(AppModel& model, QWidget* window);

} // namespace ConsentPrompt

} // namespace lavena

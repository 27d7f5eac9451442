#pragma once

#include <functional>

class QWidget;

namespace lavena {

class AppModel;

/// Starts a recording by hand, from the window or the tray's menu. If something is missing, says so and opens
/// the setup; otherwise first reminds the user to tell the others. Questions open over `window`, which is
/// null if none is visible.
namespace StartFlow {

void run(AppModel& model, QWidget* window, const std::function<void()>& openPanel);

} // namespace StartFlow

/// Returns whether the recording may start. May ask the user, who can switch that off.
namespace ConsentPrompt {

bool confirm(AppModel& model, QWidget* window);

} // namespace ConsentPrompt

} // namespace lavena

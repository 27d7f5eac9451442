#pragma once

#include <functional>

class QWidget;

namespace lavena {

class AppModel;

/// A start by hand, from the window or the tray's menu: says what is missing and opens the setup there, or
/// reminds the user to tell the others, then starts. Questions stand over the window; null while there is
/// none to be seen.
namespace StartFlow {

void run(AppModel& model, QWidget* window, const std::function<void()>& openPanel);

} // namespace StartFlow

/// Whether the start may go ahead. May ask the user, and then never again.
namespace ConsentPrompt {

bool confirm(AppModel& model, QWidget* window);

} // namespace ConsentPrompt

} // namespace lavena

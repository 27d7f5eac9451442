#pragma once

#include "LavenaCore/Records/Meeting.h"

class QMenu;
class QWidget;

namespace lavena {

class AppModel;

/// What the user can do with a meeting: show its file, rename it and delete it. Dialogs open over the window
/// of `owner`.
namespace MeetingActions {

/// Adds all of these actions to a menu.
void addTo(QMenu& menu, AppModel& model, const Meeting& meeting, QWidget* owner);
/// Asks for a new title, and renames the meeting.
void rename(AppModel& model, const Meeting& meeting, QWidget* owner);
/// Deletes the meeting after asking the user. Does nothing while it is being recorded or transcribed.
void askToDelete(AppModel& model, const Meeting& meeting, QWidget* owner);

} // namespace MeetingActions

} // namespace lavena

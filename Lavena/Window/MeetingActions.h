#pragma once

#include "LavenaCore/Records/Meeting.h"

class QMenu;
class QWidget;

namespace lavena {

class AppModel;

/// What can be done with one meeting, wherever it is shown. The dialogs stand over the window of `owner`.
namespace MeetingActions {

void addTo(QMenu& menu, AppModel& model, const Meeting& meeting, QWidget* owner);
void rename(AppModel& model, const Meeting& meeting, QWidget* owner);
/// Nothing happens for the meeting that is being recorded, or still being written down.
void askToDelete(AppModel& model, const Meeting& meeting, QWidget* owner);

} // namespace MeetingActions

} // namespace lavena

#pragma once

#include "LavenaCore/Records/Meeting.h"

class QMenu;
class QWidget;

namespace lavena {

class AppModel;

/// The actions for one meeting, wherever it is shown. Their dialogs open over the window of `owner`.
namespace MeetingActions {

void addTo(QMenu& menu, AppModel& model, const Meeting& meeting, QWidget* owner);
void rename(AppModel& model, const Meeting& meeting, QWidget* owner);
/// Does nothing for a meeting that is being recorded or transcribed.
void askToDelete(AppModel& model, const Meeting& meeting, QWidget* owner);

} // namespace MeetingActions

} // namespace lavena

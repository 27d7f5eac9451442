#include "Lavena/Window/StartFlow.h"

#include "Lavena/Model/AppModel.h"

namespace lavena {

void StartFlow::run(AppModel& model, const std::function<void()>&) {
    if (ConsentPrompt::confirm(model)) model.startMeeting();
}

bool ConsentPrompt::confirm(AppModel&) { return true; }

} // namespace lavena

#include "Lavena/Window/StartFlow.h"

#include "Lavena/Controls/Alert.h"
#include "Lavena/Model/AppModel.h"
#include "Lavena/Texts/L.h"

namespace lavena {

void StartFlow::run(AppModel& model, QWidget* window, const std::function<void()>& openPanel) {
    model.refreshReadiness();
    if (const auto blocker = model.startBlocker()) {
        model.showError(L::blocked(*blocker));
        model.setSetupPane(SetupPane::general);
        model.setSelection(SidebarItem::setup());
        return openPanel(); // the main window, which now has the setup page
    }
    if (ConsentPrompt::confirm(model, window)) model.startMeeting();
}

bool ConsentPrompt::confirm(AppModel& model, QWidget* window) {
    if (!model.state().settings.consentReminder) {
        model.notifyAboutConsent(); // a notification instead of the question below
        return true;
    }
    const auto answer = Alert{.title = L::consentTitle(),
                              .message = L::consentBody(),
                              .accept = L::start(),
                              .dontShowAgain = L::dontShowAgain()}
                            .ask(window);
    if (answer.dontShowAgain)
        model.update([](LavenaSettings& settings) { settings.consentReminder = false; });
    return answer.isAccepted;
}

} // namespace lavena

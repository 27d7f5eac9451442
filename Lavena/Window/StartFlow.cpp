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
        return openPanel();
    }
    if (ConsentPrompt::confirm(model, window)) model.startMeeting();
}

bool ConsentPrompt::confirm(AppModel& model, QWidget* window) {
    if (!model.state().settings.consentReminder) {
        model.notifyOfConsent();
        return true;
    }
    const auto answer = Alert{.title = L::consentTitle(),
                              .message = L::consentBody(),
                              .accept = L::start(),
                              .suppression = L::dontShowAgain()}
                            .ask(window);
    if (answer.isSuppressed) model.update([](LavenaSettings& settings) { settings.consentReminder = false; });
    return answer.isAccepted;
}

} // namespace lavena

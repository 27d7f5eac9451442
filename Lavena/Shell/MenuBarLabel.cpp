#include "Lavena/Shell/MenuBarLabel.h"

#include "Lavena/Controls/Label.h"
#include "Lavena/Controls/TrayIcon.h"
#include "Lavena/Model/AppModel.h"
#include "Lavena/Texts/L.h"

namespace lavena {

MenuBarLabel::MenuBarLabel(AppModel& model, QMenu& menu, std::function<void()> onClick) : model_(model) {
    icon_.setContextMenu(&menu);
    QObject::connect(&icon_, &QSystemTrayIcon::activated,
                     [onClick](QSystemTrayIcon::ActivationReason reason) {
                         if (reason == QSystemTrayIcon::Trigger) onClick();
                     });
    draw();
    icon_.show();
    model.addObserver(*this);
}

MenuBarLabel::~MenuBarLabel() { model_.removeObserver(*this); }

void MenuBarLabel::changed(Changes changes) {
    if (changes.has(Change::recording | Change::settings)) draw();
}

void MenuBarLabel::draw() {
    using namespace MenuBarIcon;
    const AppState& state = model_.state();
    const Badge badge = state.recording.isIdle()        ? Badge::none
                        : state.recording.isRecording() ? Badge::recording
                                                        : Badge::busy;
    const auto indicator = indicatorWithRawValue(state.settings.effectiveIndicator());
    icon_.setIcon(image(state.settings.menuBarIcon, badge, indicator.value_or(Indicator::tint)));
    icon_.setToolTip(plain(L::menuBarLabel(!state.recording.isIdle())));
}

} // namespace lavena

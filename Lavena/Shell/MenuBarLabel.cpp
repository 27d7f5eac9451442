#include "Lavena/Shell/MenuBarLabel.h"

#include "Lavena/Controls/Label.h"
#include "Lavena/Controls/TrayIcon.h"
#include "Lavena/Model/AppModel.h"
#include "Lavena/Texts/L.h"

namespace lavena {

MenuBarLabel::MenuBarLabel(AppModel& model, QMenu& menu, std::function<void()> onClick) : model_(model) {
    trayIcon_.setContextMenu(&menu);
    QObject::connect(&trayIcon_, &QSystemTrayIcon::activated,
                     [onClick](QSystemTrayIcon::ActivationReason reason) {
                         if (reason == QSystemTrayIcon::Trigger) onClick();
                     });
    draw();
    trayIcon_.show();
    model.addObserver(*this);
}

MenuBarLabel::~MenuBarLabel() { model_.removeObserver(*this); }

void MenuBarLabel::changed(Changes changes) {
    if (changes.has(Change::recording | Change::settings)) draw();
}

/// Updates the tray icon's picture and its tooltip.
void MenuBarLabel::draw() {
    using namespace MenuBarIcon;
    const AppState& state = model_.state();
    const Badge badge = state.recording.isIdle()        ? Badge::none
                        : state.recording.isRecording() ? Badge::recording
                                                        : Badge::busy;
    const auto indicator = indicatorWithRawValue(state.settings.effectiveIndicator());
    trayIcon_.setIcon(image(state.settings.menuBarIcon, badge, indicator.value_or(Indicator::tint)));
    trayIcon_.setToolTip(toQString(L::menuBarLabel(!state.recording.isIdle())));
}

} // namespace lavena

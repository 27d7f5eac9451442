#include "Lavena/Window/Onboarding.h"

#include "Lavena/Controls/Buttons.h"
#include "Lavena/Controls/Card.h"
#include "Lavena/Controls/Switch.h"
#include "Lavena/Texts/L.h"
#include "Platform/Text/Languages.h"

#include <QComboBox>
#include <QHBoxLayout>
#include <QKeyEvent>
#include <QPainter>
#include <QRadioButton>
#include <QShowEvent>
#include <QTimer>
#include <QVBoxLayout>

namespace lavena {

Onboarding::Onboarding(AppModel& model)
    : View(model),
      manualStart_(new QRadioButton(escapedForButton(L::welcomeAutoOff()))),
      automaticStart_(new QRadioButton(escapedForButton(L::welcomeAutoOn()))),
      language_(new QComboBox),
      updates_(new Switch),
      continue_(makeButton(L::continueSetup(), [this] {
          model_.finishOnboarding(automaticStart_->isChecked(),
                                  language_->currentData().toString().toStdString(), updates_->isChecked());
      })) {
    using Style::layoutUnits;
    setAccessibleName(toQString(L::welcomeTitle()));
    for (const std::string& code : L::sortedLanguages())
        language_->addItem(toQString(L::languageName(code)), toQString(code));
    language_->setMaximumWidth(layoutUnits(75));

    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(layoutUnits(5), layoutUnits(5), layoutUnits(5), layoutUnits(5));
    column->setSpacing(layoutUnits(3.25));
    column->addWidget(new Label(L::welcomeTitle(), Style::Colour::text, Style::TextSize::title, QFont::Bold));
    column->addWidget(new Label(L::welcomeIntro()));

    auto* start = new QVBoxLayout;
    start->setSpacing(layoutUnits(1.25));
    start->addWidget(
        new Label(L::welcomeWhen(), Style::Colour::text, Style::TextSize::body, QFont::DemiBold));
    start->addWidget(manualStart_);
    start->addWidget(automaticStart_);
    start->addWidget(new Label(L::welcomeConsent(), Style::Colour::secondaryText, Style::TextSize::caption));
    column->addLayout(start);

    auto* rows = new Card;
    rows->add(new CardRow(L::language(), {}, language_));
    rows->add(new CardRow(L::updatesAutoToggle(), L::updatesAutoHelp(), updates_));
    column->addWidget(rows);

    auto* last = new QHBoxLayout;
    last->addStretch();
    continue_->setDefault(true);
    for (QWidget* each : std::initializer_list<QWidget*>{manualStart_, automaticStart_, language_, updates_})
        ignoreReturnKey(each);
    last->addWidget(continue_);
    column->addLayout(last);
}

void Onboarding::showEvent(QShowEvent* event) {
    QWidget::showEvent(event);
    if (event->spontaneous() || isOpen_) return;
    isOpen_ = true;
    const LavenaSettings& settings = state().settings;
    (settings.autoRecord ? automaticStart_ : manualStart_)->setChecked(true);
    updates_->setChecked(settings.checkUpdatesAutomatically);
    const std::string language = model_.isFirstRun()
                                     ? LavenaSettings::suggestedLanguage(platform::languages::preferred())
                                     : settings.language;
    continue_->setFocus();
    language_->setCurrentIndex(std::max(0, language_->findData(toQString(language))));
}

void Onboarding::hideEvent(QHideEvent* event) {
    QWidget::hideEvent(event);
    // If the window is only minimised, or bringForward() hides it and shows it again at once, `isOpen_` stays
    // true. Then showEvent() keeps what the user has chosen.
    if (!event->spontaneous()) QTimer::singleShot(0, this, [this] { isOpen_ = isVisible(); });
}

void Onboarding::keyPressEvent(QKeyEvent* event) {
    if (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter) return continue_->click();
    QWidget::keyPressEvent(event);
}

void Onboarding::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    Style::drawBox(painter, rect(), Style::colour(Style::Colour::surface),
                   Style::colour(Style::Colour::hairline), Style::cornerRadius() + 4);
}

} // namespace lavena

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

#include <utility>

namespace lavena {

Onboarding::Onboarding(AppModel& model)
    : View(model),
      byHand_(new QRadioButton(plainForButton(L::welcomeAutoOff()))),
      automatically_(new QRadioButton(plainForButton(L::welcomeAutoOn()))),
      language_(new QComboBox),
      updates_(new Switch),
      continue_(makeButton(L::continueSetup(), [this] {
          model_.finishOnboarding(automatically_->isChecked(),
                                  language_->currentData().toString().toStdString(), updates_->isChecked());
      })) {
    using Style::step;
    setAccessibleName(plain(L::welcomeTitle()));
    for (const std::string& code : L::sortedLanguages())
        language_->addItem(plain(L::languageName(code)), plain(code));
    language_->setMaximumWidth(step(75));

    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(step(5), step(5), step(5), step(5));
    column->setSpacing(step(3.25));
    column->addWidget(new Label(L::welcomeTitle(), Style::Colour::text, Style::TextSize::title, QFont::Bold));
    column->addWidget(new Label(L::welcomeIntro()));

    auto* when = new QVBoxLayout;
    when->setSpacing(step(1.25));
    when->addWidget(new Label(L::welcomeWhen(), Style::Colour::text, Style::TextSize::body, QFont::DemiBold));
    when->addWidget(byHand_);
    when->addWidget(automatically_);
    when->addWidget(new Label(L::welcomeConsent(), Style::Colour::secondaryText, Style::TextSize::caption));
    column->addLayout(when);

    auto* rows = new Card;
    rows->add(new CardRow(L::language(), {}, language_));
    rows->add(new CardRow(L::updatesAutoToggle(), L::updatesAutoHelp(), updates_));
    column->addWidget(rows);

    auto* last = new QHBoxLayout;
    last->addStretch();
    continue_->setDefault(true);
    for (QWidget* each : std::initializer_list<QWidget*>{byHand_, automatically_, language_, updates_})
        ignoreReturnKey(each);
    last->addWidget(continue_);
    column->addLayout(last);
}

void Onboarding::showEvent(QShowEvent* event) {
    QWidget::showEvent(event);
    if (event->spontaneous() || std::exchange(isOpen_, true)) return;
    const LavenaSettings& settings = state().settings;
    (settings.autoRecord ? automatically_ : byHand_)->setChecked(true);
    updates_->setChecked(settings.checkUpdatesAutomatically);
    const std::string language = model_.isFirstRun()
                                     ? LavenaSettings::suggestedLanguage(platform::languages::preferred())
                                     : settings.language;
    continue_->setFocus();
    language_->setCurrentIndex(std::max(0, language_->findData(plain(language))));
}

void Onboarding::hideEvent(QHideEvent* event) {
    QWidget::hideEvent(event);
    // What the user has chosen is kept if the window is only minimised, or is hidden and shown again at once
    // to come to the front.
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

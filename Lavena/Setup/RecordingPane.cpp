#include "Lavena/Controls/Buttons.h"
#include "Lavena/Controls/TextField.h"
#include "Lavena/Setup/Panes.h"
#include "Lavena/Setup/StatusLabel.h"
#include "Lavena/Texts/L.h"
#include "LavenaSpeakers/SpeakerDiarizer.h"

#include <QGridLayout>
#include <QTimer>
#include <QVBoxLayout>

#include <algorithm>
#include <chrono>
#include <utility>

namespace lavena {

using Style::Colour;
using Style::layoutUnits;

namespace {

bool contains(const std::vector<std::string>& keys, const std::string& key) {
    return std::ranges::find(keys, key) != keys.end();
}

Label* makeHelp(std::string_view text) {
    return new Label(text, Colour::secondaryText, Style::TextSize::caption);
}

} // namespace

RecordingPane::RecordingPane(AppModel& model)
    : Pane(model),
      vocabulary_(new TextField(L::vocabularyPrompt(), {.minimumLines = 2, .maximumLines = 4})),
      vocabularySaveTimer_(new QTimer(this)) {
    addAutomaticStart();
    addSection(L::manualStartSection())
        ->add(makeToggle(L::consentReminderToggle(), L::consentReminderHelp(),
                         &LavenaSettings::consentReminder));
    addSpeech();
    addModel();
}

RecordingPane::~RecordingPane() { saveVocabulary(); }

void RecordingPane::hideEvent(QHideEvent* event) {
    Pane::hideEvent(event);
    saveVocabulary();
}

void RecordingPane::addAutomaticStart() {
    auto* section = addSection(L::autoSection());
    section->add(makeToggle(L::autoToggle(), L::autoHelp(), &LavenaSettings::autoRecord));
    auto* blocker = section->add(makeStartBlockerRow());
    auto* apps = section->add(makeCallApps());
    auto* newApps =
        section->add(makeToggle(L::autoNewApps(), L::autoNewAppsHelp(), &LavenaSettings::autoNewApps));
    auto* limit = section->add(makeToggle(L::limitHours(), {}, &LavenaSettings::limitHours));
    auto* hours = section->add(new CardRow(L::hours(), {}, makeActiveHours()));
    autoRefresh([=, this] {
        const bool isOn = settings().autoRecord;
        blocker->setVisible(isOn && model_.startBlocker());
        apps->setVisible(isOn && !model_.callAppChoices().empty());
        for (QWidget* row : {newApps, limit}) row->setVisible(isOn);
        limit->setHelp(settings().limitHours ? L::hoursHelp() : "");
        hours->setVisible(isOn && settings().limitHours);
    });
}

/// Returns a row that says why no recording can start automatically now. It has a button that helps, if there
/// is anything to do.
QWidget* RecordingPane::makeStartBlockerRow() {
    auto* reason = new StatusLabel;
    auto* permissions = makeButton(L::setUpButton(), [this] { model_.setSetupPane(SetupPane::general); });
    auto* prepare = makeButton({}, [this] { model_.prepareModel(); });
    autoRefresh([=, this] {
        const auto blocker = model_.startBlocker();
        permissions->setVisible(blocker == StartBlocker::permissions);
        prepare->setVisible(blocker && *blocker != StartBlocker::permissions &&
                            *blocker != StartBlocker::modelPreparing);
        prepare->setText(escapedForButton(
            blocker == StartBlocker::modelNotPrepared ? L::prepareModel() : L::downloadAndPrepare()));
        if (blocker) reason->set(Symbol::exclamationCircle, Colour::warning, L::autoBlocked(*blocker));
    });
    return sideBySide({reason, permissions, prepare});
}

/// Returns check boxes for the applications whose calls can start a recording.
QWidget* RecordingPane::makeCallApps() {
    constexpr int columns = 2;
    auto* all = new QWidget;
    auto* column = new QVBoxLayout(all);
    column->setSpacing(layoutUnits(2));
    column->addWidget(new Label(L::autoApps()));
    auto* grid = new QGridLayout;
    grid->setHorizontalSpacing(layoutUnits(3));
    grid->setVerticalSpacing(layoutUnits(1.5));
    for (int i = 0; i < columns; ++i) grid->setColumnStretch(i, 1);
    column->addLayout(grid);
    auto* browserHelp = makeHelp(L::browserHelp());
    column->addWidget(browserHelp);

    struct Cell {
        QWidget* content;
        LineCheckBox* checkBox; ///< a part of `content`
    };
    struct Shown {
        std::vector<CallAppChoice> apps;
        std::vector<Cell> cells = {}; ///< the cell of the grid for each application
    };
    autoRefresh([=, this, shown = Shown()]() mutable {
        const auto& enabled = settings().autoApps;
        // The check boxes are created again only if there are other applications than before.
        if (auto apps = model_.callAppChoices(); apps != shown.apps) {
            for (const Cell& cell : std::exchange(shown.cells, {})) delete cell.content;
            shown.apps = std::move(apps);
            for (const CallAppChoice& app : shown.apps) {
                auto* checkBox = new LineCheckBox(app.name, [this, key = app.key](bool isOn) {
                    model_.update([&](LavenaSettings& settings) {
                        std::erase(settings.autoApps, key);
                        if (isOn) settings.autoApps.push_back(key);
                    });
                });
                if (app.isBrowser) setPlainToolTip(*checkBox, L::browserHelp());
                auto* remove =
                    app.isDiscovered
                        ? new SymbolButton(Symbol::xmark, L::removeFromList() + ": " + app.name,
                                           [this, key = app.key] { model_.hideDiscoveredApp(key); })
                        : nullptr;
                QWidget* content = remove ? sideBySide({checkBox, remove}) : sideBySide({checkBox});
                const int index = int(shown.cells.size());
                grid->addWidget(content, index / columns, index % columns);
                shown.cells.push_back({content, checkBox});
            }
        }
        for (std::size_t i = 0; i < shown.cells.size(); ++i)
            shown.cells[i].checkBox->setChecked(contains(enabled, shown.apps[i].key));
        browserHelp->setVisible(contains(enabled, "browser"));
    });
    return all;
}

QWidget* RecordingPane::makeActiveHours() {
    const auto makeField = [this](std::string_view name, std::int64_t LavenaSettings::*setting) {
        auto* field =
            new TimeField(name, [this, setting](int minutes) { set(setting, std::int64_t(minutes)); });
        autoRefresh([this, field, setting] { field->setMinutes(settings().*setting); });
        return field;
    };
    return sideBySide({makeField(L::from(), &LavenaSettings::activeFrom), new LineLabel("–"),
                       makeField(L::to(), &LavenaSettings::activeTo)});
}

void RecordingPane::addSpeech() {
    auto* section = addSection(L::speechSection());
    section->add(
        new CardRow(L::language(), {},
                    makeChoice(
                        L::sortedLanguages(), [](const std::string& code) { return L::languageName(code); },
                        &LavenaSettings::language)));
    section->add(makeVocabulary());
    section->add(makeToggle(L::echoToggle(), L::echoHelp(), &LavenaSettings::echoSuppression));
    const bool isSupported = SpeakerDiarizer::isSupported();
    section
        ->add(makeToggle(
            L::speakersToggle(), isSupported ? L::speakersHelp() : L::speakersNeedMacOS15(),
            [this, isSupported] { return isSupported && settings().identifySpeakers; },
            [this](bool isOn) { set(&LavenaSettings::identifySpeakers, isOn); }))
        ->setEnabled(isSupported);
}

QWidget* RecordingPane::makeVocabulary() {
    using namespace std::chrono_literals;
    // The text is saved when the user stops typing for a moment.
    vocabularySaveTimer_->setSingleShot(true);
    vocabularySaveTimer_->setInterval(700ms);
    connect(vocabularySaveTimer_, &QTimer::timeout, this,
            [this] { set(&LavenaSettings::vocabulary, vocabulary_->text()); });
    vocabulary_->setText(settings().vocabulary);
    vocabulary_->setAccessibleName(toQString(L::vocabulary()));
    vocabulary_->onChange = [this] { vocabularySaveTimer_->start(); };

    auto* all = new QWidget;
    auto* column = new QVBoxLayout(all);
    column->setSpacing(layoutUnits(1));
    column->addWidget(new Label(L::vocabulary()));
    column->addWidget(vocabulary_);
    column->addWidget(makeHelp(L::vocabularyHelp()));
    return all;
}

void RecordingPane::saveVocabulary() {
    if (!vocabularySaveTimer_->isActive()) return;
    vocabularySaveTimer_->stop();
    set(&LavenaSettings::vocabulary, vocabulary_->text());
}

void RecordingPane::addModel() {
    auto* section = addSection(L::speechModel());
    std::vector<std::string> models;
    for (const SpeechModelOption& option : SpeechModelOption::all()) models.push_back(option.id);
    auto* choice = makeChoice(
        models, [](const std::string& id) { return L::modelName(id); }, &LavenaSettings::speechModel);
    section->add(new CardRow("Model", {}, choice));

    auto* statusView = new ModelStatusView;
    auto* prepare = makeButton({}, [this] { model_.prepareModel(); });
    section->add(sideBySide({statusView, prepare}));
    autoRefresh([=, this] {
        const ModelStatus& status = state().modelStatus;
        statusView->set(status);
        const std::string action = ModelStatusView::action(status);
        prepare->setText(escapedForButton(action));
        prepare->setVisible(!action.empty());
        choice->setEnabled(state().recording.isIdle() && status.kind != ModelStatus::Case::downloading &&
                           status.kind != ModelStatus::Case::loading);
    });
}

} // namespace lavena

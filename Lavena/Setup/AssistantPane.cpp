#include "Lavena/Controls/Alert.h"
#include "Lavena/Controls/Buttons.h"
#include "Lavena/Model/Keychain.h"
#include "Lavena/Setup/Disclosure.h"
#include "Lavena/Setup/Panes.h"
#include "Lavena/Setup/StatusLabel.h"
#include "Lavena/Texts/L.h"
#include "Platform/Text/WhiteSpace.h"

#include <QApplication>
#include <QPointer>
#include <QTimer>

namespace lavena {

using platform::text::Space;
using platform::text::trimmed;
using Style::Colour;
using Style::layoutUnits;

namespace {

/// Asks a question that stays open even if the pane disappears. That happens when a call begins, because the
/// window then shows its transcript.
void ask(const Alert& question, QWidget* window, const std::function<void()>& onAccept) {
    QTimer::singleShot(0, qApp, [question, window = QPointer(window), onAccept] {
        if (question.ask(window)) onAccept();
    });
}

} // namespace

AssistantPane::AssistantPane(AppModel& model) : Pane(model) {
    addProvider();
    addKey();
    addAdvanced();
    addProgram();
}

bool AssistantPane::usesLocalProgram() const { return settings().engine() != ChatEngine::api; }

void AssistantPane::addProvider() {
    auto* section = addSection(L::assistant());
    auto* apiName = new LineLabel(L::engineName(ChatEngine::api), Colour::secondaryText);
    // Shown instead of the choice below until the user allows local programs.
    auto* fixedRow = section->add(new CardRow(L::provider(), {}, apiName));
    std::vector<std::string> engines;
    for (const ChatEngine engine : allChatEngines) engines.emplace_back(rawValue(engine));
    auto* choice = new Choice(
        engines, [](const std::string& name) { return L::engineName(*chatEngineWithRawValue(name)); },
        [this](const std::string& name) { model_.setEngine(*chatEngineWithRawValue(name)); });
    auto* choiceRow = section->add(new CardRow(L::provider(), {}, choice));
    apiName->setMinimumHeight(choice->sizeHint().height()); // so that the switch below never moves

    section->add(makeToggle(
        L::localProgramsToggle(), L::localProgramsHelp(), [this] { return settings().allowLocalPrograms; },
        [this](bool isOn) {
            if (!isOn) return model_.setLocalProgramsAllowed(false);
            ask({.title = L::localProgramsQuestion(),
                 .message = L::localProgramsWarning(),
                 .accept = L::localProgramsAccept()},
                window(), [&model = model_] { model.setLocalProgramsAllowed(true); });
        }));

    autoRefresh([=, this] {
        const bool isAllowed = settings().allowLocalPrograms;
        fixedRow->setVisible(!isAllowed);
        choiceRow->setVisible(isAllowed);
        choice->choose(rawValue(settings().engine()));
        section->setFooter(usesLocalProgram() ? L::engineHelp()
                           : isAllowed        ? L::apiHelpShort()
                                              : L::apiHelpOnly());
    });
}

void AssistantPane::addKey() {
    auto* section = addSection(L::keySection(), L::apiKeyHelp());
    autoRefresh([=, this] { section->setVisible(!usesLocalProgram()); });
    if (Keychain::environmentKey()) {
        section->add(new StatusLabel)
            ->set(Symbol::checkmarkCircleFilled, Colour::done, L::apiKeyFromEnvironment());
        return;
    }

    auto* field = new QLineEdit;
    field->setEchoMode(QLineEdit::Password);
    field->setPlaceholderText("sk-ant-…");
    field->setMinimumWidth(layoutUnits(50));
    field->setAccessibleName(toQString(L::apiKey()));
    auto* save = makeButton(L::save(), [=, this] { saveKey(*field); });
    const auto enable = [=] {
        save->setEnabled(!trimmed(field->text().toStdString(), Space::blanksAndBreaks).empty());
    };
    enable();
    connect(field, &QLineEdit::textChanged, save, enable);
    connect(field, &QLineEdit::returnPressed, save, &QPushButton::click);
    section->add(new CardRow(L::apiKey(), {}, sideBySide({field, save})));

    auto* status = new StatusLabel;
    auto* remove = makeButton(L::removeKey(), [this] {
        ask({.title = L::removeKeyQuestion(),
             .message = L::removeKeyMessage(),
             .accept = L::removeKey(),
             .isDangerous = true},
            window(), [&model = model_] {
                model.setAPIKey("", [&model](bool isRemoved) {
                    if (!isRemoved) model.showError(L::keyRemovalFailed());
                });
            });
    });
    section->add(sideBySide({status, remove}));
    autoRefresh([=, this] {
        const bool hasKey = state().hasAPIKey;
        hasKey ? status->set(Symbol::checkmarkCircleFilled, Colour::done, L::keySaved())
               : status->set(Symbol::circle, Colour::secondaryText, L::noKey());
        remove->setVisible(hasKey);
    });
}

void AssistantPane::saveKey(QLineEdit& field) {
    const QString typed = field.text();
    const std::string key(trimmed(typed.toStdString(), Space::blanksAndBreaks));
    if (key.empty()) return;
    model_.setAPIKey(key, [&model = model_, field = QPointer(&field), typed](bool isSaved) {
        if (!isSaved) return model.showError(L::keychainFailed());
        if (field && field->text() == typed) field->clear();
    });
}

void AssistantPane::addAdvanced() {
    auto* section = addSection();
    auto* advanced = section->add(new Disclosure(L::advanced()));
    advanced->add(new CardRow(L::effort(), {},
                              makeChoice(
                                  LavenaSettings::efforts(),
                                  [](const std::string& effort) { return L::effortName(effort); },
                                  &LavenaSettings::claudeEffort)));
    advanced->add(makeToggle(L::showUsage(), {}, &LavenaSettings::showUsage));
    autoRefresh([=, this] { section->setVisible(!usesLocalProgram()); });
}

void AssistantPane::addProgram() {
    auto* section = addSection(L::programSection());
    auto* programStatus = section->add(new StatusLabel);

    auto* modelField = new QLineEdit;
    modelField->setPlaceholderText(toQString(L::engineModelPrompt()));
    modelField->setMinimumWidth(layoutUnits(50));
    const auto storedModel = [this] {
        const auto& models = settings().cliModels;
        const auto found = models.find(std::string(rawValue(settings().engine())));
        return toQString(found == models.end() ? "" : found->second);
    };
    const auto showModel = [=] {
        if (modelField->text() != storedModel()) modelField->setText(storedModel());
    };
    connect(modelField, &QLineEdit::textEdited, this, [=, this](const QString& text) {
        const std::string typed(trimmed(text.toStdString(), Space::blanks));
        model_.update([&](LavenaSettings& settings) {
            const std::string engine(rawValue(settings.engine()));
            if (typed.empty())
                settings.cliModels.erase(engine);
            else
                settings.cliModels[engine] = typed;
        });
        showModel();
    });
    section->add(new CardRow("Model", {}, modelField));

    const auto isMissing = [this] {
        return state().cliPaths && !state().cliPaths->contains(std::string(rawValue(settings().engine())));
    };
    auto* check =
        makeButton({}, [=, this] { isMissing() ? model_.refreshPrograms() : model_.checkEngine(); });
    auto* resultLabel = (new StatusLabel)->withSelectableText();
    section->add(sideBySide({check, resultLabel}));

    autoRefresh([=, this] {
        section->setVisible(usesLocalProgram());
        if (!usesLocalProgram()) return;
        const ChatEngine engine = settings().engine();
        if (!state().cliPaths)
            programStatus->setWaiting(L::engineSearching());
        else if (isMissing())
            programStatus->set(Symbol::exclamationCircle, Colour::warning,
                               L::engineMissing(*executable(engine)));
        else
            programStatus->set(Symbol::checkmarkCircleFilled, Colour::done,
                               L::engineFound(state().cliPaths->at(std::string(rawValue(engine)))));
        showModel();

        using Case = EngineCheck::Case;
        const auto& [result, text] = state().engineCheck;
        const bool isRunning = result == Case::running && !isMissing();
        check->setEnabled(!isRunning);
        check->setText(escapedForButton(isMissing() ? L::checkAgain()
                                        : isRunning ? L::testingProgram()
                                                    : L::checkEngine()));
        resultLabel->setVisible(result == Case::ok || result == Case::failed);
        if (result == Case::ok)
            resultLabel->set(Symbol::checkmarkCircleFilled, Colour::done, L::engineOK(text));
        else if (result == Case::failed)
            resultLabel->set(Symbol::xmarkOctagonFilled, Colour::red, text);
    });
}

} // namespace lavena

#include "Lavena/Controls/Buttons.h"
#include "Lavena/Setup/Disclosure.h"
#include "Lavena/Setup/IconChoice.h"
#include "Lavena/Setup/Panes.h"
#include "Lavena/Setup/StatusLabel.h"
#include "Lavena/Setup/StepRow.h"
#include "Lavena/Texts/L.h"
#include "LavenaCore/Support/WebPages.h"

#include <QGridLayout>
#include <QHBoxLayout>

#include <memory>
#include <utility>

namespace lavena {

using Style::Colour;
using Style::layoutUnits;

namespace {

StepRow::State stepOf(ModelStatus::Case status) {
    switch (status) {
    case ModelStatus::Case::downloading:
    case ModelStatus::Case::loading:
        return StepRow::State::inProgress;
    case ModelStatus::Case::failed:
        return StepRow::State::failed;
    case ModelStatus::Case::missing:
    case ModelStatus::Case::downloaded:
        return StepRow::State::todo;
    case ModelStatus::Case::ready:
        break;
    }
    return StepRow::State::done;
}

std::string textOf(PermissionState state) {
    switch (state) {
    case PermissionState::granted:
        return L::granted();
    case PermissionState::denied:
        return L::notGranted();
    case PermissionState::notDetermined:
        break;
    }
    return L::notRequested();
}

/// A permission that the system has to grant.
class PermissionRow : public QWidget {
public:
    PermissionRow(std::string_view title, std::function<void()> request)
        : symbol_(new SymbolLabel(Symbol::exclamationCircle, Colour::warning)),
          request_(makeButton({}, std::move(request))),
          textAndButton_(new CardRow(title, {}, request_)) {
        auto* line = new QHBoxLayout(this);
        line->setSpacing(layoutUnits(2));
        line->addWidget(symbol_);
        line->addWidget(textAndButton_, 1);
        textAndButton_->layout()->setContentsMargins({});
    }

    void set(PermissionState state) {
        const bool isGranted = state == PermissionState::granted;
        symbol_->setSymbol(isGranted ? Symbol::checkmarkCircleFilled : Symbol::exclamationCircle,
                           isGranted ? Colour::done : Colour::warning);
        textAndButton_->setHelp(textOf(state));
        // No Linux desktop has a settings page for this permission. To find out whether it is granted now,
        // Lavena has to try again.
        request_->setText(
            escapedForButton(state == PermissionState::denied ? L::checkAgain() : L::requestAccess()));
        request_->setVisible(!isGranted);
    }

private:
    SymbolLabel* symbol_;
    QPushButton* request_;
    CardRow* textAndButton_;
};

} // namespace

GeneralPane::GeneralPane(AppModel& model) : Pane(model) {
    addReadiness();
    addPermissions();
    addBackground();
    addUpdates();
    addSupport();
}

bool GeneralPane::isReady() const {
    const auto blocker = model_.startBlocker();
    // A model that is being loaded counts as ready: that happens at each start, and the user has nothing to
    // do.
    const bool isLoading =
        blocker == StartBlocker::modelPreparing && state().modelStatus.kind == ModelStatus::Case::loading;
    return (!blocker || isLoading) && model_.assistantReady();
}

void GeneralPane::addReadiness() {
    auto* ready = addSection();
    ready->add(new StatusLabel)->set(Symbol::checkmarkCircleFilled, Colour::done, L::allReady());

    auto* steps = addSection();
    auto* permissions =
        steps->add(new StepRow(L::stepPermissions(), [this] { model_.grantNextPermission(); }));
    auto* speech = steps->add(new StepRow(L::stepModel(), [this] { model_.prepareModel(); }));
    auto* assistant =
        steps->add(new StepRow(L::stepAssistant(), [this] { model_.setSetupPane(SetupPane::assistant); }));
    auto* progress = new ModelStatusView;
    steps->addBelow(progress);

    autoRefresh([=, this] {
        using State = StepRow::State;
        ready->setVisible(isReady());
        steps->setVisible(!isReady());
        // Unlike isReady(), needsSetup() ignores the assistant, without which Lavena can already record.
        steps->setTitle(model_.needsSetup() ? L::onboardingTitle() : L::readiness());
        permissions->set(model_.permissionsGranted() ? State::done : State::todo, L::grantPermissions());
        const ModelStatus& status = state().modelStatus;
        speech->set(stepOf(status.kind), ModelStatusView::action(status));
        assistant->set(model_.assistantReady() ? State::done : State::optional, L::setUpButton());
        using Case = ModelStatus::Case;
        progress->setVisible(status.kind == Case::downloading || status.kind == Case::loading ||
                             status.kind == Case::failed);
        progress->set(status);
    });
}

void GeneralPane::addPermissions() {
    // "Screen recording" is the permission to record the sound of other programs.
    auto* section = addSection(L::permissions());
    auto* microphone =
        section->add(new PermissionRow(L::microphone(), [this] { model_.requestMicrophone(); }));
    auto* systemAudio =
        section->add(new PermissionRow(L::screenAudio(), [this] { model_.requestScreenRecording(); }));
    auto* restart = section->add(
        new CardRow({}, L::restartHint(), makeButton(L::restartApp(), [this] { model_.relaunch(); })));
    auto* stale = section->add(new Disclosure(L::stalePermissionQuestion()));
    stale->add(new Label(L::stalePermissionHint(), Colour::secondaryText, Style::TextSize::caption));
    autoRefresh([=, this] {
        microphone->set(state().microphone);
        systemAudio->set(state().screenRecording);
        restart->setVisible(state().screenRecording != PermissionState::granted);
        stale->setVisible(state().screenRecording != PermissionState::granted);
    });
}

void GeneralPane::addBackground() {
    auto* section = addSection(L::backgroundSection());
    section->add(makeToggle(
        L::launchAtLogin(), L::launchAtLoginHelp(),
        [this] { return state().loginItem != LoginItemState::disabled; },
        [this](bool isOn) { model_.setLaunchAtLogin(isOn); }));
    auto* approval = section->add(new CardRow({}, L::launchAtLoginApproval()));
    autoRefresh([=, this] { approval->setVisible(state().loginItem == LoginItemState::needsApproval); });

    constexpr int columns = 5;
    auto* icons = new QWidget;
    auto* grid = new QGridLayout(icons);
    grid->setContentsMargins({});
    grid->setSpacing(layoutUnits(2));
    for (const std::string& icon : LavenaSettings::menuBarIcons()) {
        auto* tile = new IconChoice(icon, L::menuBarIconName(icon), [this, icon] {
            model_.update([&](LavenaSettings& settings) { settings.selectMenuBarIcon(icon); });
        });
        grid->addWidget(tile, grid->count() / columns, grid->count() % columns);
        autoRefresh([=, this] { tile->setChosen(settings().menuBarIcon == icon); });
    }
    section->add(new CardRow(L::menuBarIcon(), {}, icons));
    section->add(new CardRow(L::recordingIndicator(), L::recordingIndicatorHelp(), makeIndicatorChoices()));
}

/// The choices depend on the icon's style, the setting `menuBarIcon`, so the buttons are created again when
/// the user chooses another style.
QWidget* GeneralPane::makeIndicatorChoices() {
    auto* all = new QWidget;
    auto* line = new QHBoxLayout(all);
    line->setContentsMargins({});
    line->setSpacing(layoutUnits(2));
    using Tiles = std::vector<std::pair<std::string, IconChoice*>>;
    const auto tiles = std::make_shared<Tiles>();
    autoRefresh([=, this, shownIcon = std::string()]() mutable {
        if (const std::string& icon = settings().menuBarIcon; shownIcon != icon) {
            for (const auto& [name, tile] : std::exchange(*tiles, {})) delete tile;
            shownIcon = icon;
            for (const auto indicator : MenuBarIcon::choices(icon)) {
                const std::string name(rawValue(indicator));
                auto* tile = new IconChoice(icon, indicator, L::indicatorName(indicator, icon),
                                            [=, this] { set(&LavenaSettings::recordingIndicator, name); });
                line->addWidget(tile);
                tiles->emplace_back(name, tile);
            }
        }
        for (const auto& [name, tile] : *tiles) tile->setChosen(settings().effectiveIndicator() == name);
    });
    return all;
}

void GeneralPane::addUpdates() {
    auto* section = addSection(L::updates());
    section->add(
        makeToggle(L::updatesAutoToggle(), L::updatesAutoHelp(), &LavenaSettings::checkUpdatesAutomatically));
    auto* check = makeButton(L::checkForUpdates(), [this] { model_.checkForUpdates(/*manual=*/true); });
    auto* resultLabel = new StatusLabel;
    auto* download = makeButton(L::download(), [this] {
        // The address comes from the server, so only a secure web page is opened.
        const std::string& address = state().updateState.info.url;
        if (address.starts_with("https:")) model_.openLink(address);
    });
    section->add(sideBySide({check, resultLabel, download}));
    autoRefresh([=, this] {
        using Case = UpdateState::Case;
        const auto& [result, info] = state().updateState;
        check->setEnabled(result != Case::checking);
        check->setText(
            escapedForButton(result == Case::checking ? L::checkingForUpdates() : L::checkForUpdates()));
        download->setVisible(result == Case::available);
        resultLabel->setVisible(result != Case::idle && result != Case::checking);
        if (result == Case::available)
            resultLabel->set(Symbol::arrowDownCircleFilled, Colour::accent, L::updateAvailable(info.version));
        else if (result == Case::needsNewerMacOS)
            resultLabel->set(Symbol::exclamationCircle, Colour::warning,
                             L::updateNeedsMacOS(info.version, info.minimumMacOS.value_or("")));
        else if (result == Case::upToDate)
            resultLabel->set(Symbol::checkmarkCircleFilled, Colour::done, L::upToDate());
        else if (result == Case::failed)
            resultLabel->set(Symbol::xmarkOctagonFilled, Colour::red, L::updateCheckFailed());
    });
}

void GeneralPane::addSupport() {
    auto* section = addSection(L::aboutSection(), L::version() + " " + model_.diagnostics().appVersion +
                                                      " · © Lavena\n" + L::speakersCredit());
    section->add(new CardRow({}, L::diagnosticsHelp(), makeCopyButton(L::copyDiagnostics(), [this] {
                                 return model_.diagnostics().report();
                             })));
    section->add(sideBySide(
        {makeButton(L::websiteAndHelp(), [this] { model_.openLink(WebPages::support()); }), growingGap,
         makeButton(L::thirdPartyLicenses(), [this] { model_.openThirdPartyNotices(); })}));
}

} // namespace lavena

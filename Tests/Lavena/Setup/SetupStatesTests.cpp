#include "Lavena/Setup/SetupView.h"
#include "Lavena/Texts/L.h"
#include "Platform/System/Environment.h"
#include "Platform/Text/Languages.h"
#include "Tests/Lavena/Window/ScriptedWindow.h"

#include <QAbstractButton>
#include <QComboBox>
#include <QLabel>
#include <QScrollArea>
#include <QStyleOptionComboBox>

using namespace lavena;

namespace {

using Phase = WhisperTranscriber::Phase;

/// Shows the rows of the setup in every possible state, whatever the state of this computer. Saves
/// screenshots to the folder in LAVENA_PICTURES, if set.
class SetupStatesTests : public ScriptedWindow {
protected:
    ~SetupStatesTests() override {
        loadingGate.open();
        platform::languages::setPreferredForTesting({});
    }

    /// Opens a new window in its smallest size, and returns the visible pane.
    QScrollArea* open(SetupPane pane) {
        window.reset();
        app = std::make_unique<AppModel>(services);
        app->prepareModel();
        window = std::make_unique<MainWindow>(*app);
        window->resize(window->minimumSize());
        app->setSetupPane(pane);
        window->show();
        return find<QScrollArea>(
            [&](QScrollArea& area) { return area.widget() && find<SetupView>()->isAncestorOf(&area); });
    }
    void waitForText(const std::string& text) {
        waitFor([&] {
            QApplication::processEvents();
            return button(text) || shows(text);
        });
    }
    /// Takes pictures of the pane in the smallest window, then in full, in light and in dark colours.
    void save(const QScrollArea& area, const std::string& name) const {
        const auto folder = platform::environment::get("LAVENA_PICTURES");
        if (!folder) return;
        const auto take = [&](const char* kind) {
            QApplication::processEvents();
            window->grab().save(QString::fromStdString(*folder + "/" + name + kind + ".png"));
        };
        take("-small");
        constexpr int windowWidth = 1120, paneWidth = 800, maxHeightAroundPane = 300;
        window->resize(windowWidth, area.widget()->heightForWidth(paneWidth) + maxHeightAroundPane);
        take("");
        Style::useOwnColours(/*dark=*/true);
        take("-dark");
        Style::useOwnColours(/*dark=*/false);
    }

    Gate loadingGate; ///< stays closed until the end, for states in which the speech model isn't ready
};

/// Whether the text is cut off even though the choice has all the width it asks for.
bool isTruncated(const QComboBox& choice) {
    QStyleOptionComboBox option;
    option.initFrom(&choice);
    const int room = choice.style()
                         ->subControlRect(QStyle::CC_ComboBox, &option, QStyle::SC_ComboBoxEditField, &choice)
                         .width();
    constexpr int margins = 2; // one pixel on each side of the text
    return choice.width() >= choice.sizeHint().width() &&
           room - margins < choice.fontMetrics().horizontalAdvance(choice.currentText());
}

/// Returns the labels, buttons and choices that don't have the room they need.
std::vector<std::string> truncatedTexts(const QScrollArea& area) {
    std::vector<std::string> result;
    for (const QWidget* each : area.widget()->findChildren<QWidget*>()) {
        if (!each->isVisible()) continue;
        if (const auto* choice = dynamic_cast<const QComboBox*>(each); choice && isTruncated(*choice))
            result.push_back(choice->currentText().toStdString());
        const auto* label = dynamic_cast<const QLabel*>(each);
        const auto* button = dynamic_cast<const QAbstractButton*>(each);
        if (!label && !button) continue;
        const int needed = each->hasHeightForWidth() ? each->heightForWidth(each->width())
                                                     : each->minimumSizeHint().height();
        if (each->width() < each->minimumSizeHint().width() || each->height() < needed)
            result.push_back((label ? label->text() : button->text()).toStdString());
    }
    if (area.widget()->width() > area.viewport()->width()) result.emplace_back("the pane itself");
    return result;
}

TEST_F(SetupStatesTests, FitInASmallWindow) {
    const std::string longName = "The Extremely Long Name of a Program with <b>Marks</b> & Signs";
    using Text = std::function<std::string()>;
    struct State {
        const char* name; ///< for the screenshots
        SetupPane pane;
        Text expected;                 ///< a text that only this state shows
        std::function<void()> prepare; ///< brings the application into this state, before it starts
        Text buttonToPress = {};       ///< if set, the state is only reached with this button
    };
    const auto stayIn = [&](Phase phase) { // while loading the speech model
        return [&, phase] {
            recogniser->load = [&, phase](const auto& onPhase) {
                onPhase(phase);
                loadingGate.wait();
            };
        };
    };
    const auto allowPrograms = [this] {
        change([](LavenaSettings& settings) {
            settings.allowLocalPrograms = true;
            settings.chatEngine = "codex";
        });
    };
    const State states[] = {
        {"general-denied", SetupPane::general, L::stalePermissionHint,
         [&] {
             services.microphone = PermissionState::denied;
             services.screenRecording = PermissionState::notDetermined;
         },
         L::stalePermissionQuestion},
        {"general-downloading", SetupPane::general, [] { return L::modelDownloading(0.45); },
         stayIn({Phase::Kind::downloading, 0.4567})},
        {"general-failed", SetupPane::general, L::modelFailed,
         [&] {
             recogniser->load = [&](const auto&) {
                 throw platform::Error("No room for /home/a/" + longName + "/models/openai_whisper-large-v3");
             };
         }},
        {"general-offline", SetupPane::general, L::updateCheckFailed,
         [&] {
             recogniser->load = [](const auto&) {};
             keyring->store({"Lavena", "anthropic-api-key"}, "key"); // completes the setup
         },
         L::checkForUpdates},
        {"recording-off", SetupPane::recording, L::modelReady, [] {}},
        {"recording-on", SetupPane::recording, [] { return L::autoBlocked(StartBlocker::permissions); },
         [&] {
             services.microphone = PermissionState::denied;
             change([&](LavenaSettings& settings) {
                 settings.autoRecord = settings.limitHours = true;
                 settings.autoApps.push_back("browser");
                 settings.discoveredApps = {{"long", longName}, {"b", "B"}};
             });
         }},
        {"recording-loading", SetupPane::recording, L::modelLoading, stayIn({Phase::Kind::loading})},
        {"assistant-key", SetupPane::assistant, L::effort, [] {}, L::advanced},
        {"assistant-missing", SetupPane::assistant, [] { return L::engineMissing("codex"); }, allowPrograms},
        {"assistant-found", SetupPane::assistant, [&] { return L::engineFound("/usr/bin/" + longName); },
         [&] { services.findProgram = [&](ChatEngine) { return "/usr/bin/" + longName; }; }},
        {"files", SetupPane::files, L::dataHelp, [] {}},
    };
    for (const State& state : states) {
        services.microphone = services.screenRecording = PermissionState::granted;
        state.prepare();
        for (const char* language : {"en", "pl"}) {
            SCOPED_TRACE(std::string(state.name) + " " + language);
            platform::languages::setPreferredForTesting(std::vector<std::string>{language});
            const QScrollArea* area = open(state.pane);
            ASSERT_TRUE(area);
            if (state.buttonToPress) {
                waitForText(state.buttonToPress());
                button(state.buttonToPress())->click();
            }
            waitForText(state.expected());
            // Widgets that have just appeared may still move the rest.
            loop.runUntil([&] {
                QApplication::processEvents();
                return truncatedTexts(*area).empty();
            });
            EXPECT_THAT(truncatedTexts(*area), testing::IsEmpty());
            save(*area, std::string(state.name) + "-" + language);
        }
    }
}

} // namespace

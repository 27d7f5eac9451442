#include "Lavena/Setup/SetupView.h"
#include "Lavena/Texts/L.h"
#include "Platform/System/Environment.h"
#include "Platform/Text/Languages.h"
#include "Tests/Lavena/Window/ScriptedWindow.h"

#include <QAbstractButton>
#include <QLabel>
#include <QScrollArea>

using namespace lavena;

namespace {

using Phase = WhisperTranscriber::Phase;

/// Every state that a row of the setup can be in, without this computer being in it. Pictures of them go to
/// the folder in LAVENA_PICTURES, if set.
class SetupStatesTests : public ScriptedWindow {
protected:
    ~SetupStatesTests() override {
        hold.finish();
        platform::languages::setPreferredForTesting({});
    }

    /// Opens the window anew, and gives the pane in view.
    QScrollArea* open(SetupPane pane) {
        window.reset();
        model = std::make_unique<Model>(services);
        model->prepareModel();
        window = std::make_unique<MainWindow>(*model);
        window->resize(window->minimumSize());
        model->setSetupPane(pane);
        window->show();
        for (int i = 0; i < 20; ++i) {
            loop.runUntil([] { return true; });
            loop.runDue();
            QApplication::processEvents();
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        return find<QScrollArea>(
            [&](QScrollArea& area) { return area.widget() && find<SetupView>()->isAncestorOf(&area); });
    }
    /// The whole pane, in a window as high as it takes.
    void save(const QScrollArea& area, const std::string& name) const {
        const auto folder = platform::environment::get("LAVENA_PICTURES");
        if (!folder) return;
        window->grab().save(QString::fromStdString(*folder + "/small-" + name + ".png"));
        window->resize(1120, 300 + area.widget()->heightForWidth(800));
        QApplication::processEvents();
        window->grab().save(QString::fromStdString(*folder + "/" + name + ".png"));
    }

    platform::Stream<bool> hold; ///< what is under way stays so
};

/// Labels and buttons that don't have the room they need.
std::vector<std::string> cut(const QScrollArea& area) {
    std::vector<std::string> result;
    for (const QWidget* each : area.widget()->findChildren<QWidget*>()) {
        if (!each->isVisible()) continue;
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

TEST_F(SetupStatesTests, HaveRoomInTheSmallestWindow) {
    const std::string longName = "The Extremely Long Name of a Program with <b>Marks</b> & Signs";
    struct State {
        const char* name;
        SetupPane pane;
        std::function<void()> prepare;
    };
    const auto loads = [&](Phase phase, bool fails = false) {
        return [&, phase, fails] {
            recogniser->load = [&, phase, fails](const auto& onPhase) {
                if (fails)
                    throw platform::Error("No room for /home/a/" + longName +
                                          "/models/openai_whisper-large-v3");
                onPhase(phase);
                hold.next();
            };
        };
    };
    const State states[] = {
        {"general-denied", SetupPane::general,
         [&] {
             services.microphone = PermissionState::denied;
             services.screenRecording = PermissionState::notDetermined;
         }},
        {"general-downloading", SetupPane::general, loads({Phase::Kind::downloading, 0.4567})},
        {"general-failed", SetupPane::general, loads({}, true)},
        {"general-ready", SetupPane::general,
         [&] {
             recogniser->load = [](const auto&) {};
             keyring->store({"Lavena", "anthropic-api-key"}, "key");
         }},
        {"recording-off", SetupPane::recording, [] {}},
        {"recording-on", SetupPane::recording,
         [&] {
             services.microphone = PermissionState::denied;
             change([&](LavenaSettings& settings) {
                 settings.autoRecord = settings.limitHours = true;
                 settings.autoApps.push_back("browser");
                 settings.discoveredApps = {{"long", longName}, {"b", "B"}};
             });
         }},
        {"recording-loading", SetupPane::recording, loads({Phase::Kind::loading})},
        {"assistant-key", SetupPane::assistant, [] {}},
        {"assistant-program-missing", SetupPane::assistant,
         [&] {
             change([&](LavenaSettings& settings) {
                 settings.allowLocalPrograms = true;
                 settings.chatEngine = "codex";
             });
         }},
        {"assistant-program-found", SetupPane::assistant,
         [&] { services.findProgram = [&](ChatEngine) { return "/usr/bin/" + longName; }; }},
        {"files", SetupPane::files, [] {}},
    };
    for (const State& state : states) {
        services.microphone = services.screenRecording = PermissionState::granted;
        state.prepare();
        for (const char* language : {"en", "pl"}) {
            SCOPED_TRACE(std::string(state.name) + " " + language);
            platform::languages::setPreferredForTesting(std::vector<std::string>{language});
            const QScrollArea* area = open(state.pane);
            ASSERT_TRUE(area);
            EXPECT_THAT(cut(*area), testing::IsEmpty());
            save(*area, std::string(state.name) + "-" + language);
        }
    }
}

} // namespace

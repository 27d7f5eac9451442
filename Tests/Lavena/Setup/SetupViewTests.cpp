#include "Lavena/Controls/Card.h"
#include "Lavena/Controls/Switch.h"
#include "Lavena/Controls/TextField.h"
#include "Lavena/Setup/Fields.h"
#include "Lavena/Setup/IconChoice.h"
#include "Lavena/Texts/L.h"
#include "Platform/Process/ChildProcess.h"
#include "Platform/Text/WhiteSpace.h"
#include "Tests/Lavena/Window/ScriptedWindow.h"
#include "Tests/Support/Script.h"

#include <QAccessible>
#include <QClipboard>
#include <QLabel>

#include <filesystem>

using namespace lavena;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

class SetupViewTests : public ScriptedWindow {
protected:
    void open(SetupPane pane) {
        ScriptedWindow::open();
        show(pane);
    }
    void show(SetupPane pane) {
        app->setSetupPane(pane);
        updateWindow();
    }
    LavenaSettings saved() const { return SettingsStore(folder / "data/settings.json").load(); }
    static void type(QLineEdit* field, const std::string& text) {
        field->selectAll();
        for (const char letter : text) press(field, 0, {}, QString(letter));
    }
};

TEST_F(SetupViewTests, SavesTheVocabularyWhenTheUserLeaves) {
    const std::function<void()> ways[] = {
        [this] { show(SetupPane::files); }, [this] { window->hide(); },
        [this] { window.reset(); }, // the program ends
    };
    int way = 0;
    for (const auto& leave : ways) {
        open(SetupPane::recording);
        const std::string text = " Acme;; Łódź " + std::to_string(++way) + "\n";
        auto* field = named<TextField>(L::vocabulary());
        field->setPlainText(QString::fromStdString(text));
        EXPECT_NE(state().settings.vocabulary, text) << "it mustn't be saved with every letter";
        leave();
        window.reset();
        app.reset();
        platform::waitForAllTasks();
        EXPECT_EQ(saved().vocabulary, text);
    }
}

TEST_F(SetupViewTests, OffersToPrepareADownloadedModel) {
    change([](LavenaSettings& settings) { settings.autoRecord = true; });
    keyring->store({"Lavena", "anthropic-api-key"}, "key");
    open(SetupPane::general);
    EXPECT_TRUE(shows(L::allReady()));
    downloadSmallModel();
    app->update([](LavenaSettings& settings) { settings.speechModel = "small"; });
    updateWindow();
    ASSERT_EQ(state().modelStatus.kind, ModelStatus::Case::downloaded);
    EXPECT_FALSE(shows(L::allReady()));
    EXPECT_TRUE(button(L::prepareModel()));

    show(SetupPane::recording);
    EXPECT_TRUE(shows(L::autoBlocked(StartBlocker::modelNotPrepared)));
    button(L::prepareModel())->click();
    EXPECT_EQ(app->startBlocker(), StartBlocker::modelPreparing);
    updateWindow();
    EXPECT_EQ(state().modelStatus.kind, ModelStatus::Case::ready);
    EXPECT_FALSE(button(L::prepareModel()));
    show(SetupPane::general);
    EXPECT_TRUE(shows(L::allReady()));
}

TEST_F(SetupViewTests, IsReadyOnceTheModelHasBeenDownloaded) {
    keyring->store({"Lavena", "anthropic-api-key"}, "key");
    Gate downloadGate, loadingGate;
    recogniser->load = [&](const auto& onPhase) {
        onPhase({WhisperTranscriber::Phase::Kind::downloading, 0.4});
        downloadGate.wait();
        onPhase({WhisperTranscriber::Phase::Kind::loading});
        loadingGate.wait();
    };
    app = std::make_unique<AppModel>(services);
    app->prepareModel();
    window = std::make_unique<MainWindow>(*app);
    window->show();
    const auto waitToRead = [this](const std::string& text) {
        waitFor([&] {
            QApplication::processEvents();
            return shows(text);
        });
    };
    waitToRead(L::modelDownloading(0.4));
    EXPECT_TRUE(shows(L::stepModel()));
    EXPECT_FALSE(shows(L::allReady()));
    downloadGate.open();
    waitToRead(L::allReady()); // the model only needs to be loaded, as at each start
    loadingGate.open();
    updateWindow();
    EXPECT_TRUE(shows(L::allReady()));
}

TEST_F(SetupViewTests, RowsKeepTheirHeightInATallWindow) {
    open(SetupPane::assistant);
    const auto heightOfKeyRow = [this] {
        updateWindow();
        const auto* field = named<QLineEdit>(L::apiKey());
        return find<CardRow>([&](CardRow& row) { return row.isAncestorOf(field); })->height();
    };
    const int before = heightOfKeyRow();
    window->resize(window->width(), 2000);
    EXPECT_EQ(heightOfKeyRow(), before);
}

TEST_F(SetupViewTests, FieldsShowAndStoreTheSettings) {
    constexpr int hour = 60; // times of day are in minutes
    change([](LavenaSettings& settings) {
        settings.autoRecord = settings.limitHours = true;
        settings.activeFrom = 8 * hour;
        settings.activeTo = 24 * hour - 1;
        // The user has edited the file of settings, and made two mistakes.
        settings.autoApps = {"zoom", "slack", "zoom"};
        settings.speechModel = "unknown";
    });
    const QLocale usual;
    QLocale::setDefault(QLocale("ar_EG")); // has digits of its own, which aren't wanted here
    open(SetupPane::recording);
    QLocale::setDefault(usual);
    const LavenaSettings before = state().settings;
    // Widgets are found by their labels. L has those that depend on the user's language, unlike "Model".
    auto *from = named<TimeField>(L::from()), *to = named<TimeField>(L::to());
    EXPECT_EQ(from->text().toStdString(), "08:00");
    EXPECT_EQ(to->text().toStdString(), "23:59");
    const int nothingChosen = -1;
    EXPECT_EQ(named<Choice>("Model")->currentIndex(), nothingChosen);
    EXPECT_EQ(state().settings, before);

    // While the user types "22", another setting changes. That must not interrupt the typing.
    from->setSelectedSection(QTimeEdit::HourSection);
    press(from, Qt::Key_2, {}, "2");
    app->update([](LavenaSettings& settings) { settings.showUsage = true; });
    updateWindow();
    press(from, Qt::Key_2, {}, "2");
    EXPECT_EQ(from->text().toStdString(), "22:00");
    to->setTime({6, 0});
    named<LineCheckBox>("Zoom")->click();
    EXPECT_THAT(state().settings.autoApps, ElementsAre("slack"));
    updateWindow();
    named<LineCheckBox>("Zoom")->click();
    EXPECT_THAT(state().settings.autoApps, ElementsAre("slack", "zoom"));
    EXPECT_EQ(state().settings.activeFrom, 22 * hour);
    EXPECT_EQ(state().settings.activeTo, 6 * hour);

    // During a recording, the speech model can't be changed.
    record();
    app->setSelection(SidebarItem::setup());
    updateWindow();
    EXPECT_FALSE(named<Choice>("Model")->isEnabled());
    EXPECT_TRUE(named<Choice>(L::language())->isEnabled());
}

TEST_F(SetupViewTests, EachIconHasItsOwnIndicators) {
    change([](LavenaSettings& settings) { settings.recordingIndicator = "triangle"; });
    open(SetupPane::general);
    using enum MenuBarIcon::Indicator;
    const auto name = L::indicatorName;
    const auto indicators = [&] { // the names of the buttons
        const auto* anyOfThem = named<IconChoice>(name(tint, state().settings.menuBarIcon));
        std::vector<std::string> result;
        for (auto* each : anyOfThem->parentWidget()->findChildren<QAbstractButton*>())
            result.push_back((each->isChecked() ? "chosen: " : "") + each->accessibleName().toStdString());
        return result;
    };
    EXPECT_THAT(indicators(),
                ElementsAre(name(tint, "wave"), "chosen: " + name(triangle, "wave"), name(dot, "wave")));

    // The icon "note" can't show a recording by a triangle, so another way is chosen.
    named<IconChoice>(L::menuBarIconName("note"))->click();
    updateWindow();
    EXPECT_EQ(state().settings.recordingIndicator, "shape");
    EXPECT_THAT(indicators(), ElementsAre("chosen: " + name(shape, "note"), name(tint, "note")));
    // The icon "bubble" can't change its shape, so its colour is chosen instead.
    named<IconChoice>(L::menuBarIconName("bubble"))->click();
    updateWindow();
    EXPECT_EQ(state().settings.recordingIndicator, "tint");
}

TEST_F(SetupViewTests, LocalProgramsNeedConfirmation) {
    open(SetupPane::assistant);
    auto* toggle = named<Switch>(L::localProgramsToggle());
    const auto turnOn = [&] {
        toggle->click();
        updateWindow();
    };
    EXPECT_TRUE(asksUser(turnOn, [&](QDialog& dialog) {
        EXPECT_FALSE(toggle->isChecked()) << "it must stay off until the user has confirmed";
        dialog.reject();
    }));
    EXPECT_FALSE(toggle->isChecked() || state().settings.allowLocalPrograms);
    EXPECT_TRUE(asksUser(turnOn, [&](QDialog& dialog) {
        EXPECT_FALSE(toggle->isChecked());
        dialog.accept();
    }));
    updateWindow();
    EXPECT_TRUE(toggle->isChecked() && state().settings.allowLocalPrograms);
}

TEST_F(SetupViewTests, StoresWhichLocalProgramTheUserChooses) {
    change([](LavenaSettings& settings) { settings.allowLocalPrograms = true; });
    open(SetupPane::assistant);
    auto* provider = named<Choice>(L::provider());
    provider->choose("codex"); // as when Lavena, not the user, changes what is shown
    EXPECT_EQ(state().settings.chatEngine, "api") << "only the user's choice is stored";
    emit provider->activated(provider->currentIndex()); // as when the user chooses it
    updateWindow();
    EXPECT_TRUE(shows(L::engineMissing("codex")));
    EXPECT_TRUE(button(L::checkAgain()));
    type(named<QLineEdit>("Model"), " gpt ");
    EXPECT_EQ(state().settings.cliModels.at("codex"), "gpt");
    EXPECT_EQ(named<QLineEdit>("Model")->text().toStdString(), "gpt");

    named<Switch>(L::localProgramsToggle())->click(); // forbids local programs again
    EXPECT_EQ(state().settings.chatEngine, "api");
    updateWindow();
    EXPECT_TRUE(button(L::save())) << "for the key of the API";
    EXPECT_FALSE(button(L::checkAgain()));
}

TEST_F(SetupViewTests, LocalProgramsCanBeConfirmedAfterACallHasReplacedThePane) {
    open(SetupPane::assistant);
    const auto turnOn = [this] {
        named<Switch>(L::localProgramsToggle())->click();
        updateWindow();
    };
    EXPECT_TRUE(asksUser(turnOn, [&](QDialog& dialog) {
        record(); // shows the call's transcript instead of the setup
        updateWindow();
        dialog.accept();
    }));
    EXPECT_TRUE(state().settings.allowLocalPrograms);
}

TEST_F(SetupViewTests, AKeyStaysInItsFieldUntilItIsStored) {
    open(SetupPane::assistant);
    auto* field = named<QLineEdit>(L::apiKey());
    type(field, "  ");
    EXPECT_FALSE(button(L::save())->isEnabled());
    press(field, Qt::Key_Return);
    type(field, "key ");
    raiseOnWayland(); // hides the window for a moment, which mustn't replace the pane
    updateWindow();
    ASSERT_EQ(named<QLineEdit>(L::apiKey()), field) << "a new pane would have lost the key";
    keyring->failure = platform::DesktopError({}, "locked");
    press(field, Qt::Key_Return);
    updateWindow();
    EXPECT_EQ(field->text().toStdString(), "key ");
    EXPECT_EQ(state().banner->message, L::keychainFailed());
    keyring->failure.reset();
    button(L::save())->click();
    updateWindow();
    EXPECT_EQ(field->text().toStdString(), "");
    EXPECT_FALSE(state().banner);
    EXPECT_EQ(keyring->read({"Lavena", "anthropic-api-key"}), "key");

    const auto removeKey = [this] {
        button(L::removeKey())->click();
        updateWindow();
    };
    for (const auto answer : {reject, accept}) {
        EXPECT_TRUE(shows(L::keySaved()));
        EXPECT_TRUE(asksUser(removeKey, answer));
        updateWindow();
    }
    EXPECT_TRUE(shows(L::noKey()));
    EXPECT_FALSE(keyring->has({"Lavena", "anthropic-api-key"}));
}

TEST_F(SetupViewTests, OffersANewVersionAndReportsAFailedCheck) {
    bool isReachable = true;
    services.updateTransport = [&](const platform::HttpRequest&) {
        if (!isReachable) throw platform::Error("offline");
        return platform::HttpResponse{.status = 200,
                                      .body = R"({"version":"99.1","url":"https://a.example"})"};
    };
    open(SetupPane::general);
    button(L::checkForUpdates())->click();
    updateWindow();
    EXPECT_TRUE(shows(L::updateAvailable("99.1")));
    button(L::download())->click();
    updateWindow();
    EXPECT_THAT(opener->requests(), ElementsAre("open https://a.example"));
    isReachable = false;
    button(L::checkForUpdates())->click();
    updateWindow();
    EXPECT_TRUE(shows(L::updateCheckFailed()));
    EXPECT_FALSE(button(L::download()));
}

/// Like a user, copies each command and pastes it into a shell. That tells an AI program how to start
/// lavena-mcp. The test then starts it in the same way.
TEST_F(SetupViewTests, CopiedCommandsRegisterAServerThatAnswers) {
    const auto programs = folder / "My $HOME \"Apps\"", tools = folder / "tools";
    platform::files::createFolder(programs);
    std::filesystem::create_symlink(LAVENA_MCP, programs / "lavena-mcp");
    services.transcriptServer = programs / "lavena-mcp";
    // Instead of the AI programs, installs scripts that record their own name and arguments, line by line.
    for (const char* name : {"claude", "codex", "gemini"})
        test::program(tools / name,
                      "printf '%s\\n' \"${0##*/}\" \"$@\" > '" + (folder / "recorded").string() + "'");
    storeMeeting("Budget", {"Hello."});
    open(SetupPane::files);

    // Each of these is followed by the command that starts the server.
    const std::vector<std::string> registrations[] = {
        {"claude", "mcp", "add", "--scope", "user", "lavena", "--"},
        {"codex", "mcp", "add", "lavena", "--"},
        {"gemini", "mcp", "add", "--scope", "user", "lavena"},
    };
    constexpr double maxSeconds = 20;
    QAbstractButton* previousButton = nullptr;
    for (const auto& registration : registrations) {
        SCOPED_TRACE(registration.front());
        const auto* title = find<QLabel>([&](QLabel& label) {
            return label.buddy() && label.text().toLower().startsWith(registration.front().c_str());
        });
        ASSERT_TRUE(title);
        auto* copy = dynamic_cast<QAbstractButton*>(title->buddy());
        ASSERT_TRUE(copy);
        const auto* accessible = QAccessible::queryAccessibleInterface(copy);
        EXPECT_EQ(accessible->text(QAccessible::Name).toStdString(), L::copyCommandShort());
        const int width = copy->width();
        copy->click();
        updateWindow();
        EXPECT_EQ(accessible->text(QAccessible::Name).toStdString(), L::copied());
        EXPECT_EQ(copy->width(), width) << "it must not shrink under the pointer";
        EXPECT_TRUE(!previousButton || previousButton->text().toStdString() == L::copyCommandShort())
            << "only the last button may say \"Copied\"";
        previousButton = copy;

        const std::string command = QApplication::clipboard()->text().toStdString();
        const auto pasted = platform::run(
            {.program = "/bin/bash",
             .environment = std::map<std::string, std::string>{{"PATH", tools.string() + ":/usr/bin:/bin"},
                                                               {"HOME", "/"}}},
            command + "\n", maxSeconds);
        EXPECT_EQ(pasted.errors, "");
        const std::string recorded = platform::files::read(folder / "recorded");
        std::vector<std::string> words;
        for (const auto word : platform::text::split(recorded, "\n")) words.emplace_back(word);
        words.pop_back(); // empty, after the last line break
        ASSERT_GT(words.size(), registration.size());
        const auto endOfRegistration = words.begin() + std::ptrdiff_t(registration.size());
        EXPECT_EQ(std::vector(words.begin(), endOfRegistration), registration);

        const std::vector<std::string> startCommand(endOfRegistration, words.end());
        const auto server = platform::run(
            {.program = "/usr/bin/env",
             .arguments = startCommand,
             .environment = std::map<std::string, std::string>{{"PATH", "/usr/bin:/bin"}, {"HOME", "/"}}},
            R"({"id":1,"method":"tools/call","params":{"name":"list_meetings"}})"
            "\n",
            maxSeconds);
        EXPECT_THAT(server.output, HasSubstr("Budget")) << server.errors;
    }
}

} // namespace

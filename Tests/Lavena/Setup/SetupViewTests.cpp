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
        model->setSetupPane(pane);
        pump();
    }
    bool shows(const std::string& text) const {
        return find<QLabel>([&](QLabel& label) { return label.text().toStdString() == text; });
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
        EXPECT_NE(state().settings.vocabulary, text); // not saved with every letter
        leave();
        window.reset();
        model.reset();
        platform::waitForAllTasks();
        EXPECT_EQ(saved().vocabulary, text);
    }
}

TEST_F(SetupViewTests, OffersToPrepareADownloadedModel) {
    change([](LavenaSettings& settings) { settings.autoRecord = true; });
    keyring->store({"Lavena", "anthropic-api-key"}, "key");
    open(SetupPane::general);
    EXPECT_TRUE(shows(L::allReady()));
    const auto modelFolder = folder / "data/models/models/tensylinc/auralex-coreml/openai_whisper-small";
    for (const char* part : {"AudioEncoder", "TextDecoder", "MelSpectrogram"})
        platform::files::createFolder(modelFolder / (std::string(part) + ".mlmodelc"));
    model->update([](LavenaSettings& settings) { settings.speechModel = "small"; });
    pump();
    ASSERT_EQ(state().modelStatus.kind, ModelStatus::Case::downloaded);
    EXPECT_FALSE(shows(L::allReady()));
    EXPECT_TRUE(button(L::prepareModel()));

    show(SetupPane::recording);
    EXPECT_TRUE(shows(L::autoBlocked(StartBlocker::modelNotPrepared)));
    button(L::prepareModel())->click();
    EXPECT_EQ(model->startBlocker(), StartBlocker::modelPreparing);
    pump();
    EXPECT_EQ(state().modelStatus.kind, ModelStatus::Case::ready);
    EXPECT_FALSE(button(L::prepareModel()));
    show(SetupPane::general);
    EXPECT_TRUE(shows(L::allReady()));
}

TEST_F(SetupViewTests, IsNotReadyWhileTheModelIsDownloaded) {
    keyring->store({"Lavena", "anthropic-api-key"}, "key");
    platform::Stream<bool> hold;
    recogniser->load = [&](const auto& onPhase) {
        onPhase({WhisperTranscriber::Phase::Kind::downloading, 0.4});
        hold.next();
        onPhase({WhisperTranscriber::Phase::Kind::loading});
        hold.next();
    };
    model = std::make_unique<Model>(services);
    model->prepareModel();
    window = std::make_unique<MainWindow>(*model);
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
    hold.push(true);
    waitToRead(L::allReady());
    hold.finish();
    pump();
    EXPECT_TRUE(shows(L::allReady()));
}

TEST_F(SetupViewTests, RowsKeepTheirHeightInATallWindow) {
    open(SetupPane::assistant);
    const auto height = [this] {
        pump();
        return named<QLineEdit>(L::apiKey())->parentWidget()->parentWidget()->height();
    };
    const int before = height();
    window->resize(window->width(), 2000);
    EXPECT_EQ(height(), before);
}

TEST_F(SetupViewTests, FieldsShowAndStoreTheSettings) {
    change([](LavenaSettings& settings) {
        settings.autoRecord = settings.limitHours = true;
        settings.activeFrom = 480;
        settings.activeTo = 1439;
        settings.autoApps = {"zoom", "slack", "zoom"};
        settings.speechModel = "of an edited file";
    });
    const QLocale usual;
    QLocale::setDefault(QLocale("ar_EG")); // with digits of its own
    open(SetupPane::recording);
    QLocale::setDefault(usual);
    const LavenaSettings before = state().settings;
    auto *from = named<TimeField>(L::from()), *to = named<TimeField>(L::to());
    EXPECT_EQ(from->text().toStdString(), "08:00");
    EXPECT_EQ(to->text().toStdString(), "23:59");
    EXPECT_EQ(named<Choice>("Model")->currentIndex(), -1);
    EXPECT_EQ(state().settings, before);

    from->setSelectedSection(QTimeEdit::HourSection);
    press(from, Qt::Key_2, {}, "2");
    model->update([](LavenaSettings& settings) { settings.showUsage = true; });
    pump(); // shows the stored time again, but must not interrupt the typing
    press(from, Qt::Key_2, {}, "2");
    EXPECT_EQ(from->text().toStdString(), "22:00");
    to->setTime({6, 0});
    named<LineCheckBox>("Zoom")->click();
    EXPECT_THAT(state().settings.autoApps, ElementsAre("slack"));
    pump();
    named<LineCheckBox>("Zoom")->click();
    EXPECT_THAT(state().settings.autoApps, ElementsAre("slack", "zoom"));
    EXPECT_EQ(state().settings.activeFrom, 1320);
    EXPECT_EQ(state().settings.activeTo, 360);

    record();
    model->setSelection(SidebarItem::setup());
    pump();
    EXPECT_FALSE(named<Choice>("Model")->isEnabled());
    EXPECT_TRUE(named<Choice>(L::language())->isEnabled());
}

TEST_F(SetupViewTests, EachIconHasItsOwnIndicators) {
    change([](LavenaSettings& settings) { settings.recordingIndicator = "triangle"; });
    open(SetupPane::general);
    const auto indicators = [this] {
        std::vector<std::string> result;
        for (auto* each :
             named<IconChoice>(L::indicatorName(MenuBarIcon::Indicator::tint, state().settings.menuBarIcon))
                 ->parentWidget()
                 ->findChildren<QAbstractButton*>())
            result.push_back((each->isChecked() ? "*" : "") + each->accessibleName().toStdString());
        return result;
    };
    const auto name = [](MenuBarIcon::Indicator indicator, const char* icon) {
        return L::indicatorName(indicator, icon);
    };
    using enum MenuBarIcon::Indicator;
    EXPECT_THAT(indicators(),
                ElementsAre(name(tint, "wave"), "*" + name(triangle, "wave"), name(dot, "wave")));
    named<IconChoice>(L::menuBarIconName("note"))->click();
    pump();
    EXPECT_EQ(state().settings.recordingIndicator, "shape");
    EXPECT_THAT(indicators(), ElementsAre("*" + name(shape, "note"), name(tint, "note")));
    named<IconChoice>(L::menuBarIconName("bubble"))->click();
    pump();
    EXPECT_EQ(state().settings.recordingIndicator, "tint");
}

TEST_F(SetupViewTests, LocalProgramsNeedConfirmation) {
    open(SetupPane::assistant);
    auto* toggle = named<Switch>(L::localProgramsToggle());
    const auto turnOn = [&](bool isAccepted) {
        return answering(
            [&](QDialog& dialog) {
                EXPECT_FALSE(toggle->isChecked());
                isAccepted ? dialog.accept() : dialog.reject();
            },
            [&] {
                toggle->click();
                pump();
            });
    };
    EXPECT_TRUE(turnOn(false));
    EXPECT_FALSE(toggle->isChecked() || state().settings.allowLocalPrograms);
    EXPECT_TRUE(turnOn(true));
    pump();
    EXPECT_TRUE(toggle->isChecked() && state().settings.allowLocalPrograms);

    auto* provider = named<Choice>(L::provider());
    provider->choose("codex");
    EXPECT_EQ(state().settings.chatEngine, "api"); // not the user's choice
    emit provider->activated(provider->currentIndex());
    pump();
    EXPECT_TRUE(shows(L::engineMissing("codex")));
    EXPECT_TRUE(button(L::checkAgain()));
    type(named<QLineEdit>("Model"), " gpt ");
    EXPECT_EQ(state().settings.cliModels.at("codex"), "gpt");
    EXPECT_EQ(named<QLineEdit>("Model")->text().toStdString(), "gpt");

    toggle->click();
    EXPECT_EQ(state().settings.chatEngine, "api");
    pump();
    EXPECT_TRUE(button(L::save()));
    EXPECT_FALSE(button(L::checkAgain()));

    // A call begins while the question is open, and its transcript replaces the pane.
    EXPECT_TRUE(answering(
        [&](QDialog& dialog) {
            record();
            pump();
            dialog.accept();
        },
        [&] {
            toggle->click();
            pump();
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
    window->hide(); // how a window is raised on Wayland
    window->show();
    pump();
    ASSERT_EQ(named<QLineEdit>(L::apiKey()), field) << "a new pane";
    keyring->failure = platform::DesktopError({}, "locked");
    press(field, Qt::Key_Return);
    pump();
    EXPECT_EQ(field->text().toStdString(), "key ");
    EXPECT_EQ(state().banner->message, L::keychainFailed());
    keyring->failure.reset();
    button(L::save())->click();
    pump();
    EXPECT_EQ(field->text().toStdString(), "");
    EXPECT_FALSE(state().banner);
    EXPECT_EQ(keyring->read({"Lavena", "anthropic-api-key"}), "key");

    for (const bool isAccepted : {false, true}) {
        EXPECT_TRUE(shows(L::keySaved()));
        EXPECT_TRUE(answering([&](QDialog& dialog) { isAccepted ? dialog.accept() : dialog.reject(); },
                              [this] {
                                  button(L::removeKey())->click();
                                  pump();
                              }));
        pump();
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
    pump();
    EXPECT_TRUE(shows(L::updateAvailable("99.1")));
    button(L::download())->click();
    pump();
    EXPECT_THAT(opener->requests(), ElementsAre("open https://a.example"));
    isReachable = false;
    button(L::checkForUpdates())->click();
    pump();
    EXPECT_TRUE(shows(L::updateCheckFailed()));
    EXPECT_FALSE(button(L::download()));
}

/// Like a user, copies each command, pastes it into a shell, and starts what the AI program was told to.
TEST_F(SetupViewTests, CopiedCommandsRegisterAServerThatAnswers) {
    const auto programs = folder / "My $HOME \"Apps\"", tools = folder / "tools";
    platform::files::createFolder(programs);
    std::filesystem::create_symlink(LAVENA_MCP, programs / "lavena-mcp");
    services.transcriptServer = programs / "lavena-mcp";
    for (const char* name : {"claude", "codex", "gemini"})
        test::program(tools / name,
                      "printf '%s\\n' \"${0##*/}\" \"$@\" > '" + (folder / "recorded").string() + "'");
    store("Budget", {"Hello."});
    open(SetupPane::files);

    const std::vector<std::string> expected[] = {
        {"claude", "mcp", "add", "--scope", "user", "lavena", "--"},
        {"codex", "mcp", "add", "lavena", "--"},
        {"gemini", "mcp", "add", "--scope", "user", "lavena"},
    };
    QAbstractButton* last = nullptr;
    for (const auto& beginning : expected) {
        SCOPED_TRACE(beginning.front());
        const auto* title = find<QLabel>([&](QLabel& label) {
            return label.buddy() && label.text().toLower().startsWith(beginning.front().c_str());
        });
        ASSERT_TRUE(title);
        auto* copy = dynamic_cast<QAbstractButton*>(title->buddy());
        ASSERT_TRUE(copy);
        const auto* accessible = QAccessible::queryAccessibleInterface(copy);
        EXPECT_EQ(accessible->text(QAccessible::Name).toStdString(), L::copyCommandShort());
        const int width = copy->width();
        copy->click();
        pump();
        EXPECT_EQ(accessible->text(QAccessible::Name).toStdString(), L::copied());
        EXPECT_EQ(copy->width(), width); // it must not shrink under the pointer
        EXPECT_TRUE(!last || last->text().toStdString() == L::copyCommandShort()); // the mark has moved
        last = copy;

        const std::string command = QApplication::clipboard()->text().toStdString();
        const auto pasted = platform::run(
            {.program = "/bin/bash",
             .environment = std::map<std::string, std::string>{{"PATH", tools.string() + ":/usr/bin:/bin"},
                                                               {"HOME", "/"}}},
            command + "\n", 20);
        EXPECT_EQ(pasted.errors, "");
        const std::string recorded = platform::files::read(folder / "recorded");
        std::vector<std::string> words;
        for (const auto word : platform::text::split(recorded, "\n")) words.emplace_back(word);
        words.pop_back();
        ASSERT_GT(words.size(), beginning.size());
        EXPECT_EQ(std::vector(words.begin(), words.begin() + std::ptrdiff_t(beginning.size())), beginning);
        words.erase(words.begin(), words.begin() + std::ptrdiff_t(beginning.size()));

        const auto server = platform::run(
            {.program = "/usr/bin/env",
             .arguments = words,
             .environment = std::map<std::string, std::string>{{"PATH", "/usr/bin:/bin"}, {"HOME", "/"}}},
            R"({"id":1,"method":"tools/call","params":{"name":"list_meetings"}})"
            "\n",
            20);
        EXPECT_THAT(server.output, HasSubstr("Budget")) << server.errors;
    }
}

} // namespace

#include "Lavena/Texts/L.h"
#include "LavenaCore/Storage/Database.h"
#include "Platform/Process/ChildProcess.h"
#include "Platform/Text/WhiteSpace.h"
#include "Tests/Lavena/Model/ScriptedApplication.h"

using namespace lavena;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

class SettingsTests : public ScriptedApplication {
protected:
    SettingsTests() {
        services.relaunch = [this] { relaunched = true; };
    }
    LavenaSettings saved() const { return SettingsStore(folder / "data/settings.json").load(); }

    bool relaunched = false;
};

TEST_F(SettingsTests, AreSavedInTheOrderOfTheirChanges) {
    start();
    for (int change = 0; change < 50; ++change)
        model->update([&](LavenaSettings& settings) { settings.vocabulary = std::to_string(change); });
    model.reset();
    platform::waitForAllTasks();
    EXPECT_EQ(saved().vocabulary, "49");
}

TEST_F(SettingsTests, KeepsTheChoicesOfTheFirstRun) {
    platform::files::remove(folder / "data/settings.json");
    services.installedApplications = [] { return std::set<std::string>{"org.mozilla.firefox"}; };
    start();
    EXPECT_TRUE(model->isFirstRun());
    EXPECT_TRUE(state().showOnboarding);
    EXPECT_EQ(state().loginItem, LoginItemState::enabled);
    model->finishOnboarding(true, "de", false);
    model->setLaunchAtLogin(false);
    model->relaunch();
    model.reset();
    platform::waitForAllTasks();
    EXPECT_TRUE(relaunched);
    start();
    EXPECT_FALSE(model->isFirstRun());
    EXPECT_FALSE(state().showOnboarding);
    EXPECT_EQ(state().loginItem, LoginItemState::disabled);
    EXPECT_TRUE(state().settings.autoRecord);
    EXPECT_THAT(state().settings.autoApps, testing::Contains("browser")); // the only one here for calls
    EXPECT_EQ(state().settings.language, "de");
}

TEST_F(SettingsTests, AppliesAndReportsWhatCannotBeSaved) {
    start();
    platform::files::remove(folder / "data/settings.json");
    platform::files::createFolder(folder / "data/settings.json");
    model->update([](LavenaSettings& settings) { settings.language = "de"; });
    settle();
    EXPECT_EQ(state().settings.language, "de");
    EXPECT_THAT(state().banner->message, testing::AllOf(testing::StartsWith("Could not save the settings: "),
                                                        testing::EndsWith(" is a folder, not a file.")));
}

TEST_F(SettingsTests, ChangingTheSpeechModelDoesNotLoadIt) {
    platform::Stream<bool> mayContinue;
    recogniser->load = [&](const WhisperTranscriber::PhaseCallback& onPhase) {
        mayContinue.next();
        onPhase({WhisperTranscriber::Phase::Kind::loading});
    };
    model = std::make_unique<Model>(services);
    model->prepareModel();
    const auto folderOfModel = folder / "data/models/models/tensylinc/auralex-coreml/openai_whisper-small";
    for (const char* part : {"AudioEncoder", "TextDecoder", "MelSpectrogram"})
        platform::files::createFolder(folderOfModel / (std::string(part) + ".mlmodelc"));
    model->update([](LavenaSettings& settings) { settings.speechModel = "small"; });
    EXPECT_EQ(state().modelStatus.kind, ModelStatus::Case::downloaded);
    mayContinue.push(true);
    settle(); // the result of the previous model is ignored
    EXPECT_EQ(state().modelStatus.kind, ModelStatus::Case::downloaded);
    EXPECT_EQ(recogniser->settings().model, "small");

    mayContinue.finish();
    model = std::make_unique<Model>(services); // loads it automatically
    settle();
    EXPECT_EQ(state().modelStatus.kind, ModelStatus::Case::ready);
}

TEST_F(SettingsTests, ShowsTheNextMeetingAfterADeletion) {
    std::vector<std::int64_t> ids; // of C, B and A; the list begins with the newest, A
    for (const char* title : {"C", "B", "A"})
        ids.push_back(
            TranscriptStore(services.databasePath).createMeeting(title, loop.start - 100 + ids.size()).id);
    start();
    const auto deleteShown = [&](std::int64_t id) {
        model->setSelection(SidebarItem{id});
        model->deleteMeeting(id);
        settle();
        return state().meeting ? state().meeting->title : "";
    };
    EXPECT_EQ(deleteShown(ids[1]), "C");
    EXPECT_EQ(deleteShown(ids[0]), "A");
    // Selected just after it was deleted.
    const auto last = TranscriptStore(services.databasePath).createMeeting("Z", loop.start - 200).id;
    model->deleteMeeting(-1);
    settle();
    model->deleteMeeting(last);
    TranscriptStore reader(services.databasePath, true); // a writer could prevent the deletion
    while (reader.meeting(last)) std::this_thread::yield();
    model->setSelection(SidebarItem{last});
    settle();
    EXPECT_EQ(state().selection, SidebarItem{ids[2]});
    EXPECT_EQ(deleteShown(ids[2]), "");
    EXPECT_EQ(state().selection, SidebarItem::setup());
}

TEST_F(SettingsTests, ShowsWhatIsReadableInADamagedDatabase) {
    {
        TranscriptStore store(services.databasePath);
        store.append({store.createMeeting("Kept", loop.start - 100).id, 0, 1, Speaker::me, "Hello."});
    }
    std::string file = platform::files::read(services.databasePath);
    for (std::size_t page = 0; page < file.size(); page += 4096)
        if (file[page] == 10) file[page] = 99; // index pages
    platform::files::write(services.databasePath, file);
    start();
    EXPECT_THAT(titles(), ElementsAre("Kept"));
    ASSERT_TRUE(state().banner);
    EXPECT_THAT(state().banner->message, HasSubstr("malformed"));
    model->dismissBanner();
    model->renameMeeting(1, "Still there");
    settle();
    EXPECT_THAT(titles(), ElementsAre("Still there"));
    EXPECT_FALSE(state().banner) << "once is enough";
}

TEST_F(SettingsTests, ErasesDeletedTextFromTheFiles) {
    std::int64_t id = 0;
    {
        TranscriptStore store(services.databasePath);
        id = store.createMeeting("A", loop.start - 100).id;
        store.append({id, 0, 1, Speaker::me, "Secret."});
    }
    start();
    Database other(services.databasePath, true);
    other.execute("BEGIN; SELECT * FROM segments");
    model->deleteMeeting(id);
    settle();
    other.execute("COMMIT");
    pass(60);
    for (const platform::Path& file : platform::files::list(folder / "data")) {
        if (!platform::files::info(file)->isFile) continue;
        EXPECT_THAT(platform::files::read(file), testing::Not(HasSubstr("Secret"))) << file;
    }
}

TEST_F(SettingsTests, ChecksForUpdatesOnceAWeek) {
    int checks = 0;
    std::string version = "99.1";
    services.updateTransport = [&](const platform::HttpRequest&) {
        ++checks;
        return platform::HttpResponse{.status = version.empty() ? 500 : 200,
                                      .body = R"({"version":")" + version +
                                              R"(","url":"https://lavena.example","minimumMacOS":"99"})"};
    };
    change([&](LavenaSettings& settings) {
        settings.checkUpdatesAutomatically = true;
        settings.lastUpdateCheck = loop.start - 6.9 * 24 * 3600;
    });
    start();
    EXPECT_EQ(checks, 0);
    loop.advance(6 * 3600);
    settle();
    EXPECT_EQ(state().updateState.info.version, "99.1");
    EXPECT_THAT(notifications->posted(), testing::SizeIs(1));
    EXPECT_EQ(*state().settings.lastUpdateCheck - loop.now(), 0);

    version = "";
    model->checkForUpdates(true);
    model->checkForUpdates(true);
    settle();
    EXPECT_EQ(state().updateState.kind, UpdateState::Case::failed);
    EXPECT_EQ(checks, 2);
}

TEST_F(SettingsTests, QuotesCommandsForTheShell) {
    for (const std::string path : {"/opt/My Apps/lavena-mcp", "/home/it's/$HOME/`id`/a\"b\\c!/lavena-mcp"}) {
        services.transcriptServer = path;
        for (const bool isUsual : {true, false}) {
            const test::ScopedEnvironment home("HOME", isUsual ? folder.path().string()
                                                               : (folder / "elsewhere").string());
            services.databasePath = folder / ".local/share/Lavena/lavena.sqlite";
            model = std::make_unique<Model>(services);
            const std::string database = "LAVENA_DB=" + services.databasePath.string();
            for (const std::string& command :
                 {model->claudeCodeCommand(), model->codexCommand(), model->geminiCommand()}) {
                const auto result =
                    platform::run({"/bin/bash",
                                   {"-c", "claude() { printf '%s\\n' \"$@\"; }; codex() { claude \"$@\"; }; "
                                          "gemini() { claude \"$@\"; }; " +
                                              command}},
                                  "");
                std::vector<std::string_view> words = platform::text::split(result.output, "\n");
                words.pop_back();
                EXPECT_EQ(words.back(), path) << command;
                EXPECT_EQ(words[words.size() - 2] == database, !isUsual) << command;
            }
            const JSONValue config = JSONValue::parse(model->mcpJSONConfig());
            const JSONValue* server = config.find("mcpServers")->find("lavena");
            EXPECT_EQ(*server->findText("command"), path);
            EXPECT_EQ(server->find("env") != nullptr, !isUsual);
        }
    }
}

} // namespace

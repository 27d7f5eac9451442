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
    std::int64_t createMeeting(double secondsAgo) const {
        return TranscriptStore(services.databasePath).createMeeting("Call", loop.start - secondsAgo).id;
    }

    bool relaunched = false;
};

TEST_F(SettingsTests, AreSavedInTheOrderOfTheirChanges) {
    start();
    for (int change = 0; change < 50; ++change)
        app->update([&](LavenaSettings& settings) { settings.vocabulary = std::to_string(change); });
    app.reset();
    platform::waitForAllTasks();
    EXPECT_EQ(saved().vocabulary, "49");
}

TEST_F(SettingsTests, KeepsTheChoicesOfTheFirstRun) {
    platform::files::remove(folder / "data/settings.json");
    services.installedCallApps = [] { return std::set<std::string>{"org.mozilla.firefox"}; };
    start();
    EXPECT_TRUE(app->isFirstRun());
    EXPECT_TRUE(state().showOnboarding);
    EXPECT_EQ(state().loginItem, LoginItemState::enabled);
    app->finishOnboarding(/*autoRecord=*/true, "de", /*checkUpdates=*/false);
    app->setLaunchAtLogin(false);
    app->relaunch();
    app.reset();
    platform::waitForAllTasks();
    EXPECT_TRUE(relaunched);
    start();
    EXPECT_FALSE(app->isFirstRun());
    EXPECT_FALSE(state().showOnboarding);
    EXPECT_EQ(state().loginItem, LoginItemState::disabled);
    EXPECT_TRUE(state().settings.autoRecord);
    EXPECT_THAT(state().settings.autoApps, testing::Contains("browser")) << "Firefox is installed";
    EXPECT_EQ(state().settings.language, "de");
}

TEST_F(SettingsTests, AppliesAndReportsWhatCannotBeSaved) {
    start();
    platform::files::remove(folder / "data/settings.json");
    platform::files::createFolder(folder / "data/settings.json");
    app->update([](LavenaSettings& settings) { settings.language = "de"; });
    settle();
    EXPECT_EQ(state().settings.language, "de");
    EXPECT_THAT(state().banner->message, testing::AllOf(testing::StartsWith("Could not save the settings: "),
                                                        testing::EndsWith(" is a folder, not a file.")));
}

TEST_F(SettingsTests, ChangingTheSpeechModelDoesNotLoadIt) {
    Gate loadingGate;
    recogniser->load = [&](const WhisperTranscriber::PhaseCallback& onPhase) {
        loadingGate.wait();
        onPhase({WhisperTranscriber::Phase::Kind::loading});
    };
    app = std::make_unique<AppModel>(services);
    app->prepareModel(); // begins to load the present speech model
    downloadSmallModel();
    app->update([](LavenaSettings& settings) { settings.speechModel = "small"; });
    EXPECT_EQ(state().modelStatus.kind, ModelStatus::Case::downloaded);
    loadingGate.letOnePass();
    settle();
    EXPECT_EQ(state().modelStatus.kind, ModelStatus::Case::downloaded) << "only the old model was loaded";
    EXPECT_EQ(recogniser->settings().model, "small");

    loadingGate.open();
    app = std::make_unique<AppModel>(services); // each start loads the chosen speech model
    settle();
    EXPECT_EQ(state().modelStatus.kind, ModelStatus::Case::ready);
}

TEST_F(SettingsTests, ShowsTheNextMeetingAfterADeletion) {
    const auto oldest = createMeeting(/*secondsAgo=*/300), middle = createMeeting(200),
               newest = createMeeting(100);
    start();
    const auto selectAndDelete = [&](std::int64_t id) {
        app->setSelection(SidebarItem{id});
        app->deleteMeeting(id);
        settle();
    };
    selectAndDelete(middle);
    EXPECT_EQ(state().meeting.value().id, oldest) << "the next in the list, which begins with the newest";
    selectAndDelete(oldest);
    EXPECT_EQ(state().meeting.value().id, newest);
    selectAndDelete(newest);
    EXPECT_FALSE(state().meeting);
    EXPECT_EQ(state().selection, SidebarItem::setup());
}

TEST_F(SettingsTests, ShowsTheNextMeetingIfTheUserSelectsOneThatHasJustBeenDeleted) {
    const auto deleted = createMeeting(/*secondsAgo=*/200), remaining = createMeeting(100);
    start();
    app->deleteMeeting(deleted);
    TranscriptStore reader(services.databasePath, /*readOnly=*/true); // a writer could prevent the deletion
    while (reader.meeting(deleted)) std::this_thread::yield();
    app->setSelection(SidebarItem{deleted}); // it is still in the list
    settle();
    EXPECT_EQ(state().selection, SidebarItem{remaining});
}

TEST_F(SettingsTests, ShowsWhatIsReadableInADamagedDatabase) {
    {
        TranscriptStore store(services.databasePath);
        store.append({store.createMeeting("Kept", loop.start - 100).id, 0, 1, Speaker::me, "Hello."});
    }
    // SQLite's files consist of pages, whose first byte says what they contain. This destroys all indexes.
    constexpr std::size_t pageBytes = 4096;
    constexpr char isIndex = 10, isInvalid = 99;
    std::string file = platform::files::read(services.databasePath);
    for (std::size_t page = 0; page < file.size(); page += pageBytes)
        if (file[page] == isIndex) file[page] = isInvalid;
    platform::files::write(services.databasePath, file);
    start();
    EXPECT_THAT(titles(), ElementsAre("Kept"));
    ASSERT_TRUE(state().banner);
    EXPECT_THAT(state().banner->message, HasSubstr("malformed"));
    app->dismissBanner();
    app->renameMeeting(state().meetings.front().id, "Still there");
    settle();
    EXPECT_THAT(titles(), ElementsAre("Still there"));
    EXPECT_FALSE(state().banner) << "the user already knows of the damage";
}

TEST_F(SettingsTests, ErasesDeletedTextFromTheFiles) {
    std::int64_t id = 0;
    {
        TranscriptStore store(services.databasePath);
        id = store.createMeeting("A", loop.start - 100).id;
        store.append({id, 0, 1, Speaker::me, "Secret."});
    }
    start();
    Database otherProgram(services.databasePath, /*readOnly=*/true);
    otherProgram.execute("BEGIN; SELECT * FROM segments"); // until its COMMIT, the text can't be erased
    app->deleteMeeting(id);
    settle();
    otherProgram.execute("COMMIT");
    letTimePass(60); // Lavena tries again every minute
    for (const platform::Path& file : platform::files::list(folder / "data")) {
        if (!platform::files::info(file)->isFile) continue;
        EXPECT_THAT(platform::files::read(file), testing::Not(HasSubstr("Secret"))) << file;
    }
}

TEST_F(SettingsTests, ChecksForUpdatesOnceAWeek) {
    int requests = 0;
    bool hasServerFailed = false;
    services.updateTransport = [&](const platform::HttpRequest&) {
        ++requests;
        return platform::HttpResponse{
            .status = hasServerFailed ? 500 : 200,
            .body = R"({"version":"99.1","url":"https://lavena.example","minimumMacOS":"99"})"};
    };
    constexpr double hour = 3600, day = 24 * hour;
    change([&](LavenaSettings& settings) {
        settings.checkUpdatesAutomatically = true;
        settings.lastUpdateCheck = loop.start - 6.9 * day;
    });
    start();
    EXPECT_EQ(requests, 0);
    loop.advance(6 * hour); // until the application looks again whether a check is due
    settle();
    EXPECT_EQ(state().updateState.info.version, "99.1");
    EXPECT_THAT(notifications->posted(), testing::SizeIs(1));
    EXPECT_EQ(*state().settings.lastUpdateCheck - loop.now(), 0);

    hasServerFailed = true;
    app->checkForUpdates(/*manual=*/true);
    app->checkForUpdates(/*manual=*/true); // does nothing, as the first check isn't finished
    settle();
    EXPECT_EQ(state().updateState.kind, UpdateState::Case::failed);
    EXPECT_EQ(requests, 2) << "the weekly check, and the one that the user asked for";
}

TEST_F(SettingsTests, QuotesCommandsForTheShell) {
    for (const std::string path : {"/opt/My Apps/lavena-mcp", "/home/it's/$HOME/`id`/a\"b\\c!/lavena-mcp"}) {
        services.transcriptServer = path;
        // The commands name the database only if lavena-mcp wouldn't find it in the user's home folder.
        for (const bool isInHome : {true, false}) {
            const test::ScopedEnvironment home("HOME", isInHome ? folder.path().string()
                                                                : (folder / "elsewhere").string());
            services.databasePath = folder / ".local/share/Lavena/lavena.sqlite";
            app = std::make_unique<AppModel>(services);
            const std::string database = "LAVENA_DB=" + services.databasePath.string();
            // Instead of the AI programs, runs shell functions that print their arguments line by line.
            const std::string functions = "claude() { printf '%s\\n' \"$@\"; }; codex() { claude \"$@\"; }; "
                                          "gemini() { claude \"$@\"; }; ";
            for (const std::string& command :
                 {app->claudeCodeCommand(), app->codexCommand(), app->geminiCommand()}) {
                const auto result = platform::run({"/bin/bash", {"-c", functions + command}}, "");
                std::vector<std::string_view> arguments = platform::text::split(result.output, "\n");
                arguments.pop_back(); // empty, after the last line break
                EXPECT_EQ(arguments.back(), path) << command;
                EXPECT_EQ(arguments[arguments.size() - 2] == database, !isInHome) << command;
            }
            const JSONValue config = JSONValue::parse(app->mcpJSONConfig());
            const JSONValue* server = config.find("mcpServers")->find("lavena");
            EXPECT_EQ(*server->findText("command"), path);
            EXPECT_EQ(server->find("env") != nullptr, !isInHome);
        }
    }
}

} // namespace

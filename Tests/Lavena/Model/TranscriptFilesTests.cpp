#include "LavenaCore/Transcripts/TranscriptFiles.h"
#include "LavenaCore/Transcripts/TranscriptRecords.h"
#include "Platform/Text/WhiteSpace.h"
#include "Tests/Lavena/Model/ScriptedApplication.h"
#include "Tests/Support/Namespaces.h"

using namespace lavena;
using platform::text::replacing;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

namespace {

class TranscriptFilesTests : public ScriptedApplication {
protected:
    // Lavena writes a call's file 10 s after an utterance. Every 3 s it looks for files that people have
    // edited, and every 60 s for files that it couldn't complete. The last two get some time to spare.
    static constexpr double untilWritten = 10, untilEditsAreRead = 3 + 1, untilCompleted = 60 + 60;

    /// Stores a finished meeting of the user and two others. Its file ends with a list of these two, to which
    /// people can add names: "- Speaker 1 =", "- Speaker 2 =", each with the speaker's first words.
    std::int64_t storeMeeting() const {
        TranscriptStore store(services.databasePath);
        const auto id = store.createMeeting("Plan", loop.start - 3600).id;
        store.append({id, 1, 2, Speaker::me, "Hello there.", {}});
        store.append(
            {id, 3, 6, Speaker::others, "Good morning. Hi.", {{"Good morning.", 3, 4}, {" Hi.", 5, 6}}});
        store.append({id, 7, 8, Speaker::me, "Let us begin.", {}});
        store.replaceSpeakerTurns(
            id, {{.start = 3, .end = 4, .speaker = 1}, {.start = 5, .end = 6, .speaker = 2}},
            /*coveredUntil=*/8, /*final=*/true);
        store.endMeeting(id, loop.start - 3000);
        return id;
    }
    /// Returns the transcript file if there is exactly one.
    platform::Path file() const {
        const auto files = transcriptFiles();
        return files.size() == 1 ? files.front() : platform::Path();
    }
    std::string fileText() const { return platform::files::read(file()); }
    /// Returns the text of the other transcript file if there are exactly two.
    std::string textOfFileOtherThan(const platform::Path& excluded) const {
        auto files = transcriptFiles();
        std::erase(files, excluded);
        return files.size() == 1 ? platform::files::read(files.front()) : "";
    }
    /// The user replaces some text in the only file.
    void editFile(const std::string& old, const std::string& replacement) const {
        const std::string before = fileText(), after = replacing(before, old, replacement);
        ASSERT_NE(before, after) << old;
        platform::files::write(file(), after);
    }
    /// Shows the meeting's file in the file manager, and writes it first.
    void writeAndShow(std::int64_t id) {
        app->revealTranscriptFile(id);
        settle();
    }
    /// The user says the meeting's first, second… utterance. Waits until it is transcribed.
    void sayUtterance(std::size_t number) {
        microphone->speak();
        waitForUtterances(number);
    }
    /// Leaves the state of a crash between the end of a call and the writing of its file.
    void crashBeforeWriting(std::int64_t id) const {
        TranscriptRecords(folder / "data")
            .markFileNeeded(*TranscriptStore(services.databasePath).meeting(id));
    }
    /// Writes a file of Olga, who has recorded the same call. Returns its path.
    platform::Path writeOlgasFile(const Meeting& call) const {
        const auto path = TranscriptFiles::file(call, transcripts);
        platform::files::createFolder(transcripts);
        platform::files::write(path, olgasText);
        return path;
    }
    static constexpr const char* olgasText = "# Olga's call\n\n## Speakers\n\n- Speaker 1 = Ewa\n";
    /// Puts a file where the transcript folder should be, as if the folder's disk were missing.
    void blockFolder() const { platform::files::write(transcripts, ""); }
    void unblockFolder() const { platform::files::remove(transcripts); }

    const platform::Path transcripts = folder / "transcripts";
    /// What Lavena remembers of the files that it has written.
    const platform::Path recordsOfFiles = folder / "data/transcript-files.json";
};

TEST_F(TranscriptFilesTests, ReadsFromAReadOnlyDisk) {
    const auto id = storeMeeting();
    crashBeforeWriting(id); // so that Lavena tries to write a file, and fails
    test::runInNamespace(CLONE_NEWNS, [&] {
        test::makeReadOnly(folder.path());
        start();
        ASSERT_TRUE(state().banner);
        // It says that the transcripts "can only be read, here and as files in" this folder.
        EXPECT_THAT(state().banner->message, HasSubstr("as files in “" + transcripts.string()))
            << "the user must learn that the whole disk is read-only, not only that a file can't be written";
        app->setSelection(SidebarItem{id});
        settle();
        EXPECT_EQ(state().segments.size(), 3u);
        app.reset();
    });
}

TEST_F(TranscriptFilesTests, NeverOverwritesAnEditedFile) {
    const auto id = storeMeeting();
    start();
    writeAndShow(id);
    const std::string whole = fileText();
    ASSERT_THAT(whole, HasSubstr("- [00:00:05] Speaker 2: Hi.\n"));
    const std::string lastLine = "first: \"Hi.\"\n"; // what the last speaker said first

    enum Result { kept, rewritten }; // the file belongs to the user now, or Lavena writes it again
    const struct {
        const char* difference;
        std::vector<std::pair<std::string, std::string>> changes; ///< each an old text and its replacement
        Result result;
    } cases[] = {
        {"nothing", {}, rewritten},
        {"another editor's line ends", {{"\n", "\r\n"}}, rewritten},
        {"another editor's mark for Unicode", {{"# Plan", "\uFEFF# Plan"}}, rewritten},
        {"written on a Polish desktop",
         {{"- End:", "- Koniec:"},
          {"## Transcript", "## Transkrypcja"},
          {"Me:", "Ja:"},
          {"Speaker ", "Rozmówca "}},
         rewritten},
        {"a word", {{"begin", "start"}}, kept},
        {"a note", {{"- [00:00:07]", "Ask Anna!\n- [00:00:07]"}}, kept},
        {"a note at the end", {{lastLine, lastLine + "\n## Notes\nAsk Anna!\n"}}, kept},
        {"a note behind a speaker's name",
         {{"Speaker 1 =",
           "Speaker 1 = Anna, who wants the offer by Friday, and a call before that: 555 0123"}},
         kept},
        {"a note behind a speaker's first words",
         {{"first: \"Hi.\"", "first: \"Hi.\" He's the lawyer!"}},
         kept},
        {"the speakers' details taken out",
         {{"  utterances: 1 · about 1 s · first: \"Good morning.\"\n", ""},
          {"  utterances: 1 · about 1 s · first: \"Hi.\"\n", ""}},
         rewritten},
        {"one more speaker", {{lastLine, lastLine + "\n- Speaker 3 = Ewa\n"}}, kept},
        {"a second name for the same speaker",
         {{"- Speaker 1 =", "- Speaker 1 = Olga\n- Speaker 1 ="}},
         kept},
        {"a line taken out", {{"- [00:00:07] Me: Let us begin.\n", ""}}, kept},
        {"an empty line, to divide the text", {{"- [00:00:07]", "\n- [00:00:07]"}}, kept},
        {"who said something", {{"Speaker 2: Hi.", "Speaker 1: Hi."}}, kept},
        {"a speaker's name in the lines", {{"Speaker 2: ", "Ewa: "}}, kept},
        {"the heading", {{"# Plan", "# Plans"}}, kept},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.difference);
        std::string changed = whole;
        for (const auto& [old, replacement] : each.changes) changed = replacing(changed, old, replacement);
        ASSERT_EQ(changed == whole, each.changes.empty()) << "every old text must be in the file";
        for (const bool hasRecords : {true, false}) {
            platform::files::write(file(), changed);
            if (!hasRecords) platform::files::remove(recordsOfFiles); // as on another computer
            start();
            writeAndShow(id);
            EXPECT_EQ(fileText(), each.result == kept ? changed : whole);
            EXPECT_EQ(opener->requests().back(), "show " + file().string());
        }
    }
}

TEST_F(TranscriptFilesTests, ImportsNamesTypedIntoTheFile) {
    const auto id = storeMeeting();
    start();
    app->setSelection(SidebarItem{id});
    writeAndShow(id);
    editFile("Speaker 1 =", "Speaker 1 = Anna");
    letTimePass(untilEditsAreRead);
    EXPECT_THAT(fileText(), HasSubstr("Anna: Good morning."));
    EXPECT_EQ(state().speakers.names, (std::map<int, std::string>{{1, "Anna"}}));

    // Names also count in a file to which the user has added notes.
    editFile("first: \"Hi.\"", "first: \"Hi.\"\nAsk Anna!"); // a note at the end
    editFile("Speaker 2 =", "Speaker 2 = Ewa");
    letTimePass(untilEditsAreRead);
    EXPECT_THAT(fileText(), HasSubstr("Ask Anna!"));
    EXPECT_EQ(state().speakers.names.at(2), "Ewa");

    // The user types a name while Lavena isn't running, into a new file without notes.
    platform::files::remove(file());
    writeAndShow(id);
    app.reset();
    editFile("Speaker 1 = Anna", "Speaker 1 = Olga");
    start();
    letTimePass(untilEditsAreRead);
    EXPECT_THAT(fileText(), HasSubstr("Olga: Good morning."));
}

/// The file's name contains the meeting's start, in the local time of the place where it was written.
TEST_F(TranscriptFilesTests, IsFoundInAnotherTimeZone) {
    std::optional<test::ScopedTimeZone> zone("Europe/Warsaw");
    const auto id = storeMeeting();
    start();
    writeAndShow(id);
    const auto original = file();
    app.reset();
    platform::files::remove(recordsOfFiles);
    start(); // finds the file by its name, and remembers it
    letTimePass(untilEditsAreRead);
    zone.emplace("America/New_York");
    start();
    editFile("Speaker 1 =", "Speaker 1 = Anna");
    letTimePass(untilEditsAreRead);
    writeAndShow(id);
    EXPECT_EQ(file(), original);
    EXPECT_THAT(fileText(), HasSubstr("Anna: Good morning."));
    std::optional<platform::Path> found;
    app->findTranscriptFile(id, [&](const auto& path) { found = path; });
    settle();
    EXPECT_EQ(found, original);
    app->renameMeeting(id, "Budget");
    settle();
    EXPECT_EQ(file(), replacing(original.native(), "Plan", "Budget"));
}

TEST_F(TranscriptFilesTests, DeletedMeetingIsForgottenEvenIfTheApplicationEndsAtOnce) {
    const auto id = storeMeeting();
    start();
    writeAndShow(id);
    app->deleteMeeting(id);
    platform::waitForAllTasks();
    app.reset();
    EXPECT_EQ(platform::files::read(recordsOfFiles), "[]");
}

TEST_F(TranscriptFilesTests, IsWrittenTenSecondsAfterTheFirstUtterance) {
    start();
    record();
    sayUtterance(1);
    letTimePass(untilWritten - 1);
    EXPECT_FALSE(platform::files::exists(transcripts));
    sayUtterance(2); // doesn't delay the file
    letTimePass(1);
    EXPECT_THAT(fileText(), HasSubstr("Utterance 2."));
}

TEST_F(TranscriptFilesTests, GrowsWithTheMeetingEvenIfItsFileIsReplacedOrDeleted) {
    start();
    record();
    sayUtterance(1);
    letTimePass(untilWritten);
    const test::ScopedTimeZone elsewhere("Asia/Tokyo"); // the user travels, which mustn't matter

    // An editor saves the text as it was when the file was opened.
    const std::string opened = fileText();
    sayUtterance(2);
    letTimePass(untilWritten);
    platform::files::write(file(), opened);
    sayUtterance(3);
    letTimePass(untilWritten);
    EXPECT_THAT(fileText(), HasSubstr("Utterance 3."));

    platform::files::remove(file());
    sayUtterance(4);
    letTimePass(untilWritten);
    EXPECT_THAT(fileText(), HasSubstr("Utterance 4."));
}

/// Once the user has edited the file, it is theirs, and Lavena writes another one. But it waits until the
/// call is over, because some program may change each new file, and there would be more and more files.
TEST_F(TranscriptFilesTests, GetsASecondFileAfterTheMeetingIfTheUserHasEditedTheFirst) {
    start();
    record();
    sayUtterance(1);
    letTimePass(untilWritten);
    const test::ScopedTimeZone elsewhere("Asia/Tokyo"); // the user travels, which mustn't matter
    editFile("Utterance 1.", "Utterance one.");
    const auto usersFile = file();
    const std::string edited = fileText();
    sayUtterance(2);
    letTimePass(untilWritten);
    EXPECT_EQ(file(), usersFile) << "there is no second file yet";
    stop();
    EXPECT_EQ(platform::files::read(usersFile), edited);
    EXPECT_THAT(textOfFileOtherThan(usersFile),
                testing::AllOf(HasSubstr("Utterance 1."), HasSubstr("Utterance 2."), HasSubstr("- End: ")));
}

/// The user opens the file during the call and saves it after the call. So it lacks what was written in
/// between.
TEST_F(TranscriptFilesTests, RestoresTheEndAfterAnEditorSavedAnOldVersion) {
    for (const bool hasNote : {false, true}) {
        SCOPED_TRACE(hasNote);
        platform::files::remove(transcripts);
        start();
        record();
        sayUtterance(1);
        letTimePass(untilWritten);
        const std::string opened = fileText() + (hasNote ? "Ask Anna!\n" : "");
        microphone->speak();
        stop();
        letTimePass(untilEditsAreRead);
        const auto savedFile = file();
        // The user saves the old version two calls later. Those have no files, as nobody speaks in them.
        record();
        stop();
        record();
        platform::files::write(savedFile, opened);
        letTimePass(untilEditsAreRead);
        if (hasNote) { // the file is the user's now, and the end is in a second one
            EXPECT_EQ(platform::files::read(savedFile), opened);
            platform::files::remove(savedFile);
        }
        EXPECT_THAT(fileText(), HasSubstr("- End: "));
    }
}

/// Olga uses the same folder and records the same call. A file is named after the second in which its
/// recording began, so hers has the name that the user's file would get.
TEST_F(TranscriptFilesTests, LeavesAColleaguesFileAlone) {
    start();
    record();
    callSound->speak();
    waitForUtterances(1);
    blockFolder(); // the user's file can't be written yet
    letTimePass(untilWritten);
    unblockFolder();
    callSound->speak();
    waitForUtterances(2);
    const auto olgasFile = writeOlgasFile(*state().meeting);

    // So the user's file is named after the next second. The first attempt to write it fails.
    Meeting nextSecond = *state().meeting;
    nextSecond.startedAt = nextSecond.startedAt + 1;
    const auto usersFile = TranscriptFiles::file(nextSecond, transcripts);
    std::filesystem::create_symlink(usersFile, usersFile); // nobody can open a link to itself
    letTimePass(untilWritten);
    platform::files::remove(usersFile);
    callSound->speak();
    waitForUtterances(3);
    letTimePass(untilWritten);
    EXPECT_TRUE(platform::files::exists(usersFile));
    EXPECT_THAT(state().speakers.names, IsEmpty()) << "the name Ewa is only in Olga's file";
    identifiedTurns = {{.start = 0, .end = 2, .speaker = 1}};
    stop();
    EXPECT_EQ(platform::files::read(olgasFile), olgasText);
    EXPECT_THAT(textOfFileOtherThan(olgasFile), HasSubstr("Speaker 1: Utterance 1."));
}

TEST_F(TranscriptFilesTests, LeavesAColleaguesFileAloneAfterTheNextStart) {
    const auto id = storeMeeting();
    crashBeforeWriting(id);
    const auto olgasFile = writeOlgasFile(*TranscriptStore(services.databasePath).meeting(id));
    start();
    // Lavena reads speakers' names from the user's file, but mustn't read the name Ewa in Olga's file.
    EXPECT_THAT(TranscriptStore(services.databasePath).speakerNames(id), IsEmpty());
    app->renameMeeting(id, "Review");
    settle();
    EXPECT_EQ(platform::files::readIfPresent(olgasFile), olgasText);
    EXPECT_THAT(textOfFileOtherThan(olgasFile), HasSubstr("Let us begin."));
}

/// When the user wants to see the file, the first utterance is written earlier than usual. The second must
/// still wait for ten seconds, and not only until the first would have been written.
TEST_F(TranscriptFilesTests, AfterAnExtraWriteTheNextUtteranceWaitsAsLongAsUsual) {
    start();
    record();
    sayUtterance(1);
    letTimePass(untilWritten - 4);
    writeAndShow(state().recording.meeting);
    sayUtterance(2);
    letTimePass(untilWritten - 2);
    EXPECT_THAT(fileText(), Not(HasSubstr("Utterance 2.")));
    letTimePass(2);
    EXPECT_THAT(fileText(), HasSubstr("Utterance 2."));
}

TEST_F(TranscriptFilesTests, RenamesTheFileWithItsMeeting) {
    const auto id = storeMeeting();
    start();
    writeAndShow(id);
    editFile("Speaker 1 =", "Speaker 1 = Anna");
    app->renameMeeting(id, " Plan 10:30/Q3 \n");
    settle();
    EXPECT_THAT(file().string(), testing::EndsWith(" Plan 10-30-Q3.md"));
    EXPECT_THAT(fileText(), testing::StartsWith("# Plan 10:30/Q3\n"));
    EXPECT_THAT(fileText(), HasSubstr("Anna: Good morning."));
    EXPECT_THAT(titles(), ElementsAre("Plan 10:30/Q3"));
}

TEST_F(TranscriptFilesTests, RenamesAnEditedFileWithoutChangingItsText) {
    const auto id = storeMeeting();
    start();
    writeAndShow(id);
    editFile("Let us begin.", "Let us begin!"); // unlike a speaker's name, this makes the file the user's
    app->renameMeeting(id, "Budget");
    settle();
    EXPECT_THAT(file().string(), testing::EndsWith(" Budget.md"));
    EXPECT_THAT(fileText(), testing::StartsWith("# Plan\n"));
}

TEST_F(TranscriptFilesTests, LeavesTheFileAloneOnceTheUserHasChosenAnotherFolder) {
    const auto id = storeMeeting();
    start();
    writeAndShow(id);
    const auto oldFile = file();
    app->update([&](LavenaSettings& settings) { settings.transcriptFolder = (folder / "other").string(); });
    app->renameMeeting(id, "Costs");
    settle();
    letTimePass(60); // until Lavena looks for incomplete files
    EXPECT_FALSE(platform::files::exists(folder / "other")) << "the file mustn't get a copy there";
    app->deleteMeeting(id);
    settle();
    EXPECT_THAT(titles(), IsEmpty());
    EXPECT_EQ(file(), oldFile);
}

TEST_F(TranscriptFilesTests, ReportsATitleThatCannotBeStored) {
    const auto id = storeMeeting();
    start();
    writeAndShow(id);
    execute("CREATE TRIGGER full BEFORE UPDATE ON meetings BEGIN SELECT RAISE(FAIL, 'full'); END");
    app->renameMeeting(id, "Budget");
    settle();
    ASSERT_TRUE(state().banner);
    EXPECT_THAT(state().banner->message, HasSubstr("full"));
    EXPECT_THAT(file().string(), testing::EndsWith(" Plan.md"));
}

TEST_F(TranscriptFilesTests, ExportsToTheChosenFile) {
    platform::Path proposedFile; // by the file dialog
    services.askForFile = [&](const platform::Path& proposed, const AppServices::PathReceiver& receiver) {
        proposedFile = proposed;
        receiver(folder / "chosen.md");
    };
    const auto id = storeMeeting();
    start();
    app->exportMarkdown();
    settle();
    EXPECT_EQ(proposedFile, "") << "no meeting is selected";
    app->renameMeeting(id, "Plan 10:30/Q3");
    app->setSelection(SidebarItem{id});
    settle();
    app->exportMarkdown();
    settle();
    EXPECT_EQ(proposedFile, folder / "Plan 10-30-Q3.md") << "in the home folder, as it has no \"Documents\"";
    EXPECT_THAT(platform::files::read(folder / "chosen.md"), HasSubstr("## Speakers"));
}

TEST_F(TranscriptFilesTests, CopiesTheTranscript) {
    std::string copied;
    services.copyText = [&](const std::string& text) { copied = text; };
    const auto id = storeMeeting();
    start();
    app->setSelection(SidebarItem{id});
    app->copyTranscript();
    settle();
    EXPECT_EQ(copied, "[00:00:01] Me: Hello there.\n"
                      "[00:00:03] Speaker 1: Good morning.\n"
                      "[00:00:05] Speaker 2: Hi.\n"
                      "[00:00:07] Me: Let us begin.");
}

TEST_F(TranscriptFilesTests, WritesFilesToTheChosenFolder) {
    platform::Path shownFolder; // by the folder dialog when it opens
    services.askForFolder = [&](const platform::Path& start, const AppServices::PathReceiver& receiver) {
        shownFolder = start;
        receiver(transcripts / "new");
    };
    const auto id = storeMeeting();
    start();
    app->chooseTranscriptFolder();
    settle();
    EXPECT_EQ(shownFolder, folder.path()) << "the transcript folder doesn't exist yet";
    writeAndShow(id);
    std::optional<platform::Path> found;
    app->findTranscriptFile(id, [&](const auto& file) { found = file; });
    settle();
    ASSERT_TRUE(found);
    EXPECT_EQ(found->parent_path(), transcripts / "new");
}

TEST_F(TranscriptFilesTests, ReportsAFailedWrite) {
    const auto id = storeMeeting();
    start();
    writeAndShow(id);
    const auto path = file();
    platform::files::remove(path);
    platform::files::createFolder(path); // so no file can be written there
    writeAndShow(id);
    ASSERT_TRUE(state().banner);
    EXPECT_EQ(opener->requests().back(), "open " + transcripts.string()) << "instead of the missing file";
    EXPECT_THAT(state().banner->message, HasSubstr(transcripts.string()));
    // The message becomes part of the report for support, which must not contain titles.
    EXPECT_THAT(app->diagnostics().report(), Not(HasSubstr("Plan")));
}

/// The folder is on a USB disk that the user unplugs before the call ends, and takes to another computer.
TEST_F(TranscriptFilesTests, RetriesFailedWrites) {
    using Step = std::function<void(std::int64_t meeting)>;
    const auto folderOnOtherComputer = folder / "other-computer";
    const Step restart = [&](auto) {
        app.reset();
        platform::waitForAllTasks();
        start();
    };
    const Step deleteFileOnOtherComputer = [&](auto) {
        platform::files::remove(platform::files::list(folderOnOtherComputer).front());
    };
    const Step deleteMeeting = [&](auto id) { app->deleteMeeting(id); };
    const Step renameMeeting = [&](auto id) { app->renameMeeting(id, "Budget"); };
    const Step chooseFolder = [&](auto) {
        app->update(
            [&](LavenaSettings& settings) { settings.transcriptFolder = (folder / "other").string(); });
    };
    const Step makeUnreadable = [&](auto) { // the folder is there, but the file in it can't be opened
        unblockFolder();
        platform::files::createFolder(transcripts);
        const auto file = transcripts / platform::files::list(folderOnOtherComputer).front().filename();
        std::filesystem::create_symlink(file, file);
    };
    const struct {
        const char* what;
        bool hasFile = false; ///< whether the file was begun before the disk was unplugged
        std::vector<Step> whileUnplugged = {}, oncePluggedIn = {};
        const char* finalFolder = "transcripts"; ///< where the file must be in the end
        bool hasFileInTheEnd = true;
    } cases[] = {
        {.what = "the disk is back"},
        {.what = "the disk is back after a restart", .whileUnplugged = {restart}, .oncePluggedIn = {restart}},
        {.what = "the file was begun", .hasFile = true, .whileUnplugged = {restart}},
        {.what = "the file was begun, but can't be read",
         .hasFile = true,
         .whileUnplugged = {makeUnreadable}},
        {.what = "the user deletes the begun file",
         .hasFile = true,
         .whileUnplugged = {deleteFileOnOtherComputer},
         .hasFileInTheEnd = false},
        {.what = "the user deletes the begun file, and Lavena restarts before and after that",
         .hasFile = true,
         .whileUnplugged = {restart, deleteFileOnOtherComputer},
         .oncePluggedIn = {restart},
         .hasFileInTheEnd = false},
        {.what = "another title", .hasFile = true, .whileUnplugged = {renameMeeting}},
        {.what = "another folder", .hasFile = true, .whileUnplugged = {chooseFolder}, .finalFolder = "other"},
        {.what = "the meeting is deleted", .whileUnplugged = {deleteMeeting}, .hasFileInTheEnd = false},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.what);
        change([&](LavenaSettings& settings) { settings.transcriptFolder = transcripts.string(); });
        platform::files::createFolder(transcripts);
        start();
        record();
        const auto id = state().recording.meeting;
        app->renameMeeting(id, "Plan"); // it has no file yet
        sayUtterance(1);
        settle();
        if (each.hasFile) letTimePass(untilWritten);
        platform::files::move(transcripts, folderOnOtherComputer);
        blockFolder();
        microphone->speak();
        stop();
        EXPECT_TRUE(state().banner);
        for (const auto& step : each.whileUnplugged) {
            step(id);
            settle();
        }
        letTimePass(untilCompleted); // Lavena tries to complete the file, but the disk is still missing
        unblockFolder();
        platform::files::move(folderOnOtherComputer, transcripts);
        for (const auto& step : each.oncePluggedIn) step(id);
        letTimePass(60); // until Lavena tries again

        const auto files = platform::files::list(folder / each.finalFolder);
        ASSERT_EQ(files.size(), each.hasFileInTheEnd ? 1u : 0u);
        if (each.hasFileInTheEnd) {
            EXPECT_THAT(platform::files::read(files.front()), HasSubstr("- End: "));
            EXPECT_FALSE(state().banner);
        }
        EXPECT_THAT(TranscriptRecords(folder / "data").unfinishedMeetings(), IsEmpty());
        platform::files::remove(transcripts);
    }
}

/// While the disk is full, the last words can't be stored. Meanwhile the user edits the file.
TEST_F(TranscriptFilesTests, WritesDelayedWordsIntoASecondFileIfTheFirstIsEdited) {
    start();
    record();
    sayUtterance(1);
    refuseUtterances();
    microphone->speak();
    stop();
    const auto usersFile = file();
    editFile("Utterance 1.", "Utterance one.");
    acceptUtterances();
    letTimePass(untilCompleted);
    EXPECT_THAT(textOfFileOtherThan(usersFile), HasSubstr("Utterance 2."));
}

/// The database still has room in its own files, but nothing else can be written.
TEST_F(TranscriptFilesTests, WritesTheFileAtTheNextStartAfterAFullDisk) {
    start();
    record();
    sayUtterance(1);
    std::filesystem::create_symlink("/dev/full", recordsOfFiles); // always reports a full disk
    blockFolder();
    stop();
    app.reset();
    platform::waitForAllTasks();
    platform::files::remove(recordsOfFiles);
    unblockFolder();
    start();
    EXPECT_THAT(fileText(), HasSubstr("- End: "));
}

TEST_F(TranscriptFilesTests, FinishesAnInterruptedWriteAtTheNextStart) {
    const auto id = storeMeeting();
    start();
    EXPECT_FALSE(platform::files::exists(transcripts))
        << "if an old meeting has no file, the user may have deleted it";
    crashBeforeWriting(id);
    start();
    EXPECT_THAT(fileText(), HasSubstr("Let us begin."));
}

/// The application ends after a change is stored, but before its loop hears of that and writes the file.
TEST_F(TranscriptFilesTests, WritesLastMomentChangesAtTheNextStart) {
    const auto endAndRestart = [&] {
        platform::waitForAllTasks(); // the change is stored
        app.reset();
        start();
    };
    start();
    record();
    callSound->speak();
    waitForUtterances(1);
    identifiedTurns = {{.start = 0, .end = 2, .speaker = 1}};
    app->stopMeeting(AppModel::StopReason::manual);
    waitFor([&] { return state().recording.isIdle(); });
    endAndRestart();
    EXPECT_THAT(fileText(), HasSubstr("Speaker 1: Utterance 1."));

    app->renameMeeting(state().meetings.front().id, "Budget");
    endAndRestart();
    EXPECT_THAT(file().string(), testing::EndsWith(" Budget.md"));
    EXPECT_THAT(fileText(), testing::StartsWith("# Budget\n"));
}

TEST_F(TranscriptFilesTests, AppliesATitleChangedDuringAWrite) {
    const auto id = storeMeeting();
    start();
    writeAndShow(id);
    // The title changes while Lavena reads a speaker's name from the file, which it then writes again.
    execute("CREATE TRIGGER meanwhile AFTER INSERT ON meeting_speakers "
            "BEGIN UPDATE meetings SET title = 'Budget'; END");
    editFile("Speaker 1 =", "Speaker 1 = Anna");
    letTimePass(untilCompleted);
    EXPECT_THAT(file().string(), testing::EndsWith(" Budget.md"));
}

/// The application is killed during a meeting, some seconds after its file was written.
TEST_F(TranscriptFilesTests, IsFinishedAfterACrash) {
    start();
    record();
    sayUtterance(1);
    letTimePass(untilWritten);
    const auto begunFile = file();
    const std::string begun = fileText();
    sayUtterance(2);
    platform::files::copy(folder / "data", folder / "data-at-the-crash");
    const auto startAfterCrash = [&](const std::string& textInFile) {
        app.reset();
        platform::waitForAllTasks();
        platform::files::remove(folder / "data");
        platform::files::copy(folder / "data-at-the-crash", folder / "data");
        platform::files::write(begunFile, textInFile);
        start();
    };
    const auto isComplete = testing::AllOf(HasSubstr("Utterance 2."), HasSubstr("- End: "));
    startAfterCrash(begun);
    EXPECT_THAT(fileText(), isComplete);

    // If the user has edited the file, the complete transcript gets a new one.
    const std::string edited = replacing(begun, "Utterance 1.", "Utterance one.");
    startAfterCrash(edited);
    EXPECT_EQ(platform::files::read(begunFile), edited);
    EXPECT_THAT(textOfFileOtherThan(begunFile), isComplete);
}

} // namespace

#include "LavenaCore/Storage/Database.h"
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
    /// Stores a finished meeting of the user and two others.
    std::int64_t storeMeeting() const {
        TranscriptStore store(services.databasePath);
        const auto id = store.createMeeting("Plan", loop.start - 3600).id;
        store.append({id, 1, 2, Speaker::me, "Hello there.", {}});
        store.append(
            {id, 3, 6, Speaker::others, "Good morning. Hi.", {{"Good morning.", 3, 4}, {" Hi.", 5, 6}}});
        store.append({id, 7, 8, Speaker::me, "Let us begin.", {}});
        store.replaceSpeakerTurns(id, {{3, 4, 1}, {5, 6, 2}}, 8, true);
        store.endMeeting(id, loop.start - 3000);
        return id;
    }
    /// Returns the transcript file if there is exactly one.
    platform::Path file() const {
        const auto files = platform::files::list(folder / "transcripts");
        return files.size() == 1 ? files.front() : platform::Path();
    }
    std::string text() const { return platform::files::read(file()); }
    void edit(const std::string& what, const std::string& with) const {
        const std::string before = text(), after = replacing(before, what, with);
        ASSERT_NE(before, after) << what;
        platform::files::write(file(), after);
    }
    void reveal(std::int64_t id) {
        model->revealTranscriptFile(id);
        settle();
    }
    /// Leaves the state of a crash between the end of a call and the writing of its file.
    void crashBeforeWriting(std::int64_t id) const {
        TranscriptRecords(folder / "data")
            .markFileNeeded(*TranscriptStore(services.databasePath).meeting(id));
    }
    platform::Path records() const { return folder / "data/transcript-files.json"; }
};

TEST_F(TranscriptFilesTests, ReadsFromAReadOnlyDisk) {
    const auto id = storeMeeting();
    crashBeforeWriting(id); // the failure to write this file must not hide why none can be written
    test::runInNamespace(CLONE_NEWNS, [&] {
        test::makeReadOnly(folder.path());
        start();
        ASSERT_TRUE(state().banner);
        EXPECT_THAT(state().banner->message, HasSubstr("as files in “" + (folder / "transcripts").string()));
        model->setSelection(SidebarItem{id});
        settle();
        EXPECT_EQ(state().segments.size(), 3u);
        model.reset();
    });
}

TEST_F(TranscriptFilesTests, NeverOverwritesAnEditedFile) {
    const auto id = storeMeeting();
    start();
    reveal(id);
    const std::string whole = text();
    ASSERT_THAT(whole, HasSubstr("- [00:00:05] Speaker 2: Hi.\n"));

    const struct {
        const char* what;
        std::vector<std::pair<std::string, std::string>> changes;
        bool isKept;
    } cases[] = {
        {"nothing", {}, false},
        {"another editor's line ends", {{"\n", "\r\n"}}, false},
        {"another editor's mark for Unicode", {{"# Plan", "\uFEFF# Plan"}}, false},
        {"written on a Polish desktop",
         {{"- End:", "- Koniec:"},
          {"## Transcript", "## Transkrypcja"},
          {"Me:", "Ja:"},
          {"Speaker ", "Rozmówca "}},
         false},
        {"a word", {{"begin", "start"}}, true},
        {"a note", {{"- [00:00:07]", "Ask Anna!\n- [00:00:07]"}}, true},
        {"a note at the end", {{"first: \"Hi.\"\n", "first: \"Hi.\"\n\n## Notes\nAsk Anna!\n"}}, true},
        {"a note behind a speaker's name",
         {{"Speaker 1 =",
           "Speaker 1 = Anna, who wants the offer by Friday, and a call before that: 555 0123"}},
         true},
        {"a note behind a speaker's first words",
         {{"first: \"Hi.\"", "first: \"Hi.\" He's the lawyer!"}},
         true},
        {"the speakers' details taken out",
         {{"  utterances: 1 · about 1 s · first: \"Good morning.\"\n", ""},
          {"  utterances: 1 · about 1 s · first: \"Hi.\"\n", ""}},
         false},
        {"one more speaker", {{"first: \"Hi.\"\n", "first: \"Hi.\"\n\n- Speaker 3 = Ewa\n"}}, true},
        {"two people who count as one", {{"- Speaker 1 =", "- Speaker 1 = Olga\n- Speaker 1 ="}}, true},
        {"a line taken out", {{"- [00:00:07] Me: Let us begin.\n", ""}}, true},
        {"an empty line, for whoever reads it", {{"- [00:00:07]", "\n- [00:00:07]"}}, true},
        {"who said something", {{"Speaker 2: Hi.", "Speaker 1: Hi."}}, true},
        {"a speaker's name in the lines", {{"Speaker 2: ", "Ewa: "}}, true},
        {"the heading", {{"# Plan", "# Plans"}}, true},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.what);
        std::string changed = whole;
        for (const auto& [what, with] : each.changes) changed = replacing(changed, what, with);
        ASSERT_EQ(changed == whole, each.changes.empty());
        for (const bool isAnotherComputer : {false, true}) {
            platform::files::write(file(), changed);
            if (isAnotherComputer) platform::files::remove(records());
            start();
            reveal(id);
            EXPECT_EQ(text(), each.isKept ? changed : whole);
            EXPECT_EQ(opener->requests().back(), "show " + file().string());
        }
    }
}

TEST_F(TranscriptFilesTests, ImportsNamesTypedIntoTheFile) {
    const auto id = storeMeeting();
    start();
    model->setSelection(SidebarItem{id});
    reveal(id);
    edit("Speaker 1 =", "Speaker 1 = Anna");
    pass(4);
    EXPECT_THAT(text(), HasSubstr("Anna: Good morning."));
    EXPECT_EQ(state().speakers.names, (std::map<int, std::string>{{1, "Anna"}}));

    // Names also count in a file to which the user has added notes.
    edit("first: \"Hi.\"", "first: \"Hi.\"\nAsk Anna!");
    edit("Speaker 2 =", "Speaker 2 = Ewa");
    pass(4);
    EXPECT_THAT(text(), HasSubstr("Ask Anna!"));
    EXPECT_EQ(state().speakers.names.at(2), "Ewa");

    // A name that was typed while Lavena wasn't running.
    platform::files::remove(file());
    reveal(id);
    model.reset();
    edit("Speaker 1 = Anna", "Speaker 1 = Olga");
    start();
    pass(4);
    EXPECT_THAT(text(), HasSubstr("Olga: Good morning."));
}

/// The file's name contains the meeting's start, in the local time of the place where it was written.
TEST_F(TranscriptFilesTests, IsFoundInAnotherTimeZone) {
    std::optional<test::ScopedTimeZone> place("Europe/Warsaw");
    const auto id = storeMeeting();
    start();
    reveal(id);
    const auto made = file();
    model.reset();
    platform::files::remove(records());
    start(); // finds it by its name
    pass(4);
    place.emplace("America/New_York");
    start();
    edit("Speaker 1 =", "Speaker 1 = Anna");
    pass(4);
    reveal(id);
    EXPECT_EQ(file(), made);
    EXPECT_THAT(text(), HasSubstr("Anna: Good morning."));
    std::optional<platform::Path> found;
    model->findTranscriptFile(id, [&](const auto& path) { found = path; });
    settle();
    EXPECT_EQ(found, made);
    model->renameMeeting(id, "Budget");
    settle();
    EXPECT_EQ(file(), replacing(made.native(), "Plan", "Budget"));
    model->deleteMeeting(id);
    platform::waitForAllTasks();
    model.reset(); // before the loop is notified
    EXPECT_EQ(platform::files::read(records()), "[]") << "nothing tells of it";
}

TEST_F(TranscriptFilesTests, GrowsWithTheMeeting) {
    start();
    record();
    const auto speak = [&](int utterance) {
        microphone->speak();
        waitFor([&] { return std::ssize(state().segments) == utterance; });
    };
    speak(1);
    pass(9);
    EXPECT_FALSE(platform::files::exists(folder / "transcripts"));
    speak(2); // doesn't delay the file
    pass(1);
    EXPECT_THAT(text(), HasSubstr("Utterance 2."));

    const test::ScopedTimeZone elsewhere("Asia/Tokyo"); // the user travels to another time zone

    // An editor saves the text as it was when the file was opened.
    const std::string opened = text();
    speak(3);
    pass(10);
    platform::files::write(file(), opened);
    speak(4);
    pass(10);
    EXPECT_THAT(text(), HasSubstr("Utterance 4."));

    platform::files::remove(file());
    speak(5);
    pass(10);
    EXPECT_THAT(text(), HasSubstr("Utterance 5."));

    edit("Utterance 1.", "Utterance one."); // now it belongs to the user
    const auto usersFile = file();
    const std::string edited = text();
    speak(6);
    pass(10);
    EXPECT_EQ(file(), usersFile) << "a program that changes every file would get one each time";
    stop();
    EXPECT_EQ(platform::files::read(usersFile), edited);
    platform::files::remove(usersFile);
    EXPECT_THAT(text(),
                testing::AllOf(HasSubstr("Utterance 1."), HasSubstr("Utterance 6."), HasSubstr("- End: ")));
}

/// The file was opened during the call and saved after it, so that it lacks everything written in between.
TEST_F(TranscriptFilesTests, RestoresTheEndAfterAnEditorSavedAnOldVersion) {
    for (const bool hasNote : {false, true}) {
        SCOPED_TRACE(hasNote);
        platform::files::remove(folder / "transcripts");
        start();
        record();
        microphone->speak();
        waitFor([&] { return state().segments.size() == 1; });
        pass(10);
        const std::string opened = text() + (hasNote ? "Ask Anna!\n" : "");
        microphone->speak();
        stop();
        pass(4);
        const auto made = file();
        record(); // two more calls, in which nobody speaks
        stop();
        for (const auto& next : platform::files::list(made.parent_path()))
            if (next != made) platform::files::remove(next);
        record();
        platform::files::write(made, opened);
        pass(4);
        if (hasNote) {
            EXPECT_EQ(platform::files::read(made), opened);
            platform::files::remove(made);
        }
        EXPECT_THAT(text(), HasSubstr("- End: ")) << "in the same file, or in one beside the user's";
    }
}

/// Two people share a folder for their files, and both instances notice the same call in the same second.
TEST_F(TranscriptFilesTests, LeavesSomebodyElsesFileAlone) {
    start();
    record();
    others->speak();
    waitFor([&] { return state().segments.size() == 1; });
    platform::files::write(folder / "transcripts", ""); // the folder's disk isn't there yet
    pass(10);
    platform::files::remove(folder / "transcripts");
    others->speak();
    waitFor([&] { return state().segments.size() == 2; });
    const auto other = TranscriptFiles::file(*state().meeting, folder / "transcripts");
    const std::string theirs = "# Theirs\n\n## Speakers\n\n- Speaker 1 = Olga\n";
    platform::files::createFolder(other.parent_path());
    platform::files::write(other, theirs);
    Meeting next = *state().meeting;
    next.startedAt = next.startedAt + 1;
    const auto own = TranscriptFiles::file(next, other.parent_path());
    std::filesystem::create_symlink(own, own); // the disk refuses the first write
    pass(10);
    platform::files::remove(own);
    others->speak();
    waitFor([&] { return state().segments.size() == 3; });
    pass(10);
    EXPECT_TRUE(platform::files::exists(own));
    EXPECT_THAT(state().speakers.names, IsEmpty());
    turns = {{0, 2, 1}};
    stop();
    EXPECT_EQ(platform::files::read(other), theirs);
    platform::files::remove(other);
    EXPECT_THAT(text(), HasSubstr("Speaker 1: Utterance 1."));
}

TEST_F(TranscriptFilesTests, LeavesSomebodyElsesFileAloneAfterTheNextStart) {
    const auto id = storeMeeting();
    crashBeforeWriting(id);
    const std::string theirs = "# Theirs\n\n## Speakers\n\n- Speaker 1 = Olga\n";
    const auto other =
        TranscriptFiles::file(*TranscriptStore(services.databasePath).meeting(id), folder / "transcripts");
    platform::files::createFolder(other.parent_path());
    platform::files::write(other, theirs);
    start();
    EXPECT_THAT(TranscriptStore(services.databasePath).speakerNames(id), IsEmpty());
    model->renameMeeting(id, "Review");
    settle();
    EXPECT_EQ(platform::files::readIfPresent(other), theirs);
    platform::files::remove(other);
    EXPECT_THAT(text(), HasSubstr("Let us begin."));
}

TEST_F(TranscriptFilesTests, ExtraWriteDoesNotChangeTheSchedule) {
    start();
    record();
    const auto id = state().recording.meeting;
    const auto speak = [&](int utterance) {
        microphone->speak();
        waitFor([&] { return std::ssize(state().segments) == utterance; });
    };
    speak(1);
    pass(6);
    reveal(id);
    speak(2);
    pass(8);
    EXPECT_THAT(text(), Not(HasSubstr("Utterance 2.")));
    pass(2);
    EXPECT_THAT(text(), HasSubstr("Utterance 2."));
}

TEST_F(TranscriptFilesTests, RenamesTheFileWithItsMeeting) {
    const auto id = storeMeeting();
    start();
    reveal(id);
    edit("Speaker 1 =", "Speaker 1 = Anna");
    model->renameMeeting(id, " Plan 10:30/Q3 \n");
    settle();
    EXPECT_THAT(file().string(), testing::EndsWith(" Plan 10-30-Q3.md"));
    EXPECT_THAT(text(), testing::StartsWith("# Plan 10:30/Q3\n"));
    EXPECT_THAT(text(), HasSubstr("Anna: Good morning."));
    EXPECT_THAT(titles(), ElementsAre("Plan 10:30/Q3"));

    edit("Let us begin.", "Let us begin!");
    model->renameMeeting(id, "Budget");
    settle();
    EXPECT_THAT(file().string(), testing::EndsWith(" Budget.md"));
    EXPECT_THAT(text(), testing::StartsWith("# Plan 10:30/Q3\n"));

    const auto kept = file();
    // The folder that the user has chosen since then doesn't contain its file.
    model->update([&](LavenaSettings& settings) { settings.transcriptFolder = (folder / "other").string(); });
    model->renameMeeting(id, "Costs");
    settle();
    pass(60);
    EXPECT_FALSE(platform::files::exists(folder / "other"));

    model->deleteMeeting(id);
    settle();
    EXPECT_THAT(titles(), IsEmpty());
    EXPECT_EQ(file(), kept);
}

TEST_F(TranscriptFilesTests, ReportsATitleThatCannotBeStored) {
    const auto id = storeMeeting();
    start();
    reveal(id);
    Database(services.databasePath, false)
        .execute("CREATE TRIGGER full BEFORE UPDATE ON meetings BEGIN SELECT RAISE(FAIL, 'full'); END");
    model->renameMeeting(id, "Budget");
    settle();
    ASSERT_TRUE(state().banner);
    EXPECT_THAT(state().banner->message, HasSubstr("full"));
    EXPECT_THAT(file().string(), testing::EndsWith(" Plan.md"));
}

TEST_F(TranscriptFilesTests, ExportsToTheChosenPlace) {
    platform::Path proposed;
    std::string copied;
    services.askForFile = [&](const platform::Path& file, const AppServices::PathReceiver& receiver) {
        proposed = file;
        receiver(folder / "copy.md");
    };
    platform::Path beginning;
    services.askForFolder = [&](const platform::Path& start, const AppServices::PathReceiver& receiver) {
        beginning = start;
        receiver(folder / "transcripts/new");
    };
    services.copyText = [&](const std::string& text) { copied = text; };
    const auto id = storeMeeting();
    start();
    model->exportMarkdown(); // nothing is selected
    model->renameMeeting(id, "Plan 10:30/Q3");
    model->setSelection(SidebarItem{id});
    settle();
    EXPECT_EQ(proposed, "");
    model->exportMarkdown();
    model->copyTranscript();
    settle();
    EXPECT_EQ(proposed, folder / "Plan 10-30-Q3.md"); // there is no "Documents" folder
    EXPECT_THAT(platform::files::read(folder / "copy.md"), HasSubstr("## Speakers"));
    EXPECT_EQ(copied, "[00:00:01] Me: Hello there.\n[00:00:03] Speaker 1: Good morning.\n"
                      "[00:00:05] Speaker 2: Hi.\n[00:00:07] Me: Let us begin.");

    model->chooseTranscriptFolder();
    settle();
    EXPECT_EQ(beginning, folder.path()); // the transcript folder doesn't exist yet
    reveal(id);
    std::optional<platform::Path> found;
    model->findTranscriptFile(id, [&](const auto& file) { found = file; });
    settle();
    ASSERT_TRUE(found);
    EXPECT_EQ(found->parent_path(), folder / "transcripts/new");
}

TEST_F(TranscriptFilesTests, ReportsAFailedWrite) {
    const auto id = storeMeeting();
    start();
    reveal(id);
    const auto taken = file();
    platform::files::remove(taken);
    platform::files::createFolder(taken);
    reveal(id);
    ASSERT_TRUE(state().banner);
    EXPECT_EQ(opener->requests().back(), "open " + (folder / "transcripts").string());
    EXPECT_THAT(state().banner->message, HasSubstr((folder / "transcripts").string()));
    // The message becomes part of the report for support, which must not contain titles.
    EXPECT_THAT(model->diagnostics().report(), Not(HasSubstr("Plan")));
}

/// The folder is on a disk that is missing when the call ends.
TEST_F(TranscriptFilesTests, RetriesFailedWrites) {
    using Step = std::function<void(std::int64_t)>;
    const auto transcripts = folder / "transcripts", away = folder / "away";
    const Step restart = [&](auto) {
        model.reset();
        platform::waitForAllTasks();
        start();
    };
    const Step removeFile = [&](auto) { platform::files::remove(platform::files::list(away).front()); };
    const Step breakDisk = [&](auto) { // the folder is there, but its content can't be read
        platform::files::remove(transcripts);
        platform::files::createFolder(transcripts);
        const auto file = transcripts / platform::files::list(away).front().filename();
        std::filesystem::create_symlink(file, file);
    };
    const struct {
        const char* what;
        bool isBegun; ///< there is a file from before the disk went missing
        std::vector<Step> meanwhile, then;
        platform::Path folder;
        bool isWritten;
    } cases[] = {
        {"it is back", false, {}, {}, transcripts, true},
        {"it is back after a restart", false, {restart}, {restart}, transcripts, true},
        {"it has the beginning", true, {restart}, {}, transcripts, true},
        {"it has the beginning, and doesn't answer", true, {breakDisk}, {}, transcripts, true},
        {"the user has deleted the beginning", true, {removeFile}, {}, transcripts, false},
        {"the same before a restart", true, {restart, removeFile}, {restart}, transcripts, false},
        {"another title",
         true,
         {[&](auto id) { model->renameMeeting(id, "Budget"); }},
         {},
         transcripts,
         true},
        {"another folder",
         true,
         {[&](auto) {
             model->update(
                 [&](LavenaSettings& settings) { settings.transcriptFolder = (folder / "other").string(); });
         }},
         {},
         folder / "other",
         true},
        {"the meeting is deleted",
         false,
         {[&](auto id) { model->deleteMeeting(id); }},
         {},
         transcripts,
         false},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.what);
        change([&](LavenaSettings& settings) { settings.transcriptFolder = transcripts.string(); });
        platform::files::createFolder(transcripts);
        start();
        record();
        const auto id = state().recording.meeting;
        model->renameMeeting(id, "Plan"); // it has no file yet
        microphone->speak();
        waitFor([&] { return state().segments.size() == 1; });
        settle();
        if (each.isBegun) pass(10);
        platform::files::move(transcripts, away);
        platform::files::write(transcripts, "");
        microphone->speak();
        stop();
        EXPECT_TRUE(state().banner);
        for (const auto& step : each.meanwhile) {
            step(id);
            settle();
        }
        pass(120);
        platform::files::remove(transcripts);
        platform::files::move(away, transcripts);
        for (const auto& step : each.then) step(id);
        pass(60);

        const auto files = platform::files::list(each.folder);
        ASSERT_EQ(files.size(), each.isWritten ? 1u : 0u);
        if (each.isWritten) {
            EXPECT_THAT(platform::files::read(files.front()), HasSubstr("- End: "));
            EXPECT_FALSE(state().banner);
        }
        EXPECT_THAT(TranscriptRecords(folder / "data").unfinishedMeetings(), IsEmpty());
        platform::files::remove(transcripts);
    }
}

TEST_F(TranscriptFilesTests, WritesDelayedWordsBesideAnEditedFile) {
    start();
    record();
    microphone->speak();
    waitFor([&] { return state().segments.size() == 1; });
    Database disk(services.databasePath, false);
    disk.execute("CREATE TRIGGER full BEFORE INSERT ON segments BEGIN SELECT RAISE(FAIL, 'full'); END");
    microphone->speak();
    stop();
    const auto usersFile = file();
    edit("Utterance 1.", "Utterance one.");
    disk.execute("DROP TRIGGER full");
    pass(120);
    platform::files::remove(usersFile);
    EXPECT_THAT(text(), HasSubstr("Utterance 2."));
}

/// The database still has room in its own files, but nothing else can be written.
TEST_F(TranscriptFilesTests, WritesTheFileAtTheNextStartAfterAFullDisk) {
    start();
    record();
    microphone->speak();
    waitFor([&] { return state().segments.size() == 1; });
    std::filesystem::create_symlink("/dev/full", records());
    platform::files::write(folder / "transcripts", "");
    stop();
    model.reset();
    platform::waitForAllTasks();
    platform::files::remove(records());
    platform::files::remove(folder / "transcripts");
    start();
    EXPECT_THAT(text(), HasSubstr("- End: "));
}

TEST_F(TranscriptFilesTests, FinishesAnInterruptedWriteAtTheNextStart) {
    const auto id = storeMeeting();
    start();
    EXPECT_FALSE(platform::files::exists(folder / "transcripts")); // the user may have deleted it
    crashBeforeWriting(id);
    start();
    EXPECT_THAT(text(), HasSubstr("Let us begin."));
}

/// The application ends before the loop is notified of the last change.
TEST_F(TranscriptFilesTests, WritesLastMomentChangesAtTheNextStart) {
    const auto endInThisMoment = [&] {
        platform::waitForAllTasks();
        model.reset();
        start();
    };
    start();
    record();
    others->speak();
    waitFor([&] { return state().segments.size() == 1; });
    turns = {{0, 2, 1}};
    model->stopMeeting(Model::StopReason::manual);
    waitFor([&] { return state().recording.isIdle(); });
    endInThisMoment();
    EXPECT_THAT(text(), HasSubstr("Speaker 1: Utterance 1."));

    model->renameMeeting(state().meetings.front().id, "Budget");
    endInThisMoment();
    EXPECT_THAT(file().string(), testing::EndsWith(" Budget.md"));
    EXPECT_THAT(text(), testing::StartsWith("# Budget\n"));
}

TEST_F(TranscriptFilesTests, AppliesATitleChangedDuringAWrite) {
    const auto id = storeMeeting();
    start();
    reveal(id);
    Database(services.databasePath, false)
        .execute("CREATE TRIGGER meanwhile AFTER INSERT ON meeting_speakers "
                 "BEGIN UPDATE meetings SET title = 'Budget'; END");
    edit("Speaker 1 =", "Speaker 1 = Anna");
    pass(120);
    EXPECT_THAT(file().string(), testing::EndsWith(" Budget.md"));
}

/// The application is killed during a meeting, some seconds after its file was written.
TEST_F(TranscriptFilesTests, IsFinishedAfterACrash) {
    start();
    record();
    microphone->speak();
    waitFor([&] { return state().segments.size() == 1; });
    pass(10);
    const std::string begun = text();
    microphone->speak();
    waitFor([&] { return state().segments.size() == 2; });
    platform::files::copy(folder / "data", folder / "crashed");
    const auto made = file();
    const auto startAgain = [&](const std::string& found) {
        model.reset();
        platform::waitForAllTasks();
        platform::files::remove(folder / "data");
        platform::files::copy(folder / "crashed", folder / "data");
        platform::files::write(made, found);
        start();
    };
    const auto isWhole = testing::AllOf(HasSubstr("Utterance 2."), HasSubstr("- End: "));
    startAgain(begun);
    EXPECT_THAT(text(), isWhole);
    const std::string edited = replacing(begun, "Utterance 1.", "Utterance one.");
    startAgain(edited);
    EXPECT_EQ(platform::files::read(made), edited);
    platform::files::remove(made);
    EXPECT_THAT(text(), isWhole); // in a new file beside the edited one
}

} // namespace

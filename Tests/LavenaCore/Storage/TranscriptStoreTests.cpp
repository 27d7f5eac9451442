#include "LavenaCore/Storage/TranscriptStore.h"

#include "LavenaCore/Storage/Database.h"
#include "LavenaCore/Storage/LavenaPaths.h"
#include "Platform/System/Files.h"
#include "Platform/System/Log.h"
#include "Platform/Tasks/Stream.h"
#include "Tests/Support/Environment.h"
#include "Tests/Support/Namespaces.h"

#include <gmock/gmock.h>

#include <atomic>
#include <cmath>
#include <thread>

using namespace lavena;
using platform::Date;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;
namespace files = platform::files;

namespace {

class TranscriptStoreTests : public testing::Test {
protected:
    const platform::TemporaryFolder folder;
    const platform::Path path = folder / "lavena.sqlite";

    /// Returns the rows of a statement, with their columns joined by blanks.
    std::vector<std::string> rows(const std::string& sql, int columns = 1) {
        Database database(path, /*readOnly=*/true);
        Statement statement(database, sql);
        std::vector<std::string> rows;
        while (statement.step()) {
            rows.push_back(statement.text(0));
            for (int column = 1; column < columns; ++column) rows.back() += " " + statement.text(column);
        }
        return rows;
    }
    std::vector<std::string> schema() {
        return rows("SELECT type || ' ' || name FROM sqlite_master WHERE name NOT LIKE 'sqlite_%' ORDER BY "
                    "type, name");
    }
};

template<class Action>
std::string failure(Action action) {
    try {
        action();
    } catch (const StoreError& error) {
        return error.what();
    }
    return "";
}

NewSegment utterance(std::int64_t meeting, double start, double end, std::string text,
                     std::vector<TimedWord> words = {}) {
    return {meeting, start, end, Speaker::others, std::move(text), std::move(words)};
}

constexpr std::int64_t noLimit = -1;

std::vector<std::string> texts(const std::vector<Segment>& segments) {
    std::vector<std::string> texts;
    for (const Segment& segment : segments) texts.push_back(segment.text);
    return texts;
}

TEST_F(TranscriptStoreTests, CreatesAndMigratesTheSchema) {
    { TranscriptStore store(folder / "a" / "b" / "new.sqlite"); }
    {
        // A file with the tables of version 1. They are upgraded whatever version number the file has.
        Database old(path, /*readOnly=*/false);
        old.execute(R"(
            CREATE TABLE meetings(id INTEGER PRIMARY KEY AUTOINCREMENT, title TEXT NOT NULL,
                started_at REAL NOT NULL, ended_at REAL);
            CREATE TABLE segments(id INTEGER PRIMARY KEY AUTOINCREMENT,
                meeting_id INTEGER NOT NULL REFERENCES meetings(id) ON DELETE CASCADE,
                start REAL NOT NULL, end REAL NOT NULL,
                speaker TEXT NOT NULL CHECK (speaker IN ('me','others')), text TEXT NOT NULL);
            INSERT INTO meetings(title, started_at) VALUES ('Old', 5);
            INSERT INTO segments(meeting_id, start, end, speaker, text) VALUES (1, 0, 1, 'me', 'x');
            PRAGMA user_version=3;)");
    }
    for (int opening = 1; opening <= 2; ++opening) { // the first one upgrades the file
        TranscriptStore store(path);
        EXPECT_EQ(store.meeting(1), (Meeting{1, "Old", {5}}));
        EXPECT_THAT(store.segments(1), ElementsAre(Segment{1, 1, 0, 1, Speaker::me, "x"}));
    }
    EXPECT_THAT(schema(), ElementsAre("index segments_meeting", "index speaker_turns_meeting",
                                      "table diarizations", "table meeting_speakers", "table meetings",
                                      "table segment_words", "table segments", "table speaker_turns",
                                      "trigger segment_words_append_only", "trigger segments_append_only"));
    EXPECT_THAT(rows("PRAGMA user_version"), ElementsAre("2"));
    EXPECT_THAT(rows("PRAGMA journal_mode"), ElementsAre("wal"));
}

TEST_F(TranscriptStoreTests, ReadOnlyStoreRefusesChanges) {
    EXPECT_EQ(failure([&] { TranscriptStore(folder / "no" / "x.sqlite", /*readOnly=*/true); }),
              "Cannot open database: unable to open database file");
    EXPECT_THAT(files::list(folder.path()), IsEmpty());

    TranscriptStore writer(path);
    writer.createMeeting("A", Date{1});
    TranscriptStore store(path, /*readOnly=*/true);
    const std::function<void()> writes[] = {
        [&] { store.createMeeting("B", Date{1}); },
        [&] { store.endMeeting(1, Date{2}); },
        [&] { store.renameMeeting(1, "B"); },
        [&] { store.deleteMeeting(1); },
        [&] { store.append(utterance(1, 0, 1, "x")); },
        [&] { store.replaceSpeakerTurns(1, {}, 1, /*final=*/true); },
        [&] { store.setSpeakerNames(1, {}); },
    };
    for (const auto& write : writes) EXPECT_EQ(failure(write), "Database opened read-only");
    EXPECT_THAT(store.meetings(noLimit), ElementsAre(Meeting{1, "A", {1}}));

    files::write(folder / "text", std::string(5000, 'x'));
    EXPECT_EQ(failure([&] { TranscriptStore(folder / "text"); }), "SQLite error: file is not a database");
}

// Linux makes a disk read-only after errors; a sandbox may show a folder like that while others write to it.
TEST_F(TranscriptStoreTests, ReadsFromAReadOnlyDisk) {
    TranscriptStore(path).createMeeting("A", Date{1});
    platform::Stream<bool> requests, answers;
    std::thread outside([&] {
        // The readers must find new meetings while the writer has the file open, and also once it is closed.
        std::unique_ptr<TranscriptStore> writer;
        for (bool staysOpen = false; requests.next(); staysOpen = !staysOpen) {
            if (!writer) writer = std::make_unique<TranscriptStore>(path);
            writer->createMeeting("A", Date{1});
            if (!staysOpen) writer.reset();
            answers.push(true);
        }
    });
    test::runInNamespace(CLONE_NEWNS, [&] {
        test::makeReadOnly(folder.path());
        EXPECT_TRUE(TranscriptStore::exists(path));
        TranscriptStore store(path), reader(path, /*readOnly=*/true);
        EXPECT_EQ(failure([&] { store.createMeeting("B", Date{1}); }), "Database opened read-only");
        for (std::size_t count = 1; count < 6; ++count) {
            EXPECT_EQ(store.meetings(noLimit).size(), count);
            EXPECT_EQ(reader.meetings(noLimit).size(), count);
            requests.push(true);
            answers.next();
        }
    });
    requests.finish();
    outside.join();
}

TEST_F(TranscriptStoreTests, DistinguishesAFullDiskFromOtherErrors) {
    test::runInNamespace(CLONE_NEWNS, [&] {
        test::mountDisk(folder.path(), 1 << 20);
        TranscriptStore(path).createMeeting("A", Date{1});
        platform::File filler(folder / "filler", platform::File::Mode::create);
        EXPECT_THROW(filler.write(std::string(1 << 20, ' ')), platform::FileError);
        try {
            TranscriptStore store(path);
            FAIL() << "there is no room for the journal";
        } catch (const StoreError& error) {
            EXPECT_EQ(error.kind, StoreError::Case::full) << error.what();
        }
    });
}

TEST_F(TranscriptStoreTests, StoresMeetings) {
    TranscriptStore store(path);
    EXPECT_EQ(store.currentOrLatestMeeting(), std::nullopt);
    store.createMeeting(" A ", Date{100.25});
    store.createMeeting("B", Date{300});
    store.createMeeting("C", Date{300});
    EXPECT_EQ(store.currentOrLatestMeeting()->title, "C");
    store.endMeeting(2, Date{400});
    store.endMeeting(3, Date{400.5});
    EXPECT_EQ(store.currentOrLatestMeeting(), (Meeting{1, " A ", {100.25}})) << "it is still running";
    store.renameMeeting(3, "Ż'; DROP TABLE meetings; --");
    store.renameMeeting(99, "nobody");
    store.deleteMeeting(99);
    EXPECT_THAT(store.meetings(/*limit=*/2),
                ElementsAre(Meeting{3, "Ż'; DROP TABLE meetings; --", {300}, Date{400.5}},
                            Meeting{2, "B", {300}, Date{400}}));
    EXPECT_THAT(store.meetings(/*limit=*/0), IsEmpty());
    EXPECT_EQ(store.meeting(99), std::nullopt);
}

TEST_F(TranscriptStoreTests, AppendsUtterances) {
    TranscriptStore store(path);
    store.createMeeting("A", Date{1});
    const std::vector<TimedWord> words{{" Cześć", 0.1, 0.30000000000000004}};
    EXPECT_EQ(store.append(utterance(1, 0, 1.5, " \n Cześć \u2028", words)),
              (Segment{1, 1, 0, 1.5, Speaker::others, "Cześć"}));
    store.append(utterance(1, 2, 3, "x", {{"x", std::nan(""), 3}})); // words need valid times to be stored
    EXPECT_EQ(failure([&] { store.append(utterance(7, 0, 1, "x", words)); }),
              "SQLite error: FOREIGN KEY constraint failed");
    EXPECT_THAT(texts(store.segments(1)), ElementsAre("Cześć", "x"));
    EXPECT_THAT(rows("SELECT * FROM segment_words", /*columns=*/2),
                ElementsAre(R"(1 [{"w":" Cześć","s":0.1,"e":0.30000000000000004}])"));
    EXPECT_THAT(store.readSpeakers(1).words, ElementsAre(Pair(1, words)));

    Database database(path, /*readOnly=*/false);
    EXPECT_EQ(failure([&] { database.execute("UPDATE segments SET end = 9"); }),
              "SQLite error: segments are append-only");
    EXPECT_EQ(failure([&] { database.execute("UPDATE segment_words SET words = ''"); }),
              "SQLite error: segment words are append-only");
}

TEST_F(TranscriptStoreTests, ReadsOnlyTheRequestedSegments) {
    TranscriptStore store(path);
    store.createMeeting("A", Date{1});
    store.createMeeting("B", Date{1});
    store.append(utterance(2, 0, 99, "other"));
    store.append(utterance(1, 10, 29.9, "a"));
    store.append(utterance(1, 25, 31, "b"));
    store.append(utterance(1, 30, 30, "c"));
    EXPECT_THAT(texts(store.segments(1)), ElementsAre("a", "b", "c"));
    EXPECT_THAT(texts(store.segments(1, /*afterId=*/0, /*fromSeconds=*/30)), ElementsAre("b", "c"));
    EXPECT_THAT(texts(store.segments(1, /*afterId=*/3, /*fromSeconds=*/{}, /*limit=*/1)), ElementsAre("c"));
    EXPECT_THAT(texts(store.segments(1, /*afterId=*/2, /*fromSeconds=*/0, /*limit=*/1)), ElementsAre("b"));
    EXPECT_EQ(store.lastSegmentId(1), 4);
    EXPECT_EQ(store.lastSegmentId(3), 0);
    EXPECT_EQ(store.segmentCount(1), 3);
    EXPECT_THAT(store.segmentCounts(), testing::UnorderedElementsAre(Pair(1, 3), Pair(2, 1)));
}

TEST_F(TranscriptStoreTests, DeletesEverythingAboutAMeeting) {
    TranscriptStore store(path);
    store.createMeeting("A", Date{1});
    store.append(utterance(1, 0, 1, "x", {{"x", 0, 1}}));
    store.replaceSpeakerTurns(1, {{0, 1, 1}}, /*coveredUntil=*/1, /*final=*/true);
    store.setSpeakerNames(1, {{1, "Anna"}});
    {
        Database other(path, /*readOnly=*/true);
        other.execute("BEGIN; SELECT * FROM segments"); // like a search by an AI program
        store.deleteMeeting(1);
        EXPECT_FALSE(store.truncateJournal());
    }
    EXPECT_TRUE(store.truncateJournal());
    for (const std::string table :
         {"meetings", "segments", "segment_words", "speaker_turns", "diarizations", "meeting_speakers"})
        EXPECT_THAT(rows("SELECT count(*) FROM " + table), ElementsAre("0")) << table;
    for (const platform::Path& file : platform::files::list(path.parent_path()))
        EXPECT_THAT(platform::files::read(file), testing::Not(testing::HasSubstr("Anna"))) << file;
    EXPECT_EQ(store.createMeeting("B", Date{1}).id, 2);
    EXPECT_EQ(store.append(utterance(2, 0, 1, "y")).id, 2) << "ids are never given out twice";
}

/// SQLite overwrites deleted rows. But a deletion may also make it move rows within the file, and copies of
/// the deleted words could remain at their old places.
TEST_F(TranscriptStoreTests, ErasesDeletedWordsFromTheFile) {
    TranscriptStore store(path);
    for (int meeting = 1; meeting <= 3; ++meeting) {
        store.createMeeting("A", Date{1});
        for (int count = 0; count < 45; ++count) {
            // The lengths vary, as in a real meeting, so that the pages are filled unevenly.
            const int wordCount = 1 + (count + 3 * (meeting - 1)) % 31;
            std::string text;
            for (int word = 0; word < wordCount; ++word) text += "said" + std::to_string(meeting) + " ";
            store.append(utterance(meeting, 0, 1, text, {{text, 0, 1}}));
        }
    }
    store.deleteMeeting(2);
    EXPECT_TRUE(store.truncateJournal());
    EXPECT_THAT(files::read(path), testing::Not(testing::HasSubstr("said2")));
}

TEST_F(TranscriptStoreTests, ReplacesAllTurnsOrNone) {
    TranscriptStore store(path);
    store.createMeeting("A", Date{1});
    store.replaceSpeakerTurns(1, {{5, 6, 1}, {0, 5, 2}}, /*coveredUntil=*/6.5, /*final=*/false);
    EXPECT_EQ(failure([&] {
                  store.replaceSpeakerTurns(1, {{0, 9, 3}, {9, 10, 0}}, 10, /*final=*/true);
              }),
              "SQLite error: CHECK constraint failed: speaker > 0");
    EXPECT_EQ(store.readSpeakers(1), MeetingSpeakers({{0, 5, 2}, {5, 6, 1}}, 6.5, {}, {}));
    store.replaceSpeakerTurns(1, {}, 7, /*final=*/true);
    EXPECT_EQ(store.readSpeakers(1), MeetingSpeakers({}, 7, {}, {}));
    EXPECT_THAT(store.diarizedMeetingIds(), ElementsAre(1));
}

TEST_F(TranscriptStoreTests, StoresNamesThatChanged) {
    TranscriptStore store(path);
    store.createMeeting("A", Date{1});
    // An empty text is a name like any other, but nullopt removes the name.
    EXPECT_TRUE(store.setSpeakerNames(1, {{1, "Anna"}, {2, ""}, {3, std::nullopt}}));
    EXPECT_THAT(store.speakerNames(1), ElementsAre(Pair(1, "Anna"), Pair(2, "")));
    EXPECT_FALSE(store.setSpeakerNames(1, {{1, "Anna"}, {4, std::nullopt}}));
    EXPECT_TRUE(store.setSpeakerNames(1, {{1, std::nullopt}, {2, "Jan"}}));
    EXPECT_THAT(store.speakerNames(1), ElementsAre(Pair(2, "Jan")));

    // Jan's name stays the same, so it mustn't be written again: another program may be changing it at the
    // same time. The trigger makes any attempt fail.
    Database(path, /*readOnly=*/false)
        .execute("CREATE TRIGGER other BEFORE DELETE ON meeting_speakers "
                 "WHEN old.speaker = 2 BEGIN SELECT RAISE(FAIL, 'touched'); END");
    EXPECT_TRUE(store.setSpeakerNames(1, {{1, "Ewa"}, {2, "Jan"}}));
}

TEST_F(TranscriptStoreTests, DistinguishesAFailedReadFromNoSpeakers) {
    TranscriptStore store(path);
    store.createMeeting("A", Date{1});
    store.append(utterance(1, 0, 1, "x", {{"x", 0, 1}}));
    store.append(utterance(1, 0, 1, "y"));
    store.setSpeakerNames(1, {{1, "Anna"}});
    Database(path, /*readOnly=*/false).execute("INSERT INTO segment_words VALUES (2, '[{\"w\":1}]')");
    EXPECT_THAT(store.speakers(1).words, ElementsAre(Pair(1, testing::SizeIs(1))))
        << "a bad row is left out, but not the others";
    EXPECT_THAT(store.speakers(1).names, ElementsAre(Pair(1, "Anna")));

    Database(path, /*readOnly=*/false).execute("DROP TABLE meeting_speakers");
    std::vector<std::string> logged;
    const platform::LogCapture capture([&](const auto& entry) { logged.push_back(entry.message); });
    EXPECT_EQ(store.speakers(1), MeetingSpeakers());
    EXPECT_THAT(
        logged,
        ElementsAre(
            "Could not read the speakers of meeting 1: SQLite error: no such table: meeting_speakers"));
    EXPECT_THROW(store.readSpeakers(1), StoreError);
}

TEST_F(TranscriptStoreTests, SearchIgnoresCaseAndAccents) {
    TranscriptStore store(path);
    store.createMeeting("A", Date{1});
    store.createMeeting("B", Date{1});
    for (const char* text : {"500 osób", "50% osób", "w Łodzi", "LODZ a_b", "axb", "C:\\x"})
        store.append(utterance(1, 0, 1, text));
    store.append(utterance(2, 0, 1, "Łódź"));
    const std::pair<const char*, std::vector<std::string>> cases[] = {
        {"lodz", {"Łódź", "LODZ a_b", "w Łodzi"}},
        {"ŁÓDŹ", {"Łódź", "LODZ a_b", "w Łodzi"}},
        {"５０％", {"50% osób"}},
        {"A_B", {"LODZ a_b"}},
        {"\\", {"C:\\x"}},
        {"％＿＼", {}},
        {"", {"Łódź", "C:\\x", "axb"}}, // the newest of all
    };
    for (const auto& [query, found] : cases)
        EXPECT_EQ(texts(store.search(query, /*meetingId=*/{}, /*limit=*/3)), found) << query;
    EXPECT_THAT(texts(store.search("lodz", /*meetingId=*/1, /*limit=*/9)),
                ElementsAre("LODZ a_b", "w Łodzi"));
    EXPECT_THAT(store.search("lodz", /*meetingId=*/{}, /*limit=*/0), IsEmpty());
    EXPECT_THAT(rows("SELECT lavena_fold(NULL) IS NULL, lavena_fold(42), lavena_fold('Łódź')", /*columns=*/3),
                ElementsAre("1 42 lodz"));
}

TEST_F(TranscriptStoreTests, WritersWaitForEachOther) {
    // In memory, as a slow disk may be busy for longer than the two seconds that writers wait.
    const test::ScopedEnvironment memory("TMPDIR", "/dev/shm");
    const platform::TemporaryFolder quick;
    const platform::Path path = quick / "lavena.sqlite";

    // Programs that start together on a new file, then write at the same time.
    std::vector<std::thread> programs;
    for (int program = 0; program < 6; ++program)
        programs.emplace_back([&] {
            TranscriptStore store(path);
            const auto meeting = store.createMeeting("A", Date{1}).id;
            for (int count = 0; count < 5; ++count)
                store.append(utterance(meeting, 0, 1, "x", {{"x", 0, 1}}));
        });
    for (std::thread& program : programs) program.join();
    TranscriptStore store(path);
    EXPECT_THAT(store.segmentCounts(), testing::SizeIs(6));

    Database other(path, /*readOnly=*/false);
    other.execute("BEGIN IMMEDIATE");
    EXPECT_EQ(failure([&] { store.append(utterance(1, 0, 1, "late")); }), "SQLite error: database is locked");
    EXPECT_EQ(store.segmentCount(1), 5) << "reading goes on";
    other.execute("COMMIT");
    store.append(utterance(1, 0, 1, "now"));
    EXPECT_EQ(store.segmentCount(1), 6);
}

TEST_F(TranscriptStoreTests, ReadsAConsistentSnapshotOfTheSpeakers) {
    TranscriptStore store(path);
    store.createMeeting("A", Date{1});
    std::atomic<bool> isOver = false;
    std::thread writer([&] {
        for (double end = 1; !isOver; ++end)
            store.replaceSpeakerTurns(1, {{0, end, 1}}, end, /*final=*/false);
    });
    TranscriptStore other(path, /*readOnly=*/true);
    int mixed = 0;
    for (int count = 0; count < 5'000; ++count) {
        const MeetingSpeakers speakers = other.readSpeakers(1);
        if (speakers.isIdentified() && speakers.turns[0].end != speakers.coveredUntil) ++mixed;
    }
    isOver = true;
    writer.join();
    EXPECT_EQ(mixed, 0) << "turns of one pass, coverage of the next";
}

TEST(LavenaPathsTests, FindsTheDatabase) {
    const test::ScopedEnvironment home("HOME", "/home/ania"), data("XDG_DATA_HOME", std::nullopt);
    EXPECT_EQ(LavenaPaths::databasePath({{"LAVENA_DB", "~/x.db"}}), "/home/ania/x.db");
    EXPECT_EQ(LavenaPaths::databasePath({{"LAVENA_DB", ""}}), "/home/ania/.local/share/Lavena/lavena.sqlite");
}

} // namespace

#include "LavenaCore/Json/JSONValue.h"
#include "LavenaCore/Storage/TranscriptStore.h"
#include "Platform/Process/ChildProcess.h"
#include "Platform/System/Environment.h"
#include "Platform/System/Files.h"

#include <gmock/gmock.h>

#include <atomic>
#include <thread>

using namespace lavena;
using testing::HasSubstr;
using testing::StartsWith;

namespace {

platform::ChildOptions serverOn(const platform::Path& database) {
    auto environment = platform::environment::all();
    environment["LAVENA_DB"] = database;
    return {.program = LAVENA_MCP, .environment = environment};
}

/// A client that waits for each answer.
class Client {
public:
    explicit Client(const platform::Path& database) : process_(serverOn(database)) {}

    std::string ask(const std::string& line) {
        process_.write(line + "\n");
        char buffer[65536];
        while (received_.find('\n') == received_.npos) {
            const std::size_t count = process_.readOutput(buffer, sizeof buffer);
            if (count == 0) return "the program has ended";
            received_.append(buffer, count);
        }
        const std::string answer = received_.substr(0, received_.find('\n'));
        received_.erase(0, answer.size() + 1);
        return answer;
    }
    /// Returns the program's exit code.
    int end() {
        process_.closeInput();
        return process_.wait().code;
    }

private:
    platform::ChildProcess process_;
    std::string received_;
};

TEST(ProgramTests, CreatesADatabaseAndAnswers) {
    const platform::TemporaryFolder folder;
    // Sends a notification, which needs no answer, then a request, an empty line and something else.
    const auto result =
        platform::run(serverOn(folder / "new" / "lavena.sqlite"),
                      "{\"method\":\"initialized\"}\r\n{\"id\":1,\"method\":\"ping\"}\r\n\nhello");
    EXPECT_EQ(result.exit.code, 0);
    EXPECT_EQ(result.output,
              "{\"id\":1,\"jsonrpc\":\"2.0\",\"result\":{}}\n"
              "{\"error\":{\"code\":-32700,\"message\":\"Parse error\"},\"id\":null,\"jsonrpc\":\"2.0\"}\n");
    EXPECT_EQ(result.errors, "lavena-mcp: ready, database " + (folder / "new/lavena.sqlite").string() + "\n");
    TranscriptStore created(folder / "new" / "lavena.sqlite", /*readOnly=*/true);
    EXPECT_EQ(created.meetings(/*limit=*/1).size(), 0u);
}

TEST(ProgramTests, CreatesMissingTables) {
    // A program that was killed while starting leaves an empty file, or a first page and SQLite's journal.
    // This journal says that the file was empty before.
    using namespace std::string_literals;
    std::string journal = "\xD9\xD5\x05\xF9\x20\xA1\x63\xD7"s // marks the file as a journal
                          "\0\0\0\0"                          // number of pages stored in it
                          "\1\2\3\4"                          // a random number
                          "\0\0\0\0"                          // number of pages that the database had
                          "\0\0\x02\0"                        // size of this header: 512 bytes
                          "\0\0\x10\0"s;                      // size of a page: 4096 bytes
    journal.resize(512);
    const platform::TemporaryFolder folder;
    for (const bool hasJournal : {false, true}) {
        const platform::Path database = folder / (hasJournal ? "b.sqlite" : "a.sqlite");
        platform::files::write(database, std::string(hasJournal ? 4096 : 0, 'x'));
        if (hasJournal) platform::files::write(database.string() + "-journal", journal);
        Client client(database);
        EXPECT_THAT(client.ask(R"({"id":1,"method":"tools/call","params":{"name":"list_meetings"}})"),
                    HasSubstr("Brak spotkań"));
    }
}

/// The server may get pipes that don't block. It then has to wait on its own until there is a request, and
/// until there is room for the answer.
TEST(ProgramTests, WorksWithNonBlockingPipes) {
    const platform::TemporaryFolder folder;
    const platform::Path database = folder / "lavena.sqlite";
    TranscriptStore store(database);
    store.createMeeting("A", {0});
    store.append({1, 0, 1, Speaker::me, std::string(100'000, 'x'), {}}); // more than a pipe has room for
    const std::string script = R"py(
import os, subprocess, sys, time
serverInput, requests = os.pipe()
answers, serverOutput = os.pipe()
os.set_blocking(serverInput, False)
os.set_blocking(serverOutput, False)
server = subprocess.Popen([sys.argv[1]], stdin=serverInput, stdout=serverOutput)
os.close(serverOutput)
time.sleep(0.3)  # the server waits for a request
os.write(requests, b'{"id":1,"method":"tools/call","params":{"name":"get_transcript"}}\n')
os.close(requests)
time.sleep(0.3)  # the server waits for room in the full pipe
print(len(open(answers).read()), server.wait())
)py";
    auto options = serverOn(database);
    options.program = "/usr/bin/python3";
    options.arguments = {"-c", script, LAVENA_MCP};
    if (!platform::files::exists(options.program)) GTEST_SKIP() << "needs python3";
    const std::string output = platform::run(options, "").output; // the answer's length and the exit code
    EXPECT_GT(std::atoi(output.c_str()), 100'000) << output;
    EXPECT_THAT(output, testing::EndsWith(" 0\n"));
}

TEST(ProgramTests, ReportsWhyItCannotStart) {
    const platform::TemporaryFolder folder;
    platform::files::write(folder / "file", "");
    const auto result =
        platform::run(serverOn(folder / "file" / "x.sqlite"), "{\"id\":1,\"method\":\"ping\"}\n");
    EXPECT_EQ(result.exit.code, 1);
    EXPECT_EQ(result.output, "");
    EXPECT_THAT(result.errors,
                StartsWith("lavena-mcp: cannot open " + (folder / "file/x.sqlite").string() + ": "));
}

TEST(ProgramTests, SurvivesHostileLines) {
    const platform::TemporaryFolder folder;
    Client client(folder / "lavena.sqlite");
    const std::string large(10'000'000, 'x');
    const std::string refused[] = {
        "\xff\xfe{}",                                    // not UTF-8
        "{\"id\":1,\"method\":\"ping\",\"a\":\"\xc3\"}", // lacks the second byte of a letter
        large,
        std::string(1'000'000, '['), // nested too deeply
        std::string(1'000'000, '{'),
        R"({"id":1e999,"method":"ping"})", // more than any number can be
        std::string("{\0}", 3),            // contains a zero byte
        "\"" + large,
        R"({"id":1,"method":"ping","params":")" + large + "\"}", // requests are never that long
    };
    for (const std::string& line : refused)
        EXPECT_THAT(client.ask(line), HasSubstr("\"Parse error\"")) << line.substr(0, 40);
    EXPECT_EQ(client.ask(R"({"id":-1e300,"method":"ping"})"),
              R"({"id":-1e+300,"jsonrpc":"2.0","result":{}})");
    EXPECT_THAT(
        client.ask(
            R"({"id":3,"method":"tools/call","params":{"name":"search_transcripts","arguments":{"query":")" +
            std::string(1'000'000, 'x') + "\"}}}"),
        StartsWith("{\"id\":3,"));
    EXPECT_EQ(client.end(), 0);
}

TEST(ProgramTests, FollowsAMeetingWhileItIsWritten) {
    const platform::TemporaryFolder folder;
    TranscriptStore store(folder / "lavena.sqlite");
    constexpr int newestMeeting = 1000; // the server has to find it among many
    for (int id = 1; id <= newestMeeting; ++id) store.createMeeting("Spotkanie", {id * 1000.0});
    std::atomic<bool> isOver = false;
    std::thread writer([&] {
        for (double second = 0; !isOver; ++second)
            store.append({newestMeeting,
                          second,
                          second + 1,
                          Speaker::others,
                          "słowo",
                          {{"słowo", second, second + 1}}});
    });

    Client client(folder / "lavena.sqlite");
    EXPECT_THAT(client.ask(R"({"id":0,"method":"initialize","params":{"protocolVersion":"2025-06-18"}})"),
                HasSubstr("2025-06-18"));
    std::int64_t lastUtterance = 0; // that the client has received
    for (int request = 0; request < 200; ++request) {
        const std::string answer =
            client.ask(R"({"id":1,"method":"tools/call","params":{"name":"get_transcript","arguments":)"
                       R"({"after_segment_id":)" +
                       std::to_string(lastUtterance) + "}}}");
        const JSONValue response = JSONValue::parse(answer);
        const std::string text =
            *response.find("result")->find("content")->arrayValue()->at(0).find("text")->stringValue();
        ASSERT_THAT(text, StartsWith("Spotkanie id=1000: Spotkanie (start "));
        const std::string label = "Ostatnia wypowiedź: #";
        if (const std::size_t at = text.find(label); at != text.npos) {
            ASSERT_THAT(text, HasSubstr("\n\n#" + std::to_string(lastUtterance + 1) + " ["))
                << "no utterance may be skipped";
            lastUtterance = std::stoll(text.substr(at + label.size()));
        }
    }
    EXPECT_GT(lastUtterance, 0);
    isOver = true;
    writer.join();
    EXPECT_EQ(client.end(), 0);
}

} // namespace

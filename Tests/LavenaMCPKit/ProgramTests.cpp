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
        for (std::size_t end; (end = received_.find('\n')) == received_.npos;) {
            const std::size_t count = process_.readOutput(buffer, sizeof buffer);
            if (count == 0) return "the program has ended";
            received_.append(buffer, count);
        }
        const std::string answer = received_.substr(0, received_.find('\n'));
        received_.erase(0, answer.size() + 1);
        return answer;
    }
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
    const auto result =
        platform::run(serverOn(folder / "new" / "lavena.sqlite"),
                      "{\"method\":\"initialized\"}\r\n{\"id\":1,\"method\":\"ping\"}\r\n\nhello");
    EXPECT_EQ(result.exit.code, 0);
    EXPECT_EQ(result.output,
              "{\"id\":1,\"jsonrpc\":\"2.0\",\"result\":{}}\n"
              "{\"error\":{\"code\":-32700,\"message\":\"Parse error\"},\"id\":null,\"jsonrpc\":\"2.0\"}\n");
    EXPECT_EQ(result.errors, "lavena-mcp: ready, database " + (folder / "new/lavena.sqlite").string() + "\n");
    EXPECT_EQ(TranscriptStore(folder / "new" / "lavena.sqlite", true).meetings(1).size(), 0u);
}

TEST(ProgramTests, CreatesMissingTables) {
    // Left behind by programs that were killed while starting: an empty file, or a first page and the journal
    // that rolls it back.
    using namespace std::string_literals;
    const std::string journal = "\xD9\xD5\x05\xF9\x20\xA1\x63\xD7"s + "\0\0\0\0\1\2\3\4\0\0\0\0"s + // sizes:
                                "\0\0\x02\0\0\0\x10\0"s + std::string(484, '\0');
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

TEST(ProgramTests, WorksWithNonBlockingPipes) {
    const platform::TemporaryFolder folder;
    const platform::Path database = folder / "lavena.sqlite";
    TranscriptStore store(database);
    store.createMeeting("A", {0});
    store.append({1, 0, 1, Speaker::me, std::string(100'000, 'x'), {}});
    const std::string script =
        "import os,subprocess,sys,time\n"
        "requests,send=os.pipe();answers,write=os.pipe()\n"
        "for end in requests,write: os.set_blocking(end,False)\n"
        "server=subprocess.Popen([sys.argv[1]],stdin=requests,stdout=write)\n"
        "os.close(write);time.sleep(0.3)\n"
        "os.write(send,b'{\"id\":1,\"method\":\"tools/call\",\"params\":{\"name\":\"get_transcript\"}}\\n')\n"
        "os.close(send);time.sleep(0.3);print(len(open(answers).read()),server.wait())\n";
    auto options = serverOn(database);
    options.program = "/usr/bin/python3";
    options.arguments = {"-c", script, LAVENA_MCP};
    if (!platform::files::exists(options.program)) GTEST_SKIP() << "needs python3";
    const std::string output = platform::run(options, "").output;
    EXPECT_GT(std::stoi("0" + output), 100'000) << output;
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
        "\xff\xfe{}",
        "{\"id\":1,\"method\":\"ping\",\"a\":\"\xc3\"}",
        large,
        std::string(1'000'000, '['),
        std::string(1'000'000, '{'),
        R"({"id":1e999,"method":"ping"})",
        std::string("{\0}", 3),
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
    for (int count = 1; count <= 1000; ++count) store.createMeeting("Spotkanie", {count * 1000.0});
    std::atomic<bool> isOver = false;
    std::thread writer([&] {
        for (int second = 0; !isOver; ++second)
            store.append({1000, second + 0.0, second + 1.0, Speaker::others, "słowo", {{"słowo", 0, 1}}});
    });

    Client client(folder / "lavena.sqlite");
    EXPECT_THAT(client.ask(R"({"id":0,"method":"initialize","params":{"protocolVersion":"2025-06-18"}})"),
                HasSubstr("2025-06-18"));
    std::int64_t last = 0;
    for (int asked = 0; asked < 200; ++asked) {
        const std::string answer =
            client.ask(R"({"id":1,"method":"tools/call","params":{"name":"get_transcript","arguments":)"
                       R"({"after_segment_id":)" +
                       std::to_string(last) + "}}}");
        const JSONValue response = JSONValue::parse(answer);
        const std::string text =
            *response.find("result")->find("content")->arrayValue()->at(0).find("text")->stringValue();
        ASSERT_THAT(text, StartsWith("Spotkanie id=1000: Spotkanie (start "));
        const std::string label = "Ostatnia wypowiedź: #";
        if (const std::size_t at = text.find(label); at != text.npos) {
            ASSERT_THAT(text, HasSubstr("\n\n#" + std::to_string(last + 1) + " [")) << "nothing is skipped";
            last = std::stoll(text.substr(at + label.size()));
        }
    }
    EXPECT_GT(last, 0);
    isOver = true;
    writer.join();
    EXPECT_EQ(client.end(), 0);
}

} // namespace

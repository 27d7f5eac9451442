#include "LavenaCore/Support/UpdateChecker.h"

#include "Platform/Json/Json.h"
#include "Platform/Net/Http.h"
#include "Tests/Support/HttpServer.h"

#include <gmock/gmock.h>

using namespace lavena;
using Case = UpdateCheckResult::Case;

namespace {

TEST(UpdateCheckerTests, ReadsVersions) {
    for (const char* text : {"", "1..2", "1.2\n", "1.-2", "v1", "1.2-b", "1. 2", "9223372036854775808"})
        EXPECT_FALSE(AppVersion::parse(text)) << text;
    EXPECT_EQ(AppVersion::parse(" 01.002\t")->description(), "1.2");
    EXPECT_EQ(AppVersion::parse("+1.2"), AppVersion::parse("1.2.0.0"));
    EXPECT_GT(*AppVersion::parse("1.10"), *AppVersion::parse("1.9"));
}

TEST(UpdateCheckerTests, OffersOnlyNewerCompatibleVersions) {
    const platform::host::Version system{14, 6, 1};
    struct {
        std::string version, current, url, minimumSystem;
        Case expected;
    } const cases[] = {
        {"1.10", "1.9", "https://x/y", "", Case::available},
        // Any address that doesn't begin with "https" is ignored, together with its version.
        {"1.10", "1.9", "HTTPS://x/y", "", Case::upToDate},
        {"1.10", "1.9", "http://x/y", "", Case::upToDate},
        {"1.10", "1.9", "x/y", "", Case::upToDate},
        {"1.2.0", "1.2", "https://x/y", "", Case::upToDate},
        {"2.0-beta", "1.2", "https://x/y", "", Case::upToDate},
        {"2.0", "dev", "https://x/y", "", Case::upToDate},
        {"0.1", "0", "https://x/y", "15", Case::needsNewerMacOS},
        {"0.1", "0", "https://x/y", "14.6.1", Case::available},
        {"0.1", "0", "https://x/y", "soon", Case::available},
    };
    for (const auto& row : cases) {
        const UpdateInfo info{row.version, row.url, "notes", row.minimumSystem};
        const auto result = UpdateChecker::evaluate(info, row.current, system);
        EXPECT_EQ(result.kind, row.expected) << row.version << " " << row.url << " " << row.minimumSystem;
        EXPECT_EQ(result.info, result.kind == Case::upToDate ? UpdateInfo() : info);
    }
}

TEST(UpdateCheckerTests, UpdateInfoSurvivesJson) {
    UpdateInfo info{"2", "https://x/y"};
    EXPECT_EQ(info.toJson().write(), R"({"version":"2","url":"https://x/y"})");
    info.releaseDate = "soon";
    EXPECT_EQ(UpdateInfo::fromJson(info.toJson()), info);
}

TEST(UpdateCheckerTests, ReadsTheFeedAndReportsErrors) {
    EXPECT_THAT(UpdateChecker::defaultFeed(), testing::MatchesRegex("https://[^/]+/lavena/version.json"));
    test::HttpServer server;
    const UpdateChecker checker(server.url("/lavena/version.json"));
    const std::string entry = R"({"version":"2","url":"https://x/y","notes":null,"size":3})";
    server.onSequence("/lavena/version.json", {{.body = entry},
                                               {.status = 203, .body = entry}, // changed by a proxy
                                               {.body = R"({"version":2,"url":"https://x/y"})"},
                                               {.body = "<html>"}});
    EXPECT_EQ(checker.check("1"), (UpdateCheckResult{Case::available, {"2", "https://x/y"}}));
    EXPECT_THROW(checker.check("1"), platform::HttpError);
    EXPECT_THROW(checker.check("1"), platform::JsonError);
    EXPECT_THROW(checker.check("1"), platform::JsonError);
}

} // namespace

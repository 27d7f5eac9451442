#include "Tests/Auralex/Text/SpeechMini.h"

#include "Platform/Json/Json.h"
#include "Platform/System/Files.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace auralex;
using namespace auralex::test;
using platform::Json;

TEST(TranscribeTaskTest, RecognisesTheRecordings) {
    const Json expected = Json::parse(platform::files::read(speechMini / "speech" / "expected.json"));
    for (const auto& [recording, entry] : *expected.object()) {
        SCOPED_TRACE(recording);
        const Json& decoded = *entry.find("decoded");
        const auto result = SpeechMini::shared().task().run(
            samplesOf(recording), DecodingOptions{.detectLanguage = true, .skipSpecialTokens = true});
        EXPECT_EQ(result->text.get(), *decoded.find("text")->string());
        EXPECT_EQ(result->language.get(), *decoded.find("language")->string());
        const auto segments = result->segments.get();
        const auto& wanted = *decoded.find("segments")->array();
        ASSERT_EQ(segments.size(), wanted.size());
        for (std::size_t i = 0; i < segments.size(); ++i) {
            EXPECT_EQ(segments[i].text, *wanted[i].find("text")->string());
            EXPECT_NEAR(segments[i].start, *wanted[i].find("start")->number(), 0.1);
            EXPECT_NEAR(segments[i].end, *wanted[i].find("end")->number(), 0.1);
        }
    }
}

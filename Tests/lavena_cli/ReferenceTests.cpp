#include "lavena_cli/Reference.h"

#include <gmock/gmock.h>

using namespace lavena::cli;
using testing::ElementsAre;
using Entry = lavena::LabelledSegment;

namespace {

TEST(ReferenceTests, ReadsEntriesAndSkipsOtherLines) {
    const std::string lines[] = {"# 1 2 A", "0 1.5 A extra",   "", "1 2", "start 2 A",
                                 "1\t2\tA", "  +2   3e1 Anna "};
    for (const std::string end : {"\n", "\r\n"}) {
        std::string text;
        for (const std::string& line : lines) text += line + end;
        EXPECT_THAT(parseReference(text), ElementsAre(Entry{0, 1.5, "A"}, Entry{2, 30, "Anna"}));
        EXPECT_THAT(parseReference("\xEF\xBB\xBF"
                                   "0 1 A" +
                                   end + "1 2 B"),
                    ElementsAre(Entry{0, 1, "A"}, Entry{1, 2, "B"}));
    }
}

TEST(ReferenceTests, NamesASpeakerOnlyWhereOneSpeaks) {
    const Reference reference{{0, 2, "A"}, {1, 3, "A"}, {2.5, 4, "B"}, {4, 5, "B"}};
    const std::pair<double, std::string> cases[] = {{0, "A"}, {1.5, "A"}, {2.5, ""}, {3, "B"}, {5, ""}};
    for (const auto& [seconds, speaker] : cases)
        EXPECT_EQ(soleSpeaker(reference, seconds), speaker) << seconds;
}

} // namespace

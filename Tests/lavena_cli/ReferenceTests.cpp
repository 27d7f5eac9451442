#include "lavena_cli/Reference.h"

#include <gmock/gmock.h>

using namespace lavena::cli;
using testing::ElementsAre;
using Entry = lavena::LabelledSegment;

namespace {

TEST(ReferenceTests, ReadsEntriesAndSkipsOtherLines) {
    // The first and the last line are entries, with a start, an end and a speaker. The lines between them
    // must be skipped without ending the list. The one with tabs is no entry, because only blanks separate
    // fields.
    const std::string lines[] = {"0 1.5 A extra", "# 1 2 A",         "", "1 2", "start 2 A",
                                 "1\t2\tA",       "  +2   3e1 Anna "};
    const std::string byteOrderMark = "\xEF\xBB\xBF";
    for (const std::string lineEnd : {"\n", "\r\n"}) {
        std::string text;
        for (const std::string& line : lines) text += line + lineEnd;
        EXPECT_THAT(parseReference(text), ElementsAre(Entry{0, 1.5, "A"}, Entry{2, 30, "Anna"}));
        EXPECT_THAT(parseReference(byteOrderMark + "0 1 A" + lineEnd + "1 2 B"),
                    ElementsAre(Entry{0, 1, "A"}, Entry{1, 2, "B"}));
    }
}

TEST(ReferenceTests, NamesASpeakerOnlyWhereOneSpeaks) {
    const Reference reference{{0, 2, "A"}, {1, 3, "A"}, {2.5, 4, "B"}, {4, 5, "B"}};
    // After 2.5 s both speak, and after 5 s nobody does any more.
    const std::pair<double, std::string> cases[] = {{0, "A"}, {1.5, "A"}, {2.5, ""}, {3, "B"}, {5, ""}};
    for (const auto& [seconds, speaker] : cases)
        EXPECT_EQ(soleSpeaker(reference, seconds), speaker) << seconds;
}

} // namespace

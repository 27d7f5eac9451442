#include "VantorAudio/OptionScoring/QuorviManager.h"
#include "Platform/System/Files.h"
#include "Tests/Support/Failure.h"
#include "Tests/Support/FolderContents.h"
#include "Tests/Support/Resources.h"
#include "Tests/VantorAudio/ScriptedModel.h"
#include "VantorAudio/OptionScoring/QuorviPackage.h"

#include <gmock/gmock.h>

#include <cmath>

using namespace vantor;
using scripted::Array;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

constexpr auto failure = test::failure<QuorviError>;

const scripted::Ports inputs{{"context_ids", {{1, 224}, scripted::int32}},
                             {"option_ids", {{1, 32, 96}, scripted::int32}},
                             {"option_mask", {{1, 32}, scripted::int32}}};
const scripted::Ports outputs{{"logits", {{1, 32}}}, {"probabilities", {{1, 32}}}, {"more", {{1}}}};

/// Scores each option by its last letter.
platform::MLModel lastLetters() {
    return scripted::model(
        inputs,
        [](const scripted::Given& input) -> scripted::Answer {
            const Array logits({1, 32}, scripted::float32), probabilities({1, 32}, scripted::float32);
            for (int slot = 0; slot < 32; ++slot)
                for (int i = 0; i < 96; ++i) {
                    const double id = input.at("option_ids")[{0, slot, i}];
                    EXPECT_TRUE(id == 0 || input.at("option_mask")[slot] == 1);
                    if (id > 0) logits.set(slot, id - 1 - '0');
                }
            return {{"logits", logits}, {"probabilities", probabilities}};
        },
        outputs);
}

} // namespace

TEST(QuorviManagerTest, PicksTheBestOption) {
    const QuorviResult result = QuorviManager(lastLetters()).score("context", {"a2", "b2", "c1"});
    EXPECT_EQ(result.selectedOption, "a2");
    EXPECT_THAT(result.logits, ElementsAre(2, 2, 1));
    EXPECT_NEAR(result.probabilities[1], 0.4223, 1e-4);
    EXPECT_NEAR(result.probabilities[2], 0.1554, 1e-4);

    const QuorviResult cut =
        QuorviManager(lastLetters()).score(std::string(225, 'x'), {"1", std::string(96, '3') + "9", "2"});
    EXPECT_EQ(cut.selectedIndex, 1u);
    EXPECT_THAT(cut.logits, ElementsAre(1, 3, 2));
    EXPECT_TRUE(cut.contextWasTruncated);
    EXPECT_THAT(cut.truncatedOptionIndices, ElementsAre(1));
}

TEST(QuorviManagerTest, EncodesBytesAndRejectsInvalidInput) {
    const auto repeated = [](int count) {
        std::string text;
        for (int i = 0; i < count; ++i) text += "é";
        return text;
    };
    const std::vector<std::string> two{"A", "b"};
    EXPECT_FALSE(QuorviInput(repeated(112), two).contextWasTruncated);
    const QuorviInput cut(repeated(113), two);
    EXPECT_TRUE(cut.contextWasTruncated);
    EXPECT_EQ(cut.contextIds[223], 0xA9 + 1);
    EXPECT_EQ(cut.optionIds[0], 66);
    EXPECT_EQ(cut.optionIds[1], 0);

    using Options = std::vector<std::string>;
    EXPECT_EQ(failure([] { QuorviInput("", Options{"a"}); }), "QUORVI requires a nonempty context.");
    EXPECT_EQ(failure([] { QuorviInput("x", Options(33, "a")); }),
              "QUORVI requires 2–32 options; received 33.");
    EXPECT_EQ(failure([] { QuorviInput("x", Options{"a", ""}); }), "QUORVI option 1 is empty.");

    const auto check = [](std::size_t slot, float logit, float probability) {
        std::vector<float> logits(32), probabilities(32);
        logits[slot] = logit;
        probabilities[slot] = probability;
        return failure([&] { QuorviOutput(logits, probabilities, 3); });
    };
    EXPECT_EQ(check(2, 1, 1), "");
    EXPECT_THAT(check(5, 0, 0.001f), HasSubstr("Padded options received probability mass"));
    EXPECT_THAT(check(31, NAN, 0), HasSubstr("nonfinite"));
    EXPECT_THAT(check(0, 0, 1.5f), HasSubstr("between zero and one"));
}

TEST(QuorviManagerTest, RejectsOtherNetworks) {
    const auto refusal = [](const scripted::Ports& in, const scripted::Ports& out) {
        return failure([&] { QuorviManager(scripted::model(in, {}, out)); });
    };
    scripted::Ports more = inputs, flat = outputs;
    more["x"] = {{1}};
    flat["logits"] = {{32}};
    EXPECT_THAT(refusal(more, outputs), HasSubstr("Unexpected input names"));
    EXPECT_THAT(refusal(inputs, flat), HasSubstr("Unexpected shape or type for logits"));
    EXPECT_THAT(failure([] { QuorviManager::loadLocal("model.zip"); }), HasSubstr("Expected a .mlpackage"));

    // A package whose files are links is read like any other: the error about its inputs proves it.
    const platform::TemporaryFolder folder;
    const platform::Path package = folder / "linked.mlpackage";
    const platform::Path original = test::testData() / "Platform/Models/Converted/slices/slices.mlpackage";
    platform::files::walk(original, [&](const platform::Path& path, const platform::files::Info& info) {
        const platform::Path copy = package / path.lexically_relative(original);
        platform::files::createFolder(copy.parent_path());
        if (info.isFile) std::filesystem::create_symlink(path, copy);
        return platform::files::Walk::into;
    });
    EXPECT_THAT(failure([&] { QuorviManager::loadLocal(package); }), HasSubstr("Unexpected input names"));
}

TEST(QuorviPackageTest, CopiesTheTargetsOfLinks) {
    namespace files = platform::files;
    const platform::TemporaryFolder folder;
    const platform::Path package = folder / "a.mlpackage", data = package / "Data", blobs = folder / "blobs";
    files::createFolder(data);
    files::createFolder(blobs);
    files::write(data / "model", "1");
    EXPECT_EQ(QuorviPackage::prepare(package).url, std::filesystem::canonical(package));

    files::write(blobs / "weights", "2");
    std::filesystem::create_symlink("../../blobs/weights", data / "linked");
    std::filesystem::create_symlink(blobs, package / "first");
    std::filesystem::create_symlink(blobs, package / "second");
    QuorviPackage copy = QuorviPackage::prepare(package / "");
    EXPECT_EQ(copy.url.filename(), "a.mlpackage");
    EXPECT_THAT(test::contentsOf(copy.url),
                ElementsAre(std::pair("Data/linked", "2"), std::pair("Data/model", "1"),
                            std::pair("first/weights", "2"), std::pair("second/weights", "2")));
    copy.cleanup();
    EXPECT_FALSE(files::exists(copy.url.parent_path()));

    std::filesystem::create_symlink(package, blobs / "back");
    EXPECT_THAT(failure([&] { QuorviPackage::prepare(package); }),
                HasSubstr("Package contains a symbolic-link cycle"));
}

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

/// The network takes the first bytes of a text and of up to 32 options.
constexpr int contextBytes = 224, optionBytes = 96, slots = 32;
const scripted::Ports inputs{{"context_ids", {{1, contextBytes}, scripted::int32}},
                             {"option_ids", {{1, slots, optionBytes}, scripted::int32}},
                             {"option_mask", {{1, slots}, scripted::int32}}};
const scripted::Ports outputs{{"logits", {{1, slots}}}, {"probabilities", {{1, slots}}}, {"unused", {{1}}}};

constexpr int idOf(unsigned char byte) { return byte + 1; } ///< 0 is padding

/// Returns a network that scores each option by its last character, a digit. It leaves the probabilities 0,
/// as they are calculated again from the scores ("logits").
platform::MLModel lastDigitScorer() {
    return scripted::model(
        inputs,
        [](const scripted::Given& input) -> scripted::Answer {
            const Array logits({1, slots}, scripted::float32), probabilities({1, slots}, scripted::float32);
            for (int slot = 0; slot < slots; ++slot)
                for (int i = 0; i < optionBytes; ++i) {
                    const double id = input.at("option_ids")[{0, slot, i}];
                    EXPECT_TRUE(id == 0 || input.at("option_mask")[slot] == 1);
                    if (id > 0) logits.set(slot, id - idOf('0'));
                }
            return {{"logits", logits}, {"probabilities", probabilities}};
        },
        outputs);
}

} // namespace

TEST(QuorviManagerTest, PicksTheBestOption) {
    const QuorviResult result = QuorviManager(lastDigitScorer()).score("context", {"a2", "b2", "c1"});
    EXPECT_EQ(result.selectedOption, "a2");
    EXPECT_THAT(result.logits, ElementsAre(2, 2, 1));
    const double sum = std::exp(2) + std::exp(2) + std::exp(1);
    EXPECT_NEAR(result.probabilities[1], std::exp(2) / sum, 1e-4);
    EXPECT_NEAR(result.probabilities[2], std::exp(1) / sum, 1e-4);

    const std::string longContext(contextBytes + 1, 'x'), longOption = std::string(optionBytes, '3') + "9";
    const QuorviResult cut = QuorviManager(lastDigitScorer()).score(longContext, {"1", longOption, "2"});
    EXPECT_EQ(cut.selectedIndex, 1u);
    EXPECT_THAT(cut.logits, ElementsAre(1, 3, 2));
    EXPECT_TRUE(cut.contextWasTruncated);
    EXPECT_THAT(cut.truncatedOptionIndices, ElementsAre(1));
}

TEST(QuorviManagerTest, EncodesBytesAndRejectsInvalidInput) {
    std::string context;
    while (context.size() < contextBytes) context += "é"; // two bytes: 0xC3 0xA9
    const std::vector<std::string> two{"A", "b"};
    EXPECT_FALSE(QuorviInput(context, two).contextWasTruncated);
    const QuorviInput cut(context + "é", two);
    EXPECT_TRUE(cut.contextWasTruncated);
    EXPECT_EQ(cut.contextIds[contextBytes - 1], idOf(0xA9));
    EXPECT_EQ(cut.optionIds[0], idOf('A'));
    EXPECT_EQ(cut.optionIds[1], 0);

    using Options = std::vector<std::string>;
    EXPECT_EQ(failure([] { QuorviInput("", Options{"a"}); }), "QUORVI requires a nonempty context.");
    EXPECT_EQ(failure([] { QuorviInput("x", Options(slots + 1, "a")); }),
              "QUORVI requires 2–32 options; received 33.");
    EXPECT_EQ(failure([] { QuorviInput("x", Options{"a", ""}); }), "QUORVI option 1 is empty.");

    struct Scores {
        std::size_t slot;
        float logit = 0, probability = 0;
    };
    const auto failureFor = [](const Scores& scores) {
        std::vector<float> logits(slots), probabilities(slots);
        logits[scores.slot] = scores.logit;
        probabilities[scores.slot] = scores.probability;
        return failure([&] { QuorviOutput(logits, probabilities, /*optionCount=*/3); });
    };
    EXPECT_EQ(failureFor({.slot = 2, .logit = 1, .probability = 1}), "");
    EXPECT_THAT(failureFor({.slot = 5, .probability = 0.001f}),
                HasSubstr("Padded options received probability mass"));
    EXPECT_THAT(failureFor({.slot = 31, .logit = NAN}), HasSubstr("nonfinite"));
    EXPECT_THAT(failureFor({.slot = 0, .probability = 1.5f}), HasSubstr("between zero and one"));
}

TEST(QuorviManagerTest, RejectsOtherNetworks) {
    const auto refusal = [](const scripted::Ports& in, const scripted::Ports& out) {
        return failure([&] { QuorviManager(scripted::model(in, {}, out)); });
    };
    scripted::Ports moreInputs = inputs, flatOutputs = outputs;
    moreInputs["x"] = {{1}};
    flatOutputs["logits"] = {{slots}};
    EXPECT_THAT(refusal(moreInputs, outputs), HasSubstr("Unexpected input names"));
    EXPECT_THAT(refusal(inputs, flatOutputs), HasSubstr("Unexpected shape or type for logits"));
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
    EXPECT_EQ(QuorviPackage::prepare(package).url, std::filesystem::canonical(package)) << "not copied";

    files::write(blobs / "weights", "2");
    std::filesystem::create_symlink("../../blobs/weights", data / "linked");
    std::filesystem::create_symlink(blobs, package / "first");
    std::filesystem::create_symlink(blobs, package / "second");
    QuorviPackage copy = QuorviPackage::prepare(package / ""); // a slash at the end does no harm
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

#include "VantorAudio/Vocabulary/CtcTokenizer.h"

#include "Platform/System/Files.h"
#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/ModelHub/ModelHub.h"

#include <fmt/format.h>

#include <algorithm>

namespace vantor {

namespace {

const AppLogger& logger() {
    static const AppLogger instance("CtcTokenizer");
    return instance;
}

} // namespace

platform::Path CtcTokenizer::getCtcModelDirectory() {
    constexpr Repo repo = Repo::parakeetCtc110m;
    const std::optional<platform::Path> folderWithFile =
        ModelHub::findFiles({.repo = repo}, {"tokenizer.json"});
    return folderWithFile.value_or(MLModelConfigurationUtils::defaultModelsDirectory(repo));
}

CtcTokenizer CtcTokenizer::load(const platform::Path& folder) {
    if (!platform::files::exists(folder / "tokenizer.json"))
        throw Error(Error::Case::tokenizerNotFound, "tokenizer.json not found at " + folder.string());
    try {
        return CtcTokenizer(BpeTokenizer::load(folder));
    } catch (const platform::Error& error) {
        throw Error(Error::Case::initializationFailed,
                    std::string("Failed to initialize HuggingFace tokenizer: ") + error.what());
    }
}

const std::string& CtcTokenizer::encodableSpelling(const CustomVocabularyTerm& term) const {
    if (canEncode(term.text)) return term.text;
    const auto alias = std::ranges::find_if(
        term.aliases, [&](const std::string& text) { return !text.empty() && canEncode(text); });
    return alias == term.aliases.end() ? term.text : *alias;
}

std::vector<int> CtcTokenizer::encodeTerm(const CustomVocabularyTerm& term) const {
    const std::string& spoken = encodableSpelling(term);
    if (!canEncode(spoken))
        logger().warning(fmt::format("Vocabulary term '{}' has letters that the CTC model lacks, so it "
                                     "won't be detected; add an alias without them",
                                     term.text));
    return encode(spoken);
}

std::vector<std::vector<int>> CtcTokenizer::encodeVariants(std::string_view text) const {
    // The text may begin a new word, or continue one without a word boundary before it.
    std::vector<std::vector<int>> variants{encode(text)};
    if (std::vector<int> plain = encodeWithoutBoundary(text); plain != variants[0])
        variants.push_back(std::move(plain));
    return variants;
}

} // namespace vantor

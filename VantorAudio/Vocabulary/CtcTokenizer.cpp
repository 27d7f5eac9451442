#include "VantorAudio/Vocabulary/CtcTokenizer.h"

#include "Platform/System/Files.h"
#include "VantorAudio/ModelHub/ModelHub.h"

namespace vantor {

platform::Path CtcTokenizer::getCtcModelDirectory() {
    return MLModelConfigurationUtils::defaultModelsDirectory(Repo::parakeetCtc110m);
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

std::vector<std::vector<int>> CtcTokenizer::encodeVariants(std::string_view text) const {
    std::vector<std::vector<int>> variants{encode(text)};
    if (std::vector<int> plain = encodeWithoutBoundary(text); plain != variants[0])
        variants.push_back(std::move(plain));
    return variants;
}

} // namespace vantor

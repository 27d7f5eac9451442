#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace tensyl {

class Config;

struct PreTokenizerOptions {
    bool firstSection = false; ///< the text begins the input
};

/// Cuts normalized text into the pieces that the model sees one by one. Never changes; any thread.
class PreTokenizer {
public:
    virtual ~PreTokenizer() = default;
    virtual std::vector<std::string> preTokenize(std::string_view text,
                                                 PreTokenizerOptions options) const = 0;
    /// The pieces of all texts.
    std::vector<std::string> preTokenizeAll(const std::vector<std::string>& texts,
                                            PreTokenizerOptions options) const;
};

namespace PreTokenizerFactory {

/// Builds the stage that "type" names; a null pointer when there is no type. Throws TokenizerError.
std::unique_ptr<PreTokenizer> fromConfig(const Config& config);

} // namespace PreTokenizerFactory

} // namespace tensyl

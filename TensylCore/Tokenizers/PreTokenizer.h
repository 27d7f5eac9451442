#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace tensyl {

class Config;

struct PreTokenizerOptions {
    bool firstSection = false; ///< whether the text is the start of the input
};

/// Splits normalized text into the pieces that the model tokenizes one by one. Immutable and thread-safe.
class PreTokenizer {
public:
    virtual ~PreTokenizer() = default;
    virtual std::vector<std::string> preTokenize(std::string_view text,
                                                 PreTokenizerOptions options) const = 0;
    /// Returns the pieces of all texts.
    std::vector<std::string> preTokenizeAll(const std::vector<std::string>& texts,
                                            PreTokenizerOptions options) const;
};

namespace PreTokenizerFactory {

/// Creates the pre-tokenizer for the configured "type", or returns null without one. Throws TokenizerError.
std::unique_ptr<PreTokenizer> fromConfig(const Config& config);

} // namespace PreTokenizerFactory

} // namespace tensyl

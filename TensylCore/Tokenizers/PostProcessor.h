#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace tensyl {

class Config;

/// Adds special tokens around the tokens of one or two inputs. Immutable and thread-safe.
class PostProcessor {
public:
    using Tokens = std::vector<std::string>;
    virtual ~PostProcessor() = default;
    /// `tokensPair` contains the tokens of the second input, if there is one.
    virtual Tokens postProcess(const Tokens& tokens, const std::optional<Tokens>& tokensPair = std::nullopt,
                               bool addSpecialTokens = true) const = 0;
};

namespace PostProcessorFactory {

/// Creates the post-processor for the configured "type", or returns null without one. Throws TokenizerError.
std::unique_ptr<PostProcessor> fromConfig(const Config& config);

} // namespace PostProcessorFactory

} // namespace tensyl

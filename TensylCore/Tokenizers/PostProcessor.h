#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace tensyl {

class Config;

/// Adds the special tokens around what the model made of one or two inputs. Never changes; any thread.
class PostProcessor {
public:
    using Tokens = std::vector<std::string>;
    virtual ~PostProcessor() = default;
    virtual Tokens postProcess(const Tokens& tokens, const std::optional<Tokens>& tokensPair = std::nullopt,
                               bool addSpecialTokens = true) const = 0;
};

namespace PostProcessorFactory {

/// Builds the stage that "type" names; a null pointer when there is no type. Throws TokenizerError.
std::unique_ptr<PostProcessor> fromConfig(const Config& config);

} // namespace PostProcessorFactory

} // namespace tensyl

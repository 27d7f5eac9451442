#pragma once

#include <memory>
#include <string>
#include <string_view>

namespace tensyl {

class Config;

/// Rewrites the text before it is cut. Never changes; any thread.
class Normalizer {
public:
    virtual ~Normalizer() = default;
    virtual std::string normalize(std::string_view text) const = 0;
};

namespace NormalizerFactory {

/// Builds the stage that "type" names; a null pointer when there is no type. Throws TokenizerError.
std::unique_ptr<Normalizer> fromConfig(const Config& config);

} // namespace NormalizerFactory

} // namespace tensyl

#pragma once

#include <memory>
#include <string>
#include <string_view>

namespace tensyl {

class Config;

/// Rewrites text, for example in lower case, before it is split into tokens. Immutable and thread-safe.
class Normalizer {
public:
    virtual ~Normalizer() = default;
    virtual std::string normalize(std::string_view text) const = 0;
};

namespace NormalizerFactory {

/// Creates the normalizer for the configured "type", or returns null without one. Throws TokenizerError.
std::unique_ptr<Normalizer> fromConfig(const Config& config);

} // namespace NormalizerFactory

} // namespace tensyl

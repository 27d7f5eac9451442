#pragma once

#include <memory>
#include <string>
#include <string_view>

namespace tensyl {

class Config;

/// Rewrites text before it is split. Immutable and thread-safe.
class Normalizer {
public:
    virtual ~Normalizer() = default;
    virtual std::string normalize(std::string_view text) const = 0;
};

namespace NormalizerFactory {

/// Creates the normalizer that "type" names, or returns null if there is no type. Throws TokenizerError.
std::unique_ptr<Normalizer> fromConfig(const Config& config);

} // namespace NormalizerFactory

} // namespace tensyl

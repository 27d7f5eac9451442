#pragma once

#include <memory>
#include <string>
#include <unordered_set>
#include <vector>

namespace tensyl {

class Config;

/// Converts tokens back into pieces of plain text, to be joined. Immutable and thread-safe.
class Decoder {
public:
    virtual ~Decoder() = default;
    virtual std::vector<std::string> decode(const std::vector<std::string>& tokens) const = 0;
};

namespace DecoderFactory {

/// Creates the decoder that "type" names, or returns null if there is no type. Byte-level decoding leaves the
/// added tokens unchanged. Throws TokenizerError.
std::unique_ptr<Decoder> fromConfig(const Config& config, std::unordered_set<std::string> addedTokens = {});

} // namespace DecoderFactory

} // namespace tensyl

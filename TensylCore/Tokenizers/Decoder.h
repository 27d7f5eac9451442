#pragma once

#include <memory>
#include <string>
#include <unordered_set>
#include <vector>

namespace tensyl {

class Config;

/// Converts tokens back into plain text, in pieces that the caller joins. Immutable and thread-safe.
class Decoder {
public:
    virtual ~Decoder() = default;
    virtual std::vector<std::string> decode(const std::vector<std::string>& tokens) const = 0;
};

namespace DecoderFactory {

/// Creates the decoder for the configured "type", or returns null without one. `addedTokens` are the tokens
/// that a byte-level decoder leaves unchanged, unless it is a part of a "Sequence". Throws TokenizerError.
std::unique_ptr<Decoder> fromConfig(const Config& config, std::unordered_set<std::string> addedTokens = {});

} // namespace DecoderFactory

} // namespace tensyl

#pragma once

#include <memory>
#include <string>
#include <unordered_set>
#include <vector>

namespace tensyl {

class Config;

/// Turns tokens back into pieces of plain text, which together are the answer. Never changes; any thread.
class Decoder {
public:
    virtual ~Decoder() = default;
    virtual std::vector<std::string> decode(const std::vector<std::string>& tokens) const = 0;
};

namespace DecoderFactory {

/// Builds the stage that "type" names; a null pointer when there is no type. Byte-level decoding leaves the
/// added tokens as they are. Throws TokenizerError.
std::unique_ptr<Decoder> fromConfig(const Config& config, std::unordered_set<std::string> addedTokens = {});

} // namespace DecoderFactory

} // namespace tensyl

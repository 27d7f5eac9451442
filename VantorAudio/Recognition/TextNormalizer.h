#pragma once

#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/Recognition/ASRResult.h"

#include <optional>
#include <string>

namespace vantor {

/// Where callers ask for texts as people write them, "21" for "twenty-one". The toolkit has no engine for
/// that: every text comes back as it is. Any thread.
class TextNormalizer {
public:
    static const TextNormalizer& shared() {
        static const TextNormalizer instance;
        return instance;
    }

    bool isNativeAvailable() const { return false; }
    bool isTnAvailable() const { return false; }
    std::optional<std::string> version() const { return std::nullopt; }

    std::string normalize(std::string text) const { return text; }
    std::string normalizeSentence(std::string text, unsigned /*maxSpanTokens*/ = 0) const { return text; }
    std::string tnNormalize(std::string text) const { return text; }
    std::string tnNormalizeSentence(std::string text) const { return text; }
    ASRResult normalize(ASRResult result) const { return result; }

    /// Only says in the log that it can't be kept.
    void addRule(const std::string& /*spoken*/, const std::string& /*written*/) const {
        AppLogger("ITN").warning("addRule ignored: text processing engine not linked");
    }
    bool removeRule(const std::string& /*spoken*/) const { return false; }
    void clearRules() const {}
    int ruleCount() const { return 0; }
};

} // namespace vantor

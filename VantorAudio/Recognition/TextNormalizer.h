#pragma once

#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/Recognition/ASRResult.h"

#include <optional>
#include <string>

namespace vantor {

/// Returns all texts unchanged. `normalize` would convert them to written form, such as "21" for
/// "twenty-one", but the toolkit has no engine for that. Thread-safe.
class TextNormalizer {
public:
    static const TextNormalizer& shared() {
        static const TextNormalizer instance;
        return instance;
    }

    /// Return whether there is an engine for `normalize` and for `tnNormalize`.
    bool isNativeAvailable() const { return false; }
    bool isTnAvailable() const { return false; }
    std::optional<std::string> version() const { return std::nullopt; }

    std::string normalize(std::string text) const { return text; }
    std::string normalizeSentence(std::string text, unsigned /*maxSpanTokens*/ = 0) const { return text; }
    ASRResult normalize(ASRResult result) const { return result; }
    /// These two would do the reverse: convert written to spoken form. This is what text normalisation (TN)
    /// usually means, so `normalize` is about the inverse.
    std::string tnNormalize(std::string text) const { return text; }
    std::string tnNormalizeSentence(std::string text) const { return text; }

    /// Only logs that the rule is ignored.
    void addRule(const std::string& /*spoken*/, const std::string& /*written*/) const {
        AppLogger("ITN").warning("addRule ignored: text processing engine not linked");
    }
    bool removeRule(const std::string& /*spoken*/) const { return false; }
    void clearRules() const {}
    int ruleCount() const { return 0; }
};

} // namespace vantor

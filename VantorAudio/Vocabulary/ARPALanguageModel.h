#pragma once

#include "Platform/System/Error.h"
#include "Platform/System/Path.h"

#include <optional>
#include <string>
#include <unordered_map>

namespace vantor {

class ARPAError : public platform::Error {
public:
    enum class Case { cannotOpen };
    ARPAError(Case kind, const std::string& text) : platform::Error(text), kind(kind) {}
    Case kind;
};

/// A bigram language model from an ARPA file; longer n-grams are ignored. Scores are natural logarithms.
struct ARPALanguageModel {
    struct Entry {
        float logProb = 0;
        float backoff = 0; ///< for words never seen after this one
        bool operator==(const Entry&) const = default;
    };
    static constexpr float log10ToNat = 2.3025851f; ///< the file has decimal logarithms
    static constexpr float unkLogProb = -23.026f;   ///< for words that aren't in the model

    std::unordered_map<std::string, Entry> unigrams;
    std::unordered_map<std::string, std::unordered_map<std::string, Entry>> bigrams; ///< by previous word

    /// Skips malformed lines with a warning in the log. Throws ARPAError, and platform::FileError if reading
    /// fails halfway.
    static ARPALanguageModel load(const platform::Path& file);

    float score(const std::string& word, const std::optional<std::string>& previous = {}) const;
};

} // namespace vantor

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

/// A language model that tells how likely a word is after another. It is read from a file in the ARPA format,
/// which lists sequences of words. Only single words and pairs are used. Scores are natural logarithms of
/// probabilities.
struct ARPALanguageModel {
    struct Entry {
        float logProb = 0;
        float backoff = 0; ///< added to the score of a word that the model never saw after this one
        bool operator==(const Entry&) const = default;
    };
    static constexpr float log10ToNat = 2.3025851f; ///< the file has decimal logarithms
    static constexpr float unkLogProb = -23.026f;   ///< score of a word that isn't in the model, ln(1e-10)

    std::unordered_map<std::string, Entry> unigrams;
    std::unordered_map<std::string, std::unordered_map<std::string, Entry>> bigrams; ///< by previous word

    /// Skips malformed lines with a warning in the log. Throws ARPAError if the file can't be opened, and
    /// platform::FileError if reading fails halfway.
    static ARPALanguageModel load(const platform::Path& file);

    /// Returns the score of a word, after the previous one if there is one.
    float score(const std::string& word, const std::optional<std::string>& previous = {}) const;
};

} // namespace vantor

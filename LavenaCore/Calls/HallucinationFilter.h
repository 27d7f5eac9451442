#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace lavena {

/// Rejects what the recogniser invents when nobody speaks: thanks for watching, subtitle credits.
class HallucinationFilter {
public:
    explicit HallucinationFilter(const std::vector<std::string>& phrases);
    static const std::vector<std::string>& defaultPhrases();

    /// Returns false for a text without letters, or one that consists of a single phrase from the list.
    bool accepts(std::string_view text) const;

    /// Returns the form in which texts are compared: lower-case letters, digits, full stops and single
    /// spaces.
    static std::string normalize(std::string_view text);

    std::vector<std::string> phrases; ///< normalised
};

} // namespace lavena

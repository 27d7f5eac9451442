#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace lavena {

/// Rejects text that the recogniser invents when nobody speaks, such as "Thanks for watching".
class HallucinationFilter {
public:
    explicit HallucinationFilter(const std::vector<std::string>& phrases);
    /// Returns phrases that the recogniser is known to invent.
    static const std::vector<std::string>& defaultPhrases();

    /// Returns false if the text has no letters, or is one of the phrases and nothing else.
    bool accepts(std::string_view text) const;

    /// Returns the form in which texts are compared: lower-case letters, digits, full stops and single
    /// spaces. "Thank you!" becomes "thank you".
    static std::string normalize(std::string_view text);

    std::vector<std::string> phrases; ///< the rejected phrases, normalised
};

} // namespace lavena

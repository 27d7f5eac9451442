#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace lavena {

/// Keeps texts out that the recogniser makes up where nobody speaks: thanks for watching, subtitle credits.
class HallucinationFilter {
public:
    explicit HallucinationFilter(const std::vector<std::string>& phrases);
    static const std::vector<std::string>& defaultPhrases();

    /// False for a text without letters, or that is one of the phrases and nothing more.
    bool accepts(std::string_view text) const;

    /// Lower case, letters, digits, full stops and single spaces only: the form in which texts are compared.
    static std::string normalize(std::string_view text);

    std::vector<std::string> phrases; ///< normalised
};

} // namespace lavena

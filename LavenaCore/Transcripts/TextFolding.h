#pragma once

#include <string>
#include <string_view>
#include <vector>

/// Makes texts comparable regardless of case, accents and character width: "Łódź" and "LODZ" become "lodz".
namespace lavena::TextFolding {

std::string fold(std::string_view text);
/// Returns the folded words, which consist of letters, marks and numbers.
std::vector<std::string> words(std::string_view text);

} // namespace lavena::TextFolding

#pragma once

#include <string>
#include <string_view>
#include <vector>

/// Makes texts comparable whatever their case, accents and character width: "Łódź" and "LODZ" give "lodz".
namespace lavena::TextFolding {

std::string fold(std::string_view text);
/// The folded runs of letters, marks and numbers.
std::vector<std::string> words(std::string_view text);

} // namespace lavena::TextFolding

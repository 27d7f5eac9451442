#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace tensyl {

/// Removes at most `upTo` copies of the character from the end or start. Returns a view into the text.
std::string_view trimmingFromEnd(std::string_view text, std::string_view character, int upTo = 1);
std::string_view trimmingFromStart(std::string_view text, std::string_view character, int upTo = 1);

/// Returns the text up to its last natural boundary: the end of the last complete sentence, otherwise the
/// last comma or similar mark, otherwise the last space. The result has at least `minTokenCount` tokens, as
/// counted with `encode`. Returns nothing if that isn't possible.
std::optional<std::string_view>
lastNaturalBoundary(std::string_view text, std::size_t minTokenCount,
                    const std::function<std::vector<int>(std::string_view)>& encode);

/// Rounds to `places` decimal places, halves away from zero. Negative places round to tens, hundreds and so
/// on.
float rounded(float value, int places);

/// Expands "~" to the user's home, and resolves a relative path against the current folder.
std::string resolveAbsolutePath(std::string_view path);

} // namespace tensyl

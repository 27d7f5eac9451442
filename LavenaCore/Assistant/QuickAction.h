#pragma once

#include <array>
#include <optional>
#include <string_view>

namespace lavena {

/// The questions that the chat offers ready-made, in the order of their buttons.
enum class QuickAction { summarizeRecent, openQuestions, decisionsAndTasks, suggestReply };

inline constexpr std::array allQuickActions{QuickAction::summarizeRecent, QuickAction::openQuestions,
                                            QuickAction::decisionsAndTasks, QuickAction::suggestReply};

/// The action's name as written above.
std::string_view rawValue(QuickAction action);
std::optional<QuickAction> quickActionWithRawValue(std::string_view text);

/// The question, in Polish or English.
std::string_view prompt(QuickAction action, bool polish);

} // namespace lavena

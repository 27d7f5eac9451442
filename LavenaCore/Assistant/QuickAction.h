#pragma once

#include "LavenaCore/Texts/Language.h"

#include <array>
#include <optional>
#include <string_view>

namespace lavena {

/// The ready-made questions that the chat offers, in the order of their buttons.
enum class QuickAction { summarizeRecent, openQuestions, decisionsAndTasks, suggestReply };

inline constexpr std::array allQuickActions{QuickAction::summarizeRecent, QuickAction::openQuestions,
                                            QuickAction::decisionsAndTasks, QuickAction::suggestReply};

/// Returns the action's name, such as "openQuestions".
std::string_view rawValue(QuickAction action);
std::optional<QuickAction> quickActionWithRawValue(std::string_view text);

/// Returns the text of the question.
std::string_view prompt(QuickAction action, Language language);

} // namespace lavena

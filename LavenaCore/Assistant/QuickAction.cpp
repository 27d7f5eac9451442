#include "LavenaCore/Assistant/QuickAction.h"

#include "LavenaCore/Texts/Text.h"

namespace lavena {

namespace {

struct Row {
    std::string_view name;
    Text prompt;
};

constexpr Row rows[] = {
    {"summarizeRecent",
     {"Podsumuj w punktach ostatnie 5 minut spotkania.",
      "Summarize the last 5 minutes of the meeting in bullet points."}},
    {"openQuestions",
     {"Jakie pytania padły i nadal nie mają odpowiedzi? Podaj, kto pytał i kiedy.",
      "Which questions were asked and still have no answer? Say who asked and when."}},
    {"decisionsAndTasks",
     {"Wypisz dotychczasowe ustalenia i zadania: co, kto, do kiedy. Zaznacz, czego brakuje (np. brak terminu "
      "albo osoby).",
      "List the decisions and tasks so far: what, who, by when. Point out what is missing (e.g. no deadline "
      "or no owner)."}},
    {"suggestReply",
     {"Zaproponuj 2–3 krótkie warianty mojej odpowiedzi na ostatnią wypowiedź rozmówców.",
      "Suggest 2–3 short versions of my reply to the other side's last statement."}},
};

const Row& rowOf(QuickAction action) { return rows[static_cast<std::size_t>(action)]; }

} // namespace

std::string_view rawValue(QuickAction action) { return rowOf(action).name; }

std::optional<QuickAction> quickActionWithRawValue(std::string_view text) {
    for (const QuickAction action : allQuickActions)
        if (rawValue(action) == text) return action;
    return std::nullopt;
}

std::string_view prompt(QuickAction action, Language language) { return rowOf(action).prompt.in(language); }

} // namespace lavena

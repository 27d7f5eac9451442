#include "LavenaCore/Transcripts/TextFolding.h"

#include "Platform/Text/CodePoints.h"
#include "Platform/Text/Forms.h"
#include "Platform/Text/Utf8.h"
#include "Platform/Text/WhiteSpace.h"

namespace lavena::TextFolding {

std::string fold(std::string_view text) {
    // The stroke of "ł" is part of the letter, not an accent that folding removes. Turkish "ı" shares its
    // capital letter with the "i" of other languages.
    return platform::text::replacing(
        platform::text::replacing(platform::text::foldedForSearch(text), "ł", "l"), "ı", "i");
}

std::vector<std::string> words(std::string_view text) {
    const std::string folded = fold(text);
    std::vector<std::string> words;
    std::size_t begin = 0;
    const auto endWord = [&](std::size_t end) {
        if (end > begin) words.push_back(folded.substr(begin, end - begin));
    };
    for (std::size_t at = 0; at < folded.size();) {
        const std::size_t here = at;
        if (platform::codepoints::isAlphanumeric(platform::utf8::next(folded, at))) continue;
        endWord(here);
        begin = at;
    }
    endWord(folded.size());
    return words;
}

} // namespace lavena::TextFolding

#include "Platform/Text/Characters.h"

#include "Platform/Text/Ascii.h"
#include "Platform/Text/CodePoints.h"
#include "Platform/Text/Forms.h"
#include "Platform/Text/Icu.h"
#include "Platform/Text/Utf8.h"

#include <unicode/brkiter.h>
#include <unicode/bytestream.h>
#include <unicode/edits.h>
#include <unicode/normalizer2.h>
#include <unicode/uchar.h>

#include <functional>
#include <memory>

namespace platform::text {

namespace {

bool isCrLf(std::string_view text, std::size_t at) {
    return text[at] == '\r' && at + 1 < text.size() && text[at + 1] == '\n';
}

/// Finds the end of a character, by the rules GB3 to GB13 of Unicode's text segmentation (UAX #29). ICU's own
/// iterator does the same, but takes longer to set up than most texts take to read.
class ClusterRules {
public:
    explicit ClusterRules(char32_t first) { append(first, classOf(first)); }

    /// Adds `next` if it belongs to the cluster. Returns whether it does.
    bool tryAppend(char32_t next) {
        // Below U+0300, only CR LF is a character of several code points.
        if (last_ < 0x300 && next < 0x300 && next != '\n') return false;
        const auto nextClass = classOf(next);
        if (!accepts(next, nextClass)) return false;
        append(next, nextClass);
        return true;
    }

private:
    /// Returns the class in which the rules put the code point, such as U_GCB_CONTROL.
    static int classOf(char32_t codePoint) {
        return u_getIntPropertyValue(static_cast<UChar32>(codePoint), UCHAR_GRAPHEME_CLUSTER_BREAK);
    }
    static bool isPictograph(char32_t codePoint) {
        return u_hasBinaryProperty(static_cast<UChar32>(codePoint), UCHAR_EXTENDED_PICTOGRAPHIC);
    }

    bool accepts(char32_t next, int nextClass) const {
        if (lastClass_ == U_GCB_CR) return nextClass == U_GCB_LF;
        if (lastClass_ == U_GCB_CONTROL || lastClass_ == U_GCB_LF) return false;
        switch (nextClass) {
        case U_GCB_CONTROL:
        case U_GCB_CR:
        case U_GCB_LF:
            return false;
        case U_GCB_EXTEND:
        case U_GCB_ZWJ:
        case U_GCB_SPACING_MARK:
            return true;
        // L, V and T stand for the parts of a Korean syllable: first consonant, vowel and last consonant.
        case U_GCB_L:
        case U_GCB_LV:
        case U_GCB_LVT:
            if (lastClass_ == U_GCB_L) return true;
            break;
        case U_GCB_V:
            if (lastClass_ == U_GCB_L || lastClass_ == U_GCB_LV || lastClass_ == U_GCB_V) return true;
            break;
        case U_GCB_T:
            if (lastClass_ == U_GCB_LV || lastClass_ == U_GCB_V || lastClass_ == U_GCB_LVT ||
                lastClass_ == U_GCB_T)
                return true;
            break;
        case U_GCB_REGIONAL_INDICATOR:
            if (endsWithHalfFlag_) return true;
            break;
        default:
            break;
        }
        return lastClass_ == U_GCB_PREPEND || (emoji_ == Emoji::pictographAndJoiner && isPictograph(next));
    }

    void append(char32_t next, int nextClass) {
        endsWithHalfFlag_ = nextClass == U_GCB_REGIONAL_INDICATOR && !endsWithHalfFlag_;
        const bool followsPictograph = emoji_ == Emoji::pictograph;
        if (followsPictograph && nextClass == U_GCB_EXTEND) {
            // The mark belongs to the pictograph, so `emoji_` stays.
        } else if (followsPictograph && nextClass == U_GCB_ZWJ) {
            emoji_ = Emoji::pictographAndJoiner;
        } else {
            emoji_ = isPictograph(next) ? Emoji::pictograph : Emoji::none;
        }
        last_ = next;
        lastClass_ = nextClass;
    }

    /// What the cluster ends with, not counting marks that extend a pictograph. A joiner can connect several
    /// pictographs to one emoji, such as a family.
    enum class Emoji { none, pictograph, pictographAndJoiner };
    char32_t last_ = 0;
    int lastClass_ = U_GCB_OTHER;
    /// Whether the cluster ends with the first half of a flag. A flag is written as two special letters.
    bool endsWithHalfFlag_ = false;
    Emoji emoji_ = Emoji::none;
};

std::size_t characterEnd(std::string_view text, std::size_t begin) {
    const auto isAsciiAt = [&](std::size_t at) { return static_cast<unsigned char>(text[at]) < 0x80; };
    // The usual case: two ASCII bytes, which only belong together in CR LF.
    if (isAsciiAt(begin) && (begin + 1 == text.size() || isAsciiAt(begin + 1)))
        return begin + (isCrLf(text, begin) ? 2 : 1);

    std::size_t end = begin;
    ClusterRules cluster(utf8::next(text, end));
    while (end < text.size()) {
        std::size_t nextEnd = end;
        if (!cluster.tryAppend(utf8::next(text, nextEnd))) break;
        end = nextEnd;
    }
    return end;
}

std::size_t prefixEnd(std::string_view text, std::size_t count) {
    std::size_t end = 0;
    for (; count > 0 && end < text.size(); --count) end = characterEnd(text, end);
    return end;
}

std::size_t suffixBegin(std::string_view text, std::size_t count) {
    // Characters can only be found from front to back. So first goes back far enough that at least `count` of
    // them follow: two neighbouring ASCII bytes always belong to different characters, except CR LF.
    std::size_t begin = text.size();
    for (std::size_t boundaries = 0; begin > 0 && boundaries < count;) {
        --begin;
        if (begin > 0 && static_cast<unsigned char>(text[begin - 1]) < 0x80 &&
            static_cast<unsigned char>(text[begin]) < 0x80 && !isCrLf(text, begin - 1))
            ++boundaries;
    }
    const std::string_view tail = text.substr(begin);
    const std::size_t tailCount = characterCount(tail);
    return begin + (tailCount > count ? prefixEnd(tail, tailCount - count) : 0);
}

const icu::Normalizer2& composer() {
    static const icu::Normalizer2* const instance = [] {
        UErrorCode status = U_ZERO_ERROR;
        auto* normalizer = icu::Normalizer2::getNFCInstance(status);
        unicode::check(status);
        return normalizer;
    }();
    return *instance;
}

/// Returns whether the text is in NFC, the form that writes a letter with its accent as one code point if
/// there is one.
bool isComposed(std::string_view text) {
    if (isAscii(text)) return true;
    // ICU would also notice marks in the wrong order, but only by sorting them, which takes hours for
    // millions of marks.
    std::string storage;
    if (unicode::withMarksInOrder(text, storage) != text) return false;
    UErrorCode status = U_ZERO_ERROR;
    return utf8::isValid(text) && composer().isNormalizedUTF8(unicode::piece(text), status) &&
           U_SUCCESS(status);
}

/// Returns the text in NFC, copied to `storage` only if it had another form.
std::string_view inNfc(std::string_view text, std::string& storage) {
    if (isComposed(text)) return text;
    storage = nfc(text);
    return storage;
}

} // namespace

std::vector<std::string_view> characters(std::string_view text) {
    std::vector<std::string_view> result;
    result.reserve(text.size());
    for (std::size_t begin = 0, end; begin < text.size(); begin = end) {
        end = characterEnd(text, begin);
        result.push_back(text.substr(begin, end - begin));
    }
    return result;
}

std::size_t characterCount(std::string_view text) {
    std::size_t count = 0;
    for (std::size_t at = 0; at < text.size(); at = characterEnd(text, at)) ++count;
    return count;
}

std::string_view prefix(std::string_view text, std::size_t count) {
    return text.substr(0, prefixEnd(text, count));
}
std::string_view suffix(std::string_view text, std::size_t count) {
    return text.substr(suffixBegin(text, count));
}
std::string_view droppingFirst(std::string_view text, std::size_t count) {
    return text.substr(prefixEnd(text, count));
}
std::string_view droppingLast(std::string_view text, std::size_t count) {
    return text.substr(0, suffixBegin(text, count));
}

bool equal(std::string_view a, std::string_view b) {
    if (a == b) return true;
    if (isAscii(a) && isAscii(b)) return false;
    std::string copyA, copyB; // filled only if a text isn't in NFC yet
    return inNfc(a, copyA) == inNfc(b, copyB);
}

std::size_t hash(std::string_view text) {
    std::string storage;
    return std::hash<std::string_view>()(inNfc(text, storage));
}

std::vector<std::string_view> occurrences(std::string_view text, std::string_view what) {
    std::vector<std::string_view> found;
    if (what.empty()) return found;
    std::string composedWhat, composedText;
    what = inNfc(what, composedWhat);

    // In NFC, equal texts have equal bytes. `edits` maps offsets back to the original text.
    std::string_view searched = text;
    icu::Edits edits;
    UErrorCode status = U_ZERO_ERROR;
    if (!isComposed(text)) {
        icu::StringByteSink<std::string> sink(&composedText);
        // ICU might take hours to sort the marks after a letter, so withMarksInOrder() does that first. But
        // if `what` begins with a mark, sorting would change the offsets of its matches. Such a search is
        // rare, and leaves the sorting to ICU.
        std::string ordered; // has the same length, and letters keep their offsets
        const bool beginsWithLetter = !codepoints::isMark(utf8::first(what));
        composer().normalizeUTF8(
            0, unicode::piece(beginsWithLetter ? unicode::withMarksInOrder(text, ordered) : text), sink,
            &edits, status);
        searched = composedText;
    }
    auto edit = edits.getFineIterator();
    const auto original = [&](std::size_t at) {
        if (searched.data() == text.data()) return at;
        return static_cast<std::size_t>(
            edit.sourceIndexFromDestinationIndex(static_cast<std::int32_t>(at), status));
    };

    for (std::size_t at = 0; (at = searched.find(what, at)) != std::string_view::npos;) {
        const std::size_t end = at + what.size();
        std::size_t after = end;
        // A letter with a mark after it is another character.
        if (end < searched.size() && codepoints::isMark(utf8::next(searched, after))) {
            ++at;
            continue;
        }
        const std::size_t begin = original(at);
        found.push_back(text.substr(begin, original(end) - begin));
        at = end;
    }
    unicode::check(status);
    return found;
}

std::string replacingEquivalent(std::string_view text, std::string_view what, std::string_view with) {
    std::string result;
    const char* rest = text.data();
    for (std::string_view found : occurrences(text, what)) {
        result.append(rest, found.data());
        result += with;
        rest = found.data() + found.size();
    }
    result.append(rest, text.data() + text.size());
    return result;
}

std::vector<std::string_view> sentences(std::string_view text) {
    UErrorCode status = U_ZERO_ERROR;
    std::unique_ptr<icu::BreakIterator> breaks(
        icu::BreakIterator::createSentenceInstance(icu::Locale::getRoot(), status));
    unicode::check(status);
    std::unique_ptr<UText, decltype(&utext_close)> source(
        utext_openUTF8(nullptr, text.data(), unicode::length(text), &status), &utext_close);
    unicode::check(status);
    breaks->setText(source.get(), status);
    unicode::check(status);

    std::vector<std::string_view> result;
    auto begin = static_cast<std::size_t>(breaks->first());
    for (std::int32_t end; (end = breaks->next()) != icu::BreakIterator::DONE;
         begin = static_cast<std::size_t>(end))
        result.push_back(text.substr(begin, static_cast<std::size_t>(end) - begin));
    return result;
}

} // namespace platform::text

#include "VantorAudio/Vocabulary/ARPALanguageModel.h"

#include "Platform/System/Files.h"
#include "Platform/Text/Utf8.h"
#include "Platform/Text/WhiteSpace.h"
#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/Foundation/FloatText.h"

#include <string_view>
#include <utility>
#include <vector>

namespace vantor {

namespace {

/// Reads the lines of a file that may be larger than memory.
class ARPALineReader {
public:
    explicit ARPALineReader(const platform::Path& path) : file_(path, platform::File::Mode::read) {}

    /// Returns the next line without its line break, or nothing at the end.
    std::optional<std::string_view> readLine() {
        std::size_t end = buffer_.find('\n', begin_);
        while (end == buffer_.npos) {
            buffer_.erase(0, begin_); // the lines already returned
            begin_ = 0;
            const std::size_t oldSize = buffer_.size();
            if (!readMore()) {
                if (buffer_.empty()) return std::nullopt;
                return takeLine(/*end=*/oldSize, /*next=*/oldSize); // the last line has no line break
            }
            end = buffer_.find('\n', oldSize);
        }
        return takeLine(end, end + 1);
    }

private:
    /// Appends the next part of the file to the buffer. Returns false at the end.
    bool readMore() {
        constexpr std::size_t chunkSize = 65536;
        const std::size_t oldSize = buffer_.size();
        buffer_.resize(oldSize + chunkSize);
        const std::size_t bytesRead = file_.read(buffer_.data() + oldSize, chunkSize);
        buffer_.resize(oldSize + bytesRead);
        return bytesRead > 0;
    }
    std::string_view takeLine(std::size_t end, std::size_t next) {
        const std::size_t begin = std::exchange(begin_, next);
        return std::string_view(buffer_).substr(begin, end - begin);
    }

    platform::File file_;
    std::string buffer_;
    std::size_t begin_ = 0; ///< the first byte not yet returned
};

ARPALineReader open(const platform::Path& file) {
    try {
        return ARPALineReader(file);
    } catch (const platform::FileError&) {
        throw ARPAError(ARPAError::Case::cannotOpen, "Cannot open ARPA file: " + file.string());
    }
}

/// Converts a field from a decimal to a natural logarithm. Returns 0 if it is missing or no number.
float naturalLogarithm(const std::vector<std::string_view>& fields, std::size_t index) {
    return index < fields.size() ? parseFloat(fields[index]).value_or(0) * ARPALanguageModel::log10ToNat : 0;
}

} // namespace

ARPALanguageModel ARPALanguageModel::load(const platform::Path& file) {
    const AppLogger logger("ARPALanguageModel");
    ARPALineReader reader = open(file);
    ARPALanguageModel model;
    std::string section;
    while (const auto read = reader.readLine()) {
        const std::string_view line = platform::text::trimmed(*read, platform::text::Space::blanksAndBreaks);
        if (line.empty() || line.starts_with("\\data\\") || line.starts_with("ngram ")) continue;
        if (line == "\\end\\") break;
        if (line.starts_with('\\')) {
            section = line;
            continue;
        }
        // The fields are the score, one or two words, and the backoff: "-1.5", "new", "york", "-0.3". Tabs
        // separate all of them, even the two words.
        const auto fields = platform::text::split(line, "\t");
        if (!platform::utf8::isValid(line) || !parseFloat(fields[0])) {
            logger.warning("Skipping malformed ARPA line: " + platform::utf8::repaired(line));
            continue;
        }
        const float logProb = naturalLogarithm(fields, 0);
        if (section == "\\1-grams:" && fields.size() >= 2)
            model.unigrams[std::string(fields[1])] = {logProb, naturalLogarithm(fields, 2)};
        else if (section == "\\2-grams:" && fields.size() >= 3)
            model.bigrams[std::string(fields[1])][std::string(fields[2])] = {logProb,
                                                                             naturalLogarithm(fields, 3)};
    }
    return model;
}

float ARPALanguageModel::score(const std::string& word, const std::optional<std::string>& previous) const {
    float backoff = 0;
    if (previous) {
        if (const auto after = bigrams.find(*previous); after != bigrams.end())
            if (const auto pair = after->second.find(word); pair != after->second.end())
                return pair->second.logProb;
        if (const auto previousEntry = unigrams.find(*previous); previousEntry != unigrams.end())
            backoff = previousEntry->second.backoff;
    }
    const auto unigram = unigrams.find(word);
    return backoff + (unigram == unigrams.end() ? unkLogProb : unigram->second.logProb);
}

} // namespace vantor

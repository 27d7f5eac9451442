#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace lavena::cli {

/// The words that the user has typed after the command's name. option(), flag() and remainingWord() remove
/// the words that they find. Every command calls remainingWord() or rejectRemaining() last. These refuse
/// words that are left, because they are misspelt or belong to another command.
///
/// Example: in `--model small talk.wav`, option("--model") finds "small", and then remainingWord() finds
/// "talk.wav".
class Arguments {
public:
    explicit Arguments(std::vector<std::string> words);

    /// Returns the word after `name`, or nothing if there is none. If the option is repeated, the first one
    /// counts. If `name` is the last word, it has no value and isn't removed, so it is refused later.
    std::optional<std::string> option(std::string_view name);
    bool flag(std::string_view name); ///< whether the user has typed this word

    std::optional<std::string> first() const; ///< doesn't remove the word
    /// Returns the word that the command is about, such as a file, if there is one. Throws CommandError if
    /// any other word is left.
    std::optional<std::string> remainingWord();
    /// Throws CommandError if any word is left.
    void rejectRemaining();

private:
    std::vector<std::string> words_;
};

} // namespace lavena::cli

#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace lavena::cli {

/// The words after the command. Each is removed when the command asks for it, the subject last. What is left
/// then is misspelt or belongs to another command, and is refused.
class Arguments {
public:
    explicit Arguments(std::vector<std::string> words);

    /// Returns the word after that name, the first one if it is repeated. A name at the end isn't removed.
    std::optional<std::string> option(std::string_view name);
    bool flag(std::string_view name);

    std::optional<std::string> first() const;
    /// Returns the file or question that the command is about. Throws CommandError like `rejectRemaining`.
    std::optional<std::string> subject();
    /// Throws CommandError if any word is left.
    void rejectRemaining();

private:
    std::vector<std::string> words_;
};

} // namespace lavena::cli

#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace lavena::cli {

/// The words behind the command. Each is taken out as the command asks for it, its subject last: what is left
/// then is misspelt or meant for another command, and refused.
class Arguments {
public:
    explicit Arguments(std::vector<std::string> words);

    /// The word behind that name; of several the first one counts. A name that nothing follows stays.
    std::optional<std::string> option(std::string_view name);
    bool flag(std::string_view name);

    std::optional<std::string> first() const;
    /// The file or the question that the command is for. Throws CommandError like `refuseRest`.
    std::optional<std::string> subject();
    /// Throws CommandError for a word that nobody asked for.
    void refuseRest();

private:
    std::vector<std::string> words_;
};

} // namespace lavena::cli

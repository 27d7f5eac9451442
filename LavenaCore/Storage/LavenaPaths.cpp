#include "LavenaCore/Storage/LavenaPaths.h"

#include "Platform/System/Files.h"
#include "Platform/System/Folders.h"

namespace lavena::LavenaPaths {

platform::Path databasePath(const std::map<std::string, std::string>& environment) {
    if (const auto path = environment.find("LAVENA_DB"); path != environment.end() && !path->second.empty())
        return platform::files::expandingTilde(path->second);
    return platform::folders::applicationSupport() / "Lavena" / "lavena.sqlite";
}

} // namespace lavena::LavenaPaths

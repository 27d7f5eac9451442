#pragma once

#include "Tests/Support/HttpServer.h"

#include <map>
#include <string>

namespace test {

/// A model hub on this machine, as the hub clients see the public one: it lists repositories, describes
/// files, and sends those who want the content on to another server.
class ModelHub {
public:
    /// Publishes a repository of models: contents by path. Other commits of it stay, the revision moves on.
    void add(const std::string& repository, const std::map<std::string, std::string>& files,
             const std::string& commit = std::string(40, 'a'), const std::string& revision = "main");

    std::string endpoint() const { return hub.url(); }

    HttpServer hub;
    HttpServer content; ///< the other server: its requests are the transfers
};

} // namespace test

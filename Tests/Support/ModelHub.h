#pragma once

#include "Tests/Support/HttpServer.h"

#include <map>
#include <string>

namespace test {

/// A local model hub that looks to its clients like the public one: it lists repositories, describes files,
/// and redirects downloads to another server.
class ModelHub {
public:
    /// Publishes a repository of models: contents by path. Its earlier commits stay available, and the
    /// revision now points to this one.
    void add(const std::string& repository, const std::map<std::string, std::string>& files,
             const std::string& commit = std::string(40, 'a'), const std::string& revision = "main");

    std::string endpoint() const { return hub.url(); }

    HttpServer hub;
    HttpServer content; ///< the other server; its requests are the downloads
};

} // namespace test

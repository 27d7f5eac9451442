#include "Tests/Support/ModelHub.h"

#include "Platform/System/Digest.h"
#include "Platform/System/Environment.h"

namespace test {

namespace environment = platform::environment;

ModelHub::ModelHub() { environment::set("CI_DISABLE_NETWORK_MONITOR", "1"); }
ModelHub::~ModelHub() { environment::set("CI_DISABLE_NETWORK_MONITOR", std::nullopt); }

void ModelHub::add(const std::string& repository, const std::map<std::string, std::string>& files,
                   const std::string& commit) {
    std::string siblings;
    for (const auto& [path, bytes] : files) {
        siblings += (siblings.empty() ? "" : ",") + ("{\"rfilename\":\"" + path + "\"}");
        const std::string hash = platform::Digest::hex(platform::Digest::Kind::sha256, bytes);
        content.on("/" + hash, {.headers = {{"ETag", '"' + hash + '"'}}, .body = bytes});
        hub.on("/" + repository + "/resolve/main/" + path,
               {.status = 302,
                .headers = {{"Location", content.url("/" + hash)},
                            {"X-Repo-Commit", commit},
                            {"X-Linked-Etag", '"' + hash + '"'},
                            {"X-Linked-Size", std::to_string(bytes.size())}}});
    }
    hub.on("/api/models/" + repository + "/revision/main", {.body = "{\"siblings\":[" + siblings + "]}"});
}

} // namespace test

#include "Tests/Support/ModelHub.h"

#include "Platform/System/Digest.h"

namespace test {

void ModelHub::add(const std::string& repository, const std::map<std::string, std::string>& files,
                   const std::string& commit, const std::string& revision) {
    std::string siblings;
    std::map<std::string, std::map<std::string, std::string>> entriesOfFolder{{"", {}}};
    for (const auto& [path, bytes] : files) {
        siblings += (siblings.empty() ? "" : ",") + ("{\"rfilename\":\"" + path + "\"}");
        const std::string hash = platform::Digest::hex(platform::Digest::Kind::sha256, bytes);
        content.on("/" + hash, {.headers = {{"ETag", '"' + hash + '"'}}, .body = bytes});
        for (const std::string& version : {revision, commit})
            hub.on("/" + repository + "/resolve/" + version + "/" + path,
                   {.status = 302,
                    .headers = {{"Location", content.url("/" + hash)},
                                {"X-Repo-Commit", commit},
                                {"X-Linked-Etag", '"' + hash + '"'},
                                {"X-Linked-Size", std::to_string(bytes.size())}}});

        // Lists the file in its folder, that folder in its own parent, and so on.
        std::string entry = R"({"type":"file","path":")" + path + R"(","size":)" +
                            std::to_string(bytes.size()) + R"(,"lfs":{"oid":")" + hash + R"("}})";
        for (std::string child = path; !child.empty();) {
            const auto slash = child.rfind('/');
            const std::string folder = slash == child.npos ? "" : child.substr(0, slash);
            entriesOfFolder[folder][child] = entry;
            entry = R"({"type":"directory","path":")" + folder + R"("})";
            child = folder;
        }
    }
    const std::string api = "/api/models/" + repository;
    for (const std::string& version : {revision, commit}) {
        hub.on(api + "/revision/" + version,
               {.body = "{\"sha\":\"" + commit + "\",\"siblings\":[" + siblings + "]}"});
        for (const auto& [folder, entries] : entriesOfFolder) {
            std::string list;
            for (const auto& [name, entry] : entries) list += (list.empty() ? "" : ",") + entry;
            hub.on(api + "/tree/" + version + (folder.empty() ? "" : "/" + folder),
                   {.body = "[" + list + "]"});
        }
    }
}

} // namespace test

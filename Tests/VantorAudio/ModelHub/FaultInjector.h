#pragma once

#include "Tests/VantorAudio/ModelHub/HubTest.h"

#include <functional>
#include <iostream>
#include <iterator>
#include <random>

/// Causes random faults of a hub and of the files that came from it, and makes other random choices for the
/// tests. Prints its log when a test fails. Tests repeat this in rounds. The environment variables
/// MODEL_ROUNDS and MODEL_SEED change the number of rounds and the random numbers.
class FaultInjector {
public:
    explicit FaultInjector(unsigned rounds) : rounds(setting("MODEL_ROUNDS", rounds)) {}
    ~FaultInjector() {
        if (!testing::Test::HasFailure()) return;
        for (const std::string& event : events_) std::cerr << event << "\n";
    }

    const unsigned rounds, seed = setting("MODEL_SEED", 1);

    bool chance(unsigned percent) { return randomBelow(100) < percent; }
    unsigned randomBelow(unsigned end) { return unsigned(random_() % end); }
    template<class Values>
    auto pick(const Values& values) {
        return *std::next(values.begin(), randomBelow(unsigned(values.size())));
    }
    /// Thread-safe.
    void log(const std::string& event) {
        std::lock_guard lock(mutex_);
        events_.push_back(event);
    }

    /// Returns a name for the commit of this release: 40 hexadecimal digits.
    static std::string commit(int release) {
        const std::string number = std::to_string(release);
        return std::string(40 - number.size(), 'a') + number;
    }
    /// Lets the hub lose a release, or a file that it still lists, or none of them. `changeAnswer` may alter
    /// its answers further.
    void inject(test::ModelHub& server, int releases, const std::vector<std::string>& names,
                const std::function<void(const test::HttpServer::Request&, test::HttpServer::Answer&)>&
                    changeAnswer = {}) {
        // The words "no release" and "no file" are in no request.
        const std::string lostCommit =
                              chance(25) ? commit(int(randomBelow(unsigned(releases))) + 1) : "no release",
                          lostFile = chance(25) ? pick(names) : "no file";
        log("lost: " + lostCommit + ", " + lostFile);
        server.hub.interceptAnswers([=](const auto& request, auto& answer) {
            if (request.path.find(lostCommit) != request.path.npos || request.path.ends_with(lostFile))
                answer = {.status = 404, .body = "{}"};
            if (changeAnswer) changeAnswer(request, answer);
        });
    }
    /// Damages or removes one of the files in this folder, or none. Sometimes also pretends that the
    /// releases have been in use for two days, after which older ones may be removed.
    void inject(const platform::Path& root) {
        namespace files = platform::files;
        std::vector<platform::Path> present;
        const bool isUsedForDays = chance(50);
        files::walk(root, [&](const platform::Path& path, const files::Info& info) {
            if (info.isFile && path.extension() != ".lock") present.push_back(path);
            if (isUsedForDays && path.filename() == ".vantoraudio-loaded")
                pretendTwoDaysOfUse(path.parent_path());
            return files::Walk::into;
        });
        if (present.empty() || chance(50)) return;
        const platform::Path victim = pick(present);
        log("damaged: " + victim.string());
        if (chance(30))
            files::remove(victim);
        else if (chance(50))
            files::write(victim, "damaged");
        else // in place, so the damage shows under all names of the file
            platform::File(victim, platform::File::Mode::write).truncate(files::info(victim)->size / 2);
    }

private:
    static unsigned setting(const char* name, unsigned standard) {
        const auto text = platform::environment::get(name);
        return text ? unsigned(std::stoul(*text)) : standard;
    }

    std::mt19937 random_{seed};
    std::mutex mutex_;
    std::vector<std::string> events_;
};

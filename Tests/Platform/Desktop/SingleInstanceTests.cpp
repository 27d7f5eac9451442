#include "Platform/Desktop/SingleInstance.h"

#include "Platform/System/Files.h"
#include "Tests/Support/Environment.h"

#include <gmock/gmock.h>

#include <csignal>
#include <fmt/format.h>
#include <functional>
#include <future>
#include <set>
#include <sstream>
#include <sys/wait.h>
#include <unistd.h>

using platform::SingleInstance;

namespace {

constexpr const char* name = "lavena-test";

/// Runs the function in another process, which exits with its result.
class ForkedProcess {
public:
    explicit ForkedProcess(const std::function<int()>& run) : id_(fork()) {
        if (id_ == 0) _exit(run());
    }
    ForkedProcess(const ForkedProcess&) = delete;
    ~ForkedProcess() { end(SIGKILL); }

    int id() const { return id_; }
    /// Waits for the process and returns its exit code, or minus the signal that ended it.
    int end(int signal = 0) {
        if (id_ <= 0) return result_;
        if (signal) kill(id_, signal);
        int status = 0;
        waitpid(id_, &status, 0);
        id_ = 0;
        return result_ = WIFEXITED(status) ? WEXITSTATUS(status) : -WTERMSIG(status);
    }

private:
    pid_t id_;
    int result_ = 0; ///< what end() returns
};

class SingleInstanceTest : public testing::Test {
protected:
    /// Adds a line. Lines of different processes don't mix.
    void note(const std::string& line) {
        platform::File(folder_ / "notes", platform::File::Mode::append).write(line + "\n");
    }
    std::vector<std::string> notes() {
        std::vector<std::string> lines;
        std::istringstream text(platform::files::readIfPresent(folder_ / "notes").value_or(""));
        for (std::string line; std::getline(text, line);) lines.push_back(line);
        return lines;
    }

    platform::TemporaryFolder folder_{std::string(90, 'x')}; // too long for a socket address
    test::ScopedEnvironment runtime_{"XDG_RUNTIME_DIR", folder_.path().string()};
};

/// Starts hundreds of instances at once. One of them runs. After some requests, it quits or is killed, and
/// another one takes its place. Two must never run at the same time, and each of the others' requests must be
/// answered.
TEST_F(SingleInstanceTest, OneInstanceReceivesAllRequests) {
    constexpr int starts = 300, requestsPerInstance = 20;
    std::vector<std::unique_ptr<ForkedProcess>> copies;
    int gate[2]; // a pipe: closing its writing end starts all instances at once
    ASSERT_EQ(pipe(gate), 0);
    for (int start = 0; start < starts; ++start)
        copies.push_back(std::make_unique<ForkedProcess>([&] {
            close(gate[1]);
            char nothing;
            if (read(gate[0], &nothing, 1) != 0) return 1;
            SingleInstance instance(name, std::to_string(start));
            if (instance.runningInstance()) return 0; // another one runs already
            note(fmt::format("runs {}", start));
            std::promise<void> enough;
            int heard = 0;
            instance.setShowHandler([&](const std::shared_ptr<SingleInstance::ShowRequest>& request) {
                if (++heard == requestsPerInstance) enough.set_value();
                if (heard >= requestsPerInstance)
                    return; // is quitting, so the other instance has to ask again
                note("shown " + request->activationToken);
                request->confirm();
            });
            enough.get_future().wait_for(std::chrono::seconds(2));
            instance.stopAnswering();
            note(fmt::format("ends {}", start));
            if (start % 2 == 0) raise(SIGKILL);
            return 0;
        }));
    close(gate[1]);
    for (auto& copy : copies) EXPECT_THAT(copy->end(), testing::AnyOf(0, -SIGKILL));
    close(gate[0]);

    std::set<std::string> seen; // the numbers of all processes that ran, or whose requests were answered
    std::string running;        // the number of the instance that runs at this point
    int instances = 0;
    for (const auto& line : notes()) {
        const auto number = line.substr(line.find(' ') + 1);
        if (line.starts_with("runs")) {
            EXPECT_EQ(running, "") << "runs at the same time as " << number;
            running = number;
            ++instances;
        } else if (line.starts_with("ends")) {
            EXPECT_EQ(running, number);
            running = "";
        }
        seen.insert(number);
    }
    EXPECT_EQ(seen.size(), starts);
    EXPECT_GE(instances, starts / requestsPerInstance);
}

/// An instance that hangs delays others only for a while, and shows itself once it continues.
TEST_F(SingleInstanceTest, SuspendedInstanceReceivesTheRequestLater) {
    ForkedProcess first([&] {
        SingleInstance instance(name, "");
        std::promise<std::string> token;
        instance.setShowHandler([&](const auto& request) { token.set_value(request->activationToken); });
        note("runs");
        note("shown " + token.get_future().get());
        return 0;
    });
    while (notes().empty()) usleep(1000);
    kill(first.id(), SIGSTOP);
    waitpid(first.id(), nullptr, WUNTRACED); // its threads stop one by one, and could still answer

    const SingleInstance second(name, "come-forward");
    ASSERT_TRUE(second.runningInstance());
    EXPECT_EQ(second.runningInstance()->processId, first.id());
    EXPECT_EQ(second.runningInstance()->program, std::filesystem::read_symlink("/proc/self/exe"));
    kill(first.id(), SIGCONT);
    EXPECT_EQ(first.end(), 0);
    EXPECT_THAT(notes(), testing::ElementsAre("runs", "shown come-forward"));
}

/// The restarted program takes over the old one's process, and finds the lock free.
TEST_F(SingleInstanceTest, RelaunchReplacesTheProcess) {
    constexpr const char* folderVariable = "LAVENA_TEST_RUNTIME_FOLDER";
    if (const auto folder = platform::environment::get(folderVariable)) { // this is the restarted program
        platform::environment::set("XDG_RUNTIME_DIR", *folder);
        EXPECT_FALSE(SingleInstance(name, "").runningInstance());
        return;
    }
    ForkedProcess copy([&] {
        const SingleInstance instance(name, "");
        if (instance.runningInstance() || !platform::relaunch::isPossible()) return 2;
        platform::environment::set(folderVariable, folder_.path().string());
        platform::relaunch::now({"--gtest_filter=SingleInstanceTest.RelaunchReplacesTheProcess"});
        return 3;
    });
    EXPECT_EQ(copy.end(), 0);
}

} // namespace

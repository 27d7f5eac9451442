// Starting the real program by hand, with 500 stored meetings.
//
//   icon.share    time until the icon appears in the panel, as a share of half a second

#include "Benchmarks/Benchmark.h"
#include "LavenaCore/Storage/TranscriptStore.h"
#include "Platform/System/Date.h"
#include "Platform/System/Folders.h"
#include "Tests/Lavena/Panel.h"
#include "Tests/Support/InstalledProgram.h"
#include "Tests/Support/PrivateSessionBus.h"
#include "Tests/Support/Server.h"
#include "Tests/Support/VirtualDisplay.h"

#include <algorithm>
#include <vector>

namespace {

void measureStart() {
    int count = 1;
    char name[] = "lavena-benchmarks", *arguments[] = {name, nullptr};
    QCoreApplication application(count, arguments);
    const test::PrivateSessionBus bus;
    const test::VirtualDisplay display;
    test::Panel panel;
    test::InstalledProgram lavena(platform::folders::executable().parent_path().parent_path() / "bin/Lavena");
    lavena.environment["XDG_RUNTIME_DIR"] = lavena.home.path();
    platform::files::write(lavena.data / "settings.json",
                           R"({"speechModel": "mini", "onboardingDone": true})");
    {
        lavena::TranscriptStore store(lavena.data / "lavena.sqlite");
        for (int i = 0; i < 500; ++i) {
            const auto id = store.createMeeting("Meeting " + std::to_string(i), platform::Date{1e9 + i}).id;
            for (int at = 0; at < 5; ++at)
                store.append(
                    {id, double(at), at + 1.0, lavena::Speaker::others, "Some words of theirs.", {}});
            store.endMeeting(id, platform::Date{1e9 + i + 50});
        }
    }

    std::vector<double> times;
    for (int i = 0; i < 9; ++i) {
        const double start = platform::clocks::steadySeconds();
        platform::ChildProcess program(lavena.options({}));
        test::waitUntil("the icon", [&] {
            QCoreApplication::processEvents();
            return panel.hasIcon();
        });
        times.push_back(platform::clocks::steadySeconds() - start);
        program.terminate();
        program.wait();
        panel.clear();
    }
    std::ranges::nth_element(times, times.begin() + 4);
    report("icon.share", times[4] / 0.5);
}

const BenchmarkGroup group("start", measureStart);

} // namespace

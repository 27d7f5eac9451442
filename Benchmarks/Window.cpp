// The application's window with a meeting of 10,000 utterances, drawn off-screen. Users would notice a share
// above 1.
//
//   open.share        time until the window shows the meeting, as a share of 200 ms
//   scroll.share      time to scroll by a few lines, as a share of 1/60 s
//   jump.share        the same to any place in the meeting
//   utterance.share   time for a new utterance at the start of the meeting, as a share of 5 ms
//   utterance.growth  the same, as a multiple of the time in a meeting of 100 utterances
//   following.share   time for one at the end of a new meeting, to which the list scrolls, as a share of 5 ms
//   answer.share      time for a piece of a streamed answer of 10,000 letters, as a share of 5 ms

#include "Benchmarks/Benchmark.h"
#include "Lavena/Controls/Style.h"
#include "Lavena/Model/AppModel.h"
#include "Lavena/Window/ChatItems.h"
#include "Lavena/Window/MainWindow.h"
#include "LavenaAudio/AudioSource.h"
#include "LavenaCore/Settings/SettingsStore.h"
#include "LavenaCore/Storage/TranscriptStore.h"
#include "LavenaTranscription/WhisperTranscriber.h"
#include "Platform/System/Files.h"
#include "Platform/Tasks/MainLoop.h"
#include "Platform/Tasks/Task.h"

#include <QApplication>
#include <QScrollBar>

#include <algorithm>
#include <chrono>
#include <ctime>
#include <functional>
#include <memory>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

using namespace lavena;

namespace {

/// Returns the processor time that the function takes on this thread, which other programs hardly affect.
double seconds(const std::function<void()>& run) {
    const auto now = [] {
        timespec time{};
        clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
        return double(time.tv_sec) + 1e-9 * double(time.tv_nsec);
    };
    const double start = now();
    run();
    return now() - start;
}

struct Speech : AudioSource {
    Speaker speaker() const override { return Speaker::others; }
    void start() override {}
    void stop() override {}

    void say() {
        for (const float loudness : {0.1f, 0.0f}) // 1.2 s of sound and as much silence
            for (int i = 0; i < 12; ++i) onSamples({std::vector<float>(1600, loudness)});
    }
};

struct Recogniser : WhisperTranscriber {
    Recogniser() : WhisperTranscriber(Settings()) {}
    void prepare(const PhaseCallback&) override {}
    std::string transcribe(std::span<const float>) override { return "One more."; }
    RecognisedSpeech transcribeWords(std::span<const float>) override { return {"One more.", {}}; }
};

class Stage {
public:
    Stage() : services_(loop_) {
        services_.databasePath = folder_ / "lavena.sqlite";
        services_.transcriber = std::make_shared<Recogniser>();
        services_.audioSources = [this] { return std::vector<std::shared_ptr<AudioSource>>{speech_}; };
        LavenaSettings settings;
        settings.onboardingDone = true;
        settings.identifySpeakers = settings.saveTranscriptFiles = settings.echoSuppression = false;
        SettingsStore(SettingsStore::defaultURL(services_.databasePath)).save(settings);
        model = std::make_unique<AppModel>(services_);
        model->prepareModel();
        pumpUntil([this] { return !model->isBusy(); });
        otherMeeting_ =
            TranscriptStore(services_.databasePath).createMeeting("Other", platform::Date::now()).id;
        window = std::make_unique<MainWindow>(*model);
        window->show();
        pump();
    }

    /// Starts a meeting that already has this number of utterances, all later than the new ones.
    std::int64_t record(int utterances) {
        model->startMeeting();
        pumpUntil([this] { return model->state().recording.isRecording(); });
        const std::int64_t id = model->state().recording.meeting;
        TranscriptStore store(services_.databasePath);
        for (int i = 0; i < utterances; ++i) {
            std::string text = "Utterance";
            for (int word = 0; word < i * 7 % 40; ++word) text += " word " + std::to_string(word);
            store.append({id, 1e6 + i, 1e6 + i + 1, i % 3 ? Speaker::others : Speaker::me, text, {}});
        }
        return id;
    }
    /// Returns the seconds until the window shows the meeting.
    double show(std::int64_t meeting) {
        model->setSelection(SidebarItem{otherMeeting_});
        pump();
        return seconds([&] {
            model->setSelection(SidebarItem{meeting});
            pump();
        });
    }
    /// Returns the seconds for which a new utterance keeps the loop busy.
    double measureUtterance() {
        const std::size_t before = model->state().segments.size();
        speech_->say();
        double busy = 0;
        while (model->state().segments.size() == before) {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            busy += seconds([this] { pump(); });
        }
        return busy;
    }
    void stop() {
        model->stopMeeting(AppModel::StopReason::manual);
        pumpUntil([this] { return model->state().recording.isIdle() && !model->isBusy(); });
    }

    void pump() {
        loop_.runDue();
        QApplication::processEvents();
    }

    std::unique_ptr<AppModel> model;
    std::unique_ptr<MainWindow> window;

private:
    void pumpUntil(const std::function<bool()>& condition) {
        if (!loop_.runUntil(condition)) throw std::runtime_error("the application hangs");
        pump();
    }

    const platform::TemporaryFolder folder_;
    platform::ManualMainLoop loop_;
    const std::shared_ptr<Speech> speech_ = std::make_shared<Speech>();
    AppServices services_;
    std::int64_t otherMeeting_ = 0;
};

template<class Run>
double medianOf(int times, const Run& run) {
    std::vector<double> all;
    for (int i = 0; i < times; ++i) all.push_back(run(i));
    std::ranges::nth_element(all, all.begin() + times / 2);
    return all[std::size_t(times / 2)];
}

void measureAnswer() {
    ChatState chat(1);
    chat.items = {{"question", ChatItem::Role::user, "What was said?"},
                  {"answer", ChatItem::Role::assistant, "", false}};
    ChatItems column;
    column.resize(400, 500);
    column.show();
    std::vector<double> times;
    while (chat.items.back().text.size() < 10000) {
        chat.items.back().text +=
            chat.items.back().text.size() % 7 ? "some *more* words of it, " : "\n\n- and **again**: ";
        times.push_back(seconds([&] {
            column.showChat(1, &chat);
            QApplication::processEvents();
        }));
    }
    report("answer.share",
           medianOf(100, [&](int i) { return times[times.size() - 100 + std::size_t(i)]; }) / 0.005);
}

void measureWindow() {
    if (qEnvironmentVariableIsEmpty("QT_QPA_PLATFORM")) qputenv("QT_QPA_PLATFORM", "offscreen");
    int count = 1;
    char name[] = "lavena-benchmarks", *arguments[] = {name, nullptr};
    QApplication application(count, arguments);
    Style::prepare(application);
    {
        Stage stage;
        stage.show(stage.record(100));
        const double few = medianOf(9, [&](int) { return stage.measureUtterance(); });
        stage.stop();

        stage.record(0);
        report("following.share", medianOf(25, [&](int) { return stage.measureUtterance(); }) / 0.005);
        stage.stop();

        const std::int64_t meeting = stage.record(10000);
        report("open.share", medianOf(5, [&](int) { return stage.show(meeting); }) / 0.2);
        const double many = medianOf(9, [&](int) { return stage.measureUtterance(); });
        report("utterance.share", many / 0.005);
        report("utterance.growth", many / few);

        QScrollBar* bar = nullptr;
        for (QScrollBar* each : stage.window->findChildren<QScrollBar*>())
            if (!bar || each->maximum() > bar->maximum()) bar = each;
        const auto scroll = [&](int to) {
            return seconds([&] {
                bar->setValue(to);
                QApplication::processEvents();
            });
        };
        report("scroll.share", medianOf(300, [&](int) { return scroll(bar->value() - 100); }) * 60);
        report("jump.share",
               medianOf(300, [&](int i) { return scroll(bar->maximum() / 100 * (i * 37 % 100)); }) * 60);
        stage.stop();
    }
    measureAnswer();
    platform::waitForAllTasks();
}

const BenchmarkGroup group("window", measureWindow);

} // namespace

#include "LavenaSpeakers/DiarizationEngine.h"

#include "LavenaAudio/SpeakerAudioBuffer.h"
#include "LavenaSpeakers/SpeakerDiarizer.h"

#include <utility>

namespace lavena {

DiarizationEngine::DiarizationEngine() : DiarizationEngine(std::make_shared<SpeakerDiarizer>()) {}

DiarizationEngine::DiarizationEngine(std::shared_ptr<SpeakerDiarizer> diarizer)
    : DiarizationEngine([diarizer = std::move(diarizer)](auto audio, Cache& cache) {
          diarizer->prepare(); // loads the models, unless an earlier pass has
          return diarizer->diarize(std::move(audio), &cache);
      }) {}

DiarizationEngine::DiarizationEngine(Pass pass)
    : pass_(std::move(pass)), cancellation_(platform::Cancellation::current()) {}

std::vector<SpeakerTurn> DiarizationEngine::diarize(std::shared_ptr<const SpeakerAudioSnapshot> audio,
                                                    Cache& cache) {
    platform::Task<std::vector<SpeakerTurn>> task;
    {
        std::lock_guard lock(mutex_);
        task = platform::Task<std::vector<SpeakerTurn>>(
            [pass = pass_, before = lastPass_, audio = std::move(audio), &cache] {
                if (before) before.wait();
                platform::checkCancellation();
                return pass(audio, cache);
            },
            cancellation_);
        lastPass_ = task;
    }
    return task.value();
}

} // namespace lavena

#include "VantorAudio/Live/SlidingWindowAsrSession.h"

#include "Tests/VantorAudio/SoundBuffer.h"
#include "Tests/VantorAudio/TrainedSpeech.h"

#include <gmock/gmock.h>

using namespace vantor;
using trainedSpeech::models;
using trainedSpeech::spoken;

namespace {

platform::AVAudioPCMBuffer recording(const std::string& name) {
    return bufferOf(trainedSpeech::recording(name));
}

} // namespace

TEST(SlidingWindowAsrSession, ServesSeveralSourcesWithOneModelSet) {
    SlidingWindowAsrSession session;
    session.loadModels(models());
    // Concurrent callers get the same stream.
    const platform::Task<std::shared_ptr<SlidingWindowAsrManager>> other(
        [&] { return session.createStream(AudioSource::microphone, {}); });
    const auto microphone = session.createStream(AudioSource::microphone, {.chunkSeconds = 5});
    EXPECT_EQ(other.value(), microphone);
    const auto system = session.createStream(AudioSource::system, {});
    EXPECT_EQ(session.activeStreams().size(), 2u);

    microphone->streamAudio(recording("en-four.wav"));
    system->streamAudio(recording("pl-four.wav"));
    EXPECT_EQ(microphone->finish(), spoken("en-four.wav"));
    session.removeStream(AudioSource::system);
    EXPECT_EQ(system->finish(), spoken("pl-four.wav"));
    session.cleanup();
    EXPECT_EQ(session.getStream(AudioSource::microphone), nullptr);
}

TEST(SlidingWindowAsrManager, RecognisesTheFirstWordOnce) {
    // The first window ends after "Please".
    SlidingWindowAsrManager recognizer({});
    recognizer.loadModels(models());
    recognizer.startStreaming(AudioSource::system);
    recognizer.streamAudio(bufferOf(std::vector<float>(12 * 16000)));
    recognizer.streamAudio(recording("en-report.wav"));
    EXPECT_EQ(recognizer.finish(), spoken("en-report.wav"));
}

TEST(SlidingWindowAsrManager, AppliesTheVocabularyToTheLiveText) {
    SlidingWindowAsrManager recognizer({});
    recognizer.loadModels(models());
    CustomVocabularyContext vocabulary;
    vocabulary.terms.emplace_back("Tuesday");
    recognizer.configureVocabularyBoosting(
        vocabulary, CtcModels::loadDirect(trainedSpeech::folder() / "parakeet-ctc-110m-coreml",
                                          CtcModelVariant::ctc110m));
    auto updates = recognizer.transcriptionUpdates();
    recognizer.startStreaming(AudioSource::system);
    recognizer.streamAudio(recording("en-boost.wav"));
    EXPECT_EQ(recognizer.finish(), spoken("en-boost.wav"));
    const auto update = updates.next();
    ASSERT_TRUE(update && update->ctcAppliedTerms);
    EXPECT_THAT(*update->ctcAppliedTerms, testing::Contains("Tuesday"));

    // Each stream has its own text, even without a reset.
    for (const char* name : {"en-meeting.wav", "en-report.wav"}) {
        recognizer.startStreaming(AudioSource::system);
        recognizer.streamAudio(recording(name));
        EXPECT_EQ(recognizer.finish(), spoken(name));
        recognizer.configureVocabularyBoosting(VocabularyBoosting()); // the next one has no vocabulary
    }
    EXPECT_EQ(recognizer.volatileTranscript(), spoken("en-report.wav")) << "no later window has confirmed it";
}

#include "VantorAudio/AudioLanguageModel/LFM3AudioManager.h"

#include "Platform/System/Files.h"
#include "Platform/Tasks/Task.h"
#include "Tests/VantorAudio/ScriptedModel.h"
#include "VantorAudio/AudioLanguageModel/LFM3AudioError.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include <atomic>
#include <cmath>
#include <future>

using namespace vantor;
using platform::Float16;
using platform::MLModel;
using platform::MLMultiArray;
using scripted::features;
using scripted::float16;
using scripted::int32;
using Case = LFM3AudioError::Case;

namespace {

// In these tests, speech is a series of tones. The word for a tone is the number of the frequency band in
// which it is loudest, such as "42". The encoder finds the tones, and the decoder writes their words. Their
// inputs and outputs are named like those of the real networks.

constexpr int hidden = LFM3AudioConfig::hiddenSize, cacheLength = 1200;
constexpr int framesPerRow = 8, samplesPerRow = 1280; ///< the encoder returns a row for every 80 ms
constexpr int rowsPerLiveChunk = 12;                  ///< live sound is transcribed in chunks of 0.96 s
constexpr std::int32_t firstWord = 1000;      ///< token of the word "0", followed by those of the other words
constexpr std::int32_t turnEndToken = 125014; ///< with which the decoder asks for more sound

/// What a row stands for. The networks exchange rows of 2048 values, of which the tests' networks use only
/// the first two.
struct Row {
    enum Kind { other, sound, word, turnEnd } kind = other;
    /// For a word, the number that it says. For sound, the band of the tone that begins in this row, or 0 if
    /// no tone begins there.
    int band = 0;

    void writeTo(Float16* values) const {
        values[0] = Float16(float(kind));
        values[1] = Float16(float(band));
    }
    template<class Number>
    static Row readFrom(const Number* values) {
        return {Kind(int(values[0])), int(values[1])};
    }
};

/// Returns the band in which this frame is loudest, or 0 if the frame is silent.
int loudestBand(std::span<const float> mel, std::int64_t frames, std::int64_t frame) {
    const auto loudness = [&](int band) { return mel[std::size_t(band * frames + frame)]; };
    constexpr float quietestTone = 1; // silence is -2
    int loudest = 0;
    for (int band = 0; band < 128; ++band)
        if (loudness(band) > loudness(loudest)) loudest = band;
    return loudness(loudest) > quietestTone ? loudest : 0;
}

/// An encoder that returns this many rows per call, and tells in which of them a tone begins. Its state is
/// the latest tone, so a wrong state would omit or double a word. `beforeCall` may block or throw.
MLModel encoder(int rows, const std::function<void()>& beforeCall) {
    const int frames = framesPerRow * (1 + rows); // the first 8 are from the previous call
    constexpr int earlierRows = 31;               // which the encoder can still see
    scripted::Ports inputs{{"mel", {{1, 128, frames}, float16}},
                           {"m1", {{1, frames / 2}, float16}}, // which frames are sound, not padding
                           {"m2", {{1, frames / 4}, float16}}, // the same with half as many values
                           {"mask", {{1, rows, earlierRows + rows}, float16}}},
        outputs{{"emb", {{1, rows, hidden}, float16}}};
    for (const std::string state : {"conv", "k", "v"})
        inputs[state] = outputs[state + "_out"] = {{1}, float16};
    return {scripted::description(inputs, outputs),
            [=](const platform::MLFeatureProvider& input, const auto*, const auto&) {
                beforeCall();
                const std::vector<float> mel = input.multiArray("mel")->toFloats(),
                                         isSound = input.multiArray("m1")->toFloats();
                int latestBand = int(input.multiArray("conv")->toFloats()[0]);
                const MLMultiArray emb({1, rows, hidden}, float16), state({1}, float16), unused({1}, float16);
                for (int row = 0; row < rows; ++row) {
                    const int middleFrame = framesPerRow * (1 + row) + framesPerRow / 2;
                    const int band = loudestBand(mel, frames, middleFrame);
                    const bool continues = band == latestBand;
                    Row{Row::sound, continues ? 0 : band}.writeTo(emb.data<Float16>() + row * hidden);
                    // `isSound` has a value for every two frames: 1 for sound, and 0 for padding.
                    if (isSound[std::size_t(middleFrame / 2)] == 1) latestBand = band;
                }
                state.fill(latestBand);
                return features({{"emb", emb}, {"conv_out", state}, {"k_out", unused}, {"v_out", unused}});
            }};
}

/// A decoder that writes a word for each tone of the latest sound, and then ends its turn. It only sees those
/// rows of its cache that the mask shows. With `neverStops`, it repeats the word "0" instead.
MLModel decoder(int rows, const bool& neverStops) {
    return {scripted::description({{"x", {{1, rows, hidden}, float16}},
                                   {"mask_g", {{1, 1, rows, cacheLength}, float16}},
                                   {"write_pos", {{1}, int32}}},
                                  {{"h", {{1, rows, hidden}, float16}}},
                                  {{"cache", {{cacheLength, 2}, float16}}}),
            [=, &neverStops](const platform::MLFeatureProvider& input, const platform::MLState* state,
                             const auto&) {
                const MLMultiArray x = *input.multiArray("x"), masks = *input.multiArray("mask_g");
                float* const cache = state->multiArray("cache").data<float>();
                const int firstSlot = input.multiArray("write_pos")->toInts()[0];
                for (int row = 0; row < rows; ++row) // a slot of the cache stores a row's kind and band
                    for (int i = 0; i < 2; ++i)
                        cache[(firstSlot + row) * 2 + i] = x.data<Float16>()[row * hidden + i];
                const Float16* const lastMask = masks.data<Float16>() + (rows - 1) * cacheLength;
                std::vector<int> tones;    // bands of the latest sound
                std::size_t wordCount = 0; // words written since then
                Row previous;
                for (int slot = 0; slot < cacheLength; ++slot) {
                    if (lastMask[slot] != 0) continue; // only 0 means visible
                    const Row row = Row::readFrom(cache + slot * 2);
                    if (row.kind == Row::sound && previous.kind != Row::sound) {
                        tones.clear();
                        wordCount = 0;
                    }
                    if (row.kind == Row::sound && row.band > 0) tones.push_back(row.band); // 0: no new tone
                    if (row.kind == Row::word) ++wordCount;
                    previous = row;
                }
                const Row next = neverStops                 ? Row{Row::word, 0}
                                 : wordCount < tones.size() ? Row{Row::word, tones[wordCount]}
                                                            : Row{Row::turnEnd};
                const MLMultiArray h({1, rows, hidden}, float16);
                next.writeTo(h.data<Float16>() + (rows - 1) * hidden);
                return features({{"h", h}});
            }};
}

/// Turns the decoder's last row into a token: the end of the turn, or the word for a tone.
MLModel head() {
    return {scripted::description({{"h", {{1, 1, hidden}, float16}}},
                                  {{"topk_v", {{1, 1, 1}, float16}}, {"topk_i", {{1, 1, 1}, int32}}}),
            [](const platform::MLFeatureProvider& input, const auto*, const auto&) {
                const Row row = Row::readFrom(input.multiArray("h")->data<Float16>());
                const int token = row.kind == Row::turnEnd ? turnEndToken : firstWord + row.band;
                return features({{"topk_v", MLMultiArray({1, 1, 1}, float16)},
                                 {"topk_i", MLMultiArray::ofInts({1, 1, 1}, {token})}});
            }};
}

class LFM3AudioManagerTest : public testing::Test {
protected:
    const platform::TemporaryFolder folder;
    std::function<void()> beforeEncoding = [] {};
    int liveDecoderLoads = 0; ///< how often the decoder for live sound was loaded
    bool decoderNeverStops = false;
    LFM3AudioManager recognizer{models()};

    LFM3AudioModels models() {
        // The decoder exists for several numbers of rows per call (`q`). A live chunk is read in one call,
        // together with the token that ended the decoder's turn after the previous chunk.
        constexpr int liveRows = 1 + rowsPerLiveChunk;
        LFM3AudioPackConfig config{
            .hiddenSize = hidden,
            .vocabSize = 125'033,
            .headDim = 2,
            .cacheLen = cacheLength,
            .rope = {{"full", {}}, {"sliding", {}}},
            .stages = {{.package = "A",
                        .functions = {{.name = "single", .q = 1, .role = "decode"},
                                      {.name = "live", .q = liveRows, .role = "prefill"},
                                      {.name = "large", .q = 16, .role = "prefill"}}}},
            .prefill = {.buckets = {16, liveRows}, .padFirst = true},
        };
        const auto loadLiveDecoder = [this] {
            ++liveDecoderLoads;
            return decoder(liveRows, decoderNeverStops);
        };
        LFM3AudioModels models{.config = config,
                               .embedding = embedding(),
                               .tokenizer = tokenizer(),
                               .stages = {{"0:single", decoder(1, decoderNeverStops)},
                                          {"0:live", loadLiveDecoder},
                                          {"0:large", decoder(16, decoderNeverStops)}},
                               .head = head()};
        for (const int rows : {rowsPerLiveChunk, 96, 375}) // 375 rows are 30 s
            models.encoder.emplace(rows, encoder(rows, [this] { beforeEncoding(); }));
        return models;
    }

    /// Returns a tokenizer with a word for each band: token 1042 is " 42".
    LFM3AudioTokenizer tokenizer() const {
        std::string words;
        for (int band = 0; band < 128; ++band)
            words += fmt::format(R"({}"Ġ{}": {})", band ? ", " : "", band, firstWord + band);
        platform::files::write(
            folder / "tokenizer.json",
            R"({"model": {"vocab": {)" + words +
                R"(}}, "added_tokens": [{"content": "<|im_end|>", "id": 9, "special": true}]})");
        return LFM3AudioTokenizer(folder / "tokenizer.json");
    }

    /// Returns the table with the row of each token. Writes only those that the tests use, so its file takes
    /// up little of the disk.
    LFM3AudioEmbeddingTable embedding() const {
        const platform::Path path = folder / "rows.bin";
        constexpr int vocab = turnEndToken + 1;
        platform::File file(path, platform::File::Mode::create);
        file.truncate(std::uint64_t(vocab) * hidden * sizeof(Float16));
        const auto writeRow = [&](std::int32_t token, const Row& row) {
            Float16 values[2];
            row.writeTo(values);
            file.seek(std::uint64_t(token) * hidden * sizeof(Float16));
            file.write(values, sizeof values);
        };
        // The encoder distinguishes 128 frequency bands, and each band has a word.
        for (int band = 0; band < 128; ++band) writeRow(firstWord + band, {Row::word, band});
        writeRow(turnEndToken, {Row::turnEnd});
        file.close();
        EXPECT_THROW(LFM3AudioEmbeddingTable::mapped(path, vocab + 1, hidden), LFM3AudioError)
            << "the file is too small for another row";
        return LFM3AudioEmbeddingTable::mapped(path, vocab, hidden);
    }
};

/// A tone of 300 Hz times `pitch`. Its start and length are in rows of 80 ms.
struct Tone {
    int start, rows, pitch;
};
/// Returns silence of this length with the given tones.
std::vector<float> soundOf(int rows, const std::vector<Tone>& tones) {
    std::vector<float> sound(std::size_t(rows * samplesPerRow));
    for (const Tone& tone : tones)
        for (int i = tone.start * samplesPerRow; i < (tone.start + tone.rows) * samplesPerRow; ++i)
            sound[std::size_t(i)] = float(std::sin(2 * M_PI * 300 * tone.pitch * i / 16'000));
    return sound;
}
/// Returns just enough sound for a live chunk, with a tone. The chunk's last frames extend into one more row.
std::vector<float> chunkWithTone(int pitch) {
    return soundOf(rowsPerLiveChunk + 1, {{.start = 2, .rows = 2, .pitch = pitch}});
}
/// Returns the words for tones with these pitches: the numbers of the bands in which they are loudest.
std::string textOf(const std::vector<int>& pitches) {
    std::string text;
    for (const int pitch : pitches) {
        std::vector<float> sound = soundOf(1, {{.start = 0, .rows = 1, .pitch = pitch}});
        sound.resize(LFM3AudioLogMel::window); // a single frame
        const auto mel = LFM3AudioLogMel()(sound);
        text += fmt::format("{}{}", text.empty() ? "" : " ", loudestBand(mel.data, 1, 0));
    }
    return text;
}

std::optional<Case> failure(const std::function<void()>& operation) {
    try {
        operation();
    } catch (const LFM3AudioError& error) {
        return error.kind;
    }
    return std::nullopt;
}

/// Blocks one call of the encoder until the test releases it.
struct Pause {
    std::promise<void> reached, released;
    std::atomic<bool> isUsed = false;

    std::function<void()> hook() {
        return [this] {
            if (isUsed.exchange(true)) return;
            reached.set_value();
            released.get_future().wait();
        };
    }
};

} // namespace

TEST_F(LFM3AudioManagerTest, TranscribesARecording) {
    const auto result =
        recognizer.transcribe(soundOf(40, {{.start = 3, .rows = 2, .pitch = 4}, // rows of 80 ms
                                           {.start = 5, .rows = 4, .pitch = 7},
                                           {.start = 20, .rows = 1, .pitch = 4}}));
    EXPECT_EQ(result.text, textOf({4, 7, 4}));
    EXPECT_EQ(result.tokenCount, 3);
    EXPECT_DOUBLE_EQ(result.audioDuration, 40 * 0.08);
    EXPECT_GT(result.rtfx(), 0);
    EXPECT_EQ(LFM3AudioTranscription{}.rtfx(), 0);
    EXPECT_EQ(recognizer.transcribe(std::vector<float>()).text, "");
}

TEST_F(LFM3AudioManagerTest, JoinsThePiecesOfALongRecording) {
    // 900 rows are 72 s, which the recogniser divides into three pieces. The second one is silent.
    const std::vector<float> sound =
        soundOf(900, {{.start = 100, .rows = 9, .pitch = 2}, {.start = 890, .rows = 10, .pitch = 3}});
    EXPECT_EQ(recognizer.transcribe(sound, /*language=*/"French").text, textOf({2, 3}));
}

TEST_F(LFM3AudioManagerTest, ForgetsThePreviousRecording) {
    const std::vector<float> sound = soundOf(4, {{.start = 0, .rows = 4, .pitch = 3}});
    recognizer.transcribe(sound);
    EXPECT_EQ(recognizer.transcribe(sound).text, textOf({3})) << "a new tone, not the rest of the old one";
}

TEST_F(LFM3AudioManagerTest, TranscribesALongSession) {
    // 1250 rows of 80 ms are 100 s. That is more than the decoder can remember, so it regularly starts over.
    // Some of the tones continue from one chunk into the next.
    std::vector<Tone> tones;
    std::vector<int> pitches;
    for (int row = 10; row < 1240; row += 20) {
        pitches.push_back(row / 20 % 9 + 1);
        tones.push_back({.start = row, .rows = 5, .pitch = pitches.back()});
    }
    const std::vector<float> sound = soundOf(1250, tones);
    for (const std::size_t samplesPerCall : {1234, 100'000}) {
        recognizer.startLiveTranscription();
        std::string text;
        for (std::size_t start = 0; start < sound.size(); start += samplesPerCall) {
            const std::string longer = recognizer.appendLiveAudio(
                std::span(sound).subspan(start, std::min(samplesPerCall, sound.size() - start)));
            EXPECT_TRUE(longer.starts_with(text));
            text = longer;
            EXPECT_EQ(recognizer.liveTranscript(), text);
        }
        EXPECT_EQ(recognizer.finishLiveTranscription(), textOf(pitches));
        EXPECT_EQ(recognizer.liveTranscript(), "");
    }
}

TEST_F(LFM3AudioManagerTest, ReportsCallsAtTheWrongTime) {
    const std::vector<float> sound = chunkWithTone(5);
    for (int session = 0; session < 2; ++session) {
        recognizer.startLiveTranscription();
        EXPECT_EQ(liveDecoderLoads, 1) << "only the first session loads it";
        EXPECT_EQ(failure([&] { recognizer.startLiveTranscription(); }), Case::liveSessionActive);
        EXPECT_EQ(failure([&] { recognizer.transcribe(sound); }), Case::liveSessionActive);
        recognizer.finishLiveTranscription();
        EXPECT_EQ(failure([&] { recognizer.appendLiveAudio(sound); }), Case::noLiveSession);
        EXPECT_EQ(failure([&] { recognizer.finishLiveTranscription(); }), Case::noLiveSession);
    }
}

TEST_F(LFM3AudioManagerTest, TranscribesAnIncompleteChunkAtTheEnd) {
    recognizer.startLiveTranscription();
    constexpr int complete = 2 * rowsPerLiveChunk;
    const std::vector<float> sound = soundOf(complete + 1, {{.start = complete, .rows = 1, .pitch = 5}});
    EXPECT_EQ(recognizer.appendLiveAudio(sound), "");
    EXPECT_EQ(recognizer.finishLiveTranscription(), textOf({5}));
}

TEST_F(LFM3AudioManagerTest, SessionCanStartWhileARecordingIsTranscribed) {
    Pause pause;
    beforeEncoding = pause.hook();
    const std::vector<float> sound = soundOf(30, {{.start = 20, .rows = 10, .pitch = 5}}); // rows of 80 ms
    const platform::Task<std::string> running([&] { return recognizer.transcribe(sound).text; });
    pause.reached.get_future().wait();
    const platform::Task<std::optional<Case>> waiting(
        [&] { return failure([&] { recognizer.transcribe(sound); }); });
    waiting.waitFor(0.1); // time to get as far as it can
    recognizer.startLiveTranscription();
    pause.released.set_value();
    EXPECT_EQ(running.value(), textOf({5}));
    EXPECT_EQ(waiting.value(), Case::liveSessionActive);
    // The session begins with the tone with which the recording ended.
    recognizer.appendLiveAudio(soundOf(15, {{.start = 0, .rows = 15, .pitch = 5}}));
    EXPECT_EQ(recognizer.finishLiveTranscription(), textOf({5})) << "a new tone, not the rest of the old one";
}

TEST_F(LFM3AudioManagerTest, CancelledSessionStaysCancelled) {
    recognizer.startLiveTranscription();
    Pause pause;
    beforeEncoding = pause.hook();
    const std::vector<float> sound = soundOf(40, {{.start = 0, .rows = 40, .pitch = 5}}); // rows of 80 ms
    const auto append = [&] { return failure([&] { recognizer.appendLiveAudio(sound); }); };
    const platform::Task<std::optional<Case>> working(append);
    pause.reached.get_future().wait();
    const platform::Task<std::optional<Case>> waiting(append);
    waiting.waitFor(0.1); // time to get as far as it can
    recognizer.cancelLiveTranscription();
    EXPECT_EQ(recognizer.liveTranscript(), "");
    recognizer.startLiveTranscription();
    pause.released.set_value();
    EXPECT_EQ(working.value(), Case::noLiveSession);
    EXPECT_EQ(waiting.value(), Case::noLiveSession);
    EXPECT_EQ(recognizer.liveTranscript(), "");
    recognizer.appendLiveAudio(
        soundOf(30, {{.start = 0, .rows = 3, .pitch = 5}, {.start = 9, .rows = 3, .pitch = 6}}));
    EXPECT_EQ(recognizer.finishLiveTranscription(), textOf({5, 6}));
}

TEST_F(LFM3AudioManagerTest, SessionSurvivesAFailedAppendButNotAFailedFinish) {
    const auto fail = [] { throw LFM3AudioError::processingFailed("broken"); };
    const auto succeed = [] {};
    recognizer.startLiveTranscription();
    const std::string text = recognizer.appendLiveAudio(chunkWithTone(5));
    EXPECT_EQ(text, " " + textOf({5})) << "only the final text is trimmed";
    beforeEncoding = fail;
    EXPECT_EQ(failure([&] { recognizer.appendLiveAudio(chunkWithTone(6)); }), Case::processingFailed);
    EXPECT_EQ(recognizer.liveTranscript(), text);
    beforeEncoding = succeed;
    EXPECT_EQ(recognizer.appendLiveAudio(chunkWithTone(7)), " " + textOf({5, 7}));
    beforeEncoding = fail;
    EXPECT_EQ(failure([&] { recognizer.finishLiveTranscription(); }), Case::processingFailed);
    beforeEncoding = succeed;
    EXPECT_EQ(recognizer.transcribe(chunkWithTone(6)).text, textOf({6})) << "the session is over";
}

TEST_F(LFM3AudioManagerTest, SessionEndsEvenIfItsThreadWasCancelledBefore) {
    recognizer.startLiveTranscription();
    const platform::Cancellation cancelled;
    cancelled.cancel();
    {
        const platform::CancellationScope scope(cancelled);
        EXPECT_THROW(recognizer.finishLiveTranscription(), platform::CancellationError);
    }
    EXPECT_EQ(recognizer.transcribe(chunkWithTone(6)).text, textOf({6}));
}

TEST_F(LFM3AudioManagerTest, LimitsEndlessOutput) {
    decoderNeverStops = true; // it repeats the word "0"
    const auto countWords = [](const std::string& text) { return std::count(text.begin(), text.end(), '0'); };
    constexpr int maxPerRecording = 1024, maxPerChunk = 48, maxForLastChunk = 96;
    EXPECT_EQ(recognizer.transcribe(soundOf(12, {})).tokenCount, maxPerRecording);
    recognizer.startLiveTranscription();
    // Frames of sound overlap, so the last ones of a chunk extend into the row after it.
    const std::vector<float> twoChunks = soundOf(2 * rowsPerLiveChunk + 1, {});
    EXPECT_EQ(countWords(recognizer.appendLiveAudio(twoChunks)), 2 * maxPerChunk);
    EXPECT_EQ(countWords(recognizer.finishLiveTranscription()), 2 * maxPerChunk + maxForLastChunk);
}

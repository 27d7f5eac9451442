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
#include <numbers>

using namespace vantor;
using platform::Float16;
using platform::MLModel;
using platform::MLMultiArray;
using scripted::features;
using scripted::float16;
using scripted::int32;
using Case = LFM3AudioError::Case;

namespace {

constexpr int hidden = LFM3AudioConfig::hiddenSize, cacheLength = 1200;
constexpr int rowSamples = 1280; ///< of sound for one row of the encoder
constexpr std::int32_t firstWord = 1000, turnEnd = 125014;

int loudestBand(std::span<const float> mel, std::int64_t frames, std::int64_t frame) {
    int loudest = 0;
    for (int band = 0; band < 128; ++band)
        if (mel[std::size_t(band * frames + frame)] > mel[std::size_t(loudest * frames + frame)])
            loudest = band;
    return mel[std::size_t(loudest * frames + frame)] > 1 ? loudest : 0;
}

/// Reports where a tone begins. Its state is the previous tone: with a wrong state, a word is missing or
/// doubled. `beforeCall` may block or throw.
MLModel encoder(int rows, const std::function<void()>& beforeCall) {
    const int frames = 8 * (rows + 1);
    scripted::Ports inputs{{"mel", {{1, 128, frames}, float16}},
                           {"m1", {{1, frames / 2}, float16}},
                           {"m2", {{1, frames / 4}, float16}},
                           {"mask", {{1, rows, rows + 31}, float16}}},
        outputs{{"emb", {{1, rows, hidden}, float16}}};
    for (const std::string state : {"conv", "k", "v"})
        inputs[state] = outputs[state + "_out"] = {{1}, float16};
    return {scripted::description(inputs, outputs),
            [=](const platform::MLFeatureProvider& input, const auto*, const auto&) {
                beforeCall();
                const std::vector<float> mel = input.multiArray("mel")->toFloats(),
                                         isSound = input.multiArray("m1")->toFloats();
                int before = int(input.multiArray("conv")->toFloats()[0]);
                const MLMultiArray emb({1, rows, hidden}, float16), none({1}, float16), state = none.copy();
                for (int row = 0; row < rows; ++row) {
                    const int band = loudestBand(mel, frames, 8 + 8 * row + 4);
                    emb.data<Float16>()[row * hidden] = -1; // sound
                    emb.data<Float16>()[row * hidden + 1] = Float16(float(band == before ? 0 : band));
                    if (isSound[std::size_t(4 * row + 6)] == 1) before = band;
                }
                state.fill(before);
                return features({{"emb", emb}, {"conv_out", state}, {"k_out", none}, {"v_out", none}});
            }};
}

/// After sound, returns a word for each tone that it hasn't named yet, then ends its turn. It only knows the
/// slots that the mask shows. With `isEndless` it never stops.
MLModel decoder(int q, const bool& isEndless) {
    return {scripted::description({{"x", {{1, q, hidden}, float16}},
                                   {"mask_g", {{1, 1, q, cacheLength}, float16}},
                                   {"write_pos", {{1}, int32}}},
                                  {{"h", {{1, q, hidden}, float16}}},
                                  {{"cache", {{cacheLength, 2}, float16}}}),
            [=, &isEndless](const platform::MLFeatureProvider& input, const platform::MLState* state,
                            const auto&) {
                const MLMultiArray x = *input.multiArray("x"), masks = *input.multiArray("mask_g");
                float* const cache = state->multiArray("cache").data<float>();
                const int first = input.multiArray("write_pos")->toInts()[0];
                for (int row = 0; row < q; ++row)
                    for (int i = 0; i < 2; ++i)
                        cache[(first + row) * 2 + i] = x.data<Float16>()[row * hidden + i];
                const Float16* const mask = masks.data<Float16>() + (q - 1) * cacheLength;
                std::vector<int> heard;
                std::size_t wordCount = 0;
                bool wasSound = false;
                for (int slot = 0; slot < cacheLength; ++slot) {
                    if (mask[slot] != 0) continue;
                    const float* const row = cache + slot * 2;
                    const bool isSound = row[0] == -1;
                    if (isSound && !wasSound) {
                        heard.clear();
                        wordCount = 0;
                    }
                    wasSound = isSound;
                    if (isSound && row[1] > 0) heard.push_back(int(row[1]));
                    if (row[0] == 1) ++wordCount; // the thousands digit of a word
                }
                const int next = isEndless                  ? firstWord
                                 : wordCount < heard.size() ? firstWord + heard[wordCount]
                                                            : turnEnd;
                const MLMultiArray h({1, q, hidden}, float16);
                h.data<Float16>()[(q - 1) * hidden] = Float16(float(next / 1000));
                h.data<Float16>()[(q - 1) * hidden + 1] = Float16(float(next % 1000));
                return features({{"h", h}});
            }};
}

MLModel head() {
    return {scripted::description({{"h", {{1, 1, hidden}, float16}}},
                                  {{"topk_v", {{1, 1, 1}, float16}}, {"topk_i", {{1, 1, 1}, int32}}}),
            [](const platform::MLFeatureProvider& input, const auto*, const auto&) {
                const Float16* const h = input.multiArray("h")->data<Float16>();
                return features(
                    {{"topk_v", MLMultiArray({1, 1, 1}, float16)},
                     {"topk_i", MLMultiArray::ofInts({1, 1, 1}, {int(h[0]) * 1000 + int(h[1])})}});
            }};
}

class LFM3AudioManagerTest : public testing::Test {
protected:
    const platform::TemporaryFolder folder;
    std::function<void()> beforeEncoding = [] {};
    int preparations = 0;
    bool isEndless = false;
    LFM3AudioManager recognizer{models()};

    LFM3AudioModels models() {
        LFM3AudioPackConfig config{
            .hiddenSize = hidden,
            .vocabSize = 125'033,
            .headDim = 2,
            .cacheLen = cacheLength,
            .rope = {{"full", {}}, {"sliding", {}}},
            .stages = {{"A",
                        {{"d", 1, {}, "decode"}, {"p13", 13, {}, "prefill"}, {"p16", 16, {}, "prefill"}}}},
            .prefill = {{16, 13}, true},
        };
        const auto encoderOf = [this](int rows) {
            return std::pair(rows, encoder(rows, [this] { beforeEncoding(); }));
        };
        return {.config = config,
                .embedding = embedding(),
                .tokenizer = tokenizer(),
                .stages = {{"0:d", decoder(1, isEndless)},
                           {"0:p13", [this] { return ++preparations, decoder(13, isEndless); }},
                           {"0:p16", decoder(16, isEndless)}},
                .head = head(),
                .encoder = {encoderOf(12), encoderOf(96), encoderOf(375)}};
    }

    /// Word 42 is " 42".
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

    /// The row of token 1042 is 1, 42, 0, ... The file consists almost entirely of holes.
    LFM3AudioEmbeddingTable embedding() const {
        const platform::Path path = folder / "rows.bin";
        constexpr int vocab = turnEnd + 1;
        platform::File file(path, platform::File::Mode::create);
        file.truncate(std::uint64_t(vocab) * hidden * sizeof(Float16));
        const auto write = [&](std::int32_t id) {
            const Float16 row[]{Float16(float(id / 1000)), Float16(float(id % 1000))};
            file.seek(std::uint64_t(id) * hidden * sizeof(Float16));
            file.write(row, sizeof row);
        };
        for (int band = 0; band < 128; ++band) write(firstWord + band);
        write(turnEnd);
        file.close();
        EXPECT_THROW(LFM3AudioEmbeddingTable::mapped(path, vocab + 1, hidden), LFM3AudioError);
        return LFM3AudioEmbeddingTable::mapped(path, vocab, hidden);
    }
};

/// A tone of 300 Hz times `pitch`, with its first row of the encoder and its length in rows.
struct Tone {
    int row, rows, pitch;
};
std::vector<float> soundOf(int rows, const std::vector<Tone>& tones) {
    std::vector<float> sound(std::size_t(rows * rowSamples));
    for (const Tone& tone : tones)
        for (int i = tone.row * rowSamples; i < (tone.row + tone.rows) * rowSamples; ++i)
            sound[std::size_t(i)] =
                std::sin(2 * std::numbers::pi_v<float> * 300 * float(tone.pitch) * float(i % 160) / 16'000);
    return sound;
}
std::string textOf(const std::vector<int>& pitches) {
    std::string text;
    for (const int pitch : pitches) {
        std::vector<float> sound = soundOf(1, {{0, 1, pitch}});
        sound.resize(400);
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

TEST_F(LFM3AudioManagerTest, TranscribesRecordingsOfAnyLength) {
    const auto brief = recognizer.transcribe(soundOf(40, {{3, 2, 4}, {5, 4, 7}, {20, 1, 4}}));
    EXPECT_EQ(brief.text, textOf({4, 7, 4}));
    EXPECT_EQ(brief.tokenCount, 3);
    EXPECT_DOUBLE_EQ(brief.audioDuration, 3.2);
    EXPECT_GT(brief.rtfx(), 0);
    EXPECT_EQ(LFM3AudioTranscription{}.rtfx(), 0);
    // 72 s are three pieces, the second one silent. The next recording begins with this one's last tone.
    EXPECT_EQ(recognizer.transcribe(soundOf(900, {{100, 9, 2}, {890, 10, 3}}), "French").text,
              textOf({2, 3}));
    EXPECT_EQ(recognizer.transcribe(soundOf(4, {{0, 4, 3}})).text, textOf({3}));
    EXPECT_EQ(recognizer.transcribe(std::vector<float>()).text, "");
}

TEST_F(LFM3AudioManagerTest, LiveSessionMatchesARecording) {
    // 100 s are more than the decoder can hold, so it starts over after 31 chunks of 12 rows. Some tones
    // continue from one chunk into the next.
    std::vector<Tone> tones;
    std::vector<int> pitches;
    for (int row = 10; row < 1240; row += 20) {
        pitches.push_back(row / 20 % 9 + 1);
        tones.push_back({row, 5, pitches.back()});
    }
    const std::vector<float> sound = soundOf(1250, tones);
    for (const std::size_t piece : {1234, 100'000}) {
        recognizer.startLiveTranscription();
        EXPECT_EQ(preparations, 1);
        EXPECT_EQ(failure([&] { recognizer.startLiveTranscription(); }), Case::liveSessionActive);
        EXPECT_EQ(failure([&] { recognizer.transcribe(sound); }), Case::liveSessionActive);
        std::string text;
        for (std::size_t start = 0; start < sound.size(); start += piece) {
            const std::string longer = recognizer.appendLiveAudio(
                std::span(sound).subspan(start, std::min(piece, sound.size() - start)));
            EXPECT_TRUE(longer.starts_with(text));
            text = longer;
            EXPECT_EQ(recognizer.liveTranscript(), text);
        }
        EXPECT_EQ(recognizer.finishLiveTranscription(), textOf(pitches));
        EXPECT_EQ(recognizer.liveTranscript(), "");
        EXPECT_EQ(failure([&] { recognizer.appendLiveAudio(sound); }), Case::noLiveSession);
        EXPECT_EQ(failure([&] { recognizer.finishLiveTranscription(); }), Case::noLiveSession);
    }
    // Two chunks, then a single row with a tone.
    recognizer.startLiveTranscription();
    EXPECT_EQ(recognizer.appendLiveAudio(soundOf(25, {{24, 1, 5}})), "");
    EXPECT_EQ(recognizer.finishLiveTranscription(), textOf({5}));
}

TEST_F(LFM3AudioManagerTest, SessionCanStartDuringARecording) {
    Pause pause;
    beforeEncoding = pause.hook();
    const std::vector<float> sound = soundOf(30, {{20, 10, 5}});
    const platform::Task<std::string> running([&] { return recognizer.transcribe(sound).text; });
    pause.reached.get_future().wait();
    const platform::Task<std::optional<Case>> waiting(
        [&] { return failure([&] { recognizer.transcribe(sound); }); });
    waiting.waitFor(0.1); // time to get as far as it can
    recognizer.startLiveTranscription();
    pause.released.set_value();
    EXPECT_EQ(running.value(), textOf({5}));
    EXPECT_EQ(waiting.value(), Case::liveSessionActive);
    // The session begins with the tone that the recording ended with.
    recognizer.appendLiveAudio(soundOf(15, {{0, 15, 5}}));
    EXPECT_EQ(recognizer.finishLiveTranscription(), textOf({5}));
}

TEST_F(LFM3AudioManagerTest, CancelledSessionStaysCancelled) {
    recognizer.startLiveTranscription();
    Pause pause;
    beforeEncoding = pause.hook();
    const std::vector<float> sound = soundOf(40, {{0, 40, 5}});
    const auto append = [&] { return failure([&] { recognizer.appendLiveAudio(sound); }); };
    const platform::Task<std::optional<Case>> working(append);
    pause.reached.get_future().wait();
    const platform::Task<std::optional<Case>> waiting(append);
    waiting.waitFor(0.1);
    recognizer.cancelLiveTranscription();
    EXPECT_EQ(recognizer.liveTranscript(), "");
    recognizer.startLiveTranscription();
    pause.released.set_value();
    EXPECT_EQ(working.value(), Case::noLiveSession);
    EXPECT_EQ(waiting.value(), Case::noLiveSession);
    EXPECT_EQ(recognizer.liveTranscript(), "");
    recognizer.appendLiveAudio(soundOf(30, {{0, 3, 5}, {9, 3, 6}}));
    EXPECT_EQ(recognizer.finishLiveTranscription(), textOf({5, 6}));
}

TEST_F(LFM3AudioManagerTest, SessionSurvivesAFailedPushButNotAFailedFinish) {
    recognizer.startLiveTranscription();
    const std::string text = recognizer.appendLiveAudio(soundOf(13, {{2, 2, 5}}));
    EXPECT_EQ(text, " " + textOf({5}));
    beforeEncoding = [] { throw LFM3AudioError::processingFailed("broken"); };
    EXPECT_EQ(failure([&] { recognizer.appendLiveAudio(soundOf(13, {{2, 2, 6}})); }), Case::processingFailed);
    EXPECT_EQ(recognizer.liveTranscript(), text);
    beforeEncoding = [] {};
    EXPECT_EQ(recognizer.appendLiveAudio(soundOf(13, {{2, 2, 7}})), " " + textOf({5, 7}));
    beforeEncoding = [] { throw LFM3AudioError::processingFailed("broken"); };
    EXPECT_EQ(failure([&] { recognizer.finishLiveTranscription(); }), Case::processingFailed);
    beforeEncoding = [] {};
    EXPECT_EQ(recognizer.transcribe(soundOf(5, {{1, 2, 6}})).text, textOf({6}));
    // The session ends even if the call that finishes it was cancelled before it began.
    recognizer.startLiveTranscription();
    const platform::Cancellation cancelled;
    cancelled.cancel();
    {
        const platform::CancellationScope scope(cancelled);
        EXPECT_THROW(recognizer.finishLiveTranscription(), platform::CancellationError);
    }
    EXPECT_EQ(recognizer.transcribe(soundOf(5, {{1, 2, 6}})).text, textOf({6}));
}

TEST_F(LFM3AudioManagerTest, LimitsEndlessOutput) {
    isEndless = true;
    EXPECT_EQ(recognizer.transcribe(soundOf(12, {})).tokenCount, 1024);
    const auto words = [](const std::string& text) { return std::count(text.begin(), text.end(), '0'); };
    recognizer.startLiveTranscription();
    EXPECT_EQ(words(recognizer.appendLiveAudio(soundOf(25, {}))), 2 * 48);
    EXPECT_EQ(words(recognizer.finishLiveTranscription()), 2 * 48 + 96);
}

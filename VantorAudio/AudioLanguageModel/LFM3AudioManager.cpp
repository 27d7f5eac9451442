#include "VantorAudio/AudioLanguageModel/LFM3AudioManager.h"

#include "Platform/System/Date.h"
#include "Platform/Text/WhiteSpace.h"
#include "VantorAudio/AudioLanguageModel/LFM3AudioError.h"
#include "VantorAudio/Foundation/AudioConverter.h"

#include <array>
#include <utility>

namespace vantor {

using LFM3AudioConfig::contains;
using platform::Float16;
namespace Token = LFM3AudioConfig::Token;

namespace {

constexpr auto livePrompt =
    "<|startoftext|><|im_start|>system\nPerform live ASR.<|im_end|>\n<|im_start|>assistant\n";

constexpr std::int32_t turnEnd = 125014; ///< token with which the model asks for more audio
/// After any of these tokens, the transcript of a live session is complete.
constexpr std::array<std::int32_t, 3> transcriptEnds{124895, 124899, 124900};
/// Control tokens that the model must not choose, because they don't belong in a transcript.
constexpr std::array<std::int32_t, 4> forbiddenTokens{125012, 125015, 125031, 125032};
/// The same for live chunks before the last one. Here, the control token 125016 is forbidden, too, and so are
/// 124895 and 124900, because the transcript isn't complete yet. 124899 is allowed, but ends nothing.
constexpr std::array<std::int32_t, 7> forbiddenLive{124895, 124900, 125012, 125015, 125016, 125031, 125032};

/// Limits for the number of tokens, in case the model repeats itself without end.
constexpr std::size_t maxSegmentTokens = 1024; ///< for a piece of a recording
constexpr int maxChunkTokens = 48;             ///< for a live chunk
constexpr int maxFinalTokens = 96;             ///< for the last live chunk
constexpr std::int64_t chunkFrames = 96;       ///< frames per live chunk, 0.96 s
constexpr int rowsPerLiveChunk = 13; ///< rows that the model reads: 12 for the audio, and one for `turnEnd`
constexpr int contextChunks = 31; ///< after this many chunks (30 s), the model forgets them and starts over

/// Appends a placeholder to `ids` for each row of audio. `audioRows` contains the values of all rows.
std::vector<std::int32_t> withAudioPlaceholders(std::vector<std::int32_t> ids,
                                                const std::vector<Float16>& audioRows) {
    const std::size_t rowCount = audioRows.size() / LFM3AudioConfig::hiddenSize;
    ids.insert(ids.end(), rowCount, Token::audio);
    return ids;
}

std::string trimmed(const std::string& text) {
    return std::string(platform::text::trimmed(text, platform::text::Space::blanksAndBreaks));
}

} // namespace

LFM3AudioManager::LFM3AudioManager(const LFM3AudioModels& models)
    : backend_(models.backend),
      includesSpeech_(models.includesSpeech),
      languageModel_(models.config, models.embedding, models.stages, models.head),
      tokenizer_(models.tokenizer),
      encoder_(models.encoder),
      livePrompt_(tokenizer_.encode(livePrompt)) {}

LFM3AudioTranscription LFM3AudioManager::transcribe(std::span<const float> samples,
                                                    const std::optional<std::string>& language) {
    requireNoSession();
    const platform::OperationGate::Turn turn(gate_);
    requireNoSession(); // one may have started during the wait
    const double start = platform::clocks::steadySeconds();
    LFM3AudioTranscription result;
    std::vector<std::string> texts;
    for (const std::span<const float> piece : LFM3AudioConfig::splitLongAudio(samples)) {
        const std::vector<std::int32_t> ids = transcribeSegment(piece, language);
        result.tokenCount += int(ids.size());
        if (std::string text = trimmed(textOf(ids)); !text.empty()) texts.push_back(std::move(text));
    }
    result.text = platform::text::joined(texts, " ");
    result.audioDuration = double(samples.size()) / LFM3AudioConfig::sampleRate;
    result.processingTime = platform::clocks::steadySeconds() - start;
    return result;
}

LFM3AudioTranscription LFM3AudioManager::transcribe(const platform::Path& file,
                                                    const std::optional<std::string>& language) {
    return transcribe(AudioConverter().resampleAudioFile(file), language);
}

std::int32_t LFM3AudioManager::nextToken(const LFM3AudioRows& rows, std::span<const std::int32_t> suppress) {
    return languageModel_.feed(rows, lfm3AudioWant::NextToken{suppress}).token;
}

std::vector<std::int32_t> LFM3AudioManager::transcribeSegment(std::span<const float> samples,
                                                              const std::optional<std::string>& language) {
    const std::vector<Float16> audioRows = encoder_.encode(mel_(samples));
    const auto [prefix, suffix] = LFM3AudioConfig::asrPrompt(language);
    std::vector<std::int32_t> prompt = withAudioPlaceholders(tokenizer_.encode(prefix), audioRows);
    const std::vector<std::int32_t> suffixIds = tokenizer_.encode(suffix);
    prompt.insert(prompt.end(), suffixIds.begin(), suffixIds.end());

    languageModel_.reset();
    std::int32_t token = nextToken(LFM3AudioRows::mixed(prompt, audioRows, Token::audio), forbiddenTokens);
    std::vector<std::int32_t> ids;
    while (!contains(Token::eos, token) && ids.size() < maxSegmentTokens) {
        ids.push_back(token);
        token = nextToken(LFM3AudioRows::tokens({&token, 1}), forbiddenTokens);
    }
    return ids;
}

void LFM3AudioManager::requireNoSession() const {
    if (currentSession() != 0) throw LFM3AudioError::liveSessionActive();
}

std::int64_t LFM3AudioManager::currentSession() const {
    const std::lock_guard lock(mutex_);
    return live_ ? live_->session : 0;
}

LFM3AudioManager::LiveState LFM3AudioManager::liveState(std::int64_t session) const {
    const std::lock_guard lock(mutex_);
    if (!live_ || live_->session != session) throw LFM3AudioError::noLiveSession();
    return *live_;
}

LFM3AudioManager::LiveState LFM3AudioManager::replaceLiveState(std::int64_t session,
                                                               std::optional<LiveState> newState) {
    const std::lock_guard lock(mutex_);
    if (!live_ || live_->session != session) throw LFM3AudioError::noLiveSession();
    return *std::exchange(live_, std::move(newState));
}

void LFM3AudioManager::endSession(std::int64_t session) {
    const std::lock_guard lock(mutex_);
    if (live_ && live_->session == session) live_.reset();
}

void LFM3AudioManager::startLiveTranscription() {
    std::int64_t session = 0;
    {
        const std::lock_guard lock(mutex_);
        if (live_) throw LFM3AudioError::liveSessionActive();
        session = ++lastSession_;
        live_.emplace(LiveState{session, LFM3AudioMelStream(mel_)});
    }
    try {
        languageModel_.prepare(rowsPerLiveChunk); // loads the networks that read a whole chunk
    } catch (...) {
        endSession(session);
        throw;
    }
}

void LFM3AudioManager::cancelLiveTranscription() {
    const std::lock_guard lock(mutex_);
    live_.reset();
}

std::string LFM3AudioManager::textOf(std::span<const std::int32_t> tokens) const {
    return tokenizer_.decode(tokens, /*skipSpecial=*/true);
}

std::string LFM3AudioManager::appendLiveAudio(std::span<const float> samples) {
    const std::int64_t session = currentSession(); // this audio belongs to it
    const platform::OperationGate::Turn turn(gate_);
    LiveState state = liveState(session);
    state.melBuffer.append(state.melStream.push(samples, /*isFinal=*/false));
    const LFM3AudioMelBuffer mel = std::exchange(state.melBuffer, {});
    std::int64_t done = 0;
    for (; mel.frames - done >= chunkFrames; done += chunkFrames) {
        transcribeLiveChunk(mel.columns(done, done + chunkFrames), /*isFinal=*/false, state);
        liveState(session); // throws if the session was cancelled
    }
    state.melBuffer = mel.columns(done, mel.frames);
    const std::string transcript = textOf(state.tokens);
    replaceLiveState(session, std::move(state));
    return transcript;
}

std::string LFM3AudioManager::finishLiveTranscription() {
    const std::int64_t session = currentSession();
    std::optional<platform::OperationGate::Turn> turn;
    try {
        turn.emplace(gate_);
    } catch (const platform::CancellationError&) {
        endSession(session); // otherwise no new session could ever start
        throw;
    }
    LiveState state = replaceLiveState(session, std::nullopt); // ends the session
    state.melBuffer.append(state.melStream.push({}, /*isFinal=*/true));
    const LFM3AudioMelBuffer& mel = state.melBuffer;
    std::int64_t done = 0;
    for (; mel.frames - done > chunkFrames; done += chunkFrames)
        transcribeLiveChunk(mel.columns(done, done + chunkFrames), /*isFinal=*/false, state);
    transcribeLiveChunk(mel.columns(done, mel.frames), /*isFinal=*/true, state);
    return trimmed(textOf(state.tokens));
}

std::string LFM3AudioManager::liveTranscript() const {
    std::vector<std::int32_t> tokens;
    {
        const std::lock_guard lock(mutex_);
        if (live_) tokens = live_->tokens;
    }
    return textOf(tokens);
}

void LFM3AudioManager::transcribeLiveChunk(const LFM3AudioMelBuffer& mel, bool isFinal, LiveState& state) {
    if (state.chunks == 0) encoder_.resetState(); // it may still remember other audio
    std::vector<Float16> audioRows;
    encoder_.run(state.planner.push(mel, isFinal), LFM3AudioCoreMLEncoder::liveTokensPerCall, audioRows);
    // Begins with the prompt, and regularly starts over, because the decoder's cache is limited.
    if (state.chunks % contextChunks == 0) {
        languageModel_.reset();
        state.pendingIds = livePrompt_;
    }
    ++state.chunks;
    const std::vector<std::int32_t> ids =
        withAudioPlaceholders(std::exchange(state.pendingIds, {}), audioRows);
    if (ids.empty()) return;
    const std::span<const std::int32_t> suppress =
        isFinal ? std::span<const std::int32_t>(Token::placeholders) : forbiddenLive;
    const int maxTokens = isFinal ? maxFinalTokens : maxChunkTokens;
    std::int32_t token = nextToken(LFM3AudioRows::mixed(ids, audioRows, Token::audio), suppress);
    for (int count = 0; token != turnEnd && count < maxTokens; ++count) {
        if (isFinal && contains(transcriptEnds, token)) return; // only the last chunk can end the transcript
        state.tokens.push_back(token);
        token = nextToken(LFM3AudioRows::tokens({&token, 1}), suppress);
    }
    if (!isFinal) state.pendingIds = {turnEnd}; // ends this answer before the next audio
}

} // namespace vantor

#pragma once

#include <functional>
#include <string>
#include <vector>

namespace platform {
class AVAudioPCMBuffer;
}

namespace vantor {

/// Transcribes live sound while it arrives.
///
/// Thread-safe. `appendAudio`, `getPartialTranscript` and `setPartialTranscriptCallback` return at once, even
/// while another call decodes, and may be called from the callback. The other calls wait for each other, and
/// throw std::logic_error if the callback calls them. While models load, only other loads wait: the old
/// models are used until the new ones are complete.
class StreamingAsrManager {
public:
    using PartialTranscriptCallback = std::function<void(const std::string& text)>;

    virtual ~StreamingAsrManager() = default;

    /// Returns the model and chunk length for display.
    virtual std::string displayName() const = 0;

    /// Loads the recogniser's models, downloading them first if necessary.
    virtual void loadModels() = 0;
    /// Buffers sound of any format for the next processing.
    virtual void appendAudio(const platform::AVAudioPCMBuffer& buffer) = 0;
    /// Decodes every complete chunk.
    virtual void processBufferedAudio() = 0;
    /// Decodes the rest of the sound and returns the whole text. Call `reset` before the next stream.
    virtual std::string finish() = 0;
    /// Begins a new stream with the same models.
    virtual void reset() = 0;
    /// Releases the models, and discards sound and text. A running `loadModels` ends with CancellationError.
    /// Throws only if it is called from the transcript's callback, see below.
    virtual void cleanup() = 0;

    /// Sets the callback that gets the text so far whenever it has changed, on the decoding thread. Replaces
    /// the previous callback.
    virtual void setPartialTranscriptCallback(PartialTranscriptCallback callback) = 0;
    virtual std::string getPartialTranscript() const = 0;
};

/// The next three classes are optional features of live recognisers. Use dynamic_cast to find out whether a
/// recogniser has one. This one reports when each token began.
class StreamingAsrTokenTimestampProvider {
public:
    virtual ~StreamingAsrTokenTimestampProvider() = default;
    virtual std::vector<int> getTokenTimestampsMs() const = 0;
};
/// Reports the tokens as the vocabulary writes them, such as "▁the".
class StreamingAsrRawTokenProvider {
public:
    virtual ~StreamingAsrRawTokenProvider() = default;
    virtual std::vector<std::string> getRawTokenStrings() const = 0;
};
/// Reports when utterances ended (EOU, the end of an utterance).
class StreamingAsrEouProvider {
public:
    virtual ~StreamingAsrEouProvider() = default;
    virtual std::vector<int> getEouTimestampsMs() const = 0;
};

} // namespace vantor

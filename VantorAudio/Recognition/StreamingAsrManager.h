#pragma once

#include <functional>
#include <string>
#include <vector>

namespace platform {
class AVAudioPCMBuffer;
}

namespace vantor {

/// A recogniser that is fed live sound and whose text grows meanwhile.
///
/// Any thread may call it. `appendAudio`, `getPartialTranscript` and `setPartialTranscriptCallback` return at
/// once, also while another call decodes and from within the callback; the other calls wait for each other,
/// and throw std::logic_error there. But nobody waits for models that are being loaded: the old ones serve
/// until the new ones are whole.
class StreamingAsrManager {
public:
    using PartialTranscriptCallback = std::function<void(const std::string& text)>;

    virtual ~StreamingAsrManager() = default;

    /// Model and chunk length, for people.
    virtual std::string displayName() const = 0;

    /// Loads the models that belong to the recogniser, fetching them first if need be.
    virtual void loadModels() = 0;
    /// Keeps sound of any format for the next processing.
    virtual void appendAudio(const platform::AVAudioPCMBuffer& buffer) = 0;
    /// Decodes every complete chunk.
    virtual void processBufferedAudio() = 0;
    /// Decodes the rest too, and gives the whole text.
    virtual std::string finish() = 0;
    /// Begins a new stream with the same models.
    virtual void reset() = 0;
    /// Lets go of the models and everything else, and ends `loadModels` with CancellationError. Never throws.
    virtual void cleanup() = 0;

    /// Gets the text so far each time it has changed, on the thread that decodes. Takes the place of the
    /// callback before.
    virtual void setPartialTranscriptCallback(PartialTranscriptCallback callback) = 0;
    virtual std::string getPartialTranscript() const = 0;
};

/// What only some live recognisers tell: ask for it with dynamic_cast. One entry a token, in their order.
class StreamingAsrTokenTimestampProvider {
public:
    virtual ~StreamingAsrTokenTimestampProvider() = default;
    virtual std::vector<int> getTokenTimestampsMs() const = 0; ///< when each began
};
class StreamingAsrRawTokenProvider {
public:
    virtual ~StreamingAsrRawTokenProvider() = default;
    virtual std::vector<std::string> getRawTokenStrings() const = 0; ///< pieces of the vocabulary
};
/// When the speaker was done, each time.
class StreamingAsrEouProvider {
public:
    virtual ~StreamingAsrEouProvider() = default;
    virtual std::vector<int> getEouTimestampsMs() const = 0;
};

} // namespace vantor

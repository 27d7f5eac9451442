#pragma once

#include "Platform/Models/MLModel.h"
#include "Platform/System/Error.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace vantor {

/// One of the decoder's networks lacks an output.
class RnntDecoderError : public platform::Error {
public:
    explicit RnntDecoderError(std::string missingOutput)
        : Error("RNNT decoder missing expected output: " + missingOutput),
          missingOutput(std::move(missingOutput)) {}
    std::string missingOutput;
};

/// Reads an encoder's frames with a transducer that gives one token a step, always the likeliest. The
/// prediction network knows the tokens so far, the joint network hears a frame with it. A fused one does the
/// work of both.
///
/// It remembers nothing: what is carried from one stretch of frames to the next is the caller's. Any thread.
class RnntDecoder {
public:
    struct Networks {
        platform::MLModel decoder, joint;
        std::optional<platform::MLModel> fused = {}; ///< used in place of both
    };
    /// What the networks call things.
    struct Names {
        const char* token = "targets";
        const char* tokenLength = "target_length";
        const char* encoderStep = "encoder_step";
        const char* decoderStep = "decoder_step";
        const char* decoderOutput = "decoder";
        const char* choice = "token_id"; ///< a token, or the score of each one
        bool choiceIsScores = false;
        bool firstDecoderStep = false; ///< counts when the prediction network gives several; else the last
    };
    /// The text of an ASRError `processingFailed` when a network lacks an output. Without one, it is an
    /// RnntDecoderError.
    struct Failures {
        const char *decoder = nullptr, *joint = nullptr, *fused = nullptr;
    };
    struct Settings {
        int blankId = 0;
        int maxSymbolsPerFrame = 10;
        std::optional<int> endOfUtteranceId = {}; ///< ends decoding, and is no token itself
        std::int64_t layers = 2, hiddenSize = 640;
        Names names = {};
        Failures failures = {};
    };
    /// The networks' files, for messages.
    struct Files {
        std::string decoder, joint, fused = {};
    };
    /// Refuses networks that can't work with each other or with these settings, as `requireInput` does.
    /// `frames` is what the encoder calls its output.
    static void requireFitting(const Networks& networks, const Settings& settings, const Files& files,
                               const platform::MLModel& encoder, const std::string& frames);
    RnntDecoder(Networks networks, const Settings& settings)
        : networks_(std::move(networks)), settings_(settings) {}

    /// The last token, and the prediction network's memory from before it.
    struct State {
        int lastToken;
        platform::MLMultiArray hidden, cell; ///< never changed in place
    };
    State initialState() const;

    struct Emission {
        int token = 0;
        std::int64_t frame = 0;
        float probability = 0; ///< 0 where the network doesn't tell it
        bool operator==(const Emission&) const = default;
    };
    struct Result {
        std::vector<Emission> emissions;
        State state;
        bool endOfUtterance = false; ///< the frames behind it weren't read
    };
    /// Reads the frames from `first` up to `end` of [1, width, frames], or as many as there are.
    Result decode(const platform::MLMultiArray& encoded, std::int64_t first, std::int64_t end,
                  const State& state) const;

private:
    const Networks networks_;
    const Settings settings_;
};

} // namespace vantor

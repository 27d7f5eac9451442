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

/// Turns an encoder's frames into tokens with a transducer, always taking the likeliest one. The prediction
/// network follows the tokens so far; the joint network combines its output with a frame. A fused network
/// does the work of both.
///
/// Stateless and thread-safe: the caller keeps the state between two stretches of frames.
class RnntDecoder {
public:
    struct Networks {
        platform::MLModel decoder, joint;
        std::optional<platform::MLModel> fused = {}; ///< used in place of both
    };
    /// The names of the networks' inputs and outputs.
    struct Names {
        const char* token = "targets";
        const char* tokenLength = "target_length";
        const char* encoderStep = "encoder_step";
        const char* decoderStep = "decoder_step";
        const char* decoderOutput = "decoder";
        const char* jointOutput = "token_id"; ///< a token, or the scores of all tokens
        bool jointReturnsScores = false;
        bool usesFirstDecoderStep = false; ///< instead of the last, if the decoder returns several
    };
    /// The messages of ASRError `processingFailed` if a network lacks an output. If a message is null,
    /// RnntDecoderError is thrown instead.
    struct Failures {
        const char *decoder = nullptr, *joint = nullptr, *fused = nullptr;
    };
    struct Settings {
        int blankId = 0;
        int maxSymbolsPerFrame = 10;
        std::optional<int> endOfUtteranceId = {}; ///< ends decoding and isn't returned as a token
        std::int64_t layers = 2, hiddenSize = 640;
        Names names = {};
        Failures failures = {};
    };
    /// The networks' files, for messages.
    struct Files {
        std::string decoder, joint, fused = {};
    };
    /// Throws like `requireInput` if the networks don't fit each other or these settings. `frames` is the
    /// name of the encoder's output.
    static void requireCompatible(const Networks& networks, const Settings& settings, const Files& files,
                                  const platform::MLModel& encoder, const std::string& frames);
    RnntDecoder(Networks networks, const Settings& settings)
        : networks_(std::move(networks)), settings_(settings) {}

    /// The last token, and the prediction network's state before it.
    struct State {
        int lastToken;
        platform::MLMultiArray hidden, cell; ///< never changed in place
    };
    State initialState() const;

    struct Emission {
        int token = 0;
        std::int64_t frame = 0;
        float probability = 0; ///< 0 if the network doesn't return it
        bool operator==(const Emission&) const = default;
    };
    struct Result {
        std::vector<Emission> emissions;
        State state;
        bool endOfUtterance = false; ///< if so, the frames after it weren't read
    };
    /// Decodes the frames from `first` up to `end`, or as many as there are, of an array [1, width, frames].
    Result decode(const platform::MLMultiArray& encoded, std::int64_t first, std::int64_t end,
                  const State& state) const;

private:
    const Networks networks_;
    const Settings settings_;
};

} // namespace vantor

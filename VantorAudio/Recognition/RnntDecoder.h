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

/// Turns an encoder's frames into tokens with a transducer (RNN-T), always taking the likeliest token.
///
/// A transducer has two small networks. The prediction network, also called decoder, follows the tokens found
/// so far. The joint network combines its output with a frame of sound and returns the next token. Some
/// models also have a fused network, which does the work of both.
///
/// Stateless and thread-safe: the caller keeps the state between two stretches of frames.
class RnntDecoder {
public:
    struct Networks {
        platform::MLModel decoder, joint;
        std::optional<platform::MLModel> fused = {}; ///< does the work of both, if present
    };
    /// The names of the networks' inputs and outputs, and how to read two of the outputs.
    struct Names {
        const char* token = "targets";
        const char* tokenLength = "target_length";
        const char* encoderStep = "encoder_step";
        const char* decoderStep = "decoder_step";
        const char* decoderOutput = "decoder";
        const char* jointOutput = "token_id";
        /// Whether `jointOutput` has the scores of all tokens, or just the best token.
        bool jointReturnsScores = false;
        /// If `decoderOutput` has several steps: whether to use the first one, or the last.
        bool usesFirstDecoderStep = false;
    };
    /// The messages for a network that lacks an output, one for each network. They are thrown as ASRError
    /// `processingFailed`. If a message is null, RnntDecoderError is thrown instead.
    struct Failures {
        const char *decoder = nullptr, *joint = nullptr, *fused = nullptr;
    };
    struct Settings {
        int blankId = 0; ///< token that stands for no text, so the next frame follows
        int maxSymbolsPerFrame = 10;
        std::optional<int> endOfUtteranceId = {}; ///< token that ends decoding and isn't returned
        std::int64_t layers = 2, hiddenSize = 640;
        Names names = {};
        Failures failures = {};
    };
    /// The networks' files, for messages.
    struct Files {
        std::string decoder, joint, fused = {};
    };
    /// Checks that the networks fit each other and the settings. Throws like `requireInput` if they don't.
    static void requireCompatible(const Networks& networks, const Settings& settings, const Files& files,
                                  const platform::MLModel& encoder, const std::string& encoderOutputName);
    RnntDecoder(Networks networks, const Settings& settings)
        : networks_(std::move(networks)), settings_(settings) {}

    /// The last token, and the prediction network's state before it got that token.
    struct State {
        int lastToken;
        platform::MLMultiArray hidden, cell; ///< never changed in place
    };
    State initialState() const;

    /// A token and the frame in which it was found.
    struct Emission {
        int token = 0;
        std::int64_t frame = 0;
        float probability = 0; ///< 0 if the network doesn't return it
        bool operator==(const Emission&) const = default;
    };
    struct Result {
        std::vector<Emission> emissions;
        State state;
        bool endOfUtterance = false; ///< whether `endOfUtteranceId` was found; later frames weren't read
    };
    /// Decodes the frames from `first` up to `end`, or fewer if there aren't as many. `encoded` is an array
    /// [1, width, frames].
    Result decode(const platform::MLMultiArray& encoded, std::int64_t first, std::int64_t end,
                  const State& state) const;

private:
    const Networks networks_;
    const Settings settings_;
};

} // namespace vantor

#pragma once

#include "Platform/Json/Json.h"
#include "Platform/System/Files.h"
#include "Tests/Support/Resources.h"
#include "VantorAudio/Foundation/AudioConverter.h"
#include "VantorAudio/Transducer/AsrModels.h"

#include <string>
#include <vector>

/// A small trained transducer, its recordings, and what is said in them.
namespace trainedSpeech {

inline platform::Path folder() { return test::resources() / "tdt-mini"; }

inline vantor::AsrModels models() {
    return vantor::AsrModels::loadLocal(folder() / "parakeet-tdt-0.6b-v2",
                                        {.version = vantor::AsrModelVersion::v2});
}
inline std::vector<float> recording(const std::string& name) {
    return vantor::AudioConverter().resampleAudioFile(folder() / "speech" / name);
}
inline std::string spoken(const std::string& name) {
    const auto expected = platform::Json::parse(platform::files::read(folder() / "speech/expected.json"));
    return *expected.find(name)->find("spoken")->string();
}

} // namespace trainedSpeech

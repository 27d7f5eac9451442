#include "Lavena/Texts/L.h"

#include "LavenaAudio/AudioCaptureError.h"
#include "LavenaCore/Assistant/CLIRunError.h"
#include "LavenaCore/Assistant/ClaudeError.h"
#include "LavenaCore/Storage/TranscriptStore.h"
#include "Platform/Audio/AudioError.h"
#include "Platform/Desktop/DesktopError.h"
#include "Platform/Net/Http.h"
#include "Platform/System/Files.h"
#include "TensylCore/Hub/HubErrors.h"
#include "Tests/Support/Environment.h"

#include <gmock/gmock.h>

#include <cerrno>
#include <memory>
#include <stdexcept>

namespace lavena {

namespace {

std::string described(const std::exception& error, const std::string& language) {
    const test::ScopedLanguage reader(language);
    return L::describe(error);
}

TEST(Failures, BecomeOneSentenceInTheReadersLanguage) {
    using platform::HttpError;
    using tensyl::HubClientError;
    const auto limit = [](int status) { return ClaudeError::http(status, "t", "m"); };
    const std::string overloaded = "Claude is temporarily overloaded. Try again in a moment.";
    const std::string offline = "No internet connection.";
    HubClientError listing(HubClientError::Case::downloadError, "x");
    listing.network = HttpError::Case::offline;

    const std::pair<std::shared_ptr<std::exception>, std::string> cases[] = {
        {std::make_shared<ClaudeError>(limit(403)),
         "The API key is invalid or lacks permission. Check it in Setup."},
        {std::make_shared<ClaudeError>(limit(429)), "Claude rate limit reached. Try again in a moment."},
        {std::make_shared<ClaudeError>(limit(529)), overloaded},
        {std::make_shared<ClaudeError>(limit(404)), "Claude returned error 404: m"},
        {std::make_shared<ClaudeError>(ClaudeError::http(502, {}, "")), "Claude returned error 502."},
        {std::make_shared<ClaudeError>(ClaudeError::stream("overloaded_error", "m")), overloaded},
        {std::make_shared<ClaudeError>(ClaudeError::stream("interrupted", "m")),
         "The answer was interrupted. Try again."},
        {std::make_shared<ClaudeError>(ClaudeError::stream("other", "m")), "Error while answering: m"},
        {std::make_shared<ClaudeError>(ClaudeError::refusal("category")),
         "The model did not answer this question. Try rephrasing it."},
        {std::make_shared<ClaudeError>(ClaudeError::missingAPIKey()),
         "To ask questions in the app, add an API key in Setup."},
        {std::make_shared<CLIRunError>(CLIRunError::failed(1, "a\n\nb\nc\n\nd{}\n")),
         "The program ended with an error (1). Check in a terminal that you are signed in.\nb\nc\nd{}"},
        {std::make_shared<CLIRunError>(CLIRunError::failed(-9, "")),
         "The program ended with an error (-9). Check in a terminal that you are signed in.\n"},
        {std::make_shared<AudioCaptureError>(AudioCaptureError::Case::engine, "m"), "Audio error: m"},
        {std::make_shared<platform::AudioError>(platform::AudioError::Case::serverUnavailable, "m"),
         "The sound server is not running. Try again in a moment."},
        {std::make_shared<platform::DesktopError>(platform::DesktopError::Case::locked, "m"),
         "The keyring is locked. Unlock it and try again."},
        {std::make_shared<HttpError>(HttpError::Case::connectionLost), offline},
        {std::make_shared<HttpError>(HttpError::Case::timedOut), "The connection timed out. Try again."},
        {std::make_shared<HubClientError>(listing), offline},
        {std::make_shared<HubClientError>(HubClientError::Case::httpStatusCode, 500),
         "Could not download the model: HTTP error with status code: 500"},
        {std::make_shared<tensyl::EnvironmentError>(tensyl::EnvironmentError::Case::offlineModeError, "m"),
         offline},
        {std::make_shared<tensyl::EnvironmentError>(tensyl::EnvironmentError::Case::invalidMetadataError,
                                                    "m"),
         "Unexpected response from the server. Try again in a moment."},
        {std::make_shared<platform::FileError>("write", "/a/b.md", ENOSPC), "The disk is full."},
        {std::make_shared<platform::FileError>("write", "/a/b.md", EROFS),
         "No permission to access “/a/b.md”."},
        {std::make_shared<platform::FileError>("write", "/a/b.md", 99999),
         "“/a/b.md” cannot be used (99999)."},
        {std::make_shared<StoreError>(StoreError::Case::sqlite, "m"),
         "Error in the transcript database: SQLite error: m"},
        {std::make_shared<StoreError>(StoreError::Case::full), "The disk is full."},
        {std::make_shared<StoreError>(StoreError::Case::readOnly),
         "This disk can't be written to at the moment."},
        {std::make_shared<std::runtime_error>("m"), "An unexpected error occurred: m"},
    };
    for (const auto& [error, expected] : cases) {
        EXPECT_EQ(described(*error, "en_GB.UTF-8"), expected);
        EXPECT_NE(described(*error, "pl_PL.UTF-8"), expected);
    }
}

} // namespace

} // namespace lavena

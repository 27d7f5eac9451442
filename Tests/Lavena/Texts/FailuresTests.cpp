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
    const test::ScopedLanguage usersLanguage(language);
    return L::describe(error);
}

TEST(Failures, AreDescribedInTheUsersLanguage) {
    using platform::HttpError;
    using tensyl::HubClientError;
    const auto apiError = [](int status) { return ClaudeError::http(status, "type", "details"); };
    const std::string overloaded = "Claude is temporarily overloaded. Try again in a moment.";
    const std::string offline = "No internet connection.";
    HubClientError offlineDownload(HubClientError::Case::downloadError, "details");
    offlineDownload.network = HttpError::Case::offline;

    const std::pair<std::shared_ptr<std::exception>, std::string> cases[] = {
        {std::make_shared<ClaudeError>(apiError(403)),
         "The API key is invalid or lacks permission. Check it in Setup."},
        {std::make_shared<ClaudeError>(apiError(429)), "Claude rate limit reached. Try again in a moment."},
        {std::make_shared<ClaudeError>(apiError(529)), overloaded},
        {std::make_shared<ClaudeError>(apiError(404)), "Claude returned error 404: details"},
        {std::make_shared<ClaudeError>(ClaudeError::http(502, {}, "")), "Claude returned error 502."},
        {std::make_shared<ClaudeError>(ClaudeError::stream("overloaded_error", "details")), overloaded},
        {std::make_shared<ClaudeError>(ClaudeError::stream("interrupted", "details")),
         "The answer was interrupted. Try again."},
        {std::make_shared<ClaudeError>(ClaudeError::stream("other", "details")),
         "Error while answering: details"},
        {std::make_shared<ClaudeError>(ClaudeError::refusal("category")),
         "The model did not answer this question. Try rephrasing it."},
        {std::make_shared<ClaudeError>(ClaudeError::missingAPIKey()),
         "To ask questions in the app, add an API key in Setup."},
        // With the last three lines that the program has printed.
        {std::make_shared<CLIRunError>(CLIRunError::failed(1, "one\n\ntwo\nthree\n\nfour {}\n")),
         "The program ended with an error (1). Check in a terminal that you are signed in.\n"
         "two\nthree\nfour {}"},
        {std::make_shared<CLIRunError>(CLIRunError::failed(-9, "")),
         "The program ended with an error (-9). Check in a terminal that you are signed in.\n"},
        {std::make_shared<AudioCaptureError>(AudioCaptureError::Case::engine, "details"),
         "Audio error: details"},
        {std::make_shared<platform::AudioError>(platform::AudioError::Case::serverUnavailable, "details"),
         "The sound server is not running. Try again in a moment."},
        {std::make_shared<platform::DesktopError>(platform::DesktopError::Case::locked, "details"),
         "The keyring is locked. Unlock it and try again."},
        {std::make_shared<HttpError>(HttpError::Case::connectionLost), offline},
        {std::make_shared<HttpError>(HttpError::Case::timedOut), "The connection timed out. Try again."},
        {std::make_shared<HubClientError>(offlineDownload), offline},
        {std::make_shared<HubClientError>(HubClientError::Case::httpStatusCode, 500),
         "Could not download the model: HTTP error with status code: 500"},
        {std::make_shared<tensyl::EnvironmentError>(tensyl::EnvironmentError::Case::offlineModeError,
                                                    "details"),
         offline},
        {std::make_shared<tensyl::EnvironmentError>(tensyl::EnvironmentError::Case::invalidMetadataError,
                                                    "details"),
         "Unexpected response from the server. Try again in a moment."},
        {std::make_shared<platform::FileError>("write", "/a/b.md", ENOSPC), "The disk is full."},
        {std::make_shared<platform::FileError>("write", "/a/b.md", EROFS),
         "No permission to access “/a/b.md”."},
        {std::make_shared<platform::FileError>("write", "/a/b.md", 99999),
         "“/a/b.md” cannot be used (99999)."},
        {std::make_shared<StoreError>(StoreError::Case::sqlite, "details"),
         "Error in the transcript database: SQLite error: details"},
        {std::make_shared<StoreError>(StoreError::Case::full), "The disk is full."},
        {std::make_shared<StoreError>(StoreError::Case::readOnly),
         "This disk can't be written to at the moment."},
        {std::make_shared<std::runtime_error>("details"), "An unexpected error occurred: details"},
    };
    for (const auto& [error, expected] : cases) {
        EXPECT_EQ(described(*error, "en_GB.UTF-8"), expected);
        EXPECT_NE(described(*error, "pl_PL.UTF-8"), expected);
    }
}

} // namespace

} // namespace lavena

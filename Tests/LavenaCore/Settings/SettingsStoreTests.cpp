#include "LavenaCore/Settings/SettingsStore.h"

#include "Platform/System/Files.h"

#include <gmock/gmock.h>

using namespace lavena;
namespace files = platform::files;

namespace {

std::vector<std::string> names(const platform::Path& folder) {
    std::vector<std::string> names;
    for (const auto& path : files::list(folder)) names.push_back(path.filename());
    return names;
}

TEST(SettingsStoreTests, ReadsBackWhatItWrote) {
    const platform::TemporaryFolder folder;
    const platform::Path database = folder / "new" / "lavena.sqlite";
    SettingsStore store(SettingsStore::defaultURL(database)); // "settings.json" beside it
    EXPECT_EQ(store.load(), LavenaSettings());

    LavenaSettings settings;
    settings.activeFrom = 1;
    settings.transcriptFolder = "~/a";
    settings.cliModels = {{"codex", "b/c"}};
    settings.discoveredApps = {{"x.y", "Y"}};
    settings.lastUpdateCheck = platform::Date{1741939507.125};
    store.save(settings);
    EXPECT_EQ(store.load(), settings);

    store.save({});
    const std::string text = files::read(folder / "new" / "settings.json");
    EXPECT_THAT(
        text, testing::StartsWith(
                  "{\n  \"activeFrom\" : 480,\n  \"activeTo\" : 1080,\n  \"allowLocalPrograms\" : false,\n"));
    EXPECT_EQ(text.find("transcriptFolder"), text.npos);
    EXPECT_THAT(names(folder / "new"), testing::ElementsAre("settings.json"));
}

TEST(SettingsStoreTests, KeepsUnreadableFiles) {
    const platform::TemporaryFolder folder;
    const std::string broken = R"({"autoRecord":1,"language":"en"})";
    SettingsStore store(folder / "settings.json");
    const platform::Path& file = store.url();
    files::write(file, broken);
    EXPECT_EQ(store.load(), LavenaSettings());
    EXPECT_THAT(names(folder.path()), testing::ElementsAre("settings.json")) << "loading changes nothing";
    store.save({});
    store.save({});
    EXPECT_THAT(names(folder.path()), testing::ElementsAre("settings-unreadable.json", "settings.json"));
    EXPECT_EQ(files::read(folder / "settings-unreadable.json"), broken);

    // A second unreadable file doesn't replace the first.
    files::write(file, "");
    store.load();
    store.save({});
    EXPECT_EQ(files::read(folder / "settings-unreadable-2.json"), "");
    EXPECT_EQ(files::read(folder / "settings-unreadable.json"), broken);
}

TEST(SettingsStoreTests, KeepsAFileThatWasTemporarilyUnreadable) {
    const platform::TemporaryFolder folder;
    SettingsStore store(folder / "settings.json");
    const platform::Path& file = store.url();
    // Nobody can open a link to itself, not even root.
    std::filesystem::create_symlink(file, file);
    EXPECT_EQ(store.load(), LavenaSettings());
    files::remove(file);
    files::write(file, R"({"language":"en"})");
    store.save({});
    EXPECT_EQ(files::read(folder / "settings-unreadable.json"), R"({"language":"en"})");
}

} // namespace

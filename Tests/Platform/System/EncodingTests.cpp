#include "Platform/System/Digest.h"
#include "Platform/System/Encoding.h"
#include "Platform/System/Files.h"
#include "Platform/System/Random.h"

#include <gmock/gmock.h>
#include <zlib.h>

using namespace platform;

TEST(Digest, MatchesPublishedExamples) {
    Digest digest(Digest::Kind::sha256);
    digest.update("a");
    digest.update("");
    digest.update("bc");
    EXPECT_EQ(digest.finishHex(), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
    EXPECT_EQ(Digest::hex(Digest::Kind::sha1, "abc"), "a9993e364706816aba3e25717850c26c9cd0d89d");
}

TEST(ContentID, VerifiesAFile) {
    const TemporaryFolder folder;
    files::write(folder / "a", "hello\n");
    using Kind = ContentID::Kind;
    const std::pair<ContentID, bool> cases[] = {
        {{Kind::gitBlob, "CE013625030ba8dba906f756967f9e9ca394464a"}, true}, // as `git hash-object` prints it
        {{Kind::sha256, "5891b5b522d5df086d0ff0b110fbd9d21bb4fc7163af34d08286a2e846f6be03"}, true},
        // The last digit is missing.
        {{Kind::sha256, "5891b5b522d5df086d0ff0b110fbd9d21bb4fc7163af34d08286a2e846f6be0"}, false},
        {{Kind::gitBlob, "f572d396fae9206628714fb2ce00f72e94f2258f"}, false}, // of the bytes without a header
        {{Kind::sha256, ""}, false},
    };
    for (const auto& [id, matches] : cases) EXPECT_EQ(id.matches(folder / "a"), matches) << id.digest;
}

TEST(Base64, IsDecodedStrictly) {
    const std::pair<std::string, const char*> cases[] = {
        {"", ""},        {"f", "Zg=="},        {"fo", "Zm8="},
        {"foo", "Zm9v"}, {"foob", "Zm9vYg=="}, {"\xff\xfe\xfb\xef", "//777w=="}};
    for (auto& [bytes, text] : cases) EXPECT_EQ(fromBase64(text), bytes);
    for (const char* text : {"Zg", "Zg=", "====", "Z===", "Zm9v\n", "Zm9v  \r\n", "Zm_v", "Zg==Zg==", "Z=g="})
        EXPECT_FALSE(fromBase64(text)) << text;
}

TEST(Deflate, ProducesRawDeflateData) {
    std::string noise(300'000, '\0');
    fillRandom(noise.data(), noise.size());
    for (const std::string& bytes : {std::string(), std::string(1'000'000, 'a'), noise}) {
        std::string packed = deflated(bytes), back(bytes.size() + 1, '\0');
        z_stream stream{};
        ASSERT_EQ(inflateInit2(&stream, -MAX_WBITS), Z_OK);
        stream.next_in = reinterpret_cast<Bytef*>(packed.data());
        stream.avail_in = static_cast<uInt>(packed.size());
        stream.next_out = reinterpret_cast<Bytef*>(back.data());
        stream.avail_out = static_cast<uInt>(back.size());
        EXPECT_EQ(inflate(&stream, Z_FINISH), Z_STREAM_END);
        back.resize(stream.total_out);
        inflateEnd(&stream);
        EXPECT_TRUE(back == bytes);
    }
}

TEST(Random, UuidsAreVersion4InUpperCase) {
    EXPECT_THAT(uuid(),
                testing::MatchesRegex("[0-9A-F]{8}-[0-9A-F]{4}-4[0-9A-F]{3}-[89AB][0-9A-F]{3}-[0-9A-F]{12}"));
    EXPECT_NE(uuid(), uuid());
}

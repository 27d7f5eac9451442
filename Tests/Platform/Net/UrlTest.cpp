#include "Platform/Net/Url.h"

#include <gtest/gtest.h>

using platform::Url;

TEST(Url, ParsesAndFormatsUrls) {
    const auto url = Url::parse("https://me:pw@[::1]:8443/a%20b/c?d=e?f#g#h");
    ASSERT_TRUE(url);
    EXPECT_EQ(*url, (Url{"https", "me:pw", "[::1]", 8443, "/a%20b/c", "d=e?f", "g#h"}));
    for (const char* text : {"https://me:pw@[::1]:8443/a%20b/c?d=e?f#g#h", "http://host", "http://host?q",
                             "HTTP://Host/", "http://h/?", "http://[::1]/x:y@z"}) {
        ASSERT_TRUE(Url::parse(text)) << text;
        EXPECT_EQ(Url::parse(text)->text(), text);
    }
}

TEST(Url, RejectsInvalidUrls) {
    for (const char* text : {"", "host/path", "/path", "http:/host", "http://", "http:///path", "://host",
                             "http://ho st/", "http://host/a b", "http://host/a\nb", "http://host:x/",
                             "http://host:65536/", "http://host:-1/", "http://[::1/", "1http://host/"})
        EXPECT_FALSE(Url::parse(text)) << text;
}

TEST(Url, ResolvesReferences) {
    const Url base = *Url::parse("http://h:1/a/b/c?q#f");
    const std::pair<const char*, const char*> cases[] = {
        {"d", "http://h:1/a/b/d"},   {"d?x", "http://h:1/a/b/d?x"},  {"/d?x#y", "http://h:1/d?x#y"},
        {"/d", "http://h:1/d"},      {"?x", "http://h:1/a/b/c?x"},   {"#y", "http://h:1/a/b/c?q#y"},
        {"", "http://h:1/a/b/c?q"},  {"//g/d", "http://g/d"},        {"https://g/d", "https://g/d"},
        {"./d", "http://h:1/a/b/d"}, {"../d", "http://h:1/a/d"},     {"../../../d", "http://h:1/d"},
        {"..", "http://h:1/a/"},     {"/d/../e/.", "http://h:1/e/"}, {"d/a:b", "http://h:1/a/b/d/a:b"},
    };
    for (const auto& [reference, expected] : cases) {
        const auto url = base.resolving(reference);
        ASSERT_TRUE(url) << reference;
        EXPECT_EQ(url->text(), expected) << reference;
    }
    EXPECT_EQ(Url::parse("http://h")->resolving("d")->text(), "http://h/d");
    EXPECT_FALSE(base.resolving("a b"));
    EXPECT_FALSE(base.resolving("mailto:x"));
}

TEST(Url, ComparesOriginsWithTheirDefaultPorts) {
    const Url url = *Url::parse("https://Host/a");
    EXPECT_TRUE(url.sameOrigin(*Url::parse("HTTPS://host:443/b")));
    EXPECT_FALSE(url.sameOrigin(*Url::parse("http://host:443/a")));
    EXPECT_FALSE(url.sameOrigin(*Url::parse("https://host:444/a")));
    EXPECT_FALSE(url.sameOrigin(*Url::parse("https://host.evil/a")));
}

TEST(Url, EncodesAndDecodesBytes) {
    EXPECT_EQ(Url::encoded("refs/pr 7~é"), "refs%2Fpr%207~%C3%A9");
    EXPECT_EQ(Url::encodedPath("a/b c%?#.bin"), "a/b%20c%25%3F%23.bin");
    EXPECT_EQ(Url::decoded("refs%2Fpr%207~%c3%A9"), "refs/pr 7~é");
    EXPECT_EQ(Url::decoded("100%, %4, %zz%41%"), "100%, %4, %zzA%");
}

#include "net/inline_scripts.h"

#include <gmock/gmock.h>

namespace {

TEST(InlineScripts, AreHashedAsBrowsersDo) {
    // echo -n … | openssl dgst -sha256 -binary | base64
    const std::string empty = "'sha256-47DEQpj8HBSa+/TImW+5JCeuQeRkm5NMpJWZG3hSuFU='";
    const std::string lines = "'sha256-6n+wi3otxGGf+3x7s42VogR5NfoWXXGxLv04UqLm0Mw='";
    EXPECT_THAT(net::inline_script_sources("<p><script></script><script>a\r\nb\rc</script></p>"),
                testing::ElementsAre(empty, lines));
    EXPECT_THAT(net::inline_script_sources("<script src=x></script><SCRIPT></SCRIPT><script>no end"),
                testing::IsEmpty());
    EXPECT_THAT(net::inline_script_sources("<script>a<script></script>"), testing::ElementsAre(empty));
}

}  // namespace

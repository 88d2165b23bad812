#include "import/json_stream_reader.h"

#include <gmock/gmock.h>

#include "store/failure_of.h"

using namespace imports;
using namespace testing;

namespace {

// Returns a stream that delivers at most `size` bytes at a time, like a slow disk.
Stream in_pieces(std::string text, std::size_t size) {
    return [text = std::move(text), size, at = std::size_t{0}](char* bytes, std::size_t requested) mutable {
        const std::size_t count = text.copy(bytes, std::min(size, requested), at);
        at += count;
        return count;
    };
}

TEST(JsonStreamReader, ReadsAListFromPiecesOfAnySize) {
    const std::vector<std::string> values = {
        R"({"a":"]\"}\\","b":[1,{"c":"\\\""}]})", R"("\\\\")", "-1.5e3", "null", "[]", R"("a, b")"};
    std::string text = "\xEF\xBB\xBF [";
    for (const std::string& value : values)
        text += (text.ends_with('[') ? " " : "\n,\t") + value;
    text += " ] ";
    for (const std::size_t size : {1, 2, 3, 7, 1000}) {
        JsonStreamReader json{in_pieces(text, size), "bad"};
        std::vector<std::string> found;
        read_array(json, [&](std::string value) { found.push_back(std::move(value)); });
        EXPECT_EQ(found, values) << size;
        EXPECT_EQ(json.peek(), '\0');
    }
    for (const char* const broken : {"", "{}", "[1", "[1 2]", "[,]", "[1,]", "[\"a]"}) {
        JsonStreamReader json{in_pieces(broken, 2), "bad"};
        EXPECT_EQ(failure_of([&] { read_array(json, [](const std::string&) {}); }), "bad") << broken;
    }
}

}  // namespace

#include "base/toml.h"

#include <gtest/gtest.h>

namespace {

TEST(Toml, IsParsedAsJson) {
    EXPECT_EQ(base::parse_toml(R"(model = "g\u00e9\tx"
path = 'C:\new'
long = """
one \
   two
""three"""
a.b."c d" = [1_000, 0xff, 2.5e1, true,
  { on = 2027-01-02 03:04:05Z },  # a date
]
[servers.one]
env = { KEY = "k" }
[[rule]]
name = "first"
[[rule]]
name = "second"
[rule.more]
x = 1
)"),
              Json::parse(R"({"model": "g\u00e9\tx", "path": "C:\\new", "long": "one two\n\"\"three",
                              "a": {"b": {"c d": [1000, 255, 25.0, true, {"on": "2027-01-02 03:04:05Z"}]}},
                              "servers": {"one": {"env": {"KEY": "k"}}},
                              "rule": [{"name": "first"}, {"name": "second", "more": {"x": 1}}]})"));
}

TEST(Toml, IsRejectedIfInvalid) {
    const std::string deep = "a = " + std::string(100'000, '[');
    std::string deep_table = "[a";
    for (int level = 0; level < 100'000; ++level)
        deep_table += ".a";
    deep_table += "]";
    for (const std::string_view text : std::initializer_list<std::string_view>{
             "[\n", "[[a", "a =", "a = -0x_1", "a = \"x", "a = 1 b = 2", "a = 1\na = 2",
             "a = {b = 1}\na.c = 2", "a = \"\\", "a = \"\\u00", "a = 99999999999999999999", "a = \xff", deep,
             deep_table})
        EXPECT_FALSE(base::parse_toml(text)) << text.substr(0, 40);
}

}  // namespace

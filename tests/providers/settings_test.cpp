#include "providers/settings.h"

#include <gtest/gtest.h>

TEST(MergeSettings, LaysOneDocumentOverAnother) {
    const struct {
        const char* target;
        const char* patch;
        const char* merged;
    } cases[] = {
        {R"({"a": {"x": 1, "y": 2}, "b": 3})", R"({"a": {"y": 4, "z": 5}})",
         R"({"a": {"x": 1, "y": 4, "z": 5}, "b": 3})"},
        {R"({"m": {"customOverrides": [1, 2], "k": 0}})", R"({"m": {"customOverrides": [3]}})",
         R"({"m": {"customOverrides": [1, 2, 3], "k": 0}})"},
        {R"({})", R"({"customOverrides": null})", R"({"customOverrides": []})"},
        {R"({"a": "text"})", R"({"a": {"x": 1}})", R"({"a": {"x": 1}})"},
        {R"({"a": 1})", R"([1])", R"([1])"},
    };
    for (const auto& [target, patch, merged] : cases) {
        Json settings = Json::parse(target);
        providers::merge_settings(settings, Json::parse(patch));
        EXPECT_EQ(settings, Json::parse(merged)) << patch;
    }
}

#include "support/feedback.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/failure.h"
#include "standins/service.h"
#include "store/test_workspace.h"

namespace support {
namespace {

using standins::Service;
using testing::HasSubstr;

std::string failure_of(const std::function<void()>& work) {
    try {
        work();
        return "done";
    } catch (const Failure& failure) {
        return failure.what();
    }
}

TEST(Feedback, IsSentWithItsFilesAndThenDeleted) {
    Service service;
    service.on("/api/v1/feedback", Json{{"id", "a1"}});
    const TestFolder profile;
    base::write_file(profile.path / "Photo.JPG", "a photo");
    Feedback feedback{profile.path, service.address()};
    const Json sent = feedback.send({{"message", "  Příliš žluťoučký kůň  "},
                                     {"kind", "review"},
                                     {"rating", 5},
                                     {"publish", true},
                                     {"files", {(profile.path / "Photo.JPG").string(), 7}}},
                                    "the report");
    EXPECT_EQ(sent, (Json{{"status", "sent"}, {"id", "a1"}}));
    EXPECT_EQ(count_queued_reports(profile.path), 0u);
    const std::string body = service.requests().at(0).body;
    for (const char* const part :
         {"name=\"message\"\r\n\r\nPříliš žluťoučký kůň\r\n", "name=\"diagnostics\"\r\n\r\nthe report\r\n",
          "name=\"kind\"\r\n\r\nreview\r\n", "name=\"rating\"\r\n\r\n5\r\n",
          "name=\"publish\"\r\n\r\nyes\r\n",
          "name=\"files\"; filename=\"file-1.jpg\"\r\nContent-Type: image/jpeg\r\n\r\na photo\r\n"})
        EXPECT_THAT(body, HasSubstr(part));
}

TEST(Feedback, IsQueuedUntilTheServiceAcceptsIt) {
    Service service;
    service.on("/api/v1/feedback",
               {Service::json({}, 503), Service::json({}, 429), Service::json({{"id", "b"}})});
    const TestFolder profile;
    Feedback feedback{profile.path, service.address()};
    EXPECT_EQ(feedback.send({{"message", "Hello"}}, ""), (Json{{"status", "queued"}}));
    EXPECT_EQ(count_queued_reports(profile.path), 1u);
    std::filesystem::create_directory(profile.path / "reports" / "cut-off");
    feedback.send_queued({});
    EXPECT_EQ(count_queued_reports(profile.path), 1u)
        << "the service was busy, and the incomplete report was deleted";
    feedback.send_queued({});
    EXPECT_EQ(count_queued_reports(profile.path), 0u);

    Feedback without_service{profile.path, std::nullopt};
    EXPECT_EQ(without_service.send({{"message", "Hello"}}, ""), (Json{{"status", "queued"}}));
}

TEST(Feedback, ReportsWhyItIsRejectedAndIsDeleted) {
    Service service;
    service.on("/api/v1/feedback", {Service::json({}, 404), Service::json({}, 429)});
    const TestFolder profile;
    const auto file = [&](const char* name, std::size_t size = 1) {
        base::write_file(profile.path / name, std::string(size, 'x'));
        return (profile.path / name).string();
    };
    std::filesystem::create_symlink("/etc/passwd", profile.path / "link.txt");
    Feedback feedback{profile.path, service.address()};
    const std::string text = file("a.txt");
    const std::pair<Json, const char*> cases[] = {
        {{{"message", "one"}}, "127.0.0.1 refused the report (404)"},
        {{{"message", "two"}}, "Too many reports from this address. Try again later."},
        {{{"message", " \n\t"}}, "Write a message first"},
        {{{"message", "a"}, {"files", {text, text, text, text, text, text}}}, "At most 5 files"},
        {{{"message", "a"}, {"files", {text, "/nowhere.txt"}}}, "A file can no longer be read"},
        {{{"message", "a"}, {"files", {profile.path.string()}}}, "Folders cannot be attached to a report"},
        {{{"message", "a"}, {"files", {(profile.path / "link.txt").string()}}},
         "Folders cannot be attached to a report"},
        {{{"message", "a"}, {"files", {file("b.txt", (5 << 20) + 1)}}}, "A file is larger than 5 MB"},
        {{{"message", "a"}, {"files", {file("archive.tar.gz")}}}, "This kind of file cannot be attached"}};
    for (const auto& [input, error] : cases) {
        EXPECT_EQ(failure_of([&] { feedback.send(input, ""); }), error);
        EXPECT_EQ(count_queued_reports(profile.path), 0u) << error;
    }
}

TEST(Feedback, NeverSendsFilesOutsideItsFolder) {
    Service service;
    service.on("/api/v1/feedback", Json{{"id", "a1"}});
    const TestFolder profile;
    const auto report = profile.path / "reports" / "R1-planted";
    std::filesystem::create_directories(report);
    base::write_file(profile.path / "secret.txt", "secret");
    base::write_file(report / "report.json", R"({"message":"a","files":["../../secret.txt"]})");
    Feedback{profile.path, service.address()}.send_queued({});
    EXPECT_TRUE(service.requests().empty());
}

}  // namespace
}  // namespace support

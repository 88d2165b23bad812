#include "speech/model.h"

#include <future>

#include "scripted_engine.h"
#include "standins/redirects.h"
#include "standins/service.h"
#include "wait_until.h"

namespace {

namespace fs = std::filesystem;

constexpr const char* hub = "https://huggingface.co";

class SpeechModel : public testing::Test {
  protected:
    SpeechModel() {
        standins::choose_speech_model(model);
        standins::redirect(hub, service.address());
        service.on("/speech-model.bin", {net::make_response("application/octet-stream", model)});
    }

    // Downloads the model. Returns the error that the page gets at the end, null on success.
    Json download() {
        std::promise<Json> end;
        speech::Download fetch{engine, [&](std::string_view, const Json& payload) {
                                   if (payload.contains("done"))
                                       end.set_value(payload["error"]);
                                   else
                                       reported.push_back(payload["received"]);
                               }};
        fetch.start();
        const Json error = end.get_future().get();
        EXPECT_FALSE(base::flag(fetch.status(), "downloading"));
        EXPECT_EQ(base::flag(fetch.status(), "ready"), speech::speech_model_present(engine.model()));
        return error;
    }

    const std::string model = std::string(9 << 20, 'm') + "!";
    const TestFolder folder;
    const fs::path file = folder.path / "shared" / "speech" / "model.bin";
    const fs::path unfinished = folder.path / "shared" / "speech" / "model.part";
    standins::Service service;
    std::vector<std::uint64_t> reported;
    speech::Engine engine{file, [](const fs::path&) { return nullptr; }};
};

TEST_F(SpeechModel, IsDownloadedAndInstalled) {
    EXPECT_EQ(download(), nullptr);
    EXPECT_EQ(base::read_file(file, 10 << 20), model);
    EXPECT_FALSE(fs::exists(unfinished));
    EXPECT_EQ(service.requests().size(), 1U);
    ASSERT_EQ(reported.size(), 2U);
    EXPECT_GT(reported[0], 4U << 20);

    fs::rename(file, folder.path / "elsewhere");
    fs::create_symlink(folder.path / "elsewhere", file);
    EXPECT_FALSE(speech::speech_model_present(file));
}

TEST_F(SpeechModel, IsKeptIfAnotherDownloadFails) {
    ASSERT_EQ(download(), nullptr);
    constexpr const char* not_expected =
        "The downloaded speech model did not match the expected file and was deleted. Try again.";
    std::string other = model;
    other[5] = 'x';
    const standins::RawPort cut_off{"HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(model.size()) +
                                    "\r\n\r\n" + model.substr(0, 5 << 20)};
    const standins::RawPort nobody{std::nullopt};
    const struct {
        const char* message;
        std::string address = {};
        std::optional<net::ServerResponse> answer = {};
    } cases[] = {
        {not_expected, {}, net::make_response("application/octet-stream", other)},
        {not_expected, {}, net::make_response("application/octet-stream", model + "x")},
        {not_expected, {}, net::make_response("application/octet-stream", model.substr(1))},
        {"Could not download the speech model. Check the internet connection and try again.",
         {},
         net::make_response("text/plain", "no", 404)},
        {"Could not download the speech model. Check the internet connection and try again.",
         nobody.address()},
        {"The speech model download was interrupted. Try again.", cut_off.address()},
    };
    for (const auto& [message, address, answer] : cases) {
        standins::redirect(hub, address.empty() ? service.address() : address);
        if (answer) service.on("/speech-model.bin", {*answer});
        EXPECT_EQ(download(), message);
        EXPECT_EQ(base::read_file(file, 10 << 20), model);
        EXPECT_FALSE(fs::exists(unfinished)) << message;  // half a gigabyte that nobody needs
    }
    standins::redirect(hub, service.address());
    service.on("/speech-model.bin", {net::make_response("application/octet-stream", model)});
    EXPECT_EQ(download(), nullptr);  // the rest of the last download doesn't matter
}

TEST_F(SpeechModel, DownloadReportsWriteErrors) {
    base::make_private_folder(file.parent_path());
    fs::create_directory(unfinished);
    EXPECT_EQ(download(), "Could not write the speech model");
    fs::remove(unfinished);
    fs::create_directories(file / "in the way");
    EXPECT_EQ(download(), "Could not finish saving the speech model");
    fs::remove_all(folder.path / "shared");
    base::write_file(folder.path / "shared", "a file");
    EXPECT_EQ(download(), "Could not create the speech model folder");
}

// Two windows with separate profiles.
TEST_F(SpeechModel, IsDownloadedOnceForAllProfiles) {
    std::atomic<bool> has_begun = false;
    service.on("/speech-model.bin", [&](const net::ServerRequest&) {
        has_begun = true;
        return net::ServerResponse{.stream = [&](net::Stream& stream) {
            stream.write(model.substr(0, 100));
            std::this_thread::sleep_for(std::chrono::milliseconds{300});
            stream.write(model.substr(100));
        }};
    });
    auto other = std::async(std::launch::async, [&] {
        speech::Engine engine_of_other{file, [](const fs::path&) { return nullptr; }};
        std::promise<Json> end;
        speech::Download fetch{engine_of_other, [&](std::string_view, const Json& payload) {
                                   if (payload.contains("done")) end.set_value(payload["error"]);
                               }};
        fetch.start();
        return end.get_future().get();
    });
    wait_until([&] { return has_begun.load(); }, "the first download");
    EXPECT_EQ(download(), nullptr);
    EXPECT_EQ(other.get(), nullptr);
    EXPECT_EQ(service.requests().size(), 1U);
}

// The app must end without waiting for a download of half a gigabyte.
TEST_F(SpeechModel, DownloadEndsWithTheApp) {
    service.on("/speech-model.bin", standins::stalling({model.substr(0, 100)}));
    speech::Download fetch{engine, [](std::string_view, const Json&) {}};
    fetch.start();
    wait_until([&] { return fetch.status()["received"] == 100; }, "the first bytes");
    fetch.start();  // a second press changes nothing
    EXPECT_EQ(fetch.status()["received"], 100);
}

}  // namespace

#pragma once

#include <atomic>
#include <cstdint>
#include <filesystem>
#include <mutex>
#include <string>
#include <thread>

#include "base/events.h"

namespace speech {

class Engine;

// The speech model, shared by all profiles of the user. It is downloaded when they first want to dictate.
struct Model {
    std::string path;  // at the model hub, net::service_origin("speech-model")
    std::uint64_t size = 0;
    std::string sha256;
};
const Model& chosen_model();  // test programs have a small one: tests/standins/speech_model.cpp

// Whether the file has the right size and is no symlink.
bool speech_model_present(const std::filesystem::path& file);

// Downloads the model and reports the progress to the page.
class Download {
  public:
    Download(Engine& engine, base::Events events) : engine_(engine), events_(std::move(events)) {}

    void start();         // does nothing if a download is running
    Json status() const;  // {ready, downloading, received, total}

  private:
    void run(const std::stop_token& stop);
    // Does nothing if another profile has downloaded it meanwhile.
    void install_model(const std::stop_token& stop);
    void fetch(const std::filesystem::path& file, const std::stop_token& stop);

    Engine& engine_;
    const base::Events events_;
    std::atomic<bool> is_running_ = false;
    std::atomic<std::uint64_t> received_ = 0;
    std::mutex mutex_;
    std::jthread thread_;  // last, since it uses the members above
};

}  // namespace speech

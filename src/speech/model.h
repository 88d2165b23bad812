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

// The one model that the person downloads when they first want to speak. All their profiles share it.
struct Model {
    std::string path;  // on the hub of models, as net::outside("speech-model") names it
    std::uint64_t size = 0;
    std::string sha256;
};
const Model& chosen_model();  // test programs have a small one: tests/standins/speech_model.cpp

// Whole: of the right size, and no link.
bool speech_model_present(const std::filesystem::path& file);

// Fetches the model, and tells the page how far it is.
class Download {
  public:
    Download(Engine& engine, base::Events events) : engine_(engine), events_(std::move(events)) {}

    void start();         // unless it goes on already
    Json status() const;  // {ready, downloading, received, total}

  private:
    void run(const std::stop_token& stop);
    void bring_model(const std::stop_token& stop);  // unless another profile has done so meanwhile
    void fetch(const std::filesystem::path& file, const std::stop_token& stop);

    Engine& engine_;
    const base::Events events_;
    std::atomic<bool> is_going_on_ = false;
    std::atomic<std::uint64_t> received_ = 0;
    std::mutex mutex_;
    std::jthread thread_;  // last: it uses what stands above
};

}  // namespace speech

#include "app/headless.h"

#include <algorithm>
#include <csignal>
#include <gtest/gtest.h>

#include "base/failure.h"
#include "base/ids.h"
#include "platform/folders.h"
#include "platform/line_reader.h"
#include "standins/redirects.h"

namespace {

constexpr std::chrono::minutes patience{3};

}  // namespace

Headless::Headless(const Settings& settings) : owns_home_(settings.home.empty()), home_(settings.home) {
    if (owns_home_) home_ = std::filesystem::temp_directory_path() / ("tavrel-home-" + base::new_uuid());
    std::filesystem::create_directories(home_);
    platform::Program program{.arguments = {platform::own_program().parent_path() / "tavrel-headless-test"}};
    program.arguments.insert(program.arguments.end(), settings.arguments.begin(), settings.arguments.end());
    platform::Environment environment = settings.environment;
    environment.emplace("HOME", home_);
    environment.emplace("XDG_DATA_HOME", home_ / "data");
    environment.emplace("PATH", "/usr/bin:/bin");
    environment.emplace("TAVREL_TEST_REDIRECTS", standins::redirects());
    program.environment = std::move(environment);
    program_.emplace(program);
    errors_.emplace(program_->errors(), 64 << 10);
    reader_ = std::thread{[this] { read(); }};
}

Headless::~Headless() {
    program_->close_input();
    if (!program_->wait_for(patience)) {
        ADD_FAILURE() << "Tavrel doesn't end. " << errors_->text();
        program_->stop();
    }
    reader_.join();
    std::error_code ignored;
    if (owns_home_) std::filesystem::remove_all(home_, ignored);
}

void Headless::read() {
    platform::LineReader reader{program_->output(), 256 << 20};
    std::string_view line;
    while (reader.next(line, std::chrono::hours{1}) == platform::LineReader::line) {
        const std::lock_guard held{mutex_};
        lines_.push_back(base::read_json(line).value_or(Json(line)));
        arrived_.notify_all();
    }
    const std::lock_guard held{mutex_};
    ended_ = true;
    arrived_.notify_all();
}

Json Headless::next(const std::function<bool(const Json&)>& fits, const std::string& what) {
    std::unique_lock held{mutex_};
    auto found = lines_.end();
    arrived_.wait_for(held, patience, [&] {
        found = std::find_if(lines_.begin(), lines_.end(), fits);
        return found != lines_.end() || ended_;
    });
    if (found == lines_.end()) throw std::runtime_error{"there was no " + what + "; " + errors_->text()};
    Json line = std::move(*found);
    lines_.erase(found);
    return line;
}

void Headless::send_line(const std::string& line) {
    program_->write(line + "\n");
}

int Headless::send(const std::string& command, const Json& arguments) {
    const int id = ++last_id_;
    send_line(base::write_json({{"id", id}, {"command", command}, {"args", arguments}}));
    return id;
}

Json Headless::answer(int id) {
    return next([id](const Json& line) { return base::integer(line, "id") == id; }, "answer");
}

Json Headless::call(const std::string& command, const Json& arguments) {
    const Json line = answer(send(command, arguments));
    if (line.contains("error")) throw Failure{line["error"].get<std::string>()};
    return line.at("result");
}

std::string Headless::refusal(const std::string& command, const Json& arguments) {
    return std::string{base::text(answer(send(command, arguments)), "error", "(it was not refused)")};
}

Json Headless::event(const std::string& name) {
    const auto fits = [&](const Json& line) { return base::is_text(line, "event", name); };
    return next(fits, "event " + name).at("payload");
}

Json Headless::shown(const std::string& on_desktop) {
    return next([&](const Json& line) { return base::is_text(line, "desktop", on_desktop); }, on_desktop);
}

int Headless::end() {
    program_->close_input();
    return program_->wait();
}

void Headless::kill() {
    ::kill(program_->id(), SIGKILL);
    program_->wait();
}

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

constexpr std::chrono::minutes timeout{3};

}  // namespace

HeadlessApp::HeadlessApp(const Settings& settings) : owns_home_(settings.home.empty()), home_(settings.home) {
    if (owns_home_) home_ = std::filesystem::temp_directory_path() / ("tavrel-home-" + base::new_uuid());
    std::filesystem::create_directories(home_);
    platform::Program program{
        .arguments = {platform::executable_path().parent_path() / "tavrel-headless-test"}};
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

HeadlessApp::~HeadlessApp() {
    program_->close_input();
    if (!program_->wait_for(timeout)) {
        ADD_FAILURE() << "Tavrel doesn't end. " << errors_->text();
        program_->stop();
    }
    reader_.join();
    std::error_code ignored;
    if (owns_home_) std::filesystem::remove_all(home_, ignored);
}

void HeadlessApp::read() {
    platform::LineReader reader{program_->output(), 256 << 20};
    std::string_view line;
    while (reader.next(line, std::chrono::hours{1}) == platform::LineReader::line) {
        const std::lock_guard lock{mutex_};
        lines_.push_back(base::parse_json(line).value_or(Json(line)));
        arrived_.notify_all();
    }
    const std::lock_guard lock{mutex_};
    ended_ = true;
    arrived_.notify_all();
}

Json HeadlessApp::wait_for_line(const std::function<bool(const Json&)>& matches, const std::string& what) {
    std::unique_lock lock{mutex_};
    auto found = lines_.end();
    arrived_.wait_for(lock, timeout, [&] {
        found = std::find_if(lines_.begin(), lines_.end(), matches);
        return found != lines_.end() || ended_;
    });
    if (found == lines_.end()) throw std::runtime_error{"there was no " + what + "; " + errors_->text()};
    Json line = std::move(*found);
    lines_.erase(found);
    return line;
}

void HeadlessApp::send_line(const std::string& line) {
    program_->write(line + "\n");
}

int HeadlessApp::send(const std::string& command, const Json& arguments) {
    const int id = ++last_id_;
    send_line(base::serialize_json({{"id", id}, {"command", command}, {"args", arguments}}));
    return id;
}

Json HeadlessApp::wait_for_answer(int id) {
    return wait_for_line([id](const Json& line) { return base::integer(line, "id") == id; }, "answer");
}

Json HeadlessApp::call(const std::string& command, const Json& arguments) {
    const Json line = wait_for_answer(send(command, arguments));
    if (line.contains("error")) throw Failure{line["error"].get<std::string>()};
    return line.at("result");
}

std::string HeadlessApp::error_from(const std::string& command, const Json& arguments) {
    return std::string{
        base::text(wait_for_answer(send(command, arguments)), "error", "(it was not refused)")};
}

Json HeadlessApp::wait_for_event(const std::string& name) {
    const auto matches = [&](const Json& line) { return base::text_equals(line, "event", name); };
    return wait_for_line(matches, "event " + name).at("payload");
}

Json HeadlessApp::desktop_call(const std::string& action) {
    return wait_for_line([&](const Json& line) { return base::text_equals(line, "desktop", action); },
                         action);
}

int HeadlessApp::finish() {
    program_->close_input();
    return program_->wait();
}

void HeadlessApp::kill() {
    ::kill(program_->id(), SIGKILL);
    program_->wait();
}

// Measures how long the window takes to show its page and to answer a command of the page, and the cost of
// drawing.
#include <fstream>
#include <iostream>
#include <sstream>
#include <unistd.h>

#include "base/failure.h"
#include "driver.h"
#include "measure.h"
#include "platform/folders.h"
#include "platform/line_reader.h"

using namespace std::chrono_literals;

namespace {

double show(const driver::Screen& screen, std::vector<std::string> program) {
    std::optional<platform::Child> child;
    return bench::milliseconds([&] {
        child.emplace(
            platform::Program{.arguments = std::move(program), .environment = screen.environment()});
        platform::LineReader reader{child->output(), 1000};
        std::string_view line;
        if (reader.next(line, 60s) != platform::LineReader::line) throw Failure{"no page"};
    });
}

void measure_start(const driver::Screen& screen, const std::filesystem::path& programs,
                   const std::string& folder) {
    std::vector<double> real, empty;
    for (int i = 0; i < 11; ++i) {
        real.push_back(show(screen, {programs / "window-trial", folder}));
        empty.push_back(show(screen, {programs / "empty_page"}));
    }
    bench::print("start to the page", real);
    bench::print("start to an empty page", empty);
}

void measure_calls(const driver::Screen& screen, const std::filesystem::path& programs,
                   const std::string& folder) {
    driver::Page page{screen, programs / "window-trial", folder};
    const auto timed = [&](const std::string& each, int times) {
        return page
            .run(R"(
            const send = (command, args) => window.webkit.messageHandlers.tavrel.postMessage({ command, args });
            const channel = new MessageChannel();
            channel.port2.onmessage = () => channel.port2.postMessage(0);
            const local = () => new Promise((done) => { channel.port1.onmessage = done; channel.port1.postMessage(0); });
            const text = "x".repeat(given[1]);
            const rounds = [];
            for (let round = 0; round < 15; ++round) {
                const begin = performance.now();
                for (let i = 0; i < given[0]; ++i) await )" +
                     each + R"(;
                rounds.push((performance.now() - begin) / given[0]);
            }
            return rounds.sort((a, b) => a - b)[7];)",
                 {times, times == 1 ? 10 << 20 : 0})
            .get<double>();
    };
    bench::print("a command and its answer", timed("send('app_version', {})", 300));
    bench::print("a message within the page", timed("local()", 300));
    bench::print("10 MB there and back", timed("send('echo', { text })", 1));
    bench::print("1000 events", timed(R"((async () => {
            let received = 0;
            const all = new Promise((done) => window.addEventListener("tavrel-event", () => ++received === 1000 && done()));
            await send("emit", { payloads: Array.from({ length: 1000 }, (_, number) => ({ number })) });
            await all;
        })())",
                                      2));
}

double processor_seconds(int program) {
    double ticks = 0;
    for (const int process : driver::processes_below(program)) {
        std::ifstream file{"/proc/" + std::to_string(process) + "/stat"};
        std::string text{std::istreambuf_iterator<char>{file}, {}};
        std::istringstream fields{text.substr(text.rfind(')') + 1)};
        std::string skipped;
        for (int i = 0; i < 11; ++i)
            fields >> skipped;
        double own = 0;
        double of_the_system = 0;
        fields >> own >> of_the_system;
        ticks += own + of_the_system;
    }
    return ticks / static_cast<double>(::sysconf(_SC_CLK_TCK));
}

// Measures the cost of redrawing the page, which is the processor's work if there is no graphics card.
void measure_drawing(const driver::Screen& screen, const std::filesystem::path& programs,
                     const std::string& folder) {
    driver::Page page{screen, programs / "window-trial", folder};
    page.run(R"(
        await new Promise((done) => setTimeout(done, 2000));
        const field = document.createElement("textarea");
        const text = document.createElement("div");
        text.style = "position: fixed; inset: 60px 40px; overflow: auto";
        text.textContent = "The quick brown fox jumps over the lazy dog. ".repeat(9000);
        document.body.append(field, text);
        window.type = () => { field.value += "x"; return new Promise((done) => setTimeout(done, 40)); };
        window.scroll = () => { text.scrollTop += 30; return new Promise(requestAnimationFrame); };)");
    for (const char* const what : {"type", "scroll"}) {
        constexpr double seconds = 4;
        const double before = processor_seconds(::getpid());
        page.run(
            "const end = performance.now() + 1000 * given[1]; while (performance.now() < end) await "
            "window[given[0]]();",
            {what, seconds});
        std::printf("%-44s %9.0f %% of a processor\n", what,
                    (processor_seconds(::getpid()) - before) / seconds * 100);
    }
}

}  // namespace

int main() {
    try {
        const auto programs = platform::executable_path().parent_path();
        auto folder = (std::filesystem::temp_directory_path() / "tavrel-bench-XXXXXX").string();
        if (!mkdtemp(folder.data())) throw Failure{"no folder"};
        const driver::Screen screen;
        measure_start(screen, programs, folder);
        measure_calls(screen, programs, folder);
        measure_drawing(screen, programs, folder);
        std::filesystem::remove_all(folder);
    } catch (const std::exception& failure) {
        std::cerr << failure.what() << '\n';
        return 1;
    }
}

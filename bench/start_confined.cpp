// Measures the cost of confining a program that an agent starts in its folder, compared with bubblewrap
// alone. start_confined FOLDER, a new one
#include "measure.h"
#include "programs/isolation.h"
#include "programs/run.h"

int main(int count, char** arguments) {
    if (count != 2) return std::puts("start_confined FOLDER"), 2;
    const std::filesystem::path folder = arguments[1];
    bench::use_home_in(folder);
    const std::filesystem::path work = folder / "home" / "work";
    std::filesystem::create_directories(work);
    const programs::PreparedPolicy prepared = programs::prepare_policy(folder, work, {"true"});
    programs::Runner runner{prepared.policy};
    const std::string bubblewrap = prepared.policy.bubblewrap;

    std::vector<double> plain;
    std::vector<double> confined;
    for (int i = 0; i < 100; ++i) {
        plain.push_back(bench::milliseconds([&] {
            platform::Child{{.arguments = {bubblewrap, "--unshare-all", "--die-with-parent", "--ro-bind", "/",
                                           "/", "/bin/true"}}}
                .wait();
        }));
        confined.push_back(bench::milliseconds([&] { runner.run({"true"}, {}); }));
    }
    bench::print("bubblewrap alone, to its end", plain);
    bench::print("a confined program, to its end", confined);
}

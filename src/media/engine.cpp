#include "media/engine.h"

#include "base/failure.h"
#include "platform/folders.h"
#include "programs/isolation.h"

namespace media {

namespace fs = std::filesystem;

const Component* engine_release() {
    return nullptr;
}

fs::path find_engine(const fs::path& profile, const Component* release) {
    if (release) return find_installed(profile, *release);
    const auto found = platform::find_program("ffmpeg");
    if (!found) throw Failure{"Download the optional video engine in Promotion first"};
    return *found;
}

Engine lock_engine(const fs::path& profile, const Component* release) {
    Engine engine{find_engine(profile, release), std::nullopt};
    if (release) engine.lock = lock_installed(profile, *release);
    return engine;
}

Json engine_status(const fs::path& profile, const Component* release) {
    const bool is_confined = base::flag(programs::isolation_status(profile), "available");
    const bool is_present =
        release ? fs::exists(profile / release->folder) : platform::find_program("ffmpeg").has_value();
    const Component component = release ? *release : Component{};
    return {{"downloadBytes", component.size}, {"installed", is_present && is_confined},
            {"license", component.license},    {"sandboxAvailable", is_confined},
            {"source", component.source},      {"version", component.version}};
}

Json install_engine(const fs::path& profile, const Component* release) {
    programs::check_isolation(profile);
    if (release)
        install(profile, *release);
    else
        find_engine(profile, nullptr);
    return engine_status(profile, release);
}

}  // namespace media

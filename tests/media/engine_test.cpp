#include "media/engine.h"

#include <cstdlib>

#include "base/failure.h"
#include "base/files.h"
#include "platform/folders.h"
#include "store/test_workspace.h"

namespace {

namespace fs = std::filesystem;

TEST(Engine, IsFoundOnTheSearchPath) {
    const TestFolder top;
    const fs::path programs = top.path / "bin";
    base::make_private_folder(programs);
    const auto bubblewrap = platform::find_program("bwrap");
    ASSERT_TRUE(bubblewrap);
    fs::create_symlink(*bubblewrap, programs / "bwrap");
    const std::string search_path = ::getenv("PATH");
    ::setenv("PATH", programs.c_str(), 1);

    EXPECT_FALSE(base::flag(media::engine_status(top.path), "installed"));
    try {
        media::install_engine(top.path);
        ADD_FAILURE() << "installed without a download";
    } catch (const Failure& failure) {
        EXPECT_STREQ(failure.what(), "Download the optional video engine in Promotion first");
    }

    base::write_file(programs / "ffmpeg", "#!/bin/sh\n", 0700);
    const Json status = media::install_engine(top.path);
    EXPECT_TRUE(base::flag(status, "installed"));
    EXPECT_TRUE(base::flag(status, "sandboxAvailable"));
    EXPECT_EQ(status["downloadBytes"], 0);
    EXPECT_EQ(media::find_engine(top.path), programs / "ffmpeg");
    ::setenv("PATH", search_path.c_str(), 1);
}

}  // namespace

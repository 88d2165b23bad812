// Installation of programs with a package manager. A stand-in for it records its arguments.
#include "tools/local_programs/installation.h"

#include <gmock/gmock.h>

#include "base/time.h"
#include "providers/home.h"
#include "store/failure_of.h"
#include "store/test_workspace.h"

using namespace testing;

namespace {

class Installations : public Home {
  protected:
    Installations() {
        set("PATH", (home_ / "bin").string() + ":/usr/bin:/bin");
        put("bin/winget.exe", 0700, R"(#!/bin/sh
case "$*" in
  *--versions*) printf 'Found Blender\nVersion\n-----\nv9.9\n4.2.1\n4.2.0\n' ;;
  show*) echo "Blender 4.2.1" ;;
  install*) printf '#!/bin/sh\n' > "$(dirname "$0")/blender"; chmod +x "$(dirname "$0")/blender" ;;
esac)");
    }
    Json plan() { return local_programs::preview_installation(*test.workspace, request); }
    std::string install_error() {
        return failure_of([&] { local_programs::install(*test.workspace, request); });
    }
    TestWorkspace test;
    Json request{{"toolId", "blender"}, {"confirmed", true}};
};

TEST_F(Installations, InstallThePreviewedVersionOnce) {
    EXPECT_EQ(install_error(), "Review a specific installation preview first");
    const Json shown = plan();
    EXPECT_EQ(shown["version"], "4.2.1");
    EXPECT_EQ(shown["details"], "Blender 4.2.1\n");
    request["planId"] = shown["id"];
    {
        base::TestClock later{base::now_seconds() + 901};
        EXPECT_EQ(install_error(),
                  "Installation preview expired, was already used, or belongs to a different program");
    }
    const Json done = local_programs::install(*test.workspace, request);
    EXPECT_EQ(done["status"], "installer-complete");
    EXPECT_EQ(done["detectedPath"], (home_ / "bin" / "blender").string());
    std::filesystem::remove(home_ / "bin" / "blender");
    EXPECT_EQ(install_error(),
              "Installation preview expired, was already used, or belongs to a different program");
}

}  // namespace

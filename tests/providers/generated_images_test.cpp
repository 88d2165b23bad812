#include "providers/generated_images.h"

#include "home.h"
#include "store/failure_of.h"

using namespace providers;
using GeneratedImages = Home;

TEST_F(GeneratedImages, AreCopiedToTheTasksAttachments) {
    put("profiles/a/generated_images/s-1/one.PNG", 0600, "picture");
    put("profiles/a/generated_images/s-1/notes.txt");
    put("profiles/a/generated_images/s-1/of-an-earlier-turn.png");
    const auto began = std::filesystem::file_time_type::clock::now() - std::chrono::hours{1};
    std::filesystem::last_write_time(home_ / "profiles/a/generated_images/s-1/of-an-earlier-turn.png",
                                     began - std::chrono::seconds{1});
    const Json account = {{"id", "a"}, {"method", "codex"}};
    const Json images = collect_generated_images(home_, account, "s-1", "t", began);
    ASSERT_EQ(images.size(), 1);
    EXPECT_EQ(load_generated_image(home_, {{"generatedImages", images}}, 0),
              "data:image/png;base64,cGljdHVyZQ==");
    for (const char* const session : {"../s-1", "none", ""})
        EXPECT_TRUE(collect_generated_images(home_, account, session, "t", began).empty()) << session;
}

TEST_F(GeneratedImages, AreLoadedOnlyFromTheAttachments) {
    put("secret.png");
    put("attachments/t/b.bmp");
    link("attachments/t/link.png", "secret.png");
    const auto failure = [&](const Json& path, std::size_t index = 0) {
        return failure_of([&] {
            load_generated_image(home_, {{"generatedImages", {{{"path", path}}}}}, index);
        });
    };
    const std::string attachments = (home_ / "attachments").string();
    for (const Json& path : {Json(attachments + "/../secret.png"), Json((home_ / "secret.png").string()),
                             Json(attachments + "/t/link.png"), Json(nullptr)})
        EXPECT_EQ(failure(path), "Image not found") << path;
    EXPECT_EQ(failure(attachments + "/t/b.bmp", 1), "Image not found");
    EXPECT_EQ(failure(attachments + "/t/b.bmp"), "Unsupported image");
    EXPECT_EQ(failure(attachments + "/t/gone.png"), "Cannot read the generated image");
}

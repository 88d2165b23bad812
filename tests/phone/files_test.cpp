#include <future>

#include "on_disk.h"
#include "phone/paired_phone.h"
#include "wait_until.h"

using testing::HasSubstr;

namespace {

class PhoneFiles : public PhoneTest {
  protected:
    PhoneFiles() { pair(); }
    Answer upload(const std::string& name, std::string body) {
        return send_request("POST", "/api/upload", std::move(body), {{"X-File-Name", name}});
    }
    std::vector<std::filesystem::path> uploaded_files() const {
        return base::entries_of(test.folder.path / "attachments" / "mobile");
    }
};

TEST_F(PhoneFiles, AreSavedUnderSafeNames) {
    std::string accents, long_name;
    for (int i = 0; i < 200; ++i) {
        accents += "%C5%99";
        long_name += 'n';
    }
    std::string short_accents;
    for (int i = 0; i < 120; ++i)
        short_accents += "ř";
    const std::pair<std::string, std::string> cases[] = {
        {"photo%201.jpg", "photo 1.jpg"},      {"C%3A%5Cpictures%5Ccat.png", "cat.png"},
        {"..%2F..%2Fetc%2Fpasswd", "passwd"},  {"%3Ca%3E%3F.txt%0A", "a.txt"},
        {long_name, long_name.substr(0, 120)}, {accents, short_accents},
    };
    for (const auto& [sent, name] : cases) {
        const Json answer = upload(sent, "bytes").json();
        EXPECT_EQ(base::text(answer, "name"), name);
        EXPECT_EQ(base::read_file(base::text(answer, "path"), 100), "bytes");
        EXPECT_TRUE(is_on_disk(base::text(answer, "path")));
    }
    EXPECT_EQ(uploaded_files().size(), std::size(cases));
    for (const char* const nameless : {"", "a%2F", ".%20."})
        EXPECT_EQ(upload(nameless, "bytes").error(), "Soubor nemá název.");
}

// HEIC photos arrive as JPEG, as if the phone took them in its "Most compatible" format.
TEST_F(PhoneFiles, HeicPhotosAreConvertedToJpeg) {
    const std::string photo = base::read_file(PICTURES "/picture.heic", 1 << 20);
    const Json answer = upload("IMG_0412.HEIC", photo).json();
    EXPECT_EQ(answer["name"], "IMG_0412.jpg");
    const std::filesystem::path file = base::text(answer, "path");
    EXPECT_THAT(base::read_file(file, 1 << 20), testing::StartsWith("\xFF\xD8\xFF"));
    EXPECT_EQ(base::entries_of(file.parent_path()), std::vector{file});
    EXPECT_EQ(upload("broken.heic", "bytes").json()["name"], "broken.heic");
}

TEST_F(PhoneFiles, LargerThan100MegabytesAreRejected) {
    EXPECT_EQ(upload("film.mp4", std::string(100 << 20, 'x')).status, 200);
    EXPECT_EQ(uploaded_files().size(), 1);
    EXPECT_EQ(upload("film.mp4", std::string((100 << 20) + 1, 'x')).error(), "Soubor je větší než 100 MB.");
    EXPECT_EQ(uploaded_files().size(), 1);
}

TEST_F(PhoneFiles, AreAcceptedDuringADictation) {
    std::promise<void> done;
    std::shared_future<void> ending = done.get_future();
    std::atomic<int> recognitions = 0;
    speech.recognize = [&](speech::Sound, const speech::RecognitionOptions&) {
        ++recognitions;
        ending.wait();
        return speech::RecognitionResult{speech::RecognitionResult::recognized, {{" Ahoj", 0, 1}}};
    };
    const std::vector<float> sound = speech_like_tone(1);
    const std::string clip{reinterpret_cast<const char*>(sound.data()), sound.size() * sizeof(float)};
    auto first =
        std::async(std::launch::async, [&] { return send_request("POST", "/api/transcribe", clip); });
    wait_until([&] { return recognitions == 1; }, "the recogniser");
    EXPECT_THAT(send_request("POST", "/api/transcribe", clip).error(),
                HasSubstr("Právě se zpracovává jiné diktování"));
    EXPECT_EQ(upload("a.txt", "bytes").status, 200);
    done.set_value();
    EXPECT_EQ(first.get().json()["text"], "Ahoj");
    EXPECT_EQ(send_request("POST", "/api/transcribe", std::string((20 << 20) + 1, 'x')).error(),
              "Nahrávka je moc dlouhá.");
}

TEST_F(PhoneFiles, ImagesAreServedOnlyIfTheWorkspaceRefersToThem) {
    const std::filesystem::path folder = std::filesystem::canonical(test.folder.path);
    const std::filesystem::path project = folder / "project";
    std::filesystem::create_directories(project);
    const std::string gif = "GIF89a no picture that could be read";
    for (const auto& file :
         {project / "named.gif", project / "other.gif", folder / "outside.gif", folder / "given.gif",
          folder / "made.gif", folder / "posted.gif", folder / "sent.gif", folder / "notes.txt"})
        base::write_file(file, gif);
    save(store::Table::tasks,
         {{"id", "run"},
          {"output", "See " + (project / "named.gif").string() + " and " + (folder / "outside.gif").string()},
          {"workingFolderCanonical", project.string()},
          {"attachments",
           {{{"path", (folder / "given.gif").string()}}, {{"path", (folder / "notes.txt").string()}}}},
          {"generatedImages", {{{"path", (folder / "made.gif").string()}}}}});
    for (const char* const status : {"draft", "sent"}) {
        const char* const file = std::string_view{status} == "draft" ? "posted.gif" : "sent.gif";
        save(store::Table::attachments, {{"id", std::string{"post-"} + status},
                                         {"kind", "post"},
                                         {"status", status},
                                         {"media", {(folder / file).string()}}});
    }
    const std::pair<std::filesystem::path, int> cases[] = {
        {project / "named.gif", 200},   {project / "other.gif", 404}, {folder / "outside.gif", 404},
        {folder / "given.gif", 200},    {folder / "made.gif", 200},   {folder / "posted.gif", 200},
        {folder / "sent.gif", 404},     {folder / "notes.txt", 404},  {"", 404},
        {project / "../given.gif", 404}};
    for (const auto& [file, status] : cases) {
        const Answer answer = get("/api/image?path=" + file.string());
        EXPECT_EQ(answer.status, status) << file;
        EXPECT_EQ(answer.text == gif, status == 200) << file;
    }
    EXPECT_EQ(get("/api/image?path=file://" + (folder / "given.gif").string()).status, 200);
}

TEST_F(PhoneFiles, UploadedIconsAndAvatarsAreServed) {
    save(store::Table::projects, {{"id", "shop"}, {"icon", "data:image/svg+xml;base64,PHN2Zy8+"}});
    save(store::Table::agents, {{"id", "ann"}, {"avatar", "data:a\r\nX-Evil: yes;base64,PHN2Zy8+"}});
    save(store::Table::agents, {{"id", "ben"}, {"avatar", "v3-01-tiko"}});
    const Answer icon = get("/api/project-icon?project=shop");
    EXPECT_EQ(icon.text, "<svg/>");
    EXPECT_EQ(icon.response.header("Content-Type"), "image/svg+xml");
    for (const char* const target : {"/api/avatar?agent=ann", "/api/avatar?agent=ben", "/api/avatar"})
        EXPECT_EQ(get(target).error(), "Avatar není k dispozici.") << target;
    EXPECT_EQ(get("/api/project-icon?project=none").status, 404);
}

}  // namespace

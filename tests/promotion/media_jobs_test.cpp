#include "promotion/media_jobs.h"

#include <future>
#include <gmock/gmock.h>
#include <unistd.h>

#include "base/time.h"
#include "promotion/bakery.h"
#include "promotion/media_job_runner.h"
#include "store/failure_of.h"
#include "store/record_index.h"
#include "wait_until.h"

using promotion::create_media_job;
using promotion::load_media_job;
using store::Table;
using testing::ElementsAre;
using testing::SizeIs;

namespace {

// An app whose jobs last until the test ends them, and an agent's tool server next to it.
class MediaJobs : public testing::Test {
  protected:
    MediaJobs() { store::open_record_index(tools); }
    ~MediaJobs() override { finish_jobs(); }

    void open_app() {
        host.emplace(bakery.profile, [this](auto&, const Json& job, const std::stop_token& stop) {
            while (!is_finished && !stop.stop_requested())
                std::this_thread::sleep_for(std::chrono::milliseconds{1});
            if (stop.stop_requested() ||
                promotion::media_job_should_stop(*bakery.lock(), base::text(job, "id")))
                throw Failure{"Media preparation cancelled"};
            return Json{{"outputs", {{{"id", "media-made"}}}}};
        });
        host->run_pass();
    }
    void finish_jobs() { is_finished = true; }
    std::string request_job(Json request = Json::object()) {
        request["projectId"] = "shop";
        return create_media_job(tools, std::move(request))["id"];
    }
    Json job(const std::string& id) { return bakery.load(Table::attachments, id); }
    void save_job(Json record) {
        record["kind"] = "promotion-media-job";
        if (!record.contains("status")) record["status"] = "working";
        bakery.save(Table::attachments, record);
    }

    Bakery bakery;
    store::Connection tools{bakery.TestWorkspace::file(), store::Connection::read_write};
    std::atomic<bool> is_finished = false;
    std::optional<promotion::MediaJobRunner> host;
};

}  // namespace

TEST_F(MediaJobs, OfAnAgentAreExecutedByTheApp) {
    EXPECT_EQ(failure_of([&] { request_job(); }), "Open Tavrel to prepare media");
    open_app();
    const std::string id = request_job({{"sources", {"media-a"}}});
    EXPECT_EQ(job(id)["phase"], "queued");
    host->run_pass();
    EXPECT_EQ(load_media_job(tools, id)["phase"], "preparing");
    finish_jobs();
    bakery.wait_for(id, "ready");
    const Json done = load_media_job(tools, id);
    EXPECT_EQ(done["status"], "ready");
    EXPECT_EQ(done["progress"], 100);
    EXPECT_EQ(done["sources"], Json{"media-a"});
    EXPECT_THAT(done["outputs"], SizeIs(1));

    EXPECT_EQ(failure_of([&] {
                  create_media_job(tools, {{"projectId", "gone"}});
              }),
              "Choose an existing project");
}

TEST_F(MediaJobs, RunTwoAtATime) {
    open_app();
    // A job of an earlier app process, whose process id now belongs to this process.
    save_job({{"id", "media-job-old"}, {"ownerPid", ::getpid()}, {"createdAt", 1000}});
    const std::string first = request_job();
    const std::string second = host->start({{"projectId", "shop"}, {"status", "ready"}})["id"];
    const char* const error = "Two media jobs are already running";
    EXPECT_EQ(failure_of([&] { request_job(); }), error);
    EXPECT_EQ(failure_of([&] { host->start({{"projectId", "shop"}}); }), error);
    host->run_pass();
    finish_jobs();
    bakery.wait_for(first, "ready");
    bakery.wait_for(second, "ready");
    EXPECT_NO_THROW(request_job());
}

TEST_F(MediaJobs, StopWhenTheirProjectIsDeleted) {
    open_app();
    const std::string id = host->start({{"projectId", "shop"}})["id"];
    promotion::delete_project_media(*bakery.lock(), "shop");
    host->run_pass();
    wait_until([&] { return !bakery.profile.active.contains(id); }, "end of the job");
    EXPECT_EQ(job(id), nullptr);
}

TEST_F(MediaJobs, StopWhenCanceledOrNoLongerAllowed) {
    open_app();
    const std::string id = host->start({{"projectId", "shop"}})["id"];
    host->cancel(id);
    EXPECT_EQ(bakery.wait_for(id, "cancelled")["id"], id);
    EXPECT_EQ(job(id)["error"], "Media preparation cancelled");
    EXPECT_EQ(failure_of([&] { host->cancel("media-made"); }), "Media job not found");

    const std::string photo = bakery.copy("a.jpg", "run");
    const Json task = {{"id", "run"}, {"projectId", "shop"}, {"status", "running"}};
    const std::pair<const char*, std::function<void()>> ends[] = {
        {"its run was stopped",
         [&] {
             bakery.save(Table::tasks, {{"id", "run"}, {"status", "cancelled"}});
         }},
        {"its photo was removed", [&] { delete_record(*bakery.lock(), Table::attachments, photo); }},
    };
    for (const auto& [reason, end] : ends) {
        bakery.save(Table::tasks, task);
        const std::string requested = request_job({{"runId", "run"}, {"sources", {photo}}});
        host->run_pass();
        host->run_pass();
        EXPECT_EQ(job(requested)["status"], "working") << reason;
        end();
        host->run_pass();
        EXPECT_EQ(bakery.wait_for(requested, "cancelled")["id"], requested) << reason;
    }

    // The work itself may notice the reason before the app does.
    bakery.save(Table::tasks, task);
    const std::string requested = request_job({{"runId", "run"}, {"sources", Json::array()}});
    host->run_pass();
    ends[0].second();
    finish_jobs();
    EXPECT_EQ(bakery.wait_for(requested, "cancelled")["id"], requested);
}

// A job can be cancelled between its last look at the record and the end of the work.
TEST_F(MediaJobs, HaveNoOutputsOnceCanceled) {
    open_app();
    const std::string id = request_job();
    host->run_pass();
    promotion::update_media_job(tools, id, {{"cancelRequested", true}});
    finish_jobs();
    EXPECT_EQ(bakery.wait_for(id, "cancelled")["id"], id);
    EXPECT_FALSE(job(id).contains("outputs"));
    host->cancel(id);
    EXPECT_EQ(job(id)["status"], "cancelled");
}

TEST_F(MediaJobs, ReportThatTheyWereInterrupted) {
    open_app();
    const std::string id = request_job();
    const std::string waiting = request_job();
    host->run_pass();
    host.reset();
    EXPECT_EQ(job(id)["status"], "working");
    open_app();
    for (const std::string& one : {id, waiting}) {
        EXPECT_EQ(job(one)["status"], "failed");
        EXPECT_EQ(job(one)["error"], promotion::job_interrupted_message);
    }
    // Jobs are also reported as cut off before an app has checked them.
    for (const Json& owner : {Json{0}, Json{-1}, Json{"1"}, Json{1.5}, Json{::getpid()}}) {
        save_job({{"id", "media-job-old"}, {"ownerPid", owner}, {"createdAt", 1000}});
        EXPECT_EQ(load_media_job(tools, "media-job-old")["error"], promotion::job_interrupted_message)
            << owner;
        EXPECT_EQ(job("media-job-old")["status"], "failed");
    }
}

TEST_F(MediaJobs, FindTheAppAfterABackupWasRestored) {
    open_app();
    const Json now = bakery.load(Table::attachments, promotion::host_id);
    bakery.save(Table::attachments,
                {{"id", promotion::host_id}, {"ownerPid", 0}, {"nonce", "earlier"}, {"createdAt", 1000}});
    host->run_pass();
    EXPECT_EQ(bakery.load(Table::attachments, promotion::host_id)["nonce"], now["nonce"]);
}

TEST_F(MediaJobs, AreListedWithTheirOutputs) {
    bakery.save(Table::tasks, {{"id", "run"}, {"projectId", "shop"}});
    const auto made_by = [&](const char* job) {
        Json copy = bakery.load(Table::attachments, bakery.copy("a.jpg", "run"));
        copy["mediaJobId"] = job;
        bakery.save(Table::attachments, copy);
        return copy["id"];
    };
    const Json good = made_by("media-job-1");
    const Json half = made_by("media-job-2");
    const std::string own = bakery.copy("b.jpg");
    save_job({{"id", "media-job-1"},
              {"projectId", "shop"},
              {"runId", "run"},
              {"status", "ready"},
              {"createdAt", 5},
              {"outputs", {{{"id", good}}}}});
    save_job({{"id", "media-job-2"}, {"projectId", "shop"}, {"runId", "run"}, {"status", "failed"}});

    const Json library = promotion::list_project_media(*bakery.lock(), "shop");
    ASSERT_THAT(library, SizeIs(3));
    EXPECT_EQ(library[0]["outputReady"], true);
    EXPECT_EQ(library[1]["outputReady"], false);
    EXPECT_EQ(library[1]["id"], half);
    EXPECT_FALSE(library[2].contains("outputReady"));
    const Json outputs = promotion::run_outputs(*bakery.lock(), "run");
    ASSERT_THAT(outputs, SizeIs(1));
    EXPECT_EQ(outputs[0]["id"], good);

    for (int i = 0; i < 12; ++i)
        save_job({{"id", "media-job-x" + std::to_string(i)},
                  {"projectId", "shop"},
                  {"status", "ready"},
                  {"createdAt", i}});
    const Json jobs = promotion::list_media_jobs(*bakery.lock(), "projectId", "shop");
    ASSERT_THAT(jobs, SizeIs(12));
    EXPECT_EQ(jobs[0]["id"], "media-job-x11");
    EXPECT_EQ(promotion::list_media_jobs(*bakery.lock(), "runId", "run")[0]["id"], "media-job-1");
}

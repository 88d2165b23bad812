#pragma once

#include <gmock/gmock.h>

#include "net/http.h"
#include "phone/devices.h"
#include "phone/router.h"
#include "runs/test_profile.h"
#include "speech/scripted_engine.h"
#include "store/records.h"

// A computer with a user's workspace, and a phone that calls it over HTTP.
class PhoneTest : public testing::Test {
  protected:
    struct Answer {
        int status = 0;
        std::string text;
        net::Response response;

        Json json() const { return base::parse_json(text).value_or(nullptr); }
        std::string error() const { return std::string{base::text(json(), "error")}; }
    };

    Answer send_request(const std::string& method, const std::string& target, std::string body = {},
                        net::Headers headers = {}) {
        if (!token.empty()) headers.emplace_back("Authorization", "Bearer " + token);
        net::Response response = net::send({.url = address() + target,
                                            .method = method,
                                            .headers = std::move(headers),
                                            .body = std::move(body),
                                            .max_bytes = 64 << 20});
        return {response.status, response.body, std::move(response)};
    }
    Answer get(const std::string& target) { return send_request("GET", target); }
    Answer post(const std::string& target, const Json& body) {
        return send_request("POST", target, base::serialize_json(body));
    }

    void pair() { token = phone::add_device(*test.lock(), "iPhone · Safari · Tailscale"); }
    void save(store::Table table, const Json& record) { store::save_record(*test.lock(), table, record); }

    std::string address() const { return "http://127.0.0.1:" + std::to_string(server.port()); }

    TestProfile test;
    runs::Queue queue{test.profile, [](const Json&, const store::ActiveWork::Entry&) {}};
    ScriptedEngine speech;
    static std::vector<std::string_view> files() {
        return {"/assets/01-tiko-static--FOG-TsM.svg",
                "/assets/plus-jakarta-sans-latin-400-normal-Dhut76fR.woff2", "/phone/page.html",
                "/project-icons/book.svg", "/secret.svg"};
    }
    static std::optional<std::string> find_file(std::string_view key) {
        if (key == "/phone/page.html") return "<html><script>start()</script>";
        if (key == "/personas.json") return R"([{"id": "01-tiko", "accent": "#53e0cc"}, {"id": "02-pixel"}])";
        if (std::ranges::count(files(), key) == 0) return std::nullopt;
        return "file " + std::string{key};
    }
    static constexpr phone::FrontEnd front_end{files, find_file};

    const phone::Pages pages{front_end};
    phone::Pairing pairing;
    phone::Router router{{test.profile, queue, speech.engine, front_end}, pages, pairing};
    std::string token;
    const net::Server server{
        {{.path = "/*",
          .handler = [this](const net::ServerRequest& request) { return router.handle(request); },
          .streams_body = true}}};
};

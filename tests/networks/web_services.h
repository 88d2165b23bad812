#pragma once

#include "base/text.h"
#include "base/time.h"
#include "net/form.h"
#include "promotion/publishing/channel.h"
#include "runs/test_profile.h"
#include "standins/redirects.h"
#include "standins/service.h"
#include "store/failure_of.h"
#include "store/records.h"

// A shop's workspace, and one stand-in for all web services.
class WebServices : public testing::Test {
  protected:
    WebServices() {
        for (const char* const origin : {"https://graph.facebook.com",
                                         "https://rupload.facebook.com",
                                         "https://api.x.com",
                                         "https://x.com",
                                         "https://open.tiktokapis.com",
                                         "https://open-upload.tiktokapis.com",
                                         "https://www.tiktok.com",
                                         "https://oauth.reddit.com",
                                         "https://www.reddit.com",
                                         "https://discord.com",
                                         "https://api.linkedin.com",
                                         "https://www.linkedin.com",
                                         "https://www.googleapis.com",
                                         "https://openidconnect.googleapis.com",
                                         "https://accounts.google.com",
                                         "https://oauth2.googleapis.com",
                                         "https://gmail.googleapis.com",
                                         "https://graph.microsoft.com",
                                         "https://login.microsoftonline.com",
                                         "https://api.dropboxapi.com",
                                         "https://content.dropboxapi.com",
                                         "https://www.dropbox.com",
                                         "https://my.microsoftpersonalcontent.com"})
            standins::redirect(origin, service.address());
        save(store::Table::projects, {{"id", "shop"}, {"name", "Shop"}});
    }

    void save(store::Table table, const Json& record) { save_record(*shop.lock(), table, record); }
    Json setting(std::string_view id) {
        return *store::load_record(*shop.lock(), store::Table::settings, id);
    }

    // Saves an account that the user has connected. channel_of_account() adds a channel that uses it.
    Json account(const std::string& service_name, std::int64_t seconds_left = 3600) {
        const Json account{{"id", "promotion-account:" + service_name},
                           {"kind", "promotion-account"},
                           {"service", service_name},
                           {"name", "Ours"},
                           {"projectId", "shop"},
                           {"clientId", "app"},
                           {"clientSecret", "the-app's-secret"},
                           {"revision", "1"},
                           {"status", "authorized"},
                           {"rootId", "root"},
                           {"tokens",
                            {{"access_token", "old-token"},
                             {"refresh_token", "old-refresh"},
                             {"expiresAt", base::now_seconds() + seconds_left}}}};
        save(store::Table::settings, account);
        return account;
    }
    Json channel(const std::string& platform, const Json& credentials) {
        Json channel{{"id", "publish-channel:" + platform},
                     {"kind", "publish-channel"},
                     {"platform", platform},
                     {"name", "Ours"},
                     {"projectId", "shop"},
                     {"mode", "approve"},
                     {"dailyLimit", 3},
                     {"credentials", credentials}};
        save(store::Table::settings, channel);
        return channel;
    }
    Json channel_of_account(const std::string& service_name) {
        const Json through = account(service_name);
        return channel(service_name, {{"connectionId", through["id"]}, {"connectionRevision", "1"}});
    }

    // Returns the requests in their order, in the form "POST /2/tweets".
    std::vector<std::string> request_lines() const {
        std::vector<std::string> lines;
        for (const net::ServerRequest& request : service.requests())
            lines.push_back(request.method + ' ' + request.path);
        return lines;
    }
    Json body(std::string_view path) const {
        const net::ServerRequest request = request_for(path);
        if (request.header("content-type") == "application/json") return *base::parse_json(request.body);
        Json fields = Json::object();
        for (const auto& [name, value] : net::decode_fields(request.body))
            fields[name] = value;
        return fields;
    }
    net::ServerRequest request_for(std::string_view path) const {
        for (const net::ServerRequest& request : service.requests())
            if (request.path == path) return request;
        throw std::runtime_error{"no request for " + std::string{path}};
    }

    standins::Service service;
    TestProfile shop;
};

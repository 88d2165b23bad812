#include "promotion/connected/services.h"

#include <algorithm>
#include <span>

#include "base/failure.h"
#include "base/ids.h"
#include "base/text.h"
#include "net/hosts.h"

namespace connected {

namespace {

constexpr Provider google{.name = "google",
                          .page_host = "google-sign-in",
                          .page = "/o/oauth2/v2/auth",
                          .tokens_host = "google-tokens",
                          .tokens = "/token",
                          .more = "&access_type=offline&prompt=consent"};
constexpr Provider microsoft{.name = "microsoft",
                             .page_host = "microsoft-sign-in",
                             .page = "/common/oauth2/v2.0/authorize",
                             .tokens_host = "microsoft-sign-in",
                             .tokens = "/common/oauth2/v2.0/token"};
constexpr Provider dropbox{.name = "dropbox",
                           .page_host = "dropbox-page",
                           .page = "/oauth2/authorize",
                           .tokens_host = "dropbox-tokens",
                           .tokens = "/oauth2/token",
                           .more = "&token_access_type=offline"};
constexpr Provider linkedin{.name = "linkedin",
                            .page_host = "linkedin-page",
                            .page = "/oauth/v2/authorization",
                            .tokens_host = "linkedin-page",
                            .tokens = "/oauth/v2/accessToken",
                            .page_without_secret = "/oauth/native-pkce/authorization"};
constexpr Provider x{.name = "x",
                     .page_host = "x-page",
                     .page = "/i/oauth2/authorize",
                     .tokens_host = "x",
                     .tokens = "/oauth2/token",
                     .has_secret_in_header = true};
constexpr Provider tiktok{.name = "tiktok",
                          .page_host = "tiktok-page",
                          .page = "/v2/auth/authorize/",
                          .tokens_host = "tiktok",
                          .tokens = "/oauth/token/",
                          .app_id = "client_key",
                          .has_hexadecimal_proof = true};

// First accounts, in the order in which the page lists them, then networks whose channels sign in this way.
constexpr std::size_t accounts = 7;
constexpr Service services[] = {
    {"drive", "Google Drive", &google, "openid email profile https://www.googleapis.com/auth/drive.readonly",
     "drive.readonly", "https://developers.google.com/identity/protocols/oauth2/native-app",
     "Read accessible Drive files; Tavrel exposes only the selected folder to agents."},
    {"dropbox", "Dropbox", &dropbox, "account_info.read files.metadata.read files.content.read",
     "files.content.read", "https://developers.dropbox.com/oauth-guide",
     "Read file metadata and contents in the app's allowed Dropbox space."},
    {"onedrive", "OneDrive / SharePoint", &microsoft, "openid profile offline_access User.Read Files.Read",
     "files.read", "https://learn.microsoft.com/entra/identity-platform/scenario-desktop-app-registration",
     "Read signed-in user's files. A drive ID can select an accessible SharePoint document library."},
    {"gmail", "Gmail", &google, "openid email profile https://www.googleapis.com/auth/gmail.compose",
     "gmail.compose", "https://developers.google.com/workspace/gmail/api/auth/scopes",
     "Gmail compose includes sending permission. Tavrel exposes draft creation only, with no send tool."},
    {"outlook", "Outlook", &microsoft, "openid profile offline_access User.Read Mail.ReadWrite",
     "mail.readwrite", "https://learn.microsoft.com/graph/api/user-post-messages",
     "Mail.ReadWrite creates drafts; Mail.Send is not requested."},
    {"youtube", "YouTube", &google, "openid email profile https://www.googleapis.com/auth/youtube.upload",
     "youtube.upload", "https://developers.google.com/youtube/v3/guides/auth/installed-apps",
     "Upload videos after approval. Unverified apps can be restricted to private uploads."},
    {"linkedin", "LinkedIn", &linkedin, "openid profile w_member_social", "w_member_social",
     "https://learn.microsoft.com/linkedin/shared/authentication/authorization-code-flow-native",
     "Member posts. LinkedIn must enable PKCE for the app; organization posting needs separate access."},

    {"x", "X", &x, "tweet.read tweet.write users.read media.write offline.access", "tweet.write"},
    {"tiktok", "TikTok", &tiktok, "user.info.basic,video.upload", "video.upload"},
};

bool needs_proof(const App& app) {
    return !app.service.provider->page_without_secret || app.secret.empty();
}

net::Request request_for_tokens(const App& app, net::Fields fields) {
    const Provider& provider = *app.service.provider;
    net::Request request{.url = std::string{net::outside(provider.tokens_host)} + provider.tokens,
                         .method = "POST",
                         .headers = {{"Accept", "application/json"}},
                         .time = std::chrono::seconds{60},
                         .most_bytes = 32'768,
                         .once = true};
    if (provider.has_secret_in_header && !app.secret.empty()) {
        request.headers.emplace_back("Authorization", "Basic " + base::base64(app.id + ':' + app.secret));
    } else {
        fields.emplace_back(provider.app_id, app.id);
        if (!app.secret.empty()) fields.emplace_back("client_secret", app.secret);
    }
    give_fields(fields, request);
    return request;
}

std::string callback_address() {
    return "http://127.0.0.1:" + std::to_string(callback_port) + callback_path;
}

}  // namespace

const Service& find_service(std::string_view name) {
    const auto* const found = std::ranges::find(services, name, &Service::name);
    if (found == std::end(services)) throw Failure{"Choose a supported service"};
    return *found;
}

Json list_services() {
    Json listed = Json::array();
    for (const Service& service : std::span{services}.first(accounts))
        listed.push_back({{"id", service.name},
                          {"name", service.shown},
                          {"provider", service.provider->name},
                          {"help", service.help},
                          {"scope", service.told},
                          {"clientId", ""}});
    return {{"redirectUri", callback_address()}, {"services", std::move(listed)}};
}

std::string sign_in_page(const App& app, const std::string& state, const std::string& verifier) {
    const Provider& provider = *app.service.provider;
    net::Fields fields{{provider.app_id, app.id},
                       {"redirect_uri", callback_address()},
                       {"response_type", "code"},
                       {"scope", app.service.scope},
                       {"state", state}};
    if (needs_proof(app)) {
        const std::string digest = base::sha256(verifier);
        fields.emplace_back("code_challenge", provider.has_hexadecimal_proof
                                                  ? base::hex(digest)
                                                  : net::base64_for_addresses(digest));
        fields.emplace_back("code_challenge_method", "S256");
    }
    const bool is_other_page = provider.page_without_secret && app.secret.empty();
    return std::string{net::outside(provider.page_host)} +
           (is_other_page ? provider.page_without_secret : provider.page) + '?' + net::write_fields(fields) +
           provider.more;
}

net::Request exchange_of_code(const App& app, const std::string& code, const std::string& verifier) {
    net::Fields fields{
        {"grant_type", "authorization_code"}, {"redirect_uri", callback_address()}, {"code", code}};
    if (needs_proof(app)) fields.emplace_back("code_verifier", verifier);
    return request_for_tokens(app, std::move(fields));
}

net::Request renewal(const App& app, const std::string& refresh_token) {
    return request_for_tokens(app, {{"grant_type", "refresh_token"}, {"refresh_token", refresh_token}});
}

bool is_granted(const Service& service, const Json& reply) {
    const auto scope = base::optional_text(reply, "scope");
    if (!scope) return true;
    // Some providers name a permission by its full URL, and some separate permissions with commas.
    const std::string granted = base::replace_all(*scope, ",", " ");
    return std::ranges::any_of(base::words(granted), [&](std::string_view word) {
        return base::ascii_lower(word.substr(word.rfind('/') + 1)) == service.permission;
    });
}

}  // namespace connected

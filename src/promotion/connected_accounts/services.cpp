#include "promotion/connected_accounts/services.h"

#include <algorithm>
#include <span>

#include "base/failure.h"
#include "base/ids.h"
#include "base/text.h"
#include "net/hosts.h"

namespace connected_accounts {

namespace {

constexpr Provider google{.name = "google",
                          .sign_in_host = "google-sign-in",
                          .sign_in_path = "/o/oauth2/v2/auth",
                          .token_host = "google-tokens",
                          .token_path = "/token",
                          .extra_query = "&access_type=offline&prompt=consent"};
constexpr Provider microsoft{.name = "microsoft",
                             .sign_in_host = "microsoft-sign-in",
                             .sign_in_path = "/common/oauth2/v2.0/authorize",
                             .token_host = "microsoft-sign-in",
                             .token_path = "/common/oauth2/v2.0/token"};
constexpr Provider dropbox{.name = "dropbox",
                           .sign_in_host = "dropbox-page",
                           .sign_in_path = "/oauth2/authorize",
                           .token_host = "dropbox-tokens",
                           .token_path = "/oauth2/token",
                           .extra_query = "&token_access_type=offline"};
constexpr Provider linkedin{.name = "linkedin",
                            .sign_in_host = "linkedin-page",
                            .sign_in_path = "/oauth/v2/authorization",
                            .token_host = "linkedin-page",
                            .token_path = "/oauth/v2/accessToken",
                            .public_sign_in_path = "/oauth/native-pkce/authorization"};
constexpr Provider x{.name = "x",
                     .sign_in_host = "x-page",
                     .sign_in_path = "/i/oauth2/authorize",
                     .token_host = "x",
                     .token_path = "/oauth2/token",
                     .has_secret_in_header = true};
constexpr Provider tiktok{.name = "tiktok",
                          .sign_in_host = "tiktok-page",
                          .sign_in_path = "/v2/auth/authorize/",
                          .token_host = "tiktok",
                          .token_path = "/oauth/token/",
                          .app_id_parameter = "client_key",
                          .has_hex_challenge = true};

// First accounts, in the order in which the page lists them, then networks whose channels sign in this way.
constexpr std::size_t account_service_count = 7;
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

bool uses_pkce(const App& app) {
    return !app.service.provider->public_sign_in_path || app.secret.empty();
}

net::Request token_request(const App& app, net::Fields fields) {
    const Provider& provider = *app.service.provider;
    net::Request request{.url = std::string{net::service_origin(provider.token_host)} + provider.token_path,
                         .method = "POST",
                         .headers = {{"Accept", "application/json"}},
                         .timeout = std::chrono::seconds{60},
                         .max_bytes = 32'768,
                         .no_retry = true};
    if (provider.has_secret_in_header && !app.secret.empty()) {
        request.headers.emplace_back("Authorization", "Basic " + base::base64(app.id + ':' + app.secret));
    } else {
        fields.emplace_back(provider.app_id_parameter, app.id);
        if (!app.secret.empty()) fields.emplace_back("client_secret", app.secret);
    }
    set_form_body(fields, request);
    return request;
}

std::string callback_url() {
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
    for (const Service& service : std::span{services}.first(account_service_count))
        listed.push_back({{"id", service.name},
                          {"name", service.display_name},
                          {"provider", service.provider->name},
                          {"help", service.help},
                          {"scope", service.scope_description},
                          {"clientId", ""}});
    return {{"redirectUri", callback_url()}, {"services", std::move(listed)}};
}

std::string sign_in_url(const App& app, const std::string& state, const std::string& verifier) {
    const Provider& provider = *app.service.provider;
    net::Fields fields{{provider.app_id_parameter, app.id},
                       {"redirect_uri", callback_url()},
                       {"response_type", "code"},
                       {"scope", app.service.scope},
                       {"state", state}};
    if (uses_pkce(app)) {
        const std::string digest = base::sha256(verifier);
        fields.emplace_back("code_challenge",
                            provider.has_hex_challenge ? base::hex(digest) : net::base64url(digest));
        fields.emplace_back("code_challenge_method", "S256");
    }
    const bool is_public_client = provider.public_sign_in_path && app.secret.empty();
    return std::string{net::service_origin(provider.sign_in_host)} +
           (is_public_client ? provider.public_sign_in_path : provider.sign_in_path) + '?' +
           net::encode_fields(fields) + provider.extra_query;
}

net::Request code_exchange_request(const App& app, const std::string& code, const std::string& verifier) {
    net::Fields fields{
        {"grant_type", "authorization_code"}, {"redirect_uri", callback_url()}, {"code", code}};
    if (uses_pkce(app)) fields.emplace_back("code_verifier", verifier);
    return token_request(app, std::move(fields));
}

net::Request token_refresh_request(const App& app, const std::string& refresh_token) {
    return token_request(app, {{"grant_type", "refresh_token"}, {"refresh_token", refresh_token}});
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

}  // namespace connected_accounts

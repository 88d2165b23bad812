#include "net/hosts.h"

#include <algorithm>
#include <stdexcept>

namespace net {

namespace {

constexpr struct {
    std::string_view name;
    const char* origin;
} service_origins[] = {
    // AI services, by the provider name of their accounts
    {"openai-api", "https://api.openai.com"},
    {"anthropic-api", "https://api.anthropic.com"},
    {"gemini", "https://generativelanguage.googleapis.com"},
    {"xai", "https://api.x.ai"},
    {"deepseek", "https://api.deepseek.com"},
    {"mistral", "https://api.mistral.ai"},
    {"openrouter", "https://openrouter.ai"},
    {"perplexity", "https://api.perplexity.ai"},
    {"groq", "https://api.groq.com"},
    {"moonshot", "https://api.moonshot.ai"},
    {"zai", "https://api.z.ai"},
    {"qwen", "https://dashscope-intl.aliyuncs.com"},
    {"together", "https://api.together.xyz"},
    {"fireworks", "https://api.fireworks.ai"},
    {"deepinfra", "https://api.deepinfra.com"},
    {"cerebras", "https://api.cerebras.ai"},
    {"ollama-cloud", "https://ollama.com"},
    {"minimax", "https://api.minimax.io"},
    {"vercel", "https://ai-gateway.vercel.sh"},

    // web search, package of the browser tool, photo search
    {"search", "https://duckduckgo.com"},
    {"npm", "https://registry.npmjs.org"},
    {"openverse", "https://api.openverse.org"},

    // name days and market prices
    {"name-day", "https://nameday.abalin.net"},
    {"coingecko", "https://api.coingecko.com"},
    {"yahoo-1", "https://query1.finance.yahoo.com"},
    {"yahoo-2", "https://query2.finance.yahoo.com"},
    {"nasdaq", "https://api.nasdaq.com"},

    // one-time downloads
    {"speech-model", "https://huggingface.co"},
    {"claude-releases", "https://downloads.claude.ai"},

    // social networks; names with "-page" are their websites
    {"facebook", "https://graph.facebook.com/v25.0"},
    {"facebook-page", "https://www.facebook.com"},
    {"instagram-page", "https://www.instagram.com"},
    {"x", "https://api.x.com/2"},
    {"x-page", "https://x.com"},
    {"tiktok", "https://open.tiktokapis.com/v2"},
    {"tiktok-page", "https://www.tiktok.com"},
    {"reddit", "https://oauth.reddit.com"},
    {"reddit-page", "https://www.reddit.com"},
    {"discord-page", "https://discord.com"},
    {"linkedin", "https://api.linkedin.com/v2"},
    {"linkedin-page", "https://www.linkedin.com"},
    {"youtube", "https://www.googleapis.com/upload/youtube/v3"},
    {"youtube-page", "https://www.youtube.com"},

    // mailboxes and cloud storage
    {"google-drive", "https://www.googleapis.com/drive/v3"},
    {"google-identity", "https://openidconnect.googleapis.com/v1"},
    {"google-sign-in", "https://accounts.google.com"},
    {"google-tokens", "https://oauth2.googleapis.com"},
    {"gmail", "https://gmail.googleapis.com/gmail/v1"},
    {"gmail-uploads", "https://gmail.googleapis.com/upload/gmail/v1"},
    {"gmail-page", "https://mail.google.com"},
    {"microsoft", "https://graph.microsoft.com/v1.0"},
    {"microsoft-sign-in", "https://login.microsoftonline.com"},
    {"outlook-page", "https://outlook.office.com"},
    {"dropbox", "https://api.dropboxapi.com/2"},
    {"dropbox-files", "https://content.dropboxapi.com/2"},
    {"dropbox-tokens", "https://api.dropboxapi.com"},
    {"dropbox-page", "https://www.dropbox.com"},
};

// Hosts that allowed_service_url() allows for a purpose. A leading "." allows the domain and all its
// subdomains.
constexpr std::pair<std::string_view, std::string_view> allowed_hosts[] = {
    {"instagram-uploads", "rupload.facebook.com"},
    {"instagram-pages", "instagram.com"},
    {"instagram-pages", "www.instagram.com"},
    {"tiktok-uploads", ".tiktokapis.com"},
    {"tiktok-uploads", ".tiktokv.com"},
    {"tiktok-uploads", ".tiktokcdn.com"},
    {"youtube-uploads", "www.googleapis.com"},
    {"youtube-uploads", "youtube.googleapis.com"},
    {"linkedin-uploads", "api.linkedin.com"},
    {"linkedin-uploads", "www.linkedin.com"},
    {"outlook-pages", "outlook.live.com"},
    {"outlook-pages", "outlook.office.com"},
    {"outlook-pages", "outlook.office365.com"},
    {"onedrive-files", ".sharepoint.com"},
    {"onedrive-files", ".onedrive.live.com"},
    {"onedrive-files", ".1drv.com"},
    {"onedrive-files", ".microsoftpersonalcontent.com"},
};

bool matches(std::string_view host, std::string_view known) {
    return known.starts_with('.') ? ('.' + std::string{host}).ends_with(known) : host == known;
}

}  // namespace

const char* service_origin(std::string_view name) {
    for (const auto& host : service_origins)
        if (host.name == name) return host.origin;
    throw std::logic_error{"no outside host is named " + std::string{name}};
}

std::optional<Url> allowed_service_url(std::string_view purpose, std::string_view address) {
    auto url = parse_url(address);
    if (!url || url->scheme != "https" || url->port != 443 || url->has_login) return std::nullopt;
    const bool is_known = std::ranges::any_of(allowed_hosts, [&](const auto& row) {
        return row.first == purpose && matches(url->host, row.second);
    });
    return is_known ? std::move(url) : std::nullopt;
}

}  // namespace net

#include "net/hosts.h"

#include <stdexcept>

namespace net {

namespace {

constexpr struct {
    std::string_view name;
    const char* origin;
} hosts[] = {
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

    // services of the day
    {"name-day", "https://nameday.abalin.net"},
    {"coingecko", "https://api.coingecko.com"},
    {"yahoo-1", "https://query1.finance.yahoo.com"},
    {"yahoo-2", "https://query2.finance.yahoo.com"},
    {"nasdaq", "https://api.nasdaq.com"},

    // what is downloaded once
    {"speech-model", "https://huggingface.co"},
};

}  // namespace

const char* outside(std::string_view name) {
    for (const auto& host : hosts)
        if (host.name == name) return host.origin;
    throw std::logic_error{"no outside host is named " + std::string{name}};
}

}  // namespace net

#include <algorithm>

#include "base/text.h"
#include "business/context.h"

namespace business {

namespace {

constexpr std::size_t max_line_length = 1200;
constexpr std::size_t max_total_length = 4000;

struct Line {
    const char* member;
    const char* label;
    bool is_style = false;
};
constexpr Line lines[] = {
    {"name", "Business"},
    {"about", "What it does"},
    {"offer", "Products and prices"},
    {"audience", "Customers"},
    {"tone", "How it writes: tone", true},
    {"voiceWords", "How it writes: words and phrases it uses", true},
    {"voiceAvoid", "How it writes: words and habits it avoids", true},
    {"voiceSamples", "How it writes: samples of its own texts (match this style, do not copy them)", true},
    {"rules", "Rules"},
    {"never", "Never say or promise"},
    {"faq", "Common customer questions"},
    {"address", "Address and places"},
    {"hours", "Opening hours and holidays"},
    {"companyId", "Company ID"},
    {"vatId", "VAT ID"},
    {"web", "Website"},
    {"facebook", "Facebook"},
    {"instagram", "Instagram"},
    {"tiktok", "TikTok"},
    {"x", "X"},
    {"linkedin", "LinkedIn"},
    {"google", "Google Business"},
    {"brand", "Brand colours and logo"},
};

}  // namespace

std::string build_business_profile_block(const Json& profile) {
    std::vector<std::string> described;
    bool has_style = false;
    for (const auto& [member, label, is_style] : lines) {
        const std::string_view text = base::trim(base::text(profile, member));
        if (text.empty()) continue;
        described.push_back(std::string{label} + ": " + base::shorten(text, max_line_length));
        has_style = has_style || is_style;
    }
    std::vector<std::string> style_rules;
    const std::string_view formality = base::text(profile, "formality");
    if (formality == "informal")
        style_rules.emplace_back("Address customers informally (in Czech tykat, in German du).");
    if (formality == "formal")
        style_rules.emplace_back("Address customers formally (in Czech vykat, in German Sie).");
    if (has_style) {
        style_rules.emplace_back(
            "Write every text for customers, posts and e-mails in this style, in whatever language it is "
            "written.");
    }
    described.insert(described.end(), style_rules.begin(), style_rules.end());
    if (described.empty()) return {};
    std::string body = base::shorten(base::join(described, "\n"), max_total_length);
    // Adds the instructions on how to address customers again if long answers have displaced them.
    for (const std::string& line : style_rules)
        if (!body.ends_with(line) && body.find(line + '\n') == body.npos) body += '\n' + line;
    return "\n\nAbout the user's business (from their settings):\n" + body;
}

}  // namespace business

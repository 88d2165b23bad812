#include "promotion/kit/kit.h"

#include <algorithm>

#include "base/ids.h"
#include "marketing_texts.h"

namespace marketing {

namespace {

// The digest in signature() depends on the order of the guides.
constexpr Guide all[] = {
    {"strategy", texts::strategy},
    {"copy", texts::copy},
    {"video", texts::video},
    {"release", texts::release},
    {"analytics", texts::analytics},
    {"connect-accounts", texts::connect_accounts},
    {"accessibility-alt-text", texts::accessibility_alt_text},
    {"google-business-profile", texts::google_business_profile},
    {"hooks-library", texts::hooks_library},
    {"inspiration", texts::inspiration},
    {"newsletter", texts::newsletter},
    {"references", texts::references},
    {"repurpose-video", texts::repurpose_video},
    {"product-photos", texts::product_photos},
    {"library-care", texts::library_care},
    {"post-preview", texts::post_preview},
    {"seo", texts::seo},
    {"geo", texts::geo},
    {"measure-results", texts::measure_results},
    {"languages", texts::languages},
    {"posting-schedule", texts::posting_schedule},
    {"post-check", texts::post_check},
    {"instagram-stories", texts::instagram_stories},
    {"brand-kit", texts::brand_kit},
    {"making-of-video", texts::making_of_video},
    {"photo-layouts", texts::photo_layouts},
    {"social-media", texts::social_media},
    {"video-production", texts::video_production},
    {"image-creative", texts::image_creative},
    {"copywriting", texts::copywriting},
    {"copy-editing", texts::copy_editing},
    {"content-strategy", texts::content_strategy},
    {"ad-creative", texts::ad_creative},
    {"paid-ads", texts::paid_ads},
    {"product-launch", texts::product_launch},
    {"community", texts::community},
    {"influencers", texts::influencers},
    {"psychology", texts::psychology},
    {"ideas", texts::ideas},
    {"marketing-plan", texts::marketing_plan},
    {"positioning", texts::positioning},
    {"competitors", texts::competitors},
    {"customer-research", texts::customer_research},
    {"lead-magnets", texts::lead_magnets},
    {"email", texts::email},
    {"pr", texts::pr},
    {"referrals", texts::referrals},
    {"offers", texts::offers},
    {"analytics-measurement", texts::analytics_measurement},
    {"free-tools", texts::free_tools},
    {"growth-loops", texts::growth_loops},
    {"social-media--platforms", texts::social_media_platforms},
    {"social-media--platform-limits", texts::social_media_platform_limits},
    {"social-media--post-templates", texts::social_media_post_templates},
    {"social-media--carousels", texts::social_media_carousels},
    {"social-media--short-form-video", texts::social_media_short_form_video},
    {"social-media--x-algorithm", texts::social_media_x_algorithm},
    {"video-production--edit-anatomy", texts::video_production_edit_anatomy},
    {"video-production--ai-video-prompting", texts::video_production_ai_video_prompting},
    {"video-production--product-demo", texts::video_production_product_demo},
    {"image-creative--ai-image-prompting", texts::image_creative_ai_image_prompting},
    {"ad-creative--hooks", texts::ad_creative_hooks},
    {"ad-creative--platform-specs", texts::ad_creative_platform_specs},
    {"ad-creative--short-video-specs", texts::ad_creative_short_video_specs},
    {"ad-creative--static-templates", texts::ad_creative_static_templates},
    {"copywriting--frameworks", texts::copywriting_frameworks},
    {"copywriting--natural-transitions", texts::copywriting_natural_transitions},
};

std::string digest() {
    std::string kit{texts::manifest};
    kit += texts::skill;
    for (const Guide& guide : all)
        kit.append(guide.topic).append(guide.text);
    return base::sha256_hex(kit);
}

}  // namespace

std::span<const Guide> guides() {
    return all;
}

const Guide* find_guide(std::string_view topic) {
    const auto* const found = std::ranges::find(all, topic, &Guide::topic);
    return found == std::end(all) ? nullptr : found;
}

const Json& manifest() {
    static const Json parsed = base::parse_json(texts::manifest).value();
    return parsed;
}

const Json& signature() {
    static const Json identity{
        {"id", manifest()["id"]}, {"version", manifest()["version"]}, {"digest", digest()}};
    return identity;
}

std::string_view general_instructions() {
    constexpr std::string_view separator = "---\n";
    constexpr std::string_view skill = texts::skill;
    return skill.substr(skill.find(separator, separator.size()) + separator.size());
}

}  // namespace marketing

#pragma once

#include "promotion/tools/call.h"

// Implementations of the tools in catalogue.h. Each returns data for the agent, or the protocol's `content`.
namespace media_tools {

// Library
Json list_media(const Call& call);
Json view_media(const Call& call);
Json rename_media(const Call& call);
Json audit_library(const Call& call);

// Media jobs, which run in the app
Json prepare_media(const Call& call);
Json make_cover(const Call& call);
Json repurpose_video(const Call& call);
Json media_job(const Call& call);

// Pictures that are ready at once
Json make_backdrop(const Call& call);
Json clean_product_photo(const Call& call);
Json preview_post(const Call& call);

// Project memory
Json set_brand(const Call& call);
Json get_brand(const Call& call);
Json set_rhythm(const Call& call);
Json get_rhythm(const Call& call);
Json save_reference(const Call& call);
Json list_references(const Call& call);

// Posts and newsletters
Json check_post(const Call& call);
Json get_insights(const Call& call);
Json make_newsletter(const Call& call);

// Cloud folders
Json list_cloud_media(const Call& call);
Json import_cloud_media(const Call& call);

// Returns a picture in the form in which the agent can see it.
Json picture_result(std::string_view jpeg);

}  // namespace media_tools

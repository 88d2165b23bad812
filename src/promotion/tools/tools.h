#pragma once

#include "promotion/tools/call.h"

// What each tool of the catalogue does. It gives what the agent reads, or the protocol's own `content`.
namespace media_tools {

// The library
Json list_media(const Call& call);
Json view_media(const Call& call);
Json rename_media(const Call& call);
Json audit_library(const Call& call);

// Copies that take their time: the app makes them
Json prepare_media(const Call& call);
Json make_cover(const Call& call);
Json repurpose_video(const Call& call);
Json media_job(const Call& call);

// Pictures that are there at once
Json make_backdrop(const Call& call);
Json clean_product_photo(const Call& call);
Json preview_post(const Call& call);

// What is remembered of a project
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

// Folders in the cloud
Json list_cloud_media(const Call& call);
Json import_cloud_media(const Call& call);

// A picture that the agent sees.
Json show_picture(std::string_view jpeg);

}  // namespace media_tools

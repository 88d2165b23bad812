#pragma once

#include "media/video/pipeline.h"
#include "promotion/media_store.h"

namespace promotion {

// Does the work of one media job: makes new copies in the library and gives their records as `outputs`, with
// an `error` that names the photos that had to be left out. The front end hears how far it is as
// "quarn:media-progress".
Json prepare_media_job(const store::Profile& profile, const Json& job, const std::stop_token& stop,
                       const media::Speech& speech = {});

}  // namespace promotion

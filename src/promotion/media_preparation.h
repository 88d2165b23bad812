#pragma once

#include "media/video/pipeline.h"
#include "promotion/media_store.h"

namespace promotion {

// Does the work of a media job: adds new copies to the library and returns their records as `outputs`, and in
// `error` the photos that had to be left out. Reports progress to the front end as "quarn:media-progress".
Json prepare_media_job(const store::Profile& profile, const Json& job, const std::stop_token& stop,
                       const media::Speech& speech = {});

}  // namespace promotion

#pragma once

#include <optional>
#include <string>
#include <vector>

#include "pictures/edit.h"
#include "promotion/media_store.h"

namespace promotion {

// The request of a media job, validated against the current library.
struct MediaRequest {
    struct Source {
        Json copy;  // record of the library's copy
        std::filesystem::path file;
        std::string title;      // empty: none
        pictures::Focus focus;  // used if `kind` is `photos`
        bool is_photo() const { return base::text_equals(copy, "type", "image"); }
    };
    struct Format {
        std::string name;
        pictures::Size size;
    };
    struct Logo {
        std::filesystem::path file;
        std::string position = "bottom-right";
        unsigned size = 15;  // percent of the picture's width
    };
    enum Kind {
        photos,  // each source on its own
        slides,  // one photo, cut into adjacent pictures
        collage,
        cover,
        video  // one video from all sources
    };

    Kind kind = photos;
    std::vector<Source> sources;
    std::vector<Format> formats;
    pictures::Focus focus;  // point that stays visible when a picture is cropped
    int slices = 0;
    std::optional<Logo> logo;
    Json options;

    bool needs_engine() const;
};

// Fails with a message that tells what is wrong with the request.
MediaRequest read_media_request(store::Connection& db, const std::filesystem::path& profile, const Json& job);

}  // namespace promotion

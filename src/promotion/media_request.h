#pragma once

#include <optional>
#include <string>
#include <vector>

#include "pictures/edit.h"
#include "promotion/media_store.h"

namespace promotion {

// What a media job asks for, checked against the library as it is now.
struct MediaRequest {
    struct Source {
        Json copy;  // its record
        std::filesystem::path file;
        std::string title;      // empty: none
        pictures::Focus focus;  // of a photo that is made by itself
        bool is_photo() const { return base::is_text(copy, "type", "image"); }
    };
    struct Format {
        std::string name;
        pictures::Size size;
    };
    struct Logo {
        std::filesystem::path file;
        std::string position = "bottom-right";
        unsigned size = 15;  // per cent of the picture's width
    };
    enum Kind {
        photos,  // each by itself
        slides,  // one photo, cut into pictures that continue each other
        collage,
        cover,
        video  // one of all sources
    };

    Kind kind = photos;
    std::vector<Source> sources;
    std::vector<Format> formats;
    pictures::Focus focus;  // what stays in view
    int slices = 0;
    std::optional<Logo> logo;
    Json options;

    bool needs_engine() const;
};

// Fails with the sentence that says what is wrong.
MediaRequest read_media_request(store::Connection& db, const std::filesystem::path& profile, const Json& job);

}  // namespace promotion

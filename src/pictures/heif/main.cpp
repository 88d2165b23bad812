// Converts the HEIF photo (HEIC, AVIF) on standard input to an upright JPEG with all of its pixels. Exits
// with 1 if it can't be read.
#include <cstdio>
#include <cstdlib>
#include <dlfcn.h>
#include <jpeglib.h>

#include "platform/parser_sandbox/parser_sandbox.h"

namespace {

constexpr int unreadable_exit_code = 1;

// Returns a function of the system's libheif. Exits if that isn't installed; the app can then read all photos
// except these.
template <class Function>
Function* find(const char* name) {
    static void* const library = ::dlopen("libheif.so.1", RTLD_NOW);
    void* const found = library ? ::dlsym(library, name) : nullptr;
    if (!found) std::exit(unreadable_exit_code);
    return reinterpret_cast<Function*>(found);
}

struct Outcome {
    int code;
    int detail;
    const char* message;
};
struct Context;
struct Photo;
struct Pixels;

void check(const Outcome& outcome) {
    if (outcome.code != 0) std::exit(unreadable_exit_code);
}

std::string profile_of(const Photo* photo) {
    const auto size = find<std::size_t(const Photo*)>("heif_image_handle_get_raw_color_profile_size");
    const auto read = find<Outcome(const Photo*, void*)>("heif_image_handle_get_raw_color_profile");
    std::string profile(size(photo), '\0');
    if (!profile.empty()) check(read(photo, profile.data()));
    return profile;
}

struct Rows {
    int width;
    int height;
    int bytes;  // from one row to the next
    const unsigned char* first;
};

void write_jpeg(const Rows& rows, const std::string& profile) {
    constexpr int quality = 95;
    jpeg_compress_struct jpeg{};
    jpeg_error_mgr errors{};
    jpeg.err = ::jpeg_std_error(&errors);
    jpeg_create_compress(&jpeg);
    ::jpeg_stdio_dest(&jpeg, stdout);
    jpeg.image_width = static_cast<JDIMENSION>(rows.width);
    jpeg.image_height = static_cast<JDIMENSION>(rows.height);
    jpeg.input_components = 3;
    jpeg.in_color_space = JCS_RGB;
    ::jpeg_set_defaults(&jpeg);
    ::jpeg_set_quality(&jpeg, quality, TRUE);
    ::jpeg_start_compress(&jpeg, TRUE);
    if (!profile.empty())
        ::jpeg_write_icc_profile(&jpeg, reinterpret_cast<const JOCTET*>(profile.data()),
                                 static_cast<unsigned>(profile.size()));
    for (int y = 0; y < rows.height; ++y) {
        auto* row = const_cast<JSAMPLE*>(rows.first + std::ptrdiff_t{y} * rows.bytes);
        ::jpeg_write_scanlines(&jpeg, &row, 1);
    }
    ::jpeg_finish_compress(&jpeg);
}

}  // namespace

int main() {
    constexpr int rgb = 1;
    constexpr int interleaved = 10;  // both heif_chroma_interleaved_RGB and heif_channel_interleaved
    const auto make = find<Context*()>("heif_context_alloc");
    const auto read = find<Outcome(Context*, const void*, std::size_t, const void*)>(
        "heif_context_read_from_memory_without_copy");
    const auto find_photo = find<Outcome(Context*, Photo**)>("heif_context_get_primary_image_handle");
    const auto decode = find<Outcome(const Photo*, Pixels**, int, int, const void*)>("heif_decode_image");
    const auto columns = find<int(const Pixels*, int)>("heif_image_get_width");
    const auto rows = find<int(const Pixels*, int)>("heif_image_get_height");
    const auto plane = find<const unsigned char*(const Pixels*, int, int*)>("heif_image_get_plane_readonly");

    const std::string file = parser_sandbox::read_input();
    parser_sandbox::enter_sandbox({.memory = std::size_t{4} << 30, .threads = true});
    Context* const context = make();
    check(read(context, file.data(), file.size(), nullptr));
    Photo* photo = nullptr;
    check(find_photo(context, &photo));
    Pixels* pixels = nullptr;
    check(decode(photo, &pixels, rgb, interleaved, nullptr));
    Rows found{columns(pixels, interleaved), rows(pixels, interleaved), 0, nullptr};
    found.first = plane(pixels, interleaved, &found.bytes);
    if (!found.first) return unreadable_exit_code;
    write_jpeg(found, profile_of(photo));
}

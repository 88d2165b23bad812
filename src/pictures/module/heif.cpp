#include <dlfcn.h>

#include "base/failure.h"
#include "pictures/module/source.h"

namespace pictures {

namespace {

// Its functions as libheif has had them since its first version. It is opened when the first such photo
// comes: where it isn't installed, nothing but these photos can't be read.
class Libheif {
  public:
    struct Outcome {
        int code;
        int detail;
        const char* message;
    };
    struct Context;
    struct Photo;
    struct Pixels;

    static constexpr int rgb = 1;
    static constexpr int interleaved = 10;  // as the order of the colours, and as the plane that has them

    Context* (*make)();
    void (*forget)(Context* context);
    Outcome (*read)(Context* context, const void* file, std::size_t size, const void* options);
    Outcome (*find_photo)(Context* context, Photo** photo);
    void (*forget_photo)(const Photo* photo);
    int (*width)(const Photo* photo);
    int (*height)(const Photo* photo);
    std::size_t (*profile_size)(const Photo* photo);
    Outcome (*profile)(const Photo* photo, void* bytes);
    Outcome (*decode)(const Photo* photo, Pixels** pixels, int colours, int order, const void* options);
    void (*forget_pixels)(const Pixels* pixels);
    int (*columns)(const Pixels* pixels, int plane);
    int (*rows)(const Pixels* pixels, int plane);
    const Byte* (*plane)(const Pixels* pixels, int plane, int* row_bytes);

    static const Libheif& get() {
        static const Libheif functions;
        return functions;
    }

  private:
    Libheif() {
        load("heif_context_alloc", make);
        load("heif_context_free", forget);
        load("heif_context_read_from_memory_without_copy", read);
        load("heif_context_get_primary_image_handle", find_photo);
        load("heif_image_handle_release", forget_photo);
        load("heif_image_handle_get_width", width);
        load("heif_image_handle_get_height", height);
        load("heif_image_handle_get_raw_color_profile_size", profile_size);
        load("heif_image_handle_get_raw_color_profile", profile);
        load("heif_decode_image", decode);
        load("heif_image_release", forget_pixels);
        load("heif_image_get_width", columns);
        load("heif_image_get_height", rows);
        load("heif_image_get_plane_readonly", plane);
    }

    template <class Function>
    void load(const char* name, Function& function) {
        function = library_ ? reinterpret_cast<Function>(::dlsym(library_, name)) : nullptr;
        if (!function) throw Failure{"This system can't read HEIF"};
    }

    void* const library_ = ::dlopen("libheif.so.1", RTLD_NOW | RTLD_LOCAL);
};

void check(const Libheif::Outcome& outcome) {
    if (outcome.code != 0) throw Failure{"Damaged HEIF"};
}

// Stands upright already, whatever its EXIF block says.
class HeifSource : public Source {
  public:
    explicit HeifSource(std::string_view file) : context_(heif_.make(), heif_.forget) {
        check(heif_.read(context_.get(), file.data(), file.size(), nullptr));
        Libheif::Photo* photo = nullptr;
        check(heif_.find_photo(context_.get(), &photo));
        photo_.reset(photo);
        full = size = {heif_.width(photo), heif_.height(photo)};
        profile.resize(heif_.profile_size(photo));
        if (!profile.empty()) check(heif_.profile(photo, profile.data()));
        held_whole = true;
    }

    void start(const Wish&) override {
        Libheif::Pixels* pixels = nullptr;
        check(heif_.decode(photo_.get(), &pixels, Libheif::rgb, Libheif::interleaved, nullptr));
        pixels_.reset(pixels);
        next_ = heif_.plane(pixels, Libheif::interleaved, &row_bytes_);
        const Size made{heif_.columns(pixels, Libheif::interleaved),
                        heif_.rows(pixels, Libheif::interleaved)};
        if (!next_ || made != size) throw Failure{"Damaged HEIF"};
    }

    const Byte* next_row() override {
        const Byte* const row = next_;
        next_ += row_bytes_;
        return row;
    }

  private:
    const Libheif& heif_ = Libheif::get();
    std::unique_ptr<Libheif::Context, void (*)(Libheif::Context*)> context_;
    std::unique_ptr<const Libheif::Photo, void (*)(const Libheif::Photo*)> photo_{nullptr,
                                                                                  heif_.forget_photo};
    std::unique_ptr<const Libheif::Pixels, void (*)(const Libheif::Pixels*)> pixels_{nullptr,
                                                                                     heif_.forget_pixels};
    const Byte* next_ = nullptr;
    int row_bytes_ = 0;
};

}  // namespace

std::unique_ptr<Source> open_heif(std::string_view file) {
    return std::make_unique<HeifSource>(file);
}

}  // namespace pictures

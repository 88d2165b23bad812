#include "pictures/module/colors.h"

#include <lcms2.h>
#include <memory>

namespace pictures {

namespace {

using Profile = std::unique_ptr<void, decltype(&cmsCloseProfile)>;

bool is_srgb(const Profile& profile) {
    char name[64] = {};
    cmsGetProfileInfoASCII(profile.get(), cmsInfoDescription, "en", "US", name, sizeof name);
    return std::string_view{name, sizeof name}.find("sRGB") != std::string_view::npos;
}

}  // namespace

void convert_to_srgb(Picture& picture, std::string_view profile) {
    if (profile.empty() || picture.channels == 1) return;
    const Profile from{cmsOpenProfileFromMem(profile.data(), static_cast<cmsUInt32Number>(profile.size())),
                       &cmsCloseProfile};
    if (!from || cmsGetColorSpace(from.get()) != cmsSigRgbData || is_srgb(from)) return;
    const Profile srgb{cmsCreate_sRGBProfile(), &cmsCloseProfile};
    const cmsUInt32Number pixel = picture.channels == 4 ? TYPE_RGBA_8 : TYPE_RGB_8;
    const std::unique_ptr<void, decltype(&cmsDeleteTransform)> transform{
        cmsCreateTransform(from.get(), pixel, srgb.get(), pixel, INTENT_PERCEPTUAL, cmsFLAGS_COPY_ALPHA),
        &cmsDeleteTransform};
    if (!transform) return;
    cmsDoTransform(transform.get(), picture.pixels.data(), picture.pixels.data(),
                   static_cast<cmsUInt32Number>(picture.pixels.size() / std::size_t(picture.channels)));
}

}  // namespace pictures

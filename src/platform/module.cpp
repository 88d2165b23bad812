#include "platform/module.h"

#include <dlfcn.h>

#include "base/failure.h"
#include "platform/folders.h"

namespace platform {

void* load_module(const std::string& file, const char* symbol) {
    const auto program_folder = executable_path().parent_path();
    std::string reason;
    for (const auto& folder : {program_folder, program_folder / "../lib/tavrel"}) {
        void* const module = ::dlopen((folder / file).c_str(), RTLD_NOW | RTLD_LOCAL);
        if (module) {
            if (void* const found = ::dlsym(module, symbol)) return found;
        }
        if (reason.empty() || std::filesystem::exists(folder / file)) reason = ::dlerror();
    }
    throw Failure{reason};
}

}  // namespace platform

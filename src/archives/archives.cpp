#include "archives/archives.h"

#include "platform/module.h"

namespace archives {

const Functions& module() {
    static const auto& table =
        *static_cast<const Functions*>(platform::load_module("tavrel-archives.so", functions_symbol));
    return table;
}

}  // namespace archives

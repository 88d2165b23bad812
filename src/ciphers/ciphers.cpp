#include "ciphers/ciphers.h"

#include "platform/module.h"

namespace ciphers {

const Functions& module() {
    static const auto& table =
        *static_cast<const Functions*>(platform::load_module("tavrel-ciphers.so", functions_symbol));
    return table;
}

}  // namespace ciphers

#include "mail/messages.h"

#include <fmt/format.h>

#include "base/failure.h"
#include "platform/module.h"

namespace mail {

const Functions& module() {
    static const auto& table = *base::or_fail("Mail is unavailable", [] {
        return static_cast<const Functions*>(platform::load_module("tavrel-mail.so", functions_symbol));
    });
    return table;
}

OutgoingMessage write_message(std::string_view from, std::string_view to, std::string_view subject,
                              std::string_view text) {
    if (!module().is_address(from)) throw Failure{"The sender address is not valid"};
    if (!module().is_address(to)) throw Failure{fmt::format("Not a valid recipient: {}", to)};
    return base::or_fail("Cannot build the e-mail", [&] { return module().write(from, to, subject, text); });
}

}  // namespace mail

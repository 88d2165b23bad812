#include "attachments/documents/documents.h"

#include "platform/module.h"

namespace attachments {

const Documents& documents() {
    static const auto& table =
        *static_cast<const Documents*>(platform::load_module("tavrel-documents.so", documents_symbol));
    return table;
}

}  // namespace attachments

#include "attachments/documents/package.h"

#include "attachments/documents/sheet_text.h"

namespace attachments {

namespace {

struct Reader : XmlHandler {
    void start(std::string_view name, Attributes attributes) override {
        if (without_prefix(name) != "Relationship") return;
        const std::string_view type = attributes.get("Type");
        const std::string_view target = attributes.get("Target");
        const bool from_top = target.starts_with('/');
        const auto part = from_top ? std::filesystem::path{target.substr(1)} : folder / target;
        append_limited(
            all, 2 * max_sheets,
            Relation{std::string{attributes.get("Id")}, std::string{type.substr(type.rfind('/') + 1)},
                     part.lexically_normal().string()});
    }
    void end(std::string_view) override {}

    std::filesystem::path folder;
    std::vector<Relation> all;
};

}  // namespace

Relations::Relations(const Archive& archive, std::string_view part, UnpackLimit& limit) {
    const std::filesystem::path path{part};
    Reader reader;
    reader.folder = path.parent_path();
    auto member = archive.find(reader.folder / "_rels" / (path.filename().string() + ".rels"));
    if (!member) return;
    read_xml(std::move(*member), reader, limit);
    all_ = std::move(reader.all);
}

std::string Relations::part_with(std::string_view id) const {
    for (const Relation& relation : all_)
        if (relation.id == id) return relation.part;
    return "";
}

std::string Relations::part_of_kind(std::string_view kind) const {
    for (const Relation& relation : all_)
        if (relation.kind == kind) return relation.part;
    return "";
}

}  // namespace attachments

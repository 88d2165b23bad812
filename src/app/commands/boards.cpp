// Commands for boards, on which the user collects pictures, links, goals and notes.
#include "vision/boards.h"

#include "app/commands/areas.h"
#include "app/services.h"
#include "base/failure.h"
#include "base/ids.h"
#include "vision/link_preview.h"
#include "vision/photos.h"
#include "vision/pictures.h"
#include "vision/views.h"

namespace app {

namespace {

using store::Connection;
using store::Record;
using store::Table;

std::string_view board_in(const Json& payload LIFETIME_BOUND) {
    return base::text(payload, "boardId");
}
std::string_view id_in(const Json& payload LIFETIME_BOUND) {
    return base::text(payload, "id");
}

// Tells all open views of boards to reload, and returns `result`.
Json announce_change(Services& services, Json result) {
    services.profile.events("quarn:vision-changed", Json::object());
    return result;
}

template <auto change>
Json change_boards(Services& services, const Json& payload) {
    change(*services.workspace->lock(), payload);
    return announce_change(services, true);
}

// Whole boards

Json list_boards(Services& services, const Json&) {
    std::vector<Record> boards;
    Json lists;
    {
        const auto db = services.workspace->lock();
        boards = vision::read_board_rows(*db);
        lists["agents"] = vision::list_agent_choices(store::load_records(*db, Table::agents));
        lists["projects"] = vision::list_project_choices(store::load_records(*db, Table::projects));
    }
    lists["boards"] = vision::summarize_boards(boards, services.profile.folder);
    return lists;
}

Json show_board(Services& services, const Json& payload) {
    const Record board = vision::load_board(*services.workspace->lock(), id_in(payload));
    return vision::board_for_page(*board, services.profile.folder);
}

Json pick_card_of_the_day(Services& services, const Json&) {
    const std::vector<Record> boards = vision::read_board_rows(*services.workspace->lock());
    return vision::pick_card_of_the_day(boards, services.profile.folder);
}

Json save_board(Services& services, const Json& payload) {
    Json board = vision::save_board(*services.workspace->lock(), payload);
    return announce_change(services, vision::board_for_page(std::move(board), services.profile.folder));
}

// Deletes those of the pictures that no card uses. Needs the workspace lock, so that no card can start using
// one.
void delete_unused_pictures(Connection& db, const std::vector<std::string>& pictures) {
    vision::release_orphan_pictures(db, db.file().parent_path(), pictures);
}

void delete_board(Connection& db, const Json& payload) {
    vision::load_board(db, id_in(payload));
    if (!base::flag(payload, "confirmed")) throw Failure{"Confirm removing the board"};
    delete_unused_pictures(db, vision::delete_board(db, id_in(payload)));
}

// Cards

Json save_card(Services& services, const Json& payload) {
    Json card = vision::save_board_card(*services.workspace->lock(), board_in(payload),
                                        base::member(payload, "card"));
    return announce_change(services, vision::card_for_page(std::move(card), services.profile.folder));
}

void delete_card(Connection& db, const Json& payload) {
    delete_unused_pictures(db, vision::delete_card(db, board_in(payload), id_in(payload)));
}
void move_card(Connection& db, const Json& payload) {
    vision::move_card(db, board_in(payload), base::text(payload, "to"), id_in(payload));
}
void reorder(Connection& db, const Json& payload) {
    vision::reorder_cards(db, board_in(payload), base::texts(payload, "ids"));
}
void lay_out(Connection& db, const Json& payload) {
    vision::save_card_positions(db, board_in(payload), base::array(payload, "items"));
}

// Pictures

// Stores a picture and returns its name. Files are passed by path, since photos are large; pictures from the
// clipboard or a web page as bytes.
std::string store_picture(const std::filesystem::path& profile, const Json& payload) {
    if (const auto file = base::optional_text(payload, "path"))
        return vision::store_picture_file(profile, *file);
    const auto bytes = base::decode_base64(base::text(payload, "data"));
    if (!bytes) throw Failure{"The picture could not be read"};
    return vision::store_board_picture(profile, *bytes);
}

Json list_picture_files(Session&, const Json& payload) {
    return vision::expand_dropped_folders(base::texts(payload, "paths"));
}

Json add_image(Services& services, const Json& payload) {
    const std::filesystem::path& profile = services.profile.folder;
    const std::string picture = store_picture(profile, payload);
    Json fields;
    for (const char* const member : {"note", "title", "source", "area"})
        fields[member] = base::member(payload, member);
    fields = vision::build_image_card(profile, picture, std::move(fields));
    try {
        Json card = vision::save_board_card(*services.workspace->lock(), board_in(payload), fields);
        return announce_change(services, vision::card_for_page(std::move(card), profile));
    } catch (const std::exception&) {
        delete_unused_pictures(*services.workspace->lock(), {picture});
        throw;
    }
}

Json import_images(Services& services, const Json& payload) {
    vision::load_board(*services.workspace->lock(), board_in(payload));
    Json imported = vision::import_board_images(services.profile, board_in(payload), payload);
    for (Json& card : imported["added"])
        card = vision::card_for_page(std::move(card), services.profile.folder);
    return announce_change(services, std::move(imported));
}

Json load_picture(Services& services, const Json& payload) {
    Json card = vision::load_card_picture(services.profile, board_in(payload), id_in(payload));
    return announce_change(services, vision::card_for_page(std::move(card), services.profile.folder));
}

// The web

Json fetch_link(Session&, const Json& payload) {
    return vision::build_link_preview(base::text(payload, "url"));
}
Json preview_pictures(Session&, const Json& payload) {
    return vision::preview_picture_addresses(base::texts(payload, "urls"));
}
Json search_photos(Session&, const Json& payload) {
    return vision::search_photo_service(base::text(payload, "query"));
}

}  // namespace

std::vector<Command> board_commands() {
    return {
        {"vision_action", action_and_payload,
         Actions{"Unknown board action",
                 {
                     {"addImage", add_image},
                     {"board", show_board},
                     {"daily", pick_card_of_the_day},
                     {"deleteBoard", change_boards<delete_board>},
                     {"deleteCard", change_boards<delete_card>},
                     {"fetchLink", fetch_link},
                     {"importImages", import_images},
                     {"layout", change_boards<lay_out>},
                     {"list", list_boards},
                     {"loadPicture", load_picture},
                     {"moveCard", change_boards<move_card>},
                     {"pictureFiles", list_picture_files},
                     {"previews", preview_pictures},
                     {"reorder", change_boards<reorder>},
                     {"saveBoard", save_board},
                     {"saveCard", save_card},
                     {"searchPhotos", search_photos},
                 }}},
    };
}

}  // namespace app

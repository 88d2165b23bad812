#include <fcntl.h>
#include <fmt/format.h>

#include "base/failure.h"
#include "base/numbers.h"
#include "base/temporary_folder.h"
#include "net/hosts.h"
#include "promotion/cloud/folders.h"
#include "promotion/cloud/items.h"
#include "promotion/connected_accounts/api_calls.h"
#include "promotion/connected_accounts/tokens.h"
#include "promotion/media_files.h"
#include "promotion/publishing/sign_in.h"

namespace cloud {

namespace {

namespace fs = std::filesystem;

// Some services send the size as a string.
std::uint64_t size_of(const Json& item) {
    constexpr std::uint64_t max_bytes = 512ULL << 20;
    const Json& given = base::member(item, "size");
    const auto size = given.is_number_unsigned()
                          ? std::optional{given.get<std::uint64_t>()}
                          : base::parse_number<std::uint64_t>(base::text(item, "size"));
    if (!size) throw Failure{"Cloud file size unavailable"};
    if (*size == 0 || *size > max_bytes) throw Failure{"Cloud media must be 1 byte–512 MB"};
    return *size;
}

std::string checked_name(const Storage& storage, const Json& raw) {
    const auto item = read_item(storage, raw);
    if (!item || (*item)["folder"] == true) throw Failure{"Choose a supported photo or video"};
    std::string name = (*item)["name"];
    if (name.find_first_of(std::string_view{"/\\:\0", 4}) != std::string::npos || name == "..")
        throw Failure{"Cloud filename is unsafe"};
    return name;
}

net::Response send_cloud_request(const net::Request& request, const char* unreachable) {
    try {
        return net::send(request);
    } catch (const net::HttpFailure& failure) {
        if (failure.reason == net::HttpFailure::too_large)
            throw Failure{"Cloud file changed or exceeded its size limit"};
        throw Failure{failure.response_started ? "Cloud download interrupted" : unreachable};
    }
}

// Points the request to the server that stores the file, without the access token.
void redirect(const Storage& storage, const net::Response& response, net::Request& request) {
    const std::string address{response.header("location")};
    if (address.empty()) throw Failure{"OneDrive download address unavailable"};
    if (!net::parse_url(address)) throw Failure{"Invalid OneDrive download address"};
    const auto url = net::allowed_service_url(storage.redirect_purpose, address);
    if (!url) throw Failure{"OneDrive returned an unexpected download host"};
    request.url = url->text();
    request.headers = {{"User-Agent", "Tavrel/Promotion"}};
}

void download(const Storage& storage, net::Request request, std::uint64_t size, const fs::path& file) {
    const base::Descriptor target{::open(file.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600)};
    if (!target) throw Failure{"Cannot create cloud media copy"};
    std::uint64_t written = 0;
    request.on_data = [&](std::string_view piece) {
        base::or_fail("Cannot save cloud copy", [&] { base::write_all(target.get(), piece); });
        written += piece.size();
        return true;
    };
    request.max_bytes = size;
    request.idle_timeout = request.timeout;  // limits only idle time, as large videos take long on slow lines
    request.timeout = std::chrono::hours{24};
    net::Response response = send_cloud_request(request, "Cloud download unavailable");
    if (storage.redirect_purpose && response.status >= 300 && response.status < 400) {
        redirect(storage, response, request);
        response = send_cloud_request(request, "OneDrive download unavailable");
    }
    if (!response.is_success())
        throw Failure{fmt::format("Cloud download failed (HTTP {})", response.status),
                      publishing::failure_kind(response, "")};
    if (written != size) throw Failure{"Cloud file was incomplete"};
}

Json download_and_import(const promotion::WorkspaceAccess& workspace, const Json& account,
                         const std::string& item, const Json& run) {
    const Storage& storage = storage_of(account);
    if (base::text(account, "rootId").empty()) throw Failure{"Select a cloud folder first"};
    const Source source{account, connected_accounts::token_of_account(workspace, account)};
    const Json raw = storage.find(source, item);
    const std::string name = checked_name(storage, raw);
    const std::uint64_t size = size_of(raw);
    const std::string project{base::text(account, "projectId")};
    workspace.with_connection(
        [&](store::Connection& db) { promotion::check_media_library_limit(db, project, size); });
    const fs::path downloads = workspace.profile() / "promotion-downloads";
    base::or_fail("Cannot prepare cloud copy", [&] { base::make_private_folder(downloads); });
    const base::TemporaryFolder folder{downloads / "read-", "Cannot stage cloud media"};
    // The name in the cloud may be too long for a local file.
    const fs::path file = folder.path() / fs::path{"media"}.replace_extension(fs::path{name}.extension());
    download(storage, storage.download_request(source, item), size, file);

    const store::Record current_account = workspace.with_connection([&](store::Connection& db) {
        return connected_accounts::load_account(db, base::text(account, "id"));
    });
    if (base::member(*current_account, "revision") != base::member(account, "revision"))
        throw Failure{"Cloud connection changed while downloading"};
    return promotion::import_selected_media(workspace, project, file, run, {{"name", name}});
}

}  // namespace

Json import_media(const promotion::WorkspaceAccess& workspace, const Json& account, const std::string& item,
                  const Json& run) {
    return publishing::run_signed_in(workspace, account,
                                     [&] { return download_and_import(workspace, account, item, run); });
}

}  // namespace cloud

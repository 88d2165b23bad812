#include <cerrno>
#include <cstdio>
#include <fcntl.h>
#include <memory>
#include <sys/stat.h>
#include <unistd.h>
#include <zip.h>

#include "archives/module/functions.h"
#include "base/failure.h"
#include "base/open_files.h"

namespace archives {

namespace {

// A target for libzip that writes to our descriptor. With libzip's own one, the data could not be sent to the
// disk early, and others who sync a file meanwhile would wait for all of it.
struct Output {
    int file;
    const std::stop_token& stop;
    bool is_written = false;
    off_t writeback_end = 0;
    zip_error_t error{};
};

zip_int64_t fail(Output& output, int code) {
    ::zip_error_set(&output.error, code, errno);
    return -1;
}

zip_int64_t write_piece(Output& output, const void* data, zip_uint64_t length) {
    constexpr off_t writeback_size = 1 << 20;
    if (output.stop.stop_requested()) return fail(output, ZIP_ER_CANCELLED);
    try {
        base::write_all(output.file, {static_cast<const char*>(data), length});
    } catch (const Failure&) {
        return fail(output, ZIP_ER_WRITE);
    }
    const off_t end = ::lseek(output.file, 0, SEEK_CUR);
    if (end - output.writeback_end >= writeback_size) {
        base::start_writeback(output.file);
        output.writeback_end = end;
    }
    return static_cast<zip_int64_t>(length);
}

zip_int64_t report_status(Output& output, void* data) {
    struct stat info {};
    if (!output.is_written || ::fstat(output.file, &info) != 0) {
        errno = ENOENT;
        return fail(output, ZIP_ER_READ);
    }
    auto* const status = static_cast<zip_stat_t*>(data);
    ::zip_stat_init(status);
    status->valid = ZIP_STAT_SIZE;
    status->size = static_cast<zip_uint64_t>(info.st_size);
    return sizeof *status;
}

zip_int64_t handle_source_command(void* self, void* data, zip_uint64_t length, zip_source_cmd_t command) {
    Output& output = *static_cast<Output*>(self);
    switch (command) {
        case ZIP_SOURCE_SUPPORTS:
            return ::zip_source_make_command_bitmap(
                ZIP_SOURCE_OPEN, ZIP_SOURCE_READ, ZIP_SOURCE_CLOSE, ZIP_SOURCE_STAT, ZIP_SOURCE_ERROR,
                ZIP_SOURCE_FREE, ZIP_SOURCE_SEEK, ZIP_SOURCE_TELL, ZIP_SOURCE_BEGIN_WRITE, ZIP_SOURCE_WRITE,
                ZIP_SOURCE_SEEK_WRITE, ZIP_SOURCE_TELL_WRITE, ZIP_SOURCE_COMMIT_WRITE,
                ZIP_SOURCE_ROLLBACK_WRITE, ZIP_SOURCE_REMOVE, -1);
        case ZIP_SOURCE_STAT:
            return report_status(output, data);
        case ZIP_SOURCE_ERROR:
            return ::zip_error_to_data(&output.error, data, length);
        case ZIP_SOURCE_WRITE:
            return write_piece(output, data, length);
        case ZIP_SOURCE_SEEK_WRITE: {
            const auto* const seek = ZIP_SOURCE_GET_ARGS(zip_source_args_seek_t, data, length, &output.error);
            if (seek && ::lseek(output.file, seek->offset, seek->whence) >= 0) return 0;
            return fail(output, ZIP_ER_SEEK);
        }
        case ZIP_SOURCE_TELL_WRITE:
            return ::lseek(output.file, 0, SEEK_CUR);
        case ZIP_SOURCE_COMMIT_WRITE:
            output.is_written = true;
            return ::fsync(output.file) == 0 ? 0 : fail(output, ZIP_ER_CLOSE);
        default:
            return 0;
    }
}

[[noreturn]] void throw_write_error() {
    throw Failure{"Cannot write the archive"};
}

}  // namespace

void pack(int from, const char* name, int level, int archive, const std::stop_token& stop) {
    Output output{archive, stop};
    zip_source_t* const target = ::zip_source_function_create(handle_source_command, &output, nullptr);
    zip_t* const opened =
        target ? ::zip_open_from_source(target, ZIP_CREATE | ZIP_TRUNCATE, nullptr) : nullptr;
    if (!opened) {
        ::zip_source_free(target);
        throw_write_error();
    }
    std::unique_ptr<zip_t, void (*)(zip_t*)> zip{opened, &::zip_discard};
    std::FILE* const content = ::fdopen(::fcntl(from, F_DUPFD_CLOEXEC, 0), "rb");
    if (!content) throw_write_error();
    zip_source_t* const source = ::zip_source_filep(opened, content, 0, -1);
    const zip_int64_t entry = source ? ::zip_file_add(opened, name, source, 0) : -1;
    if (entry < 0) throw_write_error();
    const auto index = static_cast<zip_uint64_t>(entry);
    const zip_uint32_t mode = 0100644U << 16U;
    if (::zip_set_file_compression(opened, index, ZIP_CM_DEFLATE, static_cast<zip_uint32_t>(level)) != 0 ||
        ::zip_file_set_dostime(opened, index, 0, 0x21, 0) != 0 ||  // 1980-01-01, the earliest possible date
        ::zip_file_set_external_attributes(opened, index, 0, ZIP_OPSYS_UNIX, mode) != 0)
        throw_write_error();
    if (::zip_close(opened) != 0) throw_write_error();
    zip.release();
}

}  // namespace archives

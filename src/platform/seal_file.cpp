#include "platform/seal_file.h"

#include <cerrno>
#include <fcntl.h>
#include <sodium.h>
#include <unistd.h>
#include <vector>

#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "platform/seal.h"

namespace platform {

namespace {

namespace fs = std::filesystem;
using Bytes = std::vector<unsigned char>;

constexpr std::size_t chunk_size = 1 << 20;
constexpr std::size_t chunk_overhead = crypto_secretstream_xchacha20poly1305_ABYTES;
constexpr std::size_t header_size = crypto_secretstream_xchacha20poly1305_HEADERBYTES;
constexpr std::size_t key_size = crypto_secretstream_xchacha20poly1305_KEYBYTES;

[[noreturn]] void fail() {
    throw Failure{sealing_failure};
}

class Source {
  public:
    explicit Source(const fs::path& path) : file_(::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW)) {
        if (!file_) fail();
    }
    // Returns fewer bytes than `wanted_size` only at the end of the file.
    std::size_t read(unsigned char* bytes, std::size_t wanted_size) {
        std::size_t size = 0;
        while (size < wanted_size) {
            const ssize_t count = ::read(file_.get(), bytes + size, wanted_size - size);
            if (count < 0 && errno == EINTR) continue;
            if (count < 0) fail();
            if (count == 0) break;
            size += static_cast<std::size_t>(count);
        }
        return size;
    }

  private:
    base::Descriptor file_;
};

// A temporary file that replaces the target when it is complete.
class Target {
  public:
    explicit Target(const fs::path& path)
        : path_(path),
          temporary_path_(path.string() + ".part"),
          file_(
              ::open(temporary_path_.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC | O_NOFOLLOW, 0600)) {
        if (!file_) fail();
    }
    ~Target() {
        if (file_) ::unlink(temporary_path_.c_str());
    }
    Target(const Target&) = delete;
    void write(const unsigned char* bytes, std::size_t size) {
        base::write_all(file_.get(), {reinterpret_cast<const char*>(bytes), size});
    }
    void finish() {
        if (::fsync(file_.get()) != 0 || ::rename(temporary_path_.c_str(), path_.c_str()) != 0) fail();
        file_.reset();
    }

  private:
    const fs::path path_, temporary_path_;
    base::Descriptor file_;
};

}  // namespace

// Each file has its own key, which is stored at its beginning in sealed form.
void seal_file(const fs::path& file, const fs::path& sealed) {
    base::or_fail(sealing_failure, [&] {
        Source source{file};
        Target target{sealed};
        const std::string key = base::random_bytes(key_size);
        const std::string sealed_key = seal(key);
        crypto_secretstream_xchacha20poly1305_state state;
        unsigned char header[header_size];
        crypto_secretstream_xchacha20poly1305_init_push(&state, header,
                                                        reinterpret_cast<const unsigned char*>(key.data()));
        target.write(reinterpret_cast<const unsigned char*>(sealed_key.data()), sealed_key.size());
        target.write(header, header_size);
        Bytes plain(chunk_size), encrypted(chunk_size + chunk_overhead);
        for (bool is_last = false; !is_last;) {
            const std::size_t size = source.read(plain.data(), chunk_size);
            is_last = size < chunk_size;
            crypto_secretstream_xchacha20poly1305_push(
                &state, encrypted.data(), nullptr, plain.data(), size, nullptr, 0,
                is_last ? crypto_secretstream_xchacha20poly1305_TAG_FINAL : 0);
            target.write(encrypted.data(), size + chunk_overhead);
        }
        target.finish();
    });
}

void open_sealed_file(const fs::path& sealed, const fs::path& file) {
    base::or_fail(sealing_failure, [&] {
        Source source{sealed};
        std::string sealed_key(seal(std::string(key_size, '\0')).size(), '\0');
        unsigned char header[header_size];
        if (source.read(reinterpret_cast<unsigned char*>(sealed_key.data()), sealed_key.size()) !=
                sealed_key.size() ||
            source.read(header, header_size) != header_size)
            fail();
        const std::string key = open_sealed(sealed_key);
        crypto_secretstream_xchacha20poly1305_state state;
        if (crypto_secretstream_xchacha20poly1305_init_pull(
                &state, header, reinterpret_cast<const unsigned char*>(key.data())) != 0)
            fail();
        Target target{file};
        Bytes encrypted(chunk_size + chunk_overhead), plain(chunk_size);
        unsigned char tag = 0;
        while (tag != crypto_secretstream_xchacha20poly1305_TAG_FINAL) {
            const std::size_t size = source.read(encrypted.data(), encrypted.size());
            if (size < chunk_overhead ||
                crypto_secretstream_xchacha20poly1305_pull(&state, plain.data(), nullptr, &tag,
                                                           encrypted.data(), size, nullptr, 0) != 0)
                fail();
            target.write(plain.data(), size - chunk_overhead);
        }
        target.finish();
    });
}

}  // namespace platform

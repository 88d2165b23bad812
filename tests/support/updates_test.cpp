#include "support/updates.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sodium.h>

#include "archives/archives.h"
#include "base/failure.h"
#include "standins/redirects.h"
#include "standins/service.h"
#include "store/test_workspace.h"
#include "support/signature.h"

namespace support {
namespace {

namespace fs = std::filesystem;

std::string base64(const std::string& bytes) {
    std::string text(sodium_base64_encoded_len(bytes.size(), sodium_base64_VARIANT_ORIGINAL), '\0');
    ::sodium_bin2base64(text.data(), text.size(), reinterpret_cast<const unsigned char*>(bytes.data()),
                        bytes.size(), sodium_base64_VARIANT_ORIGINAL);
    text.pop_back();
    return text;
}

// Stand-in for the publisher of updates. Signs them as minisign does.
class Publisher {
  public:
    Publisher() { ::crypto_sign_keypair(open_.data(), secret_.data()); }

    std::string key() const {
        return base64("untrusted comment: a key\n" + base64("Ed12345678" + text(open_.data(), open_.size())) +
                      "\n");
    }
    std::string sign(const std::string& package, const std::string& comment) const {
        std::string digest(crypto_generichash_BYTES_MAX, '\0');
        ::crypto_generichash(bytes(digest), digest.size(), bytes(package), package.size(), nullptr, 0);
        const std::string first = signature_of(digest);
        return base64("untrusted comment: a signature\n" + base64("ED12345678" + first) +
                      "\ntrusted comment: " + comment + "\n" + base64(signature_of(first + comment)) + "\n");
    }

  private:
    static unsigned char* bytes(const std::string& text) {
        return reinterpret_cast<unsigned char*>(const_cast<char*>(text.data()));
    }
    static std::string text(const unsigned char* from, std::size_t size) {
        return {reinterpret_cast<const char*>(from), size};
    }
    std::string signature_of(const std::string& text) const {
        std::string signature(crypto_sign_BYTES, '\0');
        ::crypto_sign_detached(bytes(signature), nullptr, bytes(text), text.size(), secret_.data());
        return signature;
    }

    std::array<unsigned char, crypto_sign_PUBLICKEYBYTES> open_{};
    std::array<unsigned char, crypto_sign_SECRETKEYBYTES> secret_{};
};

std::string program(const std::string& version) {
    return "#!/bin/sh\n[ \"$1\" = --trial-start ] && echo " + version + "\n";
}

std::string zip(const fs::path& folder, const std::string& name, const std::string& content) {
    base::write_file(folder / "content", content);
    const base::Descriptor from{::open((folder / "content").c_str(), O_RDONLY | O_CLOEXEC)};
    const base::Descriptor to{::open((folder / "zip").c_str(), O_RDWR | O_CREAT | O_TRUNC | O_CLOEXEC, 0600)};
    archives::module().pack(from.get(), name.c_str(), 1, to.get(), {});
    return base::read_file(folder / "zip", 1 << 20);
}

// An installation that updates itself, and a stand-in for the update service.
class Update : public testing::Test {
  protected:
    Update() {
        standins::redirect("https://maker.example", service.address());
        fs::create_directories(folder.path / "versions" / "0.0.1");
        base::write_file(folder.path / "versions" / "0.0.1" / "tavrel", program("0.0.1"), 0755);
        base::write_file(folder.path / "updates-itself", "");
        fs::create_directory_symlink("versions/0.0.1", folder.path / "current");
    }

    std::optional<Installation> installation(const std::string& version = "0.0.1") const {
        return Installation::of(folder.path / "versions" / version / "tavrel");
    }
    Updates updates() {
        return {UpdateSource{"https://maker.example/updates/latest.json", maker.key(), "debian12-x86_64"},
                installation()};
    }
    void offer(const std::string& version, const std::string& package, const std::string& comment,
               const std::string& system = "debian12-x86_64") {
        service.on("/updates/latest.json", Json{{"version", version},
                                                {"notes", "New"},
                                                {"notesByLanguage", "none"},
                                                {"platforms",
                                                 {{system,
                                                   {{"url", "https://maker.example/package"},
                                                    {"signature", maker.sign(package, comment)}}}}}});
        service.on("/package", {net::make_response("application/octet-stream", package)});
    }
    std::string failure_of_install() {
        try {
            updates().install(folder.path, [&] { ++prepared; });
            return "installed";
        } catch (const Failure& failure) {
            return failure.what();
        }
    }
    std::string current() const { return fs::read_symlink(folder.path / "current").filename(); }

    standins::Service service;
    const TestFolder folder;
    const Publisher maker;
    int prepared = 0;
};

TEST_F(Update, IsTestedInstalledAndConfirmedOnceItsPageLoads) {
    offer("9.0.0", zip(folder.path, "tavrel", program("9.0.0")), "tavrel 9.0.0 debian12-x86_64");
    EXPECT_EQ(updates().check(),
              (Json{{"version", "9.0.0"}, {"notes", "New"}, {"notesByLanguage", nullptr}}));
    EXPECT_EQ(failure_of_install(), "installed");
    EXPECT_EQ(prepared, 1);
    EXPECT_EQ(current(), "9.0.0");

    const auto after = installation("9.0.0");
    EXPECT_FALSE(after->apply_fallback());
    after->confirm_start();
    EXPECT_FALSE(after->apply_fallback()) << "a confirmed update stays installed";
    EXPECT_EQ(current(), "9.0.0");
}

TEST_F(Update, FallsBackIfItsPageNeverLoads) {
    offer("9.0.0", zip(folder.path, "tavrel", program("9.0.0")), "tavrel 9.0.0 debian12-x86_64");
    EXPECT_EQ(failure_of_install(), "installed");
    const auto after = installation("9.0.0");
    EXPECT_FALSE(after->apply_fallback());
    EXPECT_EQ(after->apply_fallback(), folder.path / "current" / "tavrel");
    EXPECT_EQ(current(), "0.0.1");
    EXPECT_FALSE(installation()->apply_fallback());
}

TEST_F(Update, IsNotInstalledIfInvalid) {
    const std::string good = zip(folder.path, "tavrel", program("9.0.0"));
    const auto refuse = [&](const char* error, bool reaches_preparation) {
        prepared = 0;
        EXPECT_EQ(failure_of_install(), error);
        EXPECT_EQ(prepared, reaches_preparation);
        EXPECT_EQ(current(), "0.0.1");
    };
    constexpr const char* not_fetched = "The update could not be downloaded or its signature is not valid";
    offer("9.0.0", good, "tavrel 8.0.0 debian12-x86_64");  // an old package, offered as new
    refuse(not_fetched, false);
    offer("9.0.0", good, "tavrel 9.0.0 debian12-x86_64");
    service.on("/package", {net::make_response("application/octet-stream", good + "x")});
    refuse(not_fetched, false);
    service.on("/package", {net::make_response("text/plain", "gone", 404)});
    refuse(not_fetched, false);
    constexpr const char* not_installed = "The update could not be installed";
    offer("9.0.0", zip(folder.path, "tavrel", program("8.0.0")), "tavrel 9.0.0 debian12-x86_64");
    refuse(not_installed, true);
    offer("9.0.0", zip(folder.path, "../tavrel", program("9.0.0")), "tavrel 9.0.0 debian12-x86_64");
    refuse(not_installed, true);
}

TEST_F(Update, IsOfferedOnlyWhenItIsNewerAndForThisSystem) {
    offer("0.0.0.1", "", "");
    EXPECT_EQ(updates().check(), nullptr);
    offer("9.0.0", "", "", "debian13-x86_64");
    EXPECT_EQ(updates().check(), nullptr);
    EXPECT_EQ(failure_of_install(), "Check for updates first");
    service.on("/updates/latest.json", {net::make_response("text/html", "<html>")});
    EXPECT_EQ(failure_of_install(), "Could not check for updates");
    fs::remove(folder.path / "updates-itself");
    EXPECT_EQ(failure_of_install(), "Updates are not available");
}

TEST(Signature, OfMinisignIsVerified) {
    constexpr const char* key =
        "dW50cnVzdGVkIGNvbW1lbnQ6IG1pbmlzaWduIHB1YmxpYyBrZXkgREVGQzlFNTQ4REQzNkQ0NQpSV1JGYmRPTlZKNz"
        "gzbVBEZUZwTkxYeXgrVWU1UkhNbTZlNXRzMEtHSzdpYnF3Y0IweVVIb2k4RQo=";
    constexpr const char* signature =
        "dW50cnVzdGVkIGNvbW1lbnQ6IHNpZ25hdHVyZSBmcm9tIG1pbmlzaWduIHNlY3JldCBrZXkKUlVSRmJkT05WSjc4M2"
        "9XbWRnZWo3T080OWp1dXl2SXhhZlNidWNtMHR1eHJEdktMc0RkMzJtU01xYXZ0V0RWbTV0cHdIc2FBNWYrNTcwdEVi"
        "MXRaL2NvVkNJa0xzOFRncFFRPQp0cnVzdGVkIGNvbW1lbnQ6IHRhdnJlbCAwLjIuOTkgZGViaWFuMTIteDg2XzY0Cl"
        "ZCSkdyQTlCQ1ljbUlBZDIrMmQveDFDdmVtczNldHRhNkFnQ0pNMVJaa0RWRW1Rd0I4Q1RQTDlYN0lPaTBxU2YwMnBn"
        "blpmb0tVKy82NmFvWHlVcENnPT0K";
    const TestFolder folder;
    const auto comment = [&](const char* content) {
        base::write_file(folder.path / "package", content);
        const base::Descriptor file{::open((folder.path / "package").c_str(), O_RDONLY | O_CLOEXEC)};
        return signed_comment(file.get(), signature, key);
    };
    EXPECT_EQ(comment("A package of a few bytes.\n"), "tavrel 0.2.99 debian12-x86_64");
    EXPECT_EQ(comment("A package of some bytes.\n"), std::nullopt);
}

}  // namespace
}  // namespace support

#pragma once

#include <filesystem>
#include <map>
#include <string>
#include <string_view>
#include <vector>

// Programs that an agent may start although it may only work in its folder: confined, without a network.
namespace programs {

struct Approved {
    std::filesystem::path file;
    std::vector<std::string> first;  // arguments before those of the agent
};

// With what such programs are started. Whoever starts them (the app, or a tool server of an agent) reads it
// from the policy folder.
struct Policy {
    std::filesystem::path root;                // the work folder, the one place that they change
    std::filesystem::path home;                // the policy folder; of it they see the folder "home" alone
    std::filesystem::path runner;              // bubblewrap
    std::map<std::string, Approved> programs;  // by the names that agents use
    std::vector<std::string> sign_ins = {};    // the person's, where they lie in the work folder
};

std::string write_policy(const Policy& policy);
Policy read_policy(std::string_view text);  // fails with "Invalid sandbox policy"

inline constexpr const char* policy_file = "policy.json";

}  // namespace programs

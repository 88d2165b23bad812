#pragma once

#include <filesystem>
#include <map>
#include <string>
#include <string_view>
#include <vector>

// Programs that an agent may start although it may only work in its folder. They run confined and without a
// network.
namespace programs {

struct ApprovedProgram {
    std::filesystem::path file;
    std::vector<std::string> prefix_arguments;  // arguments before those of the agent
};

// How such programs are started. The app or an agent's tool server reads this from the policy folder.
struct Policy {
    std::filesystem::path root;        // the work folder, which is all that programs can change
    std::filesystem::path home;        // the policy folder, of which programs see only "home"
    std::filesystem::path bubblewrap;  // the program that confines them
    std::map<std::string, ApprovedProgram> programs;  // by the names that agents use
    std::vector<std::string> sign_ins = {};           // the user's sign-in files in the work folder
};

std::string serialize_policy(const Policy& policy);
Policy read_policy(std::string_view text);  // fails with "Invalid sandbox policy"

inline constexpr const char* policy_file = "policy.json";

}  // namespace programs

#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"

// Properties of the connection methods of accounts. The table is methods.json, with a row for each value of
// an account's `method`; the front end reads it, too. Code tests these properties instead of comparing method
// names. providers/agent_programs.h describes how agent programs are started and read.
namespace accounts {

struct Method {
    std::string name;         // value of the account's `method`
    std::string title;        // name shown to the user
    std::string description;  // name shown to other agents
    std::string provider;     // the only `provider` allowed; empty: there are several
    std::string program;      // executable that has to be installed

    bool agent = false;    // works with files and tools; false: only answers
    bool service = false;  // model service on the internet or at the account's `endpoint`
    bool local = false;    // model service on this computer
    // One account can use the existing sign-in of the program. Further accounts get their own.
    bool login = false;
    // How the user signs in: "code" asks for the code that the provider's page shows, "page" shows a code to
    // enter on that page, "window" opens the program in a terminal window. Empty: not possible from here.
    std::string signin;
    bool key = false;        // may need an API key, which is stored sealed
    bool reports = false;    // reports who is signed in and what is left of the limits
    bool forewarns = false;  // runs report how close a limit is; false: that has to be requested
    // How a run reports its tokens: "messages" for each message and then the total, "turns" with cached
    // tokens included in the input. Empty: not at all.
    std::string counts;

    bool models = false;             // a check of the account lists its models
    std::vector<std::string> names;  // models that are always available
    std::string family;              // accepted models: "claude", "openai" or "gemini"; empty: any
    std::string credits;             // model to continue with if the plan lacks credits for another
    // Model used if the user chooses none: the first listed one, or with "own" and "offered" the program's
    // default. "offered" and "listed" accept only listed models; "listed" and "needed" require one.
    std::string model;

    bool files = false;  // accepts files attached by the user
    bool reads = false;  // can read a project's folder without working in it
    // When runs get a browser: "always", or "needed" if the request seems to need one. Empty: never.
    std::string browser;
    // Who approves the actions of an agent that has to ask: "person" or "program". Empty: it can't ask.
    std::string decides;
    std::vector<std::string> efforts;  // offered on phones if the model lists none
    bool github = false;               // can use GitHub data that the user has approved
    bool quick = false;                // can be told to answer without its tools
    bool recalls = false;              // is told that it can search earlier chats
    std::string skills;                // skill format, if not that of Claude Code
    // File in the program's home folder with the user's instructions for all sessions.
    std::string instructions;
};

const std::vector<Method>& methods();
const Method* find_method(std::string_view name);
// Returns a method without any abilities if the account's is unknown.
const Method& method_of(const Json& account);

}  // namespace accounts

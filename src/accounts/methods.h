#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"

// An account's `method` says which kind it is. What each kind can do stands in methods.json, one row a kind,
// for this program and its pages; code asks the row instead of comparing words. How an agent program is
// started and read stands in providers/agent_programs.h.
namespace accounts {

struct Method {
    std::string name;      // the accounts' word for it
    std::string title;     // what people call it
    std::string told;      // what other agents are told that it is
    std::string provider;  // what such accounts must name as theirs; empty: there are several
    std::string program;   // the file that must be installed

    bool agent = false;      // works with files and tools; the others only answer
    bool service = false;    // somewhere on the internet, or at an address that the account tells
    bool local = false;      // answers on this computer
    bool login = false;      // knows the user of this computer; a further account gets a sign-in of its own
    std::string signin;      // from here; "code" wants the code that its page shows, "page" shows one for it,
                             // "window" asks in a window of its own
    bool key = false;        // may need a key, which is kept sealed
    bool reports = false;    // tells who is signed in, and what is left of the limits
    bool forewarns = false;  // its runs tell how near a limit is; else that has to be asked
    std::string counts;      // how a run tells the tokens that it takes: "messages" each, then all together;
                             // "turns", with what came from the cache in the input

    bool models = false;             // a check of the account lists its models
    std::vector<std::string> names;  // of models that it always has
    std::string family;              // whose models it takes: "claude", "openai", "gemini"; empty: any name
    std::string credits;             // the model that goes on where a plan lacks credits for another
    std::string model;  // when none is chosen, the first of the list answers. "own": the program chooses one;
                        // "offered": likewise, and it takes none but those of the list; "listed": needs one
                        // of the list; "needed": needs one, of whatever name

    bool files = false;   // takes the files that a person attaches
    bool reads = false;   // can look into a project's folder without working there
    std::string browser;  // "always", or "needed": only when the request seems to need one
    std::string decides;  // what an agent that asks may do: "person", "program"; empty: it cannot ask
    std::vector<std::string> efforts;  // that phones offer where the model lists none
    bool github = false;               // gets what the person has approved of their GitHub
    bool quick = false;                // can be told to answer without its tools
    bool recalls = false;              // is told that it can search earlier chats
    std::string skills;                // whose skills it knows, if not those of Claude Code
    std::string instructions;          // the file in its home with what the user wants of all its sessions
};

const std::vector<Method>& methods();
const Method* find_method(std::string_view name);
const Method& method_of(const Json& account);  // one that can do nothing when the account's is not known

}  // namespace accounts

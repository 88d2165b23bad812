#pragma once

#include "base/failure.h"
#include "promotion/media_store.h"
#include "promotion/publishing/api_calls.h"

// Tracks whether the sign-in of a channel, or of a service account, is still valid.
namespace publishing {

// Whether the channel is known to be signed out. Nothing is sent there until the user has signed in again.
bool is_signed_out(store::Connection& db, const Json& channel);

// Whether the sign-in has expired since the last call, so that the user is told only once.
bool record_new_expiry(store::Connection& db, const Json& channel);

// Stores in the channel, or in its account, that the network has ended the sign-in, or that it accepts it
// after all. Changes nothing if the user has signed in again since.
void set_signed_out(const promotion::WorkspaceAccess& workspace, const Json& record, bool is_signed_out);

// Runs requests in the name of a channel or an account. All of them go through here, so that the end of a
// sign-in is noticed wherever it shows first.
template <class Work>
auto run_signed_in(const promotion::WorkspaceAccess& workspace, const Json& record, Work&& work) {
    try {
        return work();
    } catch (const Failure& failure) {
        if (failure.kind == sign_in_ended) set_signed_out(workspace, record, true);
        throw;
    }
}

}  // namespace publishing

#pragma once

#include "base/failure.h"
#include "promotion/media_store.h"
#include "promotion/publishing/reply.h"

// Whether the sign-in behind a channel, or behind an account of a service, still holds.
namespace publishing {

// As far as is known. Then nothing is begun there until the person has signed in again.
bool is_signed_out(store::Connection& db, const Json& channel);

// Whether the sign-in has run out since the last call: nobody is told twice.
bool note_run_out(store::Connection& db, const Json& channel);

// Keeps in the stored channel, or in the account behind it, that the network has ended the sign-in, or that
// it takes it after all. What has been signed in to anew since stays as it is.
void set_signed_out(const promotion::Library& library, const Json& record, bool is_signed_out);

// Whatever is asked of a service in the name of a channel or an account goes through here, so that the end of
// a sign-in is noticed wherever it shows first.
template <class Work>
auto signed_in(const promotion::Library& library, const Json& record, Work&& work) {
    try {
        return work();
    } catch (const Failure& failure) {
        if (failure.kind == sign_in_ended) set_signed_out(library, record, true);
        throw;
    }
}

}  // namespace publishing

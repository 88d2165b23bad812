#pragma once

// Annotations for data that may be accessed only with a lock held, and for functions that must be called with
// it. The compiler checks them (cmake/Locks.cmake). NO_LOCK_CHECK disables the check in functions that take
// a lock conditionally or pass it on, which it can't follow.
#define GUARDED_BY(lock) __attribute__((guarded_by(lock)))
#define NEEDS_LOCK(lock) __attribute__((requires_capability(lock)))
#define NO_LOCK_CHECK __attribute__((no_thread_safety_analysis))

#pragma once

// What may be touched only while that lock is held, and functions that are called with it. The compiler
// refuses who does otherwise (cmake/Locks.cmake). Where a lock is taken only at times, or handed on, it can't
// follow, and is told so.
#define GUARDED_BY(lock) __attribute__((guarded_by(lock)))
#define NEEDS_LOCK(lock) __attribute__((requires_capability(lock)))
#define HANDS_LOCKS_ON __attribute__((no_thread_safety_analysis))

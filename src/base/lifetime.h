#pragma once

// Marks the parameter, or the object, that a returned view belongs to. Only one compiler reads it, for
// scripts/check-views.
#ifdef __clang__
#define LIFETIME_BOUND [[clang::lifetimebound]]
#else
#define LIFETIME_BOUND
#endif

#pragma once

// Marks the parameter, or the object, that a returned view belongs to: the compiler refuses who keeps it
// longer.
#define LIFETIME_BOUND [[clang::lifetimebound]]

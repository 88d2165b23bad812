#pragma once

// Marks the parameter, or the object, that a returned view refers to. The compiler rejects views that outlive
// it.
#define LIFETIME_BOUND [[clang::lifetimebound]]

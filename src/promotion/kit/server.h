#pragma once

namespace marketing {

// Runs the tool server tavrel_marketing, from which agents read one guide at a time.
void serve();

}  // namespace marketing

#pragma once

namespace marketing {

// The tool server tavrel_marketing, from which agents read one guide at a time.
void serve();

}  // namespace marketing

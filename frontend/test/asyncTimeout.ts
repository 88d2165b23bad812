import { configure } from "@testing-library/react";

/** On a busy machine, rendering can take more than a second. */
configure({ asyncUtilTimeout: 30_000 });

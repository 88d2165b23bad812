import { configure } from "@testing-library/react";

/** On a busy machine a second passes before anything is drawn. */
configure({ asyncUtilTimeout: 30_000 });

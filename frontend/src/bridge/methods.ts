import table from "../../../src/accounts/methods.json";

export type MethodName = keyof typeof table;

/** Capabilities of a kind of account. The members are described in src/accounts/methods.h. */
interface Method {
  title?: string;
  provider?: string;
  agent?: boolean;
  files?: boolean;
  service?: boolean;
  local?: boolean;
  login?: boolean;
  signin?: string;
  key?: boolean;
  reports?: boolean;
  forewarns?: boolean;
  names?: string[];
  model?: string;
  decides?: string;
  github?: boolean;
}

const methods: Record<string, Method | undefined> = table;

export const methodOf = ({ method }: { method: string }): Method => methods[method] ?? {};

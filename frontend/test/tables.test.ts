// @vitest-environment node
import { readFileSync, readdirSync } from "node:fs";
import { createElement } from "react";
import { renderToStaticMarkup } from "react-dom/server";
import { expect, test } from "vitest";
import methods from "../../src/accounts/methods.json";
import networks from "../../src/promotion/publishing/networks.json";
import { commands } from "../src/bridge/commands";
import { NetworkIcon } from "../src/components/NetworkIcon";
import { failureMessages } from "../src/components/failureMessage";
import { programs, serviceNames } from "../src/views/accounts/connectAccount";
import { channelMethods } from "../src/views/channels/connectionMethods";

const read = (path: string) => readFileSync(`../src/${path}`, "utf8");
const findNames = (pattern: RegExp, path: string) => [...read(path).matchAll(pattern)].map(([, name]) => name!);
/** Whether a row of that file begins with the name. */
const has = (path: string, name: string, begin = '{"') => read(path).includes(`${begin}${name}"`);
const iconOf = (name: string) => renderToStaticMarkup(createElement(NetworkIcon, { name }));

/**
 * Agent programs that were never tested with an unknown folder. Tavrel assumes that they read whatever any other one
 * reads.
 */
const untested = ["agy", "goose"];

function* requiredEntries(): Generator<[what: string, isThere: boolean]> {
  for (const command of Object.keys(commands)) yield [`${command} in access.cpp`, has("app/access.cpp", command, '"')];
  for (const [id, network] of Object.entries(networks)) {
    if (!("keys" in network)) continue;
    yield [`${id} in networks/networks.cpp`, has("promotion/networks/networks.cpp", id, '.platform = "')];
    yield [`${id} in NetworkIcon.tsx`, "isMail" in network || iconOf(id) !== iconOf("")];
    // Mailboxes with a password exist only in workspaces of earlier versions.
    yield [
      `${id} in channels/connectionMethods.ts`,
      id === "email" || channelMethods().some(({ platforms }) => platforms.includes(id)),
    ];
  }
  for (const [id, method] of Object.entries(methods))
    yield [`${id} in accounts/connectAccount.ts`, !("program" in method) || programs.some((one) => one.method === id)];
  for (const service of findNames(/^ {4}\{"([\w-]+)", "\//gm, "accounts/profile.cpp")) {
    yield [`${service} in hosts.cpp`, has("net/hosts.cpp", service)];
    yield [`${service} in accounts/connectAccount.ts`, service in serviceNames()];
  }
  for (const file of readdirSync("../src", { recursive: true, encoding: "utf8" })) {
    if (/^(?!app|store).*settings_rows\.h$/.test(file))
      yield [`${file} in app/settings_rows.cpp`, has("app/settings_rows.cpp", file, '#include "')];
    if (/^promotion\/networks\/.*\.cpp$/.test(file))
      for (const host of findNames(/\baddress\("([\w-]+)"/g, file))
        yield [`${host} in hosts.cpp`, has("net/hosts.cpp", host)];
  }
  for (const kind of [...findNames(/^ {4}\{"(\w+)",\s/gm, "runs/failure_cause.cpp"), "other"]) {
    yield [`fail-${kind} in localized_texts.inc`, has("base/localized_texts.inc", `fail-${kind}`)];
    yield [`${kind} in failureMessage.ts`, kind in failureMessages];
  }
  for (const [catalogue, server, begin] of [
    ["tools/agents/catalogue.json", "tools/agents/server.cpp", '.tool = "'],
    ["promotion/tools/texts/catalogue.json", "promotion/tools/server.cpp"],
    ["vision/catalogue.json", "vision/server.cpp"],
  ] as const)
    for (const { name } of JSON.parse(read(catalogue)) as { name: string }[])
      yield [`${name} in ${server}`, has(server, name, begin)];
  const all = [
    ...Object.values(methods).flatMap((method) => ("agent" in method && "program" in method ? method.program : [])),
    ...findNames(/^ {4}\{"\w+", "(\w+)", "/gm, "accounts/agent_command.cpp"),
  ];
  for (const program of all.filter((name) => !untested.includes(name))) {
    yield [`${program} in folder_contents.cpp`, has("providers/folder_contents.cpp", program)];
    yield [
      `${program}_home in program_home.h`,
      findNames(/(\w+)_home[,}]/g, "platform/program_home.h").includes(program),
    ];
    yield [`.${program} in autorun_paths.h`, has("programs/autorun_paths.h", program, '".')];
  }
}

test("an entry of one table exists in all other tables that need it", () => {
  const all = [...requiredEntries()];
  expect(all.length).toBeGreaterThan(90);
  expect(all.filter(([, isThere]) => !isThere).map(([what]) => what)).toEqual([]);
});

// @vitest-environment node
import { readFileSync, readdirSync } from "node:fs";
import { createElement } from "react";
import { renderToStaticMarkup } from "react-dom/server";
import { expect, test } from "vitest";
import methods from "../../src/accounts/methods.json";
import networks from "../../src/promotion/publishing/networks.json";
import { commands } from "../src/bridge/commands";
import { NetworkSign } from "../src/parts/NetworkSign";
import { ownWords } from "../src/parts/problemOf";
import { programs, serviceNames } from "../src/views/accounts/connecting";
import { allWays } from "../src/views/channels/ways";

const read = (path: string) => readFileSync(`../src/${path}`, "utf8");
const named = (pattern: RegExp, path: string) => [...read(path).matchAll(pattern)].map(([, name]) => name!);
/** Whether a row of that file begins with the name. */
const has = (path: string, name: string, begin = '{"') => read(path).includes(`${begin}${name}"`);
const signOf = (name: string) => renderToStaticMarkup(createElement(NetworkSign, { name }));

/**
 * Agent programs that were never tested with an unknown folder. Tavrel assumes that they read whatever any other one
 * reads.
 */
const untried = ["agy", "goose"];

function* needed(): Generator<[what: string, isThere: boolean]> {
  for (const command of Object.keys(commands)) yield [`${command} in access.cpp`, has("app/access.cpp", command, '"')];
  for (const [id, network] of Object.entries(networks)) {
    if (!("keys" in network)) continue;
    yield [`${id} in networks/networks.cpp`, has("promotion/networks/networks.cpp", id, '.platform = "')];
    yield [`${id} in NetworkSign.tsx`, "isMail" in network || signOf(id) !== signOf("")];
    // Mailboxes with a password exist only in workspaces of earlier versions.
    yield [`${id} in channels/ways.ts`, id === "email" || allWays().some(({ platforms }) => platforms.includes(id))];
  }
  for (const [id, method] of Object.entries(methods))
    yield [`${id} in accounts/connecting.ts`, !("program" in method) || programs.some((one) => one.method === id)];
  for (const service of named(/^ {4}\{"([\w-]+)", "\//gm, "accounts/profile.cpp")) {
    yield [`${service} in hosts.cpp`, has("net/hosts.cpp", service)];
    yield [`${service} in accounts/connecting.ts`, service in serviceNames()];
  }
  for (const file of readdirSync("../src", { recursive: true, encoding: "utf8" })) {
    if (/^(?!app|store).*settings_rows\.h$/.test(file))
      yield [`${file} in app/settings_rows.cpp`, has("app/settings_rows.cpp", file, '#include "')];
    if (/^promotion\/networks\/.*\.cpp$/.test(file))
      for (const host of named(/\baddress\("([\w-]+)"/g, file))
        yield [`${host} in hosts.cpp`, has("net/hosts.cpp", host)];
  }
  for (const kind of [...named(/^ {4}\{"(\w+)",\s/gm, "runs/why_failed.cpp"), "other"]) {
    yield [`fail-${kind} in localized_texts.inc`, has("base/localized_texts.inc", `fail-${kind}`)];
    yield [`${kind} in problemOf.ts`, kind in ownWords];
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
    ...named(/^ {4}\{"\w+", "(\w+)", "/gm, "accounts/agent_command.cpp"),
  ];
  for (const program of all.filter((name) => !untried.includes(name))) {
    yield [`${program} in folder_contents.cpp`, has("providers/folder_contents.cpp", program)];
    yield [`${program}_home in program_home.h`, named(/(\w+)_home[,}]/g, "platform/program_home.h").includes(program)];
    yield [`.${program} in self_running_paths.h`, has("programs/self_running_paths.h", program, '".')];
  }
}

test("what stands in one table stands in all others that it needs", () => {
  const all = [...needed()];
  expect(all.length).toBeGreaterThan(90);
  expect(all.filter(([, isThere]) => !isThere).map(([what]) => what)).toEqual([]);
});

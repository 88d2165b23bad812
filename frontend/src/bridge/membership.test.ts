import { expect, test, vi } from "vitest";
import { setWriter } from "./channels";
import { joinProject } from "./membership";
import type { Agent, Project } from "./records";
import { workspace } from "./workspace";

const call = vi.hoisted(() => vi.fn());
vi.mock("./call", () => ({ call }));

test("an agent that gets work in another project joins it and keeps its default project", async () => {
  call.mockResolvedValue({ lists: {} });
  const agents = [{ id: "ada", name: "Ada", projects: ["shop"] }] as Agent[];
  const projects = [{ id: "shop" }, { id: "garden" }] as Project[];
  workspace.set((now) => ({ ...now, agents, projects }));
  for (const project of ["garden", "shop", "removed", ""]) await joinProject("ada", project);
  await joinProject("", "garden");
  const saved = call.mock.calls.map(([, { action, payload }]) => action === "save" && payload.value).filter(Boolean);
  expect(saved).toEqual([{ ...agents[0], projects: ["shop", "garden"] }]);
});

test.each([
  [["shop", "garden"], "garden", ["garden"]],
  [["shop", "garden"], "", []],
  [["shop"], "", ["shop"]], // without a project, it would find no photos
])("with the projects %j, the writer for a channel of “%s” joins %j", async (ids, projectId, joined) => {
  call.mockReset().mockResolvedValue({ lists: {} });
  const projects = ids.map((id) => ({ id }) as Project);
  workspace.set((now) => ({ ...now, agents: [{ id: "ada", name: "Ada" } as Agent], projects }));
  await setWriter({ id: "news", projectId }, "ada");
  const saved = call.mock.calls.map(([, { action, payload }]) => action === "save" && payload.value).filter(Boolean);
  expect(saved).toMatchObject([{ projects: joined, publishChannels: ["news"] }]);
});

import type { Agent, Project } from "../bridge/records";
import { Avatar } from "./Avatar";
import { ProjectIcon } from "./ProjectIcon";

export const agentOption = ({ id, name, role, avatar }: Agent) => ({
  value: id,
  label: name,
  hint: role,
  picture: <Avatar face={avatar} size={22} />,
});

export const projectOption = ({ id, name, icon }: Project) => ({
  value: id,
  label: name,
  picture: <ProjectIcon icon={icon} name={name} size={22} />,
});

import type { Message } from "../../bridge/records";

/** A message in a chat that can continue in several ways. */
export interface MessageNode extends Message {
  sourceId?: string;
  parentId?: string | null;
  /** Only its position is known. */
  unreadable?: boolean;
}

interface Branch {
  messages: MessageNode[];
  /** All versions of a message by its id, including itself. Only contains messages with several versions. */
  versions: Map<string, MessageNode[]>;
}

function groupByParent(all: readonly MessageNode[]): Map<string, MessageNode[]> {
  const children = new Map<string, MessageNode[]>();
  for (const node of all) {
    const siblings = children.get(node.parentId ?? "");
    if (siblings) siblings.push(node);
    else children.set(node.parentId ?? "", [node]);
  }
  return children;
}

/** Adds missing parent ids: native messages follow the previous one, unless rewritten from an earlier point. */
export const addParentIds = (all: readonly MessageNode[]): MessageNode[] =>
  all.map((node, index) => (node.parentId == null && index > 0 ? { ...node, parentId: all[index - 1]!.id } : node));

/**
 * Reconnects the messages around unreadable ones, whose ids are lost. An unreadable message gets the next parent id
 * that belongs to no known message, so that the branch continues there.
 */
export function closeGaps(all: readonly MessageNode[]): MessageNode[] {
  const known = new Set(all.map((node) => node.sourceId ?? node.id));
  return all.map((node, index) => {
    if (!node.unreadable) return node;
    const next = all.slice(index + 1).find(({ parentId }) => parentId && !known.has(parentId));
    const before = all[index - 1];
    if (next) known.add(next.parentId!);
    return { ...node, sourceId: next?.parentId ?? node.id, parentId: before ? (before.sourceId ?? before.id) : null };
  });
}

/** Returns the branch up to `end`: no messages if that is empty, all of them if it is missing or unknown. */
export function readBranch(all: readonly MessageNode[], end: string | null | undefined): Branch {
  const nodes = new Map(all.map((node) => [node.sourceId ?? node.id, node]));
  const versions = new Map<string, MessageNode[]>();
  if (end === "") return { messages: [], versions };
  if (!end || !nodes.has(end)) return { messages: [...all], versions };
  const children = groupByParent(all);
  const messages: MessageNode[] = [];
  const seen = new Set<MessageNode>();
  for (let node = nodes.get(end); node && !seen.has(node); node = nodes.get(node.parentId ?? "")) {
    seen.add(node);
    messages.push(node);
    const siblings = children.get(node.parentId ?? "") ?? [];
    if (siblings.length > 1) versions.set(node.id, siblings);
  }
  return { messages: messages.reverse(), versions };
}

/** Returns the id at which a version ends, following its newest continuation. */
export function findBranchEnd(all: readonly MessageNode[], from: MessageNode): string {
  const children = groupByParent(all);
  const seen = new Set<string>();
  let id = from.sourceId ?? from.id;
  for (let next = children.get(id)?.at(-1); next && !seen.has(id); next = children.get(id)?.at(-1)) {
    seen.add(id);
    id = next.sourceId ?? next.id;
  }
  return id;
}

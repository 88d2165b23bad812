import { expect, test } from "vitest";
import type { MessageNode } from "./branches";
import { findNewest, readImported } from "./imported";

const message = (id: string, role: string, text: string, metadata: object = {}): MessageNode => ({
  id,
  role,
  text,
  timestamp: 0,
  metadata,
});

const read = (provider: string, ...messages: MessageNode[]) =>
  readImported(messages, provider).messages.map(
    ({ role, text, collapsedTitle }) => `${collapsedTitle ? "collapsed" : role}: ${text}`,
  );

test.each<[string, string, MessageNode[], string[]]>([
  [
    "citations of ChatGPT are replaced by their text",
    "openai",
    [
      message("1", "assistant", "Rest. \ue200cite\ue202a\ue201 More \ue200cite\ue202b\ue201.", {
        metadata: {
          content_references: [{ matched_text: "\ue200cite\ue202a\ue201", alt: "([Notes](https://a.example))" }],
        },
      }),
    ],
    ["assistant: Rest. ([Notes](https://a.example)) More."],
  ],
  [
    "lists and code of Gemini keep their line breaks",
    "gemini",
    [message("1", "assistant", "Rye & wheat:\nrye\nwheat\n\nThat's all.")],
    ["assistant: Rye & wheat:  \nrye  \nwheat\n\nThat's all."],
  ],
  [
    "a canvas is shown as a document, other tool calls are collapsed",
    "openai",
    [
      message("1", "assistant", '{"name":"Letter","content":"Dear Petr"}', { recipient: "canmore.create_textdoc" }),
      message("2", "assistant", "print(1)", { recipient: "python" }),
      message("3", "tool", "1"),
      message("4", "assistant", "", {}),
      message("5", "user", "hidden", { metadata: { is_visually_hidden_from_conversation: true } }),
      message("6", "user", "exported", {
        source_metadata: { metadata: { is_visually_hidden_from_conversation: true } },
      }),
    ],
    ["assistant: **Letter**\n\nDear Petr", "collapsed: print(1)", "collapsed: 1"],
  ],
  [
    "unsupported blocks of Claude are removed",
    "anthropic",
    [message("1", "assistant", "So.\n```\nThis block is not supported on your current device yet.\n```\n\nDone.")],
    ["assistant: So.\nDone."],
  ],
  [
    "messages that programs write in the user's name are collapsed",
    "codex",
    [
      message("1", "user", "<environment_context>…"),
      message("2", "user", "<command-name>…"),
      message("3", "user", "<3 this"),
    ],
    ["collapsed: <environment_context>…\n\n<command-name>…", "user: <3 this"],
  ],
])("%s", (_, provider, messages, expected) => {
  expect(read(provider, ...messages)).toEqual(expected);
});

test("a tool's picture is added to the answer, which also replaces hidden messages", () => {
  const picture = { name: "poster.png", path: "/poster.png" };
  const { messages, moved } = readImported(
    [
      message("thoughts", "assistant", ""),
      message("made", "tool", "", { attachments: [picture] }),
      message("answer", "assistant", "Here it is."),
    ],
    "openai",
  );
  expect(messages.map(({ id, metadata }) => [id, metadata])).toEqual([["answer", { attachments: [picture] }]]);
  expect(moved.get("thoughts")).toBe("answer");
});

test("a chat without a stated end ends at its newest message", () => {
  const at = (id: string, parentId: string | null, timestamp: number) => ({
    ...message(id, "user", id),
    parentId,
    timestamp,
  });
  expect(findNewest([at("a", "root", 1), at("b", "a", 3), at("c", "a", 2)])).toBe("b");
  expect(findNewest([at("a", null, 1), at("b", null, 2)])).toBeUndefined();
});

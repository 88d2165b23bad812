import "../src/design/fonts";
import "../src/design/tokens.css";
import "../src/design/themes.css";
import "../src/design/looks.css";
import "../src/design/base.css";
import { Bell, Copy, Pencil, Plus, Send, Trash2 } from "lucide-react";
import { useState } from "react";
import { createRoot } from "react-dom/client";
import { syncAppearance } from "../src/design/appearance";
import type { Task } from "../src/bridge/records";
import { Activity, CurrentActivity } from "../src/components/Activity";
import { RunApproval } from "../src/components/Approval";
import { Avatar } from "../src/components/Avatar";
import { allFaces } from "../src/components/faces";
import { Badge } from "../src/components/Badge";
import { Button, IconButton } from "../src/components/Button";
import { RadioGroup, Tabs, Toggle } from "../src/components/Choice";
import { Composer } from "../src/components/Composer";
import { Dialog } from "../src/components/Dialog";
import { Diff } from "../src/components/Diff";
import { EmptyState } from "../src/components/EmptyState";
import { SearchField, TextArea, TextField } from "../src/components/Field";
import { FileChip } from "../src/components/FileChip";
import { Markdown } from "../src/components/Markdown";
import { Menu, Select } from "../src/components/Menu";
import { Card, CardRow, Page, Problem, Section } from "../src/components/Page";
import { Plan } from "../src/components/Plan";
import { ProjectIcon, projectIcons } from "../src/components/ProjectIcon";
import { Progress, BusyIndicator } from "../src/components/Progress";
import { Row } from "../src/components/Row";
import { RunChanges } from "../src/components/RunChanges";
import { NetworkIcon } from "../src/components/NetworkIcon";
import { Steps } from "../src/components/Steps";
import { SplitPanes } from "../src/components/SplitPanes";
import { Toasts, notify, report } from "../src/components/Toast";
import { Tooltips } from "../src/components/Tooltip";
import { VirtualList } from "../src/components/VirtualList";

/** Shows all components on one page, for checking a theme or a look: /dev/gallery.html */

const text = `## What I found

The report has **three** gaps, see [the page](https://example.org). <b>Raw HTML</b> stays text.

- prices from \`2024\`
- no sources
  1. for the chart
  2. for the table

> A quote that says little.

\`\`\`ts
export const total = (items: number[]) => items.reduce((sum, item) => sum + item, 0); // all of them
\`\`\`
`;

const posts = `Here is your week.

\`\`\`tavrel-posts
${JSON.stringify([
  { channel: "Our bakery", at: "2027-01-05 10:00", text: "The first rye loaves of the year are out.\nCome early!" },
  { channel: "Village group", text: "We are closed on Sunday." },
])}
\`\`\`
`;

const diff = `diff --git a/src/prices.ts b/src/prices.ts
--- a/src/prices.ts
+++ b/src/prices.ts
@@ -12,4 +12,5 @@ export function price
 const base = 100;
-const tax = 0.2;
+const tax = 0.21;
+const rounding = 2;
 return base;
`;

const row = { display: "flex", flexWrap: "wrap", gap: 10, alignItems: "center" } as const;
const many = Array.from({ length: 5000 }, (_, index) => ({ id: `chat-${index}`, title: `Conversation ${index + 1}` }));

const steps = [
  { kind: "say", text: "I'll look at how the prices are made first." },
  { kind: "read", text: "/home/me/shop/src/prices.ts" },
  { kind: "web", text: "Search: reduced tax rate" },
  { kind: "terminal", text: "npm test -- prices" },
].map((entry) => ({ ...entry, at: 0 }));
const plan = [
  { text: "Read how prices are made", status: "completed" },
  { text: "Find the new rate", status: "in_progress" },
  { text: "Change it and run the tests", status: "pending" },
];
const waiting = { id: "1", executionMode: "work", access: "ask", workingFolderCanonical: "/home/me/shop" } as Task;
const changed = { id: "2", changes: [{ status: "M", path: "src/prices.ts" }], pendingMerge: true } as Task;

function Gallery() {
  const [on, setOn] = useState(true);
  const [choice, setChoice] = useState("b");
  const [tab, setTab] = useState("first");
  const [name, setName] = useState("");
  const [open, setOpen] = useState(false);
  const [chosen, setChosen] = useState("chat-1");
  const options = ["Auto", "Fast", "Thorough"].map((label, index) => ({
    value: "abc"[index]!,
    label,
    hint: index ? "Costs more" : undefined,
  }));
  return (
    <Page wide title="Components" lead="What every view is made of.">
      <Section title="Press">
        <div style={row}>
          <Button tone="main" icon={Send} onPress={() => notify("Sent", { label: "Undo", run: () => undefined })}>
            Send
          </Button>
          <Button tone="agent">Let it work</Button>
          <Button onPress={() => report("Cannot open Explorer")}>Normal</Button>
          <Button tone="quiet">Quiet</Button>
          <Button tone="danger" icon={Trash2}>
            Delete
          </Button>
          <Button busy>Working</Button>
          <Button disabled>Disabled</Button>
          <Button size="small">Small</Button>
          <Button size="large" tone="main" onPress={() => setOpen(true)}>
            Open a dialog
          </Button>
          <IconButton icon={Bell} label="Notifications" shortcut="Mod+J" />
          <IconButton icon={Bell} label="Notifications" chosen />
          <Menu
            items={[
              { label: "Rename", icon: Pencil, shortcut: "F2", onChoose: () => undefined },
              { label: "Copy", icon: Copy, onChoose: () => undefined },
              { label: "Pinned", checked: true, onChoose: () => undefined },
              null,
              { label: "Delete", icon: Trash2, danger: true, onChoose: () => undefined },
            ]}
          >
            <Button icon={Plus}>Menu</Button>
          </Menu>
        </div>
      </Section>
      <Section title="Write and choose">
        <div style={{ display: "grid", gridTemplateColumns: "repeat(auto-fit, minmax(15rem, 1fr))", gap: 20 }}>
          <TextField label="Name" hint="Shown in the dock" value={name} onChange={setName} placeholder="Research" />
          <TextField
            label="Key"
            type="password"
            problem="The service did not accept it"
            value="secret"
            onChange={() => undefined}
          />
          <TextArea label="Instructions" value={name} onChange={setName} placeholder="What should it know?" />
          <div style={{ display: "grid", gap: 12, alignContent: "start", justifyItems: "start" }}>
            <SearchField label="Search chats" value={name} onChange={setName} />
            <Select label="Model" showLabel value={choice} options={options} onChange={setChoice} />
            <RadioGroup
              label="Speed"
              value={choice}
              options={options.map(({ hint: _, ...option }) => option)}
              onChange={setChoice}
            />
          </div>
          <Composer
            label="Message"
            placeholder="Write to Ada"
            text={name}
            onChange={setName}
            onSend={() => setName("")}
            onStop={() => undefined}
            above={<FileChip path="/home/me/offer.pdf" onRemove={() => undefined} />}
          >
            <IconButton icon={Plus} label="Add files" />
            <Select bare label="Model" value={choice} options={options} onChange={setChoice} />
          </Composer>
          <Toggle label="Start by itself" hint="Without asking each time" checked={on} onChange={setOn} />
        </div>
      </Section>
      <Section title="Show">
        <Tabs
          label="Parts"
          value={tab}
          tabs={[
            { value: "first", label: "Answer" },
            { value: "second", label: "Files", count: 3 },
          ]}
          onChange={setTab}
        >
          <div style={{ ...row, padding: "16px 0" }}>
            <Badge>plain</Badge>
            <Badge tone="you">yours</Badge>
            <Badge tone="agent" dot>
              working
            </Badge>
            <Badge tone="good">done</Badge>
            <Badge tone="warn">limit near</Badge>
            <Badge tone="bad">failed</Badge>
            <FileChip path="/home/me/offer.pdf" size={48200} onRemove={() => undefined} />
            <FileChip path="/home/me/project" folder onOpen={() => undefined} />
            <BusyIndicator small label="Reading the folder…" />
          </div>
        </Tabs>
        <div style={row}>
          {allFaces.map((face, index) => (
            <Avatar key={face} face={face} size={48} working={index === 1} />
          ))}
        </div>
        <div style={row}>
          {projectIcons.map(({ id, english }) => (
            <ProjectIcon key={id} icon={id} name={english} size={48} />
          ))}
        </div>
        <Steps
          steps={[
            { title: "Make a key", state: "done" },
            { title: "Paste it here", state: "now", content: <TextField label="Key" value="" onChange={() => {}} /> },
            { title: "Say who writes", state: "ahead" },
          ]}
        />
        <div style={{ display: "flex", flexWrap: "wrap", gap: 12 }}>
          {["discord", "reddit", "instagram", "facebook", "gmail", "linkedin", "outlook", "youtube", "tiktok", "x"].map(
            (name) => (
              <NetworkIcon key={name} framed name={name} />
            ),
          )}
        </div>
        <Progress label="Copying" value={0.62} />
        <Progress label="Searching" />
        <Problem problem="Local database operation failed; data was not reset" onRetry={() => undefined} />
        <Card>
          <CardRow leading={<Avatar face="v3-121-amina" />} title="Ada" detail="Research and reports">
            <Button size="small">Open</Button>
          </CardRow>
          <CardRow title="Ben" detail="Code">
            <Badge tone="good">connected</Badge>
          </CardRow>
        </Card>
      </Section>
      <Section title="Agents at work">
        <CurrentActivity entries={steps} />
        <Activity entries={steps} working />
        <Plan steps={plan} />
        <RunApproval task={waiting} name="Ben" />
        <RunChanges task={changed} />
      </Section>

      <Section title="Text and changes">
        <Markdown text={text} />
        <Markdown text={posts} />
        <Markdown streaming text="This answer still grows" />
        <Diff text={diff} />
      </Section>
      <Section title="Panes">
        <div style={{ height: 320, border: "1px solid var(--line)", borderRadius: 12, overflow: "hidden" }}>
          <SplitPanes
            id="gallery"
            label="Width of the list"
            side={
              <VirtualList
                rows
                label="Chats"
                items={many}
                identify={({ id }) => id}
                render={({ id, title }) => (
                  <Row
                    leading={<Avatar face={allFaces[Number(id) % allFaces.length]} size={30} />}
                    title={title}
                    detail="Yesterday's numbers"
                    trailing="5 min"
                    chosen={id === chosen}
                    onPress={() => setChosen(id)}
                    actions={<IconButton size="small" icon={Trash2} label="Delete" />}
                  />
                )}
              />
            }
          >
            <EmptyState title="No chat yet" action={<Button tone="main">Start one</Button>}>
              Everything that you and your agents say to each other is kept here.
            </EmptyState>
          </SplitPanes>
        </div>
      </Section>
      {open && (
        <Dialog
          title="Delete the agent?"
          lead="Its chats stay."
          onClose={() => setOpen(false)}
          footer={
            <>
              <Button onPress={() => setOpen(false)}>Cancel</Button>
              <Button tone="danger">Delete</Button>
            </>
          }
        >
          <Select label="Model" showLabel value={choice} options={options} onChange={setChoice} />
        </Dialog>
      )}
      <Toasts />
      <Tooltips />
    </Page>
  );
}

syncAppearance();
createRoot(document.getElementById("root")!).render(<Gallery />);

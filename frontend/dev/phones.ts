import type { Access } from "../src/views/phone/phones.ts";

type Answer = (args: any) => unknown;

const now = () => Math.floor(Date.now() / 1000);
const day = 86_400;

const phone = (id: string, name: string, seen: number, since: number) => ({
  id,
  name,
  lastSeen: now() - seen,
  createdAt: now() - since * day,
});

/** Simulates a computer to which these phones are connected. By default, there are three. */
export function phoneCommands(devices = samplePhones()): Record<string, Answer> {
  const access: Access = {
    enabled: devices.length > 0,
    port: 7731,
    tailscale: "http://100.64.0.7:7731",
    devices,
  };
  const actions: Record<string, (payload: any) => unknown> = {
    status: () => access,
    enable: ({ on }) => (access.enabled = on),
    revoke: ({ id }) => (access.devices = access.devices.filter((device) => device.id !== id)),
    pairCode: () => ({ code: "K7QM4XPA", expiresIn: 600, qr: drawCode(), secure: true }),
  };
  return { mobile_action: ({ action, payload }) => actions[action]!(payload) };
}

const samplePhones = () => [
  phone("a", "Android · Chrome · Tailscale", 60 * day, 90),
  phone("b", "iPhone · ikona · server Tavrel", 120, 20),
  phone("c", "iPad · Safari · server Tavrel", day, 5),
];

/** Draws a pattern that resembles a QR code. */
function drawCode(): string {
  const squares = Array.from({ length: 900 }, (_, at) =>
    (at * 7919) % 13 < 6 ? `M${20 + (at % 30) * 6} ${20 + Math.floor(at / 30) * 6}h6v6h-6z` : "",
  );
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 220 220"><rect width="220" height="220" fill="#fff"/><path d="${squares.join("")}"/></svg>`;
}

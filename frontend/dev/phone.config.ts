import { readFileSync } from "node:fs";
import react from "@vitejs/plugin-react";
import { type Plugin, defineConfig } from "vite";
import { languageModules } from "../vite.texts.ts";

const root = new URL("..", import.meta.url).pathname;

/** Serves the phone's page from its sources and updates it when they change. */
const page: Plugin = {
  name: "phone-page",
  configureServer: (server) => {
    server.middlewares.use(async (request, response, next) => {
      if (request.url?.split("?")[0] !== "/") return next();
      const html = readFileSync(`${root}src/phone/page.html`, "utf8");
      const script = '<script type="module" src="/src/phone/main.tsx"></script>';
      response.setHeader("Content-Type", "text/html");
      response.end(await server.transformIndexHtml("/", html.replace("<!--script-->", script)));
    });
  },
};

// A computer that accepts phones. Connections › Phone shows its port.
const computer = process.env.COMPUTER ?? "http://127.0.0.1:7731";

export default defineConfig({
  root,
  appType: "custom",
  plugins: [languageModules, react(), page],
  server: { host: "127.0.0.1", port: 1421, strictPort: true, proxy: { "/api": computer, "/avatars": computer } },
});

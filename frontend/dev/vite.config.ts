import { defineConfig, mergeConfig } from "vite";
import product from "../vite.config.ts";
import { standIn } from "./standIn.ts";

// With TAVREL_BACKEND (the address of `tavrel-headless --http`) the pages talk to the real back end.
const backend = process.env.TAVREL_BACKEND;

export default mergeConfig(
  product,
  defineConfig({
    root: new URL("..", import.meta.url).pathname,
    plugins: backend ? [] : [standIn()],
    // The built pages with the gallery of the components, apart from the product's own build.
    build: { outDir: "../build/pages", emptyOutDir: true, rolldownOptions: { input: ["index.html", "dev/gallery.html"] } },
    preview: { host: "127.0.0.1", port: Number(process.env.PORT ?? 1420), strictPort: true },
    server: { host: "127.0.0.1", port: Number(process.env.PORT ?? 1420), strictPort: true, proxy: backend ? { "/bridge": { target: backend, changeOrigin: true } } : undefined },
  }),
);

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
    server: { host: "127.0.0.1", port: Number(process.env.PORT ?? 1420), strictPort: true, proxy: backend ? { "/bridge": { target: backend, changeOrigin: true } } : undefined },
  }),
);

import { defineConfig, mergeConfig, type ProxyOptions } from "vite";
import product from "../vite.config.ts";
import { sample } from "./sample.ts";
import { standInBackEnd } from "./standInBackEnd.ts";

/** Forwards calls to a running `tavrel-headless --http`. The address that it prints is valid for one visitor. */
async function realBackEnd(address: string): Promise<Record<string, ProxyOptions>> {
  const { origin } = new URL(address);
  const visit = await fetch(address, { redirect: "manual" });
  const cookie = visit.headers.get("set-cookie")?.split(";")[0];
  if (!cookie) throw new Error("This address was used before. Start tavrel-headless again and take its new one.");
  return { "/bridge": { target: origin, changeOrigin: true, headers: { origin, cookie } } };
}

export default defineConfig(async () => {
  const address = process.env.TAVREL_BACKEND;
  const host = { host: "127.0.0.1", port: Number(process.env.PORT ?? 1420), strictPort: true };
  const proxy = address ? await realBackEnd(address) : undefined;
  return mergeConfig(product, {
    root: new URL("..", import.meta.url).pathname,
    plugins: address ? [] : [standInBackEnd(process.env.SAMPLE ? sample() : undefined)],
    // Builds the pages and the gallery of components, separately from the product's own build.
    build: {
      outDir: "../build/pages",
      emptyOutDir: true,
      rolldownOptions: { input: ["index.html", "dev/gallery.html"] },
    },
    preview: { ...host, proxy },
    server: { ...host, proxy, fs: { allow: [".", "../src/accounts", "../src/promotion/kit"] } },
  });
});

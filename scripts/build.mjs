// Builds the page to dist/page, and each Node program to dist/<name>/main.js.
import { existsSync } from "node:fs";
import path from "node:path";
import { build } from "vite";
import { root } from "./prepare.mjs";

const programs = ["desktop", "sqlite_server"];

await Promise.all([
  build({ configFile: path.join(root, "vite.config.ts"), logLevel: "warn" }),
  ...programs.filter((name) => existsSync(path.join(root, "libs", name, "main.ts"))).map(buildProgram),
]);

function buildProgram(name) {
  return build({
    configFile: false,
    root,
    logLevel: "warn",
    ssr: { target: "node" },
    build: {
      ssr: `libs/${name}/main.ts`,
      outDir: `dist/${name}`,
      emptyOutDir: true,
      target: "node20",
      minify: false,
      sourcemap: true,
      rollupOptions: { output: { entryFileNames: "main.js" } },
    },
  });
}

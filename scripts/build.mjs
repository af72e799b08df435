// Builds the page to dist/page, and each Node program to dist/<name>/main.js.
import { mkdirSync, readdirSync, renameSync, rmSync } from "node:fs";
import path from "node:path";
import { build } from "vite";
import { root } from "./prepare.mjs";

const programs = ["desktop", "sqlite_server"];
const finished = path.join(root, "dist");
// Built aside and moved when whole: the last build stays in use until then, and after a failure.
const staging = path.join(finished, `.building-${process.pid}`);

try {
  mkdirSync(staging, { recursive: true });
  await Promise.all([buildPage(), ...programs.map(buildProgram)]);
  for (const name of readdirSync(staging)) {
    rmSync(path.join(finished, name), { recursive: true, force: true });
    renameSync(path.join(staging, name), path.join(finished, name));
  }
} finally {
  rmSync(staging, { recursive: true, force: true });
}

function buildPage() {
  return build({
    configFile: path.join(root, "vite.config.ts"),
    logLevel: "warn",
    build: { outDir: path.join(staging, "page"), emptyOutDir: true },
  });
}

function buildProgram(name) {
  return build({
    configFile: false,
    root,
    logLevel: "warn",
    ssr: { target: "node" },
    build: {
      ssr: `libs/${name}/main.ts`,
      outDir: path.join(staging, name),
      emptyOutDir: true,
      target: "node20",
      minify: false,
      sourcemap: true,
      rollupOptions: { output: { entryFileNames: "main.js" } },
    },
  });
}

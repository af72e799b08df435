// Builds the page to dist/page, and each Node program to dist/<name>/main.js.
import { spawnSync } from "node:child_process";
import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import { build } from "vite";
import { root } from "./prepare.mjs";

const programs = ["desktop", "sqlite_server"];
/** With binaries, which no bundle can hold. All other packages are part of the programs: finding their files takes long at each start. */
const binaryPackages = ["better-sqlite3", "@open-spaced-repetition/binding"];
const finished = path.join(root, "dist");
// Built aside and moved when whole: the last build stays in use until then, and after a failure.
const staging = path.join(finished, `.building-${process.pid}`);

// A test run that builds has another one, and packages would bring their larger and slower files for development.
process.env.NODE_ENV = "production";
process.env.VITE_SOURCE_REVISION =
  spawnSync("git", ["rev-parse", "HEAD"], { cwd: root }).stdout?.toString().trim() ?? "";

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

async function buildPage() {
  await build({
    configFile: path.join(root, "vite.config.ts"),
    logLevel: "warn",
    build: { outDir: path.join(staging, "page"), emptyOutDir: true },
  });
  // By this the main process knows a page that it has downloaded.
  const { version } = JSON.parse(readFileSync(path.join(root, "package.json"), "utf8"));
  writeFileSync(path.join(staging, "page", "version.json"), JSON.stringify({ current: version }));
}

function buildProgram(name) {
  return build({
    configFile: false,
    root,
    logLevel: "warn",
    ssr: { target: "node", noExternal: true, external: binaryPackages },
    build: {
      ssr: `libs/${name}/main.ts`,
      outDir: path.join(staging, name),
      emptyOutDir: true,
      target: "node20",
      minify: false,
      sourcemap: true,
      rollupOptions: { output: { entryFileNames: "main.js", chunkFileNames: "[name].js" } },
    },
  });
}

// `npm run bench`: measures against the budgets. See bench/README.md.
import { spawn } from "node:child_process";
import { mkdtempSync, rmSync, symlinkSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import { pathToFileURL } from "node:url";
import { prepare, root, runScript } from "./prepare.mjs";

await runScript(async () => {
  prepare({ display: true });
  const screen = process.env.DISPLAY ? undefined : await startVirtualScreen();
  const folder = mkdtempSync(path.join(os.tmpdir(), "kessaro-bench-"));
  try {
    const { main } = await import(pathToFileURL(await buildProgram(folder)));
    process.exitCode = await main(process.argv.slice(2));
  } finally {
    rmSync(folder, { recursive: true, force: true });
    screen?.kill();
  }
});

/** Bundled as the application is, so that the same code runs. */
async function buildProgram(folder) {
  const { build } = await import("vite");
  await build({
    configFile: false,
    root,
    logLevel: "warn",
    ssr: { target: "node" },
    plugins: [sourceFolders()],
    build: {
      ssr: "bench/main.ts",
      outDir: folder,
      emptyOutDir: false,
      target: "node20",
      minify: false,
      sourcemap: true,
      rollupOptions: { output: { entryFileNames: "main.js" } },
    },
  });
  symlinkSync(path.join(root, "node_modules"), path.join(folder, "node_modules"), "junction");
  return path.join(folder, "main.js");
}

/** A bundled file still finds what lies beside its source. */
function sourceFolders() {
  return {
    name: "source-folders",
    transform(code, id) {
      if (!code.includes("import.meta.dirname")) return;
      return { code: code.replaceAll("import.meta.dirname", JSON.stringify(path.dirname(id))), map: null };
    },
  };
}

/** Xvfb picks a free display itself and tells its number on the third descriptor. */
function startVirtualScreen() {
  return new Promise((resolve, reject) => {
    const screen = spawn("Xvfb", ["-displayfd", "3", "-screen", "0", "1280x800x24", "-nolisten", "tcp"], {
      stdio: ["ignore", "ignore", "ignore", "pipe"],
    });
    screen.on("error", reject);
    screen.on("exit", () => reject(new Error("Xvfb ended before it was ready")));
    screen.stdio[3].once("data", (number) => {
      process.env.DISPLAY = `:${String(number).trim()}`;
      resolve(screen);
    });
  });
}

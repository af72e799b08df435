// `npm run bench`: measures against the budgets. See bench/README.md.
import { mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import { pathToFileURL } from "node:url";
import { prepare, root, runScript } from "./prepare.mjs";
import { provideScreen } from "./virtual_screen.mjs";

await runScript(async () => {
  prepare({ display: true });
  const endScreen = await provideScreen();
  const folder = mkdtempSync(path.join(os.tmpdir(), "kessaro-bench-"));
  const cleanUp = () => {
    endProcessesIn(folder);
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    endScreen();
  };
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) {
    process.once(signal, () => {
      cleanUp();
      process.exit(1);
    });
  }
  // All that is measured has its files in there, so that nothing stays behind.
  process.env.TMPDIR = folder;
  try {
    const { main } = await import(pathToFileURL(await buildProgram(folder)));
    process.exitCode = await main(process.argv.slice(2));
  } finally {
    cleanUp();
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

function endProcessesIn(folder) {
  for (const entry of readdirSync("/proc").filter((name) => /^\d+$/.test(name))) {
    try {
      if (readFileSync(`/proc/${entry}/cmdline`, "utf8").includes(folder)) process.kill(Number(entry), "SIGKILL");
    } catch {
      // It has ended meanwhile.
    }
  }
}

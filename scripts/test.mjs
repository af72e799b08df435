// `npm test`: sets up what is missing and runs every test, those in real windows included. Words after `--` go to Vitest.
import { spawnSync } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import { prepare, root, runScript } from "./prepare.mjs";

await runScript(async () => {
  prepare({ display: true });
  const folder = mkdtempSync(path.join(os.tmpdir(), "kessaro-test-"));
  const report = path.join(folder, "report.json");
  const { status } = spawnSync(
    process.execPath,
    [
      path.join(root, "node_modules", "vitest", "vitest.mjs"),
      "run",
      "--reporter=default",
      "--reporter=json",
      `--outputFile.json=${report}`,
      ...process.argv.slice(2),
    ],
    { cwd: root, stdio: "inherit", env: process.env },
  );
  const { numPassedTests, numFailedTests, numFailedTestSuites } = JSON.parse(readFileSync(report, "utf8"));
  rmSync(folder, { recursive: true });
  // A file that cannot even be loaded has no failed test of its own.
  const failed = numFailedTests || (status === 0 ? 0 : Math.max(1, numFailedTestSuites));
  console.log(`${numPassedTests} passed, ${failed} failed`);
  process.exitCode = status ?? 1;
});

// Brings a fresh checkout to the point where the application can run. Plain JavaScript on Node's own modules:
// it runs before any package is installed.
import { spawnSync } from "node:child_process";
import {
  accessSync,
  constants,
  existsSync,
  lstatSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { createRequire } from "node:module";
import path from "node:path";
import { fileURLToPath } from "node:url";

export const root = path.dirname(path.dirname(fileURLToPath(import.meta.url)));
const stampFile = path.join(root, "dist", "built_from.json");

export class SetupProblem extends Error {}

function say(text) {
  process.stderr.write(`kessaro: ${text}\n`);
}

export function prepare({ display = false } = {}) {
  const [major, minor] = process.versions.node.split(".").map(Number);
  if (major < 20 || (major === 20 && minor < 19) || major > 25) {
    throw new SetupProblem(`Node ${process.versions.node} is installed, Kessaro needs version 20.19 to 25.`);
  }
  installPackages();
  process.env.KESSARO_BROWSER = findBrowser() ?? installBrowser();
  if (display && !findProgram("Xvfb")) installDebian(["xvfb"], "a virtual screen for the tests");
  build();
}

function installPackages() {
  if (arePackagesCurrent()) return;
  say("installing packages (a minute, once) …");
  oneAtATime(() => {
    // Another start may have done it while this one waited.
    if (arePackagesCurrent()) return;
    // npm compiles the database engine where its binary cannot be downloaded. Most Nodes bring the headers for that.
    const nodeFolder = path.dirname(path.dirname(process.execPath));
    if (existsSync(path.join(nodeFolder, "include", "node"))) process.env.npm_config_nodedir ??= nodeFolder;
    run("npm", ["ci", "--no-audit", "--no-fund", "--loglevel=error"], "Installing the packages failed.");
  });
}

function arePackagesCurrent() {
  const folder = path.join(root, "node_modules");
  // Somebody's own arrangement: installing would empty what the link leads to.
  if (lstatSync(folder, { throwIfNoEntry: false })?.isSymbolicLink()) return true;
  const installed = statSync(path.join(folder, ".package-lock.json"), { throwIfNoEntry: false });
  const isNewer =
    installed !== undefined && installed.mtimeMs >= statSync(path.join(root, "package-lock.json")).mtimeMs;
  return isNewer && isEngineOfThisNode(folder);
}

/** The database engine is compiled for one version of Node. With another, nobody could open their notes. */
function isEngineOfThisNode(packages) {
  try {
    createRequire(import.meta.url)(path.join(packages, "better-sqlite3/build/Release/better_sqlite3.node"));
    return true;
  } catch {
    return false;
  }
}

/** Two installations at once would each empty the other's folder. */
function oneAtATime(install) {
  const lock = path.join(root, ".installing");
  for (;;) {
    try {
      writeFileSync(lock, String(process.pid), { flag: "wx" });
      break;
    } catch (error) {
      if (error.code !== "EEXIST") throw error;
      if (isAlive(Number(readFileSync(lock, "utf8"))))
        Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 500);
      else rmSync(lock, { force: true });
    }
  }
  try {
    install();
  } finally {
    rmSync(lock, { force: true });
  }
}

function isAlive(pid) {
  try {
    return pid > 0 && process.kill(pid, 0);
  } catch {
    return false;
  }
}

const browserNames = JSON.parse(readFileSync(path.join(root, "libs", "shell", "browser_names.json"), "utf8"));

function findBrowser() {
  const named = process.env.KESSARO_BROWSER;
  if (named) {
    if (!findProgram(named)) throw new SetupProblem(`KESSARO_BROWSER names "${named}", which is no program here.`);
    return findProgram(named);
  }
  for (const name of browserNames) {
    const found = findProgram(name);
    if (found) return found;
  }
}

function installBrowser() {
  installDebian(["chromium"], "Chromium, which shows the windows");
  const found = findBrowser();
  if (!found) throw new SetupProblem("Chromium was installed but cannot be found. Name a browser in KESSARO_BROWSER.");
  return found;
}

function findProgram(name) {
  const places = name.includes(path.sep) ? [""] : (process.env.PATH ?? "").split(path.delimiter);
  for (const place of places) {
    const file = path.join(place, name);
    try {
      accessSync(file, constants.X_OK);
      if (statSync(file).isFile()) return file;
    } catch {
      // Not here.
    }
  }
}

function installDebian(packages, purpose) {
  const asRoot = process.getuid?.() === 0 ? [] : ["sudo", "-n"];
  const may = asRoot.length === 0 || spawnSync("sudo", ["-n", "true"]).status === 0;
  if (!findProgram("apt-get") || !may) {
    throw new SetupProblem(`Please install ${purpose}: sudo apt-get install ${packages.join(" ")}`);
  }
  say(`installing ${purpose} …`);
  const apt = (...words) => {
    const [program, ...rest] = [...asRoot, "apt-get", ...words];
    return spawnSync(program, rest, {
      stdio: ["ignore", "ignore", "inherit"],
      env: { ...process.env, DEBIAN_FRONTEND: "noninteractive" },
    }).status;
  };
  const install = ["install", "-y", "-qq", "--no-install-recommends", ...packages];
  if (apt("update", "-qq") !== 0 || apt(...install) !== 0) {
    throw new SetupProblem(`Installing ${packages.join(", ")} failed. Please install it by hand and start again.`);
  }
}

/** Builds when a source is newer than the last build, or files came or went. */
export function build() {
  const sources = describeSources();
  if (existsSync(stampFile) && readFileSync(stampFile, "utf8") === sources) return;
  say("building …");
  run(process.execPath, [path.join(root, "scripts", "build.mjs")], "The build failed.");
  writeFileSync(stampFile, sources);
}

function describeSources() {
  let newest = 0;
  let count = 0;
  const look = (place) => {
    for (const entry of readdirSync(place, { withFileTypes: true })) {
      const file = path.join(place, entry.name);
      if (entry.isDirectory()) look(file);
      else if (!/\.test\.|\.md$/.test(entry.name)) {
        count++;
        newest = Math.max(newest, statSync(file).mtimeMs);
      }
    }
  };
  for (const place of ["client", "libs", "workers", "scripts"]) look(path.join(root, place));
  for (const file of ["package-lock.json", "vite.config.ts"])
    newest = Math.max(newest, statSync(path.join(root, file)).mtimeMs);
  return JSON.stringify({ newest, count });
}

function run(program, words, complaint) {
  const { status } = spawnSync(program, words, { cwd: root, stdio: ["ignore", "ignore", "inherit"] });
  if (status !== 0) throw new SetupProblem(complaint);
}

/** Runs a script's main function; a problem that the user can solve ends it with one line. */
export async function runScript(main) {
  try {
    await main();
  } catch (error) {
    if (!(error instanceof SetupProblem)) throw error;
    say(error.message);
    process.exit(1);
  }
}

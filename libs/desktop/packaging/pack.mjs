// Packs the built application into one program file that brings Node and all it needs, with the release feed that updates read.
import { spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { cpSync, existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createRequire } from "node:module";
import os from "node:os";
import path from "node:path";
import { build, root } from "../../../scripts/prepare.mjs";
import { common, flavour, linux } from "./settings.mjs";

/** The database engine's sources, and maps. */
const NOT_TO_RUN = /\/better-sqlite3\/(deps|src|build\/Release\/(obj|obj\.target|\.deps))(\/|$)|\.map$/;
/** Packages that others need only while they are installed. */
const BUILD_TOOLS = ["prebuild-install"];

const { version, dependencies } = JSON.parse(readFileSync(path.join(root, "package.json"), "utf8"));
const folder = path.join(root, "dist", "packed");

build();
const stage = mkdtempSync(path.join(os.tmpdir(), "kessaro-pack-"));
try {
  for (const program of ["desktop", "sqlite_server", "page"]) {
    const from = path.join(root, "dist", program);
    cpSync(from, path.join(stage, "program", program), { recursive: true, filter: (file) => !file.endsWith(".map") });
  }
  for (const { from, to } of common.resources) {
    const source = path.join(root, from);
    if (existsSync(source)) cpSync(source, path.join(stage, to), { recursive: true });
  }
  writeFileSync(path.join(stage, "package.json"), JSON.stringify({ type: "module" }));
  cpSync(process.execPath, path.join(stage, "node"));
  copyPackages();
  mkdirSync(folder, { recursive: true });
  writeProgram();
} finally {
  rmSync(stage, { recursive: true });
}

/** The packages that the main process and the SQLite server import, and what those need in turn. */
function copyPackages() {
  const programs = ["desktop", "sqlite_server"].flatMap((name) => {
    const folder = path.join(root, "dist", name);
    const scripts = readdirSync(folder).filter((file) => file.endsWith(".js"));
    return scripts.map((file) => readFileSync(path.join(folder, file), "utf8"));
  });
  const isImported = (name) => programs.some((text) => new RegExp(`(from |import\\()"${name}"`).test(text));
  const waiting = Object.keys(dependencies)
    .filter(isImported)
    .map((name) => ({ name, from: root }));
  const copied = new Set();
  for (const { name, from } of waiting) {
    const source = findPackage(name, from);
    if (!source) throw new Error(`The package "${name}" is missing`);
    if (copied.has(source)) continue;
    copied.add(source);
    const isNeeded = (file) => !NOT_TO_RUN.test(file) && path.basename(file) !== "node_modules";
    cpSync(source, path.join(stage, path.relative(root, source)), { recursive: true, filter: isNeeded });
    const description = JSON.parse(readFileSync(path.join(source, "package.json"), "utf8"));
    for (const needed of Object.keys(description.dependencies ?? {})) {
      if (!BUILD_TOOLS.includes(needed)) waiting.push({ name: needed, from: source });
    }
    // Of the binaries for all kinds of computers only that for this one is installed.
    for (const needed of Object.keys(description.optionalDependencies ?? {})) {
      if (findPackage(needed, source)) waiting.push({ name: needed, from: source });
    }
  }
}

function findPackage(name, from) {
  const places = createRequire(path.join(from, "package.json")).resolve.paths(`${name}/package.json`);
  return places.map((place) => path.join(place, name)).find((place) => existsSync(path.join(place, "package.json")));
}

function writeProgram() {
  const { status, stdout } = spawnSync("tar", ["-cz", "-C", stage, "."], { maxBuffer: 2 ** 30 });
  if (status !== 0) throw new Error("Packing failed: tar");
  const id = `${version}-${createHash("sha256").update(stdout).digest("hex").slice(0, 12)}`;
  const content = Buffer.concat([Buffer.from(starter(id)), stdout]);
  const file = linux.programFile(version, process.arch);
  writeFileSync(path.join(folder, file), content, { mode: 0o755 });
  const release = JSON.stringify({ version, file, sha512: createHash("sha512").update(content).digest("base64") });
  for (const channel of common.channels)
    writeFileSync(path.join(folder, `${channel}-${process.platform}.json`), release);
  console.log(path.join(folder, file));
}

/**
 * The archive follows the last line. It is unpacked at the first start of each version; others that are long unused go then.
 * A folder's time is that of its last start, but right after the unpacking that of the packing. Where the disk has no room for a new
 * version, the one before it starts: it can open the notes, or say what is wrong.
 */
function starter(id) {
  const lines = `#!/bin/sh
set -e
export KESSARO_RELEASE_FEED="\${KESSARO_RELEASE_FEED-${flavour.releaseFeed}}" KESSARO_STAGING=${!flavour.isProduction}
versions="\${XDG_CACHE_HOME:-$HOME/.cache}/kessaro"
folder="$versions/${id}"
if [ ! -d "$folder" ]; then
  if mkdir -p "$folder.$$" && tail -n +LINES "$0" | tar -xz -C "$folder.$$"; then
    mv -T "$folder.$$" "$folder" 2>/dev/null || rm -rf "$folder.$$"
    find "$versions" -mindepth 1 -maxdepth 1 -mtime +60 ! -name "${id}*" -exec rm -rf {} +
  else
    rm -rf "$folder.$$"
    folder="$(ls -dt "$versions"/* | grep -v "/${id}" | head -n 1)"
  fi
fi
touch "$folder" 2>/dev/null || true
KESSARO_PROGRAM_FILE="$(realpath "$0")" exec "$folder/node" "$folder/program/desktop/main.js" "$@"
`;
  return lines.replace("LINES", String(lines.split("\n").length));
}

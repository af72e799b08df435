/*
 * Checks the access policy against real files and links in a temporary folder made anew for each
 * test. `plant` builds the tree, and `isAllowed` turns the policy's answer into a boolean. With
 * `home` as the home folder, `home/kessaro` is the application's own, `kb` counts as a knowledge
 * base through its `kessaro.db`, and `secret.txt` lies outside both.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { SettingsStore } from "../settings_store.ts";
import { FileAccessPolicy } from "./file_access_policy.ts";

let root: string;
let settings: SettingsStore;
let policy: FileAccessPolicy;

/** Files end with their name, folders with "/", links with "-> target". */
function plant(...entries: string[]): void {
  for (const entry of entries) {
    const [name, target] = entry.split(" -> ");
    const place = path.join(root, name);
    mkdirSync(name.endsWith("/") ? place : path.dirname(place), { recursive: true });
    // The target is stored as written, so a relative one counts from the link's own folder, not
    // from `root`.
    if (target) symlinkSync(target, place);
    else if (!name.endsWith("/")) writeFileSync(place, name);
  }
}

async function isAllowed(name: string): Promise<boolean> {
  const file = path.join(root, name);
  try {
    expect(await policy.getAllowedLocalPath(file)).toBe(file);
    return true;
  } catch (error) {
    // Comparing the message keeps other failures, such as too many links, from passing as a plain
    // refusal.
    expect((error as Error).message).toBe(`Kessaro can only use files inside its own folders, not ${file}`);
    return false;
  }
}

beforeEach(() => {
  root = mkdtempSync(path.join(os.tmpdir(), "kessaro-policy-"));
  settings = new SettingsStore(path.join(root, "settings.json"));
  policy = new FileAccessPolicy(path.join(root, "home"), settings);
  plant("secret.txt", "home/kessaro/a/kessaro.db", "kb/kessaro.db", "kb/note.txt");
});
afterEach(() => rmSync(root, { recursive: true }));

// Each tree comes on top of the shared one. `kessaro-backup-99.db` has a fitting name but leads to
// `note.txt`, and the name is checked again after links are followed. `only` has a backup but no
// `kessaro.db`, and in `faked` that file is a link, so neither is a knowledge base.
test.each<[name: string, allowed: boolean, tree: string[]]>([
  ["home/kessaro/a/files/new.png", true, []],
  ["home/kessaro-other/x", false, []],
  ["home/kessaro/a/files/link", false, ["home/kessaro/a/files/link -> ../../../../secret.txt"]],
  ["kb/files/new.png", true, []],
  ["kb/backups", true, []],
  ["kb/note.txt", false, []],
  ["kb/other", false, []],
  ["kb/kessaro-backup-7.db-wal", true, []],
  ["kb/kessaro.db.new", true, []],
  ["kb/kessaro-backup-99.db", false, ["kb/kessaro-backup-99.db -> note.txt"]],
  ["only/kessaro.db", false, ["only/kessaro-backup-1.db"]],
  ["only/files/x", false, ["only/kessaro-backup-1.db"]],
  ["faked/files/x", false, ["faked/kessaro.db -> ../kb/kessaro.db"]],
  // A knowledge base inside another one's files, whose own files lie elsewhere.
  [
    "kb/files/inner/files/x",
    false,
    ["outside/", "kb/files/inner/kessaro.db", "kb/files/inner/files -> ../../../outside"],
  ],
  ["moved/files/x", true, ["outside/", "moved/kessaro.db", "moved/files -> ../outside"]],
])("%s: %s", async (name, allowed, tree) => {
  plant(...tree);
  expect(await isAllowed(name)).toBe(allowed);
});

test("the files of a database can be moved one after the other", async () => {
  // Needed for what follows: this success makes the policy remember `kb`, which it could no longer
  // recognise once `kessaro.db` is gone.
  expect(await isAllowed("kb/kessaro.db")).toBe(true);
  rmSync(path.join(root, "kb/kessaro.db"));
  expect(await isAllowed("kb/kessaro.db-wal")).toBe(true);
  expect(await isAllowed("kb/kessaro-backup-1.db-wal")).toBe(true);
});

test("what the user picks may be used, folders at later starts too", async () => {
  // Empty and undefined entries must be dropped, since `path.resolve("")` would give the current
  // folder.
  policy.allowPickedPaths(["", path.join(root, "secret.txt"), undefined]);
  policy.allowPickedPaths([path.join(root, "empty")], true);
  expect(await isAllowed("secret.txt")).toBe(true);
  // A new policy on the same settings file stands for a later start. Picked folders are read from
  // there; picked files live in memory only.
  policy = new FileAccessPolicy(path.join(root, "home"), new SettingsStore(path.join(root, "settings.json")));
  for (const name of ["files/x", "backups/x", "kessaro.db"]) expect(await isAllowed(`empty/${name}`)).toBe(true);
  // A picked folder opens its `files`, `backups` and database names, not everything in it, and
  // `empty2` does not pass for being inside `empty`.
  expect([await isAllowed("empty/x"), await isAllowed("empty2/files/x")]).toEqual([false, false]);
});

test("a chain of links ends somewhere", async () => {
  plant("home/kessaro/l0");
  // Reaching `l0` from `l40` takes 40 links, just the limit; from `l41` it takes 41.
  for (let index = 1; index <= 41; index++) plant(`home/kessaro/l${index} -> l${index - 1}`);
  expect(await isAllowed("home/kessaro/l40")).toBe(true);
  const chain = policy.getAllowedLocalPath(path.join(root, "home/kessaro/l41"));
  await expect(chain).rejects.toThrow("Too many symbolic links");
});

import { existsSync, lstatSync, mkdirSync, readdirSync, renameSync, rmSync, statSync } from "node:fs";
import path from "node:path";
import { readLocalKnowledgeBases } from "./files/knowledge_base_folder.ts";
import { holdsDatabases } from "./lost_notes.ts";

const LOCK = "kessaro.lock";

/**
 * The home folder under which the notes lie, in the folder `name`. People also clone this program's source to that place, and
 * would delete their notes with it: then they lie in `kessaro-notes`, beside the clone, and those that were in it are moved there.
 */
export async function findNotesHome(home: string, name: string): Promise<string> {
  const folder = path.join(home, name);
  const beside = path.join(home, "kessaro-notes");
  const target = path.join(beside, name);
  // The clone may have been moved or deleted since.
  if (!existsSync(path.join(folder, "package.json"))) return !holdsNotes(folder) && holdsNotes(target) ? beside : home;
  try {
    await moveNotes(folder, target);
    return beside;
  } catch (error) {
    console.error(`Your notes stay in ${folder}, since they could not be moved to ${target}:`, error);
    return home;
  }
}

/** What cannot be read may be a disk that is not connected: nothing is known of it. */
const holdsNotes = (folder: string) => existsSync(folder) && holdsDatabases(folder);

/** All of them or none. One whose name is taken there stays where it is. */
async function moveNotes(folder: string, target: string): Promise<void> {
  const chosen = await foldersChosenByHand(folder);
  const names = readdirSync(folder).filter((name) => isKnowledgeBase(path.join(folder, name)) && !chosen.has(name));
  const free = names.filter((name) => !existsSync(path.join(target, name)));
  if (free.length === 0) return;
  const release = await claim(path.join(folder, LOCK));
  const moved: string[] = [];
  try {
    mkdirSync(target, { recursive: true, mode: 0o700 });
    for (const name of free) {
      renameSync(path.join(folder, name), path.join(target, name));
      moved.push(name);
    }
  } catch (error) {
    for (const name of moved) renameSync(path.join(target, name), path.join(folder, name));
    throw error;
  } finally {
    release();
  }
  rmSync(path.join(folder, LOCK), { force: true });
  console.log(`Your notes were in ${folder}, which is a clone of Kessaro's source. They lie in ${target} now.`);
}

/** Somebody may have other things in the clone whose names begin in the same way. */
function isKnowledgeBase(folder: string): boolean {
  if (!/^(deleted-)?kessaro-/.test(path.basename(folder))) return false;
  const isOne =
    statSync(folder, { throwIfNoEntry: false })?.isDirectory() &&
    readdirSync(folder).some((name) => name.startsWith("kessaro.db") || name === "backups");
  // It may lead to its place from here, and to nothing from elsewhere.
  if (isOne && lstatSync(folder).isSymbolicLink()) throw new Error(`${folder} is a link`);
  return isOne === true;
}

/** The list of knowledge bases names their places, and these would be missing there. */
async function foldersChosenByHand(folder: string): Promise<Set<string>> {
  if (!existsSync(path.join(folder, "kessaro-browser", "kessaro.db"))) return new Set();
  const listed = await readLocalKnowledgeBases(folder);
  const names = listed.flatMap(({ _id, directory }) => {
    if (!directory || path.dirname(directory) !== folder) return [];
    const name = path.basename(directory);
    return name === `kessaro-${_id}` ? [] : name;
  });
  return new Set(names);
}

/** Fails while another copy of the application has the notes: it would write on into folders that are gone. Answers the way to end it. */
async function claim(lock: string): Promise<() => void> {
  const { default: Database } = await import("better-sqlite3");
  // A server that is about to end needs a moment.
  const holder = new Database(lock, { timeout: 1000 });
  try {
    holder.pragma("journal_mode = MEMORY");
    holder.exec("BEGIN EXCLUSIVE");
  } catch (error) {
    holder.close();
    throw error;
  }
  return () => void holder.close();
}

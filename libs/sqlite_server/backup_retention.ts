import { existsSync, readdirSync, statSync } from "node:fs";
import { readdir, stat, unlink } from "node:fs/promises";
import path from "node:path";
import { setTimeout as sleep } from "node:timers/promises";

const MAX_REMOVALS_FOR_SIZE = 100;
const DAY_IN_MS = 86_400_000;

/** Thins out a folder of backups: some days, some weeks, and no more than `maxSize` bytes. What somebody else has put there stays. */
export async function deleteOlderBackups(
  folder: string,
  daysToKeep: number,
  weeksToKeep: number,
  maxSize: number,
): Promise<void> {
  for (const name of await getBackupsToDelete(folder, daysToKeep, weeksToKeep)) {
    console.log("Deleting staled backup", path.join(folder, name));
    await unlinkWithRetry(path.join(folder, name));
  }
  for (let removals = 0; removals < MAX_REMOVALS_FOR_SIZE; removals++) {
    const backups = await listBackups(folder);
    if (backups.length <= 1 || (await sizeOf(folder, backups)) <= maxSize) return;
    const [oldest] = backups.sort();
    console.log("Deleting oldest backup due to size limit:", path.join(folder, oldest));
    await unlinkWithRetry(path.join(folder, oldest));
  }
}

const REPLACED_NAME = /^Before_Replacement_(\d{4}-\d\d-\d\d)T.*\.db\.zip$/;
const REPLACED_TO_KEEP = 10;
const DAYS_TO_KEEP_REPLACED = 90;

/** One may hold the only notes that somebody has replaced by mistake: neither their size nor any daily backup counts. */
export async function deleteOldReplaced(folder: string): Promise<void> {
  const names = (await readdir(folder)).filter((name) => REPLACED_NAME.test(name)).sort();
  for (const name of names.slice(0, -REPLACED_TO_KEEP)) {
    if (Date.now() - Date.parse(REPLACED_NAME.exec(name)![1]) < DAYS_TO_KEEP_REPLACED * DAY_IN_MS) continue;
    console.log("Deleting notes that were replaced long ago:", path.join(folder, name));
    await unlinkWithRetry(path.join(folder, name));
  }
}

/**
 * The first backup of a week is its weekly one, all others are daily. Of each kind the newest are kept, and whatever the numbers
 * say, the newest of all. Weeks begin on Sunday.
 */
export async function getBackupsToDelete(folder: string, daysToKeep: number, weeksToKeep: number): Promise<string[]> {
  const names = await listBackups(folder);
  const days = [...new Set(names.map(dayOf))].sort((a, b) => b - a);
  const firstDayByWeek = new Map(days.map((day) => [weekOf(day), day]));
  const isWeekly = (day: number) => firstDayByWeek.get(weekOf(day)) === day;
  const kept = new Set([
    ...days.slice(0, 1),
    ...days.filter((day) => !isWeekly(day)).slice(0, daysToKeep),
    ...days.filter(isWeekly).slice(0, weeksToKeep),
  ]);
  return names.filter((name) => !kept.has(dayOf(name)));
}

/** The day that a backup was made on, counted from 1 January 1970. */
function dayOf(name: string): number {
  return Date.parse(BACKUP_NAME.exec(name)![1]) / DAY_IN_MS;
}

/** Day 0 was a Thursday. */
function weekOf(day: number): number {
  return Math.floor((day + 4) / 7);
}

async function sizeOf(folder: string, names: string[]): Promise<number> {
  const sizes = names.map(async (name) => (await stat(path.join(folder, name))).size);
  return (await Promise.all(sizes)).reduce((sum, size) => sum + size, 0);
}

/** Earlier versions left some unzipped. */
const BACKUP_NAME = /^Kessaro_Backup_(\d{4}-\d\d-\d\d)\.db(?:\.zip)?$/;

export async function listBackups(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true });
  return entries.filter((entry) => entry.isFile() && BACKUP_NAME.test(entry.name)).map((entry) => entry.name);
}

/** Whether something was written since the last backup. Asked before the database is opened, or after it was closed. */
export function missesBackup(databaseFile: string): boolean {
  const folder = path.join(path.dirname(databaseFile), "backups");
  const names = existsSync(folder) ? readdirSync(folder).filter((name) => BACKUP_NAME.test(name)) : [];
  const timeOf = (file: string) => statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? 0;
  // A clock that had the wrong day may have left one that would count as the last for years.
  const tomorrow = Date.now() + DAY_IN_MS;
  const times = names.map((name) => timeOf(path.join(folder, name))).filter((time) => time < tomorrow);
  const lastBackup = Math.max(0, ...times);
  // After a crash the last changes are still in the engine's log.
  return Math.max(timeOf(databaseFile), timeOf(`${databaseFile}-wal`)) > lastBackup;
}

/** On Windows another program may hold the file for a moment. */
export async function unlinkWithRetry(file: string): Promise<void> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await unlink(file);
    } catch (error) {
      const { code } = error as NodeJS.ErrnoException;
      if ((code !== "EPERM" && code !== "EBUSY") || attempt === 3) throw error;
      await sleep(1000);
    }
  }
}

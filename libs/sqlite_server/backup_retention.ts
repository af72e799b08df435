import { readdir, stat, unlink } from "node:fs/promises";
import path from "node:path";
import { setTimeout as sleep } from "node:timers/promises";

const MAX_REMOVALS_FOR_SIZE = 100;
const DAY_IN_MS = 86_400_000;

/** Thins out a folder of backups: some days, some weeks, and no more than `maxSize` bytes. Other files in the folder are removed too. */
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
    if ((await getDirectorySize(folder)) <= maxSize) return;
    const backups = (await listFiles(folder)).filter((name) => /^Kessaro_Backup_\d{4}-\d\d-\d\d\.db\.zip$/.test(name));
    if (backups.length <= 1) return;
    const [oldest] = backups.sort();
    console.log("Deleting oldest backup due to size limit:", path.join(folder, oldest));
    await unlinkWithRetry(path.join(folder, oldest));
  }
}

/**
 * The first backup of a week is its weekly one, all others are daily. Of each kind the newest are kept. Weeks begin on Sunday.
 */
export async function getBackupsToDelete(folder: string, daysToKeep: number, weeksToKeep: number): Promise<string[]> {
  const names = await listFiles(folder);
  const days = [...new Set(names.map(readBackupDay))].filter((day) => day !== undefined).sort((a, b) => b - a);
  const firstDayByWeek = new Map(days.map((day) => [weekOf(day), day]));
  const isWeekly = (day: number) => firstDayByWeek.get(weekOf(day)) === day;
  const kept = new Set([
    ...days.filter((day) => !isWeekly(day)).slice(0, daysToKeep),
    ...days.filter(isWeekly).slice(0, weeksToKeep),
  ]);
  return names.filter((name) => {
    const day = readBackupDay(name);
    return day === undefined || !kept.has(day);
  });
}

/** The day that a backup was made on, counted from 1 January 1970. */
function readBackupDay(name: string): number | undefined {
  const date = /Kessaro_Backup_(\d{4}-\d\d-\d\d)\.db/.exec(name)?.[1];
  if (!date) return undefined;
  const time = Date.parse(date);
  const isRealDay = !Number.isNaN(time) && new Date(time).toISOString().startsWith(date);
  return isRealDay ? time / DAY_IN_MS : undefined;
}

/** Day 0 was a Thursday. */
function weekOf(day: number): number {
  return Math.floor((day + 4) / 7);
}

async function getDirectorySize(folder: string): Promise<number> {
  const sizes = (await listFiles(folder)).map(async (name) => (await stat(path.join(folder, name))).size);
  return (await Promise.all(sizes)).reduce((sum, size) => sum + size, 0);
}

async function listFiles(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true });
  return entries.filter((entry) => entry.isFile()).map((entry) => entry.name);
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

import { readFileSync } from "node:fs";
import { setTimeout as sleep } from "node:timers/promises";
import type { CDPSession, Page } from "playwright-core";
import type { Application } from "../../e2e/application.ts";

/** The memory of the application's processes in megabytes, by what they do. What several share counts in parts. */
export function memoryOfProcesses(application: Application): Record<string, number> {
  const megabytes: Record<string, number> = {};
  for (const { id, command } of application.processes()) {
    const role = roleOf(command);
    megabytes[role] = (megabytes[role] ?? 0) + proportionalMegabytes(id);
  }
  return megabytes;
}

/** Otherwise it ends with a last backup, which takes minutes for a million notes. */
export function killAll(application: Application): void {
  for (const { id } of application.processes()) process.kill(id, "SIGKILL");
}

/** The same, but the browser ends by itself first: it writes down late what its pages have noted, such as where they are. */
export async function endWithoutBackup(application: Application): Promise<void> {
  const browser = () =>
    application.processes().find(({ command }) => roleOf(command) === "browser" && !command.includes("--type="));
  const running = browser();
  if (running) process.kill(running.id, "SIGTERM");
  for (let waits = 0; browser() && waits < 50; waits++) await sleep(100);
  killAll(application);
}

/** What the page's scripts hold, after a collection. */
export async function scriptMemory(page: Page): Promise<number> {
  const session: CDPSession = await page.context().newCDPSession(page);
  try {
    await session.send("HeapProfiler.collectGarbage");
    const { usedSize, ...others } = await session.send("Runtime.getHeapUsage");
    const { backingStorageSize = 0 } = others as { backingStorageSize?: number };
    return (usedSize + backingStorageSize) / 1024 ** 2;
  } finally {
    await session.detach();
  }
}

function roleOf(command: string): string {
  if (command.includes("sqlite_server")) return "SQLite server";
  if (command.includes("desktop/main.js") || command.includes("desktop\\main.js")) return "main process";
  return command.includes("--type=renderer") ? "windows and heavy worker" : "browser";
}

function proportionalMegabytes(id: number): number {
  try {
    return Number(/^Pss:\s+(\d+)/m.exec(readFileSync(`/proc/${id}/smaps_rollup`, "utf8"))?.[1] ?? 0) / 1024;
  } catch {
    // It has ended meanwhile.
    return 0;
  }
}

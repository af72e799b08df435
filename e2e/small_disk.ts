import { spawnSync } from "node:child_process";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import os from "node:os";
import path from "node:path";

/** A disk of its own, in memory, that can be full or write-protected. */
export class SmallDisk {
  readonly folder = mkdtempSync(path.join(os.tmpdir(), "kessaro-disk-"));

  constructor(megabytes: number) {
    run("mount", "-t", "tmpfs", "-o", `size=${megabytes}m`, "tmpfs", this.folder);
  }

  fill(): void {
    const block = Buffer.alloc(4096);
    try {
      for (;;) writeFileSync(this.filler, block, { flag: "a" });
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "ENOSPC") throw error;
    }
  }

  makeRoom(): void {
    rmSync(this.filler);
  }

  protect(isProtected: boolean): void {
    run("mount", "-o", `remount,${isProtected ? "ro" : "rw"}`, this.folder);
  }

  remove(): void {
    run("umount", "--lazy", this.folder);
    rmSync(this.folder, { recursive: true });
  }

  private get filler(): string {
    return path.join(this.folder, "filler");
  }
}

/** A disk that people take along: while it is plugged in, what it holds is found at the place too. */
export class Stick {
  constructor(
    readonly content: string,
    private readonly place: string,
  ) {
    mkdirSync(content, { recursive: true });
    mkdirSync(place);
    this.plugIn();
  }

  plugIn(): void {
    run("mount", "--bind", this.content, this.place);
  }

  /** Answers false while somebody has a file on it open. */
  eject(): boolean {
    return spawnSync("umount", [this.place]).status === 0;
  }

  tearOut(): void {
    spawnSync("umount", ["--lazy", this.place]);
  }
}

function run(command: string, ...args: string[]): void {
  const { status, stderr } = spawnSync(command, args, { encoding: "utf8" });
  if (status !== 0) throw new Error(`${command}: ${stderr}`);
}

/** Mounting is for the administrator, as in most containers. */
export const mayMount = canMount();

function canMount(): boolean {
  try {
    new SmallDisk(1).remove();
    return true;
  } catch {
    return false;
  }
}

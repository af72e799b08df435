import { createHash } from "node:crypto";
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import os from "node:os";
import path from "node:path";
import Database from "better-sqlite3";
import { addToHome, type GeneratedKnowledgeBase, writeKnowledgeBase } from "./knowledge_base.ts";

const FILE = "kessaro.db";
const SETTLED = "settled";
const DESCRIPTION = "knowledge_base.json";
/** Older ones have too many cards that are due. */
const LONGEST_AGE_MS = 30 * 86_400_000;
const SAMPLE_NOTES = 200;
const TIME_OF_THE_SAMPLE = Date.UTC(2026, 0, 1);

export type Settling = (knowledgeBase: GeneratedKnowledgeBase) => Promise<void>;

/**
 * Generated knowledge bases, kept from run to run. What is measured changes its knowledge base, so everybody gets a copy.
 */
export class KnowledgeBaseCache {
  private fingerprint?: Promise<string>;

  constructor(private readonly folder = cacheFolder()) {}

  /** `settle`: what the application is to have done with it. That happens once, and the result is kept too. */
  async copyTo(homeFolder: string, count: number, settle?: Settling): Promise<GeneratedKnowledgeBase> {
    this.fingerprint ??= this.describeGenerator();
    const entry = path.join(this.folder, `${count}-${await this.fingerprint}`);
    const file = path.join(entry, FILE);
    const description = path.join(entry, DESCRIPTION);
    // The description is written last: without one the file is not whole.
    if (!existsSync(description) || Date.now() - statSync(description).mtimeMs > LONGEST_AGE_MS) {
      console.error(`bench: writing ${count} notes, for this and later runs …`);
      mkdirSync(this.folder, { recursive: true });
      this.removeAll(count);
      mkdirSync(entry);
      writeFileSync(description, JSON.stringify(await writeKnowledgeBase(file, count, Date.now())));
    }
    const settled = path.join(entry, SETTLED, FILE);
    const isSettled = settle && existsSync(settled);
    const copy = await addToHome(homeFolder, isSettled ? settled : file, JSON.parse(readFileSync(description, "utf8")));
    if (settle && !isSettled) {
      await settle(copy);
      keepCopy(path.join(copy.folder, FILE), settled);
    }
    return copy;
  }

  private removeAll(count: number): void {
    for (const entry of readdirSync(this.folder)) {
      if (entry.startsWith(`${count}-`)) rmSync(path.join(this.folder, entry), { recursive: true, force: true });
    }
  }

  /** Another generator, or other tables, make another small knowledge base. */
  private async describeGenerator(): Promise<string> {
    const file = path.join(os.tmpdir(), "sample.db");
    await writeKnowledgeBase(file, SAMPLE_NOTES, TIME_OF_THE_SAMPLE);
    const database = new Database(file, { readonly: true });
    const content = ["sqlite_master", "quanta", "cards"].map((table) =>
      database.prepare(`SELECT * FROM ${table}`).all(),
    );
    database.close();
    rmSync(file);
    return createHash("sha256").update(JSON.stringify(content)).digest("hex").slice(0, 12);
  }
}

function keepCopy(file: string, target: string): void {
  const database = new Database(file);
  database.pragma("wal_checkpoint(TRUNCATE)");
  database.close();
  mkdirSync(path.dirname(target), { recursive: true });
  copyFileSync(file, `${target}.part`);
  renameSync(`${target}.part`, target);
}

function cacheFolder(): string {
  const { KESSARO_BENCH_CACHE, XDG_CACHE_HOME } = process.env;
  return KESSARO_BENCH_CACHE ?? path.join(XDG_CACHE_HOME ?? path.join(os.homedir(), ".cache"), "kessaro-bench");
}

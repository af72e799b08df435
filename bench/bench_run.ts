import { mkdtempSync, rmSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import { KnowledgeBaseCache, type Settling } from "./generate/cache.ts";
import type { GeneratedKnowledgeBase } from "./generate/knowledge_base.ts";

const SIZES = [10_000, 100_000, 1_000_000];
/** A knowledge base that costs the application nothing: the baseline of what every size has. */
export const ALMOST_EMPTY = 10;

/** What the measurements of one run share. */
export class BenchRun {
  private readonly cache = new KnowledgeBaseCache();
  private homeFolders: string[] = [];

  constructor(
    /** How many notes the largest knowledge base has. */
    readonly notes: number,
    /** How long the application is used before its memory counts. */
    readonly minutes: number,
  ) {}

  /** The knowledge bases that somebody may have. */
  get sizes(): number[] {
    return SIZES.filter((size) => size <= this.notes);
  }

  /** A home folder of its own with a knowledge base of so many notes that no application has opened yet, but for `settle`. */
  knowledgeBase(notes: number, settle?: Settling): Promise<GeneratedKnowledgeBase> {
    const homeFolder = mkdtempSync(path.join(os.tmpdir(), "home-"));
    this.homeFolders.push(homeFolder);
    return this.cache.copyTo(homeFolder, notes, settle);
  }

  removeCopies(): void {
    for (const folder of this.homeFolders) rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    this.homeFolders = [];
  }

  say(text: string): void {
    console.error(`bench: ${text} …`);
  }
}

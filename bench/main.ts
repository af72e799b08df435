import { mkdtempSync, rmSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import { measureEverydayUse } from "./everyday_use/everyday_use.ts";
import { type GeneratedKnowledgeBase, generateKnowledgeBase } from "./generate/knowledge_base.ts";
import { measureGraphIndex } from "./graph_index/graph_index.ts";
import { measureKeyPresses } from "./key_presses/key_presses.ts";
import type { BenchRun, Measurement, Result } from "./measurement.ts";
import { measureNoteModel } from "./note_model/note_model.ts";
import { measureChangedNotes } from "./storage/changed_notes.ts";
import { describeMachine, isMissed, toTable } from "./table.ts";

const measurements: Record<string, Measurement> = {
  keys: measureKeyPresses,
  use: measureEverydayUse,
  notes: measureNoteModel,
  writing: measureChangedNotes,
  graph: measureGraphIndex,
};

const usage = `npm run bench                                  measures everything
npm run bench -- ${Object.keys(measurements).join(" ")}   measures what is named
npm run bench -- --notes=100000                in a knowledge base of another size than 1,000,000 notes
npm run bench -- generate 10000 FOLDER         makes a knowledge base to look at: KESSARO_HOME=FOLDER npm start`;

/** Answers the exit code: 1 when a budget is missed. */
export async function main(words: string[]): Promise<number> {
  const notes = Number(words.find((word) => word.startsWith("--notes="))?.slice("--notes=".length) ?? 1_000_000);
  const names = words.filter((word) => !word.startsWith("--"));
  if (names[0] === "generate") {
    const { folder, noteCount, cardCount } = await generateKnowledgeBase(path.resolve(names[2]!), Number(names[1]));
    console.log(`${noteCount} notes and ${cardCount} cards in ${folder}`);
    return 0;
  }
  if (names.some((name) => !(name in measurements)) || !(notes > 0)) {
    console.log(usage);
    return 1;
  }
  const results: Result[] = [];
  const run = new Run(notes);
  try {
    for (const name of names.length > 0 ? names : Object.keys(measurements))
      results.push(...(await measurements[name]!(run)));
  } finally {
    run.end();
  }
  console.log(`${toTable(results)}\n\n${describeMachine()}`);
  return results.some(isMissed) ? 1 : 0;
}

class Run implements BenchRun {
  private readonly folder = mkdtempSync(path.join(os.tmpdir(), "kessaro-bench-home-"));
  private readonly knowledgeBases = new Map<number, Promise<GeneratedKnowledgeBase>>();

  constructor(readonly notes: number) {}

  knowledgeBase(notes: number): Promise<GeneratedKnowledgeBase> {
    let made = this.knowledgeBases.get(notes);
    if (!made) {
      this.say(`writing ${notes} notes`);
      made = generateKnowledgeBase(path.join(this.folder, String(notes)), notes);
      this.knowledgeBases.set(notes, made);
    }
    return made;
  }

  say(text: string): void {
    console.error(`bench: ${text} …`);
  }

  end(): void {
    rmSync(this.folder, { recursive: true, force: true });
  }
}

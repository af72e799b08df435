/*
 * Answers questions from another thread about one opened package. Each message names a function in
 * calls with its arguments, and the answer goes back under the same id, as a result or as a
 * problem. Open has to come first, since it sets the reader that the other calls share.
 */
import engineAddress from "@journeyapps/wa-sqlite/dist/wa-sqlite.wasm?url";
import { AnkiPackageReader } from "./package_reader.ts";
import { AnkiImportError } from "./records.ts";

/** A worker of its own for an opened package: unpacking and asking a large collection takes seconds. */

const calls = {
  async open(file: Blob) {
    reader = await AnkiPackageReader.open(file, { locateFile: () => engineAddress });
    return reader.summary();
  },
  readNotes: (after: number, limit: number) => opened().readNotes(after, limit),
  readMedia: (name: string) => opened().archive.readMedia(name),
};
export type PackageCalls = typeof calls;

export interface PackageQuestion {
  id: number;
  name: keyof PackageCalls;
  args: unknown[];
}

export type PackageAnswer = { id: number } & ({ result: unknown } | { problem: string; userMessage?: string });

let reader: AnkiPackageReader | undefined;

function opened(): AnkiPackageReader {
  if (!reader) throw new Error("No package is open");
  return reader;
}

// Calls may overlap while one awaits, so answers can come out of order and are matched by id.
addEventListener("message", async ({ data: { id, name, args } }: MessageEvent<PackageQuestion>) => {
  try {
    const result = await (calls[name] as (...args: any[]) => Promise<unknown>)(...args);
    postMessage({ id, result } satisfies PackageAnswer);
  } catch (error) {
    const userMessage = error instanceof AnkiImportError ? error.userMessage : undefined;
    postMessage({ id, problem: String(error), userMessage } satisfies PackageAnswer);
  }
});

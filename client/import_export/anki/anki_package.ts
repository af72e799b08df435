import type { PackageAnswer, PackageCalls, PackageQuestion } from "./package_worker.ts";
import { AnkiImportError, type AnkiPackageSummary } from "./records.ts";

/** A package that the user has chosen. It is read as it is needed, so it stays open until it is closed. */
export interface AnkiPackage {
  name: string;
  summary: AnkiPackageSummary;
  readNotes: PackageCalls["readNotes"];
  readMedia: PackageCalls["readMedia"];
  close(): void;
}

/** Rejects with an `AnkiImportError` for a file that is no package, or one that we cannot read. */
export async function openAnkiPackage(file: File): Promise<AnkiPackage> {
  const worker = new Worker(new URL("./package_worker.ts", import.meta.url), { type: "module", name: "anki package" });
  const waiting = new Map<number, { resolve(result: any): void; reject(reason: Error): void }>();
  let lastId = 0;
  let closed: Error | undefined;
  const close = (reason = new Error("The package is closed")) => {
    closed ??= reason;
    worker.terminate();
    for (const { reject } of waiting.values()) reject(reason);
    waiting.clear();
  };
  worker.addEventListener("error", ({ message }) => close(new Error(message)));
  worker.addEventListener("message", ({ data }: MessageEvent<PackageAnswer>) => {
    const call = waiting.get(data.id);
    waiting.delete(data.id);
    if ("result" in data) call?.resolve(data.result);
    else call?.reject(data.userMessage ? new AnkiImportError(data.userMessage) : new Error(data.problem));
  });
  const ask = <Name extends keyof PackageCalls>(name: Name, ...args: Parameters<PackageCalls[Name]>) =>
    new Promise<Awaited<ReturnType<PackageCalls[Name]>>>((resolve, reject) => {
      // An ended worker answers nothing, and who waits for it may hold a transaction open.
      if (closed) return reject(closed);
      const id = ++lastId;
      waiting.set(id, { resolve, reject });
      worker.postMessage({ id, name, args } satisfies PackageQuestion);
    });
  try {
    const summary = await ask("open", file);
    return {
      name: file.name,
      summary,
      readNotes: (after, limit) => ask("readNotes", after, limit),
      readMedia: (name) => ask("readMedia", name),
      close: () => close(),
    };
  } catch (error) {
    close();
    throw error;
  }
}

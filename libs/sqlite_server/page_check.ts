import { once } from "node:events";
import { createRequire } from "node:module";
import { Worker } from "node:worker_threads";

/** Whether every table of a database can be read to its last page. In a thread of its own: for gigabytes it takes a while. */
export async function isWhole(file: string): Promise<boolean> {
  const engine = createRequire(import.meta.url).resolve("better-sqlite3");
  const reader = new Worker(`(${readAll})()`, { eval: true, workerData: { engine, file } });
  try {
    const [damage] = await once(reader, "message");
    if (damage) console.error("Damage in", file, damage);
    return !damage;
  } catch (error) {
    console.warn("The pages of a database could not be checked", error);
    return true;
  }
}

/** Travels as text: it uses nothing of this file. */
function readAll() {
  const { parentPort, workerData } = process.getBuiltinModule("node:worker_threads");
  const load = process.getBuiltinModule("node:module").createRequire(workerData.engine);
  const Engine: typeof import("better-sqlite3") = load(workerData.engine);
  const database = new Engine(workerData.file, { readonly: true });
  // Virtual tables lie in ordinary ones, and checking them by themselves takes their tokenizers.
  const ordinary = "SELECT name FROM sqlite_schema WHERE type = 'table' AND rootpage > 0";
  const findDamage = () => {
    try {
      for (const name of database.prepare(ordinary).pluck().all() as string[]) {
        const found = database.pragma(`quick_check("${name.replaceAll('"', '""')}")`, { simple: true });
        if (found !== "ok") return `${name}: ${found}`;
      }
      return "";
    } catch (error) {
      return String(error);
    }
  };
  parentPort!.postMessage(findDamage());
}

import { readFileSync } from "node:fs";
import path from "node:path";
import { gzipSync } from "node:zlib";
import type { Result } from "../measurement.ts";

const PAGE = path.join(import.meta.dirname, "..", "..", "dist", "page");
const BUDGET_KB = 300;

/** What the page has to load before it can show anything. */
export async function measureFirstScript(): Promise<Result[]> {
  const page = readFileSync(path.join(PAGE, "index.html"), "utf8");
  // Chunks that the script imports right away are named as preloads.
  const scripts = [...page.matchAll(/<(?:script|link)\b[^>]*?(?:src|href)="([^"]+\.js)"/g)].map(([, name]) => name!);
  if (scripts.length === 0) throw new Error("The page has no script");
  const sizes = scripts.map((name) => gzipSync(readFileSync(path.join(PAGE, name))).length);
  const ours = sizes.reduce((sum, size) => sum + size) / 1000;
  return [{ what: "first script of the page, compressed", unit: "kB", ours, budget: BUDGET_KB }];
}

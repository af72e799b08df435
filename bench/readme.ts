import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";

const README = path.join(import.meta.dirname, "README.md");
const HEADING = "## Latest figures\n";

/** In the place of the last one. */
export function keepInReadme(report: string): void {
  const [text] = readFileSync(README, "utf8").split(HEADING);
  writeFileSync(README, `${text!.trimEnd()}\n\n${HEADING}\n${report}\n`);
}

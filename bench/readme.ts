import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";

const README = path.join(import.meta.dirname, "README.md");

/** Each measurement has a section at the end of the README, so that one can be taken anew without the others. */
export function keepInReadme(name: string, report: string): void {
  const sections = readFileSync(README, "utf8").split(/^(?=### )/m);
  const heading = `### ${name}\n`;
  const place = sections.findIndex((section) => section.startsWith(heading));
  sections[place === -1 ? sections.length : place] = `${heading}\n${report}`;
  writeFileSync(README, `${sections.map((section) => section.trimEnd()).join("\n\n")}\n`);
}

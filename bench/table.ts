/*
 * Lays out measured results as a Markdown table and describes the machine they came from. A result
 * first becomes a row of five strings, then the cells are padded to the widest of their column,
 * and last the rule goes in below the head.
 */
import os from "node:os";
import type { Result } from "./measurement.ts";

/** As Markdown, for the terminal and for the README alike. */
export function toTable(results: readonly Result[]): string {
  const head = ["", "ours", "baseline", "budget", ""];
  const rows = [head, ...results.map(toRow)];
  // At least three wide, so that the rule has room even under the empty heading.
  const widths = head.map((_, column) => Math.max(3, ...rows.map((row) => row[column]!.length)));
  const lines = rows.map((row) => {
    const cells = row.map((cell, column) => (column === 0 ? cell.padEnd(widths[0]!) : cell.padStart(widths[column]!)));
    return `| ${cells.join(" | ")} |`;
  });
  // The closing colon aligns numbers to the right: a width of 6 gives `-----:`.
  const rule = widths.map((width, column) => (column === 0 ? "-".repeat(width) : `${"-".repeat(width - 1)}:`));
  lines.splice(1, 0, `| ${rule.join(" | ")} |`);
  return lines.join("\n");
}

export function isMissed({ ours, budget }: Result): boolean {
  // A value equal to its budget still meets it.
  return budget !== undefined && ours > budget;
}

export function describeMachine(): string {
  const [processor] = os.cpus();
  const memory = Math.round(os.totalmem() / 1024 ** 3);
  const load = os.loadavg()[0]!.toFixed(1);
  const day = new Date().toISOString().slice(0, 10);
  return `${day}, ${processor?.model.trim()}, ${os.cpus().length} cores, ${memory} GB, ${os.type()} ${os.release()}, Node ${process.versions.node}, load ${load}`;
}

function toRow(result: Result): string[] {
  const { what, ours, baseline, budget, unit } = result;
  const show = (value: number | undefined) => (value === undefined ? "" : `${rounded(value)} ${unit}`);
  const verdict = budget === undefined ? "" : isMissed(result) ? "missed" : "met";
  return [what, show(ours), show(baseline), show(budget), verdict];
}

function rounded(value: number): string {
  // 12.6 gives "13", and 0.1234 gives "0.12".
  return value >= 10 ? value.toFixed(0) : value.toPrecision(2);
}

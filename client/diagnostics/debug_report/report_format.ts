import { orAfter } from "#client/runtime/waiting/sleep.ts";

/** Lines, and lists of lines that stand below them. */
export type DebugLines = string | readonly DebugLines[];

/** What stands in place of an answer that did not come in time. */
export const TIMEOUT = "timeout";
const LONGEST_WAIT_MS = 3000;
const MOST_WARNINGS = 30;

/** The value, or "timeout": what hangs must not keep back the rest of the report. */
export function orTimeout<T>(value: Promise<T>, limitMs = LONGEST_WAIT_MS): Promise<T | typeof TIMEOUT> {
  return orAfter(limitMs, value, () => TIMEOUT);
}

/** Each list stands two blanks further in than the text that it belongs to. */
export function formatStr(lines: readonly DebugLines[], level = 0): string {
  return lines
    .map((line) =>
      typeof line === "string"
        ? line
            .split("\n")
            .map((part) => "  ".repeat(level) + part)
            .join("\n")
        : formatStr(line, level + 1),
    )
    .join("\n");
}

export function makeDebugSection(name: string, content: DebugLines): string {
  return `<${name}>\n${typeof content === "string" ? content : formatStr(content)}\n</${name}>`;
}

export function joinDebugSections(sections: readonly (string | undefined)[]): string {
  return sections.filter((section) => section !== undefined).join("\n\n");
}

/** A section whose content may take long or fail: both is said in its place. */
export async function makeSlowSection(name: string, read: () => Promise<DebugLines> | DebugLines): Promise<string> {
  try {
    // Within the limit also what it loads for its answer.
    return makeDebugSection(name, await orTimeout(Promise.resolve().then(read)));
  } catch (error) {
    return makeDebugSection(name, `Failed: ${error instanceof Error ? error.message : error}`);
  }
}

/** What deserves the first look, with the section that it stands in. */
export function getWarnings(body: string): string {
  const warnings: string[] = [];
  const open: string[] = [];
  for (const line of body.split("\n")) {
    const [, end, name] = /^\s*<(\/?)([A-Z][A-Z_]*)>$/.exec(line) ?? [];
    if (name) end ? open.pop() : open.push(name);
    else if (/🚨|^\s*(?:WARNING|Failed|timeout\b)|: timeout$/.test(line))
      warnings.push(`${open.at(-1)}: ${line.trim()}`);
  }
  const more = warnings.length - MOST_WARNINGS;
  const shown = [...warnings.slice(0, MOST_WARNINGS), ...(more > 0 ? [`and ${more} more`] : [])];
  return makeDebugSection("WARNINGS", shown.length > 0 ? shown : "None");
}

/** Which sections the report has, and how many lines each. */
export function getContents(body: string): string {
  const lines = body.split("\n");
  const contents = lines.flatMap((line, start) => {
    const [, name] = /^<([A-Z][A-Z_]*)>$/.exec(line) ?? [];
    return name ? [`${name} ${lines.indexOf(`</${name}>`, start) - start - 1}`] : [];
  });
  return makeDebugSection("CONTENTS", contents.join(", "));
}

const fenceSign = /^\s*(?:>\s*)*(?:(?:[-*+]|\d+[.)])\s+)*(`{3,}|~{3,})\s*[^`]*$/;

/** Chat programs let code end in a row of its own words. */
export function endOfCode(rows: readonly string[], opening: number, fence: string): number {
  let last = opening + 1;
  while (last < rows.length && !rows[last].trimEnd().endsWith(fence)) last++;
  return last;
}

/** The numbers of the rows that belong to code between fences, also in lists and quotes. Signs in them say nothing. */
export function rowsInCode(rows: readonly string[]): ReadonlySet<number> {
  const found = new Set<number>();
  for (let at = 0; at < rows.length - 1; at++) {
    const fence = fenceSign.exec(rows[at])?.[1];
    if (!fence) continue;
    const last = endOfCode(rows, at, fence);
    for (; at < last; at++) found.add(at);
    found.add(last);
  }
  return found;
}

/** For patterns that must pass over code within a row. It has one group. */
export const INLINE_CODE = "(?<!`)(`+)(?!`).*?(?<!`)\\1(?!`)";
